#include "round/HoledValleys.h"

#include <BOPTools_AlgoTools3D.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <cmath>

#include "cut/SewnFaces.h"
#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "round/SkinExchange.h"
#include "round/Stretches.h"

static constexpr double leastLength = 1;  // in radii: worth another run

std::vector<TopoDS_Edge> FindEdgesBesideHoles(const TopoDS_Shape& iSolid, std::vector<TopoDS_Edge> iEdges) {
  if (iEdges.empty()) return {};
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, faces);
  const auto hasHoles = [](const TopoDS_Shape& iFace) {
    return iFace.NbChildren() > 1 && BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() == GeomAbs_Plane;
  };
  std::erase_if(iEdges, [&](const TopoDS_Edge& iEdge) {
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
    const auto isWanted = [&](const TopoDS_Edge& iWanted) {
      return std::ranges::any_of(origins, [&](const TopoDS_Shape& iOrigin) { return iOrigin.IsSame(iWanted); });
    };
    if (std::ranges::none_of(_View.Task.PastHoles, isWanted)) continue;
    bool hasHoles = false;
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
  const double reach = radius * std::min(mostReach, std::tan(angle / 2));
  const TopoDS_Face& face = net.GetFace(iFace).Face;
  const TopoDS_Wire outer = OuterWireOf(face);
  bool isAny = false;
  for (TopoDS_Iterator wire(face); wire.More(); wire.Next()) {
    if (wire.Value().IsSame(outer) || wire.Value().ShapeType() != TopAbs_WIRE) continue;
    if (const BRepExtrema_DistShapeShape gap(wire.Value(), net.GetEdge(iEdge)); !gap.IsDone() || gap.Value() > reach) continue;
    if (_Seen.Add(wire.Value()) && AddHole(TopoDS::Wire(wire.Value()), iFace, radius)) _Rims.Add(wire.Value());
    isAny = isAny || _Rims.Contains(wire.Value());
  }
  return isAny;
}

// False where something stands there, or the ball would drop into it.
bool HoledValleys::AddHole(const TopoDS_Wire& iRim, int iFace, double iRadius) {
  constexpr double depth = 0.25, height = 3;  // in radii
  const FaceNet& net = _Solid.Net();
  BRepBuilderAPI_MakeFace lid(net.GetFace(iFace).Surface->Plane(), iRim);
  if (!lid.IsDone()) return false;
  GProp_GProps size;
  BRepGProp::SurfaceProperties(lid.Face(), size);
  gp_Pnt inside;
  gp_Pnt2d params;
  const Handle(IntTools_Context) context = new IntTools_Context;
  if (size.Mass() > M_PI * iRadius * iRadius || BOPTools_AlgoTools3D::PointInFace(lid.Face(), inside, params, context) != 0)
    return false;
  const gp_Vec normal = net.Evaluate(iFace, net.FindFoot(iFace, gp_Vec(inside.XYZ()))).Normal;  // out of the matter
  if (!_Matter) _Matter = std::make_unique<BRepClass3d_SolidClassifier>(_View.Progress.Shape);
  _Matter->Perform(inside.Translated(normal * (-1e-3 * iRadius)), 1e-7);
  if (_Matter->State() != TopAbs_OUT) return false;
  _Plugs.Append(BRepPrimAPI_MakePrism(lid.Face(), normal * (-depth * iRadius)).Shape());
  _Mouths.Append(BRepPrimAPI_MakePrism(lid.Face(), normal * (height * iRadius)).Shape());
  return true;
}

template <class Operation>
static bool Combine(Operation& ioOperation, const TopoDS_Shape& iBody, const TopTools_ListOfShape& iTools) {
  TopTools_ListOfShape bodies;
  bodies.Append(iBody);
  ioOperation.SetArguments(bodies);
  ioOperation.SetTools(iTools);
  ioOperation.SetNonDestructive(true);
  ioOperation.Build(EngineProgress());
  return !ioOperation.HasErrors();
}

// Length on which the ball fits.
static double FindRoom(const SharpSolid& iSolid, int iEdge, double iRadius) {
  double share = 0;
  if (iEdge >= 0 && iSolid.IsSharp(iEdge))
    for (const Stretch& stretch : FindStretches(iSolid, iEdge, iRadius, {false, false})) share += stretch.To - stretch.From;
  return share > 0 ? share * iSolid.LengthOf(iEdge) : 0;
}

// Whether balls have more room where the walls have no holes: to fill these takes much longer.
bool HoledValleys::IsAnyHeldUp() const {
  TopTools_DataMapOfShapeShape walls;
  for (int face = 0; face < _Solid.Net().GetFaceCount(); ++face) {
    const TopoDS_Shape holed = _Solid.Net().GetFace(face).Face.Oriented(TopAbs_FORWARD);
    TopoDS_Shape whole = holed.EmptyCopied();
    bool hasRims = false;
    for (TopoDS_Iterator wire(holed); wire.More(); wire.Next()) {
      const bool isRim = _Rims.Contains(wire.Value());
      hasRims = hasRims || isRim;
      if (!isRim) BRep_Builder().Add(whole, wire.Value());
    }
    if (hasRims) walls.Bind(holed, whole);
  }
  SharpSolid solid;
  solid.Read(ExchangeFaces(_View.Progress.Shape, walls), 1e-3 * _View.Task.SmallestRadius());
  return std::ranges::any_of(_Valleys, [&](int iValley) {
    const double radius = _View.RadiusOf(iValley);
    const int edge = solid.Net().FindEdge(_Solid.Net().GetEdge(iValley));
    return FindRoom(solid, edge, radius) - FindRoom(_Solid, iValley, radius) >= leastLength * radius;
  });
}

HoledValleys::FilledSolid HoledValleys::Fill() const {
  if (!IsAnyHeldUp()) return {};
  BRepAlgoAPI_Fuse fuse;
  if (!Combine(fuse, _View.Progress.Shape, _Plugs)) return {};
  const std::vector<TopoDS_Shape> solids = PartsOfKind(fuse.Shape(), TopAbs_SOLID);
  if (solids.size() != 1) return {};
  FilledSolid filled{solids[0], {}};
  SharpSolid solid;
  solid.Read(filled.Shape, 1e-3 * _View.Task.SmallestRadius());
  for (const int valley : _Valleys) {
    const TopoDS_Edge& edge = _Solid.Net().GetEdge(valley);
    const double radius = _View.RadiusOf(valley);
    TopTools_ListOfShape images = fuse.Modified(edge);
    if (images.IsEmpty() && !fuse.IsDeleted(edge)) images.Append(edge);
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
  if (PartsOfKind(iSolid, TopAbs_SHELL).size() != 1) return iSolid;
  TopTools_IndexedMapOfShape faces;  // as they look there
  for (const TopoDS_Face& face : FacesIn(iSolid)) faces.Add(face);
  TopoDS_Shell shell;
  TopoDS_Solid solid;
  BRep_Builder builder;
  builder.MakeShell(shell);
  TopTools_MapOfShape added;
  const auto add = [&](const TopoDS_Shape& iFace) {
    if (const int place = faces.FindIndex(iFace); place > 0 && added.Add(iFace)) builder.Add(shell, faces(place));
  };
  std::ranges::for_each(iOrder, add);
  for (int place = 1; place <= faces.Extent(); ++place) add(faces(place));
  shell.Closed(true);
  builder.MakeSolid(solid);
  builder.Add(solid, shell);
  return solid;
}

HoledValleys::AddedMatter HoledValleys::Add(const TopoDS_Shape& iFilled, const TopoDS_Shape& iRounded) const {
  BRepAlgoAPI_Cut more, open;
  BRepAlgoAPI_Fuse whole;
  TopTools_ListOfShape filled, pieces;
  filled.Append(iFilled);
  if (!Combine(more, iRounded, filled) || !Combine(open, more.Shape(), _Mouths)) return {};
  for (const TopoDS_Shape& piece : PartsOfKind(open.Shape(), TopAbs_SOLID)) pieces.Append(piece);
  if (pieces.IsEmpty() || !Combine(whole, _View.Progress.Shape, pieces)) return {};
  const std::vector<TopoDS_Shape> solids = PartsOfKind(whole.Shape(), TopAbs_SOLID);
  if (solids.size() != 1) return {};
  AddedMatter added;
  TopTools_MapOfShape old;
  std::vector<TopoDS_Shape> order;
  const auto follow = [&](const TopoDS_Shape& iCell) {
    const TopTools_ListOfShape images = whole.Modified(iCell);
    if (!images.IsEmpty() || whole.IsDeleted(iCell)) added.Result.Images.Bind(iCell, images);
    for (const TopoDS_Shape& image : images) old.Add(image);
    order.push_back(iCell);
    order.insert(order.end(), images.begin(), images.end());
  };
  for (int face = 0; face < _Solid.Net().GetFaceCount(); ++face) follow(_Solid.Net().GetFace(face).Face);
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) follow(_Solid.Net().GetEdge(edge));
  added.Result.Shape = OrderFaces(solids[0], order);
  for (const TopoDS_Shape& face : FindFacesOnlyIn(added.Result.Shape, _View.Progress.Shape)) {
    if (old.Contains(face)) continue;
    added.Strips.Faces.push_back(TopoDS::Face(face));
    added.Strips.New.push_back({face, SupportsOf(TopoDS::Face(face))});
  }
  return added;
}

// The walls beside the nearest valley.
std::vector<TopoDS_Shape> HoledValleys::SupportsOf(const TopoDS_Face& iNew) const {
  const int nearest = *std::ranges::min_element(_Valleys, {}, [&](int iEdge) {
    const BRepExtrema_DistShapeShape gap(_Solid.Net().GetEdge(iEdge), iNew);
    return gap.IsDone() ? gap.Value() : 1e300;
  });
  std::vector<TopoDS_Shape> supports;
  for (const int border : _Solid.Net().BordersOf(nearest)) supports.push_back(_Solid.FaceOf(border));
  return supports;
}
