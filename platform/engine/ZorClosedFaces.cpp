#include <Adaptor3d_CurveOnSurface.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Curve2d.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepLib.hxx>
#include <BRepLib_ValidateEdge.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <ShapeBuild_ReShape.hxx>
#include <ShapeFix_Edge.hxx>
#include <ShapeUpgrade_ShapeDivideClosed.hxx>
#include <ShapeUpgrade_ShapeDivideClosedEdges.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Wire.hxx>
#include <memory>
#include <optional>
#include <ranges>

#include "engine/CleanOutlines.h"
#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"

namespace {

// A dividing line joins its neighbours without a kink; without the mark for it drafts of the pieces fail.
constexpr double smoothSeamAngle = 1e-4;

using PieceFinder = std::function<void(const TopoDS_Shape&, TopTools_ListOfShape&)>;

void KeepAsItIs(const TopoDS_Shape& iOld, TopTools_ListOfShape& oPieces) { oPieces.Append(iOld); }

bool IsClosedEdge(const TopoDS_Edge& iEdge) {
  if (BRep_Tool::Degenerated(iEdge)) return false;
  TopoDS_Vertex first, last;
  TopExp::Vertices(iEdge, first, last);
  return !first.IsNull() && first.IsSame(last);
}

// A seam is the one edge that a face holds twice with two curves on its surface.
bool HasSeam(const TopoDS_Face& iFace) {
  std::vector<const void*> met;
  for (TopoDS_Iterator wire(iFace); wire.More(); wire.Next()) {
    if (wire.Value().ShapeType() != TopAbs_WIRE) continue;
    for (TopoDS_Iterator edge(wire.Value()); edge.More(); edge.Next()) met.push_back(edge.Value().TShape().get());
  }
  std::sort(met.begin(), met.end());
  if (std::adjacent_find(met.begin(), met.end()) == met.end()) return false;
  for (const TopoDS_Edge& edge : EdgesIn(iFace))
    if (BRepTools::IsReallyClosed(edge, iFace)) return true;
  return false;
}

struct ClosedParts {
  std::vector<TopoDS_Face> Faces;
  bool HasClosedEdges = false;
  bool IsEmpty() const { return Faces.empty() && !HasClosedEdges; }
};
ClosedParts FindClosedParts(const TopoDS_Shape& iShape) {
  ClosedParts closed;
  for (const TopoDS_Face& face : FacesIn(iShape)) {
    if (HasSeam(face)) closed.Faces.push_back(face);
    if (closed.HasClosedEdges) continue;
    for (const TopoDS_Edge& edge : EdgesIn(face)) closed.HasClosedEdges |= IsClosedEdge(edge);
  }
  return closed;
}

// Lines over the face half a period away from its seams.
void AddDividingLines(const TopoDS_Face& iFace, TopTools_ListOfShape& ioLines) {
  std::optional<double> seamU, seamV;
  for (const TopoDS_Edge& edge : EdgesIn(iFace)) {
    if (!BRepTools::IsReallyClosed(edge, iFace)) continue;
    double first = 0, last = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iFace, first, last);
    const gp_Pnt2d start = curve->Value(first), end = curve->Value(last);
    if (std::abs(start.X() - end.X()) < std::abs(start.Y() - end.Y()))
      seamU = start.X();
    else
      seamV = start.Y();
  }
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  double lowU = 0, highU = 0, lowV = 0, highV = 0, faceLowU = 0, faceHighU = 0, faceLowV = 0, faceHighV = 0;
  surface->Bounds(lowU, highU, lowV, highV);
  BRepTools::UVBounds(iFace, faceLowU, faceHighU, faceLowV, faceHighV);

  const auto opposite = [](double iParam, double iLow, double iHigh) {
    const double half = (iHigh - iLow) / 2;
    return iParam + half > iHigh ? iParam - half : iParam + half;
  };
  const auto addLine = [&](const Handle(Geom_Curve) & iCurve, double iFrom, double iTo) {
    if (!iCurve->IsPeriodic()) {
      iFrom = std::max(iFrom, iCurve->FirstParameter());
      iTo = std::min(iTo, iCurve->LastParameter());
    }
    ioLines.Append(BRepBuilderAPI_MakeEdge(iCurve, iFrom, iTo).Edge());
  };
  if (seamU) addLine(surface->UIso(opposite(*seamU, lowU, highU)), faceLowV, faceHighV);
  if (seamV) addLine(surface->VIso(opposite(*seamV, lowV, highV)), faceLowU, faceHighU);
}

// What the context puts in the place of a shape.
PieceFinder PiecesIn(const Handle(ShapeBuild_ReShape) & iContext) {
  return [iContext](const TopoDS_Shape& iOld, TopTools_ListOfShape& oPieces) {
    const TopoDS_Shape image = iContext->Apply(iOld);
    for (const TopoDS_Shape& piece : PartsOfKind(image, iOld.ShapeType())) oPieces.Append(piece);
  };
}

// The vertex that took in an old one and the end of a line, which the splitter doesn't tell. None if the old one is still there.
TopTools_ListOfShape FindMerged(const TopoDS_Vertex& iOld, const TopoDS_Shape& iSplit) {
  TopTools_ListOfShape merged;
  const std::vector<TopoDS_Shape> vertices = PartsOfKind(iSplit, TopAbs_VERTEX);
  if (std::ranges::any_of(vertices, [&](const TopoDS_Shape& iNew) { return iNew.IsSame(iOld); })) return merged;
  for (const TopoDS_Shape& vertex : vertices) {
    const TopoDS_Vertex& other = TopoDS::Vertex(vertex);
    const double reach = BRep_Tool::Tolerance(iOld) + BRep_Tool::Tolerance(other);
    if (merged.IsEmpty() && BRep_Tool::Pnt(iOld).Distance(BRep_Tool::Pnt(other)) <= reach) merged.Append(other);
  }
  return merged;
}

// Each closed face is cut alone, since the lines may run over what lies beside it; its neighbours take the pieces of its border.
DividedShape CutAlongLines(const TopoDS_Shape& iShape, const std::vector<TopoDS_Face>& iClosedFaces) {
  const Handle(ShapeBuild_ReShape) context = new ShapeBuild_ReShape;
  for (const TopoDS_Face& closed : iClosedFaces) {
    // A neighbour may have cut its border.
    const TopoDS_Face face = TopoDS::Face(context->Apply(closed.Oriented(TopAbs_FORWARD)));
    TopTools_ListOfShape arguments, lines;
    arguments.Append(face);
    AddDividingLines(face, lines);
    BRepAlgoAPI_Splitter splitter;
    splitter.SetArguments(arguments);
    splitter.SetTools(lines);
    splitter.SetNonDestructive(true);
    splitter.Build(EngineProgress());
    if (splitter.HasErrors()) return {};
    for (const TopAbs_ShapeEnum kind : {TopAbs_VERTEX, TopAbs_EDGE})
      for (const TopoDS_Shape& part : PartsOfKind(face, kind)) {
        TopTools_ListOfShape pieces = splitter.Modified(part);
        if (pieces.IsEmpty() && kind == TopAbs_VERTEX) pieces = FindMerged(TopoDS::Vertex(part), splitter.Shape());
        if (pieces.IsEmpty()) continue;
        // What is replaced once more must not lie in a compound within a compound: edges would lose such vertices.
        TopoDS_Shape replacement = pieces.First().Oriented(TopAbs_FORWARD);
        if (pieces.Size() > 1) {
          TopoDS_Compound several;
          BRep_Builder().MakeCompound(several);
          for (const TopoDS_Shape& piece : pieces) BRep_Builder().Add(several, piece.Oriented(TopAbs_FORWARD));
          replacement = several;
        }
        context->Replace(part.Oriented(TopAbs_FORWARD), replacement);
      }
    context->Replace(face, splitter.Shape());
  }
  return {context->Apply(iShape), PiecesIn(context)};
}

// For solids that hang together, or with themselves, over common edges: cut one by one, their pieces don't fit.
DividedShape CutTogether(const TopoDS_Shape& iShape, const std::vector<TopoDS_Face>& iClosedFaces) {
  TopTools_ListOfShape arguments, lines;
  arguments.Append(iShape);
  for (const TopoDS_Face& face : iClosedFaces) AddDividingLines(face, lines);
  const auto splitter = std::make_shared<BRepAlgoAPI_Splitter>();
  splitter->SetArguments(arguments);
  splitter->SetTools(lines);
  splitter->SetNonDestructive(true);
  splitter->Build(EngineProgress());
  if (splitter->HasErrors()) return {};
  return {WithoutLooseEdges(splitter->Shape()), [splitter](const TopoDS_Shape& iOld, TopTools_ListOfShape& oPieces) {
            const TopTools_ListOfShape& images = splitter->Modified(iOld);
            if (images.IsEmpty()) oPieces.Append(iOld);
            for (const TopoDS_Shape& image : images) oPieces.Append(image);
          }};
}

// Whether more than two faces meet at an edge.
bool HasCrowdedEdges(const TopoDS_Shape& iShape) {
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, faces);
  return std::any_of(faces.begin(), faces.end(), [](const TopTools_ListOfShape& iFaces) { return iFaces.Size() > 2; });
}

// Runs one of the engine's dividers. A cut shape comes back as what holds its pieces.
template <class Divider>
DividedShape Divide(const TopoDS_Shape& iShape) {
  Divider divider(iShape);
  divider.SetNbSplitPoints(1);
  divider.Perform();
  return {divider.Result(), PiecesIn(divider.GetContext())};
}

DividedShape Chain(const DividedShape& iFirst, const DividedShape& iSecond) {
  return {iSecond.Shape,
          [first = iFirst.Pieces, second = iSecond.Pieces](const TopoDS_Shape& iOld, TopTools_ListOfShape& oPieces) {
            TopTools_ListOfShape between;
            first(iOld, between);
            for (const TopoDS_Shape& piece : between) second(piece, oPieces);
          }};
}

// A piece may stray from its faces a little further than the tolerance of the whole, which the engine's checks refuse.
void WidenToFaces(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges) {
  BRep_Builder builder;
  for (const TopoDS_Face& face : FacesIn(iShape)) {
    const Handle(Adaptor3d_Surface) surface = new BRepAdaptor_Surface(face, false);
    for (const TopoDS_Edge& edge : EdgesIn(face)) {
      if (!iEdges.Contains(edge) || BRep_Tool::Degenerated(edge)) continue;
      const Handle(Adaptor3d_Curve) inSpace = new BRepAdaptor_Curve(edge);
      for (const TopAbs_Orientation sense : {TopAbs_FORWARD, TopAbs_REVERSED}) {  // seams have a curve for each
        const Handle(Adaptor2d_Curve2d) inPlane = new BRepAdaptor_Curve2d(TopoDS::Edge(edge.Oriented(sense)), face);
        BRepLib_ValidateEdge check(inSpace, new Adaptor3d_CurveOnSurface(inPlane, surface), true);
        check.Process();
        double tolerance = BRep_Tool::Tolerance(edge);
        check.UpdateTolerance(tolerance);
        if (tolerance <= BRep_Tool::Tolerance(edge)) continue;
        builder.UpdateEdge(edge, tolerance);
        for (const TopoDS_Shape& end : PartsOfKind(edge, TopAbs_VERTEX)) builder.UpdateVertex(TopoDS::Vertex(end), tolerance);
      }
    }
  }
}

// Outlines of a face that touch in a vertex run along each other beside it. Where wider edges come too close there for the
// engine's checks, the vertex grows until it covers the place.
void WidenTouchingVertices(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges) {
  // More would swallow what lies beside the vertex.
  constexpr double mostOfEdge = 0.01;
  for (const TopoDS_Face& face : FacesIn(iShape)) {
    TopTools_MapOfShape met;
    std::vector<TopoDS_Vertex> touching;
    double most = RealLast();
    bool isWidened = false;
    for (TopoDS_Iterator wire(face); wire.More(); wire.Next()) {
      for (const TopoDS_Shape& vertex : PartsOfKind(wire.Value(), TopAbs_VERTEX))
        if (met.Contains(vertex)) touching.push_back(TopoDS::Vertex(vertex));
      for (const TopoDS_Shape& vertex : PartsOfKind(wire.Value(), TopAbs_VERTEX)) met.Add(vertex);
    }
    if (touching.empty()) continue;
    for (const TopoDS_Edge& edge : EdgesIn(face)) {
      isWidened = isWidened || iEdges.Contains(edge);
      if (BRep_Tool::Degenerated(edge)) continue;
      const BRepAdaptor_Curve curve(edge);
      most = std::min(most, mostOfEdge * GCPnts_AbscissaPoint::Length(curve));
    }
    while (isWidened && !BRepCheck_Analyzer(face).IsValid()) {
      const auto tolerance = [](const TopoDS_Vertex& iVertex) { return BRep_Tool::Tolerance(iVertex); };
      const double wider = 4 * std::ranges::max(touching | std::views::transform(tolerance));
      if (wider > most) break;
      for (const TopoDS_Vertex& vertex : touching) BRep_Builder().UpdateVertex(vertex, wider);
    }
  }
}

// The edges that the division made: their curves run at one parameter, and smooth ones are marked.
void CompleteNewEdges(const TopoDS_Shape& iOld, const TopoDS_Shape& ioNew) {
  TopTools_MapOfShape known;
  for (const TopoDS_Edge& edge : EdgesIn(iOld)) known.Add(edge);
  TopTools_ListOfShape fresh;
  TopTools_MapOfShape all;
  for (const TopoDS_Edge& edge : EdgesIn(ioNew)) {
    if (known.Contains(edge)) continue;
    if (!BRep_Tool::SameParameter(edge) || !BRep_Tool::SameRange(edge)) ShapeFix_Edge().FixSameParameter(edge);
    fresh.Append(edge);
    all.Add(edge);
  }
  WidenToFaces(ioNew, all);
  WidenTouchingVertices(ioNew, all);
  BRepLib::EncodeRegularity(ioNew, fresh, smoothSeamAngle);
}

bool IsDivided(const TopoDS_Shape& iOld, const DividedShape& iNew) {
  return !iNew.Shape.IsNull() && FindClosedParts(iNew.Shape).IsEmpty() && HasFreeEdges(iNew.Shape) == HasFreeEdges(iOld) &&
         PartsOfKind(iNew.Shape, TopAbs_SOLID).size() == PartsOfKind(iOld, TopAbs_SOLID).size();
}

// A dividing line that ends at a corner may cut off a little more than nothing there, where edges miss their corner.
DividedShape DropCrumbs(const TopoDS_Shape& iOld, const DividedShape& iDivided) {
  TopTools_MapOfShape known;
  for (const TopoDS_Edge& edge : EdgesIn(iOld)) known.Add(edge);
  std::vector<TopoDS_Edge> crumbs = EdgesIn(iDivided.Shape);
  std::erase_if(crumbs, [&](const TopoDS_Edge& iEdge) { return known.Contains(iEdge) || !HasNoLength(iEdge); });
  if (crumbs.empty()) return iDivided;
  const Handle(ShapeBuild_ReShape) context = new ShapeBuild_ReShape;
  DrawTogether(crumbs, *context);
  const DividedShape dropped = Chain(iDivided, {context->Apply(iDivided.Shape), PiecesIn(context)});
  return IsDivided(iOld, dropped) && BRepCheck_Analyzer(dropped.Shape).IsValid() ? dropped : iDivided;
}

// Cutting along lines keeps surfaces as they are, so that later operations work on the pieces as they would on the whole.
DividedShape DivideByLines(const TopoDS_Shape& iShape, const ClosedParts& iClosed) {
  DividedShape divided{iShape, KeepAsItIs};
  if (!iClosed.Faces.empty()) divided = (HasCrowdedEdges(iShape) ? CutTogether : CutAlongLines)(iShape, iClosed.Faces);
  if (divided.Shape.IsNull()) return divided;
  if (FindClosedParts(divided.Shape).HasClosedEdges)
    divided = Chain(divided, Divide<ShapeUpgrade_ShapeDivideClosedEdges>(divided.Shape));
  return divided;
}

// The divider leaves each piece no more of its surface than it covers: where the piece grows later, it would have no mesh.
void FreeSurfaces(const TopoDS_Shape& ioShape) {
  BRep_Builder make;
  for (const TopoDS_Face& face : FacesIn(ioShape)) {
    TopLoc_Location place;
    const auto limited = Handle(Geom_RectangularTrimmedSurface)::DownCast(BRep_Tool::Surface(face, place));
    if (limited.IsNull()) continue;
    // Its own: on a common one the two pieces would need other curves for their borders.
    const auto whole = Handle(Geom_Surface)::DownCast(limited->BasisSurface()->Copy());
    for (const TopoDS_Edge& edge : EdgesIn(face)) {
      double first = 0, last = 0;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, face, first, last);
      make.UpdateEdge(edge, curve, whole, place, BRep_Tool::Tolerance(edge));
      make.Range(edge, whole, place, first, last);
      make.UpdateEdge(edge, Handle(Geom2d_Curve)(), limited, place, BRep_Tool::Tolerance(edge));
    }
    make.UpdateFace(face, whole, place, BRep_Tool::Tolerance(face));
  }
}

// Manages the few solids that lines can't cut.
DividedShape DivideByTrimming(const TopoDS_Shape& iShape) {
  const DividedShape faces = Divide<ShapeUpgrade_ShapeDivideClosed>(iShape);
  if (faces.Shape.IsNull()) return faces;
  FreeSurfaces(faces.Shape);
  return Chain(faces, Divide<ShapeUpgrade_ShapeDivideClosedEdges>(faces.Shape));
}

DividedShape DivideSkins(const TopoDS_Shape& iShape) {
  const ClosedParts closed = FindClosedParts(iShape);
  if (closed.IsEmpty()) return {iShape, KeepAsItIs};
  for (const auto& divide : {+[](const TopoDS_Shape&iWhole, const ClosedParts&iParts) { return DivideByLines(iWhole, iParts); },
                             +[](const TopoDS_Shape&iWhole, const ClosedParts&) { return DivideByTrimming(iWhole); }}) {
    try {
      const DividedShape divided = divide(iShape, closed);
      if (!IsDivided(iShape, divided)) continue;
      CompleteNewEdges(iShape, divided.Shape);
      return DropCrumbs(iShape, divided);
    } catch (const Standard_Failure&) {
      // The next way may manage.
    }
  }
  return {};
}

}  // namespace

DividedShape DivideClosed(const TopoDS_Shape& iShape) {
  // A loose wire may be closed with one vertex; only where it borders a face too it follows that face's edges.
  TopoDS_Compound skins, wires;
  BRep_Builder builder;
  builder.MakeCompound(skins);
  builder.MakeCompound(wires);
  int skinCount = 0, wireCount = 0;
  for (const TopoDS_Shape& part : PartsOf(iShape)) {
    const bool isSkin = part.ShapeType() <= TopAbs_FACE;
    builder.Add(isSkin ? skins : wires, part);
    ++(isSkin ? skinCount : wireCount);
  }
  if (skinCount == 0) return {iShape, KeepAsItIs};
  if (wireCount == 0) return DivideSkins(iShape);

  DividedShape divided = DivideSkins(skins);
  if (divided.Shape.IsNull() || divided.Shape.IsSame(skins)) return {divided.Shape.IsNull() ? divided.Shape : iShape, KeepAsItIs};
  ShapeBuild_ReShape replacement;
  for (const TopoDS_Edge& edge : EdgesIn(wires)) {
    TopTools_ListOfShape pieces;
    divided.Pieces(edge, pieces);
    if (pieces.Size() < 2) continue;
    TopoDS_Wire chain;
    builder.MakeWire(chain);
    for (const TopoDS_Shape& piece : pieces) builder.Add(chain, piece);
    replacement.Replace(edge.Oriented(TopAbs_FORWARD), chain);
  }
  TopoDS_Compound whole;
  builder.MakeCompound(whole);
  builder.Add(whole, divided.Shape);
  builder.Add(whole, replacement.Apply(wires));
  return {whole, divided.Pieces};
}
