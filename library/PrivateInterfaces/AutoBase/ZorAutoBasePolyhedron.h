#pragma once

#include "AutoBase/ZorAutoBaseCollision.h"
#include "AutoBase/ZorAutoBaseGraph.h"
#include "AutoBase/ZorAutoBaseUVWContextSet.h"
#include "mesh/ZorCldPolygon.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoDraftPolyhedronTriangleAttribute;
class ZorAutoDraftPolyhedronVertexAttribute;
class ZorAutoFilletPolyhedronTriangleAttribute;
class ZorAutoFilletPolyhedronVertexAttribute;

// What the recognition knows of a vertex of its mesh. Each operation derives its own.
class ZorBrindleTested ZorAutoBasePolyhedronVertexAttribute : public ZorCldAttribute {
 public:
  enum State { NotVisited = 0, Free = 1, Colliding = 2 };

  ZorAutoBasePolyhedronVertexAttribute(int iState, std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts)
      : _State(iState), _UVWContexts(std::move(iContexts)) {}
  ZorAutoBasePolyhedronVertexAttribute(const ZorAutoBasePolyhedronVertexAttribute&) = delete;
  ZorAutoBasePolyhedronVertexAttribute& operator=(const ZorAutoBasePolyhedronVertexAttribute&) = delete;
  ~ZorAutoBasePolyhedronVertexAttribute() override;
  // Takes the collisions over and keeps the longer list, its own or this one; the others are deleted.
  virtual void SetCollisions(const ZorListPtrZorAutoBaseCollision& iCollisions);
  virtual ZorAutoFilletPolyhedronVertexAttribute* AsFilletPolyhedronVertexAttribute();
  virtual ZorAutoDraftPolyhedronVertexAttribute* AsDraftPolyhedronVertexAttribute();

  int GetState() const { return _State; }
  void SetState(int iState) { _State = iState; }
  const ZorAutoBaseUVWContextSet* GetUVWContexts() const { return _UVWContexts.get(); }
  std::unique_ptr<ZorAutoBaseUVWContextSet> TakeUVWContexts() { return std::move(_UVWContexts); }
  const ZorListPtrZorAutoBaseCollision& GetCollisions() const { return _Collisions; }
  void AddCollision(ZorAutoBaseCollision* iCollision);  // taken over

 private:
  int _State;
  std::unique_ptr<ZorAutoBaseUVWContextSet> _UVWContexts;
  ZorListPtrZorAutoBaseCollision _Collisions;
};

// The same for a triangle.
class ZorBrindleTested ZorAutoBasePolyhedronTriangleAttribute : public ZorCldAttribute {
 public:
  enum State { Free = 0, Mixed = 1, Colliding = 2 };

  virtual ZorAutoFilletPolyhedronTriangleAttribute* AsFilletPolyhedronTriangleAttribute();
  virtual ZorAutoDraftPolyhedronTriangleAttribute* AsDraftPolyhedronTriangleAttribute();

  int GetState() const { return _State; }
  void SetState(int iState) { _State = iState; }
  int GetGraphNode() const { return _GraphNode; }  // its node in the graph of the running pass, or 0
  void SetGraphNode(int iNode) { _GraphNode = iNode; }

 protected:
  explicit ZorAutoBasePolyhedronTriangleAttribute(int iState) : _State(iState) {}

 private:
  int _State;
  int _GraphNode = 0;
};

// Attributes by the numbers of a mesh, from 1. It may own them.
template <class Attribute>
class ZorAutoBasePolyhedronAttributeArray {
 public:
  explicit ZorAutoBasePolyhedronAttributeArray(bool iOwnsElements) : _OwnsElements(iOwnsElements) {}
  ZorAutoBasePolyhedronAttributeArray(const ZorAutoBasePolyhedronAttributeArray&) = delete;
  ZorAutoBasePolyhedronAttributeArray& operator=(const ZorAutoBasePolyhedronAttributeArray&) = delete;
  ~ZorAutoBasePolyhedronAttributeArray() {
    if (_OwnsElements)
      for (const Attribute* element : _Elements) delete element;
  }
  int Size() const { return _Elements.Size(); }
  Attribute* Get(int iNumber) const { return _Elements.GetOrNull(iNumber); }
  void Set(int iNumber, Attribute* iAttribute) {  // what stood there is not deleted
    while (_Elements.Size() < iNumber) _Elements.Append(nullptr);
    _Elements[iNumber] = iAttribute;
  }

 private:
  bool _OwnsElements;
  ZorListPtr<Attribute> _Elements;
};
using ZorAutoBasePolyhedronVertexAttributeArray = ZorAutoBasePolyhedronAttributeArray<ZorAutoBasePolyhedronVertexAttribute>;
using ZorAutoBasePolyhedronTriangleAttributeArray = ZorAutoBasePolyhedronAttributeArray<ZorAutoBasePolyhedronTriangleAttribute>;

// The image of a shell on which frontiers are found: a mesh that is refined on the way, with an attribute for each vertex and
// triangle. Each operation derives its own, which fills it.
class ZorBrindleTested ZorAutoBasePolyhedron : public ZorOracleObject {
 public:
  // The sag is that of the tessellation.
  ZorAutoBasePolyhedron(ZorTopOracle* iOracle, bool iOwnsAttributes, ZorIPolyMesh* iMesh, double iSag);
  // For a new vertex between two others; the edge may lie on the border of the mesh. Null is a failure.
  virtual ZorAutoBasePolyhedronVertexAttribute* CreateVertexAttribute(ZorAutoBasePolyhedronVertexAttribute* iFirst,
                                                                      ZorAutoBasePolyhedronVertexAttribute* iSecond,
                                                                      bool iIsOnBorder,
                                                                      std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts) = 0;
  // For a piece of the triangle that has this one. Null is a failure.
  virtual ZorAutoBasePolyhedronTriangleAttribute* CreateTriangleAttribute(ZorAutoBasePolyhedronTriangleAttribute* iWhole) = 0;

  ZorIPolyMesh* GetMesh() const { return _Mesh; }
  double GetSag() const { return _Sag; }
  int GetLastVertex() const { return _Mesh ? _Mesh->GetLargestVertex() : 0; }
  ZorAutoBasePolyhedronVertexAttribute* GetVertexAttribute(int iVertex) const { return _VertexAttributes.Get(iVertex); }
  ZorAutoBasePolyhedronTriangleAttribute* GetTriangleAttribute(int iTriangle) const { return _TriangleAttributes.Get(iTriangle); }
  void SetVertexAttribute(int iVertex, ZorAutoBasePolyhedronVertexAttribute* iAttribute) {
    _VertexAttributes.Set(iVertex, iAttribute);
  }
  void SetTriangleAttribute(int iTriangle, ZorAutoBasePolyhedronTriangleAttribute* iAttribute) {
    _TriangleAttributes.Set(iTriangle, iAttribute);
  }

  // They answer the number of the new vertex, with its attribute, or 0. The first one puts it at the weighted mean; projected, on
  // the edge or face where that lies.
  int AddWeightedVertex(int iFirst, double iFirstWeight, int iSecond, double iSecondWeight, bool iIsOnBorder, bool iProjects);
  int AddVertexAt(int iFirst, int iSecond, bool iIsOnBorder, std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts);
  // Puts pieces in the place of the triangles of the graph. Answers how many; E_FAIL where attributes are missing, -1 for more
  // than three splits of one triangle. That triangle and those after it are whole then.
  int SplitTriangles(const ZorAutoBaseGraph& iGraph);

  static void CleanPolygon(ZorCldPolygon* ioPolygon, bool = true);  // deletes what a tessellation left there
  void ShowMovabilityPolygons(const char* iCheckPoint) const;       // for debugging: a polygon for each state

 private:
  int AddVertex(const ZorMathPoint& iPoint, int iFirst, int iSecond, bool iIsOnBorder,
                std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts);
  int SplitTriangle(int iTriangle, const std::vector<ZorAutoBaseGraph::Link>& iLinks);

  bool _OwnsAttributes;
  ZorAutoBasePolyhedronVertexAttributeArray _VertexAttributes;
  ZorAutoBasePolyhedronTriangleAttributeArray _TriangleAttributes;
  ZorHandle<ZorIPolyMesh> _Mesh;
  double _Sag;
};
