#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"

const char* ZorAutoBasePolyLineExtractCouple::GetClassNameW() const { return "ZorAutoBasePolyLineExtractCouple"; }

void ZorAutoBasePolyLineExtractCouple::SetExtract(int iNumber, ZorAutoBasePolyLineExtract* iExtract) {
  if (iNumber != 1 && iNumber != 2) return ZorQelnull();
  (iNumber == 1 ? _Extract1 : _Extract2) = iExtract;
  if (!iExtract) return ZorQelnull();
  iExtract->SetCouple(this);
}
ZorAutoBaseLinearZone* ZorAutoBasePolyLineExtractCouple::CreateZone() {
  auto* const zone = new ZorAutoBaseLinearZone(Oracle());
  zone->SetExtractCouple(this);
  return zone;
}
bool ZorAutoBasePolyLineExtractCouple::IsBitangentCouple() { return false; }
bool ZorAutoBasePolyLineExtractCouple::IsEnabled() { return true; }
ZorAutoDraftPolyLineExtractCouple* ZorAutoBasePolyLineExtractCouple::AsDraftExtractCouple() { return nullptr; }
ZorAutoFilletWallPolyLineExtractCouple* ZorAutoBasePolyLineExtractCouple::AsWallExtractCouple() { return nullptr; }
void ZorAutoBasePolyLineExtractCouple::OnExtractsSet() {}
bool ZorAutoBasePolyLineExtractCouple::GetRadius(int, double& oRadius) {
  oRadius = 0;
  return true;
}
bool ZorAutoBasePolyLineExtractCouple::IsPlainCouple() { return true; }

ZorAutoBasePolyLineExtract* ZorAutoBasePolyLineExtractCouple::GetExtract(int iSide) const {
  ZorAutoBasePolyLineExtract* const extract = iSide == 1 ? _Extract1 : iSide == -1 ? _Extract2 : nullptr;
  if (!extract) ZorQelnull();
  return extract;
}
ZorAutoBasePolyPoint* ZorAutoBasePolyLineExtractCouple::GetExtremityPoint(int iSide, int iEnd) const {
  const ZorAutoBasePolyLineExtract* const extract = GetExtract(iSide);
  return extract ? extract->GetExtremity(iEnd) : nullptr;
}
bool ZorAutoBasePolyLineExtractCouple::IsClosed() const {
  const ZorAutoBasePolyLineExtract *const first = GetExtract(1), *const second = GetExtract(-1);
  return first && second && (first->IsClosed() || second->IsClosed());
}
bool ZorAutoBasePolyLineExtractCouple::HasSameSupport() const {
  const ZorAutoBasePolyLineExtract *const first = GetExtract(1), *const second = GetExtract(-1);
  return first && second && first->GetSupport() == second->GetSupport();
}

bool ZorAutoBasePolyLineExtractCouple::GetEndGap(int iSide, double& oDistance) const {
  const ZorAutoBasePolyPoint *const last = GetExtremityPoint(iSide, 1), *const first = GetExtremityPoint(-iSide, -1);
  if (!last || !first) return false;
  ZorMathPoint from, to;
  last->GetPoint(from);
  first->GetPoint(to);
  oDistance = from.DistanceTo(to);
  return true;
}
bool ZorAutoBasePolyLineExtractCouple::ComputeEndAngle(int iSide, double& oAngle) const {
  const ZorAutoBasePolyPoint *const last = GetExtremityPoint(iSide, 1), *const first = GetExtremityPoint(-iSide, -1);
  if (!last || !first || !GetOrientation()) return false;
  ZorMathVector from, to, chord;
  last->GetNormal(from);
  first->GetNormal(to);
  last->ComputeChordDirection(chord);
  oAngle = from.GetAngleTo(to, chord * -GetOrientation());
  return true;
}
ZorAutoBasePolyLineExtractCouple* ZorAutoBasePolyLineExtractCouple::GetNeighbourCouple(int iSide, int iDirection,
                                                                                       int& oSide) const {
  oSide = 0;
  const ZorAutoBasePolyLineExtract* const extract = iSide == 1 || iSide == -1 ? GetExtract(iSide * iDirection) : GetExtract(0);
  const ZorAutoBasePolyLineExtract* const neighbour = extract ? extract->GetNeighbourExtract(iDirection) : nullptr;
  if (!neighbour) return nullptr;
  ZorAutoBasePolyLineExtractCouple* const couple = neighbour->GetCouple();
  if (!couple) {
    ZorQelnull();
    return nullptr;
  }
  if (neighbour == couple->_Extract1)
    oSide = -iDirection;
  else if (neighbour == couple->_Extract2)
    oSide = iDirection;
  else
    ZorQelnull();
  return couple;
}
void ZorAutoBasePolyLineExtractCouple::SetSideJoined(int iSide) {
  if (iSide != 1 && iSide != -1) return ZorQelnull();
  (iSide == 1 ? _JoinedPlus : _JoinedMinus) = true;
}
bool ZorAutoBasePolyLineExtractCouple::IsSideJoined(int iSide) const {
  if (iSide == 1 || iSide == -1) return iSide == 1 ? _JoinedPlus : _JoinedMinus;
  ZorQelnull();
  return false;
}
