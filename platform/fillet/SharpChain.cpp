/*
 * Joins edges whose kind isn't 0 into chains, wherever one edge and the faces beside it run
 * smoothly on into another. The ends of the edges are collected by vertex, and two ends that
 * continue each other there unite their edges in a union-find over edge numbers. Each group left
 * at the end becomes a chain, its edges by ascending number and not by their order along it.
 */
#include "fillet/SharpChain.h"

#include <BRepAdaptor_Curve.hxx>
#include <TopExp.hxx>
#include <TopoDS_Vertex.hxx>
#include <map>
#include <numeric>

namespace {

// One end of an edge: the way into it, and the normals beside it.
struct EdgeEnd {
  int Edge, Kind;
  gp_Vec Way, Left, Right;
};

// Both ways lead away from their vertex into the edge. An edge with a missing vertex or a zero
// derivative at either end yields no ends at all, so it stays a chain by itself.
std::vector<EdgeEnd> EndsOf(const FaceNet& iNet, int iEdge, int iKind, TopoDS_Vertex (&oVertices)[2]) {
  std::vector<EdgeEnd> ends;
  TopExp::Vertices(iNet.GetEdge(iEdge), oVertices[0], oVertices[1]);
  if (oVertices[0].IsNull() || oVertices[1].IsNull()) return ends;
  const BRepAdaptor_Curve curve(iNet.GetEdge(iEdge));
  for (int end = 0; end < 2; ++end) {
    const double param = end ? curve.LastParameter() : curve.FirstParameter();
    gp_Pnt point;
    gp_Vec way;
    curve.D1(param, point, way);
    if (!(way.SquareMagnitude() > 0)) return {};
    if (end) way.Reverse();
    gp_Vec normals[2];
    for (int i = 0; i < 2; ++i) {
      const int border = iNet.BordersOf(iEdge)[i];
      normals[i] = iNet.Evaluate(iNet.GetBorder(border).Face, iNet.ParamsOn(border, param)).Normal;
    }
    // With kind 1, way (0,0,1) and normals (1,0,0) and (0,1,0) the product is 1 and the first
    // normal is the left one. At the other end the way is (0,0,-1), so the sides change places.
    const bool isSwapped = (normals[0] ^ normals[1]) * way * iKind < 0;
    ends.push_back({iEdge, iKind, way, normals[isSwapped], normals[!isSwapped]});
  }
  return ends;
}

// Not only the edges, the faces beside them must go on too.
bool Continues(const EdgeEnd& iFirst, const EdgeEnd& iSecond) {
  // As both ways lead away from the common vertex, a straight passage has the angle pi, not 0, and
  // the left side of one end meets the right side of the other.
  return iFirst.Kind == iSecond.Kind && iFirst.Way.Angle(iSecond.Way) > M_PI - 0.02 &&
         (iFirst.Left ^ iSecond.Right).Magnitude() < SmoothAngle && (iFirst.Right ^ iSecond.Left).Magnitude() < SmoothAngle;
}

}  // namespace

std::vector<SharpChain> FindSharpChains(const FaceNet& iNet, const std::function<bool(int)>& iIsLeftOut) {
  std::vector<int> roots(iNet.GetEdgeCount()), kinds(iNet.GetEdgeCount(), 0);
  std::iota(roots.begin(), roots.end(), 0);
  const auto rootOf = [&](int iEdge) {
    while (roots[iEdge] != iEdge) iEdge = roots[iEdge] = roots[roots[iEdge]];
    return iEdge;
  };
  TopTools_IndexedMapOfShape vertices;
  std::vector<std::vector<EdgeEnd>> endsAt;
  for (int edge = 0; edge < iNet.GetEdgeCount(); ++edge) {
    if (iIsLeftOut && iIsLeftOut(edge)) continue;
    kinds[edge] = iNet.KindOf(edge);
    if (kinds[edge] == 0) continue;
    TopoDS_Vertex corners[2];
    const std::vector<EdgeEnd> ends = EndsOf(iNet, edge, kinds[edge], corners);
    for (std::size_t end = 0; end < ends.size(); ++end) {
      // Indices of this map begin at 1. It ignores orientation, so the last vertex of one edge and
      // the first of the next share a place.
      const std::size_t at = vertices.Add(corners[end]);
      endsAt.resize(std::max(endsAt.size(), at));
      endsAt[at - 1].push_back(ends[end]);
    }
  }
  for (const std::vector<EdgeEnd>& ends : endsAt)
    for (const EdgeEnd& end : ends) {
      const EdgeEnd* next = nullptr;
      int count = 0;
      for (const EdgeEnd& other : ends)
        if (&other != &end && Continues(end, other)) {
          next = &other;
          ++count;
        }
      // At a fork, where several ends could go on from this one, it picks none of them.
      if (count == 1) roots[rootOf(end.Edge)] = rootOf(next->Edge);
    }
  std::map<int, SharpChain> chains;
  for (int edge = 0; edge < iNet.GetEdgeCount(); ++edge)
    if (kinds[edge] != 0) {
      SharpChain& chain = chains[rootOf(edge)];
      chain.Edges.push_back(edge);
      // Continues demands equal kinds, so each edge of a group sets the same sign.
      chain.Sign = -kinds[edge];
    }
  std::vector<SharpChain> result;
  for (const auto& [root, chain] : chains) result.push_back(chain);
  return result;
}
