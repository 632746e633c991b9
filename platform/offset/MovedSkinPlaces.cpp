#include <ElCLib.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

#include "offset/MovedSkin.h"

namespace {

constexpr double WallWeight = 0.05;      // walls steer only what the faces leave free
constexpr double MiddleWeight = 0.1;     // of the way that halves the angle between faces that touch
constexpr double TouchingAngle = 0.4;    // up to which it counts
constexpr double FreeFormWeight = 0.05;  // elementary faces meet exactly, free-form ones may miss their corner
constexpr double LastStep = 1e-11;       // mm
constexpr double OnSurface = 1e-8;       // mm
constexpr double Touching = 0.01;        // way of one end, as a share of the other one's
constexpr int RoundsOfPlaces = 60;
constexpr int RoundsToSettle = 24;     // what still goes far by then goes round and round
constexpr double FarStep = 0.01;       // in ways
constexpr double LongestStep = 5;      // in ways
constexpr double FarthestOfTips = 40;  // the same, where a wedge begins from nothing or a round touches a plane

gp_XYZ Shorten(const gp_XYZ& iStep, double iLongest) {
  const double length = iStep.Modulus();
  return length > iLongest ? iStep * (iLongest / length) : iStep;
}

}  // namespace

// Beyond the ends of a free-form curve straight on.
MovedSkin::GuidePoint MovedSkin::OnGuide(const MovedEdge& iEdge, double iParam) const {
  const double inside = iEdge.IsElementary ? iParam : std::clamp(iParam, iEdge.First, iEdge.Last);
  gp_Pnt point;
  gp_Vec tangent;
  iEdge.Curve->D1(inside, point, tangent);
  return {point.XYZ() + tangent.XYZ() * (iParam - inside), tangent.XYZ()};
}

double MovedSkin::FindOnGuide(const MovedEdge& iEdge, const gp_XYZ& iPoint, double iStart) const {
  if (iEdge.IsElementary) {
    const GeomAdaptor_Curve guide(iEdge.Curve);
    if (guide.GetType() == GeomAbs_Line) return ElCLib::Parameter(guide.Line(), gp_Pnt(iPoint));
    if (guide.GetType() == GeomAbs_Circle) {
      const double param = ElCLib::Parameter(guide.Circle(), gp_Pnt(iPoint));
      return param + 2 * M_PI * std::round((iStart - param) / (2 * M_PI));
    }
  }
  double param = iStart;
  const double longest = (iEdge.Last - iEdge.First) / 2;
  for (int round = 0; round < 30; round++) {
    const GuidePoint on = OnGuide(iEdge, param);
    const gp_XYZ gap = iPoint - on.Point;
    const double speed = on.Tangent.SquareModulus();
    if (speed < 1e-30) break;
    // Near the centre of a bend the curvature decides.
    const bool isInside = param > iEdge.First && param < iEdge.Last;
    const double bent = isInside ? speed - gap * iEdge.Curve->DN(param, 2).XYZ() : speed;
    const double step = std::clamp(gap * on.Tangent / (bent > 1e-3 * speed ? bent : speed), -longest, longest);
    param += step;
    if (std::abs(step) * std::sqrt(speed) < 1e-12) break;
  }
  return param;
}

// Wherever on it that is: a long guide may wind round, and come near again elsewhere.
double MovedSkin::FindOnGuide(const MovedEdge& iEdge, const gp_XYZ& iPoint) const {
  constexpr int pieces = 16;
  const double middle = (iEdge.First + iEdge.Last) / 2;
  if (iEdge.IsElementary && GeomAdaptor_Curve(iEdge.Curve).GetType() <= GeomAbs_Circle) return FindOnGuide(iEdge, iPoint, middle);
  double nearest = middle, least = std::numeric_limits<double>::infinity();
  for (int i = 0; i <= pieces; i++) {
    const double param = std::lerp(iEdge.First, iEdge.Last, static_cast<double>(i) / pieces);
    const double distance = (iEdge.Curve->Value(param).XYZ() - iPoint).SquareModulus();
    if (distance >= least) continue;
    least = distance;
    nearest = param;
  }
  return FindOnGuide(iEdge, iPoint, nearest);
}

// A vanishing face counts as the plane at its home.
StepWish MovedSkin::WishOfFace(int iFace, const gp_XYZ& iPoint, gp_XY& ioPlace, const gp_XY& iHome) const {
  const MovedFace& face = Faces[iFace];
  const MovedSheet::Foot foot = face.IsVanishing ? MovedSheet::Foot{face.Sheet.Value(iHome), face.Sheet.Normal(iHome)}
                                                 : face.Sheet.FindFoot(iPoint, ioPlace);
  return {foot.Normal, face.Sheet.Move - foot.Normal * (iPoint - foot.Point), 1};
}

// Smooth edges and free borders hold their corners by a wall along their faces' normals, which stands off by the growth. That one
// counts along the surface, so the wall stands nearer on a curved one.
StepWish MovedSkin::WishOfWall(const MovedEdge& iEdge, double iParam, const gp_XYZ& iPoint) const {
  const GuidePoint on = OnGuide(iEdge, iParam);
  const MovedSide& side = iEdge.Sides[0];
  const MovedSheet& sheet = Faces[side.Face].Sheet;
  const double ratio = (iParam - iEdge.First) / (iEdge.Last - iEdge.First);
  // Round faces look another way where an arc goes on beyond its end.
  const bool goesOn = (ratio < 0 || ratio > 1) && iEdge.IsElementary && sheet.IsElementary();
  const gp_XY place = goesOn ? sheet.FindPlace(on.Point) : side.At(std::clamp(ratio, 0., 1.));
  const gp_XYZ across = iEdge.Across.SquareModulus() > 0 ? iEdge.Across : sheet.Normal(place) ^ on.Tangent.Normalized();
  double distance = iEdge.Growth;
  if (distance != 0) {
    const double curvature = std::abs(sheet.Curvature(place, across));
    if (const double angle = curvature * std::abs(distance); angle > 1e-9)
      distance = std::copysign(std::sin(std::min(angle, 1.5)) / curvature, distance);
  }
  return {across, distance - across * (iPoint - on.Point), WallWeight};
}

// Two faces that all but touch each other tell only roughly where they cross: a gap between them as they came shifts that place
// by many times as much. There an edge stays in the plane that halves their angle, the more the smaller that is.
StepWish MovedSkin::WishOfMiddle(const MovedEdge& iEdge, double iRatio, const GuidePoint& iOn, const gp_XYZ& iPoint) const {
  const auto normalOn = [&](const MovedSide& iSide) { return Faces[iSide.Face].Sheet.Normal(iSide.At(iRatio)); };
  const gp_XYZ first = normalOn(iEdge.Sides[0]), second = normalOn(iEdge.Sides[1]);
  const gp_XYZ across = ((first + second) ^ iOn.Tangent).Normalized();
  const double open = (first - second).Modulus() / TouchingAngle;
  return {across, across * (iOn.Point - iPoint), open < 1 ? MiddleWeight * (1 - open * open) : 0};
}

// The moved edge's point in the plane across the guide.
MovedSkin::Station MovedSkin::FindStation(const MovedEdge& iEdge, double iParam, const Station* iStart) const {
  const GuidePoint on = OnGuide(iEdge, iParam);
  const gp_XYZ tangent = on.Tangent.Normalized();
  const double ratio = std::clamp((iParam - iEdge.First) / (iEdge.Last - iEdge.First), 0., 1.);
  Station station{iStart ? iStart->Point : on.Point, {}};
  if (!iStart && _Moves.Surface && !iEdge.IsStraight && !iEdge.IsGuided) {
    const gp_XYZ ways[2] = {Vertices[iEdge.Ends[0]].Now - Vertices[iEdge.Ends[0]].Old,
                            Vertices[iEdge.Ends[1]].Now - Vertices[iEdge.Ends[1]].Old};
    // From a round face that it touches at one end, the new surface moves away the quicker the nearer it is. Real data don't
    // touch exactly.
    const double lengths[2] = {ways[0].Modulus(), ways[1].Modulus()};
    if (lengths[0] < std::max(LastStep, Touching * lengths[1]))
      station.Point += ways[1] * std::sqrt(ratio);
    else if (lengths[1] < std::max(LastStep, Touching * lengths[0]))
      station.Point += ways[0] * std::sqrt(1 - ratio);
    else
      station.Point += ways[0] * (1 - ratio) + ways[1] * ratio;
  }
  if (!iStart && !_Moves.Surface && IsTip(iEdge, ratio))
    station.Point += (Vertices[iEdge.Ends[0]].Now - Vertices[iEdge.Ends[0]].Old) * (1 - ratio) +
                     (Vertices[iEdge.Ends[1]].Now - Vertices[iEdge.Ends[1]].Old) * ratio;
  gp_XY homes[2];
  for (const int i : {0, 1})
    if (iEdge.Sides[i].Face >= 0) {
      homes[i] = iEdge.Sides[i].At(ratio);
      station.Places[i] = iStart ? iStart->Places[i] : homes[i];
    }
  if (iEdge.IsHeld) {
    station.Point = on.Point;
    for (const int i : {0, 1}) Faces[iEdge.Sides[i].Face].Sheet.FindFoot(on.Point, station.Places[i]);
    return station;
  }
  std::vector<StepWish> wishes;
  for (int round = 0; round < RoundsOfPlaces; round++) {
    wishes = {{tangent, tangent * (on.Point - station.Point), 1}};
    for (const int i : {0, 1})
      if (iEdge.Sides[i].Face >= 0) wishes.push_back(WishOfFace(iEdge.Sides[i].Face, station.Point, station.Places[i], homes[i]));
    if (iEdge.IsSmooth || iEdge.Sides[1].Face < 0) wishes.push_back(WishOfWall(iEdge, iParam, station.Point));
    if (iEdge.IsSteadied) wishes.push_back(WishOfMiddle(iEdge, ratio, on, station.Point));
    const gp_XYZ step = LeastStep(wishes);
    station.Point += Shorten(step, LongestStep * _Reach);
    if (step.Modulus() < LastStep) break;
  }
  return station;
}

std::span<const int> MovedSkin::EdgesAt(int iVertex) const {
  if (_Star.empty()) {
    const auto visitEnds = [this](const auto& iVisit) {
      for (int number = 0; number < std::ssize(Edges); number++) {
        const MovedEdge& edge = Edges[number];
        if (edge.IsDead) continue;
        iVisit(edge.Ends[0], number);
        if (edge.Ends[1] != edge.Ends[0]) iVisit(edge.Ends[1], number);
      }
    };
    _StarEnds.assign(Vertices.size() + 1, 0);
    visitEnds([this](int iEnd, int) { _StarEnds[iEnd + 1]++; });
    std::partial_sum(_StarEnds.begin(), _StarEnds.end(), _StarEnds.begin());
    _Star.resize(_StarEnds.back());
    visitEnds([this](int iEnd, int iEdge) { _Star[_StarEnds[iEnd]++] = iEdge; });
  }
  const int first = iVertex > 0 ? _StarEnds[iVertex - 1] : 0;
  return std::span(_Star).subspan(first, _StarEnds[iVertex] - first);
}

std::set<int> MovedSkin::FacesAt(int iVertex) const {
  std::set<int> faces;
  for (const int edge : EdgesAt(iVertex))
    for (const MovedSide& side : Edges[edge].Sides)
      if (side.Face >= 0) faces.insert(side.Face);
  return faces;
}

// The apex of a cone has no normal of its own: it slides along the axis.
bool MovedSkin::MoveApex(int iVertex) {
  for (const int edge : EdgesAt(iVertex)) {
    if (!Edges[edge].IsPole) continue;
    const MovedSheet& sheet = Faces[Edges[edge].Sides[0].Face].Sheet;
    if (sheet.Type() != GeomAbs_Cone) continue;
    PutOnTip(iVertex, Edges[edge].Sides[0].Face);
    return true;
  }
  return false;
}

// Where a wedge begins from nothing, as between a plane and a cylinder that touch. Its tip goes back by much more than its sides
// move.
bool MovedSkin::IsTip(const MovedEdge& iEdge, double iRatio) const {
  constexpr double backToBack = -0.999;
  if (iEdge.IsPole || iEdge.IsFree() || iEdge.Sides[0].Curve.IsNull() || iEdge.Sides[1].Curve.IsNull()) return false;
  const auto normalOn = [&](const MovedSide& iSide) { return Faces[iSide.Face].Sheet.Normal(iSide.At(iRatio)); };
  return normalOn(iEdge.Sides[0]) * normalOn(iEdge.Sides[1]) < backToBack;
}

// Whether all faces of a corner are upright on one plane, as where a round touches the plane beside it. However little that round
// moves, its common point with the others goes far.
bool MovedSkin::AreUprightOnPlane(int iVertex) const {
  constexpr double upright = 1e-3;
  std::vector<gp_XYZ> normals;
  for (const auto& [face, place] : Vertices[iVertex].Places) normals.push_back(Faces[face].Sheet.Normal(place));
  for (std::size_t first = 0; first < normals.size(); first++)
    for (std::size_t second = first + 1; second < normals.size(); second++)
      for (std::size_t third = second + 1; third < normals.size(); third++)
        if (std::abs((normals[first] ^ normals[second]) * normals[third]) > upright) return false;
  return normals.size() > 2;
}

// Where faces touch each other at the old corner the way out of it can't be seen from there, so that the search begins again a
// step along each edge.
void MovedSkin::Solve(int iVertex) {
  MovedVertex& vertex = Vertices[iVertex];
  vertex.Turn++;
  vertex.IsStale = false;
  if (!IsGrownAt(iVertex) || MoveApex(iVertex) || MoveTip(iVertex)) return;
  if (_Moves.Surface) vertex.Now = FindWayOut(iVertex);
  const gp_XYZ start = vertex.Now;
  Refine(iVertex);
  if (!Misses(iVertex)) return;
  const bool isTip = std::ranges::any_of(EdgesAt(iVertex),
                                         [&](int iEdge) { return IsTip(Edges[iEdge], Edges[iEdge].Ends[0] == iVertex ? 0 : 1); });
  const double highest = HighestMissOn(FacesAt(iVertex)),
               farthest = (isTip || AreUprightOnPlane(iVertex) ? FarthestOfTips : LongestStep) * _Reach;
  gp_XYZ best = vertex.Now;
  double miss = vertex.Miss;
  for (const int edge : EdgesAt(iVertex)) {
    if (Edges[edge].IsPole || miss <= highest) continue;
    vertex.Now = start + FindRay(edge, iVertex) * _Reach;
    Refine(iVertex);
    if (vertex.Miss >= miss || (vertex.Now - start).Modulus() > farthest) continue;
    best = vertex.Now;
    miss = vertex.Miss;
  }
  vertex.Now = best;
  vertex.Miss = miss;
}

// Where an edge between faces that stay leads to the new surface of another one. On round faces there is a second such place
// beyond the border.
gp_XYZ MovedSkin::FindWayOut(int iVertex) const {
  constexpr int steps = 32;
  constexpr double beside = 1e-4, steep = 0.2;
  const MovedVertex& vertex = Vertices[iVertex];
  const auto isReplaced = [&](const MovedSide& iSide) { return iSide.Face >= 0 && Faces[iSide.Face].IsReplaced; };
  for (const int face : FacesAt(iVertex)) {
    if (!Faces[face].IsReplaced) continue;
    const auto home = vertex.Places.find(face);
    const auto distanceAt = [&](const gp_XYZ& iPoint) {
      gp_XY place = home == vertex.Places.end() ? Faces[face].Sheet.Middle : home->second;
      const MovedSheet::Foot foot = Faces[face].Sheet.FindFoot(iPoint, place);
      return foot.Normal * (iPoint - foot.Point);
    };
    const double start = distanceAt(vertex.Old);
    if (std::abs(start) < LastStep) continue;
    for (const int number : EdgesAt(iVertex)) {
      const MovedEdge& edge = Edges[number];
      if (edge.IsPole || edge.Curve.IsNull() || std::ranges::any_of(edge.Sides, isReplaced)) continue;
      const bool isStart = edge.Ends[0] == iVertex;
      const double from = isStart ? edge.First : edge.Last, way = isStart ? edge.Last - edge.First : edge.First - edge.Last;
      const auto pointAt = [&](double iShare) { return OnGuide(edge, from + iShare * way).Point; };
      // One that lies on the new surface begins there: farther on only noise would tell where they cross.
      if (std::abs(distanceAt(pointAt(0))) < OnSurface) return pointAt(0);
      const double length = std::max(std::abs(way) * OnGuide(edge, from).Tangent.Modulus(), LastStep);
      // Where it leads steeply away from the new surface, that lies behind the corner. What it meets ahead is another place.
      if ((distanceAt(pointAt(beside)) - start) * (start > 0 ? 1 : -1) > steep * beside * length) continue;
      // An edge that is shorter than the way will vanish.
      const double farthest = 1 + LongestStep * _Reach / length, stride = std::max(1., farthest - 1) / steps;
      double nearest = std::abs(start), place = 0, high = 0;
      for (int step = 1; high < farthest; step++) {
        double low = std::exchange(high, step <= steps ? double(step) / steps : high + stride);
        const double here = distanceAt(pointAt(high));
        if (std::abs(here) < nearest && step <= steps) {
          nearest = std::abs(here);
          place = high;
        }
        if (here * start > 0) continue;
        for (int halving = 0; halving < 40; halving++)
          (distanceAt(pointAt((low + high) / 2)) * start > 0 ? low : high) = (low + high) / 2;
        return pointAt((low + high) / 2);
      }
      // They may just touch.
      for (double width = 0.5 / steps; width > 1e-9; width /= 2)
        for (const double next : {place - width, place + width})
          if (const double here = std::abs(distanceAt(pointAt(next))); next > 0 && here < nearest) {
            nearest = here;
            place = next;
          }
      if (nearest < HighestMiss()) return pointAt(place);
    }
    if (FacesAt(iVertex).size() != 2) continue;
    const MovedEdge& edge = Edges[EdgesAt(iVertex)[0]];
    if (const auto place = FindWayAcross(edge, edge.Ends[0] == iVertex ? 0 : 1, distanceAt)) return *place;
  }
  return vertex.Now;
}

gp_XYZ MovedSkin::FindWayInto(int iEdge, int iSide, double iRatio) const {
  const MovedEdge& edge = Edges[iEdge];
  const MovedSide& side = edge.Sides[iSide];
  const MovedFace& face = Faces[side.Face];
  bool isForward = true;
  for (const auto& loop : face.Loops)
    for (const MovedUse& use : loop)
      if (use.Edge == iEdge) isForward = use.IsForward;
  const gp_XYZ tangent = OnGuide(edge, edge.First + iRatio * (edge.Last - edge.First)).Tangent.Normalized();
  return (face.Sheet.Normal(side.At(iRatio)) ^ tangent) * (isForward == (face.Sheet.Side > 0) ? 1 : -1);
}

bool MovedSkin::IsRidge(int iEdge, double iTowards) const {
  constexpr double backToBack = 1e-4;  // sine: which of them lies above the other one shows only a little farther on
  const MovedEdge& edge = Edges[iEdge];
  const MovedSheet &first = Faces[edge.Sides[0].Face].Sheet, &second = Faces[edge.Sides[1].Face].Sheet;
  gp_XY places[2] = {edge.Sides[0].At(0.5), edge.Sides[1].At(0.5)};
  const gp_XYZ into = FindWayInto(iEdge, 1, 0.5);
  double rise = into * first.Normal(places[0]);
  if (std::abs(rise) < backToBack) {
    const gp_XYZ beside = second.FindFoot(second.Value(places[1]) + into * std::abs(first.Move), places[1]).Point;
    const MovedSheet::Foot below = first.FindFoot(beside, places[0]);
    rise = below.Normal * (beside - below.Point);
  }
  return iTowards * rise <= 0;
}

// Beside a face that stays the new surface of its neighbour may cut it: the place on the way from their edge into that face.
std::optional<gp_XYZ> MovedSkin::FindWayAcross(const MovedEdge& iEdge, double iRatio,
                                               const std::function<double(const gp_XYZ&)>& iDistance) const {
  constexpr int steps = 40;
  constexpr double growth = 1.15;
  if (iEdge.IsPole || iEdge.Sides[0].Face < 0) return {};
  const MovedSide& side = iEdge.Sides[Faces[iEdge.Sides[0].Face].IsReplaced ? 1 : 0];
  if (side.Face < 0 || Faces[side.Face].IsReplaced) return {};
  const MovedFace& face = Faces[side.Face];
  gp_XY place = side.At(iRatio);
  gp_XYZ point = face.Sheet.Value(place);
  const gp_XYZ across = FindWayInto(static_cast<int>(&iEdge - Edges.data()), static_cast<int>(&side - iEdge.Sides), iRatio);
  const double start = iDistance(point);
  double step = 0.02 * _Reach;
  gp_XYZ way = across;
  for (int k = 0; k < steps; k++, step *= growth) {
    const gp_XYZ next = face.Sheet.FindFoot(point + way * step, place).Point;
    const gp_XYZ gone = next - point;
    if (gone.Modulus() < 0.1 * step) return {};  // at the end of the surface
    if (const double here = iDistance(next); here * start <= 0) {
      const double before = std::abs(iDistance(point));
      return point + gone * (before / (before + std::abs(here) + 1e-30));
    }
    way = gone.Normalized();
    point = next;
  }
  return {};
}

// Of an offset: both faces stay in one plane.
bool MovedSkin::LiesWithinPlane(const MovedEdge& iEdge) const {
  if (_Moves.Surface || !iEdge.IsSmooth || iEdge.IsPole || iEdge.IsFree()) return false;
  const MovedSheet &first = Faces[iEdge.Sides[0].Face].Sheet, &second = Faces[iEdge.Sides[1].Face].Sheet;
  return first.Type() == GeomAbs_Plane && second.Type() == GeomAbs_Plane && first.Move == second.Move;
}

void MovedSkin::Refine(int iVertex) {
  MovedVertex& vertex = Vertices[iVertex];
  const std::set<int> faces = FacesAt(iVertex);
  struct Wall {
    const MovedEdge* Edge;
    double Param;
  };
  std::vector<Wall> walls, held;
  std::set<int> rough;  // faces beside these, which don't tell where the corner lies
  const auto liesWithin = [this](int iEdge) { return LiesWithinSurface(Edges[iEdge]) || LiesWithinPlane(Edges[iEdge]); };
  const bool isHeld = std::ssize(faces) - std::ranges::count_if(EdgesAt(iVertex), liesWithin) > 2;  // by other faces
  const auto isElementary = [this](int iFace) { return Faces[iFace].Sheet.IsElementary(); };
  for (const int number : EdgesAt(iVertex))
    if (const MovedEdge& edge = Edges[number]; (edge.IsSmooth && !(isHeld && liesWithin(number))) || edge.IsFree())
      walls.push_back({&edge, edge.Ends[0] == iVertex ? edge.First : edge.Last});
    else if (edge.IsHeld) {
      held.push_back({&edge, edge.Ends[0] == iVertex ? edge.First : edge.Last});
      rough.insert(edge.Sides[FindRoughSide(edge)].Face);
    }
  std::map<int, gp_XY> places = vertex.Places;
  const bool meetsExactly = _Moves.Surface && std::ranges::count_if(faces, isElementary) > 2;
  std::vector<StepWish> wishes;
  for (int round = 0; round < RoundsOfPlaces; round++) {
    wishes.clear();
    vertex.Miss = 0;
    for (const int face : faces) {
      wishes.push_back(WishOfFace(face, vertex.Now, places[face], vertex.Places[face]));
      if (meetsExactly && !isElementary(face)) wishes.back().Weight = FreeFormWeight;
      if (!Faces[face].IsVanishing) vertex.Miss = std::max(vertex.Miss, std::abs(wishes.back().Rest));
      if (rough.contains(face)) wishes.pop_back();
    }
    for (Wall& line : held) {
      line.Param = FindOnGuide(*line.Edge, vertex.Now, line.Param);
      const GuidePoint on = OnGuide(*line.Edge, line.Param);
      const MovedSide& side = line.Edge->Sides[rough.contains(line.Edge->Sides[0].Face) ? 1 : 0];
      const gp_XYZ across = (Faces[side.Face].Sheet.Normal(places[side.Face]) ^ on.Tangent).Normalized();
      wishes.push_back({across, across * (on.Point - vertex.Now), 1});
    }
    for (Wall& wall : walls) {
      wall.Param = FindOnGuide(*wall.Edge, vertex.Now, wall.Param);
      wishes.push_back(WishOfWall(*wall.Edge, wall.Param, vertex.Now));
    }
    const gp_XYZ step = LeastStep(wishes);
    vertex.Now += Shorten(step, LongestStep * _Reach);
    if (step.Modulus() < LastStep || (round == RoundsToSettle && step.Modulus() > FarStep * _Reach)) break;
  }
}
