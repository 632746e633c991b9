/*
 * Makes the bodies of circles and arcs from four kinds of input: centre and point, centre and
 * radius, three points, or two points and a radius. Each CreateBasicBody checks its inputs,
 * settles a support (a plane made for the circle, or the surface of a face), turns the vertices
 * into parameters on that one surface and creates a ZorPCircle there. SetLimits then cuts the
 * circle to the wanted arc and fills _CircularData, which has to happen before CreateBody makes
 * the body from the circle. Missing input, or a circle or body that cannot be made, ends in a
 * raised error and not in a null result.
 */
#include "ZorBasicBodyCircular.h"

#include "build/ZorCircleTriRelations.h"
#include "geometry/ZorTolerance.h"
#include "math/ZorMathTransformation.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"

// The angle of a point that the circle was made through.
static double AngleOf(const ZorPCircle* iCircle, const ZorMathPoint& iPoint) {
  ZorCrvParam param;
  if (iCircle->GetParam(iPoint, param) == 0) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"Circular"});
  // The curve parameter is shifted so that the low limit falls on the start angle; a step in
  // parameter counts as the same step in angle. With a low limit of 2, a start angle of 0.5 and a
  // parameter of 3 the angle is 1.5.
  return param.GetValue() - iCircle->GetLimits().GetLow().GetValue() + iCircle->GetStartAngle();
}

// Cuts the circle by angles or by points, then describes the result in _CircularData. Angles given
// by the caller count from iFirst, or from 0 when there is none. The circle must still have the
// limits it was created with, because AngleOf reads them; hence both angles are taken before Set.
void ZorBasicBodyCircular::SetLimits(ZorPCircle* ioCircle, const ZorMathPoint* iFirst, const ZorMathPoint* iSecond) {
  const double firstAngle = iFirst ? AngleOf(ioCircle, *iFirst) : 0;
  const ZorSurParam center = ioCircle->GetCenter();
  ZorCircularData data;
  if (_LimitationType == CircularAngles) {
    double start = 0, end = Zor2PI;
    // One given value is enough: a missing start is 0 and a missing end a full turn. With a first
    // angle of 1 and only a start of 0.5, the arc runs from 1.5 to 2 pi + 1. With neither value
    // the circle stays whole from 0, whatever the first angle.
    if (_Inputs.Values[1] || _Inputs.Values[2]) {
      start = _Inputs.Values[1].value_or(0) + firstAngle;
      end = _Inputs.Values[2].value_or(Zor2PI) + firstAngle;
      if (start > end) std::swap(start, end);
    }
    ioCircle->Set(center, ioCircle->GetRadius(), start, end);
    // The data angles are relative to the first point again, because FirstDirection below is
    // turned by the first angle.
    data.StartAngle = start - firstAngle;
    data.EndAngle = end - firstAngle;
  } else {
    const double secondAngle = iSecond ? AngleOf(ioCircle, *iSecond) : Zor2PI;
    double start = firstAngle, end = secondAngle;
    if (_LimitationType == CircularDirect) {
      // The end must not lie below the start. From 5 to 1 the arc passes the origin of angles and
      // becomes 5 to 1 + 2 pi, about 7.28.
      if (start > end) end += Zor2PI;
    } else if (!iFirst && !iSecond) {
      start = 0;  // no arc was cut out: its complement is the whole circle
      end = Zor2PI;
    } else {
      // The complement starts where the direct arc ends. For points at 1 and 3 it runs from 3 to 1
      // + 2 pi, about 7.28. Equal angles give a full turn here, since the test includes equality.
      std::swap(start, end);
      if (end <= start) end += Zor2PI;
    }
    ioCircle->Set(center, ioCircle->GetRadius(), start, end);
    data.EndAngle = end - start;
  }

  const ZorSurface* support = ioCircle->GetSurface();
  ZorSurEvalLocal local;
  support->Eval(center, ZorSurEvalCommand::Point | ZorSurEvalCommand::First | ZorSurEvalCommand::Normal, local);
  const double sense = ioCircle->GetSense();
  // The surface directions at the centre are turned about the normal so that the first one follows
  // the first angle. A circle of sense -1 runs the other way, so both the angle and the second
  // direction change sign. In a plane with perpendicular U and V, sense -1 and a first angle of
  // pi/2 give -V and -U.
  const ZorMathTransformation turn(sense * firstAngle, ZorMathLine(local.Point, local.Normal));
  data.Center = local.Point;
  data.Radius = ioCircle->GetRadius();
  data.FirstDirection = turn * local.U;
  data.SecondDirection = turn * (local.V * sense);
  _CircularData = data;
}

void ZorBasicBodyCircular::CheckTopData(const ZorTopData* iTopData, const char* iBody) const {
  if (!iTopData) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a top data", iBody});
}

// Where the circle lies: a surface, with what only this circle uses of it.
struct CircleSupport {
  ZorTemporary<ZorPlane> MadePlane;  // the surface, when it was made for the circle
  ZorSurface* Surface = nullptr;
  void SetPlane(ZorGeoFactory* iFactory, const ZorMathPlane& iPlane) {
    MadePlane.reset(iFactory->CreatePlane(iPlane));
    Surface = MadePlane.get();
  }
  // The circle keeps its surface from here on.
  ZorTemporary<ZorPCircle> Carry(ZorPCircle* iCircle) {
    // With a null circle the plane stays held here, and the callers then raise.
    if (iCircle) MadePlane.reset();
    return ZorTemporary<ZorPCircle>(iCircle);
  }
};
static ZorSurParam ParamOn(const ZorMathPlane& iPlane, const ZorMathPoint& iPoint) {
  const ZorMathPoint2D param = iPlane.Project(iPoint);
  return {param.X, param.Y};
}
static double DistanceBetween(const ZorSurParam& iFirst, const ZorSurParam& iSecond) {
  // This is a distance between parameters, not in space: (0, 0) and (3, 4) are 5 apart whatever
  // the surface does between them. On a face's own surface the radius of the circle is therefore
  // counted in parameters too.
  return std::hypot(iSecond.U - iFirst.U, iSecond.V - iFirst.V);
}

ZorBody* ZorBasicBodyCircularCenterPoint::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  CheckTopData(iTopData, "The CenterPoint Circle");
  const ZorVertex* center = FirstVertex(0);
  const ZorVertex* second = FirstVertex(1);
  if (!center) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a Vertex", "The CenterPoint Circle"});
  // Either an edge or faces must give the support. When both are there, the edge wins.
  if (!second || (!_Inputs.Edges[0] && !_Inputs.Faces)) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {});
  const double resolution = _Factory->GetResolution();

  CircleSupport support;
  ZorSurParam centerParam, pointParam;
  ZorMathPoint pointOnCircle = second->GetMathPoint();
  if (_Inputs.Edges[0]) {
    // The plane holds the radius and stands across the edge.
    const ZorMathPoint origin = center->GetMathPoint();
    const ZorMathDirection tangent = FindTangent(*_Inputs.Edges[0], iTopData, center, oResultType, true).Tangent;
    const ZorMathVector radius = pointOnCircle - origin;
    const ZorMathVector across = (tangent * static_cast<double>(_Inputs.Orientation)) ^ ZorMathDirection(radius);
    // Both factors of the product have length 1, so its squared norm is the squared sine of the
    // angle between tangent and radius: 1 when they are perpendicular, 0 when the point lies along
    // the tangent. In that last case no plane is determined.
    if (radius.Norm() < resolution || across.SquareNorm() < ZorGetTolerance(_Factory).SquareSine())
      ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a second Vertex off the tangent of the Edge", "CenterPoint Circle"});
    const ZorMathPlane plane(origin, radius, across);
    support.SetPlane(_Factory, plane);
    centerParam = ParamOn(plane, origin);
    pointParam = ParamOn(plane, pointOnCircle);
  } else {
    const ZorOrientedCells<ZorFace>& faces = *_Inputs.Faces;
    ZorNormalAtVertex onSecond = FindNormal(faces, iTopData, second);
    const ZorNormalAtVertex onCenter = FindNormal(faces, iTopData, center, oResultType);
    // Parameters of two faces cannot be compared. When the second vertex was found on another
    // face, it is located again on the centre's face alone, so that both parameters belong to one
    // surface.
    if (onCenter.Face != onSecond.Face) {
      ZorOrientedCells<ZorFace> centersFace;
      centersFace.Append(onCenter.Face, 1);
      onSecond = FindNormal(centersFace, iTopData, second);
    }
    if (_Inputs.GeoType == ZorIBasicBodyFactory::GeoEuclidean) {
      if (center->GetMathPoint().DistanceTo(onCenter.Point) > resolution) ZorRaise(ZorErrors::TopOpInPtNotLyingOnShell);
      if (second->GetMathPoint().DistanceTo(onSecond.Point) > resolution) ZorRaise(ZorErrors::TopOpInCircleOutOfSupport_ERR_6777);
      // The circle lies in the plane tangent at the centre. On a curved face the second vertex may
      // stand off that plane, so its projection is used: with the plane z = 0 and a centre at the
      // origin, (3, 4, 1) gives radius 5 and the point (3, 4, 0). SetLimits needs this projected
      // point, since AngleOf raises for one that the circle does not find.
      const ZorMathPlane plane(center->GetMathPoint(), onCenter.Normal);
      support.SetPlane(_Factory, plane);
      centerParam = ParamOn(plane, center->GetMathPoint());
      pointParam = ParamOn(plane, second->GetMathPoint());
      pointOnCircle = plane.EvalPoint(pointParam.U, pointParam.V);
    } else {
      support.Surface = onCenter.Face->GetSurface();
      centerParam = onCenter.Param;
      pointParam = onSecond.Param;
      pointOnCircle = onSecond.Point;
    }
  }
  const ZorTemporary<ZorPCircle> circle =
      support.Carry(ZorPCircle::Create(support.Surface, centerParam, DistanceBetween(centerParam, pointParam)));
  if (!circle) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"circular center-point"});
  SetLimits(circle.get(), &pointOnCircle, nullptr);
  ZorBody* body = CreateBody(circle.get(), iTopData);
  if (!body) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"circular center-point"});
  return body;
}

ZorBody* ZorBasicBodyCircularCenterRadius::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  CheckTopData(iTopData, "The CenterRadius Circle");
  const ZorVertex* center = FirstVertex(0);
  if (!center) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a Vertex", "The CenterPoint Circle"});
  if ((!_Inputs.Edges[0] && !_Inputs.Faces) || !_Inputs.Values[0]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {});
  const double radius = *_Inputs.Values[0];
  // Written as a negation so that a radius that is not a number is refused as well.
  if (!(radius > 0) || !ZorIsWithinModel(_Factory, {radius}))
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a positive radius", "CenterRadius Circle"});

  CircleSupport support;
  ZorSurParam centerParam;
  const ZorMathPoint origin = center->GetMathPoint();
  if (_Inputs.Edges[0]) {
    const ZorMathDirection tangent = FindTangent(*_Inputs.Edges[0], iTopData, center, oResultType, true).Tangent;
    // The tangent serves as normal of the plane, and an orientation of -1 turns the plane over.
    const ZorMathPlane plane(origin, tangent * static_cast<double>(_Inputs.Orientation));
    support.SetPlane(_Factory, plane);
    centerParam = ParamOn(plane, origin);
  } else {
    const ZorNormalAtVertex located = FindNormal(*_Inputs.Faces, iTopData, center, oResultType);
    if (origin.DistanceTo(located.Point) > _Factory->GetResolution()) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {});
    if (_Inputs.GeoType == ZorIBasicBodyFactory::GeoEuclidean) {
      const ZorMathPlane plane(origin, located.Normal);
      support.SetPlane(_Factory, plane);
      centerParam = ParamOn(plane, located.Point);
    } else {
      support.Surface = located.Face->GetSurface();
      centerParam = located.Param;
    }
  }
  const ZorTemporary<ZorPCircle> circle = support.Carry(ZorPCircle::Create(support.Surface, centerParam, radius));
  if (!circle) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"circular center-radius"});
  // Without points the angles count from 0, and the modes that cut by points both give the whole
  // circle.
  SetLimits(circle.get(), nullptr, nullptr);
  ZorBody* body = CreateBody(circle.get(), iTopData);
  if (!body) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"circular center-radius"});
  return body;
}

ZorBody* ZorBasicBodyCircularMultiPoints::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  CheckTopData(iTopData, "The MultiPoints Circle");
  const ZorVertex* vertices[3];
  for (int rank = 0; rank < 3; rank++) vertices[rank] = FirstVertex(rank);
  if (!vertices[0]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a Vertex", "The MultiPoints Circle"});
  if (!vertices[1] || !vertices[2]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {});
  const bool isReversed = _Inputs.Orientation == -1;

  CircleSupport support;
  ZorSurParam params[3];
  ZorMathPoint points[3];
  // Faces count only for a circle on its support. Otherwise the three points alone fix the plane,
  // even when faces were given.
  if (!_Inputs.Faces || _Inputs.GeoType != ZorIBasicBodyFactory::GeoOnSupport) {
    for (int rank = 0; rank < 3; rank++) points[rank] = vertices[rank]->GetMathPoint();
    ZorMathPlane plane(points[0], points[1], points[2]);
    // Reversing the second direction mirrors the parameters, so the three points go round the
    // other way in them. Swapping the first and the last point further down turns that order back;
    // the two steps belong together.
    if (isReversed) plane.SetDirections(plane.GetFirstDirection(), -plane.GetSecondDirection());
    support.SetPlane(_Factory, plane);
    for (int rank = 0; rank < 3; rank++) params[rank] = ParamOn(plane, points[rank]);
    // No face is searched in this branch, so the result type has to be set by hand; elsewhere
    // FindNormal or FindTangent receives oResultType.
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  } else {
    ZorOrientedCells<ZorFace> firstFace;
    for (int rank = 0; rank < 3; rank++) {
      ZorNormalAtVertex located = FindNormal(*_Inputs.Faces, iTopData, vertices[rank], oResultType);
      // The face of the first vertex becomes the support for all three, and a vertex found on
      // another face is located again on it. The cell list counts from 1, so Cells[1] is the face
      // just appended.
      if (rank == 0)
        firstFace.Append(located.Face, 1);
      else if (located.Face != firstFace.Cells[1])
        located = FindNormal(firstFace, iTopData, vertices[rank]);
      points[rank] = located.Point;
      params[rank] = located.Param;
    }
    support.Surface = firstFace.Cells[1]->GetSurface();
  }
  if (isReversed) {
    std::swap(params[0], params[2]);
    std::swap(points[0], points[2]);
  }
  const ZorTemporary<ZorPCircle> circle = support.Carry(ZorPCircle::Create(support.Surface, params[0], params[1], params[2]));
  if (!circle) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"circular multi-points"});
  SetLimits(circle.get(), &points[0], &points[2]);
  ZorBody* body = CreateBody(circle.get(), iTopData);
  if (!body) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"circular multi-points"});
  return body;
}

ZorBody* ZorBasicBodyCircularPointsRadius::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  CheckTopData(iTopData, "The PointsRadius Circle");
  const ZorVertex* first = FirstVertex(0);
  const ZorVertex* second = FirstVertex(1);
  if (!first) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a Vertex", "The CenterPoint Circle"});
  if (!second || (!_Inputs.Edges[0] && !_Inputs.Faces) || !_Inputs.Values[0])
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {});
  const double resolution = _Factory->GetResolution();
  const double radius = *_Inputs.Values[0];

  CircleSupport support;
  ZorSurParam params[2];
  ZorMathPoint points[2] = {first->GetMathPoint(), second->GetMathPoint()};
  ZorMathDirection side;  // the centre lies where chord x centre direction points along it
  if (_Inputs.Edges[0]) {
    side = FindTangent(*_Inputs.Edges[0], iTopData, first, oResultType, true).Tangent;
    const ZorMathDirection chord(points[1] - points[0]);
    const ZorMathPlane plane(points[0], chord, ZorMathDirection(chord ^ side));
    support.SetPlane(_Factory, plane);
    for (int rank = 0; rank < 2; rank++) params[rank] = ParamOn(plane, points[rank]);
  } else {
    const ZorNormalAtVertex onFirst = FindNormal(*_Inputs.Faces, iTopData, first, oResultType);
    ZorNormalAtVertex onSecond = FindNormal(*_Inputs.Faces, iTopData, second);
    // Below this level the second vertex is located again on the face of the first. From this
    // level on it keeps the face found for it.
    if (onFirst.Face != onSecond.Face && LevelOf(iTopData) < ZorQelVersionLevel_Extrude_Plane_KeepSmooth) {
      ZorOrientedCells<ZorFace> firstFace;
      firstFace.Append(onFirst.Face, 1);
      onSecond = FindNormal(firstFace, iTopData, second);
    }
    side = onFirst.Normal;
    if (_Inputs.GeoType == ZorIBasicBodyFactory::GeoEuclidean) {
      if (points[0].DistanceTo(onFirst.Point) > resolution) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {});
      if (points[1].DistanceTo(onSecond.Point) > resolution) ZorRaise(ZorErrors::TopOpInCircleVertexNotOnSameSupport_ERR_6774);
      const ZorMathPlane plane(points[0], onFirst.Normal);
      support.SetPlane(_Factory, plane);
      // Both vertices are replaced by their projections onto the plane at the first one, so that
      // the points match the parameters the centres are computed from.
      for (int rank = 0; rank < 2; rank++) {
        params[rank] = ParamOn(plane, points[rank]);
        points[rank] = plane.EvalPoint(params[rank].U, params[rank].V);
      }
    } else {
      support.Surface = onFirst.Face->GetSurface();
      params[0] = onFirst.Param;
      params[1] = onSecond.Param;
      points[0] = onFirst.Point;
      points[1] = support.Surface->EvalPoint(params[1]);
    }
  }

  const std::vector<ZorSurParam> centers = ZorFindCircleCenters(params[0], params[1], radius, resolution);
  // No centre is found when the points are further apart than the diameter: 10 apart with radius
  // 4, for example. At exactly half the distance there is room for one centre only, and no choice
  // is needed below.
  if (centers.empty()) ZorRaise(ZorErrors::TopOpInCircleRadiusTooShort_ERR_6778);
  std::size_t chosen = 0;
  if (centers.size() == 2) {
    ZorSurEvalLocal local;
    support.Surface->Eval(params[0], ZorSurEvalCommand::First, local);
    // Differences of parameters become vectors in space through the first derivatives at the first
    // point. The side can then be compared with the tangent or normal, whichever way the support's
    // own directions run.
    const auto inSpace = [&](const ZorSurParam& to) { return local.U * (to.U - params[0].U) + local.V * (to.V - params[0].V); };
    const double turn = (inSpace(params[1]) ^ inSpace(centers[0])) * side;
    // The sign tells on which side of the chord the first centre lies. With the chord along x,
    // side along z and that centre towards y, turn is positive: orientation 1 keeps it and -1
    // takes the other. A turn of 0 keeps the first.
    if ((turn < 0 && _Inputs.Orientation == 1) || (turn > 0 && _Inputs.Orientation == -1)) chosen = 1;
  }
  const ZorTemporary<ZorPCircle> circle = support.Carry(ZorPCircle::Create(support.Surface, centers[chosen], radius));
  if (!circle) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"circular points-radius"});
  SetLimits(circle.get(), &points[0], &points[1]);
  ZorBody* body = CreateBody(circle.get(), iTopData);
  if (!body) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"circular points-radius"});
  return body;
}
