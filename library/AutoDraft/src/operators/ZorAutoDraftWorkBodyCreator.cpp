/*
 * Turns the input solid into the shells that the draft operation works on, in one of three ways:
 * whole outer shells without a parting, the part above the parting, or one shell joining the
 * parting and both sides. A one-sided cut that fails may fall back to the whole outer shells, with
 * _IsUncut recording it, while a both-sided one ends in an error. After a one-sided or unparted
 * build without errors, the supports that hold faces to treat are gathered as faces to keep, for
 * this creator and for the tool.
 */
#include "AutoDraft/ZorAutoDraftWorkBodyCreator.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoDraft/ZorAutoDraftShell.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "PartedSolid.h"
#include "ZorAutoDraftDiagnosis.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"

using Creator = ZorAutoDraftWorkBodyCreator;

// The tool is dereferenced at once and kept as a plain pointer, so it must not be null and must
// outlive the creator.
Creator::ZorAutoDraftWorkBodyCreator(ZorAutoDraftTool* iTool) : ZorAutoWorkBodyCreator(iTool->Oracle()), _Tool(iTool) {}
Creator::~ZorAutoDraftWorkBodyCreator() {
  if (_TrimmingSkin) _TrimmingSkin->GetPersistentCellFactory()->RemoveBody(_TrimmingSkin);
}
// Null unless matter is added along a parting and the skin below it could be made. The creator
// keeps ownership and removes the skin in its destructor.
ZorPersistentBody* Creator::GetAuxiliaryBody() { return _TrimmingSkin; }

void Creator::CreateAtomicOperations(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) {
  if (_Tool->IsBothSides())
    BuildBothSides(oShells);
  else if (_Tool->GetPartingBody())
    BuildWithPartingBody(oShells);
  else
    BuildWithoutParting(oShells);
  // Needs the finished shells, hence its place after the build, and is skipped once an error is
  // attached.
  if (!_Tool->IsBothSides() && Oracle()->NoErrorAttached()) CompleteWorkBody(oShells);
}

// The shell has its input body but no skin yet; callers add that with SetBody or AppendBody.
std::unique_ptr<ZorAutoDraftShell> Creator::CreateShell() const {
  auto shell = std::make_unique<ZorAutoDraftShell>(Oracle(), _Tool);
  shell->SetInputBody(GetInputBody());
  return shell;
}

// Those that surround the matter. Voids can't be drawn out of a mould: a warning names them. Older versions treated them like the
// rest, the oldest ones also along a parting.
ZorListPtr<ZorShell> Creator::FindOuterShells(const ZorBody* iBody) const {
  ZorListPtr<ZorShell> outer;
  ZorListPtrZorFace inner;
  const bool leavesOutVoids = Oracle()->IsSwitchActive(_Tool->GetPartingBody() ? ZorQelVersionLevel_AutoDraft_PreProcessUpgrade
                                                                               : ZorQelVersionLevel_AutoDraft_R19SP1);
  // A block with one bubble inside has two shells. With the switch active, the block's goes to the
  // result and the faces of the bubble, at location -1, go to the warning; with it inactive both
  // are returned.
  for (const ZorCell* const volume : iBody->GetCells(3))
    for (ZorDomain* const shell : volume->GetOwnDomains())
      if (leavesOutVoids && shell->GetLocation() == -1)
        inner.Append(shell->GetCells<ZorFace>());
      else
        outer.Append(ZorTopRibObject::ConvertToShell(shell));
  if (inner.Size() > 0) WarnOfFaces(Oracle(), ZorErrors::TopOpInAutoDraftInternalSkinsInInputBody_8114, inner);
  return outer;
}

void Creator::BuildWithoutParting(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) {
  const ZorAutoOpCall call("AutoDraft_BuildWorkBodies_WithoutPartingBody");
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const solid = GetInputBody() ? GetInputBody()->GetBody(context) : nullptr;
  if (!solid) return ZorQelnull();
  AddWholeShells(FindOuterShells(solid), oShells);
}

// Makes one operation per outer shell. If a skin can't be created, the loop ends there and the
// operations already appended stay in the list.
void Creator::AddWholeShells(const ZorListPtr<ZorShell>& iOuter, ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  for (ZorShell* const outer : iOuter) {
    ZorPersistentSkin* const skin = Oracle()->GetPersistentCellFactory()->CreatePersistentSkinFromZorShell(outer, context, 1);
    if (!skin) return ZorQelnull();
    skin->CreateCellsFromZorBody(context, 1, 0, 0);
    std::unique_ptr<ZorAutoDraftShell> shell = CreateShell();
    shell->SetBody(skin);
    oShells.Append(shell.release());
  }
}

void Creator::BuildWithPartingBody(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) {
  const ZorAutoOpCall call("AutoDraft_BuildWorkBodies_WithPartingBody");
  const bool isAdding = _Tool->GetMode() == ZorAutoDraftTool::Add;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const solid = GetInputBody() ? GetInputBody()->GetBody(context) : nullptr;
  if (!solid) return ZorQelnull();
  const ZorListPtr<ZorShell> outer = FindOuterShells(solid);
  PartedSolid parted(Oracle(), GetInputBody(), outer, *_Tool);
  // Asked before orienting and cutting, and just for added matter. The version switch changes the
  // error number, not the outcome.
  if (isAdding && parted.IsPartingWithinSolid())
    return AttachInputError(Oracle(), Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade)
                                          ? ZorErrors::TopOpInAutoDraftPartingFacesBelongToInputBody_ERR_8115
                                          : ZorErrors::TopOpInAutoDraftPartingFacesBelongToInputBody_ERR_8112);
  if (!parted.OrientParting()) return AttachInputError(Oracle(), ZorErrors::TopOpInAutoDraftPartingCannotBeOriented_ERR_8106);
  bool isCut = false;
  try {
    isCut = parted.Cut();
    // A cut that succeeds but branches above the parting counts as uncut too. A failed cut becomes
    // an error if CanBeCut also denies it; otherwise the fallbacks below take over.
    _IsUncut = !isCut || parted.BranchesAbove();
    if (!isCut && !parted.CanBeCut()) return AttachInputError(Oracle(), ZorErrors::TopOpInAutoDraftTrimError_ERR_8109);
  } catch (ZorXHContext&) {
    // An exception while cutting is no error here: it leads to the same fallbacks.
    _IsUncut = true;
  }
  // The skin above is what gets drafted. When adding, the one below is kept as trimming skin, and
  // it is tried only if the upper one exists.
  ZorPersistentSkin* skin = _IsUncut ? nullptr : parted.CreateSkin(PartedSolid::Above);
  if (isAdding && skin) _TrimmingSkin = parted.CreateSkin(PartedSolid::Below);
  // What lies on a side may hang together at the parting alone, or have several pieces as the parting has.
  _IsUncut = _IsUncut || !skin || (isAdding && !_TrimmingSkin);
  // Where matter is removed, what only touches the parting would have to stand on that line alone.
  if (!skin && _Tool->IsPreviewOnly() && (isAdding || parted.HasFaceOnParting())) skin = CreateSkinJustAbove(outer);
  // Last resort: the uncut outer shells. _IsUncut stays true even if the second attempt gave a
  // skin, since it tells of the cut at the parting itself.
  if (!skin) return AddWholeShells(outer, oShells);
  // With a trimming skin, the faces lying on the parting are registered with the tool as
  // removable. One face can stand for several persistent ones, so each of them is added.
  if (_TrimmingSkin && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_ForFailedExtrapol))
    for (const ZorFace* const face : parted.GetFacesOnParting())
      for (ZorPersistentFace* const one :
           ZorPersistentFace::GetPersistentFaceListFromZorFace(Oracle()->GetPersistentCellFactory(), face))
        _Tool->AddRemovableFace(one);
  std::unique_ptr<ZorAutoDraftShell> shell = CreateShell();
  shell->SetBody(skin);
  oShells.Append(shell.release());
}

// For a solid that the parting itself doesn't cut well: feet in files are uneven by a hair, and round ones only touch it.
ZorPersistentSkin* Creator::CreateSkinJustAbove(const ZorListPtr<ZorShell>& iOuter) const {
  // Given to a fresh PartedSolid, which has to be oriented and cut anew. Failure at any step, a
  // branching result or an exception gives null, and the caller then uses the whole shells.
  constexpr double hair = 2e-3;
  try {
    PartedSolid parted(Oracle(), GetInputBody(), iOuter, *_Tool, hair);
    if (parted.OrientParting() && parted.Cut() && !parted.BranchesAbove()) return parted.CreateSkin(PartedSolid::Above);
  } catch (ZorXHContext&) {
    // It can't be cut there either.
  }
  return nullptr;
}

void Creator::BuildBothSides(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) {
  const ZorAutoOpCall call("AutoDraft_BuildBothSidesWorkBodies_WithPartingBody");
  ZorQelOutput& output = ZorQelOutput::GetOut();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const solid = GetInputBody() ? GetInputBody()->GetBody(context) : nullptr;
  if (!solid) return ZorQelnull();
  const ZorListPtr<ZorCell> volumes = solid->GetCells(3);
  // Exactly one volume with one shell is accepted. Lists count from 1, and the size is tested
  // first, so volumes[1] is read only when it exists.
  if (volumes.Size() != 1 || volumes[1]->GetOwnDomains().Size() != 1) {  // a void is a shell, too
    output << "Input Body invalide\n";
    AutoFilletInternalError();
  }
  const ZorListPtr<ZorShell> outer = FindOuterShells(solid);
  const ZorBody* const parting = _Tool->GetPartingBody();
  if (!parting || parting->GetNumberOfDomains() != 1) {
    output << "Parting Body absent ou invalide car multi-shell\n";
    AutoFilletInternalError();
  }
  // Added matter ends on the parting. Where it is removed drafts hang from there: each side then has ground of its own.
  const bool isAdding = _Tool->GetMode() == ZorAutoDraftTool::Add;
  std::unique_ptr<ZorAutoDraftShell> shell = CreateShell();
  std::unique_ptr<PartedSolid> parted;
  // Turns an exception into false, so that both kinds of failed cut end in the same trim error
  // below.
  const auto cut = [](PartedSolid& ioParted) {
    try {
      return ioParted.Cut();
    } catch (ZorXHContext&) {
      return false;
    }
  };
  // All three skins go into the same shell, the parting first. When adding, the sides are
  // OnlyAbove and OnlyBelow; when removing, Above and Below.
  for (const PartedSolid::Part part : {PartedSolid::Parting, isAdding ? PartedSolid::OnlyAbove : PartedSolid::Above,
                                       isAdding ? PartedSolid::OnlyBelow : PartedSolid::Below}) {
    // Adding makes one PartedSolid and takes the three parts from it: one cut. Removing makes a
    // new one for each part: three cuts.
    if (!parted || !isAdding) {
      parted = std::make_unique<PartedSolid>(Oracle(), GetInputBody(), outer, *_Tool);
      if (!parted->OrientParting())
        return AttachInputError(Oracle(), ZorErrors::TopOpInAutoDraftPartingCannotBeOriented_ERR_8106);
      if (!cut(*parted)) return AttachInputError(Oracle(), ZorErrors::TopOpInAutoDraftTrimError_ERR_8109);
    }
    ZorPersistentSkin* const skin = parted->CreateSkin(part);
    // A missing part is an error here, without a fallback. The unfinished shell is still held by
    // its unique_ptr, so it is destroyed and oShells gains nothing.
    if (!skin) return AttachInputError(Oracle(), ZorErrors::TopOpInAutoDraftTrimError_ERR_8109);
    shell->AppendBody(skin);
  }
  // Called once, after the three skins are appended, so that the analysis covers them together.
  shell->AnalyseBody();
  oShells.Append(shell.release());
}

// Widens the faces to treat to their whole supports: if one face of a support with five is to be
// treated, all five are kept.
void Creator::CompleteWorkBody(const ZorListPtr<ZorAutoBaseAtomicOperation>& iShells) {
  ZorListPtrZorPersistentFace kept;
  for (ZorAutoBaseAtomicOperation* const shell : iShells)
    for (int i = 1; i <= shell->GetNumberOfPolyLineSupports(); i++)
      if (ZorAutoBasePolyLineSupport* const support = shell->GetPolyLineSupport(i); _Tool->HasKeepFace(support))
        kept.Append(support->GetFaces());
  kept.RemoveDuplicates();
  SetFacesToKeep(kept);
  // The tool needs the list as well: ConfigureDressmaker starts from the tool's faces to keep.
  _Tool->SetFacesToKeep(kept);
}
