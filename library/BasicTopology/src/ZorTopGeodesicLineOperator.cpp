#include "ZorTopGeodesicLineOperator.h"

#include <cmath>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorIBasicBodyFactory.h"
#include "ZorShellTools.h"
#include "ZorTopLineOperator.h"
#include "project/ZorLayDownOperator.h"

namespace {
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
    AddInputBody(_Support, 32);
    AddInputBody(_Point, 32);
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
  if (std::abs(_Length1 - _Length2) < GetFactory()->GetResolution()) ZorRaise(ZorErrors::TopOpInLinePtDirTooCloseLimits_ERR_6007);
  ZorTopData silent = GetTopData()->GetSilentCopy();
  if (ZorBody* result = CreateGeodesicBody(&silent)) {
    SetResult(result);
    ZorReportWireOnShell(result, _Support, GetJournal());
  }
  return 0;
}

ZorBody* ZorTopGeodesicLineOperatorVq3::CreateGeodesicBody(ZorTopData* iTopData) const {
  const ZorIBasicBodyFactory_var bodies = GetFactory();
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
    if (laid != line.get()) GetFactory()->Remove(laid, 1);
    ZorRaise(ZorErrors::TopOpInNotLyingOn);
  }
  if (laid == line.get()) line.release();
  return laid;
}

void ZorTopGeodesicLineOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  ZorTopGeodesicLineOperator::WriteInput(ioStream);
  ioStream.OpenWriteStreamHeader(1);
  ioStream.WriteShort("iVersion", 1);
  ioStream.WriteDouble("Length1", _Length1);
  ioStream.WriteDouble("Length2", _Length2);
  ioStream.WriteVector("Direction", _Direction);
  ioStream.CloseWriteStreamHeader();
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
  if (!iFactory) ZorRaise(ZorErrors::TopOpInNull);
  if (iDirection.Norm() < iFactory->GetResolution()) ZorRaise(ZorErrors::TopOpInLineTooSmallLength_ERR_6005);
  return new ZorTopGeodesicLineOperatorVq3(iFactory, iTopData, iSupport, iPoint, iDirection, iLength1, iLength2);
}

ZorTopGeodesicLineOperator* ZorLoadTopGeodesicLineOperator(ZorQelStream& ioStream) {
  const ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  ZorTopData topData = base.TopData;
  std::int16_t version = -1;
  double length1 = 0, length2 = 0;
  ZorMathVector direction;
  ioStream.OpenReadStreamHeader(1);
  ioStream.ReadShort("iVersion", version);
  ioStream.ReadDouble("Length1", length1);
  ioStream.ReadDouble("Length2", length2);
  ioStream.ReadVector("Direction", direction);
  ioStream.CloseReadStreamHeader();
  ZorBody* support = base.GetInputBody(1);
  if (version != 1 || !support || !base.IsInModel(length1) || !base.IsInModel(length2)) {
    ZorQelnull();
    return nullptr;
  }
  ZorTopGeodesicLineOperator* loaded = ZorCreateTopGeodesicLineOperatorFromDirection(
      base.Factory, &topData, support, base.GetInputBody(2), direction, length1, length2);
  base.Restore(loaded);
  return loaded;
}
