/*
 * Flattens the shell of a skin body into a plane and reports which flat cell comes from which skin
 * cell. A run tears edges, checks the skin, meshes it and flattens the mesh; the flat shell is
 * fitted to that mesh later, as a rule on the first request for the result. _Stage carries this
 * order and decides whether a run or a computation may still start. Mesh, flattener, constraints
 * and planes belong together and are put back as one set. Work may be done on a torn copy, but
 * errors are traced back to the skin.
 */
#include "ZorTopFrFShellUnfoldImpl.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorFlatShell.h"
#include "ZorFlattenerODFStrategy.h"
#include "ZorFlattenerParamStrategy.h"
#include "geometry/ZorPointedSurface.h"
#include "stream/ZorQelOutput.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyQueries.h"
#include "topology/ZorSmartBodyDuplicator.h"

// Of flat surfaces to the same mesh, as long as they turn over somewhere; and how many of them may bring nothing.
static constexpr int MostFits = 10, MostVainFits = 2;

namespace {

// Seen from the other side.
ZorMathPlane Reverse(const ZorMathPlane& iPlane) {
  // Turning only the second direction flips the normal: with directions (1,0,0) and (0,1,0) it
  // goes from (0,0,1) to (0,0,-1). Doing it twice gives the first plane back, which
  // FlattenConstrained relies on.
  return ZorMathPlane(iPlane.GetOrigin(), iPlane.GetFirstDirection(), -iPlane.GetSecondDirection());
}

// Whether the triangles of the flat mesh run clockwise.
bool IsMirrored(const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener) {
  // Sums twice the signed area, so the mesh as a whole decides and not a few small triangles that
  // turn over. Corners (0,0), (1,0), (0,1) add 1; in the order (0,0), (0,1), (1,0) they add -1. A
  // mesh without triangles counts as not mirrored.
  double area = 0;
  for (int triangle = 0; triangle < iMesh.GetNumberOfTriangles(); triangle++) {
    ZorMathPoint2D corners[3];
    for (std::size_t i = 0; i < 3; i++)
      ioFlattener.GetUVforVertex(iMesh.GetTriangles()[3 * static_cast<std::size_t>(triangle) + i], corners[i].X, corners[i].Y);
    area += (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
  }
  return area < 0;
}

}  // namespace

ZorTopFrFShellUnfoldImpl* ZorTopFrFShellUnfoldImpl::Create(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin) {
  if (!iFactory || !iTopData || !iSkin) ZorRaise(ZorErrors::TopOpInNull);
  auto* const shell = iSkin->GetNumberOfDomains() == 1 ? dynamic_cast<ZorShell*>(iSkin->GetDomain(1)) : nullptr;
  if (!shell) ZorRaise(ZorErrors::TopOpInFrFSUInvalidSkin_ERR_7672);
  return new ZorTopFrFShellUnfoldImpl(iFactory, iTopData, iSkin, shell);
}

ZorTopFrFShellUnfoldImpl::ZorTopFrFShellUnfoldImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                   ZorShell* iShell)
    : ZorTopFrFShellUnfold(iFactory, iTopData, iSkin, iShell),
      _FittingWithAddedPoints(ZorGetUnfoldSwitch("Qel_EdgeFlattening") != 0) {
  _SkinFaces = iSkin->GetCells<ZorFace>();
}
// Skin and flat faces are already paired here, so the stage starts at Done: RunOperator answers 1
// without work and GetResult computes nothing.
ZorTopFrFShellUnfoldImpl::ZorTopFrFShellUnfoldImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                   ZorShell* iShell, ZorBody* iFlat, const ZorListPtrZorFace& iSkinFaces,
                                                   const ZorListPtrZorFace& iFlatFaces)
    : ZorTopFrFShellUnfold(iFactory, iTopData, iSkin, iShell, iFlat, iSkinFaces, iFlatFaces), _Stage(Stage::Done) {}

const ZorString& ZorTopFrFShellUnfoldImpl::GetOperatorId() const { return ZorOperatorIds::ZorTopFrFShellUnfold; }
ZorExtQelReplay* ZorTopFrFShellUnfoldImpl::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond, 4);
}

// For an expansion the tolerance follows the resolution alone: 0.001 gives 0.01. FitFlatShell
// creates the flat shell with the same value, so a change here also touches the result.
double ZorTopFrFShellUnfoldImpl::GetTransferTolerance() {
  return _Expansion ? 10 * GetFactory()->GetResolution() : ZorTopFrFShellUnfold::GetTransferTolerance();
}

// The edges must be those of the input body, not of its torn copy; MakeConstraints looks up their
// torn images later, and its cast to ZorEdge rests on the dimension test here. Further calls add
// to the list.
void ZorTopFrFShellUnfoldImpl::SetCellsToFix(const ZorListPtrZorCell& iEdges) {
  for (ZorCell* const cell : iEdges) {
    if (!cell) ZorRaise(ZorErrors::TopOpInNull);
    if (cell->GetDimension() != 1) ZorRaise(ZorErrors::TopOpInInvalidDimension);
    if (!_InputBody->Contains(cell)) ZorRaise(ZorErrors::TopOpInNotLyingOn);
    _CellsToFix.Append(cell);
  }
}

void ZorTopFrFShellUnfoldImpl::SetWireImages(const ZorListPtrZorBody& iWiresToConstrain, const ZorListPtrZorBody& iWireImages,
                                             const ZorRawColldouble& iEndAngles, ZorLaw** iLaws) {
  // The first call with wires counts. One without wires, as SetOptions makes when a record has
  // none, leaves _WireImages null, so a real one may still follow.
  if (_WireImages) {
    ZorQelOutput::GetOut() << " SetWireImages Use only one call To SetWireImages\n";
    ZorQelnull();
    return;
  }
  if (iWiresToConstrain.Size() == 0) return;
  if (ZorGetUnfoldSwitch("Kwo_DisableLaw")) iLaws = nullptr;
  _WireImages = std::make_unique<ZorWireImages>(ZorMakeWireImages(iWiresToConstrain, iWireImages, iEndAngles, iLaws));
}

bool ZorTopFrFShellUnfoldImpl::GetTransformation2D(const int& iFace, ZorMathTransformation2D& oTransformation) {
  if (iFace < 1 || iFace > _UnfoldedFaces.Size()) return false;
  oTransformation = ZorMathTransformation2D();
  return true;
}

ZorListPtrZorIQelObject ZorTopFrFShellUnfoldImpl::GetOptionObjects() const {
  ZorListPtrZorIQelObject objects;
  const auto add = [&](ZorIQelObject* object) {
    if (object) objects.Append(object);
  };
  for (ZorEdge* const edge : _EdgesToTear) add(edge);
  // One initial location counts, in the order edge, wire, plane. WriteOptions uses the same order;
  // keep both in step, so that the declared inputs are those that get recorded.
  if (_InitialEdge) {
    add(_InitialVertex);
    add(_InitialEdge);
    add(_InitialFace);
  } else if (_FixedWire) {
    add(_FixedWire);
  } else if (_NewPositionPlane) {
    add(_NewPositionFace);
  }
  add(_UnfoldPlane);
  add(_UnfoldOrigin);
  for (ZorCell* const cell : _CellsToFix) add(cell);
  // Wires and images count from 1 but laws from 0, so wire 1 goes with law 0.
  for (int i = 1; _WireImages && i <= _WireImages->Wires.Size(); i++) {
    add(_WireImages->Wires[i]);
    add(_WireImages->Images[i]);
    if (!_WireImages->Laws.empty()) add(_WireImages->Laws[static_cast<std::size_t>(i) - 1]);
  }
  return objects;
}

void ZorTopFrFShellUnfoldImpl::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_InputBody, ZorPlainInput);
  for (ZorIQelObject* const object : GetOptionObjects()) AddInputObject(object, ZorPlainInput);
  ZorTopFrFShellUnfold::RequireDefinitionOfInputAndOutputObjects();
}

// Raises with the cells to blame: the caller knows those of the skin, not those of its torn copy.
void ZorTopFrFShellUnfoldImpl::RaiseAt(const ZorNamedError& iError, const ZorListPtrZorCell& iCells) {
  // A cell that has no origin in the journal is reported as it is. Two edges torn from one give
  // the same origin twice, hence the removal of duplicates. If no diagnosis can be made, the plain
  // error is raised.
  ZorListPtrZorCell cells;
  for (ZorCell* const cell : iCells) {
    ZorListPtrZorCell origins;
    if (_Duplicator && GetCellImage(cell, origins, 1) == 0)
      cells.Append(origins);
    else
      cells.Append(cell);
  }
  cells.RemoveDuplicates();
  if (ZorTopOpInError* const error = MakeDiagError(iError.Key, GetFactory(), cells)) error->Throw();
  ZorRaise(iError);
}

int ZorTopFrFShellUnfoldImpl::RunOperator() {
  if (_Stage != Stage::Created) return 1;
  _Stage = Stage::Started;
  // Tearing comes first because the check and the mesh take _WorkingBody, and a tear may open a
  // corner that the check would refuse as closed.
  TearEdges();
  CheckInput();
  FlattenMesh(1);
  _Stage = Stage::Flattened;
  // Who watches the run sees all the work, and can stop it.
  double from = 0, to = 0;
  if (const ZorExtTopOperator* const extension = GetTopExtensible(0); extension && extension->GetParentProgressBar(from, to))
    GetResult(nullptr);
  return 0;
}

void ZorTopFrFShellUnfoldImpl::FlattenMesh(int iFineness) {
  using Use = ZorSkinMesh::Use;
  const Use use = !_Expansion ? Use::Flattening : _Expansion->Mode == 1 ? Use::FineExpansion : Use::Expansion;
  _Mesh = std::make_unique<ZorSkinMesh>(_WorkingBody, use, iFineness, GetTopData()->GetSoftwareConfiguration());
  if (_Expansion) CheckExpansion();
  const bool isConstrained = IsConstrained() && !ZorGetUnfoldSwitch("Kwo_DisableApplyConstraints");
  if (!isConstrained) MakeFlattener();
  if (isConstrained ? FlattenConstrained() : _Flattener->Run(nullptr) == 0) return;
  ZorRaise(ZorErrors::TopOpInFrFSUResultFlatteningFailed_ERR_7679);
}

bool ZorTopFrFShellUnfoldImpl::FlattenConstrained() {
  MakeConstraints();
  // Each call starts from a new flattener and takes over the plane that the constraints ended
  // with. A third figure of 1.02 answers 0.02; HUGE_VAL stands for a failed run and loses against
  // any success.
  const auto flatten = [&](const ZorMathPlane* plane) {  // answers the distortion
    MakeFlattener();
    _Constraints->Constrain(*_Mesh, *_Flattener, plane);
    _FixingPlane = _Constraints->GetPlane();
    double figures[3];
    return _Flattener->Run(nullptr) == 0 && _Flattener->ComputeDistortion(-1, figures[0], figures[1], figures[2]) ? figures[2] - 1
                                                                                                                  : HUGE_VAL;
  };
  if (_TargetPlane) {  // its normal is that of the shell
    // FitFlatShell reverses the fixing plane once more to get _FlatPlane, so turning it here first
    // brings the shell's normal back to that of the target. The side is given, so no other is
    // tried.
    const ZorMathPlane target = Reverse(*_TargetPlane);
    return flatten(&target) < HUGE_VAL;
  }
  // The images may show the skin from its other side: that way it is stretched less.
  constexpr double none = 1e-3;
  const bool isReversed = ZorGetUnfoldSwitch("Qbo_FrFShellUnfold_RevertFixingPlane");
  const double seen = flatten(nullptr);
  // With 0.0005 from the first side the work ends here; with 0.02 the other side is tried, and
  // kept if it does better or the switch asks for it. If both fail, neither is below HUGE_VAL and
  // the answer is false.
  if (seen < none && !isReversed) return true;
  std::unique_ptr<ZorFlattener> former = std::move(_Flattener);
  const ZorMathPlane plane = _FixingPlane, reversed = Reverse(plane);
  const double fromBehind = flatten(&reversed);
  if (fromBehind < seen || isReversed) return fromBehind < HUGE_VAL;
  _Flattener = std::move(former);
  _FixingPlane = plane;
  return seen < HUGE_VAL;
}

// Where the skin is stretched much, twice as many lines may help. Answers the mesh before; everything stays as it is when it
// can't be done.
std::optional<ZorTopFrFShellUnfoldImpl::FlatMesh> ZorTopFrFShellUnfoldImpl::FlattenFinerMesh() {
  if (_Expansion ||
      GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "ComputeResult") < ZorQelVersionLevel_UnfoldFrF_ReRunFix)
    return std::nullopt;
  // Moved out before FlattenMesh replaces _Mesh, since the old flattener would otherwise refer to
  // a mesh that is gone. From here on this holds the former set and the members take the finer
  // one.
  FlatMesh former{std::move(_Mesh), std::move(_Flattener), std::move(_Constraints), _FixingPlane, _FlatPlane};
  try {
    FlattenMesh(2);
    double figures[3];
    if (_DistributedRatio > 0) _Flattener->DistributeDistortion(_DistributedRatio, figures[0], figures[1], figures[2]);
    return former;
  } catch (ZorXHContext&) {
    SetFlatMesh(former);
    return std::nullopt;
  }
}

void ZorTopFrFShellUnfoldImpl::SetFlatMesh(FlatMesh& ioMesh) {
  _Flattener = std::move(ioMesh.Flattener);  // before its mesh goes
  _Mesh = std::move(ioMesh.Mesh);
  _Constraints = std::move(ioMesh.Constraints);
  _FixingPlane = ioMesh.FixingPlane;
  _FlatPlane = ioMesh.FlatPlane;
}

void ZorTopFrFShellUnfoldImpl::CheckInput() {
  const ZorBody* const skin = _WorkingBody;
  if (!CheckBodyShellConnexity(GetTopData()->GetSoftwareConfiguration(), GetFactory(), skin))
    ZorRaise(ZorErrors::TopOpInFrFSUInvalidSkin_ERR_7672);
  if (_Shell->IsClosed()) RaiseAt(ZorErrors::TopOpInFrFSUClosedSharpCorner_ERR_7673, skin->GetCells(2));
  // The tests that follow are not made for an expansion, which has CheckExpansion once its mesh
  // exists.
  if (_Expansion) return;
  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  if (GetQelLevel(configuration, "ZorTopFrFShellUnfoldImpl::CreateDeformedSurface") <
      ZorQelVersionLevel_UnfoldFrF_BetterFitting1) {
    ZorListPtrZorCell pointed;
    for (ZorFace* const face : skin->GetCells<ZorFace>())
      if (ZorSurLimits limits = *face->GetLimits();
          ZorIsPointedSurface(configuration, face->GetSurface(), limits, GetFactory()->GetResolution()))
        pointed.Append(face);
    if (pointed.Size() > 0) RaiseAt(ZorErrors::TopOpInFrFSUDegenSurface_ERR_7671, pointed);
  }
  if (const ZorListPtrZorCell corners = FindClosedSharpCorners(); corners.Size() > 0)
    RaiseAt(ZorErrors::TopOpInFrFSUClosedSharpCorner_ERR_7673, corners);
}

// Needs _Mesh, which either kind of flattener refers to and which must outlive it. Constraints are
// applied after this and before the run.
void ZorTopFrFShellUnfoldImpl::MakeFlattener() {
  if (_Expansion)
    _Flattener = std::make_unique<ZorFlattenerODFStrategy>(*_Mesh, _Expansion->Origin, _Expansion->Direction);
  else
    _Flattener = std::make_unique<ZorFlattenerParamStrategy>(*_Mesh);
  _Flattener->AcceptInternalBoundarie(1);
}

void ZorTopFrFShellUnfoldImpl::MakeConstraints() {
  _Constraints = std::make_unique<ZorConstraintManager>(_WorkingBody);
  // If there are fixed edges, wire images are not applied. Without them _WireImages is used
  // unchecked, so this may run only after IsConstrained has answered yes.
  if (_CellsToFix.Size() > 0) {
    ZorListPtrZorEdge edges;
    for (ZorCell* const cell : _CellsToFix) edges.Append(static_cast<ZorEdge*>(GetTornImage(cell)));
    _Constraints->AddFixedEdges(edges);
  } else {
    // A copy, since wires are exchanged for their torn images below and _WireImages must keep the
    // caller's wires for WriteOptions. The temporaries own the torn wires until AddWires is done;
    // a wire without a torn image stays as it is.
    ZorWireImages images = *_WireImages;
    std::vector<ZorTemporary<ZorBody>> torn;
    if (_Duplicator)
      for (ZorBody*& wire : images.Wires)
        if (ZorBody* const image = MakeTornWire(wire)) wire = torn.emplace_back(image).get();
    _Constraints->AddWires(images);
  }
}

ZorBody* ZorTopFrFShellUnfoldImpl::GetResult(ZorQelJournalList* iJournal) {
  // The work is done once, on first demand. The local journal is copied only to a foreign one; the
  // operator's own is left to InsertJournalInParent.
  if (_Stage == Stage::Flattened || _Stage == Stage::Measured) ComputeResult();
  if (_Result && iJournal && iJournal != _JournalLocal && iJournal != GetJournal()) _JournalLocal->Duplicate(iJournal, 1);
  return ZorTopFrFShellUnfold::GetResult(iJournal);
}

// Errors of the steps that a caller can do something about pass; the others become one.
void ZorTopFrFShellUnfoldImpl::ComputeResult() {
  // Set first, so that a GetResult from within, or after a failure, does not start the work again:
  // only the end of this method moves on to Done.
  _Stage = Stage::Computing;
  try {
    FittedShell fitted = FitFlatShell();
    // A finer mesh is tried when the fit failed, or when triangles still turn over although the
    // faces pass. If the new fit is no better, the former set returns, because CheckOverlap below
    // must look at the mesh that the chosen shell was fitted to.
    if (fitted.Failure || fitted.Turned > 0)
      if (std::optional<FlatMesh> former = FlattenFinerMesh()) {
        if (FittedShell finer = FitFlatShell(); finer.IsBetterThan(fitted)) {
          fitted = std::move(finer);
          _IsMeshSizeTold = false;
        } else {
          SetFlatMesh(*former);
        }
      }
    if (fitted.Failure) RaiseAt(fitted.Failure->Error, fitted.Failure->Cells);
    TakeFlatShell(fitted.Shell);
    FindInitialEdgeImage();
    CheckOverlap();
    if (!_Constraints) MoveResultBody();
    InsertJournalInParent();
  } catch (ZorXHContext& caught) {
    if (_Result) GetFactory()->Remove(_Result, 1);
    _Result = nullptr;
    for (const ZorNamedError& known :
         {ZorErrors::TopOpInFrFSUResultIsTwisted_ERR_7678, ZorErrors::TopOpInFrFSUDegenSurface_ERR_7671,
          ZorErrors::TopOpInFrFSUResultAssemblyFailed_ERR_7680, ZorErrors::TopOpInFrFSUSelfIntersectingResult_ERR_7675,
          ZorErrors::TopOpInFrFSUResultComputationFailed_ERR_7677})
      if (caught.Get()->GetId() == known.Id) throw;
    ZorQelOutput::GetOut() << "--------------------------------- ComputeResult ERROR --------------------------------------\n"
                           << caught.Get()->GetMessage()
                           << "\n--------------------------------------------------------------------------------------------\n";
    ZorRaise(ZorErrors::TopOpInFrFSUResultComputationFailed_ERR_7677);
  }
  _Stage = Stage::Done;
}

ZorTopFrFShellUnfoldImpl::FittedShell ZorTopFrFShellUnfoldImpl::FitFlatShell() {
  // The shell's normal is on the side from which triangles run clockwise. An unrolled skin may lie either way.
  _FlatPlane = _Expansion && IsMirrored(*_Mesh, *_Flattener) ? _FixingPlane : Reverse(_FixingPlane);
  // Where the surfaces turn over, they are fitted more closely.
  FittedShell best;
  ZorFlatShell& shell = best.Shell;
  ZorListPtrZorFace twisted;
  ZorFlatFit fit(_WorkingBody, *_Mesh, *_Flattener, _FixingPlane, _Constraints.get());
  if (_FittingWithAddedPoints) fit.MeetClosely();
  const bool isWithinBorder =
      GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "TwistOnFace") >= ZorQelVersionLevel_UnfoldFrF_CheckTwistOnFace;
  std::pair least(std::numeric_limits<int>::max(), 0);  // faces and triangles that turn over
  int vain = 0;
  // Pairs compare faces first, then triangles: after (2, 5) a try with (1, 40) is better, and
  // another (1, 40) is vain. Two vain tries in a row, ten tries in all or (0, 0) end the loop;
  // progress sets vain back to 0.
  for (int tries = 0; tries < MostFits && vain < MostVainFits && least > std::pair(0, 0); tries++) {
    ZorFlatShell fitted = fit.CreateShell(GetTransferTolerance());
    if (!fitted.Body) {
      // A later try without a body ends the loop with the best shell so far; it is a failure only
      // when there is none yet.
      if (shell.Body) break;
      if (fitted.Failed.Size() > 0)
        best.Failure = Fault{ZorErrors::TopOpInFrFSUResultAssemblyFailed_ERR_7680, fitted.Failed};
      else
        best.Failure = Fault{ZorErrors::TopOpInFrFSUResultComputationFailed_ERR_7677, fitted.Missing};
      return best;
    }
    const ZorListPtrZorFace faces = ZorFindTwistedFaces(fitted.Body.get(), _FlatPlane.GetNormal(), isWithinBorder);
    // Answers how many triangles turn over and prepares the fit for the next CreateShell, so it
    // runs even when this try is dropped, and before the shell is moved away.
    const int triangles = fit.Improve(fitted, _FlatPlane.GetNormal(), faces);
    if (std::pair(faces.Size(), triangles) >= least) {
      vain++;
      continue;
    }
    vain = 0;
    least = {faces.Size(), triangles};
    shell = std::move(fitted);
    twisted = faces;
  }
  // The twisted faces are then forgiven, but Turned below still counts triangles, so ComputeResult
  // may yet try a finer mesh.
  if (ZorGetUnfoldSwitch("ZorQel_SHELLEXPANSION_IGNORETWISTS")) twisted.Empty();
  if (twisted.Size() > 0) {
    ZorListPtrZorCell origins;
    for (const auto& [cell, image] : shell.Images)
      if (image->GetDimension() == 2 && twisted.Locate(static_cast<ZorFace*>(image))) origins.Append(cell);
    best.Failure = Fault{ZorErrors::TopOpInFrFSUResultIsTwisted_ERR_7678, origins};
  }
  best.Turned = least.second;
  return best;
}

void ZorTopFrFShellUnfoldImpl::TakeFlatShell(ZorFlatShell& ioShell) {
  const ZorQelJournal::Type type = _EdgesToTear.Size() > 0 ? ZorQelJournal::Modification : _ItemType;
  _UnfoldedFaces.Empty();
  _FlatFaces.Empty();
  for (const auto& [cell, image] : ioShell.Images) {
    _JournalLocal->Report(type, cell, image);
    if (cell->GetDimension() != 2) continue;
    // Both lists grow together, so a face and its flat image share an index; TakeHalves relies on
    // that.
    _UnfoldedFaces.Append(static_cast<ZorFace*>(cell));
    _FlatFaces.Append(static_cast<ZorFace*>(image));
  }
  SetResult(ioShell.Body.release());
}

void ZorTopFrFShellUnfoldImpl::RunTransfer(ZorBody* iBody, ZorBody*& oBody, ZorQelJournalList* iJournal,
                                           unsigned char iGoesBack) {
  GetResult(nullptr);  // bodies go to its faces
  ZorTopFrFShellUnfold::RunTransfer(iBody, oBody, iJournal, iGoesBack);
}

void ZorTopFrFShellUnfoldImpl::TakeHalves(ZorTopFrFShellUnfoldImpl& ioFirst, ZorTopFrFShellUnfoldImpl& ioSecond,
                                          ZorQelJournalList* iParting) {
  _Stage = Stage::Done;
  ZorBody* const both = GetFactory()->CreateBody();
  // The journal of the parting goes in first, then those of the halves, so that the lookups below
  // can lead from the whole skin to the flat cells.
  iParting->Duplicate(_JournalLocal, 0);
  for (ZorTopFrFShellUnfoldImpl* const half : {&ioFirst, &ioSecond}) {
    both->AddDomain(ZorTemporary<ZorBody>(half->GetResult(nullptr))->GetDomain(1));
    half->_JournalLocal->Duplicate(_JournalLocal, 0);
    _UnfoldedFaces.Append(half->_UnfoldedFaces);
    _FlatFaces.Append(half->_FlatFaces);
  }
  SetResult(both);
  _JournalLocal->Tass();
  _FlatPlane = ioFirst._FlatPlane;
  FindInitialEdgeImage();
  // If the face was cut, the first of its flat parts counts, and its index in _FlatFaces leads to
  // the skin face of the half. This has to be settled before the body is moved.
  if (ZorListPtrZorCell parts; _NewPositionFace && GetCellImage(_NewPositionFace, parts, 0) == 0)
    _NewPositionFace = _UnfoldedFaces[_FlatFaces.Locate(static_cast<ZorFace*>(parts[1]))];
  MoveResultBody();
  InsertJournalInParent();
}

// Of an edge that was torn or cut, the part beside the initial face that has the initial vertex.
void ZorTopFrFShellUnfoldImpl::FindInitialEdgeImage() {
  if (!_InitialEdge) return;
  ZorListPtrZorCell edges, faces, vertices;
  GetCellImage(_InitialEdge, edges, 0);
  GetCellImage(_InitialFace, faces, 0);
  GetCellImage(_InitialVertex, vertices, 0);
  // A lone image is taken without tests. Of several, one must end at an image of the vertex and,
  // if the face has images, bound one of them; if more than one fits, the last is kept.
  for (ZorCell* const edge : edges) {
    const auto isBeside = [&](const ZorCell* face) { return face->GetBoundary(1).Locate(edge) != 0; };
    const auto isEnd = [&](ZorCell* vertex) { return edge->GetBoundary(0).Locate(vertex) != 0; };
    if (edges.Size() == 1 ||
        ((faces.Size() == 0 || std::ranges::any_of(faces, isBeside)) && std::ranges::any_of(vertices, isEnd)))
      _InitialEdgeImage = static_cast<ZorEdge*>(edge);
  }
}

void ZorTopFrFShellUnfoldImpl::CheckOverlap() {
  // The first switch leaves the check out. With the second one an overlap is an error, which
  // ComputeResult passes on after removing the result; with neither, the result is kept and gets a
  // warning.
  if (ZorGetUnfoldSwitch("Qbo_FrFSU_DONT_CheckSelfInters") || !ZorOverlaps(*_Mesh, *_Flattener, GetFactory()->GetResolution()))
    return;
  if (ZorGetUnfoldSwitch("Qbo_FrFSU_CheckSelfInters")) ZorRaise(ZorErrors::TopOpInFrFSUSelfIntersectingResult_ERR_7675);
  const ZorNamedError& overlap = ZorErrors::TopOpInFrFSUSelfIntersectingResult_ERR_7675;
  const auto warning = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(overlap.Key, overlap.Catalog));
  warning->SetLocation(ZorListPtr<ZorBody>(_Result), {}, 0);
  AppendWarning(warning);
  ZorQelOutput::GetOut() << "WARNING: the flat skin covers itself\n";
}

ZorTopFrFShellUnfold* ZorCreateTopFrFShellUnfold(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin) {
  return ZorTopFrFShellUnfoldImpl::Create(iFactory, iTopData, iSkin);
}

ZorTopFrFShellUnfold* ZorCreateTopFrFShellUnfoldTransfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirstBody,
                                                         ZorBody* iSecondBody, ZorListPtrZorFace& iFirstFaces,
                                                         ZorListPtrZorFace& iSecondFaces) {
  // The preparation works on copies, so the caller's lists keep their content.
  ZorListPtrZorFace skinFaces = iFirstFaces, flatFaces = iSecondFaces;
  ZorShell* shell = nullptr;
  ZorTopShellUnfoldUtilities::PrepareInputsForUnfoldTransfer(iFactory, iTopData, iFirstBody, iSecondBody, skinFaces, flatFaces,
                                                             shell);
  return new ZorTopFrFShellUnfoldImpl(iFactory, iTopData, iFirstBody, shell, iSecondBody, skinFaces, flatFaces);
}
