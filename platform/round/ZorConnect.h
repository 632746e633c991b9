#pragma once

#include <vector>

#include "geometry/ZorPCurve.h"
#include "round/ZorFilletTool.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

class ZorGeoFactory;

// The fillets between two surfaces, which may be two parts of one. Its sides are 0 and 1.
class ZorPlatformAPI ZorConnect : public ZorQelVirtual {
 public:
  struct Solution {  // made in the factory, the caller's
    ZorSurface* Surface;
    ZorPCurve* Contacts[2];  // on the surfaces of both sides
  };
  ZorConnect(ZorGeoFactory* iFactory, ZorSurface* iFirst, ZorSurface* iSecond, int iFirstSign, int iSecondSign,
             const ZorConstantFilletTool* iTool)
      : _Factory(iFactory),
        _Tool(iTool),
        _Sides{{ZorHandle<ZorSurface>(iFirst), iFirstSign, {}, {}}, {ZorHandle<ZorSurface>(iSecond), iSecondSign, {}, {}}} {}

  // Where the ball may touch: within both, or within the surface's own limits where none are given.
  void SetLimits(int iSide, const ZorSurLimits& iLimits) { _Sides[iSide].Limits = iLimits; }
  void SetContactLimits(int iSide, const ZorSurLimits& iLimits) { _Sides[iSide].ContactLimits = iLimits; }
  // Kept for who asks.
  void SetSideOption(int iSide, int iOption) { _Sides[iSide].Option = iOption; }
  int GetSideOption(int iSide) const { return _Sides[iSide].Option; }
  void SetOption(int iOption) { _Option = iOption; }
  int GetOption() const { return _Option; }

  int Run();  // 0
  int GetNumberOfSolutions() const { return int(_Solutions.size()); }
  const Solution& GetSolution(int iSolution) const { return _Solutions[iSolution - 1]; }

 private:
  struct Side {
    ZorHandle<ZorSurface> Surface;
    int Sign;  // the ball lies where the surface's own normal points to, for 1, or behind
    ZorSurLimits Limits, ContactLimits;
    int Option = 0;
    ZorSurLimits GetPart() const;
  };
  void FindSolutions();

  ZorGeoFactory* _Factory;
  const ZorConstantFilletTool* _Tool;
  Side _Sides[2];
  int _Option = 0;
  std::vector<Solution> _Solutions;
};
// With skill 0 it has run. Null when the factory or a surface is missing.
ZorPlatformAPI ZorConnect* CreateConnect(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration, ZorSurface* iFirst,
                                         ZorSurface* iSecond, int iFirstSign, int iSecondSign, const ZorConstantFilletTool* iTool,
                                         int iSkill);
