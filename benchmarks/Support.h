#pragma once

// What benchmarks share: solids to measure, and the time that work takes.

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <STEPControl_Reader.hxx>
#include <algorithm>
#include <chrono>
#include <cstdio>

// A square plate of 8 mm with as many rows of holes, each 10 mm wide.
inline TopoDS_Shape DrilledPlate(int iRows) {
  TopTools_ListOfShape plate, holes;
  plate.Append(BRepPrimAPI_MakeBox(16 * iRows, 16 * iRows, 8).Shape());
  for (int x = 0; x < iRows; x++)
    for (int y = 0; y < iRows; y++)
      holes.Append(BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(16 * x + 8, 16 * y + 8, -1), gp::DZ()), 5, 10).Shape());
  BRepAlgoAPI_Cut cut;
  cut.SetArguments(plate);
  cut.SetTools(holes);
  cut.Build();
  return cut.Shape();
}

inline TopoDS_Shape ReadStep(const char* iFile) {
  STEPControl_Reader reader;
  if (reader.ReadFile(iFile) == IFSelect_RetDone && reader.TransferRoots()) return reader.OneShape();
  std::fprintf(stderr, "%s can't be read\n", iFile);
  return {};
}

// Measures the STEP files of a command line. 1, for main to answer, when one can't be read.
template <class Measure>
int MeasureFiles(int iCount, char** iArguments, const Measure& iMeasure) {
  for (int file = 1; file < iCount; file++) {
    const TopoDS_Shape part = ReadStep(iArguments[file]);
    if (part.IsNull()) return 1;
    iMeasure(iArguments[file], part);
  }
  return 0;
}

// The shortest of some runs, in milliseconds.
template <class Work>
double TimeOf(int iRuns, const Work& iWork) {
  double best = 1e300;
  for (int run = 0; run < iRuns; run++) {
    const auto start = std::chrono::steady_clock::now();
    iWork();
    best = std::min(best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  return best;
}
