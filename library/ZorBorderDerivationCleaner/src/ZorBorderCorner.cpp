/*
 * Reads from the journal of an offset where its border has been torn at corners. The constructor
 * reduces the journal to creations of a single cell; Run then takes each edge made from two
 * origins as a possible hooking edge and completes a corner around it, starting from two base
 * edges or from two base faces. Creations with one origin serve as the map between base and offset
 * cells. A candidate that doesn't fit is passed over, while a gap in data that has to be there
 * raises an error. The base body and the list of hooking edges are only referred to and must
 * outlive the finder.
 */
#include "ZorBorderCorner.h"

#include "stream/ZorQelOutput.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

// Never returns, so that whoever calls ZorNeedBorderData may use the pointer without a test.
void ZorRaiseInvalidBorderData() {
  ZorQelOutput::GetOut() << "HybridVariableOffset Error -- Invalid internal data\n";
  ZorRaise(ZorErrors::TopOpInAllTopo_ERR_7505);
}

// The hooking edge and the base vertex belong to both sides and stay as they are.
void ZorBorderCorner::SwapSides() {
  std::swap(FirstFace, SecondFace);
  std::swap(FirstEdge, SecondEdge);
  std::swap(FirstBaseEdge, SecondBaseEdge);
  std::swap(FirstVertex, SecondVertex);
}

static bool EndsAt(const ZorEdge* iEdge, const ZorVertex* iVertex) {
  return iEdge->GetStartVertex() == iVertex || iEdge->GetEndVertex() == iVertex;
}
static bool Bounds(const ZorEdge* iEdge, const ZorFace* iFace) { return iEdge->GetSide(iFace) != 0; }

// When the edges share both ends, the start of the first one is the answer, so the order of the
// arguments matters.
ZorVertex* ZorFindCommonVertex(const ZorEdge* iFirst, const ZorEdge* iSecond) {
  for (ZorVertex* vertex : {iFirst->GetStartVertex(), iFirst->GetEndVertex()})
    if (EndsAt(iSecond, vertex)) return vertex;
  return nullptr;
}
// A border is an edge that bounds exactly one face of the body. The given edge itself is never the
// answer.
ZorEdge* ZorFindNextBorder(const ZorBody* iBody, const ZorFace* iFace, const ZorEdge* iEdge, const ZorVertex* iVertex) {
  for (ZorEdge* edge : ZorTopTools::GetAllEdges(iFace)) {
    ZorListPtrZorFace faces;
    if (edge != iEdge && EndsAt(edge, iVertex) && ZorTopTools::GetBnddFacesOnShell(edge, nullptr, iBody, faces) == 1) return edge;
  }
  return nullptr;
}

ZorBorderCornerFinder::ZorBorderCornerFinder(const ZorQelJournalList& iJournal, const ZorBody* iBase,
                                             const ZorListPtrZorEdge& iHookingEdges)
    : _Base(iBase), _HookingEdges(iHookingEdges) {
  for (ZorQelJournal* entry = iJournal.Next(nullptr); entry; entry = iJournal.Next(entry)) {
    const ZorQelJournalItem* const item = entry->CastToReportItem();
    // Nested lists aren't opened: only items that stand directly in the journal are read, and only
    // those that made exactly one thing.
    if (!item || item->GetType() != ZorQelJournal::Creation || item->Lasts().size() != 1) continue;
    auto* const made = dynamic_cast<ZorCell*>(item->GetConstructedObject());
    if (!made) continue;
    Creation& creation = _Creations.emplace_back(Creation{{}, made});
    // An origin that is no cell is kept as null, because the number of origins decides how a
    // creation is read.
    for (ZorGeometry* origin : item->GetFirstObjs()) creation.Origins.push_back(dynamic_cast<ZorCell*>(origin));
  }
}

// Creations with several origins don't name one base and are passed over. Of several that fit, the
// first in the journal counts.
template <class Cell>
Cell* ZorBorderCornerFinder::FindBase(const Cell* iOffset) const {
  for (const Creation& creation : _Creations)
    if (creation.Made == iOffset && creation.Origins.size() == 1)
      if (auto* const base = dynamic_cast<Cell*>(creation.Origins[0])) return base;
  return nullptr;
}
template <class Cell>
Cell* ZorBorderCornerFinder::FindOffset(const Cell* iBase) const {
  for (const Creation& creation : _Creations)
    if (creation.Origins.size() == 1 && creation.Origins[0] == iBase)
      if (auto* const offset = dynamic_cast<Cell*>(creation.Made)) return offset;
  return nullptr;
}
// The template's body stands only in this file, so the version for faces must be made here for its
// callers elsewhere.
template ZorFace* ZorBorderCornerFinder::FindBase(const ZorFace*) const;

ZorFace* ZorBorderCornerFinder::FindBaseBorderFace(ZorEdge* iBaseEdge) const {
  ZorListPtrZorFace faces;
  // The list counts from 1. An edge between two base faces is no border and gives null.
  return ZorTopTools::GetBnddFacesOnShell(iBaseEdge, nullptr, _Base, faces) == 1 ? faces[1] : nullptr;
}

// Of the images of two faces one must have the hooking edge, the other one not.
ZorBorderCornerFinder::Faces ZorBorderCornerFinder::FindFaces(const ZorEdge* iHookingEdge, const ZorFace* iOneBase,
                                                              const ZorFace* iOtherBase) const {
  // Either face may stay null, which the callers have to test. If several images fit a place, the
  // last one is kept.
  Faces faces;
  for (const Creation& creation : _Creations) {
    auto* const image = dynamic_cast<ZorFace*>(creation.Made);
    if (!image || creation.Origins.size() != 1 || (creation.Origins[0] != iOneBase && creation.Origins[0] != iOtherBase))
      continue;
    if (Bounds(iHookingEdge, image)) {
      faces.Second = image;
    } else {
      faces.First = image;
      faces.FirstBase = static_cast<ZorFace*>(creation.Origins[0]);
    }
  }
  return faces;
}

bool ZorBorderCornerFinder::ReadEdges(ZorEdge* iOne, ZorEdge* iOther, ZorBorderCorner& ioCorner) const {
  if (_HookingEdges.Locate(ioCorner.HookingEdge) == 0) return false;
  const Faces faces =
      FindFaces(ioCorner.HookingEdge, ZorNeedBorderData(FindBaseBorderFace(iOne)), ZorNeedBorderData(FindBaseBorderFace(iOther)));
  // Exactly one of the two base edges must bound the first face's base. If both or neither did,
  // nothing would tell which edge belongs to which side.
  if (!faces.First || !faces.Second || Bounds(iOne, faces.FirstBase) == Bounds(iOther, faces.FirstBase)) return false;
  const bool isInOrder = Bounds(iOne, faces.FirstBase);
  ioCorner.FirstFace = faces.First;
  ioCorner.SecondFace = faces.Second;
  ioCorner.FirstBaseEdge = isInOrder ? iOne : iOther;
  ioCorner.SecondBaseEdge = isInOrder ? iOther : iOne;
  ioCorner.FirstEdge = FindOffset(ioCorner.FirstBaseEdge);
  ioCorner.SecondEdge = FindOffset(ioCorner.SecondBaseEdge);
  return ioCorner.FirstEdge && ioCorner.SecondEdge;
}

// The edges beside the hooking one tell the corner.
bool ZorBorderCornerFinder::ReadFaces(ZorFace* iOne, ZorFace* iOther, ZorBorderCorner& ioCorner) const {
  // The origins are faces here, so the edges have to be searched: among all edges made by the
  // offset, those that touch an end of the hooking edge.
  const Faces faces = FindFaces(ioCorner.HookingEdge, iOne, iOther);
  if (!faces.First || !faces.Second) return false;
  ioCorner.FirstFace = faces.First;
  ioCorner.SecondFace = faces.Second;
  ioCorner.FirstEdge = ioCorner.SecondEdge = nullptr;
  for (const ZorVertex* vertex : {ioCorner.HookingEdge->GetStartVertex(), ioCorner.HookingEdge->GetEndVertex()})
    for (const Creation& creation : _Creations) {
      auto* const edge = dynamic_cast<ZorEdge*>(creation.Made);
      if (!edge || edge == ioCorner.HookingEdge || !EndsAt(edge, vertex)) continue;
      const bool isOfFirst = Bounds(edge, faces.First);
      // An edge of both faces, or of neither, doesn't tell the sides apart.
      if (isOfFirst == Bounds(edge, faces.Second)) continue;
      ZorEdge*& side = isOfFirst ? ioCorner.FirstEdge : ioCorner.SecondEdge;
      // The first edge found for a side keeps it.
      if (!side) side = edge;
    }
  if (!ioCorner.FirstEdge || !ioCorner.SecondEdge) return false;
  // By now the corner is recognised, so an edge without a known base raises an error instead of
  // dropping the candidate.
  ioCorner.FirstBaseEdge = ZorNeedBorderData(FindBase(ioCorner.FirstEdge));
  ioCorner.SecondBaseEdge = ZorNeedBorderData(FindBase(ioCorner.SecondEdge));
  return true;
}

std::vector<ZorBorderBlock> ZorBorderCornerFinder::Run() const {
  std::vector<ZorBorderCorner> corners;
  for (const Creation& creation : _Creations) {
    ZorBorderCorner corner{};
    corner.HookingEdge = dynamic_cast<ZorEdge*>(creation.Made);
    if (!corner.HookingEdge || creation.Origins.size() != 2) continue;
    ZorCell *const one = creation.Origins[0], *const other = creation.Origins[1];
    auto *const edge = dynamic_cast<ZorEdge*>(one), *const otherEdge = dynamic_cast<ZorEdge*>(other);
    auto *const face = dynamic_cast<ZorFace*>(one), *const otherFace = dynamic_cast<ZorFace*>(other);
    // Two edges or two faces are needed; a mixed pair fits neither reading. A corner that was
    // filled only in part is dropped with its candidate.
    if (!(edge && otherEdge && ReadEdges(edge, otherEdge, corner)) && !(face && otherFace && ReadFaces(face, otherFace, corner)))
      continue;
    // A corner counts only when the hooking edge touches both offset edges and the base edges meet
    // as well.
    corner.FirstVertex = ZorFindCommonVertex(corner.FirstEdge, corner.HookingEdge);
    corner.SecondVertex = ZorFindCommonVertex(corner.SecondEdge, corner.HookingEdge);
    corner.BaseVertex = ZorFindCommonVertex(corner.SecondBaseEdge, corner.FirstBaseEdge);
    if (corner.FirstVertex && corner.SecondVertex && corner.BaseVertex) corners.push_back(corner);
  }
  // Each one with the next that has the same first edge; a third one stays alone.
  std::vector<ZorBorderBlock> blocks;
  for (const ZorBorderCorner& corner : corners) {
    // A block of two no longer matches. With corners A, B, C and D on one first edge, B joins A, C
    // opens a new block and D joins C. Two corners with the same hooking edge are never paired.
    const auto partner = std::ranges::find_if(blocks, [&](const ZorBorderBlock& iBlock) {
      return iBlock.size() == 1 && iBlock[0].FirstEdge == corner.FirstEdge && iBlock[0].HookingEdge != corner.HookingEdge;
    });
    if (partner == blocks.end())
      blocks.push_back({corner});
    else
      partner->push_back(corner);
  }
  return blocks;
}
