#pragma once

#include <mutex>
#include <vector>

#include "system/ZorBaseUnknown.h"
#include "system/ZorMetaClass.h"

// The data extensions (meta class kind 2) of a container: objects that the dictionary adds to it on first request and that live
// as long as it does. A container holds one ZorExtensions as a member; the container and every object in it answer it from
// their GetExtensions, and ZorBaseUnknown::QueryInterface does the rest.
//
// An extension may keep a counted pointer to its container. So a container is closed by an explicit call, which closes this
// first; waiting for its last reference would wait for ever.
class ZorPlatformAPI ZorExtensions {
 public:
  explicit ZorExtensions(ZorBaseUnknown* iContainer) : _Container(iContainer) {}
  ZorExtensions(const ZorExtensions&) = delete;
  ZorExtensions& operator=(const ZorExtensions&) = delete;
  ~ZorExtensions() { Close(); }

  // The container itself or one of its extensions, with one reference added, for an object of the class `iAsked`.
  HRESULT QueryInterface(const ZorMetaClass* iAsked, const GUID& iId, void** oInterface);
  // Releases all extensions, the newest first, and makes no more. One that a caller still holds no longer finds the container.
  void Close();

  // The extensions of the container that this implementation or tie is bound to, or null.
  static ZorExtensions* FindByExtension(const ZorBaseUnknown* iExtension);

 private:
  friend ZorBaseUnknown* Tie_Construct(ZorMetaClass*, const GUID&, ZorBaseUnknown* (*)(), ZorBaseUnknown*);
  struct Implementation {
    const ZorMetaClass* Class;
    ZorBaseUnknown* Object;  // owned by its ties
  };
  struct Tie {
    const ZorMetaClass* Class;  // of its implementation
    GUID Interface;
    ZorBaseUnknown* Object;
  };

  ZorBaseUnknown* _Container;
  std::recursive_mutex _Lock;  // an extension in the making may ask for another one
  std::vector<Implementation> _Implementations;
  std::vector<Tie> _Ties;
  bool _Closed = false;
};
