/*
 * Tests the line and the meshed skin of an expansion, and raises an error for the first kind of
 * trouble found: a bad line, surface tangents that are parallel, then faces across the line. Both
 * _Expansion and _Mesh must be set. Faces at fault are gathered over the whole mesh, so one error
 * shows them all.
 */
#include <cmath>

#include "ZorTopFrFShellUnfoldImpl.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"

// Faces that stand across the line can't be unrolled from it, nor can sections be found where a surface has no two directions.
void ZorTopFrFShellUnfoldImpl::CheckExpansion() {
  const bool isInModel =
      ZorIsWithinModel(GetFactory(), _Expansion->Origin) && ZorIsWithinModel(GetFactory(), _Expansion->Direction);
  if (_Expansion->Direction.Norm() == 0 || !isInModel)
    ZorRaise(ZorErrors::TopOpIntInvalidInput, "the line has no direction, or lies outside of the model");
  const double angle = ZorGetDefaultTolerance().Angle();
  const auto areParallel = [&](const ZorMathVector& first, const ZorMathVector& second) {
    const double between = first.GetAngleTo(second);
    // The sense doesn't matter: angles near zero and near a half turn both count.
    return between < angle || between > ZorPI - angle;
  };
  ZorListPtrZorCell flat, across;
  for (int vertex = 0; vertex < _Mesh->GetNumberOfVertices(); vertex++)
    for (const ZorTessCldTessVertexInfo* info = _Mesh->GetInfo(vertex); info; info = info->Next()) {
      if (!info->GetFace()) continue;
      ZorSurEvalLocal local;
      info->GetFace()->GetSurface()->Eval(info->GetSurParam(), ZorSurEvalCommand::First, local);
      if (areParallel(local.U, local.V)) flat.Append(info->GetFace());
    }
  // A face is appended once for each of its vertices that fails.
  flat.RemoveDuplicates();
  if (flat.Size() > 0) RaiseAt(ZorErrors::TopOpInShExpansionTangentsColinear_ERR_7691, flat);

  const std::vector<int>& corners = _Mesh->GetTriangles();
  for (int triangle = 0; triangle < _Mesh->GetNumberOfTriangles(); triangle++) {
    const int* const at = &corners[3 * static_cast<std::size_t>(triangle)];
    const ZorMathPoint points[] = {_Mesh->GetPoint(at[0]), _Mesh->GetPoint(at[1]), _Mesh->GetPoint(at[2])};
    const ZorMathVector first = points[1] - points[0], second = points[2] - points[1], third = points[2] - points[0];
    const ZorMathVector normal = first ^ second;
    // 1 for equal sides; slivers have no normal to trust.
    const double shape = 2 * std::sqrt(3) * normal.Norm() / (first.SquareNorm() + second.SquareNorm() + third.SquareNorm());
    // A triangle with base 1 and height 0.02 has a shape of about 0.05 and is skipped. If all
    // three corners coincide, the shape is not a number, the comparison fails and the triangle is
    // skipped too.
    if (shape > 0.1 && areParallel(normal, _Expansion->Direction)) across.Append(_Mesh->GetFace(triangle));
  }
  across.RemoveDuplicates();
  if (across.Size() > 0) RaiseAt(ZorErrors::TopOpInShExpansionFaceNormalToRef_ERR_7692, across);
}
