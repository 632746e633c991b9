/*
 * Compares edges by sampled points and faces by their border edges, so separately built cells can
 * match without sharing any topology.
 */
#include "round/AlikeCells.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <algorithm>

#include "engine/ZorShapeParts.h"

bool AreAlike(const TopoDS_Edge& iFirst, const TopoDS_Edge& iSecond) {
  const auto hasNone = [](const TopoDS_Edge& iEdge) { return iEdge.IsNull() || BRep_Tool::Degenerated(iEdge); };
  // Edges without a curve match only each other, and must not reach the adaptors below.
  if (hasNone(iFirst) || hasNone(iSecond)) return hasNone(iFirst) && hasNone(iSecond);
  constexpr int steps = 6;
  const BRepAdaptor_Curve first(iFirst), second(iSecond);
  const auto at = [](const BRepAdaptor_Curve& iCurve, int iStep) {
    return iCurve.Value(iCurve.FirstParameter() + (iCurve.LastParameter() - iCurve.FirstParameter()) * iStep / steps);
  };
  // Seven points, both ends included, are compared at equal parameter fractions, so the same curve
  // parametrised backwards does not match.
  for (int step = 0; step <= steps; ++step)
    if (at(first, step).Distance(at(second, step)) > 1e-7) return false;
  return true;
}
bool AreAlike(const TopoDS_Face& iFirst, const TopoDS_Face& iSecond) {
  const auto areEdgesAlike = [](const TopoDS_Edge& iOne, const TopoDS_Edge& iOther) { return AreAlike(iOne, iOther); };
  // Edges are paired in the order EdgesIn lists them; a different count or starting edge makes the
  // faces differ.
  return iFirst.IsSame(iSecond) || std::ranges::equal(EdgesIn(iFirst), EdgesIn(iSecond), areEdgesAlike);
}
