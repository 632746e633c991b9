/*
 * Builds the bodies that the draft's zones share and turns them into persistent ones that carry on
 * the cells of their sources. To join persistent bodies, the plain bodies are fetched, assembled
 * by one operator that writes a journal, and made persistent again from that journal. A failed
 * assembly is null, and MakePersistent passes null on, so a caller checks once at the end.
 */
#include "DraftZoneTools.h"

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "cut/ZorHybAssemble.h"
#include "persistent/ZorPersistentUtilities.h"

ZorPersistentBody* MakePersistent(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorBody* iBody) {
  if (!iBody) return nullptr;
  // What still has to go into the body must be added before this call, as it is frozen here.
  FreezeZorBody(iBody);
  return iOracle->GetPersistentCellFactory()->CreatePersistentBody(iContext, iBody, 1);
}

ZorPersistentBody* MakePersistent(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorBody* iBody,
                                  const ZorListPtrZorPersistentBody& iFrom, const ZorQelJournalList* iJournal) {
  ZorPersistentBody* const made = MakePersistent(iOracle, iContext, iBody);
  if (!made) return nullptr;
  const ZorTopJournalSpy spy(iOracle->GetSoftwareConfiguration());
  // The journal must be the one that the operator filled for these very bodies. A null among them
  // does not reach this loop from AssemblePersistentBodies, as AssembleBodies gives null for it
  // and the return above comes first.
  for (ZorPersistentBody* const from : iFrom) from->CreateCellsRepresentationFromJournal(iContext, made, iJournal, &spy);
  return made;
}

ZorBody* AssembleBodies(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, const ZorListPtrZorBody& iBodies,
                        ZorQelJournalList* ioJournal, double iProgress) {
  if (iBodies.Size() == 0 || iBodies.Locate(nullptr)) {
    ZorQelnull();
    return nullptr;
  }
  ZorTopData data(iOracle->GetSoftwareConfiguration(), ioJournal);
  ZorBody* const result = RunOperator("ZorHybAssemble", [&] {
    ZorHybAssemble* const assembly = ZorCreateNewTopAssemble(iContext->GetFactory(), &data, iBodies);
    ZorQelProgressBar* const bar = iOracle->GetQelProgressBar();
    // The operator gets its own stretch of the bar: from 0.3 with the default of 0.1 it fills 0.3
    // to 0.4.
    assembly->GetTopExtensible(1)->SetParentProgressBar(bar, bar->GetProgress(), bar->GetProgress() + iProgress);
    return assembly;
  });
  // The operator may hand back one of its inputs. Its domains then go into a new body, so that the
  // result and an input are never the same object.
  if (!result || !iBodies.Locate(result)) return result;
  ZorBody* const own = iContext->GetFactory()->CreateBody();
  for (int i = 1; i <= result->GetNumberOfDomains(); ++i) own->AddDomain(result->GetDomain(i));
  return own;
}

ZorPersistentBody* AssemblePersistentBodies(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext,
                                            const ZorListPtrZorPersistentBody& iBodies) {
  ZorListPtrZorBody bodies;
  // A missing body stays in the list as null, which makes the assembly fail as a whole instead of
  // leaving a gap.
  for (const ZorPersistentBody* const body : iBodies) bodies.Append(body ? body->GetBody(iContext) : nullptr);
  const auto journal = MakeJournal(iOracle);
  return MakePersistent(iOracle, iContext, AssembleBodies(iOracle, iContext, bodies, journal), iBodies, journal);
}

ZorShell* GetOnlyShell(const ZorBody* iBody) {
  if (!iBody) return nullptr;
  const ZorListPtrZorDomain shells = iBody->GetDomains(2, 2);
  // Two shells give null just as none does. Lists count from 1.
  return shells.Size() == 1 ? ZorTopRibObject::ConvertToShell(shells[1]) : nullptr;
}

ZorBody* MakeBodyOfFaces(const ZorShell* iShell, const ZorListPtrZorFace& iFaces) {
  ZorRawCollint orientations;
  // Anything but -1 becomes 1, so the orientations keep one entry for each face, in the same
  // order.
  for (const ZorFace* const face : iFaces) orientations.Append(iShell->GetOrientation(face) == -1 ? -1 : 1);
  return ZorPersistentUtilities::CreateBodyFromCellPack(iFaces, &orientations);
}

bool FindBorder(const ZorAutoBaseUtilities& iUtilities, const ZorBody* iBody, const ZorShell* iShell, ZorListPtrZorEdge& oEdges,
                ZorRawCollint& oOrientations) {
  ZorRawCollint sizes;
  // The exception is the answer here. After false the lists may be partly filled and are of no
  // use.
  try {
    iUtilities.ComputeShellBorderEdges(iBody, iShell, sizes, oEdges, oOrientations);
    return true;
  } catch (ZorXHContext&) {
    return false;
  }
}

ZorBody* MakeWireWithoutBorder(const ZorAutoBaseUtilities& iUtilities, const ZorDomain* iWire, const ZorBody* iSkin,
                               const ZorListPtrZorEdge& iBorder) {
  ZorListPtrZorCell edges;
  ZorRawCollint orientations;
  // A support that is no edge becomes null in the cast, so it is not found as long as the border
  // holds no null.
  const auto isOnBorder = [&](const ZorCellUse& use) { return iBorder.Locate(dynamic_cast<ZorEdge*>(use.Cell)) > 0; };
  for (const ZorDomain::Entry& entry : iWire->GetEntries()) {
    if (std::ranges::any_of(entry.Cell->GetSupports(iSkin), isOnBorder)) continue;
    edges.Append(entry.Cell);
    orientations.Append(entry.Orientation);
  }
  return edges.Size() > 0 ? iUtilities.CreateBodyFromCellPack(edges, &orientations) : nullptr;
}

ZorBody* MakeBodyWith(ZorAutoBaseThreadContext* iContext, ZorDomain* iFirst, ZorDomain* iSecond) {
  ZorBody* const body = iContext->GetFactory()->CreateBody();
  // Two nulls give an empty body, not null.
  for (ZorDomain* const domain : {iFirst, iSecond})
    if (domain) body->AddDomain(domain);
  return body;
}

// The tangent runs as the edge's curve does, which may be against the strip's line. A vertex that
// is not the edge's start is taken for its end.
ZorMathVector StripLineEnd::GetTangent() const {
  const ZorCrvLimits limits = Edge->GetLimits();
  const bool isStart = Vertex == Edge->GetStartVertex();
  return Edge->GetTangent(isStart ? limits.GetLow() : limits.GetHigh());
}

// Tracks run round the strip, against its line.
bool FindStripLineEnds(const ZorAutoBaseGeoTrack* iTrack, const ZorAutoBaseThreadContext* iContext,
                       const ZorPersistentBody* iBody, StripLineEnd (&oEnds)[2]) {
  // What the track names first goes into oEnds[1], which turns its sense into that of the line.
  // True promises that all four pointers are set.
  return iTrack && iTrack->FindExtremities(iContext, iBody, oEnds[1].Vertex, oEnds[0].Vertex, &oEnds[1].Edge, &oEnds[0].Edge) &&
         oEnds[0].Vertex && oEnds[1].Vertex && oEnds[0].Edge && oEnds[1].Edge;
}
