#include "fill/HeightSurface.h"

#include <BSplCLib.hxx>
#include <GeomLib.hxx>
#include <algorithm>
#include <array>
#include <math.hxx>
#include <math_Matrix.hxx>
#include <span>

namespace {

constexpr int Degree = 5;
constexpr double LeastCosine = 0.12;      // between a normal and the view: 83 degrees
constexpr double SlopeWeight = 0.2;       // of a slope against a height in parts of the size
constexpr double EvennessWeight = 1e-11;  // with less the ring is met better, but its inside may bulge
constexpr int Corrections = 20;
constexpr double Crowding = 0.7;  // 0: cells of equal width; 1: as many points of the ring in each

// The middle of the smallest cone round all directions.
gp_XYZ MiddleOf(std::span<const gp_XYZ> iDirections) {
  gp_XYZ middle(0, 0, 0);
  for (const gp_XYZ& direction : iDirections) middle += direction;
  if (middle.Modulus() < 1e-9) return iDirections.front();
  middle.Normalize();
  for (int step = 1; step < 400; step++) {
    const gp_XYZ& farthest = *std::ranges::min_element(iDirections, {}, [&middle](const gp_XYZ& way) { return way * middle; });
    middle += (farthest - middle) / (step + 1.0);
    middle.Normalize();
  }
  return middle;
}

bool AllPointTo(const gp_XYZ& iViewer, std::span<const gp_XYZ> iNormals) {
  return std::ranges::all_of(iNormals, [&iViewer](const gp_XYZ& normal) { return normal * iViewer >= LeastCosine; });
}

// Two stretches of the ring, seen from above, that cross each other away from their ends.
bool HasCrossing(std::span<const gp_XYZ> iPoints) {
  const auto turn = [](const gp_XYZ& a, const gp_XYZ& b, const gp_XYZ& c) {
    return (b.X() - a.X()) * (c.Y() - a.Y()) - (b.Y() - a.Y()) * (c.X() - a.X());
  };
  const std::size_t count = iPoints.size();
  for (std::size_t i = 0; i < count; i++)
    for (std::size_t j = i + 3; j < count && (j + 3) % count != i && (j + 2) % count != i && (j + 1) % count != i; j++) {
      const gp_XYZ &a = iPoints[i], &b = iPoints[(i + 1) % count], &c = iPoints[j], &d = iPoints[(j + 1) % count];
      if (turn(a, b, c) * turn(a, b, d) < 0 && turn(c, d, a) * turn(c, d, b) < 0) return true;
    }
  return false;
}

// B-splines on the cells between the breaks.
class Basis {
 public:
  using Values = std::array<std::array<double, Degree + 1>, 4>;  // by order of derivative

  explicit Basis(std::vector<double> iBreaks)
      : _Breaks(std::move(iBreaks)), _Knots(1, GetCells() + 2 * Degree + 1), _Buffer(1, 4, 1, Degree + 1) {
    for (int i = _Knots.Lower(); i <= _Knots.Upper(); i++) _Knots(i) = GetBreak(std::clamp(i - Degree - 1, 0, GetCells()));
  }
  int GetCells() const { return static_cast<int>(_Breaks.size()) - 1; }
  int GetCount() const { return GetCells() + Degree; }
  double GetBreak(int iPos) const { return _Breaks[static_cast<std::size_t>(iPos)]; }
  double GetWidth() const { return _Breaks.back() - _Breaks.front(); }
  double PoleAt(int iPole) const {  // where the poles of the parameter itself stand
    double sum = 0;
    for (int i = 1; i <= Degree; i++) sum += _Knots(iPole + i + 1);
    return sum / Degree;
  }
  // Answers the first spline that isn't null there.
  int Eval(double iParam, int iOrder, Values& oValues) {
    int first = 0;
    BSplCLib::EvalBsplineBasis(iOrder, Degree + 1, _Knots, std::clamp(iParam, _Breaks.front(), _Breaks.back()), first, _Buffer);
    for (int order = 0; order <= iOrder; order++)
      for (int i = 0; i <= Degree; i++)
        oValues[static_cast<std::size_t>(order)][static_cast<std::size_t>(i)] = _Buffer(order + 1, i + 1);
    return first - 1;
  }

  // For each order of derivative the integrals of the products of a spline with itself and the next ones.
  using Products = std::array<std::vector<std::array<double, Degree + 1>>, 4>;
  Products IntegrateProducts(int iOrder) {
    constexpr int Places = Degree + 1;  // as exact as the products need
    math_Vector places(1, Places), weights(1, Places);
    math::GaussPoints(Places, places);
    math::GaussWeights(Places, weights);
    Products products;
    for (auto& ofOrder : products) ofOrder.resize(static_cast<std::size_t>(GetCount()));
    Values values;
    for (int cell = 0; cell < GetCells(); cell++) {
      const double half = (GetBreak(cell + 1) - GetBreak(cell)) / 2;
      for (int place = 1; place <= Places; place++) {
        const auto first = static_cast<std::size_t>(Eval(GetBreak(cell) + half * (1 + places(place)), iOrder, values));
        for (std::size_t order = 0; order <= static_cast<std::size_t>(iOrder); order++)
          for (std::size_t i = 0; i <= Degree; i++)
            for (std::size_t j = i; j <= Degree; j++)
              products[order][first + i][j - i] += half * weights(place) * values[order][i] * values[order][j];
      }
    }
    return products;
  }

 private:
  std::vector<double> _Breaks;
  TColStd_Array1OfReal _Knots;
  math_Matrix _Buffer;
};

// Symmetric and positive, with nothing far from its diagonal.
class BandMatrix {
 public:
  BandMatrix(std::size_t iSize, std::size_t iBand) : _Size(iSize), _Band(iBand), _Values(iSize * iBand) {}
  double& At(std::size_t iRow, std::size_t iColumn) { return _Values[iRow * _Band + (iColumn + _Band - 1 - iRow)]; }
  double At(std::size_t iRow, std::size_t iColumn) const { return _Values[iRow * _Band + (iColumn + _Band - 1 - iRow)]; }

  // Into a triangle and its mirror image. False when the matrix isn't positive.
  bool Factorise() {
    std::vector<double> below(_Band);
    for (std::size_t column = 0; column < _Size; column++) {
      if (!(At(column, column) > 0)) return false;
      const double pivot = At(column, column) = std::sqrt(At(column, column));
      const std::size_t count = std::min(_Band, _Size - column) - 1;
      for (std::size_t i = 0; i < count; i++) below[i] = At(column + 1 + i, column) /= pivot;
      for (std::size_t i = 0; i < count; i++) {
        double* const row = &At(column + 1 + i, column + 1);
        const double factor = below[i];
        if (factor != 0)
          for (std::size_t j = 0; j <= i; j++) row[j] -= factor * below[j];
      }
    }
    return true;
  }
  void Solve(std::vector<double>& ioValues) const {
    for (std::size_t row = 0; row < _Size; row++) {
      for (std::size_t i = FirstOf(row); i < row; i++) ioValues[row] -= At(row, i) * ioValues[i];
      ioValues[row] /= At(row, row);
    }
    for (std::size_t row = _Size; row-- > 0;) {
      ioValues[row] /= At(row, row);
      for (std::size_t i = FirstOf(row); i < row; i++) ioValues[i] -= At(row, i) * ioValues[row];
    }
  }

 private:
  std::size_t FirstOf(std::size_t iRow) const { return iRow + 1 < _Band ? 0 : iRow + 1 - _Band; }
  std::size_t _Size, _Band;
  std::vector<double> _Values;
};

// One value or derivative of the height, and what it shall be.
struct Wish {
  int FirstU, FirstV;
  std::array<double, Degree + 1> U, V;
  double Wanted, Weight, Tolerance;
  double Asked = 0;
};

class HeightFit {
 public:
  HeightFit(const std::vector<RingPoint>& iPoints, const ViewFrame& iView, Basis iU, Basis iV)
      : _View(iView),
        _Size(std::max(iU.GetWidth(), iV.GetWidth())),
        _U(std::move(iU)),
        _V(std::move(iV)),
        _Matrix(static_cast<std::size_t>(_U.GetCount() * _V.GetCount()),
                static_cast<std::size_t>(Degree * _V.GetCount() + Degree + 1)),
        _Heights(static_cast<std::size_t>(_U.GetCount() * _V.GetCount())) {
    AddRing(iPoints);
    AddEvenness(std::ranges::any_of(iPoints, &RingPoint::IsTangent));
  }

  Handle(Geom_BSplineSurface) Solve() {
    if (!_Matrix.Factorise()) return {};
    // What the ring still misses is asked for once more, with the same factors: so the ring wins over the evenness.
    for (int round = 0; round <= Corrections; round++) {
      std::vector<double> sides(_Heights.size());
      for (Wish& wish : _Wishes) {
        const double missed = wish.Wanted - Eval(wish);
        if (round == 0 || std::abs(missed) > wish.Tolerance) wish.Asked += missed;
        VisitPoles(wish, [&](std::size_t iPole, double iFactor) { sides[iPole] += wish.Weight * iFactor * wish.Asked; });
      }
      _Matrix.Solve(sides);
      _Heights = std::move(sides);
    }
    return MakeSurface();
  }

 private:
  template <class Visit>
  void VisitPoles(const Wish& iWish, const Visit& iVisit) const {
    for (int i = 0; i <= Degree; i++)
      for (int j = 0; j <= Degree; j++)
        iVisit(static_cast<std::size_t>((iWish.FirstU + i) * _V.GetCount() + iWish.FirstV + j),
               iWish.U[static_cast<std::size_t>(i)] * iWish.V[static_cast<std::size_t>(j)]);
  }
  double Eval(const Wish& iWish) const {
    double value = 0;
    VisitPoles(iWish, [&](std::size_t iPole, double iFactor) { value += iFactor * _Heights[iPole]; });
    return value;
  }
  void AddToMatrix(const Wish& iWish) {
    std::array<std::pair<std::size_t, double>, (Degree + 1) * (Degree + 1)> factors;
    std::size_t count = 0;
    VisitPoles(iWish, [&](std::size_t iPole, double iFactor) { factors[count++] = {iPole, iFactor}; });
    for (std::size_t i = 0; i < count; i++)
      for (std::size_t j = 0; j <= i; j++)
        _Matrix.At(factors[i].first, factors[j].first) += iWish.Weight * factors[i].second * factors[j].second;
  }

  void AddRing(const std::vector<RingPoint>& iPoints) {
    const double weight = 1.0 / static_cast<double>(iPoints.size());
    const double slopeWeight = weight * std::pow(SlopeWeight * _Size, 2);
    Basis::Values u, v;
    for (const RingPoint& point : iPoints) {
      const gp_XYZ local = _View.ToLocal(point.Point);
      const int firstU = _U.Eval(local.X(), 1, u), firstV = _V.Eval(local.Y(), 1, v);
      _Wishes.push_back({firstU, firstV, u[0], v[0], local.Z(), weight, point.Tolerance});
      if (!point.IsTangent()) continue;
      const double up = point.Normal * _View.Z;
      _Wishes.push_back({firstU, firstV, u[1], v[0], -(point.Normal * _View.X) / up, slopeWeight, 0});
      _Wishes.push_back({firstU, firstV, u[0], v[1], -(point.Normal * _View.Y) / up, slopeWeight, 0});
    }
    for (const Wish& wish : _Wishes) AddToMatrix(wish);
  }

  // Small third derivatives; small second ones without slopes, since a ring on a conic leaves those open.
  void AddEvenness(bool iHasSlopes) {
    const int order = iHasSlopes ? 3 : 2;
    const double weight = EvennessWeight * std::pow(_Size, 2 * order) / (_U.GetWidth() * _V.GetWidth());
    const Basis::Products alongU = _U.IntegrateProducts(order), alongV = _V.IntegrateProducts(order);
    const auto productOf = [](const Basis::Products& iProducts, int iOrder, int iFirst, int iSecond) {
      return iProducts[static_cast<std::size_t>(iOrder)][static_cast<std::size_t>(std::min(iFirst, iSecond))]
                      [static_cast<std::size_t>(std::abs(iFirst - iSecond))];
    };
    for (int i = 0; i < _U.GetCount(); i++)
      for (int j = 0; j < _V.GetCount(); j++)
        for (int otherI = std::max(0, i - Degree); otherI <= i; otherI++)
          for (int otherJ = std::max(0, j - Degree); otherJ <= (otherI < i ? std::min(_V.GetCount() - 1, j + Degree) : j);
               otherJ++) {
            double sum = 0;
            for (int inV = 0; inV <= order; inV++)
              sum += (inV == 0 || inV == order ? 1 : order) * productOf(alongU, order - inV, otherI, i) *
                     productOf(alongV, inV, otherJ, j);
            _Matrix.At(static_cast<std::size_t>(i * _V.GetCount() + j),
                       static_cast<std::size_t>(otherI * _V.GetCount() + otherJ)) += weight * sum;
          }
  }

  Handle(Geom_BSplineSurface) MakeSurface() const {
    TColgp_Array2OfPnt poles(1, _U.GetCount(), 1, _V.GetCount());
    for (int i = 0; i < _U.GetCount(); i++)
      for (int j = 0; j < _V.GetCount(); j++)
        poles(i + 1, j + 1) = _View.Origin + _View.X * _U.PoleAt(i) + _View.Y * _V.PoleAt(j) +
                              _View.Z * _Heights[static_cast<std::size_t>(i * _V.GetCount() + j)];
    const auto knotsOf = [](const Basis& iBasis, TColStd_Array1OfReal& oKnots, TColStd_Array1OfInteger& oMultiplicities) {
      for (int i = 0; i <= iBasis.GetCells(); i++) {
        oKnots(i + 1) = iBasis.GetBreak(i);
        oMultiplicities(i + 1) = i == 0 || i == iBasis.GetCells() ? Degree + 1 : 1;
      }
    };
    TColStd_Array1OfReal knotsU(1, _U.GetCells() + 1), knotsV(1, _V.GetCells() + 1);
    TColStd_Array1OfInteger multiplicitiesU(1, _U.GetCells() + 1), multiplicitiesV(1, _V.GetCells() + 1);
    knotsOf(_U, knotsU, multiplicitiesU);
    knotsOf(_V, knotsV, multiplicitiesV);
    return new Geom_BSplineSurface(poles, knotsU, knotsV, multiplicitiesU, multiplicitiesV, Degree, Degree);
  }

  const ViewFrame& _View;
  double _Size;
  Basis _U, _V;
  BandMatrix _Matrix;
  std::vector<double> _Heights;
  std::vector<Wish> _Wishes;
};

// Closer where the ring has many points: at its short sides, where it bends most.
std::vector<double> SpreadBreaks(std::vector<double> iPlaces, int iCells, double iMargin) {
  std::ranges::sort(iPlaces);
  const double low = iPlaces.front() - iMargin, high = iPlaces.back() + iMargin;
  iPlaces.front() = low;
  iPlaces.back() = high;
  std::vector<double> breaks{low};
  for (int i = 1; i < iCells; i++) {
    const double ratio = static_cast<double>(i) / iCells;
    const double crowded = iPlaces[static_cast<std::size_t>(ratio * static_cast<double>(iPlaces.size() - 1))];
    breaks.push_back((1 - Crowding) * (low + ratio * (high - low)) + Crowding * crowded);
  }
  breaks.push_back(high);
  return breaks;
}

}  // namespace

std::optional<ViewFrame> FindView(const RingOutline& iRing) {
  const std::vector<RingPoint> points = iRing.Sample(24);
  std::vector<gp_XYZ> normals;
  for (const RingPoint& point : points)
    if (point.IsTangent()) normals.push_back(point.Normal);
  const double area = iRing.GetArea().Modulus();
  if (normals.size() < points.size() && area > 0) {  // sides without a normal are seen best from above the ring
    const bool isTurned = !normals.empty() && MiddleOf(normals) * iRing.GetArea() < 0;
    normals.push_back(iRing.GetArea() / (isTurned ? -area : area));
  }
  if (normals.empty()) return std::nullopt;

  const gp_XYZ middle = MiddleOf(normals);
  if (!AllPointTo(middle, normals)) return std::nullopt;
  const ViewFrame view = MakeView(points, middle);
  std::vector<gp_XYZ> seen;
  for (const RingPoint& point : points) seen.push_back(view.ToLocal(point.Point));
  if (HasCrossing(seen)) return std::nullopt;
  return view;
}

std::optional<ViewFrame> FindView(const std::vector<RingPoint>& iPoints) {
  if (iPoints.size() < 3) return std::nullopt;
  TColgp_Array1OfPnt points(1, static_cast<int>(iPoints.size()));
  for (int i = 1; i <= points.Length(); i++) points(i) = iPoints[static_cast<std::size_t>(i) - 1].Point;
  gp_Pnt centre;
  gp_Dir x, y;
  double alongX = 0, alongY = 0, alongZ = 0;
  GeomLib::Inertia(points, centre, x, y, alongX, alongY, alongZ);
  if (!(alongY > 1e-6 * alongX)) return std::nullopt;  // on one line

  const gp_XYZ upwards = x.XYZ().Crossed(y.XYZ());
  std::vector<gp_XYZ> normals;
  for (const RingPoint& point : iPoints)
    if (point.IsTangent()) normals.push_back(point.Normal * (point.Normal * upwards < 0 ? -1 : 1));
  if (AllPointTo(upwards, normals)) return MakeView(iPoints, upwards);
  const gp_XYZ middle = MiddleOf(normals);
  if (!AllPointTo(middle, normals)) return std::nullopt;
  return MakeView(iPoints, middle);
}

ViewFrame MakeView(const std::vector<RingPoint>& iPoints, const gp_XYZ& iZ) {
  ViewFrame view{gp_XYZ(0, 0, 0), gp_Ax2(gp::Origin(), iZ).XDirection().XYZ(), {}, iZ};
  for (const RingPoint& point : iPoints) view.Origin += point.Point / static_cast<double>(iPoints.size());
  double farthest = 1e-12;
  for (const RingPoint& point : iPoints) {
    gp_XYZ away = point.Point - view.Origin;
    away -= iZ * (away * iZ);
    if (away.Modulus() <= farthest) continue;
    farthest = away.Modulus();
    view.X = away / farthest;
  }
  view.Y = iZ.Crossed(view.X);
  return view;
}

Handle(Geom_BSplineSurface) FitHeight(const std::vector<RingPoint>& iPoints, const ViewFrame& iView, int iCells, double iMargin) {
  const auto isSteep = [&iView](const RingPoint& point) {
    return point.IsTangent() && std::abs(point.Normal * iView.Z) < LeastCosine;
  };
  if (std::ranges::any_of(iPoints, isSteep)) return {};
  std::vector<double> u, v;
  for (const RingPoint& point : iPoints) {
    const gp_XYZ local = iView.ToLocal(point.Point);
    u.push_back(local.X());
    v.push_back(local.Y());
  }
  const auto [lowU, highU] = std::ranges::minmax(u);
  const auto [lowV, highV] = std::ranges::minmax(v);
  const double size = std::max(highU - lowU, highV - lowV);
  const auto cellsFor = [&](double iWidth) {
    return std::max(iCells / 3, static_cast<int>(std::lround(iCells * iWidth / size)));
  };
  return HeightFit(iPoints, iView, Basis(SpreadBreaks(u, cellsFor(highU - lowU), iMargin * size)),
                   Basis(SpreadBreaks(v, cellsFor(highV - lowV), iMargin * size)))
      .Solve();
}
