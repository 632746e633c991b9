#pragma once

#include <BOPAlgo_PaveFiller.hxx>
#include <BOPAlgo_Splitter.hxx>
#include <BOPDS_DS.hxx>
#include <BOPDS_Iterator.hxx>
#include <BOPDS_Tools.hxx>
#include <BOPTools_AlgoTools.hxx>
#include <IntTools_Context.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <functional>
#include <utility>
#include <vector>

#include "engine/EngineProgress.h"

// Tells of edges or faces, and faces of the other side, that they have no place in common but on the face's own edges. Where they
// run beside each other at a small angle the engine takes seconds to find that out.
using MeetAtEdgesOnly = std::function<bool(const TopoDS_Shape& iCell, const TopoDS_Shape& iFace)>;

class MeetingFinder : public BOPAlgo_PaveFiller {
 public:
  explicit MeetingFinder(MeetAtEdgesOnly iMeetAtEdges) : _MeetAtEdges(std::move(iMeetAtEdges)) {}

 protected:
  void PerformEF(const Message_ProgressRange& iRange) override {
    DropThoseApart(TopAbs_EDGE);
    BOPAlgo_PaveFiller::PerformEF(iRange);
  }
  void PerformFF(const Message_ProgressRange& iRange) override {
    DropThoseApart(TopAbs_FACE);
    BOPAlgo_PaveFiller::PerformFF(iRange);
  }

 private:
  void DropThoseApart(TopAbs_ShapeEnum iKind) {  // of such cells and faces
    if (!_MeetAtEdges) return;
    BOPDS_VectorOfPair& pairs = Pairs::Of(*myIterator)(BOPDS_Tools::TypeToInteger(iKind, TopAbs_FACE));
    BOPDS_VectorOfPair others;
    for (const BOPDS_Pair& pair : pairs) {
      int cell = 0, face = 0;
      pair.Indices(cell, face);
      if (myDS->Shape(face).ShapeType() != TopAbs_FACE) std::swap(cell, face);
      if (!_MeetAtEdges(myDS->Shape(cell), myDS->Shape(face))) others.Append(pair);
    }
    pairs = others;
  }
  struct Pairs : BOPDS_Iterator {  // whose boxes meet
    static BOPDS_VectorOfVectorOfPair& Of(BOPDS_Iterator& ioIterator) { return ioIterator.*(&Pairs::myLists); }
  };
  MeetAtEdgesOnly _MeetAtEdges;
};

// The engine looks whether borders of the pieces cross beside their common ends, which takes longer than all the rest where these
// are long free curves. The pieces are judged when they are sewn in.
class QuickSplitter : public BOPAlgo_Splitter {
 protected:
  void PostTreat(const Message_ProgressRange&) override {
    constexpr double widest = 0.05;
    TopTools_IndexedMapOfShape given;  // stay as they are
    for (const TopTools_ListOfShape* const shapes : {&myArguments, &myTools})
      for (const TopoDS_Shape& shape : *shapes) TopExp::MapShapes(shape, given);
    BOPTools_AlgoTools::CorrectPointOnCurve(myShape, given, widest, false);
    BOPTools_AlgoTools::CorrectShapeTolerances(myShape, given, false);
  }
};

// Shapes cut by others, with the pieces turned as what they come from.
class ShapeSplitting {
 public:
  ShapeSplitting(const TopTools_ListOfShape& iArguments, const TopTools_ListOfShape& iTools, double iTolerance,
                 MeetAtEdgesOnly iMeetAtEdges = {})
      : _Meetings(std::move(iMeetAtEdges)), _Context(new IntTools_Context) {
    TopTools_ListOfShape all = iArguments;
    for (const TopoDS_Shape& tool : iTools) all.Append(tool);
    _Meetings.SetArguments(all);
    _Meetings.SetFuzzyValue(iTolerance);
    _Meetings.SetNonDestructive(true);
    _Meetings.Perform(EngineProgress());
    _Splitter.SetArguments(iArguments);
    _Splitter.SetTools(iTools);
    _Splitter.PerformWithFiller(_Meetings, EngineProgress());
  }
  bool IsDone() const { return !_Meetings.HasErrors() && !_Splitter.HasErrors(); }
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
  MeetingFinder _Meetings;
  QuickSplitter _Splitter;
  Handle(IntTools_Context) _Context;
};
