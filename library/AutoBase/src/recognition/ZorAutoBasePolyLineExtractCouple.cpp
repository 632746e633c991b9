#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"

#include "AutoBase/ZorAutoBaseLinearZone.h"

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
