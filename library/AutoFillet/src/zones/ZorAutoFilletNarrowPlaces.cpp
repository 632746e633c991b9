/*
 * Finds faces so narrow between two walls that a single round can replace the whole face, and puts
 * full rounds there. OnZonesCreated first deactivates zones whose fillets would be in the way.
 * RoundNarrowPlaces then collects bands from the zones and from the sharp edges that remain,
 * rounds what it can in one fillet and goes through the others one by one. Bands hold persistent
 * faces, because each successful fillet gives a new body in which the faces must be looked up
 * again. _AreStripsMade and _FacesInStrips decide which narrow faces a call may take.
 */
#include <map>
#include <memory>
#include <optional>

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "AutoFillet/ZorAutoFilletWallPolyLineExtractCouple.h"
#include "CornerTools.h"
#include "ZorDynAdvancedFillet.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "persistent/ZorPersistentUtilities.h"
#include "round/ZorEdgesWithRoom.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorTopTools.h"

using Fillet = ZorAutoFilletBody;
using Support = ZorAutoBasePolyLineSupport;

namespace {

// Two walls and the narrow faces that close the wall, or the gap, between them.
struct Band {
  ZorListPtrZorPersistentFace Walls[2], Closing;
  double Width;  // both balls have that

  // One common face on each side is enough, and the order of the walls doesn't matter: walls A and
  // B match B and A, also when one list holds more faces of the same wall than the other.
  bool HasWalls(const Band& iOther) const {
    const auto has = [&](const ZorListPtrZorPersistentFace& iWall) {
      return std::ranges::any_of(iWall,
                                 [&](ZorPersistentFace* iFace) { return Walls[0].Locate(iFace) || Walls[1].Locate(iFace); });
    };
    return has(iOther.Walls[0]) && has(iOther.Walls[1]);
  }
};
// Keeps one band for each pair of walls. A further band between the same walls only adds its
// closing faces to the first, whose walls and width stay as they are, so bands added earlier
// decide the width.
void AddBand(const Band& iBand, std::vector<Band>& ioBands) {
  const auto known = std::ranges::find_if(ioBands, [&](const Band& iOther) { return iOther.HasWalls(iBand); });
  if (known == ioBands.end())
    ioBands.push_back(iBand);
  else if (!known->Closing.Locate(iBand.Closing[1]))
    known->Closing.Append(iBand.Closing);
}

// A zone gives a band when it is linear, not sewn, has a wall couple with exactly one closing
// support, and has its two sides on different supports. All bands start with the given width;
// RoundNarrowPlaces lowers it afterwards where an edge takes a smaller ball.
std::vector<Band> FindBands(const ZorListPtrZorAutoBaseZone& iZones, double iWidth) {
  std::vector<Band> bands;
  for (ZorAutoBaseZone* const zone : iZones) {
    const ZorAutoBaseLinearZone* const linear = zone->IsSewn() ? nullptr : zone->AsLinearZone();
    ZorAutoFilletWallPolyLineExtractCouple* const couple = linear ? linear->GetExtractCouple()->AsWallExtractCouple() : nullptr;
    ZorListPtr<Support> closing, walls;
    if (couple) couple->GetSupports(closing);
    // Zones without a couple leave this list empty and drop out here too.
    if (closing.Size() != 1) continue;
    for (const int side : {1, -1})
      if (const ZorAutoBasePolyLineExtractTrack* const track = linear->GetSideTrack(side)->AsPolyLineExtractTrack())
        walls.Append(track->GetSupport());
    if (walls.Size() == 2 && walls[1] != walls[2])
      AddBand({{walls[1]->GetFaces(), walls[2]->GetFaces()}, closing[1]->GetFaces(), iWidth}, bands);
  }
  return bands;
}

// Whether the face is nowhere farther from either wall than that. It may go on beyond them, or widen, and stays then.
bool IsNarrow(const ZorFace* iFace, const std::vector<ZorTemporary<ZorBody>>& iWalls, double iWidth) {
  // Only the border is measured, not the inside of the face. Every sampled point must be near all
  // the walls, so a face that runs on past the end of one wall fails even if it is narrow
  // elsewhere.
  for (const ZorCell* const cell : iFace->GetBoundary(1)) {
    const auto* const edge = static_cast<const ZorEdge*>(cell);
    // Fractions of the edge's own parameter range, both ends included.
    for (const double ratio : {0.0, 0.25, 0.5, 0.75, 1.0}) {
      ZorCrvParam param;
      param.SetParam(ratio, edge->GetLimits());
      const ZorMathPoint place = edge->GetEdgeCurve()->EvalPoint(param.GetValue());
      const auto isBeside = [&](const auto& iWall) {
        return ZorFindNearestOnBody(iWall.get(), place, 1.001 * iWidth).Distance <= iWidth;
      };
      if (!std::ranges::all_of(iWalls, isBeside)) return false;
    }
  }
  return true;
}

// The same where no zone was recognised, on a low rib for one: narrow faces that turn sharply into a wall on both sides.
// Edges are given with their convexity.
template <class Edges>
void AddBandsBetween(const Edges& iEdges, const ZorPersistentBody* iBody, double iWidth, ZorTopOracle* iOracle,
                     std::vector<Band>& ioBands) {
  ZorAutoBaseThreadContext* const context = iOracle->RetrieveThreadContext();
  const ZorAutoBaseUtilities utilities(iOracle, context);
  const ZorBody* const body = iBody->GetBody(context);
  struct Side {  // a wall, with all its faces that go on into each other
    ZorListPtrZorFace Walls;
    int Convexity;
    double Radius, Length, Angle;
  };
  // One entry for each given edge of the face, holding the face on the other side of that edge.
  // Several entries may belong to one wall; they are merged below.
  std::map<const ZorFace*, std::vector<Side>> sidesOf;
  // Holds all given edges, also those skipped below, so that an edge missing here can be taken as
  // one over which a wall goes on.
  ZorCellIndex sharp;
  for (const auto& edge : iEdges) {
    sharp.Add(edge.Edge);
    const ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(edge.Edge, body);
    // A free border, or an edge where more than two faces meet, has no single face opposite.
    if (faces.Size() != 2) continue;
    const double angle = utilities.ComputeEdgeSharpnessAngle(edge.Edge, faces[1], faces[2]);
    // Each of the two faces sees the other as a wall: 3 - i turns 1 into 2 and 2 into 1.
    for (const int i : {1, 2})
      sidesOf[faces[i]].push_back({faces[3 - i], edge.Convexity, edge.Radius, edge.Edge->GetLength(), angle});
  }
  // Two sides are one wall if they share a face, or if some of their faces meet at an edge that is
  // not among the given ones. Sides of different convexity stay apart even then, as a pair needs
  // the same convexity on both sides.
  const auto isOneWall = [&](const Side& iFirst, const Side& iSecond) {
    if (iFirst.Convexity != iSecond.Convexity) return false;
    return std::ranges::any_of(iFirst.Walls, [&](const ZorFace* iWall) {
      const ZorListPtr<ZorCell> border = iWall->GetBoundary(1);
      return std::ranges::any_of(iSecond.Walls, [&](const ZorFace* iOther) {
        if (iWall == iOther) return true;
        ZorListPtr<ZorCell> common = iOther->GetBoundary(1);
        common.Intersect(border);
        return std::ranges::any_of(common, [&](const ZorCell* iEdge) { return sharp.Find(iEdge) == ZorCellIndex::Absent; });
      });
    });
  };
  for (ZorFace* const face : body->GetCells<ZorFace>()) {
    const auto found = sidesOf.find(face);
    // With fewer than two given edges there can't be a wall on either side.
    if (found == sidesOf.end() || found->second.size() < 2) continue;
    double length = 0;
    for (const Side& side : found->second) length += side.Length;
    // Spares looking at wide faces closely. On free surfaces the area takes long, too, and few of them come that far.
    auto isWide = [&, known = std::optional<bool>()]() mutable {
      // With width 4 and two edges of length 10 the limit is 4 * (20 + 8) = 112: a strip of 4 by
      // 10 has area 40 and goes on, a face of 20 by 10 has 200 and is wide. The answer is kept for
      // this face, so the area is computed once at most.
      if (!known) known = face->GetArea() > iWidth * (length + 2 * iWidth);
      return *known;
    };
    const int type = face->GetSurface()->GetTypeCode();
    const bool isAreaPlain = type == ZorType::Plane || type == ZorType::Cylinder;
    // On planes and cylinders the area is tested first. On other surfaces this waits until a pair
    // of walls has passed the cheaper tests.
    if (isAreaPlain && isWide()) continue;
    std::vector<Side> sides;
    // A copy, since merging lets it grow while the entries in the map stay as they were.
    for (Side side : found->second) {
      const auto goesOn = [&](const Side& iOther) { return isOneWall(side, iOther); };
      // The search starts again after each merge, because goesOn sees the grown side, which may
      // now reach further walls. If A and C are known and B goes on into both, B takes in first A
      // and then C, and one wall is left. Erasing also makes the old iterator invalid.
      for (auto known = std::ranges::find_if(sides, goesOn); known != sides.end(); known = std::ranges::find_if(sides, goesOn)) {
        side.Walls.Append(known->Walls);
        side.Length += known->Length;
        // The merged wall counts with the largest radius that one of its edges takes.
        side.Radius = std::max(side.Radius, known->Radius);
        sides.erase(known);
      }
      side.Walls.RemoveDuplicates();
      sides.push_back(side);
    }
    // Boxes are compared before any distance is measured. If the face sticks out of the wall's box
    // grown by iWidth, part of it is farther than iWidth from that wall, so the wall can't run
    // along all of it.
    std::erase_if(sides, [&](const Side& iSide) {
      ZorMathBox reach;
      for (const ZorFace* const wall : iSide.Walls) reach.AddInside(wall->GetBoundingBox());
      reach.Inflate(iWidth);
      return !reach.IsContaining(face->GetBoundingBox(), 0);
    });
    // These point into sides, which must not change from here on.
    const Side* best[2] = {};
    double longest = 0;
    for (const Side& first : sides)
      for (const Side& second : sides) {
        // Comparing addresses takes each pair once and no side with itself. The two angles
        // together must reach 120 degrees: 90 and 90 pass, 50 and 60 don't. Pairs no longer than
        // the best so far are left out before the costly tests.
        if (&first >= &second || first.Convexity != second.Convexity || first.Angle + second.Angle < 2 * ZorPI / 3 ||
            first.Length + second.Length <= longest)
          continue;
        const auto isBeside = [&](const ZorFace* iWall) {
          return std::ranges::any_of(second.Walls, [&](const ZorFace* iOther) {
            ZorListPtr<ZorCell> common = iOther->GetBoundary(1);
            common.Intersect(iWall->GetBoundary(1));
            return common.Size() > 0;
          });
        };
        // Walls that share an edge meet each other directly, so the face doesn't lie between them
        // as a strip.
        if (std::ranges::any_of(first.Walls, isBeside) || (!isAreaPlain && isWide())) continue;
        std::vector<ZorTemporary<ZorBody>> walls;
        for (const Side* const side : {&first, &second})
          walls.emplace_back(ZorPersistentUtilities::CreateBodyFromCellPack(side->Walls));
        // Radii of 2 and 3 give a width of 4.
        const double width = 2 * std::min(first.Radius, second.Radius);  // a wider one would round the other edge too much
        if (!IsNarrow(face, walls, width)) continue;
        // Set only after all tests, so that a longer pair which fails doesn't keep out a shorter
        // one that fits.
        longest = first.Length + second.Length;
        best[0] = &first;
        best[1] = &second;
      }
    const auto persistent = [&](const ZorListPtrZorFace& iFaces) {
      return ZorPersistentFace::GetPersistentFaces(iOracle->GetPersistentCellFactory(), iFaces);
    };
    // Still zero when no pair has passed; then the face gives no band.
    if (longest > 0)
      AddBand({{persistent(best[0]->Walls), persistent(best[1]->Walls)},
               persistent(face),
               2 * std::min(best[0]->Radius, best[1]->Radius)},
              ioBands);
  }
}

}  // namespace

// Whether the walls lean apart there, so that fillets along them don't end on one section with the one between them.
static bool IsWidening(const ZorAutoBaseLinearZone& iZone, int iEnd) {
  constexpr double smallestAngle = 0.01;
  // The first place is for side 1, the second for side -1.
  ZorMathVector tangents[2];  // the sides run in opposite ways
  for (const int side : {1, -1}) {
    ZorAutoBaseTrack* const track = iZone.GetSideTrack(side);
    ZorAutoBasePolyLineExtractTrack* const extract = track ? track->AsPolyLineExtractTrack() : nullptr;
    // The same end of the zone is at opposite ends of its two sides: for iEnd 1, side 1 is asked
    // at 1 and side -1 at -1. A side without such a track or tangent counts as widening.
    if (!extract || extract->GetEndTangent(side * iEnd, tangents[side > 0 ? 0 : 1]) != S_OK) return true;
  }
  // One tangent is turned round first, so parallel walls give an angle of 0 and not a half turn.
  return tangents[0].GetAngleTo(-tangents[1]) > smallestAngle;
}

void Fillet::OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones) {
  // This loop only clears end flags and sets none. It runs even if the rest can't be treated, but
  // then just the widening ends lose theirs.
  for (ZorAutoBaseZone* const zone : iZones)
    if (ZorAutoBaseLinearZone* const linear = zone->AsLinearZone())
      for (const int end : {1, -1})
        if (linear->GetEndFlag2(end) && (CanTreatRest() || IsWidening(*linear, end))) linear->SetEndFlag2(end, false);
  if (!CanTreatRest()) return;
  if (_Tool->UseBlendForLinearZones()) return SetSewsToBorders();  // the rest gets no blends
  // A fillet of one rim would take the room of a full round, or hold up that of the other rim where the wall between them turns
  // too tightly for it.
  std::vector<Band> bands;
  // Looks at the input body, as the zones are not built yet. Of these bands isInTheWay reads only
  // the closing faces.
  AddBandsBetween(FindRest(GetInputBody(false)), GetInputBody(false), 2 * _Tool->GetMaxRadius(), Oracle(), bands);
  // True for a support that has some tightly turning cylinders but doesn't consist of them alone.
  // With a maximum radius of 5 the limit is 5.005, so a cylinder of exactly that radius counts as
  // tight.
  const auto hasTightTurn = [&](const Support* iSupport) {
    const auto isTight = [&](const ZorFace* iFace) {
      const ZorSurface* const surface = iFace->GetSurface();
      // The type is tested first, because the cast holds only for a cylinder.
      return surface->GetTypeCode() == ZorType::Cylinder &&
             static_cast<const ZorQuadric*>(surface)->GetRadius() < 1.001 * _Tool->GetMaxRadius();
    };
    const ZorListPtrZorFace faces = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
        Oracle()->RetrieveThreadContext(), GetInputBody(false), iSupport->GetFaces());
    return std::ranges::any_of(faces, isTight) && !std::ranges::all_of(faces, isTight);
  };
  // Zones that aren't bitangent linear ones leave supports empty and are never in the way here.
  const auto isInTheWay = [&](ZorAutoBaseZone* iZone) {
    ZorListPtr<Support> supports;
    ZorListPtr<ZorAutoBaseTrack> tracks;
    if (iZone->AsLinearZone() && iZone->AsLinearZone()->AsBitangentLinearZone()) iZone->GetLaidDownTracks(tracks, supports);
    return std::ranges::any_of(supports, [&](Support* iSupport) {
      return hasTightTurn(iSupport) || std::ranges::any_of(bands, [&](const Band& iBand) {
               // Intersect changes its list, so it works on a copy and the band keeps its closing
               // faces.
               ZorListPtrZorPersistentFace common = iBand.Closing;
               common.Intersect(iSupport->GetFaces());
               return common.Size() > 0;
             });
    });
  };
  for (ZorAutoBaseZone* const zone : iZones) {
    // Fillet hard zones start a group as well as zones in the way. The whole connected group is
    // deactivated, not just the zone that gave the reason, since its members are built to meet
    // each other.
    if (!(zone->AsHardZone() && zone->AsHardZone()->AsFilletHardZone()) && !isInTheWay(zone)) continue;
    ZorListPtrZorAutoBaseZone connected;  // none for one that was reached before
    zone->GetConnectedZones(connected, false);
    for (ZorAutoBaseZone* const other : connected) other->SetDeactivated(true);
  }
  // The marks tell zones already reached from new ones during the loop above. They are cleared at
  // the end, for all zones, so that a later walk starts fresh.
  for (ZorAutoBaseZone* const zone : iZones) zone->SetMark(false);
}

double Fillet::MeasureSharpEdges(const ZorBody* iBody) const {
  ZorListPtrZorEdge edges;
  ZorAutoBaseUtilities(Oracle(), Oracle()->RetrieveThreadContext()).CountSharpEdges(iBody, &edges);
  return ZorAutoBaseUtilities::MeasureLength(edges);
}

// Each takes as long again as the first one, and hardly wins an edge on a large solid.
bool Fillet::IsWorthOtherWays(const ZorBody& iBody) {
  constexpr int fewFaces = 32;
  // 32 faces are still few, 33 are not.
  return iBody.GetCells(2).Size() <= fewFaces;
}

// Also between new faces: a strip that stops has sharp borders there.
void Fillet::FindUntreated(ZorListPtrZorEdge& oEdges) const {
  // On this return and on the one for large closed inputs the list stays as the caller gave it.
  if (!CanTreatRest()) return;
  // Before there is a result the input itself is examined.
  const ZorPersistentBody* const body = GetResultBody() ? GetResultBody() : GetInputBody(false);
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  if (IsClosedInputWithoutFreeBorders() && !IsWorthOtherWays(*GetInputBody(false)->GetBody(context))) return;
  ZorAutoBaseUtilities(Oracle(), context).CountSharpEdges(body->GetBody(context), &oEdges);
}

// Needs the zones and, from an earlier call, _FacesInStrips once the strips are made. Before that
// it works out _FacesInStrips itself and rounds only the narrow faces outside them; a later call
// takes those inside.
void Fillet::RoundNarrowPlaces(ZorPersistentCellsJournal* ioJournal) {
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  TemporaryCornerBody withCorners;  // of one place, until that is round
  // The corner body comes first, then the last result, then the input. It has to be asked each
  // time: after a fillet, faces and edges found in the body before no longer belong to the current
  // one.
  const auto getStart = [&] { return withCorners ? withCorners.get() : GetResultBody() ? GetResultBody() : GetInputBody(false); };
  const auto findFaces = [&](const ZorListPtrZorPersistentFace& iFaces) {
    return ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, getStart(), iFaces);
  };
  const double width = 2 * _Tool->GetMaxRadius();
  const std::vector<RestEdge> rest = FindRest(getStart());
  std::vector<Band> bands = FindBands(GetZones(), width);
  for (Band& band : bands) {
    // A band from a zone starts with the full width. Here it shrinks to the smallest ball of the
    // edges between its closing faces and its walls: with a maximum radius of 3 it starts at 6,
    // and an edge that takes only 2 brings it down to 4.
    const ZorListPtrZorFace closing = findFaces(band.Closing), walls[2] = {findFaces(band.Walls[0]), findFaces(band.Walls[1])};
    for (const RestEdge& edge : rest) {
      const ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(edge.Edge, getStart()->GetBody(context));
      const auto isBeside = [&](const ZorListPtrZorFace& iFaces) {
        return std::ranges::any_of(faces, [&](ZorFace* iFace) { return iFaces.Locate(iFace) > 0; });
      };
      if (isBeside(closing) && (isBeside(walls[0]) || isBeside(walls[1]))) band.Width = std::min(band.Width, 2 * edge.Radius);
    }
  }
  // Added after the zones' bands, so where both find the same walls the width settled above stays
  // and only closing faces are added.
  AddBandsBetween(rest, getStart(), width, Oracle(), bands);
  // A full round over a face beside kept ones, or over one that goes on smoothly from it, would trim these.
  const auto removeBesideKept = [&](ZorListPtrZorFace& ioClosing) {
    const ZorListPtrZorFace kept = findFaces(_Tool->GetUntouchedFaces());
    if (kept.Size() == 0) return;
    ZorBody* const body = getStart()->GetBody(context);
    const auto isBesideKept = [&](const ZorFace* iFace) {
      return std::ranges::any_of(iFace->GetBoundary(0), [&](const ZorCell* iVertex) {
        ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(iVertex, body);
        faces.Intersect(kept);
        return faces.Size() > 0;
      });
    };
    ZorListPtrZorFace beside, joined;
    for (ZorFace* const face : ioClosing)
      if (isBesideKept(face)) beside.Append(face);
    if (beside.Size() == 0) return;
    ZorAutoBaseUtilities(Oracle(), Oracle()->RetrieveThreadContext()).PropagateFaceList(beside, body, joined);
    ioClosing.Remove(beside);
    ioClosing.Remove(joined);
  };
  const auto findClosing = [&](const Band& iBand) {
    // Looked up on every call, as the body may have changed since the last one.
    const ZorListPtrZorFace inStrips = findFaces(_FacesInStrips);
    std::vector<ZorTemporary<ZorBody>> walls;
    // A wall with no faces left gives no body. Then there are fewer than two and no closing face
    // is accepted.
    for (const ZorListPtrZorPersistentFace& wall : iBand.Walls)
      if (const ZorListPtrZorFace faces = findFaces(wall); faces.Size() > 0)
        walls.emplace_back(ZorPersistentUtilities::CreateBodyFromCellPack(faces));
    ZorListPtrZorFace closing;
    // Before the strips are made this takes faces outside them, afterwards faces inside them. The
    // width is tested again because an earlier round may have cut back a wall or the face.
    for (ZorFace* const face : findFaces(iBand.Closing))
      if (walls.size() == 2 && (inStrips.Locate(face) > 0) == _AreStripsMade && IsNarrow(face, walls, iBand.Width))
        closing.Append(face);
    removeBesideKept(closing);
    return closing;
  };
  if (!_AreStripsMade) {
    // Must be empty first: findClosing then returns every narrow face, whether it will lie in a
    // strip or not, and ZorFindFacesInStrips needs them all.
    _FacesInStrips = {};
    ZorListPtrZorFace narrow;
    for (const Band& band : bands) narrow.Append(findClosing(band));
    std::vector<ZorEdgeOfBall> balls;
    for (const RestEdge& edge : rest) balls.push_back({edge.Edge, edge.Radius});
    _FacesInStrips = ZorPersistentFace::GetPersistentFaces(Oracle()->GetPersistentCellFactory(),
                                                           ZorFindFacesInStrips(*getStart()->GetBody(context), balls, narrow));
  }
  // Where one of them ends at the next the ball goes round the corner on a fillet.
  std::pair<const ZorPersistentBody*, std::vector<RestEdge>> left{getStart(), rest};
  // A corner is a remaining edge whose faces are all closing faces of the same band. The edges are
  // found again only when the body has changed since the last search.
  const auto findCorners = [&](const ZorListPtrZorFace& iClosing) {
    if (left.first != getStart()) left = {getStart(), FindRest(getStart())};
    std::vector<RestEdge> corners;
    for (const RestEdge& edge : left.second)
      if (std::ranges::all_of(ZorTopTools::GetBorderedFaces(edge.Edge, getStart()->GetBody(context)),
                              [&](ZorFace* iFace) { return iClosing.Locate(iFace) > 0; }))
        corners.push_back(edge);
    return corners;
  };
  const auto round = [&](const std::vector<std::unique_ptr<ZorDynRemoveFaceFilletRibbon>>& iRibbons) {
    const auto append = [&](ZorDynAdvancedFillet& ioFillet) {
      for (const auto& ribbon : iRibbons) ioFillet.Append(ribbon.get());
    };
    // The journal holds cells of earlier steps too. Taking those away leaves the cells of this
    // fillet for _FullRounds.
    ZorListPtrZorPersistentCell before, created;
    ioJournal->GetAllCreatedCells(before);
    ZorPersistentBody* const rounded = RunFillet(getStart(), append, "ZorDynSolidFillet", nullptr, ioJournal);
    // A failed fillet leaves the result and _FullRounds as they were, so the caller can try
    // another way.
    if (!rounded) return false;
    ioJournal->GetAllCreatedCells(created);
    created.Remove(before);
    _FullRounds.Append(created);
    SetResultBody(rounded);
    return true;
  };
  const auto addRibbon = [&](const Band& iBand, const ZorListPtrZorFace& iClosing,
                             std::vector<std::unique_ptr<ZorDynRemoveFaceFilletRibbon>>& ioRibbons) {
    // A band that has lost a wall or its closing faces adds nothing to the list.
    const ZorListPtrZorFace first = findFaces(iBand.Walls[0]), second = findFaces(iBand.Walls[1]);
    if (first.Size() > 0 && second.Size() > 0 && iClosing.Size() > 0)
      ioRibbons.push_back(std::make_unique<ZorDynRemoveFaceFilletRibbon>(first, second, iClosing));
  };
  // Most places know nothing of each other: one fillet goes over all that it can do at once. The others are done one by one.
  std::vector<std::unique_ptr<ZorDynRemoveFaceFilletRibbon>> apart;
  // A face that two bands claim goes to the first one, since one fillet can't remove it twice. The
  // second band gets its turn in the loop below.
  ZorListPtrZorFace taken;
  for (const Band& band : bands) {
    const ZorListPtrZorFace closing = findClosing(band);
    if (std::ranges::any_of(closing, [&](ZorFace* iFace) { return taken.Locate(iFace) > 0; }) || !findCorners(closing).empty())
      continue;
    taken.Append(closing);
    addRibbon(band, closing, apart);
  }
  // A single place is left to the loop below, which would do the same. If this fillet fails, its
  // places still have their closing faces and are tried there one by one; if it succeeds, the
  // faces it replaced are no longer found.
  if (apart.size() > 1) round(apart);
  // Counts by index and asks for the size each time, because bands may grow inside the loop.
  for (std::size_t i = 0; i < bands.size(); ++i) {
    // A copy, as a reference would dangle once push_back moves the elements.
    const Band band = bands[i];
    ZorListPtrZorFace closing = findClosing(band);
    if (closing.Size() == 0) continue;
    const std::vector<RestEdge> corners = findCorners(closing);
    // Counted before the corners are rounded, to see later whether their fillets have used up a
    // whole closing face.
    const int narrow = findFaces(band.Closing).Size();
    if (!corners.empty()) withCorners.reset(RoundRest(getStart(), corners, "ZorDynSolidFillet", nullptr, ioJournal));
    if (withCorners) {
      // The faces found above belong to the body without corner fillets, so they are looked up
      // again in the new one.
      closing = findClosing(band);
      ZorListPtrZorFace walls = findFaces(band.Walls[0]);
      walls.Append(findFaces(band.Walls[1]));
      // Kept apart from closing, which grows in the loop. Otherwise a fillet just added would
      // count as a flat face and draw in its neighbours.
      const ZorListPtrZorFace flat = closing;
      const ZorBody* const body = getStart()->GetBody(context);
      for (ZorFace* const face : body->GetCells<ZorFace>()) {
        ZorListPtrZorFace beside;
        for (ZorCell* const edge : face->GetBoundary(1))
          beside.Append(ZorTopTools::GetBorderedFaces(static_cast<ZorEdge*>(edge), body));
        beside.RemoveDuplicates();
        beside.Intersect(flat);
        // A new face that borders at least two flat ones is the fillet of a corner between them.
        // It must go with them, or the full round would stop at it.
        if (beside.Size() > 1 && !flat.Locate(face) && !walls.Locate(face)) closing.Append(face);
      }
    }
    std::vector<std::unique_ptr<ZorDynRemoveFaceFilletRibbon>> ribbon;
    addRibbon(band, closing, ribbon);
    const bool isRound = !ribbon.empty() && round(ribbon);
    // Alone the fillets of corners may stay, but not in the place of a whole face: its other edges would have no room.
    if (!isRound && withCorners && findFaces(band.Closing).Size() == narrow) SetResultBody(withCorners.release());
    // Needed after success too: getStart prefers this body, so the result of the round would not
    // be seen while it is still held.
    withCorners.reset();
    if (!isRound) continue;
    // Both ends of a tube close it, but one full round goes over only one of them.
    if (const int open = findClosing(band).Size(); open > 0 && open < closing.Size()) bands.push_back(band);
  }
}
