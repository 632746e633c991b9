/*
 * Joins two neighbouring sectors whose reflect strips end at different heights. The constructor
 * sorts the two ends into a lower and a higher side. Build then prepares both sides, lengthens a
 * strip that falls short of the other's plane, extrapolates the skin of the lower ribbon, cuts a
 * patch out of it and trims the two strips. Both sides must be prepared before either is
 * lengthened, since each is measured against the other's normal. A step that reports failure ends
 * the build with the output list untouched.
 */
#include <algorithm>

#include "AutoBase/ZorAutoBaseG2SkinExtrapol.h"
#include "AutoDraft/ZorAutoDraftHardZoneSubSubSector.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "DraftZoneTools.h"
#include "cut/ZorHybSplit.h"
#include "stream/ZorQelVersionLevel.h"

using Sector = ZorAutoDraftHardZoneSubSubSector;

// Between two reflect lines that end at different heights on one edge. Both strips grow until they meet; the skin under the lower
// one, beyond the edge, fills the step.
class Sector::StepJunction {
 public:
  StepJunction(Sector* iFirst, Sector* iNext, ZorPersistentCellsJournal* ioCellsJournal)
      : _Owner(*iFirst), _Oracle(iFirst->Oracle()), _Context(iFirst->_ThreadContext), _CellsJournal(ioCellsJournal) {
    // Without both vertices _Lower.At stays null, which Build takes as its sign to give up.
    const ZorVertex *const first = iFirst->_End.Vertex, *const second = iNext->_Start.Vertex;
    if (!first || !second) return;
    _Upwards = iFirst->GetUpwards();
    // Equal heights count as the first being higher. With upwards (0, 0, 1), a first end at height
    // 5 and a second start at height 3 the product is -2, so the next sector becomes the lower
    // side and _Sign is -1.
    const bool isFirstHigher = _Upwards * (second->GetMathPoint() - first->GetMathPoint()) <= 0;
    _Sign = isFirstHigher ? -1 : 1;
    _Lower = {isFirstHigher ? iNext : iFirst, isFirstHigher ? &iNext->_Start : &iFirst->_End, _Sign};
    _Higher = {isFirstHigher ? iFirst : iNext, isFirstHigher ? &iFirst->_End : &iNext->_Start, -_Sign};
  }
  bool Build(ZorListPtrZorPersistentBody& oBodies);

 private:
  struct Side {
    Sector* At = nullptr;
    End* Place = nullptr;
    int Sign = 0;
    const ZorAutoDraftReflectRibbon* Ribbon = nullptr;
    ZorPersistentBody* Skin = nullptr;
    // Owns the lengthened strip if there is one. Skin then points to it, so the side has to live
    // as long as Skin is used.
    TemporaryDraftBody Longer = nullptr;
    ZorMathVector Normal = {};  // of the strip at its end; the other one stays on its lower side

    ZorMathPoint GetPoint() const { return Place->Vertex->GetMathPoint(); }
  };
  bool Prepare(Side& ioSide) const;
  bool Reach(Side& ioSide, const Side& iOther) const;  // its plane
  TemporaryDraftBody Trim(const Side& iSide, const Side& iOther, ZorBody* iWire) const;

  Sector& _Owner;
  ZorTopOracle* _Oracle;
  ZorAutoBaseThreadContext* _Context;
  ZorPersistentCellsJournal* _CellsJournal;
  ZorMathVector _Upwards;
  int _Sign = 0;
  Side _Lower, _Higher;
};

bool Sector::StepJunction::Prepare(Side& ioSide) const {
  ioSide.Ribbon = ioSide.At && ioSide.At->_Ribbon ? ioSide.At->_Ribbon->AsReflectRibbon() : nullptr;
  ioSide.Skin = ioSide.At ? ioSide.At->GetChainBody() : nullptr;
  if (!ioSide.Ribbon || !ioSide.Skin || !ioSide.Place->CutEdge) return false;
  const double angle = _Owner._Tool->GetDraftAngle() * ZorDegreeToRadian;
  ZorMathVector ruling;
  if (!ZorAutoDraftUtilities(_Oracle).ComputeDraftDirections(ioSide.GetPoint(), ioSide.Place->Direction,
                                                             _Owner._Tool->GetPullingDirection(), std::sin(angle),
                                                             std::cos(angle), ioSide.Normal, ruling, _Owner._Tool->GetMode()))
    return false;
  // Either sign of the normal describes the same plane. Turning it to the upward side gives the
  // signed distances in Reach and Trim one meaning for both strips.
  if (ioSide.Normal * _Upwards < 0) ioSide.Normal = -ioSide.Normal;
  return true;
}

// The strip goes on level at its end.
bool Sector::StepJunction::Reach(Side& ioSide, const Side& iOther) const {
  constexpr double smallest = 1e-6;
  double distance = ZorMathInfinite;
  // The vertex farthest behind the other plane decides, so that both ends of the cut edge get
  // across.
  for (const ZorVertex* const vertex : {ioSide.Place->CutEdge->GetStartVertex(), ioSide.Place->CutEdge->GetEndVertex()})
    distance = std::min(distance, (vertex->GetMathPoint() - iOther.GetPoint()) * iOther.Normal);
  if (distance >= 0) return true;
  // Change of the distance to the other plane per unit of length along the strip's level
  // direction. With a distance of -2 and a slope of 0.5 the strip lacks 4 and is asked to grow by
  // 4.4; the extra tenth makes it cross the plane instead of just touching it. For nearly parallel
  // strips the length would grow without bound, hence the refusal.
  const double slope = ZorMathDirection(_Upwards ^ ioSide.Normal) * iOther.Normal;
  if (std::abs(slope) < smallest) return false;
  ioSide.Skin->CreateCellsFromZorBody(_Context, 0, 1, 0);
  const ZorListPtrZorPersistentEdge edges(
      ZorPersistentEdge::GetUniquePersistentEdgeFromZorEdge(_Oracle->GetPersistentCellFactory(), ioSide.Place->CutEdge));
  ZorAutoBaseG2SkinExtrapol extrapolation(_Oracle, ioSide.Skin, edges, 1.1 * std::abs(distance / slope));
  extrapolation.Run();
  ioSide.Longer.reset(extrapolation.GetResult());
  if (ioSide.Longer) ioSide.Skin = ioSide.Longer.get();
  // When the extrapolation gives nothing, the side keeps its old skin, and the build goes on with
  // that only if this switch is active.
  return ioSide.Longer || _Oracle->IsSwitchActive(ZorQelVersionLevel_AutoDraft_ForFailedExtrapol);
}

// The strips differ in length, so that the wire may end on one of them.
TemporaryDraftBody Sector::StepJunction::Trim(const Side& iSide, const Side& iOther, ZorBody* iWire) const {
  const auto journal = MakeJournal(_Oracle);
  ZorTopData data(_Oracle->GetSoftwareConfiguration(), journal);
  ZorBody* const skin = iSide.Skin->GetBody(_Context);
  // The list needs a name: min_element returns an iterator into it, which is still read when the
  // split is set up.
  const ZorListPtrZorVertex vertices = skin->GetCells<ZorVertex>();
  const auto deepest = std::ranges::min_element(
      vertices, {}, [&](const ZorVertex* vertex) { return (vertex->GetMathPoint() - iOther.GetPoint()) * iOther.Normal; });
  ZorBody* const trimmed = RunOperator("ZorHybSplit", [&] {
    ZorHybSplit* const split = ZorCreateTopSplitShellWithKeepRemove(_Context->GetFactory(), &data, skin, iWire, 1);
    split->SetSelectedCells({}, ZorListPtrZorCell(*deepest));
    return split;
  });
  return TemporaryDraftBody(MakePersistent(_Oracle, _Context, trimmed, iSide.Skin, journal));
}

bool Sector::StepJunction::Build(ZorListPtrZorPersistentBody& oBodies) {
  if (!_Lower.At || !_Owner._End.Edges || !Prepare(_Lower) || !Prepare(_Higher)) return false;
  if (!Reach(_Lower, _Higher) || !Reach(_Higher, _Lower)) return false;
  ZorGeoFactory* const factory = _Context->GetFactory();
  ZorTopData data(_Oracle->GetSoftwareConfiguration());
  // Fetched after Reach, which may have replaced the skins by longer ones.
  ZorBody *const lower = _Lower.Skin->GetBody(_Context), *const higher = _Higher.Skin->GetBody(_Context);
  ExtrapolatedRibbon under;
  const HRESULT extrapolated = _Owner.ExtrapolateRibbonSkin(_Lower.Ribbon, higher, lower, _Higher.GetPoint(), _Lower.GetPoint(),
                                                            *_Owner._End.Edges, under);
  // Takes ownership before the result is checked, so that a skin left by a failed call is released
  // as well.
  const TemporaryDraftBody skin(under.Skin);
  if (extrapolated != S_OK) return false;
  NearestWire across;
  if (_Owner.IntersectAndPickNearestWire(skin->GetBody(_Context), higher, _Higher.GetPoint(), across) != S_OK) return false;
  const ZorTemporary<ZorBody> wire(MakeBodyWith(_Context, across.Wire));
  const bool isFarHigher = _Upwards * (across.Near->GetMathPoint() - across.Far->GetMathPoint()) <= 0;
  // The wire is split at the first point of the extrapolation, and the higher of its two end
  // vertices tells the parts apart.
  const ZorTemporary<ZorBody> upper(RunOperator("ZorHybSplit", [&] {
    ZorHybSplit* const split = ZorCreateTopSplitWireWithKeepRemove(factory, &data, wire.get(), under.Points[0].get());
    split->SetSelectedCells({}, ZorListPtrZorCell(isFarHigher ? across.Far : across.Near));
    return split;
  }));
  if (!upper || upper->GetNumberOfDomains() != 1) return false;
  ZorPersistentBody* patch = nullptr;
  if (_Owner.CutSkinByContour(_CellsJournal, _Lower.At, _Lower.Skin, _Sign, under.Points, under.SplitWire.get(), upper.get(),
                              skin.get(), patch) != S_OK)
    return false;
  TemporaryDraftBody ownPatch(patch);
  const ZorTemporary<ZorBody> meeting(MakeBodyWith(_Context, under.Wire.Wire));
  ZorListPtrZorBody wires(upper.get());
  wires.Append(meeting.get());
  const ZorTemporary<ZorBody> trimming(AssembleBodies(_Oracle, _Context, wires, nullptr, 0));
  if (!trimming) return false;
  // The lower strip is cut by the meeting wire alone. The higher one is also cut by the upper
  // wire, which is part of the patch's contour.
  TemporaryDraftBody lowerPart = Trim(_Lower, _Higher, meeting.get()), higherPart = Trim(_Higher, _Lower, trimming.get());
  if (!lowerPart || !higherPart) return false;
  // Ownership passes to the list once nothing can fail any more, in the order higher strip, patch,
  // lower strip.
  oBodies = higherPart.release();
  oBodies.Append(ownPatch.release());
  oBodies.Append(lowerPart.release());
  return true;
}

HRESULT Sector::BuildReflectStepJunction(ZorPersistentCellsJournal* ioCellsJournal, Sector* iNext,
                                         ZorListPtrZorPersistentBody& oBodies) {
  return StepJunction(this, iNext, ioCellsJournal).Build(oBodies) ? S_OK : E_FAIL;
}
