#include "lean/RoundWedges.h"

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <ElCLib.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Cylinder.hxx>
#include <gp_Lin.hxx>
#include <numbers>

#include "engine/EngineProgress.h"
#include "lean/DraftCells.h"
#include "lean/WedgeBlock.h"

std::optional<UprightRound> UprightRound::Find(const TopoDS_Face& iWall, const gp_Vec& iPull) {
  constexpr double upright = 1e-5;
  const Handle(Geom_Surface) plain = PlainSurfaceOf(iWall);
  const GeomAdaptor_Surface surface(plain);
  if (surface.GetType() != GeomAbs_Cylinder) return {};
  const gp_Ax1 axis = surface.Cylinder().Axis();
  if (!axis.IsParallel(gp_Ax1(gp_Pnt(), gp_Dir(iPull)), upright)) return {};
  const gp_Vec place(axis.Location().XYZ());
  UprightRound round{gp_Ax1(gp_Pnt((place - iPull * (place * iPull)).XYZ()), gp_Dir(iPull)), surface.Cylinder().Radius(), 1};
  const auto [point, normal] = PlaceWithin(iWall);
  if (round.OutAt(point) * normal < 0) round.Side = -1;
  return round;
}

bool UprightRound::IsSame(const UprightRound& iOther) const {
  constexpr double near = 1e-4;
  return Side == iOther.Side && std::abs(Radius - iOther.Radius) < near &&
         Axis.Location().Distance(iOther.Axis.Location()) < near;
}

gp_Vec UprightRound::OutAt(const gp_Pnt& iPoint) const {
  const gp_Vec up(Axis.Direction()), from(Axis.Location(), iPoint);
  return (from - up * (from * up)).Normalized() * Side;
}

double UprightRound::DistanceOf(const gp_Pnt& iPoint) const { return Side * (gp_Lin(Axis).Distance(iPoint) - Radius); }

namespace {

constexpr double Turn = 2 * std::numbers::pi;

class RoundWedges {
 public:
  RoundWedges(const FaceMaps& iMaps, FacesAlong& ioSkin, const UprightRound& iRound, const std::vector<TopoDS_Face>& iWalls,
              const DraftWay& iWay)
      : _Skin(ioSkin),
        _Round(iRound),
        _Walls(iWalls),
        _Way(iWay),
        _Slope(iWay.Sine / iWay.Cosine),
        _Floor(iWay.Floor.value_or(-1e300)),
        _Start(gp_Ax2(iRound.Axis.Location(), iRound.Axis.Direction()).XDirection()) {
    for (const TopoDS_Face& wall : iWalls) {
      _Area += AreaOf(wall);
      VisitEdges(wall, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : iMaps.OfEdge.FindFromKey(iEdge)) {
          AddBore(TopoDS::Face(next));
          AddTangent(TopoDS::Face(next));
        }
        const DraftWay::Span turns = TurnsOf(iEdge);
        if (turns.High - turns.Low < Beside / _Round.Radius) _Ends.push_back(turns.Low);
        for (const gp_Pnt& point : PointsOn(iEdge)) {
          _Height.Low = std::min(_Height.Low, _Way.Pull * gp_Vec(point.XYZ()));
          _Height.High = std::max(_Height.High, _Way.Pull * gp_Vec(point.XYZ()));
        }
      });
    }
  }

  std::vector<WallWedge> Make() {
    MeasureColumns();
    return _Way.IsAdding() ? MakeAdded() : MakeTaken();
  }

 private:
  // The one over the most of the wall first.
  std::vector<WallWedge> MakeAdded() {
    constexpr double least = 0.02;  // of the walls
    std::vector<WallWedge> wedges;
    if (IsCornerWithSlantingRim()) return wedges;  // slivers would come of it
    double open = 0, leaning = 0;
    for (const Column& column : _Columns) open += column.IsOpen ? WidthOfColumn() * (column.Rim - column.Ground) : 0;
    for (;;) {
      const Place place = FindPlace();
      if (place.Area < std::max(least * _Area, 0.1)) break;
      if (!IsNarrowCorner(place)) {
        leaning += place.Area;
        for (const WallWedge& wedge : MakeWedge(place)) wedges.push_back(wedge);
      }
      for (int k = place.First; k < place.First + place.Count; ++k) At(k).Leaning = std::max(At(k).Leaning, place.Top);
    }
    return 2 * leaning < open ? std::vector<WallWedge>() : wedges;
  }

  static constexpr int Count = 96;  // of columns
  static constexpr double Beside = 1e-3;
  static constexpr double Overlap = 0.2;  // with the wall, as at flat ones
  static constexpr double Within = 0.01;  // the ground

  // Across the wall, where it ends.
  struct Bore {
    gp_Lin Axis;
    double Radius;
    gp_Vec Way;  // out of the wall
    bool IsSame(const Bore& iOther) const {
      constexpr double near = 1e-3;
      return std::abs(Radius - iOther.Radius) < near && (Way - iOther.Way).Magnitude() < near &&
             Axis.Distance(iOther.Axis.Location()) < near;
    }
  };
  // A plane beside the wall that leans already, as both do at a corner: where it touches the wall, and from what height.
  struct Tangent {
    double Turn, Foot;
    gp_Vec Out;
  };
  struct Column {
    bool IsOpen = false;
    double Rim = -1e300, Ground = 0, Leaning = -1e300;
    double Lowest = 0, Depth = 1e300;  // of the ground further out, and how far it sticks out
    double Lower = 0, Gap = 0;  // the wall's end, and how far that lies over the ground, with a bevel or a round between them
    bool EndsAtMouth = false, HasHoles = false;
  };
  struct Place {
    int First = 0, Count = 0;
    double Foot = 0, Top = 0, Area = 0, Gap = 0;
    bool EndsAtMouth = false, HasHoles = false;
  };

  Column& At(int iColumn) { return _Columns[iColumn % Count]; }
  const Column& At(int iColumn) const { return _Columns[iColumn % Count]; }
  double WidthOfColumn() const { return _Round.Radius * Turn / Count; }
  gp_Pnt PointAt(double iTurn, double iHeight, double iOut) const {
    const gp_Vec way = _Start.Rotated(_Round.Axis, iTurn);
    return _Round.Axis.Location().Translated(way * (_Round.Radius + _Round.Side * iOut) + _Way.Pull * iHeight);
  }

  double TurnOf(const gp_Pnt& iPoint) const {
    return _Start.AngleWithRef(_Round.OutAt(iPoint) * _Round.Side, gp_Vec(_Round.Axis.Direction()));
  }
  DraftWay::Span TurnsOf(const TopoDS_Edge& iEdge) const {
    DraftWay::Span turns;
    for (const gp_Pnt& point : PointsOn(iEdge)) {
      turns.Low = std::min(turns.Low, TurnOf(point));
      turns.High = std::max(turns.High, TurnOf(point));
    }
    return turns;
  }

  void AddBore(const TopoDS_Face& iFace) {
    const GeomAdaptor_Surface surface(PlainSurfaceOf(iFace));
    if (surface.GetType() != GeomAbs_Cylinder || surface.Cylinder().Axis().IsParallel(_Round.Axis, 0.1)) return;
    const gp_Lin axis(surface.Cylinder().Axis());
    const auto [point, normal] = PlaceWithin(iFace);
    const gp_Pnt middle = ElCLib::Value(ElCLib::Parameter(axis, point), axis);
    if (normal * gp_Vec(middle, point) > 0) return;  // a pin
    const double nearest = ElCLib::Parameter(axis, _Round.Axis.Location());
    for (const double side : {1, -1}) {  // of the round's axis, on which it lies
      double farthest = 0;
      VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
        for (const gp_Pnt& each : PointsOn(iEdge))
          farthest = std::max(farthest, side * (ElCLib::Parameter(axis, each) - nearest));
      });
      const Bore bore{axis, surface.Cylinder().Radius(), gp_Vec(axis.Direction()) * (side * _Round.Side)};
      if (farthest > _Round.Radius / 2 && std::ranges::none_of(_Bores, [&](const Bore& iOther) { return iOther.IsSame(bore); }))
        _Bores.push_back(bore);
    }
  }

  void AddTangent(const TopoDS_Face& iFace) {
    if (GeomAdaptor_Surface(PlainSurfaceOf(iFace)).GetType() != GeomAbs_Plane) return;
    const auto [point, normal] = PlaceWithin(iFace);
    const double rise = normal * _Way.Pull;
    if (std::abs(rise - _Way.Sine) > LeastRise) return;
    const gp_Vec out = (normal - _Way.Pull * rise).Normalized();
    const gp_Pnt touching = _Round.Axis.Location().Translated(out * (_Round.Side * _Round.Radius));
    _Tangents.push_back({TurnOf(touching), gp_Vec(touching, point) * normal / rise, out});
  }

  void MeasureColumns() {
    for (int k = 0; k < Count; ++k) _Columns.push_back(MeasureColumn(Turn * (k + 0.5) / Count));
  }
  Column MeasureColumn(double iTurn) const {
    Column column;
    const std::vector<double> behind = FindHeights(iTurn, -Beside), before = FindHeights(iTurn, Beside);
    if (behind.size() % 2 != 0 || before.size() % 2 != 0) return column;
    // The highest matter of the wall that has nothing beside it.
    for (std::size_t k = 0; k < behind.size(); k += 2)
      if (behind[k] < _Height.High + Beside && behind[k] > _Height.Low + Beside) {
        column.Rim = behind[k];
        column.Lower = behind.back();
        column.HasHoles = k + 2 < behind.size() && behind[k + 2] > std::max(_Height.Low, _Floor);
        break;
      }
    if (column.Rim < _Height.Low || (!before.empty() && before[0] > column.Rim + Beside)) return column;
    if (before.empty() && !_Way.Floor) return column;
    column.Ground = std::max(before.empty() ? _Floor : before[0], _Floor);
    column.IsOpen = column.Rim > _Floor;
    // As beside a wall that leans, up to which a wedge goes on. One that has lost matter lies lower in front than behind.
    if (column.Rim < column.Ground + Beside + (_Way.IsAdding() ? 0 : 2 * Beside / _Slope)) {
      column.Ground = column.Lowest = column.Rim;
      return column;
    }
    MeasureGround(iTurn, column);
    if (const double low = column.Lower - column.Ground; low > Beside) {
      const double gap = low + 2 * std::sqrt(low * Beside);  // a round begins a little higher than the place looked at
      const bool isFilled = gap < _Round.Radius && _Skin.IsInMatter(PointAt(iTurn, column.Ground + Beside, -gap)) &&
                            _Skin.IsInMatter(PointAt(iTurn, column.Ground + low / 2, low / 2 - gap));
      column.Gap = isFilled ? gap : 0;
      column.EndsAtMouth = !isFilled;
    }
    return column;
  }
  // Of all skins, the highest first. Beside one that goes on smoothly from the wall a line may miss that.
  std::vector<double> FindHeights(double iTurn, double iOut) const {
    std::vector<double> heights;
    for (const double more : {1, 3, 10})
      if (heights = _Skin.FindPlaces(PointAt(iTurn, 0, more * iOut)); heights.size() % 2 == 0) break;
    return heights;
  }
  // How far the ground sticks out, and how low it gets until there.
  void MeasureGround(double iTurn, Column& ioColumn) const {
    constexpr int steps = 8;
    ioColumn.Lowest = ioColumn.Ground;
    if (ioColumn.Ground < _Floor + Beside) return;
    const double step = _Slope * (ioColumn.Rim - ioColumn.Ground) / steps;
    for (int k = 1; k <= steps; ++k) {
      const std::vector<double> heights = _Skin.FindPlaces(PointAt(iTurn, 0, step * k));
      if (heights.empty() && !_Way.Floor) {
        ioColumn.Depth = step * (k - 1);
        return;
      }
      ioColumn.Lowest = std::min(ioColumn.Lowest, std::max(heights.empty() ? _Floor : heights[0], _Floor));
    }
  }

  Place FindPlace() const {
    constexpr double same = 0.01;
    std::vector<double> tops;
    const auto reachOf = [this](const Column& iColumn) {
      return std::min(iColumn.Rim, iColumn.Lowest - Within + iColumn.Depth / _Slope);
    };
    for (const Column& column : _Columns)
      if (column.IsOpen) tops.push_back(reachOf(column));
    std::ranges::sort(tops);
    tops.erase(std::unique(tops.begin(), tops.end(), [](double iOne, double iNext) { return iNext - iOne < same; }), tops.end());
    Place best;
    for (const double top : tops) {
      const auto reaches = [&](const Column& iColumn) { return iColumn.IsOpen && reachOf(iColumn) > top - Beside; };
      int start = 0;
      while (start < Count && reaches(At(start))) ++start;
      for (int k = start; k < start + Count;) {  // from a column that ends a row
        if (start < Count && !reaches(At(k))) {
          ++k;
          continue;
        }
        Place place{k, 0, 1e300, top, 0};
        double lowest = 1e300;  // where there is matter below the wedge, or the wall ends in the air
        for (; k < start + Count && reaches(At(k)); ++k, ++place.Count) {
          place.Area += WidthOfColumn() * std::max(0., top - std::max(At(k).Ground, At(k).Leaning));
          const double foot = std::max(At(k).Lowest - Within, _Floor);
          place.Foot = std::min(place.Foot, foot);
          lowest = std::min(lowest, At(k).EndsAtMouth ? At(k).Lower : foot);
          place.Gap = std::max(place.Gap, At(k).Gap);
          place.EndsAtMouth = place.EndsAtMouth || At(k).EndsAtMouth;
          place.HasHoles = place.HasHoles || At(k).HasHoles || At(k).EndsAtMouth;
        }
        if (place.EndsAtMouth) place.Foot = std::max(place.Foot, lowest);
        if (place.Area > best.Area) best = place;
      }
    }
    return best;
  }

  // All of the wall leans from the highest ground at its foot, or none of it. At a corner it goes on from the planes beside it.
  std::vector<WallWedge> MakeTaken() const {
    constexpr double least = 0.5;  // so much of the wall lies over that
    constexpr double highest = 2;  // what is taken, in heights of the wall
    double foot = -1e300, wall = 0, leaning = 0;
    for (int k = 0; k < Count; ++k) {
      if (!IsWall(_Columns[k])) continue;
      foot = std::max(foot, std::max(_Columns[k].Ground, _Columns[k].Lower));
    }
    for (const Column& column : _Columns) {
      if (!IsWall(column)) continue;
      wall += column.Rim - std::max(column.Ground, column.Lower);
      leaning += std::max(0., column.Rim - foot);
    }
    if (leaning == 0 || leaning < least * wall) return {};
    const std::optional<Corner> corner = FindCorner(foot);
    const double aside = corner ? corner->Aside.Magnitude() : 0, top = FindTop(foot, aside), depth = _Slope * (top - foot);
    if (top - foot > highest * (_Height.High - foot)) return {};
    int walls = 0, thick = 0;
    for (int k = 0; k < Count; ++k) {
      const double turn = Turn * (k + 0.5) / Count;
      if (IsWall(_Columns[k])) {
        ++walls;
        thick += HasMatterBehind(turn, foot, _Columns[k].Rim);
      } else if (!(corner && corner->IsBeyond(turn)) && HasMatterWithin(turn, foot, top)) {
        return {};
      }
    }
    if (2 * thick < walls) return {};  // at its ends a wall may well get thin
    // Round a hole what is taken may as well go on to the axis.
    BRepBuilderAPI_MakePolygon section;
    const double first = corner ? corner->First : 0, beyond = _Round.Side < 0 && !corner ? _Round.Radius : Overlap + aside;
    section.Add(PointAt(first, foot, 0));
    section.Add(PointAt(first, top, -depth));
    section.Add(PointAt(first, top, beyond));
    section.Add(PointAt(first, foot, beyond));
    section.Close();
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(section.Wire(), true).Face();
    if (!corner) return {WedgeOf(BRepPrimAPI_MakeRevol(face, _Round.Axis).Shape(), {})};
    gp_Trsf shift;
    shift.SetTranslation(corner->Aside);
    return {WedgeOf(BRepPrimAPI_MakeRevol(face, _Round.Axis, corner->Width).Shape().Moved(shift), {})};
  }
  struct Corner {
    double First, Width;
    gp_Vec Aside;  // to where it touches both
    bool IsBeyond(double iTurn) const { return std::fmod(iTurn - First + 2 * Turn, Turn) > Width; }
  };
  // Between two planes that the leaning wall touches, too.
  std::optional<Corner> FindCorner(double iFoot) const {
    constexpr double least = 0.01;
    for (const Tangent& first : _Tangents)
      for (const Tangent& last : _Tangents) {
        const double width = std::fmod(last.Turn - first.Turn + Turn, Turn);
        if (std::sin(width) < least || std::max(std::abs(first.Foot - iFoot), std::abs(last.Foot - iFoot)) > _Height.High - iFoot)
          continue;
        Corner corner{first.Turn, width, {}};
        bool isWhole = true;
        for (int k = 0; k < Count; ++k) isWhole = isWhole && !(IsWall(_Columns[k]) && corner.IsBeyond(Turn * (k + 0.5) / Count));
        if (!isWhole) continue;
        corner.Aside = CombineWays(first.Out, _Slope * (first.Foot - iFoot), last.Out, _Slope * (last.Foot - iFoot));
        return corner;
      }
    return {};
  }
  static bool IsWall(const Column& iColumn) { return iColumn.IsOpen && iColumn.Rim > iColumn.Ground + Beside; }
  // Where a rim slants there is more over it, so that a leaning wall goes on higher up.
  double FindTop(double iFoot, double iAside) const {
    constexpr int steps = 6;
    double top = _Height.High;
    for (int step = 0; step < steps; ++step) {
      const double before = top;
      for (int k = 0; k < Count; ++k)
        if (IsWall(_Columns[k]))
          if (const std::vector<double> heights =
                  _Skin.FindPlaces(PointAt(Turn * (k + 0.5) / Count, 0, -_Slope * (before - iFoot) - iAside - Beside));
              !heights.empty())
            top = std::max(top, heights[0]);
      if (top < before + Beside) break;
    }
    return top + Overlap;
  }
  // Twice as much as is taken.
  bool HasMatterBehind(double iTurn, double iFoot, double iRim) const {
    constexpr int steps = 4;
    for (int k = 1; k <= steps; ++k) {
      const double rise = (iRim - iFoot) * k / steps - Beside;
      if (rise > 0 && !_Skin.IsInMatter(PointAt(iTurn, iFoot + rise, -2 * _Slope * rise))) return false;
    }
    return true;
  }

  // Where the wall is parted, nothing else may be taken.
  bool HasMatterWithin(double iTurn, double iFoot, double iTop) const {
    constexpr int steps = 4;
    for (int k = 1; k <= steps; ++k) {
      const double rise = (iTop - iFoot) * k / steps - Beside;
      for (const double out : {Overlap, _Round.Radius / 2})
        if (_Skin.IsInMatter(PointAt(iTurn, iFoot + rise, out)) && (_Round.Side < 0 || out == Overlap)) return true;
    }
    return false;
  }

  bool IsCornerWithSlantingRim() const {
    constexpr double most = 0.04;  // of the wall's height
    int walls = 0;
    double low = 1e300, high = -1e300;
    for (const Column& column : _Columns) {
      if (!IsWall(column)) continue;
      ++walls;
      low = std::min(low, column.Rim);
      high = std::max(high, column.Rim);
    }
    return 2 * walls < Count && high - low > most * (_Height.High - _Height.Low);
  }
  // Whether a wedge at a corner would have upright sides that are large beside it, where the walls next to it don't lean.
  bool IsNarrowCorner(const Place& iPlace) const {
    constexpr double most = 0.1;
    if (2 * iPlace.Count >= Count) return false;
    const double height = iPlace.Top - iPlace.Foot, depth = _Slope * height, beside = Beside / _Round.Radius;
    double upright = 0;
    for (const double end : {FindEnd(iPlace, 0) - beside, FindEnd(iPlace, 1) + beside})
      if (!_Skin.IsInMatter(PointAt(end, iPlace.Foot + height / 2, depth / 4))) upright += depth * height / 2;
    return upright > most * iPlace.Area;
  }

  // A ring, or a part of one, that reaches into the wall.
  std::vector<WallWedge> MakeWedge(const Place& iPlace) const {
    constexpr double narrowest = 0.1;  // so much is left of a hole
    const double depth = _Slope * (iPlace.Top - iPlace.Foot);
    if (_Round.Side < 0 && _Round.Radius - depth < narrowest * _Round.Radius) return {};
    const bool goesRound = iPlace.Count == Count;
    const double first = goesRound ? 0 : FindEnd(iPlace, 0), last = goesRound ? Turn : FindEnd(iPlace, 1);
    BRepBuilderAPI_MakePolygon section;
    const double overlap = iPlace.HasHoles ? 0 : Overlap, gap = GapOf(iPlace);
    if (overlap > 0) section.Add(PointAt(first, iPlace.Top, -overlap));
    section.Add(PointAt(first, iPlace.Top, 0));
    section.Add(PointAt(first, iPlace.Foot, depth));
    section.Add(PointAt(first, iPlace.Foot, -std::max(overlap, gap)));
    if (gap > overlap && iPlace.Top - iPlace.Foot > 2 * gap) {  // below a bevel or a round at the wall's foot
      section.Add(PointAt(first, iPlace.Foot + gap, -gap));
      section.Add(PointAt(first, iPlace.Foot + gap, -overlap));
    }
    section.Close();
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(section.Wire(), true).Face();
    const TopoDS_Shape ring = goesRound ? BRepPrimAPI_MakeRevol(face, _Round.Axis).Shape()
                                        : BRepPrimAPI_MakeRevol(face, _Round.Axis, last - first).Shape();
    return iPlace.HasHoles ? WithoutMouths(ring, iPlace) : std::vector{WedgeOf(ring, iPlace)};
  }

  // Where the wall ends beside a place, or within matter that stands before it there.
  double FindEnd(const Place& iPlace, int iSide) const {
    constexpr double column = Turn / Count;
    constexpr int most = 8;
    const double way = iSide == 0 ? -column : column, depth = _Slope * (iPlace.Top - iPlace.Foot),
                 middle = (iPlace.Top + iPlace.Foot) / 2;
    double end = column * (iPlace.First + (iSide == 0 ? 0 : iPlace.Count));
    if (At(iSide == 0 ? iPlace.First + Count - 1 : iPlace.First + iPlace.Count).IsOpen) return end;
    for (const double other : _Ends)
      if (const double miss = std::remainder(other - end, Turn); std::abs(miss) < column) return end + miss;
    if (!_Skin.IsInMatter(PointAt(end + way, middle, Beside))) return end;
    for (int k = 1; k <= most; ++k)
      if (_Skin.IsInMatter(PointAt(end + way * k, middle, depth / 2)) &&
          _Skin.IsInMatter(PointAt(end + way * k, iPlace.Foot + Beside, depth)))
        return end + way * k;
    return end;
  }

  // Seen from some sides a mouth at the foot looks like a round.
  static double GapOf(const Place& iPlace) { return iPlace.EndsAtMouth ? 0 : iPlace.Gap; }

  // Bores and slots that end in the wall go on to where that leans.
  std::vector<WallWedge> WithoutMouths(const TopoDS_Shape& iRing, const Place& iPlace) const {
    const double depth = _Slope * (iPlace.Top - iPlace.Foot) + Overlap;
    TopTools_ListOfShape ring, mouths;
    ring.Append(iRing);
    std::vector<const Bore*> open;  // they go on beyond the wall
    for (const Bore& bore : _Bores) open.push_back(&bore);
    for (const TopoDS_Shape& part : FindMouths(iPlace)) {
      const Bore* const bore = FindBoreAt(TopoDS::Face(part));
      std::erase(open, bore);
      const gp_Vec way = bore ? bore->Way : _Round.OutAt(PlaceWithin(TopoDS::Face(part)).first);
      gp_Trsf back;
      back.SetTranslation(-way * (2 * Overlap));
      mouths.Append(BRepPrimAPI_MakePrism(part.Moved(back), way * (2 * depth + 3 * Overlap)).Shape());
    }
    for (const Bore* const bore : open)
      if (EndsInWall(*bore)) mouths.Append(Prolong(*bore, depth));
    if (mouths.IsEmpty()) return {WedgeOf(iRing, iPlace)};
    BRepAlgoAPI_Cut cut;
    cut.SetArguments(ring);
    cut.SetTools(mouths);
    cut.Build(EngineProgress());
    std::vector<WallWedge> pieces;
    if (!cut.IsDone() || cut.HasErrors()) return pieces;
    TopTools_MapOfShape sides;
    for (const TopoDS_Shape& mouth : mouths)
      for (TopExp_Explorer face(mouth, TopAbs_FACE); face.More(); face.Next()) {
        sides.Add(face.Current());
        for (const TopoDS_Shape& image : cut.Modified(face.Current())) sides.Add(image);
      }
    for (TopExp_Explorer piece(cut.Shape(), TopAbs_SOLID); piece.More(); piece.Next()) {
      WallWedge& wedge = pieces.emplace_back(WedgeOf(piece.Current(), iPlace));
      for (TopExp_Explorer face(piece.Current(), TopAbs_FACE); face.More(); face.Next())
        if (sides.Contains(face.Current())) wedge.Mouths.Add(face.Current());
    }
    return pieces;
  }
  WallWedge WedgeOf(const TopoDS_Shape& iBody, const Place& iPlace) const {
    return {iBody, _Walls[0], false, iPlace.EndsAtMouth ? std::max(_Floor, iPlace.Foot) : _Floor};
  }
  const Bore* FindBoreAt(const TopoDS_Face& iMouth) const {
    constexpr double near = 1e-3, most = 0.5;
    std::vector<gp_Pnt> border;
    VisitEdges(iMouth, [&](const TopoDS_Edge& iEdge) {
      for (const gp_Pnt& point : PointsOn(iEdge)) border.push_back(point);
    });
    const auto bore = std::ranges::find_if(_Bores, [&](const Bore& iBore) {
      return std::ranges::count_if(border, [&](const gp_Pnt& iPoint) {
               return std::abs(iBore.Axis.Distance(iPoint) - iBore.Radius) < near;
             }) > most * std::size(border);
    });
    return bore == _Bores.end() ? nullptr : &*bore;
  }
  // A round at a border, which has matter at its axis, doesn't.
  bool EndsInWall(const Bore& iBore) const {
    const gp_Pnt nearest = ElCLib::Value(ElCLib::Parameter(iBore.Axis, _Round.Axis.Location()), iBore.Axis);
    const double aside = gp_Lin(_Round.Axis).Distance(nearest);
    if (aside >= _Round.Radius) return false;
    const double far = std::sqrt(_Round.Radius * _Round.Radius - aside * aside);
    return !_Skin.IsInMatter(nearest.Translated(iBore.Way * (_Round.Side * far - Overlap)));
  }
  // From within the matter to where the wall may lean.
  TopoDS_Shape Prolong(const Bore& iBore, double iDepth) const {
    const gp_Pnt nearest = ElCLib::Value(ElCLib::Parameter(iBore.Axis, _Round.Axis.Location()), iBore.Axis);
    // Towards a hole it ends at the hole's axis, else it begins at that of the boss.
    const double length = 2 * (_Round.Radius + iDepth);
    const gp_Pnt start = _Round.Side < 0 ? nearest.Translated(-iBore.Way * length) : nearest;
    return BRepPrimAPI_MakeCylinder(gp_Ax2(start, gp_Dir(iBore.Way)), iBore.Radius, length).Shape();
  }
  // The parts of the cylinder that have no matter behind them.
  TopTools_ListOfShape FindMouths(const Place& iPlace) const {
    const gp_Ax3 axes(_Round.Axis.Location(), _Round.Axis.Direction(), gp_Dir(_Start));
    const double first = Turn * iPlace.First / Count;
    TopTools_ListOfShape whole, borders;
    whole.Append(BRepBuilderAPI_MakeFace(gp_Cylinder(axes, _Round.Radius), first, first + Turn * iPlace.Count / Count,
                                         iPlace.Foot, iPlace.Top)
                     .Face());
    for (const TopoDS_Face& wall : _Walls) VisitEdges(wall, [&](const TopoDS_Edge& iEdge) { borders.Append(iEdge); });
    return FindParts(whole, borders, [&](const gp_Pnt& iPoint) {
      const gp_Vec back = -_Round.OutAt(iPoint);
      return !_Skin.IsInMatter(iPoint.Translated(back * Beside)) &&
             !_Skin.IsInMatter(iPoint.Translated(back * std::max(Beside, GapOf(iPlace))));
    });
  }

  FacesAlong& _Skin;
  const UprightRound& _Round;
  const std::vector<TopoDS_Face>& _Walls;
  const DraftWay& _Way;
  const double _Slope, _Floor;
  const gp_Vec _Start;
  double _Area = 0;
  DraftWay::Span _Height;
  std::vector<double> _Ends;  // of the walls, where these have upright borders
  std::vector<Column> _Columns;
  std::vector<Bore> _Bores;
  std::vector<Tangent> _Tangents;
};

}  // namespace

std::vector<WallWedge> FindRoundWedges(const FaceMaps& iMaps, FacesAlong& ioSkin, const UprightRound& iRound,
                                       const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay) {
  return RoundWedges(iMaps, ioSkin, iRound, iWalls, iWay).Make();
}
