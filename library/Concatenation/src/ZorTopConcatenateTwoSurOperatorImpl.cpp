/*
 * Joins the two spline faces of a shell into one face on a single surface. The work runs in
 * stages: the inputs are checked and laid out in a grid, the grid is joined and its deformation
 * measured, and a new skin is made from the joined surface if the deformation is within tolerance.
 * Each stage keeps its outcome in the operator, so a caller may stop after the check or the
 * measurement and a later run takes up from there. The functions at the end create the operator
 * and rebuild it from a recorded stream.
 */
#include <algorithm>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorFaceGrid.h"
#include "ZorTopConcatenateSurOperator.h"
#include "build/ZorTopSkin.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorQelJournal.h"

namespace {

struct TwoSurfacesRecord {
  double Tolerance = -1;
  void Fields(ZorRecordFields& ioFields) { ioFields(Tolerance); }
};

// The codes follow the order in which Check tests, so a code also tells that the earlier
// conditions held. None is negative, because -1 marks a check that hasn't run.
enum CheckCode {
  Joinable = 0,
  SeveralDomains = 1,
  NoSkin = 2,
  OtherFaces = 3,
  NoSpline = 4,
  SameSurface = 5,
  PartOfSurface = 6,
  NoCommonEdge = 7
};

class ZorTopConcatenateTwoSurOperatorImpl final : public ZorTopConcatenateSurOperator {
 public:
  ZorTopConcatenateTwoSurOperatorImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorCell* iFirst,
                                      ZorCell* iSecond)
      : ZorTopConcatenateSurOperator(iFactory, iTopData), _Skin(iSkin), _Faces{iFirst, iSecond} {}

  // A negative tolerance, the initial state, sets no limit on the deformation. Zero still lets
  // through as much as the factory's resolution.
  void SetTolerance(double iTolerance) override { _Tolerance = iTolerance; }
  int SetDeformationTolerance(double iTolerance) override {
    _Tolerance = iTolerance;
    return 0;
  }
  int CheckConcatenation() override;
  int ComputeDeformation(double& oDeformation) override;
  void GetDeformation(double& oDeformation) override { oDeformation = _Deformation; }
  void GetBoundaryGap(double& oGap) override { oGap = _Joined ? _Joined->GetLargestGap() / 2 : 0; }
  void SetFaceDirection(ZorFace*, int) override {}
  void SetNoShapeOptimisation() override {}
  // ComputeDeformation hands this to the join when it sets it up, so it has to be set before that.
  void SetObjectiveContinuity(int iDerivatives) override { _Continuity = iDerivatives; }
  void SetKindOfContinuity(int) override {}
  void SetMaxAngle(const double&) override {}
  void GetAngleThreshold(double&) override {}
  void SetKeepFacesOnSharedSurfaces(int) override {}

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopConcatenateSurOperator; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;

 private:
  int Check();
  void Report(const ZorBody* iResult);

  ZorHandle<ZorBody> _Skin;
  ZorHandle<ZorCell> _Faces[2];
  double _Tolerance = -1, _Deformation = 0;
  int _Continuity = 2;
  // Negative until CheckConcatenation has run; after that the first answer stands.
  int _CheckCode = -1;
  std::vector<ZorFaceGroup> _Groups;
  std::unique_ptr<ZorSurfacesGridConcatenate> _Joined;
};

int ZorTopConcatenateTwoSurOperatorImpl::CheckConcatenation() {
  if (_CheckCode < 0) _CheckCode = Check();
  return _CheckCode;
}

// Whether the face has all its surface, within four sides at the most.
bool IsWholeSurface(const ZorFace* iFace, double iTolerance) {
  const ZorListPtrZorCell edges = iFace->GetBoundary(1);
  if (edges.Size() > 4 || iFace->OwnDomains().size() != 1) return false;
  double lowU, highU, lowV, highV;
  iFace->GetSurface()->GetLimits().GetExtremities(lowU, highU, lowV, highV);
  ZorSurEvalLocal local;
  // The first derivatives at one inner point serve as the scale from parameters to lengths for
  // every edge. That is an estimate, since the speed may vary over the surface.
  iFace->GetSurface()->Eval(iFace->GetInsideParam(), ZorSurEvalCommand::First, local);
  return std::ranges::all_of(edges, [&](const ZorCell* edge) {
    const std::optional<ZorIsoSide> side = ZorFindIsoSide(iFace, static_cast<const ZorEdge*>(edge), iTolerance);
    if (!side) return false;
    const double fromLow = side->Constant - (side->IsConstantU ? lowU : lowV);
    const double fromHigh = side->Constant - (side->IsConstantU ? highU : highV);
    // A side of constant U is off by a distance in U, hence the norm of the U derivative. With a
    // low limit of 0, a side at U = 0.001 and a pace of 50, the edge lies about 0.05 inside, which
    // a tolerance of 0.001 refuses.
    const double pace = (side->IsConstantU ? local.U : local.V).Norm();
    return std::min(std::abs(fromLow), std::abs(fromHigh)) * pace <= iTolerance;
  });
}

int ZorTopConcatenateTwoSurOperatorImpl::Check() {
  if (_Skin->GetNumberOfDomains() != 1) return SeveralDomains;
  if (_Skin->GetDomain(1)->GetDimension() != 2) return NoSkin;
  const ZorListPtrZorFace faces = _Skin->GetCells<ZorFace>();
  // The shell must hold the two given faces and no others, in either order. Its list of faces
  // counts from 1, the array _Faces from 0.
  if (faces.Size() != 2 || _Faces[0] == _Faces[1] || !_Skin->Contains(_Faces[0]) || !_Skin->Contains(_Faces[1]) ||
      _Faces[0]->GetDimension() != 2 || _Faces[1]->GetDimension() != 2)
    return OtherFaces;
  for (const ZorFace* face : faces)
    if (!dynamic_cast<const ZorNurbsSurface*>(face->GetSurface()->GetBaseSurface())) return NoSpline;
  if (faces[1]->GetSurface() == faces[2]->GetSurface()) return SameSurface;
  const double tolerance = GetFactory()->GetResolution();
  for (const ZorFace* face : faces)
    if (!IsWholeSurface(face, tolerance)) return PartOfSurface;
  const ZorBodyTable& table = _Skin->GetTable();
  int common = 0;
  // An edge with two faces is a shared one. Faces that close into a tube share two edges, so
  // common is 2 and they are refused.
  for (std::size_t edge = 0; edge < table.Edges().size(); edge++) common += table.FacesOf(static_cast<int>(edge)).size() == 2;
  if (common != 1) return NoCommonEdge;
  // The result stands in its shell as it lies on its surface. Parameters that are exchanged turn that over.
  short onSurface = 1;
  faces[1]->GetSurface(&onSurface);
  // The two signs multiply into the face's direction in the shell: 1 and -1 give -1, so the flag
  // is set and the grid starts the other way.
  const ZorFaceGridStart start{faces[1], onSurface * _Skin->GetDomain(1)->GetOrientation(faces[1]) < 0};
  std::optional<std::vector<ZorFaceGroup>> groups = ZorArrangeFacesInGrid(_Skin, faces, tolerance, start);
  if (!groups || groups->size() != 1) return NoCommonEdge;
  _Groups = std::move(*groups);
  return Joinable;
}

// The return value tells the stage that failed: 1 for inputs that can't be joined, 2 or 5 for the
// join's own check, 4 for its computation. The deformation is then 0.
int ZorTopConcatenateTwoSurOperatorImpl::ComputeDeformation(double& oDeformation) {
  oDeformation = 0;
  if (CheckConcatenation() != Joinable) return 1;
  _Joined = std::make_unique<ZorSurfacesGridConcatenate>(GetFactory(), _Groups.front().Columns, _Groups.front().Cells);
  _Joined->SetObjectiveContinuity(_Continuity);
  if (const int apart = _Joined->RunConcatenationCheck()) return apart == 1 ? 2 : 5;
  if (_Joined->Run() != 0) return 4;
  oDeformation = _Joined->GetGlobalDeformation();
  return 0;
}

int ZorTopConcatenateTwoSurOperatorImpl::RunOperator() {
  double deformation = _Joined ? _Joined->GetGlobalDeformation() : 0;
  if (!_Joined || !_Joined->GetResult())
    if (const int code = ComputeDeformation(deformation)) return code;
  _Deformation = 0;
  // With a tolerance of 0.01 and a resolution of 0.001, a deformation of 0.0105 passes and 0.012
  // ends the run. GetDeformation then gives 0, as the value is kept only once the skin exists.
  if (_Tolerance >= 0 && deformation > _Tolerance + GetFactory()->GetResolution()) return 1;

  // The skin operator works on a silent copy because Report writes the journal in terms of the old
  // faces. Declared before skin, the copy is destroyed after it.
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(GetFactory(), &silent, _Joined->GetResult(), nullptr));
  skin->SetFreezeMode(0);
  if (!skin || skin->Run() != 0 || !skin->GetResult()) return 1;
  _Deformation = deformation;
  if (GetJournal()) Report(skin->GetResult());
  SetResult(skin->GetResult());
  return 0;
}

void ZorTopConcatenateTwoSurOperatorImpl::Report(const ZorBody* iResult) {
  const ZorBodyTable& table = _Skin->GetTable();
  GetJournal()->Report(ZorQelJournal::Merge, _Skin->GetCells<ZorFace>(), iResult->GetCells<ZorFace>());
  // Only edges with a single face are border; the shared edge is left out. Each new edge is
  // reported as coming from the whole border, without matching it to one old edge.
  ZorQelJournal::Objects border;
  for (std::size_t edge = 0; edge < table.Edges().size(); edge++)
    if (table.FacesOf(static_cast<int>(edge)).size() == 1) border.Append(table.Edges()[edge]);
  for (ZorEdge* edge : iResult->GetCells<ZorEdge>()) GetJournal()->ReportCreation(border, edge);
  // A corner is the one that stood there.
  for (ZorVertex* vertex : iResult->GetCells<ZorVertex>()) {
    const ZorListPtrZorVertex corners = _Skin->GetCells<ZorVertex>();
    ZorVertex* const nearest = *std::ranges::min_element(
        corners, {}, [&](const ZorVertex* corner) { return corner->GetMathPoint().DistanceTo(vertex->GetMathPoint()); });
    GetJournal()->ReportCreation(nearest, vertex);
  }
}

void ZorTopConcatenateTwoSurOperatorImpl::RequireDefinitionOfInputAndOutputObjects() {
  // The order matters for replay: loading looks for the faces at places 2 and 3, after the skin.
  AddInputBody(_Skin, ZorPlainInput);
  for (ZorCell* face : _Faces) AddInputObject(face, ZorPlainInput);
  ZorTopConcatenateSurOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopConcatenateTwoSurOperatorImpl::WriteInput(ZorQelStream& ioStream) {
  ZorTopConcatenateSurOperator::WriteInput(ioStream);
  ZorWriteRecord(ioStream, TwoSurfacesRecord{_Tolerance});
}

void ZorTopConcatenateTwoSurOperatorImpl::Dump(ZorQelOutput& ioOutput) {
  ZorTopConcatenateSurOperator::Dump(ioOutput);
  ioOutput << "Operator that performs the concatenation of two juxtaposed surfaces\n- shell body : " << _Skin->GetPersistentTag()
           << "\n- face 1 : " << _Faces[0]->GetPersistentTag() << "\n- face 2 : " << _Faces[1]->GetPersistentTag()
           << "\n- deformation tolerance : " << _Tolerance << "\n";
}

}  // namespace

ZorTopConcatenateSurOperator* ZorCreateTopConcatenateSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                                 ZorCell* iFirst, ZorCell* iSecond) {
  if (!iFactory || !iTopData || !iSkin || !iFirst || !iSecond) return nullptr;
  return new ZorTopConcatenateTwoSurOperatorImpl(iFactory, iTopData, iSkin, iFirst, iSecond);
}

ZorTopConcatenateSurOperator* ZorLoadTopConcatenateSurOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  TwoSurfacesRecord record;
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  // Null for a place beyond the list or an object that is no cell; the creation then refuses and
  // the load ends with null.
  const auto faceAt = [&](int place) {
    return base.Second.Size() >= place ? dynamic_cast<ZorCell*>(base.Second[place]) : nullptr;
  };
  ZorTopConcatenateSurOperator* const loaded =
      ZorCreateTopConcatenateSurOperator(base.Factory, &base.TopData, base.GetInputBody(1), faceAt(2), faceAt(3));
  if (!loaded) return nullptr;
  loaded->SetTolerance(record.Tolerance);
  base.Restore(loaded);
  return loaded;
}
