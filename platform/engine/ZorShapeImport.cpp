/*
 * Turns shapes of the geometry engine into cells of one factory, from the bottom up: a solid asks
 * for its faces, a face for its edges, an edge for its vertices. Each step looks first for a cell
 * already bound to the shape, then for a known cell that the shape stands for, and builds a new
 * one only when both fail. AddKnownBody has to run before ImportBody, as it fills the tables which
 * that search reads. New objects go through Own into a list, which the destructor removes unless
 * Keep has emptied it.
 */
#include "engine/ZorShapeImport.h"

#include <BRepTools_WireExplorer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_CurveRepresentation.hxx>
#include <BRep_ListIteratorOfListOfCurveRepresentation.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_Surface.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <numeric>

#include "engine/ZorCellShape.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "system/ZorNamedErrors.h"

namespace {

// A renewed shape has the tolerance of the one it stands for, up to this share.
constexpr double toleranceSlack = 1.001;

// The default argument is evaluated at the call, so the error carries the place of the caller and
// not of this function.
[[noreturn]] void RaiseBroken(const std::source_location& iPlace = std::source_location::current()) {
  ZorRaise({ZorErrors::TopOpInNonConnectedBody, iPlace});
}

// A shape that stands inside a cell, not around it, bounds it from both sides.
std::vector<int> SidesOf(const TopoDS_Shape& iShape) {
  // Two entries make the callers add two uses of one cell with opposite signs.
  if (iShape.Orientation() == TopAbs_INTERNAL || iShape.Orientation() == TopAbs_EXTERNAL) return {1, -1};
  return {SignOf(iShape)};
}

// Members of the importer have to write ::Keep for this one, because the member Keep() hides the
// name.
template <class T>
void Keep(const T* iCell, const TopoDS_Shape& iShape) {
  // Stored forward, since the direction belongs to each use of a cell and is multiplied in there.
  iCell->GetShapeCache().Put(new TopoDS_Shape(iShape.Oriented(TopAbs_FORWARD)));
}

// The edge with the vertices that stand for its end cells.
TopoDS_Edge WithEnds(const TopoDS_Edge& iEdge, const TopoDS_Shape& iFirst, const TopoDS_Shape& iLast) {
  // With the edge forward, its first vertex is the one at the low end of the range. IsSame ignores
  // orientation, so only the identity and place of the vertices count.
  const TopoDS_Edge forward = TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD));
  // An edge that has the right ends already is returned as it is. A copy gets a new TShape and
  // would no longer be IsSame with the edge in the faces around it.
  if (TopExp::FirstVertex(forward).IsSame(iFirst) && TopExp::LastVertex(forward).IsSame(iLast)) return forward;
  TopoDS_Edge copy = TopoDS::Edge(forward.EmptyCopied());
  BRep_Builder().Add(copy, iFirst.Oriented(TopAbs_FORWARD));
  BRep_Builder().Add(copy, iLast.Oriented(TopAbs_REVERSED));
  return copy;
}

// Faces came and went beside an edge that stays: their surfaces are held by its own curves alone.
void ForgetCurvesOnGoneSurfaces(BRep_ListOfCurveRepresentation& ioCurves) {
  // A surface is gone when its reference count is no higher than the number of handles this list
  // accounts for. It is taken by reference because a handle of its own here would raise the count
  // by one.
  const auto isGone = [&](const Handle(Geom_Surface) & surface) {
    int holders = 0;
    for (const Handle(BRep_CurveRepresentation) & curve : ioCurves) {
      if (curve->IsCurveOnSurface() || curve->IsRegularity()) holders += curve->Surface() == surface;
      if (curve->IsRegularity()) holders += curve->Surface2() == surface;
    }
    return surface->GetRefCount() == holders;
  };
  // Remove moves the iterator on to the next entry by itself, so Next is called only when the
  // entry stays. The count is taken anew for each entry, because every removal lowers both sides
  // of the comparison.
  for (BRep_ListIteratorOfListOfCurveRepresentation curve(ioCurves); curve.More();)
    if (curve.Value()->IsCurveOnSurface() && isGone(curve.Value()->Surface()))
      ioCurves.Remove(curve);
    else
      curve.Next();
}

// What a renewed edge has learnt about its new neighbours, the standing one must know too.
void LearnCurves(const TopoDS_Edge& ioStanding, const TopoDS_Edge& iRenewed) {
  // The list belongs to the TShape, so the change is seen by every shape that shares this edge.
  BRep_ListOfCurveRepresentation& known = static_cast<BRep_TEdge*>(ioStanding.TShape().get())->ChangeCurves();
  ForgetCurvesOnGoneSurfaces(known);
  for (const Handle(BRep_CurveRepresentation) & curve : static_cast<BRep_TEdge*>(iRenewed.TShape().get())->Curves()) {
    // Two entries are the same when they speak of the same surfaces at the same places. One that
    // has nothing to do with a surface, such as the curve in space, matches whatever is known, so
    // it is not added a second time.
    const auto isSame = [&](const Handle(BRep_CurveRepresentation) & iOther) {
      if (curve->IsRegularity())
        return iOther->IsRegularity(curve->Surface(), curve->Surface2(), curve->Location(), curve->Location2());
      return !curve->IsCurveOnSurface() || iOther->IsCurveOnSurface(curve->Surface(), curve->Location());
    };
    // A copy, so that the two edges do not share one representation and a later change to one
    // leaves the other alone.
    if (std::none_of(known.begin(), known.end(), isSame)) known.Append(curve->Copy());
  }
}

// The engine leaves splines where a straight edge runs on a plane. Without them it makes lines as it needs them.
void DropSplinesOnPlanes(const TopoDS_Edge& ioEdge) {
  double low = 0, high = 0;
  // An edge without a curve in space leaves here too, since the cast of a null handle is null.
  if (Handle(Geom_Line)::DownCast(BRep_Tool::Curve(ioEdge, low, high)).IsNull()) return;
  BRep_ListOfCurveRepresentation& curves = static_cast<BRep_TEdge*>(ioEdge.TShape().get())->ChangeCurves();
  for (BRep_ListIteratorOfListOfCurveRepresentation curve(curves); curve.More();) {
    // All three must hold: a curve on a surface, that surface a plane, and the curve a spline.
    // Lines on planes and splines on curved surfaces stay.
    const bool isSpline = curve.Value()->IsCurveOnSurface() && !Handle(Geom_Plane)::DownCast(curve.Value()->Surface()).IsNull() &&
                          !Handle(Geom2d_BSplineCurve)::DownCast(curve.Value()->PCurve()).IsNull();
    if (isSpline)
      curves.Remove(curve);
    else
      curve.Next();
  }
}

// Whether they lie in different periods of one surface, or the new one in two: its faces lie on both sides of the seam.
bool HasOtherPeriod(const TopoDS_Edge& iStanding, const TopoDS_Edge& iRenewed) {
  // Both curves are measured at the low end of the standing edge, which is fair only when the two
  // edges have the same limits. FindTwin compares the limits before it calls this.
  double low = 0, high = 0;
  BRep_Tool::Range(iStanding, low, high);
  const auto& known = static_cast<const BRep_TEdge*>(iStanding.TShape().get())->Curves();
  for (const Handle(BRep_CurveRepresentation) & curve : static_cast<const BRep_TEdge*>(iRenewed.TShape().get())->Curves()) {
    if (!curve->IsCurveOnSurface()) continue;
    const Handle(Geom_Surface)& surface = curve->Surface();
    if (!surface->IsUPeriodic() && !surface->IsVPeriodic()) continue;
    const double period = surface->IsUPeriodic() ? surface->UPeriod() : surface->VPeriod();
    for (const Handle(BRep_CurveRepresentation) & other : known) {
      // A standing edge that has curves for both sides of the seam fits either period, so it is no
      // obstacle.
      if (!other->IsCurveOnSurface(surface, curve->Location()) || other->IsCurveOnClosedSurface()) continue;
      // On a cylinder with period 6.28, curves at u = 0.1 and u = 6.38 lie 6.28 apart, more than
      // 3.14, so the standing edge can't serve. Curves in the same period differ by far less than
      // half of it.
      if (curve->IsCurveOnClosedSurface() || other->PCurve()->Value(low).Distance(curve->PCurve()->Value(low)) > period / 2)
        return true;
    }
  }
  return false;
}

// Twice the area that a polygon in the parameter plane goes round, positive when it lies on the left.
double MeasureTurn(const TopoDS_Wire& iWire, const TopoDS_Face& iFace) {
  // Samples the edges in the order of the wire and adds up the cross products of neighbouring
  // points. The order matters here, hence the wire explorer and not a plain iterator.
  std::vector<gp_Pnt2d> corners;
  for (BRepTools_WireExplorer edge(iWire, iFace); edge.More(); edge.Next()) {
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge.Current(), iFace, from, to);
    if (curve.IsNull()) RaiseBroken();
    // A reversed edge is walked from its high end to its low one, so that the points follow the
    // wire.
    if (SignOf(edge.Current()) < 0) std::swap(from, to);
    // The end of an edge is left out because the next edge starts there. Four points are enough
    // for a circle made of one edge: with radius 1 they span a square and give 4, twice its area.
    for (const double ratio : {0.0, 0.25, 0.5, 0.75}) corners.push_back(curve->Value(from + ratio * (to - from)));
  }
  double turn = 0;
  for (std::size_t i = 0; i < corners.size(); i++) turn += corners[i].XY() ^ corners[(i + 1) % corners.size()].XY();
  return turn;
}

// The outer one first, the others in their order.
std::vector<TopoDS_Wire> WiresOf(const TopoDS_Face& iFace) {
  std::vector<TopoDS_Wire> wires;
  for (TopoDS_Iterator part(iFace); part.More(); part.Next())
    if (part.Value().ShapeType() == TopAbs_WIRE) wires.push_back(TopoDS::Wire(part.Value()));
  // A single wire has no rival, so nothing is measured and its curves need not even be there.
  if (wires.size() < 2) return wires;
  std::vector<double> turns;
  for (const TopoDS_Wire& wire : wires) turns.push_back(MeasureTurn(wire, iFace));
  // In a face seen forward the outer wire runs with the matter on its left and gives a positive
  // value, while holes run the other way and give negative ones. The face passed in must therefore
  // be forward.
  const auto outer = std::max_element(turns.begin(), turns.end()) - turns.begin();
  // Rotating just the part up to the outer wire leaves the order of the rest: A, B, C with C
  // outside becomes C, A, B.
  std::rotate(wires.begin(), wires.begin() + outer, wires.begin() + outer + 1);
  return wires;
}

// With the sign turned round it gives the vertex where a use starts, which is how the chain test
// in ImportLoops calls it.
ZorVertex* EndOf(const ZorEdge* iEdge, int iSign) { return iSign > 0 ? iEdge->GetEndVertex() : iEdge->GetStartVertex(); }

// The iterator applies the orientation and place of the parent to each child. A caller that wants
// the children's signs free of the parent's has to orient the parent forward first.
std::vector<TopoDS_Shape> ChildrenOf(const TopoDS_Shape& iShape) {
  std::vector<TopoDS_Shape> children;
  for (TopoDS_Iterator child(iShape); child.More(); child.Next()) children.push_back(child.Value());
  return children;
}

// What bounds a face or volume, whatever the order.
using Border = std::vector<std::pair<const ZorCell*, int>>;
// The order by address has no meaning of its own; it only makes two borders with the same entries
// equal. A cell that bounds from both sides stands in it twice, with 1 and -1.
Border Sorted(Border iBorder) {
  std::ranges::sort(iBorder);
  return iBorder;
}

}  // namespace

// Goes backwards because later objects are built on earlier ones: a face goes before its edges, an
// edge before its vertices. An import that ends in an error cleans up after itself this way.
ZorShapeImport::~ZorShapeImport() {
  for (auto object = _Made.rbegin(); object != _Made.rend(); ++object) _Factory->Remove(*object, 1);
}

// The map compares shapes with IsSame, so a face and its reversed twin find the same cell. Callers
// have to add the sign themselves.
ZorCell* ZorShapeImport::Find(const TopoDS_Shape& iShape) const {
  ZorCell* const* const found = _Cells.Seek(iShape);
  return found ? *found : nullptr;
}

// Volumes are only bound to their shapes here; ImportVolume finds them again through the faces
// they hold.
void ZorShapeImport::AddKnownBody(const ZorBody* iBody) {
  TopLoc_Location place;
  double low = 0, high = 0;
  for (ZorCell* cell : iBody->GetCells()) {
    const TopoDS_Shape& shape = ShapeOf(cell);
    if (!_Cells.Bind(shape, cell)) continue;  // of an earlier body too
    if (cell->GetDimension() == 0) {
      // The coordinates are the key as they are, without any tolerance: a vertex that has moved by
      // the last digit is a different one.
      const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(shape));
      _KnownVertices[{point.X(), point.Y(), point.Z()}].push_back(static_cast<ZorVertex*>(cell));
    } else if (cell->GetDimension() == 1) {
      auto* const edge = static_cast<ZorEdge*>(cell);
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(shape), place, low, high);
      _KnownEdges(curve.get(), place).push_back(edge);
      // Edge curves may refer to other edge curves; the innermost reference is the curve that can
      // be shared.
      ZorCurve* reference = edge->GetEdgeCurve()->GetReferenceCurve();
      while (const auto* nested = dynamic_cast<const ZorEdgeCurve*>(reference)) reference = nested->GetReferenceCurve();
      // A curve given on a surface is not recorded, so ImportCurve makes a curve in space when it
      // first needs one there.
      if (!dynamic_cast<ZorPCurve*>(reference)) _Curves(curve.get(), place) = reference;
    } else if (cell->GetDimension() == 2) {
      auto* const face = static_cast<ZorFace*>(cell);
      const Handle(Geom_Surface) surface = BRep_Tool::Surface(TopoDS::Face(shape), place);
      _KnownFaces(surface.get(), place).push_back(face);
      // Entered twice, under the geometry of the shape with its place and under the engine's
      // surface of the cell without one. ImportSurface then finds it whichever of the two a new
      // face carries.
      _Surfaces(surface.get(), place) = face->GetSurface();
      _Surfaces(EngineSurfaceOf(face->GetSurface()).get(), {}) = face->GetSurface();
    }
  }
}

ZorBody* ZorShapeImport::ImportBody(const TopoDS_Shape& iShape) {
  // Known cells whose own shapes are in the result are marked before anything is imported.
  // Otherwise a new shape met earlier could claim such a cell as its twin, and two shapes would
  // stand for one cell.
  for (const TopAbs_ShapeEnum kind : {TopAbs_SOLID, TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX})
    for (const TopoDS_Shape& shape : PartsOfKind(iShape, kind))
      if (const ZorCell* const known = Find(shape)) _Taken.insert(known);

  ZorBody* const body = Own(_Factory->CreateBody());
  // Loose faces are put aside, as which of them form a shell is clear only when all are known.
  // Their shells come after the other domains of the body.
  std::vector<TopoDS_Shape> looseFaces;
  for (const TopoDS_Shape& part : PartsOf(iShape))
    if (part.ShapeType() == TopAbs_FACE)
      looseFaces.push_back(part);
    else
      ImportPart(part, body);
  ImportLooseFaces(looseFaces, body);
  return body;
}

void ZorShapeImport::ImportPart(const TopoDS_Shape& iPart, ZorBody* ioBody) {
  const TopAbs_ShapeEnum kind = iPart.ShapeType();
  std::vector<TopoDS_Shape> shapes = {iPart};
  // A shell or wire is taken apart into its faces or edges, which then carry its orientation as
  // well. Any other part is imported as the one shape it is.
  if (kind == TopAbs_SHELL || kind == TopAbs_WIRE) shapes = ChildrenOf(iPart);
  // An empty shell or wire adds no domain.
  if (shapes.empty()) return;
  if (kind == TopAbs_SHELL) return ioBody->AddDomain(Own(_Builder.CreateShell(ImportSides(shapes))));

  ZorDomain* const domain = Own(_Builder.CreateDomain(kind == TopAbs_SOLID ? 3 : kind == TopAbs_VERTEX ? 0 : 1));
  for (const TopoDS_Shape& shape : shapes) {
    ZorCell* cell = nullptr;
    if (kind == TopAbs_SOLID)
      cell = ImportVolume(shape);
    else if (kind == TopAbs_VERTEX)
      cell = ImportVertex(TopoDS::Vertex(shape));
    else
      cell = ImportEdge(TopoDS::Edge(shape));
    // The orientation of the shape is corrected by whether the cell runs as its own shape does: a
    // reversed edge whose cell runs against its shape gives -1 * -1 = 1.
    domain->AddCell(cell, static_cast<short>(SignOf(shape) * SenseOfShape(cell)));
  }
  domain->Complete();
  ioBody->AddDomain(domain);
}

// Faces that hang together over edges make one shell, in the order of their first faces.
void ZorShapeImport::ImportLooseFaces(const std::vector<TopoDS_Shape>& iFaces, ZorBody* ioBody) {
  // Each face starts as a group of its own and points at itself. Groups are then joined through
  // the edges that two faces share.
  std::vector<std::size_t> group(iFaces.size());
  std::iota(group.begin(), group.end(), 0);
  const auto rootOf = [&](std::size_t iFace) {
    while (group[iFace] != iFace) iFace = group[iFace];
    return iFace;
  };
  std::unordered_map<const ZorCell*, std::size_t> firstFaces;
  for (std::size_t i = 0; i < iFaces.size(); i++)
    for (const ZorCell* edge : ImportFace(TopoDS::Face(iFaces[i]))->GetBoundary()) {
      // try_emplace keeps the first face that came with an edge, so every later face with that
      // edge is joined to it.
      const std::size_t other = rootOf(firstFaces.try_emplace(edge, i).first->second), own = rootOf(i);
      // The higher root hangs under the lower, so the root of a group is its first face. If faces
      // 0 and 2 of three share an edge, the groups become 0, 1, 0 and the shells {0, 2} and {1}.
      group[std::max(own, other)] = std::min(own, other);
    }
  for (std::size_t first = 0; first < iFaces.size(); first++) {
    if (group[first] != first) continue;
    std::vector<TopoDS_Shape> members;
    for (std::size_t i = first; i < iFaces.size(); i++)
      if (rootOf(i) == first) members.push_back(iFaces[i]);
    // The faces have been imported above, so ImportSides finds their cells and makes no second
    // ones.
    ioBody->AddDomain(Own(_Builder.CreateShell(ImportSides(members))));
  }
}

// The solid is read forward; its own orientation is added by ImportPart, where the volume enters
// its domain.
ZorVolume* ZorShapeImport::ImportVolume(const TopoDS_Shape& iSolid) {
  if (ZorCell* const known = Find(iSolid)) return static_cast<ZorVolume*>(known);
  std::vector<std::vector<ZorCellUse>> shells;
  bool isExact = true;
  for (const TopoDS_Shape& shell : ChildrenOf(iSolid.Oriented(TopAbs_FORWARD))) {
    if (shell.ShapeType() != TopAbs_SHELL) continue;
    const std::vector<TopoDS_Shape> faces = ChildrenOf(shell);
    shells.push_back(ImportSides(faces));
    // Find can't fail here, as ImportSides has just bound each face. The solid can be kept for the
    // cell only if every face in it is also the shape of its own cell.
    for (const TopoDS_Shape& face : faces) isExact &= ShapeOf(Find(face)).IsSame(face);
  }
  if (shells.empty()) RaiseBroken();
  if (shells.size() > 1) {
    // The outer shell is the one round all others.
    const auto size = [](const std::vector<ZorCellUse>& iShell) {
      ZorMathBox box;
      for (const ZorCellUse& use : iShell) box.AddInside(use.Cell->GetBoundingBox());
      return box.Volume();
    };
    // Boxes are compared, not true volumes: a hollow is enclosed by the outer shell, so its box is
    // smaller. The rotation then puts the outer shell first and leaves the others in order.
    const auto outer = std::ranges::max_element(shells, {}, size);
    std::rotate(shells.begin(), outer, outer + 1);
  }
  ZorVolume* volume = FindTwin(shells);
  if (!volume) {
    ZorListPtr<ZorDomain> domains;
    for (const std::vector<ZorCellUse>& shell : shells) domains.Append(Own(_Builder.CreateShell(shell)));
    volume = Own(_Builder.CreateVolume(domains));
    if (isExact) ::Keep(volume, iSolid);
  }
  _Cells.Bind(iSolid, volume);
  return volume;
}

// A forward face whose cell runs as its shape does gives one use with -1. A face inside the matter
// gives two, with -1 and 1.
std::vector<ZorCellUse> ZorShapeImport::ImportSides(const std::vector<TopoDS_Shape>& iFaces) {
  std::vector<ZorCellUse> uses;
  for (const TopoDS_Shape& shape : iFaces) {
    if (shape.ShapeType() != TopAbs_FACE) RaiseBroken();
    ZorFace* const face = ImportFace(TopoDS::Face(shape));
    // Here, and where shapes are made for cells, the engine's outward normals become normals into the matter.
    for (const int side : SidesOf(shape)) uses.push_back({face, static_cast<short>(-side * SenseOfShape(face)), nullptr});
  }
  return uses;
}

ZorFace* ZorShapeImport::ImportFace(const TopoDS_Face& iFace) {
  if (ZorCell* const known = Find(iFace)) return static_cast<ZorFace*>(known);
  // Seen forward, the signs of the edges refer to the surface itself. Whoever uses the face adds
  // its orientation.
  const TopoDS_Face shape = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  // The loops come before the search for a twin, because a twin is recognised by its edge cells.
  const std::vector<Loop> loops = ImportLoops(shape);
  ZorFace* face = FindTwin(shape, loops);
  if (!face) {
    ZorSurface* const surface = ImportSurface(shape);
    ZorListPtr<ZorDomain> domains;
    bool isExact = true;
    for (const Loop& loop : loops) {
      std::vector<ZorCellUse> uses;
      for (const Use& use : loop) {
        AddSurfaceCurves(use, shape, surface);
        uses.push_back({use.Edge, static_cast<short>(use.Sign * SenseOfShape(use.Edge)), nullptr});
        // Comparing the edges covers their vertices too: an edge whose ends were replaced was
        // copied by WithEnds and is no longer the same.
        isExact &= ShapeOf(use.Edge).IsSame(use.Shape);
      }
      domains.Append(Own(_Builder.CreateWire(uses)));
    }
    face = Own(_Builder.CreateFace(surface, 1, domains));
    for (const TopoDS_Shape& inner : ChildrenOf(shape)) {
      if (inner.ShapeType() != TopAbs_VERTEX) continue;
      ZorVertex* const vertex = ImportVertex(TopoDS::Vertex(inner));
      face->AddInnerVertex(vertex);
      isExact &= ShapeOf(vertex).IsSame(inner);
    }
    if (isExact) ::Keep(face, shape);
  }
  _Cells.Bind(iFace, face);
  return face;
}

std::vector<ZorShapeImport::Loop> ZorShapeImport::ImportLoops(const TopoDS_Face& iFace) {
  // Each edge has to end at the vertex cell where the next one starts, and the last where the
  // first starts. An edge alone in a loop has to close on itself.
  const auto isChain = [](const Loop& loop) {
    for (std::size_t i = 0; i < loop.size(); i++) {
      const Use& next = loop[(i + 1) % loop.size()];
      if (EndOf(loop[i].Edge, loop[i].Sign * SenseOfShape(loop[i].Edge)) !=
          EndOf(next.Edge, -next.Sign * SenseOfShape(next.Edge)))
        return false;
    }
    return true;
  };
  const auto append = [&](const TopoDS_Shape& iEdge, Loop& ioLoop) {
    const TopoDS_Edge& edge = TopoDS::Edge(iEdge);
    if (BRep_Tool::Degenerated(edge)) return;  // at a pole a loop goes on from the same vertex
    ZorEdge* const cell = ImportEdge(edge);
    // An edge inside the face is added with 1 and then -1, so its loop runs there and back.
    for (const int side : SidesOf(edge)) ioLoop.push_back({cell, side, edge});
  };

  std::vector<Loop> loops;
  for (const TopoDS_Wire& wire : WiresOf(iFace)) {
    Loop border;
    for (TopoDS_Iterator edge(wire); edge.More(); edge.Next()) {
      // Border edges of a wire gather in one loop; an edge inside the face gets a loop of its own
      // and stays out of the chain test.
      if (SidesOf(edge.Value()).size() == 1) {
        append(edge.Value(), border);
      } else {
        append(edge.Value(), loops.emplace_back());
      }
    }
    if (border.empty()) continue;
    // The stored order is used when it already forms a chain. Only otherwise is the engine asked
    // to walk the wire.
    if (!isChain(border)) {
      Loop ordered;
      for (BRepTools_WireExplorer edge(wire, iFace); edge.More(); edge.Next()) append(edge.Current(), ordered);
      // A different number of edges means that the walk is incomplete. The stored order is then
      // tried backwards, which serves a wire whose edges were stored against its direction.
      if (ordered.size() != border.size()) {  // the engine has stopped at the pole of a spline
        ordered = border;
        std::ranges::reverse(ordered);
      }
      if (!isChain(ordered)) RaiseBroken();
      border = ordered;
    }
    loops.push_back(border);
  }
  // A face that no edge bounds can't be expressed as loops.
  if (loops.empty()) RaiseBroken();
  return loops;
}

ZorSurface* ZorShapeImport::ImportSurface(const TopoDS_Face& iFace) {
  TopLoc_Location place;
  const Handle(Geom_Surface) geometry = BRep_Tool::Surface(iFace, place);
  if (geometry.IsNull()) RaiseBroken();
  // A reference into the table, so that the new surface below is stored there too. The key is the
  // geometry before it is placed, while the surface itself is made from the placed one.
  ZorSurface*& surface = _Surfaces(geometry.get(), place);
  if (!surface) surface = Own(_Factory->CreateEngineSurface(MakeEngineRef(BRep_Tool::Surface(iFace))));
  return surface;
}

// An edge curve holds a curve for each surface beside its edges; two, the left one first, where a surface meets itself.
void ZorShapeImport::AddSurfaceCurves(const Use& iUse, const TopoDS_Face& iFace, ZorSurface* iSurface) {
  ZorEdgeCurve* const edgeCurve = iUse.Edge->GetEdgeCurve();
  // A seam edge comes twice in a loop; its first use has added the curves of both sides already.
  if (edgeCurve->GetPCurve(iSurface)) return;
  const bool isClosed = BRep_Tool::IsClosed(iUse.Shape, iFace);
  for (const TopAbs_Orientation side : {TopAbs_FORWARD, TopAbs_REVERSED}) {
    if (side == TopAbs_REVERSED && !isClosed) break;
    double low = 0, high = 0;
    // For an edge on a seam the engine picks one of the two curves by the orientation of the edge,
    // so each side is asked for in turn.
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(iUse.Shape.Oriented(side)), iFace, low, high);
    if (curve.IsNull()) RaiseBroken();
    ZorPCurve* const pCurve = Own(_Factory->CreateEnginePCurve(MakeEngineRef(curve), iSurface, {low, high}));
    edgeCurve->AddMember({pCurve, pCurve->GetLimits(), 1});
  }
}

ZorCurve* ZorShapeImport::ImportCurve(const TopoDS_Edge& iEdge, ZorMathInterval& oRange) {
  TopLoc_Location place;
  const Handle(Geom_Curve) geometry = BRep_Tool::Curve(iEdge, place, oRange.Low, oRange.High);
  if (geometry.IsNull()) RaiseBroken();
  ZorCurve*& curve = _Curves(geometry.get(), place);
  // A curve made for one edge may be too short for another on the same geometry. One with limits 0
  // to 5 can't serve an edge from 4 to 8; a new curve then takes its place in the table, and the
  // earlier edges keep theirs.
  if (curve && curve->GetLimits().GetLow().GetValue() <= oRange.Low && curve->GetLimits().GetHigh().GetValue() >= oRange.High)
    return curve;
  // The geometry may be shared by shapes at other places, so a placed copy is made and the
  // original is left alone.
  const Handle(Geom_Curve) placed = place.IsIdentity() ? geometry : Handle(Geom_Curve)::DownCast(geometry->Transformed(place));
  return curve = Own(_Factory->CreateEngineCurve(MakeEngineRef(placed), oRange));
}

ZorEdge* ZorShapeImport::ImportEdge(const TopoDS_Edge& iEdge) {
  if (ZorCell* const known = Find(iEdge)) return static_cast<ZorEdge*>(known);
  const TopoDS_Edge shape = TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD));
  const TopoDS_Vertex first = TopExp::FirstVertex(shape), last = TopExp::LastVertex(shape);
  if (first.IsNull() || last.IsNull()) RaiseBroken();
  // The vertices come first: an edge can have a twin only if its ends became the vertices of that
  // twin.
  ZorVertex *const start = ImportVertex(first), *const end = ImportVertex(last);
  ZorEdge* edge = FindTwin(shape, start, end);
  if (!edge) {
    // Changes the incoming shape itself, before any face reads its curves on surfaces.
    DropSplinesOnPlanes(shape);
    ZorMathInterval range;
    ZorCurve* const curve = ImportCurve(shape, range);
    ZorListVal<ZorEdgeCurveMember> members;
    members.Append({curve, ZorCrvLimits(curve->CreateParam(range.Low), curve->CreateParam(range.High)), 1});
    ZorEdgeCurve* const edgeCurve = Own(_Factory->CreateEdgeCurve(members, BRep_Tool::Tolerance(shape)));
    edge =
        Own(_Builder.CreateEdge(edgeCurve, 1, start, edgeCurve->CreateParam(range.Low), end, edgeCurve->CreateParam(range.High)));
    ::Keep(edge, WithEnds(shape, ShapeOf(start), ShapeOf(end)));
  } else {
    // The known edge keeps its shape, which so far lacks the curves on the surfaces of its new
    // faces.
    LearnCurves(TopoDS::Edge(ShapeOf(edge)), shape);
  }
  _Cells.Bind(iEdge, edge);
  return edge;
}

ZorVertex* ZorShapeImport::ImportVertex(const TopoDS_Vertex& iVertex) {
  if (ZorCell* const known = Find(iVertex)) return static_cast<ZorVertex*>(known);
  ZorVertex* vertex = FindTwin(iVertex);
  if (!vertex) {
    vertex = Own(_Builder.CreateVertex(FromEngine(BRep_Tool::Pnt(iVertex))));
    ::Keep(vertex, iVertex);
  }
  _Cells.Bind(iVertex, vertex);
  return vertex;
}

ZorVertex* ZorShapeImport::FindTwin(const TopoDS_Vertex& iVertex) {
  // Without a known body there is nothing to stand for. The other searches for twins use the same
  // test.
  if (_KnownVertices.empty()) return nullptr;
  const gp_Pnt point = BRep_Tool::Pnt(iVertex);
  const auto found = _KnownVertices.find({point.X(), point.Y(), point.Z()});
  if (found == _KnownVertices.end()) return nullptr;
  // The tolerance may exceed the known one by a thousandth: 1.0005e-7 passes against 1e-7, 2e-7
  // does not. The insertion must stay last, since it claims the cell and may happen only when all
  // else fits; a second vertex at the same point then gets the next candidate or a new cell.
  for (ZorVertex* known : found->second)
    if (BRep_Tool::Tolerance(iVertex) <= toleranceSlack * BRep_Tool::Tolerance(TopoDS::Vertex(ShapeOf(known))) &&
        _Taken.insert(known).second)
      return known;
  return nullptr;
}

ZorEdge* ZorShapeImport::FindTwin(const TopoDS_Edge& iEdge, const ZorVertex* iStart, const ZorVertex* iEnd) {
  if (_KnownVertices.empty()) return nullptr;
  TopLoc_Location place;
  double low = 0, high = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, place, low, high);
  for (ZorEdge* known : _KnownEdges(curve.get(), place)) {
    const TopoDS_Edge& shape = TopoDS::Edge(ShapeOf(known));
    double knownLow = 0, knownHigh = 0;
    BRep_Tool::Range(shape, knownLow, knownHigh);
    // The new ends are given in the direction of its shape. A known cell that runs against its own
    // shape has them the other way round.
    const bool runsSame = SenseOfShape(known) == 1;
    if ((runsSame ? known->GetStartVertex() : known->GetEndVertex()) == iStart &&
        (runsSame ? known->GetEndVertex() : known->GetStartVertex()) == iEnd &&
        std::max(std::abs(low - knownLow), std::abs(high - knownHigh)) <= Precision::PConfusion() &&
        BRep_Tool::Tolerance(iEdge) <= toleranceSlack * BRep_Tool::Tolerance(shape) && !HasOtherPeriod(shape, iEdge) &&
        _Taken.insert(known).second)
      return known;
  }
  return nullptr;
}

ZorFace* ZorShapeImport::FindTwin(const TopoDS_Face& iFace, const std::vector<Loop>& iLoops) {
  if (_KnownVertices.empty()) return nullptr;
  TopLoc_Location place;
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace, place);
  Border border;
  for (const Loop& loop : iLoops)
    for (const Use& use : loop) border.emplace_back(use.Edge, use.Sign);
  border = Sorted(border);
  for (ZorFace* known : _KnownFaces(surface.get(), place)) {
    Border other;
    // Undoes the factors that were multiplied in when the face was built. An edge with sign -1 and
    // sense -1 is stored as 1, and 1 * -1 gives -1 again, the sign that a loop of the new face
    // has.
    for (const ZorDomain* loop : known->GetOwnDomains())
      for (const ZorDomain::Entry& entry : loop->GetEntries())
        other.emplace_back(entry.Cell, entry.Orientation * SenseOfShape(entry.Cell) * SenseOfShape(known));
    if (border == Sorted(other) && _Taken.insert(known).second) return known;
  }
  return nullptr;
}

// A solid whose faces are all those of a known one.
ZorVolume* ZorShapeImport::FindTwin(const std::vector<std::vector<ZorCellUse>>& iShells) {
  Border border;
  for (const std::vector<ZorCellUse>& shell : iShells)
    for (const ZorCellUse& use : shell) border.emplace_back(use.Cell, use.Orientation);
  border = Sorted(border);
  // A volume with the same border must hold the first face as well, so it is enough to look at the
  // holders of that one.
  for (const ZorDomain* holder : iShells.front().front().Cell->GetHolders()) {
    auto* const volume = dynamic_cast<ZorVolume*>(holder->GetOwner());
    // A shell may also belong directly to a body, and then its owner is no volume.
    if (!volume) continue;
    Border other;
    for (const ZorDomain* shell : volume->GetOwnDomains())
      for (const ZorDomain::Entry& entry : shell->GetEntries()) other.emplace_back(entry.Cell, entry.Orientation);
    if (border == Sorted(other)) return volume;
  }
  return nullptr;
}

ZorCell* ZorShapeImport::FindKnownUnder(const ZorCell* iNew) {
  if (iNew->GetDimension() == 0) {
    const ZorMathPoint& point = static_cast<const ZorVertex*>(iNew)->GetMathPoint();
    const auto found = _KnownVertices.find({point.X, point.Y, point.Z});
    // Takes the first vertex there, whether or not the result holds it already, and claims
    // nothing.
    return found == _KnownVertices.end() ? nullptr : found->second.front();
  }
  if (iNew->GetDimension() != 1) return nullptr;
  TopLoc_Location place;
  double low = 0, high = 0, knownLow = 0, knownHigh = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(ShapeOf(iNew)), place, low, high);
  for (ZorEdge* known : _KnownEdges(curve.get(), place)) {
    BRep_Tool::Range(TopoDS::Edge(ShapeOf(known)), knownLow, knownHigh);
    // The ranges must share more than a point. New 2 to 5 and known 4 to 9 overlap by 1 and match;
    // known 5 to 9 only touches and does not.
    if (std::min(high, knownHigh) - std::max(low, knownLow) > Precision::PConfusion()) return known;
  }
  return nullptr;
}

ZorBody* ImportMade(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape) {
  const DividedShape divided = DivideClosed(iShape);
  if (divided.Shape.IsNull()) return nullptr;
  // No body is made known, so shapes are matched only among themselves. Without the call to Keep,
  // leaving this function would remove the body that it returns.
  ZorShapeImport import(iFactory);
  ZorBody* const body = import.ImportBody(divided.Shape);
  import.Keep();
  return body;
}
