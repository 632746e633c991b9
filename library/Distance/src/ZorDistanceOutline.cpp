/*
 * Describes a body by places on its vertices, edges and faces, finds the place farthest along a
 * direction, and uses this on two bodies to find the nearest pair of points across a gap. _Points,
 * _Params and _Owners run in parallel with the vertices first, so a place below the vertex count
 * is also a vertex number. Round elements start as a mere ball and get their places when a search
 * first needs them. ZorFindPairAcross lets GapSearch work on these places, converges the result on
 * the real cells and then checks with FindSummit that neither body passes the planes at the two
 * points.
 */
#include "ZorDistanceOutline.h"

#include <numeric>

#include "geometry/ZorOutline.h"
#include "topology/ZorBodyTable.h"

static constexpr double SameHeight = 1e-6;  // mm

// The height grows with the length of the direction, which need not be 1. That is why tolerances
// and slack are multiplied by the direction's size before they are compared with it.
static inline double HeightOf(const ZorMathPoint& iPoint, const ZorMathVector& iDirection) {
  return iPoint.X * iDirection.X + iPoint.Y * iDirection.Y + iPoint.Z * iDirection.Z;
}

// The ends of a straight edge count by themselves where the vertices don't lie on it, but only near it.
static ZorOutline FindLooseEnds(const ZorDistancePointOnCell& iEdge) {
  const auto* const edge = static_cast<const ZorEdge*>(iEdge.Cell);
  const ZorMathPoint ends[] = {iEdge.Curve->EvalPoint(iEdge.Low[0]), iEdge.Curve->EvalPoint(iEdge.High[0])};
  const auto isLoose = [&](const ZorMathPoint& end) {
    const auto isAt = [&](const ZorVertex* vertex) { return vertex && vertex->GetMathPoint().DistanceTo(end) <= SameHeight; };
    // Each end is compared with both vertices, so it doesn't matter which way the edge runs along
    // its curve.
    return !isAt(edge->GetStartVertex()) && !isAt(edge->GetEndVertex());
  };
  // Ends that sit on vertices need no places of their own, since the vertices are in the outline
  // already. One loose end is enough to add both.
  if (!isLoose(ends[0]) && !isLoose(ends[1])) return {};
  return {{{ends[0], {iEdge.Low[0], 0}}, {ends[1], {iEdge.High[0], 0}}}, 2, 0};
}

ZorDistanceOutline::ZorDistanceOutline(const ZorBody* iBody) : _Body(iBody) {
  const ZorBodyTable& table = iBody->GetTable();
  _Elements.reserve(table.Edges().size());
  _Points.reserve(2 * table.Vertices().size());
  for (const ZorVertex* vertex : table.Vertices()) _Points.push_back(vertex->GetMathPoint());
  _Params.resize(_Points.size());
  // The owner -1 marks a place as a vertex; GetOwner turns it into null.
  _Owners.resize(_Points.size(), -1);
  for (std::size_t edge = 0; edge < table.Edges().size(); edge++) {
    const ZorDistancePointOnCell site = ZorDistancePointOnCell::OnEdge(table.Edges()[edge], 0);
    // A circular edge is stored by centre, radius and axis alone. FindHigher samples it later, if
    // its ball ever rises above the height asked for.
    if (const ZorOutlineBall ball = ZorFindBall(site.Curve); ball.Radius > 0) {
      _Elements.push_back({site.Cell, static_cast<int>(edge), ball.Centre, ball.Radius, ball.Axis});
      continue;
    }
    ZorOutline outline = ZorFindOutline(site.Curve, {site.Low[0], site.High[0]});
    if (outline.Places.empty()) outline = FindLooseEnds(site);
    AddElement(site.Cell, static_cast<int>(edge), outline);
  }
  for (std::size_t face = 0; face < table.Faces().size(); face++) {
    ZorFace* const cell = table.Faces()[face];
    // This rests on each point of a ruled face lying on a straight line that ends at the border:
    // the border edges then reach as far in any direction as the face does.
    if (ZorIsRuled(cell->GetSurface())) continue;  // before its limits are found
    if (const ZorOutlineBall ball = ZorFindBall(cell->GetSurface()); ball.Radius > 0) {
      _Elements.push_back({cell, static_cast<int>(face), ball.Centre, ball.Radius});
      continue;
    }
    AddElement(cell, static_cast<int>(face), ZorFindOutline(cell->GetSurface(), *cell->GetLimits()));
  }
  _All.Vertices.resize(table.Vertices().size());
  std::iota(_All.Vertices.begin(), _All.Vertices.end(), 0);
  _All.Elements.resize(_Elements.size());
  std::iota(_All.Elements.begin(), _All.Elements.end(), 0);
}

// Gathers what can be farthest on one cell: a vertex by itself, an edge with its end vertices, or
// a face with its border edges and their vertices.
ZorDistanceOutline::Part ZorDistanceOutline::FindPart(const ZorCell* iCell) const {
  const ZorBodyTable& table = _Body->GetTable();
  const int number = table.IndexOf(iCell), own[] = {number};
  Part part;
  if (iCell->GetDimension() == 0) part.Vertices.push_back(number);
  const bool isFace = iCell->GetDimension() == 2;
  for (const int edge : iCell->GetDimension() == 0 ? std::span<const int>() : isFace ? table.EdgesOfFace(number) : std::span(own))
    for (const ZorVertex* vertex : {table.Edges()[static_cast<std::size_t>(edge)]->GetStartVertex(),
                                    table.Edges()[static_cast<std::size_t>(edge)]->GetEndVertex()})
      if (const int end = table.IndexOf(vertex); end >= 0 && std::ranges::find(part.Vertices, end) == part.Vertices.end())
        part.Vertices.push_back(end);
  for (std::size_t i = 0; i < _Elements.size(); i++) {
    const Element& element = _Elements[i];
    // Edges and faces are numbered separately, so the dimension is tested as well as the number.
    // Otherwise face 3 could pass for edge 3.
    const bool isBorder = isFace && element.Cell->GetDimension() == 1 &&
                          std::ranges::find(table.EdgesOfFace(number), element.Number) != table.EdgesOfFace(number).end();
    if (element.Cell != iCell && !isBorder) continue;
    part.Elements.push_back(static_cast<int>(i));
  }
  return part;
}

void ZorDistanceOutline::AddElement(ZorCell* iCell, int iNumber, const ZorOutline& iOutline) {
  if (iOutline.Places.empty()) return;
  _Elements.push_back({iCell, iNumber, {}});
  AddPlaces(static_cast<int>(_Elements.size()) - 1, iOutline);
}

// Though const, this grows the shared lists. References to stored points don't outlive it, and
// calls on one outline must not overlap. _Elements keeps its size, so references to elements stay
// valid.
void ZorDistanceOutline::AddPlaces(int iElement, const ZorOutline& iOutline) const {
  Element& element = _Elements[static_cast<std::size_t>(iElement)];
  element.First = static_cast<int>(_Points.size());
  ZorMathBox box;
  for (const ZorOutline::Place& place : iOutline.Places) {
    _Points.push_back(place.Point);
    _Params.push_back(place.Param);
    _Owners.push_back(iElement);
    box.AddInside(place.Point);
  }
  element.End = static_cast<int>(_Points.size());
  element.RowLength = iOutline.RowLength;
  element.Slack = iOutline.Slack;
  // The ball is now drawn around the sampled places, which for an arc can be much smaller than the
  // whole circle. Clearing the axis makes the height test treat it as a full ball.
  element.Centre = box.GetLow() + (box.GetHigh() - box.GetLow()) / 2;
  element.Axis = {};
  element.Radius = 0;
  for (const ZorOutline::Place& place : iOutline.Places)
    element.Radius = std::max(element.Radius, element.Centre.DistanceTo(place.Point));
}

// Returns the element, with its places, if it may rise above the height, otherwise null. The ball
// is tested first, so elements that are too low are never sampled.
const ZorDistanceOutline::Element* ZorDistanceOutline::FindHigher(int iElement, const ZorMathVector& iDirection, double iSize,
                                                                  double iHeight) const {
  const Element& element = _Elements[static_cast<std::size_t>(iElement)];
  const auto isHigher = [&] {
    const double above = iHeight - HeightOf(element.Centre, iDirection) - element.Slack * iSize;
    const double aside = iDirection * element.Axis;
    // A circle rises above its centre by its radius times the part of the direction square to its
    // axis. With radius 5, axis Z and direction (0.6, 0, 0.8) the square is 25 * (1 - 0.64) = 9,
    // so it rises by 3. Comparing squares saves the root, but holds only once above is known not
    // to be negative.
    return above < 0 || element.Radius * element.Radius * (iSize * iSize - aside * aside) > above * above;
  };
  if (!isHigher()) return nullptr;
  if (element.First < element.End) return &element;
  if (element.Cell->GetDimension() == 2) {
    const auto* const face = static_cast<const ZorFace*>(element.Cell);
    AddPlaces(iElement, ZorFindOutline(face->GetSurface(), *face->GetLimits()));
  } else {
    const ZorDistancePointOnCell site = ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(element.Cell), 0);
    AddPlaces(iElement, ZorFindOutline(site.Curve, {site.Low[0], site.High[0]}));
  }
  // The places have given the element a tighter ball, so the question is asked again.
  return isHigher() ? &element : nullptr;
}

const ZorDistanceOutline::Element* ZorDistanceOutline::GetOwner(int iPlace) const {
  const int owner = _Owners[static_cast<std::size_t>(iPlace)];
  return owner < 0 ? nullptr : &_Elements[static_cast<std::size_t>(owner)];
}

// Place is the highest sampled place, while Reach is a height that the part doesn't exceed. They
// differ by slack, because a curved cell can bulge between its places.
ZorDistanceOutline::Farthest ZorDistanceOutline::FindFarthest(const Part& iPart, const ZorMathVector& iDirection) const {
  Farthest farthest;
  double height = -ZordoubleMax;
  const auto consider = [&](int place) {
    const double own = HeightOf(GetPoint(place), iDirection);
    if (own <= height) return;
    height = own;
    farthest.Place = place;
  };
  for (const int vertex : iPart.Vertices) consider(vertex);
  farthest.Reach = height;
  const double size = iDirection.Norm();
  // The place that was farthest before is about as high as any: what lies below it needn't be looked at.
  const double known = iPart.Last < 0 ? height : HeightOf(GetPoint(iPart.Last), iDirection) - SameHeight * size;
  for (const int number : iPart.Elements) {
    // An element matters if it can beat the last farthest place or raise the reach found so far;
    // the rest are passed over.
    const double need = std::max(known, farthest.Reach);
    if (_Elements[static_cast<std::size_t>(number)].IsBelow(need, iDirection, size)) continue;
    const Element* const found = FindHigher(number, iDirection, size, need);
    if (!found) continue;
    const Element& element = *found;
    double own = -ZordoubleMax;
    int top = -1;
    for (int place = element.First; place < element.End; place++) {
      const double next = HeightOf(GetPoint(place), iDirection);
      if (next <= own) continue;
      own = next;
      top = place;
    }
    // With its highest place at 10, a slack of 0.01 and a direction of length 1, the element lifts
    // Reach to 10.01 even where its place doesn't win.
    farthest.Reach = std::max(farthest.Reach, own + element.Slack * size);
    if (own <= height) continue;
    height = own;
    farthest.Place = top;
  }
  // Kept for the next search on this part, whose direction is often similar. It only saves work
  // and doesn't change which height wins.
  iPart.Last = farthest.Place;
  return farthest;
}

ZorDistancePointOnCell ZorDistanceOutline::MakeSite(int iPlace) const {
  const Element* const owner = GetOwner(iPlace);
  // A place without an owner is a vertex, and its number is the index into the vertex table.
  if (!owner) return ZorDistancePointOnCell::OnVertex(_Body->GetTable().Vertices()[static_cast<std::size_t>(iPlace)]);
  const ZorSurParam param = _Params[static_cast<std::size_t>(iPlace)];
  if (owner->Cell->GetDimension() == 1) return ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(owner->Cell), param.U);
  return ZorDistancePointOnCell::OnFace(static_cast<ZorFace*>(owner->Cell), param);
}

bool ZorDistanceOutline::IsOnEdge(int iPlace, int iEdge) const {
  if (const Element* const owner = GetOwner(iPlace)) return owner->Cell->GetDimension() == 1 && owner->Number == iEdge;
  const ZorEdge* const edge = _Body->GetTable().Edges()[static_cast<std::size_t>(iEdge)];
  const ZorVertex* const vertex = _Body->GetTable().Vertices()[static_cast<std::size_t>(iPlace)];
  return edge->GetStartVertex() == vertex || edge->GetEndVertex() == vertex;
}
// Gives the first border edge of the face that holds the place, or -1. Places sampled inside a
// face give -1, so a caller has to tell them from places that aren't on the face at all.
int ZorDistanceOutline::FindBorder(int iPlace, int iFace) const {
  const std::span<const std::int32_t> edges = _Body->GetTable().EdgesOfFace(iFace);
  const auto found = std::ranges::find_if(edges, [&](int edge) { return IsOnEdge(iPlace, edge); });
  return found == edges.end() ? -1 : *found;
}
bool ZorDistanceOutline::IsOnFace(int iPlace, int iFace) const {
  const Element* const owner = GetOwner(iPlace);
  return owner && owner->Cell->GetDimension() == 2 ? owner->Number == iFace : FindBorder(iPlace, iFace) >= 0;
}

// The place has to be on the edge already. Sampled places carry their parameter in U, while a
// vertex is looked up on the edge.
double ZorDistanceOutline::FindParamOnEdge(int iPlace, int iEdge) const {
  if (GetOwner(iPlace)) return _Params[static_cast<std::size_t>(iPlace)].U;
  const ZorBodyTable& table = _Body->GetTable();
  return table.Edges()[static_cast<std::size_t>(iEdge)]->GetParam(table.Vertices()[static_cast<std::size_t>(iPlace)]).GetValue();
}
ZorSurParam ZorDistanceOutline::FindParamOnFace(int iPlace, int iFace) const {
  const int border = FindBorder(iPlace, iFace);
  // With no border edge the place was sampled on the face itself, and its stored parameters are
  // already those of the surface. This holds only for places that IsOnFace accepts.
  if (border < 0) return _Params[static_cast<std::size_t>(iPlace)];
  const ZorFace* const face = _Body->GetTable().Faces()[static_cast<std::size_t>(iFace)];
  const ZorEdge* const edge = _Body->GetTable().Edges()[static_cast<std::size_t>(border)];
  const ZorPCurve* const curve = edge->GetPCurve(face);
  if (!curve) return face->GetInsideParam();
  const ZorEdgeCurve* const edgeCurve = edge->GetEdgeCurve();
  // A border place has a parameter on the edge curve. It is converted to the curve that the edge
  // has on this face, and that one gives the surface parameters.
  return curve->EvalSurParam(edgeCurve->Convert(edgeCurve->CreateParam(FindParamOnEdge(iPlace, border)), curve));
}

ZorDistancePointOnCell ZorDistanceOutline::FindSite(std::span<const int> iPlaces, std::span<const double> iWeights) const {
  const int first = iPlaces.front();
  if (iPlaces.size() == 1) return MakeSite(first);
  const ZorBodyTable& table = _Body->GetTable();
  const auto areOnFace = [&](int face) { return std::ranges::all_of(iPlaces, [&](int place) { return IsOnFace(place, face); }); };
  const auto makeFaceSite = [&](int face) {
    ZorSurParam mean;
    for (std::size_t i = 0; i < iPlaces.size(); i++) {
      const ZorSurParam param = FindParamOnFace(iPlaces[i], face);
      mean.U += iWeights[i] * param.U;
      mean.V += iWeights[i] * param.V;
    }
    return ZorDistancePointOnCell::OnFace(table.Faces()[static_cast<std::size_t>(face)], mean);
  };
  const Element* const owner = GetOwner(first);
  // A place sampled inside a face lies on no other face, so if the others aren't there too, no
  // cell holds them all.
  if (owner && owner->Cell->GetDimension() == 2)
    return areOnFace(owner->Number) ? makeFaceSite(owner->Number) : ZorDistancePointOnCell();

  const int own[] = {owner ? owner->Number : -1};
  // A place on an edge can share that edge alone, whereas a vertex can share any edge that meets
  // it.
  const std::span<const int> edges = owner ? std::span(own) : table.EdgesOf(first);
  for (const int edge : edges) {
    if (!std::ranges::all_of(iPlaces, [&](int place) { return IsOnEdge(place, edge); })) continue;
    double mean = 0;
    for (std::size_t i = 0; i < iPlaces.size(); i++) mean += iWeights[i] * FindParamOnEdge(iPlaces[i], edge);
    return ZorDistancePointOnCell::OnEdge(table.Edges()[static_cast<std::size_t>(edge)], mean);
  }
  // A face that holds the first place has one of these edges on its border, so the faces that use
  // them are all that need trying.
  for (const int edge : edges)
    for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge))
      if (areOnFace(use.Face)) return makeFaceSite(use.Face);
  return {};
}

// Whether none of its neighbours in the grid is higher.
bool ZorDistanceOutline::IsPeak(const Element& iElement, int iPlace, const ZorMathVector& iDirection) const {
  // Places are stored row after row. With rows of 5, place 7 is in row 1, column 2.
  const int place = iPlace - iElement.First, row = place / iElement.RowLength, column = place % iElement.RowLength;
  const double height = HeightOf(GetPoint(iPlace), iDirection);
  const int rows = iElement.End - iElement.First > iElement.RowLength ? 1 : 0;  // a curve has but one
  for (int i = -rows; i <= rows; i++)
    for (int j = -1; j <= 1; j++) {
      const int neighbour = iElement.First + (row + i) * iElement.RowLength + column + j;
      // Without the column test, a step to the right from the end of a row would land at the start
      // of the next one.
      if (column + j < 0 || column + j >= iElement.RowLength || neighbour < iElement.First || neighbour >= iElement.End) continue;
      const double other = HeightOf(GetPoint(neighbour), iDirection);
      // Of two neighbours at the same height only the one with the lower number can be a peak, so
      // a level stretch isn't climbed from each of its places.
      if (other > height || (other == height && neighbour < iPlace)) return false;
    }
  return true;
}

// Tells how the plane through the site, square to the direction, touches the part: at the site
// alone, along a line, more widely, or not as a limit because something lies beyond it. The
// direction must have length 1, as the tests on the elements use a size of 1.
ZorDistanceOutline::Summit ZorDistanceOutline::FindSummit(const Part& iPart, const ZorMathVector& iDirection,
                                                          const ZorDistancePointOnCell& iSite) const {
  constexpr double Slip = 1e-7, SamePlace = 1e-5;  // mm
  const double height = HeightOf(iSite.Point, iDirection);
  Summit summit{Top::Point, {}};
  // False when there is no need to go on.
  const auto add = [&](const ZorMathPoint& point) {
    const double above = HeightOf(point, iDirection) - height;
    if (above <= -SameHeight) return true;
    if (above > Slip) {
      summit.Kind = Top::Exceeded;
      return false;
    }
    const ZorMathVector aside = point - iSite.Point;
    const double distance = aside.Norm();
    // Anything this close is the site itself and says nothing about further contact.
    if (distance <= SamePlace) return true;
    if (summit.Kind == Top::Point) summit = {Top::Line, aside / distance};
    // The first other place sets the line, and the cross product measures how far later ones lie
    // off it. After a place at (3, 0, 0) from the site, one at (5, 0.001, 0) is 0.001 off and
    // makes the contact wide. The search still goes on, as a later place may be higher.
    if (summit.Kind == Top::Line && (aside ^ summit.Line).Norm() > SamePlace) summit.Kind = Top::Wide;
    return true;
  };
  for (const int vertex : iPart.Vertices)
    if (!add(GetPoint(vertex))) return summit;
  for (const int number : iPart.Elements) {
    if (_Elements[static_cast<std::size_t>(number)].IsBelow(height - SameHeight, iDirection, 1)) continue;
    const Element* const found = FindHigher(number, iDirection, 1, height - SameHeight);
    if (!found) continue;
    const Element& element = *found;
    // The sampled places can lie below the true top by the slack, so the height asked of them is
    // lowered by as much.
    const double need = height - SameHeight - element.Slack;
    for (int place = element.First; place < element.End; place++) {
      if (HeightOf(GetPoint(place), iDirection) <= need || !IsPeak(element, place, iDirection)) continue;
      ZorDistancePointOnCell site = MakeSite(place);
      // The exact top usually lies between the places, so each peak is climbed before its height
      // is judged.
      ZorClimbSite(site, iDirection, element.Radius / 2);
      if (HeightOf(site.Point, iDirection) <= height - SameHeight || !ZorSettleSite(site)) continue;
      if (!add(site.Point)) return summit;
    }
  }
  return summit;
}

namespace {

// The point nearest to the origin among the differences of all places of both bodies, between up to four of them.
class GapSearch {
 public:
  // A place on each side and the vector from the first to the second, in the coordinates of the
  // first body. The weights of the corners in use add up to 1 and mark the nearest point between
  // them.
  struct Corner {
    int Places[2];
    ZorMathVector Apart;
    double Weight;
  };

  // The parts and the placement are held by pointer and reference, so they have to outlive the
  // search.
  GapSearch(const ZorOutlinePart& iFirst, const ZorOutlinePart& iSecond, const ZorDistancePlacement& iPlacement)
      : _Sides{&iFirst, &iSecond}, _Placement(iPlacement) {}

  // False when there is no gap, or it is known to reach the bound.
  bool Run(const ZorMathVector& iApart, double iBound) {
    _Corners[_Count++] = Look(iApart);
    _Corners[0].Weight = 1;
    if (_Least >= iBound) return false;
    constexpr int MostSteps = 64;
    constexpr double Settled = 1e-12;
    for (int step = 0; step < MostSteps; step++) {
      const ZorMathVector nearest = GetNearest();
      const double square = nearest.SquareNorm();
      // A gap of 1e-6 or less counts as none. Written this way round, the test also stops on a
      // value that is not a number.
      if (!(square > 1e-12)) return false;
      const Corner next = Look(nearest);
      if (_Least >= iBound) return false;
      // The new corner is the lowest there is along the nearest vector. If it is hardly lower than
      // the nearest point itself, nothing nearer can be found.
      if (square - next.Apart * nearest <= Settled * square) return true;
      // Four corners that all keep a weight enclose the origin, so the bodies meet.
      if (_Count == 4) return false;
      _Corners[_Count++] = next;
      if (!Shrink()) return true;  // as near as numbers can tell
    }
    return true;
  }
  std::span<const Corner> GetCorners() const { return {_Corners, static_cast<std::size_t>(_Count)}; }
  double GetLeast() const { return _Least; }  // that is known of the gap, and the direction that shows it
  const ZorMathVector& GetDirection() const { return _Direction; }

 private:
  ZorMathVector GetNearest() const {
    ZorMathVector nearest;
    for (const Corner& corner : GetCorners()) nearest += corner.Apart * corner.Weight;
    return nearest;
  }
  // The corner that the planes square to the vector meet first, from both sides. What lies between them is known of the gap.
  Corner Look(const ZorMathVector& iApart) {
    const ZorDistanceOutline &first = _Sides[0]->Outline, &second = _Sides[1]->Outline;
    const ZorDistanceOutline::Farthest from = first.FindFarthest(_Sides[0]->Part, iApart);
    // The second body is asked in its own coordinates and in the opposite direction, to find its
    // side that faces the first.
    const ZorDistanceOutline::Farthest to = second.FindFarthest(_Sides[1]->Part, -_Placement.TurnBack(iApart));
    const double length = iApart.Norm(), between = iApart * _Placement.GetMap().GetTranslation() - from.Reach - to.Reach;
    // The value still has the vector's length in it. If the first body reaches 3 along X and the
    // second starts at 5, with no translation, between is 0 - 3 + 5 = 2. Using Reach instead of
    // the places' heights keeps the bound true between samples.
    if (between > _Least * length) {
      _Least = between / length;
      _Direction = iApart / length;
    }
    return {{from.Place, to.Place}, _Placement * second.GetPoint(to.Place) - first.GetPoint(from.Place), 0};
  }

  // Goes to the point between the corners that is nearest to the origin and leaves out those that don't count there.
  bool Shrink() {
    while (true) {
      double matrix[4][4], weights[4], scales[4];
      ZorMathVector sides[4];
      const int sideCount = _Count - 1;
      for (int row = 0; row < sideCount; row++) {
        sides[row] = _Corners[row + 1].Apart - _Corners[0].Apart;
        // Scaling the sides to about length 1 keeps long and very short ones from spoiling the
        // equations; the weights are scaled back further down.
        scales[row] = 1 / std::max(sides[row].Norm(), 1e-300);
        for (int column = 0; column <= row; column++)
          matrix[row][column] = sides[row] * sides[column] * scales[row] * scales[column];
        weights[row] = -(sides[row] * _Corners[0].Apart) * scales[row];
      }
      // The sides no longer span separate directions. The last corner is dropped, and Run stops
      // with those that remain.
      if (!ZorSolvePositive(matrix, weights, sideCount)) {
        _Count--;
        return false;
      }
      double rest = 1;
      // This goes downwards because each weight moves up one slot in the same array; upwards it
      // would overwrite weights not yet read.
      for (int side = sideCount; side > 0; side--) {
        weights[side] = weights[side - 1] * scales[side - 1];
        rest -= weights[side];
      }
      weights[0] = rest;
      // As far as all weights stay positive.
      double share = 1;
      // The weights move from their old values towards the new ones until the first reaches zero.
      // One going from 0.4 to -0.1 allows a share of 0.4 / 0.5 = 0.8.
      for (int corner = 0; corner < _Count; corner++)
        if (weights[corner] <= 0) share = std::min(share, _Corners[corner].Weight / (_Corners[corner].Weight - weights[corner]));
      int kept = 0;
      for (int corner = 0; corner < _Count; corner++) {
        _Corners[corner].Weight += share * (weights[corner] - _Corners[corner].Weight);
        if (_Corners[corner].Weight > 1e-14) _Corners[kept++] = _Corners[corner];
      }
      // If a corner fell away, the nearest point between the rest has to be found afresh. Each
      // further round has fewer corners, so the loop ends.
      if (kept == _Count) return true;
      _Count = kept;
    }
  }

  const ZorOutlinePart* _Sides[2];
  const ZorDistancePlacement& _Placement;
  Corner _Corners[4];
  int _Count = 0;
  double _Least = 0;
  ZorMathVector _Direction;
};

}  // namespace

ZorPairAcross ZorFindPairAcross(const ZorOutlinePart& iFirst, const ZorOutlinePart& iSecond,
                                const ZorDistancePlacement& iPlacement, const ZorMathVector& iApart, double iBound) {
  GapSearch gap(iFirst, iSecond, iPlacement);
  const bool isOpen = gap.Run(iApart, iBound);
  ZorPairAcross answer;
  answer.Least = gap.GetLeast();
  answer.Direction = gap.GetDirection();
  // There is no gap, or it reaches the bound. The caller still gets the least distance shown so
  // far and its direction.
  if (!isOpen) return answer;

  ZorDistanceBodyBodyResult pair;
  const ZorDistanceOutline* const outlines[2] = {&iFirst.Outline, &iSecond.Outline};
  for (int side = 0; side < 2; side++) {
    int places[4];
    double weights[4];
    std::size_t count = 0;
    for (const GapSearch::Corner& corner : gap.GetCorners()) {
      // Corners can share a place on one side. Where one vertex faces both ends of an edge with
      // weights 0.3 and 0.7, it becomes a single place of weight 1, and FindSite returns the
      // vertex itself.
      const std::size_t known = static_cast<std::size_t>(std::find(places, places + count, corner.Places[side]) - places);
      if (known == count) {
        places[count] = corner.Places[side];
        weights[count++] = 0;
      }
      weights[known] += corner.Weight;
    }
    pair.Sites[side] = outlines[side]->FindSite({places, count}, {weights, count});
    if (!pair.Sites[side].Cell) return answer;
  }
  // The sites so far come from sampled places and mean parameters, so they are only a start for
  // the exact cells.
  ZorConvergeSites(pair.Sites[0], pair.Sites[1], iPlacement, ZorMathInfinite);
  if (!ZorSettleSite(pair.Sites[0]) || !ZorSettleSite(pair.Sites[1])) return answer;
  const ZorMathVector apart = iPlacement * pair.Sites[1].Point - pair.Sites[0].Point;
  pair.Distance = apart.Norm();
  // This also guards the division below against a length of zero.
  if (!(pair.Distance > SameHeight)) return answer;

  // A plane square to the line between the two points touches each side there.
  using Top = ZorDistanceOutline::Top;
  const ZorMathVector direction = apart / pair.Distance;
  const ZorDistanceOutline::Summit first = iFirst.Outline.FindSummit(iFirst.Part, direction, pair.Sites[0]);
  if (first.Kind == Top::Exceeded) return answer;
  const ZorDistanceOutline::Summit second =
      iSecond.Outline.FindSummit(iSecond.Part, -iPlacement.TurnBack(direction), pair.Sites[1]);
  if (second.Kind == Top::Exceeded) return answer;
  constexpr double LeastTurn = 1e-3;
  // Two lines of contact fix a single pair only if they cross. For parallel edges the cross
  // product is near 0, and the same distance can occur all along them.
  const bool isCrossing =
      first.Kind == Top::Line && second.Kind == Top::Line && (first.Line ^ (iPlacement * second.Line)).Norm() > LeastTurn;
  // The second value tells whether this is the only nearest pair, which holds if either side
  // touches at one point or the lines cross. The planes have been checked on both sides, so the
  // distance itself now serves as the least.
  return {pair, first.Kind == Top::Point || second.Kind == Top::Point || isCrossing, pair.Distance, direction};
}
