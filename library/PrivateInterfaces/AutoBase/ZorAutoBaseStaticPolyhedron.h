#pragma once

#include <memory>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "math/ZorMathTransformation.h"
#include "mesh/ZorCldPolygon.h"
#include "persistent/ZorTopOracle.h"

// A compact copy of a tessellation that never changes, maybe in another frame. Vertices and triangles have numbers from 1; a
// number beyond them is a broken assertion.
class ZorBrindleTested ZorAutoBaseStaticPolyhedron : public ZorOracleObject {
 public:
  // Null for a polygon without vertices. The box is that of the vertices, larger by the inflation along each axis. With the flags
  // the attributes of the polygon's vertices and triangles move here; they are not deleted with the polyhedron: whoever asks for
  // them does that.
  static std::unique_ptr<ZorAutoBaseStaticPolyhedron> New(ZorTopOracle* iOracle, ZorCldPolygon* ioPolygon, double iInflation,
                                                          bool iKeepVertexData, bool iTakeTriangleAttributes,
                                                          const ZorMathTransformation* iTransformation = nullptr);
  const char* GetClassNameW() const override { return "ZorAutoBaseStaticPolyhedron"; }

  const ZorMathBox& GetBox() const { return _Box; }
  int GetNumberOfVertices() const { return static_cast<int>(_Positions.size()); }
  int GetNumberOfTriangles() const { return static_cast<int>(_Triangles.size()); }
  const ZorMathPoint& GetVertexPosition(int iVertex) const;
  int GetTriangle(int iTriangle, int (&oVertices)[3]) const;  // in the polygon's orientation. Answers 0
  // Null when there is none.
  ZorCldAttribute* GetVertex(int iVertex) const;
  ZorCldAttribute* GetTriangleInfo(int iTriangle) const;

 private:
  using ZorOracleObject::ZorOracleObject;
  struct Triangle {
    int Vertex[3];
  };
  ZorMathBox _Box;
  std::vector<ZorMathPoint> _Positions;
  std::vector<Triangle> _Triangles;
  std::vector<ZorCldAttribute*> _VertexData, _TriangleAttributes;  // empty when not asked for
};
