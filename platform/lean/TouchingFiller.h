#pragma once

#include <BOPAlgo_PaveFiller.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <map>

#include "lean/CellBounds.h"
#include "system/ZorExport.h"

// Intersects shapes for an operation of the engine, but for pairs that have nothing to find and much to look for: faces that only
// touch at a common edge or vertex, where the search may have no end, and cells that stay apart though the boxes round them meet.
// Nor does it look for lines between faces whose borders tell all that these have in common. Edges get their curves on splines
// without a search all over these, which takes most of the time otherwise. It has errors where a new edge has no curve on its
// face: operations would crash.
class ZorPlatformAPI TouchingFiller : public BOPAlgo_PaveFiller {
 public:
  bool Intersect(const TopTools_ListOfShape& iArguments, const TopTools_ListOfShape& iTools);  // which stay as they are

 protected:
  void PerformInternal(const Message_ProgressRange& iRange) override;
  void PerformEF(const Message_ProgressRange& iRange) override;
  void PerformFF(const Message_ProgressRange& iRange) override;

 private:
  bool IntersectCells(const Message_ProgressRange& iRange);
  template <class Visit>
  void VisitEdgesOnFaces(const Visit& iVisit) const;  // that have no curve there yet
  void DrawOnSplines() const;
  bool CompleteCurves() const;
  void KnowBordersOnFaces() const;
  struct CommonBorders {
    int Parts, Pieces;  // the first hang together each; the second are of edges
  };
  CommonBorders FindCommonBorders(int iFace, int iOther) const;
  bool MeetAtBorders(int iFace, int iOther) const;
  bool LieSideBySide(int iFace, int iOther) const;
  bool OnlyTouch(int iFace, int iOther) const;
  bool MayMeet(int iEdge, int iFace);
  bool StayApart(int iCell, int iOther);
  std::map<int, CellBounds> _Bounds;  // of cells that have been asked for
};

// Intersects a shape with lines on its faces. Where the face is known, a line meets nothing but that and its borders: others may
// run so close to it that the engine looks for their common points without end.
class LinesFiller : public BOPAlgo_PaveFiller {
 public:
  void AddLine(const TopoDS_Edge& iLine, const TopoDS_Face& iFace) { _Faces.Bind(iLine, iFace); }

 protected:
  void PerformEE(const Message_ProgressRange& iRange) override;
  void PerformEF(const Message_ProgressRange& iRange) override;

 private:
  void LeaveOut(TopAbs_ShapeEnum iKind);  // edges with others that have nothing to do with them
  bool IsElsewhere(const TopoDS_Shape& iLine, const TopoDS_Shape& iCell) const;
  TopTools_DataMapOfShapeShape _Faces;
};
