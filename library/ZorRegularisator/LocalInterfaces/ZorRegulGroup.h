#pragma once

#include <optional>

#include "ZorRegulDeform.h"

// Puts one new face, which takes the offset, in the place of a group of faces that hang together.
class ZorRegulGroup {
 public:
  // Free edges that take the offset can be held; a part of a face always holds them.
  ZorRegulGroup(const ZorRegulContext& iContext, ZorBody* iBody, const ZorRegulProblems& iProblems, bool iHoldsFreeEdges);
  // Once. The step's body is missing unless it is done.
  ZorRegulStep Run();

  // Known after the run.
  double GetMaxOffset() const { return _MaxOffset; }  // that the old faces take; infinite when nothing is known
  const ZorRegulBorder& GetBorder() const { return *_Border; }
  bool HoldsFreeEdges() const;

 private:
  ZorRegulStatus FindFace();
  bool IsEndless(const ZorBody& iResult) const;
  bool LimitsDeviation() const;
  bool StaysNear(const ZorRegulFill& iFill) const;
  std::vector<ZorTemporary<ZorBody>> ProjectFreeBorders() const;
  ZorTemporary<ZorBody> TrimByFreeBorder();
  ZorTemporary<ZorBody> SewIntoShell(ZorQelJournalList* ioJournal);
  ZorHandle<ZorQelJournalList> Report(const ZorQelJournalList& iMade, const ZorBody* iResult) const;
  ZorShell* GetNewShell() const;
  int GetNewSign() const;  // of the new shell's normals against the old ones

  const ZorRegulContext& _Context;
  ZorHandle<ZorBody> _Body;
  ZorListPtrZorFace _Faces;
  bool _HoldsFreeEdges;
  ZorShell* _Shell = nullptr;  // that holds the faces
  std::optional<ZorRegulBorder> _Border;
  ZorRegulFill _Fill;
  double _MaxOffset;
};
