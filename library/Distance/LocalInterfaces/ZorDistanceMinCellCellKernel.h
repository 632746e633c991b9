#pragma once

#include "ZorDistanceMinExactContext.h"

// The nearest places of two cells of certain kinds, in either order. Cells are told by their numbers in the data of their bodies.
// Borders of faces are left to the kernels of edges. A nearer pair becomes the context's.
class ZorDistanceMinCellCellKernel {
 public:
  explicit ZorDistanceMinCellCellKernel(ZorDistanceMinExactContext& ioContext) : _Context(ioContext) {}
  virtual ~ZorDistanceMinCellCellKernel() = default;
  virtual void Run(int iFirst, int iSecond) = 0;

 protected:
  using Form = ZorDistanceComputationData::Form;
  ZorCell* GetCell(int iSide, int iCell) const { return _Context.GetData(iSide).GetCell(iCell); }
  Form GetForm(int iSide, int iCell) const { return _Context.GetData(iSide).GetForm(iCell); }
  bool MeasureCanonically(int iFirst, int iSecond);  // false when there is no closed form for the two
  // Faces whose surfaces are offsets of one surface lie as far apart as these differ, where it doesn't turn back on itself.
  bool CanSkipPair(int iFirst, int iSecond);
  // Keeps the nearest pair of two cells that a plane parts, or sees that they are too far from each other; false when it takes
  // more than their outlines.
  bool AreApart(int iFirst, int iSecond);
  void RunFromMeshes(int iFirst, int iSecond);
  ZorDistanceMinExactContext& _Context;

 private:
  void RunGeometricOperator(int iFirst, int iSecond);
};

class ZorDistanceMinVertexVertexKernel final : public ZorDistanceMinCellCellKernel {
 public:
  using ZorDistanceMinCellCellKernel::ZorDistanceMinCellCellKernel;
  void Run(int iFirst, int iSecond) override;  // numbers among the vertices
};

// Edges count with their ends, and vertices that have no edge as edges.
class ZorDistanceMinEdgeEdgeKernel final : public ZorDistanceMinCellCellKernel {
 public:
  using ZorDistanceMinCellCellKernel::ZorDistanceMinCellCellKernel;
  void Run(int iFirst, int iSecond) override;
};

// Also serves faces against vertices, which count as edges.
class ZorDistanceMinFaceEdgeKernel : public ZorDistanceMinCellCellKernel {
 public:
  using ZorDistanceMinCellCellKernel::ZorDistanceMinCellCellKernel;
  void Run(int iFirst, int iSecond) override;

 protected:
  // The cell on that side is a plane face. Places of the other one count that are lowest over it, or where it runs through.
  void RunWithPlane(int iSide, int iFirst, int iSecond);
};

class ZorDistanceMinFaceFaceKernel final : public ZorDistanceMinFaceEdgeKernel {
 public:
  using ZorDistanceMinFaceEdgeKernel::ZorDistanceMinFaceEdgeKernel;
  void Run(int iFirst, int iSecond) override;
};

// Bodies whose borders don't meet: each domain lies inside a volume of the other one as a whole or not at all.
class ZorDistanceMinVolumeBodyKernel {
 public:
  explicit ZorDistanceMinVolumeBodyKernel(ZorDistanceMinExactContext& ioContext) : _Context(ioContext) {}
  void Run(int iOuter);  // the side whose volumes are asked

 private:
  ZorDistanceMinExactContext& _Context;
};
