#include <BRepAdaptor_Curve.hxx>
#include <algorithm>
#include <cmath>

#include "round/EndMaker.h"
#include "round/StripCorners.h"

namespace {

class CapEnd : public OneStripEnd {
 public:
  CapEnd(const RoundingView& iView, const TipRef& iTip)
      : OneStripEnd(iView.Solid, iTip), _IsCut(iView.Progress.Cut.Contains(iView.Solid.GetVertex(iTip.Tip().Vertex))) {}
  // The strip ends on the surface of the face that its edge runs into. Where that is too narrow for it all faces there cut it.
  bool EndSurfaces(StripCluster&) override {
    if (_IsCut) return _Tip.IsCut = true;
    std::vector<BallContact> faces;
    for (const int cap : _Solid.FindCaps(_Tip.Vertex, _Tip.Edge)) faces.push_back({cap, _Solid.PlaceOfVertex(_Tip.Vertex, cap)});
    const StripCap cap =
        EndOnFace(_Solid.Net(), faces, gp_Pnt(_Solid.PointOf(_Tip.Vertex).XYZ()), _End == 1, _Chain.Way, _Chain.Surfaces);
    _Tip.Cap = cap.Face;
    _Tip.End.Places = cap.Places;
    _Tip.IsShort = cap.IsBeyond;
    if (cap.Face < 0) return false;
    for (const SharpSolid::EdgeWay& side : _Solid.FindSidesOfCap(_Tip.Vertex, _Tip.Edge, _Tip.Cap)) GoOnBeyond(side);
    return true;
  }

 private:
  // At a low ledge a strip reaches beyond the face that it ends on, onto the fillet of the ledge's other edge, or farther.
  void GoOnBeyond(SharpSolid::EdgeWay iSide) {
    constexpr int mostFaces = 3;
    const StripSurface& patch = _End ? _Chain.Surfaces.back() : _Chain.Surfaces.front();
    int face = _Tip.Cap;
    for (int count = 0; count < mostFaces; ++count) {
      const auto goesOn = [&](int iEdge) {
        const int border = _Solid.BorderOn(iEdge, face);
        return border >= 0 && iEdge != iSide.Edge && _Solid.Net().IsSmooth(border);
      };
      iSide = PassSplits(iSide);
      const std::vector<int>& edges = _Solid.EdgesAt(iSide.Vertex);
      const auto line = std::ranges::find_if(edges, goesOn);
      if (line == edges.end()) return;
      const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(*line));
      const gp_Vec at = _Solid.PointOf(iSide.Vertex);
      const double first = curve.FirstParameter(), last = curve.LastParameter();
      gp_Pnt point;
      gp_Vec along;
      curve.D1(
          (gp_Vec(curve.Value(first).XYZ()) - at).Magnitude() < (gp_Vec(curve.Value(last).XYZ()) - at).Magnitude() ? first : last,
          point, along);
      if (along.Magnitude() < gp::Resolution()) return;
      along.Normalize();
      const int next = _Solid.Net().GetBorder(_Solid.Net().GetBorder(_Solid.BorderOn(*line, face)).Mate).Face;
      if (!EndOnNextFace(_Solid.Net(), patch, _Chain.Radius, next, at, iSide.Way - along * (iSide.Way * along), _Tip.End.Places))
        return;
      const auto isBeside = [&](int iEdge) {
        return iEdge != *line && _Solid.IsSharp(iEdge) && _Solid.BorderOn(iEdge, next) >= 0;
      };
      const auto beside = std::ranges::find_if(edges, isBeside);
      if (beside == edges.end()) return;
      iSide = _Solid.WayAlong(*beside, iSide.Vertex);
      face = next;
    }
  }

  // To the end of what is one edge but for vertices that nothing else meets, as far as the strip reaches.
  SharpSolid::EdgeWay PassSplits(SharpSolid::EdgeWay iWay) const {
    const gp_Vec tip = _Solid.PointOf(_Tip.Vertex);
    const auto isSplit = [&] {
      return _Solid.EdgesAt(iWay.Vertex).size() == 2 && (_Solid.PointOf(iWay.Vertex) - tip).Magnitude() < _Chain.Radius;
    };
    constexpr int mostSplits = 8;
    for (int count = 0; count < mostSplits && isSplit(); ++count) {
      const std::vector<int>& edges = _Solid.EdgesAt(iWay.Vertex);
      iWay = _Solid.WayAlong(edges[edges[0] == iWay.Edge ? 1 : 0], iWay.Vertex);
    }
    return iWay;
  }

  const bool _IsCut;
};

}  // namespace

EndMakerPtr EndAtCap(const RoundingView& iView, const TipRef& iTip) { return std::make_unique<CapEnd>(iView, iTip); }
