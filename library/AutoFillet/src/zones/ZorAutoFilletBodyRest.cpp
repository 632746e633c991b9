/*
 * Rounds the sharp edges that are left on a body by running a rolling-ball fillet on it
 * repeatedly, each accepted result being the start of the next run. FindRest picks the edges and
 * their radii, RoundRest groups them by radius for RunFillet, and when a run is refused FindOthers
 * decides which edges to leave out of the next one. TreatRest and CallFilletOnUnfilletedParts
 * drive this. They share the result body, which is held while alternatives are tried and put back
 * where those are worse, and flags that have to be set before a run and reset after it.
 */
#include <algorithm>
#include <array>
#include <iterator>
#include <map>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseEdgeReferenceData.h"
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "AutoFillet/ZorAutoFilletDressmakerStrategist.h"
#include "CornerTools.h"
#include "ZorDynAdvancedFillet.h"
#include "cut/ZorFaceDivision.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "persistent/ZorPersistentUtilities.h"
#include "round/ZorEdgesWithRoom.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelProgressBar.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

// Ends at an edge that stays sharp, corners that no zone could be built for: there one fillet has to be in the body before the
// next one can be made. Zones, which are all built before any is sewn, don't give that.

using Fillet = ZorAutoFilletBody;

bool Fillet::CanTreatRest() const { return _Tool && !ZorAUTOOPDEBUG::IsInBuildOnlyMode(); }

// A radius of its own is that of all edges between the same supports that are bent alike, so that smooth rims have one. Inside a
// support each edge has its own.
double Fillet::FindRadius(ZorEdge* iEdge, const ZorBody* iBody, int iConvexity) const {
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorPersistentCellFactory& cells = *Oracle()->GetPersistentCellFactory();
  // Radius 0 makes FindRest drop the edge, so one that is bent neither way is never rounded.
  if (iConvexity == 0) return 0;
  const ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(iEdge, iBody);
  // Skipped unless exactly two faces border the edge. The first operation that links the supports
  // of both decides.
  for (int i = 1; i <= GetNumberOfAtomicOperations() && faces.Size() == 2; i++) {
    const ZorAutoBaseAtomicOperation& shell = *GetAtomicOperation(i);
    // Goes from the face through its persistent cells to its image in the skin of this operation.
    // Only the first image is used; null means that the operation doesn't know the face.
    const auto findSupport = [&](const ZorFace* face) -> const ZorAutoBasePolyLineSupport* {
      ZorListPtrZorCell images;
      for (const ZorPersistentCell* const known : cells.GetPersistentCells(face))
        known->GetRepresentationInContainer(context, shell.GetPersistentSkin(), images);
      return images.Size() > 0 ? ZorAutoBasePolyLineSupport::GetFromFace(static_cast<ZorFace*>(images[1])) : nullptr;
    };
    auto* const connexion = static_cast<ZorAutoBasePolyLineSupportConnexion*>(shell.GetCreationData());
    const ZorAutoBasePolyLineSupport *const first = findSupport(faces[1]), *const second = findSupport(faces[2]);
    if (!connexion || !first || !second || first == second) continue;
    if (const ZorAutoFilletFaceLink* const link = connexion->GetFaceLink(first, second))
      return iConvexity > 0 ? link->GetFirstRadius() : link->GetSecondRadius();
  }
  // The edge may have been remade since the radii were given, so it is also compared through its
  // persistent cells, by what represents them in the input body.
  if (_Tool->HasManyRadii())
    for (const ZorAutoFilletRadiusData* const radius : _Tool->GetRadiusData()) {
      if (radius->Edge == iEdge) return radius->Radius;
      for (const ZorPersistentCell* const known : cells.GetPersistentCells(iEdge))
        if (known->GetCellRepresentation(context, GetInputBody(false)) == radius->Edge) return radius->Radius;
    }
  return iConvexity > 0 ? _Tool->GetConvexRadius() : _Tool->GetConcaveRadius();
}

// Nothing is left of the walls of a square pin, along whose edges a ball would get to these.
void Fillet::AddEdgesOfFullRounds(const ZorPersistentBody* iBody, ZorListPtrZorEdge& ioEdges,
                                  ZorRawCollint& ioConvexities) const {
  if (_FullRounds.Size() == 0) return;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorListPtrZorCell rounds = ZorPersistentCell::GetListPOfPersistentCellsRepresentation(context, iBody, _FullRounds);
  ZorListPtrZorEdge edges;
  ZorListPtrZorFace firsts, seconds;
  ZorRawCollint convexities;
  const int count =
      ZorAutoBaseUtilities(Oracle(), context).CountSharpEdges(iBody->GetBody(context), &edges, &firsts, &seconds, &convexities);
  for (int i = 1; i <= count; i++) {
    // Takes an edge only if exactly one of its faces is a full round, and not if it is listed
    // already. Both lists grow together, since callers read them by the same index.
    if ((rounds.Locate(firsts[i]) > 0) == (rounds.Locate(seconds[i]) > 0) || ioEdges.Locate(edges[i])) continue;
    ioEdges.Append(edges[i]);
    ioConvexities.Append(convexities[i]);
  }
}

std::vector<Fillet::RestEdge> Fillet::FindRest(const ZorPersistentBody* iBody) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const body = iBody->GetBody(context);
  ZorListPtrZorEdge edges;
  ZorRawCollint convexities;
  ComputeRemainingSharpEdges(2, &edges, &convexities);
  AddEdgesOfFullRounds(iBody, edges, convexities);
  // The untouched faces are looked up as they are in this body, because earlier fillets may have
  // replaced them.
  const ZorListPtrZorFace untouched =
      ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, iBody, _Tool->GetUntouchedFaces());
  std::vector<RestEdge> rest;
  for (int i = 1; i <= edges.Size(); i++) {
    const double radius = FindRadius(edges[i], body, convexities[i]);
    const auto reachesUntouched = [&](const ZorVertex* vertex) {  // which a fillet would trim there
      return std::ranges::any_of(ZorTopTools::GetBorderedFaces(vertex, body),
                                 [&](ZorFace* face) { return untouched.Locate(face) > 0; });
    };
    // The radius has to exceed the limit: with a limit of 2, an edge of radius 2 is left out and
    // one of 2.5 stays. Without a limit anything above 0 will do. One end at an untouched face is
    // enough to drop the edge.
    if (radius > _Tool->GetCurvatureCheckFailureRadius().value_or(0) && !reachesUntouched(edges[i]->GetStartVertex()) &&
        !reachesUntouched(edges[i]->GetEndVertex()))
      rest.push_back({edges[i], radius, convexities[i]});
  }
  return rest;
}

// Half a radius apart.
static std::vector<ZorMathPoint> FindSpotsAlong(const ZorEdge& iEdge, double iRadius) {
  // Length 10 and radius 2 give 11 pieces, hence 12 spots. The clamp keeps short edges at 5 spots
  // and long ones at 401, which then lie further apart. The radius is a divisor and must not be 0.
  const int count = std::clamp(static_cast<int>(2 * iEdge.GetLength() / iRadius) + 1, 4, 400);
  std::vector<ZorMathPoint> spots;
  for (int i = 0; i <= count; ++i) {
    ZorCrvParam param;
    param.SetParam(static_cast<double>(i) / count, iEdge.GetLimits());
    spots.push_back(iEdge.GetEdgeCurve()->EvalPoint(param.GetValue()));
  }
  return spots;
}

// Calls itself with fewer edges until a run isn't refused. Each call has to drop at least one
// edge, so it ends. Null means that nothing was rounded and iBody is still the body to go on with.
ZorPersistentBody* Fillet::RoundRest(ZorPersistentBody* iBody, const std::vector<RestEdge>& iEdges, const char* iCall,
                                     const ZorListPtrZorPersistentCell* iKept, ZorPersistentCellsJournal* ioJournal,
                                     int iRefusals) {
  constexpr int mostRefusals = 5;
  // Counted from 0 this allows six runs with a spoilt skin; a caller that starts at 3 gets three.
  if (iEdges.empty() || iRefusals > mostRefusals) return nullptr;
  // Edges share a ribbon only if their radii are exactly equal.
  std::map<double, ZorListPtrZorEdge> byRadius;
  for (const RestEdge& edge : iEdges) byRadius[edge.Radius].Append(edge.Edge);
  // The ribbons are given plain pointers to these radii, so both lists have to live until
  // RunFillet returns.
  std::vector<std::unique_ptr<ZorDynFilletRadius>> radii;
  std::vector<std::unique_ptr<ZorDynEdgeFilletRibbon>> ribbons;
  // Smooth edges may lead on to such a face, or to an edge that was left out.
  const int propagation =
      iRefusals > 0 || _Tool->GetUntouchedFaces().Size() > 0 || _Tool->GetCurvatureCheckFailureRadius() ? 0 : 1;
  for (const auto& [radius, alike] : byRadius) {
    radii.push_back(std::make_unique<ZorDynFilletRadius>(radius));
    ribbons.push_back(std::make_unique<ZorDynEdgeFilletRibbon>(alike, radii.back().get(), propagation));
  }
  const auto append = [&](ZorDynAdvancedFillet& ioFillet) {
    for (const auto& ribbon : ribbons) ioFillet.Append(ribbon.get());
  };
  Refusal refusal;
  ZorPersistentBody* const result = RunFillet(iBody, append, iCall, iKept, ioJournal, &refusal);
  if (!refusal.IsAny()) return result;
  const std::vector<RestEdge> others = FindOthers(iEdges, refusal, iRefusals);
  // With nobody to blame the same run would only be refused again.
  if (others.size() == iEdges.size()) return nullptr;
  // Refusals that name cells don't count towards the limit, only those with faults in the skin do.
  if (refusal.Faults.empty()) return RoundRest(iBody, others, iCall, iKept, ioJournal, iRefusals);
  return RoundRest(iBody, others, iCall, iKept, ioJournal, iRefusals + 1);
}

// Without those to blame: of a spoilt skin the nearest edges to each place, of those that were rounded there if there are any.
// Half of them where there is no place, or all are near.
std::vector<Fillet::RestEdge> Fillet::FindOthers(const std::vector<RestEdge>& iEdges, const Refusal& iRefusal,
                                                 int iRefusals) const {
  // First the edges that the refusal names, themselves or by one of their end vertices. The search
  // by distance below is only for faults where this removes none.
  std::vector<RestEdge> others = iEdges;
  std::erase_if(others, [&](const RestEdge& edge) {
    return iRefusal.Cells.Locate(edge.Edge) || iRefusal.Cells.Locate(edge.Edge->GetStartVertex()) ||
           iRefusal.Cells.Locate(edge.Edge->GetEndVertex());
  });
  if (iRefusal.Faults.empty() || others.size() < iEdges.size()) return others;

  std::vector<std::vector<ZorMathPoint>> spots;
  for (const RestEdge& edge : iEdges) spots.push_back(FindSpotsAlong(*edge.Edge, edge.Radius));
  // The reach doubles with each refusal: for a largest radius of 4 it is 2 at first, then 4, and
  // 64 at the fifth.
  const double beside = 0.5 * _Tool->GetMaxRadius() * (1 << iRefusals);
  std::vector<bool> isBlamed(iEdges.size());
  const auto blame = [&](const ZorMathPoint& iPlace, const ZorListPtrZorEdge& iBehind) {
    const auto isBehind = [&](const RestEdge& iEdge) { return iBehind.Locate(iEdge.Edge) > 0; };
    const bool isAnyBehind = std::ranges::any_of(iEdges, isBehind);
    std::vector<double> distances;
    for (std::size_t i = 0; i < spots.size(); ++i) {
      double least = ZorMathInfinite;
      // If some of the edges were rounded at the place, the others keep an infinite distance and
      // can't be blamed for it.
      if (!isAnyBehind || isBehind(iEdges[i]))
        for (const ZorMathPoint& spot : spots[i]) least = std::min(least, spot.DistanceTo(iPlace));
      distances.push_back(least);
    }
    const double nearest = std::ranges::min(distances);
    // Blame adds up over all places. For distances of 1, 2.5 and 6 and a reach of 2, everything up
    // to 3 is blamed: the first two.
    for (std::size_t i = 0; i < distances.size(); ++i) isBlamed[i] = isBlamed[i] || distances[i] <= nearest + beside;
  };
  // Behind[i][k] belongs to place k of fault i; RunFillet fills both in the same order.
  for (std::size_t i = 0; i < iRefusal.Faults.size(); ++i)
    for (std::size_t k = 0; k < iRefusal.Faults[i].Places.size(); ++k) blame(iRefusal.Faults[i].Places[k], iRefusal.Behind[i][k]);
  others.clear();
  for (std::size_t i = 0; i < iEdges.size(); ++i)
    if (!isBlamed[i]) others.push_back(iEdges[i]);
  // Of five edges the first two stay. Of a single one none does, and RoundRest then gives up.
  if (others.empty() || others.size() == iEdges.size()) others.assign(iEdges.begin(), iEdges.begin() + std::ssize(iEdges) / 2);
  return others;
}

// The edges that were rounded there.
static ZorListPtrZorEdge FindEdgesAt(const ZorMathPoint& iPlace, const ZorBody* iRounded, const ZorDynSolidFilletQel& iEngine) {
  // If the nearest cell is a vertex the list stays empty, and FindOthers then weighs all edges by
  // distance alone. For an edge the faces on all its sides are asked.
  ZorCell* const cell = ZorFindNearestOnBody(iRounded, iPlace).Cell;
  ZorListPtrZorEdge edges;
  if (auto* const face = dynamic_cast<ZorFace*>(cell)) edges = iEngine.FindEdgesBehind(face);
  if (auto* const edge = dynamic_cast<ZorEdge*>(cell))
    for (const ZorFace* const face : ZorTopTools::GetBorderedFaces(edge, iRounded)) edges.Append(iEngine.FindEdgesBehind(face));
  return edges;
}

// One run on the whole body, with the tests its result has to pass. Null leaves iBody as the valid
// one; oRefusal, if given, receives the cells or faults to blame. ioJournal is written only after
// the last test, so a refused run leaves no trace in it.
ZorPersistentBody* Fillet::RunFillet(ZorPersistentBody* iBody, const std::function<void(ZorDynAdvancedFillet&)>& iAppend,
                                     const char* iCall, const ZorListPtrZorPersistentCell* iKept,
                                     ZorPersistentCellsJournal* ioJournal, Refusal* oRefusal) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorBody* const body = iBody->GetBody(context);
  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  ZorTopData topData(configuration, journal);
  auto* const engine = new ZorDynSolidFilletQel(context->GetFactory(), &topData, body);
  engine->SetPartialMode(true);
  engine->SetOtherWays(_OtherWays);
  // The engine checks while it rounds if the tool demands it, or if the caller can act on a
  // refusal and the check isn't put off by RoundSoundNarrowPlaces.
  const bool isChecked = _Tool->ChecksEachRound() || (oRefusal && !_IsCheckedLater);
  if (isChecked)
    engine->SetBodyCheck([this](const ZorBody& iRounded) { return _Tool->FindFaults(iRounded); }, _Tool->GetKnownFaces());
  ZorDynAdvancedFillet fillet(context->GetFactory(), &topData, engine);
  iAppend(fillet);
  ZorBody* rounded = nullptr;
  try {
    const ZorAutoOpCall call(iCall);
    fillet.Run();
    rounded = fillet.GetResult();
    // Effort is added only for runs that end without an error; RollBallsAlongRest reads the sum.
    _Effort += engine->GetEffort();
  } catch (ZorXHContext& caught) {
    // An interruption has to reach the caller. Other errors are traced and end as a null result.
    if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
    AutoFilletTrace(caught.what());
    ZorRemoveLocations(*caught.Get());
  }
  if (!rounded) return nullptr;
  if (!ZorAutoFilletDressmakerStrategist::IsWhole(body, rounded) ||
      !IsWanted(journal, iBody, rounded, oRefusal ? &oRefusal->Cells : nullptr)) {
    // The temporary disposes of the rejected body on return.
    const ZorTemporary<ZorBody> refused(rounded);
    return nullptr;
  }
  // A face counts as near if its bounding box is within the largest radius of a spoilt place.
  const auto isWhereSpoilt = [&](const ZorCell* iFace) {
    return std::ranges::any_of(_SpoiltAt, [&](const ZorMathPoint& iPlace) {
      return static_cast<const ZorFace*>(iFace)->GetBoundingBox().DistanceTo(iPlace) <= _Tool->GetMaxRadius();
    });
  };
  // FindFaults runs here only on suspicion: the engine's own check found something or, where that
  // was off, a new face lies near a place known as spoilt.
  const bool isDoubtful = isChecked
                              ? !engine->IsResultSound()
                              : !_SpoiltAt.empty() && std::ranges::any_of(FindNewFaces(journal, body, rounded), isWhereSpoilt);
  if (std::vector<ZorSkinFault> faults = isDoubtful ? _Tool->FindFaults(*rounded) : std::vector<ZorSkinFault>();
      !faults.empty()) {
    const ZorTemporary<ZorBody> refused(rounded);
    for (const ZorSkinFault& fault : faults)
      AutoFilletTrace(("#t : Fillet operation refused: " + std::string(fault.What)).c_str());
    if (!oRefusal) return nullptr;
    for (const ZorSkinFault& fault : faults) {
      std::vector<ZorListPtrZorEdge>& behind = oRefusal->Behind.emplace_back();
      // This needs the rejected body and the engine, so it has to be done before the block ends
      // and the body goes.
      for (const ZorMathPoint& place : fault.Places) behind.push_back(FindEdgesAt(place, rounded, *engine));
    }
    oRefusal->Faults = std::move(faults);
    return nullptr;
  }

  rounded->Freeze();
  ZorPersistentCellFactory& cells = *Oracle()->GetPersistentCellFactory();
  ZorPersistentBody* const result = cells.CreatePersistentBody(context, rounded);
  const ZorTopJournalSpy spy(configuration);
  iBody->CreateCellsRepresentationFromJournal(context, result, journal, &spy);
  // Works only after the journal has been carried over to the result, as the images come from
  // there.
  const auto isGone = [&](const ZorPersistentCell* cell) {
    ZorListPtrZorCell images;
    cell->GetRepresentationInContainer(context, result, images);
    return images.Size() == 0;
  };
  // With iKept, all of those cells must still have an image and the measure of sharp edges must
  // shrink; an equal one is refused too. The persistent body made above is then removed again.
  if (iKept && (std::ranges::any_of(*iKept, isGone) || MeasureSharpEdges(rounded) >= MeasureSharpEdges(body))) {
    AutoFilletTrace("#t : Fillet operation made a face disappear, or more sharp edges");
    cells.RemoveBody(result);
    return nullptr;
  }
  // Faces are reported in either case, edges only if the switch is on. Cells that the old body has
  // already are passed over.
  const int lowest = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal) ? 1 : 2;
  for (int dimension = 2; dimension >= lowest; dimension--) {
    ZorListPtrZorCell changed;
    for (ZorCell* const cell : rounded->GetCells(dimension))
      if (!body->Contains(cell)) changed.Append(cell);
    ioJournal->ReportCreationFromQelJournal(journal, changed);
  }
  return result;
}

// Where zones have spoilt the skin no ball can mend it: they are sewn again, and each of them is checked.
void Fillet::Sew(ZorPersistentCellsJournal* iJournal) {
  ZorAutoBaseOperation::Sew(iJournal);
  if (!GetResultBody() || !CanTreatRest() || _Tool->ChecksEachRound() ||
      _Tool->FindFaults(*GetResultBody()->GetBody(Oracle()->RetrieveThreadContext())).empty())
    return;
  // The second sewing has to start afresh: with no result, and with each zone marked as not sewn.
  // The check of each round is on for that sewing only.
  SetResultBody(nullptr);
  for (ZorAutoBaseZone* const zone : GetZones()) zone->SetSewn(false);
  _Tool->SetChecksEachRound(true);
  ZorAutoBaseOperation::Sew(iJournal);
  _Tool->SetChecksEachRound(false);
}

ZorListPtrZorEdge Fillet::FindSharpEdgesNow() const {
  ZorListPtrZorEdge edges;
  ComputeRemainingSharpEdges(2, &edges);
  return edges;
}

void Fillet::TreatRest(ZorPersistentCellsJournal* ioJournal) {
  const ZorPersistentBody* const start = GetResultBody() ? GetResultBody() : GetInputBody(false);
  if (!start || !start->GetBody(Oracle()->RetrieveThreadContext()) || !ioJournal) return ZorQelnull();
  if (!_Tool->UseBlendForLinearZones()) return RollBallsAlongRest(ioJournal);
  // The middles are remembered because the edges themselves vanish once they are round.
  std::vector<ZorMathPoint> middles;
  for (const ZorEdge* const edge : FindSharpEdgesNow()) {
    ZorCrvParam middle;
    middle.SetParam(0.5, edge->GetLimits());
    middles.push_back(edge->GetEdgeCurve()->EvalPoint(middle.GetValue()));
  }
  RollBallsAlongRest(ioJournal);
  if (const ZorListPtrZorEdge sharp = FindSharpEdgesNow(); sharp.Size() > 0) {
    const ZorTemporary<ZorBody> left(ZorPersistentUtilities::CreateBodyFromCellPack(sharp));
    // A middle that still lies on a sharp edge wasn't rounded, so no blend is missed there.
    std::erase_if(middles, [&](const ZorMathPoint& iMiddle) {
      return ZorFindNearestOnBody(left.get(), iMiddle).Distance <= Oracle()->Tolerance().Length();
    });
  }
  // Stored under the result body, so that WarnOfMissingBlends finds the places only while that
  // body is the result.
  _RoundedWithoutBlend[GetResultBody()] = std::move(middles);
}

void Fillet::WarnOfMissingBlends() const {
  const auto rounded = _RoundedWithoutBlend.find(GetResultBody());
  if (rounded == _RoundedWithoutBlend.end() || rounded->second.empty()) return;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorAutoBaseUtilities utilities(Oracle(), context);
  ZorListPtrZorEdge sharp;
  utilities.CountSharpEdges(GetOriginalBody()->GetBody(context), &sharp);
  const ZorTemporary<ZorBody> edges(ZorPersistentUtilities::CreateBodyFromCellPack(sharp));
  ZorListPtrZorCell named;
  // Leads each middle back to the nearest sharp edge of the original body. Several can lead to the
  // same one, hence the removal of duplicates.
  for (const ZorMathPoint& middle : rounded->second) named.Append(ZorFindNearestOnBody(edges.get(), middle).Carrier);
  named.RemoveDuplicates();
  Oracle()->SendWarning(ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletNoBlend_8152, named));
}

// They seldom spoil the skin, so that all are checked together. Where that finds something those there are checked one by one,
// and all of them only when it isn't these.
void Fillet::RoundSoundNarrowPlaces(ZorPersistentCellsJournal* ioJournal) {
  ZorPersistentBody* const before = GetResultBody();
  // Held so that the tries below can go back to it after another result has been set.
  HoldResultBody();
  _IsCheckedLater = true;
  // The destructor resets the flag, the places and the hold on every way out, an exception
  // included.
  struct Release {
    Fillet& Of;
    ~Release() {
      Of._IsCheckedLater = false;
      Of._SpoiltAt.clear();
      Of.ReleaseHeldBody();
    }
  } const release{*this};
  // Nothing to look for if the result hasn't changed, or if each round was checked as it was made.
  // With that check already on, the method therefore ends after the first try and doesn't switch
  // it off.
  const auto findFaults = [&] {
    return GetResultBody() == before || _Tool->ChecksEachRound()
               ? std::vector<ZorSkinFault>()
               : _Tool->FindFaults(*GetResultBody()->GetBody(Oracle()->RetrieveThreadContext()));
  };
  RoundNarrowPlaces(ioJournal);
  const std::vector<ZorSkinFault> faults = findFaults();
  if (faults.empty()) return;
  // From here on RunFillet checks the results that have new faces near these places.
  for (const ZorSkinFault& fault : faults) _SpoiltAt.insert(_SpoiltAt.end(), fault.Places.begin(), fault.Places.end());
  SetResultBody(before);
  RoundNarrowPlaces(ioJournal);
  if (findFaults().empty()) return;
  SetResultBody(before);
  _Tool->SetChecksEachRound(true);
  RoundNarrowPlaces(ioJournal);
  _Tool->SetChecksEachRound(false);
}

// Of those with hardly any, few become round, and to try them takes long.
void Fillet::KeepThoseWithRoom(const ZorBody& iBody, std::vector<RestEdge>& ioEdges) {
  constexpr double leastRoom = 2;  // in radii
  std::vector<ZorEdgeOfBall> balls;
  for (const RestEdge& edge : ioEdges) balls.push_back({edge.Edge, edge.Radius});
  const std::vector<bool> haveRoom = ZorFindEdgesWithRoom(iBody, balls, leastRoom);
  std::size_t next = 0;
  // Relies on the predicate being called once for each edge in order. The counter is captured by
  // reference, so copies of the predicate share it.
  std::erase_if(ioEdges, [&](const RestEdge&) { return !haveRoom[next++]; });
}

// Narrow places first: along their edges balls would take the room of full rounds. But strips that pass a hole in a thin wall
// come before the full round of its rim, which would be in their way.
void Fillet::RollBallsAndRoundNarrowPlaces(ZorPersistentCellsJournal* ioJournal) {
  // Tells the first pass that strips are still to come; the second pass is made only if faces in
  // strips were noted.
  _AreStripsMade = false;
  RoundSoundNarrowPlaces(ioJournal);
  RollBallsAlongEdges(ioJournal);
  _AreStripsMade = true;
  if (_FacesInStrips.Size() > 0) RoundSoundNarrowPlaces(ioJournal);
}

// Keeps the result, as a way back, until it goes.
class Fillet::HeldResult {
 public:
  explicit HeldResult(Fillet& ioFillet) : _Fillet(ioFillet), _Body(ioFillet.GetResultBody()) { _Fillet.HoldResultBody(); }
  // A copy would release the held body a second time.
  HeldResult(const HeldResult&) = delete;
  HeldResult& operator=(const HeldResult&) = delete;
  ~HeldResult() { _Fillet.ReleaseHeldBody(); }
  // A null body means no result, and work starts from the input again.
  void TakeBack() const { _Fillet.SetResultBody(_Body); }
  bool IsResult() const { return _Fillet.GetResultBody() == _Body; }

 private:
  Fillet& _Fillet;
  ZorPersistentBody* const _Body;  // null for the input
};

// Where strips want the same place the best order isn't known beforehand. What a try has missed comes first in the next one, and
// before what former ones had missed. Where one alone takes long it must have come near.
void Fillet::RollBallsAlongRest(ZorPersistentCellsJournal* ioJournal) {
  constexpr double longest = 2000;  // in radii, of all edges
  constexpr std::size_t muchEffort = 45000;
  constexpr double much = 0.045;                    // of the length on which balls have room
  constexpr std::array farthest{1., 0.075, 0.055};  // after so many tries, for another one to get there
  constexpr double astray = 1.5;  // after a try that misses so much more than the best one others hardly do better
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const auto getStart = [&] { return GetResultBody() ? GetResultBody() : GetInputBody(false); };
  std::vector<ZorEdgeOfBall> balls;
  double length = 0;
  for (const RestEdge& edge : FindRest(getStart())) {
    balls.push_back({edge.Edge, edge.Radius});
    // Measured in radii: an edge of length 100 with radius 5 counts as 20.
    length += edge.Edge->GetLength() / edge.Radius;
  }
  _OtherWays = ZorOtherWays::All;
  // Too much for several tries: a single pass with all other ways allowed.
  if (length > longest) return RollBallsAndRoundNarrowPlaces(ioJournal);

  // Taken from the starting body, so that all tries are measured by the same edges.
  const ZorRoomOfBalls room(*getStart()->GetBody(context), balls);
  const HeldResult before(*this);
  _Effort = 0;
  RollBallsAndRoundNarrowPlaces(ioJournal);
  const bool isLong = _Effort > muchEffort;
  // Later tries get this list back, so that what one of them adds doesn't keep edges from the
  // next.
  const ZorListPtrZorEdge withoutRoom = _EdgesWithoutRoom;
  std::vector<std::vector<ZorEdge*>> missed;  // by try
  std::vector<double> shares;
  // Notes what the try has missed and compares shares exactly: one that has occurred before is
  // taken for the same result, and the search ends.
  const auto isNew = [&] {  // else the same would come again
    if (before.IsResult()) return false;
    const ZorBody& rounded = *GetResultBody()->GetBody(context);
    missed.push_back(room.FindMissedEdges(rounded));
    shares.push_back(room.FindMissedShare(rounded));
    return std::ranges::count(shares, shares.back()) == 1;
  };
  _OtherWays = ZorOtherWays::None;
  // A least share of 0.06 after two tries is worth a third, being above 0.045 and at most 0.075;
  // after three it isn't, as the bound is then 0.055. After a long first try 0.055 holds from the
  // start. There are four tries at most.
  const auto isWorthAnother = [&] {
    const double least = std::ranges::min(shares);
    return shares.size() <= farthest.size() && least > much && least <= (isLong ? farthest.back() : farthest[shares.size() - 1]);
  };
  for (bool goesOn = isNew(); goesOn && isWorthAnother();) {
    const double least = std::ranges::min(shares);
    // Holds the best result while the body goes back to the start for another order.
    const HeldResult best(*this);
    before.TakeBack();
    for (auto edges = missed.rbegin(); edges != missed.rend(); ++edges) {
      std::vector<RestEdge> first = FindRest(getStart());
      // FindRest is asked anew in each round, so edges that a newer list has made round already
      // drop out of the older ones.
      std::erase_if(first, [&](const RestEdge& edge) { return std::ranges::find(*edges, edge.Edge) == edges->end(); });
      if (ZorPersistentBody* const rounded = RoundRest(getStart(), first, "ZorDynSolidFillet", nullptr, ioJournal))
        SetResultBody(rounded);
    }
    RollBallsAndRoundNarrowPlaces(ioJournal);
    _EdgesWithoutRoom = withoutRoom;
    goesOn = isNew();
    // A try that is worse or brings nothing new gives way to the best one. With a best share of
    // 0.06, one of 0.09 or more also ends the search.
    if (!goesOn || shares.back() > least) best.TakeBack();
    goesOn = goesOn && shares.back() < astray * least;
  }
}

void Fillet::RollBallsAlongEdges(ZorPersistentCellsJournal* ioJournal) {
  const auto getStart = [&] { return GetResultBody() ? GetResultBody() : GetInputBody(false); };
  ZorPersistentBody* const start = getStart();
  std::vector<RestEdge> rest = FindRest(start);
  // Edges that an earlier pass left unchanged aren't tried again in this first run.
  std::erase_if(rest, [&](const RestEdge& edge) { return _EdgesWithoutRoom.Locate(edge.Edge) > 0; });
  ZorPersistentBody* const result = rest.empty() ? nullptr : RoundRest(start, rest, "ZorDynSolidFillet", nullptr, ioJournal);
  if (!result) return;
  const ZorBody *const input = GetInputBody(false)->GetBody(Oracle()->RetrieveThreadContext()),
                       *const rounded = result->GetBody(Oracle()->RetrieveThreadContext());
  // An edge that is in the input and still in the rounded body was passed over, so it is noted as
  // having no room.
  for (const RestEdge& edge : rest)
    if (input->Contains(edge.Edge) && rounded->Contains(edge.Edge)) _EdgesWithoutRoom.Append(edge.Edge);
  SetResultBody(result);  // edges of the former one go with it
  // What found no way among its neighbours may have one now that some are left out and the others round.
  std::vector<RestEdge> others = FindRest(result);
  KeepThoseWithRoom(*rounded, others);
  constexpr int fewRefusals = 3;  // are left then
  if (ZorPersistentBody* const more = RoundRest(result, others, "ZorDynSolidFillet", nullptr, ioJournal, fewRefusals))
    SetResultBody(more);
}

// Rounds what is left group by group, so that a group that fails doesn't spoil the others. It
// needs an existing result to start from and sets a new one only if at least one group succeeds.
void Fillet::CallFilletOnUnfilletedParts(ZorPersistentCellsJournal* ioJournal) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentBody* const start = GetResultBody();
  if (!start || !_Tool || !ioJournal) return ZorQelnull();
  ZorListPtrZorEdge remaining, grouped;
  ComputeRemainingSharpEdges(0, &remaining);
  if (ZorVLXAutoBaseCheckData* const data = Oracle()->ReadCheckData())
    data->SetNumberOfEdgesFilletedByManualBackup(remaining.Size());
  const std::vector<RestEdge> rest = FindRest(start);
  if (rest.empty()) return;
  ZorListPtrZorPersistentCell created, kept;
  ioJournal->GetAllCreatedCells(created);
  // Only created cells that are still present in the start are kept; RunFillet refuses a result in
  // which one of them has disappeared.
  for (ZorPersistentCell* const cell : created) {
    ZorListPtrZorCell images;
    cell->GetRepresentationInContainer(context, start, images);
    if (images.Size() > 0) kept.Append(cell);
  }

  struct Group {
    std::vector<RestEdge> Edges;
    ZorAutoBaseEdgeReferenceData Place;
  };
  ZorListPtrZorEdge edges;
  for (const RestEdge& edge : rest) edges.Append(edge.Edge);
  ZorRawCollint sizes, order;
  ZorAutoBaseUtilities(Oracle(), context).GroupEdgesNonManifold(edges, grouped, sizes);
  // The groups lie one after another in a flat list that counts from 1: sizes 2 and 3 mean entries
  // 1 to 2 and 3 to 5.
  std::vector<Group> groups(sizes.Size());
  int next = 0;
  for (int i = 0; i < sizes.Size(); i++) {
    ZorListPtrZorCell cells;
    for (int k = 0; k < sizes[i + 1]; k++) {
      groups[i].Edges.push_back(*std::ranges::find(rest, grouped[++next], &RestEdge::Edge));
      cells.Append(grouped[next]);
    }
    groups[i].Place.Init(nullptr, cells);
  }
  ZorListPtrZorAutoBaseEdgeReferenceData places;
  // Pointers into the groups are handed out here, so the vector must not grow afterwards.
  for (Group& group : groups) places.Append(&group.Place);
  ZorAutoBaseEdgeReferenceData::ComputeOrder(places, order, context->GetFactory()->GetResolution());
  TemporaryCornerBody last;  // null while it is the start
  // The order holds numbers that count from 1.
  for (const int number : order) {
    const Group& group = groups[number - 1];
    ZorPersistentBody* const current = last ? last.get() : start;
    const ZorBody* const body = current->GetBody(context);
    // An earlier group may have changed or used up edges of this one, which is then left out as a
    // whole.
    if (!std::ranges::all_of(group.Edges, [&](const RestEdge& edge) { return body->Contains(edge.Edge); })) {
      AutoFilletTrace("#t : CallFilletOnGroupedEdges - edge is not in body to fillet");
      continue;
    }
    // On failure the last good body stays, and the next group starts from it.
    if (ZorPersistentBody* const result = RoundRest(current, group.Edges, "ZorDynSolidFillet_Backup", &kept, ioJournal))
      last.reset(result);
  }
  // Comes before the result is set, so that an interruption leaves the former one in place.
  Oracle()->CheckForInterruption();
  if (last)
    SetResultBody(last.release());
  else
    AutoFilletTrace("#t : CallFilletOnUnfilletedParts KO");
}

void Fillet::DivideAtPartings(const ZorPersistentCellsJournal& iJournal) {
  if (!_Tool || !GetResultBody()) return;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  // The fillet faces are looked up again for each parting, since a division replaces the result
  // body and with it the faces. Each division has a journal of its own, which ReplaceResult gets
  // together with the new body.
  for (const ZorAutoFilletParting* const parting : _Tool->GetPartings()) {
    ZorListPtrZorPersistentCell created;
    iJournal.GetAllCreatedCells(created);
    ZorListPtrZorFace fillets;
    for (ZorCell* const cell : ZorPersistentCell::GetListPOfPersistentCellsRepresentation(context, GetResultBody(), created))
      if (auto* const face = dynamic_cast<ZorFace*>(cell)) fillets.Append(face);
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
    const ZorTopData topData(configuration, journal);
    // Null leaves the result as it is, and the next parting is tried.
    if (ZorBody* const divided = ZorDivideFaces(GetResultBody()->GetBody(context), fillets, parting->GetPartingBody(), topData))
      ReplaceResult(divided, journal);
  }
}
