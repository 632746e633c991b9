/*
 * Represents the strip of a fillet between two supports, together with what is known about its two
 * ends. Data of the ends sits in two slots, whose accessors take 1 or -1 and go through one
 * lookup. The cut ribbon is reached through the recursive cut engine, so that engine has to be
 * there before an init is created or a side element is set. The couple and the relimiting body
 * lead to a super edge, which is used to find pointed ends as soon as the tracks are set; these
 * later decide whether the zone can be built.
 */
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"

#include "AutoBase/ZorAutoBaseCutEngine.h"
#include "AutoBase/ZorAutoBaseRibbon.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZoneInit.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletRibbonLinearZoneConstructor.h"
#include "AutoFillet/ZorAutoFilletSuperEdge.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorRadialIterator.h"
#include "topology/ZorTopTools.h"

using BitangentLinearZone = ZorAutoFilletBitangentLinearZone;

BitangentLinearZone::ZorAutoFilletBitangentLinearZone(ZorTopOracle* iOracle) : ZorAutoBaseLinearZone(iOracle) {}
// The zone owns the bodies of track edges that its ends hold and takes them out of the cell
// factory here. The faces stored beside them aren't touched.
BitangentLinearZone::~ZorAutoFilletBitangentLinearZone() {
  for (const End& end : _Ends)
    for (ZorPersistentBody* const edges : {end.FirstTrackEdges, end.SecondTrackEdges})
      if (edges) Oracle()->PersistentCellFactory()->RemoveBody(edges);
}
const char* BitangentLinearZone::GetClassNameW() const { return "ZorAutoFilletBitangentLinearZone"; }
const char* BitangentLinearZone::GetTypeName() { return "BitangentZone"; }
BitangentLinearZone* BitangentLinearZone::AsBitangentLinearZone() { return this; }
double BitangentLinearZone::GetSetbackFactor(int) { return 0.8; }
bool BitangentLinearZone::IsRelimitedByInputBody() { return _RelimitedByInputBody; }
void BitangentLinearZone::GetTrackCells(ZorListPtrZorPersistentCell& oCells) {
  if (!_GivesNoTrackCells) ZorAutoBaseLinearZone::GetTrackCells(oCells);
}
// An opposite skin, once a parting has brought one, goes before the body of the base class. This
// also changes the body in which ComputePointedEnds looks for edges and faces.
ZorPersistentBody* BitangentLinearZone::GetSingleRelimitingBody() {
  return _OppositeSkin ? _OppositeSkin : ZorAutoBaseLinearZone::GetSingleRelimitingBody();
}

void BitangentLinearZone::SetBitangentCouple(ZorAutoFilletBitangentPolyLineExtractCouple* iCouple) {
  SetExtractCouple(iCouple);
  _BitangentCouple = iCouple;
}
// Reports a missing couple. GetSuperEdge and ComputePointedEnds read the field directly instead,
// because for them a zone without a couple is a normal case.
ZorAutoFilletBitangentPolyLineExtractCouple* BitangentLinearZone::GetBitangentCouple() const {
  if (!_BitangentCouple) ZorQelnull();
  return _BitangentCouple;
}
void BitangentLinearZone::CreateDefaultConstructor() {
  const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = GetBitangentCouple();
  // A snapping couple goes straight to the failure constructor, so no ribbon is tried for it.
  if (couple && couple->IsSnapping()) return UseFailureConstructor();
  auto* const constructor = new ZorAutoFilletRibbonLinearZoneConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

ZorAutoBaseRecursiveCutEngine* BitangentLinearZone::GetRecursiveCutEngine() const {
  if (!_RecursiveCutEngine) AutoFilletInternalError();
  return _RecursiveCutEngine;
}
ZorAutoBaseCutRibbon* BitangentLinearZone::GetCutRibbon() const {
  ZorAutoBaseCutEngine* const parent = GetRecursiveCutEngine()->GetParentEngine();
  return parent ? parent->AsCutRibbon() : nullptr;
}
// Goes up from the recursive engine to its parent, the cut ribbon, then to the ribbon and its
// fillet type. If one of these is missing or of another kind, the result is null, so callers have
// to test it.
ZorAutoFilletRibbon* BitangentLinearZone::GetFilletRibbon() const {
  const ZorAutoBaseCutRibbon* const cutRibbon = GetCutRibbon();
  ZorAutoBaseRibbon* const ribbon = cutRibbon ? cutRibbon->GetRibbon() : nullptr;
  return ribbon ? ribbon->AsFilletRibbon() : nullptr;
}
// Hands the side over from the cut ribbon to the recursive engine; clearing it on the ribbon first
// keeps it from being filled on both. CreateInit, in contrast, puts its init on the cut ribbon.
void BitangentLinearZone::SetRecursiveSideElement(int iSide, ZorAutoBaseCuttingElement* iElement) {
  ZorAutoBaseCutRibbon* const cutRibbon = GetCutRibbon();
  if (!cutRibbon) return ZorQelnull();
  cutRibbon->SetSideElement(iSide, nullptr);
  GetRecursiveCutEngine()->SetSideElement(iSide, iElement);
}

// The three lists run in parallel: the same index gives a parting, its tag and its end, so they
// must grow together. A null skin leaves an earlier one in place.
void BitangentLinearZone::AddParting(ZorAutoFilletParting* iParting, int iTag, int iEnd, ZorPersistentBody* iOppositeSkin) {
  _Partings.Append(iParting);
  _PartingTags.Append(iTag);
  _PartingEnds.Append(iEnd);
  if (iOppositeSkin) _OppositeSkin = iOppositeSkin;
}
const ZorListPtrZorAutoFilletParting& BitangentLinearZone::GetPartings(ZorRawCollint* oEnds) const {
  if (oEnds) *oEnds = _PartingEnds;
  return _Partings;
}

// End 1 is slot 0 and end -1 is slot 1. Another number is reported and gives null, which is why
// the accessors below test the result: setters then do nothing, and getters give false or null.
const BitangentLinearZone::End* BitangentLinearZone::FindEnd(int iEnd) const {
  if (iEnd == 1 || iEnd == -1) return &_Ends[iEnd > 0 ? 0 : 1];
  ZorQelnull();
  return nullptr;
}
// The lookup is written once, in the const overload. The cast takes away a const that was added in
// the same line to an object that isn't const.
BitangentLinearZone::End* BitangentLinearZone::FindEnd(int iEnd) { return const_cast<End*>(std::as_const(*this).FindEnd(iEnd)); }

ZorAutoFilletBitangentLinearZoneInit* BitangentLinearZone::GetBitangentInit(int iEnd) const {
  ZorAutoBaseLinearZoneInit* const init = GetLinearZoneInit(iEnd);
  return init ? init->AsBitangentLinearZoneInit() : nullptr;
}
bool BitangentLinearZone::IsPointedEnd(int iEnd) const {
  const End* const end = FindEnd(iEnd);
  return end && end->IsPointed;
}
void BitangentLinearZone::SetTurningBackEnd(int iEnd, bool iIs) {
  if (End* const end = FindEnd(iEnd)) end->IsTurningBack = iIs;
}
bool BitangentLinearZone::IsTurningBackEnd(int iEnd) const {
  const End* const end = FindEnd(iEnd);
  return end && end->IsTurningBack;
}
void BitangentLinearZone::SetFirstTrackEdges(int iEnd, ZorPersistentBody* iEdges) {
  if (End* const end = FindEnd(iEnd)) end->FirstTrackEdges = iEdges;
}
ZorPersistentBody* BitangentLinearZone::GetFirstTrackEdges(int iEnd) const {
  const End* const end = FindEnd(iEnd);
  return end ? end->FirstTrackEdges : nullptr;
}
void BitangentLinearZone::SetFirstTrackFace(int iEnd, ZorPersistentFace* iFace) {
  if (End* const end = FindEnd(iEnd)) end->FirstTrackFace = iFace;
}
ZorPersistentFace* BitangentLinearZone::GetFirstTrackFace(int iEnd) const {
  const End* const end = FindEnd(iEnd);
  return end ? end->FirstTrackFace : nullptr;
}
void BitangentLinearZone::SetSecondTrackEdges(int iEnd, ZorPersistentBody* iEdges) {
  if (End* const end = FindEnd(iEnd)) end->SecondTrackEdges = iEdges;
}
ZorPersistentBody* BitangentLinearZone::GetSecondTrackEdges(int iEnd) const {
  const End* const end = FindEnd(iEnd);
  return end ? end->SecondTrackEdges : nullptr;
}
void BitangentLinearZone::SetSecondTrackFace(int iEnd, ZorPersistentFace* iFace) {
  if (End* const end = FindEnd(iEnd)) end->SecondTrackFace = iFace;
}
ZorPersistentFace* BitangentLinearZone::GetSecondTrackFace(int iEnd) const {
  const End* const end = FindEnd(iEnd);
  return end ? end->SecondTrackFace : nullptr;
}

ZorAutoBaseLinearZoneInit* BitangentLinearZone::CreateInit(int iEnd) {
  ZorAutoBaseCutRibbon* const cutRibbon = GetCutRibbon();
  if (!cutRibbon) {
    ZorQelnull();
    return nullptr;
  }
  // The init is entered in the zone as well as in the cut ribbon. Testing for the ribbon first
  // means that no init is created when there is nowhere to put it.
  auto* const init = new ZorAutoFilletBitangentLinearZoneInit(Oracle(), this, iEnd);
  SetLinearZoneInit(iEnd, init);
  cutRibbon->SetSideElement(iEnd, init);
  return init;
}
// Adds up the numbers of the ends whose init has a cutting body. One limited end gives 1 or -1;
// both give 1 - 1 = 0, the same as none, so 0 means that there isn't a single one.
int BitangentLinearZone::GetSingleLimitedEnd() const {
  int limited = 0;
  for (const int end : {1, -1}) {
    ZorPersistentBody* body = nullptr;
    ZorDomain* domain = nullptr;
    if (ZorAutoFilletBitangentLinearZoneInit* const init = GetBitangentInit(end)) init->GetCuttingElement(body, domain);
    if (body) limited += end;
  }
  return limited;
}

// Created on first use and then kept, even if the relimiting body changes later. While the couple
// or the body is missing the result is null, and the next call tries again.
ZorAutoFilletSuperEdge* BitangentLinearZone::GetSuperEdge() {
  if (!_SuperEdge && _BitangentCouple && GetSingleRelimitingBody()) _SuperEdge = ZorAutoFilletSuperEdge::Create(_BitangentCouple);
  return _SuperEdge.get();
}

void BitangentLinearZone::SetTracks(ZorAutoBaseTrack* iSidePlus, ZorAutoBaseTrack* iSideMinus, ZorAutoBaseLinkTrack* iLinkPlus,
                                    ZorAutoBaseLinkTrack* iLinkMinus) {
  ZorAutoBaseLinearZone::SetTracks(iSidePlus, iSideMinus, iLinkPlus, iLinkMinus);
  ComputePointedEnds(Oracle()->RetrieveThreadContext());
}

// What decided before the level of pointed shapes: all faces round the vertex, from one to the other, go on smoothly.
static bool AreSmoothRoundVertex(ZorSoftwareConfiguration* iConfiguration, const ZorBody* iBody, const ZorVertex* iVertex,
                                 const ZorEdge* iEdge, const ZorFace* iFirst, const ZorFace* iSecond) {
  // The walk has to give faces and edges in turn, beginning with a face once its first cell is
  // dropped. For face, edge, face, edge, face there are two sharpness tests, and the count ends at
  // 3.
  const std::unique_ptr<ZorRadialIterator> round(CreateRadialIterator(iBody, iVertex, iEdge, iFirst));
  if (!round || !round->Next()) return false;
  const ZorFace* last = nullptr;
  const ZorShell* lastShell = nullptr;
  const ZorEdge* between = nullptr;
  int faces = 0;
  ZorShell* shell = nullptr;
  while (ZorCell* const cell = round->Next(&shell)) {
    if (cell->GetDimension() == 1) {
      // An edge before the first face, or a second edge without a face between, breaks that order
      // and counts as not smooth.
      if (!last || between) return false;
      between = static_cast<const ZorEdge*>(cell);
      continue;
    }
    const auto* const face = static_cast<const ZorFace*>(cell);
    if (between && last) {
      // Compares the faces on both sides of the edge just passed. The shell is given when both
      // faces were met in the same one, and null otherwise.
      ZorTopSharpness sharpness;
      TopologicalBasic::GetGlobalSharpness(iConfiguration, between, last, face, sharpness, nullptr,
                                           shell == lastShell ? shell : nullptr);
      if (sharpness.Kind != 2) return false;
    }
    last = face;
    lastShell = shell;
    between = nullptr;
    ++faces;
  }
  // A single face proves nothing, as no edge was tested. The walk must also end on one of the two
  // given faces, or it didn't lead from one to the other.
  return faces > 1 && (last == iFirst || last == iSecond);
}
bool BitangentLinearZone::IsSmoothAtVertex(const ZorBody* iBody, const ZorVertex* iVertex, const ZorEdge* iEdge,
                                           const ZorFace* iFirst, const ZorFace* iSecond) const {
  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  // The switch chooses between two tests that can disagree: without it the faces round the vertex
  // are walked through, with it just the angle between the two given faces counts, measured along
  // the edge at the vertex.
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet))
    return AreSmoothRoundVertex(configuration, iBody, iVertex, iEdge, iFirst, iSecond);
  ZorTopData topData(configuration);
  ZorTopSharpness sharpness;
  const ZorCrvParam param = iEdge->GetParam(iVertex);
  iEdge->GetSharpness(&topData, iFirst, iSecond, sharpness, &param, nullptr, iEdge->GetFactory()->GetResolution(1));
  return sharpness.Kind == 2;
}

// Marks ends where the two faces beside the last edge run smoothly into each other at the vertex.
// It needs the couple, a relimiting body and a super edge; if one is missing, no end is marked.
// Marks are set here but not taken back, so a second call can add to them.
void BitangentLinearZone::ComputePointedEnds(ZorAutoBaseThreadContext* iContext) {
  if (!_BitangentCouple) return;
  // Without the switch the search is limited to couples whose two sides have the same support.
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet) && !_BitangentCouple->HasSameSupport()) return;
  const ZorPersistentBody* const body = GetSingleRelimitingBody();
  ZorAutoFilletSuperEdge* const superEdge = GetSuperEdge();
  if (!body || !superEdge) return;
  for (const int end : {-1, 1}) {
    // An end that goes on into another zone isn't examined.
    if (GetNeighbourZone(end)) continue;
    ZorEdge* edge = nullptr;
    ZorVertex* vertex = nullptr;
    ZorFace *first = nullptr, *second = nullptr;
    superEdge->GetEndEdgeAndFaces(end, iContext, body, edge, vertex, &first, &second);
    if (edge && vertex && first && second && IsSmoothAtVertex(body->GetBody(iContext), vertex, edge, first, second))
      FindEnd(end)->IsPointed = true;
  }
}
// A pointed end prevents building, unless the switch is active and the end has a neighbour. Since
// ends with a neighbour are passed over when marks are set, that exception serves an end that got
// its neighbour afterwards.
bool BitangentLinearZone::IsConstructible() {
  const bool allowsNeighbours = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet);
  for (const int end : {-1, 1})
    if (IsPointedEnd(end) && !(allowsNeighbours && GetNeighbourZone(end))) return false;
  return true;
}
