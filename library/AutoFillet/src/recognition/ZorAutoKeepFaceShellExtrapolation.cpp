/*
 * Grows the open borders of the parts outwards before fillet shells are made from them.
 * CreateExtrapolationData splits a part into shells, without the kept faces if a selection is set,
 * gives each shell its own skin and lists the border edges that may grow, leaving out parting
 * edges and those found by FindImpossibleExtrapolationEdges. ExtrapolateShell then grows one such
 * skin through ExtrapolateSkin and puts the grown skin into the data in place of the old. A
 * journal recorded during the growth carries the persistent faces and edges over to the new skin.
 */
#include <chrono>
#include <cmath>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoKeepFaceWorkBodyCreator.h"
#include "build/ZorTopBoundary.h"
#include "offset/ZorSkinExtrapol.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorRadialIterator.h"
#include "topology/ZorTopTools.h"

using Creator = ZorAutoKeepFaceWorkBodyCreator;
using ShellExtrapolationData = ZorAutoKeepFaceShellExtrapolationData;

const char* ShellExtrapolationData::GetClassNameW() const { return "ZorAutoKeepFaceShellExtrapolationData"; }

// A null argument is reported and leaves the former data in place. Otherwise the former data is
// destroyed, and its body is removed if it still owns it, so nothing may rely on the old skin
// afterwards.
void ShellExtrapolationData::SetShellCreationData(std::unique_ptr<ZorAutoFilletShellCreationData> iData) {
  if (iData)
    _ShellCreationData = std::move(iData);
  else
    ZorQelnull();
}

ZorPersistentSkin* ShellExtrapolationData::GetSkinBody() const {
  ZorPersistentSkin* const skin = _ShellCreationData ? _ShellCreationData->GetPersistentSkin() : nullptr;
  if (!skin) ZorQelnull();
  return skin;
}

void Creator::CreateExtrapolationData(const ZorAutoFilletShellCreationData& iData,
                                      const ZorListPtrZorPersistentEdge& iPartingEdges, ExtrapolationData& ioData) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentBody* const whole = iData.GetBody();
  ZorBody* const body = whole ? whole->GetBody(context) : nullptr;
  if (!body) return ZorQelnull();
  ZorPersistentCellFactory* const cells = whole->GetPersistentCellFactory();

  ZorListPtrZorDomain shells = body->GetDomains(2, 2);
  // Declared outside the block because the shells rebuilt from the remaining faces belong to this
  // body and are still walked further down.
  ZorTemporary<ZorBody> withoutKept;
  if (GetFacesToTreat().Size() > 0 || _OnlyFaces.Size() > 0) {
    const ZorListPtrZorFace kept = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, whole, GetFacesToKeep());
    ZorCellIndex isKept;
    for (const ZorFace* const face : kept) isKept.Add(face);
    ZorListPtrZorCell others;
    // Runs in step with the faces, so that entry 3 here is the orientation of face 3 and the
    // rebuilt shells keep the sides of the old ones.
    ZorRawCollint orientations;
    for (const ZorDomain* const shell : shells)
      for (const ZorDomain::Entry& entry : shell->GetEntries())
        if (isKept.Find(entry.Cell) == ZorCellIndex::Absent) {
          others.Append(entry.Cell);
          orientations.Append(entry.Orientation);
        }
    shells.Empty();
    // If no face is left beside the kept ones, the part yields no shell.
    if (others.Size() == 0) return;
    const ZorAutoBaseUtilities utilities(Oracle(), context);
    withoutKept.reset(utilities.CreateBodyFromCellPack(others, &orientations, &shells));
    if (!withoutKept) return ZorQelnull();
  }

  ZorListPtrZorEdge impossible;
  for (ZorDomain* const domain : shells) {
    ZorShell* const shell = ZorTopRibObject::ConvertToShell(domain);
    ZorPersistentSkin* const skin = shell ? cells->CreatePersistentSkinFromZorShell(shell, context) : nullptr;
    if (!skin) return ZorQelnull();
    auto data = std::make_unique<ShellExtrapolationData>(Oracle());
    data->SetShellCreationData(iData.Duplicate(skin));
    // The persistent faces and edges are already known in the whole body; copying their
    // representation ties them to the new skin too.
    ZorListPtrZorPersistentCell known;
    for (const int dimension : {2, 1})
      for (const ZorCell* const cell : shell->GetCells(dimension))
        known.Append(ZorPersistentCell::GetPersistentCellListFromZorCell(cells, cell));
    whole->CopyCellsListRepresentation(skin, known);

    ZorListPtrZorEdge border;
    for (ZorCell* const edge : BoundingOfDomain(shell)) border.Append(static_cast<ZorEdge*>(edge));
    const ZorBody* const skinBody = skin->GetBody(context);
    FindImpossibleExtrapolationEdges(skinBody, shell, border, impossible);
    for (ZorEdge* const edge : border) {
      // The edge is added to the skin before the test, because the parting edges are compared as
      // persistent edges.
      ZorPersistentEdge* const persistent = skin->AddZorEdge(context, edge);
      if (impossible.Locate(edge) || iPartingEdges.Locate(persistent)) continue;
      ZorListPtrZorFace faces;
      // A border edge has exactly one face in its shell; that face is stored with the edge so that
      // a failed growth can name it.
      if (ZorTopTools::GetBnddFacesOnShell(edge, shell, skinBody, faces) != 1) AutoFilletInternalError();
      data->AddEdge(persistent, ZorPersistentFace::GetPersistentFaceListFromZorFace(cells, faces[1]));
    }
    ioData.push_back(std::move(data));
  }
}

// At a vertex with two border edges, compares the tangents of the inner edges with the inside
// directions of both borders. Products of 0.5 and -0.5 have opposite signs and exceed the limit,
// so both border edges are added; 0.5 and -0.005 pass, since the second lies within half a degree
// of a right angle. Vertices with another number of border edges are passed over.
void Creator::FindImpossibleExtrapolationEdges(const ZorBody* iBody, const ZorShell* iShell, const ZorListPtrZorEdge& iBorder,
                                               ZorListPtrZorEdge& ioEdges) const {
  constexpr double sineOfHalfDegree = 0.008726535;
  const ZorAutoBaseUtilities utilities(Oracle(), Oracle()->RetrieveThreadContext());
  ZorCellIndex seen;
  ZorListPtrZorVertex vertices;
  for (const ZorEdge* const edge : iBorder)
    for (ZorVertex* const vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
      if (seen.Add(vertex)) vertices.Append(vertex);

  for (const ZorVertex* const vertex : vertices) {
    ZorListPtrZorEdge outer;
    std::vector<ZorMathVector> insides, tangents;
    ZorRadialIterator around(iBody, vertex);
    short orientation = 0;
    while (ZorCell* const cell = around.Next(nullptr, &orientation)) {
      if (cell->GetDimension() != 1) continue;
      auto* const edge = static_cast<ZorEdge*>(cell);
      ZorListPtrZorFace faces;
      const int count = ZorTopTools::GetBnddFacesOnShell(edge, iShell, iBody, faces);
      ZorMathVector direction;
      if (count == 2) {
        utilities.EvalTangent(-orientation, edge, direction);
        tangents.push_back(direction);
      } else if (count == 1 && iBorder.Locate(edge)) {
        utilities.ComputeInsideDirection(-orientation, edge, faces[1], direction);
        insides.push_back(direction);
        outer.Append(edge);
      }
    }
    if (insides.size() != 2) continue;
    const bool isImpossible = std::ranges::any_of(tangents, [&](const ZorMathVector& tangent) {
      const double first = tangent * insides[0], second = tangent * insides[1];
      return std::abs(first) > sineOfHalfDegree && std::abs(second) > sineOfHalfDegree && first * second < 0;
    });
    if (!isImpossible) continue;
    ZorQelOutput::GetOut() << "Impossible extrapolation -> vertex " << vertex->GetPersistentTag() << "\n";
    ioEdges.Append(outer);
    // An edge can be found at both of its ends.
    ioEdges.RemoveDuplicates();
  }
}

// There are three outcomes: null means failure, and the faces beside the edges are noted; the same
// body means nothing changed; another body becomes a new skin. After a failure the data still
// holds the old skin, so CreateShell can go on with that.
void Creator::ExtrapolateShell(ShellExtrapolationData& ioData) {
  if (ioData.GetEdges().empty()) return;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  ZorPersistentSkin* const skin = ioData.GetSkinBody();
  ZorBody* const body = skin ? skin->GetBody(context) : nullptr;
  if (!body) return ZorQelnull();
  ZorListPtrZorEdge edges;
  for (const ShellExtrapolationData::Edge& edge : ioData.GetEdges())
    edges.Append(edge.Edge->GetEdgeRepresentation(context, skin));
  // Edges that have no representation in this skin must not reach the growth.
  edges.RemoveNulls();

  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  ZorTopData topData(configuration, journal);
  ZorQelOutput::GetOut() << "ZorSkinExtrapol 1/1 (" << edges.Size() << " edge(s))\n";
  const auto start = std::chrono::steady_clock::now();
  ZorBody* const grown = ExtrapolateSkin(topData, body, edges);
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  ZorQelOutput::GetOut() << (grown ? "ZorSkinExtrapol OK - " : "ZorSkinExtrapol KO - ") << time.count() << " ms (" << edges.Size()
                         << " edge(s))\n";
  if (!grown) {
    for (const ShellExtrapolationData::Edge& edge : ioData.GetEdges()) _FacesAtFailedExtrapolations.Append(edge.Faces);
  } else if (grown != body) {
    FreezeZorBody(grown);
    ZorPersistentSkin* const grownSkin = skin->GetPersistentCellFactory()->CreatePersistentSkin(context, grown);
    ZorListPtrZorPersistentCell cells;
    ZorTopJournalSpy edgeSpy(configuration), faceSpy(configuration);
    // An edge that stems from several old edges is given to none of them, as it could stand for no
    // single one.
    edgeSpy.SetIgnoreChildrenWithSeveralParents(true);
    // A face grows outwards, so the old face must fit into the box of the new one to be accepted
    // as its parent.
    faceSpy.SetParentFaceBoxShouldBeInsideChildFaceBox(true);
    skin->GetAllCells(cells, 1);
    skin->CreateCellsListRepresentationFromJournal(context, cells, grownSkin, journal, &edgeSpy);
    skin->GetAllCells(cells, 2);
    skin->CreateCellsListRepresentationFromJournal(context, cells, grownSkin, journal, &faceSpy);
    // This comes last, because replacing the data may remove the old skin, from which the cells
    // were just read.
    ioData.SetShellCreationData(ioData.GetShellCreationData()->Duplicate(grownSkin));
  }
  Oracle()->CheckForInterruption();
}

// True if one of the edges lies on a loop with location -1, which marks a loop inside a face, such
// as the rim of a hole.
static bool HasInternalLoop(const ZorBody* iSkin, const ZorListPtrZorEdge& iEdges) {
  for (const ZorFace* const face : iSkin->GetCells<ZorFace>())
    for (const ZorDomain* const loop : face->GetOwnDomains())
      for (ZorEdge* const edge : loop->GetCells<ZorEdge>())
        if (loop->GetLocation() == -1 && iEdges.Locate(edge)) return true;
  return false;
}

// What goes wrong in the growth leaves the skin as it is.
ZorBody* Creator::ExtrapolateSkin(ZorTopData& iTopData, ZorBody* iSkin, const ZorListPtrZorEdge& iEdges) const {
  Oracle()->CheckForInterruption();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const bool removesLoops = Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R18SP1);
  ZorTemporary<ZorBody> whole;
  // Inner loops that carry edges to grow are removed beforehand on a copy; the journal is needed
  // below to find the edges again.
  if (removesLoops && HasInternalLoop(iSkin, iEdges))
    whole.reset(ZorAutoBaseUtilities(Oracle(), context).RemoveInternalLoops(iSkin, iTopData.GetJournal(), iEdges));
  ZorBody* const body = whole ? whole.get() : iSkin;
  ZorListPtrZorEdge edges = iEdges;
  if (whole) {
    // It is a copy: what is left of the edges stands there in their place.
    edges.Empty();
    ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
    spy.SetLookedUpDimension(1);
    for (const ZorEdge* const edge : iEdges) {
      ZorListPtrZorCell images;
      spy.SpyCell(iTopData.GetJournal(), edge, images);
      for (ZorCell* const image : images)
        if (whole->Contains(image)) edges.Append(static_cast<ZorEdge*>(image));
    }
  }
  // Nothing is left to grow, for example with a length of 0.001 at a tolerance of 0.001. A copy
  // without loops is then the result. Without a copy, the unchanged skin counts as success if the
  // R18SP1 switch is active; otherwise null makes the caller note a failure.
  if (edges.Size() == 0 || _ExtrapolationLength <= Oracle()->Tolerance().Length())
    return whole ? whole.release() : removesLoops ? iSkin : nullptr;

  const ZorAutoOpCall call("ZorSkinExtrapol");
  ZorSkinExtrapolThickPlus extrapolation(body, &iTopData);
  ZorTemporary<ZorBody> grown;
  try {
    extrapolation.DefineFactory(context->GetFactory());
    extrapolation.Append(edges, _ExtrapolationLength);
    extrapolation.SetExtremitiesMode(1);
    extrapolation.SetPartialExtrapolationAllowed(1);
    extrapolation.Run();
    grown.reset(extrapolation.GetResult());
  } catch (ZorXHContext&) {
    return nullptr;
  }
  // A result with several domains or none counts as failure and is freed by its holder.
  return grown && grown->GetNumberOfDomains() == 1 ? grown.release() : nullptr;
}
