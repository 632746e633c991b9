/*
 * Makes new bodies, shells and skins from persistent cells, and keeps those persistent cells
 * findable on the bodies made. The way leads from a persistent cell to its pieces, which are cells
 * of this body with a side, and from there either into a pack that becomes a body or into a
 * persistent shell. Extracts and inverted bodies reuse the cells themselves, while a duplicate has
 * clones of them. Sides are products of 1 and -1: how the caller wants the persistent cell, how it
 * stands here, and how the piece stands against it.
 */
#include <algorithm>
#include <numeric>

#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorPersistentUtilities.h"
#include "system/ZorError.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorTopTools.h"

namespace {

// Cells with their sides for a new body, each once.
class Pack {
 public:
  void Add(ZorCell* iCell, int iSide) {
    // The first side given for a cell stays; a later one is dropped even when it differs.
    if (!_Seen.Add(iCell)) return;
    _Cells.Append(iCell);
    _Sides.Append(iSide);
  }
  // Null for an empty pack.
  ZorBody* MakeBody() const { return ZorPersistentUtilities::CreateBodyFromCellPack(_Cells, &_Sides); }

 private:
  ZorListPtr<ZorCell> _Cells;
  ZorRawCollint _Sides;
  ZorCellIndex _Seen;
};

}  // namespace

// How a piece stands in its shell or wire here, against the persistent cell. +1 for one that only bounds others.
int ZorPersistentBody::FindSide(const ZorPersistentCell::Piece& iPiece) const {
  const ZorBody* const body = _Body;
  // An orientation of -1 in the domain turns the side of the piece: a piece of side -1 in such a
  // domain gives +1.
  const auto sideIn = [&](const ZorDomain* domain) {
    return domain->GetOrientation(iPiece.Cell) == -1 ? -iPiece.Side : iPiece.Side;
  };
  // Domains that the body holds directly go first, as for the faces of a skin or the edges of a
  // wire.
  for (const ZorDomain* domain : iPiece.Cell->GetHolders())
    if (std::ranges::find(domain->GetBodies(), body) != domain->GetBodies().end()) return sideIn(domain);
  // Otherwise the cell may bound a volume of the body. For a face between two such volumes, the
  // first holder found decides.
  for (const ZorDomain* domain : iPiece.Cell->GetHolders())
    if (domain->GetOwner() && domain->GetOwner()->GetDimension() == 3 && body->Contains(domain->GetOwner()))
      return sideIn(domain);
  // The extracts multiply this by the side of the piece again, so a piece without such a domain
  // goes into the pack with +1.
  return iPiece.Side;
}

ZorBody* ZorPersistentBody::CreateExtractBody(const ZorAutoBaseThreadContext* iContext,
                                              const ZorListPtr<ZorPersistentCell>& iCells, const ZorRawCollint* iSides,
                                              int) const {
  if (!GetBody(iContext)) return nullptr;
  Pack pack;
  for (int i = 1; i <= iCells.Size(); i++) {
    if (!iCells[i]) continue;
    // 0 means that nothing was asked for, either because there is no list or because it is too
    // short. The piece then stands as it does in this body.
    const int asked = iSides && i <= iSides->Size() ? (*iSides)[i] : 0;
    // A side asked for is that of the persistent cell, while the pack needs that of the cell.
    // Asked -1 with a piece of side -1 gives +1. A persistent cell split into several pieces adds
    // them all.
    for (const ZorPersistentCell::Piece& piece : iCells[i]->FindPieces(this))
      pack.Add(piece.Cell, (asked ? asked : FindSide(piece)) * piece.Side);
  }
  return pack.MakeBody();
}

ZorBody* ZorPersistentBody::CreateExtractBodyFromShells(const ZorListPtr<ZorPersistentShell>& iShells,
                                                        const ZorRawCollint& iSides, int) const {
  Pack pack;
  for (int i = 1; i <= iShells.Size(); i++) {
    if (!iShells[i]) continue;
    // A missing side or 0 counts as +1.
    const int shellSide = i <= iSides.Size() && iSides[i] < 0 ? -1 : 1;
    ZorRawCollint sides;
    // The sides run parallel to the faces and are read below without a check of their size.
    const ZorListPtr<ZorPersistentFace>& faces = iShells[i]->GetPersistentFaces(&sides);
    for (int j = 1; j <= faces.Size(); j++) {
      if (!faces[j]) continue;
      // A stored side of 0, which CreateShell writes when it can't tell, is worked out here. With
      // a shell side of -1, a face side of 1 and a piece side of -1, the cell goes in with +1.
      for (const ZorPersistentCell::Piece& piece : faces[j]->FindPieces(this))
        pack.Add(piece.Cell, shellSide * (sides[j] ? sides[j] : FindSide(piece)) * piece.Side);
    }
  }
  return pack.MakeBody();
}

ZorPersistentBody* ZorPersistentBody::CreatePersistentExtractBody(ZorAutoBaseThreadContext* iContext,
                                                                  const ZorListPtr<ZorPersistentCell>& iCells, int, int) const {
  // No sides are passed on, so the pieces keep the sense that they have in this body.
  ZorBody* const body = CreateExtractBody(iContext, iCells);
  if (!body) return nullptr;
  body->Freeze();
  ZorPersistentBody* const extract = GetPersistentCellFactoryRef().CreatePersistentBody(iContext, body);
  // Without this the extract would be a body whose cells the listed persistent cells don't know
  // from here. Null entries were passed over in the pack, too.
  for (ZorPersistentCell* cell : iCells)
    if (cell) cell->CopyRepresentation(this, extract);
  return extract;
}

// Turns faces of this body into one persistent shell. Several of the faces may be pieces of the
// same persistent face, which then enters once, with the side of the first of them.
ZorPersistentShell* ZorPersistentBody::CreateShell(std::span<ZorFace* const> iFaces) {
  ZorListPtr<ZorPersistentFace> faces;
  ZorRawCollint sides;
  ZorCellIndex seen;
  for (ZorFace* face : iFaces) {
    auto* const persistent = ZorPersistentFace::GetUniquePersistentFaceFromZorFace(GetPersistentCellFactory(), face);
    if (!seen.Add(persistent)) continue;
    const Pieces pieces = persistent->FindPieces(this);
    const auto own = std::ranges::find_if(pieces, [&](const auto& piece) { return piece.Cell == face; });
    faces.Append(persistent);
    // The side is that of this very face, not of another piece. When the face isn't among the
    // pieces, 0 leaves the question to whoever reads the shell.
    sides.Append(own == pieces.end() ? 0 : FindSide(*own));
    // Pieces that were just worked out are written down for this body; those already told stay
    // untouched.
    if (!persistent->FindToldPieces(this)) persistent->SetPieces(this, pieces);
  }
  return faces.Size() == 0 ? nullptr : GetPersistentCellFactoryRef().CreatePersistentShell(faces, &sides);
}

ZorPersistentShell* ZorPersistentBody::CreatePersistentShell(const ZorAutoBaseThreadContext* iContext, int) {
  const ZorBody* const body = GetBody(iContext);
  return body ? CreateShell(body->GetTable().Faces()) : nullptr;
}

// Groups the faces that meet smoothly, by merging sets of face numbers over the edges between
// them. The answer has one shell for each group, or for those groups alone that hold one of the
// faces asked for.
void ZorPersistentBody::CreateSmoothSkins(const ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorPersistentShell>& oShells,
                                          const ZorListPtr<ZorPersistentFace>* iFaces) {
  oShells.Empty();
  const ZorBody* const body = GetBody(iContext);
  if (!body) return ZorQelnull();
  const ZorBodyTable& table = body->GetTable();
  const auto faces = table.Faces();

  // Each face leads to the first one of its skin.
  std::vector<std::size_t> first(faces.size());
  std::iota(first.begin(), first.end(), std::size_t{0});
  // Shortens the way as it goes, by pointing each face that it visits at the one after next, so
  // long chains stay cheap to follow.
  const auto findFirst = [&](std::size_t face) {
    while (first[face] != face) face = first[face] = first[first[face]];
    return face;
  };
  for (std::size_t edge = 0; edge < table.Edges().size(); edge++) {
    const auto uses = table.FacesOf(static_cast<int>(edge));
    // Borders, edges with more than two faces and seams within one face never join anything.
    if (uses.size() != 2 || uses[0].Face == uses[1].Face) continue;
    const auto one = static_cast<std::size_t>(uses[0].Face), other = static_cast<std::size_t>(uses[1].Face);
    ZorTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(GetPersistentCellFactoryRef().GetSoftwareConfiguration(), table.Edges()[edge],
                                         faces[one], faces[other], sharpness, nullptr, nullptr);
    if (sharpness.Kind != 2) continue;
    // The braces matter: with a list, minmax returns values, while its form with two arguments
    // would return references to temporaries that are gone by the next line.
    const auto [low, high] = std::minmax({findFirst(one), findFirst(other)});
    // The lower number stays first. When 1 and 2 are joined and then 0 and 1, face 2 leads to 1
    // and that to 0, so all three end in group 0. Two faces already in one group change nothing.
    first[high] = low;
  }

  // Indexed by the first face of a skin, so the places of all other faces stay empty and are
  // passed over below. The shells come out in the order of their lowest face.
  std::vector<std::vector<ZorFace*>> skins(faces.size());
  for (std::size_t face = 0; face < faces.size(); face++) skins[findFirst(face)].push_back(faces[face]);
  ZorCellIndex wanted;
  if (iFaces)
    for (const ZorFace* face : ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iContext, this, *iFaces))
      wanted.Add(face);
  for (const std::vector<ZorFace*>& skin : skins) {
    // One wanted face is enough to bring its whole skin.
    const bool isWanted =
        !iFaces || std::ranges::any_of(skin, [&](const ZorFace* face) { return wanted.Find(face) != ZorCellIndex::Absent; });
    if (!skin.empty() && isWanted) oShells.Append(CreateShell(skin));
  }
}

// A skin on a body that is made from a skin.
ZorPersistentBody* ZorPersistentBody::CreateAlike(ZorAutoBaseThreadContext* iContext, ZorBody* iBody) {
  ZorPersistentCellFactory& factory = GetPersistentCellFactoryRef();
  return GetPersistentSkin() ? factory.CreatePersistentSkin(iContext, iBody) : factory.CreatePersistentBody(iContext, iBody);
}

ZorPersistentBody* ZorPersistentBody::Invert(ZorAutoBaseThreadContext* iContext, ZorQelJournalList*) {
  const ZorBody* const body = GetBody(iContext);
  if (!body) return nullptr;
  // A volume can't be turned inside out, so bodies with one are refused before anything is made.
  if (body->GetDomains(3, 3).Size() > 0) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  ZorBody* const inverted = body->GetFactory()->CreateBody();
  for (const ZorDomain* domain : body->GetDomains(0, 2)) {
    // The domains are built anew on the same cells, so those of this body keep their sense.
    // Domains of dimension 0 have none to turn.
    ZorDomain* const turned = inverted->CreateDomain(domain->GetDimension());
    for (const ZorDomain::Entry& entry : domain->GetEntries()) turned->AddCell(entry.Cell, entry.Orientation);
    if (domain->GetDimension() > 0) turned->Invert();
    inverted->AddDomain(turned);
  }
  inverted->Freeze();
  ZorPersistentBody* const made = CreateAlike(iContext, inverted);
  CopyCellsListRepresentation(made, {});
  return made;
}

ZorPersistentBody* ZorPersistentBody::SmartDuplicate(ZorAutoBaseThreadContext* iContext, ZorQelJournalList* ioJournal,
                                                     const ZorListPtr<ZorPersistentCell>* iCells) {
  ZorBody* const body = GetBody(iContext);
  if (!body) return nullptr;
  if (iCells) ZorRaise(ZorErrors::TopOpIntNotImplemented);  // a copy that shares some cells
  ZorCloneManager clones(body->GetFactory());
  // The order counts: the body must be added before the run, and the images and the report are
  // there after it.
  clones.Add(body);
  clones.Run();
  if (ioJournal) clones.WriteReport(ioJournal, ZorQelJournal::Creation);
  return CreateFromClones(iContext, clones);
}

// Carries the persistent cells over to a cloned body. The clones must have been run with this body
// among them, as its image becomes the new one.
ZorPersistentBody* ZorPersistentBody::CreateFromClones(ZorAutoBaseThreadContext* iContext, const ZorCloneManager& iClones) {
  ZorPersistentBody* const made = CreateAlike(iContext, static_cast<ZorBody*>(iClones.ReadImage(_Body)));
  for (ZorPersistentCell* cell : FindKnownCells()) {
    // Works on a copy of the pieces, in which cells are exchanged for their images and sides stay
    // as they are.
    Pieces pieces = cell->FindPieces(this);
    for (ZorPersistentCell::Piece& piece : pieces) piece.Cell = static_cast<ZorCell*>(iClones.ReadImage(piece.Cell));
    // Pieces that weren't cloned have no image and drop out.
    std::erase_if(pieces, [](const ZorPersistentCell::Piece& piece) { return !piece.Cell; });
    cell->AddPieces(made, pieces);
  }
  return made;
}

// Adds the domains of this body to the target, where a persistent cell known in both then has the
// pieces of both. False, with nothing changed, when a body is missing or this one has no domains.
bool ZorPersistentBody::MergeBodyInto(const ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioTarget, ZorQelJournalList*,
                                      const ZorListPtr<ZorPersistentCell>*) {
  const ZorBody* const body = GetBody(iContext);
  if (!body || !ioTarget || !ioTarget->GetBody(iContext) || body->GetNumberOfDomains() == 0) return false;
  const ZorListPtr<ZorPersistentCell> cells = FindKnownCells();
  std::vector<std::pair<ZorPersistentCell*, Pieces>> merged;  // before the target holds them
  for (ZorPersistentCell* cell : cells) {
    // Pieces of the target come first, then those from here. All are collected before the first
    // domain moves, because afterwards a search in the target could meet the added cells as well.
    Pieces pieces = cell->FindPieces(ioTarget);
    const Pieces own = cell->FindPieces(this);
    pieces.insert(pieces.end(), own.begin(), own.end());
    merged.emplace_back(cell, std::move(pieces));
  }
  // The domains themselves are added, not copies, so both bodies share them and their cells.
  for (int i = 1; i <= body->GetNumberOfDomains(); i++) ioTarget->_Body->AddDomain(body->GetDomain(i));
  for (const auto& [cell, pieces] : merged) cell->AddPieces(ioTarget, pieces);
  return true;
}

ZorShell* ZorPersistentSkin::GetShell(const ZorAutoBaseThreadContext* iContext) const {
  const ZorBody* const body = GetBody(iContext);
  const ZorListPtr<ZorDomain> shells = body ? body->GetDomains(2, 2) : ZorListPtr<ZorDomain>();
  // A skin in several shells has no single answer and gives null, as does one without a shell.
  return shells.Size() == 1 ? static_cast<ZorShell*>(shells[1]) : nullptr;
}
