#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>

#include "cut/ZorTopologicalOperator.h"
#include "engine/ZorEngineAccess.h"
#include "system/ZorError.h"

namespace {

template <class Operation>
ZorBody* Combine(ZorGeoFactory* iFactory, const ZorTopData& iTopData, ZorBody* iFirst, ZorBody* iSecond,
                 const ResultExpectation& iExpectation) {
  ZorBody* result = nullptr;
  CallEngine("boolean operation", [&] {
    TopTools_ListOfShape arguments, tools;
    arguments.Append(ShapeOf(iFirst));
    tools.Append(ShapeOf(iSecond));
    Operation operation;
    operation.SetArguments(arguments);
    operation.SetTools(tools);
    operation.SetNonDestructive(true);
    operation.Build();
    if (operation.HasErrors()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
    result =
        ImportResult(iFactory, operation.Shape(), {iFirst, iSecond}, HistoryOf(operation), iExpectation, iTopData.GetJournal());
  });
  return result;
}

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
  return Combine<BRepAlgoAPI_Fuse>(_Factory, _TopData, iFirst, iSecond, expectation);
}

ZorBody* ZorTopologicalOperator::Inter(ZorBody* iFirst, ZorBody* iSecond) {
  CheckInputs(iFirst, iSecond);
  ResultExpectation expectation = ExpectDimension(std::min(iFirst->GetDimension(), iSecond->GetDimension()));
  expectation.AllowsEmpty = true;
  expectation.NotLargerThan = {iFirst, iSecond};
  return Combine<BRepAlgoAPI_Common>(_Factory, _TopData, iFirst, iSecond, expectation);
}

ZorBody* ZorTopologicalOperator::Diff(ZorBody* iFirst, ZorBody* iSecond) {
  CheckInputs(iFirst, iSecond);
  if (iFirst->GetDimension() > iSecond->GetDimension()) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  ResultExpectation expectation = ExpectDimension(iFirst->GetDimension());
  expectation.AllowsEmpty = true;
  expectation.NotLargerThan = {iFirst};
  return Combine<BRepAlgoAPI_Cut>(_Factory, _TopData, iFirst, iSecond, expectation);
}
