#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "topology/ZorBody.h"

class ZorTessCldTessVertexInfo;
class ZorTopOracle;

// A place on a face. The orientation is that of the face in its shell.
class ZorBrindleTested ZorAutoBaseUVContext {
 public:
  ZorAutoBaseUVContext(double iU, double iV, ZorFace* iFace, int iOrientation);
  // With the normal that the surface has there.
  ZorAutoBaseUVContext(double iU, double iV, ZorFace* iFace, int iOrientation, const ZorMathVector& iNormal);
  // None for a face that the shell doesn't hold.
  static std::optional<ZorAutoBaseUVContext> NewFromTessVertex(const ZorTessCldTessVertexInfo* iInfo, const ZorDomain* iShell);

  double GetU() const { return _Param.U; }
  double GetV() const { return _Param.V; }
  const ZorSurParam& GetParam() const { return _Param; }
  int GetOrientation() const { return _Orientation; }
  ZorFace* GetFace() const { return _Face; }
  ZorSurface* GetGeometry() const;

  // They answer 0 or E_FAIL.
  HRESULT EvalPoint(ZorMathPoint& oPoint) const;
  HRESULT GetNormal(ZorMathVector& oNormal) const;  // of the shell; kept once it is computed
  // The orientation is that of the surface in the shell.
  HRESULT EvalSurfaceData(ZorSurParam& oParam, ZorSurface*& oSurface, ZorSurLimits& oLimits, int& oOrientation) const;

 private:
  ZorSurParam _Param;
  ZorHandle<ZorFace> _Face;
  int _Orientation;
  mutable std::optional<ZorMathVector> _Normal;
};

// A place on an edge, by the parameter on its edge curve.
class ZorBrindleTested ZorAutoBaseWContext {
 public:
  ZorAutoBaseWContext(double iW, ZorEdge* iEdge) : _W(iW), _Edge(iEdge) {}
  double GetW() const { return _W; }
  ZorEdge* GetEdge() const { return _Edge; }
  // They answer 0 or E_FAIL.
  HRESULT EvalPoint(ZorMathPoint& oPoint) const;
  HRESULT GetCurveParam(ZorCrvParam& oParam) const;

 private:
  double _W;
  ZorHandle<ZorEdge> _Edge;
};

// All that is known of where a point lies on a body: the faces and edges, with its parameters there, and the vertex that it sits
// on. Each face and each edge comes once.
class ZorBrindleTested ZorAutoBaseUVWContextSet {
 public:
  // They answer null when nothing is found.
  static std::unique_ptr<ZorAutoBaseUVWContextSet> NewFromUVContexts(std::vector<ZorAutoBaseUVContext> iContexts);
  static std::unique_ptr<ZorAutoBaseUVWContextSet> NewFromTessVertex(ZorTopOracle* iOracle,
                                                                     const ZorTessCldTessVertexInfo* iFirst,
                                                                     const ZorDomain* iShell);
  // Between two points, by weights that add up to 1: on the edge where both lie on one, else on the faces that they share, or on
  // the one asked for. There the tolerance is needed: how far the mean of the points may be from the surface.
  static std::unique_ptr<ZorAutoBaseUVWContextSet> NewEdgeBarycenter(const ZorAutoBaseUVWContextSet& iFirst, double iFirstWeight,
                                                                     const ZorAutoBaseUVWContextSet& iSecond,
                                                                     double iSecondWeight, ZorTopOracle* iOracle,
                                                                     const double* iTolerance, const ZorFace* iFace = nullptr);

  std::span<const ZorAutoBaseUVContext> GetUVContexts() const { return _UVContexts; }
  std::span<const ZorAutoBaseWContext> GetWContexts() const { return _WContexts; }
  ZorVertex* GetVertex() const { return _Vertex; }  // or null
  void GetFaces(ZorListPtrZorFace& oFaces) const;
  void GetEdges(ZorListPtrZorEdge& oEdges) const;

 private:
  ZorAutoBaseUVWContextSet(std::vector<ZorAutoBaseUVContext> iUVContexts, std::vector<ZorAutoBaseWContext> iWContexts = {},
                           ZorVertex* iVertex = nullptr)
      : _UVContexts(std::move(iUVContexts)), _WContexts(std::move(iWContexts)), _Vertex(iVertex) {}

  std::vector<ZorAutoBaseUVContext> _UVContexts;
  std::vector<ZorAutoBaseWContext> _WContexts;
  ZorVertex* _Vertex;
};
