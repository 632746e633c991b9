#pragma once

#include <TopTools_IndexedMapOfShape.hxx>
#include <functional>

#include "cut/TrimSew.h"

// A tool that reaches beyond the border that it is meant to have is cut before it is sewn.
class ToolTrimmer {
 public:
  ToolTrimmer(const TopoDS_Shape& iTarget, const TopoDS_Shape& iTool, double iTolerance);
  const TopoDS_Shape& GetTool() const { return _Tool; }

  // Both answer false, and change nothing, when the tool doesn't fall apart as wanted.

  // Along lines that the tool lies left of, as it does of its own border. Where they leave off, the faces beside the replaced
  // ones cut it.
  bool CutAlong(const std::vector<TopoDS_Edge>& iOutline, const std::vector<TopoDS_Shape>& iReplaced);
  // Where some of its faces, the caps, meet the target. What hangs together with the other faces stays.
  bool CutCaps(const std::vector<TopoDS_Shape>& iCaps);

  std::vector<TopoDS_Shape> ImagesOf(const TopoDS_Shape& iCell) const;  // of a cell of the caller's tool in the cut one
  void Translate(TrimSewResult& ioResult) const;                        // what is said of the cut tool, to the caller's

 private:
  using Images = std::function<std::vector<TopoDS_Shape>(const TopoDS_Shape&)>;
  bool CutAlong(const std::vector<TopoDS_Edge>& iOutline, const std::vector<TopoDS_Face>& iNeighbours, const gp_Pnt& iInside);
  std::vector<TopoDS_Face> FindNeighbours(const std::vector<TopoDS_Edge>& iOutline,
                                          const std::vector<TopoDS_Shape>& iReplaced) const;
  void Take(const std::vector<TopoDS_Shape>& iFaces, const Images& iImages);

  TopoDS_Shape _Target, _Tool;
  double _Tolerance;
  TopTools_IndexedMapOfShape _Cells;  // of the caller's tool
  std::vector<std::vector<TopoDS_Shape>> _Images;
};
