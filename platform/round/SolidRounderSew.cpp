/*
 * Sews clusters of rolled strips into the solid, judges the outcome, and either takes it over or
 * draws a lesson from the failure. Sew hands clusters to SewInto, which trims and joins them, and
 * IsSound measures the new skin against the expected volume, kinks and loops. A sound result goes
 * to Accept, which carries the records kept by edge and face over to their images before it
 * replaces the shape. A failure is split by SewApart until one cluster is left, and
 * LearnFromFailure then notes what to do otherwise in the next round. The net and the plan
 * describe the solid as it was before the change, so what is looked up in them has to be
 * translated through the images of the result.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp_Domain.hxx>
#include <BRepGProp_Face.hxx>
#include <BRepGProp_Vinert.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom_Plane.hxx>
#include <OSD_Parallel.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>

#include "cut/SewnFaces.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "offset/MovedSheet.h"
#include "round/ChainStrips.h"
#include "round/JoinedFaces.h"
#include "round/SolidRounderRun.h"
#include "stream/ZorWatchedRun.h"

namespace {

// By its outlines, exactly where these are lines and arcs.
double AreaOfFlat(const TopoDS_Face& iFace) {
  // The positive half of the eight-point Gauss-Legendre rule on -1 to 1. Each place is used with
  // both signs, so these weights, which sum to 1, count twice and give the interval's length of 2.
  static constexpr double places[] = {0.1834346424956498, 0.5255324099163290, 0.7966664774136267, 0.9602898564975363};
  static constexpr double weights[] = {0.3626837833783620, 0.3137066458778873, 0.2223810344533745, 0.1012285362903763};
  double area = 0;
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next()) {
    // Edges inside the face, of neither direction, bound no area.
    if (edge.Current().Orientation() != TopAbs_FORWARD && edge.Current().Orientation() != TopAbs_REVERSED) continue;
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) line = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), iFace, from, to);
    const Geom2dAdaptor_Curve curve(line, from, to);
    // Split where the curve isn't smooth, because the rule is exact for polynomials but not across
    // a knot where two of them meet.
    TColStd_Array1OfReal knots(1, curve.NbIntervals(GeomAbs_CN) + 1);
    curve.Intervals(knots, GeomAbs_CN);
    // Along a line the integrand below is constant, so one part is exact. Other curves get four
    // parts for each smooth piece.
    const int parts = curve.GetType() == GeomAbs_Line ? 1 : 4;
    double swept = 0;
    for (int knot = 1; knot < knots.Upper(); ++knot)
      for (int part = 0; part < parts; ++part) {
        // For knots at 0 and 1 and four parts half is 1/8, and the middles are 1/8, 3/8, 5/8 and
        // 7/8.
        const double half = (knots(knot + 1) - knots(knot)) / (2 * parts), middle = knots(knot) + (2 * part + 1) * half;
        for (int k = 0; k < 8; ++k) {
          gp_Pnt2d point;
          gp_Vec2d way;
          // Even k take the place after the middle, odd ones its mirror image; k / 2 picks the
          // entry that both share.
          curve.D1(middle + (k % 2 == 0 ? half : -half) * places[k / 2], point, way);
          // Green's theorem: half of x dy - y dx, summed round the outlines, is the area. Holes
          // run the other way round and so subtract themselves.
          swept += weights[k / 2] * half * (point.X() * way.Y() - point.Y() * way.X()) / 2;
        }
      }
    // The curve was followed in its own direction; a reversed edge bounds the face in the opposite
    // one.
    area += edge.Current().Orientation() == TopAbs_REVERSED ? -swept : swept;
  }
  // Positive for a face taken forward, whose outer loop runs counter-clockwise in the parameters.
  // Callers therefore orient it forward and deal with the sign themselves.
  return area;
}

// Only the faces that differ are measured.
double VolumeChange(const std::vector<TopoDS_Shape>& iGone, const std::vector<TopoDS_Shape>& iNew,
                    const std::vector<MissingFace>& iMissing, double iPrecision) {
  // Without new faces the box would be void and have no centre to measure from.
  if (iNew.empty()) return 0;
  Bnd_Box box;
  BRepBndLib::Add(GatherShapes(iNew), box, false);
  // Each face is measured as a cone with its tip here. Where the old and new faces together close
  // up, the tip's place cancels out; one nearby keeps the single volumes small, and so the loss of
  // digits when they are summed.
  const gp_Pnt centre((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
  const auto volumeUnder = [&](const TopoDS_Shape& iFace) {
    const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
    if (const auto plane = Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(forward)); !plane.IsNull()) {
      const gp_Ax3& axes = plane->Position();
      // The normal is taken from the two parameter directions, as AreaOfFlat measures in these,
      // and not from the main axis, which points the other way in a left-handed system.
      const double height = gp_Vec(centre, axes.Location()) * (gp_Vec(axes.XDirection()) ^ gp_Vec(axes.YDirection()));
      // A cone's volume: an area of 6 at a height of 2 gives 4, or -4 where the face is reversed.
      return AreaOfFlat(forward) * height / (iFace.Orientation() == TopAbs_REVERSED ? -3 : 3);
    }
    BRepGProp_Face integrand(forward);
    BRepGProp_Domain domain(forward);
    const double volume = iPrecision > 0 ? BRepGProp_Vinert(integrand, domain, centre, iPrecision).Mass()
                                         : BRepGProp_Vinert(integrand, domain, centre).Mass();
    return iFace.Orientation() == TopAbs_REVERSED ? -volume : volume;
  };
  // Splines take long: several threads share them.
  const int gone = int(iGone.size()), count = gone + int(iNew.size());
  // A face that can't be measured leaves its NaN here. That spoils the sum, and the comparison in
  // IsSound is then false whatever the slack.
  std::vector<double> volumes(count, std::numeric_limits<double>::quiet_NaN());
  OSD_Parallel::For(0, count, [&](int iFace) {
    try {
      // Old faces count negatively. The threads need no lock, as each index writes its own place.
      volumes[iFace] = iFace < gone ? -volumeUnder(iGone[iFace]) : volumeUnder(iNew[iFace - gone]);
    } catch (const Standard_Failure&) {  // no change is right then
    }
  });
  double change = std::accumulate(volumes.begin(), volumes.end(), 0.0);
  // Faces that the strips leave open on purpose are added as cones too, from their area vector and
  // one place on them; otherwise the sum would depend on the centre.
  for (const MissingFace& face : iMissing) change += face.Area * (face.At - gp_Vec(centre.XYZ())) / 3;
  return change;
}

// The shape with other faces; null where one goes.
TopoDS_Shape Exchange(const TopoDS_Shape& iShape, const TopTools_DataMapOfShapeShape& iFaces) {
  // The map doesn't look at orientation, so one entry serves a face whichever way it is used, and
  // the new face takes over the orientation of the one it replaces.
  if (iShape.ShapeType() == TopAbs_FACE) {
    const TopoDS_Shape* const other = iFaces.Seek(iShape);
    return !other ? iShape : other->IsNull() ? TopoDS_Shape() : other->Oriented(iShape.Orientation());
  }
  // Built forward and turned at the end: adding to a reversed shape would turn the parts as well.
  // Their orientations are likewise read without that of the parent.
  TopoDS_Shape copy = iShape.Oriented(TopAbs_FORWARD).EmptyCopied();
  for (TopoDS_Iterator part(iShape, false, false); part.More(); part.Next())
    if (const TopoDS_Shape exchanged = Exchange(part.Value(), iFaces); !exchanged.IsNull()) BRep_Builder().Add(copy, exchanged);
  // The empty copy doesn't bring this flag along.
  copy.Closed(iShape.Closed());
  return copy.Oriented(iShape.Orientation());
}

// Spreads from the first face over common edges and compares the number reached with the number of
// faces. Faces that meet at a vertex alone don't hang together. The shell needs at least one face.
bool HangsTogether(const TopoDS_Shape& iShell) {
  TopTools_IndexedDataMapOfShapeListOfShape facesAt;
  TopExp::MapShapesAndAncestors(iShell, TopAbs_EDGE, TopAbs_FACE, facesAt);
  TopTools_MapOfShape reached;
  TopoDS_Iterator face(iShell);
  std::vector<TopoDS_Shape> open{face.Value()};
  reached.Add(open[0]);
  while (!open.empty()) {
    const TopoDS_Shape next = open.back();
    open.pop_back();
    for (TopExp_Explorer edge(next, TopAbs_EDGE); edge.More(); edge.Next())
      for (const TopoDS_Shape& neighbour : facesAt.FindFromKey(edge.Current()))
        if (reached.Add(neighbour)) open.push_back(neighbour);
  }
  return reached.Extent() == iShell.NbChildren();
}

// The solid with a part of its skin exchanged. Null where that part has another border now, or has come apart.
TopoDS_Shape ExchangeSkin(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
  const auto findBorder = [](const TopoDS_Shape& iSkin) {
    // An edge met a second time drops out again, be it shared by two faces or a seam that one face
    // has twice. Poles are passed over, since they stand once in their face without being a
    // border.
    TopTools_MapOfShape border;  // edges that one face has
    for (TopExp_Explorer edge(iSkin, TopAbs_EDGE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current())) && !border.Add(edge.Current())) border.Remove(edge.Current());
    return border;
  };
  // The very same edges are required, not just equal ones: the rest of the skin hangs on them, and
  // the new part is put in without any sewing.
  if (!findBorder(iOld).IsEqual(findBorder(iNew))) return {};
  TopTools_MapOfShape old;
  for (TopExp_Explorer face(iOld, TopAbs_FACE); face.More(); face.Next()) old.Add(face.Current());
  BRep_Builder make;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  // Builds one shell from the untouched faces and the new ones. A solid with several shells would
  // lose their division here, which is why FindSkinAround gives no part of such a solid.
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (!old.Contains(face.Current())) make.Add(shell, face.Current());
  for (TopExp_Explorer face(iNew, TopAbs_FACE); face.More(); face.Next()) make.Add(shell, face.Current());
  if (!HangsTogether(shell)) return {};
  shell.Closed(true);
  TopoDS_Solid solid;
  make.MakeSolid(solid);
  make.Add(solid, shell);
  return solid;
}

// The greatest distance from a few places along an edge to a surface within its bounds.
double GapBetween(const TopoDS_Edge& iEdge, const Handle(Geom_Surface) & iSurface) {
  const BRepAdaptor_Curve curve(iEdge);
  ShapeAnalysis_Surface surface(iSurface);
  double gap = 0;
  // Both ends and the middle. What bulges in between isn't seen, so CoverGapsOfJoined adds a tenth
  // to what it gets from here.
  for (const double ratio : {0.0, 0.5, 1.0}) {
    surface.ValueOfUV(curve.Value((1 - ratio) * curve.FirstParameter() + ratio * curve.LastParameter()), 1e-7);
    gap = std::max(gap, surface.Gap());
  }
  return gap;
}

// Faces that are nearly in one plane leave edges a little off it when they become one. Copies of these, with a tolerance that
// covers the gap, take their place; all cells that change with them get images.
void CoverGapsOfJoined(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iJoined, TrimSewResult& ioResult) {
  BRep_Builder make;
  BRepTools_ReShape exchange;
  TopTools_DataMapOfShapeReal gaps;
  for (const TopoDS_Shape& face : iJoined)
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Shape edge = edges.Current().Oriented(TopAbs_FORWARD);
      // For an edge 0.01 off the surface this gives a tolerance of 0.011, and 0.0121 for its
      // vertices, as a vertex has to cover the ends of its edges.
      const double gap = 1.1 * GapBetween(TopoDS::Edge(edge), BRep_Tool::Surface(TopoDS::Face(face)));
      if (gap <= BRep_Tool::Tolerance(TopoDS::Edge(edge)) || !gaps.Bind(edge, gap)) continue;
      for (TopoDS_Iterator end(edge); end.More(); end.Next()) {
        const TopoDS_Vertex vertex = TopoDS::Vertex(end.Value().Oriented(TopAbs_FORWARD));
        // Vertices are copied before they are widened, since the solid as it was shares them and
        // may still be gone back to. A vertex of several such edges is copied once and then
        // widened further.
        if (!exchange.IsRecorded(vertex)) exchange.Replace(vertex, vertex.EmptyCopied());
        make.UpdateVertex(TopoDS::Vertex(exchange.Value(vertex)), 1.1 * gap);
      }
    }
  if (gaps.IsEmpty()) return;
  // The new vertices make the exchange rebuild the edges and faces that use them. Edges get their
  // tolerance after that, so that it lands on the copies and not on the old solid's own edges.
  ioResult.Shape = exchange.Apply(ioResult.Shape);
  for (TopTools_DataMapOfShapeReal::Iterator edge(gaps); edge.More(); edge.Next())
    make.UpdateEdge(TopoDS::Edge(exchange.Value(edge.Key())), edge.Value());
  // The images noted so far are the cells from before the exchange and would no longer be found in
  // the shape.
  for (TopTools_DataMapOfShapeListOfShape::Iterator cell(ioResult.Images); cell.More(); cell.Next())
    for (TopoDS_Shape& image : cell.ChangeValue()) image = exchange.Value(image);
  // Cells beside the joined faces had no images, as nothing had changed them. Those rebuilt
  // because of a vertex need one now, or the records in Accept would lose them.
  TopTools_IndexedMapOfShape old;
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE}) TopExp::MapShapes(iSolid, kind, old);
  for (int i = 1; i <= old.Extent(); ++i) {
    const TopoDS_Shape &cell = old(i), image = exchange.Value(cell);
    if (ioResult.Images.IsBound(cell) || image.IsSame(cell)) continue;
    ioResult.Images.Bind(cell, {});
    ioResult.Images.ChangeFind(cell).Append(image);
  }
}

// The same face on a surface that holds its own one.
TopoDS_Face PutOn(const Handle(Geom_Surface) & iSurface, const TopoDS_Face& iFace) {
  BRep_Builder make;
  TopoDS_Face face;
  // The longer surface has to keep the parameters of the old one within the face: the traces are
  // taken over as they are. Null where the face has a seam.
  make.MakeFace(face, iSurface, BRep_Tool::Tolerance(iFace));
  for (TopExp_Explorer part(iFace, TopAbs_EDGE); part.More(); part.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(part.Current());
    double from, to;
    // A seam has two traces on its face, and one alone wouldn't describe it.
    if (BRep_Tool::IsClosed(edge, iFace)) return {};
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(edge, iFace, from, to);
    // The edge itself is kept and learns a further trace. So the neighbours still share it, and
    // the new face fits without sewing.
    make.UpdateEdge(edge, trace, iSurface, {}, BRep_Tool::Tolerance(edge));
    make.Range(edge, iSurface, {}, from, to);  // at a pole no curve in space tells it
  }
  // The wires are shared as well. Read from the forward face they keep their own direction;
  // Exchange turns the finished face later.
  for (TopoDS_Iterator wire(iFace.Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) make.Add(face, wire.Value());
  return face;
}

// Measured on the first of the edge's borders, so it must have one. The sign, which tells a ridge
// from a valley, is dropped.
double FindLargestAngle(const FaceNet& iNet, int iEdge, std::initializer_list<double> iRatios) {
  double largest = 0;
  for (const double ratio : iRatios) largest = std::max(largest, std::abs(iNet.AngleAt(iNet.BordersOf(iEdge)[0], ratio)));
  return largest;
}

// Along hardly anything a little more isn't worth a strip.
double LeastKink(const TopoDS_Edge& iEdge, double iRadius) {
  // With a radius of 2, edges shorter than 0.1 are let off up to an angle of 0.02.
  return GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(iEdge)) < 0.05 * iRadius ? 0.02 : SmoothAngle;
}

Bnd_Box BoxOf(const std::vector<TopoDS_Face>& iFaces) {
  Bnd_Box box;
  for (const TopoDS_Face& face : iFaces) BRepBndLib::Add(face, box);
  return box;
}

// Boxes that touch count as meeting, though what they hold may lie apart. That errs towards taking
// a change for one that matters.
bool IsAnyMeeting(const std::vector<Bnd_Box>& iFirst, const std::vector<Bnd_Box>& iSecond) {
  return std::ranges::any_of(iFirst, [&](const Bnd_Box& iOne) {
    return std::ranges::any_of(iSecond, [&](const Bnd_Box& iOther) { return !iOne.IsOut(iOther); });
  });
}

// Goes by boxes as well, one for each face: a single box round them would also cover the empty
// space between.
bool IsAnyAt(const std::vector<TopoDS_Face>& iFaces, const Bnd_Box& iPlace) {
  return std::ranges::any_of(iFaces, [&](const TopoDS_Face& iFace) { return !BoxOf({iFace}).IsOut(iPlace); });
}

// Where borders of the faces among these cells run across each other: strips that want the same place.
std::vector<Bnd_Box> FindCrossings(const std::vector<TopoDS_Shape>& iCells, double iDeflection) {
  std::vector<TopoDS_Shape> faces = iCells;
  // Cells of other kinds have no borders that could be followed on a face.
  std::erase_if(faces, [](const TopoDS_Shape& iCell) { return iCell.ShapeType() != TopAbs_FACE; });
  const FaceNet net(GatherShapes(faces), iDeflection);
  std::vector<Bnd_Box> places;
  const auto cross = [&](int iFace, int iFirst, int iSecond) {
    const std::vector<gp_Pnt2d>&first = net.GetLine(iFirst).Points, &second = net.GetLine(iSecond).Points;
    for (std::size_t i = 0; i + 1 < first.size(); ++i)
      for (std::size_t j = 0; j + 1 < second.size(); ++j) {
        // Solves first[i] + share * own = second[j] + mate * other in the face's parameters. From
        // (0, 0) to (2, 0) and from (1, -1) to (1, 1) the area is 4 and both shares are 0.5: they
        // cross at (1, 0).
        const gp_Vec2d own(first[i], first[i + 1]), other(second[j], second[j + 1]), between(first[i], second[j]);
        const double area = own.Crossed(other);
        // Parallel pieces have no single crossing, and the division would fail.
        if (area == 0) continue;
        const double share = between.Crossed(other) / area, mate = between.Crossed(own) / area;
        constexpr double beside = 1e-6;  // neighbours have a common end
        if (!(std::min(share, mate) > beside && std::max(share, mate) < 1 - beside)) continue;
        Bnd_Box& place = places.emplace_back();
        place.Set(gp_Pnt(net.Evaluate(iFace, first[i].Translated(own * share)).Point.XYZ()));
        // The pieces stray from the true curves by up to about this much.
        place.Enlarge(iDeflection);
      }
  };
  for (int face = 0; face < net.GetFaceCount(); ++face)
    for (const int border : net.GetFace(face).Borders)
      net.VisitBorders(face, net.GetBorder(border).Low, net.GetBorder(border).High, [&](int iOther) {
        // Takes a pair once, and no border with itself.
        if (iOther > border) cross(face, border, iOther);
      });
  return places;
}

// A loop that touches itself may have no one way round.
bool HasBrokenLoop(const TopoDS_Shape& iFace) {
  const TopoDS_Face face = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  for (TopExp_Explorer wire(face, TopAbs_WIRE); wire.More(); wire.Next()) {
    // The explorer goes from edge to edge over common vertices and stops where it can't go on. If
    // it has passed fewer or more edges than the wire holds, the count doesn't come back to zero.
    int count = 0;
    for (TopoDS_Iterator edge(wire.Current()); edge.More(); edge.Next()) ++count;
    for (BRepTools_WireExplorer edge(TopoDS::Wire(wire.Current()), face); edge.More(); edge.Next()) --count;
    if (count != 0) return true;
  }
  return false;
}

// Where a strip goes on from a stop, nothing may be left of that between both.
bool HasNoArea(const TopoDS_Shape& iFace, double iDeflection) {
  const TopoDS_Face& face = TopoDS::Face(iFace);
  // Other surfaces aren't judged here, as AreaOfFlat measures in parameters, which are true
  // lengths on a plane.
  if (BRepAdaptor_Surface(face, false).GetType() != GeomAbs_Plane) return false;
  double length = 0;
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
    length += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(edge.Current())));
  // Compares the mean width with the deflection. A sliver 10 long and 1e-5 wide has an area of
  // 1e-4; with a deflection of 0.01 the limit is 1e-5 * 20 = 2e-4, so it counts as nothing.
  return std::abs(AreaOfFlat(TopoDS::Face(face.Oriented(TopAbs_FORWARD)))) < 1e-3 * iDeflection * length;
}

// The smaller a bad cell is, the better it tells the place.
double ExtentOf(const Bnd_Box& iPlace) { return iPlace.IsWhole() ? 1e300 : iPlace.SquareExtent(); }
// No places at all give the same as a box without bounds: they tell nothing about where the
// trouble is.
double SmallestExtent(const std::vector<Bnd_Box>& iPlaces) {
  double smallest = 1e300;
  for (const Bnd_Box& place : iPlaces) smallest = std::min(smallest, ExtentOf(place));
  return smallest;
}

}  // namespace

// A strip widens the face that it ends on where the edges round that are of the other kind. Where that one is split from the
// strip's edge on, and both parts lie in one plane, they become one first.
bool SolidRounderRun::JoinCaps(const std::vector<StripCluster>& iClusters) {
  // Faces already in this map are left alone for the rest of the call, because the net still
  // describes them as they were.
  TopTools_DataMapOfShapeShape joined;  // null for those that went into others
  TrimSewResult result;
  const auto join = [&](int iEdge) {
    const std::vector<int>& borders = _Solid.Net().BordersOf(iEdge);
    // Needs a smooth edge between two faces; an open or sharp one can't vanish.
    if (borders.size() != 2 || !_Solid.Net().IsSmooth(borders[0])) return;
    const int first = _Solid.Net().GetBorder(borders[0]).Face, second = _Solid.Net().GetBorder(borders[1]).Face;
    const TopoDS_Face &kept = _Solid.Net().GetFace(first).Face, &gone = _Solid.Net().GetFace(second).Face;
    if (first == second || joined.IsBound(kept) || joined.IsBound(gone)) return;
    const TopoDS_Face face = JoinPlanarFaces(_Solid.Net(), first, second);
    if (face.IsNull()) return;
    // The first face's place is taken by the joined one, and Exchange leaves the second out. Both
    // get the joined face as image, so that records of either find it.
    joined.Bind(kept, face);
    joined.Bind(gone, TopoDS_Shape());
    for (const TopoDS_Face& old : {kept, gone}) {
      result.Images.Bind(old, {});
      result.Images.ChangeFind(old).Append(face);
    }
    // Edges between the two are gone. An empty list says so, whereas no entry at all would mean
    // that they are unchanged.
    for (const int border : _Solid.Net().GetFace(first).Borders)
      if (const int mate = _Solid.Net().GetBorder(border).Mate; mate >= 0 && _Solid.Net().GetBorder(mate).Face == second)
        result.Images.Bind(_Solid.Net().GetEdge(_Solid.Net().GetBorder(border).Edge), {});
  };
  for (const StripCluster& cluster : iClusters)
    for (const int chain : cluster.Chains)
      for (const StripTip& tip : _Plan.Chains[chain].Tips) {
        if (tip.Edge < 0 || tip.How != StripFinish::Cap || std::ranges::none_of(_Solid.EdgesAt(tip.Vertex), [&](int iEdge) {
              return _Solid.Net().KindOf(iEdge) * _Plan.Chains[chain].Of.Sign > 0;
            }))
          continue;
        const std::vector<int> caps = _Solid.FindCaps(tip.Vertex, tip.Edge);
        // An edge with caps on both sides is where the end face is split.
        for (const int edge : _Solid.EdgesAt(tip.Vertex))
          if (std::ranges::all_of(_Solid.Net().BordersOf(edge), [&](int iBorder) {
                return std::ranges::find(caps, _Solid.Net().GetBorder(iBorder).Face) != caps.end();
              }))
            join(edge);
      }
  if (joined.IsEmpty()) return false;
  result.Shape = Exchange(_Progress.Shape, joined);
  std::vector<TopoDS_Shape> faces;
  for (TopTools_DataMapOfShapeShape::Iterator face(joined); face.More(); face.Next())
    if (!face.Value().IsNull()) faces.push_back(face.Value());
  // Has to come before Accept, which translates its records by these images.
  CoverGapsOfJoined(_Progress.Shape, faces, result);
  // Without clusters Accept takes the whole solid for changed, so no remembered failure outlasts
  // this.
  Accept(result, {});
  return true;
}

// A spline surface may end where its face does. Where a strip ends beyond that it has to go on first.
bool SolidRounderRun::ExtendCaps(const std::vector<StripCluster>& iClusters) {
  TopTools_DataMapOfShapeShape extended;
  TrimSewResult result;
  for (const StripCluster& cluster : iClusters)
    for (const int index : cluster.Chains)
      for (const StripTip& tip : _Plan.Chains[index].Tips) {
        // Planes and the like go on by themselves; free-form surfaces may end at their bounds.
        if (tip.Edge < 0 || tip.How != StripFinish::Cap || tip.Cap < 0 || !_Solid.IsFreeForm(tip.Cap)) continue;
        const double radius = _Plan.Chains[index].Radius;
        const TopoDS_Face& old = _Solid.Net().GetFace(tip.Cap).Face;
        const Handle(Geom_Surface) surface = BRep_Tool::Surface(old);
        const double gap = GapBetween(tip.End.Edge, surface);
        // Off by less than a thousandth of the radius is near enough. A cap is lengthened once in
        // a call, even where several strips end on it.
        if (gap < 1e-3 * radius || extended.IsBound(old)) continue;
        // With a radius of 2 and a gap of 0.4 it is lengthened by 2.6.
        const Handle(Geom_Surface) longer = ExtendSurface(surface, 1.5 * gap + radius);
        // Taken only if it brings the strip's end to a tenth of the gap or nearer; otherwise the
        // solid would be changed for nothing.
        if (longer == surface || GapBetween(tip.End.Edge, longer) > 0.1 * gap) continue;
        const TopoDS_Face face = PutOn(longer, old);
        if (face.IsNull()) continue;
        extended.Bind(old, face);
        result.Images.Bind(old, {});
        result.Images.ChangeFind(old).Append(face);
      }
  if (extended.IsEmpty()) return false;
  result.Shape = Exchange(_Progress.Shape, extended);
  Accept(result, {});
  return true;
}

// Boxes round all that its strips can change.
std::vector<Bnd_Box> SolidRounderRun::FindReach(const StripCluster& iCluster) const {
  double largest = 0;
  for (const int chain : iCluster.Chains) largest = std::max(largest, _Plan.Chains[chain].Radius);
  std::vector<Bnd_Box> reach;
  // One box for each face, since a single one round a long bent strip would take in much that it
  // doesn't touch. The margin is twice the largest radius in the cluster.
  for (const TopoDS_Face& face : iCluster.Faces) reach.emplace_back(BoxOf({face})).Enlarge(2 * largest);
  return reach;
}

// The faces of the solid that the cluster can change, as a skin: what lies farther away only costs time. The solid itself where
// they are most of it, or where it isn't plain that the rest stays.
TopoDS_Shape SolidRounderRun::FindSkinAround(const StripCluster& iCluster) const {
  // ExchangeSkin builds a solid of one shell, and lids have to be taken off the whole afterwards.
  // Such cases are sewn into the whole solid.
  if (!iCluster.Lids.empty() || _Progress.Shape.ShapeType() != TopAbs_SOLID || _Progress.Shape.NbChildren() != 1)
    return _Progress.Shape;
  std::vector<ZorMathBox> boxes;
  for (const Bnd_Box& box : FindReach(iCluster)) boxes.push_back(FromEngine(box));
  const ZorBoxTree reach(boxes);
  TopoDS_Shell skin;
  BRep_Builder().MakeShell(skin);
  int count = 0, near = 0;
  for (TopExp_Explorer face(_Progress.Shape, TopAbs_FACE); face.More(); face.Next(), ++count) {
    if (reach.FindMeeting(FromEngine(_Solid.BoxOfFace(face.Current()))).empty()) continue;
    BRep_Builder().Add(skin, face.Current());
    ++near;
  }
  // 40 of 100 faces are sewn as a skin; with 50 the whole solid is used, as little would be saved.
  return 2 * near < count ? TopoDS_Shape(skin) : _Progress.Shape;
}

// The clusters' faces in place of what they cut off, sound or not. Kinks are worth finer tolerances.
bool SolidRounderRun::SewInto(const TopoDS_Shape& iTarget, const std::vector<StripCluster>& iClusters, TrimSewResult& oResult,
                              std::vector<Bnd_Box>& oBadPlaces) {
  // The result is sewn with tolerances in proportion to the smallest radius among the clusters. It
  // is sound if true is returned; if false, the bad places tell where it failed, as far as that is
  // known.
  std::vector<TopoDS_Shape> faces;
  TrimSewOptions options;
  options.Surfaces = &_Surfaces;
  double smallest = 1e300;
  for (const StripCluster& cluster : iClusters) {
    faces.insert(faces.end(), cluster.Faces.begin(), cluster.Faces.end());
    options.Curves.insert(options.Curves.end(), cluster.Curves.begin(), cluster.Curves.end());
    for (const int chain : cluster.Chains) smallest = std::min(smallest, _Plan.Chains[chain].Radius);
  }
  constexpr double usualTolerance = 2e-3;
  // Cuts are kept for later calls only where all of them work with the same tolerance, which needs
  // one radius throughout. For a radius of 2 it is 0.004.
  const bool isOneSize = std::ranges::all_of(_Task.Asked, [&](const EdgeToRound& iEdge) { return iEdge.Radius == smallest; });
  if (isOneSize) options.Cuts = &_Cuts;
  const auto sew = [&](double iTolerance) {
    oBadPlaces.clear();
    // Cuts made at one tolerance don't serve another. They stay off for the further tries of this
    // call too.
    if (iTolerance != usualTolerance) options.Cuts = nullptr;
    try {
      oResult = TrimAndSew(iTarget, GatherShapes(faces), iTolerance * smallest, options);
      return IsSound(oResult, iTarget, iClusters, oBadPlaces);
    } catch (const Standard_Failure&) {  // as if refused
      return false;
    }
  };
  bool isSound = sew(usualTolerance);
  // Borders that meet at a small angle cross each other beside their common vertex, unless it is larger.
  if (!isSound && iClusters.size() == 1 && !oResult.Shape.IsNull()) {
    const std::vector<Bnd_Box> before = oBadPlaces;
    // For a radius of 2 the tolerance goes up from 0.004 to 0.012. If that fails as well, the
    // places of the try with the smallest bad cell are kept, since LearnFromFailure looks for the
    // culprit there.
    isSound = sew(6e-3);
    if (!isSound && SmallestExtent(before) < SmallestExtent(oBadPlaces)) oBadPlaces = before;
  }
  if (!isSound) return false;
  // Beside its contact a strip leaves the face at a small angle, and for a while both are taken for one.
  int kinks = CountNewKinks(oResult, smallest);
  for (const double tolerance : {3e-4, 4e-5}) {
    // Finer sewing is left out where there is nothing to gain, or where the state of the run or
    // the order asks for less effort.
    if (kinks == 0 || _IsAnyCut || _Task.Order == RoundingOrder::Coarse) break;
    const TrimSewResult before = oResult;
    // A finer try that isn't sound counts as no gain, and the earlier sound result comes back.
    const int left = sew(tolerance) ? CountNewKinks(oResult, smallest) : kinks;
    if (left < kinks) {
      kinks = left;
      _IsAnyFine = true;
    } else {
      oResult = before;
    }
  }
  return true;
}

// Same edges in the same order, with the same kinds of ends. If an end is finished in another way
// now, it is another attempt and deserves a new try.
bool SolidRounderRun::Failure::IsOf(const Failure& iOther) const {
  return Ends == iOther.Ends && std::ranges::equal(Edges, iOther.Edges, [](const TopoDS_Shape& iOne, const TopoDS_Shape& iTwo) {
           return iOne.IsSame(iTwo);
         });
}

// Edges are noted as shapes, as their numbers in the net change with the solid. Reach and bad
// places are left for LearnFromFailure to fill in.
SolidRounderRun::Failure SolidRounderRun::Describe(const StripCluster& iCluster) const {
  Failure failure;
  for (const int chain : iCluster.Chains) {
    for (const int edge : _Plan.Chains[chain].Of.Edges) failure.Edges.push_back(_Solid.Net().GetEdge(edge));
    for (const StripTip& tip : _Plan.Chains[chain].Tips) failure.Ends.push_back(tip.How);
  }
  return failure;
}

// Those that failed before wait until nothing else can be sewn.
void SolidRounderRun::SewReady(const std::vector<StripCluster>& iClusters) {
  std::vector<StripCluster> fresh;
  std::vector<std::pair<const StripCluster*, std::vector<Bnd_Box>>> failed;  // and the bad places
  for (const StripCluster& cluster : iClusters) {
    const Failure own = Describe(cluster);
    const auto known = std::ranges::find_if(_Failures, [&](const Failure& iFailure) { return iFailure.IsOf(own); });
    if (known == _Failures.end())
      fresh.push_back(cluster);
    else
      failed.emplace_back(&cluster, known->BadPlaces);
  }
  Sew(fresh);
  // Once something was sewn, the old failures stay remembered: the next round may bring a solid in
  // which they fit.
  if (_IsChanged) return;
  // Nothing has changed, so waiting is of no more use. With the memory emptied LearnFromFailure
  // goes on to stops and refusals.
  _Failures.clear();
  for (const auto& [cluster, badPlaces] : failed) LearnFromFailure(*cluster, badPlaces);
  PartAtHoldUps();
}

// Where a skin that should be closed has come open.
static void AddOpenPlaces(const TopoDS_Shape& iSkin, std::vector<Bnd_Box>& ioPlaces) {
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  // Each open edge gets a box of its own, so that SewApart can blame the strips beside it and
  // spare the others.
  TopExp::MapShapesAndAncestors(iSkin, TopAbs_EDGE, TopAbs_FACE, faces);  // a seam's face stands there twice
  for (int k = 1; k <= faces.Extent(); ++k)
    if (faces(k).Extent() == 1 && !BRep_Tool::Degenerated(TopoDS::Edge(faces.FindKey(k))))
      BRepBndLib::Add(faces.FindKey(k), ioPlaces.emplace_back());
}

// All clusters at once; where that fails those away from the bad cells first, and each of the others alone, in its surroundings.
void SolidRounderRun::Sew(const std::vector<StripCluster>& iClusters, bool iIsRest) {
  if (iClusters.empty()) return;
  TrimSewResult result;
  std::vector<Bnd_Box> badPlaces;
  // One cluster is sewn into its surroundings, several into the whole, as their neighbourhoods may
  // be anywhere.
  const TopoDS_Shape target = iClusters.size() == 1 ? FindSkinAround(iClusters[0]) : _Progress.Shape;
  bool isSound = SewInto(target, iClusters, result, badPlaces);
  if (isSound && !target.IsSame(_Progress.Shape)) {
    // The sewn skin goes back into the solid. That gives null if its outer border was cut too, and
    // then the sewing is repeated on the whole.
    result.Shape = ExchangeSkin(_Progress.Shape, target, result.Shape);
    if (result.Shape.IsNull()) isSound = SewInto(_Progress.Shape, iClusters, result, badPlaces);  // it reaches farther
  }
  if (isSound) {
    const TrimSewResult whole = WithoutLids(result, iClusters);
    // Soundness was judged with the lids on. Without them the skin must be closed, unless the
    // solid was open before.
    if (HasFreeEdges(_Progress.Shape) || !HasFreeEdges(whole.Shape)) return Accept(whole, iClusters);
    AddOpenPlaces(whole.Shape, badPlaces);
  }
  if (iClusters.size() > 1)
    SewApart(iClusters, badPlaces, iIsRest);
  else
    LearnFromFailure(iClusters[0], badPlaces);
}

void SolidRounderRun::SewApart(const std::vector<StripCluster>& iClusters, const std::vector<Bnd_Box>& iBadPlaces, bool iIsRest) {
  constexpr std::size_t few = 32;  // take less time one by one than all their halves
  const auto isHit = [&](const std::vector<TopoDS_Face>& iFaces) {
    return std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) { return IsAnyAt(iFaces, iPlace); });
  };
  std::vector<StripCluster> good, blamed;
  for (const StripCluster& cluster : iClusters) (isHit(cluster.Faces) ? blamed : good).push_back(cluster);
  // At first the good ones are sewn together wherever there are any. Within such a rest this is
  // repeated only while few are blamed: 5 against 20 pass, 6 don't. Each time fewer go in
  // together, so it comes to an end.
  if (!blamed.empty() && (iIsRest ? 4 * blamed.size() <= good.size() : !good.empty())) {
    Sew(good, true);
    // A single cluster doesn't come back here, whether it succeeds or not.
    for (const StripCluster& cluster : blamed) Sew({cluster});
  } else if (iClusters.size() <= few) {
    for (const StripCluster& cluster : iClusters) Sew({cluster});
  } else {
    // 100 clusters become two lots of 50, each first tried in one go.
    const auto middle = iClusters.begin() + std::ptrdiff_t(iClusters.size() / 2);
    Sew({iClusters.begin(), middle});
    Sew({middle, iClusters.end()});
  }
}

// Of a cluster that can't be sewn the strip that the trouble lies at stays sharp, or ends before it. The others try again in the
// next round.
void SolidRounderRun::LearnFromFailure(const StripCluster& iCluster, std::vector<Bnd_Box> iBadPlaces) {
  // To cut a strip at its openings takes longer than all else: not twice in vain.
  if (ShutOpenings(iCluster)) return;
  // A failed trial leaves no trace in the plan.
  if (iCluster.IsTrial) return;
  // The others have changed the solid: it may fit later.
  if (_IsChanged) {
    // Kept with its reach, so that Accept can drop it as soon as something changes nearby. If that
    // has happened already, it isn't kept, and the next round tries it as new.
    Failure failure = Describe(iCluster);
    failure.Reach = FindReach(iCluster);
    failure.BadPlaces = std::move(iBadPlaces);
    if (!IsAnyMeeting(failure.Reach, _Changed)) _Failures.push_back(std::move(failure));
    return;
  }
  // From here on the mildest remedy comes first: hold-ups, edges without room, other ends, stops,
  // and at last refusal. Each step that changes something returns, so that the next round can try
  // with that alone.
  bool isHeldUp = false;
  // The call stands first, so that each chain is asked even after one was held up. The same order
  // is kept in the loops below.
  for (const int chain : iCluster.Chains) isHeldUp = _HoldUps.FindAlong(_Plan.Chains[chain], iBadPlaces) || isHeldUp;
  if (isHeldUp) return;
  std::vector<int> edges, tight;
  for (const int chain : iCluster.Chains)
    for (const int edge : _Plan.Chains[chain].Of.Edges) {
      edges.push_back(edge);
      if (!HasRoom(_Solid, _Plan.Chains[chain], edge)) tight.push_back(edge);
    }
  // If none or all of the edges lack room, that doesn't single out the trouble, and other remedies
  // are tried.
  if (!tight.empty() && tight.size() < edges.size()) {
    for (const int edge : tight) _Progress.Refused.Add(_Solid.Net().GetEdge(edge));
    return;
  }
  bool isAnyRisky = false;
  for (const int chain : iCluster.Chains)
    if (std::ranges::any_of(_Plan.Chains[chain].Tips, &StripTip::IsRisky))
      isAnyRisky = _Solid.Mark(_Progress.Safe, _Plan.Chains[chain].Of) || isAnyRisky;
  if (isAnyRisky) return;
  // Ends that come to a point, a step or a strait give way to plain stops before any edge is given
  // up.
  for (const int chain : iCluster.Chains)
    for (const StripTip& tip : _Plan.Chains[chain].Tips)
      if (tip.Edge >= 0 && (tip.How == StripFinish::Point || tip.How == StripFinish::Step || tip.How == StripFinish::Strait))
        isAnyRisky = LetStop(tip) || isAnyRisky;
  if (isAnyRisky) return;
  if (StopAtCorner(iCluster, iBadPlaces)) return;
  // Of those at the smallest bad cell the shortest stays sharp.
  if (iBadPlaces.empty()) iBadPlaces.emplace_back().SetWhole();
  // Smallest first; a box without bounds goes last. Where no place was known, one such box was put
  // in, which meets each strip, so the shortest of the cluster is taken.
  std::ranges::sort(iBadPlaces, {}, ExtentOf);
  const StripChain* worst = nullptr;
  std::size_t place = 0;
  // The place is counted on once more after the strip is found, so the one that decided is place -
  // 1.
  for (; place < iBadPlaces.size() && !worst; ++place)
    for (const int index : iCluster.Chains)
      if (const StripChain& chain = _Plan.Chains[index];
          IsAnyAt(chain.Cells.Faces, iBadPlaces[place]) && (!worst || _Solid.LengthOf(chain.Of) < _Solid.LengthOf(worst->Of)))
        worst = &chain;
  // The trouble touches none of the strips, so none can be blamed before the others.
  if (!worst) {
    for (const int chain : iCluster.Chains) Refuse(_Plan.Chains[chain]);
    return;
  }
  // It may still do between stops, unless the trouble lies far from its ends.
  Bnd_Box beside = iBadPlaces[place - 1];
  // With a radius of 2 an end within about 20 of the place may still be turned into a stop. A box
  // without bounds can't grow and takes in both ends.
  if (!beside.IsWhole()) beside.Enlarge(10 * worst->Radius);
  bool isAnyNew = false;
  for (const StripTip& tip : worst->Tips)
    if (tip.Edge >= 0 && tip.How != StripFinish::Stop && !beside.IsOut(gp_Pnt(_Solid.PointOf(tip.Vertex).XYZ())))
      isAnyNew = LetStop(tip) || isAnyNew;
  // Both ends are stops already or lie too far off, so edges have to stay sharp.
  if (!isAnyNew) RefuseAt(*worst, iBadPlaces[place - 1]);
}

// False where no strip runs past an opening.
bool SolidRounderRun::ShutOpenings(const StripCluster& iCluster) {
  bool isAny = false;
  for (const int index : iCluster.Chains) {
    if (_Plan.Chains[index].Way.Openings.empty()) continue;
    isAny = true;
    // Looks through the whole plan and not just the cluster: a strip that runs over this one meets
    // the same openings.
    for (const StripChain& chain : _Plan.Chains)
      if (&chain == &_Plan.Chains[index] || RunsOver(_Solid, _Plan.Chains[index], chain))
        for (const int edge : chain.Of.Edges) _Progress.Shut.Add(_Solid.Net().GetEdge(edge));
  }
  // True even if the edges had been shut before; LearnFromFailure then does nothing further.
  return isAny;
}

// Only the edges beside the place, if it is small.
void SolidRounderRun::RefuseAt(const StripChain& iChain, const Bnd_Box& iPlace) {
  constexpr int samples = 32;
  const double reach = 3 * iChain.Radius;
  std::vector<int> near;
  // With a radius of 2 the place may have a diagonal of up to 6. A larger one says too little
  // about which edges are to blame.
  if (!iPlace.IsWhole() && iPlace.SquareExtent() <= reach * reach)
    for (const int edge : iChain.Of.Edges) {
      const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(edge));
      const double from = curve.FirstParameter(), step = (curve.LastParameter() - from) / samples;
      // Tries 33 places along the edge, spaced evenly by parameter, and ends with the first that
      // is near, so an edge is noted once.
      for (int k = 0; k <= samples && (near.empty() || near.back() != edge); ++k) {
        Bnd_Box beside;
        beside.Set(curve.Value(from + k * step));
        beside.Enlarge(reach);
        if (!beside.IsOut(iPlace)) near.push_back(edge);
      }
    }
  // If the place is too large, or no edge is near it, the whole chain stays sharp.
  if (near.empty()) return Refuse(iChain);
  for (const int edge : near) _Progress.Refused.Add(_Solid.Net().GetEdge(edge));
}

// Where trouble lies at a corner the strips end before it, each for itself. Small bad cells tell the places. False where there is
// no such corner.
bool SolidRounderRun::StopAtCorner(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  bool isAnyNew = false;
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _Plan.Chains[index];
    const double reach = 3 * chain.Radius;
    for (const StripTip& tip : chain.Tips) {
      if (tip.Edge < 0 || tip.How == StripFinish::Stop) continue;
      Bnd_Box corner;
      corner.Set(BRep_Tool::Pnt(TopoDS::Vertex(_Solid.GetVertex(tip.Vertex))));
      corner.Enlarge(reach);
      if (std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) {
            // Large cells touch corners that have nothing to do with the trouble.
            return !iPlace.IsWhole() && iPlace.SquareExtent() <= reach * reach && !corner.IsOut(iPlace);
          }))
        isAnyNew = (tip.How == StripFinish::Mitre && PartMitre(tip.Vertex)) || LetStop(tip) || isAnyNew;
    }
  }
  return isAnyNew;
}

// Where a strip doesn't touch what it ends on: two that overlap by little may be sewn together, with a kink between them. Also
// where one doesn't go on smoothly into the balls at its end.
std::vector<TopoDS_Shape> SolidRounderRun::FindKinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters,
                                                     const std::vector<TopoDS_Shape>& iNewFaces) const {
  // Gathers the edges along which strips should go on smoothly, and returns those with an angle.
  // The faces on both sides have to be in one net for that.
  std::vector<TopoDS_Shape> faces = iNewFaces, tracks, kinks;
  const auto goesOn = [](const StripTip& iTip) {
    return iTip.Edge >= 0 && (iTip.How == StripFinish::Ball || iTip.How == StripFinish::Step || iTip.How == StripFinish::Strait);
  };
  double smallest = 1e300;
  for (const StripCluster& cluster : iClusters) {
    if (std::ranges::any_of(cluster.Chains, [&](int iChain) { return _Plan.Chains[iChain].Way.IsFlat; })) continue;
    for (const StripCell& cell : cluster.New)  // also of steps and half balls
      if (const TopTools_ListOfShape* const images = cell.Wall > 0 ? iResult.Images.Seek(cell.Cell) : nullptr)
        for (const TopoDS_Shape& image : *images) {
          tracks.push_back(image);
          // Where the contact fell on an edge that was there before, the face beyond it may be
          // unchanged and so not among the new ones. It is added from the old solid.
          if (const int old = _Solid.Net().FindEdge(image); old >= 0)
            for (const int border : _Solid.Net().BordersOf(old))
              faces.push_back(_Solid.Net().GetFace(_Solid.Net().GetBorder(border).Face).Face);
        }
    for (const int index : cluster.Chains) {
      const StripChain& chain = _Plan.Chains[index];
      smallest = std::min(smallest, chain.Radius);
      for (const StripTip& tip : chain.Tips)
        if (goesOn(tip) && !tip.End.Edge.IsNull()) {
          // An end that the sewing didn't change has no images and stands for itself.
          const TopTools_ListOfShape* const images = iResult.Images.Seek(tip.End.Edge);
          if (images)
            tracks.insert(tracks.end(), images->begin(), images->end());
          else
            tracks.push_back(tip.End.Edge);
        }
    }
  }
  // Where a wall was just as high as the ball its other rim stays.
  TopTools_MapOfShape rims;
  // Sharp edges of the old solid, and what became of them, have their angle from before and are no
  // fault of the strip.
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) {
    if (!_Solid.IsSharp(edge)) continue;
    rims.Add(_Solid.Net().GetEdge(edge));
    if (const TopTools_ListOfShape* const images = iResult.Images.Seek(_Solid.Net().GetEdge(edge)))
      for (const TopoDS_Shape& image : *images) rims.Add(image);
  }
  const FaceNet net(GatherShapes(faces), 1e-3 * smallest);
  for (const TopoDS_Shape& track : tracks) {
    if (rims.Contains(track)) continue;
    const int edge = net.FindEdge(track);
    // An edge with one face in this net can't be judged. The places keep away from the ends.
    if (edge >= 0 && net.BordersOf(edge).size() == 2 &&
        FindLargestAngle(net, edge, {0.25, 0.5, 0.75}) > LeastKink(net.GetEdge(edge), smallest))
      kinks.push_back(track);
  }
  return kinks;
}

// New edges at which two faces nearly go on into each other.
int SolidRounderRun::CountNewKinks(const TrimSewResult& iResult, double iRadius) const {
  // From this angle on an edge passes for a real one. With a radius of 2, a new edge 0.05 long
  // counts at 0.1, but not at 0.01 or 0.3.
  constexpr double mostAngle = 0.25;
  TopTools_MapOfShape old;
  // Remnants of old edges aren't new, so their angles don't count against the sewing.
  for (TopTools_DataMapOfShapeListOfShape::Iterator cell(iResult.Images); cell.More(); cell.Next())
    if (_Solid.Net().FindEdge(cell.Key()) >= 0)
      for (const TopoDS_Shape& image : cell.Value()) old.Add(image);
  const FaceNet net(GatherShapes(FindFacesOnlyIn(iResult.Shape, _Progress.Shape)), _Solid.Net().GetDeflection());
  int count = 0;
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge) {
    const std::vector<int>& borders = net.BordersOf(edge);
    if (borders.size() != 2 || old.Contains(net.GetEdge(edge)) || _Solid.Net().FindEdge(net.GetEdge(edge)) >= 0) continue;
    const double largest = FindLargestAngle(net, edge, {0.02, 0.25, 0.5, 0.75, 0.98});
    count += largest < mostAngle && largest > LeastKink(net.GetEdge(edge), iRadius);
  }
  return count;
}

// A closed, valid solid whose volume changed about as the rounded edges let expect.
bool SolidRounderRun::IsSound(const TrimSewResult& iResult, const TopoDS_Shape& iTarget,
                              const std::vector<StripCluster>& iClusters, std::vector<Bnd_Box>& oBadPlaces) const {
  // Returns false so that a check can end with it and name the cells in one step.
  const auto blame = [&](const std::vector<TopoDS_Shape>& iCells) {
    for (const TopoDS_Shape& cell : iCells) oBadPlaces.push_back(FindBoxOfCell(cell));
    return false;
  };
  // What the sewing itself complained about is noted first, whether or not it gave a shape.
  for (const gp_Pnt& place : iResult.Places) oBadPlaces.emplace_back().Set(place);
  if (iResult.Shape.IsNull()) return !iResult.Places.empty() ? false : blame(iResult.Refused);
  double change = 0, slack = 0, largest = 0;
  std::vector<MissingFace> missing;
  for (const StripCluster& cluster : iClusters) {
    change += cluster.Change;
    slack += cluster.Slack;
    missing.insert(missing.end(), cluster.Missing.begin(), cluster.Missing.end());
    for (const int chain : cluster.Chains) largest = std::max(largest, _Plan.Chains[chain].Radius);
  }
  // Compared with the target and not with the solid, as the target may be just a part of the skin.
  const std::vector<TopoDS_Shape> gone = FindFacesOnlyIn(iTarget, iResult.Shape), added = FindFacesOnlyIn(iResult.Shape, iTarget);
  // For a radius of 2 this lies between 0.013 and 0.04: old gaps of 0.001 give 0.013, of 0.01 give
  // 0.02, of 0.05 give 0.04.
  const double mostGap = std::clamp(2 * FindLargestGap(gone), 6.5e-3 * largest, 2e-2 * largest);  // about as the solid was there
  const std::vector<TopoDS_Shape> invalid = SettleNewFaces(added, iTarget, mostGap);
  if (!invalid.empty()) {
    // Crossings tell the place more closely than whole invalid faces do, which may run along many
    // strips. The faces are blamed only where there are none.
    const std::vector<Bnd_Box> crossings = FindCrossings(invalid, _Solid.Net().GetDeflection());
    oBadPlaces.insert(oBadPlaces.end(), crossings.begin(), crossings.end());
    return !crossings.empty() ? false : blame(invalid);
  }
  const auto isBroken = [&](const TopoDS_Shape& iFace) {
    return HasBrokenLoop(iFace) || HasNoArea(iFace, _Solid.Net().GetDeflection());
  };
  if (const auto broken = std::ranges::find_if(added, isBroken); broken != added.end()) return blame({*broken});
  if (const std::vector<TopoDS_Shape> kinks = FindKinks(iResult, iClusters, added); !kinks.empty()) return blame(kinks);
  const auto isRight = [&](double iPrecision) {
    // An expected change of -5 with a slack of 0.1 lets -5.05 pass. Without a measured volume the
    // comparison is false, so the result is refused.
    return std::abs(VolumeChange(gone, added, missing, iPrecision) - change) <= slack;
  };
  return isRight(0) || isRight(1e-6);  // splines need a finer integration
}

TrimSewResult SolidRounderRun::WithoutLids(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) const {
  TrimSewResult result = iResult;
  TopTools_DataMapOfShapeShape lids;
  for (const StripCluster& cluster : iClusters)
    for (const TopoDS_Face& lid : cluster.Lids)
      if (TopTools_ListOfShape* const images = result.Images.ChangeSeek(lid)) {
        for (const TopoDS_Shape& image : *images) lids.Bind(image, TopoDS_Shape());
        // The lid is marked as gone, so that nothing follows it to a face that the shape no longer
        // has. The caller's result stays as it was.
        images->Clear();
      }
  if (!lids.IsEmpty()) result.Shape = Exchange(result.Shape, lids);
  return result;
}

void SolidRounderRun::Accept(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) {
  // Has to stand before the changes below, as it is the state from before them that can be gone
  // back to.
  if ((_Task.IsGainWanted || _Phase != Phase::Rounds) && !iClusters.empty()) KeepWayBack(iClusters);
  const auto visitImages = [&](const TopoDS_Shape& iOld, const auto& iVisit) {
    // No entry means unchanged, so the cell stands for itself. An empty list means gone, and
    // nothing is visited. An edge cut in two passes its radius on to both parts.
    if (!iResult.Images.IsBound(iOld)) return iVisit(iOld);
    for (const TopoDS_Shape& image : iResult.Images.Find(iOld)) iVisit(image);
  };
  TopTools_DataMapOfShapeReal radii;
  for (TopTools_DataMapOfShapeReal::Iterator edge(_Progress.Radii); edge.More(); edge.Next())
    visitImages(edge.Key(), [&](const TopoDS_Shape& iImage) { radii.Bind(iImage, edge.Value()); });
  _Progress.Radii = radii;
  for (TopTools_MapOfShape* const edges : {&_Progress.Refused, &_Progress.Shut, &_Progress.EdgesOfSteps}) {
    TopTools_MapOfShape images;
    for (TopTools_MapOfShape::Iterator edge(*edges); edge.More(); edge.Next())
      visitImages(edge.Key(), [&](const TopoDS_Shape& iImage) { images.Add(iImage); });
    *edges = images;
  }
  // What is left of an edge beyond a stop stays sharp, and so does the stop's own border.
  const auto refuseImages = [&](const TopoDS_Shape& iOld) {
    // An edge without images wasn't touched by the sewing, so it isn't refused.
    if (iResult.Images.IsBound(iOld)) visitImages(iOld, [&](const TopoDS_Shape& iImage) { _Progress.Refused.Add(iImage); });
  };
  for (const StripCluster& cluster : iClusters) {
    for (const int index : cluster.Chains) {
      const StripChain& chain = _Plan.Chains[index];
      for (const int tip : {0, 1}) {
        if (!chain.IsClosed && chain.Tips[tip].How == StripFinish::Stop) KeepOpenEnd(chain, tip);
        // A joint uses up the open end that it goes on from. It is looked up anew for each tip,
        // since adding or erasing ends moves the others in memory.
        const OpenEnd* const joined =
            chain.Tips[tip].How == StripFinish::Joint ? _View.FindOpenEnd(chain.Tips[tip].Vertex) : nullptr;
        if (joined) _Progress.OpenEnds.erase(_Progress.OpenEnds.begin() + (joined - _Progress.OpenEnds.data()));
      }
      // A stop halfway doesn't keep the remainder sharp.
      const auto isStop = [](const StripTip& iTip) { return iTip.How == StripFinish::Stop && !iTip.IsHalfway; };
      if (chain.IsClosed || std::ranges::none_of(chain.Tips, isStop)) continue;
      for (const int edge : chain.Of.Edges) refuseImages(_Solid.Net().GetEdge(edge));
    }
    for (const TopoDS_Face& stop : cluster.Stops)
      for (TopExp_Explorer edge(stop, TopAbs_EDGE); edge.More(); edge.Next()) refuseImages(edge.Current());
  }
  // Both work with cells of the solid as it was, so they come before the shape is replaced.
  RenewStrips(iResult, iClusters);
  RenewLinks(iResult, iClusters);
  std::vector<Bnd_Box> places;
  for (const StripCluster& cluster : iClusters)
    for (const TopoDS_Face& face : cluster.Faces) places.push_back(BoxOf({face}));
  // Where caps were joined or lengthened no strip tells the place, so the change may be anywhere.
  if (iClusters.empty()) places.emplace_back().SetWhole();
  _Changed.insert(_Changed.end(), places.begin(), places.end());
  // What failed near a change may fit now, and is tried again as if new.
  std::erase_if(_Failures, [&](const Failure& iFailure) { return IsAnyMeeting(iFailure.Reach, places); });
  _Rolled.Follow(places, iResult.Images);
  _Progress.Shape = iResult.Shape;
  _Cycle = 0;
  // They were made with faces of the former solid.
  _Cuts.Clear();
  // Clusters that fail later in this round are now remembered instead of refused, see
  // LearnFromFailure.
  _IsChanged = true;
}

void SolidRounderRun::RenewStrips(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) {
  const auto follow = [&](std::vector<TopoDS_Shape>& ioFaces) {
    std::vector<TopoDS_Shape> faces;
    // A face with images is replaced by them, one with an empty list drops out, and one without an
    // entry stays.
    for (const TopoDS_Shape& face : ioFaces)
      if (const TopTools_ListOfShape* const images = iResult.Images.Seek(face))
        faces.insert(faces.end(), images->begin(), images->end());
      else
        faces.push_back(face);
    ioFaces = std::move(faces);
  };
  for (const StripCluster& cluster : iClusters) {
    RoundedSolid::Strip& strip = _Progress.Strips.emplace_back();
    // The untrimmed faces go in first; the loop at the end turns them into their trimmed images
    // together with the older strips.
    strip.Faces.assign(cluster.Faces.begin(), cluster.Faces.end());
    for (const int chain : cluster.Chains)
      for (const int edge : _Plan.Chains[chain].Of.Edges)
        for (const TopoDS_Shape& origin : _Progress.OriginsOf(_Solid.Net().GetEdge(edge))) strip.Edges.push_back(origin);
  }
  for (RoundedSolid::Strip& strip : _Progress.Strips) follow(strip.Faces);
}

void SolidRounderRun::RenewLinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) {
  using Link = RoundedSolid::Link;
  // The same reading as in Accept: a cell without an entry is its own image.
  const auto imagesOf = [&](const TopoDS_Shape& iOld) {
    TopTools_ListOfShape images;
    if (iResult.Images.IsBound(iOld))
      images = iResult.Images.Find(iOld);
    else
      images.Append(iOld);
    return images;
  };
  TopTools_IndexedMapOfShape known;  // by place, the links with that image
  std::vector<std::vector<Link>> linksTo;
  for (const Link& link : _Progress.Links) {
    // Gives the place of an image already known, counted from 1, so links with the same image
    // gather in one list.
    const std::size_t place = known.Add(link.Image);
    linksTo.resize(std::max(linksTo.size(), place));
    linksTo[place - 1].push_back(link);
  }
  // A cell without links is the original's own.
  const auto linksOf = [&](const TopoDS_Shape& iCell) {
    // Zero means unknown. The cell then gets a link to itself, so that the chain back to the
    // original starts somewhere.
    const int place = known.FindIndex(iCell);
    return place > 0 ? linksTo[place - 1] : std::vector<Link>{{iCell, iCell, false, 0}};
  };
  std::vector<Link> links;
  // Old links keep their origin and move on to the newest image, so a link always leads from the
  // original in one step. Where the image is gone the link goes too.
  for (const Link& link : _Progress.Links)
    for (const TopoDS_Shape& image : imagesOf(link.Image)) links.push_back({link.Origin, image, link.IsNew, link.Wall});
  // Cells of the original that change for the first time. The images also hold cells of strips,
  // which the net doesn't know; these are left to the loop below.
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE})
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(iResult.Images); old.More(); old.Next())
      if (old.Key().ShapeType() == kind && !known.Contains(old.Key()) &&
          (kind == TopAbs_FACE ? _Solid.Net().FindFace(old.Key()) : _Solid.Net().FindEdge(old.Key())) >= 0)
        for (const TopoDS_Shape& image : old.Value()) links.push_back({old.Key(), image, false, 0});
  // A new cell descends from whatever its supports descend from: a support with two origins and a
  // cell with three images give six links.
  for (const StripCluster& cluster : iClusters)
    for (const StripCell& cell : cluster.New)
      for (const TopoDS_Shape& support : cell.Supports)
        for (const Link& origin : linksOf(support))
          for (const TopoDS_Shape& image : imagesOf(cell.Cell)) links.push_back({origin.Origin, image, true, cell.Wall});
  // Replaced last, since the lists of former links were needed up to here.
  _Progress.Links = links;
}
