/*
 * Prolongs the walls that end at a flat support, so that a strip which leaves the support still
 * finds them. CanGoOn tells whether the wall across a rim can be prolonged, and PartRims sorts
 * rims into groups that hang together, which IsClosedLoop and LeadsOn then judge. MakeLongerWalls
 * looks for the way that the walls share and sweeps their rims along it. Rims are passed as
 * indices of borders on the support; the wall is the face of the border's mate.
 */
#include "round/LongerWalls.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorShapeParts.h"

// Others may not come back from a file.
static bool GoesOnStraight(const BRepAdaptor_Surface& iWall, const TopoDS_Edge& iRim) {
  const GeomAbs_CurveType rim = BRepAdaptor_Curve(iRim).GetType();
  if (iWall.GetType() == GeomAbs_SurfaceOfExtrusion) return true;
  return iWall.GetType() == GeomAbs_Plane ? rim == GeomAbs_Line : iWall.GetType() == GeomAbs_Cylinder && rim == GeomAbs_Circle;
}

bool CanGoOn(const FaceNet& iNet, int iRim, double iSign) {
  constexpr double mostLean = 0.3;
  // A rim without a mate has no wall. This is tested first, as the mate serves as an index further
  // on.
  const int mate = iNet.GetBorder(iRim).Mate;
  return mate >= 0 && iNet.GetFace(iNet.GetBorder(iRim).Face).Surface->GetType() == GeomAbs_Plane &&
         iNet.KindOf(iNet.GetBorder(iRim).Edge) * iSign > 0 &&
         GoesOnStraight(*iNet.GetFace(iNet.GetBorder(mate).Face).Surface, iNet.GetEdge(iNet.GetBorder(iRim).Edge)) &&
         std::abs(iNet.AngleAt(iRim, 0.5) * iSign - M_PI / 2) < mostLean;
}

// Along a straight wall its lines run one way, but for a plane, whose normal tells them.
struct StraightWall {
  // The one not in use stays zero, and HasWay tells by the length of Normal which of them counts.
  gp_Vec Line, Normal;  // one of them
  bool HasWay(const gp_Vec& iWay) const {
    constexpr double noAngle = 1e-6;
    // A plane holds the ways at right angles to its normal, a whole fan of them; other walls have
    // just the one along their line, in either sense.
    return Normal.SquareMagnitude() > 0 ? std::abs(Normal * iWay) < noAngle : (Line ^ iWay).Magnitude() < noAngle;
  }
};
static StraightWall WallAt(const FaceNet& iNet, int iRim) {
  const BRepAdaptor_Surface& wall = *iNet.GetFace(iNet.GetBorder(iNet.GetBorder(iRim).Mate).Face).Surface;
  if (wall.GetType() == GeomAbs_Plane) return {{}, wall.Plane().Axis().Direction()};
  return {wall.GetType() == GeomAbs_Cylinder ? wall.Cylinder().Axis().Direction() : wall.Direction(), {}};
}

// The way to the ball's side that most of these walls have in common, so long that it leads away from the support by 1. Walls
// that don't have it, of what else borders the support, are left out.
static gp_Vec FindCommonWay(const FaceNet& iNet, std::vector<int>& ioRims, double iSign) {
  constexpr double leastAngle = 0.01;
  const FaceBorder& first = iNet.GetBorder(ioRims[0]);
  // Turned to the ball's side, at the middle of the first rim. The list of rims must not be empty.
  const gp_Vec normal = iNet.Evaluate(first.Face, first.Curve->Value((first.First + first.Last) / 2)).Normal * iSign;
  std::vector<StraightWall> walls;
  for (const int rim : ioRims) walls.push_back(WallAt(iNet, rim));
  gp_Vec best;
  std::ptrdiff_t most = 0;
  const auto look = [&](gp_Vec iWay) {
    if (iWay.Magnitude() < leastAngle) return;
    iWay.Normalize();
    const double rise = iWay * normal;
    const std::ptrdiff_t count = std::ranges::count_if(walls, [&](const StraightWall& iWall) { return iWall.HasWay(iWay); });
    // Ways that lean more than 60 degrees from the normal are out. With equal counts the earlier
    // candidate stays.
    if (std::abs(rise) < 0.5 || count <= most) return;
    most = count;
    // Dividing by the rise makes the step along the normal 1 and also turns a way that points into
    // the support: with a rise of -0.8 the result is 1.25 long and leads to the ball's side.
    best = iWay / rise;
  };
  // Candidates come from three sources: the lines of curved walls, the common line of two
  // neighbouring planes in the list, and the steepest way within a single plane. Zero vectors of
  // the wrong kind of wall fall out at the length test, except in the last loop, where the normal
  // itself is tried.
  for (const StraightWall& wall : walls) look(wall.Line);
  for (std::size_t k = 1; k < walls.size(); ++k) look(walls[k - 1].Normal ^ walls[k].Normal);
  for (const StraightWall& wall : walls) look(normal - wall.Normal * (normal * wall.Normal));
  // Where nothing was found, best is zero, which HasWay accepts for each wall: the list stays
  // whole and the caller has to test the length.
  std::erase_if(ioRims, [&](int iRim) { return !WallAt(iNet, iRim).HasWay(best); });
  return best;
}

std::vector<int> FindSharpBorders(const FaceNet& iNet, int iFace, const Bnd_Box& iPlace) {
  std::vector<int> rims;
  for (const int border : iNet.GetFace(iFace).Borders)
    if (const int edge = iNet.GetBorder(border).Edge; !iNet.GetBoxOfEdge(edge).IsOut(iPlace) && iNet.KindOf(edge) != 0)
      rims.push_back(border);
  return rims;
}

std::vector<std::vector<int>> PartRims(const FaceNet& iNet, std::vector<int> iRims) {
  std::vector<std::vector<int>> parts;
  while (!iRims.empty()) {
    std::vector<int>& part = parts.emplace_back(1, iRims.back());
    iRims.pop_back();
    // The part grows while it is walked, so rims that touch a later member are found too. The
    // inner loop runs backwards, as it erases from the list it goes through.
    for (std::size_t k = 0; k < part.size(); ++k)
      for (std::size_t other = iRims.size(); other-- > 0;) {
        TopoDS_Vertex common;
        if (!TopExp::CommonVertex(iNet.GetEdge(iNet.GetBorder(part[k]).Edge), iNet.GetEdge(iNet.GetBorder(iRims[other]).Edge),
                                  common))
          continue;
        part.push_back(iRims[other]);
        iRims.erase(iRims.begin() + std::ptrdiff_t(other));
      }
  }
  return parts;
}

bool IsClosedLoop(const FaceNet& iNet, const std::vector<int>& iRims) {
  TopTools_MapOfShape ends;  // that one rim has
  // A vertex is added when first met and removed when met again, so nothing is left when the ends
  // pair up. A full circle with one vertex at both its ends cancels by itself.
  for (const int rim : iRims)
    for (TopoDS_Iterator end(iNet.GetEdge(iNet.GetBorder(rim).Edge)); end.More(); end.Next())
      if (!ends.Add(end.Value())) ends.Remove(end.Value());
  return ends.IsEmpty();
}

bool LeadsOn(const FaceNet& iNet, const std::vector<int>& iRims) {
  constexpr std::size_t mostFaces = 16;  // of a pocket
  std::vector<int> faces;
  const auto add = [&](int iBorder) {
    const int mate = iNet.GetBorder(iBorder).Mate;
    const int face = mate < 0 ? -1 : iNet.GetBorder(mate).Face;
    if (face >= 0 && std::ranges::find(faces, face) == faces.end()) faces.push_back(face);
  };
  for (const int rim : iRims) add(rim);
  // Spreads from the walls over their neighbours without crossing the rims back. Reaching the
  // support another way, or more faces than a pocket may have, counts as leading on; the limit
  // also bounds the search.
  for (std::size_t k = 0; k < faces.size() && faces.size() <= mostFaces; ++k)
    for (const int border : iNet.GetFace(faces[k]).Borders)
      if (std::ranges::find(iRims, iNet.GetBorder(border).Mate) == iRims.end()) add(border);
  return faces.size() > mostFaces || std::ranges::find(faces, iNet.GetBorder(iRims[0]).Face) != faces.end();
}

std::vector<LongerWall> MakeLongerWalls(const FaceNet& iNet, std::vector<int> iRims, double iSign, double iRadius) {
  // Shortens the list of rims, too: what follows deals just with walls that have this way.
  const gp_Vec way = FindCommonWay(iNet, iRims, iSign);
  if (way.Magnitude() == 0) return {};
  TopoDS_Compound edges;
  BRep_Builder().MakeCompound(edges);
  for (const int rim : iRims) BRep_Builder().Add(edges, iNet.GetEdge(iNet.GetBorder(rim).Edge).Oriented(TopAbs_FORWARD));
  constexpr double height = 3;  // in radii: beyond all that the strip covers
  // The way rises by 1, so with a radius of 2 the far border lies 6 above the support, however
  // much the walls lean.
  BRepPrimAPI_MakePrism prism(edges, way * (height * iRadius));
  std::vector<LongerWall> walls;
  for (const int rim : iRims) {
    const TopoDS_Edge edge = TopoDS::Edge(iNet.GetEdge(iNet.GetBorder(rim).Edge).Oriented(TopAbs_FORWARD));
    const TopTools_ListOfShape& faces = prism.Generated(edge);
    // One wall that can't be made gives up the whole set, here and below.
    if (faces.Extent() != 1) return {};
    TopoDS_Face face = TopoDS::Face(faces.First().Oriented(TopAbs_FORWARD));
    double first, last;
    const Handle(Geom2d_Curve) line = BRep_Tool::CurveOnSurface(edge, face, first, last);
    if (line.IsNull()) return {};
    const FaceBorder& own = iNet.GetBorder(iNet.GetBorder(rim).Mate);
    const double middle = (first + last) / 2;
    const SurfacePoint at = EvaluateSurface(BRepAdaptor_Surface(face, false), line->Value(middle), 1);
    // Both normals are taken at the same parameter of the rim, where the old and the new wall
    // meet, so their signs can be compared.
    if (at.Normal * iNet.Evaluate(own.Face, own.Curve->Value(middle)).Normal < 0) face.Reverse();
    const std::vector<TopoDS_Edge> around = EdgesIn(face);
    const TopoDS_Shape top = prism.LastShape(edge);
    // The far border is kept as a place among the edges of the face as it was turned above, since
    // the result refers to that face.
    const auto place = std::ranges::find_if(around, [&](const TopoDS_Edge& iEdge) { return iEdge.IsSame(top); });
    if (place == around.end()) return {};
    walls.push_back({face, int(place - around.begin()), own.Face});
  }
  return walls;
}
