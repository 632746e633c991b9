/*
 * Creates and owns persistent cells, shells and bodies, and keeps the books that tie them to plain
 * geometry. What is made goes into vectors of unique pointers, so the raw pointers handed out stay
 * valid as the vectors grow. _Uses counts the persistent bodies round each body, so that
 * RemoveBody knows when the last one goes. Lookups start from a cell in _Represented, and
 * GetUniquePersistentCell settles several answers into one by way of a union.
 */
#include "persistent/ZorPersistentCellFactory.h"

#include <algorithm>

#include "persistent/ZorPersistentBody.h"

ZorPersistentCellFactory::ZorPersistentCellFactory(ZorSoftwareConfiguration* iConfiguration) : _Configuration(iConfiguration) {}
ZorPersistentCellFactory::~ZorPersistentCellFactory() = default;

template <class T>
T* ZorPersistentCellFactory::Keep(std::unique_ptr<T> iCell) {
  T* const cell = iCell.get();
  _Cells.push_back(std::move(iCell));
  return cell;
}

ZorPersistentCell* ZorPersistentCellFactory::CreateCell(int iDimension) {
  switch (iDimension) {
    case 0:
      return CreatePersistentVertex();
    case 1:
      return Keep(std::unique_ptr<ZorPersistentEdge>(new ZorPersistentEdge(*this)));
    case 2:
      return Keep(std::unique_ptr<ZorPersistentFace>(new ZorPersistentFace(*this)));
    default:
      return Keep(std::unique_ptr<ZorPersistentCell>(new ZorPersistentCell(*this, iDimension)));
  }
}

template <class Body>
Body* ZorPersistentCellFactory::CreateBody(ZorBody* iBody) {
  if (!iBody) return nullptr;
  auto made = std::unique_ptr<Body>(new Body(*this, iBody));
  Body* const body = made.get();
  _Bodies.push_back(std::move(made));
  // RemoveBody looks this entry up without a check, so each persistent body has to be counted when
  // it is made.
  ++_Uses[iBody];
  return body;
}

ZorPersistentBody* ZorPersistentCellFactory::CreatePersistentBody(ZorAutoBaseThreadContext*, ZorBody* iBody, int) {
  return CreateBody<ZorPersistentBody>(iBody);
}
ZorPersistentBody* ZorPersistentCellFactory::CreatePersistentBodyHelper(ZorBody* iBody, bool, bool iMakesFaces, bool, bool) {
  ZorPersistentBody* const body = CreateBody<ZorPersistentBody>(iBody);
  if (body && iMakesFaces) body->CreateCellsFromZorBody(nullptr);
  return body;
}
ZorPersistentSkin* ZorPersistentCellFactory::CreatePersistentSkin(ZorAutoBaseThreadContext*, ZorBody* iBody, int) {
  return CreateBody<ZorPersistentSkin>(iBody);
}
ZorPersistentSkin* ZorPersistentCellFactory::CreatePersistentSkinFromZorShell(ZorShell* iShell, ZorAutoBaseThreadContext*, int) {
  if (!iShell || !iShell->GetFactory()) return nullptr;
  ZorBody* const body = iShell->GetFactory()->CreateBody();
  body->AddDomain(iShell);
  body->Freeze();
  return CreateBody<ZorPersistentSkin>(body);
}

void ZorPersistentCellFactory::RemoveBody(ZorPersistentBody* iBody, bool iWithBody) {
  if (!iBody || !iBody->_Body) return;
  // The list is taken out first, so the loop runs over its own copy even if SetPieces touches the
  // body's.
  for (ZorPersistentCell* cell : std::exchange(iBody->_Cells, {})) cell->SetPieces(iBody, {});
  const ZorHandle<ZorBody> body = std::exchange(iBody->_Body, {});
  const auto uses = _Uses.find(body);
  // With two persistent bodies round one body the count is 2: the first removal leaves 1 and the
  // body stays, the second reaches 0, drops the entry and, if iWithBody is set, removes the body
  // from its factory.
  const bool isShared = --uses->second > 0;
  if (!isShared) _Uses.erase(uses);
  if (iWithBody && !isShared && body->GetFactory()) body->GetFactory()->Remove(body, 1);
}

ZorPersistentVertex* ZorPersistentCellFactory::CreatePersistentVertex() {
  return Keep(std::unique_ptr<ZorPersistentVertex>(new ZorPersistentVertex(*this)));
}

ZorPersistentShell* ZorPersistentCellFactory::CreatePersistentShell(const ZorListPtr<ZorPersistentFace>& iFaces,
                                                                    const ZorRawCollint* iSides) {
  ZorRawCollint sides;
  // Lists count from 1. With three faces and the sides 1 and -1, the third face gets 0; sides
  // beyond the last face are ignored.
  for (int i = 1; i <= iFaces.Size(); i++) sides.Append(iSides && i <= iSides->Size() ? (*iSides)[i] : 0);
  _Shells.emplace_back(new ZorPersistentShell(*this, iFaces, sides));
  return _Shells.back().get();
}

ZorPersistentCell* ZorPersistentCellFactory::CreateUnionPersistentCell(const ZorListPtr<ZorPersistentCell>& iCells) {
  ZorListPtr<ZorPersistentCell> children = iCells;
  children.RemoveNulls();
  children.RemoveDuplicates();
  if (children.Size() == 0) return nullptr;
  ZorPersistentCell* const all = CreateCell(children[1]->GetDimension());
  all->_Children = children;
  for (ZorPersistentCell* child : children) child->_Unions.Append(all);
  return all;
}

ZorListPtr<ZorPersistentCell> ZorPersistentCellFactory::GetPersistentCells(const ZorCell* iCell) const {
  ZorListPtr<ZorPersistentCell> cells;
  if (const auto known = _Represented.find(iCell); known != _Represented.end())
    for (ZorPersistentCell* cell : known->second) cells.Append(cell);
  return cells;
}

ZorPersistentCell* ZorPersistentCellFactory::GetUniquePersistentCell(ZorCell* iCell, int iMakesOne) {
  if (!iCell) return nullptr;
  ZorListPtr<ZorPersistentCell> cells = GetPersistentCells(iCell);
  // What is in a union that stands for the cell too doesn't count beside it.
  const ZorListPtr<ZorPersistentCell> all = cells;
  // If the cell stands for A, B and their union U, then A and B drop out and U is returned, so no
  // second union is made. The loop runs over the copy because cells shrinks.
  for (const ZorPersistentCell* cell : all) cells.Remove(cell->GetChildren());
  if (cells.Size() == 1) return cells[1];
  if (!iMakesOne) return nullptr;
  ZorPersistentCell* const made = cells.Size() == 0 ? CreateCell(iCell->GetDimension()) : CreateUnionPersistentCell(cells);
  // A null container lets the piece count in whichever body holds the cell.
  made->SetPieces(nullptr, {{iCell, 1}});
  return made;
}
