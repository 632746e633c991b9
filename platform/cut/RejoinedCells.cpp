/*
 * Finds known edges and faces that a shape now has only in pieces, and tells which pieces can be
 * put together again. PieceFinder first matches the shape's cells with the known ones, then
 * follows each missing edge as a chain of pieces from vertex to vertex, and fills each missing
 * face with a patch of pieces from its border inwards. Patches are built on chains, so edges come
 * first. Last, chains and patches that can't be whole beside their neighbours are dropped until
 * nothing changes, and what is left is returned.
 */
#include "cut/RejoinedCells.h"

#include <BOPTools_AlgoTools3D.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepGProp_Face.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <Geom_Plane.hxx>
#include <IntTools_Context.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <set>

std::optional<PlaceOnFace> FindPlaceOn(const TopoDS_Face& iFace, const TopoDS_Face& iOther) {
  constexpr double mostMiss = 1e-3;
  gp_Pnt inside, there;
  gp_Pnt2d place;
  gp_Vec normal, normalThere;
  // One point inside the face stands for all of it, so this is meant for faces that are known to
  // lie wholly on one side of the other's border.
  if (BOPTools_AlgoTools3D::PointInFace(iFace, inside, place, new IntTools_Context) != 0) return {};
  GeomAPI_ProjectPointOnSurf foot(inside, BRep_Tool::Surface(iOther));
  // Measured to the whole surface of the other face, regardless of its border; the caller has to
  // ask whether the place is inside.
  if (foot.NbPoints() == 0 || foot.LowerDistance() > std::max(mostMiss, BRep_Tool::Tolerance(iOther))) return {};
  BRepGProp_Face(iFace).Normal(place.X(), place.Y(), there, normal);
  double u = 0, v = 0;
  foot.LowerDistanceParameters(u, v);
  BRepGProp_Face(iOther).Normal(u, v, there, normalThere);
  return PlaceOnFace{{u, v}, normal * normalThere < 0};
}

bool LiesOnPlane(const TopoDS_Edge& iEdge, const TopoDS_Face& iPlane) {
  constexpr int steps = 6;
  constexpr double share = 0.9;
  const BRepAdaptor_Surface plane(iPlane, false);
  const BRepAdaptor_Curve curve(iEdge);
  double low = 0, high = 0;
  // For a plane the engine works out the image by projection when the edge has none stored, so the
  // distances below tell how far the edge leaves the plane.
  const Handle(Geom2d_Curve) image = BRep_Tool::CurveOnSurface(iEdge, iPlane, low, high);
  if (image.IsNull()) return false;
  for (int i = 0; i <= steps; i++) {
    const double param = low + i * (high - low) / steps;
    const gp_Pnt2d place = image->Value(param);
    // Seven places from end to end, each compared at the same parameter. With a tolerance of 0.01
    // none may be off by more than 0.009.
    if (plane.Value(place.X(), place.Y()).Distance(curve.Value(param)) > share * BRep_Tool::Tolerance(iEdge)) return false;
  }
  return true;
}

namespace {

// Cells of the shape go by their places in its map, known ones by theirs.
class PieceFinder {
 public:
  // The maps count from 1, so the vectors are one longer. Place 0 means that a known cell has no
  // counterpart, which also covers cells that aren't in the known map at all.
  PieceFinder(const TopoDS_Shape& iShape, const TopTools_IndexedMapOfShape& iKnown,
              const std::function<TopoDS_Shape(const TopoDS_Shape&)>& iImageOf)
      : _Known(iKnown), _PlaceOf(iKnown.Extent() + 1), _ChainOf(iKnown.Extent() + 1, None) {
    TopExp::MapShapes(iShape, _Shapes);
    TopExp::MapShapesAndAncestors(iShape, TopAbs_VERTEX, TopAbs_EDGE, _EdgesAt);
    TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, _FacesOf);
    _IsKnown.resize(_Shapes.Extent() + 1);
    _PatchOf.resize(_Shapes.Extent() + 1, None);
    for (int i = 1; i <= _Shapes.Extent(); i++)
      if (const TopoDS_Shape image = iImageOf(_Shapes(i).Oriented(TopAbs_FORWARD)); !image.IsNull())
        if (const int known = iKnown.FindIndex(image)) {
          _PlaceOf[known] = i;
          _IsKnown[i] = 1;
        }
  }

  std::vector<RejoinedCell> Run() {
    // FindPatch reads the chains of border edges, so all edges must be done before the first face.
    VisitMissing(TopAbs_EDGE, [this](int known) { FindChain(known); });
    VisitMissing(TopAbs_FACE, [this](int known) { FindPatch(known); });
    DropWhatStaysCut();
    std::vector<RejoinedCell> cells;
    for (const std::vector<Pieces>* const kind : {&_Chains, &_Patches})
      for (const Pieces& one : *kind) {
        if (!one.IsWhole) continue;
        cells.push_back({one.Known, {}, one.IsReversed});
        for (const int piece : one.Cells) cells.back().Pieces.push_back(_Shapes(piece));
      }
    return cells;
  }

 private:
  static constexpr int None = -1;
  struct Pieces {
    TopoDS_Shape Known;
    std::vector<int> Cells;
    bool IsReversed = false;
    std::vector<int> Between = {};  // of an edge: the vertices
    std::vector<int> Chains = {};   // of a face: in its border
    bool IsWhole = true;
  };

  template <class Visit>
  void VisitMissing(TopAbs_ShapeEnum iKind, const Visit& iVisit) const {
    for (int known = 1; known <= _Known.Extent(); known++)
      if (_Known(known).ShapeType() == iKind && _PlaceOf[known] == 0) iVisit(known);
  }

  void FindChain(int iKnown) {
    const TopoDS_Edge edge = TopoDS::Edge(_Known(iKnown).Oriented(TopAbs_FORWARD));
    const TopoDS_Vertex from = TopExp::FirstVertex(edge), to = TopExp::LastVertex(edge);
    if (BRep_Tool::Degenerated(edge) || from.IsNull() || to.IsNull()) return;
    const int start = _PlaceOf[_Known.FindIndex(from)], end = _PlaceOf[_Known.FindIndex(to)];
    double first = 0, last = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
    // Both vertices must still be there, as the walk goes from one to the other.
    if (start == 0 || end == 0 || curve.IsNull()) return;
    const auto locate = [&](const gp_Pnt& iPoint) -> std::optional<double> {
      const GeomAPI_ProjectPointOnCurve foot(iPoint, curve, first, last);
      if (foot.NbPoints() == 0 || foot.LowerDistance() > BRep_Tool::Tolerance(edge)) return {};
      return foot.LowerDistanceParameter();
    };

    Pieces chain{edge, {}};
    int at = start;
    double reached = first;
    // The test comes last because a closed edge starts and ends at the same vertex.
    do {
      const auto goesOn = [&](const TopoDS_Shape& iPiece) {
        const TopoDS_Edge piece = TopoDS::Edge(iPiece.Oriented(TopAbs_FORWARD));
        const int place = _Shapes.FindIndex(piece);
        if (_IsKnown[place] || BRep_Tool::Degenerated(piece)) return false;
        const BRepAdaptor_Curve way(piece);
        const auto locateAt = [&](double share) {
          return locate(way.Value(way.FirstParameter() + share * (way.LastParameter() - way.FirstParameter())));
        };
        const int ends[] = {_Shapes.FindIndex(TopExp::FirstVertex(piece)), _Shapes.FindIndex(TopExp::LastVertex(piece))};
        const int next = ends[0] == at ? ends[1] : ends[0];
        // Two places within the piece tell whether it lies on the known curve and which way it
        // runs. At the last vertex the end of the range is taken, since on a closed curve the
        // projection might give its start instead.
        const std::optional<double> low = locateAt(0.25), high = locateAt(0.75),
                                    far = next == end ? last : locate(BRep_Tool::Pnt(TopoDS::Vertex(_Shapes(next))));
        // The piece must lead forwards. With 4 of 10 reached and the next vertex at 8, places at 5
        // and 7 pass; a piece that leads back has them below 4. As what is reached only grows, the
        // walk comes to an end.
        if (!low || !high || !far || std::min(*low, *high) <= reached || std::max(*low, *high) >= *far) return false;
        // The first piece sets the direction for the whole chain; later ones may run the other
        // way.
        if (chain.Cells.empty()) chain.IsReversed = *high < *low;
        chain.Cells.push_back(place);
        if (next != end) chain.Between.push_back(next);
        at = next;
        reached = *far;
        return true;
      };
      // Stops at the first piece that fits, which has then moved the walk on. If there is none,
      // the chain is given up and nothing is recorded.
      if (std::ranges::none_of(_EdgesAt.FindFromKey(_Shapes(at)), goesOn)) return;
    } while (at != end);
    _ChainOf[iKnown] = static_cast<int>(_Chains.size());
    _Chains.push_back(chain);
  }

  // From its border inwards.
  void FindPatch(int iKnown) {
    const TopoDS_Face face = TopoDS::Face(_Known(iKnown).Oriented(TopAbs_FORWARD));
    Pieces patch{face, {}};
    std::set<int> border, reached;
    for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
      if (BRep_Tool::Degenerated(TopoDS::Edge(each.Current()))) continue;
      const int edge = _Known.FindIndex(each.Current()), chain = _ChainOf[edge];
      // The edge has neither stayed nor been found in pieces, so the border of the face has a gap.
      if (_PlaceOf[edge] == 0 && chain == None) return;
      if (_PlaceOf[edge] != 0) {
        border.insert(_PlaceOf[edge]);
        continue;
      }
      patch.Chains.push_back(chain);
      border.insert(_Chains[chain].Cells.begin(), _Chains[chain].Cells.end());
    }
    if (border.empty()) return;
    // The tolerance of the face makes places near the border count as on it, and those aren't
    // accepted below.
    const BRepTopAdaptor_FClass2d inside(face, BRep_Tool::Tolerance(face));
    const auto take = [&](const TopoDS_Shape& iPiece) {
      const int piece = _Shapes.FindIndex(iPiece);
      // A piece that was taken before is fine; otherwise it must be new, in no other patch, and
      // inside the known face.
      if (std::ranges::find(patch.Cells, piece) != patch.Cells.end()) return true;
      if (_IsKnown[piece] || _PatchOf[piece] != None) return false;
      const auto place = FindPlaceOn(TopoDS::Face(iPiece.Oriented(TopAbs_FORWARD)), face);
      if (!place || inside.Perform(place->Params) != TopAbs_IN) return false;
      if (patch.Cells.empty()) patch.IsReversed = place->IsReversed;
      patch.Cells.push_back(piece);
      return true;
    };
    // One piece beside any border edge is enough to begin with; the others are reached across the
    // edges between them.
    if (std::ranges::none_of(_FacesOf.FindFromKey(_Shapes(*border.begin())), take)) return;
    // By index, as taking a piece appends to the list that is being walked.
    for (std::size_t k = 0; k < patch.Cells.size(); k++)
      for (TopExp_Explorer each(_Shapes(patch.Cells[k]), TopAbs_EDGE); each.More(); each.Next()) {
        const int edge = _Shapes.FindIndex(each.Current());
        if (border.contains(edge))
          reached.insert(edge);
        else if (!std::ranges::all_of(_FacesOf.FindFromKey(each.Current()), take))
          return;
      }
    // A border edge that wasn't reached means that part of the face is missing.
    if (reached.size() != border.size()) return;
    // Marked only now, so that the pieces of a patch that failed stay free for other faces.
    for (const int piece : patch.Cells) _PatchOf[piece] = static_cast<int>(_Patches.size());
    _Patches.push_back(patch);
  }

  bool IsInWholePatch(const TopoDS_Shape& iFace) const {
    const int patch = _PatchOf[_Shapes.FindIndex(iFace)];
    return patch != None && _Patches[patch].IsWhole;
  }
  // An edge is whole when nothing else ends on it, and the faces that stay beside it know its way.
  bool IsWhole(const Pieces& iChain) const {
    const auto isPiece = [&](const TopoDS_Shape& iEdge) {
      return std::ranges::find(iChain.Cells, _Shapes.FindIndex(iEdge)) != iChain.Cells.end();
    };
    // Whether an edge vanishes with a patch: it isn't known itself, and all its faces lie in one
    // and the same whole patch.
    const auto goes = [&](const TopoDS_Shape& iEdge) {
      const TopTools_ListOfShape& faces = _FacesOf.FindFromKey(iEdge);
      const int patch = _PatchOf[_Shapes.FindIndex(faces.First())];
      return !_IsKnown[_Shapes.FindIndex(iEdge)] && IsInWholePatch(faces.First()) &&
             std::ranges::all_of(faces, [&](const TopoDS_Shape& iFace) { return _PatchOf[_Shapes.FindIndex(iFace)] == patch; });
    };
    // These vertices go when the chain becomes one edge, so any other edge that ends there must go
    // as well.
    for (const int vertex : iChain.Between)
      for (const TopoDS_Shape& edge : _EdgesAt.FindFromKey(_Shapes(vertex)))
        if (!isPiece(edge) && !goes(edge)) return false;
    const auto knowsWay = [&](const TopoDS_Shape& iFace) {
      TopLoc_Location place;
      double low = 0, high = 0;
      const Handle(Geom_Surface) surface = BRep_Tool::Surface(TopoDS::Face(iFace), place);
      // A face in a whole patch gives way to the known one, so it needs no curve for the edge.
      if (IsInWholePatch(iFace)) return true;
      const TopoDS_Edge edge = TopoDS::Edge(iChain.Known);
      // On a plane the curve can be worked out, so it is enough that the edge lies there. Other
      // surfaces must have a stored one.
      return surface->IsKind(STANDARD_TYPE(Geom_Plane)) ? LiesOnPlane(edge, TopoDS::Face(iFace))
                                                        : !BRep_Tool::CurveOnSurface(edge, surface, place, low, high).IsNull();
    };
    return std::ranges::all_of(iChain.Cells,
                               [&](int piece) { return std::ranges::all_of(_FacesOf.FindFromKey(_Shapes(piece)), knowsWay); });
  }

  // Edges and faces depend on each other.
  void DropWhatStaysCut() {
    // A dropped patch keeps its inner edges, which may end on a chain; that chain is dropped, and
    // with it the patches that have it in their border. Whole ones only ever become dropped, so
    // this ends.
    for (bool isAnyDropped = true; isAnyDropped;) {
      isAnyDropped = false;
      const auto drop = [&](Pieces& ioPieces) {
        ioPieces.IsWhole = false;
        isAnyDropped = true;
      };
      for (Pieces& chain : _Chains)
        if (chain.IsWhole && !IsWhole(chain)) drop(chain);
      for (Pieces& patch : _Patches)
        if (patch.IsWhole && !std::ranges::all_of(patch.Chains, [this](int chain) { return _Chains[chain].IsWhole; }))
          drop(patch);
    }
  }

  // Only a reference: the map has to outlive the finder, which here lasts for a single call.
  const TopTools_IndexedMapOfShape& _Known;
  TopTools_IndexedMapOfShape _Shapes;
  TopTools_IndexedDataMapOfShapeListOfShape _EdgesAt, _FacesOf;
  std::vector<int> _PlaceOf, _ChainOf;  // of known cells
  std::vector<char> _IsKnown;
  std::vector<int> _PatchOf;
  std::vector<Pieces> _Chains, _Patches;
};

}  // namespace

std::vector<RejoinedCell> FindRejoinedCells(const TopoDS_Shape& iShape, const TopTools_IndexedMapOfShape& iKnown,
                                            const std::function<TopoDS_Shape(const TopoDS_Shape&)>& iImageOf) {
  return PieceFinder(iShape, iKnown, iImageOf).Run();
}
