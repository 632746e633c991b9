#pragma once

#include <memory>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorAutoBaseBuildableObject.h"
#include "persistent/ZorPersistentBody.h"

// Limits a linear zone at one end.
class ZorBrindleTested ZorAutoBaseCuttingElement : public ZorAutoBaseBuildableObject {
 public:
  explicit ZorAutoBaseCuttingElement(ZorTopOracle* iOracle) : ZorAutoBaseBuildableObject(iOracle) {}
  ~ZorAutoBaseCuttingElement() override;
  const char* GetClassNameW() const override;
  virtual void GetCuttingElement(ZorPersistentBody*& oBody, ZorDomain*& oDomain) = 0;  // null until it is built
  // A body to cut with where there is no cutting element: the caller's, or null. Untouched by kinds that have none.
  virtual void ComputeEndLimitingBody(ZorBody*& oBody);

  // The edges that a cut has left at this end, and the body that they are in.
  void SetCells(const ZorListPtrZorPersistentCell& iCells, ZorPersistentBody* iBody);
  const ZorListPtrZorPersistentCell* GetCells() const { return _Cells.get(); }  // null until they are set
  ZorPersistentBody* GetCellsBody() const { return _CellsBody; }

  // Something that has to be built before the element.
  void SetOwnedObject(std::unique_ptr<ZorAutoBaseBuildableObject> iObject) { _Owned = std::move(iObject); }
  ZorAutoBaseBuildableObject* GetOwnedObject() const { return _Owned.get(); }

 private:
  std::unique_ptr<ZorAutoBaseBuildableObject> _Owned;
  std::unique_ptr<ZorListPtrZorPersistentCell> _Cells;
  ZorPersistentBody* _CellsBody = nullptr;
};
