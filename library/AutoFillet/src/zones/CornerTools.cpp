#include "CornerTools.h"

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
