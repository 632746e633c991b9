#include "lean/GroundWedges.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <BRep_Tool.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "engine/EngineProgress.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/FeatureStrips.h"
#include "lean/MouldSkin.h"
#include "lean/TouchingFiller.h"

namespace {

// Wedges at one wall. Places lie across the wall, up along the pulling direction, and out of it.
class WedgesAtWall {
 public:
  WedgesAtWall(const TopoDS_Shape& iSolid, FacesAlong& ioSkin, const TopoDS_Face& iWall, const DraftWay& iWay)
      : _Solid(iSolid), _Skin(ioSkin), _Way(iWay), _Slope(iWay.Sine / iWay.Cosine) {
    const gp_Pln plane = BRepAdaptor_Surface(iWall, false).Plane();
    gp_Vec out(plane.Axis().Direction());
    if (iWall.Orientation() == TopAbs_REVERSED) out.Reverse();
    if (!plane.Direct()) out.Reverse();
    _Out = (out - iWay.Pull * (out * iWay.Pull)).Normalized();
    _Across = iWay.Pull ^ _Out;
    _Wall = _Out * gp_Vec(plane.Location().XYZ());
    CollectFeatures(iSolid, iWall);
  }

  std::vector<TopoDS_Shape> Make() {
    std::vector<TopoDS_Shape> wedges;
    for (const Ground& ground : FindGround())
      if (const TopoDS_Shape wedge = _Way.IsAdding() ? MakeAdded(ground) : MakeTaken(ground); !wedge.IsNull())
        wedges.push_back(wedge);
    return wedges;
  }

 private:
  static constexpr double Beside = 1e-3;
  static constexpr double Lower = 0.02;  // may be a round border between the places looked at
  // Of wedges with the wall, from its rim down, or up from its foot. Pieces of one wall may lie a little apart.
  static constexpr double Overlap = 0.2;
  static constexpr double Least = 0.5;  // so wide and high a wedge must be to be worth it

  struct Feature {
    DraftWay::Span Width, Depth;  // of an edge
  };
  struct Ground {
    double From, To;   // across
    double Low, High;  // its heights
    double Depth;      // how far it sticks out
    struct End {
      double Height, Rim;  // of the ground, and of the wall over it
    };
    End First, Last;
  };

  void CollectFeatures(const TopoDS_Shape& iSolid, const TopoDS_Face& iWall) {
    const DraftWay sideways(gp_Dir(_Across), _Way.Angle, false), outwards(gp_Dir(_Out), _Way.Angle, false),
        upwards(gp_Dir(_Way.Pull), _Way.Angle, false);
    VisitEdges(iWall, [&](const TopoDS_Edge& iEdge) {
      const DraftWay::Span width = sideways.SpanOf(iEdge), height = upwards.SpanOf(iEdge);
      _Width = {std::min(_Width.Low, width.Low), std::max(_Width.High, width.High)};
      _Height = {std::min(_Height.Low, height.Low), std::max(_Height.High, height.High)};
      _Sides.insert(_Sides.end(), {width.Low, width.High});
    });
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(iSolid, TopAbs_EDGE, edges);
    const double deepest = _Slope * (_Height.High - _Height.Low);
    for (int k = 1; k <= edges.Extent(); ++k) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges(k));
      if (BRep_Tool::Degenerated(edge)) continue;
      const DraftWay::Span depth = outwards.SpanOf(edge), width = sideways.SpanOf(edge);
      _Top = std::max(_Top, upwards.SpanOf(edge).High);
      if (depth.High < _Wall + Beside || depth.Low > _Wall + deepest || width.High < _Width.Low || width.Low > _Width.High)
        continue;
      _Features.push_back({width, {depth.Low - _Wall, depth.High - _Wall}});
      for (const double side : {width.Low, width.High})
        if (side > _Width.Low && side < _Width.High) _Sides.push_back(side);
    }
    std::ranges::sort(_Sides);
  }

  gp_Pnt PointAt(double iAcross, double iHeight, double iOut) const {
    return gp_Pnt((_Across * iAcross + _Way.Pull * iHeight + _Out * (_Wall + iOut)).XYZ());
  }
  // The heights at which a line along the pulling direction meets the skin, the highest first.
  std::vector<double> HeightsAt(double iAcross, double iOut) const { return _Skin.FindPlaces(PointAt(iAcross, 0, iOut)); }
  // Of what sticks out there, with nothing over it.
  std::optional<double> GroundAt(double iAcross, double iOut) const {
    const std::vector<double> heights = HeightsAt(iAcross, iOut);
    if (heights.empty() || heights[0] > _Height.High - Beside) return {};
    return heights[0];
  }
  // Where it meets the wall.
  std::optional<double> FootAt(double iAcross) const {
    const auto near = GroundAt(iAcross, Beside), next = GroundAt(iAcross, 2 * Beside);
    return near && next && std::abs(*next - *near) < 2 * Beside ? 2 * *near - *next : near;
  }
  // How far there is matter behind the wall above a height, up to its top or a hole.
  std::optional<double> RimAt(double iAcross, double iLow) const {
    const std::vector<double> heights = HeightsAt(iAcross, -Beside);
    const auto below = std::ranges::find_if(heights, [&](double iHeight) { return iHeight < iLow + Beside; });
    if ((below - heights.begin()) % 2 == 0) return {};  // it lies at a hole, or over the wall
    return std::min(*std::prev(below), _Height.High);
  }
  double DepthAt(double iAcross) const {
    std::vector<double> fronts{Beside, _Slope * (_Height.High - _Height.Low)};
    for (const Feature& feature : _Features)
      if (feature.Width.Low < iAcross && iAcross < feature.Width.High)
        for (const double front : {feature.Depth.Low, feature.Depth.High})
          if (front > fronts[0] && front < fronts[1]) fronts.push_back(front);
    std::ranges::sort(fronts);
    for (std::size_t k = 1; k < fronts.size(); ++k)
      if (fronts[k] - fronts[k - 1] > Beside && !GroundAt(iAcross, (fronts[k] + fronts[k - 1]) / 2)) return fronts[k - 1];
    return fronts.back();
  }

  // What is taken gets wider upwards, and needn't begin where the ground rises to the sides.
  void LeaveSteepEnds(double& ioFrom, double& ioTo) const {
    const double length = ioTo - ioFrom;
    const auto findGentle = [&](double iFrom, double iWay) {
      for (const double share : {0.01, 0.03, 0.1, 0.2}) {
        const auto first = GroundAt(iFrom + share * iWay, Beside), second = GroundAt(iFrom + 2 * share * iWay, Beside);
        if (first && second && *first - *second < share * length) return share == 0.01 ? iFrom : iFrom + share * iWay;
      }
      return iFrom;
    };
    const double from = findGentle(ioFrom, length), to = findGentle(ioTo, -length);
    ioFrom = from;
    ioTo = to;
  }

  // Between two sides. None where there is no ground all the way.
  std::optional<Ground> MeasureGround(double iFrom, double iTo) const {
    constexpr double inside = 0.01;  // round ground falls away at its sides
    Ground ground{iFrom, iTo, 1e300, -1e300, 1e300, {}, {}};
    for (const double ratio : {0.5, inside, 0.25, 0.75, 1 - inside}) {
      const double place = iFrom + ratio * (iTo - iFrom);
      const auto height = FootAt(place), rim = height ? RimAt(place, *height) : std::nullopt;
      if (!rim) return {};
      ground.Low = std::min(ground.Low, *height);
      ground.High = std::max(ground.High, *height);
      if (ratio == inside) ground.First = {*height, *rim};
      ground.Last = {*height, *rim};
      if (!_Way.IsAdding()) continue;
      const double depth = DepthAt(place);
      ground.Depth = std::min(ground.Depth, depth);
      for (const double share : {0.25, 0.5, 0.75, 0.99})  // further out it may be lower
        if (const auto outside = GroundAt(place, share * std::min(depth, _Slope * (*rim - *height))))
          ground.Low = std::min(ground.Low, *outside);
    }
    if (!_Way.IsAdding() && ground.High - ground.Low > iTo - iFrom) return {};  // it is the side of something
    return ground;
  }
  static bool GoesOn(const Ground& iGround, const Ground& iNext) {
    constexpr double level = 0.1, same = 0.1;  // the second one as a share
    return iNext.From - iGround.To < 2 * Beside && std::abs(iNext.First.Height - iGround.Last.Height) < level &&
           std::abs(iNext.First.Rim - iGround.Last.Rim) < level && std::abs(iNext.Depth - iGround.Depth) <= same * iNext.Depth;
  }

  std::vector<Ground> FindGround() const {
    std::vector<Ground> found;
    for (std::size_t k = 1; k < _Sides.size(); ++k) {
      double from = _Sides[k - 1], to = _Sides[k];
      if (to - from < Beside) continue;
      if (!_Way.IsAdding()) LeaveSteepEnds(from, to);
      const auto ground = MeasureGround(from, to);
      if (!ground) continue;
      if (found.empty() || !GoesOn(found.back(), *ground)) {
        found.push_back(*ground);
        continue;
      }
      Ground& all = found.back();
      all = {all.From,
             to,
             std::min(all.Low, ground->Low),
             std::max(all.High, ground->High),
             std::min(all.Depth, ground->Depth),
             all.First,
             ground->Last};
    }
    std::erase_if(found, [](const Ground& iGround) { return iGround.To - iGround.From < Least; });
    return found;
  }

  // Its foot lies within the ground.
  TopoDS_Shape MakeAdded(const Ground& iGround) const {
    constexpr double within = 0.01;
    const double margin = within * (iGround.To - iGround.From), foot = iGround.Low - within, from = iGround.From + margin,
                 to = iGround.To - margin;
    const auto insetAt = [&](double iHeight) { return _Slope * (iHeight - foot); };
    double top = std::min(foot + (1 - within) * iGround.Depth / _Slope, foot + 0.45 * (to - from) / _Slope);
    // Under the whole rim, or a hole. Between the places looked at those may be a little lower, unless they are level.
    constexpr int steps = 16;
    double highest = 0;
    for (bool isChanged = true; std::exchange(isChanged, false);) {
      highest = -1e300;
      for (int k = 0; k <= steps; ++k) {
        const double place = from + insetAt(top) + (to - from - 2 * insetAt(top)) * k / steps;
        const auto rim = RimAt(place, iGround.High);
        if (!rim) return {};
        highest = std::max(highest, *rim);
        if (*rim < top - 1e-6) top = *rim, isChanged = true;
      }
    }
    if (highest > top + 1e-5) top -= Lower;
    if (top - iGround.High < Least) return {};
    const gp_Ax2 axes(PointAt(from, foot, -Overlap), gp_Dir(_Out), gp_Dir(_Across));
    return BRepPrimAPI_MakeWedge(axes, to - from, top - foot, insetAt(top) + Overlap, insetAt(top), Overlap,
                                 to - from - insetAt(top), Overlap)
        .Solid();
  }

  // Up to the top of the solid, so that nothing is left over it. It gets wider upwards; where that is too wide its foot is
  // narrower than the ground.
  TopoDS_Shape MakeTaken(const Ground& iGround) const {
    const double foot = iGround.High - iGround.Low < Beside ? iGround.High : iGround.High + Lower, top = _Top + 1,
                 inset = _Slope * (top - foot), narrower = _Slope * (_Height.High - foot) + Beside;
    for (const double less : {0., narrower}) {
      const double from = iGround.From + less, to = iGround.To - less;
      if (to - from < Least || !MayTake(from, to, foot)) continue;
      const gp_Ax2 axes(PointAt(from - inset, top, Overlap), gp_Dir(-_Out), gp_Dir(_Across));
      return BRepPrimAPI_MakeWedge(axes, to - from + 2 * inset, top - foot, inset + Overlap, inset, Overlap, to - from + inset,
                                   Overlap)
          .Solid();
    }
    return {};
  }
  // Whether nothing stands on what would go, and enough stays behind it.
  bool MayTake(double iFrom, double iTo, double iFoot) const {
    constexpr int steps = 6, stepsAcross = 20;
    constexpr double thickest = 0.5;  // share of the matter behind the wall
    FacesAlong across(_Solid, _Out);
    double highest = 0;
    for (int k = 1; k <= steps; ++k) {
      const double height = iFoot + (_Height.High - iFoot) * (k == 1 ? 0.1 : k - 0.1) / steps, way = _Slope * (height - iFoot);
      for (int i = 0; i <= stepsAcross; ++i) {
        const double place = iFrom - way + (iTo - iFrom + 2 * way) * i / stepsAcross;
        std::vector<double> behind = across.FindPlaces(PointAt(place, height, 0));
        std::erase_if(behind, [](double iPlace) { return iPlace > -Beside; });
        if (behind.size() % 2 == 0) continue;  // no matter
        if (behind[0] * thickest > -way) return false;
        highest = std::max(highest, height - iFoot);
        if (const std::vector<double> above = HeightsAt(place, Beside); !above.empty() && above[0] > height - Beside)
          return false;
      }
    }
    return highest > Least;
  }

  const TopoDS_Shape& _Solid;
  FacesAlong& _Skin;  // along the pulling direction
  const DraftWay& _Way;
  double _Slope, _Wall = 0, _Top = -1e300;
  gp_Vec _Out, _Across;
  DraftWay::Span _Width, _Height;
  std::vector<Feature> _Features;
  std::vector<double> _Sides;  // where the ground, or the wall, may change
};

struct WallWedge {
  TopoDS_Shape Body;
  TopoDS_Face Wall;
};

class WedgeSetter {
 public:
  WedgeSetter(const TopoDS_Shape& iSolid, const DraftWay& iWay) : _Way(iWay) { _Result.Shape = iSolid; }

  // What of wedges lies over their ground.
  std::vector<WallWedge> FindAir(std::span<const WallWedge> iWedges) const {
    const TopTools_ListOfShape bodies = BodiesOf(iWedges);
    TopTools_ListOfShape solid;
    solid.Append(_Result.Shape);
    TouchingFiller filler;
    if (!filler.Intersect(solid, bodies)) return {};
    BRepAlgoAPI_Cut cut(filler);
    cut.SetArguments(bodies);
    cut.SetTools(solid);
    cut.SetNonDestructive(true);
    cut.Build(EngineProgress());
    if (!cut.IsDone() || cut.HasErrors()) return {};
    FacesAlong skin(_Result.Shape, _Way.Pull);
    std::vector<WallWedge> pieces;
    for (const WallWedge& wedge : iWedges) {
      TopTools_MapOfShape own;
      for (TopExp_Explorer face(wedge.Body, TopAbs_FACE); face.More(); face.Next()) {
        own.Add(face.Current());
        for (const TopoDS_Shape& image : cut.Modified(face.Current())) own.Add(image);
      }
      int others = 0;
      const std::size_t first = pieces.size();
      for (TopExp_Explorer piece(cut.Shape(), TopAbs_SOLID); piece.More(); piece.Next()) {
        bool isOwn = false;
        for (TopExp_Explorer face(piece.Current(), TopAbs_FACE); face.More() && !isOwn; face.Next())
          isOwn = own.Contains(face.Current());
        if (!isOwn) continue;
        if (StandsOpen(piece.Current(), skin))
          pieces.push_back({piece.Current(), wedge.Wall});
        else
          ++others;
      }
      // The engine does better with a wedge that reaches into its ground.
      if (others == 0 && pieces.size() == first + 1) pieces.back().Body = wedge.Body;
    }
    return pieces;
  }

  // By halves where that fails.
  void Set(std::span<const WallWedge> iWedges) {
    if (iWedges.empty() || SetTogether(iWedges) || iWedges.size() == 1) return;
    Set(iWedges.first(iWedges.size() / 2));
    Set(iWedges.subspan(iWedges.size() / 2));
  }
  GroundWedges GetResult() const { return _Result.Leaning.empty() ? GroundWedges() : _Result; }

 private:
  static TopTools_ListOfShape BodiesOf(std::span<const WallWedge> iWedges) {
    TopTools_ListOfShape bodies;
    for (const WallWedge& wedge : iWedges) bodies.Append(wedge.Body);
    return bodies;
  }

  // Whether a piece rests on the solid with all that looks down, and has nothing over it.
  bool StandsOpen(const TopoDS_Shape& iPiece, FacesAlong& ioSolid) const {
    constexpr double steep = 0.02, near = 2e-3;
    bool isOpen = true;
    for (TopExp_Explorer face(iPiece, TopAbs_FACE); face.More() && isOpen; face.Next())
      isOpen = !AnyPlaceIfNarrow(TopoDS::Face(face.Current()), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
        const double rise = iNormal * _Way.Pull;
        return rise > steep ? ioSolid.Meet(iPoint, -near, Far) : rise < -steep && !ioSolid.Meet(iPoint, -near, near);
      });
    return isOpen;
  }

  bool SetTogether(std::span<const WallWedge> iWedges) {
    const TopTools_ListOfShape bodies = BodiesOf(iWedges);
    TopTools_ListOfShape solid;
    solid.Append(_Result.Shape);
    TouchingFiller filler;
    if (!filler.Intersect(solid, bodies)) return false;
    BRepAlgoAPI_Fuse fusion(filler);
    BRepAlgoAPI_Cut cut(filler);
    BRepAlgoAPI_BooleanOperation& joining = _Way.IsAdding() ? static_cast<BRepAlgoAPI_BooleanOperation&>(fusion) : cut;
    joining.SetArguments(solid);
    joining.SetTools(bodies);
    joining.SetNonDestructive(true);
    joining.Build(EngineProgress());
    const TopoDS_Shape made = FindSolid(joining);
    return !made.IsNull() && made.NbChildren() == _Result.Shape.NbChildren() && Take(joining, made, iWedges);
  }

  bool Take(BRepAlgoAPI_BooleanOperation& ioJoining, const TopoDS_Shape& iMade, std::span<const WallWedge> iWedges) {
    TopTools_IndexedMapOfShape result;
    TopExp::MapShapes(iMade, result);
    TopTools_DataMapOfShapeListOfShape images;
    TopTools_MapOfShape known;
    const auto piecesOf = [&](const TopoDS_Shape& iCell) {
      TopTools_ListOfShape pieces;
      for (const TopoDS_Shape& piece : ioJoining.Modified(iCell))
        if (const int index = result.FindIndex(piece)) pieces.Append(result(index));
      return pieces;
    };
    for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
      TopTools_IndexedMapOfShape cells;
      TopExp::MapShapes(_Result.Shape, kind, cells);
      for (int k = 1; k <= cells.Extent(); ++k) {
        const TopTools_ListOfShape pieces = piecesOf(cells(k));
        if (pieces.IsEmpty() && result.Contains(cells(k))) {
          known.Add(cells(k));
          continue;
        }
        for (const TopoDS_Shape& piece : pieces) known.Add(piece);
        images.Bind(cells(k), pieces);
      }
    }
    std::vector<std::pair<TopoDS_Face, TopTools_MapOfShape>> leaning;
    for (const WallWedge& wedge : iWedges) {
      TopTools_MapOfShape& own = leaning.emplace_back(wedge.Wall, TopTools_MapOfShape()).second;
      for (TopExp_Explorer face(wedge.Body, TopAbs_FACE); face.More(); face.Next()) {
        TopTools_ListOfShape pieces = piecesOf(face.Current());
        if (const int index = pieces.IsEmpty() ? result.FindIndex(face.Current()) : 0) pieces.Append(result(index));
        for (const TopoDS_Shape& piece : pieces)
          if (!known.Contains(piece)) own.Add(piece);
      }
      // All of it leans but for what lies within the ground.
      if (own.IsEmpty()) return false;
      for (TopTools_MapOfShape::Iterator face(own); face.More(); face.Next())
        if (std::abs(FindRise(TopoDS::Face(face.Value()), _Way.Pull) - _Way.Sine) > LeastRise) {
          return false;
        }
    }
    FollowImages(_Result.Images, images);
    for (auto& [wall, faces] : _Result.Leaning) faces = ImagesOf(faces, images);
    _Result.Leaning.insert(_Result.Leaning.end(), leaning.begin(), leaning.end());
    _Result.Shape = iMade;
    return true;
  }

  const DraftWay& _Way;
  GroundWedges _Result;
};

}  // namespace

GroundWedges LeanOverGround(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay) {
  FacesAlong skin(iSolid, iWay.Pull);
  std::vector<WallWedge> wedges;
  for (const TopoDS_Face& wall : iWalls) {
    for (const TopoDS_Shape& wedge : WedgesAtWall(iSolid, skin, wall, iWay).Make()) wedges.push_back({wedge, wall});
  }
  WedgeSetter setter(iSolid, iWay);
  if (iWay.IsAdding() && !wedges.empty()) wedges = setter.FindAir(wedges);
  setter.Set(wedges);
  return setter.GetResult();
}
