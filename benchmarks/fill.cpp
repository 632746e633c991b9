// Closes holes by surfaces that continue the faces around them: by the platform and by the engine's filling. Takes STEP files,
// whose corners are rounded and taken out again; without any, many-sided holes in a sphere and a torus and the corners of a box.

#include <sys/wait.h>
#include <unistd.h>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepGProp.hxx>
#include <BRepOffsetAPI_MakeFilling.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRepTools.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <ShapeFix_Edge.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <cstring>
#include <string>

#include "Support.h"
#include "fill/RingFill.h"

namespace {

// Lets two methods fill the same holes and counts how often each result is good. A hole is a list
// of edges, each with the face that the filling must continue; it comes from a rounded corner, a
// prism cut into a curved solid or a band on a tube. Compare runs FillRing and the engine's
// filling on it, each in a child process started by Try, and measures both against the same sample
// points. Only an Answer comes back from the child, and its figures go into the Totals that main
// prints at the end.
constexpr double GoodGap = 1e-4, GoodAngle = 0.1;  // in parts of the hole's size; degrees
constexpr double GoodInside = 0.1;                 // of the size, from the face that was there: the fill doesn't bulge

// Crosses a pipe as raw bytes, so it must hold plain values only, without pointers or strings. It
// starts as a failure: the huge gap and angle can't pass until Judge has replaced them. Inside
// starts at 0 instead, so that a hole without an earlier face isn't failed for it.
struct Answer {
  bool IsDone = false;
  double Gap = 1e300, Angle = 1e300, Inside = 0, Time = 0;  // parts of the size, degrees, parts of the size, milliseconds
  bool IsGood() const { return IsDone && Gap < GoodGap && Angle < GoodAngle && Inside < GoodInside; }
};
// Own and Engine count the good answers only, but the times add up over all holes. A child that
// dies leaves a time of 0.
struct Totals {
  int Holes = 0, Own = 0, Engine = 0;
  double OwnTime = 0, EngineTime = 0;
};

// Of any face that closes the hole, by the feet of the ring's points.
void Judge(const TopoDS_Face& iFace, const std::vector<RingPoint>& iRing, double iSize, Answer& oAnswer) {
  oAnswer.Gap = oAnswer.Angle = 0;
  // This is the surface beneath the face, without the face's borders, so a foot may also lie
  // outside the trimmed part.
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  for (const RingPoint& wanted : iRing) {
    const GeomAPI_ProjectPointOnSurf foot(gp_Pnt(wanted.Point), surface);
    // Without a foot there is no distance to measure, so the whole face fails by its gap, whatever
    // the earlier points gave.
    if (!foot.NbPoints()) {
      oAnswer.Gap = 1e300;
      return;
    }
    double u = 0, v = 0;
    foot.LowerDistanceParameters(u, v);
    gp_Pnt point;
    gp_Vec alongU, alongV;
    surface->D1(u, v, point, alongU, alongV);
    const gp_Vec normal = alongU.Crossed(alongV);
    oAnswer.Gap = std::max(oAnswer.Gap, foot.LowerDistance() / iSize);
    // Where the surface's derivatives vanish or are parallel there is no normal, and the point
    // counts for the gap alone. The length of the cross product is the sine of the angle, so
    // normals that point opposite ways count as equal. The limit of 1 keeps a rounding error from
    // making asin return NaN.
    if (normal.Magnitude() > 1e-12)
      oAnswer.Angle =
          std::max(oAnswer.Angle, std::asin(std::min(1.0, normal.Normalized().Crossed(wanted.Normal).Magnitude())) * 180 / M_PI);
  }
}

// How far the inside of a face lies from the one that was there.
double MeasureInside(const TopoDS_Face& iFace, const TopoDS_Face& iOld) {
  constexpr int Steps = 12;
  double lowU = 0, highU = 0, lowV = 0, highV = 0, farthest = 0;
  BRepTools::UVBounds(iFace, lowU, highU, lowV, highV);
  const BRepTopAdaptor_FClass2d position(iFace, Precision::PConfusion());
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace), old = BRep_Tool::Surface(iOld);
  // Takes 11 by 11 places strictly between the bounds. The borders are left out, since Judge
  // covers the ring.
  for (int i = 1; i < Steps; i++)
    for (int j = 1; j < Steps; j++) {
      const gp_Pnt2d place(lowU + (highU - lowU) * i / Steps, lowV + (highV - lowV) * j / Steps);
      // The bounds form a rectangle in the parameters, while the face may fill only part of it.
      if (position.Perform(place) != TopAbs_IN) continue;
      const GeomAPI_ProjectPointOnSurf foot(surface->Value(place.X(), place.Y()), old);
      if (foot.NbPoints()) farthest = std::max(farthest, foot.LowerDistance());
    }
  return farthest;
}

// In a process of its own: the engine dies on some rings.
template <class Work>
Answer Try(const Work& iWork) {
  int ends[2];
  Answer answer;
  if (pipe(ends)) return answer;
  // The child gets a copy of the output buffer. Text still in it could be printed twice if
  // anything in the child flushed.
  std::fflush(stdout);
  const pid_t child = fork();
  // The work runs on the child's copy of the memory, so whatever it changes besides the answer is
  // lost to the caller. A failed fork, -1, takes the parent's path, finds the pipe at its end and
  // returns a failure.
  if (child == 0) {
    // Ends a child that hangs: after 60 seconds the signal kills it, and the parent reads nothing.
    alarm(60);
    try {
      iWork(answer);
    } catch (const Standard_Failure&) {
      // The work may have set this before it threw, for example while the result was being judged.
      answer.IsDone = false;
    }
    // Leaves without the exit handlers and buffers inherited from the parent.
    _exit(write(ends[1], &answer, sizeof answer) == sizeof answer ? 0 : 1);
  }
  // Has to come before the read: while the parent holds a writing end itself, a child that dies
  // without an answer would leave the read waiting forever.
  close(ends[1]);
  Answer told;
  // Anything but a complete answer leaves the failure that was set at the start.
  if (read(ends[0], &told, sizeof told) == sizeof told) answer = told;
  close(ends[0]);
  // Collects the ended child, which would otherwise stay in the process table.
  waitpid(child, nullptr, 0);
  return answer;
}

void Compare(const std::string& iName, const std::vector<RingSide>& iSides, Totals& ioTotals, const TopoDS_Face& iOld = {}) {
  const RingOutline ring(iSides);
  // A quarter of the ring's length, so a square hole with sides of 10 has size 10. Gaps are
  // divided by it to compare holes of different scale.
  const double size = ring.GetLength() / 4;
  const std::vector<RingPoint> points = ring.Sample(31);
  const Answer own = Try([&](Answer& oAnswer) {
    RingFill fill;
    // Asks for a tenth of GoodGap and half of GoodAngle, the angle in radians, which leaves a
    // margin to the limits by which both are judged.
    oAnswer.Time = TimeOf(1, [&] { fill = FillRing(iSides, {1e-5 * size, 0.05 * M_PI / 180}); });
    oAnswer.IsDone = !fill.Face.IsNull() && BRepCheck_Analyzer(fill.Face).IsValid();
    // A face that fails the validity check is still measured, so that the printed line shows how
    // close it came.
    if (!fill.Face.IsNull()) Judge(fill.Face, points, size, oAnswer);
    if (!fill.Face.IsNull() && !iOld.IsNull()) oAnswer.Inside = MeasureInside(fill.Face, iOld) / size;
  });
  const Answer engine = Try([&](Answer& oAnswer) {
    BRepOffsetAPI_MakeFilling filling;
    for (const RingSide& side : iSides) filling.Add(side.Edge, side.Support, GeomAbs_G1);
    oAnswer.Time = TimeOf(1, [&] { filling.Build(); });
    oAnswer.IsDone = filling.IsDone();
    // A failed build has no face to judge, so gap and angle keep their huge values.
    if (!oAnswer.IsDone) return;
    Judge(TopoDS::Face(filling.Shape()), points, size, oAnswer);
    if (!iOld.IsNull()) oAnswer.Inside = MeasureInside(TopoDS::Face(filling.Shape()), iOld) / size;
  });
  std::printf(
      "%-34s %2zu sides  own %d gap %.1e angle %.3f inside %.3f %6.1f ms  engine %d gap %.1e angle %.3f inside %.3f %6.1f ms\n",
      iName.c_str(), iSides.size(), own.IsDone, own.Gap, own.Angle, own.Inside, own.Time, engine.IsDone, engine.Gap, engine.Angle,
      engine.Inside, engine.Time);
  ioTotals.Holes++;
  ioTotals.Own += own.IsGood();
  ioTotals.Engine += engine.IsGood();
  ioTotals.OwnTime += own.Time;
  ioTotals.EngineTime += engine.Time;
}

// The edges of a face with the faces beyond them.
std::vector<RingSide> RingOf(const TopoDS_Shape& iSolid, const TopoDS_Shape& iFace) {
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, faces);
  std::vector<RingSide> sides;
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next()) {
    // Such an edge, like the one at a sphere's pole, has no length and no curve in space, so it
    // bounds nothing to be filled.
    if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
    // The face must belong to the solid, as the lookup throws for an unknown edge. IsSame
    // disregards orientation, so a seam, which has the face itself on both sides, gives no side.
    for (const TopoDS_Shape& face : faces.FindFromKey(edge.Current()))
      if (!face.IsSame(iFace)) sides.push_back({TopoDS::Edge(edge.Current()), TopoDS::Face(face)});
  }
  return sides;
}

// Rounds the edges at a vertex, then takes each face made for the vertex as a hole, with that face
// as the measure for the inside. iRadii needs an entry for each edge. The rounding is done twice,
// because the child can report only that it succeeded; its shapes vanish with it.
void CompareCorner(const std::string& iName, const TopoDS_Shape& iSolid, const TopoDS_Shape& iVertex,
                   const std::vector<TopoDS_Shape>& iEdges, const std::vector<double>& iRadii, Totals& ioTotals) {
  const auto rounded = Try([&](Answer& oAnswer) {  // first only whether the engine survives it
    BRepBuilderAPI_Copy copy(iSolid, false, false);
    BRepFilletAPI_MakeFillet fillet(copy.Shape());
    // The fillet knows the edges of the copy, not those of iSolid, so each is translated first.
    for (std::size_t i = 0; i < iEdges.size(); i++) fillet.Add(iRadii[i], TopoDS::Edge(copy.ModifiedShape(iEdges[i])));
    fillet.Build();
    oAnswer.IsDone = fillet.IsDone() && BRepCheck_Analyzer(fillet.Shape()).IsValid();
  });
  if (!rounded.IsDone) return;
  BRepBuilderAPI_Copy copy(iSolid, false, false);
  BRepFilletAPI_MakeFillet fillet(copy.Shape());
  for (std::size_t i = 0; i < iEdges.size(); i++) fillet.Add(iRadii[i], TopoDS::Edge(copy.ModifiedShape(iEdges[i])));
  fillet.Build();
  for (const TopoDS_Shape& face : fillet.Generated(copy.ModifiedShape(iVertex)))
    if (face.ShapeType() == TopAbs_FACE) Compare(iName, RingOf(fillet.Shape(), face), ioTotals, TopoDS::Face(face));
}

// The map lists an edge once for each face in which it was met, so a box corner has six entries
// for three edges. The set disregards orientation and keeps the first of each. iVertex counts from
// 1, as in the map.
std::vector<TopoDS_Shape> EdgesAt(const TopTools_IndexedDataMapOfShapeListOfShape& iEdges, int iVertex) {
  std::vector<TopoDS_Shape> edges;
  TopTools_MapOfShape seen;
  for (const TopoDS_Shape& edge : iEdges(iVertex))
    if (seen.Add(edge)) edges.push_back(edge);
  return edges;
}

// Drills a prism with iSides walls upwards from the height of iCentre and takes its mouth in the
// curved surface as the hole. The polygon has to start inside the solid, so that the mouth is the
// only place where walls and curved surface meet.
void CompareManySides(const std::string& iName, const TopoDS_Shape& iSolid, const gp_Pnt& iCentre, double iRadius, int iSides,
                      Totals& ioTotals) {
  BRepBuilderAPI_MakePolygon polygon;
  for (int i = 0; i < iSides; i++) {
    const double angle = 2 * M_PI * i / iSides;
    polygon.Add(iCentre.Translated(gp_Vec(iRadius * std::cos(angle), iRadius * std::sin(angle), 0)));
  }
  polygon.Close();
  const TopoDS_Shape hole = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(polygon.Wire()).Face(), gp_Vec(0, 0, 100)).Shape();
  const TopoDS_Shape drilled = BRepAlgoAPI_Cut(iSolid, hole).Shape();
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(drilled, TopAbs_EDGE, TopAbs_FACE, faces);
  std::vector<RingSide> sides;
  for (int i = 1; i <= faces.Extent(); i++) {
    if (faces(i).Extent() != 2) continue;
    TopoDS_Face wall = TopoDS::Face(faces(i).First()), round = TopoDS::Face(faces(i).Last());
    // Puts the plane first, if there is one. Only edges between a plane and a curved face pass the
    // next test: two walls, or a wall and the floor, are both planes, and a seam has the curved
    // face twice. The sides come in the map's order, not around the ring.
    if (BRepAdaptor_Surface(wall).GetType() != GeomAbs_Plane) std::swap(wall, round);
    if (BRepAdaptor_Surface(wall).GetType() == GeomAbs_Plane && BRepAdaptor_Surface(round).GetType() != GeomAbs_Plane)
      sides.push_back({TopoDS::Edge(faces.FindKey(i)), round});
  }
  Compare(iName, sides, ioTotals);
}

// A band taken out of a tube of radius 20, whose wall is a spline.
void CompareBand(int iDegrees, Totals& ioTotals) {
  const double angle = iDegrees * M_PI / 180;
  // Reaches 0.1 radians and 10 units beyond the band at each end, so the ring lies inside its
  // support. Even at 300 degrees this is 5.24 + 0.2 = 5.44 radians, short of a full turn, and the
  // wall doesn't meet itself.
  const TopoDS_Face wall = BRepBuilderAPI_MakeFace(gp_Cylinder(gp_Ax3(), 20), -0.1, angle + 0.1, -10, 20).Face();
  const TopoDS_Face support = TopoDS::Face(BRepBuilderAPI_NurbsConvert(wall).Shape());
  std::vector<RingSide> sides;
  for (const double height : {0., 10.})
    sides.push_back({BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(0, 0, height), gp::DZ()), 20), 0, angle).Edge(), support});
  for (const double end : {0., angle}) {
    const gp_Pnt foot(20 * std::cos(end), 20 * std::sin(end), 0);
    sides.push_back({BRepBuilderAPI_MakeEdge(foot, foot.Translated(gp_Vec(0, 0, 10))).Edge(), support});
  }
  // Edges built from bare curves have no curve in the support's parameters. The new one goes into
  // the shared edge, so a const side is enough.
  for (const RingSide& side : sides) ShapeFix_Edge().FixAddPCurve(side.Edge, side.Support, false);  // the engine needs them
  Compare("band of " + std::to_string(iDegrees) + " degrees", sides, ioTotals);
}

void Print(const Totals& iTotals) {
  std::printf("%d holes, gap below %g of the size and angle below %g degrees: own %d in %.0f ms, engine %d in %.0f ms\n",
              iTotals.Holes, GoodGap, GoodAngle, iTotals.Own, iTotals.OwnTime, iTotals.Engine, iTotals.EngineTime);
}

void CompareCorners(const std::string& iName, const TopoDS_Shape& iSolid, Totals& ioTotals) {
  constexpr int MostCorners = 12;
  TopTools_IndexedDataMapOfShapeListOfShape edges;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_VERTEX, TopAbs_EDGE, edges);
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box);
  int corners = 0;
  // Spreads the corners over the solid: with 200 vertices it looks at every fifth, with fewer than
  // 80 at each one, until 12 have been tried.
  for (int i = 1; i <= edges.Extent() && corners < MostCorners; i += std::max(1, edges.Extent() / 40)) {
    const std::vector<TopoDS_Shape> around = EdgesAt(edges, i);
    // The lists of radii below have three entries.
    if (around.size() != 3) continue;
    // One percent of the diagonal, but at most a fifth of the shortest edge, to leave room for the
    // rounding. With a diagonal of 200 and a shortest edge of 5 it is min(2, 1) = 1, and the
    // unequal radii are 1, 1.5 and 0.6.
    double radius = 0.01 * std::sqrt(box.SquareExtent());
    for (const TopoDS_Shape& edge : around) {
      GProp_GProps length;
      BRepGProp::LinearProperties(edge, length);
      radius = std::min(radius, 0.2 * length.Mass());
    }
    const std::string name = iName + ", corner " + std::to_string(i);
    CompareCorner(name, iSolid, edges.FindKey(i), around, {radius, radius, radius}, ioTotals);
    CompareCorner(name + " unequal", iSolid, edges.FindKey(i), around, {radius, 1.5 * radius, 0.6 * radius}, ioTotals);
    // Counts corners whose rounding failed too, so the limit bounds the work and not the number of
    // holes.
    corners++;
  }
}

}  // namespace

int main(int iCount, char** iArguments) {
  Totals totals;
  const int status = MeasureFiles(iCount, iArguments, [&totals](const char* iFile, const TopoDS_Shape& iPart) {
    const char* const slash = std::strrchr(iFile, '/');
    for (TopExp_Explorer solid(iPart, TopAbs_SOLID); solid.More(); solid.Next())
      CompareCorners(slash ? slash + 1 : iFile, solid.Current(), totals);
  });
  // The built-in holes are for a call without files only; they would blur the totals of real
  // parts.
  if (iCount == 1) {
    for (const int sides : {3, 5, 8, 12, 24}) {
      CompareManySides("sphere", BRepPrimAPI_MakeSphere(10).Shape(), gp_Pnt(0.5, 0.3, 0), 6, sides, totals);
      CompareManySides("torus", BRepPrimAPI_MakeTorus(20, 6).Shape(), gp_Pnt(20, 0, 0), 4, sides, totals);
    }
    for (const int degrees : {90, 150, 200, 300}) CompareBand(degrees, totals);
    const TopoDS_Shape box = TopExp_Explorer(BRepPrimAPI_MakeBox(10, 12, 14).Shape(), TopAbs_SOLID).Current();
    TopTools_IndexedDataMapOfShapeListOfShape edges;
    TopExp::MapShapesAndAncestors(box, TopAbs_VERTEX, TopAbs_EDGE, edges);
    for (const std::vector<double>& radii : {std::vector{1., 1., 1.}, {1., 1., 2.}, {1., 2., 3.}, {0.5, 2., 2.}, {0.3, 1., 3.}}) {
      char name[64];
      std::snprintf(name, sizeof name, "box, radii %g %g %g", radii[0], radii[1], radii[2]);
      CompareCorner(name, box, edges.FindKey(1), EdgesAt(edges, 1), radii, totals);
    }
  }
  Print(totals);
  return status;
}
