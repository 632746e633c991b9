/*
 * Keeps a mesh with owned attributes for its numbered vertices and triangles, and answers
 * questions about its edges. A tessellation fills the mesh and a temporary layer, from which infos
 * are built into two vectors indexed by number. The manifold and orientation tests sort the sides
 * of triangles so that those of one edge stand together, while the border functions rely on the
 * neighbours recorded in the mesh.
 */
#include "mesh/ZorCldPolygon.h"

#include <algorithm>
#include <tuple>

#include "system/ZorMetaClass.h"

ZorImplementClass(ZorCldPolygon, 1, ZorIQelObject, "ZorNull");

ZorCldPolygon::ZorCldPolygon(ZorGeoFactory* iFactory)
    : ZorIQelObject(iFactory), _Mesh(ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh)) {}

ZorCldPolygon::~ZorCldPolygon() { DeleteAttributes(); }

// The mesh is an object of its own: further queries on the returned pointer go to it, not to the
// polygon. The caller gets a counted reference to release.
HRESULT ZorCldPolygon::QueryInterface(const GUID& iId, void** oInterface) {
  if (iId == ZorIPolyMesh::ClassId() && oInterface) {
    _Mesh->AddRef();
    *oInterface = static_cast<ZorIPolyMesh*>(_Mesh);
    return S_OK;
  }
  return ZorIQelObject::QueryInterface(iId, oInterface);
}

// Numbers start at 1, so place 0 stays empty. A number past the end reads as null, like a place
// never set.
ZorCldAttribute* ZorCldPolygon::Get(const Attributes& iAttributes, int iNumber) {
  const auto place = static_cast<std::size_t>(iNumber);
  return iNumber < 1 || place >= iAttributes.size() ? nullptr : iAttributes[place];
}

// Grows the vector with nulls on demand: number 5 on an empty one makes six places, 0 to 4 null.
// Below 1 nothing is stored, and the attribute stays with the caller.
void ZorCldPolygon::Set(Attributes& ioAttributes, int iNumber, ZorCldAttribute* iAttribute) {
  if (iNumber < 1) return;
  const auto place = static_cast<std::size_t>(iNumber);
  if (place >= ioAttributes.size()) ioAttributes.resize(place + 1);
  ioAttributes[place] = iAttribute;
}

// Clears this one place only; an object that also stands elsewhere is still deleted with the
// polygon. Infos chained behind a taken vertex info leave with it.
ZorCldAttribute* ZorCldPolygon::TakeVertexAttribute(int iVertex) {
  ZorCldAttribute* const taken = GetVertexAttribute(iVertex);
  if (taken) SetVertexAttribute(iVertex, nullptr);
  return taken;
}

ZorCldAttribute* ZorCldPolygon::TakeTriangleAttribute(int iTriangle) {
  ZorCldAttribute* const taken = GetTriangleAttribute(iTriangle);
  if (taken) SetTriangleAttribute(iTriangle, nullptr);
  return taken;
}

void ZorCldPolygon::DeleteAttributes() {
  Attributes all = std::move(_VertexAttributes);
  all.insert(all.end(), _TriangleAttributes.begin(), _TriangleAttributes.end());
  _VertexAttributes.clear();
  _TriangleAttributes.clear();
  std::sort(all.begin(), all.end());  // one attribute may stand at many places
  all.erase(std::unique(all.begin(), all.end()), all.end());
  for (ZorCldAttribute* attribute : all) {
    auto* next = dynamic_cast<ZorTessCldTessVertexInfo*>(attribute);
    // Only the head of a chain stands in the vector, so the next info must be read before the
    // current one is deleted.
    if (next) next = next->Next();
    delete attribute;
    while (next) {
      ZorTessCldTessVertexInfo* const info = next;
      next = info->Next();
      delete info;
    }
  }
}

ZorTessCldTessVertexInfo* ZorCldPolygon::GetVertexInfo(int iVertex) const {
  return dynamic_cast<ZorTessCldTessVertexInfo*>(GetVertexAttribute(iVertex));
}

ZorTessCldTessTriangleInfo* ZorCldPolygon::GetTriangleInfo(int iTriangle) const {
  return dynamic_cast<ZorTessCldTessTriangleInfo*>(GetTriangleAttribute(iTriangle));
}

void ZorCldPolygon::AttachInfos(const ZorTessPolyMeshVertexAttributeLayer& iLayer) {
  DeleteAttributes();
  _VertexAttributes.resize(_Mesh->GetPoints().size());
  _TriangleAttributes.resize(_Mesh->GetTriangles().size());
  for (int vertex = 1; vertex <= _Mesh->GetLargestVertex(); vertex++) {
    const ZorTessPolyMeshVertexAttribute* const attribute = iLayer.Get(vertex);
    if (!attribute) continue;
    ZorTessCldTessVertexInfo* last = nullptr;
    // The first info becomes the vertex's attribute and later ones hang on `_Next`; the two loops
    // below thus fix the order of the chain.
    const auto append = [&](const auto& context) {
      auto* const info = new ZorTessCldTessVertexInfo(context);
      if (last)
        last->_Next = info;
      else
        SetVertexAttribute(vertex, info);
      last = info;
    };
    for (const ZorTessPolyMeshVertexUV& context : attribute->GetUVContexts()) append(context);
    for (const ZorTessPolyMeshVertexW& context : attribute->GetWContexts()) append(context);
  }
  for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++)
    if (_Mesh->IsTriangle(triangle)) SetTriangleAttribute(triangle, new ZorTessCldTessTriangleInfo(iLayer.GetFace(triangle)));
}

namespace {

// An edge of the mesh as one of its triangles runs it.
struct Side {
  // Low and High are vertex numbers in ascending order, so triangles at a common edge get the same
  // pair. Rises means that this triangle runs from Low to High: (7, 3, 5) gives 3-7 falling, 3-5
  // and 5-7 rising.
  int Low, High, Triangle;
  bool Rises;
};

// All sides of the triangles in use, those of one edge together.
std::vector<Side> SortedSides(const ZorIPolyMesh& iMesh) {
  std::vector<Side> sides;
  sides.reserve(3 * static_cast<std::size_t>(iMesh.GetNumberOfTriangles()));
  for (int triangle = 1; triangle <= iMesh.GetLargestTriangle(); triangle++) {
    if (!iMesh.IsTriangle(triangle)) continue;
    const int(&corners)[3] = iMesh.GetTriangle(triangle).Vertex;
    for (int side = 0; side < 3; side++) {
      const auto [low, high] = std::minmax(corners[side], corners[(side + 1) % 3]);
      sides.push_back({low, high, triangle, low == corners[side]});
    }
  }
  std::sort(sides.begin(), sides.end(), [](const Side& first, const Side& second) {
    return std::tie(first.Low, first.High, first.Triangle) < std::tie(second.Low, second.High, second.Triangle);
  });
  return sides;
}

bool AreOneEdge(const Side& iFirst, const Side& iSecond) { return iFirst.Low == iSecond.Low && iFirst.High == iSecond.High; }

}  // namespace

int ZorCldPolygon::IsManifold() const {
  const std::vector<Side> sides = SortedSides(*_Mesh);
  // Sides of one edge stand in a row, so equal ends two places apart mean at least three sides
  // there. With fewer than three sides in the mesh the answer is 1.
  for (std::size_t place = 2; place < sides.size(); place++)
    if (AreOneEdge(sides[place - 2], sides[place])) return 0;
  return 1;
}

int ZorCldPolygon::IsOrientable() const {
  // Each triangle is turned or not; at an edge of two, both must run it in opposite senses once turned.
  const std::vector<Side> sides = SortedSides(*_Mesh);
  struct Link {
    int Other;
    bool Turns;
  };
  std::vector<std::vector<Link>> links(_Mesh->GetTriangles().size());
  for (std::size_t place = 1; place < sides.size(); place++) {
    const Side &first = sides[place - 1], &second = sides[place];
    if (!AreOneEdge(first, second)) continue;
    // Running the edge in the same sense is a conflict, so exactly one of the two must be turned.
    // Triangles (1, 2, 3) and (2, 3, 4) both run from 2 to 3: true.
    const bool turns = first.Rises == second.Rises;
    links[static_cast<std::size_t>(first.Triangle)].push_back({second.Triangle, turns});
    links[static_cast<std::size_t>(second.Triangle)].push_back({first.Triangle, turns});
  }
  std::vector<signed char> turned(links.size(), -1);
  std::vector<int> waiting;
  for (std::size_t seed = 1; seed < links.size(); seed++) {
    if (turned[seed] >= 0) continue;
    // The first triangle of a connected piece may stay as it is, since turning the whole piece
    // changes no agreement inside it.
    turned[seed] = 0;
    waiting.push_back(static_cast<int>(seed));
    while (!waiting.empty()) {
      const auto current = static_cast<std::size_t>(waiting.back());
      waiting.pop_back();
      for (const Link& link : links[current]) {
        const auto wanted = static_cast<signed char>(turned[current] ^ static_cast<signed char>(link.Turns));
        signed char& state = turned[static_cast<std::size_t>(link.Other)];
        if (state >= 0 && state != wanted) return 0;
        if (state >= 0) continue;
        state = wanted;
        waiting.push_back(link.Other);
      }
    }
  }
  return 1;
}

std::vector<std::pair<int, int>> ZorCldPolygon::GetBorderBars() const {
  std::vector<std::pair<int, int>> bars;
  for (const ZorPolyTriangle& triangle : _Mesh->GetTriangles())
    for (int side = 0; side < 3; side++)
      if (triangle.Vertex[0] && !triangle.Neighbour[side])
        bars.emplace_back(triangle.Vertex[side], triangle.Vertex[(side + 1) % 3]);
  return bars;
}

// Borders that touch at a vertex count as one, because bars are joined by common vertices alone.
int ZorCldPolygon::GetNumberOfBorders() const {
  // Bars joined at their ends are one border.
  std::vector<int> leader(_Mesh->GetPoints().size());
  for (std::size_t vertex = 0; vertex < leader.size(); vertex++) leader[vertex] = static_cast<int>(vertex);
  const auto find = [&](int vertex) {
    while (true) {
      int& next = leader[static_cast<std::size_t>(vertex)];
      if (next == vertex) return vertex;
      next = leader[static_cast<std::size_t>(next)];  // halves the way for later questions
      vertex = next;
    }
  };
  std::vector<int> found;
  const std::vector<std::pair<int, int>> bars = GetBorderBars();
  for (const auto& [start, end] : bars) {
    const int first = find(start), second = find(end);
    // The smaller number leads, so leaders can't form a ring. Bars 1-2, 2-3 and 3-1 leave 1 as
    // leader of the three vertices, hence one border.
    leader[static_cast<std::size_t>(std::max(first, second))] = std::min(first, second);
  }
  // This needs a pass of its own: a later bar may have put an earlier leader under a smaller one.
  for (const auto& [start, end] : bars) found.push_back(find(start));
  std::sort(found.begin(), found.end());
  return static_cast<int>(std::unique(found.begin(), found.end()) - found.begin());
}

int TesselateInCl(const ZorBody* iBody, const ZorTessSettings& iSettings, ZorCldPolygon* ioPolygon, int, int, int,
                  ZorSoftwareConfiguration* iConfiguration, const char* iCaller) {
  if (!ioPolygon) return 1;
  ZorTessPolyMeshVertexAttributeLayer layer;
  const int diagnostic =
      ZorTessPolyMeshTessellator::Compute(iBody, iSettings, 1, ioPolygon->GetMesh(), &layer, iConfiguration, iCaller);
  // Runs even when the diagnostic isn't 0, so earlier attributes are deleted then too. The infos
  // hold their own copies of the layer's contexts.
  ioPolygon->AttachInfos(layer);
  return diagnostic;
}

ZorCldPolygon* ZorGeoFactoryProtected::CreateCldPolygon(void*) { return new ZorCldPolygon(GetFactory()); }
