/*
 * Finds the nearest pair of points of two bodies under a bound. ZorFindNearestPair compares the
 * outlines first, which may settle the matter; otherwise it prepares the cells and runs the
 * driver. The driver passes vertices, unbounded cells, lines and faces, in this order, to kernels
 * that share one context, so that what one pass finds limits the next. Then it prefers pairs with
 * a vertex among equally near ones and, if neither a parting plane nor contact is known, runs the
 * volume kernel for both sides. Points of the second body stay in its own coordinates and need the
 * placement.
 */
#include "ZorDistanceMinBodyBodyDriver.h"

#include <limits>
#include <numeric>

#include "ZorDistanceMinCellCellKernel.h"
#include "stream/ZorQelOutput.h"
#include "topology/ZorBodyTable.h"

namespace {

// Each pass that finds a nearer pair tells of it, when an operator asked for the search.
void TellKernel(const ZorDistanceMinRoad& iRoad, const ZorDistanceBodyBodyResult& iPair) {
  ZorQelOutput& output = ZorQelOutput::GetOut();
  if (!iRoad.TopData || output.IsSilent()) return;
  constexpr const char* Names[] = {"Vertex", "Edge", "Face", "Volume"};
  // Sorting the dimensions puts the higher one first in the text, so an edge against a face reads
  // "Face-Edge" whichever body has the face.
  const auto [low, high] = std::minmax({iPair.Sites[0].Cell->GetDimension(), iPair.Sites[1].Cell->GetDimension()});
  output << Names[high] << "-" << (high == 3 ? "Body" : Names[low]) << " Kernel returned Dist = " << iPair.Distance << "\n";
}

// Items of both trees, all of one with all of the other.
template <class Visit>
void VisitAllPairs(const ZorDistanceTree& iFirst, const ZorDistanceTree& iSecond, const Visit& iVisit) {
  // Only nodes without a child hold items. The bound plays no part here: 3 items against 4 always
  // make 12 visits.
  for (const ZorDistanceTree::Node& one : iFirst.GetNodes())
    for (const ZorDistanceTree::Node& other : iSecond.GetNodes())
      if (one.Child < 0 && other.Child < 0) iVisit(one.Item, other.Item);
}

class ZorDistanceMinBodyBodyDriver {
 public:
  // `iAcross` is what the outlines of both have told.
  ZorDistanceMinBodyBodyDriver(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                               const ZorDistancePlacement& iPlacement, double iBound, const ZorPairAcross& iAcross,
                               const ZorDistanceMinRoad& iRoad)
      : _IsParted(iAcross.Least > 0),
        _Context(ioFirst, ioSecond, iPlacement, iBound, _IsParted ? &iAcross.Direction : nullptr, iRoad) {}

  ZorDistanceBodyBodyResult Run(const ZorMathPoint& iReference, const ZorDistanceBodyBodyResult& iEarlier) {
    const auto middle = [](const ZorDistanceComputationData& data) {
      // The first node of a tree encloses the whole of it. A body with neither faces nor lines
      // falls back to the origin, which only makes the first direction a poorer guess.
      const ZorDistanceTree& tree = data.GetFaceTree().GetNodes().empty() ? data.GetLineTree() : data.GetFaceTree();
      return tree.GetNodes().empty() ? ZorMathPoint() : tree.GetNodes().front().Centre;
    };
    const ZorDistanceComputationData &first = _Context.GetData(0), &second = _Context.GetData(1);
    _Context.SetDirection(_Context.GetPlacement() * middle(second) - middle(first));
    // This only tightens the limit and the direction; the pair itself isn't entered as the best
    // yet.
    const ZorDistanceBodyBodyResult nearby = FollowPair(iEarlier);
    Visit(first.GetVertexTree(), second.GetVertexTree(), ZorDistanceMinVertexVertexKernel(_Context));
    CompareInfiniteCells(iReference);
    // Has to follow the vertices and unbounded cells, whose pairs may have lowered the limit that
    // sizes the regions, and to precede the passes over lines and faces.
    if (!_Context.GetRoad().KeepsMeshes) LimitMeshes();
    // Lines come first, since most bodies are nearest there, and little of the faces is left to look at then.
    Visit(first.GetLineTree(), second.GetLineTree(), ZorDistanceMinEdgeEdgeKernel(_Context));
    Visit(first.GetFaceTree(), second.GetLineTree(), ZorDistanceMinFaceEdgeKernel(_Context));
    Visit(first.GetLineTree(), second.GetFaceTree(), ZorDistanceMinFaceEdgeKernel(_Context));
    Visit(first.GetFaceTree(), second.GetFaceTree(), ZorDistanceMinFaceFaceKernel(_Context));
    // The earlier pair lowered the limit, so the passes may find nothing below it. That pair is
    // then the answer and would be lost without this line.
    if (!_Context.GetBest().IsFound() && nearby.IsFound()) _Context.RestoreBest(nearby);
    PreferVertices();
    Tell();
    // A plane between the bodies or a contact already rules out that one lies within the other at
    // a distance.
    if (!_IsParted && !_Context.HasContact()) {
      ZorDistanceMinVolumeBodyKernel kernel(_Context);
      kernel.Run(0);
      kernel.Run(1);
      Tell();
    }
    return _Context.GetBest();
  }

 private:
  template <class Kernel>
  void Visit(const ZorDistanceTree& iFirst, const ZorDistanceTree& iSecond, Kernel iKernel) {
    const auto run = [&](int first, int second) { iKernel.Run(first, second); };
    const ZorDistanceMinRoad& road = _Context.GetRoad();
    if (road.UsesAllPairs)
      VisitAllPairs(iFirst, iSecond, run);
    else
      ZorVisitNearPairs(iFirst, iSecond, _Context.GetPlacement(), _Context.GetBound(), run, ZorMathInfinite,
                        !road.DescendsInOrder);
    Tell();
  }
  void Tell() {
    // A pass that found nothing nearer than what was last told stays silent.
    if (_Context.GetBest().Distance >= _Told) return;
    _Told = _Context.GetBest().Distance;
    TellKernel(_Context.GetRoad(), _Context.GetBest());
  }

  // The earlier pair as it is now: where to look, and what to beat. The search decides nevertheless, so that its answer doesn't
  // depend on what was asked before.
  ZorDistanceBodyBodyResult FollowPair(const ZorDistanceBodyBodyResult& iEarlier) {
    ZorDistanceBodyBodyResult now = iEarlier;
    // Without a cell on both sides there is nothing to follow, and a volume offers no curve or
    // surface to converge on.
    for (const ZorDistancePointOnCell& site : now.Sites)
      if (!site.Cell || site.Cell->GetDimension() == 3) return {};
    ZorConvergeSites(now.Sites[0], now.Sites[1], _Context.GetPlacement(), ZorMathInfinite);
    // A site that can't be settled on its cell after converging makes the pair useless as a limit.
    if (!ZorSettleSite(now.Sites[0]) || !ZorSettleSite(now.Sites[1])) return {};
    const ZorMathVector apart = _Context.GetPlacement() * now.Sites[1].Point - now.Sites[0].Point;
    now.Distance = apart.Norm();
    // A pair that is no nearer than the bound has nothing to add, and contact is left to the
    // search.
    if (!_Context.IsNearer(now.Distance) || _Context.IsContact(now.Distance)) return {};
    // The margin of four ties leaves room for the search to find this same pair again, or one
    // equally near. A limit of exactly this distance could shut them out.
    _Context.SetLimit(now.Distance + 4 * _Context.GetTie());
    _Context.SetDirection(apart);
    return now;
  }

  // Only for faces and edges: whatever isn't a face is cast to an edge.
  static ZorMathPoint FindMiddle(ZorCell* iCell) {
    if (const auto* const face = dynamic_cast<const ZorFace*>(iCell))
      return face->GetSurface()->EvalPoint(face->GetInsideParam());
    const ZorDistancePointOnCell edge = ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(iCell), 0);
    return edge.Curve->EvalPoint(std::midpoint(edge.Low[0], edge.High[0]));
  }

  // Between unbounded cells many pairs may be equally near: begin with one next to the reference point.
  void CompareInfiniteCells(const ZorMathPoint& iReference) {
    // Fills the site with the foot of the point on the cell. An edge works with any curve, within
    // its limits; a face only if its surface is a plane. Otherwise the result is false and the
    // cell is passed over.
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
    for (const int first : _Context.GetData(0).GetUnboundedCells()) {
      ZorCell* const cell = _Context.GetData(0).GetCell(first);
      // The reference is in the coordinates of the first body; for cells of the second, the
      // inverse placement takes it over into theirs below.
      const ZorMathPoint reference = _Context.GetRoad().BeginsInside ? FindMiddle(cell) : iReference;
      ZorDistancePointOnCell one, other;
      if (!isPlace(cell, reference, one)) continue;
      for (const int second : _Context.GetData(1).GetUnboundedCells())
        if (isPlace(_Context.GetData(1).GetCell(second), _Context.GetBack() * reference, other))
          _Context.Converge(one, other, ZorMathInfinite);
    }
  }

  // Of equally near pairs callers get one with a vertex if there is any, on an edge rather than in a face, and of the second body
  // rather than the first.
  static int RankOf(const ZorDistanceBodyBodyResult& iPair) {
    // Rows are the dimension on the first body, columns that on the second. An edge with a vertex
    // of the second body ranks 1, a vertex of the first with an edge 2. Volumes have no entry, so
    // pairs must be ranked before the volume kernel runs.
    constexpr int Ranks[3][3] = {{0, 2, 4}, {1, 5, 7}, {3, 6, 8}};
    return Ranks[iPair.Sites[0].Cell->GetDimension()][iPair.Sites[1].Cell->GetDimension()];
  }

  void PreferVertices() {
    const ZorDistanceBodyBodyResult best = _Context.GetBest();
    // The search below pairs a vertex with an edge or a face, which gives rank 1 at best, so ranks
    // 0 and 1 can't gain from it.
    if (!best.IsFound() || RankOf(best) < 2) return;
    if (!IsBetweenParallelPlanes()) return;  // then many others are as near
    // These loops try ranks 1, 2, 3 and 4 in turn, so the first pair found has the lowest rank
    // available.
    for (const int dimension : {1, 2})
      for (const int side : {1, 0}) {
        const ZorDistanceBodyBodyResult pair = FindVertexPair(side, dimension, best.Distance);
        if (!pair.IsFound()) continue;
        if (RankOf(pair) > RankOf(best)) return;
        // The distance hasn't become smaller, so without this reset Tell would keep quiet about
        // the new pair.
        if (RankOf(pair) < RankOf(best)) _Told = ZorMathInfinite;
        // The smaller distance is kept, so that the exchange never makes the answer larger.
        return _Context.Keep(std::min(pair.Distance, best.Distance), pair.Sites[0], pair.Sites[1]);
      }
  }

  // The planes of both bodies that end where they are nearest.
  bool IsBetweenParallelPlanes() const {
    const ZorDistanceBodyBodyResult& best = _Context.GetBest();
    // Points from the first body to the second. In contact the points coincide or nearly so, and
    // the direction means nothing, which is why the check below leaves it out then.
    const ZorMathDirection apart(_Context.GetPlacement() * best.Sites[1].Point - best.Sites[0].Point);
    const auto areParallel = [](const ZorMathVector& one, const ZorMathVector& other) {
      // Normals may also be opposite, hence the absolute value. For unit vectors this admits an
      // angle of about 1.4e-6 radians.
      constexpr double Leaning = 1e-12;
      return std::abs(one * other) > 1 - Leaning;
    };
    bool areThere = false;
    VisitPlanesAround(0, [&](const ZorMathVector& first) {
      if (!_Context.HasContact() && !areParallel(first, apart)) return;
      VisitPlanesAround(
          1, [&](const ZorMathVector& second) { areThere = areThere || areParallel(first, _Context.GetPlacement() * second); });
    });
    return areThere;
  }

  // Calls `iVisit(normal)` for plane faces that hold the nearest place of that side.
  template <class Action>
  void VisitPlanesAround(int iSide, const Action& iVisit) const {
    ZorDistanceComputationData& data = _Context.GetData(iSide);
    const ZorBodyTable& table = data.GetBody()->GetTable();
    const ZorCell* const cell = _Context.GetBest().Sites[iSide].Cell;
    const int number = table.IndexOf(cell);
    const auto visitFace = [&](int face) {
      const ZorCanonicalForm& form = data.GetCanonicalForm(face);
      if (form.Type == ZorCanonicalForm::Kind::Plane) iVisit(form.Axis);
    };
    const auto visitEdge = [&](int edge) {
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge)) visitFace(use.Face);
    };
    if (cell->GetDimension() == 2) visitFace(number);
    if (cell->GetDimension() == 1) visitEdge(number);
    if (cell->GetDimension() == 0) std::ranges::for_each(table.EdgesOf(number), visitEdge);
  }

  // The first vertex of that side that lies as far from a cell of the other one.
  ZorDistanceBodyBodyResult FindVertexPair(int iSide, int iDimension, double iDistance) {
    constexpr double SameDistance = 1e-7;  // mm
    ZorDistanceComputationData &cells = _Context.GetData(1 - iSide), &vertices = _Context.GetData(iSide);
    // Takes the vertices into the coordinates of the cells: the placement itself for vertices of
    // the second body, its inverse for those of the first.
    const ZorDistancePlacement placement = iSide == 1 ? _Context.GetPlacement() : ZorDistancePlacement(_Context.GetBack());
    ZorDistanceBound bound;
    // This bound isn't tightened during the visit, since pairs as far apart as the best are
    // sought, not nearer ones. The margin absorbs rounding.
    bound.SetLength(iDistance + SameDistance);
    ZorDistanceBodyBodyResult found;
    // Pairs compare by vertex number, then by cell: (3, 9) comes before (4, 1). Keeping the
    // smallest makes the result independent of the order in which the trees are visited, and it
    // starts with a value that real pairs undercut.
    std::pair<int, int> first(std::numeric_limits<int>::max(), 0);
    const auto compare = [&](int cell, int vertex) {
      const ZorCanonicalForm& form = cells.GetCanonicalForm(cell);
      // The cheap tests come before measuring: a pair that wouldn't come first, or a cell without
      // canonical form, is dropped at once.
      if (std::pair(vertex, cell) >= first || form.Type == ZorCanonicalForm::Kind::Other ||
          cells.GetCell(cell)->GetDimension() != iDimension)
        return;
      ZorVertex* const end = vertices.GetVertices()[static_cast<std::size_t>(vertex)];
      const ZorCanonicalForm endForm(end);
      ZorCanonicalDistanceMinCellCell::PointOnCellData one(cells.GetCell(cell), form), other(end, endForm, &placement);
      ZorDistanceBodyBodyResult pair;
      if (ZorCanonicalDistanceMinCellCell::Measure(one, other, iDistance + SameDistance, pair) !=
          ZorCanonicalDistanceMinCellCell::Answer::Found)
        return;
      found = pair;
      first = {vertex, cell};
    };
    ZorVisitNearPairs(iDimension == 1 ? cells.GetLineTree() : cells.GetFaceTree(), vertices.GetVertexTree(), placement, bound,
                      compare);
    // The cell was measured as the first site and the vertex as the second, so for a vertex of the
    // first body they are swapped into the order of the bodies.
    if (iSide == 0) std::swap(found.Sites[0], found.Sites[1]);
    return found;
  }

  // To what may still be nearest.
  void LimitMeshes() {
    // Each entry takes coordinates of the other body into those of this side, where its region is
    // needed.
    const ZorDistancePlacement placements[2] = {_Context.GetPlacement(), ZorDistancePlacement(_Context.GetBack())};
    for (int side = 0; side < 2; side++) {
      ZorMathBox region;
      const ZorDistanceComputationData& other = _Context.GetData(1 - side);
      for (const ZorDistanceTree* tree : {&other.GetFaceTree(), &other.GetLineTree()}) {
        if (tree->GetNodes().empty()) continue;
        const ZorDistanceTree::Node& all = tree->GetNodes().front();
        const ZorMathPoint centre = placements[side] * all.Centre;
        // A turned box no longer lies along the axes, so its half size is turned into that of an
        // upright box before the corners are added.
        const ZorMathVector half = placements[side].TurnHalf(all.Half);
        region.AddInside(centre - half);
        region.AddInside(centre + half);
      }
      // What lies outside is farther from the other body than the limit. If that body spans 0 to
      // 10 along an axis and the limit is 2, the region spans -2 to 12.
      region.Inflate(_Context.GetLimit());
      _Context.GetData(side).SetRegion(region);
    }
  }

  // Must be declared before _Context, since members are initialised in this order and the
  // context's arguments read it.
  const bool _IsParted;  // by a plane: neither holds the other
  ZorDistanceMinExactContext _Context;
  double _Told = ZorMathInfinite;
};

ZorPairAcross FindPairAcross(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                             const ZorDistancePlacement& iPlacement, double iBound, const ZorDistanceBodyBodyResult& iEarlier) {
  const ZorDistanceOutline *const first = ioFirst.GetOutline(), *const second = ioSecond.GetOutline();
  // Without both outlines nothing is known, and the decision is left to the full search.
  if (!first || !second) return {};
  // Where the nearest points were is about where they are.
  const ZorMathPoint from = iEarlier.IsFound() ? iEarlier.Sites[0].Point : first->GetPoint(0);
  // Both points are in the coordinates of their own body, so the second goes through the placement
  // before the direction is formed.
  const ZorMathPoint to = iEarlier.IsFound() ? iEarlier.Sites[1].Point : second->GetPoint(0);
  return ZorFindPairAcross({*first, first->GetAll()}, {*second, second->GetAll()}, iPlacement, iPlacement * to - from, iBound);
}

}  // namespace

ZorDistanceBodyBodyResult ZorFindNearestPair(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                                             const ZorDistancePlacement& iPlacement, double iBound,
                                             const ZorMathPoint& iReference, const ZorDistanceBodyBodyResult& iEarlier,
                                             const ZorDistanceMinRoad& iRoad) {
  // A pair just as far counts: bodies that meet are found under a bound of 0 too.
  const double bound = iBound + ioFirst.GetBody()->GetFactory()->GetResolution() * 1e-3;
  const ZorPairAcross across =
      iRoad.IsForced() ? ZorPairAcross() : FindPairAcross(ioFirst, ioSecond, iPlacement, bound, iEarlier);
  // Least is a distance that the bodies keep at the least. At or beyond the bound no pair can
  // count, and the cells needn't be prepared.
  if (across.Least >= bound) return {};
  if (across.IsOnly) {
    TellKernel(iRoad, across.Pair);
    return across.Pair;
  }
  // Done only once the outlines have left the question open, and before the driver reads the cells
  // and trees.
  ioFirst.PrepareCells();
  ioSecond.PrepareCells();
  // A pair found by the outlines belongs to the present placement, so it goes before the earlier
  // one as the place to begin.
  return ZorDistanceMinBodyBodyDriver(ioFirst, ioSecond, iPlacement, bound, across, iRoad)
      .Run(iReference, across.Pair.IsFound() ? across.Pair : iEarlier);
}
