#pragma once

#include <span>

#include "topology/ZorCellIndex.h"
#include "topology/ZorQelJournal.h"

class ZorCell;

// The active items of a journal at one moment, made ready for walks that look at the items on the way.
class JournalTrail {
 public:
  explicit JournalTrail(const ZorQelJournalList* iJournal);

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
  static constexpr Number None = -1;
  struct Object {
    ZorGeometry* Geometry;
    Number Leaving = None, Arriving = None;  // the latest link to an item that names it first, and last
    bool Stands = true;                      // nothing takes its place
  };
  struct Link {
    Number Item, Before;
  };
  struct Item {
    const ZorQelJournalItem* Report;
    bool IsCopy;      // makes one cell from one of the same dimension, which it replaces
    bool IsCreation;  // leaves the cells that it starts from in place
  };
  void AddItem(const ZorQelJournalItem* iItem);
  void Collect(const ZorQelJournalList* iJournal);
  Number NumberOf(ZorGeometry* iGeometry);
  void AddLink(Number& ioLatest, Number iItem);
  template <class Visit>
  void VisitItems(Number iLatest, const Visit& iVisit) const {
    for (Number link = iLatest; link != None; link = _Links[static_cast<std::size_t>(link)].Before)
      iVisit(_Items[static_cast<std::size_t>(_Links[static_cast<std::size_t>(link)].Item)]);
  }
  const Object& At(Number iObject) const { return _Objects[static_cast<std::size_t>(iObject)]; }

  std::vector<Item> _Items;
  std::vector<Object> _Objects;
  std::vector<Link> _Links;
  ZorCellIndex _Numbers;
};
