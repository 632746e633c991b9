#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "math/ZorMathBox.h"
#include "system/ZorExport.h"

// Elements (numbers or pointers of the caller) sorted into equal cells of a box. The cells have numbers from 1, x running
// fastest; their root has number 0. With a depth above 2 a cell is divided again, as often as elements need it, into the same
// number of parts: these voxels have higher numbers.
class ZorPlatformAPI ZorPolyVoxelTree {
 public:
  using Element = std::intptr_t;

  // Null for an empty box or a count below 1. The element size and the last number make no difference.
  static ZorPolyVoxelTree* CreatePolyVoxelTree(const ZorMathBox& iBox, int iElementSize, int iCountX, int iCountY, int iCountZ,
                                               int iDepth, int iOption);
  static void RemovePolyVoxelTree(ZorPolyVoxelTree*& ioTree);  // null is harmless

  // Into the deepest voxel that holds the point; from outside the box into the nearest cell.
  void Insert(Element iElement, const ZorMathPoint& iPoint, double iSize = 0);
  // Into each of the first cells that the triangle's box meets.
  void Insert(Element iElement, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird);
  // Once, into the deepest voxel that holds the whole box, maybe the root.
  void Insert(Element iElement, const ZorMathBox& iBox, int iOption = 0);

  int GetRoot() const { return 0; }
  int GetNumberOfVoxels() const { return static_cast<int>(_Voxels.size()) - 1; }  // the highest number
  ZorMathBox GetBox(int iVoxel) const { return At(iVoxel).Box; }
  std::span<const Element> GetElements(int iVoxel) const { return At(iVoxel).Elements; }  // stored there, not below; in order
  int IsEmpty(int iVoxel) const { return At(iVoxel).Elements.empty() && !At(iVoxel).FirstChild; }
  int GetSubdivisions(int iAxis) const { return _Counts[iAxis]; }
  // The parts of a voxel that hold something, in order.
  void GetChildren(int iVoxel, std::vector<int>& oChildren) const;
  // Appends the first cells that meet the box, in order.
  void GetCells(const ZorMathBox& iBox, std::vector<int>& ioCells) const;

 private:
  struct Voxel {
    ZorMathBox Box;
    int FirstChild = 0;  // 0 without children
    int Level = 1;
    std::vector<Element> Elements;
  };
  ZorPolyVoxelTree(const ZorMathBox& iBox, const int (&iCounts)[3], int iDepth);
  const Voxel& At(int iVoxel) const { return _Voxels[static_cast<std::size_t>(iVoxel)]; }
  void Divide(int iVoxel);
  int Locate(int iVoxel, const ZorMathPoint& iPoint, int (&oPlace)[3]) const;

  std::vector<Voxel> _Voxels;
  int _Counts[3];
  int _Depth;
};
