/*
 * Decides whether two points on poly-lines can form a couple, by four tests for different shapes.
 * Each test rejects by distances and angles and, on success, puts into the verdict a signed grade
 * that tells how far the points are shifted along the lines. Grade is written only on success,
 * while ChecksSides may already be set when a test returns false.
 */
#include <algorithm>
#include <cmath>

#include "AutoFillet/ZorAutoFilletPolyhedralCoupleFinder.h"
#include "geometry/ZorTolerance.h"
#include "stream/ZorQelVersionLevel.h"
#include "stream/ZorSoftwareConfiguration.h"

using Tests = ZorAutoFilletCoupleTests;

// Neighbouring points lie before and behind the partner's place.
static double GradeAlongDirections(const Tests::Pair& iPair) {
  // With opposite directions only the shift along the lines counts. For directions (1,0,0) and
  // (-1,0,0) and a difference of (0.3,4,0) the grade is 0.3 * 2 = 0.6, and it changes sign as one
  // point passes the other.
  return (iPair.Points[0] - iPair.Points[1]) * (iPair.Directions[0] - iPair.Directions[1]);
}
static ZorMathVector SideOf(const Tests::Pair& iPair, int iPoint) { return iPair.Normals[iPoint] ^ iPair.Directions[iPoint]; }
static ZorMathVector WayFrom(const Tests::Pair& iPair, int iPoint) { return iPair.Points[1 - iPoint] - iPair.Points[iPoint]; }
// Towards the ball.
static ZorMathVector BallSideOf(const Tests::Pair& iPair, int iPoint) {
  // Side 0 would be taken like side 1, so callers test HaveSides first.
  return iPair.Sides[iPoint] == -1 ? -iPair.Normals[iPoint] : iPair.Normals[iPoint];
}
static bool HaveSides(const Tests::Pair& iPair) { return iPair.Sides[0] != 0 && iPair.Sides[1] != 0; }
// Poly-lines run with the colliding side on one hand, so that those on both sides of a fillet run against each other.
static bool RunAgainstEachOther(const Tests::Pair& iPair) { return -(iPair.Directions[0] * iPair.Directions[1]) >= 0.6; }

bool Tests::BitangentTest(const Pair& iPair, Verdict& oVerdict) {
  oVerdict.ChecksSides = true;
  const double radius = iPair.Radii[0], tolerance = iPair.Tolerance->Length();
  const ZorMathPoint centres[2] = {iPair.Points[0] + radius * iPair.Normals[0], iPair.Points[1] + radius * iPair.Normals[1]};
  // Each ball centre must lie on the ball's side of the other point's tangent plane. The radius
  // carries a sign, and copysign turns the test round for a negative one.
  for (int point = 0; point < 2; point++)
    if (std::copysign(1, radius) * ((centres[1 - point] - iPair.Points[point]) * iPair.Normals[point]) < tolerance) return false;
  const ZorMathVector between = centres[0] - centres[1], along = iPair.Normals[0] ^ iPair.Normals[1];
  if (between.Norm() >= std::abs(iPair.CellSize) || std::abs(ZorMathDirection(along) * iPair.Directions[0]) <= 0.5) return false;
  // For radius 2, point (0,0,0) with normal (0,0,1) and point (-2,0,2) with normal (1,0,0) both
  // have the centre (0,0,2), so the grade is 0. Moving the first point by 0.1 along Y makes it
  // 0.1.
  oVerdict.Grade = along * between;
  return true;
}

bool Tests::StepTest(const Pair& iPair, Verdict& oVerdict) {
  if (!HaveSides(iPair) || iPair.Sides[0] == iPair.Sides[1]) return false;
  oVerdict.ChecksSides = true;
  const double tolerance = iPair.Tolerance->Length(), cosine = iPair.Normals[0] * iPair.Normals[1];
  const double radius =
      std::abs(iPair.Radii[1] - iPair.Radii[0]) > tolerance ? (iPair.Radii[0] + iPair.Radii[1]) / 2 : iPair.Radii[0];
  if (WayFrom(iPair, 0).Norm() > 3 * std::sqrt(2.) * radius + tolerance || cosine < 0.6) return false;
  const bool isPhase2 =
      ZorTopCheckRibVersion(ZorQelVersionLevel_AutoFillet_Phase2Steps, iPair.Configuration, "AutoFillet_Phase2Steps") != 0;
  for (int point = 0; point < 2; point++) {
    if (WayFrom(iPair, point) * SideOf(iPair, point) > tolerance) return false;
    // For radius 2 and parallel normals the cosine is 1, so the step may be 4 high, or 4.2 with
    // the switch.
    if (std::abs(iPair.Normals[point] * WayFrom(iPair, point)) > ((isPhase2 ? 1.1 : 1) + cosine) * radius) return false;
  }
  if (!RunAgainstEachOther(iPair)) return false;
  oVerdict.Grade = GradeAlongDirections(iPair);
  return true;
}

bool Tests::WallTest(const Pair& iPair, Verdict& oVerdict) {
  if (!HaveSides(iPair) || iPair.Sides[0] != iPair.Sides[1]) return false;
  oVerdict.ChecksSides = false;
  const double tolerance = iPair.Tolerance->Length(), radius = iPair.Radii[0];
  if (BallSideOf(iPair, 0) * BallSideOf(iPair, 1) > -0.6) return false;
  for (int point = 0; point < 2; point++) {
    const double height = WayFrom(iPair, point) * BallSideOf(iPair, point);
    // The partner must lie in front of each point, at most a ball's diameter away: for radius 2 a
    // gap of 3.9 passes and one of 4.1 does not.
    if (height < tolerance || height > 2 * radius + tolerance) return false;
  }
  if (SideOf(iPair, 0) * SideOf(iPair, 1) < tolerance) return false;
  for (int point = 0; point < 2; point++)
    if (std::abs(SideOf(iPair, point) * WayFrom(iPair, point)) > radius) return false;
  oVerdict.Grade = GradeAlongDirections(iPair);
  return true;
}

bool Tests::TightWallTest(const Pair& iPair, Verdict& oVerdict) {
  if (!HaveSides(iPair)) return false;
  oVerdict.ChecksSides = false;
  const double radius = iPair.Radii[0];
  for (int point = 0; point < 2; point++) {
    const ZorMathPoint centre = iPair.Points[point] + radius * BallSideOf(iPair, point);
    const ZorMathVector side = BallSideOf(iPair, 1 - point) ^ iPair.Directions[1 - point];
    // Measures how far the ball's centre lies beside the partner's line, across its direction. For
    // radius 2 up to 0.4 is allowed.
    if (std::abs(side * (centre - iPair.Points[1 - point])) > radius / 5) return false;
  }
  if (!RunAgainstEachOther(iPair)) return false;
  oVerdict.Grade = GradeAlongDirections(iPair);
  return true;
}
