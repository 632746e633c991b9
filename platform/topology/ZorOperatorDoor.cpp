/*
 * Guards operators where callers reach them. One function runs code through the engine and hands
 * back its return code; the others check figures and bodies and raise a named error. The forms for
 * vectors and points pass their three coordinates to the list form, which measures each against
 * the large length of the tolerance.
 */
#include "topology/ZorOperatorDoor.h"

#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"

int ZorCallOperator(const std::function<int()>& iRun) {
  int code = 0;
  CallEngine("operator", [&] { code = iRun(); });
  return code;
}

bool ZorIsWithinModel(const ZorGeoFactory* iFactory, std::initializer_list<double> iValues) {
  const double largest = (iFactory ? ZorGetTolerance(iFactory) : ZorGetDefaultTolerance()).LargeLength();
  // A NaN fails the comparison, so it is turned down like a length that is too large.
  return std::ranges::all_of(iValues, [&](double value) { return std::abs(value) <= largest; });
}
bool ZorIsWithinModel(const ZorGeoFactory* iFactory, const ZorMathVector& iVector) {
  return ZorIsWithinModel(iFactory, {iVector.X, iVector.Y, iVector.Z});
}
bool ZorIsWithinModel(const ZorGeoFactory* iFactory, const ZorMathPoint& iPoint) {
  return ZorIsWithinModel(iFactory, {iPoint.X, iPoint.Y, iPoint.Z});
}

void ZorRequireWithinModel(const ZorGeoFactory* iFactory, std::initializer_list<double> iValues, const ZorRaisedError& iError) {
  if (!ZorIsWithinModel(iFactory, iValues)) ZorRaise(iError);
}

void ZorRaiseWithFigures(const ZorRaisedError& iError, std::initializer_list<double> iFigures) {
  auto* const error = new ZorTopOpInError(iError.Error.Id, iError.Error.Key, iError.Error.Catalog);
  error->SetParameters(iFigures);
  error->Throw(iError.Place);
}

void ZorRequireInModel(std::initializer_list<const ZorBody*> iBodies) {
  // A null body is passed over and raises nothing.
  if (std::ranges::any_of(iBodies, [](const ZorBody* iBody) { return iBody && iBody->IsRemoved(); }))
    ZorRaise(ZorErrors::TopOpInNull);
}
