/*
 * Answers what lies under a cell, what it bounds and what it rests on, and passes changes upwards.
 * Questions about a body go through its ZorBodyTable or the cell's back links; a cell that the
 * table does not know is answered from its supports, which are kept as tags and looked up in the
 * factory. Touch drops the cell's own caches and then calls the virtual TouchHolders, which a
 * vertex extends to its edges and faces.
 */
#include "topology/ZorCell.h"

#include <algorithm>

#include "topology/ZorBodyTable.h"
#include "topology/ZorCellWalk.h"

ZorImplementClass(ZorCell, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorVertex, 1, ZorCell, "QelGeom");

ZorCell::~ZorCell() = default;

ZorListPtr<ZorCell> ZorCell::GetBoundary(int iDimension) const {
  const int dimension = iDimension < 0 ? GetDimension() - 1 : iDimension;
  ZorListPtr<ZorCell> boundary;
  // A vertex has nothing below it: its default dimension is -1, which ends here with an empty
  // list, as does a dimension not below the cell's own.
  if (dimension < 0 || dimension >= GetDimension()) return boundary;
  ZorCellIndex seen;
  ZorVisitCells(const_cast<ZorCell*>(this), dimension, [&](ZorCell* cell) {
    // A cell can be reached by several ways, such as a vertex through two edges of a loop; the
    // first meeting fixes its position.
    if (seen.Add(cell)) boundary.Append(cell);
  });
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
  // Holders come from all bodies, so each one is tested against this body, directly or through the
  // cell that owns it.
  for (ZorDomain* domain : GetHolders()) {
    // The shell of a solid may stand in another body by itself.
    const bool isInBody = std::ranges::find(domain->GetBodies(), iBody) != domain->GetBodies().end() ||
                          (domain->GetOwner() && iBody->Contains(domain->GetOwner()));
    if (isInBody && domains.Locate(domain) == 0) domains.Append(domain);
  }
  return domains;
}

// Edges go straight into the result, faces are gathered first, since neighbouring edges share
// them. At a cube's corner 3 edges have 6 face uses, which leave 3 faces and 6 entries in all.
static void AddCellsRound(const ZorVertex& iVertex, int iIndex, const ZorBodyTable& iTable, ZorListVal<ZorCellUse>& ioBounded) {
  ZorPoint* const point = iVertex.GetPoint();
  std::vector<ZorFace*> faces;
  const auto addFace = [&](ZorFace* face) {
    if (std::ranges::find(faces, face) == faces.end()) faces.push_back(face);
  };
  for (const std::int32_t place : iTable.EdgesOf(iIndex)) {
    ZorEdge* const edge = iTable.Edges()[static_cast<std::size_t>(place)];
    ioBounded.Append({edge, 1, point->GetPointOn(edge->GetEdgeCurve())});
    for (const ZorBodyTable::FaceUse& use : iTable.FacesOf(place)) addFace(iTable.Faces()[static_cast<std::size_t>(use.Face)]);
  }
  // Faces that have the vertex inside are not reached through its edges. These links cover any
  // body, so the table sorts out the strangers.
  for (ZorFace* face : iVertex.GetFaces())
    if (iTable.IndexOf(face) >= 0) addFace(face);
  for (ZorFace* face : faces) ioBounded.Append({face, 1, point->GetPointOn(face->GetSurface())});
}

ZorListVal<ZorCellUse> ZorCell::GetBounded(const ZorBody* iBody) const {
  ZorListVal<ZorCellUse> bounded;
  if (!iBody) return bounded;
  const ZorBodyTable& table = iBody->GetTable();
  const int index = table.IndexOf(this);
  if (index < 0) return GetSupports(iBody);
  switch (GetDimension()) {
    case 0:
      AddCellsRound(*static_cast<const ZorVertex*>(this), index, table, bounded);
      break;
    case 1:
      // An edge that stands twice in one face gives two entries, each with its side and the curve
      // for that side.
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(index)) {
        ZorFace* const face = table.Faces()[static_cast<std::size_t>(use.Face)];
        bounded.Append({face, use.Side, static_cast<const ZorEdge*>(this)->GetPCurve(face, use.Side)});
      }
      break;
    case 2:
      // A shell without an owner in this body gives no entry, so a face of an open shell may bound
      // nothing. The sense is 2 where the face stands in the shell both ways.
      for (std::size_t i = 0; i < table.ShellsOf(index).size(); i++)
        if (ZorCell* const volume = table.ShellsOf(index)[i]->GetOwner(iBody))
          bounded.Append({volume, table.SensesOf(index)[i], nullptr});
      break;
    default:
      break;
  }
  return bounded;
}

ZorListVal<ZorCellUse> ZorCell::GetSupports(const ZorBody* iBody) const {
  ZorListVal<ZorCellUse> supports;
  if (!_Supports || !GetFactory() || !iBody) return supports;
  for (const Support& support : *_Supports) {
    // The tag is resolved at each call, and supports outside the given body are left out. The
    // contact geometry is null if the object found is not a geometry.
    auto* const cell = static_cast<ZorCell*>(GetFactory()->FindObject(support.Cell, ZorType::Cell));
    if (iBody->Contains(cell))
      supports.Append({cell, support.Orientation, dynamic_cast<ZorGeometry*>(GetFactory()->FindObject(support.Geometry))});
  }
  return supports;
}

void ZorCell::AddSupport(const ZorCell* iSupport, short iOrientation, const ZorGeometry* iGeometry) {
  if (!iSupport) return;
  if (!_Supports) _Supports = std::make_unique<std::vector<Support>>();
  const Support support{iSupport->GetPersistentTag(), iGeometry ? iGeometry->GetPersistentTag() : 0, iOrientation};
  // One link for each support cell: adding it again replaces sign and geometry but keeps its
  // position.
  const auto known = std::ranges::find(*_Supports, support.Cell, &Support::Cell);
  if (known == _Supports->end())
    _Supports->push_back(support);
  else
    *known = support;
}
void ZorCell::CopySupports(const ZorCell* iFrom) {
  // Replaces the links held so far, also by none if the source has none. The copy is separate, so
  // later changes to one cell do not reach the other.
  if (iFrom != this) _Supports = iFrom->_Supports ? std::make_unique<std::vector<Support>>(*iFrom->_Supports) : nullptr;
}
void ZorCell::ForgetSupports() { _Supports.reset(); }

// Own caches go first, then those of the holders, which were derived from this cell.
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
  // The new point must be in place before Touch, so that whatever is computed afterwards starts
  // from it.
  _Point = iPoint;
  Touch();
}
int ZorVertex::IsInfinite() const { return _Point->IsInfinite(); }
ZorMathBox ZorVertex::ComputeBoundingBox() const { return _Point->GetBoundingBox(); }
void ZorVertex::TouchHolders() {
  // Edges that end here and faces that have the vertex inside are not domains, so the base class
  // does not reach them. Without these calls their boxes and shapes would still show the old
  // point.
  ZorCell::TouchHolders();
  for (ZorEdge* edge : GetEdges()) edge->Touch();
  for (ZorFace* face : GetFaces()) face->Touch();
}
