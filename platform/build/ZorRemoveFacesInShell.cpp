/*
 * Builds a body from those faces of another that are not on a list. The faces are reused with the
 * sense they had, and the domain routine groups them into shells anew. The operator wraps this,
 * puts an empty body in the place of null and reports the cells that are gone.
 */
#include "build/ZorRemoveFacesInShell.h"

#include "build/ZorTopDomains.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorQelJournal.h"

ZorBody* ZorCreateBodyWithoutFaces(const ZorBody* iBody, const ZorListPtr<ZorCell>& iFaces) {
  ZorCellIndex gone;
  for (const ZorCell* face : iFaces)
    if (face) gone.Add(face);
  ZorListPtr<ZorCell> rest;
  std::vector<short> senses;
  const ZorBodyTable& table = iBody->GetTable();
  for (int face = 0; face < std::ssize(table.Faces()); face++) {
    ZorFace* const cell = table.Faces()[static_cast<std::size_t>(face)];
    if (gone.Find(cell) != ZorCellIndex::Absent) continue;
    rest.Append(cell);
    // The first sense listed for a face decides, and a face without one gets 1. Entries must keep
    // step with rest.
    senses.push_back(!table.SensesOf(face).empty() && table.SensesOf(face).front() == -1 ? short{-1} : short{1});
  }
  if (rest.Size() == 0) return nullptr;
  ZorBody* const body = iBody->GetFactory()->CreateBody();
  ZorCreateTopCreateDomains(body, rest, senses.data(), nullptr, nullptr);
  return body;
}

int ZorRemoveFacesInShell::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 2, 3, 0);
  ZorBody* const rest = ZorCreateBodyWithoutFaces(_Body, _Faces);
  SetResult(rest ? rest : GetFactory()->CreateBody());
  // An edge between a removed face and a kept one is still in the new body, so it is not reported.
  if (GetJournal())
    for (const int dimension : {2, 1, 0})
      for (ZorCell* cell : _Body->GetCells(dimension))
        if (!rest || !rest->Contains(cell)) GetJournal()->ReportDeletion(ZorListPtr<ZorGeometry>(cell));
  return 0;
}

ZorRemoveFacesInShell* ZorCreateRemoveFacesInShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                   const ZorListPtr<ZorCell>& iFaces) {
  return iFactory && iBody ? new ZorRemoveFacesInShell(iFactory, iTopData, iBody, iFaces) : nullptr;
}
