#pragma once

#include "Registration/ZorBrindleTested.h"

// What lies between two neighbouring supports.
class ZorBrindleTested ZorAutoFilletFaceLink {
 public:
  int GetKind() const { return _Kind; }  // +1 convex, -1 concave, 0 both
  void SetKind(int iKind) { _Kind = iKind; }
  // Of fillets on convex and on concave edges; 0 for none.
  double GetFirstRadius() const { return _FirstRadius; }
  double GetSecondRadius() const { return _SecondRadius; }
  void SetFirstRadius(double iRadius) { _FirstRadius = iRadius; }
  void SetSecondRadius(double iRadius) { _SecondRadius = iRadius; }
  // They share no edge, but a neighbour.
  bool IsThroughCommonNeighbour() const { return _IsThroughCommonNeighbour; }
  void SetThroughCommonNeighbour() { _IsThroughCommonNeighbour = true; }

 private:
  int _Kind = 0;
  double _FirstRadius = 0, _SecondRadius = 0;
  bool _IsThroughCommonNeighbour = false;
};
