#pragma once

#include <TopoDS_Face.hxx>
#include <unordered_set>
#include <vector>

#include "judge/PlainBorders.h"
#include "system/ZorExport.h"

// Remembers what was found out about sound faces: those that are sewn in come again and again on their way to the result, and
// several ask the same of them.
class ZorPlatformAPI KnownFaces {
 public:
  std::vector<TopoDS_Shape> FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces);
  bool IsPlain(const TopoDS_Shape& iFace);                  // valid for certain, which takes a small part of the time to tell
  bool StaysInFile(const TopoDS_Shape& iFace);              // see FileCheck.h
  bool HasAnyMesh(const TopoDS_Face& iFace, double iSize);  // see MeshCheck.h

 private:
  using Marks = std::unordered_set<FaceMark, FaceMark::Hash>;
  Marks _Valid, _Kept, _Covered;
  KnownBorders _Borders;
};
