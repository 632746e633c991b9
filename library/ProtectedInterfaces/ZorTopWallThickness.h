#pragma once

#include "ZorBrindleExport.h"
#include "ZorWallThicknessPolyhedralBody.h"
#include "topology/ZorTopOperator.h"

class ZorTopWallThickness3DImpl;
using ZorTopWallThicknessImpl = ZorTopWallThickness3DImpl;

// Measures how thick the matter of a solid is at each vertex of a mesh of its faces. The model gets nothing new: the result is a
// measured mesh of its own.
class ZorBrindleAPI ZorTopWallThickness : public ZorTopOperator {
 public:
  ZorTopWallThickness(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorTopWallThicknessImpl* iImpl);
  ~ZorTopWallThickness() override;

  virtual HRESULT SetTessellationSettings(double iSag, double iMaxLength);  // E_FAIL here
  HRESULT DoGlobalAnalysis(double iSag, double iMaxLength) { return SetTessellationSettings(iSag, iMaxLength); }
  // What the last run measured, now the caller's; null when there is nothing, or nothing any more.
  ZorWallThicknessPolyhedralBody* DetachResultingPolyhedralBody();
  HRESULT UseSphereMethod() { return S_OK; }
  ZorTopWallThicknessImpl* GetWallThicknessImpl();
};

// Two ways to measure, both exact within the sag:
//   spheres  the diameter of the largest sphere inside the matter that touches the face there. 0 on sharp convex edges.
//   rays     the way through the matter along the normal. 0 where a wall beside leans over the face.
//
// `Run` answers 0 when everything is measured, 1 for a body without volume and E_FAIL when nothing can be meshed. A face that
// can't be, because its border crosses itself say, is left out: `Run` then answers 2, a warning holds such faces, and the matter
// ends nowhere behind them. It raises
// "TopOpInWTAVolumeContainsFreeEdge_ERR_8252" or "TopOpInWTANonManifold_ERR_8251" for a volume that its faces don't close or that
// touches itself along an edge: the diagnoses hold bodies of the edges to blame and of their faces, which stay in the factory.
// After a failure the result of the run before is still there. A second run on an unchanged body is quicker.
class ZorBrindleAPI ZorTopWallThickness3D : public ZorTopWallThickness {
 public:
  enum MethodType : std::int32_t { SphereMethod = 0, NormalRayMethod = 1 };
  using ZorTopWallThickness::ZorTopWallThickness;

  int RunOperator() override;
  // How far the mesh may lie from the faces, and its longest edge (mm): at first 0.1, and 1.5 percent of the size of the body.
  // A longest edge of 0 or less leaves edges as long as the sag allows.
  HRESULT SetTessellationSettings(double iSag, double iMaxLength) override;
  HRESULT UseSphereMethod();
  HRESULT UseNormalRayMethod();
  HRESULT GetMethod(MethodType& oMethod);
  ZorTopWallThickness3DImpl* GetWallThickness3DImpl() { return GetWallThicknessImpl(); }
};

// Null without factory, top data or body. The caller runs and deletes the operator.
ZorBrindleAPI ZorTopWallThickness3D* ZorCreateTopWallThickness3D(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
ZorBrindleAPI ZorTopWallThickness* ZorCreateTopWallThickness(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
