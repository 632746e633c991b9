#pragma once

#include "topology/ZorBody.h"

// Makes cells and domains. Everything that builds bodies, by hand or from engine results, goes through here.
class ZorPlatformAPI ZorTopBuilder {
 public:
  explicit ZorTopBuilder(ZorGeoFactory* iFactory) : _Factory(iFactory) {}

  ZorVertex* CreateVertex(ZorPoint* iPoint);
  ZorVertex* CreateVertex(const ZorMathPoint& iPoint);
  // Start and end follow the edge's own sense; parameters lie on the edge curve.
  ZorEdge* CreateEdge(ZorEdgeCurve* iEdgeCurve, short iOrientation, ZorVertex* iStart, const ZorCrvParam& iStartParam,
                      ZorVertex* iEnd, const ZorCrvParam& iEndParam);
  // Edges without a curve on the surface get one. Loops: the face lies on the left, seen with its own normal.
  ZorFace* CreateFace(ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops);
  void AddLoop(ZorFace* ioFace, ZorDomain* iLoop);     // in place, to a face that isn't bounded yet or gets a hole
  void RemoveLoop(ZorFace* ioFace, ZorDomain* iLoop);  // in place; a hole closes
  ZorVolume* CreateVolume(const ZorListPtr<ZorDomain>& iShells);

  ZorDomain* CreateDomain(int iDimension);
  ZorWire* CreateWire(std::span<const ZorCellUse> iEdges);
  ZorShell* CreateShell(std::span<const ZorCellUse> iFaces);

  // A new body around one domain of these cells (all of one dimension; no orientation array: all +1).
  ZorBody* CreateBody(const ZorListPtr<ZorCell>& iCells, const short* iOrientations = nullptr);

 private:
  ZorGeoFactory* _Factory;
};
