/*
 * Gathers faces as the cells to extract, copies them into a draft, and reports in the journal
 * which cell each copy comes from. The constructors refuse input that is not a face, so the later
 * steps can cast cells to faces. A group of helpers works on an array with one entry for each loop
 * of a face: CloneAllPCurves fills it from the original face and copies the curves, then
 * UpDateLoops enters the copies. Both share the clone manager in _Copies, so the second has
 * nothing to do until the first has run.
 */
#include "ZorTopExtractFace.h"

#include <span>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorBasicTopErrors.h"
#include "ZorExtractLoader.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorCloneManager.h"

[[noreturn]] static void RefuseFaces(const char* iReason) {
  ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::InvalidArguments, {iReason});
}

ZorTopExtractFace::ZorTopExtractFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorCell* iFaces,
                                     ZorBodyFreezeMode iMode)
    : ZorTopExtractCells(iFactory, iTopData, iMode) {
  // A null list leaves the operator without cells, and null entries are skipped, whereas the
  // constructor for a single face raises an error on null.
  if (!iFaces) return;
  for (ZorCell* cell : *iFaces) {
    if (!cell) continue;
    // The list may hold cells of other dimensions. One of them raises an error, even when faces
    // before it have been added already.
    if (cell->GetDimension() != 2) RefuseFaces("One of the cell is not a face");
    AddCell(cell);
  }
}

ZorTopExtractFace::ZorTopExtractFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorFace* iFace, ZorBodyFreezeMode iMode)
    : ZorTopExtractCells(iFactory, iTopData, iMode) {
  if (!iFace) RefuseFaces("Face pointer is NULL");
  AddCell(iFace);
}

ZorTopExtractFace::~ZorTopExtractFace() = default;

void ZorTopExtractFace::InitCurrentLoop(FatLoop* ioLoops, int iLoop, int iEdges) {
  const auto count = static_cast<std::size_t>(iEdges);
  // Both the slots for originals and those for copies get their full size here, with null curves
  // and zero orientations, so that later steps can write by index.
  ioLoops[iLoop] = {iEdges,
                    std::vector<ZorCurve*>(count),
                    std::vector<ZorCurve*>(count),
                    std::vector<ZorCrvLimits>(count),
                    std::vector<ZorCrvLimits>(count),
                    std::vector<short>(count),
                    std::vector<short>(count)};
}
// The array must come from new[]. The vectors in each entry free themselves, which is why the
// count isn't needed.
void ZorTopExtractFace::CleanLoops(FatLoop* iLoops, int) { delete[] iLoops; }

void ZorTopExtractFace::GetPCurves(const ZorFace* iFace, int iLoop, FatLoop* ioLoops) {
  const ZorDomain* const loop = iFace->GetOwnDomains()[iLoop];
  // Loops and edges count from 1 in the topology, while the array and its vectors count from 0:
  // loop 1, edge 1 goes to ioLoops[0], position 0.
  InitCurrentLoop(ioLoops, iLoop - 1, loop->GetNumberOfCells());
  FatLoop& data = ioLoops[iLoop - 1];
  for (int i = 1; i <= data.Count; i++) {
    const auto at = static_cast<std::size_t>(i) - 1;
    ZorEdge* edge = nullptr;
    if (ZorTopBasicTools::GetCurveOfWireEdge(loop, i, iFace->GetSurface(), edge, data.PCurves[at], data.Limits[at],
                                             data.Orientations[at]) != 0)
      ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntBadTopology);
  }
}

// The array needs an entry for each own domain of the face. A new manager replaces the one of an
// earlier call, and with it the images that UpDateLoops could still have read.
void ZorTopExtractFace::CloneAllPCurves(const ZorFace* iFace, FatLoop* ioLoops) {
  _Copies = std::make_unique<ZorCloneManager>(GetFactory());
  for (int loop = 1; loop <= iFace->GetOwnDomains().Size(); loop++) {
    GetPCurves(iFace, loop, ioLoops);
    for (ZorCurve* curve : ioLoops[loop - 1].PCurves) _Copies->Add(curve);
  }
  // The surface joins the same run as its curves, so one manager knows the images of both.
  _Copies->Add(iFace->GetSurface());
  _Copies->Run();
}

void ZorTopExtractFace::UpDateLoops(FatLoop* ioLoops, int iCount) const {
  if (!_Copies) return;
  for (FatLoop& loop : std::span(ioLoops, static_cast<std::size_t>(iCount))) {
    loop.ClonedOrientations = loop.Orientations;
    for (std::size_t i = 0; i < loop.PCurves.size(); i++) {
      auto* const copy = static_cast<ZorCurve*>(_Copies->ReadImage(loop.PCurves[i]));
      loop.ClonedPCurves[i] = copy;
      // Limits are rebuilt from their plain numbers as parameters created by the copied curve,
      // instead of carrying over those of the original.
      loop.ClonedLimits[i] = ZorCrvLimits(copy->CreateParam(loop.Limits[i].GetLow().GetValue()),
                                          copy->CreateParam(loop.Limits[i].GetHigh().GetValue()));
    }
  }
}

ZorFace* ZorTopExtractFace::CloneFace(ZorFace* iFace) {
  if (!iFace) RefuseFaces("Face pointer is NULL");
  return static_cast<ZorFace*>(CloneIntoDraft(iFace));
}

void ZorTopExtractFace::CheckOrientation(ZorFace* ioCopy, const ZorFace* iOriginal) {
  short copied = 0, original = 0;
  // Keeps the surface of the copy but gives it the orientation it has in the original face. As
  // that turns the face over, all its loops are inverted with it; doing one without the other
  // would leave them at odds.
  ZorSurface* const surface = ioCopy->GetSurface(&copied);
  iOriginal->GetSurface(&original);
  if (copied == original) return;
  ioCopy->SetSurface(surface, original);
  for (ZorDomain* loop : ioCopy->GetOwnDomains()) loop->Invert();
}

void ZorTopExtractFace::WriteReportOnFace(ZorFace* iCopy, const ZorFace* iOriginal) {
  if (GetJournal()) Report(iOriginal, iCopy);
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
  // From this level on, vertices are reported too and the face comes from the original face. Older
  // levels report the face as created from the original edges, which is why reportAll returns the
  // copies' list and the edges are handled first.
  if (ZorTopCheckRibVersion(ZorQelVersionLevel_ExtractFace_JournalOnFace, GetTopData()->GetSoftwareConfiguration(),
                            "FaceJournal")) {
    reportAll(0);
    journal.ReportCreation(const_cast<ZorCell*>(iOriginal), iCopy);
  } else {
    journal.ReportCreation(edges, iCopy);
  }
}

ZorTopExtractFace* ZorLoadTopExtractFace(ZorQelStream& ioStream) {
  return ZorLoadExtraction<ZorTopExtractFace>(ioStream, &ZorTopExtractFace::DoFaceAssembly);
}
