/*
 * Computes the way back of a transformation that only defines its forward direction, by Newton
 * steps. FindOrigin starts at the image itself and corrects the point by what Solve makes of the
 * remaining miss, until Eval lands close enough. The public operations use it and write their
 * outputs only after success.
 */
#include "geometry/ZorQelTransfo2D.h"

#include <cmath>
#include <optional>

#include "math/ZorMathPoint.h"

// Of the way back: how near the image comes, as a part of the resolution and of the coordinates.
static constexpr double GoodEnough = 1e-7, Relative = 1e-13;
static constexpr int MostSteps = 50;
// A step that doesn't come nearer is halved, down to that part.
static constexpr double SmallestPart = 1e-3;

namespace {

using Transfo = ZorQelTransfo2D;
using Point = ZorMathPoint2D;
using Vector = ZorMathVector2D;

std::optional<Point> Eval(const Transfo& iTransfo, const Point& iPoint) {
  double u = 0, v = 0, unused = 0;
  return iTransfo.Eval(iPoint.X, iPoint.Y, 1, 0, 0, u, v, unused, unused) == 0 ? std::optional(Point(u, v)) : std::nullopt;
}

// The vector at the point whose image is given.
std::optional<Vector> Solve(const Transfo& iTransfo, const Point& iPoint, const Vector& iImage) {
  double unused = 0;
  Vector byU, byV;
  if (iTransfo.Eval(iPoint.X, iPoint.Y, 2, 1, 0, unused, unused, byU.X, byU.Y) != 0 ||
      iTransfo.Eval(iPoint.X, iPoint.Y, 2, 0, 1, unused, unused, byV.X, byV.Y) != 0)
    return std::nullopt;
  // The images of the two unit vectors are the columns of a matrix, inverted by Cramer's rule:
  // columns (2, 0) and (1, 4) have the determinant 8, and the image (3, 4) comes from (1, 1).
  const double turn = byU.X * byV.Y - byU.Y * byV.X;
  // Written with a negation so that NaN is refused as well.
  if (!(std::abs(turn) > 1e-12)) return std::nullopt;
  return Vector((iImage.X * byV.Y - iImage.Y * byV.X) / turn, (iImage.Y * byU.X - iImage.X * byU.Y) / turn);
}

std::optional<Point> FindOrigin(const Transfo& iTransfo, const Point& iImage) {
  // The relative part keeps the goal within reach of rounding far out: at (1e6, 1e6) it adds 2e-7.
  const double tolerance = GoodEnough * iTransfo.GetTolerance().Length() + Relative * (std::abs(iImage.X) + std::abs(iImage.Y));
  Point point = iImage;
  std::optional<Point> image = Eval(iTransfo, point);
  for (int step = 0; step < MostSteps && image; step++) {
    const Vector miss = iImage - *image;
    if (miss.Norm() <= tolerance) return point;
    const std::optional<Vector> way = Solve(iTransfo, point, miss);
    if (!way) break;
    for (double part = 1;; part /= 2) {
      const Point next = point + *way * part;
      image = Eval(iTransfo, next);
      // The eleventh try, 1/1024 of the step, is taken even if it comes no nearer; without an
      // image there, the outer loop ends.
      if (part > SmallestPart && (!image || (iImage - *image).Norm() >= miss.Norm())) continue;
      point = next;
      break;
    }
  }
  return std::nullopt;
}

}  // namespace

int ZorQelTransfo2D::ReverseEvalPoint(double iU, double iV, double& oU, double& oV) const {
  const std::optional<Point> origin = FindOrigin(*this, {iU, iV});
  if (!origin) return 1;
  oU = origin->X;
  oV = origin->Y;
  return 0;
}

int ZorQelTransfo2D::ReverseEvalFirstDeriv(double iU, double iV, double iDU, double iDV, double& oDU, double& oDV) const {
  double u = 0, v = 0;
  return ReverseEval(iU, iV, 2, iDU, iDV, u, v, oDU, oDV);
}

int ZorQelTransfo2D::ReverseEval(double iU, double iV, int, double iDU, double iDV, double& oU, double& oV, double& oDU,
                                 double& oDV) const {
  const std::optional<Point> origin = FindOrigin(*this, {iU, iV});
  if (!origin) return 1;
  Vector vector;
  // A zero vector needs no solution, so the point alone can be found even where the matrix can't
  // be inverted.
  if (iDU != 0 || iDV != 0) {
    const std::optional<Vector> found = Solve(*this, *origin, {iDU, iDV});
    if (!found) return 1;
    vector = *found;
  }
  oU = origin->X;
  oV = origin->Y;
  oDU = vector.X;
  oDV = vector.Y;
  return 0;
}
