#pragma once

#include "ZorWallThicknessPolyhedralFace.h"
#include "ZorWallThicknessStatistics.h"
#include "geometry/ZorTolerance.h"

// The measured thickness of a solid: meshes that cover its faces, with a thickness at each vertex. It needs neither the solid nor
// its factory any more. Copies are independent. Questions may come from several threads.
class ZorBrindleAPI ZorWallThicknessPolyhedralBody {
 public:
  // A place on a triangle.
  struct FaceTrianglePoint {
    const ZorWallThicknessPolyhedralFace* Face = nullptr;
    std::int32_t Triangle = 0;
    std::int32_t Location =
        7;                // 0 inside; 1, 2, 3 on the edge from vertex 1, 2, 3 to the next; 4, 5, 6 at vertex 1, 2, 3; 7 unset
    double U = 0, V = 0;  // weights of vertices 2 and 3
  };

  explicit ZorWallThicknessPolyhedralBody(const ZorTolerance& = ZorGetDefaultTolerance());  // it makes no difference
  ZorWallThicknessPolyhedralBody(const ZorWallThicknessPolyhedralBody& iOther);
  ZorWallThicknessPolyhedralBody& operator=(const ZorWallThicknessPolyhedralBody&) = delete;
  virtual ~ZorWallThicknessPolyhedralBody();

  void AddFace(ZorWallThicknessPolyhedralFace* iFace);  // takes it over; one without mesh is refused and stays the caller's
  int Absorb(ZorWallThicknessPolyhedralBody& ioOther);  // all its faces move here. Answers 0
  int GetNbFaces() const { return static_cast<int>(_Faces.size()); }
  ZorWallThicknessPolyhedralFace* GetFace(int iPos) const;  // from 1; null beyond the ends
  ZorMathBox GetBoundingBox() const;

  // The nearest place on the meshes whose boxes lie within 1 mm of the point. E_FAIL when there is none.
  HRESULT Project(const ZorMathPoint& iPoint, double, FaceTrianglePoint& oPlace) const;
  // Between the vertices. S_FALSE and no thickness where one of them has none; E_FAIL for a place that isn't set.
  HRESULT GetThickness(const FaceTrianglePoint& iPlace, double& oThickness) const;
  HRESULT GetNormal(const FaceTrianglePoint& iPlace, ZorMathVector& oNormal) const;
  double GetThicknessNearPoint(const ZorMathPoint& iPoint) const;  // ZorNoThickness when there is none

  const ZorWallThicknessStatistics& GetStatistics() const { return _Statistics; }
  double GetMinThickness() const { return _Statistics.GetMinThickness(); }
  double GetMaxThickness() const { return _Statistics.GetMaxThickness(); }

 private:
  std::vector<std::unique_ptr<ZorWallThicknessPolyhedralFace>> _Faces;
  ZorWallThicknessStatistics _Statistics;
};
