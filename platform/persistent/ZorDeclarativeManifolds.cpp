/*
 * Collects groups of faces from a list of agents, where the fillet agent has a follower compare
 * the result body with the former bodies through the journal.
 */
#include "persistent/ZorDeclarativeManifolds.h"

void ZorManifoldsManager::AddAgent(std::unique_ptr<ZorManifoldAgent> iAgent) {
  if (iAgent) _Agents.push_back(std::move(iAgent));
}
// Agents whose manifold has no faces are left out, so an index into the result is not an index
// into _Agents.
std::vector<ZorManifold> ZorManifoldsManager::CreateManifolds() const {
  std::vector<ZorManifold> manifolds;
  for (const auto& agent : _Agents)
    if (ZorManifold manifold = agent->CreateManifold(); manifold.Faces.Size() > 0) manifolds.push_back(std::move(manifold));
  return manifolds;
}

ZorQelJournalCellFollower::ZorQelJournalCellFollower(const ZorListPtr<ZorBody>& iBodies, ZorBody* iBody,
                                                     ZorQelJournalList* iJournal, const ZorTopJournalSpy& iSpy)
    : _Bodies(iBodies.begin(), iBodies.end()), _Body(iBody), _Journal(iJournal), _Spy(iSpy) {}

// A face of the result is new when the spy names it as an image of no former face. Without a
// result body the list is empty.
ZorListPtrZorFace ZorQelJournalCellFollower::GetNewFaces() const {
  ZorCellIndex known;
  for (const ZorHandle<ZorBody>& body : _Bodies)
    for (const ZorFace* const face : body->GetCells<ZorFace>()) {
      ZorListPtrZorCell images;
      _Spy.SpyCell(_Journal, face, images);
      for (const ZorCell* const image : images) known.Add(image);
    }
  ZorListPtrZorFace faces;
  for (ZorFace* const face : _Body ? _Body->GetCells<ZorFace>() : ZorListPtrZorFace())
    if (known.Find(face) == ZorCellIndex::Absent) faces.Append(face);
  return faces;
}

ZorManifold ZorFilletManifoldCreator::CreateManifold() const {
  return {_Radius, _Follower ? _Follower->GetNewFaces() : ZorListPtrZorFace()};
}
