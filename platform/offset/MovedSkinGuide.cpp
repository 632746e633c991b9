/*
 * Finds the line in which two moved faces meet by marching from one solved corner to the other.
 * Each step follows the last tangent and is then corrected until the spot lies on both faces. The
 * spots give a cubic in space and a broken line in each face's parameters, all over the same
 * summed chord length. The edge is written only once the march has arrived, so it is unchanged
 * when the result is false.
 */
#include <Geom_BSplineCurve.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/CubicThrough.h"
#include "offset/MovedSkin.h"

namespace {

constexpr double LeastSine = 0.02;     // of the angle between faces that tell where their edge runs
constexpr double LargestTurn = 0.985;  // cosine between two spots
constexpr int MostGuideSpots = 2000;

struct GuideSpot {
  gp_XYZ Point, Along;
  gp_XY Places[2];
  double Param = 0;
};

}  // namespace

// Follows the edge itself from corner to corner, over both moved faces. Where it has moved farther than its old place bends,
// planes across that one cut it here and there.
bool MovedSkin::GuideAlongFaces(MovedEdge& ioEdge) const {
  if (ioEdge.IsPole || ioEdge.IsFree() || ioEdge.IsSmooth) return false;
  const std::array sheets{&Faces[ioEdge.Sides[0].Face].Sheet, &Faces[ioEdge.Sides[1].Face].Sheet};
  double sense = 0;  // of the edge, seen along the product of both normals
  // The product of the normals may run with or against the edge. The spot where they agree most
  // clearly decides, so that one where the faces are nearly tangent doesn't.
  for (const double ratio : {0.1, 0.3, 0.5, 0.7, 0.9}) {
    const gp_XYZ across = sheets[0]->Normal(ioEdge.Sides[0].At(ratio)) ^ sheets[1]->Normal(ioEdge.Sides[1].At(ratio));
    const double own = across * OnGuide(ioEdge, ioEdge.First + ratio * (ioEdge.Last - ioEdge.First)).Tangent.Normalized();
    if (std::abs(own) > std::abs(sense)) sense = own;
  }
  const auto settle = [&](GuideSpot& ioSpot, const gp_XYZ& iAlong) {  // in the plane across that way
    constexpr int rounds = 30;
    constexpr double lastStep = 1e-10;  // mm
    const gp_XYZ through = ioSpot.Point;
    for (int round = 0; round < rounds; round++) {
      gp_XYZ normals[2];
      std::vector<StepWish> wishes{{iAlong, iAlong * (through - ioSpot.Point), 1}};
      for (const int side : {0, 1}) {
        const MovedSheet::Foot foot = sheets[side]->FindFoot(ioSpot.Point, ioSpot.Places[side]);
        normals[side] = foot.Normal;
        // The wish is the distance still missing along the normal: with a Move of 2 and a spot 1.5
        // above its foot, 0.5. The first wish keeps the spot in its plane, or it could slide along
        // the line.
        wishes.push_back({foot.Normal, sheets[side]->Move - foot.Normal * (ioSpot.Point - foot.Point), 1});
      }
      const gp_XYZ along = (normals[0] ^ normals[1]) * (sense < 0 ? -1 : 1);
      if (along.Modulus() < LeastSine) return false;
      ioSpot.Along = along.Normalized();
      const gp_XYZ step = LeastStep(wishes);
      ioSpot.Point += step;
      if (step.Modulus() < lastStep) return true;
    }
    return false;
  };

  GuideSpot ends[2];
  for (const int end : {0, 1}) {
    const gp_XYZ corner = Vertices[ioEdge.Ends[end]].Now;
    const double param = std::clamp(ioEdge.Places[end], ioEdge.First, ioEdge.Last);
    ends[end].Point = corner;
    for (const int side : {0, 1})
      ends[end].Places[side] = ioEdge.Sides[side].At((param - ioEdge.First) / (ioEdge.Last - ioEdge.First));
    if (!settle(ends[end], OnGuide(ioEdge, param).Tangent.Normalized())) return false;
    // Settling was for the tangent and the places only; the curve has to end exactly in the
    // corner.
    ends[end].Point = corner;
  }
  std::vector<GuideSpot> spots{ends[0]};
  for (double step = _Reach / 4; std::ssize(spots) < MostGuideSpots;) {
    const GuideSpot last = spots.back();
    const gp_XYZ left = ends[1].Point - last.Point;
    const double ahead = left * last.Along;
    // Close enough to finish: with a step of 1 and the corner 1.2 ahead, it may lie 0.24 plus the
    // highest miss to the side.
    if (ahead > 0 && ahead < 1.5 * step && (left - last.Along * ahead).Modulus() < 0.2 * ahead + HighestMiss() &&
        last.Along * ends[1].Along > LargestTurn) {
      ends[1].Param = last.Param + left.Modulus();
      spots.push_back(ends[1]);
      break;
    }
    GuideSpot next = last;
    next.Point += last.Along * step;
    // A step counts only if the line turns by less than about 10 degrees; then the next may be
    // longer. Otherwise it is halved and tried again from the same spot.
    if (settle(next, last.Along) && next.Along * last.Along > LargestTurn && (next.Point - last.Point).Modulus() < 1.5 * step) {
      next.Param = last.Param + (next.Point - last.Point).Modulus();
      spots.push_back(next);
      step *= 1.5;
    } else if ((step /= 2) < HighestMiss() / 10) {
      return false;
    }
  }
  // The march also stops when it runs out of spots, without having reached the corner.
  if (!spots.back().Point.IsEqual(ends[1].Point, 0)) return false;

  ioEdge.Curve = MakeCubic<Geom_BSplineCurve, TColgp_Array1OfPnt>(
      spots, [](const GuideSpot& iSpot) { return iSpot.Point; }, [](const GuideSpot& iSpot) { return iSpot.Along; });
  ioEdge.First = ioEdge.Places[0] = 0;
  ioEdge.Last = ioEdge.Places[1] = spots.back().Param;
  ioEdge.IsElementary = false;
  ioEdge.IsGuided = true;
  for (const int side : {0, 1}) {
    std::vector<gp_XY> places;
    std::vector<double> params;
    for (const GuideSpot& spot : spots) {
      places.push_back(places.empty() ? spot.Places[side] : sheets[side]->NextTo(spot.Places[side], places.back()));
      params.push_back(spot.Param);
    }
    ioEdge.Sides[side] = {ioEdge.Sides[side].Face, ThroughPlaces(places, params), 0, params.back()};
  }
  return true;
}
