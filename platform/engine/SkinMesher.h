#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <array>
#include <vector>

#include "mesh/FaceMesher.h"

struct SkinMemory;

struct SkinEdge {
  TopoDS_Edge Shape;
  int Ends[2];                 // vertices of the mesh at the low and the high parameter
  std::vector<double> Params;  // of the points, ends included
  int FirstPoint = 0;          // number of the first point between the ends
  bool IsStraight = true;
  bool IsChanged = true;  // since its faces were meshed
  bool IsUnused = true;   // by the faces

  int PointAt(std::size_t iPlace) const {
    return iPlace == 0 ? Ends[0] : iPlace + 1 == Params.size() ? Ends[1] : FirstPoint + static_cast<int>(iPlace) - 1;
  }
};

// An edge as a face runs it.
struct FaceLine {
  TopoDS_Edge Shape;
  int Edge;  // of the skin; -1 at a pole
  int Pole;  // vertex of the mesh there
};

struct SkinFace {
  TopoDS_Face Shape;
  std::vector<FaceLine> Lines;
  bool IsMissing = false;  // it can't be meshed, and is left without lines and triangles
  bool IsNarrow = false;   // see FaceMesher::RunNarrow
  // Parts of edges where their curves on the surface are useless, see SkinMesher::Untangle.
  struct Straight {
    int Edge;
    double Low, High;  // by the edge's parameter
  };
  std::vector<Straight> Straightened;
  std::vector<FaceMesher::Node> Nodes;  // of the border first
  std::vector<std::array<int, 3>> Triangles;
  std::vector<FaceMesher::Division> Divisions;
  std::vector<FaceMesher::Chord> Chords;
};

// All faces of a skin between common points along their edges. First every edge is divided for itself, then every face is meshed
// for itself; where a face finds an edge too coarse, the edge gets more points and its faces are meshed again. A face that can't
// be meshed is left out.
class SkinMesher {
 public:
  SkinMesher(const std::vector<TopoDS_Face>& iFaces, const std::vector<TopoDS_Edge>& iEdges, const MeshLimits& iLimits,
             SkinMemory* ioMemory = nullptr);
  void Run();

  std::vector<SkinFace> Faces;
  std::vector<SkinEdge> Edges;
  std::vector<ZorMathPoint> Points = {{}};  // vertices, then those along the edges; place 0 is empty

 private:
  void DivideEdges();
  void PartTwins();
  void PlacePoints(SkinEdge& ioEdge);
  bool MeshFace(SkinFace& ioFace, bool iTestsSides) const;
  std::vector<int> ListBorder(const SkinFace& iFace, std::vector<double>& oPlaces) const;
  bool Recall(SkinFace& ioFace, bool iTestsSides) const;
  void Remember(const SkinFace& iFace, bool iTestsSides);
  void Untangle(SkinFace& ioFace);
  void ApplyDivisions(bool iMayStraighten);
  void ForgetUnusedEdges();
  void PartChords();
  void SortPoints();

  MeshLimits _Limits;
  SkinMemory* _Memory;
  std::size_t _Vertices;  // places of them in the points
};
