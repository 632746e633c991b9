#pragma once

#include <cstddef>

#include "system/ZorBaseUnknown.h"

// What the component model knows of a class. Kinds: 1 plain class, 2 data extension, 3 implementation, 6 tie.
class ZorPlatformAPI ZorMetaClass {
 public:
  const char* GetName() const { return _Name; }
  int GetKind() const { return _Kind; }
  ZorMetaClass* GetBase() const { return _Base; }
  const char* GetLateType() const { return _LateType; }
  const char* GetFramework() const { return _Framework; }
  std::size_t GetSize() const { return _Size; }
  const GUID& GetId() const { return _Id; }  // derived from the name, the same in every process
  int IsAKindOf(const char* iClass) const;
  int IsAKindOf(const GUID& iId) const;
  // This implementation's dictionary entries also answer for the late type of that class.
  void SetExtensionOf(const ZorMetaClass* iExtended);

 private:
  friend class ZorDictionary;
  const char* _Name = "";
  int _Kind = 1;
  ZorMetaClass* _Base = nullptr;
  const char* _LateType = "";
  const char* _Framework = "";
  std::size_t _Size = 0;
  GUID _Id;
};

using ZorTieCreator = ZorBaseUnknown* (*)(ZorBaseUnknown*);

// The meta class of that name, built by the first call. `iLateType` is "ZorNull" when the class is not made by name.
ZorPlatformAPI ZorMetaClass* fct_RetrieveMetaObject(const char* iClass, int iKind, ZorMetaClass* iBase, const char* iLateType,
                                                    const char* iFramework, std::size_t iSize);
// Null when there is none. "QelGeom", the late type of a container and of all that lives in it, is always there.
ZorPlatformAPI ZorMetaClass* fct_FindMetaObject(const char* iClass);

// Binds an implementation (by its late type) to an interface. May be called before main, in any link order. The creator gets an
// implementation or null (see Tie_Construct) and answers a new tie with one reference.
ZorPlatformAPI int ZorFillDictionary(ZorMetaClass* iImplementation, ZorMetaClass* iInterface, ZorTieCreator iTie, void*, int);

// What a new tie stands on: the implementation given, else a new one, bound to the container that is being asked. Either way
// the tie owns one reference to it.
ZorPlatformAPI ZorBaseUnknown* Tie_Construct(ZorMetaClass* iImplementation, const GUID& iInterface,
                                             ZorBaseUnknown* (*iCreateItself)(), ZorBaseUnknown* iGiven);

// Creates an object by its late type through the creation object that the dictionary holds for it.
class ZorPlatformAPI ZorICreateInstance : public ZorBaseUnknown {
  ZorDeclareClass;
  virtual HRESULT CreateInstance(void** oObject) = 0;
};
// An interface of a late type from the dictionary, made without any object to ask, with one reference for the caller. Null when
// there is no entry, also for data extensions: they need a container to live in.
ZorPlatformAPI void* ZorInstantiateInterface(const char* iLateType, const GUID& iInterface);

// Defines what ZorDeclareClass declares.
#define ZorImplementClass(Class, Kind, Base, LateType)                                                \
  ZorMetaClass* Class::MetaObject() {                                                                 \
    static ZorMetaClass* const meta =                                                                 \
        fct_RetrieveMetaObject(#Class, Kind, Base::MetaObject(), LateType, "Brindle", sizeof(Class)); \
    return meta;                                                                                      \
  }                                                                                                   \
  GUID Class::ClassId() { return MetaObject()->GetId(); }                                             \
  ZorMetaClass* Class::GetMetaObject() const { return MetaObject(); }                                 \
  const char* Class::IsA() const { return #Class; }                                                   \
  int Class::IsAKindOf(const char* iClass) const { return MetaObject()->IsAKindOf(iClass); }
