#include "ZorSpinedSkin.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"
#include "search/ZorBodySearch.h"
#include "search/ZorFacePosition.h"

// A section is walked this much farther than the straight way to a point, which is enough for half a turn; then so much farther
// again.
static constexpr double MoreThanHalfTurn = 1.6, Longer = 3;
// How far past borders a point is looked for, against the straight way there.
static constexpr double MostPastBorder = 7;
static constexpr int MostStepsToFoot = 10;
// In resolutions: how far a point may lie off the skin.
static constexpr double OffSkin = 3;
// The same of an arc that stands for a section.
static constexpr double ArcPrecision = 1e-3;
// Where along the reference curve its sides are told from each other: most often half-way.
static constexpr std::array PlacesForSides{0.5, 0.25, 0.75, 0.0, 1.0};

// Next to a place of a face. None when it lies off the face, or farther from the point than the tolerance.
static std::optional<ZorPlaceOnFace> FindNear(const ZorPlaceOnFace& iPlace, const ZorMathPoint& iPoint, double iTolerance) {
  ZorPlaceOnFace place = iPlace;
  ZorSurEvalLocal local;
  for (int step = 0; step < MostStepsToFoot; step++) {
    place.Face->GetSurface()->Eval(place.Param, ZorSurEvalCommand::Point | ZorSurEvalCommand::First, local);
    const ZorMathVector way = iPoint - local.Point;
    const double e = local.U * local.U, f = local.U * local.V, g = local.V * local.V, turn = e * g - f * f;
    if (!(turn > 0)) return std::nullopt;
    const double byU = (way * local.U * g - way * local.V * f) / turn, byV = (way * local.V * e - way * local.U * f) / turn;
    place.Param.U += byU;
    place.Param.V += byV;
    if ((local.U * byU + local.V * byV).Norm() > 1e-10) continue;
    const bool isThere = way.Norm() <= iTolerance && ZorFindPosition(place.Face, place.Param).Side != 1;
    return isThere ? std::optional(place) : std::nullopt;
  }
  return std::nullopt;
}

// Most points follow each other along the spine.
ZorPlaceOnFace ZorSpinedSkin::FindOnSkin(const ZorMathPoint& iPoint) const {
  if (const auto near = _Last.Face ? FindNear(_Last, iPoint, _Resolution) : std::nullopt) return _Last = *near;
  const ZorBodyPlace place = ZorFindNearestOnBody(_Skin, iPoint);
  return _Last = {dynamic_cast<ZorFace*>(place.Carrier), place.SurfaceParam};
}

ZorSpinedSkin::ZorSpinedSkin(ZorBody* iSkin, std::shared_ptr<ZorUnFoldedAeroWireMapping> iSpine,
                             std::shared_ptr<ZorUnFoldedAeroWireMapping> iReference, const ZorMathDirection* iSide)
    : _Skin(iSkin),
      _Spine(std::move(iSpine)),
      _Reference(std::move(iReference)),
      _Walker(iSkin),
      _Resolution(iSkin->GetFactory()->GetResolution()) {
  const ZorMathBox& box = iSkin->GetBoundingBox();
  _Longest = 6 * (box.GetHigh() - box.GetLow()).Norm();
  _Sign = FindSign(iSide);
}

// Seen with the normal that the face has in the skin.
ZorMathVector ZorSpinedSkin::GetLeft(const ZorPlaceOnFace& iPlace, const ZorMathVector& iAlong) const {
  ZorMathDirection normal;
  iPlace.Face->GetNormal(iPlace.Param, normal);
  for (const ZorDomain* domain : iPlace.Face->GetDomains(_Skin))
    if (domain->GetOrientation(iPlace.Face) == -1) normal = -normal;
  return normal ^ iAlong;
}

int ZorSpinedSkin::FindSign(const ZorMathDirection* iSide) const {
  constexpr double clear = 0.1;
  const ZorUnFoldedAeroWireMapping& reference = GetReference();
  double clearest = 0;
  for (const double part : PlacesForSides) {
    const ZorUnFoldedAeroWireMapping::Local local = reference.Eval(reference.GetMapping().GetPlace(part));
    const ZorPlaceOnFace place = FindOnSkin(local.Point);
    if (!place.Face) continue;
    const ZorMathVector left = GetLeft(place, local.Tangent);
    const auto walk = [&](const ZorMathVector& way) {
      return _Walker.WalkSection(place.Face, place.Param, local.Tangent, way, 10 * _Resolution);
    };
    if (!iSide) {
      const bool isLeft = walk(left).Length > _Resolution, isRight = walk(-left).Length > _Resolution;
      if (isLeft != isRight) return isLeft ? 1 : -1;
      continue;
    }
    // At a sharp edge the skin leaves to the other side in the plane of another face.
    const auto leave = [&](const ZorMathVector& way) {
      const ZorGeodesicPath path = walk(way);
      return path.Length > _Resolution ? ZorMathVector(path.EndDirection) : way;
    };
    const bool isOnEdge = ZorFindPosition(place.Face, place.Param).Side == 0;
    const double towards = (isOnEdge ? (leave(left) - leave(-left)) / 2 : left) * *iSide;
    if (std::abs(towards) > std::abs(clearest)) clearest = towards;
    if (std::abs(clearest) > clear) break;
  }
  return clearest < 0 ? -1 : 1;
}

std::optional<ZorSpinedSkin::Section> ZorSpinedSkin::FindSection(const Place& iPlace) const {
  ZorUnFoldedAeroWireMapping::Local start = _Spine->Eval(iPlace);
  const ZorMathDirection plane = start.Tangent;
  if (_Reference) {
    const std::optional<Place> crossing = _Reference->FindCrossing(start);
    if (!crossing) return std::nullopt;
    start = _Reference->Eval(*crossing);
  }
  const ZorPlaceOnFace place = FindOnSkin(start.Point);
  if (!place.Face) return std::nullopt;
  return Section{place, place.Face->GetSurface()->EvalPoint(place.Param), plane,
                 GetLeft(place, start.Tangent) * static_cast<double>(_Sign)};
}

ZorSpinedSkin::Section ZorSpinedSkin::FindSectionAcross(const ZorGeodesicPath& iPath, const ZorMathVector& iSide) const {
  return {{iPath.EndFace, iPath.EndParam}, iPath.End, iPath.EndDirection, iSide};
}

static bool IsOnFace(const ZorGeodesicPath& iPath) {
  return iPath.EndFace && ZorFindPosition(iPath.EndFace, iPath.EndParam).Side != 1;
}

ZorGeodesicPath ZorSpinedSkin::Walk(const Section& iSection, double iLength) const {
  const ZorMathVector way = iLength < 0 ? -iSection.Side : iSection.Side;
  const double length = std::abs(iLength);
  const auto walk = [&](bool passes) {
    return _Walker.WalkSection(iSection.Start.Face, iSection.Start.Param, iSection.Plane, way, length, passes);
  };
  ZorGeodesicPath path = walk(false);
  if (path.IsAtBorder)
    if (ZorGeodesicPath past = walk(true); IsOnFace(past)) path = std::move(past);
  if (!path.EndFace) {  // no way at all
    path.End = iSection.Point;
    path.EndDirection = way;
    path.EndFace = iSection.Start.Face;
    path.EndParam = iSection.Start.Param;
  }
  if (const double rest = length - path.Length; rest > 0) path.End += path.EndDirection * rest;
  return path;
}

// The circle that a section has in common with the skin up to its bend at the start; a line when it isn't bent.
struct ZorSpinedSkin::Arc {
  ZorMathPoint Start;
  ZorMathVector Along, Inwards;  // unit vectors: the positive way, and across it in the plane of the section
  double Bend;

  ZorMathPoint Eval(double iLength) const {
    const double angle = Bend * iLength, half = std::sin(angle / 2);
    return std::abs(angle) < 1e-9 ? Start + Along * iLength
                                  : Start + Along * (std::sin(angle) / Bend) + Inwards * (2 * half * half / Bend);
  }
  // To the foot of the point on the arc.
  double Measure(const ZorMathPoint& iPoint) const {
    const double along = (iPoint - Start) * Along, inwards = (iPoint - Start) * Inwards;
    return std::abs(Bend * along) < 1e-9 && std::abs(Bend * inwards) < 1 ? along
                                                                         : std::atan2(Bend * along, 1 - Bend * inwards) / Bend;
  }
};

std::optional<ZorSpinedSkin::Arc> ZorSpinedSkin::FindArc(const Section& iSection) const {
  constexpr double leastSine = 0.1;  // of the angle between the section and the skin
  ZorSurEvalLocal local;
  iSection.Start.Face->GetSurface()->Eval(iSection.Start.Param, ZorSurEvalCommand::First + ZorSurEvalCommand::Second, local);
  const ZorMathVector cross = local.U ^ local.V;
  const double uu = local.U * local.U, uv = local.U * local.V, vv = local.V * local.V, square = uu * vv - uv * uv;
  if (!(square > 1e-12 * uu * vv)) return std::nullopt;
  const ZorMathVector normal = cross / std::sqrt(square);
  ZorMathVector along = normal ^ iSection.Plane;
  if (along.Norm() < leastSine) return std::nullopt;
  along = along / along.Norm() * (along * iSection.Side < 0 ? -1.0 : 1.0);
  const ZorMathVector inwards = iSection.Plane ^ along;
  const double byU = (along * local.U * vv - along * local.V * uv) / square,
               byV = (along * local.V * uu - along * local.U * uv) / square;
  const double bend = (local.UU * (byU * byU) + local.UV * (2 * byU * byV) + local.VV * (byV * byV)) * normal;
  return Arc{iSection.Point, along, inwards, bend / (normal * inwards)};
}

// Between two places of a face, but for their surroundings: into a hole, or over a notch.
static bool LeavesFace(const ZorPlaceOnFace& iFrom, const ZorPlaceOnFace& iTo, double iSurroundings) {
  if (iSurroundings >= 0.5) return false;
  const auto placeAt = [&](double ratio) {
    return ZorSurParam{std::lerp(iFrom.Param.U, iTo.Param.U, ratio), std::lerp(iFrom.Param.V, iTo.Param.V, ratio)};
  };
  return ZorFindExit(iFrom.Face, placeAt(iSurroundings), placeAt(1 - iSurroundings)) < 1;
}

// Half-way and at its end. What lies there, and has the same bend at the start, lies on the surface all the way.
bool ZorSpinedSkin::IsOnSkin(const Section& iSection, const Arc& iArc, double iLength) const {
  constexpr double mostOfTurn = 0.9;  // the other way may be the shorter one beyond half of it
  if (!(std::abs(iLength * iArc.Bend) < mostOfTurn * M_PI)) return false;
  ZorPlaceOnFace place = iSection.Start;
  for (const double part : {0.5, 1.0}) {
    const std::optional<ZorPlaceOnFace> next = FindNear(place, iArc.Eval(part * iLength), ArcPrecision * _Resolution);
    if (!next || LeavesFace(place, *next, 2 * _Resolution / std::abs(iLength))) return false;
    place = *next;
  }
  return true;
}

// Nobody knows beforehand on which side the point is reached, nor how far the section bends on the way. Short walks on both sides
// come first; then longer ones, unless the section ends or comes back to its start; and past borders only when the skin itself
// doesn't lead there: over holes and notches of a face, not where its surface goes on beyond it.
std::optional<double> ZorSpinedSkin::Measure(const Section& iSection, const ZorMathPoint& iPoint) const {
  const ZorMathVector chord = iPoint - iSection.Point;
  const double straight = chord.Norm();
  if (straight <= 1e-9) return 0;
  if (const std::optional<Arc> arc = _HasArcs ? FindArc(iSection) : std::nullopt) {
    const double length = arc->Measure(iPoint);
    if (arc->Eval(length).DistanceTo(iPoint) <= ArcPrecision * _Resolution && IsOnSkin(iSection, *arc, length)) return length;
  }
  ZorGetUnFoldedAeroStatistics().HasArcFailed |= _HasArcs;
  const double first = chord * iSection.Side < 0 ? -1 : 1;
  const auto comesBy = [&](const ZorGeodesicPath& path, const ZorMathPoint& point) {
    std::vector<ZorGeodesicApproach> approaches = ZorGeodesicWalker::FindApproaches(path, point);
    std::erase_if(approaches, [&](const ZorGeodesicApproach& approach) { return approach.Distance > OffSkin * _Resolution; });
    return approaches;
  };
  for (const bool passes : {false, true}) {
    const double longest = passes ? MostPastBorder * straight + _Resolution : _Longest;
    bool isOpen = true;
    for (double length = MoreThanHalfTurn * straight + OffSkin * _Resolution; isOpen && length < longest; length *= Longer) {
      isOpen = false;
      for (const double sense : {first, -first}) {
        const ZorGeodesicPath path =
            _Walker.WalkSection(iSection.Start.Face, iSection.Start.Param, iSection.Plane, iSection.Side * sense, length, passes);
        for (const ZorGeodesicApproach& approach : comesBy(path, iPoint)) {
          const ZorGeodesicPath way = Walk(iSection, sense * approach.Length);
          if (passes && !IsOnFace(way)) continue;
          // Exact where the walk ends.
          return sense * (approach.Length + (iPoint - way.End) * way.EndDirection);
        }
        isOpen = isOpen || (!path.IsAtBorder && path.Length >= length * 0.999 && comesBy(path, iSection.Point).empty());
      }
    }
  }
  return std::nullopt;
}

std::optional<double> ZorSpinedSkin::Measure(const Place& iPlace, const ZorMathPoint& iPoint) const {
  const std::optional<Section> section = FindSection(iPlace);
  return section ? Measure(*section, iPoint) : std::nullopt;
}

std::optional<ZorMathPoint> ZorSpinedSkin::FindPoint(const Place& iPlace, double iAcross) const {
  const std::optional<Section> section = FindSection(iPlace);
  if (!section) return std::nullopt;
  if (const std::optional<Arc> arc = _HasArcs ? FindArc(*section) : std::nullopt; arc && IsOnSkin(*section, *arc, iAcross))
    return arc->Eval(iAcross);
  ZorGetUnFoldedAeroStatistics().HasArcFailed |= _HasArcs;
  return Walk(*section, iAcross).End;
}

std::optional<ZorMathVector> ZorSpinedSkin::GetSide(const Place& iPlace) const {
  const std::optional<Section> section = FindSection(iPlace);
  if (!section) return std::nullopt;
  return section->Side;
}

std::optional<double> ZorSpinedSkin::GetGirth(const Place& iPlace) const {
  const std::optional<Section> section = FindSection(iPlace);
  if (!section) return std::nullopt;
  for (double length = _Longest / 6; length <= _Longest; length *= Longer) {
    const ZorGeodesicPath path =
        _Walker.WalkSection(section->Start.Face, section->Start.Param, section->Plane, section->Side, length);
    for (const ZorGeodesicApproach& approach : ZorGeodesicWalker::FindApproaches(path, section->Point)) {
      // It also comes by its start before it has left it.
      if (approach.Distance > OffSkin * _Resolution || approach.Length <= 2 * OffSkin * _Resolution) continue;
      const ZorGeodesicPath way = Walk(*section, approach.Length);
      return approach.Length + (section->Point - way.End) * way.EndDirection;  // exact where the walk ends
    }
    if (path.IsAtBorder || path.Length < length * 0.999) break;
  }
  return std::nullopt;
}

std::optional<ZorSpinedSkin::PastEnd> ZorSpinedSkin::MeasurePastEnd(const ZorMathPoint& iPoint) const {
  if (_Spine->IsClosed()) return std::nullopt;
  const auto distanceTo = [&](bool isLast) { return _Spine->Eval(_Spine->GetEnd(isLast)).Point.DistanceTo(iPoint); };
  const bool isLast = distanceTo(true) < distanceTo(false);
  const std::optional<Section> section = FindSection(_Spine->GetEnd(isLast));
  if (!section) return std::nullopt;

  const ZorMathVector toPoint = iPoint - section->Point;
  double across = 0, least = ZorMathInfinite;
  if (std::abs(toPoint * section->Side) <= 1e-9 * (1 + toPoint.Norm())) least = toPoint.Norm();
  for (const double sense : {1.0, -1.0}) {
    const ZorGeodesicPath path = Walk(*section, sense * (MoreThanHalfTurn * toPoint.Norm() + _Resolution));
    for (const ZorGeodesicApproach& approach : ZorGeodesicWalker::FindApproaches(path, iPoint))
      if (approach.Distance < least) {
        least = approach.Distance;
        across = sense * approach.Length;
      }
  }
  if (least >= ZorMathInfinite) return std::nullopt;
  const ZorMathVector outwards = isLast ? section->Plane : -section->Plane;
  const std::optional<double> beyond = Measure(FindSectionAcross(Walk(*section, across), outwards), iPoint);
  if (!beyond || *beyond < -_Resolution) return std::nullopt;  // round the skin and back over the spine
  return PastEnd{isLast, across, *beyond};
}

std::optional<ZorMathPoint> ZorSpinedSkin::FindPointPastEnd(const PastEnd& iPlace) const {
  const std::optional<Section> section = FindSection(_Spine->GetEnd(iPlace.IsLast));
  if (!section) return std::nullopt;
  const ZorMathVector outwards = iPlace.IsLast ? section->Plane : -section->Plane;
  return Walk(FindSectionAcross(Walk(*section, iPlace.Across), outwards), iPlace.Beyond).End;
}
