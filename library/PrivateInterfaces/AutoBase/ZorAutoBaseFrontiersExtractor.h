#pragma once

#include "AutoBase/ZorAutoBaseCollidablePolyhedron.h"
#include "AutoBase/ZorAutoBaseFrontier.h"
#include "AutoBase/ZorAutoBasePolyhedron.h"

// Finds where on a shell the probes of an operation touch something, and strings the borders of these regions into frontiers.
//
// Each vertex of the shell's image is probed, and free or colliding. Triangles with both are mixed; the frontier crosses them.
// The passes below refine the image round the frontier; each operation runs them in its own order, answers their questions, and
// ends with CollectFrontiers. All of them answer a negative status after a failure; then the image has more vertices than before
// at most.
class ZorBrindleTested ZorAutoBaseFrontiersExtractor : public ZorOracleObject {
 public:
  using VertexAttribute = ZorAutoBasePolyhedronVertexAttribute;

  // Mixed triangles with an edge longer than the radius are refined. Sag and step are those of the tessellation.
  ZorAutoBaseFrontiersExtractor(ZorTopOracle* iOracle, double iRadius, double iSag, double iStep)
      : ZorOracleObject(iOracle), _Radius(iRadius), _Sag(iSag), _Step(iStep) {}

  // The virtual operations keep this order.
  virtual HRESULT Run(ZorAutoBaseProgressBar* ioBar, ZorAutoBaseFrontiers& ioFrontiers) = 0;
  // The probes of a vertex, now the caller's. With all, every collision is wanted.
  virtual HRESULT CreateStructuringElements(int iVertex, VertexAttribute* ioAttribute,
                                            ZorListPtrZorAutoBaseStructuringElement& ioElements, bool iAll) = 0;
  // Puts a vertex on an edge: in the middle, or where the contact changes when only edges with different ends are split. Answers
  // its number, less than 1 for a failure.
  virtual int CreateSplitVertex(ZorAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iIsOnBorder,
                                bool iOnlyDiffering) = 0;
  // Whether the frontier may cross the edge between two triangles; no neighbour is 0.
  virtual bool IsCrossingEdge(VertexAttribute* iFirst, VertexAttribute* iSecond, int iTriangle, int iNeighbour);
  // Where the contact changes on it, if there. True when that place is free.
  virtual bool FindCrossing(VertexAttribute* iFirst, VertexAttribute* iSecond, int iTriangle, int iNeighbour,
                            ZorAutoBaseCollidablePolyhedron& iCollidable, std::unique_ptr<ZorAutoBaseUVWContextSet>& oContexts);
  // Of a crossed edge: its ends, and the vertex on it.
  virtual ZorAutoBasePolyLineSupport* GetFrontierSupport(VertexAttribute* iFirst, VertexAttribute* iSecond,
                                                         VertexAttribute* iMiddle) = 0;
  virtual std::unique_ptr<ZorAutoBaseFrontierNode> CreateFrontierNode(ZorAutoBasePolyLineSupport* iSupport,
                                                                      VertexAttribute* iFirst, VertexAttribute* iSecond,
                                                                      VertexAttribute* iMiddle) = 0;
  virtual void OnCollisions(const ZorListPtrZorAutoBaseCollision& iCollisions);  // of each vertex that is probed

  // Probes the vertices that were not visited yet.
  HRESULT MarkVertices(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable, bool iAll);
  // Triangles with colliding vertices only may count as mixed.
  HRESULT ClassifyTriangles(ZorAutoBasePolyhedron& ioPolyhedron, bool iKeepAllColliding);
  // Colliding vertices of mixed triangles will be probed again.
  HRESULT ResetMixedTriangleVertices(ZorAutoBasePolyhedron& ioPolyhedron);

  // They answer how many triangles they have made.
  int RefineWithCollidable(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable);
  int RefineLargeMixedTriangles(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable,
                                bool iOnlyDiffering, bool iAllMixed);
  int RefineWithCollidableAgain(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable);

  // Appends those it finds, after a failure too.
  HRESULT CollectFrontiers(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable,
                           ZorAutoBaseFrontiers& ioFrontiers);

 protected:
  double GetRadius() const { return _Radius; }
  double GetSag() const { return _Sag; }
  double GetStep() const { return _Step; }
  void SetStep(double iStep) {  // sag and radius in proportion
    _Sag *= iStep / _Step;
    _Radius *= iStep / _Step;
    _Step = iStep;
  }
  void ShowFrontiers(const ZorAutoBaseFrontiers& iFrontiers) const;  // for debugging

 private:
  struct Edge;
  class Pass;
  class Walk;
  HRESULT LinkCrossingEdges(Pass& ioPass, ZorAutoBaseCollidablePolyhedron& iCollidable);
  HRESULT LinkLargeTriangleEdges(Pass& ioPass, bool iOnlyDiffering, bool iAllMixed);
  HRESULT LinkCollidingEdges(Pass& ioPass, ZorAutoBaseCollidablePolyhedron& iCollidable);
  HRESULT BuildFrontiers(const Pass& iPass, ZorAutoBaseFrontiers& ioFrontiers);

  double _Radius, _Sag, _Step;
};
