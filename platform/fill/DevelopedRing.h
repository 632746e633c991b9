#pragma once

#include <Geom_BSplineSurface.hxx>
#include <optional>

#include "fill/RingOutline.h"

// A ring rolled out into a plane, as if a strip of paper stood along it in the supports' tangent planes. So rings that turn too
// far to be seen from one side get parameters too. It begins at (0, 0).
class DevelopedRing {
 public:
  // None when the ring crosses itself there.
  static std::optional<DevelopedRing> Make(const RingOutline& iRing, int iStepsPerSide, double iCrowding);

  // The surface holds the ring and is tangent to its supports; null when it folds.
  Handle(Geom_BSplineSurface) Fit(int iCells, double iSlopeWeight) const;

 private:
  struct Place {
    gp_XYZ Point, Along, Normal;
    gp_XY Flat, FlatAlong;
    gp_XYZ Across;  // what the flat left side stands for
    bool IsTangent;
  };
  bool Flatten(const RingOutline& iRing);
  void FindAcross();
  bool IsFolded(const Handle(Geom_BSplineSurface) & iSurface) const;

  std::vector<Place> _Places;  // each corner twice
  std::size_t _PerSide = 0;
};
