#pragma once

#include "mesh/ZorTessPolyMeshTessellator.h"
#include "system/ZorQelVirtual.h"

// What callers attach to the vertices and triangles of a polygon. They derive.
class ZorPlatformAPI ZorCldAttribute : public ZorQelVirtual {};

// What a vertex knows after a tessellation: a chain with one info for each face around it, then one for each edge.
class ZorPlatformAPI ZorTessCldTessVertexInfo final : public ZorCldAttribute {
 public:
  explicit ZorTessCldTessVertexInfo(const ZorTessPolyMeshVertexUV& iContext) : _UV(iContext) {}
  explicit ZorTessCldTessVertexInfo(const ZorTessPolyMeshVertexW& iContext) : _W(iContext) {}
  ZorTessCldTessVertexInfo* Next() const { return _Next; }
  ZorFace* GetFace() const { return _UV.GetFace(); }  // null on an edge's info, which has no (u, v) either
  const ZorSurParam& GetSurParam() const { return _UV.GetParam(); }
  const ZorMathDirection* GetNormal() const { return GetFace() ? &_UV.GetSurfaceNormal() : nullptr; }  // without any sign
  ZorEdge* GetEdge() const { return _W.GetEdge(); }                                                    // null on a face's info
  ZorCrvParam GetCrvParam() const { return _W.GetParam(); }

 private:
  friend class ZorCldPolygon;
  ZorTessPolyMeshVertexUV _UV;
  ZorTessPolyMeshVertexW _W;
  ZorTessCldTessVertexInfo* _Next = nullptr;
};

class ZorPlatformAPI ZorTessCldTessTriangleInfo final : public ZorCldAttribute {
 public:
  explicit ZorTessCldTessTriangleInfo(ZorFace* iFace) : _Face(iFace) {}
  ZorFace* GetFace() const { return _Face; }

 private:
  ZorFace* _Face;
};

// A mesh that lives in a factory, with an attribute for each vertex and triangle. It answers a query for ZorIPolyMesh with its
// mesh.
class ZorPlatformAPI ZorCldPolygon : public ZorIQelObject {
  ZorDeclareClass;
  explicit ZorCldPolygon(ZorGeoFactory* iFactory);
  ~ZorCldPolygon() override;
  HRESULT QueryInterface(const GUID& iId, void** oInterface) override;
  int GetTypeCode() const override { return ZorType::Polygon; }
  ZorIPolyMesh* GetMesh() const { return _Mesh; }

  // Null when there is none. `Set` doesn't touch what stood there; `Take` hands it over. What still stands there when the polygon
  // goes is deleted, each object once and vertex infos with their chains.
  ZorCldAttribute* GetVertexAttribute(int iVertex) const { return Get(_VertexAttributes, iVertex); }
  ZorCldAttribute* GetTriangleAttribute(int iTriangle) const { return Get(_TriangleAttributes, iTriangle); }
  void SetVertexAttribute(int iVertex, ZorCldAttribute* iAttribute) { Set(_VertexAttributes, iVertex, iAttribute); }
  void SetTriangleAttribute(int iTriangle, ZorCldAttribute* iAttribute) { Set(_TriangleAttributes, iTriangle, iAttribute); }
  ZorCldAttribute* TakeVertexAttribute(int iVertex);
  ZorCldAttribute* TakeTriangleAttribute(int iTriangle);
  void DeleteAttributes();
  // The same with the type that a tessellation leaves; null for any other.
  ZorTessCldTessVertexInfo* GetVertexInfo(int iVertex) const;
  ZorTessCldTessTriangleInfo* GetTriangleInfo(int iTriangle) const;

  // Of the triangles in use.
  int IsManifold() const;                                  // no edge has more than two
  int IsOrientable() const;                                // neighbours can all run the same way round
  std::vector<std::pair<int, int>> GetBorderBars() const;  // edges with one triangle, in the sense of that triangle
  int GetNumberOfBorders() const;                          // closed lines of such edges

  // Attaches the infos of a tessellation.
  void AttachInfos(const ZorTessPolyMeshVertexAttributeLayer& iLayer);

 private:
  using Attributes = std::vector<ZorCldAttribute*>;
  static ZorCldAttribute* Get(const Attributes& iAttributes, int iNumber);
  static void Set(Attributes& ioAttributes, int iNumber, ZorCldAttribute* iAttribute);
  ZorHandle<ZorIPolyMesh> _Mesh;
  Attributes _VertexAttributes, _TriangleAttributes;
};

// Tessellates the body into the polygon and attaches infos to its vertices and triangles. 0 when done; else see
// ZorTessPolyMeshTessellator. The three numbers make no difference: every vertex gets all its infos.
ZorPlatformAPI int TesselateInCl(const ZorBody* iBody, const ZorTessSettings& iSettings, ZorCldPolygon* ioPolygon, int, int, int,
                                 ZorSoftwareConfiguration* iConfiguration = nullptr, const char* iCaller = "");
