/*
 * Sorts the triangles of a polyhedron into a voxel grid, so that they can be looked up by cell
 * instead of by a walk through the whole mesh. Both New methods let SortIntoGrid build the grid
 * content first and then wrap polyhedron and content into one object. The oriented kind also
 * stores a box and two transformations, may leave triangles out, and adds no margin to the
 * polyhedron's box.
 */
#include "AutoBase/ZorAutoBasePolyhedronInGrid.h"

namespace {

std::unique_ptr<ZorAutoBaseVoxelGridContent> SortIntoGrid(ZorTopOracle* iOracle, const ZorAutoBaseStaticPolyhedron* iPolyhedron,
                                                          double iMargin, const double (&iSizes)[3],
                                                          const ZorRawCollint* iExcludedTriangles) {
  if (!iPolyhedron) {
    ZorQelnull();
    return nullptr;
  }
  ZorMathBox box = iPolyhedron->GetBox();
  box.Inflate(iMargin);
  const auto builder = ZorAutoBaseVoxelGridBuilder::New(iOracle, box, iSizes[0], iSizes[1], iSizes[2]);
  if (!builder) return nullptr;

  const int count = iPolyhedron->GetNumberOfTriangles();
  // Triangle numbers start at 1, so slot 0 stays unused. Excluded numbers outside 1 to count are
  // ignored.
  std::vector<bool> isExcluded(static_cast<std::size_t>(count) + 1, false);
  if (iExcludedTriangles)
    for (const int triangle : *iExcludedTriangles)
      if (triangle >= 1 && triangle <= count) isExcluded[static_cast<std::size_t>(triangle)] = true;
  for (int triangle = 1; triangle <= count; ++triangle) {
    if (isExcluded[static_cast<std::size_t>(triangle)]) continue;
    int vertices[3];
    iPolyhedron->GetTriangle(triangle, vertices);
    // The triangle goes in under its number in the polyhedron, so what the grid returns can be
    // passed to GetTriangle.
    builder->AddTriangle(iPolyhedron->GetVertexPosition(vertices[0]), iPolyhedron->GetVertexPosition(vertices[1]),
                         iPolyhedron->GetVertexPosition(vertices[2]), triangle);
  }
  return builder->DetachContent();
}

}  // namespace

std::unique_ptr<ZorAutoBasePolyhedronInGrid> ZorAutoBasePolyhedronInGrid::New(
    ZorTopOracle* iOracle, std::unique_ptr<ZorAutoBaseStaticPolyhedron>&& ioPolyhedron, double iSizeX, double iSizeY,
    double iSizeZ) {
  // The polyhedron is moved from only after the content exists, so on failure the caller still
  // owns it.
  auto content = SortIntoGrid(iOracle, ioPolyhedron.get(), 0.1, {iSizeX, iSizeY, iSizeZ}, nullptr);
  if (!content) return nullptr;
  return std::unique_ptr<ZorAutoBasePolyhedronInGrid>(
      new ZorAutoBasePolyhedronInGrid(iOracle, std::move(ioPolyhedron), std::move(content)));
}

std::unique_ptr<ZorAutoBaseOrientedPolyhedronInGrid> ZorAutoBaseOrientedPolyhedronInGrid::New(
    ZorTopOracle* iOracle, std::unique_ptr<ZorAutoBaseStaticPolyhedron>&& ioPolyhedron, const ZorMathBox& iBox,
    const ZorMathTransformation& iTransformation, const ZorMathTransformation& iBackTransformation, double iSizeX, double iSizeY,
    double iSizeZ, const ZorRawCollint* iExcludedTriangles) {
  auto content = SortIntoGrid(iOracle, ioPolyhedron.get(), 0, {iSizeX, iSizeY, iSizeZ}, iExcludedTriangles);
  if (!content) return nullptr;
  std::unique_ptr<ZorAutoBaseOrientedPolyhedronInGrid> made(
      new ZorAutoBaseOrientedPolyhedronInGrid(iOracle, std::move(ioPolyhedron), std::move(content)));
  // Box and transformations are kept as given; the sorting above doesn't use them.
  made->_Box = iBox;
  made->_Transformation = iTransformation;
  made->_BackTransformation = iBackTransformation;
  return made;
}
