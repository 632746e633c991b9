#pragma once

#include <functional>
#include <memory>

#include "math/ZorMathPlane.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

// The geometry of a skin that is laid flat: for each face a surface in the plane with the parameters of its old one, so that
// curves in them fit the new one too, and for each edge its curve. All faces are fitted together. What lies between two of them
// is found with them, and they meet there.
class ZorPlatformAPI ZorSkinFit : public ZorQelVirtual {
 public:
  explicit ZorSkinFit(const ZorBody* iSkin);
  ~ZorSkinFit() override;
  // Where places of the skin lie in the plane. Faces follow them as far as a smooth map does; one on an edge counts for its
  // faces.
  void AddPlace(const ZorFace* iFace, const ZorSurParam& iParam, const ZorMathPoint2D& iPlace, double iWeight = 1);
  void AddPlace(const ZorEdge* iEdge, const ZorCrvParam& iParam, const ZorMathPoint2D& iPlace);
  // The edge lies exactly there, by the parameters of its edge curve.
  void Impose(const ZorEdge* iEdge, std::function<ZorMathPoint2D(const ZorCrvParam&)> iPlaceOf);
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }  // between faces and their edges; the resolution by default

  // It may be run again with more places, and goes on from where it was. 0 when all faces meet, 1 when some stay farther apart
  // than the tolerance, and than the faces of the skin do; 2 when there is no map for some.
  int Run();
  // Where a face doesn't follow its places: from the next run on its map may change over a shorter length of the skin there than
  // before, but not below the one given; and the same of its neighbours at their common edges.
  void Refine(const ZorFace* iFace, const std::vector<ZorSurParam>& iWhere, double iLength);
  ZorListPtr<ZorFace> GetMissing() const;     // those without places, or with some that can't be followed
  double GetGap(const ZorEdge* iEdge) const;  // the largest distance of its faces from its curve
  // The caller's. The curve has the parameters of the edge curve.
  ZorNurbsSurface* CreateSurface(const ZorFace* iFace, const ZorMathPlane& iPlane) const;
  ZorNurbsCurve* CreateCurve(const ZorEdge* iEdge, const ZorMathPlane& iPlane) const;

 private:
  struct Data;
  std::unique_ptr<Data> _Data;
  double _Tolerance;
};
