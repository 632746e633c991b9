#pragma once

#include <TopoDS_Shape.hxx>
#include <ostream>
#include <string>
#include <vector>

// A machined part of the shared models, with the figures that come with it.
struct PartModel {
  std::string Name;
  int Faces, Edges, Vertices;
  double Volume, Area;  // mm3, mm2, to six digits
  double Low[3], High[3];
};
inline void PrintTo(const PartModel& iModel, std::ostream* ioStream) { *ioStream << iModel.Name; }
const std::vector<PartModel>& PartModels();

// Reads the part from the folder that BRINDLE_MODELS names, else from beside the project. Null when there is none:
// tests then skip and say so.
TopoDS_Shape ReadPart(const std::string& iName);

TopoDS_Shape ReadStepFile(const std::string& iPath);  // null when it can't be read
bool WriteStepFile(const TopoDS_Shape& iShape, const std::string& iPath);
