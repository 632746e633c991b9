/*
 * Gathers sharp edges into chains by growing each from a start edge through its vertices. Edges
 * are looked at on demand and remembered, with their kind, their ends and the chain that took
 * them, so each gets into one chain at most. At a vertex the chain goes on if exactly one other
 * end fits in kind, direction and normals.
 */
#include "round/SharpChain.h"

#include <BRepAdaptor_Curve.hxx>
#include <TopExp.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <numeric>
#include <utility>

namespace {

// One end of an edge: the way into it, and the normals beside it.
struct EdgeEnd {
  int Edge, Kind;
  gp_Vec Way, Left, Right;
};

// Gives both ends or none: without vertices, or with a tangent of zero length, an edge can't be
// joined to others and stays a chain of its own.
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
    // Normals x and y with way z and kind 1 give +1 and stay as they are. At the far end the way
    // is -z, so they swap: left and right are as seen when going into the edge.
    const bool isSwapped = (normals[0] ^ normals[1]) * way * iKind < 0;
    ends.push_back({iEdge, iKind, way, normals[isSwapped], normals[!isSwapped]});
  }
  return ends;
}

// Not only the edges, the faces beside them must go on too.
bool Continues(const EdgeEnd& iFirst, const EdgeEnd& iSecond) {
  // Both ways lead away from the common vertex, so a smooth passage has them nearly opposite, and
  // the left of one is the right of the other.
  return iFirst.Kind == iSecond.Kind && iFirst.Way.Angle(iSecond.Way) > M_PI - 0.02 &&
         (iFirst.Left ^ iSecond.Right).Magnitude() < SmoothAngle && (iFirst.Right ^ iSecond.Left).Magnitude() < SmoothAngle;
}

}  // namespace

// The given edges are mere starts: a chain also takes in edges that aren't among them. One that is
// left out keeps kind 0 and has no ends, so it neither starts a chain nor continues one.
std::vector<SharpChain> FindSharpChains(const FaceNet& iNet, const std::function<bool(int)>& iIsLeftOut,
                                        const std::vector<int>* iEdges) {
  std::vector<int> todo;
  if (iEdges) {
    todo = *iEdges;
  } else {
    todo.resize(iNet.GetEdgeCount());
    std::iota(todo.begin(), todo.end(), 0);
  }
  // The ends of an edge, looked at when a chain gets there.
  struct EdgeEnds {
    bool IsKnown = false;
    int Kind = 0, Chain = -1;
    TopoDS_Vertex Corners[2];
    std::vector<EdgeEnd> Ends;
  };
  std::vector<EdgeEnds> edges(iNet.GetEdgeCount());
  const auto look = [&](int iEdge) -> EdgeEnds& {
    EdgeEnds& edge = edges[iEdge];
    if (!std::exchange(edge.IsKnown, true) && !(iIsLeftOut && iIsLeftOut(iEdge))) {
      edge.Kind = iNet.KindOf(iEdge);
      if (edge.Kind != 0) edge.Ends = EndsOf(iNet, iEdge, edge.Kind, edge.Corners);
    }
    return edge;
  };
  // The only edge that goes on from an end, or -1.
  const auto nextOf = [&](int iEdge, int iEnd) {
    const EdgeEnds& edge = look(iEdge);
    int next = -1;
    for (const int other : iNet.EdgesAt(iNet.GetVertices().FindIndex(edge.Corners[iEnd]))) {
      const EdgeEnds& ends = look(other);
      for (int end = 0; end < int(ends.Ends.size()); ++end) {
        if ((other == iEdge && end == iEnd) || !ends.Corners[end].IsSame(edge.Corners[iEnd]) ||
            !Continues(edge.Ends[iEnd], ends.Ends[end]))
          continue;
        // At a fork the chain ends, rather than pick a branch by chance.
        if (next >= 0) return -1;
        next = other;
      }
    }
    return next;
  };
  std::vector<SharpChain> chains;
  for (const int start : todo) {
    if (look(start).Kind == 0 || edges[start].Chain >= 0) continue;
    SharpChain& chain = chains.emplace_back();
    chain.Sign = -edges[start].Kind;
    chain.Edges.push_back(start);
    edges[start].Chain = int(chains.size()) - 1;
    std::vector<TopoDS_Vertex> ends;
    // By index, as the list grows while it is walked.
    for (std::size_t k = 0; k < chain.Edges.size(); ++k)
      for (int end = 0; end < int(edges[chain.Edges[k]].Ends.size()); ++end) {
        const int next = nextOf(chain.Edges[k], end);
        if (next < 0) ends.push_back(edges[chain.Edges[k]].Corners[end]);
        if (next < 0 || edges[next].Chain >= 0) continue;
        edges[next].Chain = edges[start].Chain;
        chain.Edges.push_back(next);
      }
    // Two loose ends at one vertex make a ring with a corner; a ring that is smooth all round has
    // no loose end.
    if (ends.size() == 2 && ends[0].IsSame(ends[1]) && chain.Edges.size() > 1) chain.Corner = ends[0];
    std::ranges::sort(chain.Edges);
  }
  return chains;
}
