/*
 * Builds a geodesic line on a support, leaving a point in a given direction between two lengths.
 * The creating function checks the point, the factory and the direction; running the operator then
 * checks the lengths, makes a linear geodesic body and lays it on the support, and the laid body
 * becomes the result. For replay, the lengths and direction go into a record while the bodies
 * travel as declared inputs, and the loader joins both again through the same creating function,
 * so its checks apply there too.
 */
#include "ZorTopGeodesicLineOperator.h"

#include <cmath>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorIBasicBodyFactory.h"
#include "ZorShellTools.h"
#include "ZorTopLineOperator.h"
#include "project/ZorLayDownOperator.h"
#include "system/ZorNamedErrors.h"

namespace {
// The order in Fields is the stored order for writing and reading alike, so swapping members there
// would misread existing streams.
struct GeodesicLineRecord {
  double Length1 = 0, Length2 = 0;
  ZorMathVector Direction;
  void Fields(ZorRecordFields& ioFields) { ioFields(Length1, Length2, Direction); }
};

class ZorTopGeodesicLineOperatorVq3 final : public ZorTopGeodesicLineOperator {
 public:
  ZorTopGeodesicLineOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport, ZorBody* iPoint,
                                const ZorMathVector& iDirection, double iLength1, double iLength2)
      : ZorTopGeodesicLineOperator(iFactory, iTopData),
        _Support(iSupport),
        _Point(iPoint),
        _Length1(iLength1),
        _Length2(iLength2),
        _Direction(iDirection) {}
  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopGeodesicLineOperator; }
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override {
    // The support comes first and the point second, the positions 1 and 2 under which the loader
    // asks for them.
    AddInputBody(_Support, ZorPlainInput);
    AddInputBody(_Point, ZorPlainInput);
    ZorTopGeodesicLineOperator::RequireDefinitionOfInputAndOutputObjects();
  }

 private:
  ZorBody* CreateGeodesicBody(ZorTopData* iTopData) const;
  ZorHandle<ZorBody> _Support;
  ZorHandle<ZorBody> _Point;
  double _Length1, _Length2;
  ZorMathVector _Direction;
};
}  // namespace

int ZorTopGeodesicLineOperatorVq3::RunOperator() {
  // Only the difference counts: 5 and 5 raise, while -5 and 5 pass.
  if (std::abs(_Length1 - _Length2) < GetFactory()->GetResolution()) ZorRaise(ZorErrors::TopOpInLinePtDirTooCloseLimits_ERR_6007);
  // Helper bodies are built under this silent copy; the operator's own journal is written once, by
  // the report on the final wire.
  ZorTopData silent = GetTopData()->GetSilentCopy();
  if (ZorBody* result = CreateGeodesicBody(&silent)) {
    SetResult(result);
    ZorReportWireOnShell(result, _Support, GetJournal());
  }
  return 0;
}

ZorBody* ZorTopGeodesicLineOperatorVq3::CreateGeodesicBody(ZorTopData* iTopData) const {
  const ZorIBasicBodyFactory_var bodies = GetFactory();
  // Carries the direction into the body creation below and, being a temporary, goes when the
  // method returns.
  const ZorTemporary<ZorBody> direction(ZorCreateTopLineFromDirection(GetFactory(), iTopData, _Point, _Direction, 10.0));
  if (!bodies || !direction) {
    ZorQelnull();
    return nullptr;
  }
  ZorTemporary<ZorBody> line(bodies->CreateBasicBody(
      iTopData, ZorIBasicBodyFactory::TypeLinear, ZorIBasicBodyFactory::SubTypePointDirection, _Point, direction.get(), nullptr,
      _Support, nullptr, &_Length1, &_Length2, 1, ZorIBasicBodyFactory::GeoGeodesic, nullptr));
  const std::unique_ptr<ZorLayDownOperator> layDown(ZorCreateTopLayDown(GetFactory(), iTopData, line.get(), _Support));
  if (!layDown) {
    ZorQelnull();
    return nullptr;
  }
  layDown->Run();
  ZorBody* laid = layDown->GetResult();
  if (!laid || layDown->GetDiagnostic() == ZorLayDownNothing) {
    // A separate laid body has no owner yet and must be removed before the raise. If it is the
    // line itself, the temporary still owns it and a removal here would be the first of two.
    if (laid != line.get()) GetFactory()->Remove(laid, 1);
    ZorRaise(ZorErrors::TopOpInNotLyingOn);
  }
  // Laying down may give back the very line it was given. That line then has to leave the
  // temporary, or the returned body would be removed on the way out.
  if (laid == line.get()) line.release();
  return laid;
}

void ZorTopGeodesicLineOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  ZorTopGeodesicLineOperator::WriteInput(ioStream);
  ZorWriteRecord(ioStream, GeodesicLineRecord{_Length1, _Length2, _Direction});
}

void ZorTopGeodesicLineOperatorVq3::Dump(ZorQelOutput& ioOutput) {
  ZorTopGeodesicLineOperator::Dump(ioOutput);
  ioOutput << "Topological operator that creates a geodesic line";
  if (_Point) ioOutput << " from point " << _Point->GetPersistentTag();
  ioOutput << " , a direction (" << _Direction.X << ", " << _Direction.Y << ", " << _Direction.Z
           << ") , and with Length Start = " << _Length1 << " and Length End = " << _Length2 << "\n";
}

ZorTopGeodesicLineOperator* ZorCreateTopGeodesicLineOperatorFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                          ZorBody* iSupport, ZorBody* iPoint,
                                                                          const ZorMathVector& iDirection, double iLength1,
                                                                          double iLength2) {
  if (!ZorTopBasicTools::CheckBodyDimension(iPoint, 0)) ZorRaise(ZorErrors::TopOpInInvalidDimension.In("ZorBrindle"), "0");
  // Has to precede the direction test, which reads the resolution from the factory.
  if (!iFactory) ZorRaise(ZorErrors::TopOpInNull);
  if (iDirection.Norm() < iFactory->GetResolution()) ZorRaise(ZorErrors::TopOpInLineTooSmallLength_ERR_6005);
  return new ZorTopGeodesicLineOperatorVq3(iFactory, iTopData, iSupport, iPoint, iDirection, iLength1, iLength2);
}

ZorTopGeodesicLineOperator* ZorLoadTopGeodesicLineOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  GeodesicLineRecord record;
  const int version = ZorReadRecord(ioStream, record);
  ZorBody* support = base.GetInputBody(1);
  // A version of 0 means that no record was read. The lengths are checked here because they come
  // straight from the stream.
  if (!version || !support || !base.IsInModel(record.Length1) || !base.IsInModel(record.Length2)) {
    ZorQelnull();
    return nullptr;
  }
  ZorTopGeodesicLineOperator* loaded = ZorCreateTopGeodesicLineOperatorFromDirection(
      base.Factory, &base.TopData, support, base.GetInputBody(2), record.Direction, record.Length1, record.Length2);
  base.Restore(loaded);
  return loaded;
}
