#pragma once

#include <vector>

#include "topology/ZorBody.h"

// Cells, each with the sign it has in its domain. ZorOrientedCells<ZorEdge>(wireBody) takes those of all domains of their
// dimension in a body, in order.
template <class T>
struct ZorOrientedCells {
  ZorOrientedCells() = default;
  explicit ZorOrientedCells(const ZorBody* iBody) {
    for (int i = 1; iBody && i <= iBody->GetNumberOfDomains(); i++) {
      const ZorDomain* const domain = iBody->GetDomain(i);
      if (domain->GetDimension() != ZorDimensionOf<T>) continue;
      for (const ZorDomain::Entry& entry : domain->GetEntries()) Append(static_cast<T*>(entry.Cell.Get()), entry.Orientation);
    }
  }
  void Append(T* iCell, short iOrientation) {
    Cells.Append(iCell);
    Orientations.push_back(iOrientation);
  }
  void Append(const ZorOrientedCells& iOther) {
    Cells.Append(iOther.Cells);
    Orientations.insert(Orientations.end(), iOther.Orientations.begin(), iOther.Orientations.end());
  }
  ZorListPtr<T> Cells;
  std::vector<short> Orientations;
};
