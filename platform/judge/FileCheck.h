#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <functional>
#include <vector>

#include "system/ZorExport.h"

class KnownFaces;

// Whether the healing of one who reads a file with the face leaves it as it is, or valid at least.
bool StaysInFile(const TopoDS_Shape& iFace);
// The face with those of its loops alone that have any of the corners, and the outer one, or a plain frame for that: the others
// only cost time.
TopoDS_Shape WithLoopsAt(const TopoDS_Shape& iFace, const std::vector<TopoDS_Shape>& iCorners);
// Or solid, whose faces may spoil each other, with its volume.
ZorPlatformAPI bool IsValidInFile(const TopoDS_Shape& iShape);
// The same of a face whose edges may be off by more than the width, which a file doesn't tell, or that is turned about an axis,
// where readers may lose the edge at its pole, that has an edge within a corner of its own, or whose wires touch as below; others
// stay. Old edges apart: those did so before. The longest part of it may be known.
ZorPlatformAPI bool HidesGapsFromFile(const TopoDS_Shape& iFace, double iWidth,
                                      const std::function<bool(const TopoDS_Edge&)>& iIsOld, KnownFaces* ioKnown = nullptr);
// The edges and corners there that are to blame, or the face itself.
ZorPlatformAPI std::vector<TopoDS_Shape> FindGapsHiddenFromFile(const TopoDS_Shape& iFace, double iWidth,
                                                                const std::function<bool(const TopoDS_Edge&)>& iIsOld,
                                                                KnownFaces* ioKnown = nullptr);
// Whether wires of a face meet in a vertex without crossing there, as where a bore touches a floor, and one runs but roughly, or
// the vertex is wide. Without tolerances their edges run into each other beside it. Old edges apart.
ZorPlatformAPI bool DoWiresTouchAlong(const TopoDS_Face& iFace, const std::function<bool(const TopoDS_Edge&)>& iIsOld);
// Of the new faces of a solid those where wires do so precisely, if readers then spoil what lies round that vertex.
ZorPlatformAPI std::vector<TopoDS_Face> FindTouchesSpoiltInFile(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iNew,
                                                                const std::function<bool(const TopoDS_Edge&)>& iIsOld);
