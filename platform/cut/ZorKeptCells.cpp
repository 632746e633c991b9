/*
 * Puts the cells of an origin body back into a body that was made from it, wherever both lie in
 * the same place. An Exchange matches vertices, then edges by their exchanged ends, then faces by
 * their exchanged borders, so the order of these steps matters. Origin edges are shared and get
 * curves on the new faces, so each change is logged and undone unless Keep is called.
 * ZorBringBackCells repeats this for up to eight turns: cells round an unsound face go into a set
 * that must stay as they are, and the next turn starts afresh with that larger set.
 */
#include "cut/ZorKeptCells.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <GeomLib.hxx>
#include <Geom_Plane.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "cut/RejoinedCells.h"
#include "engine/ZorEngineAccess.h"
#include "judge/PlainBorders.h"
#include "offset/EdgeImage.h"

namespace {

// One attempt at the exchange. The set of cells to leave is held by reference, so it must outlive
// the object, and IsSound may add to that same set.
class Exchange {
 public:
  // Some edges and vertices of the shape may have to stay.
  Exchange(const TopoDS_Shape& iShape, const TopoDS_Shape& iOrigin, const TopTools_MapOfShape& iLeft)
      : _Shape(iShape), _Left(iLeft) {
    TopExp::MapShapes(iShape, _Shapes);
    TopExp::MapShapes(iOrigin, _Known);
    TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, _FacesOfEdges);
    TopExp::MapShapesAndAncestors(iOrigin, TopAbs_EDGE, TopAbs_FACE, _KnownFacesOfEdges);
    // Asked with a location, BRep_Tool gives the stored surface and not a moved copy, so addresses
    // can be compared later.
    TopLoc_Location place;
    for (TopExp_Explorer face(iOrigin, TopAbs_FACE); face.More(); face.Next())
      _KnownSurfaces.insert(BRep_Tool::Surface(TopoDS::Face(face.Current()), place).get());
  }

  // Known edges have got curves on faces of the result, which they lose unless it is kept.
  ~Exchange() { ForgetCurves(0); }
  // A copy would undo the same changes a second time.
  Exchange(const Exchange&) = delete;
  Exchange& operator=(const Exchange&) = delete;

  // Null when nothing was exchanged.
  TopoDS_Shape Run(bool iRejoinsPieces) {
    ExchangeVertices();
    ExchangeEdges();
    ExchangeFaces();
    if (iRejoinsPieces) RejoinPieces();
    return _IsAny ? _Exchange->Apply(_Shape) : TopoDS_Shape();
  }
  TopoDS_Shape ImageOf(const TopoDS_Shape& iOld) const {
    // Rejoined pieces come first, since the exchange itself holds all but the first piece of a
    // cell as removed.
    return _Rejoined.IsBound(iOld) ? _Rejoined.Find(iOld) : _Exchange->Value(iOld);
  }
  // Where faces are a hair's breadth apart, cuts leave edges within them that bound nothing, and little is sure. Where a face
  // isn't sound, what lies round it has to stay.
  bool IsSound(const TopoDS_Shape& iResult, TopTools_MapOfShape& ioLeft) const {
    // Returning here adds nothing to ioLeft, which tells the caller to try again without rejoining
    // pieces.
    for (TopExp_Explorer shell(iResult, TopAbs_SHELL); shell.More() && !_Rejoined.IsEmpty(); shell.Next())
      if (!BRep_Tool::IsClosed(shell.Current())) return false;
    bool hasInnerEdges = false;
    for (TopExp_Explorer edge(iResult, TopAbs_EDGE); edge.More() && !hasInnerEdges; edge.Next())
      hasInnerEdges = edge.Current().Orientation() == TopAbs_INTERNAL;
    // With inner edges, only a check of the whole result can accept it. Past this line isSound
    // starts as false then, and the faces are gone through just to find what has to stay.
    if (hasInnerEdges && BRepCheck_Analyzer(iResult).IsValid()) return true;
    if (LeaveMissedVertices(ioLeft)) return false;  // the faces there may be sound with their own
    bool isSound = !hasInnerEdges;
    for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Shape face = ImageOf(each.Current());
      // Removed faces have no image, and faces of the origin are taken as they were.
      if (face.IsNull() || face.ShapeType() != TopAbs_FACE || _Known.Contains(face)) continue;
      // The check of plain borders comes first, so that the full analysis runs just for the faces
      // that fail it or when there are inner edges.
      if ((!hasInnerEdges && HasPlainBorders(TopoDS::Face(face))) || BRepCheck_Analyzer(face).IsValid()) continue;
      isSound = false;
      Leave(each.Current(), ioLeft);
    }
    return isSound;
  }
  // Call it once the result is accepted: with an empty log the destructor has nothing to undo.
  void Keep() { _Changes.clear(); }

 private:
  using CurvePair = std::array<Handle(Geom2d_Curve), 2>;  // at a seam there are two
  // What an origin edge had on one surface before it was changed. Null curves mean that it had
  // none there, and setting them again takes the new ones off.
  struct CurveChange {
    TopoDS_Edge Edge;
    CurvePair Curves;  // as they were
    Handle(Geom_Surface) Surface;
    TopLoc_Location Place;
    double Tolerance;  // as it was
  };

  void ForgetCurves(std::size_t iFrom) {
    // Undone from the last to the first, because one edge can be in the log several times. If two
    // faces raise its tolerance from 0.001 to 0.0011 and then to 0.00121, going back gives 0.0011
    // and at last 0.001.
    for (; _Changes.size() > iFrom; _Changes.pop_back()) {
      const CurveChange& last = _Changes.back();
      SetCurves(last.Edge, last.Curves, last.Surface, last.Place);
      SetTolerance(last.Edge, last.Tolerance);
    }
  }
  // Writes to the edge's own data, since BRep_Builder::UpdateEdge can raise a tolerance but not
  // lower it.
  static void SetTolerance(const TopoDS_Edge& ioEdge, double iTolerance) {
    Handle(BRep_TEdge)::DownCast(ioEdge.TShape())->Tolerance(iTolerance);
  }

  // A known vertex can't be widened for edges that aren't known and end beside it.
  bool LeaveMissedVertices(TopTools_MapOfShape& ioLeft) const {
    const int before = ioLeft.Extent();
    for (int i = 1; i <= _Shapes.Extent(); i++) {
      // Edges that became known ones are skipped, as they end at their own vertices.
      if (_Shapes(i).ShapeType() != TopAbs_EDGE || _Known.Contains(ImageOf(_Shapes(i)))) continue;
      const TopoDS_Edge edge = TopoDS::Edge(_Shapes(i).Oriented(TopAbs_FORWARD));
      double range[2] = {0, 0};
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, range[0], range[1]);
      const TopoDS_Vertex ends[2] = {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)};
      for (const int end : {0, 1}) {
        if (curve.IsNull() || ends[end].IsNull()) continue;
        const TopoDS_Shape known = ImageOf(ends[end]);
        if (known.IsNull() || known.IsSame(ends[end]) || known.ShapeType() != TopAbs_VERTEX) continue;
        const TopoDS_Vertex& vertex = TopoDS::Vertex(known);
        // The vertices matched by their points, but the curve may end a little beside its old
        // vertex. With both tolerances at 1e-7, a curve that ends 2e-6 from the known vertex makes
        // the old vertex stay.
        if (curve->Value(range[end]).Distance(BRep_Tool::Pnt(vertex)) >
            std::max(BRep_Tool::Tolerance(vertex), BRep_Tool::Tolerance(edge)))
          ioLeft.Add(ends[end]);
      }
    }
    return ioLeft.Extent() > before;
  }

  // First the edges alone.
  void Leave(const TopoDS_Shape& iFace, TopTools_MapOfShape& ioLeft) const {
    // Vertices are added when none of the face's edges was exchanged any more. So a face that
    // fails first gets its own edges back, and its own vertices in a later turn if it still fails.
    for (const TopAbs_ShapeEnum kind : {TopAbs_EDGE, TopAbs_VERTEX}) {
      const int before = ioLeft.Extent();
      for (TopExp_Explorer part(iFace, kind); part.More(); part.Next())
        if (!ImageOf(part.Current()).IsSame(part.Current())) ioLeft.Add(part.Current());
      if (ioLeft.Extent() > before) return;
    }
  }

  template <class Visit>
  static void VisitMissing(const TopTools_IndexedMapOfShape& iFrom, const TopTools_IndexedMapOfShape& iIn, TopAbs_ShapeEnum iKind,
                           const Visit& iVisit) {
    // These maps count from 1 and ignore orientation. FindIndex gives 0 for what isn't there,
    // which the code below uses as the mark of an unknown cell.
    for (int i = 1; i <= iFrom.Extent(); i++)
      if (iFrom(i).ShapeType() == iKind && !iIn.Contains(iFrom(i))) iVisit(iFrom(i));
  }
  void Replace(const TopoDS_Shape& iOld, const TopoDS_Shape& iKnown, bool iIsReversed = false) {
    // Both get a fixed orientation, so that iIsReversed alone says how they run to each other.
    _Exchange->Replace(iOld.Oriented(TopAbs_FORWARD), iKnown.Oriented(iIsReversed ? TopAbs_REVERSED : TopAbs_FORWARD));
    _IsAny = true;
  }

  void ExchangeVertices() {
    std::multimap<double, TopoDS_Vertex> along;  // x
    // The largest tolerance of the candidates bounds the search: no vertex further off in x can
    // match. At x 10 with a reach of 0.01, those from 9.99 to 10.01 are looked at, and each is
    // then held to its own tolerance.
    double reach = 0;
    VisitMissing(_Known, _Shapes, TopAbs_VERTEX, [&](const TopoDS_Shape& known) {
      along.emplace(BRep_Tool::Pnt(TopoDS::Vertex(known)).X(), TopoDS::Vertex(known));
      reach = std::max(reach, BRep_Tool::Tolerance(TopoDS::Vertex(known)));
    });
    VisitMissing(_Shapes, _Known, TopAbs_VERTEX, [&](const TopoDS_Shape& vertex) {
      if (_Left.Contains(vertex)) return;
      const gp_Pnt place = BRep_Tool::Pnt(TopoDS::Vertex(vertex));
      for (auto near = along.lower_bound(place.X() - reach); near != along.end() && near->first <= place.X() + reach; ++near) {
        if (BRep_Tool::Pnt(near->second).Distance(place) > BRep_Tool::Tolerance(near->second)) continue;
        Replace(vertex, near->second);
        // A known vertex is given away once. The iterator is dead after this, so the search has to
        // end here.
        along.erase(near);
        return;
      }
    });
  }

  using Ends = std::array<int, 2>;  // among the known shapes
  // Gives the ends as sorted indices, so that edges running either way get the same key: 7 and 3
  // become 3 and 7. A closed edge has one index twice. Origin edges can be asked too, as their
  // vertices have no replacement and stand for themselves.
  std::optional<Ends> FindEnds(const TopoDS_Edge& iEdge) const {
    const TopoDS_Vertex first = TopExp::FirstVertex(iEdge), last = TopExp::LastVertex(iEdge);
    if (first.IsNull() || last.IsNull() || BRep_Tool::Degenerated(iEdge)) return {};
    Ends ends{_Known.FindIndex(ImageOf(first)), _Known.FindIndex(ImageOf(last))};
    std::ranges::sort(ends);
    // After sorting, an unknown end is in front, so this one test covers both.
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
      if (!ends || _Left.Contains(edge)) return;
      // Several edges may join the same two vertices, as two half circles do, so each is tried
      // until one runs along and takes the curves.
      const auto [begin, end] = between.equal_range(*ends);
      for (auto known = begin; known != end; ++known) {
        const std::optional<bool> isReversed = RunsAlong(edge, known->second);
        // A failed TakeCurves leaves the known edge as it was, so the next candidate can be tried.
        if (!isReversed || !TakeCurves(edge, known->second, *isReversed)) continue;
        Replace(edge, known->second, *isReversed);
        between.erase(known);
        return;
      }
    });
  }

  // Whether it does so backwards; none when it runs elsewhere. Both end at the same vertices, but may miss them by their
  // tolerances.
  static std::optional<bool> RunsAlong(const TopoDS_Edge& iEdge, const TopoDS_Edge& iKnown) {
    constexpr int steps = 6;
    const BRepAdaptor_Curve edge(iEdge), known(iKnown);
    const auto at = [](const BRepAdaptor_Curve& curve, double share) {
      return curve.Value(curve.FirstParameter() + share * (curve.LastParameter() - curve.FirstParameter()));
    };
    const double tolerance = std::max(BRep_Tool::Tolerance(iEdge), BRep_Tool::Tolerance(iKnown));
    // First the quick way: seven points at equal shares of both ranges, forwards and then
    // backwards. This fails for curves of the same shape whose parameters run differently.
    for (const bool isReversed : {false, true}) {
      bool isAlong = true;
      for (int i = 0; i <= steps && isAlong; i++) {
        const double share = static_cast<double>(i) / steps;
        isAlong = at(edge, isReversed ? 1 - share : share).Distance(at(known, share)) <= tolerance;
      }
      if (isAlong) return isReversed;
    }
    // Then five inner points are projected onto the known curve. The ends are left out, since the
    // shared vertices already stand for them.
    double low = 0, high = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iKnown, low, high);
    double places[steps + 1] = {};
    for (int i = 1; i < steps; i++) {
      const GeomAPI_ProjectPointOnCurve foot(at(edge, static_cast<double>(i) / steps), curve, low, high);
      if (foot.NbPoints() == 0 || foot.LowerDistance() > tolerance) return {};
      places[i] = foot.LowerDistanceParameter();
    }
    const bool isReversed = places[1] > places[steps - 1];
    // The feet must go one way throughout, or the edge turns back on itself. Feet at 1, 3, 2, 4, 5
    // fail at the 2, though the first and last look forward.
    for (int i = 2; i < steps; i++)
      if ((places[i] < places[i - 1]) != isReversed) return {};
    return isReversed;
  }

  static bool IsTurnAway(const Handle(Geom_Surface) & iSurface, const gp_Pnt2d& iPlace, const gp_Pnt2d& iOther) {
    // With a period of 6.28, places at 0.1 and 6.3 are 6.2 apart, more than half of it, so they
    // count as a turn away; 0.1 and 3.0 don't.
    return (iSurface->IsUPeriodic() && std::abs(iPlace.X() - iOther.X()) > iSurface->UPeriod() / 2) ||
           (iSurface->IsVPeriodic() && std::abs(iPlace.Y() - iOther.Y()) > iSurface->VPeriod() / 2);
  }

  static CurvePair CurvesOf(const TopoDS_Edge& iEdge, const Handle(Geom_Surface) & iSurface, const TopLoc_Location& iPlace) {
    double low = 0, high = 0;
    const auto curve = [&](TopAbs_Orientation side) {
      return BRep_Tool::CurveOnSurface(TopoDS::Edge(iEdge.Oriented(side)), iSurface, iPlace, low, high);
    };
    // At a seam the orientation of the edge selects which of the two curves comes back. Elsewhere
    // the second stays null, which the callers take as the sign of a single curve.
    return {curve(TopAbs_FORWARD), BRep_Tool::IsClosed(iEdge, iSurface, iPlace) ? curve(TopAbs_REVERSED) : nullptr};
  }
  static void SetCurves(const TopoDS_Edge& ioEdge, const CurvePair& iCurves, const Handle(Geom_Surface) & iSurface,
                        const TopLoc_Location& iPlace) {
    // The edge's present tolerance is handed back in, so that setting curves doesn't change it.
    const double tolerance = BRep_Tool::Tolerance(ioEdge);
    iCurves[1].IsNull() ? BRep_Builder().UpdateEdge(ioEdge, iCurves[0], iSurface, iPlace, tolerance)
                        : BRep_Builder().UpdateEdge(ioEdge, iCurves[0], iCurves[1], iSurface, iPlace, tolerance);
  }

  // Whether the known edge has the curve that the face needs. That may lie a turn away, from where a draft was hung on the edge,
  // or it has one alone where the faces on both sides of a seam need theirs.
  static bool HasCurve(const TopoDS_Edge& iKnown, const TopoDS_Edge& iEdge, bool iIsReversed, const TopoDS_Face& iFace) {
    TopLoc_Location place;
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace, place);
    // A seam edge turns up twice in its face, once for each side, and both uses must fit.
    for (TopExp_Explorer use(iFace.Oriented(TopAbs_FORWARD), TopAbs_EDGE); use.More(); use.Next()) {
      if (!use.Current().IsSame(iEdge)) continue;
      const auto middle = [&](const TopoDS_Shape& edge) -> std::optional<gp_Pnt2d> {
        double low = 0, high = 0;
        const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge), surface, place, low, high);
        if (curve.IsNull()) return {};
        return curve->Value((low + high) / 2);
      };
      const TopAbs_Orientation side = use.Current().Orientation();
      // When the known edge runs the other way, its sides are swapped, so the forward use is
      // compared with its reversed one. Middles are compared because the middle of the range stays
      // the middle when a curve is reversed.
      const auto needed = middle(use.Current()), own = middle(iKnown.Oriented(iIsReversed ? TopAbs::Reverse(side) : side));
      if (!own || (needed && IsTurnAway(surface, *needed, *own))) return false;
    }
    return true;
  }

  // A curve on the face's surface, or a better one where it misses the edge by more than the edge's tolerance.
  static EdgeImage Improve(const Handle(Geom2d_Curve) & iCurve, const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
    constexpr int steps = 50;
    double low = 0, high = 0;
    const Handle(Geom_Curve) edge = BRep_Tool::Curve(iEdge, low, high);
    MovedSheet sheet;
    // Without a location argument the surface comes already moved to its place, as the edge's
    // curve does.
    sheet.Set(BRep_Tool::Surface(iFace));
    const auto measure = [&](const Handle(Geom2d_Curve) & curve) {
      double gap = 0;
      for (int i = 0; i <= steps; i++) {
        // Curve and edge are compared at the same parameter, so the curve must already have the
        // edge's range; TakeCurves sees to that before it calls this.
        const double param = low + (high - low) * i / steps;
        gap = std::max(gap, (sheet.Value(curve->Value(param).XY()) - edge->Value(param).XYZ()).Modulus());
      }
      return EdgeImage{curve, gap};
    };
    const EdgeImage own = measure(iCurve);
    if (own.Gap < BRep_Tool::Tolerance(iEdge)) return own;
    sheet.Middle = iCurve->Value((low + high) / 2).XY();
    const EdgeImage other = measure(ImageOnSheet(sheet, edge, low, high).Curve);
    // A new curve that is no closer is dropped for the given one.
    return other.Gap < own.Gap ? other : own;
  }

  // On a plane beside which it has lain already, if only just within its tolerance.
  bool LiesAsBefore(const TopoDS_Edge& iKnown, const TopoDS_Face& iPlane) const {
    constexpr double same = 1e-9;
    const gp_Pln plane = BRepAdaptor_Surface(iPlane, false).Plane();
    const BRepAdaptor_Curve edge(iKnown);
    // The new plane must be one of the old planes within 1e-9, with either direction of the
    // normal. The edge's first point may then lie as far off as its tolerance allows. The lookup
    // throws for a missing key, so iKnown has to be an edge of the origin.
    return std::ranges::any_of(_KnownFacesOfEdges.FindFromKey(iKnown), [&](const TopoDS_Shape& known) {
      const BRepAdaptor_Surface old(TopoDS::Face(known), false);
      return old.GetType() == GeomAbs_Plane && plane.Axis().IsParallel(old.Plane().Axis(), same) &&
             plane.Distance(old.Plane().Location()) < same &&
             old.Plane().Distance(edge.Value(edge.FirstParameter())) < BRep_Tool::Tolerance(iKnown);
    });
  }

  // Faces need curves of their edges, but for planes.
  bool TakeCurves(const TopoDS_Edge& iEdge, const TopoDS_Edge& ioKnown, bool iIsReversed, const TopoDS_Face& iFace) {
    TopLoc_Location place;
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace, place);
    if (surface->IsKind(STANDARD_TYPE(Geom_Plane))) return LiesOnPlane(ioKnown, iFace) || LiesAsBefore(ioKnown, iFace);
    if (HasCurve(ioKnown, iEdge, iIsReversed, iFace)) return true;
    const CurvePair before = CurvesOf(ioKnown, surface, place);
    // A face of the origin lies on this surface and the edge has its curve there; putting in
    // another would change the origin itself.
    if (!before[0].IsNull() && _KnownSurfaces.contains(surface.get())) return false;
    double low = 0, high = 0, knownLow = 0, knownHigh = 0;
    BRep_Tool::Range(iEdge, surface, place, low, high);
    BRep_Tool::Range(ioKnown, knownLow, knownHigh);
    CurvePair curves = CurvesOf(iEdge, surface, place);
    if (curves[0].IsNull()) return false;
    // Swapped because the forward side of a reversed edge is the other side of the seam.
    if (iIsReversed && !curves[1].IsNull()) std::swap(curves[0], curves[1]);
    for (Handle(Geom2d_Curve) & curve : curves) {
      if (curve.IsNull()) continue;
      double from = low, to = high;
      if (iIsReversed) {
        // The new range has to be worked out before the curve is replaced by its reverse. For a
        // straight line the parameter changes sign, so 2 to 5 becomes -5 to -2.
        from = curve->ReversedParameter(high);
        to = curve->ReversedParameter(low);
        curve = curve->Reversed();
      }
      Handle(Geom2d_Curve) converted;
      // Stretches the curve to the range of the known edge, which may differ from that of the edge
      // it replaces. Up to here nothing has been changed, so a failure can simply return.
      GeomLib::SameRange(Precision::PConfusion(), curve, from, to, knownLow, knownHigh, converted);
      if (converted.IsNull()) return false;
      curve = converted;
    }
    const double tolerance = BRep_Tool::Tolerance(ioKnown);
    // Logged before the edge is touched, with its old curves and tolerance.
    _Changes.push_back({ioKnown, before, surface, place, tolerance});
    // A seam's two curves are taken as they are; just a single one is measured and perhaps
    // replaced.
    if (curves[1].IsNull()) {
      const EdgeImage image = Improve(curves[0], ioKnown, iFace);
      curves[0] = image.Curve;
      // Tolerances come from a few places, and a spline may have become the round surface that it stands for.
      constexpr double slack = 1.1;
      // At a tolerance of 0.001, a gap of 0.00105 raises it to 0.0011. A gap of 0.0012 leaves it
      // alone, and IsSound has to judge the face.
      if (image.Gap > tolerance && image.Gap < slack * tolerance) SetTolerance(ioKnown, slack * tolerance);
    }
    SetCurves(ioKnown, curves, surface, place);
    return true;
  }
  bool TakeCurves(const TopoDS_Edge& iEdge, const TopoDS_Edge& ioKnown, bool iIsReversed) {
    const std::size_t before = _Changes.size();
    // All faces at the edge or none: if the second face fails, what was done for the first is
    // undone.
    for (const TopoDS_Shape& face : _FacesOfEdges.FindFromKey(iEdge))
      if (!TakeCurves(iEdge, ioKnown, iIsReversed, TopoDS::Face(face))) {
        ForgetCurves(before);
        return false;
      }
    return true;
  }

  // Empty when one of them isn't known.
  std::vector<int> FindBorder(const TopoDS_Shape& iFace) const {
    std::vector<int> edges;
    for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next()) {
      // A seam gives its index twice, so faces match only if they use each edge equally often.
      // Sorted, edges 9, 4 and 7 become 4, 7, 9 wherever the border starts.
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
      // Empty for a face without edges as well, so such a face isn't exchanged here.
      if (border.empty()) return;
      const auto [begin, end] = within.equal_range(border);
      for (auto known = begin; known != end; ++known) {
        // The same border can hold different faces, as one circle bounds both halves of a sphere,
        // so the surface itself has to be compared too.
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
      // Comes after the removals, so that the first piece stands for the whole known cell and the
      // others vanish.
      Replace(cell.Pieces[0], cell.Known, cell.IsReversed);
    }
  }

  TopoDS_Shape _Shape;
  const TopTools_MapOfShape& _Left;
  // Indices into _Known serve as the identity of vertices and edges in the keys, so it mustn't
  // change after the constructor.
  TopTools_IndexedMapOfShape _Shapes, _Known;
  TopTools_IndexedDataMapOfShapeListOfShape _FacesOfEdges, _KnownFacesOfEdges;
  std::set<const Geom_Surface*> _KnownSurfaces;
  Handle(BRepTools_ReShape) _Exchange = new BRepTools_ReShape;
  TopTools_DataMapOfShapeShape _Rejoined;
  std::vector<CurveChange> _Changes;
  bool _IsAny = false;
};

}  // namespace

ZorBody* ZorBringBackCells(ZorTopData* iTopData, ZorBody* iBody, ZorBody* iOrigin) {
  constexpr int mostTurns = 8;
  ZorBody* result = nullptr;
  TopTools_MapOfShape left;
  bool rejoinsPieces = true, isDone = false;
  for (int turn = 0; turn < mostTurns && !isDone; turn++)
    CallEngine("exchange of cells", [&] {
      // Made anew in each turn. Leaving the lambda destroys it, which takes the curves of a
      // rejected attempt off the origin's edges before the next one.
      Exchange exchange(ShapeOf(iBody), ShapeOf(iOrigin), left);
      const TopoDS_Shape shape = exchange.Run(rejoinsPieces);
      isDone = shape.IsNull();
      if (isDone) return;
      if (const int before = left.Extent(); !exchange.IsSound(shape, left)) {
        // If more cells were marked to stay, another turn follows. If not, rejoining is switched
        // off and tried once more; when it was off already, the work ends with a null result.
        isDone = left.Extent() == before && !std::exchange(rejoinsPieces, false);
        return;
      }
      const auto image = [&](const TopoDS_Shape& old, TopTools_ListOfShape& images) {
        // Tells the history just of cells that became another one; removed and unchanged cells are
        // left out.
        if (const TopoDS_Shape now = exchange.ImageOf(old); !now.IsNull() && !now.IsSame(old)) images.Append(now);
      };
      result = ImportResult(iBody->GetFactory(), shape, {iBody}, {image, {}, {iOrigin}}, {}, iTopData->GetJournal());
      // Kept after the import, so that an exception thrown there still has the curves undone.
      exchange.Keep();
      isDone = true;
    });
  return result;
}
