#include "ZorTopShellExpansion.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopFrFShellUnfoldImpl.h"
#include "stream/ZorQelOutput.h"
#include "system/ZorNamedErrors.h"

namespace {

struct ExpansionRecord {
  static constexpr std::int16_t Version = 3;  // since then the other options follow in a block of their own
  ZorMathPoint Origin;
  ZorMathVector Direction{0, 0, 0};
  std::int32_t Mode = 1;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Origin, Direction);
    if (ioFields.GetVersion() > 1) ioFields(Mode);
  }
};

class ZorTopShellExpansionImpl final : public ZorTopShellExpansion {
 public:
  ZorTopShellExpansionImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin)
      : ZorTopShellExpansion(iFactory, iTopData), _Skin(iSkin) {}

  void SetOriginOnReference(const ZorMathPoint& iOrigin) override { Unfold().SetExpansion().Origin = iOrigin; }
  void SetReferenceVector(const ZorMathVector& iVector) override { Unfold().SetExpansion().Direction = iVector; }
  void SetShellExpansionMode(int iMode) override { Unfold().SetExpansion().Mode = iMode; }
  int SetInitialLocation(const ZorMathPlane& iPlane, ZorFace* iFace) override {
    return Unfold().SetInitialLocation(iPlane, iFace);
  }
  void SetInitialLocation(ZorBody* iFixedWire) override { Unfold().SetInitialLocation(iFixedWire); }
  int SetInitialLocation(ZorVertex* iVertex, ZorEdge* iEdge, ZorFace* iFace) override {
    return Unfold().SetInitialLocation(iVertex, iEdge, iFace);
  }
  void SetTargetLocation(const ZorMathPlane* iPlane) override { Unfold().SetTargetLocation(iPlane); }
  void SetTransfertTolerance(double iTolerance) override { Unfold().SetTransfertTolerance(iTolerance); }
  void SetSecondReference(ZorBody*, const ZorMathVector&, const ZorMathPoint&) override {
    if (ZorGetUnfoldSwitch("Qel_ShellExpansion_2Ref")) ZorRaiseNotImplemented("ZorTopShellExpansion::SetSecondReference");
  }
  int RunTransfer(const ZorListPtrZorBody& iBodies, ZorListPtrZorBody& oBodies, ZorQelJournalList* iJournal,
                  unsigned char iFlag) override {
    return Unfold().RunTransfer(iBodies, oBodies, iJournal, iFlag);
  }
  void RunTransfer(ZorBody* iBody, ZorBody*& oBody, ZorQelJournalList* iJournal, unsigned char iFlag) override {
    Unfold().RunTransfer(iBody, oBody, iJournal, iFlag);
  }

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::ZorTopShellExpansion; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond, 1); }
  int RunOperator() override {
    const int code = Unfold().RunOperator();
    SetResult(Unfold().GetResult(nullptr));
    return code;
  }
  using ZorTopShellExpansion::GetResult;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override { return _Result ? Unfold().GetResult(iJournal) : nullptr; }
  void RequireDefinitionOfInputAndOutputObjects() override {
    AddInputBody(_Skin, ZorPlainInput);
    ZorTopShellExpansion::RequireDefinitionOfInputAndOutputObjects();
  }
  void WriteInput(ZorQelStream& ioStream) override {
    ZorTopShellExpansion::WriteInput(ioStream);
    const auto& [origin, direction, mode] = Unfold().SetExpansion();
    ZorWriteRecord(ioStream, ExpansionRecord{origin, direction, mode});
    Unfold().WriteOptions(ioStream);
  }
  void Dump(ZorQelOutput& ioOutput) override {
    const auto write = [&](const char* name, const auto& at) {
      ioOutput << name << "X:" << at.X << ", Y:" << at.Y << ", Z:" << at.Z << "\n";
    };
    write(" Reference Vector -> ", Unfold().SetExpansion().Direction);
    write(" Origin on Reference Vector -> ", Unfold().SetExpansion().Origin);
    ZorTopShellExpansion::Dump(ioOutput);
  }

  // What does the work. It checks the skin when it is made.
  ZorTopFrFShellUnfoldImpl& Unfold() {
    if (!_Unfold) {
      _Unfold.reset(ZorTopFrFShellUnfoldImpl::Create(GetFactory(), GetTopData(), _Skin));
      _Unfold->SetExpansion();
    }
    return *_Unfold;
  }

 private:
  ZorHandle<ZorBody> _Skin;
  std::unique_ptr<ZorTopFrFShellUnfoldImpl> _Unfold;
};

}  // namespace

ZorTopShellExpansion* ZorCreateTopShellExpansion(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin) {
  if (!iFactory || !iTopData || !iSkin) ZorRaise(ZorErrors::TopOpInNull);
  return new ZorTopShellExpansionImpl(iFactory, iTopData, iSkin);
}

ZorTopShellExpansion* ZorLoadZorTopShellExpansion(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  ExpansionRecord record;
  const int version = base.Factory ? ZorReadRecord(ioStream, record) : 0;
  if (!version) return nullptr;
  auto expansion = std::make_unique<ZorTopShellExpansionImpl>(base.Factory, &base.TopData, base.GetInputBody(1));
  auto& [origin, direction, mode] = expansion->Unfold().SetExpansion();
  origin = record.Origin;
  direction = record.Direction;
  if (record.Mode >= 0) mode = record.Mode;
  ZorTopFrFShellUnfoldImpl::Options options;
  ZorBody* skin = nullptr;
  if (version > 2 && !ZorTopFrFShellUnfoldImpl::ReadOptions(ioStream, base.Factory, options, skin)) return nullptr;
  expansion->Unfold().SetOptions(options);
  base.Restore(expansion.get());
  return expansion.release();
}
