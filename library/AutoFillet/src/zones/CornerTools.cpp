/*
 * Holds the steps that corner constructors share: building the vertices where tracks end, reading
 * a place on a face as a ball that touches it needs it, and averaging surface parameters. The
 * turns and the mean belong together: a turn of 0, given for a direction that isn't closed, makes
 * the mean a plain one. The vertices go into a new body, which the init receives before the first
 * of them is made.
 */
#include "CornerTools.h"

#include <algorithm>
#include <numeric>

#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseUtilities.h"

bool CreateCornerVertices(ZorAutoBaseHardZoneInit* ioInit, ZorAutoBaseThreadContext* iContext,
                          std::span<const ZorAutoBaseUVContext> iPlaces, const ZorListPtr<ZorAutoBaseGeoVertex>& iVertices,
                          const ZorRawCollint& iIndices) {
  ZorTopOracle* const oracle = ioInit->Oracle();
  ZorPersistentCellFactory* const cells = oracle->PersistentCellFactory();
  ZorBody* const body = iContext->GetFactory()->CreateBody();
  ZorPersistentBody* const corner = cells->CreatePersistentBody(iContext, body, 1);
  ioInit->SetCornerBody(corner);
  const ZorAutoBaseUtilities utilities(oracle, iContext);
  std::vector<ZorPersistentVertex*> made(iPlaces.size());
  for (int i = 1; i <= iVertices.Size(); ++i) {
    ZorAutoBaseGeoVertex* const end = iVertices[i];
    const auto index = static_cast<std::size_t>(iIndices[i]) - 1;
    ZorMathPoint point;
    ZorMathVector normal;
    if (!end || iPlaces[index].EvalPoint(point) != S_OK || iPlaces[index].GetNormal(normal) != S_OK) {
      ZorQelnull();
      return false;
    }
    // Ends with the same index share one vertex, made when the first of them comes by; indices 1,
    // 1, 2 give two vertices.
    if (!made[index]) {
      made[index] = cells->CreatePersistentVertex();
      made[index]->SetRepresentationInContainer(iContext, corner, utilities.CreateVertexInBody(body, point));
    }
    end->SetMathPoint(ZorMathPoint() + normal);
    end->_Container = corner;
    end->_Vertex = made[index];
    ioInit->AddVertex(end, made[index]);
  }
  corner->Freeze();
  return true;
}

BallSupport::BallSupport(const ZorAutoBaseUVContext& iPlace, int iBallSide) {
  IsGood = iPlace.EvalSurfaceData(Param, Surface, Limits, Sign) == S_OK;
  if (iBallSide == -1) Sign = -Sign;
}

ZorSurParam GetTurns(const ZorSurface* iSurface) {
  const ZorSurLimits limits = iSurface->GetLimits();
  return {iSurface->IsClosedU() ? limits.GetHigh().U - limits.GetLow().U : 0,
          iSurface->IsClosedV() ? limits.GetHigh().V - limits.GetLow().V : 0};
}

// On a closed surface the values lie on both sides of the widest gap between them, when that is more than half a turn.
double FindMeanParam(std::vector<double> iValues, double iLow, double iTurn) {
  double sum = std::accumulate(iValues.begin(), iValues.end(), 0.0);
  const auto count = static_cast<double>(iValues.size());
  if (iTurn == 0) return sum / count;
  std::ranges::sort(iValues);
  double widest = iTurn / 2;
  std::size_t before = 0;
  for (std::size_t i = 1; i < iValues.size(); ++i)
    if (iValues[i] - iValues[i - 1] > widest) {
      widest = iValues[i] - iValues[i - 1];
      before = i;
    }
  // The values below the widest gap are lifted by a turn. With low 0, turn 360 and values 10, 20,
  // 350 the gap of 330 gives before = 2, the sum goes from 380 to 1100, and the mean of 366.7
  // comes back into range as 6.7.
  sum += static_cast<double>(before) * iTurn;
  const double mean = sum / count;
  return mean > iLow + iTurn ? mean - iTurn : mean < iLow ? mean + iTurn : mean;
}
