#pragma once

#include <optional>

#include "TopologyTools/ZorOrientedCells.h"
#include "ZorBasicTopErrors.h"
#include "ZorIBasicBodyFactory.h"
#include "math/ZorMathSetOfPoints.h"
#include "topology/ZorBody.h"
#include "topology/ZorCellPlace.h"
#include "topology/ZorTopData.h"

using ZorIBasicBodyResultType = ZorIBasicBodyFactory::ZorIBasicBodyResultType;
using ZorIBasicBodyGeoType = ZorIBasicBodyFactory::ZorIBasicBodyGeoType;

// The inputs of one call to the basic body factory, sorted into vertices, edges and faces whatever form the caller used. An input
// that was not given is absent; one that was given may still be an empty list.
struct ZorBasicBodyInputs {
  std::optional<ZorListPtr<ZorVertex>> Vertices[3];
  std::optional<ZorOrientedCells<ZorEdge>> Edges[3];
  std::optional<ZorOrientedCells<ZorFace>> Faces;
  const ZorMathSetOfVectors* Vectors = nullptr;
  std::optional<double> Values[4];  // their meaning is the body's: an angle in degrees, a length, a radius ...
  short Orientation = 1;
  ZorIBasicBodyGeoType GeoType = ZorIBasicBodyFactory::GeoEuclidean;
  ZorBody* SupportBody = nullptr;  // the last body whose faces were taken

  // Null cells leave their input absent. Inputs count from 0.
  void SetVertex(int iInput, const ZorVertex* iVertex);
  void SetEdge(int iInput, const ZorEdge* iEdge);
  void AddFace(const ZorFace* iFace);
  // Vertices and edges go to the first free input, faces add up. A body without cells is an invalid argument.
  void AddBody(const ZorBody* iBody);
  void SetValues(const double* iFirst, const double* iSecond, const double* iThird);
  // Bodies on a support or along it need faces.
  void CheckSupport() const;
};

// Where a vertex lies on edges or faces, and the oriented tangent or normal there.
struct ZorTangentAtVertex : ZorPlaceOnEdge {
  ZorMathDirection Tangent;
  ZorIBasicBodyResultType Result = ZorIBasicBodyFactory::ResultNone;
  ZorMathPoint Point;
};
struct ZorNormalAtVertex : ZorPlaceOnFace {
  ZorMathDirection Normal;
  ZorIBasicBodyResultType Result = ZorIBasicBodyFactory::ResultNone;
  ZorMathPoint Point;
};

// Base of the bodies that the basic body factory builds. One object serves one call.
class ZorBasicBodyQel {
 public:
  ZorBasicBodyQel(ZorGeoFactory* iFactory, const ZorBasicBodyInputs& iInputs) : _Factory(iFactory), _Inputs(iInputs) {}
  ZorBasicBodyQel(const ZorBasicBodyQel&) = delete;
  ZorBasicBodyQel& operator=(const ZorBasicBodyQel&) = delete;
  virtual ~ZorBasicBodyQel() = default;

  // The new body is the caller's. Errors of the library tell what was wrong.
  virtual ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) = 0;
  // The older form, which only some bodies answer.
  virtual ZorBody* CreateBasicBody(ZorQelJournalList* iJournal, ZorIBasicBodyResultType* oResultType);

 protected:
  // The tangent of the edges at the vertex. With `iDirectionOnly` a single straight edge answers for itself: the vertex is not
  // looked for, and only tangent and edge are filled.
  ZorTangentAtVertex FindTangent(const ZorOrientedCells<ZorEdge>& iEdges, ZorTopData* iTopData, const ZorVertex* iVertex,
                                 ZorIBasicBodyResultType* oResultType = nullptr, bool iDirectionOnly = false) const;
  // The normal of the faces at the vertex. With `iDirectionOnly` a single planar face answers for itself.
  ZorNormalAtVertex FindNormal(const ZorOrientedCells<ZorFace>& iFaces, ZorTopData* iTopData, const ZorVertex* iVertex,
                               ZorIBasicBodyResultType* oResultType = nullptr, bool iDirectionOnly = false) const;
  // A vector in space as steps of the surface's parameters.
  ZorMathVector2D GetVectorOnSurface(ZorTopData* iTopData, const ZorMathVector& iVector, const ZorSurface* iSurface,
                                     const ZorSurParam& iParam) const;

  // The second derivative of the edge's curve at the vertex; nothing where it runs straight (bends less than any model could
  // show).
  std::optional<ZorMathVector> GetBend(const ZorTangentAtVertex& iLocated) const;

  // One edge on the curve within its limits, or one face on the plane, reported in the journal as created from nothing.
  ZorBody* CreateBody(ZorCurve* iCurve, ZorTopData* iTopData) const;
  ZorBody* CreateBody(ZorPlane* iPlane, ZorTopData* iTopData) const;

  const ZorVertex* FirstVertex(int iInput) const;  // from 0; null when the input is absent or empty
  ZorMathPoint PointOf(const ZorVertex* iVertex) const { return iVertex ? iVertex->GetMathPoint() : ZorMathPoint(); }

  ZorHandle<ZorGeoFactory> _Factory;
  ZorBasicBodyInputs _Inputs;
};

inline int LevelOf(const ZorTopData* iTopData, const char* iFeature = "") {
  return GetQelLevel(iTopData ? iTopData->GetSoftwareConfiguration() : nullptr, iFeature);
}
inline void SetResultType(ZorIBasicBodyResultType* oResultType, ZorIBasicBodyResultType iValue) {
  if (oResultType) *oResultType = iValue;
}
