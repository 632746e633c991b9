#pragma once

#include "topology/ZorCell.h"
#include "topology/ZorCellIndex.h"

// A set of oriented cells of one dimension, usually connected. In a body: lump, shell, wire, vertex domain; in a cell: a shell of
// a volume or a loop of a face. A domain in a body may be shared with other bodies; the loop of a face has that one owner.
class ZorPlatformAPI ZorDomain : public ZorGeometry {
  ZorDeclareClass;
  ~ZorDomain() override;
  int GetDimension() const { return _Dimension; }
  int GetNumberOfCells() const { return static_cast<int>(_Cells.size()); }
  int IsClosed() const;  // a wire without ends, a shell without free border
  ZorCell* GetCell(int iPos, short* oOrientation = nullptr) const;
  ZorListPtr<ZorCell> GetCells(int iDimension) const;  // borders too, each once
  template <class T>
  ZorListPtr<T> GetCells() const;                    // GetCells<ZorEdge>()
  short GetOrientation(const ZorCell* iCell) const;  // 0 when not there, 2 when there in both senses; quick in large shells
  short GetLocation() const;                         // in its cell: 1 outer, -1 inner
  ZorCell* GetOwner(const ZorBody* iBody = nullptr) const;  // the face of a loop, the volume of a shell; null in a body alone
  std::span<ZorBody* const> GetBodies() const { return _Bodies.Get(); }

  // No order or manifold check. In place.
  void AddCell(ZorCell* iCell, short iOrientation, int iFirst = 0);
  void RemoveCell(ZorCell* iCell);
  void ReplaceCell(int iPos, std::span<const ZorCellUse> iNew);  // these stand there instead
  void Invert();                                                 // the sense of every cell, and their order
  void Complete();  // sorts the edges of a chain into travel order; a stable no-op on anything else
  void Touch();

  // One entry for each cell, in order.
  struct Entry {
    ZorUse<ZorCell> Cell;
    short Orientation;
  };
  std::span<const Entry> GetEntries() const { return _Cells; }
  int GetTypeCode() const override;
  ZorEngineShape& GetShapeCache() const { return _Shape; }

 protected:
  friend class ZorTopBuilder;
  friend class ZorFace;
  friend class ZorVolume;
  friend class ZorBody;
  ZorDomain(ZorGeoFactory* iFactory, int iDimension);
  ZorMathBox ComputeBoundingBox() const override;
  bool RunsInOrder() const;  // each edge begins where the one before ends

 private:
  void Attach(ZorCell* iCell);
  void Detach(ZorCell* iCell);

  std::vector<Entry> _Cells;
  ZorOnDemand<ZorCellIndex> _Senses;  // of the cells of a large domain
  ZorCell* _Owner = nullptr;          // the cell that this domain bounds; it outlives the domain's place in it
  ZorBackLinks<ZorBody> _Bodies;
  mutable ZorEngineShape _Shape;
  int _Dimension;
};

class ZorPlatformAPI ZorWire : public ZorDomain {
  ZorDeclareClass;
  // Null when closed. Tangents are unit and run along the wire.
  void GetExtremities(ZorVertex*& oStart, ZorVertex*& oEnd, ZorMathVector* oStartTangent = nullptr,
                      ZorMathVector* oEndTangent = nullptr) const;
  int GetPosition(const ZorVertex* iVertex) const;  // edges before it, -1 when not there

 protected:
  friend class ZorTopBuilder;
  explicit ZorWire(ZorGeoFactory* iFactory) : ZorDomain(iFactory, 1) {}
};

class ZorPlatformAPI ZorShell : public ZorDomain {
  ZorDeclareClass;

 protected:
  friend class ZorTopBuilder;
  explicit ZorShell(ZorGeoFactory* iFactory) : ZorDomain(iFactory, 2) {}
};

class ZorPlatformAPI ZorLump : public ZorDomain {
  ZorDeclareClass;

 protected:
  friend class ZorTopBuilder;
  explicit ZorLump(ZorGeoFactory* iFactory) : ZorDomain(iFactory, 3) {}
};

template <class T>
constexpr int ZorDimensionOf = std::is_same_v<T, ZorVertex> ? 0
                               : std::is_same_v<T, ZorEdge> ? 1
                               : std::is_same_v<T, ZorFace> ? 2
                                                            : 3;

template <class T>
ZorListPtr<T> ZorDomain::GetCells() const {
  ZorListPtr<T> typed;
  for (ZorCell* cell : GetCells(ZorDimensionOf<T>)) typed.Append(static_cast<T*>(cell));
  return typed;
}

using ZorListPtrZorDomain = ZorListPtr<ZorDomain>;
using ZorListPtrZorBody = ZorListPtr<ZorBody>;
