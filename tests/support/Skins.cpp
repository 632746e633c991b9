/*
 * Makes open skins for flattening and turns a skin into plain mesh arrays. Some skins are built
 * from formulas; CutSmoothSkin instead grows one over a solid, from its largest free-form face
 * across edges where the normals agree. SkinArrays then takes a body, has it tessellated, and
 * renumbers the mesh vertices in the order in which triangles first use them. MakeOperator passes
 * those arrays on, so the triangle, position and normal arrays must stay in step.
 */
#include "support/Skins.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <cmath>
#include <stdexcept>

TopoDS_Shape MakePlanarFace(const gp_Pnt& iCorner, const gp_Pnt& iFirst, const gp_Pnt& iSecond) {
  // The corner opposite iCorner: (0, 0, 0), (4, 0, 0) and (0, 3, 0) give (4, 3, 0). It goes
  // between the other two in the polygon, or the outline would cross itself.
  const gp_Pnt last = iFirst.XYZ() + iSecond.XYZ() - iCorner.XYZ();
  return BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(iCorner, iFirst, last, iSecond, true).Wire(), true).Face();
}

TopoDS_Shape MakeHalfCylinder(double iRadius, double iLength) {
  return BRepBuilderAPI_MakeFace(new Geom_CylindricalSurface(gp_Ax3(), iRadius), 0, M_PI, 0, iLength, 1e-7).Face();
}

TopoDS_Shape MakeTornCone(double iHalfAngle, double iLowSlant, double iHighSlant) {
  // The surface's own radius belongs to v = 0, the low end, and v runs along the slant. A half
  // angle of 30 degrees and a low slant of 10 give a radius of 5 there.
  const Handle(Geom_Surface) cone = new Geom_ConicalSurface(gp_Ax3(), iHalfAngle, iLowSlant * std::sin(iHalfAngle));
  // Stopping 1e-4 radians short of a full turn leaves two separate border edges instead of a seam
  // that closes the cone.
  return BRepBuilderAPI_MakeFace(cone, 0, 2 * M_PI - 1e-4, 0, iHighSlant - iLowSlant, 1e-7).Face();
}

// Samples iPlace on a grid of 15 by 15, with both parameters from 0 to 1: index 8 gives 0.5. The
// spline approximates the points within 1e-4, so it needn't pass through them exactly.
TopoDS_Shape MakeSheet(const std::function<gp_Pnt(double, double)>& iPlace) {
  constexpr int count = 15;
  TColgp_Array2OfPnt points(1, count, 1, count);
  for (int i = 1; i <= count; i++)
    for (int j = 1; j <= count; j++) points(i, j) = iPlace((i - 1.) / (count - 1), (j - 1.) / (count - 1));
  return BRepBuilderAPI_MakeFace(GeomAPI_PointsToBSplineSurface(points, 3, 5, GeomAbs_C2, 1e-4).Surface(), 1e-7).Face();
}

namespace {

// The normal of a face at a fraction of the way along one of its edges, found through the edge's
// curve in the face's parameters. It is flipped for a reversed face, so that normals of neighbours
// can be compared. Where the surface has no clear normal, the near-zero vector is left as it is,
// and IsSmooth then takes the edge for sharp.
gp_Vec GetNormal(const TopoDS_Face& iFace, const TopoDS_Edge& iEdge, double iRatio) {
  double low = 0, high = 0;
  const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge, iFace, low, high);
  const gp_Pnt2d place = curve->Value(low + iRatio * (high - low));
  gp_Pnt point;
  gp_Vec u, v;
  BRepAdaptor_Surface(iFace).D1(place.X(), place.Y(), point, u, v);
  gp_Vec normal = u ^ v;
  if (normal.Magnitude() > 1e-12) normal.Normalize();
  return iFace.Orientation() == TopAbs_REVERSED ? -normal : normal;
}

// Compares the normals at three places away from the edge's ends, and one difference above half a
// degree (pi / 360) makes the edge sharp. The same ratio on both faces is taken for the same point
// of the edge.
bool IsSmooth(const TopoDS_Edge& iEdge, const TopoDS_Face& iFirst, const TopoDS_Face& iSecond) {
  for (const double ratio : {0.1, 0.5, 0.9})
    if (GetNormal(iFirst, iEdge, ratio) * GetNormal(iSecond, iEdge, ratio) < std::cos(M_PI / 360)) return false;
  return true;
}

}  // namespace

TopoDS_Shape CutSmoothSkin(const TopoDS_Shape& iSolid, int iMostFaces) {
  TopTools_IndexedDataMapOfShapeListOfShape around;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, around);
  TopoDS_Face largest;
  double most = 0;
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next()) {
    const GeomAbs_SurfaceType type = BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType();
    // Anything but these three counts as free-form, spheres and tori included.
    if (type == GeomAbs_Plane || type == GeomAbs_Cylinder || type == GeomAbs_Cone) continue;
    GProp_GProps properties;
    BRepGProp::SurfaceProperties(face.Current(), properties);
    if (std::abs(properties.Mass()) <= most) continue;
    most = std::abs(properties.Mass());
    largest = TopoDS::Face(face.Current());
  }
  if (largest.IsNull()) return {};
  TopTools_IndexedMapOfShape taken;
  taken.Add(largest);
  // The map is both the queue and the record of visited faces: it keeps the order of insertion,
  // and the extent is read anew each round, so faces added below get their turn.
  for (int i = 1; i <= taken.Extent(); i++) {
    const TopoDS_Face face = TopoDS::Face(taken(i));
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
      // Such an edge, like the pole of a sphere, is a single point in space and leads to no
      // neighbour.
      if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
      // The limit is checked before each addition, so iMostFaces = 1 gives the largest face alone.
      for (const TopoDS_Shape& other : around.FindFromKey(edge.Current()))
        if (taken.Extent() < iMostFaces && !taken.Contains(other) &&
            IsSmooth(TopoDS::Edge(edge.Current()), face, TopoDS::Face(other)))
          taken.Add(other);
    }
  }
  BRep_Builder builder;
  TopoDS_Shell shell;
  builder.MakeShell(shell);
  for (int i = 1; i <= taken.Extent(); i++) builder.Add(shell, taken(i));
  return shell;
}

SkinArrays::SkinArrays(const ZorBody* iSkin, double iRefinement) {
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  ZorTessPolyMeshVertexAttributeLayer layer;
  const ZorMathBox& box = iSkin->GetBoundingBox();
  // Tolerances follow the diagonal of the bounding box, so small and large skins get meshes of
  // similar density. Only the second setting depends on the refinement: for a diagonal of 100 it
  // is 2, and 1 at a refinement of 2.
  const auto size = static_cast<float>(box.GetLow().DistanceTo(box.GetHigh()));
  const ZorTessSettings settings(size * 1e-4f, size / 50 / static_cast<float>(iRefinement), static_cast<float>(M_PI / 12), 1, 5,
                                 5);
  if (ZorTessPolyMeshTessellator::Compute(iSkin, settings, 1, mesh, &layer) != 0) throw std::runtime_error("no mesh");
  // Maps a mesh vertex number to its place in Positions, -1 until a triangle uses it. The extra
  // entry makes room for the largest number itself.
  std::vector<int> places(static_cast<std::size_t>(mesh->GetLargestVertex()) + 1, -1);
  for (int triangle = 1; triangle <= mesh->GetLargestTriangle(); triangle++) {
    // Triangle numbers can have gaps.
    if (!mesh->IsTriangle(triangle)) continue;
    for (const int vertex : mesh->GetTriangle(triangle).Vertex) {
      int& place = places[static_cast<std::size_t>(vertex)];
      if (place < 0) {
        // Must be read before the point is appended: with 6 numbers in Positions, the new vertex
        // gets place 2.
        place = GetVertexCount();
        const ZorMathPoint& point = mesh->GetPoint(vertex);
        Positions.insert(Positions.end(), {point.X, point.Y, point.Z});
      }
      Triangles.push_back(place);
      // Normals go by triangle corner, not by vertex, because a vertex on a border between faces
      // has a normal for each. The one of this triangle's face is picked.
      ZorMathVector normal;
      for (const ZorTessPolyMeshVertexUV& context : layer.Get(vertex)->GetUVContexts())
        if (context.GetFace() == layer.GetFace(triangle)) normal = context.GetSurfaceNormal();
      Normals.insert(Normals.end(), {normal.X, normal.Y, normal.Z});
    }
  }
}

std::unique_ptr<ZorParamOperator> SkinArrays::MakeOperator() const {
  auto flattening =
      std::make_unique<ZorParamOperator>(Triangles.data(), nullptr, Positions.data(), GetTriangleCount(), GetVertexCount(), -1);
  flattening->SetCornerNormals(Normals.data());
  return flattening;
}
