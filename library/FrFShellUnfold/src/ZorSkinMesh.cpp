/*
 * Turns a skin into a triangle mesh with plain arrays for the flattening. The constructor derives
 * the fineness from the size of the skin, tessellates, for flattening again and again until the
 * number of triangles is within the limit, and removes needles. CollectArrays then copies the
 * polygon's mesh, whose numbers start at 1 and may have gaps, into arrays without gaps that start
 * at 0. It must come last, since later changes of the mesh would not reach the arrays, on which
 * GetNormal and GetBorders work.
 */
#include "ZorSkinMesh.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "stream/ZorQelOutput.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyQueries.h"

struct ZorSkinMesh::Fineness {
  double Step, Sag, LeastStep;
  int Lines;  // at least, across each face
};

ZorSkinMesh::Fineness ZorSkinMesh::ChooseFineness(const ZorBody* iSkin, int iFineness,
                                                  const ZorSoftwareConfiguration* iConfiguration) {
  const ZorMathBox& box = iSkin->GetBoundingBox();
  const ZorMathVector extent = box.GetHigh() - box.GetLow();
  const bool isNew =
      GetQelLevel(iConfiguration, "ZorTopFrFShellUnfoldImpl::FindParameters") >= ZorQelVersionLevel_UnfoldFrF_NewTessParams;
  // The new size is the root of the box's surface: a flat skin of 100 by 100 gives about 141, the
  // old way 100.
  const double size = isNew ? std::sqrt(2 * (extent.X * extent.Y + extent.Y * extent.Z + extent.X * extent.Z))
                            : std::max({extent.X, extent.Y, extent.Z});
  double shortest = HUGE_VAL, longest = 0;
  for (const ZorEdge* const edge : iSkin->GetCells<ZorEdge>()) {
    const double length = edge->GetLength();
    shortest = std::min(shortest, length);
    longest = std::max(longest, length);
  }
  // Without edges the longest stays 0, which would also spoil the quotient below. Written as a
  // negation, the test catches sizes that are not a number too.
  if (!(size > 0 && longest > 0)) ZorRaise(ZorErrors::TopOpInFrFSUInvalidSkin_ERR_7672);
  // A size of 1000 gives a step of 20, a sag of 0.1 and a least step of about 0.0035. Lines run
  // from 2, where one edge is tiny, to 5, where all are equally long.
  Fineness fineness{size / 50, size * 1e-4, size / 50 * ZorPI / 18000, static_cast<int>(3 * shortest / longest + 2.5)};
  // An unset or negative ratio counts as 1. Fineness 2 and ratio 3 divide the lengths by 6, while
  // Lines stays. A fineness of 0 would divide by zero.
  const int finer = iFineness * std::max(1, ZorGetUnfoldSwitch("Qel_UnfoldMesh_RefineRatio"));
  fineness.Step /= finer;
  fineness.Sag /= finer;
  fineness.LeastStep /= finer;
  return fineness;
}

namespace {

// Names the edges shorter than the step, as they are the likely obstacle; if no such error can be
// made, the general one is raised.
[[noreturn]] void RaiseMeshError(ZorBody* iSkin, double iStep) {
  ZorListPtrZorCell small;
  for (ZorEdge* const edge : iSkin->GetCells<ZorEdge>())
    if (edge->GetLength() < iStep) small.Append(edge);
  if (ZorTopOpInError* const error =
          MakeDiagError(ZorErrors::TopOpInShExpansionSmallTopology_ERR_7694.Key, iSkin->GetFactory(), small))
    error->Throw();
  ZorRaise(ZorErrors::TopOpInFrFSUResultFlatteningFailed_ERR_7679);
}

// The vertex has a chain of infos, and those without a face don't count. RemoveNeedles takes more
// than two as a corner that must stay.
int CountFaces(const ZorTessCldTessVertexInfo* iInfo) {
  int faces = 0;
  for (; iInfo; iInfo = iInfo->Next()) faces += iInfo->GetFace() != nullptr;
  return faces;
}

}  // namespace

int ZorGetUnfoldSwitch(const char* iName) { return ZorMathDebug::_integerGetEnv(iName); }

ZorSkinMesh::ZorSkinMesh(ZorBody* iSkin, Use iUse, int iFineness, ZorSoftwareConfiguration* iConfiguration) {
  const Fineness fineness = ChooseFineness(iSkin, iFineness, iConfiguration);
  if (iUse == Use::Flattening) {
    // Small faces are stretched the most where they lie flat: they get as many lines as the limit allows. A skin of very many
    // faces gets longer edges, unless somebody asks for short ones.
    constexpr int most = 40000;
    const bool isFineOnRequest = ZorGetUnfoldSwitch("Qel_UnfoldMesh_RefineRatio") > 1;
    int count = 0;
    // From the finest to the coarsest, stopping at the first that fits. With fineness 2 the lines
    // go 24, 12, 5, then the least number, and only after that are step and sag doubled and
    // quadrupled.
    for (const auto& [lines, coarser] : {std::pair(12 * iFineness, 1.0), {12, 1.0}, {5, 1.0}, {0, 1.0}, {0, 2.0}, {0, 4.0}}) {
      // The count then stays above the limit, and the error below is raised rather than a coarser
      // mesh used.
      if (coarser > 1 && isFineOnRequest) break;
      const Fineness tried{coarser * fineness.Step, coarser * fineness.Sag, fineness.LeastStep, fineness.Lines};
      Tessellate(iSkin, iUse, tried, std::max(lines, fineness.Lines), iConfiguration);
      count = _Polygon->GetMesh()->GetNumberOfTriangles();
      if (count <= most) break;
    }
    if (count > most) {
      ZorQelOutput::GetOut() << "ERROR FrFShellUnfold: # of triangles to algorithm is too large: " << count
                             << "\n                      # Max allowed                           : " << most << "\n";
      ZorRaise(ZorErrors::TopOpInTooComplexOperation_ERR_6139);
    }
    if (!ZorGetUnfoldSwitch("Qbo_FrFSU_DONT_RemoveBadTriangles")) RemoveNeedles();
  } else {
    Tessellate(iSkin, iUse, fineness, fineness.Lines, iConfiguration);
  }
  CollectArrays();
  if (ZorGetUnfoldSwitch("Qel_TracesForUnfoldStages"))
    ZorQelOutput::GetOut() << "Unfold mesh : " << GetNumberOfTriangles() << " triangles, " << GetNumberOfVertices()
                           << " vertices\n";
  // Triangles without info are left out of the arrays, so these can be empty although the mesh is
  // not.
  if (_Faces.empty()) ZorRaise(ZorErrors::TopOpInFrFSUResultFlatteningFailed_ERR_7679);
}

void ZorSkinMesh::Tessellate(ZorBody* iSkin, Use iUse, const Fineness& iFineness, int iLines,
                             ZorSoftwareConfiguration* iConfiguration) {
  // A new polygon for each attempt, so that nothing of a rejected mesh remains.
  _Polygon = ZorTemporary<ZorCldPolygon>(iSkin->GetFactory()->CreateCldPolygon(nullptr));
  ZorTessSettings settings(static_cast<float>(iFineness.Sag), static_cast<float>(iFineness.Step), static_cast<float>(ZorPI / 4),
                           1, iLines, iLines, "Brindle");
  settings.SetStepMin(static_cast<float>(iFineness.LeastStep));
  // A sag a hundred times smaller, but not below the resolution.
  if (iUse == Use::FineExpansion)
    settings.SetSag1D(static_cast<float>(std::max(0.01 * iFineness.Sag, iSkin->GetFactory()->GetResolution())));
  if (TesselateInCl(iSkin, settings, _Polygon.get(), 1, 1, 1, iConfiguration, "Brindle") != 0)
    RaiseMeshError(iSkin, iFineness.Step);
}

// Triangles with next to no angle opposite their shortest side lose that side. Its vertex that lies on fewer faces goes; when
// both lie where three faces meet, they stay.
void ZorSkinMesh::RemoveNeedles() {
  constexpr double narrow = ZorPI / 18000;
  ZorIPolyMesh& mesh = *_Polygon->GetMesh();
  std::map<int, std::vector<int>> users;     // of the vertices that a needle has
  // Side i runs from corner i to the next one. It is narrow when it is shorter than about 0.00017
  // of the longer of the other two: below 0.017 for a length of 100.
  const auto findSide = [&](int triangle) {  // the one to remove, or -1
    const int* const corners = mesh.GetTriangle(triangle).Vertex;
    double sides[3];
    for (int i = 0; i < 3; i++) sides[i] = mesh.GetPoint(corners[i]).DistanceTo(mesh.GetPoint(corners[(i + 1) % 3]));
    const int shortest = static_cast<int>(std::min_element(sides, sides + 3) - sides);
    return sides[shortest] < narrow * std::max(sides[(shortest + 1) % 3], sides[(shortest + 2) % 3]) ? shortest : -1;
  };
  std::vector<int> needles;
  for (int triangle = 1; triangle <= mesh.GetLargestTriangle(); triangle++)
    if (mesh.IsTriangle(triangle) && findSide(triangle) >= 0) {
      needles.push_back(triangle);
      // Makes an empty entry, so that the second pass collects triangles for these vertices alone.
      for (const int vertex : mesh.GetTriangle(triangle).Vertex) users[vertex];
    }
  if (needles.empty()) return;
  for (int triangle = 1; triangle <= mesh.GetLargestTriangle(); triangle++)
    if (mesh.IsTriangle(triangle))
      for (const int vertex : mesh.GetTriangle(triangle).Vertex)
        if (const auto found = users.find(vertex); found != users.end()) found->second.push_back(triangle);
  for (const int needle : needles) {
    // An earlier removal may have deleted this needle or changed its corners, so it is tested
    // again.
    const int side = mesh.IsTriangle(needle) ? findSide(needle) : -1;
    if (side < 0) continue;
    int gone = mesh.GetTriangle(needle).Vertex[side], kept = mesh.GetTriangle(needle).Vertex[(side + 1) % 3];
    const int goneFaces = CountFaces(_Polygon->GetVertexInfo(gone)), keptFaces = CountFaces(_Polygon->GetVertexInfo(kept));
    if (goneFaces > 2 && keptFaces > 2) continue;
    // With equally many faces the vertex with the shorter list goes, so fewer triangles are
    // rewritten.
    if (goneFaces > keptFaces || (goneFaces == keptFaces && users[gone].size() > users[kept].size())) std::swap(gone, kept);
    for (const int user : users[gone]) {
      if (!mesh.IsTriangle(user)) continue;
      int corners[3];
      std::ranges::copy(mesh.GetTriangle(user).Vertex, corners);
      // A triangle that has both vertices would shrink to a line. This takes away the needle
      // itself and its neighbour across the short side.
      if (std::ranges::find(corners, kept) != corners + 3) {
        mesh.RemoveTriangle(user);
        continue;
      }
      std::ranges::replace(corners, gone, kept);
      mesh.SetTriangle(user, corners[0], corners[1], corners[2]);
      // If the kept vertex goes later, this triangle has to move with it.
      users[kept].push_back(user);
    }
    users[gone].clear();
  }
  mesh.Complete();
}

void ZorSkinMesh::CollectArrays() {
  const ZorIPolyMesh& mesh = *_Polygon->GetMesh();
  // From the mesh's vertex number to the index in the arrays, -1 while not met. Vertices that no
  // collected triangle uses never get one.
  std::vector<int> places(static_cast<std::size_t>(mesh.GetLargestVertex()) + 1, -1);
  for (int triangle = 1; triangle <= mesh.GetLargestTriangle(); triangle++) {
    const ZorTessCldTessTriangleInfo* const info = mesh.IsTriangle(triangle) ? _Polygon->GetTriangleInfo(triangle) : nullptr;
    if (!info) continue;
    _Faces.push_back(info->GetFace());
    bool hasNormals = true;
    for (const int vertex : mesh.GetTriangle(triangle).Vertex) {
      int& place = places[static_cast<std::size_t>(vertex)];
      if (place < 0) {
        // Must be read before the arrays grow, as it is the index of the vertex about to be added.
        place = GetNumberOfVertices();
        _Numbers.push_back(vertex);
        const ZorMathPoint& point = mesh.GetPoint(vertex);
        _Positions.insert(_Positions.end(), {point.X, point.Y, point.Z});
      }
      _Triangles.push_back(place);
      // A vertex on an edge has a normal for each face, so the one of this triangle's face is
      // sought.
      const ZorTessCldTessVertexInfo* at = _Polygon->GetVertexInfo(vertex);
      while (at && at->GetFace() != info->GetFace()) at = at->Next();
      const ZorMathVector normal = at ? ZorMathVector(*at->GetNormal()) : ZorMathVector();
      _Normals.insert(_Normals.end(), {normal.X, normal.Y, normal.Z});
      hasNormals = hasNormals && at;
    }
    // A vertex that took another one's place may lie off the face: without normals chords count.
    if (!hasNormals) std::fill(_Normals.end() - 9, _Normals.end(), 0);
  }
}

// Larger triangles weigh more, since each cross product is twice as long as the triangle's area.
// All triangles are searched on each call.
ZorMathDirection ZorSkinMesh::GetNormal(int iVertex) const {
  ZorMathVector sum;
  for (std::size_t i = 0; i < _Triangles.size(); i += 3) {
    const int* const corners = &_Triangles[i];
    if (std::find(corners, corners + 3, iVertex) == corners + 3) continue;
    const ZorMathPoint origin = GetPoint(corners[0]);
    sum += (GetPoint(corners[1]) - origin) ^ (GetPoint(corners[2]) - origin);
  }
  return sum;
}

// A side inside the skin occurs once in each sense, provided the triangles are turned alike; a
// side without its opposite is on a border. A lone triangle 0 1 2 gives the border 1 2 0.
std::vector<std::vector<int>> ZorSkinMesh::GetBorders() const {
  std::vector<std::pair<int, int>> bars;
  for (std::size_t i = 0; i < _Triangles.size(); i += 3)
    for (std::size_t k = 0; k < 3; k++) bars.emplace_back(_Triangles[i + k], _Triangles[i + (k + 1) % 3]);
  // The binary search below needs this order.
  std::ranges::sort(bars);
  std::map<int, int> next;
  for (const auto& [from, to] : bars)
    if (!std::ranges::binary_search(bars, std::pair(to, from))) next[from] = to;
  std::vector<std::vector<int>> borders;
  while (!next.empty()) {
    borders.emplace_back();
    // Follows the bars from end to start and erases each one, so the walk stops when it is back
    // where it began.
    for (auto at = next.begin(); at != next.end(); at = next.find(borders.back().back())) {
      borders.back().push_back(at->second);
      next.erase(at);
    }
  }
  return borders;
}
