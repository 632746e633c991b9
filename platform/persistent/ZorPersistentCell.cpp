/*
 * Records which cells of which bodies stand for a persistent cell, and answers questions about it.
 * The pieces are kept per body in _Representations, while the factory's _Represented leads back
 * from a cell to its persistent cells and the body's _Cells lists who stands in it. SetPieces
 * changes all three together, and AddPieces, SetRepresentationInContainer, CopyRepresentation and
 * InvertRepresentationInContainer end there. Reading goes through FindPieces, which falls back on
 * other bodies and on the children when nothing was recorded for the body. The typed classes for
 * vertices, edges and faces wrap these methods and cast the results.
 */
#include "persistent/ZorPersistentCell.h"

#include <algorithm>

#include "persistent/ZorPersistentBody.h"
#include "stream/ZorQelOutput.h"
#include "system/ZorError.h"

ZorOwnedByPersistentCellFactory::~ZorOwnedByPersistentCellFactory() = default;

ZorPersistentCell::ZorPersistentCell(ZorPersistentCellFactory& iFactory, int iDimension)
    : ZorOwnedByPersistentCellFactory(iFactory), _Dimension(iDimension) {}
ZorPersistentCell::~ZorPersistentCell() = default;

// The dimension alone decides the cast, so a persistent cell must be created as the class that
// fits its dimension. The two casts below rest on the same rule.
ZorPersistentVertex* ZorPersistentCell::CastToVertex() {
  return _Dimension == 0 ? static_cast<ZorPersistentVertex*>(this) : nullptr;
}
ZorPersistentEdge* ZorPersistentCell::CastToEdge() { return _Dimension == 1 ? static_cast<ZorPersistentEdge*>(this) : nullptr; }
ZorPersistentFace* ZorPersistentCell::CastToFace() { return _Dimension == 2 ? static_cast<ZorPersistentFace*>(this) : nullptr; }

// Null means that nothing was recorded; an empty list does not occur, since SetPieces removes a
// representation that loses its last piece. The pointer leads into _Representations, so it must
// not be used after a call of SetPieces, which may move or erase the entry.
const ZorPersistentCell::Pieces* ZorPersistentCell::FindToldPieces(const ZorPersistentBody* iBody) const {
  const auto told = std::ranges::find(_Representations, iBody, &Representation::Container);
  return told == _Representations.end() ? nullptr : &told->Cells;
}

// The cell alone decides what is a duplicate, not the side: with {F, 1} in the list, {F, -1} is
// ignored and the first side stays.
static void AddPiece(auto& ioPieces, const auto& iPiece) {
  if (std::ranges::none_of(ioPieces, [&](const auto& piece) { return piece.Cell == iPiece.Cell; })) ioPieces.push_back(iPiece);
}

// Climbs from the cell, since the body may be one that grows all the time: its table would be made anew at each question.
static bool Holds(const ZorBody* iBody, const ZorCell* iCell) {
  const auto holds = [iBody](const ZorCell* cell) { return Holds(iBody, cell); };
  // A cell is in the body when a domain that holds it belongs to the body, or when the cell that
  // owns such a domain is in it by the same test. An edge is thus found through the face whose
  // domain holds it, and that face through a domain of the body.
  for (const ZorDomain* domain : iCell->GetHolders()) {
    if (std::ranges::find(domain->GetBodies(), iBody) != domain->GetBodies().end()) return true;
    if (domain->GetOwner() && holds(domain->GetOwner())) return true;
  }
  // Vertices need a second way up, through their edges and faces, because the domains that hold
  // them directly may not lead to the body.
  if (iCell->GetDimension() != 0) return false;
  const auto* const vertex = static_cast<const ZorVertex*>(iCell);
  return std::ranges::any_of(vertex->GetEdges(), holds) || std::ranges::any_of(vertex->GetFaces(), holds);
}

// What was recorded for the body wins, even if other bodies would offer more. Otherwise the pieces
// recorded elsewhere are kept as far as this body holds them too, with their sides. The result is
// a copy, so it can be changed and handed to SetPieces.
ZorPersistentCell::Pieces ZorPersistentCell::FindPieces(const ZorPersistentBody* iBody) const {
  if (!iBody || !iBody->_Body) return {};
  if (const Pieces* const told = FindToldPieces(iBody)) return *told;
  Pieces pieces;
  for (const Representation& other : _Representations)
    for (const Piece& piece : other.Cells)
      if (Holds(iBody->_Body, piece.Cell)) AddPiece(pieces, piece);
  // The children are asked when the cell has nothing of its own here: a union of A and B without
  // pieces gets those of A, then those of B, and the children go on to their own children in the
  // same way.
  if (pieces.empty())
    for (const ZorPersistentCell* child : _Children)
      for (const Piece& piece : child->FindPieces(iBody)) AddPiece(pieces, piece);
  return pieces;
}

// Replaces all pieces for this body; an empty list takes the cell out of it. Going from {F1, F2}
// to {F2, F3}, F3 is entered in _Represented, F1 is forgotten and F2 keeps its entry. A null body
// is allowed and gets a representation that no body lists.
void ZorPersistentCell::SetPieces(ZorPersistentBody* ioBody, Pieces iPieces) {
  auto told = std::ranges::find(_Representations, ioBody, &Representation::Container);
  Pieces gone;
  if (told != _Representations.end()) {
    gone = std::exchange(told->Cells, {});
  } else if (!iPieces.empty()) {
    // The body lists the cell once, when its first pieces arrive. Replacing them later leaves its
    // place in _Cells as it was.
    told = _Representations.insert(_Representations.end(), {ioBody, {}});
    if (ioBody) ioBody->_Cells.push_back(this);
  }
  auto& represented = GetPersistentCellFactoryRef()._Represented;
  for (const Piece& piece : iPieces) {
    std::vector<ZorPersistentCell*>& cells = represented[piece.Cell];
    if (std::ranges::find(cells, this) == cells.end()) cells.push_back(this);
  }
  if (!iPieces.empty()) {
    told->Cells = std::move(iPieces);
  } else if (told != _Representations.end()) {
    _Representations.erase(told);
    if (ioBody) std::erase(ioBody->_Cells, this);
  }
  // This has to come after the new pieces are stored, because Forget looks through
  // _Representations. Called earlier, it would find F2 nowhere and remove an entry that is still
  // needed.
  for (const Piece& piece : gone) Forget(piece.Cell);
}

// Extends the recorded pieces, not those that FindPieces would deduce. When both lists are empty
// nothing is written, so no empty representation arises.
void ZorPersistentCell::AddPieces(ZorPersistentBody* ioBody, const Pieces& iPieces) {
  const Pieces* const told = FindToldPieces(ioBody);
  Pieces pieces = told ? *told : Pieces();
  for (const Piece& piece : iPieces) AddPiece(pieces, piece);
  if (!pieces.empty()) SetPieces(ioBody, std::move(pieces));
}

// A piece has gone from one body; another one may still have it.
void ZorPersistentCell::Forget(const ZorCell* iCell) {
  for (const Representation& other : _Representations)
    if (std::ranges::any_of(other.Cells, [&](const Piece& piece) { return piece.Cell == iCell; })) return;
  auto& represented = GetPersistentCellFactoryRef()._Represented;
  const auto place = represented.find(iCell);
  if (place == represented.end()) return;
  // No representation has the cell any more, so the way back is cut. An entry without persistent
  // cells is erased as a whole, so that the table does not keep keys for cells that stand for
  // nothing.
  std::erase(place->second, this);
  if (place->second.empty()) represented.erase(place);
}

// The lists are emptied before the checks, so a null, removed or foreign body gives empty lists
// and not old content. Sides match the cells index by index.
void ZorPersistentCell::GetRepresentationInContainer(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                     ZorListPtr<ZorCell>& oCells, ZorRawCollint* oSides) const {
  oCells.Empty();
  if (oSides) oSides->Empty();
  if (!iBody || !iBody->GetBody(iContext)) return;
  for (const Piece& piece : FindPieces(iBody)) {
    oCells.Append(piece.Cell);
    if (oSides) oSides->Append(piece.Side);
  }
}

// All former pieces in this body are replaced by the one cell; a null cell removes the
// representation.
void ZorPersistentCell::SetRepresentationInContainer(const ZorAutoBaseThreadContext*, ZorPersistentBody* ioBody, ZorCell* iCell,
                                                     int iSide, const void*) {
  if (!ioBody) return ZorQelnull();
  SetPieces(ioBody, iCell ? Pieces{{iCell, static_cast<short>(iSide)}} : Pieces());
}

void ZorPersistentCell::CopyRepresentation(const ZorPersistentBody* iFrom, ZorPersistentBody* ioTo) {
  if (!iFrom || !ioTo || !ioTo->_Body) return;
  Pieces pieces = FindPieces(iFrom);
  // Pieces that the target does not contain must go, or the persistent cell would claim cells of
  // another body.
  std::erase_if(pieces, [&](const Piece& piece) { return !ioTo->_Body->Contains(piece.Cell); });
  AddPieces(ioTo, pieces);
}

// Deduced pieces become recorded ones here, so the turned sides hold for this body alone and other
// bodies keep theirs. A side of 1 becomes -1.
void ZorPersistentCell::InvertRepresentationInContainer(const ZorAutoBaseThreadContext*, ZorPersistentBody* ioBody) {
  Pieces pieces = FindPieces(ioBody);
  for (Piece& piece : pieces) piece.Side = static_cast<short>(-piece.Side);
  if (!pieces.empty()) SetPieces(ioBody, std::move(pieces));
}

// The body recorded earliest among those still present is preferred, and representations without a
// body are passed over. Only when none is recorded are the factory's bodies tried in turn, each
// with a search through FindPieces.
ZorPersistentBody* ZorPersistentCell::GetDefaultContainer() const {
  for (const Representation& representation : _Representations)
    if (representation.Container) return representation.Container;
  for (const auto& body : GetPersistentCellFactoryRef()._Bodies)
    if (!FindPieces(body.get()).empty()) return body.get();
  return nullptr;
}
// Only the first piece is returned, even if the cell has been split here; callers that need all
// must use GetRepresentationInContainer. The side is 0 when there is no piece, which tells it from
// 1 and -1.
ZorCell* ZorPersistentCell::GetCellRepresentation(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                  int* oSide) const {
  if (!iBody) iBody = GetDefaultContainer();
  const Pieces pieces = iBody && iBody->GetBody(iContext) ? FindPieces(iBody) : Pieces();
  if (oSide) *oSide = pieces.empty() ? 0 : pieces.front().Side;
  return pieces.empty() ? nullptr : pieces.front().Cell;
}

ZorPersistentCell* ZorPersistentCell::GetUniquePersistentCellFromZorCell(ZorPersistentCellFactory* iFactory, ZorCell* iCell,
                                                                         int iMakesOne) {
  return iFactory ? iFactory->GetUniquePersistentCell(iCell, iMakesOne) : nullptr;
}
ZorListPtr<ZorPersistentCell> ZorPersistentCell::GetPersistentCellListFromZorCell(const ZorPersistentCellFactory* iFactory,
                                                                                  const ZorCell* iCell) {
  return iFactory ? iFactory->GetPersistentCells(iCell) : ZorListPtr<ZorPersistentCell>();
}

ZorListPtr<ZorCell> ZorPersistentCell::GetListPOfPersistentCellsRepresentation(const ZorAutoBaseThreadContext* iContext,
                                                                               const ZorPersistentBody* iBody,
                                                                               const ZorListPtr<ZorPersistentCell>& iCells) {
  ZorListPtr<ZorCell> all, own;
  ZorCellIndex seen;
  for (const ZorPersistentCell* cell : iCells) {
    if (!cell) continue;
    cell->GetRepresentationInContainer(iContext, iBody, own);
    // Two persistent cells can share a piece, for instance one for each side of a face. It is
    // listed once, at its first place.
    for (ZorCell* piece : own)
      if (seen.Add(piece)) all.Append(piece);
  }
  return all;
}

// The cast is not checked: the pieces must have the dimension of the persistent cell that they
// stand for.
template <class T>
static ZorListPtr<T> ToTyped(const ZorListPtr<ZorCell>& iCells) {
  ZorListPtr<T> typed;
  for (ZorCell* cell : iCells) typed.Append(static_cast<T*>(cell));
  return typed;
}

ZorVertex* ZorPersistentVertex::GetVertexRepresentation(const ZorAutoBaseThreadContext* iContext,
                                                        const ZorPersistentBody* iBody) const {
  return static_cast<ZorVertex*>(GetCellRepresentation(iContext, iBody));
}

ZorEdge* ZorPersistentEdge::GetEdgeRepresentation(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                  int* oSide) const {
  return static_cast<ZorEdge*>(GetCellRepresentation(iContext, iBody, oSide));
}
// Order and number survive the change of type, so the sides still match the edges by index.
void ZorPersistentEdge::GetEdgeRepresentationInContainer(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                         ZorListPtr<ZorEdge>& oEdges, ZorRawCollint* oSides) const {
  ZorListPtr<ZorCell> cells;
  GetRepresentationInContainer(iContext, iBody, cells, oSides);
  oEdges = ToTyped<ZorEdge>(cells);
}
ZorPersistentEdge* ZorPersistentEdge::GetUniquePersistentEdgeFromZorEdge(ZorPersistentCellFactory* iFactory, ZorEdge* iEdge,
                                                                         int iMakesOne) {
  return static_cast<ZorPersistentEdge*>(GetUniquePersistentCellFromZorCell(iFactory, iEdge, iMakesOne));
}

ZorFace* ZorPersistentFace::GetFaceRepresentation(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                  int* oSide) const {
  return static_cast<ZorFace*>(GetCellRepresentation(iContext, iBody, oSide));
}
void ZorPersistentFace::GetFaceRepresentationInContainer(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                         ZorListPtr<ZorFace>& oFaces, ZorRawCollint* oSides) const {
  ZorListPtr<ZorCell> cells;
  GetRepresentationInContainer(iContext, iBody, cells, oSides);
  oFaces = ToTyped<ZorFace>(cells);
}
ZorPersistentFace* ZorPersistentFace::GetUniquePersistentFaceFromZorFace(ZorPersistentCellFactory* iFactory, ZorFace* iFace,
                                                                         int iMakesOne) {
  return static_cast<ZorPersistentFace*>(GetUniquePersistentCellFromZorCell(iFactory, iFace, iMakesOne));
}
ZorListPtr<ZorPersistentFace> ZorPersistentFace::GetPersistentFaceListFromZorFace(const ZorPersistentCellFactory* iFactory,
                                                                                  const ZorFace* iFace) {
  ZorListPtr<ZorPersistentFace> faces;
  for (ZorPersistentCell* cell : GetPersistentCellListFromZorCell(iFactory, iFace)) faces.Append(cell->CastToFace());
  return faces;
}
// Several faces can be pieces of one persistent face, which then appears once, so the result can
// be shorter than the input and does not match it by index. Faces without a persistent one are
// left out.
ZorListPtr<ZorPersistentFace> ZorPersistentFace::GetPersistentFaces(ZorPersistentCellFactory* iFactory,
                                                                    const ZorListPtr<ZorFace>& iFaces) {
  ZorListPtr<ZorPersistentFace> faces;
  ZorCellIndex seen;
  for (ZorFace* face : iFaces)
    if (ZorPersistentFace* const known = GetUniquePersistentFaceFromZorFace(iFactory, face); known && seen.Add(known))
      faces.Append(known);
  return faces;
}
ZorListPtr<ZorFace> ZorPersistentFace::GetListPOfPersistentFacesRepresentation(const ZorAutoBaseThreadContext* iContext,
                                                                               const ZorPersistentBody* iBody,
                                                                               const ZorListPtr<ZorPersistentFace>& iFaces) {
  return ToTyped<ZorFace>(GetListPOfPersistentCellsRepresentation(iContext, iBody, iFaces));
}

// Faces and sides are stored as given, without comparing their sizes, so the caller has to keep
// the two lists in step.
ZorPersistentShell::ZorPersistentShell(ZorPersistentCellFactory& iFactory, const ZorListPtr<ZorPersistentFace>& iFaces,
                                       const ZorRawCollint& iSides)
    : ZorOwnedByPersistentCellFactory(iFactory), _Faces(iFaces), _Sides(iSides) {}

const ZorListPtr<ZorPersistentFace>& ZorPersistentShell::GetPersistentFaces(ZorRawCollint* oSides) const {
  if (oSides) *oSides = _Sides;
  return _Faces;
}
void ZorPersistentShell::SetColor(const ZorAutoBaseColor& iColor) {
  _Color = iColor;
  for (ZorPersistentFace* face : _Faces) face->SetColor(iColor);
}
// The number counts persistent faces, while the tags are those of the pieces in the body: one face
// split in two gives a count of 1 and two tags.
void ZorPersistentShell::Dump(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                              ZorQelOutput& ioOutput) const {
  ioOutput << "Shell of " << _Faces.Size() << " faces :";
  for (const ZorFace* face : ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iContext, iBody, _Faces))
    ioOutput << " " << face->GetPersistentTag();
}
