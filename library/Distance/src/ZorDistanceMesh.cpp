/*
 * Approximates a face, edge or vertex by triangles, segments or a single point, and puts their
 * boxes into a tree for distance searches. The constructor first fills the points and pieces, then
 * measures each piece and builds the tree last, with the boxes in the order of the pieces. A piece
 * also carries the deviation assumed for it, and its borders name the edge and parameters they
 * came from. These and FindParam lead from a place on the mesh back to parameters of the exact
 * geometry.
 */
#include "ZorDistanceMesh.h"

#include "mesh/ZorCurveTessellator.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "system/ZorError.h"
#include "topology/ZorTopBuilder.h"

static constexpr double LargestTurn = 0.35;  // radians along one side of a piece

// Edge curves may refer to other edge curves, so the references are followed down to the first
// curve of another kind.
static bool IsStraight(const ZorEdge* iEdge) {
  const ZorCurve* curve = iEdge->GetEdgeCurve();
  while (const auto* const bundle = dynamic_cast<const ZorEdgeCurve*>(curve)) curve = bundle->GetReferenceCurve();
  return dynamic_cast<const ZorLine*>(curve) != nullptr;
}

ZorDistanceMesh::ZorDistanceMesh(ZorCell* iCell, double iSag) {
  if (iCell->GetDimension() == 2) {
    AddFace(static_cast<ZorFace*>(iCell), iSag);
  } else if (iCell->GetDimension() == 1) {
    AddEdge(static_cast<ZorEdge*>(iCell), iSag);
  } else {
    // Whatever has neither dimension 2 nor 1 is cast to a vertex, so a volume must not be passed.
    _Points = {static_cast<ZorVertex*>(iCell)->GetMathPoint()};
    _Pieces.emplace_back().Size = 1;
  }
  std::vector<ZorMathBox> boxes(_Pieces.size());
  for (std::size_t number = 0; number < _Pieces.size(); number++) {
    Piece& piece = _Pieces[number];
    const ZorDistanceFacet facet = GetFacet(piece);
    for (int corner = 0; corner < facet.Size; corner++) {
      boxes[number].AddInside(facet.Corner[corner]);
      // The longest side. The remainder closes a triangle, measures a segment there and back, and
      // for a single point compares it with itself, which gives 0.
      piece.Length = std::max(piece.Length, facet.Corner[corner].DistanceTo(facet.Corner[(corner + 1) % facet.Size]));
    }
    _Deviation = std::max(_Deviation, piece.Deviation);
  }
  _Tree = ZorDistanceTree(boxes);
}

void ZorDistanceMesh::AddEdge(ZorEdge* iEdge, double iSag) {
  ZorCurveTessellator tessellator(iSag, LargestTurn);
  tessellator.AddCurve(iEdge->GetEdgeCurve(), iEdge->GetLimits());
  tessellator.Run();
  const ZorMathSetOfPointsND* params = nullptr;
  const ZorMathSetOfPointsND* const points = tessellator.GetCurve(1, &params);
  // Chords of a straight edge lie on it, so they have no deviation; other edges count with the
  // full sag.
  const double deviation = IsStraight(iEdge) ? 0 : iSag;
  for (int place = 0; place < points->GetNumberOfPoints(); place++) {
    const double* const point = points->GetPoint(place);
    _Points.emplace_back(point[0], point[1], point[2]);
    // The first point ends no segment: 4 points make the pieces 0-1, 1-2 and 2-3.
    if (place == 0) continue;
    Piece& piece = _Pieces.emplace_back();
    piece.Size = 2;
    piece.Corners[0] = place - 1;
    piece.Corners[1] = place;
    piece.Deviation = deviation;
    piece.Borders[0] = {iEdge, {*params->GetPoint(place - 1), *params->GetPoint(place)}};
  }
}

void ZorDistanceMesh::AddFace(ZorFace* iFace, double iSag) {
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  ZorTessPolyMeshVertexAttributeLayer layer;
  {
    // The tessellator takes a body, so the face gets a temporary one of its own, which the block
    // ends before the results are read.
    const ZorTemporary<ZorBody> alone(ZorTopBuilder(iFace->GetFactory()).CreateBody(ZorListPtrZorCell(iFace)));
    const ZorTessSettings settings(static_cast<float>(iSag), static_cast<float>(ZorMathInfinite),
                                   static_cast<float>(LargestTurn));
    if (ZorTessPolyMeshTessellator::Compute(alone.get(), settings, 6, mesh, &layer) || mesh->GetNumberOfTriangles() == 0)
      ZorRaise<ZorTopOpIntError>(__FILE__, __LINE__, 18, "TopOpIntAllTopo", "ZorTopologicalOperators");
  }
  _IsFlat = dynamic_cast<const ZorPlane*>(iFace->GetSurface()->GetBaseSurface()) != nullptr;
  _Points.assign(mesh->GetPoints().begin(), mesh->GetPoints().end());
  // Vertices count from 1 and index both lists directly, so entry 0 belongs to no vertex. A vertex
  // without a UV context keeps the default parameters.
  _Params.resize(_Points.size());
  for (int vertex = 1; vertex <= mesh->GetLargestVertex(); vertex++)
    if (const ZorTessPolyMeshVertexAttribute* const attribute = layer.Get(vertex))
      if (const ZorTessPolyMeshVertexUV* const context = attribute->GetUVContext(0))
        _Params[static_cast<std::size_t>(vertex)] = context->GetParam();

  // The edge on which two neighbours on the border lie.
  const auto findBorder = [&](int from, int to) {
    // Stays without an edge if a vertex has no attribute or the two have no edge in common, so
    // callers must check Edge.
    Border found;
    double shortest = ZordoubleMax;
    const ZorTessPolyMeshVertexAttribute *const start = layer.Get(from), *const end = layer.Get(to);
    if (!start || !end) return found;
    for (const ZorTessPolyMeshVertexW& one : start->GetWContexts())
      for (const ZorTessPolyMeshVertexW& other : end->GetWContexts()) {
        // Two edges may share both ends: the right one runs straight from one to the other.
        if (one.GetEdge() != other.GetEdge()) continue;
        // The way through the middle of the edge tells them apart. For a chord and a half circle
        // of radius 10 with the same ends, it is 20 through the chord and about 28.3 through the
        // arc, so the chord wins.
        const ZorMathPoint middle = one.GetEdge()->GetEdgeCurve()->EvalPoint((one.GetW() + other.GetW()) / 2);
        const double length = middle.DistanceTo(mesh->GetPoint(from)) + middle.DistanceTo(mesh->GetPoint(to));
        if (length >= shortest) continue;
        shortest = length;
        found = {one.GetEdge(), {one.GetW(), other.GetW()}};
      }
    return found;
  };
  for (int triangle = 1; triangle <= mesh->GetLargestTriangle(); triangle++) {
    // Triangle numbers may have gaps while pieces are packed: if 2 is absent, triangle 3 becomes
    // piece 1.
    if (!mesh->IsTriangle(triangle)) continue;
    const ZorPolyTriangle& corners = mesh->GetTriangle(triangle);
    Piece& piece = _Pieces.emplace_back();
    piece.Size = 3;
    piece.Deviation = _IsFlat ? 0 : iSag;
    for (int side = 0; side < 3; side++) {
      piece.Corners[side] = corners.Vertex[side];
      // A side with a neighbour lies inside the face and has no edge to look for.
      if (corners.Neighbour[side]) continue;
      piece.Borders[side] = findBorder(corners.Vertex[side], corners.Vertex[(side + 1) % 3]);
      // Triangles of a flat face are exact except along a curved edge, where a chord replaces the
      // arc.
      if (piece.Borders[side].Edge && !IsStraight(piece.Borders[side].Edge)) piece.Deviation = iSag;
    }
  }
}

ZorDistanceFacet ZorDistanceMesh::GetFacet(const Piece& iPiece, const ZorDistancePlacement* iPlacement) const {
  ZorDistanceFacet facet;
  facet.Size = iPiece.Size;
  for (int corner = 0; corner < facet.Size; corner++) {
    const ZorMathPoint& point = _Points[static_cast<std::size_t>(iPiece.Corners[corner])];
    facet.Corner[corner] = iPlacement ? *iPlacement * point : point;
  }
  return facet;
}

// Side n runs from corner n to the next one, just as Borders are numbered. The remainder of 3
// requires a triangle.
ZorDistanceFacet ZorDistanceMesh::GetSide(const Piece& iPiece, int iSide, const ZorDistancePlacement* iPlacement) const {
  Piece side;
  side.Size = 2;
  side.Corners[0] = iPiece.Corners[iSide];
  side.Corners[1] = iPiece.Corners[(iSide + 1) % 3];
  return GetFacet(side, iPlacement);
}

// Weighs the corner parameters by the place of the point in the triangle. With corners (0, 0), (2,
// 0), (0, 2) and the point (1, 0.5), the weights are 0.5 for the second corner and 0.25 for the
// third. Height above the plane drops out, and points outside extrapolate. A triangle without area
// gives the parameters of its first corner.
ZorSurParam ZorDistanceMesh::FindParam(const Piece& iPiece, const ZorMathPoint& iPoint) const {
  const auto at = [&](const auto& list, int corner) { return list[static_cast<std::size_t>(iPiece.Corners[corner])]; };
  const ZorMathPoint origin = at(_Points, 0);
  const ZorMathVector first = at(_Points, 1) - origin, second = at(_Points, 2) - origin, place = iPoint - origin;
  const ZorMathVector normal = first ^ second;
  const double area = normal.SquareNorm();
  const double alongFirst = area > 0 ? (place ^ second) * normal / area : 0;
  const double alongSecond = area > 0 ? (first ^ place) * normal / area : 0;
  const ZorSurParam start = at(_Params, 0), one = at(_Params, 1), other = at(_Params, 2);
  return {start.U + alongFirst * (one.U - start.U) + alongSecond * (other.U - start.U),
          start.V + alongFirst * (one.V - start.V) + alongSecond * (other.V - start.V)};
}
