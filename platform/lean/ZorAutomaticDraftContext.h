#pragma once

#include <optional>

#include "topology/ZorBody.h"

class ZorSoftwareConfiguration;

// With it a draft answers the drafted strip alone, as an open skin. The caller keeps it until the draft has run.
class ZorAutomaticDraftContext {
 public:
  ZorAutomaticDraftContext(ZorGeoFactory*, ZorSoftwareConfiguration*) {}

  // Add: the strip runs against the pulling direction and outwards. Remove: along it and inwards.
  void SetAddMode() { _IsAdding = true; }
  void SetRemoveMode() { _IsAdding = false; }
  bool IsAdding() const { return _IsAdding; }
  // The length along the rulings.
  void SetDraftSkinHeight(double iHeight) { _SkinHeight = iHeight; }
  double GetDraftSkinHeight() const { return _SkinHeight; }

  // Where the line that carries the strip leans by less than this to the pulling direction the strip ends, in degrees.
  void SetCriticalPointStoppingAngle(double iDegrees) { _StoppingAngle = iDegrees; }
  double GetCriticalPointStoppingAngle() const { return _StoppingAngle; }
  void SetStopRibbonBeforeCriticalPoint(int iIsStopped) { _IsStoppedBefore = iIsStopped != 0; }
  bool IsStoppedBeforeCriticalPoint() const { return _IsStoppedBefore; }

  // The heights needed along single surfaces or edge curves.
  struct SurfaceHeights {
    ZorListPtr<ZorGeometry> Surfaces;
    ZorRawColldouble Highest, Lowest;
  };
  void SetDraftSurfaceHeights(const ZorListPtr<ZorGeometry>& iSurfaces, const ZorRawColldouble& iHighest,
                              const ZorRawColldouble& iLowest) {
    _SurfaceHeights = {iSurfaces, iHighest, iLowest};
  }
  const SurfaceHeights& GetDraftSurfaceHeights() const { return _SurfaceHeights; }
  void SetPartingForTwistDetection(ZorBody* iParting) { _TwistParting = iParting; }
  ZorBody* GetPartingForTwistDetection() const { return _TwistParting; }

  // Where the strip begins and ends on the line that carries it, with the faces there. Without them it runs as far as the line.
  struct RibbonPoint {
    ZorMathPoint Position;
    ZorListPtr<ZorFace> Faces;
  };
  void SetRibbonStartPoint(const ZorMathPoint& iPosition, const ZorListPtr<ZorFace>& iFaces) { _Start = {iPosition, iFaces}; }
  void SetRibbonEndPoint(const ZorMathPoint& iPosition, const ZorListPtr<ZorFace>& iFaces) { _End = {iPosition, iFaces}; }
  // Of the parts that one end alone leaves, or two on a ring, the strip is the one nearest to this point; else the longer one.
  void SetRibbonInnerPoint(const ZorMathPoint& iPosition) { _Inner = iPosition; }
  const std::optional<ZorMathPoint>& GetRibbonInnerPoint() const { return _Inner; }
  const std::optional<RibbonPoint>& GetRibbonStartPoint() const { return _Start; }
  const std::optional<RibbonPoint>& GetRibbonEndPoint() const { return _End; }

 private:
  bool _IsAdding = true, _IsStoppedBefore = false;
  double _SkinHeight = 0, _StoppingAngle = 0;
  SurfaceHeights _SurfaceHeights;
  ZorBody* _TwistParting = nullptr;
  std::optional<RibbonPoint> _Start, _End;
  std::optional<ZorMathPoint> _Inner;
};
