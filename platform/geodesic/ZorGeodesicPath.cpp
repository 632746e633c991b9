#include "geodesic/ZorGeodesicPath.h"

#include <GeomConvert_BSplineSurfaceToBezierSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <unordered_map>

#include "engine/ZorEngineAccess.h"
#include "topology/ZorBodyTable.h"

// Chords in which a step is tested against the border, and points in which a border edge is seen at first.
static constexpr int ChordsOfStep = 6;
static constexpr int PointsOfEdge = 24;
// Borders crossed without getting any further, as when a path runs through a vertex.
static constexpr int MostIdleCrossings = 64;

namespace {
using Node = ZorGeodesicPiece::Node;

// Position and speed in the parameters of a surface, by length.
struct State {
  double U, V, P, Q;
  State operator+(const State& o) const { return {U + o.U, V + o.V, P + o.P, Q + o.Q}; }
  State operator*(double f) const { return {U * f, V * f, P * f, Q * f}; }
};

double Cross(const ZorSurParam& iA, const ZorSurParam& iB) { return iA.U * iB.V - iA.V * iB.U; }
ZorSurParam Minus(const ZorSurParam& iA, const ZorSurParam& iB) { return {iA.U - iB.U, iA.V - iB.V}; }

// One polynomial patch of a spline, evaluated at once: most cells are one.
class PolynomialPatch {
 public:
  PolynomialPatch(const Geom_BSplineSurface& iSurface, const std::array<double, 2>& iLow, const std::array<double, 2>& iHigh) {
    for (const std::size_t side : {0, 1}) {
      _Low[side] = iLow[side];
      _Width[side] = iHigh[side] - iLow[side];
    }
    const Handle(Geom_BSplineSurface) copy = Handle(Geom_BSplineSurface)::DownCast(iSurface.Copy());
    GeomConvert_BSplineSurfaceToBezierSurface pieces(copy, iLow[0], iHigh[0], iLow[1], iHigh[1], 1e-12);
    const Handle(Geom_BezierSurface) patch = pieces.Patch(1, 1);
    _DegreeU = patch->UDegree();
    _DegreeV = patch->VDegree();
    std::vector<Homogeneous> poles;
    for (int u = 0; u <= _DegreeU; u++)
      for (int v = 0; v <= _DegreeV; v++) {
        const gp_Pnt pole = patch->Pole(u + 1, v + 1);
        const double weight = patch->Weight(u + 1, v + 1);
        poles.push_back({pole.X() * weight, pole.Y() * weight, pole.Z() * weight, weight});
      }
    // From Bernstein's polynomials to powers, first along u, then along v.
    const auto at = [&](int u, int v) -> Homogeneous& { return poles[static_cast<std::size_t>(u * (_DegreeV + 1) + v)]; };
    for (int v = 0; v <= _DegreeV; v++) ToPowers(_DegreeU, [&](int u) -> Homogeneous& { return at(u, v); });
    for (int u = 0; u <= _DegreeU; u++) ToPowers(_DegreeV, [&](int v) -> Homogeneous& { return at(u, v); });
    _Coefficients = std::move(poles);
  }

  void Eval(double iU, double iV, ZorSurEvalLocal& oLocal) const {
    const double u = (iU - _Low[0]) / _Width[0], v = (iV - _Low[1]) / _Width[1];
    Homogeneous value{}, first{}, second{}, valueV{}, firstV{}, secondV{};  // by u; V: derived by v
    for (int i = _DegreeU; i >= 0; i--) {
      Homogeneous row{}, rowV{}, rowVV{};
      for (int j = _DegreeV; j >= 0; j--) {
        rowVV = rowVV * v + rowV * 2;
        rowV = rowV * v + row;
        row = row * v + _Coefficients[static_cast<std::size_t>(i * (_DegreeV + 1) + j)];
      }
      second = second * u + first * 2;
      first = first * u + value;
      value = value * u + row;
      firstV = firstV * u + valueV;
      valueV = valueV * u + rowV;
      secondV = secondV * u + rowVV;
    }
    const double perU = 1 / _Width[0], perV = 1 / _Width[1], w = 1 / value.W;
    const ZorMathVector point = value.Vector() * w;
    const ZorMathVector byU = (first.Vector() - point * first.W) * w, byV = (valueV.Vector() - point * valueV.W) * w;
    oLocal.Point = ZorMathPoint() + point;
    oLocal.U = byU * perU;
    oLocal.V = byV * perV;
    oLocal.UU = (second.Vector() - point * second.W - byU * (2 * first.W)) * (w * perU * perU);
    oLocal.VV = (secondV.Vector() - point * secondV.W - byV * (2 * valueV.W)) * (w * perV * perV);
    oLocal.UV = (firstV.Vector() - point * firstV.W - byU * valueV.W - byV * first.W) * (w * perU * perV);
  }

 private:
  struct Homogeneous {
    double X = 0, Y = 0, Z = 0, W = 0;
    Homogeneous operator*(double f) const { return {X * f, Y * f, Z * f, W * f}; }
    Homogeneous operator+(const Homogeneous& o) const { return {X + o.X, Y + o.Y, Z + o.Z, W + o.W}; }
    ZorMathVector Vector() const { return {X, Y, Z}; }
  };
  template <class Row>
  static void ToPowers(int iDegree, const Row& iRow) {
    // Differences give the coefficients but for the binomial factor.
    for (int order = 1; order <= iDegree; order++)
      for (int i = iDegree; i >= order; i--) iRow(i) = iRow(i) + iRow(i - 1) * -1;
    double factor = 1;
    for (int i = 1; i <= iDegree; i++) {
      factor = factor * (iDegree - i + 1) / i;
      iRow(i) = iRow(i) * factor;
    }
  }
  double _Low[2], _Width[2];
  int _DegreeU, _DegreeV;
  std::vector<Homogeneous> _Coefficients;  // of powers, v runs fastest
};

// A spline surface in cells between the lines where its second derivatives jump. Within a cell it goes on smoothly past these
// lines.
class SplineCells {
 public:
  // Nothing for other surfaces, and for splines without such lines.
  static std::unique_ptr<SplineCells> Create(const ZorSurface* iSurface) {
    const Handle(Geom_BSplineSurface) spline = Handle(Geom_BSplineSurface)::DownCast(EngineSurfaceOf(iSurface));
    if (spline.IsNull()) return nullptr;
    auto cells = std::make_unique<SplineCells>();
    cells->_Sides[0].Period = spline->IsUPeriodic() ? spline->UPeriod() : 0;
    cells->_Sides[1].Period = spline->IsVPeriodic() ? spline->VPeriod() : 0;
    cells->_Surface = Handle(Geom_BSplineSurface)::DownCast(spline->Copy());
    cells->_Surface->SetUNotPeriodic();
    cells->_Surface->SetVNotPeriodic();
    const Geom_BSplineSurface& plain = *cells->_Surface;
    for (int knot = plain.FirstUKnotIndex(); knot <= plain.LastUKnotIndex(); knot++)
      if (knot == plain.FirstUKnotIndex() || knot == plain.LastUKnotIndex() || plain.UDegree() - plain.UMultiplicity(knot) < 2)
        cells->_Sides[0].Add(plain.UKnot(knot), knot);
    for (int knot = plain.FirstVKnotIndex(); knot <= plain.LastVKnotIndex(); knot++)
      if (knot == plain.FirstVKnotIndex() || knot == plain.LastVKnotIndex() || plain.VDegree() - plain.VMultiplicity(knot) < 2)
        cells->_Sides[1].Add(plain.VKnot(knot), knot);
    const auto isWhole = [](const Side& side) { return side.Breaks.size() <= 2 && side.Period == 0; };
    return isWhole(cells->_Sides[0]) && isWhole(cells->_Sides[1]) ? nullptr : std::move(cells);
  }

  struct Cell {
    std::size_t Place[2] = {0, 0};
    double Shift[2] = {0, 0};  // whole periods
    double Low[2], High[2];    // infinite where the surface ends
    const PolynomialPatch* Patch = nullptr;
  };
  // On a line the cell that lies ahead.
  Cell FindCell(const State& iState) const {
    Cell cell;
    const double values[] = {iState.U, iState.V}, speeds[] = {iState.P, iState.Q};
    for (const int side : {0, 1}) _Sides[side].Find(values[side], speeds[side], side, cell);
    const Side &u = _Sides[0], &v = _Sides[1];
    if (u.Knots[cell.Place[0] + 1] != u.Knots[cell.Place[0]] + 1 || v.Knots[cell.Place[1] + 1] != v.Knots[cell.Place[1]] + 1)
      return cell;
    std::unique_ptr<PolynomialPatch>& patch = _Patches[{cell.Place[0], cell.Place[1]}];
    if (!patch)
      patch = std::make_unique<PolynomialPatch>(*_Surface, std::array{u.Breaks[cell.Place[0]], v.Breaks[cell.Place[1]]},
                                                std::array{u.Breaks[cell.Place[0] + 1], v.Breaks[cell.Place[1] + 1]});
    cell.Patch = patch.get();
    return cell;
  }
  void Eval(const Cell& iCell, double iU, double iV, ZorSurEvalLocal& oLocal) const {
    if (iCell.Patch) return iCell.Patch->Eval(iU - iCell.Shift[0], iV - iCell.Shift[1], oLocal);
    const Side &u = _Sides[0], &v = _Sides[1];
    gp_Pnt point;
    gp_Vec firstU, firstV, secondU, secondV, mixed;
    _Surface->LocalD2(iU - iCell.Shift[0], iV - iCell.Shift[1], u.Knots[iCell.Place[0]], u.Knots[iCell.Place[0] + 1],
                      v.Knots[iCell.Place[1]], v.Knots[iCell.Place[1] + 1], point, firstU, firstV, secondU, secondV, mixed);
    oLocal.Point = FromEngine(point);
    oLocal.U = FromEngine(firstU);
    oLocal.V = FromEngine(firstV);
    oLocal.UU = FromEngine(secondU);
    oLocal.UV = FromEngine(mixed);
    oLocal.VV = FromEngine(secondV);
  }

 private:
  struct Side {
    std::vector<double> Breaks;
    std::vector<int> Knots;
    double Period = 0;
    void Add(double iValue, int iKnot) {
      Breaks.push_back(iValue);
      Knots.push_back(iKnot);
    }
    void Find(double iValue, double iSpeed, int iSide, Cell& oCell) const {
      const double slack = 1e-11 * (Breaks.back() - Breaks.front());
      // A hair ahead: a start on a line belongs to the cell that is entered.
      const double ahead = iValue + std::copysign(slack, iSpeed);
      const double shift = Period > 0 ? std::floor((ahead - Breaks.front()) / Period) * Period : 0;
      const auto after = std::ranges::upper_bound(Breaks, ahead - shift);
      const std::size_t place = std::clamp<std::ptrdiff_t>(after - Breaks.begin() - 1, 0, std::ssize(Breaks) - 2);
      const bool isFirst = place == 0 && Period == 0, isLast = place + 2 == Breaks.size() && Period == 0;
      oCell.Place[iSide] = place;
      oCell.Shift[iSide] = shift;
      oCell.Low[iSide] = isFirst ? -ZorMathInfinite : Breaks[place] + shift;
      oCell.High[iSide] = isLast ? ZorMathInfinite : Breaks[place + 1] + shift;
    }
  };
  Handle(Geom_BSplineSurface) _Surface;  // without period
  Side _Sides[2];
  mutable std::map<std::pair<std::size_t, std::size_t>, std::unique_ptr<PolynomialPatch>> _Patches;
};

// The equation of a geodesic: it bends only towards the normal.
class SurfaceMotion {
 public:
  SurfaceMotion(const ZorSurface* iSurface, const SplineCells* iCells, const State& iStart) : _Surface(iSurface), _Cells(iCells) {
    const int type = iSurface->GetTypeCode();
    IsFlat = type == ZorType::Plane || type == ZorType::Cylinder;  // parameters are lengths there
    const ZorSurLimits limits = iSurface->GetMaxLimits();
    _Reach = ZorSurLimits(limits.GetParam(-10, -10), limits.GetParam(10, 10));
    if (_Cells) _Cell = _Cells->FindCell(iStart);
  }
  void Eval(const State& iState, ZorSurEvalLocal& oLocal) const {
    if (_Cells)
      _Cells->Eval(_Cell, iState.U, iState.V, oLocal);
    else
      _Surface->Eval({iState.U, iState.V}, ZorSurEvalCommand::First | ZorSurEvalCommand::Second, oLocal);
  }
  State Derivative(const State& iState) const {
    if (IsFlat) return {iState.P, iState.Q, 0, 0};
    // Far beyond its limits a spline runs wild. The error of the step then is no number, and a shorter one is tried.
    constexpr double nowhere = std::numeric_limits<double>::quiet_NaN();
    if (!_Reach.IsContaining({iState.U, iState.V})) return {nowhere, nowhere, nowhere, nowhere};
    ZorSurEvalLocal local;
    Eval(iState, local);
    const ZorMathVector bend =
        local.UU * (iState.P * iState.P) + local.UV * (2 * iState.P * iState.Q) + local.VV * (iState.Q * iState.Q);
    const double e = local.U * local.U, f = local.U * local.V, g = local.V * local.V, d = e * g - f * f;
    const double a = local.U * bend, b = local.V * bend;
    return {iState.P, iState.Q, (f * b - g * a) / d, (f * a - e * b) / d};
  }
  ZorMathVector GetDirection(const State& iState) const {
    ZorSurEvalLocal local;
    Eval(iState, local);
    return local.U * iState.P + local.V * iState.Q;
  }
  // Unit speed: what rounding has added is taken off.
  void Normalise(State& ioState) const {
    const double speed = GetDirection(ioState).Norm();
    ioState.P /= speed;
    ioState.Q /= speed;
  }
  // The side on which the state lies past its cell, and the line there.
  bool HasLeftCell(const State& iState, int& oSide, double& oLine) const {
    if (!_Cells) return false;
    const double values[] = {iState.U, iState.V};
    for (oSide = 0; oSide < 2; oSide++) {
      oLine = values[oSide] < _Cell.Low[oSide] ? _Cell.Low[oSide] : _Cell.High[oSide];
      if (values[oSide] < _Cell.Low[oSide] || values[oSide] > _Cell.High[oSide]) return true;
    }
    return false;
  }
  // Into the cell ahead, where the same direction has other parameters.
  void EnterNextCell(State& ioState) {
    const ZorMathVector direction = GetDirection(ioState);
    _Cell = _Cells->FindCell(ioState);
    ZorSurEvalLocal local;
    Eval(ioState, local);
    HeadAlong(local, direction, ioState);
  }
  // False when the direction stands on the surface.
  static bool HeadAlong(const ZorSurEvalLocal& iLocal, const ZorMathVector& iDirection, State& ioState) {
    const double e = iLocal.U * iLocal.U, f = iLocal.U * iLocal.V, g = iLocal.V * iLocal.V, d = e * g - f * f;
    if (d <= 1e-20 * e * g) return false;
    const double a = iLocal.U * iDirection, b = iLocal.V * iDirection;
    ioState.P = (g * a - f * b) / d;
    ioState.Q = (e * b - f * a) / d;
    const double length = (iLocal.U * ioState.P + iLocal.V * ioState.Q).Norm();
    if (length <= 1e-9 * iDirection.Norm()) return false;
    ioState.P /= length;
    ioState.Q /= length;
    return true;
  }
  bool IsFlat;

 private:
  const ZorSurface* _Surface;
  const SplineCells* _Cells;
  SplineCells::Cell _Cell;
  ZorSurLimits _Reach;
};

// Fehlberg's pair of order 7 and 8.
constexpr int Stages = 13;
constexpr double A[Stages][Stages - 1] = {
    {},
    {2.0 / 27},
    {1.0 / 36, 1.0 / 12},
    {1.0 / 24, 0, 1.0 / 8},
    {5.0 / 12, 0, -25.0 / 16, 25.0 / 16},
    {1.0 / 20, 0, 0, 1.0 / 4, 1.0 / 5},
    {-25.0 / 108, 0, 0, 125.0 / 108, -65.0 / 27, 125.0 / 54},
    {31.0 / 300, 0, 0, 0, 61.0 / 225, -2.0 / 9, 13.0 / 900},
    {2, 0, 0, -53.0 / 6, 704.0 / 45, -107.0 / 9, 67.0 / 90, 3},
    {-91.0 / 108, 0, 0, 23.0 / 108, -976.0 / 135, 311.0 / 54, -19.0 / 60, 17.0 / 6, -1.0 / 12},
    {2383.0 / 4100, 0, 0, -341.0 / 164, 4496.0 / 1025, -301.0 / 82, 2133.0 / 4100, 45.0 / 82, 45.0 / 164, 18.0 / 41},
    {3.0 / 205, 0, 0, 0, 0, -6.0 / 41, -3.0 / 205, -3.0 / 41, 3.0 / 41, 6.0 / 41, 0},
    {-1777.0 / 4100, 0, 0, -341.0 / 164, 4496.0 / 1025, -289.0 / 82, 2193.0 / 4100, 51.0 / 82, 33.0 / 164, 12.0 / 41, 0, 1}};
constexpr double B[Stages] = {0, 0, 0, 0, 0, 34.0 / 105, 9.0 / 35, 9.0 / 35, 9.0 / 280, 9.0 / 280, 0, 41.0 / 840, 41.0 / 840};

// One step; answers its error as a length of the parameters, weighted by what they are worth there.
State Step(const SurfaceMotion& iMotion, const State& iFrom, double iLength, double& oError) {
  std::array<State, Stages> k;
  for (int stage = 0; stage < Stages; stage++) {
    State at = iFrom;
    for (int before = 0; before < stage; before++)
      if (A[stage][before] != 0) at = at + k[static_cast<std::size_t>(before)] * (A[stage][before] * iLength);
    k[static_cast<std::size_t>(stage)] = iMotion.Derivative(at);
  }
  State to = iFrom;
  for (int stage = 0; stage < Stages; stage++) to = to + k[static_cast<std::size_t>(stage)] * (B[stage] * iLength);
  const State difference = (k[0] + k[10] + k[11] * -1 + k[12] * -1) * (41.0 / 840 * iLength);
  const double speed = std::hypot(iFrom.P, iFrom.Q);
  oError = std::hypot(difference.U, difference.V) / speed + std::hypot(difference.P, difference.Q) / speed * iLength;
  return to;
}

// The curve through two nodes that agrees with both up to the second derivative.
ZorSurParam Interpolate(const Node& iFrom, const Node& iTo, double iShare) {
  const double h = iTo.Length - iFrom.Length, t = iShare, t3 = t * t * t;
  const double a = 1 + t3 * (-10 + t * (15 - 6 * t)), b = t + t3 * (-6 + t * (8 - 3 * t)),
               c = t * t / 2 * (1 + t * (-3 + t * (3 - t)));
  const double d = 1 - a, e = t3 * (-4 + t * (7 - 3 * t)), f = t3 / 2 * (1 + t * (-2 + t));
  const auto mix = [&](double p, double v, double w, double q, double x, double y) {
    return a * p + b * h * v + c * h * h * w + d * q + e * h * x + f * h * h * y;
  };
  return {mix(iFrom.Param.U, iFrom.First.U, iFrom.Second.U, iTo.Param.U, iTo.First.U, iTo.Second.U),
          mix(iFrom.Param.V, iFrom.First.V, iFrom.Second.V, iTo.Param.V, iTo.First.V, iTo.Second.V)};
}

// One stretch of a border edge, run so that the face lies on its left seen with the surface's normal.
struct BorderChord {
  ZorSurParam From, To;
  ZorEdge* Edge;  // null: the line over a pole, where the border is a point in space
  const ZorPCurve* Curve;
  double FromValue, ToValue;
  ZorVertex* Pole;
};
struct Border {
  std::vector<BorderChord> Chords;
};

struct Exit {
  double Length = 0;  // from the start of the step
  const BorderChord* Chord = nullptr;
  double Value = 0;  // on the chord's curve
};
}  // namespace

class ZorGeodesicWalker::Implementation {
 public:
  explicit Implementation(const ZorBody* iBody) : _Table(iBody->GetTable()) {}

  struct Heading {
    ZorFace* Face;
    State Start;
  };
  const Border& GetBorder(const ZorFace* iFace) const;
  const SplineCells* GetCells(const ZorSurface* iSurface) const {
    const auto [found, isNew] = _Cells.try_emplace(iSurface);
    if (isNew) found->second = SplineCells::Create(iSurface);
    return found->second.get();
  }
  bool FindExit(const Border& iBorder, const SurfaceMotion& iMotion, const State& iFrom, const Node& iStart, const Node& iEnd,
                Exit& oExit) const;
  // The face beyond the border, entered at the same angle to it; none at a free border.
  bool Cross(const ZorFace* iFrom, const Exit& iExit, const ZorMathVector& iDirection, Heading& oNext) const;
  bool CrossPole(const ZorVertex* iPole, const ZorMathVector& iDirection, double iReach, Heading& oNext) const;
  static bool HeadFor(const ZorFace* iFace, const ZorSurParam& iParam, const ZorMathVector& iDirection, State& oState);

 private:
  const ZorBodyTable& _Table;
  mutable std::unordered_map<const ZorFace*, Border> _Borders;
  mutable std::unordered_map<const ZorSurface*, std::unique_ptr<SplineCells>> _Cells;
};

const Border& ZorGeodesicWalker::Implementation::GetBorder(const ZorFace* iFace) const {
  const auto [found, isNew] = _Borders.try_emplace(iFace);
  Border& border = found->second;
  if (!isNew) return border;
  short onSurface = 1;
  iFace->GetSurface(&onSurface);
  for (const ZorDomain* loop : iFace->GetOwnDomains()) {
    const std::size_t firstOfLoop = border.Chords.size();
    for (const ZorDomain::Entry& entry : loop->GetEntries()) {
      auto* edge = static_cast<ZorEdge*>(entry.Cell.Get());
      const ZorPCurve* curve = edge->GetPCurve(iFace, entry.Orientation);
      if (!curve) continue;
      short onCurve = 1;
      edge->GetEdgeCurve(&onCurve);
      double from = edge->GetEdgeCurve()->Convert(edge->GetStartParam(), curve).GetValue();
      double to = edge->GetEdgeCurve()->Convert(edge->GetEndParam(), curve).GetValue();
      if (entry.Orientation * onSurface == -1) std::swap(from, to);
      const int count = curve->IsPLine() ? 1 : PointsOfEdge;
      ZorSurParam last = curve->EvalSurParam(curve->CreateParam(from));
      for (int point = 1; point <= count; point++) {
        const double value = from + (to - from) * point / count, before = from + (to - from) * (point - 1) / count;
        const ZorSurParam next = curve->EvalSurParam(curve->CreateParam(value));
        border.Chords.push_back({last, next, edge, curve, before, value, nullptr});
        last = next;
      }
    }
    // Where one edge doesn't begin at the parameters at which the one before it ends, a pole lies between them.
    const std::size_t endOfLoop = border.Chords.size();
    for (std::size_t chord = firstOfLoop; chord < endOfLoop; chord++) {
      const BorderChord here = border.Chords[chord];
      const BorderChord next = border.Chords[chord + 1 < endOfLoop ? chord + 1 : firstOfLoop];
      const ZorSurParam gap = Minus(next.From, here.To);
      if (std::hypot(gap.U, gap.V) < 1e-6 * (1 + std::hypot(here.To.U, here.To.V))) continue;
      const bool atEnd = std::abs(here.ToValue - here.Edge->GetEndParam().GetValue()) <
                         std::abs(here.ToValue - here.Edge->GetStartParam().GetValue());
      border.Chords.push_back(
          {here.To, next.From, nullptr, nullptr, 0, 0, atEnd ? here.Edge->GetEndVertex() : here.Edge->GetStartVertex()});
    }
  }
  return border;
}

// Where two stretches cross, as shares of each; false when they don't, with some slack at the ends.
static bool CrossChords(const ZorSurParam& iA, const ZorSurParam& iB, const ZorSurParam& iC, const ZorSurParam& iD,
                        double& oFirst, double& oSecond) {
  const ZorSurParam first = Minus(iB, iA), second = Minus(iD, iC), between = Minus(iC, iA);
  const double turn = Cross(first, second);
  if (turn == 0) return false;
  oFirst = Cross(between, second) / turn;
  oSecond = Cross(between, first) / turn;
  constexpr double slack = 0.05;
  return oFirst >= -slack && oFirst <= 1 + slack && oSecond >= -slack && oSecond <= 1 + slack;
}

bool ZorGeodesicWalker::Implementation::FindExit(const Border& iBorder, const SurfaceMotion& iMotion, const State& iFrom,
                                                 const Node& iStart, const Node& iEnd, Exit& oExit) const {
  const double whole = iEnd.Length - iStart.Length;
  const int chords = iMotion.IsFlat ? 1 : ChordsOfStep;
  bool isFound = false;
  ZorSurParam last = iStart.Param;
  for (int chord = 1; chord <= chords; chord++) {
    const ZorSurParam next = chord == chords ? iEnd.Param : Interpolate(iStart, iEnd, static_cast<double>(chord) / chords);
    const double lowU = std::min(last.U, next.U), highU = std::max(last.U, next.U), lowV = std::min(last.V, next.V),
                 highV = std::max(last.V, next.V);
    for (const BorderChord& border : iBorder.Chords) {
      const double slackU = 0.1 * std::abs(border.To.U - border.From.U) + 0.1 * (highU - lowU) + 1e-9;
      const double slackV = 0.1 * std::abs(border.To.V - border.From.V) + 0.1 * (highV - lowV) + 1e-9;
      if (std::max(border.From.U, border.To.U) < lowU - slackU || std::min(border.From.U, border.To.U) > highU + slackU ||
          std::max(border.From.V, border.To.V) < lowV - slackV || std::min(border.From.V, border.To.V) > highV + slackV)
        continue;
      double onPath, onBorder;
      if (!CrossChords(last, next, border.From, border.To, onPath, onBorder)) continue;

      // From the chords to the true curves: the path is walked anew up to the guess.
      double length = (chord - 1 + onPath) / chords * whole,
             value = border.FromValue + onBorder * (border.ToValue - border.FromValue);
      ZorSurParam along = Minus(border.To, border.From);
      bool converges = false;
      for (int iteration = 0; iteration < 12; iteration++) {
        double error;
        const State at = Step(iMotion, iFrom, length, error);
        ZorSurParam onCurve;
        if (border.Curve) {
          onCurve = border.Curve->EvalSurParam(border.Curve->CreateParam(value));
          along = border.Curve->EvalSurParam(border.Curve->CreateParam(value), 1);
        } else {
          onCurve = {border.From.U + value * along.U, border.From.V + value * along.V};
        }
        const ZorSurParam speed{at.P, at.Q}, gap = Minus(onCurve, {at.U, at.V});
        const double turn = ::Cross(speed, along);
        if (turn == 0) break;
        const double lengthStep = ::Cross(gap, along) / turn, valueStep = ::Cross(gap, speed) / turn;
        length += lengthStep;
        value += valueStep;
        if (!(std::abs(length) <= 2 * whole)) break;
        // A path that meets the border at a narrow angle feels the rounding of both.
        converges = std::abs(lengthStep) < 1e-10 * (1 + whole);
        if (std::abs(lengthStep) < 1e-13 * (1 + whole)) break;
      }
      const double lowValue = std::min(border.FromValue, border.ToValue), highValue = std::max(border.FromValue, border.ToValue);
      const double valueSlack = border.Curve ? 1e-9 * (1 + highValue - lowValue) : 1;
      if (!converges || value < lowValue - valueSlack || value > highValue + valueSlack) continue;
      double error;
      const State at = Step(iMotion, iFrom, length, error);
      // Only the way out counts: the face lies on the left of its border.
      const ZorSurParam run = border.Curve && border.ToValue < border.FromValue ? ZorSurParam{-along.U, -along.V} : along;
      const double out = ::Cross(run, {at.P, at.Q});
      if (out >= -1e-12 * std::hypot(run.U, run.V) * std::hypot(at.P, at.Q)) continue;
      if (length < -1e-9 * (1 + whole) || length > whole * (1 + 1e-12)) continue;
      if (!isFound || length < oExit.Length) oExit = {std::max(length, 0.0), &border, value};
      isFound = true;
    }
    if (isFound) return true;
    last = next;
  }
  return false;
}

bool ZorGeodesicWalker::Implementation::HeadFor(const ZorFace* iFace, const ZorSurParam& iParam, const ZorMathVector& iDirection,
                                                State& oState) {
  ZorSurEvalLocal local;
  iFace->GetSurface()->Eval(iParam, ZorSurEvalCommand::First, local);
  oState = {iParam.U, iParam.V, 0, 0};
  return SurfaceMotion::HeadAlong(local, iDirection, oState);
}

// Neighbours leave gaps within the tolerance of their edge. Each face's own border gives the tangent there: then the way back
// takes the same turn.
static ZorMathVector GetBorderTangent(const ZorPCurve& iCurve, double iValue, short iSense) {
  const ZorCrvEvalLocal local = iCurve.Eval(iCurve.CreateParam(iValue), ZorCrvEvalCommand::EvalFirstDerivative);
  return ZorMathVector(ZorMathDirection(local.First * static_cast<double>(iSense)));
}

bool ZorGeodesicWalker::Implementation::Cross(const ZorFace* iFrom, const Exit& iExit, const ZorMathVector& iDirection,
                                              Heading& oNext) const {
  const ZorEdge* const edge = iExit.Chord->Edge;
  short onCurve = 1;
  const ZorCrvParam param = edge->GetEdgeCurve(&onCurve)->Convert(iExit.Chord->Curve->CreateParam(iExit.Value), nullptr);
  const double along = iDirection * GetBorderTangent(*iExit.Chord->Curve, iExit.Value, onCurve);
  const double across = std::sqrt(std::max(0.0, 1 - along * along));
  bool hasLeftFrom = false;  // a face may border on itself: its other side is taken
  for (const ZorBodyTable::FaceUse& use : _Table.FacesOf(_Table.IndexOf(edge))) {
    ZorFace* face = _Table.Faces()[static_cast<std::size_t>(use.Face)];
    if (face == iFrom && !hasLeftFrom) {
      hasLeftFrom = true;
      continue;
    }
    const ZorPCurve* curve = edge->GetPCurve(face, use.Side);
    if (!curve) continue;
    const ZorSurParam start = curve->EvalSurParam(edge->GetEdgeCurve()->Convert(param, curve));
    ZorMathDirection normal;
    if (!face->GetNormal(start, normal)) continue;
    const ZorMathVector tangent = GetBorderTangent(*curve, edge->GetEdgeCurve()->Convert(param, curve).GetValue(), onCurve);
    const ZorMathVector inwards = (normal ^ tangent) * static_cast<double>(use.Side);
    oNext.Face = face;
    return HeadFor(face, start, tangent * along + inwards * across, oNext.Start);
  }
  return false;
}

// The directions round a pole are those of the space around it: a short straight step finds the face that lies ahead.
bool ZorGeodesicWalker::Implementation::CrossPole(const ZorVertex* iPole, const ZorMathVector& iDirection, double iReach,
                                                  Heading& oNext) const {
  const ZorMathPoint ahead = iPole->GetMathPoint() + iDirection * iReach;
  for (const std::int32_t edge : _Table.EdgesOf(_Table.IndexOf(iPole)))
    for (const ZorBodyTable::FaceUse& use : _Table.FacesOf(edge)) {
      ZorFace* face = _Table.Faces()[static_cast<std::size_t>(use.Face)];
      ZorSurParam param;
      if (!face->GetSurface()->GetParam(ahead, param) || !face->GetLimits()->IsContaining(param, 0)) continue;
      oNext.Face = face;
      if (HeadFor(face, param, iDirection, oNext.Start)) return true;
    }
  return false;
}

ZorGeodesicWalker::ZorGeodesicWalker(const ZorBody* iBody) : _Implementation(std::make_unique<Implementation>(iBody)) {}
ZorGeodesicWalker::~ZorGeodesicWalker() = default;

static Node NodeOf(const SurfaceMotion& iMotion, const State& iState, double iLength) {
  const State change = iMotion.Derivative(iState);
  return {iLength, {iState.U, iState.V}, {iState.P, iState.Q}, {change.P, change.Q}};
}

// How far it is to the line over which the step leaves its cell; beyond the step when it stays inside.
// The end becomes the place there.
static double FindLine(const SurfaceMotion& iMotion, const State& iFrom, double iStep, State& ioTo) {
  int side = 0;
  double line = 0, found = ZorMathInfinite;
  State to = ioTo;
  // A second line may lie before the one that is seen from the end.
  while (iMotion.HasLeftCell(to, side, line)) {
    double low = 0, high = std::min(found, iStep), error;
    double length = high;
    const double sign = side == 0 ? std::copysign(1, to.U - line) : std::copysign(1, to.V - line);
    for (int iteration = 0; iteration < 60; iteration++) {
      to = Step(iMotion, iFrom, length, error);
      const double past = sign * ((side == 0 ? to.U : to.V) - line), speed = sign * (side == 0 ? to.P : to.Q);
      (past > 0 ? high : low) = length;
      const double next = speed > 0 ? length - past / speed : (low + high) / 2;
      const double last = std::exchange(length, next > low && next < high ? next : (low + high) / 2);
      if (std::abs(length - last) <= 1e-14 * (1 + iStep)) break;
    }
    found = length;
    // On the line itself for the next question.
    (side == 0 ? to.U : to.V) = line;
    ioTo = to;
  }
  return found;
}

ZorGeodesicPath ZorGeodesicWalker::Walk(ZorFace* iFace, const ZorSurParam& iStart, const ZorMathVector& iDirection,
                                        double iLength, double iError) const {
  ZorGeodesicPath path;
  Implementation::Heading heading{iFace, {}};
  if (!Implementation::HeadFor(iFace, iStart, iDirection, heading.Start)) return path;
  const double resolution = iFace->GetFactory()->GetResolution();
  double left = iLength, stepLength = iLength;
  int idle = 0, idleLines = 0;
  while (left > 0 && idle < MostIdleCrossings) {
    SurfaceMotion motion(heading.Face->GetSurface(), _Implementation->GetCells(heading.Face->GetSurface()), heading.Start);
    const Border& border = _Implementation->GetBorder(heading.Face);
    ZorGeodesicPiece piece;
    piece.Face = heading.Face;
    State at = heading.Start;
    piece.Nodes.push_back(NodeOf(motion, at, 0));
    Exit exit;
    bool isLeaving = false;
    while (left > 0 && !isLeaving) {
      double step = motion.IsFlat ? left : std::min(stepLength, left), error = 0;
      State next = at;
      for (;;) {
        next = Step(motion, at, step, error);
        if (motion.IsFlat || error <= iError * step || step < resolution * 1e-3) break;
        const double shrink = std::isfinite(error) ? 0.9 * std::pow(iError * step / error, 1.0 / 8) : 0.1;
        step *= std::clamp(shrink, 0.1, 0.9);
      }
      const double done = piece.Nodes.back().Length;
      if (!motion.IsFlat) motion.Normalise(next);
      Node node = NodeOf(motion, next, done + step);
      State atLine = next;
      const double toLine = FindLine(motion, at, step, atLine);
      isLeaving = _Implementation->FindExit(border, motion, at, piece.Nodes.back(), node, exit) && exit.Length <= toLine;
      const bool isAtLine = !isLeaving && toLine <= step;
      if (isAtLine) {
        next = atLine;
        step = toLine;
        // A path that runs along the line may touch it again and again.
        idleLines = step > 1e-9 * (1 + iLength) ? 0 : idleLines + 1;
        if (idleLines > MostIdleCrossings) return path;
        piece.Nodes.push_back(NodeOf(motion, next, done + step));
        motion.EnterNextCell(next);
        node = NodeOf(motion, next, done + step);
      } else if (isLeaving) {
        next = Step(motion, at, exit.Length, error);
        step = exit.Length;
        node = NodeOf(motion, next, done + step);
      } else if (!motion.IsFlat) {
        stepLength = step * std::clamp(0.9 * std::pow(iError * step / std::max(error, 1e-300), 1.0 / 8), 0.3, 3.0);
      }
      if (step > 0 || isAtLine) piece.Nodes.push_back(node);
      at = next;
      left -= step;
    }

    ZorSurEvalLocal local;
    motion.Eval(at, local);
    path.End = local.Point;
    path.EndFace = heading.Face;
    path.EndParam = {at.U, at.V};
    const ZorMathVector direction = motion.GetDirection(at);
    if (direction.SquareNorm() > 0.5) path.EndDirection = direction;  // at a pole the parameters have lost it
    const bool isIdle = piece.Nodes.size() < 2 || piece.GetLength() <= 1e-9 * (1 + iLength);
    idle = isIdle ? idle + 1 : 0;
    if (!isIdle) {
      if (isLeaving) piece.ExitEdge = exit.Chord->Edge;
      path.Length += piece.GetLength();
      path.Pieces.push_back(std::move(piece));
    }
    if (!isLeaving) break;
    if (exit.Chord->Edge) {
      if (!_Implementation->Cross(heading.Face, exit, path.EndDirection, heading)) {
        path.IsAtBorder = true;
        break;
      }
    } else {
      const double reach = std::min(resolution, left);
      path.End = exit.Chord->Pole->GetMathPoint();
      if (!_Implementation->CrossPole(exit.Chord->Pole, path.EndDirection, reach, heading)) break;
      path.Length += reach;
      left -= reach;
    }
  }
  return path;
}

// Samples of a stretch between two nodes in the search for the nearest place.
static constexpr int SamplesOfStretch = 4;

std::vector<ZorGeodesicApproach> ZorGeodesicWalker::FindApproaches(const ZorGeodesicPath& iPath, const ZorMathPoint& iPoint) {
  struct Sample {
    const ZorGeodesicPiece* Piece;
    std::size_t Node;
    double Share, Length, Square;
  };
  const auto paramAt = [](const Sample& sample) {
    return Interpolate(sample.Piece->Nodes[sample.Node], sample.Piece->Nodes[sample.Node + 1], sample.Share);
  };
  std::vector<Sample> samples;
  double before = 0;
  for (const ZorGeodesicPiece& piece : iPath.Pieces) {
    for (std::size_t node = 0; node + 1 < piece.Nodes.size(); node++) {
      const double start = piece.Nodes[node].Length, length = piece.Nodes[node + 1].Length - start;
      // A straight stretch may wind round a cylinder several times.
      const double bend = std::max(piece.Face->GetSurface()->GetScaleU(), 1e-300);
      const bool isRound = piece.Face->GetSurface()->GetTypeCode() == ZorType::Cylinder;
      const int count = isRound ? std::clamp(static_cast<int>(8 * length / bend), SamplesOfStretch, 4096) : SamplesOfStretch;
      for (int sample = node == 0 ? 0 : 1; sample <= count; sample++) {
        Sample added{&piece, node, static_cast<double>(sample) / count, before + start + length * sample / count, 0};
        added.Square = (piece.Face->GetSurface()->EvalPoint(paramAt(added)) - iPoint).SquareNorm();
        samples.push_back(added);
      }
    }
    before += piece.GetLength();
  }

  std::vector<ZorGeodesicApproach> approaches;
  std::size_t lastPlace = samples.size();  // whose approach came last
  for (std::size_t place = 1; place < samples.size(); place++) {
    const bool isLast = place + 1 == samples.size();
    if (isLast && !iPath.IsAtBorder && (iPoint - iPath.End) * iPath.EndDirection >= 0) break;  // still on its way there
    if (samples[place].Square > samples[place - 1].Square || (!isLast && samples[place].Square > samples[place + 1].Square))
      continue;
    // Newton on the foot, stretch by stretch: a step over a node goes on in the next one.
    Sample at = samples[place];
    ZorSurEvalLocal local;
    ZorMathVector speed, toPoint;
    for (int iteration = 0; iteration < 20; iteration++) {
      const Node &from = at.Piece->Nodes[at.Node], &to = at.Piece->Nodes[at.Node + 1];
      const double h = to.Length - from.Length, tiny = 1e-6;
      const ZorSurParam param = paramAt(at);
      const double ahead = at.Share + (at.Share < 0.5 ? tiny : -tiny);
      const ZorSurParam next = Interpolate(from, to, ahead);
      at.Piece->Face->GetSurface()->Eval(param, ZorSurEvalCommand::Point | ZorSurEvalCommand::First, local);
      speed = ZorMathDirection((local.U * (next.U - param.U) + local.V * (next.V - param.V)) * (ahead - at.Share));
      toPoint = iPoint - local.Point;
      const double step = toPoint * speed;
      double share = at.Share + step / h;
      bool isMoved = true;
      if (share < 0 && at.Node > 0) {
        at.Node--;
        share = 1;
      } else if (share > 1 && at.Node + 2 < at.Piece->Nodes.size()) {
        at.Node++;
        share = 0;
      } else if (share < 0 && at.Piece != &iPath.Pieces.front()) {
        at.Piece--;
        at.Node = at.Piece->Nodes.size() - 2;
        share = 1;
      } else if (share > 1 && at.Piece != &iPath.Pieces.back()) {
        at.Piece++;
        at.Node = 0;
        share = 0;
      } else {
        isMoved = false;
      }
      share = std::clamp(share, 0.0, 1.0);
      const bool isDone = !isMoved && std::abs(share - at.Share) * h < 1e-12 * (1 + iPath.Length);
      at.Length += (share - at.Share) * h;
      at.Share = share;
      if (isDone) break;
    }
    double start = 0;
    for (const ZorGeodesicPiece& piece : iPath.Pieces) {
      if (&piece == at.Piece) break;
      start += piece.GetLength();
    }
    const Node &from = at.Piece->Nodes[at.Node], &to = at.Piece->Nodes[at.Node + 1];
    ZorMathDirection normal;
    at.Piece->Face->GetNormal(paramAt(at), normal);
    const ZorGeodesicApproach approach{start + from.Length + at.Share * (to.Length - from.Length), toPoint.Norm(),
                                       toPoint * (normal ^ speed)};
    // At a crease the path comes nearer on one side of it: the end of a piece and the start of the next one were both tried.
    const bool isTwin = lastPlace + 1 == place && samples[lastPlace].Square == samples[place].Square;
    lastPlace = place;
    if (!isTwin)
      approaches.push_back(approach);
    else if (approach.Distance < approaches.back().Distance)
      approaches.back() = approach;
  }
  return approaches;
}
