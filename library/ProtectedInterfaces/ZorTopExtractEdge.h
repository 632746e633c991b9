#pragma once

#include "ZorTopExtractCells.h"

// Copies edges of any bodies into a wire body.
class ZorBrindleAPI ZorTopExtractEdge : public ZorTopExtractCells {
 public:
  // Raise a ZorBasicTopInputError for anything that is no edge.
  ZorTopExtractEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorCell* iEdges, ZorBodyFreezeMode iMode);
  ZorTopExtractEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorEdge* iEdge, ZorBodyFreezeMode iMode);
  void DoEdgeAssembly() { AssembleResult(); }  // edges that touch make one wire

  // The steps of a run, for callers that take them one by one. Copies go into the draft.
  void CloneEdgeCurve(ZorEdgeCurve* iCurve, ZorEdgeCurve*& oClone);
  ZorEdge* CloneEdge(ZorEdge* iEdge);
  static void CheckOrientation(const ZorEdge* iCopy, const ZorEdge* iOriginal);  // raises when they don't run the same way
  void WriteReportOnEdge(ZorEdge* iCopy, const ZorEdge* iOriginal);
  void AssembleEdges() { AssembleDraft(); }

  static const ZorString& GetDefaultOperatorId();
  const ZorString& GetOperatorId() const override { return GetDefaultOperatorId(); }
  void Dump(ZorQelOutput& ioOutput) override;

 private:
  void Report(const ZorCell* iOriginal, ZorCell* iCopy) override;
};

extern "C" ZorBrindleAPI ZorTopExtractEdge* ZorLoadTopExtractEdge(ZorQelStream& ioStream);
