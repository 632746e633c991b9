#include "ZorDistanceMinCellCellKernel.h"

#include "Distance/ZorDistanceGeometricOperators.h"
#include "ZorDistanceTessTessInitCalculator.h"
#include "ZorDistanceUtilities.h"
#include "system/ZorEnvironment.h"

bool ZorDistanceMinCellCellKernel::MeasureCanonically(int iFirst, int iSecond) {
  using Evaluator = ZorCanonicalDistanceMinCellCell;
  const ZorCanonicalForm &firstForm = _Context.GetData(0).GetCanonicalForm(iFirst),
                         &secondForm = _Context.GetData(1).GetCanonicalForm(iSecond);
  if (firstForm.Type == ZorCanonicalForm::Kind::Other || secondForm.Type == ZorCanonicalForm::Kind::Other) return false;
  Evaluator::PointOnCellData first(GetCell(0, iFirst), firstForm),
      second(GetCell(1, iSecond), secondForm, &_Context.GetPlacement());
  ZorDistanceBodyBodyResult pair;
  const Evaluator::Answer answer = Evaluator::Measure(first, second, _Context.GetLimit(), pair);
  if (answer == Evaluator::Answer::Found && _Context.IsNearer(pair.Distance))
    _Context.Keep(pair.Distance, pair.Sites[0], pair.Sites[1]);
  return answer != Evaluator::Answer::NoClosedForm;
}

bool ZorDistanceMinCellCellKernel::AreApart(int iFirst, int iSecond) {
  ZorDistanceComputationData &one = _Context.GetData(0), &other = _Context.GetData(1);
  if (!one.GetOutline() || !other.GetOutline() || _Context.GetRoad().IsTraced()) return false;
  const ZorPairAcross across =
      ZorFindPairAcross({*one.GetOutline(), one.GetOutlinePart(iFirst)}, {*other.GetOutline(), other.GetOutlinePart(iSecond)},
                        _Context.GetPlacement(), _Context.GetDirection(), _Context.GetLimit());
  if (!_Context.IsNearer(across.Least)) return true;
  if (!across.Pair.IsFound()) {
    _Context.SetReachDirection(across.Direction);
    return false;
  }
  _Context.Keep(across.Pair.Distance, across.Pair.Sites[0], across.Pair.Sites[1]);
  return true;
}

void ZorDistanceMinCellCellKernel::RunFromMeshes(int iFirst, int iSecond) {
  _Context.BeginPair();
  ZorDistanceTessTessInitCalculator calculator(_Context, iFirst, iSecond);
  const bool isBetweenEdgeAndFace = (GetForm(0, iFirst) == Form::Line) != (GetForm(1, iSecond) == Form::Line);
  const bool areInitsRefused = isBetweenEdgeAndFace && ZorMathDebug::_integerGetEnv("GeomOpeWithOutInits") != 0;
  const bool hasVertex = GetCell(0, iFirst)->GetDimension() == 0 || GetCell(1, iSecond)->GetDimension() == 0;
  if ((_Context.GetRoad().MeshesGiveInits && !areInitsRefused) || _Context.GetRoad().ConvergesOnTopology || hasVertex)
    calculator.Run();
  else if (calculator.FindAnyInit())
    RunGeometricOperator(iFirst, iSecond);
  _Context.EndPair();
}

void ZorDistanceMinCellCellKernel::RunGeometricOperator(int iFirst, int iSecond) {
  const auto makeSite = [](ZorCell* cell) {
    return cell->GetDimension() == 1 ? ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(cell), 0)
                                     : ZorDistancePointOnCell::OnFace(static_cast<ZorFace*>(cell), {});
  };
  ZorGeometricDistance distance(makeSite(GetCell(0, iFirst)), makeSite(GetCell(1, iSecond)));
  distance.SetPlacement(_Context.GetPlacement());
  distance.SetDistanceMax(_Context.GetLimit());
  distance.Run();
  for (int solution = 1; solution <= distance.GetNumberOfSolutions(); solution++) {
    ZorDistancePointOnCell first = distance.GetPlace(0, solution), second = distance.GetPlace(1, solution);
    if (_Context.Accept(first, second)) return;
  }
}

void ZorDistanceMinVertexVertexKernel::Run(int iFirst, int iSecond) {
  ZorVertex* const first = _Context.GetData(0).GetVertices()[static_cast<std::size_t>(iFirst)];
  ZorVertex* const second = _Context.GetData(1).GetVertices()[static_cast<std::size_t>(iSecond)];
  const double distance = first->GetMathPoint().DistanceTo(_Context.GetPlacement() * second->GetMathPoint());
  if (_Context.IsNearer(distance))
    _Context.Keep(distance, ZorDistancePointOnCell::OnVertex(first), ZorDistancePointOnCell::OnVertex(second));
}

void ZorDistanceMinEdgeEdgeKernel::Run(int iFirst, int iSecond) {
  if (!MeasureCanonically(iFirst, iSecond)) RunFromMeshes(iFirst, iSecond);
}

void ZorDistanceMinFaceEdgeKernel::Run(int iFirst, int iSecond) {
  if (MeasureCanonically(iFirst, iSecond)) return;
  const int face = GetForm(0, iFirst) == Form::Line ? 1 : 0;
  if (GetForm(face, face == 0 ? iFirst : iSecond) == Form::Plane)
    RunWithPlane(face, iFirst, iSecond);
  else if (!AreApart(iFirst, iSecond))
    RunFromMeshes(iFirst, iSecond);
}

void ZorDistanceMinFaceFaceKernel::Run(int iFirst, int iSecond) {
  if (MeasureCanonically(iFirst, iSecond)) return;
  const Form first = GetForm(0, iFirst), second = GetForm(1, iSecond);
  if (first != Form::Plane && second != Form::Plane) {
    if (!AreApart(iFirst, iSecond)) RunFromMeshes(iFirst, iSecond);
    return;
  }
  // Where a plane meets a surface that straight lines run across, or is nearest to it, there is a border of one of them too.
  const int plane = first == Form::Plane ? 0 : 1;
  if ((plane == 0 ? second : first) == Form::Round && !AreApart(iFirst, iSecond)) RunWithPlane(plane, iFirst, iSecond);
}

namespace {

// A plane face, and what is near it. Points are seen from its own body.
class PlaneFace {
 public:
  explicit PlaneFace(ZorFace* iFace) : _Face(iFace), _Plane(static_cast<const ZorPlane*>(iFace->GetSurface())->GetMathPlane()) {
    iFace->GetLimits()->GetExtremities(_U.Low, _U.High, _V.Low, _V.High);
  }
  double HeightOf(const ZorMathPoint& iPoint) const { return (iPoint - _Plane.GetOrigin()) * _Plane.GetNormal(); }
  bool IsUnder(const ZorMathPoint& iPoint, double iMargin) const {
    const ZorMathPoint2D foot = _Plane.Project(iPoint);
    return !IsApart({foot.X - iMargin, foot.X + iMargin}, _U) && !IsApart({foot.Y - iMargin, foot.Y + iMargin}, _V);
  }
  ZorDistancePointOnCell MakeSite(const ZorMathPoint& iPoint) const {
    const ZorMathPoint2D foot = _Plane.Project(iPoint);
    ZorDistancePointOnCell site = ZorDistancePointOnCell::OnFace(_Face, {foot.X, foot.Y});
    site.Point = _Plane.EvalPoint(site.Param[0], site.Param[1]);
    return site;
  }

  // Nothing of the mesh comes nearer to the inside of the face.
  double FindLeastHeight(const ZorDistanceCellTess& iMesh, const ZorMathTransformation& iToFace) const {
    if (iMesh.GetTree().GetNodes().empty()) return ZorMathInfinite;
    const ZorDistanceTree::Node& all = iMesh.GetTree().GetNodes().front();
    const ZorMathVector middle = iToFace * all.Centre - _Plane.GetOrigin();
    const auto rangeAlong = [&](const ZorMathVector& direction) {
      const double reach = iMesh.GetDeviation() + std::abs(iToFace.GetColumn(0) * direction) * all.Half.X +
                           std::abs(iToFace.GetColumn(1) * direction) * all.Half.Y +
                           std::abs(iToFace.GetColumn(2) * direction) * all.Half.Z;
      return ZorMathInterval{middle * direction - reach, middle * direction + reach};
    };
    const ZorMathInterval heights = rangeAlong(_Plane.GetNormal());
    if (IsApart(rangeAlong(_Plane.GetFirstDirection()), _U) || IsApart(rangeAlong(_Plane.GetSecondDirection()), _V))
      return ZorMathInfinite;
    return std::max({heights.Low, -heights.High, 0.0});
  }

  // The lowest corner, and where the sides run through the plane.
  ZorDistanceFacet FindLowest(const ZorDistanceFacet& iFacet, const ZorMathTransformation& iToFace) const {
    ZorDistanceFacet lowest;
    lowest.Size = 1;
    double heights[3] = {}, least = ZorMathInfinite;
    ZorMathPoint corners[3];
    for (int corner = 0; corner < iFacet.Size; corner++) {
      corners[corner] = iToFace * iFacet.Corner[corner];
      heights[corner] = HeightOf(corners[corner]);
      if (std::abs(heights[corner]) >= least) continue;
      least = std::abs(heights[corner]);
      lowest.Corner[0] = corners[corner];
    }
    for (int corner = 0; corner < (iFacet.Size == 3 ? 3 : iFacet.Size - 1); corner++) {
      const int next = (corner + 1) % iFacet.Size;
      if ((heights[corner] < 0) != (heights[next] < 0))
        lowest.Corner[lowest.Size++] =
            corners[corner] + (corners[next] - corners[corner]) * (heights[corner] / (heights[corner] - heights[next]));
    }
    return lowest;
  }

 private:
  static bool IsApart(const ZorMathInterval& iRange, const ZorMathInterval& iLimits) {
    constexpr double Rounding = 1e-6;  // mm
    return iRange.High < iLimits.Low - Rounding || iRange.Low > iLimits.High + Rounding;
  }
  ZorFace* _Face;
  ZorMathPlane _Plane;
  ZorMathInterval _U, _V;
};

}  // namespace

void ZorDistanceMinFaceEdgeKernel::RunWithPlane(int iSide, int iFirst, int iSecond) {
  const int cells[2] = {iFirst, iSecond}, round = 1 - iSide;
  auto* const plane = static_cast<ZorFace*>(GetCell(iSide, cells[iSide]));
  const PlaneFace face(plane);
  const ZorMathTransformation& toFace = iSide == 0 ? _Context.GetPlacement().GetMap() : _Context.GetBack();
  const ZorMathTransformation& fromFace = iSide == 0 ? _Context.GetBack() : _Context.GetPlacement().GetMap();
  ZorCell* const cell = GetCell(round, cells[round]);
  const ZorDistanceCellTess& mesh = _Context.GetData(round).GetMesh(cells[round]);
  if (!_Context.IsNearer(face.FindLeastHeight(mesh, toFace))) return;
  const bool isStrict = !_Context.GetRoad().KnowsMargin && ZorDistanceUtilities::IsUnbounded(plane);
  const auto isNear = [&](double height, double deviation) {
    const double limit = _Context.GetLimit();
    return isStrict ? height * height < limit * limit + deviation : _Context.IsNearer(height - deviation);
  };
  _Context.BeginPair();
  for (int number = 0; number < mesh.GetNumberOfPieces(); number++) {
    const ZorDistanceCellTess::Piece& piece = mesh.GetPiece(number);
    // A curved piece may lead on from a point.
    const double margin = piece.Deviation > 0 ? piece.Length : 0;
    const ZorDistanceFacet lowest = face.FindLowest(mesh.GetFacet(piece), toFace);
    for (const ZorMathPoint& point : lowest.GetCorners()) {
      if (!isNear(std::abs(face.HeightOf(point)), piece.Deviation) || !face.IsUnder(point, margin)) continue;
      const ZorMathPoint own = fromFace * point;
      ZorDistancePointOnCell sites[2];
      sites[iSide] = face.MakeSite(point);
      sites[round] = ZorFindSite(cell, mesh, piece, own);
      sites[round].Point = own;
      const ZorMathPoint& seen = iSide == 0 ? point : own;
      if (piece.Deviation > 0)
        _Context.AddInit(sites[0], sites[1], {seen, seen}, piece.Length, piece.Length);
      else
        _Context.Accept(sites[0], sites[1]);
    }
  }
  _Context.EndPair();
}

void ZorDistanceMinVolumeBodyKernel::Run(int iOuter) {
  ZorDistanceComputationData &outer = _Context.GetData(iOuter), &inner = _Context.GetData(1 - iOuter);
  if (!outer.HasVolumes()) return;
  const ZorMathTransformation& toOuter = iOuter == 0 ? _Context.GetPlacement().GetMap() : _Context.GetBack();
  for (ZorVertex* vertex : inner.GetDomainVertices()) {
    const ZorMathPoint point = toOuter * vertex->GetMathPoint();
    ZorCell* const volume = outer.FindVolumeAround(point);
    if (!volume) continue;
    ZorDistancePointOnCell sites[2];
    sites[iOuter].Cell = volume;
    sites[iOuter].Point = point;
    sites[1 - iOuter] = ZorDistancePointOnCell::OnVertex(vertex);
    return _Context.Keep(0, sites[0], sites[1]);
  }
}
