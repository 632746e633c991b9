/*
 * Hangs drafted strips from the rims of a group of walls and keeps the strips, faces and caps that
 * come of it. Run repeats TryToHang, which collects the rim edges, orders them into chains and
 * lets a new DraftSkins hang each chain. When a chain fails, LeaveOut notes an edge, a vertex or
 * walls in _LeftEdges, _Breaks or _Left, and the next turn starts afresh with these notes. Edges
 * chosen by the caller must be left out before Run, and the results are read after it.
 */
#include "lean/FeatureStrips.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <GeomAPI_IntCS.hxx>
#include <GeomProjLib.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "lean/DraftSkins.h"

bool IsRimAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iRatio, const DraftWay& iWay) {
  const std::optional<WallBorder> border = BorderAt(iEdge, iWall, iRatio);
  return border && border->Inward * iWay.Along >= std::sin(iWay.Angle + SteepestRim);
}

// FindFromKey throws for an edge that the map doesn't know, so FindRim asks this before it adds
// bridges, which belong to no face of the solid.
bool IsBetweenWalls(const TopoDS_Edge& iEdge, const TopoDS_Shape& iWall, const DraftSkins::Owners& iOwners,
                    const TopTools_MapOfShape& iAllWalls) {
  return std::ranges::any_of(iOwners.FindFromKey(iEdge),
                             [&](const TopoDS_Shape& iFace) { return !iFace.IsSame(iWall) && iAllWalls.Contains(iFace); });
}

// Strips of curved rims wind up there.
static bool ComesToReflectLine(const DraftWay& iWay, const RimEdge& iRim) {
  constexpr double margin = 2e-3;
  if (BRepAdaptor_Curve(iRim.Edge).GetType() == GeomAbs_Line) return false;
  return std::ranges::any_of(std::array{0., 1.}, [&](double iRatio) {
    const std::optional<WallBorder> border = BorderAt(iRim.Edge, iRim.Wall, iRatio);
    // With unit vectors the cross product is the sine of the angle between edge and pull. At a
    // draft of 5 degrees the bound is 0.087 + 0.002, so an edge within about 5.1 degrees of the
    // pull is refused.
    return border && (iWay.Pull ^ border->Tangent).Magnitude() < iWay.Sine + margin;
  });
}

// References are kept to all but iLeft, so those objects must outlive this one. iLeft is copied
// because _Left grows with each wall that fails.
FeatureStrips::FeatureStrips(const DraftWay& iWay, const DraftSkins::Owners& iOwners, const TopTools_MapOfShape& iAllWalls,
                             const Walls& iWalls, const TopTools_MapOfShape& iLeft, const Reach& iReach)
    : _Way(iWay), _Owners(iOwners), _AllWalls(iAllWalls), _Walls(iWalls), _Reach(iReach), _Left(iLeft) {}

void FeatureStrips::LeaveOut(const TopoDS_Shape& iEdge) {
  _LeftEdges.Add(iEdge);
  _IsPart = true;
}

void FeatureStrips::Run() {
  constexpr int mostTurns = 40;
  // The work is done in the condition. The limit ends the search even when something still fails.
  for (int turn = 0; turn < mostTurns && !TryToHang(); ++turn) {
  }
}

std::vector<RimEdge> FeatureStrips::FindRim() const {
  std::vector<RimEdge> rim;
  for (const TopoDS_Face& wall : _Walls) {
    if (_Left.Contains(wall)) continue;
    for (TopExp_Explorer each(wall, TopAbs_EDGE); each.More(); each.Next()) {
      const TopoDS_Edge edge = TopoDS::Edge(each.Current());
      if (_LeftEdges.Contains(edge)) continue;
      // The middle of the edge decides for its whole length.
      if (IsRimAt(edge, wall, 0.5, _Way) && !IsBetweenWalls(edge, wall, _Owners, _AllWalls)) rim.push_back({edge, wall});
    }
  }
  BridgeNotches(rim);
  return rim;
}

void FeatureStrips::BridgeNotches(std::vector<RimEdge>& ioRim) const {
  // The search runs on a copy, as ioRim loses and gains edges meanwhile and behind points into the
  // list.
  const std::vector<RimEdge> rim = ioRim;
  const auto startOf = [](const RimEdge& iRim) { return TopExp::FirstVertex(iRim.Edge, true); };
  const auto endOf = [](const RimEdge& iRim) { return TopExp::LastVertex(iRim.Edge, true); };
  for (const RimEdge& before : rim) {
    const BRepAdaptor_Curve curve(before.Edge);
    // Only arcs about an axis parallel to the pull are bridged.
    if (curve.GetType() != GeomAbs_Circle || (_Way.Pull ^ gp_Vec(curve.Circle().Axis().Direction())).Magnitude() > 1e-9) continue;
    const gp_Circ circle = curve.Circle();
    const bool isReversed = before.Edge.Orientation() == TopAbs_REVERSED;
    const double from = ElCLib::Parameter(circle, BRep_Tool::Pnt(endOf(before)));
    // The search includes the edge itself, so an arc longer than half a turn can be closed by a
    // bridge from its end to its own start.
    const RimEdge* behind = nullptr;
    double way = M_PI;
    for (const RimEdge& other : rim) {
      const BRepAdaptor_Curve next(other.Edge);
      if (next.GetType() != GeomAbs_Circle || next.Circle().Location().Distance(circle.Location()) > 1e-6 ||
          std::abs(next.Circle().Radius() - circle.Radius()) > 1e-6 || !IsBeside(before.Wall, other.Wall))
        continue;
      const double turn = (isReversed ? -1 : 1) * (ElCLib::Parameter(circle, BRep_Tool::Pnt(startOf(other))) - from);
      // Brings the turn into one period, counted in the direction in which the rim runs. From 6.0
      // to a start at 0.2 the turn is -5.8, which becomes 0.48. As way begins at half a turn,
      // wider gaps stay open.
      const double ahead = turn - 2 * M_PI * std::floor((turn + 1e-6) / (2 * M_PI));
      if (ahead >= way) continue;
      way = ahead;
      behind = &other;
    }
    // A gap of no width means that the next arc already adjoins, or that the edge is a full
    // circle.
    if (!behind || way < 1e-6) continue;
    // Between them nothing hangs.
    std::vector<RimEdge> between;
    TopoDS_Vertex at = endOf(before);
    // Follows the rim edges of the notch from vertex to vertex. The bound on their number ends the
    // walk if they run in a ring that misses the goal.
    while (!at.IsSame(startOf(*behind)) && between.size() < rim.size()) {
      const auto next = std::ranges::find_if(rim, [&](const RimEdge& iRim) { return startOf(iRim).IsSame(at); });
      if (next == rim.end()) break;
      between.push_back(*next);
      at = endOf(*next);
    }
    // Only a walk that arrived proves that these edges lie under the bridge. Otherwise they keep
    // their own strips.
    if (at.IsSame(startOf(*behind)))
      std::erase_if(ioRim, [&](const RimEdge& iRim) {
        return std::ranges::any_of(between, [&](const RimEdge& iOther) { return iOther.Edge.IsSame(iRim.Edge); });
      });
    // An edge needs rising parameters. For a reversed rim the arc therefore starts at the far side
    // of the gap, its vertices are swapped, and the finished edge is reversed again below.
    const double first = isReversed ? from - way : from;
    const Handle(Geom_Curve) arc = new Geom_Circle(circle);
    BRepBuilderAPI_MakeEdge make(arc, isReversed ? startOf(*behind) : endOf(before),
                                 isReversed ? endOf(before) : startOf(*behind), first, first + way);
    if (!make.IsDone()) continue;
    TopoDS_Edge bridge = make;
    double tolerance = 1e-7;
    // The new edge is no border of the wall, so it needs its own curve on the wall's surface
    // before it can be treated like one.
    BRep_Builder().UpdateEdge(bridge, GeomProjLib::Curve2d(arc, first, first + way, BRep_Tool::Surface(before.Wall), tolerance),
                              before.Wall, tolerance);
    if (isReversed) bridge.Reverse();
    ioRim.push_back({bridge, before.Wall});
  }
}

bool FeatureStrips::IsBeside(const TopoDS_Face& iWall, const TopoDS_Face& iOther) const {
  if (iWall.IsSame(iOther)) return true;
  for (TopExp_Explorer edge(iWall, TopAbs_EDGE); edge.More(); edge.Next())
    for (const TopoDS_Shape& face : _Owners.FindFromKey(edge.Current()))
      if (face.IsSame(iOther)) return true;
  return false;
}

bool FeatureStrips::TryToHang() {
  _Strips.clear();
  _Caps.clear();
  _Faces.Clear();
  const std::vector<RimEdge> rim = FindRim();
  // Levels rise from the rim towards the foot, so the foot is the highest level of the walls'
  // edges and the top the lowest one of the rim. With an empty rim no chain follows and the turn
  // succeeds without strips.
  double foot = -1e300, top = 1e300;
  for (const TopoDS_Face& wall : _Walls)
    for (TopExp_Explorer edge(wall, TopAbs_EDGE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current())))
        foot = std::max(foot, _Way.SpanOf(TopoDS::Edge(edge.Current())).High);
  for (const RimEdge& edge : rim) top = std::min(top, _Way.SpanOf(edge.Edge).Low);
  if (_Reach.GoesToExit) {
    double exit = foot;
    // The search goes at most four wall heights down: with the top at 0 and the foot at 10, exits
    // from level 40 on don't count.
    for (const RimEdge& edge : rim) exit = std::max(exit, FindExit(edge, top + 4 * (foot - top)));
    if (exit == foot) return true;
    foot = exit;
  }
  const auto isDrafted = [this](const TopoDS_Shape& iFace) { return _AllWalls.Contains(iFace) && !_Left.Contains(iFace); };
  for (const RimChain& chain : BreakChains(ChainRim(rim))) {
    // With the top at 0, the foot at 10 and an overrun of 0.2 the strips reach level 12.
    DraftSkins skins(_Way, _Owners, isDrafted, foot + _Reach.Overrun * (foot - top));
    if (_Reach.HasLeaningEnds) skins.SetLeaningEnds(_IsPart);
    try {
      for (const RimEdge& edge : chain.Edges)
        if (ComesToReflectLine(_Way, edge)) throw DraftFailure{"an edge runs too steeply", edge.Edge};
      skins.Hang(chain);
      // Strips come in the order of the chain's edges, here and where they are stored below.
      for (std::size_t k = 0; k < chain.Edges.size(); ++k)
        if (IsSlow(skins.GetStrips()[k])) throw DraftFailure{"an edge is too wild for a strip", chain.Edges[k].Edge};
    } catch (const DraftFailure& failure) {
      // Strips of earlier chains are dropped too, since the next turn clears all results. What is
      // left out also changes isDrafted and the chains themselves.
      LeaveOut(chain, failure.Blamed);
      return false;
    } catch (const Standard_Failure&) {
      // The engine names no culprit, so the null shape puts the blame on the whole chain.
      LeaveOut(chain, {});
      return false;
    }
    for (std::size_t k = 0; k < chain.Edges.size(); ++k)
      _Strips.push_back({skins.GetStrips()[k], chain.Edges[k].Wall, chain.Edges[k].Edge});
    for (const DraftSkins::FlatEnd& end : skins.GetFlatEnds()) {
      const TopoDS_Edge &first = chain.Edges.front().Edge, &last = chain.Edges.back().Edge;
      TopTools_IndexedMapOfShape vertices;
      TopExp::MapShapes(end.Face, TopAbs_VERTEX, vertices);
      // A flat end belongs to the end of the chain whose vertex it contains: the first edge if it
      // holds the start of that edge, else the last one.
      _Strips.push_back({end.Face, end.Wall, vertices.Contains(TopExp::FirstVertex(first, true)) ? first : last});
    }
    for (const TopoDS_Shape& face : skins.GetFaces()) _Faces.Append(face);
    _Caps.insert(_Caps.end(), skins.GetCaps().begin(), skins.GetCaps().end());
  }
  return true;
}

double FeatureStrips::FindExit(const RimEdge& iRim, double iLimit) {
  if (_Way.IsAdding()) return -1e300;
  // Kept by edge, since each turn of Run asks again and the intersections are costly.
  if (const double* const known = _Exits.Seek(iRim.Edge)) return *known;
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iRim.Wall);
  double exit = -1e300;
  for (const double ratio : {0.05, 0.25, 0.5, 0.75, 0.95}) {
    // A ruling that leaves a plane never meets it again, so planes have no exit.
    const auto border = IsPlane(surface) ? std::nullopt : BorderAt(iRim.Edge, iRim.Wall, ratio);
    const auto lean = border ? _Way.LeanAt(border->Tangent, border->Normal) : std::nullopt;
    if (!lean) continue;
    const GeomAPI_IntCS crossing(new Geom_Line(border->Point, gp_Dir(lean->Ruling)), surface);
    double nearest = iLimit;
    // The line is endless and also meets the surface at its own start. The 1e-4 drops that place
    // and all that lie before it.
    for (int k = 1; crossing.IsDone() && k <= crossing.NbPoints(); ++k)
      if (const double level = _Way.LevelOf(crossing.Point(k)); level > _Way.LevelOf(border->Point) + 1e-4)
        nearest = std::min(nearest, level);
    // Along one ruling the nearest exit counts, but among the rulings the farthest, so that the
    // strip is long enough for each of them.
    if (nearest < iLimit) exit = std::max(exit, nearest);
  }
  _Exits.Bind(iRim.Edge, exit);
  return exit;
}

std::vector<RimChain> FeatureStrips::BreakChains(const std::vector<RimChain>& iChains) const {
  if (_Breaks.IsEmpty()) return iChains;
  std::vector<RimChain> parts;
  for (RimChain chain : iChains) {
    const auto isBreak = [this](const RimEdge& iRim) { return _Breaks.Contains(TopExp::FirstVertex(iRim.Edge, true)); };
    if (const auto first = std::ranges::find_if(chain.Edges, isBreak); chain.IsClosed && first != chain.Edges.end()) {
      // A ring opens at its first break. With breaks at the starts of b and d, the ring a b c d
      // becomes b c d a and then the parts b c and d a.
      std::ranges::rotate(chain.Edges, first);
      chain.IsClosed = false;
    }
    parts.push_back({{}, chain.IsClosed});
    for (const RimEdge& rim : chain.Edges) {
      if (!parts.back().Edges.empty() && isBreak(rim)) parts.emplace_back();
      parts.back().Edges.push_back(rim);
    }
  }
  return parts;
}

bool FeatureStrips::IsSlow(const TopoDS_Face& iStrip) {
  constexpr int mostPoles = 120;
  const Handle(Geom_BSplineSurface) spline = Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(iStrip));
  return !spline.IsNull() && spline->NbUPoles() > mostPoles;
}

void FeatureStrips::LeaveOut(const RimChain& iChain, const TopoDS_Shape& iBlamed) {
  if (_Reach.HasLeaningEnds && !iBlamed.IsNull()) {
    // Add answers false for what was noted before. Then this remedy has already failed, and the
    // walls are left out below.
    if (iBlamed.ShapeType() == TopAbs_EDGE && _LeftEdges.Add(iBlamed)) return;
    if (iBlamed.ShapeType() == TopAbs_VERTEX && _Breaks.Add(iBlamed)) return;
  }
  const auto touches = [&](const RimEdge& iRim) {
    // The null shape must be caught first, as it has no type to ask for.
    if (iBlamed.IsNull() || iRim.Wall.IsSame(iBlamed) || iRim.Edge.IsSame(iBlamed)) return true;
    if (iBlamed.ShapeType() == TopAbs_VERTEX)
      return TopExp::FirstVertex(iRim.Edge).IsSame(iBlamed) || TopExp::LastVertex(iRim.Edge).IsSame(iBlamed);
    for (TopExp_Explorer edge(iRim.Wall, TopAbs_EDGE); edge.More(); edge.Next())
      for (const TopoDS_Shape& face : _Owners.FindFromKey(edge.Current()))
        if (face.IsSame(iBlamed)) return true;
    return false;
  };
  bool isAny = false;
  // The second pass takes all edges of the chain if none touches the culprit, so that the next
  // turn doesn't meet the same failure unchanged.
  for (const bool isCertain : {true, false}) {
    for (const RimEdge& rim : iChain.Edges) {
      if (isCertain && !touches(rim)) continue;
      isAny = true;
      DraftWay::Span wall;
      for (TopExp_Explorer edge(rim.Wall, TopAbs_EDGE); edge.More(); edge.Next()) {
        if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
        const DraftWay::Span span = _Way.SpanOf(TopoDS::Edge(edge.Current()));
        wall.Low = std::min(wall.Low, span.Low);
        wall.High = std::max(wall.High, span.High);
      }
      // On a wall from level 0 to 10, an edge that begins above 0.5 is left out alone; one that
      // begins higher up on the wall takes the wall with it.
      if (_Way.SpanOf(rim.Edge).Low > wall.Low + 0.05 * (wall.High - wall.Low))
        _LeftEdges.Add(rim.Edge);
      else
        _Left.Add(rim.Wall);
    }
    if (isAny) return;
  }
}
