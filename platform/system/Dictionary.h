#pragma once

#include <deque>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "system/ZorMetaClass.h"

// The one table of meta classes and of the entries that bind implementations to interfaces. Static initialisers of any library
// fill it, so it is built on first need and never destroyed.
class ZorDictionary {
 public:
  struct Entry {
    const ZorMetaClass* Implementation = nullptr;
    ZorTieCreator Tie = nullptr;
  };

  static ZorDictionary& Get();

  ZorMetaClass* Retrieve(const char* iClass, int iKind, ZorMetaClass* iBase, const char* iLateType, const char* iFramework,
                         std::size_t iSize);
  ZorMetaClass* Find(const char* iClass);
  void Bind(const ZorMetaClass* iImplementation, const ZorMetaClass* iInterface, ZorTieCreator iTie);
  void Extend(const ZorMetaClass* iImplementation, const char* iLateType);

  // The first entry for that interface under the late type; without a tie when there is none.
  Entry Search(const GUID& iInterface, const char* iLateType);
  // The same under the late types of a class and its bases.
  Entry Search(const GUID& iInterface, const ZorMetaClass* iClass);

 private:
  struct IdHash {
    std::size_t operator()(const GUID& iId) const { return iId.High; }
  };

  ZorDictionary();
  const char* Keep(const char* iText);

  std::shared_mutex _Lock;
  std::deque<std::string> _Texts;  // class names outlive the library that they came from
  std::unordered_map<std::string, ZorMetaClass*> _Classes;
  std::unordered_map<GUID, std::vector<Entry>, IdHash> _Entries;  // by interface, in the order of registration
  std::unordered_map<const ZorMetaClass*, std::vector<std::string>> _FurtherLateTypes;
};
