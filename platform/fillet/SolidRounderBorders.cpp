/*
 * Ends a strip where the contacts of its ball leave a skin over a free edge. For each of the two
 * contacts the crossing is bracketed between neighbouring spots, halved, and then refined against
 * the curve of the edge. A plane through both crossings cuts the strip, and the area between the
 * cut and the vertex goes into the cluster as missing.
 */
#include <BRepAdaptor_Curve.hxx>
#include <algorithm>
#include <cmath>

#include "fillet/SmallSystem.h"
#include "fillet/SolidRounderRun.h"

// A skin ends somewhere: strips that get there end where the ball leaves it.

bool SolidRounderRun::IsAtBorder(int iVertex) const {
  return std::ranges::any_of(_EdgesAt[iVertex], [&](int iEdge) { return _Net->BordersOf(iEdge).size() == 1; });
}

// Where a contact comes to the border on its way to the tip; the nearest such place to the tip's vertex.
std::optional<SolidRounderRun::BorderPlace> SolidRounderRun::LeaveSkin(const Chain& iChain, int iTip, int iContact) const {
  constexpr int halvings = 30, mostTurns = 20;
  const gp_Vec vertex = PointOf(iChain.Tips[iTip].Vertex);
  std::vector<StripSpot> spots = SpotsNear(iChain.Way, vertex, 12 * iChain.Radius);
  // The scan looks for a step from inside to outside on the way to the tip. Tip 0 lies at the
  // start of the way, so there the spots must run backwards.
  if (iTip == 0) std::ranges::reverse(spots);
  const auto isInside = [&](const StripSpot& iSpot) {
    const BallContact contact = ContactAt(iChain.Way, iSpot, iContact);
    return _Net->IsInside(contact.Face, contact.Params, 0);
  };
  std::optional<BorderPlace> best;
  double nearest = 1e300;
  for (std::size_t k = 0; k + 1 < spots.size(); ++k) {
    StripSpot in = spots[k], out = spots[k + 1];
    // Halving changes the share alone, so both spots must lie in the same interval of the same
    // patch.
    if (in.Patch != out.Patch || in.Interval != out.Interval || !isInside(in) || isInside(out)) continue;
    // Keeps one spot inside and one outside. Thirty halvings leave about a billionth of the first
    // distance, and the inner spot is used from there on.
    for (int turn = 0; turn < halvings; ++turn) {
      StripSpot middle = in;
      middle.Share = (in.Share + out.Share) / 2;
      (isInside(middle) ? in : out).Share = middle.Share;
    }
    const BallContact contact = ContactAt(iChain.Way, in, iContact);
    const gp_Vec point = _Net->Evaluate(contact.Face, contact.Params).Point;
    if ((point - vertex).Magnitude() >= nearest) continue;
    int border = -1;
    double away = 1e300, param = 0;
    for (const int each : _Net->GetFace(contact.Face).Borders) {
      double at = 0;
      const double distance = _Net->DistanceTo(each, contact.Params, &at);
      if (distance >= away) continue;
      away = distance;
      border = each;
      param = at;
    }
    // Over an edge with a second face the contact only changes faces, it doesn't leave the skin.
    if (border < 0 || _Net->BordersOf(_Net->GetBorder(border).Edge).size() != 1) continue;
    // Exactly, where the track meets the edge.
    const BallPatch& patch = iChain.Way.Patches[in.Patch];
    const StripSurface& surface = iChain.Surfaces[in.Patch];
    const FaceBorder& free = _Net->GetBorder(border);
    const BRepAdaptor_Curve edge(_Net->GetEdge(free.Edge));
    // Between stations at lengths 4 and 6 a share of 0.25 gives 4.5.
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
      // Least squares for the gap between track and edge, as the two need not meet exactly. The
      // unknowns are a step in length along the track and a distance along the edge; the latter
      // becomes a step of the parameter when divided by the speed.
      double rows[2][3] = {{along * along, -(along * side), along * gap}, {-(along * side), 1, -(side * gap)}}, step[2];
      if (speed == 0 || !SolveSmallSystem(rows, step)) break;
      length += step[0];
      param += step[1] / speed;
      if (std::abs(step[0]) + std::abs(step[1]) < 1e-9 * iChain.Radius) break;
    }
    // With radius 5 the refined length may differ by less than 0.05, otherwise the halved one
    // holds. Written as a negation, the test also turns down a NaN.
    if (!(std::abs(length - found) < 0.01 * iChain.Radius)) length = found;
    nearest = (point - vertex).Magnitude();
    best = BorderPlace{in.Patch, length, point};
  }
  return best;
}

// In the plane through both places and the vertex, which is that of a missing flat face.
bool SolidRounderRun::MakeBorderEnd(Chain& ioChain, int iTip, Cluster& ioCluster) const {
  Tip& tip = ioChain.Tips[iTip];
  const std::optional<BorderPlace> first = LeaveSkin(ioChain, iTip, 0), second = LeaveSkin(ioChain, iTip, 1);
  // IsShort tells the caller that a contact doesn't reach the border. Crossings on different
  // patches fail too, but without this mark.
  tip.IsShort = !first || !second;
  if (tip.IsShort || first->Patch != second->Patch) return false;
  const StripSurface& surface = ioChain.Surfaces[first->Patch];
  const gp_Vec vertex = PointOf(tip.Vertex), between = second->Point - first->Point;
  gp_Vec normal = (first->Point - vertex) ^ (second->Point - vertex);
  if (normal.Magnitude() < 1e-3 * between.SquareMagnitude()) {  // the border goes straight on
    const BallStation& station = iTip ? ioChain.Way.Patches.back().Stations.back() : ioChain.Way.Patches.front().Stations.front();
    // Vertex and places lie nearly on one line and give no plane, so the plane takes the direction
    // between the places and the mean direction of the normals at this end.
    normal = between ^ (station.Normal[0] + station.Normal[1]);
  }
  if (normal.Magnitude() < 1e-12 * ioChain.Radius * ioChain.Radius) return false;
  tip.End.Places = CutPatchByPlane(surface, first->Point, normal.Normalized(), {first->Length, second->Length}, ioChain.Radius);
  if (tip.End.Places.empty()) return false;
  const auto pointAt = [&](const StripEnd::Place& iPlace) {
    const gp_Pnt2d place = surface.PlaceAt(iPlace.Across, iPlace.Length);
    return gp_Vec(surface.Surface->Value(place.X(), place.Y()).XYZ());
  };
  // Sums a fan of triangles from the vertex to the cut as a vector, whose length is the area and
  // whose direction is the normal.
  gp_Vec area;
  for (std::size_t k = 0; k + 1 < tip.End.Places.size(); ++k)
    area += ((pointAt(tip.End.Places[k]) - vertex) ^ (pointAt(tip.End.Places[k + 1]) - vertex)) / 2;
  const BallStation& station = ioChain.Way.Patches[first->Patch].Stations[0];
  // Turns the area along the way at tip 1 and against it at tip 0, before the sign of the chain is
  // applied.
  if (area * station.Along * (iTip ? 1 : -1) < 0) area.Reverse();
  ioCluster.Missing.push_back({vertex, area * ioChain.Of.Sign});
  // Comes last, since the surface and station used above are references into the chain that this
  // call may change.
  DropBeyond(ioChain, iTip, first->Patch);
  return true;
}
