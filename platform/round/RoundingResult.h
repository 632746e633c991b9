#pragma once

#include "round/RoundingView.h"

RoundedSolid MakeResult(const RoundingView& iView);

struct RoundingRest {
  int Edges = 0;      // of those asked for: stayed sharp in the middle, or a quarter from an end
  double Length = 0;  // of all sharp edges
};
RoundingRest FindRest(const RoundingView& iView);
double FindAskedRest(const RoundingView& iView);  // the length of edges asked for that are still there, and sharp
