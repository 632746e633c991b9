/*
 * Measures the distance between two bodies from different factories, with a motion for each.
 * Create checks the input and builds the operator; cells and domains are kept as target cells,
 * around which Prepare later builds a body. Measure has Prepare make both sides ready, expresses
 * the second motion in the frame of the first body, lets _Run do the search and brings the sites
 * back to the unscaled bodies. Results can be read while _IsCalculated is set. _IsRun, once set,
 * locks type, mode and target cells, whereas ReplaceBody may still exchange a side, after which
 * Run is due again.
 */
#include <string>

#include "ZorDistanceBodyBody2.h"
#include "ZorDistanceRun.h"
#include "ZorDistanceTrace.h"
#include "ZorDistanceUtilities.h"
#include "build/ZorTopDomains.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorError.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorReplayRecorder.h"

namespace {

// Tells what went wrong, and counts it.
void Report(const char* iWhere, const char* iText) {
  ZorQelOutput::GetOut() << "Error in ZorDistanceBodyBody2Impl::" << iWhere << "(): " << iText << "\n";
  ZorQelnull();
}

// Scales about the origin, without a translation, which is why GetRigidMotion can leave the
// translation of the motion as it is.
ZorMathTransformation ScaleBy(double iScale) { return {{{iScale, 0, 0}, {0, iScale, 0}, {0, 0, iScale}}, {}}; }

class ZorDistanceBodyBody2Impl final : public ZorDistanceBodyBody2 {
 public:
  // What belongs to one of the two bodies. GetBody prefers the body built around target cells to
  // the given one, and GetMeasuredBody prefers the scaled copy to both; sites are kept relative to
  // GetBody.
  struct Side {
    // Declared first, so the destructor lets go of it last, after the bodies below.
    ZorHandle<ZorGeoFactory> Factory;
    ZorHandle<ZorBody> Body;
    ZorMathTransformation Motion;
    ZorListPtrZorCell TargetCells;
    std::vector<ZorHandle<ZorCell>> HeldCells;  // these
    ZorTemporary<ZorBody> TargetBody;           // around the target cells, in their own factory
    double Scale = 1;                           // of the motion
    std::unique_ptr<ZorTransfoManager> Images;
    ZorTemporary<ZorBody> ScaledBody;  // what is measured when the motion scales
    ZorDistancePointOnCell Site;       // of the result, in the body's own frame
    ZorBody* GetBody() const { return TargetBody ? TargetBody.get() : static_cast<ZorBody*>(Body); }
    const ZorBody* GetMeasuredBody() const { return ScaledBody ? ScaledBody.get() : GetBody(); }
    // Where that one goes: lengths stay.
    ZorMathTransformation GetRigidMotion() const {
      // Splits the scale off the motion, as the scaled copy already contains it. With scale 2, a
      // column (0, 2, 0) becomes (0, 1, 0). The translation isn't divided because it is added
      // after scaling.
      return {{Motion.GetColumn(0) / Scale, Motion.GetColumn(1) / Scale, Motion.GetColumn(2) / Scale}, Motion.GetTranslation()};
    }
    bool ApplyScale();
  };

  ZorDistanceBodyBody2Impl(ZorTopData* iTopData, Side&& ioFirst, Side&& ioSecond, int iType, int iMode)
      : _Silent(iTopData->GetSilentCopy()), _Sides{std::move(ioFirst), std::move(ioSecond)}, _Run(_Silent) {
    _Options.Type = iType;
    _Options.Mode = iMode;
    // Depends on the version level in the caller's configuration: below that level the flag stays
    // off.
    _Options.UsesReference =
        GetQelLevel(iTopData->GetSoftwareConfiguration()) >= ZorQelVersionLevel_DistanceBodyBody_RefPointCorrection;
  }

  int Run() override;
  // Without a valid result this reports an error and returns ZordoubleMax, so callers can't take
  // the answer for a real distance.
  double GetDistance() override { return IsCalculated("GetDistance") ? _Distance : ZordoubleMax; }
  // The sites are in the frames of their bodies, so the full motion, scale included, takes them to
  // the common frame. Without a result the arguments stay untouched, unlike in the two getters
  // below, which set them to null.
  void GetResultPoints(ZorMathPoint& oFirst, ZorMathPoint& oSecond) override {
    if (!IsCalculated("GetResultPoints")) return;
    oFirst = _Sides[0].Motion * _Sides[0].Site.Point;
    oSecond = _Sides[1].Motion * _Sides[1].Site.Point;
  }
  void GetLinkPoints(ZorPoint*& oFirst, ZorPoint*& oSecond) override {
    oFirst = oSecond = nullptr;
    if (!IsCalculated("GetLinkPoints")) return;
    // Both points or none: the two sites are checked before the first point is created, so no
    // single point is left behind in a factory.
    for (const Side& side : _Sides)
      if (!ZorDistanceUtilities::IsInModel(side.Factory, side.Site.Point)) return;
    // The sites go in without the motion. With a motion by (10, 0, 0) and a site at (1, 2, 3),
    // GetResultPoints gives (11, 2, 3), while the link point is made from (1, 2, 3) in that body's
    // own factory.
    oFirst = ZorDistanceUtilities::CreatePoint(_Sides[0].Factory, _Sides[0].Site);
    oSecond = ZorDistanceUtilities::CreatePoint(_Sides[1].Factory, _Sides[1].Site);
  }
  void GetSupportCells(ZorCell*& oFirst, ZorCell*& oSecond) override {
    oFirst = oSecond = nullptr;
    if (!IsCalculated("GetSupportCells")) return;
    oFirst = _Sides[0].Site.Cell;
    oSecond = _Sides[1].Site.Cell;
  }
  void SetReferencePoint(const ZorMathPoint& iPoint) override { _Options.Reference = iPoint; }
  void GetReferencePoint(ZorMathPoint& oPoint) override { oPoint = _Options.Reference; }
  // A negative bound lifts the limit: -1 becomes ZorMathInfinite, while 0 stays 0. Like the
  // reference point, it may be changed after a run and counts from the next one.
  void SetDistanceUpperBound(double iDistance) override { _Options.UpperBound = iDistance < 0 ? ZorMathInfinite : iDistance; }
  void SetTargetCells(const ZorListPtrZorCell& iFirst, const ZorListPtrZorCell& iSecond) override;
  void SetDistanceType(ZorDistanceBodyBody::ZorDistanceType iType) override {
    if (MayChange("SetDistanceType")) _Options.Type = iType;
  }
  ZorDistanceBodyBody::ZorDistanceType GetDistanceType() override {
    return static_cast<ZorDistanceBodyBody::ZorDistanceType>(_Options.Type);
  }
  void SetDistanceMode(ZorDistanceBodyBody::ZorDistanceMode iMode) override {
    if (MayChange("SetDistanceMode")) _Options.Mode = iMode;
  }
  ZorDistanceBodyBody::ZorDistanceMode GetDistanceMode() override {
    return static_cast<ZorDistanceBodyBody::ZorDistanceMode>(_Options.Mode);
  }
  void ReplaceBody(ZorBody* iOld, ZorGeoFactory* iFactory, ZorBody* iNew, const ZorMathTransformation& iMotion) override;

 private:
  bool IsCalculated(const char* iWhere) const {
    if (!_IsCalculated) Report(iWhere, "Either _BodyData[0] or _BodyData[1] is not calculated");
    return _IsCalculated;
  }
  // _IsRun is set once Prepare has succeeded, so after a failed preparation changes are still
  // accepted.
  bool MayChange(const char* iWhere) const {
    if (_IsRun) Report(iWhere, "Operator is already run before");
    return !_IsRun;
  }
  bool Prepare();
  int Measure();

  // Has to stand before _Run: members are initialised in the order of their declaration, and the
  // constructor of _Run is given this one.
  ZorTopData _Silent;
  Side _Sides[2];
  ZorDistanceRun::Options _Options;
  ZorDistanceRun _Run;
  double _Distance = ZordoubleMax;
  bool _IsRun = false, _IsCalculated = false;
};

}  // namespace

// A scale of 0 is refused, as nothing could be measured or divided by it. At scale 1 no copy is
// needed, and a copy from an earlier run is used again. GetBody must be settled before this is
// called, since it is what gets copied.
bool ZorDistanceBodyBody2Impl::Side::ApplyScale() {
  Scale = ZorTransfoManager::FindScale(Motion);
  if (Scale == 0) return false;
  if (Scale == 1 || ScaledBody) return true;
  Images = std::make_unique<ZorTransfoManager>(ScaleBy(Scale), Factory);
  Images->Add(GetBody());
  try {
    Images->Run();
  } catch (ZorXHContext&) {
    return false;  // told by the caller
  }
  ScaledBody.reset(static_cast<ZorBody*>(Images->ReadImage(GetBody())));
  return true;
}

// Whether both sides can be measured together.
bool ZorDistanceBodyBody2Impl::Prepare() {
  const ZorGeoFactory &first = *_Sides[0].Factory, &second = *_Sides[1].Factory;
  // Compared exactly, without a tolerance, because both bodies go into one and the same
  // measurement.
  if (first.GetResolution() != second.GetResolution() || first.GetModelSize() != second.GetModelSize()) {
    Report("GetWorkingFactory", "Incompatible factories");
    return false;
  }
  for (Side& side : _Sides) {
    // Built once and kept for later runs. It has to come before ApplyScale, which would otherwise
    // copy the given body instead of the target cells.
    if (!side.TargetBody && side.TargetCells.Size()) {
      side.TargetBody.reset(side.Factory->CreateBody());
      ZorCreateTopCreateDomains(side.TargetBody.get(), side.TargetCells, nullptr, nullptr, &_Silent);
    }
    const ZorMathVector move = side.Motion.GetTranslation();
    // GetBody is null when neither a body nor target cells were given. It is tested first because
    // ApplyScale hands that body on.
    if (!side.GetBody() || !ZorIsWithinModel(side.Factory, move) || !side.ApplyScale()) {
      Report("DataForOneBody::GetTransformedGeometry", "Failed to transform bodies");
      return false;
    }
  }
  return true;
}

int ZorDistanceBodyBody2Impl::Run() {
  return ZorCallOperator([this] { return Measure(); });
}

// Answers 0 on success, 1 on failure, and 2 when faces had to be left out. With 2 there may still
// be a result; _IsCalculated tells.
int ZorDistanceBodyBody2Impl::Measure() {
  // Dropped first, so that no early return or exception leaves the previous result readable.
  _IsCalculated = false;
  _Distance = ZordoubleMax;
  ZorReplayRecorder::Miss();  // a record holds one factory
  ZorRequireInModel({_Sides[0].Body, _Sides[1].Body});
  if (!Prepare()) return 1;
  _IsRun = true;
  // Everything is measured in the frame of the first body.
  ZorMathTransformation toFirst;
  _Sides[0].GetRigidMotion().Inverse(toFirst);
  const ZorMathTransformation motion = _Sides[1].GetRigidMotion();
  // The columns are directions and turn with toFirst; the translation goes through it as a point,
  // so that the first body's shift counts. Without rotation, shifts of (10, 0, 0) and (13, 0, 0)
  // give a relative shift of (3, 0, 0).
  const ZorMathTransformation relative(
      {toFirst * motion.GetColumn(0), toFirst * motion.GetColumn(1), toFirst * motion.GetColumn(2)},
      toFirst * (ZorMathPoint() + motion.GetTranslation()) - ZorMathPoint());
  const ZorDistanceTimer timer;
  ZorTellReferencePoint(_Options.Reference);
  // A copy, because the stored reference point must stay in the common frame: changing it in place
  // would transform it again at the next run. With the first body shifted by (10, 0, 0), a
  // reference at (12, 0, 0) is passed on as (2, 0, 0).
  ZorDistanceRun::Options options = _Options;
  options.Reference = toFirst * _Options.Reference;
  const ZorDistanceBodyBodyResult pair =
      _Run.Measure(_Sides[0].GetMeasuredBody(), _Sides[1].GetMeasuredBody(), ZorDistancePlacement(relative), options);
  for (const ZorFace* face : _Run.GetMissingFaces())
    Report("Run", ("Face[" + std::to_string(face->GetPersistentTag()) + "] can't be meshed and is left out").c_str());
  const int answer = _Run.GetMissingFaces().empty() ? 0 : 2;
  if (!pair.IsFound() && answer == 2) return answer;  // it may be near enough
  if (!pair.IsFound()) {
    Report("CommonData::RunSingleFactoryDistanceOperator", "SingleFactoryDistanceOperator failed");
    Report("RunOperator", "Failed in RunSingleFactoryDistanceOperator()");
    return 1;
  }
  // Needs no scaling back, since scaled bodies are measured at their final size and the remaining
  // motions keep lengths.
  _Distance = pair.Distance;
  ZorTellDistance("DistanceBodyBody2", _Distance);
  if (ZorTellsMore()) timer.Tell("Total DistanceBodyBody2 ");
  for (int number = 0; number < 2; number++) {
    Side& side = _Sides[number];
    side.Site = pair.Sites[number];
    // The site found lies on the scaled copy and has to be traced back to the body it came from.
    // If that fails, _IsCalculated is still false, so the distance stored above can't be read
    // either.
    if (side.ScaledBody && !ZorReturnSite(*side.Images, side.GetBody(), ScaleBy(side.Scale), side.Site)) return 1;
  }
  _IsCalculated = true;
  return answer;
}

// Each side takes its cells once. A side that already has some keeps them and reports it, while
// the other is still filled; an empty list leaves a side open for a later call.
void ZorDistanceBodyBody2Impl::SetTargetCells(const ZorListPtrZorCell& iFirst, const ZorListPtrZorCell& iSecond) {
  if (!MayChange("SetTargetCells")) return;
  const ZorListPtrZorCell* const lists[2] = {&iFirst, &iSecond};
  for (int number = 0; number < 2; number++) {
    ZorListPtrZorCell& cells = _Sides[number].TargetCells;
    if (cells.Size()) {
      Report("DataForOneBody::SetTargetCells", "Non-Empty _TargetCells or _TransformedTargetCells");
      continue;
    }
    cells = *lists[number];
    cells.RemoveNulls();
    cells.RemoveDuplicates();
    // Taken after the cleaning, so there is one handle for each distinct cell and none for null.
    _Sides[number].HeldCells.assign(cells.begin(), cells.end());
  }
}

void ZorDistanceBodyBody2Impl::ReplaceBody(ZorBody* iOld, ZorGeoFactory* iFactory, ZorBody* iNew,
                                           const ZorMathTransformation& iMotion) {
  // Both bodies must be known. An operator made from cells or domains has none, so nothing can be
  // replaced there.
  if (!iOld || !iNew || !iFactory || !_Sides[0].Body || !_Sides[1].Body) {
    ZorQelnull();
    return;
  }
  // Whatever isn't the first body is taken for the second; the next test then catches a body that
  // is neither.
  const int replaced = iOld == _Sides[0].Body ? 0 : 1;
  if (iOld != _Sides[replaced].Body) {
    Report("ReplaceBody", "iBodyToReplace does not match any earlier body");
    return;
  }
  if (iNew == _Sides[1 - replaced].Body) {
    Report("ReplaceBody", "The two bodies would be same after replace");
    return;
  }
  Side next;
  next.Factory = iFactory;
  next.Body = iNew;
  next.Motion = iMotion;
  // Exchanges the whole side, so target cells, scaled copy and scale of the old body don't carry
  // over. _IsRun stays as it was: after a run, SetTargetCells can't give the new body cells.
  _Sides[replaced] = std::move(next);
  _IsCalculated = false;
}

namespace {

// Runs it when the caller wants that. An error takes the operator along.
ZorDistanceBodyBody2* FinishBetweenFactories(std::unique_ptr<ZorDistanceBodyBody2Impl> ioOperator, ZorSkillValue iSkill,
                                             int iForm) {
  // With a skill other than 0 the caller has to call Run. With 0 it runs here, and its answer
  // isn't passed on: an operator that failed is still returned, and its getters report that there
  // is no result.
  if (iSkill != 0) return ioOperator.release();
  try {
    ioOperator->Run();
  } catch (ZorXHContext&) {
    ZorQelOutput::GetOut() << "DistOpe: Exception occurred in (" << iForm << ") ZorDistanceBodyBody2Impl::Run()\n";
    throw;
  }
  return ioOperator.release();
}

template <class Input>
ZorDistanceBodyBody2* Create(ZorTopData* iTopData, ZorGeoFactory* iFactory1, Input* iFirst, const ZorMathTransformation& iMotion1,
                             ZorGeoFactory* iFactory2, Input* iSecond, const ZorMathTransformation& iMotion2, int iType,
                             int iMode, ZorSkillValue iSkill) {
  constexpr bool IsOfBodies = std::is_same_v<Input, ZorBody>;
  // Two bodies in the same factory are refused here. The test that follows refuses one input given
  // twice and allows null just for bodies with a skill other than 0: a null and a body pass with
  // skill 1 but give nullptr with skill 0.
  if (!iTopData || !iFactory1 || !iFactory2 || iFactory1 == iFactory2) return nullptr;
  // Bodies may come later, as target cells.
  if (iFirst == iSecond ? iFirst || iSkill == 0 || !IsOfBodies : (!iFirst || !iSecond) && (iSkill == 0 || !IsOfBodies))
    return nullptr;
  ZorDistanceBodyBody2Impl::Side first, second;
  first.Factory = iFactory1;
  first.Motion = iMotion1;
  second.Factory = iFactory2;
  second.Motion = iMotion2;
  if constexpr (IsOfBodies) {
    first.Body = iFirst;
    second.Body = iSecond;
  }
  auto distance = std::make_unique<ZorDistanceBodyBody2Impl>(iTopData, std::move(first), std::move(second), iType, iMode);
  // Cells and domains leave Body null; they reach the operator as target cells, before anything
  // can run.
  if constexpr (!IsOfBodies)
    distance->SetTargetCells(ZorDistanceUtilities::CellsOf(iFirst), ZorDistanceUtilities::CellsOf(iSecond));
  return FinishBetweenFactories(std::move(distance), iSkill, IsOfBodies ? 1 : std::is_same_v<Input, ZorCell> ? 2 : 3);
}

}  // namespace

// Defines two overloads for a name and an input type: one takes type and mode, the other fills in
// Minimum and General. Both end in Create, which deduces Input from the pointers.
#define ZorDefineDistanceBodyBody2(Name, Input)                                                                      \
  ZorDistanceBodyBody2* Name(ZorTopData* iTopData, ZorGeoFactory* iFactory1, Input* iFirst,                          \
                             const ZorMathTransformation& iMotion1, ZorGeoFactory* iFactory2, Input* iSecond,        \
                             const ZorMathTransformation& iMotion2, ZorDistanceBodyBody::ZorDistanceType iType,      \
                             ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill) {                     \
    return Create(iTopData, iFactory1, iFirst, iMotion1, iFactory2, iSecond, iMotion2, iType, iMode, iSkill);        \
  }                                                                                                                  \
  ZorDistanceBodyBody2* Name(ZorTopData* iTopData, ZorGeoFactory* iFactory1, Input* iFirst,                          \
                             const ZorMathTransformation& iMotion1, ZorGeoFactory* iFactory2, Input* iSecond,        \
                             const ZorMathTransformation& iMotion2, ZorSkillValue iSkill) {                          \
    return Create(iTopData, iFactory1, iFirst, iMotion1, iFactory2, iSecond, iMotion2, ZorDistanceBodyBody::Minimum, \
                  ZorDistanceBodyBody::General, iSkill);                                                             \
  }
// Six uses give twelve functions. The two names differ in nothing but the name, as both lead to
// the same Create.
ZorDefineDistanceBodyBody2(ZorCreateDistanceBodyBody2, ZorBody) ZorDefineDistanceBodyBody2(ZorCreateDistanceBodyBody2, ZorCell)
    ZorDefineDistanceBodyBody2(ZorCreateDistanceBodyBody2, ZorDomain)
        ZorDefineDistanceBodyBody2(ZorCreateDistanceBodyBody2Light, ZorBody)
            ZorDefineDistanceBodyBody2(ZorCreateDistanceBodyBody2Light, ZorCell)
                ZorDefineDistanceBodyBody2(ZorCreateDistanceBodyBody2Light, ZorDomain)
