#include "operators/ZorTopologicalOperator.h"

#include "operators/ZorFacePosition.h"

ZorTopologicalOperator::ZorTopologicalOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
    : _Factory(iFactory), _TopData(iTopData ? *iTopData : ZorTopData()), _Body(iBody) {}

short ZorTopologicalOperator::CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, const double* iTolerance) {
  return ZorFindPosition(iFace, iParam, iTolerance).Side;
}

short ZorTopologicalOperator::CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, ZorEdge*& oEdge,
                                                ZorCrvParam& oParam, const double* iTolerance) {
  const ZorFacePosition position = ZorFindPosition(iFace, iParam, iTolerance);
  oEdge = position.Edge;
  oParam = position.Param;
  return position.Side;
}

void ZorTopologicalOperator::RemoveBody(ZorBody* iBody) {
  if (iBody && _TopData.GetJournal()) _TopData.GetJournal()->ReportDeletion(ZorListPtr<ZorGeometry>(iBody));
  _Factory->Remove(iBody, 1);
}

void ZorTopologicalOperator::RecalculateTouched(ZorDomain* ioDomain) {
  if (ioDomain) ioDomain->Touch();
}

void ZorTopologicalOperator::ResetBoxes(ZorBody* ioBody) {
  if (ioBody) ioBody->Touch();
}
