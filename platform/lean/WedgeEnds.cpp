#include "lean/WedgeEnds.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <ElCLib.hxx>
#include <ElSLib.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomConvert.hxx>
#include <GeomConvert_ApproxSurface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>
#include <utility>

#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/SweptLines.h"
#include "lean/WallOutline.h"
#include "offset/MovedSheet.h"

namespace {

class WedgeEndFinder {
 public:
  WedgeEndFinder(const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls, const DraftWay& iWay, WedgeEnding iEnding,
                 bool iJoinsHalves)
      : _Maps(iMaps), _Walls(iWalls), _Way(iWay), _Side(iWay.IsAdding() ? 1 : -1), _Ending(iEnding), _JoinsHalves(iJoinsHalves) {}

  WedgeEnds Find(const std::vector<TopoDS_Face>& iPieces, const WedgeBlock& iBlock) {
    _Margin = iBlock.GetMargin();
    TopTools_MapOfShape pieces;
    for (const TopoDS_Face& piece : iPieces) pieces.Add(piece);
    for (const TopoDS_Face& piece : iPieces) EndAtBorders(piece, pieces, iBlock);
    for (const auto& [face, points] : _Neighbours)
      if (!EndsOutline(face, iBlock)) Extend(face, points, iBlock);
    return _Found;
  }

 private:
  void EndAtBorders(const TopoDS_Face& iWall, const TopTools_MapOfShape& iPieces, const WedgeBlock& iBlock) {
    std::vector<TopoDS_Edge> straight;
    TopTools_IndexedDataMapOfShapeListOfShape around;
    VisitEdges(iWall, [&](const TopoDS_Edge& iEdge) {
      TopExp::MapShapesAndAncestors(iEdge, TopAbs_VERTEX, TopAbs_EDGE, around);
      double depth = 0;
      for (const gp_Pnt& point : PointsOn(iEdge)) depth = std::max(depth, iBlock.DepthAt(point));
      if (depth < 10 * Touching) return;
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        if (!iPieces.Contains(next) && EndsStraight(iEdge, iWall, TopoDS::Face(next), iBlock)) straight.push_back(iEdge);
    });
    const auto isStraight = [&](const TopoDS_Shape& iEdge) {
      return std::ranges::any_of(straight, [&](const TopoDS_Edge& iOther) { return iOther.IsSame(iEdge); });
    };
    for (const TopoDS_Edge& edge : straight) {
      const gp_Vec normal = FindWayAlongBars(edge, iWall, straight);
      if (iBlock.GetRulings() && RunsRound(edge, iWall, *iBlock.GetRulings())) {
        if (!EndNarrowly(edge, iBlock)) throw Standard_Failure("a round wall would end with a level step");
        continue;
      }
      const Handle(Geom_Surface) plane = FindPlaneBeside(edge, iWall);
      if (_Ending == WedgeEnding::AtFeatures && !plane.IsNull() && LieOnOneSide(iPieces, plane)) {
        AppendWhole(plane, iBlock);
        continue;
      }
      if (iBlock.GetRulings() || !AppendCylinder(edge, iWall)) AppendSwept(edge, normal, plane);
      // Beside others than such ones it goes on.
      for (TopExp_Explorer end(edge, TopAbs_VERTEX); end.More(); end.Next())
        if (!std::ranges::all_of(around.FindFromKey(end.Current()), isStraight))
          AppendTail(edge, TopoDS::Vertex(end.Current()), normal, plane, straight, iBlock);
    }
  }

  // Out of the wall. Of real data, a bar or bore beside the edge slants by a hair: along straight lines on it that don't the
  // engine would go in steps of that size.
  gp_Vec FindWayAlongBars(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, const std::vector<TopoDS_Edge>& iStraight) const {
    constexpr double hair = 1e-6;
    const gp_Vec normal = BorderAt(iEdge, iWall, 0.5)->Normal;
    for (const TopoDS_Edge& other : iStraight) {
      TopoDS_Vertex common;
      if (other.IsSame(iEdge) || !TopExp::CommonVertex(iEdge, other, common)) continue;
      if (const auto arc = FindArc(other, iWall)) {
        const gp_Vec along(GeomAdaptor_Surface(arc->Surface).Cylinder().Axis().Direction());
        if ((along ^ normal).Magnitude() < hair) return along * normal < 0 ? -along : along;
      }
    }
    return normal;
  }

  static bool LieOnOneSide(const TopTools_MapOfShape& iPieces, const Handle(Geom_Surface) & iPlane) {
    const gp_Pln plane = GeomAdaptor_Surface(iPlane).Plane();
    double low = 0, high = 0;
    for (TopTools_MapOfShape::Iterator piece(iPieces); piece.More(); piece.Next())
      VisitEdges(piece.Value(), [&](const TopoDS_Edge& iEdge) {
        for (const gp_Pnt& point : PointsOn(iEdge)) {
          const double distance = gp_Vec(plane.Location(), point) * gp_Vec(plane.Axis().Direction());
          low = std::min(low, distance);
          high = std::max(high, distance);
        }
      });
    return low > -Touching || high < Touching;
  }
  // A plane along a free-form wall's rulings does so all across the block, as high as that may be.
  bool EndsOutline(const TopoDS_Face& iFace, const WedgeBlock& iBlock) {
    const Handle(Geom_Surface) surface = PlainSurfaceOf(iFace);
    const GeomAdaptor_Surface adaptor(surface);
    if (!iBlock.IsFree() || adaptor.GetType() != GeomAbs_Plane ||
        std::abs(gp_Vec(adaptor.Plane().Axis().Direction()) * *iBlock.GetRulings()) > SmoothCorner)
      return false;
    AppendWhole(surface, iBlock);
    return true;
  }
  // All across the block, so that it doesn't go on through what is open in the plane, such as a bore at the foot of the wall.
  void AppendWhole(const Handle(Geom_Surface) & iPlane, const WedgeBlock& iBlock) {
    gp_Pln plane = GeomAdaptor_Surface(iPlane).Plane();
    if (std::ranges::any_of(_Planes, [&](const gp_Pln& iOther) {
          return iOther.Axis().IsParallel(plane.Axis(), 1e-9) && iOther.Distance(plane.Location()) < Touching;
        }))
      return;
    _Planes.push_back(plane);
    Bnd_Box box;
    BRepBndLib::Add(iBlock.GetShape(), box);
    const gp_Pnt middle((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
    double u = 0, v = 0;
    ElSLib::Parameters(plane, middle, u, v);
    const double reach = std::sqrt(box.SquareExtent());
    _Found.Faces.Append(BRepBuilderAPI_MakeFace(iPlane, u - reach, u + reach, v - reach, v + reach, 1e-6).Face());
  }

  // Whether the border of a round wall doesn't run along its axis.
  static bool RunsRound(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, const gp_Vec& iAxis) {
    constexpr double along = 1e-3;
    return std::ranges::any_of(std::array{0.1, 0.5, 0.9}, [&](double iRatio) {
      const auto border = BorderAt(iEdge, iWall, iRatio);
      return !border || std::abs(border->Inward * iAxis) > along;
    });
  }

  // At a slanting rim, from the highest place of which a round wall leans, the wedge has little depth. There it ends level.
  bool EndNarrowly(const TopoDS_Edge& iRim, const WedgeBlock& iBlock) {
    constexpr double most = 0.15, mostOfRim = 0.02;  // the first one of the wedge's depth
    double first, last, depth = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iRim, first, last);
    const std::vector<gp_Pnt> points = PointsOn(iRim);
    for (const gp_Pnt& point : points) depth = std::max(depth, iBlock.DepthAt(point));
    const double widest = std::max(most * iBlock.GetDepth(), mostOfRim * points.front().Distance(points.back()));
    // Flat walls with it would get steps of their own.
    const bool hasFlat = std::ranges::any_of(_Walls, [](const NewSurface& iOther) { return IsPlane(iOther.Surface); });
    if (_Side < 0 || hasFlat || iBlock.IsFree() || curve.IsNull() || depth > widest) return false;
    const gp_Lin axis(*iBlock.GetAxis());
    const Handle(Geom_BSplineCurve) rim = GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(curve, first, last));
    const auto atShare = [&](double iShare) {  // of the way from the axis
      const Handle(Geom_BSplineCurve) moved = Handle(Geom_BSplineCurve)::DownCast(rim->Copy());
      for (int k = 1; k <= moved->NbPoles(); ++k) {
        const gp_Pnt pole = moved->Pole(k), foot = ElCLib::Value(ElCLib::Parameter(axis, pole), axis);
        moved->SetPole(k, foot.Translated(gp_Vec(foot, pole) * iShare));
      }
      return moved;
    };
    const double more = std::min(0.5, 2 * _Margin / axis.Distance(rim->StartPoint()));
    _Found.Faces.Append(BRepBuilderAPI_MakeFace(RuledBetween(*atShare(1 - more), *atShare(1 + more), 0, 1), 1e-6).Face());
    return true;
  }

  // Whether the wedge ends across the wall. Neighbours that slant are noted; others have no part in it.
  bool EndsStraight(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, const TopoDS_Face& iNext, const WedgeBlock& iBlock) {
    constexpr double same = 1e-6;
    const double smooth = std::min(0.02, _Way.Sine / 2);  // walls that have leaned already slant
    TopoDS_Edge mate;
    for (TopExp_Explorer each(iNext, TopAbs_EDGE); each.More() && mate.IsNull(); each.Next())
      if (each.Current().IsSame(iEdge)) mate = TopoDS::Edge(each.Current());
    double rise = 0, turn = 0, slant = 0, narrowing = 0;
    std::optional<WallBorder> first;
    for (const double ratio : {0.5, 0.1, 0.9}) {
      const auto own = BorderAt(iEdge, iWall, ratio), across = BorderAt(mate, iNext, 1 - ratio);
      if (!own || !across) return false;
      if (!first) {
        first = own;
        rise = across->Inward * own->Normal * _Side;  // the neighbour comes towards the new place
      }
      turn = std::max(turn, (own->Normal - first->Normal).Magnitude());
      slant = std::max(slant, std::abs(across->Normal * own->Normal));
      narrowing = std::max(narrowing, -(across->Normal * own->Normal));
    }
    _Found.HasFeatures = _Found.HasFeatures || rise > smooth;
    const bool endsAtFeatures = _Ending == WedgeEnding::AtFeatures;
    if (rise > smooth && (!endsAtFeatures || !iBlock.GetRulings())) return endsAtFeatures;
    if (_Side < 0 && rise < -smooth && narrowing > smooth) {
      _Found.NarrowFeatures.Add(iNext);
      // The feature itself ends the wedge where that overlaps with the wall. Its foot gets wider along the pull by the angle.
      const gp_Vec wider = _Way.Pull * (first->Inward * _Way.Pull * _Way.Sine / _Way.Cosine);
      if (_Ending != WedgeEnding::OnNeighbours) AppendFoot(iEdge, (wider - first->Normal) * (2 * _Margin));
    }
    if (std::abs(rise) > smooth) {
      // Both sides of a sharp edge would go on far before they met. A round wall can't end there, as where a bore grazes it.
      constexpr double sharp = 0.92;
      const auto runsRound = [&] { return iBlock.GetRulings() && RunsRound(iEdge, iWall, *iBlock.GetRulings()); };
      if ((turn < same && slant < same) || (_Side > 0 && narrowing > sharp && !runsRound())) return true;
      auto known = std::ranges::find_if(_Neighbours, [&](const auto& iKnown) { return iKnown.first.IsSame(iNext); });
      if (known == _Neighbours.end()) known = _Neighbours.insert(_Neighbours.end(), {iNext, {}});
      const std::vector<gp_Pnt> points = PointsOn(iEdge);
      known->second.insert(known->second.end(), points.begin(), points.end());
      EndBeyond(iEdge, mate, iWall, iNext, iBlock);
      return false;
    }
    const bool isLeaning = std::ranges::any_of(_Walls, [&](const NewSurface& iOther) { return iOther.Face.IsSame(iNext); });
    if (_Ending == WedgeEnding::OnTangents && !isLeaning)
      if (const Handle(Geom_Surface) plane = PlainSurfaceOf(iNext); GeomAdaptor_Surface(plane).GetType() == GeomAbs_Plane) {
        AppendWhole(plane, iBlock);
        return false;
      }
    // A round that comes towards the new place ends the wedge by itself.
    double farthest = 0;
    VisitBorders(iNext, [&](const WallBorder& iBorder) {
      const double here = iBlock.OutwardOf(iBorder.Point);
      if (std::abs(here) > std::abs(farthest)) farthest = here;
    });
    if (_Side > 0 && farthest > Touching && farthest < iBlock.DepthAt(first->Point)) NoteBeyond(iNext, farthest, iBlock);
    return farthest * _Side < Touching || isLeaning;
  }

  // A wall that comes forward past the round at its foot ends on what lies beyond that.
  void NoteBeyond(const TopoDS_Face& iRound, double iFarthest, const WedgeBlock& iBlock) {
    VisitEdges(iRound, [&](const TopoDS_Edge& iEdge) {
      const std::vector<gp_Pnt> points = PointsOn(iEdge);
      if (std::ranges::any_of(points, [&](const gp_Pnt& iPoint) { return iBlock.OutwardOf(iPoint) < iFarthest - Touching; }))
        return;
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        if (!next.IsSame(iRound) &&
            std::ranges::none_of(_Neighbours, [&](const auto& iKnown) { return iKnown.first.IsSame(next); }))
          _Neighbours.emplace_back(TopoDS::Face(next), points);
    });
  }

  // Where two rounds meet in a mitre over a wall, the upper one turns away from the new place of the other at one end. From there
  // on the wedge ends level.
  void EndBeyond(const TopoDS_Edge& iEdge, const TopoDS_Edge& iMate, const TopoDS_Face& iWall, const TopoDS_Face& iNext,
                 const WedgeBlock& iBlock) {
    constexpr double alike = 1 - 1e-4;
    const GeomAdaptor_Surface surface(PlainSurfaceOf(iNext));
    if (_Side < 0 || !iBlock.GetRulings() || surface.GetType() != GeomAbs_Cylinder) return;
    const gp_Ax1 axis = surface.Cylinder().Axis();
    for (const double ratio : {0., 1.}) {
      const auto own = BorderAt(iEdge, iWall, ratio), other = BorderAt(iMate, iNext, 1 - ratio);
      if (!own || !other || own->Normal * other->Normal < alike || own->Inward * _Way.Pull > 0 ||
          gp_Vec(axis.Location(), own->Point) * own->Normal < 0)
        continue;
      Bnd_Box box;
      BRepBndLib::Add(iBlock.GetShape(), box);
      const gp_Vec half = gp_Vec(axis.Direction()) * std::sqrt(box.SquareExtent()), out = own->Normal * (2 * _Margin),
                   in = own->Normal * -iBlock.GetOverlap();
      BRepBuilderAPI_MakePolygon border(own->Point.Translated(in - half), own->Point.Translated(in + half),
                                        own->Point.Translated(out + half), own->Point.Translated(out - half), true);
      _Found.Faces.Append(BRepBuilderAPI_MakeFace(border.Wire(), true).Face());
    }
  }

  // On the neighbour's own surface, so that they can become one face.
  bool AppendCylinder(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall) {
    const auto arc = FindArc(iEdge, iWall);
    if (!arc) return false;
    ParamBox box = arc->Box;
    box.LowV -= 2 * _Margin;
    box.HighV += 2 * _Margin;
    AppendRound(arc->Surface, box);
    return true;
  }
  // The engine loses what faces enclose that share one surface.
  void AppendRound(const Handle(Geom_Surface) & iSurface, const ParamBox& iBox) {
    const Handle(Geom_Surface) own = Handle(Geom_Surface)::DownCast(iSurface->Copy());
    _Found.Faces.Append(BRepBuilderAPI_MakeFace(own, iBox.LowU, iBox.HighU, iBox.LowV, iBox.HighV, 1e-6).Face());
  }
  struct Arc {
    Handle(Geom_Surface) Surface;
    ParamBox Box;
  };
  // Of an edge across a cylinder beside the wall.
  std::optional<Arc> FindArc(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall) const {
    for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) {
      if (next.IsSame(iWall)) continue;
      const Handle(Geom_Surface) surface = PlainSurfaceOf(TopoDS::Face(next));
      const GeomAdaptor_Surface adaptor(surface);
      if (adaptor.GetType() != GeomAbs_Cylinder) return {};
      const ParamBox box = FindBounds(adaptor, TopoDS::Face(next), PointsOn(iEdge));
      if (box.HighV - box.LowV > Touching) return {};  // it runs along the axis
      return Arc{surface, box};
    }
    return {};
  }
  Handle(Geom_Surface) FindPlaneBeside(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall) const {
    for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
      if (!next.IsSame(iWall))
        if (const Handle(Geom_Surface) surface = PlainSurfaceOf(TopoDS::Face(next));
            GeomAdaptor_Surface(surface).GetType() == GeomAbs_Plane)
          return surface;
    return {};
  }
  // Where a plane lies there already, exactly on that, so that they can become one face.
  void AppendSwept(const TopoDS_Edge& iEdge, const gp_Vec& iNormal, const Handle(Geom_Surface) & iPlane) {
    const gp_Vec half = iNormal * (2 * _Margin);
    if (const BRepAdaptor_Curve curve(iEdge); !iPlane.IsNull() && curve.GetType() == GeomAbs_Line) {
      const gp_Pnt first = curve.Value(curve.FirstParameter()), last = curve.Value(curve.LastParameter());
      const gp_Pln plane = GeomAdaptor_Surface(iPlane).Plane();
      BRepBuilderAPI_MakePolygon border;
      bool liesThere = true;
      for (const gp_Pnt& corner :
           {first.Translated(-half), last.Translated(-half), last.Translated(half), first.Translated(half)}) {
        liesThere = liesThere && plane.Distance(corner) < Touching;
        double u = 0, v = 0;
        ElSLib::Parameters(plane, corner, u, v);
        border.Add(ElSLib::Value(u, v, plane));
      }
      border.Close();
      if (liesThere) {
        _Found.Faces.Append(BRepBuilderAPI_MakeFace(iPlane, border.Wire()).Face());
        return;
      }
    }
    gp_Trsf back;
    back.SetTranslation(-half);
    _Found.Faces.Append(BRepPrimAPI_MakePrism(iEdge.Moved(back), half * 2).Shape());
    FlattenSweptLines(_Found.Faces.Last());
  }
  // It goes on straight at both ends, up to the feature's other sides.
  void AppendFoot(const TopoDS_Edge& iEdge, const gp_Vec& iWay) {
    _Found.Faces.Append(BRepPrimAPI_MakePrism(iEdge, iWay).Shape());
    const BRepAdaptor_Curve curve(iEdge);
    for (const bool isLast : {false, true}) {
      gp_Pnt end;
      gp_Vec tangent;
      curve.D1(isLast ? curve.LastParameter() : curve.FirstParameter(), end, tangent);
      const gp_Vec more = tangent.Normalized() * (isLast ? _Margin : -_Margin);
      _Found.Faces.Append(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeEdge(end, end.Translated(more)).Edge(), iWay).Shape());
    }
  }
  // Past what goes on smoothly beside the wall, and up to another such edge ahead, as where a hole interrupts them.
  void AppendTail(const TopoDS_Edge& iEdge, const TopoDS_Vertex& iEnd, const gp_Vec& iNormal, const Handle(Geom_Surface) & iPlane,
                  const std::vector<TopoDS_Edge>& iOthers, const WedgeBlock& iBlock) {
    const BRepAdaptor_Curve curve(iEdge);
    const gp_Pnt end = BRep_Tool::Pnt(iEnd);
    gp_Pnt point, first;
    gp_Vec tangent, atFirst;
    curve.D1(curve.FirstParameter(), first, atFirst);
    curve.D1(curve.LastParameter(), point, tangent);
    if (first.Distance(end) < point.Distance(end)) tangent = -atFirst;
    tangent.Normalize();
    double length = 2 * _Margin + std::max(_Margin, iBlock.FindWayBeside(end)), nearest = 1e300;
    for (const TopoDS_Edge& other : iOthers)
      for (TopExp_Explorer vertex(other, TopAbs_VERTEX); vertex.More() && !other.IsSame(iEdge); vertex.Next()) {
        const gp_Vec way(end, BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())));
        if (way * tangent > Touching && (way ^ tangent).Magnitude() < Touching) nearest = std::min(nearest, way * tangent);
      }
    if (nearest < 1e300) length = std::max(length, nearest);
    AppendSwept(BRepBuilderAPI_MakeEdge(end, end.Translated(tangent * length)).Edge(), iNormal, iPlane);
  }

  void Extend(const TopoDS_Face& iFace, const std::vector<gp_Pnt>& iPoints, const WedgeBlock& iBlock) {
    const Handle(Geom_Surface) surface = PlainSurfaceOf(iFace);
    const GeomAdaptor_Surface adaptor(surface);
    const double more = 2 * _Margin;
    if (!(adaptor.GetType() <= GeomAbs_Torus)) {
      if (GoesOnSmoothly(iFace)) throw Standard_Failure("splines would lie on each other beyond their border");
      // A strongly curved one may run off far beyond its border, where it ends nothing and takes long to cut. So does a small one
      // that has to go on for many times its own size.
      constexpr double farthest = 10, longest = 5;  // as often as asked for; in its own sizes
      Bnd_Box own, whole;
      BRepBndLib::Add(iFace, own);
      const double length = std::min(more, longest * std::sqrt(own.SquareExtent()));
      const TopoDS_Face extended = BRepBuilderAPI_MakeFace(ExtendSurface(SimplifySpline(surface), length), 1e-6).Face();
      BRepBndLib::Add(extended, whole);
      if (std::sqrt(whole.SquareExtent()) < std::sqrt(own.SquareExtent()) + farthest * length) AppendNear(extended, iBlock);
      return;
    }
    if (adaptor.GetType() == GeomAbs_Plane) {
      std::vector<gp_Pnt> all = iBlock.GetBeside();  // past which the block goes, too
      all.insert(all.end(), iPoints.begin(), iPoints.end());
      const ParamBox near = FindBounds(adaptor, iFace, all);
      AppendWithinSeams(surface,
                        {near.At(0, 0) + gp_XY(-more, -more), near.At(1, 0) + gp_XY(more, -more),
                         near.At(1, 1) + gp_XY(more, more), near.At(0, 1) + gp_XY(-more, more)},
                        FindSeams(iFace), iPoints);
      return;
    }
    if (AppendWholeRound(iFace, surface, iPoints, iBlock)) return;
    ParamBox box = FindBounds(adaptor, iFace, PointsRound(iFace));
    const auto [below, above] = FindRoomAlong(iFace, adaptor, box, more);
    GoOnRound(iFace, adaptor, box);
    switch (adaptor.GetType()) {
      case GeomAbs_Cylinder:
        box.LowV -= below;
        box.HighV += above;
        break;
      case GeomAbs_Cone: {
        const gp_Cone cone = adaptor.Cone();
        const double tip = -cone.RefRadius() / std::sin(cone.SemiAngle()), before = 1e-2 * std::abs(box.LowV - tip);
        const bool isOver = box.LowV + box.HighV > 2 * tip;
        box.LowV = isOver ? std::max(box.LowV - below, tip + before) : box.LowV - below;
        box.HighV = isOver ? box.HighV + above : std::min(box.HighV + above, tip - before);
        break;
      }
      default:
        surface->Bounds(box.LowU, box.HighU, box.LowV, box.HighV);
    }
    AppendRound(surface, box);
  }

  // Splines get more poles and a higher degree on each side on which they are extended, the more so with weights. Where they have
  // much of that from the start, the engine takes many times as long to cut them.
  static Handle(Geom_Surface) SimplifySpline(const Handle(Geom_Surface) & iSurface) {
    constexpr double tolerance = 1e-6;
    constexpr int degree = 5, pieces = 50;
    const auto spline = Handle(Geom_BSplineSurface)::DownCast(iSurface);
    if (spline.IsNull() ||
        (!spline->IsURational() && !spline->IsVRational() && std::max(spline->UDegree(), spline->VDegree()) <= degree))
      return iSurface;
    const GeomConvert_ApproxSurface simple(spline, tolerance, GeomAbs_C1, GeomAbs_C1, degree, degree, pieces, 0);
    return simple.IsDone() && simple.MaxError() < tolerance ? Handle(Geom_Surface)(simple.Surface()) : iSurface;
  }

  // Of a spline the part at the block alone: the engine would look for its common points with all other ends beyond that, too.
  void AppendNear(const TopoDS_Face& iExtended, const WedgeBlock& iBlock) {
    constexpr int steps = 32;
    const BRepAdaptor_Surface surface(iExtended, false);
    const ParamBox whole{surface.FirstUParameter(), surface.LastUParameter(), surface.FirstVParameter(),
                         surface.LastVParameter()};
    Bnd_Box block;
    BRepBndLib::Add(iBlock.GetShape(), block);
    ParamBox near{1e300, -1e300, 1e300, -1e300};
    for (int u = 0; u < steps; ++u)
      for (int v = 0; v < steps; ++v) {
        const gp_XY low = whole.At(double(u) / steps, double(v) / steps), high = whole.At((u + 1.) / steps, (v + 1.) / steps);
        Bnd_Box patch;
        for (const double atU : {low.X(), high.X()})
          for (const double atV : {low.Y(), high.Y()}) patch.Add(surface.Value(atU, atV));
        patch.Enlarge(std::sqrt(patch.SquareExtent()) / 2);  // it may bulge
        if (block.IsOut(patch)) continue;
        near = {std::min(near.LowU, low.X()), std::max(near.HighU, high.X()), std::min(near.LowV, low.Y()),
                std::max(near.HighV, high.Y())};
      }
    if (near.LowU < near.HighU)
      _Found.Faces.Append(
          BRepBuilderAPI_MakeFace(BRep_Tool::Surface(iExtended), near.LowU, near.HighU, near.LowV, near.HighV, 1e-6).Face());
  }

  // Into another neighbour.
  bool GoesOnSmoothly(const TopoDS_Face& iFace) const {
    bool goesOn = false;
    VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
      for (const auto& [next, points] : _Neighbours)
        goesOn =
            goesOn || (!next.IsSame(iFace) && _Maps.OfEdge.FindFromKey(iEdge).Contains(next) && IsSmooth(iEdge, iFace, next));
    });
    return goesOn;
  }

  // Straight edges between a plane and a cone that go on smoothly from each other, both of them neighbours. They end there, also
  // where they are extended: the engine crashes where a plane only touches a cone.
  std::vector<WallBorder> FindSeams(const TopoDS_Face& iFace) const {
    std::vector<WallBorder> seams;
    const auto typeOf = [](const TopoDS_Face& iOne) { return GeomAdaptor_Surface(PlainSurfaceOf(iOne)).GetType(); };
    const GeomAbs_SurfaceType other = typeOf(iFace) == GeomAbs_Cone ? GeomAbs_Plane : GeomAbs_Cone;
    VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
      if (BRepAdaptor_Curve(iEdge).GetType() != GeomAbs_Line) return;
      for (const auto& [next, points] : _Neighbours)
        if (!next.IsSame(iFace) && _Maps.OfEdge.FindFromKey(iEdge).Contains(next) && typeOf(next) == other &&
            IsSmooth(iEdge, iFace, next))
          if (const auto border = BorderAt(iEdge, iFace, 0.5)) seams.push_back(*border);
    });
    return seams;
  }

  // What some seams leave of a convex part of a plane. All that the wall touches stays.
  void AppendWithinSeams(const Handle(Geom_Surface) & iPlane, const std::vector<gp_XY>& iCorners,
                         const std::vector<WallBorder>& iSeams, const std::vector<gp_Pnt>& iAtWall) {
    std::vector<gp_Pnt> corners;
    for (const gp_XY& corner : iCorners) corners.push_back(iPlane->Value(corner.X(), corner.Y()));
    for (const WallBorder& seam : iSeams) {
      const auto depthOf = [&](const gp_Pnt& iPoint) { return seam.Inward * gp_Vec(seam.Point, iPoint); };
      if (std::ranges::any_of(iAtWall, [&](const gp_Pnt& iPoint) { return depthOf(iPoint) < -Touching; })) continue;
      std::vector<gp_Pnt> left;
      for (std::size_t k = 0; k < corners.size(); ++k) {
        const gp_Pnt &corner = corners[k], &next = corners[(k + 1) % corners.size()];
        const double depth = depthOf(corner), ahead = depthOf(next);
        if (depth >= 0) left.push_back(corner);
        if ((depth > Touching && ahead < -Touching) || (depth < -Touching && ahead > Touching))
          left.push_back(corner.Translated(gp_Vec(corner, next) * (depth / (depth - ahead))));
      }
      corners = left;
    }
    BRepBuilderAPI_MakePolygon border;
    for (const gp_Pnt& corner : corners) border.Add(corner);
    border.Close();
    _Found.Faces.Append(BRepBuilderAPI_MakeFace(iPlane, border.Wire()).Face());  // exactly there, to be joined
  }

  static std::vector<gp_Pnt> PointsRound(const TopoDS_Face& iFace) {
    std::vector<gp_Pnt> all;
    VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
      const std::vector<gp_Pnt> points = PointsOn(iEdge);
      all.insert(all.end(), points.begin(), points.end());
    });
    return all;
  }

  // All round a bore, with the seam on the side that looks away from the wall.
  bool AppendWholeRound(const TopoDS_Face& iFace, const Handle(Geom_Surface) & iSurface, const std::vector<gp_Pnt>& iAtWall,
                        const WedgeBlock& iBlock) {
    constexpr double whole = 2 * std::numbers::pi;
    const GeomAdaptor_Surface surface(iSurface);
    if (!_JoinsHalves || surface.GetType() != GeomAbs_Cylinder) return false;
    if (_Rounded.Contains(iFace)) return true;
    const ParamBox own = FindBounds(surface, iFace, PointsRound(iFace));
    ParamBox all{0, 0, own.LowV, own.HighV};
    TopTools_MapOfShape pieces;
    for (const auto& [face, points] : _Neighbours) {
      if (!LieOn(surface, points)) continue;
      const ParamBox other = FindBounds(surface, face, PointsRound(face));
      if (other.HighV < own.LowV + Touching || other.LowV > own.HighV - Touching) continue;
      all = {0, all.HighU + other.HighU - other.LowU, std::min(all.LowV, other.LowV), std::max(all.HighV, other.HighV)};
      pieces.Add(face);
    }
    const gp_Cylinder cylinder = surface.Cylinder();
    gp_Vec away = gp_Vec(cylinder.Axis().Direction()) ^ *iBlock.GetRulings();
    if (all.HighU < whole - Touching || away.Magnitude() < SmoothCorner) return false;
    _Rounded.Unite(pieces);
    double ahead = 0;
    for (const gp_Pnt& point : iAtWall) ahead += away * gp_Vec(cylinder.Location(), point);
    if (ahead > 0) away.Reverse();
    const double seam = ParametersOf(surface, cylinder.Location().Translated(away.Normalized() * cylinder.Radius())).X();
    const auto [below, above] = FindRoomAlong(iFace, surface, all, 2 * _Margin);
    AppendRound(iSurface, {seam, seam + whole, all.LowV - below, all.HighV + above});
    return true;
  }

  // Round its axis. Faces on the same surface meet half-way, at most.
  void GoOnRound(const TopoDS_Face& iFace, const GeomAdaptor_Surface& iSurface, ParamBox& ioBox) const {
    constexpr double whole = 2 * std::numbers::pi, most = std::numbers::pi / 4;
    double below = whole - ioBox.HighU + ioBox.LowU, above = below;  // room on both sides
    for (const auto& [face, points] : _Neighbours) {
      if (face.IsSame(iFace) || !LieOn(iSurface, points)) continue;
      const ParamBox other = FindBounds(iSurface, face, PointsRound(face));
      above = std::min(above, ElCLib::InPeriod(other.LowU - ioBox.HighU, -Touching, whole - Touching));
      below = std::min(below, ElCLib::InPeriod(ioBox.LowU - other.HighU, -Touching, whole - Touching));
    }
    const double middle = (ioBox.LowU + ioBox.HighU) / 2;
    for (const WallBorder& seam : FindSeams(iFace)) {
      const double place = ParametersOf(iSurface, seam.Point).X();
      (ElCLib::InPeriod(place, middle - whole / 2, middle + whole / 2) < middle ? below : above) = 0;
    }
    ioBox.HighU += std::clamp(above / 2, 0., most);
    ioBox.LowU -= std::clamp(below / 2, 0., most);
  }
  // Along its axis, below and above. Faces on the same surface that touch there go on side by side, each from its own border.
  std::pair<double, double> FindRoomAlong(const TopoDS_Face& iFace, const GeomAdaptor_Surface& iSurface, const ParamBox& iBox,
                                          double iMost) const {
    std::pair room(iMost, iMost);
    for (const auto& [face, points] : _Neighbours) {
      if (face.IsSame(iFace) || !LieOn(iSurface, points)) continue;
      const ParamBox other = FindBounds(iSurface, face, PointsRound(face));
      const double turn =
          ElCLib::InPeriod((other.LowU + other.HighU - iBox.LowU - iBox.HighU) / 2, -std::numbers::pi, std::numbers::pi);
      if (2 * std::abs(turn) > other.HighU - other.LowU + iBox.HighU - iBox.LowU - Touching) continue;  // beside it
      if (other.HighV < iBox.LowV + Touching) room.first = std::clamp((iBox.LowV - other.HighV) / 2, 0., room.first);
      if (other.LowV > iBox.HighV - Touching) room.second = std::clamp((other.LowV - iBox.HighV) / 2, 0., room.second);
    }
    return room;
  }
  static bool LieOn(const GeomAdaptor_Surface& iSurface, const std::vector<gp_Pnt>& iPoints) {
    return std::ranges::all_of(iPoints, [&](const gp_Pnt& iPoint) {
      const gp_XY place = ParametersOf(iSurface, iPoint);
      return iSurface.Value(place.X(), place.Y()).Distance(iPoint) < Touching;
    });
  }

  static gp_XY ParametersOf(const GeomAdaptor_Surface& iSurface, const gp_Pnt& iPoint) {
    double u = 0, v = 0;
    if (iSurface.GetType() == GeomAbs_Plane) ElSLib::Parameters(iSurface.Plane(), iPoint, u, v);
    if (iSurface.GetType() == GeomAbs_Cylinder) ElSLib::Parameters(iSurface.Cylinder(), iPoint, u, v);
    if (iSurface.GetType() == GeomAbs_Cone) ElSLib::Parameters(iSurface.Cone(), iPoint, u, v);
    return {u, v};
  }
  // Of a face, or of some of its places. Round faces are narrower than a whole turn.
  static ParamBox FindBounds(const GeomAdaptor_Surface& iSurface, const TopoDS_Face& iFace, const std::vector<gp_Pnt>& iPoints) {
    const double middle = ParametersOf(iSurface, PlaceWithin(iFace).first).X();
    ParamBox box{1e300, -1e300, 1e300, -1e300};
    for (const gp_Pnt& point : iPoints) {
      gp_XY place = ParametersOf(iSurface, point);
      if (iSurface.GetType() != GeomAbs_Plane)
        place.SetX(ElCLib::InPeriod(place.X(), middle - std::numbers::pi, middle + std::numbers::pi));
      box.LowU = std::min(box.LowU, place.X());
      box.HighU = std::max(box.HighU, place.X());
      box.LowV = std::min(box.LowV, place.Y());
      box.HighV = std::max(box.HighV, place.Y());
    }
    return box;
  }

  const FaceMaps& _Maps;
  const std::vector<NewSurface>& _Walls;
  const DraftWay& _Way;
  double _Side, _Margin = 0;
  WedgeEnding _Ending;
  const bool _JoinsHalves;
  std::vector<std::pair<TopoDS_Face, std::vector<gp_Pnt>>> _Neighbours;
  WedgeEnds _Found;
  std::vector<gp_Pln> _Planes;   // of those that go all across
  TopTools_MapOfShape _Rounded;  // neighbours that have got one end all round
};

}  // namespace

WedgeEnds FindWedgeEnds(const std::vector<TopoDS_Face>& iPieces, const WedgeBlock& iBlock, const FaceMaps& iMaps,
                        const std::vector<NewSurface>& iWalls, const DraftWay& iWay, WedgeEnding iEnding, bool iJoinsHalves) {
  return WedgeEndFinder(iMaps, iWalls, iWay, iEnding, iJoinsHalves).Find(iPieces, iBlock);
}
