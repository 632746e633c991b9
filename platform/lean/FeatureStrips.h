#pragma once

#include <IntCurvesFace_ShapeIntersector.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "lean/DraftSkins.h"

inline constexpr double Apart = 1e-3;  // from a face, for rays that start beside it

inline constexpr double Far = 1e6;  // as long as rays are

// How far strips go on below the walls, as a share of their height. Where the ground falls away they have to go further.
struct Reach {
  double Overrun;
  bool HasLeaningEnds = false;  // where strips can't end otherwise
  bool GoesToExit = false;      // of walls that curve away, beyond their border; if there is none nothing hangs
};

using Walls = std::vector<TopoDS_Face>;

// Whether a strip could hang from a place of a wall's border.
bool IsRimAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iRatio, const DraftWay& iWay);

// Whether another wall lies beyond an edge of a wall: nothing hangs there.
bool IsBetweenWalls(const TopoDS_Edge& iEdge, const TopoDS_Shape& iWall, const DraftSkins::Owners& iOwners,
                    const TopTools_MapOfShape& iAllWalls);

// Without a parting matter can be added only where the solid lies below a strip, also where that gets wider at its ends, and
// taken away only above what the wall stands on: over a hole it would leave a channel.
class RimGround {
 public:
  RimGround(const TopoDS_Shape& iSolid, const DraftWay& iWay, const TopoDS_Shape& iParting)
      : _Way(iWay), _Shape(iSolid), _HasParting(!iParting.IsNull()) {}
  bool IsBelow(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iRatio) {
    return _HasParting || (_Way.IsAdding() ? DepthAt(iEdge, iWall, iRatio) >= 0 : IsFoot(iEdge, iWall, iRatio));
  }
  // How far below, at the deeper end; negative where it isn't, 0 where nobody asks.
  double DepthAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iRatio) {
    if (_HasParting || !_Way.IsAdding()) return 0;
    const auto border = BorderAt(iEdge, iWall, iRatio);
    const auto lean = border ? _Way.LeanAt(border->Tangent, border->Normal) : std::nullopt;
    if (!lean) return -1;
    double depth = 0;
    for (const double side : {-1.1, 1.1}) {
      const gp_Vec way = lean->Ruling + border->Tangent * (side * _Way.Sine / _Way.Cosine);
      const double far = Measure({border->Point.Translated(lean->Normal * Apart), gp_Dir(way)}, Apart);
      if (far == Far) return -1;
      depth = std::max(depth, far);
    }
    return depth;
  }

 private:
  // Whether what lies below the rim sticks out from under the wall, and isn't the wall itself, which goes on beyond a hole.
  bool IsFoot(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iRatio) {
    const auto border = BorderAt(iEdge, iWall, iRatio);
    if (!border) return false;
    const auto measureBelow = [&](const gp_Vec& iBeside) {
      return Measure({border->Point.Translated(iBeside * Apart), gp_Dir(-_Way.Pull)}, 0);
    };
    const double outside = measureBelow(border->Normal + _Way.Pull), inside = measureBelow(-border->Normal - _Way.Pull);
    return outside < std::min(inside + 10 * Apart, Far);
  }

  // To the skin; Far where that isn't met.
  double Measure(const gp_Lin& iLine, double iLeast) {
    if (!std::exchange(_IsLoaded, true)) _Solid.Load(_Shape, 1e-6);
    _Solid.PerformNearest(iLine, iLeast, Far);
    return _Solid.IsDone() && _Solid.NbPnt() > 0 ? _Solid.WParameter(1) : Far;
  }

  const DraftWay& _Way;
  TopoDS_Shape _Shape;
  bool _HasParting, _IsLoaded = false;
  IntCurvesFace_ShapeIntersector _Solid;
};

// The strips of one feature: walls that hang together. Where a strip can't be made, its wall stays and the strips beside it end
// there.
class FeatureStrips {
 public:
  struct Strip {
    TopoDS_Face Face, Wall;
    TopoDS_Edge Rim;  // that it hangs from, or ends the strip of
  };

  // All walls of the solid are given, so that nothing hangs from an edge between two of them.
  FeatureStrips(const DraftWay& iWay, const DraftSkins::Owners& iOwners, const TopTools_MapOfShape& iAllWalls,
                const Walls& iWalls, const TopTools_MapOfShape& iLeft, const Reach& iReach);
  void LeaveOut(const TopoDS_Shape& iEdge);

  void Run();
  const std::vector<Strip>& GetStrips() const { return _Strips; }
  const TopTools_ListOfShape& GetFaces() const { return _Faces; }  // with the caps at their ends
  const std::vector<DraftSkins::Cap>& GetCaps() const { return _Caps; }

 private:
  std::vector<RimEdge> FindRim() const;

  // Where a hole or a notch interrupts a round rim, that goes on across it.
  void BridgeNotches(std::vector<RimEdge>& ioRim) const;
  bool IsBeside(const TopoDS_Face& iWall, const TopoDS_Face& iOther) const;

  // False when something had to be left out: then it begins anew.
  bool TryToHang();

  // A strip that takes matter from a wall which curves away comes out of it beyond the wall, on the same surface. The highest
  // place below a limit.
  double FindExit(const RimEdge& iRim, double iLimit);

  // Where strips can't meet.
  std::vector<RimChain> BreakChains(const std::vector<RimChain>& iChains) const;

  // The engine takes minutes for the cuts of such skins.
  static bool IsSlow(const TopoDS_Face& iStrip);

  // The walls whose strips touch the cell to blame, or all of the rim when nobody knows it. Of a rim below the wall's top, as
  // that of a hole, the edge alone: what hangs from above covers it.
  void LeaveOut(const RimChain& iChain, const TopoDS_Shape& iBlamed);

  const DraftWay& _Way;
  const DraftSkins::Owners& _Owners;
  const TopTools_MapOfShape& _AllWalls;
  const Walls& _Walls;
  const Reach& _Reach;
  TopTools_MapOfShape _Left, _LeftEdges, _Breaks;
  TopTools_DataMapOfShapeReal _Exits;
  bool _IsPart = false;  // strips hang from chosen edges alone
  std::vector<Strip> _Strips;
  std::vector<DraftSkins::Cap> _Caps;
  TopTools_ListOfShape _Faces;
};
