#pragma once

#include <optional>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "curves/ZorSurfacesGridConcatenate.h"
#include "topology/ZorBody.h"

// Where an edge runs along a face's surface: on a line of constant u or v.
struct ZorIsoSide {
  bool IsConstantU;
  double Constant;  // the parameter that stays
  double Pace;      // mm for each unit of it
  short Sense;      // of the other one from the edge's start to its end
};
// None when it runs across, by more than the tolerance in space.
std::optional<ZorIsoSide> ZorFindIsoSide(const ZorFace* iFace, const ZorEdge* iEdge, double iTolerance);

// A rectangle of patches. All faces of a patch lie on one surface.
struct ZorFaceGroup {
  int Columns = 0;
  std::vector<ZorSurfacesGridConcatenate::Cell> Cells;  // row by row
  std::vector<std::vector<ZorFace*>> Faces;             // of each cell
};

struct ZorFaceGridStart {
  const ZorFace* Face = nullptr;  // null: the first one
  bool IsSwapped = false;         // its v runs along the rows
};

// Lays the faces out on a grid, as they meet along the sides of their surfaces, and cuts it into rectangles, whose patches end
// together at the outer sides. None when a common edge is no such side or a face can't be reached over them.
ZorBrindleTested std::optional<std::vector<ZorFaceGroup>> ZorArrangeFacesInGrid(const ZorBody* iBody,
                                                                                const ZorListPtrZorFace& iFaces,
                                                                                double iTolerance,
                                                                                const ZorFaceGridStart& iStart = {});
