/*
 * Finds the outline, in two halves, of a filling between two cap faces of a body. Find sorts the
 * convex edges of each cap into a chain with one corner inside, lays a middle line between the two
 * corners on the parting body, and then gets the two sides, either along edges of the body or as
 * new lines projected onto it. The steps share the caps: the second is matched to the first before
 * the sides are made, and building sides may lengthen the chains. CreateHalf reads what Find has
 * left, so it needs a Find that returned true.
 */
#include "GapOutline.h"

#include <algorithm>

#include "build/ZorBodyOfCells.h"
#include "build/ZorRemoveFacesInShell.h"
#include "build/ZorTopSkin.h"
#include "math/ZorMathSetOfPointsND.h"
#include "project/ZorProjectWires.h"
#include "search/ZorCurveIntersection.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

static constexpr int Sharp = 1, GoesOn = 2;

// Body, caps and parting body are kept as plain pointers and must outlive the outline. A null
// parting body is accepted here, but Find then returns false.
GapOutline::GapOutline(ZorTopData iTopData, ZorBody* iBody, ZorFace* iFirstCap, ZorFace* iSecondCap, ZorBody* iParting)
    : _TopData(iTopData.GetSilentCopy()), _Body(iBody), _Parting(iParting) {
  _Caps[0].Face = iFirstCap;
  _Caps[1].Face = iSecondCap;
}

// Stops at the first step that fails. The lists of the caps are appended to and not cleared
// before, so Find is meant for one call per object.
bool GapOutline::Find() {
  for (Cap& cap : _Caps)
    if (!ReadCap(cap) || !OrderChain(cap)) return false;
  // The first end of the first cap decides for both sides. With two or more edges there besides
  // the cap's border, the sides follow edges of the body; with one or none, new lines are built.
  ZorListPtrZorEdge leaving = EdgesAt(_Caps[0].Ends[0]);
  leaving.Remove(_Caps[0].Border);
  const bool hasSides = leaving.Size() > 1;
  // Part -1 keeps both departures at the corners themselves and leaves the chains as they are.
  const Departure from = FindDeparture(_Caps[0].Middle, _Caps[0], -1), to = FindDeparture(_Caps[1].Middle, _Caps[1], -1);
  _MiddleLine = CreateBridge(from, to, _Parting);
  if (!_MiddleLine) return false;
  // OrderChain begins at whichever free end comes first, so end 0 of one cap may lie across from
  // end 1 of the other. Ends and parts must change places together: from here on, one index means
  // the same side on both caps. The test needs the middle line and can't come earlier.
  if (!AreOnSameSide(_Caps[0].Ends[0], _Caps[1].Ends[0])) {
    std::swap(_Caps[1].Ends[0], _Caps[1].Ends[1]);
    std::swap(_Caps[1].Parts[0], _Caps[1].Parts[1]);
  }
  return hasSides ? FollowSides() : BuildSides();
}

bool GapOutline::ReadCap(Cap& ioCap) const {
  const ZorShell* const shell = ZorTopTools::GetShell(_Body, ioCap.Face);
  if (!shell) return false;
  ioCap.Border = ZorTopTools::GetAllEdges(ioCap.Face);
  for (ZorEdge* const edge : ioCap.Border) {
    ZorListPtrZorFace faces;
    TopologicalBasic::GetBnddFaces(edge, _Body, faces);
    faces.Remove(ioCap.Face);
    // Without exactly one face beyond it, an edge has no clear neighbour and stays out of the
    // chain.
    if (faces.Size() != 1) continue;
    // Convexity is judged at half the edge only, and that answer stands for its whole length.
    ZorCrvParam middle;
    middle.SetParam(0.5, edge->GetLimits());
    ZorTopSharpness sharpness;
    ZorTopData topData = _TopData;
    edge->GetSharpness(&topData, ioCap.Face, faces[1], sharpness, &middle, shell, _Body->GetFactory()->GetResolution(1));
    if (sharpness.Convexity != 1) continue;
    // Both lists grow together, since FindFace takes the position of an edge in the chain as that
    // of its neighbour.
    ioCap.Chain.Append(edge);
    ioCap.Neighbours.Append(faces[1]);
  }
  return true;
}

static bool IsEnd(const ZorEdge* iEdge, const ZorVertex* iVertex) {
  return iEdge->GetStartVertex() == iVertex || iEdge->GetEndVertex() == iVertex;
}

bool GapOutline::OrderChain(Cap& ioCap) const {
  // A vertex met a second time is taken out again, so the free ends remain. Edges A-B and B-C
  // leave A and C; a closed ring leaves none and is refused.
  ZorListPtrZorVertex free;
  for (const ZorEdge* const edge : ioCap.Chain)
    for (ZorVertex* const vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
      free.Locate(vertex) ? free.Remove(vertex) : free.Append(vertex);
  if (free.Size() < 2) return false;
  ZorListPtrZorEdge rest = ioCap.Chain, ordered;
  ZorListPtrZorVertex vertices(free[1]);
  for (ZorVertex* current = free[1]; rest.Size() > 0;) {
    const auto next = std::ranges::find_if(rest, [&](const ZorEdge* edge) { return IsEnd(edge, current); });
    // The walk is stuck with edges left over: the chain forks or is in several pieces.
    if (next == rest.end()) return false;
    ZorEdge* const edge = *next;
    ordered.Append(edge);
    rest.Remove(edge);
    current = GetOtherVertex(edge, current);
    vertices.Append(current);
  }

  // The two ends don't count as corners. Between them there must be exactly one, or the filling
  // couldn't be split into two halves.
  int middle = 0;
  for (int i = 2; i < vertices.Size(); i++) {
    if (!IsCorner(vertices[i])) continue;
    if (middle != 0) return false;
    middle = i;
  }
  if (middle == 0) return false;
  // Edge i joins vertices i and i + 1. With three edges and the corner at vertex 3, edges 1 and 2
  // go to part 0 and edge 3 to part 1.
  for (int i = 1; i <= ordered.Size(); i++) ioCap.Parts[i < middle ? 0 : 1].Append(ordered[i]);
  ioCap.Ends[0] = vertices[1];
  ioCap.Ends[1] = vertices[vertices.Size()];
  ioCap.Middle = vertices[middle];
  return true;
}

ZorListPtrZorEdge GapOutline::EdgesAt(const ZorVertex* iVertex) const {
  ZorListPtrZorEdge edges;
  for (const ZorCellUse& use : iVertex->GetBounded(_Body))
    if (use.Cell->GetDimension() == 1) edges.Append(static_cast<ZorEdge*>(use.Cell));
  // Find and FindDeparture decide by the number of edges, so one with several uses must count
  // once.
  edges.RemoveDuplicates();
  return edges;
}

// A single edge whose two faces meet smoothly at the vertex is enough to rule out a corner. Edges
// without exactly two faces don't speak against it.
bool GapOutline::IsCorner(const ZorVertex* iVertex) const {
  return std::ranges::all_of(EdgesAt(iVertex), [&](const ZorEdge* edge) {
    ZorListPtrZorFace faces;
    TopologicalBasic::GetBnddFaces(edge, _Body, faces);
    return faces.Size() != 2 ||
           TopologicalBasic::CheckNormalContinuity(_TopData.GetSoftwareConfiguration(), faces[1], faces[2], iVertex) == Sharp;
  });
}

// The last edge round the vertex that leaves the cap beside a face of either chain. One that merely goes on from another edge
// belongs to the chain when it is longer than a point: the way leads on from its far end.
GapOutline::Departure GapOutline::FindDeparture(ZorVertex* iVertex, Cap& ioCap, int iPart) const {
  ZorEdge* found = nullptr;
  const ZorListPtrZorEdge around = EdgesAt(iVertex);
  for (ZorEdge* const edge : around) {
    ZorListPtrZorFace faces;
    TopologicalBasic::GetBnddFaces(edge, _Body, faces);
    const auto isBesideChain = [&](ZorFace* face) {
      return _Caps[0].Neighbours.Locate(face) > 0 || _Caps[1].Neighbours.Locate(face) > 0;
    };
    if (!ioCap.Border.Locate(edge) && std::ranges::any_of(faces, isBesideChain)) found = edge;
  }
  if (!found) return {};
  const bool goesOn = std::ranges::any_of(around, [&](const ZorEdge* edge) {
    return edge != found && TopologicalBasic::CheckTangencyContinuity(found, edge, iVertex) == GoesOn;
  });
  ZorVertex* const far = GetOtherVertex(found, iVertex);
  ZorListPtrZorEdge beyond = EdgesAt(far);
  beyond.Remove(found);
  // The way starts right here at the middle, where no other edge runs on into the found one, or
  // where the far end doesn't offer exactly one edge to take.
  if (!goesOn || iPart < 0 || beyond.Size() != 1) return {found, iVertex};
  // A shorter edge is still stepped over, but adds nothing to the chain.
  if (iVertex->GetMathPoint().DistanceTo(far->GetMathPoint()) > _Body->GetFactory()->GetResolution()) {
    ZorListPtrZorFace faces;
    TopologicalBasic::GetBnddFaces(found, _Body, faces);
    const auto known = std::ranges::find_if(faces, [&](ZorFace* face) { return ioCap.Neighbours.Locate(face) > 0; });
    if (known != faces.end()) {
      // CreateHalf later looks up the face beside each edge of a part, so part, chain and
      // neighbours must all get the new entry.
      ioCap.Parts[iPart].Append(found);
      ioCap.Chain.Append(found);
      ioCap.Neighbours.Append(*known);
    }
  }
  return {beyond[1], far};
}

// The tangent at the vertex, pointing into the edge. At the end of an edge it is turned round, as
// it would point out there.
static ZorMathVector TangentAwayFrom(const ZorVertex* iVertex, const ZorEdge* iEdge) {
  const bool isStart = iEdge->GetStartVertex() == iVertex;
  const ZorMathVector tangent = iEdge->GetTangent(isStart ? iEdge->GetStartParam() : iEdge->GetEndParam());
  return isStart ? tangent : tangent * -1.0;
}

// Goes on from one edge into the other, on the support.
ZorTemporary<ZorBody> GapOutline::CreateBridge(const Departure& iFrom, const Departure& iTo, ZorBody* iSupport) const {
  if (!iFrom.Edge || !iTo.Edge || !iSupport) return nullptr;
  ZorGeoFactory* const factory = _Body->GetFactory();
  // The bridge leaves the first edge and enters the last one, hence only the first is reversed. If
  // the first edge runs from its vertex towards -X, the bridge sets out towards +X.
  const ZorMathVector first = TangentAwayFrom(iFrom.Vertex, iFrom.Edge) * -1.0, last = TangentAwayFrom(iTo.Vertex, iTo.Edge);
  const double firstTangent[] = {first.X, first.Y, first.Z}, lastTangent[] = {last.X, last.Y, last.Z};
  ZorMathSetOfPointsNDTwoTangents points(3, 2);
  points.AddPoint(iFrom.Vertex->GetMathPoint());
  points.AddPoint(iTo.Vertex->GetMathPoint());
  points.SetFirstTangent(firstTangent);
  points.SetLastTangent(lastTangent);
  ZorEdgeCurve* const curve = factory->CreateSimCurve(factory->CreateCurve(&points, nullptr));
  ZorTopBuilder make(factory);
  const ZorCrvLimits limits = curve->GetLimits();
  ZorEdge* const edge = make.CreateEdge(curve, 1, make.CreateVertex(iFrom.Vertex->GetMathPoint()), limits.GetLow(),
                                        make.CreateVertex(iTo.Vertex->GetMathPoint()), limits.GetHigh());
  const ZorTemporary<ZorBody> wire(CreateBodyMonoWireMonoEdge(edge, factory));
  ZorTopData topData = _TopData;
  // The free curve touches the support at best near its ends; its projection is what lies on the
  // surfaces and carries the curves on them that AreOnSameSide and CreateHalf ask for.
  const std::unique_ptr<ZorTopSmartProject> projection(
      ZorCreateTopSmartProject(factory, &topData, wire.get(), iSupport, nullptr));
  projection->Run();
  return ZorTemporary<ZorBody>(projection->GetResult());
}

// Of the surfaces on which the middle line lies.
bool GapOutline::AreOnSameSide(const ZorVertex* iFirst, const ZorVertex* iSecond) const {
  ZorGeoFactory* const factory = _Body->GetFactory();
  const ZorTemporary<ZorPoint> from(factory->CreatePoint(iFirst->GetMathPoint())),
      to(factory->CreatePoint(iSecond->GetMathPoint()));
  const ZorTemporary<ZorLine> line(factory->CreateLine(from.get(), to.get()));
  // A straight line between the two vertices that meets such a surface in exactly one point has
  // changed sides. No crossing, or two, counts as the same side, and edges without a curve on a
  // surface have no say.
  return std::ranges::none_of(_MiddleLine->GetCells<ZorEdge>(), [&](const ZorEdge* edge) {
    const ZorPCurve* const onSurface = edge->GetEdgeCurve()->GetPCurve();
    if (!onSurface) return false;
    const std::unique_ptr<ZorIntersectionCrvSur> crossing(
        ZorCreateIntersection(factory, _TopData.GetSoftwareConfiguration(), line.get(), onSurface->GetSurface(), 0));
    return crossing->GetNumberOfPoints() == 1;
  });
}

bool GapOutline::BuildSides() {
  ZorListPtrZorCell caps(_Caps[0].Face);
  caps.Append(_Caps[1].Face);
  // The caps are left out so that the side lines land on the faces round the gap.
  const ZorTemporary<ZorBody> rest(ZorCreateBodyWithoutFaces(_Body, caps));
  for (const int side : {0, 1}) {
    // Side and part share their index here, which holds only after Find has matched the caps. The
    // calls may lengthen that part of either cap.
    const Departure from = FindDeparture(_Caps[0].Ends[side], _Caps[0], side);
    _SideLines[side] = CreateBridge(from, FindDeparture(_Caps[1].Ends[side], _Caps[1], side), rest.get());
    if (!_SideLines[side]) return false;
  }
  return true;
}

bool GapOutline::FollowSides() {
  for (const int side : {0, 1}) {
    _SideEdges[side] = FollowSide(side);
    if (_SideEdges[side].Size() == 0) return false;
  }
  return true;
}

// From the end on the first cap, beside the face that lies at the gap's ground, on smoothly to the end on the second one.
ZorListPtrZorEdge GapOutline::FollowSide(int iSide) const {
  const Cap& cap = _Caps[0];
  ZorVertex* vertex = cap.Ends[iSide];
  // What is left of the border are the edges towards the ground; the one at this end shows which
  // face that is.
  ZorListPtrZorEdge others = cap.Border;
  others.Remove(cap.Chain);
  const auto isHere = [&](const ZorEdge* edge) { return IsEnd(edge, vertex); };
  const auto start = std::ranges::find_if(others, isHere);
  if (start == others.end()) return {};
  ZorListPtrZorFace grounds;
  TopologicalBasic::GetBnddFaces(*start, _Body, grounds);
  grounds.Remove(cap.Face);
  if (grounds.Size() == 0) return {};
  ZorListPtrZorEdge around = ZorTopTools::GetAllEdges(grounds[grounds.Size()]);
  around.Remove(*start);
  const auto first = std::ranges::find_if(around, isHere);
  if (first == around.end()) return {};

  ZorListPtrZorEdge way(*first);
  // No edge is taken twice, so the walk ends even if it never meets the second cap. Then, as with
  // each failure here, the list is empty, which FollowSides takes as a no.
  while ((vertex = GetOtherVertex(way[way.Size()], vertex)) != _Caps[1].Ends[iSide]) {
    const ZorListPtrZorEdge edges = EdgesAt(vertex);
    const auto next = std::ranges::find_if(edges, [&](ZorEdge* edge) {
      return !way.Locate(edge) && TopologicalBasic::CheckTangencyContinuity(way[way.Size()], edge, vertex) == GoesOn;
    });
    if (next == edges.end()) return {};
    way.Append(*next);
  }
  return way;
}

// Collects the pieces in their order round the half: middle line, first cap, side, second cap.
// Either the side edges or the side lines are filled, depending on the way Find took.
GapHalf GapOutline::CreateHalf(int iHalf) const {
  ZorGeoFactory* const factory = _Body->GetFactory();
  GapHalf half;
  const auto add = [&](ZorEdge* edge, ZorBody* support) {
    half.Boundaries.push_back({ZorTemporary<ZorBody>(CreateBodyMonoWireMonoEdge(edge, factory)), ZorTemporary<ZorBody>(support)});
  };
  const auto addCap = [&](const Cap& cap) {
    for (int i = 1; i <= cap.Parts[iHalf].Size(); i++)
      add(cap.Parts[iHalf][i], CreateBodyMonoShellMonoFace(cap.FindFace(iHalf, i), factory));
  };
  // No support: the two halves may meet at a sharp edge here.
  for (ZorEdge* const edge : _MiddleLine->GetCells<ZorEdge>()) add(edge, nullptr);
  addCap(_Caps[0]);
  for (ZorEdge* const edge : _SideEdges[iHalf]) add(edge, nullptr);
  if (_SideLines[iHalf])
    for (ZorEdge* const edge : _SideLines[iHalf]->GetCells<ZorEdge>()) {
      ZorTopData topData = _TopData;
      const ZorPCurve* const onSurface = edge->GetEdgeCurve()->GetPCurve();
      // A new side line runs across a face, so the filling has to continue the surface under it.
      // The skin made from that surface serves as support; without a curve on a surface there is
      // none.
      const std::unique_ptr<ZorTopSkin> skin(onSurface ? ZorCreateTopSkin(factory, &topData, onSurface->GetSurface(), nullptr)
                                                       : nullptr);
      if (skin) skin->Run();
      add(edge, skin ? skin->GetResult() : nullptr);
    }
  addCap(_Caps[1]);
  for (const ZorListPtrZorEdge& part : _Caps[iHalf].Parts)
    for (const ZorEdge* const edge : part) half.Origins.Append(ZorTopTools::GetBorderedFaces(edge, _Body));
  half.Origins.RemoveDuplicates();
  return half;
}
