#pragma once

#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "topology/ZorCell.h"

// A part of a face, in the parameters of its surface, that can't take an offset.
struct ZorRegulSquare {
  ZorSurLimits Box;
  int Direction = 0;       // 0 about as wide as high, 1 longer along u, 2 along v
  bool IsPointed = false;  // the surface comes to a point there
};

// Divides a face into atoms, 10 along u and 10 along v, and tells which of them can't take an offset.
class ZorBrindleTested ZorRegulGrid {
 public:
  static constexpr int Count = 10;
  struct Atom {
    int U, V;  // from 0
    bool IsPointed;
  };
  // The offset runs along the face's own normal.
  ZorRegulGrid(ZorSoftwareConfiguration* iConfiguration, ZorGeoFactory* iFactory, const ZorFace* iFace, double iOffset);
  const std::vector<Atom>& GetFailingAtoms() const { return _Atoms; }
  std::vector<std::vector<Atom>> GetClusters() const;  // those that have a side in common, in the order of their first atoms
  // One for each cluster, as wide as a ball that is a little larger than the offset can't touch the face inside it.
  std::vector<ZorRegulSquare> FindSquares() const;

 private:
  ZorSurLimits GetBox(int iLowU, int iLowV, int iHighU, int iHighV) const;
  ZorSurLimits WidenToBall(const ZorSurLimits& iBox) const;

  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  ZorGeoFactory* _Factory;
  ZorSurface* _Surface;
  ZorSurLimits _Face;
  double _Offset;  // along the surface's normal
  std::vector<Atom> _Atoms;
};
