/*
 * Tilts a flat wall of a solid to a new plane by adding or taking the matter between the two, and
 * keeps track of what becomes of the solid's cells. TurnWall leaves this to a WallTurner, which
 * places the plane, makes wedges up to it, combines them with the solid and traces the faces of
 * the result. WithoutFlanks takes such a result and moves the flanks left beside the turned wall
 * to the surfaces that the trace has noted for them. A null Shape in a result means failure.
 */
#include "lean/TurnedWall.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <IntCurvesFace_ShapeIntersector.hxx>
#include <TopExp.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/FeatureStrips.h"
#include "lean/MouldSkin.h"
#include "lean/NearCombination.h"
#include "lean/SoundSplitter.h"
#include "lean/SweptLines.h"
#include "lean/TouchingFiller.h"
#include "lean/WallRim.h"
#include "offset/MovedSheet.h"
#include "stream/ZorWatchedRun.h"

namespace {

constexpr double Smooth = 0.01;  // sine between faces that go on into each other

// Those that lead through the solids.
int CountOpenings(const TopoDS_Shape& iSolids) {
  // This is Euler's formula for solids: openings = shells - (vertices - edges + 2 * faces - wires)
  // / 2. A cube gives 1 - (8 - 12 + 12 - 6) / 2 = 0, and one with a square hole right through it 1
  // - (16 - 24 + 20 - 12) / 2 = 1.
  TopTools_IndexedMapOfShape cells[TopAbs_SHAPE];
  const auto count = [&](TopAbs_ShapeEnum iKind) {
    TopExp::MapShapes(iSolids, iKind, cells[iKind]);
    return cells[iKind].Extent();
  };
  int edges = count(TopAbs_EDGE);
  // Degenerated edges are mere points and must not count. A sphere with one seam and two poles
  // gives 1 - (2 - 1 + 2 - 1) / 2 = 0; with its two degenerated edges it would give 1.
  for (int k = 1; k <= cells[TopAbs_EDGE].Extent(); ++k)
    if (BRep_Tool::Degenerated(TopoDS::Edge(cells[TopAbs_EDGE](k)))) --edges;
  return count(TopAbs_SHELL) - (count(TopAbs_VERTEX) - edges + 2 * count(TopAbs_FACE) - count(TopAbs_WIRE)) / 2;
}

// Makes one attempt after another at the same wall. FindPlace has to come first in each, since the
// wedges and the trace read the _Height and _Depth it sets. Run cuts down _Wall and _Beside as
// attempts fail and doesn't restore them, so an object is good for one Run.
class WallTurner {
 public:
  WallTurner(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWall, const DraftWay& iWay,
             const TopoDS_Shape& iParting, bool iMayBeAlone)
      : _Solid(iSolid), _Way(iWay), _Parting(iParting), _IsAdding(iWay.Along * iWay.Pull < 0), _MayBeAlone(iMayBeAlone) {
    // The first face has to be there and be flat: the others are measured against its normal, and
    // later steps ask it for its plane.
    gp_Vec normal;
    gp_Pnt place;
    VisitBorders(iWall[0], [&](const WallBorder& iBorder) {
      normal = iBorder.Normal;
      place = iBorder.Point;
    });
    // The farthest signed distance from the plane decides. When adding, a face that falls back to
    // -2 belongs to _Wall and one that comes out to 2 to _Beside; when taking it is the other way
    // round. Within 1e-5 a face belongs to _Wall in both cases, so the flat one stays first.
    for (const TopoDS_Face& face : iWall) {
      double rise = 0;
      VisitBorders(face, [&](const WallBorder& iBorder) {
        const double here = normal * gp_Vec(place, iBorder.Point);
        if (std::abs(here) > std::abs(rise)) rise = here;
      });
      (std::abs(rise) < 1e-5 || (rise < 0) == _IsAdding ? _Wall : _Beside).push_back(face);
    }
    _Out = (normal - _Way.Pull * (normal * _Way.Pull)).Normalized();
    _Lean = FindLeaningNormal(_Wall, normal, _Way);
    TopExp::MapShapesAndAncestors(_Solid, TopAbs_EDGE, TopAbs_FACE, _Owners);
  }

  // Goes from the whole wall to less of it: all faces, then without _Beside, then the first face
  // alone. The other way comes second where matter is taken but last where it is added, and with a
  // parting it isn't tried. With _Beside empty and one face left, Turn gives up at once unless the
  // wall may be alone.
  TurnedWall Run() {
    TurnedWall turned = Turn();
    if (turned.Shape.IsNull() && !_IsAdding && _Parting.IsNull()) {
      _IsOtherWay = true;
      turned = Turn();
      _IsOtherWay = false;
    }
    if (turned.Shape.IsNull() && !_Beside.empty()) {
      _Beside.clear();
      turned = Turn();
    }
    if (turned.Shape.IsNull() && _Wall.size() > 1) {
      _Wall.resize(1);
      turned = Turn();
    }
    if (turned.Shape.IsNull() && _IsAdding && _Parting.IsNull()) {
      _IsOtherWay = true;
      turned = Turn();
    }
    return turned;
  }

 private:
  TurnedWall Turn() {
    if (!_MayBeAlone && _Wall.size() == 1 && _Beside.empty()) return {};
    FindPlace();
    if (_Depth < 1e-6) return {};  // it leans already
    const TopTools_ListOfShape wedges = !_IsOtherWay ? MakeWedges() : _IsAdding ? FindAllOverGround() : FindAllBefore();
    if (wedges.IsEmpty()) return {};
    const NearCombination combined = CombineNear(_Solid, wedges, _IsAdding, _IsAdding ? 0 : MostCrumbsOf(wedges));
    if (combined.Shape.IsNull()) return {};
    // Taking matter may break through into a hollow, which shows in the number of openings. That
    // has to stay the same, but isn't compared where there is a parting.
    if (!_IsAdding && _Parting.IsNull() && CountOpenings(combined.Shape) != CountOpenings(_Solid)) return {};
    TurnedWall turned;
    turned.Shape = combined.Shape;
    turned.Depth = _Depth;
    return Trace(combined, turned) ? turned : TurnedWall();
  }

  // Measured from the origin along the new plane's normal, so a point is on the plane where this
  // equals _Height.
  double HeightOf(const gp_Pnt& iPoint) const { return _Lean * gp_Vec(iPoint.XYZ()); }

  // The new plane touches the wall at a border, or passes near by where that would be one point.
  void FindPlace() {
    constexpr int steps = 16;
    constexpr double beside = 1e-3;
    // With this sign the farthest place is the highest one when adding and the lowest one when
    // taking. If heights run from -2 to 3 and the border there is a line, _Height becomes 3 when
    // adding and -2 when taking.
    const double sign = _IsAdding ? 1 : -1;
    double farthest = -1e300, nearest = 1e300;
    bool isLine = false;
    for (const TopoDS_Face& face : _Wall)
      for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
        if (BRep_Tool::Degenerated(TopoDS::Edge(each.Current()))) continue;
        const BRepAdaptor_Curve curve(TopoDS::Edge(each.Current()));
        const double first = curve.FirstParameter(), step = (curve.LastParameter() - first) / steps;
        const auto heightAt = [&](double iPlace) { return sign * HeightOf(curve.Value(first + iPlace * step)); };
        double best = -1e300, least = 1e300, place = 0;
        for (int k = 0; k <= steps; ++k) {
          const double height = heightAt(k);
          least = std::min(least, height);
          if (height > best) {
            best = height;
            place = k;
          }
        }
        // The top of a curved border may lie between two samples. From the best one the search
        // goes on in halved steps, without leaving the edge.
        for (double width = 0.5; width > 1e-7; width /= 2)
          for (const double next : {place - width, place + width})
            if (next >= 0 && next <= steps && heightAt(next) > best) {
              best = heightAt(next);
              place = next;
            }
        nearest = std::min(nearest, least);
        // A border is a line when its heights differ by less than 1e-7. A farther border undoes
        // what an earlier one has set, so isLine tells about the farthest place alone.
        if (best > farthest + 1e-7) isLine = false;
        if (best > farthest - 1e-7 && best - least < 1e-7) isLine = true;
        farthest = std::max(farthest, best);
      }
    if (!isLine) farthest += beside;
    _Height = sign * farthest;
    // Division by the cosine between the two directions gives the distance along _Out, which is
    // the way the prisms are swept.
    _Depth = (farthest - nearest) / (_Lean * _Out);
  }

  // What stands on a wall is within the matter that is added, and what is hollow already may be cut again. But holes go on
  // through what is added, and so does what stands on a wall where matter is taken.
  TopoDS_Shape WithoutIdleHoles(const TopoDS_Face& iFace) const {
    const TopoDS_Wire outer = OuterWireOf(iFace);
    // The copy has the surface but no wires. Those added again are the same ones as before, so
    // neighbouring faces still share their edges.
    TopoDS_Shape face = iFace.EmptyCopied();
    bool isWhole = true;
    for (TopoDS_Iterator wire(iFace); wire.More(); wire.Next()) {
      if (wire.Value().IsSame(outer) || IsFootOfBoss(iFace, wire.Value()) != _IsAdding)
        BRep_Builder().Add(face, wire.Value());
      else
        isWhole = false;
    }
    return isWhole ? TopoDS_Shape(iFace) : face;
  }
  // Adds up how far the borders of the faces beyond the wire lie out of the wall along _Out. A
  // boss gives a sum above 0, a hole one below, and 0 counts as a hole. The wire has to be one of
  // the solid's, since its edges are looked up in _Owners.
  bool IsFootOfBoss(const TopoDS_Face& iFace, const TopoDS_Shape& iWire) const {
    double rise = 0;
    for (TopExp_Explorer edge(iWire, TopAbs_EDGE); edge.More(); edge.Next())
      for (const TopoDS_Shape& next : _Owners.FindFromKey(edge.Current()))
        if (!next.IsSame(iFace))
          VisitBorders(TopoDS::Face(next), [&](const WallBorder& iBorder) {
            rise += _Out * gp_Vec(BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edge.Current()))), iBorder.Point);
          });
    return rise > 0;
  }

  // What lies between the wall and the new plane.
  TopTools_ListOfShape MakeWedges(const std::vector<gp_Pln>& iCuts = {}) const {
    // A tenth more than the depth and 0.1 on top, so that the prisms reach through the new plane:
    // with a depth of 2 they go 2.3 out of the wall or into it.
    const gp_Vec way = _Out * ((_IsAdding ? 1.1 : -1.1) * _Depth + (_IsAdding ? 0.1 : -0.1));
    // Neighbours have a wall in common.
    BRep_Builder make;
    TopoDS_Compound faces;
    make.MakeCompound(faces);
    for (const auto* const group : {&_Wall, &_Beside})
      for (const TopoDS_Face& face : *group) make.Add(faces, WithoutIdleHoles(face));
    const TopTools_ListOfShape wedges = CutPrisms(faces, way, iCuts);
    // Columns between further cuts stay apart, since FindAllOverGround has to choose among them.
    return wedges.Extent() > 1 && iCuts.empty() ? Join(wedges) : wedges;
  }

  // The parts of prisms before the new plane.
  TopTools_ListOfShape CutPrisms(const TopoDS_Shape& iFaces, const gp_Vec& iWay, const std::vector<gp_Pln>& iCuts = {}) const {
    const gp_Pln plane(gp_Pnt((_Lean * _Height).XYZ()), gp_Dir(_Lean));
    constexpr double far = 1e5;
    TopTools_ListOfShape wedges, tools, arguments;
    tools.Append(BRepBuilderAPI_MakeFace(plane, -far, far, -far, far).Face());
    for (const gp_Pln& cut : iCuts) tools.Append(BRepBuilderAPI_MakeFace(cut, -far, far, -far, far).Face());
    BRepPrimAPI_MakePrism prism(iFaces, iWay);
    FlattenSweptLines(prism.Shape());
    arguments.Append(prism.Shape());
    SoundSplitter splitter;
    if (!splitter.Split(arguments, tools)) return {};
    for (TopExp_Explorer cell(splitter.Shape(), TopAbs_SOLID); cell.More(); cell.Next()) {
      // Vertices on the plane have a height near 0 here, so the one farthest from it tells the
      // side of the cell. With the plane at 3, a cell that reaches down to -2 gives -5, and is
      // kept when adding but not when taking.
      double most = 0;
      for (TopExp_Explorer vertex(cell.Current(), TopAbs_VERTEX); vertex.More(); vertex.Next()) {
        const double here = HeightOf(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()))) - _Height;
        if (std::abs(here) > std::abs(most)) most = here;
      }
      if ((most < 0) == _IsAdding) wedges.Append(cell.Current());
    }
    return wedges;
  }

  // What lies between the plane of the wall and the new one, as far as it hangs together with the wall: rounds and bevels beside
  // it end on the new plane. What stands out of the wall's plane goes on behind it.
  TopTools_ListOfShape FindAllBefore() const {
    Bnd_Box box;
    BRepBndLib::Add(_Solid, box);
    const double size = std::sqrt(box.SquareExtent()), before = 2e-5 * size;  // farther than wall and sheet may touch
    gp_Pln plane = BRepAdaptor_Surface(_Wall[0], false).Plane();
    const gp_Pnt middle((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
    const gp_Vec normal = gp_Vec(plane.Axis().Direction()) * (gp_Vec(plane.Axis().Direction()) * _Out > 0 ? 1 : -1);
    // The plane's own location may be far from the solid. Centred over the middle of the box, a
    // sheet that reaches a whole diagonal to each side covers it.
    plane.SetLocation(middle.Translated(normal * (gp_Vec(middle, plane.Location()) * normal + before)));
    TopTools_ListOfShape sheet, solid, all;
    sheet.Append(BRepBuilderAPI_MakeFace(plane, -size, size, -size, size).Face());
    solid.Append(_Solid);
    // The sheet gets holes where the solid stands out through it. No prism starts there, so these
    // parts aren't cut away.
    BRepAlgoAPI_Cut open;
    open.SetArguments(sheet);
    open.SetTools(solid);
    open.SetNonDestructive(true);
    open.Build(EngineProgress());
    if (!open.IsDone() || open.HasErrors()) return {};
    const TopTools_ListOfShape wedges = CutPrisms(open.Shape(), _Out * -(std::tan(_Way.Angle) * size + before));
    TouchingFiller filler;
    if (wedges.IsEmpty() || !filler.Intersect(solid, wedges)) return {};
    BRepAlgoAPI_Common common(filler);
    common.SetArguments(solid);
    common.SetTools(wedges);
    common.SetNonDestructive(true);
    common.Build(EngineProgress());
    if (!common.IsDone() || common.HasErrors()) return {};
    // Modified lists nothing for a face that has stayed whole, so the face itself is added too.
    // Cells without any piece of the wall belong to other parts of the solid and are left alone.
    TopTools_MapOfShape pieces;
    for (const TopoDS_Face& face : _Wall) {
      pieces.Add(face);
      for (const TopoDS_Shape& piece : common.Modified(face)) pieces.Add(piece);
    }
    for (TopExp_Explorer cell(common.Shape(), TopAbs_SOLID); cell.More(); cell.Next())
      for (TopExp_Explorer face(cell.Current(), TopAbs_FACE); face.More(); face.Next())
        if (pieces.Contains(face.Current())) {
          all.Append(cell.Current());
          break;
        }
    return all;
  }

  // Seen along the pulling direction: where what stands out of the wall is its ground.
  struct Ground {
    double From, To;
  };
  // Splits the width of the wall at the ends of edges that stand out of it, and keeps the
  // stretches where a ray down from the height of the wall's top hits the solid. Stretches that go
  // on at the same height become one.
  std::vector<Ground> FindGround() const {
    constexpr double beside = 1e-3, level = 0.05, narrow = 0.01;
    constexpr double round = 0.01;  // of a ground that falls away at its sides that part is left out
    const gp_Vec across = _Way.Pull ^ _Out;
    const DraftWay sideways(gp_Dir(across), _Way.Angle, false);
    DraftWay::Span width;
    double top = -1e300;
    VisitEdges(_Wall[0], [&](const TopoDS_Edge& iEdge) {
      const DraftWay::Span span = sideways.SpanOf(iEdge);
      width = {std::min(width.Low, span.Low), std::max(width.High, span.High)};
      top = std::max(top, -_Way.SpanOf(iEdge).Low);  // the way leads down
    });
    const gp_Pnt place = BRepAdaptor_Surface(_Wall[0], false).Plane().Location();
    const double wall = _Out * gp_Vec(place.XYZ());
    std::vector<double> sides{width.Low, width.High};
    for (int k = 1; k <= _Owners.Extent(); ++k) {
      const TopoDS_Edge& edge = TopoDS::Edge(_Owners.FindKey(k));
      if (BRep_Tool::Degenerated(edge)) continue;
      const BRepAdaptor_Curve curve(edge);
      if (_Out * gp_Vec(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).XYZ()) < wall + beside) continue;
      const DraftWay::Span span = sideways.SpanOf(edge);
      for (const double side : {span.Low, span.High})
        if (side > width.Low && side < width.High) sides.push_back(side);
    }
    std::ranges::sort(sides);
    IntCurvesFace_ShapeIntersector solid;
    solid.Load(_Solid, 1e-6);
    // The ray starts 0.001 out of the wall and the nearest hit counts. Without a hit the result is
    // top - Far, which the loop below knows by its being under top - Far / 2.
    const auto findHeight = [&](double iAcross) {  // none is very low
      const gp_Pnt start((_Way.Pull * top + _Out * (wall + beside) + across * iAcross).XYZ());
      solid.Perform(gp_Lin(start, gp_Dir(-_Way.Pull)), 0, Far);
      double way = Far;
      for (int hit = 1; solid.IsDone() && hit <= solid.NbPnt(); ++hit) way = std::min(way, solid.WParameter(hit));
      return top - way;
    };
    // With the heights at the ends, and whether it is steep there.
    struct End {
      double Height;
      bool IsSteep;
    };
    // Right at a side the ray would run along an edge, so the height is carried on from two places
    // just inside: 5 and 4.9 give 5.1. Steep means more than 45 degrees.
    const auto findEnd = [&](double iAcross, double iInwards) {
      const double first = findHeight(iAcross + iInwards), second = findHeight(iAcross + 2 * iInwards);
      return End{2 * first - second, std::abs(second - first) > std::abs(iInwards)};
    };
    std::vector<Ground> found;
    std::vector<std::pair<End, End>> ends;
    for (std::size_t k = 1; k < sides.size(); ++k) {
      const double from = sides[k - 1], to = sides[k], length = to - from;
      if (length < beside || findHeight((from + to) / 2) < top - Far / 2) continue;
      const double inside = beside * length;
      const std::pair here{findEnd(from, inside), findEnd(to, -inside)};
      // Less than 0.002 may lie between two stretches that are joined, and their heights may
      // differ by less than 0.05 there. A step in the ground starts a new one.
      if (!found.empty() && from - found.back().To < 2 * beside &&
          std::abs(here.first.Height - ends.back().second.Height) < level) {
        found.back().To = to;
        ends.back().second = here.second;
      } else {
        found.push_back({from, to});
        ends.push_back(here);
      }
    }
    // A ground from 0 to 20 that is steep at its start begins at 0.2 instead. The entries of ends
    // match those of found only until narrow grounds are erased below.
    for (std::size_t k = 0; k < found.size(); ++k) {
      const double left = round * (found[k].To - found[k].From);
      if (ends[k].first.IsSteep) found[k].From += left;
      if (ends[k].second.IsSteep) found[k].To -= left;
    }
    std::erase_if(found, [&](const Ground& iGround) { return iGround.To - iGround.From < narrow * (width.High - width.Low); });
    return found;
  }

  // Where the wall as a whole would end in the air it leans over what stands out of it.
  TopTools_ListOfShape FindAllOverGround() const {
    const std::vector<Ground> grounds = FindGround();
    if (grounds.empty()) return {};
    const gp_Vec across = _Way.Pull ^ _Out;
    std::vector<gp_Pln> cuts;
    for (const Ground& ground : grounds)
      for (const double side : {ground.From, ground.To}) cuts.emplace_back(gp_Pnt((across * side).XYZ()), gp_Dir(across));
    // A vertex comes up once for each edge that uses it, so this isn't the true centre, but it
    // lies among the vertices, which is enough to tell the column's place between the cuts.
    const auto middleOf = [](const TopoDS_Shape& iCell) {
      gp_XYZ sum;
      int count = 0;
      for (TopExp_Explorer vertex(iCell, TopAbs_VERTEX); vertex.More(); vertex.Next(), ++count)
        sum += BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ();
      return gp_Pnt(sum / count);
    };
    TopTools_ListOfShape columns, solid, all;
    for (const TopoDS_Shape& column : MakeWedges(cuts))
      if (const double middle = across * gp_Vec(middleOf(column).XYZ());
          std::ranges::any_of(grounds, [&](const Ground& iGround) { return middle > iGround.From && middle < iGround.To; }))
        columns.Append(column);
    solid.Append(_Solid);
    TouchingFiller filler;
    if (columns.IsEmpty() || !filler.Intersect(columns, solid)) return {};
    BRepAlgoAPI_Cut empty(filler);
    empty.SetArguments(columns);
    empty.SetTools(solid);
    empty.SetNonDestructive(true);
    empty.Build(EngineProgress());
    if (!empty.IsDone() || empty.HasErrors()) return {};
    FacesAlong covering(_Solid, _Way.Pull);
    for (TopExp_Explorer cell(empty.Shape(), TopAbs_SOLID); cell.More(); cell.Next()) {
      // Each place probed on the cell's part of the new plane needs the solid below it and nothing
      // of the solid above. Otherwise the leaning face would hang in the air or run under
      // something.
      bool isOver = true;
      for (TopExp_Explorer face(cell.Current(), TopAbs_FACE); face.More() && isOver; face.Next())
        if (LiesOnPlane(TopoDS::Face(face.Current())))
          isOver = !AnyPlaceIfNarrow(TopoDS::Face(face.Current()), [&](const gp_Pnt& iPoint, const gp_Vec&) {
            return !covering.Meet(iPoint, -Far, 0) || covering.Meet(iPoint, 0, Far);
          });
      if (isOver) all.Append(cell.Current());
    }
    return all;
  }

  // With walls between the wedges the engine may find no solid at all, but one that has the same face twice.
  static TopTools_ListOfShape Join(const TopTools_ListOfShape& iWedges) {
    // One wedge is the argument and the others are the tools, as a fusion needs both. If it fails
    // the wedges come back unjoined, and the turn goes on with them.
    TopTools_ListOfShape first, others = iWedges, joined;
    first.Append(others.First());
    others.RemoveFirst();
    TouchingFiller filler;
    if (!filler.Intersect(first, others)) return iWedges;
    BRepAlgoAPI_Fuse fusion(filler);
    fusion.SetArguments(first);
    fusion.SetTools(others);
    fusion.SetNonDestructive(true);
    fusion.Build(EngineProgress());
    if (!fusion.IsDone() || fusion.HasErrors()) return iWedges;
    for (TopExp_Explorer solid(fusion.Shape(), TopAbs_SOLID); solid.More(); solid.Next()) joined.Append(solid.Current());
    return joined.IsEmpty() ? iWedges : joined;
  }

  // Finds out what has become of the solid's cells. False when something has come that neither leans nor goes on from a face, nor
  // is level.
  bool Trace(const NearCombination& iCombined, TurnedWall& ioTurned) const {
    TopTools_IndexedMapOfShape result;
    TopExp::MapShapes(ioTurned.Shape, result);
    TopTools_DataMapOfShapeShape sources;  // of the result's faces
    for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
      TopTools_IndexedMapOfShape old;
      TopExp::MapShapes(_Solid, kind, old);
      for (int k = 1; k <= old.Extent(); ++k) {
        TopTools_ListOfShape images;
        const auto add = [&](const TopoDS_Shape& iImage) {
          const int index = result.FindIndex(iImage);
          if (index == 0) return;
          images.Append(result(index));
          if (kind == TopAbs_FACE) sources.Bind(iImage, old(k));
        };
        if (const TopTools_ListOfShape* const found = iCombined.Images.Seek(old(k)))
          for (const TopoDS_Shape& image : *found) add(image);
        else
          add(old(k));
        // Each old cell gets an entry, an empty one if nothing is left of it, because Find and
        // ChangeFind below throw for a missing key.
        ioTurned.Images.Bind(old(k), images);
      }
    }
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(ioTurned.Shape, TopAbs_EDGE, TopAbs_FACE, owners);
    std::vector<TopoDS_Face> others;
    for (TopExp_Explorer face(ioTurned.Shape, TopAbs_FACE); face.More(); face.Next()) {
      if (sources.IsBound(face.Current())) continue;
      if (!LiesOnPlane(TopoDS::Face(face.Current()))) {
        others.push_back(TopoDS::Face(face.Current()));
        continue;
      }
      ioTurned.Leaning.Append(face.Current());
      ioTurned.Images.ChangeFind(_Wall[0]).Append(face.Current());
    }
    if (_IsOtherWay && _IsAdding)
      for (const TopoDS_Face& face : others)
        if (std::abs(FindRise(face, _Way.Pull)) < Smooth) ioTurned.Sides.Add(face);
    // Faces that go on from one another are found in turn.
    for (std::size_t left = others.size() + 1; !others.empty() && others.size() < left;) {
      // A face that finds its source may be the link to the next one, so passes are repeated until
      // one finds nothing. The count starts one too high to let the first pass run.
      left = others.size();
      std::erase_if(others, [&](const TopoDS_Face& iFace) {
        const TopoDS_Shape from = FindSource(iFace, owners, sources);
        if (from.IsNull()) return false;
        sources.Bind(iFace, from);
        ioTurned.Images.ChangeFind(from).Append(iFace);
        return true;
      });
    }
    // Beside steps of the wall's neighbours there may be narrow faces that lean less, but none that looks down.
    double leaning = 0, rest = 0;
    for (const TopoDS_Shape& face : ioTurned.Leaning) leaning += AreaOf(face);
    for (const TopoDS_Face& face : others) {
      // The rise of the normal along the pull decides. Below -0.02 away from the parting the face
      // looks down and the whole turn fails; between -0.5 and the sine of the angle it is steep.
      // One place is enough for these, while a level face has to be level at all places visited.
      bool looksDown = false, isSteep = false, isLevel = true;
      VisitBorders(face, [&](const WallBorder& iBorder) {
        const double rise = iBorder.Normal * _Way.Pull;
        looksDown = looksDown || (rise < -0.02 && !LiesOnParting(iBorder.Point));
        if (rise > -0.5 && rise < _Way.Sine) isSteep = true;
        isLevel = isLevel && std::abs(rise) > 1 - 1e-6;
      });
      if (looksDown) return false;
      if (ioTurned.Sides.Contains(face)) continue;
      if (isSteep) rest += AreaOf(face);
      // A level flank gets a null surface, by which WithoutFlanks knows that it has to stay.
      ioTurned.Flanks.push_back({face, isLevel ? Handle(Geom_Surface)() : FindFlankSurface(face, ioTurned, owners)});
      ioTurned.Images.ChangeFind(FindNeighbour(face, owners, sources)).Append(face);
    }
    // With an area of 50 that leans, up to 5 may be steep. The second condition refuses a result
    // without any face on the new plane, where 0 <= 0 would hold.
    return rest <= 0.1 * leaning && leaning > 0;
  }

  // How the face beside the wall goes on where a flank stands. One that leans by the angle at its border alone does so from there
  // on.
  Handle(Geom_Surface) FindFlankSurface(const TopoDS_Face& iFlank, const TurnedWall& iTurned,
                                        const TopTools_IndexedDataMapOfShapeListOfShape& iOwners) const {
    // Collects what has become of the borders of _Wall and _Beside. Where the flank has one of
    // these edges, the face across it gives the surface, unless that is a leaning one. Null if no
    // edge leads to such a face.
    TopTools_MapOfShape borders;
    for (const auto* const group : {&_Wall, &_Beside})
      for (const TopoDS_Face& wall : *group)
        for (TopExp_Explorer edge(wall, TopAbs_EDGE); edge.More(); edge.Next())
          for (const TopoDS_Shape& image : iTurned.Images.Find(edge.Current())) borders.Add(image);
    for (TopExp_Explorer edge(iFlank, TopAbs_EDGE); edge.More(); edge.Next()) {
      if (!borders.Contains(edge.Current())) continue;
      for (const TopoDS_Shape& next : iOwners.FindFromKey(edge.Current())) {
        if (next.IsSame(iFlank) || iTurned.Leaning.Contains(next)) continue;
        for (TopExp_Explorer own(next, TopAbs_EDGE); own.More(); own.Next())
          if (own.Current().IsSame(edge.Current())) return GoOnFrom(TopoDS::Face(next), TopoDS::Edge(own.Current()));
      }
    }
    return {};
  }
  Handle(Geom_Surface) GoOnFrom(const TopoDS_Face& iFace, const TopoDS_Edge& iBorder) const {
    // The border leans if its normals at a quarter, a half and three quarters rise by the sine of
    // the angle within 1e-4.
    bool isLeaning = true;
    for (const double ratio : {0.25, 0.5, 0.75})
      if (const auto border = BorderAt(iBorder, iFace, ratio))
        isLeaning = isLeaning && std::abs(border->Normal * _Way.Pull - _Way.Sine) < 1e-4;
    double most = 0;
    VisitBorders(iFace, [&](const WallBorder& iOther) { most = std::max(most, iOther.Normal * _Way.Pull - _Way.Sine); });
    if (isLeaning && most > 1e-3) try {
        // The strip is as long as the border's extent along the way and four times the depth: 4
        // with a depth of 0.5 makes 6.
        const DraftWay::Span span = _Way.SpanOf(iBorder);
        return HangStrip(_Way, iBorder, iFace, span.High - span.Low + 4 * _Depth).Surface;
      } catch (const DraftFailure&) {
        return {};
      }
    ParamBox box{};
    BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace), known = RecogniseSurface(surface, box);
    return known.IsNull() ? surface : known;
  }

  bool LiesOnPlane(const TopoDS_Face& iFace) const {
    // The normal is compared as well, since a face on the plane that looks the other way isn't
    // part of the new wall.
    bool lies = BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane;
    VisitBorders(iFace, [&](const WallBorder& iBorder) {
      lies = lies && std::abs(HeightOf(iBorder.Point) - _Height) < 1e-5 && (iBorder.Normal - _Lean).Magnitude() < 1e-6;
    });
    return lies;
  }

  // The cut there follows it within a thousandth.
  bool LiesOnParting(const gp_Pnt& iPoint) const {
    if (_Parting.IsNull()) return false;
    const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), _Parting);
    return distance.IsDone() && distance.Value() < 5e-3;
  }

  // The face of the solid that goes on into the new one.
  static TopoDS_Shape FindSource(const TopoDS_Face& iFace, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners,
                                 const TopTools_DataMapOfShapeShape& iSources) {
    // Compares normals at the middle of common edges. Neighbours without a source are passed over,
    // and the source of a neighbour is returned rather than the neighbour, so a chain of new faces
    // leads back to a face of the solid.
    for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
      const auto own = BorderAt(TopoDS::Edge(each.Current()), iFace, 0.5);
      if (!own) continue;
      for (const TopoDS_Shape& next : iOwners.FindFromKey(each.Current())) {
        if (next.IsSame(iFace) || !iSources.IsBound(next)) continue;
        for (TopExp_Explorer mate(next, TopAbs_EDGE); mate.More(); mate.Next())
          if (mate.Current().IsSame(each.Current()))
            if (const auto across = BorderAt(TopoDS::Edge(mate.Current()), TopoDS::Face(next), 0.5))
              if ((own->Normal - across->Normal).Magnitude() < Smooth) return iSources.Find(next);
      }
    }
    return {};
  }

  // What goes on to the wall's new place has made the face, unless there is nothing but the wall.
  TopoDS_Shape FindNeighbour(const TopoDS_Face& iFace, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners,
                             const TopTools_DataMapOfShapeShape& iSources) const {
    // Unlike FindSource this compares no normals. The result is never null, since the caller looks
    // it up among the images.
    for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
      for (const TopoDS_Shape& next : iOwners.FindFromKey(edge.Current()))
        if (iSources.IsBound(next) &&
            std::ranges::none_of(_Wall, [&](const TopoDS_Face& iWall) { return iWall.IsSame(iSources.Find(next)); }))
          return iSources.Find(next);
    return _Wall[0];
  }

  // The caller's objects, which have to outlive the turner.
  const TopoDS_Shape& _Solid;
  const DraftWay& _Way;
  const TopoDS_Shape& _Parting;
  bool _IsAdding, _MayBeAlone;
  bool _IsOtherWay = false;          // where the prisms of the wall alone leave steps
  std::vector<TopoDS_Face> _Wall;    // the plane first, and what curves away from its new place
  std::vector<TopoDS_Face> _Beside;  // what comes towards it, as the fillet round the foot of a boss: it is covered
  TopTools_IndexedDataMapOfShapeListOfShape _Owners;
  gp_Vec _Out, _Lean;              // level and away from the matter; the new plane's normal
  double _Height = 0, _Depth = 0;  // of the new plane along its normal, and how far the wall lies from it
};

}  // namespace

TurnedWall TurnWall(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWall, const DraftWay& iWay,
                    const TopoDS_Shape& iParting, bool iMayBeAlone) {
  ZorGoOn();
  return WallTurner(iSolid, iWall, iWay, iParting, iMayBeAlone).Run();
}

namespace {

// Carries a turned wall over to iShape, which has been made from its present shape. A cell without
// an entry in iImages counts as unchanged, and images that aren't in iShape are dropped.
void Follow(TurnedWall& ioTurned, const TopoDS_Shape& iShape, const TopTools_DataMapOfShapeListOfShape& iImages) {
  ioTurned.Shape = iShape;
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(iShape, cells);
  const auto imagesOf = [&](const TopoDS_Shape& iOld) {
    TopTools_ListOfShape images;
    const auto add = [&](const TopoDS_Shape& iImage) {
      if (const int index = cells.FindIndex(iImage)) images.Append(cells(index));
    };
    if (const TopTools_ListOfShape* const found = iImages.Seek(iOld))
      for (const TopoDS_Shape& image : *found) add(image);
    else
      add(iOld);
    return images;
  };
  TopTools_DataMapOfShapeListOfShape images;
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(iImages); old.More(); old.Next())
    images.Bind(old.Key(), imagesOf(old.Key()));
  FollowImages(ioTurned.Images, images);
  // Several leaning faces may have become one, which belongs in the list only once.
  TopTools_MapOfShape once;
  for (const TopoDS_Shape& face : std::exchange(ioTurned.Leaning, {}))
    for (const TopoDS_Shape& image : imagesOf(face))
      if (once.Add(image)) ioTurned.Leaning.Append(image);
  for (const NewSurface& flank : std::exchange(ioTurned.Flanks, {}))
    for (const TopoDS_Shape& image : imagesOf(flank.Face)) ioTurned.Flanks.push_back({image, flank.Surface});
}

// The same with some flanks on their new surfaces. None where that can't be done.
TurnedWall Settle(const TurnedWall& iTurned, const std::vector<NewSurface>& iFlanks) {
  const FaceMaps maps(iTurned.Shape);
  // The attempt with 6 rings is made only if the one with 2 gives no shape, or one that the
  // analyzer finds invalid.
  for (const int rings : {2, 6}) {
    const Resurfaced whole = Resurface(iTurned.Shape, maps, iFlanks, iTurned.Depth, rings);
    if (whole.Shape.IsNull() || !BRepCheck_Analyzer(whole.Shape).IsValid()) continue;
    TurnedWall turned = iTurned;
    // This has to come before Follow, which would carry the settled flanks over as if they were
    // still to be moved.
    std::erase_if(turned.Flanks, [&](const NewSurface& iFlank) {
      return std::ranges::any_of(iFlanks, [&](const NewSurface& iOther) { return iOther.Face.IsSame(iFlank.Face); });
    });
    Follow(turned, whole.Shape, whole.Images);
    return turned;
  }
  return {};
}

// What comes with several faces of a wall becomes one.
TurnedWall JoinLeaning(const TurnedWall& iTurned) {
  // An edge that comes up a second time lies between two leaning faces. Both are on the new plane,
  // so it can go.
  TopTools_MapOfShape once, twice;
  for (const TopoDS_Shape& face : iTurned.Leaning)
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      if (!once.Add(edge.Current())) twice.Add(edge.Current());
  if (twice.IsEmpty()) return iTurned;
  const JoinedPieces joined = JoinAcross(iTurned.Shape, twice);
  TurnedWall turned = iTurned;
  Follow(turned, joined.Shape, joined.Images);
  return turned;
}

}  // namespace

// Tries all flanks with a surface at once, and one by one if that fails and there are several. The
// result is empty if none could be settled; iTurned itself stays as it is.
TurnedWall WithoutFlanks(const TurnedWall& iTurned) {
  const auto canGo = [](const NewSurface& iFlank) { return !iFlank.Surface.IsNull(); };
  if (std::ranges::none_of(iTurned.Flanks, canGo)) return {};
  TurnedWall turned = JoinLeaning(iTurned);
  std::vector<NewSurface> flanks = turned.Flanks;
  std::erase_if(flanks, std::not_fn(canGo));
  const TurnedWall whole = Settle(turned, flanks);
  if (!whole.Shape.IsNull() || flanks.size() == 1) return whole;
  bool hasSettled = false;
  // A settled flank leaves the list, so the index stays where it is. If A of A, B and C fails and
  // B settles, the index is 1 with A and C left, and C comes next.
  for (std::size_t first = 0; first < turned.Flanks.size();)
    if (const TurnedWall next = canGo(turned.Flanks[first]) ? Settle(turned, {turned.Flanks[first]}) : TurnedWall();
        next.Shape.IsNull()) {
      ++first;
    } else {
      turned = next;
      hasSettled = true;
    }
  return hasSettled ? turned : TurnedWall();
}
