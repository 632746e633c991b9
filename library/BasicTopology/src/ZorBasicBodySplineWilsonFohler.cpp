/*
 * Builds a spline through three or more vertices from cubic pieces, one between each two
 * neighbours. The tangent at a vertex is that of a circle through three successive vertices, and
 * the pieces that meet there share its direction, so the curve has no kink. With faces and a type
 * other than geodesic, the pieces are made in the parameters of the surface. Otherwise they are
 * made in space, and for the geodesic type the finished wire is projected onto the support body.
 * The creation is reported once, for the final body.
 */
#include "ZorBasicBodySplineWilsonFohler.h"

#include "TopologyTools/ZorTopBasicTools.h"
#include "build/ZorTopWire.h"
#include "curves/ZorCubicPiece.h"
#include "math/ZorMathCircleArc2D.h"
#include "project/ZorHybProject.h"

// The unit tangent at a point of the circle through three points run in order; along the chord when they lie in line.
static ZorMathDirection TangentOfCircle(const ZorMathPoint (&iPoints)[3], int iAt) {
  const ZorMathVector before = iPoints[1] - iPoints[0], after = iPoints[2] - iPoints[1];
  // Points in line have no circle and span no plane, so this must be settled first. The first
  // point takes the chord that leaves it, the other two the last chord.
  if (before.IsParallel(after)) return iAt == 0 ? before : after;
  const ZorMathPlane plane(iPoints[0], iPoints[1], iPoints[2]);
  const ZorMathCircleArc2D circle(plane.Project(iPoints[0]), plane.Project(iPoints[1]), plane.Project(iPoints[2]));
  // The circle is solved in the plane's coordinates and its centre brought back to space. For
  // (1,0), (0,1) and (-1,0) the centre is the origin, and the tangent at the middle point is
  // (-1,0), the way the points run.
  const ZorMathPoint center = plane.EvalPoint(circle.GetCenter().X, circle.GetCenter().Y);
  // The normal is that of the way the three points turn.
  return plane.GetNormal() ^ (iPoints[iAt] - center);
}

ZorBody* ZorBasicBodySplineWilsonFohler::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  if (!_Inputs.Vertices[0] || _Inputs.Vectors)
    ZorRaiseBasicTop<ZorBasicTopInputError>(
        0x20001, {_Inputs.Vectors ? "no tangent is allowed" : "a first Vertex", "The Spline Wilson-Fohler"});
  SetResultType(oResultType, ZorIBasicBodyFactory::ResultInSpace);
  const ZorListPtr<ZorVertex>& vertices = *_Inputs.Vertices[0];
  const int count = vertices.Size();
  if (count < 3 || vertices.Locate(nullptr))
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a list with a minimum of 3 Vertices", "The WilsonFohler Spline"});

  std::vector<ZorMathDirection> tangents;
  for (int position = 1; position <= count; position++) {
    // The end vertices borrow the circle of their neighbour. With five vertices the middles are 2,
    // 2, 3, 4, 4 and the places on the circle 0, 1, 1, 1, 2. The clamp needs the minimum of three
    // checked above.
    const int middle = std::clamp(position, 2, count - 1);
    const ZorMathPoint around[] = {vertices[middle - 1]->GetMathPoint(), vertices[middle]->GetMathPoint(),
                                   vertices[middle + 1]->GetMathPoint()};
    tangents.push_back(TangentOfCircle(around, position - middle + 1));
  }

  const bool isOnSupport = _Inputs.Faces && _Inputs.GeoType != ZorIBasicBodyFactory::GeoGeodesic;
  std::vector<ZorTemporary<ZorCurve>> pieces;
  ZorNormalAtVertex from;
  if (isOnSupport) from = FindNormal(*_Inputs.Faces, iTopData, vertices[1], oResultType);
  for (int position = 1; position < count; position++) {
    // Each piece has vectors of its own, as long as its chord: neighbours of other lengths would make it swing.
    const ZorMathPoint start = vertices[position]->GetMathPoint(), end = vertices[position + 1]->GetMathPoint();
    const double chord = start.DistanceTo(end);
    // Tangents count from 0 and vertices from 1, so position - 1 belongs to the start of the piece
    // and position to its end.
    const ZorMathVector startVector = tangents[static_cast<std::size_t>(position) - 1] * chord;
    const ZorMathVector endVector = tangents[static_cast<std::size_t>(position)] * chord;
    if (isOnSupport) {
      const ZorNormalAtVertex to = FindNormal(*_Inputs.Faces, iTopData, vertices[position + 1]);
      // A piece takes both parameters on one surface, so its ends must be found on the same face.
      // As this holds for each piece in turn, the whole spline stays on a single face.
      if (to.Face != from.Face) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"spline Wilson-Fohler"});
      ZorSurface* surface = from.Face->GetSurface();
      pieces.emplace_back(ZorCreateCubicPiece(_Factory, surface, from.Param,
                                              GetVectorOnSurface(iTopData, startVector, surface, from.Param), to.Param,
                                              GetVectorOnSurface(iTopData, endVector, surface, to.Param)));
      // The end of this piece starts the next one, so each vertex is located only once.
      from = to;
    } else {
      pieces.emplace_back(ZorCreateCubicPiece(_Factory, start, startVector, end, endVector));
    }
    if (!pieces.back()) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"spline Wilson-Fohler"});
  }

  std::vector<ZorLimitedCurve> curves;
  // These entries hold bare pointers while the pieces keep ownership, so the pieces must live
  // until the wire has run.
  for (const auto& piece : pieces) curves.push_back({piece.get(), piece->GetLimits()});
  ZorTopData silent = iTopData ? iTopData->GetSilentCopy() : ZorTopData();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(_Factory, &silent, curves));
  if (!wire) {
    ZorQelnull();
    return nullptr;
  }
  // The vertices are compared as objects: the wire is closed when the same vertex is given first
  // and last, not when two vertices merely share a position.
  if (vertices[1] == vertices[count]) wire->SetClosed(1);
  wire->Run();
  ZorTemporary<ZorBody> body(wire->GetResult());
  if (body && _Inputs.GeoType == ZorIBasicBodyFactory::GeoGeodesic && _Inputs.SupportBody) {
    const std::unique_ptr<ZorHybProject> projection(
        ZorCreateTopProject(_Factory, &silent, body.get(), _Inputs.SupportBody, nullptr));
    if (projection) projection->Run();
    ZorBody* projected = projection ? projection->GetResult() : nullptr;
    if (!projected) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"spline Wilson-Fohler"});
    body.reset(projected);
  }
  if (iTopData) ZorTopBasicTools::ReportBodyCreation(body.get(), iTopData->GetJournal());
  return body.release();
}
