#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <functional>

#include "system/ZorExport.h"

class KnownFaces;

// Whether the engine's mesher covers a face with triangles. Callers draw and print what they get with it, and it fails on some
// valid ones: where borders run beside each other it may take them for crossing. Of curved faces only those with borders nearer
// to each other than this are tried, of flat ones all, unless old ones are told apart: these ran there before. The size is that
// of the smallest details that matter. What the mesher does may be known.
ZorPlatformAPI bool CanBeMeshed(const TopoDS_Face& iFace, double iSize, double iNearest,
                                const std::function<bool(const TopoDS_Edge&)>& iIsOld = {}, KnownFaces* ioKnown = nullptr);
// The same without looking at its borders first.
bool HasAnyMesh(const TopoDS_Face& iFace, double iSize);
// Whether wires of a face meet in a vertex, or borders run nearer to each other than this, as it seems from a few of their
// points. Old ones ran there before.
bool MayBordersTouch(const TopoDS_Face& iFace, double iNearest, const std::function<bool(const TopoDS_Edge&)>& iIsOld);
// Over some planes it stumbles only as their axes lie: the face, changed in place, gets others. False where that doesn't help.
ZorPlatformAPI bool TurnPlaneForMesh(const TopoDS_Face& iFace, double iSize);
