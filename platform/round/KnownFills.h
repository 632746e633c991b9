#pragma once

#include <deque>
#include <vector>

#include "fill/RingFill.h"

// Strips that wait for others are made again in each round, until these are there, and what fills a ring between them takes
// longer than all the rest: what was filled last is kept.
class KnownFills {
 public:
  RingFill Fill(const std::vector<RingSide>& iSides, double iRadius);

 private:
  struct Known {
    std::vector<RingSide> Sides;
    double Radius;
    RingFill Made;
  };
  std::deque<Known> _Known;
};
