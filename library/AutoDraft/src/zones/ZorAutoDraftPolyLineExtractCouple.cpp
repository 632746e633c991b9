/*
 * Gathers what a strip needs to know from the two facing polylines of a zone. ComputeCoupleData
 * looks at how the line on each side ends, which tells the side to draft from the ground that
 * stops the strip, and then measures the heights between facing points. Subclasses supply the
 * search for the faces to draft and the matching ribbon. CreateZone later wraps the couple in a
 * linear zone with a cut ribbon, and the ribbon reads its data back through that zone.
 */
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"

#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftPartingFittedTrack.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftRibbonDrafter.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"

using Couple = ZorAutoDraftPolyLineExtractCouple;
using NeutralPolyLineExtractCouple = ZorAutoDraftNeutralPolyLineExtractCouple;
using ReflectPolyLineExtractCouple = ZorAutoDraftReflectPolyLineExtractCouple;
using SlaveNeutralPolyLineExtractCouple = ZorAutoDraftSlaveNeutralPolyLineExtractCouple;
using Extract = ZorAutoBasePolyLineExtract;

// _SupportBody is left alone, since it may belong to the support; the body built here is the one
// to remove.
Couple::~ZorAutoDraftPolyLineExtractCouple() {
  if (_OwnedSupportBody) Oracle()->GetPersistentCellFactory()->RemoveBody(_OwnedSupportBody);
}
Couple* Couple::AsDraftExtractCouple() { return this; }
NeutralPolyLineExtractCouple* Couple::AsNeutralExtractCouple() { return nullptr; }
ReflectPolyLineExtractCouple* Couple::AsReflectExtractCouple() { return nullptr; }
SlaveNeutralPolyLineExtractCouple* Couple::AsSlaveNeutralExtractCouple() { return nullptr; }

// The last point of each side decides its role. If side -1 ends by collision and side 1 on a sharp
// edge, the ground comes from -1 and _DraftSide becomes 1. Should both sides be of the drafted
// sort, side 1 overwrites what -1 set. A missing extract or point ends the work before the
// heights.
void Couple::ComputeCoupleData() {
  for (const int side : {-1, 1}) {
    Extract* const extract = GetExtract(side);
    const ZorAutoBasePolyPoint* const last = extract ? extract->GetExtremity(1) : nullptr;
    if (!AreThere(last)) return;
    switch (last->GetDraftType()) {
      case DraftLimitByAngle:
      case DraftLimitOnSharpEdge:
        _DraftSupport = extract->GetSupport();
        _DraftSide = side;
        ComputeFacesToDraft(extract);
        break;
      case DraftLimitByCollision:
        ComputeSupportExtractBody(extract);
        break;
      default:
        break;
    }
  }
  ComputeHeights();
}

// The ground: the support of the line, and those that meet it at sharp edges under the line.
void Couple::ComputeSupportExtractBody(const Extract* iExtract) {
  ZorAutoBasePolyLineSupport* const support = iExtract->GetSupport();
  if (!AreThere(support)) return;
  // With this switch a couple accepts one ground: a second call finds _TwistFaces filled and gives
  // up.
  if (ZorAutoDraftRibbon::GetUntwistSwitch() == 2) {
    if (_TwistFaces.Size() > 0) return ZorQelnull();
    _TwistFaces = support->GetFaces();
  }
  ZorListPtr<ZorAutoBasePolyLineSupport> others;
  ZorListPtr<ZorAutoBasePolyPoint> points;
  iExtract->GetPolyPoints(points);
  for (const ZorAutoBasePolyPoint* const point : points) {
    const ZorAutoBaseUVWContextSet* const places = point ? point->GetUVWContextSet() : nullptr;
    if (!AreThere(places)) return;
    for (const ZorAutoBaseWContext& place : places->GetWContexts()) {
      const ZorAutoDraftPolyLineSupportEdge* const chain = ZorAutoDraftPolyLineSupportEdge::GetFromEdge(place.GetEdge());
      if (!chain || chain->ContainsEdge(place.GetEdge())) continue;
      for (ZorAutoDraftPolyLineSupport* const other : {chain->GetSupport(), chain->GetOppositeSupport()})
        if (other && other != support) others.Append(other);
    }
  }
  others.RemoveDuplicates();
  // With no neighbours the support's own extract body does, and it stays the support's property.
  // Otherwise a new body is cut from the joined faces and owned here.
  if (others.Size() == 0) {
    _SupportBody = support->GetPersistentExtractBody();
    return;
  }
  ZorListPtrZorPersistentCell faces = support->GetFaces();
  for (const ZorAutoBasePolyLineSupport* const other : others) faces.Append(ZorListPtrZorPersistentCell(other->GetFaces()));
  // A repeated computation would otherwise lose track of the body made by the previous one.
  if (_OwnedSupportBody) Oracle()->GetPersistentCellFactory()->RemoveBody(_OwnedSupportBody);
  _OwnedSupportBody = support->GetPersistentBody()->CreatePersistentExtractBody(Oracle()->RetrieveThreadContext(), faces);
  _SupportBody = _OwnedSupportBody;
  if (!_SupportBody) ZorQelnull();
}

// Visits each point of the extract with the points that face it. False when a point is missing.
template <class Visit>
bool Couple::VisitCouples(const Extract& iExtract, const Visit& iVisit) {
  // Positions count from 1. Couples of another kind are left out, and a point without any of this
  // kind is still visited, with an empty list. After a missing point the visits already made are
  // not undone.
  for (int position = 1; position <= iExtract.GetNbPolyPoints(); ++position) {
    ZorAutoBasePolyPoint* const point = iExtract.GetPolyPointAt(position);
    if (!AreThere(point)) return false;
    ZorListPtr<ZorAutoBasePolyPointCouple> alike, rest;
    point->SplitCouplesByKind(GetKind(), alike, rest);
    ZorListPtr<ZorAutoBasePolyPoint> others;
    for (const ZorAutoBasePolyPointCouple* const couple : alike) {
      others.Append(couple->GetOtherPoint(point));
      if (!others[others.Size()]) return false;
    }
    iVisit(*point, others);
  }
  return true;
}

static double SquareDistance(const ZorAutoBasePolyPoint& iFirst, const ZorAutoBasePolyPoint& iSecond) {
  ZorMathPoint first, second;
  iFirst.GetPoint(first);
  iSecond.GetPoint(second);
  return (second - first).SquareNorm();
}

namespace {

// Heights along surfaces are handed on at 95 percent of the measured distance, so a distance of 10
// becomes 9.5.
constexpr double HeightShare = 0.95;

// The points of a couple that lie on a sharp edge and on a turning face, as far as they are known.
class Anchors {
 public:
  void Note(const ZorAutoBasePolyPoint& iPoint) {
    if (iPoint.GetDraftType() == DraftLimitOnSharpEdge) _OnEdge = &iPoint;
    if (iPoint.GetDraftType() == DraftLimitByAngle) _OnFace = &iPoint;
  }
  // A sharp edge takes precedence over a turning face, so the curves of the edge hide the surfaces
  // of the face. An empty result is reported and still returned.
  ZorListPtrZorGeometry GetGeometries() const {
    ZorListPtrZorGeometry geometries;
    if (_OnEdge)
      _OnEdge->GetSupportGeometries(ZorType::Curve, geometries);
    else if (_OnFace)
      _OnFace->GetSupportGeometries(ZorType::Surface, geometries);
    if (geometries.Size() == 0) ZorQelOutput::GetOut() << "Zuw ZorAutoDraftPolyLineExtractCouple Problem 1\n";
    return geometries;
  }

 private:
  const ZorAutoBasePolyPoint *_OnEdge = nullptr, *_OnFace = nullptr;
};

// Square heights of a walk from surface to surface. An entry is written when the walk leaves its surface.
class HeightWalk {
 public:
  explicit HeightWalk(ZorAutomaticDraftContext::SurfaceHeights& ioHeights) : _Heights(ioHeights) {}

  // Values gather in _Highest and _Lowest while the walk stays on one surface. On a change the old
  // surface is stored first, and a surface met before starts from its stored entry, so returning
  // to it widens its range.
  void Go(ZorGeometry* iSurface, double iSquareHeight) {
    if (iSurface != _Current) {
      Store();
      _Current = iSurface;
      const int known = _Heights.Surfaces.Locate(iSurface);
      _Highest = known ? std::max(_Heights.Highest[known], iSquareHeight) : iSquareHeight;
      _Lowest = known ? std::min(_Heights.Lowest[known], iSquareHeight) : iSquareHeight;
      if (!known) _Heights.Surfaces.Append(iSurface);
    }
    _Highest = std::max(_Highest, iSquareHeight);
    _Lowest = std::min(_Lowest, iSquareHeight);
  }
  void Store() {
    if (!_Current) return;
    // A new surface joins Surfaces in Go but gets its heights here, so the height lists may lag by
    // one. With surfaces A and B and one height, B has place 2 > 1 and is appended; a place within
    // the list is merged instead.
    const int place = _Heights.Surfaces.Locate(_Current);
    if (place > _Heights.Highest.Size()) {
      _Heights.Highest.Append(_Highest);
      _Heights.Lowest.Append(_Lowest);
    } else {
      _Heights.Highest[place] = std::max(_Heights.Highest[place], _Highest);
      _Heights.Lowest[place] = std::min(_Heights.Lowest[place], _Lowest);
    }
  }

 private:
  ZorAutomaticDraftContext::SurfaceHeights& _Heights;
  ZorGeometry* _Current = nullptr;
  double _Highest = 0, _Lowest = 0;
};

}  // namespace

// Which heights the strip needs along each surface or edge that it hangs from.
void Couple::ComputeHeights() {
  const Extract* const extract = GetExtract(1);
  if (!AreThere(extract)) return;
  _SurfaceHeights = {};
  double largest = 0;
  const bool isComplete = VisitCouples(*extract, [&](const auto& point, const auto& others) {
    for (const ZorAutoBasePolyPoint* const other : others) largest = std::max(largest, SquareDistance(point, *other));
  });
  if (!isComplete) return;
  // Distances are compared as squares and the root is taken once. A largest square of 100 gives a
  // skin height of 11, a tenth more than the widest gap.
  _SkinHeight = 1.1 * std::sqrt(largest);
  static const int contextual = ZorMathDebug::_integerGetEnv("Hix_AUTODRAFT_CHEIGHT");
  // Without one of the untwist settings the skin height is the whole result, and the surface
  // heights stay empty.
  if (ZorAutoDraftRibbon::GetUntwistSwitch() != 1 && !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_Untwist_1)) return;
  if (contextual == 1 || Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_ContextualHeight))
    ComputeHeightsOfCouples(*extract);
  else
    ComputeHeightsOfPoints(*extract);
  if (_SurfaceHeights.Highest.Size() != _SurfaceHeights.Surfaces.Size())
    ZorQelOutput::GetOut() << "Zuw ZorAutoDraftPolyLineExtractCouple Problem 2\n";
}

void Couple::ComputeHeightsOfCouples(const Extract& iExtract) {
  HeightWalk walk(_SurfaceHeights);
  VisitCouples(iExtract, [&](const auto& point, const auto& others) {
    Anchors anchors;
    anchors.Note(point);
    for (const ZorAutoBasePolyPoint* const other : others) {
      anchors.Note(*other);
      // Each facing point counts by itself, so a surface can get different extremes. Squares of 16
      // and 25 end up as a lowest height of 0.95 * 4 = 3.8 and a highest of 0.95 * 5 = 4.75.
      for (ZorGeometry* const surface : anchors.GetGeometries()) walk.Go(surface, SquareDistance(point, *other));
    }
  });
  walk.Store();
  for (ZorRawColldouble* const heights : {&_SurfaceHeights.Highest, &_SurfaceHeights.Lowest})
    for (double& height : *heights) height = HeightShare * std::sqrt(height);
}

// The older way: one height for each point, without lowest ones.
void Couple::ComputeHeightsOfPoints(const Extract& iExtract) {
  HeightWalk walk(_SurfaceHeights);
  VisitCouples(iExtract, [&](const auto& point, const auto& others) {
    Anchors anchors;
    anchors.Note(point);
    double largest = 0;
    for (const ZorAutoBasePolyPoint* const other : others) {
      anchors.Note(*other);
      largest = std::max(largest, SquareDistance(point, *other));
    }
    // All facing points are noted before the anchors are asked, so one largest distance goes to
    // whatever edge or face the whole group knows.
    for (ZorGeometry* const surface : anchors.GetGeometries()) walk.Go(surface, largest);
  });
  // The last surface is still held by the walk, as storing otherwise happens on leaving one.
  walk.Store();
  for (double& height : _SurfaceHeights.Highest) height = HeightShare * std::sqrt(height);
  _SurfaceHeights.Lowest.Empty();
}

ZorAutoBaseLinearZone* Couple::CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects) {
  auto* const zone = new ZorAutoDraftLinearZone(Oracle());
  // The couple has to be set before CreateRibbon, because the ribbon's constructor asks the zone
  // for it.
  zone->SetExtractCouple(this);
  auto* const cutRibbon = new ZorAutoDraftCutRibbon(Oracle(), CreateRibbon(zone));
  zone->SetCutRibbon(cutRibbon);
  ioObjects.Append(cutRibbon);
  return zone;
}

NeutralPolyLineExtractCouple* NeutralPolyLineExtractCouple::AsNeutralExtractCouple() { return this; }
void NeutralPolyLineExtractCouple::ComputeFacesToDraft(Extract* iExtract) {
  if (!AreThere(iExtract)) return;
  ZorListPtr<ZorAutoBasePolyPoint> points;
  iExtract->GetPolyPoints(points);
  ZorAutoDraftRibbonDrafter(Oracle()).FindNeutralFaces(points, GetTool(), iExtract->GetSupport(), _FacesToDraft, _NeutralFaces,
                                                       _PropagatedEdges);
}
std::unique_ptr<ZorAutoDraftRibbon> NeutralPolyLineExtractCouple::CreateRibbon(ZorAutoDraftLinearZone* iZone) {
  return std::make_unique<ZorAutoDraftNeutralRibbon>(Oracle(), iZone);
}

ReflectPolyLineExtractCouple* ReflectPolyLineExtractCouple::AsReflectExtractCouple() { return this; }
// A reflect line has no neutral faces beside it, so the faces to draft are all that is looked for.
void ReflectPolyLineExtractCouple::ComputeFacesToDraft(Extract* iExtract) {
  if (!AreThere(iExtract)) return;
  ZorListPtr<ZorAutoBasePolyPoint> points;
  iExtract->GetPolyPoints(points);
  ZorAutoDraftRibbonDrafter(Oracle()).FindReflectFaces(points, GetTool(), _FacesToDraft);
}
std::unique_ptr<ZorAutoDraftRibbon> ReflectPolyLineExtractCouple::CreateRibbon(ZorAutoDraftLinearZone* iZone) {
  return std::make_unique<ZorAutoDraftReflectRibbon>(Oracle(), iZone);
}

SlaveNeutralPolyLineExtractCouple* SlaveNeutralPolyLineExtractCouple::AsSlaveNeutralExtractCouple() { return this; }
void SlaveNeutralPolyLineExtractCouple::ComputeFacesToDraft(Extract* iExtract) {
  if (!AreThere(iExtract)) return;
  ZorListPtr<ZorAutoBasePolyPoint> points;
  iExtract->GetPolyPoints(points);
  ZorAutoDraftRibbonDrafter(Oracle()).FindNeutralFaces(points, GetTool(), iExtract->GetSupport(), _FacesToDraft, _NeutralFaces,
                                                       _PropagatedEdges);
}
std::unique_ptr<ZorAutoDraftRibbon> SlaveNeutralPolyLineExtractCouple::CreateRibbon(ZorAutoDraftLinearZone* iZone) {
  return std::make_unique<ZorAutoDraftSlaveNeutralRibbon>(Oracle(), iZone);
}
// The zone's line on the parting is a track of its own, where the strip of the other side ends.
ZorAutoBaseLinearZone* SlaveNeutralPolyLineExtractCouple::CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects) {
  Extract* onParting = nullptr;
  // The wanted extract is the one whose support has side 0. The search starts at -1 and ends
  // without a result at a side that has no draft support.
  for (const int side : {-1, 1}) {
    Extract* const extract = GetExtract(side);
    ZorAutoBasePolyLineSupport* const support = extract ? extract->GetSupport() : nullptr;
    const ZorAutoDraftPolyLineSupport* const draftSupport = support ? support->AsDraftSupport() : nullptr;
    if (!draftSupport) break;
    if (draftSupport->GetSide() != 0) continue;
    onParting = extract;
    break;
  }
  // Tested before the zone is made, so that a failure adds nothing to ioObjects.
  if (!AreThere(onParting)) return nullptr;
  // The cast holds because Couple::CreateZone makes a ZorAutoDraftLinearZone.
  auto* const zone = static_cast<ZorAutoDraftLinearZone*>(Couple::CreateZone(ioObjects));
  auto* const track = new ZorAutoDraftPartingFittedTrack(Oracle(), onParting);
  track->SetLinearZone(zone);
  zone->SetPartingFittedTrack(track);
  ioObjects.Append(track);
  return zone;
}
