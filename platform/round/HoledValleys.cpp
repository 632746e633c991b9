/*
 * Finds sharp valleys beside flat walls with holes and gives them strips by way of a solid on
 * which these holes are plugged. The constructor picks the valleys and makes a lid, a plug and a
 * prism in front for each hole that lies near enough and passes the tests. Fill fuses the plugs
 * with the solid, merges the lids into the walls and lists the valleys that gain room by it. Add
 * takes that filled solid and its rounded counterpart, and brings the difference back to the solid
 * of the view. Both work on the lists that the constructor has left, so they belong to the same
 * object.
 */
#include "round/HoledValleys.h"

#include <BOPTools_AlgoTools3D.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GCPnts_QuasiUniformAbscissa.hxx>
#include <GProp_GProps.hxx>
#include <IntTools_Context.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <cmath>

#include "cut/SewnFaces.h"
#include "cut/ShapeSplitting.h"
#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "round/ReachOfCells.h"
#include "round/SkinExchange.h"
#include "round/Stretches.h"

// An edge shorter than this is passed over, and a valley counts only if filling gives the ball at
// least this much more length. With a radius of 2 both limits are 2.
static constexpr double leastLength = 1;  // in radii: worth another run

std::vector<TopoDS_Edge> FindEdgesBesideHoles(const TopoDS_Shape& iSolid, std::vector<TopoDS_Edge> iEdges) {
  if (iEdges.empty()) return {};
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, faces);
  // Each further child of a face is taken as the outline of a hole. The count comes first, as it
  // costs less than an adaptor for the surface.
  const auto hasHoles = [](const TopoDS_Shape& iFace) {
    return iFace.NbChildren() > 1 && BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() == GeomAbs_Plane;
  };
  std::erase_if(iEdges, [&](const TopoDS_Edge& iEdge) {
    // An edge that isn't in the solid has no entry here and is dropped.
    const TopTools_ListOfShape* const beside = faces.Seek(iEdge);
    return !beside || std::none_of(beside->begin(), beside->end(), hasHoles);
  });
  return iEdges;
}

HoledValleys::HoledValleys(const RoundingView& iView) : _View(iView), _Solid(iView.Solid) {
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) {
    const double radius = _View.RadiusOf(edge);
    if (radius <= 0 || !_Solid.IsSharp(edge) || _Solid.Net().KindOf(edge) >= 0 || _Solid.LengthOf(edge) < leastLength * radius)
      continue;
    const std::vector<TopoDS_Shape> origins = _View.Progress.OriginsOf(_Solid.Net().GetEdge(edge));
    // The task's list is compared with the origins of the edge, not with the edge itself, which an
    // earlier step may have replaced.
    const auto isWanted = [&](const TopoDS_Edge& iWanted) {
      return std::ranges::any_of(origins, [&](const TopoDS_Shape& iOrigin) { return iOrigin.IsSame(iWanted); });
    };
    if (std::ranges::none_of(_View.Task.PastHoles, isWanted)) continue;
    bool hasHoles = false;
    // AddHoles stands before the "||" so that it runs for both walls. The other way round, a hole
    // found in the first wall would keep those of the second from getting their plugs.
    for (const int border : _Solid.Net().BordersOf(edge))
      hasHoles = AddHoles(edge, _Solid.Net().GetBorder(border).Face) || hasHoles;
    if (hasHoles) _Valleys.push_back(edge);
  }
}

// Those of the face that lie as near to the edge as its strip reaches.
bool HoledValleys::AddHoles(int iEdge, int iFace) {
  constexpr double mostReach = 4;  // in radii
  const FaceNet& net = _Solid.Net();
  if (net.GetFace(iFace).Surface->GetType() != GeomAbs_Plane) return false;
  const double radius = _View.RadiusOf(iEdge), angle = std::abs(net.AngleAt(_Solid.BorderOn(iEdge, iFace), 0.5));
  // The ball touches the wall at radius * tan(angle / 2) from the edge: with 90 degrees and a
  // radius of 2 that is 2. The tangent grows without bound towards 180 degrees, so from about 152
  // degrees on the limit of 4 radii holds instead.
  const double reach = radius * std::min(mostReach, std::tan(angle / 2));
  const TopoDS_Face& face = net.GetFace(iFace).Face;
  const TopoDS_Wire outer = OuterWireOf(face);
  bool isAny = false;
  for (TopoDS_Iterator wire(face); wire.More(); wire.Next()) {
    if (wire.Value().IsSame(outer) || wire.Value().ShapeType() != TopAbs_WIRE) continue;
    if (const BRepExtrema_DistShapeShape gap(wire.Value(), net.GetEdge(iEdge)); !gap.IsDone() || gap.Value() > reach) continue;
    // A hole may lie near two valleys. It is tested once, with the radius of the edge that comes
    // first, and _Rims keeps the answer, so that the second valley counts it too without a second
    // plug.
    if (_Seen.Add(wire.Value()) && AddHole(TopoDS::Wire(wire.Value()), iFace, radius)) _Rims.Add(wire.Value());
    isAny = isAny || _Rims.Contains(wire.Value());
  }
  return isAny;
}

// What of the wall's plane a groove leaves within its outline, as that of a letter may.
std::vector<TopoDS_Face> HoledValleys::FindIslands(const TopoDS_Face& iLid, int iFace) const {
  constexpr double away = 1e-5;
  const FaceNet& net = _Solid.Net();
  const gp_Pln plane = net.GetFace(iFace).Surface->Plane();
  const Handle(IntTools_Context) context = new IntTools_Context;
  Bnd_Box place;
  BRepBndLib::Add(iLid, place);
  std::vector<TopoDS_Face> islands;
  for (int face = 0; face < net.GetFaceCount(); ++face) {
    // The boxes are compared first, since to classify points on the lid takes longer.
    if (face == iFace || net.GetFace(face).Surface->GetType() != GeomAbs_Plane || net.GetBox(face).IsOut(place)) continue;
    const auto isWithin = [&](const TopoDS_Shape& iVertex) {
      const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(iVertex));
      return plane.Distance(point) < away && context->IsPointInFace(point, iLid, away);
    };
    // One vertex off the plane or outside the lid is enough to rule a face out, so a groove's
    // sloping side or a deeper floor is no island.
    if (std::ranges::all_of(PartsOfKind(net.GetFace(face).Face, TopAbs_VERTEX), isWithin))
      islands.push_back(net.GetFace(face).Face);
  }
  return islands;
}

// Whether a disc of the radius has no room in it. One that has may be moved until it touches the rim somewhere.
static bool IsTooNarrowFor(const TopoDS_Face& iLid, const gp_Dir& iNormal, double iRadius) {
  constexpr double step = 0.125, wider = 1.01, rough = 0.995;  // in radii
  GProp_GProps size;
  BRepGProp::SurfaceProperties(iLid, size);
  // A disc can't fit into an area no larger than its own: with a radius of 2, anything up to about
  // 12.57 needs no further test.
  if (size.Mass() <= M_PI * iRadius * iRadius) return true;
  std::vector<gp_XYZ> rim, centres;
  for (TopExp_Explorer edge(iLid, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    const double side = edge.Current().Orientation() == TopAbs_REVERSED ? -1 : 1;
    // The points lie about an eighth of a radius apart, and there are at least two: an edge of
    // length 10 with a radius of 2 gets 2 + 40.
    const GCPnts_QuasiUniformAbscissa places(curve, 2 + int(GCPnts_AbscissaPoint::Length(curve) / (step * iRadius)));
    for (int i = 1; places.IsDone() && i <= places.NbPoints(); ++i) {
      gp_Pnt point;
      gp_Vec way;
      curve.D1(places.Parameter(i), point, way);
      rim.push_back(point.XYZ());
      // The centre is set off square to the rim, towards the inside of the lid; for a reversed
      // edge the side changes. Where the derivative is zero there is no direction to go by, so the
      // point counts for the rim alone.
      if (way.Magnitude() > gp::Resolution())
        centres.push_back(point.XYZ() + (gp_Vec(iNormal) ^ way).XYZ() * (side * wider * iRadius / way.Magnitude()));
    }
  }
  // A centre has room if no rim point is nearer than about 1.005 radii. Its own point is 1.01
  // radii away and so doesn't rule it out: with a radius of 2 that is 2.02 against a limit of
  // 2.0099.
  return std::ranges::none_of(centres, [&](const gp_XYZ& iCentre) {
    return std::ranges::all_of(rim, [&](const gp_XYZ& iPoint) { return (iPoint - iCentre).Modulus() > rough * wider * iRadius; });
  });
}

// False where something stands there, or the ball would drop into it.
bool HoledValleys::AddHole(const TopoDS_Wire& iRim, int iFace, double iRadius) {
  constexpr double depth = 0.25, height = 3;  // in radii
  const FaceNet& net = _Solid.Net();
  const gp_Pln plane = net.GetFace(iFace).Surface->Plane();
  BRepBuilderAPI_MakeFace lid(plane, iRim);
  if (!lid.IsDone()) return false;
  const std::vector<TopoDS_Face> islands = FindIslands(lid.Face(), iFace);
  for (const TopoDS_Face& island : islands) {
    // The face made here turns the outline the right way round for the plane, so its reverse
    // bounds an opening in the lid. An island with holes of its own makes the whole hole unfit.
    BRepBuilderAPI_MakeFace alone(plane, OuterWireOf(island));
    if (!alone.IsDone() || island.NbChildren() > 1) return false;
    lid.Add(TopoDS::Wire(OuterWireOf(alone.Face()).Reversed()));
  }
  gp_Pnt inside;
  gp_Pnt2d params;
  const Handle(IntTools_Context) context = new IntTools_Context;
  if (!IsTooNarrowFor(lid.Face(), plane.Axis().Direction(), iRadius) ||
      BOPTools_AlgoTools3D::PointInFace(lid.Face(), inside, params, context) != 0)
    return false;
  const gp_Vec normal = net.Evaluate(iFace, net.FindFoot(iFace, gp_Vec(inside.XYZ()))).Normal;  // out of the matter
  // Made once and kept for the holes that follow.
  if (!_Matter) _Matter = std::make_unique<BRepClass3d_SolidClassifier>(_View.Progress.Shape);
  // The probe lies a thousandth of a radius behind the lid, 0.002 for a radius of 2. Matter there
  // means that the rim is the foot of something that stands on the wall, and not a hole.
  _Matter->Perform(inside.Translated(normal * (-1e-3 * iRadius)), 1e-7);
  if (_Matter->State() != TopAbs_OUT) return false;
  _Lids.push_back(lid.Face());
  // The islands go with the lids, as they too must merge with the wall once the groove round them
  // is filled.
  _Lids.insert(_Lids.end(), islands.begin(), islands.end());
  // With a radius of 2 the plug goes 0.5 into the hole, and the prism in front stands 6 high.
  _Plugs.Append(BRepPrimAPI_MakePrism(lid.Face(), normal * (-depth * iRadius)).Shape());
  _Mouths.Append(BRepPrimAPI_MakePrism(lid.Face(), normal * (height * iRadius)).Shape());
  return true;
}

namespace {

// A boolean operation that doesn't look for common points of free faces with what lies apart from them.
template <class Operation>
class Combination {
 public:
  Combination(const TopoDS_Shape& iBody, const TopTools_ListOfShape& iTools, double iReach)
      : _Reach(iReach),
        _Meetings([this](const TopoDS_Shape& iCell, const TopoDS_Shape& iFace) {
          // The surface types after the torus are the free ones, such as Bezier and B-spline. For
          // planes up to tori the reach isn't asked, so their meetings are still looked for.
          return BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() > GeomAbs_Torus && _Reach.AreApart(iCell, iFace);
        }),
        _Operation(_Meetings) {
    TopTools_ListOfShape bodies, all;
    bodies.Append(iBody);
    all.Append(iBody);
    for (const TopoDS_Shape& tool : iTools) all.Append(tool);
    _Meetings.SetArguments(all);
    // The arguments stay as they are: the solid of the view is used again after this.
    _Meetings.SetNonDestructive(true);
    _Meetings.Perform(EngineProgress());
    _Operation.SetArguments(bodies);
    _Operation.SetTools(iTools);
    _Operation.SetNonDestructive(true);
    if (!_Meetings.HasErrors()) _Operation.Build(EngineProgress());
  }
  bool IsDone() const { return !_Meetings.HasErrors() && !_Operation.HasErrors(); }
  Operation& Get() { return _Operation; }

 private:
  // The order of these three matters: the filter in _Meetings reads _Reach, and _Operation is
  // built on _Meetings. The filter also holds a pointer to this object, which therefore can't be
  // moved.
  ReachOfCells _Reach;
  MeetingFinder _Meetings;
  Operation _Operation;
};

}  // namespace

// Length on which the ball fits.
static double FindRoom(const SharpSolid& iSolid, int iEdge, double iRadius) {
  // Stretches are shares of the edge: 0 to 0.3 and 0.6 to 1 on a length of 20 give 14. An edge
  // that wasn't found or isn't sharp has no room, and its length isn't asked.
  double share = 0;
  if (iEdge >= 0 && iSolid.IsSharp(iEdge))
    for (const Stretch& stretch : FindStretches(iSolid, iEdge, iRadius, {false, false})) share += stretch.To - stretch.From;
  return share > 0 ? share * iSolid.LengthOf(iEdge) : 0;
}

// The solid with faces that go on over the holes within these rims.
template <class IsRim>
static TopoDS_Shape CloseHoles(const TopoDS_Shape& iSolid, const IsRim& iIsRim, TopTools_DataMapOfShapeShape iExchanged = {}) {
  for (const TopoDS_Face& face : FacesIn(iSolid)) {
    // Taken as forward, so that the wires keep the orientation they have on the face itself and
    // fit the empty copy.
    const TopoDS_Shape holed = face.Oriented(TopAbs_FORWARD);
    if (iExchanged.IsBound(holed)) continue;
    TopoDS_Shape whole = holed.EmptyCopied();
    bool hasRims = false;
    for (TopoDS_Iterator wire(holed); wire.More(); wire.Next()) {
      const bool isRim = iIsRim(wire.Value());
      hasRims = hasRims || isRim;
      if (!isRim) BRep_Builder().Add(whole, wire.Value());
    }
    // Faces that lose no wire aren't exchanged.
    if (hasRims) iExchanged.Bind(holed, whole);
  }
  return ExchangeFaces(iSolid, iExchanged);
}

// What fills a hole becomes one face with the wall round it: the end of a strip may cross the rim.
static TopoDS_Shape JoinLids(const TopoDS_Shape& iFilled, const std::vector<TopoDS_Shape>& iLids) {
  TopTools_MapOfShape rims;  // edges
  TopTools_DataMapOfShapeShape gone;
  for (const TopoDS_Shape& lid : iLids) {
    gone.Bind(lid, TopoDS_Shape());
    for (const TopoDS_Edge& edge : EdgesIn(lid)) rims.Add(edge);
  }
  // Edges are compared, as the fused solid may have new wires. A wire is a rim only if all of its
  // edges belong to lids; an outline that shares just some of them stays.
  const auto isRim = [&](const TopoDS_Shape& iWire) {
    return std::ranges::all_of(EdgesIn(iWire), [&](const TopoDS_Edge& iEdge) { return rims.Contains(iEdge); });
  };
  return CloseHoles(iFilled, isRim, gone);
}

// Whether balls have more room where the walls have no holes: to fill these takes much longer.
bool HoledValleys::IsAnyHeldUp() const {
  SharpSolid solid;
  const auto isRim = [&](const TopoDS_Shape& iWire) { return _Rims.Contains(iWire); };
  // Only the walls change here, without a boolean operation. The sides of the holes remain, so
  // this solid serves to measure room and nothing else.
  solid.Read(CloseHoles(_View.Progress.Shape, isRim), 1e-3 * _View.Task.SmallestRadius());
  return std::ranges::any_of(_Valleys, [&](int iValley) {
    const double radius = _View.RadiusOf(iValley);
    const int edge = solid.Net().FindEdge(_Solid.Net().GetEdge(iValley));
    // With a radius of 2, a room of 14 that becomes 17 is a gain of 3 and enough.
    return FindRoom(solid, edge, radius) - FindRoom(_Solid, iValley, radius) >= leastLength * radius;
  });
}

// The result is empty where no valley gains room, the fusion fails or it doesn't give exactly one
// solid.
HoledValleys::FilledSolid HoledValleys::Fill() const {
  if (!IsAnyHeldUp()) return {};
  Combination<BRepAlgoAPI_Fuse> plugged(_View.Progress.Shape, _Plugs, FindReach());
  if (!plugged.IsDone()) return {};
  BRepAlgoAPI_Fuse& fuse = plugged.Get();
  const std::vector<TopoDS_Shape> solids = PartsOfKind(fuse.Shape(), TopAbs_SOLID);
  if (solids.size() != 1) return {};
  std::vector<TopoDS_Shape> lids;
  for (const TopoDS_Shape& lid : _Lids) {
    // No images has two meanings: the lid is gone, or it is unchanged and then stands for itself.
    // The same goes for the edges below.
    const TopTools_ListOfShape& images = fuse.Modified(lid);
    lids.insert(lids.end(), images.begin(), images.end());
    if (images.IsEmpty() && !fuse.IsDeleted(lid)) lids.push_back(lid);
  }
  FilledSolid filled{JoinLids(solids[0], lids), {}};
  SharpSolid solid;
  solid.Read(filled.Shape, 1e-3 * _View.Task.SmallestRadius());
  for (const int valley : _Valleys) {
    const TopoDS_Edge& edge = _Solid.Net().GetEdge(valley);
    const double radius = _View.RadiusOf(valley);
    TopTools_ListOfShape images = fuse.Modified(edge);
    if (images.IsEmpty() && !fuse.IsDeleted(edge)) images.Append(edge);
    // The fusion may split the edge, so the room of its pieces is summed: -14 + 9 + 8 is a gain of
    // 3. If that is enough, all pieces are listed, also one that has no room.
    double gain = -FindRoom(_Solid, valley, radius);
    for (const TopoDS_Shape& image : images) gain += FindRoom(solid, solid.Net().FindEdge(image), radius);
    if (gain < leastLength * radius) continue;
    for (const TopoDS_Shape& image : images) filled.Valleys.push_back({TopoDS::Edge(image), radius});
  }
  return filled;
}

std::vector<TopoDS_Shape> HoledValleys::GetOrigins() const {
  std::vector<TopoDS_Shape> origins;
  for (const int valley : _Valleys)
    for (const TopoDS_Shape& origin : _View.Progress.OriginsOf(_Solid.Net().GetEdge(valley))) origins.push_back(origin);
  return origins;
}

// With its faces in this order: which of two strips comes first may depend on it.
static TopoDS_Shape OrderFaces(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iOrder) {
  // One shell is built below, so a solid with several, as one with a cavity, is left in its own
  // order.
  if (PartsOfKind(iSolid, TopAbs_SHELL).size() != 1) return iSolid;
  TopTools_IndexedMapOfShape faces;  // as they look there
  for (const TopoDS_Face& face : FacesIn(iSolid)) faces.Add(face);
  TopoDS_Shell shell;
  TopoDS_Solid solid;
  BRep_Builder builder;
  builder.MakeShell(shell);
  TopTools_MapOfShape added;
  const auto add = [&](const TopoDS_Shape& iFace) {
    // The order may name edges, faces that are gone and the same face twice; these are skipped.
    // The face is taken from the map, since it has the orientation of the solid there.
    if (const int place = faces.FindIndex(iFace); place > 0 && added.Add(iFace)) builder.Add(shell, faces(place));
  };
  std::ranges::for_each(iOrder, add);
  // Faces that the order doesn't name, such as new strips, follow at the end, so none is lost.
  for (int place = 1; place <= faces.Extent(); ++place) add(faces(place));
  shell.Closed(true);
  builder.MakeSolid(solid);
  builder.Add(solid, shell);
  return solid;
}

HoledValleys::AddedMatter HoledValleys::Add(const TopoDS_Shape& iFilled, const TopoDS_Shape& iRounded) const {
  TopTools_ListOfShape filled, pieces;
  filled.Append(iFilled);
  Combination<BRepAlgoAPI_Cut> more(iRounded, filled, FindReach());
  if (!more.IsDone()) return {};
  // Cuts off what the rounding put in front of the holes, so that these stay open when the rest is
  // joined to the solid.
  Combination<BRepAlgoAPI_Cut> open(more.Get().Shape(), _Mouths, FindReach());
  if (!open.IsDone()) return {};
  for (const TopoDS_Shape& piece : PartsOfKind(open.Get().Shape(), TopAbs_SOLID)) pieces.Append(piece);
  if (pieces.IsEmpty()) return {};
  Combination<BRepAlgoAPI_Fuse> joined(_View.Progress.Shape, pieces, FindReach());
  if (!joined.IsDone()) return {};
  BRepAlgoAPI_Fuse& whole = joined.Get();
  const std::vector<TopoDS_Shape> solids = PartsOfKind(whole.Shape(), TopAbs_SOLID);
  if (solids.size() != 1) return {};
  AddedMatter added;
  TopTools_MapOfShape old;
  std::vector<TopoDS_Shape> order;
  const auto follow = [&](const TopoDS_Shape& iCell) {
    const TopTools_ListOfShape images = whole.Modified(iCell);
    // An unchanged cell gets no entry, while a deleted one gets an empty list: that tells the two
    // apart.
    if (!images.IsEmpty() || whole.IsDeleted(iCell)) added.Result.Images.Bind(iCell, images);
    for (const TopoDS_Shape& image : images) old.Add(image);
    order.push_back(iCell);
    order.insert(order.end(), images.begin(), images.end());
  };
  for (int face = 0; face < _Solid.Net().GetFaceCount(); ++face) follow(_Solid.Net().GetFace(face).Face);
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) follow(_Solid.Net().GetEdge(edge));
  added.Result.Shape = OrderFaces(solids[0], order);
  for (const TopoDS_Shape& face : FindFacesOnlyIn(added.Result.Shape, _View.Progress.Shape)) {
    // An image of an old face is what remains of a wall, and no strip.
    if (old.Contains(face)) continue;
    added.Strips.Faces.push_back(TopoDS::Face(face));
    added.Strips.New.push_back({face, SupportsOf(TopoDS::Face(face))});
  }
  return added;
}

// The walls beside the valley nearest to the middle of the face.
std::vector<TopoDS_Shape> HoledValleys::SupportsOf(const TopoDS_Face& iNew) const {
  double low[2], high[2];
  BRepTools::UVBounds(iNew, low[0], high[0], low[1], high[1]);
  // This is the middle of the parameter range, which may lie outside the outline. It only has to
  // tell which valley is nearest.
  const gp_Vec middle(gp::Origin(), BRepAdaptor_Surface(iNew, false).Value((low[0] + high[0]) / 2, (low[1] + high[1]) / 2));
  // There must be at least one valley, or there is nothing to point to.
  const int nearest = *std::ranges::min_element(_Valleys, {}, [&](int iEdge) { return _Solid.Net().GapToLine(iEdge, middle); });
  std::vector<TopoDS_Shape> supports;
  for (const int border : _Solid.Net().BordersOf(nearest)) supports.push_back(_Solid.FaceOf(border));
  return supports;
}
