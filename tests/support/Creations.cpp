/*
 * Builds a table of creation functions and operators, each with sound arguments, and calls them
 * with one argument at a time spoiled. Add turns a function and a maker of arguments into a
 * Creation; its Call makes the arguments, lets the matching Spoil overload change one, creates the
 * operator and hands it to Use, which runs it and passes results to the caller's look. A
 * ResultKeeper made between arguments and creation tells new bodies from inputs by their tags and
 * removes the new ones. GetAllCreations fills the table once, at first use.
 */
#include "support/Creations.h"

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <algorithm>
#include <climits>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>
#include <iterator>
#include <limits>
#include <memory>
#include <optional>
#include <tuple>

#include "ZorBodyFromLengthOnShell.h"
#include "ZorBodyFromLengthOnWire.h"
#include "ZorBorderDerivationCleanerOpe.h"
#include "ZorCompensationAngle.h"
#include "ZorCompensationAngleDefine.h"
#include "ZorComputePointOnWire.h"
#include "ZorConcatenateEdgesForPointDir.h"
#include "ZorConvergePerDeviation.h"
#include "ZorCreateGeodesicLinePtPt.h"
#include "ZorCreateTop3DCorner.h"
#include "ZorCreateTopCircleCenterRadius.h"
#include "ZorDisconnectWireFromSetOfPlane.h"
#include "ZorDistanceBodyBody.h"
#include "ZorDistanceBodyBody2.h"
#include "ZorDynAdvancedChamfer.h"
#include "ZorDynAdvancedDraft.h"
#include "ZorDynAdvancedFillet.h"
#include "ZorHybridVariableOffsetOpe.h"
#include "ZorLengthFromBodyOnShell.h"
#include "ZorLengthFromBodyOnWire.h"
#include "ZorProjectionWireWire.h"
#include "ZorQelTransfo2DApply.h"
#include "ZorQelTransfo2DDefineTools.h"
#include "ZorRegul.h"
#include "ZorShellOperatorPlus.h"
#include "ZorThickPlus.h"
#include "ZorThickSurfacePlus.h"
#include "ZorTopCompensation.h"
#include "ZorTopConcatenateCrvOperator.h"
#include "ZorTopConcatenateSurOperator.h"
#include "ZorTopCrvToNurbsCrvOperator.h"
#include "ZorTopEdgePropagation.h"
#include "ZorTopExtractEdge.h"
#include "ZorTopExtractFace.h"
#include "ZorTopFilletAssistant.h"
#include "ZorTopFrFShellUnfold.h"
#include "ZorTopGapFill.h"
#include "ZorTopGeodesicLineOperator.h"
#include "ZorTopGridToNupbsSurOperator.h"
#include "ZorTopHelixOperator.h"
#include "ZorTopLineOperator.h"
#include "ZorTopLineTangentCrvCrvOperator.h"
#include "ZorTopLineTangentPtCrvOperator.h"
#include "ZorTopMetaAutoFillet.h"
#include "ZorTopNupbsSurToGridOperator.h"
#include "ZorTopPConicOperator.h"
#include "ZorTopPlaneOperator.h"
#include "ZorTopPointOperator.h"
#include "ZorTopPolarExtremumOperator.h"
#include "ZorTopShellExpansion.h"
#include "ZorTopSpiralOperator.h"
#include "ZorTopSplineOperator.h"
#include "ZorTopSurToNurbsSurOperator.h"
#include "ZorTopUnFoldedAeroOperator.h"
#include "ZorTopVLXAutoDraft.h"
#include "ZorTopVLXAutoFillet.h"
#include "ZorTopWallThickness.h"
#include "ZorUnFoldedAeroReportLaw.h"
#include "curves/ZorFrFCompositeCurve.h"
#include "geometry/ZorLaw.h"
#include "round/ZorDynFilletRibbon.h"
#include "stream/ZorQelProgressBar.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

CreationInputs::CreationInputs() = default;
// Both containers are closed here, so a body that these inputs made must not be used once they are
// gone.
CreationInputs::~CreationInputs() {
  ZorCloseQelContainer(Factory);
  ZorCloseQelContainer(Other);
}
// Finds the highest tag by making a throwaway point and reading the tag it got. This counts on
// tags being handed out in rising order.
static std::uint32_t FindNewestTag(ZorGeoFactory* iFactory) {
  return ZorTemporary<ZorPoint>(iFactory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
}
// Slot 0 belongs to Factory and slot 1 to Other. The comparison with Other, used as an index in
// IsNew and CountLeftovers, gives just these two numbers.
void CreationInputs::NoteNewest() {
  for (const int i : {0, 1}) _NewestTags[i] = FindNewestTag(i == 0 ? Factory : Other);
}
// A tag is compared only with the one noted for the object's own container, as each container has
// its own noted tag. The object must not be null.
bool CreationInputs::IsNew(const ZorIQelObject* iObject) const {
  return iObject->GetPersistentTag() > _NewestTags[iObject->GetFactory() == Other];
}
// Goes through the tags given out since NoteNewest and counts the objects that are still found and
// that nothing uses. Objects in use are passed over.
int CreationInputs::CountLeftovers() const {
  int count = 0;
  // With 100 noted and a probe tag of 105, the tags 105 down to 101 are looked up. The bound is
  // tested before each step down, so the unsigned tag can't wrap below zero.
  for (ZorGeoFactory* const factory : {Factory, Other})
    for (std::uint32_t tag = FindNewestTag(factory); tag > _NewestTags[factory == Other]; tag--)
      if (const ZorIQelObject* const object = factory->FindObject(tag); object && !object->IsUsed()) count++;
  return count;
}
ZorBody* CreationInputs::Point(double iX, double iY, double iZ) { return ZorCreateTopPointXYZ(Factory, &Data, iX, iY, iZ); }
// Neighbouring points are joined by straight edges. Close is not called, so the line stays open,
// unlike the outline in Polygon.
ZorBody* CreationInputs::Polyline(const std::vector<gp_Pnt>& iPoints) {
  BRepBuilderAPI_MakePolygon line;
  for (const gp_Pnt& point : iPoints) line.Add(point);
  return BodyOf(line.Wire());
}
// The circle lies at z = 0 around (iX, 0, 0), and its vertex is at (iX + iRadius, 0, 0). Ring(0,
// 5) thus starts at (5, 0, 0), where several creations put a point.
ZorBody* CreationInputs::Ring(double iX, double iRadius) {
  return BodyOf(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Circ({{iX, 0, 0}, gp::DZ()}, iRadius))).Shape());
}
// A square from -50 to 50 in x and y, so a line of 50 from the middle along x just reaches its
// border.
ZorBody* CreationInputs::Floor(double iHeight) {
  return BodyOf(BRepBuilderAPI_MakeFace(gp_Pln({0, 0, iHeight}, gp::DZ()), -50, 50, -50, 50).Shape());
}
// Places given to Near further down, such as (0, 10, 5) for the middle of the wall at x = 0,
// depend on these sizes.
ZorBody* CreationInputs::Block() { return BodyOf(MakeBox({0, 0, 0}, {30, 20, 10})); }
// A quarter of a cylinder of radius 10 around the z axis, from (10, 0, z) to (0, 10, z) and 30
// high. Points such as (10, 0, 5) and (0, 10, 20) are used further down because they lie on it.
ZorBody* CreationInputs::Band() {
  return BodyOf(BRepBuilderAPI_MakeFace(new Geom_CylindricalSurface(gp_Ax3(), 10), 0, M_PI / 2, 0, 30, 1e-7).Shape());
}

namespace {

using In = CreationInputs;

// --- Bad arguments, each kind in several ways. False when there is no such way.

constexpr double BadNumbers[] = {std::numeric_limits<double>::quiet_NaN(),
                                 std::numeric_limits<double>::infinity(),
                                 -std::numeric_limits<double>::infinity(),
                                 1e308,
                                 1e99,
                                 1e31,
                                 -1e12,
                                 1e7,
                                 1e-300,
                                 0,
                                 -1};
// These also serve enums, bools and narrower integers, where the cast changes them: as a short
// INT_MAX becomes -1, and as a bool 0 is false while the other four are true.
constexpr int BadCounts[] = {0, -1, 99, INT_MAX, INT_MIN};

// The way is an index into the table, and the table's size ends the ways. BadNumbers has eleven
// entries, so way 10 is the last one and way 11 returns false with the value unchanged.
template <class Value, std::size_t Size>
bool SpoilByValue(auto& oValue, const Value (&iValues)[Size], int iWay) {
  if (iWay >= static_cast<int>(Size)) return false;
  // The table holds double or int, while the target may be an enum or a narrower type, hence the
  // cast to whatever the target is.
  oValue = static_cast<std::remove_reference_t<decltype(oValue)>>(iValues[iWay]);
  return true;
}
bool Spoil(In&, double& ioValue, int iWay) { return SpoilByValue(ioValue, BadNumbers, iWay); }
// The constraint takes bool, short, unsigned char and enums in with int, and leaves doubles,
// pointers and classes to the other overloads.
template <class Number>
requires(std::is_integral_v<Number> || std::is_enum_v<Number>) bool Spoil(In&, Number& ioValue, int iWay) {
  return SpoilByValue(ioValue, BadCounts, iWay);
}
bool Spoil(In&, ZorMathVector& ioValue, int iWay) {
  // One way more than a number has: ways 0 to 10 spoil X and keep Y and Z sound, way 11 replaces
  // the whole vector by a default one, and way 12 is the first that doesn't exist.
  if (iWay == static_cast<int>(std::size(BadNumbers))) {
    ioValue = {};
    return true;
  }
  return SpoilByValue(ioValue.X, BadNumbers, iWay);
}
// Only Y is spoiled while X and Z stay sound, so a point has the same eleven ways as a number.
bool Spoil(In& ioInputs, ZorMathPoint& ioValue, int iWay) { return Spoil(ioInputs, ioValue.Y, iWay); }
bool Spoil(In& ioInputs, ZorMathDirection& ioValue, int iWay) {
  // The direction goes through the vector's ways as a copy. It is written back even when there is
  // no such way, which has no effect, as Add makes no call after false.
  ZorMathVector vector = ioValue;
  const bool isThere = Spoil(ioInputs, vector, iWay);
  ioValue = vector;
  return isThere;
}
bool Spoil(In& ioInputs, ZorMathTransformation& ioValue, int iWay) {
  // The sound motion is dropped altogether: the new one has unit axes and this move, which takes
  // the ways of a vector.
  ZorMathVector move;
  const bool isThere = Spoil(ioInputs, move, iWay);
  ioValue = ZorMathTransformation({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, move);
  return isThere;
}
bool Spoil(In& ioInputs, ZorGeoFactory*& ioFactory, int iWay) {
  // From way 2 on the factory is still overwritten, but the false answer keeps Add from calling
  // with it.
  ioFactory = iWay == 0 ? nullptr : ioInputs.Other;
  return iWay < 2;
}
bool Spoil(In&, ZorTopData*& ioData, int iWay) {
  // Static, because the argument is only a pointer and the data must still be there while the
  // operator runs.
  static ZorTopData plain;
  ioData = iWay == 0 ? nullptr : &plain;
  return iWay < 2;
}
// Ways 3 to 6 give bodies that are sound in themselves, a point, a wire, a face and a solid. For a
// given creation one of them may well be of the right kind, so a call with a spoiled body can
// still succeed.
bool Spoil(In& ioInputs, ZorBody*& ioBody, int iWay) {
  const double far = 1e5;  // where the model still is
  switch (iWay) {
    case 0:
      ioBody = nullptr;
      return true;
    case 1:
      // A body into which nothing has been put.
      ioBody = ioInputs.Factory->CreateBody();
      return true;
    case 2:
      // The argument itself stays. Add removes the body after the operator has been created from
      // it and before it runs. A sound argument can be null too, as the parting body of
      // ZorCreateTopGapFill is, and then there is nothing to remove.
      if (ioBody) ioInputs.RemovedBeforeRun.push_back(ioBody);
      return true;
    case 3:
      ioBody = ioInputs.Point(1, 2, 3);
      return true;
    case 4:
      ioBody = ioInputs.Polyline({{0, 0, 0}, {9, 0, 0}, {9, 9, 9}});
      return true;
    case 5:
      ioBody = ioInputs.Floor(2);
      return true;
    case 6:
      ioBody = ioInputs.Block();
      return true;
    case 7:
      // A solid that lives in the other container.
      ioBody = ZorCreateBodyFromShape(ioInputs.Other, MakeBox({0, 0, 0}, {9, 9, 9}));
      return true;
    case 8:
      ioBody = ioInputs.Polyline({{far, 0, 0}, {far, far, 0}});
      return true;
    case 9:
      ioBody = ioInputs.Point(1e31, 0, 0);
      return true;
    default:
      return false;
  }
}
// Takes ZorCell and the types derived from it. ZorDomain and ZorWire have overloads of their own,
// and pointers that fit nowhere else end in the last overload.
template <class Cell>
requires(std::is_base_of_v<ZorCell, Cell>) bool Spoil(In& ioInputs, Cell*& ioCell, int iWay) {
  // Gives the first cell that fits the pointer's type, or null if the body has none; lists count
  // from 1. For a plain ZorCell it must have the dimension of the sound cell, or 2 if that was
  // null, so this reads ioCell before it is overwritten.
  const auto of = [&](ZorBody* body) {
    if constexpr (std::is_same_v<Cell, ZorCell>)
      return body->GetCells(ioCell ? ioCell->GetDimension() : 2).GetOrNull(1);
    else
      return body->GetCells<Cell>().GetOrNull(1);
  };
  switch (iWay) {
    case 0:
      ioCell = nullptr;
      return true;
    case 1:
      // A cell of the fitting kind, but from another body than the one given beside it.
      ioCell = of(ioInputs.Block());
      return true;
    case 2:
      ioCell = of(ZorCreateBodyFromShape(ioInputs.Other, MakeBox({0, 0, 0}, {9, 9, 9})));
      return true;
    case 3: {
      // The cell is picked while its body still stands. Add removes that body after the creation,
      // so the run meets a cell whose body is gone.
      ZorBody* const stranger = ioInputs.Block();
      ioCell = of(stranger);
      ioInputs.RemovedBeforeRun.push_back(stranger);
      return true;
    }
    case 4:
      // A vertex fits only the plain pointer. A pointer to an edge or a face keeps its value in
      // this way, and the call is made all the same.
      if constexpr (std::is_same_v<Cell, ZorCell>) ioCell = ioInputs.Point(1, 2, 3)->GetCells(0)[1];
      return true;
    default:
      return false;
  }
}
bool Spoil(In& ioInputs, ZorDomain*& ioDomain, int iWay) {
  // Lists count from 1, so this is the first domain of a body that holds just a point.
  ioDomain = iWay == 0 ? nullptr : ioInputs.Point(1, 2, 3)->GetDomain(1);
  return iWay < 2;
}
bool Spoil(In& ioInputs, ZorWire*& ioWire, int iWay) {
  // The first domain of a polyline's body is its wire, which is what the cast counts on. It lies
  // at x = 1e5, far from the other inputs.
  ioWire = iWay == 0 ? nullptr : static_cast<ZorWire*>(ioInputs.Polyline({{1e5, 0, 0}, {1e5, 1, 0}})->GetDomain(1));
  return iWay < 2;
}
// Lists: none, one twice, and the first bad in its own ways.
template <class List>
requires requires(List& list) { list.Append(list[1]); }
bool Spoil(In& ioInputs, List& ioList, int iWay) {
  if (iWay == 0) {
    ioList = List();
    return true;
  }
  // An empty list has no entry to repeat or to spoil, so way 0 is its only one. This holds for the
  // empty abscissae of ZorCreateTopCompensation.
  if (ioList.Size() == 0) return false;
  // From a, b, c way 1 makes a, b, c, a. Way 2 first cuts the list down to its first entry and so
  // makes a, a.
  if (iWay <= 2) {
    while (iWay == 2 && ioList.Size() > 1) ioList.RemoveAt(2);
    ioList.Append(ioList[1]);
    return true;
  }
  // From way 3 on the entry's own ways are counted from 0. A cell has ways 0 to 4, so a list of
  // edges ends with way 7.
  return Spoil(ioInputs, ioList[1], iWay - 3);
}
// A vector has no Append and counts from 0, so it doesn't meet the constraint of the list overload
// and needs this one.
template <class Entry>
bool Spoil(In& ioInputs, std::vector<Entry>& ioList, int iWay) {
  if (iWay == 0) {
    ioList.clear();
    return true;
  }
  if (ioList.empty()) return false;
  if (iWay == 1) {
    // Three points a, b, c become a, a, a. A vector with a single entry stays as it was, and the
    // call is still made.
    for (Entry& entry : ioList) entry = ioList[0];
    return true;
  }
  // The first two ways were those of the vector, so way 2 is way 0 of its first entry.
  return Spoil(ioInputs, ioList[0], iWay - 2);
}
// Of anything else there is only none.
template <class Any>
bool Spoil(In&, Any*& ioObject, int iWay) {
  // Pointer types without an overload of their own arrive here, such as const ZorBody* and
  // ZorLaw*. For these two null is also the sound value, so the spoiled call equals the sound one.
  ioObject = nullptr;
  return iWay == 0;
}

// --- Calls

// Keeps results, and removes them when their operator has gone.
class ResultKeeper {
 public:
  // The tags must be noted when the arguments exist and before the creation function is called.
  // Only then do inputs count as old and the things made by the call as new.
  explicit ResultKeeper(In& ioInputs) : Inputs(ioInputs) { Inputs.NoteNewest(); }
  // A copy would remove the same results a second time.
  ResultKeeper(const ResultKeeper&) = delete;
  // Add declares the keeper before it calls Use, and Use deletes the operator, so no operator
  // refers to the results any more when they go.
  ~ResultKeeper() {
    RemoveResults();
    Inputs.Journal = nullptr;  // it refers to what was made
    // The arguments of ZorCreateTopBorderDerivationCleaner put a journal into Data. Data is made
    // anew without one, so it no longer refers to the journal released above.
    Inputs.Data = ZorTopData(Inputs.Newest);
  }
  void Show(ZorBody* iResult, const Creation::Look& iLook) {
    // A null result is kept and shown too, so a look has to accept null.
    _Results.emplace_back(iResult);
    iLook(iResult);
  }
  void RemoveResults() {  // but no inputs
    // An operator may hand back one of its inputs. Its tag is not above the noted one, so IsNew
    // leaves it standing. The list isn't emptied, so a second call goes over the same entries and
    // counts on ZorRemovable giving null for bodies that are already gone.
    for (ZorBody* const result : _Results)
      if (result && Inputs.IsNew(result)) result->GetFactory()->Remove(result, 1);
  }
  In& Inputs;

 private:
  std::vector<ZorRemovable<ZorBody>> _Results;
};

// Starts a run under a progress bar that answers false to each report. How the run ended is not
// looked at here; Use shows the operator afterwards.
template <class Made>
void RunAndStop(Made& ioMade) {
  struct Bar : ZorQelProgressBar {
    bool OnProgress(double) override { return false; }
  };
  const auto bar = ZorHandle<Bar>::Adopt(new Bar);
  ZorExtTopOperator* const extension = ioMade.GetTopExtensible();
  // Without the extension there is nothing to attach the bar to, and a run would go through to its
  // end, so none is started.
  if (!extension) return;
  extension->SetParentProgressBar(bar, 0, 100);
  // A stopped run may return or throw ZorXHContext, and both lead on to where the bar is taken
  // off. Other exceptions pass through to the caller.
  try {
    ioMade.Run();
  } catch (const ZorXHContext&) {
  }
  // The full runs in Use come after this one and must not meet the stopping bar again.
  extension->SetParentProgressBar(nullptr, 0, 100);
}

// For creation functions that give a body at once. Being no template, this overload wins over the
// one below for a ZorBody pointer.
void Use(ZorBody* iBody, ResultKeeper& ioKeeper, const Creation::Look& iLook) { ioKeeper.Show(iBody, iLook); }
template <class Made>
void Use(Made* iMade, ResultKeeper& ioKeeper, const Creation::Look& iLook) {
  // Ownership passes to this pointer, so the operator is deleted on each way out, before the
  // ResultKeeper in Add's call removes the results. A refused creation, given as null, shows
  // nothing.
  const std::unique_ptr<Made> made(iMade);
  if (!made) return;
  // Asks the operator what its type can answer: the requires tests leave out the calls it doesn't
  // have. An operator without GetResult therefore shows a null result.
  const auto show = [&] {
    double value = 0;
    // The body that comes with the smallest radius is kept and shown like a result; the number is
    // not used.
    if constexpr (requires { made->GetMinRadius(nullptr, value); }) ioKeeper.Show(made->GetMinRadius(nullptr, value), iLook);
    ZorBody* result = nullptr;
    if constexpr (requires { made->GivesBodyAsResult(); })
      if (!made->GivesBodyAsResult()) return;
    if constexpr (requires { result = made->GetResult(); }) result = made->GetResult();
    ioKeeper.Show(result, iLook);
    if constexpr (requires { made->NextResult(); }) {
      made->BeginningResult();
      // The count bounds the loop, so it ends even if NextResult keeps saying true, and a null
      // first result makes the bound 0. With a count of three up to four bodies are shown, the
      // current one and then three from the beginning, so a body can turn up twice.
      for (int left = result ? made->GetNumberOfResults() : 0; left > 0 && made->NextResult(); left--)
        ioKeeper.Show(made->GetResult(), iLook);
    }
  };
  const In& inputs = ioKeeper.Inputs;
  if constexpr (requires { made->GetTopExtensible(); })
    if (inputs.StopsFirstRun) RunAndStop(*made);
  // Asks for results before a full run: of an operator that has not run at all, or of one whose
  // run was stopped.
  if (inputs.AsksBeforeRun || inputs.StopsFirstRun) show();
  for (int run = 1; run <= inputs.Runs; run++) {
    // Before a further run the results of the last one are removed, and the operator is asked
    // again while it may still refer to them.
    if (run > 1 && inputs.RemovesResults) {
      ioKeeper.RemoveResults();
      show();
    }
    // A type without Run is just shown, once for each round.
    if constexpr (requires { made->Run(); }) made->Run();
    show();
  }
}

// Sets what the creation function doesn't take. A setter may refuse it.
template <class Made, class Give>
Made* With(Made* iMade, const Give& iGive) {
  // The operator is held here while the setters work, so an exception from one of them deletes it.
  // Null is passed on without calling iGive, and release hands the operator over to Use.
  std::unique_ptr<Made> made(iMade);
  if (made) iGive(*made);
  return made.release();
}

// An operator with what must outlive its run.
struct WithParts {
  // Members are destroyed in reverse order, so Operator goes first and then the Parts it points
  // to. Swapping these two lines would turn that round.
  std::shared_ptr<void> Parts;
  std::unique_ptr<ZorTopOperator> Operator;
  // These have the names and forms of an operator's own methods, so that the requires tests in Use
  // find them here as well.
  int Run() { return Operator->Run(); }
  ZorBody* GetResult() { return Operator->GetResult(); }
  ZorExtTopOperator* GetTopExtensible() { return Operator->GetTopExtensible(); }

  template <class Made, class Give>
  static WithParts* Make(Made* iMade, const std::shared_ptr<void>& iParts, const Give& iGive) {
    // Without an operator the parts are dropped with the caller's pointer.
    if (!iMade) return nullptr;
    // The whole takes over the operator before iGive is called. If Append or Add throws there, the
    // operator is deleted and then the parts.
    std::unique_ptr<WithParts> whole(new WithParts{iParts, std::unique_ptr<ZorTopOperator>(iMade)});
    iGive(*iMade);
    return whole.release();
  }
};

// Stays empty until GetAllCreations fills it, and that emptiness is its sign that it still has to.
std::vector<Creation> creations;

// `iGive` makes the sound arguments, in a tuple of the types that `iMake` takes.
template <class Make, class Give>
void Add(const char* iName, Make iMake, Give iGive) {
  Creation creation;
  creation.Name = iName;
  // The tuple's entries are counted from its type, without making arguments, as the expression is
  // not evaluated. Factory and data count too, so ZorCreateTopPointXYZ has five.
  creation.Arguments = std::tuple_size_v<decltype(iGive(std::declval<In&>()))>;
  // iMake and iGive are copied into the call, because the lambdas given to Add are gone when it is
  // used. A negative argument with way 0 asks for the sound call. False means that the argument
  // has no such way, or that there is no such argument, and that nothing was created.
  creation.Call = [=](In& inputs, int argument, int way, const Creation::Look& look) {
    auto arguments = iGive(inputs);
    bool isThere = argument < 0 && way == 0;
    int place = 0;
    // The fold goes through the tuple from left to right and numbers its entries from 0; only the
    // one at the wanted place gets to Spoil. For ZorCreateTopPointXYZ argument 2 with way 0 turns
    // the x of 1 into NaN.
    std::apply([&](auto&... each) { ((isThere |= place++ == argument && Spoil(inputs, each, way)), ...); }, arguments);
    if (!isThere) return false;
    // The place of this line counts: after the arguments, before the creation.
    ResultKeeper keeper(inputs);
    auto* const made = std::apply(iMake, arguments);
    // The creation function has still met these bodies; from here on the operator has to do
    // without them.
    for (ZorBody* body : inputs.RemovedBeforeRun) inputs.Factory->Remove(body, 1);
    // The type of made picks the overload, for a finished body or for an operator. The arguments
    // live until this returns, so references into the tuple hold during the runs.
    Use(made, keeper, look);
    return true;
  };
  creations.push_back(creation);
}
// The lambda captures nothing, so local helpers used in it, such as hook, line or stranger, have
// to be static. The order in which the entries are made is not fixed. Where one depends on
// another, as a cell on its body, the tuple is written out instead.
#define GIVE(...) [](In& in) { return std::make_tuple(in.Factory, &in.Data, __VA_ARGS__); }
// For functions that begin with the data. Argument 0 is then the data, not the factory.
#define GIVE_WITHOUT_FACTORY(...) [](In& in) { return std::make_tuple(&in.Data, __VA_ARGS__); }

using Factory = ZorGeoFactory*;
using Data = ZorTopData*;
using Body = ZorBody*;

// Close adds the last side, so the first corner is not repeated at the end. The corners must lie
// in one plane, as MakeFace is told to accept nothing else.
TopoDS_Shape Polygon(const std::vector<gp_Pnt>& iCorners) {
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_Pnt& corner : iCorners) outline.Add(corner);
  outline.Close();
  return BRepBuilderAPI_MakeFace(outline.Wire(), true).Shape();
}
// Sides that coincide within 1e-6 are joined, so that neighbouring faces share an edge instead of
// each having its own.
TopoDS_Shape Sewn(const std::vector<TopoDS_Shape>& iFaces) {
  BRepBuilderAPI_Sewing sewing(1e-6);
  for (const TopoDS_Shape& face : iFaces) sewing.Add(face);
  sewing.Perform();
  return sewing.SewedShape();
}

void AddConstructions() {
  static const auto hook = [](In& in) { return in.Polyline({{0, 0, 0}, {20, 0, 0}, {20, 20, 0}}); };

  Add("ZorCreateTopPointXYZ", ZorCreateTopPointXYZ, GIVE(1., 2., 3.));
  Add("ZorCreateTopPointOnWire", ZorCreateTopPointOnWire, GIVE(hook(in), 5., in.Point(0, 0, 0), ZocTopPointLength));
  Add("ZorCreateTopPointsTgtOnWire", ZorCreateTopPointsTgtOnWire, GIVE(in.Ring(0, 5), ZorMathVector(1, 0, 0)));
  // Null is the sound value of the first body here. Its const type leads to the last Spoil
  // overload, which has null as its single way.
  Add("ZorCreateTopPointUV", ZorCreateTopPointUV, GIVE(static_cast<const ZorBody*>(nullptr), in.Floor(), 1., 2.));
  // The point lies on the band and the vector runs along the cylinder's axis, so it is tangent to
  // the surface there.
  Add("ZorCreateTopPointOnSurface", ZorCreateTopPointOnSurface, GIVE(in.Band(), ZorMathVector(0, 0, 1), 5., in.Point(10, 0, 5)));

  Add("ZorCreateTopLineFromPoints", ZorCreateTopLineFromPoints, GIVE(in.Point(0, 0, 0), in.Point(5, 0, 0)));
  Add("ZorCreateTopLineFromDirection", ZorCreateTopLineFromDirection, GIVE(in.Point(0, 0, 0), ZorMathVector(1, 0, 0), 5.));
  Add("ZorCreateTopLineTangentToWire", ZorCreateTopLineTangentToWire, GIVE(in.Point(5, 0, 0), in.Ring(0, 5), 5.));
  Add("ZorCreateTopLineAngledTangentToWire", ZorCreateTopLineAngledTangentToWire,
      GIVE(in.Point(5, 0, 0), in.Ring(0, 5), in.Floor(), 5., 0.5));
  Add("ZorCreateTopLineNormalToShell", ZorCreateTopLineNormalToShell, GIVE(in.Point(10, 0, 5), in.Band(), 5.));
  Add("ZorCreateTopInfiniteLineFromDirection", ZorCreateTopInfiniteLineFromDirection,
      GIVE(in.Point(0, 0, 0), ZorMathVector(1, 0, 0), static_cast<unsigned char>(0)));
  Add("ZorCreateTopLineOperatorFromPoints", ZorCreateTopLineOperatorFromPoints, GIVE(in.Point(0, 0, 0), in.Point(5, 0, 0)));
  Add(
      "ZorCreateTopLineOperatorFromDirection",
      [](Factory factory, Data data, Body point, ZorMathVector direction, double length, double start, Body support) {
        ZorTopLineOperator* const line = ZorCreateTopLineOperatorFromDirection(factory, data, point, direction, length);
        // Start limit and support come in as arguments of the wrapper, so they are spoiled in turn
        // like those of the creation function.
        if (line) line->SetStartLimit(start), line->SetSupport(support);
        return line;
      },
      GIVE(in.Point(0, 0, 0), ZorMathVector(1, 0, 0), 5., -2., in.Floor()));
  Add("ZorCreateTopLineOperatorTangentToWire", ZorCreateTopLineOperatorTangentToWire, GIVE(in.Point(5, 0, 0), in.Ring(0, 5), 5.));
  Add("ZorCreateTopLineOperatorAngledTangentToWire", ZorCreateTopLineOperatorAngledTangentToWire,
      GIVE(in.Point(5, 0, 0), in.Ring(0, 5), in.Floor(), 5., 0.5));
  Add("ZorCreateTopLineOperatorNormalToShell", ZorCreateTopLineOperatorNormalToShell, GIVE(in.Point(10, 0, 5), in.Band(), 5.));
  Add("ZorCreateTopLineInfiniteOperatorFromDirection", ZorCreateTopLineInfiniteOperatorFromDirection,
      GIVE(in.Point(0, 0, 0), ZorMathVector(1, 0, 0), static_cast<unsigned char>(0)));
  // The first ring begins at x = 15 and the second ends at x = -17, so they lie apart and have
  // common tangents.
  Add("ZorCreateTopLineTangentCrvCrvOperator", ZorCreateTopLineTangentCrvCrvOperator,
      GIVE(in.Ring(20, 5), in.Ring(-20, 3), in.Floor()));
  Add("ZorCreateTopLnTgtPtCrvOperator", ZorCreateTopLnTgtPtCrvOperator, GIVE(in.Point(0, 0, 0), in.Ring(20, 5), in.Floor()));

  Add("ZorCreateTopCircleCenterRadius", ZorCreateTopCircleCenterRadius, GIVE(in.Point(0, 0, 0), in.Floor(), 5.));
  // One line runs along x at z = 0, the other along y at z = 2, so they pass each other at a
  // distance of 2.
  Add("CreateTop3DCorner", CreateTop3DCorner,
      GIVE(in.Polyline({{0, 0, 0}, {20, 0, 0}}), in.Polyline({{0, 0, 2}, {0, 20, 2}}), 2.));
  Add("ZorCreateTopPlaneByLineAngularOperator", ZorCreateTopPlaneByLineAngularOperator,
      GIVE(in.Floor(), in.Polyline({{0, 0, 0}, {20, 0, 0}}), 1.));
  Add("ZorCreateTopHelix", ZorCreateTopHelix, GIVE(in.Polyline({{0, 0, 0}, {0, 0, 10}}), 1, in.Point(10, 0, 0), 0., 9., 5., 1));
  Add(
      "ZorCreateTopHelixOperator",
      [](Factory factory, Data data, Body line, int sense, Body origin, double start, double end, double pitch, int turn,
         double taper) {
        ZorTopHelixOperator* const helix = ZorCreateTopHelixOperator(factory, data, line, sense, origin, start, end, pitch, turn);
        if (helix) helix->SetTaperAngle(taper);
        return helix;
      },
      GIVE(in.Polyline({{0, 0, 0}, {0, 0, 10}}), 1, in.Point(10, 0, 0), 0., 9., 5., 1, 0.1));
  Add(
      "ZorCreateTopSpiralOperator",
      [](Factory factory, Data data, Body support, Body origin, ZorMathVector from, double radius, unsigned char sense,
         double angle, double pitch) {
        ZorTopSpiralOperator* const spiral = ZorCreateTopSpiralOperator(factory, data, support, origin, from, radius, sense);
        if (spiral) spiral->SetEndAngleAndPitch(angle, pitch);
        return spiral;
      },
      GIVE(in.Floor(), in.Point(0, 0, 0), ZorMathVector(1, 0, 0), 3., static_cast<unsigned char>(1), 9., 2.));
  Add(
      "ZorCreateTopSpiralOperator to a radius",
      [](Factory factory, Data data, Body support, Body origin, double angle, double radius, double pitch) {
        ZorTopSpiralOperator* const spiral = ZorCreateTopSpiralOperator(factory, data, support, origin, {1, 0, 0}, 3, 1);
        // The sound angle of 9 works as a switch: with it the spiral ends by radius and pitch. No
        // entry of BadNumbers is 9, so spoiling the angle leads to the other setter, with the
        // spoiled angle and the sound radius.
        if (spiral && angle != 9)
          spiral->SetEndAngleAndEndRadius(angle, radius);
        else if (spiral)
          spiral->SetEndRadiusAndPitch(radius, pitch);
        return spiral;
      },
      GIVE(in.Floor(), in.Point(0, 0, 0), 9., 8., 2.));

  // The count is that of the points; tangents and impositions may be fewer.
  using Points = std::vector<Body>;
  using Vectors = std::vector<ZorMathVector>;
  // Wraps any creation function with this signature. It is static because it is used under the
  // same name by several entries and holds nothing itself.
  static const auto spline = [](auto create) {
    return [create](Factory factory, Data data, Points points, Vectors tangents, Vectors curvatures, int imposition) {
      const std::vector<int> impositions(points.size(), imposition);
      // The engine gets only the number of points, so the other arrays must be just as long. With
      // three points, two tangents and one curvature the missing entries are default vectors, and
      // an emptied list of tangents is filled up in the same way.
      tangents.resize(points.size());
      curvatures.resize(points.size());
      return create(factory, data, static_cast<int>(points.size()), points.data(), tangents.data(), curvatures.data(),
                    impositions.data());
    };
  };
  // The same arguments serve the three creations that are wrapped by spline.
  const auto points = GIVE(Points({in.Point(0, 0, 0), in.Point(5, 5, 0), in.Point(10, 0, 0)}), Vectors({{0, 1, 0}, {1, 0, 0}}),
                           Vectors({{0, 0, 0.1}}), 2);
  Add("ZorCreateTopSpline", spline(ZorCreateTopSpline), points);
  Add("ZorCreateTopStableSpline", spline(ZorCreateTopStableSpline), points);
  Add(
      "ZorCreateTopSplineOperator on a plane",
      [](Factory factory, Data data, Points through, Vectors tangents, int imposition, Body support) {
        const std::vector<int> impositions(through.size(), imposition);
        // No curvatures are given for this one, but the array still needs an entry for each point.
        const Vectors none(through.size());
        tangents.resize(through.size());
        ZorTopSplineOperator* const made = ZorCreateTopSplineOperator(
            factory, data, static_cast<int>(through.size()), through.data(), tangents.data(), none.data(), impositions.data());
        if (made) made->SetSupport(support);
        return made;
      },
      GIVE(Points({in.Point(0, 0, 0), in.Point(5, 5, 0), in.Point(10, 0, 0)}), Vectors({{0, 1, 0}}), 2, in.Floor()));
  Add("ZorCreateTopStableSplineOperator", spline(ZorCreateTopStableSplineOperator), points);
  Add(
      "ZorCreateTopSplineOperator without points",
      [](Factory factory, Data data, Body first, Body last, bool hasPoints) {
        Body const through[] = {first, last};
        // hasPoints is spoiled as a number: way 0 makes it false, so the array is null while the
        // count stays 2. The other ways cast to true and repeat the sound call.
        return ZorCreateTopSplineOperator(factory, data, 2, hasPoints ? through : nullptr);
      },
      GIVE(in.Point(0, 0, 0), in.Point(9, 0, 0), true));

  // The plane and the two ends, which the six variants of ZorCreateTopPConic have in common.
  static const auto conic = [](In& in) { return std::make_tuple(in.Floor(), in.Point(0, 0, 0), in.Point(10, 0, 0)); };
  // Puts a variant's own arguments behind the common ones. Factory, data and the three common ones
  // take the places 0 to 4, so its own begin at 5.
  static const auto giveConic = [](auto more) {
    return [more](In& in) { return std::tuple_cat(std::make_tuple(in.Factory, &in.Data), conic(in), more(in)); };
  };
  using Vector = const ZorMathVector&;
  // The name stands for several overloads, from which the type of Add's parameter can't be
  // deduced; the cast picks one by its signature. Vectors taken by reference are bound to the
  // entries of the tuple.
  Add("ZorCreateTopPConic by tangents and a point",
      static_cast<Body (*)(Factory, Data, Body, Body, Body, Vector, Vector, Body)>(ZorCreateTopPConic),
      giveConic([](In& in) { return std::make_tuple(ZorMathVector(1, 1, 0), ZorMathVector(1, -1, 0), in.Point(5, 3, 0)); }));
  Add("ZorCreateTopPConic by tangents",
      static_cast<Body (*)(Factory, Data, Body, Body, Body, Vector, Vector, double)>(ZorCreateTopPConic),
      giveConic([](In&) { return std::make_tuple(ZorMathVector(1, 1, 0), ZorMathVector(1, -1, 0), 0.4); }));
  Add("ZorCreateTopPConic by an intersection",
      static_cast<Body (*)(Factory, Data, Body, Body, Body, Body, double)>(ZorCreateTopPConic),
      giveConic([](In& in) { return std::make_tuple(in.Point(5, 5, 0), 0.4); }));
  Add("ZorCreateTopPConic by an intersection and a point",
      static_cast<Body (*)(Factory, Data, Body, Body, Body, Body, Body)>(ZorCreateTopPConic),
      giveConic([](In& in) { return std::make_tuple(in.Point(5, 5, 0), in.Point(5, 2, 0)); }));
  Add("ZorCreateTopPConic by points",
      static_cast<Body (*)(Factory, Data, Body, Body, Body, Body, Body, Body)>(ZorCreateTopPConic),
      giveConic([](In& in) { return std::make_tuple(in.Point(2, 3, 0), in.Point(5, 4, 0), in.Point(8, 3, 0)); }));
  Add("ZorCreateTopPConic by points and a tangent",
      static_cast<Body (*)(Factory, Data, Body, Body, Body, Body, Body, Vector, int)>(ZorCreateTopPConic),
      giveConic([](In& in) { return std::make_tuple(in.Point(2, 3, 0), in.Point(5, 4, 0), ZorMathVector(1, 2, 0), 1); }));
}

void AddMeasures() {
  Add("ZorCreateComputePointOnWire", ZorCreateComputePointOnWire, GIVE(in.Ring(0, 5), 0.5));
  // The class is made with new in a wrapper. The last two constructor arguments are written in
  // there and so are not spoiled.
  Add(
      "ZorBodyFromLengthOnWire",
      [](Factory factory, Data data, ZorWire* wire, ZorVertex* vertex, double length) {
        return new ZorBodyFromLengthOnWire(factory, data, wire, vertex, length, ZorBodyFromLengthOnWire::LengthAbsolute, 1);
      },
      GIVE(static_cast<ZorWire*>(in.Ring(0, 5)->GetDomain(1)), In::First<ZorVertex>(in.Point(5, 0, 0)), 3.));
  Add(
      "ZorBodyFromLengthOnShell",
      [](Factory factory, Data data, Body shell, Body origin, ZorMathDirection direction, double length) {
        return new ZorBodyFromLengthOnShell(factory, data, shell, origin, direction, length,
                                            ZorBodyFromLengthOnShell::LengthAbsolute, 1);
      },
      GIVE(in.Band(), in.Point(10, 0, 5), ZorMathDirection(0, 1, 1), 3.));
  Add(
      "ZorLengthFromBodyOnWire",
      [](Factory factory, Data data, Body start, Body end, Body wire) {
        return new ZorLengthFromBodyOnWire(factory, data, start, end, wire, 1);
      },
      GIVE(in.Point(5, 0, 0), in.Point(0, 5, 0), in.Ring(0, 5)));
  // This function takes no data, so the tuple is written out, and argument 1 is already the first
  // of the two points.
  Add("CreateLengthFromBodyOnShell", CreateLengthFromBodyOnShell,
      [](In& in) { return std::make_tuple(in.Factory, in.Point(10, 0, 5), in.Point(0, 10, 20), in.Band(), 1); });
  Add("CreateGeodesicLinePtPt", CreateGeodesicLinePtPt, GIVE(in.Point(10, 0, 5), in.Point(0, 10, 20), in.Band()));
  Add(
      "ZorCreateGeodesicLinePtPt",
      [](Factory factory, Data data, Body start, Body end, Body support, double tolerance) {
        return With(ZorCreateGeodesicLinePtPt(factory, data, start, end, support),
                    [&](ZorTopGeodesicPtPt& way) { way.SetTolerance(tolerance); });
      },
      GIVE(in.Point(10, 0, 5), in.Point(0, 10, 20), in.Band(), 0.09));
  Add("ZorCreateTopGeodesicLineOperatorFromDirection", ZorCreateTopGeodesicLineOperatorFromDirection,
      GIVE(in.Band(), in.Point(10, 0, 5), ZorMathVector(0, 1, 1), 0., 10.));
  Add("ZorCreateTopPolarExtremumOperator", ZorCreateTopPolarExtremumOperator,
      GIVE(in.Ring(20, 5), in.Floor(), in.Point(0, 0, 0), ZorMathVector(1, 0, 0), AllPolarExtrema));

  using Distance = ZorDistanceBodyBody;
  const auto distance = [](auto create) {
    // The types of first and second are deduced, so bodies, cells and domains go through the same
    // wrapper. Type and mode come as int to be spoiled like counts: way 2 hands on 99, cast to the
    // enum.
    return [create](Factory factory, Data data, auto* first, auto* second, int type, int mode, double bound, ZorMathPoint place) {
      Distance* const made = create(factory, data, first, second, static_cast<Distance::ZorDistanceType>(type),
                                    static_cast<Distance::ZorDistanceMode>(mode), 1);
      if (made) made->SetDistanceUpperBound(bound), made->SetReferencePoint(place);
      return made;
    };
  };
  // An overloaded function can't be passed by its name. The generic lambda puts off the choice
  // until the types of the arguments are known.
  const auto full = distance([](auto... arguments) { return ZorCreateDistanceBodyBody(arguments...); });
  const auto light = distance([](auto... arguments) { return ZorCreateDistanceBodyBodyLight(arguments...); });
  const auto bodies = GIVE(in.Block(), in.Band(), 2, 2, 100., ZorMathPoint());
  // The first face of each body. Lists of cells count from 1.
  const auto cells = GIVE(in.Block()->GetCells(2)[1], in.Band()->GetCells(2)[1], 2, 2, 100., ZorMathPoint());
  const auto domains = GIVE(in.Block()->GetDomain(1), in.Band()->GetDomain(1), 2, 2, 100., ZorMathPoint());
  Add("ZorCreateDistanceBodyBody", full, bodies);
  Add("ZorCreateDistanceBodyBody of cells", full, cells);
  Add("ZorCreateDistanceBodyBody of domains", full, domains);
  Add("ZorCreateDistanceBodyBodyLight", light, bodies);
  Add("ZorCreateDistanceBodyBodyLight of cells", light, cells);
  Add("ZorCreateDistanceBodyBodyLight of domains", light, domains);
  Add("ZorCreateDistanceBodyBody, deviation", full, GIVE(in.Floor(), in.Band(), 0, 0, 1e30, ZorMathPoint()));

  const auto apart = [](auto create) {
    // Each side comes with its own factory and motion, so the two bodies may lie in different
    // containers.
    return [create](Data data, Factory factory, auto* first, ZorMathTransformation motion, Factory other, auto* second,
                    ZorMathTransformation otherMotion, double bound) {
      ZorDistanceBodyBody2* const made = create(data, factory, first, motion, other, second, otherMotion, 1);
      if (made) made->SetDistanceUpperBound(bound);
      return made;
    };
  };
  const auto fullApart = apart([](auto&&... arguments) { return ZorCreateDistanceBodyBody2(arguments...); });
  const auto lightApart = apart([](auto&&... arguments) { return ZorCreateDistanceBodyBody2Light(arguments...); });
  // The block ends at x = 30 and this box begins at x = 40, so they are 10 apart before any
  // motion, well below the bound of 100.
  static const auto stranger = [](In& in) { return ZorCreateBodyFromShape(in.Other, MakeBox({40, 0, 0}, {49, 9, 9})); };
  const auto strangers = GIVE_WITHOUT_FACTORY(in.Factory, in.Block(), ZorMathTransformation(), in.Other, stranger(in),
                                              ZorMathTransformation(), 100.);
  const auto strangeCells = GIVE_WITHOUT_FACTORY(in.Factory, in.Block()->GetCells(2)[1], ZorMathTransformation(), in.Other,
                                                 stranger(in)->GetCells(2)[1], ZorMathTransformation(), 100.);
  Add("ZorCreateDistanceBodyBody2", fullApart, strangers);
  Add("ZorCreateDistanceBodyBody2 of cells", fullApart, strangeCells);
  Add("ZorCreateDistanceBodyBody2Light", lightApart, strangers);
  Add(
      "ZorConvergePerDeviation",
      [](Factory factory, Data data, Body first, Body second, ZorMathPoint from, ZorMathPoint to, double step) {
        // The constructor takes factory and data last, while the tuples begin with them, so the
        // wrapper changes the order.
        auto* const made = new ZorConvergePerDeviation(first, second, from, to, factory, data);
        made->Set3DStepMax(step);
        return made;
      },
      GIVE(in.Floor(), in.Band(), ZorMathPoint(9, 1, 0), ZorMathPoint(9, 4, 3), 1000.));
  const auto thickness = [](auto create) {
    return [create](Factory factory, Data data, Body body, double sag, double longest) {
      auto* const made = create(factory, data, body);
      if (made) made->SetTessellationSettings(sag, longest);
      return made;
    };
  };
  Add("ZorCreateTopWallThickness3D", thickness(ZorCreateTopWallThickness3D), GIVE(in.Block(), 1., 20.));
  Add("ZorCreateTopWallThickness", thickness(ZorCreateTopWallThickness), GIVE(in.Block(), 1., 20.));
}

void AddConversions() {
  Add(
      "ZorCreateTopCrvToNurbsCrvOperator",
      [](Factory factory, Data data, Body body, ZorCell* cell, double tolerance) {
        ZorTopCrvToNurbsCrvOperator* const made = ZorCreateTopCrvToNurbsCrvOperator(factory, data, body, cell);
        if (made) made->Set3DOutputDimension(1), made->SetTolerance(tolerance);
        return made;
      },
      [](In& in) {
        // Body and cell must belong together. Calling Ring twice would give a cell of another
        // body.
        ZorBody* const ring = in.Ring(0, 5);
        return std::make_tuple(in.Factory, &in.Data, ring, ring->GetCells(1)[1], 0.01);
      });
  Add(
      "ZorCreateTopCrvToNurbsCrvOperator of edges",
      [](Factory factory, Data data, Body body, ZorListPtrZorEdge edges) {
        return ZorCreateTopCrvToNurbsCrvOperator(factory, data, body, &edges);
      },
      [](In& in) {
        ZorBody* const block = in.Block();
        return std::make_tuple(in.Factory, &in.Data, block, ZorListPtrZorEdge(In::First<ZorEdge>(block)));
      });
  Add(
      "ZorCreateTopSurToNurbsSurOperator",
      [](Factory factory, Data data, Body body, ZorCell* cell, double tolerance) {
        ZorTopSurToNurbsSurOperator* const made = ZorCreateTopSurToNurbsSurOperator(factory, data, body, cell);
        if (made) made->SetTolerance(tolerance);
        return made;
      },
      [](In& in) {
        ZorBody* const band = in.Band();
        return std::make_tuple(in.Factory, &in.Data, band, band->GetCells(2)[1], 0.01);
      });
  Add(
      "ZorCreateTopSurToNurbsSurOperator of faces",
      [](Factory factory, Data data, Body body, ZorListPtrZorFace faces) {
        return ZorCreateTopSurToNurbsSurOperator(factory, data, body, &faces);
      },
      [](In& in) {
        ZorBody* const block = in.Block();
        return std::make_tuple(in.Factory, &in.Data, block, block->GetCells<ZorFace>());
      });
  static const auto spline = [](In& in) {  // the band as a spline
    ZorBody* const band = in.Band();
    const std::unique_ptr<ZorTopSurToNurbsSurOperator> made(
        ZorCreateTopSurToNurbsSurOperator(in.Factory, &in.Data, band, band->GetCells(2)[1]));
    // This runs while the arguments are being made, before the keeper notes the tags. The spline
    // therefore counts as an input and is not removed as a result.
    made->Run();
    return made->GetResult();
  };
  Add("ZorCreateTopNupbsSurToGridOperator", ZorCreateTopNupbsSurToGridOperator, [](In& in) {
    ZorBody* const skin = spline(in);
    return std::make_tuple(in.Factory, &in.Data, skin, skin->GetCells(2)[1]);
  });
  Add(
      "ZorCreateTopGridToNupbsSurOperator",
      [](Factory factory, Data data, Body body, ZorCell* face, ZorMathPoint corner, bool hasGrid) {
        ZorMathGridOfPoints points;
        const ZorKnotVector *u = nullptr, *v = nullptr;
        // Reads the grid and the knots from the same face, so that the sound call writes what fits
        // it. A null argument or a false hasGrid skips the reading, and the creation function
        // below then meets the spoiled argument itself, with an empty grid and null knots.
        const auto reading = [&]() -> std::unique_ptr<ZorTopNupbsSurToGridOperator> {
          if (!factory || !data || !body || !face || !hasGrid) return nullptr;
          std::unique_ptr<ZorTopNupbsSurToGridOperator> made(ZorCreateTopNupbsSurToGridOperator(factory, data, body, face));
          if (made && made->Run() == 0) made->GetGridOfPoints(points), made->GetKnotVectors(u, v);
          return made;
        }();
        // Without knots no grid was read, and there is no point to replace. The sound corner (10,
        // 0, 0) is a corner of the band; a spoiled one has a bad y.
        if (u) points.SetPoint(0, 0, corner);
        // The knots u and v were handed out by the reading operator, which is declared earlier and
        // so outlives this one.
        const std::unique_ptr<ZorTopGridToNupbsSurOperator> writing(
            ZorCreateTopGridToNupbsSurOperator(factory, data, body, face, points, u, v));
        // The cast gives both returns the same type, which the lambda's deduced return type needs.
        if (!writing) return static_cast<Body>(nullptr);
        writing->Run();
        return writing->GetResult();
      },
      [](In& in) {
        ZorBody* const skin = spline(in);
        return std::make_tuple(in.Factory, &in.Data, skin, skin->GetCells(2)[1], ZorMathPoint(10, 0, 0), true);
      });

  Add(
      "ZorCreateTopConcatenateCrvOperator",
      [](Factory factory, Data data, Body wire, double tolerance) {
        ZorTopConcatenateCrvOperator* const made = ZorCreateTopConcatenateCrvOperator(factory, data, wire);
        if (made) made->SetTolerance(tolerance);
        return made;
      },
      GIVE(in.Polyline({{0, 0, 0}, {9, 0, 0}, {20, 0, 0}}), 0.01));
  // Two plates in the plane z = 0, 9 and 11 long, with the side at x = 9 in common. Sewing makes
  // that side a single edge, so the plates are neighbours in one body.
  static const auto twoFaces = [](In& in) {
    return in.BodyOf(
        Sewn({Polygon({{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}}), Polygon({{9, 0, 0}, {20, 0, 0}, {20, 9, 0}, {9, 9, 0}})}));
  };
  Add(
      "ZorCreateTopConcatenateSurOperator",
      [](Factory factory, Data data, Body skin, ZorCell* first, ZorCell* second, double tolerance, double angle) {
        ZorTopConcatenateSurOperator* const made = ZorCreateTopConcatenateSurOperator(factory, data, skin, first, second);
        if (made) made->SetTolerance(tolerance), made->SetMaxAngle(angle);
        return made;
      },
      [](In& in) {
        ZorBody* const skin = twoFaces(in);
        return std::make_tuple(in.Factory, &in.Data, skin, skin->GetCells(2)[1], skin->GetCells(2)[2], 0.01, 0.);
      });
  Add(
      "ZorCreateTopConcatenateSurOperator of lists",
      [](Factory factory, Data data, Body skin, ZorListPtrZorFace faces) {
        return ZorCreateTopConcatenateSurOperator(factory, data, skin, 1, &faces);
      },
      [](In& in) {
        ZorBody* const skin = twoFaces(in);
        return std::make_tuple(in.Factory, &in.Data, skin, skin->GetCells<ZorFace>());
      });
  // Both lines start at the origin and run in opposite directions, so together they lie on one
  // straight line.
  Add("ZorConcatenateEdgesForPointDir", ZorConcatenateEdgesForPointDir,
      GIVE(in.Floor(), in.Polyline({{0, 0, 0}, {9, 0, 0}}), in.Polyline({{0, 0, 0}, {-9, 0, 0}}), 0, 0));
  Add(
      "ZorCreateTopEdgePropagation",
      [](Factory factory, Data data, Body body, ZorEdge* start, ZorFace* face, short orientation, double tolerance) {
        return With(ZorCreateTopEdgePropagation(factory, data, body, start), [&](ZorTopEdgePropagation& made) {
          made.SetReferenceFace(face, orientation);
          made.SetTolerance(0, tolerance);
        });
      },
      [](In& in) {
        ZorBody* const body = in.Block();
        ZorFace* const face = In::First<ZorFace>(body);
        // The start edge is taken from the first boundary of the reference face, so edge, face and
        // body belong together.
        return std::make_tuple(in.Factory, &in.Data, body, static_cast<ZorEdge*>(face->GetBoundary(1)[1]), face,
                               static_cast<short>(1), 0.01);
      });
  Add(
      "ZorTopExtractEdge",
      [](Factory factory, Data data, ZorEdge* edge) { return new ZorTopExtractEdge(factory, data, edge, 1); },
      GIVE(In::First<ZorEdge>(in.Block())));
  Add(
      "ZorTopExtractFace",
      [](Factory factory, Data data, ZorFace* face) { return new ZorTopExtractFace(factory, data, face, 1); },
      GIVE(In::First<ZorFace>(in.Block())));
  Add(
      "ZorCreateDisconnectWireFromSetOfPlane",
      [](Factory factory, Data data, Body wire, Body shell, Body boundary, std::vector<Body> planes) {
        // The planes come as a vector of bodies, so that Spoil can empty it or spoil its first
        // body, and are put into the function's list type only here. The sound plane x = 0 cuts
        // the ring at (0, 5, 0) and (0, -5, 0).
        ZorListPtr<ZorIQelObject> list;
        for (ZorBody* plane : planes) list.Append(plane);
        return ZorCreateDisconnectWireFromSetOfPlane(factory, data, wire, shell, boundary, &list);
      },
      GIVE(in.Ring(0, 5), in.Floor(), in.Ring(0, 20),
           std::vector<Body>({in.BodyOf(BRepBuilderAPI_MakeFace(gp_Pln({}, gp::DX()), -50, 50, -50, 50).Shape())})));
}

void AddFlatForms() {
  Add("ZorCreateTopFrFShellUnfold", ZorCreateTopFrFShellUnfold, GIVE(in.Band()));
  Add(
      "ZorCreateTopFrFShellUnfoldTransfer",
      [](Factory factory, Data data, Body first, Body second, Body wire) {
        ZorListPtrZorFace none, neither;
        ZorBody* image = nullptr;
        const std::unique_ptr<ZorTopFrFShellUnfold> made(
            ZorCreateTopFrFShellUnfoldTransfer(factory, data, first, second, none, neither));
        // The transferred body comes back through image, not through GetResult. The wrapper
        // therefore runs the operator itself and returns the body, or null if there was no
        // operator.
        if (made) made->RunTransfer(wire, image, nullptr, 0);
        return image;
      },
      GIVE(in.Band(), in.Band(), in.Polyline({{10, 0, 5}, {10, 0, 20}})));
  Add(
      "ZorCreateTopShellExpansion",
      [](Factory factory, Data data, Body skin, ZorMathPoint origin, ZorMathVector way) {
        return With(ZorCreateTopShellExpansion(factory, data, skin), [&](ZorTopShellExpansion& made) {
          made.SetOriginOnReference(origin);
          made.SetReferenceVector(way);
        });
      },
      GIVE(in.Band(), ZorMathPoint(10, 0, 0), ZorMathVector(0, 0, 1)));

  static const auto line = [](In& in) { return in.Polyline({{0, 0, 0}, {50, 0, 0}}); };
  Add(
      "ZorCreateTopUnFoldedAeroOperator",
      [](Factory factory, Data data, Body skin, Body flat, Body wire, Body flatWire, Body point, double reach) {
        ZorTopUnFoldedAeroOperator* const made = ZorCreateTopUnFoldedAeroOperator(factory, data);
        // The setters need an operator; a null one goes on to Use, which shows nothing.
        if (!made) return made;
        // Supports and reference wires are set in pairs, the one on the band and its flat partner.
        // Both wires are 30 long, so lengths along them agree.
        made->SetSurfSupports(skin, flat);
        made->SetRefCurves(wire, flatWire);
        made->SetBodyToTransform(point);
        made->SetDistanceToProject(reach);
        return made;
      },
      GIVE(in.Band(), in.Floor(), in.Polyline({{10, 0, 0}, {10, 0, 30}}), in.Polyline({{0, 0, 0}, {30, 0, 0}}),
           in.Point(0, 10, 15), 1.));
  using Numbers = ZorRawColldouble;
  // A single angle, which goes with an empty list of abscissae in the sound calls.
  static const auto angle = [] {
    Numbers list;
    list.Append(0.5);
    return list;
  };
  Add(
      "ZorCreateTopCompensation",
      [](Factory factory, Data data, Body support, Body wire, Body body, Numbers angles, Numbers abscissae, int mode) {
        ZorTopCompensation* const made = ZorCreateTopCompensation(factory, data, support, wire);
        if (!made) return made;
        made->SetBodyToCompensate(body);
        made->SetAngleCompensation(angles, abscissae);
        made->SetApplyMode(mode);
        return made;
      },
      GIVE(in.Floor(), line(in), in.Polyline({{5, 5, 0}, {20, 10, 0}}), angle(), Numbers(), 1));
  Add(
      "ZorCreateCompensationAngleDefine, ZorCreateQelTransfo2DApply",
      [](Factory factory, Data data, Body support, Body wire, Numbers angles, Numbers abscissae, Body body) -> Body {
        // Runs a chain of three objects: the definition gives the transformation, and the
        // transformation is applied to the body.
        const std::unique_ptr<ZorCompensationAngleDefine> define(
            ZorCreateCompensationAngleDefine(factory, data, support, wire, angles, abscissae));
        if (define) define->Run();
        const std::unique_ptr<ZorCompensationAngle> transfo(define ? define->GetTransformation() : nullptr);
        // A missing definition hands on a null transformation instead of ending the call, so this
        // function meets it as well. Destruction runs in reverse order, so apply goes before the
        // transformation it was given.
        const std::unique_ptr<ZorQelTransfo2DApply> apply(ZorCreateQelTransfo2DApply(factory, data, transfo.get()));
        if (!apply) return nullptr;
        apply->SetBody(body);
        apply->SetApplyMode(1);
        apply->Run();
        return apply->GetResult();
      },
      GIVE(in.Floor(), line(in), angle(), Numbers(), in.Polyline({{5, 5, 0}, {20, 10, 0}})));
  Add("ZorCreateCompensationAngle", ZorCreateCompensationAngle,
      GIVE(static_cast<const ZorMathPlane*>(nullptr), in.Floor(), line(in), static_cast<ZorFrFCompositeCurveMapping*>(nullptr),
           static_cast<ZorLaw*>(nullptr)));
  // No data is taken here. The configuration is argument 1, and null is its only bad way.
  Add("ZorCreateQelTransfo2DDefineTools", ZorCreateQelTransfo2DDefineTools,
      [](In& in) { return std::make_tuple(in.Factory, static_cast<ZorSoftwareConfiguration*>(in.Newest)); });
  Add("ZorCreateProjectionWireWire", ZorCreateProjectionWireWire, GIVE(in.Polyline({{5, 9, 0}, {40, 9, 0}}), line(in)));
  const auto law = [](auto create) {
    // Returns null on each path, as the law carries a vertex over and makes no body. The look is
    // thus called once, with null.
    return [create](Factory factory, ZorSoftwareConfiguration* configuration, Body folded, Body flat, Body point) -> Body {
      const std::unique_ptr<ZorUnFoldedAeroReportLaw> made(create(factory, configuration, folded, flat));
      // The vertex below is built on the factory, so a null factory ends here, after the creation
      // function has had it.
      if (!made || !factory) return nullptr;
      ZorUnFoldedVertex place(factory);
      place.PointBody = point;
      ZorUnFoldedVertex* found = nullptr;
      made->ReportFDToFP(&place, found);
      const ZorOwnUnFoldedVertex carried(found);
      return nullptr;
    };
  };
  // The folded line runs along x and the flat one along y, both 50 long. The point lies on the
  // folded one, 10 from its start.
  const auto lines = [](In& in) {
    return std::make_tuple(in.Factory, static_cast<ZorSoftwareConfiguration*>(in.Newest), line(in),
                           in.Polyline({{0, 0, 0}, {0, 50, 0}}), in.Point(10, 0, 0));
  };
  Add("ZorCreateUnFoldedAeroGlobalReportLaw", law(ZorCreateUnFoldedAeroGlobalReportLaw), lines);
  Add("ZorCreateUnFoldedAeroIsotopologicalReportLaw", law(ZorCreateUnFoldedAeroIsotopologicalReportLaw), lines);
  Add("ZorCreateUnFoldedAeroMapping3DReportLaw", law(ZorCreateUnFoldedAeroMapping3DReportLaw), lines);
  Add("ZorCreateUnFoldedAeroCCVMapping3DReportLaw", law(ZorCreateUnFoldedAeroCCVMapping3DReportLaw), lines);
}

void AddOffsets() {
  Add(
      "ZorThickPlus",
      [](Data data, Body body, double offset, double deviation) {
        // A pointer from new is not null, so the setters follow without the test that creation
        // functions need.
        auto* const made = new ZorThickPlus(data, body);
        made->SetDefaultOffsetValue(offset);
        made->SetOffsetMixte(1, 0);
        made->SetDeviationAllowed(deviation);
        return made;
      },
      GIVE_WITHOUT_FACTORY(in.Block(), 2., 1.));
  Add(
      "ZorThickPlus with an own offset",
      [](Data data, Body body, double offset, ZorFace* face, double own) {
        auto* const made = new ZorThickPlus(data, body);
        made->SetDefaultOffsetValue(offset);
        // The default of 1 is set first, and this one face gets 2 as its own offset.
        made->Append(face, own);
        return made;
      },
      [](In& in) {
        ZorBody* const block = in.Block();
        return std::make_tuple(&in.Data, block, 1., In::First<ZorFace>(block), 2.);
      });
  Add(
      "ZorThickSurfacePlus",
      [](Data data, Body skin, double first, double second) { return new ZorThickSurfacePlus(data, skin, first, second); },
      GIVE_WITHOUT_FACTORY(in.Band(), 0., 2.));
  Add(
      "ZorCreateDynShellPlus",
      [](Data data, Body solid, double first, double second, ZorListPtrZorFace openings) {
        ZorShellOperatorPlus* const made = ZorCreateDynShellPlus(data, solid, first, second);
        if (made) made->AppendOpening(openings);
        return made;
      },
      [](In& in) {
        ZorBody* const block = in.Block();
        return std::make_tuple(&in.Data, block, -2., 0., ZorListPtrZorFace(In::First<ZorFace>(block)));
      });
  Add(
      "ZorRegul",
      [](Data data, Body body, double offset, double deviation, ZorFace* face, int diagnosis) {
        auto* const made = new ZorRegul(data, body);
        made->SetOffsetValue(offset);
        made->SetDeviationAllowed(deviation);
        made->SetProblemFace(face, diagnosis);
        return made;
      },
      [](In& in) {
        ZorBody* const band = in.Band();
        // The offset of 12 is larger than the band's radius of 10.
        return std::make_tuple(&in.Data, band, 12., 0., In::First<ZorFace>(band), 1);
      });
  Add(
      "ZorCreateTopHybridVariableOffset",
      [](Data data, Body base, Body varying, Body constant, double value, Body edge, double first, double last) {
        return With(ZorCreateTopHybridVariableOffset(data, base), [&](ZorHybridVariableOffsetOpe& made) {
          // The varying body is appended without a value, the constant one with its value of 3,
          // and the edge with 2 and 3 as its first and last value.
          made.AppendSubBody(varying, 1, {}, nullptr);
          made.AppendSubBody(constant, 1, {}, &value);
          made.AppendWireBody(edge, &first, &last);
        });
      },
      [](In& in) {
        const ZorBody* const block = in.Block();
        // Makes a skin from the block's faces at the given places. The senses go with the faces
        // entry by entry, and each is the opposite of the sense the face has in the volume's
        // shell.
        const auto skin = [&](const std::vector<ZorMathPoint>& middles) {
          const ZorDomain* const shell = In::First<ZorVolume>(block)->GetOwnDomains()[1];
          ZorListPtrZorFace faces;
          std::vector<short> senses;
          for (const ZorMathPoint& middle : middles) {
            faces.Append(In::Near<ZorFace>(block, middle));
            // Lists count from 1, so the index Size is the face appended just before.
            senses.push_back(static_cast<short>(-shell->GetOrientation(faces[faces.Size()])));
          }
          return ZorTopBuilder(in.Factory).CreateBody(faces, senses.data());
        };
        // The middles of the face at z = 10 and of the face at x = 30, which share an edge. The
        // base skin holds both, the varying body only the first and the constant body only the
        // second.
        const ZorMathPoint top(15, 10, 10), end(30, 10, 5);
        // The edge of the top face at x = 0, on the side away from the face at x = 30.
        ZorBody* const far =
            ZorTopBuilder(in.Factory).CreateBody(ZorListPtrZorCell(In::Near<ZorEdge>(block, ZorMathPoint(0, 10, 10))));
        return std::make_tuple(&in.Data, skin({top, end}), skin({top}), skin({end}), 3., far, 2., 3.);
      });
  // The steep part of a bent skin has grown by 2 when it was offset: the flat part's border must run on to the corner there.
  Add(
      "ZorCreateTopBorderDerivationCleaner",
      [](Data data, Body base, Body moved, ZorListPtrZorEdge hooks) {
        return ZorCreateTopBorderDerivationCleaner(data, base, moved, hooks);
      },
      [](In& in) {
        // A flat square and a slope that rises from z = 0 at x = 10 to z = 10 at x = 20, joined
        // along x = 10.
        ZorBody* const base = in.BodyOf(Sewn({Polygon({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}}),
                                              Polygon({{10, 0, 0}, {20, 0, 10}, {20, 10, 10}, {10, 10, 0}})}));
        // Both faces lie 1 higher, and the steep one now begins at y = -2. Its extra corner at
        // (10, 0, 1) splits its side at x = 10: from y = 0 to 10 it is shared with the flat face,
        // from -2 to 0 it stays free and is the hook.
        ZorBody* const moved = in.BodyOf(Sewn({Polygon({{0, 0, 1}, {10, 0, 1}, {10, 10, 1}, {0, 10, 1}}),
                                               Polygon({{10, -2, 1}, {20, -2, 11}, {20, 10, 11}, {10, 10, 1}, {10, 0, 1}})}));
        // The inputs hold the journal, so it is there for as long as the operator may read it
        // through Data.
        in.Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(in.Newest));
        const auto edge = [](ZorBody* body, const ZorMathPoint& place) { return In::Near<ZorEdge>(body, place); };
        const auto face = [](ZorBody* body, const ZorMathPoint& place) { return In::Near<ZorFace>(body, place); };
        const auto report = [&](const ZorQelJournal::Objects& from, ZorCell* to) {
          in.Journal->Report(ZorQelJournal::Creation, from, to);
        };
        ZorEdge *const flat = edge(base, {5, 0, 0}), *const steep = edge(base, {15, 0, 5}),
                       *const hook = edge(moved, {10, -1, 1});
        // The hook lies where the borders of the two faces have come apart, so it is reported as
        // made from both edges. The other reports have one source each.
        ZorQelJournal::Objects both(flat);
        both.Append(steep);
        report(face(base, {5, 5, 0}), face(moved, {5, 5, 1}));
        // The moved steep face runs from y = -2 to 10, so its middle is at y = 4 and no longer at
        // 5.
        report(face(base, {15, 5, 5}), face(moved, {15, 4, 6}));
        report(flat, edge(moved, {5, 0, 1}));
        report(steep, edge(moved, {15, -2, 6}));
        report(both, hook);
        // Data is replaced in place, so its address in the tuple leads to the journal with the
        // reports above.
        in.Data = ZorTopData(in.Newest, in.Journal);
        return std::make_tuple(&in.Data, base, moved, ZorListPtrZorEdge(hook));
      });
}

void AddDressUp() {
  const auto fillet = [](auto create) {
    return [create](Factory factory, Data data, Body body, double convex, double concave, double smallest) {
      auto* const made = create(factory, data, body, convex, concave);
      // Only engines that have this setter get the smallest radius. For the others the argument is
      // spoiled in turn too, but changes nothing.
      if constexpr (requires { made->SetMinRadiusForCheck(smallest); })
        if (made) made->SetMinRadiusForCheck(smallest);
      return made;
    };
  };
  const auto block = GIVE(in.Block(), 2., 2., 0.1);
  Add("ZorCreateTopAutoFillet", fillet([](auto... each) { return ZorCreateTopAutoFillet(each...); }), block);
  Add("ZorCreateTopVLXAutoFillet", fillet([](auto... each) { return ZorCreateTopVLXAutoFillet(each...); }), block);
  Add("ZorCreateTopMetaAutoFillet", fillet([](auto... each) { return ZorCreateTopMetaAutoFillet(each...); }), block);
  Add("ZorCreateTopFilletAssistant", fillet([](auto... each) { return ZorCreateTopFilletAssistant(each...); }), block);
  const auto draft = [](auto create) {
    return [create](Factory factory, Data data, Body body, double angle, ZorMathDirection pull, int mode, Body parting) {
      auto* const made = create(factory, data, body, angle, pull, static_cast<ZorTopAutoDraft::ZorAutoDraftMode>(mode));
      if (made) made->SetPartingBody(parting);
      return made;
    };
  };
  // The parting plane at 5 lies halfway up the block of 10, so it crosses the four side walls.
  const auto parted = GIVE(in.Block(), 5., ZorMathDirection(0, 0, 1), 1, in.Floor(5));
  Add("ZorCreateTopAutoDraft", draft(ZorCreateTopAutoDraft), parted);
  Add("ZorCreateTopVLXAutoDraft", draft(ZorCreateTopVLXAutoDraft), parted);

  // Whatever creates an engine of that kind. Some take more arguments.
  const auto rounding = [](auto create) {
    return [create](Factory factory, Data data, Body body, ZorListPtrZorEdge edges, double radius, auto... more) {
      // The ribbon points to the radius beside it, so the pair is placed on the heap first, with
      // an empty ribbon, and the ribbon is made when the radius has its final address. The pair
      // destroys its second member first, the ribbon before the radius.
      auto parts = std::make_shared<std::pair<ZorDynFilletRadius, std::unique_ptr<ZorDynEdgeFilletRibbon>>>(radius, nullptr);
      parts->second = std::make_unique<ZorDynEdgeFilletRibbon>(edges, ZorListPtr<ZorDynFilletRadius>(&parts->first), 1);
      // The engine is given a plain pointer to the ribbon. WithParts keeps the pair until the
      // engine has been deleted.
      return WithParts::Make(create(factory, data, body, more...), parts, [&](auto& made) { made.Append(parts->second.get()); });
    };
  };
  const auto bevelling = [](auto create) {
    return [create](Factory factory, Data data, Body body, ZorListPtrZorEdge edges, double length, auto... more) {
      // The ribbon takes the length itself, so there is no second part to keep beside it.
      const auto ribbon = std::make_shared<ZorDynChamferRibbon>(edges, length);
      return WithParts::Make(create(factory, data, body, more...), ribbon, [&](auto& made) { made.Append(ribbon.get()); });
    };
  };
  const auto leaning = [](auto create) {
    return [create](Factory factory, Data data, Body body, ZorListPtrZorFace faces, double degrees, ZorMathVector pull, int type,
                    Body neutral, auto... more) {
      struct Parts {
        ZorDynDraftAngle Angle;
        // Points to the Angle of the same object. A copied Parts would still point into the first
        // one, so it is built in place by new and only its pointer is shared.
        ZorDynDraftRibbon Ribbon{ZorListPtr<ZorDynDraftAngle>(&Angle)};
        std::optional<ZorDynDraftDomain> Domain = {};
      };
      const std::shared_ptr<Parts> parts(new Parts{{faces, degrees}});
      // The domain needs the arguments of the call and the address of the finished ribbon, so it
      // is filled in afterwards; until then the optional is empty.
      parts->Domain.emplace(pull, ZorListPtr<ZorDynDraftRibbon>(&parts->Ribbon), type, neutral);
      return WithParts::Make(create(factory, data, body, 0, more...), parts, [&](auto& made) { made.Add(&*parts->Domain); });
    };
  };
  // What comes as more ends up at the back of the tuple, and the wrapper passes it to the creation
  // function behind the body. For smoothEdge the short 0 is argument 5 and is spoiled like the
  // rest.
  static const auto edge = [](In& in, auto... more) {
    ZorBody* const body = in.Block();
    return std::make_tuple(in.Factory, &in.Data, body, ZorListPtrZorEdge(In::First<ZorEdge>(body)), 2., more...);
  };
  // The face at (0, 10, 5) is the wall at x = 0, which stands parallel to the pull along z.
  static const auto wall = [](In& in, auto... more) {
    ZorBody* const body = in.Block();
    return std::make_tuple(in.Factory, &in.Data, body, ZorListPtrZorFace(In::Near<ZorFace>(body, {0, 10, 5})), 2.,
                           ZorMathVector(0, 0, 1), static_cast<int>(ZorDynDraftDomain::Neutral), in.Floor(), more...);
  };
  const auto plainEdge = [](In& in) { return edge(in); };
  const auto smoothEdge = [](In& in) { return edge(in, static_cast<short>(0)); };
  Add("ZorCreateDynAdvancedFillet", rounding(ZorCreateDynAdvancedFillet), plainEdge);
  Add("CreateAdvancedFillet", rounding(CreateAdvancedFillet), smoothEdge);
  Add("ZorCreateAdvancedDynFillet", rounding(ZorCreateAdvancedDynFillet), smoothEdge);
  Add("ZorCreateDynAdvancedChamfer", bevelling(ZorCreateDynAdvancedChamfer), plainEdge);
  Add("CreateAdvancedChamfer", bevelling(CreateAdvancedChamfer), smoothEdge);
  Add("ZorCreateDynAdvancedDraft", leaning(ZorCreateDynAdvancedDraft), [](In& in) { return wall(in); });
  // The short and the 0.5 follow the fixed 0 that leaning puts behind the body.
  Add("CreateAdvancedDraft", leaning(CreateAdvancedDraft), [](In& in) { return wall(in, static_cast<short>(0), 0.5); });

  // A bar of 100 along x whose roof falls from z = 30 at y = -20 to z = 20 at y = 20. The cut
  // takes out x = 40 to 60 above z = 15 and leaves two walls that face each other. At y = 0 they
  // reach from 15 to 25, so the points at z = 22 used below lie on them.
  static const auto house = [](In& in) {
    const auto outline = BRepBuilderAPI_MakePolygon({0, -20, 0}, {0, 20, 0}, {0, 20, 20}, {0, -20, 30}, true).Wire();
    const TopoDS_Shape whole = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline, true).Face(), gp_Vec(100, 0, 0)).Shape();
    return in.BodyOf(Cut(whole, MakeBox({40, -30, 15}, {60, 30, 50})));
  };
  Add(
      "ZorCreateTopGapFill",
      [](Factory factory, Data data, Body body, ZorFace* first, ZorFace* second, Body parting) {
        ZorTopGapFill* const made = ZorCreateTopGapFill(factory, data, body, first, second);
        // Null is the sound value here, so the setter is called with null in the sound call too.
        if (made) made->SetPartingElement(parting);
        return made;
      },
      [](In& in) {
        ZorBody* const body = house(in);
        return std::make_tuple(in.Factory, &in.Data, body, In::Near<ZorFace>(body, {40, 0, 22}),
                               In::Near<ZorFace>(body, {60, 0, 22}), static_cast<Body>(nullptr));
      });
  // The parting body comes before the two faces here, so the faces are arguments 4 and 5, while
  // for ZorCreateTopGapFill they are 3 and 4.
  Add("ZorTopGapFillFunctionTqv", ZorTopGapFillFunctionTqv, [](In& in) {
    ZorBody* const body = house(in);
    return std::make_tuple(in.Factory, &in.Data, body, static_cast<Body>(nullptr), In::Near<ZorFace>(body, {40, 0, 22}),
                           In::Near<ZorFace>(body, {60, 0, 22}));
  });
}

}  // namespace

// The table is filled by the first call and not changed afterwards, so the reference and the order
// of the creations hold for later calls.
const std::vector<Creation>& GetAllCreations() {
  if (creations.empty()) {
    AddConstructions();
    AddMeasures();
    AddConversions();
    AddFlatForms();
    AddOffsets();
    AddDressUp();
  }
  return creations;
}

// The names end with a null pointer, and the array itself must not be null. A creation is chosen
// if its name contains one of them, and comes only once even if several fit: "ZorCreateTopPConic"
// finds six. The result holds copies in the order of the table.
std::vector<Creation> FindCreations(const char* const* iNames) {
  std::vector<Creation> found;
  std::ranges::copy_if(GetAllCreations(), std::back_inserter(found), [&](const Creation& creation) {
    // If the first entry is already the end, no name was given and each creation is chosen.
    bool isChosen = !*iNames;
    for (const char* const* name = iNames; *name; name++) isChosen |= creation.Name.find(*name) != std::string::npos;
    return isChosen;
  });
  return found;
}
