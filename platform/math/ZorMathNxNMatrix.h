#pragma once

#include <vector>

#include "system/ZorExport.h"

// What came of a numerical operation.
enum ZorMathDiagnostic : int { ZorMathOK = 0, ZorMathSingularSystem = 5, ZorMathFailure = 9 };

// The matrix of a small system of equations. Each equation and each unknown may have a unit of its own.
class ZorPlatformAPI ZorMathNxNMatrix {
 public:
  explicit ZorMathNxNMatrix(int iSize);
  void SetCoef(int iRow, int iColumn, double iValue) { _Coefs[At(iRow, iColumn)] = iValue; }  // both from 0
  double GetCoef(int iRow, int iColumn) const { return _Coefs[At(iRow, iColumn)]; }
  int GetSize() const { return _Size; }

  // Replaces the right-hand side by the solution. A singular system leaves it as it is.
  ZorMathDiagnostic Solve(double* ioValues) const;
  // Also for singular systems: of all that come nearest to solving it, the shortest answer.
  ZorMathDiagnostic SolveShortest(double* ioValues) const;

 private:
  std::size_t At(int iRow, int iColumn) const { return static_cast<std::size_t>(iRow * _Size + iColumn); }
  int _Size;
  std::vector<double> _Coefs;
};
