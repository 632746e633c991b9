#pragma once

#include <TopoDS_Shape.hxx>
#include <vector>

// What closed shells bound whose faces look out of the matter: those round matter are solids of their own, the others voids in
// the one that holds them. None when a void lies in no solid.
std::vector<TopoDS_Shape> MakeSolids(const std::vector<TopoDS_Shape>& iShells, double iTolerance);
