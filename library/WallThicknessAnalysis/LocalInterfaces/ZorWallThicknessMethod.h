#pragma once

#include "ZorWallThicknessDomain.h"
#include "ZorWallThicknessPolyhedralBody.h"

// Measures every vertex of a domain and gathers the result. With several threads it is the same to the last bit.
class ZorWallThicknessMethod : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  const char* GetClassNameW() const override { return "ZorWallThicknessMethod"; }

  // The domain has to be prepared for this kind of walls. Raises what a worker met, and ZorQelInterruptionError when the user
  // stops the run. Moves the run's bar through step 1.
  std::unique_ptr<ZorWallThicknessPolyhedralBody> Run(const ZorWallThicknessGlobalAnalysisDomain& iDomain);

  virtual ZorWallThicknessWallKind GetWallKind() const = 0;

 protected:
  virtual const char* GetRunName() const = 0;  // for the trace
  virtual ZorWallThicknessMeasure Measure(const ZorWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                          const ZorWallThicknessCollidablePolyhedron& iWalls,
                                          ZorWallThicknessNeighbour& ioNeighbour) const = 0;
  // Whether the thickness there tells of a sharp edge rather than of a wall.
  virtual bool IsCloseToSharpEdge(const ZorWallThicknessVolume&, const ZorWallThicknessPolyhedron::Vertex&,
                                  const ZorWallThicknessMeasure&) const {
    return false;
  }

 private:
  struct Measures {  // of each vertex
    std::vector<ZorWallThicknessPolyhedralFace::VertexAttribute> Attributes;
    std::vector<char> IsCloseToSharpEdge;
  };
  Measures MeasureVertices(const ZorWallThicknessGlobalAnalysisDomain& iDomain, int iVolume, int iThreads,
                           ZorQelProgressBar& ioBar) const;
  static void BuildResultFaces(const ZorWallThicknessPolyhedron& iPolyhedron, const Measures& iMeasures, int iThreads,
                               ZorWallThicknessPolyhedralBody& ioResult);
};

// The diameter of the largest sphere in the matter that touches the face at the vertex.
class ZorWallThicknessSphereMethod : public ZorWallThicknessMethod {
 public:
  using ZorWallThicknessMethod::ZorWallThicknessMethod;
  const char* GetClassNameW() const override { return "ZorWallThicknessSphereMethod"; }
  ZorWallThicknessWallKind GetWallKind() const override { return ZorWallThicknessWallKind::Exact; }

 private:
  const char* GetRunName() const override { return "ZorWallThicknessSphereMaximizer"; }
  ZorWallThicknessMeasure Measure(const ZorWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                  const ZorWallThicknessCollidablePolyhedron& iWalls,
                                  ZorWallThicknessNeighbour& ioNeighbour) const override;
  bool IsCloseToSharpEdge(const ZorWallThicknessVolume& iVolume, const ZorWallThicknessPolyhedron::Vertex& iVertex,
                          const ZorWallThicknessMeasure& iMeasure) const override;
};

// The way through the matter along the normal at the vertex.
class ZorWallThicknessRayMethod : public ZorWallThicknessMethod {
 public:
  using ZorWallThicknessMethod::ZorWallThicknessMethod;
  const char* GetClassNameW() const override { return "ZorWallThicknessRayMethod"; }
  ZorWallThicknessWallKind GetWallKind() const override { return ZorWallThicknessWallKind::Closed; }

 private:
  const char* GetRunName() const override { return "ZorWallThicknessRayTracer"; }
  ZorWallThicknessMeasure Measure(const ZorWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                  const ZorWallThicknessCollidablePolyhedron& iWalls,
                                  ZorWallThicknessNeighbour& ioNeighbour) const override;
};
