#pragma once

#include <TopoDS_Shape.hxx>
#include <set>
#include <string>

// A machined part, in millimetres: a plate with pockets, slots, holes, bosses, ribs, cones and domes, or a turned part with a
// flange. Always one valid closed solid. Features of a plate stay at least 5 mm from each other and from its border, and leave a
// floor of at least 3 mm unless they go through. The same seed gives the same part on every machine.
// oFeatures gets the kinds of features that the part has. One that the engine fails to add is left out.
TopoDS_Shape MakeMachinedPart(unsigned iSeed, std::set<std::string>* oFeatures = nullptr);
