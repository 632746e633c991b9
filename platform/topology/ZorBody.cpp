/*
 * Keeps an ordered set of domains and answers questions about their cells. Cells and neighbours
 * come from a table that is built at the first question and shared by later ones. Adding or
 * removing a domain updates the domain's link back to the body and then calls Touch, which drops
 * whatever was derived from the old state and takes a new change mark.
 */
#include "topology/ZorBody.h"

#include <algorithm>

#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

ZorImplementClass(ZorBody, 1, ZorGeometry, "QelGeom");

ZorBody* ZorGeoFactory::CreateBody() { return new ZorBody(this); }

// Marks start at 1 and come from one counter for all bodies, so neither two bodies nor two states
// of one share a mark. Relaxed order is enough, as only the number itself matters.
static std::uint64_t TakeMark() {
  static std::atomic<std::uint64_t> last{0};
  return last.fetch_add(1, std::memory_order_relaxed) + 1;
}

ZorBody::ZorBody(ZorGeoFactory* iFactory) : ZorGeometry(iFactory), _ChangeMark(TakeMark()) {}
ZorBody::~ZorBody() {
  // A domain shared with another body can outlive this one and must not keep a pointer to it.
  for (const ZorUse<ZorDomain>& domain : _Domains) domain->_Bodies.Remove(this);
}

ZorDomain* ZorBody::GetDomain(int iPos) const {
  return iPos < 1 || iPos > GetNumberOfDomains() ? nullptr : _Domains[static_cast<std::size_t>(iPos) - 1].Get();
}
ZorListPtr<ZorDomain> ZorBody::GetDomains(int iLow, int iHigh) const {
  ZorListPtr<ZorDomain> domains;
  for (const ZorUse<ZorDomain>& domain : _Domains) {
    if (domain->GetDimension() >= iLow && domain->GetDimension() <= iHigh) domains.Append(domain.Get());
    if (domain->GetDimension() != 3 || iLow > 2 || iHigh < 2) continue;
    // Shells follow their solid. For one solid, 2 to 3 gives the solid and then its shells, 2 to 2
    // the shells alone, 3 to 3 the solid alone.
    for (const ZorDomain::Entry& volume : domain->GetEntries())
      for (const ZorUse<ZorDomain>& shell : volume.Cell->OwnDomains()) domains.Append(shell.Get());
  }
  return domains;
}

int ZorBody::Contains(const ZorCell* iCell) const { return iCell && GetTable().IndexOf(iCell) >= 0; }

ZorListPtr<ZorCell> ZorBody::GetCells(int iDimension) const {
  ZorListPtr<ZorCell> cells;
  const ZorBodyTable& table = GetTable();
  const auto add = [&](int dimension, const auto& typed) {
    if (iDimension == dimension || iDimension < 0)
      for (ZorCell* cell : typed) cells.Append(cell);
  };
  add(0, table.Vertices());
  add(1, table.Edges());
  add(2, table.Faces());
  add(3, table.Volumes());
  return cells;
}

int ZorBody::GetDimension(int* oUniform, int* oValid) const {
  const int first = _Domains.empty() ? -1 : _Domains.front()->GetDimension();
  const auto isUniform = [&](const ZorUse<ZorDomain>& domain) { return domain->GetDimension() == first; };
  const auto isFilled = [](const ZorUse<ZorDomain>& domain) { return domain->GetNumberOfCells() > 0; };
  // Without domains both outputs are 1, since no domain contradicts them, while the dimension is
  // -1.
  if (oUniform) *oUniform = std::ranges::all_of(_Domains, isUniform);
  if (oValid) *oValid = std::ranges::all_of(_Domains, isFilled);
  return first;
}

ZorDomain* ZorBody::CreateDomain(int iDimension) { return ZorTopBuilder(GetFactory()).CreateDomain(iDimension); }
void ZorBody::AddDomain(ZorDomain* iDomain, int) {
  // Null or a domain already held changes nothing, so the table and the mark stay as they are.
  if (!iDomain || std::ranges::find(_Domains, iDomain, &ZorUse<ZorDomain>::Get) != _Domains.end()) return;
  _Domains.emplace_back(iDomain);
  iDomain->_Bodies.Add(this);
  Touch();
}
void ZorBody::RemoveDomain(ZorDomain* iDomain) {
  const auto found = std::ranges::find(_Domains, iDomain, &ZorUse<ZorDomain>::Get);
  if (found == _Domains.end()) return;
  iDomain->_Bodies.Remove(this);
  _Domains.erase(found);
  Touch();
}

void ZorBody::Complete(int, const char*, ZorTopData*) {
  for (const ZorUse<ZorDomain>& domain : _Domains) domain->Complete();
  for (ZorVolume* volume : GetCells<ZorVolume>()) volume->PutOuterShellFirst();
}

const ZorBodyTable& ZorBody::GetTable() const {
  return _Table.Get([&] { return std::make_unique<ZorBodyTable>(*this); });
}
void ZorBody::Touch() {
  // References from GetTable end here, so fetch the table again after a change.
  ForgetBoundingBox();
  _Shape.Forget();
  _Table.Forget();
  _ChangeMark = TakeMark();
}

int ZorBody::IsInfinite() const {
  // One infinite vertex is enough; a body without vertices counts as finite.
  return std::ranges::any_of(GetTable().Vertices(), [](const ZorVertex* vertex) { return vertex->IsInfinite() != 0; });
}
ZorMathBox ZorBody::ComputeBoundingBox() const {
  ZorMathBox box;
  for (const ZorUse<ZorDomain>& domain : _Domains) box.AddInside(domain->GetBoundingBox());
  return box;
}

void FreezeZorBody(ZorBody* iBody) {
  if (iBody) iBody->Freeze();
}
void ZorBodyPutName(ZorBody* iBody, const char* iName) {
  if (iBody) iBody->SetName(iName);
}
