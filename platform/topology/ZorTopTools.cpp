/*
 * Finds the faces, shells and edges round a cell and tells whether edges or faces meet smoothly at
 * a vertex. Several queries look the cell up in the body's table, where a negative index means
 * that the body doesn't have it, and read the neighbours from there. The continuity checks instead
 * take tangents or normals at the vertex and compare their angle with the resolution of the
 * vertex's factory.
 */
#include "topology/ZorTopTools.h"

#include <algorithm>

#include "topology/ZorBodyTable.h"
#include "topology/ZorCellWalk.h"

static ZorFace* FaceAt(const ZorBodyTable& iTable, int iFace) { return iTable.Faces()[static_cast<std::size_t>(iFace)]; }

// Once for each time that the edge stands in one of their loops.
template <class Visit>
static void VisitFacesOfEdge(const ZorEdge* iEdge, const ZorBody* iBody, const Visit& iVisit) {
  if (!iEdge || !iBody) return;
  const ZorBodyTable& table = iBody->GetTable();
  const int edge = table.IndexOf(iEdge);
  if (edge < 0) return;
  for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge)) iVisit(FaceAt(table, use.Face));
}

// The table names a face twice when an edge lies on both of its sides, and a vertex reaches the
// same face through several edges. So each face is looked up before it is added; Locate answers 0
// for one not yet listed.
ZorListPtr<ZorFace> ZorTopTools::GetBorderedFaces(const ZorCell* iCell, const ZorBody* iBody) {
  ZorListPtr<ZorFace> faces;
  if (!iCell || !iBody) return faces;
  const ZorBodyTable& table = iBody->GetTable();
  const int cell = table.IndexOf(iCell);
  if (cell < 0) return faces;
  const auto add = [&](ZorFace* face) {
    if (faces.Locate(face) == 0) faces.Append(face);
  };
  const auto addFacesOf = [&](int edge) {
    for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge)) add(FaceAt(table, use.Face));
  };
  if (iCell->GetDimension() == 1) addFacesOf(cell);
  if (iCell->GetDimension() == 0) {
    for (const std::int32_t edge : table.EdgesOf(cell)) addFacesOf(edge);
    // Catches faces that hold the vertex without any edge there. The vertex may also know faces of
    // other bodies, which the table lookup leaves out.
    for (ZorFace* face : static_cast<const ZorVertex*>(iCell)->GetFaces())
      if (table.IndexOf(face) >= 0) add(face);
  }
  return faces;
}

// The orientation is set to 0 first, so that every return without a shell reports it that way.
// Edges and vertices take the first neighbouring face that has a shell; that inner call gets a
// face and so goes no deeper.
ZorShell* ZorTopTools::GetShell(const ZorBody* iBody, const ZorCell* iCell, short* oOrientation) {
  if (oOrientation) *oOrientation = 0;
  if (!iBody || !iCell) return nullptr;
  const ZorBodyTable& table = iBody->GetTable();
  if (iCell->GetDimension() == 2) {
    const int face = table.IndexOf(iCell);
    if (face < 0 || table.ShellsOf(face).empty()) return nullptr;
    if (oOrientation) *oOrientation = table.SensesOf(face).front();
    return table.ShellsOf(face).front();
  }
  for (const ZorFace* face : GetBorderedFaces(iCell, iBody))
    if (ZorShell* const shell = GetShell(iBody, face)) {
      if (oOrientation) *oOrientation = 2;
      return shell;
    }
  return nullptr;
}
ZorShell* ZorTopTools::GetShell(const ZorBody* iBody, const ZorCell* iCell, int iDimension) {
  return iDimension == 2 ? GetShell(iBody, iCell) : nullptr;
}

// Counting goes on after the list is full: with four faces at the edge and iMax 2, two are listed
// and 4 is returned. A face with the edge on both sides takes two of these places.
int ZorTopTools::GetBnddFacesOnShell(const ZorEdge* iEdge, const ZorShell* iShell, const ZorBody* iBody,
                                     ZorListPtr<ZorFace>& oFaces, int iMax) {
  oFaces.Empty();
  int count = 0;
  VisitFacesOfEdge(iEdge, iBody, [&](ZorFace* face) {
    if (iShell && iShell->GetOrientation(face) == 0) return;
    count++;
    if (iMax <= 0 || count <= iMax) oFaces.Append(face);
  });
  return count;
}

ZorListPtr<ZorEdge> ZorTopTools::GetAllEdges(const ZorFace* iFace) {
  ZorListPtr<ZorEdge> edges;
  for (ZorCell* edge : iFace->GetBoundary(1)) edges.Append(static_cast<ZorEdge*>(edge));
  return edges;
}
void ZorTopTools::Get2DExactBoundingBox(const ZorFace* iFace, ZorSurLimits& oLimits) { oLimits = *iFace->GetLimits(); }

void TopologicalBasic::GetBnddFaces(const ZorEdge* iEdge, const ZorBody* iBody, ZorListPtr<ZorFace>& oFaces) {
  ZorTopTools::GetBnddFacesOnShell(iEdge, nullptr, iBody, oFaces);
}

void TopologicalBasic::GetBnddCells(const ZorCell* iCell, const ZorBody* iBody, ZorListPtr<ZorCell>& oCells) {
  oCells.Empty();
  if (!iCell || !iBody || !iBody->Contains(iCell)) return;
  for (const ZorCellUse& use : iCell->GetBounded(iBody))
    if (use.Cell->GetDimension() == iCell->GetDimension() + 1) oCells.Append(use.Cell);
}

// The dimensions are tested before the casts, which depend on them. An edge has an answer only on
// a face; an edge on an edge, or a face on anything, gives null.
ZorGeometry* TopologicalBasic::GetGeometryOn(const ZorCell* iCell, const ZorCell* iSupport, ZorSoftwareConfiguration*) {
  if (!iCell || !iSupport) return nullptr;
  if (iCell->GetDimension() == 0) return static_cast<const ZorVertex*>(iCell)->GetPoint()->GetPointOn(iSupport->GetGeometry());
  if (iCell->GetDimension() == 1 && iSupport->GetDimension() == 2)
    return static_cast<const ZorEdge*>(iCell)->GetPCurve(static_cast<const ZorFace*>(iSupport));
  return nullptr;
}

void TopologicalBasic::GetGlobalSharpness(ZorSoftwareConfiguration*, const ZorEdge* iEdge, const ZorFace* iFirst,
                                          const ZorFace* iSecond, ZorTopSharpness& oSharpness, short* oConvexity,
                                          const ZorShell* iShell) {
  oSharpness = {};
  iEdge->GetSharpness(nullptr, iFirst, iSecond, oSharpness, nullptr, iShell, iEdge->GetFactory()->GetResolution(1));
  if (oConvexity) *oConvexity = oSharpness.Convexity;
}

// Away from the vertex, along the edge. Of a closed edge the second time the other end.
static ZorMathVector DirectionFrom(const ZorVertex* iVertex, const ZorEdge* iEdge, bool iIsSecondEnd) {
  // Tells the two ends of a closed edge apart. If it starts and ends at the vertex, false takes
  // the start and true the end; on an open edge the flag changes nothing.
  const bool isStart = iEdge->GetStartVertex() == iVertex && !(iIsSecondEnd && iEdge->GetEndVertex() == iVertex);
  // The tangent follows the edge from start to end, so at the end it points out of the edge and
  // has to be reversed.
  return isStart ? iEdge->GetTangent(iEdge->GetStartParam()) : -iEdge->GetTangent(iEdge->GetEndParam());
}

int TopologicalBasic::CheckTangencyContinuity(const ZorEdge* iFirst, const ZorEdge* iSecond, const ZorVertex* iVertex) {
  if (!iFirst || !iSecond || !iVertex) return 0;
  const auto endsThere = [&](const ZorEdge* edge) {
    return edge->GetStartVertex() == iVertex || edge->GetEndVertex() == iVertex;
  };
  if (!endsThere(iFirst) || !endsThere(iSecond)) return 0;
  // The first direction is reversed to become the one of arrival. If the first edge leaves the
  // vertex along (-1, 0) and the second along (1, 0), the turn is 0 and the answer 2; if the
  // second leaves along (0, 1), it is a right angle and the answer 1. One closed edge given twice
  // is compared end against start.
  const double turn = (-DirectionFrom(iVertex, iFirst, false)).GetAngleTo(DirectionFrom(iVertex, iSecond, iFirst == iSecond));
  return turn <= iVertex->GetFactory()->GetResolution(1) ? 2 : 1;
}

// By the curve of an edge that ends there, which is exact on every surface.
static bool FindNormalAt(const ZorFace* iFace, const ZorVertex* iVertex, ZorMathDirection& oNormal) {
  for (const ZorEdge* edge : iVertex->GetEdges()) {
    if (edge->GetSide(iFace) == 0) continue;
    const ZorPCurve* const curve = edge->GetPCurve(iFace);
    if (!curve) continue;
    // The vertex's parameter belongs to the edge curve, so it is converted to the face's own curve
    // before that is evaluated.
    const ZorSurParam param = curve->EvalSurParam(edge->GetEdgeCurve()->Convert(edge->GetParam(iVertex), curve));
    if (iFace->GetNormal(param, oNormal)) return true;
  }
  // Reached when no edge at the vertex gave a normal, for instance when the vertex lies alone in
  // the face. Its point is then looked up on the surface.
  ZorSurParam param;
  return iFace->GetSurface()->GetParam(iVertex->GetMathPoint(), param) && iFace->GetNormal(param, oNormal);
}

int TopologicalBasic::CheckNormalContinuity(ZorSoftwareConfiguration*, const ZorFace* iFirst, const ZorFace* iSecond,
                                            const ZorVertex* iVertex) {
  ZorMathDirection first, second;
  if (!iFirst || !iSecond || !iVertex || !FindNormalAt(iFirst, iVertex, first) || !FindNormalAt(iSecond, iVertex, second))
    return 0;
  double angle = first.GetAngleTo(second);
  if (const ZorDomain* const shell = ZorFindCommonHolder(iFirst, iSecond)) {
    // With orientations 1 and -1 the shell uses the faces with opposite normals, so a smooth
    // passage shows an angle of pi, which this turns into 0.
    if (shell->GetOrientation(iFirst) * shell->GetOrientation(iSecond) == -1) angle = ZorPI - angle;
  } else {
    // Without a common holder nothing tells which sides belong together, so the smaller angle
    // counts: 170 degrees becomes 10.
    angle = std::min(angle, ZorPI - angle);
  }
  return angle <= iVertex->GetFactory()->GetResolution(1) ? 2 : 1;
}
