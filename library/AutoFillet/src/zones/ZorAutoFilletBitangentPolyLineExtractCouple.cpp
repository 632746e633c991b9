/*
 * Turns a couple of poly-line extracts with one radius into a fillet zone that is ready to be cut.
 * DetectSnapping records whether faces at the two points of a reference couple can confront each
 * other. CreateZone wires zone, ribbon and recursive cut engine together and passes the helper
 * objects on through the caller's list.
 */
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"

#include "AutoBase/ZorAutoBaseCutEngine.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"
#include "AutoFillet/ZorAutoFilletRibbon.h"

using BitangentPolyLineExtractCouple = ZorAutoFilletBitangentPolyLineExtractCouple;

const char* BitangentPolyLineExtractCouple::GetClassNameW() const { return "ZorAutoFilletBitangentPolyLineExtractCouple"; }
bool BitangentPolyLineExtractCouple::IsBitangentCouple() { return true; }
// The index is ignored, as the radius is the same all along the couple.
bool BitangentPolyLineExtractCouple::GetRadius(int, double& oRadius) {
  oRadius = _Radius;
  return true;
}
bool BitangentPolyLineExtractCouple::IsPlainCouple() { return false; }

void BitangentPolyLineExtractCouple::DetectSnapping(const ZorAutoBasePolyPointCouple* iReference) {
  ZorAutoBasePolyPoint *first = nullptr, *second = nullptr;
  if (iReference) iReference->GetPoints(first, second);
  // Only two points on the same poly-line can snap; a missing reference or point leaves the flag
  // as it is.
  if (!first || !second || first->GetPolyLine() != second->GetPolyLine()) return;
  ZorAutoBasePolyLineSupport* const support = first->GetPolyLineSupport();
  const ZorAutoFilletPolyLineSupport* const filletSupport = support ? support->AsFilletSupport() : nullptr;
  const ZorAutoBaseUVWContextSet *const ofFirst = first->GetUVWContextSet(), *const ofSecond = second->GetUVWContextSet();
  if (!filletSupport || !ofFirst || !ofSecond) return;
  int convexity = 0;
  bool hasFilletAtEnd = false;
  // The first pair of faces that fits is enough. Convexity and the end flag are filled by the call
  // but not used here.
  for (const ZorAutoBaseUVContext& place : ofFirst->GetUVContexts())
    for (const ZorAutoBaseUVContext& other : ofSecond->GetUVContexts())
      if (filletSupport->FindConfrontableFaces(place.GetFace(), other.GetFace(), convexity, nullptr, hasFilletAtEnd, 0)) {
        _Snapping = true;
        return Trace("#t: snapping detected");
      }
}

ZorAutoBaseLinearZone* BitangentPolyLineExtractCouple::CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects) {
  auto* const zone = new ZorAutoFilletBitangentLinearZone(Oracle());
  zone->SetBitangentCouple(this);
  auto ribbon = std::make_unique<ZorAutoFilletRibbon>(Oracle(), zone);
  ZorMathPoint middle;
  const ZorAutoBasePolyLineExtract* const extract = GetExtract(1);
  // Without a middle point the ribbon simply gets no check point.
  if (extract && extract->GetMiddlePoint(middle)) ribbon->SetCheckPoint(middle, _Radius);
  // The cut ribbon takes over the ribbon, while the engine gets a plain pointer to the cut ribbon;
  // both are appended to ioObjects, the zone is returned.
  auto* const cutRibbon = new ZorAutoBaseCutRibbon(Oracle(), std::move(ribbon));
  auto* const engine = new ZorAutoBaseRecursiveCutEngine(Oracle(), cutRibbon);
  zone->SetRecursiveCutEngine(engine);
  ioObjects.Append(cutRibbon);
  ioObjects.Append(engine);
  return zone;
}
