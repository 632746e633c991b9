/*
 * Finds where a linear zone is to be cut off at its ends and makes the bodies that do it. The
 * constructor starts a walk at the end of the line that the strip hangs from and goes inwards
 * until the ruling there clears the end of the opposite line. If no point does, a rescue may look
 * between the last point and the next one. The ruling and normal of the chosen stop then give the
 * cutting element, which the zone reads when it names its end tracks. Apart from that,
 * ComputeEndLimitingBody follows the line outside of the zone to make a limiting body there.
 */
#include "AutoDraft/ZorAutoDraftLinearZoneInit.h"

#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "DraftZoneTools.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"

using Init = ZorAutoDraftLinearZoneInit;
using LinearZoneInitConstructor = ZorAutoDraftLinearZoneInitConstructor;

namespace {

// The draft of a zone, as its ends see it.
struct DraftAngles {
  // The zone gives degrees; both angles are kept in radians from here on.
  explicit DraftAngles(const ZorAutoDraftLinearZone& iZone)
      : Draft(iZone.GetDraftAngle() * ZorDegreeToRadian),
        Stopping(iZone.GetStoppingAngle() * ZorDegreeToRadian),
        Mode(iZone.GetMode()) {
    iZone.GetPullingDirection(Pull);
  }
  // Gives the normal and the ruling of the draft at a point of the line, from the sine and cosine
  // of the draft angle. The result tells whether they could be computed.
  bool Lean(const ZorTopOracle* iOracle, const ZorMathPoint& iPoint, const ZorMathVector& iTangent, ZorMathVector& oNormal,
            ZorMathVector& oRuling) const {
    return ZorAutoDraftUtilities(const_cast<ZorTopOracle*>(iOracle))
        .ComputeDraftDirections(iPoint, iTangent, Pull, std::sin(Draft), std::cos(Draft), oNormal, oRuling, Mode);
  }
  double Draft, Stopping;
  int Mode;
  ZorMathVector Pull;
};

}  // namespace

Init* Init::AsDraftLinearZoneInit() { return this; }
void Init::CreateConstructor() {
  auto* const constructor = new LinearZoneInitConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

// Across the line where it goes on beyond the other end of the zone: as far as it stays on the same faces or edges.
void Init::ComputeEndLimitingBody(ZorBody*& oBody) {
  // With the switch off, the caller's oBody is left untouched; beyond this line an early return
  // leaves it null.
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1)) return;
  oBody = nullptr;
  const ZorAutoDraftLinearZone* const zone = GetLinearZone() ? GetLinearZone()->AsDraftLinearZone() : nullptr;
  const ZorAutoDraftPolyLineExtractCouple* const couple = zone ? zone->GetDraftCouple() : nullptr;
  if (!AreThere(couple) || couple->IsClosed()) return;
  const ZorAutoBasePolyLineExtract* const extract = couple->GetExtract(couple->GetDraftSide());
  // The end is counted along the extract, which turns with the side: end 1 on side -1 is end -1 of
  // the extract.
  const int end = couple->GetDraftSide() * GetEnd();
  ZorAutoBasePolyPoint* const first = extract ? extract->GetExtremity(-end) : nullptr;
  if (!AreThere(first) || !AreThere(first->GetUVWContextSet(), first->GetPolyLine())) return;
  ZorListPtrZorFace faces;
  ZorListPtrZorEdge edges;
  first->GetUVWContextSet()->GetFaces(faces);
  first->GetUVWContextSet()->GetEdges(edges);
  // Compares with the first point and not with the one before, so the walk can't drift from face
  // to face. On a sharp edge a common edge is needed, elsewhere a common face.
  const auto isOnTheSame = [&](const ZorAutoBasePolyPoint& point) {
    if (point.GetDraftType() != first->GetDraftType()) return false;
    ZorListPtrZorFace ofPoint;
    ZorListPtrZorEdge edgesOfPoint;
    point.GetUVWContextSet()->GetFaces(ofPoint);
    point.GetUVWContextSet()->GetEdges(edgesOfPoint);
    ofPoint.Intersect(faces);
    edgesOfPoint.Intersect(edges);
    return point.GetDraftType() == DraftLimitOnSharpEdge ? edgesOfPoint.Size() > 0 : ofPoint.Size() > 0;
  };
  ZorAutoBasePolyPoint* current = first;
  // Bounded by the number of points, so that a polyline that closes on itself can't keep the loop
  // running.
  for (int steps = first->GetPolyLine()->GetNbPolyPoints(); steps > 0; --steps) {
    ZorAutoBasePolyPoint* const next = first->GetPolyLine()->GetNeighbourPoint(current, -end);
    if (!next) break;
    // A missing context gives up without a body, whereas the breaks around it keep the last good
    // point.
    if (!AreThere(next->GetUVWContextSet())) return;
    if (!isOnTheSame(*next)) break;
    current = next;
    // A point that belongs to a couple or is marked still counts as reached, but the line isn't
    // followed past it.
    if (next->GetNbCouples() > 0 || next->IsDraftMarked()) break;
  }
  ZorMathVector tangent, normal(1, 0, 0), ruling(1, 0, 0);
  if (!current->ComputeTangentDirection(tangent, end)) return;
  ZorMathPoint place;
  current->GetPoint(place);
  DraftAngles(*zone).Lean(Oracle(), place, tangent, normal, ruling);
  oBody = ZorAutoDraftUtilities(Oracle()).ComputeLimitingElement(place, ruling, normal, static_cast<short>(-end));
}

const char* LinearZoneInitConstructor::GetClassNameW() const { return "ZorAutoBaseLinearZoneInitConstructor"; }
void LinearZoneInitConstructor::SetBuildableObject(Init* iInit) {
  ZorAutoBaseLinearZoneInitConstructor::SetBuildableObject(iInit);
  _DraftInit = iInit;
}
void LinearZoneInitConstructor::SetExpectations() {
  ZorAutoBaseLinearZoneInitConstructor::SetExpectations();
  if (!_DraftInit || !_DraftInit->GetLinearZone() || !_DraftInit->GetLinearZone()->AsDraftLinearZone()) ZorQelnull();
}
void LinearZoneInitConstructor::Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) {
  if (BuildInit())
    SetBuilt();
  else
    SetFailure();
}

// Along the line that the strip hangs from, from its end inwards to where a ruling stays clear of the other line's end.
class LinearZoneInitConstructor::Walk {
 public:
  // Evaluate fills in the rest from Place and Tangent. A Separation still at -1 lies below the
  // tolerance, so a walk that found nothing usable is sent to the rescue.
  struct Stop {
    ZorMathPoint Place;
    ZorMathVector Tangent, Normal, Ruling;
    double Steepness = 0;    // cosine between the line and the pulling direction
    double Separation = -1;  // how far the other line's end stays behind
  };

  // The extract is kept by reference and has to outlive the walk.
  Walk(const LinearZoneInitConstructor& iConstructor, const ZorAutoDraftLinearZone& iZone,
       const ZorAutoBasePolyLineExtract& iExtract, const ZorMathPoint& iOtherEnd, int iEnd)
      : _Oracle(iConstructor.Oracle()), _Angles(iZone), _Extract(iExtract), _OtherEnd(iOtherEnd), _End(iEnd) {}

  // The point where it stopped; null when one is missing.
  ZorAutoBasePolyPoint* Run();
  // For both rescues false means that data is missing. True doesn't promise a better stop: it is
  // also returned when the old one is left as it was.
  bool RescueOnEdge(ZorAutoBasePolyPoint* iPoint);
  bool RescueOnFace(ZorAutoBasePolyPoint* iPoint);

  const Stop& GetStop() const { return _Stop; }
  // Speaks of the last point visited, not of the stop, which may come from an earlier point. A
  // successful rescue sets it to true.
  bool IsLastValid() const { return _IsLastValid; }
  double GetStoppingCosine() const { return std::cos(_Angles.Stopping); }

 private:
  bool Evaluate(Stop& ioStop) const {
    if (!_Angles.Lean(_Oracle, ioStop.Place, ioStop.Tangent, ioStop.Normal, ioStop.Ruling)) return false;
    // Ruling and normal span the cutting plane, and their cross product points across it. With
    // ruling (0, 0, -1) and normal (0, 1, 0) that is (1, 0, 0); for end 1, another end in
    // direction (0.6, 0, -0.8) gives 0.6 and is clear, one in direction (-0.6, 0, -0.8) gives -0.6
    // and isn't.
    ioStop.Separation = _End * (ZorMathDirection(_OtherEnd - ioStop.Place) * (ioStop.Ruling ^ ioStop.Normal));
    ioStop.Steepness = -_End * _Angles.Mode * (ioStop.Tangent * _Angles.Pull);
    return true;
  }
  double GetSlopeOnEdge(const ZorAutoBasePolyPoint& iPoint) const;
  bool IsBesideLine(const ZorAutoBasePolyPoint& iPoint) const;
  // Against the end, which means inwards, the same way as Run goes.
  ZorAutoBasePolyPoint* GetNext(const ZorAutoBasePolyPoint* iPoint) const { return iPoint->GetNeighbour(-_End); }

  const ZorTopOracle* _Oracle;
  DraftAngles _Angles;
  const ZorAutoBasePolyLineExtract& _Extract;
  ZorMathPoint _OtherEnd;
  int _End;  // of the extract
  Stop _Stop;
  bool _IsLastValid = false;
};

// How much the faces at an edge rise against the pulling direction, at most.
double LinearZoneInitConstructor::Walk::GetSlopeOnEdge(const ZorAutoBasePolyPoint& iPoint) const {
  ZorMathVector normal;
  iPoint.GetNormal(normal);
  // Starts from the point's own normal and skips the first context in the loop. Products of -0.2
  // and 0.5 with the pulling direction are slopes of 0.2 and -0.5, so 0.2 is returned.
  double slope = -(ZorMathDirection(normal) * _Angles.Pull);
  bool isFirst = true;
  for (const ZorAutoBaseUVContext& place : iPoint.GetUVWContextSet()->GetUVContexts())
    if (!std::exchange(isFirst, false) && place.GetNormal(normal) == S_OK) slope = std::max(slope, -(normal * _Angles.Pull));
  return slope;
}

// Where a face comes to a tip, the line on it that leans by the angle is rounded off.
bool LinearZoneInitConstructor::Walk::IsBesideLine(const ZorAutoBasePolyPoint& iPoint) const {
  // For a draft of 30 degrees the sine is 0.5: a product of 0.48 is off by 0.02 and the point is
  // skipped, 0.495 is off by 0.005 and it stays.
  constexpr double most = 0.01;  // of a sine
  ZorMathVector normal;
  if (iPoint.GetDraftType() != DraftLimitByAngle) return false;
  iPoint.GetNormal(normal);
  return std::abs(std::abs(ZorMathDirection(normal) * _Angles.Pull) - std::sin(_Angles.Draft)) > most;
}

// Goes from the end to the middle and takes the first point that is clear of the other end, level
// enough against the stopping angle and far enough from where the line became level. On a sharp
// edge the faces must also rise by more than the stopping angle.
ZorAutoBasePolyPoint* LinearZoneInitConstructor::Walk::Run() {
  const double smallest = _Oracle->Tolerance().Angle(), reach = 100 * _Oracle->Tolerance().Length();
  const double stoppingCosine = GetStoppingCosine(), stoppingSine = std::sin(_Angles.Stopping);
  const bool knowsEdges = _Oracle->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors);
  // Without the switch the distance doesn't matter. With it, the first level point itself can't be
  // taken, as its distance is 0; once the reach is passed, the flag stays set.
  bool isFar = !_Oracle->IsSwitchActive(ZorQelVersionLevel_AutoDraft_NeutralReflectCriticalPoint);
  std::optional<ZorMathPoint> firstLevel;  // where the line has turned away from the pulling direction
  std::optional<Stop> fallback;
  const int count = _Extract.GetNbPolyPoints(), half = count / 2;
  // With 5 points, end 1 visits 5, 4 and 3 and end -1 visits 1 and 2, so the two ends don't share
  // a point. A single point is visited from both.
  const int steps = std::max(1, _End > 0 ? count - half : half);
  ZorAutoBasePolyPoint* point = nullptr;
  bool isFound = false;
  for (int step = 0; step < steps && !isFound; ++step) {
    point = _Extract.GetPolyPointAt(_End > 0 ? count - step : 1 + step);
    if (!AreThere(point)) return nullptr;
    Stop stop;
    point->GetPoint(stop.Place);
    _IsLastValid = point->ComputeTangentDirection(stop.Tangent) && Evaluate(stop);
    // Such a point leaves the stop of an earlier one in place and has no part in finding the first
    // level point.
    if (!_IsLastValid || IsBesideLine(*point)) continue;
    // Stored before the tests, so that without a match or fallback the stop is the innermost
    // usable point.
    _Stop = stop;
    const bool isOnEdge = knowsEdges && point->GetDraftType() == DraftLimitOnSharpEdge;
    if (isOnEdge && !AreThere(point->GetUVWContextSet())) return nullptr;
    const bool isLevel = stop.Steepness < stoppingCosine;
    if (isLevel && !firstLevel) firstLevel = stop.Place;
    isFar = isFar || (firstLevel && stop.Place.DistanceTo(*firstLevel) > reach);
    if (stop.Separation < smallest || !isLevel || !isFar) continue;
    // The first point that fails at most the slope test on an edge; it is preferred to the
    // innermost one if the walk finds nothing better.
    if (!fallback) fallback = stop;
    isFound = !isOnEdge || GetSlopeOnEdge(*point) > stoppingSine;
  }
  if (!isFound && fallback) _Stop = *fallback;
  // This is the last point visited, even when the stop was taken from the fallback further out.
  return point;
}

// A little before the middle of the edge that the last point shares with the next one.
bool LinearZoneInitConstructor::Walk::RescueOnEdge(ZorAutoBasePolyPoint* iPoint) {
  const ZorAutoBasePolyPoint* const next = GetNext(iPoint);
  const ZorAutoBaseUVWContextSet *const places = iPoint->GetUVWContextSet(), *const nextPlaces =
                                                                                 next ? next->GetUVWContextSet() : nullptr;
  if (!AreThere(places, nextPlaces)) return false;
  const ZorAutoBaseWContext *from = nullptr, *to = nullptr;
  for (const ZorAutoBaseWContext& place : places->GetWContexts())
    for (const ZorAutoBaseWContext& other : nextPlaces->GetWContexts()) {
      if (place.GetEdge() != other.GetEdge()) continue;
      // A second pair on a common edge makes the choice ambiguous, so the stop is left alone.
      if (from) return true;
      from = &place;
      to = &other;
    }
  const double resolution = _Extract.Oracle()->RetrieveThreadContext()->GetFactory()->GetResolution();
  // The shift below takes 2 resolutions from the middle, so a span of 4 or less has no room for
  // it.
  if (!from || std::abs(from->GetW() - to->GetW()) <= 4 * resolution) return true;
  const ZorEdgeCurve* const curve = from->GetEdge()->GetEdgeCurve();
  // Shifted towards the last point: from 10 to 20 with a resolution of 0.001 it is 14.998, from 20
  // to 10 it is 15.002.
  const double param = (from->GetW() + to->GetW()) / 2 + 2 * resolution * (from->GetW() > to->GetW() ? 1 : -1);
  const ZorCrvEvalLocal local =
      curve->Eval(curve->CreateParam(param), ZorCrvEvalCommand::EvalPoint | ZorCrvEvalCommand::EvalFirstDerivative);
  Stop stop;
  stop.Place = local.Point;
  // The curve may run against the line, so its derivative is turned to agree with the tangent of
  // the present stop.
  stop.Tangent = ZorMathDirection(local.First * _Stop.Tangent < 0 ? -local.First : local.First);
  // The new place is taken only if it separates at least as well as the old one.
  if (!Evaluate(stop) || stop.Separation < _Stop.Separation) return true;
  stop.Steepness = -_End * (stop.Tangent * _Angles.Pull);
  _Stop = stop;
  _IsLastValid = true;
  return true;
}

// The older way for lines inside of a face: beside the other line's end, if that lies before the next point.
bool LinearZoneInitConstructor::Walk::RescueOnFace(ZorAutoBasePolyPoint* iPoint) {
  const ZorAutoBasePolyPoint* const next = GetNext(iPoint);
  if (!AreThere(next) || !AreThere(iPoint->GetUVWContextSet())) return false;
  const auto contexts = iPoint->GetUVWContextSet()->GetUVContexts();
  // More than one context means that the point isn't inside of a single face, and this way doesn't
  // apply.
  if (contexts.size() != 1) return true;
  ZorGeoFactory* const factory = _Oracle->RetrieveThreadContext()->GetFactory();
  ZorMathPoint from, to;
  iPoint->GetPoint(from);
  next->GetPoint(to);
  const ZorMathDirection along(to - from);
  // The other end is projected on the chord and passed by 2 resolutions. From (0, 0, 0) to (10, 0,
  // 0), with the other end at (4, 3, 0) and a resolution of 0.001, this is x = 4.002.
  const ZorMathPoint wanted = from + along * ((_OtherEnd - from) * along + 2 * factory->GetResolution());
  ZorSurface* const surface = contexts[0].GetGeometry();
  const std::unique_ptr<ZorInclusionPtSur> inclusion(
      ZorCreateInclusion(factory, _Oracle->GetSoftwareConfiguration(), wanted, surface, 0.05, 1, 0));
  if (!AreThere(inclusion.get())) return false;
  // The place has to have one single counterpart on the surface.
  if (inclusion->GetNumberOfPoints() != 1) return true;
  const ZorMathPoint found = surface->EvalPoint(inclusion->GetParam());
  const double share = (found - to) * (from - to);
  ZorMathDirection normal;
  // On a chord of length 10, a point found at 4.002 has a share of 59.98, between 0 and 100, and
  // is taken; one at 12 has -20 and lies past the next point.
  if (share <= 0 || share >= (from - to).SquareNorm() || !surface->GetNormal(inclusion->GetParam(), normal)) return true;
  _Stop.Place = found;
  _Stop.Normal = normal;
  // Computed directly from the surface normal instead of through Lean; at an angle of 0 it is the
  // reversed pulling direction.
  _Stop.Ruling = ZorMathDirection(normal * std::sin(_Angles.Draft) - _Angles.Pull);
  _Stop.Tangent = along;
  _Stop.Separation = _End * (ZorMathDirection(_OtherEnd - found) * (_Stop.Ruling ^ _Stop.Normal));
  _Stop.Steepness = -_End * (along * _Angles.Pull);
  _IsLastValid = true;
  return true;
}

// Success doesn't imply a cutting element: closed lines and free ends return true without one. The
// zone leaves out the end track in that case.
bool LinearZoneInitConstructor::BuildInit() {
  ZorAutoBaseLinearZone* const zone = _DraftInit ? _DraftInit->GetLinearZone() : nullptr;
  ZorAutoBasePolyLineExtractCouple* const couple = zone ? zone->GetExtractCouple() : nullptr;
  if (!AreThere(couple)) return false;
  if (couple->IsClosed()) return true;
  const ZorAutoBaseLinkTrack* const link = zone->GetEndLinkTrack(_DraftInit->GetEnd());
  ZorAutoDraftLinearZone* const draftZone = zone->AsDraftLinearZone();
  if (!AreThere(link, draftZone)) return false;
  if (!link->GetOppositeTrack() && !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors)) return true;

  const int side = draftZone->GetDraftSide(), end = side * _DraftInit->GetEnd();
  if (side == 0) return false;
  // The rule of side times end, applied to the opposite side, gives -end, so both extremities lie
  // at the same end of the zone.
  const ZorAutoBasePolyLineExtract *const own = couple->GetExtract(side), *const other = couple->GetExtract(-side);
  ZorAutoBasePolyPoint *const ownEnd = own ? own->GetExtremity(end) : nullptr, *const otherEnd =
                                                                                   other ? other->GetExtremity(-end) : nullptr;
  if (!AreThere(ownEnd, otherEnd)) return false;
  // Nothing lies opposite, so the line's own extremity is the limit and no walk is needed.
  if (!link->GetOppositeTrack()) {
    _DraftInit->SetLimitingPolyPoint(ownEnd);
    return true;
  }
  ZorMathPoint otherPlace;
  otherEnd->GetPoint(otherPlace);
  Walk walk(*this, *draftZone, *own, otherPlace, end);
  ZorAutoBasePolyPoint* const last = walk.Run();
  if (!last) return false;
  // Recorded before the rescue, which may move the stop but not this point.
  _DraftInit->SetLimitingPolyPoint(last);
  // Neutral couples look along the shared edge. The others look on the face, and only while the
  // R19SP1 switch is off; with it on they keep the stop of the walk.
  if (walk.GetStop().Separation < Oracle()->Tolerance().Angle()) {
    const bool isNeutral = draftZone->GetDraftCouple() && draftZone->GetDraftCouple()->AsNeutralExtractCouple();
    if (isNeutral && !walk.RescueOnEdge(last)) return false;
    if (!isNeutral && !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1) && !walk.RescueOnFace(last)) return false;
  }
  // Checked after the rescue, since a rescue can make up for a last point that couldn't be
  // evaluated.
  if (!walk.IsLastValid()) return false;

  const Walk::Stop& stop = walk.GetStop();
  ZorBody* const element =
      ZorAutoDraftUtilities(Oracle()).ComputeLimitingElement(stop.Place, stop.Ruling, stop.Normal, static_cast<short>(-end));
  if (!element) return false;
  // Both cases are only traced; the element is used all the same.
  if (stop.Separation < 0) Trace("#t : Warning unable to create a limiting element with positive dot product");
  if (stop.Steepness >= walk.GetStoppingCosine())
    Trace("#t : Warning unable to create a limiting element with angle greater than stopping angle");
  ZorDomain* const domain = element->GetDomain(1);
  _DraftInit->SetCuttingElement(MakePersistent(Oracle(), Oracle()->RetrieveThreadContext(), element), domain);
  return true;
}
