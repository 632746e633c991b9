/*
 * Keeps counted objects in a factory that finds them by tag, together with their attributes,
 * attached data and cached boxes. An object registers itself on construction and strikes itself
 * off on destruction, so the factory's tables hold plain pointers. Remove gives up the factory's
 * reference, while BeginUse and EndUse hold one for each user. The flag _TakesUsedAlong travels
 * from a removed object through the factory to the objects it used, so that those without other
 * users go too. Closing the factory removes what it can and detaches the rest.
 */
#include <map>
#include <random>

#include "geometry/ZorGeoFactory.h"
#include "geometry/ZorQelAttribute.h"
#include "system/ZorError.h"
#include "topology/ZorBody.h"

ZorImplementClass(ZorIQelObject, 1, ZorBaseUnknown, "ZorNull")
ZorImplementClass(ZorGeometry, 1, ZorIQelObject, "ZorNull")
ZorImplementClass(ZorGeoFactory, 1, ZorBaseUnknown, "ZorQelContainer")
ZorImplementClass(ZorQelInternalTol, 1, ZorBaseUnknown, "ZorNull")

struct ZorIQelObject::Extras {
  // Each entry holds one reference, given back on removal or when the object is destroyed.
  std::vector<ZorQelAttribute*> Attributes;
  // Plain pointers that are not freed here; whoever attached the data keeps ownership.
  std::map<int, void*> Data;
};

ZorIQelObject::ZorIQelObject(ZorGeoFactory* iFactory) : _InFactory(true), _Factory(iFactory) {
  _Tag = ++iFactory->_LastTag;
  iFactory->_ObjectsByTag[_Tag] = this;
  iFactory->_Objects.insert(this);
}
ZorIQelObject::~ZorIQelObject() {
  if (_Extras)
    for (ZorQelAttribute* attribute : _Extras->Attributes) attribute->Release();
  // Null once the container has been closed, when there are no tables left to leave.
  if (_Factory) {
    _Factory->_ObjectsByTag.erase(_Tag);
    _Factory->_Objects.erase(this);
  }
}
// Before the last reference goes, the object's own flag is put on the factory, where EndUse reads
// it if destruction ends uses of other objects. The old value is restored afterwards because such
// destructions can nest. The factory pointer is kept in a local, since the object no longer exists
// by then.
unsigned ZorIQelObject::Release() {
  if (GetReferenceCount() == 1 && _Factory) {
    ZorGeoFactory* factory = _Factory;
    const bool before = factory->_TakesUsedAlong;
    factory->_TakesUsedAlong = _TakesUsedAlong;
    const unsigned left = ZorBaseUnknown::Release();
    factory->_TakesUsedAlong = before;
    return left;
  }
  return ZorBaseUnknown::Release();
}
// The lowest hex digit of a type code is its depth, and that many leading digits name its
// ancestry. Asking 0x12300003 about 0x12000002 gives depth 2 and shift 24; both sides become 0x12,
// so it matches. The depth asked for must be at least 1, as 0 would shift by the full 32 bits.
int ZorIQelObject::IsATypeOf(int iType) const {
  const int own = GetTypeCode(), depth = iType & 0xF;
  if (depth > (own & 0xF)) return 0;
  const int shift = 4 * (7 - (depth - 1));
  return (own >> shift) == (iType >> shift);
}
void ZorIQelObject::BeginUse() {
  _Uses++;
  AddRef();
}
void ZorIQelObject::EndUse() {
  _Uses--;
  // Remove runs while this use still holds its reference, so the object cannot vanish before the
  // Release below.
  if (_Factory && _Factory->_TakesUsedAlong && _Uses == 0 && _InFactory) _Factory->Remove(this, 1);
  Release();
}
void ZorIQelObject::PutAttribute(ZorQelAttribute* iAttribute) {
  if (!iAttribute) return;
  // Taken before the removal: putting the same attribute again would otherwise drop its last
  // reference and destroy it.
  iAttribute->AddRef();
  RemoveAttribute(iAttribute->GetQelAttrId());
  if (!_Extras) _Extras = std::make_unique<Extras>();
  _Extras->Attributes.push_back(iAttribute);
  iAttribute->PutObject(this);
}
void ZorIQelObject::RemoveAttribute(const ZorQelAttrId& iId) {
  if (!_Extras) return;
  for (auto it = _Extras->Attributes.begin(); it != _Extras->Attributes.end(); ++it)
    if ((*it)->GetQelAttrId() == iId) {
      ZorQelAttribute* gone = *it;
      // Out of the list before the release, so that nothing run by its destruction finds it here.
      _Extras->Attributes.erase(it);
      gone->Release();
      return;
    }
}
ZorQelAttribute* ZorIQelObject::GetAttribute(const ZorQelAttrId& iId) const {
  if (_Extras)
    for (ZorQelAttribute* attribute : _Extras->Attributes)
      if (attribute->GetQelAttrId() == iId) return attribute;
  return nullptr;
}
void ZorIQelObject::SetAttachedData(int iKey, void* iData) {
  if (!_Extras) _Extras = std::make_unique<Extras>();
  // A null pointer removes the key, so a stored null and a missing key need no telling apart.
  if (iData)
    _Extras->Data[iKey] = iData;
  else
    _Extras->Data.erase(iKey);
}
void* ZorIQelObject::GetAttachedData(int iKey) const {
  if (!_Extras) return nullptr;
  const auto found = _Extras->Data.find(iKey);
  return found == _Extras->Data.end() ? nullptr : found->second;
}
int ZorGiveUniqueAttributeKey() {
  static std::atomic<int> last{0};
  return ++last;
}

ZorGeometry::~ZorGeometry() { delete _Box.load(); }
// Computed on first demand without a lock. Threads may compute it at the same time, but only one
// box is stored; a loser deletes its own and returns the winner's, which the failed exchange has
// put in expected.
const ZorMathBox& ZorGeometry::GetBoundingBox() const {
  if (const ZorMathBox* box = _Box.load(std::memory_order_acquire)) return *box;
  auto* made = new ZorMathBox(ComputeBoundingBox());
  ZorMathBox* expected = nullptr;
  if (!_Box.compare_exchange_strong(expected, made)) {
    delete made;
    return *expected;
  }
  return *made;
}
int ZorGeometry::IsInfinite() const { return 0; }
// Ends the life of references that GetBoundingBox gave out earlier; the next call computes anew.
void ZorGeometry::ForgetBoundingBox() { delete _Box.exchange(nullptr); }

// Lengths scale with the resolution: 0.001 gives a model size of 1e6. Two random draws fill the
// upper and lower half of the identity.
ZorGeoFactory::ZorGeoFactory(double iResolution)
    : _Identity(std::random_device()() * 0x100000000ull + std::random_device()()),
      _ModelSize(iResolution * 1e9),
      _Tolerance(iResolution, ZorPI / 360, iResolution * 1e9) {}
ZorGeoFactory::~ZorGeoFactory() = default;
double ZorGeoFactory::GetResolution(int iKind) const { return iKind == 1 ? _Tolerance.Angle() : _Tolerance.Length(); }
void ZorGeoFactory::Remove(ZorIQelObject* iObject, int iMode) {
  // Membership is tested before the object is touched, as a destroyed one has left the set. A
  // second removal does nothing, so the factory's reference is given up once.
  if (!iObject || !_Objects.contains(iObject) || !iObject->_InFactory) return;
  iObject->_InFactory = false;
  iObject->_TakesUsedAlong = iMode == 1;
  iObject->Release();
}
// Type 0 accepts any object. One removed but still in use is found as well, since it leaves the
// table only on destruction.
ZorIQelObject* ZorGeoFactory::FindObject(long iTag, int iType) const {
  const auto found = _ObjectsByTag.find(static_cast<std::uint32_t>(iTag));
  return found == _ObjectsByTag.end() || (iType && !found->second->IsATypeOf(iType)) ? nullptr : found->second;
}
ZorGeoFactory* ZorCreateQelContainer(double iResolution) { return new ZorGeoFactory(iResolution); }
void ZorCloseQelContainer(ZorGeoFactory* iFactory) {
  if (!iFactory) return;
  // From the newest tag down, with a fresh lookup each time, because one removal can destroy
  // further objects and would invalidate an iterator.
  for (std::uint32_t tag = iFactory->_LastTag; tag > 0; tag--)
    if (const auto found = iFactory->_ObjectsByTag.find(tag); found != iFactory->_ObjectsByTag.end()) iFactory->Remove(found->second, 1);
  // Survivors are still referenced elsewhere; without this their destructors would reach into a
  // factory that is gone.
  for (auto& [tag, object] : iFactory->_ObjectsByTag) object->_Factory = nullptr;
  iFactory->_ObjectsByTag.clear();
  iFactory->_Objects.clear();
  iFactory->Release();
}
void ZorRemover::operator()(ZorIQelObject* iObject) const {
  if (iObject && iObject->GetFactory()) iObject->GetFactory()->Remove(iObject, 1);
}
double ZorTolerance::Valid(double iValue) const {
  if (IsValid()) return iValue;
  ZorQelnull();
  return 0;
}
const ZorTolerance& ZorGetTolerance(const ZorGeoFactory* iFactory) {
  static const ZorTolerance none(0, 0, 0);
  return iFactory ? iFactory->_Tolerance : none;
}
const ZorTolerance& ZorGetDefaultTolerance() {
  static const ZorTolerance usual(0.001, ZorPI / 360, 1e6);
  return usual;
}
ZorQelInternalTol* ZorGetQelInternalTol(const ZorGeoFactory* iFactory) { return new ZorQelInternalTol(100 * (iFactory ? iFactory->GetResolution() : 0.001)); }

static std::vector<std::string>& AttributeNames() {
  // Slot 0 is taken from the start, so registered names are numbered from 1.
  static std::vector<std::string> names{""};
  return names;
}
ZorQelAttrId ZorQelAttribute::_UAID;
ZorQelAttrId ZorQelStreamAttribute::_UAID;
// Equal names share one number. Returns 1 if the name was already known and 0 if it was added now.
short ZorQelAttrId::SecureInit(const char* iName, const char*, const ZorQelAttrId&, int, ZorQelAttribute* (*)(), short, ZorQelAttributeDef&) {
  auto& names = AttributeNames();
  for (std::size_t i = 1; i < names.size(); i++)
    if (names[i] == iName) {
      _Number = static_cast<int>(i);
      return 1;
    }
  names.push_back(iName);
  _Number = static_cast<int>(names.size()) - 1;
  return 0;
}
const char* ZorQelAttrId::GetName() const { return AttributeNames()[static_cast<std::size_t>(_Number)].c_str(); }
int ZorQelAttribute::IsPersistent() const { return 0; }
int ZorQelAttribute::Compare(const ZorQelAttribute* iOther) const { return iOther == this; }
void ZorQelAttribute::Dump(ZorQelOutput&) const {}
int ZorQelAttribute::IsDirty() const { return 0; }
unsigned ZorQelAttribute::AddRef() { return ++_References; }
unsigned ZorQelAttribute::Release() {
  const unsigned left = --_References;
  if (!left) delete this;
  return left;
}
void ZorQelAttribute::PutObject(ZorIQelObject*) {}
int ZorQelStreamAttribute::IsStreamable() const { return 1; }
