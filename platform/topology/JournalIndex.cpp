#include "topology/JournalIndex.h"

#include <algorithm>

#include "topology/ZorCell.h"

ZorJournalIndex::ZorJournalIndex(const std::vector<ZorQelJournalItem*>& iItems) : _Items(iItems) {
  for (const ZorQelJournalItem* item : _Items) {
    AddNames(item->Firsts(), _Firsts, &Object::RankAsFirst);
    AddNames(item->Lasts(), _Lasts, &Object::RankAsLast);
  }
  _Leaving = Transpose(_Firsts, _Objects.size());
  _Arriving = Transpose(_Lasts, _Objects.size());
  Judge();
}

// Null entries tell nothing.
void ZorJournalIndex::AddNames(std::span<const ZorHandle<ZorGeometry>> iObjects, Rows& ioRows, Number Object::*iRank) {
  for (ZorGeometry* const geometry : iObjects) {
    if (!geometry) continue;
    Number& number = _Numbers[geometry];
    if (number == ZorCellIndex::Absent) {
      number = static_cast<Number>(_Objects.size());
      _Objects.push_back({geometry});
    }
    Number& rank = _Objects[static_cast<std::size_t>(number)].*iRank;
    if (rank < 0) rank = static_cast<Number>(ioRows.Entries.size());
    ioRows.Entries.push_back(number);
  }
  ioRows.Starts.push_back(static_cast<Number>(ioRows.Entries.size()));
}

ZorJournalIndex::Rows ZorJournalIndex::Transpose(const Rows& iRows, std::size_t iCount) {
  Rows turned;
  turned.Starts.assign(iCount + 1, 0);
  for (const Number entry : iRows.Entries) turned.Starts[static_cast<std::size_t>(entry) + 1]++;
  for (std::size_t row = 0; row < iCount; row++) turned.Starts[row + 1] += turned.Starts[row];
  std::vector<Number> next = turned.Starts;
  turned.Entries.resize(iRows.Entries.size());
  for (std::size_t row = 0; row + 1 < iRows.Starts.size(); row++)
    for (const Number entry : iRows[static_cast<Number>(row)])
      turned.Entries[static_cast<std::size_t>(next[static_cast<std::size_t>(entry)]++)] = static_cast<Number>(row);
  return turned;
}

static const ZorCell* AsCell(const ZorGeometry* iGeometry) {
  return iGeometry->IsATypeOf(ZorType::Cell) ? static_cast<const ZorCell*>(iGeometry) : nullptr;
}

bool ZorJournalIndex::IsCopy(Number iItem) const {
  if (_Firsts[iItem].size() != 1 || _Lasts[iItem].size() != 1) return false;
  const ZorCell *const from = AsCell(At(_Firsts[iItem][0]).Geometry), *const to = AsCell(At(_Lasts[iItem][0]).Geometry);
  return from && to && from->GetDimension() == to->GetDimension();
}

bool ZorJournalIndex::Spares(Number iItem, Number iFirst) const {
  return _IsGeneration[static_cast<std::size_t>(iItem)] && AsCell(At(iFirst).Geometry);
}

void ZorJournalIndex::Judge() {
  std::vector<Number> lastOf(_Objects.size(), -1), firstOf(_Objects.size(), -1);  // the item that named the object last
  const auto place = [](Number object) { return static_cast<std::size_t>(object); };
  for (Number item = 0; item < static_cast<Number>(_Items.size()); item++) {
    for (const Number first : _Firsts[item]) firstOf[place(first)] = item;
    for (const Number last : _Lasts[item]) {
      lastOf[place(last)] = item;
      if (firstOf[place(last)] != item) _Objects[place(last)].WasThere = false;
    }
    _IsGeneration.push_back(_Items[place(item)]->GetType() == ZorQelJournal::Creation && !IsCopy(item));
    for (const Number first : _Firsts[item]) {
      Object& object = _Objects[place(first)];
      if (lastOf[place(first)] == item)
        object.HasChanged = true;
      else if (!Spares(item, first))
        object.Stands = false;
    }
  }
}

ZorJournalIndex::Objects ZorJournalIndex::FindEnds(const ZorGeometry* iFrom, const Rows& iItems, const Rows& iTargets,
                                                   bool Object::*iIsEnd, Number Object::*iRank) const {
  Objects found;
  const Number from = _Numbers.Find(iFrom);
  if (from == ZorCellIndex::Absent) return found;
  ZorCellIndex reached;
  reached.Add(&At(from));
  std::vector<Number> open{from}, ends;
  while (!open.empty()) {
    const Number here = open.back();
    open.pop_back();
    for (const Number item : iItems[here])
      for (const Number target : iTargets[item]) {
        if (!reached.Add(&At(target))) continue;
        open.push_back(target);
        if (At(target).*iIsEnd) ends.push_back(target);
      }
  }
  if (At(from).HasChanged && At(from).*iIsEnd) ends.push_back(from);
  std::ranges::sort(ends, {}, [&](Number end) { return At(end).*iRank; });
  for (const Number end : ends) found.Append(At(end).Geometry);
  return found;
}
ZorJournalIndex::Objects ZorJournalIndex::FindLasts(const ZorGeometry* iFrom) const {
  return FindEnds(iFrom, _Leaving, _Lasts, &Object::Stands, &Object::RankAsLast);
}
ZorJournalIndex::Objects ZorJournalIndex::FindFirsts(const ZorGeometry* iFrom) const {
  return FindEnds(iFrom, _Arriving, _Firsts, &Object::WasThere, &Object::RankAsFirst);
}

// Every object that stands keeps the items that lead to it, told from the oldest objects instead of the ones between.
class ZorJournalIndex::Packer {
 public:
  explicit Packer(const ZorJournalIndex& iIndex)
      : _Index(iIndex), _Steps(iIndex._Objects.size()), _Visits(iIndex._Objects.size(), -1), _IsTold(iIndex._Objects.size()) {
    FindSteps();
    FindSurvivors();
  }

  std::vector<ZorQelJournalItem*> Run() {
    for (Number item = 0; item < static_cast<Number>(_Index._Items.size()); item++) {
      PackChange(item);
      PackDeletion(item);
    }
    return std::move(_Packed);
  }

 private:
  using Type = ZorQelJournal::Type;
  // What an object comes from, and how: the type of all items on the way as one, and the info nearest to the object.
  struct Origin {
    Number Object = -1;
    Type Kind = ZorQelJournal::None;
    ZorQelJournalInfo* Info = nullptr;
    bool IsLike(const Origin& iOther) const { return Kind == iOther.Kind && Info == iOther.Info; }
  };

  static Type Compose(Type iOlder, Type iNewer) {
    if (iOlder == ZorQelJournal::None || iOlder == iNewer) return iNewer;
    if (iNewer == ZorQelJournal::None) return iOlder;
    const auto isOneOf = [&](Type type) { return iOlder == type || iNewer == type; };
    if (isOneOf(ZorQelJournal::Creation)) return ZorQelJournal::Creation;
    if (isOneOf(ZorQelJournal::Copy) || isOneOf(ZorQelJournal::CopyModified)) return ZorQelJournal::CopyModified;
    return isOneOf(ZorQelJournal::Merge) ? ZorQelJournal::Merge : ZorQelJournal::Modification;
  }
  // `iNewer` starts where `iOlder` ends.
  static Origin Join(const Origin& iOlder, const Origin& iNewer) {
    return {iOlder.Object, Compose(iOlder.Kind, iNewer.Kind), iNewer.Info ? iNewer.Info : iOlder.Info};
  }
  Origin Through(Number iItem, Number iFirst) const {
    const ZorQelJournalItem& item = *_Index._Items[static_cast<std::size_t>(iItem)];
    return {iFirst, item.GetType(), item.GetAssociatedInfo()};
  }

  // An object with a single predecessor is passed over. Long chains are walked once: each walk shortens them for the next one.
  void FindSteps() {
    for (Number object = 0; object < static_cast<Number>(_Steps.size()); object++) {
      if (_Index.At(object).WasThere || _Index._Arriving[object].size() != 1) continue;
      const Number item = _Index._Arriving[object][0];
      if (_Index._Firsts[item].size() == 1) _Steps[static_cast<std::size_t>(object)] = Through(item, _Index._Firsts[item][0]);
    }
  }
  Origin PassOver(const Origin& iFrom) {
    std::vector<Number> path;
    Number end = iFrom.Object;
    while (_Steps[static_cast<std::size_t>(end)].Object >= 0 && path.size() < _Steps.size()) {
      path.push_back(end);
      end = _Steps[static_cast<std::size_t>(end)].Object;
    }
    if (path.empty()) return iFrom;
    Origin step = _Steps[static_cast<std::size_t>(path.back())];
    for (std::size_t i = path.size() - 1; i-- > 0;) {
      Origin& own = _Steps[static_cast<std::size_t>(path[i])];
      step = own = Join(step, own);
    }
    return Join(step, iFrom);
  }

  // Depth first, so that origins keep their order; each once for one visit.
  void CollectOrigins(const Origin& iFrom, Number iVisit, std::vector<Origin>& ioOrigins) {
    std::vector<Origin> open{iFrom};
    while (!open.empty()) {
      const Origin here = PassOver(open.back());
      open.pop_back();
      if (std::exchange(_Visits[static_cast<std::size_t>(here.Object)], iVisit) == iVisit) continue;
      // An old object that was changed in place may have taken others in.
      if (_Index.At(here.Object).WasThere) ioOrigins.push_back(here);
      const std::size_t before = open.size();
      for (const Number item : _Index._Arriving[here.Object]) {
        if (_Index._Firsts[item].empty()) _FromNothing = Join(Through(item, -1), here);
        for (const Number first : _Index._Firsts[item])
          if (first != here.Object) open.push_back(Join(Through(item, first), here));
      }
      std::reverse(open.begin() + static_cast<std::ptrdiff_t>(before), open.end());
    }
  }
  std::vector<Origin> FindOrigins(Number iItem, Number iExcept = -1) {
    std::vector<Origin> origins;
    _Visit++;
    _FromNothing = Through(iItem, -1);
    for (const Number first : _Index._Firsts[iItem])
      if (first != iExcept) CollectOrigins(Through(iItem, first), _Visit, origins);
    return origins;
  }

  void PackChange(Number iItem) {
    const auto firsts = _Index._Firsts[iItem];
    std::vector<Number> plain, own;  // own: made on the way and changed in place here, which other items tell already
    for (const Number last : _Index._Lasts[iItem]) {
      if (!_Index.At(last).Stands) continue;
      const bool isOwn =
          !_Index.At(last).WasThere && _Index.At(last).HasChanged && std::ranges::find(firsts, last) != firsts.end();
      (isOwn ? own : plain).push_back(last);
    }
    if (!plain.empty()) Write(iItem, FindOrigins(iItem), plain);
    for (const Number last : own)
      if (const std::vector<Origin> origins = FindOrigins(iItem, last); !origins.empty()) Write(iItem, origins, {last});
  }
  // One item for each way in which the lasts came about.
  void Write(Number iItem, std::vector<Origin> iOrigins, const std::vector<Number>& iLasts) {
    if (iOrigins.empty()) Append(_FromNothing.Kind, _FromNothing.Info, {}, iLasts);
    // An old object that changed in place has to stand on both sides.
    if (std::ranges::any_of(iLasts, [&](Number last) { return _Index.At(last).WasThere; }))
      for (Origin& origin : iOrigins) origin = {origin.Object, Through(iItem, -1).Kind, Through(iItem, -1).Info};
    // One that changed in place and is still there says so each time: else these would seem to have taken its place. (No items
    // tell all when it was also merged into another one that changed in place: that one then seems new.)
    std::erase_if(iOrigins, [&](const Origin& origin) {
      const Object& object = _Index.At(origin.Object);
      if (!object.HasChanged || !object.Stands || std::ranges::find(iLasts, origin.Object) != iLasts.end()) return false;
      std::vector<Number> lasts{origin.Object};
      lasts.insert(lasts.end(), iLasts.begin(), iLasts.end());
      Append(origin.Kind, origin.Info, {origin.Object}, lasts);
      return true;
    });
    for (auto rest = iOrigins.begin(); rest != iOrigins.end();) {
      const Origin like = *rest;
      const auto end = std::stable_partition(rest, iOrigins.end(), [&](const Origin& origin) { return origin.IsLike(like); });
      std::vector<Number> firsts;
      for (; rest != end; ++rest) firsts.push_back(rest->Object);
      Append(like.Kind, like.Info, firsts, iLasts);
    }
  }

  // What stands, or was replaced by something that does.
  void FindSurvivors() {
    _Survives.resize(_Index._Objects.size());
    std::vector<Number> open;
    const auto mark = [&](Number object) {
      if (!std::exchange(_Survives[static_cast<std::size_t>(object)], char{1})) open.push_back(object);
    };
    for (Number object = 0; object < static_cast<Number>(_Survives.size()); object++)
      if (_Index.At(object).Stands) mark(object);
    while (!open.empty()) {
      const Number here = open.back();
      open.pop_back();
      for (const Number item : _Index._Arriving[here])
        for (const Number first : _Index._Firsts[item])
          if (!_Index.Spares(item, first)) mark(first);
    }
  }
  // Old objects of which nothing is left. What came and went leaves no trace.
  void PackDeletion(Number iItem) {
    const auto isGone = [&](Number object) { return !_Survives[static_cast<std::size_t>(object)]; };
    if (_Index._Items[static_cast<std::size_t>(iItem)]->GetType() == ZorQelJournal::Creation) return;
    if (std::ranges::none_of(_Index._Firsts[iItem], isGone)) return;
    // The last item of a chain tells of it, where no object is left to go on from.
    if (std::ranges::any_of(_Index._Lasts[iItem], [&](Number last) { return !_Index._Leaving[last].empty(); })) return;
    std::vector<Number> gone;
    for (const Origin& origin : FindOrigins(iItem))
      if (isGone(origin.Object) && !std::exchange(_IsTold[static_cast<std::size_t>(origin.Object)], char{1}))
        gone.push_back(origin.Object);
    if (!gone.empty()) Append(ZorQelJournal::Deletion, Through(iItem, -1).Info, gone, {});
  }

  void Append(Type iType, ZorQelJournalInfo* iInfo, const std::vector<Number>& iFirsts, const std::vector<Number>& iLasts) {
    const auto toList = [&](const std::vector<Number>& numbers) {
      Objects list;
      for (const Number number : numbers) list.Append(_Index.At(number).Geometry);
      return list;
    };
    _Packed.push_back(new ZorQelJournalItem(iType, toList(iFirsts), toList(iLasts), iInfo));
  }

  const ZorJournalIndex& _Index;
  std::vector<Origin> _Steps;  // of objects with a single predecessor
  std::vector<Number> _Visits;
  Number _Visit = 0;
  Origin _FromNothing;  // how the object of the last visit came about, when it comes from no other
  std::vector<char> _Survives, _IsTold;
  std::vector<ZorQelJournalItem*> _Packed;
};

std::vector<ZorQelJournalItem*> ZorJournalIndex::Pack() const { return Packer(*this).Run(); }
