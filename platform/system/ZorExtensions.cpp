/*
 * Answers interface requests for a container and the data extensions in it. QueryInterface finds a
 * tie in the dictionary, and Tie_Construct puts one shared implementation under all ties of its
 * class. The container travels to Tie_Construct in a thread-local variable, as the creator has no
 * argument for it. A table beside the objects leads from an extension back to its container until
 * Close.
 */
#include "system/ZorExtensions.h"

#include <shared_mutex>
#include <unordered_map>
#include <utility>

#include "system/Dictionary.h"

namespace {

// Which container an implementation or a tie extends. Beside the objects, so that a counted object stays a count and a
// virtual table.
struct Bindings {
  std::shared_mutex Lock;
  std::unordered_map<const ZorBaseUnknown*, ZorExtensions*> Containers;
};

Bindings& GetBindings() {
  // Never deleted, so a container that is destroyed during program exit can still unbind its
  // extensions.
  static Bindings* const bindings = new Bindings;
  return *bindings;
}

void Bind(const ZorBaseUnknown* iExtension, ZorExtensions* iContainer) {
  const std::unique_lock guard(GetBindings().Lock);
  GetBindings().Containers[iExtension] = iContainer;
}

void Unbind(const ZorBaseUnknown* iExtension) {
  const std::unique_lock guard(GetBindings().Lock);
  GetBindings().Containers.erase(iExtension);
}

// The container for which this thread is making an extension.
thread_local ZorExtensions* askedContainer = nullptr;

// Makes a tie with the container that Tie_Construct binds its implementation to.
ZorBaseUnknown* MakeTie(ZorTieCreator iTie, ZorExtensions* iContainer) {
  // Puts the previous container back even when the creator throws; making one extension may start
  // the making of another.
  struct Asked {
    explicit Asked(ZorExtensions* iNew) : Before(std::exchange(askedContainer, iNew)) {}
    ~Asked() { askedContainer = Before; }
    ZorExtensions* Before;
  } const asked(iContainer);
  return iTie(nullptr);
}

}  // namespace

ZorExtensions* ZorExtensions::FindByExtension(const ZorBaseUnknown* iExtension) {
  const std::shared_lock guard(GetBindings().Lock);
  const auto found = GetBindings().Containers.find(iExtension);
  return found == GetBindings().Containers.end() ? nullptr : found->second;
}

HRESULT ZorExtensions::QueryInterface(const ZorMetaClass* iAsked, const GUID& iId, void** oInterface) {
  *oInterface = nullptr;
  if (_Container->GetMetaObject()->IsAKindOf(iId)) {
    _Container->AddRef();
    *oInterface = _Container;
    return S_OK;
  }
  ZorDictionary& dictionary = ZorDictionary::Get();
  ZorDictionary::Entry entry = dictionary.Search(iId, iAsked);
  if (!entry.Tie) entry = dictionary.Search(iId, "QelGeom");
  if (!entry.Tie) return E_FAIL;
  if (entry.Implementation->GetKind() != 2) {
    *oInterface = MakeTie(entry.Tie, nullptr);
    return *oInterface ? S_OK : E_FAIL;
  }

  const std::lock_guard guard(_Lock);
  for (const Tie& tie : _Ties)
    if (tie.Class == entry.Implementation && tie.Interface == iId) {
      tie.Object->AddRef();
      *oInterface = tie.Object;
      return S_OK;
    }
  if (_Closed) return E_FAIL;
  ZorBaseUnknown* const made = MakeTie(entry.Tie, this);
  if (!made) return E_FAIL;
  _Ties.push_back({entry.Implementation, iId, made});
  Bind(made, this);
  // The creator's reference stays in _Ties; this second one is the caller's.
  made->AddRef();
  *oInterface = made;
  return S_OK;
}

void ZorExtensions::Close() {
  const std::lock_guard guard(_Lock);
  // Set first, so that an extension asking for a new one while it is released gets E_FAIL.
  _Closed = true;
  for (const Implementation& implementation : _Implementations) Unbind(implementation.Object);
  _Implementations.clear();
  while (!_Ties.empty()) {
    ZorBaseUnknown* const tie = _Ties.back().Object;
    // Off the list before Release, which may run code that comes back here through the recursive
    // lock.
    _Ties.pop_back();
    Unbind(tie);
    tie->Release();
  }
}

ZorBaseUnknown* Tie_Construct(ZorMetaClass* iImplementation, const GUID&, ZorBaseUnknown* (*iCreateItself)(),
                              ZorBaseUnknown* iGiven) {
  ZorExtensions* const container = askedContainer;
  // A second interface of the same extension class reuses the object made for the first. The list
  // is stable here, because QueryInterface holds the container's lock.
  if (!iGiven && container)
    for (const ZorExtensions::Implementation& known : container->_Implementations)
      if (known.Class == iImplementation) iGiven = known.Object;
  if (iGiven) {
    iGiven->AddRef();
    return iGiven;
  }
  ZorBaseUnknown* const made = iCreateItself();
  if (made && container) {
    container->_Implementations.push_back({iImplementation, made});
    Bind(made, container);
  }
  return made;
}
