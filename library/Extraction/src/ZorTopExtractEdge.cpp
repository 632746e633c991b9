#include "ZorTopExtractEdge.h"

#include "Registration/ZorOperatorIds.h"
#include "ZorBasicTopErrors.h"
#include "ZorExtractLoader.h"

[[noreturn]] static void Refuse(const char* iReason) {
  ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::InvalidArguments, {iReason});
}

ZorTopExtractEdge::ZorTopExtractEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorCell* iEdges,
                                     ZorBodyFreezeMode iMode)
    : ZorTopExtractCells(iFactory, iTopData, iMode) {
  if (!iEdges) Refuse("List of edge is NULL");
  for (ZorCell* cell : *iEdges) {
    if (!cell) Refuse("One of the Edge is NULL");
    if (cell->GetDimension() != 1) Refuse("One of the cell is not an Edge");
    AddCell(cell);
  }
}

ZorTopExtractEdge::ZorTopExtractEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorEdge* iEdge, ZorBodyFreezeMode iMode)
    : ZorTopExtractCells(iFactory, iTopData, iMode) {
  if (!iEdge) Refuse("Edge pointer is NULL");
  AddCell(iEdge);
}

const ZorString& ZorTopExtractEdge::GetDefaultOperatorId() { return ZorOperatorIds::TopExtractEdge; }

void ZorTopExtractEdge::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  ioOutput << "Operator that extract a list of edges from a body\n";
  DumpCells(ioOutput, "edge");
}

void ZorTopExtractEdge::Report(const ZorCell* iOriginal, ZorCell* iCopy) {
  const auto* const edge = static_cast<const ZorEdge*>(iOriginal);
  auto* const copy = static_cast<ZorEdge*>(iCopy);
  GetJournal()->ReportCreation(const_cast<ZorEdge*>(edge), copy);
  const bool isFromVertex = ZorTopCheckRibVersion(ZorQelVersionLevel_ExtractEdge_JournalExtremity,
                                                  GetTopData()->GetSoftwareConfiguration(), "VertexJournal");
  const auto report = [&](ZorVertex* vertex, ZorVertex* created) {
    GetJournal()->ReportCreation(isFromVertex ? static_cast<ZorGeometry*>(vertex) : copy, created);
  };
  report(edge->GetStartVertex(), copy->GetStartVertex());
  if (copy->GetEndVertex() != copy->GetStartVertex()) report(edge->GetEndVertex(), copy->GetEndVertex());
}

ZorTopExtractEdge* ZorLoadTopExtractEdge(ZorQelStream& ioStream) {
  return ZorLoadExtraction<ZorTopExtractEdge>(ioStream, "EdgeAssembly", &ZorTopExtractEdge::DoEdgeAssembly);
}
