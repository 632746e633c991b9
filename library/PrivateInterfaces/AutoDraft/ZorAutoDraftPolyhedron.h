#pragma once

#include "AutoBase/ZorAutoBasePolyhedron.h"
#include "AutoDraft/ZorAutoDraftPolyLineSupport.h"
#include "math/ZorMathTransformation.h"

// Why a draft begins or ends at a point: the face turns, an obstacle ends, or a sharp edge is there.
enum ZorAutoDraftType : int { DraftLimitByAngle = 0, DraftLimitByCollision = 1, DraftLimitOnSharpEdge = 2, DraftTypeNone = 4 };

// All that is known of such a point. It goes from the vertex of the polyhedron to the node of the frontier and from there to the
// point of the poly-line.
struct ZorAutoDraftLimit {
  ZorAutoDraftType Type = DraftTypeNone;
  // Of a collision: the supports where the obstacle ends, the sharp edges there, and what kind of end it is: 1 an edge that can
  // be drafted from, 2 a place where a face turns, 0 either, -1 several.
  ZorListPtrZorAutoBasePolyLineSupport CollidingSupports;
  ZorListPtrZorAutoDraftPolyLineSupportEdge CollidingSupportEdges;
  short ContactKind = 0;
  std::unique_ptr<ZorAutoBaseUVWContextSet> BorderContexts;  // of a sharp edge: the place on the faces across it
};

class ZorBrindleTested ZorAutoDraftPolyhedronVertexAttribute : public ZorAutoBasePolyhedronVertexAttribute {
 public:
  ZorAutoDraftPolyhedronVertexAttribute(std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts,
                                        const ZorMathTransformation* iTransformation, ZorAutoBasePolyLineSupport* iSupport)
      : ZorAutoBasePolyhedronVertexAttribute(NotVisited, std::move(iContexts)),
        _Transformation(iTransformation),
        _Support(iSupport) {}
  ZorAutoDraftPolyhedronVertexAttribute* AsDraftPolyhedronVertexAttribute() override;

  void GetPosition(ZorMathPoint& ioPoint) const;  // in the frame of the transformation
  const ZorMathTransformation* GetTransformation() const { return _Transformation; }
  ZorAutoBasePolyLineSupport* GetSupport() const { return _Support; }
  ZorAutoDraftLimit& GetLimit() { return _Limit; }

 private:
  const ZorMathTransformation* _Transformation;
  ZorAutoBasePolyLineSupport* _Support;
  ZorAutoDraftLimit _Limit;
};

class ZorBrindleTested ZorAutoDraftPolyhedronTriangleAttribute : public ZorAutoBasePolyhedronTriangleAttribute {
 public:
  ZorAutoDraftPolyhedronTriangleAttribute(int iState, ZorFace* iFace)
      : ZorAutoBasePolyhedronTriangleAttribute(iState), _Face(iFace) {}
  ZorAutoDraftPolyhedronTriangleAttribute* AsDraftPolyhedronTriangleAttribute() override;
  ZorFace* GetFace() const { return _Face; }

 private:
  ZorHandle<ZorFace> _Face;
};

// The image of a support on which its frontiers are found. Its triangles run as the support's normals point.
class ZorBrindleTested ZorAutoDraftPolyhedron : public ZorAutoBasePolyhedron {
 public:
  // Null when the support can't be tessellated, or isn't one shell.
  static std::unique_ptr<ZorAutoDraftPolyhedron> New(ZorTopOracle* iOracle, ZorAutoDraftPolyLineSupport* iSupport, double iSag,
                                                     double iStep, const ZorMathTransformation* iTransformation);
  const char* GetClassNameW() const override;
  ZorAutoBasePolyhedronVertexAttribute* CreateVertexAttribute(ZorAutoBasePolyhedronVertexAttribute* iFirst,
                                                              ZorAutoBasePolyhedronVertexAttribute* iSecond, bool iIsOnBorder,
                                                              std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts) override;
  ZorAutoBasePolyhedronTriangleAttribute* CreateTriangleAttribute(ZorAutoBasePolyhedronTriangleAttribute* iWhole) override;

 private:
  using ZorAutoBasePolyhedron::ZorAutoBasePolyhedron;
  bool Fill(const ZorCldPolygon& iTessellation, const ZorDomain* iShell, ZorAutoDraftPolyLineSupport* iSupport,
            const ZorMathTransformation* iTransformation);
};
