/*
 * Unites, intersects and subtracts bodies with the engine. Each operation checks its inputs,
 * states what a plausible result looks like and leaves the rest to `Combine`. That intersects the
 * two shapes, builds the result from this intersection and imports it with its history and the
 * expectation. For two solids it also builds a second operation from the same intersection, so
 * that the sizes can be balanced.
 */
#include <BOPAlgo_PaveFiller.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>

#include "cut/EngineWays.h"
#include "cut/ZorTopologicalOperator.h"
#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"

namespace {

// The default argument is evaluated where the call stands, so the error names the check that
// failed and not this helper.
[[noreturn]] void RaiseFailure(const std::source_location& iPlace = std::source_location::current()) {
  ZorRaise<ZorTopOpIntError>({ZorErrors::TopOpIntAllTopo, iPlace});
}

// The other operation tells what the first one's result lacks: both share the intersection, which takes the most time.
template <class Operation, class Other>
ZorBody* Combine(ZorGeoFactory* iFactory, const ZorTopData& iTopData, ZorBody* iFirst, ZorBody* iSecond,
                 const ResultExpectation& iExpectation) {
  return TryEngineWays(iFactory->GetResolution(), [&](const EngineWay& way) {
    ZorBody* result = nullptr;
    CallEngine("boolean operation", [&] {
      const TopoDS_Shape &first = ShapeOf(iFirst), &second = ShapeOf(iSecond);
      TopTools_ListOfShape arguments;
      // Only the intersection sees the exchanged order. The operation below still gets the bodies
      // as they came, or a cut would subtract the wrong way round.
      arguments.Append(way.IsExchanged ? second : first);
      arguments.Append(way.IsExchanged ? first : second);
      BOPAlgo_PaveFiller intersection;
      intersection.SetArguments(arguments);
      intersection.SetNonDestructive(true);
      intersection.SetFuzzyValue(way.Fuzzy);
      intersection.Perform(EngineProgress());
      if (intersection.HasErrors()) RaiseFailure();
      Operation operation(first, second, intersection);
      if (operation.HasErrors()) RaiseFailure();
      ResultExpectation expectation = iExpectation;
      if (iFirst->GetDimension() == 3 && iSecond->GetDimension() == 3) {
        Other other(first, second, intersection);
        if (other.HasErrors()) RaiseFailure();
        // What a cut leaves is the union less the second body.
        const int sign = std::is_same_v<Operation, BRepAlgoAPI_Cut> ? -1 : 1;
        // Together with the result these signed terms cancel out. Take volumes 8 and 5 that share
        // 2: the union gives 11 + 2 - 5 - 8 = 0, the cut 6 - 11 + 5 = 0.
        expectation.Rest = {{other.Shape(), sign}, {second, -sign}};
        if (sign == 1) expectation.Rest.emplace_back(first, -1);
      }
      result =
          ImportResult(iFactory, operation.Shape(), {iFirst, iSecond}, HistoryOf(operation), expectation, iTopData.GetJournal());
    });
    return result;
  });
}

// An empty body is refused like a null one, so subtracting nothing is an error and not a copy.
void CheckInputs(const ZorBody* iFirst, const ZorBody* iSecond) {
  for (const ZorBody* body : {iFirst, iSecond})
    if (!body || body->GetNumberOfDomains() == 0) ZorRaise(ZorErrors::TopOpInNull);
}

ResultExpectation ExpectDimension(int iDimension) {
  ResultExpectation expectation;
  expectation.Dimension = iDimension;
  expectation.ClosedShells = iDimension == 3;
  return expectation;
}

}  // namespace

ZorBody* ZorTopologicalOperator::Union(ZorBody* iFirst, ZorBody* iSecond) {
  CheckInputs(iFirst, iSecond);
  if (iFirst->GetDimension() != iSecond->GetDimension()) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  ResultExpectation expectation = ExpectDimension(iFirst->GetDimension());
  expectation.NotSmallerThan = {iFirst, iSecond};
  return Combine<BRepAlgoAPI_Fuse, BRepAlgoAPI_Common>(_Factory, _TopData, iFirst, iSecond, expectation);
}

ZorBody* ZorTopologicalOperator::Inter(ZorBody* iFirst, ZorBody* iSecond) {
  CheckInputs(iFirst, iSecond);
  // The lower dimension counts: a skin (2) and a solid (3) share a piece of skin.
  ResultExpectation expectation = ExpectDimension(std::min(iFirst->GetDimension(), iSecond->GetDimension()));
  expectation.AllowsEmpty = true;
  expectation.NotLargerThan = {iFirst, iSecond};
  return Combine<BRepAlgoAPI_Common, BRepAlgoAPI_Fuse>(_Factory, _TopData, iFirst, iSecond, expectation);
}

ZorBody* ZorTopologicalOperator::Diff(ZorBody* iFirst, ZorBody* iSecond) {
  CheckInputs(iFirst, iSecond);
  // A skin may lose what lies in a solid, 2 against 3, but a solid can't lose a skin, 3 against 2.
  if (iFirst->GetDimension() > iSecond->GetDimension()) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  ResultExpectation expectation = ExpectDimension(iFirst->GetDimension());
  expectation.AllowsEmpty = true;
  expectation.NotLargerThan = {iFirst};
  return Combine<BRepAlgoAPI_Cut, BRepAlgoAPI_Fuse>(_Factory, _TopData, iFirst, iSecond, expectation);
}
