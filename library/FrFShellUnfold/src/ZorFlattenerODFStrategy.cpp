/*
 * Unrolls a skin mesh from a line: U of a vertex is its coordinate along the line, V the length
 * from the line along the section through that vertex. Run has to come first, as it fills _Places,
 * which the other methods read or change. For each vertex it cuts the mesh, lets Measure follow
 * the section's wires, joined across holes, and at last corrects the vertices beyond a notch,
 * whose V can't be known from their own section.
 */
#include "ZorFlattenerODFStrategy.h"

#include <algorithm>
#include <cmath>

#include "stream/ZorQelOutput.h"
#include "system/ZorNamedErrors.h"

ZorFlattenerODFStrategy::ZorFlattenerODFStrategy(const ZorSkinMesh& iMesh, const ZorMathPoint& iOrigin,
                                                 const ZorMathVector& iDirection)
    : _Mesh(iMesh), _Origin(iOrigin), _Direction(iDirection) {}

// Before Run each index is out of range. In that case the outputs stay untouched and 0 is
// returned.
int ZorFlattenerODFStrategy::GetUVforVertex(int iVertex, double& oU, double& oV) {
  if (iVertex < 0 || iVertex >= static_cast<int>(_Places.size())) {
    ZorQelnull();
    return 0;
  }
  oU = _Places[static_cast<std::size_t>(iVertex)].U;
  oV = _Places[static_cast<std::size_t>(iVertex)].V;
  return 1;
}

// One pair of U and section length for each vertex, in order of U. It has to be read before
// MeasureBackFrom, which changes V but not Rest: V 30 and Rest 70 give 100, but measured back from
// 100 they would give 140.
std::vector<std::pair<double, double>> ZorFlattenerODFStrategy::GetGirths() const {
  std::vector<std::pair<double, double>> girths;
  for (const Place& place : _Places) girths.emplace_back(place.U, place.V + place.Rest);
  std::ranges::sort(girths);
  return girths;
}

// Calling it twice with the same girth restores V.
void ZorFlattenerODFStrategy::MeasureBackFrom(double iGirth) {
  for (Place& place : _Places) place.V = iGirth - place.V;
}

// The norm of the cross product is the distance from the line only if _Direction has length one;
// the same holds for U in Run.
double ZorFlattenerODFStrategy::GetDistance(const ZorMathPoint& iPoint) const { return ((iPoint - _Origin) ^ _Direction).Norm(); }

// To be called once: it appends to _Places, where the index must stay equal to the vertex number.
// Failures are raised, so the result is always 0.
int ZorFlattenerODFStrategy::Run(double*) {
  // The longest border is the outer one.
  for (const std::vector<int>& border : _Mesh.GetBorders()) {
    ZorMathBox& box = _Holes.emplace_back();
    for (const int vertex : border) box.AddInside(_Mesh.GetPoint(vertex));
  }
  const auto size = [](const ZorMathBox& box) { return box.GetLow().DistanceTo(box.GetHigh()); };
  // Sizes are compared by the diagonal of the boxes. A closed skin has no border, and there would
  // be nothing to erase.
  if (!_Holes.empty()) _Holes.erase(std::ranges::max_element(_Holes, {}, size));

  const ZorGeoFactory* const factory = _Mesh.GetPolygon()->GetFactory();
  const ZorPolyPlanarSectionOper sections(_Mesh.GetPolygon()->GetMesh(), _Direction, 1e-3 * factory->GetResolution());
  for (int vertex = 0; vertex < _Mesh.GetNumberOfVertices(); vertex++) {
    const ZorMathPoint point = _Mesh.GetPoint(vertex);
    const double u = (point - _Origin) * _Direction;
    _Places.push_back(Measure(point, _Origin + _Direction * u, sections.Run(point)));
    // Measure doesn't know U, but MeasureBeyondNotches compares it, so it must be set before that
    // call.
    _Places.back().U = u;
  }
  MeasureBeyondNotches();
  return 0;
}

// Finds the vertex on its section and measures along the piece that holds it. Without any section
// V stays the straight distance from the line.
ZorFlattenerODFStrategy::Place ZorFlattenerODFStrategy::Measure(const ZorMathPoint& iPoint, const ZorMathPoint& iFoot,
                                                                std::vector<Wire> iWires) const {
  // Each from the end next to the line, the nearest first.
  for (Wire& wire : iWires)
    if (wire.Points.back().Position.DistanceTo(iFoot) < wire.Points.front().Position.DistanceTo(iFoot))
      std::ranges::reverse(wire.Points);
  // Works only after the reversal above, since it compares the front points.
  std::ranges::stable_sort(iWires, {}, [&](const Wire& wire) { return wire.Points.front().Position.DistanceTo(iFoot); });
  const std::vector<std::vector<ZorMathPoint>> pieces = JoinAcrossHoles(iWires);
  if (pieces.size() > 2) {
    ZorQelOutput::GetOut() << "ERROR: Assumption of 2 intersections has failed.\n"
                              "       There may be holes in the skin or the topology is too complex specially at the ends.\n";
    ZorRaise(ZorErrors::TopOpInShExpansionComplexEnds_ERR_7695);
  }
  Place place;
  place.V = iPoint.DistanceTo(iFoot);
  place.Pieces = static_cast<int>(pieces.size());
  place.IsWhole = pieces.size() == 1;
  if (pieces.size() == 2) {
    // The middle of the straight gap tells later which side of the notch a vertex is on: ends at
    // 40 and 60 on one ray from the line give 50.
    const ZorMathPoint middle = pieces[0].back() + (pieces[1].front() - pieces[0].back()) * 0.5;
    place.GapDistance = GetDistance(middle);
  }
  for (std::size_t piece = 0; piece < pieces.size(); piece++) {
    const std::vector<ZorMathPoint>& points = pieces[piece];
    const auto found = std::ranges::min_element(points, {}, [&](const ZorMathPoint& point) { return point.DistanceTo(iPoint); });
    // The vertex isn't on this piece; the other one may hold it.
    if (found->DistanceTo(iPoint) > _Mesh.GetPolygon()->GetFactory()->GetResolution()) continue;
    const auto measure = [](auto from, auto to) {
      double length = 0;
      for (; from != to; ++from) length += from->DistanceTo(*(from + 1));
      return length;
    };
    const double before = measure(points.begin(), found), after = measure(found, points.end() - 1);
    place.Rest = after;
    // In the first piece the straight way from the line to its start counts too: 2 to the start,
    // 30 before and 70 after give V 32 and Rest 70. In the second piece the width of the gap is
    // unknown, so V is for now the length from the far end.
    place.V = piece == 0 ? points.front().DistanceTo(iFoot) + before : after;
    place.IsInFirstPiece = piece == 0 && pieces.size() == 2;
    // Such a vertex is already measured from the line, so it must not count as one of a section in
    // two pieces.
    if (place.IsInFirstPiece) place.Pieces = 1;
    return place;
  }
  if (!pieces.empty()) ZorRaise(ZorErrors::TopOpInShExpansionResultFlatteningFailed_ERR_7693);
  return place;
}

// The wires must come turned and sorted as Measure leaves them, because only the end of the last
// piece is compared with the next start. Both ends in the box of one hole make one piece, and the
// straight way over the hole then counts in its length.
std::vector<std::vector<ZorMathPoint>> ZorFlattenerODFStrategy::JoinAcrossHoles(const std::vector<Wire>& iWires) const {
  const double near = _Mesh.GetPolygon()->GetFactory()->GetResolution();
  std::vector<std::vector<ZorMathPoint>> pieces;
  for (const Wire& wire : iWires) {
    const ZorMathPoint& next = wire.Points.front().Position;
    const bool isJoined =
        !pieces.empty() &&
        (pieces.back().back().DistanceTo(next) < near || std::ranges::any_of(_Holes, [&](const ZorMathBox& hole) {
           return hole.IsContaining(pieces.back().back(), near) && hole.IsContaining(next, near);
         }));
    if (!isJoined) pieces.emplace_back();
    for (const ZorPolyPlanarSectionOper::Point& point : wire.Points) pieces.back().push_back(point.Position);
    // Repeats the first point, so that the closing segment is measured as well.
    if (wire.IsClosed) pieces.back().push_back(next);
  }
  return pieces;
}

// Turns lengths taken from the far end into lengths from the line, using the girth of the nearest
// whole section.
void ZorFlattenerODFStrategy::MeasureBeyondNotches() {
  // The lowest and the highest section in two pieces, and next to them whole ones: first between the two, else outside.
  const Place *low = nullptr, *high = nullptr, *afterLow = nullptr, *beforeHigh = nullptr;
  const auto isTwo = [](const Place& place) { return place.Pieces == 2; };
  for (const Place& place : _Places) {
    if (!isTwo(place)) continue;
    if (!low || place.U < low->U) low = &place;
    if (!high || place.U > high->U) high = &place;
  }
  if (!low) return;
  const auto takeIf = [](const Place*& kept, const Place& place, bool isBetter) {
    // Among vertices of the same U the one with the largest V wins.
    if (!kept || isBetter || (place.U == kept->U && place.V > kept->V)) kept = &place;
  };
  for (const Place& place : _Places)
    if (place.IsWhole && place.U > low->U && place.U < high->U) {
      takeIf(afterLow, place, !afterLow || place.U < afterLow->U);
      takeIf(beforeHigh, place, !beforeHigh || place.U > beforeHigh->U);
    }
  struct Rule {  // for what lies beyond the whole section, measured back from its far end
    double U = 0, Girth = 0, GapDistance = 0;
    bool IsUpwards = true;
  };
  const auto makeRule = [](const Place& whole, const Place& notch, bool isUpwards) {
    return Rule{whole.U, whole.Rest + whole.V, notch.GapDistance, isUpwards};
  };
  std::vector<Rule> rules;
  if (afterLow) {
    // Two notches with whole sections between them: if two pieces occur at U 0 to 10 and 90 to
    // 100, and whole sections at 20 and 80, one rule holds above 80 and the other below 20.
    rules = {makeRule(*beforeHigh, *high, true), makeRule(*afterLow, *low, false)};
  } else {
    // A single notch: the whole section next to it is sought on both sides, and the one reaching
    // farther from the line gives the girth.
    const Place *below = nullptr, *above = nullptr;
    for (const Place& place : _Places) {
      if (place.IsWhole && place.U < low->U) takeIf(below, place, !below || place.U > below->U);
      if (place.IsWhole && place.U > high->U) takeIf(above, place, !above || place.U < above->U);
    }
    // The notch opens to the other side.
    if (below && (!above || below->V > above->V))
      rules = {makeRule(*below, *low, true)};
    else if (above)
      rules = {makeRule(*above, *high, false)};
  }
  std::vector<double> measured;
  for (std::size_t vertex = 0; vertex < _Places.size(); vertex++) {
    const Place& place = _Places[vertex];
    measured.push_back(place.V);
    for (const Rule& rule : rules) {
      if (rule.IsUpwards ? place.U <= rule.U : place.U >= rule.U) continue;
      // With girth 100, a vertex 20 from the far end gets V 80.
      if (isTwo(place))
        measured.back() = rule.Girth - place.V;
      else if (!place.IsInFirstPiece && GetDistance(_Mesh.GetPoint(static_cast<int>(vertex))) > rule.GapDistance)
        measured.back() = rule.Girth - place.Rest;
      break;
    }
  }
  for (std::size_t vertex = 0; vertex < _Places.size(); vertex++) {
    // The far part is longer than the whole girth, so the section can't be laid out.
    if (measured[vertex] < 0) ZorRaise(ZorErrors::TopOpInShExpansionResultFlatteningFailed_ERR_7693);
    _Places[vertex].V = measured[vertex];
  }
}
