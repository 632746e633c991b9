#include <BRepBuilderAPI_MakeVertex.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <IntTools_EdgeEdge.hxx>
#include <IntTools_FClass2d.hxx>
#include <TopExp.hxx>
#include <array>
#include <cmath>

#include "cut/TrimSewRun.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "stream/ZorWatchedRun.h"

// A curve is far away from most of its own box: boxes of its parts tell sooner that it meets nothing.
static std::vector<Bnd_Box> BoxesAlong(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo, double iReach) {
  constexpr int fewest = 8, most = 64, steps = 4;
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(iCurve);
  const int count = spline.IsNull() ? fewest : std::clamp(2 * spline->NbKnots(), fewest, most);
  const double step = (iTo - iFrom) / (count * steps);
  std::vector<Bnd_Box> boxes(count);
  gp_Pnt next = iCurve->Value(iFrom);
  for (int part = 0; part < count; part++) {
    gp_XYZ points[steps + 1] = {next.XYZ()};
    boxes[part].Add(next);
    for (int i = 1; i <= steps; i++) {
      next = iCurve->Value(iFrom + (part * steps + i) * step);
      points[i] = next.XYZ();
      boxes[part].Add(next);
    }
    double bend = 0;  // more than the curve leaves its chords by
    for (int i = 2; i <= steps; i++) bend = std::max(bend, (points[i] - points[i - 1] * 2 + points[i - 2]).Modulus());
    boxes[part].Enlarge(bend + iReach);
  }
  return boxes;
}
static bool MayMeet(const std::vector<Bnd_Box>& iFirst, const std::vector<Bnd_Box>& iSecond) {
  return std::ranges::any_of(iFirst, [&](const Bnd_Box& iOne) {
    return std::ranges::any_of(iSecond, [&](const Bnd_Box& iOther) { return !iOne.IsOut(iOther); });
  });
}
static bool MayMeet(const std::vector<Bnd_Box>& iParts, const gp_Pnt& iPoint) {
  return std::ranges::any_of(iParts, [&](const Bnd_Box& iPart) { return !iPart.IsOut(iPoint); });
}

const std::vector<Bnd_Box>& TrimSewRun::BoxesOf(TargetEdge& ioEdge) const {
  if (ioEdge.Parts.empty())
    ioEdge.Parts = BoxesAlong(ioEdge.Curve, ioEdge.From, ioEdge.To, _Tolerance + BRep_Tool::Tolerance(ioEdge.Shape));
  return ioEdge.Parts;
}

// Whether a border comes near the edge at its own ends alone and leaves it there by a wide angle, as most do that come near one:
// then it has no cut there, which takes the engine longer to tell.
bool TrimSewRun::MeetsAtEnds(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo, const std::vector<Bnd_Box>& iParts,
                             const TargetEdge& iEdge) const {
  constexpr double mostBend = 0.5, leastAngle = 1.1;  // of each, and between them
  const auto wayOf = [](const Handle(Geom_Curve) & iAny, double iParam) {
    const gp_Vec way = iAny->DN(iParam, 1);
    return way.Magnitude() > gp::Resolution() ? way.Normalized() : gp_Vec();
  };
  const auto isBent = [&](const gp_Vec& iWay, const gp_Vec& iOther) { return !(iWay * iOther > std::cos(mostBend)); };
  const auto leaves = [&](double iEnd, double iInner) {
    const gp_Pnt end = iCurve->Value(iEnd);
    double foot = 0;
    if (FootOn(iEdge, end, foot) > _Tolerance / 2) return false;
    const gp_Vec own = wayOf(iCurve, iEnd), along = wayOf(iEdge.Curve, foot);
    if (!(std::abs(own * along) < std::cos(leastAngle)) || isBent(own, wayOf(iCurve, (iEnd + iInner) / 2)) ||
        isBent(own, wayOf(iCurve, iInner)))
      return false;
    const double step = end.Distance(iCurve->Value(iInner)) / iEdge.Curve->DN(foot, 1).Magnitude();
    return std::ranges::none_of(std::array{-1.0, -0.5, 0.5, 1.0}, [&](double iShare) {
      return isBent(along, wayOf(iEdge.Curve, std::clamp(foot + iShare * step, iEdge.From, iEdge.To)));
    });
  };
  const std::size_t last = iParts.size() - 1;
  const double length = (iTo - iFrom) / static_cast<double>(iParts.size());
  for (std::size_t part = 0; part <= last; part++) {
    if (std::ranges::all_of(iEdge.Parts, [&](const Bnd_Box& iOther) { return iParts[part].IsOut(iOther); })) continue;
    if (part != 0 && part != last) return false;
    if (!(part == 0 ? leaves(iFrom, iFrom + length) : leaves(iTo, iTo - length))) return false;
  }
  return true;
}

// Parameters at which a border edge crosses edges of the target or passes its vertices.
std::vector<double> TrimSewRun::FindCuts(const Border& iBorder) {
  ZorGoOn();
  double from = 0, to = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iBorder.Shape, from, to);
  std::vector<double> cuts;
  const gp_Pnt first = curve->Value(from), last = curve->Value(to);
  const auto add = [&](double iParam, double iReach) {
    const gp_Pnt point = curve->Value(iParam);
    const auto isNear = [&](const gp_Pnt& iOther, double iAway) { return point.Distance(iOther) < 2 * iAway; };
    if (iParam <= from || iParam >= to || isNear(first, std::max(iReach, ReachOf(TopExp::FirstVertex(iBorder.Shape)))) ||
        isNear(last, std::max(iReach, ReachOf(TopExp::LastVertex(iBorder.Shape)))))
      return;
    if (std::ranges::none_of(cuts, [&](double iCut) { return isNear(curve->Value(iCut), _Tolerance); })) cuts.push_back(iParam);
  };
  // A border that follows an edge within the tolerance, or leaves it at its own end by a small angle, may cross it anywhere
  // there; that means nothing.
  const auto runsAlong = [&](const TargetEdge& iEdge, double iParam) {
    const auto isNear = [&](double iOther) {
      double foot = 0;
      return FootOn(iEdge, curve->Value(iOther), foot) < ReachOf(iEdge);
    };
    const double step = 50 * _Tolerance / std::max(curve->DN(iParam, 1).Magnitude(), 1e-12);
    if (isNear(std::max(from, iParam - step)) && isNear(std::min(to, iParam + step))) return true;
    return (isNear(from) && isNear((from + iParam) / 2)) || (isNear(to) && isNear((to + iParam) / 2));
  };

  Bnd_Box box = BoxOf(curve, from, to);
  box.Enlarge(_Tolerance);
  const std::vector<Bnd_Box> parts = BoxesAlong(curve, from, to, _Tolerance + BRep_Tool::Tolerance(iBorder.Shape));
  const ZorMathBox round = FromEngine(box);
  for (const int vertex : _VertexBoxes.FindMeeting(round)) {
    const gp_Pnt point = PointOf(_VertexMap(vertex + 1));
    double param = 0;
    if (MayMeet(parts, point) && FootOn(curve, from, to, point, param) <= _Tolerance) add(param, _Tolerance);
  }
  for (const int near : _NearEdgeBoxes.FindMeeting(round)) {
    TargetEdge& edge = _Edges[_NearEdges[near]];
    if (!MayMeet(parts, BoxesOf(edge)) || MeetsAtEnds(curve, from, to, parts, edge)) continue;
    IntTools_EdgeEdge crossing(iBorder.Shape, edge.Shape);
    crossing.SetFuzzyValue(_Tolerance);
    crossing.Perform();
    if (!crossing.IsDone()) continue;
    for (const IntTools_CommonPrt& part : crossing.CommonParts())
      if (part.Type() == TopAbs_VERTEX && !runsAlong(edge, part.VertexParameter1())) add(part.VertexParameter1(), ReachOf(edge));
  }
  for (const double param : FindCutsBeyond(iBorder, box, parts)) add(param, _Tolerance);
  std::ranges::sort(cuts);
  return cuts;
}

// Whether a ray may meet a box.
static bool MayMeet(const gp_Pnt& iEnd, const gp_Dir& iWay, const ZorMathBox& iBox) {
  const gp_Pnt lowest = ToEngine(iBox.GetLow()), highest = ToEngine(iBox.GetHigh());
  double from = 0, to = 1e300;
  for (int k = 1; k <= 3; k++) {
    const double way = iWay.Coord(k), low = lowest.Coord(k) - iEnd.Coord(k), high = highest.Coord(k) - iEnd.Coord(k);
    if (std::abs(way) < 1e-12) {
      if (low > 0 || high < 0) return false;
      continue;
    }
    from = std::max(from, std::min(low / way, high / way));
    to = std::min(to, std::max(low / way, high / way));
  }
  return from <= to;
}

// Where faces share one surface, a border that runs outside them must change from one to the other where their common edge, drawn
// out, reaches it.
std::vector<double> TrimSewRun::FindCutsBeyond(const Border& iBorder, const Bnd_Box& iBox, const std::vector<Bnd_Box>& iParts) {
  std::vector<double> cuts;
  // Both surfaces first: to look into a face with many holes takes longer.
  const auto liesBeyond = [&](const std::vector<int>& iFaces, const gp_Pnt& iPoint) {
    std::vector<gp_Pnt2d> places;
    for (const int face : iFaces) {
      ReadSurface(_Faces[face]);
      if (!_Faces[face].Poles.IsVoid() && _Faces[face].Poles.IsOut(iPoint)) return false;
      places.push_back(_Faces[face].Surface->ValueOfUV(iPoint, 1e-7));
      if (_Faces[face].Surface->Value(places.back()).Distance(iPoint) > _Tolerance) return false;
    }
    for (std::size_t i = 0; i < places.size(); i++)
      if (_Context->FClass2d(_Faces[iFaces[i]].Shape).Perform(places[i]) != TopAbs_OUT) return false;
    return true;
  };
  if (_Rays.empty()) FindRays();
  for (const int near : iBorder.Rays) {
    Ray& ray = _Rays[near];
    const TargetEdge& edge = _Edges[ray.Edge];
    const auto circle = Handle(Geom_Circle)::DownCast(edge.Curve);  // goes on as such
    if (circle.IsNull() &&
        std::ranges::none_of(iParts, [&](const Bnd_Box& iPart) { return MayMeet(ray.End, ray.Way, FromEngine(iPart)); }))
      continue;
    if (!ray.IsSmooth) ray.IsSmooth = IsSmooth(edge, ray.IsAtEnd);
    if (!*ray.IsSmooth) continue;
    Bnd_Box whole = iBox;
    whole.Add(ray.End);
    const double length = std::sqrt(whole.SquareExtent());
    Handle(Geom_Curve) way = new Geom_Line(ray.End, ray.Way);
    double from = 0, to = length;
    if (!circle.IsNull()) {
      way = circle;
      const double angle = std::min(M_PI / 2, length / circle->Radius());
      from = ray.IsAtEnd ? edge.To : edge.From - angle;
      to = from + angle;
    }
    TopoDS_Edge line;
    _Builder.MakeEdge(line, way, Precision::Confusion());
    _Builder.Add(line, BRepBuilderAPI_MakeVertex(way->Value(from)).Vertex());
    _Builder.Add(line, BRepBuilderAPI_MakeVertex(way->Value(to)).Vertex().Reversed());
    _Builder.Range(line, from, to);
    IntTools_EdgeEdge crossing(iBorder.Shape, line);
    crossing.SetFuzzyValue(_Tolerance);
    crossing.Perform();
    if (!crossing.IsDone()) continue;
    for (const IntTools_CommonPrt& part : crossing.CommonParts()) {
      const gp_Pnt point = way->Value(part.VertexParameter2());
      if (part.Type() == TopAbs_VERTEX && point.Distance(ray.End) > _Tolerance && liesBeyond(edge.Faces, point))
        cuts.push_back(part.VertexParameter1());
    }
  }
  return cuts;
}

void TrimSewRun::FindRays() {
  for (int index = 0; index < int(_Edges.size()); index++) {
    const TargetEdge& edge = _Edges[index];
    if (edge.Faces.size() != 2 || edge.Curve.IsNull()) continue;
    for (const bool isAtEnd : {false, true}) {
      gp_Pnt end;
      gp_Vec outwards;
      edge.Curve->D1(isAtEnd ? edge.To : edge.From, end, outwards);
      if (outwards.Magnitude() >= gp::Resolution())
        _Rays.push_back({index, isAtEnd, end, gp_Dir(isAtEnd ? outwards : outwards.Reversed()), {}});
    }
  }
  std::vector<ZorMathBox> borders;
  for (const Border& border : _Borders) {
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(border.Shape, from, to);
    borders.push_back(FromEngine(BoxOf(curve, from, to)));
    borders.back().Inflate(_Tolerance);
  }
  const ZorBoxTree tree(borders);
  for (std::size_t ray = 0; ray < _Rays.size(); ray++)
    tree.Visit([&](const ZorMathBox& iBox, int iBorder) {
      const bool mayMeet = MayMeet(_Rays[ray].End, _Rays[ray].Way, iBox);
      if (mayMeet && iBorder >= 0) _Borders[iBorder].Rays.push_back(static_cast<int>(ray));
      return mayMeet;
    });
}

// Whether both faces have one normal at the end of their common edge.
bool TrimSewRun::IsSmooth(const TargetEdge& iEdge, bool iIsEnd) const {
  gp_Vec normals[2];
  for (const int side : {0, 1}) {
    const TopoDS_Face& face = _Faces[iEdge.Faces[side]].Shape;
    double low = 0, high = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge.Shape, face, low, high);
    if (curve.IsNull()) return false;
    const gp_Pnt2d place = curve->Value(iIsEnd ? high : low);
    gp_Pnt point;
    gp_Vec u, v;
    BRep_Tool::Surface(face)->D1(place.X(), place.Y(), point, u, v);
    normals[side] = u ^ v;
    if (normals[side].Magnitude() < gp::Resolution()) return false;
  }
  return normals[0].IsParallel(normals[1], 1e-4);
}

const std::vector<double>& TrimSewRun::FindCutsOnce(const Border& iBorder, TrimSewCuts& ioKnown) {
  if (_Originals.IsEmpty())
    for (const TopoDS_Shape& edge : EdgesIn(_Original)) _Originals.Bind(_ToolCopy.ModifiedShape(edge), edge);
  const TopoDS_Shape& original = _Originals.Find(iBorder.Shape);
  if (!ioKnown.IsBound(original)) ioKnown.Bind(original, FindCuts(iBorder));
  return ioKnown.Find(original);
}

void TrimSewRun::CutBorder() {
  std::vector<Border> cut;
  for (const Border& border : _Borders) {
    double low = 0, high = 0;
    BRep_Tool::Range(border.Shape, low, high);
    // The engine writes beyond its arrays there, or never ends.
    if (high - low <= Precision::PConfusion()) return Refuse("border without length", border.Shape);
    const std::vector<double> params = _Options.Cuts ? FindCutsOnce(border, *_Options.Cuts) : FindCuts(border);
    if (params.empty()) {
      cut.push_back(border);
      continue;
    }
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(border.Shape, low, high);
    std::vector<TopoDS_Edge> parts;
    TopoDS_Vertex start = TopExp::FirstVertex(border.Shape);
    for (const double param : params) {
      TopoDS_Vertex vertex;
      _Builder.MakeVertex(vertex, curve->Value(param), BRep_Tool::Tolerance(border.Shape));
      parts.push_back(PartOf(border.Shape, low, param, start, vertex));
      start = vertex;
      low = param;
    }
    parts.push_back(PartOf(border.Shape, low, high, start, TopExp::LastVertex(border.Shape)));
    ReplaceInTool(border.Shape, parts);
    TopTools_ListOfShape exchanged;
    for (const TopoDS_Edge& part : parts) {
      exchanged.Append(part);
      if (!part.IsSame(parts.back())) exchanged.Append(TopExp::LastVertex(part));
      cut.push_back({part, border.Sign, border.Owner});
    }
    _Exchanged.Bind(border.Shape, exchanged);
  }
  _Borders = cut;
}

// An end of the border near a vertex of the target becomes that vertex, one near an edge cuts it.
void TrimSewRun::PlaceEnds() {
  TopTools_IndexedMapOfShape ends;
  for (const Border& border : _Borders) TopExp::MapShapes(border.Shape, TopAbs_VERTEX, ends);
  for (int i = 1; i <= ends.Size(); i++) {
    const TopoDS_Vertex end = TopoDS::Vertex(ends(i).Oriented(TopAbs_FORWARD));
    const gp_Pnt point = PointOf(end);
    const double reach = ReachOf(end);
    Bnd_Box box;
    box.Set(point);
    box.Enlarge(reach);
    double nearest = reach;
    TopoDS_Vertex known;
    for (const int vertex : _VertexBoxes.FindMeeting(FromEngine(box)))
      if (const double distance = point.Distance(PointOf(_VertexMap(vertex + 1))); distance <= nearest) {
        nearest = distance;
        known = TopoDS::Vertex(_VertexMap(vertex + 1).Oriented(TopAbs_FORWARD));
      }
    if (!known.IsNull()) {
      ReplaceInTool(end, known);
      if (_Corners.Contains(end)) _Corners.Add(known);
      TopTools_ListOfShape exchanged;
      exchanged.Append(known);
      _Exchanged.Bind(end, exchanged);
      continue;
    }
    box.Enlarge(edgeReach * _Tolerance);
    const auto isOut = [&](const Bnd_Box& iPart) { return iPart.IsOut(box); };
    nearest = 1e300;
    int cut = -1;
    double at = 0;
    for (const int near : _NearEdgeBoxes.FindMeeting(FromEngine(box))) {
      const int edge = _NearEdges[near];
      if (std::ranges::all_of(BoxesOf(_Edges[edge]), isOut)) continue;
      double param = 0;
      const double distance = FootOn(_Edges[edge], point, param);
      if (distance > std::min(nearest, std::max(reach, ReachOf(_Edges[edge])))) continue;
      nearest = distance;
      cut = edge;
      at = param;
    }
    if (cut >= 0) {
      _Edges[cut].Cuts.emplace_back(at, end);
      Cover(end, _Edges[cut].Curve->Value(at));
    }
    _EndEdges.Bind(end, cut);
  }
}

void TrimSewRun::CutTargetEdges() {
  for (std::size_t i = 0; i < _Edges.size(); i++) {
    TargetEdge& edge = _Edges[i];
    edge.FirstPiece = static_cast<int>(_Pieces.size());
    edge.PieceCount = static_cast<int>(edge.Cuts.size()) + 1;
    const auto add = [&](const TopoDS_Edge& iShape, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd) {
      _Pieces.push_back({iShape, static_cast<int>(i), iStart, iEnd, edge.Curve.IsNull()});
      if (edge.IsFree()) _Free.Add(iShape);
    };
    TopoDS_Vertex start, last;
    TopExp::Vertices(edge.Shape, start, last);
    if (edge.Cuts.empty()) {
      add(edge.Shape, start, last);
      continue;
    }
    std::ranges::sort(edge.Cuts, {}, [](const auto& iCut) { return iCut.first; });
    double low = edge.From;
    for (const auto& [param, vertex] : edge.Cuts) {
      add(PartOf(edge.Shape, low, param, start, vertex), start, vertex);
      low = param;
      start = vertex;
    }
    add(PartOf(edge.Shape, low, edge.To, start, last), start, last);
  }
  for (const int edge : _NearEdges)
    for (int p = _Edges[edge].FirstPiece; p < _Edges[edge].FirstPiece + _Edges[edge].PieceCount; p++)
      for (const TopoDS_Vertex& end : {_Pieces[p].Start, _Pieces[p].End}) {
        if (end.IsNull()) continue;
        if (!_EdgesAt.IsBound(end)) _EdgesAt.Bind(end, {});
        std::vector<int>& edges = _EdgesAt.ChangeFind(end);
        if (edges.empty() || edges.back() != edge) edges.push_back(edge);
      }
}
