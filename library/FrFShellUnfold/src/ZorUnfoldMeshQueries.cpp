/*
 * Hands out the flat mesh of an unfolded skin and its distortion. GetMeshSize has to succeed
 * before GetMeshResult fills arrays, which the caller allocates by those sizes. Distortion follows
 * _Stage: ComputeDistortion needs a flattened mesh and moves on to Measured, after which values
 * can be read by vertex or by (u, v), or spread by a ratio. They are the flattener's factors less
 * 1, so a factor of 1.02 is told as 0.02.
 */
#include <algorithm>
#include <cmath>

#include "ZorTopFrFShellUnfoldImpl.h"
#include "system/ZorError.h"

int ZorTopFrFShellUnfoldImpl::GetMeshSize(int& oNbTriangles, int& oNbVertices) {
  const bool isThere = _Stage >= Stage::Flattened && _Mesh;
  oNbTriangles = isThere ? _Mesh->GetNumberOfTriangles() : -1;
  oNbVertices = isThere ? _Mesh->GetNumberOfVertices() : -1;
  // A failed call also takes back the leave that an earlier one gave to GetMeshResult.
  _IsMeshSizeTold = isThere;
  return isThere ? 0 : 1;
}

// The larger extent of the flat mesh, which (u, v) from 0 to 1 refer to.
double ZorTopFrFShellUnfoldImpl::GetLongerSide(double (&oLimits)[4]) const {
  // Ordered as least u, greatest u, least v, greatest v. Limits that stay as set here give a side
  // of minus infinity, which GetMeshResult refuses.
  oLimits[0] = oLimits[2] = HUGE_VAL;
  oLimits[1] = oLimits[3] = -HUGE_VAL;
  _Flattener->GetUVLimits(oLimits);
  return std::max(oLimits[1] - oLimits[0], oLimits[3] - oLimits[2]);
}

// A null pointer skips its output. For n vertices oUV takes 2n numbers, the points and vertex
// normals 3n each, and oPlaneNormal 3.
int ZorTopFrFShellUnfoldImpl::GetMeshResult(double* oUV, double* oFlatPoints, double* oMeshPoints, double* oPlaneNormal,
                                            double* oVertexNormals, int* oTriangles) {
  if (!IsReady(Stage::Flattened) || !_Mesh) return 1;
  const bool needsSize = oUV || oFlatPoints || oMeshPoints || oVertexNormals || oTriangles;
  // The plane normal alone needs no sizes; a call that asks for nothing fails.
  if (needsSize ? !_IsMeshSizeTold : !oPlaneNormal) return 1;
  const auto put = [](double* to, int place, const auto& from) {
    double* const at = to + 3 * static_cast<std::ptrdiff_t>(place);
    at[0] = from.X;
    at[1] = from.Y;
    at[2] = from.Z;
  };
  double limits[4];
  const double side = oUV || oFlatPoints ? GetLongerSide(limits) : 0;
  // The side is a divisor below, so a mesh without extent is turned down before any array is
  // written.
  if ((oUV || oFlatPoints) && side < ZorGetTolerance(GetFactory()).Length()) {
    ZorQelnull();
    return 1;
  }
  if (oTriangles) std::ranges::copy(_Mesh->GetTriangles(), oTriangles);
  for (int vertex = 0; vertex < _Mesh->GetNumberOfVertices(); vertex++) {
    if (oMeshPoints) put(oMeshPoints, vertex, _Mesh->GetPoint(vertex));
    if (!oUV && !oFlatPoints) continue;
    double u = 0, v = 0;
    _Flattener->GetUVforVertex(vertex, u, v);
    if (oUV) {
      // One side serves both directions, which keeps the proportions. For u from 10 to 30 and v
      // from 0 to 10 the side is 20, and (20, 10) becomes (0.5, 0.5).
      oUV[2 * vertex] = (u - limits[0]) / side;
      oUV[2 * vertex + 1] = (v - limits[2]) / side;
    }
    if (oFlatPoints) put(oFlatPoints, vertex, GetApplied3DTransformation() * _FixingPlane.EvalPoint(u, v));
  }
  if (oVertexNormals) {
    const std::vector<int>& corners = _Mesh->GetTriangles();
    std::vector<ZorMathVector> normals(static_cast<std::size_t>(_Mesh->GetNumberOfVertices()));
    for (std::size_t i = 0; i < corners.size(); i += 3) {
      const ZorMathPoint origin = _Mesh->GetPoint(corners[i]);
      // Left at its full length, twice the triangle's area, so that larger triangles weigh more in
      // the sum at a vertex.
      const ZorMathVector normal = (_Mesh->GetPoint(corners[i + 1]) - origin) ^ (_Mesh->GetPoint(corners[i + 2]) - origin);
      for (std::size_t k = 0; k < 3; k++) normals[static_cast<std::size_t>(corners[i + k])] += normal;
    }
    for (int vertex = 0; vertex < _Mesh->GetNumberOfVertices(); vertex++)
      put(oVertexNormals, vertex, ZorMathDirection(normals[static_cast<std::size_t>(vertex)]));
  }
  if (oPlaneNormal) put(oPlaneNormal, 0, GetApplied3DTransformation() * ZorMathVector(_FixingPlane.GetNormal()));
  return 0;
}

int ZorTopFrFShellUnfoldImpl::ComputeDistortion(const int& iVertex, double& oFirst, double& oSecond, double& oThird) {
  oFirst = oSecond = oThird = 0;
  if ((_Stage != Stage::Flattened && _Stage != Stage::Measured) || !_Flattener) return 1;
  double found[3];
  if (!_Flattener->ComputeDistortion(iVertex, found[0], found[1], found[2])) return 1;
  oFirst = found[0] - 1;
  oSecond = found[1] - 1;
  oThird = found[2] - 1;
  _Stage = Stage::Measured;
  return 0;
}

int ZorTopFrFShellUnfoldImpl::GetDistortionForVertex(const int& iVertex, double& oDistortion) {
  oDistortion = 0;
  double found = 0;
  if (!IsReady(Stage::Measured) || !_Flattener->GetDistortionforVertex(iVertex, found)) return 1;
  oDistortion = found - 1;
  return 0;
}

int ZorTopFrFShellUnfoldImpl::DistributeDistortion(const double& iRatio, double& oFirst, double& oSecond, double& oThird) {
  oFirst = oSecond = oThird = 0;
  double found[3];
  // The range test is negated so that a NaN ratio fails too.
  if (_Stage != Stage::Measured || !_Flattener || !(iRatio >= 0 && iRatio <= 1) ||
      !_Flattener->DistributeDistortion(iRatio, found[0], found[1], found[2]))
    return 1;
  _DistributedRatio = iRatio;
  oFirst = found[0] - 1;
  oSecond = found[1] - 1;
  oThird = found[2] - 1;
  return 0;
}

int ZorTopFrFShellUnfoldImpl::GetDistortionForUV(const double& iU, const double& iV, double& oDistortion) {
  oDistortion = 0;
  if (!IsReady(Stage::Measured)) return 1;
  double limits[4], found = 0;
  const double side = GetLongerSide(limits);
  // Undoes the scaling of GetMeshResult: with u from 10 to 30 and v from 0 to 10, (0.5, 0.5) goes
  // back to (20, 10).
  if (!_Flattener->GetDistortionforUV(limits[0] + side * iU, limits[2] + side * iV, found)) return 1;
  oDistortion = found - 1;
  return 0;
}
