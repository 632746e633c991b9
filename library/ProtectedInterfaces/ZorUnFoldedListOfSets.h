#pragma once

#include "geometry/ZorGeoFactory.h"
#include "math/ZorMathSetOfPointsND.h"

// What is known of a wire while ZorUnFoldedAeroOperator carries it: entries for each of its edges, from 1, along the wire.
struct ZorUnFoldedListOfSets {
  explicit ZorUnFoldedListOfSets(ZorGeoFactory* iFactory) : Factory(iFactory) {}

  ZorRawCollint EdgeOrientations;  // 1 for sets that run with the wire
  ZorRawCollint DegeneratedSets;   // 1 for images shorter than the resolution, which give no edge
  // The points (parameter, edge of the folded wire), and the indices at which their feet pass to another edge of the spine. They
  // stay whose they are.
  ZorListPtr<ZorMathSetOfPointsND> FoldedPoints, CuttingPoints;
  // Their images, and the sides of both reference curves there when these are wanted. They go with CleanVq2.
  ZorListPtr<ZorMathSetOfPointsND> FlatPoints, FoldedMAPVectors, FlatMAPVectors;
  ZorGeoFactory* Factory;
};
