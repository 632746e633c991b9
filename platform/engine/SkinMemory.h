#pragma once

#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS_Shape.hxx>
#include <array>
#include <vector>

#include "mesh/FaceMesher.h"

// What became of edges and faces in one skin, for others with the same limits that have some of them, too. Bodies that an
// operator tries one after the other do. Their meshes are the same with and without it.
struct SkinMemory {
  struct Edge {
    std::vector<double> Params;  // as it was divided first
    bool IsStraight = true;
    int Met = 0;  // number of the last skin that had it
  };
  struct Face {
    std::vector<double> Border;  // parameters and places of its points, line by line
    bool TestsSides = true, IsNarrow = false;
    std::vector<FaceMesher::Node> Nodes;  // vertices are places in the border, and so are the edges of divisions
    std::vector<std::array<int, 3>> Triangles;
    std::vector<FaceMesher::Division> Divisions;
    std::vector<FaceMesher::Chord> Chords;
    int Met = 0;
  };
  template <class T>
  using ByShape = NCollection_DataMap<TopoDS_Shape, T, TopTools_ShapeMapHasher>;
  ByShape<Edge> Edges;
  ByShape<std::vector<Face>> Faces;  // between coarse points first, as long as these ask for more
  int Skins = 0;                     // before the present one

  void GoOn();  // to the next one, without what hasn't been met for long
};
