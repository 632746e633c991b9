/*
 * Finds the lines that touch two wires on a planar support and turns the wanted ones into wire
 * bodies. Run drops the former results, then FindLines tries the pieces of one wire against those
 * of the other, measures both contacts of a line found, filters by the tangent data and builds
 * what remains. Solutions, bodies, journals and tangent data share one order, so filtering and the
 * removal of repeats have to be finished before anything is built.
 */
#include "ZorTopLineTangentCrvCrvOperator.h"

#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorTopLineSolution.h"
#include "search/ZorTangentLines.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"

namespace {
class ZorTopLineTangentCrvCrvOperatorVq3 final : public ZorTopLineTangentCrvCrvOperator {
 public:
  ZorTopLineTangentCrvCrvOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire1, ZorBody* iWire2,
                                     ZorBody* iSupport)
      : ZorTopLineTangentCrvCrvOperator(iFactory, iTopData), _Wires{iWire1, iWire2}, _Support(iSupport) {}
  int Run() override;  // 1 without factory
  void SetLineMode(int iMode) override {
    // Results built in the other mode no longer match, so a change drops them; setting the same
    // mode again keeps them.
    if (iMode != _LineMode) ReleaseResults();
    _LineMode = iMode;
  }
  void GetLineMode(int& oMode) override { oMode = _LineMode; }

 private:
  int FindLines();
  void CheckLyingOn(ZorTopData* iTopData) const;
  ZorHandle<ZorBody> _Wires[2];
  ZorHandle<ZorBody> _Support;
  // With 0 the line is drawn between two points in space; other values draw it on the plane of the
  // support.
  int _LineMode = 1;
};
}  // namespace

// Share of the line within which a straight input must begin to bend, for its side to be told.
static constexpr double SearchedShare = 0.09;

// The side to which the wire bends at the contact. On a straight part, that of the first bend beside the line's beginning or end.
static short FindCurvatureSide(const ZorMeasuredWire& iWire, const ZorLineContact& iContact, double iLineLength,
                               const ZorMathDirection& iNormal, const ZorMathDirection& iLine) {
  if (iContact.Curvature.SquareNorm() > 0) return ZorGetCurvatureSide(iContact.Curvature, iNormal, iLine);
  const ZorMeasuredWire::Piece* nearest = nullptr;
  // The bend has to be nearer than this, measured along the wire: for a line of 100 the reach is
  // 9, so a gap of 9 is too far. Each bend taken lowers the reach to its own gap, so of gaps 5 and
  // 3 the one of 3 wins, and at equal gaps the earlier piece stays.
  double reach = SearchedShare * iLineLength;
  for (const ZorMeasuredWire::Piece& piece : iWire.GetPieces()) {
    const double gap = std::min(iWire.GetDistance(iContact.Position, piece.Start),
                                iWire.GetDistance(iContact.Position, piece.Start + piece.Length));
    ZorCrvParam middle;
    // A piece counts as bent by the curvature at its middle, which is also the value used for the
    // side once the nearest piece is known.
    middle.SetParam(0.5, piece.Edge->GetLimits());
    if (piece.Edge != iContact.Edge && gap < reach && ZorGetLineContact(iWire, piece, middle).Curvature.SquareNorm() > 0) {
      nearest = &piece;
      reach = gap;
    }
  }
  ZorMathVector curvature;
  if (nearest) {
    ZorCrvParam middle;
    middle.SetParam(0.5, nearest->Edge->GetLimits());
    curvature = ZorGetLineContact(iWire, *nearest, middle).Curvature;
  }
  return ZorGetCurvatureSide(curvature, iNormal, iLine);
}

void ZorTopLineTangentCrvCrvOperatorVq3::CheckLyingOn(ZorTopData* iTopData) const {
  for (ZorBody* wire : _Wires) {
    ZorBody* laid = nullptr;
    ZorTopBasicTools::LayDownBody(GetFactory(), iTopData, wire, _Support, laid);
    // Laying down may produce a new body, which is of no use after the check. The wire itself is
    // an input and must not be removed.
    if (laid != wire) GetFactory()->Remove(laid, 1);
  }
}

int ZorTopLineTangentCrvCrvOperatorVq3::Run() {
  // Comes before the factory test, so that a run that stops there does not keep results from an
  // earlier one.
  ReleaseResults();
  if (!GetFactory()) {
    ZorQelnull();
    return 1;
  }
  return ZorCallOperator([this] { return FindLines(); });
}

int ZorTopLineTangentCrvCrvOperatorVq3::FindLines() {
  // Emptied first, so that a search that raises does not leave tangent data from an earlier run
  // whose results are already released.
  SetTangentCurveData({});
  ZorTopData topData = GetTopData()->GetSilentCopy();
  CheckLyingOn(&topData);
  const ZorLineSupport support = ZorGetLineSupport(_Support);
  const ZorMathPlane plane = support.Plane->GetMathPlane();
  const double resolution = GetFactory()->GetResolution();
  const ZorMeasuredWire wires[] = {ZorMeasuredWire(_Wires[0]->GetDomain(1)), ZorMeasuredWire(_Wires[1]->GetDomain(1))};

  std::vector<ZorTopLineSolution> solutions;
  // Wires of 3 and 4 pieces give 12 searches. A line that touches a wire where two pieces meet can
  // turn up for both of them, which is why repeats are removed below.
  for (const ZorMeasuredWire::Piece& first : wires[0].GetPieces())
    for (const ZorMeasuredWire::Piece& second : wires[1].GetPieces())
      for (const ZorTangentLine& line : ZorFindTangentLines(first.Edge->GetEdgeCurve(), first.Edge->GetLimits(),
                                                            second.Edge->GetEdgeCurve(), second.Edge->GetLimits(), plane)) {
        ZorTopLineSolution solution{
            {ZorGetLineContact(wires[0], first, line.First), ZorGetLineContact(wires[1], second, line.Second)}, {}};
        const ZorMathVector span = solution.Contacts[1].Point - solution.Contacts[0].Point;
        // Has to precede the direction, which a span close to zero cannot give. It ends the whole
        // search instead of skipping this one line.
        if (span.Norm() < resolution) ZorRaise(ZorErrors::TopOpInLineIdenticalPoints_ERR_6001);
        const ZorMathDirection direction(span);
        solution.Data.Length = span.Norm();
        for (int input = 0; input < 2; input++) {
          solution.Data.Position[input] = solution.Contacts[input].Position;
          // The line runs from the first wire to the second, and both sides are told against that
          // direction. They are worked out before the filter reads them, so a contact whose side
          // cannot be told raises even if the line would not be wanted.
          solution.Data.TangentSide[input] = ZorGetTangentSide(solution.Contacts[input], direction);
          solution.Data.CurvatureSide[input] =
              FindCurvatureSide(wires[input], solution.Contacts[input], span.Norm(), support.Normal, direction);
        }
        if (IsWanted(solution.Data)) solutions.push_back(solution);
      }
  // Below this level repeated lines stay among the results.
  if (GetQelLevel(topData.GetSoftwareConfiguration(), "Confusion Pour Line Bitangente") >= ZorQelVersionLevel_TgtLine_Index)
    ZorRemoveRedundantLines(solutions, {&wires[0], &wires[1]}, resolution);

  ZorListPtr<ZorBody> inputs;
  for (ZorBody* input : {_Wires[0], _Wires[1], _Support}) inputs.Append(input);
  // Both contacts lie on edges here, so there is no vertex to pass as first origin.
  ZorLineResults results = ZorBuildTangentLines(GetFactory(), &topData, support, _LineMode, solutions, inputs, nullptr);
  AddResults(results.Bodies.data(), results.Journals.data(), static_cast<int>(results.Bodies.size()));
  std::vector<ZorTopTangentCurveData> data;
  for (const ZorTopLineSolution& solution : solutions) data.push_back(solution.Data);
  SetTangentCurveData(std::move(data));
  return 0;
}

ZorTopLineTangentCrvCrvOperator* ZorCreateTopLineTangentCrvCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                       ZorBody* iWire1, ZorBody* iWire2, ZorBody* iSupport) {
  // ZorGetLineSupport relies on this check, since it uses the plane without testing it. A support
  // that fails it gives no operator but null.
  if (!ZorTopBasicTools::CheckPlanarShell(iTopData, iSupport)) return nullptr;
  ZorTopBasicTools::CheckWireBody(iWire1);
  ZorTopBasicTools::CheckWireBody(iWire2);
  return new ZorTopLineTangentCrvCrvOperatorVq3(iFactory, iTopData, iWire1, iWire2, iSupport);
}
