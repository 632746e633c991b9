#include "build/ZorTopCornerVq2.h"

#include <BRep_Tool.hxx>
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
#include <gp_Pln.hxx>
#include <optional>

#include "build/ZorTopWire.h"
#include "engine/ZorEngineAccess.h"
#include "geometry/ZorPCircle.h"
#include "system/ZorError.h"

namespace {

constexpr double SameAngle = 1e-9;
constexpr int MostSolutions = 16;  // that the engine finds between two curves
constexpr int DeepestHalving = 8;

// An edge in the plane, as the wire runs through it.
struct Piece {
  ZorCell* Origin;
  Geom2dAdaptor_Curve Curve;
  int Sense;             // 1 when the wire runs along the curve
  double Start, Length;  // along the wire
};

// A wire in the plane, or a point.
struct Side {
  std::vector<Piece> Pieces;
  ZorCell* Vertex = nullptr;
  gp_Pnt2d Point;
};

// Where the circle touches an input.
struct Contact {
  ZorCell* Origin = nullptr;
  gp_Pnt2d Point;
  gp_Vec2d Along;  // of the wire, unit; zero at a point
  double Position = 0;
};

struct Corner {
  gp_Pnt2d Centre;
  Contact Contacts[2];
};

// An arc from one angle to another, clockwise when that is less.
struct Sweep {
  double From, To;
};

class CornerFinder {
 public:
  CornerFinder(const ZorMathPlane& iPlane, double iRadius, double iResolution)
      : _Plane(gp_Ax3(ToEngine(iPlane.GetOrigin()), gp_Dir(ToEngine(iPlane.GetNormal())),
                      gp_Dir(ToEngine(iPlane.GetFirstDirection())))),
        _Radius(iRadius),
        _Resolution(iResolution) {}

  Side MakeSide(const ZorBody* iInput) const {
    Side side;
    const ZorDomain* const domain = iInput->GetDomain(1);
    double length = 0;
    for (const ZorDomain::Entry& entry : domain->GetEntries()) {
      if (const auto* const vertex = dynamic_cast<const ZorVertex*>(entry.Cell.Get())) {
        side.Vertex = entry.Cell;
        side.Point = ToPlane(ToEngine(vertex->GetMathPoint()));
        continue;
      }
      double first = 0, last = 0;
      const TopoDS_Edge& edge = TopoDS::Edge(ShapeOf(entry.Cell.Get()));
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
      for (const double ratio : {0., 0.3, 0.7, 1.}) ToPlane(curve->Value(first + (last - first) * ratio));
      const Geom2dAdaptor_Curve flat(GeomAPI::To2d(curve, _Plane), first, last);
      const double edgeLength = GCPnts_AbscissaPoint::Length(flat);
      side.Pieces.push_back({entry.Cell, flat, entry.Orientation, length, edgeLength});
      length += edgeLength;
    }
    return side;
  }

  std::vector<Corner> Find(const Side& iFirst, const Side& iSecond) const {
    std::vector<Corner> corners;
    if (iFirst.Vertex) {
      corners = Find(iSecond, iFirst);
      for (Corner& corner : corners) std::swap(corner.Contacts[0], corner.Contacts[1]);
      return corners;
    }
    for (const Piece& first : iFirst.Pieces) {
      if (iSecond.Vertex) Search({&first, nullptr, first.Curve, {}}, iSecond, 0, corners);
      for (const Piece& second : iSecond.Pieces) Search({&first, &second, first.Curve, second.Curve}, iSecond, 0, corners);
    }
    return corners;
  }

 private:
  // Two edges, or one when the other input is a point, and the parts of them that are searched.
  struct Pair {
    const Piece *First, *Second;
    Geom2dAdaptor_Curve FirstPart, SecondPart;
  };

  // The engine stops at a number of solutions: parts that reach it are halved.
  void Search(const Pair& iPair, const Side& iSecondSide, int iDepth, std::vector<Corner>& ioCorners) const {
    const Geom2dGcc_QualifiedCurve first = Geom2dGcc::Unqualified(iPair.FirstPart);
    const Geom2dGcc_Circ2d2TanRad solver =
        iPair.Second ? Geom2dGcc_Circ2d2TanRad(first, Geom2dGcc::Unqualified(iPair.SecondPart), _Radius, _Resolution)
                     : Geom2dGcc_Circ2d2TanRad(first, new Geom2d_CartesianPoint(iSecondSide.Point), _Radius, _Resolution);
    if (!solver.IsDone()) return;
    if (solver.NbSolutions() < MostSolutions || iDepth == DeepestHalving) {
      Collect(solver, *iPair.First, iPair.Second, iSecondSide, ioCorners);
      return;
    }
    const bool dividesFirst = !iPair.Second || iPair.FirstPart.GetType() > GeomAbs_Circle;
    for (const bool isUpper : {false, true}) {
      Pair half = iPair;
      Geom2dAdaptor_Curve& part = dividesFirst ? half.FirstPart : half.SecondPart;
      const double low = part.FirstParameter(), high = part.LastParameter(), middle = (low + high) / 2;
      part.Load(part.Curve(), isUpper ? middle : low, isUpper ? high : middle);
      Search(half, iSecondSide, iDepth + 1, ioCorners);
    }
  }

  // Raises when the point doesn't lie in the plane.
  gp_Pnt2d ToPlane(const gp_Pnt& iPoint) const {
    if (_Plane.Distance(iPoint) > _Resolution) ZorRaise(ZorErrors::TopOpInNotLyingOn);
    const gp_Vec offset(_Plane.Location(), iPoint);
    return {offset * gp_Vec(_Plane.Position().XDirection()), offset * gp_Vec(_Plane.Position().YDirection())};
  }

  void Collect(const Geom2dGcc_Circ2d2TanRad& iSolver, const Piece& iFirst, const Piece* iSecond, const Side& iSecondSide,
               std::vector<Corner>& ioCorners) const {
    for (int i = 1; i <= iSolver.NbSolutions(); i++) {
      const gp_Pnt2d centre = iSolver.ThisSolution(i).Location();
      double onCircle = 0, onFirst = 0, onSecond = 0;
      gp_Pnt2d point;
      iSolver.Tangency1(i, onCircle, onFirst, point);
      iSolver.Tangency2(i, onCircle, onSecond, point);
      const std::optional<Contact> first = Touch(iFirst, onFirst, centre);
      const std::optional<Contact> second =
          iSecond ? Touch(*iSecond, onSecond, centre) : Contact{iSecondSide.Vertex, iSecondSide.Point, {}, 0};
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
    if (iPiece.Curve.Curve()->IsPeriodic()) param = ElCLib::InPeriod(param, first, first + iPiece.Curve.Curve()->Period());
    const double slack = iPiece.Curve.Resolution(_Resolution);
    if (param > last + slack && iPiece.Curve.Curve()->IsPeriodic()) param -= iPiece.Curve.Curve()->Period();
    if (param < first - slack || param > last + slack) return std::nullopt;
    param = std::clamp(param, first, last);
    Contact contact{iPiece.Origin, {}, {}, 0};
    iPiece.Curve.D1(param, contact.Point, contact.Along);
    contact.Along *= iPiece.Sense / contact.Along.Magnitude();
    if (std::abs(contact.Point.Distance(iCentre) - _Radius) > _Resolution) return std::nullopt;
    const double length = GCPnts_AbscissaPoint::Length(iPiece.Curve, first, param);
    contact.Position = iPiece.Start + (iPiece.Sense > 0 ? length : iPiece.Length - length);
    return contact;
  }

  gp_Pln _Plane;
  double _Radius, _Resolution;
};

double AngleOf(const Corner& iCorner, int iContact) {
  const gp_Vec2d radius(iCorner.Centre, iCorner.Contacts[iContact].Point);
  return std::atan2(radius.Y(), radius.X());
}

// The shorter way from one contact to the other, or the part of the circle that is wanted instead.
Sweep FindSweep(const Corner& iCorner, int iStart, ZorCircleMode iMode, double iFromDegrees, double iToDegrees) {
  const double from = AngleOf(iCorner, iStart);
  double direct = std::remainder(AngleOf(iCorner, 1 - iStart) - from, Zor2PI);
  if (direct < SameAngle - ZorPI) direct += Zor2PI;  // both ways are as long: the same one every time
  const double sense = direct < 0 ? -1 : 1;
  constexpr double degree = ZorPI / 180;
  switch (iMode) {
    case ZorCircleDirect:
      return {from, from + direct};
    case ZorCircleComplementary:
      return {from, from + direct - sense * Zor2PI};
    case ZorCircleAngular:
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
    if (contact.Along.SquareMagnitude() == 0) continue;
    const bool isLeft = contact.Along.Crossed(inwards) > 0, isCounterclockwise = iSweep.To > iSweep.From;
    data.CurvatureSide[input] = isLeft ? 1 : -1;
    data.TangentSide[input] = isLeft == isCounterclockwise ? 1 : -1;
    data.Position[input] = contact.Position;
  }
  return data;
}

ZorBody* BuildArc(ZorPlane* iPlane, const gp_Pnt2d& iCentre, double iRadius, const Sweep& iSweep) {
  ZorTemporary<ZorPCircle> circle(ZorPCircle::Create(iPlane, {iCentre.X(), iCentre.Y()}, iRadius,
                                                     std::min(iSweep.From, iSweep.To), std::max(iSweep.From, iSweep.To)));
  ZorCurve* const curve = circle.get();
  const short orientation = iSweep.To > iSweep.From ? 1 : -1;
  ZorTopWire wire(iPlane->GetFactory(), nullptr, 1, &curve, nullptr, &orientation);
  wire.Run();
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
  static_cast<ZorWire*>(iArc.GetDomain(1))->GetExtremities(ends[0], ends[1]);
  for (const int end : {0, 1})
    if (ends[end]) journal->ReportCreation({}, ends[end], ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(end + 1)));
  return journal;
}

void RequireInput(const ZorBody* iBody, int iLowest, int iHighest) {
  if (!iBody) ZorRaise(ZorErrors::TopOpInNull);
  if (iBody->GetNumberOfDomains() != 1 || iBody->GetDomain(1)->GetNumberOfCells() == 0)
    ZorRaise(ZorErrors::TopOpInInvalidBodySize);
  const int dimension = iBody->GetDomain(1)->GetDimension();
  if (dimension < iLowest || dimension > iHighest) ZorRaise(ZorErrors::TopOpInInvalidDimension, std::to_string(iHighest).c_str());
}

ZorPlane* RequirePlane(const ZorBody* iShell) {
  RequireInput(iShell, 2, 2);
  ZorSurface* const surface = static_cast<ZorFace*>(iShell->GetDomain(1)->GetCell(1))->GetSurface();
  auto* const plane = dynamic_cast<ZorPlane*>(surface);
  if (!plane) ZorRaise(ZorErrors::TopOpInNotPlanar_ERR_5001);
  return plane;
}

}  // namespace

ZorTopCornerVq2::ZorTopCornerVq2(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                 ZorBody* iSupport, double iRadius, int iInputs)
    : ZorTopCorner(iFactory, iTopData, iInputs), _Inputs{iFirst, iSecond}, _Radius(iRadius), _Support(iSupport) {}

int ZorTopCornerVq2::GetStartInput(int& oInput) {
  oInput = _BeginOfCorner == 2 ? 2 : 1;
  return 0;
}

void ZorTopCornerVq2::SetCurvatureOrientations(int iFirst, int iSecond, int iThird) {
  const int sides[] = {iFirst, iSecond, iThird};
  for (const int input : {0, 1, 2}) SetCurvatureOrientation(std::abs(sides[input]) == 1 ? sides[input] : 0, input + 1);
}
void ZorTopCornerVq2::GetCurvatureOrientations(int& oFirst, int& oSecond, int& oThird) {
  oFirst = GetCurvatureOrientation(1);
  oSecond = GetCurvatureOrientation(2);
  oThird = 0;
}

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
  ReleaseResults();
  SetTangentCurveData({});
  if (_SupportTrimmingMode != 0) ZorRaiseNotImplemented("corner joined with its trimmed inputs");
  for (const ZorBody* input : _Inputs) RequireInput(input, 0, 1);
  if (_Inputs[0]->GetDimension() + _Inputs[1]->GetDimension() == 0) ZorRaise(ZorErrors::TopOpInInvalidDimension, "1");
  if (!(_Radius > GetFactory()->GetResolution())) ZorRaise(ZorErrors::TopOpIntInvalidInput);
  ZorPlane* const plane = RequirePlane(_Support);

  std::vector<Corner> corners;
  CallEngine("corner", [&] {
    const CornerFinder finder(plane->GetMathPlane(), _Radius, GetFactory()->GetResolution());
    corners = finder.Find(finder.MakeSide(_Inputs[0]), finder.MakeSide(_Inputs[1]));
  });
  std::vector<ZorTopTangentCurveData> descriptions;
  for (const Corner& corner : corners) {
    const Sweep sweep = FindSweep(corner, _BeginOfCorner == 2 ? 1 : 0, _CircleMode, _StartAngle, _EndAngle);
    const ZorTopTangentCurveData data = Describe(corner, _Radius, sweep);
    if (!IsWanted(data)) continue;
    ZorBody* body = BuildArc(plane, corner.Centre, _Radius, sweep);
    ZorQelJournalList* journal = TellOrigins(corner, *body, GetTopData()->GetSoftwareConfiguration());
    AddResults(&body, &journal, 1);
    descriptions.push_back(data);
  }
  SetTangentCurveData(std::move(descriptions));
  return GetNumberOfResults() > 0 ? 0 : 1;
}

ZorBody* ZorTopCornerVq2::GetCornerFromInner(int iTangent1, int iTangent2, int, int iCurvature1, int iCurvature2, int,
                                             int iDiscriminationIndex, ZorQelJournalList* ioJournal) {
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
  if (!iFactory || !iFirst || !iSecond || !iSupport) return nullptr;
  return new ZorTopCornerVq2(iFactory, iTopData, iFirst, iSecond, iSupport, iRadius);
}
