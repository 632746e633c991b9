#include "offset/MovedSkin.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepTools.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomLProp_SLProps.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorShapeParts.h"
#include "stream/ZorWatchedRun.h"

namespace {

constexpr double TangentAngle = 0.01;  // below it two faces count as tangent
constexpr double SurfaceReserve = 4;   // ways by which a spline surface goes on beyond its border
constexpr double GrowthReserve = 2;    // the same where borders grow: a longer one bends more
constexpr double NewReserve = 1;       // the same for surfaces that take the place of others
constexpr double CurvatureMargin = 1e-6;
constexpr double TightBend = 0.7;        // way times curvature from which a spline's own ripples count
constexpr double RoughDeviation = 0.01;  // in ways, by which a round surface may then miss it

// The edges of a wire in their order; those that have none, as the wire holds them.
std::vector<TopoDS_Edge> OrderedEdges(const TopoDS_Wire& iWire, const TopoDS_Face& iFace) {
  std::vector<TopoDS_Edge> edges;
  for (BRepTools_WireExplorer edge(iWire, iFace); edge.More(); edge.Next()) edges.push_back(edge.Current());
  if (std::ssize(edges) == iWire.NbChildren()) return edges;
  edges.clear();
  for (TopoDS_Iterator edge(iWire); edge.More(); edge.Next()) edges.push_back(TopoDS::Edge(edge.Value()));
  return edges;
}

// A face as it leaves one of its edges.
struct Leaf {
  int Face;
  gp_Dir Into, Out;  // the face, the matter
  // The turn about the edge to another face, through the matter or through the space beside it.
  double FindTurn(const Leaf& iOther, bool iIsOutwards) const {
    const double turn = std::atan2((iIsOutwards ? Out : -Out) * iOther.Into, Into * iOther.Into);
    return turn > 0 ? turn : turn + 2 * M_PI;
  }
};

// A little way into the face, since two of them may touch each other along their edge.
Leaf LeaveEdge(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, int iNumber, double iWay) {
  double low = 0, high = 0;
  gp_XY place = BRep_Tool::CurveOnSurface(iEdge, iFace, low, high)->Value((low + high) / 2).XY();
  const BRepAdaptor_Surface surface(iFace, false);
  gp_Pnt point;
  gp_Vec du, dv, along;
  surface.D1(place.X(), place.Y(), point, du, dv);
  BRepAdaptor_Curve(iEdge).D1((low + high) / 2, point, along);
  const gp_Vec normal = du ^ dv, out = iFace.Orientation() == TopAbs_REVERSED ? -normal : normal;
  const gp_Vec into = gp_Vec(gp_Dir(iEdge.Orientation() == TopAbs_REVERSED ? along ^ out : out ^ along)) * iWay;
  place += gp_XY((into ^ dv) * normal, (du ^ into) * normal) / normal.SquareMagnitude();
  return {iNumber, gp_Vec(point, surface.Value(place.X(), place.Y())), out};
}

}  // namespace

// Where an edge lies on a recognised surface, as a polyline over the parameters that it had on the spline.
Handle(Geom2d_Curve) LayOnSheet(const MovedSheet& iSheet, const MovedEdge& iEdge, const MovedSide& iSide) {
  constexpr int count = 24;
  TColgp_Array1OfPnt2d poles(0, count);
  TColStd_Array1OfReal knots(0, count);
  TColStd_Array1OfInteger multiplicities(0, count);
  multiplicities.Init(1);
  multiplicities(0) = multiplicities(count) = 2;
  gp_XY place = iSheet.Middle;
  poles.Init(place);
  for (int i = 0; i <= count; i++) knots(i) = iSide.First + (iSide.Last - iSide.First) * i / count;
  if (!iEdge.IsPole) {
    const auto lay = [&](int iPole) {
      iSheet.FindFoot(iEdge.Curve->Value(iEdge.First + (iEdge.Last - iEdge.First) * iPole / count).XYZ(), place);
      poles(iPole) = place;
    };
    place = iSheet.FindPlace(iEdge.Curve->Value((iEdge.First + iEdge.Last) / 2).XYZ());
    lay(count / 2);  // from the middle on, so that ends at poles follow
    const gp_XY middle = place;
    for (int i = count / 2 + 1; i <= count; i++) lay(i);
    place = middle;
    for (int i = count / 2 - 1; i >= 0; i--) lay(i);
  }
  return new Geom2d_BSplineCurve(poles, knots, multiplicities, 1);
}

MovedSkin::MovedSkin(const TopoDS_Shape& iSkin, const FaceMoves& iMoves)
    : _Moves(iMoves), _IsSolid(TopExp_Explorer(iSkin, TopAbs_SOLID).More()), _Reach(iMoves.Reach) {
  TopTools_IndexedMapOfShape faces, edges, vertices;
  TopExp::MapShapes(iSkin, TopAbs_FACE, faces);
  TopExp::MapShapes(iSkin, TopAbs_EDGE, edges);
  TopExp::MapShapes(iSkin, TopAbs_VERTEX, vertices);
  ReadVertices(vertices);
  ReadEdges(edges, vertices);
  for (int i = 1; i <= faces.Extent(); i++) {
    MovedFace& face = Faces.emplace_back();
    face.Old = TopoDS::Face(faces(i));
    face.Sheet.Move = iMoves.Offset(face.Old);
    face.GoesOnAlone = iMoves.GoesOnAlone && iMoves.GoesOnAlone(face.Old);
    _Reach = std::max(_Reach, std::abs(face.Sheet.Move));
  }
  if (_IsSolid && !KeepsRest()) PartTouchingEdges(iSkin, faces);
  for (int face = 0; face < std::ssize(Faces); face++) {
    ZorGoOn();
    ReadSurface(Faces[face]);
    ReadLoops(face, edges);
  }
  for (MovedEdge& edge : Edges) {
    edge.IsDead = edge.Sides[0].Face < 0;
    if (!edge.IsDead) Classify(edge);
    edge.IsHeld = MayBeHeld(edge);
  }
  for (int face = 0; face < std::ssize(Faces); face++) {
    if (!Faces[face].IsTightInPart) continue;
    Faces[face].IsVanishing = IsSliver(face);
    if (!Faces[face].IsVanishing) Refuse("curvature", {face}, OffsetRefusal::Curved);
  }
  SignGrowths();
  const int vertexCount = static_cast<int>(Vertices.size());
  for (int vertex = 0; vertex < vertexCount; vertex++) SplitFans(vertex);
  if (iMoves.Growth)
    for (int vertex = 0; vertex < vertexCount; vertex++) EndGrowth(vertex);
  for (int vertex = 0; vertex < std::ssize(Vertices); vertex++) Vertices[vertex].IsDead = EdgesAt(vertex).empty();
}

TopoDS_Shape MovedSkin::Run() {
  if (!Reason.empty() || !Settle()) return {};
  _IsSettled = true;
  return Build();
}

TopoDS_Shape MovedSkin::Run(std::vector<MovedFace> iFaces, std::vector<MovedEdge> iEdges, std::vector<MovedVertex> iVertices) {
  Faces = std::move(iFaces);
  Edges = std::move(iEdges);
  Vertices = std::move(iVertices);
  _Star.clear();
  Reason.clear();
  Blamed.clear();
  return Build();
}

void MovedSkin::RefuseCorner(int iVertex) {
  Refuse("corner", {});
  for (const int face : FacesAt(iVertex)) Blamed.push_back(face);
}

void MovedSkin::Refuse(const char* iReason, std::initializer_list<int> iFaces, OffsetRefusal iRefusal) {
  Reason = iReason;
  Refusal = iRefusal;
  for (const int face : iFaces)
    if (face >= 0) Blamed.push_back(face);
}

void MovedSkin::ReadVertices(const TopTools_IndexedMapOfShape& iVertices) {
  for (int i = 1; i <= iVertices.Extent(); i++) {
    const TopoDS_Shape& shape = iVertices(i);
    MovedVertex& vertex = Vertices.emplace_back();
    vertex.Old = vertex.Now = BRep_Tool::Pnt(TopoDS::Vertex(shape)).XYZ();
    vertex.Gap = BRep_Tool::Tolerance(TopoDS::Vertex(shape));
    vertex.Origins = {shape};
  }
}

void MovedSkin::ReadEdges(const TopTools_IndexedMapOfShape& iEdges, const TopTools_IndexedMapOfShape& iVertices) {
  for (int i = 1; i <= iEdges.Extent(); i++) {
    const TopoDS_Shape& shape = iEdges(i);
    MovedEdge& edge = Edges.emplace_back();
    _EdgeNumbers.Bind(shape, i - 1);
    const TopoDS_Edge old = TopoDS::Edge(shape.Oriented(TopAbs_FORWARD));
    edge.Old = {shape};
    TopoDS_Vertex first, last;
    TopExp::Vertices(old, first, last);
    edge.Ends[0] = iVertices.FindIndex(first) - 1;
    edge.Ends[1] = iVertices.FindIndex(last) - 1;
    edge.IsPole = BRep_Tool::Degenerated(old);
    if (edge.IsPole) {
      BRep_Tool::Range(old, edge.First, edge.Last);
    } else {
      edge.Curve = BRep_Tool::Curve(old, edge.First, edge.Last);
      if (const EdgeGuide guide = _Moves.Guide ? _Moves.Guide(old) : EdgeGuide(); !guide.Curve.IsNull()) {
        edge.IsGuided = true;
        edge.Curve = guide.Curve;
        edge.First = guide.First;
        edge.Last = guide.Last;
        for (const int end : {0, 1}) Vertices[edge.Ends[end]].Now = guide.Curve->Value(end == 0 ? guide.First : guide.Last).XYZ();
      }
      edge.IsElementary = GeomAdaptor_Curve(edge.Curve).GetType() <= GeomAbs_Parabola;
    }
    edge.Places[0] = edge.First;
    edge.Places[1] = edge.Last;
    edge.Growth = _Moves.Growth ? _Moves.Growth(TopoDS::Edge(shape)) : 0;
    _Reach = std::max(_Reach, edge.Growth);
  }
}

// A spline that approximates a round surface bends now more, now less than that one: while it moves by most of the radius this
// grows beyond all measure.
Handle(Geom_Surface) MovedSkin::Recognise(const MovedFace& iFace, const Handle(Geom_Surface) & iSurface,
                                          const ParamBox& iBox) const {
  Handle(Geom_Surface) known = RecogniseSurface(iSurface, iBox);
  if (!known.IsNull() || iFace.Sheet.Move == 0) return known;
  GeomLProp_SLProps shape(iSurface, 2, 1e-9);
  for (int i = 1; i < 6; i++)
    for (int j = 1; j < 6; j++) {
      const gp_XY place = iBox.At(i / 6., j / 6.);
      shape.SetParameters(place.X(), place.Y());
      if (shape.IsCurvatureDefined() &&
          std::abs(iFace.Sheet.Move) * std::max(std::abs(shape.MinCurvature()), std::abs(shape.MaxCurvature())) > TightBend)
        return RecogniseSurface(iSurface, iBox, RoughDeviation * std::abs(iFace.Sheet.Move));
    }
  return known;
}

void MovedSkin::ReadSurface(MovedFace& ioFace) {
  Handle(Geom_Surface) surface = BRep_Tool::Surface(ioFace.Old);
  while (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface)) surface = trimmed->BasisSurface();
  ParamBox box{};
  BRepTools::UVBounds(ioFace.Old, box.LowU, box.HighU, box.LowV, box.HighV);
  MovedSheet& sheet = ioFace.Sheet;
  sheet.Middle = box.At(0.5, 0.5);
  sheet.Side = ioFace.Old.Orientation() == TopAbs_REVERSED ? -1 : 1;
  Handle(Geom_Surface) known = _Moves.Surface ? _Moves.Surface(ioFace.Old) : nullptr;
  ioFace.IsReplaced = !known.IsNull();
  ioFace.Asked = known;
  if (known.IsNull() && !_Moves.KeepsParameters) known = Recognise(ioFace, surface, box);
  if (!known.IsNull()) {
    gp_Pnt point;
    gp_Vec du, dv;
    surface->D1(sheet.Middle.X(), sheet.Middle.Y(), point, du, dv);
    MovedSheet recognised;
    recognised.Set(known);
    gp_XY place;
    const gp_XYZ normal = recognised.FindFoot(point.XYZ(), place).Normal;
    ioFace.IsRecognised = true;
    if (!ioFace.IsReplaced) ioFace.Deviation = FindDeviation(*surface, box, known);
    ioFace.IsTurned = (du ^ dv).XYZ() * normal < 0;
    if (ioFace.IsTurned) sheet.Side = -sheet.Side;
    surface = known;
    sheet.Middle = place;
  }
  const double reserve = ioFace.IsReplaced ? NewReserve : _Moves.Growth ? GrowthReserve : SurfaceReserve;
  sheet.Set(ExtendSurface(surface, reserve * _Reach, _Moves.Surface && known.IsNull() ? std::optional(box) : std::nullopt));
  if (sheet.Move != 0) CheckCurvature(static_cast<int>(&ioFace - Faces.data()), box);
}

void MovedSkin::CheckCurvature(int iFace, const ParamBox& iBox) {
  MovedFace& face = Faces[iFace];
  if (face.Sheet.Type() == GeomAbs_Plane) return;
  GeomLProp_SLProps shape(BRep_Tool::Surface(face.Old), 2, 1e-9);
  BRepTopAdaptor_FClass2d border(face.Old, 1e-7);
  const double way = face.Old.Orientation() == TopAbs_REVERSED ? -face.Sheet.Move : face.Sheet.Move;
  const int first = face.Sheet.HasTip() ? 0 : 1;  // what bends little may be narrow
  int tight = 0, all = 0;
  for (int i = first; i <= 6 - first; i++)
    for (int j = first; j <= 6 - first; j++) {
      const gp_XY place = iBox.At(i / 6., j / 6.);
      if (border.Perform(gp_Pnt2d(place)) == TopAbs_OUT) continue;
      shape.SetParameters(place.X(), place.Y());
      if (!shape.IsCurvatureDefined()) continue;
      all++;
      tight += way * shape.MaxCurvature() >= 1 - CurvatureMargin || way * shape.MinCurvature() >= 1 - CurvatureMargin;
    }
  face.IsVanishing = tight > 0 && tight == all;
  face.IsTightInPart = tight > 0 && tight < all && !face.Sheet.HasTip();
}

// Where fillets meet they may leave a sliver between two edges, a spline with ripples that bend tightly but mean nothing. Whether
// the faces beside it would close over it by themselves: each goes on to the edge of the other one.
bool MovedSkin::IsSliver(int iFace) const {
  constexpr double middle = 4, touching = 0.3;  // they cross about a quarter as far from it; the angle between them
  const MovedFace& face = Faces[iFace];
  if (face.Loops.size() != 1 || face.Loops.front().size() != 2) return false;
  const MovedEdge* const edges[] = {&Edges[face.Loops.front()[0].Edge], &Edges[face.Loops.front()[1].Edge]};
  if (std::ranges::any_of(edges, [](const MovedEdge* iEdge) { return iEdge->IsPole || iEdge->IsFree(); })) return false;
  const auto besideOf = [&](const MovedEdge& iEdge) { return iEdge.Sides[iEdge.Sides[0].Face == iFace ? 1 : 0]; };
  return std::ranges::all_of(std::array{0, 1}, [&](int iSide) {
    const MovedSide beside = besideOf(*edges[iSide]);
    const MovedEdge& other = *edges[1 - iSide];
    const MovedSheet& sheet = Faces[beside.Face].Sheet;
    return std::ranges::all_of(std::array{0.25, 0.5, 0.75}, [&](double iRatio) {
      const gp_XYZ point = OnGuide(other, other.First + iRatio * (other.Last - other.First)).Point;
      gp_XY place = beside.At(iRatio);
      const MovedSheet::Foot foot = sheet.FindFoot(point, place);
      const gp_XYZ normal = Faces[besideOf(other).Face].Sheet.Normal(besideOf(other).At(iRatio));
      return (point - foot.Point).Modulus() < middle * HighestMiss() && (foot.Normal - normal).Modulus() < touching;
    });
  });
}

// Where a solid touches itself along an edge, that becomes two: between faces with space between them if they move there, else
// between those with matter between them.
void MovedSkin::PartTouchingEdges(const TopoDS_Shape& iSolid, const TopTools_IndexedMapOfShape& iFaces) {
  constexpr double aside = 0.01;
  TopTools_IndexedDataMapOfShapeListOfShape neighbours;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, neighbours);
  for (int i = 1; i <= neighbours.Extent(); i++) {
    if (neighbours(i).Extent() != 4) continue;
    std::vector<Leaf> leaves;
    double way = 0;
    for (const TopoDS_Shape& shape : neighbours(i)) {
      const int face = iFaces.FindIndex(shape) - 1;
      for (const TopoDS_Edge& edge : EdgesIn(shape))
        if (edge.IsSame(neighbours.FindKey(i))) leaves.push_back(LeaveEdge(edge, Faces[face].Old, face, aside * _Reach));
      way += Faces[face].Sheet.Move;
    }
    if (leaves.size() != 4) continue;
    const auto next = std::min_element(leaves.begin() + 1, leaves.end(), [&](const Leaf& iOne, const Leaf& iOther) {
      return leaves.front().FindTurn(iOne, way > 0) < leaves.front().FindTurn(iOther, way > 0);
    });
    const int edge = _EdgeNumbers.Find(neighbours.FindKey(i));
    for (const Leaf& leaf : leaves)
      if (leaf.Face != leaves.front().Face && leaf.Face != next->Face)
        _PartedEdges[{edge, leaf.Face}] = static_cast<int>(Edges.size());
    Edges.push_back(MovedEdge(Edges[edge]));
  }
}

// Where a skin touches itself along an edge, that counts twice, each time between faces that run along it in opposite ways.
// Beside new surfaces such places mostly stay.
int MovedSkin::FindFreeEdge(int iEdge, int iFace, int iWay) {
  if (const auto parted = _PartedEdges.find({iEdge, iFace}); parted != _PartedEdges.end()) return parted->second;
  if (!_Moves.Surface) return iEdge;
  const auto isFree = [&](int iNumber) {
    const auto& sides = Edges[iNumber].Sides;
    return sides[1].Face < 0 && (sides[0].Face < 0 || _FirstWays[iNumber] == -iWay);
  };
  int free = iEdge;
  if (!isFree(iEdge)) {
    const auto [twin, isNew] = _EdgeTwins.try_emplace(iEdge, static_cast<int>(Edges.size()));
    free = twin->second;
    if (isNew) {
      Edges.push_back(MovedEdge(Edges[iEdge]));
      Edges.back().Sides[0] = Edges.back().Sides[1] = {};
    }
  }
  if (Edges[free].Sides[0].Face < 0) _FirstWays[free] = iWay;
  return free;
}

// An edge with the same face on both sides, which joins two loops to one or ends within the face, bounds nothing.
void MovedSkin::CloseSlit(int iEdge, std::vector<std::vector<MovedUse>>& ioLoops) {
  Edges[iEdge].Sides[0] = {};
  for (std::vector<MovedUse>& loop : ioLoops) {
    const auto first = std::ranges::find(loop, iEdge, &MovedUse::Edge);
    if (first == loop.end()) continue;
    const auto second = std::find_if(first + 1, loop.end(), [&](const MovedUse& iUse) { return iUse.Edge == iEdge; });
    if (second == loop.end()) continue;
    const std::vector<MovedUse> between(first + 1, second);
    loop.erase(first, second + 1);
    ioLoops.push_back(between);
    return;
  }
}

void MovedSkin::ReadLoops(int iFace, const TopTools_IndexedMapOfShape& iEdges) {
  MovedFace& face = Faces[iFace];
  const TopoDS_Face old = TopoDS::Face(face.Old.Oriented(TopAbs_FORWARD));
  for (TopoDS_Iterator wire(old); wire.More(); wire.Next()) {
    if (wire.Value().ShapeType() != TopAbs_WIRE) continue;
    std::vector<MovedUse> loop;
    std::vector<int> slits;
    for (const TopoDS_Edge& shape : OrderedEdges(TopoDS::Wire(wire.Value()), old)) {
      if (shape.Orientation() > TopAbs_REVERSED) continue;  // a slit
      const int number = FindFreeEdge(iEdges.FindIndex(shape) - 1, iFace, SignOf(shape) * SignOf(face.Old));
      MovedEdge& edge = Edges[number];
      if (edge.IsPole && face.IsRecognised && !face.Sheet.IsPole(Vertices[edge.Ends[0]].Old)) continue;  // of the spline alone
      if (edge.Sides[1].Face >= 0) Refuse("edge of more than two faces", {iFace});
      loop.push_back({number, shape.Orientation() == TopAbs_FORWARD});
      if (edge.Sides[0].Face == iFace && !edge.IsPole) {
        if (BRep_Tool::IsClosed(shape, old)) Refuse("closed face", {iFace});
        slits.push_back(number);
        continue;
      }
      face.Gap = std::max({face.Gap, BRep_Tool::Tolerance(shape), BRep_Tool::Tolerance(TopExp::FirstVertex(shape)),
                           BRep_Tool::Tolerance(TopExp::LastVertex(shape))});
      MovedSide& side = edge.Sides[edge.Sides[0].Face < 0 ? 0 : 1];
      side.Face = iFace;
      side.Curve = BRep_Tool::CurveOnSurface(shape, old, side.First, side.Last);
      if (side.Curve.IsNull()) return Refuse("edge without a curve on its surface", {iFace});
      if (face.IsRecognised || edge.IsGuided) side.Curve = LayOnSheet(face.Sheet, edge, side);
      for (const int end : {0, 1}) Vertices[edge.Ends[end]].Places.emplace(iFace, side.At(end));
    }
    if (face.IsTurned) {
      std::ranges::reverse(loop);
      for (MovedUse& use : loop) use.IsForward = !use.IsForward;
    }
    std::vector<std::vector<MovedUse>> loops{loop};
    for (const int slit : slits) CloseSlit(slit, loops);
    for (const std::vector<MovedUse>& part : loops)
      if (!part.empty()) face.Loops.push_back(part);
  }
}

void MovedSkin::Classify(MovedEdge& ioEdge) const {
  ioEdge.IsSmooth = false;
  if (ioEdge.IsPole || ioEdge.IsFree() || MeetsElsewhere(ioEdge)) return;
  const auto normalOn = [&](const MovedSide& iSide, double iRatio) { return Faces[iSide.Face].Sheet.Normal(iSide.At(iRatio)); };
  const auto isTangent = [&](double iSense) {
    return std::ranges::all_of(std::array{0.1, 0.5, 0.9}, [&](double iRatio) {
      return (normalOn(ioEdge.Sides[0], iRatio) - normalOn(ioEdge.Sides[1], iRatio) * iSense).Modulus() < TangentAngle;
    });
  };
  // Faces that stay may also touch back to back, as a bore and the floor below it.
  ioEdge.IsSmooth = isTangent(1) || (_Moves.Surface && isTangent(-1));
}

// Whether one face has got another surface that stands off the edge. What its angle to the other face is there tells nothing.
bool MovedSkin::MeetsElsewhere(const MovedEdge& iEdge) const {
  constexpr double middle = 0.5;
  if (iEdge.IsGuided || Faces[iEdge.Sides[0].Face].IsReplaced == Faces[iEdge.Sides[1].Face].IsReplaced) return false;
  const gp_XYZ point = OnGuide(iEdge, iEdge.First + middle * (iEdge.Last - iEdge.First)).Point;
  return std::ranges::any_of(iEdge.Sides, [&](const MovedSide& iSide) {
    return Faces[iSide.Face].IsReplaced && !Faces[iSide.Face].Sheet.Value(iSide.At(middle)).IsEqual(point, HighestMiss());
  });
}

// Away from the face, as seen along normal x tangent.
void MovedSkin::SignGrowths() {
  for (const MovedFace& face : Faces)
    for (const auto& loop : face.Loops)
      for (const MovedUse& use : loop) {
        MovedEdge& edge = Edges[use.Edge];
        if (!edge.IsFree())
          edge.Growth = 0;
        else if (use.IsForward == (face.Sheet.Side > 0))
          edge.Growth = -edge.Growth;
      }
}
