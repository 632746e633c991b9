/*
 * Finds starting pairs for the exact minimum distance between two meshed cells and hands them to
 * the shared context. Run either visits near pairs of pieces through both trees, or measures from
 * the corners of one mesh to the triangles of the other. Both ways compare with the limit in the
 * context after taking off the mesh deviation, since the true cells may be nearer than their
 * meshes. FindAnyInit takes the same road but merely asks whether such a pair exists, and adds
 * none.
 */
#include "ZorDistanceTessTessInitCalculator.h"

#include "ZorDistanceMeshTriangleSearch.h"
#include "ZorDistancePolyPointMeshDistance.h"

// The size of the piece tells the type of the cell: 1 a vertex, 2 an edge, otherwise a face. The
// static casts rest on this, so piece and cell must belong together. The point has to be in the
// cell's own coordinates, before any placement.
ZorDistancePointOnCell ZorFindSite(ZorCell* iCell, const ZorDistanceCellTess& iMesh, const ZorDistanceCellTess::Piece& iPiece,
                                   const ZorMathPoint& iPoint) {
  if (iPiece.Size == 1) return ZorDistancePointOnCell::OnVertex(static_cast<ZorVertex*>(iCell));
  const ZorSurParam param = iMesh.FindParam(iPiece, iPoint);
  return iPiece.Size == 2 ? ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(iCell), param.U)
                          : ZorDistancePointOnCell::OnFace(static_cast<ZorFace*>(iCell), param);
}

ZorDistanceTessTessInitCalculator::ZorDistanceTessTessInitCalculator(ZorDistanceMinExactContext& ioContext, int iFirst,
                                                                     int iSecond)
    : _Context(ioContext),
      _Cells{iFirst, iSecond},
      _Meshes{&ioContext.GetData(0).GetMesh(iFirst), &ioContext.GetData(1).GetMesh(iSecond)} {
  ioContext.SetDeviation(_Meshes[0]->GetDeviation() + _Meshes[1]->GetDeviation());
}

ZorDistanceTessTessInitCalculator::Part ZorDistanceTessTessInitCalculator::GetPart(int iSide, int iPiece) const {
  return {_Context.GetData(iSide).GetCell(_Cells[iSide]), *_Meshes[iSide], _Meshes[iSide]->GetPiece(iPiece)};
}

void ZorDistanceTessTessInitCalculator::Run() {
  // The dense side gives the points and the other side the triangles. If both meshes have
  // triangles, the points come from the first; if neither has, the test below falls back to Visit.
  const int dense = _Meshes[1]->GetTriangles() ? 0 : 1;
  if (_Context.GetRoad().KeepsMeshes || !_Meshes[1 - dense]->GetTriangles())
    Visit();
  else
    ComparePoints(dense);
}

bool ZorDistanceTessTessInitCalculator::FindAnyInit() {
  _IsAnyEnough = true;
  Run();
  _Context.SetDeviation(_Meshes[0]->GetDeviation() + _Meshes[1]->GetDeviation());  // opens the reach again
  return _IsFound;
}

void ZorDistanceTessTessInitCalculator::Visit() {
  // Items of the trees serve as piece numbers, so each tree must have been built with the
  // numbering of its mesh.
  ZorVisitNearPairs(
      _Meshes[0]->GetTree(), _Meshes[1]->GetTree(), _Context.GetPlacement(), _Context.GetReach(),
      [this](int first, int second) { ComparePieces(GetPart(0, first), GetPart(1, second)); },
      _Meshes[0]->GetDeviation() + _Meshes[1]->GetDeviation());
}

void ZorDistanceTessTessInitCalculator::ComparePieces(const Part& iFirst, const Part& iSecond) {
  const double deviation = iFirst.Piece.Deviation + iSecond.Piece.Deviation;
  const ZorDistanceFacet first = iFirst.Mesh.GetFacet(iFirst.Piece);
  // The second facet is brought into the coordinates of the first body, where all gaps are
  // measured.
  const ZorDistanceFacet second = iSecond.Mesh.GetFacet(iSecond.Piece, &_Context.GetPlacement());
  // A cheap test on the corners that spares the full measurement of the facets.
  if (_Context.GetReach().IsBeyond(first.GetCorners(), second.GetCorners())) return;
  const ZorFacetGap gap = ZorMeasureFacets(first, second);
  if (!_Context.IsNearer(std::sqrt(gap.SquareDistance) - deviation)) {
    // What keeps these two apart will do so for many of their neighbours.
    _Context.SetReachDirection(ZorMathDirection(gap.Points[1] - gap.Points[0]));
    return;
  }
  _IsFound = true;
  // One pair answers the question, so the reach is closed and no init is added. FindAnyInit has to
  // set the deviation afterwards for this reason.
  if (_IsAnyEnough) return _Context.CloseReach();
  // The second point goes back through the inverse placement because its site is sought on the
  // unplaced cell, while the gap points themselves stay in the first body's coordinates.
  _Context.AddInit(ZorFindSite(iFirst.Cell, iFirst.Mesh, iFirst.Piece, gap.Points[0]),
                   ZorFindSite(iSecond.Cell, iSecond.Mesh, iSecond.Piece, _Context.GetBack() * gap.Points[1]), gap.Points,
                   iFirst.Piece.Length, iSecond.Piece.Length);
}

namespace {

// From points to the triangles of a face, with the operator that is registered where the caller's level knows no other.
class MeshDistance {
 public:
  using Foot = ZorDistanceMeshTriangleSearch::Foot;
  MeshDistance(const ZorDistanceCellTess& iMesh, bool iIsRegistered)
      : _Mesh(iMesh),
        _Registered(iIsRegistered ? ZorDistancePolyPointMeshDistance::New(iMesh.GetTriangles(), nullptr) : nullptr) {}
  // The registered operator takes no account of iBound, so its foot may lie farther away; the
  // caller has to compare the distance itself.
  Foot Find(const ZorMathPoint& iPoint, double iBound) const {
    if (!_Registered) return ZorDistanceMeshTriangleSearch(_Mesh).FindClosestTriangle(iPoint, iBound);
    if (_Registered->Compute(0, 0, iPoint)) return {};
    const int piece = _Mesh.FindPiece(_Registered->GetTriangle());
    const ZorDistanceFacet triangle = _Mesh.GetFacet(_Mesh.GetPiece(piece));
    ZorMathVector foot;
    // The weights blend the corners into the foot: 0.5, 0.5 and 0 give the middle of the first
    // side.
    for (int corner = 0; corner < 3; corner++)
      foot += (triangle.Corner[corner] - ZorMathPoint()) * _Registered->GetResult().Weight[corner];
    return {piece, std::sqrt(_Registered->GetResult().SquareDistance), ZorMathPoint() + foot};
  }

 private:
  const ZorDistanceCellTess& _Mesh;
  const std::unique_ptr<ZorDistancePolyPointMeshDistance> _Registered;
};

}  // namespace

// From the corners of one mesh to the triangles of the other one: of each piece the nearest, if the way on may lead near enough.
void ZorDistanceTessTessInitCalculator::ComparePoints(int iDense) {
  const int sparse = 1 - iDense;
  const ZorDistanceCellTess &points = *_Meshes[iDense], &triangles = *_Meshes[sparse];
  const MeshDistance toMesh(triangles, _Context.GetRoad().AsksRegisteredDistance);
  // Leads from the coordinates of the points to those of the triangles. The placement maps the
  // second body into the first, so points of the first need the way back.
  const ZorMathTransformation& toSparse = iDense == 0 ? _Context.GetBack() : _Context.GetPlacement().GetMap();
  struct Corner {
    MeshDistance::Foot Foot;
    int Piece;
    ZorMathPoint Own;
  };
  const double deviation = points.GetDeviation() + triangles.GetDeviation();
  std::vector<Corner> corners;
  for (int number = 0; number < points.GetNumberOfPieces(); number++) {
    const ZorDistanceCellTess::Piece& piece = points.GetPiece(number);
    // Only corners are measured, but the nearest spot of the piece may be up to its length away
    // from them. With limit 5, length 2 and deviation 0.1 the bound is 7.1: a corner at 7.0 may
    // still lead to 4.9.
    const double bound = _Context.GetLimit() + piece.Length + deviation;
    // Piece -1 marks that no foot was found yet; each better foot lowers the bound for the corners
    // that follow.
    Corner nearest{{-1, bound, {}}, number, {}};
    const ZorDistanceFacet facet = points.GetFacet(piece);
    for (const ZorMathPoint& own : facet.GetCorners()) {
      const MeshDistance::Foot foot = toMesh.Find(toSparse * own, nearest.Foot.Distance);
      if (foot.Piece >= 0 && foot.Distance < nearest.Foot.Distance) nearest = {foot, number, own};
    }
    if (nearest.Foot.Piece >= 0) corners.push_back(nearest);
  }
  _IsFound = !corners.empty();
  if (_IsAnyEnough) return;
  // The nearest corners are offered to the context first; equal distances keep the order of the
  // pieces.
  std::ranges::stable_sort(corners, {}, [](const Corner& corner) { return corner.Foot.Distance; });
  for (const Corner& corner : corners) {
    const ZorDistanceCellTess::Piece &piece = points.GetPiece(corner.Piece), &other = triangles.GetPiece(corner.Foot.Piece);
    if (!_Context.IsNearer(corner.Foot.Distance - piece.Length - deviation)) continue;
    ZorDistancePointOnCell sites[2];
    sites[iDense] = ZorFindSite(GetPart(iDense, corner.Piece).Cell, points, piece, corner.Own);
    sites[sparse] = ZorFindSite(GetPart(sparse, corner.Foot.Piece).Cell, triangles, other, corner.Foot.Point);
    // Both places are in the coordinates of the first body and in the order first, second,
    // whichever side was dense.
    const ZorMathPoint places[2] = {iDense == 0 ? corner.Own : corner.Foot.Point,
                                    _Context.GetPlacement() * (iDense == 0 ? corner.Foot.Point : corner.Own)};
    _Context.AddInit(sites[0], sites[1], places, iDense == 0 ? piece.Length : other.Length,
                     iDense == 0 ? other.Length : piece.Length);
  }
}
