#pragma once

#include "ZorBasicBodyQel.h"
#include "math/ZorMathPlane.h"

// A face on a plane.
class ZorBasicBodyPlanar : public ZorBasicBodyQel {
 public:
  using ZorBasicBodyQel::ZorBasicBodyQel;
  // The plane's normal will not lean against this one.
  void SetNormale(const ZorMathVector& iNormal) { _Imposed = iNormal; }
  // Of the plane that was built; an internal error before.
  ZorMathVector GetNormale() const;

 protected:
  ZorBody* ComputePlane(ZorTopData* iTopData, ZorMathPlane iPlane);
  // Of a straight edge, in the sense given; none when it is curved.
  std::optional<ZorMathDirection> GetOrientedDirection(ZorTopData* iTopData, const ZorEdge* iEdge, short iOrientation) const;
  ZorMathDirection Oriented(const ZorMathVector& iVector) const { return iVector * static_cast<double>(_Inputs.Orientation); }
  // The vertex to locate on edges and faces: the second input when there is one.
  const ZorVertex* VertexToLocate() const { return _Inputs.Vertices[1] ? FirstVertex(1) : FirstVertex(0); }

 private:
  std::optional<ZorMathVector> _Imposed, _Built;
};

#define ZorDeclarePlanarBody(Class)                                                                \
  class Class : public ZorBasicBodyPlanar {                                                        \
   public:                                                                                         \
    using ZorBasicBodyPlanar::ZorBasicBodyPlanar;                                                  \
    using ZorBasicBodyQel::CreateBasicBody;                                                        \
    ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override; \
  }
ZorDeclarePlanarBody(ZorBasicBodyPlanarMultiPoints);     // through three points
ZorDeclarePlanarBody(ZorBasicBodyPlanarMeanOfPoints);    // the mean plane of three points or more
ZorDeclarePlanarBody(ZorBasicBodyPlanarEquation);        // a x + b y + c z = d
ZorDeclarePlanarBody(ZorBasicBodyPlanarCurve);           // that carries a planar wire
ZorDeclarePlanarBody(ZorBasicBodyPlanarDirections);      // spanned by two straight edges
ZorDeclarePlanarBody(ZorBasicBodyPlanarPointDirection);  // through a point, with the tangent and the start of an edge
ZorDeclarePlanarBody(ZorBasicBodyPlanarNormal);          // normal to a wire, or to a direction of a face
ZorDeclarePlanarBody(ZorBasicBodyPlanarTangent);         // tangent to a face or wire, or a face's plane turned about an edge

// Parallel to a planar face, at a distance or through a point.
class ZorBasicBodyPlanarOffset : public ZorBasicBodyPlanar {
 public:
  using ZorBasicBodyPlanar::ZorBasicBodyPlanar;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
  ZorBody* CreateBasicBody(ZorQelJournalList* iJournal, ZorIBasicBodyResultType* oResultType) override;
  void SetConfiguration(ZorSoftwareConfiguration* iConfiguration) { _Configuration = iConfiguration; }  // of the journal form

 private:
  // `ioOrigin` moves into the face when the plane's own origin lies outside it.
  ZorMathPlane ComputeOffset(int iLevel, ZorIBasicBodyResultType* oResultType) const;
  ZorHandle<ZorSoftwareConfiguration> _Configuration;
};
