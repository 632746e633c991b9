/*
 * Builds a generic healing whose base is a second healing that it owns itself. The factory method
 * first makes an ordinary generic healing, keeps a reference to its extension, drops the rest, and
 * puts the new operator and its own base around that extension.
 */
#include "ZorAdvGenericHealing.h"

#include "topology/ZorBody.h"

ZorAdvGenericHealing::ZorAdvGenericHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorExtTopOperator* iExtension)
    : ZorGenericHealing(iFactory, iTopData, iExtension) {}

// The extension may outlive its operator.
ZorAdvGenericHealing::~ZorAdvGenericHealing() {
  // A base that is not the owned one stays in place, since it does not die with this object.
  auto* const data = dynamic_cast<ZorExtGenericHealing*>(GetTopExtensible(0));
  if (data && data->Base == _OwnBase.get()) data->Base = nullptr;
}

ZorAdvGenericHealing* ZorAdvGenericHealing::ZorCreateAdvGenericHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                       ZorBody* iBody, ZorShell* iShell) {
  std::unique_ptr<ZorGenericHealing> plain(ZorCreateGenericHealing(iFactory, iTopData, iBody, iShell));
  if (!plain) return nullptr;
  ZorExtTopOperator* const extension = plain->GetTopExtensible(1);
  // The reference must be taken before plain goes, or the extension could go with it.
  if (extension) extension->AddRef();
  plain.reset();
  auto* const healing = new ZorAdvGenericHealing(iFactory, iTopData, extension);
  healing->_OwnBase.reset(ZorCreateHealing(iFactory, iTopData, nullptr));
  healing->SetBaseHealing(healing->_OwnBase.get());
  return healing;
}
