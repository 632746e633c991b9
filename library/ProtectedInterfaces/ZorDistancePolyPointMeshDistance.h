#pragma once

#include "ZorBrindleExport.h"
#include "mesh/ZorPolyPointMeshDistance.h"

class ZorDistancePolyPointMeshDistance;

class ZorBrindleAPI ZorDistancePolyPointMeshDistanceCreator {
 public:
  virtual ~ZorDistancePolyPointMeshDistanceCreator() = default;
  virtual ZorDistancePolyPointMeshDistance* Create() const;
};

// The distance from points to one mesh. Who makes them is registered while the library is loaded.
class ZorBrindleAPI ZorDistancePolyPointMeshDistance {
 public:
  virtual ~ZorDistancePolyPointMeshDistance() = default;
  // Codes are those of ZorPolyPointMeshDistance: 0 for an answer.
  virtual HRESULT Compute(double iTolerance, double iTouchingLength, const ZorMathPoint& iPoint) = 0;
  // Of another mesh, for a point or a few.
  virtual HRESULT ComputeOnMesh(double iTolerance, double iTouchingLength, const ZorMathPoint& iPoint, ZorIPolyMesh* iMesh,
                                ZorIPolyMeshTriangleIterator* ioTriangles) = 0;
  virtual int GetTriangle() const = 0;  // nearest to the last point; 0 before
  virtual const ZorPolyTriangleFoot& GetResult() const = 0;
  virtual bool Initialize(ZorIPolyMesh* iMesh, ZorIPolyMeshTriangleIterator* iTriangles) = 0;

  static ZorDistancePolyPointMeshDistance* New(ZorIPolyMesh* iMesh, ZorIPolyMeshTriangleIterator* iTriangles);  // or null
  static void SetCreator(const ZorDistancePolyPointMeshDistanceCreator* iCreator);
  static const ZorDistancePolyPointMeshDistanceCreator* GetCreator();
};
