/*
 * Keeps the nearest pair of points found so far between two bodies and tightens the search bounds
 * whenever a nearer pair turns up. Starting places come in through AddInit, which drops those
 * beside an earlier start and either converges at once or stores them in _Inits for
 * ConvergeOnTopology. Both ways end in Accept, which measures the pair again and passes it to
 * Keep, and that lowers the limit and turns the direction. Points of the second body are kept in
 * its own coordinates, so _Placement has to be applied before they are compared with those of the
 * first.
 */
#include "ZorDistanceMinExactContext.h"

#include <numeric>

#include "Distance/ZorDistanceDebug.h"
#include "ZorDistanceBodyBodyConvergeGen.h"
#include "ZorTopoEvalQel.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelOutput.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorError.h"
#include "topology/ZorTopBuilder.h"

ZorDistanceMinRoad::ZorDistanceMinRoad(const ZorTopData& iTopData)
    : UsesAllPairs(ZorUseNaiveDriver.IsOn()),
      DescendsInOrder(ZorCallBPGMethod.IsOn()),
      ConvergesOnTopology(ZorUseConvergeGen.IsOn()),
      TopData(&iTopData) {
  // The level held in the data picks the behaviour. Three of the switches come on from their level
  // upward, while AsksRegisteredDistance is on below its level. MeshesGiveInits can also be forced
  // by a setting, whatever the level.
  const int level = GetQelLevel(iTopData.GetSoftwareConfiguration(), "ZorDistanceMinBodyBodyDriver::Run");
  MeshesGiveInits = level >= ZorQelVersionLevel_DistanceBodyBody_DistanceCrvSurWithInits || ZorGeomOpeWithInits.IsOn();
  AsksRegisteredDistance = level < ZorQelVersionLevel_DistanceBodyBody_NewPtMeshDistAlgo;
  KeepsMeshes = level >= ZorQelVersionLevel_DistanceBodyBody_CacheTessellation;
  KnowsMargin = level >= ZorQelVersionLevel_DistanceBodyBody_CanonicalInitTolCheckCorrection;
}

ZorDistanceMinExactContext::ZorDistanceMinExactContext(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                                                       const ZorDistancePlacement& iPlacement, double iBound,
                                                       const ZorMathVector* iParting, const ZorDistanceMinRoad& iRoad)
    : _Data{&ioFirst, &ioSecond},
      _Placement(iPlacement),
      _Road(iRoad),
      _IsParted(iParting != nullptr),
      _Contact(ioFirst.GetBody()->GetFactory()->GetResolution() * 1e-3) {
  _Placement.GetMap().Inverse(_Back);
  // At the far ends of unbounded cells numbers are less exact.
  if (ioFirst.IsInfinite() && ioSecond.IsInfinite()) _Tie = 1e-5;
  // This has to come after _Tie is chosen, because SetLimit takes _Tie off the length.
  SetLimit(iBound);
  // A parting direction given from outside stays in _Bound for good: SetDirection leaves _Bound
  // alone while _IsParted is set.
  if (iParting) _Bound.SetDirection(*iParting, _Placement);
}

// A pair has to be nearer by _Tie to be worth finding, and _Reach is wider than _Bound by the
// deviation. With a length of 10, a tie of 1e-5 and a deviation of 0.1, _Bound gets 9.99999 and
// _Reach 10.09999.
void ZorDistanceMinExactContext::SetLimit(double iLength) {
  _Length = iLength;
  _Bound.SetLength(HasContact() ? 0 : iLength - _Tie);  // in contact nothing is nearer
  _Reach.SetLength(HasContact() ? 0 : iLength - _Tie + _Deviation);
}

void ZorDistanceMinExactContext::SetDeviation(double iDeviation) {
  _Deviation = iDeviation;
  // The length is unchanged, but _Reach depends on the deviation and has to be worked out again.
  SetLimit(_Length);
}

void ZorDistanceMinExactContext::SetDirection(const ZorMathVector& iApart) {
  _Direction = ZorMathDirection(iApart);
  if (!_IsParted) _Bound.SetDirection(_Direction, _Placement);
  _Reach.SetDirection(_Direction, _Placement);
}

void ZorDistanceMinExactContext::Keep(double iDistance, const ZorDistancePointOnCell& iFirst,
                                      const ZorDistancePointOnCell& iSecond) {
  _Best = {iDistance, {iFirst, iSecond}};
  SetLimit(iDistance);
  // Points in contact lie too close together for the vector between them to give a direction, so
  // the earlier one stays.
  if (iDistance > _Contact) SetDirection(_Placement * iSecond.Point - iFirst.Point);
}

// Settling may move the sites, so the distance is measured afterwards and the caller's own figure
// is not used. A pair exactly as far as the limit is refused, so the earlier one stays.
bool ZorDistanceMinExactContext::Accept(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond) {
  if (!ZorSettleSite(ioFirst) || !ZorSettleSite(ioSecond)) return false;
  const double distance = ioFirst.Point.DistanceTo(_Placement * ioSecond.Point);
  if (distance >= _Length) return false;
  Keep(distance, ioFirst, ioSecond);
  return true;
}

// Where a cell closes or comes back to itself, places side by side are far apart on it: no way leads from one to the other. What
// lies between them tells.
bool ZorDistanceMinExactContext::IsBesideStart(const Start& iStart, int iSide, const ZorDistancePointOnCell& iSite,
                                               const ZorMathPoint& iPoint, double iLength) const {
  if (iStart.Point.DistanceTo(iPoint) > iLength / 2) return false;
  constexpr double Short = 1.0 / 32;
  double between[2] = {0, 0}, longest = 0;
  for (int i = 0; i < iSite.Freedom; i++) {
    between[i] = std::midpoint(iStart.Param[i], iSite.Param[i]);
    // The largest difference in any parameter, as a share of the cell's range there. A site
    // without freedom leaves it at 0 and returns below, before a curve or surface is asked for.
    longest = std::max(longest, std::abs(iStart.Param[i] - iSite.Param[i]) / (iSite.High[i] - iSite.Low[i]));
  }
  if (longest <= Short) return true;
  // On a circle of radius 10 the parameters 0.1 and 6.2 lie about 1.8 apart, but the middle one,
  // 3.15, lies almost 20 away, so they count as two starts.
  const ZorMathPoint own =
      iSite.Surface ? iSite.Surface->EvalPoint({between[0], between[1]}) : iSite.Curve->EvalPoint(between[0]);
  return (iSide == 0 ? own : _Placement * own).DistanceTo(iPoint) <= iLength / 2;
}

void ZorDistanceMinExactContext::AddInit(ZorDistancePointOnCell iFirst, ZorDistancePointOnCell iSecond,
                                         const ZorMathPoint (&iPoints)[2], double iFirstLength, double iSecondLength) {
  // Between edges there are few, and shallow valleys side by side: each is followed.
  if (iFirst.Surface || iSecond.Surface) {
    // An init is dropped when both its ends are beside those of one and the same earlier start.
    // Being near two different starts is not enough.
    for (const std::array<Start, 2>& tried : _Tried)
      if (IsBesideStart(tried[0], 0, iFirst, iPoints[0], iFirstLength) &&
          IsBesideStart(tried[1], 1, iSecond, iPoints[1], iSecondLength))
        return;
    _Tried.push_back(
        {Start{iPoints[0], {iFirst.Param[0], iFirst.Param[1]}}, Start{iPoints[1], {iSecond.Param[0], iSecond.Param[1]}}});
  }
  // The topological way needs a face on at least one side; its pair names in ConvergeOnTopology
  // rest on that.
  if (_Road.ConvergesOnTopology && (iFirst.Surface || iSecond.Surface))
    _Inits.push_back({iPoints[0].DistanceTo(iPoints[1]), {iFirst, iSecond}});
  else
    Converge(iFirst, iSecond, 2 * std::max(iFirstLength, iSecondLength));
}

void ZorDistanceMinExactContext::Converge(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond,
                                          double iLongestStep) {
  // The converged distance screens out pairs that can't win before Accept settles and measures
  // them.
  if (IsNearer(ZorConvergeSites(ioFirst, ioSecond, _Placement, iLongestStep))) Accept(ioFirst, ioSecond);
}

namespace {

// The body of one cell, and places on it.
class SingleCell {
 public:
  SingleCell(ZorCell* iCell, ZorTopData* iTopData)
      : _Body(ZorTopBuilder(iCell->GetFactory()).CreateBody(ZorListPtrZorCell(iCell))),
        _Evaluator(_Body.get(), iCell->GetFactory(), iTopData, 1) {}
  ZorTopoEvalQel* GetEvaluator() { return &_Evaluator; }
  ZorTopoEvalParam* CreateParam(const ZorDistancePointOnCell& iSite) {
    if (iSite.Surface) return _Evaluator.CreateParam(static_cast<ZorFace*>(iSite.Cell), iSite.Param);
    if (iSite.Curve) return _Evaluator.CreateParam(static_cast<ZorEdge*>(iSite.Cell), iSite.Param[0]);
    return _Evaluator.CreateParam(static_cast<ZorVertex*>(iSite.Cell));
  }
  // Turns an evaluator's result back into a site, finding the parameters again from the point.
  // When evaluation fails the site has no Cell, which the caller has to test.
  ZorDistancePointOnCell ReadSite(const ZorTopoEvalParam* iParam) {
    double coords[3] = {0, 0, 0};
    ZorCell* cell = nullptr;
    if (!_Evaluator.EvalPoint(iParam, coords, cell) || !cell) return {};
    ZorDistancePointOnCell site;
    const ZorMathPoint point(coords[0], coords[1], coords[2]);
    if (auto* const face = dynamic_cast<ZorFace*>(cell)) {
      ZorSurParam param = face->GetInsideParam();
      face->GetSurface()->GetParam(point, param);
      site = ZorDistancePointOnCell::OnFace(face, ZorTurnIntoFace(face, param));
    } else if (auto* const edge = dynamic_cast<ZorEdge*>(cell)) {
      ZorCrvParam param = edge->GetLimits().GetLow();
      edge->GetEdgeCurve()->GetParam(point, param);
      site = ZorDistancePointOnCell::OnEdge(edge, param.GetValue());
    } else {
      site = ZorDistancePointOnCell::OnVertex(static_cast<ZorVertex*>(cell));
    }
    site.Point = point;
    return site;
  }

 private:
  // Declared before _Evaluator, which is built on it and so has to be destroyed first.
  ZorTemporary<ZorBody> _Body;
  ZorTopoEvalQel _Evaluator;
};

}  // namespace

// One that fails doesn't take the others along.
void ZorDistanceMinExactContext::ConvergeOnTopology() {
  std::vector<Init> inits;
  // The swap leaves _Inits empty, so a later call doesn't run the same ones again. At least one
  // init is needed here, as the front one is read below.
  std::swap(inits, _Inits);
  std::ranges::stable_sort(inits, {}, &Init::Distance);
  ZorQelOutput& output = ZorQelOutput::GetOut();
  // The cells of the front init serve for all of them, so the inits gathered before a call must
  // belong to one pair of cells.
  ZorCell *const first = inits.front().Sites[0].Cell, *const second = inits.front().Sites[1].Cell;
  constexpr const char* Pairs[] = {"Face-Vertex ", "Face-Edge ", "Face-Face "};
  // One cell is a face, of dimension 2, so the smaller dimension tells the other: 0 for a vertex,
  // 1 for an edge, 2 for a face.
  const char* const pair = Pairs[std::min(first->GetDimension(), second->GetDimension())];
  output << "ExactDistance " << pair << "NbInits() = " << static_cast<int>(inits.size()) << "\n";
  ZorTopData topData = _Road.TopData->GetSilentCopy();
  SingleCell one(first, &topData), other(second, &topData);
  for (const Init& init : inits) {
    // The inits are sorted, so the first one too far away ends the run. With 5 found and a
    // deviation of 0.2, one at 5.1 is still tried, while one at 5.3 stops the loop.
    if (HasContact() || !IsNearer(init.Distance - _Deviation)) return;
    try {
      ZorDistanceBodyBodyConvergeGen converge(one.GetEvaluator(), other.GetEvaluator(), {}, {}, first->GetFactory(), &topData,
                                              one.CreateParam(init.Sites[0]), other.CreateParam(init.Sites[1]));
      converge.Run();
      ZorTopoEvalParam* params[2] = {nullptr, nullptr};
      const double distance = converge.GetTopoParamResult(params[0], params[1]);
      output << "ExactDistance " << pair << "Converged to Distance = " << distance << "\n";
      if (!params[0] || !params[1] || !IsNearer(distance)) continue;
      ZorDistancePointOnCell sites[2] = {one.ReadSite(params[0]), other.ReadSite(params[1])};
      if (sites[0].Cell && sites[1].Cell && Accept(sites[0], sites[1]))
        output << "BestSoFar Distance = " << _Best.Distance << "\n";
    } catch (ZorXHContext&) {
      ZorQelnull();
    }
  }
}
