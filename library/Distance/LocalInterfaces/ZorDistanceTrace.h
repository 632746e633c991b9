#pragma once

#include <cstdio>
#include <optional>

#include "math/ZorMathPoint.h"
#include "mesh/ZorCldPolygon.h"
#include "stream/ZorQelOutput.h"
#include "system/ZorEnvironment.h"

// Lines between the parts of what is told.
inline constexpr char Rule[] = "======================================================\n";
inline constexpr char ShortRule[] = "-----------------------------------------\n";

// What the distance operators tell the modeller's output on every run. While nobody reads that, it costs nothing: clocks aren't
// asked either.
class ZorDistanceTimer {
 public:
  ZorDistanceTimer() {
    if (!ZorQelOutput::GetOut().IsSilent()) _Timer.emplace();
  }
  void Tell(const char* iStep) const {  // names are padded to one width
    if (!_Timer) return;
    ZorQelOutput::GetOut() << "  CPU CPU CPU > " << iStep << " computation is iCPU : " << _Timer->GetCpu()
                           << " s \t, Elapsed : " << _Timer->GetElapsed() << " s \n";
  }

 private:
  std::optional<ZorTimer> _Timer;
};

// Of a mesh in which more than two triangles meet in an edge.
inline void ZorTellNonManifold(const ZorCldPolygon& iMesh) {
  ZorQelOutput& output = ZorQelOutput::GetOut();
  if (!output.IsSilent() && !iMesh.IsManifold()) output << "MESH is NON MANIFOLD\n";
}

// With all its digits.
inline void ZorTellNumber(double iNumber) {
  if (ZorQelOutput::GetOut().IsSilent()) return;
  char text[40];
  std::snprintf(text, sizeof text, "%.20g", iNumber);
  ZorQelOutput::GetOut() << text;
}
inline void ZorTellReferencePoint(const ZorMathPoint& iPoint) {
  ZorQelOutput& output = ZorQelOutput::GetOut();
  output << "ZorDistanceBodyBodyImpl::SetReferencePoint() - (";
  ZorTellNumber(iPoint.X);
  output << " ";
  ZorTellNumber(iPoint.Y);
  output << " ";
  ZorTellNumber(iPoint.Z);
  output << ")\n";
}
inline bool ZorTellsMore() { return !ZorQelOutput::GetOut().IsSilent() && ZorQelDebugAvailable(); }
inline void ZorTellDistance(const char* iOperator, double iDistance) {
  if (!ZorTellsMore()) return;
  ZorQelOutput::GetOut() << iOperator << " returned Distance=";
  ZorTellNumber(iDistance);
  ZorQelOutput::GetOut() << "\n";
}
