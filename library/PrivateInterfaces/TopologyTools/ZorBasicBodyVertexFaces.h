#pragma once

#include <optional>

#include "Registration/ZorBrindleTested.h"
#include "ZorIBasicBodyFactory.h"
#include "topology/ZorTopOperator.h"

// Where on a list of faces a vertex lies, and what the normal is there. It searches once, when it is made; errors of the search
// leave the constructor. List and orientations (1 or -1 for each face, or null) must outlive the locator.
class ZorBrindleTested ZorBasicBodyVertexFaces : public ZorTopOperator {
 public:
  using ResultType = ZorIBasicBodyFactory::ZorIBasicBodyResultType;

  ZorBasicBodyVertexFaces(const ZorGeoFactory* iFactory, const ZorVertex* iVertex, const ZorListPtrZorFace* iFaces,
                          const short* iOrientations);
  ZorBasicBodyVertexFaces(const ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorVertex* iVertex,
                          const ZorListPtrZorFace* iFaces, const short* iOrientations);
  ~ZorBasicBodyVertexFaces() override;

  ResultType GetMathPoint(ZorMathPoint& oPoint, ZorSurParam& oParam) const;
  void GetFace(ZorFace*& oFace) const;  // left as it is when not located, like the normal
  int GetFaceIndex() const { return _Place.FaceIndex; }
  void GetOrientedNormalAtPoint(ZorMathDirection& oNormal) const;

 private:
  struct Place {
    int FaceIndex = 0;  // from 1
    ZorSurParam Param;
    ZorMathPoint Point;
  };

  void Init();
  void FindNearestFace();
  void FindNearestOnSkin();
  std::optional<Place> EvalDistanceMin(const ZorFace* iFace, double& oDistance);
  ZorSurParam FindParam(const ZorFace& iFace, const ZorPoint& iPoint);

  const ZorVertex* _Vertex;
  const ZorListPtrZorFace* _Faces;
  const short* _Orientations;
  ZorPoint* _VertexPoint = nullptr;
  ResultType _ResultType = ZorIBasicBodyFactory::ResultNone;
  Place _Place;
  double _Distance;
};
