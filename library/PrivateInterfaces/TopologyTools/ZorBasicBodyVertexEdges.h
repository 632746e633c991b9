#pragma once

#include <memory>
#include <optional>

#include "Registration/ZorBrindleTested.h"
#include "ZorIBasicBodyFactory.h"
#include "system/ZorError.h"

// Where on a list of edges a vertex lies, and what the tangent is there. It searches once, when it is made: first what the model
// already knows, then which edge passes through the point, and only then the nearest edge. An error of the search is kept and
// raised by every query. List and orientations (1 or -1 for each edge) must outlive the locator.
class ZorBrindleTested ZorBasicBodyVertexEdges {
 public:
  using ResultType = ZorIBasicBodyFactory::ZorIBasicBodyResultType;

  ZorBasicBodyVertexEdges(const ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorVertex* iVertex,
                          const ZorListPtrZorEdge* iEdges, const short* iOrientations);
  ZorBasicBodyVertexEdges(const ZorBasicBodyVertexEdges&) = delete;
  ZorBasicBodyVertexEdges& operator=(const ZorBasicBodyVertexEdges&) = delete;
  virtual ~ZorBasicBodyVertexEdges();

  ResultType GetMathPoint(ZorMathPoint& oPoint, ZorCrvParam& oParam) const;  // the parameter is one of the edge curve
  void GetEdge(ZorEdge*& oEdge) const;                                       // null when not located
  int GetEdgeIndex() const;                                                  // from 1; 0 when not located
  void GetOrientedTangentAtPoint(ZorMathDirection& oTangent) const;          // left as it is when not located
  double GetDistanceMin() const;

 private:
  // A place on an edge. Everything in it belongs together.
  struct Place {
    int EdgeIndex = 0;
    ZorCrvParam Param;  // on its edge curve
    ZorMathPoint Point;
    bool IsFoot = true;  // false when many points of the edge are equally near, and this is only the first of them
  };

  void Init();
  bool FindOnCurves();
  bool FindByInclusion();
  void FindNearest();
  std::optional<ZorCrvParam> VerifyInclusion(const ZorEdge* iEdge) const;
  std::optional<Place> EvalDistanceMin(const ZorEdge* iEdge, double& oDistance) const;
  void SetExact(int iEdgeIndex, const ZorCrvParam& iParam);
  void RaiseKeptError() const;
  ZorSoftwareConfiguration* GetConfiguration() const { return _TopData ? _TopData->GetSoftwareConfiguration() : nullptr; }

  ZorGeoFactory* _Factory;
  std::unique_ptr<ZorTopData> _TopData;
  ZorError* _Error = nullptr;
  const ZorVertex* _Vertex;
  const ZorListPtrZorEdge* _Edges;
  const short* _Orientations;
  ZorPoint* _VertexPoint;
  ResultType _ResultType = ZorIBasicBodyFactory::ResultNone;
  Place _Place;
  double _Distance = 0;
};
