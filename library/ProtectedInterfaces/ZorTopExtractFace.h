#pragma once

#include "ZorTopExtractCells.h"

// Copies faces of any bodies into a skin body. A copy has its original's loops and orientation.
class ZorBrindleAPI ZorTopExtractFace : public ZorTopExtractCells {
 public:
  // Raise a ZorBasicTopInputError for a cell that is no face. Null entries are passed over.
  ZorTopExtractFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorCell* iFaces, ZorBodyFreezeMode iMode);
  ZorTopExtractFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorFace* iFace, ZorBodyFreezeMode iMode);
  void DoFaceAssembly() { AssembleResult(); }  // faces that touch make one shell

  static const ZorString& GetDefaultOperatorId();
  const ZorString& GetOperatorId() const override { return GetDefaultOperatorId(); }
  void Dump(ZorQelOutput& ioOutput) override;

 private:
  const char* GetAssemblyLabel() const override { return "FaceAssembly"; }
  void Report(const ZorCell* iOriginal, ZorCell* iCopy) override;
};

extern "C" ZorBrindleAPI ZorTopExtractFace* ZorLoadTopExtractFace(ZorQelStream& ioStream);
