/*
 * Gives classes of attributes their numbers, in one table, and lets attributes count their
 * references. SecureInit enters a name or finds it again; the number it keeps in the id leads the
 * other operations back to the entry. Entries are only added, so a number stays valid.
 */
#include "geometry/ZorQelAttribute.h"

#include <deque>
#include <mutex>
#include <string>

namespace {

struct Registration {
  std::string Name;
  bool IsStreamed;
  ZorQelAttribute* (*Create)();
};

// A deque: names handed out stay where they are.
struct Registry {
  std::deque<Registration> Known;
  std::mutex Lock;
  // Made at first use, so that ids set up by other static initializers find it ready.
  static Registry& Get() {
    static Registry registry;
    return registry;
  }
  int Find(const char* iName) const {
    for (std::size_t i = 0; i < Known.size(); i++)
      if (Known[i].Name == iName) return static_cast<int>(i) + 1;
    // Numbers begin at 1, which leaves 0 for unknown names and unregistered ids.
    return 0;
  }
  const Registration* At(int iNumber) const {
    return iNumber > 0 && iNumber <= static_cast<int>(Known.size()) ? &Known[static_cast<std::size_t>(iNumber) - 1] : nullptr;
  }
};

}  // namespace

ZorQelAttrId ZorQelAttribute::_UAID;
ZorQelAttrId ZorQelStreamAttribute::_UAID;

short ZorQelAttrId::SecureInit(const char* iName, const char*, const ZorQelAttrId&, int iStreamed, ZorQelAttribute* (*iCreate)(),
                               short, ZorQelAttributeDef&) {
  Registry& registry = Registry::Get();
  const std::lock_guard guard(registry.Lock);
  // A known name answers 1 and keeps its first creation function and streaming flag; the new ones
  // are dropped.
  _Number = registry.Find(iName);
  if (_Number != 0) return 1;
  registry.Known.push_back({iName, iStreamed != 0, iCreate});
  _Number = static_cast<int>(registry.Known.size());
  return 0;
}
ZorQelAttrId ZorQelAttrId::Find(const char* iName) {
  Registry& registry = Registry::Get();
  const std::lock_guard guard(registry.Lock);
  ZorQelAttrId id;
  id._Number = registry.Find(iName);
  return id;
}
const char* ZorQelAttrId::GetName() const {
  // Read without the lock, so registration must be over by then.
  const Registration* const known = Registry::Get().At(_Number);
  return known ? known->Name.c_str() : "";
}
int ZorQelAttrId::IsStreamed() const {
  const Registration* const known = Registry::Get().At(_Number);
  return known && known->IsStreamed;
}
ZorQelAttribute* ZorQelAttrId::CreateAttribute() const {
  const Registration* const known = Registry::Get().At(_Number);
  return known && known->Create ? known->Create() : nullptr;
}

int ZorQelAttribute::IsPersistent() const { return 0; }
int ZorQelAttribute::Compare(const ZorQelAttribute* iOther) const { return iOther == this; }
void ZorQelAttribute::Dump(ZorQelOutput&) const {}
int ZorQelAttribute::IsDirty() const { return 0; }
unsigned ZorQelAttribute::AddRef() { return ++_References; }
unsigned ZorQelAttribute::Release() {
  // The count is taken once into a local, since after the delete no member may be read.
  const unsigned left = --_References;
  if (left == 0) delete this;
  return left;
}
void ZorQelAttribute::PutObject(ZorIQelObject*) {}
int ZorQelStreamAttribute::IsStreamable() const { return 1; }
