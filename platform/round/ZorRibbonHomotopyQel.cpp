/*
 * Finds where a ball rests against both sides of a sharp edge, at the place of the edge nearest to
 * a given point. Run checks the input and lets Grow work inside the engine call; Grow sets the
 * supports, contacts and diagnostic, which the getters only read, so Run comes first. A tool with
 * a radius starts the ball directly; one without goes through StartWithChord, which seeks the
 * radius whose contacts lie the chord apart.
 */
#include "round/ZorRibbonHomotopyQel.h"

#include <BRep_Tool.hxx>
#include <ShapeAnalysis_Curve.hxx>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "round/BallRoller.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

int ZorRibbonHomotopyQel::Run() {
  _Diagnostic = 0;
  if (!_Body || !_Edge || !_Tool || !_Body->Contains(_Edge)) ZorRaise(ZorErrors::TopOpInNull);
  if (!(_Tool->GetRadius() + _Tool->GetChord() > 0)) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  CallEngine("ball at an edge", [&] { Grow(); });
  return 0;
}

void ZorRibbonHomotopyQel::GetSupports(ZorFace*& oFirst, ZorFace*& oSecond) const {
  oFirst = _Supports[0];
  oSecond = _Supports[1];
}
void ZorRibbonHomotopyQel::GetPoints(ZorMathPoint& oFirst, ZorMathPoint& oSecond) const {
  oFirst = _Contacts[0];
  oSecond = _Contacts[1];
}

// The chord grows with the ball, from nothing: the radius for it by secants.
static BallStation StartWithChord(const FaceNet& iNet, int iBorder, double iRatio, double iAngle, double iChord) {
  constexpr int mostTurns = 20;
  // Exact between two planes: for a chord of 10 at 90 degrees, 10 / (2 * sin 45) is about 7.07. A
  // radius of 0 with a chord of 0 serves as the secant's other point, so one trial is enough for
  // the first step.
  double radius = iChord / (2 * std::sin(std::abs(iAngle) / 2)), lastRadius = 0, lastChord = 0;
  for (int turn = 0; turn < mostTurns; ++turn) {
    const BallStation station = BallRoller(iNet, radius, iAngle > 0 ? -1 : 1).StartAtEdge(iBorder, iRatio);
    if (!station.IsGood()) break;
    const double chord = (station.Point[0] - station.Point[1]).Magnitude();
    if (std::abs(chord - iChord) < 1e-9 * iChord) return station;
    const double step = (iChord - chord) * (radius - lastRadius) / (chord - lastChord);
    lastRadius = radius;
    lastChord = chord;
    radius += step;
    // Negated so that a radius that isn't a number ends the search too.
    if (!(radius > 0)) break;
  }
  return {};
}

void ZorRibbonHomotopyQel::Grow() {
  const FaceNet net(ShapeOf(_Body), 1e-3 * (_Tool->GetRadius() + _Tool->GetChord()));
  const int edge = net.FindEdge(ShapeOf(_Edge));
  const std::vector<int>& borders = net.BordersOf(edge);
  if (borders.size() != 2) return;
  // The supports follow the order of the borders, so contact i and support i belong to the same
  // side.
  for (int i = 0; i < 2; ++i)
    for (ZorFace* face : ZorTopTools::GetBorderedFaces(_Edge, _Body))
      if (net.FindFace(ShapeOf(face)) == net.GetBorder(borders[i]).Face) _Supports[i] = face;

  double first, last, param;
  gp_Pnt foot;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(net.GetEdge(edge), first, last);
  ShapeAnalysis_Curve().Project(curve, ToEngine(_Point), 1e-7, foot, param, first, last, false);
  const double ratio = (param - first) / (last - first), angle = net.AngleAt(borders[0], ratio);
  if (std::abs(angle) < SmoothAngle) return;
  const BallStation station = _Tool->GetRadius() > 0
                                  ? BallRoller(net, _Tool->GetRadius(), angle > 0 ? -1 : 1).StartAtEdge(borders[0], ratio)
                                  : StartWithChord(net, borders[0], ratio, angle, _Tool->GetChord());
  if (!station.IsGood()) return;
  _Diagnostic = 1;
  for (int i = 0; i < 2; ++i) {
    _Contacts[i] = FromEngine(gp_Pnt(station.Point[i].XYZ()));
    if (station.On[i].Face != net.GetBorder(borders[i]).Face) _Diagnostic = 2;
  }
}
