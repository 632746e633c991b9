/*
 * Finds the nearest place, or the feet of a point, on a body or on one cell. The nearest search
 * visits the boxes of the body's cells and tightens its bound with what ZorFindNearestOnCell
 * gives. The search for feet runs through FeetOnBody, which keeps true feet at once and sets those
 * at borders aside until all cells in reach are searched and two of them can be matched across a
 * smooth edge. A place at a border names the edge or vertex there, while its carrier stays the
 * cell that was searched.
 */
#include "search/ZorBodySearch.h"

#include <algorithm>
#include <limits>

#include "topology/ZorBodyTable.h"

namespace {

constexpr double Tie = 1e-9;  // mm: places that are apart by less are equally near

}  // namespace

// The start is asked first, so on a closed edge, or one shorter than the resolution, it wins over
// the end.
ZorCell* ZorFindCellOnEdge(ZorEdge* iEdge, const ZorMathPoint& iPoint) {
  const double resolution = iEdge->GetFactory()->GetResolution();
  for (ZorVertex* vertex : {iEdge->GetStartVertex(), iEdge->GetEndVertex()})
    if (vertex->GetMathPoint().DistanceTo(iPoint) <= resolution) return vertex;
  return iEdge;
}

static ZorBodyPlace PlaceOnFace(ZorFace* iFace, const ZorFaceFoot& iFoot) {
  ZorCell* const cell = iFoot.OnEdge.Edge ? ZorFindCellOnEdge(iFoot.OnEdge.Edge, iFoot.Point) : iFace;
  return {{iFoot.Point, cell, iFoot.OnEdge.Param, iFoot.Param}, iFoot.Distance, iFace};
}

ZorBodyPlace ZorFindNearestOnCell(ZorCell* iCell, const ZorMathPoint& iPoint, double iBound) {
  ZorBodyPlace place;
  if (iCell->GetDimension() == 0) {
    auto* vertex = static_cast<ZorVertex*>(iCell);
    place = {{vertex->GetMathPoint(), vertex, {}, {}}, vertex->GetMathPoint().DistanceTo(iPoint), vertex};
  } else if (iCell->GetDimension() == 1) {
    auto* edge = static_cast<ZorEdge*>(iCell);
    const std::shared_ptr<ZorCurveFeet> feet = ZorFeetOfEdge(edge);
    const ZorCurveMinimum nearest = feet->FindNearest(iPoint);
    const ZorMathPoint point = feet->EvalPoint(nearest.Param);
    place = {
        {point, ZorFindCellOnEdge(edge, point), edge->GetEdgeCurve()->CreateParam(nearest.Param), {}}, nearest.Distance, edge};
  } else {
    auto* face = static_cast<ZorFace*>(iCell);
    const ZorFaceFoot nearest = ZorFaceSearch::Of(face)->FindNearest(iPoint, iBound);
    place = PlaceOnFace(face, nearest);
  }
  // Only the search on a face gets the bound; for edges and vertices it is applied here. An empty
  // place has infinite distance, so callers can compare it like any other.
  return place.Distance <= iBound ? place : ZorBodyPlace();
}

ZorBodyPlace ZorFindNearestOnBody(const ZorBody* iBody, const ZorMathPoint& iPoint, double iBound) {
  // Borders are searched with the cells that they bound.
  const ZorBodyTable::Outside& outside = iBody->GetTable().GetOutside();
  ZorBodyPlace nearest;
  int rank = std::numeric_limits<int>::max();
  outside.Boxes.VisitNear(iPoint, iBound, [&](int place, double) {
    const double bound = std::min(iBound, nearest.Distance + Tie);
    const ZorBodyPlace found = ZorFindNearestOnCell(outside.Cells[static_cast<std::size_t>(place)], iPoint, bound);
    const bool isTie = std::abs(found.Distance - nearest.Distance) <= Tie;
    // Boxes needn't come in the order of the cells, so the bound stays a tie wider than the best
    // and the lower place wins within it: after cell 7 at 5 mm, cell 2 at 5.0000000005 mm replaces
    // it, cell 9 there doesn't.
    if (isTie ? place > rank : found.Distance > nearest.Distance) return bound;
    nearest = found;
    rank = place;
    return std::min(iBound, nearest.Distance + Tie);
  });
  return nearest;
}

namespace {

struct Foot {
  ZorBodyPlace Place;
  bool IsBeside;  // at an end or border beyond which the cell itself has none
};

std::vector<Foot> FindFeetOnFace(ZorFace* iFace, const ZorMathPoint& iPoint, const ZorMathVector* iDirection) {
  std::vector<Foot> feet;
  for (const ZorFaceFoot& foot : ZorFaceSearch::Of(iFace)->FindFeet(iPoint, iDirection))
    feet.push_back({PlaceOnFace(iFace, foot), foot.IsBeside});
  return feet;
}

std::vector<Foot> FindFeetOnEdge(ZorEdge* iEdge, const ZorMathPoint& iPoint, const ZorMathVector* iDirection) {
  const double resolution = iEdge->GetFactory()->GetResolution();
  // ZorFeetOfEdge takes no direction, so a line gets a search of its own over the edge's limits,
  // as does an edge for which it gives none.
  std::shared_ptr<ZorCurveFeet> search = iDirection ? nullptr : ZorFeetOfEdge(iEdge);
  if (!search) {
    const ZorCrvLimits limits = iEdge->GetLimits();
    search = std::make_shared<ZorCurveFeet>(
        iEdge->GetEdgeCurve(), ZorMathInterval{limits.GetLow().GetValue(), limits.GetHigh().GetValue()}, resolution, iDirection);
  }
  std::vector<ZorCurveMinimum> minima;
  std::vector<ZorMathInterval> stretches;
  search->FindMinima(iPoint, minima, stretches);
  std::vector<Foot> feet;
  for (const ZorCurveMinimum& minimum : minima) {
    if (iDirection && (!minimum.IsFoot || minimum.Distance > resolution)) continue;  // the line passes by
    const ZorMathPoint point = search->EvalPoint(minimum.Param);
    const ZorCrvParam param = iEdge->GetEdgeCurve()->CreateParam(minimum.Param);
    // With a direction the minimum's distance is that between line and curve, so the distance from
    // the point is measured anew.
    feet.push_back({{{point, ZorFindCellOnEdge(iEdge, point), param, {}}, point.DistanceTo(iPoint), iEdge}, !minimum.IsFoot});
  }
  return feet;
}

// For faces and edges only: the cast to an edge is unchecked, so a vertex must not come here.
std::vector<Foot> FindFeet(ZorCell* iCell, const ZorMathPoint& iPoint, const ZorMathVector* iDirection) {
  if (auto* face = dynamic_cast<ZorFace*>(iCell)) return FindFeetOnFace(face, iPoint, iDirection);
  return FindFeetOnEdge(static_cast<ZorEdge*>(iCell), iPoint, iDirection);
}

// Collects feet, and those beside a cell until it is known whether the next cell goes on smoothly.
class FeetOnBody {
 public:
  FeetOnBody(const ZorBody* iBody, const ZorMathPoint& iPoint, const ZorMathVector* iDirection, double iMaxDistance)
      : _Table(iBody->GetTable()),
        _Point(iPoint),
        _Direction(iDirection),
        _MaxDistance(iMaxDistance),
        _Resolution(iBody->GetFactory()->GetResolution()),
        _Angle(iBody->GetFactory()->GetResolution(1)) {}

  // Edges with faces are left out, as they are searched as borders of these. Feet set aside are
  // judged last because the cell that continues one may be searched after it. The feet are moved
  // out at the end, so an object serves for one run.
  std::vector<ZorBodyPlace> Run() {
    for (ZorFace* face : _Table.Faces())
      if (IsInReach(face)) Search(face);
    for (std::size_t i = 0; i < _Table.Edges().size(); i++)
      if (_Table.FacesOf(static_cast<int>(i)).empty() && IsInReach(_Table.Edges()[i])) Search(_Table.Edges()[i]);
    // Both sides of a smooth edge set a foot aside; the first is added, and IsKnown then holds the
    // second back. At distance 100 and an angle of 0.001 they may lie 0.2 plus the resolution
    // apart.
    for (const ZorBodyPlace& place : _Beside)
      if (!IsKnown(place.Point, GapAt(place)) && GoesOnSmoothly(place)) {
        _Feet.push_back(place);
        _Feet.back().IsOnSmoothEdge = true;
      }
    return std::move(_Feet);
  }

 private:
  bool IsInReach(const ZorCell* iCell) const {
    const ZorMathBox& box = iCell->GetBoundingBox();
    if (box.DistanceTo(_Point) > _MaxDistance) return false;
    if (!_Direction) return true;
    // The line passes by the ball around the box?
    const ZorMathPoint centre = box.GetLow() + (box.GetHigh() - box.GetLow()) / 2;
    return ZorMathLine(_Point, *_Direction).DistanceTo(centre) <= centre.DistanceTo(box.GetHigh()) + _Resolution;
  }
  // How far apart the feet on both sides of a smooth edge may lie.
  double GapAt(const ZorBodyPlace& iPlace) const { return 2 * iPlace.Distance * _Angle + _Resolution; }
  bool IsKnown(const ZorMathPoint& iPlace, double iTolerance) const {
    return std::any_of(_Feet.begin(), _Feet.end(),
                       [&](const ZorBodyPlace& foot) { return foot.Point.DistanceTo(iPlace) <= iTolerance; });
  }
  void Add(const ZorBodyPlace& iPlace) {
    // A foot on a border shared by two faces can be found from both; the one found first stays.
    if (iPlace.Distance <= _MaxDistance && !IsKnown(iPlace.Point, _Resolution)) _Feet.push_back(iPlace);
  }

  void Search(ZorCell* iCell) {
    for (const Foot& foot : FindFeet(iCell, _Point, _Direction)) {
      if (foot.IsBeside)
        _Beside.push_back(foot.Place);
      else
        Add(foot.Place);
    }
  }

  bool GoesOnSmoothly(const ZorBodyPlace& iPlace) const {
    if (iPlace.Distance > _MaxDistance) return false;
    // Normals or tangents of two cells may point opposite ways though the cells go on smoothly, so
    // an angle near pi counts like one near 0.
    const auto isAlong = [this](const ZorMathVector& iFirst, const ZorMathVector& iSecond) {
      const double angle = iFirst.GetAngleTo(iSecond);
      return std::min(angle, ZorPI - angle) <= _Angle;
    };
    // The same place, seen from another cell: both ends of the way down, from one side each.
    return std::any_of(_Beside.begin(), _Beside.end(), [&](const ZorBodyPlace& other) {
      // Another carrier is required, else a place would match itself.
      if (other.Carrier == iPlace.Carrier || other.Point.DistanceTo(iPlace.Point) > GapAt(iPlace)) return false;
      if (const auto* face = dynamic_cast<const ZorFace*>(iPlace.Carrier)) {
        ZorMathDirection normal, otherNormal;
        return face->GetSurface()->GetNormal(iPlace.SurfaceParam, normal) &&
               static_cast<const ZorFace*>(other.Carrier)->GetSurface()->GetNormal(other.SurfaceParam, otherNormal) &&
               isAlong(normal, otherNormal);
      }
      return isAlong(static_cast<const ZorEdge*>(iPlace.Carrier)->GetTangent(iPlace.CurveParam),
                     static_cast<const ZorEdge*>(other.Carrier)->GetTangent(other.CurveParam));
    });
  }

  const ZorBodyTable& _Table;
  ZorMathPoint _Point;
  const ZorMathVector* _Direction;
  double _MaxDistance, _Resolution, _Angle;
  std::vector<ZorBodyPlace> _Feet, _Beside;
};

}  // namespace

std::vector<ZorBodyPlace> ZorFindFeetOnBody(const ZorBody* iBody, const ZorMathPoint& iPoint, const ZorMathVector* iDirection,
                                            double iMaxDistance) {
  return FeetOnBody(iBody, iPoint, iDirection, iMaxDistance).Run();
}

// Without a body there is no neighbour to ask, so feet beside the cell are left out even where
// another cell might go on smoothly.
std::vector<ZorBodyPlace> ZorFindFeetOnCell(ZorCell* iCell, const ZorMathPoint& iPoint, const ZorMathVector* iDirection) {
  std::vector<ZorBodyPlace> places;
  for (const Foot& foot : FindFeet(iCell, iPoint, iDirection))
    if (!foot.IsBeside) places.push_back(foot.Place);
  return places;
}
