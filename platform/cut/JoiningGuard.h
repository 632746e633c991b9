#pragma once

#include <BRep_CurveRepresentation.hxx>
#include <BRep_ListOfCurveRepresentation.hxx>
#include <BRep_TEdge.hxx>
#include <Geom2d_Curve.hxx>
#include <memory>
#include <vector>

#include "system/ZorExport.h"

class TopoDS_Shape;

// While it lives, the engine's joining of faces (ShapeUpgrade_UnifySameDomain) of the shape raises a Standard_Failure where it
// would look for ever for the next edge of a border. That happens on some round faces. When the joining fails, the edges have the
// curves that they had before, of which the engine has taken some by then: the shape is good for another try.
class ZorPlatformAPI JoiningGuard {
 public:
  explicit JoiningGuard(const TopoDS_Shape& ioShape);
  JoiningGuard(const JoiningGuard&) = delete;
  JoiningGuard& operator=(const JoiningGuard&) = delete;
  ~JoiningGuard();

 private:
  struct Replaced {
    Handle(BRep_CurveRepresentation) Place;
    Handle(Geom2d_Curve) Old[2], Counted[2];
  };
  struct Edge {
    Handle(BRep_TEdge) Cell;
    BRep_ListOfCurveRepresentation Curves;
  };
  const int _Exceptions;  // on their way when it began
  std::shared_ptr<long> _CopiesLeft;
  std::vector<Edge> _Edges;
  std::vector<Replaced> _Replaced;
};
