#pragma once

#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <optional>
#include <vector>

#include "judge/RidgeZone.h"

// What the judgements of several results for one solid have in common: most faces of one come again with the next.
struct FilletMemory {
  std::optional<RidgeZone> Edges;         // where the skin may change
  std::vector<MeshedSkin::Place> Places;  // all over the skin before
  std::vector<int> CoveredBy;             // a face of a result, for each place; 0 for none
  TopTools_IndexedMapOfShape Faces;       // of results
  TopTools_MapOfShape Sound;              // those without a fault of their own
};
