/*
 * Lays a spline surface of degree 5 through points and slopes by weighted least squares, with a
 * small penalty on high derivatives that settles it where there are no places. FitSpline chooses
 * the cells and hands two Basis objects to SplineFit. Its constructor turns the places into wishes
 * and sums them and the penalty into one BandMatrix; Solve factorises that once and uses the
 * factors for the first solution and all corrections. Poles are numbered i * countV + j, and the
 * matrix, the wishes and the finished surface rely on that same order.
 */
#include "fill/SplineFit.h"

#include <BSplCLib.hxx>
#include <algorithm>
#include <array>
#include <math.hxx>
#include <math_Matrix.hxx>

namespace {

constexpr int Degree = 5;
constexpr double EvennessWeight = 3e-11;  // with less the ring is met better, but its inside may bulge
// Rounds after the first solution, so a fit solves ten times with one factorisation.
constexpr int Corrections = 9;
constexpr int FewestAcross = 9;   // cells of a narrow surface
constexpr double MostWork = 3e8;  // multiplications; a tenth of a second
constexpr double Crowding = 0.7;  // 0: cells of equal width; 1: as many points of the ring in each

// B-splines on the cells between the breaks.
class Basis {
 public:
  using Values = std::array<std::array<double, Degree + 1>, 4>;  // by order of derivative

  // The end breaks are repeated Degree + 1 times, so that the surface ends at its outermost poles.
  // With 8 cells there are 13 splines and 19 knots: 1 to 6 hold the first break, 14 to 19 the
  // last.
  explicit Basis(std::vector<double> iBreaks)
      : _Breaks(std::move(iBreaks)), _Knots(1, GetCells() + 2 * Degree + 1), _Buffer(1, 4, 1, Degree + 1) {
    for (int i = _Knots.Lower(); i <= _Knots.Upper(); i++) _Knots(i) = GetBreak(std::clamp(i - Degree - 1, 0, GetCells()));
  }
  int GetCells() const { return static_cast<int>(_Breaks.size()) - 1; }
  int GetCount() const { return GetCells() + Degree; }
  double GetBreak(int iPos) const { return _Breaks[static_cast<std::size_t>(iPos)]; }
  double GetWidth() const { return _Breaks.back() - _Breaks.front(); }
  // Answers the first spline that isn't null there.
  int Eval(double iParam, int iOrder, Values& oValues) {
    int first = 0;
    // Parameters beyond the breaks are clamped to the nearer end. The buffer has four rows, so
    // iOrder may be 3 at most.
    BSplCLib::EvalBsplineBasis(iOrder, Degree + 1, _Knots, std::clamp(iParam, _Breaks.front(), _Breaks.back()), first, _Buffer);
    for (int order = 0; order <= iOrder; order++)
      for (int i = 0; i <= Degree; i++)
        oValues[static_cast<std::size_t>(order)][static_cast<std::size_t>(i)] = _Buffer(order + 1, i + 1);
    return first - 1;
  }

  // For each order of derivative the integrals of the products of a spline with itself and the next ones.
  using Products = std::array<std::vector<std::array<double, Degree + 1>>, 4>;
  // Entry [order][k][d] belongs to the splines k and k + d. The pair isn't stored the other way
  // round, so readers must go by the lower number.
  Products IntegrateProducts(int iOrder) {
    // Within a cell a product has at most degree 10, and 6 Gauss points are exact up to degree 11.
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
  // Must stay the first member, because GetCells reads it while _Knots is being built.
  std::vector<double> _Breaks;
  TColStd_Array1OfReal _Knots;
  math_Matrix _Buffer;
};

// Symmetric and positive, with nothing far from its diagonal.
class BandMatrix {
 public:
  BandMatrix(std::size_t iSize, std::size_t iBand) : _Size(iSize), _Band(iBand), _Values(iSize * iBand) {}
  // Each row keeps _Band values that end with its diagonal, so only the columns from row - band +
  // 1 to row may be asked for. With a band of 4, row 10 and column 8 lie at 41, the diagonal of
  // that row at 43.
  double& At(std::size_t iRow, std::size_t iColumn) { return _Values[iRow * _Band + (iColumn + _Band - 1 - iRow)]; }
  const double& At(std::size_t iRow, std::size_t iColumn) const { return _Values[iRow * _Band + (iColumn + _Band - 1 - iRow)]; }

  // Into a triangle and its mirror image. False when the matrix isn't positive. Several columns at once: what lies right of them
  // is gone through once for all of them.
  bool Factorise() {
    constexpr std::size_t together = 4;
    std::array<std::vector<double>, together> below;  // what the band leaves out is 0
    for (std::size_t first = 0; first < _Size; first += together) {
      const std::size_t next = std::min(first + together, _Size), last = std::min(next + _Band - 1, _Size);
      for (std::size_t column = first; column < next; column++) {
        std::vector<double>& own = below[column - first];
        own.assign(last - next + 1, 0);
        // Written this way round so that NaN fails too. The matrix is partly overwritten by then.
        if (!(At(column, column) > 0)) return false;
        const double pivot = At(column, column) = std::sqrt(At(column, column));
        const std::size_t end = std::min(column + _Band, _Size);
        // Rows are taken downwards because At(other, column) must already be divided by the pivot.
        // Only the block's own columns are updated here; those right of it wait for the loop
        // below.
        for (std::size_t row = column + 1; row < end; row++) {
          const double factor = At(row, column) /= pivot;
          if (row >= next) own[row - next] = factor;
          for (std::size_t other = column + 1; other < std::min(row + 1, next); other++)
            At(row, other) -= factor * At(other, column);
        }
      }
      for (std::size_t column = next - first; column < together; column++) below[column].assign(last - next + 1, 0);
      const double *const one = below[0].data(), *const two = below[1].data(), *const three = below[2].data(),
                          *const four = below[3].data();
      for (std::size_t row = next; row < last; row++) {
        const std::size_t at = row - next;
        const double ofOne = one[at], ofTwo = two[at], ofThree = three[at], ofFour = four[at];
        if (ofOne == 0 && ofTwo == 0 && ofThree == 0 && ofFour == 0) continue;
        double* const values = &At(row, next);
        for (std::size_t i = 0; i <= at; i++)
          values[i] = values[i] - ofOne * one[i] - ofTwo * two[i] - ofThree * three[i] - ofFour * four[i];
      }
    }
    return true;
  }
  // Needs the factors that Factorise leaves. The first pass goes down the triangle, the second up
  // its mirror image. As only the triangle's rows are stored, the second takes each value found
  // off all earlier ones at once.
  void Solve(std::vector<gp_XYZ>& ioValues) const {
    for (std::size_t row = 0; row < _Size; row++) {
      const std::size_t first = FirstOf(row);
      const double* const factors = &At(row, first);
      gp_XYZ value = ioValues[row];
      for (std::size_t i = first; i < row; i++) value -= ioValues[i] * factors[i - first];
      ioValues[row] = value / factors[row - first];
    }
    for (std::size_t row = _Size; row-- > 0;) {
      const std::size_t first = FirstOf(row);
      const double* const factors = &At(row, first);
      const gp_XYZ value = ioValues[row] / factors[row - first];
      ioValues[row] = value;
      for (std::size_t i = first; i < row; i++) ioValues[i] -= value * factors[i - first];
    }
  }

 private:
  // With a band of 4 this is 7 for row 10. Row 2 needs the case of its own, as the unsigned
  // difference would wrap.
  std::size_t FirstOf(std::size_t iRow) const { return iRow + 1 < _Band ? 0 : iRow + 1 - _Band; }
  std::size_t _Size, _Band;
  std::vector<double> _Values;
};

// The surface's point or a derivative at one place, and what it shall be.
struct Wish {
  // The 6 by 6 poles from FirstU and FirstV on bear on the place, each by U[i] * V[j]. For a slope
  // along u, U holds first derivatives and V plain values.
  int FirstU, FirstV;
  std::array<double, Degree + 1> U, V;
  gp_XYZ Wanted;
  double Weight, Tolerance;
};

class SplineFit {
 public:
  // Two poles share a cell only when they are at most Degree apart both ways, so their numbers
  // differ by no more than 5 * countV + 5. With the diagonal and 13 poles in v that makes a band
  // of 71.
  SplineFit(const std::vector<FitPlace>& iPlaces, Basis iU, Basis iV, double iSlopeWeight)
      : _Size(std::sqrt(iU.GetWidth() * iV.GetWidth())),
        _U(std::move(iU)),
        _V(std::move(iV)),
        _Matrix(static_cast<std::size_t>(_U.GetCount() * _V.GetCount()),
                static_cast<std::size_t>(Degree * _V.GetCount() + Degree + 1)),
        _Poles(static_cast<std::size_t>(_U.GetCount() * _V.GetCount())) {
    AddPlaces(iPlaces, iSlopeWeight);
    AddEvenness(std::ranges::any_of(iPlaces, &FitPlace::HasSlopes));
  }

  // Runs once per object: Factorise overwrites the matrix, and the rounds build on poles that
  // start at zero.
  Handle(Geom_BSplineSurface) Solve() {
    if (!_Matrix.Factorise()) return {};
    // What the places still miss is asked for once more, with the same factors: so they win over the evenness. Each correction
    // starts farther on the way of the last one, which makes up for many.
    std::vector<gp_XYZ> last = _Poles;
    for (int round = 0; round <= Corrections; round++) {
      std::vector<gp_XYZ> steps(_Poles.size());
      // Round 2 goes on by a quarter of the last change, round 9 by 8/11. In round 1 the last
      // change is the whole first solution, which must not be added again.
      const double momentum = round > 1 ? (round - 1.0) / (round + 2) : 0;
      for (std::size_t i = 0; i < last.size(); i++) {
        const gp_XYZ way = _Poles[i] - last[i];
        last[i] = _Poles[i];
        _Poles[i] += way * momentum;
      }
      for (const Wish& wish : _Wishes) {
        const gp_XYZ missed = wish.Wanted - Eval(wish);
        // The first round takes every wish, as it makes the whole solution. Later a point within
        // its tolerance no longer pulls, while slopes have tolerance 0 and go on pulling.
        if (round > 0 && missed.Modulus() <= wish.Tolerance) continue;
        const gp_XYZ weighted = missed * wish.Weight;
        VisitPoles(wish, [&](std::size_t iPole, double iFactor) { steps[iPole] += weighted * iFactor; });
      }
      _Matrix.Solve(steps);
      for (std::size_t i = 0; i < steps.size(); i++) _Poles[i] += steps[i];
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
  gp_XYZ Eval(const Wish& iWish) const {
    gp_XYZ value(0, 0, 0);
    VisitPoles(iWish, [&](std::size_t iPole, double iFactor) { value += _Poles[iPole] * iFactor; });
    return value;
  }
  void AddToMatrix(const Wish& iWish) {
    std::array<std::pair<std::size_t, double>, (Degree + 1) * (Degree + 1)> factors;
    std::size_t count = 0;
    VisitPoles(iWish, [&](std::size_t iPole, double iFactor) { factors[count++] = {iPole, iFactor}; });
    // VisitPoles yields rising pole numbers, so j <= i stays in the triangle that the matrix
    // stores.
    for (std::size_t i = 0; i < count; i++)
      for (std::size_t j = 0; j <= i; j++)
        _Matrix.At(factors[i].first, factors[j].first) += iWish.Weight * factors[i].second * factors[j].second;
  }

  void AddPlaces(const std::vector<FitPlace>& iPlaces, double iSlopeWeight) {
    // Shared out among the places, so that sampling more of them doesn't shift the balance against
    // the evenness.
    const double weight = 1.0 / static_cast<double>(iPlaces.size());
    // Squared because it weighs squared misses: with 0.2 and a size of 100, a slope missed by 0.01
    // counts like a point missed by 0.2.
    const double slopeWeight = weight * std::pow(iSlopeWeight * _Size, 2);
    Basis::Values u, v;
    for (const FitPlace& place : iPlaces) {
      const int firstU = _U.Eval(place.U, 1, u), firstV = _V.Eval(place.V, 1, v);
      _Wishes.push_back({firstU, firstV, u[0], v[0], place.Point, weight, place.Tolerance});
      if (!place.HasSlopes) continue;
      _Wishes.push_back({firstU, firstV, u[1], v[0], place.AlongU, slopeWeight, 0});
      _Wishes.push_back({firstU, firstV, u[0], v[1], place.AlongV, slopeWeight, 0});
    }
    for (const Wish& wish : _Wishes) AddToMatrix(wish);
  }

  // Small third derivatives; small second ones without slopes, since a ring on a conic leaves those open.
  void AddEvenness(bool iHasSlopes) {
    const int order = iHasSlopes ? 3 : 2;
    // Stretching the parameters shrinks a derivative by the power of its order and enlarges the
    // area integrated over. The factor undoes both, so the balance doesn't depend on the
    // parameters' scale.
    const double weight = EvennessWeight * std::pow(_Size, 2 * order) / (_U.GetWidth() * _V.GetWidth());
    const Basis::Products alongU = _U.IntegrateProducts(order), alongV = _V.IntegrateProducts(order);
    const auto productOf = [](const Basis::Products& iProducts, int iOrder, int iFirst, int iSecond) {
      return iProducts[static_cast<std::size_t>(iOrder)][static_cast<std::size_t>(std::min(iFirst, iSecond))]
                      [static_cast<std::size_t>(std::abs(iFirst - iSecond))];
    };
    // Fills the stored triangle only: for a lower otherI all neighbours in v, for the same one
    // just those up to j.
    for (int i = 0; i < _U.GetCount(); i++)
      for (int j = 0; j < _V.GetCount(); j++)
        for (int otherI = std::max(0, i - Degree); otherI <= i; otherI++)
          for (int otherJ = std::max(0, j - Degree); otherJ <= (otherI < i ? std::min(_V.GetCount() - 1, j + Degree) : j);
               otherJ++) {
            // Mixed derivatives count binomially: 1, 2, 1 for order 2 and 1, 3, 3, 1 for order 3.
            // Taking the order itself as inner factor fails from order 4 on, where the middle one
            // is 6.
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
      for (int j = 0; j < _V.GetCount(); j++) poles(i + 1, j + 1) = _Poles[static_cast<std::size_t>(i * _V.GetCount() + j)];
    // The same knots that Basis holds one by one, here with multiplicities; the two must agree, or
    // the poles would belong to other splines.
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

  // Declared before the bases, so that it is computed from iU and iV before they are moved away.
  double _Size;
  Basis _U, _V;
  BandMatrix _Matrix;
  std::vector<gp_XYZ> _Poles;
  std::vector<Wish> _Wishes;
};

// Closer where there are many places: at the short sides of a ring, where it bends most.
std::vector<double> SpreadBreaks(std::vector<double> iPlaces, int iCells, double iMargin) {
  std::ranges::sort(iPlaces);
  const double low = iPlaces.front() - iMargin, high = iPlaces.back() + iMargin;
  iPlaces.front() = low;
  iPlaces.back() = high;
  std::vector<double> breaks{low};
  for (int i = 1; i < iCells; i++) {
    const double ratio = static_cast<double>(i) / iCells;
    const double crowded = iPlaces[static_cast<std::size_t>(ratio * static_cast<double>(iPlaces.size() - 1))];
    // For places at 0, 0, 0, 1 and 10, no margin and 4 cells, the middle break is 0.3 * 5 + 0.7 *
    // 0 = 1.5. The even share keeps breaks apart where places coincide.
    breaks.push_back((1 - Crowding) * (low + ratio * (high - low)) + Crowding * crowded);
  }
  breaks.push_back(high);
  return breaks;
}

}  // namespace

Handle(Geom_BSplineSurface) FitSpline(const std::vector<FitPlace>& iPlaces, int iCells, double iMargin, double iSlopeWeight) {
  std::vector<double> u, v;
  for (const FitPlace& place : iPlaces) {
    u.push_back(place.U);
    v.push_back(place.V);
  }
  const auto [lowU, highU] = std::ranges::minmax(u);
  const auto [lowV, highV] = std::ranges::minmax(v);
  // Divides below, so the places must spread in u or v. The margin is taken from this larger
  // extent in both directions.
  const double size = std::max(highU - lowU, highV - lowV);
  // At 28 cells, places that spread 100 by 10 get 28 by 9 cells; by the ratio alone it would be 3
  // across.
  const int fewest = std::min(iCells / 3, FewestAcross);
  const auto cellsFor = [&](double iWidth) { return std::max(fewest, static_cast<int>(std::lround(iCells * iWidth / size))); };
  const double cellsU = cellsFor(highU - lowU) + Degree, cellsV = cellsFor(highV - lowV) + Degree;
  // Unknowns times the square of the band, with poles counted in both directions. Equal extents
  // pass up to 53 cells each way. 28 by 9 cells cost 2.3e6, but 9 by 28 cost 1.3e7, hence the long
  // side in u.
  if (cellsU * cellsV * std::pow(Degree * cellsV, 2) > MostWork) return {};
  return SplineFit(iPlaces, Basis(SpreadBreaks(u, cellsFor(highU - lowU), iMargin * size)),
                   Basis(SpreadBreaks(v, cellsFor(highV - lowV), iMargin * size)), iSlopeWeight)
      .Solve();
}
