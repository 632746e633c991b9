/*
 * Brings many call forms down to one path. Each CreateBasicBody overload stands for an input
 * signature, whose arguments are sorted into ZorBasicBodyInputs and whose type, subtype and result
 * pointer travel together in a Call. Pick turns both into a body object that serves one call, and
 * Build runs it. What must outlive that object, the circle's data and the plane's normal, stays in
 * the factory's own fields, so the getters answer for earlier calls and depend on their order.
 */
#pragma once

#include "ZorBasicBodyCircular.h"
#include "ZorBasicBodyPlanar.h"

// The basic body factory of one geometry container: picks a body by type, subtype and inputs, runs it, and keeps the data of the
// last circle and the normal of the last plane. It is made by the container that is asked for it, and lives in it.
class ZorBasicBodyFactory2Qel : public ZorIBasicBodyFactory {
  ZorDeclareClass;
  static ZorBaseUnknown* CreateItself() { return new ZorBasicBodyFactory2Qel; }

  // The older form brings a journal but no top data, so no software configuration comes with the
  // call; it has to come from SetSoftwareConfiguration or the default of GetConfig.
  ZorBody* CreateBasicBody(ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, const ZorBody* iBody1, const ZorBody* iBody2,
                           const ZorBody* iBody3, const ZorBody* iBody4, const double* iValue1, const double* iValue2,
                           const double* iValue3, short iOrientation, ZorIBasicBodyGeoType iGeoType, ZorQelJournalList* iJournal,
                           ZorIBasicBodyResultType* oResultType) override;
  // Plain numbers can't be left out as the pointers of other forms can: a 0 here is a real 0.
  // There is no geometry type either; ZorBasicBodyInputs starts with GeoEuclidean.
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, double iA, double iB,
                           double iC, double iD, short iOrientation, ZorIBasicBodyResultType* oResultType) override;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                           const ZorListPtrZorBody* iBodies, const ZorMathSetOfVectors* iVectors, const ZorBody* iSupport,
                           ZorIBasicBodyGeoType iGeoType, ZorIBasicBodyResultType* oResultType) override;
  // Differs from the form above only in the list and support types, so a call with a literal
  // nullptr for both is ambiguous.
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                           const ZorListPtrZorVertex* iVertices, const ZorMathSetOfVectors* iVectors, const ZorFace* iSupport,
                           ZorIBasicBodyGeoType iGeoType, ZorIBasicBodyResultType* oResultType) override;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, const ZorBody* iBody1,
                           const ZorBody* iBody2, const ZorBody* iBody3, const ZorBody* iBody4, const ZorBody* iBody5,
                           short iFirst, short iSecond, ZorIBasicBodyGeoType iGeoType,
                           ZorIBasicBodyResultType* oResultType) override;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, const ZorBody* iBody1,
                           const ZorBody* iBody2, const ZorBody* iBody3, const ZorBody* iBody4, const double* iValue1,
                           const double* iValue2, const double* iValue3, short iOrientation, ZorIBasicBodyGeoType iGeoType,
                           ZorIBasicBodyResultType* oResultType) override;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, const ZorVertex* iVertex,
                           const ZorEdge* iEdge1, const ZorEdge* iEdge2, const double* iValue, short iOrientation,
                           ZorIBasicBodyResultType* oResultType) override;
  // ZorBasicBodyInputs::SetVertex keeps positions: with the first vertex null and the second
  // given, input 0 is absent and input 1 filled. AddBody would put that lone vertex into input 0.
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                           const ZorVertex* iVertex1, const ZorVertex* iVertex2, const ZorVertex* iVertex3, const ZorFace* iFace,
                           const double* iValue1, const double* iValue2, const double* iValue3, short iOrientation,
                           ZorIBasicBodyGeoType iGeoType, ZorIBasicBodyResultType* oResultType) override;
  // Linear and planar bodies use the orientation as a factor on a direction: 1 keeps it, -1
  // reverses it, and 0 would leave no direction.
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                           const ZorVertex* iVertex1, const ZorVertex* iVertex2, const ZorFace* iFace, const double* iValue1,
                           const double* iValue2, const double* iValue3, short iOrientation, ZorIBasicBodyGeoType iGeoType,
                           ZorIBasicBodyResultType* oResultType) override;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, const ZorVertex* iVertex,
                           const ZorEdge* iEdge, const ZorFace* iFace, const double* iValue1, const double* iValue2,
                           const double* iValue3, short iOrientation, ZorIBasicBodyGeoType iGeoType,
                           ZorIBasicBodyResultType* oResultType) override;
  void SetSoftwareConfiguration(ZorSoftwareConfiguration* iConfiguration) override { _Configuration = iConfiguration; }
  ZorSoftwareConfiguration* GetSoftwareConfiguration() const override { return _Configuration; }
  unsigned char GetCircularData(ZorMathPoint& oCenter, double& oRadius, ZorMathDirection& oFirstDirection,
                                ZorMathDirection& oSecondDirection, double& oStartAngle, double& oEndAngle) const override;
  // Settles the sense of a plane's normal: with (0, 0, 1) imposed, a horizontal plane gets (0, 0,
  // 1) and not (0, 0, -1).
  void SetNormalePlane(const ZorMathVector& iNormal) override;
  void GetNormalePlane(ZorMathVector& oNormal) const override;

 private:
  // The input signatures, each of which knows its own kinds of bodies.
  enum class Form { FourBodies, Numbers, BodyList, VertexList, TwoEdges, ThreeVertices, TwoVertices, Mixed };
  // No member has a default, and one left out of a braced list becomes zero, which for Signature
  // means FourBodies.
  struct Call {
    Form Signature;
    ZorIBasicBodyType Type;
    ZorIBasicBodySubType SubType;
    ZorIBasicBodyResultType* ResultType;
  };
  // The caller owns the object, which holds its own copy of the inputs; the vectors and the
  // support body in them remain plain pointers.
  std::unique_ptr<ZorBasicBodyQel> Pick(const Call& iCall, const ZorBasicBodyInputs& iInputs) const;
  ZorSoftwareConfiguration* GetConfig();  // a default one when the caller has set none
  void RecordFeature(const ZorBasicBodyQel* iBody, bool iIsOldForm);
  // With `iIsOldForm` the body's journal form runs.
  ZorBody* Build(const Call& iCall, const ZorBasicBodyInputs& iInputs, ZorTopData* iTopData, bool iIsOldForm = false);
  // The array reference takes exactly four entries, so shorter calls fill up with nulls and a
  // fifth body has no place here.
  ZorBody* BuildFromBodies(const Call& iCall, const ZorBody* const (&iBodies)[4], ZorBasicBodyInputs& ioInputs,
                           ZorTopData* iTopData, bool iIsOldForm);
  ZorBody* BuildStandardSpline(ZorTopData* iTopData, const ZorListPtrZorBody* iBodies, const ZorMathSetOfVectors* iVectors,
                               const ZorBody* iSupport);

  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  // Empty is not the same as a circle of radius 0, which is what a default ZorCircularData would
  // show.
  std::optional<ZorCircularData> _CircularData;
  // Kept apart because one is a wish for planes to come and the other a result.
  std::optional<ZorMathVector> _ImposedNormal, _BuiltNormal;
};
