#include "math/ZorMathVector.h"

#include "math/ZorMathConstants.h"

namespace {

constexpr double ParallelSquareSine = 1e-12;

}  // namespace

int ZorMathVector::IsParallel(const ZorMathVector& iOther) const {
  return (*this ^ iOther).SquareNorm() <= ParallelSquareSine * SquareNorm() * iOther.SquareNorm();
}

// The arc cosine would lose half the digits near 0 and pi.
double ZorMathVector::GetAngleTo(const ZorMathVector& iOther) const {
  return std::atan2((*this ^ iOther).Norm(), *this * iOther);
}

double ZorMathVector::GetAngleTo(const ZorMathVector& iOther, const ZorMathVector& iAxis) const {
  if (iAxis == ZorMathVector()) return GetAngleTo(iOther);
  const double sine = iAxis.Norm() * (iAxis * (*this ^ iOther));
  const double cosine = (iAxis ^ *this) * (iAxis ^ iOther);
  const double angle = std::atan2(sine, cosine);
  if (angle >= 0) return angle;
  // A turn of almost nothing backwards would round to a full one.
  return angle + Zor2PI < Zor2PI ? angle + Zor2PI : 0;
}

int ZorMathVector2D::IsParallel(const ZorMathVector2D& iOther) const {
  const double cross = *this ^ iOther;
  return cross * cross <= ParallelSquareSine * SquareNorm() * iOther.SquareNorm();
}

double ZorMathVector2D::GetAngleTo(const ZorMathVector2D& iOther) const {
  return std::atan2(std::abs(*this ^ iOther), *this * iOther);
}
