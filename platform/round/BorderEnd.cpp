/*
 * Ends a rounding strip where the ball rolls off the free edge of an open skin. Each of the two
 * contacts is followed towards the tip until it leaves its face over an edge that borders one face
 * alone. When both leave on the same patch, the strip is cut by a plane through both places and
 * the tip's vertex, and the area left open there is noted in the cluster. Otherwise, or when that
 * cut fails, the strip is cut where the first contact leaves, and a flat lid is planned. The
 * surfaces have to be ended before Close, which builds the lid from the stop kept between the two
 * calls.
 */
#include <BRepAdaptor_Curve.hxx>
#include <Extrema_ExtPC.hxx>
#include <algorithm>
#include <cmath>

#include "round/ChainStrips.h"
#include "round/EndMaker.h"
#include "round/SmallSystem.h"
#include "round/StopFaces.h"

namespace {

// A skin ends somewhere: strips that get there end where the ball leaves it.
class BorderEnd : public OneStripEnd {
 public:
  using OneStripEnd::OneStripEnd;
  bool EndSurfaces(StripCluster& ioCluster) override;
  bool Close(StripCluster& ioCluster) override;

 private:
  struct Place {
    int Contact, Patch;
    // Refined on the strip's track, whereas Point is taken on the wall at the halved spot.
    double Length;
    gp_Vec Point;
  };
  struct Stop {  // where one contact alone comes to the border: a flat face closes the strip until it is sewn in
    int Leaving;
    BallContact On[2] = {};
    // Normal has unit length and points along the way at either end of the strip.
    gp_Vec At = {}, Normal = {};
  };
  std::optional<Place> LeaveSkin(int iContact) const;
  bool EndAtBoth(const Place& iFirst, const Place& iSecond, StripCluster& ioCluster);
  bool EndBeside(const Place& iPlace);
  TopoDS_Face MakeLid() const;

  // Set by EndBeside alone, once its cut has succeeded; while it is empty, Close has nothing to
  // add.
  std::optional<Stop> _Stop;
};

// Where a contact comes to the border on its way to the tip; the nearest such place to the tip's vertex.
std::optional<BorderEnd::Place> BorderEnd::LeaveSkin(int iContact) const {
  constexpr int halvings = 30, mostTurns = 20;
  const gp_Vec vertex = _Solid.PointOf(_Tip.Vertex);
  std::vector<StripSpot> spots = SpotsNear(_Chain.Way, vertex, 12 * _Chain.Radius);
  // The pairs below must run towards the tip, or at the first end an entry into the face would
  // pass for an exit.
  if (_End == 0) std::ranges::reverse(spots);
  const auto isInside = [&](const StripSpot& iSpot) {
    const BallContact contact = ContactAt(_Chain.Way, iSpot, iContact);
    return _Solid.Net().IsInside(contact.Face, contact.Params, 0);
  };
  std::optional<Place> best;
  double nearest = 1e300;
  for (std::size_t k = 0; k + 1 < spots.size(); ++k) {
    StripSpot in = spots[k], out = spots[k + 1];
    // A share counts within one interval of one patch, so halving needs both spots in the same
    // one.
    if (in.Patch != out.Patch || in.Interval != out.Interval || !isInside(in) || isInside(out)) continue;
    // Thirty halvings narrow the bracket to about a billionth of its width, and "in" stays on the
    // inner side throughout.
    for (int turn = 0; turn < halvings; ++turn) {
      StripSpot middle = in;
      middle.Share = (in.Share + out.Share) / 2;
      (isInside(middle) ? in : out).Share = middle.Share;
    }
    const BallContact contact = ContactAt(_Chain.Way, in, iContact);
    const gp_Vec point = _Solid.Net().Evaluate(contact.Face, contact.Params).Point;
    if ((point - vertex).Magnitude() >= nearest) continue;
    int border = -1;
    double away = 1e300, param = 0;
    for (const int each : _Solid.Net().GetFace(contact.Face).Borders) {
      double at = 0;
      const double distance = _Solid.Net().DistanceTo(each, contact.Params, &at);
      if (distance >= away) continue;
      away = distance;
      border = each;
      param = at;
    }
    // An edge with a second border leads on to another face and is no end of the skin. It is
    // passed over before "nearest" changes, so it can't hide a free edge farther off.
    if (border < 0 || _Solid.Net().BordersOf(_Solid.Net().GetBorder(border).Edge).size() != 1) continue;
    // Exactly, where the track meets the edge.
    const BallPatch& patch = _Chain.Way.Patches[in.Patch];
    const StripSurface& surface = _Chain.Surfaces[in.Patch];
    const FaceBorder& free = _Solid.Net().GetBorder(border);
    const BRepAdaptor_Curve edge(_Solid.Net().GetEdge(free.Edge));
    const double found = patch.Length[in.Interval] + in.Share * (patch.Length[in.Interval + 1] - patch.Length[in.Interval]);
    double length = found;
    for (int turn = 0; turn < mostTurns; ++turn) {
      gp_Pnt onTrack, onEdge;
      gp_Vec along, way;
      surface.CurveAt(iContact)->D1(length * surface.Scale, onTrack, along);
      edge.D1(param, onEdge, way);
      along *= surface.Scale;
      const double speed = way.Magnitude();
      const gp_Vec gap(onTrack, onEdge), side = way / (speed + 1e-300);
      // Least squares for the closest approach of track and edge, both taken as straight for one
      // turn. The second unknown is a distance along the edge, hence the unit side here and the
      // division by speed below.
      double rows[2][3] = {{along * along, -(along * side), along * gap}, {-(along * side), 1, -(side * gap)}}, step[2];
      if (speed == 0 || !SolveSmallSystem(rows, step)) break;
      length += step[0];
      param += step[1] / speed;
      if (std::abs(step[0]) + std::abs(step[1]) < 1e-9 * _Chain.Radius) break;
    }
    // With a radius of 5 the refined length may differ from the halved one by less than 0.05. The
    // negated test also turns away a result that is not a number.
    if (!(std::abs(length - found) < 0.01 * _Chain.Radius)) length = found;
    nearest = (point - vertex).Magnitude();
    best = Place{iContact, in.Patch, length, point};
  }
  return best;
}

bool BorderEnd::EndSurfaces(StripCluster& ioCluster) {
  const std::optional<Place> first = LeaveSkin(0), second = LeaveSkin(1);
  _Tip.IsShort = !first && !second;
  if (_Tip.IsShort) return false;
  if (first && second && first->Patch == second->Patch && EndAtBoth(*first, *second, ioCluster)) return true;
  const auto isAhead = [&] {  // on the way to the tip
    const double between = first->Patch != second->Patch ? first->Patch - second->Patch : first->Length - second->Length;
    return (_End ? between : -between) > 0;
  };
  // The contact that leaves farther from the tip decides, since the other is then still on its
  // face. With both on one patch at lengths 5 and 7, the last end takes 5 and the first end 7.
  return EndBeside(!first || (second && isAhead()) ? *second : *first);
}

// In the plane through both places and the vertex, which is that of a missing flat face.
bool BorderEnd::EndAtBoth(const Place& iFirst, const Place& iSecond, StripCluster& ioCluster) {
  const StripSurface& surface = _Chain.Surfaces[iFirst.Patch];
  const gp_Vec vertex = _Solid.PointOf(_Tip.Vertex), between = iSecond.Point - iFirst.Point;
  gp_Vec normal = (iFirst.Point - vertex) ^ (iSecond.Point - vertex);
  // This holds when the vertex is nearer to the line through both places than a thousandth of
  // their distance: for places 2 apart, nearer than 0.002. The three points then give no reliable
  // plane, so the walls' normals help to set it.
  if (normal.Magnitude() < 1e-3 * between.SquareMagnitude()) {  // the border goes straight on
    const BallStation& station = _Chain.BallAt(_End);
    normal = between ^ (station.Normal[0] + station.Normal[1]);
  }
  if (normal.Magnitude() < 1e-12 * _Chain.Radius * _Chain.Radius) return false;
  _Tip.End.Places = CutPatchByPlane(surface, iFirst.Point, normal.Normalized(), {iFirst.Length, iSecond.Length}, _Chain.Radius);
  if (_Tip.End.Places.empty()) return false;
  const auto pointAt = [&](const StripEnd::Place& iPlace) {
    const gp_Pnt2d place = surface.PlaceAt(iPlace.Across, iPlace.Length);
    return gp_Vec(surface.Surface->Value(place.X(), place.Y()).XYZ());
  };
  // The vector area of the fan of triangles from the vertex to the cut. The two straight sides at
  // the vertex add nothing to it.
  gp_Vec area;
  for (std::size_t k = 0; k + 1 < _Tip.End.Places.size(); ++k)
    area += ((pointAt(_Tip.End.Places[k]) - vertex) ^ (pointAt(_Tip.End.Places[k + 1]) - vertex)) / 2;
  const BallStation& station = _Chain.Way.Patches[iFirst.Patch].Stations[0];
  // Turned to point out of the strip: along the way at the last end, against it at the first.
  if (area * station.Along * (_End ? 1 : -1) < 0) area.Reverse();
  ioCluster.Missing.push_back({vertex, area * _Chain.Of.Sign});
  // Comes last, because surface and station refer into the chain, and a failure above must leave
  // it whole for EndBeside.
  DropBeyond(_Chain, _End, iFirst.Patch);
  return true;
}

// Where a wall ends that the missing face went on from smoothly, the other contact runs along the border. The strip then ends in
// the plane through both contacts and the vertex.
bool BorderEnd::EndBeside(const Place& iPlace) {
  const StripSurface& surface = _Chain.Surfaces[iPlace.Patch];
  StripSpot spot = SpotOnPatch(_Chain.Way, iPlace.Patch, iPlace.Length);
  // The refined length may lie slightly outside the patch.
  spot.Share = std::clamp(spot.Share, 0.0, 1.0);
  Stop stop{iPlace.Contact};
  gp_Vec points[2];
  for (int i = 0; i < 2; ++i) {
    stop.On[i] = ContactAt(_Chain.Way, spot, i);
    points[i] = _Solid.Net().Evaluate(stop.On[i].Face, stop.On[i].Params).Point;
    const auto isOfFace = [&](int iEdge) { return _Solid.BorderOn(iEdge, stop.On[i].Face) >= 0; };
    // Both walls have to reach the vertex, as the lid's sides run to it on each of them.
    if (std::ranges::none_of(_Solid.EdgesAt(_Tip.Vertex), isOfFace)) return false;
  }
  const BallContact& other = stop.On[1 - iPlace.Contact];
  if (!_Solid.Net().IsInside(other.Face, other.Params, 0)) return false;
  stop.At = _Solid.PointOf(_Tip.Vertex);
  stop.Normal = (points[0] - stop.At) ^ (points[1] - stop.At);
  const gp_Vec& along = _Chain.Way.Patches[spot.Patch].Stations[spot.Interval].Along;
  // Unlike in EndAtBoth, nothing replaces a plane that the three points don't settle.
  if (stop.Normal.Magnitude() < 1e-3 * (points[1] - points[0]).SquareMagnitude()) return false;
  stop.Normal.Normalize();
  if (stop.Normal * along < 0) stop.Normal.Reverse();
  _Tip.End.Places = CutPatchByPlane(surface, stop.At, stop.Normal, {iPlace.Length, iPlace.Length}, _Chain.Radius);
  if (_Tip.End.Places.empty()) return false;
  _Stop = stop;
  DropBeyond(_Chain, _End, iPlace.Patch);
  return true;
}

// Needs _Stop to be set. A null face means that a side could not be drawn or strays from the free
// border.
TopoDS_Face BorderEnd::MakeLid() const {
  StopLines lines;
  lines.Corner = gp_Pnt(_Stop->At.XYZ());
  for (int i = 0; i < 2; ++i) {
    const BallContact& from = _Stop->On[i];
    lines.Sides[i].push_back(
        LineInPlane(_Solid.Net(), from, _Solid.PlaceOfVertex(_Tip.Vertex, from.Face), _Stop->Normal, 2e-3 * _Chain.Radius));
    if (lines.Sides[i][0].empty()) return {};
  }
  // Else a sliver of the wall would stay beyond it.
  const BallContact& end = _Stop->On[_Stop->Leaving];
  const auto isOnBorder = [&](const gp_Pnt& iPoint) {
    return std::ranges::any_of(_Solid.Net().GetFace(end.Face).Borders, [&](int iBorder) {
      if (_Solid.Net().GetBorder(iBorder).Mate >= 0) return false;
      const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(_Solid.Net().GetBorder(iBorder).Edge));
      // The extrema are perpendicular feet only, so the edge's end points are measured separately.
      const Extrema_ExtPC feet(iPoint, curve);
      double nearest = std::min(iPoint.SquareDistance(curve.Value(curve.FirstParameter())),
                                iPoint.SquareDistance(curve.Value(curve.LastParameter())));
      for (int k = 1; feet.IsDone() && k <= feet.NbExt(); ++k) nearest = std::min(nearest, feet.SquareDistance(k));
      return std::sqrt(nearest) < 2e-3 * _Chain.Radius;
    });
  };
  if (!std::ranges::all_of(lines.Sides[_Stop->Leaving][0], isOnBorder)) return {};
  return MakeStopFace(_Chain, _End, lines, _Stop->At, _Stop->Normal);
}

bool BorderEnd::Close(StripCluster& ioCluster) {
  // An end cut through both places needs no lid.
  if (!_Stop) return true;
  const TopoDS_Face lid = MakeLid();
  if (lid.IsNull()) return false;
  ioCluster.Faces.push_back(lid);
  ioCluster.Lids.push_back(lid);
  return true;
}

}  // namespace

EndMakerPtr EndAtBorder(const SharpSolid& iSolid, const TipRef& iTip) { return std::make_unique<BorderEnd>(iSolid, iTip); }
