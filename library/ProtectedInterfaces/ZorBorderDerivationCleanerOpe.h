#pragma once

#include <memory>

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

class ZorBorderDerivationCleanerImp;
class ZorBorderDerivationCleanerOpe;

extern "C" ZorBrindleAPI ZorBorderDerivationCleanerOpe* ZorLoadZorBorderDerivationCleaner(ZorQelStream& ioStream, int = 0,
                                                                                          short = 0);

// Mends the border of an offset skin where a corner of the skin that it comes from has torn into two: there a hooking edge joins
// the borders of the two faces. One of them grows until its border runs on to the far end of that edge, with the shape that it
// had before the offset. The journal must tell of the offset.
class ZorBrindleAPI ZorBorderDerivationCleanerOpe : public ZorTopOperator {
 public:
  // Hooking edges that come from two edges are mended when they are listed; those that come from two faces always.
  ZorBorderDerivationCleanerOpe(ZorTopData* iTopData, ZorBody* iBaseSkin, ZorBody* iOffsetSkin,
                                const ZorListPtrZorEdge& iHookingEdges);
  ~ZorBorderDerivationCleanerOpe() override;

  ZorBody* GetCleanedBody() const;

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;  // 1. In warning mode 701 warnings name the corners that stay as they are.
  void RequireDefinitionOfInputAndOutputObjects() override;

 private:
  std::unique_ptr<ZorBorderDerivationCleanerImp> _Implementation;
};

ZorBrindleAPI ZorBorderDerivationCleanerOpe* ZorCreateTopBorderDerivationCleaner(ZorTopData* iTopData, ZorBody* iBaseSkin,
                                                                                 ZorBody* iOffsetSkin,
                                                                                 ZorListPtrZorEdge iHookingEdges);
// The caller's, to be deleted.
ZorBrindleAPI ZorBorderDerivationCleanerImp* CreateZorBorderDerivationCleanerImp(ZorTopOperator* iOperator, ZorBody* iBaseSkin,
                                                                                 ZorBody* iOffsetSkin,
                                                                                 ZorListPtrZorEdge iHookingEdges);
