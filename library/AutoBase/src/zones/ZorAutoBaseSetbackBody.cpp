/*
 * Cuts the construction body of a linear zone across at a setback distance from one end.
 * CreateSetbackBody looks for a plane on each of the two side tracks, picks one and makes a disk
 * on it. IntersectAndDisconnectShells splits the body's shell with that disk, takes out the faces
 * on one side and turns the new edges into the geometry of the link track at that end. A side wire
 * that can't be made only costs that side its cut, and without a usable cut the body stays as it
 * is.
 */
#include <optional>

#include "../recognition/DebugDisplay.h"
#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "ZorBodyFromLengthOnWire.h"
#include "build/ZorBodyOfCells.h"
#include "cut/ZorTopologicalOperator.h"
#include "geometry/ZorSurface.h"
#include "project/ZorLayDownOperator.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

namespace {

// A plane square to a side track at the setback distance from its end. The normal points into the zone.
struct Cut {
  bool IsFound = false;
  // May be known though no place was found. It then still serves to judge the cut of the other
  // side.
  std::optional<ZorMathPoint> Extremity;
  // Has a meaning only where IsFound is true.
  ZorMathPlane Plane;
};

// The place at that length from the end, -1 the start, of the wire, and the tangent away from that end. False at a corner.
bool FindPlace(ZorTopData& ioTopData, ZorWire* iWire, int iEnd, ZorVertex* iVertex, double iLength,
               ZorBodyFromLengthOnWire::ZorLengthType iType, ZorMathPlane& oPlane) {
  // The sign turns the length inward: from the end of the wire it is walked backwards, from the
  // start forwards. iType tells whether iLength is an absolute length or a ratio.
  ZorBodyFromLengthOnWire operation(iWire->GetFactory(), &ioTopData, iWire, iVertex, -iEnd * iLength, iType, 1);
  try {
    operation.Run();
  } catch (ZorXHContext&) {
    return false;
  }
  const ZorTemporary<ZorBody> result(operation.GetResult());
  const ZorVertex* const vertex = result ? operation.GetVertex() : nullptr;
  if (!vertex) return false;
  // At a vertex two edges may give different tangents, so no plane is taken there. The extremities
  // are among these vertices, so a place on one of them is refused too.
  for (const ZorVertex* const corner : iWire->GetCells<ZorVertex>())
    if (corner->GetMathPoint().DistanceTo(vertex->GetMathPoint()) <= iWire->GetFactory()->GetResolution()) return false;
  for (const ZorEdge* const edge : iWire->GetCells<ZorEdge>()) {
    ZorCrvParam param;
    if (!edge->GetEdgeCurve()->GetParam(vertex->GetMathPoint(), param) || !edge->GetLimits().IsContaining(param)) continue;
    // The tangent of the curve is brought to the sense of the wire and then turned away from the
    // end. A forward edge at iEnd 1 gives 1 * -1 = -1, so the normal points back towards the
    // start.
    const double sense = iWire->GetOrientation(edge) * -iEnd;
    oPlane = ZorMathPlane(vertex->GetMathPoint(), edge->GetTangent(param) * sense);
    return true;
  }
  return false;
}

Cut FindCut(ZorTopData& ioTopData, const ZorBody* iWireBody, int iEnd, double iDistance) {
  Cut cut;
  if (!iWireBody || iWireBody->GetNumberOfDomains() != 1) return cut;
  auto* const wire = static_cast<ZorWire*>(iWireBody->GetDomain(1));
  ZorVertex *start = nullptr, *end = nullptr;
  wire->GetExtremities(start, end);
  ZorVertex* const extremity = iEnd > 0 ? end : start;
  if (!extremity) return cut;
  cut.Extremity = extremity->GetMathPoint();
  // Where the distance leads to no usable place, for instance onto a corner, the middle of the
  // wire is tried instead.
  cut.IsFound = FindPlace(ioTopData, wire, iEnd, extremity, iDistance, ZorBodyFromLengthOnWire::LengthAbsolute, cut.Plane) ||
                FindPlace(ioTopData, wire, iEnd, extremity, 0.5, ZorBodyFromLengthOnWire::LengthRatio, cut.Plane);
  return cut;
}

// None where its edges don't hang together: that side has no cut.
ZorBody* CreateSideWire(const ZorAutoBaseGeoTrack& iTrack, const ZorAutoBaseThreadContext* iContext,
                        const ZorPersistentBody* iConstructionBody) {
  try {
    return iTrack.CreateEdgesBody(iContext, iConstructionBody);
  } catch (ZorXHContext&) {
    return nullptr;
  }
}

// The side track as it runs over the faces of an open input, which may be divided where the fillet isn't. Null where the track
// does as it is.
ZorBody* LayOnOpenSupport(ZorTopData& ioTopData, const ZorAutoBaseUtilities& iUtilities, const ZorPersistentBody* iInput,
                          ZorAutoBaseTrack& iTrack, ZorBody* iWire) {
  const ZorAutoBaseThreadContext* const context = iUtilities.Oracle()->RetrieveThreadContext();
  ZorAutoBasePolyLineExtractTrack* const track = iTrack.AsPolyLineExtractTrack();
  const ZorAutoBasePolyLineSupport* const support = track ? track->GetSupport() : nullptr;
  if (!support || !iInput || !iWire) return nullptr;
  const ZorListPtrZorFace faces =
      ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, iInput, support->GetFaces());
  // Without free borders at these faces the input isn't open there, and the caller goes on with
  // the wire it has.
  if (faces.Size() == 0 || !iUtilities.HasFreeBorders(iInput->GetBody(context), faces)) return nullptr;
  const ZorTemporary<ZorBody> skin(iInput->CreateExtractBody(context, support->GetFaces()));
  if (!skin) return nullptr;
  try {
    const std::unique_ptr<ZorLayDownOperator> layDown(ZorCreateTopLayDown(context->GetFactory(), &ioTopData, iWire, skin.get()));
    layDown->Run();
    ZorTemporary<ZorBody> laid(layDown->GetResult());
    // FindCut refuses a body with several domains, so a result that isn't one single wire is
    // dropped here and the unlaid wire used.
    return laid && laid->GetNumberOfDomains() == 1 && laid->GetDomain(1)->GetDimension() == 1 ? laid.release() : nullptr;
  } catch (ZorXHContext&) {
    return nullptr;
  }
}

// Strips that a ball has made end along its section, which isn't always square to their border.
void TurnAlongSection(const ZorAutoBaseUtilities& iUtilities, const ZorShell* iStrip, ZorMathPlane& ioCut) {
  // The first border edge that runs through the origin of the cut and yields a section decides.
  for (const ZorFace* const face : iStrip->GetCells<ZorFace>())
    for (const ZorEdge* const border : ZorTopTools::GetAllEdges(face)) {
      ZorCrvParam param;
      ZorMathVector section;
      if (!border->GetEdgeCurve()->GetParam(ioCut.GetOrigin(), param) || !border->GetLimits().IsContaining(param) ||
          !iUtilities.GetFilletSection(face, border, param, section))
        continue;
      const ZorMathDirection way = section;
      // Takes the part along the section out of the normal, so that the plane contains the
      // section. For a normal (1,0,0) and a section along (0.6,0.8,0) the product is 0.6, which
      // leaves (0.64,-0.48,0), square to the section and still pointing the same way into the
      // zone.
      const ZorMathVector normal = ioCut.GetNormal() - (ioCut.GetNormal() * way) * way;
      // If the section runs almost along the normal, next to nothing is left of it and the plane
      // stays as it was.
      if (normal.Norm() > iUtilities.Oracle()->Tolerance().Angle()) ioCut = ZorMathPlane(ioCut.GetOrigin(), normal);
      return;
    }
}

}  // namespace

void ZorAutoBaseLinearZone::CreateSetbackBody(int iEnd, double iSetbackDistance, ZorPersistentBody* ioConstructionBody,
                                              double iDiskRadius) {
  if (!_CapSurfacesRequested) return;
  if (!ioConstructionBody) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorAutoBaseUtilities utilities(Oracle(), context);
  const bool isOnInput = IsRelimitedByInputBody() && Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R18SP5);
  const ZorShell* const strip =
      Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R19SP3) ? GetShellInBody(ioConstructionBody) : nullptr;
  ZorTopData topData(Oracle()->SoftwareConfiguration());
  Cut cuts[2];  // of side +1 and of side -1
  for (const int side : {1, -1}) {
    ZorAutoBaseTrack* const track = GetSideTrack(side);
    const ZorAutoBaseGeoTrack* const geoTrack = track ? track->GetGeoTrack() : nullptr;
    if (!geoTrack) return ZorQelnull();
    const ZorTemporary<ZorBody> wire(CreateSideWire(*geoTrack, context, ioConstructionBody));
    const ZorTemporary<ZorBody> laid(
        isOnInput ? LayOnOpenSupport(topData, utilities, GetSingleRelimitingBody(), *track, wire.get()) : nullptr);
    Cut& cut = cuts[side > 0 ? 0 : 1];
    // The two side tracks are taken to run opposite ways. At zone end 1 the wire of side 1 is cut
    // near its end and that of side -1 near its start.
    cut = FindCut(topData, laid ? laid.get() : wire.get(), side * iEnd, iSetbackDistance);
    if (cut.IsFound && strip) TurnAlongSection(utilities, strip, cut.Plane);
  }
  // The one that leaves the end of the other side farthest behind.
  const Cut* best = nullptr;
  double farthest = 0;
  for (const int place : {0, 1}) {
    const Cut& cut = cuts[place];
    const std::optional<ZorMathPoint>& across = cuts[1 - place].Extremity;
    if (!cut.IsFound) continue;
    ZorQelOutput::GetOut() << "Vud MathPlane : - Origin " << DescribePlace(cut.Plane.GetOrigin()) << " - Normal "
                           << DescribePlace(ZorMathPoint() + cut.Plane.GetNormal()) << "\n";
    if (!across) continue;
    // The normal points into the zone, so a positive value means that the end of the other side
    // lies behind the plane. With the origin at 10, a normal of -1 along the track and the other
    // end at 14, it is -(-1 * 4) = 4.
    const double behind = -(cut.Plane.GetNormal() * (*across - cut.Plane.GetOrigin()));
    // A plane with the other end in front of it is refused. The second side wins only by more than
    // the resolution, so on a near tie side 1 is kept.
    if (behind < 0 || (best && behind <= farthest + context->GetFactory()->GetResolution())) continue;
    best = &cut;
    farthest = behind;
  }
  if (!best) {
    ZorQelOutput::GetOut() << "Couldn't create suitable setback body\n";
    return;
  }
  ZorTemporary<ZorPlane> plane(context->GetFactory()->CreatePlane(best->Plane));
  const ZorTemporary<ZorBody> disk(
      ZorCreateCircularBody(context->GetFactory(), best->Plane.GetOrigin(), plane.get(), iDiskRadius, &topData));
  if (disk) static_cast<void>(plane.release());  // goes with the disk, which alone uses it
  // A missing disk is passed on and stops at the check on entry. The plane is then still owned
  // here.
  IntersectAndDisconnectShells(disk.get(), iEnd, ioConstructionBody);
}

void ZorAutoBaseLinearZone::IntersectAndDisconnectShells(ZorBody* iDisk, int iEnd, ZorPersistentBody* ioConstructionBody) {
  ZorAutoBaseLinkTrack* const link = GetEndLinkTrack(iEnd);
  if (!link || !iDisk) return ZorQelnull();
  ZorAutoBaseGeoTrack* const geoTrack = link->GetGeoTrack();
  // Without geometry the link track can't take the new edges, so the body isn't cut either.
  if (!geoTrack) return;
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorBody* const body = ioConstructionBody->GetBody(context);
  ZorShell* const shell = GetShellInBody(ioConstructionBody);
  if (!body || !shell) return ZorQelnull();

  // Shared by three steps: the operator writes to it through topData, the removed faces are
  // reported to it by hand, and UpdateViewWithJournal hands it to the persistent body.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->SoftwareConfiguration()));
  ZorTopData topData(Oracle()->SoftwareConfiguration(), journal);
  ZorTopologicalOperator operation(context->GetFactory(), &topData, body);
  ZorBody* wires = nullptr;
  std::vector<ZorListPtrZorEdge> edges;
  std::vector<ZorListPtrZorFace> parts;
  ZorRawCollint sides;
  bool isCut = false;
  ZorAUTOOPDEBUG::CallOperator("IntersectShells+DisconnectShell");
  try {
    isCut = operation.IntersectShells(shell, static_cast<ZorShell*>(iDisk->GetDomain(1)), body, iDisk, 0, 1, wires, edges) == 1;
    if (isCut) {
      operation.DisconnectShell(shell, 1, body, iDisk);
      operation.GetDisconnectedShellPartition(shell, 1, parts, sides);
    }
    // Done also when the shells didn't meet.
    operation.CleanDisconnectInfo(shell);
  } catch (ZorXHContext&) {
    isCut = false;
  }
  ZorAUTOOPDEBUG::EndCallOperator("IntersectShells+DisconnectShell");
  // Takes over the intersection wires ahead of the early return, so they are freed on that way
  // too.
  const ZorTemporary<ZorBody> wiresOwner(wires);
  if (!isCut) return;

  ZorListPtrZorFace gone;
  // parts counts from 0 and sides from 1, so the side of parts[0] is found in sides[1].
  for (std::size_t i = 0; i < parts.size(); ++i)
    if (sides[static_cast<int>(i) + 1] == 1) gone.Append(parts[i]);
  for (ZorFace* const face : gone) {
    journal->ReportDeletion(face);
    shell->RemoveCell(face);
  }
  const ZorTopJournalSpy spy(Oracle()->SoftwareConfiguration());
  // Has to follow the last removal, when the journal is complete.
  ioConstructionBody->UpdateViewWithJournal(journal, &spy);

  ZorListPtrZorAutoBaseTrackPiece pieces;
  for (ZorEdge* const edge : edges[0]) {
    // The faces cut off have left the shell by now, so the first one found is on the part that
    // stays. An edge with none left gives no piece.
    const ZorListPtrZorFace around = ZorTopTools::GetBorderedFaces(edge, body);
    if (around.Size() == 0) continue;
    // Edge side times face orientation tells on which side of the edge the shell lies. With 1 and
    // -1 it is -1, and the edge is added with the opposite sense, 1.
    const int side = edge->GetSide(around[1]) * shell->GetOrientation(around[1]);
    pieces.Append(new ZorAutoBaseTrackPiece(Oracle()));
    pieces[pieces.Size()]->SetEdge(ioConstructionBody->AddZorEdge(context, edge, -side), 1);
  }
  geoTrack->SetPieces(pieces);
  geoTrack->ComputeSideFaces(context, -link->GetSide(this), ioConstructionBody, ioConstructionBody);
}
