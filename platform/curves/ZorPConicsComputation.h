#pragma once

#include <array>
#include <vector>

#include "geometry/ZorGeoFactory.h"
#include "system/ZorQelVirtual.h"

// A conic arc in the parameter plane of a planar surface, from the first point of its definition to the last. Points that
// coincide raise "TopOpIntInvalidInput".
class ZorPlatformAPI ZorPConicsComputation : public ZorQelVirtual {
 public:
  using Point = ZorMathPoint2D;

  ZorPConicsComputation(ZorGeoFactory* iFactory, ZorSurface* iSurface);
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }  // the resolution by default
  // A parabola is the answer wherever it fits within the tolerance. On by default.
  void SetParabolaFirst(bool iIsFirst) { _ParabolaFirst = iIsFirst; }
  void SetRelimitation(bool iIsLimited) { _IsLimited = iIsLimited; }  // off: all of an ellipse, starting at the first point

  // Tangents at both ends and a point between them. Only the tangents' lines count, not their senses.
  void SetPConicsDefinition(const std::array<Point, 2>& iEnds, const std::array<ZorMathDirection2D, 2>& iTangents,
                            const Point& iPassing);
  // Start, meeting point of the end tangents, end. The parameter tells how far the arc rises from the middle of the chord towards
  // the meeting point: 0 not at all, 0.5 a parabola, 1 all the way, which is no conic any more.
  void SetPConicsDefinition(const std::array<Point, 3>& iPoints, double iParameter);
  void SetPConicsDefinition(const std::array<Point, 3>& iPoints, const Point& iPassing);
  void SetPConicsDefinition(const std::array<Point, 5>& iPoints);
  void SetPConicsDefinition(const std::array<Point, 4>& iPoints, const ZorMathDirection2D& iTangent, int iPosition);  // from 0

  int Run();                                        // 1 when no arc of one conic answers the definition
  ZorPCurve* GetPConic() const { return _Result; }  // the caller's
  short GetOrientation() const { return 1; }        // the curve runs from the start to the end

 private:
  // Homogeneous coordinates of points and lines, in a frame around the definition.
  using Triple = ZorMathVector;
  struct LinePair {
    Triple First, Second;
  };
  void Begin(const Point* iPoints, std::size_t iCount);
  Triple Normalise(const Point& iPoint) const;
  void SetTangentLines(const Point& iMeeting, const Point& iPassing);
  ZorPCurve* MakeArc(const Point& iEnd, const Triple& iMiddlePole);
  ZorPCurve* MakeEllipse(const Point& iEnd, const Triple& iMiddlePole);

  ZorGeoFactory* _Factory;
  ZorSurface* _Surface;
  double _Tolerance;
  bool _ParabolaFirst = true, _IsLimited = true;

  Point _Origin;  // of the frame: the start
  double _Size = 1;
  Triple _Start, _End;
  // The conic is a mixture of both pairs of lines that goes through the first of these points; the arc holds them all.
  LinePair _Pairs[2];
  std::vector<Triple> _Passing;
  bool _IsStraight = false;
  ZorPCurve* _Result = nullptr;
};
