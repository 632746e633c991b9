/*
 * Finds out whether edges, faces and points stay further apart than a gap, by comparing boxes
 * round their parts and halving only what can't be ruled out yet. A cell starts as part 0, the
 * whole of it, and Halve appends halves on demand, so the parts form a tree that later questions
 * use again. AreApart and IsApart keep a stack of what is still open: true comes once it is empty,
 * false as soon as they give up, which proves no contact.
 */
#include "lean/CellBounds.h"
#include "stream/ZorWatchedRun.h"

#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

namespace {

template <class Intervals>
std::vector<double> KnotsOf(int iCount, const Intervals& iIntervals) {
  TColStd_Array1OfReal knots(1, iCount + 1);
  iIntervals(knots);
  return {knots.begin(), knots.end()};
}

}  // namespace

double CellBounds::Part::Size() const { return std::max({High[0] - Low[0], High[1] - Low[1], High[2] - Low[2]}); }

bool CellBounds::Part::IsBeside(const Part& iOther, double iGap) const {
  if (Count < 9 || iOther.Count == 0) return false;
  const gp_XYZ normal = (Places[8] - Places[0]) ^ (Places[2] - Places[6]);
  const double length = normal.Modulus();
  if (length < 1e-12) return false;
  const auto reach = [&](const Part& iPart) {
    double low = 1e300, high = -1e300;
    for (int place = 0; place < iPart.Count; ++place) {
      const double at = (iPart.Places[place] - Places[4]) * normal / length;
      low = std::min(low, at);
      high = std::max(high, at);
    }
    return std::pair(low - iPart.Bulge, high + iPart.Bulge);
  };
  const auto [low, high] = reach(*this);
  const auto [otherLow, otherHigh] = reach(iOther);
  return low > otherHigh + iGap || otherLow > high + iGap;
}

CellBounds::CellBounds(const TopoDS_Shape& iCell) {
  std::array<double, 4> params{};
  if (iCell.ShapeType() == TopAbs_EDGE) {
    _Curve = std::make_unique<BRepAdaptor_Curve>(TopoDS::Edge(iCell));
    params = {_Curve->FirstParameter(), _Curve->LastParameter(), 0, 0};
    _Knots[0] = KnotsOf(_Curve->NbIntervals(GeomAbs_CN), [&](auto& oKnots) { _Curve->Intervals(oKnots, GeomAbs_CN); });
  } else {
    _Surface = std::make_unique<BRepAdaptor_Surface>(TopoDS::Face(iCell), true);
    params = {_Surface->FirstUParameter(), _Surface->LastUParameter(), _Surface->FirstVParameter(), _Surface->LastVParameter()};
    _Knots[0] = KnotsOf(_Surface->NbUIntervals(GeomAbs_CN), [&](auto& oKnots) { _Surface->UIntervals(oKnots, GeomAbs_CN); });
    _Knots[1] = KnotsOf(_Surface->NbVIntervals(GeomAbs_CN), [&](auto& oKnots) { _Surface->VIntervals(oKnots, GeomAbs_CN); });
  }
  // Part 0 is never a half of another, which is why First can use 0 for halves that aren't made.
  _Parts.push_back(Bound(params));
}

gp_Pnt CellBounds::PlaceAt(double iU, double iV) const { return _Curve ? _Curve->Value(iU) : _Surface->Value(iU, iV); }

// Few places tell where a part reaches only if there is at most one knot in it.
CellBounds::Part CellBounds::Bound(const std::array<double, 4>& iParams) const {
  Part part{{1e300, 1e300, 1e300}, {-1e300, -1e300, -1e300}, iParams, 0, {}, 0, 0};
  for (const int along : {0, 1}) {
    // Counts the knots strictly between the ends. With knots 0, 1, 2, 3, 4 and a part from 0 to 4
    // these are 1, 2 and 3, so it is cut at 2 and each half keeps one.
    const auto first = std::ranges::upper_bound(_Knots[along], iParams[2 * along]);
    const auto last = std::lower_bound(first, _Knots[along].end(), iParams[2 * along + 1]);
    if (last - first < 2) continue;
    std::array<std::array<double, 4>, 2> halves{iParams, iParams};
    halves[0][2 * along + 1] = halves[1][2 * along] = first[(last - first) / 2];
    for (const std::array<double, 4>& half : halves) {
      const Part bounds = Bound(half);
      for (int k = 0; k < 3; ++k) {
        part.Low[k] = std::min(part.Low[k], bounds.Low[k]);
        part.High[k] = std::max(part.High[k], bounds.High[k]);
      }
    }
    // Only the box is joined from the halves. Count stays 0, which makes IsBeside and IsBesideFace
    // answer false for this part; its halves may do better.
    return part;
  }
  const int steps = _Curve ? 5 : 3, across = _Curve ? 1 : 3;
  part.Count = steps * across;
  const auto placeAt = [&](int iStep, int iAcross) -> gp_XYZ& { return part.Places[iStep * across + iAcross]; };
  for (int i = 0; i < steps; ++i)
    for (int j = 0; j < across; ++j)
      placeAt(i, j) = PlaceAt(iParams[0] + (iParams[1] - iParams[0]) * i / (steps - 1),
                              iParams[2] + (iParams[3] - iParams[2]) * j / std::max(1, across - 1))
                          .XYZ();
  // Between two places it bulges by an eighth of the second difference; a part whose bend changes needs more.
  double along = 0, aside = 0;
  for (int i = 0; i < steps; ++i)
    for (int j = 0; j < across; ++j) {
      if (i > 0 && i + 1 < steps) along = std::max(along, (placeAt(i - 1, j) - placeAt(i, j) * 2 + placeAt(i + 1, j)).Modulus());
      if (j > 0 && j + 1 < across) aside = std::max(aside, (placeAt(i, j - 1) - placeAt(i, j) * 2 + placeAt(i, j + 1)).Modulus());
    }
  // Places at heights 0, 1 and 0 on a parabola have a second difference of 2. The curve rises 0.25
  // above its chords, and a quarter gives 0.5, twice as much. Both directions add up, since a
  // surface can bend along each.
  part.Bulge = (along + aside) / 4;
  for (int k = 0; k < 3; ++k)
    for (int place = 0; place < part.Count; ++place) {
      part.Low[k] = std::min(part.Low[k], part.Places[place].Coord(k + 1) - part.Bulge);
      part.High[k] = std::max(part.High[k], part.Places[place].Coord(k + 1) + part.Bulge);
    }
  return part;
}

std::array<std::array<double, 4>, 2> CellBounds::HalvesOf(const std::array<double, 4>& iParams) const {
  const double middleU = (iParams[0] + iParams[1]) / 2, middleV = (iParams[2] + iParams[3]) / 2;
  const gp_Pnt middle = PlaceAt(middleU, middleV);
  // On a full cylinder of radius 1 both ends of the turn coincide and would give 0; the way to the
  // opposite middle gives 4 as a square. The lengths are only compared, so squares will do.
  const auto lengthBetween = [&](const gp_Pnt& iFrom, const gp_Pnt& iTo) {  // which may lie together, a turn apart
    return std::max(iFrom.SquareDistance(iTo), iFrom.SquareDistance(middle));
  };
  const bool isAcross = !_Curve && lengthBetween(PlaceAt(middleU, iParams[2]), PlaceAt(middleU, iParams[3])) >
                                       lengthBetween(PlaceAt(iParams[0], middleV), PlaceAt(iParams[1], middleV));
  std::array<std::array<double, 4>, 2> halves{iParams, iParams};
  halves[0][isAcross ? 3 : 1] = halves[1][isAcross ? 2 : 0] = isAcross ? middleV : middleU;
  return halves;
}

// As a polygon in the parameters of the surface, with how far the border may lie beside it.
void CellBounds::DrawBorder() {
  constexpr int steps = 32;
  for (TopExp_Explorer edge(_Surface->Face(), TopAbs_EDGE); edge.More(); edge.Next()) {
    double first = 0, last = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), _Surface->Face(), first, last);
    // One piece with an endless bulge passes every part, so LiesBeside then answers false
    // throughout.
    if (curve.IsNull()) {
      _Border.push_back({{}, {}, 1e300, false});  // it may run anywhere
      return;
    }
    std::array<gp_XY, steps + 1> points;
    for (int k = 0; k <= steps; ++k) points[k] = curve->Value(first + (last - first) * k / steps).XY();
    double bulge = 0;
    for (int k = 1; k < steps; ++k) bulge = std::max(bulge, (points[k - 1] - points[k] * 2 + points[k + 1]).Modulus() / 4);
    // Pieces have to follow the border in its own sense, or the quarters that IsWithinBorder adds
    // up would cancel out.
    if (edge.Current().Orientation() == TopAbs_REVERSED) std::ranges::reverse(points);
    const bool isBorder = edge.Current().Orientation() <= TopAbs_REVERSED;
    for (int k = 1; k <= steps; ++k) _Border.push_back({points[k - 1], points[k], bulge, isBorder});
  }
}

// Answers are remembered as two limits: after a yes at 0.2 a question for 0.1 needs no work, after
// a no at 0.5 neither does 0.6. What lies between is worked out and narrows them.
bool CellBounds::IsBesideFace(int iPart, double iGap) {
  Part& part = _Parts[iPart];
  if (_Curve || part.Count < 9 || iGap >= part.Within) return false;
  if (iGap <= part.Beside) return true;
  const bool isBeside = LiesBeside(part, iGap);
  (isBeside ? part.Beside : part.Within) = iGap;
  return isBeside;
}

// A face may be much smaller than the part of its surface round it.
bool CellBounds::LiesBeside(const Part& iPart, double iGap) {
  const gp_XY size(iPart.Params[1] - iPart.Params[0], iPart.Params[3] - iPart.Params[2]);
  const double wide = (iPart.Places[0] - iPart.Places[6]).Modulus(), high = (iPart.Places[0] - iPart.Places[2]).Modulus();
  if (std::min(wide, high) < 1e-12) return false;
  if (_Border.empty()) DrawBorder();
  // A rectangle in the parameters round the part, widened by the gap at the scale of the part's
  // sides in space: 2 wide in the parameter, 10 long and with a gap of 1, it reaches 2 * (0.5 +
  // 0.1) = 1.2 from the middle.
  const gp_XY middle(iPart.Params[0] + size.X() / 2, iPart.Params[2] + size.Y() / 2),
      reach(size.X() * (0.5 + iGap / wide), size.Y() * (0.5 + iGap / high));
  const auto passes = [&](const BorderPiece& iPiece) {
    // The stretch of the piece within the rectangle, as shares of its way. A start at -3, a way of
    // 6 and most at 1 leave 1/3 to 2/3; nothing is left if the two directions don't overlap.
    double from = 0, to = 1;
    for (const int k : {1, 2}) {
      const double start = iPiece.From.Coord(k) - middle.Coord(k), way = iPiece.To.Coord(k) - iPiece.From.Coord(k),
                   most = reach.Coord(k) + iPiece.Bulge;
      if (std::abs(way) < 1e-15) {
        if (std::abs(start) > most) return false;
        continue;
      }
      const double one = (-most - start) / way, other = (most - start) / way;
      from = std::max(from, std::min(one, other));
      to = std::min(to, std::max(one, other));
    }
    return from <= to;
  };
  if (std::ranges::any_of(_Border, passes)) return false;
  // With no border near, the rectangle lies wholly within the face or wholly beside it, so its
  // middle speaks for all of it.
  return !IsWithinBorder(middle);
}

// Of a place beside the border's pieces, which needs no more than them. Small gaps between them don't matter.
bool CellBounds::IsWithinBorder(const gp_XY& iPlace) const {
  const auto quarterOf = [](const gp_XY& iWay) { return iWay.Y() >= 0 ? (iWay.X() >= 0 ? 0 : 1) : (iWay.X() < 0 ? 2 : 3); };
  int turn = 0;  // in quarters: four of them within, none outside
  for (const BorderPiece& piece : _Border) {
    if (!piece.IsBorder) continue;
    const gp_XY from = piece.From - iPlace, to = piece.To - iPlace;
    // Quarter 3 to 0 gives 1, and 0 to 3 gives 3, which is one back. For opposite quarters the
    // cross product tells which way round the place the piece goes.
    const int step = (quarterOf(to) - quarterOf(from) + 4) % 4;
    turn += step == 3 ? -1 : step == 2 && (from ^ to) < 0 ? -2 : step;
  }
  // A hole's border runs the other way, so a place in the hole gets 4 - 4 = 0. The sign depends on
  // the face's orientation and is dropped.
  return std::abs(turn) > 2;
}

int CellBounds::Halve(int iPart) {
  ZorGoOn();
  if (_Parts[iPart].First == 0) {
    const auto halves = HalvesOf(_Parts[iPart].Params);
    // Parts are reached by index here, as appending may move them and would break a reference held
    // over this call.
    _Parts[iPart].First = int(_Parts.size());
    for (const std::array<double, 4>& half : halves) _Parts.push_back(Bound(half));
  }
  return _Parts[iPart].First;
}

namespace {

// To the furthest corner of a box round both parts, so nothing in their boxes lies further off.
double DistanceOfFarEnd(const CellBounds::Part& iPart, const CellBounds::Part& iOther, const gp_XYZ& iPoint) {
  double square = 0;
  for (int k = 0; k < 3; ++k) {
    const double at = iPoint.Coord(k + 1),
                 way = std::max(at - std::min(iPart.Low[k], iOther.Low[k]), std::max(iPart.High[k], iOther.High[k]) - at);
    square += way * way;
  }
  return std::sqrt(square);
}

}  // namespace

bool AreApart(CellBounds& ioBounds, CellBounds& ioOthers, double iGap, const std::vector<CommonVertex>& iCommon, int iMostSteps) {
  constexpr double fine = 1e-4, beside = 0.05;  // of the cells, and of the way to a common vertex: such parts aren't split
  const double least = fine * std::min(ioBounds[0].Size(), ioOthers[0].Size());
  std::vector<std::pair<int, int>> open{{0, 0}};
  for (int step = 0; !open.empty(); ++step) {
    const auto [first, second] = open.back();
    open.pop_back();
    const CellBounds::Part &part = ioBounds[first], &other = ioOthers[second];
    bool isApart = false;
    for (int k = 0; k < 3; ++k) isApart = isApart || part.Low[k] > other.High[k] + iGap || other.Low[k] > part.High[k] + iGap;
    if (isApart || part.IsBeside(other, iGap) || other.IsBeside(part, iGap)) continue;
    double smallest = least;
    bool isAtVertex = false;
    // Cells come ever closer towards a common vertex, so smaller parts are allowed there: for
    // sizes of 10 the least is 0.001, but a pair that reaches 0.01 from the vertex may be split
    // down to 0.0005. A pair wholly within the vertex's reach is dropped.
    for (const CommonVertex& vertex : iCommon) {
      const double way = DistanceOfFarEnd(part, other, vertex.Place);
      isAtVertex = isAtVertex || way < vertex.Reach;
      smallest = std::min(smallest, beside * way);
    }
    if (isAtVertex) continue;
    if (ioBounds.IsBesideFace(first, iGap) || ioOthers.IsBesideFace(second, iGap)) continue;
    // Copied, because Halve may move the parts that part and other refer to.
    const double size = part.Size(), otherSize = other.Size();
    if (step >= iMostSteps || std::max(size, otherSize) < smallest) return false;
    const int half = size > otherSize ? ioBounds.Halve(first) : ioOthers.Halve(second);
    for (const int next : {half, half + 1}) open.emplace_back(size > otherSize ? next : first, size > otherSize ? second : next);
  }
  return true;
}

bool IsApart(CellBounds& ioBounds, const gp_XYZ& iPoint, double iGap) {
  constexpr int mostSteps = 200;
  std::vector<int> open{0};
  for (int step = 0; !open.empty(); ++step) {
    const int part = open.back();
    open.pop_back();
    bool isApart = false;
    for (int k = 0; k < 3; ++k)
      isApart =
          isApart || iPoint.Coord(k + 1) < ioBounds[part].Low[k] - iGap || iPoint.Coord(k + 1) > ioBounds[part].High[k] + iGap;
    if (isApart) continue;
    // A box smaller than the gap that the point still can't be kept from counts as touching.
    if (step >= mostSteps || ioBounds[part].Size() < iGap) return false;
    const int half = ioBounds.Halve(part);
    open.insert(open.end(), {half, half + 1});
  }
  return true;
}
