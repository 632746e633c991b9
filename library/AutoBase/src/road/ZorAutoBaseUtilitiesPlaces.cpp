/*
 * Evaluates places, tangents and normals at the ends of edges and at vertices, carries a place
 * from one long border of a fillet strip to another, and reads descendants from journals. Most of
 * the work is changing between parameters: a value on an edge curve is converted to the curve the
 * edge has on a surface, and evaluated there to give a surface parameter. The fillet queries first
 * settle along which parameter the surface bends more, and accept only borders that run straight
 * across that direction.
 */
#include "AreThere.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "geometry/ZorLocalAnalysis2D.h"
#include "persistent/ZorTopJournalSpy.h"
#include "topology/ZorFaceBorder.h"
#include "topology/ZorTopTools.h"

// Places on edges and faces, and what journals tell of them.

using Utilities = ZorAutoBaseUtilities;

// Any number below 1 means the start, and 1 or more the end.
static ZorCrvParam GetParamAtEnd(int iEnd, const ZorEdge* iEdge) {
  return iEnd < 1 ? iEdge->GetStartParam() : iEdge->GetEndParam();
}

// An edge that runs against its curve has orientation -1, which reverses the tangent. Its length
// is left as it comes.
void Utilities::EvalTangent(int iEnd, const ZorEdge* iEdge, ZorMathVector& oTangent) const {
  if (!AreThere(iEdge)) return;
  short orientation = 1;
  iEdge->GetEdgeCurve(&orientation);
  oTangent = iEdge->GetTangent(GetParamAtEnd(iEnd, iEdge)) * orientation;
}

// Gives the direction that leads from the edge into the face, square to both normal and tangent.
// oDirection stays as it was when the edge has no curve or no single side on the face, or when
// there is no normal.
void Utilities::ComputeInsideDirection(int iEnd, const ZorEdge* iEdge, const ZorFace* iFace, ZorMathVector& oDirection) const {
  if (!AreThere(iEdge, iFace)) return;
  const ZorPCurve* const onFace = iEdge->GetPCurve(iFace);
  const short side = iEdge->GetSide(iFace);
  if (!AreThere(onFace) || side == 0) return;
  const ZorCrvParam param = GetParamAtEnd(iEnd, iEdge);
  ZorMathDirection normal;
  if (!iFace->GetNormal(onFace->EvalSurParam(iEdge->GetEdgeCurve()->Convert(param, onFace)), normal)) return;
  // With normal (0, 0, 1) and tangent (1, 0, 0) the product is (0, 1, 0); side -1 turns it to (0,
  // -1, 0).
  oDirection = (normal ^ iEdge->GetTangent(param)) * (side == -1 ? -1 : 1);
}

void Utilities::GetVertexMathPoint(const ZorVertex* iVertex, ZorMathPoint& oPoint) const {
  if (AreThere(iVertex) && AreThere(iVertex->GetPoint())) oPoint = iVertex->GetMathPoint();
}

// By what its point knows of the surface, else by an edge of the face that ends there.
static bool FindParamOnFace(const ZorVertex* iVertex, const ZorFace* iFace, ZorSurParam& oParam) {
  // The vertex must have a point. Surfaces are compared by pointer, so only a point that lies on
  // this very surface object helps here.
  const ZorSurface* const surface = iFace->GetSurface();
  for (ZorPoint* const point : iVertex->GetPoint()->GetPoints()) {
    if (const auto* const onSurface = dynamic_cast<const ZorPointOnSurface*>(point);
        onSurface && onSurface->GetSurface() == surface) {
      oParam = onSurface->GetParam();
      return true;
    }
    const auto* const onEdge = dynamic_cast<const ZorPointOnEdgeCurve*>(point);
    // The point's parameter belongs to the edge curve and has to be converted before the curve on
    // the surface can be evaluated.
    if (const ZorPCurve* const curve = onEdge ? onEdge->GetEdgeCurve()->GetPCurve(surface) : nullptr) {
      oParam = curve->EvalSurParam(onEdge->GetEdgeCurve()->Convert(onEdge->GetParam(), curve));
      return true;
    }
  }
  // Only edges with a side on this face will do, since others ending at the vertex may belong to
  // other faces.
  for (const ZorEdge* const edge : iVertex->GetEdges())
    if (const ZorPCurve* const curve = edge->GetSide(iFace) != 0 ? edge->GetPCurve(iFace) : nullptr) {
      oParam = curve->EvalSurParam(edge->GetEdgeCurve()->Convert(edge->GetParam(iVertex), curve));
      return true;
    }
  return false;
}

// Passing oIsFound means that the caller deals with a missing parameter; without it, that is an
// internal error. oSurface is filled in either case.
void Utilities::GetVertexGeometryOnFace(const ZorVertex* iVertex, const ZorFace* iFace, ZorSurParam& oParam,
                                        ZorSurface** oSurface, bool* oIsFound) const {
  if (!AreThere(iVertex, iFace)) return;
  if (oSurface) *oSurface = iFace->GetSurface();
  const bool isFound = FindParamOnFace(iVertex, iFace, oParam);
  if (oIsFound)
    *oIsFound = isFound;
  else if (!isFound)
    AutoFilletInternalError();
}

// The first face at the vertex with a parameter, a normal and a clear orientation decides. Where
// the faces meet at an angle, the result thus depends on their order.
bool Utilities::GetVertexNormalOnBody(const ZorVertex* iVertex, const ZorBody* iBody, ZorMathVector& oNormal) const {
  if (!AreThere(iVertex, iBody)) return false;
  for (const ZorFace* const face : ZorTopTools::GetBorderedFaces(iVertex, iBody)) {
    ZorSurParam param;
    ZorMathDirection normal;
    short orientation = 0;
    if (!FindParamOnFace(iVertex, face, param) || !face->GetNormal(param, normal)) continue;
    ZorTopTools::GetShell(iBody, face, &orientation);
    if (std::abs(orientation) != 1) continue;
    // The face's normal follows its surface; the orientation in the shell turns it to suit the
    // body.
    oNormal = normal * orientation;
    return true;
  }
  return false;
}

// Tells only that the box stays clear of the border, within the parameter tolerance. That is so
// for a box wholly inside the face and for one wholly outside.
bool Utilities::IsBoundingBoxNotIntersectingFaceLoop(const ZorSurLimits& iBox, const ZorFace* iFace) const {
  if (!AreThere(iFace)) return false;
  const double tolerance = Oracle()->Tolerance().Parameter();
  return std::ranges::none_of(ZorGetBorderLimits(*iFace),
                              [&](const ZorSurLimits& piece) { return iBox.IsIntersecting(piece, tolerance) != 0; });
}

// The ball's sections run along one parameter of the surface, the one in which it bends more.
static bool BendsAlongU(const ZorSurface* iFillet, const ZorSurParam& iParam) {
  const ZorLocalAnalysis2D analysis(iFillet, iParam);
  // On a cylinder of radius 5 that U runs around, this compares 0.2 with 0 and gives true. Equal
  // curvatures, as on a plane, give false and so choose V.
  return std::abs(analysis.GetCurvatureAlongDirection({1, 0})) > std::abs(analysis.GetCurvatureAlongDirection({0, 1}));
}

// A long border of a strip is straight in the parameters of its surface and has one place along the sections.
static bool IsContact(const ZorPCurve* iCurve, bool iAlongU) {
  if (!iCurve || !iCurve->IsPLine()) return false;
  // The curve is straight, so its direction at the low end holds for all of it.
  const ZorSurParam speed = iCurve->EvalSurParam(iCurve->GetLimits().GetLow(), 1);
  constexpr double slant = 1e-6;
  // With sections along U, a direction of (0, 2) passes, while (0.001, 2) fails because 0.001 is
  // more than 0.000002.
  return iAlongU ? std::abs(speed.U) <= slant * std::abs(speed.V) : std::abs(speed.V) <= slant * std::abs(speed.U);
}

// Follows the section through a place on one long border to another long border. Both borders have
// a fixed parameter along the sections, so the section meets the contact where the other parameter
// is the same. oParam is set only on success.
bool Utilities::ReportParamOnFilletSurfaceContact(const ZorSurface* iFillet, const ZorPCurve* iCurve, const ZorCrvParam& iParam,
                                                  const ZorPCurve* iContact, ZorCrvParam& oParam) const {
  if (!AreThere(iFillet, iCurve, iContact)) return false;
  const ZorSurParam place = iCurve->EvalSurParam(iParam);
  const bool alongU = BendsAlongU(iFillet, place);
  if (!IsContact(iCurve, alongU) || !IsContact(iContact, alongU)) return false;
  const auto placeAlong = [&](const ZorSurParam& param) { return alongU ? param.V : param.U; };
  const ZorCrvParam low = iContact->GetLimits().GetLow(), high = iContact->GetLimits().GetHigh();
  const double speed = placeAlong(iContact->EvalSurParam(low, 1));
  // Solves a linear equation. If the contact starts at 0 with V = 2 and gains 0.5 for each unit, a
  // place with V = 4 lies at 0 + (4 - 2) / 0.5 = 4.
  const double value = low.GetValue() + (placeAlong(place) - placeAlong(iContact->EvalSurParam(low))) / speed;
  // Dividing by the speed turns the resolution from a surface parameter into one on the contact:
  // 0.001 at speed 0.5 becomes 0.002.
  const double slack = Factory()->GetResolution() / std::abs(speed);
  // Written as a negation so that a value that is not a number is refused as well.
  if (!(value >= low.GetValue() - slack && value <= high.GetValue() + slack)) return false;
  // A value let in by the slack may lie just outside the limits, so it is brought back to the
  // nearest end.
  oParam = iContact->CreateParam(std::clamp(value, low.GetValue(), high.GetValue()));
  return true;
}

// Gives the surface's derivative along its sections at a place on a long border. It points towards
// the growing parameter, not necessarily into the face, and is not brought to unit length.
bool Utilities::GetFilletSection(const ZorFace* iFace, const ZorEdge* iBorder, const ZorCrvParam& iParam,
                                 ZorMathVector& oWay) const {
  if (!AreThere(iFace, iBorder)) return false;
  const ZorPCurve* const border = iBorder->GetPCurve(iFace);
  if (!border) return false;
  const ZorSurface* const strip = iFace->GetSurface();
  const ZorSurParam place = border->EvalSurParam(iBorder->GetEdgeCurve()->Convert(iParam, border));
  const bool alongU = BendsAlongU(strip, place);
  const ZorMathVector2D along = alongU ? ZorMathVector2D{1, 0} : ZorMathVector2D{0, 1};
  const double bend = std::abs(ZorLocalAnalysis2D(strip, place).GetCurvatureAlongDirection(along));
  // Curvature times length is an angle: 0.2 over a length of 10 gives 2 radians. A strip that
  // turns less than the angle tolerance over the border's length is too flat to have a clear
  // section.
  if (!IsContact(border, alongU) || bend * iBorder->GetLength() < Oracle()->Tolerance().Angle()) return false;
  ZorSurEvalLocal local;
  strip->Eval(place, ZorSurEvalCommand::First, local);
  oWay = alongU ? local.U : local.V;
  return true;
}

// The curve that the edge has on another surface.
static ZorPCurve* FindCurveBeyond(const ZorEdge* iEdge, const ZorSurface* iSurface) {
  ZorEdgeCurveIterator curves(iEdge->GetEdgeCurve());
  curves.SetLeafScan(1);
  while (ZorCurve* const curve = curves.Next())
    if (auto* const beyond = dynamic_cast<ZorPCurve*>(curve); beyond && beyond->GetSurface() != iSurface) return beyond;
  return nullptr;
}

// Finds the place across the strip from a vertex: the vertex is taken as a point of one border,
// reported on another, and expressed on the surface beyond that one. The first pair of borders
// that fits is used. The outputs are reset first, so a result of false leaves no old values in
// them.
bool Utilities::ReportVertexOnFilletFace(const ZorFace* iFace, const ZorVertex* iVertex, ZorEdge*& oEdge, ZorSurParam& oParam,
                                         ZorSurface*& oSurface) const {
  oEdge = nullptr;
  oParam = {};
  oSurface = nullptr;
  if (!AreThere(iFace, iVertex)) return false;
  const ZorSurface* const fillet = iFace->GetSurface();
  const ZorListPtrZorEdge edges = ZorTopTools::GetAllEdges(iFace);
  for (const ZorEdge* const edge : edges) {
    if (edge->GetStartVertex() != iVertex && edge->GetEndVertex() != iVertex) continue;
    const ZorPCurve* const curve = edge->GetPCurve(iFace);
    if (!curve) continue;
    const ZorCrvParam param = edge->GetEdgeCurve()->Convert(edge->GetParam(iVertex), curve);
    for (ZorEdge* const other : edges) {
      // The edge itself is left out, as it would only report the vertex's own place.
      const ZorPCurve* const contact = other == edge ? nullptr : other->GetPCurve(iFace);
      ZorPCurve* const beyond = FindCurveBeyond(other, fillet);
      ZorCrvParam reported;
      if (!contact || !beyond || !ReportParamOnFilletSurfaceContact(fillet, curve, param, contact, reported)) continue;
      oEdge = other;
      // The reported parameter belongs to the contact's curve on the strip, so it goes through the
      // edge curve to the curve on the neighbouring surface before it is evaluated.
      oParam = beyond->EvalSurParam(other->GetEdgeCurve()->Convert(reported, beyond));
      oSurface = beyond->GetSurface();
      return true;
    }
  }
  return false;
}

// Gives the first edge among the last descendants of the curve; others are ignored, and null means
// there is none.
ZorEdge* Utilities::FollowCurveWithJournal(ZorPCurve* iCurve, const ZorQelJournalList* iJournal) const {
  if (!AreThere(iCurve, iJournal)) return nullptr;
  ZorQelJournal::Objects lasts;
  iJournal->FindLasts(iCurve, lasts, 1);
  for (ZorGeometry* const last : lasts)
    if (auto* const edge = dynamic_cast<ZorEdge*>(last)) return edge;
  return nullptr;
}

// Edges are added to ioEdges, which keeps its content. The result tells whether the journal leads
// from the face to any cell but itself, so it can be true with no edge added.
bool Utilities::GetEdgesFromFaceThroughCreateAndModify(const ZorFace* iFace, const ZorQelJournalList* iJournal,
                                                       ZorListPtrZorEdge& ioEdges, bool iOnlyWithLineOnFace) const {
  if (!AreThere(iFace, iJournal)) return false;
  ZorTopJournalSpy spy(Configuration());
  spy.SetChildEdgeShouldHaveAPLineOnParentFace(iOnlyWithLineOnFace);
  ZorListPtrZorCell found;
  spy.SpyCell(iJournal, iFace, found);
  for (ZorCell* const cell : found)
    if (cell->GetDimension() == 1) ioEdges.Append(static_cast<ZorEdge*>(cell));
  return std::ranges::any_of(found, [&](const ZorCell* cell) { return cell != iFace; });
}
