#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <Bnd_Box.hxx>
#include <Geom2d_Curve.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "math/ZorBoxTree.h"
#include "round/PlaceBoxes.h"
#include "system/ZorExport.h"

// Below half a degree between its faces an edge is smooth: a ball rolls over it from one to the other.
constexpr double SmoothAngle = 0.0087266463;

// A point of a surface with the normal that leads out of the matter, and the derivatives of both.
struct SurfacePoint {
  gp_Vec Point, U, V, Normal, NormalU, NormalV;
  bool IsGood = false;  // not at a pole
  // The step in the parameters that comes nearest to a step in space.
  gp_Vec2d ParamsOf(const gp_Vec& iStep) const;
};
// Its normal is that of U x V, turned for the sign -1.
SurfacePoint EvaluateSurface(const Adaptor3d_Surface& iSurface, const gp_Pnt2d& iParams, double iSign);

// An edge as border of one face. A seam gives two of one face.
struct FaceBorder {
  int Face = 0, Edge = 0;
  int Mate = -1;            // the same edge as border of the next face; none where one or three faces meet
  bool IsReversed = false;  // runs against the edge, to have the face on its left
  Handle(Geom2d_Curve) Curve;
  double First = 0, Last = 0;
  double Low[2] = {}, High[2] = {};  // of a box in the surface's parameters
};

// A border as a polyline in the surface's parameters, in the border's sense.
struct BorderLine {
  std::vector<double> Params;
  std::vector<gp_Pnt2d> Points;
};

struct NetFace {
  TopoDS_Face Face;
  std::vector<int> Borders;
  std::shared_ptr<BRepAdaptor_Surface> Surface;
  double Sign = 1;                          // of the outward normal against U x V
  SurfacePoint Flat;                        // of a plane, where its parameters are 0: all else follows from there
  std::array<double, 2> Low{}, High{};      // of all borders, in the surface's parameters
  std::shared_ptr<const ZorBoxTree> Boxes;  // of the borders there, when they are many
  Handle(ShapeAnalysis_Surface) Feet;       // made when first asked for
  Bnd_Box Box;                              // in space; made when first asked for
  std::vector<FacePart> Parts;              // also
};

// The faces of a shape with their borders, for work that goes over them point by point. Faces, edges and borders count from 0.
// What a face needs is made when it is first asked for: work on a few faces of a large part costs what it touches.
class ZorPlatformAPI FaceNet {
 public:
  // The deflection is that of the borders' polylines. What a former net with the same one knows of common faces isn't found
  // again: shapes that are made from each other differ in few.
  FaceNet(const TopoDS_Shape& iShape, double iDeflection, const FaceNet* iFormer = nullptr);
  // For ribbon after ribbon on one shape: each thread keeps its last net.
  static std::shared_ptr<const FaceNet> Share(const TopoDS_Shape& iShape, double iDeflection);

  int GetFaceCount() const { return int(_Faces.size()); }
  int GetEdgeCount() const { return _EdgeMap.Extent(); }
  int FindFace(const TopoDS_Shape& iFace) const { return _FaceMap.FindIndex(iFace) - 1; }  // -1: not there
  int FindEdge(const TopoDS_Shape& iEdge) const { return _EdgeMap.FindIndex(iEdge) - 1; }
  const NetFace& GetFace(int iFace) const {
    if (!_Faces[iFace].Surface) Prepare(iFace);
    return _Faces[iFace];
  }
  // Calls the visitor for those of its borders whose boxes meet that one in the surface's parameters, in their order.
  template <class Visit>
  void VisitBorders(int iFace, const double (&iLow)[2], const double (&iHigh)[2], const Visit& iVisit) const {
    const NetFace& face = GetFace(iFace);
    if (face.Boxes) {
      ZorMathBox box;
      box.AddInside(ZorMathPoint(iLow[0], iLow[1], 0));
      box.AddInside(ZorMathPoint(iHigh[0], iHigh[1], 0));
      for (const int place : face.Boxes->FindMeeting(box)) iVisit(face.Borders[place]);
      return;
    }
    for (const int index : face.Borders) {
      const FaceBorder& border = _Borders[index];
      if (border.Low[0] <= iHigh[0] && border.Low[1] <= iHigh[1] && border.High[0] >= iLow[0] && border.High[1] >= iLow[1])
        iVisit(index);
    }
  }
  const Bnd_Box& GetBox(int iFace) const;
  const Bnd_Box& GetBoxOfEdge(int iEdge) const;
  // Whether a point lies farther away from the face than that. It may do so all the same where this denies it: to find its foot
  // on a spline takes a thousand times as long.
  bool IsPlainlyAway(int iFace, const gp_Vec& iPoint, double iDistance) const;
  const TopoDS_Edge& GetEdge(int iEdge) const { return TopoDS::Edge(_EdgeMap(iEdge + 1)); }
  const std::vector<int>& BordersOf(int iEdge) const { return _BordersOfEdge[iEdge]; }
  // Vertices count from 1.
  const TopTools_IndexedMapOfShape& GetVertices() const { return GetCorners().Vertices; }
  const std::vector<int>& EdgesAt(int iVertex) const { return GetCorners().Edges[iVertex]; }
  const FaceBorder& GetBorder(int iBorder) const {
    GetFace(_Borders[iBorder].Face);
    return _Borders[iBorder];
  }
  const BorderLine& GetLine(int iBorder) const {
    if (!_Lines[iBorder]) _Lines[iBorder] = std::make_shared<const BorderLine>(MakeLine(GetBorder(iBorder)));
    return *_Lines[iBorder];
  }
  double GetDeflection() const { return _Deflection; }

  // Whether both faces go on into each other along the whole edge. Not where one ends there.
  bool IsSmooth(int iBorder) const;
  // Between the outward normals at a share of the edge, above 0 where the solid is convex. Only with a mate.
  double AngleAt(int iBorder, double iRatio) const;
  // Between two faces, sharp, and with one kind of angle all along, which may fade out at an end: 1 convex, -1 concave, else 0.
  int KindOf(int iEdge) const;

  SurfacePoint Evaluate(int iFace, const gp_Pnt2d& iParams) const;
  // Where the surface is nearest to the point. The foot of one nearby spares the search all over it.
  gp_Pnt2d FindFoot(int iFace, const gp_Vec& iPoint, const gp_Pnt2d* iNear = nullptr) const;
  gp_Pnt2d ParamsOn(int iBorder, double iParam) const { return GetBorder(iBorder).Curve->Value(iParam); }
  // Whether the place lies in the face, or beside it by no more than the slack.
  bool IsInside(int iFace, const gp_Pnt2d& iParams, double iSlack) const;
  bool IsAnyTurnInside(int iFace, const gp_Pnt2d& iParams) const;  // of a place on a surface that closes
  // In space, from a place on the border's face, near it, to the border.
  double DistanceTo(int iBorder, const gp_Pnt2d& iParams, double* oParam = nullptr) const;
  // In space, to the edge as a polyline.
  double GapToLine(int iEdge, const gp_Vec& iPoint) const;
  // Whether the face reaches into a ball. None where that takes more than the borders' polylines to tell.
  std::optional<bool> ReachesInto(int iFace, const gp_Vec& iCentre, double iRadius) const;

 private:
  struct Corners {
    TopTools_IndexedMapOfShape Vertices;
    std::vector<std::vector<int>> Edges;  // by vertex
  };
  const Corners& GetCorners() const {
    if (!_Corners) _Corners = FindCorners();
    return *_Corners;
  }
  std::shared_ptr<const Corners> FindCorners() const;
  void TakeOver(const FaceNet& iFormer);
  void Prepare(int iFace) const;
  BorderLine MakeLine(const FaceBorder& iBorder) const;
  int FindKind(int iBorder) const;  // of a sharp edge
  using Polyline = std::vector<gp_XYZ>;
  const Polyline& GetPolyline(int iEdge) const;  // in space

  TopTools_IndexedMapOfShape _FaceMap, _EdgeMap;
  std::vector<std::vector<int>> _BordersOfEdge;
  double _Deflection;
  mutable std::shared_ptr<const Corners> _Corners;  // made when first asked for
  mutable std::vector<NetFace> _Faces;
  mutable std::vector<FaceBorder> _Borders;
  mutable std::vector<std::shared_ptr<const BorderLine>> _Lines;
  mutable std::vector<std::shared_ptr<const Polyline>> _Polylines;  // by edge
  mutable std::vector<Bnd_Box> _BoxesOfEdges;                       // void where not asked for yet
  mutable std::vector<signed char> _IsSmooth;                       // by border; -1 not known yet
  mutable std::vector<signed char> _Kinds;                          // by border; -2 not known yet
};
