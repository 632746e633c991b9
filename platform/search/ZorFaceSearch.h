#pragma once

#include <memory>
#include <vector>

#include "geometry/ZorFootPoints.h"
#include "search/ZorFacePosition.h"

// The place on a face that is nearest to a point.
struct ZorFaceFoot {
  double Distance = ZorMathInfinite;
  ZorMathPoint Point;
  ZorSurParam Param;
  ZorPlaceOnEdge OnEdge;  // when it lies on the border
  bool IsBeside = false;  // just outside: the next face may bend away by so little that the foot is on neither
};

// The searches on one face, made ready once: its surface within the face's limits, and its border in the parameter plane and in
// space. Each thread keeps those it has used lately.
class ZorPlatformAPI ZorFaceSearch {
 public:
  static std::shared_ptr<ZorFaceSearch> Of(const ZorFace* iFace);
  explicit ZorFaceSearch(const ZorFace* iFace);
  ~ZorFaceSearch();

  ZorFacePosition FindPosition(const ZorSurParam& iParam, double iTolerance);
  // The nearest point of the face, border included, unless it lies beyond the bound.
  ZorFaceFoot FindNearest(const ZorMathPoint& iPoint, double iBound = ZorMathInfinite);
  // Feet on the surface that lie in the face or on its border; with a direction, where the line through the point meets it.
  std::vector<ZorFaceFoot> FindFeet(const ZorMathPoint& iPoint, const ZorMathVector* iDirection = nullptr);
  // The foot next to a known one, whether in the face or not.
  ZorSurfaceMinimum FindFootFrom(const ZorMathPoint& iPoint, const ZorSurParam& iStart,
                                 const ZorMathVector* iDirection = nullptr);
  ZorSurParam TurnIntoFace(const ZorSurParam& iParam) const;  // by whole turns
  // Where the straight way from one surface parameter to the other meets the border, as ratios in order; near enough to tell that
  // it leads over a hole or notch.
  std::vector<double> FindCrossings(const ZorSurParam& iFrom, const ZorSurParam& iTo) const;
  ZorFaceFoot FindNearestOnBorder(const ZorMathPoint& iPoint, double iBound = ZorMathInfinite);
  std::size_t GetSize() const;  // bytes

 private:
  struct Data;
  std::unique_ptr<Data> _Data;
};

// The search on the edge's curve between its ends, shared by all that ask in this thread.
ZorPlatformAPI std::shared_ptr<ZorCurveFeet> ZorFeetOfEdge(const ZorEdge* iEdge);

// The surface parameter of the edge's point there, on a face that it bounds.
ZorPlatformAPI ZorSurParam ZorEvalOnFace(const ZorEdge* iEdge, const ZorCrvParam& iParam, const ZorFace* iFace);
