#pragma once

#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"

// As a body brings it: without closed faces.
inline TopoDS_Shape Divide(const TopoDS_Shape& iSolid) {
  const TestFactory factory = MakeFactory();
  return ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), iSolid));
}
