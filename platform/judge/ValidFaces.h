#pragma once

#include <TopoDS_Shape.hxx>
#include <string>
#include <unordered_set>
#include <vector>

#include "system/ZorExport.h"

// Remembers valid faces by all that makes them so, to the last pole and tolerance: the engine changes cells without telling.
class ZorPlatformAPI ValidFaces {
 public:
  std::vector<TopoDS_Shape> FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces);

 private:
  std::unordered_set<std::string> _Contents;
};
