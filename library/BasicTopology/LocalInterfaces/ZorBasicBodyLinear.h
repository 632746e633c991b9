#pragma once

#include "ZorBasicBodyQel.h"
#include "stream/ZorQelVersionLevel.h"

// A wire on a straight line in space, on one in the parameter plane of a support face, or on a geodesic of the support. Lengths
// are signed distances from the start point along the direction; the result runs from the smaller to the larger one.
class ZorBasicBodyLinear : public ZorBasicBodyQel {
 public:
  using ZorBasicBodyQel::ZorBasicBodyQel;

 protected:
  struct Lengths {
    double Low, High;
  };
  // The second length is `iDefault` when the caller gave none.
  Lengths GetLengths(double iDefault) const;

  // The direction is turned about the axis by the caller's angle, when both are given.
  ZorBody* CreateBasicBodyLinear(const ZorMathPoint& iPoint, const ZorMathDirection& iDirection, const Lengths& iLengths,
                                 const ZorMathDirection* iAxis, ZorTopData* iTopData) const;
  // Lengths are distances in the parameter plane.
  ZorBody* CreateBasicBodyLinearOnSupport(const ZorSurParam& iParam, const ZorMathVector2D& iDirection, const ZorFace* iFace,
                                          const Lengths& iLengths, ZorTopData* iTopData) const;
  // Lengths are measured along the support.
  ZorBody* CreateBasicBodyLinearGeodesic(const ZorMathPoint& iPoint, const ZorSurParam& iParam,
                                         const ZorMathDirection& iDirection, ZorFace* iFace, const Lengths& iLengths,
                                         ZorTopData* iTopData) const;

  void CheckSingleVertex(const ZorTopData* iTopData, int iLevel = ZorQelVersionLevel_Line_MultiplePointSelection) const;
  ZorMathDirection Oriented(const ZorMathVector& iVector) const { return iVector * static_cast<double>(_Inputs.Orientation); }
};

// Between two vertices.
class ZorBasicBodyLinearPointToPoint : public ZorBasicBodyLinear {
 public:
  using ZorBasicBodyLinear::ZorBasicBodyLinear;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;

 private:
  ZorBody* CreateOnFaces(const ZorVertex* iFirst, const ZorVertex* iSecond, ZorTopData* iTopData,
                         ZorIBasicBodyResultType* oResultType) const;
};

// A polyline through a list of vertices.
class ZorBasicBodyLinearMultiPoints : public ZorBasicBodyLinear {
 public:
  using ZorBasicBodyLinear::ZorBasicBodyLinear;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
};

// From a vertex along the tangent that an edge has where the vertex lies on it.
class ZorBasicBodyLinearPointDirection : public ZorBasicBodyLinear {
 public:
  using ZorBasicBodyLinear::ZorBasicBodyLinear;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;

 private:
  ZorBody* CreateGeodesic(const ZorVertex* iVertex, ZorNormalAtVertex iLocated, const ZorMathDirection& iDirection,
                          const Lengths& iLengths, ZorTopData* iTopData) const;
};

// Tangent to an edge at a vertex.
class ZorBasicBodyLinearTangent : public ZorBasicBodyLinear {
 public:
  using ZorBasicBodyLinear::ZorBasicBodyLinear;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
  ZorBody* CreateBasicBody(ZorQelJournalList* iJournal, ZorIBasicBodyResultType* oResultType) override;

 private:
  ZorNormalAtVertex FindSupportFace(const ZorVertex* iVertex, const ZorMathDirection& iTangent, ZorTopData* iTopData) const;
};

// Normal to an edge, to a face, or across an edge in a face.
class ZorBasicBodyLinearNormal : public ZorBasicBodyLinear {
 public:
  using ZorBasicBodyLinear::ZorBasicBodyLinear;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
};
