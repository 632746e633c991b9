#pragma once

#include "topology/ZorCellIndex.h"
#include "topology/ZorQelJournal.h"

// The active items of a journal as a graph in plain arrays: items lead from objects to objects. Made once, for any number of
// questions until the journal changes; the journal keeps the objects alive.
class ZorJournalIndex {
 public:
  using Objects = ZorQelJournal::Objects;
  explicit ZorJournalIndex(const std::vector<ZorQelJournalItem*>& iItems);

  Objects FindLasts(const ZorGeometry* iFrom) const;
  Objects FindFirsts(const ZorGeometry* iFrom) const;
  // The items of the packed journal, each with a reference for the caller.
  std::vector<ZorQelJournalItem*> Pack() const;

 private:
  class Packer;
  using Number = std::int32_t;
  // Lists of numbers, one after the other.
  struct Rows {
    std::vector<Number> Starts{0}, Entries;
    std::span<const Number> operator[](Number iRow) const {
      const auto row = static_cast<std::size_t>(iRow);
      return {Entries.data() + Starts[row], Entries.data() + Starts[row + 1]};
    }
  };
  struct Object {
    ZorGeometry* Geometry;
    Number RankAsFirst = -1, RankAsLast = -1;  // where the journal names it first on that side
    bool Stands = true;                        // nothing takes its place
    bool WasThere = true;                      // nothing makes it: it is older than the journal
    bool HasChanged = false;                   // an item leads from it to itself
  };

  void AddNames(std::span<const ZorHandle<ZorGeometry>> iObjects, Rows& ioRows, Number Object::*iRank);
  static Rows Transpose(const Rows& iRows, std::size_t iCount);
  void Judge();
  bool IsCopy(Number iItem) const;
  // A creation leaves the cells that it starts from in place.
  bool Spares(Number iItem, Number iFirst) const;
  Objects FindEnds(const ZorGeometry* iFrom, const Rows& iItems, const Rows& iTargets, bool Object::*iIsEnd,
                   Number Object::*iRank) const;
  const Object& At(Number iObject) const { return _Objects[static_cast<std::size_t>(iObject)]; }

  std::vector<ZorQelJournalItem*> _Items;
  std::vector<char> _IsGeneration;  // by item: a creation that is no copy
  std::vector<Object> _Objects;
  ZorCellIndex _Numbers;
  Rows _Firsts, _Lasts;      // the objects of an item
  Rows _Leaving, _Arriving;  // the items of an object: those that lead away from it, and those that lead to it
};
