#pragma once

#include <memory>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"
#include "topology/ZorBody.h"
#include "topology/ZorCellIndex.h"

class ZorAutoBasePolyLineSupport;
class ZorAutoConstantFilletTool;
class ZorAutoTool;
class ZorTopPropagationEdge;

// The faces on both sides of a chain of sharp edges inside one support: a fillet may run between them.
class ZorBrindleTested ZorAutoFilletConfrontableFaces : public ZorOracleObject {
 public:
  using List = std::vector<std::unique_ptr<ZorAutoFilletConfrontableFaces>>;

  // Convexity +1 convex, -1 concave, 0 neither.
  ZorAutoFilletConfrontableFaces(ZorTopOracle* iOracle, const ZorListPtrZorFace& iFirst, const ZorListPtrZorFace& iSecond,
                                 int iConvexity, bool iHasFilletAtEnd);

  // One for each chain of the support. True when an edge couldn't be followed; then its chain is missing. Chains that run into a
  // fillet of the run's own radius give a warning.
  static bool CreateForSupport(const ZorAutoBasePolyLineSupport* iSupport, List& oPairs, ZorAutoTool* iTool);

  // Whether one face lies on each side. The side is that of the first one: 1 or 2; 0 when they don't.
  bool AreConfrontable(ZorFace* iFirst, ZorFace* iSecond, int& oSide, bool& oHasFilletAtEnd) const;
  ZorListPtrZorFace GetFaces() const;  // of both sides, each once
  int GetConvexity() const { return _Convexity; }
  bool HasFilletAtEnd() const { return _HasFilletAtEnd; }

  // Faces that go on smoothly into one another no longer confront each other.
  void ComputeExcludedFaces();

 private:
  static bool HasFilletAtExtremities(const ZorTopPropagationEdge& iChain, const ZorBody* iBody, const ZorTopOracle* iOracle,
                                     const ZorAutoConstantFilletTool* iTool, ZorListPtrZorFace& ioFaces);
  bool IsPair(ZorFace* iFirst, ZorFace* iSecond) const;

  ZorListPtrZorFace _FirstFaces, _SecondFaces;
  ZorCellIndex _FirstPlaces, _SecondPlaces;       // in these lists
  std::vector<ZorListPtrZorFace> _ExcludedFaces;  // second faces, for each first one
  bool _HasFilletAtEnd;
  int _Convexity;
};
