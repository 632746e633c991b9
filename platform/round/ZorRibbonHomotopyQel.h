#pragma once

#include "round/ZorFilletTool.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

class ZorTopData;

// The ball of a fillet at one place of a sharp edge. It grows from nothing in the plane across the edge there; its contacts pass
// over smooth edges on the way.
class ZorPlatformAPI ZorRibbonHomotopyQel : public ZorQelVirtual {
 public:
  // At the edge's place nearest to the point.
  ZorRibbonHomotopyQel(ZorGeoFactory*, ZorTopData*, ZorBody* iBody, ZorEdge* iEdge, const ZorMathPoint& iPoint,
                       const ZorFilletTool* iTool)
      : _Body(iBody), _Edge(iEdge), _Point(iPoint), _Tool(iTool) {}
  int Run();                                         // 0
  int GetDiagnostic() const { return _Diagnostic; }  // 0 none found, 1 found, 2 found with a contact beyond the edge's own faces
  // The edge's own faces and the contacts on their sides, in one order.
  void GetSupports(ZorFace*& oFirst, ZorFace*& oSecond) const;
  void GetPoints(ZorMathPoint& oFirst, ZorMathPoint& oSecond) const;

 private:
  void Grow();

  ZorHandle<ZorBody> _Body;
  ZorEdge* _Edge;
  ZorMathPoint _Point;
  const ZorFilletTool* _Tool;
  int _Diagnostic = 0;
  ZorFace* _Supports[2] = {};
  ZorMathPoint _Contacts[2];
};
