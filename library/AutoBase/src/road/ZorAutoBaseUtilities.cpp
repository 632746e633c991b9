/*
 * Helpers that build bodies from cells, curves and points, copy bodies with the supports of their
 * edges, and cut inner loops out of faces. The creating functions return a new body, or null when
 * an input is missing or the operator fails. Copying goes through a clone manager, whose images
 * connect each original cell with its copy; LinkToSupports uses them to lay copied edges on the
 * right cells. Where a journal is passed on, it records the changes so that callers can follow
 * their cells.
 */
#include "AutoBase/ZorAutoBaseUtilities.h"

#include "AreThere.h"
#include "build/ZorTopDomains.h"
#include "build/ZorTopWire.h"
#include "geometry/ZorQelAttribute.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"
#include "topology/ZorSmartBodyDuplicator.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

using Utilities = ZorAutoBaseUtilities;

// Without orientations the operator gets null for them; otherwise there must be one for each cell.
// oDomains is written only on success.
ZorBody* Utilities::CreateBodyFromCellPack(const ZorListPtrZorCell& iCells, const ZorRawCollint* iOrientations,
                                           ZorListPtr<ZorDomain>* oDomains) const {
  if (!Factory() || (iOrientations && iOrientations->Size() != iCells.Size())) {
    ZorQelnull();
    return nullptr;
  }
  // The operator reads an array of short, while the caller's list holds int.
  std::vector<short> orientations;
  if (iOrientations) orientations.assign(iOrientations->begin(), iOrientations->end());

  ZorTemporary<ZorBody> body(Factory()->CreateBody());
  ZorTopData topData(Configuration());
  ZorListPtr<ZorDomain> domains;
  try {
    ZorCreateTopCreateDomains(body.get(), iCells, iOrientations ? orientations.data() : nullptr, &domains, &topData);
  } catch (ZorXHContext&) {
    return nullptr;
  }
  if (oDomains) *oDomains = domains;
  return body.release();
}

// Makes a wire of a single curve between the given limits. The curve is not copied here, so the
// caller has to settle who owns it, as ProjectPointsAsWire does.
ZorBody* Utilities::CreateBodyFromCurve(ZorCurve* iCurve, const ZorCrvLimits& iLimits, short iOrientation,
                                        ZorQelJournalList* ioJournal) const {
  if (!AreThere(Factory(), iCurve)) return nullptr;
  ZorTopData topData(Configuration(), ioJournal);
  try {
    const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(Factory(), &topData, 1, &iCurve, &iLimits, &iOrientation));
    wire->Run();
    return wire->GetResult();
  } catch (ZorXHContext&) {
    return nullptr;
  }
}

// The vertex gets a domain of its own, of dimension 0, which is added to the body after the vertex
// is in it.
ZorVertex* Utilities::CreateVertexInBody(ZorBody* ioBody, const ZorMathPoint& iPoint) const {
  if (!AreThere(Factory(), ioBody)) return nullptr;
  ZorVertex* const vertex = ZorTopBuilder(Factory()).CreateVertex(Factory()->CreateMacroPoint(Factory()->CreatePoint(iPoint)));
  ZorDomain* const domain = ioBody->CreateDomain(0);
  domain->AddCell(vertex, 1);
  ioBody->AddDomain(domain);
  return vertex;
}

namespace {

using Clones = std::unique_ptr<ZorCloneManager>;

Clones Clone(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration, ZorBody* iBody) {
  auto clones = std::make_unique<ZorCloneManager>(iFactory, 1, iConfiguration);
  clones->Add(iBody);
  clones->Run();
  return clones;
}

template <class T>
T* ImageOf(const ZorCloneManager& iClones, const T* iObject) {
  return static_cast<T*>(iClones.ReadImage(iObject));
}

// The copies lie on what the edges lie on in that body, or on its copies.
void LinkToSupports(const ZorBody* iBody, const ZorCloneManager& iClones, const ZorBody* iSupports,
                    const ZorCloneManager* iSupportClones) {
  for (const ZorEdge* const edge : iBody->GetCells<ZorEdge>()) {
    ZorListVal<ZorCellUse> supports;
    for (const ZorCellUse& use : edge->GetSupports(iSupports))
      if (use.Cell->GetDimension() == 1 || use.Cell->GetDimension() == 2) supports.Append(use);
    if (supports.Size() == 0)
      if (const ZorListVal<ZorCellUse> bounded = edge->GetBounded(iSupports); bounded.Size() > 0) supports.Append(bounded[1]);
    for (const ZorCellUse& use : supports)
      ImageOf(iClones, edge)
          ->AddSupport(iSupportClones ? ImageOf(*iSupportClones, use.Cell) : use.Cell, use.Orientation,
                       iSupportClones ? ImageOf(*iSupportClones, use.Geometry) : use.Geometry);
  }
}

}  // namespace

// With iLyingOnBody the copied edges lie on the cells of that body, otherwise on the same supports
// as their originals. oClones hands out the images for callers that have to find further copies.
ZorBody* Utilities::CloneWithLyingOn(ZorBody* iBody, ZorQelJournalList* ioJournal, ZorBody* iLyingOnBody, Clones* oClones) const {
  if (!AreThere(Factory(), iBody)) return nullptr;
  Clones clones = Clone(Factory(), Configuration(), iBody);
  clones->WriteReport(ioJournal, ZorQelJournal::Modification);
  if (iLyingOnBody)
    LinkToSupports(iBody, *clones, iLyingOnBody, nullptr);
  else
    for (const ZorEdge* const edge : iBody->GetCells<ZorEdge>()) ImageOf(*clones, edge)->CopySupports(edge);
  // Read before the manager is moved away in the next line.
  ZorBody* const clone = ImageOf(*clones, iBody);
  if (oClones) *oClones = std::move(clones);
  return clone;
}

// The copy of the second body lies on the original second body, and the copy of the first lies on
// the copy of the second. That is why the second is cloned first and its images are kept. Without
// iSecond, oSecondClone is left as it is.
void Utilities::DualCloneWithLyingOn(ZorBody* iFirst, ZorBody*& oFirstClone, ZorBody* iSecond, ZorBody*& oSecondClone,
                                     ZorQelJournalList* ioJournal) const {
  if (!AreThere(Factory(), iFirst)) return;
  const Clones first = Clone(Factory(), Configuration(), iFirst);
  if (iSecond) {
    Clones second;
    oSecondClone = CloneWithLyingOn(iSecond, nullptr, iSecond, &second);
    first->WriteReport(ioJournal, ZorQelJournal::Modification);
    LinkToSupports(iFirst, *first, iSecond, second.get());
  }
  oFirstClone = ImageOf(*first, iFirst);
}

// The first inner loop that one of the edges bounds. With free edges alone when `iIsFree`.
static ZorDomain* FindInnerLoop(const ZorFace* iFace, const ZorBody* iBody, const ZorListPtrZorEdge& iEdges, bool iIsFree) {
  const auto isFree = [&](const ZorEdge* edge) {
    ZorListPtrZorFace faces;
    TopologicalBasic::GetBnddFaces(edge, iBody, faces);
    return faces.Size() == 1;
  };
  for (ZorDomain* const loop : iFace->GetOwnDomains()) {
    const ZorListPtrZorEdge edges = loop->GetCells<ZorEdge>();
    if (loop->GetLocation() == -1 && std::ranges::any_of(edges, [&](ZorEdge* edge) { return iEdges.Locate(edge) > 0; }) &&
        (!iIsFree || std::ranges::all_of(edges, isFree)))
      return loop;
  }
  return nullptr;
}

// Works on a full duplicate and leaves iBody alone. Loops are looked up in the original, where
// iEdges belong, and removed from their images in the duplicate. At most one loop goes from each
// face, the first that matches.
ZorBody* Utilities::RemoveInternalLoops(ZorBody* iBody, ZorQelJournalList* ioJournal, const ZorListPtrZorEdge& iEdges) const {
  if (!AreThere(Factory(), iBody)) return nullptr;
  ZorTemporary<ZorBody> body(Factory()->CreateBody());
  ZorTopData topData(Configuration(), ioJournal);
  ZorSmartBodyDuplicator duplicator(body.get(), iBody, &topData);
  duplicator.SetFullDuplication(1);
  duplicator.Run();

  const bool mustBeFree = Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_SmoothRibWithHybShell);
  std::vector<ZorTemporary<ZorDomain>> loops;
  for (const ZorFace* const face : iBody->GetCells<ZorFace>())
    if (const ZorDomain* const loop = FindInnerLoop(face, iBody, iEdges, mustBeFree)) {
      // The removed loops are kept until the end, as their cells are still read to find what has
      // gone.
      loops.emplace_back(duplicator.GetImage(loop));
      ZorTopBuilder(Factory()).RemoveLoop(static_cast<ZorFace*>(duplicator.GetImage(face)), loops.back().get());
    }
  // Has to follow the removals, because the search below asks the body which cells it still
  // contains.
  body->Complete(1, "", nullptr);

  ZorListPtrZorGeometry gone;
  for (const ZorTemporary<ZorDomain>& loop : loops)
    for (const int dimension : {1, 0})
      for (ZorCell* const cell : loop->GetCells(dimension))
        if (!body->Contains(cell)) gone.Append(cell);
  if (ioJournal && gone.Size() > 0) ioJournal->ReportDeletion(gone);
  return body.release();
}

void Utilities::ReleaseAttribute(const ZorListPtrZorCell& iCells, const ZorQelAttrId& iId) const {
  for (ZorCell* const cell : iCells) {
    // Null cells and cells without the attribute are passed over, so a cell is released only when
    // an attribute was removed from it.
    if (!cell || !cell->GetAttribute(iId)) continue;
    cell->RemoveAttribute(iId);
    cell->Release();
  }
}

bool ZorAutoBaseIsSharpEdgeInSmoothSkinActive(const ZorTopOracle* iOracle) {
  // Read once, at the first call; a later change of the variable has no effect in the running
  // process. Any value but 0 turns the option on whatever the oracle says.
  static const bool isForced = ZorMathDebug::_integerGetEnv("ZorSharpEdgeInSmoothSkin") != 0;
  return isForced || iOracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SharpEdgeInSmoothSkin);
}
