/*
 * Passes a body through healing unchanged: each operator raises an error without a body and
 * otherwise gives that same body back as its result. ZorCreateGenericHealing packs body and shell
 * into the extension that the generic operator keeps its settings in.
 */
#include "cut/ZorGenericHealing.h"

#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"

int ZorBaseHealing::RunOperator() {
  if (!_Body) ZorRaise(ZorErrors::TopOpInNull);
  SetResult(_Body);
  return 0;
}
ZorBaseHealing* ZorCreateHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  return iFactory ? new ZorBaseHealing(iFactory, iTopData, iBody) : nullptr;
}

int ZorExtGenericHealing::RunOperator() {
  if (!Body) ZorRaise(ZorErrors::TopOpInNull);
  SetResult(Body);
  return 0;
}
ZorBody* ZorHealBody(ZorTopOperator* iHealing, ZorBody* iBody) {
  auto* const healing = dynamic_cast<ZorGenericHealing*>(iHealing);
  if (!healing || !iBody) return iBody;
  healing->SetBodyToHeal(iBody);
  healing->Run();
  ZorBody* const healed = healing->GetResult();
  // A null result falls back to the input, so callers needn't test for it.
  return healed ? healed : iBody;
}
ZorGenericHealing* ZorCreateGenericHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorShell* iShell) {
  if (!iFactory) return nullptr;
  auto* const data = new ZorExtGenericHealing;
  data->Body = iBody;
  data->Shell = iShell;
  return new ZorGenericHealing(iFactory, iTopData, data);
}
