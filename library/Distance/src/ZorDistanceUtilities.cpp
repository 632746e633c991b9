/*
 * Small geometric helpers for the distance operators: tests of size and planarity, creation of
 * points on cells, and relations of lines and planes. The relations return false for nearly
 * parallel input and then leave their results untouched. Their angle is compared with a sine,
 * which presumes directions and normals of length one.
 */
#include "ZorDistanceUtilities.h"

#include "topology/ZorBodyTable.h"

bool ZorDistanceUtilities::IsInModel(const ZorGeoFactory* iFactory, const ZorMathPoint& iPoint) {
  return std::max({std::abs(iPoint.X), std::abs(iPoint.Y), std::abs(iPoint.Z)}) <= iFactory->GetModelSize();
}

bool ZorDistanceUtilities::IsUnbounded(const ZorCell* iCell) {
  const ZorMathBox& box = iCell->GetBoundingBox();
  return !box.IsEmpty() && box.GetLow().DistanceTo(box.GetHigh()) > 2 * iCell->GetFactory()->GetModelSize();
}

// A body without faces counts as planar, as all_of holds for an empty range.
bool ZorDistanceUtilities::IsPlanar(const ZorBody* iBody) {
  return std::ranges::all_of(iBody->GetTable().Faces(),
                             [](const ZorFace* face) { return dynamic_cast<const ZorPlane*>(face->GetSurface()) != nullptr; });
}

ZorListPtrZorCell ZorDistanceUtilities::CellsOf(const ZorDomain* iDomain) {
  ZorListPtrZorCell cells;
  // Positions in a domain count from 1.
  for (int position = 1; position <= iDomain->GetNumberOfCells(); position++) cells.Append(iDomain->GetCell(position));
  return cells;
}

// The point is tied to the surface or curve of its cell where there is one. For a vertex the plain
// coordinates are used.
ZorPoint* ZorDistanceUtilities::CreatePoint(ZorGeoFactory* iFactory, const ZorDistancePointOnCell& iSite) {
  if (const auto* const face = dynamic_cast<const ZorFace*>(iSite.Cell))
    return iFactory->CreatePoint(face->GetSurface(), iSite.GetSurParam());
  if (const auto* const edge = dynamic_cast<const ZorEdge*>(iSite.Cell))
    return iFactory->CreatePoint(edge->GetEdgeCurve(), edge->GetEdgeCurve()->CreateParam(iSite.Param[0]));
  return iFactory->CreatePoint(iSite.Point);
}

// The angle that moves a point by one resolution across the diagonal of a cube reaching the model
// size both ways along each axis. Resolution 0.001 and size 1000 give 0.001 / 3464, about 2.9e-7.
double ZorDistanceUtilities::GetAngleTolerance(const ZorGeoFactory* iFactory) {
  return iFactory->GetResolution() / (2 * ZorSQRT3 * iFactory->GetModelSize());
}

bool ZorDistanceUtilities::LineLineDistance(const ZorMathLine& iFirst, const ZorMathLine& iSecond, double iAngle, double& oFirst,
                                            double& oSecond) {
  const ZorMathVector normal = iFirst.GetDirection() ^ iSecond.GetDirection(), apart = iSecond.GetOrigin() - iFirst.GetOrigin();
  const double square = normal.SquareNorm();
  if (square < iAngle * iAngle) return false;
  // For the x axis and a line through (3, -2, 5) along y, the normal is (0, 0, 1) and this gives
  // 3; the projection below then gives 2, the point (3, 0, 5).
  oFirst = (apart ^ iSecond.GetDirection()) * normal / square;
  oSecond = (iFirst.EvalPoint(oFirst) - iSecond.GetOrigin()) * iSecond.GetDirection();  // exact also for poor firsts
  return true;
}

bool ZorDistanceUtilities::PlaneLineRelation(const ZorMathPlane& iPlane, const ZorMathLine& iLine, double iAngle,
                                             double& oParam) {
  const double rise = iLine.GetDirection() * iPlane.GetNormal();
  if (std::abs(rise) < iAngle) return false;
  // With the plane at height 10 above the line's origin and a rise of 0.5, the parameter is 20.
  oParam = (iPlane.GetOrigin() - iLine.GetOrigin()) * iPlane.GetNormal() / rise;
  return true;
}

bool ZorDistanceUtilities::PlanePlaneIntersection(const ZorMathPlane& iFirst, const ZorMathPlane& iSecond, double iAngle,
                                                  ZorMathLine& oLine) {
  const ZorMathVector along = iFirst.GetNormal() ^ iSecond.GetNormal(), across = along ^ iFirst.GetNormal();
  if (along.SquareNorm() < iAngle * iAngle) return false;
  const double offset = (iSecond.GetOrigin() - iFirst.GetOrigin()) * iSecond.GetNormal();
  // Moving along across stays in the first plane. Its product with the second normal equals the
  // square of along, so this quotient is just the way to the second plane.
  oLine = ZorMathLine(iFirst.GetOrigin() + across * (offset / along.SquareNorm()), along);
  return true;
}
