/*
 * Turns edges into 2D points in the parameters of their surface, and such points back into
 * parameter curves. A point set carries a vector with each point, which serves as the tangent
 * there; a vector of no length leaves the direction free. CreatePCurves cuts one long set into a
 * run for each edge and passes every run to CreatePCurve. Building an angle law along a wire and
 * copying the points held by edges stand beside this and share only the factory.
 */
#include "ZorQelTransfo2DDefineTools.h"

#include <cmath>

#include "ZorUnFoldedAeroAttributes.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroAngleLaw.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroCurveVectorialFunction.h"
#include "curves/ZorFrFCompositeCurve.h"
#include "curves/ZorQuinticInterpolation.h"
#include "system/ZorNamedErrors.h"

// In resolutions: points that near are one.
static constexpr double SamePoint = 5;

namespace {

using Points = ZorMathSetOfPointsNDWithVectors;

class Tools final : public ZorQelTransfo2DDefineTools {
 public:
  // The first journal is made here, so GetJournal has a list to give before anyone calls
  // ResetJournal.
  Tools(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration) : _Factory(iFactory), _Configuration(iConfiguration) {
    ResetJournal();
  }
  // Replaces the whole list; this object then no longer holds the one that GetJournal gave out
  // earlier.
  void ResetJournal() override { _Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_Configuration)); }
  ZorQelJournalList* GetJournal() override { return _Journal; }
  long DefineAngleLaw(const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissas, ZorBody* iWire,
                      ZorFrFCompositeCurveMapping*& oMapping, ZorLaw*& oLaw) override;
  long ExtractPointsFromEdge(ZorEdge* iEdge, Points& ioPoints) override;
  long SetEndTangents(ZorEdge* iEdge, Points& ioPoints) override;
  long CreatePCurves(const Points& iPoints, ZorRawCollint iCounts, const ZorListPtr<ZorSurface>& iSurfaces,
                     ZorListPtr<ZorPCurve>& ioCurves) override;
  long CreatePCurve(const Points& iPoints, ZorPCurve*& oCurve, ZorSurface* iSurface) override;
  long CopyArrayAttributes(const ZorBody* iFrom, const ZorBody* iTo) override;
  // The counts are not looked at; only a null object is refused.
  long AcceptPointCounts(const ZorIQelObject* iObject, ZorRawCollint) override { return iObject ? S_OK : E_FAIL; }
  long AnswerZero() override { return 0; }

 private:
  ZorHandle<ZorGeoFactory> _Factory;
  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  ZorHandle<ZorQelJournalList> _Journal;
};

// The edge on its surface, from its start to its end.
struct EdgeOnSurface {
  // Curve stays null for a null edge or one without a parameter curve, and Start and End then mean
  // nothing, so users test Curve first. The edge's limits are converted to the curve's own
  // parameter, where End may be smaller than Start.
  explicit EdgeOnSurface(const ZorEdge* iEdge) : Curve(iEdge ? iEdge->GetEdgeCurve()->GetPCurve() : nullptr) {
    if (!Curve) return;
    Start = iEdge->GetEdgeCurve()->Convert(iEdge->GetStartParam(), Curve);
    End = iEdge->GetEdgeCurve()->Convert(iEdge->GetEndParam(), Curve);
  }
  ZorPCurve* Curve;
  ZorCrvParam Start, End;
};

// Distance in the first two coordinates, which here are surface parameters and not lengths in
// space.
double Measure(const Points& iPoints, int iFirst, int iSecond) {
  const double *const first = iPoints.GetPoint(iFirst), *const second = iPoints.GetPoint(iSecond);
  return std::hypot(first[0] - second[0], first[1] - second[1]);
}

}  // namespace

long Tools::DefineAngleLaw(const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissas, ZorBody* iWire,
                           ZorFrFCompositeCurveMapping*& oMapping, ZorLaw*& oLaw) {
  oLaw = nullptr;
  // The law is only tried once the mapping exists. On E_FAIL oLaw is null, but oMapping may still
  // be set.
  oMapping = CreatePreciseCompositeCurveMapping(std::shared_ptr<const ZorFrFCompositeCurve>(CreateCompositeCurve(iWire)));
  if (oMapping) oLaw = ZorCreateAngleLaw(_Factory, iAngles, iAbscissas);
  return oLaw ? S_OK : E_FAIL;
}

// Points that the edge holds take precedence over sampling. Everything is gathered in a local set
// and appended at the end, so a failure leaves ioPoints as it was.
long Tools::ExtractPointsFromEdge(ZorEdge* iEdge, Points& ioPoints) {
  const EdgeOnSurface edge(iEdge);
  if (!edge.Curve) return E_FAIL;
  Points found(2);
  ZorMathSetOfPointsND given(3);
  ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(iEdge, given);
  for (int i = 0; i < given.GetNumberOfPoints(); i++) {
    const double* const point = given.GetPoint(i);
    ZorSurParam param;
    // A single point for which the surface gives no parameters fails the whole edge.
    if (!edge.Curve->GetSurface()->GetParam({point[0], point[1], point[2]}, param)) return E_FAIL;
    const double place[] = {param.U, param.V};
    found.AddPoint(place);
  }
  if (found.GetNumberOfPoints()) {
    // Given points get tangents at both ends; sampled ones are added without a vector.
    SetEndTangents(iEdge, found);
  } else {
    const double start = edge.Start.GetValue(), end = edge.End.GetValue(), range = std::abs(end - start);
    // The last two values scale with the range: for a range of 30 they are 1 and just under 10.
    const ZorMathAttrRepartition steps{0.1, range / 30, range / 3.001};
    ZorMathSetOfPointsND places(2), parameters(1);
    if (ZorUnFoldedAeroPCurveVectorialFunction(edge.Curve)
            .Sample({std::min(start, end), std::max(start, end)}, &steps, places, parameters) != 0)
      return E_FAIL;
    // Sampling runs from the smaller parameter to the larger. For an edge from 5 to 2 it gives 2
    // to 5, which is inverted here so that the points follow the edge.
    if (end < start) places.AutoInvert();
    for (int i = 0; i < places.GetNumberOfPoints(); i++) found.AddPoint(places.GetPoint(i));
    const int last = found.GetNumberOfPoints() - 1;
    // Drops the last point but one when it crowds the end, which itself has to stay. With points
    // at 0, 4, 8 and 8.4 on a line, 0.4 is within a tenth of 4.4, so 8 goes. At least four points
    // are needed, so three or more remain.
    if (last > 2 && Measure(found, last, last - 1) <= 0.1 * Measure(found, last, last - 2)) found.RemovePoint(last - 1);
  }
  for (int i = 0; i < found.GetNumberOfPoints(); i++) ioPoints.AddPoint(found.GetPoint(i), found.GetVector(i));
  return S_OK;
}

// Writes unit tangents to the first and last points and leaves the vectors between them alone.
// With a single point both calls hit index 0 and the tangent of the end stays.
long Tools::SetEndTangents(ZorEdge* iEdge, Points& ioPoints) {
  const EdgeOnSurface edge(iEdge);
  if (!edge.Curve || ioPoints.GetDimension() != 2 || ioPoints.GetNumberOfPoints() == 0) return E_FAIL;
  // The derivative follows the rising parameter, the tangent has to follow the edge. For an edge
  // from 5 to 2 a derivative of (2, 0) becomes (-1, 0).
  const double sense = edge.End.GetValue() < edge.Start.GetValue() ? -1 : 1;
  const auto set = [&](int index, const ZorCrvParam& param) {
    const ZorSurParam derivative = edge.Curve->EvalSurParam(param, 1);
    ZorMathVector2D tangent(derivative.U * sense, derivative.V * sense);
    tangent.Normalize();
    const double vector[] = {tangent.X, tangent.Y};
    ioPoints.SetVector(index, vector);
  };
  set(0, edge.Start);
  set(ioPoints.GetNumberOfPoints() - 1, edge.End);
  return S_OK;
}

// Counts and surfaces are numbered from 1 by edge, while points are numbered from 0 and lie run
// after run. Counts of 3, 0 and 4 use points 0 to 2 and 3 to 6, and append two curves, on surfaces
// 1 and 3.
long Tools::CreatePCurves(const Points& iPoints, ZorRawCollint iCounts, const ZorListPtr<ZorSurface>& iSurfaces,
                          ZorListPtr<ZorPCurve>& ioCurves) {
  const double resolution = _Factory->GetResolution();
  int first = 0;
  for (int edge = 1; edge <= iCounts.Size(); edge++) {
    const int end = first + iCounts[edge];
    // Catches a negative count, and counts that go beyond the points or the surfaces. Curves
    // appended for earlier edges stay in ioCurves.
    if (end < first || end > iPoints.GetNumberOfPoints() || edge > iSurfaces.Size()) return E_FAIL;
    // An edge without points adds no curve, so positions in ioCurves can fall behind edge numbers.
    if (end == first) continue;
    Points run(iPoints.GetDimension());
    for (int i = first; i < end; i++) run.AddPoint(iPoints.GetPoint(i), iPoints.GetVector(i));
    run.RemoveMultiplePoints(SamePoint * resolution);
    // The first one stays by itself; the last one takes the place of what it was dropped for.
    if (run.GetNumberOfPoints() > 1 && !std::equal(iPoints.GetPoint(end - 1), iPoints.GetPoint(end - 1) + iPoints.GetDimension(),
                                                   run.GetPoint(run.GetNumberOfPoints() - 1))) {
      run.RemovePoint(run.GetNumberOfPoints() - 1);
      // The vector comes along because the tangent of the end sits on this very point.
      run.AddPoint(iPoints.GetPoint(end - 1), iPoints.GetVector(end - 1));
    }
    ZorPCurve* curve = nullptr;
    if (CreatePCurve(run, curve, iSurfaces[edge]) != S_OK) return E_FAIL;
    ioCurves.Append(curve);
    first = end;
  }
  return S_OK;
}

long Tools::CreatePCurve(const Points& iPoints, ZorPCurve*& oCurve, ZorSurface* iSurface) {
  // Vectors shorter than this count as no direction, which also keeps the division below away from
  // zero.
  constexpr double noVector = 1e-10;
  oCurve = nullptr;
  if (!iSurface || iPoints.GetDimension() != 2 || iPoints.GetNumberOfPoints() == 0) return E_FAIL;
  ZorMathSetOfPointsND tangents(2);
  std::vector<int> kinds;
  for (int i = 0; i < iPoints.GetNumberOfPoints(); i++) {
    const double* const vector = iPoints.GetVector(i);
    const double length = std::hypot(vector[0], vector[1]);
    const bool isImposed = length >= noVector;
    // A vector (3, 4) becomes (0.6, 0.8) and is imposed; (0, 0) stays zero and is marked Free.
    // Tangents and kinds need one entry for each point, free ones included.
    const double tangent[] = {isImposed ? vector[0] / length : 0, isImposed ? vector[1] / length : 0};
    tangents.AddPoint(tangent);
    kinds.push_back(isImposed ? ZorQuinticInterpolation::Tangent : ZorQuinticInterpolation::Free);
  }
  // When ZorXHContext is thrown, oCurve is still null and the answer is E_FAIL; other exceptions
  // go on to the caller.
  try {
    const std::unique_ptr<ZorQuinticInterpolation> interpolation(
        ZorCreateCrvQuinticInterpolation(_Configuration, &iPoints.GetPoints(), nullptr, &tangents, nullptr, kinds.data(), 0));
    oCurve = interpolation ? interpolation->CreatePCurve(iSurface) : nullptr;
  } catch (const ZorXHContext&) {  // points that coincide
  }
  return oCurve ? S_OK : E_FAIL;
}

// Edges are paired by their position in the two wires. When the counts differ, or no composite
// curve can be made, nothing is copied and the answer is still S_OK; only a null body gives
// E_FAIL.
long Tools::CopyArrayAttributes(const ZorBody* iFrom, const ZorBody* iTo) {
  if (!iFrom || !iTo) return E_FAIL;
  const std::unique_ptr<ZorFrFCompositeCurve> from(CreateCompositeCurve(iFrom)), to(CreateCompositeCurve(iTo));
  if (!from || !to || from->GetNumberOfCurves() != to->GetNumberOfCurves()) return S_OK;
  for (int edge = 0; edge < from->GetNumberOfCurves(); edge++) {
    ZorMathSetOfPointsND points(3);
    ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(from->GetEdge(edge), points);
    if (points.GetNumberOfPoints()) ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(to->GetEdge(edge), points);
  }
  return S_OK;
}

ZorQelTransfo2DDefineTools* ZorCreateQelTransfo2DDefineTools(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration) {
  if (!iFactory || !iConfiguration) ZorRaise(ZorErrors::TopOpInNull);
  return new Tools(iFactory, iConfiguration);
}
