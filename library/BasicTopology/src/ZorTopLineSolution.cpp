/*
 * Measures where a line touches its inputs, compares lines found, tells the sides of their
 * contacts and builds their wires. A search fills solutions with contacts, drops the repeated ones
 * and passes the rest to ZorBuildTangentLines, which returns bodies and journals in the order of
 * the solutions. Curvature sides rest on the signed normal from ZorGetLineSupport, so a reversed
 * support swaps them.
 */
#include "ZorTopLineSolution.h"

#include <algorithm>
#include <cmath>

#include "TopologyTools/ZorTopBasicTools.h"
#include "math/ZorMathCurvature.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

ZorLineContact ZorGetLineContact(const ZorMeasuredWire& iWire, const ZorMeasuredWire::Piece& iPiece, const ZorCrvParam& iParam) {
  short onCurve = 1;
  const ZorEdgeCurve* curve = iPiece.Edge->GetEdgeCurve(&onCurve);
  const ZorCrvEvalLocal local = curve->Eval(iParam, ZorCrvEvalCommand::EvalUpToSecondDerivative);
  ZorLineContact contact;
  contact.Point = local.Point;
  // The two orientations multiply, so that the tangent follows the wire: 1 times -1 reverses it,
  // -1 times -1 leaves it. The curvature needs no sign, since it points the same way whichever way
  // a curve is run.
  contact.Tangent = local.First * static_cast<double>(onCurve * iPiece.Orientation);
  contact.Curvature = ComputeCurvatureFromSecondDerivative(local.Second, local.First, ZorGetTolerance(iPiece.Edge->GetFactory()));
  contact.Edge = iPiece.Edge;
  contact.Position = iWire.GetPosition(iPiece, iParam);
  return contact;
}

// Two solutions agree when the contacts of each lie within the resolution of the other's line and
// are as close along the wires. The second test separates lines that coincide in space but touch a
// wire at different places, say at positions 2 and 8. An input with a null wire skips it.
bool ZorTopLineSolution::IsSameSolution(const ZorTopLineSolution& iOther, const ZorMeasuredWire* const (&iWires)[2],
                                        double iResolution) const {
  const ZorMathLine line(Contacts[0].Point, Contacts[1].Point), otherLine(iOther.Contacts[0].Point, iOther.Contacts[1].Point);
  for (int input = 0; input < 2; input++) {
    if (line.DistanceTo(iOther.Contacts[input].Point) > iResolution || otherLine.DistanceTo(Contacts[input].Point) > iResolution)
      return false;
    if (iWires[input] && iWires[input]->GetDistance(Contacts[input].Position, iOther.Contacts[input].Position) > iResolution)
      return false;
  }
  return true;
}

// Compares each line with those already kept, so the first of several equal ones stays and the
// order holds: A, A again, B becomes A, B.
void ZorRemoveRedundantLines(std::vector<ZorTopLineSolution>& ioSolutions, const ZorMeasuredWire* const (&iWires)[2],
                             double iResolution) {
  std::vector<ZorTopLineSolution> kept;
  for (const ZorTopLineSolution& solution : ioSolutions)
    if (std::ranges::none_of(kept, [&](const auto& other) { return solution.IsSameSolution(other, iWires, iResolution); }))
      kept.push_back(solution);
  ioSolutions = std::move(kept);
}

// The shell must have been found planar beforehand, as the plane is used without a test and comes
// from the first face alone. The normal takes both orientations, so two reversals cancel: -1 times
// -1 is 1.
ZorLineSupport ZorGetLineSupport(ZorBody* iShell) {
  short inShell = 1, onSurface = 1;
  const auto* face = static_cast<const ZorFace*>(iShell->GetDomain(1)->GetCell(1, &inShell));
  auto* plane = dynamic_cast<ZorPlane*>(face->GetSurface(&onSurface)->GetBaseSurface());
  return {plane, plane->GetMathPlane().GetNormal() * static_cast<double>(inShell * onSurface)};
}

static short SideOf(double iValue) {
  // Zero belongs to neither side, so a curvature of zero or a tangent at right angles to the line
  // raises instead of picking one.
  if (iValue == 0) ZorRaise(ZorErrors::TopOpInLineMultipleSolution_ERR_6002);
  return iValue > 0 ? 1 : -1;
}
// The cross product of normal and line points to the left of the line, seen with the normal
// towards the viewer. With normal (0, 0, 1) and line (1, 0, 0) it is (0, 1, 0), so a curvature of
// (0, 2, 0) gives 1 and (0, -2, 0) gives -1.
short ZorGetCurvatureSide(const ZorMathVector& iCurvature, const ZorMathDirection& iNormal, const ZorMathDirection& iLine) {
  return SideOf(iCurvature * (iNormal ^ iLine));
}
// Gives 1 when the wire runs the same way as the line at the contact and -1 when it runs against
// it; the length of the tangent does not matter.
short ZorGetTangentSide(const ZorLineContact& iContact, const ZorMathDirection& iLine) {
  return SideOf(iContact.Tangent * iLine);
}

static ZorTemporary<ZorCurve> CreateLine(ZorGeoFactory* iFactory, const ZorLineSupport& iSupport, int iLineMode,
                                         const ZorTopLineSolution& iSolution) {
  const ZorMathPoint &from = iSolution.Contacts[0].Point, &to = iSolution.Contacts[1].Point;
  if (iLineMode == 0) {
    const ZorTemporary<ZorPoint> start(iFactory->CreatePoint(from)), end(iFactory->CreatePoint(to));
    return ZorTemporary<ZorCurve>(iFactory->CreateLine(start.get(), end.get()));
  }
  const ZorMathPlane plane = iSupport.Plane->GetMathPlane();
  // The line on the plane is defined by two-dimensional coordinates, hence the projection of both
  // contacts.
  const ZorMathPoint2D start = plane.Project(from), end = plane.Project(to);
  return ZorTemporary<ZorCurve>(iFactory->CreatePLine(iSupport.Plane, {start.X, start.Y}, {end.X, end.Y}));
}

ZorLineResults ZorBuildTangentLines(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorLineSupport& iSupport, int iLineMode,
                                    const std::vector<ZorTopLineSolution>& iSolutions, const ZorListPtr<ZorBody>& iInputs,
                                    ZorVertex* iFirstOrigin) {
  // Bodies and journals stay with these owners until the last line is built, so an exception
  // midway does not hand out half a set.
  std::vector<ZorTemporary<ZorBody>> bodies;
  std::vector<ZorHandle<ZorQelJournalList>> journals;
  for (const ZorTopLineSolution& solution : iSolutions) {
    const ZorTemporary<ZorCurve> line = CreateLine(iFactory, iSupport, iLineMode, solution);
    ZorCrvLimits limits = line->GetLimits();
    bodies.emplace_back(ZorTopBasicTools::CreateWireFromCurve(iFactory, iTopData, line.get(), &limits, 1));
    journals.push_back(ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData->GetSoftwareConfiguration())));
    ZorListPtrZorGeometry origins;
    // A contact without an edge has the given vertex as its origin instead.
    origins.Append(solution.Contacts[0].Edge ? static_cast<ZorGeometry*>(solution.Contacts[0].Edge) : iFirstOrigin);
    origins.Append(solution.Contacts[1].Edge);
    ZorTopBasicTools::ReportBodyCreationFrom(bodies.back().get(), journals.back(), origins);
    for (ZorBody* input : iInputs) journals.back()->ReportCopy(ZorQelJournal::Copy, input, bodies.back().get());
  }
  ZorLineResults results;
  for (std::size_t line = 0; line < bodies.size(); line++) {
    results.Bodies.push_back(bodies[line].release());
    // The handle gives up its own reference when the function ends, so the results need one more.
    journals[line]->AddRef();
    results.Journals.push_back(journals[line]);
  }
  return results;
}
