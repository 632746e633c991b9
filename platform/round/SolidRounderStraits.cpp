#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

#include "fill/RingFill.h"
#include "round/SolidRounderRun.h"

// Two edges of a slot that narrows lie too near for the ball at one end. Both strips end where it touches both walls and the
// floor at once. From there on a ball that grows smaller goes on in touch with all three: a full round. Its surface would cross
// those of the strips by a small angle, so that it begins a little farther out, behind a smooth transition.

void SolidRounderRun::FindStraits() {
  _Plan.Straits.clear();
  struct End {
    int Chain;
    StripTip Of;
    gp_Vec Point;
  };
  std::vector<End> ends;
  for (const auto& [vertex, endings] : _Plan.Endings)
    for (const ChainEnd& ending : endings) {
      const StripChain& chain = _Plan.Chains[ending.Chain];
      const auto isAlike = [&](int iEdge) { return _Plan.Signs[iEdge] == chain.Of.Sign; };
      if (std::ranges::count_if(_Solid.EdgesAt(vertex), isAlike) != 1 || IsToStop(vertex, ending.Edge) || chain.Way.IsFlat ||
          FindVarying(chain))
        continue;
      const bool isFirst = chain.Tips[0].Vertex == vertex && chain.Tips[0].Edge == ending.Edge;
      ends.push_back({ending.Chain, chain.Tips[isFirst ? 0 : 1], _Solid.PointOf(vertex)});
    }
  for (auto one = ends.begin(); one != ends.end(); ++one)
    for (auto other = one + 1; other != ends.end(); ++other) {
      const StripChain &first = _Plan.Chains[one->Chain], &second = _Plan.Chains[other->Chain];
      if ((one->Point - other->Point).Magnitude() > 2 * first.Radius || &first == &second || first.Of.Sign != second.Of.Sign ||
          first.Radius != second.Radius)
        continue;
      Strait strait{{one->Of.Vertex, other->Of.Vertex}, {one->Chain, other->Chain}, -1, {}, {}};
      for (const int border : _Solid.Net().BordersOf(one->Of.Edge))
        for (const int beside : _Solid.Net().BordersOf(other->Of.Edge)) {
          if (_Solid.Net().GetBorder(border).Face != _Solid.Net().GetBorder(beside).Face) continue;
          strait.On[2].Face = _Solid.Net().GetBorder(border).Face;
          strait.On[0].Face = _Solid.Net().GetBorder(_Solid.Net().GetBorder(border).Mate).Face;
          strait.On[1].Face = _Solid.Net().GetBorder(_Solid.Net().GetBorder(beside).Mate).Face;
        }
      if (strait.On[2].Face < 0 || strait.On[0].Face == strait.On[1].Face) continue;
      const std::vector<int> caps[2] = {_Solid.FindCaps(one->Of.Vertex, one->Of.Edge),
                                        _Solid.FindCaps(other->Of.Vertex, other->Of.Edge)};
      const auto common = std::ranges::find_first_of(caps[0], caps[1]);
      if (common == caps[0].end()) continue;
      strait.Cap = *common;
      if (FillStrait(strait)) _Plan.Straits.push_back(strait);
    }
}

// The ball that fits in, and has no room farther out.
bool SolidRounderRun::FillStrait(Strait& ioStrait) const {
  const StripChain& chain = _Plan.Chains[ioStrait.Chains[0]];
  const double size = chain.Of.Sign * chain.Radius;
  const gp_Vec end = (_Solid.PointOf(ioStrait.Vertices[0]) + _Solid.PointOf(ioStrait.Vertices[1])) / 2;
  const SurfacePoint floor =
      _Solid.Net().Evaluate(ioStrait.On[2].Face, _Solid.PlaceOfVertex(ioStrait.Vertices[0], ioStrait.On[2].Face));
  for (BallContact& contact : ioStrait.On) contact.Params = _Solid.Net().FindFoot(contact.Face, end + floor.Normal * size);
  if (!TouchThreeFaces(_Solid.Net(), size, ioStrait.On, ioStrait.Centre)) return false;
  for (const BallContact& contact : ioStrait.On)
    if (!_Solid.Net().IsInside(contact.Face, contact.Params, 1e-3 * chain.Radius)) return false;
  BallStation ball;
  std::ranges::copy(ioStrait.On, ball.On);
  ball.Radius = chain.Radius;
  BallRoller(_Solid.Net(), chain.Radius, chain.Of.Sign, 3).Complete(ball);
  constexpr double leastGrowth = 0.01;  // else all end on one section
  return ball.IsGood() && ball.Growth * std::copysign(1.0, (end - ball.Centre) * ball.Along) < -leastGrowth;
}

Strait* SolidRounderRun::FindStrait(int iChain, int iVertex) {
  const auto found = std::ranges::find_if(_Plan.Straits, [&](const Strait& iStrait) {
    return (iStrait.Vertices[0] == iVertex && iStrait.Chains[0] == iChain) ||
           (iStrait.Vertices[1] == iVertex && iStrait.Chains[1] == iChain);
  });
  return found == _Plan.Straits.end() ? nullptr : &*found;
}

bool SolidRounderRun::EndAtStrait(Strait& ioStrait) {
  gp_Vec points[3];
  for (int i = 0; i < 3; ++i) {
    points[i] = _Solid.Net().Evaluate(ioStrait.On[i].Face, ioStrait.On[i].Params).Point;
    BRep_Builder().MakeVertex(ioStrait.Corners[i], gp_Pnt(points[i].XYZ()), 1e-7);
  }
  for (const int which : {0, 1}) {
    StripChain& chain = _Plan.Chains[ioStrait.Chains[which]];
    const int end = chain.Tips[0].Vertex == ioStrait.Vertices[which] ? 0 : 1;
    std::optional<StripPlace> place = PlaceOf(chain, ioStrait.Centre);
    bool isMade = place.has_value();
    if (isMade) {
      BallStation& station = place->Station;
      const int wall = (station.Point[0] - points[which]).Magnitude() < (station.Point[1] - points[which]).Magnitude() ? 0 : 1;
      station.On[wall] = ioStrait.On[which];
      station.On[1 - wall] = ioStrait.On[2];
      BallRoller(_Solid.Net(), chain.Radius, chain.Of.Sign).Complete(station);
      chain.Tips[end].End.Corners[wall] = ioStrait.Corners[which];
      chain.Tips[end].End.Corners[1 - wall] = ioStrait.Corners[2];
      isMade = station.IsGood() && EndWay(chain, end, *place);
    }
    if (isMade) continue;
    chain.IsRefused = chain.Tips[end].IsBad = true;
    return false;
  }
  return true;
}

// The same face with the ring's own edges as its border.
static TopoDS_Face MakeFilling(const std::vector<RingSide>& iSides, double iRadius) {
  const RingFill fill = FillRing(iSides, {1e-5 * iRadius, 1e-3});
  constexpr double mostGap = 1e-3, mostAngle = 0.01;
  if (fill.Face.IsNull() || fill.Gap > mostGap * iRadius || fill.Angle > mostAngle) return {};
  BRep_Builder make;
  const TopoDS_Face old = TopoDS::Face(fill.Face.Oriented(TopAbs_FORWARD));
  TopoDS_Face face;
  make.MakeFace(face, BRep_Tool::Surface(old), BRep_Tool::Tolerance(old));
  TopoDS_Wire wire;
  make.MakeWire(wire);
  for (TopExp_Explorer edge(old, TopAbs_EDGE); edge.More(); edge.Next()) {
    const auto border =
        std::ranges::find_if(fill.Borders, [&](const TopoDS_Edge& iEdge) { return iEdge.IsSame(edge.Current()); });
    if (border == fill.Borders.end()) return {};
    const TopoDS_Edge& side = iSides[std::size_t(border - fill.Borders.begin())].Edge;
    double from, to;
    make.UpdateEdge(side, BRep_Tool::CurveOnSurface(*border, old, from, to), face, BRep_Tool::Tolerance(*border));
    for (TopoDS_Iterator end(side); end.More(); end.Next())
      make.UpdateVertex(TopoDS::Vertex(end.Value()), BRep_Tool::Tolerance(*border));
    make.Add(wire, side.Oriented(edge.Current().Orientation()));
  }
  wire.Closed(true);
  make.Add(face, wire);
  return TopoDS::Face(face.Oriented(fill.Face.Orientation()));
}

// The full round, and the transition to it from both strips.
bool SolidRounderRun::MakeStrait(const Strait& iStrait, StripCluster& ioCluster) const {
  const StripChain& chain = _Plan.Chains[iStrait.Chains[0]];
  const double radius = chain.Radius;
  BallRoller roller(_Solid.Net(), radius, chain.Of.Sign, 3);
  BallStation ball;
  std::ranges::copy(iStrait.On, ball.On);
  ball.Radius = radius;
  roller.Complete(ball);
  const gp_Vec end = (_Solid.PointOf(iStrait.Vertices[0]) + _Solid.PointOf(iStrait.Vertices[1])) / 2;
  const int outer = (end - ball.Centre) * ball.Along > 0 ? 1 : 0, inner = 1 - outer;  // the end at the cap, and the other
  BallStrip whole = roller.Roll(ball);
  if (whole.Patches.empty()) return false;
  const BallStation& last = outer == 1 ? whole.Patches.back().Stations.back() : whole.Patches.front().Stations.front();
  roller.Overrun = std::min(4.0, 0.5 / (std::abs(last.Growth) + 1e-9)) * last.Radius;  // past the cap the walls may meet
  whole = roller.Roll(ball);
  const auto isAtBall = [&](const BallStation& iStation) { return (iStation.Centre - ball.Centre).Magnitude() < 1e-6 * radius; };
  BallStrip way;
  for (std::size_t p = 0; p < whole.Patches.size() && way.Patches.empty(); ++p) {
    const std::vector<BallStation>& stations = whole.Patches[p].Stations;
    const std::size_t at = std::size_t(std::ranges::find_if(stations, isAtBall) - stations.begin());
    if (at == stations.size()) continue;
    const StripPlace place{int(p), outer == 1 || at == 0 ? at : at - 1, ball};
    way = outer == 1 ? PartOf(whole, &place, nullptr) : PartOf(whole, nullptr, &place);
  }
  constexpr double mostTransition = 1;  // in radii
  const double transition = std::min(mostTransition * radius, 0.5 * std::abs((end - ball.Centre) * ball.Along));
  StripSpot spot;
  if (way.Patches.empty() || !SpotAt(way, transition, inner == 1, spot)) return false;
  const std::vector<BallStation>& beside = way.Patches[spot.Patch].Stations;
  const StripPlace place{spot.Patch, spot.Interval, roller.Between(beside[spot.Interval], beside[spot.Interval + 1], spot.Share)};
  if (!place.Station.IsGood()) return false;
  const BallStrip first = outer == 1 ? PartOf(way, nullptr, &place) : PartOf(way, &place, nullptr);
  BallStrip rest = outer == 1 ? PartOf(way, &place, nullptr) : PartOf(way, nullptr, &place);
  if (first.Patches.empty() || rest.Patches.empty()) return false;

  std::vector<StripSurface> surfaces = MakeStripSurfaces(rest);
  StripEnd ends[2];
  ends[outer].Places = EndOnFace(_Solid.Net(), {{iStrait.Cap, _Solid.PlaceOfVertex(iStrait.Vertices[0], iStrait.Cap)}},
                                 gp_Pnt(end.XYZ()), outer == 1, rest, surfaces)
                           .Places;
  if (ends[outer].Places.empty()) return false;
  const StripFaces round = MakeStripFaces(_Solid.Net(), rest, surfaces, chain.Of.Sign, ends[0], ends[1]);
  AddCells(round, radius, ioCluster);
  ioCluster.New.push_back({round.Ends[outer].Edge, {_Solid.Net().GetFace(iStrait.Cap).Face}});

  // Of the round before it only the tracks are wanted.
  StripEnd borders[2];
  for (const int wall : {0, 1}) {
    borders[inner].Corners[wall] = iStrait.Corners[wall];
    borders[outer].Corners[wall] = round.Ends[inner].Corners[wall];
  }
  StripFaces tracks = MakeStripFaces(_Solid.Net(), first, MakeStripSurfaces(first), chain.Of.Sign, borders[0], borders[1]);
  std::vector<RingSide> sides;
  StripCell filling;
  for (const int which : {0, 1}) {
    const StripChain& strip = _Plan.Chains[iStrait.Chains[which]];
    const int tip = strip.Tips[0].Vertex == iStrait.Vertices[which] ? 0 : 1;
    sides.push_back({strip.Tips[tip].End.Edge, tip == 0 ? strip.Cells.Faces.front() : strip.Cells.Faces.back()});
    filling.Supports.push_back(_Solid.Net().GetFace(iStrait.On[which].Face).Face);
  }
  filling.Supports.push_back(_Solid.Net().GetFace(iStrait.On[2].Face).Face);
  sides.push_back({round.Ends[inner].Edge, inner == 0 ? round.Faces.front() : round.Faces.back()});
  for (const StripTrack& track : tracks.Tracks) sides.push_back({track.Edge, _Solid.Net().GetFace(track.Face).Face});
  const TopoDS_Face face = MakeFilling(sides, radius);
  if (face.IsNull()) return false;
  tracks.Faces.clear();
  AddCells(tracks, radius, ioCluster);
  filling.Cell = face;
  ioCluster.Faces.push_back(face);
  ioCluster.New.push_back(filling);
  for (const BallPatch& patch : way.Patches) ioCluster.Slack += patch.Length.back() * radius * radius;
  return true;
}
