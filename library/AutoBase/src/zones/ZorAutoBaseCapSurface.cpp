#include <algorithm>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseG2SkinExtrapol.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "ZoneTools.h"
#include "fill/ZorFrFTopologicalSegmentSweep.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "topology/ZorQelJournal.h"

static ZorTemporary<ZorLaw> CreateConstantLaw(ZorGeoFactory* iFactory, double iValue) {
  ZorListVal<ZorMathPoint2D> pairs;
  for (const double parameter : {0.0, 1.0}) pairs.Append({parameter, iValue});
  return ZorTemporary<ZorLaw>(iFactory->CreateLaw(pairs));
}

// The edge that leads away from the track at one of its ends.
static ZorPersistentEdge* FindSideEdge(ZorAutoBaseThreadContext* iContext, const ZorAutoBaseGeoTrack* iTrack, int iEnd,
                                       ZorPersistentBody* iCap) {
  ZorVertex* vertices[2] = {};
  if (!iTrack->FindExtremities(iContext, iCap, vertices[0], vertices[1])) return nullptr;
  const ZorVertex* const vertex = vertices[iEnd > 0 ? 0 : 1];
  ZorListPtrZorCell own;
  iTrack->GetEdgesInContainer(iContext, iCap, own);
  for (ZorEdge* const edge : iCap->GetBody(iContext)->GetCells<ZorEdge>())
    if (!own.Locate(edge) && (edge->GetStartVertex() == vertex || edge->GetEndVertex() == vertex))
      return iCap->AddZorEdge(iContext, edge);
  return nullptr;
}

// A strip along the track at a right angle to the shell: where its normals point to for the orientation 1, behind it for -1.
ZorPersistentShell* ZorAutoBaseLinkTrack::NewCapSurface(ZorPersistentShell* iSupport, double iOrientation, double iLength,
                                                        ZorPersistentBody* ioConstructionBody,
                                                        ZorPersistentCellsJournal* ioCellsJournal, bool& ioHasFailed,
                                                        ZorListPtrZorPersistentCell&, bool, ZorPersistentBody*) {
  const ZorAutoBaseGeoTrack* const geoTrack = GetGeoTrack();
  if (_CapAttempted || !geoTrack || geoTrack->IsDegenerate()) return nullptr;
  _CapAttempted = true;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorTemporary<ZorBody> wire(ioConstructionBody ? geoTrack->CreateEdgesBody(context, ioConstructionBody) : nullptr);
  ZorRawCollint sides;
  sides.Append(1);
  const ZorTemporary<ZorBody> support(wire && iSupport ? ioConstructionBody->CreateExtractBodyFromShells(iSupport, sides)
                                                       : nullptr);
  if (!support) {
    ZorQelnull();
    return nullptr;
  }

  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->SoftwareConfiguration()));
  ZorTopData topData(Oracle()->SoftwareConfiguration(), journal);
  const ZorTemporary<ZorLaw> angle = CreateConstantLaw(context->GetFactory(), iOrientation * 90 - 90);
  const ZorTemporary<ZorLaw> length = CreateConstantLaw(context->GetFactory(), iLength);
  ZorBody* strip = nullptr;
  Trace("#t : CreatingCapSurface");
  ZorAUTOOPDEBUG::CallOperator("FrFTopologicalSweep");
  try {
    const std::unique_ptr<ZorFrFTopologicalSegmentSweep> sweep(
        ZorCreateFrFTopologicalSegmentSweep(context->GetFactory(), &topData, ZorListPtr<ZorGeometry>(wire.get())));
    sweep->SetReference(support.get());
    sweep->SetAngleLaw(angle.get());
    sweep->SetLengthLaws(length.get());
    sweep->Run();
    strip = sweep->GetResult();
  } catch (ZorXHContext&) {
    Trace("#t : Error creating cap surface");
    ioHasFailed = true;
  }
  ZorAUTOOPDEBUG::EndCallOperator("FrFTopologicalSweep");
  if (!strip) return nullptr;

  FreezeZorBody(strip);
  TemporaryPersistentBody cap(ioConstructionBody->GetPersistentCellFactory()->CreatePersistentBody(context, strip, 1));
  ZorListPtrZorPersistentEdge edges;
  geoTrack->GetPersistentEdges(edges);
  ZorTopJournalSpy spy(Oracle()->SoftwareConfiguration());
  ZorRawCollint borderAlongWire;
  borderAlongWire.Append(-2);
  spy.SetInfoToKeep(borderAlongWire);
  ioConstructionBody->CreateCellsListRepresentationFromJournal(context, edges, cap.get(), journal, &spy);
  for (const int end : {1, -1}) {
    if (!(end > 0 ? _EndLengthSetPlus : _EndLengthSetMinus)) continue;
    ZorPersistentEdge* const side = FindSideEdge(context, geoTrack, end, cap.get());
    ZorAutoBaseG2SkinExtrapol extension(Oracle(), cap.get(), side, end > 0 ? _EndLengthPlus : _EndLengthMinus);
    if (!side || extension.Run() != S_OK) {
      ZorQelnull();
      return nullptr;
    }
    cap.reset(extension.GetResult());
  }

  cap->CreateCellsFromZorBody(context, 1, 1, 0);
  ZorListPtrZorPersistentCell faces;
  cap->GetAllCells(faces, 2);
  if (ioCellsJournal)
    for (ZorPersistentCell* const face : faces) ioCellsJournal->ReportCreation({}, face);
  ZorPersistentShell* const shell = cap->CreatePersistentShell(context, 1);
  if (cap->MergeBodyInto(context, ioConstructionBody)) return shell;
  ioHasFailed = true;
  return nullptr;
}
