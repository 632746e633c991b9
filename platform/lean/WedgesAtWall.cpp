#include "lean/WedgesAtWall.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepAlgoAPI_Section.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/MouldSkin.h"
#include "lean/SoundSplitter.h"

gp_Vec FindOutwards(const TopoDS_Face& iWall, const gp_Vec& iPull) {
  const gp_Pln plane = BRepAdaptor_Surface(iWall, false).Plane();
  gp_Vec out(plane.Axis().Direction());
  if ((iWall.Orientation() == TopAbs_REVERSED) == plane.Direct()) out.Reverse();
  return (out - iPull * (out * iPull)).Normalized();
}

TopTools_ListOfShape FindParts(const TopTools_ListOfShape& iFace, const TopTools_ListOfShape& iEdges,
                               const std::function<bool(const gp_Pnt&)>& iIsRight) {
  TopTools_ListOfShape parts;
  SoundSplitter splitter;
  if (iEdges.IsEmpty() || !splitter.Split(iFace, iEdges)) return parts;
  for (TopExp_Explorer part(splitter.Shape(), TopAbs_FACE); part.More(); part.Next()) {
    int all = 0, right = 0;
    AnyPlaceIfNarrow(TopoDS::Face(part.Current()), [&](const gp_Pnt& iPoint, const gp_Vec&) {
      ++all;
      right += iIsRight(iPoint);
      return false;
    });
    if (2 * right > all) parts.Append(part.Current());
  }
  return parts;
}

namespace {

// Wedges at the walls on one plane. Places lie across them, up along the pulling direction, and out of them.
class WedgesAtWall {
 public:
  // The skin is seen along the pulling direction, and out of the wall.
  WedgesAtWall(const FaceMaps& iMaps, FacesAlong& ioSkin, FacesAlong& ioOutwards, const gp_Vec& iOut,
               const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay, bool iMayGoOn)
      : _Maps(iMaps),
        _Skin(ioSkin),
        _Outwards(ioOutwards),
        _Way(iWay),
        _MayGoOn(iMayGoOn),
        _Slope(iWay.Sine / iWay.Cosine),
        _Floor(iWay.Floor.value_or(-1e300)),
        _Out(iOut),
        _Across(iWay.Pull ^ iOut) {
    const gp_Pln plane = BRepAdaptor_Surface(iWalls[0], false).Plane();
    _Normal = gp_Vec(plane.Axis().Direction());
    _Normal /= _Normal * _Out;
    _Wall = _Normal * gp_Vec(plane.Location().XYZ());
    CollectFeatures(iWalls);
    if (_Way.Floor && _Way.IsAdding()) _Floor = std::max(_Floor, FindFootBehind());
  }

  // The one over the most of the wall first, then others over what that leaves, beside it or, where matter is added, higher up.
  std::vector<WallWedge> Make() {
    constexpr double least = 0.005;  // of the walls
    std::vector<WallWedge> wedges;
    MeasureColumns();
    if (!_Way.IsAdding()) MeasureMatter();
    double enough = 0, open = 0, leaning = 0;
    for (const Wall& wall : _Walls) enough += least * AreaOf(wall.Face);
    enough = std::max(enough, Least * Least);
    for (const Column& column : _Columns) open += column.GetWidth() * (column.Rim - column.Ground);
    for (;;) {
      const Place place = _Way.IsAdding() ? FindPlaceToAdd() : FindPlaceToTake();
      if (place.Area < enough) break;
      leaning += place.Area;
      for (const TopoDS_Shape& wedge : _Way.IsAdding() ? MakeAdded(place) : MakeTaken(place))
        wedges.push_back({wedge, FindWallAt(place), place.IsInOutline, _Floor});
      for (Column& column : _Columns)
        if (column.From > place.From - Beside && column.To < place.To + Beside) {
          column.HasGround = column.HasGround && _Way.IsAdding();
          column.IsGap = false;
          column.Leaning = std::max(column.Leaning, _Way.Floor ? ReachOf(place, column) : place.Top);
        }
    }
    // Above a parting most of what is open leans, or nothing.
    if (_Way.IsAdding() && _Way.Floor && 2 * leaning < open) return {};
    return wedges;
  }

 private:
  static constexpr double Beside = 1e-3;
  static constexpr double Lower = 0.02;  // may be a round border between the places looked at
  // Of wedges with the wall, from its rim down, or up from its foot. Pieces of one wall may lie a little apart.
  static constexpr double Overlap = 0.2;
  static constexpr double Within = 0.01;   // the ground, from which wedges are added
  static constexpr double AtSide = 0.02;   // of a column, a share of its width within
  static constexpr double Least = 0.5;     // so wide and high a wedge must be to be worth it
  static constexpr double Steepest = 1.2;  // of bevels and rounds at a wall's foot

  struct Wall {
    TopoDS_Face Face;
    DraftWay::Span Width, Height;
  };
  struct Feature {
    DraftWay::Span Width, Depth;  // of an edge
  };
  // A narrow part of the wall. What sticks out of it is ground when nothing stands over that.
  struct Column {
    double From, To;  // across
    bool HasGround = false;
    bool IsCovered = false;                  // something stands over all of the wall
    double Ground = 0, Rim = 0;              // heights: of the ground, and of the wall over it
    double Gap = 0;                          // between floor and wall, see FindGap
    double Lowest = 0, Depth = 0;            // of the ground further out, and how far it sticks out
    double LowestOfAll = 0, DepthOfAll = 0;  // the same below the highest rim of the wall
    double AtSides[2] = {};                  // the ground's heights there
    double Bottom = 1e300;                   // of the ground's matter, above a parting
    double Leaning = -1e300;                 // up to where the wall has a wedge
    bool IsGap = false;                      // nothing sticks out here, or what does is too steep, but what is taken may pass it
    double Tops[2] = {};                     // of the matter behind the wall, beyond the sides
    enum class Side { Sharp, Round, OverOthers };
    Side Sides[2] = {};        // of the ground, should it end here: over others there is something below, too
    bool AreWallEnds[2] = {};  // no wall goes on there
    bool AreBevels[2] = {};    // nor there: wedges in the wall's outline end on these
    double GetMiddle() const { return (From + To) / 2; }
    double GetWidth() const { return To - From; }
  };
  // Upright, where a wall goes round to a flat one that looks along it, or to a bevel.
  struct Corner {
    double Across;
    DraftWay::Span Height;
    int Side;  // of the wall
    bool IsBevel;
  };
  struct Place {
    double From = 0, To = 0;
    double Foot = 0, Top = 0;  // of a wedge
    double Highest = 0;        // of the ground
    double Area = 0;           // of the wall that it leans
    Column::Side Sides[2] = {};
    bool IsInOutline = false;  // of the wall, whose borders end it wherever its top lies over them
  };
  // Where a wedge may not reach so deep, or not at all.
  struct Matter {
    double Across, Height, MostDepth;
  };

  static void Widen(DraftWay::Span& ioSpan, const DraftWay::Span& iBy) {
    ioSpan = {std::min(ioSpan.Low, iBy.Low), std::max(ioSpan.High, iBy.High)};
  }
  void CollectFeatures(const std::vector<TopoDS_Face>& iWalls) {
    const DraftWay sideways(gp_Dir(_Across), _Way.Angle, false), outwards(gp_Dir(_Out), _Way.Angle, false),
        upwards(gp_Dir(_Way.Pull), _Way.Angle, false);
    for (const TopoDS_Face& face : iWalls) {
      Wall& wall = _Walls.emplace_back(face);
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        const DraftWay::Span width = sideways.SpanOf(iEdge);
        Widen(wall.Width, width);
        Widen(wall.Height, upwards.SpanOf(iEdge));
        _Sides.insert(_Sides.end(), {width.Low, width.High});
      });
      Widen(_Width, wall.Width);
      Widen(_Height, wall.Height);
    }
    for (const TopoDS_Face& face : iWalls)
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        const DraftWay::Span width = sideways.SpanOf(iEdge);
        if (_Way.Floor && width.High - width.Low < Beside) AddCorner(iEdge, face, width.Low, upwards.SpanOf(iEdge));
      });
    _Height.Low = std::max(_Height.Low, _Floor);
    const double deepest = _Slope * (_Height.High - _Height.Low);
    for (int k = 1; k <= _Maps.OfEdge.Extent(); ++k) {
      const TopoDS_Edge& edge = TopoDS::Edge(_Maps.OfEdge.FindKey(k));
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

  void AddCorner(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iAcross, const DraftWay::Span& iHeight) {
    constexpr double alike = 1 - 1e-6;
    for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) {
      const auto border = next.IsSame(iWall) || BRepAdaptor_Surface(TopoDS::Face(next), false).GetType() != GeomAbs_Plane
                              ? std::nullopt
                              : BorderAt(iEdge, TopoDS::Face(next), 0.5);
      const auto own = border ? BorderAt(iEdge, iWall, 0.5) : std::nullopt;
      const bool isBevel = border && EndsSpace(*border);
      if (own && (isBevel || border->Normal * own->Inward < -alike))
        _Corners.push_back({iAcross, iHeight, own->Inward * _Across > 0 ? 0 : 1, isBevel});
    }
  }

  // The one that a wedge covers most of.
  TopoDS_Face FindWallAt(const Place& iPlace) const {
    const auto share = [](const DraftWay::Span& iSpan, double iLow, double iHigh) {
      return std::max(0., std::min(iSpan.High, iHigh) - std::max(iSpan.Low, iLow));
    };
    return std::ranges::max_element(_Walls, {},
                                    [&](const Wall& iWall) {
                                      return share(iWall.Width, iPlace.From, iPlace.To) *
                                             share(iWall.Height, iPlace.Foot, iPlace.Top);
                                    })
        ->Face;
  }

  // Where the matter behind the wall ends, most often: above a parting wedges go down to there, past a bevel or a round at the
  // wall's own foot.
  double FindFootBehind() {
    constexpr int places = 9;
    constexpr std::array depths{0.02, 0.05, 0.1, 0.2, 0.4};  // shares of the wall's height
    std::vector<double> feet;
    for (int k = 0; k < places; ++k) {
      const double across = _Width.Low + (_Width.High - _Width.Low) * (k + 0.5) / places;
      double foot = _Height.Low;
      for (const double share : depths) {
        const double depth = share * (_Height.High - _Height.Low);
        if (const std::vector<double> heights = HeightsAt(across, -depth);
            !heights.empty() && heights.back() > _Height.Low - Steepest * depth)
          foot = std::min(foot, heights.back());
      }
      feet.push_back(foot);
    }
    std::ranges::nth_element(feet, feet.begin() + places / 2);
    return feet[places / 2];
  }
  // How far the wall's lower border lies over the floor there, with a bevel or a round between them; else 0.
  double FindGap(double iAcross, const std::vector<double>& iBehind) const {
    const double low = _Way.Floor && _Way.IsAdding() && iBehind.size() > 1 ? iBehind.back() - _Floor : 0;
    if (low <= 0) return 0;
    const double gap = low + 2 * std::sqrt(low * Beside);  // a round begins a little higher than the place looked at
    const bool isFilled = _Skin.IsInMatter(PointAt(iAcross, _Floor + Beside, -gap)) &&
                          _Skin.IsInMatter(PointAt(iAcross, _Floor + low / 2, low / 2 - gap));
    return isFilled ? gap : 0;
  }

  gp_Pnt PointAt(double iAcross, double iHeight, double iOut) const {
    const gp_Vec place = _Across * iAcross + _Way.Pull * iHeight;
    return gp_Pnt((place + _Out * (_Wall - place * _Normal + iOut)).XYZ());
  }
  // The heights at which a line along the pulling direction meets the skin, the highest first.
  std::vector<double> HeightsAt(double iAcross, double iOut) const { return _Skin.FindPlaces(PointAt(iAcross, 0, iOut)); }
  // Of what sticks out there, or of a parting, with nothing over it.
  std::optional<double> GroundAt(double iAcross, double iOut) const {
    const std::vector<double> heights = HeightsAt(iAcross, iOut);
    if ((heights.empty() && !_Way.Floor) || (!heights.empty() && heights[0] > _Height.High - Beside)) return {};
    return heights.empty() ? _Floor : std::max(heights[0], _Floor);
  }
  // Where it meets the wall.
  std::optional<double> FootAt(double iAcross) const {
    // What is taken may go on from a wall that leans already.
    const double steepest = _Way.IsAdding() ? 2 : 1.1 / _Slope;
    const auto near = GroundAt(iAcross, Beside), next = near ? GroundAt(iAcross, 2 * Beside) : near;
    return near && next && std::abs(*next - *near) < steepest * Beside ? 2 * *near - *next : near;
  }
  // How far there is matter behind the wall above a height, up to its top or a hole.
  std::optional<double> RimAt(double iAcross, double iLow) const {
    const std::vector<double> heights = HeightsAt(iAcross, -Beside);
    const auto below = std::ranges::find_if(heights, [&](double iHeight) { return iHeight < iLow + Beside; });
    if (below == heights.end() && FindGap(iAcross, heights) > 0) return std::min(heights[heights.size() - 2], _Height.High);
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

  void MeasureColumns() {
    constexpr int fewest = 48;
    const double widest = (_Width.High - _Width.Low) / fewest;
    for (std::size_t k = 1; k < _Sides.size(); ++k) {
      const double from = _Sides[k - 1], width = _Sides[k] - from;
      if (width < Beside) continue;
      const int count = static_cast<int>(std::ceil(width / widest));
      for (int i = 0; i < count; ++i)
        _Columns.push_back(MeasureColumn({from + width * i / count, from + width * (i + 1) / count}));
    }
  }
  Column MeasureColumn(Column iColumn) {
    const double place = iColumn.GetMiddle();
    const auto ground = FootAt(place), rim = ground ? RimAt(place, *ground) : std::nullopt;
    iColumn.HasGround = rim.has_value();
    iColumn.IsCovered = !ground;
    if (rim) {
      iColumn.Ground = iColumn.Lowest = *ground;
      iColumn.Rim = *rim;
    }
    if (!_Way.IsAdding()) return MeasureToTake(iColumn);
    if (!rim) return iColumn;
    if (_Way.Floor) {
      const std::vector<double> heights = HeightsAt(place, Beside);
      iColumn.Bottom = heights.size() > 1 && *ground > _Floor + Beside ? heights[1] : _Floor;
      iColumn.Gap = FindGap(place, HeightsAt(place, -Beside));
    }
    const std::array places{place, iColumn.From + AtSide * iColumn.GetWidth(), iColumn.To - AtSide * iColumn.GetWidth()};
    const double deepest = DepthAt(place);
    const auto measureGround = [&](double iRim, double& oLowest, double& oDepth) {
      const double most = std::min(deepest, _Slope * (iRim - *ground));
      for (const double each : places)
        for (const double out : {Beside, 0.25 * most, 0.5 * most, 0.75 * most, 0.99 * most})
          if (const auto lower = GroundAt(each, out)) oLowest = std::min(oLowest, *lower);
      oDepth = 2 * _Slope * (_Height.High - _Height.Low);
      if (oLowest > _Floor + Within)
        for (const double each : places) oDepth = std::min(oDepth, MatterBefore(each, oLowest - Within));
    };
    iColumn.LowestOfAll = *ground;
    measureGround(*rim, iColumn.Lowest, iColumn.Depth);
    measureGround(_Height.High, iColumn.LowestOfAll, iColumn.DepthOfAll);
    if (deepest < _Slope * (_Height.High - _Height.Low)) iColumn.DepthOfAll = std::min(iColumn.DepthOfAll, deepest);
    for (const int side : {0, 1}) {
      iColumn.Sides[side] = FindSide(iColumn, side);
      iColumn.AreWallEnds[side] = EndsWall(iColumn, side);
      iColumn.AreBevels[side] = EndsAtCorner(iColumn, side, true);
      iColumn.AtSides[side] = GroundAt(places[side + 1], Beside).value_or(*ground);
    }
    return iColumn;
  }
  Column MeasureToTake(Column iColumn) const {
    if (!iColumn.HasGround) {
      iColumn.IsGap = HeightsAt(iColumn.GetMiddle(), Beside).empty();
      iColumn.Ground = -1e300;
      return iColumn;
    }
    const auto first = FootAt(iColumn.From + AtSide * iColumn.GetWidth()),
               last = FootAt(iColumn.To - AtSide * iColumn.GetWidth());
    // Else it is a wall that leans, or a stroke of a letter.
    iColumn.HasGround =
        iColumn.Rim - iColumn.Ground > Lower && (!first || !last || 2 * _Slope * std::abs(*last - *first) < iColumn.GetWidth());
    iColumn.IsGap = !iColumn.HasGround;
    if (iColumn.IsGap && first && last) iColumn.Ground = std::max(*first, *last);
    for (const int side : {0, 1}) {
      const std::vector<double> behind = HeightsAt(side == 0 ? iColumn.From - Beside : iColumn.To + Beside, -Beside);
      iColumn.Tops[side] = behind.empty() ? -1e300 : behind[0];
    }
    return iColumn;
  }
  // Above a parting a wall's border is the side of a wedge if it leans itself.
  bool EndsWall(const Column& iColumn, int iSide) const {
    const double side = iSide == 0 ? iColumn.From : iColumn.To, inwards = iSide == 0 ? Beside : -Beside;
    if (!_Way.Floor) return !RimAt(side - inwards, iColumn.Ground);
    if (_Skin.IsInMatter(PointAt(side - inwards, std::max(_Height.Low, iColumn.Ground) + Beside, -Beside))) return false;
    constexpr double steepest = 1.1, least = 0.1;
    const auto low = RimAt(side + inwards, iColumn.Ground), high = RimAt(side + 2 * inwards, iColumn.Ground);
    return low && high && *high - *low > least * Beside && _Slope * (*high - *low) < steepest * Beside;
  }
  // All along, but for a little at the top: there a wedge has hardly any side.
  bool EndsAtCorner(const Column& iColumn, int iSide, bool iIsBevel) const {
    constexpr double few = 0.1;  // of the height
    const double place = iSide == 0 ? iColumn.From : iColumn.To, foot = std::max(iColumn.Ground, _Height.Low) + Lower,
                 top = iColumn.Rim - few * (iColumn.Rim - iColumn.Ground);
    double passed = 0;
    for (const Corner& corner : _Corners)  // each of a piece of the wall's border
      if (corner.IsBevel == iIsBevel && corner.Side == iSide && std::abs(corner.Across - place) < Beside)
        passed += std::max(0., std::min(corner.Height.High, top) - std::max(corner.Height.Low, foot));
    return passed > 0 && passed > top - foot - Beside;
  }
  Column::Side FindSide(const Column& iColumn, int iSide) const {
    const double place = iSide == 0 ? iColumn.From : iColumn.To, inwards = iSide == 0 ? Beside : -Beside;
    if (EndsAtCorner(iColumn, iSide, false)) return Column::Side::Sharp;
    const std::vector<double> beyond = HeightsAt(place - 2 * inwards, Beside);
    if (_Way.Floor || (!beyond.empty() && beyond.back() < iColumn.Rim)) return Column::Side::OverOthers;
    const auto ground = GroundAt(place + inwards, Beside);
    return ground && std::abs(*ground - iColumn.Ground) < Lower + iColumn.GetWidth() ? Column::Side::Sharp : Column::Side::Round;
  }
  // How far it goes on out of the wall.
  double MatterBefore(double iAcross, double iHeight) {
    std::vector<double> before = _Outwards.FindPlaces(PointAt(iAcross, iHeight, 0));
    std::erase_if(before, [](double iPlace) { return iPlace < Beside; });
    return before.size() % 2 == 0 ? 0 : before.back();
  }

  // Where the ground goes on in steps a wedge over all of it would hang below the higher part.
  static bool IsNextTo(const Column& iColumn, const Column& iNext) {
    const double step = std::abs(iNext.AtSides[0] - iColumn.AtSides[1]);
    return iNext.From - iColumn.To < 2 * Beside &&
           (step < Least + std::max(iColumn.GetWidth(), iNext.GetWidth()) ||
            (iColumn.Ground > iNext.Ground ? iColumn.Bottom < iNext.Ground + Beside : iNext.Bottom < iColumn.Ground + Beside));
  }

  // Calls iVisit with each row of columns side by side.
  template <class IsAsked, class Visit>
  void VisitRows(const IsAsked& iIsAsked, const Visit& iVisit, bool iHasSteps = false) const {
    const auto isNext = [&](const Column& iColumn, const Column& iNext) {
      return iHasSteps ? iNext.From - iColumn.To < 2 * Beside : IsNextTo(iColumn, iNext);
    };
    for (std::size_t first = 0, next = 0; first < _Columns.size(); first = std::max(next, first + 1)) {
      for (next = first;
           next < _Columns.size() && iIsAsked(_Columns[next]) && (next == first || isNext(_Columns[next - 1], _Columns[next]));)
        ++next;
      if (next > first && _Columns[next - 1].To - _Columns[first].From > Least)
        iVisit(std::span(_Columns).subspan(first, next - first));
    }
  }
  template <class Measure>
  std::vector<double> FindLevels(const Measure& iMeasure) const {
    constexpr double same = 0.01;
    std::vector<double> levels;
    for (const Column& column : _Columns)
      if (column.HasGround) levels.push_back(iMeasure(column));
    std::ranges::sort(levels);
    levels.erase(std::unique(levels.begin(), levels.end(), [](double iOne, double iNext) { return iNext - iOne < same; }),
                 levels.end());
    return levels;
  }

  // The ground may go on where the rim comes down beside a row, as at a neighbour that leans: so does the side that leans there.
  template <class Reach>
  std::span<const Column> WidenUnderRims(std::span<const Column> iRow, Place& ioPlace, const Reach& iReachOf) const {
    constexpr double near = 0.05;
    const std::span<const Column> all(_Columns);
    std::ptrdiff_t ends[] = {iRow.data() - all.data(), iRow.data() - all.data() + std::ssize(iRow) - 1};
    for (const int side : {0, 1}) {
      const std::ptrdiff_t step = side == 0 ? -1 : 1, first = ends[side] + step;
      double& end = side == 0 ? ioPlace.From : ioPlace.To;
      for (std::ptrdiff_t next = first; _Way.Floor && next >= 0 && next < std::ssize(all); next += step) {
        const Column &column = all[next], &before = all[next - step];
        if (!column.HasGround || ioPlace.Sides[side] != Column::Side::OverOthers || column.Sides[side] != ioPlace.Sides[side] ||
            column.Lowest < ioPlace.Foot - Within || !(side == 0 ? IsNextTo(column, before) : IsNextTo(before, column)))
          break;
        const double farthest = side == 0 ? column.From : column.To;
        bool isUnderRims = true;
        for (std::ptrdiff_t passed = first; passed != next + step; passed += step)
          isUnderRims =
              isUnderRims && iReachOf(all[passed]) + near >
                                 std::min(ioPlace.Top, ioPlace.Foot + std::abs(farthest - all[passed].GetMiddle()) / _Slope);
        if (isUnderRims) {
          ends[side] = next;
          end = farthest;
        }
      }
    }
    return all.subspan(ends[0], ends[1] - ends[0] + 1);
  }

  // Up to a side that leans where there is one.
  double ReachOf(const Place& iPlace, const Column& iColumn) const {
    double reach = iPlace.Top;
    for (const int side : {0, 1})
      if (iPlace.Sides[side] == Column::Side::OverOthers)
        reach = std::min(reach, iPlace.Foot + std::abs(iColumn.GetMiddle() - (side == 0 ? iPlace.From : iPlace.To)) / _Slope);
    return reach;
  }

  // Where rim and ground go up and down, as on a disc, no box under the rims leans much.
  Place FindPlaceToAdd() const {
    constexpr double better = 1.5;
    const Place plain = FindPlaceUnderRims(), any = _MayGoOn ? FindPlaceInOutline() : Place();
    return any.Area > better * plain.Area ? any : plain;
  }

  // Up to the highest rim of a row: lower ones go on in the wedge, as do holes in the wall.
  Place FindPlaceInOutline() const {
    constexpr double narrowest = 0.9;  // share of the width that sides may take
    const auto reachFrom = [this](const Column& iColumn, double iFoot) {
      return iFoot + (1 - Within) * iColumn.DepthOfAll / _Slope;
    };
    const auto leans = [this](const Column& iColumn) {  // as a wall does, and is no ground
      constexpr double least = 0.9;
      return _Slope * std::abs(iColumn.AtSides[1] - iColumn.AtSides[0]) > least * iColumn.GetWidth();
    };
    const std::vector<double> tops = FindLevels([](const Column&iColumn) { return iColumn.Rim; }),
                              feet = FindLevels([](const Column&iColumn) { return iColumn.LowestOfAll; });
    Place best;
    double most = 0;
    for (const double foot : feet)
      for (const double top : tops)
        VisitRows(
            [&](const Column& iColumn) {
              return _Way.Floor || (iColumn.HasGround && !leans(iColumn) && iColumn.LowestOfAll > foot - Within &&
                                    reachFrom(iColumn, foot) > top - Within);
            },
            [&](std::span<const Column> iRow) {
              const auto sideOf = [this](const Column& iColumn, int iSide) {
                const bool isEnd = iColumn.AreWallEnds[iSide] && (_Way.Floor || iColumn.Sides[iSide] == Column::Side::Round);
                return isEnd || iColumn.AreBevels[iSide] ? Column::Side::Sharp : iColumn.Sides[iSide];
              };
              Place place{
                  iRow.front().From, iRow.back().To, 1e300, top, 0, 0, {sideOf(iRow.front(), 0), sideOf(iRow.back(), 1)}, true};
              for (const Column& column : iRow) place.Foot = std::min(place.Foot, std::max(column.LowestOfAll - Within, _Floor));
              place.Highest = place.Foot;
              // Sides that lean go on down to the foot.
              const double more = _Way.Floor ? 2 * _Slope * std::max(0., _Height.Low - place.Foot) : 0;
              if (iRow.front().AreWallEnds[0]) place.From -= more;
              if (iRow.back().AreWallEnds[1]) place.To += more;
              if (const auto leaning = std::ranges::count(place.Sides, Column::Side::OverOthers))
                place.Top = std::min(place.Top, place.Foot + narrowest * (place.To - place.From) / leaning / _Slope);
              if (place.Top - place.Foot < Least) return;
              double left = 0;  // between wedge and rims, where nothing would ever lean
              for (const Column& column : iRow) {
                const double reach = std::min(column.Rim, ReachOf(place, column)),
                             leaning = std::max(column.Ground, column.Leaning);
                place.Area += column.GetWidth() * std::max(0., reach - leaning);
                left += column.GetWidth() * std::max(0., column.Rim - std::max(reach, leaning));
              }
              if (place.Area - left <= most) return;
              most = place.Area - left;
              best = place;
            },
            true);
    return best;
  }

  // From a rim, or below it where the ground is too narrow or doesn't stick out far enough.
  Place FindPlaceUnderRims() const {
    const auto reachOf = [this](const Column& iColumn) {
      return std::min(iColumn.Rim, iColumn.Lowest - Within + (1 - Within) * iColumn.Depth / _Slope);
    };
    const std::vector<double> tops = FindLevels(reachOf), feet = FindLevels([](const Column&iColumn) { return iColumn.Lowest; });
    constexpr double narrowest = 0.9;  // share of the width that sides may take
    Place best;
    for (const double top : tops)
      for (const double foot : feet)
        VisitRows(
            [&](const Column& iColumn) {
              return iColumn.HasGround && reachOf(iColumn) > top - Within && iColumn.Lowest > foot - Within;
            },
            [&](std::span<const Column> iRow) {
              Place place{
                  iRow.front().From, iRow.back().To, 1e300, top, -1e300, 0, {iRow.front().Sides[0], iRow.back().Sides[1]}};
              double depth = 1e300;
              for (const Column& column : iRow) {
                place.Foot = std::min(place.Foot, std::max(column.Lowest - Within, _Floor));
                place.Highest = std::max(place.Highest, column.Ground);
                depth = std::min(depth, column.Depth);
              }
              place.Top = std::min(top, place.Foot + (1 - Within) * depth / _Slope);
              const std::span<const Column> row = WidenUnderRims(iRow, place, reachOf);
              const auto leaning = std::ranges::count(place.Sides, Column::Side::OverOthers);
              if (leaning > 0)
                place.Top = std::min(place.Top, place.Foot + narrowest * (place.To - place.From) / leaning / _Slope);
              if (place.Top - place.Highest < Least) return;
              for (const Column& column : row)
                place.Area += column.GetWidth() * std::max(0., (_Way.Floor ? ReachOf(place, column) : place.Top) -
                                                                   std::max(column.Ground, column.Leaning));
              if (!_Way.Floor) place.Area -= leaning * _Slope * std::pow(place.Top - place.Foot, 2) / 2;
              if (place.Area > best.Area) best = place;
            });
    return best;
  }

  // Within the ends of the ground, but where sides go on from a neighbour.
  double MarginAt(const Place& iPlace, int iSide) const {
    const bool goesOn = _Way.Floor && std::ranges::any_of(_Columns, [&](const Column& iColumn) {
                          const double ahead = iSide == 0 ? iColumn.From - iPlace.From : iColumn.To - iPlace.To;
                          return iColumn.AreWallEnds[iSide] && std::abs(ahead) < Beside;
                        });
    return goesOn || iPlace.Sides[iSide] == Column::Side::Sharp ? 0 : Within * (iPlace.To - iPlace.From);
  }
  // Its foot lies within the ground. Its sides go on from those of the ground, but lean where something lies below them, too.
  std::vector<TopoDS_Shape> MakeAdded(const Place& iPlace) const {
    if (iPlace.IsInOutline) return MakeInOutline(iPlace);
    const double foot = iPlace.Foot, from = iPlace.From + MarginAt(iPlace, 0), to = iPlace.To - MarginAt(iPlace, 1);
    const auto insetAt = [&](int iSide, double iHeight) {
      return iPlace.Sides[iSide] == Column::Side::OverOthers ? _Slope * (iHeight - foot) : 0;
    };
    double top = iPlace.Top;
    // Under the whole rim, or a hole. Between the places looked at those may be a little lower, unless they are level.
    constexpr int steps = 16;
    double highest = 0;
    for (bool isChanged = true; std::exchange(isChanged, false);) {
      highest = -1e300;
      const double first = from + insetAt(0, top) + Beside, last = to - insetAt(1, top) - Beside;
      for (int k = 0; k <= steps; ++k) {
        const auto rim = RimAt(first + (last - first) * k / steps, iPlace.Highest);
        if (!rim) return {};
        highest = std::max(highest, *rim);
        if (*rim < top - 1e-6) top = *rim, isChanged = true;
      }
    }
    if (highest > top + 1e-5) top -= Lower;
    if (top - iPlace.Highest < Least) return {};
    const gp_Ax2 axes(PointAt(from, foot, -Overlap), gp_Dir(_Out), gp_Dir(_Across));
    return {WithFoot(BRepPrimAPI_MakeWedge(axes, to - from, top - foot, _Slope * (top - foot) + Overlap, insetAt(0, top), Overlap,
                                           to - from - insetAt(1, top), Overlap)
                         .Solid(),
                     iPlace)};
  }
  // Of bevels and rounds at the wall's foot.
  double FindGap(const Place& iPlace) const {
    double gap = 0;
    for (const Column& column : _Columns)
      if (column.From > iPlace.From - Beside && column.To < iPlace.To + Beside) gap = std::max(gap, column.Gap);
    return gap;
  }
  // And what lies below these.
  TopoDS_Shape WithFoot(const TopoDS_Shape& iWedge, const Place& iPlace) const {
    const double gap = FindGap(iPlace), within = _Slope * (iPlace.Top - iPlace.Foot - gap) / 2;
    if (gap < Beside) return iWedge;
    const gp_Ax2 axes(PointAt(iPlace.From, iPlace.Foot, -gap), gp_Dir(_Out), gp_Dir(_Across));
    return BRepAlgoAPI_Fuse(iWedge, BRepPrimAPI_MakeBox(axes, iPlace.To - iPlace.From, gap, gap + within).Solid()).Shape();
  }

  // It begins at the wall's plane.
  std::vector<TopoDS_Shape> MakeInOutline(const Place& iPlace) const {
    const double height = iPlace.Top - iPlace.Foot;
    const auto insetAt = [&](int iSide) { return iPlace.Sides[iSide] == Column::Side::OverOthers ? _Slope * height : 0; };
    const double from = iPlace.From + MarginAt(iPlace, 0), to = iPlace.To - MarginAt(iPlace, 1);
    const gp_Ax2 axes(PointAt(from, iPlace.Foot, 0), gp_Dir(_Normal), gp_Dir(_Across));
    const TopoDS_Shape whole = WithFoot(
        BRepPrimAPI_MakeWedge(axes, to - from, height, _Slope * height, insetAt(0), 0, to - from - insetAt(1), 0).Solid(),
        iPlace);
    TopTools_ListOfShape wedge, beyond;
    wedge.Append(whole);
    gp_Trsf back;
    const double depth = Overlap + FindGap(iPlace);
    back.SetTranslation(-_Out * depth);
    for (const TopoDS_Shape& part : FindPartsBeyond(iPlace))
      beyond.Append(BRepPrimAPI_MakePrism(part.Moved(back), _Out * (_Slope * height + depth + Overlap)).Shape());
    if (_Way.Floor) AddSpacesBeside(2 * (iPlace.To - iPlace.From + height), beyond);
    if (beyond.IsEmpty()) return {whole};
    BRepAlgoAPI_Cut cut;
    return SolidsOf(cut, wedge, beyond);
  }
  // Beyond flat neighbours at the sides, as bevels have, that lean and go on past the wall.
  void AddSpacesBeside(double iSize, TopTools_ListOfShape& ioBeyond) const {
    for (const Wall& wall : _Walls)
      VisitEdges(wall.Face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) {
          if (next.IsSame(wall.Face) || BRepAdaptor_Surface(TopoDS::Face(next), false).GetType() != GeomAbs_Plane) continue;
          const auto border = BorderAt(iEdge, TopoDS::Face(next), 0.5);
          if (!border || !EndsSpace(*border)) continue;
          gp_Ax2 axes(border->Point, gp_Dir(border->Normal));
          axes.Translate((gp_Vec(axes.XDirection()) + gp_Vec(axes.YDirection())) * -iSize);
          ioBeyond.Append(BRepPrimAPI_MakeBox(axes, 2 * iSize, 2 * iSize, iSize).Solid());
        }
      });
  }
  // Whether all walls lie behind a neighbour that is upright or leans, as a bevel does.
  bool EndsSpace(const WallBorder& iNeighbour) const {
    constexpr double onPlane = 1 - 1e-9;  // of the wall, as other pieces of it are
    const double ahead = iNeighbour.Normal * _Out;
    bool lieBehind = ahead > Beside && ahead < onPlane && std::abs(iNeighbour.Normal * _Way.Pull) <= 2 * _Way.Sine;
    for (const Wall& wall : _Walls)
      VisitBorders(wall.Face, [&](const WallBorder& iBorder) {
        lieBehind = lieBehind && iNeighbour.Normal * gp_Vec(iNeighbour.Point, iBorder.Point) < Beside;
      });
    return lieBehind;
  }
  // All edges on the wall's plane, and where faces go on through it, as bores do in bosses.
  void CollectBorders(const TopoDS_Shape& iPart, TopTools_ListOfShape& ioBorders) const {
    constexpr double nearest = 1e-4;
    const DraftWay outwards(gp_Dir(_Out), _Way.Angle, false), sideways(gp_Dir(_Across), _Way.Angle, false);
    for (int k = 1; k <= _Maps.OfEdge.Extent(); ++k) {
      const TopoDS_Edge& edge = TopoDS::Edge(_Maps.OfEdge.FindKey(k));
      if (BRep_Tool::Degenerated(edge)) continue;
      const DraftWay::Span depth = outwards.SpanOf(edge), width = sideways.SpanOf(edge);
      const double near = std::max(nearest, BRep_Tool::Tolerance(edge));
      if (depth.Low > _Wall - near && depth.High < _Wall + near && width.High > _Width.Low - near &&
          width.Low < _Width.High + near)
        ioBorders.Append(edge);
    }
    const BRep_Builder make;
    TopoDS_Compound crossing;
    make.MakeCompound(crossing);
    for (int k = 1; k <= _Maps.Faces.Extent(); ++k) {
      DraftWay::Span depth, width;
      VisitEdges(_Maps.Faces(k), [&](const TopoDS_Edge& iEdge) {
        Widen(depth, outwards.SpanOf(iEdge));
        Widen(width, sideways.SpanOf(iEdge));
      });
      if (depth.Low < _Wall - Beside && depth.High > _Wall + Beside && width.High > _Width.Low && width.Low < _Width.High)
        make.Add(crossing, _Maps.Faces(k));
    }
    if (crossing.NbChildren() == 0) return;
    BRepAlgoAPI_Section section(crossing, iPart, false);
    section.Approximation(true);  // else its curves have hundreds of poles, and splitting by them takes seconds
    section.Build(EngineProgress());
    for (const TopoDS_Edge& edge : EdgesIn(section.Shape())) ioBorders.Append(edge);
  }
  // Straight borders at the sides of walls that end over the foot of a wedge.
  void GoOnDown(double iFoot, TopTools_ListOfShape& ioBorders) const {
    TopTools_ListOfShape longer;
    for (const TopoDS_Shape& border : ioBorders) {
      const TopoDS_Edge& edge = TopoDS::Edge(border);
      gp_Pnt low = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), high = BRep_Tool::Pnt(TopExp::LastVertex(edge));
      if (gp_Vec(low, high) * _Way.Pull < 0) std::swap(low, high);
      const double rise = gp_Vec(low, high) * _Way.Pull, height = gp_Vec(low.XYZ()) * _Way.Pull;
      if (BRepAdaptor_Curve(edge).GetType() == GeomAbs_Line && rise > Least && height < _Height.Low + Beside &&
          height > iFoot + Beside)
        longer.Append(BRepBuilderAPI_MakeEdge(low, low.Translated(gp_Vec(high, low) * ((height - iFoot) / rise))).Edge());
    }
    ioBorders.Append(longer);
  }
  // Of the wall's plane: neither ground nor wall over it, but holes, what lies outside, and what has something over the wedge.
  // They go on a little farther than the wedge, so that nothing stays between faces that lie on each other.
  TopTools_ListOfShape FindPartsBeyond(const Place& iPlace) const {
    const double from = iPlace.From - Overlap, to = iPlace.To + Overlap, foot = iPlace.Foot - Overlap, top = iPlace.Top + Overlap;
    BRepBuilderAPI_MakePolygon border;
    for (const auto& [across, height] : {std::pair(from, foot), {to, foot}, {to, top}, {from, top}})
      border.Add(PointAt(across, height, 0));
    border.Close();
    TopTools_ListOfShape whole, borders;
    whole.Append(BRepBuilderAPI_MakeFace(border.Wire(), true).Face());
    CollectBorders(whole.First(), borders);
    for (std::size_t k = 1; k < _Columns.size(); ++k)
      if (const double side = _Columns[k].From; _Way.Floor && _Columns[k].IsCovered != _Columns[k - 1].IsCovered)
        borders.Append(BRepBuilderAPI_MakeEdge(PointAt(side, foot, 0), PointAt(side, top, 0)).Edge());
    if (_Way.Floor) GoOnDown(foot, borders);
    return FindParts(whole, borders, [&](const gp_Pnt& iPoint) {
      const double across = _Across * gp_Vec(iPoint.XYZ()), height = _Way.Pull * gp_Vec(iPoint.XYZ());
      const auto countOver = [&](const std::vector<double>& iHeights) {
        return std::ranges::count_if(iHeights, [&](double iHeight) { return iHeight > height; });
      };
      const std::vector<double> heights = HeightsAt(across, -Beside);
      const auto behind = countOver(heights),
                 before = countOver(HeightsAt(across, Beside + _Slope * std::max(0., iPlace.Top - height)));
      const bool isAtWall = behind % 2 != 0 || (behind == std::ssize(heights) && FindGap(across, heights) > 0);
      return !isAtWall || (before > 0 && before % 2 == 0);
    });
  }

  // Enough has to stay behind what is taken, and nothing may stand over it.
  void MeasureMatter() {
    constexpr int steps = 8;
    constexpr double thickest = 0.5;  // share of the matter behind the wall
    double low = 1e300;
    for (const Column& column : _Columns)
      if (column.HasGround) low = std::min(low, column.Ground);
    if (low > _Height.High) return;
    for (std::size_t index = 0; index < _Columns.size(); ++index) {
      const Column& column = _Columns[index];
      const double place = column.GetMiddle();
      const std::vector<double> before = HeightsAt(place, Beside);
      const double lowestBeside = std::min(_Columns[std::max<std::size_t>(index, 1) - 1].Ground,
                                           _Columns[std::min(index + 1, _Columns.size() - 1)].Ground);
      // What hangs over the wall counts from below. Of ground only its ends do; behind them that is a hollow in it.
      for (std::size_t k = 1; k < before.size(); k += 2)
        if (!(column.HasGround || column.IsGap) || lowestBeside < before[k] - Beside) _Matter.push_back({place, before[k], 0});
      for (int k = 1; k <= steps; ++k) {
        const double height = low + (_Height.High - low) * (k - 0.1) / steps;
        std::vector<double> behind = _Outwards.FindPlaces(PointAt(place, height, 0));
        std::erase_if(behind, [](double iPlace) { return iPlace > -Beside; });
        if (behind.size() % 2 == 0) continue;  // no matter
        _Matter.push_back({place, height, -behind[0] * thickest});
      }
    }
  }

  // What is taken gets wider and deeper upwards. It may begin below some of the ground, which then goes on to the leaning wall,
  // but not for little.
  Place FindPlaceToTake() const {
    constexpr double most = 0.95;
    const Place plain = FindPlaceToTake(true), any = FindPlaceToTake(false);
    return plain.Area < most * any.Area ? any : plain;
  }
  Place FindPlaceToTake(bool iOverAllGround) const {
    const bool hasGaps = std::ranges::any_of(_Columns, &Column::IsGap);
    Place best;
    // From the highest ground; where it is level but for a trifle, from the top of that.
    for (const double depth : FindLevels([](const Column& iColumn) { return -iColumn.Ground; })) {
      const double foot = -depth;
      const auto isOver = [&](const Column& iColumn) { return foot > iColumn.Ground - Beside / 2; };
      TakeBetter(best, foot, [&](const Column& iColumn) { return iColumn.HasGround && (!iOverAllGround || isOver(iColumn)); });
      if (hasGaps)
        TakeBetter(best, foot, [&](const Column& iColumn) {
          return (iColumn.HasGround && !iOverAllGround) || ((iColumn.HasGround || iColumn.IsGap) && isOver(iColumn));
        });
    }
    return best;
  }
  // Of all rows of columns that are asked, from one height.
  template <class IsAsked>
  void TakeBetter(Place& ioBest, double iFoot, const IsAsked& iIsAsked) const {
    constexpr double better = 1.01;  // no deeper for less
    const auto mayLean = [&](const Column& iColumn) {
      return iIsAsked(iColumn) && std::ranges::none_of(_Matter, [&](const Matter& iMatter) {
               const double way = _Slope * (iMatter.Height - iFoot);
               return way > iMatter.MostDepth && std::abs(iMatter.Across - iColumn.GetMiddle()) < way + iColumn.GetWidth() / 2;
             });
    };
    VisitRows(mayLean, [&](std::span<const Column> iRow) {
      while (!iRow.empty() && !iRow.front().HasGround) iRow = iRow.subspan(1);
      while (!iRow.empty() && !iRow.back().HasGround) iRow = iRow.first(iRow.size() - 1);
      if (iRow.empty() || !IsWorthNotch(iRow, iFoot)) return;
      Place place{iRow.front().From, iRow.back().To, iFoot, _Top + 1, -1e300};
      for (const Column& column : iRow) {
        if (!column.HasGround) continue;
        place.Highest = std::max(place.Highest, column.Ground);
        place.Area += column.GetWidth() * std::max(0., column.Rim - std::max(iFoot, column.Ground));
      }
      if (place.Highest > iFoot - Beside && place.Area > better * ioBest.Area) ioBest = place;
    });
  }
  // Without a parting, whether not much more is taken than what lies over the ground: beside that by sides that lean, and between
  // features side by side, as letters are.
  bool IsWorthNotch(std::span<const Column> iRow, double iFoot) const {
    constexpr double most = 0.5;  // share of the ground's width
    if (_Way.Floor) return true;
    double ground = 0;
    for (const Column& column : iRow)
      if (column.HasGround) ground += column.GetWidth();
    double more = iRow.back().To - iRow.front().From - ground;
    for (const double top : {iRow.front().Tops[0], iRow.back().Tops[1]}) more += _Slope * std::max(0., top - iFoot);
    return more <= most * ground;
  }

  // Whether its sides come to lie behind higher ground beside it.
  bool ReachesBehindOthers(const Place& iPlace) const {
    return std::ranges::any_of(_Columns, [&](const Column& iColumn) {
      const double way = _Slope * (iColumn.Ground - iPlace.Foot);
      return !iColumn.IsGap && way > Beside && iColumn.To > iPlace.From - way && iColumn.From < iPlace.To + way;
    });
  }
  // Up to the top of the solid, so that nothing is left over it.
  std::vector<TopoDS_Shape> MakeTaken(const Place& iPlace) const {
    const double inset = _Slope * (iPlace.Top - iPlace.Foot), width = iPlace.To - iPlace.From;
    const gp_Ax2 axes(PointAt(iPlace.From - inset, iPlace.Top, Overlap), gp_Dir(-_Out), gp_Dir(_Across));
    if (iPlace.Highest - iPlace.Foot < Beside && !ReachesBehindOthers(iPlace))
      return {BRepPrimAPI_MakeWedge(axes, width + 2 * inset, iPlace.Top - iPlace.Foot, inset + Overlap, inset, Overlap,
                                    width + inset, Overlap)
                  .Solid()};
    const TopTools_ListOfShape over = FindOpenParts(iPlace);
    if (over.IsEmpty()) return {};
    const TopoDS_Shape whole = BRepPrimAPI_MakeWedge(axes, width + 2 * inset, iPlace.Top - iPlace.Foot, inset + Overlap, 0,
                                                     Overlap, width + 2 * inset, Overlap)
                                   .Solid();
    TopTools_ListOfShape wedge, prisms;
    wedge.Append(whole);
    for (const TopoDS_Shape& part : over) prisms.Append(BRepPrimAPI_MakePrism(part, -_Out * (inset + Overlap)).Shape());
    BRepAlgoAPI_Common common;
    return SolidsOf(common, wedge, prisms);
  }
  static std::vector<TopoDS_Shape> SolidsOf(BRepAlgoAPI_BooleanOperation& ioOperation, const TopTools_ListOfShape& iArguments,
                                            const TopTools_ListOfShape& iTools) {
    ioOperation.SetArguments(iArguments);
    ioOperation.SetTools(iTools);
    ioOperation.Build(EngineProgress());
    if (!ioOperation.IsDone() || ioOperation.HasErrors()) return {};
    std::vector<TopoDS_Shape> made;
    for (TopExp_Explorer solid(ioOperation.Shape(), TopAbs_SOLID); solid.More(); solid.Next()) made.push_back(solid.Current());
    return made;
  }
  // Of the wall's plane, between the sides of a wedge and over the borders of what sticks out of the wall.
  TopTools_ListOfShape FindOpenParts(const Place& iPlace) const {
    // Its sides lean from where they leave the ground, a little within its ends, so that they cross its border. Where a round
    // lies between ground and wall that is higher than it seems.
    constexpr double higher = 0.2;
    const double within = Beside + _Slope * higher;
    BRepBuilderAPI_MakePolygon border;
    for (const bool isLast : {false, true}) {
      const double side = isLast ? 1 : -1, across = isLast ? iPlace.To - within : iPlace.From + within,
                   end = FootAt(across).value_or(iPlace.Foot);
      std::array corners{PointAt(across + side * _Slope * (iPlace.Top - std::max(end, iPlace.Foot)), iPlace.Top, 0),
                         PointAt(across, end, 0), PointAt(across, iPlace.Foot, 0)};
      if (isLast) std::ranges::reverse(corners);
      border.Add(corners[0]);
      if (end > iPlace.Foot + Beside) border.Add(corners[1]);
      border.Add(corners[2]);
    }
    border.Close();
    TopTools_ListOfShape whole, feet;
    whole.Append(BRepBuilderAPI_MakeFace(border.Wire(), true).Face());
    const DraftWay outwards(gp_Dir(_Out), _Way.Angle, false);
    for (const Wall& wall : _Walls)
      VisitEdges(wall.Face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) {
          double farthest = -1e300;
          VisitEdges(next, [&](const TopoDS_Edge& iOther) { farthest = std::max(farthest, outwards.SpanOf(iOther).High); });
          if (farthest > _Wall + Beside) feet.Append(iEdge);
        }
      });
    const auto isInMatter = [this](const gp_Pnt& iPoint, const gp_Vec&) {
      return _Skin.IsInMatter(iPoint.Translated(-_Out * Beside));
    };
    TopTools_ListOfShape parts;
    for (const TopoDS_Shape& part :
         FindParts(whole, feet, [&](const gp_Pnt& iPoint) { return !_Skin.Meet(iPoint.Translated(_Out * Beside), 0, 1e6); }))
      if (AnyPlaceIfNarrow(TopoDS::Face(part), isInMatter)) parts.Append(part);  // else it lies within a hole
    return parts;
  }

  const FaceMaps& _Maps;
  FacesAlong &_Skin, &_Outwards;  // along the pulling direction, and across the wall
  const DraftWay& _Way;
  const bool _MayGoOn;
  const double _Slope;
  double _Floor;
  const gp_Vec _Out, _Across;
  gp_Vec _Normal;  // of the walls, which real data may tilt by a hair
  double _Wall = 0, _Top = -1e300;
  std::vector<Wall> _Walls;
  DraftWay::Span _Width, _Height;  // of all of them
  std::vector<Feature> _Features;
  std::vector<Corner> _Corners;
  std::vector<double> _Sides;  // where the ground, or the wall, may change
  std::vector<Column> _Columns;
  std::vector<Matter> _Matter;
};

}  // namespace

std::vector<WallWedge> FindWedgesAtWall(const FaceMaps& iMaps, FacesAlong& ioSkin, FacesAlong& ioOutwards, const gp_Vec& iOut,
                                        const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay, bool iMayGoOn) {
  return WedgesAtWall(iMaps, ioSkin, ioOutwards, iOut, iWalls, iWay, iMayGoOn).Make();
}
