/*
 * Decides which candidate contexts serve the vertices where neighbouring linear zones meet in a
 * hard zone. The filter drops candidates that lie too far from the poly-line points they go with,
 * and the chaining functions enter candidates into a CornerPlaces that links vertices to contexts
 * by index. Pairs that share a zone touch the same vertices, so the order of entry and the replace
 * flag decide which context a vertex ends up with.
 */
#include "AutoBase/ZorAutoBaseHardZoneInitConstructor.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"

using HardZoneInitConstructor = ZorAutoBaseHardZoneInitConstructor;

const char* HardZoneInitConstructor::GetClassNameW() const { return "ZorAutoBaseHardZoneInitConstructor"; }
void HardZoneInitConstructor::SetExpectations() {
  if (!_Init) ZorQelnull();
}
void HardZoneInitConstructor::SetBuildableObject(ZorAutoBaseHardZoneInit* iInit) {
  ZorAutoBaseConstructor::SetBuildableObject(iInit);
  _Init = iInit;
}

const ZorAutoBaseUVContext* HardZoneInitConstructor::GetFirstUVWContext(const ZorAutoBasePolyPoint* iPoint) {
  const ZorAutoBaseUVWContextSet* const contexts = iPoint->GetUVWContextSet();
  if (!contexts) ZorQelnull();
  return contexts && !contexts->GetUVContexts().empty() ? &contexts->GetUVContexts().front() : nullptr;
}

// Indices runs parallel to Vertices and holds positions in Contexts counted from 1. If a vertex
// with index 2 is added again with context 4, it keeps 2 without iReplaces and gets 4 with it.
void HardZoneInitConstructor::CornerPlaces::Add(const ZorAutoBaseUVContext& iContext,
                                                std::initializer_list<ZorAutoBaseGeoVertex*> iVertices, bool iReplaces) {
  Contexts.push_back(iContext);
  const int index = static_cast<int>(Contexts.size());
  for (ZorAutoBaseGeoVertex* const vertex : iVertices) {
    if (const int place = Vertices.Locate(vertex)) {
      if (iReplaces) Indices[place] = index;
    } else {
      Vertices.Append(vertex);
      Indices.Append(index);
    }
  }
}
// The middle candidate outranks the outer ones. Say pair (A, B) enters contexts 1 to 3: the
// vertices of B get 2 and 3. Pair (B, C) then offers context 4 to the first of them, which keeps
// 2, while its middle context 5 replaces the 3 of the other.
void HardZoneInitConstructor::ChainBoundaryCurves3(const ZorAutoBaseLinearZoneInit* iFirst,
                                                   const ZorAutoBaseLinearZoneInit* iSecond, const Candidates& iCandidates,
                                                   CornerPlaces& ioPlaces) {
  ZorAutoBaseGeoVertex *firstFar = nullptr, *firstNear = nullptr, *secondNear = nullptr, *secondFar = nullptr;
  // The near vertex is the second end vertex of the first zone but the first end vertex of the
  // second zone.
  iFirst->GetEndVertices(firstFar, firstNear);
  iSecond->GetEndVertices(secondNear, secondFar);
  const auto& [ofFirst, ofSecond, between] = iCandidates;
  if (ofFirst) ioPlaces.Add(*ofFirst, {firstFar}, false);
  if (!between) return ZorQelnull();
  ioPlaces.Add(*between, {firstNear, secondNear}, true);
  if (ofSecond) ioPlaces.Add(*ofSecond, {secondFar}, false);
}
void HardZoneInitConstructor::ChainBoundaryCurves2(const ZorAutoBaseLinearZoneInit* iFirst,
                                                   const ZorAutoBaseLinearZoneInit* iSecond,
                                                   const std::array<std::optional<ZorAutoBaseUVContext>, 2>& iCandidates,
                                                   CornerPlaces& ioPlaces) {
  ZorAutoBaseGeoVertex *firstNear = nullptr, *secondNear = nullptr, *far = nullptr;
  // Only the near vertices matter here, so far is overwritten and not read.
  iFirst->GetEndVertices(far, firstNear);
  iSecond->GetEndVertices(secondNear, far);
  const auto& [ofFirst, ofSecond] = iCandidates;
  // Tested before the call because Add stores the context even when no vertex takes it.
  if (ofFirst && !ioPlaces.Vertices.Locate(firstNear)) ioPlaces.Add(*ofFirst, {firstNear}, false);
  if (ofSecond && !ioPlaces.Vertices.Locate(secondNear)) ioPlaces.Add(*ofSecond, {secondNear}, false);
}

// Within half the usual spacing of the track's points from the line through them: where few of them run round a corner, what lies
// beyond it isn't far from one of them.
static bool IsNear(const ZorAutoBaseUVContext& iContext, const ZorAutoBasePolyLineExtractTrack* iTrack) {
  ZorMathPoint place;
  if (iContext.EvalPoint(place) != S_OK) return false;
  ZorListPtr<ZorAutoBasePolyPoint> points;
  iTrack->GetPolyPoints(points);
  // A quarter of the mean square is the square of half the spacing: 4 gives 1, so a distance of up
  // to 1 is near.
  const double mostSquare = iTrack->GetMeanSquareSpacing() / 4;
  for (int i = 2; i <= points.Size(); ++i) {
    // An inactive point takes both segments that meet at it out of the search.
    if (!points[i - 1]->IsActive() || !points[i]->IsActive()) continue;
    ZorMathPoint from, to;
    points[i - 1]->GetPoint(from);
    points[i]->GetPoint(to);
    const ZorMathVector step = to - from;
    const double length = step.SquareNorm();
    // length is already a square, so this is the share of the step at which place projects. For a
    // step from 0 to 4 and a place at 6 it is 24 / 16 = 1.5, held to 1, and the end point is
    // measured. Two equal points give 0 and avoid a division by zero.
    const double part = length > 0 ? std::clamp((place - from) * step / length, 0.0, 1.0) : 0;
    if ((from + step * part - place).SquareNorm() <= mostSquare) return true;
  }
  return false;
}

HRESULT HardZoneInitConstructor::FilterCornerCandidates(ZorAutoBaseThreadContext* iContext,
                                                        const ZorAutoBaseLinearZoneInit* iFirst,
                                                        const ZorAutoBaseLinearZoneInit* iSecond,
                                                        const ZorAutoBasePolyLineExtractTrack* iTrack,
                                                        Candidates& ioCandidates) const {
  auto& [ofFirst, ofSecond, between] = ioCandidates;
  const ZorAutoBaseHardZone* const corner = _Init ? _Init->GetHardZone() : nullptr;
  if (!between || !corner) {
    ZorQelnull();
    return E_FAIL;
  }
  // A degenerated zone keeps its candidates without the distance tests below.
  if (_Init->IsDegenerated()) return S_OK;

  ZorMathPoint point;
  between->EvalPoint(point);
  const int inFirst = iFirst->CountNearPointsOnSideExtract(iContext, point);
  const int inSecond = iSecond->CountNearPointsOnOppositeExtract(iContext, point);
  // The middle candidate decides for all three: it fails with more near points than the half count
  // on either extract, or with none on both while it also lies off the track.
  if (inFirst > iFirst->GetHalfPointCountOfSideExtract() || inSecond > iSecond->GetHalfPointCountOfOppositeExtract() ||
      (inFirst == 0 && inSecond == 0 && !IsNear(*between, iTrack))) {
    ioCandidates = {};
    return E_FAIL;
  }
  for (const auto& [init, candidate] : {std::pair(iFirst, &ofFirst), std::pair(iSecond, &ofSecond)}) {
    if (!*candidate) continue;
    const ZorAutoBaseLinkTrack* const link = init->GetEndLinkTrack();
    const ZorAutoBaseLinkTrack* const opposite = link ? link->GetOppositeTrack() : nullptr;
    if (!opposite) {
      ZorQelnull();
      return E_FAIL;
    }
    // In the corner, the opposite track has iTrack on one side; the neighbour on the other side is
    // the one the outer candidate must be near. A candidate that fails is dropped alone and the
    // call still succeeds.
    ZorAutoBaseTrack* beside = corner->GetNextTrack(opposite, -1);
    if (beside == iTrack) beside = corner->GetNextTrack(opposite, 1);
    const ZorAutoBasePolyLineExtractTrack* const far = beside ? beside->AsPolyLineExtractTrack() : nullptr;
    if (!far || !IsNear(**candidate, far)) candidate->reset();
  }
  return S_OK;
}
