/*
 * Judges how much sharp edge a run has left. An asked edge may live on as itself or as the images
 * that links not marked as new give for it, and what counts is whether the present solid still has
 * these and finds them sharp. MakeResult names the edges that kept too much length, FindRest
 * counts those still sharp at sample places and measures all sharp edges, and FindAskedRest
 * measures only those that come from asked ones.
 */
#include "round/RoundingResult.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <algorithm>
#include <array>

RoundedSolid MakeResult(const RoundingView& iView) {
  RoundedSolid result{iView.Progress.Shape, {}, iView.Progress.Links, iView.Progress.Strips};
  // No more than its corners may be left of a rounded edge.
  for (const EdgeToRound& asked : iView.Task.Asked) {
    const auto lengthOf = [](const TopoDS_Shape& iEdge) {
      return GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(iEdge)));
    };
    double left = 0;
    const auto add = [&](const TopoDS_Shape& iImage) {
      const int edge = iView.Solid.Net().FindEdge(iImage);
      if (edge >= 0 && iView.Solid.IsSharp(edge)) left += lengthOf(iImage);
    };
    add(asked.Edge);
    for (const RoundedSolid::Link& link : iView.Progress.Links)
      if (!link.IsNew && link.Origin.IsSame(asked.Edge)) add(link.Image);
    const double whole = lengthOf(asked.Edge);
    // With radius 2, an edge of 100 may keep 5 + 8 = 13, while one of 10 may keep only 5, as half
    // its length is the lower limit there.
    if (left > std::min(0.5 * whole, 0.05 * whole + 4 * asked.Radius)) result.Left.push_back(asked.Edge);
  }
  return result;
}

RoundingRest FindRest(const RoundingView& iView) {
  RoundingRest rest;
  for (int edge = 0; edge < iView.Solid.Net().GetEdgeCount(); ++edge)
    if (iView.Solid.IsSharp(edge)) rest.Length += iView.Solid.LengthOf(edge);
  for (const EdgeToRound& asked : iView.Task.Asked) {
    std::vector<TopoDS_Shape> images{asked.Edge};
    for (const RoundedSolid::Link& link : iView.Progress.Links)
      if (!link.IsNew && link.Origin.IsSame(asked.Edge)) images.push_back(link.Image);
    const BRepAdaptor_Curve whole(asked.Edge);
    // The count grows by one at most for each asked edge, however many of the three places stayed
    // sharp.
    rest.Edges += std::ranges::any_of(std::array{0.25, 0.5, 0.75}, [&](double iRatio) {
      const gp_Pnt place = whole.Value((1 - iRatio) * whole.FirstParameter() + iRatio * whole.LastParameter());
      return std::ranges::any_of(images, [&](const TopoDS_Shape& iImage) {
        if (const int edge = iView.Solid.Net().FindEdge(iImage); edge < 0 || !iView.Solid.IsSharp(edge)) return false;
        const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(place).Vertex(), iImage);
        return distance.IsDone() && distance.Value() < 1e-3 * asked.Radius;
      });
    });
  }
  return rest;
}

double FindAskedRest(const RoundingView& iView) {
  TopTools_MapOfShape asked;
  for (const EdgeToRound& edge : iView.Task.Asked) asked.Add(edge.Edge);
  // A set, so that an image reached by several links adds its length once.
  TopTools_MapOfShape images = asked;
  for (const RoundedSolid::Link& link : iView.Progress.Links)
    if (!link.IsNew && asked.Contains(link.Origin)) images.Add(link.Image);
  double length = 0;
  for (int edge = 0; edge < iView.Solid.Net().GetEdgeCount(); ++edge)
    if (iView.Solid.IsSharp(edge) && images.Contains(iView.Solid.Net().GetEdge(edge))) length += iView.Solid.LengthOf(edge);
  return length;
}
