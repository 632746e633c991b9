#pragma once

#include <BRepAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <TopoDS_Face.hxx>
#include <deque>
#include <functional>
#include <gp_Lin.hxx>
#include <memory>
#include <vector>

#include "system/ZorExport.h"

// The border of a face on a plane, cylinder or cone, to ask for many points or lines whether they lie inside or meet it, which
// takes much less time than to ask the engine.
class ZorPlatformAPI FlatBorder {
 public:
  // Null for others, and where a cone comes near to its tip.
  static std::unique_ptr<FlatBorder> Find(const TopoDS_Face& iFace);
  bool IsInside(const gp_XY& iPlace) const;  // in the surface's parameters; what lies on the border doesn't
  // Calls iVisit(place) for all places of the line between two of them where it meets the face, until that answers true.
  bool AnyPlaceOn(const gp_Lin& iLine, double iLow, double iHigh, const std::function<bool(double)>& iVisit) const;

 private:
  explicit FlatBorder(const TopoDS_Face& iFace);
  bool IsPlane() const { return _Surface.GetType() == GeomAbs_Plane; }
  bool SetRange();
  void AddEdge(const TopoDS_Edge& iEdge);
  bool IsStraight(const TopoDS_Edge& iEdge) const;
  gp_XY PlaceOf(const gp_Pnt& iPoint) const;
  int Intersect(const gp_Lin& iLine, double (&oWays)[2]) const;

  struct Segment {
    gp_XY From, To;
    double Bulge = 0;  // how far the edge may leave it
    std::size_t Curve = 0;
    double First = 0, Last = 0;  // on that
  };
  enum class Crossing { Even, Odd, OnBorder };
  Crossing Cross(const Segment& iSegment, const gp_XY& iPlace) const;
  TopoDS_Face _Face;
  GeomAdaptor_Surface _Surface;
  double _Middle = 0;  // of the turn
  double _Radius = 1;  // the largest one: places are measured there, so that they lie as far apart as in space, or farther
  double _Narrowing = 1;
  std::vector<Segment> _Segments;
  std::deque<BRepAdaptor_Curve> _Curves;  // of edges that aren't straight there
};
