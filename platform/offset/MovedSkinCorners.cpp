/*
 * Changes how faces, edges and loops join at one vertex. The loops around it are read as a ring of
 * corners, and an opening is named by its index in that ring. OpenCorner first tries to halve the
 * ring, then rates single ears and, for four corners, turned ledges, by carrying each out under a
 * CornerTrial that undoes it; the best is then repeated for good. That works because the ring is
 * read anew from the restored loops, so an index means the same opening again.
 */
#include <BRep_Builder.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom_Line.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "offset/MovedSkin.h"

// Four faces or more have no common point once they have moved: their corner opens into an edge between two corners, or turns a
// ledge over.

namespace {

constexpr double Unusable = 1e3;  // rating from which an opening is refused
constexpr double Crossed = 1e6;   // of a corner whose faces would cross each other
constexpr double LeastLength = 1e-9;

}  // namespace

// Degree 1 with double end knots, so it meets iFirst at iLow and iLast at iHigh. The spline takes
// only increasing knots, so iLow must be less than iHigh.
Handle(Geom2d_Curve) LineBetween(const gp_XY& iFirst, const gp_XY& iLast, double iLow, double iHigh) {
  TColgp_Array1OfPnt2d poles(1, 2);
  poles(1) = iFirst;
  poles(2) = iLast;
  TColStd_Array1OfReal knots(1, 2);
  knots(1) = iLow;
  knots(2) = iHigh;
  TColStd_Array1OfInteger multiplicities(1, 2);
  multiplicities.Init(2);
  return new Geom2d_BSplineCurve(poles, knots, multiplicities, 1);
}

// A broken line that passes iPlaces[i] at iParams[i]: with parameters 0, 1 and 3, the value at 2
// lies halfway between the second and the third place. It needs at least two places and strictly
// increasing parameters.
Handle(Geom2d_Curve) ThroughPlaces(const std::vector<gp_XY>& iPlaces, const std::vector<double>& iParams) {
  const int count = static_cast<int>(iPlaces.size());
  TColgp_Array1OfPnt2d poles(1, count);
  TColStd_Array1OfReal knots(1, count);
  TColStd_Array1OfInteger multiplicities(1, count);
  multiplicities.Init(1);
  multiplicities(1) = multiplicities(count) = 2;
  for (int i = 0; i < count; i++) {
    poles(i + 1) = iPlaces[i];
    knots(i + 1) = iParams[i];
  }
  return new Geom2d_BSplineCurve(poles, knots, multiplicities, 1);
}

std::vector<MovedSkin::Corner> MovedSkin::FindCorners(int iVertex) const {
  std::vector<Corner> corners;
  for (const int face : FacesAt(iVertex))
    for (int number = 0; number < std::ssize(Faces[face].Loops); number++) {
      const std::vector<MovedUse>& loop = Faces[face].Loops[number];
      const int count = static_cast<int>(loop.size());
      for (int in = 0; in < count; in++) {
        const int out = (in + 1) % count;
        // IsForward serves as index: a forward use arrives at Ends[1] and leaves from Ends[0], a
        // reversed one the other way round. A loop that passes the vertex twice gives two corners
        // of the same face.
        if (Edges[loop[in].Edge].Ends[loop[in].IsForward] == iVertex &&
            Edges[loop[out].Edge].Ends[!loop[out].IsForward] == iVertex)
          corners.push_back({face, number, in, out});
      }
    }
  return corners;
}

// In the order in which edges join them; none when they don't make one closed ring.
std::vector<MovedSkin::Corner> MovedSkin::CornersAt(int iVertex) const {
  std::vector<Corner> left = FindCorners(iVertex), ring;
  if (left.empty()) return ring;
  const auto edgeOf = [&](const Corner& iCorner, int iPlace) { return LoopOf(iCorner)[iPlace].Edge; };
  ring.push_back(left.front());
  left.erase(left.begin());
  const int first = edgeOf(ring.front(), ring.front().In);
  int link = edgeOf(ring.front(), ring.front().Out);
  while (!left.empty()) {
    // link is the open edge at the end of the chain. The next corner may hold it as In or as Out,
    // as neighbouring faces can run either way; its other edge becomes the new link.
    const auto next = std::ranges::find_if(
        left, [&](const Corner& iCorner) { return edgeOf(iCorner, iCorner.In) == link || edgeOf(iCorner, iCorner.Out) == link; });
    if (next == left.end()) return {};
    link = edgeOf(*next, next->In) == link ? edgeOf(*next, next->Out) : edgeOf(*next, next->In);
    ring.push_back(*next);
    left.erase(next);
  }
  // The ring is closed only if the last corner ends on the edge with which the first one began.
  return link == first ? ring : std::vector<Corner>();
}

// Parts that touch in one corner only get a corner each.
void MovedSkin::SplitFans(int iVertex) {
  const std::span<const int> around = EdgesAt(iVertex);
  if (around.size() < 4) return;
  // Copied, because AddVertexAt clears _Star and edge ends change while the edges are still being
  // gone through.
  const std::vector<int> edges(around.begin(), around.end());
  std::map<int, int> fans;  // for each edge another one of its fan, a first one itself
  for (const int edge : edges) fans[edge] = edge;
  const auto fanOf = [&](int iEdge) {
    while (fans[iEdge] != iEdge) iEdge = fans[iEdge];
    return iEdge;
  };
  // Each corner ties its two edges together by hanging one fan's first edge below the other's.
  // With corners (a, b), (b, a), (c, d) and (d, c), a hangs below b and c below d, so two fans
  // remain.
  for (const Corner& corner : FindCorners(iVertex))
    fans[fanOf(LoopOf(corner)[corner.In].Edge)] = fanOf(LoopOf(corner)[corner.Out].Edge);
  std::map<int, int> vertices;  // of each fan
  for (const int edge : edges) {
    const int fan = fanOf(edge);
    if (vertices.empty()) vertices[fan] = iVertex;
    if (!vertices.contains(fan)) {
      vertices[fan] = AddVertexAt(iVertex);
      Vertices.back().Twin = iVertex;
    }
    for (int& end : Edges[edge].Ends)
      if (end == iVertex) end = vertices[fan];
  }
  if (vertices.size() < 2) return;
  _Star.clear();
  for (const auto& [fan, vertex] : vertices) {
    const std::set<int> faces = FacesAt(vertex);
    std::erase_if(Vertices[vertex].Places, [&](const auto& iPlace) { return !faces.contains(iPlace.first); });
  }
}

// The copy takes over everything, also Places, which callers then cut down or replace. The vector
// may move when it grows, so references into Vertices don't outlast this call.
int MovedSkin::AddVertexAt(int iVertex) {
  _Star.clear();
  Vertices.push_back(MovedVertex(Vertices[iVertex]));
  return static_cast<int>(Vertices.size()) - 1;
}

// The unmoved edge's direction away from its end; nothing for an edge that is a point.
gp_XYZ MovedSkin::FindRay(int iEdge, int iVertex) const {
  const MovedEdge& edge = Edges[iEdge];
  if (edge.Curve.IsNull()) return {};
  const bool isStart = edge.Ends[0] == iVertex;
  return OnGuide(edge, isStart ? edge.First : edge.Last).Tangent.Normalized() * (isStart ? 1 : -1);
}

// Corners of faces that take more than half a turn.
int MovedSkin::CountHollows(int iVertex) const {
  const std::map<int, gp_XY>& places = Vertices[iVertex].Places;
  return static_cast<int>(std::ranges::count_if(CornersAt(iVertex), [&](const Corner& iCorner) {
    const auto place = places.find(iCorner.Face);
    if (place == places.end()) return false;
    const std::vector<MovedUse>& loop = LoopOf(iCorner);
    const MovedSheet& sheet = Faces[iCorner.Face].Sheet;
    // With the normal along z and Side 1, Out along x and In along y give +1, a quarter turn;
    // swapped they give -1 and count as hollow. Straight corners and zero rays give 0 and don't.
    const gp_XYZ turn = FindRay(loop[iCorner.Out].Edge, iVertex) ^ FindRay(loop[iCorner.In].Edge, iVertex);
    return turn * sheet.Normal(place->second) * sheet.Side < -1e-6;
  }));
}

// Straight between its moved ends, on both its faces.
bool MovedSkin::GuideBetweenEnds(MovedEdge& ioEdge) {
  const MovedVertex &start = Vertices[ioEdge.Ends[0]], &end = Vertices[ioEdge.Ends[1]];
  const double length = (end.Now - start.Now).Modulus();
  // gp_Dir can't be built from a zero vector, and the knots of both side curves need a range above
  // zero.
  if (length < LeastLength) return false;
  ioEdge.Curve = new Geom_Line(gp_Pnt(start.Now), gp_Dir(end.Now - start.Now));
  ioEdge.First = ioEdge.Places[0] = 0;
  ioEdge.Last = ioEdge.Places[1] = length;
  ioEdge.IsElementary = ioEdge.IsStraight = true;
  for (MovedSide& side : ioEdge.Sides) {
    if (side.Face < 0) continue;
    const auto home = start.Places.find(side.Face);
    // The search for the foot starts from a place already known on this face; at least one of both
    // ends must have one, or at() throws.
    gp_XY first = home != start.Places.end() ? home->second : end.Places.at(side.Face), last = first;
    Faces[side.Face].Sheet.FindFoot(start.Now, first);
    Faces[side.Face].Sheet.FindFoot(end.Now, last);
    side.First = 0;
    side.Last = length;
    side.Curve = LineBetween(first, last, 0, length);
  }
  return true;
}

// Some of the ring, one after another, leave to a corner of their own with their neighbours; a new edge between those two joins
// both corners. Where they are the same face its border parts there.
bool MovedSkin::PartCorner(int iVertex, int iFirst, int iCount) {
  const std::vector<Corner> ring = CornersAt(iVertex);
  const int count = static_cast<int>(ring.size());
  // Both neighbours belong to either side afterwards, so three corners must remain: of four
  // corners one may leave, of five at most two.
  if (count < iCount + 3) return false;
  const Corner &before = ring[(iFirst + count - 1) % count], &after = ring[(iFirst + iCount) % count];
  if (before.Face == after.Face && iCount == 1) return false;
  std::set<int> leaving, left{before.Face, after.Face}, staying = left;
  for (int i = 0; i < count; i++) {
    const Corner& corner = ring[(iFirst + i) % count];
    (i < iCount ? left : staying).insert(corner.Face);
    if (i < iCount) leaving.insert({LoopOf(corner)[corner.In].Edge, LoopOf(corner)[corner.Out].Edge});
  }
  const int fresh = AddVertexAt(iVertex), number = static_cast<int>(Edges.size());
  for (const int edge : leaving)
    for (int& end : Edges[edge].Ends)
      if (end == iVertex) end = fresh;
  std::erase_if(Vertices[fresh].Places, [&](const auto& iPlace) { return !left.contains(iPlace.first); });
  std::erase_if(Vertices[iVertex].Places, [&](const auto& iPlace) { return !staying.contains(iPlace.first); });
  for (const int vertex : {iVertex, fresh}) {
    Vertices[vertex].Now = Vertices[vertex].Old;  // where all faces met was a compromise
    Solve(vertex);
    if (_Moves.LeavesCorners && !IsGrownAt(vertex)) Refine(vertex);
  }
  if (before.Face == after.Face) {
    PartBorder(before, after);
    return true;
  }

  MovedEdge edge;
  edge.Ends[0] = fresh;
  edge.Ends[1] = iVertex;
  edge.Sides[0].Face = before.Face;
  edge.Sides[1].Face = after.Face;
  // By now the vertex is already split, so a caller that gets false here needs a CornerTrial to go
  // back.
  if (!GuideBetweenEnds(edge)) return false;
  edge.Old = {Faces[before.Face].Old, Faces[after.Face].Old};
  Edges.push_back(edge);
  for (const Corner* corner : {&before, &after}) {
    std::vector<MovedUse>& loop = LoopOf(*corner);
    // The new edge runs from fresh to iVertex. If the incoming edge went to fresh, the loop must
    // follow the new one forwards to reach its next edge at iVertex, otherwise backwards.
    const bool arrives = leaving.contains(loop[corner->In].Edge);
    loop.insert(loop.begin() + corner->In + 1, MovedUse{number, arrives});
  }
  _Star.clear();
  return true;
}

// Each of two corners of a face goes on as the other one did: one loop becomes two, or two become one.
void MovedSkin::PartBorder(const Corner& iFirst, const Corner& iSecond) {
  std::vector<MovedUse>&first = LoopOf(iFirst), &second = LoopOf(iSecond);
  std::ranges::rotate(first, first.begin() + iFirst.Out);
  if (iFirst.Loop != iSecond.Loop) {
    std::ranges::rotate(second, second.begin() + iSecond.Out);
    first.insert(first.end(), second.begin(), second.end());
    // Left empty instead of erased, so that the numbers of the other loops stay as they are.
    second.clear();
    return;
  }
  const int count = static_cast<int>(first.size());
  // The part up to the second corner's In stays. Of six uses with In 0 and Out 1 at the first
  // corner and In 3 at the second, 1, 2 and 3 stay, while 4, 5 and 0 become a loop of their own.
  const auto rest = first.begin() + (iSecond.In - iFirst.Out + count) % count + 1;
  const std::vector<MovedUse> loop(rest, first.end());
  first.erase(rest, first.end());
  Faces[iFirst.Face].Loops.push_back(loop);
}

// Two faces on either side of a ledge that ends in a corner may change places: the ledge then gets a small underside, on the same
// surface with the opposite normal, between where the three meet and the face that ends them.
bool MovedSkin::TurnLedge(int iVertex, int iLedge) {
  const std::vector<Corner> ring = CornersAt(iVertex);
  if (ring.size() != 4) return false;
  const Corner &before = ring[(iLedge + 3) % 4], &ledge = ring[iLedge], &after = ring[(iLedge + 1) % 4],
               &end = ring[(iLedge + 2) % 4];
  if (before.Face == after.Face || end.Face == ledge.Face) return false;
  const auto hasPlace = [&](const Corner& iCorner) { return Vertices[iVertex].Places.contains(iCorner.Face); };
  if (!std::ranges::all_of(ring, hasPlace)) return false;
  const auto sharedWithEnd = [&](const Corner& iCorner) {
    for (const int own : {end.In, end.Out})
      for (const int other : {iCorner.In, iCorner.Out})
        if (LoopOf(end)[own].Edge == LoopOf(iCorner)[other].Edge) return LoopOf(end)[own].Edge;
    return -1;
  };
  const int borderBefore = sharedWithEnd(before), borderAfter = sharedWithEnd(after);
  if (borderBefore < 0 || borderAfter < 0 || borderBefore == borderAfter) return false;

  const int cornerBefore = AddVertexAt(iVertex), cornerAfter = AddVertexAt(iVertex);
  const int under = static_cast<int>(Faces.size()), firstEdge = static_cast<int>(Edges.size());
  for (const auto& [border, corner] : {std::pair(borderBefore, cornerBefore), std::pair(borderAfter, cornerAfter)})
    for (int& vertex : Edges[border].Ends)
      if (vertex == iVertex) vertex = corner;
  MovedFace underside = Faces[ledge.Face];
  underside.Loops.clear();
  // Both signs change together: the underside keeps the surface and its moved position but looks
  // the other way.
  underside.Sheet.Side *= -1;
  underside.Sheet.Move *= -1;
  Faces.push_back(underside);

  const std::map<int, gp_XY> places = Vertices[iVertex].Places;
  const auto placesOn = [&](std::initializer_list<int> iFaces) {
    std::map<int, gp_XY> some;
    for (const int face : iFaces) some[face] = places.at(face == under ? ledge.Face : face);
    return some;
  };
  Vertices[cornerBefore].Places = placesOn({end.Face, before.Face, under});
  Vertices[cornerAfter].Places = placesOn({end.Face, after.Face, under});
  Vertices[iVertex].Places = placesOn({before.Face, after.Face, ledge.Face, under});
  const struct {
    int Start, End;
    const Corner* Host;
  } plans[3] = {{cornerBefore, cornerAfter, &end}, {iVertex, cornerBefore, &before}, {cornerAfter, iVertex, &after}};
  for (const auto& plan : plans) {
    MovedEdge& edge = Edges.emplace_back();
    edge.Ends[0] = plan.Start;
    edge.Ends[1] = plan.End;
    edge.Curve = new Geom_Line(gp_Pnt(Vertices[iVertex].Old), gp::DZ());  // until its ends are known
    edge.Sides[0].Face = plan.Host->Face;
    edge.Sides[1].Face = under;
    edge.Old = {Faces[plan.Host->Face].Old, Faces[under].Old};
  }
  _Star.clear();
  for (const int corner : {cornerBefore, cornerAfter, iVertex}) Solve(corner);

  bool runs[3];
  for (int i = 0; i < 3; i++) {
    MovedEdge& edge = Edges[firstEdge + i];
    if ((Vertices[edge.Ends[0]].Now - Vertices[edge.Ends[1]].Now).Modulus() < 1e-7 || !GuideBetweenEnds(edge)) return false;
    std::vector<MovedUse>& loop = LoopOf(*plans[i].Host);
    const int in = plans[i].Host->In;
    runs[i] = Edges[loop[in].Edge].Ends[loop[in].IsForward] == edge.Ends[0];
    loop.insert(loop.begin() + in + 1, MovedUse{firstEdge + i, runs[i]});
  }
  // The underside runs against its neighbours.
  const auto runsUnder = [&](int iEdge) {
    // Two faces with the same Side run their common edge in opposite directions, two with
    // different ones in the same.
    const bool isAlike = Faces[plans[iEdge].Host->Face].Sheet.Side * Faces[under].Sheet.Side > 0;
    return runs[iEdge] != isAlike;
  };
  if (runsUnder(0) != runsUnder(1) || runsUnder(0) != runsUnder(2)) return false;
  // Edge 0 leads from cornerBefore to cornerAfter, edge 2 on to iVertex and edge 1 back to
  // cornerBefore; backwards the order must be 0, 1, 2 to stay connected.
  if (runsUnder(0))
    Faces[under].Loops = {{{firstEdge, true}, {firstEdge + 2, true}, {firstEdge + 1, true}}};
  else
    Faces[under].Loops = {{{firstEdge, false}, {firstEdge + 1, false}, {firstEdge + 2, false}}};
  _Star.clear();
  return true;
}

// Remembers sizes, the vertex, the loops of its faces and the ends of its edges. That suffices for
// openings that append everything new at the back; one that changes anything else has to have it
// recorded here too.
MovedSkin::CornerTrial::CornerTrial(MovedSkin& ioSkin, int iVertex)
    : _Skin(ioSkin),
      _Number(iVertex),
      _Vertex(ioSkin.Vertices[iVertex]),
      _Faces(ioSkin.Faces.size()),
      _Edges(ioSkin.Edges.size()),
      _Vertices(ioSkin.Vertices.size()),
      _Opened(ioSkin._Opened) {
  for (const int face : ioSkin.FacesAt(iVertex)) _Loops.emplace_back(face, ioSkin.Faces[face].Loops);
  for (const int edge : ioSkin.EdgesAt(iVertex)) _Ends.emplace_back(edge, std::to_array(ioSkin.Edges[edge].Ends));
}

MovedSkin::CornerTrial::~CornerTrial() {
  if (_IsKept) return;
  _Skin.Faces.resize(_Faces);
  _Skin.Edges.resize(_Edges);
  _Skin.Vertices.resize(_Vertices);
  _Skin.Vertices[_Number] = _Vertex;
  for (auto& [face, loops] : _Loops) _Skin.Faces[face].Loops.swap(loops);
  for (const auto& [edge, ends] : _Ends) std::ranges::copy(ends, _Skin.Edges[edge].Ends);
  _Skin._Opened = _Opened;
  _Skin._Star.clear();
}

double MovedSkin::RateEar(int iVertex, int iEar) {
  const bool isQuad = CornersAt(iVertex).size() == 4;
  const CornerTrial trial(*this, iVertex);
  if (!PartCorner(iVertex, iEar, 1)) return std::numeric_limits<double>::infinity();
  const int fresh = static_cast<int>(Vertices.size()) - 1;
  const MovedVertex &first = Vertices[iVertex], &second = Vertices[fresh];
  // Of four corners each new vertex gets three and may have one hollow; a larger rest may have
  // two. Each one more adds 1e6 and rules the ear out.
  const int crossed = std::max(0, CountHollows(fresh) - 1) + std::max(0, CountHollows(iVertex) - (isQuad ? 1 : 2));
  // The rest of a larger ring still has at least four corners, so its miss doesn't count yet.
  const double miss = second.Miss + (isQuad ? first.Miss : 0);
  const double apart = (first.Now - second.Now).Modulus();
  // Usable ratings are small: half of _Reach apart with a miss of half the highest gives 1. A miss
  // above the highest adds 1000, and findBest takes only what is below that.
  return Crossed * crossed + apart / _Reach + miss / HighestMiss() + (miss > HighestMiss() ? Unusable : 0);
}

double MovedSkin::RateLedge(int iVertex, int iLedge) {
  const CornerTrial trial(*this, iVertex);
  if (!TurnLedge(iVertex, iLedge)) return std::numeric_limits<double>::infinity();
  const int before = static_cast<int>(Vertices.size()) - 2, after = before + 1, under = static_cast<int>(Faces.size()) - 1;
  const MovedVertex &first = Vertices[before], &second = Vertices[after], &third = Vertices[iVertex];
  const double miss = std::max({first.Miss, second.Miss, third.Miss});
  const MovedSheet& sheet = Faces[under].Sheet;
  const gp_XYZ outwards = sheet.Normal(first.Places.at(under)) * sheet.Side;
  const gp_XYZ turn = (second.Now - first.Now) ^ (third.Now - second.Now);
  // The triangle runs from before over after to iVertex if its first use is forward. Its turn must
  // then agree with the outward normal; otherwise it is inside out and is rated like three
  // crossings.
  const bool isBent = turn * outwards * (Faces[under].Loops[0][0].IsForward ? 1 : -1) < 0;
  const int crossed = std::max(0, CountHollows(before) - 1) + std::max(0, CountHollows(after) - 1) + (isBent ? 3 : 0);
  const double length = (first.Now - second.Now).Modulus() + (first.Now - third.Now).Modulus();
  return Crossed * crossed + length / _Reach + (miss > HighestMiss() ? Unusable : 0);
}

// Where parts of a solid touch along an edge that ends there, each of them may get a whole corner. So may the corner of a pocket
// that has touched the border of its ground.
bool MovedSkin::HalveCorner(int iVertex) {
  const std::vector<Corner> ring = CornersAt(iVertex);
  const int count = static_cast<int>(ring.size());
  for (int leaving = 2; leaving <= count - 3; leaving++)
    for (int first = 0; first < count; first++) {
      const bool isOnBorder = ring[(first + count - 1) % count].Face == ring[(first + leaving) % count].Face;
      // Taking out k corners is the same cut as taking out the count - k - 2 others between the
      // two neighbours. With six corners, 2 are tried everywhere and 3 only where both neighbours
      // are the same face.
      if (leaving > count / 2 - 1 && !isOnBorder) continue;
      CornerTrial trial(*this, iVertex);
      if (!PartCorner(iVertex, first, leaving) || Misses(iVertex) || Misses(static_cast<int>(Vertices.size()) - 1)) continue;
      trial.Keep();
      return true;
    }
  return false;
}

// Only where all its new corners lie on their edges then.
bool MovedSkin::OpenBesideEdges(int iVertex) {
  CornerTrial trial(*this, iVertex);
  const auto isRight = [&](int iCorner) { return !Misses(iCorner) && !LeavesEdges(iCorner); };
  const int before = static_cast<int>(Vertices.size());
  bool isOpen = OpenCorner(iVertex) && isRight(iVertex);
  // OpenCorner appends its new vertices at the back. Each has to fit, or the outer trial takes
  // back even what an inner one has kept.
  for (int fresh = before; isOpen && fresh < std::ssize(Vertices); fresh++) isOpen = isRight(fresh);
  if (isOpen) trial.Keep();
  return isOpen;
}

// Makes at most one opening a call. Taking one ear off six corners leaves five at iVertex, so a
// large corner needs further calls.
bool MovedSkin::OpenCorner(int iVertex) {
  const int count = static_cast<int>(CornersAt(iVertex).size());
  if (count < 4) return false;
  if (HalveCorner(iVertex)) {
    _Opened++;
    return true;
  }
  struct Best {
    double Rating = Unusable;
    int Choice = -1;
  };
  const auto findBest = [&](int iChoices, double (MovedSkin::*iRate)(int, int)) {
    Best best;
    for (int choice = 0; choice < iChoices; choice++)
      if (const double rating = (this->*iRate)(iVertex, choice); rating < best.Rating) best = {rating, choice};
    return best.Choice;
  };
  // Of four corners two opposite ears are the same.
  if (const int ear = findBest(count == 4 ? 2 : count, &MovedSkin::RateEar); ear >= 0) {
    _Opened++;
    return PartCorner(iVertex, ear, 1);
  }
  if (count != 4) return false;
  const int ledge = findBest(4, &MovedSkin::RateLedge);
  if (ledge < 0) return false;
  _Opened++;
  return TurnLedge(iVertex, ledge);
}
