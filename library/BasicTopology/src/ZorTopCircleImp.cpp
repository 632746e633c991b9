/*
 * Builds a circle or circular arc body on a support, from a center body and a radius. The creation
 * function checks its arguments and returns an operator; angles and a reference point may then be
 * set, Run builds the body, and GetResult or GetCircle reads it back. Setters only store values,
 * so a changed angle or reference point reaches the body at the next Run. Until GetResult is
 * called the operator owns the built body, and a new Run or its destruction removes it from the
 * factory.
 */
#include "ZorCreateTopCircleCenterRadius.h"

#include <optional>
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorIBasicBodyFactory.h"
#include "ZorTopPointOperator.h"
#include "project/ZorLayDownOperator.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorQelJournal.h"

namespace {
class ZorTopCircleImp final : public ZorTopCircle {
 public:
  ZorTopCircleImp(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iCenter, ZorBody* iSupport, double iRadius)
      : ZorTopCircle(iFactory, iTopData), _Support(iSupport), _Center(iCenter), _Radius(iRadius) {}
  ~ZorTopCircleImp() override { ForgetResult(); }

  int Run() override;
  using ZorTopCircle::GetResult;
  ZorBody* GetResult(ZorQelJournalList* ioJournal) override;

  int Reserved1() override { return 0; }
  int Reserved2() override { Refuse(); }
  int Reserved3() override { Refuse(); }
  int Reserved4() override { Refuse(); }
  int Reserved5() override { Refuse(); }
  void SetReferencePoint(const ZorMathPoint& iPoint) override;
  // Leaves oPoint untouched when no reference point is set; otherwise gives the point as moved
  // onto the circle, not as it was passed in.
  void GetReferencePoint(ZorMathPoint& oPoint) override {
    if (_ReferencePoint) oPoint = *_ReferencePoint;
  }
  void SetStartAngle(double iAngle) override { _StartAngle = iAngle; }
  double GetStartAngle(int& oIsSet) override { return GetAngle(_StartAngle, oIsSet); }
  void SetEndAngle(double iAngle) override { _EndAngle = iAngle; }
  double GetEndAngle(int& oIsSet) override { return GetAngle(_EndAngle, oIsSet); }
  void GetCircle(ZorMathPoint& oCenter, double& oRadius, ZorMathDirection& oFirst, ZorMathDirection& oSecond, double& oStart,
                 double& oEnd) override;

 private:
  // Being noreturn, it lets the int methods above end without a return statement.
  [[noreturn]] static void Refuse() { ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpInNull); }
  // An unset angle reads as 0, so oIsSet is what tells it from an angle explicitly set to 0.
  static double GetAngle(const std::optional<double>& iAngle, int& oIsSet) {
    oIsSet = iAngle.has_value();
    return iAngle.value_or(0);
  }
  ZorMathPoint CenterPoint() const;
  ZorBody* Build(ZorTopData* iTopData);
  void ForgetResult();

  ZorHandle<ZorBody> _Support;
  ZorHandle<ZorBody> _Center;
  double _Radius;
  std::optional<ZorMathPoint> _ReferencePoint;
  std::optional<double> _StartAngle, _EndAngle;
  // Filled by Build from the factory's data, for GetCircle to hand out.
  ZorMathDirection _FirstDirection, _SecondDirection;
  ZorHandle<ZorQelJournalList> _Journal;  // of the last run
  // Once true, ForgetResult leaves the body in the factory, since it now belongs to the caller.
  bool _IsResultTaken = false;
  // Set when the journal object itself has gone to a caller; later callers receive a duplicate.
  bool _IsJournalInserted = false;
};
}  // namespace

ZorMathPoint ZorTopCircleImp::CenterPoint() const {
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(_Center, vertex);
  return vertex->GetMathPoint();
}

// Shared by Run and the destructor. The taken flag must be tested before it is reset, or a body
// already handed out would be removed.
void ZorTopCircleImp::ForgetResult() {
  if (!_IsResultTaken) GetFactory()->Remove(_Result, 1);
  _Result = nullptr;
  _IsResultTaken = false;
  _Journal = nullptr;
  _IsJournalInserted = false;
}

int ZorTopCircleImp::Run() {
  // Clearing first means that a run ending in an exception leaves neither the old body nor the old
  // journal behind.
  ForgetResult();
  auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  // The operator's own data is required to carry no journal, so each run records into a fresh one
  // through this local data.
  ZorTopData topData(GetTopData()->GetSoftwareConfiguration(), journal);
  try {
    ZorCallOperator([&] {
      _Result = Build(&topData);
      return 0;
    });
  } catch (ZorXHContext& caught) {
    ZorTopOpErrorConverter(caught.Take())->Throw();
  }
  _Journal = journal;
  return 0;
}

ZorBody* ZorTopCircleImp::Build(ZorTopData* iTopData) {
  const ZorIBasicBodyFactory_var bodies = GetFactory();
  if (!bodies) {
    ZorQelnull();
    return nullptr;
  }
  const double resolution = GetFactory()->GetResolution();
  const double start = _StartAngle.value_or(0);
  double end = _EndAngle.value_or(start + Zor2PI);
  ZorRequireWithinModel(GetFactory(), {_Radius, start, end}, ZorErrors::TopOpInInvalidOperator);
  // The absolute value admits arcs running either way, with the end below the start.
  const double sweep = std::abs(end - start);
  if (sweep > Zor2PI + resolution) ZorRaise(ZorErrors::TopOpInCircleTooLargeAngle_ERR_6776);
  // An excess over a full turn that is within the resolution is cut back, keeping the direction.
  // With resolution 0.001 and start 0, an end of 6.2835 becomes 2 pi, while 6.29 has already been
  // refused above.
  if (sweep > Zor2PI) end = end > start ? start + Zor2PI : start - Zor2PI;

  ZorBody* circle;
  // No radius is passed in this branch: the reference point already lies at _Radius from the
  // center, so center and point together fix the size.
  if (_ReferencePoint) {
    ZorTopData silent = iTopData->GetSilentCopy();
    const ZorTemporary<ZorBody> reference(
        ZorCreateTopPointXYZ(GetFactory(), &silent, _ReferencePoint->X, _ReferencePoint->Y, _ReferencePoint->Z));
    circle = bodies->CreateBasicBody(iTopData, ZorIBasicBodyFactory::TypeCircular, ZorIBasicBodyFactory::SubTypeCenterPoint,
                                     _Center, reference.get(), _Support, nullptr, nullptr, &start, &end, 1,
                                     ZorIBasicBodyFactory::GeoEuclidean, nullptr);
  } else {
    circle = bodies->CreateBasicBody(iTopData, ZorIBasicBodyFactory::TypeCircular, ZorIBasicBodyFactory::SubTypeCenterRadius,
                                     _Center, _Support, nullptr, nullptr, &_Radius, &start, &end, 1,
                                     ZorIBasicBodyFactory::GeoEuclidean, nullptr);
  }
  ZorMathPoint center;
  double radius, startAngle, endAngle;
  // This call names no body, so keep it directly after the creation. Only the two directions are
  // kept; the other outputs are discarded.
  bodies->GetCircularData(center, radius, _FirstDirection, _SecondDirection, startAngle, endAngle);
  return circle;
}

// Both checks come before the assignment, so a refused point leaves the earlier one in place. A
// point too close to the center is refused because it gives no usable direction.
void ZorTopCircleImp::SetReferencePoint(const ZorMathPoint& iPoint) {
  const ZorMathPoint center = CenterPoint();
  if (center.DistanceTo(iPoint) < GetFactory()->GetResolution()) ZorRaise(ZorErrors::TopOpInSplineInvalidAngleReference_ERR_6775);
  // It must lie in the plane in which the circle will lie.
  ZorTopData silent = GetTopData()->GetSilentCopy();
  ZorMathDirection normal;
  ZorTopBasicTools::GetShellNormalAtPoint(GetFactory(), &silent, _Support, _Center, normal);
  // The product with the normal is the point's distance from the plane through the center. Writing
  // the test as a negated <= also refuses NaN, which slips through the distance check above.
  if (!(std::abs((iPoint - center) * normal) <= GetFactory()->GetResolution()))
    ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpInPtNotLyingOnShell);
  // Moves the point radially onto the circle: with center (0,0,0) and radius 10, (3,4,0) has
  // direction (0.6,0.8,0) and is stored as (6,8,0).
  _ReferencePoint = center + ZorMathDirection(iPoint - center) * _Radius;
}

ZorBody* ZorTopCircleImp::GetResult(ZorQelJournalList* ioJournal) {
  _IsResultTaken = true;
  // A call without a journal leaves the flag alone, so a later call that brings one can still
  // receive the original.
  if (ioJournal && _Journal) {
    if (_IsJournalInserted) {
      _Journal->Duplicate(ioJournal, 1);
    } else {
      _Journal->AddRef();  // the caller's journal takes this reference over
      ioJournal->InsertJournal(_Journal);
      _IsJournalInserted = true;
    }
  }
  return ZorTopCircle::GetResult(ioJournal);
}

void ZorTopCircleImp::GetCircle(ZorMathPoint& oCenter, double& oRadius, ZorMathDirection& oFirst, ZorMathDirection& oSecond,
                                double& oStart, double& oEnd) {
  // Before a successful Run the outputs keep whatever the caller put in them.
  if (!_Result) return;
  oCenter = CenterPoint();
  oRadius = _Radius;
  oFirst = _FirstDirection;
  oSecond = _SecondDirection;
  oStart = _StartAngle.value_or(0);
  oEnd = _EndAngle.value_or(oStart + Zor2PI);
}

ZorTopCircle* ZorCreateTopCircleCenterRadius(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iCenter, ZorBody* iSupport,
                                             double iRadius) {
  ZorTopCheckType::IsBodyOneDimensionValid(iCenter, 0, 0, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(iSupport, 2, 2, 1);
  if (!iTopData) {
    ZorQelnull();
    return nullptr;
  }
  if (!iFactory) ZorRaise(ZorErrors::TopOpInNull);
  // A journal is refused here because Run creates its own and GetResult passes it on.
  if (iTopData->GetJournal()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpInNull);
  return new ZorTopCircleImp(iFactory, iTopData, iCenter, iSupport, iRadius);
}
