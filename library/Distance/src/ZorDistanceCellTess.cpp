/*
 * Cuts a face, edge or vertex into triangles, segments or a single point, and builds a box tree
 * over these pieces. The constructors fill the points and pieces first and call BuildTree last,
 * because the tree is made from the finished pieces. A piece holds corner indices into _Points,
 * and for edges and faces _Params runs parallel to it. GetFacet turns a piece back into
 * coordinates, and FindParam maps a point on a piece to curve or surface parameters.
 */
#include "ZorDistanceCellTess.h"

#include "geometry/ZorOutline.h"
#include "mesh/ZorCurveTessellator.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "topology/ZorTopBuilder.h"

static constexpr double LargestTurn = 0.35;  // radians along one side of a piece

std::unique_ptr<ZorDistanceCellTess> ZorDistanceCellTess::New(ZorCell* iCell, double iSag, const ZorMathBox* iRegion) {
  if (iCell->GetDimension() == 2) return std::make_unique<ZorDistanceFaceMesh>(static_cast<ZorFace*>(iCell), iSag, iRegion);
  if (iCell->GetDimension() == 1) return std::make_unique<ZorDistanceEdgeMesh>(static_cast<ZorEdge*>(iCell), iSag, iRegion);
  return std::make_unique<ZorDistanceVertexMesh>(static_cast<const ZorVertex*>(iCell));
}

// Box numbers must stay equal to piece numbers, so a piece outside iRegion gets an empty box
// instead of being removed. On the way each piece gets the length of its longest side, and
// _Deviation becomes the largest deviation of all pieces, those outside the region included.
void ZorDistanceCellTess::BuildTree(const ZorMathBox* iRegion, std::span<const ZorDistanceDirSet> iNormals) {
  std::vector<ZorMathBox> boxes(_Pieces.size());
  for (std::size_t number = 0; number < _Pieces.size(); number++) {
    Piece& piece = _Pieces[number];
    const ZorDistanceFacet facet = GetFacet(piece);
    for (int corner = 0; corner < facet.Size; corner++) {
      boxes[number].AddInside(facet.Corner[corner]);
      piece.Length = std::max(piece.Length, facet.Corner[corner].DistanceTo(facet.Corner[(corner + 1) % facet.Size]));
    }
    _Deviation = std::max(_Deviation, piece.Deviation);
    if (iRegion && !boxes[number].IsIntersecting(*iRegion, piece.Deviation)) boxes[number] = {};
  }
  _Tree = ZorDistanceTree(boxes, 0, iNormals);
}

ZorDistanceVertexMesh::ZorDistanceVertexMesh(const ZorVertex* iVertex) {
  _Points = {iVertex->GetMathPoint()};
  _Pieces.emplace_back().Size = 1;
  BuildTree(nullptr);
}

// Between the corners of a piece the surface may lean a little farther than at any of them.
std::vector<ZorDistanceDirSet> ZorDistanceFaceMesh::FindNormals(const ZorSurface& iSurface) const {
  std::vector<ZorMathDirection> atPoints(_Points.size());
  std::vector<char> isThere(_Points.size());
  for (std::size_t point = 0; point < _Points.size(); point++)
    isThere[point] = iSurface.GetNormal(_Params[point], atPoints[point]) != 0;
  std::vector<ZorDistanceDirSet> cones(_Pieces.size());
  for (std::size_t number = 0; number < _Pieces.size(); number++) {
    ZorMathVector sum;
    bool areThere = true;
    for (const int corner : _Pieces[number].Corners) {
      sum += atPoints[static_cast<std::size_t>(corner)];
      areThere = areThere && isThere[static_cast<std::size_t>(corner)];
    }
    // A piece with an undefined normal at a corner keeps its default cone. The entry stays in
    // place, so cones are numbered like pieces.
    if (!areThere) continue;
    const ZorMathDirection axis(sum);
    double cosine = 1;
    for (const int corner : _Pieces[number].Corners) cosine = std::min(cosine, axis * atPoints[static_cast<std::size_t>(corner)]);
    constexpr double Widening = 1.5, Margin = 0.05, Widest = 1.2;
    // The cosine belongs to the corner normal farthest from the axis, and the clamp keeps rounding
    // from taking it out of the domain of acos. Three equal normals give an angle of 0.05 and a
    // farthest normal at 0.4 radians gives 0.65. One at 0.8 gives 1.25, which is over Widest and
    // leaves the default cone.
    const double angle = Widening * std::acos(std::max(cosine, -1.0)) + Margin;
    if (angle < Widest) cones[number] = ZorDistanceDirSet(axis, angle);
  }
  return cones;
}

ZorDistanceEdgeMesh::ZorDistanceEdgeMesh(ZorEdge* iEdge, double iSag, const ZorMathBox* iRegion) {
  const ZorDistancePointOnCell site = ZorDistancePointOnCell::OnEdge(iEdge, 0);
  const bool isStraight = ZorFindOutline(site.Curve, {site.Low[0], site.High[0]}).Places.empty();
  // A straight edge is described exactly by its two ends, so one piece with no deviation is
  // enough.
  if (isStraight) {
    for (const double param : {site.Low[0], site.High[0]}) {
      _Points.push_back(site.Curve->EvalPoint(param));
      _Params.push_back({param, 0});
    }
  } else {
    ZorCurveTessellator tessellator(iSag, LargestTurn);
    tessellator.AddCurve(iEdge->GetEdgeCurve(), iEdge->GetLimits());
    tessellator.Run();
    const ZorMathSetOfPointsND* params = nullptr;
    const ZorMathSetOfPointsND* const points = tessellator.GetCurve(1, &params);
    for (int place = 0; place < points->GetNumberOfPoints(); place++) {
      const double* const point = points->GetPoint(place);
      _Points.emplace_back(point[0], point[1], point[2]);
      _Params.push_back({*params->GetPoint(place), 0});
    }
  }
  // Neighbouring points share a piece: 5 points give 4 pieces, and fewer than 2 give none.
  for (int end = 1; end < static_cast<int>(_Points.size()); end++) {
    Piece& piece = _Pieces.emplace_back();
    piece.Size = 2;
    piece.Corners[0] = end - 1;
    piece.Corners[1] = end;
    piece.Deviation = isStraight ? 0 : iSag;
  }
  BuildTree(iRegion);
}

ZorDistanceFaceMesh::ZorDistanceFaceMesh(ZorFace* iFace, double iSag, const ZorMathBox* iRegion) {
  _Triangles = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  ZorIPolyMesh* const mesh = _Triangles;
  ZorTessPolyMeshVertexAttributeLayer layer;
  {
    // The tessellator works on a body, so the face is wrapped in a temporary one that lasts for
    // this block. The mesh and layer are declared outside because they are read afterwards.
    const ZorTemporary<ZorBody> alone(ZorTopBuilder(iFace->GetFactory()).CreateBody(ZorListPtrZorCell(iFace)));
    // With an infinite step, the sag and LargestTurn control how fine the mesh gets.
    const ZorTessSettings settings(static_cast<float>(iSag), static_cast<float>(ZorMathInfinite),
                                   static_cast<float>(LargestTurn));
    ZorTessPolyMeshTessellator::Compute(alone.get(), settings, 6, mesh, &layer);
  }
  // The points keep the numbering of the mesh, so a vertex number indexes _Points and _Params
  // directly. A vertex without a UV context keeps the default parameter.
  _Points.assign(mesh->GetPoints().begin(), mesh->GetPoints().end());
  _Params.resize(_Points.size());
  for (int vertex = 1; vertex <= mesh->GetLargestVertex(); vertex++)
    if (const ZorTessPolyMeshVertexAttribute* const attribute = layer.Get(vertex))
      if (const ZorTessPolyMeshVertexUV* const context = attribute->GetUVContext(0))
        _Params[static_cast<std::size_t>(vertex)] = context->GetParam();

  for (int triangle = 1; triangle <= mesh->GetLargestTriangle(); triangle++) {
    // Unused triangle numbers are skipped, so a piece number can differ from its mesh number,
    // which is why Triangle keeps the latter.
    if (!mesh->IsTriangle(triangle)) continue;
    Piece& piece = _Pieces.emplace_back();
    piece.Size = 3;
    piece.Triangle = triangle;
    piece.Deviation = iSag;  // on a plane too, along curved borders
    std::copy_n(mesh->GetTriangle(triangle).Vertex, 3, piece.Corners);
  }
  // FindNormals reads _Points, _Params and _Pieces, so all three have to be complete by now.
  BuildTree(iRegion, FindNormals(*iFace->GetSurface()));
}

ZorDistanceFacet ZorDistanceCellTess::GetFacet(const Piece& iPiece, const ZorDistancePlacement* iPlacement) const {
  ZorDistanceFacet facet;
  facet.Size = iPiece.Size;
  for (int corner = 0; corner < facet.Size; corner++) {
    const ZorMathPoint& point = _Points[static_cast<std::size_t>(iPiece.Corners[corner])];
    facet.Corner[corner] = iPlacement ? *iPlacement * point : point;
  }
  return facet;
}

// The point must be given in the position of _Points; one measured on a facet moved by a placement
// has to be moved back first.
ZorSurParam ZorDistanceCellTess::FindParam(const Piece& iPiece, const ZorMathPoint& iPoint) const {
  const auto at = [&](const auto& list, int corner) { return list[static_cast<std::size_t>(iPiece.Corners[corner])]; };
  const ZorMathPoint origin = at(_Points, 0);
  if (iPiece.Size == 2) {
    // The share comes from an unsigned distance, so the point is expected to lie on the segment. A
    // segment of no length yields the parameter of its first corner.
    const double length = origin.DistanceTo(at(_Points, 1)), share = length > 0 ? origin.DistanceTo(iPoint) / length : 0;
    return {std::lerp(at(_Params, 0).U, at(_Params, 1).U, share), 0};
  }
  const ZorMathVector first = at(_Points, 1) - origin, second = at(_Points, 2) - origin, place = iPoint - origin;
  const ZorMathVector normal = first ^ second;
  const double area = normal.SquareNorm();
  // These are the weights of the two sides from the first corner. For corners (0,0,0), (2,0,0),
  // (0,4,0) and the point (1,1,0), area is 64 and the weights are 32/64 = 0.5 and 16/64 = 0.25. An
  // offset along the normal drops out of both products, and a triangle without area yields the
  // parameter of its first corner.
  const double alongFirst = area > 0 ? (place ^ second) * normal / area : 0;
  const double alongSecond = area > 0 ? (first ^ place) * normal / area : 0;
  const ZorSurParam start = at(_Params, 0), one = at(_Params, 1), other = at(_Params, 2);
  return {start.U + alongFirst * (one.U - start.U) + alongSecond * (other.U - start.U),
          start.V + alongFirst * (one.V - start.V) + alongSecond * (other.V - start.V)};
}
