/*
 * Prepares the input body for filleting and makes the fillet shells from it.
 * CreateAtomicOperations leads: RemoveKeptCylinders may first replace the input body by one
 * without certain cylinder faces, CompleteWorkBody settles the list of kept faces, a parting may
 * split the body, and the parts are grown at their borders and turned into shells. The order
 * matters, since later steps read the input body and the kept faces that earlier ones have set.
 * The body without cylinders and the bodies noted from the cut are removed with the creator.
 */
#include "AutoFillet/ZorAutoKeepFaceWorkBodyCreator.h"

#include <chrono>

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletFindOffsetCouples.h"
#include "persistent/ZorAutoBaseRemoveFace.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopTools.h"

using Creator = ZorAutoKeepFaceWorkBodyCreator;
using Faces = ZorListPtrZorPersistentFace;

Creator::~ZorAutoKeepFaceWorkBodyCreator() {
  if (_BodyWithoutCylinders) _BodyWithoutCylinders->GetPersistentCellFactory()->RemoveBody(_BodyWithoutCylinders);
  for (ZorPersistentBody* const body : _BodiesOfCut) body->GetPersistentCellFactory()->RemoveBody(body);
}
const char* Creator::GetClassNameW() const { return "ZorAutoKeepFaceWorkBodyCreator"; }

// An edge with more than two faces means that the body meets itself there: 3 faces give true, 2 or
// 1 do not.
static bool TouchesItself(const ZorBody* iBody) {
  const ZorBodyTable& table = iBody->GetTable();
  for (std::size_t edge = 0; edge < table.Edges().size(); ++edge)
    if (table.FacesOf(static_cast<std::int32_t>(edge)).size() > 2) return true;
  return false;
}

void Creator::CreateAtomicOperations(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) {
  const auto start = std::chrono::steady_clock::now();
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  RemoveKeptCylinders();
  // Read after the cylinders are gone, because that step may have set another input body.
  ZorPersistentBody* const inputBody = GetInputBody();
  if (!inputBody) return;
  CompleteWorkBody(oShells);

  ShellData parts;
  ZorListPtrZorPersistentEdge partingEdges;
  bool isWhole = _Partings.Size() == 0 || IsCutSkin();
  // A failed split attaches an error but does not leave: isWhole stays false, so the whole body
  // does not step in, and CreateShell makes no support connexion for a part that remains.
  if (!isWhole && !SplitByParting(parts, partingEdges)) {
    constexpr ZorNamedError error = ZorErrors::TopOpInPartingCannotBeUsed_ERR_6105;
    Oracle()->AttachError(new ZorTopOpInError(error.Id, error.Key, error.Catalog));
  }
  // Beside a hole that the parting touches a part would meet itself, and a hollow beside the parting has nothing opposite.
  const auto isUnfit = [&](const auto& part) {
    return !part->GetOppositeSkin() || TouchesItself(part->GetBody()->GetBody(context));
  };
  if (parts.size() > 1 && ((_Tool && _Tool->DividesInTheEnd()) || std::ranges::any_of(parts, isUnfit))) {
    // Falls back to the whole body. The parting edges have to go too, or they would still be held
    // back from the growth.
    parts.clear();
    partingEdges.Empty();
    isWhole = true;
  }
  if (isWhole) {
    parts.push_back(std::make_unique<ZorAutoFilletShellCreationData>(Oracle(), inputBody));
    // The input body is not this data's to remove.
    parts.back()->ReleaseBody();
  }
  ExtrapolationData shells;
  for (const auto& part : parts) CreateExtrapolationData(*part, partingEdges, shells);
  for (const auto& shell : shells) ExtrapolateShell(*shell);
  for (const auto& shell : shells) {
    std::unique_ptr<ZorAutoFilletShell> made = shell->GetShellCreationData()->CreateShell(_Tool, inputBody);
    if (!made) return ZorQelnull();
    made->SetInputBody(inputBody);
    oShells.Append(made.release());
  }
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  ZorQelOutput::GetOut() << "Total Extrapolation Time - " << time.count() << " ms\n";
}

// Faces to treat come first. Otherwise, with the second version and _OnlyFaces set, the candidates
// are the faces that cannot be reached from _OnlyFaces; in a body of 10 faces with 4 reached, that
// leaves 6. In other cases there are none.
Faces Creator::FindCylinderCandidates(ZorBody* iBody) const {
  if (GetFacesToTreat().Size() > 0) return GetFacesToTreat();
  constexpr int secondVersion = 1;
  if (_OnlyFaces.Size() == 0 || !Oracle()->IsOracleSwitchActive(secondVersion)) return {};
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorAutoBaseUtilities utilities(Oracle(), context);
  ZorListPtrZorFace reached;
  for (ZorFace* const face : ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, GetInputBody(), _OnlyFaces)) {
    if (reached.Locate(face)) continue;
    ZorListPtrZorFace joined;
    utilities.PropagateFace(face, iBody, joined);
    reached.Append(joined);
  }
  ZorListPtrZorFace others = iBody->GetCells<ZorFace>();
  others.Remove(reached);
  return ZorPersistentFace::GetPersistentFaces(GetInputBody()->GetPersistentCellFactory(), others);
}

// Accepts nothing but cylinder faces. In the second version the face must also touch a face
// outside the candidates, so one surrounded by candidates stays.
bool Creator::IsToBeRemoved(ZorPersistentFace* iFace, const Faces& iCandidates, const ZorBody* iBody) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorFace* const face = iFace->GetFaceRepresentation(context, GetInputBody());
  if (!face) return false;
  constexpr int secondVersion = 1;
  if (Oracle()->IsOracleSwitchActive(secondVersion)) {
    const auto isOther = [&](const ZorFace* neighbour) {
      Faces known = ZorPersistentFace::GetPersistentFaceListFromZorFace(GetInputBody()->GetPersistentCellFactory(), neighbour);
      known.Intersect(iCandidates);
      return neighbour != face && known.Size() == 0;
    };
    bool isAtBorder = false;
    for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(face))
      if (std::ranges::any_of(ZorTopTools::GetBorderedFaces(edge, iBody), isOther)) isAtBorder = true;
    if (!isAtBorder) return false;
  }
  short onSurface = 1, inShell = 0;
  const ZorSurface* const surface = face->GetSurface(&onSurface);
  if (!surface->IsATypeOf(ZorType::Cylinder)) return false;
  ZorTopTools::GetShell(iBody, face, &inShell);
  // The signs multiply to the side of the shell's normal: 1, -1 and -1 give 1, which points away
  // from the axis and is taken; 1, 1 and -1 give -1, which is not. Without the sharp edge setting
  // the sign does not count.
  const int away = ZorAutoFilletFindOffsetCouples::IsNormalAwayFromAxis(static_cast<const ZorQuadric*>(surface)) ? 1 : -1;
  return inShell * onSurface * away > 0 || !ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle());
}

// Removes the face with those joined to it and gives the new body, or null if nothing was removed.
// The faces go into ioHandled before the checks, so that a refused group is not tried again when
// the caller skips handled faces.
ZorPersistentBody* Creator::RemoveCylinder(const ZorPersistentFace* iFace, ZorPersistentBody* iBody, const Faces& iCandidates,
                                           Faces& ioHandled) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorFace* const face = iFace->GetFaceRepresentation(context, iBody);
  if (!face) return nullptr;
  const ZorAutoBaseUtilities utilities(Oracle(), context);
  ZorListPtrZorFace joined;
  utilities.PropagateFace(face, iBody->GetBody(context), joined);
  Faces removed = ZorPersistentFace::GetPersistentFaces(iBody->GetPersistentCellFactory(), joined);
  removed.Append(const_cast<ZorPersistentFace*>(iFace));
  removed.RemoveDuplicates();
  ioHandled.Append(removed);

  const bool isOneSurface =
      std::ranges::all_of(joined, [&](const ZorFace* one) { return one->GetSurface() == face->GetSurface(); });
  if (!isOneSurface && ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle())) return nullptr;
  if (removed.Size() < 2 && Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R18SP1)) return nullptr;
  ZorAutoBaseRemoveFace removal(context, Oracle()->GetSoftwareConfiguration(), iBody, removed);
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP6)) removal.SetCollapseFamilyFaces(iCandidates);
  if (removal.Run() != 0 || !removal.GetResult()) return nullptr;
  // The removed faces join the kept ones, from which CompleteWorkBody starts.
  Faces kept = GetFacesToKeep();
  kept.Append(removed);
  SetFacesToKeep(kept);
  return removal.GetResult();
}

void Creator::RemoveKeptCylinders() {
  ZorPersistentBody* const inputBody = GetInputBody();
  ZorBody* const body = inputBody ? inputBody->GetBody(Oracle()->RetrieveThreadContext()) : nullptr;
  if (!body) return ZorQelnull();
  const Faces candidates = FindCylinderCandidates(body);
  // The cylinders are judged first on the untouched input body; the removals below then build on
  // one another.
  Faces cylinders, handled;
  for (ZorPersistentFace* const face : candidates)
    if (IsToBeRemoved(face, candidates, body)) cylinders.Append(face);
  const bool skipsHandled = ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle());
  ZorPersistentBody* current = inputBody;
  for (ZorPersistentFace* const face : cylinders) {
    if (skipsHandled && handled.Locate(face)) continue;
    ZorPersistentBody* const without = RemoveCylinder(face, current, candidates, handled);
    if (!without || without == current) continue;
    // An intermediate body is removed as soon as the next exists: if the input leads to A and then
    // B, A goes when B is made, and B is left for the destructor. The input body is spared.
    if (current != inputBody) current->GetPersistentCellFactory()->RemoveBody(current);
    _BodyWithoutCylinders = current = without;
  }
  SetInputBody(current);
}

// Widens the list of kept faces. With _OnlyFaces it gains the faces of the body and then loses the
// smooth regions around _OnlyFaces; otherwise it gains the faces to treat and those joined to
// them. CreateExtrapolationData later leaves the kept faces out of the shells if either selection
// is set.
void Creator::CompleteWorkBody(const ZorListPtr<ZorAutoBaseAtomicOperation>&) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentBody* const inputBody = GetInputBody();
  ZorBody* const body = inputBody ? inputBody->GetBody(context) : nullptr;
  if (!body) return ZorQelnull();
  Faces kept = GetFacesToKeep();
  if (_OnlyFaces.Size() > 0) {
    Faces all;
    inputBody->GetAllFaces(all);
    kept.Append(all);
    ZorListPtrZorPersistentShell regions;
    inputBody->CreateSmoothSkins(context, regions, &_OnlyFaces);
    for (const ZorPersistentShell* const region : regions)
      for (ZorPersistentFace* const face : region->GetPersistentFaces()) {
        kept.Remove(face);
        // Faces that are children of a region's face must leave the list too, or they would be
        // taken out of the shells.
        for (ZorPersistentCell* const child : face->GetChildren()) kept.Remove(child->CastToFace());
      }
  } else if (GetFacesToTreat().Size() > 0) {
    kept.Append(GetFacesToTreat());
    const ZorAutoBaseUtilities utilities(Oracle(), context);
    ZorListPtrZorFace joined;
    utilities.PropagateFaceList(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, inputBody, GetFacesToTreat()),
                                body, joined);
    kept.Append(ZorPersistentFace::GetPersistentFaces(inputBody->GetPersistentCellFactory(), joined));
    kept.RemoveDuplicates();
  }
  SetFacesToKeep(kept);
  // An empty list is not passed on, so the tool keeps what it had.
  if (_Tool && kept.Size() > 0) _Tool->SetFacesToKeep(kept);
}
