#include <map>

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
  ZorListPtrZorPersistentFace Walls[2], Closing;

  bool HasWalls(const Band& iOther) const {
    const auto has = [&](const ZorListPtrZorPersistentFace& iWall) {
      return std::ranges::any_of(iWall,
                                 [&](ZorPersistentFace* iFace) { return Walls[0].Locate(iFace) || Walls[1].Locate(iFace); });
    };
    return has(iOther.Walls[0]) && has(iOther.Walls[1]);
  }
};
void AddBand(const Band& iBand, std::vector<Band>& ioBands) {
  const auto known = std::ranges::find_if(ioBands, [&](const Band& iOther) { return iOther.HasWalls(iBand); });
  if (known == ioBands.end())
    ioBands.push_back(iBand);
  else if (!known->Closing.Locate(iBand.Closing[1]))
    known->Closing.Append(iBand.Closing);
}

std::vector<Band> FindBands(const ZorListPtrZorAutoBaseZone& iZones) {
  std::vector<Band> bands;
  for (ZorAutoBaseZone* const zone : iZones) {
    const ZorAutoBaseLinearZone* const linear = zone->IsSewn() ? nullptr : zone->AsLinearZone();
    ZorAutoFilletWallPolyLineExtractCouple* const couple = linear ? linear->GetExtractCouple()->AsWallExtractCouple() : nullptr;
    ZorListPtr<Support> closing, walls;
    if (couple) couple->GetSupports(closing);
    if (closing.Size() != 1) continue;
    for (const int side : {1, -1})
      if (const ZorAutoBasePolyLineExtractTrack* const track = linear->GetSideTrack(side)->AsPolyLineExtractTrack())
        walls.Append(track->GetSupport());
    if (walls.Size() == 2 && walls[1] != walls[2])
      AddBand({{walls[1]->GetFaces(), walls[2]->GetFaces()}, closing[1]->GetFaces()}, bands);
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

struct SharpEdge {
  ZorEdge* Edge;
  int Convexity;
};

// The same where no zone was recognised, on a low rib for one: narrow faces that turn sharply into a wall on both sides.
void AddBandsBetween(const std::vector<SharpEdge>& iEdges, const ZorBody* iBody, double iWidth,
                     const ZorAutoBaseUtilities& iTools, ZorPersistentCellFactory* ioCells, std::vector<Band>& ioBands) {
  struct Side {
    ZorFace* Wall;
    int Convexity;
    double Length, Angle;
  };
  std::map<ZorFace*, std::vector<Side>> sidesOf;
  for (const SharpEdge& edge : iEdges) {
    const ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(edge.Edge, iBody);
    if (faces.Size() != 2) continue;
    const Side side{nullptr, edge.Convexity, edge.Edge->GetLength(),
                    iTools.ComputeEdgeSharpnessAngle(edge.Edge, faces[1], faces[2])};
    for (const int i : {1, 2}) {
      std::vector<Side>& sides = sidesOf[faces[i]];
      const auto known = std::ranges::find(sides, faces[3 - i], &Side::Wall);
      if (known == sides.end()) {
        sides.push_back(side);
        sides.back().Wall = faces[3 - i];
      } else {
        known->Length += side.Length;
      }
    }
  }
  for (ZorFace* const face : iBody->GetCells<ZorFace>()) {
    const auto found = sidesOf.find(face);
    if (found == sidesOf.end()) continue;
    const Side* best[2] = {};
    double longest = 0;
    for (const Side& first : found->second)
      for (const Side& second : found->second) {
        if (&first >= &second || first.Convexity != second.Convexity || first.Angle + second.Angle < 2 * ZorPI / 3) continue;
        ZorListPtr<ZorCell> common = first.Wall->GetBoundary(1);
        common.Intersect(second.Wall->GetBoundary(1));
        if (common.Size() > 0) continue;  // they meet beside it
        std::vector<ZorTemporary<ZorBody>> walls;
        for (ZorFace* const wall : {first.Wall, second.Wall})
          walls.emplace_back(ZorPersistentUtilities::CreateBodyFromCellPack(wall));
        if (first.Length + second.Length <= longest || !IsNarrow(face, walls, iWidth)) continue;
        longest = first.Length + second.Length;
        best[0] = &first;
        best[1] = &second;
      }
    const auto persistent = [&](ZorFace* iFace) { return ZorPersistentFace::GetPersistentFaces(ioCells, iFace); };
    if (longest > 0) AddBand({{persistent(best[0]->Wall), persistent(best[1]->Wall)}, persistent(face)}, ioBands);
  }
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
  const auto findFaces = [&](const ZorListPtrZorPersistentFace& iFaces) {
    return ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, getStart(), iFaces);
  };
  const double width = 2 * _Tool->GetMaxRadius();
  std::vector<Band> bands = FindBands(GetZones());
  std::vector<SharpEdge> sharp;
  for (const RestEdge& edge : FindRest(getStart())) sharp.push_back({edge.Edge, edge.Convexity});
  AddBandsBetween(sharp, getStart()->GetBody(context), width, ZorAutoBaseUtilities(Oracle(), Oracle()->RetrieveThreadContext()),
                  Oracle()->GetPersistentCellFactory(), bands);
  for (const Band& band : bands) {
    const auto findClosing = [&] {
      std::vector<ZorTemporary<ZorBody>> walls;
      for (const ZorListPtrZorPersistentFace& wall : band.Walls)
        if (const ZorListPtrZorFace faces = findFaces(wall); faces.Size() > 0)
          walls.emplace_back(ZorPersistentUtilities::CreateBodyFromCellPack(faces));
      ZorListPtrZorFace closing;
      for (ZorFace* const face : findFaces(band.Closing))
        if (walls.size() == 2 && IsNarrow(face, walls, width)) closing.Append(face);
      return closing;
    };
    ZorListPtrZorFace closing = findClosing();
    const auto findWalls = [&] {
      ZorListPtrZorFace walls = findFaces(band.Walls[0]);
      walls.Append(findFaces(band.Walls[1]));
      return walls;
    };
    ZorListPtrZorFace untouched = findFaces(_Tool->GetUntouchedFaces());
    ZorListPtrZorFace all = closing;
    all.Append(findWalls());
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
      const ZorListPtrZorFace flat = closing, walls = findWalls();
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
    const ZorListPtrZorFace first = findFaces(band.Walls[0]), second = findFaces(band.Walls[1]);
    if (first.Size() == 0 || second.Size() == 0 || closing.Size() == 0) continue;
    ZorDynRemoveFaceFilletRibbon ribbon(first, second, closing);
    const auto append = [&](ZorDynAdvancedFillet& ioFillet) { ioFillet.Append(&ribbon); };
    if (ZorPersistentBody* const rounded = RunFillet(getStart(), append, "ZorDynSolidFillet", nullptr, ioJournal))
      SetResultBody(rounded);
  }
}
