/*
 * Puts new surfaces under some faces of a shape and lets the faces around them adapt. Resurface
 * gathers these faces and some rings of neighbours into a patch, has MoveFaces work on it as an
 * open skin, and puts the outcome back with WithPatch once a series of checks has passed. The maps
 * it is given must be those of the same shape, since cells are looked up by identity. A failed
 * attempt has no shape; it names the faces to blame or says that the patch was too narrow, where
 * that can be told. MoveSomeFaces builds an offset on this, with a second, wider patch if the
 * first is too narrow.
 */
#include "offset/Resurfaced.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepCheck_Shell.hxx>
#include <BRepGProp.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Extrema_ExtPC.hxx>
#include <GProp_GProps.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <utility>

#include "engine/ZorShapeParts.h"
#include "judge/PlainBorders.h"
#include "offset/MovedSheet.h"

// Looking up ignores orientation, so an edge leads to the faces on both sides whichever of them it
// was taken from. A face can be listed twice for one edge, as at the seam of a cylinder.
FaceMaps::FaceMaps(const TopoDS_Shape& iShape) {
  TopExp::MapShapes(iShape, TopAbs_FACE, Faces);
  TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, OfEdge);
  TopExp::MapShapesAndAncestors(iShape, TopAbs_VERTEX, TopAbs_FACE, OfVertex);
}

// The quick test comes first, as the engine's check is far slower. A face that passes the latter
// may still have a border that runs the wrong way round, which shows in an area that is not above
// zero.
bool IsSoundFace(const TopoDS_Shape& iFace) {
  if (HasPlainBorders(TopoDS::Face(iFace))) return true;
  if (!BRepCheck_Analyzer(iFace).IsValid()) return false;
  GProp_GProps properties;
  BRepGProp::SurfaceProperties(iFace, properties);
  return properties.Mass() > 0;
}

// A face without an entry stands for itself, while one with an empty list has vanished and adds
// nothing.
TopTools_MapOfShape ImagesOf(const TopTools_MapOfShape& iFaces, const TopTools_DataMapOfShapeListOfShape& iImages) {
  TopTools_MapOfShape faces;
  for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next())
    if (const TopTools_ListOfShape* const images = iImages.Seek(face.Value())) {
      for (const TopoDS_Shape& image : *images)
        if (image.ShapeType() == TopAbs_FACE) faces.Add(image);  // else an edge that it has got on the way
    } else {
      faces.Add(face.Value());
    }
  return faces;
}

// Goes down through solids and shells by calling itself, and rebuilds each from an empty copy.
// Faces outside the patch are taken over as they are; those inside are collected and replaced in
// the very shell that held them.
TopoDS_Shape WithPatch(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iPatch, const TopoDS_Shape& iNew,
                       const TopTools_DataMapOfShapeListOfShape& iImages) {
  const BRep_Builder make;
  TopoDS_Shape renewed = iShape.EmptyCopied();
  TopTools_MapOfShape own;                                      // the patch may lie on several solids
  for (TopoDS_Iterator part(iShape); part.More(); part.Next())  // a shell may be reversed
    if (part.Value().ShapeType() != TopAbs_FACE)
      make.Add(renewed, WithPatch(part.Value(), iPatch, iNew, iImages));
    else if (iPatch.Contains(part.Value()))
      own.Add(part.Value());
    else
      make.Add(renewed, part.Value());
  // From here on the set holds the new faces instead of the old. They are picked out of the new
  // skin because the set ignores orientation, whereas the skin has them turned the right way. A
  // patch face that is no longer in the skin drops out here.
  own = ImagesOf(own, iImages);
  for (TopExp_Explorer face(iNew, TopAbs_FACE); face.More() && !own.IsEmpty(); face.Next())
    if (own.Contains(face.Current())) make.Add(renewed, face.Current());
  // The empty copy doesn't carry this flag over.
  renewed.Closed(iShape.Closed());
  return renewed;
}

namespace {

// With what lies around.
TopTools_MapOfShape FindPatch(const FaceMaps& iMaps, const std::vector<NewSurface>& iSurfaces, int iRings) {
  // Rings grow across vertices, so faces that touch in a mere corner belong to them too. From the
  // top of a cube one ring adds the four sides, and a second one the bottom. Faces already in the
  // patch are not added to the front again.
  TopTools_MapOfShape patch;
  std::vector<TopoDS_Shape> front;
  for (const NewSurface& each : iSurfaces)
    if (patch.Add(each.Face)) front.push_back(each.Face);
  for (int ring = 0; ring < iRings; ++ring)
    for (const TopoDS_Shape& face : std::exchange(front, {}))
      for (TopExp_Explorer vertex(face, TopAbs_VERTEX); vertex.More(); vertex.Next())
        for (const TopoDS_Shape& next : iMaps.OfVertex.FindFromKey(vertex.Current()))
          if (patch.Add(next)) front.push_back(next);
  return patch;
}

MovedFacesResult MovePatch(const FaceMaps& iMaps, const TopTools_MapOfShape& iPatch, const std::vector<NewSurface>& iSurfaces,
                           const std::vector<GuidedEdge>& iGuided, double iReach, bool iLeavesCorners) {
  const BRep_Builder make;
  TopoDS_Shell skin;
  make.MakeShell(skin);
  // Taken in the order of the shape, not of the patch: a hashed set may give another order on the
  // next run.
  for (int face = 1; face <= iMaps.Faces.Extent(); ++face)
    if (iPatch.Contains(iMaps.Faces(face))) make.Add(skin, iMaps.Faces(face));
  // No face gets a distance here. What moves is told by the surfaces, and a null one is returned
  // for a face of the patch that has none of its own in the list.
  FaceMoves moves{[](const TopoDS_Face&) { return 0; }};
  moves.Surface = [&](const TopoDS_Face& iFace) {
    const auto found = std::ranges::find_if(iSurfaces, [&](const NewSurface& iNew) { return iNew.Face.IsSame(iFace); });
    return found == iSurfaces.end() ? Handle(Geom_Surface)() : found->Surface;
  };
  moves.Guide = [&](const TopoDS_Edge& iEdge) {
    const auto found = std::ranges::find_if(iGuided, [&](const GuidedEdge& iOne) { return iOne.Edge.IsSame(iEdge); });
    return found == iGuided.end() ? EdgeGuide() : found->Guide;
  };
  moves.Reach = iReach;
  moves.LeavesCorners = iLeavesCorners;
  moves.Tolerance = 1e-4;
  // An exception of the engine becomes a result without shape or refused faces, so Resurface fails
  // without blaming anyone.
  try {
    return MoveFaces(skin, moves);
  } catch (const Standard_Failure&) {
    return {};
  }
}

// Whether the patch still fits into the solid.
bool StaysWithin(const FaceMaps& iMaps, const TopTools_MapOfShape& iPatch, const TopoDS_Shape& iMoved) {
  // The faces around the patch stay as they are and still use their old edges. Each edge that the
  // patch shares with them must therefore be in the moved skin as the same edge, or a gap would
  // open there.
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(iMoved, TopAbs_EDGE, cells);
  for (TopTools_MapOfShape::Iterator face(iPatch); face.More(); face.Next())
    for (TopExp_Explorer edge(face.Value(), TopAbs_EDGE); edge.More(); edge.Next())
      for (const TopoDS_Shape& next : iMaps.OfEdge.FindFromKey(edge.Current()))
        if (!iPatch.Contains(next) && !cells.Contains(edge.Current())) return false;
  return true;
}

// Whether a border runs back along itself. Of faces that have got the same surface, what lay between them has no corner of its
// own where others end them: it may slide past the next one.
bool RunsBack(const TopoDS_Face& iFace) {
  // The first is what the cosine may lack to 1, which comes to an angle of about 0.01 radians, or
  // just over half a degree.
  constexpr double sameWay = 5e-5, least = 1e-5, longer = 10;  // a cosine; how far apart both may be; than that
  // An edge as seen from one corner: it runs from the parameter Start at that corner to End at its
  // other end, and Way is the unit vector in which it leaves.
  struct Ray {
    BRepAdaptor_Curve Curve;
    double Start, End, Width;
    gp_Vec Way;
  };
  TopTools_IndexedDataMapOfShapeListOfShape around;
  TopExp::MapShapesAndUniqueAncestors(iFace, TopAbs_VERTEX, TopAbs_EDGE, around);
  for (int corner = 1; corner <= around.Extent(); ++corner) {
    std::vector<Ray> rays;
    for (const TopoDS_Shape& each : around(corner)) {
      const TopoDS_Edge& edge = TopoDS::Edge(each);
      if (BRep_Tool::Degenerated(edge) || edge.Closed()) continue;
      Ray ray{BRepAdaptor_Curve(edge), 0, 0, BRep_Tool::Tolerance(edge), {}};
      ray.Start = BRep_Tool::Parameter(TopoDS::Vertex(around.FindKey(corner)), edge);
      const double first = ray.Curve.FirstParameter(), last = ray.Curve.LastParameter();
      // The end farther from the corner is the other one. On an edge from 0 to 5 whose corner is
      // at 5, End becomes 0, and the derivative is turned round below so that it leads away from
      // the corner.
      ray.End = ray.Start - first < last - ray.Start ? last : first;
      gp_Pnt start;
      ray.Curve.D1(ray.Start, start, ray.Way);
      // Without a derivative there is no direction to compare.
      if (ray.Way.Magnitude() < 1e-12) continue;
      ray.Way *= (ray.End > ray.Start ? 1 : -1) / ray.Way.Magnitude();
      rays.push_back(ray);
    }
    // A border runs back where just two edges leave a corner the same way. Opposite ways, as on a
    // straight line, give a product near -1.
    if (rays.size() != 2 || rays[0].Way * rays[1].Way < 1 - sameWay) continue;
    const auto runsAlong = [&](const Ray& iShort, const Ray& iLong) {
      const double gap = std::max({least, iShort.Width, iLong.Width});
      // Edges that merely start out alike are told apart halfway along. If that point is less than
      // ten gaps from the corner, being near the other edge proves nothing: with the least gap of
      // 0.00001 it must be 0.0001 away.
      const gp_Pnt middle = iShort.Curve.Value((iShort.Start + iShort.End) / 2);
      if (middle.Distance(iShort.Curve.Value(iShort.Start)) < longer * gap) return false;
      // The middle of the longer edge may have no foot on the shorter one, so the caller tries it
      // both ways round.
      const Extrema_ExtPC feet(middle, iLong.Curve);
      for (int k = 1; feet.IsDone() && k <= feet.NbExt(); ++k)
        if (feet.SquareDistance(k) < gap * gap) return true;
      return false;
    };
    if (runsAlong(rays[0], rays[1]) || runsAlong(rays[1], rays[0])) return true;
  }
  return false;
}

bool IsTangled(const TopoDS_Shape& iFace) { return !IsSoundFace(iFace) || RunsBack(TopoDS::Face(iFace)); }

// Whether the old face was no better, as a sliver that was left between others before. Nobody is to blame for that.
bool HasBeenTangled(const TopoDS_Shape& iNew, const TopTools_MapOfShape& iPatch,
                    const TopTools_DataMapOfShapeListOfShape& iImages) {
  // The old face must have had a fault at least as bad. If the new one is sound and just runs back
  // along itself, any tangle in the old one excuses it; if it is unsound, the old one must have
  // been so too.
  for (TopTools_MapOfShape::Iterator face(iPatch); face.More(); face.Next())
    if (const TopTools_ListOfShape* const images = iImages.Seek(face.Value()); images && images->Contains(iNew))
      return IsSoundFace(iNew) ? IsTangled(face.Value()) : !IsSoundFace(face.Value());
  return false;
}

// Whether a new face comes from an old one, or lies beside what does.
bool IsAtImage(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew, const TopTools_DataMapOfShapeListOfShape& iImages) {
  // The edges of the old face count as well as the face itself. So a face with a new surface is
  // also found when the fault lies in a neighbour that has an image of one of its edges.
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(iNew, cells);
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE})
    for (TopExp_Explorer cell(iOld, kind); cell.More(); cell.Next())
      if (const TopTools_ListOfShape* const images = iImages.Seek(cell.Current()))
        for (const TopoDS_Shape& image : *images)
          if (cells.Contains(image)) return true;
  return false;
}

// Whether a face that has gone is wider than others can have come to cover.
bool IsLost(const TopoDS_Shape& iFace, double iReach) {
  // Neighbours can cover a strip along the border about as wide as the reach. With a reach of 4, a
  // square counts as lost when its side is longer than 16, as its area then exceeds 4 times its
  // border.
  GProp_GProps border, area;
  BRepGProp::LinearProperties(iFace, border);
  BRepGProp::SurfaceProperties(iFace, area);
  return area.Mass() > iReach * border.Mass();
}

// How far edges may lie beside their faces.
double WidestGapOf(const TopoDS_Shape& iFaces) {
  double widest = 0;
  for (TopExp_Explorer edge(iFaces, TopAbs_EDGE); edge.More(); edge.Next())
    if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current())))
      widest = std::max(widest, BRep_Tool::Tolerance(TopoDS::Edge(edge.Current())));
  return widest;
}

// Faces round new edges along which all run the same way: their surfaces have passed each other there.
std::vector<TopoDS_Shape> FindTwistedFaces(const TopoDS_Shape& iSkin, const FaceMaps& iOld) {
  // Two faces that join properly use their edge in opposite ways, so the balance is 0. If both use
  // it the same way it is 2 or -2, as large as the number of uses. An edge with one use is an open
  // border and doesn't count, and edges of the old shape are left out.
  struct Uses {
    std::vector<TopoDS_Shape> Faces = {};
    int Balance = 0;  // of ways
  };
  NCollection_DataMap<TopoDS_Shape, Uses, TopTools_ShapeMapHasher> around;
  for (TopExp_Explorer face(iSkin, TopAbs_FACE); face.More(); face.Next())
    for (const TopoDS_Edge& edge : EdgesIn(face.Current())) {
      if (BRep_Tool::Degenerated(edge) || iOld.OfEdge.Contains(edge)) continue;
      if (!around.IsBound(edge)) around.Bind(edge, {});
      Uses& uses = around.ChangeFind(edge);
      uses.Faces.push_back(face.Current());
      uses.Balance += SignOf(edge);
    }
  std::vector<TopoDS_Shape> twisted;
  for (const Uses& uses : around)
    if (uses.Faces.size() > 1 && std::abs(uses.Balance) == std::ssize(uses.Faces))
      twisted.insert(twisted.end(), uses.Faces.begin(), uses.Faces.end());
  return twisted;
}

}  // namespace

Resurfaced Resurface(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iSurfaces, double iReach,
                     int iRings, const std::vector<GuidedEdge>& iGuided, bool iLeavesCorners) {
  Resurfaced result;
  // The patch is stored in the result that is returned at the very end. Failures return a fresh
  // one, so they carry no patch.
  const TopTools_MapOfShape& patch = result.Patch = FindPatch(iMaps, iSurfaces, iRings);
  const MovedFacesResult moved = MovePatch(iMaps, patch, iSurfaces, iGuided, iReach, iLeavesCorners);
  // Blame falls on faces with a new surface, not on neighbours that had to follow. It may find
  // none, and the attempt has failed all the same.
  const auto blame = [&](const auto& iIsToBlame) {
    Resurfaced failed;
    for (const NewSurface& each : iSurfaces)
      if (iIsToBlame(each.Face)) failed.Blamed.Add(each.Face);
    return failed;
  };
  if (moved.Shape.IsNull())
    return blame([&](const TopoDS_Shape& iFace) {
      return std::ranges::any_of(moved.Refused, [&](const TopoDS_Face& iOther) { return iOther.IsSame(iFace); });
    });
  // This failure is told apart from the others because more rings may help.
  if (!StaysWithin(iMaps, patch, moved.Shape)) {
    Resurfaced narrow;
    narrow.IsTooNarrow = true;
    return narrow;
  }
  // A small face may vanish under its neighbours. When a wide one has gone without an entry,
  // something else went wrong, and no single face can be named for it.
  for (TopTools_MapOfShape::Iterator face(patch); face.More(); face.Next())
    if (!moved.Images.IsBound(face.Value()) && IsLost(face.Value(), iReach)) return {};
  const BRep_Builder make;
  TopoDS_Shell changed;
  make.MakeShell(changed);
  for (TopExp_Explorer face(moved.Shape, TopAbs_FACE); face.More(); face.Next()) {
    // Faces that came through as they were need no check and are not among the changed ones.
    if (patch.Contains(face.Current())) continue;
    if (IsTangled(face.Current()) && !HasBeenTangled(face.Current(), patch, moved.Images))
      return blame([&](const TopoDS_Shape& iFace) { return IsAtImage(iFace, face.Current(), moved.Images); });
    make.Add(changed, face.Current());
  }
  // Each face may be sound by itself and still lie the wrong way round to the next, so this looks
  // at the skin as a whole.
  if (const std::vector<TopoDS_Shape> twisted = FindTwistedFaces(moved.Shape, iMaps); !twisted.empty())
    return blame([&](const TopoDS_Shape& iFace) {
      return std::ranges::any_of(twisted, [&](const TopoDS_Shape& iNew) { return IsAtImage(iFace, iNew, moved.Images); });
    });
  // A free-form corner may end before the new place of a wall.
  constexpr double mostOfReach = 0.4, mostOfFormer = 1.01;
  // A gap above 0.4 of the reach passes if the patch had nearly the same before. With a reach of
  // 1, a gap of 0.5 is accepted where the old edges had 0.5, and refused where they had 0.4.
  if (const double gap = WidestGapOf(changed); gap > mostOfReach * iReach) {
    double former = 0;
    for (TopTools_MapOfShape::Iterator face(patch); face.More(); face.Next())
      former = std::max(former, WidestGapOf(face.Value()));
    if (gap > mostOfFormer * former) return {};
  }
  result.Changed = changed;

  result.Shape = WithPatch(iShape, patch, moved.Shape, moved.Images);
  for (TopExp_Explorer shell(result.Shape, TopAbs_SHELL); shell.More(); shell.Next())  // it may have come apart
    if (BRepCheck_Shell(TopoDS::Shell(shell.Current())).Status().First() == BRepCheck_NotConnected) return {};
  result.Images = moved.Images;
  // Faces, edges and vertices of the patch that have no entry are gone. They get an empty list,
  // since a missing entry would be read as unchanged.
  for (TopTools_MapOfShape::Iterator face(patch); face.More(); face.Next()) {
    TopTools_IndexedMapOfShape gone;
    TopExp::MapShapes(face.Value(), gone);
    for (int k = 1; k <= gone.Extent(); ++k)
      if (gone(k).ShapeType() != TopAbs_WIRE && !result.Images.IsBound(gone(k))) result.Images.Bind(gone(k), {});
  }
  return result;
}

// On the elementary surface that a spline stands for.
static MovedSheet ReadSheet(const TopoDS_Face& iFace, double iWay) {
  // Side tells whether the face looks along the normal of its surface or against it. A recognised
  // surface may have its normal the other way, so point and normal are taken before it replaces
  // the first one, and Side is turned if the two disagree at that point. If nothing is recognised,
  // the face keeps its own surface.
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace), known = RecogniseSurface(surface, box);
  MovedSheet sheet;
  sheet.Side = iFace.Orientation() == TopAbs_REVERSED ? -1 : 1;
  sheet.Move = iWay;
  sheet.Middle = box.At(0.5, 0.5);
  sheet.Set(surface);
  if (known.IsNull()) return sheet;
  const gp_XYZ point = sheet.Value(sheet.Middle), normal = sheet.Normal(sheet.Middle);
  sheet.Set(known);
  if (sheet.FindFoot(point, sheet.Middle).Normal * normal < 0) sheet.Side = -sheet.Side;
  return sheet;
}

MovedFacesResult MoveSomeFaces(const TopoDS_Shape& iSolid, const FaceMoves& iMoves) {
  const FaceMaps maps(iSolid);
  std::vector<NewSurface> surfaces;
  double longest = 0;
  for (int k = 1; k <= maps.Faces.Extent(); ++k) {
    const TopoDS_Face& face = TopoDS::Face(maps.Faces(k));
    const double way = iMoves.Offset(face);
    if (way == 0) continue;
    longest = std::max(longest, std::abs(way));
    const MovedSheet sheet = ReadSheet(face, way);
    surfaces.push_back({face, sheet.Moved().Surface});
    // One face that is not on an elementary surface, or whose moved surface doesn't exist, ends
    // the whole attempt, as a solid with some faces left behind would be wrong.
    if (!sheet.IsElementary() || surfaces.back().Surface.IsNull()) return {};
  }
  constexpr double mitre = 4;       // neighbours that slant are reached farther away
  constexpr int near = 2, far = 6;  // rings of faces that may change
  // A longest way of 0.5 gives a reach of 2. The small patch is tried first, and the large one
  // just when the edge of the small one didn't hold; after any other failure there is no second
  // try.
  Resurfaced moved = Resurface(iSolid, maps, surfaces, mitre * longest, near);
  if (moved.IsTooNarrow) moved = Resurface(iSolid, maps, surfaces, mitre * longest, far);
  MovedFacesResult result;
  result.Shape = moved.Shape;
  result.Images = moved.Images;
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(iSolid, cells);
  // What still has no entry stands for itself. The empty lists from Resurface are entries too, so
  // cells that are gone stay gone. This also happens after a failure, so callers must look at the
  // shape and not at the images.
  for (int k = 1; k <= cells.Extent(); ++k)
    if (!result.Images.IsBound(cells(k))) result.Images.Bound(cells(k), {})->Append(cells(k));
  return result;
}
