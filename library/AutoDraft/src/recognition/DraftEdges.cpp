/*
 * Two lookups around an edge: how sharply its two faces meet within a shell, and where a point on
 * the edge lies in the parameters of a face. Both give nullopt where the geometry has no answer.
 */
#include "DraftEdges.h"

#include "topology/ZorTopTools.h"

std::optional<DraftEdgeSharpness> FindEdgeSharpness(const ZorTopOracle* iOracle, const ZorEdge* iEdge, const ZorShell* iShell,
                                                    const ZorBody* iBody, const ZorCrvParam* iParam) {
  ZorListPtrZorFace faces;
  // Sharpness needs exactly two faces, so an edge on the border of the shell has none.
  if (ZorTopTools::GetBnddFacesOnShell(iEdge, iShell, iBody, faces, 2) != 2 || faces.Size() != 2) return std::nullopt;
  constexpr int sharp = 1;
  ZorTopData topData(iOracle->GetSoftwareConfiguration());
  ZorTopSharpness sharpness;
  iEdge->GetSharpness(&topData, faces[1], faces[2], sharpness, iParam, iShell, iOracle->Tolerance().Angle());
  return DraftEdgeSharpness{faces[1], faces[2], sharpness.Kind == sharp, sharpness.Convexity};
}

std::optional<ZorAutoBaseUVContext> FindPlaceOnFace(const ZorAutoBaseWContext& iPlace, ZorFace* iFace, int iOrientation) {
  const ZorEdge* const edge = iPlace.GetEdge();
  const ZorPCurve* const curve = edge ? edge->GetPCurve(iFace) : nullptr;
  ZorCrvParam param;
  if (!curve || iPlace.GetCurveParam(param) != S_OK) return std::nullopt;
  // The parameter belongs to the edge's own curve and has to be converted before the curve on the
  // face can be evaluated with it.
  const ZorSurParam place = curve->EvalSurParam(edge->GetEdgeCurve()->Convert(param, curve));
  return ZorAutoBaseUVContext(place.U, place.V, iFace, iOrientation);
}
