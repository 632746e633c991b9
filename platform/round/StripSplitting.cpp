/*
 * Cuts the faces of a strip with tool faces and remembers, for faces, edges and vertices, the
 * pieces they became. The constructor does the work: it gathers the tools near the strip, tries to
 * cut short parts of the patches in parallel, and falls back to one cut of the whole strip if that
 * fails. Both ways fill the same map, which PiecesOf reads and Exchange carries over to replaced
 * cells. Before an intersection, a set of geometric tests sorts out pairs of cells that merely
 * touch or coincide, as the engine is slow on these.
 */
#include "round/StripSplitting.h"

#include <BOPAlgo_BuilderFace.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_BSplineSurface.hxx>
#include <OSD_Parallel.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>
#include <numeric>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "round/PlaceBoxes.h"
#include "round/ReachOfCells.h"
#include "round/ShorterFaces.h"

namespace {

// Null where a free surface has no curve of this edge; Take relies on that to see whether a curve
// must still be added.
Handle(Geom2d_Curve) CurveOn(const TopoDS_Edge& iEdge, const Handle(Geom_Surface) & iSurface) {
  double first, last;
  return BRep_Tool::CurveOnSurface(iEdge, iSurface, {}, first, last);
}

// Also of a part of the edge.
Handle(Geom_Curve) CurveOf(const TopoDS_Edge& iEdge) {
  // The place is dropped and the stored handle returned, so that curves can be compared by handle:
  // an edge shortened from another still has the same curve.
  TopLoc_Location place;
  double first, last;
  return BRep_Tool::Curve(iEdge, place, first, last);
}

// As they are made for free strips: cubic pieces along, each with four rows of poles.
Handle(Geom_BSplineSurface) FreeSurfaceOf(const TopoDS_Face& iFace) {
  const Handle(Geom_BSplineSurface) surface = Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(iFace));
  // With doubled inner knots, a cubic has twice as many rows as knots: 4 knots make 3 pieces and 8
  // rows. Neighbouring pieces share two rows, which FindSpans uses to pick the poles of one piece.
  const bool isFree = !surface.IsNull() && surface->VDegree() == 3 && surface->NbVPoles() == 2 * surface->NbVKnots();
  return isFree ? surface : nullptr;
}

// The cells of one argument aren't cut with each other.
TopTools_ListOfShape AsOne(const std::vector<TopoDS_Face>& iFaces) {
  TopoDS_Compound all;
  BRep_Builder().MakeCompound(all);
  for (const TopoDS_Face& face : iFaces) BRep_Builder().Add(all, face);
  TopTools_ListOfShape list;
  list.Append(all);
  return list;
}

// Those that come near the strip, as far as they do: far ones take as long, however little their boxes have in common with its
// own.
std::vector<TopoDS_Face> FindNear(const std::vector<TopoDS_Face>& iTools, const StripFaces& iStrip, double iReach) {
  std::vector<Bnd_Box> strip;
  // Several boxes over a face follow a bent strip more closely than one would, so fewer tools are
  // taken for near.
  for (const TopoDS_Face& face : iStrip.Faces) std::ranges::copy(BoxesOver(face), std::back_inserter(strip));
  for (Bnd_Box& box : strip) box.Enlarge(iReach);
  std::vector<TopoDS_Face> near;
  for (const TopoDS_Face& tool : iTools)
    if (IsAnyMeeting(BoxesOver(tool), strip)) std::ranges::copy(PartsNear(tool, strip), std::back_inserter(near));
  return near;
}

// A strip over an older fillet of the same radius lies in that: there both have a common area, and no line for the engine to
// find. It looks for one for half a minute, unless both are plain.
bool IsWithin(const TopoDS_Face& iPart, const TopoDS_Face& iFace, double iHair) {
  // Tests 5 by 5 points over the part's range of parameters against the untrimmed surface of the
  // other face. One point farther off than the hair is enough to say no; the border of the other
  // face plays no part.
  constexpr int samples = 4;
  const BRepAdaptor_Surface part(iPart), surface(iFace, false);
  // The types up to the torus are the elementary ones: plane, cylinder, cone, sphere and torus. If
  // both faces are of these, or the other one is a plane, the pair is left to the engine.
  if (surface.GetType() == GeomAbs_Plane || std::max(part.GetType(), surface.GetType()) <= GeomAbs_Torus) return false;
  ShapeAnalysis_Surface feet(BRep_Tool::Surface(iFace));
  for (int i = 0; i <= samples; ++i)
    for (int j = 0; j <= samples; ++j) {
      const double share = double(i) / samples, other = double(j) / samples;
      const gp_Pnt point = part.Value((1 - share) * part.FirstUParameter() + share * part.LastUParameter(),
                                      (1 - other) * part.FirstVParameter() + other * part.LastVParameter());
      if (feet.Value(feet.ValueOfUV(point, iHair)).Distance(point) > iHair) return false;
    }
  return true;
}

// An edge may come down to a free strip and touch it at its end, as the border of a wall does that goes on above the strip's
// track. There is nothing to cut, and along a long strip the engine looks for it for seconds.
bool TouchesAtEndOnly(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iHair) {
  // Measures signed gaps at 17 places, starting from the end nearer to the surface. They have to
  // grow by at least a hair from each place to the next and stay on the side of the far end. With
  // a hair of 0.01, gaps of 0, 0.1, 0.3 pass, but 0, 0.1, 0.105 don't.
  constexpr int samples = 16;
  if (BRep_Tool::Degenerated(iEdge) || BRepAdaptor_Surface(iFace, false).GetType() <= GeomAbs_Torus) return false;
  const BRepAdaptor_Curve curve(iEdge);
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  ShapeAnalysis_Surface feet(surface);
  const auto findGap = [&](int iSample, gp_Pnt2d& ioFoot, bool iIsFirst = false) {  // negative behind the surface
    const double share = double(iSample) / samples;
    const gp_Pnt point = curve.Value((1 - share) * curve.FirstParameter() + share * curve.LastParameter());
    // The first foot is searched from scratch, later ones from the foot before. The samples
    // therefore have to be visited in order along the edge.
    ioFoot = iIsFirst ? feet.ValueOfUV(point, iHair) : feet.NextValueOfUV(ioFoot, point, iHair);
    gp_Pnt nearest;
    gp_Vec along, across;
    surface->D1(ioFoot.X(), ioFoot.Y(), nearest, along, across);
    return std::copysign(nearest.Distance(point), gp_Vec(nearest, point) * (along ^ across));
  };
  gp_Pnt2d feetOfEnds[2];
  const double ends[2] = {findGap(0, feetOfEnds[0], true), findGap(samples, feetOfEnds[1], true)};
  const int nearer = std::abs(ends[0]) < std::abs(ends[1]) ? 0 : 1;
  double before = ends[nearer];
  // An end within a hair counts as touching, whatever its sign. If even the nearer end is farther
  // away, both ends must lie on the same side, or the edge passes through the surface.
  if (std::abs(before) > iHair && before * ends[1 - nearer] <= 0) return false;
  for (int k = 1; k <= samples; ++k) {  // farther and farther away, on one side
    const double gap = findGap(nearer == 0 ? k : samples - k, feetOfEnds[nearer]);
    if (gap * ends[1 - nearer] <= 0 || std::abs(gap) < std::abs(before) + iHair) return false;
    before = gap;
  }
  return true;
}

// An edge that lies on a wall may cross the track of a free strip there and go on above the strip, which it touches at the track
// alone. What cuts the track is all there is to cut, and the engine looks for a second or two.
bool TouchesAtTrackOnly(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iHair) {
  // Follows the edge at 17 places, finds the one step in which it passes a track, and narrows that
  // down by halving. It is a mere touch if the edge there lies within a hair of the surface and
  // runs nearly along it.
  constexpr int samples = 16, halvings = 24;
  constexpr double leastTurn = 1e-3;
  if (BRep_Tool::Degenerated(iEdge) || BRepAdaptor_Surface(iFace, false).GetType() <= GeomAbs_Torus) return false;
  const BRepAdaptor_Curve curve(iEdge);
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  double tracks[2], ends[2];
  // The first parameter runs from track to track, the second from end to end of the strip.
  surface->Bounds(tracks[0], tracks[1], ends[0], ends[1]);
  ShapeAnalysis_Surface feet(surface);
  gp_Pnt2d foot;
  struct Place {
    double Gap;  // negative behind the surface
    bool IsBeyondTrack, IsBeyondEnd;
    double Turn;  // of the edge out of the surface
  };
  const auto placeAt = [&](double iShare, bool iIsFirst = false) -> Place {
    gp_Pnt point, nearest;
    gp_Vec way, across, along;
    curve.D1((1 - iShare) * curve.FirstParameter() + iShare * curve.LastParameter(), point, way);
    foot = iIsFirst ? feet.ValueOfUV(point, iHair) : feet.NextValueOfUV(foot, point, iHair);
    surface->D1(foot.X(), foot.Y(), nearest, across, along);
    const gp_Vec normal = across ^ along, gap(nearest, point);
    const double size = normal.Magnitude();
    // Without a normal or a direction nothing can be told. Being beyond an end makes the sampling
    // loop refuse the edge, and a turn of 1 does the same for the final test at the crossing.
    if (size == 0 || way.Magnitude() == 0) return {0, false, true, 1};
    const auto isAtAny = [](double iParam, const double(&iBounds)[2]) {
      return std::min(iParam - iBounds[0], iBounds[1] - iParam) < 1e-9 * (iBounds[1] - iBounds[0]);
    };
    // A foot can't leave the surface, so for a point past a track it stays on the border. What
    // tells such a point from one straight above the border is a sideways offset of more than a
    // hair.
    return {gap * normal / size, isAtAny(foot.X(), tracks) && std::abs(gap * across) > iHair * across.Magnitude(),
            isAtAny(foot.Y(), ends), std::abs(way * normal) / (size * way.Magnitude())};
  };
  double above = 0, beyond = 0;  // next to each other
  int changes = 0;
  double side = 0;
  Place last{};
  for (int k = 0; k <= samples; ++k) {
    const double share = double(k) / samples;
    const Place place = placeAt(share, k == 0);
    // Above the strip the edge has to keep clear of it and on one side. The side is still 0 at the
    // first place, so the first gap can't be refused for its sign.
    if (place.IsBeyondEnd || (!place.IsBeyondTrack && (std::abs(place.Gap) < iHair || place.Gap * side < 0))) return false;
    if (!place.IsBeyondTrack) side = place.Gap;
    if (k > 0 && place.IsBeyondTrack != last.IsBeyondTrack) {
      ++changes;
      // The two places of this step, sorted by which one is still above the strip and not by their
      // order along the edge.
      above = place.IsBeyondTrack ? share - 1. / samples : share;
      beyond = place.IsBeyondTrack ? share : share - 1. / samples;
    }
    last = place;
  }
  // Without a change the edge never passes a track; with more than one it passes more than once,
  // and a single crossing wouldn't tell enough.
  if (changes != 1) return false;
  // The bracket starts as 1/16 of the edge's range; 24 halvings leave about 4e-9 of it.
  for (int k = 0; k < halvings; ++k) {
    const double middle = (above + beyond) / 2;
    (placeAt(middle).IsBeyondTrack ? beyond : above) = middle;
  }
  // The place still above the strip is used, as its foot isn't held back by the border and its gap
  // is a true distance from the surface.
  const Place crossing = placeAt(above);
  return std::abs(crossing.Gap) < iHair && crossing.Turn < leastTurn;
}

// A fillet may touch another one, or the wall of a bore or boss, along a whole circle round their common axis. There is nothing
// to cut, and the engine looks for it for minutes.
bool TouchInCircle(const TopoDS_Face& iFace, const TopoDS_Face& iOther, double iHair) {
  // Compares whole surfaces of revolution, whatever part of them the faces cover. All is reduced
  // to the half plane through the axis, where a torus is a circle and a cylinder a line.
  const BRepAdaptor_Surface surface(iFace, false), other(iOther, false);
  // With the torus second, the faces change places once; with no torus at all the answer is no, so
  // this can't go on calling itself.
  if (surface.GetType() != GeomAbs_Torus) return other.GetType() == GeomAbs_Torus && TouchInCircle(iOther, iFace, iHair);
  const gp_Torus ring = surface.Torus();
  const gp_Dir& axis = ring.Axis().Direction();
  const auto isRoundAxis = [&](const gp_Ax1& iAxis, double iRadius) {
    // The angle allowed shrinks with the radius, so that a tilt moves the circle by no more than
    // about a hair. An axis pointing the opposite way is parallel, too. The cross product with the
    // unit axis gives the distance between the axes.
    return axis.IsParallel(iAxis.Direction(), iHair / iRadius) &&
           gp_Vec(ring.Location(), iAxis.Location()).Crossed(axis).Magnitude() < iHair;
  };
  // Stays this large for a surface that is neither torus nor cylinder, so that the last comparison
  // fails.
  double gap = 1e300;  // from the middle of the tube
  if (other.GetType() == GeomAbs_Torus) {
    const gp_Torus next = other.Torus();
    if (!isRoundAxis(next.Axis(), next.MajorRadius())) return false;
    const double along = gp_Vec(ring.Location(), next.Location()) * axis;
    // Distance between the centres of both tubes, less the radius of the other. Major radii 10 and
    // 15 at one height with a minor radius of 3 on the other leave 2, which is a touch if this
    // tube's radius is 2. Tubes that touch one inside the other don't meet this test.
    gap = std::hypot(ring.MajorRadius() - next.MajorRadius(), along) - next.MinorRadius();
  } else if (other.GetType() == GeomAbs_Cylinder) {
    const gp_Cylinder wall = other.Cylinder();
    if (!isRoundAxis(wall.Axis(), wall.Radius())) return false;
    gap = std::abs(ring.MajorRadius() - wall.Radius());
  }
  return std::abs(gap - ring.MinorRadius()) < iHair;
}

// Fillets round two axes may have a corner in common where they touch, and lie on one side of each other everywhere else. The
// engine looks for a line between them without end.
bool TouchInCorner(const TopoDS_Face& iFace, const TopoDS_Face& iOther, double iHair) {
  // Takes 13 by 13 points of the first face and measures how far they lie inside or outside the
  // tube of the whole second torus. As the result depends on which face is sampled, Split asks
  // both ways round.
  constexpr int steps = 12;
  const BRepAdaptor_Surface one(iFace), other(iOther, false);
  if (one.GetType() != GeomAbs_Torus || other.GetType() != GeomAbs_Torus) return false;
  const gp_Torus ring = other.Torus();
  double low = 0, high = 0;
  for (int i = 0; i <= steps; ++i)
    for (int k = 0; k <= steps; ++k) {
      const double u = one.FirstUParameter() + (one.LastUParameter() - one.FirstUParameter()) * i / steps,
                   v = one.FirstVParameter() + (one.LastVParameter() - one.FirstVParameter()) * k / steps;
      const gp_Vec way(ring.Location(), one.Value(u, v));
      const double along = way * gp_Vec(ring.Axis().Direction());
      // Rounding can make the difference slightly negative for a point on the axis, and the root
      // would then be no number.
      const double gap = std::hypot(std::sqrt(std::max(0., way.SquareMagnitude() - along * along)) - ring.MajorRadius(), along) -
                         ring.MinorRadius();
      low = std::min(low, gap);
      high = std::max(high, gap);
    }
  // Both extremes start at 0, so the smaller one tells how far the face goes through to the other
  // side. With a hair of 0.01, a range from -0.002 to 3 is a touch, one from -0.5 to 3 a real
  // crossing.
  return std::min(-low, high) < iHair;
}

}  // namespace

// After this, either the pieces are known or the splitting isn't done. Tools to be cut themselves
// skip the search for near ones: they must stay the same faces, since their pieces are looked up
// by them later.
StripSplitting::StripSplitting(const StripFaces& iStrip, const Tools& iTools, double iTolerance) : _Tolerance(iTolerance) {
  std::vector<TopoDS_Face> tools = FindNear(iTools.Whole, iStrip, 1e3 * iTolerance);
  tools.insert(tools.end(), iTools.Cut.begin(), iTools.Cut.end());
  for (const TopoDS_Face& tool : iTools.Cut) _CutTools.Add(tool);
  for (const TopoDS_Edge& edge : iTools.OnSupports) _CurvesOnSupports.insert(CurveOf(edge));
  for (const TopoDS_Face& face : iStrip.Faces) {
    Patch& patch = _Patches.emplace_back();
    patch.Face = TopoDS::Face(face.Oriented(TopAbs_FORWARD));
    // The order of edges in the first wire matters from here on: 0 and 2 are the sections at the
    // start and end, 1 and 3 the tracks at the high and low side of the surface.
    int count = 0;
    for (TopoDS_Iterator edge(TopoDS_Iterator(patch.Face).Value()); edge.More() && count < 4; edge.Next())
      patch.Edges[count++] = TopoDS::Edge(edge.Value());
  }
  // With nothing near there is nothing to cut, and PiecesOf gives back each shape as it is.
  _IsDone = tools.empty();
  if (_IsDone) return;
  // A closed patch has the same edge at both ends. One such patch is enough for the whole strip to
  // be cut at one go.
  const auto isRing = [](const Patch& iPatch) { return iPatch.Edges[0].IsSame(iPatch.Edges[2]); };
  std::unique_ptr<ShapeSplitting> whole;
  _IsDone = std::ranges::none_of(_Patches, isRing) && SplitInParts(tools, whole);
  if (_IsDone) return;
  // The attempt in parts may have kept pieces before it failed; left in the map, they would mix
  // with those of the whole cut.
  _Pieces.Clear();
  if (!whole) whole = Split(iStrip.Faces, tools);
  ShapeSplitting& splitting = *whole;
  _IsDone = splitting.IsDone();
  if (_IsDone) KeepTools(tools, splitting);
  for (const Patch& patch : _Patches) {
    if (!_IsDone) return;
    Keep(patch.Face, splitting);
    for (const TopoDS_Edge& edge : patch.Edges) Keep(edge, splitting);
  }
}

std::unique_ptr<ShapeSplitting> StripSplitting::Split(const std::vector<TopoDS_Face>& iStrip,
                                                      const std::vector<TopoDS_Face>& iTools) const {
  // Tools whose pieces are wanted become an argument beside the strip, the others stay mere tools.
  // Each group is a compound of its own.
  std::vector<TopoDS_Face> cut, others;
  for (const TopoDS_Face& tool : iTools) (_CutTools.Contains(tool) ? cut : others).push_back(tool);
  TopTools_ListOfShape arguments = AsOne(iStrip);
  if (!cut.empty()) arguments.Append(AsOne(cut).First());
  TopTools_MapOfShape strip;
  for (const TopoDS_Face& face : iStrip) strip.Add(face);
  ReachOfCells reach(1e3 * _Tolerance);
  const double hair = 10 * _Tolerance;
  // True for a pair with nothing to intersect. An edge known to lie on a support is recognised by
  // its curve alone; the geometric tests come last. For two faces, the one of the strip is sampled
  // against the other if either belongs to it.
  const auto meetAtTracks = [&](const TopoDS_Shape& iCell, const TopoDS_Shape& iFace) {
    return (iCell.ShapeType() == TopAbs_EDGE && strip.Contains(iFace) &&
            _CurvesOnSupports.contains(CurveOf(TopoDS::Edge(iCell)))) ||
           reach.AreApart(iCell, iFace) ||
           (iCell.ShapeType() == TopAbs_EDGE && (TouchesAtEndOnly(TopoDS::Edge(iCell), TopoDS::Face(iFace), hair) ||
                                                 TouchesAtTrackOnly(TopoDS::Edge(iCell), TopoDS::Face(iFace), hair))) ||
           (iCell.ShapeType() == TopAbs_FACE && (IsWithin(TopoDS::Face(strip.Contains(iCell) ? iCell : iFace),
                                                          TopoDS::Face(strip.Contains(iCell) ? iFace : iCell), hair) ||
                                                 TouchInCircle(TopoDS::Face(iCell), TopoDS::Face(iFace), hair) ||
                                                 TouchInCorner(TopoDS::Face(iCell), TopoDS::Face(iFace), hair) ||
                                                 TouchInCorner(TopoDS::Face(iFace), TopoDS::Face(iCell), hair)));
  };
  return std::make_unique<ShapeSplitting>(arguments, others.empty() ? TopTools_ListOfShape() : AsOne(others), _Tolerance,
                                          meetAtTracks);
}

// Only tools that are to be cut themselves have their pieces kept, along with those of their
// edges.
void StripSplitting::KeepTools(const std::vector<TopoDS_Face>& iTools, ShapeSplitting& iSplitting) {
  for (const TopoDS_Face& tool : iTools) {
    if (!_CutTools.Contains(tool)) continue;
    Keep(tool, iSplitting);
    for (const TopoDS_Edge& edge : EdgesIn(tool)) Keep(edge, iSplitting);
  }
}

// With an edge its ends.
void StripSplitting::Keep(const TopoDS_Shape& iShape, ShapeSplitting& iSplitting) {
  TopTools_ListOfShape pieces;
  // Pieces are kept for the forward shape, whichever way it came in. The map doesn't tell
  // orientations apart, so PiecesOf has to turn them back.
  for (const TopoDS_Shape& piece : iSplitting.PiecesOf(iShape.Oriented(TopAbs_FORWARD))) pieces.Append(piece);
  _Pieces.Bind(iShape, pieces);
  if (iShape.ShapeType() != TopAbs_EDGE) return;
  for (TopoDS_Iterator end(iShape); end.More(); end.Next()) Keep(end.Value(), iSplitting);
}

// A shape not in the map is its own single piece. One that is known with an empty list gives no
// pieces at all, so callers can't count on a first element for any shape.
std::vector<TopoDS_Shape> StripSplitting::PiecesOf(const TopoDS_Shape& iShape) const {
  const TopTools_ListOfShape* const kept = _Pieces.Seek(iShape);
  if (!kept) return {iShape};
  std::vector<TopoDS_Shape> pieces(kept->begin(), kept->end());
  if (iShape.Orientation() == TopAbs_REVERSED)
    for (TopoDS_Shape& piece : pieces) piece.Reverse();
  return pieces;
}

// Keys change as well as pieces, so the map is built anew and then put in place of the old one.
// Should two keys become the same shape, the later one's pieces stay.
void StripSplitting::Exchange(BRepTools_ReShape& ioCells) {
  TopTools_DataMapOfShapeListOfShape exchanged;
  for (TopTools_DataMapOfShapeListOfShape::Iterator known(_Pieces); known.More(); known.Next()) {
    TopTools_ListOfShape pieces;
    for (const TopoDS_Shape& piece : known.Value()) pieces.Append(ioCells.Apply(piece));
    exchanged.Bind(ioCells.Apply(known.Key()), pieces);
  }
  _Pieces = exchanged;
}

// Tools that hang together, or reach the same end of a patch, cut at one go. False where the strip can't be put together; then it
// gives the splitting of the whole strip if there was no smaller part.
bool StripSplitting::SplitInParts(const std::vector<TopoDS_Face>& iTools, std::unique_ptr<ShapeSplitting>& oWhole) {
  // Needed before any run is looked for, as FindRun reads the spans.
  for (Patch& patch : _Patches) FindSpans(patch);
  const int count = int(iTools.size());
  // A number for each tool, at first its own. If tool 1 shares a vertex with tool 0, and tool 2
  // with tool 1, the numbers go from 0, 1, 2 to 0, 0, 2 and then to 0, 0, 0.
  std::vector<int> groups(count);
  std::iota(groups.begin(), groups.end(), 0);
  TopTools_DataMapOfShapeInteger first;
  const auto join = [&](const TopoDS_Shape& iShape, int iTool) {
    const int* const known = first.Seek(iShape);
    if (!known) {
      first.Bind(iShape, iTool);
      return;
    }
    // The map holds the first tool at a shape, not its group, so the group is read afresh after
    // earlier merges.
    const int from = groups[iTool], to = groups[*known];
    std::ranges::replace(groups, from, to);
  };
  std::vector<std::vector<std::pair<int, int>>> runs(count);  // of spans, by tool and patch
  for (int tool = 0; tool < count; ++tool) {
    for (TopExp_Explorer vertex(iTools[tool], TopAbs_VERTEX); vertex.More(); vertex.Next()) join(vertex.Current(), tool);
    Bnd_Box box;
    BRepBndLib::Add(iTools[tool], box, false);
    box.Enlarge(_Tolerance);
    for (const Patch& patch : _Patches) {
      const std::pair<int, int> run = runs[tool].emplace_back(FindRun(patch, box));
      if (run.first == run.second) continue;
      // The next patch may have the same end edge. Tools that reach it from either side have to be
      // cut together, or the edge would get two separate sets of pieces.
      if (run.first == 0) join(patch.Edges[0], tool);
      if (run.second == int(patch.Spans.size())) join(patch.Edges[2], tool);
    }
  }
  struct Cut {
    std::vector<std::pair<Patch*, Part>> Parts;
    std::vector<TopoDS_Face> Faces, Tools;
    std::unique_ptr<ShapeSplitting> Splitting = nullptr;
  };
  std::vector<Cut> cuts;
  for (int group = 0; group < count; ++group) {
    Cut cut;
    for (int tool = 0; tool < count; ++tool)
      if (groups[tool] == group) cut.Tools.push_back(iTools[tool]);
    for (std::size_t k = 0; k < _Patches.size() && !cut.Tools.empty(); ++k) {
      // The part spans the runs of all tools of the group, with what lies between them: runs 1 to
      // 2 and 4 to 5 give a part from 1 to 5.
      int from = int(_Patches[k].Spans.size()), to = 0;
      for (int tool = 0; tool < count; ++tool)
        if (const auto [start, end] = runs[tool][k]; groups[tool] == group && start < end) {
          from = std::min(from, start);
          to = std::max(to, end);
        }
      if (from >= to) continue;
      cut.Parts.emplace_back(&_Patches[k], MakePart(_Patches[k], from, to));
      cut.Faces.push_back(cut.Parts.back().second.Face);
    }
    // A group that reaches no patch is dropped here.
    if (!cut.Parts.empty()) cuts.push_back(std::move(cut));
  }
  // They have nothing in common that any of them changes.
  OSD_Parallel::For(0, int(cuts.size()), [&](int iCut) {
    Cut& cut = cuts[std::size_t(iCut)];
    // The failure is caught within the task and leaves the splitting null, which the loop below
    // takes for unsound.
    try {
      cut.Splitting = Split(cut.Faces, cut.Tools);
    } catch (const Standard_Failure&) {  // the strip is then cut as a whole
    }
  });
  bool isSound = true;
  // Results are taken one after the other, since they go into the shared map and patches. Once one
  // is unsound, nothing more is taken.
  for (const Cut& cut : cuts) {
    isSound = isSound && cut.Splitting && cut.Splitting->IsDone();
    if (isSound) KeepTools(cut.Tools, *cut.Splitting);
    for (const auto& [patch, part] : cut.Parts) isSound = isSound && Take(*patch, part, *cut.Splitting);
    // MakePart gave the patch's end edges a curve on the part's surface. It goes only after Take,
    // which still reads it, and also when the cut failed. An undivided part has the patch's own
    // face, whose curves must stay.
    for (const auto& [patch, part] : cut.Parts)  // the strip's edges don't keep the surfaces of parts
      for (const TopoDS_Edge& edge : patch->Edges)
        if (!part.Face.IsSame(patch->Face))
          BRep_Builder().UpdateEdge(edge, Handle(Geom2d_Curve)(), BRep_Tool::Surface(part.Face), {}, 0);
  }
  // Patches are assembled only after all cuts are taken, since several cuts may add to one patch.
  if (isSound && std::ranges::all_of(_Patches, [&](const Patch& iPatch) { return Assemble(iPatch); })) return true;
  const auto isWhole = [](const std::pair<Patch*, Part>& iPart) { return iPart.second.Face.IsSame(iPart.first->Face); };
  // A single cut with all tools and all undivided patches is the same as the cut of the whole
  // strip, so the constructor needn't repeat it. If it threw, this hands over null and the
  // constructor tries again.
  if (cuts.size() == 1 && cuts[0].Tools.size() == iTools.size() && cuts[0].Parts.size() == _Patches.size() &&
      std::ranges::all_of(cuts[0].Parts, isWhole))
    oWhole = std::move(cuts[0].Splitting);
  return false;
}

void StripSplitting::FindSpans(Patch& ioPatch) const {
  const Handle(Geom_BSplineSurface) surface = FreeSurfaceOf(ioPatch.Face);
  const int spans = surface.IsNull() ? 0 : surface->NbVKnots() - 1;
  // Too short to gain from dividing, or not a free surface: the patch is one span with one box,
  // and any tool near it gets all of it.
  if (spans < 3) {
    BRepBndLib::Add(ioPatch.Face, ioPatch.Spans.emplace_back(), false);
    ioPatch.IsDivisible = {false};
    return;
  }
  double limits[2] = {-1e300, 1e300};  // of the sections at both ends, which may be slanted
  for (const int end : {0, 1}) {
    constexpr int samples = 16;
    const TopoDS_Edge& edge = ioPatch.Edges[2 * end];
    const Handle(Geom2d_Curve) curve = CurveOn(edge, surface);
    double first, last;
    BRep_Tool::Range(edge, first, last);
    for (int k = 0; k <= samples; ++k) {
      // A slanted end covers a range of the surface's length. The innermost value counts, so that
      // a dividing section never runs into the end edge.
      const double along = curve->Value(first + (last - first) * k / samples).Y();
      limits[end] = end == 0 ? std::max(limits[end], along) : std::min(limits[end], along);
    }
  }
  double low, high, start, end;
  surface->Bounds(low, high, start, end);
  const double gap = 1e3 * _Tolerance;
  for (int span = 0; span < spans; ++span) {
    Bnd_Box& box = ioPatch.Spans.emplace_back();
    // A piece lies within the hull of its poles, so their box surely holds it. Span 0 has rows 1
    // to 4, span 1 rows 3 to 6, span 2 rows 5 to 8.
    for (int across = 1; across <= surface->NbUPoles(); ++across)
      for (int row = 1; row <= 4; ++row) box.Add(surface->Pole(across, 2 * span + row));
    const double along = surface->VKnot(span + 1);
    // Tells whether the patch can be divided at the start of this span. It must be clear of both
    // ends, and the tracks far enough apart there for a section to have a length.
    ioPatch.IsDivisible.push_back(along > limits[0] + gap && along < limits[1] - gap &&
                                  surface->Value(low, along).Distance(surface->Value(high, along)) > gap);
  }
}

// Of spans that the box may reach, between places where the patch can be divided. Empty where there is none.
std::pair<int, int> StripSplitting::FindRun(const Patch& iPatch, const Bnd_Box& iBox) {
  // Takes all from the first to the last span met, then widens to places that can be divided or to
  // the patch's ends. If only span 3 of 6 is met and the patch divides at 1, 4 and 5, the run is 1
  // to 4, the end not included.
  const int spans = int(iPatch.Spans.size());
  int from = spans, to = 0;
  for (int span = 0; span < spans; ++span) {
    if (iPatch.Spans[span].IsOut(iBox)) continue;
    from = std::min(from, span);
    to = span + 1;
  }
  if (from >= to) return {0, 0};
  while (from > 0 && !iPatch.IsDivisible[from]) --from;
  while (to < spans && !iPatch.IsDivisible[to]) ++to;
  return {from, to};
}

// Builds a face over the spans from iFrom up to, but not including, iTo. Its tracks come in wall
// order, low side first. Sections stay null where the part ends with the patch itself, and Take
// tells the two cases apart by that.
StripSplitting::Part StripSplitting::MakePart(const Patch& iPatch, int iFrom, int iTo) {
  if (iFrom == 0 && iTo == int(iPatch.Spans.size())) return {iPatch.Face, {iPatch.Edges[3], iPatch.Edges[1]}, {}};
  const Handle(Geom_BSplineSurface) whole = FreeSurfaceOf(iPatch.Face);
  // Segment changes the surface it is called on, so it works on a copy. The parameters stay as
  // they were, so curves on the whole surface also fit the part.
  const Handle(Geom_BSplineSurface) surface = Handle(Geom_BSplineSurface)::DownCast(whole->Copy());
  // Spans count from 0 and knots from 1: a part from span 1 to 4 lies between knots 2 and 5.
  const int knots[2] = {iFrom + 1, iTo + 1};
  double low, high, start, end;
  whole->Bounds(low, high, start, end);
  surface->Segment(low, high, whole->VKnot(knots[0]), whole->VKnot(knots[1]));
  BRep_Builder make;
  Part part;
  make.MakeFace(part.Face, surface, 1e-7);
  const TopoDS_Edge tracks[2] = {iPatch.Edges[3], iPatch.Edges[1]};
  TopoDS_Shape corners[2][2];  // by end and wall
  double params[2][2];
  for (const int side : {0, 1}) {
    const bool isInner = knots[side] != (side == 0 ? 1 : whole->NbVKnots());
    const double along = whole->VKnot(knots[side]);
    for (const int wall : {0, 1}) {
      double range[2];
      BRep_Tool::Range(tracks[wall], range[0], range[1]);
      // The knot serves as the track's parameter, too, so tracks must have the same parameter as
      // the length of the surface. At an end of the patch the track's own limit is used, which
      // differs where that end is slanted.
      params[side][wall] = isInner ? along : range[side];
      TopoDS_Vertex corner;
      if (isInner)
        make.MakeVertex(corner, whole->Value(wall == 0 ? low : high, along), 1e-7);
      else
        corner = side == 0 ? TopExp::FirstVertex(tracks[wall]) : TopExp::LastVertex(tracks[wall]);
      corners[side][wall] = corner;
    }
    if (!isInner) continue;
    TopoDS_Edge& section = part.Sections[side];
    make.MakeEdge(section, whole->VIso(along), 1e-7);
    make.Range(section, low, high);
    make.Add(section, corners[side][0].Oriented(TopAbs_FORWARD));
    make.Add(section, corners[side][1].Oriented(TopAbs_REVERSED));
    // The section's curve has the surface's first parameter as its own, so a line from 0 in that
    // direction fits it without any scaling.
    make.UpdateEdge(section, new Geom2d_Line(gp_Pnt2d(0, along), gp_Dir2d(1, 0)), part.Face, 1e-7);
  }
  for (const int wall : {0, 1}) {
    // The empty copy keeps the curve's handle, by which Take checks that the track was cut as
    // itself.
    TopoDS_Edge& track = part.Tracks[wall] = TopoDS::Edge(tracks[wall].EmptyCopied().Oriented(TopAbs_FORWARD));
    make.Range(track, params[0][wall], params[1][wall]);
    make.Add(track, corners[0][wall].Oriented(TopAbs_FORWARD));
    make.Add(track, corners[1][wall].Oriented(TopAbs_REVERSED));
    make.UpdateEdge(track, CurveOn(tracks[wall], whole), part.Face, 1e-7);
  }
  TopoDS_Wire wire;
  make.MakeWire(wire);
  for (const int side : {0, 1}) {
    const TopoDS_Edge& own = iPatch.Edges[2 * side];
    // The wire goes start, high track, end, low track, as in the patch. Each section runs the same
    // way as the track after it.
    const TopAbs_Orientation along = tracks[1 - side].Orientation();
    if (part.Sections[side].IsNull()) make.UpdateEdge(own, CurveOn(own, whole), part.Face, 1e-7);
    make.Add(wire, part.Sections[side].IsNull() ? TopoDS_Shape(own) : part.Sections[side].Oriented(along));
    make.Add(wire, part.Tracks[1 - side].Oriented(along));
  }
  wire.Closed(true);
  make.Add(part.Face, wire);
  return part;
}

// What became of a part. False where a track isn't cut as a curve of its own, or the cut goes on beyond the part.
bool StripSplitting::Take(Patch& ioPatch, const Part& iPart, ShapeSplitting& iSplitting) {
  for (const int side : {0, 1}) {
    // At an end of the patch the pieces are kept at once. An inner section must come out whole: if
    // it is cut, the cut also goes on into the neighbouring spans that this part doesn't have.
    if (iPart.Sections[side].IsNull())
      Keep(ioPatch.Edges[2 * side], iSplitting);
    else if (iSplitting.PiecesOf(iPart.Sections[side]).size() != 1)
      return false;
  }
  for (const int wall : {0, 1}) {
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iPart.Tracks[wall], first, last);
    for (const TopoDS_Shape& piece : iSplitting.PiecesOf(iPart.Tracks[wall].Oriented(TopAbs_FORWARD))) {
      double start, end;
      if (BRep_Tool::Curve(TopoDS::Edge(piece), start, end) != curve) return false;
      // The end of each piece but the last is a place where the track was cut. A part from 2 to 8
      // cut at 5 gives just 5; the part's own limits aren't cuts of the patch.
      if (end < last) ioPatch.Places[wall].emplace_back(end, TopExp::LastVertex(TopoDS::Edge(piece.Oriented(TopAbs_FORWARD))));
    }
  }
  // Pieces of the part's border are told from the new edges within, as only the latter go into
  // Across.
  TopTools_MapOfShape around;
  for (const TopoDS_Edge& edge : EdgesIn(iPart.Face))
    for (const TopoDS_Shape& piece : iSplitting.PiecesOf(edge)) around.Add(piece);
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(ioPatch.Face), own = BRep_Tool::Surface(iPart.Face);
  TopTools_MapOfShape across;
  for (const TopoDS_Shape& piece : iSplitting.PiecesOf(iPart.Face))
    for (const TopoDS_Edge& edge : EdgesIn(piece)) {
      if (own != surface) {
        // The edge gets the curve for the patch's surface before the one for the part's is taken
        // away. It can be used as it is, since both surfaces have the same parameters.
        const Handle(Geom2d_Curve) curve = CurveOn(edge, own);
        if (CurveOn(edge, surface).IsNull()) BRep_Builder().UpdateEdge(edge, curve, surface, {}, 0);
        BRep_Builder().UpdateEdge(edge, Handle(Geom2d_Curve)(), own, {}, 0);
      }
      // An inner edge turns up in the faces on both sides of it, so the set lets it in once.
      if (!around.Contains(edge) && across.Add(edge)) ioPatch.Across.push_back(edge);
    }
  return true;
}

// Puts the whole track together from the cuts that all parts left on it. With a range from 0 to 10
// and cuts at 7 and 4, sorting gives pieces 0 to 4, 4 to 7 and 7 to 10.
void StripSplitting::AssembleTrack(const Patch& iPatch, int iWall) {
  const TopoDS_Edge track = TopoDS::Edge(iPatch.Edges[iWall == 0 ? 3 : 1].Oriented(TopAbs_FORWARD));
  double first, last;
  BRep_Tool::Range(track, first, last);
  const TopoDS_Vertex ends[2] = {TopExp::FirstVertex(track), TopExp::LastVertex(track)};
  std::vector<std::pair<double, TopoDS_Shape>> places = iPatch.Places[iWall];
  // The ends may have been replaced when the end edges were cut, so their present vertices are
  // looked up in the map.
  places.emplace_back(first, PiecesOf(ends[0])[0]);
  places.emplace_back(last, PiecesOf(ends[1])[0]);
  std::ranges::sort(places, {}, [](const auto& iPlace) { return iPlace.first; });
  // Without a cut and with its old ends, the track stays out of the map and counts as its own
  // piece.
  if (places.size() == 2 && places[0].second.IsSame(ends[0]) && places[1].second.IsSame(ends[1])) return;
  TopTools_ListOfShape pieces;
  BRep_Builder make;
  for (std::size_t k = 0; k + 1 < places.size(); ++k) {
    TopoDS_Edge piece = TopoDS::Edge(track.EmptyCopied());
    make.Range(piece, places[k].first, places[k + 1].first);
    make.Add(piece, places[k].second.Oriented(TopAbs_FORWARD));
    make.Add(piece, places[k + 1].second.Oriented(TopAbs_REVERSED));
    pieces.Append(piece);
  }
  _Pieces.Bind(track, pieces);
}

// Builds the patch's new faces from the pieces of its border and the edges within. The tracks come
// first, as their pieces are read right after.
bool StripSplitting::Assemble(const Patch& iPatch) {
  for (const int wall : {0, 1}) AssembleTrack(iPatch, wall);
  TopTools_ListOfShape edges;
  bool isChanged = !iPatch.Across.empty();
  for (const TopoDS_Edge& edge : iPatch.Edges)
    for (const TopoDS_Shape& piece : PiecesOf(edge)) {
      isChanged = isChanged || !piece.IsSame(edge);
      edges.Append(piece);
    }
  // The face isn't put in the map, so PiecesOf gives it back as it is.
  if (!isChanged) return true;
  // An inner edge borders an area on either side, each of which runs along it in its own
  // direction.
  for (const TopoDS_Edge& edge : iPatch.Across)
    for (const TopAbs_Orientation side : {TopAbs_FORWARD, TopAbs_REVERSED}) edges.Append(edge.Oriented(side));
  BOPAlgo_BuilderFace builder;
  builder.SetFace(iPatch.Face);
  builder.SetShapes(edges);
  builder.Perform(EngineProgress());
  // With no area to show for the edges, the patch counts as failed and the strip is cut as a
  // whole.
  if (builder.HasErrors() || builder.Areas().IsEmpty()) return false;
  _Pieces.Bind(iPatch.Face, builder.Areas());
  return true;
}
