#pragma once

#include "geodesic/ZorGeodesicPath.h"
#include "topology/ZorTopOperator.h"

// The geodesic of a shell from a point in a direction for a length, as one wire on the shell: an edge for each face crossed, all
// forward, each with its link to the face below. Shorter than asked for when it meets a free border; none when it leaves at once.
class ZorPlatformAPI ZorSketchGeodesic : public ZorTopOperator {
 public:
  ZorSketchGeodesic(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iShell, const ZorMathVector& iDirection,
                    double iLength)
      : ZorTopOperator(iFactory, iTopData), _Shell(iShell), _Direction(iDirection), _Length(iLength) {}
  void SetStart(ZorFace* iFace, const ZorSurParam& iParam) {
    _Face = iFace;
    _Param = iParam;
  }
  int RunOperator() override;
  void Remove() { delete this; }

 private:
  const ZorBody* _Shell;
  ZorMathVector _Direction;
  double _Length;
  ZorFace* _Face = nullptr;
  ZorSurParam _Param;
};
// The second geometry and the body are not used.
ZorPlatformAPI ZorSketchGeodesic* CreateGeodesicPointDir(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iShell,
                                                         void*, const ZorMathVector& iDirection, double iLength, ZorBody*,
                                                         int iSkill, int);

// The path as a wire body on the walked body's faces. Null for a path without pieces.
ZorPlatformAPI ZorBody* ZorCreateWireOfPath(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorGeodesicPath& iPath);
