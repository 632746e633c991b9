#include "ZorTopExtractFace.h"

#include "Registration/ZorOperatorIds.h"
#include "ZorBasicTopErrors.h"
#include "ZorExtractLoader.h"

[[noreturn]] static void Refuse(const char* iReason) {
  ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::InvalidArguments, {iReason});
}

ZorTopExtractFace::ZorTopExtractFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorCell* iFaces,
                                     ZorBodyFreezeMode iMode)
    : ZorTopExtractCells(iFactory, iTopData, iMode) {
  if (!iFaces) return;
  for (ZorCell* cell : *iFaces) {
    if (!cell) continue;
    if (cell->GetDimension() != 2) Refuse("One of the cell is not a face");
    AddCell(cell);
  }
}

ZorTopExtractFace::ZorTopExtractFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorFace* iFace, ZorBodyFreezeMode iMode)
    : ZorTopExtractCells(iFactory, iTopData, iMode) {
  if (!iFace) Refuse("Face pointer is NULL");
  AddCell(iFace);
}

const ZorString& ZorTopExtractFace::GetDefaultOperatorId() { return ZorOperatorIds::TopExtractFace; }

void ZorTopExtractFace::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  DumpCells(ioOutput, "face");
}

void ZorTopExtractFace::Report(const ZorCell* iOriginal, ZorCell* iCopy) {
  ZorQelJournalList& journal = *GetJournal();
  // Copies come in the order of their originals.
  const auto reportAll = [&](int dimension) {
    const ZorListPtrZorCell originals = iOriginal->GetBoundary(dimension), copies = iCopy->GetBoundary(dimension);
    for (int i = 1; i <= copies.Size(); i++) journal.ReportCreation(originals[i], copies[i]);
    return copies;
  };
  const ZorListPtrZorCell edges = reportAll(1);
  if (ZorTopCheckRibVersion(ZorQelVersionLevel_ExtractFace_JournalOnFace, GetTopData()->GetSoftwareConfiguration(),
                            "FaceJournal")) {
    reportAll(0);
    journal.ReportCreation(const_cast<ZorCell*>(iOriginal), iCopy);
  } else {
    journal.ReportCreation(edges, iCopy);
  }
}

ZorTopExtractFace* ZorLoadTopExtractFace(ZorQelStream& ioStream) {
  return ZorLoadExtraction<ZorTopExtractFace>(ioStream, "FaceAssembly", &ZorTopExtractFace::DoFaceAssembly);
}
