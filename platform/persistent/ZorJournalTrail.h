#pragma once

#include <span>

#include "topology/ZorCellIndex.h"
#include "topology/ZorQelJournal.h"

class ZorCell;

// The active items of a journal at one moment, made ready for walks that look at the items on the way.
class ZorJournalTrail {
 public:
  explicit ZorJournalTrail(const ZorQelJournalList* iJournal);

  struct Walk {
    bool OnlyModifications = false;  // without creations, copies apart
    bool WithCreations = true;       // also through cells that others were made from; else only what takes a cell's place
    std::span<const int> Infos;      // an item on the way has one of them; none asked for when empty
  };
  // What stands at the ends of the chains that leave the cell, itself when it still stands. In the order of the journal.
  std::vector<ZorCell*> FindImages(const ZorCell* iFrom, const Walk& iWalk) const;
  std::vector<ZorCell*> FindParents(const ZorCell* iFrom) const;  // older than the journal
  bool IsSilentAbout(const ZorCell* iCell) const { return _Numbers.Find(iCell) == ZorCellIndex::Absent; }

 private:
  using Number = std::int32_t;
  struct Object {
    ZorGeometry* Geometry;
    std::vector<Number> Leaving = {}, Arriving = {};  // items that name it first, and last
    bool Stands = true;                               // nothing takes its place
  };
  struct Item {
    const ZorQelJournalItem* Report;
    bool IsCopy;      // makes one cell from one of the same dimension, which it replaces
    bool IsCreation;  // leaves the cells that it starts from in place
  };
  void AddItem(const ZorQelJournalItem* iItem);
  void Collect(const ZorQelJournalList* iJournal);
  Number NumberOf(ZorGeometry* iGeometry);
  const Object& At(Number iObject) const { return _Objects[static_cast<std::size_t>(iObject)]; }

  std::vector<Item> _Items;
  std::vector<Object> _Objects;
  ZorCellIndex _Numbers;
};
