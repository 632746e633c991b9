#include "ZorDistanceMinBodyBodyDriver.h"
#include "ZorDistanceTrace.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"

namespace {

// The nearest foot of points on a skin: a place from which the way to the point is square to the skin. Points that come one after
// the other are mostly near each other: that bounds the search.
class FootSearch {
 public:
  // Beside a border or sharp edge, within the margin, a wall farther off doesn't count: a skin that runs alongside would seem to
  // deviate by the height of each step.
  FootSearch(const ZorBody* iSkin, double iMargin)
      : _Skin(iSkin), _Margin(iMargin), _Resolution(iSkin->GetFactory()->GetResolution()) {}

  ZorDistancePointOnCell Find(const ZorMathPoint& iPoint, double& oDistance) {
    ZorBodyPlace nearest = ZorFindNearestOnBody(_Skin, iPoint, _Distance + iPoint.DistanceTo(_Point) + _Resolution);
    _Point = iPoint;
    _Distance = oDistance = nearest.Distance;
    if (!nearest.Cell) return {};
    const ZorDistancePointOnCell site = SiteOf(nearest);
    if (IsFoot(site, iPoint)) return site;
    if (nearest.Distance <= _Margin) return {};
    const std::vector<ZorBodyPlace> feet = ZorFindFeetOnBody(_Skin, iPoint, nullptr);
    if (feet.empty()) return {};
    nearest = *std::ranges::min_element(feet, {}, &ZorBodyPlace::Distance);
    oDistance = nearest.Distance;
    return SiteOf(nearest);
  }

 private:
  static ZorDistancePointOnCell SiteOf(const ZorBodyPlace& iPlace) {
    ZorDistancePointOnCell site = ZorDistancePointOnCell::OnFace(static_cast<ZorFace*>(iPlace.Carrier), iPlace.SurfaceParam);
    site.Point = iPlace.Point;
    return site;
  }
  // Also beside a border by less than the resolution.
  bool IsFoot(const ZorDistancePointOnCell& iSite, const ZorMathPoint& iPoint) const {
    ZorSurEvalLocal local;
    iSite.Surface->Eval(iSite.GetSurParam(), ZorSurEvalCommand::Point | ZorSurEvalCommand::First, local);
    const ZorMathVector apart = iPoint - local.Point;
    const auto isAcross = [&](const ZorMathVector& tangent) { return std::abs(apart * tangent) <= _Resolution * tangent.Norm(); };
    return isAcross(local.U) && isAcross(local.V);
  }

  const ZorBody* _Skin;
  const double _Margin, _Resolution;
  ZorMathPoint _Point;
  double _Distance = ZorMathInfinite;
};

struct Sample {
  double Distance;
  ZorDistancePointOnCell Foot, Site;
};

// Climbs over the face to where the distance no longer grows, with ever shorter steps. Where a border stops it, here or below,
// the way on leads along that border: so the directions turn from one round to the next.
void Climb(FootSearch& ioFeet, const ZorDistancePlacement& iPlacement, double iStep, Sample& ioSample) {
  auto* const face = static_cast<ZorFace*>(ioSample.Site.Cell);
  constexpr double Finest = 1e-5;  // of the first step: along a border the distance is only right to this
  constexpr int Directions = 6, Rounds = 2;
  constexpr double Turn = 2.399963;  // the golden angle: no direction comes twice
  double angle = 0;
  int failures = 0;
  for (double step = iStep; step > Finest * iStep;) {
    ZorSurEvalLocal local;
    ioSample.Site.Surface->Eval(ioSample.Site.GetSurParam(), ZorSurEvalCommand::Point | ZorSurEvalCommand::First, local);
    const double scales[2] = {local.U.Norm(), local.V.Norm()};
    bool hasGrown = false;
    for (int direction = 0; direction < Directions && !hasGrown; direction++) {
      const double towards = angle + direction * 2 * ZorPI / Directions, parts[2] = {std::cos(towards), std::sin(towards)};
      Sample next = ioSample;
      for (int axis = 0; axis < 2; axis++)
        if (scales[axis] > 1e-12)
          next.Site.Param[axis] =
              std::clamp(next.Site.Param[axis] + step * parts[axis] / scales[axis], next.Site.Low[axis], next.Site.High[axis]);
      if (ZorFindPosition(face, next.Site.GetSurParam()).Side > 0) continue;
      next.Site.Point = next.Site.Surface->EvalPoint(next.Site.GetSurParam());
      next.Foot = ioFeet.Find(iPlacement * next.Site.Point, next.Distance);
      hasGrown = next.Foot.Cell && next.Distance > ioSample.Distance;
      if (hasGrown) {
        ioSample = next;
        angle = towards;
      }
    }
    if (hasGrown) {
      failures = 0;
    } else {
      angle += Turn;
      if (++failures % Rounds == 0) step /= 2;
    }
  }
}

}  // namespace

ZorDistanceBodyBodyResult ZorFindDeviation(const ZorBody* iFirst, const ZorBody* iSecond, const ZorDistancePlacement& iPlacement,
                                           std::vector<ZorFace*>& oMissingFaces) {
  const ZorDistanceTimer timer;
  const ZorMathBox box = iSecond->GetBoundingBox();
  const double size = box.IsEmpty() ? 0 : box.GetLow().DistanceTo(box.GetHigh());
  const double step = std::max(size / 25, iSecond->GetFactory()->GetResolution()), sag = step / 10;
  const ZorTemporary<ZorCldPolygon> polygon(iSecond->GetFactory()->CreateCldPolygon(nullptr));
  ZorIPolyMesh* const mesh = polygon->GetMesh();
  ZorTessPolyMeshVertexAttributeLayer layer;
  const ZorTessSettings settings(static_cast<float>(sag), static_cast<float>(step), static_cast<float>(ZorPI / 16));
  if (ZorTessPolyMeshTessellator::Compute(iSecond, settings, 6, mesh, &layer) == 1)
    ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
  ZorTellNonManifold(*polygon);
  oMissingFaces.assign(layer.GetMissingFaces().begin(), layer.GetMissingFaces().end());
  timer.Tell("Tessellate             ");

  FootSearch feet(iFirst, step);
  std::vector<Sample> samples;
  for (int vertex = 1; vertex <= mesh->GetLargestVertex(); vertex++) {
    const ZorTessPolyMeshVertexAttribute* const attribute = mesh->IsVertex(vertex) ? layer.Get(vertex) : nullptr;
    const ZorTessPolyMeshVertexUV* const context = attribute ? attribute->GetUVContext(0) : nullptr;
    if (!context) continue;
    Sample sample;
    sample.Foot = feet.Find(iPlacement * mesh->GetPoint(vertex), sample.Distance);
    if (!sample.Foot.Cell) continue;
    sample.Site = ZorDistancePointOnCell::OnFace(context->GetFace(), context->GetParam());
    sample.Site.Point = mesh->GetPoint(vertex);
    samples.push_back(sample);
  }
  if (samples.empty()) return {};
  // The summit lies next to one of the highest vertices; those beside one that was tried lead to the same.
  constexpr std::size_t Climbs = 6;
  std::stable_sort(samples.begin(), samples.end(),
                   [](const Sample& one, const Sample& other) { return one.Distance > other.Distance; });
  std::vector<ZorMathPoint> starts;
  ZorDistanceBodyBodyResult largest;
  for (Sample& sample : samples) {
    if (starts.size() == Climbs) break;
    const ZorMathPoint start = sample.Site.Point;
    if (std::ranges::any_of(starts, [&](const ZorMathPoint& other) { return start.DistanceTo(other) < 1.5 * step; })) continue;
    starts.push_back(start);
    if (sample.Distance > iFirst->GetFactory()->GetResolution() * 1e-3) Climb(feet, iPlacement, step / 2, sample);
    if (!largest.IsFound() || sample.Distance > largest.Distance) largest = {sample.Distance, {sample.Foot, sample.Site}};
  }
  return largest;
}
