#pragma once

#include <vector>

#include "topology/ZorBody.h"

// The cells of all domains of their dimension in a body, in order, each with its sign there. ZorOrientedCells<ZorEdge>(wireBody).
template <class T>
struct ZorOrientedCells {
  explicit ZorOrientedCells(const ZorBody* iBody) {
    for (int i = 1; iBody && i <= iBody->GetNumberOfDomains(); i++) {
      const ZorDomain* const domain = iBody->GetDomain(i);
      if (domain->GetDimension() != ZorDimensionOf<T>) continue;
      for (const ZorDomain::Entry& entry : domain->GetEntries()) {
        Cells.Append(static_cast<T*>(entry.Cell.Get()));
        Orientations.push_back(entry.Orientation);
      }
    }
  }
  ZorListPtr<T> Cells;
  std::vector<short> Orientations;
};
