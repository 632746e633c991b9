#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <NCollection_DataMap.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "round/PlaceBoxes.h"
#include "round/SharpChain.h"

// A solid, or skin, whose edges are rounded, as it stands between two sewings, and all that strips ask about it. Only reading it
// anew changes it. Vertices count from 1, faces and edges are those of the net.
class SharpSolid {
 public:
  void Read(const TopoDS_Shape& iShape, double iDeflection);
  const FaceNet& Net() const { return *_Net; }

  int CountVertices() const { return _Net->GetVertices().Extent(); }
  const TopoDS_Vertex& GetVertex(int iVertex) const { return TopoDS::Vertex(_Net->GetVertices()(iVertex)); }
  int FindVertex(const TopoDS_Shape& iVertex) const { return _Net->GetVertices().FindIndex(iVertex); }
  const gp_Vec& PointOf(int iVertex) const { return _Points[iVertex - 1]; }
  const std::vector<int>& EdgesAt(int iVertex) const { return _Net->EdgesAt(iVertex); }
  bool IsAtBorder(int iVertex) const;  // of a skin
  gp_Pnt2d PlaceOfVertex(int iVertex, int iFace) const;
  // Faces there that are neither beside the edge nor joined smoothly to those that are.
  std::vector<int> FindCaps(int iVertex, int iEdge) const;

  bool IsSharp(int iEdge) const;  // between two faces
  double LengthOf(int iEdge) const;
  double LengthOf(const SharpChain& iChain) const;
  struct EdgeWay {
    int Edge, Vertex;  // the other end
    gp_Vec Way;        // to there
  };
  EdgeWay WayAlong(int iEdge, int iFrom) const;
  // Along which a cap of the edge there meets the faces beside that one.
  std::vector<EdgeWay> FindSidesOfCap(int iVertex, int iEdge, int iCap) const;
  int BorderOn(int iEdge, int iFace) const;  // -1: not beside it
  const TopoDS_Face& FaceOf(int iBorder) const { return _Net->GetFace(_Net->GetBorder(iBorder).Face).Face; }

  // Fillets on free surfaces, and over low steps, are only nearly as round as their ball.
  bool IsFreeForm(int iFace) const;
  const Bnd_Box& BoxOfFace(const TopoDS_Shape& iFace) const;     // also of one that came since
  bool IsBallFree(const gp_Vec& iCentre, double iRadius) const;  // of all faces

  // Chains are marked by their edges, as these outlast a round.
  bool IsMarked(const TopTools_MapOfShape& iMarks, const SharpChain& iChain) const;
  bool Mark(TopTools_MapOfShape& ioMarks, const SharpChain& iChain) const;  // false where it was
  void AddEdges(const SharpChain& iChain, TopTools_MapOfShape& ioEdges) const;

 private:
  std::shared_ptr<const FaceNet> _Net;
  TopoDS_Shape _Shape;
  std::vector<gp_Vec> _Points;           // of vertices
  mutable std::vector<double> _Lengths;  // by edge, measured when asked for; else 0
  mutable NCollection_DataMap<TopoDS_Shape, Bnd_Box, TopTools_ShapeMapHasher> _BoxesOfSewn;  // of faces that came since
  // The balls that were looked at, and whether the face reaches into them: most come again in the next round.
  struct FaceBalls {
    explicit FaceBalls(const TopoDS_Face& iFace) : Surface(iFace), Parts(PartsOver(iFace)) {}
    bool ReachesInto(const gp_Pnt& iCentre, double iRadius, const std::function<bool(const gp_Pnt2d&)>& iIsInside) const;

    BRepAdaptor_Surface Surface;
    std::vector<FacePart> Parts;
    std::map<std::array<double, 4>, bool> Known;
  };
  mutable NCollection_DataMap<TopoDS_Shape, std::shared_ptr<FaceBalls>, TopTools_ShapeMapHasher> _Balls;
};
