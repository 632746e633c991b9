/*
 * Builds one smooth face to stand in for a group of faces. The constructor meshes the group's skin
 * and sums its area vector, which later gives the plane that the filling starts from. Run fills
 * the border alone, with or without room for the offset, while RunOnBall also pulls the face
 * towards points of a mesh that RollBall moved out and back. Both end in Fill, which returns an
 * empty result when no face comes out, so callers must test Face before they use the rest or call
 * FindDeviation.
 */
#include "ZorRegulDeform.h"

#include <algorithm>
#include <cmath>

#include "fill/ZorFilling.h"
#include "math/ZorMathConstants.h"
#include "mesh/ZorPolyPointMeshDistance.h"
#include "offset/ZorPolyMeshOffset.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"

namespace {

constexpr double SagOfMesh = 0.2, StepsOfMesh = 32;  // parts of the offset and of the group's size
constexpr double FitOfOffset = 0.05;                 // the most that a face may miss by itself, in parts of the offset
constexpr int StepsPerEdge = 8;
constexpr double BallOfMesh = 1.5;  // in offsets
constexpr std::size_t MostPointsInside = 400;

// The ratio runs over the edge's parameters, not its length, so 0.5 need not be halfway along the
// edge.
ZorMathPoint GetPointAt(const ZorEdge* iEdge, double iRatio) {
  ZorCrvParam param;
  param.SetParam(iRatio, iEdge->GetLimits());
  return iEdge->GetEdgeCurve()->Eval(param).Point;
}

}  // namespace

ZorRegulDeform::ZorRegulDeform(const ZorRegulContext& iContext, const ZorBody* iBody, const ZorShell* iShell,
                               const ZorListPtrZorFace& iFaces, const ZorRegulBorder& iBorder)
    : _Context(iContext), _Shell(iShell), _Faces(iFaces), _Border(iBorder) {
  const double resolution = iContext.Factory->GetResolution();
  // A face may miss by a twentieth of the offset, but not by less than ten resolutions unless the
  // caller allows less. With an offset of 2, a resolution of 0.001 and 0.03 allowed, most is 0.1
  // and the tolerance becomes 0.03. An allowance no larger than the resolution counts as none
  // given.
  const double most = std::max(FitOfOffset * std::abs(iContext.Offset), 10 * resolution);
  _FitTolerance = iContext.DeviationAllowed > resolution ? std::min(iContext.DeviationAllowed, most) : most;

  const ZorTemporary<ZorBody> skin = ZorRegulMakeSkin(iContext, iBody, iFaces);
  const ZorMathBox box = skin->GetBoundingBox();
  _Mesh.reset(iContext.Factory->CreateCldPolygon(nullptr));
  const ZorTessSettings settings(static_cast<float>(std::max(SagOfMesh * std::abs(iContext.Offset), resolution)),
                                 static_cast<float>((box.GetHigh() - box.GetLow()).Norm() / StepsOfMesh),
                                 static_cast<float>(ZorPI / 4));
  // When meshing fails no area is added up.
  if (TesselateInCl(skin.get(), settings, _Mesh.get(), 0, 0, 0, iContext.Configuration) != 0) return;
  const ZorIPolyMesh* const mesh = _Mesh->GetMesh();
  for (int i = 1; i <= mesh->GetLargestTriangle(); i++) {
    if (!mesh->IsTriangle(i)) continue;
    const int* const corners = mesh->GetTriangle(i).Vertex;
    const ZorMathPoint& first = mesh->GetPoint(corners[0]);
    // Half the cross product is the triangle's area along its normal. Parts that face opposite
    // ways cancel out, so a group that closes on itself sums to almost nothing and FindPlane finds
    // no plane for it.
    _Area += ((mesh->GetPoint(corners[1]) - first) ^ (mesh->GetPoint(corners[2]) - first)) / 2;
  }
}

ZorRegulFill ZorRegulDeform::Run(double iRoom) const { return Fill(iRoom, {}); }

ZorHandle<ZorIPolyMesh> ZorRegulDeform::RollBall() const {
  // The side turns the distance to the mesh's own normals: with an offset of 2 the mesh moves by 3
  // or by -3, then back by as much. If either move fails the result is null, which RunOnBall
  // accepts.
  const double distance = BallOfMesh * _Context.Offset * FindSideOfMesh();
  const ZorHandle<ZorIPolyMesh> moved = MoveMesh(_Mesh->GetMesh(), distance, false);
  return moved ? MoveMesh(moved, distance, true) : nullptr;
}

ZorRegulFill ZorRegulDeform::RunOnBall(const ZorIPolyMesh* iRolled, double iRelief) const {
  if (!iRolled) return {};
  // The flags come from the vertex numbers of _Mesh but are read with those of the rolled mesh, so
  // moving a mesh has to keep its numbering. With full relief the border's vertices are left out,
  // as the border is then left to its edges; with less relief they count as well.
  std::vector<bool> isOnBorder(iRolled->GetPoints().size());
  if (iRelief == 1)
    for (const auto& [first, last] : _Mesh->GetBorderBars()) isOnBorder[first] = isOnBorder[last] = true;
  Points inside;
  for (int vertex = 1; vertex <= iRolled->GetLargestVertex(); vertex++)
    if (iRolled->IsVertex(vertex) && !isOnBorder[vertex]) inside.push_back(iRolled->GetPoint(vertex));
  Points some;
  // Thins the points evenly to 400 at the most: 1000 points give a step of 3 and leave 334.
  for (std::size_t i = 0; i < inside.size(); i += 1 + inside.size() / MostPointsInside) some.push_back(inside[i]);
  if (some.empty() || _Area.Norm() == 0) return {};
  const ZorMathDirection up(_Area);
  // Heights are measured along the group's mean normal from a copied origin, since the loop below
  // moves the first point too.
  const ZorMathPoint origin = some.front();
  double mean = 0;
  for (const ZorMathPoint& place : some) mean += (place - origin) * up / static_cast<double>(some.size());
  // Shrinks each height towards the mean and leaves the place across it alone. With a relief of
  // 0.3, a height of 10 and a mean of 4, the point sinks by 0.7 * 6 = 4.2 to 5.8. A relief of 0
  // puts all points into one plane.
  for (ZorMathPoint& place : some) place = place - up * ((1 - iRelief) * ((place - origin) * up - mean));
  return Fill(0, some);
}

double ZorRegulDeform::FindDeviation(const ZorRegulFill& iFill) const {
  constexpr int mostPlaces = 100;
  const ZorIPolyMesh* const mesh = _Mesh->GetMesh();
  ZorPointOnSurfaceSearch foot(_Context.Factory, {}, iFill.Face->GetSurface(), ZorPointSearch::Nearest);
  double deviation = 0;
  // Samples about a hundred vertices at most: 250 of them give a step of 3 and 84 places.
  // Distances go to the untrimmed surface, so they don't show whether the face reaches that far.
  for (int vertex = 1; vertex <= mesh->GetLargestVertex(); vertex += 1 + mesh->GetLargestVertex() / mostPlaces) {
    if (!mesh->IsVertex(vertex)) continue;
    foot.SetPoint(mesh->GetPoint(vertex));
    foot.Run();
    deviation = std::max(deviation, iFill.Face->GetSurface()->EvalPoint(foot.GetParam()).DistanceTo(mesh->GetPoint(vertex)));
  }
  return deviation;
}

ZorHandle<ZorIPolyMesh> ZorRegulDeform::MoveMesh(ZorIPolyMesh* iMesh, double iDistance, bool iIsBack) const {
  auto moved = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  // The way back is told of the first mesh, the way out has no origin.
  const ZorIPolyMesh* const origin = iIsBack ? _Mesh->GetMesh() : nullptr;
  if (_Context.HasReached(ZorQelVersionLevel_Regul_SwitchToPolyMeshOffset)) {
    // This operator takes the way back as a negative distance, whereas the older one below gets
    // the same distance and another mode. They also report success differently, as a number that
    // isn't negative and as a bool.
    ZorPolyMeshOffset offset(_Context.Configuration, nullptr, iMesh, moved, iIsBack ? -iDistance : iDistance);
    offset.SetOrigin(origin);
    return offset.Run() >= 0 ? moved : nullptr;
  }
  ZorFuzzyOffsetOper offset(_Context.Configuration, iMesh, moved);
  offset.SetOrigin(origin);
  offset.SetOffsetSize(iDistance);
  return offset.Run(iIsBack ? 0 : 2) ? moved : nullptr;
}

// Of its normals against the oriented ones of the group.
int ZorRegulDeform::FindSideOfMesh() const {
  // One face speaks for the whole group, since all triangles are taken to run in the same sense.
  // The triangle nearest to a point inside it is compared with its normal, and the shell's
  // orientation is applied last: opposite normals on a face reversed in the shell give -1 * -1 =
  // 1.
  const ZorFace* const face = _Faces[1];
  const ZorSurParam inside = face->GetInsideParam();
  const ZorIPolyMesh* const mesh = _Mesh->GetMesh();
  ZorIPolyMeshTriangleIterator triangles(_Mesh->GetMesh());
  ZorPolyFoot foot;
  ZorMathDirection normal;
  if (ZorPolyPointMeshDistance().Run(face->GetSurface()->EvalPoint(inside), mesh, &triangles, foot) != S_OK ||
      !face->GetNormal(inside, normal))
    ZorRaiseQelnull();
  const int* const corners = mesh->GetTriangle(foot.Triangle).Vertex;
  const ZorMathPoint& first = mesh->GetPoint(corners[0]);
  const ZorMathVector area = (mesh->GetPoint(corners[1]) - first) ^ (mesh->GetPoint(corners[2]) - first);
  return (area * normal > 0 ? 1 : -1) * _Shell->GetOrientation(face);
}

ZorRegulFill ZorRegulDeform::Fill(double iRoom, const Points& iInside) const {
  ZorRegulFill found;
  if (_Border.IsAll(ZorRegulBorderEdge::Sharp)) return found;  // nothing holds it
  const ZorTemporary<ZorSurface> plane = FindPlane();
  if (!plane) return found;
  ZorTopData topData = _Context.MakeTopData();
  const std::unique_ptr<ZorFilling> filling(ZorCreateFilling(_Context.Factory, &topData));
  // The plane has to outlive the filling's run, so it is held here until the end.
  filling->SetInitialSurface(plane.get(), 1);
  if (iRoom != 0) filling->SetRoom(iRoom, _Shell);
  try {
    AddBorder(*filling, iRoom, iInside.empty());
    for (const ZorMathPoint& place : iInside) {
      // Points inside pull with a loose tolerance, a fifth of the offset, so that the face can
      // even them out instead of passing through each.
      const ZorTemporary<ZorPoint> point(_Context.Factory->CreatePoint(place));
      filling->Add(point.get(), SagOfMesh * std::abs(_Context.Offset));
    }
    filling->Run();
  } catch (const ZorXHContext&) {  // the border can't be filled so
    // Face is still null here, which tells the caller to try another way.
    return found;
  }
  found.Body.reset(filling->GetResult());
  found.Face = filling->Face();
  found.Sign = FindSign(found.Face);
  found.Part = FindPart(found.Face);
  return found;
}

// From which most of the group is seen.
ZorTemporary<ZorSurface> ZorRegulDeform::FindPlane() const {
  // The area vector is compared with a squared length, as it is an area itself. Below that its
  // direction would mean nothing.
  if (_Area.Norm() <= ZorGetTolerance(_Context.Factory).SquareLength()) return nullptr;
  const ZorMathDirection up(_Area);
  // Picks an axis that can't be parallel to up, or the cross product would vanish. For up = (1, 0,
  // 0) the Y axis is taken and along becomes (0, 0, 1).
  const ZorMathVector aside = std::abs(up.X) < 0.5 ? ZorMathVector(1, 0, 0) : ZorMathVector(0, 1, 0);
  const ZorMathDirection along(up ^ aside);
  return ZorTemporary<ZorSurface>(
      _Context.Factory->CreatePlane(ZorMathPlane(GetPointAt(_Border.GetEdges().front().Edge, 0), along, up ^ along)));
}

// What isn't smooth there shows how the old faces end: where others tell of the inside, it doesn't count.
void ZorRegulDeform::AddBorder(ZorFilling& ioFilling, double iRoom, bool iIsAll) const {
  const double resolution = _Context.Factory->GetResolution(), degrees = _Context.Factory->GetResolution(1) * 180 / ZorPI;
  const bool isFreeAllRound = _Border.IsAll(ZorRegulBorderEdge::Free);
  for (const ZorRegulBorderEdge& edge : _Border.GetEdges()) {
    // Neighbours continue here, so the edge is met within the resolution, and a fill with room
    // asks for more than position even where the edge isn't marked tangent.
    if (edge.Type == ZorRegulBorderEdge::Smooth) {
      ioFilling.Add(edge.Edge, edge.Inner, edge.IsTangent || iRoom != 0, resolution, 1, degrees);
    } else if (edge.Type == ZorRegulBorderEdge::Free) {
      // An unheld free edge guides the face just in the plain fill, and there only if the whole
      // border is free; otherwise the face may end elsewhere and is trimmed later.
      if (edge.IsHeld || (isFreeAllRound && iRoom == 0 && iIsAll))
        ioFilling.Add(edge.Edge, edge.Inner, iRoom != 0, _FitTolerance, 1, degrees);
    } else if (iRoom == 0 && iIsAll) {
      // A sharp edge gives the plain fill its middle point alone, so its ends and its bends don't
      // force the face.
      const ZorTemporary<ZorPoint> middle(_Context.Factory->CreatePoint(GetPointAt(edge.Edge, 0.5)));
      ioFilling.Add(middle.get(), resolution);
    }
  }
}

// Compares the normals where the new surface is nearest to a point inside the first old face. The
// result is the sense of the new face against the old shell, not against its own.
int ZorRegulDeform::FindSign(const ZorFace* iFace) const {
  const ZorFace* const old = _Faces[1];
  const ZorSurParam inside = old->GetInsideParam();
  ZorPointOnSurfaceSearch foot(_Context.Factory, old->GetSurface()->EvalPoint(inside), iFace->GetSurface(),
                               ZorPointSearch::Nearest);
  foot.Run();
  ZorMathDirection oldNormal, newNormal;
  if (!old->GetNormal(inside, oldNormal) || !iFace->GetNormal(foot.GetParam(), newNormal)) ZorRaiseQelnull();
  return (oldNormal * newNormal > 0 ? 1 : -1) * _Shell->GetOrientation(old);
}

// The parameters that the border covers on the new face, from nine feet on each edge. The group
// checks the offset within this box, so what the filling has beyond it can't refuse the face.
ZorSurLimits ZorRegulDeform::FindPart(const ZorFace* iFace) const {
  ZorSurLimits part;
  ZorPointOnSurfaceSearch foot(_Context.Factory, {}, iFace->GetSurface(), ZorPointSearch::Nearest);
  for (const ZorRegulBorderEdge& edge : _Border.GetEdges())
    for (int step = 0; step <= StepsPerEdge; step++) {
      foot.SetPoint(GetPointAt(edge.Edge, static_cast<double>(step) / StepsPerEdge));
      foot.Run();
      part.AddInside(foot.GetParam());
    }
  return part;
}
