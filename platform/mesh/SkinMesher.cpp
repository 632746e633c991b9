/*
 * Turns the faces and edges of a shape into a joined triangle mesh. Run first divides each edge
 * into points that its faces share, so that neighbours meet without gaps. It then meshes the faces
 * in parallel, and each face answers with the pieces of its border that it wants halved. Those
 * edges are divided and the faces along them meshed again, until no face asks for more or is left
 * out for good. At the end sides used twice are parted and the points renumbered. An optional
 * SkinMemory carries divisions and face meshes over from one skin to the next.
 */
#include "engine/SkinMesher.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepGProp.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_Curve.hxx>
#include <OSD_Parallel.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <chrono>
#include <optional>

#include "engine/EngineSampling.h"
#include "engine/SkinMemory.h"
#include "mesh/MeshIndex.h"

namespace {

// Runs the calls and answers the numbers of those that failed. Engine errors are failures. What takes longer goes on on several
// threads: most skins are done before these would have woken up.
template <class Call>
std::vector<std::size_t> RunAll(std::size_t iCount, const Call& iCall) {
  // Chars and not a vector<bool>: threads write to neighbouring places at once, and packed bits
  // would share their bytes. A call that ends in an engine error leaves its zero here and so
  // counts as failed.
  std::vector<char> isGood(iCount);
  const auto call = [&](int iNumber) {
    try {
      isGood[At(iNumber)] = iCall(At(iNumber));
    } catch (const Standard_Failure&) {
    }
  };
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds alone(20);
  const Clock::time_point start = Clock::now();
  int next = 0;
  while (next < static_cast<int>(iCount) && Clock::now() - start < alone) call(next++);
  // The last argument keeps the rest on this thread when fewer than eight calls are left: with 95
  // of 100 done the last five go on here, with 50 done the others are shared out.
  OSD_Parallel::For(next, static_cast<int>(iCount), call, iCount - At(next) < 8);
  std::vector<std::size_t> failed;
  // In ascending order, which DivideEdges needs for its binary search.
  for (std::size_t number = 0; number < iCount; number++)
    if (!isGood[number]) failed.push_back(number);
  return failed;
}

void LeaveOut(SkinFace& ioFace) {
  // Only the shape outlives the reset. Without lines the face no longer holds on to its edges, so
  // ForgetUnusedEdges can drop them, and without divisions Run doesn't wait for it any more.
  const TopoDS_Face shape = ioFace.Shape;
  ioFace = {};
  ioFace.Shape = shape;
  ioFace.IsMissing = true;
}

bool IsNarrow(const TopoDS_Face& iFace) {
  GProp_GProps area, border;
  BRepGProp::SurfaceProperties(iFace, area);
  BRepGProp::LinearProperties(iFace, border);
  return FaceMesher::IsNarrow(std::abs(area.Mass()), border.Mass());
}

// From one of these places to another. With parameters the points between keep their places along the line; equal steps keep
// them apart from each other.
void Straighten(FaceBorderLine& ioLine, std::size_t iFirst, std::size_t iLast, const std::vector<double>* iParams) {
  const FaceBorderLine::Point first = ioLine.Points[iFirst], last = ioLine.Points[iLast];
  const auto at = [&](std::size_t place) { return iParams ? (*iParams)[place] : static_cast<double>(place); };
  // Both end places stay where they are. Between places 2 and 6, place 3 goes a quarter of the way
  // with equal steps; with parameters 0, 0.1 and 1 the middle one goes a tenth of the way.
  for (std::size_t place = iFirst + 1; place < iLast; place++)
    for (int axis = 0; axis < 2; axis++)
      ioLine.Points[place].Param[axis] =
          std::lerp(first.Param[axis], last.Param[axis], (at(place) - at(iFirst)) / (at(iLast) - at(iFirst)));
}

// Puts a new point into the middle of a side that two triangles of the face share.
void HalveSide(SkinFace& ioFace, const FaceMesher::Chord& iSide) {
  FaceMesher::Node middle;
  const FaceMesher::Node &from = ioFace.Nodes[At(iSide.From)], &to = ioFace.Nodes[At(iSide.To)];
  // Along its free axis an end has no parameter of its own that counts, so the middle takes over
  // that of the other end; a mean would pull the point sideways.
  for (int axis = 0; axis < 2; axis++)
    middle.Param[axis] = from.FreeAxis == axis ? to.Param[axis]
                         : to.FreeAxis == axis ? from.Param[axis]
                                               : (from.Param[axis] + to.Param[axis]) / 2;
  EngineSurface(ioFace.Shape).PointAndNormal(middle.Param[0], middle.Param[1], middle.Point, middle.Normal);
  const auto number = static_cast<int>(ioFace.Nodes.size());
  // This may move the nodes in memory, so the references from and to must not be read after it.
  ioFace.Nodes.push_back(middle);
  const auto isIt = [&](int start, int end) { return (start == iSide.From || start == iSide.Twin) && end == iSide.To; };
  // Counted before the loop: the halves appended below already have the new point and need no
  // visit.
  const std::size_t count = ioFace.Triangles.size();
  for (std::size_t triangle = 0; triangle < count; triangle++)
    for (std::size_t corner = 0; corner < 3; corner++) {
      // A copy, as the triangle is overwritten and the list may move when the second half is
      // appended.
      const std::array<int, 3> old = ioFace.Triangles[triangle];
      const int start = old[corner], end = old[(corner + 1) % 3], third = old[(corner + 2) % 3];
      if (!isIt(start, end) && !isIt(end, start)) continue;
      // A triangle {a, b, c} with the side a-b becomes {a, n, c} and {n, b, c}. Both keep the
      // turning sense of the old one, and its other two sides live on, so further chords of the
      // same face can still be found.
      ioFace.Triangles[triangle] = {start, number, third};
      ioFace.Triangles.push_back({number, end, third});
      break;
    }
}

}  // namespace

void SkinMemory::GoOn() {
  constexpr int most = 4;  // skins without a shape, until it is forgotten
  const auto forget = [&](auto& ioKnown, const auto& iFindLast) {
    // Collected first and removed afterwards, since unbinding an entry would pull it away from
    // under the iterator. With four skins allowed, what was last met in skin 3 stays through skins
    // 4 to 6 and goes at the end of skin 7.
    std::vector<TopoDS_Shape> old;
    for (typename std::decay_t<decltype(ioKnown)>::Iterator entry(ioKnown); entry.More(); entry.Next())
      if (iFindLast(entry.Value()) + most <= Skins) old.push_back(entry.Key());
    for (const TopoDS_Shape& shape : old) ioKnown.UnBind(shape);
  };
  forget(Edges, [](const Edge& edge) { return edge.Met; });
  // All meshes of a face stay as long as the one met last. The list must not be empty here;
  // Remember adds a mesh as soon as it binds a list.
  forget(Faces, [](const std::vector<Face>& faces) { return std::ranges::max(faces, {}, &Face::Met).Met; });
  Skins++;
}

SkinMesher::SkinMesher(const std::vector<TopoDS_Face>& iFaces, const std::vector<TopoDS_Edge>& iEdges, const MeshLimits& iLimits,
                       SkinMemory* ioMemory)
    : _Limits(iLimits), _Memory(ioMemory) {
  TopTools_IndexedMapOfShape edges, vertices;
  const auto addEdge = [&](const TopoDS_Edge& shape) {
    // The map ignores orientation, so two faces that run along an edge in opposite directions get
    // the same SkinEdge. It counts from 1 and answers 0 for an unknown shape; Edges grows in step
    // with it, hence the number less one.
    const int known = edges.FindIndex(shape);
    if (known) return known - 1;
    SkinEdge& edge = Edges.emplace_back();
    // Always forward, so that ends and parameters run the way of the curve whichever face brought
    // the edge.
    edge.Shape = TopoDS::Edge(shape.Oriented(TopAbs_FORWARD));
    edge.Ends[0] = vertices.Add(TopExp::FirstVertex(edge.Shape));
    edge.Ends[1] = vertices.Add(TopExp::LastVertex(edge.Shape));
    return edges.Add(shape) - 1;
  };
  // These go first and so take the first places in Edges, before edges that only the faces know.
  for (const TopoDS_Edge& edge : iEdges) addEdge(edge);
  for (const TopoDS_Face& shape : iFaces) {
    SkinFace& face = Faces.emplace_back();
    face.Shape = TopoDS::Face(shape.Oriented(TopAbs_FORWARD));
    for (TopExp_Explorer line(face.Shape, TopAbs_EDGE); line.More(); line.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(line.Current());
      // Edges inside or outside a face, without being its border, have no side to mesh.
      if (edge.Orientation() != TopAbs_FORWARD && edge.Orientation() != TopAbs_REVERSED) continue;
      // A degenerated edge has no length in space. It becomes a line without an edge, numbered -1,
      // that keeps just the vertex it shrinks to.
      if (BRep_Tool::Degenerated(edge))
        face.Lines.push_back({edge, -1, vertices.Add(TopExp::FirstVertex(edge))});
      else
        face.Lines.push_back({edge, addEdge(edge), 0});
      if (face.Lines.back().Edge >= 0) Edges[At(face.Lines.back().Edge)].IsUnused = false;
    }
  }
  for (int vertex = 1; vertex <= vertices.Extent(); vertex++)
    Points.push_back(FromEngine(BRep_Tool::Pnt(TopoDS::Vertex(vertices(vertex)))));
  // Points up to here are vertices and keep their numbers for good; SortPoints moves only those
  // behind them.
  _Vertices = Points.size();
}

void SkinMesher::DivideEdges() {
  MeshLimits limits = _Limits;
  limits.Sag = std::min(limits.Sag, limits.EdgeSag);
  const std::vector<std::size_t> failed = RunAll(Edges.size(), [&](std::size_t number) {
    SkinEdge& edge = Edges[number];
    if (edge.IsUnused) return true;
    double low, high;
    BRep_Tool::Range(edge.Shape, low, high);
    // What is known holds only for exactly the same range of parameters. The calls run in parallel
    // and just read the memory; it is written below, once they are done.
    if (const SkinMemory::Edge* const known = _Memory ? _Memory->Edges.Seek(edge.Shape) : nullptr;
        known && known->Params.front() == low && known->Params.back() == high) {
      edge.Params = known->Params;
      edge.IsStraight = known->IsStraight;
      return true;
    }
    const BRepAdaptor_Curve adaptor(edge.Shape);
    const EngineCurve curve(adaptor);
    edge.Params = DivideCurve(curve, low, high, limits);
    if (edge.Params.empty()) return false;
    edge.IsStraight = curve.IsStraight();
    // A closed edge needs three pieces at least, or its points would enclose nothing: a range from
    // 0 to 6 becomes 0, 2, 4, 6.
    if (edge.Ends[0] == edge.Ends[1] && edge.Params.size() < 4)
      edge.Params = {low, low + (high - low) / 3, high - (high - low) / 3, high};
    return true;
  });
  // Stored before PartTwins and the rounds of Run add points, so the memory keeps the plain
  // division, which depends on the edge alone and not on its neighbours.
  if (_Memory)
    for (const SkinEdge& edge : Edges) {
      if (SkinMemory::Edge* const known = _Memory->Edges.ChangeSeek(edge.Shape))
        known->Met = _Memory->Skins;
      else if (!edge.Params.empty())
        _Memory->Edges.Bind(edge.Shape, {edge.Params, edge.IsStraight, _Memory->Skins});
    }
  for (SkinFace& face : Faces)
    if (std::ranges::any_of(face.Lines, [&](const FaceLine& line) {
          return line.Edge >= 0 && std::ranges::binary_search(failed, At(line.Edge));
        }))
      LeaveOut(face);
  if (!failed.empty()) ForgetUnusedEdges();  // the others may have millions of points
  // Before the points are placed, because it may still add parameters.
  PartTwins();
  for (SkinEdge& edge : Edges) PlacePoints(edge);
}

// Edges between the same two vertices must not become one segment.
void SkinMesher::PartTwins() {
  std::vector<std::pair<std::pair<int, int>, std::size_t>> single;
  // The smaller vertex goes first, so an edge from 3 to 7 and one from 7 to 3 give the same pair
  // and lie side by side after sorting.
  for (std::size_t number = 0; number < Edges.size(); number++)
    if (Edges[number].Params.size() == 2) single.emplace_back(std::minmax(Edges[number].Ends[0], Edges[number].Ends[1]), number);
  std::sort(single.begin(), single.end());
  for (std::size_t place = 0; place < single.size(); place++) {
    const bool isTwin = (place > 0 && single[place - 1].first == single[place].first) ||
                        (place + 1 < single.size() && single[place + 1].first == single[place].first);
    SkinEdge& edge = Edges[single[place].second];
    // Each curved twin gets a point in the middle, a straight one stays as it is: of an arc and
    // its chord only the arc is bent away.
    if (isTwin && !edge.IsStraight) edge.Params.insert(edge.Params.begin() + 1, (edge.Params[0] + edge.Params[1]) / 2);
  }
}

void SkinMesher::PlacePoints(SkinEdge& ioEdge) {
  // The inner points always go to the end of the list, in one run. Those of an earlier division
  // stay behind unused until SortPoints, and the mark makes Run mesh the faces along this edge
  // again.
  ioEdge.FirstPoint = static_cast<int>(Points.size());
  ioEdge.IsChanged = true;
  if (ioEdge.Params.size() < 3) return;
  const BRepAdaptor_Curve curve(ioEdge.Shape);
  for (std::size_t place = 1; place + 1 < ioEdge.Params.size(); place++)
    Points.push_back(FromEngine(curve.Value(ioEdge.Params[place])));
}

// Runs for several faces at once: it may read the shared edges and points but must write to its
// own face only. False means that the face can't be meshed and is to be left out.
bool SkinMesher::MeshFace(SkinFace& ioFace, bool iTestsSides) const {
  const EngineSurface surface(ioFace.Shape);
  // On a plane the curves are exact: what crosses there by more than the sag is to stay wrong.
  const auto staysNear = [&](const FaceBorderLine& iFirst, const FaceBorderLine& iSecond) {
    for (std::size_t place = 0; place < iFirst.Points.size(); place++) {
      const double(&first)[2] = iFirst.Points[place].Param, (&second)[2] = iSecond.Points[place].Param;
      if (std::hypot(first[0] - second[0], first[1] - second[1]) > _Limits.Sag) return false;
    }
    return true;
  };
  const auto straighten = [&](const FaceLine& iLine, FaceBorderLine& ioPoints) {
    const std::vector<double>& params = Edges[At(iLine.Edge)].Params;
    // Parts are kept as parameters and not as places, so they stay right when the edge is divided
    // further.
    for (const SkinFace::Straight& part : ioFace.Straightened)
      if (part.Edge == iLine.Edge) {
        // Widens the part to the points around it. With parameters 0, 1, 2, 3, 4 and a part from
        // 1.5 to 2.5 the ends are places 1 and 3, and only place 2 moves. Parts that reach beyond
        // the edge are cut to its ends.
        const auto first = std::ranges::upper_bound(params, std::max(part.Low, params.front())),
                   last = std::ranges::lower_bound(params, part.High);
        FaceBorderLine straight = ioPoints;
        Straighten(straight, At(first - params.begin() - 1), At(std::min(last, params.end() - 1) - params.begin()),
                   surface.IsFlat() ? &params : nullptr);
        if (!surface.IsFlat() || staysNear(ioPoints, straight)) ioPoints = std::move(straight);
      }
  };
  std::vector<FaceBorderLine> border;
  for (const FaceLine& line : ioFace.Lines) {
    FaceBorderLine& points = border.emplace_back();
    points.Edge = line.Edge;
    points.IsReversed = line.Shape.Orientation() == TopAbs_REVERSED;
    // On a plane the points of the mesh are projected themselves, without a curve on the surface.
    if (line.Edge >= 0 && surface.IsFlat()) {
      const SkinEdge& edge = Edges[At(line.Edge)];
      for (std::size_t place = 0; place < edge.Params.size(); place++) {
        FaceBorderLine::Point& point = points.Points.emplace_back();
        point.Vertex = edge.PointAt(place);
        surface.Project(Points[At(point.Vertex)], point.Param[0], point.Param[1]);
      }
      straighten(line, points);
      continue;
    }
    double low, high;
    // The line's own orientation matters here: a seam has two curves on the surface, and it
    // chooses between them.
    const Handle(Geom2d_Curve) onSurface = BRep_Tool::CurveOnSurface(line.Shape, ioFace.Shape, low, high);
    if (onSurface.IsNull()) return false;
    const Geom2dAdaptor_Curve curve(onSurface, low, high);
    const auto add = [&](int vertex, double param) {
      const gp_Pnt2d place = curve.Value(param);
      points.Points.push_back({vertex, {place.X(), place.Y()}});
    };
    // A pole is one point in space but a whole side in parameters, so the same vertex goes in at
    // both ends.
    if (line.Edge < 0) {
      add(line.Pole, low);
      add(line.Pole, high);
      continue;
    }
    const SkinEdge& edge = Edges[At(line.Edge)];
    // The curve on the surface may have another range than the edge. For an edge from 0 to 2 and a
    // curve from 1 to 5 the stretch is 2, and parameter 0.5 lands at 2.
    const double edgeLow = edge.Params.front(), stretch = (high - low) / (edge.Params.back() - edgeLow);
    for (std::size_t place = 0; place < edge.Params.size(); place++)
      add(edge.PointAt(place), low + stretch * (edge.Params[place] - edgeLow));
    straighten(line, points);
  }
  if (border.empty()) return false;
  std::optional<FaceMesher> mesher(std::in_place, surface, _Limits, Points);
  const bool isGood = !ioFace.IsNarrow && mesher->Run(border, iTestsSides, !ioFace.Straightened.empty());
  if (!isGood || std::ranges::any_of(mesher->GetDivisions(), &FaceMesher::Division::IsCrossing)) {
    // Area and border are measured only after a failure or a crossing, and a face once found
    // narrow stays so. It then starts over with a fresh mesher. A crossing in a face that isn't
    // narrow is no failure: it is handed on with the divisions.
    ioFace.IsNarrow = ioFace.IsNarrow || IsNarrow(ioFace.Shape);
    if (ioFace.IsNarrow) mesher.emplace(surface, _Limits, Points);
    if (ioFace.IsNarrow ? !mesher->RunNarrow(border) : !isGood) return false;
  }
  ioFace.Nodes = mesher->GetNodes();
  ioFace.Triangles = mesher->GetTriangles();
  ioFace.Divisions = mesher->GetDivisions();
  ioFace.Chords = mesher->GetChords();
  return true;
}

// The points of its lines one after the other, and where they are.
std::vector<int> SkinMesher::ListBorder(const SkinFace& iFace, std::vector<double>& oPlaces) const {
  std::vector<int> points;
  const auto add = [&](int point, double param) {
    points.push_back(point);
    const ZorMathPoint& place = Points[At(point)];
    // Four numbers for each point. Recall compares them exactly, so a mesh is used again only if
    // every parameter and place is the same.
    oPlaces.insert(oPlaces.end(), {param, place.X, place.Y, place.Z});
  };
  for (const FaceLine& line : iFace.Lines) {
    if (line.Edge < 0) {
      add(line.Pole, 0);
      continue;
    }
    const SkinEdge& edge = Edges[At(line.Edge)];
    for (std::size_t place = 0; place < edge.Params.size(); place++) add(edge.PointAt(place), edge.Params[place]);
  }
  return points;
}

bool SkinMesher::Recall(SkinFace& ioFace, bool iTestsSides) const {
  std::vector<SkinMemory::Face>* const known = _Memory ? _Memory->Faces.ChangeSeek(ioFace.Shape) : nullptr;
  // Straightened parts change the mesh without showing in the border, so such faces are always
  // meshed anew.
  if (!known || ioFace.IsNarrow || !ioFace.Straightened.empty()) return false;
  std::vector<double> places;
  const std::vector<int> border = ListBorder(ioFace, places);
  for (SkinMemory::Face& face : *known) {
    if (face.TestsSides != iTestsSides || face.Border != places) continue;
    face.Met = _Memory->Skins;
    ioFace.IsNarrow = face.IsNarrow;
    ioFace.Nodes = face.Nodes;
    ioFace.Triangles = face.Triangles;
    ioFace.Divisions = face.Divisions;
    ioFace.Chords = face.Chords;
    // The memory numbers nodes by their place in the border and divisions by their line, as point
    // and edge numbers differ from skin to skin. Here both are turned back into those of this
    // skin.
    for (FaceMesher::Node& node : ioFace.Nodes)
      if (node.Vertex >= 0) node.Vertex = border[At(node.Vertex)];
    for (FaceMesher::Division& division : ioFace.Divisions) division.Edge = ioFace.Lines[At(division.Edge)].Edge;
    return true;
  }
  return false;
}

void SkinMesher::Remember(const SkinFace& iFace, bool iTestsSides) {
  SkinMemory::Face face{{},           iTestsSides,   iFace.IsNarrow, iFace.Nodes, iFace.Triangles, iFace.Divisions,
                        iFace.Chords, _Memory->Skins};
  const std::vector<int> border = ListBorder(iFace, face.Border);
  // The reverse of what Recall does: if the border starts with points 12 and 15, a node at 15 is
  // stored as 1. Nodes inside the face have no vertex and stay as they are.
  for (FaceMesher::Node& node : face.Nodes)
    if (node.Vertex >= 0) node.Vertex = static_cast<int>(std::ranges::find(border, node.Vertex) - border.begin());
  for (FaceMesher::Division& division : face.Divisions)
    division.Edge = static_cast<int>(std::ranges::find(iFace.Lines, division.Edge, &FaceLine::Edge) - iFace.Lines.begin());
  if (!_Memory->Faces.IsBound(iFace.Shape)) _Memory->Faces.Bind(iFace.Shape, {});
  _Memory->Faces.ChangeFind(iFace.Shape).push_back(std::move(face));
}

// Lines that still cross when they are fine do so truly: where surfaces touch, the engine's curves can wander by a tenth of a
// millimetre. The least exact of them gets a straight line there instead, for the triangulation alone: beside the crossing, as at
// a cusp, then farther and farther, and in the end between its ends.
void SkinMesher::Untangle(SkinFace& ioFace) {
  const auto findKnown = [&](int iEdge) { return std::ranges::find(ioFace.Straightened, iEdge, &SkinFace::Straight::Edge); };
  const auto isWhole = [&](const SkinFace::Straight& iPart) {
    const std::vector<double>& params = Edges[At(iPart.Edge)].Params;
    return iPart.Low <= params.front() && iPart.High >= params.back();
  };
  int worst = -1;
  std::pair<double, bool> most(0, false);  // its tolerance, and whether there is anything to straighten
  for (const FaceMesher::Division& division : ioFace.Divisions) {
    if (!division.IsCrossing) continue;
    if (const auto known = findKnown(division.Edge); known != ioFace.Straightened.end() && isWhole(*known)) continue;
    const SkinEdge& edge = Edges[At(division.Edge)];
    // Compared by tolerance first; if two are equal, a curve goes before a straight edge. Lines
    // already straight from end to end have been passed over, so in the end there may be none
    // left, and the divisions stay for ApplyDivisions.
    const std::pair own(BRep_Tool::Tolerance(edge.Shape), !edge.IsStraight);
    if (own <= most) continue;
    most = own;
    worst = division.Edge;
  }
  if (worst < 0) return;
  const std::vector<double>& params = Edges[At(worst)].Params;
  const auto known = findKnown(worst);
  // A new part starts inside out, from the last parameter to the first, so that the first crossing
  // piece sets both ends.
  SkinFace::Straight part =
      known != ioFace.Straightened.end() ? *known : SkinFace::Straight{worst, params.back(), params.front()};
  for (const FaceMesher::Division& division : ioFace.Divisions)
    if (division.Edge == worst && division.IsCrossing) {
      part.Low = std::min(part.Low, params[At(division.Piece)]);
      part.High = std::max(part.High, params[At(division.Piece) + 1]);
    }
  // Grows by its own length on both sides: a crossing from 4 to 5 gives 3 to 6, and if that isn't
  // enough, the next round gives 0 to 9.
  const double wider = part.High - part.Low;
  part.Low -= wider;
  part.High += wider;
  if (known != ioFace.Straightened.end())
    *known = part;
  else
    ioFace.Straightened.push_back(part);
  // The face should be meshed with the straight part before anything is halved for it. As no point
  // moves, the edge has to be marked by hand, or Run would pass the face over.
  ioFace.Divisions.clear();
  Edges[At(worst)].IsChanged = true;
}

// Halves the pieces that faces complained about. A face that isn't content with the shortest ones never will be, but where lines
// cross and may still be straightened: a curve can begin with a hook of some millionths.
void SkinMesher::ApplyDivisions(bool iMayStraighten) {
  const auto isShortest = [&](const FaceMesher::Division& division) {
    const std::vector<double>& params = Edges[At(division.Edge)].Params;
    return params[At(division.Piece) + 1] - params[At(division.Piece)] <= 1e-7 * (params.back() - params.front());
  };
  std::vector<FaceMesher::Division> all;
  for (SkinFace& face : Faces) {
    if (std::ranges::any_of(face.Divisions, [&](const FaceMesher::Division& division) {
          return isShortest(division) && !(iMayStraighten && division.IsCrossing);
        }))
      LeaveOut(face);
    for (const FaceMesher::Division& division : face.Divisions)
      if (isShortest(division))
        Edges[At(division.Edge)].IsChanged = true;  // it waits for that
      else
        all.push_back(division);
    face.Divisions.clear();
  }
  // Both faces along an edge may ask for the same piece. Sorting brings such requests together,
  // and just one of them is kept.
  std::sort(all.begin(), all.end());
  const auto isSame = [](const FaceMesher::Division& first, const FaceMesher::Division& second) {
    return first.Edge == second.Edge && first.Piece == second.Piece;
  };
  all.erase(std::unique(all.begin(), all.end(), isSame), all.end());
  // From the last piece down, so that the numbers of those to come stay right.
  for (auto division = all.rbegin(); division != all.rend(); ++division) {
    std::vector<double>& params = Edges[At(division->Edge)].Params;
    // With parameters 0, 1, 2 and both pieces to halve, piece 1 goes first and gives 0, 1, 1.5, 2;
    // piece 0 is then still the one from 0 to 1.
    params.insert(params.begin() + division->Piece + 1, (params[At(division->Piece)] + params[At(division->Piece) + 1]) / 2);
    // Once for each edge, after its lowest piece: every call appends all inner points anew.
    if (std::next(division) == all.rend() || std::next(division)->Edge != division->Edge) PlacePoints(Edges[At(division->Edge)]);
  }
}

// Two faces may join the same two points of their borders by a side of their own, or one face two points that are neighbours on
// an edge elsewhere, or a point twice to the same pole. All but one of these sides get a point in the middle, so that no edge of
// the mesh has more than two triangles.
void SkinMesher::PartChords() {
  struct Chord {
    int Low, High, Face, Place;  // no face: a piece of an edge
    auto operator<=>(const Chord&) const = default;
  };
  std::vector<Chord> chords;
  const auto add = [&](int from, int to, int face, int place) {
    chords.push_back({std::min(from, to), std::max(from, to), face, place});
  };
  // Raised by the number of nodes after each face, so inner points of two faces never look like
  // the same one.
  auto inner = static_cast<int>(Points.size());  // points inside faces get numbers of their own for the comparison
  for (std::size_t number = 0; number < Faces.size(); number++) {
    const SkinFace& face = Faces[number];
    const auto vertexOf = [&](int node) {
      const int vertex = face.Nodes[At(node)].Vertex;
      return vertex >= 0 ? vertex : inner + node;
    };
    for (std::size_t place = 0; place < face.Chords.size(); place++)
      add(vertexOf(face.Chords[place].From), vertexOf(face.Chords[place].To), static_cast<int>(number), static_cast<int>(place));
    inner += static_cast<int>(face.Nodes.size());
  }
  if (chords.empty()) return;
  for (const SkinEdge& edge : Edges)
    for (std::size_t place = 1; place < edge.Params.size(); place++) add(edge.PointAt(place - 1), edge.PointAt(place), -1, 0);
  // Pieces of edges have face -1 and so come first among sides with the same ends. They are the
  // ones that stay: if an edge and faces 2 and 5 join points 4 and 9, both faces get a middle
  // point; without the edge only face 5 does.
  std::sort(chords.begin(), chords.end());
  for (std::size_t place = 1; place < chords.size(); place++) {
    const Chord &before = chords[place - 1], &chord = chords[place];
    if (chord.Face < 0 || chord.Low != before.Low || chord.High != before.High) continue;
    SkinFace& face = Faces[At(chord.Face)];
    HalveSide(face, face.Chords[At(chord.Place)]);
  }
}

// Puts the points back in the order of the edges, without those that divisions left behind.
void SkinMesher::SortPoints() {
  std::vector<int> numberOf(Points.size(), 0);
  std::vector<ZorMathPoint> sorted(Points.begin(), Points.begin() + static_cast<std::ptrdiff_t>(_Vertices));
  for (std::size_t vertex = 1; vertex < _Vertices; vertex++) numberOf[vertex] = static_cast<int>(vertex);
  for (SkinEdge& edge : Edges) {
    const auto first = static_cast<int>(sorted.size());
    for (std::size_t place = 1; place + 1 < edge.Params.size(); place++) {
      numberOf[At(edge.PointAt(place))] = static_cast<int>(sorted.size());
      sorted.push_back(Points[At(edge.PointAt(place))]);
    }
    // Set only now, since the old places are still looked up in the loop above.
    edge.FirstPoint = first;
  }
  Points = std::move(sorted);
  for (SkinFace& face : Faces)
    for (FaceMesher::Node& node : face.Nodes)
      if (node.Vertex >= 0) node.Vertex = numberOf[At(node.Vertex)];
}

// Edges of faces that were left out have no place in the mesh.
void SkinMesher::ForgetUnusedEdges() {
  for (SkinEdge& edge : Edges) edge.IsUnused = true;
  for (const SkinFace& face : Faces)
    for (const FaceLine& line : face.Lines)
      if (line.Edge >= 0) Edges[At(line.Edge)].IsUnused = false;
  // Without parameters an edge adds no points and no pieces in the steps that follow.
  for (SkinEdge& edge : Edges)
    if (edge.IsUnused) edge.Params.clear();
}

void SkinMesher::Run() {
  constexpr int MostRounds = 16, FineRounds = 5;  // after these, lines are fine enough to show what is truly wrong
  const auto isWaiting = [](const SkinFace& face) { return !face.Divisions.empty(); };
  DivideEdges();
  for (int round = 0;; round++) {
    std::vector<SkinFace*> waiting;
    for (SkinFace& face : Faces)
      if (std::any_of(face.Lines.begin(), face.Lines.end(),
                      [this](const FaceLine& line) { return line.Edge >= 0 && Edges[At(line.Edge)].IsChanged; }))
        waiting.push_back(&face);
    // The first five rounds only halve; from then on crossing lines are straightened too. The flag
    // is part of what Recall compares, as it can change the mesh.
    const bool testsSides = round < FineRounds;
    std::vector<char> isNew(waiting.size());  // and worth remembering
    const auto mesh = [&](std::size_t number) {
      SkinFace& face = *waiting[number];
      if (Recall(face, testsSides)) return true;
      // Asked before meshing, which may find the face narrow; that finding is then remembered
      // along with the mesh.
      isNew[number] = _Memory && !face.IsNarrow && face.Straightened.empty();
      return MeshFace(face, testsSides);
    };
    for (const std::size_t failed : RunAll(waiting.size(), mesh)) {
      LeaveOut(*waiting[failed]);
      isNew[failed] = false;
    }
    // On this thread alone, because it adds to the memory that Recall reads in parallel.
    for (std::size_t number = 0; number < waiting.size(); number++)
      if (isNew[number]) Remember(*waiting[number], testsSides);
    // After all faces along the edges have been meshed, and before the steps below mark edges for
    // the next round.
    for (SkinEdge& edge : Edges) edge.IsChanged = false;
    // Whoever still wants something in the last round is left out, so the loop is sure to end.
    if (round + 1 == MostRounds)
      for (SkinFace& face : Faces)
        if (isWaiting(face)) LeaveOut(face);
    if (std::ranges::none_of(Faces, isWaiting)) break;
    if (round >= FineRounds)
      for (SkinFace& face : Faces) Untangle(face);
    ApplyDivisions(round < FineRounds);
  }
  if (_Memory) _Memory->GoOn();
  // The order counts: edges of faces left out must be gone before sides are compared with edge
  // pieces, and the points are renumbered once no more edges will change.
  ForgetUnusedEdges();
  PartChords();
  SortPoints();
}
