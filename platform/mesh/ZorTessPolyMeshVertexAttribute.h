#pragma once

#include <memory>
#include <span>
#include <vector>

#include "topology/ZorCell.h"

// A mesh vertex seen from one of the faces on which it lies.
class ZorPlatformAPI ZorTessPolyMeshVertexUV {
 public:
  ZorTessPolyMeshVertexUV() = default;
  ZorTessPolyMeshVertexUV(ZorFace* iFace, const ZorSurParam& iParam, const ZorMathDirection& iNormal)
      : _Face(iFace), _Param(iParam), _Normal(iNormal) {}
  ZorFace* GetFace() const { return _Face; }
  double GetU() const { return _Param.U; }
  double GetV() const { return _Param.V; }
  const ZorSurParam& GetParam() const { return _Param; }
  const ZorMathDirection& GetSurfaceNormal() const { return _Normal; }  // without any sign
  ZorMathPoint EvalPoint() const;
  ZorMathDirection EvalNormal() const;  // with the face's sign on its surface, not the shell's

 private:
  ZorFace* _Face = nullptr;
  ZorSurParam _Param;
  ZorMathDirection _Normal;
};

// A mesh vertex seen from one of the edges on which it lies.
class ZorPlatformAPI ZorTessPolyMeshVertexW {
 public:
  ZorTessPolyMeshVertexW() = default;
  ZorTessPolyMeshVertexW(ZorEdge* iEdge, double iParam) : _Edge(iEdge), _Param(iParam) {}
  ZorEdge* GetEdge() const { return _Edge; }
  double GetW() const { return _Param; }
  ZorCrvParam GetParam() const;  // on the edge curve

 private:
  ZorEdge* _Edge = nullptr;
  double _Param = 0;
};

// Where a mesh vertex lies: one UV context for each face around it, one W context for each edge that runs through or ends at it,
// all on the cells of the body that was meshed. Inside a face that is one and none.
class ZorPlatformAPI ZorTessPolyMeshVertexAttribute {
 public:
  ZorTessPolyMeshVertexAttribute(std::span<const ZorTessPolyMeshVertexUV> iFaces, std::span<const ZorTessPolyMeshVertexW> iEdges)
      : _Faces(iFaces), _Edges(iEdges) {}
  std::span<const ZorTessPolyMeshVertexUV> GetUVContexts() const { return _Faces; }
  std::span<const ZorTessPolyMeshVertexW> GetWContexts() const { return _Edges; }
  // From 0; null beyond the last one.
  const ZorTessPolyMeshVertexUV* GetUVContext(int iPos) const { return Find(_Faces, iPos); }
  const ZorTessPolyMeshVertexW* GetWContext(int iPos) const { return Find(_Edges, iPos); }

 private:
  friend class ZorTessPolyMeshVertexAttributeLayer;
  template <class T>
  static const T* Find(std::span<const T> iContexts, int iPos) {
    return iPos < 0 || iPos >= static_cast<int>(iContexts.size()) ? nullptr : &iContexts[static_cast<std::size_t>(iPos)];
  }
  std::span<const ZorTessPolyMeshVertexUV> _Faces;
  std::span<const ZorTessPolyMeshVertexW> _Edges;
  // Of an attribute that was taken over; those of the layer look into its arrays.
  std::vector<ZorTessPolyMeshVertexUV> _OwnFaces;
  std::vector<ZorTessPolyMeshVertexW> _OwnEdges;
};

// What the tessellation knows of each vertex and triangle of a mesh, by their numbers. Cells are not held: they must outlive it.
class ZorPlatformAPI ZorTessPolyMeshVertexAttributeLayer {
 public:
  const ZorTessPolyMeshVertexAttribute* Get(int iVertex) const;       // null when there is none or it was taken
  std::unique_ptr<ZorTessPolyMeshVertexAttribute> Take(int iVertex);  // now the caller's, good without the layer
  ZorFace* GetFace(int iTriangle) const;                              // the one it was made from; null for a stranger
  std::span<ZorFace* const> GetMissingFaces() const { return _Contexts.MissingFaces; }  // those that couldn't be meshed

  // The contexts of all vertices one after the other, and where those of each vertex start (place 0 stays empty).
  struct Contexts {
    std::vector<ZorTessPolyMeshVertexUV> Faces;
    std::vector<ZorTessPolyMeshVertexW> Edges;
    std::vector<int> FaceStarts, EdgeStarts;  // one more than there are places
    std::vector<ZorFace*> TriangleFaces, MissingFaces;
  };
  void Assign(Contexts&& iContexts);

 private:
  Contexts _Contexts;
  std::vector<ZorTessPolyMeshVertexAttribute> _Attributes;
  std::vector<bool> _IsTaken;
};
