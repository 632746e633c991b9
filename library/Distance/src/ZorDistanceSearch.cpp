/*
 * Finds the nearest pair of places on two bodies by narrowing a bound. ZorFindNearestPair first
 * asks the outlines of both bodies and searches cells if they give no answer. NearestPairSearch
 * then compares vertices, unbounded cells and cells, the latter by the pieces of their meshes, and
 * starts a descent from pieces that are near enough. A better pair goes through Keep, which
 * tightens the bound for all that follows. At last it looks whether one body lies inside the
 * other. PrepareCells must run on both models before that search.
 */
#include "ZorDistanceSearch.h"

#include "operators/ZorVolumePosition.h"
#include "topology/ZorBodyTable.h"

// Unbounded lines and planes reach beyond every model.
static bool IsUnbounded(const ZorCell* iCell) {
  // A cube as long as the model size has a diagonal of 1.73 times that size and still counts as
  // bounded.
  const ZorMathBox& box = iCell->GetBoundingBox();
  return !box.IsEmpty() && box.GetLow().DistanceTo(box.GetHigh()) > 2 * iCell->GetFactory()->GetModelSize();
}

ZorDistanceModel::ZorDistanceModel(const ZorBody* iBody)
    : _Body(iBody),
      _ChangeMark(iBody->GetChangeMark()),
      _Tag(iBody->GetPersistentTag()),
      _HasOutline(!iBody->IsInfinite() && !iBody->GetTable().Vertices().empty()) {}

// Built at the first request and then kept. Null for infinite bodies and those without vertices.
const ZorDistanceOutline* ZorDistanceModel::GetOutline() {
  if (_HasOutline && !_Outline) _Outline = std::make_unique<ZorDistanceOutline>(_Body);
  return _Outline.get();
}

// Does its work once. Faces come with their border edges, so edges are listed on their own just
// where they have no face, and vertices where they have no edge. The trees answer with positions
// in _Cells and _Vertices, so boxes must be added in the same order.
void ZorDistanceModel::PrepareCells() {
  if (_HasCells) return;
  const ZorBodyTable& table = _Body->GetTable();
  _Cells.assign(table.Faces().begin(), table.Faces().end());
  for (std::size_t edge = 0; edge < table.Edges().size(); edge++)
    if (table.FacesOf(static_cast<int>(edge)).empty()) _Cells.push_back(table.Edges()[edge]);
  for (std::size_t vertex = 0; vertex < table.Vertices().size(); vertex++)
    if (table.EdgesOf(static_cast<int>(vertex)).empty()) _Cells.push_back(table.Vertices()[vertex]);
  _Meshes.resize(_Cells.size());

  std::vector<ZorMathBox> boxes;
  ZorMathBox finite;
  for (const ZorCell* cell : _Cells) {
    boxes.push_back(cell->GetBoundingBox());
    // An unbounded cell would blow up the size that the sag is derived from.
    if (!IsUnbounded(cell)) finite.AddInside(boxes.back());
  }
  _Tree = ZorDistanceTree(boxes);
  constexpr double SharePerPiece = 1e-3;
  // A thousandth of the diagonal, but at least the resolution: a diagonal of 500 gives 0.5.
  _Sag = std::max(finite.IsEmpty() ? 0 : finite.GetLow().DistanceTo(finite.GetHigh()) * SharePerPiece,
                  _Body->GetFactory()->GetResolution());

  boxes.clear();
  for (ZorVertex* vertex : table.Vertices()) {
    if (vertex->IsInfinite()) continue;
    _Vertices.push_back(vertex);
    boxes.emplace_back().AddInside(vertex->GetMathPoint());
  }
  _VertexTree = ZorDistanceTree(boxes);
  // Domains and the cells in their lists are numbered from 1. One vertex for a domain is enough
  // for FindInside, and a domain without vertices adds none.
  for (int number = 1; number <= _Body->GetNumberOfDomains(); number++) {
    const ZorListPtrZorCell inDomain = _Body->GetDomain(number)->GetCells(0);
    if (inDomain.Size()) _DomainVertices.push_back(static_cast<ZorVertex*>(inDomain[1]));
  }
  for (const ZorVolume* volume : table.Volumes()) {
    // A volume with an open shell has no inside to test. Its null keeps _Volumes in step with the
    // table's volumes, which FindVolumeAround relies on.
    const bool isClosed = std::ranges::all_of(volume->OwnDomains(), [](const auto& shell) { return shell->IsClosed() != 0; });
    _Volumes.push_back(isClosed ? std::make_unique<ZorVolumePosition>(volume) : nullptr);
  }
  _HasCells = true;
}
ZorDistanceModel::~ZorDistanceModel() = default;

bool ZorDistanceModel::IsOf(const ZorBody* iBody) const {
  // The address alone could match another body created where an old one was deleted, so tag and
  // change mark must agree too.
  return _Body == iBody && _Tag == iBody->GetPersistentTag() && _ChangeMark == iBody->GetChangeMark();
}

const ZorDistanceMesh& ZorDistanceModel::GetMesh(int iCell) {
  std::unique_ptr<ZorDistanceMesh>& mesh = _Meshes[static_cast<std::size_t>(iCell)];
  if (!mesh) mesh = std::make_unique<ZorDistanceMesh>(GetCell(iCell), _Sag);
  return *mesh;
}

ZorCell* ZorDistanceModel::FindVolumeAround(const ZorMathPoint& iPoint) {
  const auto volumes = _Body->GetTable().Volumes();
  // The box is tested first to spare the costlier Find. Just a negative answer counts as inside.
  for (std::size_t volume = 0; volume < volumes.size(); volume++)
    if (_Volumes[volume] && volumes[volume]->GetBoundingBox().IsContaining(iPoint, 0) && _Volumes[volume]->Find(iPoint) < 0)
      return volumes[volume];
  return nullptr;
}

namespace {

class NearestPairSearch {
 public:
  NearestPairSearch(ZorDistanceModel& ioFirst, ZorDistanceModel& ioSecond, const ZorDistancePlacement& iPlacement, double iBound)
      : _Models{&ioFirst, &ioSecond}, _Placement(iPlacement) {
    _Placement.GetMap().Inverse(_Back);
    // Must be set before SetBound, which asks HasContact. A resolution of 0.001 gives 1e-6.
    _Contact = ioFirst.GetBody()->GetFactory()->GetResolution() * 1e-3;
    // At the far ends of unbounded cells numbers are less exact.
    if (ioFirst.GetBody()->IsInfinite() && ioSecond.GetBody()->IsInfinite()) _Tie = 1e-5;
    SetBound(iBound);
  }

  // The order serves speed: the earlier pair and the vertices lower the bound cheaply before any
  // mesh is needed. If nothing beats the bound set by the earlier pair, that pair is the answer.
  // The test for inside comes last, because it assumes that the borders don't meet.
  ZorDistancePair Run(const ZorMathPoint& iReference, const ZorDistancePair& iEarlier) {
    const auto middle = [](const ZorDistanceTree& tree) {
      return tree.GetNodes().empty() ? ZorMathPoint() : tree.GetNodes().front().Centre;
    };
    SetDirection(_Placement * middle(_Models[1]->GetTree()) - middle(_Models[0]->GetTree()));
    const ZorDistancePair nearby = FollowPair(iEarlier);
    CompareVertices();
    CompareInfiniteCells(iReference);
    ZorVisitNearPairs(_Models[0]->GetTree(), _Models[1]->GetTree(), _Placement, _Bound,
                      [this](int first, int second) { CompareCells(first, second); });
    if (!_Best.IsFound() && nearby.IsFound()) _Best = nearby;
    if (!HasContact()) {
      FindInside(0);
      FindInside(1);
    }
    return _Best;
  }

 private:
  bool HasContact() const { return _Best.Distance <= _Contact; }
  void SetBound(double iBound) {
    // _Reach is wider than _Bound by the deviation, because real cells may be nearer than their
    // meshes. A length of 10 with a deviation of 0.5 searches pieces up to about 10.5.
    _Length = iBound;
    _Bound.SetLength(HasContact() ? 0 : iBound - _Tie);  // in contact nothing is nearer
    _Reach.SetLength(HasContact() ? 0 : iBound - _Tie + _Deviation);
  }
  void SetDirection(const ZorMathVector& iApart) {
    const ZorMathDirection direction(iApart);
    _Bound.SetDirection(direction, _Placement);
    _Reach.SetDirection(direction, _Placement);
  }
  bool IsNearer(double iDistance) const { return iDistance < _Length - _Tie; }

  void Keep(double iDistance, const ZorDistanceSite& iFirst, const ZorDistanceSite& iSecond) {
    // _Best comes first, since SetBound reads its distance to see whether there is contact.
    _Best = {iDistance, {iFirst, iSecond}};
    SetBound(iDistance);
    // In contact the points coincide, and their difference gives no usable direction.
    if (iDistance > _Contact) SetDirection(_Placement * iSecond.Point - iFirst.Point);
  }

  // The earlier pair as it is now: where to look, and what to beat. The search decides nevertheless, so that its answer doesn't
  // depend on what was asked before.
  ZorDistancePair FollowPair(const ZorDistancePair& iEarlier) {
    // Empty when a site has no cell, lies in a volume, which has no parameters to move, or has
    // left its face. A pair in contact isn't followed either, so the search itself has to find it.
    ZorDistancePair now = iEarlier;
    for (const ZorDistanceSite& site : now.Sites)
      if (!site.Cell || site.Cell->GetDimension() == 3) return {};
    ZorConvergeSites(now.Sites[0], now.Sites[1], _Placement, ZorMathInfinite);
    if (!ZorSettleSite(now.Sites[0]) || !ZorSettleSite(now.Sites[1])) return {};
    const ZorMathVector apart = _Placement * now.Sites[1].Point - now.Sites[0].Point;
    now.Distance = apart.Norm();
    if (!IsNearer(now.Distance) || now.Distance <= _Contact) return {};
    // The slack lets the search find the same pair again: at a distance of 5 the length becomes 5
    // + 4e-8, and a pair must be below 5 + 3e-8.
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
                        if (IsNearer(distance)) Keep(distance, ZorDistanceSite::OnVertex(one), ZorDistanceSite::OnVertex(other));
                      });
  }

  // Between unbounded cells many pairs may be equally near: begin with one next to the reference point.
  void CompareInfiniteCells(const ZorMathPoint& iReference) {
    // Accepts unbounded edges and unbounded planar faces, and sets the site to the foot of the
    // point on them.
    const auto isPlace = [&](ZorCell* cell, const ZorMathPoint& point, ZorDistanceSite& site) {
      if (!IsUnbounded(cell)) return false;
      if (auto* const edge = dynamic_cast<ZorEdge*>(cell)) {
        site = ZorDistanceSite::OnEdge(edge, 0);
        site.Param[0] = site.Curve->FindFootNear(point, 0, {site.Low[0], site.High[0]});
        return true;
      }
      auto* const face = dynamic_cast<ZorFace*>(cell);
      const auto* const plane = face ? dynamic_cast<const ZorPlane*>(face->GetSurface()) : nullptr;
      if (!plane) return false;
      const ZorMathPoint2D foot = plane->GetMathPlane().Project(point);
      site = ZorDistanceSite::OnFace(face, {foot.X, foot.Y});
      return true;
    };
    for (int first = 0; first < _Models[0]->GetNumberOfCells(); first++) {
      ZorDistanceSite one, other;
      if (!isPlace(_Models[0]->GetCell(first), iReference, one)) continue;
      // The reference point is given beside the first body, so it is taken back into the second
      // one's coordinates.
      for (int second = 0; second < _Models[1]->GetNumberOfCells(); second++)
        if (isPlace(_Models[1]->GetCell(second), _Back * iReference, other)) Converge(one, other, ZorMathInfinite);
    }
  }

  void CompareCells(int iFirst, int iSecond) {
    const ZorDistanceMesh &first = _Models[0]->GetMesh(iFirst), &second = _Models[1]->GetMesh(iSecond);
    _Tried.clear();
    // Has to precede SetBound, which leaves the length as it is but widens _Reach for this pair of
    // meshes.
    _Deviation = first.GetDeviation() + second.GetDeviation();
    SetBound(_Length);
    ZorVisitNearPairs(first.GetTree(), second.GetTree(), _Placement, _Reach, [&](int one, int other) {
      ComparePieces({_Models[0]->GetCell(iFirst), first, first.GetPiece(one)},
                    {_Models[1]->GetCell(iSecond), second, second.GetPiece(other)});
    });
  }

  struct Part {
    ZorCell* Cell;
    const ZorDistanceMesh& Mesh;
    const ZorDistanceMesh::Piece& Piece;
  };

  // The nearest places lie inside both cells or on a border of one or both. A way down that leaves a face ends nowhere: the
  // borders are tried for themselves.
  void ComparePieces(const Part& iFirst, const Part& iSecond) {
    // Facets stand in for curved pieces. A gap of 3 with deviations of 0.2 and 0.1 may hide a real
    // distance of 2.7, so that is compared.
    const double deviation = iFirst.Piece.Deviation + iSecond.Piece.Deviation;
    const auto isNear = [&](const ZorFacetGap& gap) { return IsNearer(std::sqrt(gap.SquareDistance) - deviation); };
    const ZorDistanceFacet first = iFirst.Mesh.GetFacet(iFirst.Piece);
    const ZorDistanceFacet second = iSecond.Mesh.GetFacet(iSecond.Piece, &_Placement);
    if (_Reach.IsBeyond(first.GetCorners(), second.GetCorners())) return;
    const ZorFacetGap gap = ZorMeasureFacets(first, second);
    if (!isNear(gap)) {
      // What keeps these two apart will do so for many of their neighbours.
      SetDirection(gap.Points[1] - gap.Points[0]);
      return;
    }
    // Of two flat faces that meet or are parallel, a border is as near as the inside.
    if (!(iFirst.Mesh.IsFlat() && iSecond.Mesh.IsFlat())) Try(iFirst, -1, iSecond, -1, gap);
    // Side -1 stands for the piece as a whole. Sides 0 to 2 count just for triangles, and where
    // the side lies on an edge of the cell.
    const auto isPart = [](const Part& part, int side) {
      return side < 0 || (part.Piece.Size == 3 && part.Piece.Borders[side].Edge);
    };
    for (int one = -1; one < 3; one++) {
      if (!isPart(iFirst, one)) continue;
      const ZorDistanceFacet from = one < 0 ? first : iFirst.Mesh.GetSide(iFirst.Piece, one);
      // Whole against whole was dealt with above, so up to 15 combinations remain.
      for (int other = one < 0 ? 0 : -1; other < 3; other++) {
        if (!isPart(iSecond, other)) continue;
        const ZorFacetGap part =
            ZorMeasureFacets(from, other < 0 ? second : iSecond.Mesh.GetSide(iSecond.Piece, other, &_Placement));
        if (isNear(part)) Try(iFirst, one, iSecond, other, part);
      }
    }
  }

  // iPoint has to be in the coordinates of the part's own body. A piece of two corners is its own
  // border 0. On an edge the parameter is interpolated: a quarter of the way along a line with
  // parameters 2 and 6 gives 3. A line without length takes its first parameter.
  static ZorDistanceSite MakeSite(const Part& iPart, int iSide, const ZorMathPoint& iPoint) {
    if (iPart.Piece.Size == 1) return ZorDistanceSite::OnVertex(static_cast<ZorVertex*>(iPart.Cell));
    if (iPart.Piece.Size == 3 && iSide < 0)
      return ZorDistanceSite::OnFace(static_cast<ZorFace*>(iPart.Cell), iPart.Mesh.FindParam(iPart.Piece, iPoint));
    const int side = std::max(iSide, 0);
    const ZorDistanceMesh::Border& border = iPart.Piece.Borders[side];
    const ZorDistanceFacet line = iPart.Mesh.GetSide(iPart.Piece, side);
    const double length = line.Corner[0].DistanceTo(line.Corner[1]);
    const double share = length > 0 ? line.Corner[0].DistanceTo(iPoint) / length : 0;
    return ZorDistanceSite::OnEdge(border.Edge, border.Params[0] + share * (border.Params[1] - border.Params[0]));
  }

  void Try(const Part& iFirst, int iFirstSide, const Part& iSecond, int iSecondSide, const ZorFacetGap& iGap) {
    ZorDistanceSite first = MakeSite(iFirst, iFirstSide, iGap.Points[0]);
    ZorDistanceSite second = MakeSite(iSecond, iSecondSide, _Back * iGap.Points[1]);
    // One way down is enough for a neighbourhood of both.
    const double reach[2] = {iFirst.Piece.Length / 2, iSecond.Piece.Length / 2};
    // A start is skipped if an earlier one on the same two cells lay within half a piece length on
    // both sides. For lengths of 4 and 6 that is 2 and 3, and the longest step is 12.
    for (const Trial& trial : _Tried)
      if (trial.Cells[0] == first.Cell && trial.Cells[1] == second.Cell &&
          trial.Points[0].DistanceTo(iGap.Points[0]) <= reach[0] && trial.Points[1].DistanceTo(iGap.Points[1]) <= reach[1])
        return;
    // Noted before the descent, so a start that leads nowhere isn't repeated either.
    _Tried.push_back({{first.Cell, second.Cell}, {iGap.Points[0], iGap.Points[1]}});
    Converge(first, second, 2 * std::max(iFirst.Piece.Length, iSecond.Piece.Length));
  }

  void Converge(ZorDistanceSite& ioFirst, ZorDistanceSite& ioSecond, double iLongestStep) {
    if (!IsNearer(ZorConvergeSites(ioFirst, ioSecond, _Placement, iLongestStep))) return;
    if (!ZorSettleSite(ioFirst) || !ZorSettleSite(ioSecond)) return;
    // Measured anew, because settling on a vertex can shift a point by up to 1e-6. That is more
    // than the tie, so the second comparison is made without it.
    const double distance = ioFirst.Point.DistanceTo(_Placement * ioSecond.Point);
    if (distance < _Length) Keep(distance, ioFirst, ioSecond);
  }

  // Borders that don't meet: each domain lies inside a volume of the other body as a whole or not at all.
  void FindInside(int iOuter) {
    ZorDistanceModel &outer = *_Models[iOuter], &inner = *_Models[1 - iOuter];
    if (!outer.HasVolumes()) return;
    // Takes vertices of the inner body into the outer one's coordinates. With iOuter 1 the first
    // body is the inner one, and _Back leads from it to the second.
    const ZorMathTransformation& toOuter = iOuter == 0 ? _Placement.GetMap() : _Back;
    for (ZorVertex* vertex : inner.GetDomainVertices()) {
      const ZorMathPoint point = toOuter * vertex->GetMathPoint();
      ZorCell* const volume = outer.FindVolumeAround(point);
      if (!volume) continue;
      ZorDistanceSite sites[2];
      // Cell and point are all that a site in a volume gets, and its point is in the outer body's
      // own coordinates.
      sites[iOuter].Cell = volume;
      sites[iOuter].Point = point;
      sites[1 - iOuter] = ZorDistanceSite::OnVertex(vertex);
      // Overlap counts as distance 0, which also makes Run's second FindInside redundant but
      // harmless to the bound.
      Keep(0, sites[0], sites[1]);
      return;
    }
  }

  struct Trial {
    const ZorCell* Cells[2];
    ZorMathPoint Points[2];
  };
  ZorDistanceModel* _Models[2];
  const ZorDistancePlacement& _Placement;
  ZorMathTransformation _Back;
  ZorDistancePair _Best;
  double _Length = ZorMathInfinite;  // that a pair must beat
  ZorDistanceBound _Bound;
  double _Deviation = 0;    // of the pair of meshes that is being searched
  ZorDistanceBound _Reach;  // for its pieces
  double _Contact = 0;
  double _Tie = 1e-8;  // mm: a pair must be nearer by more than this to take another one's place
  std::vector<Trial> _Tried;
};

ZorDistancePair FindPairAcross(ZorDistanceModel& ioFirst, ZorDistanceModel& ioSecond, const ZorDistancePlacement& iPlacement,
                               const ZorDistancePair& iEarlier) {
  const ZorDistanceOutline *const first = ioFirst.GetOutline(), *const second = ioSecond.GetOutline();
  if (!first || !second) return {};
  // Where the nearest points were is about where they are.
  const ZorMathPoint from = iEarlier.IsFound() ? iEarlier.Sites[0].Point : first->GetPoint(0);
  const ZorMathPoint to = iEarlier.IsFound() ? iEarlier.Sites[1].Point : second->GetPoint(0);
  return ZorFindPairAcross(*first, *second, iPlacement, iPlacement * to - from);
}

}  // namespace

// An answer from the outlines is final: if it isn't below iBound the result is empty, and no cells
// are searched. Otherwise iEarlier helps twice, as a first direction for the outlines and as a
// start for the search.
ZorDistancePair ZorFindNearestPair(ZorDistanceModel& ioFirst, ZorDistanceModel& ioSecond, const ZorDistancePlacement& iPlacement,
                                   double iBound, const ZorMathPoint& iReference, const ZorDistancePair& iEarlier) {
  if (const ZorDistancePair across = FindPairAcross(ioFirst, ioSecond, iPlacement, iEarlier); across.IsFound())
    return across.Distance < iBound ? across : ZorDistancePair();
  ioFirst.PrepareCells();
  ioSecond.PrepareCells();
  return NearestPairSearch(ioFirst, ioSecond, iPlacement, iBound).Run(iReference, iEarlier);
}
