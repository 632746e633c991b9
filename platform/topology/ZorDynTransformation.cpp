/*
 * Copies a body under a transformation. The transformation has to be set before RunOperator, which
 * clones the body through a ZorTransfoManager, writes the journal and hands the body's image over
 * as the result.
 */
#include "topology/ZorDynTransformation.h"

#include "system/ZorNamedErrors.h"
#include "topology/ZorCloneManager.h"

void ZorDynTransformation::SetScaling(const ZorMathPoint& iCentre, double iRatio) {
  const ZorMathVector columns[3] = {{iRatio, 0, 0}, {0, iRatio, 0}, {0, 0, iRatio}};
  // The shift keeps the centre in place: with the centre at x = 10 and ratio 2 it is 10 * (1 - 2)
  // = -10, and 10 goes to 20 - 10 = 10.
  _Transformation = ZorMathTransformation(columns, (iCentre - ZorMathPoint()) * (1 - iRatio));
}

int ZorDynTransformation::RunOperator() {
  if (!_Body) ZorRaise(ZorErrors::TopOpInNull);
  ZorTransfoManager manager(_Transformation, GetFactory());
  manager.Add(_Body);
  manager.Run();
  manager.WriteReport(GetJournal(), ZorQelJournal::Creation);
  SetResult(static_cast<ZorBody*>(manager.ReadImage(_Body)));
  return 0;
}

ZorDynTransformation* ZorDynCreateTransformation(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  return iFactory && iBody ? new ZorDynTransformation(iFactory, iTopData, iBody) : nullptr;
}
