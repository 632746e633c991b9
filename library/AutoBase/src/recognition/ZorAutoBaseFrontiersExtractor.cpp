/*
 * Finds where a triangle mesh passes from free to colliding vertices and turns that border into
 * chains of frontier nodes. MarkVertices tests vertices against the collidable, ClassifyTriangles
 * derives triangle states from them, and a Pass then links triangles across split edges in a
 * graph. The refining methods hand that graph to the polyhedron to split its triangles, while
 * CollectFrontiers walks it instead. The states live in the polyhedron and outlast a call, so
 * marking must come before classifying, and both before a Pass that links edges.
 */
#include "AutoBase/ZorAutoBaseFrontiersExtractor.h"

#include <algorithm>
#include <iterator>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "DebugDisplay.h"

using Extractor = ZorAutoBaseFrontiersExtractor;
using VertexAttribute = ZorAutoBasePolyhedronVertexAttribute;
using TriangleAttribute = ZorAutoBasePolyhedronTriangleAttribute;
using Graph = ZorAutoBaseGraph;

// All passes go from the highest number to the lowest. A callback that fails ends them.
template <int (ZorIPolyMesh::*IsUsed)(int) const, class Visit>
static HRESULT VisitDownwards(const ZorIPolyMesh& iMesh, int iHighest, const Visit& iVisit) {
  // The highest number is taken once by value, so vertices or triangles that a callback adds above
  // it are not visited in this pass.
  for (int number = iHighest; number > 0; number--)
    if ((iMesh.*IsUsed)(number) && iVisit(number) < 0) return E_FAIL;
  return S_OK;
}

static HRESULT Missing() {
  ZorQelnull();
  return E_FAIL;
}

// An edge of a triangle, as that runs it, with the triangle across: 0 on the border of the mesh.
struct Extractor::Edge {
  int Start, End;
  VertexAttribute *First, *Second;
  int Triangle, Neighbour;

  bool IsOnBorder() const { return Neighbour == 0; }
  bool Differs() const { return First->GetState() != Second->GetState(); }
};

// One pass over the image, with the graph of the triangles that it links.
class Extractor::Pass {
 public:
  explicit Pass(ZorAutoBasePolyhedron& ioPolyhedron) : _Polyhedron(ioPolyhedron), _Mesh(*ioPolyhedron.GetMesh()) {}
  Pass(const Pass&) = delete;
  Pass& operator=(const Pass&) = delete;
  ~Pass() {
    // The node numbers sit on the triangles and would outlive the graph. They go back to 0 here,
    // or the next Pass would take them for nodes of its own graph.
    for (int node = _Graph.GetNumberOfNodes(); node > 0; node--)
      if (TriangleAttribute* const attribute = _Polyhedron.GetTriangleAttribute(_Graph.GetTriangle(node)))
        attribute->SetGraphNode(0);
  }

  ZorAutoBasePolyhedron& GetPolyhedron() const { return _Polyhedron; }
  const Graph& GetGraph() const { return _Graph; }
  VertexAttribute* GetVertex(int iVertex) const { return _Polyhedron.GetVertexAttribute(iVertex); }
  bool IsMixed(int iTriangle) const {
    const TriangleAttribute* const attribute = _Polyhedron.GetTriangleAttribute(iTriangle);
    return attribute && attribute->GetState() == TriangleAttribute::Mixed;
  }
  bool HasLongEdge(int iTriangle, double iSquareLength) const {
    const int(&corners)[3] = _Mesh.GetTriangle(iTriangle).Vertex;
    for (int i = 0; i < 3; i++)
      if ((_Mesh.GetPoint(corners[i]) - _Mesh.GetPoint(corners[(i + 1) % 3])).SquareNorm() > iSquareLength) return true;
    return false;
  }

  // Calls iVisit(edge) for the edges of all mixed triangles.
  template <class Visit>
  HRESULT VisitMixedEdges(const Visit& iVisit) {
    // An edge between two mixed triangles comes up twice, once from each side, so callbacks that
    // split must ask IsSplit first.
    return VisitDownwards<&ZorIPolyMesh::IsTriangle>(_Mesh, _Mesh.GetLargestTriangle(), [&](int triangle) {
      if (!_Polyhedron.GetTriangleAttribute(triangle)) return Missing();
      if (!IsMixed(triangle)) return S_OK;
      const ZorPolyTriangle whole = _Mesh.GetTriangle(triangle);
      for (int i = 0; i < 3; i++) {
        const int start = whole.Vertex[i], end = whole.Vertex[(i + 1) % 3];
        // Neighbour[i] lies across the edge from corner i to the next one: with corners 4, 7, 9
        // the edges are 4-7, 7-9 and 9-4.
        const Edge edge{start, end, GetVertex(start), GetVertex(end), triangle, whole.Neighbour[i]};
        if (!edge.First || !edge.Second || (edge.Neighbour && !_Polyhedron.GetTriangleAttribute(edge.Neighbour)))
          return Missing();
        if (iVisit(edge) < 0) return E_FAIL;
      }
      return S_OK;
    });
  }

  // The triangle's node, made when it is needed first.
  int NodeOf(int iTriangle) {
    TriangleAttribute* const attribute = _Polyhedron.GetTriangleAttribute(iTriangle);
    if (attribute->GetGraphNode() == 0) attribute->SetGraphNode(_Graph.AddNode(iTriangle));
    return attribute->GetGraphNode();
  }
  // The triangle across has split the edge already.
  bool IsSplit(const Edge& iEdge) {
    // Asking makes nodes for both triangles even when the answer is no, so the graph can hold
    // nodes without links.
    return !iEdge.IsOnBorder() && _Graph.AreJoined(NodeOf(iEdge.Triangle), NodeOf(iEdge.Neighbour));
  }
  void Split(const Edge& iEdge, int iMiddle) {
    const Graph::Split split{iEdge.Start, iEdge.End, iMiddle};
    const int node = NodeOf(iEdge.Triangle);
    // A border edge has one triangle and gets a single link; an inner edge is linked from both
    // sides, which is what IsSplit finds later.
    if (iEdge.IsOnBorder())
      _Graph.AddEdge(node, Graph::MeshBorder, split);
    else
      _Graph.Join(node, NodeOf(iEdge.Neighbour), split);
  }

 private:
  ZorAutoBasePolyhedron& _Polyhedron;
  const ZorIPolyMesh& _Mesh;
  Graph _Graph;
};

bool Extractor::IsCrossingEdge(VertexAttribute*, VertexAttribute*, int, int) {
  ZorQelnull();
  return false;
}

// Base answer: no crossing and no contexts, at which both linking methods that call this split the
// edge at its midpoint.
bool Extractor::FindCrossing(VertexAttribute*, VertexAttribute*, int, int, ZorAutoBaseCollidablePolyhedron&,
                             std::unique_ptr<ZorAutoBaseUVWContextSet>&) {
  ZorQelnull();
  return false;
}

void Extractor::OnCollisions(const ZorListPtrZorAutoBaseCollision&) {}

// Tests just the vertices that are still NotVisited, so a repeated call keeps the states already
// found. ResetMixedTriangleVertices puts vertices back to be tested again.
HRESULT Extractor::MarkVertices(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable, bool iAll) {
  return VisitDownwards<&ZorIPolyMesh::IsVertex>(*ioPolyhedron.GetMesh(), ioPolyhedron.GetLastVertex(), [&](int vertex) {
    VertexAttribute* const attribute = ioPolyhedron.GetVertexAttribute(vertex);
    if (!attribute) return Missing();
    if (attribute->GetState() != VertexAttribute::NotVisited) return S_OK;
    attribute->SetState(VertexAttribute::Free);

    ZorListPtrZorAutoBaseStructuringElement elements;
    const HRESULT created = CreateStructuringElements(vertex, attribute, elements, iAll);
    // Ownership is taken before the result is tested, so elements made ahead of a failure are
    // freed too. They live until the collisions have been handed on and stored.
    std::vector<std::unique_ptr<ZorAutoBaseStructuringElement>> owned(elements.begin(), elements.end());
    if (created < 0) return created;
    ZorListPtrZorAutoBaseCollision collisions;
    const bool isHit = iCollidable.CollideWithStructuringElements(elements, collisions, iAll);
    OnCollisions(collisions);
    attribute->SetCollisions(collisions);
    if (isHit) attribute->SetState(VertexAttribute::Colliding);
    return S_OK;
  });
}

HRESULT Extractor::ClassifyTriangles(ZorAutoBasePolyhedron& ioPolyhedron, bool iKeepAllColliding) {
  const ZorIPolyMesh& mesh = *ioPolyhedron.GetMesh();
  return VisitDownwards<&ZorIPolyMesh::IsTriangle>(mesh, mesh.GetLargestTriangle(), [&](int triangle) {
    TriangleAttribute* const attribute = ioPolyhedron.GetTriangleAttribute(triangle);
    if (!attribute) return Missing();
    // Starting with hasFree true means that no triangle can end as Colliding: three colliding
    // corners then give Mixed, and the later passes visit that triangle too. With false, the same
    // corners give Colliding and it is passed over.
    bool hasFree = iKeepAllColliding, hasColliding = false;
    for (const int vertex : mesh.GetTriangle(triangle).Vertex) {
      const VertexAttribute* const corner = ioPolyhedron.GetVertexAttribute(vertex);
      if (!corner) return Missing();
      // An untested corner would count as colliding in the next line, so the pass fails instead.
      if (corner->GetState() == VertexAttribute::NotVisited) return E_FAIL;
      (corner->GetState() == VertexAttribute::Free ? hasFree : hasColliding) = true;
    }
    attribute->SetState(!hasFree       ? TriangleAttribute::Colliding
                        : hasColliding ? TriangleAttribute::Mixed
                                       : TriangleAttribute::Free);
    return S_OK;
  });
}

HRESULT Extractor::ResetMixedTriangleVertices(ZorAutoBasePolyhedron& ioPolyhedron) {
  // Over its three edges a triangle offers each corner once as First, so looking at First covers
  // them all.
  return Pass(ioPolyhedron).VisitMixedEdges([](const Edge& edge) {
    if (edge.First->GetState() == VertexAttribute::Colliding) edge.First->SetState(VertexAttribute::NotVisited);
    return S_OK;
  });
}

HRESULT Extractor::LinkCrossingEdges(Pass& ioPass, ZorAutoBaseCollidablePolyhedron& iCollidable) {
  return ioPass.VisitMixedEdges([&](const Edge& edge) {
    // IsSplit comes first, so an edge already split from the other side gets no second vertex.
    if (ioPass.IsSplit(edge) || !IsCrossingEdge(edge.First, edge.Second, edge.Triangle, edge.Neighbour)) return S_OK;
    std::unique_ptr<ZorAutoBaseUVWContextSet> contexts;
    const bool isFree = FindCrossing(edge.First, edge.Second, edge.Triangle, edge.Neighbour, iCollidable, contexts);
    ZorAutoBasePolyhedron& polyhedron = ioPass.GetPolyhedron();
    int middle = 0;
    // With contexts, the new vertex goes to the place they describe and is marked Free at once if
    // the search said so. Without them, the edge is halved.
    if (contexts) {
      middle = polyhedron.AddVertexAt(edge.Start, edge.End, edge.IsOnBorder(), std::move(contexts));
      if (middle > 0 && isFree) ioPass.GetVertex(middle)->SetState(VertexAttribute::Free);
    } else {
      middle = polyhedron.AddWeightedVertex(edge.Start, 0.5, edge.End, 0.5, edge.IsOnBorder(), true);
    }
    if (middle < 1) return E_FAIL;
    ioPass.Split(edge, middle);
    return S_OK;
  });
}

HRESULT Extractor::LinkLargeTriangleEdges(Pass& ioPass, bool iOnlyDiffering, bool iAllMixed) {
  return ioPass.VisitMixedEdges([&](const Edge& edge) {
    // One long edge makes the whole triangle large, so its shorter edges are split too. With a
    // _Radius of 2, an edge of length 3 qualifies, since 9 exceeds 4.
    if (!iAllMixed && !ioPass.HasLongEdge(edge.Triangle, _Radius * _Radius)) return S_OK;
    if ((iOnlyDiffering && !edge.Differs()) || ioPass.IsSplit(edge)) return S_OK;
    const int middle = CreateSplitVertex(ioPass.GetPolyhedron(), edge.Start, edge.End, edge.IsOnBorder(), iOnlyDiffering);
    if (middle < 1) return Missing();
    ioPass.Split(edge, middle);
    return S_OK;
  });
}

HRESULT Extractor::LinkCollidingEdges(Pass& ioPass, ZorAutoBaseCollidablePolyhedron& iCollidable) {
  return ioPass.VisitMixedEdges([&](const Edge& edge) {
    const auto isColliding = [](const VertexAttribute* end) { return end->GetState() == VertexAttribute::Colliding; };
    // The triangles on both sides are mixed while the ends of their common edge collide, so the
    // corner opposite on either side is free. A mixed neighbour also rules out the border, hence
    // the false passed for it below.
    if (!ioPass.IsMixed(edge.Neighbour) || !isColliding(edge.First) || !isColliding(edge.Second) || ioPass.IsSplit(edge))
      return S_OK;
    std::unique_ptr<ZorAutoBaseUVWContextSet> contexts;
    const bool isFound = FindCrossing(edge.First, edge.Second, edge.Triangle, edge.Neighbour, iCollidable, contexts);
    ZorAutoBasePolyhedron& polyhedron = ioPass.GetPolyhedron();
    const int middle = isFound ? polyhedron.AddVertexAt(edge.Start, edge.End, false, std::move(contexts))
                               : polyhedron.AddWeightedVertex(edge.Start, 0.5, edge.End, 0.5, false, true);
    if (middle < 1) return E_FAIL;
    ioPass.Split(edge, middle);
    return S_OK;
  });
}

int Extractor::RefineWithCollidable(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable) {
  if (MarkVertices(ioPolyhedron, iCollidable, true) < 0 || ClassifyTriangles(ioPolyhedron, true) < 0) return E_FAIL;
  Pass pass(ioPolyhedron);
  // SplitTriangles runs while the Pass is alive, as its destructor clears the node numbers on the
  // triangles.
  return LinkCrossingEdges(pass, iCollidable) < 0 ? E_FAIL : ioPolyhedron.SplitTriangles(pass.GetGraph());
}

int Extractor::RefineLargeMixedTriangles(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable,
                                         bool iOnlyDiffering, bool iAllMixed) {
  if (MarkVertices(ioPolyhedron, iCollidable, iOnlyDiffering) < 0 || ClassifyTriangles(ioPolyhedron, false) < 0) return E_FAIL;
  Pass pass(ioPolyhedron);
  return LinkLargeTriangleEdges(pass, iOnlyDiffering, iAllMixed) < 0 ? E_FAIL : ioPolyhedron.SplitTriangles(pass.GetGraph());
}

int Extractor::RefineWithCollidableAgain(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable) {
  if (MarkVertices(ioPolyhedron, iCollidable, true) < 0 || ClassifyTriangles(ioPolyhedron, false) < 0) return E_FAIL;
  Pass pass(ioPolyhedron);
  return LinkCollidingEdges(pass, iCollidable) < 0 ? E_FAIL : ioPolyhedron.SplitTriangles(pass.GetGraph());
}

HRESULT Extractor::CollectFrontiers(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseCollidablePolyhedron& iCollidable,
                                    ZorAutoBaseFrontiers& ioFrontiers) {
  if (MarkVertices(ioPolyhedron, iCollidable, true) < 0 || ClassifyTriangles(ioPolyhedron, false) < 0) return E_FAIL;
  Pass pass(ioPolyhedron);
  // With these flags just the edges between a free and a colliding vertex are split. A mixed
  // triangle has two of them, so the graph falls into chains and loops. The triangles are not cut:
  // the middle vertices serve to make the frontier nodes.
  const HRESULT linked = LinkLargeTriangleEdges(pass, true, true);
  return linked < 0 ? linked : BuildFrontiers(pass, ioFrontiers);
}

// Goes from mixed triangle to mixed triangle, over the edge whose end (forwards) or start (backwards) is free, and makes a node
// on each edge that it crosses.
class Extractor::Walk {
 public:
  Walk(Extractor& ioExtractor, const Pass& iPass)
      : _Extractor(ioExtractor), _Pass(iPass), _IsVisited(static_cast<std::size_t>(iPass.GetGraph().GetNumberOfNodes()) + 1) {}
  bool IsVisited(int iNode) const { return _IsVisited[static_cast<std::size_t>(iNode)]; }
  void Forget(int iNode) { _IsVisited[static_cast<std::size_t>(iNode)] = false; }

  // Answers the node where it ends, less than 1 at a border, or E_FAIL.
  int Run(int iStart, bool iForwards, ZorAutoBasePolyLineSupport*& ioSupport,
          std::vector<std::unique_ptr<ZorAutoBaseFrontierNode>>& oNodes) {
    int last = 0, current = iStart;
    // Stops at a border, whose number is below 1, or at a node seen before; coming back to iStart
    // is how a loop shows.
    while (current > 0 && !IsVisited(current)) {
      _IsVisited[static_cast<std::size_t>(current)] = true;
      const Graph::Link* const way = FindWay(current, iForwards);
      if (!way) return 0;
      if (way->Neighbour == last) _Extractor.AutoFilletInternalError();
      VertexAttribute *const start = _Pass.GetVertex(way->Edge.Start), *const end = _Pass.GetVertex(way->Edge.End),
                             *const middle = _Pass.GetVertex(way->Edge.Middle);
      // The first support found serves the whole chain, the backward run included, since the
      // caller passes the same pointer to both.
      if (!ioSupport) ioSupport = _Extractor.GetFrontierSupport(start, end, middle);
      oNodes.push_back(_Extractor.CreateFrontierNode(ioSupport, start, end, middle));
      if (!oNodes.back()) return Missing();
      last = current;
      current = way->Neighbour;
    }
    return current;
  }

 private:
  const Graph::Link* FindWay(int iNode, bool iForwards) const {
    const std::vector<Graph::Link>& links = _Pass.GetGraph().GetLinks(iNode);
    const auto found = std::find_if(links.rbegin(), links.rend(), [&](const Graph::Link& link) {
      // Edges run round their triangle, so one of the two mixed edges ends at a free vertex and
      // the other starts at one. With A free and B, C colliding, C-A is the way forwards and A-B
      // the way backwards. Join stores the edge reversed for the neighbour, so the edge that leads
      // forwards out of one triangle is the backward one of the next, and the walk keeps its
      // sense.
      const int start = _Pass.GetVertex(link.Edge.Start)->GetState(), end = _Pass.GetVertex(link.Edge.End)->GetState();
      return link.Neighbour != Graph::NoNode && start != end && (iForwards ? end : start) == VertexAttribute::Free;
    });
    return found == links.rend() ? nullptr : &*found;
  }

  Extractor& _Extractor;
  const Pass& _Pass;
  std::vector<bool> _IsVisited;
};

HRESULT Extractor::BuildFrontiers(const Pass& iPass, ZorAutoBaseFrontiers& ioFrontiers) {
  Walk walk(*this, iPass);
  for (int start = iPass.GetGraph().GetNumberOfNodes(); start > 0; start--) {
    if (walk.IsVisited(start)) continue;
    ZorAutoBaseFrontier frontier;
    int end = walk.Run(start, true, frontier.Support, frontier.Nodes);
    if (end == E_FAIL) return E_FAIL;
    if (end != start) {
      // It began inside an open chain: what lies before the start comes in front.
      walk.Forget(start);
      std::vector<std::unique_ptr<ZorAutoBaseFrontierNode>> before;
      end = walk.Run(start, false, frontier.Support, before);
      if (end == E_FAIL) return E_FAIL;
      // The backward run lists nodes from the start outwards. With crossings a, b, c, d in order
      // and a start between b and c, the first run gives c, d and the second b, a; turned round
      // and joined they read a, b, c, d.
      std::ranges::reverse(before);
      before.insert(before.end(), std::move_iterator(frontier.Nodes.begin()), std::move_iterator(frontier.Nodes.end()));
      frontier.Nodes = std::move(before);
    }
    frontier.IsClosed = end == start;
    // Nodes without links give no crossing, and thus no frontier.
    if (!frontier.Nodes.empty()) ioFrontiers.push_back(std::move(frontier));
  }
  return S_OK;
}

void Extractor::ShowFrontiers(const ZorAutoBaseFrontiers& iFrontiers) const {
  ZorGeoFactory* const factory = Oracle()->RetrieveThreadContext()->GetFactory();
  int number = 0;
  for (const ZorAutoBaseFrontier& frontier : iFrontiers) {
    const ZorAutoBaseColor color = MixColor(++number);
    ZorListPtr<ZorCurve> lines;
    frontier.Show(factory, lines);
    for (ZorCurve* const line : lines) {
      const ZorCrvLimits limits = line->GetLimits();
      ShowLine(*this, line->Eval(limits.GetLow()).Point, line->Eval(limits.GetHigh()).Point, color);
      // The curves were made for drawing alone, so they leave the factory once shown.
      factory->Remove(line, 1);
    }
  }
  if (number > 0) ZorAUTOOPDEBUG::CheckPoint("Frontiers");
}
