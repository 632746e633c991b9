#pragma once

#include <TopoDS_Compound.hxx>
#include <vector>

#include "engine/ZorEngineAccess.h"

// The faces of a body, by whether another body may reach them. The engine takes time for every face that it is given.
struct NearFaces {
  NearFaces(const ZorBody* iBody, const ZorBody* iOther, double iReach);
  std::vector<TopoDS_Shape> Near, Away;
};

TopoDS_Compound CompoundOf(const std::vector<TopoDS_Shape>& iShapes);
