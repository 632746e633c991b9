/*
 * Drafts a solid for a mould, and checks whether one body is such a draft of another. The engine
 * works on the solid that ElementaryFaces provides, and BringBack converts the outcome before it
 * is imported with its history.
 */
#include "fillet/ZorMouldDraft.h"

#include <TopExp.hxx>
#include <TopoDS.hxx>

#include "engine/ZorEngineAccess.h"
#include "fillet/ElementaryFaces.h"
#include "fillet/FilletRibbons.h"
#include "fillet/MouldDraft.h"
#include "system/ZorNamedErrors.h"

// Degrees become radians here: 3 degrees give about 0.052. Without a parting body the request's
// own stays null.
static MouldDraftRequest ToEngine(const ZorMouldDraft& iDraft) {
  MouldDraftRequest request{ToEngine(iDraft.PullingDirection), iDraft.Angle * ZorPI / 180, iDraft.IsAdding};
  if (iDraft.Parting) request.Parting = ShapeOf(iDraft.Parting);
  for (const ZorFace* const face : iDraft.KeptFaces) request.Kept.push_back(TopoDS::Face(ShapeOf(face)));
  return request;
}

ZorBody* ZorDraftForMould(ZorTopData* iTopData, ZorBody* iSolid, const ZorMouldDraft& iDraft) {
  if (!iTopData || !iSolid) ZorRaise(ZorErrors::TopOpInNull);
  ZorBody* result = nullptr;
  CallEngine("draft", [&] {
    ElementaryFaces elementary(ShapeOf(iSolid));
    MouldDraftRequest request = ToEngine(iDraft);
    // The kept faces belong to the solid passed in and must be exchanged for their counterparts in
    // the one that is drafted.
    for (TopoDS_Face& face : request.Kept) face = elementary.InPlaceOf(face);
    MouldDraft drafted = DraftForMould(elementary.GetSolid(), request);
    elementary.BringBack(drafted);
    // No shape means no draft: the caller gets null and no error is raised here.
    if (drafted.Shape.IsNull()) return;
    ResultExpectation expectation;
    expectation.Dimension = 3;
    expectation.ClosedShells = true;
    result = ImportResult(iSolid->GetFactory(), drafted.Shape, {iSolid},
                          {AnswerFrom(drafted.Images), AnswerFrom(drafted.Leaning)}, expectation, iTopData->GetJournal());
  });
  return result;
}

bool ZorIsMouldDraft(const ZorBody* iDrafted, const ZorBody* iSolid, const ZorMouldDraft& iDraft) {
  bool is = false;
  CallEngine("draft", [&] { is = IsDraftOf(ShapeOf(iDrafted), ShapeOf(iSolid), ToEngine(iDraft)); });
  return is;
}
