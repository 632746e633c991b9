/*
 * Holds the draft settings and supplies the other steps of the operation with objects set up for
 * them: work body creator, frontiers extractor, buildable objects generator, extract couples and
 * dressmaker. The parting is turned into persistent skins as soon as it is set, and those skins
 * live until the tool is destroyed. When the extractor is made, the supports of a shell are sorted
 * by moldability into moldable ones, kept ones and obstacles; in some removal cases a ray test
 * against a mesh of the solid first takes out regions that are ground. The list of faces to keep
 * has to be filled before the dressmaker is configured, as it is read at that moment.
 */
#include "AutoDraft/ZorAutoDraftTool.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/ZorAutoBaseDressmaker.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "AutoDraft/ZorAutoDraftBuildableObjectsGenerator.h"
#include "AutoDraft/ZorAutoDraftDressmakerStrategist.h"
#include "AutoDraft/ZorAutoDraftFrontiersExtractor.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"
#include "AutoDraft/ZorAutoDraftShell.h"
#include "AutoDraft/ZorAutoDraftWorkBodyCreator.h"
#include "math/ZorMathConstants.h"
#include "mesh/ZorPolyMeshTree.h"
#include "topology/ZorSmartBodyDuplicator.h"

using Tool = ZorAutoDraftTool;

Tool::ZorAutoDraftTool(ZorTopOracle* iOracle) : ZorAutoTool(iOracle) {}
// The tool owns the parting skins and takes them out of their factory here. This body runs before
// the members are destroyed, so the skins go before a duplicated parting body does.
Tool::~ZorAutoDraftTool() {
  for (ZorPersistentSkin* const skin : _PartingSkins) skin->GetPersistentCellFactory()->RemoveBody(skin);
}
const char* Tool::GetClassNameW() const { return "ZorAutoDraftTool"; }

// The angle is in degrees: GroundFinder converts it to radians before taking its sine.
void Tool::SetDraft(double iAngle, const ZorMathDirection& iPullingDirection, Mode iMode) {
  _DraftAngle = iAngle;
  _PullingDirection = iPullingDirection;
  _Mode = iMode;
}

void Tool::SetDraftFrame(const ZorMathTransformation& iToFrame, const ZorMathTransformation& iFromFrame) {
  _ToDraftFrame = iToFrame;
  _FromDraftFrame = iFromFrame;
}

// Accepts one parting per tool: once skins exist, a second call is an internal error. A null
// parting is reported and leaves the state as it was.
void Tool::SetPartingBody(ZorBody* iParting, bool iBothSides) {
  if (!iParting) return ZorQelnull();
  if (_PartingSkins.Size() > 0) AutoFilletInternalError();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  _BothSides = iBothSides;
  _PartingBody = iParting;
  // For both sides the tool works on a full duplicate that it owns, and _PartingBody is redirected
  // to it. The skins below are thus built from the duplicate's shells, not from the caller's body.
  if (iBothSides) {
    _OwnPartingBody.reset(context->GetFactory()->CreateBody());
    ZorTopData topData(Oracle()->GetSoftwareConfiguration());
    const std::unique_ptr<ZorSmartBodyDuplicator> duplicator(
        ZorCreateSmartBodyDuplicator(_OwnPartingBody.get(), iParting, &topData));
    duplicator->SetFullDuplication(1);
    duplicator->Run();
    _PartingBody = _OwnPartingBody.get();
  }
  for (ZorDomain* const domain : _PartingBody->GetDomains(2, 2)) {
    ZorShell* const shell = ZorTopRibObject::ConvertToShell(domain);
    if (!shell) return ZorQelnull();
    _PartingSkins.Append(Oracle()->GetPersistentCellFactory()->CreatePersistentSkinFromZorShell(shell, context, 1));
    // Lists count from 1, so the index Size() is the skin appended just before.
    _PartingSkins[_PartingSkins.Size()]->CreateCellsFromZorBody(context, 1, 0, 0);
  }
}

std::unique_ptr<ZorAutoWorkBodyCreator> Tool::CreateWorkBodyCreator() {
  auto creator = std::make_unique<ZorAutoDraftWorkBodyCreator>(this);
  creator->SetFacesToTreat(GetFacesToTreat());
  return creator;
}

// One face to treat is enough to make the whole support count as kept. Locate gives 0 for a face
// that is absent; a null support yields false.
bool Tool::HasKeepFace(ZorAutoBasePolyLineSupport* iSupport) const {
  return iSupport &&
         std::ranges::any_of(GetFacesToTreat(), [&](ZorPersistentFace* face) { return iSupport->GetFaces().Locate(face) != 0; });
}

namespace {

// Where matter is removed, what looks down and sees nothing of the solid below is the ground: drafts may stand there, and it
// hides nothing.
class GroundFinder {
 public:
  // The solid is meshed once here, and the tree then serves the ray tests of all supports.
  // _IsWhole becomes true when the tessellator returns 0; otherwise TakeGround refuses everything.
  GroundFinder(const ZorAutoDraftTool& iTool, const ZorPersistentSkin* iSkin, const ZorPersistentBody* iSolid)
      : _Down(-iTool.GetPullingDirection()), _Sine(std::sin(iTool.GetDraftAngle() * ZorDegreeToRadian)) {
    ZorAutoBaseThreadContext* const context = iTool.Oracle()->RetrieveThreadContext();
    _Shell = iSkin->GetShell(context);
    _Resolution = iTool.Oracle()->Tolerance().Length();
    const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
    const ZorTessSettings settings(static_cast<float>(iTool.GetTessellationSag()), static_cast<float>(ZorMathInfinite),
                                   static_cast<float>(ZorPIBY4), 0, 2, 3);
    _IsWhole = ZorTessPolyMeshTessellator::Compute(iSolid->GetBody(context), settings, 1, mesh, nullptr,
                                                   iTool.Oracle()->GetSoftwareConfiguration(), "") == 0;
    _Tree = std::make_unique<ZorPolyMeshTree>(*mesh);
  }

  // All of a region, or what is joined to its walls by rounds. True when nothing else is left.
  bool TakeGround(ZorAutoDraftPolyLineSupport& ioSupport) const {
    if (!_IsWhole) return false;  // a face that has no mesh may lie below
    const ZorListPtrZorFace faces = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
        ioSupport.Oracle()->RetrieveThreadContext(), ioSupport.GetPersistentBody(), ioSupport.GetFaces());
    ZorListPtrZorFace ground;
    for (ZorFace* const face : faces)
      if (LooksOutDownwards(*face)) ground.Append(face);
    // Stored even if just some faces are ground. With 2 ground faces out of 5 the support
    // remembers those 2, yet the result is false and the caller still lists it as an obstacle.
    ioSupport.SetGroundFaces(ground);
    return ground.Size() == faces.Size();
  }

 private:
  // Judges a face by one point inside it: it must face downwards steeply enough, and a ray from
  // there must meet no part of the solid's mesh. A face without a normal at that point is not
  // ground.
  bool LooksOutDownwards(const ZorFace& iFace) const {
    const ZorSurParam inside = iFace.GetInsideParam();
    ZorMathDirection normal;
    if (!iFace.GetNormal(inside, normal)) return false;
    // The shell's orientation turns the product into how far the face looks down: 1 for a flat
    // underside, 0 for a vertical wall. At a draft angle of 3 degrees the limit is sin 3 = 0.052,
    // less the tolerance, so the underside passes and the wall fails.
    if (-_Shell->GetOrientation(&iFace) * (normal * _Down) < _Sine - ZorAutoDraftAngleTolerance) return false;
    std::vector<ZorPolyHit> hits;
    // The search starts 100 resolutions away from the point, which keeps the mesh of the face
    // itself from counting as a hit.
    _Tree->FindHits(iFace.GetSurface()->EvalPoint(inside), _Down, 100 * _Resolution, ZorMathInfinite, hits, true);
    return hits.empty();
  }

  // Opposite to the pulling direction.
  ZorMathVector _Down;
  double _Sine;
  const ZorShell* _Shell;
  double _Resolution;
  std::unique_ptr<ZorPolyMeshTree> _Tree;
  bool _IsWhole = false;
};

}  // namespace

std::unique_ptr<ZorAutoBaseFrontiersExtractor> Tool::CreateFrontiersExtractor(ZorAutoBaseAtomicOperation* iShell,
                                                                              ZorPersistentBody*) {
  // A null operation and one that is no draft shell end the same way: reported, with a null
  // extractor as result.
  ZorAutoDraftShell* const shell = iShell ? iShell->AsDraftShell() : nullptr;
  if (!shell) {
    ZorQelnull();
    return nullptr;
  }
  // Zones on a parting have no place for what hangs over it.
  std::unique_ptr<GroundFinder> ground;
  // Ground is looked for when matter is removed on one side, and then for a preview or a closed
  // shell. In other cases the pointer stays null and non-moldable supports become obstacles unless
  // they are kept.
  if (_Mode == Remove && !_BothSides &&
      (_IsPreviewOnly || shell->GetPersistentSkin()->GetShell(Oracle()->RetrieveThreadContext())->IsClosed()))
    ground = std::make_unique<GroundFinder>(*this, shell->GetPersistentSkin(), shell->GetInputBody());
  ZorListPtrZorAutoBasePolyLineSupport all;
  shell->GetPolyLineSupports(all);
  ZorAutoDraftFrontiersExtractor::Supports supports;
  for (ZorAutoBasePolyLineSupport* const support : all) {
    const ZorAutoDraftMoldability moldability = support->AsDraftSupport()->GetMoldability();
    // A partly moldable support passes this mask and also goes on to the tests below, so it ends
    // up in two lists: Moldable, and either Kept or Obstacles. A fully moldable one stops at the
    // next line.
    if (moldability & MoldableOrPartly) supports.Moldable.Append(support);
    if (moldability == Moldable) continue;
    // Asked before the ground test, so a support with a face to treat is never dropped as ground.
    // The ground test itself runs for entirely non-moldable supports, and one that is ground
    // throughout enters no list.
    if (HasKeepFace(support))
      supports.Kept.Append(support);
    else if (moldability != NotMoldable || !ground || !ground->TakeGround(*support->AsDraftSupport()))
      supports.Obstacles.Append(support);
  }
  return std::make_unique<ZorAutoDraftFrontiersExtractor>(Oracle(), shell, this, supports);
}

std::unique_ptr<ZorAutoBuildableObjectsGenerator> Tool::CreateBuildableObjectsGenerator() {
  auto generator = std::make_unique<ZorAutoDraftBuildableObjectsGenerator>(Oracle());
  generator->SetTool(this);
  return generator;
}

// The kind of the reference couple decides the class of the new one, which the caller receives as
// a raw pointer. Kind 8 has no draft variant and gets the base class; an unknown kind is an
// internal error.
ZorAutoBasePolyLineExtractCouple* Tool::CreateExtractCouple(ZorAutoBasePolyPointCouple* iReference) {
  using Generator = ZorAutoDraftBuildableObjectsGenerator;
  constexpr int plain = 8;
  if (!iReference) {
    ZorQelnull();
    return nullptr;
  }
  switch (iReference->GetKind()) {
    case Generator::Neutral:
      return new ZorAutoDraftNeutralPolyLineExtractCouple(Oracle(), this);
    case Generator::Reflect:
      return new ZorAutoDraftReflectPolyLineExtractCouple(Oracle(), this);
    case Generator::SlaveNeutral:
      return new ZorAutoDraftSlaveNeutralPolyLineExtractCouple(Oracle(), this);
    case plain:
      return new ZorAutoBasePolyLineExtractCouple(Oracle(), plain);
    default:
      AutoFilletInternalError();
  }
}

void Tool::ConfigureDressmaker(ZorAutoBaseDressmaker* ioDressmaker) {
  if (!ioDressmaker) return ZorQelnull();
  // Existing draft faces are added to a local list, so the tool's own list is unchanged. A face
  // may be in both, hence the removal of duplicates.
  ZorListPtrZorPersistentFace kept = GetFacesToKeep();
  kept.Append(_ExistingDraftFaces);
  kept.RemoveDuplicates();
  ioDressmaker->SetWholeBodyMode(true);
  ioDressmaker->SetFacesToKeep(kept);
  ioDressmaker->SetStrategist(std::make_unique<ZorAutoDraftDressmakerStrategist>(Oracle(), _ResultCheck));
}

void Tool::GetReferenceFacesAndSide(ZorListPtrZorPersistentFace& ioFaces, short& ioSide) {
  ioFaces = _ConicalFacesToRemove;
  // The numeric value of Mode doubles as the side, so renumbering that enumeration would change
  // what callers get here.
  ioSide = static_cast<short>(_Mode);
}
