/*
 * Cuts the cells of the chosen persistent faces out of the body's current solid, then turns the
 * outcome into a new persistent body and carries its cells over through the journal of the
 * removal.
 */
#include "persistent/ZorAutoBaseRemoveFace.h"

#include "cut/ZorFaceRemover.h"

int ZorAutoBaseRemoveFace::Run() {
  _Result = nullptr;
  // Until a removal has succeeded all faces count as staying, so each early return leaves the full
  // list with a null result.
  _TrickyFaces = _Faces;
  ZorBody* const solid = _Body && _Context ? _Body->GetBody(_Context) : nullptr;
  if (!solid) {
    ZorQelnull();
    return 1;
  }
  // Faces that stand for a cell that has to stay, or that isn't there, stay.
  ZorListPtr<ZorFace> going;
  for (ZorPersistentFace* face : _Faces) {
    ZorListPtr<ZorFace> cells;
    if (face) face->GetFaceRepresentationInContainer(_Context, _Body, cells);
    if (_Allowed.Size() == 0 || _Allowed.Locate(face) > 0) going.Append(cells);
  }
  if (going.Size() == 0 || solid->GetDimension() != 3) return 1;
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_Configuration));
  ZorTopData data(_Configuration, journal);
  ZorFaceRemover removal(_Context->GetFactory(), &data, solid, going);
  removal.AllowPartialRemoval(_MayBePartial);
  removal.Run();
  if (!removal.GetResult()) return 1;

  // The list is filled anew, as the removal reports cells and callers ask for persistent faces.
  // One refused cell is enough to name its whole face.
  _TrickyFaces = {};
  for (ZorPersistentFace* face : _Faces) {
    ZorListPtr<ZorFace> cells;
    if (face) face->GetFaceRepresentationInContainer(_Context, _Body, cells);
    const bool mayGo = _Allowed.Size() == 0 || _Allowed.Locate(face) > 0;
    if (!mayGo || std::ranges::any_of(cells, [&](ZorFace* cell) { return removal.GetTrickyFaces().Locate(cell) > 0; }))
      _TrickyFaces.Append(face);
  }
  _Result = _Body->GetPersistentCellFactory()->CreatePersistentBody(_Context, removal.GetResult(), 1);
  const ZorTopJournalSpy spy(_Configuration);
  _Body->CreateCellsRepresentationFromJournal(_Context, _Result, journal, &spy, 0);
  return 0;
}
