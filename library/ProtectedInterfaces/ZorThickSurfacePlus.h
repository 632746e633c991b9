#pragma once

#include <memory>
#include <vector>

#include "ZorRobustOffsetOperator.h"

struct ZorOwnOffsets;
class ZorRegularisedBody;
class ZorThickSurface;
class ZorThickSurfacePlus;

extern "C" ZorBrindleAPI ZorThickSurfacePlus* ZorLoadZorThickSurfacePlus(ZorQelStream& ioStream, int = 0, short = 0);

using ZorDynBooleanType = int;  // 1 union, 2 intersection, 3 difference, else none

// The volume between two offsets of a skin, see ZorRobustOffsetOperator. It may be combined with another body at once.
class ZorBrindleAPI ZorThickSurfacePlus : public ZorRobustOffsetOperator {
 public:
  ZorThickSurfacePlus(ZorTopData* iTopData, ZorBody* iSkin, double iFirst, double iSecond);
  ~ZorThickSurfacePlus() override;

  void Append(ZorFace* iFace, double iFirst, double iSecond);
  void SetOffsetMixte(unsigned char iMode) { _Regularisation.IsOn = iMode != 0; }
  // Off: where smoother faces had to stand for those of the skin, a side that doesn't move gets these back.
  void SetConstantThickness(unsigned char iMode) { _IsThicknessConstant = iMode != 0; }
  void SetG1HealingMode(unsigned char iMode) { _HealingMode = iMode; }
  void SetG1HealingTolerance(double iTolerance) { _HealingTolerance = iTolerance; }

  // Each run then answers another combination of the operand with the volume, which is taken away in a difference.
  void SetBooleanOperation(ZorDynBooleanType iType, ZorBody* iOperand, ZorQelJournalList* iJournal);
  ZorBody* GetBooleanResult() const { return _BooleanResult; }  // the caller's

  // Of the first try, also when the second one succeeds.
  void GetTrickyFaces(ZorListPtrZorFace& oFaces) const;
  void GetAllTrickyFaces(ZorListPtrZorFace& oFaces, ZorRawCollint& oNumbers) const;

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

 private:
  struct Record;
  friend ZorThickSurfacePlus* ZorLoadZorThickSurfacePlus(ZorQelStream& ioStream, int, short);
  std::unique_ptr<ZorThickSurface> MakeThickSurface(const ZorRegularisedBody& iBody);
  int Thicken();
  int RunOnSmootherFaces();
  double GetOffsetToRegularise(short iSide);
  ZorBody* GiveFacesBack(ZorBody* iVolume, const ZorListPtrZorFace& iFaces);
  void Combine();

  double _Offsets[2];
  std::vector<ZorOwnOffsets> _OwnOffsets;
  bool _IsThicknessConstant = true;
  unsigned char _HealingMode = 1;
  double _HealingTolerance;
  ZorDynBooleanType _BooleanType = 0;
  ZorHandle<ZorBody> _BooleanOperand;
  ZorQelJournalList* _BooleanJournal = nullptr;
  ZorRemovable<ZorBody> _BooleanResult;
  std::unique_ptr<ZorThickSurface> _FirstTry;
};
