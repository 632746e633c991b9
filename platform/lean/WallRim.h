#pragma once

#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

#include "lean/DraftStrip.h"

class FacesAlong;

// What a flat wall's draft follows from, whoever makes it. It hangs from the wall's rim: the upper one to add matter, the foot to
// remove it. Where most of that is straight the wall keeps this line, also a slanting one, and is a plane.

// The outward normal of that plane. Where no line is long enough it leans about a level one.
gp_Vec FindLeaningNormal(const std::vector<TopoDS_Face>& iWall, const gp_Vec& iNormal, const DraftWay& iWay);

// Whether nearly all of the upper border is curved, over a foot as wide as the wall, as of a disc on edge. Strips hang from
// there, and from where the faces over it turn.
bool IsArch(const TopoDS_Face& iWall, const DraftWay& iWay);

// Whether something stands on a wall, by the faces at each edge: below that the wall is covered, before it leans and afterwards.
bool CarriesFeature(const TopoDS_Face& iWall, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners, const gp_Vec& iPull);
// Whether the wall stands on something, if only in part. What sticks out far less than the wall would lean carries nothing.
bool StandsOnFeature(const TopoDS_Face& iWall, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners, const DraftWay& iWay);
// Whether the greater part of what a flat wall has lost by leaning lay over something of the solid before, counting whole faces.
bool HasStoodOnGround(const TopoDS_Face& iWall, const TopTools_ListOfShape& iLeaning, const gp_Vec& iPull, FacesAlong& ioBefore);
