#include "ZorDistanceTessTessInitCalculator.h"

#include "ZorDistancePolyPointMeshDistance.h"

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
  const int dense = _Meshes[1]->GetTriangles() ? 0 : 1;
  if (_Context.GetRoad().MeasuresPieces || !_Meshes[1 - dense]->GetTriangles())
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
  ZorVisitNearPairs(
      _Meshes[0]->GetTree(), _Meshes[1]->GetTree(), _Context.GetPlacement(), _Context.GetReach(),
      [this](int first, int second) { ComparePieces(GetPart(0, first), GetPart(1, second)); },
      _Meshes[0]->GetDeviation() + _Meshes[1]->GetDeviation());
}

void ZorDistanceTessTessInitCalculator::ComparePieces(const Part& iFirst, const Part& iSecond) {
  const double deviation = iFirst.Piece.Deviation + iSecond.Piece.Deviation;
  const ZorDistanceFacet first = iFirst.Mesh.GetFacet(iFirst.Piece);
  const ZorDistanceFacet second = iSecond.Mesh.GetFacet(iSecond.Piece, &_Context.GetPlacement());
  if (_Context.GetReach().IsBeyond(first.GetCorners(), second.GetCorners())) return;
  const ZorFacetGap gap = ZorMeasureFacets(first, second);
  if (!_Context.IsNearer(std::sqrt(gap.SquareDistance) - deviation)) {
    // What keeps these two apart will do so for many of their neighbours.
    _Context.SetReachDirection(ZorMathDirection(gap.Points[1] - gap.Points[0]));
    return;
  }
  _IsFound = true;
  if (_IsAnyEnough) return _Context.CloseReach();
  _Context.AddInit(ZorFindSite(iFirst.Cell, iFirst.Mesh, iFirst.Piece, gap.Points[0]),
                   ZorFindSite(iSecond.Cell, iSecond.Mesh, iSecond.Piece, _Context.GetBack() * gap.Points[1]), gap.Points,
                   iFirst.Piece.Length, iSecond.Piece.Length);
}

// From the corners of one mesh to the triangles of the other one, as long as no corner next to it is nearer.
void ZorDistanceTessTessInitCalculator::ComparePoints(int iDense) {
  const ZorDistanceCellTess &dense = *_Meshes[iDense], &sparse = *_Meshes[1 - iDense];
  const std::unique_ptr<ZorDistancePolyPointMeshDistance> toMesh(
      ZorDistancePolyPointMeshDistance::New(sparse.GetTriangles(), nullptr));
  if (!toMesh) return Visit();
  const ZorMathTransformation& toSparse = iDense == 0 ? _Context.GetBack() : _Context.GetPlacement().GetMap();
  struct Corner {
    double Distance;
    int Piece, Triangle;
    ZorMathPoint Own, Foot;
  };
  std::vector<Corner> corners;
  for (int piece = 0; piece < dense.GetNumberOfPieces(); piece++) {
    const ZorDistanceFacet facet = dense.GetFacet(dense.GetPiece(piece));
    Corner nearest{ZorMathInfinite, piece, 0, {}, {}};
    for (const ZorMathPoint& own : facet.GetCorners()) {
      const ZorMathPoint point = toSparse * own;
      if (toMesh->Compute(0, 0, point)) continue;
      const double distance = std::sqrt(toMesh->GetResult().SquareDistance);
      if (distance >= nearest.Distance) continue;
      nearest = {distance, piece, toMesh->GetTriangle(), own, {}};
      const ZorDistanceFacet triangle = sparse.GetFacet(sparse.GetPieceOf(nearest.Triangle));
      ZorMathVector foot;
      for (int corner = 0; corner < 3; corner++)
        foot += (triangle.Corner[corner] - ZorMathPoint()) * toMesh->GetResult().Weight[corner];
      nearest.Foot = ZorMathPoint() + foot;
    }
    const double reach = dense.GetPiece(piece).Length + dense.GetDeviation() + sparse.GetDeviation();
    if (nearest.Triangle && _Context.IsNearer(nearest.Distance - reach)) corners.push_back(nearest);
  }
  _IsFound = !corners.empty();
  if (_IsAnyEnough) return;
  std::ranges::stable_sort(corners, {}, &Corner::Distance);
  for (const Corner& corner : corners) {
    const ZorDistanceCellTess::Piece &piece = dense.GetPiece(corner.Piece), &other = sparse.GetPieceOf(corner.Triangle);
    if (!_Context.IsNearer(corner.Distance - piece.Length - dense.GetDeviation() - sparse.GetDeviation())) return;
    ZorDistancePointOnCell sites[2];
    sites[iDense] = ZorFindSite(GetPart(iDense, corner.Piece).Cell, dense, piece, corner.Own);
    sites[1 - iDense] = ZorFindSite(_Context.GetData(1 - iDense).GetCell(_Cells[1 - iDense]), sparse, other, corner.Foot);
    const ZorMathPoint own = iDense == 0 ? corner.Own : _Context.GetPlacement() * corner.Own;
    const ZorMathPoint foot = iDense == 1 ? corner.Foot : _Context.GetPlacement() * corner.Foot;
    _Context.AddInit(sites[0], sites[1], {iDense == 0 ? own : foot, iDense == 0 ? foot : own},
                     iDense == 0 ? piece.Length : other.Length, iDense == 0 ? other.Length : piece.Length);
  }
}
