/*
 * Cuts a mesh with parallel planes and returns the lines where they meet it. The constructor does
 * the work that all planes share: it measures each vertex along the normal and sorts the triangles
 * into layers by height. Run then looks into a single layer, turns its triangles into links
 * between nodes, and walks along the links until they are used up, giving one wire for each walk.
 * Heights and layers are taken once, while Run still reads points and triangles from the mesh, so
 * the mesh must stay unchanged in between.
 */
#include "mesh/ZorPolyPlanarSectionOper.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace {

// A vertex on the plane, or the edge that it crosses: the lower vertex first, and 0 for none.
using Node = std::pair<int, int>;
// Both triangles at an edge get the same key whichever way round they name it: (7, 3) and (3, 7)
// both give {3, 7}. That is what joins their pieces of the section.
Node NodeOf(int iFirst, int iSecond) { return std::minmax(iFirst, iSecond); }
Node NodeOf(int iVertex) { return {0, iVertex}; }

}  // namespace

struct ZorPolyPlanarSectionOper::Data {
  ZorHandle<ZorIPolyMesh> Mesh;
  ZorMathVector Normal;
  double Tolerance;
  std::vector<double> Heights;  // of the vertices along the normal
  double Low = 0, Thickness = 1;
  std::vector<std::vector<int>> Layers;  // triangles that reach into each

  // Heights outside the range go to the first or last layer. Clamping has to come before the cast,
  // because a tiny Thickness can make the quotient too large for an integer.
  std::size_t GetLayer(double iHeight) const {
    const double layer = std::clamp((iHeight - Low) / Thickness, 0.0, static_cast<double>(Layers.size() - 1));
    return static_cast<std::size_t>(layer);
  }
};

ZorPolyPlanarSectionOper::ZorPolyPlanarSectionOper(ZorIPolyMesh* iMesh, const ZorMathDirection& iNormal, double iTolerance)
    : _Data(new Data{iMesh, iNormal, iTolerance, {}, 0, 1, {}}) {
  double high = -HUGE_VAL, low = HUGE_VAL;
  // No point is skipped here, so that a vertex's number remains its index.
  for (const ZorMathPoint& point : iMesh->GetPoints()) _Data->Heights.push_back((point - ZorMathPoint()) * iNormal);
  for (int vertex = 1; vertex <= iMesh->GetLargestVertex(); vertex++) {
    if (!iMesh->IsVertex(vertex)) continue;
    low = std::min(low, _Data->Heights[static_cast<std::size_t>(vertex)]);
    high = std::max(high, _Data->Heights[static_cast<std::size_t>(vertex)]);
  }
  // About the square root of the triangle count: 100 triangles give 11 layers, and an empty mesh
  // still gets one.
  const double count = std::ceil(std::sqrt(iMesh->GetNumberOfTriangles()) + 1);
  _Data->Layers.resize(static_cast<std::size_t>(count));
  _Data->Low = low - iTolerance;
  // The lower limit keeps the divisor above zero for a flat mesh without tolerance, and for an
  // empty one, whose low and high are still infinite.
  _Data->Thickness = std::max((high - low + 2 * iTolerance) / count, 1e-300);
  for (int triangle = 1; triangle <= iMesh->GetLargestTriangle(); triangle++) {
    if (!iMesh->IsTriangle(triangle)) continue;
    const auto [bottom, top] = std::ranges::minmax(iMesh->GetTriangle(triangle).Vertex, {},
                                                   [&](int vertex) { return _Data->Heights[static_cast<std::size_t>(vertex)]; });
    // Widened by the tolerance at both ends, so that a plane which only just counts as touching
    // the triangle still finds it in the one layer that Run reads.
    const std::size_t last = _Data->GetLayer(_Data->Heights[static_cast<std::size_t>(top)] + iTolerance);
    for (std::size_t layer = _Data->GetLayer(_Data->Heights[static_cast<std::size_t>(bottom)] - iTolerance); layer <= last;
         layer++)
      _Data->Layers[layer].push_back(triangle);
  }
}
ZorPolyPlanarSectionOper::~ZorPolyPlanarSectionOper() = default;

std::vector<ZorPolyPlanarSectionOper::Wire> ZorPolyPlanarSectionOper::Run(const ZorMathPoint& iOrigin) const {
  const ZorIPolyMesh& mesh = *_Data->Mesh;
  const double height = (iOrigin - ZorMathPoint()) * _Data->Normal;
  const auto getOffset = [&](int vertex) { return _Data->Heights[static_cast<std::size_t>(vertex)] - height; };
  const auto getSide = [&](int vertex) {
    const double offset = getOffset(vertex);
    return std::abs(offset) <= _Data->Tolerance ? 0 : offset > 0 ? 1 : -1;
  };
  const auto isInPlane = [&](int triangle) {
    return triangle && std::ranges::all_of(mesh.GetTriangle(triangle).Vertex, [&](int vertex) { return getSide(vertex) == 0; });
  };

  // Each link is stored at both of its ends, and walk relies on that when it removes them.
  std::map<Node, std::vector<Node>> links;
  const auto link = [&](const Node& first, const Node& second) {
    links[first].push_back(second);
    links[second].push_back(first);
  };
  for (const int number : _Data->Layers[_Data->GetLayer(height)]) {
    const ZorPolyTriangle& triangle = mesh.GetTriangle(number);
    std::vector<Node> nodes;
    int onPlane = 0;
    const bool isFlat = isInPlane(number);
    for (int i = 0; i < 3; i++) {
      const int vertex = triangle.Vertex[i], next = triangle.Vertex[(i + 1) % 3], neighbour = triangle.Neighbour[i];
      const int side = getSide(vertex), nextSide = getSide(next);
      if (side == 0) {
        onPlane++;
        nodes.push_back(NodeOf(vertex));
        if (!isFlat) links[NodeOf(vertex)];  // maybe the plane only touches it
        // An edge in the plane counts once, and not at all inside a flat part.
        if (nextSide == 0 && !(isFlat && isInPlane(neighbour)) && (!neighbour || number < neighbour))
          link(NodeOf(vertex), NodeOf(next));
      } else if (side * nextSide < 0) {
        nodes.push_back(NodeOf(vertex, next));
      }
    }
    // Here the plane crosses two edges, or one edge and the opposite corner. With two corners on
    // the plane their edge was already linked above, and a second link would double it.
    if (nodes.size() == 2 && onPlane < 2) link(nodes[0], nodes[1]);
  }

  const auto evaluate = [&](const Node& node) {
    if (node.first == 0) return Point{mesh.GetPoint(node.second), node.second};
    const double from = getOffset(node.first), to = getOffset(node.second);
    const ZorMathPoint& start = mesh.GetPoint(node.first);
    // Offsets of 1 and -3 give 1 / 4, a quarter of the way. The divisor can't be zero, as the two
    // ends lie on opposite sides.
    return Point{start + (mesh.GetPoint(node.second) - start) * (from / (from - to)), 0};
  };
  std::vector<Wire> wires;
  const auto walk = [&](Node at) {
    Wire wire;
    const Node start = at;
    wire.Points.push_back(evaluate(at));
    // The link just used is gone at both ends, so one link left means a plain passage. None left
    // is an end, and several are a branch, where the wire stops. The first step is exempt because
    // a start may have any number.
    for (bool isFirst = true; !links[at].empty() && (isFirst || links[at].size() == 1); isFirst = false) {
      const Node next = links[at].front();
      links[at].erase(links[at].begin());
      std::vector<Node>& back = links[next];
      back.erase(std::ranges::find(back, at));
      at = next;
      if (at == start) {
        wire.IsClosed = true;
        break;
      }
      wire.Points.push_back(evaluate(at));
    }
    wires.push_back(std::move(wire));
  };
  // From ends and branches first; what is left then are closed lines.
  std::vector<Node> ends;
  for (const auto& [node, others] : links) {
    if (others.empty()) walk(node);
    // A node with three links is entered three times, since a walk that leaves it may use up just
    // one of them.
    if (others.size() != 2) ends.insert(ends.end(), others.size(), node);
  }
  for (const Node& node : ends)
    if (!links[node].empty()) walk(node);
  for (const auto& [node, others] : links)
    if (!others.empty()) walk(node);
  return wires;
}
