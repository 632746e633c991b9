/*
 * Shortens a long spline face before it is intersected, by cutting it along lines of constant
 * second parameter. PartsNear splits the face into rows, marks those whose boxes meet the places
 * asked for, and joins neighbouring marked rows into one part. CutAcross makes the two cuts of
 * such a part, first the lower one and then the upper one on what that left. It gives back the
 * very face it got where it can't cut, and PartsNear takes that as a sign to return the whole face
 * alone.
 */
#include "round/ShorterFaces.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

#include "round/PlaceBoxes.h"

namespace {

// What lies above a height in the surface's second parameter, or below it (iSign -1).
TopoDS_Face CutAcross(const TopoDS_Face& iFace, double iHeight, int iSign) {
  // The halvings narrow one of 32 steps by 2^40, to about 3e-14 of the edge's range.
  constexpr int samples = 32, halvings = 40;
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  // With more than one child, such as the wire of a hole, it isn't plain which of them the cut
  // goes through.
  if (forward.NbChildren() != 1) return iFace;
  BRep_Builder make;
  TopoDS_Wire outline;
  make.MakeWire(outline);
  struct {
    double Across = 0;
    TopoDS_Vertex Corner;
  } ends[2];  // of the cut: where the outline leaves the part, and where it comes back
  for (TopoDS_Iterator part(TopoDS_Iterator(forward).Value()); part.More(); part.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(part.Value());
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
    const Handle(Geom2d_Curve) flat = BRep_Tool::CurveOnSurface(edge, forward, from, to);
    // A degenerated edge has no curve in space, so a face with a pole on its outline stays whole.
    if (curve.IsNull() || flat.IsNull()) return iFace;
    // A point exactly at the height counts as cut off, whichever the sign.
    const auto isKept = [&](double iParam) { return iSign * (flat->Value(iParam).Y() - iHeight) > 0; };
    const bool isFirstKept = isKept(from);
    double low = to, high = to;  // round the crossing
    bool isKeptNow = isFirstKept;
    // One change of side within the edge is a crossing, a second one gives the face up. A detour
    // that begins and ends between two samples goes unseen.
    for (int i = 1; i <= samples; ++i) {
      const double param = from + (to - from) * i / samples;
      if (isKept(param) == isKeptNow) continue;
      if (isKeptNow != isFirstKept) return iFace;  // it comes back
      isKeptNow = !isKeptNow;
      low = param - (to - from) / samples;
      high = param;
    }
    // Without a crossing the edge is taken over as it is, or dropped, so that the part still
    // shares it with the neighbouring face.
    if (isKeptNow == isFirstKept) {
      if (isFirstKept) make.Add(outline, edge);
      continue;
    }
    // Low stays on the side where the edge begins and high on the other one, so the crossing
    // remains between them.
    for (int i = 0; i < halvings; ++i) {
      const double middle = (low + high) / 2;
      (isKept(middle) == isFirstKept ? low : high) = middle;
    }
    // Seen along the outline, a reversed edge runs from its last parameter to its first: if its
    // first end is kept, the outline comes back there.
    const bool isLeaving = isFirstKept == (edge.Orientation() == TopAbs_FORWARD);
    auto& end = ends[isLeaving ? 0 : 1];
    // A second crossing of the same sense would leave several pieces, which one cut can't close.
    if (!end.Corner.IsNull()) return iFace;
    end.Across = flat->Value(low).X();
    make.MakeVertex(end.Corner, curve->Value(low), BRep_Tool::Tolerance(edge));
    // The copy keeps the curves but has no vertices. It is built forward, with the vertices in
    // order of parameter, and gets the orientation of the edge only when it is added.
    TopoDS_Edge rest = TopoDS::Edge(edge.EmptyCopied().Oriented(TopAbs_FORWARD));
    make.Range(rest, isFirstKept ? from : low, isFirstKept ? low : to);
    make.Add(rest, (isFirstKept ? TopExp::FirstVertex(edge) : end.Corner).Oriented(TopAbs_FORWARD));
    make.Add(rest, (isFirstKept ? end.Corner : TopExp::LastVertex(edge)).Oriented(TopAbs_REVERSED));
    make.Add(outline, rest.Oriented(edge.Orientation()));
  }
  if (ends[0].Corner.IsNull() || ends[1].Corner.IsNull() || ends[0].Across == ends[1].Across) return iFace;
  // The cut must run from where the outline leaves to where it returns, but its curve runs with
  // the first parameter. Leaving at 3 and returning at 1, it is made from 1 to 3 and added
  // reversed.
  const bool isTurned = ends[0].Across > ends[1].Across;
  TopoDS_Edge cut;
  make.MakeEdge(cut, BRep_Tool::Surface(forward)->VIso(iHeight), Precision::Confusion());
  make.Range(cut, ends[isTurned ? 1 : 0].Across, ends[isTurned ? 0 : 1].Across);
  make.Add(cut, ends[isTurned ? 1 : 0].Corner.Oriented(TopAbs_FORWARD));
  make.Add(cut, ends[isTurned ? 0 : 1].Corner.Oriented(TopAbs_REVERSED));
  // At parameter u this line is at (u, height), just where the curve in space is at u, so one
  // range serves both.
  make.UpdateEdge(cut, new Geom2d_Line(gp_Pnt2d(0, iHeight), gp_Dir2d(1, 0)), forward, Precision::Confusion());
  make.Add(outline, cut.Oriented(isTurned ? TopAbs_REVERSED : TopAbs_FORWARD));
  outline.Closed(true);
  TopoDS_Shape result = forward.EmptyCopied();
  make.Add(result, outline);
  return TopoDS::Face(result.Oriented(iFace.Orientation()));
}

}  // namespace

// Empty if no row comes near a place.
std::vector<TopoDS_Face> PartsNear(const TopoDS_Face& iFace, const std::vector<Bnd_Box>& iPlaces) {
  constexpr int fewKnots = 12;
  const BRepAdaptor_Surface surface(iFace);
  if (surface.GetType() != GeomAbs_BSplineSurface || surface.NbVKnots() < fewKnots) return {iFace};
  const std::vector<Bnd_Box> boxes = BoxesOver(iFace);
  const int rows = CountRows(surface);
  std::vector<bool> isNeeded(std::size_t(rows), false);
  // Boxes come column by column: with 8 rows, box 19 is in row 3.
  for (std::size_t k = 0; k < boxes.size(); ++k)
    if (const int row = int(k) % rows; !isNeeded[row] && IsAnyMeeting({boxes[k]}, iPlaces))
      for (const int beside : {row - 1, row, row + 1})  // the cuts lie beyond
        if (beside >= 0 && beside < rows) isNeeded[beside] = true;
  // Of 10 rows, 5 are still worth cutting and 6 are not.
  if (2 * std::ranges::count(isNeeded, true) > rows) return {iFace};
  const double from = surface.FirstVParameter(), step = (surface.LastVParameter() - from) / rows;
  std::vector<TopoDS_Face> parts;
  // If rows 3 to 5 are marked, first is 3 and last becomes 6, the first row not needed. The cuts
  // are at 3 and 6 steps, and the search goes on at row 7.
  for (int first = 0, last = 0; first < rows; first = last + 1) {
    for (last = first; last < rows && isNeeded[last]; ++last) {
    }
    if (last == first) continue;
    const TopoDS_Face upper = first > 0 ? CutAcross(iFace, from + first * step, 1) : iFace;
    const TopoDS_Face part = last < rows ? CutAcross(upper, from + last * step, -1) : upper;
    if ((first > 0 && upper.IsSame(iFace)) || (last < rows && part.IsSame(upper))) return {iFace};
    parts.push_back(part);
  }
  return parts;
}
