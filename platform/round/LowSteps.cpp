#include "round/LowSteps.h"

BallStation BallAtStep(const SharpSolid& iSolid, const ChainStep& iStep, int iWhich, BallStation iGuess) {
  const gp_Vec& between = iStep.End->Between;
  const int wall =
      iGuess.On[0].Face >= 0 && (iGuess.Point[0] - between).Magnitude() < (iGuess.Point[1] - between).Magnitude() ? 0 : 1;
  iGuess.On[wall] = iStep.End->Wall;
  iGuess.On[1 - wall] = iStep.End->Floors[iWhich];
  iGuess.Radius = iStep.Shape.Radii[iWhich];
  iGuess.Growth = iGuess.Swell = 0;
  BallRoller(iSolid.Net(), iGuess.Radius, iWhich == 0 ? -1 : 1).Complete(iGuess);
  return iGuess;
}
