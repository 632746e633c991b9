/*
 * Turns the target and the tool into flat tables and edits the tool's wires and edges in place.
 * Faces, edges and shells refer to each other by their index in these tables, so entries must keep
 * their places once read. ReadBorder gathers the tool's free edges, JoinBorders takes out pairs
 * that coincide, and ReadTarget needs the borders already filled, as it measures nearness from
 * their box. The remaining methods swap or split cells of the tool and record refusals and images
 * in the result.
 */
#include <BndLib_Add3dCurve.hxx>
#include <ElCLib.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <ShapeAnalysis_Curve.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Iterator.hxx>
#include <array>

#include "cut/TrimSewRun.h"
#include "engine/SurfaceTrace.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"

// Distance from a curve within its limits. The engine's own projection runs on round a closed curve.
double TrimSewRun::FootOn(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo, const gp_Pnt& iPoint, double& oParam) {
  gp_Pnt foot;
  const double distance = ShapeAnalysis_Curve().Project(iCurve, iPoint, 1e-7, foot, oParam, iFrom, iTo, false);
  // The foot may come a turn away from the limits: on a circle kept from 5 to 7, a foot at 0.5
  // becomes 6.783 and counts as inside.
  if (iCurve->IsPeriodic()) oParam = ElCLib::InPeriod(oParam, iFrom, iFrom + iCurve->Period());
  if (oParam >= iFrom && oParam <= iTo) return distance;
  // The foot lies outside the limits, so the nearer end takes its place, and oParam is then
  // exactly iFrom or iTo.
  const double atStart = iCurve->Value(iFrom).Distance(iPoint), atEnd = iCurve->Value(iTo).Distance(iPoint);
  oParam = atStart < atEnd ? iFrom : iTo;
  return std::min(atStart, atEnd);
}

Bnd_Box TrimSewRun::BoxOf(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo) {
  Bnd_Box box;
  // A spline lies within the hull of its poles, so their box holds it without sampling. It covers
  // the whole spline whatever the limits are, and so may be larger than needed.
  if (const auto spline = Handle(Geom_BSplineCurve)::DownCast(iCurve); !spline.IsNull()) {
    for (int i = 1; i <= spline->NbPoles(); i++) box.Add(spline->Pole(i));
  } else {
    BndLib_Add3dCurve::Add(GeomAdaptor_Curve(iCurve, iFrom, iTo), iFrom, iTo, 1e-7, box);
  }
  return box;
}

void TrimSewRun::ReadTarget() {
  Bnd_Box border;
  for (const Border& one : _Borders) {
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(one.Shape, from, to);
    border.Add(BoxOf(curve, from, to));
  }
  // The margin lets edges that pass close to a border count as near, not just those whose boxes
  // touch it.
  border.Enlarge(cornerReach * _Tolerance);
  _Parts = PartsOf(_Target);
  for (std::size_t part = 0; part < _Parts.size(); part++) {
    // A solid gives one entry for each of its children, all with the same part number. Other parts
    // are their own entry if they are faces or larger; shape types are numbered from compound down
    // to vertex, so the comparison leaves out loose wires, edges and vertices.
    if (_Parts[part].ShapeType() == TopAbs_SOLID)
      for (TopoDS_Iterator shell(_Parts[part]); shell.More(); shell.Next())
        _Shells.push_back({shell.Value(), static_cast<int>(part)});
    else if (_Parts[part].ShapeType() <= TopAbs_FACE)
      _Shells.push_back({_Parts[part], static_cast<int>(part)});
  }
  for (std::size_t shell = 0; shell < _Shells.size(); shell++) ReadShell(static_cast<int>(shell), border);
  // Only the ends of near edges get into the vertex map, so this has to wait until all shells are
  // read, and the search trees until after this.
  for (const int edge : _NearEdges) TopExp::MapShapes(_Edges[edge].Shape, TopAbs_VERTEX, _VertexMap);
  SortNearCells();
}

// The trees know boxes by position alone: box i is _NearEdges[i] in one and vertex i + 1 of
// _VertexMap in the other, since engine maps count from 1. Neither list may change afterwards
// without sorting again.
void TrimSewRun::SortNearCells() {
  std::vector<ZorMathBox> edges, vertices(static_cast<std::size_t>(_VertexMap.Size()));
  for (const int edge : _NearEdges) edges.push_back(FromEngine(_Edges[edge].Box));
  for (std::size_t i = 0; i < vertices.size(); i++)
    vertices[i].AddInside(FromEngine(PointOf(_VertexMap(static_cast<int>(i) + 1))));
  _NearEdgeBoxes = ZorBoxTree(edges);
  _VertexBoxes = ZorBoxTree(vertices);
}

void TrimSewRun::ReadShell(int iShell, const Bnd_Box& iBorder) {
  for (TopExp_Explorer face(_Shells[iShell].Shape, TopAbs_FACE); face.More(); face.Next()) {
    TargetFace read;
    read.Shape = TopoDS::Face(face.Current());
    read.Shell = iShell;
    for (TopExp_Explorer edge(read.Shape, TopAbs_EDGE); edge.More(); edge.Next()) {
      const int place = _EdgeMap.Add(edge.Current()) - 1;
      // The map returns the old index for a known edge, so only a new one lands just past the end
      // of _Edges. The third new edge gets index 3, place 2, while _Edges holds two. This keeps
      // map and table in step.
      if (place == static_cast<int>(_Edges.size())) {
        TargetEdge& added = _Edges.emplace_back();
        added.Shape = TopoDS::Edge(edge.Current().Oriented(TopAbs_FORWARD));
        added.Curve = BRep_Tool::Curve(added.Shape, added.From, added.To);
        if (!added.Curve.IsNull()) added.Box = BoxOf(added.Curve, added.From, added.To);
        // Edges without a curve in space, as at poles, keep an empty box and are never near.
        if (!added.Curve.IsNull() && !added.Box.IsOut(iBorder)) _NearEdges.push_back(place);
      }
      read.Edges.push_back({place, SignOf(edge.Current())});
      // The face is stored only after this loop, so the current size is the index it will get. A
      // seam is met twice in its face and lists that face twice.
      _Edges[place].Faces.push_back(static_cast<int>(_Faces.size()));
    }
    _Faces.push_back(std::move(read));
  }
}

void TrimSewRun::ReadBorder() {
  TopTools_IndexedDataMapOfShapeListOfShape uses;
  TopTools_DataMapOfShapeShape owners;
  for (TopExp_Explorer face(_Tool, TopAbs_FACE); face.More(); face.Next())
    for (TopExp_Explorer edge(face.Current(), TopAbs_EDGE); edge.More(); edge.Next()) {
      // An edge at a pole is used once and would otherwise pass for a border.
      if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
      if (!uses.Contains(edge.Current())) uses.Add(edge.Current(), TopTools_ListOfShape());
      uses.ChangeFromKey(edge.Current()).Append(edge.Current());
      owners.Bind(edge.Current(), face.Current());
    }
  // An edge used once is a border. One between two faces has two uses, and so has the seam of a
  // single face. With a single use, the owner bound above is the only one.
  for (const TopTools_ListOfShape& edges : uses)
    if (edges.Size() == 1) {
      const TopoDS_Shape& edge = edges.First();
      _Borders.push_back(
          {TopoDS::Edge(edge.Oriented(TopAbs_FORWARD)), SignOf(edge), TopoDS::Face(owners.Find(edge).Oriented(TopAbs_FORWARD))});
    }
  if (_Borders.empty()) Refuse("closed tool", _Tool);
}

// Where parts of the tool touch each other along an edge they are one skin: nothing of the target is left between them.
void TrimSewRun::JoinBorders() {
  // The tree holds just the start of each border. Looking from both ends of the other one finds
  // partners that run either way.
  std::vector<ZorMathBox> starts(_Borders.size());
  for (std::size_t i = 0; i < _Borders.size(); i++)
    starts[i].AddInside(FromEngine(PointOf(TopExp::FirstVertex(_Borders[i].Shape))));
  const ZorBoxTree tree(starts);
  std::vector<bool> isJoined(_Borders.size(), false);
  for (std::size_t i = 0; i < _Borders.size(); i++)
    for (const TopoDS_Vertex& end : {TopExp::FirstVertex(_Borders[i].Shape), TopExp::LastVertex(_Borders[i].Shape)}) {
      Bnd_Box box;
      box.Set(PointOf(end));
      box.Enlarge(_Tolerance);
      for (const int found : tree.FindMeeting(FromEngine(box))) {
        const auto other = static_cast<std::size_t>(found);
        // Each pair is tried from its lower index only, and a border is joined at most once.
        if (other <= i || isJoined[i] || isJoined[other] || !AreOneEdge(_Borders[i], _Borders[other])) continue;
        JoinTo(_Borders[i], _Borders[other]);
        isJoined[i] = isJoined[other] = true;
      }
    }
  // The flags match the borders by position, so _Borders must stay unchanged until here.
  std::size_t at = 0;
  std::erase_if(_Borders, [&](const Border&) { return isJoined[at++]; });
  if (_Borders.empty()) Refuse("closed tool", _Tool);
}

// Whether they run along each other, with a face of the tool on either side.
bool TrimSewRun::AreOneEdge(const Border& iFirst, const Border& iSecond) const {
  if (iFirst.Owner.IsSame(iSecond.Owner)) return false;
  // Neighbouring faces of one skin use their common edge in opposite senses. Different signs
  // therefore mean that both curves run the same way and start meets start; with equal signs start
  // must meet end.
  const bool isAlong = iFirst.Sign != iSecond.Sign;
  const auto isOne = [&](const TopoDS_Vertex& iOne, const TopoDS_Vertex& iOther) {
    return PointOf(iOne).Distance(PointOf(iOther)) <= _Tolerance;
  };
  const TopoDS_Vertex ends[2] = {TopExp::FirstVertex(iSecond.Shape), TopExp::LastVertex(iSecond.Shape)};
  if (!isOne(TopExp::FirstVertex(iFirst.Shape), ends[isAlong ? 0 : 1]) ||
      !isOne(TopExp::LastVertex(iFirst.Shape), ends[isAlong ? 1 : 0]))
    return false;
  double from = 0, to = 0, low = 0, high = 0, param = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iFirst.Shape, from, to), other = BRep_Tool::Curve(iSecond.Shape, low, high);
  const auto at = [&](double iRatio) { return curve->Value(from + iRatio * (to - from)); };
  // The ends already match, so three places between them decide: 12, 15 and 18 on a curve from 10
  // to 20. Very short edges are left out, as tolerance alone would make them match. Length is
  // taken to the middle, because the ends of a closed edge coincide.
  return at(0).Distance(at(0.5)) > edgeReach * _Tolerance && std::ranges::all_of(std::array{0.2, 0.5, 0.8}, [&](double iRatio) {
           return FootOn(other, low, high, at(iRatio), param) <= _Tolerance;
         });
}

void TrimSewRun::JoinTo(const Border& iKept, const Border& iOther) {
  const bool isAlong = iKept.Sign != iOther.Sign;
  const auto exchange = [&](const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
    TopTools_ListOfShape exchanged;
    exchanged.Append(iNew);
    _Exchanged.Bind(iOld, exchanged);
  };
  const TopoDS_Vertex kept[2] = {TopExp::FirstVertex(iKept.Shape), TopExp::LastVertex(iKept.Shape)};
  for (const int end : {0, 1}) {
    // Picks the end of the other edge that meets this end of the kept one: the same end if they
    // run along each other, else the opposite one.
    const TopoDS_Vertex old = (end == 0) == isAlong ? TopExp::FirstVertex(iOther.Shape) : TopExp::LastVertex(iOther.Shape);
    if (old.IsSame(kept[end])) continue;
    ReplaceInTool(old, kept[end]);
    exchange(old, kept[end]);
  }
  // The kept edge will bound the other face too, so it needs a curve in that face's parameters.
  PutOn(iOther.Owner, iKept.Shape);
  ReplaceInTool(iOther.Shape, {TopoDS::Edge(iKept.Shape.Oriented(isAlong ? TopAbs_FORWARD : TopAbs_REVERSED))});
  exchange(iOther.Shape, iKept.Shape);
}

void TrimSewRun::AddKnownCurves() {
  for (const TrimSewOptions::BorderCurve& known : _Options.Curves) {
    const TopoDS_Edge copy = TopoDS::Edge(_ToolCopy.ModifiedShape(known.Edge));
    double from = 0, to = 0;
    BRep_Tool::Range(copy, from, to);
    TopLoc_Location location;
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(known.Face, location);
    // An edge skipped here has no curve from the options; PutOn works one out where it finds none.
    if (IsAtPole(surface, known.Curve->Value(from)) || IsAtPole(surface, known.Curve->Value(to))) continue;
    _Builder.UpdateEdge(copy, known.Curve, surface, location, known.Tolerance);
    _Builder.Range(copy, surface, location, from, to);
  }
}

void TrimSewRun::ReplaceInTool(const TopoDS_Edge& iOld, const std::vector<TopoDS_Edge>& iParts) {
  TopTools_MapOfShape seen;
  for (TopExp_Explorer wire(_Tool, TopAbs_WIRE); wire.More(); wire.Next()) {
    if (!seen.Add(wire.Current())) continue;
    std::vector<TopoDS_Shape> edges;
    bool isHit = false;
    // Edges are read as the wire stores them, without its own sense and place, and gathered first
    // because removing them would upset the iterator.
    for (TopoDS_Iterator edge(wire.Current(), false, false); edge.More(); edge.Next()) {
      edges.push_back(edge.Value());
      isHit |= edge.Value().IsPartner(iOld);
    }
    if (!isHit) continue;
    // The handle is set forward and without a place so that the builder stores edges just as
    // given. It still shares its content with the wire in the tool, which is what changes. The
    // builder refuses to edit a shape that isn't free.
    TopoDS_Shape target = wire.Current().Oriented(TopAbs_FORWARD);
    target.Location(TopLoc_Location());
    target.Free(true);
    // All edges come out and go back in, so that the parts take the old edge's place in the order.
    for (const TopoDS_Shape& edge : edges) _Builder.Remove(target, edge);
    const TopLoc_Location away = wire.Current().Location().Inverted();  // the wire may have a place of its own
    for (const TopoDS_Shape& edge : edges) {
      if (!edge.IsPartner(iOld)) {
        _Builder.Add(target, edge);
        continue;
      }
      // Parts are listed along the forward edge, so a reversed use takes them backwards: 2, 1, 0
      // for three. Without parts the edge just disappears.
      for (std::size_t i = 0; i < iParts.size(); i++)
        _Builder.Add(target, iParts[SignOf(edge) > 0 ? i : iParts.size() - 1 - i].Composed(edge.Orientation()).Moved(away));
    }
  }
}

void TrimSewRun::ReplaceInTool(const TopoDS_Vertex& iOld, const TopoDS_Vertex& iNew) {
  for (TopoDS_Shape edge : EdgesIn(_Tool)) {
    edge.Orientation(TopAbs_FORWARD);
    std::vector<TopoDS_Shape> hits;
    for (TopoDS_Iterator vertex(edge, false); vertex.More(); vertex.Next())
      if (vertex.Value().IsSame(iOld)) hits.push_back(vertex.Value());
    // A closed edge holds the same vertex at both ends and gives two hits, told apart by
    // orientation.
    for (const TopoDS_Shape& hit : hits) {
      edge.Free(true);
      _Builder.Remove(edge, hit);
      _Builder.Add(edge, iNew.Oriented(hit.Orientation()));
      double from = 0, to = 0;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edge), from, to);
      if (curve.IsNull()) continue;
      // The forward vertex stands at the start of the range, the reversed one at its end. If the
      // new vertex is too far from the curve there, the edge's tolerance grows to bridge the gap,
      // from 0.02 to 0.0202 for instance.
      const double gap = PointOf(iNew).Distance(curve->Value(hit.Orientation() == TopAbs_FORWARD ? from : to));
      if (gap > BRep_Tool::Tolerance(iNew)) _Builder.UpdateEdge(TopoDS::Edge(edge), 1.01 * gap);
    }
  }
}

TopoDS_Edge TrimSewRun::PartOf(const TopoDS_Edge& iEdge, double iFrom, double iTo, const TopoDS_Vertex& iStart,
                               const TopoDS_Vertex& iEnd) {
  // The empty copy keeps the curves and tolerance but no vertices. Parts share the geometry and
  // differ in range, so iStart belongs at iFrom and iEnd at iTo.
  TopoDS_Edge part = TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD).EmptyCopied());
  _Builder.Add(part, iStart.Oriented(TopAbs_FORWARD));
  _Builder.Add(part, iEnd.Oriented(TopAbs_REVERSED));
  _Builder.Range(part, iFrom, iTo);
  return part;
}

void TrimSewRun::Cover(const TopoDS_Vertex& iVertex, const gp_Pnt& iPoint) {
  _Builder.UpdateVertex(iVertex, 1.01 * PointOf(iVertex).Distance(iPoint));  // never shrinks
}

void TrimSewRun::Refuse(const char* iReason, const TopoDS_Shape& iCell) {
  // The first reason stays, while cells of later refusals are still collected.
  if (_Result.Reason.empty()) _Result.Reason = iReason;
  if (!iCell.IsNull()) _Result.Refused.push_back(iCell);
}

void TrimSewRun::AddImage(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
  // A null new shape leaves an empty list, which marks the old one as known but without an image.
  // Repeated calls add to the list.
  if (!_Result.Images.IsBound(iOld)) _Result.Images.Bind(iOld, TopTools_ListOfShape());
  if (!iNew.IsNull()) _Result.Images.ChangeFind(iOld).Append(iNew);
}
