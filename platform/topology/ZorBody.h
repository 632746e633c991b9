#pragma once

#include "topology/ZorDomain.h"

class ZorBodyTable;
class ZorSmartBodyDuplicator;

// The input and result of operators: an ordered set of domains, possibly of mixed dimension, possibly shared with other bodies.
class ZorPlatformAPI ZorBody : public ZorGeometry {
  ZorDeclareClass;
  ~ZorBody() override;
  int GetNumberOfDomains() const { return static_cast<int>(_Domains.size()); }
  ZorDomain* GetDomain(int iPos) const;
  ZorListPtr<ZorDomain> GetDomains(int iLow, int iHigh) const;  // dimensions 2 to 3 give the shells of a solid too
  int Contains(const ZorCell* iCell) const;
  ZorListPtr<ZorCell> GetCells(
      int iDimension = -1) const;  // each once, in the order of domains; -1: vertices first, volumes last
  template <class T>
  ZorListPtr<T> GetCells() const {
    ZorListPtr<T> typed;
    for (ZorCell* cell : GetCells(ZorDimensionOf<T>)) typed.Append(static_cast<T*>(cell));
    return typed;
  }
  // Of the first domain, -1 without one. Both outputs are 1 unless dimensions mix or a domain is empty.
  int GetDimension(int* oUniform = nullptr, int* oValid = nullptr) const;

  ZorDomain* CreateDomain(int iDimension);            // not yet in the body
  void AddDomain(ZorDomain* iDomain, int iCode = 3);  // shared with the body it comes from
  void RemoveDomain(ZorDomain* iDomain);
  // After building by hand: chains in travel order, a volume's outer shell first.
  void Complete(int iCheck = 1, const char* iLabel = "", ZorTopData* iTopData = nullptr);

  void Freeze() { _IsFrozen = true; }
  int IsFrozen() const { return _IsFrozen; }
  void SetName(const char* iName) { _Name = iName ? iName : ""; }
  const char* GetName() const { return _Name.c_str(); }
  struct Color {  // for who shows it: components from 0 to 15
    int Red = 0, Green = 0, Blue = 0;
    bool operator==(const Color&) const = default;
  };
  void SetColor(const Color& iColor) { _Color = iColor; }
  const Color& GetColor() const { return _Color; }

  // Everything about neighbours in one place, in plain arrays. Made on demand, dropped when the body changes; valid until then.
  const ZorBodyTable& GetTable() const;
  void Touch();
  std::uint64_t GetChangeMark() const { return _ChangeMark; }  // of this state of this body: no other one has the same

  int GetTypeCode() const override { return ZorType::Body; }
  int IsInfinite() const override;
  ZorEngineShape& GetShapeCache() const { return _Shape; }

 protected:
  friend class ZorGeoFactory;
  explicit ZorBody(ZorGeoFactory* iFactory);
  ZorMathBox ComputeBoundingBox() const override;

 private:
  std::vector<ZorUse<ZorDomain>> _Domains;
  ZorOnDemand<ZorBodyTable> _Table;
  mutable ZorEngineShape _Shape;
  std::uint64_t _ChangeMark;
  std::string _Name;
  Color _Color;
  bool _IsFrozen = false;
};

ZorPlatformAPI void FreezeZorBody(ZorBody* iBody);  // twice is harmless
ZorPlatformAPI void ZorBodyPutName(ZorBody* iBody, const char* iName);
