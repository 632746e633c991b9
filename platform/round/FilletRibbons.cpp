/*
 * Rolls balls between faces of a body to make fillet ribbons, then hands these back as a loose
 * skin or sewn into the body. The Add overloads turn the engine's descriptions into a Support; the
 * one that takes a Support makes the ribbon and stores its shell, with notes on which input cell
 * each new cell comes from. Limits, the help point and the wish to part a ribbon are read during
 * Add, so they have to be set before it. Sewing, leaving out and importing then share the stored
 * shells and notes, which must stay in step. ImportFillet finally turns them into the engine's
 * history and journal.
 */
#include "round/FilletRibbons.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Precision.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <set>

#include "cut/SewnFaces.h"
#include "cut/ShapeSplitting.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "round/NewCells.h"
#include "round/PlaceBoxes.h"
#include "round/SharpChain.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

// The diagnosis points at a body built from the cells, made by the factory of the first one (lists
// count from 1). Without cells there is nothing to point at, so the error goes out with its texts
// alone.
void ZorRaiseForCells(const ZorRaisedError& iRaised, const ZorListPtr<ZorCell>& iCells,
                      std::initializer_list<const char*> iTexts) {
  auto* const error = new ZorTopOpInError(iRaised.Error.Id, iRaised.Error.Key, iRaised.Error.Catalog);
  error->SetParameters(static_cast<int>(iTexts.size()), iTexts.begin());
  if (iCells.Size() > 0) {
    auto* const diagnosis = new ZorQelDiagnosis(iRaised.Error.Key, iRaised.Error.Catalog);
    diagnosis->SetLocation(ZorTopBuilder(iCells[1]->GetFactory()).CreateBody(iCells), {}, 0);
    error->SetDiagnosisList(diagnosis, 0);
  }
  error->Throw(iRaised.Place);
}

// Written as a negated comparison so that NaN is refused as well: NaN > 0 is false, just as for 0
// or -2. Infinity passes that test and needs its own.
void CheckLength(double iLength) {
  if (!(iLength > 0)) ZorRaiseWithFigures(ZorErrors::TopOpInTooSmallLength, {iLength});
  if (std::isinf(iLength)) ZorRaise(ZorErrors::TopOpInInvalidOperator, "a length or radius has no end");
}

namespace {

// Exactly one radius is accepted here. Several radii, none at all or a null entry raise before a
// ball is rolled.
double RadiusOf(const ZorListPtr<ZorDynFilletRadius>& iRadii) {
  if (iRadii.Size() != 1 || !iRadii[1]) ZorRaise(ZorErrors::TopOpInNull);
  CheckLength(iRadii[1]->GetRadius());
  return iRadii[1]->GetRadius();
}

// No part of the supports may lie within the ball: neither their faces nor those that go on from them smoothly.
class ClearanceTest {
 public:
  // Gathers the support faces and their smooth neighbours as indices into the net, then looks
  // these up as cells of the bodies. Sharp borders are not crossed, because a face beyond one
  // doesn't go on from the support smoothly.
  ClearanceTest(const FaceNet& iNet, const std::vector<ZorBody*>& iBodies, const std::vector<int> (&iFaces)[3], double iRadius)
      : _Radius(iRadius) {
    constexpr int reach = 2;  // faces further off are too many to ask, and the ball asks again when it gets there
    std::vector<int> near;
    for (const std::vector<int>& faces : iFaces) near.insert(near.end(), faces.begin(), faces.end());
    std::size_t first = 0;
    // The end is fixed when a ring starts, so faces found in it are only looked around in the
    // next. With 3 supports, ring 0 visits entries 0 to 2; if it adds 2 faces, ring 1 visits
    // entries 3 and 4 and what that adds is kept but not followed further.
    for (int ring = 0; ring < reach; ++ring)
      for (const std::size_t end = near.size(); first < end; ++first)
        for (const int border : iNet.GetFace(near[first]).Borders) {
          if (!iNet.IsSmooth(border)) continue;
          const int next = iNet.GetBorder(iNet.GetBorder(border).Mate).Face;
          if (std::ranges::find(near, next) == near.end()) near.push_back(next);
        }
    // The net may hold faces of two bodies, so each face is looked for in both and skipped where
    // it isn't found.
    for (const ZorBody* body : iBodies)
      for (const int index : near)
        if (ZorFace* const face = FindFaceOf(body, iNet.GetFace(index).Face)) _Faces.push_back(face);
  }
  // The ball touches its supports at exactly its radius, so the test uses slightly less: for a
  // radius of 5 a face counts as in the way at 4.995 or nearer. The bounding box comes first, as
  // it spares the costlier search on faces that are far off.
  bool operator()(const gp_Vec& iCentre) const {
    const ZorMathPoint centre{iCentre.X(), iCentre.Y(), iCentre.Z()};
    const double room = 0.999 * _Radius;
    return std::ranges::none_of(_Faces, [&](ZorFace* iFace) {
      return iFace->GetBoundingBox().DistanceTo(centre) <= room && ZorFindNearestOnCell(iFace, centre, room).Cell;
    });
  }

 private:
  std::vector<ZorFace*> _Faces;
  double _Radius;
};

// Along the line where the ball touches the consumed faces.
void PartAtMiddle(Ribbon& ioRibbon, double iTolerance) {
  // Splits each ribbon face lengthwise in two, so that each half can be told which wall it belongs
  // to. If splitting fails, the ribbon stays whole and nothing in it has changed yet.
  StripFaces& cells = ioRibbon.Cells;
  // Below, face f is read together with patch f, which only holds while there is one face for each
  // patch.
  if (cells.Faces.size() != ioRibbon.Way.Patches.size()) return;  // cut aslant
  TopTools_ListOfShape faces, lines;
  for (std::size_t f = 0; f < cells.Faces.size(); ++f) {
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(cells.Faces[f]);
    const gp_Pnt touched(ioRibbon.Way.Patches[f].Stations.front().Point[2].XYZ());
    // The touching point of the first station gives the surface parameters through which the
    // parting line runs.
    const gp_Pnt2d place = ShapeAnalysis_Surface(surface).ValueOfUV(touched, 1e-7);
    double low[2], high[2];
    BRepTools::UVBounds(cells.Faces[f], low[0], high[0], low[1], high[1]);
    // On a torus U runs along the ribbon, so the line keeps V constant; on the other surfaces V
    // runs along it and U is kept. The same index picks the parameter range, so that the line
    // spans the whole face.
    const int way = surface->IsKind(STANDARD_TYPE(Geom_ToroidalSurface)) ? 0 : 1;  // along the ribbon
    const Handle(Geom_Curve) line = way == 0 ? surface->VIso(place.Y()) : surface->UIso(place.X());
    faces.Append(cells.Faces[f]);
    lines.Append(BRepBuilderAPI_MakeEdge(line, low[way], high[way]).Edge());
  }
  ShapeSplitting splitting(faces, lines, iTolerance);
  if (!splitting.IsDone()) return;
  const auto pieceOf = [&](const TopoDS_Edge& iEdge) { return TopoDS::Edge(splitting.PiecesOf(iEdge)[0]); };
  // Tracks are renewed before the halves are sorted, since the loop below compares the edges of
  // the new pieces with them.
  for (StripTrack& track : cells.Tracks) track.Edge = pieceOf(track.Edge);
  StripFaces parted;
  for (std::size_t f = 0; f < cells.Faces.size(); ++f)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(cells.Faces[f])) {
      // The consumed face carries over to both halves, while a wall is entered only for the half
      // that holds its track. A face with supports {4, 7, 9} thus becomes {4, -1, 9} and {-1, 7,
      // 9}; -1 means no support.
      std::array<int, 3> supports{-1, -1, cells.Supports[f][2]};
      for (const StripTrack& track : cells.Tracks)
        for (TopExp_Explorer edge(piece, TopAbs_EDGE); edge.More(); edge.Next())
          if (edge.Current().IsSame(track.Edge)) supports[track.Wall] = track.Face;
      parted.Faces.push_back(TopoDS::Face(piece));
      parted.Supports.push_back(supports);
    }
  // Borders run across the ribbon and may come apart at the parting line. Each piece keeps the
  // limit and face of the whole.
  std::vector<Ribbon::Border> borders;
  for (const Ribbon::Border& border : ioRibbon.Borders)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(border.Edge))
      borders.push_back({TopoDS::Edge(piece), border.Limit, border.Face});
  ioRibbon.Borders = borders;
  cells.Faces = parted.Faces;
  cells.Supports = parted.Supports;
}

// Only the middle of the edge is measured, not its whole length. An edge that crosses the face
// just there would count as lying on it too.
bool LiesOn(const TopoDS_Edge& iEdge, const TopoDS_Shape& iFace) {
  const BRepAdaptor_Curve curve(iEdge);
  const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
  const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(middle).Vertex(), iFace);
  return distance.IsDone() && distance.Value() < 1e-3;
}

}  // namespace

// A side without a body of its own belongs to the body of the operation, and a side without a
// domain uses its whole body.
void FilletRibbons::Add(const ZorDynFaceFaceFilletRibbon& iRibbon, bool iEndsOnNeighbours) {
  const ZorDynFaceFaceFilletRibbon::Side &first = iRibbon.GetSide(1), &second = iRibbon.GetSide(2);
  ZorBody* const bodies[2] = {first.Body ? first.Body : _Body, second.Body ? second.Body : _Body};
  const TopoDS_Shape shapes[2] = {first.Domain ? ShapeOf(first.Domain) : ShapeOf(bodies[0]),
                                  second.Domain ? ShapeOf(second.Domain) : ShapeOf(bodies[1])};
  Support support;
  // The engine's normals point the other way.
  support.Sign = -first.Orientation;
  support.Bodies = {bodies[0]};
  // One shape can have only one sign, so both sides must ask for the same orientation.
  if (shapes[0].IsSame(shapes[1])) {
    if (first.Orientation != second.Orientation) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    support.Shape = shapes[0];
  } else {
    // Two shapes share a single sign as well, that of the first side. With orientations 1 and -1
    // the sign is -1 and the second shape is reversed to suit it. Zero is ruled out explicitly,
    // because 0 equals -0 and would otherwise reverse the second shape too.
    TopoDS_Compound both;
    BRep_Builder make;
    make.MakeCompound(both);
    make.Add(both, shapes[0]);
    make.Add(both, first.Orientation == -second.Orientation && first.Orientation != 0 ? shapes[1].Reversed() : shapes[1]);
    support.Shape = both;
    if (bodies[1] != bodies[0]) support.Bodies.push_back(bodies[1]);
  }
  support.Faces[0] = first.Faces;
  support.Faces[1] = second.Faces;
  Add(support, RadiusOf(iRibbon.GetRadii()), iEndsOnNeighbours);
}

// With a face to consume, the size isn't given by the caller. The 1 only fills the parameter;
// later steps that need the real size, such as parting the ribbon and sewing, read it from the
// ball's stations.
void FilletRibbons::Add(const ZorDynRemoveFaceFilletRibbon& iRibbon, bool iEndsOnNeighbours) {
  if (iRibbon.GetConsumedFaces().Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  Add({ShapeOf(_Body), {_Body}, 0, {iRibbon.GetFaces(1), iRibbon.GetFaces(2), iRibbon.GetConsumedFaces()}}, 1, iEndsOnNeighbours);
}

// One ribbon for each chain of edges that go on smoothly.
void FilletRibbons::Add(const ZorDynEdgeFilletRibbon& iRibbon, bool iEndsOnNeighbours, bool iIsLinear) {
  if (iRibbon.GetPropagAutoMode() != 1) ZorRaiseNotImplemented("ribbon that doesn't follow smooth edges, alone or with limits");
  const TopoDS_Shape& shape = ShapeOf(_Body);
  const std::vector<EdgeToRound> all = GetRadii(iRibbon, _Body, iIsLinear);
  const FaceNet net(shape, 1e-3 * all[0].Radius);
  std::set<int> done;
  for (const EdgeToRound& asked : all) {
    const std::vector<int> edges{net.FindEdge(asked.Edge)};
    const std::vector<int>& borders = net.BordersOf(edges[0]);
    // A chain that was already made covers this edge. An edge asked for later in the same smooth
    // chain therefore adds no second ribbon, and with constant radii the first one asked sets the
    // size for the whole chain.
    if (done.contains(edges[0])) continue;
    Support support{shape, {_Body}, 0, {}};
    double radius = asked.Radius;
    for (const SharpChain& chain : FindSharpChains(net, {}, &edges)) {
      done.insert(chain.Edges.begin(), chain.Edges.end());
      if (!asked.Varying) continue;
      // The places where a radius is given are sought along this chain only. The radius passed on
      // is the smallest of them: for 2 and 6 the ribbon starts from 2, while the law itself
      // travels in the support.
      std::vector<TopoDS_Edge> along;
      for (const int edge : chain.Edges) along.push_back(net.GetEdge(edge));
      support.Places = FindRadiusPlaces(*asked.Varying, along, along);
      if (support.Places.empty()) CheckLength(0);  // these edges were given no radius
      support.IsLinear = asked.Varying->IsLinear;
      for (const RadiusPlace& place : support.Places) radius = std::min(radius, place.Radius);  // it fits where others don't
    }
    // An edge on the border of a skin has only one face beside it. The second side then stays
    // empty, and the Add below raises for it.
    for (std::size_t side = 0; side < std::min<std::size_t>(2, borders.size()); ++side)
      if (ZorFace* const face = FindFaceOf(_Body, net.GetFace(net.GetBorder(borders[side]).Face).Face))
        support.Faces[side].Append(face);
    // The middle of the asked edge tells which ribbon is meant where the same two faces could be
    // joined in several places. It takes precedence over the general help point.
    const BRepAdaptor_Curve curve(asked.Edge);
    support.Help = FromEngine(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2));
    Add(support, radius, iEndsOnNeighbours);
  }
}

// Null means that the radius is constant. Otherwise radii at vertices are taken as they are, one
// without a location holds for the remaining ends, and those on edges are spread to their ends in
// a second pass.
static std::shared_ptr<const VaryingRadius> GetVarying(const ZorDynEdgeFilletRibbon& iRibbon, const ZorBody* iBody,
                                                       bool iIsLinear) {
  if (!iRibbon.IsVariable()) return nullptr;
  auto varying = std::make_shared<VaryingRadius>();
  varying->IsLinear = iIsLinear;
  for (const ZorDynFilletRadius* radius : iRibbon.GetRadii()) {
    if (!radius) continue;
    CheckLength(radius->GetRadius());
    const ZorCell* const location = radius->GetLocation();
    // A radius located on a cell of another body is refused, as no edge of this one could ever
    // reach it.
    if (location && !iBody->Contains(location)) ZorRaise(ZorErrors::TopOpInNull);
    if (!location)
      varying->AtOtherEnds = radius->GetRadius();
    else if (location->GetDimension() == 0)
      varying->Places.push_back({TopoDS::Vertex(ShapeOf(location)), radius->GetRadius()});
  }
  // An edge's own radius holds at both of its ends, unless these have theirs.
  const std::size_t own = varying->Places.size();
  // Only the first own entries, those given at vertices, are compared, so a vertex's radius wins
  // whatever the order of the list. With 3 at A and 5 on edge AB, A keeps 3 and B gets 5. Two
  // edges that meet each add an entry for their common vertex.
  for (const ZorDynFilletRadius* radius : iRibbon.GetRadii())
    if (const auto* const edge = dynamic_cast<const ZorEdge*>(radius ? radius->GetLocation() : nullptr))
      for (const ZorVertex* const end : {edge->GetStartVertex(), edge->GetEndVertex()}) {
        const TopoDS_Vertex& vertex = TopoDS::Vertex(ShapeOf(end));
        if (std::none_of(varying->Places.begin(), varying->Places.begin() + std::ptrdiff_t(own),
                         [&](const VaryingRadius::Place& iPlace) { return iPlace.Vertex.IsSame(vertex); }))
          varying->Places.push_back({vertex, radius->GetRadius()});
      }
  return varying;
}

// With a varying radius each edge is listed with the largest one given anywhere, and the law goes
// along beside it. For 2 and 6, each edge says 6; whoever needs the radius at a certain place has
// to ask the law.
std::vector<EdgeToRound> GetRadii(const ZorDynEdgeFilletRibbon& iRibbon, const ZorBody* iBody, bool iIsLinear) {
  if (iRibbon.GetSupport().Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  const std::shared_ptr<const VaryingRadius> varying = GetVarying(iRibbon, iBody, iIsLinear);
  double largest = varying ? varying->AtOtherEnds : 0;
  if (varying)
    for (const VaryingRadius::Place& place : varying->Places) largest = std::max(largest, place.Radius);
  std::vector<EdgeToRound> edges;
  for (const ZorEdge* edge : iRibbon.GetSupport()) {
    if (!edge || !iBody->Contains(edge)) ZorRaise(ZorErrors::TopOpInNull);
    const double radius = varying ? largest : iRibbon.GetRadiusOf(edge);
    CheckLength(radius);
    edges.push_back({TopoDS::Edge(ShapeOf(edge)), radius, varying, iRibbon.GetPropagAutoMode() == 1});
  }
  return edges;
}

// Makes one ribbon and records all that sewing and importing need later. An error is raised before
// anything is stored, so a ribbon that fails leaves the earlier ones as they were.
void FilletRibbons::Add(const Support& iSupport, double iRadius, bool iEndsOnNeighbours) {
  const std::shared_ptr<const FaceNet> shared = FaceNet::Share(iSupport.Shape, 1e-3 * iRadius);
  const FaceNet& net = *shared;
  RibbonRequest request;
  request.Radius = iRadius;
  request.Places = iSupport.Places;
  request.IsLinear = iSupport.IsLinear;
  request.Sign = iSupport.Sign;
  request.Overrun = 4;
  request.EndsOnNeighbours = iEndsOnNeighbours;
  if (const std::optional<ZorMathPoint>& help = iSupport.Help ? iSupport.Help : _Help)
    request.Help = gp_Vec(ToEngine(*help).XYZ());
  ZorListPtr<ZorCell> supports;
  // Faces become indices into the net. A null face or one outside the support shape is refused;
  // both walls need at least one face, whereas the third list, of consumed faces, may be empty.
  for (int side = 0; side < 3; ++side) {
    for (ZorFace* face : iSupport.Faces[side]) {
      const int index = face ? net.FindFace(ShapeOf(face)) : -1;
      if (index < 0) ZorRaise(ZorErrors::TopOpInNull);
      request.Faces[side].push_back(index);
      supports.Append(face);
    }
    if (side < 2 && request.Faces[side].empty()) ZorRaise(ZorErrors::TopOpInNull);
  }
  // Limits are turned round for the same reason as the sign of the supports: the engine's normals
  // point the other way.
  for (const Limit& limit : _Limits) request.Limits.push_back({ShapeOf(limit.Domain), -limit.Orientation});
  const double room = iSupport.Places.empty() ? iRadius : 0.9 * iRadius;  // a law that isn't settled yet may be smaller
  // A ribbon that consumes faces gets no such test, since its radius here is just a filler. For a
  // law with 5 as its smallest radius the test uses 4.5.
  if (request.Faces[2].empty()) request.IsClear = ClearanceTest(net, iSupport.Bodies, request.Faces, room);
  Ribbon ribbon = MakeRibbon(net, request);
  if (ribbon.Cells.Faces.empty()) {
    char reason[64];
    std::snprintf(reason, sizeof reason, "no ball of radius %g mm finds room between them", iRadius);
    ZorRaiseForCells(ZorErrors::TopOpIntAllGeo, supports, {"the faces to join by a fillet", reason});
  }
  if (_IsParted && !request.Faces[2].empty()) PartAtMiddle(ribbon, 1e-6 * ribbon.Way.Patches[0].Stations[0].Radius);

  // For a varying radius iRadius is the smallest, and for consumed faces a filler, so the real
  // extent is taken from the stations. The sewing tolerance and the search for lost faces depend
  // on it.
  double largest = 0;
  for (const BallPatch& patch : ribbon.Way.Patches)
    for (const BallStation& station : patch.Stations) largest = std::max(largest, station.Radius);
  _Shells.push_back({ribbon.Cells.MakeShell(), ribbon.Sign > 0, iSupport, iRadius, largest});
  _Supports.Append(supports);
  // A ribbon face counts as an image of each face it rests on, so one input face can collect
  // images from several ribbons.
  for (std::size_t f = 0; f < ribbon.Cells.Faces.size(); ++f)
    for (const int face : ribbon.Cells.Supports[f])
      if (face >= 0) Note(net.GetFace(face).Face, ribbon.Cells.Faces[f]);
  // Walls are stored from 1, which leaves 0 free to mean none. Tracks on curved faces also hand
  // their curve on that face to the sewing, with one and a half times their gap as tolerance: a
  // gap of 0.0002 gives 0.0003, and never less than 1e-7.
  for (const StripTrack& track : ribbon.Cells.Tracks) {
    Note(net.GetFace(track.Face).Face, track.Edge);
    _Walls.Bind(track.Edge, track.Wall + 1);
    if (net.GetFace(track.Face).Surface->GetType() != GeomAbs_Plane)
      _Options.Curves.push_back({track.Edge, net.GetFace(track.Face).Face, track.OnSupport, std::max(1e-7, 1.5 * track.Gap)});
  }
  for (const Ribbon::Border& border : ribbon.Borders)
    if (border.Face >= 0) Note(net.GetFace(border.Face).Face, border.Edge);
  // A limit may have many faces, and the ribbon only knows which limit it ended at. The border is
  // therefore noted for those of its faces on which it lies; a border without a limit is passed
  // over.
  for (const Ribbon::Border& border : ribbon.Borders)
    for (ZorFace* face : border.Limit >= 0 ? _Limits[border.Limit].Domain->GetCells<ZorFace>() : ZorListPtr<ZorFace>())
      if (LiesOn(border.Edge, ShapeOf(face))) Note(ShapeOf(face), border.Edge);
  for (ZorBody* body : iSupport.Bodies) _Origins.push_back(body);
}

// The list is bound only once for each origin, because binding again would replace the images
// gathered so far.
void FilletRibbons::Note(const TopoDS_Shape& iOrigin, const TopoDS_Shape& iImage) {
  if (!_Images.IsBound(iOrigin)) _Images.Bind(iOrigin, {});
  _Images.ChangeFind(iOrigin).Append(iImage);
}

// Answers the engine's question from a table.
std::function<void(const TopoDS_Shape&, TopTools_ListOfShape&)> AnswerFrom(const TopTools_DataMapOfShapeListOfShape& iImages) {
  // The table is captured by value: the answer may be asked for long after a local or temporary
  // table is gone. A cell that isn't in the table gets no images.
  return [iImages](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
    if (const TopTools_ListOfShape* const images = iImages.Seek(iOld))
      for (const TopoDS_Shape& image : *images) oImages.Append(image);
  };
}

// The faces that the ribbons touch, in the order of their bodies. To not look through the whole of these for each ribbon.
std::vector<ZorCell*> FilletRibbons::FindTouched() const {
  std::vector<ZorCell*> touched;
  for (auto body = _Origins.begin(); body != _Origins.end(); ++body) {
    // Each ribbon adds its bodies again, so repeated ones are skipped here.
    if (std::find(_Origins.begin(), body, *body) != body) continue;
    const auto first = static_cast<std::ptrdiff_t>(touched.size());
    for (TopTools_DataMapOfShapeListOfShape::Iterator origin(_Images); origin.More(); origin.Next())
      if (ZorFace* const face = FindFaceOf(*body, origin.Key())) touched.push_back(face);
    // The table of images has no order of its own that could be relied on. Sorting starts at the
    // first face of this body, which keeps the bodies in the order in which they were added.
    std::ranges::sort(touched.begin() + first, touched.end(), {},
                      [&](const ZorCell* iFace) { return (*body)->GetTable().IndexOf(iFace); });
  }
  return touched;
}

// The shells go out side by side, unsewn, and those that don't lie outside are reversed. No inputs
// are named, only the touched faces and the bodies of the limits, and the result is expected to be
// a skin.
ZorBody* FilletRibbons::ImportSkin(ZorTopData* iTopData, bool iHasSupportInfo) const {
  TopoDS_Compound all;
  BRep_Builder make;
  make.MakeCompound(all);
  for (const Shell& shell : _Shells) make.Add(all, shell.IsOutside ? shell.Shape : shell.Shape.Reversed());
  ShapeHistory history{{}, AnswerFrom(_Images)};
  history.Single = FindTouched();
  for (const Limit& limit : _Limits) history.Tools.push_back(limit.Body);
  ResultExpectation expectation;
  expectation.Dimension = 2;
  return ImportFillet(_Body, all, {}, history, expectation, iHasSupportInfo ? _Walls : WallOfEdge(), iTopData);
}

// Finds the body's edges that the ribbons would replace, so that these can be rounded as edges
// instead. The answer is all or nothing: one ribbon without a common edge, or with consumed faces,
// makes it empty.
std::vector<EdgeToRound> FilletRibbons::FindEdges() const {
  std::vector<EdgeToRound> edges;
  for (const Shell& shell : _Shells) {
    // Of those between both walls the nearest, and others as near.
    std::vector<std::pair<double, TopoDS_Edge>> between;
    for (const ZorFace* first : shell.Of.Faces[0])
      for (const ZorFace* second : shell.Of.Faces[1])
        for (ZorCell* common : first->GetBoundary(1)) {
          // Locate gives 0 where the edge isn't on the second face's boundary.
          if (second->GetBoundary(1).Locate(common) == 0 || !_Body->Contains(common)) continue;
          const TopoDS_Edge& edge = TopoDS::Edge(ShapeOf(common));
          const BRepAdaptor_Curve curve(edge);
          const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
          const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(middle).Vertex(), shell.Shape);
          if (distance.IsDone()) between.emplace_back(distance.Value(), edge);
        }
    if (between.empty() || shell.Of.Faces[2].Size() > 0) return {};
    const double nearest = std::ranges::min_element(between, {}, &std::pair<double, TopoDS_Edge>::first)->first;
    // Two walls can meet in several edges. If the nearest lies 2 mm from the ribbon, another at 3
    // mm is taken as well, but one at 4 mm isn't.
    for (const auto& [away, edge] : between)
      if (away < 2 * nearest) edges.push_back({edge, shell.Radius});
  }
  return edges;
}
void FilletRibbons::RaiseForSupports() const { ZorRaiseForCells(ZorErrors::TopOpIntAllTopo, _Supports); }

// Skins may have borders.
static ResultExpectation ExpectSameKind(const ZorBody* iBody) {
  ResultExpectation expectation;
  expectation.Dimension = iBody->GetDimension();
  expectation.ClosedShells = expectation.Dimension == 3;
  return expectation;
}

// Faces that have gone though they lie far from all ribbons: where one closes an opening, what is open to that hangs on nothing
// else, and goes with what lies behind the ribbon.
std::vector<TopoDS_Shape> FilletRibbons::FindLost(const TrimSewResult& iSewn) const {
  // Every ribbon face claims its box widened by twice the largest radius, 10 for a radius of 5.
  // Faces that vanish wholly within such boxes are taken as used up by the ribbon.
  std::vector<Bnd_Box> reach;
  for (const Shell& shell : _Shells)
    for (TopExp_Explorer face(shell.Shape, TopAbs_FACE); face.More(); face.Next())
      reach.emplace_back(BoxOf({TopoDS::Face(face.Current())})).Enlarge(2 * shell.Largest);
  const auto isFar = [&](const TopoDS_Shape& iVertex) {
    const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(iVertex));
    return std::ranges::all_of(reach, [&](const Bnd_Box& iReach) { return iReach.IsOut(point); });
  };
  std::vector<TopoDS_Shape> lost = FindFacesOnlyIn(ShapeOf(_Body), iSewn.Shape);
  // What stays in the list has no image in the result and at least one vertex outside all the
  // boxes. A face that was merely trimmed has images and is dropped here.
  std::erase_if(lost, [&](const TopoDS_Shape& iFace) {
    const TopTools_ListOfShape* const images = iSewn.Images.Seek(iFace);
    return (images && !images->IsEmpty()) || std::ranges::none_of(PartsOfKind(iFace, TopAbs_VERTEX), isFar);
  });
  return lost;
}

// No shape, but bad places, where that fails, gives faces that aren't valid or loses others.
TrimSewResult FilletRibbons::Sew(std::vector<Bnd_Box>& oBadPlaces) const {
  TopoDS_Compound tool;
  BRep_Builder make;
  make.MakeCompound(tool);
  for (const Shell& shell : _Shells)
    for (TopExp_Explorer face(shell.Shape, TopAbs_FACE); face.More(); face.Next()) make.Add(tool, face.Current());
  // The tolerance follows the smallest ribbon, so that the larger ones don't coarsen it: with 5
  // and 20 it is 0.01.
  const double smallest = std::ranges::min_element(_Shells, {}, &Shell::Largest)->Largest;
  TrimSewResult sewn = TrimAndSew(ShapeOf(_Body), tool, 2e-3 * smallest, _Options);
  oBadPlaces.clear();
  const auto blame = [&](const TopoDS_Shape& iCell) { oBadPlaces.push_back(FindBoxOfCell(iCell)); };
  // Exact places are preferred; the refused cells are blamed only where there are none.
  if (sewn.Shape.IsNull()) {
    for (const gp_Pnt& place : sewn.Places) oBadPlaces.emplace_back().Set(place);
    if (sewn.Places.empty()) std::ranges::for_each(sewn.Refused, blame);
    return sewn;
  }
  // Only faces that are new in the result are checked, which spares the untouched rest of the
  // body.
  const std::vector<TopoDS_Shape> faces = FindFacesOnlyIn(sewn.Shape, ShapeOf(_Body)), lost = FindLost(sewn);
  if (AreFacesValid(faces) && lost.empty()) return sewn;
  std::ranges::for_each(lost, blame);
  for (const TopoDS_Shape& face : faces)
    if (!AreFacesValid({face})) blame(face);
  // A null shape is the sign of failure that ImportBody waits for, even though the sewing itself
  // went through.
  sewn.Shape.Nullify();
  return sewn;
}

// Without the ribbons at these places. False where that leaves none, or no others.
bool FilletRibbons::LeaveOut(const std::vector<Bnd_Box>& iBadPlaces) {
  // Collects the shells that go with all their parts, since images, walls and curves are keyed by
  // such parts and have to be cleared to match.
  TopTools_IndexedMapOfShape gone;
  const auto isBad = [&](const Shell& iShell) {
    for (TopExp_Explorer edge(iShell.Shape, TopAbs_EDGE); edge.More(); edge.Next()) {
      double from = 0, to = 0;
      BRep_Tool::Range(TopoDS::Edge(edge.Current()), from, to);
      if (to - from > Precision::PConfusion()) continue;  // else it is never sewn, and has no place to be found at
      TopExp::MapShapes(iShell.Shape, gone);
      return true;
    }
    for (TopExp_Explorer face(iShell.Shape, TopAbs_FACE); face.More(); face.Next()) {
      Bnd_Box box;
      BRepBndLib::Add(face.Current(), box);
      if (std::ranges::all_of(iBadPlaces, [&](const Bnd_Box& iPlace) { return iPlace.IsOut(box); })) continue;
      TopExp::MapShapes(iShell.Shape, gone);
      return true;
    }
    return false;
  };
  // After false the caller must not sew again: either nothing changed and the result would be the
  // same, or no shell is left, and Sew needs at least one to find its smallest radius.
  if (std::erase_if(_Shells, isBad) == 0 || _Shells.empty()) return false;
  // The table is built anew, so an origin whose images are all gone drops out entirely instead of
  // keeping an empty list.
  TopTools_DataMapOfShapeListOfShape images;
  for (TopTools_DataMapOfShapeListOfShape::Iterator origin(_Images); origin.More(); origin.Next())
    for (const TopoDS_Shape& image : origin.Value()) {
      if (gone.Contains(image)) continue;
      if (!images.IsBound(origin.Key())) images.Bind(origin.Key(), {});
      images.ChangeFind(origin.Key()).Append(image);
    }
  _Images = images;
  for (int k = 1; k <= gone.Extent(); ++k) _Walls.UnBind(gone(k));
  std::erase_if(_Options.Curves, [&](const TrimSewOptions::BorderCurve& iCurve) { return gone.Contains(iCurve.Edge); });
  return true;
}

ZorBody* FilletRibbons::ImportBody(ZorTopData* iTopData, bool iHasSupportInfo, bool iIsPartial) {
  std::vector<Bnd_Box> badPlaces;
  TrimSewResult sewn = Sew(badPlaces);
  // Each round takes away at least one ribbon or ends the loop, so it can't go on for ever.
  // Without partial results the first failure gives null. Ribbons left out here are gone from this
  // object for later calls too.
  while (sewn.Shape.IsNull()) {
    if (!iIsPartial || !LeaveOut(badPlaces)) return nullptr;
    sewn = Sew(badPlaces);
  }
  TopTools_DataMapOfShapeListOfShape generated;
  WallOfEdge walls;
  // The notes name ribbon cells as they were before sewing, which may have cut or replaced them. A
  // cell without an entry stands for itself; one with an empty list has gone and is not visited.
  const auto visitImages = [&](const TopoDS_Shape& iOld, const auto& iVisit) {
    if (!sewn.Images.IsBound(iOld)) return iVisit(iOld);
    for (const TopoDS_Shape& image : sewn.Images.Find(iOld)) iVisit(image);
  };
  for (TopTools_DataMapOfShapeListOfShape::Iterator origin(_Images); origin.More(); origin.Next()) {
    TopTools_ListOfShape images;
    for (const TopoDS_Shape& cell : origin.Value()) visitImages(cell, [&](const TopoDS_Shape& iImage) { images.Append(iImage); });
    generated.Bind(origin.Key(), images);
  }
  for (WallOfEdge::Iterator track(_Walls); track.More() && iHasSupportInfo; track.Next())
    visitImages(track.Key(), [&](const TopoDS_Shape& iImage) { walls.Bind(iImage, track.Value()); });
  // Two questions are answered from separate tables: what became of the old cells, from the
  // sewing, and what the ribbons added to them, from the translated notes.
  return ImportFillet(_Body, sewn.Shape, {_Body}, {AnswerFrom(sewn.Images), AnswerFrom(generated)}, ExpectSameKind(_Body), walls,
                      iTopData);
}

// An edge that ends at a vertex of the input was made anew with that, but its curve stays.
static int FindWall(const WallOfEdge& iWalls, const TopoDS_Edge& iEdge) {
  // The edge itself is the quick way. Failing that, all tracks are compared by the identity of
  // their curve, not by its form, and 0 says that the edge is no track.
  if (const int* const wall = iWalls.Seek(iEdge)) return *wall;
  double low = 0, high = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, low, high);
  for (WallOfEdge::Iterator track(iWalls); track.More(); track.Next())
    if (BRep_Tool::Curve(TopoDS::Edge(track.Key()), low, high) == curve) return track.Value();
  return 0;
}

ZorBody* ImportFillet(ZorBody* iBody, const TopoDS_Shape& iShape, const std::vector<ZorBody*>& iInputs,
                      const ShapeHistory& iHistory, const ResultExpectation& iExpectation, const WallOfEdge& iWalls,
                      ZorTopData* iTopData) {
  if (!iTopData->GetJournal()) return ImportResult(iBody->GetFactory(), iShape, iInputs, iHistory, iExpectation, nullptr);
  // The result is first reported to a journal of its own, because its entries can't carry the wall
  // yet. They are then passed on one by one to the caller's journal with that added.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData->GetSoftwareConfiguration()));
  ZorBody* const result = ImportResult(iBody->GetFactory(), iShape, iInputs, iHistory, iExpectation, journal);
  const ZorHandle<ZorQelJournalInfo> infos[2] = {ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(101)),
                                                 ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(102))};
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
    const ZorQelJournalItem* const item = entry->CastToReportItem();
    const auto* const edge = dynamic_cast<const ZorEdge*>(item->GetConstructedObject());
    // Wall 1 takes the first info and wall 2 the second; constructed objects that aren't edges, or
    // are no track, are reported without any.
    const int wall = edge ? FindWall(iWalls, TopoDS::Edge(ShapeOf(edge))) : 0;
    iTopData->GetJournal()->Report(item->GetType(), item->GetFirstObjs(), item->GetLastObjs(), wall ? infos[wall - 1] : nullptr);
  }
  return result;
}

// A single asked edge that stayed sharp raises an error that shows all such edges, and no body is
// made. Edges that were left but not asked for don't count.
ZorBody* ImportRounded(ZorBody* iBody, const RoundedSolid& iRounded, const ZorListPtr<ZorEdge>& iAsked, bool iHasSupportInfo,
                       ZorTopData* iTopData) {
  ZorListPtr<ZorCell> left;
  for (const TopoDS_Edge& edge : iRounded.Left)
    for (ZorEdge* each : iAsked)
      if (edge.IsSame(ShapeOf(each))) left.Append(each);
  const char* reason = "no room was found for this size, try a smaller one";
  // An unchanged shape with nothing left over means that there was no sharp edge to work on, so
  // all the asked edges are shown with that reason.
  if (iRounded.Shape.IsSame(ShapeOf(iBody)) && left.Size() == 0) {
    reason = "they are smooth already";
    for (ZorEdge* each : iAsked) left.Append(each);
  }
  if (left.Size() > 0) ZorRaiseForCells(ZorErrors::TopOpIntAllGeo, left, {"edges to round or bevel", reason});

  TopTools_DataMapOfShapeListOfShape modified, generated;
  WallOfEdge walls;
  // Links marked as new are kept apart from changed cells, as the history asks for both
  // separately. An origin may have several links, whose images gather in one list.
  for (const RoundedSolid::Link& link : iRounded.Links) {
    TopTools_DataMapOfShapeListOfShape& images = link.IsNew ? generated : modified;
    if (!images.IsBound(link.Origin)) images.Bind(link.Origin, {});
    images.ChangeFind(link.Origin).Append(link.Image);
    if (link.Wall > 0 && iHasSupportInfo) walls.Bind(link.Image, link.Wall);
  }
  return ImportFillet(iBody, iRounded.Shape, {iBody}, {AnswerFrom(modified), AnswerFrom(generated)}, ExpectSameKind(iBody), walls,
                      iTopData);
}

// With both tables empty and no journal, the body comes without any account of which cell became
// which.
ZorBody* ImportTrial(ZorBody* iBody, const TopoDS_Shape& iShape) {
  return ImportResult(iBody->GetFactory(), iShape, {iBody}, {AnswerFrom({}), AnswerFrom({})}, ExpectSameKind(iBody), nullptr);
}
