#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "AutoBase/ZorAutoBaseUVWContextSet.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBaseGeoVertex;
class ZorAutoBaseHardZoneInit;

// What the constructors of corners do in the same way.

struct CornerBodyRemover {
  void operator()(ZorPersistentBody* iBody) const { iBody->GetPersistentCellFactory()->RemoveBody(iBody); }
};
using TemporaryCornerBody = std::unique_ptr<ZorPersistentBody, CornerBodyRemover>;

// Builds a vertex at each place for the ends of tracks that meet there, and hands them to the init. Each end has the number of
// its place, from 1. False when something is missing.
bool CreateCornerVertices(ZorAutoBaseHardZoneInit* ioInit, ZorAutoBaseThreadContext* iContext,
                          std::span<const ZorAutoBaseUVContext> iPlaces, const ZorListPtr<ZorAutoBaseGeoVertex>& iVertices,
                          const ZorRawCollint& iIndices);

// A place of a face as a ball sees it.
struct BallSupport {
  BallSupport(const ZorAutoBaseUVContext& iPlace, int iBallSide);  // -1: the ball lies where the normal doesn't point to
  bool IsGood = false;
  ZorSurface* Surface = nullptr;
  ZorSurParam Param;
  ZorSurLimits Limits;
  int Sign = 1;
};

// How far it is once round the surface in each direction; 0 where it isn't closed.
ZorSurParam GetTurns(const ZorSurface* iSurface);
// The mean of values of one parameter, where that begins with the low one and is closed after a turn, or isn't (0).
double FindMeanParam(std::vector<double> iValues, double iLow, double iTurn);
