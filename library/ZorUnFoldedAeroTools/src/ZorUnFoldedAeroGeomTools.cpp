/*
 * Fits curves and edges through ordered 3D points and keeps straight stretches straight.
 * LissageNew thins a copy of the points and passes it to InterpolateSetOfPoints, which looks for
 * places where the points turn back, interpolates, measures the gap to the polyline and may swap
 * the curve for a line; the result then becomes an edge. A second path splits the points at given
 * breaks, derives two derivatives and a code per point in ConstrainStraightRuns, and feeds them to
 * Interpolation. Both use the factory and topological data stored by SetBuildParams, so that call
 * comes first, and several steps depend on the configuration's version level.
 */
#include "ZorUnFoldedAeroGeomTools.h"

#include <algorithm>
#include <cmath>

#include "ZorToolkitTools.h"
#include "ZorUnFoldedAeroDataTransfo.h"
#include "ZorUnFoldedAeroTools/ZorPointOfSet.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"
#include "ZorUnFoldedAeroTopoTools.h"
#include "build/ZorTopWire.h"
#include "curves/ZorCurveToCanonic.h"
#include "curves/ZorFrFCompositeCurve.h"
#include "curves/ZorQuinticInterpolation.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"

using GeomTools = ZorUnFoldedAeroGeomTools;
using PointSet = ZorMathSetOfPointsND;

namespace {

ZorMathPoint FirstOf(const PointSet& iPoints) { return PointOf(iPoints, 0); }
// On an empty set this would ask for index -1, so LissageNew returns before it gets here when the
// caller's set has no points.
ZorMathPoint LastOf(const PointSet& iPoints) { return PointOf(iPoints, iPoints.GetNumberOfPoints() - 1); }

// A point that fell to its neighbour comes back: beside it, or in its place when they are very near.
void RestoreEnd(PointSet& ioPoints, const ZorMathPoint& iEnd, bool iIsFirst, double iResolution) {
  const double distance = iEnd.DistanceTo(iIsFirst ? FirstOf(ioPoints) : LastOf(ioPoints));
  if (distance <= iResolution) return;
  const double end[] = {iEnd.X, iEnd.Y, iEnd.Z};
  const int last = ioPoints.GetNumberOfPoints() - 1;
  // With a resolution of 0.001, an end 0.0015 away takes its neighbour's place, since inserting it
  // would leave two points closer than twice the resolution; an end 0.002 away is inserted. A
  // single remaining point is not overwritten, because it may stand for the other end.
  if (distance >= 2 * iResolution || last < 1)
    ioPoints.InsertPoint(iIsFirst ? 0 : last + 1, end);
  else
    ioPoints.SetPoint(iIsFirst ? 0 : last, end);
}

// How far the curve leaves the straight way between two of its points.
double MeasureGap(const ZorCurve& iCurve, double iFrom, double iTo, const ZorMathPoint& iStart, const ZorMathPoint& iEnd) {
  // Sixteen equal parameter steps give fifteen inner samples. The two ends are skipped because the
  // curve is expected to pass through the points there.
  constexpr int samples = 16;
  const ZorMathDirection chord = iEnd - iStart;
  double largest = 0;
  for (int i = 1; i < samples; i++) {
    const ZorMathVector offset = iCurve.EvalPoint(iFrom + (iTo - iFrom) * i / samples) - iStart;
    // The cross product with the chord's direction gives the distance to the line through both
    // points, so a sample that lies beyond an end but on that line counts as no gap.
    largest = std::max(largest, (offset ^ chord).Norm());
  }
  return largest;
}

// Goes through a wire body with a single curve, because the edge comes out of that body's cells.
// The body is only a carrier and is removed again once the edge has been taken. When no body
// results, oEdge keeps its former value and null is returned.
ZorEdge* MakeEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorCurve* iCurve, short iOrientation, ZorEdge_var& oEdge) {
  const ZorCrvLimits limits = iCurve->GetLimits();
  ZorBody* const body = ZorRunFor(ZorCreateTopWire(iFactory, iTopData, 1, &iCurve, &limits, &iOrientation));
  if (!body) return nullptr;
  oEdge = body->GetCells<ZorEdge>().GetOrNull(1);
  iFactory->Remove(body, 0);
  return oEdge;
}

std::vector<int> GetCodes(const PointSet& iCodes) {
  std::vector<int> codes;
  // Codes travel as doubles in a point set, so they are rounded to the nearest integer: 2.9999
  // becomes 3, where a plain cast would give 2.
  for (int i = 0; i < iCodes.GetNumberOfPoints(); i++) codes.push_back(static_cast<int>(std::floor(*iCodes.GetPoint(i) + 0.5)));
  return codes;
}

}  // namespace

GeomTools::ZorUnFoldedAeroGeomTools() = default;
GeomTools::~ZorUnFoldedAeroGeomTools() = default;

long GeomTools::SetBuildParams(const ZorGeoFactory_var& iFactory, ZorTopData* iTopData) {
  if (!iFactory || !iTopData) return E_FAIL;
  _Factory = iFactory;
  _TopData = iTopData;
  return S_OK;
}

// Asks for more than SetBuildParams checks: the journal and the configuration must be there as
// well. LissageNew and InterpolateSetOfPoints rely on this, while Interpolation tests just the
// factory and the data.
bool GeomTools::IsReady() const { return _Factory && _TopData && _TopData->GetJournal() && _TopData->GetSoftwareConfiguration(); }

long GeomTools::LissageNew(ZorMathSetOfPointsNDTwoTangents*, short&, ZorEdge_var&) {
  ZorQelnull();
  return E_FAIL;
}

long GeomTools::LissageNew(ZorMathSetOfPointsNDTwoTangents* iPoints, const ZorBody_var& iSupport, ZorMathSetOfPointsND*,
                           short& ioOrientation, ZorCurve*& oCurve, ZorEdge_var& oEdge, ZorRawCollint& oTwisted, double& oGap,
                           double iTolerance, const ZorUnFoldedAeroDataTransfo& iData) {
  if (!IsReady() || !iPoints) return E_FAIL;
  oTwisted.Empty();
  if (iPoints->GetNumberOfPoints() == 0) return S_OK;
  const auto hasReached = [&](int level) {
    return ZorTopCheckRibVersion(level, _TopData->GetSoftwareConfiguration(), "ZorUnFoldedAeroGeomTools::LissageNew") != 0;
  };
  return ZorAnswerErrors(S_OK, [&]() -> long {
    const double resolution = _Factory->GetResolution();
    // Thinning works on a copy, as the caller's set is needed unchanged below, both for its true
    // ends and for translating the index of a twisted point.
    ZorMathSetOfPointsNDTwoTangents points = *iPoints;
    // A zero tolerance means five times the resolution, so 0.005 for a resolution of 0.001.
    points.RemoveMultiplePoints(iTolerance == 0 ? 5 * resolution : iTolerance);
    // Thinning may drop an end in favour of a close neighbour. Both ends are put back so that the
    // curve still starts and stops where the caller's points do.
    RestoreEnd(points, FirstOf(*iPoints), true, resolution);
    RestoreEnd(points, LastOf(*iPoints), false, resolution);

    unsigned char isReversed = 0;
    const long status = InterpolateSetOfPoints(&points, oCurve, isReversed, oTwisted, oGap, iSupport, iData);
    if (oTwisted.Size() > 0 && hasReached(ZorQelVersionLevel_UnFoldedAero_TwistedPointsIndexFix)) {
      // By the point's place in the caller's set.
      double distance = 0;
      // Indices in oTwisted count in the thinned set, which may be shorter than the caller's. The
      // first one is translated by looking for the nearest caller's point, and it is kept only if
      // that point lies within the resolution; the other indices are dropped.
      const int place = iPoints->DistanceMin(points.GetPoint(oTwisted[1]), distance);
      oTwisted.Empty();
      if (distance < resolution) oTwisted.Append(place);
    }
    // The line that replaced the curve runs the other way, so the orientation flips to keep the
    // edge's direction.
    if (isReversed) ioOrientation = static_cast<short>(-ioOrientation);
    // A failed interpolation also answers S_OK, with no edge made. Callers have to look at oCurve
    // and oEdge rather than at the status.
    if (status < 0 || !oCurve) return S_OK;
    // From the Iteratif level on the orientation is 1, whatever came in or was flipped above.
    // Below that level only 0 is replaced, since it gives no direction.
    if (ioOrientation == 0 || hasReached(ZorQelVersionLevel_UnFoldedAero_Iteratif)) ioOrientation = 1;
    MakeEdge(_Factory, _TopData, oCurve, ioOrientation, oEdge);
    return S_OK;
  });
}

long GeomTools::InterpolateSetOfPoints(ZorMathSetOfPointsND* iPoints, ZorCurve*& oCurve, unsigned char& oReversed,
                                       ZorRawCollint& oTwisted, double& oGap, const ZorBody_var&,
                                       const ZorUnFoldedAeroDataTransfo& iData) {
  oReversed = 0;
  if (!iPoints || iPoints->GetDimension() != 3 || iPoints->GetNumberOfPoints() == 0 || !IsReady()) return E_FAIL;
  const auto hasReached = [&](int level) {
    return ZorTopCheckRibVersion(level, _TopData->GetSoftwareConfiguration(),
                                 "ZorUnFoldedAeroGeomTools::InterpolateSetOfPoints") != 0;
  };
  const int count = iPoints->GetNumberOfPoints();
  // Copied for its size and dimension. A slot holds a real tangent only where impose has written
  // one, and the matching code tells the interpolation which slots those are; the others still
  // hold point coordinates under the code Free.
  PointSet tangents = *iPoints;
  std::vector<int> codes(static_cast<std::size_t>(count), ZorQuinticInterpolation::Free);
  if (const auto* const ends = dynamic_cast<const ZorMathSetOfPointsNDTwoTangents*>(iPoints)) {
    const auto impose = [&](const double* tangent, int place) {
      // A missing or practically zero tangent gives no direction, so that end stays free.
      if (!tangent || ZorMathVector(tangent[0], tangent[1], tangent[2]).Norm() < 1e-12) return;
      tangents.SetPoint(place, tangent);
      codes[static_cast<std::size_t>(place)] = ZorQuinticInterpolation::Tangent;
    };
    impose(ends->GetFirstTangent(), 0);
    impose(ends->GetLastTangent(), count - 1);
  }
  // Runs before the interpolation because it may raise an error for points that turn back too far
  // or too often, and then no curve is created.
  if (hasReached(ZorQelVersionLevel_UnFoldedAero_Twist)) IsSetOfPointTwisted(_Factory, iPoints, &oTwisted);
  const std::unique_ptr<ZorQuinticInterpolation> interpolation(
      OldDeprecatedZorCreateCrvQuinticInterpolation(_Factory, iPoints, nullptr, &tangents, nullptr, codes.data(), 0));
  oCurve = interpolation ? interpolation->CreateCurve(_Factory) : nullptr;
  if (!oCurve) return E_FAIL;

  // The gap is the largest distance over the segments between neighbouring points, using the
  // interpolation's parameter at each point. It is also merged into a shared statistic that keeps
  // the maximum over calls.
  oGap = 0;
  const std::vector<double>& params = interpolation->GetParameters();
  for (int i = 0; i + 1 < count; i++)
    oGap = std::max(oGap, MeasureGap(*oCurve, params[static_cast<std::size_t>(i)], params[static_cast<std::size_t>(i) + 1],
                                     PointOf(*iPoints, i), PointOf(*iPoints, i + 1)));
  double& largest = ZorGetUnFoldedAeroStatistics().MaxGapPolyline;
  largest = std::max(largest, oGap);
  // Comes after the measurement, since the parameters belong to the interpolated curve and a
  // successful switch removes that curve. The reported gap therefore describes the curve before it
  // became a line.
  if (hasReached(ZorQelVersionLevel_UnFoldedAero_CanonicDrop1)) SwitchCurveToCanonic(oCurve, oReversed, iData);
  return S_OK;
}

// Where the whole unfolding is flat, what should be a line is one.
void GeomTools::SwitchCurveToCanonic(ZorCurve*& ioCurve, unsigned char& oReversed, const ZorUnFoldedAeroDataTransfo& iData) {
  ZorSurface *flat = nullptr, *folded = nullptr;
  ZorCurve *flatLine = nullptr, *foldedLine = nullptr;
  double scale = 1, unused = 1;
  // Both surfaces must be planes and both curves must be lines. If one of the four is not, the
  // interpolated curve stays as it is.
  if (!ZorUnFoldedAeroTopoTools::GetPlaneSurface(_Factory, iData.GetSur_FP(), flat, scale) ||
      !ZorUnFoldedAeroTopoTools::GetPlaneSurface(_Factory, iData.GetSur_FD(), folded, unused) ||
      !ZorUnFoldedAeroTopoTools::GetLineCurve(_Factory, iData.GetBTL_FP(), flatLine) ||
      !ZorUnFoldedAeroTopoTools::GetLineCurve(_Factory, iData.GetBTL_FD(), foldedLine) || !flat || !folded || !flatLine ||
      !foldedLine)
    return;
  ZorCurveToCanonic recognition(_Factory, ioCurve, ioCurve->GetLimits(), nullptr);
  // The tolerance shrinks with the scale found for the first plane: a resolution of 0.001 and a
  // scale of 2 give 0.0005.
  recognition.SetTolerance(_Factory->GetResolution() / scale);
  recognition.Run();
  ZorCurve* line = nullptr;
  ZorCrvLimits limits;
  recognition.GetResult(line, limits);
  if (!line || line == ioCurve) return;
  // Recognition may also find another simple shape. That one is not wanted here, so it is removed
  // from the factory instead of being left behind.
  if (line->GetTypeCode() != ZorType::Line) {
    _Factory->Remove(line, 1);
    return;
  }
  const ZorMathPoint start = ioCurve->Eval(ioCurve->GetLimits().GetLow()).Point;
  // The recognised line may run against the curve. If its start is more than one resolution from
  // the curve's start, the caller is told to flip. This has to be settled before the curve is
  // removed below.
  oReversed = start.DistanceTo(line->Eval(limits.GetLow()).Point) > _Factory->GetResolution();
  _Factory->Remove(ioCurve, 1);
  line->SetLimits(limits);
  ioCurve = line;
}

unsigned char GeomTools::IsSetOfPointTwisted(const ZorGeoFactory_var& iFactory, const ZorMathSetOfPointsND* iPoints,
                                             ZorRawCollint* ioTwisted) {
  // Findings come back through ioTwisted, to which indices are appended without clearing it first;
  // the return value is 0 on every path that returns.
  if (!iFactory || !iPoints || !ioTwisted) {
    ZorQelnull();
    return 0;
  }
  const int count = iPoints->GetNumberOfPoints();
  std::vector<int> turns;  // points at which the polyline runs back
  for (int i = 1; i + 1 < count; i++) {
    const ZorMathDirection before = PointOf(*iPoints, i) - PointOf(*iPoints, i - 1);
    const ZorMathDirection after = PointOf(*iPoints, i + 1) - PointOf(*iPoints, i);
    // A negative dot product means the way turns by more than 90 degrees. For x values 0, 2, 1, 3
    // the steps are +2, -1, +2, so points 1 and 2 are both turns.
    if (before * after < 0) turns.push_back(i);
  }
  if (turns.empty()) return 0;
  int from = turns.front(), to = turns.back();
  // A lone turn is accepted only next to an end, where the end point itself has fallen behind its
  // neighbour; the distance is then measured to that end. Two turns enclose one backward stretch.
  // A lone turn elsewhere, or more than two turns, raises the error.
  if (turns.size() == 1 && from == 1)
    from = 0;
  else if (turns.size() == 1 && from == count - 2)
    to = count - 1;
  else if (turns.size() != 2)
    ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6911);
  for (int i = turns.front(); i <= turns.back(); i++) ioTwisted->Append(i);
  // A backward stretch is tolerated up to 100 resolutions, so 0.1 for a resolution of 0.001. The
  // indices are already in the list when a longer one raises the error.
  if (PointOf(*iPoints, from).DistanceTo(PointOf(*iPoints, to)) > 100 * iFactory->GetResolution())
    ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6911);
  return 0;
}

long GeomTools::Interpolation(ZorMathSetOfPointsND* iPoints, ZorMathSetOfPointsND* iFirstDerivatives,
                              ZorMathSetOfPointsND* iSecondDerivatives, ZorMathSetOfPointsND* iCodes, ZorCurve_var& oCurve) {
  if (!_TopData || !_Factory || !iPoints || !iFirstDerivatives || !iSecondDerivatives || !iCodes) return E_FAIL;
  const int count = iPoints->GetNumberOfPoints();
  // The four sets are read in parallel, one entry per point, so a different length in one of them
  // is refused before anything is built.
  for (const ZorMathSetOfPointsND* const set : {iFirstDerivatives, iSecondDerivatives, iCodes})
    if (set->GetNumberOfPoints() != count) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    const std::unique_ptr<ZorQuinticInterpolation> interpolation(
        ZorCreateCrvQuinticInterpolation(_Factory, _TopData->GetSoftwareConfiguration(), iPoints, nullptr, iFirstDerivatives,
                                         iSecondDerivatives, GetCodes(*iCodes).data(), 1));
    if (!interpolation) return E_FAIL;
    // This interpolation is run explicitly before it is asked for a curve, unlike the one in
    // InterpolateSetOfPoints.
    interpolation->Run();
    oCurve = interpolation->CreateCurve(_Factory);
    return oCurve ? S_OK : E_FAIL;
  });
}

long GeomTools::Interpolation(ZorMathSetOfPointsND* iPoints, ZorMathSetOfPointsND* iFirstDerivatives,
                              ZorMathSetOfPointsND* iSecondDerivatives, ZorMathSetOfPointsND* iCodes, ZorEdge_var& oEdge) {
  ZorCurve_var curve;
  const long status = Interpolation(iPoints, iFirstDerivatives, iSecondDerivatives, iCodes, curve);
  // The edge is built with orientation 1, so it follows the curve's own direction. No edge is
  // attempted when the curve failed.
  if (status != S_OK) return status;
  return MakeEdge(_Factory, _TopData, curve, 1, oEdge) ? S_OK : E_FAIL;
}

// Straight runs.

int GeomTools::IsLookLikeLinear(ZorSoftwareConfiguration* iConfiguration, const ZorMathSetOfPointsNDTwoTangents* iPoints,
                                int iCount, const int* iCoordinates) const {
  if (!iConfiguration || !iPoints || !iCoordinates || !_Factory) {
    ZorQelnull();
    return 0;
  }
  const double resolution = _Factory->GetResolution();
  using Numbers = std::vector<double>;
  // Picks the wanted coordinates only, so the test can run in a projection: with {0, 1}
  // differences in z do not count. Without a second point the first is taken as a vector, which
  // serves the tangents.
  const auto take = [&](const double* to, const double* from) {
    Numbers numbers;
    for (int i = 0; i < iCount; i++) numbers.push_back(to[iCoordinates[i]] - (from ? from[iCoordinates[i]] : 0));
    return numbers;
  };
  const auto multiply = [](const Numbers& first, const Numbers& second) {
    double sum = 0;
    for (std::size_t i = 0; i < first.size(); i++) sum += first[i] * second[i];
    return sum;
  };
  const int last = iPoints->GetNumberOfPoints() - 1;
  Numbers chord;
  // The chord runs from the first point to the last one that is at least 1e-6 away. Going
  // backwards finds a usable direction even when the polyline ends where it starts; if all points
  // coincide there is none and the answer is 0.
  for (int i = last; i > 0 && chord.empty(); i--)
    if (Numbers way = take(iPoints->GetPoint(i), iPoints->GetPoint(0)); multiply(way, way) >= 1e-12) chord = std::move(way);
  if (chord.empty()) return 0;
  const double chordSquare = multiply(chord, chord);
  const auto runsAlong = [&](const Numbers& way) {  // the square of the sine between them
    const double square = multiply(way, way), dot = multiply(chord, way);
    // Both sides are multiplied out, so a zero vector needs no division and passes. With chord
    // (10, 0, 0), way (5, 0.1, 0) and resolution 0.001 this compares 2501 - 2500 = 1 with 2.501,
    // so the point counts as on the line.
    return chordSquare * square - dot * dot <= chordSquare * resolution * square;
  };
  for (int i = 1; i < last; i++)
    if (!runsAlong(take(iPoints->GetPoint(i), iPoints->GetPoint(0)))) return 0;
  // The dot product enters squared, so a tangent that points backwards along the chord passes too.
  for (const double* const tangent : {iPoints->GetFirstTangent(), iPoints->GetLastTangent()})
    if (tangent && !runsAlong(take(tangent, nullptr))) return 0;
  // Points on the line must also advance along it: a step against the chord makes the run not
  // linear, while a zero step is allowed.
  for (int i = 1; i <= last; i++)
    if (multiply(chord, take(iPoints->GetPoint(i), iPoints->GetPoint(i - 1))) < 0) return 0;
  return 1;
}

// Holds three parallel sets with one row per point. Add and RemoveLast touch all three together,
// because Interpolation refuses sets of unequal length.
struct GeomTools::Constraints {
  PointSet First{3}, Second{3}, Codes{1};

  void Add(const double* iFirst, const double* iSecond, double iCode) {
    First.AddPoint(iFirst);
    Second.AddPoint(iSecond);
    Codes.AddPoint(&iCode);
  }
  void RemoveLast() {
    const int last = Codes.GetNumberOfPoints() - 1;
    for (PointSet* const set : {&First, &Second, &Codes}) set->RemovePoint(last);
  }
};

// Derivatives and codes that keep straight runs straight. With a reference length short runs and short polylines are left alone,
// and points that almost coincide stay free.
bool GeomTools::ConstrainStraightRuns(const ZorMathSetOfPointsND& iPoints, ZorMathSetOfPointsND& ioBreaks,
                                      const double* iReferenceLength, Constraints& oConstraints) const {
  constexpr double free = 0, imposed = 3, zero[] = {0, 0, 0};
  constexpr int allCoordinates[] = {0, 1, 2};
  const double last = iPoints.GetNumberOfPoints() - 1, length = iPoints.Length(), tiny = 5 * _Factory->GetResolution();
  // The last index closes the final run. It goes into the caller's own set and stays there after
  // the call.
  ioBreaks.AddPoint(&last);
  int start = 0;
  for (int i = 0; i < ioBreaks.GetNumberOfPoints(); i++) {
    const int end = static_cast<int>(std::floor(*ioBreaks.GetPoint(i) + 0.5));
    // Breaks must come in ascending order and stay within the points; otherwise the whole call
    // fails.
    if (end < start || end > last) return false;
    ZorMathSetOfPointsNDTwoTangents run(3);
    for (int point = start; point <= end; point++) run.AddPoint(iPoints.GetPoint(point));
    // With a polyline length of 50, a reference length must be below 500, and a run must be longer
    // than 5 to be tested.
    const bool isTested = !iReferenceLength || (*iReferenceLength < 10 * length && 10 * run.Length() > length);
    std::unique_ptr<ZorQuinticInterpolation> straight;
    // A run needs at least three points to be tested; a run of two stays free.
    if (isTested && end - start > 1 && IsLookLikeLinear(_TopData->GetSoftwareConfiguration(), &run, 3, allCoordinates))
      ZorAnswerErrors(E_FAIL, [&]() -> long {  // points that coincide make no curve
        std::unique_ptr<ZorQuinticInterpolation> curve(
            ZorCreateCrvQuinticInterpolation(_TopData->GetSoftwareConfiguration(), &run, nullptr, nullptr, nullptr, nullptr, 1));
        curve->Run();
        // Handed over only after Run has succeeded, so an error leaves straight empty and the run
        // is treated as free.
        straight = std::move(curve);
        return S_OK;
      });

    std::vector<double> codes(static_cast<std::size_t>(end - start) + 1, straight ? imposed : free);
    if (straight && iReferenceLength) {
      for (std::size_t j = 1; j < codes.size(); j++)
        if (PointOf(run, static_cast<int>(j)).DistanceTo(PointOf(run, static_cast<int>(j) - 1)) < tiny) codes[j] = free;
      // The end of a straight run must stay imposed, so its neighbour is freed instead. With
      // resolution 0.001 and points at 0, 5, 10 and 10.001, the codes go from 3, 3, 3, 0 to 3, 3,
      // 0, 3.
      if (codes.back() == free) {
        codes[codes.size() - 2] = free;
        codes.back() = imposed;
      }
    }
    // The point between two runs is there once: the straight one has it, and between two straight ones it is free.
    std::size_t first = 0;
    // Keeps one row per point: for breaks 3 and 6 the runs 0 to 3 and 3 to 6 give 7 rows, not 8.
    // If the earlier run was free and this one is straight, the old row is replaced; otherwise
    // this run's first row is skipped.
    if (const int count = oConstraints.Codes.GetNumberOfPoints(); count > 0) {
      const bool isImposed = *oConstraints.Codes.GetPoint(count - 1) == imposed;
      if (!isImposed && codes[0] == imposed) {
        oConstraints.RemoveLast();
      } else {
        first = 1;
        if (isImposed && codes[0] == imposed) oConstraints.Codes.SetPoint(count - 1, &free);
      }
    }
    for (std::size_t j = first; j < codes.size(); j++)
      oConstraints.Add(straight ? straight->GetTangents().GetPoint(static_cast<int>(j)) : zero,
                       straight ? straight->GetSecondDerivatives().GetPoint(static_cast<int>(j)) : zero, codes[j]);
    start = end;
  }
  return true;
}

long GeomTools::RecognizeLineAndFixFirstAndSecondDerivatives(ZorMathSetOfPointsND* iPoints, ZorMathSetOfPointsND* ioBreaks,
                                                             ZorMathSetOfPointsND*& oFirstDerivatives,
                                                             ZorMathSetOfPointsND*& oSecondDerivatives,
                                                             ZorMathSetOfPointsND*& oCodes, double iReferenceLength) {
  if (!iPoints || !ioBreaks || !_TopData || !_Factory || iPoints->GetNumberOfPoints() == 0) return E_FAIL;
  Constraints constraints;
  if (!ConstrainStraightRuns(*iPoints, *ioBreaks, &iReferenceLength, constraints)) return E_FAIL;
  // The caller receives three newly allocated sets and has to delete them. On failure the output
  // pointers are left as they were.
  oFirstDerivatives = new PointSet(std::move(constraints.First));
  oSecondDerivatives = new PointSet(std::move(constraints.Second));
  oCodes = new PointSet(std::move(constraints.Codes));
  return S_OK;
}

long GeomTools::NewInterpolateSetOfPoints(ZorMathSetOfPointsNDTwoTangents* iPoints, ZorMathSetOfPointsND* ioBreaks,
                                          ZorCurve*& oCurve) {
  if (!iPoints || !ioBreaks || !_TopData || !_Factory || iPoints->GetNumberOfPoints() == 0) return E_FAIL;
  Constraints constraints;
  // Without a reference length the length limits fall away, and close points in a straight run
  // stay imposed.
  if (!ConstrainStraightRuns(*iPoints, *ioBreaks, nullptr, constraints)) return E_FAIL;
  ZorCurve_var curve;
  const long status = Interpolation(iPoints, &constraints.First, &constraints.Second, &constraints.Codes, curve);
  oCurve = curve;
  return status;
}
