/*
 * Holds the corner zone for three fillets of mixed convexity, the element that cuts the odd fillet
 * there, and the two constructors that can give this element a body. The zone finds its neighbours
 * by walking from the odd link track, so that track has to be set before neighbours are asked for.
 * The cap constructor waits for the zone to be built and sweeps a band along the odd link track.
 * Its replacement waits for a neighbour's init instead and borrows the cutting body found there.
 */
#include "AutoFillet/ZorAutoFilletMultiConvexityCornerZone.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseCutEngine.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletMultiConvexityCornerZoneConstructor.h"
#include "AutoFillet/ZorAutoFilletRibbon.h"
#include "fill/ZorFrFTopologicalSegmentSweep.h"
#include "topology/ZorQelJournal.h"

using MultiConvexityCornerZone = ZorAutoFilletMultiConvexityCornerZone;
using Element = ZorAutoFilletMultiConvexityCornerCuttingElement;
using CapConstructor = ZorAutoFilletMultiCvCuttingElementConstructor;
using FailureConstructor = ZorAutoFilletMultiCvFailureCuttingElementConstructor;

const char* MultiConvexityCornerZone::GetClassNameW() const { return "ZorAutoFilletMultiConvexityCornerZone"; }
double MultiConvexityCornerZone::GetBuildCostEstimation() { return 4687.5; }
const char* MultiConvexityCornerZone::GetTypeName() { return "MultiConvexityCornerZone"; }
MultiConvexityCornerZone* MultiConvexityCornerZone::AsMultiConvexityCornerZone() { return this; }
void MultiConvexityCornerZone::CreateCornerConstructor() {
  auto* const constructor = new ZorAutoFilletMultiConvexityCornerZoneConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

// The side, 1 or -1, chooses which way round the corner to walk from the odd link track. Without
// that track there is no starting point and the result is null.
ZorAutoBaseLinkTrack* MultiConvexityCornerZone::GetNextLinkTrack(int iSide) const {
  if (_OddLinkTrack) return FindNextLinkTrack(_OddLinkTrack, iSide);
  ZorQelnull();
  return nullptr;
}
// Test the returned pointer, not oEnd: a linear zone that is not bitangent gives null although
// oEnd has already been filled in.
ZorAutoFilletBitangentLinearZone* MultiConvexityCornerZone::GetNeighbourBitangentZone(int iSide, int& oEnd) const {
  oEnd = 0;
  const ZorAutoBaseLinkTrack* const link = GetNextLinkTrack(iSide);
  ZorAutoBaseZone* const other = link ? link->GetOtherZone(this) : nullptr;
  ZorAutoBaseLinearZone* const linear = other ? other->AsLinearZone() : nullptr;
  if (!linear) return nullptr;
  // The linear zone knows the link by its own side of it, hence the opposite track.
  oEnd = linear->GetEndOfLinkTrack(link->GetOppositeTrack());
  return linear->AsBitangentLinearZone();
}
ZorAutoBaseLinearZoneInit* MultiConvexityCornerZone::GetNeighbourInit(int iSide) const {
  int end = 0;
  const ZorAutoFilletBitangentLinearZone* const zone = GetNeighbourBitangentZone(iSide, end);
  return zone ? zone->GetLinearZoneInit(end) : nullptr;
}
// Read from the neighbour on side 1 alone. When that zone or its couple is absent, both the radius
// and the orientation come back as 0.
double MultiConvexityCornerZone::GetNeighbourRadius(int* oOrientation) const {
  int end = 0;
  const ZorAutoFilletBitangentLinearZone* const zone = GetNeighbourBitangentZone(1, end);
  const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = zone ? zone->GetBitangentCouple() : nullptr;
  if (oOrientation) *oOrientation = couple ? couple->GetOrientation() : 0;
  if (couple) return couple->GetRadius();
  ZorQelnull();
  return 0;
}

// A borrowed body still belongs to the init it came from, so only an owned one is removed from the
// factory.
Element::~ZorAutoFilletMultiConvexityCornerCuttingElement() {
  if (_Body && _OwnsBody) Oracle()->PersistentCellFactory()->RemoveBody(_Body);
}
const char* Element::GetClassNameW() const { return "ZorAutoFilletMultiConvexityCornerCuttingElement"; }
double Element::GetBuildCostEstimation() { return 1562.5; }
// The domain is null whatever the body, so callers have to work with the body as a whole.
void Element::GetCuttingElement(ZorPersistentBody*& oBody, ZorDomain*& oDomain) {
  oBody = _Body;
  oDomain = nullptr;
}
void Element::SetBody(ZorPersistentBody* iBody, bool iIsOwned) {
  _Body = iBody;
  _OwnsBody = iIsOwned;
}
void Element::CreateCapConstructor() {
  auto* const constructor = new CapConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

const char* CapConstructor::GetClassNameW() const { return "ZorAutoFilletMultiCvCuttingElementConstructor"; }
void CapConstructor::SetBuildableObject(Element* iElement) {
  ZorAutoBaseConstructor::SetBuildableObject(iElement);
  _Element = iElement;
}
// SweepBand reads the zone's result body, its persistent shell and the odd link's geo track, which
// exist only once the corner has been built.
void CapConstructor::SetExpectations() {
  if (!_Element) return ZorQelnull();
  SetExpecting(_Element->GetZone());
}
ZorAutoBaseConstructor* CapConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  auto* const constructor = new FailureConstructor(Oracle());
  constructor->SetBuildableObject(_Element);
  return constructor;
}

// Returns null when an input is absent, when the track is degenerate or when the sweep throws;
// Build turns each of these into a failure. On success the caller takes over the band.
ZorBody* CapConstructor::SweepBand(ZorAutoBaseThreadContext* iContext) const {
  const MultiConvexityCornerZone* const zone = _Element->GetZone();
  ZorAutoBaseLinkTrack* const odd = zone ? zone->GetOddLinkTrack() : nullptr;
  const ZorPersistentBody* const corner = zone ? zone->GetResultBody() : nullptr;
  const ZorAutoBaseGeoTrack* const geoTrack = odd ? odd->GetGeoTrack() : nullptr;
  ZorPersistentShell* const shell = zone ? zone->GetPersistentShell() : nullptr;
  if (!corner || !geoTrack || geoTrack->IsDegenerate() || !shell) return nullptr;
  const ZorAutoFilletRibbon* const ribbon =
      zone->GetCutRibbon()->GetRibbon() ? zone->GetCutRibbon()->GetRibbon()->AsFilletRibbon() : nullptr;
  // The guide is the odd link's edges, taken on the corner's result body; the reference is
  // extracted from the corner's own shell, so the band is oriented against the surface it has to
  // continue.
  const ZorTemporary<ZorBody> guide(geoTrack->CreateEdgesBody(iContext, corner));
  ZorRawCollint sides;
  sides.Append(1);
  const ZorTemporary<ZorBody> reference(corner->CreateExtractBodyFromShells(shell, sides));
  if (!ribbon || !guide || !reference) return nullptr;

  ZorGeoFactory* const factory = iContext->GetFactory();
  // A law is defined by pairs of parameter and value. Giving the same value at 0 and at 1 keeps it
  // constant over the whole guide.
  const auto createConstant = [&](double value) {
    ZorListVal<ZorMathPoint2D> pairs;
    for (const double parameter : {0.0, 1.0}) pairs.Append({parameter, value});
    return ZorTemporary<ZorLaw>(factory->CreateLaw(pairs));
  };
  // The angle is 180 all along, and the length is a tenth of the ribbon's radius: radius 5 gives
  // 0.5. The same length law is passed for both ends of the segment.
  const ZorTemporary<ZorLaw> angle = createConstant(180), length = createConstant(ribbon->GetRadius() / 10);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  ZorTopData topData(Oracle()->GetSoftwareConfiguration(), journal);
  Trace("#t : CreatingCapSurface");
  const ZorAutoOpCall call("FrFTopologicalSweep");
  // An exception from the operator must not leave this method, since a failed cap is an ordinary
  // outcome that Build reports through SetFailure.
  try {
    const std::unique_ptr<ZorFrFTopologicalSegmentSweep> sweep(
        ZorCreateFrFTopologicalSegmentSweep(factory, &topData, guide.get()));
    sweep->SetReference(reference.get());
    sweep->SetAngleLaw(angle.get());
    sweep->SetLengthLaws(length.get(), length.get());
    sweep->Run();
    return sweep->GetResult();
  } catch (ZorXHContext&) {
    Trace("#t : Error creating cap surface");
    return nullptr;
  }
}
void CapConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  if (!_Element) return ZorQelnull();
  ZorBody* const band = SweepBand(iContext->GetThreadContext());
  if (!band) return SetFailure();
  FreezeZorBody(band);
  // The persistent body is created here for this element alone, so it is marked as owned and the
  // element's destructor removes it.
  _Element->SetBody(Oracle()->PersistentCellFactory()->CreatePersistentBody(iContext->GetThreadContext(), band, 1), true);
  SetBuilt();
}

const char* FailureConstructor::GetClassNameW() const { return "ZorAutoFilletMultiCvFailureCuttingElementConstructor"; }
void FailureConstructor::SetBuildableObject(Element* iElement) {
  ZorAutoBaseConstructor::SetBuildableObject(iElement);
  _Element = iElement;
}
void FailureConstructor::SetExpectations() {
  if (!_Element) return ZorQelnull();
  SetExpecting(_Element->GetNeighbourInit());
}
void FailureConstructor::Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) {
  if (!_Element) return ZorQelnull();
  ZorPersistentBody* body = nullptr;
  ZorDomain* domain = nullptr;
  _Element->GetNeighbourInit()->GetCuttingElement(body, domain);
  // The body stays the property of the neighbour's init, so it is passed as not owned; marking it
  // owned would have it removed while that init still refers to it. The domain is not kept,
  // because the element hands out whole bodies.
  _Element->SetBody(body, false);
  SetBuilt();
}
