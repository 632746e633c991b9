/*
 * Keeps two kinds of data on geometries as attributes that can be streamed: an array of points in
 * space and a list of objects. The Create functions fill a new attribute and put it on a geometry,
 * the Get functions look it up by its id and copy the content out. A record is a version, a count
 * and then the items, and UnStream has to read them in the order in which Stream writes them.
 * Objects are stored by their persistent tags. Besides, a class that names the domain of the point
 * arrays is entered in the dictionary.
 */
#include "ZorUnFoldedAeroAttributes.h"

#include "Registration/ZorBrindleLoad.h"
#include "geometry/ZorIQelDomainBinder.h"
#include "geometry/ZorQelAttribute.h"
#include "stream/ZorQelStream.h"
#include "system/ZorError.h"
#include "system/ZorMetaClass.h"

namespace {

class ZorWyb_ArrayAttribute final : public ZorQelStreamAttribute {
 public:
  const ZorQelAttrId& GetQelAttrId() const override { return ZorAttributeId.ZorWyb_ArrayAttribute; }
  ZorQelAttributeDef& GetAttributeDef() const override {
    // One definition for the whole class, made at the first call and shared by its attributes.
    static ZorQelAttributeDef definition;
    return definition;
  }
  void Stream(ZorQelStream& ioStream) override {
    ioStream.WriteShort("", _Version);
    ioStream.WriteLong("", Points.GetNumberOfPoints());
    for (int i = 0; i < Points.GetNumberOfPoints(); i++) ioStream.WriteDoubleArray("", {Points.GetPoint(i), 3});
  }
  void UnStream(ZorQelStream& ioStream) override {
    std::int32_t count = 0;
    ioStream.ReadShort("", _Version);
    ioStream.ReadLong("", count);
    // Emptied first, so reading into a used attribute doesn't add to its old points.
    Points.Reset();
    for (std::int32_t i = 0; i < count; i++) {
      std::vector<double> point;
      ioStream.ReadDoubleArray("", point);
      if (point.size() != 3) break;  // the record ends before its count
      Points.AddPoint(point.data());
    }
  }
  ZorMathSetOfPointsND Points{3};

 private:
  std::int16_t _Version = 0;
};

class ZorUnFoldedAeroTwistedZoneAttr final : public ZorQelStreamAttribute {
 public:
  const ZorQelAttrId& GetQelAttrId() const override { return ZorAttributeId.ZorUnFoldedAeroTwistedZoneAttr; }
  ZorQelAttributeDef& GetAttributeDef() const override {
    static ZorQelAttributeDef definition;
    return definition;
  }
  void Stream(ZorQelStream& ioStream) override {
    ioStream.WriteShort("", _Version);
    ioStream.WriteLong("", Objects.Size());
    // A null entry is written as tag 0 and not skipped, so that the number of tags agrees with the
    // count before them.
    for (const ZorIQelObject* const object : Objects) ioStream.WriteULong("", object ? object->GetPersistentTag() : 0);
  }
  void UnStream(ZorQelStream& ioStream) override {
    std::int32_t count = 0;
    ioStream.ReadShort("", _Version);
    ioStream.ReadLong("", count);
    Objects.Empty();
    const ZorGeoFactory* const factory = ioStream.GetFactory();
    // Tags can't be turned into objects without a factory; the list is left empty then.
    if (!factory) return ZorQelnull();
    // Ends with the block even when the count promises more. Tags that the factory doesn't find
    // are left out, so the list can come back shorter than it was written, and positions in it may
    // shift.
    for (std::int32_t i = 0; i < count && !ioStream.IsAtEndOfBlock(); i++) {
      std::uint32_t tag = 0;
      ioStream.ReadULong("", tag);
      if (ZorIQelObject* const object = factory->FindObject(tag)) Objects.Append(object);
    }
  }
  ZorListPtrZorIQelObject Objects;

 private:
  std::int16_t _Version = 0;
};

// Null for a missing geometry, a missing attribute and one of another class alike, so callers need
// a single test.
template <class Attribute>
const Attribute* Find(const ZorGeometry* iGeometry, const ZorQelAttrId& iId) {
  return iGeometry ? dynamic_cast<const Attribute*>(iGeometry->GetAttribute(iId)) : nullptr;
}
long Put(ZorGeometry* ioGeometry, ZorQelAttribute* iAttribute) {
  ioGeometry->PutAttribute(iAttribute);
  // Gives up the reference from the creation, so an attribute has to be filled before it comes
  // here.
  iAttribute->Release();
  return S_OK;
}

}  // namespace

ZorQelAttribute* ZorCreateWybArrayAttribute() { return new ZorWyb_ArrayAttribute; }
ZorQelAttribute* ZorCreateUnFoldedAeroTwistedZoneAttr() { return new ZorUnFoldedAeroTwistedZoneAttr; }

long ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(const ZorGeometry_var& ioGeometry, const ZorMathSetOfPointsND& iPoints) {
  // UnStream accepts arrays of three numbers and stops at others, so points of another dimension
  // are refused here.
  if (!ioGeometry || iPoints.GetDimension() != 3) return E_FAIL;
  auto* const attribute = new ZorWyb_ArrayAttribute;
  attribute->Points = iPoints;
  return Put(ioGeometry, attribute);
}

long ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(const ZorGeometry_var& iGeometry, ZorMathSetOfPointsND& oPoints) {
  // Emptied before the search, so after E_FAIL the caller holds no points of an earlier call.
  oPoints.Reset();
  const auto* const attribute = Find<ZorWyb_ArrayAttribute>(iGeometry, ZorAttributeId.ZorWyb_ArrayAttribute);
  if (!attribute) return E_FAIL;
  for (int i = 0; i < attribute->Points.GetNumberOfPoints(); i++) oPoints.AddPoint(attribute->Points.GetPoint(i));
  return S_OK;
}

long ZorUnFoldedAeroTwistedZoneAttrUtilities::CreateTwistedZoneAttribute(const ZorGeometry_var& ioGeometry,
                                                                         const ZorListPtrZorIQelObject& iObjects) {
  if (!ioGeometry) return E_FAIL;
  auto* const attribute = new ZorUnFoldedAeroTwistedZoneAttr;
  attribute->Objects = iObjects;
  return Put(ioGeometry, attribute);
}

long ZorUnFoldedAeroTwistedZoneAttrUtilities::GetTwistedZoneAttribute(const ZorGeometry_var& iGeometry,
                                                                      ZorListPtrZorIQelObject& oObjects) {
  oObjects.Empty();
  const auto* const attribute = Find<ZorUnFoldedAeroTwistedZoneAttr>(iGeometry, ZorAttributeId.ZorUnFoldedAeroTwistedZoneAttr);
  if (!attribute) return E_FAIL;
  // Replaces the caller's list; its pointers mean the same objects, not copies of them.
  oObjects = attribute->Objects;
  return S_OK;
}

// The domain of the point arrays, for who asks the dictionary.

namespace {

// Has no state of its own; the tie below passes the interface's question on to it.
class ZorWYBArrayExt : public ZorBaseUnknown {
  ZorDeclareClass;
  static ZorBaseUnknown* CreateItself() { return new ZorWYBArrayExt; }
  const char* GetDomainName() const { return "ZorWYBArray"; }
};
ZorImplementClass(ZorWYBArrayExt, 3, ZorBaseUnknown, "ZorWYBArray");

class DomainBinderTie : public ZorIQelDomainBinder {
 public:
  // Adopts the reference that comes in. The cast checks nothing, so the object has to be a
  // ZorWYBArrayExt.
  explicit DomainBinderTie(ZorBaseUnknown* iImplementation)
      : _Implementation(ZorHandle<ZorWYBArrayExt>::Adopt(static_cast<ZorWYBArrayExt*>(iImplementation))) {}
  const char* GetDomainName() override { return _Implementation->GetDomainName(); }

 private:
  ZorHandle<ZorWYBArrayExt> _Implementation;
};

ZorBaseUnknown* CreateTIEZorIQelDomainBinderZorWYBArrayExt(ZorBaseUnknown* iImplementation) {
  return new DomainBinderTie(Tie_Construct(ZorWYBArrayExt::MetaObject(), ZorIQelDomainBinder::ClassId(),
                                           &ZorWYBArrayExt::CreateItself, iImplementation));
}

// The variable is there for its initialiser, which makes the dictionary entry when the library is
// loaded.
[[maybe_unused]] const int isInDictionary = ZorFillDictionary(ZorWYBArrayExt::MetaObject(), ZorIQelDomainBinder::MetaObject(),
                                                              &CreateTIEZorIQelDomainBinderZorWYBArrayExt, nullptr, 1);

}  // namespace
