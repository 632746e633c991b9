/*
 * Reworks the curves of edges that a solid has but its origin hasn't. One function cuts splines
 * down to the range of their edge, makes splines of some straight parameter lines, and gives edges
 * their former curves back where a face no longer passes. The other has rough meetings drawn anew
 * and takes everything back if one of the faces concerned can't be meshed. Both change the solid's
 * shapes in place, so they note the former state before the first change.
 */
#include "cut/ZorEndedCurves.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_CurveRepresentation.hxx>
#include <BRep_GCurve.hxx>
#include <BRep_ListOfCurveRepresentation.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_Tool.hxx>
#include <Geom2dConvert.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <NCollection_DataMap.hxx>
#include <Precision.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Lin2d.hxx>
#include <vector>

#include "engine/PreciseTraces.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "judge/MeshCheck.h"
#include "judge/PlainBorders.h"

namespace {

// Null where it does so already. Edges may still have curves on faces that they have left, with other parameters.
template <class Spline>
Handle(Spline) EndSpline(const Handle(Spline) & iSpline, double iFrom, double iTo) {
  const double low = iSpline->FirstParameter(), high = iSpline->LastParameter(), least = Precision::PConfusion();
  // On a spline from 0 to 10, an edge from 2 to 5 is cut out, as the spline runs on by 2 and 5. An
  // edge from 0 to 10 needs nothing, and one from 2 to 12 reaches beyond the end and is left
  // alone.
  const bool runsOn = std::max(iFrom - low, high - iTo) > least, isWithin = std::min(iFrom - low, high - iTo) > -least;
  if (iSpline->IsPeriodic() || !runsOn || !isWithin || iTo - iFrom <= least) return {};
  // The former curves that are kept for a way back share this spline, so cutting it in place would
  // change them too.
  const Handle(Spline) ended = Handle(Spline)::DownCast(iSpline->Copy());
  // The range may stick out by up to the confusion that was let through above, so it is held
  // within the spline's own ends.
  ended->Segment(std::max(iFrom, low), std::min(iTo, high));
  return ended;
}

// Along a line of parameters readers take every surface for periodic, as if its parameters began at 0.
bool MayBeTakenForPeriodic(const gp_Lin2d& iLine, const Geom_Surface& iSurface, double iFrom, double iTo) {
  constexpr double parallel = 1e-12;
  const double slack = Precision::PConfusion();
  double low[2], high[2];
  iSurface.Bounds(low[0], high[0], low[1], high[1]);
  const double way[] = {iLine.Direction().X(), iLine.Direction().Y()}, start[] = {iLine.Location().X(), iLine.Location().Y()};
  const int axis = std::abs(way[0]) > std::abs(way[1]) ? 0 : 1;
  // Only lines along one of the two parameters count; a slanted one is never taken for periodic
  // here.
  if (std::abs(way[1 - axis]) > parallel) return false;
  // These are the line's own parameters where it meets the two ends of the surface. A line that
  // runs backwards meets them in the other order, hence the sorting.
  const auto [least, most] = std::minmax({(low[axis] - start[axis]) / way[axis], (high[axis] - start[axis]) / way[axis]});
  const bool isWhole = iFrom <= least + slack && iTo >= most - slack;
  // Take a surface from 2 to 6 and a line that starts at 0: its ends are 2 and 6, their distance
  // 4. An edge from 3 to 5 goes beyond 4 and is reported; one from 3 to 4 isn't, nor is one from 2
  // to 6, which is whole.
  return !isWhole && (iFrom < -slack || iTo > most - least + slack);
}

// Whether it has changed.
bool EndCurve(BRep_GCurve& ioCurve) {
  double from = 0, to = 0;
  ioCurve.Range(from, to);
  if (ioCurve.IsCurve3D()) {
    const auto spline = Handle(Geom_BSplineCurve)::DownCast(ioCurve.Curve3D());
    const Handle(Geom_BSplineCurve) ended = spline.IsNull() ? spline : EndSpline(spline, from, to);
    if (!ended.IsNull()) ioCurve.Curve3D(ended);
    return !ended.IsNull();
  }
  // On a seam the representation holds a second curve for the other side of the face, so it is
  // left as it is.
  if (!ioCurve.IsCurveOnSurface() || ioCurve.IsCurveOnClosedSurface()) return false;
  if (const auto spline = Handle(Geom2d_BSplineCurve)::DownCast(ioCurve.PCurve()); !spline.IsNull()) {
    const Handle(Geom2d_BSplineCurve) ended = EndSpline(spline, from, to);
    if (!ended.IsNull()) ioCurve.PCurve(ended);
    return !ended.IsNull();
  }
  if (const auto line = Handle(Geom2d_Line)::DownCast(ioCurve.PCurve());
      !line.IsNull() && ioCurve.Surface()->IsKind(STANDARD_TYPE(Geom_BSplineSurface)) &&
      MayBeTakenForPeriodic(line->Lin2d(), *ioCurve.Surface(), from, to)) {
    // The spline keeps the line's parameters and ends at the edge's range, so it still runs in
    // step with the edge's other curves.
    ioCurve.PCurve(Geom2dConvert::CurveToBSplineCurve(new Geom2d_TrimmedCurve(line, from, to)));
    return true;
  }
  return false;
}

// The cell is the data that all uses of the edge share, so giving back the former curves changes
// it in each face that it borders.
struct EndedEdge {
  Handle(BRep_TEdge) Cell;
  BRep_ListOfCurveRepresentation Former;
};

// Where borders leave a corner side by side, the engine may find them crossing there once they have other splines.
void BringBackCrossing(const TopoDS_Shape& iSolid,
                       const NCollection_DataMap<TopoDS_Shape, EndedEdge, TopTools_ShapeMapHasher>& iEnded) {
  for (const TopoDS_Face& face : FacesIn(iSolid)) {
    const std::vector<TopoDS_Edge> edges = EdgesIn(face);
    // A face none of whose edges were changed is passed over, whatever state it is in.
    if (std::ranges::none_of(edges, [&](const TopoDS_Edge& iEdge) { return iEnded.IsBound(iEdge); })) continue;
    if (HasPlainBorders(face) || BRepCheck_Analyzer(face).IsValid()) continue;
    // All changed edges of the face go back, not only those that cross.
    for (const TopoDS_Edge& edge : edges)
      if (const EndedEdge* const ended = iEnded.Seek(edge)) ended->Cell->ChangeCurves() = ended->Former;
  }
}

}  // namespace

void ZorEndCurvesWithEdges(ZorBody* ioSolid, const ZorBody* iOrigin) {
  CallEngine("ends of curves", [&] {
    NCollection_DataMap<TopoDS_Shape, EndedEdge, TopTools_ShapeMapHasher> ended;
    for (const ZorEdge* const edge : ioSolid->GetCells<ZorEdge>()) {
      if (iOrigin->Contains(edge)) continue;
      EndedEdge before{Handle(BRep_TEdge)::DownCast(ShapeOf(edge).TShape()), {}};
      // The copies must be taken before the loop below, which changes the representations
      // themselves.
      for (const Handle(BRep_CurveRepresentation) & curve : before.Cell->Curves()) before.Former.Append(curve->Copy());
      bool isAny = false;
      // EndCurve stands first in the condition, so it also runs for the curves after one that has
      // changed.
      for (const Handle(BRep_CurveRepresentation) & curve : before.Cell->Curves())
        if (const auto drawn = Handle(BRep_GCurve)::DownCast(curve); !drawn.IsNull()) isAny = EndCurve(*drawn) || isAny;
      if (isAny) ended.Bind(ShapeOf(edge), before);
    }
    if (!ended.IsEmpty()) BringBackCrossing(ShapeOf(ioSolid), ended);
  });
}

void ZorDrawRoughEdges(ZorBody* ioSolid, const ZorBody* iOrigin, double iSize) {
  CallEngine("rough edges", [&] {
    constexpr MeetingLimits limits{1e-4, 1e-5};
    constexpr double far = 1e-3;
    std::vector<TopoDS_Face> flat, moved;  // that change; curved ones whose borders do so by much
    for (const ZorFace* const face : ioSolid->GetCells<ZorFace>()) {
      if (iOrigin->Contains(face)) continue;
      const TopoDS_Face& shape = TopoDS::Face(ShapeOf(face));
      const bool isFlat = BRepAdaptor_Surface(shape, false).GetType() == GeomAbs_Plane;
      // With an edge tolerance of 5e-4 a flat face is noted, but a curved one isn't, as that is
      // still below 1e-3.
      if (std::ranges::any_of(EdgesIn(shape), [&](const TopoDS_Edge& iEdge) {
            return BRep_Tool::Tolerance(iEdge) > (isFlat ? limits.Rough : far);
          }))
        (isFlat ? flat : moved).push_back(shape);
    }
    // This has to stand before the drawing, as it holds the state that is brought back.
    const FormerCells former(ShapeOf(ioSolid), ShapeOf(iOrigin));
    DrawMeetingsPrecisely(ShapeOf(ioSolid), ShapeOf(iOrigin), limits);
    // Where borders nearly touch they may stay apart by so little then that the engine has no mesh for their face.
    constexpr double nearest = 0.04;
    // One failing face brings back all cells, not just its own. For a size of 0.5 the nearest
    // distance asked of flat faces is 0.02.
    if (!std::ranges::all_of(flat, [&](const TopoDS_Face& iFace) { return CanBeMeshed(iFace, iSize, nearest * iSize); }) ||
        !std::ranges::all_of(moved, [&](const TopoDS_Face& iFace) { return HasAnyMesh(iFace, iSize); }))
      former.BringBack();
  });
}
