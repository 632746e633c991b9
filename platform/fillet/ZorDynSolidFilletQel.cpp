#include "fillet/ZorDynSolidFilletQel.h"

#include "engine/ZorEngineAccess.h"
#include "fillet/FilletSkin.h"

ZorImplementClass(ZorDynSolidFilletQel, 1, ZorDynSolidXQel, "ZorNull");

ZorDynSolidFilletQel::ZorDynSolidFilletQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
    : ZorDynSolidXQel(iFactory, iTopData, iBody) {}
ZorDynSolidFilletQel::~ZorDynSolidFilletQel() = default;

void ZorDynSolidFilletQel::AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iMode,
                                              ZorDynFillFunction iFillFunction) {
  if (!iBody || !iDomain) ZorRaise(ZorErrors::TopOpInNull);
  if (iDomain->GetDimension() != 2) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  _Limits.push_back({ZorHandle<ZorBody>(iBody), iDomain, iOrientation, iMode, iFillFunction});
}

ZorListPtr<ZorBody> ZorDynSolidFilletQel::GetFurtherBodies() const {
  ZorListPtr<ZorBody> bodies;
  for (const Limit& limit : _Limits) bodies.Append(limit.Body);
  return bodies;
}

int ZorDynSolidFilletQel::RunOperator() {
  if (!GetInputBody()) ZorRaise(ZorErrors::TopOpInNull);
  if (_VertexBlends.Size() > 0) ZorRaiseNotImplemented("fillet with vertex blends");
  if (_EdgeRibbons.Size() > 0) ZorRaiseNotImplemented("fillet along edges");
  std::vector<FilletSkin::Limit> limits;
  for (const Limit& limit : _Limits) limits.push_back({limit.Body, limit.Domain, limit.Orientation});
  ZorBody* result = nullptr;
  CallEngine("fillet", [&] {
    FilletSkin skin(GetInputBody(), limits, _HelpPoint);
    for (const ZorDynFaceFaceFilletRibbon* ribbon : _FaceFaceRibbons) skin.Add(*ribbon);
    for (const ZorDynRemoveFaceFilletRibbon* ribbon : _RemoveFaceRibbons) skin.Add(*ribbon);
    result = skin.Import(GetTopData(), _HasSupportInfo);
  });
  SetResult(result);
  return 0;
}
