/*
 * Finds the straight lines that leave a point, touch a curve and lie in the plane of a support,
 * and builds bodies for them. The create function checks the three inputs and hands them to the
 * operator, whose Run drops the former results and has FindLines called. FindLines tests that the
 * point lies on the support, searches the wire edge by edge, filters the solutions, and builds
 * from those that remain. It also leaves one data entry per solution, in the order of the
 * solutions, and the queries for orientation and index read these entries, so they have something
 * to tell after a run.
 */
#include "ZorTopLineTangentPtCrvOperator.h"

#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorTopLineSolution.h"
#include "search/ZorTangentLines.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"

namespace {
class ZorTopLineTangentPtCrvOperatorVq3 final : public ZorTopLineTangentPtCrvOperator {
 public:
  // The bodies are stored as they come; their domains and dimensions are checked beforehand in
  // ZorCreateTopLnTgtPtCrvOperator.
  ZorTopLineTangentPtCrvOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint, ZorBody* iCurve,
                                    ZorBody* iSupport)
      : ZorTopLineTangentPtCrvOperator(iFactory, iTopData), _Point(iPoint), _Curve(iCurve), _Support(iSupport) {}
  int Run() override;  // 99 without factory
  void GetOrientationOnWire(int& oTangent, int& oCurvature, int& oConflict, int iInput) override;
  void GetDiscriminationIndex(int& oIndex) override;
  void ResetResults() override { ReleaseResults(); }
  void SetPoint(ZorBody* iPoint) override;
  void SetLineMode(int iMode) override {
    // Results built in another mode are dropped, while setting the mode already in force keeps
    // them.
    if (iMode != _LineMode) ReleaseResults();
    _LineMode = iMode;
  }
  void Reserved() override {}
  void GetPoint(ZorBody*& oPoint) override { oPoint = _Point; }
  void GetLineMode(int& oMode) override { oMode = _LineMode; }
  void GetSolutionInfo(int& oTangentOrientation, int& oCurvatureOrientation, int& oIndex, int& oConflict) override {
    GetOrientationOnWire(oTangentOrientation, oCurvatureOrientation, oConflict, 1);
    GetDiscriminationIndex(oIndex);
  }

 private:
  int FindLines();
  ZorHandle<ZorBody> _Point;
  ZorHandle<ZorBody> _Curve;
  ZorHandle<ZorBody> _Support;
  int _LineMode = 1;
};
}  // namespace

// One domain of the dimension, with a cell in it.
static void CheckInput(const ZorBody* iBody, int iDimension, unsigned iSizeId, const char* iSizeKey) {
  if (!iBody) ZorRaise(ZorErrors::TopOpInNull);
  // The number of domains is tested first, so domain 1 is asked for its cells only when it exists.
  if (iBody->GetNumberOfDomains() != 1 || iBody->GetDomain(1)->GetNumberOfCells() == 0)
    ZorRaise(ZorNamedError{iSizeId, iSizeKey});
  // Text for the error message, indexed by the expected dimension, which therefore has to be 0, 1
  // or 2.
  const char* const dimensions[] = {"0", "1", "2"};
  if (iBody->GetDomain(1)->GetDimension() != iDimension) ZorRaise(ZorErrors::TopOpInInvalidDimension, dimensions[iDimension]);
}

void ZorTopLineTangentPtCrvOperatorVq3::SetPoint(ZorBody* iPoint) {
  // The same body again changes nothing, so the results stay.
  if (iPoint == _Point) return;
  ReleaseResults();
  // Cleared before the check, so that a refused body leaves no point behind: a later FindLines
  // then raises TopOpInNull instead of working with the former point.
  _Point = nullptr;
  CheckInput(iPoint, 0, 12, "TopOpInNonConnectedBody");
  _Point = iPoint;
}

// One ambiguous index puts those of its whole group in doubt.
void ZorTopLineTangentPtCrvOperatorVq3::GetOrientationOnWire(int& oTangent, int& oCurvature, int& oConflict, int) {
  ZorTopLineTangentPtCrvOperator::GetOrientationOnWire(oTangent, oCurvature, oConflict, 1);
  // Without a current solution the conflict stays as the base class gave it. Otherwise the entries
  // with the same tangent side and curvature side form a group: if two lines share both sides and
  // one of them is ambiguous, the answer is 2 for either.
  const ZorTopTangentCurveData* current = GetCurrentData();
  if (current && std::ranges::any_of(GetTangentCurveData(), [&](const ZorTopTangentCurveData& data) {
        return data.IsAmbiguous && data.TangentSide[0] == current->TangentSide[0] &&
               data.CurvatureSide[0] == current->CurvatureSide[0];
      }))
    oConflict = 2;
}

void ZorTopLineTangentPtCrvOperatorVq3::GetDiscriminationIndex(int& oIndex) {
  const ZorTopTangentCurveData* data = GetCurrentData();
  // With no current solution oIndex keeps the value the caller put in it.
  if (!data) return;
  const bool isSignature =
      GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "Qel_Versionning_BitangentLine_DiscriminationIndexBySignature") >=
      ZorQelVersionLevel_BitangentLine_DiscriminationIndexBySignature;
  oIndex = isSignature ? data->GetIndexSignature() : data->Index;
}

// At an inflexion between two edges one line is two results: the wire bends to one side before the contact and to the other after
// it.
static void RemoveRedundantLines(std::vector<ZorTopLineSolution>& ioSolutions, const ZorMeasuredWire& iWire, double iResolution) {
  // The sides are compared first, so two lines at the same place that differ in curvature side
  // both stay. The wires are given per contact: contact 0 is the fixed point and has none, contact
  // 1 lies on the curve.
  const auto isSame = [&](const ZorTopLineSolution& first, const ZorTopLineSolution& second) {
    return first.Data.TangentSide[0] == second.Data.TangentSide[0] &&
           first.Data.CurvatureSide[0] == second.Data.CurvatureSide[0] &&
           first.IsSameSolution(second, {nullptr, &iWire}, iResolution);
  };
  // The first of several equal lines is kept, and the order of the others does not change.
  std::vector<ZorTopLineSolution> kept;
  for (const ZorTopLineSolution& solution : ioSolutions)
    if (std::ranges::none_of(kept, [&](const ZorTopLineSolution& other) { return isSame(solution, other); }))
      kept.push_back(solution);
  ioSolutions = std::move(kept);
}

// Lines that are equally long within the resolution were once not told apart by their places on the wire.
static void NumberByLengthAlone(std::vector<ZorTopTangentCurveData>& ioData) {
  // With both positions at zero, entries no longer differ by where they touch the wire.
  for (ZorTopTangentCurveData& data : ioData) data.Position[0] = data.Position[1] = 0;
}

int ZorTopLineTangentPtCrvOperatorVq3::Run() {
  // Done before the factory is tested, so a run that fails there leaves no former results either.
  ReleaseResults();
  if (!GetFactory()) {
    ZorQelnull();
    return 99;
  }
  return ZorCallOperator([this] { return FindLines(); });
}

int ZorTopLineTangentPtCrvOperatorVq3::FindLines() {
  // Emptied at the start, so that an error further down does not leave the queries with solutions
  // of an earlier run.
  SetTangentCurveData({});
  if (!_Point) ZorRaise(ZorErrors::TopOpInNull);
  ZorTopData topData = GetTopData()->GetSilentCopy();
  const double resolution = GetFactory()->GetResolution();
  ZorBody* laid = nullptr;
  // The laid body is not used further on, since the search reads _Curve itself; what counts is
  // whether the laying raises an error. If the curve comes back as itself it is the input and must
  // not be removed.
  ZorTopBasicTools::LayDownBody(GetFactory(), &topData, _Curve, _Support, laid);
  if (laid != _Curve) GetFactory()->Remove(laid, 1);

  ZorBody* projection = nullptr;
  // Starts at infinity, so a projection that sets no distance fails the test below.
  double distance = ZorMathInfinite;
  ZorTopBasicTools::ProjectPointOnBody(GetFactory(), &topData, _Point, _Support, projection, distance, nullptr);
  // Removed before the distance is tested, so that the error does not leave it in the factory.
  GetFactory()->Remove(projection, 1);
  if (distance > resolution) ZorRaise(ZorErrors::TopOpInPtNotLyingOnShell);
  const ZorLineSupport support = ZorGetLineSupport(_Support);
  const ZorMathPlane plane = support.Plane->GetMathPlane();
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(_Point, vertex);
  // The point may be off the plane by up to the resolution, so its foot in the plane is used. With
  // a resolution of 0.001, a point 0.0005 above the plane is accepted and the lines start right
  // below it.
  const ZorMathPoint2D flat = plane.Project(vertex->GetMathPoint());
  const ZorMathPoint from = plane.EvalPoint(flat.X, flat.Y);

  const ZorMeasuredWire wire(_Curve->GetDomain(1));
  std::vector<ZorTopLineSolution> solutions;
  // Each edge is searched by itself within its own limits, so a contact where two edges meet may
  // be found from both.
  for (const ZorMeasuredWire::Piece& piece : wire.GetPieces())
    for (const ZorCrvParam& param : ZorFindTangentLines(from, piece.Edge->GetEdgeCurve(), piece.Edge->GetLimits(), plane)) {
      ZorTopLineSolution solution;
      solution.Contacts[0].Point = from;
      solution.Contacts[1] = ZorGetLineContact(wire, piece, param);
      const ZorMathVector span = solution.Contacts[1].Point - from;
      // A contact at the point itself gives no direction to measure the sides against. It ends the
      // whole run, even when other lines were found before.
      if (span.Norm() < resolution) ZorRaise(ZorErrors::TopOpInLineIdenticalPoints_ERR_6001);
      solution.Data.Length = span.Norm();
      solution.Data.Position[0] = solution.Contacts[1].Position;
      solution.Data.TangentSide[0] = ZorGetTangentSide(solution.Contacts[1], span);
      solution.Data.CurvatureSide[0] = ZorGetCurvatureSide(solution.Contacts[1].Curvature, support.Normal, span);
      // Asked last, when the length, the position and both sides are filled in.
      if (IsWanted(solution.Data)) solutions.push_back(solution);
    }
  // Below this level equal lines all stay in the results.
  if (GetQelLevel(topData.GetSoftwareConfiguration(), "Confusion Pour Line Bitangente") >= ZorQelVersionLevel_TgtLine_Index)
    RemoveRedundantLines(solutions, wire, resolution);

  ZorListPtr<ZorBody> inputs;
  for (ZorBody* input : {_Point, _Curve, _Support}) inputs.Append(input);
  ZorLineResults results = ZorBuildTangentLines(GetFactory(), &topData, support, _LineMode, solutions, inputs, vertex);
  AddResults(results.Bodies.data(), results.Journals.data(), static_cast<int>(results.Bodies.size()));
  std::vector<ZorTopTangentCurveData> data;
  for (const ZorTopLineSolution& solution : solutions) data.push_back(solution.Data);
  // Older levels keep their numbering, so the positions are wiped before the data is handed over.
  if (GetQelLevel(topData.GetSoftwareConfiguration(), "Qel_Versionning_BitangentLine_ImproveIndexStabilization") <
      ZorQelVersionLevel_BitangentLine_ImproveIndexStabilization)
    NumberByLengthAlone(data);
  SetTangentCurveData(std::move(data));
  return 0;
}

ZorTopLineTangentPtCrvOperator* ZorCreateTopLnTgtPtCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                               ZorBody* iCurve, ZorBody* iSupport) {
  // Support, curve and point are checked in this order, which decides the error when several are
  // wrong. The check also makes sure that faces[1] exists.
  CheckInput(iSupport, 2, 6, "TopOpInNonManifold");
  const auto faces = iSupport->GetCells<ZorFace>();
  if (!dynamic_cast<ZorPlane*>(faces[1]->GetSurface())) ZorRaise(ZorErrors::TopOpInNotPlanar_ERR_5001);
  // Surfaces are compared as objects: two faces on separate planes that coincide are refused too.
  for (const ZorFace* face : faces)
    if (face->GetSurface() != faces[1]->GetSurface()) ZorRaise(ZorErrors::TopOpInMultiSurfaces_ERR_5002);
  CheckInput(iCurve, 1, 23, "TopOpInInvalidBodySize");
  CheckInput(iPoint, 0, 6, "TopOpInNonManifold");
  return new ZorTopLineTangentPtCrvOperatorVq3(iFactory, iTopData, iPoint, iCurve, iSupport);
}
