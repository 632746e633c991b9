/*
 * Sets up and solves the Newton system for half the squared distance between two moving points.
 * The constructor fills slopes and matrix, variables of the first point before those of the
 * second; FindStep solves them and damps a step that leads the wrong way.
 */
#include "ZorPairSystem.h"

#include <algorithm>
#include <functional>

ZorPairSystem::ZorPairSystem(const ZorMovingPoint& iFirst, const ZorMovingPoint& iSecond)
    : _FirstSize(iFirst.Freedom), _Matrix(iFirst.Freedom + iSecond.Freedom) {
  const ZorMathVector apart = iSecond.Point - iFirst.Point;
  for (const ZorMovingPoint* point : {&iFirst, &iSecond}) {
    const double sense = point == &iFirst ? -1 : 1;  // in the difference of the points
    const int begin = _Size;
    for (int number = 0; number < point->Freedom; number++, _Size++) {
      // With the first point at 0 moving along x and a fixed second at 3, the slope is -3 and the
      // matrix 1, so the step is 3.
      _Tangents[_Size] = point->First[number] * sense;
      _Slopes[_Size] = _Tangents[_Size] * apart;
      for (int other = 0; other < point->Freedom; other++)
        _Matrix.SetCoef(_Size, begin + other, point->Second[number][other] * apart * sense);
    }
  }
  for (int row = 0; row < _Size; row++)
    for (int column = 0; column < _Size; column++)
      _Matrix.SetCoef(row, column, _Matrix.GetCoef(row, column) + _Tangents[row] * _Tangents[column]);
}

ZorMathDiagnostic ZorPairSystem::Solve(bool iTakesShortest, double (&oStep)[4]) const {
  std::fill_n(oStep, 4, 0.0);
  std::transform(_Slopes, _Slopes + _Size, oStep, std::negate());
  return iTakesShortest ? _Matrix.SolveShortest(oStep) : _Matrix.Solve(oStep);
}

ZorMathDiagnostic ZorPairSystem::FindStep(double iSecondSense, bool iTakesShortest, double (&oStep)[4]) const {
  const ZorMathDiagnostic diagnostic = Solve(iTakesShortest, oStep);
  if (diagnostic != ZorMathOK) return diagnostic;
  // A negative second sense makes a growing distance the right way for the second point's
  // variables.
  const auto senseOf = [&](int variable) { return variable < _FirstSize ? 1 : iSecondSense; };
  const auto leadsAway = [&] {
    double rise = 0;
    for (int i = 0; i < _Size; i++) rise += senseOf(i) * oStep[i] * _Slopes[i];
    return rise > 0;
  };
  constexpr double MostDamping = 1e6;
  // At most 14 tries, each damping the original matrix, so the dampings do not add up.
  for (double damping = 0.01; leadsAway() && damping < MostDamping; damping *= 4) {
    ZorPairSystem damped = *this;
    for (int i = 0; i < _Size; i++)
      damped._Matrix.SetCoef(i, i, _Matrix.GetCoef(i, i) + senseOf(i) * damping * _Tangents[i].SquareNorm());
    damped.Solve(true, oStep);
  }
  return ZorMathOK;
}
