/*
 * Turns a skin into a fillet shell whose supports are smooth regions of that skin. The creation
 * data holds a body and its partings until CreateShell hands both to a new shell, sets the tool
 * and adds a support per region that lies inside and is not part of a parting. AddSupport reads
 * the tool from the shell, so the tool has to be set first. IsValid then checks those supports.
 */
#include "AutoFillet/ZorAutoFilletShell.h"

#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoBase/ZorFaceAutoBaseAttr.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"
#include "system/ZorNamedErrors.h"

using CreationData = ZorAutoFilletShellCreationData;
using Shell = ZorAutoFilletShell;

const char* Shell::GetClassNameW() const { return "ZorAutoFilletShell"; }
ZorAutoFilletShell* Shell::AsFilletShell() { return this; }

void Shell::SetFilletTool(ZorAutoConstantFilletTool* iTool) {
  _FilletTool = iTool;
  SetTool(iTool);
}

// A missing support makes the shell invalid, while sharp edges inside the supports just raise one
// warning that carries the edges of the supports together.
bool Shell::IsValid() {
  ZorListPtrZorEdge sharpEdges;
  for (int i = 1; i <= GetNumberOfPolyLineSupports(); ++i) {
    const ZorAutoBasePolyLineSupport* const support = GetPolyLineSupport(i);
    if (!support) return false;
    support->GetInnerSharpEdges(sharpEdges);
  }
  if (sharpEdges.Size() > 0)
    Oracle()->SendWarning(ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletTooManyFilletsInInput_6121, sharpEdges));
  return true;
}

// Half the larger radius of the tool, so a radius of 8 gives 4; without a tool it reports the null
// and gives 0.
double Shell::GetPolyLineLength(ZorAutoBasePolyLine*) {
  if (_FilletTool) return 0.5 * _FilletTool->GetLargerRadius();
  ZorQelnull();
  return 0;
}

void Shell::AddSupport(const ZorPersistentShell* iRegion, ZorPersistentBody* iSkin, ZorShell* iShell) {
  if (!iRegion) return ZorQelnull();
  auto* const support = new ZorAutoFilletPolyLineSupport(Oracle(), iSkin, iShell);
  AddPolyLineSupport(support);
  support->SetFaces(iRegion->GetPersistentFaces(), GetTool());
  // One mark is shared by the cells that stand for the region's faces in the skin, so a cell leads
  // back to its support.
  const auto mark = ZorHandle<ZorFaceAutoBaseAttr>::Adopt(new ZorFaceAutoBaseAttr(support));
  for (const ZorPersistentFace* const face : iRegion->GetPersistentFaces()) {
    ZorListPtrZorCell cells;
    face->GetRepresentationInContainer(Oracle()->RetrieveThreadContext(), iSkin, cells);
    for (ZorCell* const cell : cells) GetAttributeManager().PutAttribute(cell, mark);
  }
}

const char* CreationData::GetClassNameW() const { return "ZorAutoFilletShellCreationData"; }

CreationData::~ZorAutoFilletShellCreationData() {
  if (_OwnsBody && _Body) _Body->GetPersistentCellFactory()->RemoveBody(_Body);
}

// Partings and Tags stay in step, one tag per parting; a null opposite skin keeps the one set
// before.
void CreationData::AddParting(ZorAutoFilletParting* iParting, int iTag, ZorPersistentBody* iOppositeSkin) {
  _Partings.Partings.Append(iParting);
  _Partings.Tags.Append(iTag);
  if (iOppositeSkin) _Partings.OppositeSkin = iOppositeSkin;
}

ZorPersistentSkin* CreationData::GetPersistentSkin() const { return _Body ? _Body->GetPersistentSkin() : nullptr; }

std::unique_ptr<CreationData> CreationData::Duplicate(ZorPersistentBody* iBody) const {
  auto duplicate = std::make_unique<CreationData>(Oracle(), iBody);
  duplicate->_Partings = _Partings;
  return duplicate;
}

std::unique_ptr<Shell> CreationData::CreateShell(ZorAutoConstantFilletTool* iTool, ZorPersistentBody* iInputBody) {
  ZorPersistentSkin* const skin = GetPersistentSkin();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  if (!skin) {
    ZorQelnull();
    return nullptr;
  }
  auto shell = std::make_unique<Shell>(Oracle());
  shell->SetBody(_Body);
  // The shell has the body from here on, so the destructor must no longer remove it, even when an
  // error below leaves _Body set.
  _OwnsBody = false;
  shell->SetFilletTool(iTool);
  shell->SetPartings(_Partings);

  ZorListPtrZorPersistentCell partingCells;
  for (ZorAutoFilletParting* const parting : _Partings.Partings) {
    ZorListPtrZorPersistentCell cells;
    parting->GetPersistentCells(cells);
    partingCells.Append(cells);
  }
  ZorListPtrZorPersistentShell regions;
  skin->CreateSmoothSkins(context, regions);
  for (const ZorPersistentShell* const region : regions) {
    // The first face, at index 1, decides for the whole region.
    ZorPersistentFace* const first = region->GetPersistentFaces().GetOrNull(1);
    if (shell->IsPersistentInside(first) && !partingCells.Locate(first)) shell->AddSupport(region, skin, skin->GetShell(context));
  }
  if (Oracle()->NoErrorAttached()) {
    _Body = nullptr;
    if (iTool) shell->SetCreationData(iTool->CreateSupportConnexion(shell.get(), iInputBody));
  }
  return shell;
}
