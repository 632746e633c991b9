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

// Lengths (mm) and parameters that far apart are one place: a millionth of the resolution of common models, and far above what
// rounding leaves of them. Shares of a length count as nothing below it, too.
static constexpr double SamePlace = 1e-9;
// What rounding may leave of a step, or of the sine of an angle.
static constexpr double Rounding = 1e-12;

// Chords in which a step is tested against the border, and points in which a border edge is seen at first. They stand for both
// within this share of their extent: an arc of 45 degrees lies a tenth of its chord off it.
static constexpr int ChordsOfStep = 6, PointsOfEdge = 24;
static constexpr double ChordSlack = 0.1;
// Newton's steps from there to the border itself: each doubles the digits, and a narrow angle costs a few.
static constexpr int MostStepsToBorder = 12;

// Borders crossed, or steps taken, without getting any further, as when a path runs through a vertex of very many faces.
static constexpr int MostIdleSteps = 64;
// Lines over which a surface's derivatives jump, between the ends of one step.
static constexpr int MostLinesOfStep = 8;
// How often a path may come to each face, on average: round a closed skin it has no end of its own.
static constexpr std::size_t MostVisits = 1000;

// The integrator's error grows with the eighth power of its step. A little less is dared than it allows, and one step never
// differs from the last by more than the factor, since the error was measured there. Below the shortest share of the resolution
// none is divided further.
static constexpr double ErrorOrder = 8, Caution = 0.9, MostChange = 3, ShortestStep = 1e-3;
// What a step of a section may be off, as a share of its length. It only has to stay in its plane.
static constexpr double SectionError = 1e-10;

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

// The equation of a geodesic: it bends only towards the normal. That of a section: it bends only within the plane.
class SurfaceMotion {
 public:
  SurfaceMotion(const ZorSurface* iSurface, const SplineCells* iCells, const ZorMathPlane* iPlane, const State& iStart)
      : _Surface(iSurface), _Cells(iCells), _Plane(iPlane) {
    const int type = iSurface->GetTypeCode();
    IsFlat = type == ZorType::Plane || (type == ZorType::Cylinder && !iPlane);  // parameters are lengths there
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
    if (_Plane) {
      // At unit speed, without a part out of the plane.
      const ZorMathVector along = local.U * iState.P + local.V * iState.Q;
      const ZorMathVector& normal = _Plane->GetNormal();
      const double a = local.U * along, b = local.V * along, c = local.U * normal, d = local.V * normal;
      const double e = -(bend * along), f = -(bend * normal), turn = a * d - b * c;
      return {iState.P, iState.Q, (e * d - b * f) / turn, (a * f - e * c) / turn};
    }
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
  const ZorMathPlane* _Plane;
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

// What a walk has left, and the pace that it has found: both go on from face to face.
struct Pace {
  double Whole, Left, Step;
  double Error;                         // allowed, as a share of a step
  double ShortestStep;                  // that is divided further
  const ZorMathPlane* Plane = nullptr;  // of a section
  double StartSlack = SamePlace;        // how far behind a step a border may lie
  int IdleLines = 0;                    // met without getting any further
  bool IsIdle(double iLength) const { return iLength <= SamePlace * (1 + Whole); }
};
// The way over one face.
struct Crossing {
  SurfaceMotion Motion;  // in the cell of the end
  ZorGeodesicPiece Piece;
  State End;
  Exit Way = {};           // when it leaves
  bool IsLeaving = false;  // else the walk ends on the face
  bool IsStuck = false;    // on a line of the surface, or nowhere
};
}  // namespace

class ZorGeodesicWalker::Implementation {
 public:
  explicit Implementation(const ZorBody* iBody) : _Table(iBody->GetTable()) {}

  struct Heading {
    ZorFace* Face;
    State Start;
  };
  std::size_t CountFaces() const { return _Table.Faces().size(); }
  const Border& GetBorder(const ZorFace* iFace) const;
  const SplineCells* GetCells(const ZorSurface* iSurface) const {
    const auto [found, isNew] = _Cells.try_emplace(iSurface);
    if (isNew) found->second = SplineCells::Create(iSurface);
    return found->second.get();
  }
  bool FindExit(const Border& iBorder, const SurfaceMotion& iMotion, const State& iFrom, const Node& iStart, const Node& iEnd,
                double iStartSlack, Exit& oExit) const;
  Crossing CrossFace(ZorFace* iFace, const State& iStart, Pace& ioPace) const;
  // The face beyond the border, entered at the same angle to it, or in the plane; none at a free border.
  bool Cross(const ZorFace* iFrom, const Exit& iExit, const ZorMathVector& iDirection, const ZorMathPlane* iPlane,
             Heading& oNext) const;
  bool CrossPole(const ZorVertex* iPole, const ZorMathVector& iDirection, double iReach, const ZorMathPlane* iPlane,
                 Heading& oNext) const;
  static bool HeadFor(const ZorFace* iFace, const ZorSurParam& iParam, const ZorMathVector& iDirection, State& oState);
  static bool HeadInPlane(const ZorFace* iFace, const ZorSurParam& iParam, const ZorMathPlane& iPlane,
                          const ZorMathVector& iDirection, State& oState);
  ZorGeodesicPath Walk(Heading iStart, double iLength, double iError, const ZorMathPlane* iPlane, bool iPassesBorders) const;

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
      if (edge->GetSide(iFace) == 2 && curve == edge->GetPCurve(iFace, -entry.Orientation)) continue;  // a line inside the face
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

// Where a path and a border cross, as shares of their chords; false when they don't, with some slack at the ends. A short path
// may run between the border and its chord.
static bool CrossChords(const ZorSurParam& iA, const ZorSurParam& iB, const ZorSurParam& iC, const ZorSurParam& iD,
                        double& oFirst, double& oSecond) {
  const ZorSurParam first = Minus(iB, iA), second = Minus(iD, iC), between = Minus(iC, iA);
  const double turn = Cross(first, second);
  if (turn == 0) return false;
  oFirst = Cross(between, second) / turn;
  oSecond = Cross(between, first) / turn;
  constexpr double slack = 0.05;
  const double beside = slack + ChordSlack * std::hypot(second.U, second.V) / std::hypot(first.U, first.V);
  return oFirst >= -beside && oFirst <= 1 + beside && oSecond >= -slack && oSecond <= 1 + slack;
}

static bool MayMeet(const ZorSurParam& iFrom, const ZorSurParam& iTo, const BorderChord& iBorder) {
  const auto isApart = [](double from, double to, double borderFrom, double borderTo) {
    const double low = std::min(from, to), high = std::max(from, to);
    const double slack = ChordSlack * std::abs(borderTo - borderFrom) + ChordSlack * (high - low) + SamePlace;
    return std::max(borderFrom, borderTo) < low - slack || std::min(borderFrom, borderTo) > high + slack;
  };
  return !isApart(iFrom.U, iTo.U, iBorder.From.U, iBorder.To.U) && !isApart(iFrom.V, iTo.V, iBorder.From.V, iBorder.To.V);
}

namespace {
struct Meeting {
  double Length, Value;  // along the step, and on the border's curve
  ZorSurParam Along;     // the border's direction there
};
}  // namespace

// From a guess on the chords to the true curves: the path is walked anew up to the guess. False when it doesn't converge, or lies
// off the border's stretch.
static bool RefineMeeting(const SurfaceMotion& iMotion, const State& iFrom, double iStep, const BorderChord& iBorder,
                          Meeting& ioMeeting) {
  auto& [length, value, along] = ioMeeting;
  along = Minus(iBorder.To, iBorder.From);
  bool converges = false;
  for (int iteration = 0; iteration < MostStepsToBorder; iteration++) {
    double error;
    const State at = Step(iMotion, iFrom, length, error);
    ZorSurParam onCurve;
    if (iBorder.Curve) {
      onCurve = iBorder.Curve->EvalSurParam(iBorder.Curve->CreateParam(value));
      along = iBorder.Curve->EvalSurParam(iBorder.Curve->CreateParam(value), 1);
    } else {
      onCurve = {iBorder.From.U + value * along.U, iBorder.From.V + value * along.V};
    }
    const ZorSurParam speed{at.P, at.Q}, gap = Minus(onCurve, {at.U, at.V});
    const double turn = Cross(speed, along);
    if (turn == 0) break;
    const double lengthStep = Cross(gap, along) / turn, valueStep = Cross(gap, speed) / turn;
    length += lengthStep;
    value += valueStep;
    if (!(std::abs(length) <= 2 * iStep)) break;
    // A path that meets the border at a narrow angle feels the rounding of both.
    converges = std::abs(lengthStep) < SamePlace * (1 + iStep);
    if (std::abs(lengthStep) < Rounding * (1 + iStep)) break;
  }
  const double low = std::min(iBorder.FromValue, iBorder.ToValue), high = std::max(iBorder.FromValue, iBorder.ToValue);
  const double slack = iBorder.Curve ? SamePlace * (1 + high - low) : 1;
  return converges && value >= low - slack && value <= high + slack;
}

// The face lies on the left of its border: a path that comes in over it, as one does that has just entered, is none that leaves.
static bool IsWayOut(const SurfaceMotion& iMotion, const State& iFrom, const BorderChord& iBorder, const Meeting& iMeeting) {
  double error;
  const State at = Step(iMotion, iFrom, iMeeting.Length, error);
  const ZorSurParam& along = iMeeting.Along;
  const ZorSurParam run = iBorder.Curve && iBorder.ToValue < iBorder.FromValue ? ZorSurParam{-along.U, -along.V} : along;
  return Cross(run, {at.P, at.Q}) < -Rounding * std::hypot(run.U, run.V) * std::hypot(at.P, at.Q);
}

// The first place at which a step leaves the face, exact on both curves. Chords of the step are tried in their order, so that the
// search can end with the first that holds an exit; within one the shortest way counts. Refining costs steps of the integrator,
// so boxes and then chords sort out what can't meet. Only a refined meeting tells whether it is a way out: its direction decides,
// not its place, because a path starts on the very border that it came in by.
bool ZorGeodesicWalker::Implementation::FindExit(const Border& iBorder, const SurfaceMotion& iMotion, const State& iFrom,
                                                 const Node& iStart, const Node& iEnd, double iStartSlack, Exit& oExit) const {
  const double whole = iEnd.Length - iStart.Length;
  const int chords = iMotion.IsFlat ? 1 : ChordsOfStep;
  bool isFound = false;
  ZorSurParam last = iStart.Param;
  for (int chord = 1; chord <= chords && !isFound; chord++) {
    const ZorSurParam next = chord == chords ? iEnd.Param : Interpolate(iStart, iEnd, static_cast<double>(chord) / chords);
    for (const BorderChord& border : iBorder.Chords) {
      double onPath, onBorder;
      if (!MayMeet(last, next, border) || !CrossChords(last, next, border.From, border.To, onPath, onBorder)) continue;
      Meeting meeting{
          (chord - 1 + onPath) / chords * whole, border.FromValue + onBorder * (border.ToValue - border.FromValue), {}};
      if (!RefineMeeting(iMotion, iFrom, whole, border, meeting) || !IsWayOut(iMotion, iFrom, border, meeting)) continue;
      if (meeting.Length < -iStartSlack * (1 + whole) || meeting.Length > whole * (1 + Rounding)) continue;
      if (!isFound || meeting.Length < oExit.Length) oExit = {std::max(meeting.Length, 0.0), &border, meeting.Value};
      isFound = true;
    }
    last = next;
  }
  return isFound;
}

bool ZorGeodesicWalker::Implementation::HeadFor(const ZorFace* iFace, const ZorSurParam& iParam, const ZorMathVector& iDirection,
                                                State& oState) {
  ZorSurEvalLocal local;
  iFace->GetSurface()->Eval(iParam, ZorSurEvalCommand::First, local);
  oState = {iParam.U, iParam.V, 0, 0};
  return SurfaceMotion::HeadAlong(local, iDirection, oState);
}

// Of the two ways that the plane leaves, the one that goes with the direction.
// Neighbours don't quite meet at their border: the gap would add up from face to face, so the start is put back in the plane.
bool ZorGeodesicWalker::Implementation::HeadInPlane(const ZorFace* iFace, const ZorSurParam& iParam, const ZorMathPlane& iPlane,
                                                    const ZorMathVector& iDirection, State& oState) {
  ZorSurEvalLocal local;
  const int command = ZorSurEvalCommand::Point | ZorSurEvalCommand::First | ZorSurEvalCommand::Normal;
  if (!iFace->GetSurface()->Eval(iParam, command, local)) return false;
  const ZorMathVector normal = iPlane.GetNormal(), along = local.Normal ^ normal,
                      up = normal - local.Normal * (local.Normal * normal);
  if (along.Norm() < Rounding) return false;  // the plane touches the face
  State step{};
  if (!SurfaceMotion::HeadAlong(local, up, step)) return false;
  const double gap = (iPlane.GetOrigin() - local.Point) * normal / up.Norm();
  return HeadFor(iFace, {iParam.U + step.P * gap, iParam.V + step.Q * gap}, along * iDirection < 0 ? -along : along, oState);
}

// Neighbours leave gaps within the tolerance of their edge. Each face's own border gives the tangent there: then the way back
// takes the same turn.
static ZorMathVector GetBorderTangent(const ZorPCurve& iCurve, double iValue, short iSense) {
  const ZorCrvEvalLocal local = iCurve.Eval(iCurve.CreateParam(iValue), ZorCrvEvalCommand::EvalFirstDerivative);
  return ZorMathVector(ZorMathDirection(local.First * static_cast<double>(iSense)));
}

bool ZorGeodesicWalker::Implementation::Cross(const ZorFace* iFrom, const Exit& iExit, const ZorMathVector& iDirection,
                                              const ZorMathPlane* iPlane, Heading& oNext) const {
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
    if (iPlane) return HeadInPlane(face, start, *iPlane, inwards, oNext.Start);
    return HeadFor(face, start, tangent * along + inwards * across, oNext.Start);
  }
  return false;
}

// The directions round a pole are those of the space around it: a short straight step finds the face that lies ahead.
bool ZorGeodesicWalker::Implementation::CrossPole(const ZorVertex* iPole, const ZorMathVector& iDirection, double iReach,
                                                  const ZorMathPlane* iPlane, Heading& oNext) const {
  const ZorMathPoint ahead = iPole->GetMathPoint() + iDirection * iReach;
  for (const std::int32_t edge : _Table.EdgesOf(_Table.IndexOf(iPole)))
    for (const ZorBodyTable::FaceUse& use : _Table.FacesOf(edge)) {
      ZorFace* face = _Table.Faces()[static_cast<std::size_t>(use.Face)];
      ZorSurParam param;
      if (!face->GetSurface()->GetParam(ahead, param) || !face->GetLimits()->IsContaining(param, 0)) continue;
      oNext.Face = face;
      if (iPlane ? HeadInPlane(face, param, *iPlane, iDirection, oNext.Start) : HeadFor(face, param, iDirection, oNext.Start))
        return true;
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
  // A second line may lie before the one that is seen from the end. At a corner of the cell each of two lines may seem to lie
  // before the other.
  for (int lines = 0; lines < MostLinesOfStep && iMotion.HasLeftCell(to, side, line); lines++) {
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

static ZorGeodesicPath EndlessPath() {
  ZorGeodesicPath path;
  path.IsEndless = true;
  return path;
}

// The longest step from here that is exact enough; how long it is and its error are told.
static State TakeStep(const SurfaceMotion& iMotion, const State& iFrom, const Pace& iPace, double& oStep, double& oError) {
  oStep = iMotion.IsFlat ? iPace.Left : std::min(iPace.Step, iPace.Left);
  for (;;) {
    State to = Step(iMotion, iFrom, oStep, oError);
    if (iMotion.IsFlat) return to;
    if (oError <= iPace.Error * oStep || oStep < iPace.ShortestStep) {
      iMotion.Normalise(to);
      return to;
    }
    const double shrink =
        std::isfinite(oError) ? Caution * std::pow(iPace.Error * oStep / oError, 1 / ErrorOrder) : 1 / MostChange;
    oStep *= std::clamp(shrink, 1 / MostChange, Caution);
  }
}

// Step by step to the border of the face, or to the end of the walk. A step is taken whole first, and then cut where it meets the
// border or a line over which the surface's derivatives jump, whichever comes first: past such a line the step was a smooth
// continuation that the surface doesn't follow, so a border found beyond it says nothing yet. At a line the path has two nodes,
// one for each side.
Crossing ZorGeodesicWalker::Implementation::CrossFace(ZorFace* iFace, const State& iStart, Pace& ioPace) const {
  const ZorSurface* const surface = iFace->GetSurface();
  const Border& border = GetBorder(iFace);
  Crossing crossing{SurfaceMotion(surface, GetCells(surface), ioPace.Plane, iStart), {iFace, {}}, iStart};
  SurfaceMotion& motion = crossing.Motion;
  std::vector<Node>& nodes = crossing.Piece.Nodes;
  nodes.push_back(NodeOf(motion, iStart, 0));
  int tinySteps = 0;
  while (ioPace.Left > 0 && !crossing.IsLeaving) {
    const State from = crossing.End;
    double step, error;
    State next = TakeStep(motion, from, ioPace, step, error);
    // Far beyond the surface, or where the plane of a section touches it.
    tinySteps = step <= ioPace.ShortestStep && step < ioPace.Left ? tinySteps + 1 : 0;
    crossing.IsStuck = !std::isfinite(next.U + next.V + next.P + next.Q) || tinySteps > MostIdleSteps;
    if (crossing.IsStuck) return crossing;
    const double done = nodes.back().Length;
    Node node = NodeOf(motion, next, done + step);
    State atLine = next;
    const double toLine = FindLine(motion, from, step, atLine);
    crossing.IsLeaving =
        FindExit(border, motion, from, nodes.back(), node, ioPace.StartSlack, crossing.Way) && crossing.Way.Length <= toLine;
    const bool isAtLine = !crossing.IsLeaving && toLine <= step;
    if (isAtLine) {
      next = atLine;
      step = toLine;
      // A path that runs along the line may touch it again and again.
      ioPace.IdleLines = ioPace.IsIdle(step) ? ioPace.IdleLines + 1 : 0;
      crossing.IsStuck = ioPace.IdleLines > MostIdleSteps;
      if (crossing.IsStuck) return crossing;
      nodes.push_back(NodeOf(motion, next, done + step));
      motion.EnterNextCell(next);
      node = NodeOf(motion, next, done + step);
    } else if (crossing.IsLeaving) {
      step = crossing.Way.Length;
      next = Step(motion, from, step, error);
      node = NodeOf(motion, next, done + step);
    } else if (!motion.IsFlat) {
      const double growth = Caution * std::pow(ioPace.Error * step / std::max(error, 1e-300), 1 / ErrorOrder);
      ioPace.Step = step * std::clamp(growth, 1 / MostChange, MostChange);
    }
    if (step > 0 || isAtLine) nodes.push_back(node);
    crossing.End = next;
    ioPace.Left -= step;
  }
  if (crossing.IsLeaving) crossing.Piece.ExitEdge = crossing.Way.Chord->Edge;
  return crossing;
}

static void SetEnd(ZorGeodesicPath& ioPath, const SurfaceMotion& iMotion, ZorFace* iFace, const State& iEnd) {
  ZorSurEvalLocal local;
  iMotion.Eval(iEnd, local);
  ioPath.End = local.Point;
  ioPath.EndFace = iFace;
  ioPath.EndParam = {iEnd.U, iEnd.V};
  const ZorMathVector direction = iMotion.GetDirection(iEnd);
  if (direction.SquareNorm() > 0.5) ioPath.EndDirection = direction;  // at a pole the parameters have lost it
}

// Face by face until the length is used up, a free border is met, or nothing is gained any more. The end of the path is told
// before the border is crossed: that is where the path ends when there is no face beyond, and its direction there is what the
// next face is entered with. Pieces without length are left out, but their faces were crossed: so a path gets round a vertex.
ZorGeodesicPath ZorGeodesicWalker::Implementation::Walk(Heading iStart, double iLength, double iError, const ZorMathPlane* iPlane,
                                                        bool iPassesBorders) const {
  ZorGeodesicPath path;
  Heading heading = iStart;
  const double resolution = heading.Face->GetFactory()->GetResolution();
  // What is longer than any way in the model can only end at a border.
  const double longest = ZorGetTolerance(heading.Face->GetFactory()).LargeLength(), length = std::min(iLength, longest);
  const std::size_t mostPieces = MostVisits * CountFaces();
  Pace pace{length, length, length, iError, resolution * ShortestStep, iPlane};
  // Sections begin at places that were found on a border, and may lie outside it.
  if (iPlane) pace.StartSlack = resolution / (1 + length);
  int idle = 0;
  while (pace.Left > 0 && idle < MostIdleSteps) {
    Crossing crossing = CrossFace(heading.Face, heading.Start, pace);
    pace.StartSlack = SamePlace;
    if (crossing.IsStuck) return path;
    SetEnd(path, crossing.Motion, heading.Face, crossing.End);
    const bool isIdle = crossing.Piece.Nodes.size() < 2 || pace.IsIdle(crossing.Piece.GetLength());
    idle = isIdle ? idle + 1 : 0;
    if (!isIdle) {
      path.Length += crossing.Piece.GetLength();
      path.Pieces.push_back(std::move(crossing.Piece));
      if (path.Pieces.size() > mostPieces) return EndlessPath();
    }
    if (!crossing.IsLeaving) break;
    if (crossing.Way.Chord->Edge) {
      path.IsAtBorder = !Cross(heading.Face, crossing.Way, path.EndDirection, iPlane, heading);
      if (path.IsAtBorder) {
        if (!iPassesBorders) break;
        // A hair ahead, where the border lies behind.
        double error;
        const double hair = std::min(10 * SamePlace * (1 + pace.Whole), pace.Left);
        heading = {path.EndFace, Step(crossing.Motion, crossing.End, hair, error)};
        path.IsAtBorder = false;
        path.Length += hair;
        pace.Left -= hair;
      }
    } else {
      const double reach = std::min(resolution, pace.Left);
      path.End = crossing.Way.Chord->Pole->GetMathPoint();
      if (!CrossPole(crossing.Way.Chord->Pole, path.EndDirection, reach, iPlane, heading)) break;
      path.Length += reach;
      pace.Left -= reach;
    }
  }
  if (iLength > longest && !path.IsAtBorder) return EndlessPath();
  return path;
}

ZorGeodesicPath ZorGeodesicWalker::Walk(ZorFace* iFace, const ZorSurParam& iStart, const ZorMathVector& iDirection,
                                        double iLength, double iError) const {
  Implementation::Heading heading{iFace, {}};
  if (!Implementation::HeadFor(iFace, iStart, iDirection, heading.Start)) return {};
  return _Implementation->Walk(heading, iLength, iError, nullptr, false);
}

ZorGeodesicPath ZorGeodesicWalker::WalkSection(ZorFace* iFace, const ZorSurParam& iStart, const ZorMathDirection& iNormal,
                                               const ZorMathVector& iDirection, double iLength, bool iPassesBorders) const {
  Implementation::Heading heading{iFace, {}};
  const ZorMathPlane plane(iFace->GetSurface()->EvalPoint(iStart), iNormal);
  if (!Implementation::HeadInPlane(iFace, iStart, plane, iDirection, heading.Start)) return {};
  return _Implementation->Walk(heading, iLength, SectionError, &plane, iPassesBorders);
}

// Samples of a stretch between two nodes in the search for the nearest place; for each turn round a cylinder there are about
// fifty.
static constexpr int SamplesOfStretch = 4, MostSamplesOfStretch = 4096;
static constexpr double SamplesPerRadian = 8;
static constexpr std::size_t MostStepsToFoot = 20;

namespace {
// A path between two of its nodes.
struct Stretch {
  const ZorGeodesicPiece* Piece;
  const Node *From, *To;
  double Start;  // along the whole path
  double GetLength() const { return To->Length - From->Length; }
  ZorSurParam ParamAt(double iShare) const { return Interpolate(*From, *To, iShare); }
};
struct Sample {
  std::size_t Stretch;
  double Share, Square;  // of the distance
};
}  // namespace

static std::vector<Stretch> GetStretches(const ZorGeodesicPath& iPath) {
  std::vector<Stretch> stretches;
  double before = 0;
  for (const ZorGeodesicPiece& piece : iPath.Pieces) {
    for (std::size_t node = 0; node + 1 < piece.Nodes.size(); node++) {
      const Node &from = piece.Nodes[node], &to = piece.Nodes[node + 1];
      // The path has no direction between nodes that are one place.
      if (to.Length - from.Length > SamePlace) stretches.push_back({&piece, &from, &to, before + from.Length});
    }
    before += piece.GetLength();
  }
  return stretches;
}

static std::vector<Sample> TakeSamples(const std::vector<Stretch>& iStretches, const ZorMathPoint& iPoint) {
  std::vector<Sample> samples;
  for (std::size_t place = 0; place < iStretches.size(); place++) {
    const Stretch& stretch = iStretches[place];
    const ZorSurface* const surface = stretch.Piece->Face->GetSurface();
    // A straight stretch may wind round a cylinder several times.
    int count = SamplesOfStretch;
    if (surface->GetTypeCode() == ZorType::Cylinder) {
      const double radians = stretch.GetLength() / std::max(surface->GetScaleU(), 1e-300);
      count = static_cast<int>(std::clamp<double>(SamplesPerRadian * radians, SamplesOfStretch, MostSamplesOfStretch));
    }
    const bool isNewPiece = place == 0 || iStretches[place - 1].Piece != stretch.Piece;
    for (int sample = isNewPiece ? 0 : 1; sample <= count; sample++) {
      const double share = static_cast<double>(sample) / count;
      samples.push_back({place, share, (surface->EvalPoint(stretch.ParamAt(share)) - iPoint).SquareNorm()});
    }
  }
  return samples;
}

// Newton on the foot, stretch by stretch: a step over a node goes on in the next one. It may be far to go: where two pieces meet,
// rounding makes a nearest sample of one that isn't, and what is found from there is often an approach that the samples miss.
static ZorGeodesicApproach FindFoot(const std::vector<Stretch>& iStretches, const Sample& iNear, const ZorMathPoint& iPoint) {
  std::size_t place = iNear.Stretch;
  double share = iNear.Share;
  const double precision = 1e-12 * (1 + iStretches.back().Start + iStretches.back().GetLength());
  ZorMathVector speed, toPoint;
  for (std::size_t step = 0; step < MostStepsToFoot + iStretches.size(); step++) {
    const Stretch& stretch = iStretches[place];
    const ZorSurface* const surface = stretch.Piece->Face->GetSurface();
    constexpr double tiny = 1e-6;
    const double ahead = share + (share < 0.5 ? tiny : -tiny);
    const ZorSurParam param = stretch.ParamAt(share), next = stretch.ParamAt(ahead);
    ZorSurEvalLocal local;
    surface->Eval(param, ZorSurEvalCommand::Point | ZorSurEvalCommand::First, local);
    speed = ZorMathDirection((local.U * (next.U - param.U) + local.V * (next.V - param.V)) * (ahead - share));
    toPoint = iPoint - local.Point;
    const double wanted = share + toPoint * speed / stretch.GetLength();
    if (wanted < 0 && place > 0) {
      place--;
      share = 1;
    } else if (wanted > 1 && place + 1 < iStretches.size()) {
      place++;
      share = 0;
    } else {
      const double last = std::exchange(share, std::clamp(wanted, 0.0, 1.0));
      if (std::abs(share - last) * stretch.GetLength() < precision) break;
    }
  }
  const Stretch& stretch = iStretches[place];
  ZorMathDirection normal;
  stretch.Piece->Face->GetNormal(stretch.ParamAt(share), normal);
  return {stretch.Start + share * stretch.GetLength(), toPoint.Norm(), toPoint * (normal ^ speed)};
}

// Samples tell which local approaches there are, so that none is lost on a path that winds; a search for the foot from each then
// gives the place itself.
std::vector<ZorGeodesicApproach> ZorGeodesicWalker::FindApproaches(const ZorGeodesicPath& iPath, const ZorMathPoint& iPoint) {
  const std::vector<Stretch> stretches = GetStretches(iPath);
  const std::vector<Sample> samples = TakeSamples(stretches, iPoint);
  std::vector<ZorGeodesicApproach> approaches;
  std::size_t lastPlace = samples.size();  // whose approach came last
  for (std::size_t place = 1; place < samples.size(); place++) {
    const bool isLast = place + 1 == samples.size();
    if (isLast && !iPath.IsAtBorder && (iPoint - iPath.End) * iPath.EndDirection >= 0) break;  // still on its way there
    if (samples[place].Square > samples[place - 1].Square || (!isLast && samples[place].Square > samples[place + 1].Square))
      continue;
    const ZorGeodesicApproach approach = FindFoot(stretches, samples[place], iPoint);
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
