#include "topology/ZorCell.h"

#include <algorithm>
#include <unordered_set>

#include "topology/ZorBodyTable.h"

ZorImplementClass(ZorCell, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorVertex, 1, ZorCell, "QelGeom");

ZorCell::~ZorCell() = default;

ZorListPtr<ZorCell> ZorCell::GetBoundary(int iDimension) const {
  const int dimension = iDimension < 0 ? GetDimension() - 1 : iDimension;
  ZorListPtr<ZorCell> boundary;
  std::unordered_set<const ZorCell*> seen;  // asked, never walked
  const auto add = [&](ZorCell* cell) {
    if (cell && seen.insert(cell).second) boundary.Append(cell);
  };
  if (const auto* const edge = dynamic_cast<const ZorEdge*>(this); edge && dimension == 0) {
    add(edge->GetStartVertex());
    add(edge->GetEndVertex());
  }
  for (const ZorUse<ZorDomain>& domain : OwnDomains())
    for (ZorCell* cell : domain->GetCells(dimension)) add(cell);
  if (const auto* const face = dynamic_cast<const ZorFace*>(this); face && dimension == 0)
    for (const ZorUse<ZorVertex>& vertex : face->GetInnerVertices()) add(vertex);
  return boundary;
}

ZorListPtr<ZorDomain> ZorCell::GetOwnDomains() const {
  ZorListPtr<ZorDomain> domains;
  for (const ZorUse<ZorDomain>& domain : OwnDomains()) domains.Append(domain.Get());
  return domains;
}

ZorListPtr<ZorDomain> ZorCell::GetDomains(const ZorBody* iBody) const {
  ZorListPtr<ZorDomain> domains;
  if (!iBody) return domains;
  for (ZorDomain* domain : GetHolders()) {
    const ZorCell* const owner = domain->GetOwner();
    const bool isInBody =
        owner ? iBody->Contains(owner) != 0 : std::ranges::find(domain->GetBodies(), iBody) != domain->GetBodies().end();
    if (isInBody && domains.Locate(domain) == 0) domains.Append(domain);
  }
  return domains;
}

ZorListVal<ZorCellUse> ZorCell::GetBounded(const ZorBody* iBody) const {
  const ZorBodyTable& table = iBody->GetTable();
  const int index = table.IndexOf(this);
  if (index < 0) return GetSupports(iBody);
  ZorListVal<ZorCellUse> bounded;
  const auto faceAt = [&](int face) { return table.Faces()[static_cast<std::size_t>(face)]; };
  if (const auto* const vertex = dynamic_cast<const ZorVertex*>(this)) {
    std::vector<ZorFace*> faces;
    const auto addFace = [&](ZorFace* face) {
      if (std::ranges::find(faces, face) == faces.end()) faces.push_back(face);
    };
    for (const std::int32_t place : table.EdgesOf(index)) {
      ZorEdge* const edge = table.Edges()[static_cast<std::size_t>(place)];
      bounded.Append({edge, 1, vertex->GetPoint()->GetPointOn(edge->GetEdgeCurve())});
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(place)) addFace(faceAt(use.Face));
    }
    for (ZorFace* face : vertex->GetFaces())
      if (table.IndexOf(face) >= 0) addFace(face);
    for (ZorFace* face : faces) bounded.Append({face, 1, vertex->GetPoint()->GetPointOn(face->GetSurface())});
  } else if (const auto* const edge = dynamic_cast<const ZorEdge*>(this)) {
    for (const ZorBodyTable::FaceUse& use : table.FacesOf(index))
      bounded.Append({faceAt(use.Face), use.Side, edge->GetPCurve(faceAt(use.Face), use.Side)});
  } else if (GetDimension() == 2) {
    for (ZorShell* shell : table.ShellsOf(index))
      if (ZorCell* const volume = shell->GetOwner()) bounded.Append({volume, shell->GetOrientation(this), nullptr});
  }
  return bounded;
}

ZorListVal<ZorCellUse> ZorCell::GetSupports(const ZorBody* iBody) const {
  ZorListVal<ZorCellUse> supports;
  if (!_Supports || !GetFactory()) return supports;
  for (const Support& support : *_Supports) {
    auto* const cell = dynamic_cast<ZorCell*>(GetFactory()->FindObject(support.Cell));
    if (cell && iBody->Contains(cell))
      supports.Append({cell, support.Orientation, dynamic_cast<ZorGeometry*>(GetFactory()->FindObject(support.Geometry))});
  }
  return supports;
}

void ZorCell::AddSupport(const ZorCell* iSupport, short iOrientation, const ZorGeometry* iGeometry) {
  if (!_Supports) _Supports = std::make_unique<std::vector<Support>>();
  const std::uint32_t tag = iSupport->GetPersistentTag();
  if (std::ranges::find(*_Supports, tag, &Support::Cell) == _Supports->end())
    _Supports->push_back({tag, iGeometry ? iGeometry->GetPersistentTag() : 0, iOrientation});
}
void ZorCell::CopySupports(const ZorCell* iFrom) {
  _Supports = iFrom->_Supports ? std::make_unique<std::vector<Support>>(*iFrom->_Supports) : nullptr;
}
void ZorCell::ForgetSupports() { _Supports.reset(); }

void ZorCell::Touch() {
  ForgetBoundingBox();
  _Shape.Forget();
  TouchHolders();
}
void ZorCell::TouchHolders() {
  for (ZorDomain* domain : GetHolders()) domain->Touch();
}

ZorVertex::ZorVertex(ZorGeoFactory* iFactory, ZorPoint* iPoint) : ZorCell(iFactory), _Point(iPoint) {}
void ZorVertex::SetPoint(ZorPoint* iPoint) {
  _Point = iPoint;
  Touch();
}
int ZorVertex::IsInfinite() const { return _Point->IsInfinite(); }
ZorMathBox ZorVertex::ComputeBoundingBox() const { return _Point->GetBoundingBox(); }
void ZorVertex::TouchHolders() {
  ZorCell::TouchHolders();
  for (ZorEdge* edge : GetEdges()) edge->Touch();
  for (ZorFace* face : GetFaces()) face->Touch();
}
