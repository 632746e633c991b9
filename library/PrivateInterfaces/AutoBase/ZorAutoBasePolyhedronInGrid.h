#pragma once

#include "AutoBase/ZorAutoBaseStaticPolyhedron.h"
#include "AutoBase/ZorAutoBaseVoxelGrid.h"

// A static polyhedron with its triangles sorted into a grid over its box. Several threads may read it.
class ZorBrindleTested ZorAutoBasePolyhedronInGrid : public ZorOracleObject {
 public:
  // Takes the polyhedron over, unless the grid can't be made: then the answer is null and the polyhedron stays the caller's.
  static std::unique_ptr<ZorAutoBasePolyhedronInGrid> New(ZorTopOracle* iOracle,
                                                          std::unique_ptr<ZorAutoBaseStaticPolyhedron>&& ioPolyhedron,
                                                          double iSizeX, double iSizeY, double iSizeZ);
  const char* GetClassNameW() const override { return "ZorAutoBasePolyhedronInGrid"; }

  const ZorAutoBaseStaticPolyhedron& GetStaticPolyhedron() const { return *_StaticPolyhedron; }
  const ZorAutoBaseVoxelGrid& GetGrid() const { return _Content->GetGrid(); }
  std::span<const int> GetTriangles(int iI, int iJ, int iK) const { return _Content->GetTriangles(iI, iJ, iK); }  // of a cell

 protected:
  ZorAutoBasePolyhedronInGrid(ZorTopOracle* iOracle, std::unique_ptr<ZorAutoBaseStaticPolyhedron>&& iPolyhedron,
                              std::unique_ptr<ZorAutoBaseVoxelGridContent>&& iContent)
      : ZorOracleObject(iOracle), _StaticPolyhedron(std::move(iPolyhedron)), _Content(std::move(iContent)) {}

 private:
  std::unique_ptr<ZorAutoBaseStaticPolyhedron> _StaticPolyhedron;
  std::unique_ptr<ZorAutoBaseVoxelGridContent> _Content;
};

// The same for a polyhedron in a frame of its own.
class ZorBrindleTested ZorAutoBaseOrientedPolyhedronInGrid : public ZorAutoBasePolyhedronInGrid {
 public:
  // The box and the transformations, into the polyhedron's frame and back, are kept for callers. Excluded triangles are in no
  // cell.
  static std::unique_ptr<ZorAutoBaseOrientedPolyhedronInGrid> New(
      ZorTopOracle* iOracle, std::unique_ptr<ZorAutoBaseStaticPolyhedron>&& ioPolyhedron, const ZorMathBox& iBox,
      const ZorMathTransformation& iTransformation, const ZorMathTransformation& iBackTransformation, double iSizeX,
      double iSizeY, double iSizeZ, const ZorRawCollint* iExcludedTriangles = nullptr);
  const char* GetClassNameW() const override { return "ZorAutoBaseOrientedPolyhedronInGrid"; }

  const ZorMathBox& GetBox() const { return _Box; }
  const ZorMathTransformation& GetTransformation() const { return _Transformation; }
  const ZorMathTransformation& GetBackTransformation() const { return _BackTransformation; }

 private:
  using ZorAutoBasePolyhedronInGrid::ZorAutoBasePolyhedronInGrid;
  ZorMathBox _Box;
  ZorMathTransformation _Transformation, _BackTransformation;
};
