/*
 * Meshes a body once, on construction, and then answers questions about its skin from the
 * triangles: distances, rays, areas, volume and places spread over its faces. The constructor
 * fills the mesh together with the layer that ties it to faces and edges, then builds the search
 * tree over it and measures the whole; the queries only read these. Triangle numbers start at 1,
 * and 0 stands for none, both for a neighbour across an open side and for a foot that wasn't
 * found. The order of a triangle's corners tells which side is out, and the signs of volumes, rays
 * and normals rest on it.
 */
#include "judge/MeshedSkin.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "engine/SkinMemory.h"
#include "mesh/ZorTessPolyMeshTessellator.h"

// Goes by the type of the surface, not its shape: one that is flat but stored as another type
// counts as curved.
bool IsFlat(const ZorFace* iFace) { return iFace->GetSurface()->IsATypeOf(ZorType::Plane) != 0; }

MeshedSkin::MeshedSkin(const ZorBody& iBody, double iSag) : MeshedSkin(iBody, iSag, std::make_shared<SkinMemory>()) {}
// Takes over the sag along with the memory, so that distances between both skins are judged at one
// fineness.
MeshedSkin::MeshedSkin(const ZorBody& iBody, const MeshedSkin& iOther) : MeshedSkin(iBody, iOther._Sag, iOther._Memory) {}

MeshedSkin::MeshedSkin(const ZorBody& iBody, double iSag, std::shared_ptr<SkinMemory> iMemory)
    : _Memory(std::move(iMemory)), _Mesh(ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh)), _Sag(iSag) {
  constexpr float anyLength = 1e30F, angle = 1;  // a fine angle costs more than it tells
  const ZorTessSettings settings(static_cast<float>(iSag), anyLength, angle);
  // The order matters: the tree is made from the filled mesh, and Measure reads triangle 1, so it
  // must not run on an empty one. The figures then keep their zeros.
  _IsWhole = ZorTessPolyMeshTessellator::Compute(&iBody, settings, _Mesh, &_Layer, _Memory.get()) == 0;
  _Tree = std::make_unique<ZorPolyMeshTree>(*_Mesh);
  if (_Mesh->GetNumberOfTriangles() > 0) Measure();
}

// The weights must add up to 1, since the corners are summed as vectors from the origin.
ZorMathPoint MeshedSkin::At(int iTriangle, const double (&iWeight)[3]) const {
  ZorMathVector place;
  for (int i = 0; i < 3; i++) place += iWeight[i] * (_Mesh->GetPoint(_Mesh->GetTriangle(iTriangle).Vertex[i]) - ZorMathPoint());
  return ZorMathPoint() + place;
}

ZorMathVector MeshedSkin::Across(int iTriangle) const {
  const auto& corners = _Mesh->GetTriangle(iTriangle).Vertex;
  const ZorMathPoint& first = _Mesh->GetPoint(corners[0]);
  return (_Mesh->GetPoint(corners[1]) - first) ^ (_Mesh->GetPoint(corners[2]) - first);
}

// Without any sign; zero when the vertex doesn't lie on the face.
ZorMathVector MeshedSkin::SurfaceNormal(int iVertex, const ZorFace* iFace) const {
  // A vertex on a border belongs to several faces and has a normal for each, so the face must be
  // given to get the right one.
  if (const ZorTessPolyMeshVertexAttribute* const vertex = _Layer.Get(iVertex))
    for (const ZorTessPolyMeshVertexUV& seen : vertex->GetUVContexts())
      if (seen.GetFace() == iFace) return seen.GetSurfaceNormal();
  return {};
}

// Out of the matter. A thin triangle's own normal may be far off, and a surface has none at a pole.
ZorMathVector MeshedSkin::NormalAt(int iVertex, int iTriangle) const {
  const ZorMathDirection flat = Across(iTriangle);
  const ZorMathVector normal = SurfaceNormal(iVertex, _Layer.GetFace(iTriangle));
  // Below 0.5 the two are more than 60 degrees apart, or the surface normal is missing and zero:
  // the triangle's own then serves. Otherwise that one only lends its sign to the more exact
  // surface normal.
  return std::abs(normal * flat) < 0.5 ? flat : normal * flat > 0 ? normal : -normal;
}

const ZorEdge* MeshedSkin::FindEdge(int iFrom, int iTo) const {
  const ZorTessPolyMeshVertexAttribute *const from = _Layer.Get(iFrom), *const to = _Layer.Get(iTo);
  if (!from || !to) return nullptr;
  // Vertices on edges know which ones they lie on; the first edge known to both is taken.
  for (const ZorTessPolyMeshVertexW& one : from->GetWContexts())
    for (const ZorTessPolyMeshVertexW& other : to->GetWContexts())
      if (one.GetEdge() == other.GetEdge()) return one.GetEdge();
  return nullptr;
}

// What lies between the surface and a flat triangle, as its normals at the corners tell: those of a side give the height over its
// middle.
double MeshedSkin::FindBulge(int iTriangle) const {
  const auto& corners = _Mesh->GetTriangle(iTriangle).Vertex;
  const ZorMathVector across = Across(iTriangle);
  const double twiceArea = across.Norm();
  if (twiceArea == 0) return 0;
  ZorMathVector slopes[3];
  for (int i = 0; i < 3; i++) {
    const ZorMathVector normal = SurfaceNormal(corners[i], _Layer.GetFace(iTriangle));
    const double cosine = normal * across / twiceArea;
    if (std::abs(cosine) < 0.5) return 0;  // a thin triangle, or a pole
    // Dividing by the cosine makes the sign of the normal cancel out, so it needn't be known.
    // Within the triangle's plane this is the slope of the surface there.
    slopes[i] = normal / -cosine;
  }
  double heights = 0;
  for (int i = 0; i < 3; i++) {
    const int next = (i + 1) % 3;
    // Height over the middle of a side, if the surface bends evenly: the change of slope along it
    // times its length, by 8. With a side of length 2, rising by 0.1 at its start and falling by
    // 0.1 at its end, that is 0.2 * 2 / 8 = 0.05.
    heights += (slopes[i] - slopes[next]) * (_Mesh->GetPoint(corners[next]) - _Mesh->GetPoint(corners[i])) / 8;
  }
  // The area times the mean of the three heights, which is exact for a surface of second degree.
  // It is positive where the surface lies outside the triangle.
  return twiceArea / 6 * heights;
}

// Volumes are taken from a corner of the skin, so that a part far from the origin loses no digits.
void MeshedSkin::Measure() {
  const int last = _Mesh->GetLargestTriangle();
  std::vector<int> joined(static_cast<std::size_t>(last) + 1);
  std::iota(joined.begin(), joined.end(), 0);
  // Finds the triangle that stands for a connected skin, and shortens the chain on its way so that
  // later searches stay quick.
  const auto root = [&](int iTriangle) {
    while (joined[iTriangle] != iTriangle) iTriangle = joined[iTriangle] = joined[joined[iTriangle]];
    return iTriangle;
  };
  int sides = 0;
  for (int triangle = 1; triangle <= last; triangle++)
    for (int side = 0; side < 3; side++) {
      const auto& [corners, neighbours] = _Mesh->GetTriangle(triangle);
      const int other = neighbours[side];
      // A side between two triangles is met twice, an open one once, so that one counts double and
      // half the sum is the number of sides. A tetrahedron gives 12 / 2 = 6, and 4 - 6 + 4 = 2 as
      // its Euler number.
      sides += other == 0 ? 2 : 1;
      if (other == 0) _Figures.Open += _Mesh->GetPoint(corners[side]).DistanceTo(_Mesh->GetPoint(corners[(side + 1) % 3]));
      // Over an open side a triangle is joined with itself, which changes nothing.
      joined[root(triangle)] = root(other == 0 ? triangle : other);
    }
  std::vector<double> volumes(joined.size());
  const ZorMathPoint origin = _Mesh->GetPoint(_Mesh->GetTriangle(1).Vertex[0]);
  // Each triangle adds the signed volume of the tetrahedron it forms with the origin, and its
  // bulge, to the skin it belongs to. For a closed skin the sum doesn't depend on where the origin
  // lies.
  for (int triangle = 1; triangle <= last; triangle++)
    volumes[root(triangle)] +=
        Across(triangle) * (_Mesh->GetPoint(_Mesh->GetTriangle(triangle).Vertex[0]) - origin) / 6 + FindBulge(triangle);
  // Only a triangle that is its own root stands for a skin, so each is counted once. Around a
  // hollow the triangles face inwards, which makes the volume negative.
  for (int triangle = 1; triangle <= last; triangle++)
    if (joined[triangle] == triangle) (volumes[triangle] < 0 ? _Figures.Voids : _Figures.Solids)++;
  // Hollows subtract themselves by their sign: a cube of side 10 with a hollow of side 2 gives
  // 1000 - 8 = 992.
  _Figures.Volume = std::accumulate(volumes.begin(), volumes.end(), 0.0);
  _Figures.Euler = _Mesh->GetNumberOfVertices() - sides / 2 + _Mesh->GetNumberOfTriangles();
}

// A face without triangles has no entry, rather than one of 0.
std::map<const ZorFace*, double> MeshedSkin::MeasureAreas() const {
  std::map<const ZorFace*, double> areas;
  for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++)
    areas[_Layer.GetFace(triangle)] += Across(triangle).Norm() / 2;
  return areas;
}

// The same places each time: multiples of two numbers that fill a triangle evenly. All triangles of a face vote on where its
// normal points, since a thin one may be turned over.
std::vector<MeshedSkin::Place> MeshedSkin::Spread(double iSpacing, int iLeast, int iMost,
                                                  const std::function<bool(const ZorFace*)>& iIsAsked) const {
  constexpr double evenly[2] = {0.7548776662, 0.5698402910}, margin = 0.03;  // places on the sides belong to two faces
  struct Patch {
    ZorFace* Face;
    int From, To, Number;  // triangles, and places on them
    double Area, Side;
  };
  std::vector<Patch> patches;
  std::size_t count = 0;
  // A patch is a run of triangles with successive numbers on one face. Should a face come up again
  // in a later run, it would count as another patch with its own least number of places.
  for (int from = 1, to = 1; from <= _Mesh->GetLargestTriangle(); from = to) {
    ZorFace* const face = _Layer.GetFace(from);
    if (iIsAsked && !iIsAsked(face)) {
      while (to <= _Mesh->GetLargestTriangle() && _Layer.GetFace(to) == face) to++;
      continue;
    }
    double area = 0, side = 0;
    for (; to <= _Mesh->GetLargestTriangle() && _Layer.GetFace(to) == face; to++) {
      area += Across(to).Norm() / 2;
      // Votes weigh as much as the triangles are large, so thin ones that are turned over hardly
      // count.
      side += Across(to) * SurfaceNormal(_Mesh->GetTriangle(to).Vertex[0], face);
    }
    // The cap comes before the conversion, so that a huge quotient can't overflow an int; the
    // least number wins over the most. With a spacing of 2 and a least number of 5, an area of 50
    // gets 12 places, and one of 3 gets 5.
    const int number = std::max(iLeast, static_cast<int>(std::min<double>(area / (iSpacing * iSpacing), iMost)));
    patches.push_back({face, from, to, number, area, side});
    count += static_cast<std::size_t>(number);
  }
  std::vector<Place> places;
  places.reserve(count);
  for (const auto& [face, from, to, number, area, side] : patches) {
    double passed = 0;
    for (int triangle = from, made = 0; triangle < to && made < number; triangle++) {
      passed += Across(triangle).Norm() / 2;
      // Places fall due at even steps of the area passed: with an area of 100 and 4 places at
      // 12.5, 37.5, 62.5 and 87.5. Small triangles may get none and large ones several. The half
      // step keeps the last place clear of the end, where rounding of the sum could lose it.
      const auto isDue = [&] { return made < number && passed >= (made + 0.5) / number * area; };
      if (!isDue()) continue;
      ZorMathVector corners[3], normals[3];  // a large triangle has many places
      for (int i = 0; i < 3; i++) {
        const int vertex = _Mesh->GetTriangle(triangle).Vertex[i];
        corners[i] = _Mesh->GetPoint(vertex) - ZorMathPoint();
        normals[i] = side < 0 ? -SurfaceNormal(vertex, face) : SurfaceNormal(vertex, face);
      }
      for (; isDue(); made++) {
        double a = (made + 1) * evenly[0], b = (made + 1) * evenly[1];
        a -= std::floor(a), b -= std::floor(b);
        // Folds the half of the unit square that lies beyond the triangle back into it. The first
        // place has a = 0.755 and b = 0.570, together over 1, so they become 0.245 and 0.430; with
        // the margin the weights are 0.326, 0.253 and 0.421.
        if (a + b > 1) a = 1 - a, b = 1 - b;
        const double rest = 1 - 3 * margin;
        const double weight[3] = {margin + rest * (1 - a - b), margin + rest * a, margin + rest * b};
        ZorMathVector place, out;
        for (int i = 0; i < 3; i++) place += weight[i] * corners[i], out += weight[i] * normals[i];
        // Mixed normals come out short where some are missing or point apart, and then the
        // triangle's own is taken. The areas of a face's places add up to that of its mesh.
        places.push_back(
            {ZorMathPoint() + place, ZorMathDirection(out.SquareNorm() > 0.5 ? out : Across(triangle)), face, area / number});
      }
    }
  }
  return places;
}

double MeshedSkin::FindFarthest(const ZorMathDirection& iWay) const {
  double farthest = -ZorMathInfinite;
  // Vertices are enough, as no point within a triangle lies farther out than its farthest corner.
  // Without any the result is minus infinity.
  for (int vertex = 1; vertex <= _Mesh->GetLargestVertex(); vertex++)
    if (_Mesh->IsVertex(vertex)) farthest = std::max(farthest, (_Mesh->GetPoint(vertex) - ZorMathPoint()) * iWay);
  return farthest;
}

std::vector<MeshedSkin::Ridge> MeshedSkin::FindRidges() const {
  std::vector<Ridge> ridges;
  for (int triangle = 1; triangle <= _Mesh->GetLargestTriangle(); triangle++)
    for (int side = 0; side < 3; side++) {
      const auto& [corners, neighbours] = _Mesh->GetTriangle(triangle);
      const int from = corners[side], to = corners[(side + 1) % 3], other = neighbours[side];
      // Takes a shared side only from the triangle with the lower number, so that it comes once,
      // and drops open sides, whose neighbour is 0. A seam within one face is no ridge.
      if (other <= triangle || _Layer.GetFace(triangle) == _Layer.GetFace(other)) continue;
      // From and To follow the corners of the first triangle, so that Faces[0] lies to the left of
      // that way as seen from outside. Those who cross the way with a normal rely on this. Both
      // normals are taken at From.
      ridges.push_back({_Mesh->GetPoint(from),
                        _Mesh->GetPoint(to),
                        {_Layer.GetFace(triangle), _Layer.GetFace(other)},
                        {NormalAt(from, triangle), NormalAt(from, other)},
                        FindEdge(from, to)});
    }
  return ridges;
}

MeshedSkin::Foot MeshedSkin::FindFoot(const ZorMathPoint& iPoint, double iBound, const ZorListPtr<ZorFace>& iLeftOut) const {
  ZorPolyFoot foot;
  // Used only when faces are left out, which spares the lookup for each triangle otherwise.
  const auto isAsked = [&](int iTriangle) { return iLeftOut.Locate(_Layer.GetFace(iTriangle)) == 0; };
  if (iLeftOut.Size() == 0 ? !_Tree->FindClosest(iPoint, iBound * iBound, foot)
                           : !_Tree->FindClosest(iPoint, iBound * iBound, isAsked, foot))
    return {iBound};
  return {std::sqrt(foot.SquareDistance), At(foot.Triangle, foot.Weight), ZorMathDirection(Across(foot.Triangle)), foot.Triangle};
}

ZorFace* MeshedSkin::FindFaceNear(const ZorMathPoint& iPoint, double iDistance, int& ioTriangle) const {
  const double bound = iDistance * iDistance;
  const auto isNear = [&] {
    const auto& corners = _Mesh->GetTriangle(ioTriangle).Vertex;
    ZorPolyTriangleFoot foot;
    return ZorPolyPointTriangleDistance().Run(iPoint, _Mesh->GetPoint(corners[0]), _Mesh->GetPoint(corners[1]),
                                              _Mesh->GetPoint(corners[2]), foot) == 0 &&
           foot.SquareDistance <= bound;
  };
  // Neighbouring places often share a triangle, so the last one is tried before the tree is
  // searched. Start with 0, and don't carry the number over to another skin.
  if (ioTriangle == 0 || !isNear()) ioTriangle = _Tree->FindNear(iPoint, bound);
  return _Layer.GetFace(ioTriangle);
}

std::vector<ZorFace*> MeshedSkin::FindFacesAt(const Foot& iFoot) const {
  if (iFoot.Triangle == 0) return {};
  // The face of the foot's own triangle comes first, and callers may count on that.
  std::vector<ZorFace*> faces{_Layer.GetFace(iFoot.Triangle)};
  const double near = 1e-6 * std::max(1.0, iFoot.Distance);
  VisitNear(iFoot.Point, near, [&](ZorFace* iFace, double) {
    if (std::ranges::find(faces, iFace) == faces.end()) faces.push_back(iFace);
  });
  return faces;
}

std::optional<ZorPolyHit> MeshedSkin::FindFirstHit(const ZorMathPoint& iPoint, const ZorMathVector& iWay, double iFrom) const {
  std::vector<ZorPolyHit> hits;
  _Tree->FindHits(iPoint, iWay, iFrom, ZorMathInfinite, hits, true);
  const auto first = std::ranges::min_element(hits, {}, &ZorPolyHit::Parameter);
  return first == hits.end() ? std::nullopt : std::optional(*first);
}

int MeshedSkin::Look(const ZorMathPoint& iPoint, const ZorMathVector& iWay, double iFrom) const {
  const auto hit = FindFirstHit(iPoint, iWay, iFrom);
  // Going along with the outward normal means leaving the matter. A ray exactly along the triangle
  // counts as entering.
  return !hit ? 0 : Across(hit->Triangle) * iWay > 0 ? 1 : -1;
}

MeshedSkin::Next MeshedSkin::FindNext(const ZorMathPoint& iPoint, const ZorMathVector& iWay, double iFrom) const {
  const auto hit = FindFirstHit(iPoint, iWay, iFrom);
  return hit ? Next{_Layer.GetFace(hit->Triangle), hit->Parameter} : Next();
}

bool MeshedSkin::IsInside(const ZorMathPoint& iPoint) const {
  const std::array<ZorMathVector, 3> ways{{{0.6, 0.7, 0.4}, {-0.7, 0.4, -0.6}, {0.2, -0.6, 0.7}}};  // askew to what is drawn
  // One ray may mislead where it grazes the skin or slips through a gap, so two must agree. From
  // within a hollow the rays enter matter first, so that it counts as outside, as does any place
  // when there are no triangles.
  return std::ranges::count_if(ways, [&](const ZorMathVector& iWay) { return Look(iPoint, iWay) > 0; }) > 1;
}
