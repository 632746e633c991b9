#include "lean/FlatBorder.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRep_Tool.hxx>
#include <ElSLib.hxx>
#include <GCPnts_TangentialDeflection.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <cmath>

static constexpr double OnBorder = 1e-7;

FlatBorder::FlatBorder(const TopoDS_Face& iFace) : _Face(iFace), _Plane(BRepAdaptor_Surface(iFace, false).Plane()) {
  constexpr double turn = 0.2, sag = 0.01;
  const auto placeOf = [this](const gp_Pnt& iPoint) {
    gp_XY place;
    ElSLib::Parameters(_Plane, iPoint, place.ChangeCoord(1), place.ChangeCoord(2));
    return place;
  };
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    if (edge.Orientation() == TopAbs_INTERNAL || edge.Orientation() == TopAbs_EXTERNAL || BRep_Tool::Degenerated(edge)) continue;
    const BRepAdaptor_Curve curve(edge);
    const bool isStraight = curve.GetType() == GeomAbs_Line;
    std::vector<gp_XY> places{placeOf(BRep_Tool::Pnt(TopExp::FirstVertex(edge)))};
    if (!isStraight) {
      const GCPnts_TangentialDeflection steps(curve, turn, sag, 3);
      for (int k = 2; k < steps.NbPoints(); ++k) places.push_back(placeOf(steps.Value(k)));
    }
    places.push_back(placeOf(BRep_Tool::Pnt(TopExp::LastVertex(edge))));
    for (std::size_t k = 1; k < places.size(); ++k) _Segments.push_back({places[k - 1], places[k], isStraight ? 0 : 3 * sag});
  }
}

// A ray along the first parameter crosses the border an odd number of times.
bool FlatBorder::IsInside(const gp_XY& iPlace) {
  bool isInside = false;
  for (const Segment& segment : _Segments) {
    const gp_XY way = segment.To - segment.From, from = iPlace - segment.From;
    const double near = OnBorder + segment.Bulge;
    const bool isCrossed = (segment.From.Y() > iPlace.Y()) != (segment.To.Y() > iPlace.Y());
    if (isCrossed && from.X() < way.X() * from.Y() / way.Y()) isInside = !isInside;
    if (std::min(segment.From.Y(), segment.To.Y()) > iPlace.Y() + near ||
        std::max(segment.From.Y(), segment.To.Y()) < iPlace.Y() - near)
      continue;
    const double length = way.SquareModulus(), share = length > 0 ? std::clamp(from * way / length, 0., 1.) : 0;
    if ((from - way * share).SquareModulus() > near * near) continue;
    if (segment.Bulge == 0) return false;
    if (!_Exact) _Exact = std::make_unique<BRepTopAdaptor_FClass2d>(_Face, OnBorder);
    return _Exact->Perform(gp_Pnt2d(iPlace)) == TopAbs_IN;
  }
  return isInside;
}
