/*
 * Finds the derivatives that interpolation points leave open, so that the quintic pieces between
 * them keep a small third derivative, and turns the result into B-spline curves in space or on a
 * surface. The constructor settles what is imposed at each point. Run gives a length to vectors
 * known by direction alone and calls Solve, which, but for two free points, leaves the work to
 * SmoothestCurve and stores its answer in _Tangents and _Seconds. CreateCurve and CreatePCurve
 * only read these sets, through QuinticSpline, so Run has to come before them, and the flags and
 * SetPeriodic before Run.
 */
#include "curves/ZorQuinticInterpolation.h"

#include <Geom2d_BSplineCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <array>
#include <numeric>

#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr int degree = 5;
constexpr int highestDimension = 3;
// Serves both as the least parameter step and as the least distance between neighbours, see Run.
constexpr double nearestKnots = 1e-7;
// The energy of a piece counts by this power of its length. Without it long pieces bend for almost nothing, and a narrow bend
// between them would throw them far off.
constexpr int lengthPower = 2;

// What a piece contributes to the integral of its squared third derivative, as a quadratic form in point, first and second
// derivative at its start and end, for a piece of length 1.
constexpr auto energy = [] {
  // Each row holds the factors of 1, t and t² in the third derivative of one Hermite polynomial,
  // first the three of the start, then the three of the end. The start point's polynomial is 1 -
  // 10t³ + 15t⁴ - 6t⁵, which gives -60 + 360t - 360t².
  constexpr double thirdDerivatives[6][3] = {{-60, 360, -360}, {-36, 192, -180}, {-9, 36, -30},
                                             {60, -360, 360},  {-24, 168, -180}, {3, -24, 30}};
  std::array<std::array<double, 6>, 6> form{};
  // The integral of t^i times t^j from 0 to 1 is 1 / (i + j + 1). The first entry comes to 720.
  // The form is symmetric, and Solve relies on that when it stores one of two mirrored blocks
  // only.
  for (std::size_t row = 0; row < 6; row++)
    for (std::size_t column = 0; column < 6; column++)
      for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++) form[row][column] += thirdDerivatives[row][i] * thirdDerivatives[column][j] / (i + j + 1);
  return form;
}();

// A value for each coordinate; then how it answers to the first and the second derivative at the joint of a closed curve.
using Row = std::array<double, highestDimension + 2>;
void AddScaled(Row& ioRow, const Row& iOther, double iFactor) {
  for (std::size_t i = 0; i < ioRow.size(); i++) ioRow[i] += iFactor * iOther[i];
}

// First and second derivative at a point.
struct Derivatives {
  // Index 0 is the first derivative, 1 the second. A fixed value is input and stays as it is, a
  // free one is overwritten by the solution.
  std::array<Row, 2> Values{};
  std::array<bool, 2> IsFixed{};
};

using Block = std::array<std::array<double, 2>, 2>;
// The determinant must not be zero. Two points without any imposed derivative would make it so,
// since every parabola through them has no energy at all; ZorQuinticInterpolation::Solve deals
// with them before it gets here.
Block Invert(const Block& iBlock) {
  const double determinant = iBlock[0][0] * iBlock[1][1] - iBlock[0][1] * iBlock[1][0];
  return {{{iBlock[1][1] / determinant, -iBlock[0][1] / determinant}, {-iBlock[1][0] / determinant, iBlock[0][0] / determinant}}};
}

// Finds the free derivatives that make the curve's energy least. Each point meets its neighbours alone, so that the equations are
// a row of small blocks: the time grows with the number of points.
class SmoothestCurve {
 public:
  SmoothestCurve(const std::vector<Row>& iPoints, const std::vector<double>& iParameters, std::vector<Derivatives>& ioNodes)
      : _Points(iPoints), _Parameters(iParameters), _Nodes(ioNodes) {}

  // Sets the derivative of the energy by each free value to zero and solves the resulting block
  // tridiagonal system: one sweep forward eliminates the previous node, one sweep back fills in
  // the values. All columns of a Row are solved at once, as they share the same matrix.
  void Solve() {
    const std::size_t count = _Nodes.size();
    std::vector<Block> diagonal(count), next(count);
    std::vector<std::array<Row, 2>> right(count);
    for (std::size_t piece = 0; piece + 1 < count; piece++)
      for (const std::size_t row : {1u, 2u, 4u, 5u}) {
        // Rows 0 and 3 are the points themselves, which are given and need no equation. For piece
        // 2, row 4 leads to node 3 and slot 0, the first derivative at the end of the piece.
        const std::size_t node = piece + row / 3, slot = row % 3 - 1;
        if (_Nodes[node].IsFixed[slot]) continue;
        // Whatever is known, a point or a fixed derivative, moves to the right side with its sign
        // turned. The diagonal block is summed, because the pieces before and after a node both
        // add to it, whereas a node and its successor share one piece, so that a plain assignment
        // does for next. The block towards the previous node is skipped: it is the transpose of
        // that node's next.
        for (std::size_t column = 0; column < 6; column++) {
          const double weight = GetWeight(piece, row, column);
          const std::size_t other = piece + column / 3;
          if (column % 3 == 0 || _Nodes[other].IsFixed[column % 3 - 1])
            AddScaled(right[node][slot], GetValue(piece, column), -weight);
          else if (other == node)
            diagonal[node][slot][column % 3 - 1] += weight;
          else if (other > node)
            next[node][slot][column % 3 - 1] = weight;
        }
      }
    for (std::size_t node = 0; node < count; node++)
      for (const std::size_t slot : {0u, 1u})
        if (_Nodes[node].IsFixed[slot]) {
          // A fixed value gets the equation "itself = its value". Its influence on the free ones
          // is on their right sides already, so it stays uncoupled and the matrix symmetric.
          diagonal[node][slot][slot] = 1;
          right[node][slot] = _Nodes[node].Values[slot];
        }

    std::vector<Block> inverse(count);
    for (std::size_t node = 0; node < count; node++) {
      if (node > 0)
        for (const std::size_t row : {0u, 1u})
          for (const std::size_t i : {0u, 1u})
            for (const std::size_t j : {0u, 1u}) {
              // The swapped indices of next[node - 1] read it as its transpose, the block from
              // this node back to the previous one. Both inverse and right of the previous node
              // must be finished by now, hence the order of the nodes.
              const double factor = next[node - 1][i][row] * inverse[node - 1][i][j];
              AddScaled(right[node][row], right[node - 1][j], -factor);
              for (const std::size_t column : {0u, 1u}) diagonal[node][row][column] -= factor * next[node - 1][j][column];
            }
      inverse[node] = Invert(diagonal[node]);
    }
    // Backwards, because each node needs the final values of its successor. Where that one is
    // fixed, next holds zeros, so its value isn't counted a second time.
    for (std::size_t node = count; node-- > 0;) {
      if (node + 1 < count)
        for (const std::size_t row : {0u, 1u})
          for (const std::size_t column : {0u, 1u})
            AddScaled(right[node][row], _Nodes[node + 1].Values[column], -next[node][row][column]);
      for (const std::size_t row : {0u, 1u}) {
        // Keeps an imposed value to the last bit instead of passing it through the rounding of the
        // solution.
        if (_Nodes[node].IsFixed[row]) continue;
        _Nodes[node].Values[row] = {};
        for (const std::size_t column : {0u, 1u})
          AddScaled(_Nodes[node].Values[row], right[node][column], inverse[node][row][column]);
      }
    }
  }

  // The first and last point are one. Its derivatives are held, and all others found as they answer to them; what makes the
  // energy least at the joint too then follows for it.
  void SolveClosed() {
    Derivatives &first = _Nodes.front(), &last = _Nodes.back();
    const std::array<bool, 2> isFixed = first.IsFixed;
    for (const std::size_t slot : {0u, 1u})
      if (!isFixed[slot]) {
        first.Values[slot] = {};
        // Stands for an unknown: the coordinates are zero and a 1 marks the unknown's own column,
        // 3 for the first derivative and 4 for the second. Solve then carries these columns along,
        // and each node ends up with its value for zero unknowns plus its change for a unit of
        // each.
        first.Values[slot][highestDimension + slot] = 1;
      }
    first.IsFixed = {true, true};
    // Both ends must hold the same rows, flags included, so that one pair of unknowns describes
    // the joint from either side.
    last = first;
    Solve();
    std::array<Row, 2> slope{};
    for (const std::size_t slot : {0u, 1u})
      for (std::size_t column = 0; column < 6; column++) {
        // The derivative of the energy by the joint's own values. The joint is the start of the
        // first piece (rows 1 and 2) and the end of the last (rows 4 and 5), so both contributions
        // are added.
        AddScaled(slope[slot], GetValue(0, column), GetWeight(0, slot + 1, column));
        const std::size_t end = _Nodes.size() - 2;
        AddScaled(slope[slot], GetValue(end, column), GetWeight(end, slot + 4, column));
      }
    // The slope has to vanish: its coordinate part plus its unknown columns times the unknowns is
    // zero. A slot imposed at the joint has no unknown; a row and column of the unit matrix keep
    // the block invertible and leave the other slot alone.
    Block equations{};
    for (const std::size_t row : {0u, 1u})
      for (const std::size_t column : {0u, 1u})
        equations[row][column] = isFixed[row] || isFixed[column] ? row == column : slope[row][highestDimension + column];
    const Block inverse = Invert(equations);
    for (Derivatives& node : _Nodes)
      for (Row& value : node.Values)
        for (const std::size_t slot : {0u, 1u}) {
          // Puts the solved unknowns, minus the inverse times the slope, into each value by its
          // own answer to them. At the joint the coordinates were zero and the answer 1, so the
          // unknown itself comes out. Only coordinates are changed; the two extra columns keep
          // their numbers and aren't read afterwards.
          const double answer = value[highestDimension + slot];
          if (isFixed[slot]) continue;
          for (const std::size_t row : {0u, 1u})
            if (!isFixed[row])
              for (std::size_t i = 0; i < highestDimension; i++) value[i] -= answer * inverse[slot][row] * slope[row][i];
        }
  }

 private:
  double GetWeight(std::size_t iPiece, std::size_t iRow, std::size_t iColumn) const {
    // On a piece of length h the third derivative brings h^-3, a first derivative h and a second
    // h², and the integral one more h. That makes h^(a + b - 5) for orders a and b, and
    // lengthPower adds 2. Two points thus weigh by h^-3, two second derivatives by h.
    const double length = _Parameters[iPiece + 1] - _Parameters[iPiece];
    return energy[iRow][iColumn] * std::pow(length, static_cast<int>(iRow % 3 + iColumn % 3) - degree + lengthPower);
  }
  const Row& GetValue(std::size_t iPiece, std::size_t iColumn) const {
    const std::size_t node = iPiece + iColumn / 3;
    return iColumn % 3 == 0 ? _Points[node] : _Nodes[node].Values[iColumn % 3 - 1];
  }

  // References only: the vectors must outlive this object, and the solution is written straight
  // into the caller's nodes.
  const std::vector<Row>& _Points;
  const std::vector<double>& _Parameters;
  std::vector<Derivatives>& _Nodes;
};

using Pole = std::array<double, highestDimension>;
Pole Combine(const double* iPoint, const double* iFirst, double iFirstFactor, const double* iSecond, double iSecondFactor,
             int iDimension) {
  Pole pole{};
  for (int i = 0; i < iDimension; i++)
    pole[static_cast<std::size_t>(i)] = iPoint[i] + iFirstFactor * iFirst[i] + iSecondFactor * iSecond[i];
  return pole;
}

// Knots are triple between the pieces: the curve is smooth to its second derivative there.
struct QuinticSpline {
  // Writes the poles from left to right, as the engine expects them: 3 for each piece and 3 more.
  // Three pieces give 12 poles, which fits the multiplicities 6, 3, 3, 6 less degree + 1.
  explicit QuinticSpline(const ZorQuinticInterpolation& iCurve, const ZorMathSetOfPointsND& iPoints)
      : Knots(1, iPoints.GetNumberOfPoints()), Multiplicities(1, iPoints.GetNumberOfPoints()) {
    const int dimension = iPoints.GetDimension(), pieces = iPoints.GetNumberOfPoints() - 1;
    const std::vector<double>& params = iCurve.GetParameters();
    const auto pole = [&](int node, double first, double second) {
      return Combine(iPoints.GetPoint(node), iCurve.GetTangents().GetPoint(node), first,
                     iCurve.GetSecondDerivatives().GetPoint(node), second, dimension);
    };
    for (int piece = 0; piece < pieces; piece++) {
      const double from = params[static_cast<std::size_t>(piece)], to = params[static_cast<std::size_t>(piece) + 1];
      const double length = to - from;
      if (piece == 0) {
        Poles.push_back(pole(0, 0, 0));
        Poles.push_back(pole(0, length / 5, 0));
      }
      // These are the inner Bézier points of the piece, two from each end. With triple knots they
      // are poles of the whole spline as well; the Bézier points next to an inner joint aren't,
      // and one common pole replaces them and the joint.
      Poles.push_back(pole(piece, 2 * length / 5, length * length / 20));
      Poles.push_back(pole(piece + 1, -2 * length / 5, length * length / 20));
      if (piece + 1 == pieces) {
        Poles.push_back(pole(piece + 1, -length / 5, 0));
        Poles.push_back(pole(piece + 1, 0, 0));
      } else {
        // Of both pieces at once: the later end of the next one is the last argument of the blossom.
        const double following = params[static_cast<std::size_t>(piece) + 2] - to;
        // Measured from the joint, the arguments of the blossom are -length, 0, 0, 0 and
        // following. Their sum over 5 goes with the tangent, the sum of their products in pairs
        // over 20 with the second derivative. Lengths 2 and 1 give -0.2 and -0.1; between equal
        // pieces the tangent drops out.
        Poles.push_back(pole(piece + 1, (following - length) / 5, -length * following / 20));
      }
    }
    for (int node = 0; node <= pieces; node++) {
      Knots(node + 1) = params[static_cast<std::size_t>(node)];
      Multiplicities(node + 1) = node == 0 || node == pieces ? degree + 1 : 3;
    }
  }
  std::vector<Pole> Poles;
  TColStd_Array1OfReal Knots;
  TColStd_Array1OfInteger Multiplicities;
};

double NormOf(const double* iVector, int iDimension) {
  double square = 0;
  for (int i = 0; i < iDimension; i++) square += iVector[i] * iVector[i];
  return std::sqrt(square);
}
double Product(const double* iFirst, const double* iSecond, int iDimension) {
  return std::inner_product(iFirst, iFirst + iDimension, iSecond, 0.0);
}
void SetScaled(ZorMathSetOfPointsND& ioSet, int iPoint, const double* iVector, double iFactor) {
  // The copy allows iVector to point into ioSet itself, as it does when Run rescales a vector in
  // place.
  Pole scaled{};
  for (int i = 0; i < ioSet.GetDimension(); i++) scaled[static_cast<std::size_t>(i)] = iFactor * iVector[i];
  ioSet.SetPoint(iPoint, scaled.data());
}
Pole GetChord(const ZorMathSetOfPointsND& iPoints, int iFrom) {
  Pole chord{};
  for (int i = 0; i < iPoints.GetDimension(); i++)
    chord[static_cast<std::size_t>(i)] = iPoints.GetPoint(iFrom + 1)[i] - iPoints.GetPoint(iFrom)[i];
  return chord;
}

}  // namespace

ZorQuinticInterpolation::ZorQuinticInterpolation(const ZorMathSetOfPointsND& iPoints, const double* iParameters,
                                                 const ZorMathSetOfPointsND* iTangents,
                                                 const ZorMathSetOfPointsND* iSecondDerivatives, const int* iKinds)
    : _Points(iPoints), _Tangents(iPoints.GetDimension()), _Seconds(iPoints.GetDimension()) {
  const int dimension = _Points.GetDimension();
  const auto holds = [&](const ZorMathSetOfPointsND* set, int point) {
    return set && set->GetDimension() == dimension && point < set->GetNumberOfPoints();
  };
  constexpr double none[highestDimension] = {};
  double length = 0;
  for (int point = 0; point < Count(); point++) {
    int kind = iKinds ? iKinds[point] : Free;
    // The order matters: a missing second derivative leaves the tangent, but a missing or zero
    // tangent then frees the point altogether, even if a second derivative was given for it.
    if (kind == TangentAndCurvature && !holds(iSecondDerivatives, point)) kind = Tangent;
    if (kind != Free && (!holds(iTangents, point) || NormOf(iTangents->GetPoint(point), dimension) == 0)) kind = Free;
    _Kinds.push_back(kind);
    _Tangents.AddPoint(kind == Free ? none : iTangents->GetPoint(point));
    _Seconds.AddPoint(kind == TangentAndCurvature ? iSecondDerivatives->GetPoint(point) : none);
    // The length so far, before this point's own chord is added: points (0, 0), (3, 4) and (3, 10)
    // get 0, 5 and 11.
    _Parameters.push_back(iParameters ? iParameters[point] : length);
    if (point + 1 < Count()) length += NormOf(GetChord(_Points, point).data(), dimension);
  }
  _IsTangentDirection.assign(_Kinds.size(), false);
  _IsCurvatureDirection.assign(_Kinds.size(), false);
}

// A null array brings back the lengths as given. Otherwise it needs an entry for each point.
// SetPeriodic copies the first point's flag to the last, so a later call sets the last one apart
// again.
void ZorQuinticInterpolation::SetTangentNorms(const int* iFlags) {
  for (std::size_t point = 0; point < _Kinds.size(); point++) _IsTangentDirection[point] = iFlags && iFlags[point] == 0;
}
void ZorQuinticInterpolation::SetCurvatureNorms(const int* iFlags) {
  for (std::size_t point = 0; point < _Kinds.size(); point++) _IsCurvatureDirection[point] = iFlags && iFlags[point] == 0;
}

int ZorQuinticInterpolation::SetPeriodic() {
  Pole gap{};
  for (int i = 0; i < _Points.GetDimension(); i++)
    gap[static_cast<std::size_t>(i)] = _Points.GetPoint(Count() - 1)[i] - _Points.GetPoint(0)[i];
  if (Count() < 4 || NormOf(gap.data(), _Points.GetDimension()) > ZorGetDefaultTolerance().Length()) return 0;
  // From here on the two ends agree exactly, not just within the tolerance, and what was imposed
  // at the last point gives way to what the first has. Run depends on it, as it closes the curve
  // with one set of joint values.
  _Points.SetPoint(Count() - 1, _Points.GetPoint(0));
  _Tangents.SetPoint(Count() - 1, _Tangents.GetPoint(0));
  _Seconds.SetPoint(Count() - 1, _Seconds.GetPoint(0));
  _Kinds.back() = _Kinds.front();
  _IsTangentDirection.back() = _IsTangentDirection.front();
  _IsCurvatureDirection.back() = _IsCurvatureDirection.front();
  _IsPeriodic = true;
  return 1;
}

// A tangent of which only the direction is given is as long as on the circle that leaves along it and meets the next point.
double ZorQuinticInterpolation::EstimateSpeed(int iPoint) const {
  constexpr double widestAngle = 2 * ZorPI / 3;
  const int dimension = _Points.GetDimension(), pieces = Count() - 1;
  const double* const tangent = _Tangents.GetPoint(iPoint);
  double speed = 0;
  int neighbours = 0;
  for (int piece : {iPoint - 1, iPoint}) {
    // At the joint the neighbour lies at the other end: with 5 pieces, -1 becomes 4 and 5 becomes
    // 0. An open curve skips such pieces, and its end points have one neighbour.
    if (_IsPeriodic) piece = (piece + pieces) % pieces;
    if (piece < 0 || piece >= pieces) continue;
    const Pole chord = GetChord(_Points, piece);
    const double length = NormOf(chord.data(), dimension);
    const double cosine = Product(chord.data(), tangent, dimension) / (length * NormOf(tangent, dimension));
    // Rounding may take the cosine slightly past 1, where acos has no value, hence the clamp. The
    // limit of 120 degrees keeps the ratio below at 2.42 or less; it would grow without bound
    // towards 180.
    const double angle = std::min(std::acos(std::clamp(cosine, -1.0, 1.0)), widestAngle);
    const auto at = static_cast<std::size_t>(piece);
    // A circle that leaves at this angle to the chord has an arc of chord times angle /
    // sin(angle), and arc over parameter step is the speed. For a quarter of the unit circle,
    // chord 1.414 and 45 degrees, the arc is 1.571. At angle zero the quotient would be 0 / 0, so
    // 1 stands in.
    speed += length / (_Parameters[at + 1] - _Parameters[at]) * (angle > 1e-6 ? angle / std::sin(angle) : 1);
    neighbours++;
  }
  return speed / neighbours;
}

int ZorQuinticInterpolation::Run() {
  for (int point = 0; point + 1 < Count(); point++) {
    const auto at = static_cast<std::size_t>(point);
    // Written as "not greater" so that a NaN is refused too, which "less or equal" would let pass.
    if (!(_Parameters[at + 1] - _Parameters[at] > nearestKnots) ||
        !(NormOf(GetChord(_Points, point).data(), _Points.GetDimension()) > nearestKnots))
      ZorRaise(ZorErrors::TopOpInInvalidOperator);
  }
  const int dimension = _Points.GetDimension();
  const auto isFinite = [&](const ZorMathSetOfPointsND& vectors, int point) {
    return std::isfinite(NormOf(vectors.GetPoint(point), dimension));
  };
  for (int point = 0; point < Count(); point++)
    if (_Kinds[static_cast<std::size_t>(point)] != Free && !(isFinite(_Tangents, point) && isFinite(_Seconds, point)))
      ZorRaise(ZorErrors::TopOpInInvalidOperator);
  std::vector<int> kinds = _Kinds;
  for (int point = 0; point < Count(); point++) {
    const auto at = static_cast<std::size_t>(point);
    if (kinds[at] == Free || !_IsTangentDirection[at]) continue;
    const double factor = EstimateSpeed(point) / NormOf(_Tangents.GetPoint(point), dimension);
    SetScaled(_Tangents, point, _Tangents.GetPoint(point), factor);
    // The second derivative goes with the square of the factor, as under a change of parameter, so
    // the curvature stays. Tangent (2, 0) with (0, 4) has curvature 1, and so has (1, 0) with (0,
    // 1).
    SetScaled(_Seconds, point, _Seconds.GetPoint(point), factor * factor);
    _IsTangentDirection[at] = false;  // it has its length now, for another run too
  }

  // The strength of a bend whose direction alone is given is the one that the curve takes there by itself.
  const ZorMathSetOfPointsND imposed = _Seconds;
  const auto isBendOpen = [&](int point) {
    return _Kinds[static_cast<std::size_t>(point)] == TangentAndCurvature &&
           _IsCurvatureDirection[static_cast<std::size_t>(point)];
  };
  bool isAnyOpen = false;
  for (int point = 0; point < Count(); point++)
    if (isBendOpen(point)) {
      kinds[static_cast<std::size_t>(point)] = Tangent;
      isAnyOpen = true;
    }
  Solve(kinds);
  if (!isAnyOpen) return 0;
  for (int point = 0; point < Count(); point++) {
    const double *const wanted = imposed.GetPoint(point), *const found = _Seconds.GetPoint(point);
    const double norm = NormOf(wanted, dimension);
    // A zero vector gives no direction. The second derivative found by the first Solve stays in
    // place there and is then held by the second one.
    if (!isBendOpen(point) || norm == 0) continue;
    constexpr double leastShare = 0.1;  // where it would bend the other way
    // The part of the found vector along the wanted direction, but at least a tenth of its length.
    // Wanted (0, 2) and found (3, 4) give strength 4; found (3, -4) gives 0.5 instead of -4.
    const double strength = std::max(Product(wanted, found, dimension) / norm, leastShare * NormOf(found, dimension));
    SetScaled(_Seconds, point, wanted, strength / norm);
  }
  // The strengths are settled, so all imposed kinds hold now, and the free derivatives adapt to
  // the bends. Clearing the flags afterwards makes another Run take these vectors as they are.
  Solve(_Kinds);
  for (int point = 0; point < Count(); point++)
    if (isBendOpen(point)) _IsCurvatureDirection[static_cast<std::size_t>(point)] = false;
  return 0;
}

void ZorQuinticInterpolation::Solve(const std::vector<int>& iKinds) {
  const int dimension = _Points.GetDimension();
  const auto toRow = [&](const double* vector) {
    // Starts from zeros, so the two extra columns are empty for everything but the unknowns that
    // SolveClosed marks there.
    Row row{};
    std::copy(vector, vector + dimension, row.begin());
    return row;
  };
  std::vector<Row> points;
  std::vector<Derivatives> nodes;
  for (int point = 0; point < Count(); point++) {
    const int kind = iKinds[static_cast<std::size_t>(point)];
    points.push_back(toRow(_Points.GetPoint(point)));
    nodes.push_back(
        {{toRow(_Tangents.GetPoint(point)), toRow(_Seconds.GetPoint(point))}, {kind != Free, kind == TangentAndCurvature}});
  }
  // Any parabola through two points alone would do: a straight line it is.
  if (Count() == 2 && iKinds[0] == Free && iKinds[1] == Free) {
    // The chord over the parameter step is the constant speed of the line. _Seconds needs no
    // change, since it's zero at free points from the constructor on.
    SetScaled(_Tangents, 0, GetChord(_Points, 0).data(), 1 / (_Parameters[1] - _Parameters[0]));
    _Tangents.SetPoint(1, _Tangents.GetPoint(0));
    return;
  }
  SmoothestCurve curve(points, _Parameters, nodes);
  _IsPeriodic ? curve.SolveClosed() : curve.Solve();
  for (int point = 0; point < Count(); point++) {
    const Derivatives& node = nodes[static_cast<std::size_t>(point)];
    _Tangents.SetPoint(point, node.Values[0].data());
    _Seconds.SetPoint(point, node.Values[1].data());
  }
}

ZorCurve* ZorQuinticInterpolation::CreateCurve(ZorGeoFactory* iFactory) const {
  if (_Points.GetDimension() != 3) return nullptr;
  ZorCurve* created = nullptr;
  CallEngine("interpolated curve", [&] {
    const QuinticSpline spline(*this, _Points);
    TColgp_Array1OfPnt poles(1, static_cast<int>(spline.Poles.size()));
    for (int i = 1; i <= poles.Length(); i++) {
      const Pole& pole = spline.Poles[static_cast<std::size_t>(i) - 1];
      poles(i) = gp_Pnt(pole[0], pole[1], pole[2]);
    }
    created =
        iFactory->CreateEngineCurve(MakeEngineRef(new Geom_BSplineCurve(poles, spline.Knots, spline.Multiplicities, degree)),
                                    {_Parameters.front(), _Parameters.back()});
  });
  return created;
}

ZorPCurve* ZorQuinticInterpolation::CreatePCurve(ZorSurface* iSurface) const {
  if (_Points.GetDimension() != 2) return nullptr;
  ZorPCurve* created = nullptr;
  CallEngine("interpolated curve on a surface", [&] {
    const QuinticSpline spline(*this, _Points);
    TColgp_Array1OfPnt2d poles(1, static_cast<int>(spline.Poles.size()));
    for (int i = 1; i <= poles.Length(); i++) {
      const Pole& pole = spline.Poles[static_cast<std::size_t>(i) - 1];
      // The points are in the surface's scaled parameters, the engine's curve in unscaled ones.
      poles(i) = gp_Pnt2d(pole[0] / iSurface->GetScaleU(), pole[1] / iSurface->GetScaleV());
    }
    created = iSurface->GetFactory()->CreateEnginePCurve(
        MakeEngineRef(new Geom2d_BSplineCurve(poles, spline.Knots, spline.Multiplicities, degree)), iSurface,
        {_Parameters.front(), _Parameters.back()});
  });
  return created;
}

ZorQuinticInterpolation* ZorCreateCrvQuinticInterpolation(ZorSoftwareConfiguration*, const ZorMathSetOfPointsND* iPoints,
                                                          const double* iParameters, const ZorMathSetOfPointsND* iTangents,
                                                          const ZorMathSetOfPointsND* iSecondDerivatives, const int* iKinds,
                                                          int iSkill) {
  // Pole and Row have room for three coordinates, so sets of a higher dimension are refused before
  // anything is copied.
  if (!iPoints || iPoints->GetNumberOfPoints() < 2 || iPoints->GetDimension() > highestDimension) return nullptr;
  auto interpolation = std::make_unique<ZorQuinticInterpolation>(*iPoints, iParameters, iTangents, iSecondDerivatives, iKinds);
  // With another skill the caller can still set flags or close the curve, and then has to call
  // Run. The unique pointer frees the object should Run throw.
  if (iSkill == 0) interpolation->Run();
  return interpolation.release();
}
