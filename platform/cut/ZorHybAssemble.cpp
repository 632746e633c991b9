#include "cut/ZorHybAssemble.h"

#include "cut/ZorSkinJoin.h"
#include "cut/ZorWireJoin.h"
#include "system/ZorNamedErrors.h"

ZorHybAssemble::ZorHybAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtr<ZorBody>& iBodies)
    : ZorTopOperator(iFactory, iTopData), _Bodies(iBodies), _Tolerance(iFactory->GetResolution()) {}

int ZorHybAssemble::RunOperator() {
  if (_Bodies.Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  ZorTopCheckType::IsBodyOneDimensionValid(_Bodies[1], 1, 2, 0);
  const int dimension = _Bodies[1]->GetDimension();
  for (ZorBody* body : _Bodies) ZorTopCheckType::IsBodyOneDimensionValid(body, dimension, dimension, 0);
  if (_Bodies.Size() == 1)
    SetResult(_Bodies[1]);
  else
    SetResult(dimension == 1 ? ZorJoinWires(_Bodies, _Tolerance, *GetTopData())
                             : ZorJoinSkins(_Bodies, _Tolerance, *GetTopData()));
  return 0;
}

ZorHybAssemble* ZorCreateTopAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtr<ZorBody>& iBodies) {
  return iFactory && iBodies.Size() > 0 ? new ZorHybAssemble(iFactory, iTopData, iBodies) : nullptr;
}
