#pragma once

#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

class JournalTrail;

// Follows cells through a journal, along whole chains. Answers are filled anew, in the order of the journal.
//
// Images of a cell are the cells at the ends of its chains: what it became, and what was made from it. The cell itself is among
// them when nothing takes its place. Its parents are the cells, older than the journal, from which it came.
class ZorPlatformAPI ZorTopJournalSpy : public ZorQelVirtual {
 public:
  explicit ZorTopJournalSpy(ZorSoftwareConfiguration* iConfiguration) : _Configuration(iConfiguration) {}

  void SpyCell(const ZorQelJournalList* iJournal, const ZorCell* iCell, ZorListPtr<ZorCell>& oImages) const;
  void SpyCellParents(const ZorQelJournalList* iJournal, const ZorCell* iCell, ZorListPtr<ZorCell>& oParents) const;

  // What counts as an answer.
  void SetLookedUpDimension(int iDimension) { _Dimension = iDimension; }  // -1 any, -2 that of the cell asked about
  // What counts as an image. None of these is set at first.
  void SetCellsToTakeIntoAccount(const ZorListPtr<ZorCell>& iCells);
  void SetInfoToKeep(const ZorRawCollint& iNumbers) { _Infos = iNumbers; }  // an item on the way has one of these infos
  void SetFollowOnlyUsingModifyOrders(bool iOnly) { _FollowsModifications = iOnly; }
  void SetIgnoreChildrenWithSeveralParents(bool iIgnores) { _IgnoresSeveralParents = iIgnores; }
  void SetParentFaceBoxShouldBeInsideChildFaceBox(bool iShould) { _ChecksBoxes = iShould; }  // in the parameters of the surface
  void SetChildEdgeShouldHaveAPLineOnParentFace(bool iShould) { _ChecksPLineOfChild = iShould; }
  void SetChildFaceShouldContainAPLineOfParentEdge(bool iShould) { _ChecksPLineOfParent = iShould; }
  // When persistent cells are moved on: also to cells that were made from several, such as a fillet from its supports.
  void SetCreationMode(bool iFollowsCreations) { _FollowsCreations = iFollowsCreations; }

 private:
  friend class ZorPersistentBody;
  // Of the same dimension: what the cell is now.
  std::vector<ZorCell*> FindSuccessors(const JournalTrail& iTrail, const ZorCell* iCell) const;
  std::vector<ZorCell*> FindImages(const JournalTrail& iTrail, const ZorCell* iCell, int iDimension, bool iWithCreations) const;
  bool Accepts(const JournalTrail& iTrail, const ZorCell* iParent, const ZorCell* iChild) const;

  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  int _Dimension = -1;
  ZorRawCollint _Infos;
  bool _HasCells = false;
  ZorCellIndex _Cells;
  bool _FollowsModifications = false;
  bool _FollowsCreations = false;
  bool _IgnoresSeveralParents = false;
  bool _ChecksBoxes = false;
  bool _ChecksPLineOfChild = false;
  bool _ChecksPLineOfParent = false;
};
