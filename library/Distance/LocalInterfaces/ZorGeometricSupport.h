#pragma once

#include "topology/ZorBody.h"

// What carries a point of a skin: a face, and the edge where the point lies on its border. Parameters are those of the surface
// and of the edge's p-curve there. Nothing is found where the body has no face.
struct ZorGeometricSupport {
  ZorCell* Cell = nullptr;  // the edge when the point was looked for as the nearest one, else the face
  ZorFace* Face = nullptr;
  ZorSurface* Surface = nullptr;
  ZorSurParam SurParam;
  ZorEdge* Edge = nullptr;
  ZorPCurve* PCurve = nullptr;
  ZorCrvParam CrvParam;
  ZorMathPoint Point;
  bool IsFound() const { return Face != nullptr; }

  // The nearest foot of the point.
  static ZorGeometricSupport FindGeometricSupportFromPoint(const ZorBody* iBody, const ZorMathPoint& iPoint);
  // Where the line through the point meets the body, nearest to `iNear`.
  static ZorGeometricSupport FindGeometricSupportFromPoint(const ZorBody* iBody, const ZorMathPoint& iPoint,
                                                           const ZorMathVector& iDirection, const ZorMathPoint& iNear);
  // The nearest point of the body, up to 10 m away. Where no face carries it, only the cell is told.
  static ZorGeometricSupport FindMinDistGeometricSupportFromPoint(const ZorBody* iBody, const ZorMathPoint& iPoint);

  void TakeFace(ZorFace* iFace, const ZorSurParam& iParam);  // alone
  void TakeEdge(ZorEdge* iEdge, const ZorCrvParam& iParam);  // of the face, at the parameter of its edge curve
};
