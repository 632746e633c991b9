/*
 * Flattens a skin body by putting an operator's interface over an unfolding engine, which is
 * created at first use and holds nearly all the settings. Setters, transfers, dump and streaming
 * all go to that engine. A run lets it unroll the whole skin or, once a second reference is set,
 * cuts the skin along that reference, unrolls each half on its own and gives both back to the same
 * engine, so the result is fetched from one place either way. The free functions at the end make
 * an operator from its inputs or rebuild one from a stream.
 */
#include "ZorTopShellExpansion.h"

#include <algorithm>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorFlattenerODFStrategy.h"
#include "ZorTopFrFShellUnfoldImpl.h"
#include "cut/ZorHybSplit.h"
#include "project/ZorLayDownOperator.h"
#include "stream/ZorQelOutput.h"
#include "system/ZorNamedErrors.h"

namespace {

struct ExpansionRecord {
  static constexpr std::int16_t Version = 3;  // since then the other options follow in a block of their own
  ZorMathPoint Origin;
  ZorMathVector Direction{0, 0, 0};
  // Stays at 1 after reading a record of version 1, which has no mode.
  std::int32_t Mode = 1;
  // The order here is the layout in the stream. A further field has to go last and behind a
  // version test, as Mode does, or older records can no longer be read.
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
  // With the switch off the call is dropped and the skin is unrolled in one piece. The vector is
  // ignored: RunHalves gives both halves the direction of the first reference.
  void SetSecondReference(ZorBody* iSecondReference, const ZorMathVector&, const ZorMathPoint& iSecondOrigin) override {
    if (!ZorGetUnfoldSwitch("Qel_ShellExpansion_2Ref")) return;
    _SecondReference = iSecondReference;
    _SecondOrigin = iSecondOrigin;
  }
  // Keeps the order of the input: a body that fails leaves a null at its place in oBodies, and the
  // return value counts these nulls. The output list is emptied first, so it must not be the input
  // list.
  int RunTransfer(const ZorListPtrZorBody& iBodies, ZorListPtrZorBody& oBodies, ZorQelJournalList* iJournal,
                  unsigned char iFlag) override {
    oBodies.Empty();
    int failures = 0;
    for (ZorBody* const body : iBodies) {
      ZorBody* image = nullptr;
      RunTransfer(body, image, iJournal, iFlag);
      oBodies.Append(image);
      failures += image == nullptr;
    }
    return failures;
  }
  void RunTransfer(ZorBody* iBody, ZorBody*& oBody, ZorQelJournalList* iJournal, unsigned char iFlag) override {
    Unfold().RunTransfer(iBody, oBody, iJournal, iFlag);
  }

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::ZorTopShellExpansion; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond, 1); }
  int RunOperator() override {
    // A new cut would replace _Halves, whose faces the transfers go by, so with a second reference
    // and a result at hand a further run changes nothing and returns 1.
    if (_SecondReference && _Result) return 1;
    const int code = _SecondReference ? RunHalves() : Unfold().RunOperator();
    // Fetched without a journal and whatever the code is. The journal is served later, by
    // GetResult.
    SetResult(Unfold().GetResult(nullptr));
    return code;
  }
  using ZorTopShellExpansion::GetResult;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override {
    // Asked again just to fill the journal; the body it returns is dropped, as the base class
    // gives out the one kept by RunOperator.
    if (_Result) Unfold().GetResult(iJournal);
    return ZorTopShellExpansion::GetResult(iJournal);
  }
  void RequireDefinitionOfInputAndOutputObjects() override {
    // The skin is declared before the option objects; loading takes it back as input body 1.
    AddInputBody(_Skin, ZorPlainInput);
    for (ZorIQelObject* const object : Unfold().GetOptionObjects()) AddInputObject(object, ZorPlainInput);
    ZorTopShellExpansion::RequireDefinitionOfInputAndOutputObjects();
  }
  // The order must match ZorLoadZorTopShellExpansion: the base part, the expansion record, then
  // the block of options.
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
    // Made from the skin at the first call that needs it, so an error from the check of the skin
    // can come out of a setter or Dump as well as out of a run.
    if (!_Unfold) {
      _Unfold.reset(ZorTopFrFShellUnfoldImpl::Create(GetFactory(), GetTopData(), _Skin));
      _Unfold->SetExpansion();
    }
    return *_Unfold;
  }

 private:
  int RunHalves();
  ZorTemporary<ZorBody> CutHalf(ZorBody* iLaidWire, int iSide, ZorQelJournalList* ioJournal);

  ZorHandle<ZorBody> _Skin;
  std::unique_ptr<ZorTopFrFShellUnfoldImpl> _Unfold;
  // Null means that the skin is unrolled in one piece; otherwise RunOperator goes through
  // RunHalves.
  ZorHandle<ZorBody> _SecondReference;
  // Counts just across the lines: RunHalves replaces its place along the direction by that of the
  // first origin.
  ZorMathPoint _SecondOrigin;
  ZorTemporary<ZorBody> _Halves[2];  // transfers go by their faces
};

// Cuts the skin with the laid wire and returns the half on side iSide, -1 or 1. The split reports
// to a journal of its own, whose entries can be changed before they are added to ioJournal, where
// both halves come together. Raises if the split gives no body.
ZorTemporary<ZorBody> ZorTopShellExpansionImpl::CutHalf(ZorBody* iLaidWire, int iSide, ZorQelJournalList* ioJournal) {
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  ZorTopData data(GetTopData()->GetSoftwareConfiguration(), journal);
  const std::unique_ptr<ZorHybSplit> split(ZorCreateTopSplit(GetFactory(), &data, _Skin, iSide, _SecondReference, iLaidWire));
  split->Run();
  if (!split->GetResult()) ZorRaise(ZorErrors::TopOpInNotLyingOn);
  journal->Tass();
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry))
    if (ZorQelJournalItem* const item = entry->CastToReportItem(); item && item->GetType() == ZorQelJournal::Deletion)
      item->SetActiveMode(0);  // it is in the other half
  journal->Tass();
  journal->Duplicate(ioJournal, 0);
  return ZorTemporary<ZorBody>(split->GetResult());
}

// The halves are unrolled towards each other from a line each, as far apart as the longest way from one line to the other. Where
// that way is shorter, a gap opens between them.
int ZorTopShellExpansionImpl::RunHalves() {
  // A copy, not a reference: it is the starting point for the settings of both halves.
  const ZorTopFrFShellUnfoldImpl::Expansion near = Unfold().SetExpansion();
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorLayDownOperator> lay(ZorCreateTopPoseSur(GetFactory(), &silent, _SecondReference, _Skin));
  lay->Run();
  ZorBody* const laid = lay->GetResult();
  // Laying down may hand back the second reference itself. It is then not owned here, or it would
  // be removed at the end of this function while _SecondReference still needs it.
  const ZorTemporary<ZorBody> own(laid == _SecondReference ? nullptr : laid);
  if (!laid) ZorRaise(ZorErrors::TopOpInNotLyingOn);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  _Halves[0] = CutHalf(laid, -1, journal);
  _Halves[1] = CutHalf(laid, 1, journal);
  const auto getDistance = [&](const ZorTemporary<ZorBody>& half) { return half->GetBoundingBox().DistanceTo(near.Origin); };
  // Half 0 has to be the one at the first origin, since it gets that origin below. On a tie the
  // order of the cuts stays.
  if (getDistance(_Halves[1]) < getDistance(_Halves[0])) std::swap(_Halves[0], _Halves[1]);

  std::unique_ptr<ZorTopFrFShellUnfoldImpl> halves[2];
  for (const int i : {0, 1}) {
    halves[i].reset(ZorTopFrFShellUnfoldImpl::Create(GetFactory(), &silent, _Halves[i].get()));
    ZorTopFrFShellUnfoldImpl::Expansion& expansion = halves[i]->SetExpansion();
    expansion = near;
    const ZorMathDirection along = near.Direction;  // places along both lines are the same
    // Shifts the second origin along the direction until it is level with the first. With the
    // first at (0, 0, 0), the direction (1, 0, 0) and the second at (5, 3, 0), the product is 5
    // and the origin becomes (0, 3, 0).
    if (i == 1) expansion.Origin = _SecondOrigin - along * ((_SecondOrigin - near.Origin) * along);
    if (const int code = halves[i]->RunOperator()) return code;
  }
  const auto girths = static_cast<ZorFlattenerODFStrategy*>(halves[0]->GetFlattener())->GetGirths();
  auto& farStrategy = static_cast<ZorFlattenerODFStrategy&>(*halves[1]->GetFlattener());
  double longest = 0;
  // Each far girth is added to the near girth at the first place not before its own, or to the
  // last one if there is none; this needs the near list sorted by place. With near pairs (0, 10)
  // and (5, 12), a far pair (3, 7) gives 7 + 12 = 19.
  for (const auto& [place, girth] : farStrategy.GetGirths()) {
    const auto next = std::ranges::lower_bound(girths, place, {}, &std::pair<double, double>::first);
    longest = std::max(longest, girth + (next == girths.end() ? girths.back() : *next).second);
  }
  farStrategy.MeasureBackFrom(longest);
  // Both engines end with this function, so whatever is needed from them has to be taken over
  // here, after the far half has been measured back. The cut bodies live on in _Halves.
  Unfold().TakeHalves(*halves[0], *halves[1], journal);
  return 0;
}

}  // namespace

// The new operator belongs to the caller. Null arguments raise before anything is made.
ZorTopShellExpansion* ZorCreateTopShellExpansion(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin) {
  if (!iFactory || !iTopData || !iSkin) ZorRaise(ZorErrors::TopOpInNull);
  return new ZorTopShellExpansionImpl(iFactory, iTopData, iSkin);
}

// Returns null if there is no factory, the record can't be read or its block of options can't;
// otherwise the operator passes to the caller.
ZorTopShellExpansion* ZorLoadZorTopShellExpansion(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  ExpansionRecord record;
  const int version = base.Factory ? ZorReadRecord(ioStream, record) : 0;
  if (!version) return nullptr;
  auto expansion = std::make_unique<ZorTopShellExpansionImpl>(base.Factory, &base.TopData, base.GetInputBody(1));
  auto& [origin, direction, mode] = expansion->Unfold().SetExpansion();
  origin = record.Origin;
  direction = record.Direction;
  // A negative mode in the record leaves the engine's own in force.
  if (record.Mode >= 0) mode = record.Mode;
  ZorTopFrFShellUnfoldImpl::Options options;
  ZorBody* skin = nullptr;
  // Records before version 3 have no such block, so nothing is read for them and the options keep
  // their defaults.
  if (version > 2 && !ZorTopFrFShellUnfoldImpl::ReadOptions(ioStream, base.Factory, options, skin)) return nullptr;
  expansion->Unfold().SetOptions(options);
  base.Restore(expansion.get());
  return expansion.release();
}
