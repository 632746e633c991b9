/*
 * Joins neighbouring pieces of walls before they lean and divides faces where a seam helps or is
 * wanted back. JoinWalls answers the seams it has removed, which DivideStanding later finds again
 * by their place, as the edges themselves are gone from the shape. DivideLands cuts narrow level
 * faces between corners and notes the new edges in _LandSeams, from which JoinLands removes what
 * is still there. Joints and cuts pass through _Memory, so a repeated attempt on the same shape
 * costs no engine work.
 */
#include "lean/MouldDrafter.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <set>
#include <utility>
#include <vector>

#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/Isocline.h"
#include "lean/MouldSkin.h"
#include "lean/WallProfile.h"
#include "lean/WedgeBlock.h"

// Round faces one above the other. Side by side they might become closed ones.
static bool AreOneWall(const TopoDS_Edge& iSeam, const TopoDS_Face& iFirst, const TopoDS_Face& iSecond, const gp_Vec& iPull) {
  constexpr double same = 1e-6, level = 0.1;
  constexpr double alike = 1e-5, near = 1e-4;  // planes of real data differ a little
  const BRepAdaptor_Surface first(iFirst, false), second(iSecond, false);
  if (first.GetType() != second.GetType()) return false;
  if (first.GetType() == GeomAbs_Plane)
    return first.Plane().Axis().IsParallel(second.Plane().Axis(), alike) &&
           first.Plane().Distance(second.Plane().Location()) < near && IsSmooth(iSeam, iFirst, iSecond);
  if (first.GetType() != GeomAbs_Cylinder) return false;
  const gp_Cylinder one = first.Cylinder(), other = second.Cylinder();
  // The way from the seam into the face has to run along the pull, within about 26 degrees, so the
  // seam goes round the axis and the pieces stand one above the other.
  const auto border = BorderAt(iSeam, iFirst, 0.5);
  // IsCoaxial also compares directions, so an axis that points the other way is tried reversed.
  // For planes IsParallel accepts both.
  return border && std::abs(border->Inward * iPull) > 1 - level && std::abs(one.Radius() - other.Radius()) < same &&
         (one.Axis().IsCoaxial(other.Axis(), same, same) || one.Axis().IsCoaxial(other.Axis().Reversed(), same, same)) &&
         IsSmooth(iSeam, iFirst, iSecond);
}

// Planes that differ a little become one, and their borders move. Faces beside them that are no wider than that would collapse.
static bool LosesHairlines(const TopoDS_Face& iFirst, const TopoDS_Face& iSecond,
                           const TopTools_IndexedDataMapOfShapeListOfShape& iOwners) {
  constexpr double same = 1e-7, wider = 10;
  const BRepAdaptor_Surface surface(iFirst, false);
  if (surface.GetType() != GeomAbs_Plane) return false;
  // How far the second face strays from the plane of the first, which is as far as borders may
  // move.
  const DraftWay::Span apart = FindSpan(iSecond, [&](const gp_Pnt& iPoint) { return surface.Plane().Distance(iPoint); });
  bool loses = false;
  if (apart.High > same)
    for (const TopoDS_Face& face : {iFirst, iSecond})
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        // If the planes are 0.00005 apart, a neighbour narrower than 0.0005 forbids the joint. The
        // map has to hold the edges of both faces, as a missing key throws.
        for (const TopoDS_Shape& next : iOwners.FindFromKey(iEdge)) loses = loses || WidthOf(next) < wider * apart.High;
      });
  return loses;
}

std::vector<TopoDS_Edge> MouldDrafter::JoinWalls() {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  std::vector<TopoDS_Edge> seams;
  TopTools_MapOfShape between;
  for (int k = 1; k <= owners.Extent(); ++k) {
    const TopoDS_Edge& edge = TopoDS::Edge(owners.FindKey(k));
    const TopTools_ListOfShape& faces = owners(k);
    // An edge where a closed face meets itself lists that face twice, and where three faces meet
    // no two can simply become one. Neither is a seam here.
    if (faces.Extent() == 2 && !faces.First().IsSame(faces.Last()) && _AllWalls.Contains(faces.First()) &&
        _AllWalls.Contains(faces.Last()) &&
        AreOneWall(edge, TopoDS::Face(faces.First()), TopoDS::Face(faces.Last()), _Way.Pull) &&
        !LosesHairlines(TopoDS::Face(faces.First()), TopoDS::Face(faces.Last()), owners) && between.Add(edge))
      seams.push_back(edge);
  }
  if (seams.empty()) return {};
  const JoinedPieces joined = JoinOnce(_Shape, between);
  // If the engine has joined nothing, no seams are answered, so nothing is divided again later.
  if (joined.Shape.IsSame(_Shape)) return {};
  Follow(joined.Shape, joined.Images, {});
  return seams;
}

JoinedPieces MouldDrafter::JoinOnce(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges) const {
  auto& known = _Memory->Joints;
  auto joint = std::ranges::find_if(known, [&](const auto& iOne) {
    // Two sets of equal size, one of which contains the other, are the same, whatever their order.
    return iOne.Solid.IsEqual(iShape) && iOne.Made.Edges.Extent() == iEdges.Extent() && iOne.Made.Edges.Contains(iEdges);
  });
  if (joint == known.end()) joint = known.insert(known.end(), {iShape, {iEdges, JoinAcross(iShape, iEdges)}});
  return joint->Made.Joined;
}

IsoclineCut MouldDrafter::CutOnceAlong(const std::vector<IsoclineCut::Line>& iLines) const {
  std::vector<double> reasons;
  // New edges are made in every run and can't be compared themselves, so points on them serve as
  // the key. CutOnce compares the shape as well.
  for (const IsoclineCut::Line& line : iLines)
    for (const gp_Pnt& point : PointsOn(line.Edge)) reasons.insert(reasons.end(), {point.X(), point.Y(), point.Z()});
  return CutOnce(reasons, [&] { return CutAlongLines(_Shape, iLines); });
}

// From corners of walls to those across a level face that is narrower than the walls' way.
static std::vector<IsoclineCut::Line> FindLinesAcross(const TopoDS_Face& iLand, const TopTools_MapOfShape& iWalls,
                                                      const TopTools_IndexedDataMapOfShapeListOfShape& iOwners, double iWay) {
  // A line across a right-angled corner is longer than the land is wide, by 1.41. For a way of 2
  // the limit is 3, and such a line over a land of width 2 is 2.83 long.
  constexpr double mitre = 1.5;
  TopTools_IndexedDataMapOfShapeListOfShape corners;
  TopExp::MapShapesAndAncestors(iLand, TopAbs_VERTEX, TopAbs_EDGE, corners);
  const auto isAtWall = [&](const TopoDS_Shape& iEdge) {
    const TopTools_ListOfShape& faces = iOwners.FindFromKey(iEdge);
    return iWalls.Contains(faces.First()) || iWalls.Contains(faces.Last());
  };
  std::vector<IsoclineCut::Line> lines;
  std::set<std::pair<int, int>> known;
  for (int corner = 1; corner <= corners.Extent(); ++corner) {
    const TopTools_ListOfShape& edges = corners(corner);
    if (!std::any_of(edges.begin(), edges.end(), isAtWall)) continue;
    const TopoDS_Vertex& from = TopoDS::Vertex(corners.FindKey(corner));
    int nearest = 0;
    // The limit is where the search begins, so a corner farther away is never taken.
    double least = mitre * iWay;
    for (int other = 1; other <= corners.Extent(); ++other)
      if (const double distance = BRep_Tool::Pnt(from).Distance(BRep_Tool::Pnt(TopoDS::Vertex(corners.FindKey(other))));
          other != corner && distance < least) {
        least = distance;
        nearest = other;
      }
    // A corner at a wall with nothing across it shows that the land is too wide there. Then the
    // whole land stays undivided, and lines found so far are dropped.
    if (nearest == 0) return {};
    // Corners that share an edge are at the narrow end of the land, where a border already runs.
    const bool isEnd =
        std::any_of(edges.begin(), edges.end(), [&](const TopoDS_Shape& iEdge) { return corners(nearest).Contains(iEdge); });
    // Two corners often find each other. Sorted, 3 with 7 and 7 with 3 are one pair and give one
    // line.
    if (!isEnd && known.insert(std::minmax(corner, nearest)).second)
      lines.push_back({BRepBuilderAPI_MakeEdge(from, TopoDS::Vertex(corners.FindKey(nearest))).Edge(), {}});
  }
  return lines;
}

void MouldDrafter::DivideLands() {
  constexpr double level = 1 - 1e-9;
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  std::vector<IsoclineCut::Line> lines;
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& land = TopoDS::Face(each.Current());
    if (_Kept.Contains(land) || BRepAdaptor_Surface(land, false).GetType() != GeomAbs_Plane || FindRise(land, _Way.Pull) < level)
      continue;
    // Without a wall beside it the foot stays at Far, the height comes out negative, and the land
    // is passed over.
    double foot = Far;
    VisitEdges(land, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : owners.FindFromKey(iEdge))
        if (_AllWalls.Contains(next)) foot = std::min(foot, FindFoot(TopoDS::Face(next)));
    });
    // The lowest foot gives the longest way. A land at 30 over a foot at 10 and a tangent of 0.05
    // make a way of 1, so lines may be up to 1.5 long.
    const double height = FindFoot(land) - foot;
    if (height <= 0) continue;
    const std::vector<IsoclineCut::Line> its = FindLinesAcross(land, _AllWalls, owners, height * _Way.Sine / _Way.Cosine);
    lines.insert(lines.end(), its.begin(), its.end());
  }
  if (lines.empty()) return;
  const IsoclineCut cut = CutOnceAlong(lines);
  Follow(cut.Shape, cut.Images, {});
  // The edges are taken from the cut and not from the lines that went in, as JoinLands looks for
  // them in the shape by identity.
  for (const IsoclineCut::Line& line : cut.Lines) _LandSeams.Add(line.Edge);
}

void MouldDrafter::JoinLands() {
  // Where a piece went with its wall the edge has been replaced and isn't found any more. What is
  // found lies between pieces that stayed.
  TopTools_MapOfShape left;
  for (TopExp_Explorer edge(_Shape, TopAbs_EDGE); edge.More(); edge.Next())
    if (_LandSeams.Contains(edge.Current())) left.Add(edge.Current());
  if (left.IsEmpty()) return;
  const JoinedPieces joined = JoinOnce(_Shape, left);
  Follow(joined.Shape, joined.Images, {});
}

static bool LiesWithin(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
  constexpr double near = 1e-5;
  const BRepAdaptor_Curve curve(iEdge);
  // The middle stands for the whole seam, as its ends lie on borders and may touch faces beside
  // it.
  const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
  Bnd_Box box;
  BRepBndLib::Add(iFace, box);
  // The box rules out most walls before the costly distance is asked for.
  if (box.IsOut(middle)) return false;
  const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(middle).Vertex(), iFace);
  return distance.IsDone() && distance.Value() < near;
}

void MouldDrafter::DivideStanding(const std::vector<TopoDS_Edge>& iSeams) {
  std::vector<IsoclineCut::Line> lines;
  for (const TopoDS_Edge& seam : iSeams)
    for (TopTools_MapOfShape::Iterator wall(_AllWalls); wall.More(); wall.Next())
      if (LiesWithin(seam, TopoDS::Face(wall.Value()))) {
        lines.push_back({seam, {}});
        // One line per seam is enough, even if its middle lies on several walls. Seams on no
        // standing wall get none.
        break;
      }
  if (lines.empty()) return;
  const IsoclineCut cut = CutOnceAlong(lines);
  // The walls have to be known by their new pieces, or later steps would look for faces that the
  // shape no longer has.
  _AllWalls = ImagesOf(_AllWalls, cut.Images);
  Take(cut);
}
