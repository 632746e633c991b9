/*
 * Pairs up points of polylines that one fillet can join. ComputeCellSizes fixes the cell sizes
 * that later bound the search; CollectCandidateSegmentations then looks in a box around a point
 * and passes what it finds to TestCandidate. That leaves a grade and an orientation in the points'
 * coupling data, from which ChoosePartner takes the best point and CreateCouple builds the couple.
 * In strict mode one ball has to lie on both points, otherwise the two may be separated by a step.
 */
#include "AutoFillet/ZorAutoFilletPolyhedralCoupleFinder.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/ZorAutoBaseFaceCoupleSet.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoFillet/ZorAutoFilletBuildableObjectsGenerator.h"
#include "AutoFillet/ZorAutoFilletRadiusBounds.h"
#include "stream/ZorQelVersionLevel.h"

using Couple = ZorAutoBasePolyPointCouple;
using CouplingDynamicData = ZorAutoBaseCouplingDynamicData;
using PolyhedralCoupleFinder = ZorAutoFilletPolyhedralCoupleFinder;
using Point = ZorAutoBasePolyPoint;

// One distance serves for the search and for both sides until SetDistances tells them apart.
PolyhedralCoupleFinder::ZorAutoFilletPolyhedralCoupleFinder(ZorTopOracle* iOracle, ZorAutoFilletCoupleTests::Test iTest,
                                                            double iDistance, int iKind)
    : ZorAutoBaseCoupleFinder(iOracle, iKind),
      _Test(iTest),
      _SearchDistance(iDistance),
      _FirstDistance(iDistance),
      _SecondDistance(iDistance) {}

const char* PolyhedralCoupleFinder::GetClassNameW() const { return "ZorAutoFilletPolyhedralCoupleFinder"; }

// Has to precede ComputeCellSizes, which derives the cell size from the first and second
// distances; a later change would leave the search box at the old size.
void PolyhedralCoupleFinder::SetDistances(double iSearchDistance, double iFirstDistance, double iSecondDistance) {
  _SearchDistance = iSearchDistance;
  _FirstDistance = iFirstDistance;
  _SecondDistance = iSecondDistance;
}
void PolyhedralCoupleFinder::SetSearchFlags(bool iIsStrict, bool iIsSided) {
  _IsStrict = iIsStrict;
  _IsSided = iIsSided;
}

// The larger of the two distances decides, so that one cell size suits both sides: distances 2 and
// 5 give 5 times LongestStep, unless the least size from the points' box is greater.
void PolyhedralCoupleFinder::ComputeCellSizes(std::array<double, 3>& oSizes) {
  _LeastCellSize = ZorAutoFilletRadiusBounds(Oracle()).GetBoxLength(GetPointsBox());
  _CellSize = std::max(LongestStep * std::max(_FirstDistance, _SecondDistance), _LeastCellSize);
  oSizes.fill(_CellSize);
}

// Points on small balls have all their partners near by, however large the others are.
double PolyhedralCoupleFinder::FindCellSize(const Point& iPoint) const {
  const ZorAutoBasePolyLineSupport *const own = iPoint.GetPolyLineSupport(), *const touched = iPoint.GetFilletCollidingSupport();
  // The radius can be told from the side only in a strict, sided search between two known
  // supports; otherwise the common cell size, made for the larger distance, has to do.
  if (!_IsStrict || !_IsSided || !own || !touched) return _CellSize;
  const bool isSecond = iPoint.GetFilletSide() == -1;
  double radius = isSecond ? _SecondDistance : _FirstDistance;
  if (HasOwnRadii()) {
    const ZorAutoFilletFaceLink* const link = _Connexion->GetFaceLink(own, touched);
    if (!link) return _CellSize;
    radius = isSecond ? link->GetSecondRadius() : link->GetFirstRadius();
  }
  return std::max(LongestStep * radius, _LeastCellSize);
}

void PolyhedralCoupleFinder::CollectCandidateSegmentations(Point* iPoint,
                                                           ZorListPtrZorAutoBasePolyLineSegmentation& ioSegmentations) {
  if (!iPoint->GetCouplingDynamicData()) return ZorQelnull();
  // One ball on both points is never wider than two cells; over a step they may be farther apart.
  const double cellSize = FindCellSize(*iPoint), reach = (_IsStrict ? 2 : 3 * std::sqrt(2.)) * cellSize;
  const ZorMathPoint place = GetPlace(iPoint);
  ZorMathBox box;
  box.AddInside(place);
  // The box reaches equally far in all directions: a cell size of 10 gives 20 in strict mode and
  // about 42.4 over a step.
  box.Inflate(reach);
  ZorListPtr<Point> candidates;
  const ZorAutoBaseCouplingMark mark = GetMark(*iPoint);
  // The mark is asked for with its supports exchanged: a point on A that touches B looks for
  // points on B that touch A, on the same side. Outside strict mode the mark is empty, and so is
  // the exchanged one.
  GetPointsInBox(box, candidates, {mark.Touched, mark.Own, mark.Side});
  for (Point* const candidate : candidates) {
    // Runs even for a segmentation that is already listed, because it also records the candidate's
    // grade and orientation, which are needed later.
    if (!TestCandidate(*iPoint, *candidate, cellSize)) continue;
    ZorAutoBasePolyLineSegmentation* const segmentation = candidate->GetCouplingDynamicData()->GetSegmentation();
    if (!ioSegmentations.Locate(segmentation)) ioSegmentations.Append(segmentation);
  }
}

// Points on one ball touch each other's support.
ZorAutoBaseCouplingMark PolyhedralCoupleFinder::GetMark(const Point& iPoint) const {
  if (!_IsStrict) return {};
  return {iPoint.GetPolyLineSupport(), iPoint.GetFilletCollidingSupport(), iPoint.GetFilletSide()};
}

// Guards the uses of _Connexion for radii: the methods here look up a face link only after this
// has answered true.
bool PolyhedralCoupleFinder::HasOwnRadii() const {
  return _Connexion && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_MultiRadius);
}

// In the relaxed search, points on the same support are refused before anything else. A sided
// search also demands a definite side, 1 or -1, and so turns down the 0 of an undecided pair.
bool PolyhedralCoupleFinder::IsCompatible(Point& ioPoint, Point& ioCandidate, short& oSide) const {
  if (!_IsStrict && ioPoint.GetPolyLineSupport() == ioCandidate.GetPolyLineSupport()) return false;
  return ioPoint.IsFilletCouplingCompatible(&ioCandidate, oSide, !_IsStrict) && (!_IsSided || oSide == 1 || oSide == -1);
}

// Of side -1 they are negative when one ball lies on both points.
bool PolyhedralCoupleFinder::FindRadii(const Point& iPoint, const Point& iCandidate, int iSide, double (&oRadii)[2]) const {
  // The search distance remains wherever nothing better is known, as for side 0 or a missing link;
  // that is no failure.
  oRadii[0] = oRadii[1] = _SearchDistance;
  if (_IsStrict && _IsSided) {
    double first = _FirstDistance, second = _SecondDistance;
    if (HasOwnRadii()) {
      const ZorAutoFilletFaceLink* const link =
          _Connexion->GetFaceLink(iPoint.GetPolyLineSupport(), iCandidate.GetPolyLineSupport());
      if (!link) return true;
      first = link->GetFirstRadius();
      second = link->GetSecondRadius();
    }
    // With radii 3 and 5, side 1 gives 3 for both points and side -1 gives -5 for both.
    if (iSide != 0) oRadii[0] = oRadii[1] = iSide > 0 ? first : -second;
    return true;
  }
  // From here on the points may lie on different balls, so each takes its radius from the link
  // between its own support and the one it touches, without a change of sign.
  if (!HasOwnRadii()) return true;
  for (int i = 0; i < 2; i++) {
    const Point& point = i == 0 ? iPoint : iCandidate;
    const ZorAutoBasePolyLineSupport *const own = point.GetPolyLineSupport(), *const touched = point.GetFilletCollidingSupport();
    if (!own || !touched) {
      ZorQelnull();
      return false;
    }
    if (const ZorAutoFilletFaceLink* const link = _Connexion->GetFaceLink(own, touched))
      oRadii[i] = point.GetFilletSide() == -1 ? link->GetSecondRadius() : link->GetFirstRadius();
  }
  return true;
}

// Goes from the cheap refusals to the geometry, and writes to the coupling data only after the
// last test, so a refused pair leaves no grade or orientation behind.
bool PolyhedralCoupleFinder::TestCandidate(Point& ioPoint, Point& ioCandidate, double iCellSize) const {
  if (&ioPoint == &ioCandidate) return false;
  if (GetFaceFilter()) {
    const ZorAutoBaseUVWContextSet *const first = ioPoint.GetUVWContextSet(), *const second = ioCandidate.GetUVWContextSet();
    if (!first || !second) return false;
    ZorListPtrZorFace ofFirst, ofSecond;
    first->GetFaces(ofFirst);
    second->GetFaces(ofSecond);
    if (!GetFaceFilter()->AreCoupled(ofFirst, ofSecond)) return false;
  }
  short side = 0;
  ZorAutoFilletCoupleTests::Pair pair;
  if (!IsCompatible(ioPoint, ioCandidate, side) || !FindRadii(ioPoint, ioCandidate, side, pair.Radii)) return false;

  Point* const points[2] = {&ioPoint, &ioCandidate};
  for (int i = 0; i < 2; i++) {
    points[i]->GetPoint(pair.Points[i]);
    points[i]->GetNormal(pair.Normals[i]);
    // Over a step the chord direction is enough; in strict mode a point without a tangent refuses
    // the pair.
    if (!_IsStrict)
      points[i]->ComputeChordDirection(pair.Directions[i]);
    else if (!points[i]->ComputeTangentDirection(pair.Directions[i]))
      return false;
    pair.Directions[i].Normalize();
    pair.Sides[i] = points[i]->GetFilletSide();
  }
  pair.CellSize = iCellSize;
  pair.Tolerance = &Oracle()->Tolerance();
  pair.Configuration = Oracle()->GetSoftwareConfiguration();
  ZorAutoFilletCoupleTests::Verdict verdict;
  if (!_Test(pair, verdict)) return false;

  constexpr int bitangent = 1;
  constexpr double halfDegree = 0.999961923;
  // Two points of one support with unit normals less than half a degree apart lie on practically
  // the same flat piece, so a bitangent ball between them is refused while the switch is active.
  if (GetKind() == bitangent && ioPoint.GetPolyLineSupport() == ioCandidate.GetPolyLineSupport() &&
      pair.Normals[0] * pair.Normals[1] > halfDegree &&
      Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet))
    return false;
  for (int i = 0; i < 2 && verdict.ChecksSides; i++) {
    ZorMathVector outwards;
    points[i]->ComputeFilletSideDirection(outwards);
    // Each point must not lie outwards of the other: with points at x = 0 and x = 4 and +x
    // outwards at the first, the product is 4 and the pair is refused. Exactly 0 passes.
    if ((pair.Points[1 - i] - pair.Points[i]) * outwards > 0) return false;
  }

  // An undecided pair takes the side on which both points agree, so side 0 with two points of side
  // -1 becomes -1.
  if (side != 1 && side != -1 && pair.Sides[0] == pair.Sides[1] &&
      Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_AutomaticSetback))
    side = static_cast<short>(pair.Sides[0]);
  // The grade is kept at the candidate under the point it was tested with, and the orientation at
  // both, since CreateCouple reads it from whichever point comes first.
  ioCandidate.GetCouplingDynamicData()->GetGrade().Set(&ioPoint, verdict.Grade);
  for (const Point* const point : points) point->GetCouplingDynamicData()->SetOrientation(side);
  return true;
}

// Walks both lists in step from index 1, so iAfter must be at least as long as iBefore. The sign
// of a grade does not count: -0.2 beats 0.5. On a tie the earlier point stays, and empty lists
// give null.
Point* PolyhedralCoupleFinder::ChoosePartner(Point*, const ZorListPtr<Point>& iBefore, const ZorListPtr<Point>& iAfter) {
  Point* best = nullptr;
  double smallest = 1e10;
  for (int i = 1; i <= iBefore.Size(); i++)
    for (Point* const point : {iBefore[i], iAfter[i]}) {
      CouplingDynamicData* const data = point->GetCouplingDynamicData();
      // One point without coupling data gives up the whole choice, even if a better point has been
      // found before.
      if (!data) return nullptr;
      const double grade = std::abs(data->GetGrade().GetValue());
      if (grade >= smallest) continue;
      smallest = grade;
      best = point;
    }
  return best;
}

// Takes both radii from the direct link if the supports have one, otherwise the first and second
// radius from the two links that lead over a common neighbour. Needs _Connexion, which
// CreateCouple makes sure of through HasOwnRadii.
bool PolyhedralCoupleFinder::SetRadii(Couple& ioCouple, const ZorAutoBasePolyLineSupport* iFirst,
                                      const ZorAutoBasePolyLineSupport* iSecond) const {
  if (!iFirst || !iSecond) {
    ZorQelnull();
    return false;
  }
  const auto set = [&](const ZorAutoFilletFaceLink& first, const ZorAutoFilletFaceLink& second) {
    ioCouple.SetFirstRadius(first.GetFirstRadius());
    ioCouple.SetSecondRadius(second.GetSecondRadius());
    return true;
  };
  if (const ZorAutoFilletFaceLink* const link = _Connexion->GetFaceLink(iFirst, iSecond)) return set(*link, *link);
  // Over a step both meet a third support, one across a convex edge, the other across a concave one; at a wall both edges are
  // alike.
  const int product = GetKind() == ZorAutoFilletBuildableObjectsGenerator::Wall ? 1 : -1;
  ZorListPtrZorAutoBasePolyLineSupport neighbours;
  _Connexion->GetNeighbourSupports(iFirst, neighbours, 0);
  for (const ZorAutoBasePolyLineSupport* const neighbour : neighbours) {
    const ZorAutoFilletFaceLink *const fromFirst = _Connexion->GetFaceLink(iFirst, neighbour), *const toSecond =
                                                                                                   _Connexion->GetFaceLink(
                                                                                                       neighbour, iSecond);
    // Over a step the kinds must be 1 and -1, product -1; at a wall they must be equal, product 1.
    // If the link from the first support has kind 1 it gives the first radius, otherwise it gives
    // the second.
    if (fromFirst && toSecond && fromFirst->GetKind() * toSecond->GetKind() == product)
      return fromFirst->GetKind() == 1 ? set(*fromFirst, *toSecond) : set(*toSecond, *fromFirst);
  }
  // Finding no such neighbour is no failure: the couple keeps the radii it was created with.
  return true;
}

Couple* PolyhedralCoupleFinder::CreateCouple(Point* iFirst, Point* iSecond) {
  CouplingDynamicData *const ofFirst = iFirst->GetCouplingDynamicData(), *const ofSecond = iSecond->GetCouplingDynamicData();
  auto couple = std::make_unique<Couple>(Oracle(), GetKind());
  if (!ofFirst || !ofSecond || (HasOwnRadii() && !SetRadii(*couple, iFirst->GetPolyLineSupport(), iSecond->GetPolyLineSupport())))
    return nullptr;
  couple->SetPoint(1, iFirst, ofFirst->GetSegmentation());
  couple->SetPoint(2, iSecond, ofSecond->GetSegmentation());
  couple->SetOrientation(ofFirst->GetOrientation());
  couple->SetExtraData(new ZorAutoBaseGrade);
  // The points learn of the couple only after the last way out with null, so that they never hold
  // one that has been deleted. The caller receives the released pointer.
  iFirst->AddCouple(couple.get());
  iSecond->AddCouple(couple.get());
  return couple.release();
}
