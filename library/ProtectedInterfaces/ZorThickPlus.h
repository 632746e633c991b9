#pragma once

#include <memory>
#include <vector>

#include "ZorRobustOffsetOperator.h"
#include "topology/ZorQelJournal.h"

class ZorRegularisedBody;
class ZorThick;
class ZorThickPlus;

extern "C" ZorBrindleAPI ZorThickPlus* ZorLoadZorThickPlus(ZorQelStream& ioStream, int = 0, short = 0);

// Moves the faces of a solid outwards, or those of a skin along its normals, see ZorRobustOffsetOperator.
class ZorBrindleAPI ZorThickPlus : public ZorRobustOffsetOperator {
 public:
  ZorThickPlus(ZorTopData* iTopData, ZorBody* iBody);
  ~ZorThickPlus() override;

  void SetDefaultOffsetValue(double iOffset) { _DefaultOffset = iOffset; }
  void Append(ZorFace* iFace, double iOffset) { _OwnOffsets.push_back({KeepAlive(iFace), iOffset}); }
  void Append(const ZorListPtrZorFace& iFaces, double iOffset) {
    for (ZorFace* face : iFaces) Append(face, iOffset);
  }
  // Whether a face's own offset holds for those that continue it smoothly: yes by default.
  void SetPropagationOn() { _Propagates = true; }
  void SetPropagationOff() { _Propagates = false; }
  void SetMandatoryFacesToRemove(const ZorListPtrZorFace& iFaces, short iMode);  // their neighbours close over them
  void SetJournalTypeForFaceOffset(ZorQelJournal::Type iType, ZorQelJournalInfo* iInfo);
  void SetThickBoundaryMappingRequired(short iIsRequired) { _MapsBoundary = iIsRequired; }
  void SetSharpBorderMode(short iMode) { _SharpBorderMode = iMode; }
  void SetG0DerivationBehaviourOnBoundary(int iIsActive, int iMode);  // modes -1, 0, 1: least to largest distortion
  // With the second one on, a failure blames only what can't be regularised either.
  void SetOffsetMixte(unsigned char iMode, unsigned char iBlamesTrickyFacesOnly);

  // After a failure.
  void GetTrickyFaces(ZorListPtrZorFace& oFaces) const;
  void GetFacesToRegularise(ZorListPtrZorFace& oFaces, ZorRawCollint& oNumbers) const;
  void GetFacesToIgnore(ZorListPtrZorFace& oFaces) const;

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  using ZorTopOperator::DumpOutput;
  void DumpOutput(ZorQelOutput& ioOutput) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

 private:
  struct Record;
  friend ZorThickPlus* ZorLoadZorThickPlus(ZorQelStream& ioStream, int, short);
  std::unique_ptr<ZorThick> MakeThick(const ZorRegularisedBody& iBody);
  int RunOnSmootherFaces(ZorTopOpInError& ioRefusal);
  int RunWithoutRoundings();
  double GetOffsetToRegularise();
  ZorBody* CleanBorders(ZorThick& iThick, ZorBody* iMoved);
  void WarnOfReplacedFaces(ZorTopOpInError& ioRefusal);
  bool IsSolid() const;
  void DumpOptions(ZorQelOutput& ioOutput) const;

  struct OwnOffset {
    ZorFace* Face;
    double Value;
  };
  struct RemovedFace {
    ZorFace* Face;
    short Mode;
  };
  std::optional<double> _DefaultOffset;
  std::vector<OwnOffset> _OwnOffsets;
  std::vector<RemovedFace> _RemovedFaces;
  bool _Propagates = true, _BlamesTrickyFacesOnly = false;
  std::optional<ZorQelJournal::Type> _FaceType;
  ZorHandle<ZorQelJournalInfo> _FaceInfo;
  short _MapsBoundary = 0, _SharpBorderMode = 0;
  short _G0Derivation = 0;  // 0, or its mode + 2
  std::unique_ptr<ZorThick> _FirstTry;
  ZorListPtrZorFace _TrickyFaces;  // that couldn't be regularised
  ZorHandle<ZorError> _RegularisationError;
};
