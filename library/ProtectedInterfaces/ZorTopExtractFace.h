#pragma once

#include "ZorTopExtractCells.h"

class ZorCloneManager;

// One loop of a face that is to be copied: for each edge its curve on the surface, and the copy of that.
struct FatLoop {
  int Count = 0;
  std::vector<ZorCurve*> PCurves, ClonedPCurves;
  std::vector<ZorCrvLimits> Limits, ClonedLimits;
  std::vector<short> Orientations, ClonedOrientations;
};

// Copies faces of any bodies into a skin body. A copy has its original's loops and orientation.
class ZorBrindleAPI ZorTopExtractFace : public ZorTopExtractCells {
 public:
  // Raise a ZorBasicTopInputError for a cell that is no face. Null entries are passed over.
  ZorTopExtractFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorCell* iFaces, ZorBodyFreezeMode iMode);
  ZorTopExtractFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorFace* iFace, ZorBodyFreezeMode iMode);
  void DoFaceAssembly() { AssembleResult(); }  // faces that touch make one shell
  ~ZorTopExtractFace() override;

  // The steps of a run, for callers that take them one by one. Copies of faces go into the draft.
  static void InitCurrentLoop(FatLoop* ioLoops, int iLoop, int iEdges);       // loops count from 0
  static void CleanLoops(FatLoop* iLoops, int iCount);                        // frees an array made by new[]
  static void GetPCurves(const ZorFace* iFace, int iLoop, FatLoop* ioLoops);  // loops count from 1
  void CloneAllPCurves(const ZorFace* iFace, FatLoop* ioLoops);               // of all loops, with the surface
  void UpDateLoops(FatLoop* ioLoops, int iCount) const;                       // puts the copies in
  ZorFace* CloneFace(ZorFace* iFace);
  static void CheckOrientation(ZorFace* ioCopy, const ZorFace* iOriginal);  // turns the copy when it has to
  void WriteReportOnFace(ZorFace* iCopy, const ZorFace* iOriginal);
  void AssembleFaces() { AssembleDraft(); }

  static const ZorString& GetDefaultOperatorId();
  const ZorString& GetOperatorId() const override { return GetDefaultOperatorId(); }
  void Dump(ZorQelOutput& ioOutput) override;

 private:
  void Report(const ZorCell* iOriginal, ZorCell* iCopy) override;
  std::unique_ptr<ZorCloneManager> _Copies;  // of the curves cloned last
};

extern "C" ZorBrindleAPI ZorTopExtractFace* ZorLoadTopExtractFace(ZorQelStream& ioStream);
