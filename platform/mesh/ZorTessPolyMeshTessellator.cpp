/*
 * Turns a body into one triangle mesh and, on request, a layer that tells which cells each vertex
 * and triangle came from. Compute hands faces and edges to a SkinMesher in the order of the body's
 * table, so a place in the mesher's lists is also a place in the table; MeshCollector translates
 * results back by that rule. FillMesh has to run before FillLayer: it numbers the nodes inside
 * faces and sets the point count by which the layer's arrays are sized.
 */
#include "mesh/ZorTessPolyMeshTessellator.h"

#include <TopoDS.hxx>
#include <algorithm>

#include "engine/SkinMesher.h"
#include "engine/ZorEngineAccess.h"
#include "mesh/MeshIndex.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopOperator.h"

namespace {

MeshLimits LimitsOf(const ZorTessSettings& iSettings, double iResolution) {
  // Zero and less would ask for endless meshes.
  constexpr double LeastLength = 1e-6, LeastAngle = 1e-4;
  // Values that aren't above the least give way to it, and so does NaN, for which the comparison
  // fails. A step of 0 becomes 1e-6; a sag of 0.001 at a resolution of 0.01 becomes 0.01.
  const auto positive = [](double value, double least) { return value > least ? value : least; };
  return {.Sag = positive(iSettings.GetSag(), std::max(iResolution, LeastLength)),
          .Step = positive(iSettings.GetStep(), LeastLength),
          .Angle = positive(iSettings.GetAngle(), LeastAngle),
          .LeastLength = std::max(iSettings.GetStepMin(), LeastLength),
          .EdgeSag = positive(iSettings.GetSag1D(), std::max(iResolution, LeastLength)),
          .LeastLines = {iSettings.GetLeastLines(0), iSettings.GetLeastLines(1)},
          .StepAt = iSettings.GetStepAt()};
}

// Whether triangles that run counter-clockwise in the surface's parameters have to be turned to do so seen from outside. The
// oriented normal points into the matter.
bool TurnsTriangles(const ZorBodyTable& iTable, int iFace) {
  short onSurface = 1, inShell = 1;
  const ZorFace* const face = iTable.Faces()[At(iFace)];
  face->GetSurface(&onSurface);
  // Only the first shell counts. A face without a shell keeps 1 and goes by its sign on the
  // surface alone.
  if (!iTable.ShellsOf(iFace).empty()) inShell = iTable.ShellsOf(iFace).front()->GetOrientation(face);
  // Equal signs, 1 and 1 or -1 and -1, mean that the surface's own normal points into the matter.
  // What runs counter-clockwise about it then looks clockwise from outside.
  return onSurface * inShell > 0;
}

// Lists of different lengths for the numbers from 0 on, one after the other in one array. First count, then place.
template <class T>
class Rows {
 public:
  explicit Rows(std::size_t iRows) : Starts(iRows + 1) {}
  void Count(int iRow) { Starts[At(iRow) + 1]++; }
  // Count puts each number one place further on, so that running sums give the starts. Rows of 2,
  // 0 and 1 entries are counted as 0, 2, 0, 1 and become 0, 2, 2, 3: row r lies from Starts[r] up
  // to, but not including, Starts[r + 1].
  void Begin() {
    for (std::size_t row = 1; row < Starts.size(); row++) Starts[row] += Starts[row - 1];
    Entries.resize(At(Starts.back()));
    // Add moves these places on, while Starts has to stay as it is for whoever takes the rows
    // over.
    _Next = Starts;
  }
  // Needs as many calls for a row as Count had; one more would write into the next row.
  void Add(int iRow, const T& iEntry) { Entries[At(_Next[At(iRow)]++)] = iEntry; }
  std::vector<T> Entries;
  std::vector<int> Starts;

 private:
  std::vector<int> _Next;
};

// The mesher's faces as one mesh.
class MeshCollector {
 public:
  MeshCollector(const ZorBodyTable& iTable, SkinMesher& ioSkin) : _Table(iTable), _Skin(ioSkin) {}

  // Takes the mesher's points away, so it can run only once for a skin.
  void FillMesh(ZorIPolyMesh& oMesh) {
    std::vector<ZorMathPoint> points = std::move(_Skin.Points);
    std::size_t triangleCount = 1;
    for (SkinFace& face : _Skin.Faces) {
      for (FaceMesher::Node& node : face.Nodes) {
        // Such a node already has its number among the skin's points, which lets neighbouring
        // faces share it. The others are appended here, and the number is written back for the
        // triangles and for FillLayer.
        if (node.Vertex >= 0) continue;
        node.Vertex = static_cast<int>(points.size());
        points.push_back(node.Point);
      }
      triangleCount += face.Triangles.size();
    }
    _PointCount = points.size();
    // Place 0 is a filler, so triangles count from 1; triangleFaces in FillLayer starts with a
    // null for the same reason.
    std::vector<ZorPolyTriangle> triangles(1);
    triangles.reserve(triangleCount);
    for (std::size_t number = 0; number < _Skin.Faces.size(); number++) {
      const SkinFace& face = _Skin.Faces[number];
      // Turning swaps the last two corners: (a, b, c) becomes (a, c, b).
      const bool turns = TurnsTriangles(_Table, static_cast<int>(number));
      for (const auto& [a, b, c] : face.Triangles)
        triangles.push_back(
            {{face.Nodes[At(a)].Vertex, face.Nodes[At(turns ? c : b)].Vertex, face.Nodes[At(turns ? b : c)].Vertex}, {}});
    }
    oMesh.Assign(std::move(points), std::move(triangles));
    oMesh.Complete();
  }

  // Each kind of context is walked twice by the same function, first to count and then to place,
  // so both passes meet the same vertices in the same order.
  void FillLayer(ZorTessPolyMeshVertexAttributeLayer& oLayer) const {
    Rows<ZorTessPolyMeshVertexUV> faces(_PointCount);
    ForEachFaceContext([&](int vertex, std::size_t, const FaceMesher::Node&) { faces.Count(vertex); });
    faces.Begin();
    ForEachFaceContext([&](int vertex, std::size_t number, const FaceMesher::Node& node) {
      ZorFace* const face = _Table.Faces()[number];
      const ZorSurface* const surface = face->GetSurface();
      faces.Add(vertex, {face, {node.Param[0] * surface->GetScaleU(), node.Param[1] * surface->GetScaleV()}, node.Normal});
    });
    Rows<ZorTessPolyMeshVertexW> edges(_PointCount);
    ForEachEdgeContext([&](int vertex, ZorEdge*, double) { edges.Count(vertex); });
    edges.Begin();
    ForEachEdgeContext([&](int vertex, ZorEdge* edge, double param) { edges.Add(vertex, {edge, param}); });

    std::vector<ZorFace*> triangleFaces(1), missingFaces;
    for (std::size_t number = 0; number < _Skin.Faces.size(); number++) {
      // One entry for each triangle, in the order in which FillMesh appended them, so that both
      // arrays share their numbers.
      triangleFaces.insert(triangleFaces.end(), _Skin.Faces[number].Triangles.size(), _Table.Faces()[number]);
      if (_Skin.Faces[number].IsMissing) missingFaces.push_back(_Table.Faces()[number]);
    }
    oLayer.Assign({std::move(faces.Entries), std::move(edges.Entries), std::move(faces.Starts), std::move(edges.Starts),
                   std::move(triangleFaces), std::move(missingFaces)});
  }

 private:
  // A vertex that a face meets twice, at a pole say, has one context there.
  template <class Call>
  void ForEachFaceContext(const Call& iCall) const {
    // Holds for each vertex the last face that met it. As faces come one after the other, a single
    // array does for all of them; of several nodes at one vertex the first gives the context.
    std::vector<int> lastFace(_PointCount, -1);
    for (std::size_t number = 0; number < _Skin.Faces.size(); number++)
      for (const FaceMesher::Node& node : _Skin.Faces[number].Nodes) {
        int& last = lastFace[At(node.Vertex)];
        if (last != static_cast<int>(number)) iCall(node.Vertex, number, node);
        last = static_cast<int>(number);
      }
  }

  template <class Call>
  void ForEachEdgeContext(const Call& iCall) const {
    for (std::size_t number = 0; number < _Table.Edges().size(); number++) {
      const SkinEdge& edge = _Skin.Edges[number];
      if (edge.IsUnused) continue;
      // The engine's edge runs over the same stretch of the edge curve.
      ZorEdge* const cell = _Table.Edges()[number];
      const ZorCrvLimits limits = cell->GetLimits();
      const double low = limits.GetLow().GetValue(), high = limits.GetHigh().GetValue();
      const double engineLow = edge.Params.front(), engineHigh = edge.Params.back();
      const bool isSame = low == engineLow && high == engineHigh;
      // A closed edge ends at the vertex where it starts, so its last place is dropped and that
      // vertex gets one context. Of five params an open edge uses places 0 to 4, a closed one 0 to
      // 3.
      const std::size_t last = edge.Params.size() - (edge.Ends[0] == edge.Ends[1] ? 2 : 1);
      for (std::size_t place = 0; place <= last; place++) {
        const double param = edge.Params[place];
        // Where the limits differ, the param is carried over linearly: 0.5 on 0 to 2 becomes 11 on
        // 10 to 14. Equal limits skip this, so no rounding creeps in.
        iCall(edge.PointAt(place), cell, isSame ? param : low + (param - engineLow) / (engineHigh - engineLow) * (high - low));
      }
    }
  }

  const ZorBodyTable& _Table;
  SkinMesher& _Skin;
  std::size_t _PointCount = 0;
};

}  // namespace

int ZorTessPolyMeshTessellator::Compute(const ZorBody* iBody, const ZorTessSettings& iSettings, int, ZorIPolyMesh* ioMesh,
                                        ZorTessPolyMeshVertexAttributeLayer* ioLayer, ZorSoftwareConfiguration*, const char*) {
  return Compute(iBody, iSettings, ioMesh, ioLayer, nullptr);
}

int ZorTessPolyMeshTessellator::Compute(const ZorBody* iBody, const ZorTessSettings& iSettings, ZorIPolyMesh* ioMesh,
                                        ZorTessPolyMeshVertexAttributeLayer* ioLayer, SkinMemory* ioMemory) {
  if (!ioMesh) return 1;
  // Emptied before the body is looked at, so that a call that fails leaves nothing of an earlier
  // mesh behind.
  ioMesh->Assign({}, {});
  if (ioLayer) ioLayer->Assign({});
  if (!iBody) return 1;
  const ZorBodyTable& table = iBody->GetTable();
  std::vector<TopoDS_Face> faces;
  std::vector<TopoDS_Edge> edges;
  for (const ZorFace* face : table.Faces()) faces.push_back(TopoDS::Face(ShapeOf(face)));
  for (const ZorEdge* edge : table.Edges()) edges.push_back(TopoDS::Edge(ShapeOf(edge)));

  SkinMesher skin(faces, edges, LimitsOf(iSettings, iBody->GetFactory()->GetResolution()), ioMemory);
  skin.Run();
  const auto missing = static_cast<std::size_t>(std::ranges::count_if(skin.Faces, &SkinFace::IsMissing));
  // A body without faces has none missing either, so it passes here and ends with 0.
  if (missing > 0 && missing == faces.size()) return 1;
  MeshCollector collector(table, skin);
  collector.FillMesh(*ioMesh);
  if (ioLayer) collector.FillLayer(*ioLayer);
  return missing ? 2 : 0;
}

void ZorWarnOfMissingFaces(std::span<ZorFace* const> iFaces, ZorTopOperator& ioOperator) {
  if (iFaces.empty()) return;
  ZorListPtr<ZorCell> cells;
  for (ZorFace* face : iFaces) {
    ZorQelOutput::GetOut() << "Face[" << face->GetPersistentTag() << "] can't be meshed and is left out\n";
    cells.Append(face);
  }
  // The trace above is written in every mode; the body for the warning is built only in this one,
  // as it would stay in the factory.
  constexpr int keepsWarnings = 701;
  if (ioOperator.GetWarningMode() != keepsWarnings) return;
  const auto warning = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis("TopOpInInvalidBody", "ZorTopologicalOperators"));
  warning->SetLocation(ZorListPtr<ZorBody>(ZorTopBuilder(iFaces.front()->GetFactory()).CreateBody(cells)), {}, 0);
  ioOperator.AppendWarning(warning);
}
