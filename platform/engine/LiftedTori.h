#pragma once

class TopoDS_Shape;

// The engine takes a face on a torus whose second parameter begins below 0 for much smaller than it is: cuts pass it by, and
// distances miss it.

// What to add to such a parameter range, in whole turns.
double FindLiftOnTorus(double iLowV);
// Lifts faces of the shape, in place; those on surfaces of the old one stay as they are.
void LiftTori(const TopoDS_Shape& ioNew, const TopoDS_Shape& iOld);
