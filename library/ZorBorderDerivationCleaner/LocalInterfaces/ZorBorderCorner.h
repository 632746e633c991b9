#pragma once

#include <vector>

#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

// Not what a border cleaner works on.
[[noreturn]] void ZorRaiseInvalidBorderData();
template <class T>
T* ZorNeedBorderData(T* iObject) {
  if (!iObject) ZorRaiseInvalidBorderData();
  return iObject;
}

// A corner of a border that its offset has torn into two. The hooking edge between them bounds the second face; the first one
// only ends at it.
struct ZorBorderCorner {
  ZorFace *FirstFace, *SecondFace;  // of the offset
  ZorEdge *FirstEdge, *SecondEdge;  // borders of the offset, and those they come from
  ZorEdge *FirstBaseEdge, *SecondBaseEdge;
  ZorEdge* HookingEdge;
  ZorVertex *FirstVertex, *SecondVertex;  // its ends at the first and second edge
  ZorVertex* BaseVertex;                  // the corner

  void SwapSides();
};
// One corner, or the two ends of one first edge.
using ZorBorderBlock = std::vector<ZorBorderCorner>;

ZorVertex* ZorFindCommonVertex(const ZorEdge* iFirst, const ZorEdge* iSecond);  // null when they don't meet
// The border of the body that goes on from an edge along the same face; null when there is none.
ZorEdge* ZorFindNextBorder(const ZorBody* iBody, const ZorFace* iFace, const ZorEdge* iEdge, const ZorVertex* iVertex);

// Corners as the journal of the offset tells of them.
class ZorBorderCornerFinder {
 public:
  ZorBorderCornerFinder(const ZorQelJournalList& iJournal, const ZorBody* iBase, const ZorListPtrZorEdge& iHookingEdges);
  std::vector<ZorBorderBlock> Run() const;

  // What an offset cell comes from alone; null when the journal doesn't say.
  template <class Cell>
  Cell* FindBase(const Cell* iOffset) const;

 private:
  struct Creation {
    std::vector<ZorCell*> Origins;
    ZorCell* Made;
  };
  template <class Cell>
  Cell* FindOffset(const Cell* iBase) const;
  struct Faces {
    ZorFace *First = nullptr, *Second = nullptr, *FirstBase = nullptr;
  };
  Faces FindFaces(const ZorEdge* iHookingEdge, const ZorFace* iOneBase, const ZorFace* iOtherBase) const;
  ZorFace* FindBaseBorderFace(ZorEdge* iBaseEdge) const;
  bool ReadEdges(ZorEdge* iOne, ZorEdge* iOther, ZorBorderCorner& ioCorner) const;
  bool ReadFaces(ZorFace* iOne, ZorFace* iOther, ZorBorderCorner& ioCorner) const;

  std::vector<Creation> _Creations;
  const ZorBody* _Base;
  const ZorListPtrZorEdge& _HookingEdges;
};
