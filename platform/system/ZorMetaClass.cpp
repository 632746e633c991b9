/*
 * Answers questions about a class by walking its chain of bases, and passes registration and
 * lookup on to the one ZorDictionary. Null arguments are turned away before they reach it where an
 * entry would be bound or extended.
 */
#include "system/ZorMetaClass.h"

#include <cstring>

#include "system/Dictionary.h"

int ZorMetaClass::IsAKindOf(const char* iClass) const {
  if (!iClass) return 0;
  // The walk starts at the class itself, so a class is a kind of itself.
  for (const ZorMetaClass* meta = this; meta; meta = meta->_Base)
    if (std::strcmp(meta->_Name, iClass) == 0) return 1;
  return 0;
}

int ZorMetaClass::IsAKindOf(const GUID& iId) const {
  for (const ZorMetaClass* meta = this; meta; meta = meta->_Base)
    if (meta->_Id == iId) return 1;
  return 0;
}

void ZorMetaClass::SetExtensionOf(const ZorMetaClass* iExtended) {
  if (iExtended) ZorDictionary::Get().Extend(this, iExtended->_LateType);
}

ZorMetaClass* fct_RetrieveMetaObject(const char* iClass, int iKind, ZorMetaClass* iBase, const char* iLateType,
                                     const char* iFramework, std::size_t iSize) {
  return ZorDictionary::Get().Retrieve(iClass, iKind, iBase, iLateType, iFramework, iSize);
}

ZorMetaClass* fct_FindMetaObject(const char* iClass) { return ZorDictionary::Get().Find(iClass); }

int ZorFillDictionary(ZorMetaClass* iImplementation, ZorMetaClass* iInterface, ZorTieCreator iTie, void*, int) {
  if (!iImplementation || !iInterface || !iTie) return 0;
  ZorDictionary::Get().Bind(iImplementation, iInterface, iTie);
  return 1;
}

void* ZorInstantiateInterface(const char* iLateType, const GUID& iInterface) {
  const ZorDictionary::Entry entry = ZorDictionary::Get().Search(iInterface, iLateType);
  // Kind 2 is refused before the creator runs, so no object is made in vain. The null argument
  // makes the tie create its own implementation.
  return entry.Tie && entry.Implementation->GetKind() != 2 ? entry.Tie(nullptr) : nullptr;
}

ZorImplementClass(ZorICreateInstance, 1, ZorBaseUnknown, "ZorNull")
