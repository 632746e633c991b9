/*
 * Splits shapes as the engine's splitter does, but turns unusable results into errors. Split sets
 * the options and calls Build, which intersects with a TouchingFiller, builds with a
 * CheckedBuilder and then compares the corners of the result with the inputs. The checked builder
 * looks for missing curves on curved faces before the engine's closing step.
 */
#include "lean/SoundSplitter.h"

#include <BOPAlgo_Alerts.hxx>
#include <BOPAlgo_Splitter.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <utility>
#include <vector>

#include "engine/EngineProgress.h"
#include "engine/TightCorners.h"
#include "lean/TouchingFiller.h"

namespace {

// Planes need none.
bool LacksCurves(const TopoDS_Shape& iShape) {
  for (TopExp_Explorer each(iShape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (BRepAdaptor_Surface(face, false).GetType() == GeomAbs_Plane) continue;
    double first, last;
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      if (BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), face, first, last).IsNull()) return true;
  }
  return false;
}

class CheckedBuilder : public BOPAlgo_Splitter {
 public:
  using BOPAlgo_Splitter::BOPAlgo_Splitter;

 protected:
  // The check has to come first: once it adds the error, the base's step is left out.
  void PostTreat(const Message_ProgressRange& iRange) override {
    if (LacksCurves(myShape))
      AddError(new BOPAlgo_AlertBuilderFailed);
    else
      BOPAlgo_Splitter::PostTreat(iRange);
  }
};

}  // namespace

void SoundSplitter::Build(const Message_ProgressRange& iRange) {
  NotDone();
  Clear();
  // A filler that was handed in already holds the intersections and is used as it is.
  if (myIsIntersectionNeeded) {
    TouchingFiller* const filler = new TouchingFiller;  // it goes with this one, too
    filler->SetFuzzyValue(myFuzzyValue);
    delete std::exchange(myDSFiller, filler);
    if (!filler->Intersect(myArguments, myTools)) {
      AddError(new BOPAlgo_AlertIntersectionFailed);
      return;
    }
  }
  CheckedBuilder* const builder = new CheckedBuilder(myAllocator);
  builder->SetArguments(myArguments);
  builder->SetTools(myTools);
  myBuilder = builder;  // it goes with this one
  BuildResult(iRange);
  // Lets the corners that the inputs brought along be told from those that the cut made.
  TopTools_IndexedMapOfShape old;
  for (const TopTools_ListOfShape* const some : {&myArguments, &myTools})
    for (const TopoDS_Shape& shape : *some) TopExp::MapShapes(shape, TopAbs_VERTEX, old);
  TightenCorners(myShape, [&](const TopoDS_Vertex& vertex) { return old.Contains(vertex); });
  std::vector<TopoDS_Shape> before(myArguments.begin(), myArguments.end());
  before.insert(before.end(), myTools.begin(), myTools.end());
  // This error can come after the result was built, so being done isn't enough and Split asks for
  // errors too.
  if (HasMeltedCorners(myShape, before)) AddError(new BOPAlgo_AlertBuilderFailed);
}

bool SoundSplitter::Split(const TopTools_ListOfShape& iArguments, const TopTools_ListOfShape& iTools) {
  SetArguments(iArguments);
  SetTools(iTools);
  SetNonDestructive(true);
  SetCheckInverted(false);  // solids look outwards
  Build(EngineProgress());
  return IsDone() && !HasErrors();
}
