/*
 * Keeps the process-wide registry of meta classes and finds the tie creator that serves an
 * interface for a late type. Classes are made on their first retrieval by name; bindings are filed
 * under the interface's id, and an implementation can be given further late types. One shared lock
 * guards all the tables: what changes them takes it alone, what reads them takes it together with
 * other readers.
 */
#include "system/Dictionary.h"

#include <cstring>
#include <mutex>

// Two FNV-1a sums with different starts: the same name gives the same id in every process.
static GUID MakeId(const char* iName) {
  GUID id{0xcbf29ce484222325u, 0x6c62272e07bb0142u};
  for (const char* letter = iName; *letter; ++letter) {
    id.High = (id.High ^ static_cast<unsigned char>(*letter)) * 0x100000001b3u;
    id.Low = (id.Low ^ static_cast<unsigned char>(*letter)) * 0x100000001b3u;
  }
  return id;
}

ZorDictionary& ZorDictionary::Get() {
  static ZorDictionary* const dictionary = new ZorDictionary;
  return *dictionary;
}

ZorDictionary::ZorDictionary() { Retrieve("QelGeom", 1, nullptr, "QelGeom", "Brindle", 0); }

// A deque doesn't move its elements when it grows at the end, so the pointers given out stay
// valid. Retrieve holds the lock while it calls this.
const char* ZorDictionary::Keep(const char* iText) { return _Texts.emplace_back(iText ? iText : "").c_str(); }

ZorMetaClass* ZorDictionary::Retrieve(const char* iClass, int iKind, ZorMetaClass* iBase, const char* iLateType,
                                      const char* iFramework, std::size_t iSize) {
  const std::unique_lock guard(_Lock);
  // The reference points into the map, so filling it registers the class. A name already known
  // keeps its first kind, base and size; the later arguments are ignored.
  ZorMetaClass*& meta = _Classes[iClass];
  if (!meta) {
    meta = new ZorMetaClass;
    meta->_Name = Keep(iClass);
    meta->_Kind = iKind;
    meta->_Base = iBase;
    meta->_LateType = Keep(iLateType);
    meta->_Framework = Keep(iFramework);
    meta->_Size = iSize;
    meta->_Id = MakeId(iClass);
  }
  return meta;
}

ZorMetaClass* ZorDictionary::Find(const char* iClass) {
  const std::shared_lock guard(_Lock);
  const auto found = _Classes.find(iClass);
  return found == _Classes.end() ? nullptr : found->second;
}

void ZorDictionary::Bind(const ZorMetaClass* iImplementation, const ZorMetaClass* iInterface, ZorTieCreator iTie) {
  const std::unique_lock guard(_Lock);
  _Entries[iInterface->GetId()].push_back({iImplementation, iTie});
}

void ZorDictionary::Extend(const ZorMetaClass* iImplementation, const char* iLateType) {
  const std::unique_lock guard(_Lock);
  _FurtherLateTypes[iImplementation].emplace_back(iLateType);
}

ZorDictionary::Entry ZorDictionary::Search(const GUID& iInterface, const char* iLateType) {
  // These two stand for "no late type". Without this test, unrelated classes that have none would
  // match each other's entries.
  if (!*iLateType || std::strcmp(iLateType, "ZorNull") == 0) return {};
  const std::shared_lock guard(_Lock);
  const auto entries = _Entries.find(iInterface);
  if (entries == _Entries.end()) return {};
  for (const Entry& entry : entries->second) {
    // Registration order decides: an entry that matches by a further late type goes before a later
    // one that matches by its own.
    if (std::strcmp(entry.Implementation->GetLateType(), iLateType) == 0) return entry;
    const auto further = _FurtherLateTypes.find(entry.Implementation);
    if (further == _FurtherLateTypes.end()) continue;
    for (const std::string& lateType : further->second)
      if (lateType == iLateType) return entry;
  }
  return {};
}

ZorDictionary::Entry ZorDictionary::Search(const GUID& iInterface, const ZorMetaClass* iClass) {
  // From the class up to its root, so a binding for the class itself goes before one for its base.
  // Each inner call takes the lock, so it must not be held here.
  for (const ZorMetaClass* meta = iClass; meta; meta = meta->GetBase())
    if (const Entry entry = Search(iInterface, meta->GetLateType()); entry.Tie) return entry;
  return {};
}
