#pragma once

#include "geometry/ZorGeoFactory.h"
#include "math/ZorMathSetOfPointsND.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// The feet of one curve's points on another, grown from a pair of parameters both ways until one of the curves ends.
class ZorPlatformAPI ZorProjectionCrvCrv : public ZorQelVirtual {
 public:
  // Why the stretch ends at its low or high end on the first curve.
  enum Diagnostic : int {
    Unknown = 0,
    FirstEnds = 1,         // the first curve's own limit
    SecondEnds = 2,        // the second curve's limit, where its wire may go on
    SecondLeavesWire = 3,  // the second curve's limit, which is an end of its wire
  };
  ZorProjectionCrvCrv(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration, ZorCurve* iFirst,
                      const ZorCrvLimits& iFirstLimits, ZorCurve* iSecond, const ZorCrvLimits& iSecondLimits);
  void SetInitParams(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond);  // near a foot
  void SetAreWireLimits(bool iLow, bool iHigh);                               // of the second curve

  // The number of pairs. Below 1 there is no result: 0 when the start leads to no foot or the stretch has no length, -1 when the
  // input makes no sense.
  int Run();
  const ZorMathSetOfPointsND& GetResult() const { return _Pairs; }  // (first parameter, second parameter), the first one rising
  int GetInitIndex() const { return _InitIndex; }                   // of the start among them
  void GetDiagnostics(int& oLow, int& oHigh) const;
  // The second parameters for given first ones, which lie in the stretch or else count as its nearest end. 0, or -1 without
  // result.
  int ComputeImages(const ZorMathSetOfPointsND& iParameters, ZorMathSetOfPointsND& oImages) const;

 private:
  struct Pair {
    double First, Second;
  };
  bool FindFoot(Pair& ioPair) const;
  Diagnostic March(const Pair& iStart, int iSense, std::vector<Pair>& oPairs) const;

  ZorHandle<ZorCurve> _First, _Second;
  ZorMathInterval _FirstPart, _SecondPart;
  Pair _Start{0, 0};
  bool _IsWireEnd[2] = {false, false};
  ZorMathSetOfPointsND _Pairs{2};
  int _InitIndex = 0;
  int _Diagnostics[2] = {Unknown, Unknown};
};
