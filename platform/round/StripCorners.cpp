/*
 * Finds where strips of a rounding end and builds the small faces that close them. A place on a
 * patch is a share across it from 0 to 1 and a length along it, and Newton loops move a guess of
 * it until two points coincide, reporting failure as false or an empty list. EndOnFace uses these
 * cuts to choose the patch on which a strip ends and then drops what lies beyond, while FindMitre
 * walks two patches at once. The face makers first put their edges in order with ArrangeRing, then
 * build wires whose sense fits the surface. Nothing is kept between calls, so a result rests on
 * the guesses handed in.
 */
#include "round/StripCorners.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>

#include "round/CurvesThrough.h"
#include "round/SmallSystem.h"

// Newton's method on six unknowns, the two parameters of each contact. Each contact is lifted
// along its normal by the signed radius, and the ball touches the three faces when the lifted
// points are one. The contacts move in place, so after a false answer they hold the last try and
// not the guess given.
bool TouchThreeFaces(const FaceNet& iNet, double iSignedRadius, BallContact (&ioContacts)[3], gp_Vec& oCentre) {
  constexpr int mostTurns = 30;
  const double size = std::abs(iSignedRadius);
  for (int turn = 0; turn < mostTurns; ++turn) {
    gp_Vec centre[3], u[3], v[3];
    double scale[6];
    for (int i = 0; i < 3; ++i) {
      const SurfacePoint at = iNet.Evaluate(ioContacts[i].Face, ioContacts[i].Params);
      if (!at.IsGood) return false;
      centre[i] = at.Point + at.Normal * iSignedRadius;
      // Columns are divided by the lengths of the derivatives, so that the steps solved for are
      // lengths in space. Otherwise an angle on one face and a length on another would be weighed
      // against each other.
      scale[2 * i] = at.U.Magnitude();
      scale[2 * i + 1] = at.V.Magnitude();
      u[i] = (at.U + at.NormalU * iSignedRadius) / scale[2 * i];
      v[i] = (at.V + at.NormalV * iSignedRadius) / scale[2 * i + 1];
    }
    double rows[6][7] = {}, step[6], gap = 0;
    // Three equations set contact 1 against contact 0, and three more set contact 2 against it.
    // Columns 0 and 1 belong to contact 0, 2 and 3 to contact 1, 4 and 5 to contact 2, and column
    // 6 is the right side.
    for (int other = 1; other < 3; ++other)
      for (int k = 0; k < 3; ++k) {
        double* const row = rows[3 * other - 3 + k];
        row[0] = u[0].Coord(k + 1);
        row[1] = v[0].Coord(k + 1);
        row[2 * other] = -u[other].Coord(k + 1);
        row[2 * other + 1] = -v[other].Coord(k + 1);
        row[6] = centre[other].Coord(k + 1) - centre[0].Coord(k + 1);
        gap = std::max(gap, std::abs(row[6]));
      }
    oCentre = (centre[0] + centre[1] + centre[2]) / 3;
    // The second term keeps the limit within reach of rounding errors for very small balls.
    if (gap < 1e-9 * size + 1e-10) return true;
    if (!SolveSmallSystem(rows, step)) return false;
    double longest = 0;
    for (const double each : step) longest = std::max(longest, std::abs(each));
    // A turn moves a contact by at most three radii along a parameter: with size 2 and a longest
    // step of 12 the share is 6 / 12 = 0.5. The same share goes to all six steps, which keeps
    // their direction. The tiny addend avoids a division by zero.
    const double share = std::min(1.0, 3 * size / (longest + 1e-300));
    for (int i = 0; i < 3; ++i)
      ioContacts[i].Params.Translate(gp_Vec2d(step[2 * i] / scale[2 * i], step[2 * i + 1] / scale[2 * i + 1]) * share);
  }
  return false;
}

// Grows a chain from the first edge, taking whichever remaining edge touches its open end.
// Vertices are compared by identity and not by position, so edges that merely end at the same
// point don't join. The orientations given are ignored, and new ones follow from the running
// order.
std::vector<TopoDS_Edge> ArrangeRing(std::vector<TopoDS_Edge> iEdges) {
  if (iEdges.empty()) return {};
  std::vector<TopoDS_Edge> ring{TopoDS::Edge(iEdges[0].Oriented(TopAbs_FORWARD))};
  iEdges.erase(iEdges.begin());
  while (!iEdges.empty()) {
    const TopoDS_Vertex end = TopExp::LastVertex(ring.back(), true);
    const auto next = std::ranges::find_if(iEdges, [&](const TopoDS_Edge& iEdge) {
      return TopExp::FirstVertex(iEdge).IsSame(end) || TopExp::LastVertex(iEdge).IsSame(end);
    });
    // Also reached where the chain has closed early and edges of another ring are left over.
    if (next == iEdges.end()) return {};
    // The vertices are asked for without orientation here, so this tells whether the edge's own
    // curve sets out from the open end.
    const bool isForward = TopExp::FirstVertex(*next).IsSame(end);
    ring.push_back(TopoDS::Edge(next->Oriented(isForward ? TopAbs_FORWARD : TopAbs_REVERSED)));
    iEdges.erase(next);
  }
  // A chain that used up its edges must also come back to where it began. A single closed edge
  // passes this test, too.
  if (!TopExp::LastVertex(ring.back(), true).IsSame(TopExp::FirstVertex(ring[0], true))) return {};
  return ring;
}

// The circle's axis is the cross product of both radii and its X direction is the first one, so
// parameter 0 lies at the first vertex and the angle between them at the second: a quarter turn
// gets the range 0 to pi / 2. The two must not lie in line with the centre, as no plane, and no
// direction, follows from that.
TopoDS_Edge MakeBallArc(const gp_Vec& iCentre, const TopoDS_Vertex& iFrom, const TopoDS_Vertex& iTo) {
  const gp_Vec from = gp_Vec(BRep_Tool::Pnt(iFrom).XYZ()) - iCentre, to = gp_Vec(BRep_Tool::Pnt(iTo).XYZ()) - iCentre;
  BRep_Builder make;
  TopoDS_Edge arc;
  make.MakeEdge(arc, new Geom_Circle(gp_Ax2(gp_Pnt(iCentre.XYZ()), gp_Dir(from ^ to), gp_Dir(from)), from.Magnitude()), 1e-7);
  make.Add(arc, iFrom.Oriented(TopAbs_FORWARD));
  make.Add(arc, iTo.Oriented(TopAbs_REVERSED));
  // The angle between two vectors lies between 0 and pi, which makes this the shorter way.
  make.Range(arc, 0, from.Angle(to));
  return arc;
}

// The ring as a wire, or turned round.
static TopoDS_Wire MakeRingWire(const std::vector<TopoDS_Edge>& iRing, bool iIsTurned) {
  // Turning round needs both the opposite order and reversed edges: a, b, c becomes c, b, a, each
  // of them reversed. Either alone would break the run from edge to edge.
  BRep_Builder make;
  TopoDS_Wire wire;
  make.MakeWire(wire);
  for (std::size_t k = 0; k < iRing.size(); ++k)
    make.Add(wire, iIsTurned ? TopoDS::Edge(iRing[iRing.size() - 1 - k].Reversed()) : iRing[k]);
  wire.Closed(true);
  return wire;
}

// Axes of a ball whose seam and poles lie far from a ring of nearly half its size: the seam behind what the ring surrounds, the
// poles where there is most room.
static gp_Ax3 FindRoomyAxes(const gp_Pnt& iCentre, const std::vector<gp_Vec>& iRing) {
  constexpr int turns = 36;
  gp_Vec area, sum;
  for (std::size_t k = 0; k < iRing.size(); ++k) {
    // Sums up to twice the vector area of the ring as seen from the centre. It stays meaningful
    // for a ring near a great circle, where the sum of the points nearly cancels out.
    area += iRing[k] ^ iRing[(k + 1) % iRing.size()];
    sum += iRing[k];
  }
  // The area vector may point to either side, depending on the running sense. The points' sum
  // tells on which side the ring bulges, and the axis is taken opposite to it.
  const gp_Ax2 behind(iCentre, gp_Dir(area * sum > 0 ? area.Reversed() : area));
  gp_Vec pole;
  double most = -1;
  for (int k = 0; k < turns; ++k) {
    // Poles are tried square to the seam's direction, 5 degrees apart. Half a turn is enough,
    // since a pole and its opposite count alike below.
    const gp_Vec way = gp_Vec(behind.XDirection()).Rotated(behind.Axis(), M_PI * k / turns);
    double room = 1;
    // The room is 1 less the cosine of the angle to the nearer pole, at the ring's closest point:
    // 0 at a pole, 1 on the equator.
    for (const gp_Vec& point : iRing) room = std::min(room, 1 - std::abs(point.Normalized() * way));
    if (room <= most) continue;
    most = room;
    pole = way;
  }
  return gp_Ax3(iCentre, gp_Dir(pole), behind.Direction());
}

// Builds the sphere first, then gives each arc a curve in the sphere's parameters, and last adds
// the wire, whose sense is known only from those curves. The curves are stored in the edges handed
// in, which share their data with the copies in the ring.
TopoDS_Face MakeBallFace(const gp_Vec& iCentre, double iRadius, double iSign, const std::vector<TopoDS_Edge>& iArcs) {
  const std::vector<TopoDS_Edge> ring = ArrangeRing(iArcs);
  if (ring.empty()) return {};
  const auto fromCentre = [&](const gp_Pnt& iPoint) { return gp_Vec(iPoint.XYZ()) - iCentre; };
  gp_Vec middle;
  for (const TopoDS_Edge& edge : ring) middle += fromCentre(BRep_Tool::Pnt(TopExp::FirstVertex(edge, true)));
  // Corners that balance about the centre show no side on which the face lies, so no axes could be
  // chosen from them.
  if (middle.Magnitude() < 1e-6 * iRadius) return {};
  // The seam lies behind, and one corner on the equator, far from the poles.
  const gp_Dir x(middle.Reversed());
  // Square to both the seam's direction and the first corner, which puts that corner on the
  // equator. Where the two are nearly in line the product has no useful direction, and some other
  // one square to the seam's serves.
  const gp_Vec z = gp_Vec(x) ^ fromCentre(BRep_Tool::Pnt(TopExp::FirstVertex(ring[0], true)));
  gp_Ax3 axes(gp_Pnt(iCentre.XYZ()), z.Magnitude() > 1e-3 * iRadius ? gp_Dir(z) : gp_Ax2(gp_Pnt(), x).XDirection(), x);
  std::vector<gp_Vec> points;
  for (const TopoDS_Edge& edge : ring) {
    constexpr int steps = 24;
    double from, to;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
    // Samples follow the running sense of the ring, as FindRoomyAxes joins each point to the next.
    // The last point of an edge is left to the edge after it.
    if (edge.Orientation() == TopAbs_REVERSED) std::swap(from, to);
    for (int j = 0; j < steps; ++j) points.push_back(fromCentre(curve->Value(from + (to - from) * j / steps)));
  }
  const auto isAtSeam = [&](const gp_Vec& iPoint) {  // or at a pole
    // The seam is the half circle on the side of X where Y is 0. For a radius of 10 this catches
    // points with X above 0 and Y between -2 and 2, whatever their height, so that those close to
    // a pole on that side count as well.
    return iPoint * axes.XDirection() > 0 && std::abs(iPoint * axes.YDirection()) < 0.2 * iRadius;
  };
  if (std::ranges::any_of(points, isAtSeam)) axes = FindRoomyAxes(gp_Pnt(iCentre.XYZ()), points);
  BRep_Builder make;
  TopoDS_Face face;
  const Handle(Geom_Surface) sphere = new Geom_SphericalSurface(axes, iRadius);
  make.MakeFace(face, sphere, 1e-7);
  const gp_Vec ex(axes.XDirection()), ey(axes.YDirection()), ez(axes.Direction());
  double area = 0;
  for (const TopoDS_Edge& edge : ring) {
    constexpr int steps = 96;
    double from, to;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
    std::vector<gp_Pnt2d> places;
    for (int j = 0; j <= steps; ++j) {
      const gp_Vec out = fromCentre(curve->Value(from + (to - from) * j / steps));
      // Longitudes are brought from -pi..pi into 0..2 pi, as -pi / 2 becomes 3 pi / 2. The jump
      // then falls on the seam, which the ring keeps clear of, and the curve through these places
      // has no break.
      const double longitude = std::atan2(out * ey, out * ex);
      places.emplace_back(longitude < 0 ? longitude + 2 * M_PI : longitude,
                          std::asin(std::clamp(out * ez / out.Magnitude(), -1.0, 1.0)));
    }
    // Twice the signed area in the parameter plane, positive where the ring runs counterclockwise.
    // Samples follow the curve's own sense, so a reversed edge counts negatively.
    for (int j = 0; j < steps; ++j)
      area += (places[j].XY() ^ places[j + 1].XY()) * (edge.Orientation() == TopAbs_FORWARD ? 1 : -1);
    // Must have the same range as the curve in space, since an edge uses one parameter for both.
    const Handle(Geom2d_Curve) onSphere = CurveThrough(places, from, to);
    double gap = 1e-7;
    for (int j = 0; j < steps; ++j) {
      // Measured halfway between the samples, where a curve through them strays most, and with
      // half as much again to spare. The edge's tolerance has to cover the distance between its
      // two curves.
      const double param = from + (to - from) * (j + 0.5) / steps;
      const gp_Pnt2d at = onSphere->Value(param);
      gap = std::max(gap, 1.5 * curve->Value(param).Distance(sphere->Value(at.X(), at.Y())));
    }
    make.UpdateEdge(edge, onSphere, face, gap);
  }
  make.Add(face, MakeRingWire(ring, area < 0));
  // A sphere's own normal looks outwards, so for the sign 1 the face is reversed to look to the
  // centre.
  return TopoDS::Face(face.Oriented(iSign < 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
}

// No curves in the plane's parameters are stored, as Open CASCADE derives them for planes itself.
// The point must lie in the edges' plane.
TopoDS_Face MakeFlatFace(const gp_Vec& iAt, const gp_Vec& iNormal, const std::vector<TopoDS_Edge>& iEdges) {
  const std::vector<TopoDS_Edge> ring = ArrangeRing(iEdges);
  if (ring.empty()) return {};
  gp_Vec area;
  for (const TopoDS_Edge& edge : ring) {
    constexpr int steps = 8;
    double from, to;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
    const auto at = [&](int iStep) { return gp_Vec(curve->Value(from + (to - from) * iStep / steps).XYZ()) - iAt; };
    // Chords sum up to twice the enclosed area along the normal. A unit square that runs clockwise
    // about the normal gives -2, and its wire is then turned round; eight chords are enough where
    // only the sign counts.
    for (int j = 0; j < steps; ++j) area += (at(j) ^ at(j + 1)) * (edge.Orientation() == TopAbs_FORWARD ? 1 : -1);
  }
  BRep_Builder make;
  TopoDS_Face face;
  make.MakeFace(face, new Geom_Plane(gp_Ax3(gp_Pnt(iAt.XYZ()), gp_Dir(iNormal))), 1e-7);
  make.Add(face, MakeRingWire(ring, area * iNormal < 0));
  return face;
}

// Moves a place of a patch along it to where the surface of a face cuts it there, from a guess of both. False where it doesn't.
static bool MeetFace(const FaceNet& iNet, const StripSurface& iPatch, double iSize, StripEnd::Place& ioPlace,
                     BallContact& ioOnFace) {
  // Newton's method with three unknowns: the length on the patch and both parameters on the face,
  // while the share across stays fixed. The face's borders aren't looked at, so the meeting may
  // lie on its surface outside of them. Both guesses are changed even where the answer is false.
  constexpr int mostTurns = 30;
  const BRepAdaptor_Surface& surface = *iNet.GetFace(ioOnFace.Face).Surface;
  for (int turn = 0; turn < mostTurns; ++turn) {
    const gp_Pnt2d place = iPatch.PlaceAt(ioPlace.Across, ioPlace.Length);
    gp_Pnt onPatch, there;
    gp_Vec patchU, patchV, u, v;
    iPatch.Surface->D1(place.X(), place.Y(), onPatch, patchU, patchV);
    surface.D1(ioOnFace.Params.X(), ioOnFace.Params.Y(), there, u, v);
    // On a round patch the length runs along U and has to be scaled from the parameter; on others
    // it runs along V as it is.
    const gp_Vec along = iPatch.IsRound() ? patchU * iPatch.Scale : patchV, gap(onPatch, there);
    if (gap.Magnitude() < 1e-9 * iSize + 1e-10) return true;
    const double scaleU = u.Magnitude(), scaleV = v.Magnitude();
    double rows[3][4], step[3];
    for (int k = 0; k < 3; ++k) {
      rows[k][0] = along.Coord(k + 1);
      rows[k][1] = -u.Coord(k + 1) / scaleU;
      rows[k][2] = -v.Coord(k + 1) / scaleV;
      rows[k][3] = gap.Coord(k + 1);
    }
    if (!SolveSmallSystem(rows, step)) return false;
    const double longest = std::max({std::abs(step[0]), std::abs(step[1]), std::abs(step[2])});
    // At most two radii in a turn, so that a poor guess doesn't throw the place far off to another
    // branch of the cut.
    const double share = std::min(1.0, 2 * iSize / (longest + 1e-300));
    ioPlace.Length += share * step[0];
    ioOnFace.Params.Translate(gp_Vec2d(step[1] / scaleU, step[2] / scaleV) * share);
  }
  return false;
}

// The places at equal steps across where the surface of a face cuts a patch, from a guess of both. Empty where it doesn't.
static std::vector<StripEnd::Place> CutPatchByFace(const FaceNet& iNet, const StripSurface& iPatch, double iSize,
                                                   const BallContact& iOnFace, double iLength) {
  constexpr int pieces = 32;
  std::vector<StripEnd::Place> places;
  StripEnd::Place place{0, iLength};
  BallContact onFace = iOnFace;
  // Each place starts from the one found before it, which keeps the 33 places on one branch of the
  // cut. A single failure drops them all, as a gap would leave the end without a curve.
  for (int j = 0; j <= pieces; ++j) {
    place.Across = double(j) / pieces;
    if (!MeetFace(iNet, iPatch, iSize, place, onFace)) return {};
    places.push_back(place);
  }
  return places;
}

// MeetFace may run past the ends of a patch, so its places are checked afterwards. The slack lets
// a cut right at an end count: for size 5 and length 10 it allows lengths from -0.000005 to
// 10.000005.
static bool IsOnPatch(const StripSurface& iPatch, const std::vector<StripEnd::Place>& iPlaces, double iSize) {
  return std::ranges::all_of(iPlaces, [&](const StripEnd::Place& iPlace) {
    return iPlace.Length > -1e-6 * iSize && iPlace.Length < iPatch.Length + 1e-6 * iSize;
  });
}

bool EndOnNextFace(const FaceNet& iNet, const StripSurface& iPatch, double iSize, int iNext, const gp_Vec& iAt,
                   const gp_Vec& iBeyond, std::vector<StripEnd::Place>& ioPlaces) {
  // Works on a copy, so that a failure halfway leaves the caller's places as they were.
  std::vector<StripEnd::Place> places = ioPlaces;
  for (StripEnd::Place& place : places) {
    const gp_Pnt2d onPatch = iPatch.PlaceAt(place.Across, place.Length);
    const gp_Vec point(iPatch.Surface->Value(onPatch.X(), onPatch.Y()).XYZ());
    if ((point - iAt) * iBeyond <= 0) continue;
    BallContact onNext{iNext, iNet.FindFoot(iNext, point)};
    const double before = place.Length;
    // A place that moves more than two radii has met some other part of the next surface, and not
    // its smooth continuation.
    if (!MeetFace(iNet, iPatch, iSize, place, onNext) || std::abs(place.Length - before) > 2 * iSize) return false;
  }
  if (!IsOnPatch(iPatch, places, iSize)) return false;
  ioPlaces = places;
  return true;
}

// How far a point lies off a face's surface, on the side of its normal. The place below it is found from one near it.
static double HeightOver(const FaceNet& iNet, BallContact& ioFoot, const gp_Vec& iPoint, double iSize) {
  constexpr int mostTurns = 12;
  double height = 0;
  for (int turn = 0; turn < mostTurns; ++turn) {
    const SurfacePoint at = iNet.Evaluate(ioFoot.Face, ioFoot.Params);
    // A height of 0 has no sign, so CrossFace sees no crossing at such a place.
    if (!at.IsGood) return 0;
    const gp_Vec gap = iPoint - at.Point, beside = gap - at.Normal * (gap * at.Normal);
    height = gap * at.Normal;
    // Slides the foot by the part of the gap that lies in the tangent plane. What is left then
    // points along the normal, and its length is the height.
    ioFoot.Params.Translate(at.ParamsOf(beside));
    if (beside.Magnitude() < 1e-4 * iSize) break;
  }
  return height;
}

// Where the first track of a patch passes through the surface of a face, from a place on both sides of it that is near: the
// nearest one each way. A surface that it meets at a small angle may be far.
static std::vector<std::pair<double, BallContact>> CrossFace(const FaceNet& iNet, const StripSurface& iPatch, double iSize,
                                                             const BallContact& iOnFace, double iLength) {
  constexpr double reach = 40, firstStep = 0.2, growth = 1.1;  // in radii
  std::vector<std::pair<double, BallContact>> crossings;
  const auto heightAt = [&](double iAt, BallContact& ioFoot) {
    const gp_Pnt2d place = iPatch.PlaceAt(0, iAt);
    return HeightOver(iNet, ioFoot, gp_Vec(iPatch.Surface->Value(place.X(), place.Y()).XYZ()), iSize);
  };
  // The foot starts afresh for each way and is then carried from step to step, so that it stays
  // below the moving point.
  for (const int way : {-1, 1}) {
    BallContact foot = iOnFace;
    double before = heightAt(iLength, foot), step = firstStep * iSize;
    // Steps grow by a tenth each, so 40 radii take 32 of them, where equal steps of 0.2 would need
    // 200. A start off the patch finds nothing.
    for (double at = iLength; std::abs(at - iLength) < reach * iSize && at >= 0 && at <= iPatch.Length; step *= growth) {
      at += way * step;
      const double height = heightAt(std::clamp(at, 0.0, iPatch.Length), foot);
      if (height * before < 0) {
        // Goes back in proportion to the heights on both sides: with 3 before, -1 now and a step
        // of 0.4 it returns by 0.4 * 1 / 4 = 0.1. This is a guess for MeetFace to make exact.
        crossings.emplace_back(at - way * step * std::abs(height) / (std::abs(height) + std::abs(before)), foot);
        break;
      }
      before = height;
    }
  }
  std::ranges::sort(crossings, {}, [&](const auto& iCrossing) { return std::abs(iCrossing.first - iLength); });
  return crossings;
}

namespace {

// The length counts from the start of that patch and not of the strip.
struct PatchPlace {
  int Patch = 0;
  double Length = 0;
};

// Where the strip passes a point first, on its way from where the ball set out to an end. Beyond its end it may come round again.
PatchPlace PassPoint(const BallStrip& iStrip, const std::vector<StripSurface>& iSurfaces, const gp_Pnt& iPoint, bool iIsLast) {
  constexpr int samples = 64;
  struct Sample {
    PatchPlace Place;
    double Away;
  };
  std::vector<Sample> way;
  double run = 0, nearest = 1e300;
  for (int p = 0; p < int(iSurfaces.size()); ++p) {
    const StripSurface& surface = iSurfaces[p];
    for (int j = 0; j <= samples; ++j) {
      const double length = surface.Length * j / samples;
      // Keeps the part from the ball's start towards the end asked for. With a start at 0 or below
      // the whole strip is searched for either end.
      if ((run + length < iStrip.StartLength) == iIsLast && iStrip.StartLength > 0) continue;
      const gp_Pnt2d place = surface.PlaceAt(0, length);
      way.push_back({{p, length}, surface.Surface->Value(place.X(), place.Y()).Distance(iPoint)});
      nearest = std::min(nearest, way.back().Away);
    }
    run += surface.Length;
  }
  // Without samples on that side the strip's own outermost place stands in.
  if (way.empty()) return {iIsLast ? int(iSurfaces.size()) - 1 : 0, iIsLast ? iSurfaces.back().Length : 0};
  // For the first end the way runs backwards, so that it leads from the start outwards here as
  // well.
  if (!iIsLast) std::ranges::reverse(way);
  // The first approach within a radius of the best is taken, then followed down to its nearest
  // sample. With radius 2 and distances 5, 2.8, 2.1, 2.4 and later 1, the reach is 3 and the
  // sample at 2.1 wins, though the strip comes nearer afterwards.
  const double reach = nearest + iStrip.Patches[0].Stations[0].Radius;
  auto first = std::ranges::find_if(way, [&](const Sample& iSample) { return iSample.Away <= reach; });
  while (first + 1 != way.end() && (first + 1)->Away <= first->Away) ++first;
  return first->Place;
}

}  // namespace

void DropPatchesBeyond(int iPatch, bool iIsLast, BallStrip& ioStrip, std::vector<StripSurface>& ioSurfaces) {
  // The start is measured from the strip's beginning, which moves when patches in front go: with
  // lengths 4, 6 and 5, a start at 12 and patch 2 kept it becomes 2. This comes first, as the
  // lengths are lost with the patches.
  for (int p = 0; p < iPatch && !iIsLast; ++p) ioStrip.StartLength -= ioStrip.Patches[p].Length.back();
  // Patches and surfaces are matched by index, so both lists must be cut alike.
  const auto keep = [&](auto& ioList) {
    if (iIsLast)
      ioList.resize(iPatch + 1);
    else
      ioList.erase(ioList.begin(), ioList.begin() + iPatch);
  };
  keep(ioStrip.Patches);
  keep(ioSurfaces);
}

// How far the ends of a strip's tracks lie beyond their walls.
static double LengthBeyondWalls(const FaceNet& iNet, const BallPatch& iPatch, const StripSurface& iSurface,
                                const std::vector<StripEnd::Place>& iPlaces) {
  double length = 0;
  for (const int wall : {0, 1}) {
    const StripEnd::Place& end = wall == 0 ? iPlaces.front() : iPlaces.back();
    const gp_Pnt2d place = iSurface.PlaceAt(end.Across, end.Length);
    const int face = iPatch.Stations[0].On[wall].Face;
    const gp_Pnt2d foot = iNet.FindFoot(face, gp_Vec(iSurface.Surface->Value(place.X(), place.Y()).XYZ()));
    // An end within its wall adds nothing; otherwise the distance to the wall's nearest border
    // counts, and the larger of the two ends decides.
    if (iNet.IsInside(face, foot, 0)) continue;
    double nearest = 1e300;
    for (const int border : iNet.GetFace(face).Borders) nearest = std::min(nearest, iNet.DistanceTo(border, foot));
    length = std::max(length, nearest);
  }
  return length;
}

StripCap EndOnFace(const FaceNet& iNet, const std::vector<BallContact>& iFaces, const gp_Pnt& iNear, bool iIsLast,
                   BallStrip& ioStrip, std::vector<StripSurface>& ioSurfaces) {
  // Searches from the patch nearest to the point, first with that place as the guess, then with
  // the crossings of CrossFace. The strip is changed only once a face is found; otherwise the cap
  // returns without one.
  const PatchPlace home = PassPoint(ioStrip, ioSurfaces, iNear, iIsLast);
  StripCap cap;
  // There, or where the strip goes on smoothly.
  for (const bool isFar : {false, true})
    for (const int aside : {0, 1, -1, -2, -3}) {
      // One patch further out is tried before those further in. For the last end with home 2 of 5
      // patches the order is 2, 3, 1, 0, and for the first end 2, 1, 3, 4.
      const int at = home.Patch + (iIsLast ? aside : -aside);
      // Once a cut was found past the strip's outer end the wider search is left out, as the strip
      // is then known to be too short.
      if (at < 0 || at >= int(ioSurfaces.size()) || (isFar && cap.IsBeyond)) continue;
      const StripSurface& surface = ioSurfaces[at];
      const double size = ioStrip.Patches[at].Stations[0].Radius;
      // On another patch the guess is the end that lies towards home.
      const double from = at == home.Patch ? home.Length : at > home.Patch ? 0 : surface.Length;
      // Of faces that go on into each other the one beyond which no wall ends.
      double least = 1e300;
      for (const BallContact& face : iFaces) {
        std::vector<std::pair<double, BallContact>> guesses{{from, face}};
        if (isFar) guesses = CrossFace(iNet, surface, size, face, from);
        for (const auto& [length, onFace] : guesses) {
          const std::vector<StripEnd::Place> places = CutPatchByFace(iNet, surface, size, onFace, length);
          if (places.empty()) continue;
          if (!IsOnPatch(surface, places, size)) {
            // A cut off an inner patch says nothing of this kind, as the next patch may hold it.
            cap.IsBeyond = cap.IsBeyond || at == (iIsLast ? int(ioSurfaces.size()) - 1 : 0);
            continue;
          }
          const double beyond = iFaces.size() > 1 ? LengthBeyondWalls(iNet, ioStrip.Patches[at], surface, places) : 0;
          // A later face must be better by a clear margin, so that the order given decides between
          // equals.
          if (beyond < least - 1e-3 * size) {
            least = beyond;
            cap.Face = face.Face;
            cap.Places = places;
          }
          // The guesses come nearest first, so the first that yields a cut on the patch is enough
          // for this face.
          break;
        }
      }
      if (cap.Face < 0) continue;
      DropPatchesBeyond(at, iIsLast, ioStrip, ioSurfaces);
      cap.IsBeyond = false;
      return cap;
    }
  return cap;
}

namespace {

// A point of a patch with its derivatives by the share across and by the length, whichever
// parameters the surface uses for them.
struct PatchPoint {
  gp_Vec Point, Across, Along;
};
PatchPoint EvaluatePatch(const StripSurface& iPatch, const StripEnd::Place& iPlace) {
  const gp_Pnt2d place = iPatch.PlaceAt(iPlace.Across, iPlace.Length);
  gp_Pnt point;
  gp_Vec u, v;
  iPatch.Surface->D1(place.X(), place.Y(), point, u, v);
  // The share runs from 0 to 1 over this parameter width, so a derivative by the share is that by
  // the parameter times the width.
  const double width = iPatch.Across[1] - iPatch.Across[0];
  return iPatch.IsRound() ? PatchPoint{gp_Vec(point.XYZ()), v * width, u * iPatch.Scale}
                          : PatchPoint{gp_Vec(point.XYZ()), u * width, v};
}

// Counts from the common wall on both sides, so that equal shares lie equally far from it: where
// that is wall 1, a share of 0.25 becomes 0.75.
double ShareFrom(const MitreSide& iSide, double iShare) { return iSide.CommonWall == 0 ? iShare : 1 - iShare; }

// Moves two places until they are one point: along both patches, and across the second unless both stay on their tracks.
bool MeetAt(const MitreSide& iFirst, StripEnd::Place& ioFirst, const MitreSide& iSecond, StripEnd::Place& ioSecond,
            bool iIsOnTracks, double iSize) {
  constexpr int mostTurns = 40;
  for (int turn = 0; turn < mostTurns; ++turn) {
    const PatchPoint a = EvaluatePatch(*iFirst.Patch, ioFirst), b = EvaluatePatch(*iSecond.Patch, ioSecond);
    const gp_Vec gap = b.Point - a.Point;
    if (gap.Magnitude() < 1e-8 * iSize + 1e-10) return true;
    // On the common face both may be tangent to it: only the tracks cross there.
    const gp_Vec third = iIsOnTracks ? (a.Along ^ b.Along) / iSize : b.Across / iSize * -1;
    double rows[3][4], step[3];
    for (int k = 0; k < 3; ++k) {
      rows[k][0] = a.Along.Coord(k + 1);
      rows[k][1] = -b.Along.Coord(k + 1);
      rows[k][2] = third.Coord(k + 1);
      rows[k][3] = gap.Coord(k + 1);
    }
    if (!SolveSmallSystem(rows, step)) return false;
    const double longest = std::max({std::abs(step[0]), std::abs(step[1]), std::abs(iIsOnTracks ? 0 : step[2])});
    const double damp = std::min(1.0, 0.5 * iSize / (longest + 1e-300));
    ioFirst.Length += damp * step[0];
    ioSecond.Length += damp * step[1];
    // The column was divided by the size to make its step a length, so the share gets it back
    // divided once more.
    if (!iIsOnTracks) ioSecond.Across += damp * step[2] / iSize;
  }
  return false;
}

}  // namespace

bool CrossTracks(MitreSide& ioFirst, MitreSide& ioSecond, double iSize) {
  StripEnd::Place first{ShareFrom(ioFirst, 0), ioFirst.Length}, second{ShareFrom(ioSecond, 0), ioSecond.Length};
  if (!MeetAt(ioFirst, first, ioSecond, second, true, iSize)) return false;
  // Written before the check of the patches, so a false answer may still come with new lengths.
  ioFirst.Length = first.Length;
  ioSecond.Length = second.Length;
  return IsOnPatch(*ioFirst.Patch, {first}, iSize) && IsOnPatch(*ioSecond.Patch, {second}, iSize);
}

bool FindMitre(MitreSide& ioFirst, MitreSide& ioSecond, double iSize) {
  constexpr int pieces = 32;
  ioFirst.Places.clear();
  ioSecond.Places.clear();
  StripEnd::Place first{ShareFrom(ioFirst, 0), ioFirst.Length}, second{ShareFrom(ioSecond, 0), ioSecond.Length};
  // Starts where the tracks cross on the common face and goes on to the other walls, each pair of
  // places guessed from the one before. The first strip's share is set, the second one's is solved
  // for. A failure on the way leaves the lists partly filled.
  for (int j = 0; j <= pieces; ++j) {
    const double share = double(j) / pieces;
    first.Across = ShareFrom(ioFirst, share);
    if (j > 0) second.Across = ShareFrom(ioSecond, share);  // strips of one ball go down alike
    if (!MeetAt(ioFirst, first, ioSecond, second, j == 0, iSize)) return false;
    ioFirst.Places.push_back(first);
    ioSecond.Places.push_back(second);
  }
  // The other walls meet at the edge between them.
  return std::abs(second.Across - ShareFrom(ioSecond, 1)) < 1e-4 && IsOnPatch(*ioFirst.Patch, ioFirst.Places, iSize) &&
         IsOnPatch(*ioSecond.Patch, ioSecond.Places, iSize);
}

// One unknown for each share, the length, found by Newton's method on the distance to the plane.
// The normal must have length 1 for that distance to be true.
std::vector<StripEnd::Place> CutPatchByPlane(const StripSurface& iPatch, const gp_Vec& iAt, const gp_Vec& iNormal,
                                             const double (&iLengths)[2], double iSize, int iPieces) {
  constexpr int mostTurns = 30;
  std::vector<StripEnd::Place> places;
  for (int j = 0; j <= iPieces; ++j) {
    const double share = double(j) / iPieces;
    // The guess runs evenly between the tracks: with lengths 2 and 6 a share of 0.25 starts at 3.
    StripEnd::Place place{share, iLengths[0] + share * (iLengths[1] - iLengths[0])};
    bool isMet = false;
    for (int turn = 0; turn < mostTurns && !isMet; ++turn) {
      const PatchPoint at = EvaluatePatch(iPatch, place);
      const double away = (at.Point - iAt) * iNormal, way = at.Along * iNormal;
      isMet = std::abs(away) < 1e-9 * iSize + 1e-10;
      // Where the patch runs nearly within the plane a tiny distance would give a huge step, so
      // there is no usable cut.
      if (std::abs(way) < 1e-3) return {};
      // The distance over its growth per length: 0.6 away at a rate of 0.8 takes the place back by
      // 0.75.
      if (!isMet) place.Length -= away / way;
    }
    if (!isMet) return {};
    places.push_back(place);
  }
  return IsOnPatch(iPatch, places, iSize) ? places : std::vector<StripEnd::Place>();
}
