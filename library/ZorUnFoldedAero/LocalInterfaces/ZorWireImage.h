#pragma once

#include <functional>

#include "ZorUnFoldedAeroWireMapping.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopData.h"

// What a wire becomes when each of its points is carried elsewhere. Each edge becomes one curve through the images of its points,
// as many as it takes.
class ZorWireImage {
 public:
  // Of a point and its place on the wire.
  using Map = std::function<std::optional<ZorMathPoint>(const ZorMathPoint&, const ZorUnFoldedAeroWireMapping::Place&)>;
  struct Sample {
    double Param;  // on the curve of the edge
    ZorMathPoint Image;
  };
  struct Edge {
    std::vector<Sample> Samples;  // along the wire
    ZorLimitedCurve Curve;        // null for an image shorter than the resolution
    ZorTemporary<ZorCurve> Made;  // when it was made here
  };
  // Adds points until a curve through them keeps to the images of others within a tenth of the resolution. Below the level of
  // iterations it makes do with the first ones.
  ZorWireImage(const ZorUnFoldedAeroWireMapping& iWire, const Map& iMap, bool iAddsPoints);

  bool IsWhole() const { return _IsWhole; }      // every point has an image, and neighbours have neighbouring ones
  bool IsTwisted() const { return _IsTwisted; }  // an image runs back on itself
  std::vector<Edge>& GetEdges() { return _Edges; }

  // A wire on the skin, when it lies there: cut where it passes from face to face. The journal, if any, tells what came from the
  // edges and ends of the wire. Null when nothing is left.
  ZorBody* CreateBody(ZorBody* iSkin, const ZorTopData& iTopData) const;

 private:
  bool MapEdge(int iCurve, const Map& iMap, bool iAddsPoints, Edge& oEdge);

  const ZorUnFoldedAeroWireMapping& _Wire;
  double _Resolution;
  std::vector<Edge> _Edges;
  bool _IsWhole = true, _IsTwisted = false;
};
