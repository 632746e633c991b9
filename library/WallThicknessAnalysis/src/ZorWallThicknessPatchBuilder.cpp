#include <algorithm>

#include "ZorWallThicknessPatches.h"
#include "ZorWallThicknessTessellation.h"

// Divides a patch into four until it keeps to its face.
class ZorWallThicknessPatches::Builder {
 public:
  Builder(ZorWallThicknessPatches& ioPatches, const ZorWallThicknessVolume& iVolume,
          const ZorTessPolyMeshVertexAttributeLayer& iLayer, double iTolerance)
      : _Patches(ioPatches), _Volume(iVolume), _Layer(iLayer), _Tolerance(iTolerance) {}

  void Run(const ZorIPolyMesh& iMesh) {
    std::vector<ZorPolyTriangle> triangles(1);
    std::vector<int> faces(1);
    ZorForEachWallTriangle(_Volume, iMesh, _Layer, [&](const ZorPolyTriangle& triangle, int face) {
      triangles.push_back(triangle);
      faces.push_back(face);
    });
    ZorIPolyMesh mesh;  // of this volume alone, for the neighbours
    mesh.Assign({iMesh.GetPoints().begin(), iMesh.GetPoints().end()}, std::move(triangles));
    for (int number = 1; number <= mesh.GetLargestTriangle(); ++number) {
      if (!mesh.IsTriangle(number)) continue;
      const int face = faces[static_cast<std::size_t>(number)];
      const ZorPolyTriangle& triangle = mesh.GetTriangle(number);
      _Face = _Volume.GetTable().Faces()[static_cast<std::size_t>(face)];
      _Surface = _Face->GetSurface();
      _IsPlane = _Surface->GetTypeCode() == ZorType::Plane;
      Corner corners[3];
      Side sides[3];
      for (int corner = 0; corner < 3; ++corner) {
        const int vertex = triangle.Vertex[corner], next = triangle.Vertex[(corner + 1) % 3],
                  neighbour = triangle.Neighbour[corner];
        corners[corner] = {mesh.GetPoint(vertex), GetParam(vertex)};
        FindPole(corners[corner]);
        if (!neighbour || faces[static_cast<std::size_t>(neighbour)] != face)
          sides[corner] = FindEdge(vertex, next, mesh.GetPoint(vertex) + 0.5 * (mesh.GetPoint(next) - mesh.GetPoint(vertex)));
      }
      for (int corner = 0; corner < 3; ++corner) {
        const ZorSurParam &next = corners[(corner + 1) % 3].Param, &last = corners[(corner + 2) % 3].Param;
        if (corners[corner].IsAtPoleOfU) corners[corner].Param.U = (next.U + last.U) / 2;
        if (corners[corner].IsAtPoleOfV) corners[corner].Param.V = (next.V + last.V) / 2;
      }
      Add(face, corners, sides, 0);
    }
    _Patches._Mesh->Assign(std::move(_Points), std::move(_Triangles));
  }

 private:
  struct Corner {
    ZorMathPoint Point;
    ZorSurParam Param;
    double Miss = 0;                                // from the surface to the point: edges lie on it within a tolerance only
    bool IsAtPoleOfU = false, IsAtPoleOfV = false;  // that parameter means nothing there
  };
  struct Side {                     // from a corner to the next one
    const ZorEdge* Edge = nullptr;  // none inside the face
    double From = 0, To = 0;
  };

  ZorSurParam GetParam(int iVertex) const {
    for (const ZorTessPolyMeshVertexUV& context : _Layer.Get(iVertex)->GetUVContexts())
      if (context.GetFace() == _Face) return context.GetParam();
    return {};
  }

  void FindPole(Corner& ioCorner) const {
    if (_IsPlane) return;
    ZorSurEvalLocal local;
    _Surface->Eval(ioCorner.Param, ZorSurEvalCommand::First, local);
    constexpr double Negligible = 1e-9;
    ioCorner.IsAtPoleOfU = local.U.Norm() < Negligible;
    ioCorner.IsAtPoleOfV = local.V.Norm() < Negligible;
  }

  // Two corners may have several edges in common: the side is the piece that runs closest by.
  Side FindEdge(int iFrom, int iTo, const ZorMathPoint& iMiddle) const {
    Side found;
    double best = ZorMathInfinite;
    for (const ZorTessPolyMeshVertexW& from : _Layer.Get(iFrom)->GetWContexts())
      for (const ZorTessPolyMeshVertexW& to : _Layer.Get(iTo)->GetWContexts()) {
        if (from.GetEdge() != to.GetEdge()) continue;
        const ZorMathPoint middle = from.GetEdge()->GetEdgeCurve()->EvalPoint((from.GetW() + to.GetW()) / 2);
        if (const double distance = middle.DistanceTo(iMiddle); distance < best) {
          best = distance;
          found = {from.GetEdge(), from.GetW(), to.GetW()};
        }
      }
    return found;
  }

  void Add(int iFace, const Corner (&iCorners)[3], const Side (&iSides)[3], int iDepth) {
    constexpr int MostDivisions = 5;
    Corner middles[3];
    Patch patch;
    patch.Face = iFace;
    for (int side = 0; side < 3; ++side) {
      const Corner &from = iCorners[side], &to = iCorners[(side + 1) % 3];
      middles[side] = FindMiddle(from, to, iSides[side]);
      const ZorMathVector chord = to.Point - from.Point;
      patch.Bulge[side] = 4 * (middles[side].Point - (from.Point + 0.5 * chord));
      constexpr double Negligible = 1e-8;
      if ((patch.Bulge[side] ^ chord).SquareNorm() < Negligible * Negligible * chord.SquareNorm())
        patch.Bulge[side] = {};  // straight, if not at an even pace
      else
        patch.IsFlat = false;
    }
    const bool isExact = patch.IsFlat || _Tolerance == ZorMathInfinite || iDepth == MostDivisions ||
                         (KeepsToEdges(iCorners, middles, iSides) && KeepsToFace(iCorners, middles));
    if (!isExact) {
      Divide(iFace, iCorners, middles, iSides, iDepth);
      return;
    }
    const auto first = static_cast<int>(_Points.size());
    for (const Corner& corner : iCorners) _Points.push_back(corner.Point);
    _Triangles.push_back({{first, first + 1, first + 2}, {}});
    Measure(patch, iCorners);
    _Patches._Patches.push_back(patch);
  }

  void Divide(int iFace, const Corner (&iCorners)[3], const Corner (&iMiddles)[3], const Side (&iSides)[3], int iDepth) {
    const auto& [a, b, c] = iCorners;
    const auto& [ab, bc, ca] = iMiddles;
    const auto half = [&](int side, int part) {
      const Side& whole = iSides[side];
      const double middle = (whole.From + whole.To) / 2;
      return Side{whole.Edge, part ? middle : whole.From, part ? whole.To : middle};
    };
    Add(iFace, {a, ab, ca}, {half(0, 0), {}, half(2, 1)}, iDepth + 1);
    Add(iFace, {ab, b, bc}, {half(0, 1), half(1, 0), {}}, iDepth + 1);
    Add(iFace, {ca, bc, c}, {{}, half(1, 1), half(2, 0)}, iDepth + 1);
    Add(iFace, {ab, bc, ca}, {{}, {}, {}}, iDepth + 1);
  }

  // Between the parameters of both ends, where most surfaces bend evenly: that also keeps to narrow round strips, as of a fillet
  // round a boss. Round a pole parameters run in circles: there, and on spheres, it is the point behind the middle of the chord.
  Corner FindMiddle(const Corner& iFrom, const Corner& iTo, const Side& iSide) const {
    constexpr double Aside = 0.08;  // of the chord: more than the middle of any arc that the mesh allows
    const ZorMathVector chord = iTo.Point - iFrom.Point;
    const double u = iFrom.IsAtPoleOfU ? iTo.Param.U : iTo.IsAtPoleOfU ? iFrom.Param.U : (iFrom.Param.U + iTo.Param.U) / 2;
    const double v = iFrom.IsAtPoleOfV ? iTo.Param.V : iTo.IsAtPoleOfV ? iFrom.Param.V : (iFrom.Param.V + iTo.Param.V) / 2;
    Corner middle{iFrom.Point + 0.5 * chord, {u, v}};
    if (iSide.Edge) middle.Point = iSide.Edge->GetEdgeCurve()->EvalPoint((iSide.From + iSide.To) / 2);
    if (_IsPlane) return middle;
    const ZorMathPoint between = _Surface->EvalPoint(middle.Param);
    double distance = between.DistanceTo(middle.Point);
    const bool isFar = distance > Aside * chord.Norm();
    if (!isFar && !iSide.Edge && _Surface->GetTypeCode() != ZorType::Sphere) return {between, middle.Param};
    if (isFar)  // at a pole one parameter means nothing: that of the other end counts
      for (const ZorSurParam& param : {ZorSurParam(iFrom.Param.U, v), ZorSurParam(iTo.Param.U, v), ZorSurParam(u, iFrom.Param.V),
                                       ZorSurParam(u, iTo.Param.V)})
        if (const double other = _Surface->EvalPoint(param).DistanceTo(middle.Point); other < distance) {
          distance = other;
          middle.Param = param;
        }
    Corner foot = middle;
    if (!FindFoot(foot, 1e-3 * chord.Norm())) return middle;
    return iSide.Edge ? Corner{middle.Point, foot.Param, foot.Point.DistanceTo(middle.Point)} : foot;
  }

  // Moves to the point of the surface behind this one, searched from its parameter. False when there is none near.
  bool FindFoot(Corner& ioCorner, double iPrecision) const {
    constexpr int MostSteps = 6;
    ZorSurParam param = ioCorner.Param;
    for (int step = 0; step < MostSteps; ++step) {
      ZorSurEvalLocal local;
      _Surface->Eval(param, ZorSurEvalCommand::Point + ZorSurEvalCommand::First, local);
      const ZorMathVector way = ioCorner.Point - local.Point;
      const double uu = local.U * local.U, uv = local.U * local.V, vv = local.V * local.V, size = uu * vv - uv * uv;
      if (!(size > 1e-12 * uu * vv)) break;
      const double u = ((local.U * way) * vv - (local.V * way) * uv) / size;
      const double v = ((local.V * way) * uu - (local.U * way) * uv) / size;
      if ((u * local.U + v * local.V).SquareNorm() < iPrecision * iPrecision) {
        ioCorner = {local.Point, param, 0};
        return true;
      }
      param = {param.U + u, param.V + v};
    }
    return false;
  }

  // Whether the sides lie on their edges a quarter of the way from both ends.
  bool KeepsToEdges(const Corner (&iCorners)[3], const Corner (&iMiddles)[3], const Side (&iSides)[3]) const {
    for (int side = 0; side < 3; ++side) {
      if (!iSides[side].Edge) continue;
      const ZorMathVector chord = iCorners[(side + 1) % 3].Point - iCorners[side].Point;
      const ZorMathVector bulge = 4 * (iMiddles[side].Point - (iCorners[side].Point + 0.5 * chord));
      for (const double part : {0.25, 0.75}) {
        const ZorMathPoint place = iCorners[side].Point + part * chord + part * (1 - part) * bulge;
        const ZorMathPoint exact =
            iSides[side].Edge->GetEdgeCurve()->EvalPoint(iSides[side].From + part * (iSides[side].To - iSides[side].From));
        const ZorMathDirection along = chord + (1 - 2 * part) * bulge;
        if (((exact - place) ^ along).SquareNorm() > _Tolerance * _Tolerance) return false;
      }
    }
    return true;
  }

  // Whether the patch lies on the surface at some places between its corners and the middles of its sides.
  bool KeepsToFace(const Corner (&iCorners)[3], const Corner (&iMiddles)[3]) const {
    if (_IsPlane) return true;
    double tolerance = _Tolerance;
    for (int corner = 0; corner < 3; ++corner)
      tolerance = std::max({tolerance, _Tolerance + 2 * iCorners[corner].Miss, _Tolerance + 2 * iMiddles[corner].Miss});
    constexpr double places[3][3] = {{2 / 3.0, 1 / 6.0, 1 / 6.0}, {1 / 6.0, 2 / 3.0, 1 / 6.0}, {1 / 6.0, 1 / 6.0, 2 / 3.0}};
    return std::ranges::all_of(places, [&](const double(&weights)[3]) {
      ZorMathVector way;  // from the first corner
      double u = 0, v = 0;
      const auto add = [&](const Corner& corner, double share) {
        way += share * (corner.Point - iCorners[0].Point);
        u += share * corner.Param.U;
        v += share * corner.Param.V;
      };
      for (int corner = 0; corner < 3; ++corner) {
        add(iCorners[corner], weights[corner] * (2 * weights[corner] - 1));
        add(iMiddles[corner], 4 * weights[corner] * weights[(corner + 1) % 3]);
      }
      Corner foot{iCorners[0].Point + way, {u, v}};
      const ZorMathPoint place = foot.Point;
      // Where parameters run evenly the point of the surface lies right there.
      if (_Surface->EvalPoint(foot.Param).DistanceTo(place) < tolerance) return true;
      return FindFoot(foot, tolerance) && foot.Point.DistanceTo(place) < tolerance;
    });
  }

  void Measure(Patch& ioPatch, const Corner (&iCorners)[3]) {
    const ZorMathVector first = iCorners[1].Point - iCorners[0].Point, second = iCorners[2].Point - iCorners[0].Point;
    ioPatch.Normal = second ^ first;
    if (ioPatch.IsFlat) return;
    const ZorMathVector(&bulge)[3] = ioPatch.Bulge;
    const ZorMathDirection normals[3] = {(second + bulge[2]) ^ (first + bulge[0]),
                                         (second - first + bulge[1]) ^ (first - bulge[0]),
                                         (second - bulge[2]) ^ (first - second + bulge[1])};
    for (const ZorMathDirection& normal : normals) ioPatch.Bend = std::max(ioPatch.Bend, normal.GetAngleTo(ioPatch.Normal));
    // All three sides together lift the middle by a ninth of each.
    for (const ZorMathVector& side : bulge) _Patches._Reach = std::max(_Patches._Reach, side * ioPatch.Normal / 3);
  }

  ZorWallThicknessPatches& _Patches;
  const ZorWallThicknessVolume& _Volume;
  const ZorTessPolyMeshVertexAttributeLayer& _Layer;
  const double _Tolerance;
  const ZorFace* _Face = nullptr;  // of the triangle at hand
  const ZorSurface* _Surface = nullptr;
  bool _IsPlane = false;
  std::vector<ZorMathPoint> _Points{1};
  std::vector<ZorPolyTriangle> _Triangles{1};
};

ZorWallThicknessPatches::ZorWallThicknessPatches(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                                                 const ZorTessPolyMeshVertexAttributeLayer& iLayer, double iTolerance)
    : _Mesh(ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh)), _Patches(1) {
  Builder(*this, iVolume, iLayer, iTolerance).Run(iMesh);
}
