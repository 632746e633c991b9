#pragma once

#include <Bnd_Box.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Edge.hxx>
#include <functional>
#include <vector>

#include "system/ZorExport.h"

class KnownFaces;

// What an operator that sews has to look at: the faces that came with it.

TopoDS_Compound GatherShapes(const std::vector<TopoDS_Shape>& iShapes);
// The faces of one shape that the other doesn't have.
std::vector<TopoDS_Shape> FindFacesOnlyIn(const TopoDS_Shape& iShape, const TopoDS_Shape& iOther);
// As the engine tells it, in a time that grows with the number of a face's outlines, not with its square.
ZorPlatformAPI bool AreFacesValid(const std::vector<TopoDS_Shape>& iFaces);
bool AreShellsSound(const TopoDS_Shape& iShape, bool iAreClosed = true);
// Of a changed shape, as the engine tells it: faces that are as they were in the former one aren't looked at again.
ZorPlatformAPI bool IsStillValid(const TopoDS_Shape& iShape, const TopoDS_Shape& iFormer, bool iIsClosed = true);
// Empty for an unfinished cell, at which the engine fails.
Bnd_Box FindBoxOfCell(const TopoDS_Shape& iCell);
// Between edges and their curves on the faces, in mm. Old edges are left out where the caller tells them.
double FindLargestGap(const std::vector<TopoDS_Shape>& iFaces, const std::function<bool(const TopoDS_Edge&)>& iIsOld = {});
// Draws edges that came with the new faces to their vertices, and gives both the tolerance that the faces need, as long as it
// stays below the most. Answers the cells that are not valid all the same. Valid ones may be known.
ZorPlatformAPI std::vector<TopoDS_Shape> SettleNewFaces(const std::vector<TopoDS_Shape>& iNew, const TopoDS_Shape& iOld,
                                                        double iMostGap, KnownFaces* ioKnown = nullptr);
