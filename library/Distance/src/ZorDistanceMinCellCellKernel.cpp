/*
 * Measures one pair of cells at a time and keeps a nearer result in a context that the kernels
 * share, with the placement, the limit and the best pair so far. Edges and faces first try a
 * closed form; bounds may then drop the pair, and what is left is refined from the meshes or,
 * against a plane face, measured by heights over the plane. Side 0 is the first body and side 1
 * the second, whose points the placement brings into the frame of the first. The volume kernel
 * finds a body inside the other and keeps distance 0, reusing the best border points if they fit.
 */
#include "ZorDistanceMinCellCellKernel.h"

#include "Distance/ZorDistanceGeometricOperators.h"
#include "ZorDistanceTessTessInitCalculator.h"
#include "ZorDistanceUtilities.h"
#include "system/ZorEnvironment.h"

// True means that the pair is settled, even if nothing nearer was found. False means that there is
// no closed form, and the caller has to measure in another way.
bool ZorDistanceMinCellCellKernel::MeasureCanonically(int iFirst, int iSecond) {
  using Evaluator = ZorCanonicalDistanceMinCellCell;
  const ZorCanonicalForm &firstForm = _Context.GetData(0).GetCanonicalForm(iFirst),
                         &secondForm = _Context.GetData(1).GetCanonicalForm(iSecond);
  if (firstForm.Type == ZorCanonicalForm::Kind::Other || secondForm.Type == ZorCanonicalForm::Kind::Other) return false;
  // Only the second cell gets the placement, so both are measured in the frame of the first body.
  Evaluator::PointOnCellData first(GetCell(0, iFirst), firstForm),
      second(GetCell(1, iSecond), secondForm, &_Context.GetPlacement());
  ZorDistanceBodyBodyResult pair;
  const Evaluator::Answer answer = Evaluator::Measure(first, second, _Context.GetLimit(), pair);
  if (answer == Evaluator::Answer::Found && _Context.IsNearer(pair.Distance))
    _Context.Keep(pair.Distance, pair.Sites[0], pair.Sites[1]);
  return answer != Evaluator::Answer::NoClosedForm;
}

// How far a surface is offset from the one below all offsets.
static double FindOffset(const ZorSurface*& ioSurface) {
  // Adds up nested offsets and leaves the caller's pointer at the base: an offset of 2 over an
  // offset of 3 gives 5 and the surface below both.
  double offset = 0;
  while (const auto* const above = dynamic_cast<const ZorOffsetSurface*>(ioSurface)) {
    offset += above->GetOffset();
    ioSurface = above->GetBaseSurface();
  }
  return offset;
}

// Offsets bring a copy of their base along.
static bool AreSame(const ZorSurface* iFirst, const ZorSurface* iSecond) {
  const auto* const first = dynamic_cast<const ZorNurbsSurface*>(iFirst);
  const auto* const second = dynamic_cast<const ZorNurbsSurface*>(iSecond);
  // Surfaces that aren't both NURBS are the same only if they are one object. NURBS are compared
  // by their data, exactly and without a tolerance.
  if (!first || !second) return iFirst == iSecond;
  // Knots come first because the loops take their counts from the first surface and use them to
  // index both. Control points and weights count from 1.
  if (first->GetKnotsU() != second->GetKnotsU() || first->GetKnotsV() != second->GetKnotsV()) return false;
  for (int u = 1; u <= first->GetKnotsU().GetNumberOfControlPoints(); u++)
    for (int v = 1; v <= first->GetKnotsV().GetNumberOfControlPoints(); v++)
      if (!(first->GetControlPoint(u, v) == second->GetControlPoint(u, v)) || first->GetWeight(u, v) != second->GetWeight(u, v))
        return false;
  return true;
}

bool ZorDistanceMinCellCellKernel::CanSkipPair(int iFirst, int iSecond) {
  const ZorSurface *first = static_cast<const ZorFace*>(GetCell(0, iFirst))->GetSurface(),
                   *second = static_cast<const ZorFace*>(GetCell(1, iSecond))->GetSurface();
  // Both calls also move the pointers down to the base surfaces, which AreSame compares below, so
  // this has to come first.
  const double offset = FindOffset(first) - FindOffset(second);
  // Offsets of 5 and 2 from one base lie 3 apart, so the pair can be left out once 3, less the
  // tie, is no longer nearer than what is known. Equal offsets give no such bound, and the bases
  // can be compared as they stand only if the placement moves nothing.
  if (offset == 0 || _Context.IsNearer(std::abs(offset) - _Context.GetTie()) || !_Context.GetPlacement().GetMap().IsIdentity() ||
      !AreSame(first, second))
    return false;
  const auto isBowl = [&](int side, int cell) {
    // The first node of the tree has to know its normals, and a mesh with an empty tree doesn't
    // count. If either face fails this, the pair is measured.
    const auto nodes = _Context.GetData(side).GetMesh(cell).GetTree().GetNodes();
    return !nodes.empty() && nodes.front().Normals.IsKnown();
  };
  return isBowl(0, iFirst) && isBowl(1, iSecond);
}

// True means that nothing is left to do: either the pair is out of reach, or its nearest points
// were found here and kept. After false the caller must go on to the meshes.
bool ZorDistanceMinCellCellKernel::AreApart(int iFirst, int iSecond) {
  ZorDistanceComputationData &one = _Context.GetData(0), &other = _Context.GetData(1);
  if (!one.GetOutline() || !other.GetOutline() || _Context.GetRoad().IsForced()) return false;
  const ZorPairAcross across =
      ZorFindPairAcross({*one.GetOutline(), one.GetOutlinePart(iFirst)}, {*other.GetOutline(), other.GetOutlinePart(iSecond)},
                        _Context.GetPlacement(), _Context.GetDirection(), _Context.GetLimit());
  if (!_Context.IsNearer(across.Least)) return true;
  if (!across.Pair.IsFound()) {
    // The direction found goes to the context even though the pair is still open, so that later
    // steps can use it.
    _Context.SetReachDirection(across.Direction);
    return false;
  }
  _Context.Keep(across.Pair.Distance, across.Pair.Sites[0], across.Pair.Sites[1]);
  return true;
}

void ZorDistanceMinCellCellKernel::RunFromMeshes(int iFirst, int iSecond) {
  // EndPair has to follow on each way through, as the inits gathered in between belong to this
  // pair alone.
  _Context.BeginPair();
  ZorDistanceTessTessInitCalculator calculator(_Context, iFirst, iSecond);
  const bool isBetweenEdgeAndFace = (GetForm(0, iFirst) == Form::Line) != (GetForm(1, iSecond) == Form::Line);
  // The switch refuses inits only between an edge and a face; two edges or two faces aren't
  // affected.
  const bool areInitsRefused = isBetweenEdgeAndFace && ZorMathDebug::_integerGetEnv("GeomOpeWithOutInits") != 0;
  const bool hasVertex = GetCell(0, iFirst)->GetDimension() == 0 || GetCell(1, iSecond)->GetDimension() == 0;
  // A pair with a vertex goes to the calculator whatever the road says, because
  // RunGeometricOperator knows only curves and surfaces. The operator itself runs only if the
  // meshes give at least one init.
  if ((_Context.GetRoad().MeshesGiveInits && !areInitsRefused) || _Context.GetRoad().ConvergesOnTopology || hasVertex)
    calculator.Run();
  else if (calculator.FindAnyInit())
    RunGeometricOperator(iFirst, iSecond);
  _Context.EndPair();
}

void ZorDistanceMinCellCellKernel::RunGeometricOperator(int iFirst, int iSecond) {
  ZorCell* const cells[2] = {GetCell(0, iFirst), GetCell(1, iSecond)};
  // With a face on side 0 and an edge on side 1 this is 1; with equal dimensions it is 0. The
  // other side therefore never has the lower dimension.
  const int from = cells[0]->GetDimension() > cells[1]->GetDimension() ? 1 : 0;  // the curve's side, where there is one
  ZorGeoFactory* const factory = cells[0]->GetFactory();
  std::unique_ptr<ZorGeometricDistance> distance;
  // The side with the higher dimension is an edge, so both are.
  if (cells[1 - from]->GetDimension() == 1) {
    const auto *const one = static_cast<const ZorEdge*>(cells[0]), *const other = static_cast<const ZorEdge*>(cells[1]);
    auto toCurve = std::make_unique<ZorDistanceMinCrvCrvVq2>(one->GetEdgeCurve(), other->GetEdgeCurve());
    toCurve->SetLimits(one->GetLimits(), other->GetLimits());
    distance = std::move(toCurve);
  } else if (const auto* const face = static_cast<const ZorFace*>(cells[1 - from]); cells[from]->GetDimension() == 1) {
    const auto* const edge = static_cast<const ZorEdge*>(cells[from]);
    std::unique_ptr<ZorDistanceCrvSur> toSurface(
        ZorCreateDistance(factory, nullptr, edge->GetEdgeCurve(), face->GetSurface(), 2, 1));
    toSurface->SetLimits(edge->GetLimits());
    toSurface->SetLimits(*face->GetLimits());
    distance = std::move(toSurface);
  } else {
    // Two faces. The one named in the condition above is still in scope and is the cell of the
    // other side.
    const auto* const other = static_cast<const ZorFace*>(cells[from]);
    std::unique_ptr<ZorDistanceSurSur> toSurface(
        ZorCreateDistance(factory, nullptr, other->GetSurface(), face->GetSurface(), 2, 1));
    toSurface->SetLimits(*other->GetLimits(), *face->GetLimits());
    distance = std::move(toSurface);
  }
  // The operator works in the frame of its first operand, the cell on the side named by from. If
  // that is the second body, the map has to lead the other way.
  distance->SetPlacement(from == 0 ? _Context.GetPlacement() : ZorDistancePlacement(_Context.GetBack()));
  distance->SetDistanceMax(_Context.GetLimit());
  distance->Run();
  for (int solution = 1; solution <= distance->GetNumberOfSolutions(); solution++) {
    // Puts the operator's operands back into the order of the bodies: with from = 1 its second
    // operand is the cell of side 0. The operator was given bare geometry, so the cells are filled
    // in afterwards.
    ZorDistancePointOnCell places[2] = {distance->GetPlace(from, solution), distance->GetPlace(1 - from, solution)};
    for (int side = 0; side < 2; side++) places[side].Cell = cells[side];
    // The first solution that is accepted ends the search; the rest aren't looked at.
    if (_Context.Accept(places[0], places[1])) return;
  }
}

void ZorDistanceMinVertexVertexKernel::Run(int iFirst, int iSecond) {
  ZorVertex* const first = _Context.GetData(0).GetVertices()[static_cast<std::size_t>(iFirst)];
  ZorVertex* const second = _Context.GetData(1).GetVertices()[static_cast<std::size_t>(iSecond)];
  // The placement brings the second vertex into the frame of the first before the distance is
  // taken.
  const double distance = first->GetMathPoint().DistanceTo(_Context.GetPlacement() * second->GetMathPoint());
  if (_Context.IsNearer(distance))
    _Context.Keep(distance, ZorDistancePointOnCell::OnVertex(first), ZorDistancePointOnCell::OnVertex(second));
}

void ZorDistanceMinEdgeEdgeKernel::Run(int iFirst, int iSecond) {
  if (!MeasureCanonically(iFirst, iSecond)) RunFromMeshes(iFirst, iSecond);
}

void ZorDistanceMinFaceEdgeKernel::Run(int iFirst, int iSecond) {
  if (MeasureCanonically(iFirst, iSecond)) return;
  // The edge may be on either side, so the side of the face is worked out first.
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
    if (!CanSkipPair(iFirst, iSecond) && !AreApart(iFirst, iSecond)) RunFromMeshes(iFirst, iSecond);
    return;
  }
  // Where a plane meets a surface that straight lines run across, or is nearest to it, there is a border of one of them too.
  const int plane = first == Form::Plane ? 0 : 1;
  // If both are planes, the first counts as the plane and the second isn't round, so nothing is
  // measured here.
  if ((plane == 0 ? second : first) == Form::Round && !AreApart(iFirst, iSecond)) RunWithPlane(plane, iFirst, iSecond);
}

namespace {

// A plane face without a mesh, and what is near it. Points are seen from its own body.
class ZorDistanceCanonicalSurfaceMesh {
 public:
  explicit ZorDistanceCanonicalSurfaceMesh(ZorFace* iFace)
      : _Face(iFace), _Plane(static_cast<const ZorPlane*>(iFace->GetSurface())->GetMathPlane()) {
    // The limits are a rectangle in the plane's parameters, not the real border of the face.
    iFace->GetLimits()->GetExtremities(_U.Low, _U.High, _V.Low, _V.High);
  }
  // The height has a sign, which FindLowest needs to tell the sides of the plane apart.
  double HeightOf(const ZorMathPoint& iPoint) const { return (iPoint - _Plane.GetOrigin()) * _Plane.GetNormal(); }
  // Tests the foot of the point against the rectangle widened by the margin. True means only that
  // the foot may be on the face.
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

  // Nothing of the box comes nearer to the inside of the face.
  double FindLeastHeight(const ZorMathBox& iBox, const ZorMathTransformation& iToFace) const {
    if (iBox.IsEmpty()) return ZorMathInfinite;
    // The turned box is described by its middle and, along a direction, the sum of its half sizes,
    // each weighted by how far its axis leans that way. With half sizes 1, 2, 3 and a direction
    // along the third axis the reach is 3.
    const ZorMathVector half = (iBox.GetHigh() - iBox.GetLow()) / 2,
                        middle = iToFace * (iBox.GetLow() + half) - _Plane.GetOrigin();
    const auto rangeAlong = [&](const ZorMathVector& direction) {
      const double reach = std::abs(iToFace.GetColumn(0) * direction) * half.X +
                           std::abs(iToFace.GetColumn(1) * direction) * half.Y +
                           std::abs(iToFace.GetColumn(2) * direction) * half.Z;
      return ZorMathInterval{middle * direction - reach, middle * direction + reach};
    };
    const ZorMathInterval heights = rangeAlong(_Plane.GetNormal());
    if (IsApart(rangeAlong(_Plane.GetFirstDirection()), _U) || IsApart(rangeAlong(_Plane.GetSecondDirection()), _V))
      return ZorMathInfinite;
    // Heights from 2 to 6 give 2, from -7 to -3 give 3, and from -1 to 4 give 0, as the box then
    // runs through the plane. Being beside the rectangle or empty gives infinity.
    return std::max({heights.Low, -heights.High, 0.0});
  }

  // The lowest corner, and where the sides run through the plane.
  ZorDistanceFacet FindLowest(const ZorDistanceFacet& iFacet, const ZorMathTransformation& iToFace) const {
    // The result is a list of points rather than a real facet: one corner and at most two
    // crossings, since a triangle can't change sides an odd number of times. That fits the three
    // places of a facet.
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
    // A triangle has three sides, a segment one and a point none.
    for (int corner = 0; corner < (iFacet.Size == 3 ? 3 : iFacet.Size - 1); corner++) {
      const int next = (corner + 1) % iFacet.Size;
      // Exactly one of the two heights is negative, so the divisor can't be 0. Heights of 2 and -1
      // put the crossing at 2 / 3 of the way to the next corner.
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
  const ZorDistanceCanonicalSurfaceMesh face(plane);
  // One map leads from the curved cell's body into that of the plane and the other back. Which is
  // which depends on the side of the plane.
  const ZorMathTransformation& toFace = iSide == 0 ? _Context.GetPlacement().GetMap() : _Context.GetBack();
  const ZorMathTransformation& fromFace = iSide == 0 ? _Context.GetBack() : _Context.GetPlacement().GetMap();
  ZorCell* const cell = GetCell(round, cells[round]);
  // The box gives a lower bound for the whole cell, so one that is too far is dropped before its
  // mesh is asked for.
  if (!_Context.IsNearer(face.FindLeastHeight(cell->GetBoundingBox(), toFace))) return;
  const ZorDistanceCellTess& mesh = _Context.GetData(round).GetMesh(cells[round]);
  const bool isStrict = !_Context.GetRoad().KnowsMargin && ZorDistanceUtilities::IsUnbounded(plane);
  const auto isNear = [&](double height, double deviation) {
    const double limit = _Context.GetLimit();
    // With a limit of 10 and a deviation of 0.1, the strict test lets heights through up to about
    // 10.005. The other takes the deviation off the height first, so 10.05 is asked about as 9.95.
    return isStrict ? height * height < limit * limit + deviation : _Context.IsNearer(height - deviation);
  };
  _Context.BeginPair();
  for (int number = 0; number < mesh.GetNumberOfPieces(); number++) {
    const ZorDistanceCellTess::Piece& piece = mesh.GetPiece(number);
    // A curved piece may lead on from a point.
    const double margin = piece.Deviation > 0 ? piece.Length : 0;
    const ZorDistanceFacet lowest = face.FindLowest(mesh.GetFacet(piece), toFace);
    for (const ZorMathPoint& point : lowest.GetCorners()) {
      // The limit is read anew for each point, so a site accepted earlier narrows the test for
      // those that follow. A straight piece gets no margin, and its foot has to lie within the
      // limits.
      if (!isNear(std::abs(face.HeightOf(point)), piece.Deviation) || !face.IsUnder(point, margin)) continue;
      const ZorMathPoint own = fromFace * point;
      ZorDistancePointOnCell sites[2];
      sites[iSide] = face.MakeSite(point);
      sites[round] = ZorFindSite(cell, mesh, piece, own);
      sites[round].Point = own;
      // In both cases this is the point in the frame of the first body: the plane's own frame if
      // the plane is on side 0, else that of the curved cell.
      const ZorMathPoint& seen = iSide == 0 ? point : own;
      // A piece that deviates from its cell gives only a start for refinement; one without
      // deviation is exact and can be offered as a result at once.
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
  const ZorMathBox& box = outer.GetBody()->GetBoundingBox();
  // Brings a vertex of the inner body into the frame of the outer one, where the box and the
  // volumes are.
  const auto seen = [&](const ZorCell* cell) { return toOuter * static_cast<const ZorVertex*>(cell)->GetMathPoint(); };
  for (const ZorListPtrZorCell& domain : inner.GetDomainVertices()) {
    // A domain with even one vertex outside the box can't lie wholly inside the outer body, so the
    // costlier search for a volume is spared.
    if (!std::ranges::all_of(domain, [&](const ZorCell* cell) { return box.IsContaining(seen(cell), 0) != 0; })) continue;
    auto* const vertex = static_cast<ZorVertex*>(domain[1]);
    ZorCell* const volume = outer.FindVolumeAround(seen(vertex));
    if (!volume) continue;
    // Where the borders are nearest, if that is there.
    ZorDistancePointOnCell sites[2] = {_Context.GetBest().Sites[0], _Context.GetBest().Sites[1]};
    ZorDistancePointOnCell& own = sites[1 - iOuter];
    // The best pair so far is read here, so the pairs of borders have to be measured before. Its
    // point is used only if it lies in the same volume as the vertex; otherwise the vertex takes
    // its place.
    if (!own.Cell || outer.FindVolumeAround(toOuter * own.Point) != volume) own = ZorDistancePointOnCell::OnVertex(vertex);
    sites[iOuter] = {};
    sites[iOuter].Cell = volume;
    // Both sites are one place, each given in the frame of its own body.
    sites[iOuter].Point = toOuter * own.Point;
    // One domain inside is enough, since no distance is below 0, so the others aren't visited.
    return _Context.Keep(0, sites[0], sites[1]);
  }
}
