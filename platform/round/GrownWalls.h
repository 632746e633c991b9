#pragma once

#include "round/BallRoller.h"

// Where a strip passes an opening of a support, the walls in it may be unable to go on straight up to the strip, as LongerWalls.h
// has it: the support is round, or the opening cuts both supports. They then go on on their own surfaces.
bool CanGrow(const FaceNet& iNet, int iRim, double iSign);

// The border of the support over which the ball leaves it, for side 0, or comes back.
int FindRim(const FaceNet& iNet, const BallStrip::Opening& iOpening, int iSide);

// What parts the opening from the strip, near it: all that lies in front of its walls is open. Empty where a wall can't grow.
std::vector<TopoDS_Face> MakeGrownWalls(const FaceNet& iNet, const BallStrip::Opening& iOpening, double iSign);
// The same of the walls beyond given borders of the supports.
std::vector<TopoDS_Face> MakeGrownWalls(const FaceNet& iNet, const std::vector<int>& iRims, const Bnd_Box& iPlace, double iSign);
// Whether all between both ends of the opening lies in front of its walls. Where another one begins at its side it doesn't.
bool IsBetweenItsWalls(const FaceNet& iNet, const BallStrip::Opening& iOpening, double iSign);
// Whether a point lies in front of all these walls.
bool IsBetweenWalls(const FaceNet& iNet, const std::vector<int>& iRims, const gp_Vec& iPoint, double iSign, double iSlack = 0);
