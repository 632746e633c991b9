/*
 * Builds planar bodies from several kinds of input: points, an equation, an offset from a planar
 * face, curves, or combinations of edges, faces and vertices. Each CreateBasicBody reduces its
 * _Inputs to a ZorMathPlane and passes it to ComputePlane, which applies the imposed side, creates
 * the surface and body, and stores the normal that GetNormale later returns. Many steps branch on
 * LevelOf, so changing one branch changes the geometry or the refusals at those levels only. In
 * the cell lists, positions start at 1 while Orientations starts at 0, so Cells[1] goes with
 * Orientations[0].
 */
#include "ZorBasicBodyPlanar.h"

#include "curves/ZorCurveAffineSupport.h"
#include "curves/ZorCurveToCanonic.h"
#include "geometry/ZorTolerance.h"
#include "math/ZorMathTransformation.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"

// Raises until ComputePlane has run to its end, because _Built is empty before that. The value is
// the normal after any reversal towards _Imposed, not the one the inputs first gave.
ZorMathVector ZorBasicBodyPlanar::GetNormale() const {
  if (!_Built) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"basic"});
  return *_Built;
}

ZorBody* ZorBasicBodyPlanar::ComputePlane(ZorTopData* iTopData, ZorMathPlane iPlane) {
  ZorMathDirection normal = iPlane.GetNormal();
  // A negative scalar product means the plane faces away from the imposed direction: normal
  // (0,0,1) with _Imposed (0,0,-1) gives -1 and is reversed. The plane is then rebuilt from its
  // origin and normal alone, so the in-plane directions of the caller are not passed on. A product
  // of exactly 0 leaves the plane as it is.
  if (_Imposed && normal * *_Imposed < 0) {
    normal = -normal;
    iPlane = ZorMathPlane(iPlane.GetOrigin(), normal);
  }
  const ZorTemporary<ZorPlane> surface(_Factory->CreatePlane(iPlane));
  if (!surface) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"Planar Curve"});
  ZorBody* body = CreateBody(surface.get(), iTopData);
  // Stored after CreateBody, so that a raise on the way does not record a normal for a body that
  // was not made.
  _Built = normal;
  return body;
}

// Gives the direction of an edge as it runs in its list, or nullopt if the edge's curve is not
// recognised as a line. Callers use nullopt to tell a curved edge from a straight one, so it is
// not an error by itself.
std::optional<ZorMathDirection> ZorBasicBodyPlanar::GetOrientedDirection(ZorTopData* iTopData, const ZorEdge* iEdge,
                                                                         short iOrientation) const {
  if (!iEdge || !iTopData) {
    ZorQelnull();
    return std::nullopt;
  }
  short onCurve = 1;
  ZorEdgeCurve* edgeCurve = iEdge->GetEdgeCurve(&onCurve);
  const std::unique_ptr<ZorCurveToCanonic> recognition(
      ZorCreateCurveToCanonic(_Factory, iTopData->GetSoftwareConfiguration(), edgeCurve, iEdge->GetLimits(), nullptr, 0));
  if (!recognition) return std::nullopt;
  ZorCurve* canonic = nullptr;
  ZorCrvLimits limits;
  recognition->GetResult(canonic, limits);
  const auto* line = dynamic_cast<const ZorLine*>(canonic);
  // Both signs count: an edge that runs against its curve (-1) and is also reversed in the list
  // (-1) gets 1, the line's own direction. The direction is held by value because line points into
  // canonic, which may be removed just below.
  const auto direction =
      line ? std::optional<ZorMathDirection>(line->GetMathLine().GetDirection() * static_cast<double>(onCurve * iOrientation))
           : std::nullopt;
  // The recognition may hand back the edge's own curve, or one that the edge's curve reports an
  // orientation for. Those stay in the factory; only a separate canonic curve is removed.
  if (canonic && edgeCurve->GetOrientation(canonic) == 0 && canonic != edgeCurve) _Factory->Remove(canonic, 0);
  return direction;
}

// Passes a plane through three vertices, with the first as origin and the vectors to the other two
// as in-plane directions.
ZorBody* ZorBasicBodyPlanarMultiPoints::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  if (!iTopData) {
    ZorQelnull();
    return nullptr;
  }
  if (!_Inputs.Vertices[0]) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"at least 3 Vertices", "MultiPoints Plane"});
  }
  const ZorVertex* vertices[3];
  // The vertices come either one from each of the three lists or, if one of those is missing, all
  // from the first list at positions 1, 2 and 3. The two ways are not mixed: with lists 0 and 1
  // filled but not 2, list 1 is ignored.
  const bool oneOfEach = FirstVertex(0) && FirstVertex(1) && FirstVertex(2);
  for (int rank = 0; rank < 3; rank++) {
    vertices[rank] = oneOfEach ? FirstVertex(rank) : _Inputs.Vertices[0]->GetOrNull(rank + 1);
    if (!vertices[rank]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"at least 3 Vertices", "MultiPoints Plane"});
  }
  const ZorMathPoint origin = vertices[0]->GetMathPoint();
  const ZorMathVector toSecond = vertices[1]->GetMathPoint() - origin, toThird = vertices[2]->GetMathPoint() - origin;
  const ZorTolerance& tolerance = ZorGetTolerance(_Factory);
  const int level = LevelOf(iTopData, "CreateBodyPlanar");
  // A second or third point that coincides with the origin gives no direction. Lower levels skip
  // this test.
  if (level >= ZorQelVersionLevel_CreateBodyPlanar &&
      (toSecond.Norm() < tolerance.Length() || toThird.Norm() < tolerance.Length()))
    ZorRaise(ZorErrors::TopOpInBasicBodyPlanar_ERR_6822);
  // The norm of the cross product is the product of both lengths and the sine of their angle, an
  // area, hence the squared length as bound. Points (0,0,0), (1,0,0) and (2,0,0) give 0 and are
  // refused, although both vectors are long enough to pass the test above.
  if (level >= ZorQelVersionLevel_Transfo_OffsetSurface && (toSecond ^ toThird).Norm() < tolerance.SquareLength())
    ZorRaise(ZorErrors::TopOpInBasicBodyPlanar_ERR_6828);
  return ComputePlane(iTopData, ZorMathPlane(origin, Oriented(toSecond), ZorMathDirection(toThird)));
}

ZorBody* ZorBasicBodyPlanarMeanOfPoints::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  if (!_Inputs.Vertices[0] || _Inputs.Vertices[0]->Size() < 3) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"at least 3 Vertices", "MeanOfPoints Plane"});
  }
  ZorMathSetOfPoints points;
  for (const ZorVertex* vertex : *_Inputs.Vertices[0]) points.push_back(PointOf(vertex));
  ZorMathPoint origin;
  ZorMathDirection directions[3];
  // The points have to span exactly two dimensions within the resolution. Points that coincide,
  // lie on one line or fill space give another dimension and are refused, so directions[0] and
  // directions[1] are both meaningful afterwards.
  if (points.GetAffineSpace(origin, directions, _Factory->GetResolution()) != 2)
    ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"planar"});
  return ComputePlane(iTopData, ZorMathPlane(origin, directions[0], directions[1]));
}

// Takes four values a, b, c and d, with (a, b, c) as normal direction and d as constant. All four
// must be present before any is read.
ZorBody* ZorBasicBodyPlanarEquation::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  if (!iTopData) {
    ZorQelnull();
    return nullptr;
  }
  for (const auto& value : _Inputs.Values)
    if (!value) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"4 (ZorLength) coefficients", "The Plane with Equation"});
  const ZorMathVector coefficients(*_Inputs.Values[0], *_Inputs.Values[1], *_Inputs.Values[2]);
  const double constant = *_Inputs.Values[3];
  const double square = coefficients.SquareNorm();
  const bool isNearest = LevelOf(iTopData, "Planar_Equation") >= ZorQelVersionLevel_Planar_Equation;
  // The square is a divisor below, and a null vector has no direction. Newer levels refuse nearly
  // null coefficients as well, older ones only an exact zero.
  if (isNearest ? square < ZorGetTolerance(_Factory).SquareSine() : square == 0)
    ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"the Plane with Equation"});
  const ZorMathDirection normal(coefficients);
  // Before, the constant was taken for a distance along the unit normal.
  const ZorMathPoint origin = ZorMathPoint() + (isNearest ? coefficients * (constant / square) : normal * constant);
  // With coefficients (0,0,2) and constant 6, square is 4 and the newer origin is (0,0,2) * 6/4 =
  // (0,0,3), which satisfies 2z = 6. The older formula gives (0,0,6). Both agree when the
  // coefficients have unit length.
  return ComputePlane(iTopData, ZorMathPlane(origin, Oriented(normal)));
}

// Finds the plane parallel to the first face of the list, at a given offset or through a given
// vertex. The face must be carried by a ZorPlane, looked up through GetBaseSurface. If both an
// offset value and a vertex are given, the value wins.
ZorMathPlane ZorBasicBodyPlanarOffset::ComputeOffset(int iLevel, ZorIBasicBodyResultType* oResultType) const {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  // The tests below go on to use what they have just checked, so this has to raise and must not
  // return to them.
  const auto refuse = [&](const char* needed, const char* plane) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {needed, plane});
  };
  if (!_Inputs.Faces && !(_Inputs.Vertices[0] && _Inputs.Values[0]))
    refuse("a Face and a vertex or an offset value", "The Offset Plane");
  if (!_Inputs.Faces || _Inputs.Faces->Cells.Size() == 0 || !_Inputs.Faces->Cells[1]) refuse("at least a plane", "Offset Plane");
  const ZorFace* face = _Inputs.Faces->Cells[1];
  short onSurface = 1;
  const ZorSurface* surface = face->GetSurface(&onSurface);
  if (!surface) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20018, {});
  const auto* carrier = dynamic_cast<const ZorPlane*>(surface->GetBaseSurface());
  if (!carrier) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a ZorPlaneType", "Offset Plane"});
  const ZorMathPlane plane = carrier->GetMathPlane();
  // The face looks against its plane's normal when exactly one of the two signs is -1; two
  // reversals cancel out.
  const bool isOpposite = onSurface * _Inputs.Faces->Orientations[0] == -1;

  // The distance is measured along the plane's normal, so an offset value meant along the face
  // changes sign on an opposite face: 5 becomes -5. A vertex needs no such change, since its
  // projection on the normal is already signed: for the plane z = 0, the vertex (1,2,7) gives 7.
  double distance;
  if (_Inputs.Values[0])
    distance = isOpposite ? -*_Inputs.Values[0] : *_Inputs.Values[0];
  else if (_Inputs.Vertices[0])
    distance = (PointOf(FirstVertex(0)) - plane.GetOrigin()) * plane.GetNormal();
  else
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a plane and (a vertex or an offset value) ", "Offset Plane"});

  ZorMathDirection first = Oriented(plane.GetFirstDirection());
  // Reversing one of the two in-plane directions reverses their cross product, which turns the
  // resulting plane to the side of the face. Below level 3 the carrier's side is kept.
  if (iLevel >= 3 && isOpposite) first = -first;
  return ZorMathPlane(plane.GetOrigin() + plane.GetNormal() * distance, first, plane.GetSecondDirection());
}

ZorBody* ZorBasicBodyPlanarOffset::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  const int level = LevelOf(iTopData, "AnyCreateBasicBody");
  ZorMathPlane plane = ComputeOffset(level, oResultType);
  // ComputeOffset has to come first: it refuses a missing or empty face list, which is read here
  // without a further test.
  const ZorFace* face = _Inputs.Faces->Cells[1];
  if (level >= ZorQelVersionLevel_Extrude_ByCircle_Cone_UParam && !face->GetLimits()->IsContaining(ZorSurParam())) {
    // The plane's origin lies outside the face: take one that lies over it.
    const ZorMathPoint2D inside = plane.Project(face->GetSurface()->EvalPoint(face->GetInsideParam()));
    // The point inside the face is projected on the offset plane and evaluated back from its two
    // coordinates. The origin therefore slides within the plane, and the offset does not change.
    const ZorMathPoint origin = plane.EvalPoint(inside.X, inside.Y);
    // Newer levels move the origin only if the new one stays within the large length of the
    // space's origin; otherwise the first one is kept. Older levels move it in either case.
    if (level < ZorQelVersionLevel_Transfo_OffsetSurface ||
        origin.DistanceTo(ZorMathPoint()) < ZorGetTolerance(_Factory).LargeLength())
      plane = ZorMathPlane(origin, plane.GetFirstDirection(), plane.GetSecondDirection());
  }
  return ComputePlane(iTopData, plane);
}

// Makes its own ZorTopData from the configuration and the journal. Unlike the other overload, it
// leaves the origin where ComputeOffset put it, even when that lies outside the face.
ZorBody* ZorBasicBodyPlanarOffset::CreateBasicBody(ZorQelJournalList* iJournal, ZorIBasicBodyResultType* oResultType) {
  ZorTopData topData(_Configuration, iJournal);
  return ComputePlane(&topData, ComputeOffset(LevelOf(&topData, "PlaneOffset"), oResultType));
}

// Finds the plane that contains all edges of the first list, taken together as a set of oriented
// curves.
ZorBody* ZorBasicBodyPlanarCurve::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  if (!_Inputs.Edges[0]) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"an Edge", "The Plane based on an Edge"});
  }
  // Before, the plane followed the parametrisation of the curves.
  const bool followsWire = LevelOf(iTopData, "AnyCreateBasicBody") >= 6;
  std::vector<ZorLimitedCurve> curves;
  for (int position = 1; position <= _Inputs.Edges[0]->Cells.Size(); position++) {
    const ZorDirectedEdge edge{_Inputs.Edges[0]->Cells[position],
                               _Inputs.Edges[0]->Orientations[static_cast<std::size_t>(position) - 1]};
    if (!edge.Edge) continue;
    curves.push_back(edge.GetCurve());
    // At older levels the orientation from the list is overridden, so reversing an edge in the
    // wire has no effect on what is passed to ZorFindAffineSupport.
    if (!followsWire) curves.back().Orientation = 1;
  }
  if (curves.empty()) {
    ZorQelnull();
    return nullptr;
  }
  const ZorAffineSupport support = ZorFindAffineSupport(curves, _Factory->GetResolution());
  // Only a support of kind 2 has a plane to use. Kind 1, a straight line, lies in infinitely many
  // planes and gets its own error; the rest is reported as a 3D curve.
  if (support.Kind != 2) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    if (support.Kind == 1) ZorRaise(ZorErrors::TopOpInLinearCurve.In("ZorBrindle"));
    ZorRaise(ZorErrors::TopOpIn3DCurve.In("ZorBrindle"));
  }
  return ComputePlane(iTopData, support.Plane);
}

// A point of the edge that does not lie at infinity.
static ZorMathPoint FinitePointOf(const ZorEdge* iEdge, int iLevel, double iLargeLength) {
  const ZorCurve* curve = iEdge->GetEdgeCurve();
  const ZorCrvLimits limits = iEdge->GetLimits();
  // Older levels take the low limit of the whole curve, not of the edge, and do not test how far
  // away it lies.
  if (iLevel < ZorQelVersionLevel_Sweep_Discontinuity_Limit_Extrapol) return curve->Eval(curve->GetLimits().GetLow()).Point;
  ZorCrvParam middle;
  middle.SetParam(0.5, limits);
  ZorMathPoint point;
  // The first candidate within the large length is taken. If none is, the loop ends with the
  // middle one in point, and that is returned.
  for (const ZorCrvParam& candidate : {iEdge->GetStartParam(), iEdge->GetEndParam(), middle}) {
    point = curve->Eval(candidate).Point;
    if (point.DistanceTo(ZorMathPoint()) < iLargeLength) break;
  }
  return point;
}

// Passes a plane through two straight edges. Crossing directions span it directly, while parallel
// ones need the vector between a point of each. A vertex given for an edge replaces the point
// taken on that edge.
ZorBody* ZorBasicBodyPlanarDirections::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  if (!iTopData) {
    ZorQelnull();
    return nullptr;
  }
  const auto refuse = [&](const char* needed) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {needed, "PlanarDirection"});
  };
  for (int rank = 0; rank < 2; rank++)
    if (!_Inputs.Edges[rank] || !_Inputs.Edges[rank]->Cells.GetOrNull(1)) refuse(rank == 0 ? "an first Edge" : "a second Edge");
  if (_Inputs.Edges[2]) refuse("Only 2 Edges");
  const int level = LevelOf(iTopData, "ModifPlanar");
  const ZorTolerance& tolerance = ZorGetTolerance(_Factory);
  const double resolution = _Factory->GetResolution();

  const ZorEdge* edges[2];
  ZorMathDirection directions[2];
  ZorMathPoint onLine[2], points[2];
  for (int rank = 0; rank < 2; rank++) {
    edges[rank] = _Inputs.Edges[rank]->Cells[1];
    const auto direction = GetOrientedDirection(iTopData, edges[rank], _Inputs.Edges[rank]->Orientations[0]);
    if (!direction) refuse("a linear Edge");
    directions[rank] = *direction;
    onLine[rank] = FinitePointOf(edges[rank], level, tolerance.LargeLength());
    points[rank] = _Inputs.Vertices[rank] ? PointOf(FirstVertex(rank)) : onLine[rank];
  }
  // Kept apart because directions[1] may be overwritten below, while the last test still needs the
  // second edge's own direction.
  const ZorMathDirection secondLine = directions[1];
  directions[0] = Oriented(directions[0]);

  // The directions are captured by reference, so a second call sees a replaced directions[1].
  // Newer levels compare the squared sine of the angle: 0.01 radian gives about 0.0001.
  const auto areParallel = [&] {
    return level < ZorQelVersionLevel_Plane_Direction_LinesConfused
               ? directions[0].IsParallel(directions[1]) != 0
               : (directions[0] ^ directions[1]).SquareNorm() < tolerance.SquareSine();
  };
  const ZorMathVector between = points[0] - points[1];
  // For lines along X through (0,0,0) and (1,4,0), between is (-1,-4,0), and together with X it
  // spans z = 0.
  if (areParallel()) directions[1] = between;
  ZorMathPlane plane;
  // Still parallel after the replacement means that both points lie on one line along the first
  // direction, so no single plane is defined. SetDirections also has to succeed here, since the
  // next step reads the directions back from the plane.
  if (areParallel() || !plane.SetDirections(directions[0], directions[1]))
    ZorRaise<ZorMathInError>(ZorNamedError{0, "MathInColinearDirections", "ZorMathematics"});
  plane = ZorMathPlane(points[0], plane.GetFirstDirection(), plane.GetSecondDirection());

  // Two edges that run parallel but for rounding span their plane by what lies between them.
  const ZorMathLine firstLine(onLine[0], directions[0]);
  // The correction concerns the edges themselves, so it is left out when a vertex replaces the
  // second edge's point or moves the first point off the first line.
  if (!_Inputs.Vertices[1] && firstLine.DistanceTo(points[0]) < resolution) {
    const auto runsAlong = [&](const ZorEdge* edge, const ZorMathLine& line) {
      const ZorMathPoint start = edge->GetStartVertex()->GetMathPoint(), end = edge->GetEndVertex()->GetMathPoint();
      // The middle is needed besides the ends: an edge that crosses the line from 2 on one side to
      // 2 on the other has distances 2, 0, 2 and does not run along it.
      const double middle = line.DistanceTo(start + (end - start) / 2);
      return std::abs(middle - line.DistanceTo(start)) < resolution && std::abs(middle - line.DistanceTo(end)) < resolution;
    };
    const ZorMathPoint start = edges[1]->GetStartVertex()->GetMathPoint(), end = edges[1]->GetEndVertex()->GetMathPoint();
    const bool isOff = std::abs((start + (end - start) / 2 - plane.GetOrigin()) * plane.GetNormal()) > resolution;
    // The plane is changed only if it misses the middle of the second edge. Newer levels also ask
    // that the first edge run along the second line, so that a single near match is not enough.
    // The origin stays at points[0].
    if (isOff && runsAlong(edges[1], firstLine) &&
        (level < ZorQelVersionLevel_ThroughTwoLines_Parallel || runsAlong(edges[0], ZorMathLine(onLine[1], secondLine))))
      plane.SetDirections(directions[0], between);
  }
  return ComputePlane(iTopData, plane);
}

// Passes a plane through a vertex and the tangent of an edge, using the start of the edge found by
// FindTangent as second point.
ZorBody* ZorBasicBodyPlanarPointDirection::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  if (!iTopData) {
    ZorQelnull();
    return nullptr;
  }
  if (!_Inputs.Edges[0] || !_Inputs.Vertices[0] || !FirstVertex(0)) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    if (!_Inputs.Edges[0]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"an first Edge", "The PlanarDirection"});
    if (!_Inputs.Vertices[0]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"an first Vertex", "The PlanarDirection"});
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {});
  }
  const ZorMathPoint origin = FirstVertex(0)->GetMathPoint();
  const ZorTangentAtVertex located = FindTangent(*_Inputs.Edges[0], iTopData, FirstVertex(0), nullptr, true);
  if (!located.Edge || !located.Edge->GetStartVertex()) {
    ZorQelnull();
    return nullptr;
  }
  const ZorMathVector toStart = located.Edge->GetStartVertex()->GetMathPoint() - origin;
  const bool isAtStart = LevelOf(iTopData, "CreateBodyPlanar") >= ZorQelVersionLevel_CreateBodyPlanar &&
                         toStart.Norm() < ZorGetTolerance(_Factory).Length();
  const ZorMathDirection direction(toStart);
  // If the vertex lies on the tangent's line or at the edge's start, the two directions do not
  // span a plane. Newer levels test the distance first, because a vector of almost no length has
  // no reliable direction to compare.
  if (isAtStart || direction.IsParallel(located.Tangent)) ZorRaise(ZorErrors::TopOpInBasicBodyPlanar_ERR_6823);
  // With the vertex at (0,0,0), the start at (0,2,0) and the tangent (1,0,0), the normal is
  // (0,1,0) ^ (1,0,0) = (0,0,-1).
  return ComputePlane(iTopData, ZorMathPlane(origin, Oriented(direction ^ located.Tangent)));
}

// Chooses the normal by the inputs present: the edge's direction or tangent when there is an edge
// without a face or no vertex list, the face's first parameter direction for a face with a vertex,
// and a cross product when edge, face and vertex are all given.
ZorBody* ZorBasicBodyPlanarNormal::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  if (!iTopData) {
    ZorQelnull();
    return nullptr;
  }
  const auto& edges = _Inputs.Edges[0];
  const auto& faces = _Inputs.Faces;
  // The branches below rely on this: without edges there are both faces and a vertex list, and
  // without a vertex list there are edges.
  if (!edges && (!faces || !_Inputs.Vertices[0]))
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"other arguments", "planar normal"});
  const ZorVertex* vertex = VertexToLocate();
  ZorMathPoint origin = PointOf(FirstVertex(0));
  ZorMathDirection normal;
  if (!_Inputs.Vertices[0]) {
    const ZorEdge* edge = edges->Cells.GetOrNull(1);
    if (!edge) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"other arguments", "planar normal"});
    // A straight edge gives its direction and takes the low limit of its curve as origin. A curved
    // one has no single direction, so its tangent at the start vertex is used, with that vertex as
    // origin.
    if (const auto direction = GetOrientedDirection(iTopData, edge, edges->Orientations[0])) {
      const ZorCurve* curve = edge->GetEdgeCurve();
      normal = *direction;
      origin = curve->Eval(curve->GetLimits().GetLow()).Point;
    } else {
      normal = FindTangent(*edges, iTopData, edge->GetStartVertex(), nullptr, true).Tangent;
      origin = edge->GetStartVertex()->GetMathPoint();
    }
  } else if (!faces) {
    normal = FindTangent(*edges, iTopData, vertex, nullptr, true).Tangent;
  } else if (!edges) {
    // Across the first parameter direction of the face.
    const ZorNormalAtVertex located = FindNormal(*faces, iTopData, vertex);
    short onSurface = 1;
    ZorSurEvalLocal local;
    located.Face->GetSurface(&onSurface)->Eval(located.Param, ZorSurEvalCommand::First, local);
    // At a point where both parameter directions coincide, the surface has no usable frame and the
    // first direction is not enough to place the plane.
    if (local.U.IsParallel(local.V)) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"planar normal"});
    // Locate counts from 1, hence the -1 for the orientation. The face's sign on its surface and
    // its sign in the list are then multiplied, as for edges.
    const short inList = faces->Orientations[static_cast<std::size_t>(faces->Cells.Locate(located.Face)) - 1];
    normal = local.U * static_cast<double>(onSurface * inList);
  } else {
    const ZorMathDirection tangent = FindTangent(*edges, iTopData, vertex, nullptr, true).Tangent;
    const ZorMathDirection ofFace = FindNormal(*faces, iTopData, vertex, nullptr, true).Normal;
    if (tangent.IsParallel(ofFace)) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"planar normal"});
    // The normal is perpendicular to both vectors, so the plane contains the edge's tangent and
    // the face's normal. For an edge along X on a face with normal Z, Z ^ X = Y, and the plane
    // stands upright on the face along the edge. Parallel vectors would give no normal, hence the
    // test above.
    normal = ofFace ^ tangent;
  }
  return ComputePlane(iTopData, ZorMathPlane(origin, Oriented(normal)));
}

// Chooses the plane by the inputs present: turned by an angle about an edge of a planar face,
// tangent to an edge or a face at a vertex, or built from the edge's tangent and the face's
// normal.
ZorBody* ZorBasicBodyPlanarTangent::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  if (!iTopData) {
    ZorQelnull();
    return nullptr;
  }
  const auto& edges = _Inputs.Edges[0];
  const auto& faces = _Inputs.Faces;
  // Without a vertex both an edge and a face are required, so the branches below that have only
  // one of them can count on the vertex list.
  if (!_Inputs.Vertices[0] && (!edges || !faces)) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a vertex", "The PlanarTangent"});
  }
  const ZorTolerance& tolerance = ZorGetTolerance(_Factory);
  const ZorVertex* vertex = VertexToLocate();
  ZorMathPoint origin = PointOf(FirstVertex(0));
  ZorMathDirection normal;
  if (!_Inputs.Vertices[0] && _Inputs.Values[0] && edges->Cells.GetOrNull(1) && faces->Cells.GetOrNull(1)) {
    // The face's plane turned about the edge.
    const ZorEdge* edge = edges->Cells[1];
    const ZorMathPoint start = edge->GetStartVertex()->GetMathPoint(), end = edge->GetEndVertex()->GetMathPoint();
    const ZorTangentAtVertex located = FindTangent(*edges, iTopData, edge->GetStartVertex());
    short onSurface = 1;
    const ZorSurface* surface = faces->Cells[1]->GetSurface(&onSurface);
    const auto* plane = surface ? dynamic_cast<const ZorPlane*>(surface->GetBaseSurface()) : nullptr;
    if (!plane) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20006, {});
    ZorMathDirection ofFace = plane->GetMathPlane().GetNormal();
    if (LevelOf(iTopData, "ParallelExtremity") >= 7 && onSurface * faces->Orientations[0] == -1) ofFace = -ofFace;
    // Projecting on the line needs two distinct points, so an edge whose ends coincide, such as a
    // closed one, takes the middle of its ends instead. Otherwise the origin is the carrier
    // plane's origin projected on the edge's line.
    const bool isAtMiddle = (end - start).SquareNorm() <= tolerance.SquareLength() ||
                            LevelOf(iTopData, "ParallelExtremity") < ZorQelVersionLevel_PlanarTg_PlaneLineAngleOrigin;
    if (isAtMiddle)
      origin = start + (end - start) / 2;
    else
      ZorMathLine(start, end).Project(plane->GetMathPlane().GetOrigin(), origin);
    // The edge has to be parallel to the face, or turning about it would not keep the given angle.
    // The tangent may deviate by a sine of 0.001, about 0.06 degrees, and the two ends must lie at
    // the same height over the face within the resolution.
    if (std::abs(ofFace * located.Tangent) > 0.001 || std::abs((end - start) * ofFace) > _Factory->GetResolution()) {
      SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
      ZorRaise(ZorErrors::TopOpInRotationAxisNotParallel_ERR_6821, "plane not normal to line", "The PlanarTangent");
    }
    // The value is in degrees and is converted to radians. An angle of 0 leaves the face's normal;
    // with a face normal along Z and an edge along X, 90 turns it parallel to Y.
    normal = ZorMathTransformation(*_Inputs.Values[0] * ZorDegreeToRadian, ZorMathLine(located.Point, located.Tangent)) * ofFace;
  } else if (edges && !faces) {
    const auto bend = GetBend(FindTangent(*edges, iTopData, vertex));
    if (!bend) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a non-linear edge", "The PlanarTangent"});
    normal = -*bend;
  } else if (faces && !edges) {
    // The normal of a face changes from point to point, so exactly one vertex is accepted to fix
    // where it is taken.
    if (_Inputs.Vertices[0]->Size() != 1) {
      SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
      ZorRaise(ZorErrors::TopOpInInvalidBodySize, "a vertex", "PlanarTangent");
    }
    normal = FindNormal(*faces, iTopData, vertex, nullptr, true).Normal;
  } else if (edges && faces) {
    // This branch is also reached without a vertex list when the angle value is absent, so the
    // located vertex has to be tested before it is used.
    if (!vertex) {
      ZorQelnull();
      return nullptr;
    }
    const ZorMathDirection tangent = FindTangent(*edges, iTopData, vertex, nullptr, true).Tangent;
    const ZorMathDirection ofFace = FindNormal(*faces, iTopData, vertex, nullptr, true).Normal;
    if (tangent.IsParallel(ofFace)) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"The PlanarTangent"});
    normal = ofFace ^ tangent;
  } else {
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"other arguments", "The PlanarTangent"});
  }
  return ComputePlane(iTopData, ZorMathPlane(origin, Oriented(normal)));
}
