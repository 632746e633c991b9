/*
 * Rebuilds a skin with the same edges and loops on new surfaces, whose points have moved along the
 * normal by a length asked for at each of them. Surfaces are fitted first; vertices, edges and
 * faces follow in that order, because each step looks up in _New what the one before has kept. The
 * fits keep the parameters of the old surfaces, so the old parameter curves still draw the
 * borders. Refusals collect in _Result, whose Shape stays null unless the rebuilt skin passes the
 * check.
 */
#include "offset/VariedSkin.h"

#include <BRepCheck_Analyzer.hxx>
#include <BRepLib.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <NCollection_DataMap.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <cmath>

#include "engine/SurfaceFit.h"
#include "engine/ZorShapeParts.h"
#include "offset/MovedSheet.h"

namespace {

constexpr int StepsOnFace = 12, StepsOnEdge = 24;
constexpr double LeastLean = 0.2;  // cosine between old and new normal

// Good for one Run only, as _New, _Surfaces and _Result fill up on the way.
class VariedSkin {
 public:
  VariedSkin(const TopoDS_Shape& iSkin, const std::function<double(const gp_XYZ&)>& iMove, double iTolerance)
      : _Skin(iSkin), _Move(iMove), _Tolerance(iTolerance) {
    TopExp::MapShapesAndAncestors(iSkin, TopAbs_EDGE, TopAbs_FACE, _FacesOf);
    TopExp::MapShapesAndAncestors(iSkin, TopAbs_VERTEX, TopAbs_EDGE, _EdgesOf);
  }

  MovedFacesResult Run() {
    for (const TopoDS_Face& face : FacesIn(_Skin)) MakeSurface(face);
    // Vertices and edges are placed by Eval, which needs the new surface of each face beside them,
    // so one refused face stops them all.
    if (_Result.Refused.empty()) {
      for (int i = 1; i <= _EdgesOf.Extent(); i++) MakeVertex(TopoDS::Vertex(_EdgesOf.FindKey(i)));
      for (int i = 1; i <= _FacesOf.Extent(); i++) MakeEdge(TopoDS::Edge(_FacesOf.FindKey(i)));
    }
    if (!_Result.Refused.empty()) return _Result;
    for (const TopoDS_Face& face : FacesIn(_Skin)) MakeFace(face);
    const TopoDS_Shape shape = Rebuild(_Skin);
    const BRepCheck_Analyzer check(shape);
    if (check.IsValid()) {
      _Result.Shape = shape;
      return _Result;
    }
    _Result.Reason = "invalid";
    const TopTools_MapOfShape faulty = FindFaultyFaces(check, shape);
    // Images leads from an old face to its one new face, which is what the check has judged.
    for (const TopoDS_Face& face : FacesIn(_Skin))
      if (faulty.Contains(_Result.Images.Find(face).First())) _Result.Refused.push_back(face);
    if (_Result.Refused.empty()) _Result.Refused = FacesIn(_Skin);
    return _Result;
  }

 private:
  void Refuse(const TopoDS_Shape& iFace, const char* iReason, OffsetRefusal iRefusal) {
    _Result.Refused.push_back(TopoDS::Face(iFace));
    // Refused faces add up, but the reason and the kind are those of the last refusal.
    _Result.Reason = iReason;
    _Result.Refusal = iRefusal;
  }

  void MakeSurface(const TopoDS_Face& iFace) {
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
    ParamBox box{}, own{};
    BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
    surface->Bounds(own.LowU, own.HighU, own.LowV, own.HighV);
    // The bounds of a face can reach a little beyond its surface. They are cut back, except on a
    // periodic surface, where a face may lie across the seam.
    if (!surface->IsUPeriodic()) box.LowU = std::max(box.LowU, own.LowU), box.HighU = std::min(box.HighU, own.HighU);
    if (!surface->IsVPeriodic()) box.LowV = std::max(box.LowV, own.LowV), box.HighV = std::min(box.HighV, own.HighV);
    MovedSheet sheet;
    sheet.Set(surface);
    sheet.Middle = box.At(0.5, 0.5);
    // The outward side of a reversed face is against the normal of its surface.
    sheet.Side = iFace.Orientation() == TopAbs_REVERSED ? -1 : 1;
    const GeomAdaptor_Surface part(surface, box.LowU, box.HighU, box.LowV, box.HighV);
    SurfaceFormula formula{[&](double iU, double iV) {
                             const gp_XYZ point = sheet.Value({iU, iV});
                             return gp_Pnt(point + sheet.Normal({iU, iV}) * _Move(point));
                           },
                           SideOf(part, true), SideOf(part, false)};
    Handle(Geom_BSplineSurface) fit;
    // Few breaks are tried first, more only when the fit fails: each interval is cut into 3 parts,
    // then 8, then 20.
    for (const int parts : {3, 8, 20}) {
      if (!fit.IsNull()) break;
      fit = FitSurface({formula.Value, Refine(formula.U, parts), Refine(formula.V, parts)}, {}, {}, _Tolerance).Spline;
    }
    if (fit.IsNull()) return Refuse(iFace, "no surface", OffsetRefusal::Other);
    MovedSheet moved;
    moved.Set(fit);
    moved.Middle = sheet.Middle;
    moved.Side = sheet.Side;
    // Looks at 11 by 11 places inside the box and leaves out its borders, where a surface may have
    // a pole. A cosine below 0.2 means that the normals are more than about 78 degrees apart; one
    // that has flipped gives a negative product and is caught as well.
    for (int i = 1; i < StepsOnFace; i++)
      for (int j = 1; j < StepsOnFace; j++) {
        const gp_XY place = box.At(static_cast<double>(i) / StepsOnFace, static_cast<double>(j) / StepsOnFace);
        if (sheet.Normal(place) * moved.Normal(place) < LeastLean) return Refuse(iFace, "bent", OffsetRefusal::Curved);
      }
    _Surfaces.Bind(iFace, fit);
  }
  // The normal has a derivative less than the surface, and values may change where that is even: with more breaks the fit looks
  // at more places.
  static SurfaceFormula::Side Refine(const SurfaceFormula::Side& iSide, int iParts) {
    // With 3 parts the breaks 0 and 6 become 0, 2, 4, 6. Shared keeps one entry for each break; an
    // old break shares one less than before, but not less than 0.
    SurfaceFormula::Side refined{{iSide.Breaks.front()}, {0}, false};
    for (std::size_t i = 1; i < iSide.Breaks.size(); i++) {
      const double from = iSide.Breaks[i - 1], extent = iSide.Breaks[i] - from;
      for (int part = 1; part < iParts; part++) {
        refined.Breaks.push_back(from + extent * part / iParts);
        refined.Shared.push_back(4);
      }
      refined.Breaks.push_back(iSide.Breaks[i]);
      refined.Shared.push_back(std::max(0, iSide.Shared[i] - 1));
    }
    return refined;
  }
  // An edge may have two curves on a closed surface: that of the side on which the face lies counts.
  static Handle(Geom2d_Curve) CurveOn(const TopoDS_Edge& iEdge, const TopoDS_Shape& iFace, double& oFirst, double& oLast) {
    const TopoDS_Face face = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
    // The edge is taken as the face uses it, since its orientation there picks one of the two
    // curves on a seam; the orientation of iEdge doesn't matter. Null when the edge isn't on the
    // face.
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      if (edge.Current().IsSame(iEdge)) return BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), face, oFirst, oLast);
    return {};
  }
  // Of an edge on one of its faces, moved.
  gp_XYZ Eval(const TopoDS_Edge& iEdge, const TopoDS_Shape& iFace, double iRatio) const {
    double first = 0, last = 0;
    const Handle(Geom2d_Curve) curve = CurveOn(iEdge, iFace, first, last);
    // Ratio 0 is the start of the curve and 1 its end, whatever its range.
    const gp_Pnt2d place = curve->Value(first + iRatio * (last - first));
    return _Surfaces.Find(iFace)->Value(place.X(), place.Y()).XYZ();
  }

  void MakeVertex(const TopoDS_Vertex& iVertex) {
    std::vector<gp_XYZ> places;
    gp_XYZ middle;
    for (const TopoDS_Shape& shape : _EdgesOf.FindFromKey(iVertex)) {
      // Forward, so that the first vertex belongs to ratio 0 and the last to ratio 1. A closed
      // edge has the vertex at both ends and gives places for both.
      const TopoDS_Edge edge = TopoDS::Edge(shape.Oriented(TopAbs_FORWARD));
      for (const bool isLast : {false, true}) {
        if (!(isLast ? TopExp::LastVertex(edge) : TopExp::FirstVertex(edge)).IsSame(iVertex)) continue;
        for (const TopoDS_Shape& face : _FacesOf.FindFromKey(shape)) places.push_back(Eval(edge, face, isLast));
      }
    }
    for (const gp_XYZ& place : places) middle += place / static_cast<double>(places.size());
    double miss = _Tolerance;
    // The tolerance has to reach every place, with one percent to spare: two places 0.02 apart lie
    // 0.01 from the middle and need 0.0101.
    for (const gp_XYZ& place : places) miss = std::max(miss, 1.01 * (place - middle).Modulus());
    TopoDS_Vertex vertex;
    _Builder.MakeVertex(vertex, gp_Pnt(middle), miss);
    Keep(iVertex, vertex);
  }

  void MakeEdge(const TopoDS_Edge& iEdge) {
    const TopoDS_Edge old = TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD));
    const TopTools_ListOfShape& faces = _FacesOf.FindFromKey(iEdge);
    TopoDS_Edge edge;
    _Builder.MakeEdge(edge);
    double first = 0, last = 0;
    // The parameter curves have to be there first, as BuildCurve3d makes the curve in space from
    // them.
    for (const TopoDS_Shape& face : faces) {
      const Handle(Geom2d_Curve) curve = CurveOn(old, face, first, last);
      _Builder.UpdateEdge(edge, curve, _Surfaces.Find(face), TopLoc_Location(), _Tolerance);
    }
    _Builder.Range(edge, first, last);
    for (const TopoDS_Vertex& end : {TopExp::FirstVertex(old), TopExp::LastVertex(old)})
      _Builder.Add(edge, _New.Find(end).Oriented(end.Orientation()));
    // At a pole the edge shrinks to a point and gets no curve in space.
    if (BRep_Tool::Degenerated(old)) {
      _Builder.Degenerated(edge, true);
      return Keep(iEdge, edge);
    }
    if (!BRepLib::BuildCurve3d(edge, _Tolerance / 2, GeomAbs_C1, 14, 200))
      return Refuse(faces.First(), "no edge", OffsetRefusal::Other);
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
    // Neighbours that don't meet smoothly move apart, each along its own normal, and no curve can
    // lie on both. The gap is taken at 25 equal ratios on each face.
    double gap = 0;
    for (const TopoDS_Shape& face : faces)
      for (int i = 0; i <= StepsOnEdge; i++) {
        const double ratio = static_cast<double>(i) / StepsOnEdge;
        gap = std::max(gap, (curve->Value(first + ratio * (last - first)).XYZ() - Eval(old, face, ratio)).Modulus());
      }
    // With a tolerance of 0.001 and an old edge of 0.0001, a gap above 0.0202 is refused.
    if (gap > 20 * _Tolerance + 2 * BRep_Tool::Tolerance(iEdge)) return Refuse(faces.First(), "sharp", OffsetRefusal::Other);
    _Builder.UpdateEdge(edge, std::max(1.1 * gap, 1e-7));
    _Builder.SameRange(edge, true);
    // Tells the engine that the curves agree at equal parameters, which is how the gap was
    // measured.
    _Builder.SameParameter(edge, true);
    Keep(iEdge, edge);
  }

  void MakeFace(const TopoDS_Face& iFace) {
    TopoDS_Face face;
    _Builder.MakeFace(face, _Surfaces.Find(iFace), _Tolerance);
    // Gone through forward, so that the parts show their own orientation and not one mixed with
    // that of the face. Rebuild turns the new face afterwards.
    for (TopoDS_Iterator loop(iFace.Oriented(TopAbs_FORWARD)); loop.More(); loop.Next()) {
      TopoDS_Wire wire;
      _Builder.MakeWire(wire);
      for (TopoDS_Iterator edge(loop.Value().Oriented(TopAbs_FORWARD)); edge.More(); edge.Next())
        _Builder.Add(wire, _New.Find(edge.Value()).Oriented(edge.Value().Orientation()));
      wire.Closed(true);
      _Builder.Add(face, wire.Oriented(loop.Value().Orientation()));
    }
    Keep(iFace, face);
  }

  TopoDS_Shape Rebuild(const TopoDS_Shape& iShape) {
    // The descent ends at faces. _New finds them whatever their orientation, so it has to be set
    // again here.
    if (iShape.ShapeType() == TopAbs_FACE) return _New.Find(iShape).Oriented(iShape.Orientation());
    TopoDS_Shape shape = iShape.EmptyCopied().Oriented(TopAbs_FORWARD);
    for (TopoDS_Iterator part(iShape.Oriented(TopAbs_FORWARD)); part.More(); part.Next())
      _Builder.Add(shape, Rebuild(part.Value()));
    return shape.Oriented(iShape.Orientation());
  }

  void Keep(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
    _New.Bind(iOld, iNew);
    _Result.Images.Bound(iOld, {})->Append(iNew);
  }

  // Only references: the skin and the function must outlive the object, which VarySkin builds and
  // uses up in one expression.
  const TopoDS_Shape& _Skin;
  const std::function<double(const gp_XYZ&)>& _Move;
  double _Tolerance;
  BRep_Builder _Builder;
  TopTools_IndexedDataMapOfShapeListOfShape _FacesOf, _EdgesOf;
  NCollection_DataMap<TopoDS_Shape, Handle(Geom_BSplineSurface), TopTools_ShapeMapHasher> _Surfaces;  // of new faces, by old ones
  TopTools_DataMapOfShapeShape _New;  // of vertices, edges and faces
  MovedFacesResult _Result;
};

}  // namespace

MovedFacesResult VarySkin(const TopoDS_Shape& iSkin, const std::function<double(const gp_XYZ&)>& iMove, double iTolerance) {
  return VariedSkin(iSkin, iMove, iTolerance).Run();
}
