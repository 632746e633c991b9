#pragma once

#include <atomic>

#include "system/ZorBaseUnknown.h"
#include "system/ZorQelVirtual.h"

class ZorIQelObject;
class ZorQelAttribute;
class ZorQelOutput;
class ZorQelStream;

struct ZorQelAttributeDef {};  // the platform's bookkeeping for one registration

// Identifies a class of attributes. The first registration of a name holds; later ones take it over.
// Written while libraries load, in any order, then only read.
class ZorPlatformAPI ZorQelAttrId {
 public:
  short SecureInit(const char* iName, const char* iApplication, const ZorQelAttrId& iParent, int iStreamed,
                   ZorQelAttribute* (*iCreate)(), short, ZorQelAttributeDef& ioDefinition);
  int GetNumber() const { return _Number; }  // 0 before registration
  const char* GetName() const;
  int IsStreamed() const;
  ZorQelAttribute* CreateAttribute() const;  // for readers of stored models; null without creation function
  static ZorQelAttrId Find(const char* iName);
  friend bool operator==(const ZorQelAttrId&, const ZorQelAttrId&) = default;

 private:
  int _Number = 0;
};

// What callers attach to objects of a factory. Callers derive; the order of the virtual operations is fixed.
class ZorPlatformAPI ZorQelAttribute : public ZorQelVirtual {
 public:
  static ZorQelAttrId _UAID;
  virtual int IsPersistent() const;
  virtual const ZorQelAttrId& GetQelAttrId() const = 0;
  virtual int Compare(const ZorQelAttribute* iOther) const;
  virtual void Dump(ZorQelOutput& ioOutput) const;
  virtual int IsDirty() const;
  virtual ZorQelAttributeDef& GetAttributeDef() const = 0;
  virtual unsigned AddRef();
  virtual unsigned Release();
  virtual void PutObject(ZorIQelObject* iObject);

 private:
  std::atomic<unsigned> _References{1};
};

// Saved with the model.
class ZorPlatformAPI ZorQelStreamAttribute : public ZorQelAttribute {
 public:
  static ZorQelAttrId _UAID;
  virtual void Stream(ZorQelStream& ioStream) = 0;
  virtual void UnStream(ZorQelStream& ioStream) = 0;
  virtual int IsStreamable() const;
};
