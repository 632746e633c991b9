/*
 * Answers questions about edges and their neighbourhood in a body: angle and smoothness between
 * faces, the faces beside an edge, free edges and gaps at a vertex. Those that search a body go
 * through its ZorBodyTable, which links edges, faces and vertices by index. Nothing here changes
 * the topology.
 */
#include "topology/ZorEdgeQueries.h"

#include "topology/ZorBodyTable.h"
#include "topology/ZorTopTools.h"

double EvalLocalAngle(const ZorEdge* iEdge, const ZorFace* iFirst, const ZorFace* iSecond, const ZorCrvParam& iParam, double) {
  if (!iEdge || !iFirst || !iSecond) return 0;
  short sides[] = {iEdge->GetSide(iFirst), iEdge->GetSide(iSecond)};
  // A face that meets itself here counts as left for the first and right for the second, so that
  // GetPCurve can pick a different curve for each and both normals are taken.
  if (sides[0] == 2) sides[0] = 1;  // one face on both sides
  if (sides[1] == 2) sides[1] = -1;
  ZorMathDirection normals[2];
  const ZorEdgeCurve* const curve = iEdge->GetEdgeCurve();
  for (const int i : {0, 1}) {
    const ZorFace* const face = i == 0 ? iFirst : iSecond;
    const ZorPCurve* const onFace = iEdge->GetPCurve(face, sides[i]);
    if (sides[i] == 0 || !onFace || !face->GetNormal(onFace->EvalSurParam(curve->Convert(iParam, onFace)), normals[i])) return 0;
  }
  // Faces that look the same way have the edge on opposite sides.
  const double angle = normals[0].GetAngleTo(normals[1]);
  // Two faces left of the edge that go on smoothly have opposite normals: the angle between these
  // is pi, and pi - pi gives 0. On opposite sides the angle between the normals already is the
  // answer.
  return sides[0] == sides[1] ? ZorPI - angle : angle;
}

static const ZorFace* FaceOfUse(const ZorBodyTable& iTable, const ZorBodyTable::FaceUse& iUse) {
  return iTable.Faces()[static_cast<std::size_t>(iUse.Face)];
}

bool CommonEdgesBetweenFacesAreSmooth(ZorTopData*, const ZorListPtr<ZorCell>& iFaces, const ZorBody* iBody) {
  if (!iBody) return false;
  ZorCellIndex listed;
  for (const ZorCell* face : iFaces) listed.Add(face);
  const ZorBodyTable& table = iBody->GetTable();
  for (int edge = 0; edge < std::ssize(table.Edges()); edge++) {
    // Only the listed faces at this edge. With fewer than two there is no pair to test and the
    // edge can't spoil the answer.
    std::vector<const ZorFace*> faces;
    for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge))
      if (listed.Find(FaceOfUse(table, use)) != ZorCellIndex::Absent) faces.push_back(FaceOfUse(table, use));
    for (std::size_t i = 1; i < faces.size(); i++) {
      ZorTopSharpness sharpness;
      TopologicalBasic::GetGlobalSharpness(nullptr, table.Edges()[static_cast<std::size_t>(edge)], faces[i - 1], faces[i],
                                           sharpness, nullptr, nullptr);
      // Kind 2 is smooth; anything else ends the search with false.
      if (sharpness.Kind != 2) return false;
    }
  }
  return true;
}

std::vector<ZorSharpnessContext> ZorTopGetSharpnessContextsForEdgesInList(const ZorBody* iBody,
                                                                          const ZorListPtr<ZorEdge>& iEdges) {
  std::vector<ZorSharpnessContext> contexts;
  for (ZorEdge* edge : iEdges) {
    ZorListPtr<ZorFace> faces;
    ZorTopTools::GetBnddFacesOnShell(edge, nullptr, iBody, faces, 2);
    // One context for each edge, in the order of the list, so that callers can match them by
    // position. GetOrNull counts from 1.
    contexts.push_back({edge, faces.GetOrNull(1), faces.GetOrNull(2)});
  }
  return contexts;
}

// On a closed edge both ends are the same vertex, which then is its own other one. Any vertex that
// isn't the start yields the start, without a check that it lies on the edge.
ZorVertex* GetOtherVertex(const ZorEdge* iEdge, const ZorVertex* iVertex) {
  if (!iEdge) return nullptr;
  return iEdge->GetStartVertex() == iVertex ? iEdge->GetEndVertex() : iEdge->GetStartVertex();
}

ZorListPtr<ZorEdge> GetBorderEdgesOnVertex(const ZorVertex* iVertex, const ZorBody* iBody, ZorSoftwareConfiguration*, int) {
  ZorListPtr<ZorEdge> edges;
  // Membership is checked first, since the table is then asked for the vertex's index.
  if (!iBody || !iBody->Contains(iVertex)) return edges;
  const ZorBodyTable& table = iBody->GetTable();
  for (const std::int32_t edge : table.EdgesOf(table.IndexOf(iVertex)))
    if (table.FacesOf(edge).size() == 1) edges.Append(table.Edges()[static_cast<std::size_t>(edge)]);
  return edges;
}

void ComputeGapOnVertex(ZorSoftwareConfiguration*, const ZorVertex* iVertex, const ZorBody* iBody, double& oGap,
                        const ZorShell*) {
  oGap = 0;
  if (!iBody || !iBody->Contains(iVertex)) return;
  // The ends are taken from the edge curves, not from the vertex's own point. A closed edge adds
  // both of its ends, so its own gap counts too.
  std::vector<ZorMathPoint> ends;
  const ZorBodyTable& table = iBody->GetTable();
  for (const std::int32_t place : table.EdgesOf(table.IndexOf(iVertex))) {
    const ZorEdge* const edge = table.Edges()[static_cast<std::size_t>(place)];
    if (edge->GetStartVertex() == iVertex) ends.push_back(edge->GetEdgeCurve()->Eval(edge->GetStartParam()).Point);
    if (edge->GetEndVertex() == iVertex) ends.push_back(edge->GetEdgeCurve()->Eval(edge->GetEndParam()).Point);
  }
  // Every pair is compared: ends at 0, 1 and 3 along a line give 3. A single end leaves the gap at
  // 0.
  for (std::size_t first = 0; first < ends.size(); first++)
    for (std::size_t second = first + 1; second < ends.size(); second++)
      oGap = std::max(oGap, ends[first].DistanceTo(ends[second]));
}
