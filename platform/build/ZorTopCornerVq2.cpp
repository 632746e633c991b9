/*
 * Builds arcs of a given radius that touch two inputs, wires or a point and a wire, in the plane
 * of a support. ComputeCorner checks the inputs, has CornerFinder flatten them into plane curves
 * and find the touching circles, then turns each circle into a sweep, a description, an arc body
 * and a journal. Lines and circles go to the engine's solver; for other curves the ways of the
 * rolling centre are crossed numerically. Descriptions and results are added in the same order,
 * which the later walk over the corners builds on.
 */
#include "build/ZorTopCornerVq2.h"

#include <BRep_Tool.hxx>
#include <Bnd_Box2d.hxx>
#include <ElCLib.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2dGcc.hxx>
#include <Geom2dGcc_Circ2d2TanRad.hxx>
#include <Geom2dGcc_QualifiedCurve.hxx>
#include <Geom2d_CartesianPoint.hxx>
#include <GeomAPI.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <cstdio>
#include <gp_Pln.hxx>
#include <optional>

#include "build/ZorTopWire.h"
#include "engine/ZorEngineAccess.h"
#include "geometry/ZorPCircle.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

namespace {

// In radians; decides when two contacts count as lying opposite each other on the circle.
constexpr double SameAngle = 1e-9;
constexpr int StepsOnSpan = 8;  // of a curve, and the least and the most on all of it
constexpr int FewestSteps = 128;
constexpr int MostSteps = 2048;
// Bounds the Newton steps from one starting place; a search that hasn't settled by then gives no
// circle.
constexpr int MostRefinements = 30;
constexpr std::size_t MostGrazing = 8;  // circles between two edges that run along each other there

// An edge in the plane, as the wire runs through it.
struct Piece {
  // The edge or its cell stays the caller's; the piece only points to it so that the journal can
  // name it later.
  ZorCell* Origin;
  Geom2dAdaptor_Curve Curve;
  int Sense;             // 1 when the wire runs along the curve
  double Start, Length;  // along the wire
};

// A wire in the plane, or a point.
struct CornerSide {
  std::vector<Piece> Pieces;
  // Set for a point, and then there are no pieces; null for a wire. Find chooses its way by this.
  ZorCell* Vertex = nullptr;
  gp_Pnt2d Point;
};

// Where the circle touches an input.
struct Contact {
  ZorCell* Origin = nullptr;
  gp_Pnt2d Point;
  gp_Vec2d Along;  // of the wire, unit; zero at a point
  // Length along the whole wire from its start, not within the one edge.
  double Position = 0;
};

struct Corner {
  gp_Pnt2d Centre;
  // In the order of the inputs, whichever of them the arc starts on.
  Contact Contacts[2];
};

// A circle that touches two edges, or an edge and a point.
struct TouchingCircle {
  gp_Pnt2d Centre;
  double OnFirst, OnSecond;  // parameters of the edges
  bool IsGrazing = false;    // its centre's ways beside the edges don't cross but touch
};

// The way of the centre of a circle that rolls along one side of a curve, or round a point.
class RollingWay {
 public:
  // Keeps a pointer to the curve, so the piece it comes from must outlive the way. A negative
  // offset lies to the right.
  RollingWay(const Geom2dAdaptor_Curve& iCurve, double iOffset)  // to the left
      : _Curve(&iCurve), _Offset(iOffset), _Low(iCurve.FirstParameter()), _High(iCurve.LastParameter()) {
    // One smooth span asks for 8 steps and gets 128, 40 spans get 320, and 300 would need 2400 but
    // get 2048.
    Sample(std::clamp(StepsOnSpan * iCurve.NbIntervals(GeomAbs_C2), FewestSteps, MostSteps));
  }
  RollingWay(const gp_Pnt2d& iPoint, double iRadius) : _Point(iPoint), _Offset(iRadius), _Low(0), _High(Zor2PI) {
    Sample(FewestSteps);
  }

  struct Step {
    double From, To;
    Bnd_Box2d Box;
  };
  const std::vector<Step>& GetSteps() const { return _Steps; }
  // Keeps a Newton step within the range of the edge. Round a point the angle is held between 0
  // and a full turn as well, not wrapped.
  double Limit(double iParam) const { return std::clamp(iParam, _Low, _High); }

  // False where the curve stops to turn back.
  bool Evaluate(double iParam, gp_Pnt2d& oPlace, gp_Vec2d& oPace) const {
    if (!_Curve) {
      const gp_Vec2d out(_Offset * std::cos(iParam), _Offset * std::sin(iParam));
      oPlace = _Point.Translated(out);
      // GetNormal turns clockwise, so its reverse is the derivative by the angle: at angle 0 and
      // radius 5, out is (5, 0) and the pace (0, 5).
      oPace = out.GetNormal().Reversed();
      return true;
    }
    gp_Vec2d first, second;
    _Curve->D2(iParam, oPlace, first, second);
    const double pace = first.Magnitude();
    if (pace <= gp::Resolution()) return false;
    oPlace.Translate(gp_Vec2d(-first.Y(), first.X()) * (_Offset / pace));
    // The derivative of the offset curve: the pace of the curve shrinks by offset times curvature.
    // On a counterclockwise circle of radius 10 an offset of 4 leaves 0.6 of it, and one of 10
    // leaves nothing, as the centre then stands still.
    oPace = first * (1 - _Offset * first.Crossed(second) / (pace * pace * pace));
    return true;
  }

 private:
  void Sample(int iCount) {
    gp_Pnt2d before, here;
    gp_Vec2d pace;
    bool hasBefore = false;
    for (int i = 0; i <= iCount; i++) {
      const double param = _Low + (_High - _Low) * i / iCount;
      const bool isThere = Evaluate(param, here, pace);
      // A step needs both of its ends, so none reaches over a place where the curve has no
      // direction.
      if (isThere && hasBefore) {
        Step step{param - (_High - _Low) / iCount, param, {}};
        step.Box.Add(before);
        step.Box.Add(here);
        // The box of the two ends alone could miss a crossing on the bulge. With ends 4 apart it
        // grows by 1 on each side.
        step.Box.Enlarge(before.Distance(here) / 4);  // it bends in between
        _Steps.push_back(step);
      }
      before = here;
      hasBefore = isThere;
    }
  }

  const Geom2dAdaptor_Curve* _Curve = nullptr;
  gp_Pnt2d _Point;
  double _Offset, _Low, _High;
  std::vector<Step> _Steps;
};

// From a place near a crossing of both ways to the crossing.
std::optional<TouchingCircle> Refine(const RollingWay& iFirst, const RollingWay& iSecond, double iOnFirst, double iOnSecond,
                                     double iResolution) {
  // Newton's method on both parameters at once: each way is replaced by its tangent, and both move
  // to where the tangents meet.
  for (int i = 0; i < MostRefinements; i++) {
    gp_Pnt2d first, second;
    gp_Vec2d firstPace, secondPace;
    if (!iFirst.Evaluate(iOnFirst, first, firstPace) || !iSecond.Evaluate(iOnSecond, second, secondPace)) return std::nullopt;
    const gp_Vec2d gap(first, second);
    const double cross = firstPace.Crossed(secondPace), paces = firstPace.Magnitude() * secondPace.Magnitude();
    // Measures the sine of the angle between the ways, as the paces are divided out.
    const bool isGrazing = std::abs(cross) <= 1e-5 * paces;
    // Where the ways only touch, the steps close in slowly, so a wider gap is accepted. With a
    // resolution of 0.001 that is 1e-5 instead of 1e-9. This comes before the test for parallel
    // ways, so that places which already agree are kept even when there is no step to take.
    if (gap.Magnitude() <= (isGrazing ? 1e-2 : 1e-6) * iResolution) return TouchingCircle{first, iOnFirst, iOnSecond, isGrazing};
    // Parallel tangents don't meet, and the division below would have nothing to divide by.
    if (std::abs(cross) <= 1e-12 * paces) return std::nullopt;
    // With paces (1, 0) and (0, 1) and a gap of (3, 2), cross is 1: the first parameter moves by 3
    // and the second by -2, and both ways arrive at the same place.
    iOnFirst = iFirst.Limit(iOnFirst + gap.Crossed(secondPace) / cross);
    iOnSecond = iSecond.Limit(iOnSecond + gap.Crossed(firstPace) / cross);
  }
  return std::nullopt;
}

// Takes a bounded time, however the curves run.
void Cross(const RollingWay& iFirst, const RollingWay& iSecond, double iResolution, std::vector<TouchingCircle>& ioCircles) {
  // Kept apart from ioCircles so that the grazing circles are counted for this pair of ways alone:
  // eight stay, while nine are all dropped.
  std::vector<TouchingCircle> found;
  for (const RollingWay::Step& first : iFirst.GetSteps())
    for (const RollingWay::Step& second : iSecond.GetSteps()) {
      // The cheap test on the boxes spares most pairs of steps the refinement.
      if (first.Box.IsOut(second.Box)) continue;
      const std::optional<TouchingCircle> circle =
          Refine(iFirst, iSecond, (first.From + first.To) / 2, (second.From + second.To) / 2, iResolution);
      // Several pairs of steps may lead to one crossing, which is then kept once. The lambda reads
      // the circle and so may run only after the check that there is one.
      const auto isSame = [&](const TouchingCircle& known) { return known.Centre.Distance(circle->Centre) <= iResolution; };
      if (circle && std::ranges::none_of(found, isSame)) found.push_back(*circle);
    }
  // Where both ways are one, there is no end of circles and none that is meant.
  if (std::ranges::count_if(found, &TouchingCircle::IsGrazing) > static_cast<std::ptrdiff_t>(MostGrazing))
    std::erase_if(found, &TouchingCircle::IsGrazing);
  ioCircles.insert(ioCircles.end(), found.begin(), found.end());
}

// An arc from one angle to another, clockwise when that is less.
struct Sweep {
  double From, To;
};

// Works in the coordinates of one plane, with its origin and first direction as origin and x axis.
// MakeSide brings each input there, and Find pairs the pieces of both, has FindCircles propose
// circles and lets Collect keep those that really touch within the edges.
class CornerFinder {
 public:
  CornerFinder(const ZorMathPlane& iPlane, double iRadius, double iResolution)
      : _Plane(gp_Ax3(ToEngine(iPlane.GetOrigin()), gp_Dir(ToEngine(iPlane.GetNormal())),
                      gp_Dir(ToEngine(iPlane.GetFirstDirection())))),
        _Radius(iRadius),
        _Resolution(iResolution) {}

  CornerSide MakeSide(const ZorBody* iInput) const {
    CornerSide side;
    const ZorDomain* const domain = iInput->GetDomain(1);
    double length = 0;
    for (const ZorDomain::Entry& entry : domain->GetEntries()) {
      // A vertex makes the input a point; it adds no piece and no length.
      if (const auto* const vertex = dynamic_cast<const ZorVertex*>(entry.Cell.Get())) {
        side.Vertex = entry.Cell;
        side.Point = ToPlane(ToEngine(vertex->GetMathPoint()));
        continue;
      }
      double first = 0, last = 0;
      const TopoDS_Edge& edge = TopoDS::Edge(ShapeOf(entry.Cell.Get()));
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
      // Called only for the exception it raises when a point is off the plane; the flat
      // coordinates are dropped. It stands before the conversion, which expects a curve in the
      // plane.
      for (const double ratio : {0., 0.3, 0.7, 1.}) ToPlane(curve->Value(first + (last - first) * ratio));
      // The limits of the edge are carried over as they are, since the flat curve keeps the
      // parameter of the one in space.
      const Geom2dAdaptor_Curve flat(GeomAPI::To2d(curve, _Plane), first, last);
      const double edgeLength = GCPnts_AbscissaPoint::Length(flat);
      // Start is the length of the edges before this one: edges of 10 and 5 start at 0 and 10.
      side.Pieces.push_back({entry.Cell, flat, entry.Orientation, length, edgeLength});
      length += edgeLength;
    }
    return side;
  }

  std::vector<Corner> Find(const CornerSide& iFirst, const CornerSide& iSecond) const {
    std::vector<Corner> corners;
    // The search needs an edge in first place, so a point there swaps the inputs and afterwards
    // the contacts. Both must not be points, or the call would swap them without end;
    // ComputeCorner refuses that case before it gets here.
    if (iFirst.Vertex) {
      corners = Find(iSecond, iFirst);
      for (Corner& corner : corners) std::swap(corner.Contacts[0], corner.Contacts[1]);
      return corners;
    }
    for (const Piece& first : iFirst.Pieces) {
      // With a point as second input the inner loop has no pieces to go through, so just one of
      // these two statements does any work.
      if (iSecond.Vertex) Collect(FindCircles(first, nullptr, iSecond.Point), first, nullptr, iSecond, corners);
      for (const Piece& second : iSecond.Pieces) Collect(FindCircles(first, &second, {}), first, &second, iSecond, corners);
    }
    return corners;
  }

 private:
  // The second one is the point when there is no edge.
  std::vector<TouchingCircle> FindCircles(const Piece& iFirst, const Piece* iSecond, const gp_Pnt2d& iPoint) const {
    // Relies on the order of the engine's enumeration, in which the line and the circle come
    // first.
    const auto isSimple = [](const Piece& piece) { return piece.Curve.GetType() <= GeomAbs_Circle; };
    std::vector<TouchingCircle> circles;
    if (isSimple(iFirst) && (!iSecond || isSimple(*iSecond))) {  // the engine has closed forms
      // Unqualified asks for solutions on either side of the curve; unwanted sides are dropped
      // later, by IsWanted in ComputeCorner.
      const Geom2dGcc_QualifiedCurve first = Geom2dGcc::Unqualified(iFirst.Curve);
      const Geom2dGcc_Circ2d2TanRad solver =
          iSecond ? Geom2dGcc_Circ2d2TanRad(first, Geom2dGcc::Unqualified(iSecond->Curve), _Radius, _Resolution)
                  : Geom2dGcc_Circ2d2TanRad(first, new Geom2d_CartesianPoint(iPoint), _Radius, _Resolution);
      // Solutions are numbered from 1. The solver treats the curves with a tolerance, and Touch
      // checks again that a contact lies on its edge.
      for (int i = 1; solver.IsDone() && i <= solver.NbSolutions(); i++) {
        TouchingCircle circle{solver.ThisSolution(i).Location(), 0, 0};
        double onCircle = 0;
        gp_Pnt2d point;
        solver.Tangency1(i, onCircle, circle.OnFirst, point);
        solver.Tangency2(i, onCircle, circle.OnSecond, point);
        circles.push_back(circle);
      }
      return circles;
    }
    // The centre of a touching circle is one radius away from both inputs, hence on a crossing of
    // two such ways. Two edges with two sides each make four pairs, an edge and a point two.
    std::vector<RollingWay> others;
    if (iSecond)
      for (const double side : {1., -1.}) others.emplace_back(iSecond->Curve, side * _Radius);
    else
      others.emplace_back(iPoint, _Radius);
    for (const double side : {1., -1.}) {
      const RollingWay way(iFirst.Curve, side * _Radius);
      for (const RollingWay& other : others) Cross(way, other, _Resolution, circles);
    }
    return circles;
  }

  // Raises when the point doesn't lie in the plane.
  gp_Pnt2d ToPlane(const gp_Pnt& iPoint) const {
    if (_Plane.Distance(iPoint) > _Resolution) ZorRaise(ZorErrors::TopOpInNotLyingOn);
    // The products with both unit axes are the flat coordinates.
    const gp_Vec offset(_Plane.Location(), iPoint);
    return {offset * gp_Vec(_Plane.Position().XDirection()), offset * gp_Vec(_Plane.Position().YDirection())};
  }

  void Collect(const std::vector<TouchingCircle>& iCircles, const Piece& iFirst, const Piece* iSecond,
               const CornerSide& iSecondSide, std::vector<Corner>& ioCorners) const {
    // For a point the second parameter goes unused, and its contact is the point itself, without
    // direction or position.
    for (const auto& [centre, onFirst, onSecond, isGrazing] : iCircles) {
      const std::optional<Contact> first = Touch(iFirst, onFirst, centre);
      const std::optional<Contact> second =
          iSecond ? Touch(*iSecond, onSecond, centre) : Contact{iSecondSide.Vertex, iSecondSide.Point, {}, 0};
      // Where both contacts fall together there is no arc between them, as at a joint where the
      // inputs meet smoothly.
      if (!first || !second || first->Point.Distance(second->Point) <= _Resolution) continue;
      // At a smooth joint of two edges both have it.
      const bool isKnown = std::ranges::any_of(ioCorners, [&](const Corner& known) {
        return known.Centre.Distance(centre) <= _Resolution && known.Contacts[0].Point.Distance(first->Point) <= _Resolution &&
               known.Contacts[1].Point.Distance(second->Point) <= _Resolution;
      });
      if (!isKnown) ioCorners.push_back({centre, {*first, *second}});
    }
  }

  // The contact at that parameter, if it lies on the edge.
  std::optional<Contact> Touch(const Piece& iPiece, double iParam, const gp_Pnt2d& iCentre) const {
    const double first = iPiece.Curve.FirstParameter(), last = iPiece.Curve.LastParameter();
    double param = iParam;
    // The solver may give an angle from another turn, which is first brought into the period that
    // begins at the start of the edge.
    if (iPiece.Curve.Curve()->IsPeriodic()) param = ElCLib::InPeriod(param, first, first + iPiece.Curve.Curve()->Period());
    // The resolution is a distance; this is how much of the parameter it makes up on this curve.
    const double slack = iPiece.Curve.Resolution(_Resolution);
    // A contact a hair before the start was moved to the far end of the period. On an arc from 0
    // to 1, -1e-10 became about 6.283; going back one period makes it -1e-10 again, which the
    // slack lets pass and the clamp sets to 0.
    if (param > last + slack && iPiece.Curve.Curve()->IsPeriodic()) param -= iPiece.Curve.Curve()->Period();
    if (param < first - slack || param > last + slack) return std::nullopt;
    param = std::clamp(param, first, last);
    Contact contact{iPiece.Origin, {}, {}, 0};
    iPiece.Curve.D1(param, contact.Point, contact.Along);
    // Makes the tangent a unit vector and turns it round where the wire runs against the curve.
    contact.Along *= iPiece.Sense / contact.Along.Magnitude();
    // Asked after the clamp, which may have moved the point, so that a contact kept here is still
    // one radius from the centre.
    if (std::abs(contact.Point.Distance(iCentre) - _Radius) > _Resolution) return std::nullopt;
    const double length = GCPnts_AbscissaPoint::Length(iPiece.Curve, first, param);
    // On an edge of length 10 that starts at 20 and is run backwards, a contact 3 along the curve
    // has position 20 + 10 - 3 = 27.
    contact.Position = iPiece.Start + (iPiece.Sense > 0 ? length : iPiece.Length - length);
    return contact;
  }

  gp_Pln _Plane;
  double _Radius, _Resolution;
};

// Between -pi and pi, counted from the x axis of the plane, as seen from the centre.
double AngleOf(const Corner& iCorner, int iContact) {
  const gp_Vec2d radius(iCorner.Centre, iCorner.Contacts[iContact].Point);
  return std::atan2(radius.Y(), radius.X());
}

// The shorter way from one contact to the other, or the part of the circle that is wanted instead.
Sweep FindSweep(const Corner& iCorner, int iStart, ZorCircleMode iMode, double iFromDegrees, double iToDegrees) {
  const double from = AngleOf(iCorner, iStart);
  // The remainder picks the shorter way across the jump at pi: from 3 to -3 the difference of -6
  // becomes about 0.283.
  double direct = std::remainder(AngleOf(iCorner, 1 - iStart) - from, Zor2PI);
  if (direct < SameAngle - ZorPI) direct += Zor2PI;  // both ways are as long: the same one every time
  const double sense = direct < 0 ? -1 : 1;
  constexpr double degree = ZorPI / 180;
  switch (iMode) {
    case ZorCircleDirect:
      return {from, from + direct};
    case ZorCircleComplementary:
      // Goes round the other way to the same contact: a direct arc of 90 degrees gives 90 - 360 =
      // -270.
      return {from, from + direct - sense * Zor2PI};
    case ZorCircleAngular:
      // Angles follow the sense of the direct arc. If that is clockwise from 30 degrees, 0 and 90
      // give an arc from 30 to -60.
      return {from + sense * iFromDegrees * degree, from + sense * iToDegrees * degree};
    default:
      return {from, from + sense * Zor2PI};
  }
}

ZorTopTangentCurveData Describe(const Corner& iCorner, double iRadius, const Sweep& iSweep) {
  ZorTopTangentCurveData data;
  data.Length = iRadius * std::abs(iSweep.To - iSweep.From);
  for (const int input : {0, 1}) {
    const Contact& contact = iCorner.Contacts[input];
    const gp_Vec2d inwards(contact.Point, iCorner.Centre);
    // A point has no direction and so no sides; its entries keep their initial values.
    if (contact.Along.SquareMagnitude() == 0) continue;
    // The sense is that of the sweep that is built, so the complementary arc has the opposite
    // tangent sides from the direct one.
    const bool isLeft = contact.Along.Crossed(inwards) > 0, isCounterclockwise = iSweep.To > iSweep.From;
    data.CurvatureSide[input] = isLeft ? 1 : -1;
    // A counterclockwise arc has its centre on the left. For a wire that runs along (1, 0) with
    // the centre 5 above the contact, the centre is left, and a counterclockwise arc leaves along
    // (1, 0) too, which gives 1.
    data.TangentSide[input] = isLeft == isCounterclockwise ? 1 : -1;
    data.Position[input] = contact.Position;
  }
  return data;
}

ZorBody* BuildArc(ZorPlane* iPlane, const gp_Pnt2d& iCentre, double iRadius, const Sweep& iSweep) {
  // The limits have to ascend, so a clockwise sweep is told by the orientation instead: from 2 to
  // 0.5 becomes the limits 0.5 to 2 with -1.
  ZorTemporary<ZorPCircle> circle(ZorPCircle::Create(iPlane, {iCentre.X(), iCentre.Y()}, iRadius,
                                                     std::min(iSweep.From, iSweep.To), std::max(iSweep.From, iSweep.To)));
  const ZorLimitedCurve arc{circle.get(), circle->GetLimits(), static_cast<short>(iSweep.To > iSweep.From ? 1 : -1)};
  ZorTopWire wire(iPlane->GetFactory(), nullptr, {&arc, 1});
  wire.Run();
  // Given up only after the run, so that the temporary still holds the circle if the run raises.
  circle.release();  // the wire lies on it
  return wire.GetResult();
}

// A new journal: the arc from the cells that it touches, and its ends.
ZorQelJournalList* TellOrigins(const Corner& iCorner, const ZorBody& iArc, ZorSoftwareConfiguration* iConfiguration) {
  auto* const journal = new ZorQelJournalList(iConfiguration);
  ZorListPtr<ZorGeometry> origins;
  for (const Contact& contact : iCorner.Contacts) origins.Append(contact.Origin);
  journal->ReportCreation(origins, iArc.GetDomain(1)->GetCell(1));
  ZorVertex* ends[2] = {};
  // The cast holds because BuildArc has ZorTopWire make this domain.
  static_cast<ZorWire*>(iArc.GetDomain(1))->GetExtremities(ends[0], ends[1]);
  // The ends are told apart by the numbers 1 and 2, in the order in which the wire gives them; a
  // missing one is passed over.
  for (const int end : {0, 1})
    if (ends[end]) journal->ReportCreation({}, ends[end], ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(end + 1)));
  return journal;
}

// Asks for a single domain with at least one cell, of a dimension within the bounds. Null is
// tested first because the other tests read the body, and the error for the dimension names the
// highest one allowed.
void RequireInput(const ZorBody* iBody, int iLowest, int iHighest) {
  if (!iBody) ZorRaise(ZorErrors::TopOpInNull);
  if (iBody->GetNumberOfDomains() != 1 || iBody->GetDomain(1)->GetNumberOfCells() == 0)
    ZorRaise(ZorErrors::TopOpInInvalidBodySize);
  const int dimension = iBody->GetDomain(1)->GetDimension();
  if (dimension < iLowest || dimension > iHighest) ZorRaise(ZorErrors::TopOpInInvalidDimension, std::to_string(iHighest).c_str());
}

ZorPlane* RequirePlane(const ZorBody* iShell) {
  RequireInput(iShell, 2, 2);
  // The cast to a face relies on the check above, which lets only dimension 2 through.
  ZorSurface* const surface = static_cast<ZorFace*>(iShell->GetDomain(1)->GetCell(1))->GetSurface();
  auto* const plane = dynamic_cast<ZorPlane*>(surface);
  if (!plane) ZorRaise(ZorErrors::TopOpInNotPlanar_ERR_5001);
  return plane;
}

}  // namespace

// Takes the inputs as they come; they are checked when the corner is computed.
ZorTopCornerVq2::ZorTopCornerVq2(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                 ZorBody* iSupport, double iRadius, int iInputs)
    : ZorTopCorner(iFactory, iTopData, iInputs), _Inputs{iFirst, iSecond}, _Radius(iRadius), _Support(iSupport) {}

int ZorTopCornerVq2::GetStartInput(int& oInput) {
  // Values other than 2 mean the first input, just as in ComputeCorner.
  oInput = _BeginOfCorner == 2 ? 2 : 1;
  return 0;
}

void ZorTopCornerVq2::SetCurvatureOrientations(int iFirst, int iSecond, int iThird) {
  const int sides[] = {iFirst, iSecond, iThird};
  // Values other than 1 and -1 are stored as 0: (1, 5, -1) becomes 1, 0, -1. Inputs are numbered
  // from 1 there.
  for (const int input : {0, 1, 2}) SetCurvatureOrientation(std::abs(sides[input]) == 1 ? sides[input] : 0, input + 1);
}
void ZorTopCornerVq2::GetCurvatureOrientations(int& oFirst, int& oSecond, int& oThird) {
  oFirst = GetCurvatureOrientation(1);
  oSecond = GetCurvatureOrientation(2);
  // This operator has two inputs, so the third side is reported as 0 whatever was set.
  oThird = 0;
}

// The angles matter in ZorCircleAngular only, and a change takes effect with the next computation.
void ZorTopCornerVq2::SetCircleMode(ZorCircleMode iMode, double iStart, double iEnd) {
  _CircleMode = iMode;
  _StartAngle = iStart;
  _EndAngle = iEnd;
}
void ZorTopCornerVq2::GetCircleMode(ZorCircleMode& oMode, double& oStart, double& oEnd) {
  oMode = _CircleMode;
  oStart = _StartAngle;
  oEnd = _EndAngle;
}

int ZorTopCornerVq2::ComputeCorner() {
  // Old results and their descriptions go first, so a run that raises doesn't leave those of an
  // earlier one behind.
  ReleaseResults();
  SetTangentCurveData({});
  if (_SupportTrimmingMode != 0) ZorRaiseNotImplemented("corner joined with its trimmed inputs");
  for (const ZorBody* input : _Inputs) RequireInput(input, 0, 1);
  // Two points pass the check above one by one, but at least one input must be a wire.
  if (_Inputs[0]->GetDimension() + _Inputs[1]->GetDimension() == 0) ZorRaise(ZorErrors::TopOpInInvalidDimension, "1");
  // Written as a negation so that a radius that is not a number is refused too.
  if (!(_Radius > GetFactory()->GetResolution())) {
    char reason[64];
    std::snprintf(reason, sizeof reason, "nothing has a radius of %g mm", _Radius);
    ZorRaise(ZorErrors::TopOpIntInvalidInput, reason);
  }
  ZorPlane* const plane = RequirePlane(_Support);

  std::vector<Corner> corners;
  CallEngine("corner", [&] {
    const CornerFinder finder(plane->GetMathPlane(), _Radius, GetFactory()->GetResolution());
    corners = finder.Find(finder.MakeSide(_Inputs[0]), finder.MakeSide(_Inputs[1]));
  });
  std::vector<ZorTopTangentCurveData> descriptions;
  for (const Corner& corner : corners) {
    // Contacts are counted from 0, so a beginning on input 2 is contact 1.
    const Sweep sweep = FindSweep(corner, _BeginOfCorner == 2 ? 1 : 0, _CircleMode, _StartAngle, _EndAngle);
    const ZorTopTangentCurveData data = Describe(corner, _Radius, sweep);
    // Can only be asked now, since the tangent sides depend on the sweep; an unwanted corner is
    // dropped before anything is built for it.
    if (!IsWanted(data)) continue;
    ZorBody* body = BuildArc(plane, corner.Centre, _Radius, sweep);
    ZorQelJournalList* journal = TellOrigins(corner, *body, GetTopData()->GetSoftwareConfiguration());
    AddResults(&body, &journal, 1);
    // Added together with the result and never without it, so that both lists stay in step.
    descriptions.push_back(data);
  }
  SetTangentCurveData(std::move(descriptions));
  // Finding no corner is reported as 1 and not raised.
  return GetNumberOfResults() > 0 ? 0 : 1;
}

ZorBody* ZorTopCornerVq2::GetCornerFromInner(int iTangent1, int iTangent2, int, int iCurvature1, int iCurvature2, int,
                                             int iDiscriminationIndex, ZorQelJournalList* ioJournal) {
  // Uses the operator's own walk: a corner that is found becomes the current one, and a search in
  // vain leaves the walk at its end. The sides for a third input are ignored.
  for (RewindCorners(); NextCorner();) {
    const ZorTopTangentCurveData& data = *GetCurrentData();
    if (data.TangentSide[0] == iTangent1 && data.TangentSide[1] == iTangent2 && data.CurvatureSide[0] == iCurvature1 &&
        data.CurvatureSide[1] == iCurvature2 && data.Index == iDiscriminationIndex)
      return GetCurrentCorner(ioJournal);
  }
  return nullptr;
}

ZorTopCorner* CreateTopCornerBiTgt(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                   ZorBody* iSupport, double iRadius) {
  // Only missing objects give null here; an unfit radius or body raises when the corner is
  // computed.
  if (!iFactory || !iFirst || !iSecond || !iSupport) return nullptr;
  return new ZorTopCornerVq2(iFactory, iTopData, iFirst, iSecond, iSupport, iRadius);
}
