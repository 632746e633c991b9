#pragma once

#include "ZorRegulTools.h"

// How far faces can be offset.
class ZorRegulCheck {
 public:
  enum Answer : int { Pointed = -1, Possible = 0, Impossible = 1 };
  explicit ZorRegulCheck(const ZorRegulContext& iContext) : _Context(iContext) {}

  // The offset runs along the face's own normal, for sign -1 against it. Within the box, or all over the face.
  Answer Run(const ZorFace* iFace, int iSign, double iOffset, const ZorSurLimits& iBox = {});
  // That the face takes to that side; infinite without limit, 0 when it can't be told. Kept when the face is pointed.
  double GetMaxOffset() const { return _MaxOffset; }

  // Along one edge of the face alone.
  bool IsPossibleAt(const ZorEdge* iEdge, const ZorFace* iFace, int iSign, double iOffset) const;

 private:
  const ZorRegulContext& _Context;
  double _MaxOffset = 0;
};
