/*
 * Extracts edges as independent copies. The constructors let only proper edges into the list of
 * cells, and the base class copies them when the operator runs, calling Report for each copy if
 * there is a journal. CloneEdge takes the same copying path for a single edge at once, into the
 * shared draft, and checks the copy.
 */
#include "ZorTopExtractEdge.h"

#include "Registration/ZorOperatorIds.h"
#include "ZorBasicTopErrors.h"
#include "ZorExtractLoader.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorCloneManager.h"

[[noreturn]] static void RefuseEdges(const char* iReason) {
  ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::InvalidArguments, {iReason});
}

ZorTopExtractEdge::ZorTopExtractEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorCell* iEdges,
                                     ZorBodyFreezeMode iMode)
    : ZorTopExtractCells(iFactory, iTopData, iMode) {
  if (!iEdges) RefuseEdges("List of edge is NULL");
  // Each cell is tested before it is added, as the base class later casts cells of dimension 1 to
  // edges without asking. An empty list is accepted.
  for (ZorCell* cell : *iEdges) {
    if (!cell) RefuseEdges("One of the Edge is NULL");
    if (cell->GetDimension() != 1) RefuseEdges("One of the cell is not an Edge");
    AddCell(cell);
  }
}

ZorTopExtractEdge::ZorTopExtractEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorEdge* iEdge, ZorBodyFreezeMode iMode)
    : ZorTopExtractCells(iFactory, iTopData, iMode) {
  if (!iEdge) RefuseEdges("Edge pointer is NULL");
  AddCell(iEdge);
}

// Copies the curve outside the draft. Each call has its own clone manager, so two calls for one
// curve give two separate copies.
void ZorTopExtractEdge::CloneEdgeCurve(ZorEdgeCurve* iCurve, ZorEdgeCurve*& oClone) {
  ZorCloneManager copies(GetFactory());
  copies.Add(iCurve);
  copies.Run();
  oClone = static_cast<ZorEdgeCurve*>(copies.ReadImage(iCurve));
}

ZorEdge* ZorTopExtractEdge::CloneEdge(ZorEdge* iEdge) {
  if (!iEdge) RefuseEdges("Edge pointer is NULL");
  auto* const copy = static_cast<ZorEdge*>(CloneIntoDraft(iEdge));
  CheckOrientation(copy, iEdge);
  return copy;
}

// Both tests are needed. A reversed copy of an open edge starts at the other end, which the
// distance shows, but on a closed edge both ends coincide and only the orientation tells.
void ZorTopExtractEdge::CheckOrientation(const ZorEdge* iCopy, const ZorEdge* iOriginal) {
  short copied = 0, original = 0;
  iCopy->GetEdgeCurve(&copied);
  iOriginal->GetEdgeCurve(&original);
  const double gap = iCopy->GetStartVertex()->GetMathPoint().DistanceTo(iOriginal->GetStartVertex()->GetMathPoint());
  if (copied != original || gap > iOriginal->GetFactory()->GetResolution())
    ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntBadTopology);
}

void ZorTopExtractEdge::WriteReportOnEdge(ZorEdge* iCopy, const ZorEdge* iOriginal) {
  if (GetJournal()) Report(iOriginal, iCopy);
}

const ZorString& ZorTopExtractEdge::GetDefaultOperatorId() { return ZorOperatorIds::TopExtractEdge; }

void ZorTopExtractEdge::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  ioOutput << "Operator that extract a list of edges from a body\n";
  DumpCells(ioOutput, "edge");
}

// The copied edge is reported before its vertices, because below the level of JournalExtremity it
// is itself named as their origin. From that level on, each vertex comes from the matching vertex
// of the original edge.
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
  // A closed edge has one vertex at both ends, which must be reported only once.
  if (copy->GetEndVertex() != copy->GetStartVertex()) report(edge->GetEndVertex(), copy->GetEndVertex());
}

ZorTopExtractEdge* ZorLoadTopExtractEdge(ZorQelStream& ioStream) {
  return ZorLoadExtraction<ZorTopExtractEdge>(ioStream, &ZorTopExtractEdge::DoEdgeAssembly);
}
