/*
 * Builds solids and faces with Open CASCADE, turns them into bodies, tessellates these and
 * measures the result against the settings and against areas and volumes known from formulas. Most
 * tests go through one fixture, whose Mesh fills the same mesh and the same attribute layer anew
 * at each call, so whatever a test wants to compare later must be copied first. The layer leads
 * from triangles and vertices back to the faces and edges they came from. A result of 0 means that
 * the whole body was meshed.
 */
#include <gtest/gtest.h>

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepGProp.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <atomic>
#include <map>
#include <thread>

#include "engine/SkinMemory.h"
#include "engine/ZorEngineBridge.h"
#include "mesh/ZorCldPolygon.h"
#include "mesh/ZorPolyMeshTree.h"
#include "support/Models.h"
#include "support/Solids.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

namespace {

TopoDS_Shape DrilledPlate() {
  TopoDS_Shape plate = BRepPrimAPI_MakeBox(60, 40, 5).Shape();
  // The radii are 2, 4 and 6 for x = 10, 30 and 50, each drilled twice. The cylinders reach from z
  // = -1 to 8, past both sides of the plate, so that no end of a tool coincides with a face of it.
  for (const double x : {10, 30, 50})
    for (const double y : {10, 30})
      plate = BRepAlgoAPI_Cut(plate, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(x, y, -1), gp::DZ()), 1 + x / 10, 9)).Shape();
  return plate;
}

TopoDS_Shape Mirrored(const TopoDS_Shape& iShape) {
  gp_Trsf mirror;
  // Reflects at the plane through the point, with the direction as its normal. This swaps left and
  // right, so a mesher that ignores the sense of faces would turn the triangles inside out.
  mirror.SetMirror(gp_Ax2(gp_Pnt(1, 2, 3), gp_Dir(1, 1, 0)));
  return BRepBuilderAPI_Transform(iShape, mirror).Shape();
}

// The engine's own builders refuse sides as short as a notch of some nanometres has.
TopoDS_Shape HalfTurn(const std::vector<std::array<double, 2>>& iOutline) {
  const BRep_Builder builder;
  constexpr double tolerance = 1e-7;
  std::vector<TopoDS_Vertex> corners(iOutline.size());
  // Neighbouring edges share these vertices instead of making their own. That alone joins the
  // wire, since a gap of 1e-8 is smaller than the tolerance and could not be told from a joint by
  // distance.
  for (std::size_t corner = 0; corner < corners.size(); corner++)
    builder.MakeVertex(corners[corner], gp_Pnt(iOutline[corner][0], iOutline[corner][1], 0), tolerance);
  TopoDS_Wire outline;
  builder.MakeWire(outline);
  for (std::size_t corner = 0; corner < corners.size(); corner++) {
    const TopoDS_Vertex &from = corners[corner], &to = corners[(corner + 1) % corners.size()];
    const gp_Vec side(BRep_Tool::Pnt(from), BRep_Tool::Pnt(to));
    TopoDS_Edge edge;
    // The direction has unit length, so the parameter on the line is the distance from its start
    // and the range below ends at the length of the side. Two equal corners in a row would leave
    // no direction.
    builder.MakeEdge(edge, new Geom_Line(BRep_Tool::Pnt(from), gp_Dir(side)), tolerance);
    builder.Add(edge, from.Oriented(TopAbs_FORWARD));
    builder.Add(edge, to.Oriented(TopAbs_REVERSED));
    builder.Range(edge, 0, side.Magnitude());
    builder.Add(outline, edge);
  }
  outline.Closed(true);
  TopoDS_Face section;
  builder.MakeFace(section, new Geom_Plane(gp::XOY()), tolerance);
  builder.Add(section, outline);
  // The section turns about the y axis, so its x must stay positive. Half a turn leaves two flat
  // ends, which carry the tiny details as well as the turned faces do.
  return BRepPrimAPI_MakeRevol(section, gp::OY(), ZorPI).Shape();
}

// A square whose parameters hardly move beside one side. There the others miss it by far, which takes a pole at both its ends.
TopoDS_Face SquareWithPoles() {
  constexpr double miss = 1e-3;
  // With three of four poles at x = 0, x = 10 u³ while y = 10 v. At u = 0.001 that is 1e-8 mm, so
  // a large step in u is no step in space.
  TColgp_Array2OfPnt poles(1, 4, 1, 2);
  for (int u = 1; u <= 4; u++)
    for (int v = 1; v <= 2; v++) poles(u, v) = gp_Pnt(u < 4 ? 0 : 10, v < 2 ? 0 : 10, 0);
  const Handle(Geom_Surface) surface = new Geom_BezierSurface(poles);
  TopoDS_Vertex corners[4];
  const gp_Pnt places[4] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
  for (int corner = 0; corner < 4; corner++) corners[corner] = BRepBuilderAPI_MakeVertex(places[corner]);
  const BRep_Builder builder;
  TopoDS_Wire outline;
  builder.MakeWire(outline);
  // Adds a straight piece of the border in (u, v) between two corners. Equal corners mark a pole:
  // the piece has a length in (u, v) but none in space, hence it gets no curve there.
  const auto add = [&](const gp_Pnt2d& iStart, const gp_Dir2d& iWay, double iLength, int iFrom, int iTo) {
    TopoDS_Edge edge;
    builder.MakeEdge(edge);
    builder.UpdateEdge(edge, new Geom2d_Line(iStart, iWay), surface, {}, 1e-7);
    builder.Degenerated(edge, iFrom == iTo);
    builder.Add(edge, corners[iFrom].Oriented(TopAbs_FORWARD));
    builder.Add(edge, corners[iTo].Oriented(TopAbs_REVERSED));
    // The line has no ends of its own, so the range has to be known before the curve in space is
    // derived from it.
    builder.Range(edge, 0, iLength);
    if (iFrom != iTo) BRepLib::BuildCurves3d(edge);
    builder.Add(outline, edge);
  };
  // The six pieces run round the unit square of (u, v) and each starts where the one before ends.
  // The first and fifth bridge the gap between u = 0 and u = 0.001.
  add({0, 0}, {1, 0}, miss, 0, 0);
  add({miss, 0}, {1, 0}, 1 - miss, 0, 1);
  add({1, 0}, {0, 1}, 1, 1, 2);
  add({1, 1}, {-1, 0}, 1 - miss, 2, 3);
  add({miss, 1}, {-1, 0}, miss, 3, 3);
  add({0, 1}, {0, -1}, 1, 3, 0);
  return BRepBuilderAPI_MakeFace(surface, outline);
}

struct Solid {
  const char* Name;
  TopoDS_Shape Shape;
  double Volume;
};
std::vector<Solid> Solids() {
  // Two holes of each radius 2, 4 and 6 through 5 mm: the sum of the squares is 4 + 16 + 36.
  const double holes = ZorPI * 5 * 2 * (4 + 16 + 36);
  std::vector<Solid> solids = {
      {"box", BRepPrimAPI_MakeBox(10, 20, 30).Shape(), 6000},
      {"cylinder", BRepPrimAPI_MakeCylinder(10, 30).Shape(), ZorPI * 3000},
      {"cone", BRepPrimAPI_MakeCone(10, 4, 30).Shape(), ZorPI * 10 * (100 + 40 + 16)},
      {"pointed cone", BRepPrimAPI_MakeCone(10, 0, 30).Shape(), ZorPI * 1000},
      {"sphere", BRepPrimAPI_MakeSphere(10).Shape(), ZorPI * 4000 / 3},
      {"torus", BRepPrimAPI_MakeTorus(10, 3).Shape(), 2 * ZorPI * ZorPI * 90},
      {"drilled plate", DrilledPlate(), 12000 - holes},
  };
  // A reflection keeps the volume, so the value of the plate before it holds here too.
  solids.push_back({"mirrored plate", Mirrored(solids.back().Shape), solids.back().Volume});
  // Parts that can't be read are left out, and the tests then run on the simple solids alone.
  for (const PartModel& model : PartModels())
    if (const TopoDS_Shape part = ReadPart(model.Name); !part.IsNull())
      solids.push_back({model.Name.c_str(), part, model.Volume});
  return solids;
}

// Bounds on the distance between mesh and surface, on the length of sides and, in radians, on the
// turn of the normal. ZorMathInfinite lifts a bound.
struct Settings {
  double Sag, Step, Angle;
};

class Tessellation : public testing::Test {
 protected:
  ~Tessellation() override { ZorCloseQelContainer(_Factory); }
  ZorBody* BodyOf(const TopoDS_Shape& iShape) { return ZorCreateBodyFromShape(_Factory, iShape); }
  int Mesh(const ZorBody* iBody, const Settings& iSettings) {
    // The settings hold floats, which can round a bound up by some 6e-8 of its value. Comparisons
    // with the doubles of the test need at least that much room.
    const ZorTessSettings settings(static_cast<float>(iSettings.Sag), static_cast<float>(iSettings.Step),
                                   static_cast<float>(iSettings.Angle), 0, 2, 3, "Brindle");
    return ZorTessPolyMeshTessellator::Compute(iBody, settings, 6, _Mesh, &_Layer);
  }
  ZorMathPoint Corner(int iTriangle, int iCorner) const { return _Mesh->GetPoint(_Mesh->GetTriangle(iTriangle).Vertex[iCorner]); }

  ZorGeoFactory* _Factory = ZorCreateQelContainer(0.001);
  ZorHandle<ZorIPolyMesh> _Mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  ZorTessPolyMeshVertexAttributeLayer _Layer;
};

// Six times the volume between the mesh and the origin: positive when corners run counter-clockwise seen from outside.
double VolumeOf(const ZorIPolyMesh& iMesh) {
  // Each triangle spans a tetrahedron with the origin, whose signed volume is a · (b x c) / 6. In
  // a closed mesh the parts outside the body cancel, so the place of the origin does not matter.
  double volume = 0;
  for (const ZorPolyTriangle& triangle : iMesh.GetTriangles()) {
    const auto [a, b, c] = triangle.Vertex;
    if (a)
      volume += (iMesh.GetPoint(a) - ZorMathPoint()) *
                ((iMesh.GetPoint(b) - ZorMathPoint()) ^ (iMesh.GetPoint(c) - ZorMathPoint())) / 6;
  }
  return volume;
}

// Every edge has two triangles that run it in opposite senses, and no triangle is flat as a line.
void ExpectClosed(const ZorIPolyMesh& iMesh, double iLeastHeight = 1e-6) {
  // Counts the uses of each edge by its direction. This judges the corners alone, while borders
  // below comes from the stored neighbours, so an error in either shows.
  std::map<std::pair<int, int>, int> uses;
  int flat = 0, borders = 0;
  for (const ZorPolyTriangle& triangle : iMesh.GetTriangles()) {
    if (!triangle.Vertex[0]) continue;
    ZorMathVector side[3];
    for (int corner = 0; corner < 3; corner++) {
      const int from = triangle.Vertex[corner], to = triangle.Vertex[(corner + 1) % 3];
      uses[{from, to}]++;
      borders += !triangle.Neighbour[corner];
      side[corner] = iMesh.GetPoint(to) - iMesh.GetPoint(from);
    }
    // The cross product is twice the area, thus the longest side times the height over it. The
    // test therefore compares the least height of the triangle with iLeastHeight, whatever its
    // size.
    const double longest = std::max({side[0].Norm(), side[1].Norm(), side[2].Norm()});
    flat += (side[0] ^ side[1]).Norm() < iLeastHeight * longest;
  }
  EXPECT_EQ(flat, 0);
  EXPECT_EQ(borders, 0);
  int wrong = 0;
  // A second use in the same direction means a doubled or turned triangle, and a missing reverse
  // means a gap.
  for (const auto& [edge, count] : uses) wrong += count != 1 || !uses.contains({edge.second, edge.first});
  EXPECT_EQ(wrong, 0) << "of " << uses.size() / 2 << " edges";
}

TEST_F(Tessellation, IsClosedAndKeepsItsSettings) {
  // The first three rows bound mainly one quantity each, so that a failure points to it. The last
  // combines all.
  const Settings table[] = {
      {0.05, ZorMathInfinite, ZorPIBY4}, {1, ZorMathInfinite, 0.3}, {ZorMathInfinite, 7, ZorPIBY4}, {0.02, 5, 0.5}};
  for (const Solid& solid : Solids()) {
    const ZorBody* const body = BodyOf(solid.Shape);
    for (const Settings& settings : table) {
      SCOPED_TRACE(testing::Message() << solid.Name << ", sag " << settings.Sag << ", step " << settings.Step);
      ASSERT_EQ(Mesh(body, settings), 0);
      ExpectClosed(*_Mesh);
      const ZorPolyMeshTree tree(*_Mesh);
      double longest = 0, sag = 0, angle = 0;
      for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++)
        for (int corner = 0; corner < 3; corner++)
          longest = std::max(longest, Corner(triangle, corner).DistanceTo(Corner(triangle, (corner + 1) % 3)));
      // Below 3000 triangles each one is examined; with 10000 it is every fourth. Side lengths
      // above are cheap and are taken from all.
      const int stride = 1 + _Mesh->GetLargestTriangle() / 3000;  // of large meshes a part will do
      for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle += stride) {
        const ZorFace* const face = _Layer.GetFace(triangle);
        const ZorTessPolyMeshVertexUV* context[3];
        bool isWhole = true;  // without a corner at a pole, where (u, v) mean nothing
        // A vertex on an edge has a place in (u, v) for each face that meets there, and those of
        // different faces can't be mixed. Each corner therefore needs the one for the face of this
        // triangle.
        for (int corner = 0; corner < 3; corner++) {
          context[corner] = nullptr;
          for (const auto& candidate : _Layer.Get(_Mesh->GetTriangle(triangle).Vertex[corner])->GetUVContexts())
            if (candidate.GetFace() == face) context[corner] = &candidate;
          ASSERT_TRUE(context[corner]);
          ZorSurEvalLocal local;
          face->GetSurface()->Eval(context[corner]->GetParam(), ZorSurEvalCommand::First, local);
          // At a pole, such as the tip of a cone, one of the two derivatives vanishes. Mixing its
          // (u, v) with the other corners would give points that do not lie over the triangle.
          isWhole &= local.U.Norm() > 1e-6 && local.V.Norm() > 1e-6;
        }
        if (!isWhole) continue;
        for (int corner = 0; corner < 3; corner++)
          angle = std::max(angle, context[corner]->GetSurfaceNormal().GetAngleTo(context[(corner + 1) % 3]->GetSurfaceNormal()));
        // How far the surface over the triangle lies from the mesh.
        for (int i = 0; i <= 4; i++)
          for (int j = 0; j <= 4 - i; j++) {
            // The weights add up to 1 and give 15 points, corners and sides included. For i = 1
            // and j = 2 they are 0.25, 0.25 and 0.5.
            const double second = i / 4.0, third = j / 4.0, first = 1 - second - third;
            const ZorMathPoint over = face->GetSurface()->EvalPoint(
                {first * context[0]->GetU() + second * context[1]->GetU() + third * context[2]->GetU(),
                 first * context[0]->GetV() + second * context[1]->GetV() + third * context[2]->GetV()});
            ZorPolyFoot foot;
            // Searches the whole mesh, since the nearest place may lie on a neighbour of this
            // triangle.
            ASSERT_TRUE(tree.FindClosest(over, ZordoubleMax, foot));
            sag = std::max(sag, std::sqrt(foot.SquareDistance));
          }
      }
      EXPECT_LE(longest, settings.Step * (1 + 1e-6));
      // With an infinite bound the check holds by itself, so each row tests just what it limits.
      EXPECT_LE(sag, settings.Sag * 1.05);
      EXPECT_LE(angle, settings.Angle * (1 + 1e-4));
    }
  }
}

TEST_F(Tessellation, ApproachesTheVolume) {
  for (const Solid& solid : Solids()) {
    SCOPED_TRACE(solid.Name);
    const ZorBody* const body = BodyOf(solid.Shape);
    GProp_GProps area;
    BRepGProp::SurfaceProperties(solid.Shape, area);
    for (const double sag : {0.1, 0.01}) {
      ASSERT_EQ(Mesh(body, {sag, ZorMathInfinite, ZorPIBY4}), 0);
      // A mesh that stays within the sag can gain or lose at most about a layer of that thickness
      // over the whole area. For the box, 2200 mm² and a sag of 0.1 allow 220 of 6000.
      EXPECT_NEAR(VolumeOf(*_Mesh), solid.Volume, sag * area.Mass() + 1e-5 * solid.Volume);
    }
  }
}

TEST_F(Tessellation, KnowsWhereEachVertexLies) {
  for (const Solid& solid : Solids()) {
    SCOPED_TRACE(solid.Name);
    const ZorBody* const body = BodyOf(solid.Shape);
    // Flat faces need no inner points for their sag. The step of 10 puts some there, which the
    // count of vertices inside a face relies on.
    ASSERT_EQ(Mesh(body, {0.1, 10, ZorPIBY4}), 0);
    const ZorBodyTable& table = body->GetTable();
    std::map<std::pair<std::size_t, std::size_t>, int> kinds;  // numbers of faces and edges at a vertex
    double farthest = 0;
    for (int vertex = 1; vertex <= _Mesh->GetLargestVertex(); vertex++) {
      const ZorTessPolyMeshVertexAttribute& attribute = *_Layer.Get(vertex);
      kinds[{attribute.GetUVContexts().size(), attribute.GetWContexts().size()}]++;
      for (const ZorTessPolyMeshVertexUV& context : attribute.GetUVContexts()) {
        EXPECT_GE(table.IndexOf(context.GetFace()), 0);
        // Neighbouring faces and the edge between them share one mesh vertex, although their
        // surfaces and curve need not meet exactly. The largest gap is kept and judged below
        // against the tolerances of the shape.
        farthest = std::max(farthest, context.EvalPoint().DistanceTo(_Mesh->GetPoint(vertex)));
      }
      for (const ZorTessPolyMeshVertexW& context : attribute.GetWContexts()) {
        EXPECT_GE(table.IndexOf(context.GetEdge()), 0);
        const ZorMathPoint onCurve = context.GetEdge()->GetEdgeCurve()->Eval(context.GetParam()).Point;
        farthest = std::max(farthest, onCurve.DistanceTo(_Mesh->GetPoint(vertex)));
      }
    }
    // The engine keeps a tolerance for every cell: within it, edges and vertices may lie off their neighbours.
    double tolerance = 1e-6;
    for (TopExp_Explorer cell(solid.Shape, TopAbs_EDGE); cell.More(); cell.Next())
      tolerance = std::max(tolerance, BRep_Tool::Tolerance(TopoDS::Edge(cell.Current())));
    for (TopExp_Explorer cell(solid.Shape, TopAbs_VERTEX); cell.More(); cell.Next())
      tolerance = std::max(tolerance, BRep_Tool::Tolerance(TopoDS::Vertex(cell.Current())));
    EXPECT_LT(farthest, 1.01 * tolerance);
    // The inner parentheses keep the comma between the braces from splitting the arguments of the
    // macro.
    EXPECT_GT((kinds[{1, 0}]), 0) << "inside a face";
    EXPECT_GT((kinds[{2, 1}]), 0) << "on an edge";
    // Two kinds are already known from the lines above, so a third has to come from places where
    // more than two faces meet, such as (3, 3) at the corner of a box.
    EXPECT_GT(kinds.size(), 2u) << "at corners";
  }
}

TEST_F(Tessellation, PointsTheNormalsAsTheFacesDo) {
  const ZorBody* const body = BodyOf(DrilledPlate());
  ASSERT_EQ(Mesh(body, {0.1, 10, ZorPIBY4}), 0);
  for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++) {
    const ZorMathPoint a = Corner(triangle, 0), b = Corner(triangle, 1), c = Corner(triangle, 2);
    const ZorMathDirection outwards((b - a) ^ (c - a));
    ZorFace* const face = _Layer.GetFace(triangle);
    // A surface may point to either side of the body. This sign, of the face in its shell, is what
    // turns its normal into the matter.
    const short inShell = body->GetTable().ShellsOf(body->GetTable().IndexOf(face)).front()->GetOrientation(face);
    // Contexts of other faces at the same vertex are passed over, as their normals say nothing
    // about this triangle. On the curved walls the flat triangle deviates from the normals at its
    // corners, so -0.9 leaves about 25 degrees.
    for (const int vertex : _Mesh->GetTriangle(triangle).Vertex)
      for (const ZorTessPolyMeshVertexUV& context : _Layer.Get(vertex)->GetUVContexts())
        EXPECT_TRUE(context.GetFace() != face || context.EvalNormal() * outwards * inShell < -0.9) << "into the matter";
  }
}

TEST_F(Tessellation, MeshesOneFaceAlone) {
  const ZorBody* const body = BodyOf(DrilledPlate());
  ZorTopBuilder builder(_Factory);
  double area = 0;
  for (ZorFace* face : body->GetTable().Faces()) {
    // The face is still the one of the plate, so the layer has to name the same object although
    // another body was meshed.
    const ZorBody* const alone = builder.CreateBody(ZorListPtr<ZorCell>(face));
    ASSERT_EQ(Mesh(alone, {0.001, ZorMathInfinite, ZorPIBY4}), 0);
    for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++) {
      EXPECT_EQ(_Layer.GetFace(triangle), face);
      area += ((Corner(triangle, 1) - Corner(triangle, 0)) ^ (Corner(triangle, 2) - Corner(triangle, 0))).Norm() / 2;
    }
  }
  // The first is the area of the six holes in one side of the plate, about 351.9, the second the
  // sum of their circumferences, about 150.8. Together with the outer sides they make about
  // 5850.3.
  const double circles = 2 * (4 + 16 + 36) * ZorPI, rims = 2 * (2 + 4 + 6) * 2 * ZorPI;
  EXPECT_NEAR(area, 2 * (2400 - circles) + 2 * (60 + 40) * 5 + rims * 5, 0.5);
}

// Both sides of a slit that is narrower than the grid stay on their own side.
TEST_F(Tessellation, MeshesFacesWithASlit) {
  for (const double width : {1e-8, 1e-7, 1e-6}) {
    // Made a thousand times as large, since the engine makes no edge so short.
    const double far = 2e4 + 1e3 * width;
    BRepBuilderAPI_MakePolygon outline;
    for (const auto& [x, y] :
         {std::pair(0.0, 0.0), {4e4, 0.0}, {4e4, 2e4}, {far, 2e4}, {far, 1e4}, {2e4, 1e4}, {2e4, 2e4}, {0.0, 2e4}})
      outline.Add(gp_Pnt(x, y, 0));
    outline.Close();
    gp_Trsf smaller;
    smaller.SetScaleFactor(1e-3);
    const TopoDS_Shape prism = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 0, 5e3));
    ASSERT_EQ(Mesh(BodyOf(BRepBuilderAPI_Transform(prism, smaller)), {0.05, ZorMathInfinite, 0.3}), 0) << width;
    // The widest slit takes away 1e-6 * 10 * 5 = 5e-5, far below the margin, so the full block can
    // serve as the target. A side that strayed across the slit would change the volume by much
    // more.
    EXPECT_NEAR(VolumeOf(*_Mesh), 40 * 20 * 5, 1e-3);
  }
}

// Rings and notches narrower than any grid over their faces hide nothing: the mesh stays closed.
TEST_F(Tessellation, MeshesBodiesWithTinyDetails) {
  constexpr double tiny = 1e-8;
  struct Case {
    const char* Name;
    std::vector<std::array<double, 2>> Outline;  // of the section, counter-clockwise; x is the distance from the axis
  };
  const Case cases[] = {
      {"ring beside a face", {{5, 0}, {25, 0}, {25, 10}, {15, 10}, {15 - tiny, 10}, {5, 10}}},
      {"step", {{5, 0}, {25, 0}, {25, 10 + tiny}, {12, 10 + tiny}, {12, 10}, {5, 10}}},
      {"notch", {{5, 0}, {25, 0}, {25, 10}, {12 + tiny, 10}, {12 + tiny, 6}, {12, 6}, {12, 10}, {5, 10}}},
  };
  for (const Case& section : cases) {
    SCOPED_TRACE(section.Name);
    ASSERT_EQ(Mesh(BodyOf(HalfTurn(section.Outline)), {0.01, ZorMathInfinite, ZorPIBY4}), 0);
    // A ring 1e-8 wide forces triangles of that height, which the usual limit of 1e-6 would call
    // flat. Here the limit is 1e-9.
    ExpectClosed(*_Mesh, tiny / 10);
    // Half of a ring between the radii 5 and 25. The details are too small to count, and the
    // margin is for the sag of the round faces.
    EXPECT_NEAR(VolumeOf(*_Mesh), ZorPI / 2 * (625 - 25) * 10, 10);
  }
}

// With no room between them, the mesh ends at that edge as the one beside it does.
TEST_F(Tessellation, LeavesAnEdgeBetweenPolesAsItIs) {
  ASSERT_EQ(Mesh(BodyOf(SquareWithPoles()), {0.05, ZorMathInfinite, 0.3}), 0);
  int border = 0;
  for (const ZorPolyTriangle& triangle : _Mesh->GetTriangles())
    if (triangle.Vertex[0]) border += static_cast<int>(std::ranges::count(triangle.Neighbour, 0));
  // One side for each edge of the square that has a length. The poles must add none, and the edge
  // between them must not be divided.
  EXPECT_EQ(border, 4);
}

TEST_F(Tessellation, GivesTheSameMeshAgain) {
  const ZorBody* const body = BodyOf(DrilledPlate());
  ASSERT_EQ(Mesh(body, {0.01, 2, ZorPIBY4}), 0);
  // The next call writes to the same mesh, so the points have to be copied to be compared with.
  const std::vector<ZorMathPoint> points(_Mesh->GetPoints().begin(), _Mesh->GetPoints().end());
  ASSERT_EQ(Mesh(body, {0.01, 2, ZorPIBY4}), 0);
  EXPECT_TRUE(std::equal(points.begin(), points.end(), _Mesh->GetPoints().begin(), _Mesh->GetPoints().end()));

  // Also when several threads ask for it at once.
  std::vector<std::thread> threads;
  std::atomic<int> same = 0;
  // Each thread has a mesh and settings of its own and shares just the body, which is where work
  // at the same time could collide. The results are gathered in the atomic counter and judged
  // after all have joined.
  for (int thread = 0; thread < 4; thread++)
    threads.emplace_back([&] {
      const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
      const ZorTessSettings settings(0.01f, 2, static_cast<float>(ZorPIBY4));
      same += ZorTessPolyMeshTessellator::Compute(body, settings, 6, mesh, nullptr) == 0 &&
              std::equal(points.begin(), points.end(), mesh->GetPoints().begin(), mesh->GetPoints().end());
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(same, 4);
}

// Bodies that come one after the other have most faces in common.
TEST_F(Tessellation, RemembersFacesOfOtherBodies) {
  const TopoDS_Shape plate = DrilledPlate();
  const TopoDS_Shape other = BRepAlgoAPI_Cut(plate, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(20, 20, -1), gp::DZ()), 3, 9)).Shape();
  const ZorTessSettings settings(0.01f, 2, static_cast<float>(ZorPIBY4));
  SkinMemory memory;
  // The extra hole at (20, 20) cuts top and bottom but touches no side and no other hole. The
  // plate then returns as the third body, after the memory has also seen the other.
  for (const TopoDS_Shape& shape : {plate, other, plate}) {
    const ZorBody* const body = BodyOf(shape);
    ASSERT_EQ(Mesh(body, {0.01, 2, ZorPIBY4}), 0);
    const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
    ASSERT_EQ(ZorTessPolyMeshTessellator::Compute(body, settings, mesh, nullptr, &memory), 0);
    // The mesh made with the memory must equal the one made without it, down to the order of
    // points and corners. Taking over a remembered face may save time but not change the result.
    EXPECT_TRUE(std::ranges::equal(mesh->GetPoints(), _Mesh->GetPoints()));
    EXPECT_TRUE(std::ranges::equal(mesh->GetTriangles(), _Mesh->GetTriangles(), [](const auto& iOne, const auto& iOther) {
      return std::ranges::equal(iOne.Vertex, iOther.Vertex);
    }));
  }
  int again = 0;
  for (SkinMemory::ByShape<std::vector<SkinMemory::Face>>::Iterator faces(memory.Faces); faces.More(); faces.Next())
    again += faces.Value().size() == 1 && faces.Value()[0].Met == 2;
  EXPECT_GE(again, 4) << "the sides, which no hole changes";
}

// Settings beyond sag, step and angle.
TEST_F(Tessellation, PutsLinesAcrossFacesAndFinerPointsOnEdges) {
  const ZorBody* const box = BodyOf(BRepPrimAPI_MakeBox(10, 20, 30).Shape());
  ASSERT_EQ(ZorTessPolyMeshTessellator::Compute(box, ZorTessSettings(0.1f, 1e30f, 1, 1, 4, 4), 1, _Mesh, &_Layer), 0);
  std::map<const ZorFace*, int> inside;
  // A vertex without an edge lies inside a face, so its first context names the one face it
  // belongs to. A face without such vertices would be missing from the map, which the size shows.
  for (int vertex = 1; vertex <= _Mesh->GetLargestVertex(); vertex++)
    if (_Layer.Get(vertex)->GetWContexts().empty()) inside[_Layer.Get(vertex)->GetUVContext(0)->GetFace()]++;
  EXPECT_EQ(inside.size(), 6u);
  // Two lines in each direction cross at 2 x 2 = 4 places.
  for (const auto& [face, count] : inside) EXPECT_GE(count, 4) << "two lines each way between the borders";

  const ZorBody* const cylinder = BodyOf(BRepPrimAPI_MakeCylinder(10, 30).Shape());
  const auto countBorder = [&](const ZorTessSettings& settings) {
    EXPECT_EQ(ZorTessPolyMeshTessellator::Compute(cylinder, settings, 1, _Mesh, &_Layer), 0);
    return _Mesh->GetNumberOfVertices();
  };
  ZorTessSettings settings(0.1f, 1e30f, 1);
  const int before = countBorder(settings);
  settings.SetSag1D(0.001f);
  // A circle of radius r needs about π √(r / (2 sag)) chords, here 22 for 0.1 and 222 for 0.001.
  // Nearly all vertices of the cylinder lie on its two circles, so their number rises by the same
  // factor of ten.
  EXPECT_NEAR(countBorder(settings), 10 * before, before) << "the number of chords rises with the root of the sag";
}

// A mesh that is fine along an upright line only.
TEST_F(Tessellation, IsFineWhereThatIsAsked) {
  // Gives the distance from the line x = 30, y = 10, less 5: a point 20 mm away allows sides of
  // 15. Close to the line the value is negative, so it can't be used without a lower bound.
  const auto stepAt = [](const ZorMathPoint& place, double = 0) { return std::hypot(place.X - 30, place.Y - 10) - 5; };
  for (const Solid& solid : Solids()) {
    SCOPED_TRACE(solid.Name);
    const ZorBody* const body = BodyOf(solid.Shape);
    constexpr double step = 1;
    ZorTessSettings settings(0.1f, step, 1);
    settings.SetStepAt(stepAt);
    ASSERT_EQ(ZorTessPolyMeshTessellator::Compute(body, settings, 1, _Mesh, &_Layer), 0);
    ExpectClosed(*_Mesh);
    GProp_GProps area;
    BRepGProp::SurfaceProperties(solid.Shape, area);
    EXPECT_NEAR(VolumeOf(*_Mesh), solid.Volume, 0.1 * area.Mass());
    int tooLong = 0;
    for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++)
      for (int corner = 0; corner < 3; corner++) {
        const ZorMathPoint from = Corner(triangle, corner), to = Corner(triangle, (corner + 1) % 3);
        // The plain step is that lower bound, and the rule is read at the middle of the side. At 4
        // mm from the line it gives -1, and the step of 1 holds.
        tooLong += from.DistanceTo(to) > std::max(step, stepAt(from + 0.5 * (to - from))) * (1 + 1e-6);
      }
    EXPECT_EQ(tooLong, 0);
  }
  const ZorBody* const large = BodyOf(BRepPrimAPI_MakeBox(1000, 1000, 1000).Shape());
  ZorTessSettings settings(0.1f, 0.5f, 1);
  settings.SetStepAt(stepAt);
  ASSERT_EQ(ZorTessPolyMeshTessellator::Compute(large, settings, 1, _Mesh, &_Layer), 0);
  // Evenly spread, a step of 0.5 on 6 million mm² would take some 48 million triangles. The limit
  // fails if the small step reaches far beyond the line.
  EXPECT_LT(_Mesh->GetNumberOfTriangles(), 20000) << "millions if it were fine everywhere";
}

// A border of a square begins with a hook of some millionths, as rounds leave them, and crosses the one beside it there.
TEST_F(Tessellation, MeshesFlatFacesPastHooks) {
  TColgp_Array1OfPnt poles(1, 4);
  poles(1) = {0, 0, 0};
  // The curve has degree 1, so it runs straight from pole to pole. It first goes left to x = -3e-6
  // and then returns, crossing the side x = 0 at about y = 1.4e-6, just above their common corner.
  poles(2) = {-3e-6, 2e-6, 0};
  poles(3) = {5, -1, 0};
  poles(4) = {10, 0, 0};
  TColStd_Array1OfReal knots(1, 4);
  // The knots are 0, 1e-6, 2 and 3. The hook thus takes a millionth of the parameter, in keeping
  // with its length, and regular samples along the curve would miss it.
  for (int k = 1; k <= 4; k++) knots(k) = k == 2 ? 1e-6 : k - 1;
  TColStd_Array1OfInteger multiplicities(1, 4);
  multiplicities.Init(1);
  multiplicities(1) = multiplicities(4) = 2;
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(poles, knots, multiplicities, 1)));
  const gp_Pnt corners[] = {{10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {0, 0, 0}};
  for (int k = 0; k < 3; k++) border.Add(BRepBuilderAPI_MakeEdge(corners[k], corners[k + 1]));
  const ZorBody* const face = BodyOf(BRepBuilderAPI_MakeFace(border.Wire(), true));
  for (const double sag : {0.1, 0.001}) {
    EXPECT_EQ(Mesh(face, {sag, ZorMathInfinite, 1}), 0) << sag;
    // A result of 0 alone would not show that the face was filled rather than passed over.
    EXPECT_GT(_Mesh->GetNumberOfTriangles(), 0);
  }
}

// A twisted and arched strip that turns by some degrees between two knots some nanometres apart, as files have them.
TEST_F(Tessellation, IsNoFinerWhereKnotsNearlyMeet) {
  TColgp_Array2OfPnt poles(1, 3, 1, 5);
  // The product u * v twists the strip, the distance from v = 3 folds it, and the raised middle
  // row arches it.
  for (int u = 1; u <= 3; u++)
    for (int v = 1; v <= 5; v++) poles(u, v) = {10.0 * u, 5.0 * v, 0.2 * u * v + 0.5 * std::abs(v - 3) + (u == 2 ? 5 : 0)};
  TColStd_Array1OfReal across(1, 2), along(1, 4);
  across(1) = 0, across(2) = 1;
  // Both inner knots are single, so the surface stays smooth, but the turn at the fold happens
  // within 1e-8 of v. The second derivative there is huge although the strip hardly moves.
  along(1) = 0, along(2) = 0.5, along(3) = 0.5 + 1e-8, along(4) = 1;
  TColStd_Array1OfInteger ends(1, 2), knots(1, 4);
  ends.Init(3), knots.Init(1);
  knots(1) = knots(4) = 3;
  const Handle(Geom_BSplineSurface) strip = new Geom_BSplineSurface(poles, across, along, ends, knots, 2, 2);
  ASSERT_EQ(Mesh(BodyOf(BRepBuilderAPI_MakeFace(strip, 1e-7)), {0.05, ZorMathInfinite, 0.8}), 0);
  // The strip is about 20 by 20 mm. If the bend between the close knots set the fineness of the
  // whole of it, the number would go far beyond this.
  EXPECT_LT(_Mesh->GetNumberOfTriangles(), 1000);
}

// A barrel that goes on straight for a few micrometres, as extended faces do: the barrel still tells how fine it has to be.
TEST_F(Tessellation, IsNoFinerWhereABarrelEndsStraight) {
  constexpr double whole = 24, bent = whole - 1e-3, slope = -0.6;  // at the end of the bend
  TColgp_Array1OfPnt poles(1, 4);
  // The second pole makes the profile bulge from radius 8 to about 11.6 and come back to 8 with
  // the given slope.
  poles(1) = {8, 0, 0}, poles(2) = {8 - slope * bent / 2, 0, bent / 2}, poles(3) = {8, 0, bent};
  // The last three poles lie on one line, so the final micrometre of the profile is straight and
  // continues the bend without a corner.
  poles(4) = {8 + slope * (whole - bent), 0, whole};
  TColStd_Array1OfReal knots(1, 3);
  knots(1) = 0, knots(2) = bent, knots(3) = whole;
  TColStd_Array1OfInteger times(1, 3);
  times(1) = times(3) = 3, times(2) = 1;
  const Handle(Geom_Surface) barrel = new Geom_SurfaceOfRevolution(new Geom_BSplineCurve(poles, knots, times, 2), gp::OZ());
  const TopoDS_Shape face = BRepBuilderAPI_MakeFace(barrel, 0, ZorPI, 0, whole, 1e-7);
  // The tool runs along y and opens a round hole between z = 18 and 22, so the face also gets a
  // border that follows neither direction of its parameters.
  const TopoDS_Shape holed = BRepAlgoAPI_Cut(face, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 0, 20), gp::DY()), 2, 30));
  ASSERT_EQ(Mesh(BodyOf(holed), {0.002, ZorMathInfinite, 1}), 0);
  // The straight end needs no division along it, yet is just 0.001 long. Cells scaled to that
  // length over the whole barrel would break this limit.
  EXPECT_LT(_Mesh->GetNumberOfTriangles(), 20000);
}

// A gutter across whose bottom, which is straight, nothing asks for triangles: there the border has points all the same.
TEST_F(Tessellation, MeshesFacesThatAreStraightInTheMiddle) {
  // It passes the bottom's places with one speed, and begins and ends steeply.
  const std::vector<double> places{0, 3, 8, 14, 20, 25, 28};
  const int count = static_cast<int>(places.size());
  // Each place gets two poles, one on either side of it. With double knots inside and fourfold
  // ones at the ends this gives 14 poles along, which the degree of 3 requires: 4 + 5 * 2 + 4 = 14
  // + 3 + 1.
  TColgp_Array2OfPnt poles(1, 2, 1, 2 * count);
  TColStd_Array1OfReal across(1, 2), along(1, count);
  TColStd_Array1OfInteger ends(1, 2), knots(1, count);
  ends.Init(2), knots.Init(2);
  across(1) = 0, across(2) = 1;
  knots(1) = knots(count) = 4;
  for (int k = 1; k <= count; k++) {
    const double at = along(k) = places[static_cast<std::size_t>(k) - 1];
    const bool isFirst = k == 1, isLast = k == count;
    // The slopes of -3 and 3 at the ends lead down from height 3 and up to it again. In between
    // both height and slope are 0, which makes the bottom straight from 3 to 25.
    const gp_Vec way(1, 0, isFirst ? -3 : isLast ? 3 : 0);
    const gp_Pnt place(at, 0, isFirst || isLast ? 3 : 0);
    for (const int side : {0, 1}) {
      // A pole lies a third of the way towards the neighbouring place. For the place 3 these are x
      // = 2 and x = 3 + 5 / 3. At the two ends the clamp finds the place itself, the distance is
      // 0, and the pole falls on the end of the curve.
      const int next = std::clamp(k + (side == 0 ? -1 : 1), 1, count);
      const double third = (places[static_cast<std::size_t>(next) - 1] - at) / 3;
      for (int u = 1; u <= 2; u++) poles(u, 2 * k - 1 + side) = place.Translated(third * way + gp_Vec(0, 5. * (u - 1), 0));
    }
  }
  const Handle(Geom_BSplineSurface) gutter = new Geom_BSplineSurface(poles, across, along, ends, knots, 1, 3);
  const ZorBody* const body = BodyOf(BRepBuilderAPI_MakeFace(gutter, 1e-7));
  for (const double sag : {0.2, 0.05, 0.01}) EXPECT_EQ(Mesh(body, {sag, ZorMathInfinite, 1}), 0) << sag;
}

TEST_F(Tessellation, LeavesOutFacesWhoseBordersCross) {
  const ZorBody* const body = BodyOf(MakeTwistedBlock());
  for (const Settings& settings : {Settings{0.1, ZorMathInfinite, 1}, {0.1, 1, 1}}) {
    // The result counts the faces left out, and the rest of the body is meshed all the same.
    ASSERT_EQ(Mesh(body, settings), 2);
    ASSERT_EQ(_Layer.GetMissingFaces().size(), 2u);
    for (const ZorFace* face : _Layer.GetMissingFaces()) {
      const ZorMathBox box = face->GetBoundingBox();
      // A box without height shows that the missing faces are the level ones, whose outlines
      // cross.
      EXPECT_EQ(box.GetLow().Z, box.GetHigh().Z);
    }
    double area = 0;
    for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++)
      area += ((Corner(triangle, 1) - Corner(triangle, 0)) ^ (Corner(triangle, 2) - Corner(triangle, 0))).Norm() / 2;
    // The height of 5 times the length of the outline, about 71.3, makes 356.6. The sides are
    // flat, so the sum has to be exact up to rounding.
    EXPECT_NEAR(area, 5 * (20 + 2 * 10 + 2 * 8 + 4 + 2 * std::sqrt(32)), 1e-9) << "of all sides";
  }
  // Here the only face is left out, so the mesh ends up empty and holds nothing of the earlier
  // runs.
  EXPECT_EQ(Mesh(BodyOf(MakeTwistedFace()), {0.1, 1, 1}), 1);
  EXPECT_EQ(_Mesh->GetNumberOfTriangles(), 0);
}

// No point on the surface is as near to the border as the step wants.
TEST_F(Tessellation, EndsWhereBordersLieOffTheSurface) {
  const TopoDS_Face side = BRepPrimAPI_MakeCylinder(10, 30).Face();
  // The handle leads to the surface that the face itself uses, so its radius grows while the edges
  // stay at 10. The border then lies 1 mm off the surface, more than the step of 0.8 set below.
  Handle(Geom_CylindricalSurface)::DownCast(BRep_Tool::Surface(side))->SetRadius(11);
  ASSERT_EQ(Mesh(BodyOf(side), {0.01, 0.8, 1}), 0);
  // Dividing further can't bring the sides at the border under the step. The division has to stop
  // by itself, and the limit shows that it does so early.
  EXPECT_LT(_Mesh->GetNumberOfTriangles(), 20000);
}

TEST_F(Tessellation, RefusesWhatNoMemoryHolds) {
  // At a step of 0.01 a single side has 100000 x 100000 squares, more than an int can number. The
  // call must report this and leave an empty mesh, not a part of one.
  EXPECT_EQ(Mesh(BodyOf(BRepPrimAPI_MakeBox(1000, 1000, 1000).Shape()), {0.1, 0.01, 1}), 1);
  EXPECT_EQ(_Mesh->GetNumberOfTriangles(), 0);
}

TEST_F(Tessellation, OfNothingIsEmpty) {
  // A body without cells is a valid input with an empty result, while a missing body is an error.
  EXPECT_EQ(Mesh(_Factory->CreateBody(), {0.1, 1, 1}), 0);
  EXPECT_EQ(_Mesh->GetNumberOfTriangles(), 0);
  EXPECT_NE(Mesh(nullptr, {0.1, 1, 1}), 0);
}

TEST_F(Tessellation, FillsAPolygonWithInfos) {
  const ZorBody* const body = BodyOf(BRepPrimAPI_MakeBox(10, 20, 30).Shape());
  auto* const polygon = ZorGeoFactoryProtected::GetFactoryProtectedInterface(_Factory)->CreateCldPolygon(nullptr);
  ASSERT_EQ(TesselateInCl(body, ZorTessSettings(0.1f, 1e30f, 1, 0, 2, 3, "Brindle"), polygon, 1, 1, 0), 0);
  // Both names stand for the same triangles: what is removed through the mesh below shows up in
  // the borders of the polygon.
  const ZorHandle<ZorIPolyMesh> mesh(polygon);
  ASSERT_TRUE(mesh);
  EXPECT_EQ(mesh->GetNumberOfTriangles(), 12);
  EXPECT_TRUE(polygon->IsManifold());
  EXPECT_TRUE(polygon->IsOrientable());
  EXPECT_EQ(polygon->GetNumberOfBorders(), 0);
  // The infos of a vertex form a chain. At a corner of the box it has six links, three for faces
  // and three for edges, and each link names one or the other.
  for (int vertex = 1; vertex <= 8; vertex++) {
    int faces = 0, edges = 0;
    for (const ZorTessCldTessVertexInfo* info = polygon->GetVertexInfo(vertex); info; info = info->Next()) {
      faces += info->GetFace() != nullptr;
      edges += info->GetEdge() != nullptr;
      EXPECT_FALSE(info->GetFace() && info->GetEdge());
    }
    EXPECT_EQ(faces, 3);
    EXPECT_EQ(edges, 3);
  }
  EXPECT_TRUE(body->Contains(polygon->GetTriangleInfo(1)->GetFace()));

  // Opens the box by removing one whole side. Triangle 1 goes last, because its info names the
  // face that the others are compared with.
  for (int triangle = 1; triangle <= 12; triangle++)
    if (polygon->GetTriangleInfo(triangle)->GetFace() == polygon->GetTriangleInfo(1)->GetFace() && triangle > 1)
      mesh->RemoveTriangle(triangle);
  mesh->RemoveTriangle(1);
  EXPECT_EQ(polygon->GetBorderBars().size(), 4u);
  EXPECT_EQ(polygon->GetNumberOfBorders(), 1);

  // Attributes of the callers take the places of the infos; what stands there when the polygon goes is deleted.
  struct Counted : ZorCldAttribute {
    explicit Counted(int& ioAlive) : Alive(ioAlive) { Alive++; }
    ~Counted() override { Alive--; }
    int& Alive;
  };
  int alive = 0;
  // Taking an attribute hands it to the caller, who has to delete it. The place is then free for
  // another.
  delete polygon->TakeTriangleAttribute(5);
  polygon->SetTriangleAttribute(5, new Counted(alive));
  // One object is set at three vertices. The polygon has to delete it once, which the count of 0
  // at the end confirms.
  auto* const marker = new Counted(alive);
  for (const int vertex : {1, 2, 3}) {
    // The next link is read before the current one is deleted, since it is stored in the latter.
    const ZorTessCldTessVertexInfo* info = polygon->GetVertexInfo(vertex);
    while (info) delete std::exchange(info, info->Next());
    polygon->SetVertexAttribute(vertex, marker);
  }
  // This info now belongs to the test and outlives the polygon. The two left alive are the
  // attribute of triangle 5 and the shared marker.
  const std::unique_ptr<ZorCldAttribute> taken(polygon->TakeTriangleAttribute(7));
  EXPECT_EQ(polygon->GetTriangleAttribute(7), nullptr);
  EXPECT_EQ(alive, 2);
  _Factory->Remove(polygon, 1);
  EXPECT_EQ(alive, 0);
}

}  // namespace
