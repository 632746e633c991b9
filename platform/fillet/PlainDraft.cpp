/*
 * Leans walls of a solid with Open CASCADE's draft operation, each about a level plane at its rim,
 * so the rim stays put while the rest of the wall turns. FindLevels first works out one level per
 * wall and turns down walls that don't suit; Run then sets up and builds the draft, checks it, and
 * has Trace pair each old face, edge and vertex with its new one. A failed test, or an exception
 * from the library, ends in an empty MouldDraft and not in a partial one.
 */
#include "fillet/PlainDraft.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepOffsetAPI_DraftAngle.hxx>
#include <BRep_Tool.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <cmath>

namespace {

constexpr double SameLevel = 1e-7;

class PlainWalls {
 public:
  // The solid and the way are kept by reference, so the object must not outlive them. The indexed
  // map drops walls given twice and numbers the rest from 1.
  PlainWalls(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay)
      : _Solid(iSolid), _Way(iWay) {
    for (const TopoDS_Face& wall : iWalls) _Walls.Add(wall);
    TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, _Owners);
  }

  MouldDraft Run() {
    if (_Walls.IsEmpty() || !FindLevels()) return {};
    BRepOffsetAPI_DraftAngle draft(_Solid);
    for (int k = 1; k <= _Walls.Extent(); ++k) {
      // The map counts from 1 and the vector from 0, hence k - 1. With Along (0, 0, -1) and a
      // level of -10 the plane passes through (0, 0, 10).
      const gp_Pln rim(gp_Pnt((_Way.Along * _Levels[k - 1]).XYZ()), gp_Dir(_Way.Pull));
      draft.Add(TopoDS::Face(_Walls(k)), gp_Dir(_Way.Pull), _Way.Angle, rim);
      if (!draft.AddDone()) return {};
    }
    draft.Build();
    // IsDone tells that the operation ran through, not that topology and geometry agree, so the
    // whole result is checked as well.
    if (!draft.IsDone() || !BRepCheck_Analyzer(draft.Shape()).IsValid()) return {};
    return Trace(draft);
  }

 private:
  bool IsPlain(const TopoDS_Face& iWall) const {
    constexpr double steepest = 0.2;
    const BRepAdaptor_Surface surface(iWall, false);
    // The cross product vanishes for either sense of the axis, so an axis against the pull passes
    // too.
    const auto runsAlong = [&](const gp_Ax1& iAxis) { return (gp_Vec(iAxis.Direction()) ^ _Way.Pull).Magnitude() < 1e-9; };
    switch (surface.GetType()) {
      case GeomAbs_Plane:
        // For a unit Pull this is the sine of the wall's lean, so 0.2 lets through planes up to
        // about 11.5 degrees off the pulling direction.
        return std::abs(gp_Vec(surface.Plane().Axis().Direction()) * _Way.Pull) < steepest;
      case GeomAbs_Cylinder:
        return runsAlong(surface.Cylinder().Axis());
      case GeomAbs_Cone:
        return runsAlong(surface.Cone().Axis()) && std::abs(std::sin(surface.Cone().SemiAngle())) < steepest;
      default:
        return false;
    }
  }

  // Of the rims. Walls beside one another have the same, and none stands over another one.
  bool FindLevels() {
    constexpr double none = 1e300;
    for (int k = 1; k <= _Walls.Extent(); ++k) {
      const TopoDS_Face& wall = TopoDS::Face(_Walls(k));
      if (!IsPlain(wall)) return false;
      double level = none;
      for (TopExp_Explorer each(wall, TopAbs_EDGE); each.More(); each.Next()) {
        const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
        const std::optional<WallBorder> border = BorderAt(edge, wall, 0.5);
        if (!border) return false;
        // Borders from which the wall doesn't run off steeply enough along Along are no rims and
        // set no level.
        if (border->Inward * _Way.Along < std::sin(_Way.Angle + SteepestRim)) continue;
        const DraftWay::Span span = _Way.SpanOf(edge);
        // A rim edge must be level in itself and agree with the wall's other rim edges: after one
        // at 5 to 5, one at 5 to 6 or at 7 to 7 fails.
        if (span.High - span.Low > SameLevel || (level != none && std::abs(span.Low - level) > SameLevel)) return false;
        // A rim shared with another wall would move when that wall turns, yet it is the line this
        // one turns about.
        for (const TopoDS_Shape& next : _Owners.FindFromKey(edge))
          if (!next.IsSame(wall) && _Walls.Contains(next)) return false;
        level = span.Low;
      }
      if (level == none) return false;
      _Levels.push_back(level);
    }
    // Needs all levels, since a neighbour may come later in the map than the wall itself.
    for (int k = 1; k <= _Walls.Extent(); ++k)
      for (TopExp_Explorer edge(_Walls(k), TopAbs_EDGE); edge.More(); edge.Next())
        for (const TopoDS_Shape& next : _Owners.FindFromKey(edge.Current()))
          if (const int other = _Walls.FindIndex(next); other > 0 && std::abs(_Levels[other - 1] - _Levels[k - 1]) > SameLevel)
            return false;
    return true;
  }

  MouldDraft Trace(BRepOffsetAPI_DraftAngle& ioDraft) const {
    MouldDraft traced;
    traced.Shape = ioDraft.Shape();
    TopTools_IndexedMapOfShape result;
    TopExp::MapShapes(traced.Shape, result);
    for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
      TopTools_IndexedMapOfShape old;
      TopExp::MapShapes(_Solid, kind, old);
      for (int k = 1; k <= old.Extent(); ++k) {
        // FindIndex gives 0 when the image isn't part of the result, and then nothing can be
        // traced reliably.
        const int index = result.FindIndex(ioDraft.ModifiedShape(old(k)));
        if (index == 0) return {};
        const TopoDS_Shape& image = result(index);
        const bool isWall = _Walls.Contains(old(k));
        if (kind == TopAbs_EDGE && !KeepsItsSense(TopoDS::Edge(old(k)), TopoDS::Edge(image))) return {};
        if (kind == TopAbs_FACE && !(isWall ? Leans(TopoDS::Face(image)) : IsOnSameSurface(old(k), image))) return {};
        // Shapes that the draft left alone get no entry, so a key missing from both maps means
        // unchanged.
        if (image.IsSame(old(k))) continue;
        TopTools_ListOfShape images;
        images.Append(image);
        (isWall ? traced.Leaning : traced.Images).Bind(old(k), images);
      }
    }
    return traced;
  }

  bool Leans(const TopoDS_Face& iFace) const {
    bool leans = true;
    VisitBorders(iFace,
                 [&](const WallBorder& iBorder) { leans = leans && std::abs(iBorder.Normal * _Way.Pull - _Way.Sine) < 1e-6; });
    return leans;
  }
  static bool IsOnSameSurface(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
    return BRep_Tool::Surface(TopoDS::Face(iOld)) == BRep_Tool::Surface(TopoDS::Face(iNew));
  }
  // What has shrunk to nothing and beyond runs backwards.
  static bool KeepsItsSense(const TopoDS_Edge& iOld, const TopoDS_Edge& iNew) {
    // The sense is tested twice, by the tangent at the middle parameter and by the chord between
    // the ends. An edge whose ends coincide, such as a full circle, has no chord to compare, so
    // the tangent alone decides; a degenerated edge has no curve in space at all.
    if (BRep_Tool::Degenerated(iOld)) return true;
    const auto tangentOf = [](const TopoDS_Edge& iEdge) {
      const BRepAdaptor_Curve curve(TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD)));
      gp_Pnt point;
      gp_Vec tangent;
      curve.D1((curve.FirstParameter() + curve.LastParameter()) / 2, point, tangent);
      return tangent;
    };
    const auto chordOf = [](const TopoDS_Edge& iEdge) {
      return gp_Vec(BRep_Tool::Pnt(TopExp::FirstVertex(iEdge)), BRep_Tool::Pnt(TopExp::LastVertex(iEdge)));
    };
    const gp_Vec chord = chordOf(iOld);
    return tangentOf(iOld) * tangentOf(iNew) > 0 && (chord.Magnitude() < SameLevel || chord * chordOf(iNew) > 0);
  }

  const TopoDS_Shape& _Solid;
  const DraftWay& _Way;
  TopTools_IndexedMapOfShape _Walls;
  TopTools_IndexedDataMapOfShapeListOfShape _Owners;
  std::vector<double> _Levels;  // of the rims, along the strips
};

}  // namespace

MouldDraft DraftPlainWalls(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay) {
  try {
    return PlainWalls(iSolid, iWalls, iWay).Run();
  } catch (const Standard_Failure&) {
    return {};
  }
}
