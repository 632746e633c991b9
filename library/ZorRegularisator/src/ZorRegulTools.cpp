/*
 * Helpers that follow faces through a journal, sort them into connected sets and cut them within
 * their body. Journal and body have to belong together: a face still in the body stands for
 * itself, and for others the journal's last faces are taken as they are. ZorRegulCutFaces lifts
 * the faces out as a skin, cuts that, and joins it to the rest again.
 */
#include "ZorRegulTools.h"

#include <algorithm>

#include "build/ZorTopDomains.h"
#include "cut/ZorCloseOperator.h"
#include "cut/ZorHybAssemble.h"
#include "cut/ZorHybDisconnect.h"
#include "persistent/ZorPersistentUtilities.h"
#include "topology/ZorTopTools.h"

ZorListPtrZorFace ZorRegulGetFaces(const ZorRegulProblems& iProblems) {
  ZorListPtrZorFace faces;
  for (const ZorRegulProblem& problem : iProblems) faces.Append(problem.Face);
  return faces;
}

ZorListPtrZorFace ZorRegulGetFaceImages(ZorFace* iFace, const ZorQelJournalList& iJournal, const ZorBody* iBody) {
  if (iBody && iBody->Contains(iFace)) return iFace;
  ZorQelJournal::Objects lasts;
  iJournal.FindLasts(iFace, lasts, 1);
  ZorListPtrZorFace images;
  for (ZorGeometry* last : lasts)
    if (auto* const face = dynamic_cast<ZorFace*>(last)) images.Append(face);
  return images;
}

ZorRegulProblems ZorRegulFollow(const ZorRegulProblems& iProblems, const ZorQelJournalList& iJournal, const ZorBody* iBody) {
  ZorRegulProblems images;
  // A face that was split hands its diagnosis to each piece, and one without image drops out, so
  // the list can grow, shrink or end up empty. Where two faces became one, the diagnosis of the
  // first counts.
  for (const ZorRegulProblem& problem : iProblems)
    for (ZorFace* image : ZorRegulGetFaceImages(problem.Face, iJournal, iBody))
      if (std::ranges::find(images, image, &ZorRegulProblem::Face) == images.end()) images.push_back({image, problem.Diagnosis});
  return images;
}

std::vector<ZorListPtrZorFace> ZorRegulFindConnectedSets(const ZorListPtrZorFace& iFaces) {
  std::vector<ZorListPtrZorFace> sets;
  // Has to come first, since the factory is taken from the first face.
  if (iFaces.Size() == 0) return sets;
  const ZorTemporary<ZorBody> body(iFaces[1]->GetFactory()->CreateBody());
  ZorCreateTopCreateDomains(body.get(), iFaces, nullptr, nullptr, nullptr);
  for (int i = 1; i <= body->GetNumberOfDomains(); i++) sets.push_back(body->GetDomain(i)->GetCells<ZorFace>());
  return sets;
}

ZorTemporary<ZorBody> ZorRegulMakeSkin(const ZorRegulContext& iContext, const ZorBody* iBody, const ZorListPtrZorFace& iFaces) {
  std::vector<short> orientations;
  for (const ZorFace* face : iFaces) {
    short orientation = 0;
    ZorTopTools::GetShell(iBody, face, &orientation);
    // Anything but -1 counts as 1, also the 0 that stands when no orientation was found.
    orientations.push_back(orientation == -1 ? -1 : 1);
  }
  ZorTemporary<ZorBody> skin(iContext.Factory->CreateBody());
  ZorCreateTopCreateDomains(skin.get(), iFaces, orientations.data(), nullptr, nullptr);
  return skin;
}

ZorTemporary<ZorBody> ZorRegulCutFaces(const ZorRegulContext& iContext, ZorBody* iBody, const ZorListPtrZorFace& iFaces,
                                       const std::vector<ZorTemporary<ZorBody>>& iWires, ZorQelJournalList* ioJournal) {
  const bool isSolid = iBody->GetDimension() == 3;
  // Turns down a solid whose faces don't all hang together, such as one with a hollow inside.
  if (isSolid && ZorRegulFindConnectedSets(iBody->GetCells<ZorFace>()).size() > 1) return nullptr;
  const ZorHandle<ZorQelJournalList> journal = iContext.MakeJournal();
  ZorTopData topData = iContext.MakeTopData(journal);
  ZorTemporary<ZorBody> cut = ZorRegulMakeSkin(iContext, iBody, iFaces);
  bool isCut = false;
  for (const ZorTemporary<ZorBody>& wire : iWires) {
    const std::unique_ptr<ZorHybDisconnect> cutting(
        ZorCreateTopDisconnectShell(iContext.Factory, &topData, cut.get(), wire.get()));
    try {
      cutting->Run();
    } catch (const ZorXHContext&) {
      // A wire that fails is left out and the others still cut; only when none has cut is the
      // answer null.
      continue;
    }
    ZorBody* const result = cutting->GetResult();
    if (!result || result == cut) continue;
    cut.reset(result);
    isCut = true;
  }
  if (!isCut) return nullptr;

  const ZorTemporary<ZorBody> rest(ZorPersistentUtilities::RemoveFaces(iBody, iFaces));
  if (rest) {
    ZorListPtrZorBody parts(rest.get());
    parts.Append(cut.get());
    const std::unique_ptr<ZorHybAssemble> joining(ZorCreateTopAssemble(iContext.Factory, &topData, parts));
    joining->Run();
    cut.reset(joining->GetResult());
  }
  // Taking the faces out opened the solid, so the joined skin is closed to a solid again.
  if (cut && isSolid) {
    const std::unique_ptr<ZorCloseOperator> closing(ZorCreateCloseOperator(iContext.Factory, &topData, cut.get()));
    closing->Run();
    cut.reset(closing->GetResult());
  }
  // The steps were kept in a journal of their own until here, so a cut that fails leaves nothing
  // of them in the caller's.
  if (cut) journal->Duplicate(ioJournal, 1);
  return cut;
}
