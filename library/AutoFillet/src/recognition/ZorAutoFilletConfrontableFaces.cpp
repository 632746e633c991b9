/*
 * Groups the faces on both sides of a support's inner sharp edges, so that two faces can be asked
 * whether they confront each other. CreateForSupport follows each sharp edge along its chain and
 * makes one pair of face lists from it. Depending on version switches it also widens the lists,
 * looks for fillets at the ends of the chain and excludes couples that meet smoothly.
 * AreConfrontable then answers from the stored places and exclusions without touching the topology
 * again.
 */
#include "AutoFillet/ZorAutoFilletConfrontableFaces.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoTool.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "search/ZorTopPropagationEdge.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

using Pair = ZorAutoFilletConfrontableFaces;

Pair::ZorAutoFilletConfrontableFaces(ZorTopOracle* iOracle, const ZorListPtrZorFace& iFirst, const ZorListPtrZorFace& iSecond,
                                     int iConvexity, bool iHasFilletAtEnd)
    : ZorOracleObject(iOracle),
      _FirstFaces(iFirst),
      _SecondFaces(iSecond),
      _ExcludedFaces(static_cast<std::size_t>(iFirst.Size())),
      _HasFilletAtEnd(iHasFilletAtEnd),
      _Convexity(iConvexity) {
  // Running backwards lets the first occurrence win if a face is listed twice: in A, B, A the face
  // A ends up with place 1. Places count from 1, whereas the excluded lists count from 0.
  for (int i = iFirst.Size(); i > 0; i--) _FirstPlaces[iFirst[i]] = i;
  for (int i = iSecond.Size(); i > 0; i--) _SecondPlaces[iSecond[i]] = i;
}

ZorListPtrZorFace Pair::GetFaces() const {
  ZorListPtrZorFace faces = _FirstFaces;
  faces.Append(_SecondFaces);
  faces.RemoveDuplicates();
  return faces;
}

// The result is true if some edge gave no chain or a chain lacked faces on one side. Pairs from
// the other edges are still delivered then.
bool Pair::CreateForSupport(const ZorAutoBasePolyLineSupport* iSupport, List& oPairs, ZorAutoTool* iTool) {
  oPairs.clear();
  ZorTopOracle* const oracle = iSupport->Oracle();
  ZorAutoBaseThreadContext* const context = oracle->RetrieveThreadContext();
  ZorBody* const body = iSupport->GetPersistentBody() ? iSupport->GetPersistentBody()->GetBody(context) : nullptr;
  if (!body) {
    ZorQelnull();
    return false;
  }
  const ZorAutoBaseUtilities utilities(oracle, context);
  const bool looksFarther = oracle->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP4);
  const bool excludesSmooth = oracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet);
  ZorListPtrZorEdge edges;
  iSupport->GetInnerSharpEdges(edges);
  ZorCellIndex treated;
  ZorListPtrZorCell snapping;
  bool hasFailed = false;
  for (ZorEdge* const edge : edges) {
    // An edge already covered by an earlier chain is skipped. If the chain from e1 also holds e2,
    // then e2 would only produce the same pair again.
    if (!treated.Add(edge)) continue;
    const std::unique_ptr<ZorTopPropagationEdge> chain = utilities.PropagateEdge(edge, body);
    if (!chain) {
      hasFailed = true;
      continue;
    }
    for (const ZorEdge* const one : chain->GetEdges()) treated.Add(one);
    ZorListPtrZorFace first = chain->GetFirstFaces(), second = chain->GetSecondFaces();
    first.RemoveNulls();
    second.RemoveNulls();
    first.RemoveDuplicates();
    second.RemoveDuplicates();
    // Checked after the nulls are gone, since a list of nulls alone has no face to confront.
    if (first.Size() == 0 || second.Size() == 0) {
      hasFailed = true;
      continue;
    }
    ZorListPtrZorFace filletFaces;
    bool hasFilletAtEnd = false;
    if (looksFarther) {
      ZorListPtrZorFace besideFirst, besideSecond;
      // Both lists are expanded before either is changed, so the faces found beside one do not
      // influence the other.
      utilities.DualExpandFaceList(first, second, besideFirst, besideSecond, body);
      first.Append(besideFirst);
      second.Append(besideSecond);
      hasFilletAtEnd = HasFilletAtExtremities(*chain, body, oracle, iTool ? iTool->AsConstantFilletTool() : nullptr, filletFaces);
    }
    if (hasFilletAtEnd) {
      snapping.Append(chain->GetEdges());
      snapping.Append(filletFaces);
    }
    oPairs.push_back(std::make_unique<Pair>(oracle, first, second, chain->GetConvexity(), hasFilletAtEnd));
    if (excludesSmooth) oPairs.back()->ComputeExcludedFaces();
  }
  // Edges and fillet faces of all chains are gathered first, so that the support gets one warning
  // instead of one for each chain.
  if (snapping.Size() > 0) {
    snapping.RemoveDuplicates();
    oracle->SendWarning(ZorDiagnoseCells(oracle, ZorErrors::TopOpInAutoFilletSnapping_ERR_8055, snapping));
  }
  return hasFailed;
}

static bool IsSmooth(const ZorTopOracle* iOracle, const ZorEdge* iEdge, const ZorFace* iFirst, const ZorFace* iSecond) {
  constexpr int smooth = 2;
  ZorTopSharpness sharpness;
  TopologicalBasic::GetGlobalSharpness(iOracle->GetSoftwareConfiguration(), iEdge, iFirst, iSecond, sharpness, nullptr, nullptr);
  return sharpness.Kind == smooth;
}

bool Pair::HasFilletAtExtremities(const ZorTopPropagationEdge& iChain, const ZorBody* iBody, const ZorTopOracle* iOracle,
                                  const ZorAutoConstantFilletTool* iTool, ZorListPtrZorFace& ioFaces) {
  const int convexity = iChain.GetConvexity();
  if (!iTool || convexity == 0) return false;
  const double own = convexity > 0 ? iTool->GetConvexRadius() : iTool->GetConcaveRadius();
  // A radius may differ by a tenth, but the allowance does not fall below the length tolerance:
  // for radius 5 it is 0.5.
  const double tolerance = std::max(iOracle->Tolerance().Length(), 0.1 * own);
  bool isFound = false;
  // Both ends are visited even if the first one already decides, because the faces are collected
  // for the warning.
  for (const ZorVertex* const vertex : {iChain.GetStartVertex(), iChain.GetEndVertex()}) {
    if (!vertex) continue;
    int count = 0;
    for (ZorFace* const face : ZorTopTools::GetBorderedFaces(vertex, iBody)) {
      if (!iTool->IsFillet(*face, *iBody, own, tolerance, convexity)) continue;
      ioFaces.Append(face);
      ++count;
    }
    // Exactly one fillet face must end at the vertex. Two or more do not count, though they stay
    // in ioFaces.
    if (count == 1) isFound = true;
  }
  return isFound;
}

void Pair::ComputeExcludedFaces() {
  for (int i = 1; i <= _FirstFaces.Size(); ++i)
    for (ZorFace* const second : _SecondFaces) {
      const ZorListPtrZorEdge ofSecond = ZorTopTools::GetAllEdges(second);
      ZorListPtrZorEdge shared = ZorTopTools::GetAllEdges(_FirstFaces[i]);
      shared.Intersect(ofSecond);
      const auto isSmooth = [&](const ZorEdge* edge) { return IsSmooth(Oracle(), edge, _FirstFaces[i], second); };
      // The test for size matters, since all_of is true for an empty list and would exclude faces
      // that have no edge in common. A single sharp edge among the shared ones keeps the couple.
      if (shared.Size() > 0 && std::ranges::all_of(shared, isSmooth))
        _ExcludedFaces[static_cast<std::size_t>(i) - 1].Append(second);
    }
}

bool Pair::IsPair(ZorFace* iFirst, ZorFace* iSecond) const {
  const int place = _FirstPlaces.Find(iFirst);
  // The place is checked before it serves as an index, because an absent face has no excluded
  // list.
  return place != ZorCellIndex::Absent && _SecondPlaces.Find(iSecond) != ZorCellIndex::Absent &&
         !_ExcludedFaces[static_cast<std::size_t>(place) - 1].Locate(iSecond);
}

// oSide is 1 if iFirst belongs to the first list, 2 if the faces are swapped and 0 if they are no
// pair. If both orders fit, 1 wins. The flag for the fillet at the end is set even when the answer
// is false.
bool Pair::AreConfrontable(ZorFace* iFirst, ZorFace* iSecond, int& oSide, bool& oHasFilletAtEnd) const {
  oHasFilletAtEnd = _HasFilletAtEnd;
  oSide = IsPair(iFirst, iSecond) ? 1 : IsPair(iSecond, iFirst) ? 2 : 0;
  return oSide != 0;
}
