/*
 * Merges two faces of one plane into a single face on the first one's surface. Edges that both
 * faces have drop out, and the others are chained from end to start into closed wires.
 */
#include "round/JoinedFaces.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <algorithm>

static bool IsOnePlane(const FaceNet& iNet, int iFirst, int iSecond) {
  constexpr double away = 1e-5, angle = 1e-6;
  const NetFace *const first = &iNet.GetFace(iFirst), *const second = &iNet.GetFace(iSecond);
  if (first->Surface->GetType() != GeomAbs_Plane || second->Surface->GetType() != GeomAbs_Plane) return false;
  const gp_Pln plane = first->Surface->Plane();
  // A plane has the same normal everywhere, so any parameters will do.
  const gp_Vec normals[2] = {iNet.Evaluate(iFirst, {0, 0}).Normal, iNet.Evaluate(iSecond, {0, 0}).Normal};
  if (normals[0] * normals[1] < 0 || (normals[0] ^ normals[1]).Magnitude() > angle) return false;
  // Parallel planes may still lie apart, as the two levels of a step do, so the vertices of the
  // second face are measured against the first plane.
  for (TopExp_Explorer vertex(second->Face, TopAbs_VERTEX); vertex.More(); vertex.Next())
    if (plane.Distance(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()))) > away) return false;
  return true;
}

TopoDS_Face JoinPlanarFaces(const FaceNet& iNet, int iFirst, int iSecond) {
  if (!IsOnePlane(iNet, iFirst, iSecond)) return {};
  const TopoDS_Face& first = iNet.GetFace(iFirst).Face;
  TopTools_IndexedMapOfShape edgesOf[2];
  std::vector<TopoDS_Edge> rest;
  for (const int side : {0, 1}) TopExp::MapShapes(iNet.GetFace(side == 0 ? iFirst : iSecond).Face, TopAbs_EDGE, edgesOf[side]);
  for (const int side : {0, 1})
    for (TopExp_Explorer edge(iNet.GetFace(side == 0 ? iFirst : iSecond).Face, TopAbs_EDGE); edge.More(); edge.Next()) {
      if (edgesOf[1 - side].Contains(edge.Current())) continue;
      const TopoDS_Shape& used = edge.Current();  // as seen on a face that isn't turned
      rest.push_back(TopoDS::Edge(first.Orientation() == TopAbs_REVERSED ? used.Reversed() : used));
    }
  BRep_Builder make;
  TopoDS_Face face;
  make.MakeFace(face, BRep_Tool::Surface(first), BRep_Tool::Tolerance(first));
  while (!rest.empty()) {
    TopoDS_Wire wire;
    make.MakeWire(wire);
    const TopoDS_Vertex start = TopExp::FirstVertex(rest.back(), true);
    TopoDS_Vertex end = start;
    do {
      const auto goesOn = [&](const TopoDS_Edge& iEdge) { return TopExp::FirstVertex(iEdge, true).IsSame(end); };
      // Exactly one edge may go on from here. None means an open outline, and two mean that
      // outlines touch at a vertex, where the way on would be a guess.
      if (std::ranges::count_if(rest, goesOn) != 1) return {};
      const auto next = std::ranges::find_if(rest, goesOn);
      make.Add(wire, *next);
      end = TopExp::LastVertex(*next, true);
      rest.erase(next);
    } while (!end.IsSame(start));
    wire.Closed(true);
    make.Add(face, wire);
  }
  // The wires were gathered for a forward face, so the first one's orientation is applied only
  // now.
  return TopoDS::Face(face.Oriented(first.Orientation()));
}
