/*
 * Foretells whether a shape survives being written to a file and healed by its reader.
 * HealAsReaders takes a copy, strips it of what a file leaves out, sets tight tolerances and runs
 * the engine's healing; the checks then judge the healed shape by validity, number of edges, area
 * or volume. As healing is slow, the search for hidden gaps first looks for edges covered by
 * corners, touching wires and wide edges, and then heals only the loops concerned.
 */
#include "judge/FileCheck.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GProp_GProps.hxx>
#include <Precision.hxx>
#include <ShapeBuild_Edge.hxx>
#include <ShapeFix_Shape.hxx>
#include <ShapeFix_ShapeTolerance.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "engine/ZorShapeParts.h"
#include "judge/KnownFaces.h"

namespace {

constexpr double Precise = 1e-5;  // for readers

// Readers look for the ends of an edge where its corners are.
void EndAtCorners(const TopoDS_Edge& ioEdge) {
  if (BRep_Tool::Degenerated(ioEdge)) return;
  std::array<double, 2> ends{};
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(ioEdge, ends[0], ends[1]);
  const std::array corners{TopExp::FirstVertex(ioEdge), TopExp::LastVertex(ioEdge)};
  if (curve.IsNull() || corners[0].IsNull() || corners[1].IsNull()) return;
  const double length = ends[1] - ends[0];
  bool isOff = false;
  for (const int end : {0, 1}) {
    gp_Pnt place;
    gp_Vec way;
    curve->D1(ends[end], place, way);
    const gp_Vec gap(place, BRep_Tool::Pnt(corners[end]));
    if (gap.Magnitude() < Precision::Confusion() || way.Magnitude() < gp::Resolution()) continue;
    // One step along the tangent: the part of the gap that runs along the curve, turned into a
    // parameter. With a tangent of length 2 and a gap of 0.01 along it, the end moves by 0.01 * 2
    // / 4 = 0.005. A gap straight across moves nothing.
    ends[end] += gap * way / way.SquareMagnitude();
    // A curve that doesn't close must not be used past its own bounds; a periodic one goes on.
    if (!curve->IsPeriodic()) ends[end] = std::clamp(ends[end], curve->FirstParameter(), curve->LastParameter());
    isOff = true;
  }
  // The new range must keep more than half of the old one, or the edge stays as it was: else ends
  // that meet or pass each other would leave it empty or backwards.
  if (isOff && ends[1] - ends[0] > length / 2) BRep_Builder().Range(ioEdge, ends[0], ends[1]);
}

// Files don't hold edges at poles. Readers make them anew between the edges that end there.
TopoDS_Shape WithoutPoles(const TopoDS_Shape& iShape) {
  BRepTools_ReShape poles;
  bool hasAny = false;
  for (const TopoDS_Edge& edge : EdgesIn(iShape)) {
    if (!BRep_Tool::Degenerated(edge)) continue;
    poles.Remove(edge);
    hasAny = true;
  }
  return hasAny ? poles.Apply(iShape) : iShape;
}

// Null where the engine's healing fails, as it then does in readers, too.
TopoDS_Shape HealAsReaders(const TopoDS_Shape& iShape) {
  const TopoDS_Shape copy = WithoutPoles(BRepBuilderAPI_Copy(iShape, true, false));  // healing moves curves by whole turns
  // A file tells neither tolerances nor how edges run on a plane. On other faces they are drawn anew where they miss the edge.
  for (const TopoDS_Face& face : FacesIn(copy)) {
    const bool isPlane = BRepAdaptor_Surface(face, false).GetType() == GeomAbs_Plane;
    for (const TopoDS_Edge& edge : EdgesIn(face))
      if (isPlane || BRep_Tool::Tolerance(edge) > Precise) ShapeBuild_Edge().RemovePCurve(edge, face);
  }
  for (const TopoDS_Edge& edge : EdgesIn(copy)) EndAtCorners(TopoDS::Edge(edge.Oriented(TopAbs_FORWARD)));
  // Only now, since the loop over the faces still reads the tolerances to find edges that miss
  // their surface.
  ShapeFix_ShapeTolerance().SetTolerance(copy, Precision::Confusion());
  ShapeFix_Shape healing(copy);
  healing.SetPrecision(Precision::Confusion());
  healing.SetMaxTolerance(1);
  try {
    healing.Perform();
  } catch (const Standard_Failure&) {
    return {};
  }
  return healing.Shape();
}

// A strip between an edge and the surface that it misses counts for one of its faces alone.
double FindAreaBesideEdges(const TopoDS_Shape& iShape) {
  // Sums tolerance times length: an edge 20 long that is off by 0.01 adds 0.2. Edges within 1e-5
  // add nothing, so a precise shape gives exactly 0.
  double area = 0;
  for (const TopoDS_Edge& edge : EdgesIn(iShape))
    if (const double width = BRep_Tool::Tolerance(edge); !BRep_Tool::Degenerated(edge) && width > Precise)
      area += width * GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge));
  return area;
}

// That changes what is summed up as the volume, though nothing has moved.
double FindVolumeBesideEdges(const TopoDS_Shape& iSolid) {
  const double area = FindAreaBesideEdges(iSolid) / 2;  // each edge comes for both its faces
  if (area == 0) return 0;
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box);
  // A face adds to the volume its area times its distance from a fixed point, over three; the
  // box's diagonal stands for that distance. Strips of 0.1 in a box with a diagonal of 30 allow
  // for 1.
  return area * std::sqrt(box.SquareExtent()) / 3;
}

// Faces that all but touch may get other borders, with which they are valid still.
bool HasVolumeOf(const TopoDS_Shape& iHealed, const TopoDS_Shape& iSolid) {
  constexpr double same = 1e-6;
  GProp_GProps now, before;
  BRepGProp::VolumeProperties(iHealed, now);
  BRepGProp::VolumeProperties(iSolid, before);
  const double change = std::abs(now.Mass() - before.Mass()), most = same * std::abs(before.Mass());
  return change <= most || change <= most + FindVolumeBesideEdges(iSolid);
}

// A border drawn anew on a spline may cut the face elsewhere, which is valid still.
bool HasAreaOf(const TopoDS_Shape& iHealed, const TopoDS_Shape& iFace) {
  constexpr double same = 0.02;
  GProp_GProps now, before;
  BRepGProp::SurfaceProperties(iHealed, now);
  BRepGProp::SurfaceProperties(iFace, before);
  return std::abs(now.Mass() - before.Mass()) <= same * before.Mass() + FindAreaBesideEdges(iFace);
}

// The way from place to place tells it in most cases, and to measure the edge takes long.
bool IsShorterThan(const TopoDS_Edge& iEdge, double iLength) {
  const BRepAdaptor_Curve curve(iEdge);
  const double from = curve.FirstParameter(), to = curve.LastParameter();
  // The way over the middle is never longer than the curve, so if it already reaches the length,
  // the answer is no without measuring. For a half circle of radius 1 it is 2.83 against 3.14.
  const gp_Pnt middle = curve.Value((from + to) / 2);
  return middle.Distance(curve.Value(from)) + middle.Distance(curve.Value(to)) < iLength &&
         GCPnts_AbscissaPoint::Length(curve) < iLength;
}

// A square on the plane, far round the place.
TopoDS_Wire MakeFrame(const gp_Pln& iPlane, const Bnd_Box& iPlace) {
  // Half the side of the square is the box's whole diagonal, while nothing in the box is farther
  // than half of that from its middle, so the frame can't meet the loops.
  const double reach = std::sqrt(iPlace.SquareExtent());
  const gp_Vec x(iPlane.Position().XDirection()), y(iPlane.Position().YDirection());
  const gp_Pnt middle((iPlace.CornerMin().XYZ() + iPlace.CornerMax().XYZ()) / 2);
  const gp_Pnt centre = middle.Translated(gp_Vec(middle, iPlane.Location()) * gp_Vec(iPlane.Axis().Direction()) *
                                          gp_Vec(iPlane.Axis().Direction()));
  BRepBuilderAPI_MakePolygon frame;
  // Counter-clockwise in the plane's own axes, so that on a forward face the inside of the square
  // is the face.
  for (const auto& [alongX, alongY] : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}})
    frame.Add(centre.Translated(reach * (alongX * x + alongY * y)));
  frame.Close();
  return frame;
}

// Whether one of its own corners covers the edge, with a gap beside it: meshes and files go wrong there.
bool LiesWithinCorner(const TopoDS_Edge& iEdge) {
  if (BRep_Tool::Degenerated(iEdge)) return false;
  double widest = 0;
  for (TopoDS_Iterator end(iEdge); end.More(); end.Next())
    widest = std::max(widest, BRep_Tool::Tolerance(TopoDS::Vertex(end.Value())));
  return widest > Precision::Confusion() && IsShorterThan(iEdge, widest);
}

// Whether a face is no wider than the gaps at its edges, which then run into each other.
bool IsLostInGaps(const TopoDS_Shape& iFace) {
  double widest = 0, length = 0;
  for (const TopoDS_Edge& edge : EdgesIn(iFace)) {
    if (BRep_Tool::Degenerated(edge)) continue;
    widest = std::max(widest, BRep_Tool::Tolerance(edge));
    length += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge));
  }
  GProp_GProps area;
  BRepGProp::SurfaceProperties(iFace, area);
  // A strip of length L and width w has the area L * w and borders of about 2 * L, so this asks
  // whether w is below the tolerance. For 10 by 0.01 and a tolerance of 0.02 it compares 0.1 with
  // 0.02 * 20 / 2 = 0.2: lost.
  return area.Mass() < widest * length / 2;
}

}  // namespace

// Works on the face turned forward and gives the result the orientation of the face at the end. On
// a plane at least one loop has to hold a corner, since the frame gets its place and size from the
// loops kept.
TopoDS_Shape WithLoopsAt(const TopoDS_Shape& iFace, const std::vector<TopoDS_Shape>& iCorners) {
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  const TopoDS_Wire outer = OuterWireOf(forward);
  const BRepAdaptor_Surface surface(forward, false);
  const bool isFlat = surface.GetType() == GeomAbs_Plane;
  TopoDS_Shape reduced = forward.EmptyCopied();
  Bnd_Box place;
  bool hasOuter = false;
  for (TopoDS_Iterator loop(forward); loop.More(); loop.Next()) {
    TopTools_IndexedMapOfShape own;
    TopExp::MapShapes(loop.Value(), TopAbs_VERTEX, own);
    const bool isOuter = loop.Value().IsSame(outer);
    // On a curved surface the outer loop stays whatever its corners are, because a frame can only
    // replace it on a plane.
    if ((isFlat || !isOuter) &&
        std::ranges::none_of(iCorners, [&](const TopoDS_Shape& iCorner) { return own.Contains(iCorner); }))
      continue;
    BRep_Builder().Add(reduced, loop.Value());
    BRepBndLib::Add(loop.Value(), place);
    hasOuter = hasOuter || isOuter;
  }
  if (!hasOuter) BRep_Builder().Add(reduced, MakeFrame(surface.Plane(), place));
  return reduced.Oriented(iFace.Orientation());
}

bool IsValidInFile(const TopoDS_Shape& iShape) {
  const TopoDS_Shape healed = HealAsReaders(iShape);
  // The order of shape types puts faces, wires and edges last, so these are compared by area, and
  // solids, shells and compounds by volume.
  return !healed.IsNull() && BRepCheck_Analyzer(healed).IsValid() &&
         (iShape.ShapeType() >= TopAbs_FACE ? HasAreaOf(healed, iShape) : HasVolumeOf(healed, iShape));
}

// Stricter than IsValidInFile in the number of edges, but the area isn't measured. Poles are taken
// out of the copy and still count on the given face, so healing has to bring them back.
bool StaysInFile(const TopoDS_Shape& iFace) {
  const TopoDS_Shape healed = HealAsReaders(iFace);
  return !healed.IsNull() && EdgesIn(healed).size() == EdgesIn(iFace).size() && BRepCheck_Analyzer(healed).IsValid();
}

// Compares the tangents at the ends of edges, each with all others. A corner comes once for each
// end that touches another there, so at least twice. With iPrecise at 0 all edges count as rough,
// because the engine reports no tolerance below 1e-7, and precise touches are found as well.
static std::vector<TopoDS_Shape> FindTouchingCorners(const TopoDS_Face& iFace,
                                                     const std::function<bool(const TopoDS_Edge&)>& iIsOld,
                                                     double iPrecise = 1e-6) {
  constexpr double leastAngle = 1e-3;
  constexpr double wide = 1e-4, angleAtWide = 0.02;  // of a corner, from which on they part later
  struct End {
    TopoDS_Vertex Corner;
    gp_Vec Way;
    std::size_t Wire;
    bool IsOld, IsRough;
  };
  std::vector<End> ends;
  const std::vector<TopoDS_Shape> wires = PartsOfKind(iFace, TopAbs_WIRE);
  if (wires.size() < 2) return {};
  for (std::size_t wire = 0; wire < wires.size(); ++wire)
    for (const TopoDS_Edge& edge : EdgesIn(wires[wire])) {
      if (BRep_Tool::Degenerated(edge)) continue;
      const BRepAdaptor_Curve curve(edge);
      gp_Pnt place;
      gp_Vec first, last;
      curve.D1(curve.FirstParameter(), place, first);
      curve.D1(curve.LastParameter(), place, last);
      const bool isOld = iIsOld(edge), isRough = BRep_Tool::Tolerance(edge) > iPrecise;
      ends.push_back({TopExp::FirstVertex(edge), first, wire, isOld, isRough});
      ends.push_back({TopExp::LastVertex(edge), last, wire, isOld, isRough});
    }
  const auto touch = [](const End& iOne, const End& iOther) {
    if (iOne.Wire == iOther.Wire || (iOne.IsOld && iOther.IsOld) || !iOne.Corner.IsSame(iOther.Corner)) return false;
    const bool isWide = BRep_Tool::Tolerance(iOne.Corner) > wide;
    if (!isWide && !iOne.IsRough && !iOther.IsRough) return false;
    // The cross product over both lengths is the sine of the angle, so opposite tangents count as
    // well. An angle of 0.01 passes at a wide corner, but not at a narrow one. A tangent of no
    // length never passes.
    return iOne.Way.Crossed(iOther.Way).Magnitude() <
           (isWide ? angleAtWide : leastAngle) * iOne.Way.Magnitude() * iOther.Way.Magnitude();
  };
  std::vector<TopoDS_Shape> corners;
  for (const End& end : ends)
    if (std::ranges::any_of(ends, [&](const End& iOther) { return touch(end, iOther); })) corners.push_back(end.Corner);
  return corners;
}
bool DoWiresTouchAlong(const TopoDS_Face& iFace, const std::function<bool(const TopoDS_Edge&)>& iIsOld) {
  return !FindTouchingCorners(iFace, iIsOld).empty();
}

std::vector<TopoDS_Face> FindTouchesSpoiltInFile(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iNew,
                                                 const std::function<bool(const TopoDS_Edge&)>& iIsOld) {
  std::vector<TopoDS_Face> spoilt;
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  for (const TopoDS_Face& face : iNew)
    for (const TopoDS_Shape& corner : FindTouchingCorners(face, iIsOld, 0)) {
      // Goes over the whole solid, so it waits for the first corner found. The new faces must
      // belong to the solid, or the lookup below finds no such corner and throws.
      if (faces.IsEmpty()) TopExp::MapShapesAndUniqueAncestors(iSolid, TopAbs_VERTEX, TopAbs_FACE, faces);
      TopoDS_Compound around;
      BRep_Builder().MakeCompound(around);
      for (const TopoDS_Shape& next : faces.FindFromKey(corner)) BRep_Builder().Add(around, next);
      const TopoDS_Shape healed = HealAsReaders(around);
      if (!healed.IsNull() && BRepCheck_Analyzer(healed).IsValid()) continue;
      spoilt.push_back(face);
      break;
    }
  return spoilt;
}

// Asks the cheap questions first and returns at the first that finds something; an empty result
// means that nothing is to blame. iIsOld must hold a function, as it is called without a check.
std::vector<TopoDS_Shape> FindGapsHiddenFromFile(const TopoDS_Shape& iFace, double iWidth,
                                                 const std::function<bool(const TopoDS_Edge&)>& iIsOld, KnownFaces* ioKnown) {
  constexpr double leastSlimness = 50;  // how many times as long as off
  const auto findNewEdges = [&](const auto& iIsIt) {
    std::vector<TopoDS_Shape> edges;
    for (const TopoDS_Edge& edge : EdgesIn(iFace))
      if (!iIsOld(edge) && iIsIt(edge)) edges.push_back(edge);
    return edges;
  };
  if (const std::vector<TopoDS_Shape> covered = findNewEdges(LiesWithinCorner); !covered.empty()) return covered;
  if (const std::vector<TopoDS_Shape> touching = FindTouchingCorners(TopoDS::Face(iFace), iIsOld); !touching.empty())
    return touching;
  const auto isWide = [&](const TopoDS_Edge& iEdge) {
    const double width = BRep_Tool::Tolerance(iEdge);
    // An edge off by 0.001 also counts if it is shorter than 50 * 0.001 = 0.05, even where iWidth
    // is larger.
    return width > iWidth || (width > Precise && IsShorterThan(iEdge, leastSlimness * width));
  };
  const std::vector<TopoDS_Shape> wide = findNewEdges(isWide);
  const bool isTurned = BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() == GeomAbs_SurfaceOfRevolution;
  // Faces turned about an axis go on to healing even without a wide edge; others are done.
  if (!isTurned && wide.empty()) return {};
  std::vector<TopoDS_Shape> corners;
  for (const TopoDS_Shape& edge : wide)
    for (const TopoDS_Shape& corner : PartsOfKind(edge, TopAbs_VERTEX)) corners.push_back(corner);
  if (!wide.empty() && IsLostInGaps(iFace)) return wide;
  const TopoDS_Shape concerned = wide.empty() ? iFace : WithLoopsAt(iFace, corners);
  if (ioKnown ? ioKnown->StaysInFile(concerned) : StaysInFile(concerned)) return {};
  return wide.empty() ? std::vector{iFace} : wide;
}
bool HidesGapsFromFile(const TopoDS_Shape& iFace, double iWidth, const std::function<bool(const TopoDS_Edge&)>& iIsOld,
                       KnownFaces* ioKnown) {
  return !FindGapsHiddenFromFile(iFace, iWidth, iIsOld, ioKnown).empty();
}
