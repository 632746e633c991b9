/*
 * Carries points of a curve to their images, turns rows of images into curves, and joins those
 * curves into a wire body that is laid on a skin where that works. ZorTakeSteps spreads parameters
 * evenly; ZorCarryPoints has a callback fill in the images and halves gaps until a quintic curve
 * through them fits. AddEdge makes one curve from parameters and images and stores it. It has to
 * be called before CreateBody, which joins the stored curves in order and reports their indices as
 * origins. Distances are mostly judged in resolutions of the factory.
 */
#include "ZorWireImage.h"

#include <algorithm>
#include <cmath>

#include "ZorReportWire.h"
#include "ZorUnFoldedAeroTools/ZorPointOfSet.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroQuinticPiece.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"
#include "build/ZorTopWire.h"
#include "curves/ZorQuinticInterpolation.h"
#include "project/ZorLayDownOperator.h"
#include "system/ZorError.h"

// How often all gaps are halved at most.
static constexpr int MostHalvings = 16;
// In resolutions: how well the curve keeps to the images, and how near points come to each other.
static constexpr double Precision = 0.1, NearestPoints = 25;
// No curve goes through points that are nearer than that.
static constexpr double OnePoint = 1e-9;
// An image that is stretched more than that is torn.
static constexpr double MostStretched = 1000;
// Sine of the angle at which a straight image may leave the tangent that it shares with its neighbour.
static constexpr double SmoothTurn = 1e-3;

using Images = ZorMathSetOfPointsNDTwoTangents;

// Smooth, at speeds near 1, and with the tangents at the ends that there are.
static std::unique_ptr<ZorQuinticInterpolation> Interpolate(const std::vector<double>& iParams, const Images& iImages) {
  const double length = iImages.Length(), range = iParams.back() - iParams.front();
  std::vector<double> params;
  // Parameters are mapped linearly onto 0 up to the length of the images, so that parameter and
  // distance grow at about the same rate. Parameters 2, 3 and 6 with images 8 long become 0, 2 and
  // 8. The first and last must differ, as their difference is the divisor.
  for (const double param : iParams) params.push_back((param - iParams.front()) / range * length);
  std::vector<int> kinds(iParams.size(), ZorQuinticInterpolation::Free), norms(iParams.size(), 0);
  // The copy merely gives the tangents as many entries as there are images. Entries that impose
  // doesn't overwrite still hold positions, which is why they stay marked Free.
  ZorMathSetOfPointsND tangents = iImages;
  const auto impose = [&](const double* tangent, int index) {
    if (!tangent) return;
    tangents.SetPoint(index, tangent);
    kinds[static_cast<std::size_t>(index)] = ZorQuinticInterpolation::Tangent;
  };
  impose(iImages.GetFirstTangent(), 0);
  impose(iImages.GetLastTangent(), iImages.GetNumberOfPoints() - 1);
  std::unique_ptr<ZorQuinticInterpolation> curve(
      ZorCreateCrvQuinticInterpolation(nullptr, &iImages, params.data(), &tangents, nullptr, kinds.data(), 1));
  curve->SetTangentNorms(norms.data());
  curve->Run();
  return curve;
}

static std::unique_ptr<ZorQuinticInterpolation> Interpolate(const std::vector<ZorCarriedPoint>& iPoints) {
  std::vector<double> params;
  Images images(3, static_cast<int>(iPoints.size()));
  for (const ZorCarriedPoint& point : iPoints) {
    params.push_back(point.Param);
    images.AddPoint(point.Image);
  }
  return Interpolate(params, images);
}

// Since Interpolate maps parameters linearly, half-way along a piece is also the mean of the two
// original parameters. That lets ZorCarryPoints compare this point with one carried at the mean.
static ZorMathPoint EvalMiddle(const ZorQuinticInterpolation& iCurve, std::size_t iPoint) {
  const int point = static_cast<int>(iPoint);
  return ZorUnFoldedAeroQuinticPiece(iCurve, point, point + 1).EvalPoint(0.5);
}

// Being near the chord isn't enough: the images must also advance strictly along it, so one that
// doubles back or repeats a point isn't replaced by a line.
static bool IsStraight(const Images& iImages, double iTolerance) {
  const int last = iImages.GetNumberOfPoints() - 1;
  const ZorMathLine line(PointOf(iImages, 0), PointOf(iImages, last) - PointOf(iImages, 0));
  const ZorMathDirection along(PointOf(iImages, last) - PointOf(iImages, 0));
  // For a tangent of length 1 the norm of the cross product is the sine of the angle, so a tangent
  // that points backwards passes too. An end without a tangent sets no condition.
  for (const double* const tangent : {iImages.GetFirstTangent(), iImages.GetLastTangent()})
    if (tangent && (ZorMathVector(tangent[0], tangent[1], tangent[2]) ^ along).Norm() > SmoothTurn) return false;
  double before = -1;
  for (int i = 0; i <= last; i++) {
    ZorMathPoint foot;
    const double at = line.Project(PointOf(iImages, i), foot);
    if (foot.DistanceTo(PointOf(iImages, i)) > iTolerance || at <= before) return false;
    before = at;
  }
  return true;
}

std::vector<ZorCarriedPoint> ZorTakeSteps(const ZorLimitedCurve& iCurve, int iCount) {
  const double from = iCurve.GetFirstParam().GetValue(), to = iCurve.GetLastParam().GetValue();
  std::vector<ZorCarriedPoint> points(static_cast<std::size_t>(iCount));
  // Subtracting 1.0 keeps the division from being one of integers: a count of 5 gives the shares
  // 0, 0.25, 0.5, 0.75 and 1. The count must be at least 2.
  for (int i = 0; i < iCount; i++) points[static_cast<std::size_t>(i)].Param = from + (to - from) * (i / (iCount - 1.0));
  return points;
}

// A section through a corner of the skin may go another way than all those beside it. Such a point goes; an end takes the image
// next to it. The points that were added on the way there go too.
static void DropStrays(const ZorCurve* iCurve, std::vector<ZorCarriedPoint>& ioPoints, double iResolution) {
  const auto isTorn = [&](std::size_t one, std::size_t other) {
    return ioPoints[one].Image.DistanceTo(ioPoints[other].Image) > NearestPoints * iResolution;
  };
  // Near on the curve, but far apart in the image: at most 12.5 resolutions against more than 25.
  const auto jumps = [&](std::size_t one, std::size_t other) {
    const double way = iCurve->EvalPoint(ioPoints[one].Param).DistanceTo(iCurve->EvalPoint(ioPoints[other].Param));
    return way <= NearestPoints / 2 * iResolution && isTorn(one, other);
  };
  bool hasStrays = false;
  // A stray jumps from each neighbour it has. With sources 3 resolutions apart and images at 0, 60
  // and 2, the middle one goes, as 0 and 2 are near each other. If the neighbours are torn from
  // each other as well, the point stays. After an erasure the index steps back, so that the point
  // moving up is tested too.
  for (std::size_t i = 0; i < ioPoints.size() && ioPoints.size() > 2; i++) {
    const bool isFirst = i == 0, isLast = i + 1 == ioPoints.size();
    if ((!isFirst && !jumps(i - 1, i)) || (!isLast && !jumps(i, i + 1))) continue;
    if (isFirst || isLast)
      ioPoints[i].Image = ioPoints[isFirst ? 1 : i - 1].Image;
    else if (!isTorn(i - 1, i + 1))
      ioPoints.erase(ioPoints.begin() + static_cast<std::ptrdiff_t>(i--));
    else
      continue;
    hasStrays = true;
  }
  // Thins out what is left, keeping both ends. Images at 0, 10, 30 and 40 resolutions on a line
  // leave 0 and 40: 10 is too near the start, 30 too near the end. This also removes the neighbour
  // whose image an end has taken; two equal images in a row would make ZorCarryPoints fail.
  for (std::size_t i = 1; hasStrays && i + 1 < ioPoints.size();)
    if (isTorn(i - 1, i) && (i + 2 < ioPoints.size() || isTorn(i, i + 1)))
      i++;
    else
      ioPoints.erase(ioPoints.begin() + static_cast<std::ptrdiff_t>(i));
}

// False as soon as one point can't be carried, or when the images stand still or are torn;
// ioPoints may then be changed already.
bool ZorCarryPoints(ZorCurve* iCurve, const ZorCarryPoint& iCarry, bool iAddsPoints, std::vector<ZorCarriedPoint>& ioPoints) {
  const double resolution = iCurve->GetFactory()->GetResolution();
  for (std::size_t i = 0; i < ioPoints.size(); i++) {
    // Each point starts from what the carrying of the one before has left, so the order along the
    // curve matters. A foot that is already given is kept, while the sides are always taken over.
    if (i && !ioPoints[i].Foot) ioPoints[i].Foot = ioPoints[i - 1].Foot;
    if (i) ioPoints[i].FlatSide = ioPoints[i - 1].FlatSide;
    if (i) ioPoints[i].FoldedSide = ioPoints[i - 1].FoldedSide;
    if (!iCarry(ioPoints[i])) return false;
  }
  const std::size_t first = ioPoints.size();
  double length = 0;
  for (std::size_t i = 1; i < ioPoints.size(); i++) length += ioPoints[i].Image.DistanceTo(ioPoints[i - 1].Image);
  bool isOpen = iAddsPoints && length > NearestPoints * resolution;
  // Equal neighbours matter only in a long image, because CreateCurve makes a short one a line or
  // nothing without interpolating.
  const auto standsStill = [&] {
    const auto areOne = [](const auto& one, const auto& other) { return one.Image.DistanceTo(other.Image) <= OnePoint; };
    return length > NearestPoints * resolution && std::ranges::adjacent_find(ioPoints, areOne) != ioPoints.end();
  };
  // Each round carries the middle of every open gap and compares it with the curve through the
  // points of the round before. IsOpen belongs to the gap after a point. A middle that is off
  // opens both halves; one that fits is kept but closes them. After 16 rounds a gap can be down to
  // 1/65536 of its parameter range.
  for (int halving = 0; isOpen && halving < MostHalvings; halving++) {
    if (standsStill()) return false;
    const std::unique_ptr<ZorQuinticInterpolation> curve = Interpolate(ioPoints);
    std::vector<ZorCarriedPoint> finer;
    isOpen = false;
    for (std::size_t i = 0; i < ioPoints.size(); i++) {
      finer.push_back(ioPoints[i]);
      if (i + 1 == ioPoints.size() || !ioPoints[i].IsOpen) continue;
      finer.back().IsOpen = false;
      if (ioPoints[i].Image.DistanceTo(ioPoints[i + 1].Image) <= NearestPoints * resolution) continue;
      // The copy hands on the foot and sides of the point before as a start for carrying the
      // middle.
      ZorCarriedPoint middle = ioPoints[i];
      middle.Param = (ioPoints[i].Param + ioPoints[i + 1].Param) / 2;
      if (!iCarry(middle)) return false;
      const bool isOff = EvalMiddle(*curve, i).DistanceTo(middle.Image) > Precision * resolution;
      finer.back().IsOpen = middle.IsOpen = isOff;
      finer.push_back(middle);
      isOpen = isOpen || isOff;
    }
    ioPoints = std::move(finer);
  }
  // Still open after the last round means that halving didn't help, as happens at a jump.
  if (isOpen) DropStrays(iCurve, ioPoints, resolution);
  if (standsStill()) return false;

  for (std::size_t i = 1; i < ioPoints.size(); i++) {
    const double way = iCurve->EvalPoint(ioPoints[i].Param).DistanceTo(iCurve->EvalPoint(ioPoints[i - 1].Param));
    // The added term spares points that lie close together. If they are 0.1 resolutions apart on
    // the curve, their images may be 100 + 25 = 125 resolutions apart.
    if (ioPoints[i].Image.DistanceTo(ioPoints[i - 1].Image) > MostStretched * way + NearestPoints * resolution) return false;
  }
  ZorGetUnFoldedAeroStatistics().NbInitialPoints += static_cast<int>(first);
  ZorGetUnFoldedAeroStatistics().NbQuinticPoints += static_cast<int>(ioPoints.size());
  return true;
}

// Null when there is nothing between the ends.
static ZorCurve* CreateCurve(ZorGeoFactory* iFactory, const std::vector<double>& iParams, const Images& iImages) {
  const double resolution = iFactory->GetResolution();
  const ZorMathPoint start = PointOf(iImages, 0), end = PointOf(iImages, iImages.GetNumberOfPoints() - 1);
  // With a resolution of 0.001, images of length 0.02 give null if their ends are 0.0005 apart,
  // and a line if they are 0.005 apart.
  const bool isShort = iImages.Length() <= NearestPoints * resolution;
  if (isShort && start.DistanceTo(end) <= resolution) return nullptr;
  if (isShort || IsStraight(iImages, Precision * resolution))
    return iFactory->CreateLine(ZorTemporary(iFactory->CreatePoint(start)).get(), ZorTemporary(iFactory->CreatePoint(end)).get());
  const std::unique_ptr<ZorQuinticInterpolation> curve = Interpolate(iParams, iImages);
  // A reference into the statistics, so the widest gap between curve and polyline builds up over
  // all calls.
  double& gap = ZorGetUnFoldedAeroStatistics().MaxGapPolyline;
  for (int i = 1; i < iImages.GetNumberOfPoints(); i++) {
    const ZorMathPoint middle = PointOf(iImages, i - 1) + (PointOf(iImages, i) - PointOf(iImages, i - 1)) / 2;
    gap = std::max(gap, EvalMiddle(*curve, static_cast<std::size_t>(i) - 1).DistanceTo(middle));
  }
  return curve->CreateCurve(iFactory);
}

ZorWireImage::ZorWireImage(const ZorUnFoldedAeroWireMapping& iWire)
    : _Wire(iWire), _Resolution(iWire.GetWire()->GetFactory()->GetResolution()) {}

// The entry is added even when there is no curve, so that an index in _Edges counts the calls.
// Made owns the curve, and Curve only points to it.
void ZorWireImage::AddEdge(const std::vector<double>& iParams, const Images& iImages) {
  Edge& edge = _Edges.emplace_back();
  edge.Made.reset(CreateCurve(_Wire.GetWire()->GetFactory(), iParams, iImages));
  if (edge.Made) edge.Curve = {edge.Made.get(), edge.Made->GetLimits(), 1};
}

// An image that doesn't lie on the skin all along stays as it is.
ZorBody* ZorWireImage::CreateBody(ZorBody* iSkin, const ZorTopData& iTopData) const {
  ZorGeoFactory* const factory = _Wire.GetWire()->GetFactory();
  std::vector<ZorLimitedCurve> curves;
  std::vector<int> origins;
  for (std::size_t i = 0; i < _Edges.size(); i++) {
    if (!_Edges[i].Curve.Curve) continue;
    curves.push_back(_Edges[i].Curve);
    origins.push_back(static_cast<int>(i));
  }
  if (curves.empty()) return nullptr;
  ZorTopData silent = iTopData.GetSilentCopy();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(factory, &silent, curves));
  wire->SetTolerance(ZorWidestGapOfImages * _Resolution);
  wire->SetFreezeMode(0);
  wire->Run();
  ZorTemporary<ZorBody> made(wire->GetResult());

  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData.GetSoftwareConfiguration()));
  ZorReportWire(_Wire.GetWire(), static_cast<ZorWire*>(made->GetDomain(1)), origins, journal);
  // Laying writes to a journal of its own, which is merged only if its result is taken. Otherwise
  // the journal would tell of cells that the returned body doesn't have.
  const auto layingJournal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData.GetSoftwareConfiguration()));
  ZorTopData layingData(iTopData.GetSoftwareConfiguration(), layingJournal);
  const std::unique_ptr<ZorLayDownOperator> laying(ZorCreateTopLayDown(factory, &layingData, made.get(), iSkin));
  laying->SetFreezeMode(0);
  try {
    laying->Run();
  } catch (const ZorXHContext&) {  // some of it has no curve on a face
  }
  // When laying gives back the body it was given, made holds it already, and a second holder must
  // not take it. Another result replaces made only under the two diagnostics below.
  if (made != laying->GetResult()) {
    ZorTemporary<ZorBody> laid(laying->GetResult());
    if (laying->GetDiagnostic() == ZorLayDownAll || laying->GetDiagnostic() == ZorLayDownMoved) {
      made = std::move(laid);
      layingJournal->Duplicate(journal, 0);
    }
  }
  // The skin's cells are taken out before the caller's journal gets its copy.
  journal->ForgetObjects(iSkin->GetCells());
  journal->Tass();
  if (iTopData.GetJournal()) journal->Duplicate(iTopData.GetJournal(), 0);
  return made.release();
}
