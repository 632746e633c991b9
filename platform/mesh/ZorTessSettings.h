#pragma once

#include <functional>

#include "math/ZorMathConstants.h"
#include "math/ZorMathPoint.h"
#include "system/ZorExport.h"

// How fine a mesh has to be. Every setting holds everywhere, also the longest edge on flat faces; ZorMathInfinite leaves one out.
class ZorPlatformAPI ZorTessSettings {
 public:
  // Sag: largest distance between mesh and geometry; below the length resolution of the model it counts as that. Step: longest
  // edge. Angle: largest turn of the normal, or of a curve's tangent, along an edge of the mesh (radians). With kind 1 the next
  // two numbers are the least number of lines across each face in u and in v, borders included; other kinds ignore them.
  ZorTessSettings(float iSag, float iStep, float iAngle, int iKind = 0, int iLinesU = 2, int iLinesV = 3,
                  const char* iCaller = "");

  double GetSag() const { return _Sag; }
  double GetStep() const { return _Step; }
  double GetAngle() const { return _Angle; }
  double GetStepMin() const { return _StepMin; }                          // edges shorter than this are not divided
  double GetSag1D() const { return _Sag1D > 0 ? _Sag1D : _Sag; }          // along the edges of the model
  int GetLeastLines(int iDirection) const { return _Lines[iDirection]; }  // 0 u, 1 v

  void SetStepMin(float iStepMin) { _StepMin = iStepMin; }
  void SetSag1D(float iSag) { _Sag1D = iSag; }
  // Edges may be longer than the step where this answers more for their middle: a mesh that is fine near some places only. It
  // must not rise faster than the way between two points, and is asked from several threads. Of lengths above `iEnough` any will
  // do for a longer one.
  using StepAt = std::function<double(const ZorMathPoint& iPlace, double iEnough)>;
  void SetStepAt(StepAt iStepAt) { _StepAt = std::move(iStepAt); }
  const StepAt& GetStepAt() const { return _StepAt; }
  void SetDoctor(int) {}  // accepted; the mesh is always sound
  void SetTypeSortie(int) {}

  // Bounds for angles that callers compute.
  static double GetDefaultMaxAngleMin() { return ZorPI / 180; }
  static double GetDefaultMaxAngleMax() { return ZorPIBY2; }

 private:
  double _Sag, _Step, _Angle, _StepMin = 0, _Sag1D = 0;
  int _Lines[2] = {2, 2};
  StepAt _StepAt;
};
