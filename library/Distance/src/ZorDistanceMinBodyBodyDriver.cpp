#include "ZorDistanceMinBodyBodyDriver.h"

namespace {

// A plane face, and what is near it. Points are seen from its own body.
class PlaneFace {
 public:
  explicit PlaneFace(ZorFace* iFace) : _Face(iFace), _Plane(static_cast<const ZorPlane*>(iFace->GetSurface())->GetMathPlane()) {
    iFace->GetLimits()->GetExtremities(_U.Low, _U.High, _V.Low, _V.High);
  }
  double HeightOf(const ZorMathPoint& iPoint) const { return (iPoint - _Plane.GetOrigin()) * _Plane.GetNormal(); }
  bool IsUnder(const ZorMathPoint& iPoint, double iMargin) const {
    const ZorMathPoint2D foot = _Plane.Project(iPoint);
    return !IsApart({foot.X - iMargin, foot.X + iMargin}, _U) && !IsApart({foot.Y - iMargin, foot.Y + iMargin}, _V);
  }
  ZorDistancePointOnCell MakeSite(const ZorMathPoint& iPoint) const {
    const ZorMathPoint2D foot = _Plane.Project(iPoint);
    ZorDistancePointOnCell site = ZorDistancePointOnCell::OnFace(_Face, {foot.X, foot.Y});
    site.Point = _Plane.EvalPoint(site.Param[0], site.Param[1]);
    return site;
  }

  // Nothing of the mesh comes nearer to the inside of the face.
  double FindLeastHeight(const ZorDistanceCellTess& iMesh, const ZorMathTransformation& iToFace) const {
    if (iMesh.GetTree().GetNodes().empty()) return ZorMathInfinite;
    const ZorDistanceTree::Node& all = iMesh.GetTree().GetNodes().front();
    const ZorMathVector middle = iToFace * all.Centre - _Plane.GetOrigin();
    const auto rangeAlong = [&](const ZorMathVector& direction) {
      const double reach = iMesh.GetDeviation() + std::abs(iToFace.GetColumn(0) * direction) * all.Half.X +
                           std::abs(iToFace.GetColumn(1) * direction) * all.Half.Y +
                           std::abs(iToFace.GetColumn(2) * direction) * all.Half.Z;
      return ZorMathInterval{middle * direction - reach, middle * direction + reach};
    };
    const ZorMathInterval heights = rangeAlong(_Plane.GetNormal());
    if (IsApart(rangeAlong(_Plane.GetFirstDirection()), _U) || IsApart(rangeAlong(_Plane.GetSecondDirection()), _V))
      return ZorMathInfinite;
    return std::max({heights.Low, -heights.High, 0.0});
  }

  // The lowest corner, and where the sides run through the plane.
  ZorDistanceFacet FindLowest(const ZorDistanceFacet& iFacet, const ZorMathTransformation& iToFace) const {
    ZorDistanceFacet lowest;
    lowest.Size = 1;
    double heights[3] = {}, least = ZorMathInfinite;
    ZorMathPoint corners[3];
    for (int corner = 0; corner < iFacet.Size; corner++) {
      corners[corner] = iToFace * iFacet.Corner[corner];
      heights[corner] = HeightOf(corners[corner]);
      if (std::abs(heights[corner]) >= least) continue;
      least = std::abs(heights[corner]);
      lowest.Corner[0] = corners[corner];
    }
    for (int corner = 0; corner < (iFacet.Size == 3 ? 3 : iFacet.Size - 1); corner++) {
      const int next = (corner + 1) % iFacet.Size;
      if ((heights[corner] < 0) != (heights[next] < 0))
        lowest.Corner[lowest.Size++] =
            corners[corner] + (corners[next] - corners[corner]) * (heights[corner] / (heights[corner] - heights[next]));
    }
    return lowest;
  }

 private:
  static bool IsApart(const ZorMathInterval& iRange, const ZorMathInterval& iLimits) {
    constexpr double Rounding = 1e-6;  // mm
    return iRange.High < iLimits.Low - Rounding || iRange.Low > iLimits.High + Rounding;
  }
  ZorFace* _Face;
  ZorMathPlane _Plane;
  ZorMathInterval _U, _V;
};

class ZorDistanceMinBodyBodyDriver {
 public:
  // `iAcross` is what the outlines of both have told.
  ZorDistanceMinBodyBodyDriver(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                               const ZorDistancePlacement& iPlacement, double iBound, const ZorPairAcross& iAcross)
      : _Models{&ioFirst, &ioSecond}, _Placement(iPlacement), _IsParted(iAcross.Least > 0) {
    _Placement.GetMap().Inverse(_Back);
    _Contact = ioFirst.GetBody()->GetFactory()->GetResolution() * 1e-3;
    // At the far ends of unbounded cells numbers are less exact.
    if (ioFirst.IsInfinite() && ioSecond.IsInfinite()) _Tie = 1e-5;
    SetBound(iBound);
    if (_IsParted) _Bound.SetDirection(iAcross.Direction, _Placement);
  }

  ZorDistanceBodyBodyResult Run(const ZorMathPoint& iReference, const ZorDistanceBodyBodyResult& iEarlier) {
    const auto middle = [](const ZorDistanceComputationData& model) {
      const ZorDistanceTree& tree = model.GetFaceTree().GetNodes().empty() ? model.GetLineTree() : model.GetFaceTree();
      return tree.GetNodes().empty() ? ZorMathPoint() : tree.GetNodes().front().Centre;
    };
    SetDirection(_Placement * middle(*_Models[1]) - middle(*_Models[0]));
    const ZorDistanceBodyBodyResult nearby = FollowPair(iEarlier);
    CompareVertices();
    CompareInfiniteCells(iReference);
    // Cells are compared for places inside both of them: their borders are cells too. Lines come first, since most bodies are
    // nearest there, and little of the faces is left to look at then.
    CompareVerticesWith(&ZorDistanceComputationData::GetLineTree);
    CompareCells(_Models[0]->GetLineTree(), _Models[1]->GetLineTree());
    CompareVerticesWith(&ZorDistanceComputationData::GetFaceTree);
    CompareCells(_Models[0]->GetFaceTree(), _Models[1]->GetLineTree());
    CompareCells(_Models[0]->GetLineTree(), _Models[1]->GetFaceTree());
    CompareCells(_Models[0]->GetFaceTree(), _Models[1]->GetFaceTree());
    if (!_Best.IsFound() && nearby.IsFound()) _Best = nearby;
    if (!_IsParted && !HasContact()) {
      FindInside(0);
      FindInside(1);
    }
    return _Best;
  }

 private:
  bool HasContact() const { return _Best.Distance <= _Contact; }
  void SetBound(double iBound) {
    _Length = iBound;
    _Bound.SetLength(HasContact() ? 0 : iBound - _Tie);  // in contact nothing is nearer
    _Reach.SetLength(HasContact() ? 0 : iBound - _Tie + _Deviation);
  }
  void SetDirection(const ZorMathVector& iApart) {
    _Direction = ZorMathDirection(iApart);
    if (!_IsParted) _Bound.SetDirection(_Direction, _Placement);
    _Reach.SetDirection(_Direction, _Placement);
  }
  bool IsNearer(double iDistance) const { return iDistance < _Length - _Tie; }

  void Keep(double iDistance, const ZorDistancePointOnCell& iFirst, const ZorDistancePointOnCell& iSecond) {
    _Best = {iDistance, {iFirst, iSecond}};
    SetBound(iDistance);
    if (iDistance > _Contact) SetDirection(_Placement * iSecond.Point - iFirst.Point);
  }

  // The earlier pair as it is now: where to look, and what to beat. The search decides nevertheless, so that its answer doesn't
  // depend on what was asked before.
  ZorDistanceBodyBodyResult FollowPair(const ZorDistanceBodyBodyResult& iEarlier) {
    ZorDistanceBodyBodyResult now = iEarlier;
    for (const ZorDistancePointOnCell& site : now.Sites)
      if (!site.Cell || site.Cell->GetDimension() == 3) return {};
    ZorConvergeSites(now.Sites[0], now.Sites[1], _Placement, ZorMathInfinite);
    if (!ZorSettleSite(now.Sites[0]) || !ZorSettleSite(now.Sites[1])) return {};
    const ZorMathVector apart = _Placement * now.Sites[1].Point - now.Sites[0].Point;
    now.Distance = apart.Norm();
    if (!IsNearer(now.Distance) || now.Distance <= _Contact) return {};
    SetBound(now.Distance + 4 * _Tie);
    SetDirection(apart);
    return now;
  }

  void CompareVertices() {
    ZorVisitNearPairs(_Models[0]->GetVertexTree(), _Models[1]->GetVertexTree(), _Placement, _Bound,
                      [this](int first, int second) {
                        ZorVertex* const one = _Models[0]->GetVertices()[static_cast<std::size_t>(first)];
                        ZorVertex* const other = _Models[1]->GetVertices()[static_cast<std::size_t>(second)];
                        const double distance = one->GetMathPoint().DistanceTo(_Placement * other->GetMathPoint());
                        if (IsNearer(distance))
                          Keep(distance, ZorDistancePointOnCell::OnVertex(one), ZorDistancePointOnCell::OnVertex(other));
                      });
  }

  // Ends of edges, against cells of simple forms: the closed forms know places inside of edges alone.
  void CompareVerticesWith(const ZorDistanceTree& (ZorDistanceComputationData::*iGetTree)() const) {
    ZorVisitNearPairs((_Models[0]->*iGetTree)(), _Models[1]->GetVertexTree(), _Placement, _Bound, [this](int cell, int vertex) {
      ZorVertex* const end = _Models[1]->GetVertices()[static_cast<std::size_t>(vertex)];
      CompareCanonically(_Models[0]->GetCell(cell), _Models[0]->GetCanonicalForm(cell), end, ZorCanonicalForm(end));
    });
    ZorVisitNearPairs(_Models[0]->GetVertexTree(), (_Models[1]->*iGetTree)(), _Placement, _Bound, [this](int vertex, int cell) {
      ZorVertex* const end = _Models[0]->GetVertices()[static_cast<std::size_t>(vertex)];
      CompareCanonically(end, ZorCanonicalForm(end), _Models[1]->GetCell(cell), _Models[1]->GetCanonicalForm(cell));
    });
  }

  // False when there is no closed form for the two.
  bool CompareCanonically(ZorCell* iFirst, const ZorCanonicalForm& iFirstForm, ZorCell* iSecond,
                          const ZorCanonicalForm& iSecondForm) {
    using Evaluator = ZorCanonicalDistanceMinCellCell;
    if (iFirstForm.Type == ZorCanonicalForm::Kind::Other || iSecondForm.Type == ZorCanonicalForm::Kind::Other) return false;
    Evaluator::PointOnCellData first(iFirst, iFirstForm), second(iSecond, iSecondForm, &_Placement);
    ZorDistanceBodyBodyResult pair;
    const Evaluator::Answer answer = Evaluator::Measure(first, second, _Length - _Tie, pair);
    if (pair.Distance < _Length) Keep(pair.Distance, pair.Sites[0], pair.Sites[1]);
    return answer != Evaluator::Answer::NoClosedForm;
  }

  // Between unbounded cells many pairs may be equally near: begin with one next to the reference point.
  void CompareInfiniteCells(const ZorMathPoint& iReference) {
    const auto isPlace = [&](ZorCell* cell, const ZorMathPoint& point, ZorDistancePointOnCell& site) {
      if (auto* const edge = dynamic_cast<ZorEdge*>(cell)) {
        site = ZorDistancePointOnCell::OnEdge(edge, 0);
        site.Param[0] = site.Curve->FindFootNear(point, 0, {site.Low[0], site.High[0]});
        return true;
      }
      auto* const face = dynamic_cast<ZorFace*>(cell);
      const auto* const plane = face ? dynamic_cast<const ZorPlane*>(face->GetSurface()) : nullptr;
      if (!plane) return false;
      const ZorMathPoint2D foot = plane->GetMathPlane().Project(point);
      site = ZorDistancePointOnCell::OnFace(face, {foot.X, foot.Y});
      return true;
    };
    for (const int first : _Models[0]->GetUnboundedCells()) {
      ZorDistancePointOnCell one, other;
      if (!isPlace(_Models[0]->GetCell(first), iReference, one)) continue;
      for (const int second : _Models[1]->GetUnboundedCells())
        if (isPlace(_Models[1]->GetCell(second), _Back * iReference, other)) Converge(one, other, ZorMathInfinite);
    }
  }

  void CompareCells(const ZorDistanceTree& iFirst, const ZorDistanceTree& iSecond) {
    ZorVisitNearPairs(iFirst, iSecond, _Placement, _Bound, [this](int first, int second) { CompareCells(first, second); });
  }

  void CompareCells(int iFirst, int iSecond) {
    if (CompareCanonically(_Models[0]->GetCell(iFirst), _Models[0]->GetCanonicalForm(iFirst), _Models[1]->GetCell(iSecond),
                           _Models[1]->GetCanonicalForm(iSecond)))
      return;
    using Form = ZorDistanceComputationData::Form;
    const Form first = _Models[0]->GetForm(iFirst), second = _Models[1]->GetForm(iSecond);
    _Tried.clear();
    if (first == Form::Plane || second == Form::Plane) {
      // Where a plane meets a surface that straight lines run across, or is nearest to it, there is a border of one of them too.
      const Form other = first == Form::Plane ? second : first;
      if (other == Form::Line || (other == Form::Round && !AreApart(iFirst, iSecond)))
        CompareWithPlane(first == Form::Plane ? 0 : 1, iFirst, iSecond);
      return;
    }
    if ((first != Form::Line || second != Form::Line) && AreApart(iFirst, iSecond)) return;
    const ZorDistanceCellTess &one = _Models[0]->GetMesh(iFirst), &other = _Models[1]->GetMesh(iSecond);
    _Deviation = one.GetDeviation() + other.GetDeviation();
    SetBound(_Length);
    const auto compare = [&](int onePiece, int otherPiece) {
      ComparePieces({_Models[0]->GetCell(iFirst), one, one.GetPiece(onePiece)},
                    {_Models[1]->GetCell(iSecond), other, other.GetPiece(otherPiece)});
    };
    ZorVisitNearPairs(one.GetTree(), other.GetTree(), _Placement, _Reach, compare, _Deviation);
  }

  // Keeps the nearest pair of two cells that a plane parts, or sees that they are too far from each other; false when it takes
  // more than their outlines.
  bool AreApart(int iFirst, int iSecond) {
    const ZorDistanceOutline *const first = _Models[0]->GetOutline(), *const second = _Models[1]->GetOutline();
    if (!first || !second) return false;
    ZorPairAcross across =
        ZorFindPairAcross({*first, _Models[0]->GetOutlinePart(iFirst)}, {*second, _Models[1]->GetOutlinePart(iSecond)},
                          _Placement, _Direction, _Length - _Tie);
    if (across.Least >= _Length - _Tie) return true;
    if (!across.Pair.IsFound()) {
      _Reach.SetDirection(across.Direction, _Placement);
      return false;
    }
    Keep(across.Pair.Distance, across.Pair.Sites[0], across.Pair.Sites[1]);
    return true;
  }

  struct Part {
    ZorCell* Cell;
    const ZorDistanceCellTess& Mesh;
    const ZorDistanceCellTess::Piece& Piece;
  };

  void ComparePieces(const Part& iFirst, const Part& iSecond) {
    const double deviation = iFirst.Piece.Deviation + iSecond.Piece.Deviation;
    const ZorDistanceFacet first = iFirst.Mesh.GetFacet(iFirst.Piece);
    const ZorDistanceFacet second = iSecond.Mesh.GetFacet(iSecond.Piece, &_Placement);
    if (_Reach.IsBeyond(first.GetCorners(), second.GetCorners())) return;
    const ZorFacetGap gap = ZorMeasureFacets(first, second);
    if (!IsNearer(std::sqrt(gap.SquareDistance) - deviation)) {
      // What keeps these two apart will do so for many of their neighbours.
      _Reach.SetDirection(ZorMathDirection(gap.Points[1] - gap.Points[0]), _Placement);
      return;
    }
    Try(MakeSite(iFirst, gap.Points[0]), MakeSite(iSecond, _Back * gap.Points[1]), gap.Points, iFirst.Piece.Length,
        iSecond.Piece.Length);
  }

  // The cell on that side is a plane face. Places of the other one count that are lowest over it, or where it runs through.
  void CompareWithPlane(int iSide, int iFirst, int iSecond) {
    const int cells[2] = {iFirst, iSecond};
    const PlaneFace face(static_cast<ZorFace*>(_Models[iSide]->GetCell(cells[iSide])));
    const ZorMathTransformation& toFace = iSide == 0 ? _Placement.GetMap() : _Back;
    ZorCell* const cell = _Models[1 - iSide]->GetCell(cells[1 - iSide]);
    const ZorDistanceCellTess& mesh = _Models[1 - iSide]->GetMesh(cells[1 - iSide]);
    if (!IsNearer(face.FindLeastHeight(mesh, toFace))) return;
    for (int number = 0; number < mesh.GetNumberOfPieces(); number++) {
      const ZorDistanceCellTess::Piece& piece = mesh.GetPiece(number);
      // A curved piece may lead on from a point.
      const double margin = piece.Deviation > 0 ? piece.Length : 0;
      const ZorDistanceFacet lowest = face.FindLowest(mesh.GetFacet(piece), toFace);
      for (const ZorMathPoint& point : lowest.GetCorners()) {
        if (!IsNearer(std::abs(face.HeightOf(point)) - piece.Deviation) || !face.IsUnder(point, margin)) continue;
        const ZorMathPoint own = iSide == 0 ? _Back * point : _Placement * point;
        ZorDistancePointOnCell sites[2];
        sites[iSide] = face.MakeSite(point);
        sites[1 - iSide] = MakeSite({cell, mesh, piece}, own);
        sites[1 - iSide].Point = own;
        const ZorMathPoint& seen = iSide == 0 ? point : own;
        if (piece.Deviation > 0)
          Try(sites[0], sites[1], {seen, seen}, piece.Length, piece.Length);
        else
          Accept(sites[0], sites[1]);
      }
    }
  }

  static ZorDistancePointOnCell MakeSite(const Part& iPart, const ZorMathPoint& iPoint) {
    if (iPart.Piece.Size == 1) return ZorDistancePointOnCell::OnVertex(static_cast<ZorVertex*>(iPart.Cell));
    const ZorSurParam param = iPart.Mesh.FindParam(iPart.Piece, iPoint);
    return iPart.Piece.Size == 2 ? ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(iPart.Cell), param.U)
                                 : ZorDistancePointOnCell::OnFace(static_cast<ZorFace*>(iPart.Cell), param);
  }

  // Goes down from there, unless a way has begun nearby between the same cells.
  void Try(ZorDistancePointOnCell iFirst, ZorDistancePointOnCell iSecond, const ZorMathPoint (&iPoints)[2], double iFirstLength,
           double iSecondLength) {
    for (const Trial& trial : _Tried)
      if (trial.Points[0].DistanceTo(iPoints[0]) <= iFirstLength / 2 &&
          trial.Points[1].DistanceTo(iPoints[1]) <= iSecondLength / 2)
        return;
    _Tried.push_back({{iPoints[0], iPoints[1]}});
    Converge(iFirst, iSecond, 2 * std::max(iFirstLength, iSecondLength));
  }

  void Converge(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond, double iLongestStep) {
    if (IsNearer(ZorConvergeSites(ioFirst, ioSecond, _Placement, iLongestStep))) Accept(ioFirst, ioSecond);
  }

  void Accept(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond) {
    if (!ZorSettleSite(ioFirst) || !ZorSettleSite(ioSecond)) return;
    const double distance = ioFirst.Point.DistanceTo(_Placement * ioSecond.Point);
    if (distance < _Length) Keep(distance, ioFirst, ioSecond);
  }

  // Borders that don't meet: each domain lies inside a volume of the other body as a whole or not at all.
  void FindInside(int iOuter) {
    ZorDistanceComputationData &outer = *_Models[iOuter], &inner = *_Models[1 - iOuter];
    if (!outer.HasVolumes()) return;
    const ZorMathTransformation& toOuter = iOuter == 0 ? _Placement.GetMap() : _Back;
    for (ZorVertex* vertex : inner.GetDomainVertices()) {
      const ZorMathPoint point = toOuter * vertex->GetMathPoint();
      ZorCell* const volume = outer.FindVolumeAround(point);
      if (!volume) continue;
      ZorDistancePointOnCell sites[2];
      sites[iOuter].Cell = volume;
      sites[iOuter].Point = point;
      sites[1 - iOuter] = ZorDistancePointOnCell::OnVertex(vertex);
      Keep(0, sites[0], sites[1]);
      return;
    }
  }

  struct Trial {
    ZorMathPoint Points[2];  // seen from the first body
  };
  ZorDistanceComputationData* _Models[2];
  const ZorDistancePlacement& _Placement;
  const bool _IsParted;  // by a plane: neither holds the other, and its normal tells most cells apart
  ZorMathTransformation _Back;
  ZorDistanceBodyBodyResult _Best;
  double _Length = ZorMathInfinite;  // that a pair must beat
  ZorMathVector _Direction;          // about from the first to the second
  ZorDistanceBound _Bound;
  double _Deviation = 0;    // of the pair of meshes that is being searched
  ZorDistanceBound _Reach;  // for its pieces
  double _Contact = 0;
  double _Tie = 1e-8;  // mm: a pair must be nearer by more than this to take another one's place
  std::vector<Trial> _Tried;
};

ZorPairAcross FindPairAcross(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                             const ZorDistancePlacement& iPlacement, double iBound, const ZorDistanceBodyBodyResult& iEarlier) {
  const ZorDistanceOutline *const first = ioFirst.GetOutline(), *const second = ioSecond.GetOutline();
  if (!first || !second) return {};
  // Where the nearest points were is about where they are.
  const ZorMathPoint from = iEarlier.IsFound() ? iEarlier.Sites[0].Point : first->GetPoint(0);
  const ZorMathPoint to = iEarlier.IsFound() ? iEarlier.Sites[1].Point : second->GetPoint(0);
  return ZorFindPairAcross({*first, first->GetAll()}, {*second, second->GetAll()}, iPlacement, iPlacement * to - from, iBound);
}

}  // namespace

ZorDistanceBodyBodyResult ZorFindNearestPair(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                                             const ZorDistancePlacement& iPlacement, double iBound,
                                             const ZorMathPoint& iReference, const ZorDistanceBodyBodyResult& iEarlier) {
  // A pair just as far counts: bodies that meet are found under a bound of 0 too.
  const double bound = iBound + ioFirst.GetBody()->GetFactory()->GetResolution() * 1e-3;
  const ZorPairAcross across = FindPairAcross(ioFirst, ioSecond, iPlacement, bound, iEarlier);
  if (across.Least >= bound) return {};
  if (across.IsOnly) return across.Pair;
  ioFirst.PrepareCells();
  ioSecond.PrepareCells();
  return ZorDistanceMinBodyBodyDriver(ioFirst, ioSecond, iPlacement, bound, across)
      .Run(iReference, across.Pair.IsFound() ? across.Pair : iEarlier);
}
