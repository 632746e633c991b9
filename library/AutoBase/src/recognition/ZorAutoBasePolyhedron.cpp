/*
 * A triangle mesh is kept together with an attribute for each vertex and triangle, and is refined
 * by adding vertices on edges and splitting triangles. New vertices come from AddWeightedVertex or
 * AddVertexAt, which both end in AddVertex. SplitTriangles then takes a graph whose links name the
 * middle vertex of each cut edge, and replaces each triangle by pieces that CutTriangle lays out.
 * Vertices must therefore exist before the split. Vertex and triangle numbers start at 1, which
 * leaves 0 to mean failure or no vertex.
 */
#include "AutoBase/ZorAutoBasePolyhedron.h"

#include <array>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseGrade.h"

namespace {

using Attribute = ZorAutoBasePolyhedronTriangleAttribute;
using Corners = std::array<int, 3>;

// The list keeps its pointers to the deleted objects, so a caller has to overwrite or drop it
// straight afterwards.
void DeleteAll(const ZorListPtrZorAutoBaseCollision& iCollisions) {
  for (const ZorAutoBaseCollision* collision : iCollisions) delete collision;
}

// The pieces of a triangle, which run as it does. The middles are vertices on its edges, 0 where an edge stays whole: the one of
// place i lies between corner i and the next.
std::vector<Corners> CutTriangle(const Corners& iCorners, const Corners& iMiddles) {
  const auto count = std::ranges::count_if(iMiddles, [](int middle) { return middle != 0; });
  // Turning the triangle reduces each number of cuts to one pattern. With middles 4, 0, 6 on
  // corners 1, 2, 3, the match comes at i = 2, where a = 3, b = 1, c = 2, and the uncut edge runs
  // from c to a.
  for (std::size_t i = 0; i < 3; i++) {
    const std::size_t next = (i + 1) % 3, last = (i + 2) % 3;
    const int a = iCorners[i], b = iCorners[next], c = iCorners[last], ab = iMiddles[i], bc = iMiddles[next], ca = iMiddles[last];
    // Corners 1, 2, 3 with middle 4 on the first edge give 4, 2, 3 and 1, 4, 3.
    if (count == 1 && ab) return {{ab, b, c}, {a, ab, c}};
    // Corner b is cut off, and the four-sided rest is divided by the diagonal from a to bc.
    if (count == 2 && ab && bc) return {{ab, b, bc}, {c, a, bc}, {a, ab, bc}};
    if (count == 3) return {{ab, b, bc}, {c, ca, bc}, {ca, ab, bc}, {ca, a, ab}};
  }
  return {iCorners};
}

}  // namespace

ZorAutoBaseCollision::~ZorAutoBaseCollision() = default;
// The base answers null, so callers can ask any collision for its fillet form and test the result.
ZorAutoFilletCollision* ZorAutoBaseCollision::AsFilletCollision() { return nullptr; }
ZorAutoBaseGrade::~ZorAutoBaseGrade() = default;

ZorAutoBasePolyhedronVertexAttribute::~ZorAutoBasePolyhedronVertexAttribute() { DeleteAll(_Collisions); }
ZorAutoFilletPolyhedronVertexAttribute* ZorAutoBasePolyhedronVertexAttribute::AsFilletPolyhedronVertexAttribute() {
  return nullptr;
}
ZorAutoDraftPolyhedronVertexAttribute* ZorAutoBasePolyhedronVertexAttribute::AsDraftPolyhedronVertexAttribute() {
  return nullptr;
}

// Ownership of the given collisions passes here in either case, so the caller must not use them
// afterwards. The longer list is kept and the other deleted; with two held and two given, the held
// ones stay.
void ZorAutoBasePolyhedronVertexAttribute::SetCollisions(const ZorListPtrZorAutoBaseCollision& iCollisions) {
  if (_Collisions.Size() >= iCollisions.Size()) {
    DeleteAll(iCollisions);
    return;
  }
  DeleteAll(_Collisions);
  _Collisions = iCollisions;
}

// The collision is owned from here on and deleted with the attribute or when a longer list
// replaces it.
void ZorAutoBasePolyhedronVertexAttribute::AddCollision(ZorAutoBaseCollision* iCollision) {
  if (iCollision)
    _Collisions.Append(iCollision);
  else
    ZorQelnull();
}

ZorAutoFilletPolyhedronTriangleAttribute* Attribute::AsFilletPolyhedronTriangleAttribute() { return nullptr; }
ZorAutoDraftPolyhedronTriangleAttribute* Attribute::AsDraftPolyhedronTriangleAttribute() { return nullptr; }

ZorAutoBasePolyhedron::ZorAutoBasePolyhedron(ZorTopOracle* iOracle, bool iOwnsAttributes, ZorIPolyMesh* iMesh, double iSag)
    : ZorOracleObject(iOracle),
      _OwnsAttributes(iOwnsAttributes),
      _VertexAttributes(iOwnsAttributes),
      _TriangleAttributes(iOwnsAttributes),
      _Mesh(iMesh),
      _Sag(iSag) {}

// The weights are used as given, so they must sum to 1 for the point to lie on the line through
// both vertices. Weights 0.25 and 0.75 on X values 0 and 8 give 6. A return of 0 means that no
// vertex was added.
int ZorAutoBasePolyhedron::AddWeightedVertex(int iFirst, double iFirstWeight, int iSecond, double iSecondWeight, bool iIsOnBorder,
                                             bool iProjects) {
  const ZorAutoBasePolyhedronVertexAttribute *const first = GetVertexAttribute(iFirst), *const second =
                                                                                            GetVertexAttribute(iSecond);
  if (!first || !second || !first->GetUVWContexts() || !second->GetUVWContexts()) {
    ZorQelnull();
    return 0;
  }
  std::unique_ptr<ZorAutoBaseUVWContextSet> contexts = ZorAutoBaseUVWContextSet::NewEdgeBarycenter(
      *first->GetUVWContexts(), iFirstWeight, *second->GetUVWContexts(), iSecondWeight, Oracle(), &_Sag);
  if (!contexts) return 0;

  const ZorMathPoint &from = _Mesh->GetPoint(iFirst), &to = _Mesh->GetPoint(iSecond);
  ZorMathPoint point(iFirstWeight * from.X + iSecondWeight * to.X, iFirstWeight * from.Y + iSecondWeight * to.Y,
                     iFirstWeight * from.Z + iSecondWeight * to.Z);
  // Projection replaces the blended point by the one the context evaluates, with a W context
  // preferred over a UV context. A failure returns before the mesh has been touched.
  if (iProjects) {
    const HRESULT projected = contexts->GetWContexts().empty() ? contexts->GetUVContexts()[0].EvalPoint(point)
                                                               : contexts->GetWContexts()[0].EvalPoint(point);
    if (projected != S_OK) return 0;
  }
  return AddVertex(point, iFirst, iSecond, iIsOnBorder, std::move(contexts));
}

// The position comes from the first UV context alone; the two vertices serve only to build the
// attribute.
int ZorAutoBasePolyhedron::AddVertexAt(int iFirst, int iSecond, bool iIsOnBorder,
                                       std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts) {
  ZorMathPoint point;
  if (!iContexts || iContexts->GetUVContexts().empty() || iContexts->GetUVContexts()[0].EvalPoint(point) != S_OK) {
    ZorQelnull();
    return 0;
  }
  return AddVertex(point, iFirst, iSecond, iIsOnBorder, std::move(iContexts));
}

int ZorAutoBasePolyhedron::AddVertex(const ZorMathPoint& iPoint, int iFirst, int iSecond, bool iIsOnBorder,
                                     std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts) {
  // The attribute is made before the mesh vertex, so a failure leaves no vertex without one.
  ZorAutoBasePolyhedronVertexAttribute* const attribute =
      CreateVertexAttribute(GetVertexAttribute(iFirst), GetVertexAttribute(iSecond), iIsOnBorder, std::move(iContexts));
  if (!attribute) {
    ZorQelnull();
    return 0;
  }
  const int vertex = _Mesh->AddVertex(iPoint);
  SetVertexAttribute(vertex, attribute);
  return vertex;
}

// The result counts the pieces made, not the triangles split: one triangle cut in two and another
// cut in four give 6. The first negative result ends the loop, and triangles split before it stay
// split.
int ZorAutoBasePolyhedron::SplitTriangles(const ZorAutoBaseGraph& iGraph) {
  int count = 0;
  for (int node = iGraph.GetNumberOfNodes(); node > 0; node--) {
    const int made = SplitTriangle(iGraph.GetTriangle(node), iGraph.GetLinks(node));
    if (made < 0) return made;
    count += made;
  }
  return count;
}

int ZorAutoBasePolyhedron::SplitTriangle(int iTriangle, const std::vector<ZorAutoBaseGraph::Link>& iLinks) {
  if (iLinks.empty()) return 0;
  // A triangle has three edges, so more links cannot each cut their own. This result and E_FAIL
  // are both negative, which is what stops SplitTriangles.
  if (iLinks.size() > 3) return -1;
  Attribute* const whole = GetTriangleAttribute(iTriangle);
  if (!whole || !_Mesh->IsTriangle(iTriangle)) {
    ZorQelnull();
    return E_FAIL;
  }
  const Corners corners = std::to_array(_Mesh->GetTriangle(iTriangle).Vertex);
  // All places start at 0, the mark CutTriangle reads as an edge left whole.
  Corners middles{};
  for (const auto& [neighbour, split] : iLinks)
    for (std::size_t i = 0; i < 3; i++) {
      const int start = corners[i], end = corners[(i + 1) % 3];
      // Neighbouring triangles may run along a shared edge in opposite directions, so both orders
      // match. On corners 1, 2, 3, a split from 2 to 1 with middle 4 fills the first place.
      if ((split.Start == start && split.End == end) || (split.Start == end && split.End == start)) middles[i] = split.Middle;
    }

  // A failure must not leave a hole: everything is made before the old triangle goes.
  const std::vector<Corners> pieces = CutTriangle(corners, middles);
  // Until they are handed over, the new attributes belong to this vector, which frees those
  // already made if a later one fails.
  std::vector<std::unique_ptr<Attribute>> attributes;
  for (std::size_t i = 0; i < pieces.size(); i++) {
    attributes.emplace_back(CreateTriangleAttribute(whole));
    if (attributes.back()) continue;
    ZorQelnull();
    return E_FAIL;
  }
  _Mesh->RemoveTriangle(iTriangle);
  for (std::size_t i = 0; i < pieces.size(); i++)
    SetTriangleAttribute(_Mesh->AddTriangle(pieces[i][0], pieces[i][1], pieces[i][2]), attributes[i].release());
  // The old attribute served as the model for the pieces, so it goes last, and only if this
  // polyhedron owns its attributes.
  if (_OwnsAttributes) {
    SetTriangleAttribute(iTriangle, nullptr);
    delete whole;
  }
  return static_cast<int>(pieces.size());
}

void ZorAutoBasePolyhedron::CleanPolygon(ZorCldPolygon* ioPolygon, bool) {
  if (ioPolygon)
    ioPolygon->DeleteAttributes();
  else
    ZorQelnull();
}

void ZorAutoBasePolyhedron::ShowMovabilityPolygons(const char* iCheckPoint) const {
  constexpr const char* Names[] = {"Non-movable", "Border", "Movable"};
  ZorGeoFactory* const factory = Oracle()->RetrieveThreadContext()->GetFactory();
  ZorListPtr<ZorCldPolygon> polygons;
  // The state doubles as the index into Names, so the states must run from 0 in the order of these
  // names.
  for (int state = Attribute::Free; state <= Attribute::Colliding; state++) {
    ZorCldPolygon* const polygon = factory->CreateCldPolygon(nullptr);
    polygons.Append(polygon);
    ZorIPolyMesh& mesh = *polygon->GetMesh();
    // All vertices are copied, even those no triangle of this state uses, so that the corner
    // numbers of the source mesh also hold in the new one.
    for (int vertex = 1; vertex <= GetLastVertex(); vertex++) mesh.AddVertex(_Mesh->GetPoint(vertex));
    for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++) {
      const Attribute* const attribute = GetTriangleAttribute(triangle);
      const int(&corners)[3] = _Mesh->GetTriangle(triangle).Vertex;
      // Removed triangles leave gaps in the numbering, so each number is tested before it is used.
      if (_Mesh->IsTriangle(triangle) && attribute && attribute->GetState() == state)
        mesh.AddTriangle(corners[0], corners[1], corners[2]);
    }
    ZorQelOutput::GetOut() << "  > " << Names[state] << " polygon\n    * tag: " << polygon->GetPersistentTag() << "\n    * "
                           << mesh.GetNumberOfVertices() << " vertices\n    * " << mesh.GetNumberOfTriangles() << " triangles\n";
  }
  // Without a check point name the polygons stay in the factory for later viewing; with one they
  // are removed once the check point has run.
  if (!iCheckPoint) return;
  ZorAUTOOPDEBUG::CheckPoint(iCheckPoint);
  for (ZorCldPolygon* const polygon : polygons) factory->Remove(polygon, 1);
}
