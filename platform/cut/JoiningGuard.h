#pragma once

#include <BRep_CurveRepresentation.hxx>
#include <Geom2d_Curve.hxx>
#include <memory>
#include <vector>

#include "system/ZorExport.h"

class TopoDS_Shape;

// While it lives, the engine's joining of faces (ShapeUpgrade_UnifySameDomain) of the shape raises a Standard_Failure where it
// would look for ever for the next edge of a border. That happens on some round faces.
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
  std::shared_ptr<long> _CopiesLeft;
  std::vector<Replaced> _Replaced;
};
