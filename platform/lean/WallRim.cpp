/*
 * Looks at the border of a wall and at what lies beside it, to decide how the wall should lean and
 * whether it belongs to a feature or to the ground. RimView flattens the border into a picture and
 * stretches a hull over its upper side. FindLeaningNormal searches that hull for a slanting
 * straight rim that the plane can keep, and IsArch for a curved one over a level foot. The
 * remaining functions walk the edges to neighbouring faces, or compare a wall with the faces that
 * it has become.
 */
#include "lean/WallRim.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Plane.hxx>
#include <algorithm>
#include <cmath>
#include <iterator>

#include "lean/DraftCells.h"
#include "lean/FeatureStrips.h"
#include "lean/MouldSkin.h"
#include "lean/WedgeBlock.h"
#include "offset/MovedSheet.h"

namespace {

// A wall's border, seen from outside with the rim on top.
class RimView {
 public:
  struct Place {
    double Across, Up;
    gp_Pnt Point;
  };

  RimView(const std::vector<TopoDS_Face>& iWall, const gp_Vec& iOut, const DraftWay& iWay) {
    constexpr int steps = 8;
    const gp_Vec across = iWay.Pull ^ iOut;
    for (const TopoDS_Face& face : iWall)
      for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
        // Such an edge has no curve in space to take points from.
        if (BRep_Tool::Degenerated(TopoDS::Edge(each.Current()))) continue;
        const BRepAdaptor_Curve curve(TopoDS::Edge(each.Current()));
        const double first = curve.FirstParameter(), last = curve.LastParameter();
        std::vector<Place>& places = _Edges.emplace_back();
        for (int k = 0; k <= steps; ++k) {
          const gp_Pnt point = curve.Value(first + (last - first) * k / steps);
          places.push_back({across * gp_Vec(point.XYZ()), -iWay.LevelOf(point), point});
        }
      }
    FindHull();
  }

  // The places that a string tight over the wall touches, from one side to the other.
  const std::vector<Place>& GetHull() const { return _Hull; }
  double GetWidth() const { return _Hull.empty() ? 0 : _Hull.back().Across - _Hull.front().Across; }

  // How wide the edges are that lie on the line between two places.
  double MeasureOnLine(const Place& iFrom, const Place& iTo) const {
    constexpr double onLine = 1e-4;
    double width = 0;
    // The line counts as endless, so edges on it beyond the two places add to the width as well,
    // and a rim broken by notches is measured in all its pieces.
    for (const std::vector<Place>& edge : _Edges)
      if (std::ranges::all_of(edge, [&](const Place& iPlace) { return std::abs(HeightOver(iFrom, iTo, iPlace)) < onLine; }))
        width += std::abs(edge.back().Across - edge.front().Across);
    return width;
  }

  double MeasureCurved() const {
    double width = 0;
    // Steps between neighbouring samples of one edge are chords of a curve. Where the hull bridges
    // a gap between edges, nothing is counted, nor where a straight edge lies on the step.
    for (std::size_t k = 1; k < _Hull.size(); ++k)
      if (MeasureOnLine(_Hull[k - 1], _Hull[k]) == 0 && IsAlongEdge(_Hull[k - 1], _Hull[k]))
        width += _Hull[k].Across - _Hull[k - 1].Across;
    return width;
  }

  double MeasureFoot() const {
    constexpr double level = 1e-3;
    double foot = 1e300, from = 1e300, to = -1e300;
    for (const std::vector<Place>& edge : _Edges)
      for (const Place& place : edge) foot = std::min(foot, place.Up);
    for (const std::vector<Place>& edge : _Edges)
      for (const Place& place : edge) {
        // The foot reaches from its first to its last low place, with gaps between them included.
        if (place.Up > foot + level) continue;
        from = std::min(from, place.Across);
        to = std::max(to, place.Across);
      }
    return to - from;
  }

 private:
  bool IsAlongEdge(const Place& iFrom, const Place& iTo) const {
    constexpr double same = 1e-6;
    const auto isStep = [&](const Place& iOne, const Place& iNext) {
      // Edges may run either way, so both orders are compared. The points are matched in space,
      // since different ones can coincide in the view.
      return (iOne.Point.Distance(iFrom.Point) < same && iNext.Point.Distance(iTo.Point) < same) ||
             (iOne.Point.Distance(iTo.Point) < same && iNext.Point.Distance(iFrom.Point) < same);
    };
    return std::ranges::any_of(
        _Edges, [&](const std::vector<Place>& iEdge) { return std::ranges::adjacent_find(iEdge, isStep) != iEdge.end(); });
  }

  // Of the line between two places, over a third one.
  static double HeightOver(const Place& iFrom, const Place& iTo, const Place& iThird) {
    // Positive where the third place lies under the line: from (0, 0) to (10, 2), a place at (5,
    // 0) is 1 below. The first two must differ across, which FindHull sees to for neighbours in
    // the hull.
    return iFrom.Up + (iTo.Up - iFrom.Up) * (iThird.Across - iFrom.Across) / (iTo.Across - iFrom.Across) - iThird.Up;
  }

  void FindHull() {
    constexpr double same = 1e-6;
    std::vector<Place> all;
    for (const std::vector<Place>& edge : _Edges) all.insert(all.end(), edge.begin(), edge.end());
    std::ranges::sort(all, [](const Place& iOne, const Place& iOther) {
      return std::pair(iOne.Across, iOne.Up) < std::pair(iOther.Across, iOther.Up);
    });
    // From left to right, each place first removes those that it makes needless: lower ones in its
    // own column, then those under or on the line from the hull's last but one place to itself. A
    // straight edge thus leaves just its ends.
    for (const Place& place : all) {
      while (!_Hull.empty() && place.Across - _Hull.back().Across < same && place.Up >= _Hull.back().Up) _Hull.pop_back();
      // What is still there in the same column is higher, so this place adds nothing.
      if (!_Hull.empty() && place.Across - _Hull.back().Across < same) continue;
      while (_Hull.size() > 1 && HeightOver(*std::prev(_Hull.end(), 2), place, _Hull.back()) >= -same) _Hull.pop_back();
      _Hull.push_back(place);
    }
  }

  std::vector<std::vector<Place>> _Edges;
  std::vector<Place> _Hull;
};

}  // namespace

gp_Vec FindLeaningNormal(const std::vector<TopoDS_Face>& iWall, const gp_Vec& iNormal, const DraftWay& iWay) {
  constexpr double most = 0.5, mostBeyond = 0.5, level = 1e-4;
  const gp_Vec out = (iNormal - iWay.Pull * (iNormal * iWay.Pull)).Normalized();
  const RimView view(iWall, out, iWay);
  const std::vector<RimView::Place>& hull = view.GetHull();
  for (std::size_t k = 1; k < hull.size(); ++k) {
    const RimView::Place &from = hull[k - 1], &to = hull[k];
    const double width = to.Across - from.Across;
    // A level rim needs no search, as the usual normal at the end keeps it anyway. The line must
    // also span half of the wall, so that a short slant doesn't turn the whole plane.
    if (width < most * view.GetWidth() || std::abs(to.Up - from.Up) < level * width) continue;
    // Beyond its upper end the line goes on rising, though the wall doesn't: that would come too far forward there.
    const double beyond = to.Up > from.Up ? hull.back().Across - to.Across : from.Across - hull.front().Across;
    // If the line is 6 wide and the wall goes on for 4 past its upper end, that is more than the 3
    // allowed, and the line is passed over.
    if (beyond > mostBeyond * width) continue;
    const gp_Vec rim = gp_Vec(from.Point, to.Point).Normalized();
    // The hull may span a gap, so at least half of the width has to be real edges. A rim that runs
    // too nearly along the pull is refused as well, since the plane couldn't both contain it and
    // lean by the angle.
    if (view.MeasureOnLine(from, to) < most * view.GetWidth() ||
        (rim ^ iWay.Pull).Magnitude() < std::sin(iWay.Angle + SteepestRim))
      continue;
    if (const auto lean = iWay.LeanAt(rim, out)) return lean->Normal;
  }
  // The normal that WallProfile::Find gives a plane, too: straight away from the wall, without a
  // turn to either side.
  return out * iWay.Cosine + iWay.Pull * iWay.Sine;
}

bool IsArch(const TopoDS_Face& iWall, const DraftWay& iWay) {
  constexpr double nearlyAll = 0.9;
  Handle(Geom_Surface) surface = BRep_Tool::Surface(iWall);
  ParamBox box{};
  BRepTools::UVBounds(iWall, box.LowU, box.HighU, box.LowV, box.HighV);
  // A plane may come as a spline, so the surface is recognised before it is ruled out.
  if (const Handle(Geom_Surface) known = RecogniseSurface(surface, box); !known.IsNull()) surface = known;
  const Handle(Geom_Plane) plane = Handle(Geom_Plane)::DownCast(surface);
  if (plane.IsNull()) return false;
  const gp_Vec normal(plane->Axis().Direction());
  if (std::abs(normal * iWay.Pull) > iWay.Sine) return false;
  const DraftWay fromTop(iWay.Pull, iWay.Angle, true);
  // The orientation of the face isn't looked at. A normal that points inwards merely mirrors the
  // view, and the widths stay the same.
  const RimView view({iWall}, (normal - iWay.Pull * (normal * iWay.Pull)).Normalized(), fromTop);
  const double least = nearlyAll * view.GetWidth();
  return view.MeasureFoot() >= least && view.MeasureCurved() >= least;
}

// How far a face reaches out along a normal.
static double FindReachOut(const TopoDS_Face& iFace, const gp_Pnt& iFrom, const gp_Vec& iNormal) {
  // Starting at zero, so a face that lies wholly behind the wall doesn't reach out at all.
  double reach = 0;
  VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
    for (const double ratio : {0.0, 0.5, 1.0})
      if (const auto border = BorderAt(iEdge, iFace, ratio)) reach = std::max(reach, gp_Vec(iFrom, border->Point) * iNormal);
  });
  return reach;
}

// Whether a face beside a wall looks up or down by a sine, where the wall itself goes on in that sense. It may have to reach out.
static bool HasNeighbour(const TopoDS_Face& iWall, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners, const gp_Vec& iSense,
                         double iLeast, double iLeastReach = 0) {
  constexpr double least = 0.05;
  for (TopExp_Explorer each(iWall, TopAbs_EDGE); each.More(); each.Next())
    for (const double ratio : {0.25, 0.5, 0.75}) {
      const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
      const auto border = BorderAt(edge, iWall, ratio);
      // The wall must go on from this edge in the given sense. With the sense upwards that leaves
      // its lower edges, with the sense downwards its upper ones.
      if (!border || border->Inward * iSense < least) continue;
      // The map must hold the edges of this wall, as FindFromKey fails for an unknown one.
      for (const TopoDS_Shape& next : iOwners.FindFromKey(edge))
        if (const auto beyond = next.IsSame(iWall) ? std::nullopt : BorderAt(edge, TopoDS::Face(next), ratio);
            beyond && beyond->Normal * iSense > iLeast &&
            (iLeastReach == 0 || FindReachOut(TopoDS::Face(next), border->Point, border->Normal) > iLeastReach))
          return true;
    }
  return false;
}

bool CarriesFeature(const TopoDS_Face& iWall, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners, const gp_Vec& iPull) {
  // Seen from an upper edge, the face beyond has to look down, if just slightly.
  return HasNeighbour(iWall, iOwners, -iPull, 0.05);
}

bool StandsOnFeature(const TopoDS_Face& iWall, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners, const DraftWay& iWay) {
  constexpr double ofLean = 0.1;
  DraftWay::Span wall;
  VisitEdges(iWall, [&](const TopoDS_Edge& iEdge) {
    const DraftWay::Span edge = iWay.SpanOf(iEdge);
    wall.Low = std::min(wall.Low, edge.Low);
    wall.High = std::max(wall.High, edge.High);
  });
  // How far the wall's foot and top come apart when it leans. For a height of 20 and a tangent of
  // 0.05 it is 1, and a ledge below must then stand out by more than 0.1 to count.
  const double lean = std::max(0.0, wall.High - wall.Low) * std::tan(iWay.Angle);
  return HasNeighbour(iWall, iOwners, iWay.Pull, 0.5, ofLean * lean);  // not on a wall that leans
}

bool HasStoodOnGround(const TopoDS_Face& iWall, const TopTools_ListOfShape& iLeaning, const gp_Vec& iPull, FacesAlong& ioBefore) {
  const std::pair<gp_Pnt, gp_Vec> wall = PlaceWithin(iWall);  // and its normal
  double with = 0, without = 0;                               // ground: what is taken
  for (const TopoDS_Shape& face : iLeaning) {
    if (face.ShapeType() != TopAbs_FACE) continue;  // a wall that has shrunk to an edge
    int places = 0;
    double depth = 0;
    bool isFounded = false;
    AnyPlaceIfNarrow(TopoDS::Face(face), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      const gp_Vec out = (iNormal - iPull * (iNormal * iPull)).Normalized();
      // How far the old wall lies outside the leaning one, level with this place. It is negative
      // where the wall has come forward, so matter that was added counts against what was taken.
      const double way = gp_Vec(iPoint, wall.first) * wall.second / (out * wall.second);
      ++places;
      depth += way;
      isFounded = isFounded || ioBefore.Meet(iPoint.Translated(out * (way + Apart)), -Far, -Apart);
      return false;
    });
    // The area times the mean depth stands for the volume: 100 with a mean of 0.5 gives 50. One
    // place with ground puts the whole face on that side.
    if (places > 0) (isFounded ? with : without) += AreaOf(face) * depth / places;
  }
  // A tie counts as ground, and so does a list without faces.
  return without <= with;
}
