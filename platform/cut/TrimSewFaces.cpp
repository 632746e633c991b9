#include <BOPAlgo_BuilderFace.hxx>
#include <BOPTools_AlgoTools2D.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepTools.hxx>
#include <ElCLib.hxx>
#include <Geom2dConvert.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_ElementarySurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <NCollection_DataMap.hxx>
#include <ProjLib.hxx>
#include <ProjLib_ProjectedCurve.hxx>
#include <ShapeConstruct_ProjectCurveOnSurface.hxx>
#include <TopExp.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Wire.hxx>

#include "cut/TrimSewRun.h"
#include "engine/EngineProgress.h"
#include "engine/SurfaceTrace.h"
#include "engine/ZorShapeParts.h"

// A curve along the seam of a closed surface that has no period belongs on the face's side.
static void MoveInto(const TopoDS_Face& iFace, const Handle(Geom2d_Curve) & ioTrace, double iMiddle) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  const bool isClosed[] = {!surface->IsUPeriodic() && surface->IsUClosed(), !surface->IsVPeriodic() && surface->IsVClosed()};
  if (!isClosed[0] && !isClosed[1]) return;
  double low[2], high[2], lowest[2], highest[2];
  BRepTools::UVBounds(iFace, low[0], high[0], low[1], high[1]);
  surface->Bounds(lowest[0], highest[0], lowest[1], highest[1]);
  const gp_Pnt2d middle = ioTrace->Value(iMiddle);
  for (const int way : {0, 1}) {
    const double whole = highest[way] - lowest[way], place = middle.Coord(way + 1), slack = 1e-3 * whole;
    if (!isClosed[way] || (place > low[way] - slack && place < high[way] + slack)) continue;
    const double turn = place < low[way] ? whole : -whole;
    if (std::min(std::abs(place - lowest[way]), std::abs(place - highest[way])) < slack)
      ioTrace->Translate(way == 0 ? gp_Vec2d(turn, 0) : gp_Vec2d(0, turn));
  }
}

// As the engine does it for booleans, but without the search for the widest gap, which takes ten times as long. Null where it
// can't. Free curves on round faces are traced: the engine would approximate them, which takes longer than the rest.
static Handle(Geom2d_Curve) ProjectOn(const TopoDS_Face& iFace, const Handle(Geom_Curve) & iCurve, double iFrom, double iTo,
                                      const Handle(ShapeAnalysis_Surface) & iFinder, const Handle(IntTools_Context) & iContext) {
  Handle(Geom2d_Curve) trace, aligned;
  if (iCurve->IsKind(STANDARD_TYPE(Geom_BSplineCurve)) && !iFinder->Surface()->IsKind(STANDARD_TYPE(Geom_Plane)))
    trace = TraceOnSurface(iFinder, iCurve, iFrom, iTo);
  if (trace.IsNull())
    ProjLib::MakePCurveOfType(
        ProjLib_ProjectedCurve(new BRepAdaptor_Surface(iFace, false), new GeomAdaptor_Curve(iCurve, iFrom, iTo)), trace);
  if (!trace.IsNull()) BOPTools_AlgoTools2D::AdjustPCurveOnFace(iFace, iFrom, iTo, trace, aligned, iContext);
  return aligned;
}

// Gives the edge a curve in the face's parameters.
void TrimSewRun::PutOn(const TopoDS_Face& iFace, const TopoDS_Edge& iEdge) {
  double from = 0, to = 0;
  Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, from, to);
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  const auto take = [&](const Handle(Geom2d_Curve) & iTrace) {
    _Builder.UpdateEdge(iEdge, iTrace, iFace, BRep_Tool::Tolerance(iEdge));
    _Builder.Range(iEdge, iFace, from, to);
  };
  double low = 0, high = 0;
  if (BRep_Tool::CurveOnSurface(iEdge, iFace, low, high).IsNull()) {
    const bool isPlain = surface->IsKind(STANDARD_TYPE(Geom_ElementarySurface));
    const Handle(Geom2d_Curve) trace = isPlain ? ProjectOn(iFace, curve, from, to, FinderOn(surface), _Context)
                                               : TraceOnSurface(FinderOn(surface), curve, from, to);
    if (!isPlain && !trace.IsNull()) MoveInto(iFace, trace, (from + to) / 2);
    if (!trace.IsNull() && (isPlain || GapBetween(surface, trace, curve, from, to) <= cornerReach * _Tolerance)) take(trace);
  }
  const auto gapOf = [&] { return GapBetween(surface, BRep_Tool::CurveOnSurface(iEdge, iFace, low, high), curve, from, to); };
  const auto project = [&] {
    Handle(Geom2d_Curve) projected;
    ShapeConstruct_ProjectCurveOnSurface projector;
    projector.Init(surface, 1e-7);
    if (projector.Perform(curve, from, to, projected) && !projected.IsNull()) take(projected);
  };
  const bool isMissing = BRep_Tool::CurveOnSurface(iEdge, iFace, low, high).IsNull();
  if (isMissing && !surface->IsKind(STANDARD_TYPE(Geom_ElementarySurface))) project();
  BOPTools_AlgoTools2D::BuildPCurveForEdgeOnFace(iEdge, iFace, _Context);  // where there is still none: that may take seconds
  double gap = gapOf();
  if (gap > 5 * _Tolerance) {  // lost its way at a seam
    project();
    gap = gapOf();
  }
  _Builder.UpdateEdge(iEdge, gap > pointGap ? 1.2 * gap : gap);  // the worst place may lie between samples
}

// Between halves of one closed surface an edge has two curves on that: its sense picks the face's own one.
Handle(Geom2d_Curve) TrimSewRun::CurveOn(const TopoDS_Face& iPlain, const TopoDS_Edge& iEdge, int iSign, double& oLow,
                                         double& oHigh) {
  const TopAbs_Orientation sense = iSign > 0 ? TopAbs_FORWARD : TopAbs_REVERSED;
  return BRep_Tool::CurveOnSurface(TopoDS::Edge(iEdge.Oriented(sense)), iPlain, oLow, oHigh);
}

// On periodic surfaces a border that leaves the old face may lie a period off: it follows on its neighbours.
void TrimSewRun::AlignBorders(const TargetFace& iFace, const TopoDS_Face& iPlain) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iPlain);
  const double periodU = surface->IsUPeriodic() ? surface->UPeriod() : 0,
               periodV = surface->IsVPeriodic() ? surface->VPeriod() : 0;
  if (periodU == 0 && periodV == 0) return;
  NCollection_DataMap<TopoDS_Shape, gp_Pnt2d, TopTools_ShapeMapHasher> known;
  const int side = SignOf(iFace.Shape);
  const auto placeOf = [&](const TopoDS_Edge& iEdge, int iSign, bool iIsLast) {
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) curve = CurveOn(iPlain, iEdge, iSign * side, from, to);
    return curve->Value(iIsLast ? to : from);
  };
  const auto learn = [&](const TopoDS_Edge& iEdge, int iSign) {
    known.Bind(TopExp::FirstVertex(iEdge), placeOf(iEdge, iSign, false));
    known.Bind(TopExp::LastVertex(iEdge), placeOf(iEdge, iSign, true));
  };
  VisitPieces(iFace, [&](const Use& iUse) {
    if (!_Pieces[iUse.Place].IsPole) learn(_Pieces[iUse.Place].Shape, iUse.Sign);
  });
  std::vector<int> left = iFace.Borders;
  const auto follow = [&](int iBorder) {
    const TopoDS_Edge& edge = _Borders[iBorder].Shape;
    const gp_Pnt2d* const atFirst = known.Seek(TopExp::FirstVertex(edge));
    const gp_Pnt2d* const wanted = atFirst ? atFirst : known.Seek(TopExp::LastVertex(edge));
    if (!wanted) return false;
    const gp_Vec2d gap(placeOf(edge, -_Borders[iBorder].Sign, !atFirst), *wanted);
    const gp_Vec2d shift(periodU > 0 ? periodU * std::round(gap.X() / periodU) : 0,
                         periodV > 0 ? periodV * std::round(gap.Y() / periodV) : 0);
    if (shift.Magnitude() > 0) {
      double from = 0, to = 0;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iPlain, from, to);
      _Builder.UpdateEdge(edge, Handle(Geom2d_Curve)::DownCast(curve->Translated(shift)), iPlain, BRep_Tool::Tolerance(edge));
      _Builder.Range(edge, iPlain, from, to);
    }
    learn(edge, -_Borders[iBorder].Sign);
    return true;
  };
  while (std::erase_if(left, follow) > 0) {
  }
}

// Edges that lie roughly on their faces may have another end there than in space: the border's curve goes on to that one, or the
// face had a gap along which areas and volumes go wrong.
void TrimSewRun::CloseCorners(const TargetFace& iFace, const TopoDS_Face& iPlain) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iPlain);
  for (const int b : iFace.Borders) {
    const Border& border = _Borders[b];
    if (border.Owner.IsNull()) continue;
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(border.Shape, iPlain, from, to);
    Handle(Geom2d_BSplineCurve) moved;
    for (const bool isEnd : {false, true}) {
      const TopoDS_Vertex vertex = isEnd ? TopExp::LastVertex(border.Shape) : TopExp::FirstVertex(border.Shape);
      const std::vector<TopoDS_Edge> neighbours = FindNeighbours(border, vertex);
      if (neighbours.empty()) continue;
      const TopoDS_Edge& next = neighbours.back();
      double low = 0, high = 0;
      const Handle(Geom2d_Curve) other = BRep_Tool::CurveOnSurface(next, iPlain, low, high);
      if (other.IsNull()) continue;
      gp_Pnt2d target = other->Value(TopExp::FirstVertex(next).IsSame(vertex) ? low : high);
      const gp_Pnt2d place = trace->Value(isEnd ? to : from);
      // At the border between halves of one closed surface the neighbour may be drawn a turn away.
      const auto toTurnOf = [](double iParam, double iNear, double iPeriod) {
        return ElCLib::InPeriod(iParam, iNear - iPeriod / 2, iNear + iPeriod / 2);
      };
      if (surface->IsUPeriodic()) target.SetX(toTurnOf(target.X(), place.X(), surface->UPeriod()));
      if (surface->IsVPeriodic()) target.SetY(toTurnOf(target.Y(), place.Y(), surface->VPeriod()));
      const double gap = surface->Value(place.X(), place.Y()).Distance(surface->Value(target.X(), target.Y()));
      if (gap < pointGap || gap > edgeReach * _Tolerance) continue;
      if (moved.IsNull())
        moved = Geom2dConvert::CurveToBSplineCurve(new Geom2d_TrimmedCurve(trace, from, to), Convert_QuasiAngular);
      moved->SetPole(isEnd ? moved->NbPoles() : 1, target);
    }
    if (moved.IsNull()) continue;
    _Builder.UpdateEdge(border.Shape, moved, iPlain, BRep_Tool::Tolerance(border.Shape));
    _Builder.Range(border.Shape, iPlain, from, to);
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(border.Shape, from, to);
    _Builder.UpdateEdge(border.Shape, 1.2 * GapBetween(surface, moved, curve, from, to));
  }
}

// On a plane the engine projects an edge without a curve there each time that it is asked for it.
void TrimSewRun::KeepTraces(const TargetFace& iFace, const TopoDS_Face& iPlain) {
  if (Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(iPlain)).IsNull()) return;
  for (const int b : iFace.Borders) {
    const TopoDS_Edge& edge = _Borders[b].Shape;
    double from = 0, to = 0;
    bool isStored = false;
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(edge, iPlain, from, to, &isStored);
    if (!isStored && !trace.IsNull()) _Builder.UpdateEdge(edge, trace, iPlain, BRep_Tool::Tolerance(edge));
  }
}

// A new border comes to a pole from its own side: the edge there begins or ends with it.
TopoDS_Edge TrimSewRun::FitPole(const TopoDS_Edge& iPole, int iSign, const TopTools_ListOfShape& iEdges,
                                const TopoDS_Face& iPlain) const {
  const TopoDS_Vertex vertex = TopExp::FirstVertex(iPole);
  std::vector<gp_Pnt2d> before, after;
  const auto placeOf = [&](const TopoDS_Edge& iEdge, bool iIsEnd) {
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(iEdge, iPlain, from, to);
    return trace->Value((iEdge.Orientation() == TopAbs_REVERSED) == iIsEnd ? from : to);
  };
  for (const TopoDS_Shape& shape : iEdges) {
    const TopoDS_Edge& edge = TopoDS::Edge(shape);
    if (BRep_Tool::Degenerated(edge)) continue;
    if (TopExp::LastVertex(edge, true).IsSame(vertex)) before.push_back(placeOf(edge, true));
    if (TopExp::FirstVertex(edge, true).IsSame(vertex)) after.push_back(placeOf(edge, false));
  }
  if (before.size() != 1 || after.size() != 1) return iPole;
  const TopoDS_Edge old = TopoDS::Edge(iPole.Oriented(iSign > 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
  const double length = before[0].Distance(after[0]), slack = 1e-6 * placeOf(old, false).Distance(placeOf(old, true));
  if (length <= slack || (placeOf(old, false).Distance(before[0]) <= slack && placeOf(old, true).Distance(after[0]) <= slack))
    return iPole;
  const gp_Pnt2d &start = iSign > 0 ? before[0] : after[0], &end = iSign > 0 ? after[0] : before[0];
  TopoDS_Edge pole;
  _Builder.MakeEdge(pole);
  _Builder.UpdateEdge(pole, new Geom2d_Line(start, gp_Vec2d(start, end)), iPlain, BRep_Tool::Tolerance(iPole));
  _Builder.Add(pole, vertex.Oriented(TopAbs_FORWARD));
  _Builder.Add(pole, vertex.Oriented(TopAbs_REVERSED));
  _Builder.Range(pole, iPlain, 0, length);
  _Builder.Degenerated(pole, true);
  return pole;
}

static bool IsInsideOut(const TopoDS_Face& iFace);

std::vector<TopoDS_Face> TrimSewRun::Rebuild(const TargetFace& iFace) {
  if (const TopoDS_Face renewed = Renew(iFace); !renewed.IsNull()) return {renewed};
  const TopoDS_Face plain = TopoDS::Face(iFace.Shape.Oriented(TopAbs_FORWARD));
  const int side = SignOf(iFace.Shape);
  TopTools_ListOfShape edges;
  TopTools_MapOfShape added, vertices;
  const auto add = [&](const TopoDS_Edge& iEdge, int iSign) {
    if (!added.Add(iEdge.Oriented(iSign * side > 0 ? TopAbs_FORWARD : TopAbs_REVERSED))) return;
    edges.Append(iEdge.Oriented(iSign * side > 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
    vertices.Add(TopExp::FirstVertex(iEdge));
    vertices.Add(TopExp::LastVertex(iEdge));
  };
  for (const int b : iFace.Borders) {
    PutOn(plain, _Borders[b].Shape);
    add(_Borders[b].Shape, -_Borders[b].Sign);
  }
  AlignBorders(iFace, plain);
  CloseCorners(iFace, plain);
  KeepTraces(iFace, plain);
  for (const Use& use : iFace.Beside)
    if (_Pieces[use.Place].Lot == Fate::Kept) add(_Pieces[use.Place].Shape, use.Sign);
  if (const TopoDS_Face face = Reborder(iFace, edges); !face.IsNull()) {
    if (IsInsideOut(face)) return {};
    return {face};
  }

  VisitPieces(iFace, [&](const Use& iUse) {
    const Piece& piece = _Pieces[iUse.Place];
    if (!piece.IsPole && piece.Lot == Fate::Kept) add(piece.Shape, iUse.Sign);
  });
  VisitPieces(iFace, [&](const Use& iUse) {
    const Piece& piece = _Pieces[iUse.Place];
    if (piece.IsPole && vertices.Contains(piece.Start)) add(FitPole(piece.Shape, iUse.Sign * side, edges, plain), iUse.Sign);
  });
  BOPAlgo_BuilderFace builder;
  builder.SetContext(_Context);
  builder.SetFace(plain);
  builder.SetShapes(edges);
  builder.Perform(EngineProgress());
  std::vector<TopoDS_Face> parts;
  for (const TopoDS_Shape& area : builder.Areas()) parts.push_back(TopoDS::Face(area.Oriented(iFace.Shape.Orientation())));
  return parts;
}

// Of a face that isn't closed: those with an end that no edge goes on from. Without any, all of its new borders.
void TrimSewRun::RefuseOpenBorders(const TargetFace& iFace) {
  if (iFace.Borders.empty()) return Refuse("face not closed", iFace.Shape);
  TopTools_DataMapOfShapeInteger balances;  // edges that leave a vertex against those that reach it
  const auto add = [&](const TopoDS_Edge& iEdge, int iSign) {
    for (const bool isEnd : {false, true}) {
      const TopoDS_Vertex vertex = isEnd ? TopExp::LastVertex(iEdge) : TopExp::FirstVertex(iEdge);
      if (!balances.IsBound(vertex)) balances.Bind(vertex, 0);
      balances.ChangeFind(vertex) += isEnd ? -iSign : iSign;
    }
  };
  for (const int border : iFace.Borders) add(_Borders[border].Shape, -_Borders[border].Sign);
  VisitPieces(iFace, [&](const Use& iUse) {
    const Piece& piece = _Pieces[iUse.Place];
    if (!piece.IsPole && piece.Lot == Fate::Kept) add(piece.Shape, iUse.Sign);
  });
  const auto isOpen = [&](int iBorder) {
    const TopoDS_Edge& edge = _Borders[iBorder].Shape;
    return balances.Find(TopExp::FirstVertex(edge)) != 0 || balances.Find(TopExp::LastVertex(edge)) != 0;
  };
  const bool isAnyOpen = std::ranges::any_of(iFace.Borders, isOpen);
  for (const int border : iFace.Borders)
    if (!isAnyOpen || isOpen(border)) Refuse("face not closed", _Borders[border].Shape);
}

// Parts go into shapes that look forward, else the builder turns them.
static TopoDS_Shape EmptyCopyOf(const TopoDS_Shape& iShape) { return iShape.EmptyCopied().Oriented(TopAbs_FORWARD); }

// The face as it was, null unless all that it has to learn of is renewed or cut edges.
TopoDS_Face TrimSewRun::Renew(const TargetFace& iFace) const {
  std::size_t renewed = 0;
  for (const Use& use : iFace.Edges) {
    const TargetEdge& edge = _Edges[use.Place];
    if (_Renewed.IsBound(edge.Shape))
      renewed++;
    else
      for (int p = edge.FirstPiece; p < edge.FirstPiece + edge.PieceCount; p++)
        if (_Pieces[p].Lot == Fate::Gone) return {};
  }
  if (iFace.Borders.size() != renewed) return {};
  TopoDS_Shape face = EmptyCopyOf(iFace.Shape);
  for (TopoDS_Iterator child(iFace.Shape, false); child.More(); child.Next()) {
    if (child.Value().ShapeType() != TopAbs_WIRE) {
      _Builder.Add(face, child.Value());
      continue;
    }
    TopoDS_Shape wire = EmptyCopyOf(child.Value());
    for (TopoDS_Iterator old(child.Value(), false); old.More(); old.Next()) {
      const TopAbs_Orientation orientation = old.Value().Orientation();
      const TargetEdge& edge = _Edges[_EdgeMap.FindIndex(old.Value()) - 1];
      if (const TopoDS_Shape* const other = _Renewed.Seek(edge.Shape))
        _Builder.Add(wire, other->Oriented(orientation));
      else
        for (int i = 0; i < edge.PieceCount; i++) {
          const int piece = edge.FirstPiece + (orientation == TopAbs_REVERSED ? edge.PieceCount - 1 - i : i);
          _Builder.Add(wire, _Pieces[piece].Shape.Oriented(orientation));
        }
    }
    wire.Closed(child.Value().Closed());
    _Builder.Add(face, wire.Oriented(child.Value().Orientation()));
  }
  return TopoDS::Face(face.Oriented(iFace.Shape.Orientation()));
}

// Whether a hole has outgrown the outer border of a flat face: two strips need more room than it has. The engine's own check
// doesn't always see that. Faces with many holes are large, and looking would take long.
static bool IsInsideOut(const TopoDS_Face& iFace) {
  constexpr int fewWires = 8;
  const TopoDS_Face plain = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  if (plain.NbChildren() < 2 || plain.NbChildren() > fewWires || Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(plain)).IsNull())
    return false;
  double area = 0;
  for (TopoDS_Iterator wire(plain); wire.More(); wire.Next()) {
    std::vector<TopoDS_Shape> loop;
    for (TopoDS_Iterator edge(wire.Value()); edge.More(); edge.Next()) loop.push_back(edge.Value());
    area += AreaWithin(loop, plain);
  }
  return area <= 0;
}

// The face with new loops of these edges, which run round its border with the tool, and its other loops as they were. Null when
// it isn't plain which edge follows which, or when it may fall apart.
TopoDS_Face TrimSewRun::Reborder(const TargetFace& iFace, const TopTools_ListOfShape& iEdges) const {
  const TopoDS_Face plain = TopoDS::Face(iFace.Shape.Oriented(TopAbs_FORWARD));
  NCollection_DataMap<TopoDS_Shape, TopoDS_Shape, TopTools_ShapeMapHasher> following;
  for (const TopoDS_Shape& edge : iEdges)
    if (!following.Bind(TopExp::FirstVertex(TopoDS::Edge(edge), true), edge)) return {};
  std::vector<TopoDS_Shape> wires;
  const auto addWire = [&](const std::vector<TopoDS_Shape>& iLoop) {
    TopoDS_Wire wire;
    _Builder.MakeWire(wire);
    for (const TopoDS_Shape& edge : iLoop) _Builder.Add(wire, edge);
    wire.Closed(true);
    wires.push_back(wire);
  };
  int outer = 0;  // loops round the face, more than before
  for (const TopoDS_Shape& edge : iEdges) {
    const TopoDS_Vertex start = TopExp::FirstVertex(TopoDS::Edge(edge), true);
    TopoDS_Vertex end = start;
    std::vector<TopoDS_Shape> loop;
    while (const TopoDS_Shape* const next = following.Seek(end)) {
      loop.push_back(*next);
      following.UnBind(end);
      end = TopExp::LastVertex(TopoDS::Edge(loop.back()), true);
    }
    if (!end.IsSame(start)) return {};
    if (loop.empty()) continue;
    outer += AreaWithin(loop, plain) > 0;
    addWire(loop);
  }
  TopTools_MapOfShape beside;
  for (const Use& use : iFace.Beside) beside.Add(_Edges[_Pieces[use.Place].Origin].Shape);
  for (TopoDS_Iterator wire(plain); wire.More(); wire.Next()) {
    if (wire.Value().ShapeType() != TopAbs_WIRE) return {};
    std::vector<TopoDS_Shape> loop;
    bool isKept = true, hasPole = false;
    for (TopoDS_Iterator edge(wire.Value()); edge.More(); edge.Next()) {
      const TargetEdge& old = _Edges[_EdgeMap.FindIndex(edge.Value()) - 1];
      hasPole = hasPole || old.Curve.IsNull();
      loop.push_back(edge.Value());
      isKept = isKept && !beside.Contains(old.Shape) && _Pieces[old.FirstPiece].Lot == Fate::Kept;
    }
    if (isKept)
      wires.push_back(wire.Value());
    else if (hasPole)
      return {};
    else
      outer -= AreaWithin(loop, plain) > 0;
  }
  if (outer != 0) return {};
  TopoDS_Shape face = EmptyCopyOf(plain);
  for (const TopoDS_Shape& wire : wires) _Builder.Add(face, wire);
  _Builder.NaturalRestriction(TopoDS::Face(face), false);
  return TopoDS::Face(face.Oriented(iFace.Shape.Orientation()));
}
