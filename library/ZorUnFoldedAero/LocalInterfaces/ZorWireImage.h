#pragma once

#include <functional>

#include "ZorUnFoldedAeroWireMapping.h"
#include "math/ZorMathSetOfPointsND.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopData.h"

// A point of an edge and where it was carried.
struct ZorCarriedPoint {
  double Param;  // on the curve of the edge
  ZorMathPoint Image;
  std::optional<ZorUnFoldedAeroWireMapping::Place> Foot;  // on the spine: where the search for it begins, then where it has ended
  ZorMathVector FlatSide, FoldedSide;                     // of the reference curves, when they are wanted
  bool IsOpen = true;                                     // what comes after it is still to be tested
};
// Finds the rest from the parameter. False when the point has no image.
using ZorCarryPoint = std::function<bool(ZorCarriedPoint&)>;

// Even steps along a curve, not yet carried: by default as many as it takes to begin with when others are added.
std::vector<ZorCarriedPoint> ZorTakeSteps(const ZorLimitedCurve& iCurve, int iCount = 5);

// Carries points of a curve, each with its foot or from that of the one before it. With the flag more are added until a smooth
// curve through the images keeps to those of others within a tenth of the resolution. False when one has no image, or neighbours
// have none that are neighbours.
bool ZorCarryPoints(ZorCurve* iCurve, const ZorCarryPoint& iCarry, bool iAddsPoints, std::vector<ZorCarriedPoint>& ioPoints);

// In resolutions: how far the images of neighbouring edges may lie apart.
inline constexpr double ZorWidestGapOfImages = 10;

// What a wire becomes when its points are carried elsewhere: each edge becomes one curve through the images of its points.
class ZorWireImage {
 public:
  struct Edge {
    ZorLimitedCurve Curve;        // null for an image shorter than the resolution
    ZorTemporary<ZorCurve> Made;  // when it was made here
  };
  explicit ZorWireImage(const ZorUnFoldedAeroWireMapping& iWire);
  // Edges come in the order of the wire, by parameters of their curves and the images there. Tangents at the ends count.
  void AddEdge(const std::vector<double>& iParams, const ZorMathSetOfPointsNDTwoTangents& iImages);
  std::vector<Edge>& GetEdges() { return _Edges; }

  // A wire on the skin, when it lies there: cut where it passes from face to face. The journal, if any, tells what came from the
  // edges and ends of the wire. Null when nothing is left.
  ZorBody* CreateBody(ZorBody* iSkin, const ZorTopData& iTopData) const;

 private:
  const ZorUnFoldedAeroWireMapping& _Wire;
  double _Resolution;
  std::vector<Edge> _Edges;
};
