#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "offset/MovedSkin.h"
#include "stream/ZorWatchedRun.h"

namespace {

constexpr int MostRounds = 4000, MostOpened = 500, MostOpenedInVain = 20;

void AppendNew(const std::vector<TopoDS_Shape>& iShapes, std::vector<TopoDS_Shape>& ioShapes) {
  for (const TopoDS_Shape& shape : iShapes)
    if (std::ranges::none_of(ioShapes, [&](const TopoDS_Shape& iOther) { return iOther.IsSame(shape); }))
      ioShapes.push_back(shape);
}

}  // namespace

// Real data isn't exactly tangent: a corner may miss its faces by a small part of the way.
double MovedSkin::HighestMiss() const { return std::max(10 * _Moves.Tolerance, _Moves.Surface ? 0 : 0.04 * _Reach); }

// Faces beside another surface that takes the place of their neighbour's are prolonged: there they miss their edges by more than
// they did before.
double MovedSkin::HighestMissOn(const std::set<int>& iFaces) const {
  constexpr double prolonged = 4;
  double highest = HighestMiss();
  for (const int face : iFaces)
    if (face >= 0 && _Moves.Surface) highest = std::max(highest, prolonged * Faces[face].Gap);
  return highest;
}

// Whether a corner misses its faces by too much.
bool MovedSkin::Misses(int iVertex) const {
  constexpr double asItCame = 3;  // in gaps: faces that missed their corner go on apart
  const MovedVertex& vertex = Vertices[iVertex];
  return vertex.Miss > std::max(HighestMiss(), asItCame * vertex.Gap) && vertex.Miss > HighestMissOn(FacesAt(iVertex));
}

// Whether a corner that four faces or more all but hold lies well off the ends of its edges. Where two of them nearly touch, as a
// leaning wall does the fillet at its foot, it may go far along both without missing them.
bool MovedSkin::LeavesEdges(int iVertex) const {
  constexpr double least = 0.01, far = 10;  // in what corners may miss
  const MovedVertex& vertex = Vertices[iVertex];
  if (!_Moves.Surface || vertex.Miss < least * HighestMiss() || FacesAt(iVertex).size() < 4) return false;
  return std::ranges::any_of(EdgesAt(iVertex), [&](int iEdge) {
    const MovedEdge& edge = Edges[iEdge];
    if (edge.IsPole || edge.IsFree() || edge.IsSmooth) return false;
    const double place = FindOnGuide(edge, vertex.Now, edge.Ends[0] == iVertex ? edge.First : edge.Last);
    return (FindStation(edge, place).Point - vertex.Now).Modulus() > far * HighestMiss();
  });
}

bool MovedSkin::Settle() {
  std::set<int> stuck;  // corners that don't open
  const int count = static_cast<int>(Edges.size());
  int inVain = 0;  // edges that came as corners opened and have gone again, one after the other: so they would go on
  for (int round = 0; round < MostRounds; round++) {
    ZorGoOn();
    for (int vertex = 0; vertex < std::ssize(Vertices); vertex++)
      if (!Vertices[vertex].IsDead && Vertices[vertex].IsStale) {
        Solve(vertex);
        stuck.erase(vertex);
      }
    int first = FindFirstCollapse(true);
    const bool mayOpen = first < 0 && _Opened < MostOpened && inVain < MostOpenedInVain;
    bool hasOpened = false;
    for (int vertex = 0; mayOpen && vertex < std::ssize(Vertices) && !hasOpened; vertex++)
      if (!Vertices[vertex].IsDead && !stuck.contains(vertex) && (Misses(vertex) || LeavesEdges(vertex))) {
        hasOpened = Misses(vertex) ? CloseWallAt(vertex) || OpenTip(vertex) || OpenCorner(vertex) : OpenBesideEdges(vertex);
        if (!hasOpened) stuck.insert(vertex);
        if (!hasOpened && IsLost(vertex)) {
          RefuseCorner(vertex);
          return false;
        }
      }
    if (hasOpened) continue;
    if (first < 0) first = FindFirstCollapse(false);
    if (first < 0) first = FindPassedEdge();
    if (first >= 0) {
      inVain = first >= count ? inVain + 1 : 0;
      const int other = FindOtherSideOfNotch(first);
      CollapseEdge(first);
      if (other >= 0) CollapseEdge(other);
    }
    bool isTidied = first >= 0;
    while (Tidy()) isTidied = true;
    if (!isTidied && !PierceAnyFace()) return true;
  }
  Refuse("no end", {});
  return false;
}

// Whether a corner that can't open stays off its faces, as no edge near it vanishes. To go on with the others takes long where
// many surfaces take the place of others.
bool MovedSkin::IsLost(int iVertex) const {
  const auto vanishes = [this](int iEdge) { return std::isfinite(Edges[iEdge].Collapse); };
  return _Moves.Surface && Misses(iVertex) && std::ranges::none_of(EdgesAt(iVertex), [&](int iEdge) {
           return std::ranges::any_of(Edges[iEdge].Ends, [&](int iEnd) { return std::ranges::any_of(EdgesAt(iEnd), vanishes); });
         });
}

int MovedSkin::FindFirstCollapse(bool iEndsMustFit) {
  int first = -1;
  double earliest = std::numeric_limits<double>::infinity();
  for (int number = 0; number < std::ssize(Edges); number++) {
    MovedEdge& edge = Edges[number];
    if (edge.IsDead || edge.IsPole) continue;
    MeasureCollapse(edge);
    if (edge.Collapse < earliest && !(iEndsMustFit && std::ranges::any_of(edge.Ends, [&](int iEnd) { return Misses(iEnd); }))) {
      earliest = edge.Collapse;
      first = number;
    }
  }
  return first;
}

// Where the corner of a pocket cuts into the border of its ground and leaves it, both edges of the notch vanish at once. None
// for other edges.
int MovedSkin::FindOtherSideOfNotch(int iEdge) const {
  constexpr double atOnce = 1e-3;  // of the way
  for (const MovedSide& side : Edges[iEdge].Sides) {
    if (side.Face < 0) continue;
    for (const std::vector<MovedUse>& loop : Faces[side.Face].Loops) {
      const std::size_t count = loop.size();
      for (std::size_t i = 0; count > 4 && i < count; i++) {
        const auto edgeAt = [&](std::size_t iPlace) { return loop[(i + iPlace) % count].Edge; };
        const auto beyond = [&](std::size_t iPlace) {
          const MovedEdge& edge = Edges[edgeAt(iPlace)];
          return edge.Sides[edge.Sides[0].Face == side.Face].Face;
        };
        const int first = edgeAt(1), second = edgeAt(2);
        if ((first == iEdge || second == iEdge) && beyond(0) >= 0 && beyond(0) == beyond(3) && beyond(1) != beyond(2) &&
            std::abs(Edges[first].Collapse - Edges[second].Collapse) < atOnce)
          return first == iEdge ? second : first;
      }
    }
  }
  return -1;
}

bool MovedSkin::LiesWithinSurface(const MovedEdge& iEdge) const {
  return !iEdge.IsPole && !iEdge.IsFree() && !Faces[iEdge.Sides[0].Face].Asked.IsNull() &&
         Faces[iEdge.Sides[0].Face].Asked == Faces[iEdge.Sides[1].Face].Asked;
}

// Where two faces have got the same surface, the end of the edge between them may lie anywhere on the line on which a third one
// meets both. If its neighbours there lie on the same side of it, the nearer one has been passed.
int MovedSkin::FindPassedEdge() const {
  constexpr double sameWay = 0.99;
  for (int vertex = 0; _Moves.Surface && vertex < std::ssize(Vertices); vertex++) {
    if (Vertices[vertex].IsDead) continue;
    const std::span<const int> edges = EdgesAt(vertex);
    if (edges.size() != 3) continue;
    for (int between = 0; between < 3; between++) {
      if (!LiesWithinSurface(Edges[edges[between]])) continue;
      const int first = edges[(between + 1) % 3], second = edges[(between + 2) % 3];
      const auto endOf = [&](int iEdge) { return Edges[iEdge].Ends[Edges[iEdge].Ends[0] == vertex]; };
      if (endOf(first) == endOf(second)) continue;  // round a hole
      const gp_XYZ toFirst = Vertices[endOf(first)].Now - Vertices[vertex].Now,
                   toSecond = Vertices[endOf(second)].Now - Vertices[vertex].Now;
      if (toFirst * toSecond > sameWay * toFirst.Modulus() * toSecond.Modulus())
        return toFirst.SquareModulus() < toSecond.SquareModulus() ? first : second;
    }
  }
  return -1;
}

// Which part of the way brings the ends together, along the guide or along its chord.
void MovedSkin::MeasureCollapse(MovedEdge& ioEdge) const {
  const MovedVertex &start = Vertices[ioEdge.Ends[0]], &end = Vertices[ioEdge.Ends[1]];
  const int turn = start.Turn + end.Turn + 100000 * (ioEdge.Ends[0] % 97 + ioEdge.Ends[1] % 89);
  if (turn == ioEdge.Turn) return;
  ioEdge.Turn = turn;
  ioEdge.Places[0] = FindOnGuide(ioEdge, start.Now, ioEdge.First);
  ioEdge.Places[1] = FindOnGuide(ioEdge, end.Now, ioEdge.Last);
  const gp_XYZ chord = OnGuide(ioEdge, ioEdge.Last).Point - OnGuide(ioEdge, ioEdge.First).Point;
  const double length = ioEdge.Last - ioEdge.First, left = ioEdge.Places[1] - ioEdge.Places[0];
  const double square = chord.SquareModulus(), product = (end.Now - start.Now) * chord;
  ioEdge.Collapse = std::numeric_limits<double>::infinity();
  if (left <= 1e-9 * length) ioEdge.Collapse = length / (length - left);
  if (product <= 1e-9 * square) ioEdge.Collapse = std::min(ioEdge.Collapse, square / (square - product));
}

void MovedSkin::DropEdge(int iEdge) {
  _Star.clear();
  Edges[iEdge].IsDead = true;
  for (const MovedSide& side : Edges[iEdge].Sides)
    if (side.Face >= 0)
      for (auto& loop : Faces[side.Face].Loops) std::erase_if(loop, [&](const MovedUse& iUse) { return iUse.Edge == iEdge; });
}

void MovedSkin::JoinVertices(int iKept, int iGone) {
  if (iKept == iGone) return;
  _Star.clear();
  MovedVertex &kept = Vertices[iKept], &gone = Vertices[iGone];
  kept.Now = (kept.Now + gone.Now) / 2;
  kept.Old = (kept.Old + gone.Old) / 2;
  kept.Gap = std::max(kept.Gap, gone.Gap);
  kept.IsStale = true;
  gone.IsDead = true;
  kept.Places.insert(gone.Places.begin(), gone.Places.end());
  AppendNew(gone.Origins, kept.Origins);
  for (MovedEdge& edge : Edges)
    for (int& end : edge.Ends)
      if (end == iGone) end = iKept;
}

void MovedSkin::CollapseEdge(int iEdge) {
  DropEdge(iEdge);
  JoinVertices(Edges[iEdge].Ends[0], Edges[iEdge].Ends[1]);
}

// Two edges that bound nothing between them on a face become one.
void MovedSkin::UniteEdges(int iFace, int iKept, int iGone) {
  _Star.clear();
  MovedEdge &kept = Edges[iKept], &gone = Edges[iGone];
  const int own = kept.Sides[0].Face == iFace ? 0 : 1;
  MovedSide beyond = gone.Sides[gone.Sides[0].Face == iFace ? 1 : 0];
  bool isTurned = kept.Ends[0] != gone.Ends[0];
  if (kept.Ends[0] == kept.Ends[1]) {
    const gp_XYZ start = OnGuide(kept, kept.First).Point;
    isTurned = (start - OnGuide(gone, gone.Last).Point).Modulus() < (start - OnGuide(gone, gone.First).Point).Modulus();
  }
  if (isTurned) beyond.IsTurned = !beyond.IsTurned;
  kept.Sides[own] = beyond;
  AppendNew(gone.Old, kept.Old);
  gone.IsDead = true;
  if (beyond.Face >= 0)
    for (auto& loop : Faces[beyond.Face].Loops)
      for (MovedUse& use : loop)
        if (use.Edge == iGone) use = {iKept, use.IsForward != isTurned};
  for (auto& loop : Faces[iFace].Loops)
    std::erase_if(loop, [&](const MovedUse& iUse) { return iUse.Edge == iKept || iUse.Edge == iGone; });
  if (beyond.Face < 0 && own == 0) std::swap(kept.Sides[0], kept.Sides[1]);
  if (beyond.Face >= 0) Classify(kept);
  for (const int end : kept.Ends) Vertices[end].IsStale = true;
  if (kept.Sides[0].Face == kept.Sides[1].Face) DropEdge(iKept);
}

bool MovedSkin::Tidy() {
  bool hasChanged = false;
  for (int number = 0; number < std::ssize(Faces); number++) {
    MovedFace& face = Faces[number];
    if (face.IsDead) continue;
    hasChanged = TidyLoops(number) || hasChanged;
    if (!face.Loops.empty()) continue;
    face.IsDead = hasChanged = true;
    for (MovedVertex& vertex : Vertices)
      if (vertex.Places.erase(number) > 0) vertex.IsStale = true;
  }
  return hasChanged;
}

// Loops too short to bound anything go.
bool MovedSkin::TidyLoops(int iFace) {
  std::vector<std::vector<MovedUse>>& loops = Faces[iFace].Loops;
  bool hasChanged = false;
  for (std::size_t i = 0; i < loops.size(); i++) {
    if (loops[i].size() > 2) continue;
    const std::vector<MovedUse> loop = loops[i];  // it changes under way
    const auto edgeOf = [&](int iPlace) -> const MovedEdge& { return Edges[loop[iPlace].Edge]; };
    if (loop.size() == 1 && edgeOf(0).Ends[0] == edgeOf(0).Ends[1])
      DropEdge(loop[0].Edge);
    else if (loop.size() == 2 && loop[0].Edge == loop[1].Edge)
      DropEdge(loop[0].Edge);
    else if (loop.size() == 2 && !edgeOf(0).IsPole && !edgeOf(1).IsPole && IsFlat(iFace, loop[0].Edge, loop[1].Edge))
      UniteEdges(iFace, loop[0].Edge, loop[1].Edge);
    else if (!loop.empty())
      continue;
    hasChanged = true;
  }
  return std::erase_if(loops, [](const std::vector<MovedUse>& iLoop) { return iLoop.empty(); }) > 0 || hasChanged;
}

// Whether it lay in a valley whose sides have met, so that its faces don't cross in its middle any more. Faces that part over a
// ridge leave room there.
bool MovedSkin::HasClosed(int iEdge) const {
  const MovedEdge& edge = Edges[iEdge];
  if (_Moves.Surface || edge.IsFree() || IsRidge(iEdge, Faces[edge.Sides[0].Face].Sheet.Move > 0 ? 1 : -1)) return false;
  Station middle = FindStation(edge, (edge.First + edge.Last) / 2);
  return std::ranges::any_of(std::array{0, 1}, [&](int iSide) {
    const MovedSheet& sheet = Faces[edge.Sides[iSide].Face].Sheet;
    const MovedSheet::Foot foot = sheet.FindFoot(middle.Point, middle.Places[iSide]);
    return std::abs(foot.Normal * (middle.Point - foot.Point) - sheet.Move) > HighestMiss();
  });
}

// Whether the two edges of a face have met or passed each other in their middles, or neither is left. Their middles may lie at
// different heights, which says nothing.
bool MovedSkin::IsFlat(int iFace, int iFirst, int iSecond) const {
  if (Faces[iFace].IsVanishing) return true;
  const MovedEdge &first = Edges[iFirst], &second = Edges[iSecond];
  int& checked = _CheckedPairs[{iFace, iFirst, iSecond}];
  const int turn = Vertices[first.Ends[0]].Turn + Vertices[first.Ends[1]].Turn + 1;
  if (checked == turn) return false;
  checked = turn;
  if (HasClosed(iFirst) && HasClosed(iSecond)) return true;
  const double middleOfFirst = (first.First + first.Last) / 2, middleOfSecond = (second.First + second.Last) / 2;
  const GuidePoint middle = OnGuide(first, middleOfFirst);
  const auto across = [along = middle.Tangent.Normalized()](const gp_XYZ& iWay) { return iWay - along * (along * iWay); };
  const gp_XYZ before = across(OnGuide(second, middleOfSecond).Point - middle.Point);
  const gp_XYZ after = across(FindStation(second, middleOfSecond).Point - FindStation(first, middleOfFirst).Point);
  return after * before <= 1e-6 * before.SquareModulus();
}
