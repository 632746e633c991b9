/*
 * Closes the place where two strips run out in a narrowing slot. EndWays cuts both strips back to
 * one ball that touches two walls and the floor, and gives them shared corner vertices. Close then
 * rolls a ball of changing radius out to the cap and fills the ring left between that round and
 * the strips. EndWays has to run first, and the strips need their faces before Close, which takes
 * their end edges and last faces as sides of the ring.
 */
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>

#include "round/ChainStrips.h"
#include "round/EndMaker.h"
#include "round/KnownFills.h"
#include "round/StripCells.h"

namespace {

// Two edges of a slot that narrows lie too near for the ball at one end. Both strips end where it touches both walls and the
// floor at once. From there on a ball that grows smaller goes on in touch with all three: a full round. Its surface would cross
// those of the strips by a small angle, so that it begins a little farther out, behind a smooth transition.
class StraitEnd : public EndMaker {
 public:
  StraitEnd(const SharpSolid& iSolid, const Strait& iStrait, const std::vector<TipRef>& iStrips, KnownFills& ioFills)
      : _Solid(iSolid), _Strait(iStrait), _Strips(iStrips), _Fills(ioFills) {}
  bool EndWays() override;
  bool Close(StripCluster& ioCluster) override;

 private:
  bool Fill(StripCluster& ioCluster) const;

  const SharpSolid& _Solid;
  const Strait& _Strait;
  const std::vector<TipRef> _Strips;
  KnownFills& _Fills;
  TopoDS_Vertex _Corners[3];  // at the ball's contacts
};

// Contacts 0 and 1 of the strait are the walls of strips 0 and 1, and contact 2 is the floor that
// they share. One vertex is made for each, so that both strips end at the same floor vertex and
// the ring closes later.
bool StraitEnd::EndWays() {
  gp_Vec points[3];
  for (int i = 0; i < 3; ++i) {
    points[i] = _Solid.Net().Evaluate(_Strait.On[i].Face, _Strait.On[i].Params).Point;
    BRep_Builder().MakeVertex(_Corners[i], gp_Pnt(points[i].XYZ()), 1e-7);
  }
  for (const int which : {0, 1}) {
    StripChain& chain = *_Strips[which].Chain;
    const int end = _Strips[which].End;
    // The place found on the strip is only near the ball, so its contacts are replaced by the
    // strait's own before the strip is cut there.
    std::optional<StripPlace> place = PlaceOf(chain, _Strait.Centre);
    bool isMade = place.has_value();
    if (isMade) {
      BallStation& station = place->Station;
      // A chain may hold its wall as contact 0 or 1. The contact nearer to the strait's wall point
      // is taken as the wall, the other as the floor.
      const int wall = (station.Point[0] - points[which]).Magnitude() < (station.Point[1] - points[which]).Magnitude() ? 0 : 1;
      station.On[wall] = _Strait.On[which];
      station.On[1 - wall] = _Strait.On[2];
      // With new contacts the rest of the station no longer fits, so it is worked out again before
      // the check and the cut.
      BallRoller(_Solid.Net(), chain.Radius, chain.Of.Sign).Complete(station);
      chain.Tips[end].End.Corners[wall] = _Corners[which];
      chain.Tips[end].End.Corners[1 - wall] = _Corners[2];
      isMade = station.IsGood() && EndStripAt(chain, end, *place);
    }
    if (isMade) continue;
    return _Strips[which].Refuse();
  }
  return true;
}

// The same face with the ring's own edges as its border.
TopoDS_Face MakeFilling(const std::vector<RingSide>& iSides, double iRadius, KnownFills& ioKnown) {
  const RingFill fill = ioKnown.Fill(iSides, iRadius);
  constexpr double mostGap = 1e-3, mostAngle = 0.01;
  // The gap is measured against the radius, the angle is not: at radius 2 a gap above 0.002 is
  // refused. A null face tells the caller that there is no filling.
  if (fill.Face.IsNull() || fill.Gap > mostGap * iRadius || fill.Angle > mostAngle) return {};
  BRep_Builder make;
  // Taken forward, so that the edges come with their orientation in the bare face. The fill's own
  // orientation is put back at the end.
  const TopoDS_Face old = TopoDS::Face(fill.Face.Oriented(TopAbs_FORWARD));
  TopoDS_Face face;
  make.MakeFace(face, BRep_Tool::Surface(old), BRep_Tool::Tolerance(old));
  TopoDS_Wire wire;
  make.MakeWire(wire);
  for (TopExp_Explorer edge(old, TopAbs_EDGE); edge.More(); edge.Next()) {
    // Borders run parallel to the sides handed in, so the index found here also picks the ring's
    // edge.
    const auto border =
        std::ranges::find_if(fill.Borders, [&](const TopoDS_Edge& iEdge) { return iEdge.IsSame(edge.Current()); });
    if (border == fill.Borders.end()) return {};
    const TopoDS_Edge& side = iSides[std::size_t(border - fill.Borders.begin())].Edge;
    double from, to;
    // The ring's edge gets the border's curve on this surface and at least its tolerance. The
    // neighbours share the edge and so see the change, and the vertices must follow, as their
    // tolerance may not be less than the edge's.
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
bool StraitEnd::Fill(StripCluster& ioCluster) const {
  const StripChain& chain = *_Strips[0].Chain;
  const double radius = chain.Radius;
  // Here the ball rests on three faces at once, so its radius follows from the place and can
  // shrink along the way.
  BallRoller roller(_Solid.Net(), radius, chain.Of.Sign, 3);
  BallStation ball;
  std::ranges::copy(_Strait.On, ball.On);
  ball.Radius = radius;
  roller.Complete(ball);
  const gp_Vec end = (_Solid.PointOf(_Strait.Vertices[0]) + _Solid.PointOf(_Strait.Vertices[1])) / 2;
  // The strip's direction comes from Along and may point either way. If it points towards the cap,
  // the outer end is the back one, with index 1, else the front one.
  const int outer = (end - ball.Centre) * ball.Along > 0 ? 1 : 0, inner = 1 - outer;  // the end at the cap, and the other
  BallStrip whole = roller.Roll(ball);
  if (whole.Patches.empty()) return false;
  const BallStation& last = outer == 1 ? whole.Patches.back().Stations.back() : whole.Patches.front().Stations.front();
  // The first roll serves to learn the growth at the outer end, the second goes farther. At a
  // growth of 0.25 the overrun is 2 of the last radii, at 0.1 it is held at 4 instead of 5. The
  // tiny addend avoids a division by zero.
  roller.Overrun = std::min(4.0, 0.5 / (std::abs(last.Growth) + 1e-9)) * last.Radius;  // past the cap the walls may meet
  whole = roller.Roll(ball);
  const auto isAtBall = [&](const BallStation& iStation) { return (iStation.Centre - ball.Centre).Magnitude() < 1e-6 * radius; };
  BallStrip way;
  for (std::size_t p = 0; p < whole.Patches.size() && way.Patches.empty(); ++p) {
    const std::vector<BallStation>& stations = whole.Patches[p].Stations;
    const std::size_t at = std::size_t(std::ranges::find_if(stations, isAtBall) - stations.begin());
    if (at == stations.size()) continue;
    // Interval k lies between stations k and k + 1. When the cap is at the front, the part kept
    // ends at the ball, so that for station 5 interval 4 is meant.
    const StripPlace place{int(p), outer == 1 || at == 0 ? at : at - 1, ball};
    way = outer == 1 ? PartOf(whole, &place, nullptr) : PartOf(whole, nullptr, &place);
  }
  constexpr double mostTransition = 1;  // in radii
  // At radius 2, with 3 to go to the cap, the transition takes 1.5, and with 10 to go it takes 2.
  // So at least half of the way is left to the round.
  const double transition = std::min(mostTransition * radius, 0.5 * std::abs((end - ball.Centre) * ball.Along));
  StripSpot spot;
  if (way.Patches.empty() || !SpotAt(way, transition, inner == 1, spot)) return false;
  const std::vector<BallStation>& beside = way.Patches[spot.Patch].Stations;
  const StripPlace place{spot.Patch, spot.Interval, roller.Between(beside[spot.Interval], beside[spot.Interval + 1], spot.Share)};
  if (!place.Station.IsGood()) return false;
  // The way is cut in two at the same station: the first part lies at the strips, the rest reaches
  // past the cap.
  const BallStrip first = outer == 1 ? PartOf(way, nullptr, &place) : PartOf(way, &place, nullptr);
  BallStrip rest = outer == 1 ? PartOf(way, &place, nullptr) : PartOf(way, nullptr, &place);
  if (first.Patches.empty() || rest.Patches.empty()) return false;

  std::vector<StripSurface> surfaces = MakeStripSurfaces(rest);
  StripEnd ends[2];
  // The end at the cap follows the cap's face, while the inner one gets no places and stays a
  // plain section.
  ends[outer].Places = EndOnFace(_Solid.Net(), {{_Strait.Cap, _Solid.PlaceOfVertex(_Strait.Vertices[0], _Strait.Cap)}},
                                 gp_Pnt(end.XYZ()), outer == 1, rest, surfaces)
                           .Places;
  if (ends[outer].Places.empty()) return false;
  const StripFaces round = MakeStripFaces(_Solid.Net(), rest, surfaces, chain.Of.Sign, ends[0], ends[1]);
  AddCells(_Solid, round, radius, ioCluster);
  ioCluster.New.push_back({round.Ends[outer].Edge, {_Solid.Net().GetFace(_Strait.Cap).Face}});

  // Of the round before it only the tracks are wanted.
  StripEnd borders[2];
  // The tracks run from the strips' wall corners to the round's inner corners. Reusing those
  // vertices joins them to the edges already made.
  for (const int wall : {0, 1}) {
    borders[inner].Corners[wall] = _Corners[wall];
    borders[outer].Corners[wall] = round.Ends[inner].Corners[wall];
  }
  StripFaces tracks = MakeStripFaces(_Solid.Net(), first, MakeStripSurfaces(first), chain.Of.Sign, borders[0], borders[1]);
  std::vector<RingSide> sides;
  StripCell filling;
  for (const int which : {0, 1}) {
    const StripChain& strip = *_Strips[which].Chain;
    // Each side of the ring goes with the face beyond it: the strip's last face, the round's, or
    // the wall under a track. The strips' end edges meet at the floor corner, so the floor needs
    // no track.
    sides.push_back(
        {_Strips[which].Tip().End.Edge, _Strips[which].End == 0 ? strip.Cells.Faces.front() : strip.Cells.Faces.back()});
    filling.Supports.push_back(_Solid.Net().GetFace(_Strait.On[which].Face).Face);
  }
  filling.Supports.push_back(_Solid.Net().GetFace(_Strait.On[2].Face).Face);
  sides.push_back({round.Ends[inner].Edge, inner == 0 ? round.Faces.front() : round.Faces.back()});
  for (const StripTrack& track : tracks.Tracks) sides.push_back({track.Edge, _Solid.Net().GetFace(track.Face).Face});
  const TopoDS_Face face = MakeFilling(sides, radius, _Fills);
  if (face.IsNull()) return false;
  // Without faces AddCells takes over just the tracks. The filling stands in for the faces.
  tracks.Faces.clear();
  AddCells(_Solid, tracks, radius, ioCluster);
  filling.Cell = face;
  ioCluster.Faces.push_back(face);
  ioCluster.New.push_back(filling);
  // The round adds nothing to Change. Its whole way counts as slack instead: a length of 3 at
  // radius 2 gives 12.
  for (const BallPatch& patch : way.Patches) ioCluster.Slack += patch.Length.back() * radius * radius;
  return true;
}

// On failure both chains are refused, and each of their tips that ends at a strait is marked bad,
// also one at the chain's other end.
bool StraitEnd::Close(StripCluster& ioCluster) {
  if (Fill(ioCluster)) return true;
  for (const TipRef& strip : _Strips)
    for (StripTip& tip : strip.Chain->Tips)
      if (tip.How == StripFinish::Strait) strip.Chain->IsRefused = tip.IsBad = true;
  return false;
}

}  // namespace

// The solid, the strait and the known fills are held by reference and must outlive the maker,
// while the list of strips is copied.
EndMakerPtr EndAtStrait(const SharpSolid& iSolid, const Strait& iStrait, const std::vector<TipRef>& iStrips,
                        KnownFills& ioFills) {
  return std::make_unique<StraitEnd>(iSolid, iStrait, iStrips, ioFills);
}
