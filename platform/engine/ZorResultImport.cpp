/*
 * Brings the engine's result of an operation into the program's own bodies and journals where its
 * cells come from. ImportResult first has Check compare the raw shape with the caller's
 * expectation, then divides, tightens and imports it. HistoryReport needs the finished import,
 * because it finds the new cells through it: Collect links each to the inputs it replaces or was
 * made from, and Write turns the links into journal entries.
 */
#include <BRepBndLib.hxx>
#include <BRepGProp_Domain.hxx>
#include <BRepGProp_Face.hxx>
#include <BRepGProp_Vinert.hxx>
#include <Bnd_Box.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopoDS.hxx>

#include "engine/TightCorners.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeImport.h"
#include "engine/ZorShapeParts.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorQelJournal.h"

namespace {

// The default argument is evaluated at the call, so the error carries the place of the check that
// failed, not of this function.
[[noreturn]] void RaiseWrongResult(const std::source_location& iPlace = std::source_location::current()) {
  ZorRaise<ZorTopOpIntError>({ZorErrors::TopOpIntAllTopo, iPlace});
}

using SignedShapes = std::vector<std::pair<TopoDS_Shape, int>>;

// Volumes of the shapes' solids, each with its sign. Faces that cancel out have no share, so they are not measured.
struct VolumeSum {
  double Value = 0;
  double Uncertainty = 0;  // of the engine's integration, which errs most on spline faces
};
// The map ignores orientation, so both sides of a shared face meet in one entry. A face between
// two solids of one shape gets 1 - 1 = 0, as does a face common to a result and a body that is
// subtracted from it. Shapes without solids measure 0.
VolumeSum MeasureSum(const SignedShapes& iShapes) {
  TopTools_DataMapOfShapeInteger uses;  // signed: how often the face looks outwards
  std::vector<TopoDS_Face> faces;
  for (const auto& [shape, sign] : iShapes)
    for (TopExp_Explorer solid(shape, TopAbs_SOLID); solid.More(); solid.Next())
      for (TopExp_Explorer face(solid.Current(), TopAbs_FACE); face.More(); face.Next()) {
        if (!uses.IsBound(face.Current())) {
          uses.Bind(face.Current(), 0);
          // Stored forward because the orientation is already in the sign of its use count.
          faces.push_back(TopoDS::Face(face.Current().Oriented(TopAbs_FORWARD)));
        }
        uses.ChangeFind(face.Current()) += face.Current().Orientation() == TopAbs_REVERSED ? -sign : sign;
      }
  std::erase_if(faces, [&](const TopoDS_Face& iFace) { return uses.Find(iFace) == 0; });

  Bnd_Box box;
  for (const TopoDS_Face& face : faces) BRepBndLib::Add(face, box, false);
  VolumeSum sum;
  // Nothing is left when all faces cancel, and a void box has no corners to take the centre from.
  if (box.IsVoid()) return sum;
  // Each face contributes the volume between itself and this point. Over a closed boundary the
  // point drops out of the sum, but a near one keeps the shares, and with them the uncertainty,
  // small.
  const gp_Pnt centre((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
  for (const TopoDS_Face& face : faces) {
    BRepGProp_Face integrand(face);
    BRepGProp_Domain domain(face);
    const double share = uses.Find(face) * BRepGProp_Vinert(integrand, domain, centre).Mass();
    sum.Value += share;
    // Sizes are added without sign, so errors cannot cancel. A unit cube has six shares of 1/6,
    // hence a volume of 1 with an uncertainty of 0.01.
    sum.Uncertainty += 0.01 * std::abs(share);
  }
  return sum;
}

void Check(const TopoDS_Shape& iResult, const ResultExpectation& iExpectation) {
  constexpr TopAbs_ShapeEnum kinds[] = {TopAbs_VERTEX, TopAbs_WIRE, TopAbs_SHELL, TopAbs_SOLID};
  for (const TopoDS_Shape& part : PartsOf(iResult)) {
    // A lone edge passes for a wire and a lone face for a shell, so that kinds can be indexed by
    // dimension, 0 to 3. A negative dimension skips the comparison.
    const TopAbs_ShapeEnum kind = part.ShapeType() == TopAbs_EDGE   ? TopAbs_WIRE
                                  : part.ShapeType() == TopAbs_FACE ? TopAbs_SHELL
                                                                    : part.ShapeType();
    if (iExpectation.Dimension >= 0 && kind != kinds[iExpectation.Dimension]) RaiseWrongResult();
  }
  if (iExpectation.ClosedShells && HasFreeEdges(iResult)) RaiseWrongResult();
  // Passes when the uncertain range touches the allowed one: 100 give or take 1 satisfies a lower
  // bound of 100.5 but not one of 102.
  const auto isBetween = [](const VolumeSum& iVolume, double iLow, double iHigh) {
    return iVolume.Value + iVolume.Uncertainty >= iLow && iVolume.Value - iVolume.Uncertainty <= iHigh;
  };
  // Bounds of 1e300 either way mean no limit, and then the costly measuring is skipped.
  if (iExpectation.LowestVolume > -1e300 || iExpectation.HighestVolume < 1e300)
    if (!isBetween(MeasureSum({{iResult, 1}}), iExpectation.LowestVolume, iExpectation.HighestVolume)) RaiseWrongResult();
  // The difference is measured as one sum, not as two volumes, so faces that both bodies share add
  // no uncertainty.
  for (const ZorBody* larger : iExpectation.NotLargerThan)
    if (!isBetween(MeasureSum({{iResult, 1}, {ShapeOf(larger), -1}}), -1e300, 0)) RaiseWrongResult();
  for (const ZorBody* smaller : iExpectation.NotSmallerThan)
    if (!isBetween(MeasureSum({{iResult, 1}, {ShapeOf(smaller), -1}}), 0, 1e300)) RaiseWrongResult();
  // The rest and the result must add up to nothing. If a body of 10 enters with -1 and a removed
  // piece of 2 with +1, a result of 8 gives 0.
  if (!iExpectation.Rest.empty()) {
    SignedShapes all = iExpectation.Rest;
    all.emplace_back(iResult, 1);
    if (!isBetween(MeasureSum(all), 0, 0)) RaiseWrongResult();
  }
}

// Writes down where the cells of a result come from. The engine's history has holes: they are filled from the geometry that new
// cells share with old ones, then from the cells around them.
class HistoryReport {
 public:
  HistoryReport(const std::vector<ZorBody*>& iInputs, const ShapeHistory& iHistory, const ZorBody* iResult,
                ZorShapeImport& ioImport)
      : _Result(iResult), _Import(ioImport) {
    for (const ZorBody* input : iInputs) AddInput(input);
    // Marks where the cells of the inputs end; cells of tools and single cells follow and are
    // never reported as deleted. A cell in both groups counts with the inputs, which came first.
    _ChangingInputs = _Inputs.size();
    for (const ZorBody* tool : iHistory.Tools) AddInput(tool);
    for (ZorCell* cell : iHistory.Single) AddInput(cell);
  }

  void Collect(const ShapeHistory& iHistory, const DividedShape& iDivided) {
    for (ZorCell* input : _Inputs) {
      // An input that is still there has not been changed, whatever the engine says.
      const bool isKept = _Result && _Result->Contains(input);
      if (!isKept) Follow(input, iHistory.Modified, iDivided, _Successors);
      Follow(input, iHistory.Generated, iDivided, _Creators);
    }
    if (!_Result) return;
    // Faces go first, then edges, then vertices, because Complete derives a cell's origins from
    // those one dimension above.
    for (const int dimension : {2, 1, 0})
      for (ZorCell* cell : _Result->GetCells(dimension))
        if (!_IsInput.contains(cell)) Complete(cell);
  }

  void Write(ZorQelJournalList* ioJournal) const {
    std::unordered_map<const ZorCell*, bool> isReplaced;
    if (_Result)
      for (const int dimension : {2, 1, 0})
        for (ZorCell* cell : _Result->GetCells(dimension)) {
          const Origins replaced = Find(_Successors, cell);
          for (const ZorCell* origin : replaced) isReplaced[origin] = true;
          // A face that two inputs have in common is merged; an edge or vertex stands for each that it replaces.
          const bool isCommon = replaced.size() > 1 && cell->GetDimension() == 2;
          if (!replaced.empty())
            ioJournal->Report(isCommon ? ZorQelJournal::Merge : ZorQelJournal::Modification, ToObjects(replaced),
                              ToObjects({cell}));
          else if (!_IsInput.contains(cell))
            ioJournal->ReportCreation(ToObjects(Find(_Creators, cell)), cell);
        }
    // An input is gone only if it is neither in the result nor replaced by a cell there.
    for (ZorCell* input : std::span(_Inputs).first(_ChangingInputs))
      if (!(_Result && _Result->Contains(input)) && !isReplaced.contains(input)) ioJournal->ReportDeletion(ToObjects({input}));
  }

 private:
  using Origins = std::vector<ZorCell*>;
  using Links = std::unordered_map<const ZorCell*, Origins>;  // asked by cell, never walked

  void AddInput(const ZorBody* iBody) {
    for (const int dimension : {2, 1, 0})
      for (ZorCell* cell : iBody->GetCells(dimension)) AddInput(cell);
  }
  void AddInput(ZorCell* iCell) {
    if (_IsInput.emplace(iCell, true).second) _Inputs.push_back(iCell);
  }
  static void AddOnce(ZorCell* iCell, Origins& ioOrigins) {
    if (std::ranges::find(ioOrigins, iCell) == ioOrigins.end()) ioOrigins.push_back(iCell);
  }
  // Returns an empty list without adding an entry, since Complete takes the mere presence of an
  // entry as an answer.
  static Origins Find(const Links& iLinks, const ZorCell* iCell) {
    const auto found = iLinks.find(iCell);
    return found == iLinks.end() ? Origins() : found->second;
  }
  static ZorQelJournal::Objects ToObjects(const Origins& iCells) {
    ZorQelJournal::Objects objects;
    for (ZorCell* cell : iCells) objects.Append(cell);
    return objects;
  }

  // Asks the engine's history about one input and links the cells that its images became after
  // division. Pieces without an imported cell are passed over, and a cell never becomes its own
  // origin.
  template <class Question>
  void Follow(ZorCell* iInput, const Question& iQuestion, const DividedShape& iDivided, Links& ioLinks) {
    if (!iQuestion) return;
    TopTools_ListOfShape images, pieces;
    iQuestion(ShapeOf(iInput), images);
    for (const TopoDS_Shape& image : images) iDivided.Pieces(image, pieces);
    for (const TopoDS_Shape& piece : pieces)
      if (ZorCell* const cell = _Import.Find(piece); cell && cell != iInput) AddOnce(iInput, ioLinks[cell]);
  }

  // What stands for a cell of the result among the inputs: itself, what it replaces, else what it was made from.
  Origins OriginsOf(ZorCell* iCell) const {
    if (_IsInput.contains(iCell)) return {iCell};
    const Origins replaced = Find(_Successors, iCell);
    return replaced.empty() ? Find(_Creators, iCell) : replaced;
  }

  // Tries the sources from best to weakest: the engine's replacement, a known cell on the same
  // geometry that has left the result, the engine's creators, and last the origins of the
  // neighbours.
  void Complete(ZorCell* iNew) {
    if (_Successors.contains(iNew)) return;
    if (ZorCell* const known = _Import.FindKnownUnder(iNew); known && !_Result->Contains(known)) {
      _Successors[iNew] = {known};
      return;
    }
    if (_Creators.contains(iNew)) return;
    Origins around;
    for (const ZorCellUse& use : iNew->GetBounded(_Result))
      if (use.Cell->GetDimension() == iNew->GetDimension() + 1)
        for (ZorCell* origin : OriginsOf(use.Cell)) AddOnce(origin, around);
    // An edge tells more than the faces beside it.
    Origins telling = around;
    // Filters a copy, as erasing moves the elements that the inner search still reads. A face goes
    // only if an edge among the origins bounds it; other faces stay.
    std::erase_if(telling, [&](const ZorCell* face) {
      return face->GetDimension() == 2 && std::ranges::any_of(around, [&](const ZorCell* edge) {
               return edge->GetDimension() == 1 &&
                      static_cast<const ZorEdge*>(edge)->GetSide(static_cast<const ZorFace*>(face)) != 0;
             });
    });
    _Creators[iNew] = telling;
  }

  // Null when the result is empty; then no cells are completed and the inputs count as deleted.
  const ZorBody* _Result;
  ZorShapeImport& _Import;
  std::vector<ZorCell*> _Inputs;  // those of the tools last
  std::size_t _ChangingInputs;
  std::unordered_map<const ZorCell*, bool> _IsInput;
  // Both lead from a new cell back to inputs: those it replaces, and those it was made from.
  Links _Successors, _Creators;
};

}  // namespace

// Returns null for an empty result, which is an error unless the expectation allows it. Inputs and
// tools are made known before the import, so that their cells can be recognised in the shape.
// Without a journal no history is gathered, and Keep comes last, after everything that may raise.
ZorBody* ImportResult(ZorGeoFactory* iFactory, const TopoDS_Shape& iResult, const std::vector<ZorBody*>& iInputs,
                      const ShapeHistory& iHistory, const ResultExpectation& iExpectation, ZorQelJournalList* ioJournal) {
  ZorBody* body = nullptr;
  CallEngine("result of an operation", [&] {
    const bool isEmpty = PartsOf(iResult).empty();
    if (isEmpty && !iExpectation.AllowsEmpty) RaiseWrongResult();
    Check(iResult, iExpectation);
    const DividedShape divided = DivideClosed(iResult);
    ZorShapeImport import(iFactory);
    for (const ZorBody* input : iInputs) import.AddKnownBody(input);
    for (const ZorBody* tool : iHistory.Tools) import.AddKnownBody(tool);
    if (!isEmpty) {
      if (divided.Shape.IsNull()) RaiseWrongResult();
      TightenCorners(divided.Shape, [&](const TopoDS_Vertex& vertex) { return import.Find(vertex) != nullptr; });
      body = import.ImportBody(divided.Shape);
    }
    if (ioJournal) {
      HistoryReport report(iInputs, iHistory, body, import);
      report.Collect(iHistory, divided);
      report.Write(ioJournal);
    }
    import.Keep();
  });
  return body;
}
