/*
 * Computes the spline through the points and, where there is a support, lays it on that.
 * RunOperator checks the inputs and builds a Curve, which keeps the wire together with its nodes,
 * their parameters and the curve in space. PutOnSupport projects the wire; if the outcome is
 * broken or not smooth enough, Bridge or Smooth adds nodes taken from the support and goes through
 * BuildStandard and the projection again. Such added nodes have the point number -1, which sets
 * them apart from the caller's points throughout. The software level from GetLevel decides which
 * checks and repairs take place.
 */
#include <cmath>
#include <sstream>

#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorIBasicBodyFactory.h"
#include "ZorTopSplineOperatorVq3.h"
#include "build/ZorTopWire.h"
#include "curves/ZorCleanCurve.h"
#include "curves/ZorQuinticInterpolation.h"
#include "curves/ZorWireContinuity.h"
#include "math/ZorMathCurvature.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorQelJournal.h"

namespace {

constexpr const char* catalog = "ZorTopologicalOperators";
// Any other closure except 0 closes the curve too, but may leave a corner where its ends meet.
constexpr int periodicClosure = 2;

void AddVector(ZorMathSetOfPointsND& ioSet, const ZorMathVector& iVector) { ioSet.AddPoint(ZorMathPoint() + iVector); }
ZorMathVector GetVector(const ZorMathSetOfPointsND& iSet, std::size_t iIndex) {
  const double* const coordinates = iSet.GetPoint(static_cast<int>(iIndex));
  return {coordinates[0], coordinates[1], coordinates[2]};
}

}  // namespace

int ZorTopSplineOperatorVq3::GetLevel() {
  return GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "Spline Connection curves");
}

ZorError* ZorTopSplineOperatorVq3::MakeOffSupportError(int iLevel, const ZorBody* iPoint, const ZorMathPoint& iPlace) {
  // Both errors take the same four parameters, the coordinates and the tag of the point, so just
  // the creation depends on the level. The cast gives the two branches a common type.
  ZorError* const error =
      iLevel < ZorQelVersionLevel_Spline_Error_NLS
          ? static_cast<ZorError*>(new ZorGeometricObjectsInputError(131101, "PointNotOnSurface", "ZorGeometricObjectsErrors"))
          : new ZorTopOpInError(7042, "TopOpInPtNotLyingOnShell_ERR_7042", catalog);
  // The parameters are bare pointers into these strings, which therefore have to live until
  // SetParameters has been called.
  std::string texts[3];
  const char* parameters[4];
  const double coordinates[] = {iPlace.X, iPlace.Y, iPlace.Z};
  for (std::size_t i = 0; i < 3; i++) {
    std::ostringstream text;
    text << coordinates[i];
    texts[i] = text.str();
    parameters[i] = texts[i].c_str();
  }
  const std::string tag = std::to_string(iPoint->GetPersistentTag());
  parameters[3] = tag.c_str();
  error->SetParameters(4, parameters);
  return error;
}

ZorMathPoint ZorTopSplineOperatorVq3::GetPoint(std::size_t iPoint) const {
  // Stays null if the body has no vertex, and is then refused with the same error as a place
  // outside the model.
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(_Points[iPoint], vertex);
  if (!vertex || !ZorIsWithinModel(GetFactory(), vertex->GetMathPoint()))
    ZorRaise(ZorErrors::TopOpInSplineInvalidConfusedBodies_ERR_6751);
  return vertex->GetMathPoint();
}

// A closed spline goes back to its first point, unless the last one lies there already.
bool ZorTopSplineOperatorVq3::NeedsClosingPoint() {
  int closure = 0;
  GetClosure(closure);
  // The same body at both ends is recognised by its pointer, without measuring. Two different
  // bodies count as one place within the resolution: at 0.001, a last point 0.0005 away from the
  // first needs no closing point.
  return closure != 0 && _Points.front() != _Points.back() &&
         GetPoint(0).DistanceTo(GetPoint(_Points.size() - 1)) > GetFactory()->GetResolution();
}

// The places that the curve meets. A smoothly closed one can begin anywhere, and has its vertex there.
std::vector<ZorTopSplineOperatorVq3::Node> ZorTopSplineOperatorVq3::OrderPoints() {
  int closure = 0;
  GetClosure(closure);
  std::vector<Node> nodes;
  for (int point = 0; point < GetNbPoints(); point++) nodes.push_back({GetPoint(static_cast<std::size_t>(point)), point});
  if (NeedsClosingPoint()) nodes.push_back(nodes.front());
  if (closure == periodicClosure && _ClosingPoint > 0) {
    // The last node repeats the first place, so it is dropped before the turn and added anew after
    // it. A B C D A with closing point 2 becomes A B C D, then C D A B, then C D A B C. The
    // remainder covers a closing point that names the dropped node: 4 of 4 nodes is 0, and the
    // order stays as it was.
    nodes.pop_back();
    std::ranges::rotate(nodes, nodes.begin() + _ClosingPoint % static_cast<int>(nodes.size()));
    nodes.push_back(nodes.front());
  }
  // Below this level, near points go on to the interpolation, and are looked for only if that
  // fails.
  if (GetLevel() >= ZorQelVersionLevel_Spline_NearPoints) RequireApart(nodes);
  return nodes;
}

// Compares neighbours along the curve only, so a curve may come back to an earlier place. The
// number in the message is the position, counted from 1, of the first node of the pair.
void ZorTopSplineOperatorVq3::RequireApart(const std::vector<Node>& iNodes) const {
  for (std::size_t i = 1; i < iNodes.size(); i++)
    if (iNodes[i].Place.DistanceTo(iNodes[i - 1].Place) <= GetFactory()->GetResolution())
      ZorRaise(ZorErrors::TopOpInSplineInvalidConfusedBodies_ERR_6752, std::to_string(i).c_str());
}

// Where the support is one surface, all points have to lie on it and imposed tangents in its tangent planes.
void ZorTopSplineOperatorVq3::CheckAgainstSupport(const ZorBody* iSupport) {
  constexpr double largestLoss = 0.001;  // of a tangent's length
  const ZorSplineSupport support(iSupport);
  // A support without one common surface has no single tangent plane to test; its points are left
  // to the projection.
  if (!support.Surface) return;
  for (std::size_t point = 0; point < _Points.size(); point++) {
    const ZorMathPoint place = GetPoint(point);
    ZorSurParam foot;
    if (support.GetDistance(place, foot) > GetFactory()->GetResolution())
      MakeOffSupportError(GetLevel(), _Points[point], place)->Throw();
    ZorMathDirection normal;
    if (GetImposition(point) == None || _Tangents.empty() || !support.Surface->GetNormal(foot, normal)) continue;
    const ZorMathVector& tangent = _Tangents[point];
    // The loss is the length that the tangent loses when it is flattened into the tangent plane.
    // For a tangent of length 1 it is 1 - cos of the lean: 2 degrees lose 0.0006 and pass, 3
    // degrees lose 0.0014 and are refused.
    if (tangent.Norm() - (tangent - normal * (tangent * normal)).Norm() > largestLoss)
      ZorRaise(ZorErrors::TopOpInSplineInvalidTangentNotInTangentPlane_ERR_6750);
  }
}

// Interpolates a curve through the nodes and makes a wire of it. Nodes added by Smooth and Bridge
// are left free, while those of the caller's points carry the imposed tangents and curvatures.
ZorTopSplineOperatorVq3::Curve ZorTopSplineOperatorVq3::BuildStandard(const std::vector<Node>& iNodes) {
  ZorGeoFactory* const factory = GetFactory();
  ZorMathSetOfPointsND points(3), tangents(3), seconds(3);
  std::vector<int> kinds, keepsTangentNorm, keepsCurvatureNorm;
  for (const Node& node : iNodes) {
    const auto point = static_cast<std::size_t>(node.Point);
    // The test for a negative number has to come first: cast to size_t, -1 is a huge index that
    // GetImposition and the arrays must not see.
    const int code = node.Point < 0 || _Tangents.empty() ? None : GetImposition(point);
    const ZorMathVector tangent = code == None ? ZorMathVector() : _Tangents[point];
    // Codes above TangentVector ask for a curvature. Without curvatures in the input, such a node
    // is held by its tangent alone.
    const bool hasCurvature = code > TangentVector && !_Curvatures.empty();
    if (!ZorIsWithinModel(factory, tangent) || (hasCurvature && !ZorIsWithinModel(factory, _Curvatures[point])))
      ZorRaise(ZorErrors::TopOpInInvalidOperator, "a tangent or curvature is longer than the model, or no number");
    points.AddPoint(node.Place);
    // A zero vector fills the place of what isn't imposed, so that index i means the same node in
    // each of the sets and lists.
    AddVector(tangents, tangent);
    AddVector(seconds, hasCurvature ? ComputeSecondDerivativeFromCurvature(_Curvatures[point], tangent) : ZorMathVector());
    kinds.push_back(hasCurvature   ? ZorQuinticInterpolation::TangentAndCurvature
                    : code == None ? ZorQuinticInterpolation::Free
                                   : ZorQuinticInterpolation::Tangent);
    // From TangentVector upwards the length of the tangent counts as well as its direction; the
    // length of the curvature counts for CurvatureVector alone.
    keepsTangentNorm.push_back(code >= TangentVector);
    keepsCurvatureNorm.push_back(code == CurvatureVector);
  }
  // Declared after the sets and lists whose addresses it is given, and so destroyed before them.
  const std::unique_ptr<ZorQuinticInterpolation> interpolation(
      (_IsStable ? OldDeprecatedZorCreateCrvQuinticInterpolation : OldDeprecatedCreateCrvQuinticInterpolation)(
          factory, &points, nullptr, &tangents, &seconds, kinds.data(), 1));
  interpolation->SetTangentNorms(keepsTangentNorm.data());
  interpolation->SetCurvatureNorms(keepsCurvatureNorm.data());
  int closure = 0;
  GetClosure(closure);
  if (closure == periodicClosure && !interpolation->SetPeriodic()) ZorRaise(ZorErrors::TopOpInNull);
  // If no two nodes are too near, RequireApart returns and the error of the interpolation itself
  // goes on to the caller.
  try {
    interpolation->Run();
  } catch (ZorXHContext&) {
    RequireApart(iNodes);  // the likeliest reason
    throw;
  }

  Curve built;
  built.Nodes = iNodes;
  built.Params = interpolation->GetParameters();
  // Sized by the caller's points and not by the nodes, so added nodes leave no trace in the
  // computed values.
  built.Tangents.resize(_Points.size());
  built.Curvatures.resize(_Points.size());
  double vertex = built.Params.front();
  // Runs backwards so that the first node has the last word. In a closed curve with the points 0 1
  // 2 0, the values of the final node are overwritten by those of the first, and a vertex at point
  // 0 lies at the start of the curve.
  for (std::size_t i = iNodes.size(); i-- > 0;) {
    if (iNodes[i].Point < 0) continue;
    const auto point = static_cast<std::size_t>(iNodes[i].Point);
    if (iNodes[i].Point == _ClosingPoint) vertex = built.Params[i];
    const ZorMathVector tangent = GetVector(interpolation->GetTangents(), i);
    built.Tangents[point] = tangent;
    built.Curvatures[point] = ComputeCurvatureFromSecondDerivative(GetVector(interpolation->GetSecondDerivatives(), i), tangent,
                                                                   ZorGetTolerance(factory));
  }

  // Released from its ZorTemporary only at the end, after the wire has been built, so an error on
  // the way doesn't leave the curve behind.
  ZorTemporary<ZorCurve> curve(interpolation->CreateCurve(factory));
  const ZorCrvLimits limits = curve->GetLimits();
  // One piece as a rule. With parameters from 0 to 10 and the closing point at 4, the split below
  // gives 4 to 10 and then 0 to 4: the wire begins and ends at the closing point, and its inner
  // vertex falls on the corner.
  std::vector<ZorLimitedCurve> curves{{curve.get(), limits}};
  // A curve with a corner where it closes has a vertex there too.
  if (closure != 0 && closure != periodicClosure && vertex > built.Params.front() && vertex < built.Params.back())
    curves = {{curve.get(), {curve->CreateParam(vertex), limits.GetHigh()}},
              {curve.get(), {limits.GetLow(), curve->CreateParam(vertex)}}};
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(factory, &silent, curves));
  wire->SetClosed(closure != 0);
  wire->Run();
  built.Wire.reset(wire->GetResult());
  built.InSpace = curve.release();  // the wire keeps it
  return built;
}

// Only the wire comes from this way. The Curve in RunOperator keeps no nodes and no InSpace, so
// PutOnSupport tests InSpace before it calls Bridge or Smooth, which need both.
ZorTemporary<ZorBody> ZorTopSplineOperatorVq3::BuildWilsonFowler() {
  const ZorIBasicBodyFactory_var bodies = GetFactory();
  ZorListPtrZorBody points;
  for (ZorBody* point : _Points) points.Append(point);
  ZorTopData silent = GetTopData()->GetSilentCopy();
  return ZorTemporary<ZorBody>(bodies->CreateBasicBody(&silent, ZorIBasicBodyFactory::TypeSpline,
                                                       ZorIBasicBodyFactory::SubTypeWilsonFohler, &points, nullptr, nullptr,
                                                       ZorIBasicBodyFactory::GeoEuclidean, nullptr));
}

// A curve that hovers over the support loses its smoothness when it is laid down where the support bends differently. Held down
// by more points of the support it keeps it.
void ZorTopSplineOperatorVq3::Smooth(Curve& ioCurve, ZorProjectedSpline& ioProjected, ZorBody* iSupport) {
  constexpr int mostRounds = 8;
  // Distances up to this count as lying on the projection: 0.01 at a resolution of 0.001.
  const double near = 10 * GetFactory()->GetResolution();
  const ZorTopData silent = GetTopData()->GetSilentCopy();
  for (int round = 0; round < mostRounds; round++) {
    // Measures against the wire already projected and not against the support, so the distance
    // tells how far laying down moved the curve.
    const auto findBelow = [&](double param) {
      return ZorFindNearestOnBody(ioProjected.Body.get(), ioCurve.InSpace->EvalPoint(param));
    };
    std::vector<Node> nodes{ioCurve.Nodes.front()};
    for (std::size_t i = 1; i < ioCurve.Nodes.size(); i++) {
      const double from = ioCurve.Params[i - 1], length = ioCurve.Params[i] - from;
      // A span is probed at its quarters, but gets at most one new node, below its middle. For a
      // span from 0 to 8, distances of 0.002, 0.004 and 0.03 at 2, 4 and 6 exceed 0.01 once, and
      // the place below 4 is added.
      const ZorBodyPlace middle = findBelow(from + length / 2);
      if (std::max({findBelow(from + length / 4).Distance, middle.Distance, findBelow(from + length * 3 / 4).Distance}) > near)
        nodes.push_back({middle.Point, -1});
      nodes.push_back(ioCurve.Nodes[i]);
    }
    // No node was added, so the curve already follows its projection closely enough.
    if (nodes.size() == ioCurve.Nodes.size()) return;
    try {
      Curve curve = BuildStandard(nodes);
      ZorProjectedSpline projected = ZorProjectSpline(silent, curve.Wire.get(), _Points, iSupport);
      // Curve and projection are replaced together, and only by a whole projection. A round that
      // fails leaves the pair of the round before it.
      if (!projected.IsWhole()) return;
      ioProjected = std::move(projected);
      ioCurve = std::move(curve);
    } catch (ZorXHContext&) {
      return;  // what there is will do
    }
  }
}

// A way through a solid can lie nearest to one side of it, then to another one that doesn't meet it there. Held near the skin by
// points between it often finds the way round.
void ZorTopSplineOperatorVq3::Bridge(Curve& ioCurve, ZorProjectedSpline& ioProjected, ZorBody* iSupport) {
  constexpr int mostRounds = 4;
  const double near = 10 * GetFactory()->GetResolution();
  const ZorTopData silent = GetTopData()->GetSilentCopy();
  // Copies, because ioCurve has to stay as it was unless a whole projection is found.
  std::vector<Node> nodes = ioCurve.Nodes;
  std::vector<double> params = ioCurve.Params;
  const ZorCurve* inSpace = ioCurve.InSpace;
  Curve curve;
  for (int round = 0; round < mostRounds; round++) {
    std::vector<Node> held{nodes.front()};
    for (std::size_t i = 1; i < nodes.size(); i++) {
      const ZorBodyPlace below = ZorFindNearestOnBody(iSupport, inSpace->EvalPoint((params[i - 1] + params[i]) / 2));
      // A place too near to either end of the span would be refused as confused with that node.
      // With a limit of 0.01, a place 2 below the curve but 0.005 from a node adds nothing.
      const double gap = std::min(below.Point.DistanceTo(nodes[i - 1].Place), below.Point.DistanceTo(nodes[i].Place));
      if (below.Distance > near && gap > near) held.push_back({below.Point, -1});
      held.push_back(nodes[i]);
    }
    // With nothing to add, a new round would build the same curve again, so the broken projection
    // is kept.
    if (held.size() == nodes.size()) return;
    try {
      curve = BuildStandard(held);
      ZorProjectedSpline projected = ZorProjectSpline(silent, curve.Wire.get(), _Points, iSupport);
      if (projected.IsWhole()) {
        ioProjected = std::move(projected);
        ioCurve = std::move(curve);
        return;
      }
    } catch (ZorXHContext&) {
      return;  // what there is will do
    }
    // Unlike in Smooth, an attempt that is still broken serves as the start of the next round, so
    // the held points pile up until the way closes or the rounds run out.
    nodes = curve.Nodes;
    params = curve.Params;
    // Points to the curve that the wire in curve keeps. It is read before curve is replaced in the
    // next round, and has to be renewed after each replacement.
    inSpace = curve.InSpace;
  }
}

ZorTemporary<ZorBody> ZorTopSplineOperatorVq3::PutOnSupport(Curve& ioCurve, ZorBody* iSupport) {
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const int level = GetLevel();
  ZorProjectedSpline projected = level < ZorQelVersionLevel_ProjectWithInit
                                     ? ZorProjectSplineInPieces(silent, ioCurve.Wire.get(), _Points, iSupport,
                                                                level >= ZorQelVersionLevel_Spline_KeepConnectionCurve)
                                     : ZorProjectSpline(silent, ioCurve.Wire.get(), _Points, iSupport);
  // Nothing was projected. The first point found off the support is named in the error; if they
  // all lie on it, the cause is unknown and a general internal error is raised.
  if (!projected.Body) {
    for (ZorBody* point : _Points)
      if (const ZorMathPoint& place = point->GetCells<ZorVertex>()[1]->GetMathPoint();
          !ZorFindNearestOnBody(iSupport, place, GetFactory()->GetResolution()).Cell)
        MakeOffSupportError(level, point, place)->Throw();
    ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
  }
  // A skin without borders has no end at which the wire could stop.
  if (level >= ZorQelVersionLevel_Clean_SplineOnSupport && ioCurve.InSpace && projected.Missed.Size() == 0 &&
      !projected.IsWhole() && iSupport->GetNumberOfDomains() == 1 && iSupport->GetDomain(1)->IsClosed())
    Bridge(ioCurve, projected, iSupport);
  // Defined and used after Bridge, so that the warnings describe the projection that is kept. They
  // don't stop the computation: a body that misses points or is in several pieces is still
  // returned.
  const auto warn = [&](const char* key, const ZorListPtrZorBody& bodies) {
    const auto diagnosis = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(key, catalog));
    diagnosis->SetLocation(bodies, ZorListPtrZorBody(iSupport), 0);
    AppendWarning(diagnosis);
  };
  if (projected.Missed.Size() > 0) warn("TopOpInPtNotLyingOnShell_ERR_7042", projected.Missed);
  if (projected.Body->GetNumberOfDomains() > 1) {
    ZorListPtrZorBody points;
    for (ZorBody* point : _Points) points.Append(point);
    warn("TopOpInNonConnectedBody", points);
  }
  // The steps below need a single whole wire. The explicit move is needed because a member of a
  // local variable isn't moved by a plain return.
  if (level < ZorQelVersionLevel_Clean_SplineOnSupport || !projected.IsWhole()) return std::move(projected.Body);

  // Measured before Smooth, which can replace the projected body. Where the wire crosses a sharp
  // edge the kink comes from the support, and more points wouldn't remove it.
  const std::unique_ptr<ZorTopWireContinuity> continuity(ZorCreateTopWireContinuity(GetFactory(), &silent, projected.Body.get()));
  continuity->Run();
  if (ioCurve.InSpace && continuity->GetLowestContinuity() < 2 && !projected.CrossesSharpEdge)
    Smooth(ioCurve, projected, iSupport);
  // Created only now, since it has to work on the body that Smooth leaves.
  const std::unique_ptr<ZorTopCleanCrvOperator> cleaning(
      ZorCreateTopCleanCrvOperator(GetFactory(), &silent, projected.Body.get()));
  cleaning->SetSupport(iSupport);
  cleaning->KeepVertices(ZorListPtr<ZorVertex>(projected.Body->GetCells<ZorVertex>()[1]));  // where a closed one begins
  cleaning->Run();
  // If there was nothing to clean, the operator can hand back the body it was given, which must
  // then stay owned as it is.
  if (cleaning->GetResult() != projected.Body.get()) projected.Body.reset(cleaning->GetResult());
  return std::move(projected.Body);
}

int ZorTopSplineOperatorVq3::RunOperator() {
  if (!GetFactory()) return 99;
  // Forgotten before the work starts, so a failed run doesn't show tangents, curvatures or a body
  // from an earlier one.
  ForgetComputed();
  SetResult(nullptr);
  ZorBody* support = nullptr;
  int closure = 0;
  GetSupport(support);
  GetClosure(closure);

  Curve curve;
  if (_Mode == 0) {
    // Comes before the interpolation, so a point or tangent off the support is reported before a
    // curve is built.
    CheckAgainstSupport(support);
    curve = BuildStandard(OrderPoints());
    // Names the closing node by its position: 4 for four points with a closing point added, 3 if
    // the fourth lies on the first already. OrderPoints takes the remainder, so both keep the
    // order of the points in a later run. Set after BuildStandard and before PutOnSupport, whose
    // rebuilds read it.
    if (closure != 0 && _ClosingPoint < 1) _ClosingPoint = GetNbPoints() - (NeedsClosingPoint() ? 0 : 1);
  } else {
    curve.Wire = BuildWilsonFowler();
  }
  SetResult((support ? PutOnSupport(curve, support) : std::move(curve.Wire)).release());
  // Taken only after PutOnSupport, because Smooth and Bridge may have replaced the curve; the
  // values then belong to the last one accepted.
  _ComputedTangents = std::move(curve.Tangents);
  _ComputedCurvatures = std::move(curve.Curvatures);

  if (ZorQelJournalList* const journal = GetJournal()) {
    if (support)
      ZorReportSplineOnSupport(_Result, support, GetLevel() < ZorQelVersionLevel_SupportSpline_JournalOK, journal);
    else
      ZorTopBasicTools::ReportBodyCreation(_Result, journal);
    // Follows the reports on the cells of the result, and links each input point to the body as a
    // whole.
    for (ZorBody* point : _Points) journal->ReportCopy(ZorQelJournal::Copy, point, _Result);
  }
  return 0;
}
