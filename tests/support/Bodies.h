#pragma once

#include <vector>

#include "topology/ZorTopBuilder.h"

// Bodies built cell by cell. Removing one with all that only it uses leaves nothing behind.

// A straight edge from one vertex to the other.
ZorEdge* MakeEdge(ZorGeoFactory* iFactory, ZorVertex* iFrom, ZorVertex* iTo);

// A face in the plane of its corners, which run round its normal. Sides that are among the edges already are used, others added.
ZorFace* MakePolygon(ZorGeoFactory* iFactory, const std::vector<ZorVertex*>& iCorners, std::vector<ZorEdge*>& ioEdges);

// A solid with 8 vertices, 12 edges and 6 faces: x low, x high, y low, y high, z low, z high.
ZorBody* MakeBox(ZorGeoFactory* iFactory, const ZorMathPoint& iLow, const ZorMathPoint& iHigh);

// Squares of 10 mm round one common edge, the spine from (0, 0, 0) to (0, 0, 10), each turned from the x axis by its angle
// (radians). One shell; the matter lies behind each page, where angles are larger, or before it, where its side is -1.
ZorBody* MakePages(ZorGeoFactory* iFactory, const std::vector<double>& iAngles, const std::vector<short>& iSides);
