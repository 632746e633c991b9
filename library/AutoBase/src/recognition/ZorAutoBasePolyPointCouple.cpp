/*
 * Two poly points are held as sides 1 and 2, each with the segmentation it came from, and
 * questions are answered about the pair. The arrays count from 0, so accessors taking a side pass
 * through HasSide before subtracting 1. GetSide does the reverse, and GetOtherPoint and
 * GetVectorToOtherPoint build on it. The geometric tests need both points set and answer false
 * otherwise.
 */
#include "AutoBase/ZorAutoBasePolyPointCouple.h"

#include <cmath>

#include "AutoBase/ZorAutoBaseGrade.h"
#include "AutoBase/ZorAutoBasePolyLineSegmentation.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "DebugDisplay.h"
#include "math/ZorMathConstants.h"
#include "stream/ZorQelVersionLevel.h"

using PolyPointCouple = ZorAutoBasePolyPointCouple;

PolyPointCouple::ZorAutoBasePolyPointCouple(ZorTopOracle* iOracle, int iKind) : ZorOracleObject(iOracle), _Kind(iKind) {}

// Points that are still active drop their link to this couple, which would otherwise dangle.
PolyPointCouple::~ZorAutoBasePolyPointCouple() {
  for (ZorAutoBasePolyPoint* const point : _Points)
    if (point && point->IsActive()) point->RemoveCouple(this);
}

const char* PolyPointCouple::GetClassNameW() const { return "ZorAutoBasePolyPointCouple"; }

bool PolyPointCouple::HasSide(int iSide) const {
  if (iSide == 1 || iSide == 2) return true;
  ZorQelnull();
  return false;
}

// Both slots are written before the check, which can therefore fire only once the two sides are
// filled. Two non-draft points on one polyline support are an internal error unless the sharp edge
// option is active.
void PolyPointCouple::SetPoint(int iSide, ZorAutoBasePolyPoint* iPoint, ZorAutoBasePolyLineSegmentation* iSegmentation) {
  if (!HasSide(iSide)) return;
  _Points[iSide - 1] = iPoint;
  _Segmentations[iSide - 1] = iSegmentation;
  const auto [first, second] = _Points;
  if (first && second && !first->IsDraftPoint() && !second->IsDraftPoint() &&
      first->GetPolyLineSupport() == second->GetPolyLineSupport() && !ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()))
    AutoFilletInternalError();
}

ZorAutoBasePolyPoint* PolyPointCouple::GetPoint(int iSide) const {
  ZorAutoBasePolyPoint* const point = HasSide(iSide) ? _Points[iSide - 1] : nullptr;
  if (!point) ZorQelnull();
  return point;
}

void PolyPointCouple::GetPoints(ZorAutoBasePolyPoint*& oFirst, ZorAutoBasePolyPoint*& oSecond) const {
  oFirst = GetPoint(1);
  oSecond = GetPoint(2);
}

// The null test comes first because an unset slot is null too, and a null point would otherwise be
// found on that side.
int PolyPointCouple::GetSide(const ZorAutoBasePolyPoint* iPoint) const {
  if (!iPoint) return 0;
  return iPoint == _Points[0] ? 1 : iPoint == _Points[1] ? 2 : 0;
}

ZorAutoBasePolyPoint* PolyPointCouple::GetOtherPoint(const ZorAutoBasePolyPoint* iPoint) const {
  const int side = GetSide(iPoint);
  // 3 - side swaps the sides: 1 gives 2 and 2 gives 1.
  if (side) return GetPoint(3 - side);
  ZorQelnull();
  return nullptr;
}

bool PolyPointCouple::GetVectorToOtherPoint(const ZorAutoBasePolyPoint* iPoint, ZorMathVector& oVector) const {
  // Asking GetSide first lets a point foreign to the couple return false without GetOtherPoint
  // reporting an error.
  const ZorAutoBasePolyPoint* const other = GetSide(iPoint) ? GetOtherPoint(iPoint) : nullptr;
  if (!other) return false;
  ZorMathPoint from, to;
  iPoint->GetPoint(from);
  other->GetPoint(to);
  oVector = to - from;
  return true;
}

ZorAutoBasePolyLineSegmentation* PolyPointCouple::GetSegmentation(int iSide) const {
  ZorAutoBasePolyLineSegmentation* const segmentation = HasSide(iSide) ? _Segmentations[iSide - 1] : nullptr;
  if (!segmentation) ZorQelnull();
  return segmentation;
}

ZorAutoBasePolyLineSegmentation* PolyPointCouple::GetRootSegmentation(int iSide) const {
  ZorAutoBasePolyLineSegmentation* const segmentation = GetSegmentation(iSide);
  return segmentation ? segmentation->GetRoot() : nullptr;
}

void PolyPointCouple::SetExtraData(ZorAutoBaseGrade* iData) {
  // The couple owns the data. Resetting to the pointer already held would delete it and keep its
  // address.
  if (iData != _ExtraData.get()) _ExtraData.reset(iData);
}

bool PolyPointCouple::HasSharpTurnNearPoints() const {
  for (const ZorAutoBasePolyPoint* const point : _Points) {
    if (!point) {
      ZorQelnull();
      return false;
    }
    const ZorAutoBasePolyPoint *const before = point->GetNeighbour(-1), *const after = point->GetNeighbour(1);
    // A point counts only if both its neighbours exist and have a couple of the same kind;
    // otherwise the other point may still decide.
    if (!before || !after || !before->HasCoupleOfKind(_Kind) || !after->HasCoupleOfKind(_Kind)) continue;
    ZorMathVector arriving, leaving;
    before->ComputeChordDirection(arriving);
    after->ComputeChordDirection(leaving);
    // The limit is the cosine of 45 degrees, about 0.707. For unit directions, a turn of 60
    // degrees gives 0.5 and is sharp, while one of 30 degrees gives 0.87 and is not.
    if (arriving * leaving < std::sqrt(0.5)) return true;
  }
  return false;
}

bool PolyPointCouple::AreDirectionsAwayFromChord() const {
  const auto [first, second] = _Points;
  ZorMathVector chord;
  if (!first || !second || !GetVectorToOtherPoint(first, chord)) {
    ZorQelnull();
    return false;
  }
  ZorMathVector fromFirst, fromSecond;
  first->ComputeFilletSideDirection(fromFirst);
  second->ComputeFilletSideDirection(fromSecond);
  // Each reversed direction is measured against the chord leaving its own point, hence the
  // opposite chord for the second.
  const double atFirst = (-fromFirst).GetAngleTo(chord), atSecond = (-fromSecond).GetAngleTo(-chord);
  const double tolerance = Oracle()->Tolerance().Angle();
  // The switch compares the sum of the angles with a half turn, so one side can make up for the
  // other. Angles of 120 and 80 degrees pass here, but fail the separate test below because 80 is
  // under 90.
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_AutomaticSetback)) return atFirst + atSecond > ZorPI + tolerance;
  return atFirst > ZorPI / 2 + tolerance && atSecond > ZorPI / 2 + tolerance;
}

void PolyPointCouple::Show(const ZorAutoBaseColor& iColor) const {
  const auto [first, second] = _Points;
  if (!first || !second) return;
  ZorMathPoint from, to;
  first->GetPoint(from);
  second->GetPoint(to);
  ShowLine(*this, from, to, iColor);
}
