#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "AutoFillet/ZorAutoFilletWallPolyLineExtractCouple.h"
#include "ZorDynAdvancedFillet.h"
#include "persistent/ZorPersistentUtilities.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorTopTools.h"

using Fillet = ZorAutoFilletBody;
using Support = ZorAutoBasePolyLineSupport;

namespace {

// Two walls and the narrow faces that close the wall, or the gap, between them.
struct Band {
  ZorListPtr<Support> Walls, Closing;
};

std::vector<Band> FindBands(const ZorListPtrZorAutoBaseZone& iZones) {
  std::vector<Band> bands;
  for (ZorAutoBaseZone* const zone : iZones) {
    const ZorAutoBaseLinearZone* const linear = zone->IsSewn() ? nullptr : zone->AsLinearZone();
    ZorAutoFilletWallPolyLineExtractCouple* const couple = linear ? linear->GetExtractCouple()->AsWallExtractCouple() : nullptr;
    Band band;
    if (couple) couple->GetSupports(band.Closing);
    if (band.Closing.Size() != 1) continue;
    for (const int side : {1, -1})
      if (const ZorAutoBasePolyLineExtractTrack* const track = linear->GetSideTrack(side)->AsPolyLineExtractTrack())
        band.Walls.Append(track->GetSupport());
    if (band.Walls.Size() != 2 || band.Walls[1] == band.Walls[2]) continue;
    const auto known = std::ranges::find_if(bands, [&](const Band& iOther) {
      return iOther.Walls.Locate(band.Walls[1]) > 0 && iOther.Walls.Locate(band.Walls[2]) > 0;
    });
    if (known == bands.end())
      bands.push_back(band);
    else if (!known->Closing.Locate(band.Closing[1]))
      known->Closing.Append(band.Closing);
  }
  return bands;
}

// Whether the face is nowhere farther from either wall than that. It may go on beyond them, or widen, and stays then.
bool IsNarrow(const ZorFace* iFace, const std::vector<ZorTemporary<ZorBody>>& iWalls, double iWidth) {
  for (const ZorCell* const cell : iFace->GetBoundary(1)) {
    const auto* const edge = static_cast<const ZorEdge*>(cell);
    for (const double ratio : {0.0, 0.25, 0.5, 0.75, 1.0}) {
      ZorCrvParam param;
      param.SetParam(ratio, edge->GetLimits());
      const ZorMathPoint place = edge->GetEdgeCurve()->EvalPoint(param.GetValue());
      if (!std::ranges::all_of(iWalls,
                               [&](const auto& iWall) { return ZorFindNearestOnBody(iWall.get(), place).Distance <= iWidth; }))
        return false;
    }
  }
  return true;
}

ZorListPtrZorFace FindFaces(const ZorListPtr<Support>& iSupports, const ZorAutoBaseThreadContext* iContext,
                            const ZorPersistentBody* iBody) {
  ZorListPtrZorFace faces;
  for (const Support* const support : iSupports)
    faces.Append(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iContext, iBody, support->GetFaces()));
  faces.RemoveDuplicates();
  return faces;
}

}  // namespace

// Whether the walls lean apart there, so that fillets along them don't end on one section with the one between them.
static bool IsWidening(const ZorAutoBaseLinearZone& iZone, int iEnd) {
  constexpr double smallestAngle = 0.01;
  ZorMathVector tangents[2];  // the sides run in opposite ways
  for (const int side : {1, -1}) {
    ZorAutoBaseTrack* const track = iZone.GetSideTrack(side);
    ZorAutoBasePolyLineExtractTrack* const extract = track ? track->AsPolyLineExtractTrack() : nullptr;
    if (!extract || extract->GetEndTangent(side * iEnd, tangents[side > 0 ? 0 : 1]) != S_OK) return true;
  }
  return tangents[0].GetAngleTo(-tangents[1]) > smallestAngle;
}

void Fillet::OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones) {
  for (ZorAutoBaseZone* const zone : iZones)
    if (ZorAutoBaseLinearZone* const linear = zone->AsLinearZone())
      for (const int end : {1, -1})
        if (linear->GetEndFlag2(end) && (CanTreatRest() || IsWidening(*linear, end))) linear->SetEndFlag2(end, false);
  if (!CanTreatRest()) return;
  for (ZorAutoBaseZone* const zone : iZones) {
    if (!zone->AsHardZone() || !zone->AsHardZone()->AsFilletHardZone()) continue;
    ZorListPtrZorAutoBaseZone connected;  // none for one that was reached before
    zone->GetConnectedZones(connected, false);
    for (ZorAutoBaseZone* const other : connected) other->SetDeactivated(true);
  }
  for (ZorAutoBaseZone* const zone : iZones) zone->SetMark(false);
}

double Fillet::MeasureSharpEdges(const ZorBody* iBody) const {
  ZorListPtrZorEdge edges;
  ZorAutoBaseUtilities(Oracle(), Oracle()->RetrieveThreadContext()).CountSharpEdges(iBody, &edges);
  double length = 0;
  for (const ZorEdge* const edge : edges) length += edge->GetLength();
  return length;
}

// Also between new faces: a strip that stops has sharp borders there.
void Fillet::FindUntreated(ZorListPtrZorEdge& oEdges) const {
  if (!CanTreatRest()) return;
  const ZorPersistentBody* const body = GetResultBody() ? GetResultBody() : GetInputBody(false);
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorAutoBaseUtilities(Oracle(), context).CountSharpEdges(body->GetBody(context), &oEdges);
}

void Fillet::RoundNarrowPlaces(ZorPersistentCellsJournal* ioJournal) {
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const auto getStart = [&] { return GetResultBody() ? GetResultBody() : GetInputBody(false); };
  for (const Band& band : FindBands(GetZones())) {
    const auto findClosing = [&] {
      std::vector<ZorTemporary<ZorBody>> walls;
      for (Support* const wall : band.Walls)
        if (const ZorListPtrZorFace faces = FindFaces(wall, context, getStart()); faces.Size() > 0)
          walls.emplace_back(ZorPersistentUtilities::CreateBodyFromCellPack(faces));
      ZorListPtrZorFace closing;
      for (Support* const support : band.Closing) {
        const ZorListPtrZorFace faces = FindFaces(support, context, getStart());
        if (walls.size() == 2 &&
            std::ranges::all_of(faces, [&](const ZorFace* iFace) { return IsNarrow(iFace, walls, 2 * _Tool->GetMaxRadius()); }))
          closing.Append(faces);
      }
      return closing;
    };
    ZorListPtrZorFace closing = findClosing();
    ZorListPtrZorFace untouched =
        ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, getStart(), _Tool->GetUntouchedFaces());
    ZorListPtrZorFace all = closing;
    all.Append(FindFaces(band.Walls, context, getStart()));
    untouched.Intersect(all);
    if (closing.Size() == 0 || untouched.Size() > 0) continue;
    // Where one of them ends at the next the ball goes round the corner on a fillet.
    std::vector<RestEdge> corners;
    for (const RestEdge& edge : FindRest(getStart()))
      if (std::ranges::all_of(ZorTopTools::GetBorderedFaces(edge.Edge, getStart()->GetBody(context)),
                              [&](ZorFace* iFace) { return closing.Locate(iFace) > 0; }))
        corners.push_back(edge);
    if (ZorPersistentBody* const rounded =
            corners.empty() ? nullptr : RoundRest(getStart(), corners, "ZorDynSolidFillet", nullptr, ioJournal)) {
      SetResultBody(rounded);
      closing = findClosing();
      const ZorListPtrZorFace flat = closing, walls = FindFaces(band.Walls, context, getStart());
      const ZorBody* const body = getStart()->GetBody(context);
      for (ZorFace* const face : body->GetCells<ZorFace>()) {
        ZorListPtrZorFace beside;
        for (ZorCell* const edge : face->GetBoundary(1))
          beside.Append(ZorTopTools::GetBorderedFaces(static_cast<ZorEdge*>(edge), body));
        beside.RemoveDuplicates();
        beside.Intersect(flat);
        if (beside.Size() > 1 && !flat.Locate(face) && !walls.Locate(face)) closing.Append(face);
      }
    }
    const ZorListPtrZorFace first = FindFaces(band.Walls[1], context, getStart()),
                            second = FindFaces(band.Walls[2], context, getStart());
    if (first.Size() == 0 || second.Size() == 0 || closing.Size() == 0) continue;
    ZorDynRemoveFaceFilletRibbon ribbon(first, second, closing);
    const auto append = [&](ZorDynAdvancedFillet& ioFillet) { ioFillet.Append(&ribbon); };
    if (ZorPersistentBody* const rounded = RunFillet(getStart(), append, "ZorDynSolidFillet", nullptr, ioJournal))
      SetResultBody(rounded);
  }
}
