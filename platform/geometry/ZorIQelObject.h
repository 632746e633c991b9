#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "math/ZorMathBox.h"
#include "system/ZorBaseUnknown.h"
#include "system/ZorList.h"
#include "system/ZorMetaClass.h"

class ZorGeoFactory;
class ZorQelAttribute;
class ZorQelAttrId;

// Type codes. The last digit is the depth, the digits before it the ancestors.
namespace ZorType {
constexpr int Curve = 0x3000002, Line = 0x3100003, Circle = 0x3200003, NurbsCurve = 0x3300003, EdgeCurve = 0x3400003,
              SimCurve = 0x3420004, PCurve = 0x3700003, PLine = 0x3710004, PCircle = 0x3720004;
constexpr int Point = 0x4000002, MacroPoint = 0x4200003, PointOnCurve = 0x4300003, PointOnEdgeCurve = 0x4310004,
              PointOnSurface = 0x4400003;
constexpr int Surface = 0x6000002, NurbsSurface = 0x6010004, Torus = 0x6020004, DraftSurface = 0x6040004, Quadric = 0x6050004,
              Cylinder = 0x6051005, Sphere = 0x6052005, Cone = 0x6053005, FilletSurface = 0x6060004, OffsetSurface = 0x6080004,
              Plane = 0x6090004;
constexpr int Law = 0x5000002;
constexpr int Cell = 0x8010004, Vertex = 0x8014005, Edge = 0x8011005, Face = 0x8012005, Volume = 0x8013005;
constexpr int Domain = 0x8120004, VertexDomain = 0x8121005, Wire = 0x8122005, Shell = 0x8123005, Lump = 0x8124005;
constexpr int Body = 0x8200003;
constexpr int Polygon = 0x9000002;
}  // namespace ZorType

// Everything that lives in a geometry factory.
//
// Life. The factory holds one reference until the object is removed; then it lives while something refers to it. Objects that
// are built on others hold them by ZorUse, which counts uses apart from plain references: removing an object together with what
// only it used (mode 1) takes those whose last use ends, even while a journal still refers to them.
class ZorPlatformAPI ZorIQelObject : public ZorBaseUnknown {
  ZorDeclareClass;
  ZorIQelObject(const ZorIQelObject&) = delete;
  ZorIQelObject& operator=(const ZorIQelObject&) = delete;
  ~ZorIQelObject() override;

  unsigned Release() override;
  ZorExtensions* GetExtensions() const override;  // the factory's

  ZorGeoFactory* GetFactory() const { return _Factory; }
  std::uint32_t GetPersistentTag() const { return _Tag; }  // never 0, rises with creation
  virtual int GetTypeCode() const = 0;
  int IsATypeOf(int iType) const;  // "is a", on the codes above

  // One attribute for each id: a new one takes the old one's place. Counted.
  void PutAttribute(ZorQelAttribute* iAttribute);
  void RemoveAttribute(const ZorQelAttrId& iId);
  ZorQelAttribute* GetAttribute(const ZorQelAttrId& iId) const;
  std::vector<ZorQelAttribute*> GetAttributes() const;  // in the order in which they came
  void SetAttachedData(int iKey, void* iData);          // null takes it off; not owned
  void* GetAttachedData(int iKey) const;

  bool IsRemoved() const { return !_InFactory; }  // though somebody may still hold it
  int IsUsed() const { return _Uses > 0; }        // by a body, domain, cell or other geometry
  int GetNumberOfUses() const { return static_cast<int>(_Uses); }

 protected:
  explicit ZorIQelObject(ZorGeoFactory* iFactory);  // registers it there and gives it its tag

 private:
  friend class ZorGeoFactory;
  template <class T>
  friend class ZorUse;
  void BeginUse();
  void EndUse();
  void LeaveFactory(int iMode);

  struct Extras;  // attributes and attached data, rare
  std::uint32_t _Tag = 0;
  std::atomic<std::uint32_t> _Uses{0};  // readers of a model may make objects on demand that use this one
  bool _InFactory = false;              // the factory's own reference is still there
  bool _TakesUsedAlong = false;         // removed with what only it uses
  ZorGeoFactory* _Factory;
  std::unique_ptr<Extras> _Extras;
};
ZorPlatformAPI int ZorGiveUniqueAttributeKey();

// How an object of a factory holds another one that it is built on.
template <class T>
class ZorUse {
 public:
  ZorUse(T* iObject = nullptr) : _Object(iObject) {
    if (_Object) _Object->BeginUse();
  }
  ZorUse(const ZorUse& iOther) : ZorUse(iOther._Object) {}
  ZorUse(ZorUse&& ioOther) noexcept : _Object(std::exchange(ioOther._Object, nullptr)) {}
  ZorUse& operator=(ZorUse iOther) noexcept {
    std::swap(_Object, iOther._Object);
    return *this;
  }
  ~ZorUse() {
    if (_Object) _Object->EndUse();
  }
  operator T*() const { return _Object; }
  T* operator->() const { return _Object; }
  T* Get() const { return _Object; }

 private:
  T* _Object;
};

// What journals take: curves, surfaces, points, bodies, domains, cells.
class ZorPlatformAPI ZorGeometry : public ZorIQelObject {
  ZorDeclareClass;
  ~ZorGeometry() override;
  // Kept until the geometry changes. Made safely when several threads ask at once. It encloses, and is tight to the
  // engine's precision, not optimal.
  const ZorMathBox& GetBoundingBox() const;
  virtual int IsInfinite() const;

 protected:
  using ZorIQelObject::ZorIQelObject;
  virtual ZorMathBox ComputeBoundingBox() const = 0;
  void ForgetBoundingBox();

 private:
  mutable std::atomic<ZorMathBox*> _Box{nullptr};
};

using ZorListPtrZorIQelObject = ZorListPtr<ZorIQelObject>;
using ZorListPtrZorGeometry = ZorListPtr<ZorGeometry>;
