#pragma once

#include "ZorBrindleExport.h"
#include "math/ZorMathSetOfPoints.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// Builds simple bodies (lines, circles, planes, points on wires, splines) from a few inputs, chosen by type and subtype. A caller
// finds it by asking a geometry factory, or any object in it, for this interface. The operations keep this order.
class ZorBrindleAPI ZorIBasicBodyFactory : public ZorBaseUnknown {
  ZorDeclareClass;

  enum ZorIBasicBodyType : std::int32_t {
    TypeLinear = 0,
    TypeCircular = 1,
    TypeCircularComplementary = 2,
    TypeCircularDirect = 3,
    TypeSpline = 4,
    TypePlanar = 5,
    TypePoint = 6
  };
  enum ZorIBasicBodySubType : std::int32_t {
    SubTypeTangent = 0,
    SubTypeNormal = 1,
    SubTypePointToPoint = 2,
    SubTypePointDirection = 3,
    SubTypeMultiPoints = 4,
    SubTypeCenterRadius = 5,
    SubTypeCenterPoint = 6,
    SubTypePointsRadius = 7,
    SubTypeDirections = 8,
    SubTypeCurve = 9,
    SubTypeEquation = 10,
    SubTypeOffset = 11,
    SubTypeMeanOfPoints = 12,
    SubTypeStandardSpline = 13,
    SubTypeWilsonFohler = 14
  };
  // Where the geometry is built. The last two need a support face.
  enum ZorIBasicBodyGeoType : std::int32_t {
    GeoEuclidean = 0,  // in space
    GeoOnSupport = 1,  // in the parameters of the support
    GeoGeodesic = 2    // a geodesic of the support
  };
  // How a body or a locator found its geometry.
  enum ZorIBasicBodyResultType : std::int32_t {
    ResultNone = 0,            // nothing located, or failed
    ResultPlaneNormal = 2,     // the normal of a single planar face
    ResultOnEdge = 5,          // the vertex lies on an edge
    ResultNearestOnEdge = 6,   // the vertex was put on the nearest edge
    ResultOnFace = 10,         // the vertex lies on a face
    ResultNearestOnFace = 11,  // the vertex was put on the nearest face
    ResultInSpace = 13         // computed without a support
  };

  virtual ZorBody* CreateBasicBody(ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, const ZorBody* iBody1,
                                   const ZorBody* iBody2, const ZorBody* iBody3, const ZorBody* iBody4, const double* iValue1,
                                   const double* iValue2, const double* iValue3, short iOrientation,
                                   ZorIBasicBodyGeoType iGeoType, ZorQelJournalList* iJournal,
                                   ZorIBasicBodyResultType* oResultType) = 0;
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, double iA,
                                   double iB, double iC, double iD, short iOrientation, ZorIBasicBodyResultType* oResultType) = 0;
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                   const ZorListPtrZorBody* iBodies, const ZorMathSetOfVectors* iVectors, const ZorBody* iSupport,
                                   ZorIBasicBodyGeoType iGeoType, ZorIBasicBodyResultType* oResultType) = 0;
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                   const ZorListPtrZorVertex* iVertices, const ZorMathSetOfVectors* iVectors,
                                   const ZorFace* iSupport, ZorIBasicBodyGeoType iGeoType,
                                   ZorIBasicBodyResultType* oResultType) = 0;
  // Builds nothing and answers null.
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                   const ZorBody* iBody1, const ZorBody* iBody2, const ZorBody* iBody3, const ZorBody* iBody4,
                                   const ZorBody* iBody5, short iOrientation1, short iOrientation2, ZorIBasicBodyGeoType iGeoType,
                                   ZorIBasicBodyResultType* oResultType) = 0;
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                   const ZorBody* iBody1, const ZorBody* iBody2, const ZorBody* iBody3, const ZorBody* iBody4,
                                   const double* iValue1, const double* iValue2, const double* iValue3, short iOrientation,
                                   ZorIBasicBodyGeoType iGeoType, ZorIBasicBodyResultType* oResultType) = 0;
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                   const ZorVertex* iVertex, const ZorEdge* iEdge1, const ZorEdge* iEdge2, const double* iValue,
                                   short iOrientation, ZorIBasicBodyResultType* oResultType) = 0;
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                   const ZorVertex* iVertex1, const ZorVertex* iVertex2, const ZorVertex* iVertex3,
                                   const ZorFace* iFace, const double* iValue1, const double* iValue2, const double* iValue3,
                                   short iOrientation, ZorIBasicBodyGeoType iGeoType, ZorIBasicBodyResultType* oResultType) = 0;
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                   const ZorVertex* iVertex1, const ZorVertex* iVertex2, const ZorFace* iFace,
                                   const double* iValue1, const double* iValue2, const double* iValue3, short iOrientation,
                                   ZorIBasicBodyGeoType iGeoType, ZorIBasicBodyResultType* oResultType) = 0;
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                   const ZorVertex* iVertex, const ZorEdge* iEdge, const ZorFace* iFace, const double* iValue1,
                                   const double* iValue2, const double* iValue3, short iOrientation,
                                   ZorIBasicBodyGeoType iGeoType, ZorIBasicBodyResultType* oResultType) = 0;

  virtual void SetSoftwareConfiguration(ZorSoftwareConfiguration* iConfig) = 0;
  virtual ZorSoftwareConfiguration* GetSoftwareConfiguration() const = 0;
  // Of the last circle built; true when there is one.
  virtual unsigned char GetCircularData(ZorMathPoint& oCenter, double& oRadius, ZorMathDirection& oFirstDirection,
                                        ZorMathDirection& oSecondDirection, double& oStartAngle, double& oEndAngle) const = 0;
  // Of the last plane built.
  virtual void SetNormalePlane(const ZorMathVector& iNormal) = 0;
  virtual void GetNormalePlane(ZorMathVector& oNormal) const = 0;
};
using ZorIBasicBodyFactory_var = ZorHandle<ZorIBasicBodyFactory>;
