/*
 * Projects one wire on another and keeps the stretch of the first between the first and the last
 * point with a foot on the second. RunOperator turns both bodies into wires, looks for a place to
 * start, chooses sample points for each edge, has ZorPairWires find their feet and lets Relimit
 * make the result. The pairs and wires stay in the operator, and the queries for correspondence,
 * vertices and mapped points read them, so they need a run first. Inside, edges count from 0;
 * arguments and records count them from 1.
 */
#include "ZorProjectionWireWire.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "Registration/ZorBrindleLoad.h"
#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorRecordUnFolding.h"
#include "ZorReportWire.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroReportLaw.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"
#include "ZorWirePairs.h"
#include "build/ZorTopVertex.h"
#include "build/ZorTopWire.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"

using Wire = ZorUnFoldedAeroWireMapping;
using Pair = ZorWirePairs::Pair;

// Pairs for each edge.
static constexpr int FewSteps = 16, ManySteps = 100;
// The sampling mode that asks for ManySteps; other modes get FewSteps.
static constexpr int DenseSampling = 3;
// In resolutions: how far the ends of neighbouring edges may lie apart, with one between them that is too short to stay.
static constexpr double WidestGap = 10;

namespace {

// Records older than version 2 hold neither field and leave the defaults in place. A new field
// needs a higher version and a test of its own.
struct ProjectionRecord {
  static constexpr short Version = 2;
  int SamplingMode = 0;
  bool ComputesExplicitSolution = false;
  void Fields(ZorRecordFields& ioFields) {
    if (ioFields.GetVersion() >= 2) ioFields(SamplingMode, ComputesExplicitSolution);
  }
};

// In the paired members index 0 is the wire that gets projected and index 1 the one that carries
// the feet.
class Projection final : public ZorProjectionWireWire {
 public:
  Projection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond)
      : ZorProjectionWireWire(iFactory, iTopData), _Bodies{iFirst, iSecond} {}

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::ProjectionWireWire; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorRecordUnFolding(oFirst, oSecond); }
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override {
    ZorProjectionWireWire::WriteInput(ioStream);
    ZorWriteRecord(ioStream, _Options);
  }
  void Dump(ZorQelOutput& ioOutput) override;

  void SetInitPoints(ZorBody* iFirst, ZorBody* iSecond) override {
    _Points[0] = iFirst;
    _Points[1] = iSecond;
  }
  void SetComputeExplicitSolution(unsigned char iComputes) override { _Options.ComputesExplicitSolution = iComputes != 0; }
  void SetSamplingMode(int iMode) override { _Options.SamplingMode = iMode; }
  void SetOptions(const ProjectionRecord& iOptions) { _Options = iOptions; }
  // The choice isn't among the recorded options, so a loaded operation passes corners until it is
  // told otherwise.
  void StopAtCorners() { _PassesCorners = false; }

  ZorWire* GetWire1() override { return _Wires[0] ? _Wires[0]->GetWire() : nullptr; }
  ZorWire* GetWire2() override { return _Wires[1] ? _Wires[1]->GetWire() : nullptr; }
  void GetInitCellNumbers(int& oFirst, int& oSecond) override;
  long GetCorrespondence(ZorListPtr<ZorMathSetOfPointsND>*& oPoints, ZorListPtr<ZorMathSetOfPointsND>*& oFeet,
                         ZorListPtr<ZorMathSetOfPointsND>*& oPassages) override;
  long CreateVertexOnWire1(double iParam, double iEdge, ZorBody*& oVertex) override {
    return CreateVertex(_Wires[0].get(), iParam, iEdge, oVertex);
  }
  long EvalOnWire1(double iParam, double iEdge, ZorMathPoint& oPoint) override {
    return Eval(_Wires[0].get(), iParam, iEdge, oPoint);
  }
  long CreateVertexOnWire2(double iParam, double iEdge, ZorBody*& oVertex) override {
    return CreateVertex(_Wires[1].get(), iParam, iEdge, oVertex);
  }
  long EvalOnWire2(double iParam, double iEdge, ZorMathPoint& oPoint) override {
    return Eval(_Wires[1].get(), iParam, iEdge, oPoint);
  }
  long MapPoint(const ZorUnFoldedVertex* iPoint, ZorUnFoldedVertex*& oFoot) override;

 private:
  // The pairs on one edge of the first wire.
  using Run = std::span<const Pair>;
  // The runs are views into the stored pairs and become invalid when those change.
  std::vector<Run> GetRuns() const;
  std::vector<double> ChooseParts(int iCurve);
  // Newer behaviour is switched on by the version level in the configuration, so that operations
  // set to an older level keep their results.
  bool HasReached(int iLevel) {
    return ZorTopCheckRibVersion(iLevel, GetTopData()->GetSoftwareConfiguration(), "ZorProjectionWireWireImpl") != 0;
  }
  bool IsTooShort(const Wire::Place& iFrom, const Wire::Place& iTo) const;
  void Relimit();
  long CreateVertex(const Wire* iWire, double iParam, double iEdge, ZorBody*& oVertex) const;
  static long Eval(const Wire* iWire, double iParam, double iEdge, ZorMathPoint& oPoint);

  ZorHandle<ZorBody> _Bodies[2], _Points[2];
  ProjectionRecord _Options;
  bool _PassesCorners = true;
  // Null until a run. The queries by parameter and edge then find no place and return E_FAIL.
  std::unique_ptr<Wire> _Wires[2];
  ZorWirePairs _Pairs;
  std::vector<int> _Origins;  // for each edge of the result, that of the first wire; empty for the wire itself
};

std::optional<Wire::Place> FindPlaceOnWire(const Wire* iWire, double iParam, double iEdge) {
  return iWire ? iWire->GetPlace(iParam, iEdge) : std::nullopt;
}

// The address points into the vertex, so the body has to outlive its use. A null body and one
// without vertices both give null.
const ZorMathPoint* GetPointOf(const ZorBody* iBody) {
  const ZorListPtr<ZorVertex> vertices = iBody ? iBody->GetCells<ZorVertex>() : ZorListPtr<ZorVertex>();
  return vertices.Size() ? &vertices[1]->GetMathPoint() : nullptr;
}

}  // namespace

// The cast isn't checked: the argument must be an operator that one of the creators here has made.
void ZorStopAtCorners(ZorProjectionWireWire* ioProjection) { static_cast<Projection*>(ioProjection)->StopAtCorners(); }

// Whatever an earlier run left is dropped first, so a failed run leaves a null result and no
// pairs.
int Projection::RunOperator() {
  SetResult(nullptr);
  _Pairs = {};
  _Origins.clear();
  for (const int i : {0, 1}) _Wires[i] = Wire::Create(_Bodies[i]);
  if (!_Wires[0] || !_Wires[1] || _Bodies[0] == _Bodies[1]) {
    ZorQelnull();
    return 0;
  }
  const ZorMathPoint *first = GetPointOf(_Points[0]), *second = GetPointOf(_Points[1]);
  // They are declared outside the block below because the search still uses pointers to their
  // points.
  ZorTemporary<ZorPoint> crossings[2];
  // Without a first point, a place where the wires meet within the resolution makes the best
  // start. It then replaces a given second point as well, so that both belong together. When they
  // don't meet, the search has to find a start of its own.
  if (!first) {
    ZorTopData silent = GetTopData()->GetSilentCopy();
    const std::unique_ptr<ZorDistanceMinBodyBody> distance(
        ZorCreateDistanceMinTopo(GetFactory(), &silent, _Bodies[0], _Bodies[1], 1));
    distance->SetPointComputationMode(1);
    distance->SetDistanceMax(GetFactory()->GetResolution());
    distance->Run();
    if (distance->GetDistance() <= GetFactory()->GetResolution()) {
      ZorPoint* points[2];
      distance->GetPoints(points[0], points[1]);
      for (const int i : {0, 1}) crossings[i].reset(points[i]);
      first = &crossings[0]->GetMathPoint();
      second = &crossings[1]->GetMathPoint();
    }
  }
  // Below this version level the search doesn't look everywhere, and may end without pairs where a
  // newer level finds some.
  ZorWirePairSearch search{
      first, second, HasReached(ZorQelVersionLevel_UnFoldedAero_ProjWireWireMethodsInits), _PassesCorners, {}};
  // The search takes the parts by the index of the edge, so every edge adds its list, in order.
  for (int curve = 0; curve < _Wires[0]->GetCurve().GetNumberOfCurves(); curve++)
    search.PartsOfEdges.push_back(ChooseParts(curve));
  _Pairs = ZorPairWires(*_Wires[0], *_Wires[1], search);
  if (_Pairs.Pairs.empty())
    ZorQelnull();
  else
    Relimit();
  return 0;
}

// Even steps, and with an explicit solution also the points that a smooth curve through them takes to keep to the edge. Where
// they lie much farther apart than elsewhere, there are more.
std::vector<double> Projection::ChooseParts(int iCurve) {
  const Wire& wire = *_Wires[0];
  const ZorLimitedCurve& piece = wire.GetCurve().GetPiece(iCurve);
  // The range has a sign. An edge that the wire runs from parameter 10 to 4 has the range -6, and
  // parameter 7 is its part 0.5. So parts rise along the wire whichever way the curve runs.
  const double from = piece.GetFirstParam().GetValue(), range = piece.GetLastParam().GetValue() - from;
  const int steps = _Options.SamplingMode == DenseSampling ? ManySteps : FewSteps;
  std::vector<double> parts;
  for (int step = 0; step <= steps; step++) parts.push_back(static_cast<double>(step) / steps);
  if (_Options.ComputesExplicitSolution) {
    const ZorUnFoldedAeroStatistics before = ZorGetUnFoldedAeroStatistics();  // they tell of images alone
    ZorMathSetOfPointsND points(3), parameters(1);
    ZorUnFoldedAeroGeomTools::ExtractPointFromEdge(GetFactory(), wire.GetCurve().GetEdge(iCurve), points, parameters,
                                                   GetTopData(), 1, 0);
    ZorGetUnFoldedAeroStatistics() = before;
    for (int i = 0; i < parameters.GetNumberOfPoints(); i++) parts.push_back((*parameters.GetPoint(i) - from) / range);
  }
  // Adds places at fixed parameter distances from both ends. On a range of 2 they are 0.0025,
  // 0.005, 0.995 and 0.9975. The sign of the range mustn't count here.
  if (ZorSwitch.UnFoldedAero_VectorsExtremitiesReport)
    for (const double offset : {0.005, 0.01})
      for (const double part : {offset / std::abs(range), 1 - offset / std::abs(range)}) parts.push_back(part);
  std::ranges::sort(parts);
  if (!HasReached(ZorQelVersionLevel_UnFoldedAero_MapPointFix)) return parts;

  // Gaps are measured in space, since even steps of the parameter may lie unevenly along the
  // curve.
  std::vector<double> gaps;
  for (std::size_t i = 1; i < parts.size(); i++)
    gaps.push_back(
        piece.Curve->EvalPoint(from + range * parts[i]).DistanceTo(piece.Curve->EvalPoint(from + range * parts[i - 1])));
  // Twice the mean gap. For gaps of 1, 1, 1 and 5 the mean is 2 and the bound 4, so the last one
  // is halved. This happens once, and the halves aren't tested again.
  const double widest = 2 * std::accumulate(gaps.begin(), gaps.end(), 0.0) / static_cast<double>(gaps.size());
  // New parts go behind the old ones, which keep their indices while the loop reads them. Sorting
  // has to wait until it is done.
  for (std::size_t i = 0; i < gaps.size(); i++)
    if (gaps[i] >= widest) parts.push_back((parts[i] + parts[i + 1]) / 2);
  std::ranges::sort(parts);
  return parts;
}

std::vector<Projection::Run> Projection::GetRuns() const {
  std::vector<Run> runs;
  const auto& pairs = _Pairs.Pairs;
  // A run ends with the last pair or where the next pair lies on another edge: edges 0, 0, 1, 1, 1
  // give runs of two and three pairs. On a closed wire an edge that is met again after others gets
  // a second run.
  for (std::size_t i = 0, start = 0; i < pairs.size(); i++)
    if (i + 1 == pairs.size() || pairs[i + 1].Point.Curve != pairs[i].Point.Curve) {
      runs.emplace_back(pairs.data() + start, i + 1 - start);
      start = i + 1;
    }
  return runs;
}

bool Projection::IsTooShort(const Wire::Place& iFrom, const Wire::Place& iTo) const {
  // Both places must lie on the same edge, as just the curve of the first is looked at. The length
  // is taken along the curve, and its sign is dropped because the wire may run against the
  // parameter.
  const ZorMassProperties1D lengths(nullptr, _Wires[0]->GetCurve().GetPiece(iFrom.Curve).Curve);
  return std::abs(lengths.GetLengthFromParams(iFrom.Param, iTo.Param)) <= GetFactory()->GetResolution();
}

// Ends that are missed by less than the resolution don't count.
void Projection::Relimit() {
  const ZorFrFCompositeCurve& wire = _Wires[0]->GetCurve();
  // The pair has to lie on the end edge too: on a closed wire both ends are one point, and
  // distance alone couldn't tell them apart.
  const auto isAt = [&](const Pair& pair, bool isLast) {
    const Wire::Place end = _Wires[0]->GetEnd(isLast);
    return pair.Point.Curve == end.Curve &&
           _Wires[0]->Eval(pair.Point).Point.DistanceTo(_Wires[0]->Eval(end).Point) <= GetFactory()->GetResolution();
  };
  // The first wire itself is the result then. The origins stay empty, which tells that its edges
  // have kept their numbers.
  if (_Pairs.IsWhole || (isAt(_Pairs.Pairs.front(), false) && isAt(_Pairs.Pairs.back(), true))) {
    SetResult(_Bodies[0]);
    ZorListPtr<ZorCell> kept = _Bodies[0]->GetCells(1);
    ZorVertex *start = nullptr, *end = nullptr;
    _Wires[0]->GetWire()->GetExtremities(start, end);
    for (ZorVertex* const vertex : {start, end})
      if (vertex && !kept.Locate(vertex)) kept.Append(vertex);
    if (GetJournal()) ZorReportKept(kept, GetJournal());
    return;
  }

  // All from the first pair to the last one, feet or not.
  std::vector<ZorLimitedCurve> curves;
  const std::vector<Run> runs = GetRuns();
  for (std::size_t i = 0; i < runs.size(); i++) {
    const int curve = runs[i].front().Point.Curve, count = wire.GetNumberOfCurves();
    // Edges between two runs have no feet but are kept whole, or the result would have a hole. The
    // count wraps round at the end of a closed wire: with five edges, going from a run on 3 to one
    // on 1 adds 4 and 0. Before the first run nothing is added.
    for (int between = i ? (runs[i - 1].front().Point.Curve + 1) % count : curve; between != curve;
         between = (between + 1) % count) {
      curves.push_back(wire.GetPiece(between));
      _Origins.push_back(between);
    }
    const ZorLimitedCurve& piece = wire.GetPiece(curve);
    // Just the first run is cut at its first pair and the last one at its last pair. At all other
    // ends the edge is taken up to its own limit.
    const ZorCrvParam from = i == 0 ? runs[i].front().Point.Param : piece.GetFirstParam(),
                      to = i + 1 == runs.size() ? runs[i].back().Point.Param : piece.GetLastParam();
    // Leaving out a short piece leaves out its origin as well, so both lists stay in step.
    if (IsTooShort({curve, from}, {curve, to})) continue;
    curves.push_back({piece.Curve, ZorCrvLimits(from, to), piece.Orientation});
    _Origins.push_back(curve);
  }
  // When all that was left is too short there is no result, though the pairs can still be queried.
  if (curves.empty()) return;
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorTopWire> made(ZorCreateTopWire(GetFactory(), &silent, curves));
  // Has to bridge the gaps that short pieces have left between their neighbours.
  made->SetTolerance(WidestGap * GetFactory()->GetResolution());
  made->SetFreezeMode(0);
  made->Run();
  SetResult(made->GetResult());
  // The origins tell for each edge of the new wire which edge of the first one it came from.
  if (GetJournal()) ZorReportWire(_Wires[0]->GetWire(), static_cast<ZorWire*>(GetResult()->GetDomain(1)), _Origins, GetJournal());
}

// Gives the edges on which the search started. For a cut wire the first number refers to the
// result: with origins 2, 3, 4 a start on curve 3 gives 2. A start whose edge was dropped gives 1.
// For the second wire the number is that of the wire itself.
void Projection::GetInitCellNumbers(int& oFirst, int& oSecond) {
  oSecond = _Pairs.Start.Foot.Curve + 1;
  oFirst = _Pairs.Start.Point.Curve + 1;
  if (!GetResult() || GetResult() == _Bodies[0]) return;
  const auto start = std::ranges::find(_Origins, _Pairs.Start.Point.Curve);
  oFirst = start == _Origins.end() ? 1 : static_cast<int>(start - _Origins.begin()) + 1;
}

// Makes three new lists for the caller, with one set for each run. Points and feet are written as
// a parameter and an edge number. Passages hold the indices, from 0, of pairs whose foot is on
// another edge than the one before: feet on edges 0, 0, 1, 1 give the index 2. Without pairs the
// outputs stay untouched.
long Projection::GetCorrespondence(ZorListPtr<ZorMathSetOfPointsND>*& oPoints, ZorListPtr<ZorMathSetOfPointsND>*& oFeet,
                                   ZorListPtr<ZorMathSetOfPointsND>*& oPassages) {
  if (_Pairs.Pairs.empty()) return E_FAIL;
  for (auto* const list : {&oPoints, &oFeet, &oPassages}) *list = new ZorListPtr<ZorMathSetOfPointsND>;
  for (const Run& run : GetRuns()) {
    auto *points = new ZorMathSetOfPointsND(2), *feet = new ZorMathSetOfPointsND(2), *passages = new ZorMathSetOfPointsND(1);
    const auto add = [](ZorMathSetOfPointsND& set, const Wire::Place& place) {
      const double values[] = {place.Param.GetValue(), place.Curve + 1.0};
      set.AddPoint(values);
    };
    for (std::size_t i = 0; i < run.size(); i++) {
      add(*points, run[i].Point);
      add(*feet, run[i].Foot);
      const double index = static_cast<double>(i);
      if (i && run[i].Foot.Curve != run[i - 1].Foot.Curve) passages->AddPoint(&index);
    }
    oPoints->Append(points);
    oFeet->Append(feet);
    oPassages->Append(passages);
  }
  return S_OK;
}

long Projection::CreateVertex(const Wire* iWire, double iParam, double iEdge, ZorBody*& oVertex) const {
  const std::optional<Wire::Place> place = FindPlaceOnWire(iWire, iParam, iEdge);
  if (!place) return E_FAIL;
  oVertex = ZorCreateVertex(GetFactory(), nullptr,
                            GetFactory()->CreatePoint(iWire->GetCurve().GetPiece(place->Curve).Curve, place->Param));
  return S_OK;
}

long Projection::Eval(const Wire* iWire, double iParam, double iEdge, ZorMathPoint& oPoint) {
  const std::optional<Wire::Place> place = FindPlaceOnWire(iWire, iParam, iEdge);
  if (!place) return E_FAIL;
  oPoint = iWire->Eval(*place).Point;
  return S_OK;
}

long Projection::MapPoint(const ZorUnFoldedVertex* iPoint, ZorUnFoldedVertex*& oFoot) {
  oFoot = nullptr;
  const std::optional<Wire::Place> place =
      iPoint ? FindPlaceOnWire(_Wires[0].get(), iPoint->Parameter, iPoint->EdgeNumber) : std::nullopt;
  const Pair* nearest = nullptr;
  // Reads the place without a test, so the loop below has to test it first.
  const auto gapTo = [&](const Pair& pair) { return std::abs(pair.Point.Param.GetValue() - place->Param.GetValue()); };
  // Pairs on other edges don't count, as their parameters belong to other curves. Of two equally
  // near pairs the earlier one is taken.
  for (const Pair& pair : _Pairs.Pairs)
    if (place && pair.Point.Curve == place->Curve && (!nearest || gapTo(pair) < gapTo(*nearest))) nearest = &pair;
  if (!nearest) return E_FAIL;
  // Starting from the foot of a known neighbour keeps the new foot on the same branch, where a
  // search for the nearest one could jump to another part of the wire.
  const std::optional<Wire::Place> foot = _Wires[1]->FollowFoot(_Wires[0]->Eval(*place).Point, nearest->Foot);
  if (!foot) return E_FAIL;
  oFoot = new ZorUnFoldedVertex(GetFactory());
  oFoot->Wire = GetWire2();
  oFoot->Parameter = foot->Param.GetValue();
  oFoot->EdgeNumber = foot->Curve + 1;
  return S_OK;
}

void Projection::RequireDefinitionOfInputAndOutputObjects() {
  // Loading reads the inputs by this order: the first wire as the modified one, then the second
  // wire and the two points as plain ones.
  AddInputBody(ZorNameInput(_Bodies[0], "_Body1"), ZorModifiedInput);
  AddInputBody(ZorNameInput(_Bodies[1], "_Body2"), ZorPlainInput);
  AddInputBody(ZorNameInput(_Points[0], "_Point1"), ZorPlainInput);
  AddInputBody(ZorNameInput(_Points[1], "_Point2"), ZorPlainInput);
  ZorProjectionWireWire::RequireDefinitionOfInputAndOutputObjects();
}

void Projection::Dump(ZorQelOutput& ioOutput) {
  ZorProjectionWireWire::Dump(ioOutput);
  const auto tagOf = [](const ZorBody* body) { return body ? body->GetPersistentTag() : 0; };
  ioOutput << "\n\nZorProjectionWireWire Operation Options: \n----------------------------------------   \n _Body1 : "
           << tagOf(_Bodies[0]) << "\n _Body2 : " << tagOf(_Bodies[1])
           << "\n Distance between Init points :  \n _Point1 : " << tagOf(_Points[0]) << "\n _Point2 : " << tagOf(_Points[1])
           << "\n";
}

// Asks just for bodies with domains. Whether each is one wire with a length shows when the
// operator runs.
ZorProjectionWireWire* ZorCreateProjectionWireWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                   ZorBody* iSecond) {
  if (iFactory && iFirst && iSecond && iFirst->GetNumberOfDomains() && iSecond->GetNumberOfDomains())
    return new Projection(iFactory, iTopData, iFirst, iSecond);
  ZorQelnull();
  return nullptr;
}

// The first wire is the modified input; records without any list all four bodies together.
ZorProjectionWireWire* ZorLoadProjectionWireWire(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  ProjectionRecord options;
  if (!base.Factory || !ZorReadRecord(ioStream, options)) {
    ZorQelnull();
    return nullptr;
  }
  auto* const modified = dynamic_cast<ZorBody*>(base.First.GetOrNull(1));
  // With a modified input the second wire is plain input 1 and the points are 2 and 3. Without
  // one, the first wire is plain input 1, the second 2 and the points 3 and 4.
  const int next = modified ? 1 : 2;
  ZorProjectionWireWire* const loaded = ZorCreateProjectionWireWire(
      base.Factory, &base.TopData, modified ? modified : base.GetInputBody(1), base.GetInputBody(next));
  if (!loaded) return nullptr;
  loaded->SetInitPoints(base.GetInputBody(next + 1), base.GetInputBody(next + 2));
  // The cast holds because the creator above makes no other class. Options that an old record
  // lacks arrive here with their defaults.
  static_cast<Projection*>(loaded)->SetOptions(options);
  base.Restore(loaded);
  return loaded;
}
