#include "cut/ZorKeptCells.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomLib.hxx>
#include <Geom_Plane.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "cut/RejoinedCells.h"
#include "engine/ZorEngineAccess.h"

namespace {

class Exchange {
 public:
  Exchange(const TopoDS_Shape& iShape, const TopoDS_Shape& iOrigin) : _Shape(iShape) {
    TopExp::MapShapes(iShape, _Shapes);
    TopExp::MapShapes(iOrigin, _Known);
    TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, _FacesOfEdges);
    TopLoc_Location place;
    for (TopExp_Explorer face(iOrigin, TopAbs_FACE); face.More(); face.Next())
      _KnownSurfaces.insert(BRep_Tool::Surface(TopoDS::Face(face.Current()), place).get());
  }

  // Null when nothing was exchanged.
  TopoDS_Shape Run(bool iRejoinsPieces) {
    ExchangeVertices();
    ExchangeEdges();
    ExchangeFaces();
    if (iRejoinsPieces) RejoinPieces();
    return _IsAny ? _Exchange->Apply(_Shape) : TopoDS_Shape();
  }
  TopoDS_Shape ImageOf(const TopoDS_Shape& iOld) const {
    return _Rejoined.IsBound(iOld) ? _Rejoined.Find(iOld) : _Exchange->Value(iOld);
  }
  // Planes take any border in the old place. To check them, too, takes long where there are many holes. But where faces are a
  // hair's breadth apart, cuts leave edges within them that bound nothing, and little is sure.
  bool IsSound(const TopoDS_Shape& iResult) const {
    for (TopExp_Explorer edge(iResult, TopAbs_EDGE); edge.More(); edge.Next())
      if (edge.Current().Orientation() == TopAbs_INTERNAL) return BRepCheck_Analyzer(iResult).IsValid();
    for (TopExp_Explorer shell(iResult, TopAbs_SHELL); shell.More() && !_Rejoined.IsEmpty(); shell.Next())
      if (!BRep_Tool::IsClosed(shell.Current())) return false;
    for (TopExp_Explorer face(iResult, TopAbs_FACE); face.More(); face.Next()) {
      TopLoc_Location place;
      const Handle(Geom_Surface) surface = BRep_Tool::Surface(TopoDS::Face(face.Current()), place);
      if (!_Known.Contains(face.Current()) && !surface->IsKind(STANDARD_TYPE(Geom_Plane)) &&
          !BRepCheck_Analyzer(face.Current()).IsValid())
        return false;
    }
    return true;
  }

 private:
  template <class Visit>
  static void VisitMissing(const TopTools_IndexedMapOfShape& iFrom, const TopTools_IndexedMapOfShape& iIn, TopAbs_ShapeEnum iKind,
                           const Visit& iVisit) {
    for (int i = 1; i <= iFrom.Extent(); i++)
      if (iFrom(i).ShapeType() == iKind && !iIn.Contains(iFrom(i))) iVisit(iFrom(i));
  }
  void Replace(const TopoDS_Shape& iOld, const TopoDS_Shape& iKnown, bool iIsReversed = false) {
    _Exchange->Replace(iOld.Oriented(TopAbs_FORWARD), iKnown.Oriented(iIsReversed ? TopAbs_REVERSED : TopAbs_FORWARD));
    _IsAny = true;
  }

  void ExchangeVertices() {
    std::multimap<double, TopoDS_Vertex> along;  // x
    double reach = 0;
    VisitMissing(_Known, _Shapes, TopAbs_VERTEX, [&](const TopoDS_Shape& known) {
      along.emplace(BRep_Tool::Pnt(TopoDS::Vertex(known)).X(), TopoDS::Vertex(known));
      reach = std::max(reach, BRep_Tool::Tolerance(TopoDS::Vertex(known)));
    });
    VisitMissing(_Shapes, _Known, TopAbs_VERTEX, [&](const TopoDS_Shape& vertex) {
      const gp_Pnt place = BRep_Tool::Pnt(TopoDS::Vertex(vertex));
      for (auto near = along.lower_bound(place.X() - reach); near != along.end() && near->first <= place.X() + reach; ++near) {
        if (BRep_Tool::Pnt(near->second).Distance(place) > BRep_Tool::Tolerance(near->second)) continue;
        Replace(vertex, near->second);
        along.erase(near);
        return;
      }
    });
  }

  using Ends = std::array<int, 2>;  // among the known shapes
  std::optional<Ends> FindEnds(const TopoDS_Edge& iEdge) const {
    const TopoDS_Vertex first = TopExp::FirstVertex(iEdge), last = TopExp::LastVertex(iEdge);
    if (first.IsNull() || last.IsNull() || BRep_Tool::Degenerated(iEdge)) return {};
    Ends ends{_Known.FindIndex(ImageOf(first)), _Known.FindIndex(ImageOf(last))};
    std::ranges::sort(ends);
    if (ends[0] == 0) return {};
    return ends;
  }

  void ExchangeEdges() {
    std::multimap<Ends, TopoDS_Edge> between;
    VisitMissing(_Known, _Shapes, TopAbs_EDGE, [&](const TopoDS_Shape& known) {
      const TopoDS_Edge edge = TopoDS::Edge(known.Oriented(TopAbs_FORWARD));
      if (const auto ends = FindEnds(edge)) between.emplace(*ends, edge);
    });
    VisitMissing(_Shapes, _Known, TopAbs_EDGE, [&](const TopoDS_Shape& shape) {
      const TopoDS_Edge edge = TopoDS::Edge(shape.Oriented(TopAbs_FORWARD));
      const auto ends = FindEnds(edge);
      if (!ends) return;
      const auto [begin, end] = between.equal_range(*ends);
      for (auto known = begin; known != end; ++known) {
        const std::optional<bool> isReversed = RunsAlong(edge, known->second);
        if (!isReversed || !TakeCurves(edge, known->second, *isReversed)) continue;
        Replace(edge, known->second, *isReversed);
        between.erase(known);
        return;
      }
    });
  }

  // Whether it does so backwards; none when it runs elsewhere, or has other parameters on its way.
  static std::optional<bool> RunsAlong(const TopoDS_Edge& iEdge, const TopoDS_Edge& iKnown) {
    constexpr int steps = 6;
    const BRepAdaptor_Curve edge(iEdge), known(iKnown);
    const auto at = [](const BRepAdaptor_Curve& curve, double share) {
      return curve.Value(curve.FirstParameter() + share * (curve.LastParameter() - curve.FirstParameter()));
    };
    const double tolerance = BRep_Tool::Tolerance(iKnown);
    for (const bool isReversed : {false, true}) {
      bool isAlong = true;
      for (int i = 0; i <= steps && isAlong; i++) {
        const double share = static_cast<double>(i) / steps;
        isAlong = at(edge, isReversed ? 1 - share : share).Distance(at(known, share)) <= tolerance;
      }
      if (isAlong) return isReversed;
    }
    return {};
  }

  static bool IsTurnAway(const Handle(Geom_Surface) & iSurface, const gp_Pnt2d& iPlace, const gp_Pnt2d& iOther) {
    return (iSurface->IsUPeriodic() && std::abs(iPlace.X() - iOther.X()) > iSurface->UPeriod() / 2) ||
           (iSurface->IsVPeriodic() && std::abs(iPlace.Y() - iOther.Y()) > iSurface->VPeriod() / 2);
  }

  // Faces need curves of their edges, but for planes. At a seam there are two.
  bool TakeCurves(const TopoDS_Edge& iEdge, const TopoDS_Edge& ioKnown, bool iIsReversed, const TopoDS_Face& iFace) const {
    TopLoc_Location place;
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace, place);
    double knownLow = 0, knownHigh = 0;
    if (surface->IsKind(STANDARD_TYPE(Geom_Plane))) return true;
    const Handle(Geom2d_Curve) own = BRep_Tool::CurveOnSurface(ioKnown, surface, place, knownLow, knownHigh);
    BRep_Tool::Range(ioKnown, knownLow, knownHigh);
    const auto convert = [&](bool isOther) {
      double low = 0, high = 0;
      const TopoDS_Shape edge = iEdge.Oriented(isOther != iIsReversed ? TopAbs_REVERSED : TopAbs_FORWARD);
      Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge), surface, place, low, high), converted;
      if (curve.IsNull()) return converted;
      if (iIsReversed) {
        low = curve->ReversedParameter(std::exchange(high, curve->ReversedParameter(low)));
        curve = curve->Reversed();
      }
      GeomLib::SameRange(Precision::PConfusion(), curve, low, high, knownLow, knownHigh, converted);
      return converted;
    };
    const bool isSeam = BRep_Tool::IsClosed(iEdge, surface, place);
    const Handle(Geom2d_Curve) curve = convert(false), other = isSeam ? convert(true) : nullptr;
    if (!own.IsNull()) {
      // That may lie a turn away, from where a draft was hung on the edge.
      const double middle = (knownLow + knownHigh) / 2;
      if (curve.IsNull() || !IsTurnAway(surface, curve->Value(middle), own->Value(middle))) return true;
      if (_KnownSurfaces.contains(surface.get())) return false;
    }
    if (curve.IsNull() || (isSeam && other.IsNull())) return false;
    const double tolerance = BRep_Tool::Tolerance(ioKnown);
    isSeam ? BRep_Builder().UpdateEdge(ioKnown, curve, other, surface, place, tolerance)
           : BRep_Builder().UpdateEdge(ioKnown, curve, surface, place, tolerance);
    return true;
  }
  bool TakeCurves(const TopoDS_Edge& iEdge, const TopoDS_Edge& ioKnown, bool iIsReversed) const {
    return std::ranges::all_of(_FacesOfEdges.FindFromKey(iEdge), [&](const TopoDS_Shape& face) {
      return TakeCurves(iEdge, ioKnown, iIsReversed, TopoDS::Face(face));
    });
  }

  // Empty when one of them isn't known.
  std::vector<int> FindBorder(const TopoDS_Shape& iFace) const {
    std::vector<int> edges;
    for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next()) {
      edges.push_back(_Known.FindIndex(ImageOf(edge.Current().Oriented(TopAbs_FORWARD))));
      if (edges.back() == 0) return {};
    }
    std::ranges::sort(edges);
    return edges;
  }

  void ExchangeFaces() {
    std::multimap<std::vector<int>, TopoDS_Face> within;
    VisitMissing(_Known, _Shapes, TopAbs_FACE, [&](const TopoDS_Shape& known) {
      within.emplace(FindBorder(known), TopoDS::Face(known.Oriented(TopAbs_FORWARD)));
    });
    VisitMissing(_Shapes, _Known, TopAbs_FACE, [&](const TopoDS_Shape& shape) {
      const TopoDS_Face face = TopoDS::Face(shape.Oriented(TopAbs_FORWARD));
      const std::vector<int> border = FindBorder(face);
      if (border.empty()) return;
      const auto [begin, end] = within.equal_range(border);
      for (auto known = begin; known != end; ++known) {
        const auto place = FindPlaceOn(face, known->second);
        if (!place) continue;
        Replace(face, known->second, place->IsReversed);
        within.erase(known);
        return;
      }
    });
  }

  // What was cut in vain.
  void RejoinPieces() {
    for (const RejoinedCell& cell : FindRejoinedCells(_Shape, _Known, [this](const TopoDS_Shape& old) { return ImageOf(old); })) {
      for (const TopoDS_Shape& piece : cell.Pieces) {
        _Exchange->Remove(piece.Oriented(TopAbs_FORWARD));
        _Rejoined.Bind(piece, cell.Known);
      }
      Replace(cell.Pieces[0], cell.Known, cell.IsReversed);
    }
  }

  TopoDS_Shape _Shape;
  TopTools_IndexedMapOfShape _Shapes, _Known;
  TopTools_IndexedDataMapOfShapeListOfShape _FacesOfEdges;
  std::set<const Geom_Surface*> _KnownSurfaces;
  Handle(BRepTools_ReShape) _Exchange = new BRepTools_ReShape;
  TopTools_DataMapOfShapeShape _Rejoined;
  bool _IsAny = false;
};

}  // namespace

ZorBody* ZorBringBackCells(ZorTopData* iTopData, ZorBody* iBody, ZorBody* iOrigin) {
  ZorBody* result = nullptr;
  for (const bool rejoinsPieces : {true, false}) {
    CallEngine("exchange of cells", [&] {
      Exchange exchange(ShapeOf(iBody), ShapeOf(iOrigin));
      const TopoDS_Shape shape = exchange.Run(rejoinsPieces);
      if (shape.IsNull() || !exchange.IsSound(shape)) return;
      const auto image = [&](const TopoDS_Shape& old, TopTools_ListOfShape& images) {
        if (const TopoDS_Shape now = exchange.ImageOf(old); !now.IsNull() && !now.IsSame(old)) images.Append(now);
      };
      result = ImportResult(iBody->GetFactory(), shape, {iBody}, {image, {}, {iOrigin}}, {}, iTopData->GetJournal());
    });
    if (result) break;
  }
  return result;
}
