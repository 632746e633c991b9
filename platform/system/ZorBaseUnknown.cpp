/*
 * Gives counted objects their lifetime, their class identity at run time and their search for
 * interfaces. The name and kind queries go through the virtual GetMetaObject, so they answer for
 * the actual class. An interface is sought first in the object's own class, then in the extensions
 * of its container, or in the dictionary when it has no container.
 */
#include "system/ZorBaseUnknown.h"

#include "system/Dictionary.h"
#include "system/ZorExtensions.h"

static_assert(sizeof(ZorBaseUnknown) == 16, "every cell and curve pays for what is added here");

ZorBaseUnknown::~ZorBaseUnknown() = default;

unsigned ZorBaseUnknown::AddRef() { return _References.fetch_add(1, std::memory_order_relaxed) + 1; }

unsigned ZorBaseUnknown::Release() {
  // Release order makes each thread's writes visible to the one that deletes. AddRef can do with
  // relaxed order, since its caller already holds a reference.
  const unsigned left = _References.fetch_sub(1, std::memory_order_acq_rel) - 1;
  if (left == 0) delete this;
  return left;
}

HRESULT ZorBaseUnknown::QueryInterface(const GUID& iId, void** oInterface) {
  if (!oInterface) return E_FAIL;
  *oInterface = nullptr;
  const ZorMetaClass* const own = GetMetaObject();
  if (own->IsAKindOf(iId)) {
    AddRef();
    *oInterface = this;
    return S_OK;
  }
  // Within a container the extensions have the last word: when they fail, the dictionary isn't
  // asked.
  if (ZorExtensions* const extensions = GetExtensions()) return extensions->QueryInterface(own, iId, oInterface);
  // Outside a container nobody keeps a data extension; a plain implementation of the late type is made anew.
  const ZorDictionary::Entry entry = ZorDictionary::Get().Search(iId, own);
  if (entry.Tie && entry.Implementation->GetKind() != 2) *oInterface = entry.Tie(nullptr);
  return *oInterface ? S_OK : E_FAIL;
}

ZorExtensions* ZorBaseUnknown::GetExtensions() const { return ZorExtensions::FindByExtension(this); }

ZorMetaClass* ZorBaseUnknown::MetaObject() {
  static ZorMetaClass* const meta =
      fct_RetrieveMetaObject("ZorBaseUnknown", 1, nullptr, "ZorNull", "Brindle", sizeof(ZorBaseUnknown));
  return meta;
}
GUID ZorBaseUnknown::ClassId() { return MetaObject()->GetId(); }
ZorMetaClass* ZorBaseUnknown::GetMetaObject() const { return MetaObject(); }
const char* ZorBaseUnknown::IsA() const { return GetMetaObject()->GetName(); }
int ZorBaseUnknown::IsAKindOf(const char* iClass) const { return GetMetaObject()->IsAKindOf(iClass); }
