/*
 * Searches a curve or surface for the places that belong to a point: local feet, the nearest
 * place, or places within a tolerance. A creation function checks its pointers, builds the search
 * object and, with skill 0, runs it before handing it to the caller. Run builds a finder when none
 * is kept, asks it for candidates, filters these by the kind of search and stores them in _Feet,
 * which the numbered getters read. Setters change the input alone, so the results stay those of
 * the last Run until the next one.
 */
#include "search/ZorPointSolutions.h"

#include "geometry/ZorFootPoints.h"
#include "system/ZorError.h"

ZorPointOnCurveSearch::ZorPointOnCurveSearch(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint, ZorCurve* iCurve,
                                             ZorPointSearch iSearch, double iTolerance, const ZorMathVector* iDirection)
    : _Factory(iFactory),
      _Point(iPoint),
      _Curve(iCurve),
      _Search(iSearch),
      _Tolerance(iTolerance),
      _Direction(iDirection ? std::optional(*iDirection) : std::nullopt) {}

// The finder is built for one stretch of the curve, so new limits must drop it. A new point or
// start needs no such step, since Run reads both afresh.
void ZorPointOnCurveSearch::SetLimits(const ZorCrvLimits& iLimits) {
  _Limits = iLimits;
  _Finder.reset();
}

int ZorPointOnCurveSearch::Run() {
  _Feet.clear();
  _Intervals.clear();
  if (!_Finder) {
    // Empty limits stand for the curve's own. The finder is kept for later runs, so a series of
    // points against one curve pays for it once.
    const ZorCrvLimits limits = _Limits.IsEmpty() ? _Curve->GetLimits() : _Limits;
    _Finder = std::make_shared<ZorCurveFeet>(_Curve, ZorMathInterval{limits.GetLow().GetValue(), limits.GetHigh().GetValue()},
                                             _Factory->GetResolution(), _Direction ? &*_Direction : nullptr);
  }
  // Returns before the start parameter and the tolerance are looked at: a nearest search stores
  // one place, however far off and whether or not it is a foot.
  if (_Search == ZorPointSearch::Nearest) {
    const ZorCurveMinimum nearest = _Finder->FindNearest(_Point);
    _Feet.push_back({_Curve->CreateParam(nearest.Param), nearest.Distance});
    return 0;
  }

  std::vector<ZorCurveMinimum> minima;
  std::vector<ZorMathInterval> stretches;
  _Finder->FindMinima(_Point, minima, stretches);
  for (const ZorCurveMinimum& minimum : minima) {
    // Along a direction the distance so far is that from the line.
    if (_Direction && minimum.Distance > _Factory->GetResolution()) continue;
    // With a direction the minimum holds the distance from the line, about 0 here, so the distance
    // from the point itself is measured anew. A line along X from the origin that meets the curve
    // at (5, 0, 0) gives 5.
    const double distance = _Direction ? _Finder->EvalPoint(minimum.Param).DistanceTo(_Point) : minimum.Distance;
    // Inclusion goes by distance alone and also takes a minimum that is no foot; a search for feet
    // goes by IsFoot, whatever the distance.
    if (_Search == ZorPointSearch::Inclusion ? distance <= _Tolerance : minimum.IsFoot)
      _Feet.push_back({_Curve->CreateParam(minimum.Param), distance});
  }
  for (const ZorMathInterval& stretch : stretches) {
    const ZorCrvParam low = _Curve->CreateParam(stretch.Low);
    // A search for feet reports the stretch whole, as an interval. Inclusion, the other kind that
    // gets this far, lets the low end stand for it and so gains one solution at most.
    if (_Search == ZorPointSearch::Feet)
      _Intervals.emplace_back(low, _Curve->CreateParam(stretch.High));
    else if (const double distance = _Finder->EvalPoint(stretch.Low).DistanceTo(_Point); distance <= _Tolerance)
      _Feet.push_back({low, distance});
  }
  // Keeps the foot whose parameter differs least from the start: feet at 1, 4 and 9 with a start
  // of 5 have gaps of 4, 1 and 4, so 4 stays. A single foot stays however far it is, and intervals
  // are not touched.
  if (_Start && _Feet.size() > 1) {
    const auto gap = [this](const Foot& foot) { return std::abs(foot.Param.GetValue() - _Start->GetValue()); };
    _Feet = {*std::min_element(_Feet.begin(), _Feet.end(),
                               [&](const Foot& first, const Foot& second) { return gap(first) < gap(second); })};
  }
  return 0;
}

// Solutions count from 1, _Feet from 0. Before the first Run there are no feet, so even number 1
// is out of range.
ZorCrvParam ZorPointOnCurveSearch::GetParam(int iSolution) const {
  if (iSolution < 1 || iSolution > GetNumberOfPoints()) ZorFatalError("solution number out of range");
  return _Feet[static_cast<std::size_t>(iSolution) - 1].Param;
}

// Takes a number out of range, unlike GetParam, so a caller can compare the distance of solution 1
// with a bound without counting first.
double ZorPointOnCurveSearch::GetDistance(int iSolution) const {
  return iSolution < 1 || iSolution > GetNumberOfPoints() ? ZorMathInfinite
                                                          : _Feet[static_cast<std::size_t>(iSolution) - 1].Distance;
}

ZorCrvLimits ZorPointOnCurveSearch::GetInterval(int iInterval) const {
  if (iInterval < 1 || iInterval > GetNumberOfIntervals()) ZorFatalError("interval number out of range");
  return _Intervals[static_cast<std::size_t>(iInterval) - 1];
}

ZorPoint* ZorPointOnCurveSearch::CreatePoint(int iSolution) const { return _Factory->CreatePoint(_Curve, GetParam(iSolution)); }

ZorPointOnSurfaceSearch::ZorPointOnSurfaceSearch(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint, ZorSurface* iSurface,
                                                 ZorPointSearch iSearch, double iTolerance, const ZorMathVector* iDirection)
    : _Factory(iFactory),
      _Point(iPoint),
      _Surface(iSurface),
      _Search(iSearch),
      _Tolerance(iTolerance),
      _Direction(iDirection ? std::optional(*iDirection) : std::nullopt) {}

void ZorPointOnSurfaceSearch::SetLimits(const ZorSurLimits& iLimits) {
  _Limits = iLimits;
  _Finder.reset();
}

// Works as on a curve, except that the direction is no part of the finder but goes into FindHits
// with the point.
int ZorPointOnSurfaceSearch::Run() {
  _Feet.clear();
  if (!_Finder)
    _Finder = std::make_shared<ZorSurfaceFeet>(_Surface, _Limits.IsEmpty() ? _Surface->GetLimits() : _Limits,
                                               _Factory->GetResolution());
  std::vector<ZorSurfaceMinimum> minima;
  // The order of these cases is a ranking: a direction overrules a start, and a start overrules
  // the kind of search. So a nearest search with a start gives the place found from there, which
  // need not be the nearest of the whole surface.
  if (_Direction)
    _Finder->FindHits(_Point, *_Direction, minima);
  else if (_Start)
    minima.push_back(_Finder->FindFrom(_Point, *_Start));
  else if (_Search == ZorPointSearch::Nearest)
    minima.push_back(_Finder->FindNearest(_Point));
  else
    _Finder->FindMinima(_Point, minima);

  // Inclusion is bounded by _Tolerance and ignores _DistanceMax; the other two kinds do the
  // reverse. A nearest search can therefore end with no solution here, which the curve search
  // can't.
  for (const ZorSurfaceMinimum& minimum : minima)
    if ((_Search != ZorPointSearch::Feet || minimum.IsFoot) &&
        minimum.Distance <= (_Search == ZorPointSearch::Inclusion ? _Tolerance : _DistanceMax))
      _Feet.push_back({minimum.Param, minimum.Distance});
  // Feet and inclusion give 0 even when they found something, so their callers must ask
  // GetNumberOfPoints.
  return _Search == ZorPointSearch::Nearest && !_Feet.empty() ? 1 : 0;
}

ZorSurParam ZorPointOnSurfaceSearch::GetParam(int iSolution) const {
  if (iSolution < 1 || iSolution > GetNumberOfPoints()) ZorFatalError("solution number out of range");
  return _Feet[static_cast<std::size_t>(iSolution) - 1].Param;
}

double ZorPointOnSurfaceSearch::GetDistance(int iSolution) const {
  return iSolution < 1 || iSolution > GetNumberOfPoints() ? ZorMathInfinite
                                                          : _Feet[static_cast<std::size_t>(iSolution) - 1].Distance;
}

ZorPoint* ZorPointOnSurfaceSearch::CreatePoint(int iSolution) const {
  return _Factory->CreatePoint(_Surface, GetParam(iSolution));
}

namespace {

// The unique_ptr frees the search if Run throws; after release it belongs to the caller, who ends
// it with Remove. Any skill but 0 returns it without results, so that limits or a start can be set
// before the first Run.
template <class Search, class... Arguments>
Search* Create(int iSkill, Arguments&&... iArguments) {
  auto search = std::make_unique<Search>(std::forward<Arguments>(iArguments)...);
  if (iSkill == 0) search->Run();
  return search.release();
}

}  // namespace

// The configuration is not used. The 0.0 is a tolerance that a search for feet never reads.
ZorProjectionPtCrv* ZorCreateProjection(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, const ZorPoint* iPoint,
                                        ZorCurve* iCurve, const ZorMathVector* iDirection, int iSkill) {
  if (!iFactory || !iPoint || !iCurve) return nullptr;
  return Create<ZorProjectionPtCrv>(iSkill, iFactory, iPoint->GetMathPoint(), iCurve, ZorPointSearch::Feet, 0.0, iDirection);
}

ZorProjectionPtSur* ZorCreateProjection(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, const ZorPoint* iPoint,
                                        ZorSurface* iSurface, const ZorMathVector* iDirection, int iSkill) {
  if (!iFactory || !iPoint || !iSurface) return nullptr;
  return Create<ZorProjectionPtSur>(iSkill, iFactory, iPoint->GetMathPoint(), iSurface, ZorPointSearch::Feet, 0.0, iDirection);
}

ZorDistanceMinPtCrv* ZorCreateDistanceMin(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, const ZorPoint* iPoint,
                                          ZorCurve* iCurve, int iSkill) {
  if (!iFactory || !iPoint || !iCurve) return nullptr;
  return Create<ZorDistanceMinPtCrv>(iSkill, iFactory, iPoint->GetMathPoint(), iCurve, ZorPointSearch::Nearest);
}

ZorDistanceMinPtSur* ZorCreateDistanceMin(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, const ZorPoint* iPoint,
                                          ZorSurface* iSurface, int, int iSkill) {
  if (!iFactory || !iPoint || !iSurface) return nullptr;
  return Create<ZorDistanceMinPtSur>(iSkill, iFactory, iPoint->GetMathPoint(), iSurface, ZorPointSearch::Nearest);
}

// The edge curve goes before the plain curve when both are given; one of them is enough.
ZorInclusionPtCrv* ZorCreateInclusion(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, const ZorMathPoint& iPoint,
                                      ZorEdgeCurve* iEdgeCurve, ZorCurve* iCurve, double iTolerance, int iSkill) {
  ZorCurve* curve = iEdgeCurve ? iEdgeCurve : iCurve;
  if (!iFactory || !curve) return nullptr;
  return Create<ZorInclusionPtCrv>(iSkill, iFactory, iPoint, curve, ZorPointSearch::Inclusion, iTolerance);
}

ZorInclusionPtSur* ZorCreateInclusion(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, const ZorMathPoint& iPoint,
                                      ZorSurface* iSurface, double iTolerance, int, int iSkill) {
  if (!iFactory || !iSurface) return nullptr;
  return Create<ZorInclusionPtSur>(iSkill, iFactory, iPoint, iSurface, ZorPointSearch::Inclusion, iTolerance);
}
