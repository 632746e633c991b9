/*
 * Keeps the state of one offset computation: the skins and wires given by the caller and
 * everything derived from them. Restart throws away the derived part and resets the given part, so
 * that the same input can be computed again. Lookups go by the identity of a body, and progress
 * can tell the run to stop.
 */
#include "ZorhvoHybridVariableOffsetContext.h"

#include "Registration/ZorBrindleLoad.h"
#include "ZorhvoConnectedConstantSubBodies.h"
#include "ZorhvoInputWire.h"
#include "ZorhvoSmoothZone.h"
#include "stream/ZorQelProgressBar.h"

ZorhvoHybridVariableOffsetContext::ZorhvoHybridVariableOffsetContext(ZorBody* iBaseSurface, ZorTopOperator* iOperator)
    : ZorhvoContext(iBaseSurface, iOperator),
      BaseSurface(iBaseSurface),
      SubBodies(*this, "SubBody"),
      InputWires(*this, "InputW"),
      InputVertices(*this, "InputV"),
      Groups(*this, "Connect"),
      SmoothZones(*this, "SthZone") {}
ZorhvoHybridVariableOffsetContext::~ZorhvoHybridVariableOffsetContext() = default;

void ZorhvoHybridVariableOffsetContext::Restart() {
  SmoothZones.DeleteAll();
  Groups.DeleteAll();
  Anomalies.DeleteAll();
  for (ZorhvoSubBodyOffset* skin : SubBodies.NewestFirst()) {
    // Skins that were given survive with their state reset; those made during the run are deleted.
    if (skin->IsGiven())
      skin->Restart();
    else
      delete skin;
  }
  for (ZorhvoInputWire* wire : InputWires.NewestFirst()) wire->Restart();
  NumberOfFaces = 0;
  MayGoOn = true;
  _Progress = 0;
}

// Compares pointers, so an equal copy of the body is not found. Derived skins are passed over even
// if their body matches.
ZorhvoSubBodyOffset* ZorhvoHybridVariableOffsetContext::FindSubBodyOffset(const ZorBody* iSkin) const {
  for (ZorhvoSubBodyOffset* skin : SubBodies.NewestFirst())
    if (skin->IsGiven() && skin->GetBody() == iSkin) return skin;
  return nullptr;
}

ZorhvoInputWire* ZorhvoHybridVariableOffsetContext::FindInputWire(const ZorBody* iWire) const {
  for (ZorhvoInputWire* wire : InputWires.NewestFirst())
    if (wire->GetBody() == iWire) return wire;
  return nullptr;
}

void ZorhvoHybridVariableOffsetContext::Advance(double iProgress) {
  _Progress += iProgress;
  // Sums of fractions can end just below 100 or go beyond it; both become exactly 100.
  if (_Progress > 100 - RelativeFactor) _Progress = 100;
  if (ZorSwitch.ZorHybridVariableOffset_DisplaySetProgress != 0)
    ZorQelOutput::GetOut() << "ZorHybridVariableOffset - ProgressBar = " << _Progress << "%\n";
  // A zero from the bar asks for a stop. It is only recorded in MayGoOn, which the callers have to
  // test themselves.
  if (ProgressBar) MayGoOn = ProgressBar->SetProgress(_Progress, 100, 0) != 0;
}
