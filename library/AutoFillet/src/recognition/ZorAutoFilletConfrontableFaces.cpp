#include "AutoFillet/ZorAutoFilletConfrontableFaces.h"

#include <cmath>
#include <optional>

#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoTool.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletFindOffsetCouples.h"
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
      _Convexity(iConvexity) {}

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
    if (first.Size() == 0 || second.Size() == 0) {
      hasFailed = true;
      continue;
    }
    ZorListPtrZorFace filletFaces;
    bool hasFilletAtEnd = false;
    if (looksFarther) {
      ZorListPtrZorFace besideFirst, besideSecond;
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

// Surfaces don't tell that they are fillets. A cylinder that goes on smoothly on two sides is as good as one: its radius,
// positive on a convex edge.
static std::optional<double> FindFilletRadius(const ZorTopOracle* iOracle, const ZorFace* iFace, const ZorBody* iBody) {
  short onSurface = 1, inShell = 0;
  const ZorSurface* const surface = iFace->GetSurface(&onSurface);
  if (!surface->IsATypeOf(ZorType::Cylinder)) return std::nullopt;
  ZorTopTools::GetShell(iBody, iFace, &inShell);
  if (std::abs(inShell) != 1) return std::nullopt;
  int smoothEdges = 0;
  for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(iFace))
    for (const ZorFace* const neighbour : ZorTopTools::GetBorderedFaces(edge, iBody))
      if (neighbour != iFace && IsSmooth(iOracle, edge, iFace, neighbour)) ++smoothEdges;
  if (smoothEdges < 2) return std::nullopt;
  const auto* const cylinder = static_cast<const ZorQuadric*>(surface);
  const int towardsAxis = ZorAutoFilletFindOffsetCouples::IsNormalAwayFromAxis(cylinder) ? -1 : 1;
  return onSurface * inShell * towardsAxis * cylinder->GetRadius();
}

bool Pair::HasFilletAtExtremities(const ZorTopPropagationEdge& iChain, const ZorBody* iBody, const ZorTopOracle* iOracle,
                                  const ZorAutoConstantFilletTool* iTool, ZorListPtrZorFace& ioFaces) {
  const int convexity = iChain.GetConvexity();
  if (!iTool || convexity == 0) return false;
  const double tolerance = iOracle->Tolerance().Length();
  const double own = convexity > 0 ? iTool->GetConvexRadius() : iTool->GetConcaveRadius();
  bool isFound = false;
  for (const ZorVertex* const vertex : {iChain.GetStartVertex(), iChain.GetEndVertex()}) {
    if (!vertex) continue;
    int count = 0;
    for (ZorFace* const face : ZorTopTools::GetBorderedFaces(vertex, iBody)) {
      const std::optional<double> radius = FindFilletRadius(iOracle, face, iBody);
      if (!radius || *radius * convexity <= 0) continue;
      const double difference = std::abs(std::abs(*radius) - own);
      if (difference >= tolerance && !(own > tolerance && difference / own < 0.1)) continue;
      ioFaces.Append(face);
      ++count;
    }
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
      if (shared.Size() > 0 && std::ranges::all_of(shared, isSmooth))
        _ExcludedFaces[static_cast<std::size_t>(i) - 1].Append(second);
    }
}

bool Pair::IsPair(ZorFace* iFirst, ZorFace* iSecond) const {
  const int position = _FirstFaces.Locate(iFirst);
  return position && _SecondFaces.Locate(iSecond) && !_ExcludedFaces[static_cast<std::size_t>(position) - 1].Locate(iSecond);
}

bool Pair::AreConfrontable(ZorFace* iFirst, ZorFace* iSecond, int& oSide, bool& oHasFilletAtEnd) const {
  oHasFilletAtEnd = _HasFilletAtEnd;
  oSide = IsPair(iFirst, iSecond) ? 1 : IsPair(iSecond, iFirst) ? 2 : 0;
  return oSide != 0;
}
