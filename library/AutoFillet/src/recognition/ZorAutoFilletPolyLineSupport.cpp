/*
 * Keeps the pairs of confrontable faces of a skin and answers quickly whether two faces confront
 * each other. SetFaces builds the pairs and an index from each face to the pairs it occurs in;
 * FindConfrontableFaces reads that index, so it depends on SetFaces having run.
 */
#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "stream/ZorQelVersionLevel.h"

using PolyLineSupport = ZorAutoFilletPolyLineSupport;

const char* PolyLineSupport::GetClassNameW() const { return "ZorAutoFilletPolyLineSupport"; }
ZorAutoFilletPolyLineSupport* PolyLineSupport::AsFilletSupport() { return this; }
// Each pair has two sides, numbered as FindConfrontableFaces does: with 4 pairs they run from 0 to
// 7.
int PolyLineSupport::GetNbConfrontationSides() { return 2 * static_cast<int>(_ConfrontableFaces.size()); }

bool PolyLineSupport::SetFaces(const ZorListPtrZorPersistentFace& iFaces, ZorAutoTool* iTool) {
  ZorAutoBasePolyLineSupport::SetFaces(iFaces, iTool);
  if (!ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle())) return false;
  // True means failure, here and in the value returned.
  const bool hasFailed = ZorAutoFilletConfrontableFaces::CreateForSupport(this, _ConfrontableFaces, iTool);
  _PlacesOfFaces = ZorCellIndex();
  _PairsAtFace.clear();
  for (std::size_t pair = 0; pair < _ConfrontableFaces.size(); pair++)
    for (const ZorFace* const face : _ConfrontableFaces[pair]->GetFaces()) {
      int& place = _PlacesOfFaces[face];
      // A face met for the first time gets the next free list; later pairs append to the same one.
      if (place == ZorCellIndex::Absent) {
        place = static_cast<int>(_PairsAtFace.size());
        _PairsAtFace.emplace_back();
      }
      _PairsAtFace[static_cast<std::size_t>(place)].push_back(static_cast<int>(pair));
    }
  return hasFailed;
}

// Balls ask this of every triangle near them.
bool PolyLineSupport::FindConfrontableFaces(ZorFace* iFirst, ZorFace* iSecond, int& oConvexity, int* oSide, bool& oHasFilletAtEnd,
                                            int iConvexity) const {
  if (oSide) *oSide = 0;
  const int ofFirst = _PlacesOfFaces.Find(iFirst), ofSecond = _PlacesOfFaces.Find(iSecond);
  if (ofFirst == ZorCellIndex::Absent || ofSecond == ZorCellIndex::Absent) return false;
  const std::vector<int>&atFirst = _PairsAtFace[static_cast<std::size_t>(ofFirst)],
        &atSecond = _PairsAtFace[static_cast<std::size_t>(ofSecond)];
  const bool mustMatch = iConvexity != 0 && Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP4);
  // A common pair has to be in both lists, so walking the shorter one is enough.
  for (const int place : atFirst.size() < atSecond.size() ? atFirst : atSecond) {
    const ZorAutoFilletConfrontableFaces& pair = *_ConfrontableFaces[static_cast<std::size_t>(place)];
    int side = 0;
    if (!pair.AreConfrontable(iFirst, iSecond, side, oHasFilletAtEnd) || (mustMatch && pair.GetConvexity() != iConvexity))
      continue;
    oConvexity = pair.GetConvexity();
    // Side 1 of pair 3 becomes 7. As 0 is a valid side too, only the returned value tells whether
    // a pair was found.
    if (oSide) *oSide = 2 * place + side;
    return true;
  }
  return false;
}
