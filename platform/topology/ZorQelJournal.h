#pragma once

#include <span>
#include <vector>

#include "geometry/ZorIQelObject.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorOnDemand.h"
#include "topology/ZorBackLinks.h"

class ZorBody;
class ZorCellIndex;
class ZorJournalIndex;
class ZorQelJournalItem;
class ZorQelJournalList;
class ZorQelOutput;
class ZorQelStream;

// A number that tells items apart: 1 and 2 mark the start and end vertex of a wire.
class ZorPlatformAPI ZorQelJournalInfo : public ZorBaseUnknown {
  ZorDeclareClass;
  explicit ZorQelJournalInfo(int iNumber) : _Number(iNumber) {}
  int GetNumber() const { return _Number; }
  void Stream(ZorQelStream& ioStream) const;
  void UnStream(ZorQelStream& ioStream);

 private:
  int _Number;
};

// An entry of a journal: an item or a nested list.
class ZorPlatformAPI ZorQelJournal : public ZorBaseUnknown {
  ZorDeclareClass;
  enum Type { None = 0, Creation = 21, Modification = 23, Merge = 25, Deletion = 26, Alone = 27, CopyModified = 40, Copy = 41 };
  using Objects = ZorListPtr<ZorGeometry>;
  virtual ZorQelJournalItem* CastToReportItem() { return nullptr; }
  virtual ZorQelJournalList* CastToJournalList() { return nullptr; }
  void SetActiveMode(int iMode);  // 0 = ignored from now on
  int IsActive() const { return _IsActive; }

 protected:
  virtual void NoteChange() = 0;  // to the lists that hold it

 private:
  bool _IsActive = true;
};

// "Those first objects became these last ones". The objects live at least as long as the item.
class ZorPlatformAPI ZorQelJournalItem : public ZorQelJournal {
  ZorDeclareClass;
  ZorQelJournalItem(Type iType, const Objects& iFirsts, const Objects& iLasts, ZorQelJournalInfo* iInfo);
  ~ZorQelJournalItem() override;
  ZorQelJournalItem* CastToReportItem() override { return this; }
  Type GetType() const { return _Type; }
  void ChangeType(Type iType);
  Objects GetFirstObjs() const;
  Objects GetLastObjs() const;
  Objects GetOldObjects() const;              // the first ones of a change or deletion
  Objects GetDeletedObjects() const;          // those of a deletion or merge that are gone
  ZorGeometry* GetConstructedObject() const;  // the only last object, or null
  ZorQelJournalInfo* GetAssociatedInfo() const { return _Info; }
  void SetAssociatedInfo(ZorQelJournalInfo* iInfo) { _Info = iInfo; }
  void ForgetObjects(const Objects& iObjects);
  // The same without copies, for inner code.
  std::span<const ZorHandle<ZorGeometry>> Firsts() const { return _Firsts; }
  std::span<const ZorHandle<ZorGeometry>> Lasts() const { return _Lasts; }

 private:
  friend class ZorQelJournalList;
  friend class ZorTopJournalTools;
  void NoteChange() override;
  void Forget(const ZorCellIndex& iObjects);
  ZorQelJournalList* _List = nullptr;  // that holds it
  Type _Type;
  std::vector<ZorHandle<ZorGeometry>> _Firsts, _Lasts;  // null entries are legal
  ZorHandle<ZorQelJournalInfo> _Info;
};

// An editable document that tells which cells came from which: ordered items over cells, bodies and geometry, and nested lists.
class ZorPlatformAPI ZorQelJournalList : public ZorQelJournal {
  ZorDeclareClass;
  explicit ZorQelJournalList(ZorSoftwareConfiguration* iConfiguration, ZorQelJournalList* iParent = nullptr);
  ~ZorQelJournalList() override;
  ZorQelJournalList* CastToJournalList() override { return this; }

  void Report(Type iType, const Objects& iFirsts, const Objects& iLasts,
              ZorQelJournalInfo* iInfo = nullptr);  // adds its own reference to the info
  void ReportCreation(const Objects& iFirsts, ZorGeometry* iCreated, ZorQelJournalInfo* iInfo = nullptr);
  void ReportDeletion(const Objects& iDeleted, ZorQelJournalInfo* iInfo = nullptr);
  void ReportCopy(Type iType, ZorGeometry* iFrom, ZorGeometry* iTo);

  // Composes a -> b, b -> c into a -> c; drops inactive items and what came and went. Nested lists are flattened. Queries about
  // objects that were there before the journal began, or are there now, give the same answers as before.
  void Tass();
  ZorQelJournal* Next(const ZorQelJournal* iAfter) const;  // null starts, null ends; nested lists are one entry

  // Through whole chains and nested lists, whatever the order of insertion. Empty when the journal is silent about the object or
  // the chain ends in a deletion. Each object once, in journal order. The request is not used.
  //
  // A cell that others were created from is still there: a face stays an end of its chain when an edge is cut out of it. Only a
  // creation that makes one cell from one of the same dimension counts as a copy that takes its place.
  void FindLasts(ZorGeometry* iFrom, Objects& oLasts, int iRequest = 0) const;
  void FindFirsts(ZorGeometry* iFrom, Objects& oFirsts, int iRequest = 0) const;

  // Takes the caller's reference over; not of a list that holds it. One that it has already isn't there twice.
  void InsertJournal(ZorQelJournalList* iList);
  void Duplicate(ZorQelJournalList* ioTarget, int iMode) const;  // copies the items
  void RemoveReport(ZorQelJournalItem* iItem, int iMode);        // the caller then releases the item
  void ClearFrom(const ZorQelJournal* iFrom);                    // that entry and all after it
  void ForgetObjects(const Objects& iObjects);
  void Dump(ZorQelOutput& ioOutput, int iMode = 0) const;
  int GetNumberOfEntries() const { return static_cast<int>(_Entries.size()); }
  ZorSoftwareConfiguration* GetConfiguration() const { return _Configuration; }

 private:
  friend class ZorQelJournalItem;
  friend class ZorTopJournalTools;
  void NoteChange() override;
  const ZorJournalIndex& GetIndex() const;
  void CollectItems(std::vector<ZorQelJournalItem*>& ioItems) const;
  void Append(ZorHandle<ZorQelJournal> iEntry);
  void LetGo(ZorQelJournal* iEntry);
  void Forget(const ZorCellIndex& iObjects);
  bool Holds(const ZorQelJournalList* iList) const;  // at any depth

  std::vector<ZorHandle<ZorQelJournal>> _Entries;
  mutable std::atomic<std::size_t> _LastWalked{0};  // where the last Next was, since the following one asks from there
  ZorBackLinks<ZorQelJournalList> _Lists;           // that hold it
  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  ZorOnDemand<ZorJournalIndex> _Index;
};

// Turns the origins in a journal into cells of the declared inputs.
class ZorPlatformAPI ZorTopJournalTools {
 public:
  ZorTopJournalTools(ZorQelJournalList* iJournal, ZorBody* iResult) : _Journal(iJournal), _Result(iResult) {}
  void AddInputBody(ZorBody* iInput) { _Inputs.Append(iInput); }
  void ReplaceOperandes();

 private:
  ZorQelJournalList* _Journal;
  ZorBody* _Result;
  ZorListPtr<ZorBody> _Inputs;
};
