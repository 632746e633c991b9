#pragma once

#include "round/RoundingView.h"

// Slots that narrow towards a face, so that the ball has no room beside one edge for the strip of the other.
std::vector<Strait> FindStraits(const RoundingView& iView);
