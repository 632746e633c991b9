/*
 * Ends strips at the free border of a skin. For a tip, LeaveSkin finds where each of the two
 * contacts crosses a free edge, and MakeBorderEnd turns these places into a flat cut: through both
 * of them if they lie on one patch, else, or if that fails, through the one farther from the tip.
 * Either cut goes into the tip's End.Places before the way beyond it is dropped, so a failed first
 * try leaves the way whole for the second. The second also fills Beside, which MakeLid needs later
 * for its flat face.
 */
#include <BRepAdaptor_Curve.hxx>
#include <Extrema_ExtPC.hxx>
#include <algorithm>
#include <cmath>

#include "round/SmallSystem.h"
#include "round/SolidRounderRun.h"

// A skin ends somewhere: strips that get there end where the ball leaves it.

// Where a contact comes to the border on its way to the tip; the nearest such place to the tip's vertex.
std::optional<SolidRounderRun::BorderPlace> SolidRounderRun::LeaveSkin(const StripChain& iChain, int iTip, int iContact) const {
  constexpr int halvings = 30, mostTurns = 20;
  const gp_Vec vertex = _Solid.PointOf(iChain.Tips[iTip].Vertex);
  std::vector<StripSpot> spots = SpotsNear(iChain.Way, vertex, 12 * iChain.Radius);
  // From here on a pair of neighbours reads towards the tip, so that "in, then out" means leaving
  // the skin, not entering it.
  if (iTip == 0) std::ranges::reverse(spots);
  const auto isInside = [&](const StripSpot& iSpot) {
    const BallContact contact = ContactAt(iChain.Way, iSpot, iContact);
    return _Solid.Net().IsInside(contact.Face, contact.Params, 0);
  };
  std::optional<BorderPlace> best;
  double nearest = 1e300;
  for (std::size_t k = 0; k + 1 < spots.size(); ++k) {
    StripSpot in = spots[k], out = spots[k + 1];
    // Halving changes nothing but Share, so both spots must lie in the same interval of the same
    // patch.
    if (in.Patch != out.Patch || in.Interval != out.Interval || !isInside(in) || isInside(out)) continue;
    // The first spot stays inside and the second outside throughout; 30 halvings narrow the gap to
    // about a billionth of what it was.
    for (int turn = 0; turn < halvings; ++turn) {
      StripSpot middle = in;
      middle.Share = (in.Share + out.Share) / 2;
      (isInside(middle) ? in : out).Share = middle.Share;
    }
    const BallContact contact = ContactAt(iChain.Way, in, iContact);
    const gp_Vec point = _Solid.Net().Evaluate(contact.Face, contact.Params).Point;
    if ((point - vertex).Magnitude() >= nearest) continue;
    int border = -1;
    double away = 1e300, param = 0;
    // Of the face's borders the one nearest to the contact is taken as the one crossed, and its
    // parameter there starts the iteration below.
    for (const int each : _Solid.Net().GetFace(contact.Face).Borders) {
      double at = 0;
      const double distance = _Solid.Net().DistanceTo(each, contact.Params, &at);
      if (distance >= away) continue;
      away = distance;
      border = each;
      param = at;
    }
    // An edge with two borders leads on to another face, so the skin doesn't end there; just an
    // edge with a single border counts.
    if (border < 0 || _Solid.Net().BordersOf(_Solid.Net().GetBorder(border).Edge).size() != 1) continue;
    // Exactly, where the track meets the edge.
    const BallPatch& patch = iChain.Way.Patches[in.Patch];
    const StripSurface& surface = iChain.Surfaces[in.Patch];
    const FaceBorder& free = _Solid.Net().GetBorder(border);
    const BRepAdaptor_Curve edge(_Solid.Net().GetEdge(free.Edge));
    // Share is a fraction of the interval: between lengths 2 and 3 a share of 0.25 gives 2.25.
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
      // Least squares for the steps s on the track and t on the edge that make s * along - t *
      // side equal to the gap. As side has unit length, t is a distance, and is divided by the
      // speed to become a step of the edge's parameter.
      double rows[2][3] = {{along * along, -(along * side), along * gap}, {-(along * side), 1, -(side * gap)}}, step[2];
      if (speed == 0 || !SolveSmallSystem(rows, step)) break;
      length += step[0];
      param += step[1] / speed;
      if (std::abs(step[0]) + std::abs(step[1]) < 1e-9 * iChain.Radius) break;
    }
    // Written with a negation so that a length that isn't a number falls back, too, as does one
    // that strayed by a hundredth of the radius or more.
    if (!(std::abs(length - found) < 0.01 * iChain.Radius)) length = found;
    nearest = (point - vertex).Magnitude();
    best = BorderPlace{iContact, in.Patch, length, point};
  }
  return best;
}

bool SolidRounderRun::MakeBorderEnd(StripChain& ioChain, int iTip, StripCluster& ioCluster) const {
  const std::optional<BorderPlace> first = LeaveSkin(ioChain, iTip, 0), second = LeaveSkin(ioChain, iTip, 1);
  StripTip& tip = ioChain.Tips[iTip];
  tip.Beside = {};
  tip.IsShort = !first && !second;
  if (tip.IsShort) return false;
  // A cut through both places needs them on one patch, as a single surface is cut; if it can't be
  // made, the end beside the border is tried.
  if (first && second && first->Patch == second->Patch && EndAtBorder(ioChain, iTip, *first, *second, ioCluster)) return true;
  const auto isAhead = [&] {  // on the way to the tip
    const double between = first->Patch != second->Patch ? first->Patch - second->Patch : first->Length - second->Length;
    return (iTip ? between : -between) > 0;
  };
  // The place that the ball comes to first is taken. At tip 1, with lengths 5 and 3 on one patch,
  // the first contact is ahead by 2, so the second one's place at 3 is used.
  return EndBesideBorder(ioChain, iTip, !first || (second && isAhead()) ? *second : *first);
}

// In the plane through both places and the vertex, which is that of a missing flat face.
bool SolidRounderRun::EndAtBorder(StripChain& ioChain, int iTip, const BorderPlace& iFirst, const BorderPlace& iSecond,
                                  StripCluster& ioCluster) const {
  StripTip& tip = ioChain.Tips[iTip];
  const StripSurface& surface = ioChain.Surfaces[iFirst.Patch];
  const gp_Vec vertex = _Solid.PointOf(tip.Vertex), between = iSecond.Point - iFirst.Point;
  gp_Vec normal = (iFirst.Point - vertex) ^ (iSecond.Point - vertex);
  // The cross product is the chord times the vertex's height over it, so this holds where the
  // height is below a thousandth of the chord, say 0.002 for a chord of 2. The plane then holds
  // the chord and the mean direction of the walls' normals instead.
  if (normal.Magnitude() < 1e-3 * between.SquareMagnitude()) {  // the border goes straight on
    const BallStation& station = iTip ? ioChain.Way.Patches.back().Stations.back() : ioChain.Way.Patches.front().Stations.front();
    normal = between ^ (station.Normal[0] + station.Normal[1]);
  }
  // Where both places coincide, for one, there is no plane at all.
  if (normal.Magnitude() < 1e-12 * ioChain.Radius * ioChain.Radius) return false;
  tip.End.Places = CutPatchByPlane(surface, iFirst.Point, normal.Normalized(), {iFirst.Length, iSecond.Length}, ioChain.Radius);
  if (tip.End.Places.empty()) return false;
  const auto pointAt = [&](const StripEnd::Place& iPlace) {
    const gp_Pnt2d place = surface.PlaceAt(iPlace.Across, iPlace.Length);
    return gp_Vec(surface.Surface->Value(place.X(), place.Y()).XYZ());
  };
  // The cut's area as a vector, summed over a fan of triangles from the vertex to the points of
  // the cut.
  gp_Vec area;
  for (std::size_t k = 0; k + 1 < tip.End.Places.size(); ++k)
    area += ((pointAt(tip.End.Places[k]) - vertex) ^ (pointAt(tip.End.Places[k + 1]) - vertex)) / 2;
  const BallStation& station = ioChain.Way.Patches[iFirst.Patch].Stations[0];
  // It has to point out of the strip: along the way at tip 1, against it at tip 0.
  if (area * station.Along * (iTip ? 1 : -1) < 0) area.Reverse();
  ioCluster.Missing.push_back({vertex, area * ioChain.Of.Sign});
  DropBeyond(ioChain, iTip, iFirst.Patch);
  return true;
}

// Where a wall ends that the missing face went on from smoothly, the other contact runs along the border. The strip then ends in
// the plane through both contacts and the vertex.
bool SolidRounderRun::EndBesideBorder(StripChain& ioChain, int iTip, const BorderPlace& iPlace) const {
  StripTip& tip = ioChain.Tips[iTip];
  const StripSurface& surface = ioChain.Surfaces[iPlace.Patch];
  StripSpot spot = SpotOnPatch(ioChain.Way, iPlace.Patch, iPlace.Length);
  // The refined length may lie slightly beyond the interval.
  spot.Share = std::clamp(spot.Share, 0.0, 1.0);
  BorderStop stop{iPlace.Contact};
  gp_Vec points[2];
  for (int i = 0; i < 2; ++i) {
    stop.On[i] = ContactAt(ioChain.Way, spot, i);
    points[i] = _Solid.Net().Evaluate(stop.On[i].Face, stop.On[i].Params).Point;
    // The plane goes through the vertex, so the face of each contact must have an edge there.
    const auto isOfFace = [&](int iEdge) { return _Solid.BorderOn(iEdge, stop.On[i].Face) >= 0; };
    if (std::ranges::none_of(_Solid.EdgesAt(tip.Vertex), isOfFace)) return false;
  }
  const BallContact& other = stop.On[1 - iPlace.Contact];
  // The other contact must still be on its face when the first one leaves.
  if (!_Solid.Net().IsInside(other.Face, other.Params, 0)) return false;
  stop.At = _Solid.PointOf(tip.Vertex);
  stop.Normal = (points[0] - stop.At) ^ (points[1] - stop.At);
  const gp_Vec& along = ioChain.Way.Patches[spot.Patch].Stations[spot.Interval].Along;
  // With the vertex nearly in line with both contacts no plane is defined; here there is no
  // substitute for it.
  if (stop.Normal.Magnitude() < 1e-3 * (points[1] - points[0]).SquareMagnitude()) return false;
  stop.Normal.Normalize();
  if (stop.Normal * along < 0) stop.Normal.Reverse();
  tip.End.Places = CutPatchByPlane(surface, stop.At, stop.Normal, {iPlace.Length, iPlace.Length}, ioChain.Radius);
  if (tip.End.Places.empty()) return false;
  tip.Beside = stop;
  DropBeyond(ioChain, iTip, iPlace.Patch);
  return true;
}

// Needs a tip whose Beside is set. The lid's sides run in the stop's plane, one on each wall, from
// the contact to the vertex; a null face comes back if either can't be traced.
TopoDS_Face SolidRounderRun::MakeLid(const StripChain& iChain, int iTip) const {
  const StripTip& tip = iChain.Tips[iTip];
  StopLines lines;
  lines.Corner = gp_Pnt(tip.Beside->At.XYZ());
  for (int i = 0; i < 2; ++i) {
    const BallContact& from = tip.Beside->On[i];
    lines.Sides[i].push_back(
        LineInPlane(from, _Solid.PlaceOfVertex(tip.Vertex, from.Face), tip.Beside->Normal, 2e-3 * iChain.Radius));
    if (lines.Sides[i][0].empty()) return {};
  }
  // Else a sliver of the wall would stay beyond it.
  const BallContact& end = tip.Beside->On[tip.Beside->Leaving];
  const auto isOnBorder = [&](const gp_Pnt& iPoint) {
    return std::ranges::any_of(_Solid.Net().GetFace(end.Face).Borders, [&](int iBorder) {
      if (_Solid.Net().GetBorder(iBorder).Mate >= 0) return false;
      const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(_Solid.Net().GetBorder(iBorder).Edge));
      const Extrema_ExtPC feet(iPoint, curve);
      // The extrema are feet of perpendiculars, which may be missing near the ends of an edge, so
      // its end points are measured as well.
      double nearest = std::min(iPoint.SquareDistance(curve.Value(curve.FirstParameter())),
                                iPoint.SquareDistance(curve.Value(curve.LastParameter())));
      for (int k = 1; feet.IsDone() && k <= feet.NbExt(); ++k) nearest = std::min(nearest, feet.SquareDistance(k));
      return std::sqrt(nearest) < 2e-3 * iChain.Radius;
    });
  };
  // Each point of the line on the wall that ends must be within 0.002 radii of a free border,
  // which is 0.01 for a radius of 5.
  if (!std::ranges::all_of(lines.Sides[tip.Beside->Leaving][0], isOnBorder)) return {};
  return MakeStopFace(iChain, iTip, lines, tip.Beside->At, tip.Beside->Normal);
}
