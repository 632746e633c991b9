/*
 * Builds straight lines and geodesics as wire bodies, from two points, a list of points, a point
 * with a direction, a tangent or a normal. The classes check their inputs, locate the vertex on
 * the given edge or faces and derive a direction and two signed lengths. Three shared builders
 * then make the line: straight in space, straight in the parameters of a face, or walked over a
 * shell as a geodesic. The geometry type of the inputs selects among them. Several checks and
 * walking rules depend on the version level of the caller's data, so that older data keeps its
 * earlier results.
 */
#include "ZorBasicBodyLinear.h"

#include "TopologyTools/ZorTopBasicTools.h"
#include "build/ZorTopWire.h"
#include "geodesic/ZorSketchGeodesic.h"
#include "geometry/ZorTolerance.h"
#include "math/ZorMathTransformation.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

// Cosine between a support's normal and a direction from which on the direction no longer runs along the support.
static constexpr double SteepCosine = 0.9;

// Values[1] and Values[2] are signed distances from the point along the direction, put in order
// here so that Low never exceeds High. Given 10 and 4 the result is Low 4, High 10. A missing
// first length counts as 0 and a missing second one as iDefault, so with neither the line runs
// from the point to iDefault.
ZorBasicBodyLinear::Lengths ZorBasicBodyLinear::GetLengths(double iDefault) const {
  const double first = _Inputs.Values[1].value_or(0);
  const double second = _Inputs.Values[2].value_or(iDefault);
  return {std::min(first, second), std::max(first, second)};
}

void ZorBasicBodyLinear::CheckSingleVertex(const ZorTopData* iTopData, int iLevel) const {
  // Data below the level keeps accepting inputs with several vertices; the lines then start from
  // the one that FirstVertex gives.
  if (LevelOf(iTopData) < iLevel) return;
  for (const auto& input : _Inputs.Vertices)
    if (input && input->Size() > 1) ZorRaise(ZorErrors::TopOpInLineNormalTwoPoints_ERR_6006);
}

// Gets the parameter of a point on the line and insists on exactly one solution. iEnd and iReason
// only fill the error message, so that it says which end of the line failed.
static ZorCrvParam OnlyParamOn(const ZorLine* iLine, const ZorMathPoint& iPoint, const char* iEnd, const char* iReason) {
  ZorCrvParam param;
  if (iLine->GetParam(iPoint, param) != 1) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20003, {"GetParam", iEnd, iReason});
  return param;
}

// Builds the line in space. iDirection is turned by the angle in Values[0], in degrees, around
// iAxis through iPoint; without an axis the angle is ignored. The ends lie at the signed lengths
// from the point: with Low -2 and High 5 the line is 7 long and the point lies 2 from its start.
ZorBody* ZorBasicBodyLinear::CreateBasicBodyLinear(const ZorMathPoint& iPoint, const ZorMathDirection& iDirection,
                                                   const Lengths& iLengths, const ZorMathDirection* iAxis,
                                                   ZorTopData* iTopData) const {
  ZorMathDirection direction = iDirection;
  if (iAxis && _Inputs.Values[0])
    direction = ZorMathTransformation(*_Inputs.Values[0] * ZorDegreeToRadian, ZorMathLine(iPoint, *iAxis)) * iDirection;
  const ZorTemporary<ZorLine> line(_Factory->CreateLine(ZorMathLine(iPoint, direction)));
  const ZorCrvParam start = OnlyParamOn(line.get(), iPoint + direction * iLengths.Low, "the starting point of the resulting Edge",
                                        "The evaluation of its parameter doesn't have a single solution");
  const ZorCrvParam end = OnlyParamOn(line.get(), iPoint + direction * iLengths.High, "the end point of the resulting Edge",
                                      "The evaluation of its parameters doesn't have a single solution");
  // A line is created without the wanted ends, so it must be limited before the body is made from
  // it.
  line->SetLimits(ZorCrvLimits(start, end, 1));
  return CreateBody(line.get(), iTopData);
}

// Builds a line that is straight in the U, V parameters of the face, so it lies on the surface and
// may be curved in space. Lengths and the angle in Values[0] are also applied in parameters, not
// in space.
ZorBody* ZorBasicBodyLinear::CreateBasicBodyLinearOnSupport(const ZorSurParam& iParam, const ZorMathVector2D& iDirection,
                                                            const ZorFace* iFace, const Lengths& iLengths,
                                                            ZorTopData* iTopData) const {
  if (!iFace) {
    ZorQelnull();
    return nullptr;
  }
  ZorMathDirection2D direction(iDirection);
  if (_Inputs.Values[0]) direction = ZorMathTransformation2D(*_Inputs.Values[0] * ZorDegreeToRadian) * direction;
  // From parameters 1, 2 with direction 0.6, 0.8 and length 10 the end is at 7, 10.
  const auto at = [&](double length) { return ZorSurParam{iParam.U + length * direction.X, iParam.V + length * direction.Y}; };
  const ZorTemporary<ZorPCurve> line(_Factory->CreatePLine(iFace->GetSurface(), at(iLengths.Low), at(iLengths.High)));
  return CreateBody(line.get(), iTopData);
}

// Leaves the support: too steep to be laid down on it.
static void CheckDirectionOnSupport(const ZorMathVector& iDirection, const ZorMathVector& iNormal, double iResolution,
                                    bool iIsSigned) {
  // The dot product is compared with 0.9 times the product of the lengths, which avoids a
  // division. A direction within about 26 degrees of the normal is refused. When signed, only the
  // side to which the normal points counts, and a direction close to the opposite of the normal
  // passes.
  const double size = iDirection.Norm() * iNormal.Norm();
  const double along = iDirection * iNormal;
  // The lengths are tested first: with a null vector both sides of the comparison would be 0 and
  // the direction would pass.
  if (iDirection.Norm() <= iResolution || iNormal.Norm() <= iResolution ||
      (iIsSigned ? along : std::abs(along)) > SteepCosine * size)
    ZorRaise(ZorErrors::TopOpInLineOnSupportDirection_ERR_6004);
}

namespace {
// A place on the shell with the direction in which to leave it. Deriving from the place lets a
// start be made from another start plus a new direction, as the two walking functions below do.
struct ZorShellStart : ZorPlaceOnFace {
  ZorMathVector Direction;
};
}  // namespace

static ZorGeodesicPath WalkToEnd(const ZorGeodesicWalker& iWalker, const ZorShellStart& iStart, double iLength) {
  // All walks go through here, so a path that the walker marks as endless never reaches the wire;
  // it raises an error instead.
  ZorGeodesicPath path = iWalker.Walk(iStart.Face, iStart.Param, iStart.Direction, iLength);
  if (path.IsEndless) ZorRaise(ZorErrors::TopOpInLineGeodesicPtDir_ERR_6008);
  return path;
}

// The line is walked in one go from its lower end, which is reached from the point first. Where the shell ends before, the line
// begins there.
static ZorGeodesicPath WalkBetween(const ZorGeodesicWalker& iWalker, const ZorShellStart& iStart, double iLow, double iHigh,
                                   double iResolution) {
  // The lower end lies ahead of the point when iLow is positive and behind it otherwise, so the
  // first walk goes forwards or backwards accordingly.
  const double sense = iLow > 0 ? 1 : -1;
  const ZorGeodesicPath there = WalkToEnd(iWalker, {iStart, iStart.Direction * sense}, std::abs(iLow));
  // Nothing could be walked backwards, so the point itself is the start. With Low -5 and High 20
  // the line is then up to 20 long, measured from the point.
  if (there.Pieces.empty() && iLow < 0 && iHigh > iResolution) return WalkToEnd(iWalker, iStart, iHigh);  // from the border
  // For a positive lower end the shell must reach that far. With Low 5 and a shell that ends after
  // 3 no part of the line would lie on it, and the empty path says so.
  if (there.Pieces.empty() || (iLow > 0 && there.Length < iLow - iResolution)) return {};
  // The direction found at the lower end is turned forwards again, and the length is what remains
  // up to iHigh. With Low -5, High 20 it is 20 + 5 = 25; if the shell ended after 3 it is 20 + 3 =
  // 23, so the upper end stays at 20 from the point. With Low 5 it is 20 - 5 = 15.
  return WalkToEnd(iWalker, {{there.EndFace, there.EndParam}, there.EndDirection * sense}, iHigh - sense * there.Length);
}

// As older lines are: from where the shell ends they still have their whole length, and a point on the border has none behind it.
static ZorGeodesicPath WalkWholeLength(const ZorGeodesicWalker& iWalker, const ZorShellStart& iStart, double iLow, double iHigh) {
  const double sense = iLow > 0 ? 1 : -1;
  const ZorGeodesicPath there = WalkToEnd(iWalker, {iStart, iStart.Direction * sense}, std::abs(iLow));
  if (there.Pieces.empty()) return {};
  // With Low -5 and High 20 the length is 25 even if only 3 could be walked backwards, so the
  // upper end then lies 22 beyond the point. When iHigh is 0 the length is the part really walked,
  // which brings the line back to the point.
  return WalkToEnd(iWalker, {{there.EndFace, there.EndParam}, there.EndDirection * sense},
                   iHigh == 0 ? there.Length : iHigh - iLow);
}

// Walks a geodesic over the shell from a point on iFace. The steps are: check the lengths, turn
// the direction around the oriented normal, check it against the support, walk, and make a wire of
// the path. A null result tells the caller that there is no line from this face; unusable lengths,
// steep directions and endless paths raise errors.
ZorBody* ZorBasicBodyLinear::CreateBasicBodyLinearGeodesic(const ZorMathPoint& iPoint, const ZorSurParam& iParam,
                                                           const ZorMathDirection& iDirection, ZorFace* iFace,
                                                           const Lengths& iLengths, ZorTopData* iTopData) const {
  if (!iTopData || !iFace || !_Inputs.Faces) {
    ZorQelnull();
    return nullptr;
  }
  const double resolution = _Factory->GetResolution();
  const int level = LevelOf(iTopData, "AnyCreateBasicBody");
  const bool isStrict = level >= ZorQelVersionLevel_Linear_SupportOrthogonality;
  // Newer levels refuse any line shorter than the resolution, such as Low 5 and High 5. Older ones
  // refuse only two lengths that are both exactly 0.
  if (isStrict ? iLengths.High - iLengths.Low < resolution : iLengths.High == 0 && iLengths.Low == 0)
    ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::InvalidArguments, {"at least one length greather than 0 "});

  ZorMathDirection normal;
  iFace->GetSurface()->GetNormal(iParam, normal);
  ZorMathDirection direction = iDirection;
  if (_Inputs.Values[0]) {
    short onSurface = 1;
    iFace->GetSurface(&onSurface);
    // Positions in the list of cells start at 1 and those in the orientations at 0, hence the
    // subtraction. A face that isn't in the list counts as not reversed.
    const int face = _Inputs.Faces->Cells.Locate(iFace);
    const short inShell = face > 0 ? _Inputs.Faces->Orientations[static_cast<std::size_t>(face) - 1] : 1;
    // The angle has to turn the same way over the whole shell, so the axis follows the oriented
    // shell and not the bare surface. The two signs multiply: a surface reversed in its face, with
    // that face reversed in the shell, gives -1 * -1 = 1 and the surface normal is kept.
    const ZorMathLine axis(iPoint, ZorMathDirection(normal * static_cast<double>(onSurface * inShell)));
    direction = ZorMathTransformation(*_Inputs.Values[0] * ZorDegreeToRadian, axis) * direction;
  }
  // Levels in between check the direction only when the line starts at the point itself. The
  // signed test serves levels older than the one that changed the normal of tangent lines.
  if (level >= ZorQelVersionLevel_Linear_SupportOrthogonality2 || (isStrict && std::abs(iLengths.Low) < resolution))
    CheckDirectionOnSupport(direction, normal, resolution, level < ZorQelVersionLevel_LinearTangent_NormalComputation);

  // A face given by itself is its own support.
  const ZorTemporary<ZorBody> single(_Inputs.SupportBody ? nullptr
                                                         : ZorTopBuilder(_Factory).CreateBody(ZorListPtr<ZorCell>(iFace)));
  // The body for a lone face is declared before the walker, so it is destroyed after it and exists
  // for the whole walk.
  const ZorGeodesicWalker walker(_Inputs.SupportBody ? _Inputs.SupportBody : single.get());
  const ZorShellStart start{{iFace, iParam}, direction};
  // A lower length below the resolution means that the line starts at the point, and a single walk
  // is enough. Otherwise the level decides how a shell that ends too early affects the length.
  const ZorGeodesicPath path = std::abs(iLengths.Low) < resolution ? WalkToEnd(walker, start, iLengths.High)
                               : level >= ZorQelVersionLevel_Geodesic_WithInit
                                   ? WalkBetween(walker, start, iLengths.Low, iLengths.High, resolution)
                                   : WalkWholeLength(walker, start, iLengths.Low, iLengths.High);
  // The wire is made with a silent copy of the data, and the finished body is then reported in the
  // caller's own journal. Passing iTopData itself would let the inner steps work on that journal
  // too.
  ZorTopData silent = iTopData->GetSilentCopy();
  ZorBody* wire = ZorCreateWireOfPath(_Factory, &silent, path);
  ZorTopBasicTools::ReportBodyCreation(wire, iTopData->GetJournal());
  return wire;
}

// A line without body is an internal error that names the line.
static ZorBody* CheckBody(ZorBody* iBody, const char* iLine, ZorIBasicBodyResultType* oResultType) {
  // The result type is set to none before the error is raised, because a raised error leaves the
  // caller no other chance to receive it. Callers may use the returned body without testing it.
  if (!iBody) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {iLine});
  }
  return iBody;
}

ZorBody* ZorBasicBodyLinearPointToPoint::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  // Both vertices are needed. The rank is used only to choose the input and to name the missing
  // one in the message.
  for (int rank = 0; rank < 2; rank++)
    if (!_Inputs.Vertices[rank] || _Inputs.Vertices[rank]->Size() == 0) {
      SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
      ZorRaiseBasicTop<ZorBasicTopInputError>(0x20003, {rank == 0 ? "a Vertex" : "a second Vertex", "The Linear PointToPoint"});
    }
  CheckSingleVertex(iTopData);
  const ZorVertex* first = FirstVertex(0);
  const ZorVertex* second = FirstVertex(1);
  if (!first || !second) {
    ZorQelnull();
    return nullptr;
  }
  // The default upper length is the distance between the points, so without given lengths the line
  // runs exactly from one to the other. Points closer than the resolution define no direction and
  // are refused.
  const ZorMathVector span = second->GetMathPoint() - first->GetMathPoint();
  if (span.Norm() < _Factory->GetResolution()) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  ZorBody* body;
  // With faces the line must lie on them, so a geometry type other than GeoOnSupport ends in an
  // error there. In space no axis is passed, which leaves the angle in Values[0] without effect.
  if (_Inputs.Faces) {
    body = CreateOnFaces(first, second, iTopData, oResultType);
  } else {
    body = CreateBasicBodyLinear(first->GetMathPoint(), Oriented(span), GetLengths(span.Norm()), nullptr, iTopData);
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  }
  return CheckBody(body, "linear point to point", oResultType);
}

ZorBody* ZorBasicBodyLinearPointToPoint::CreateOnFaces(const ZorVertex* iFirst, const ZorVertex* iSecond, ZorTopData* iTopData,
                                                       ZorIBasicBodyResultType* oResultType) const {
  // The two vertices may differ in space and still be located at the same place on the support, so
  // the distance is tested again between the located points.
  const ZorNormalAtVertex second = FindNormal(*_Inputs.Faces, iTopData, iSecond);
  const ZorNormalAtVertex first = FindNormal(*_Inputs.Faces, iTopData, iFirst);
  if (first.Point.DistanceTo(second.Point) < _Factory->GetResolution())
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20003, {" second Vertex ", "The Linear PointToPoint"});
  // A line in parameters makes sense on one surface only, so both points must lie on the same
  // face.
  if (first.Face != second.Face || _Inputs.GeoType != ZorIBasicBodyFactory::GeoOnSupport)
    ZorRaise(ZorErrors::TopOpInMultiSurfaces_ERR_5002);
  SetResultType(oResultType, first.Result);
  // The span is measured in parameters. From 0, 0 to 3, 4 its length is 5, which becomes the
  // default upper length and places the end on the second point. An orientation of -1 sends the
  // line the opposite way from the first point.
  const ZorMathVector2D span(second.Param.U - first.Param.U, second.Param.V - first.Param.V);
  return CreateBasicBodyLinearOnSupport(first.Param, span * static_cast<double>(_Inputs.Orientation), first.Face,
                                        GetLengths(span.Norm()), iTopData);
}

// Joins the vertices in their order by one segment per pair and makes a single wire of them. Three
// vertices give two segments. The segments lie on the support only if faces are given and the
// geometry type asks for it; otherwise they are straight in space.
ZorBody* ZorBasicBodyLinearMultiPoints::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  if (!_Inputs.Vertices[0] || _Inputs.Vertices[0]->Size() < 2) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a list of at least 2 Vertices", "The MultiPoints Line"});
  }
  const ZorListPtr<ZorVertex>& vertices = *_Inputs.Vertices[0];
  for (const ZorVertex* vertex : vertices)
    if (!vertex) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a list of at least 2 Vertices", "The MultiPoints Line"});
  const bool isOnSupport = _Inputs.Faces && _Inputs.GeoType == ZorIBasicBodyFactory::GeoOnSupport;
  ZorQelJournalList* journal = iTopData ? iTopData->GetJournal() : nullptr;

  std::vector<ZorTemporary<ZorCurve>> curves;
  ZorNormalAtVertex from;
  if (isOnSupport)
    from = FindNormal(*_Inputs.Faces, iTopData, vertices[1], oResultType);
  else
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  // The list counts from 1, so the last pair is Size() - 1 and Size().
  for (int position = 1; position < vertices.Size(); position++) {
    if (isOnSupport) {
      const ZorNormalAtVertex to = FindNormal(*_Inputs.Faces, iTopData, vertices[position + 1]);
      // A segment cannot cross from one surface to the next. All vertices have to be found on the
      // face of the first one, and CheckBody with null raises the error.
      if (to.Face != from.Face) CheckBody(nullptr, "linear point in a direction", oResultType);
      curves.emplace_back(_Factory->CreatePLine(from.Face->GetSurface(), from.Param, to.Param));
      // The end just located starts the next segment, so each vertex is located once and
      // neighbouring segments share the same parameters.
      from = to;
    } else {
      curves.emplace_back(_Factory->CreateLine(vertices[position]->GetPoint(), vertices[position + 1]->GetPoint()));
    }
    if (journal) {  // the curve comes from its two vertices and disappears in the wire
      ZorQelJournal::Objects ends(vertices[position]);
      ends.Append(vertices[position + 1]);
      journal->Report(ZorQelJournal::Creation, ends, curves.back().get());
      journal->Report(ZorQelJournal::Deletion, curves.back().get(), {});
    }
  }

  std::vector<ZorLimitedCurve> pieces;
  // The pieces point to curves held by the vector above, which therefore has to live until the
  // wire has run.
  for (const auto& curve : curves) pieces.push_back({curve.get(), curve->GetLimits()});
  // The wire works on a copy of the caller's data, or on a default one when there is none.
  ZorTopData working = iTopData ? *iTopData : ZorTopData();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(_Factory, &working, pieces));
  if (wire) wire->Run();
  ZorBody* body = CheckBody(wire ? wire->GetResult() : nullptr, "linear point in a direction", oResultType);
  if (journal) {
    // The two free ends of the wire are linked to the vertices they come from. The directed edges
    // give the ends in the running order of the wire, so the front matches the first vertex and
    // the back the last.
    const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(body->GetDomain(1));
    journal->Report(ZorQelJournal::Creation, vertices[1], edges.front().GetFirstVertex());
    journal->Report(ZorQelJournal::Creation, vertices[vertices.Size()], edges.back().GetLastVertex());
  }
  return body;
}

// Draws from the vertex along the tangent of the given edge. How the line is built depends on the
// support and the geometry type, and on this path a missing body ends in the same error for all of
// them.
ZorBody* ZorBasicBodyLinearPointDirection::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  if (!_Inputs.Vertices[0]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"the first Vertex", "The Linear PointDirection"});
  if (!_Inputs.Edges[0]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"the Edge", "The Linear PointDirection"});
  const ZorVertex* vertex = FirstVertex(0);
  if (!vertex) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {});
  CheckSingleVertex(iTopData);
  const ZorTangentAtVertex located = FindTangent(*_Inputs.Edges[0], iTopData, vertex, oResultType);
  const ZorMathDirection direction = Oriented(located.Tangent);
  // The length of the edge is the default upper length. It is measured only when no second length
  // is given, since GetLengths wouldn't use it otherwise.
  const Lengths lengths = GetLengths(located.Edge && !_Inputs.Values[2] ? located.Edge->GetLength() : 0);

  ZorBody* body = nullptr;
  if (!_Inputs.Faces) {
    body = CreateBasicBodyLinear(vertex->GetMathPoint(), direction, lengths, nullptr, iTopData);
  } else {
    const ZorNormalAtVertex support = FindNormal(*_Inputs.Faces, iTopData, vertex);
    // If the vertex isn't located on a face, a request for a line on the support falls through to
    // the straight line in space, turned around the normal that was found.
    if (support.Result == ZorIBasicBodyFactory::ResultOnFace && _Inputs.GeoType == ZorIBasicBodyFactory::GeoOnSupport &&
        support.Face)
      body = CreateBasicBodyLinearOnSupport(support.Param,
                                            GetVectorOnSurface(iTopData, direction, support.Face->GetSurface(), support.Param),
                                            support.Face, lengths, iTopData);
    else if (_Inputs.GeoType == ZorIBasicBodyFactory::GeoGeodesic)
      body = CreateGeodesic(vertex, support, direction, lengths, iTopData);
    else
      body = CreateBasicBodyLinear(vertex->GetMathPoint(), direction, lengths, &support.Normal, iTopData);
  }
  if (!body) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaise(ZorErrors::TopOpInLineGeodesicPtDir_ERR_6008);
  }
  return body;
}

// When the geodesic doesn't start on the face that carries the vertex, the next one that carries it is tried.
ZorBody* ZorBasicBodyLinearPointDirection::CreateGeodesic(const ZorVertex* iVertex, ZorNormalAtVertex iLocated,
                                                          const ZorMathDirection& iDirection, const Lengths& iLengths,
                                                          ZorTopData* iTopData) const {
  // The list is copied because faces are struck off as they are tried, while the geodesic still
  // needs the full list for the orientations. Each turn removes one face, so the loop ends at the
  // latest when none is left. Only a null body leads to the next face; an error raised by the walk
  // ends the search.
  ZorOrientedCells<ZorFace> left = *_Inputs.Faces;
  while (iLocated.Face) {
    if (ZorBody* body =
            CreateBasicBodyLinearGeodesic(iLocated.Point, iLocated.Param, iDirection, iLocated.Face, iLengths, iTopData))
      return body;
    const int tried = left.Cells.Locate(iLocated.Face);
    left.Cells.RemoveAt(tried);
    // Cells and orientations are parallel lists and must lose the same entry, one counted from 1
    // and the other from 0.
    left.Orientations.erase(left.Orientations.begin() + tried - 1);
    iLocated.Face = nullptr;
    if (left.Cells.Size() > 0) iLocated = FindNormal(left, iTopData, iVertex);
  }
  return nullptr;
}

ZorBody* ZorBasicBodyLinearTangent::CreateBasicBody(ZorQelJournalList* iJournal, ZorIBasicBodyResultType* oResultType) {
  // Wraps the journal in data without configuration, so that the old form runs through the same
  // code as the new one.
  ZorTopData oldest(nullptr, iJournal);
  return CreateBasicBody(&oldest, oResultType);
}

// Draws from the vertex along the tangent of the edge. Unlike the line by point and direction, it
// looks for a face along which the tangent runs, and it sets the result type from the position on
// the edge once the body exists.
ZorBody* ZorBasicBodyLinearTangent::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  if (!_Inputs.Vertices[0] || _Inputs.Vertices[0]->Size() == 0)
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a Vertex", "linear tangent"});
  if (!_Inputs.Edges[0] || _Inputs.Edges[0]->Cells.Size() == 0)
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"an Edge", "linear tangent"});
  CheckSingleVertex(iTopData);
  const ZorVertex* vertex = FirstVertex(0);
  if (!vertex) {
    ZorQelnull();
    return nullptr;
  }
  const ZorTangentAtVertex located = FindTangent(*_Inputs.Edges[0], iTopData, vertex);
  const ZorMathDirection direction = Oriented(located.Tangent);
  const Lengths lengths = GetLengths(located.Edge && !_Inputs.Values[2] ? located.Edge->GetLength() : 0);

  ZorBody* body = nullptr;
  if (!_Inputs.Faces) {
    body = CreateBasicBodyLinear(vertex->GetMathPoint(), direction, lengths, nullptr, iTopData);
  } else {
    const ZorNormalAtVertex support = FindSupportFace(vertex, located.Tangent, iTopData);
    // A tangent along the normal has no direction within the support, so this is refused for all
    // geometry types, the straight line in space included.
    if (support.Normal.IsParallel(located.Tangent))
      ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {" linear Tangent Geodesic "});
    if (_Inputs.GeoType == ZorIBasicBodyFactory::GeoOnSupport) {
      // The line in parameters needs one definite surface, so a support of several faces is
      // refused even if one of them would fit.
      if (!support.Face || _Inputs.Faces->Cells.Size() != 1)
        ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"LInear Tangent EuclOnSupport"});
      body = CreateBasicBodyLinearOnSupport(support.Param,
                                            GetVectorOnSurface(iTopData, direction, support.Face->GetSurface(), support.Param),
                                            support.Face, lengths, iTopData);
    } else if (_Inputs.GeoType == ZorIBasicBodyFactory::GeoGeodesic) {
      body = CreateBasicBodyLinearGeodesic(support.Point, support.Param, direction, support.Face, lengths, iTopData);
      if (!body) ZorRaise(ZorErrors::TopOpInLineOnSupport_ERR_6003);
    } else {
      body = CreateBasicBodyLinear(vertex->GetMathPoint(), direction, lengths, &support.Normal, iTopData);
    }
  }
  CheckBody(body, "linear tangent", oResultType);
  SetResultType(oResultType, located.Result);
  return body;
}

// Of the faces that carry the vertex, the first along which the tangent runs. Without one at that distance, the first face found.
ZorNormalAtVertex ZorBasicBodyLinearTangent::FindSupportFace(const ZorVertex* iVertex, const ZorMathDirection& iTangent,
                                                             ZorTopData* iTopData) const {
  // Faces that are too steep are removed from a copy, so each new search can only find another
  // one.
  ZorOrientedCells<ZorFace> left = *_Inputs.Faces;
  const ZorNormalAtVertex first = FindNormal(left, iTopData, iVertex);
  if (LevelOf(iTopData, "AnyCreateBasicBody") < ZorQelVersionLevel_LinearTangent_NormalComputation) return first;
  ZorNormalAtVertex found = first;
  double nearest = iVertex->GetMathPoint().DistanceTo(first.Point);
  // At this stage a face counts as steep whichever way its normal points. A cosine of -0.95 sends
  // the search on, one of 0.1 keeps the face.
  while (std::abs(iTangent * found.Normal) > SteepCosine) {
    const int steep = left.Cells.Locate(found.Face);
    left.Cells.RemoveAt(steep);
    left.Orientations.erase(left.Orientations.begin() + steep - 1);
    found = FindNormal(left, iTopData, iVertex);
    const double distance = iVertex->GetMathPoint().DistanceTo(found.Point);
    // The next face must be as near as the best one so far, within the resolution. A better
    // aligned face further away doesn't carry the vertex, so the first one found is used after
    // all.
    if (distance >= nearest + _Factory->GetResolution()) return first;
    // Keeping the smallest distance stops small steps from adding up. With a resolution of 0.001
    // and distances 0, 0.0009 and 0.0018, the third is compared with 0 and refused.
    nearest = std::min(nearest, distance);
  }
  return found;
}

// Chooses the normal by what is given: with an edge alone it goes against its bend, with faces
// alone along the face normal, and with both it lies across the edge within the support. Only the
// last case looks at the geometry type and the angle.
ZorBody* ZorBasicBodyLinearNormal::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  if (!_Inputs.Vertices[0]) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a Vertex", "The Linear Normal"});
  if (!_Inputs.Edges[0] && !_Inputs.Faces) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"an Edge", "The Linear Normal"});
  // Newer levels demand exactly one vertex, so an empty list fails here too and not only at the
  // test for a first vertex.
  if (_Inputs.Vertices[0]->Size() != 1 && LevelOf(iTopData, "LinearNormal") >= ZorQelVersionLevel_LinearNormal_TwoPointsError)
    ZorRaise(ZorErrors::TopOpInLineNormalTwoPoints_ERR_6006);
  const ZorVertex* vertex = FirstVertex(0);
  if (!vertex) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a Vertex", "The Linear Normal"});
  const ZorMathPoint point = vertex->GetMathPoint();

  ZorTangentAtVertex onEdge;
  if (_Inputs.Edges[0]) onEdge = FindTangent(*_Inputs.Edges[0], iTopData, vertex, oResultType);
  // The upper length defaults to that of the edge, or to 10 when there is no edge to measure. If a
  // second length is given the 0 is never used, because GetLengths takes the given one.
  const double defaultLength = _Inputs.Values[2] ? 0 : !_Inputs.Edges[0] ? 10.0 : onEdge.Edge ? onEdge.Edge->GetLength() : 0;
  const Lengths lengths = GetLengths(defaultLength);

  ZorBody* body = nullptr;
  if (!_Inputs.Faces) {
    // Away from the side to which the edge bends.
    const std::optional<ZorMathVector> bend = GetBend(onEdge);
    // Without a bend the edge alone gives no normal direction; CheckBody with null raises the
    // error, so the optional is set when it is read below.
    if (!bend) CheckBody(nullptr, "linear normal", oResultType);
    body = CreateBasicBodyLinear(point, Oriented(-*bend), lengths, nullptr, iTopData);
    return CheckBody(body, "linear normal", oResultType);
  }
  // Kept apart from the caller's result type, which already holds the position on the edge if
  // there is one. Only without an edge is the position on the face passed on.
  ZorIBasicBodyResultType onFaceResult;
  const ZorNormalAtVertex onFace = FindNormal(*_Inputs.Faces, iTopData, vertex, &onFaceResult);
  if (!_Inputs.Edges[0]) {
    SetResultType(oResultType, onFaceResult);
    body = CreateBasicBodyLinear(point, Oriented(onFace.Normal), lengths, nullptr, iTopData);
    return CheckBody(body, "linear normal", oResultType);
  }
  // The cross product is perpendicular to both vectors, so it runs along the support and at a
  // right angle to the edge. A normal of 0, 0, 1 and a tangent of 1, 0, 0 give 0, 1, 0.
  const ZorMathDirection across = Oriented(onFace.Normal ^ onEdge.Tangent);
  if (_Inputs.GeoType == ZorIBasicBodyFactory::GeoOnSupport) {
    if (_Inputs.Faces->Cells.Size() != 1 || !onFace.Face)
      ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"Linear Normal EuclOnSupport"});
    body = CreateBasicBodyLinearOnSupport(onFace.Param,
                                          GetVectorOnSurface(iTopData, across, onFace.Face->GetSurface(), onFace.Param),
                                          onFace.Face, lengths, iTopData);
  } else if (_Inputs.GeoType == ZorIBasicBodyFactory::GeoGeodesic) {
    body = CreateBasicBodyLinearGeodesic(onFace.Point, onFace.Param, across, onFace.Face, lengths, iTopData);
  } else {
    // The face normal is the axis, so an angle in Values[0] turns the line within the tangent
    // plane of the support.
    body = CreateBasicBodyLinear(point, across, lengths, &onFace.Normal, iTopData);
  }
  return CheckBody(body, "linear normal", oResultType);
}
