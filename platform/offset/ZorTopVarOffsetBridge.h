#pragma once

#include "math/ZorMathLine.h"
#include "offset/ZorOffsetOperator.h"

class SmoothField;
struct ToldValue;
struct ValueRange;

// Moves a smooth skin along its normals by a value that varies over it: exact on the wires where it is told, as even as can be
// between them, and within the range of what is told. Towards neighbours that move by a constant value it is level, so that both
// go on smoothly.
class ZorPlatformAPI ZorTopVarOffsetBridge : public ZorOffsetOperator {
 public:
  // Null without skin. One value for each constant wire.
  static ZorTopVarOffsetBridge* Create(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                       const ZorListPtr<ZorBody>& iConstantWires, const ZorRawColldouble& iValues);
  void DeactivateG1OnVariableArea() { _IsLevelAtNeighbours = false; }
  // The skin together with its neighbours, and those faces of them that move by a constant value.
  void SetSewnSurface(ZorBody* iSurface) { _SewnSurface = iSurface; }
  void SetSmoothContactFaces(const ZorListPtr<ZorFace>& iFaces) { _ContactFaces = iFaces; }
  void AddMediumCurve(ZorBody* iWire, double iValue) { AddVariableWire(iWire, iValue, iValue); }
  // From the first value at the wire's start evenly to the last one at its end. Where one of the lines starts on the wire, it
  // passes that line's value.
  void AddVariableWire(ZorBody* iWire, double iFirst, double iLast, const ZorListVal<ZorMathLine>& iLines = {},
                       const ZorRawColldouble& iValues = {});

  // 0 when the value changes faster than the way between two places grows; they are answered then.
  int IsVariationAcceptable(ZorMathPoint& oFirst, ZorMathPoint& oSecond) const;
  int RunOperator() override;  // 1
  void GetTrickyFaces(ZorListPtr<ZorFace>& oFaces) const { GetRefused(0, oFaces); }

 private:
  ZorTopVarOffsetBridge(ZorBody* iSkin, ZorTopData* iTopData) : ZorOffsetOperator(iSkin, iTopData, {0, 0}) {}
  struct Wire {
    ZorHandle<ZorBody> Body;
    double First, Last;
    ZorListVal<ZorMathLine> Lines;
    ZorRawColldouble Values;
  };
  class Track;
  std::vector<Track> MakeTracks() const;
  bool HasTear(const std::vector<Track>& iTracks) const;
  bool HasLevelTrack(const std::vector<Track>& iTracks) const;
  std::vector<ToldValue> TellAlong(const std::vector<Track>& iTracks, const ValueRange* iRange) const;
  bool StaysInRange(const SmoothField& iField, const ValueRange& iRange) const;
  MovedFacesResult Vary(const std::vector<Track>& iTracks) const;

  std::vector<Wire> _Wires;
  ZorHandle<ZorBody> _SewnSurface;
  ZorListPtr<ZorFace> _ContactFaces;
  bool _IsLevelAtNeighbours = true;
};
