#pragma once

#include <BOPTools_AlgoTools.hxx>
#include <BRepAlgoAPI_Splitter.hxx>
#include <IntTools_Context.hxx>
#include <vector>

#include "engine/EngineProgress.h"

// Shapes cut by others, with the pieces turned as what they come from.
class ShapeSplitting {
 public:
  ShapeSplitting(const TopTools_ListOfShape& iArguments, const TopTools_ListOfShape& iTools, double iTolerance)
      : _Context(new IntTools_Context) {
    _Splitter.SetArguments(iArguments);
    _Splitter.SetTools(iTools);
    _Splitter.SetFuzzyValue(iTolerance);
    _Splitter.SetNonDestructive(true);
    _Splitter.Build(EngineProgress());
  }
  bool IsDone() const { return !_Splitter.HasErrors(); }
  std::vector<TopoDS_Shape> PiecesOf(const TopoDS_Shape& iShape) {
    const TopTools_ListOfShape& images = _Splitter.Modified(iShape);
    if (images.IsEmpty()) return {iShape};
    std::vector<TopoDS_Shape> pieces;
    for (const TopoDS_Shape& image : images) {
      const bool isTurned = iShape.ShapeType() != TopAbs_VERTEX &&
                            BOPTools_AlgoTools::IsSplitToReverse(image.Oriented(TopAbs_FORWARD), iShape, _Context);
      pieces.push_back(image.Oriented(isTurned ? TopAbs_REVERSED : TopAbs_FORWARD));
    }
    return pieces;
  }

 private:
  BRepAlgoAPI_Splitter _Splitter;
  Handle(IntTools_Context) _Context;
};
