#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorList.h"

class ZorAutoBaseThreadContext;
class ZorBody;
class ZorCell;
class ZorPersistentBody;
class ZorPersistentCell;
class ZorPersistentFace;
class ZorPersistentShell;
class ZorPersistentSkin;
class ZorPersistentVertex;
class ZorShell;

// Makes the cells that keep their identity above bodies, and the bodies that they stand in; one for all passes of a run. All that
// it makes is its own and lives as long as the factory, also bodies that were removed: they are empty then. One thread uses it.
class ZorPlatformAPI ZorPersistentCellFactory {
 public:
  explicit ZorPersistentCellFactory(ZorSoftwareConfiguration* iConfiguration);
  ZorPersistentCellFactory(const ZorPersistentCellFactory&) = delete;
  ZorPersistentCellFactory& operator=(const ZorPersistentCellFactory&) = delete;
  ~ZorPersistentCellFactory();  // the bodies of the geometry factory stay
  ZorSoftwareConfiguration* GetSoftwareConfiguration() const { return _Configuration; }

  // Null without a body. The flags make no difference.
  ZorPersistentBody* CreatePersistentBody(ZorAutoBaseThreadContext* iContext, ZorBody* iBody, int = 1);
  ZorPersistentBody* CreatePersistentBodyHelper(ZorBody* iBody, bool, bool iMakesFaces, bool, bool);
  ZorPersistentSkin* CreatePersistentSkin(ZorAutoBaseThreadContext* iContext, ZorBody* iBody, int = 1);
  // Around this very shell, also when it bounds a solid.
  ZorPersistentSkin* CreatePersistentSkinFromZorShell(ZorShell* iShell, ZorAutoBaseThreadContext* iContext, int = 1);
  // With its body of the geometry factory, unless another persistent body stands for that too. Twice is harmless. Cells stay.
  void RemoveBody(ZorPersistentBody* iBody, bool iWithBody = true);

  ZorPersistentVertex* CreatePersistentVertex();  // stands nowhere yet
  // Sides are those against the persistent faces; without them, or where one is 0, the faces stand as they do in each body.
  ZorPersistentShell* CreatePersistentShell(const ZorListPtr<ZorPersistentFace>& iFaces, const ZorRawCollint* iSides = nullptr);
  // One cell in the place of several, its children. Where it isn't represented itself, they stand for it.
  ZorPersistentCell* CreateUnionPersistentCell(const ZorListPtr<ZorPersistentCell>& iCells);

  ZorListPtr<ZorPersistentCell> GetPersistentCells(const ZorCell* iCell) const;  // all that it stands for, in any body
  // The only one that it stands for. Made on demand: a new one, or the union of several.
  ZorPersistentCell* GetUniquePersistentCell(ZorCell* iCell, int iMakesOne = 1);

 private:
  friend class ZorPersistentBody;
  friend class ZorPersistentCell;
  template <class T>
  T* Keep(std::unique_ptr<T> iCell);
  ZorPersistentCell* CreateCell(int iDimension);
  template <class Body>
  Body* CreateBody(ZorBody* iBody);

  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  std::vector<std::unique_ptr<ZorPersistentCell>> _Cells;
  std::vector<std::unique_ptr<ZorPersistentShell>> _Shells;
  std::vector<std::unique_ptr<ZorPersistentBody>> _Bodies;
  std::unordered_map<const ZorBody*, int> _Uses;                                     // how many of these stand for a body
  std::unordered_map<const ZorCell*, std::vector<ZorPersistentCell*>> _Represented;  // by a cell, the oldest first
};

// Whatever such a factory has made.
class ZorPlatformAPI ZorOwnedByPersistentCellFactory {
 public:
  explicit ZorOwnedByPersistentCellFactory(ZorPersistentCellFactory& iFactory) : _Factory(iFactory) {}
  ZorOwnedByPersistentCellFactory(const ZorOwnedByPersistentCellFactory&) = delete;
  ZorOwnedByPersistentCellFactory& operator=(const ZorOwnedByPersistentCellFactory&) = delete;
  virtual ~ZorOwnedByPersistentCellFactory();
  ZorPersistentCellFactory* GetPersistentCellFactory() const { return &_Factory; }
  ZorPersistentCellFactory& GetPersistentCellFactoryRef() const { return _Factory; }

 private:
  ZorPersistentCellFactory& _Factory;
};
