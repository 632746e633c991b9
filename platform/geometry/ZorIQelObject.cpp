#include "geometry/ZorIQelObject.h"

#include <algorithm>
#include <atomic>
#include <map>

#include "geometry/ZorGeoFactory.h"
#include "geometry/ZorQelAttribute.h"

ZorImplementClass(ZorIQelObject, 1, ZorBaseUnknown, "QelGeom");
ZorImplementClass(ZorGeometry, 1, ZorIQelObject, "QelGeom");

struct ZorIQelObject::Extras {
  std::vector<ZorQelAttribute*> Attributes;  // counted
  std::map<int, void*> Data;
};

// Whether the object that is dying on this thread takes along what only it used.
static thread_local bool takesUsedAlong = false;

ZorIQelObject::ZorIQelObject(ZorGeoFactory* iFactory)
    : _Tag(iFactory->_Objects.Enter(this)), _InFactory(true), _Factory(iFactory) {}

ZorIQelObject::~ZorIQelObject() {
  if (_Extras)
    for (ZorQelAttribute* attribute : _Extras->Attributes) attribute->Release();
  if (_Factory) _Factory->_Objects.Leave(this, _Tag);
}

ZorExtensions* ZorIQelObject::GetExtensions() const { return _Factory ? _Factory->GetExtensions() : nullptr; }

unsigned ZorIQelObject::Release() {
  // This may be the last reference, and the end of the uses that this object holds.
  const bool before = std::exchange(takesUsedAlong, _TakesUsedAlong);
  const unsigned left = ZorBaseUnknown::Release();
  takesUsedAlong = before;
  return left;
}

void ZorIQelObject::BeginUse() {
  _Uses.fetch_add(1, std::memory_order_relaxed);
  AddRef();
}
void ZorIQelObject::EndUse() {
  if (_Uses.fetch_sub(1, std::memory_order_acq_rel) == 1 && takesUsedAlong) LeaveFactory(1);
  Release();
}

// The factory lets go of it. Whoever still holds it keeps it alive, and its own things with it.
void ZorIQelObject::LeaveFactory(int iMode) {
  if (iMode == 1) _TakesUsedAlong = true;
  if (std::exchange(_InFactory, false)) Release();
}

// A code is eight digits long; as many of them as its last one says tell the ancestors.
int ZorIQelObject::IsATypeOf(int iType) const {
  const int own = GetTypeCode(), depth = iType & 0xF;
  if (depth < 1 || depth > (own & 0xF)) return 0;
  const int shift = 4 * (8 - depth);
  return own >> shift == iType >> shift;
}

void ZorIQelObject::PutAttribute(ZorQelAttribute* iAttribute) {
  if (!iAttribute) return;
  iAttribute->AddRef();  // before the old one goes: it may be the same
  RemoveAttribute(iAttribute->GetQelAttrId());
  if (!_Extras) _Extras = std::make_unique<Extras>();
  _Extras->Attributes.push_back(iAttribute);
  iAttribute->PutObject(this);
}
void ZorIQelObject::RemoveAttribute(const ZorQelAttrId& iId) {
  if (!_Extras) return;
  auto& attributes = _Extras->Attributes;
  const auto found = std::ranges::find_if(attributes, [&](const auto* attribute) { return attribute->GetQelAttrId() == iId; });
  if (found == attributes.end()) return;
  ZorQelAttribute* const gone = *found;
  attributes.erase(found);
  gone->Release();
}
ZorQelAttribute* ZorIQelObject::GetAttribute(const ZorQelAttrId& iId) const {
  if (_Extras)
    for (ZorQelAttribute* attribute : _Extras->Attributes)
      if (attribute->GetQelAttrId() == iId) return attribute;
  return nullptr;
}

std::vector<ZorQelAttribute*> ZorIQelObject::GetAttributes() const {
  return _Extras ? _Extras->Attributes : std::vector<ZorQelAttribute*>();
}

void ZorIQelObject::SetAttachedData(int iKey, void* iData) {
  if (iData) {
    if (!_Extras) _Extras = std::make_unique<Extras>();
    _Extras->Data[iKey] = iData;
  } else if (_Extras) {
    _Extras->Data.erase(iKey);
  }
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

ZorGeometry::~ZorGeometry() { ForgetBoundingBox(); }

const ZorMathBox& ZorGeometry::GetBoundingBox() const {
  if (const ZorMathBox* const known = _Box.load(std::memory_order_acquire)) return *known;
  auto made = std::make_unique<ZorMathBox>(ComputeBoundingBox());
  ZorMathBox* standing = nullptr;
  // Another reader may have been faster.
  return _Box.compare_exchange_strong(standing, made.get()) ? *made.release() : *standing;
}
void ZorGeometry::ForgetBoundingBox() { delete _Box.exchange(nullptr); }
int ZorGeometry::IsInfinite() const { return 0; }
