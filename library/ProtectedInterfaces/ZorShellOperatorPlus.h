#pragma once

#include <memory>
#include <vector>

#include "ZorRobustOffsetOperator.h"

struct ZorOwnOffsets;
class ZorRegularisedBody;
class ZorShellOperator;
class ZorShellOperatorPlus;

extern "C" ZorBrindleAPI ZorShellOperatorPlus* ZorLoadZorShellOperatorPlus(ZorQelStream& ioStream, int = 0, short = 0);

// Hollows a solid, see ZorRobustOffsetOperator. What stays is the wall between two offsets of its faces, both counted outwards.
class ZorBrindleAPI ZorShellOperatorPlus : public ZorRobustOffsetOperator {
 public:
  ZorShellOperatorPlus(ZorBody* iSolid, ZorTopData* iTopData, double iFirst, double iSecond);
  ZorShellOperatorPlus(const ZorShellOperatorPlus&);  // only raises: a run can't be shared
  ~ZorShellOperatorPlus() override;

  void AppendOpening(const ZorListPtrZorFace& iFaces) { _Openings.Append(KeepAlive(iFaces)); }  // faces without a wall
  void AppendSpecialOffset(const ZorListPtrZorFace& iFaces, double iFirst, double iSecond);     // the last ones count
  // Faces that their neighbours close over: mode 0 in the first offset, else in the second.
  void SetMandatoryFacesToRemove(const ZorListPtrZorFace& iFaces, short iMode) {
    _RemovedFaces[iMode != 0].Append(KeepAlive(iFaces));
  }
  void SetOpeningFacesPropagation(unsigned char iMode) { _OpeningsSpread = iMode != 0; }
  void SetSimplificationLevel(short iLevel) { _SimplificationLevel = iLevel; }
  void SetOffsetMixte(unsigned char iMode) { _Regularisation.IsOn = iMode != 0; }
  // Off: the wall keeps its outside where only the other side needs smoother faces. Only for a side that doesn't move.
  void SetConstantThickness(unsigned char iMode);

  // Of the first try, also when the second one succeeds. Mode 0: the first offset.
  void GetTrickyFaces(ZorListPtrZorFace& oFaces, short iMode) const;
  void GetFacesToIgnore(ZorListPtrZorFace& oFaces, short iMode) const;

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

 private:
  struct Record;
  friend ZorShellOperatorPlus* ZorLoadZorShellOperatorPlus(ZorQelStream& ioStream, int, short);
  std::unique_ptr<ZorShellOperator> MakeShell(const ZorRegularisedBody& iBody);
  int RunOnSmootherFaces();
  int RunWithoutRoundings();
  void NameInputFaces(const ZorQelJournalList& iReplacements);

  double _Offsets[2];
  ZorListPtrZorFace _Openings, _RemovedFaces[2];
  std::vector<ZorOwnOffsets> _OwnOffsets;
  bool _OpeningsSpread = true, _IsThicknessConstant = true;
  short _SimplificationLevel = 0;
  std::unique_ptr<ZorShellOperator> _FirstTry;
};

ZorBrindleAPI ZorShellOperatorPlus* ZorCreateDynShellPlus(ZorTopData* iTopData, ZorBody* iSolid, double iFirst, double iSecond);
