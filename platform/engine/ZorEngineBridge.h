#pragma once

#include <TopoDS_Shape.hxx>

#include "system/ZorError.h"
#include "topology/ZorDomain.h"
#include "topology/ZorTopData.h"
#ifndef ZorBrindleSources  // programs get bodies with it; our own sources say that they need them
#include "topology/ZorBody.h"
#endif

// For programs that hold shapes of Open CASCADE Technology and want to work on them, or hand results back.
// This is the only public header that names the engine.

// A new body with the shape's solids, shells, faces, wires and vertices, as many domains as there are loose ones. Closed faces
// and edges are cut, so that no face has a seam and every edge of a face two vertices. The shape itself is neither changed nor
// meshed. Raises an input error for a shape that is null, empty or broken.
ZorPlatformAPI ZorBody* ZorCreateBodyFromShape(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape);

// The warning for a body that is not sound, such as one from a file with a face whose borders cross: what is made of it may be
// wrong without an error. Null for a sound one. Worth asking once after a part has come in; it takes some times as long as that.
ZorPlatformAPI ZorHandle<ZorQelDiagnosis> ZorGetWarningOfBody(const ZorBody* iBody);

// The shape that stands for the body: a solid, shell, face, wire, edge or vertex, or a compound of them. Unchanged cells keep the
// shape they came with. Treat it as read-only: it is shared with the body.
ZorPlatformAPI TopoDS_Shape ZorGetShapeOfBody(const ZorBody* iBody);
