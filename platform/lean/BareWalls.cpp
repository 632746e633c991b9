/*
 * Gives walls of a solid new surfaces although features stand on them or are sunk into them. The
 * features are taken away first, the caller's mover moves the bare walls, and the features then
 * come back level by level, each as a body that is added or cut. FeatureFinder gathers them from
 * the borders where they begin, and BareWalls does the rest, with one map of images that every
 * step carries on from the old solid to the current one. The order matters, since a feature can
 * only return once the one that it stands on is there. A result with a null shape tells that the
 * way didn't work.
 */
#include "lean/BareWalls.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepBndLib.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepTools.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/DraftStrip.h"
#include "lean/DraftedBody.h"
#include "lean/FeatureStrips.h"
#include "lean/MouldSkin.h"
#include "lean/NearCombination.h"
#include "lean/WedgeBlock.h"
#include "offset/MovedSheet.h"

namespace {

// What stands on faces or is sunk into them. Its faces hang together without passing an inner border, and begin at mouths: whole
// inner borders of their hosts. Those may belong to other features, as the top of a boss with a bore does. A feature may also
// hang over an edge of its host: then its mouth goes on along that edge.
struct WallFeature {
  // An inner border is the host's own wire. Over an edge, AddMouthOver puts the wire together from
  // edges of the host and of the neighbour, so that it isn't among the host's wires.
  struct Mouth {
    TopoDS_Face Host;
    TopoDS_Wire Border;
    TopoDS_Face Beside = {};  // where the feature hangs over an edge: the host's neighbour there, which its border follows
  };
  std::vector<TopoDS_Shape> Faces;
  std::vector<Mouth> Mouths;
  int Level = 0;  // above those of its hosts
};

// The side turns the normals of a reversed face round. The middle of the parameter range is where
// searches for the foot of a point begin.
MovedSheet SheetOf(const TopoDS_Face& iFace) {
  MovedSheet sheet;
  sheet.Side = iFace.Orientation() == TopAbs_REVERSED ? -1 : 1;
  sheet.Set(BRep_Tool::Surface(iFace));
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  sheet.Middle = box.At(0.5, 0.5);
  return sheet;
}

// The space between a wall and its new place.
class WallWay {
 public:
  explicit WallWay(const NewSurface& iWall) : _Face(TopoDS::Face(iWall.Face)), _Old(SheetOf(_Face)) { _New.Set(iWall.Surface); }
  const TopoDS_Face& GetFace() const { return _Face; }
  bool Contains(const gp_Pnt& iPoint) const {
    const auto [before, now] = FindFeet(iPoint);
    const gp_XYZ point = iPoint.XYZ();
    // The new surface may have its normal the other way round, so the second distance takes the
    // sign that makes both count in the same sense.
    const double ahead = (point - before.Point) * before.Normal,
                 aheadOfNew = (point - now.Point) * now.Normal * (now.Normal * before.Normal > 0 ? 1 : -1);
    // The point lies between the two if it isn't clearly ahead of both or behind both. With a wall
    // that goes from 0 to 2, a point at 1 has 1 and -1 and lies within, and one at 3 has 3 and 1
    // and doesn't. Points on either surface count as within.
    return std::min(ahead, aheadOfNew) < Touching && std::max(ahead, aheadOfNew) > -Touching;
  }
  // How far it is to the new place.
  double LengthAlong(const gp_Pnt& iPoint, const gp_Vec& iWay) const {
    constexpr double steepest = 1e-3;
    const MovedSheet::Foot foot = FindFeet(iPoint).second;
    // The distance along the normal, divided by the cosine between normal and way: with the new
    // place 2 ahead and a way that leans by 60 degrees this gives 2 / 0.5 = 4. The way must be a
    // unit vector. The result is negative where the new place lies behind, and 0 where the way
    // runs nearly along the surface.
    const double ahead = iWay.XYZ() * foot.Normal;
    return std::abs(ahead) < steepest ? 0 : (foot.Point - iPoint.XYZ()) * foot.Normal / ahead;
  }

 private:
  std::pair<MovedSheet::Foot, MovedSheet::Foot> FindFeet(const gp_Pnt& iPoint) const {
    gp_XY place = _Old.Middle, newPlace = _New.Middle;
    return {_Old.FindFoot(iPoint.XYZ(), place), _New.FindFoot(iPoint.XYZ(), newPlace)};
  }
  // Must stay before the sheets, as the old one is made from it during construction.
  TopoDS_Face _Face;
  MovedSheet _Old, _New;
};

class FeatureFinder {
 public:
  // Mouths are collected on all faces, not on walls alone, since features may begin on the faces
  // of other features. The maps and ways are kept by reference and must outlive the finder.
  FeatureFinder(const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls, const std::vector<WallWay>& iWays)
      : _Maps(iMaps), _Ways(iWays) {
    for (const NewSurface& wall : iWalls) _Walls.Bind(wall.Face, wall.Surface);
    for (int face = 1; face <= iMaps.Faces.Extent(); ++face) CollectMouths(TopoDS::Face(iMaps.Faces(face)));
    for (const NewSurface& wall : iWalls) CollectMouthsOverEdges(TopoDS::Face(wall.Face));
  }

  // With all that begins on their own faces.
  std::vector<WallFeature> Run() {
    // A search starts at mouths on walls, over edges, or on faces whose features a moving wall
    // runs into. Mouths further up are reached from there. Where an earlier search has already
    // taken the faces behind a mouth, nothing new comes back.
    std::vector<WallFeature> features;
    for (const WallFeature::Mouth& mouth : _Mouths)
      if (_Walls.IsBound(mouth.Host) || !mouth.Beside.IsNull() || IsPassed(mouth)) {
        const std::vector<WallFeature> found = FindBehind(mouth);
        features.insert(features.end(), found.begin(), found.end());
      }
    SetLevels(features);
    return features;
  }

 private:
  void CollectMouths(const TopoDS_Face& iFace) {
    if (iFace.NbChildren() < 2) return;
    const TopoDS_Wire outer = OuterWireOf(iFace);
    // The wires are taken from the forward face, so that their sense doesn't depend on the face's
    // orientation. MakeBody relies on this when it reverses them for its caps.
    for (TopoDS_Iterator wire(iFace.Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) {
      if (wire.Value().IsSame(outer)) continue;
      AddMouth({iFace, TopoDS::Wire(wire.Value())});
    }
  }

  // Of features that stand on a flat neighbour of a wall, or on the wall itself, and hang over the edge between the two.
  void CollectMouthsOverEdges(const TopoDS_Face& iWall) {
    // A neighbour may share several edges with the wall, but is looked at once. Both directions
    // are tried, because either of the two may be the host.
    TopTools_MapOfShape neighbours;
    VisitEdges(iWall, [&](const TopoDS_Edge& iEdge) {
      if (const TopoDS_Shape next = FindBeyond(iEdge, iWall); !next.IsNull() && neighbours.Add(next)) {
        CollectMouthsAlong(iWall, TopoDS::Face(next));
        CollectMouthsAlong(TopoDS::Face(next), iWall);
      }
    });
  }
  // Null where the edge has no other face, as at the seam of a cylinder.
  TopoDS_Shape FindBeyond(const TopoDS_Shape& iEdge, const TopoDS_Shape& iFace) const {
    for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
      if (!next.IsSame(iFace)) return next;
    return {};
  }
  // The explorer follows the wire from edge to edge, whereas a plain iterator gives the order of
  // storage. The searches for bridges step from one index to the next and need them connected.
  static std::vector<TopoDS_Edge> OuterEdgesOf(const TopoDS_Face& iFace) {
    std::vector<TopoDS_Edge> edges;
    const TopoDS_Face face = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
    for (BRepTools_WireExplorer edge(OuterWireOf(face), face); edge.More(); edge.Next()) edges.push_back(edge.Current());
    return edges;
  }
  // The host ends at its neighbour on both sides of the feature. Between those places the neighbour's border lies on the host's
  // plane.
  void CollectMouthsAlong(const TopoDS_Face& iBeside, const TopoDS_Face& iHost) {
    const GeomAdaptor_Surface surface(BRep_Tool::Surface(iHost));
    if (surface.GetType() != GeomAbs_Plane) return;
    const auto liesOnHost = [&](const TopoDS_Edge& iEdge) {
      return std::ranges::all_of(PointsOn(iEdge),
                                 [&](const gp_Pnt& iPoint) { return surface.Plane().Distance(iPoint) < Touching; });
    };
    const std::vector<TopoDS_Edge> own = OuterEdgesOf(iBeside), hosts = OuterEdgesOf(iHost);
    const auto isShared = [&](const TopoDS_Edge& iEdge) { return FindBeyond(iEdge, iBeside).IsSame(iHost); };
    const auto isKnown = [&](const TopoDS_Edge& iEdge) {  // from the other wall, if both are
      const std::vector<std::size_t>* const mouths = _MouthsOfEdge.Seek(iEdge);
      return mouths && std::ranges::any_of(*mouths, [&](std::size_t iMouth) {
               return _Mouths[iMouth].Host.IsSame(iHost) && _Mouths[iMouth].Beside.IsSame(iBeside);
             });
    };
    // A bridge is a run of the neighbour's edges that aren't shared with the host, but lie on its
    // plane between two shared ones. With edges S, a, b, S, c, where S is shared and c leaves the
    // plane, the run starts at a, takes b and ends at the second S. At c it stays empty and is
    // skipped. Indices wrap round, since the run may pass the start of the wire.
    for (std::size_t first = 0; first < own.size(); ++first) {
      if (isShared(own[first]) || !isShared(own[(first + own.size() - 1) % own.size()])) continue;
      std::vector<TopoDS_Edge> bridge;
      for (std::size_t k = first; bridge.size() < own.size() && !isShared(own[k]) && liesOnHost(own[k]); k = (k + 1) % own.size())
        bridge.push_back(own[k]);
      if (bridge.empty() || isKnown(bridge.front()) || !isShared(own[(first + bridge.size()) % own.size()])) continue;
      AddMouthOver(bridge, hosts, iHost, iBeside);
    }
  }
  void AddMouthOver(const std::vector<TopoDS_Edge>& iBridge, const std::vector<TopoDS_Edge>& iHosts, const TopoDS_Face& iHost,
                    const TopoDS_Face& iBeside) {
    const auto cornerOf = [](const TopoDS_Edge& iEdge, bool iIsEnd) {
      return iIsEnd ? TopExp::LastVertex(iEdge, true) : TopExp::FirstVertex(iEdge, true);
    };
    // The host's border runs there from one end of the bridge to the other.
    const TopoDS_Vertex ends[] = {cornerOf(iBridge.front(), false), cornerOf(iBridge.back(), true)};
    // The host's border may run along the bridge or against it, so both ends are tried as its
    // start.
    for (const int start : {0, 1}) {
      const auto first = std::ranges::find_if(iHosts, [&](const TopoDS_Edge& iEdge) {
        return cornerOf(iEdge, false).IsSame(ends[start]) && !FindBeyond(iEdge, iHost).IsSame(iBeside);
      });
      if (first == iHosts.end()) continue;
      const BRep_Builder make;
      TopoDS_Wire border;
      make.MakeWire(border);
      std::size_t k = first - iHosts.begin(), count = 0;
      for (bool isLast = false; !isLast && count < iHosts.size(); k = (k + 1) % iHosts.size(), ++count) {
        // An edge shared with the neighbour before the other end is reached means that the host's
        // border doesn't go round a single feature there, and no mouth is made.
        if (FindBeyond(iHosts[k], iHost).IsSame(iBeside)) return;
        make.Add(border, iHosts[k]);
        isLast = cornerOf(iHosts[k], true).IsSame(ends[1 - start]);
      }
      // The bridge must close the loop. If the host's edges began at its first corner, they run
      // the same way as it does, and it goes back reversed. If they began at its last corner, it
      // already leads back.
      for (const TopoDS_Edge& edge : iBridge) make.Add(border, start == 0 ? edge.Reversed() : TopoDS_Shape(edge));
      border.Closed(true);
      AddMouth({iHost, border, iBeside});
      return;
    }
  }
  void AddMouth(const WallFeature::Mouth& iMouth) {
    // The edges keep indices, which stay valid while the list of mouths grows. One edge may belong
    // to several mouths.
    _Mouths.push_back(iMouth);
    VisitEdges(iMouth.Border, [&](const TopoDS_Edge& iEdge) {
      if (!_MouthsOfEdge.IsBound(iEdge)) _MouthsOfEdge.Bind(iEdge, {});
      _MouthsOfEdge.ChangeFind(iEdge).push_back(_Mouths.size() - 1);
    });
  }

  // By a wall beside its host.
  bool IsPassed(const WallFeature::Mouth& iMouth) const {
    return std::ranges::any_of(_Ways, [&](const WallWay& iWall) {
      bool isBeside = false, isPassed = false;
      VisitEdges(iWall.GetFace(), [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) isBeside = isBeside || next.IsSame(iMouth.Host);
      });
      if (isBeside)
        VisitEdges(iMouth.Border, [&](const TopoDS_Edge& iEdge) {
          isPassed =
              isPassed || std::ranges::any_of(PointsOn(iEdge), [&](const gp_Pnt& iPoint) { return iWall.Contains(iPoint); });
        });
      return isPassed;
    });
  }

  // What the host passes on its way, or covers, has got its surface.
  bool IsOtherWall(const TopoDS_Shape& iFace, const WallFeature::Mouth& iMouth) const {
    // Surfaces are compared as handles, so a face counts as one with its host only where both have
    // been given the very same surface object. A face without a new surface is no wall at all.
    const Handle(Geom_Surface)* const own = _Walls.Seek(iFace);
    return own && std::ranges::none_of(std::array{iMouth.Host, iMouth.Beside}, [&](const TopoDS_Face& iHost) {
             const Handle(Geom_Surface)* const hosts = iHost.IsNull() ? nullptr : _Walls.Seek(iHost);
             return hosts && *own == *hosts;
           });
  }

  // None where it reaches another wall, or is larger than its host: then that rather stands on it.
  std::vector<WallFeature> FindBehind(const WallFeature::Mouth& iMouth) {
    // Spreads from the mouth over neighbouring faces and stops at edges of mouths. Mouths that
    // begin on a face of the feature go onto the stack and give features of their own. If any of
    // them is refused, all that was found from this mouth is dropped.
    std::vector<WallFeature> found;
    TopTools_MapOfShape own;
    const double most = SizeOf(iMouth.Host);
    std::vector<WallFeature::Mouth> open{iMouth};
    while (!open.empty()) {
      const WallFeature::Mouth mouth = open.back();
      open.pop_back();
      WallFeature feature;
      const auto add = [&](const TopoDS_Shape& iFace) {
        if (!_Done.Contains(iFace) && own.Add(iFace)) feature.Faces.push_back(iFace);
      };
      TopTools_MapOfShape mouths;
      VisitEdges(mouth.Border, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
          if (!next.IsSame(mouth.Host) && !next.IsSame(mouth.Beside)) add(next);
      });
      // The list grows while it is walked, hence the index, and the face is copied because a
      // growing vector may move its elements.
      for (std::size_t k = 0; k < feature.Faces.size(); ++k) {
        const TopoDS_Shape face = feature.Faces[k];
        if (IsOtherWall(face, iMouth) || SizeOf(face) > most) return {};
        VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
          const std::vector<std::size_t>* const ends = _MouthsOfEdge.Seek(iEdge);
          if (!ends) {
            for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) add(next);
            return;
          }
          // Seen from one of its faces, a mouth either begins on that face, so that another
          // feature starts there, or is one of this feature's own. The mouth that the search came
          // in by is met again here from within, and so is the far end of a through hole.
          for (const std::size_t end : *ends)
            if (mouths.Add(_Mouths[end].Border)) (_Mouths[end].Host.IsSame(face) ? open : feature.Mouths).push_back(_Mouths[end]);
        });
      }
      if (feature.Faces.empty()) continue;
      // What a wall covers only, such as countersinks, stays.
      const bool isPassed =
          std::ranges::any_of(feature.Faces, [this](const TopoDS_Shape& iFace) { return _Walls.IsBound(iFace); });
      // A hollow is refused if it also rises above its host, or if one of its own faces is a wall
      // to be moved. Features that are only raised may have such faces.
      for (const WallFeature::Mouth& each : feature.Mouths)
        if (const Sides sides = FindSides(feature, each.Host); sides.IsSunk && (sides.IsRaised || isPassed)) return {};
      found.push_back(feature);
    }
    // Only now, so that after a refusal the faces stay free for a search from another mouth.
    _Done.Unite(own);
    return found;
  }
  // It may be raised here and sunk there, as a boss over a pocket. Then it encloses nothing with its mouth.
  struct Sides {
    bool IsRaised = false, IsSunk = false;
  };
  // Measured at points on the edges, against the host's surface even beyond its border. Points of
  // the mouth itself lie on that surface, and the small threshold keeps them from counting as
  // either.
  static Sides FindSides(const WallFeature& iFeature, const TopoDS_Face& iHost) {
    constexpr double least = 1e-3;
    const MovedSheet sheet = SheetOf(iHost);
    Sides sides;
    for (const TopoDS_Shape& face : iFeature.Faces)
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        for (const gp_Pnt& point : PointsOn(iEdge)) {
          gp_XY place = sheet.Middle;
          const MovedSheet::Foot foot = sheet.FindFoot(point.XYZ(), place);
          const double ahead = (point.XYZ() - foot.Point) * foot.Normal;
          sides.IsRaised = sides.IsRaised || ahead > least;
          sides.IsSunk = sides.IsSunk || ahead < -least;
        }
      });
    return sides;
  }
  static void SetLevels(std::vector<WallFeature>& ioFeatures) {
    const auto levelOf = [&](const TopoDS_Shape& iFace) {
      for (const WallFeature& feature : ioFeatures)
        if (std::ranges::any_of(feature.Faces, [&](const TopoDS_Shape& iOwn) { return iOwn.IsSame(iFace); }))
          return feature.Level;
      return -1;
    };
    // Each turn carries levels at least one host further, and a chain can't be longer than there
    // are features. A boss on a wall keeps 0, as its host belongs to no feature and gives -1 + 1,
    // and a bore in the top of the boss gets 1.
    for (std::size_t turn = 0; turn < ioFeatures.size(); ++turn)
      for (WallFeature& feature : ioFeatures)
        for (const WallFeature::Mouth& mouth : feature.Mouths) feature.Level = std::max(feature.Level, levelOf(mouth.Host) + 1);
  }
  // The diagonal of the bounding box, about 5 for a flat face of 3 by 4. It's a rough measure that
  // serves to compare a face with its host.
  static double SizeOf(const TopoDS_Shape& iFace) {
    Bnd_Box box;
    BRepBndLib::Add(iFace, box);
    return std::sqrt(box.SquareExtent());
  }

  const FaceMaps& _Maps;
  const std::vector<WallWay>& _Ways;
  NCollection_DataMap<TopoDS_Shape, Handle(Geom_Surface), TopTools_ShapeMapHasher> _Walls;
  // Faces of the features accepted so far, which later searches leave alone.
  TopTools_MapOfShape _Done;
  std::vector<WallFeature::Mouth> _Mouths;
  NCollection_DataMap<TopoDS_Shape, std::vector<std::size_t>, TopTools_ShapeMapHasher> _MouthsOfEdge;
};

class BareWalls {
 public:
  // Finding the features is part of construction, so Run can count on them. The solid, the maps
  // and the walls are kept by reference and must live as long as this object.
  BareWalls(const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls, const gp_Vec& iPull)
      : _Solid(iSolid),
        _Maps(iMaps),
        _Walls(iWalls),
        _Pull(iPull),
        _Ways(iWalls.begin(), iWalls.end()),
        _Features(FeatureFinder(iMaps, iWalls, _Ways).Run()) {}

  Resurfaced Run(const WallMover& iMover) {
    if (_Features.empty() || !Move(iMover)) return WithoutShape();
    // Lower levels first: a bore in a boss can only be cut once the boss is back.
    for (int level = 0; level <= std::ranges::max(_Features, {}, &WallFeature::Level).Level; ++level)
      if (!BringBack(level)) return {};
    constexpr double mostLedges = 5e-3;  // of the walls: level faces that nobody has drawn must not catch the eye
    double area = 0;
    for (const NewSurface& wall : _Walls) area += AreaOf(wall.Face);
    // With walls of 10000 in all, ledges of up to 50 pass.
    if (_Ledges > mostLedges * area) return {};
    // The Euler number of a closed body changes when it loses or gains a through hole. A
    // difference therefore shows that a feature hasn't come back as it was.
    if (FindEulerNumber(_Shape) != FindEulerNumber(_Solid)) return {};
    JoinSides();
    return GetResult();
  }

 private:
  Resurfaced WithoutShape() const {
    // Tells the caller why the mover gave no shape. Without any features there was nothing to lay
    // bare, and this counts as far off too.
    Resurfaced failed;
    failed.HasWideSteps = _HasWideSteps;
    failed.AreFarOff = _Features.empty() || _AreFarOff;
    return failed;
  }

  static bool IsOf(const WallFeature& iFeature, const TopoDS_Shape& iFace) {
    return std::ranges::any_of(iFeature.Faces, [&](const TopoDS_Shape& iOwn) { return iOwn.IsSame(iFace); });
  }
  bool IsOfFeature(const TopoDS_Shape& iFace) const {
    return std::ranges::any_of(_Features, [&](const WallFeature& iFeature) { return IsOf(iFeature, iFace); });
  }

  // One edge begins at each corner, and one ends there.
  static bool IsRing(const TopoDS_Wire& iWire) {
    // Corners are taken with the sense of the edges, so an edge that runs the wrong way is noticed
    // as well as a gap or a fork.
    TopTools_MapOfShape starts, ends;
    for (TopoDS_Iterator each(iWire); each.More(); each.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(each.Value());
      if (!starts.Add(TopExp::FirstVertex(edge, true)) || !ends.Add(TopExp::LastVertex(edge, true))) return false;
    }
    return starts.IsEqual(ends);
  }

  // Without the features that hang over its edges: there the border runs straight on along the neighbour's.
  TopoDS_Wire FindBareBorder(const TopoDS_Face& iHost) const {
    const BRep_Builder make;
    // The edges of a mouth that the border has too go away, and its others, reversed, take their
    // place. If the border runs A, B, X, C, D and the feature takes B to X to C, the mouth closes
    // with a bridge from C to B. Reversed, that leads from B to C, and the ring is whole again.
    TopTools_MapOfShape own, gone;
    std::vector<TopoDS_Shape> bridges;
    const TopoDS_Wire outer = OuterWireOf(iHost);
    VisitEdges(outer, [&](const TopoDS_Edge& iEdge) { own.Add(iEdge); });
    for (const WallFeature& feature : _Features)
      for (const WallFeature::Mouth& mouth : feature.Mouths)
        if (mouth.Host.IsSame(iHost) && !mouth.Beside.IsNull())
          for (TopoDS_Iterator edge(mouth.Border); edge.More(); edge.Next()) {
            if (own.Contains(edge.Value()))
              gone.Add(edge.Value());
            else
              bridges.push_back(edge.Value().Reversed());
          }
    if (gone.IsEmpty()) return outer;
    TopoDS_Wire bare;
    make.MakeWire(bare);
    for (TopoDS_Iterator edge(outer); edge.More(); edge.Next())
      if (!gone.Contains(edge.Value())) make.Add(bare, edge.Value());
    for (const TopoDS_Shape& edge : bridges) make.Add(bare, edge);
    bare.Closed(true);
    // Two features over the same stretch would put in bridges that cross or repeat. The failure
    // ends the attempt in MoveBare, which then returns an empty result.
    if (!IsRing(bare)) throw Standard_Failure("features that hang over a border overlap there");
    return bare;
  }

  bool Move(const WallMover& iMover) {
    TopTools_MapOfShape patch, closed;
    const BRep_Builder make;
    TopoDS_Compound hosts;
    make.MakeCompound(hosts);
    // All faces of features must be in the patch before the hosts are built. By that the loop
    // below tells hosts that belong to a feature, which get a bare image for MakeBody but mustn't
    // return to the bare solid.
    for (const WallFeature& feature : _Features) {
      for (const TopoDS_Shape& face : feature.Faces) patch.Add(face);
      for (const WallFeature::Mouth& mouth : feature.Mouths) closed.Add(mouth.Border);
    }
    for (const WallFeature& feature : _Features)
      for (const WallFeature::Mouth& mouth : feature.Mouths) {
        // The first mouth of a host closes all of them at once, so later ones find it done.
        if (_Images.IsBound(mouth.Host)) continue;
        // The copy has the surface but no borders. It is filled while forward, to match the sense
        // of the wires, and only then gets the host's orientation.
        TopoDS_Shape bare = mouth.Host.EmptyCopied().Oriented(TopAbs_FORWARD);
        const TopoDS_Face host = TopoDS::Face(mouth.Host.Oriented(TopAbs_FORWARD));
        const TopoDS_Wire outer = OuterWireOf(host);
        for (TopoDS_Iterator wire(host); wire.More(); wire.Next())
          if (!closed.Contains(wire.Value())) make.Add(bare, wire.Value().IsSame(outer) ? FindBareBorder(host) : wire.Value());
        bare.Orientation(mouth.Host.Orientation());
        _Images.Bound(mouth.Host, {})->Append(bare);
        if (patch.Add(mouth.Host)) make.Add(hosts, bare);
      }
    const TopoDS_Shape bare = WithPatch(_Solid, patch, hosts, _Images);
    // The bare solid has new faces, so the mover needs maps of its own for it. Walls that belong
    // to features aren't in it and are left out, and those that were hosts are replaced by their
    // bare images.
    const FaceMaps maps(bare);
    std::vector<NewSurface> walls = _Walls;
    std::erase_if(walls, [&](const NewSurface& iWall) { return IsOfFeature(iWall.Face); });
    for (NewSurface& wall : walls)
      if (const TopTools_ListOfShape* const image = _Images.Seek(wall.Face)) wall.Face = image->First();
    const Resurfaced moved = iMover(bare, maps, walls);
    // Taken over before the shape is tested, since WithoutShape reports them after a failure.
    _HasWideSteps = moved.HasWideSteps;
    _AreFarOff = moved.AreFarOff;
    _Steps = moved.Steps;
    if (moved.Shape.IsNull()) return false;
    FollowImages(_Images, moved.Images);
    _Shape = moved.Shape;
    return true;
  }

  bool BringBack(int iLevel) {
    // All bodies of a level are made before the first is combined, because combining changes the
    // images that MakeBody looks up. What is raised is added first, so that the hollows also cut
    // through what has just been added.
    TopTools_ListOfShape raised, sunk;
    for (const WallFeature& feature : _Features) {
      if (feature.Level != iLevel) continue;
      Body body = MakeBody(feature);
      (body.IsRaised ? raised : sunk).Append(body.Parts);
    }
    return Combine(raised, true) && Combine(sunk, false);
  }

  struct Body {
    TopTools_ListOfShape Parts;
    bool IsRaised = false;
  };
  // What a feature encloses with its mouths, prolonged there up to the walls' new places.
  Body MakeBody(const WallFeature& iFeature) {
    const BRep_Builder make;
    TopoDS_Shell skin;
    make.MakeShell(skin);
    std::vector<TopoDS_Shape> faces;
    for (const TopoDS_Shape& face : iFeature.Faces) {
      const TopTools_ListOfShape* const bare = _Images.Seek(face);  // where others begin on it
      faces.push_back(bare ? bare->First() : face);
      make.Add(skin, faces.back());
    }
    Body body;
    std::vector<TopoDS_Face> caps;
    for (const WallFeature::Mouth& mouth : iFeature.Mouths) {
      // The cap is the piece of the host's surface that the feature covers. A border that bounds a
      // hole in the host bounds this piece when reversed.
      TopoDS_Shape cap = mouth.Host.EmptyCopied().Oriented(TopAbs_FORWARD);
      make.Add(cap, mouth.Border.Reversed());
      caps.push_back(TopoDS::Face(cap.Oriented(mouth.Host.Orientation())));
    }
    // The faces have the sense that they have in the solid, with normals out of its matter. Around
    // a boss they point outwards and the volume is positive, in a pocket they point into the
    // hollow and it is negative. Hence the faces of hollows are reversed below, to make a proper
    // body of them.
    const bool isRaised = body.IsRaised = VolumeWithin(skin, caps) > 0;
    TopoDS_Shell whole;
    make.MakeShell(whole);
    for (const TopoDS_Shape& face : faces) make.Add(whole, isRaised ? face : face.Reversed());
    for (std::size_t k = 0; k < caps.size(); ++k) {
      const TopoDS_Face& cap = caps[k];
      const gp_Vec way = FindProlongation(iFeature, iFeature.Mouths[k], cap, isRaised);
      // Three cases: without prolongation the cap closes the body. With a free way, the sides and
      // the far end of the prism take the place of the cap. If something is in the way, the cap
      // closes the body too, and the prism becomes a part of its own.
      const bool isLonger = way.Magnitude() >= Touching, isHindered = isLonger && LiesInWay(cap, way);
      if (!isLonger || isHindered) make.Add(whole, isRaised ? cap.Reversed() : TopoDS_Shape(cap));
      if (!isLonger) continue;
      _Ledges += FindLedges(iFeature, iFeature.Mouths[k], way, isRaised);
      for (const TopoDS_Face& back : FindBacks(iFeature, iFeature.Mouths[k], way, isRaised)) {
        // Needs a name, as appending takes the items out of the list that is passed.
        TopTools_ListOfShape behind = FindMatterBehind(back, way);
        body.Parts.Append(behind);
      }
      TopoDS_Shape prism = BRepPrimAPI_MakePrism(cap, way).Shape();
      if (VolumeInside(prism) < 0) prism.Reverse();
      if (isHindered) {  // what is there stays, and so does what is empty
        // What lies outside the old solid is the part of the prism that was empty. A hollow cuts
        // only this, so that a boss over its mouth stays, and a raised feature adds only the rest,
        // so that it doesn't fill another hollow. A null part is passed on and makes Combine fail.
        const TopoDS_Shape outside = Without(prism, _Solid);
        body.Parts.Append(isRaised && !outside.IsNull() ? Without(prism, outside) : outside);
      }
      for (TopExp_Explorer face(prism, TopAbs_FACE); face.More() && !isHindered; face.Next())
        if (!face.Current().IsSame(cap)) make.Add(whole, face.Current());
      // The old mouth now lies across the prolonged sides. JoinSides looks there for edges that
      // are no longer needed.
      TopTools_MapOfShape& seam = _Seams.emplace_back();
      VisitEdges(cap, [&](const TopoDS_Edge& iEdge) { seam.Add(iEdge); });
    }
    whole.Closed(true);
    TopoDS_Solid solid;
    make.MakeSolid(solid);
    make.Add(solid, whole);
    body.Parts.Append(solid);
    return body;
  }
  // What stands on its host and hangs over an edge of that looks at the neighbour there with these.
  std::vector<TopoDS_Face> FindBacks(const WallFeature& iFeature, const WallFeature::Mouth& iMouth, const gp_Vec& iWay,
                                     bool iIsRaised) const {
    // Faces within about 8 degrees of looking along the way, taken at the middle of the edge that
    // they share with the neighbour.
    constexpr double alike = 0.99;
    std::vector<TopoDS_Face> backs;
    if (!iIsRaised || iMouth.Beside.IsNull()) return backs;
    VisitEdges(iMouth.Border, [&](const TopoDS_Edge& iEdge) {
      const TopTools_ListOfShape& faces = _Maps.OfEdge.FindFromKey(iEdge);
      if (!faces.Contains(iMouth.Beside)) return;
      for (const TopoDS_Shape& face : faces)
        if (const auto border = face.IsSame(iMouth.Beside) ? std::nullopt : BorderAt(iEdge, TopoDS::Face(face), 0.5);
            border && border->Normal * iWay > alike * iWay.Magnitude() && IsOf(iFeature, face))
          backs.push_back(TopoDS::Face(face));
    });
    return backs;
  }
  // Where the host has gone back past the neighbour, that holds the feature, and ends as before.
  TopTools_ListOfShape FindMatterBehind(const TopoDS_Face& iBack, const gp_Vec& iWay) const {
    TopTools_ListOfShape pieces;
    // The common part with the old solid, so nothing is added where there was no matter before.
    // Only solids are kept, and there may be none.
    BRepAlgoAPI_Common common(BRepPrimAPI_MakePrism(iBack, iWay).Shape(), _Solid, EngineProgress());
    for (TopExp_Explorer piece(common.Shape(), TopAbs_SOLID); piece.More(); piece.Next()) pieces.Append(piece.Current());
    return pieces;
  }
  static TopoDS_Shape Without(const TopoDS_Shape& iBody, const TopoDS_Shape& iOther) {
    TopTools_ListOfShape other;
    other.Append(iOther);
    return CombineNear(iBody, other, false).Shape;
  }
  static double VolumeWithin(const TopoDS_Shell& iSkin, const std::vector<TopoDS_Face>& iCaps) {
    const BRep_Builder make;
    TopoDS_Shell closed;
    make.MakeShell(closed);
    for (TopoDS_Iterator face(iSkin); face.More(); face.Next()) make.Add(closed, face.Value());
    // Caps look out of the host and are reversed to close the skin, which gives the volume the
    // sign that MakeBody reads.
    for (const TopoDS_Face& cap : iCaps) make.Add(closed, cap.Reversed());
    TopoDS_Solid solid;
    make.MakeSolid(solid);
    make.Add(solid, closed);
    return VolumeInside(solid);
  }

  // Hollows go on outwards where the wall has come forward, and what stands on it inwards where it has gone back.
  gp_Vec FindProlongation(const WallFeature& iFeature, const WallFeature::Mouth& iMouth, const TopoDS_Face& iCap,
                          bool iIsRaised) const {
    constexpr double more = 1.01, margin = 1e-2;
    const gp_Vec way = FindWay(iFeature, iMouth, iCap) * (iIsRaised ? -1 : 1);
    // The largest distance at any point of the border counts, so that a slanting or curved wall is
    // reached everywhere. Where the wall moves the other way the lengths are negative, 0 stays,
    // and there is no prolongation. Hollows also look at other walls that pass over their mouth.
    double length = 0;
    for (const WallWay& wall : _Ways)
      VisitEdges(iCap, [&](const TopoDS_Edge& iEdge) {
        for (const gp_Pnt& point : PointsOn(iEdge))
          if (wall.GetFace().IsSame(iMouth.Host) || (!iIsRaised && wall.Contains(point)))
            length = std::max(length, wall.LengthAlong(point, way));
      });
    // Goes a little too far on purpose, so that the end doesn't lie on the new surface, where
    // combining would have to deal with faces that coincide. A distance of 2 becomes 1.01 * 2 +
    // 0.01 = 2.03.
    return length < Touching ? gp_Vec() : way * (more * length + margin);
  }
  // Whether a hollow that goes on meets anything that the solid has there, such as a boss over its mouth; or whether what stands
  // on a wall meets a hollow as it goes on inwards, or the other side of a plate.
  bool LiesInWay(const TopoDS_Face& iCap, const gp_Vec& iWay) const {
    constexpr int fine = 24;
    FacesAlong solid(_Solid, gp_Dir(iWay));
    // Both ends are left out by a small distance, as the solid touches the cap itself.
    const auto isInWay = [&](const gp_Pnt& iPoint, const gp_Vec&) { return solid.Meet(iPoint, Apart, iWay.Magnitude() - Apart); };
    return AnyPlace(iCap, isInWay, true, fine);
  }
  // The area of what doesn't go on from the feature's own sides, as below a gusset. Upright faces do no harm. A countersink may
  // get a round rim, but none that is higher than itself.
  double FindLedges(const WallFeature& iFeature, const WallFeature::Mouth& iMouth, const gp_Vec& iWay, bool iIsRaised) const {
    constexpr double steep = 0.05;
    double area = 0;
    const std::vector<TopoDS_Face> backs = FindBacks(iFeature, iMouth, iWay, iIsRaised);
    VisitEdges(iMouth.Border, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        if (IsOf(iFeature, next) && std::ranges::none_of(backs, [&](const TopoDS_Face& iBack) { return iBack.IsSame(next); }))
          if (const auto border = BorderAt(iEdge, TopoDS::Face(next), 0.5);
              border && std::abs(border->Normal * iWay) > steep * iWay.Magnitude() && !IsUpright(border->Tangent ^ iWay) &&
              !(!iIsRaised && IsRoundAbout(iEdge, iWay) && DepthOf(next, border->Point, iWay) > iWay.Magnitude()))
            area += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(iEdge)) * iWay.Magnitude();
    });
    return area;
  }
  bool IsUpright(const gp_Vec& iNormal) const {
    // About 6 degrees between the face and the pull. The normal may have any length, since its
    // magnitude is on both sides.
    constexpr double most = 0.1;  // features may lean already
    return std::abs(iNormal * _Pull) < most * iNormal.Magnitude();
  }
  static bool IsRoundAbout(const TopoDS_Edge& iEdge, const gp_Vec& iWay) {
    constexpr double same = 1e-4;
    const BRepAdaptor_Curve curve(iEdge);
    return curve.GetType() == GeomAbs_Circle && curve.Circle().Axis().Direction().IsParallel(iWay, same);
  }
  static double DepthOf(const TopoDS_Shape& iFace, const gp_Pnt& iMouth, const gp_Vec& iWay) {
    double depth = 0;
    VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
      // Counted from the mouth against the way, so points inside a hollow give positive depths,
      // and points beyond the mouth leave it at 0.
      for (const gp_Pnt& point : PointsOn(iEdge)) depth = std::max(depth, gp_Vec(point, iMouth) * iWay.Normalized());
    });
    return depth;
  }
  // Outwards from the wall, along the feature's own sides where they have a common direction.
  gp_Vec FindWay(const WallFeature& iFeature, const WallFeature::Mouth& iMouth, const TopoDS_Face& iCap) const {
    constexpr double same = 1e-4, steepest = 0.5;
    const gp_Vec out = PlaceWithin(iCap).second.Normalized();
    // Normals at three places of each edge, so that curved sides such as those of a cylinder show
    // more than one direction.
    std::vector<gp_Vec> sides;
    VisitEdges(iMouth.Border, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        if (IsOf(iFeature, next))
          for (const double ratio : {0.1, 0.5, 0.9})
            if (const auto border = BorderAt(iEdge, TopoDS::Face(next), ratio)) sides.push_back(border->Normal);
    });
    const auto isAlong = [&](const gp_Vec& iWay) {
      return std::ranges::all_of(sides, [&](const gp_Vec& iNormal) { return std::abs(iNormal * iWay) < same; });
    };
    if (isAlong(out)) return out;
    // A direction that lies in two sides is the cross product of their normals. The first pair
    // that isn't nearly parallel decides, and its direction must fit all other sides and lean less
    // than 60 degrees from the wall's normal. Tapered features have no such direction and go
    // straight out, like those whose sides are all parallel.
    for (const gp_Vec& side : sides)
      if (gp_Vec way = sides[0] ^ side; way.Magnitude() > 0.1) {
        way.Normalize();
        if (way * out < 0) way.Reverse();
        return way * out > steepest && isAlong(way) ? way : out;
      }
    return out;
  }

  bool Combine(const TopTools_ListOfShape& iBodies, bool iIsAdding) {
    if (iBodies.IsEmpty()) return true;
    for (const TopoDS_Shape& body : iBodies)
      if (body.IsNull()) return false;
    const NearCombination made = CombineNear(_Shape, iBodies, iIsAdding);
    // The solid's children are its shells, so a closed void that has come up or gone shows here.
    if (made.Shape.IsNull() || made.Shape.NbChildren() != _Solid.NbChildren()) return false;
    _Shape = made.Shape;
    FollowImages(_Images, made.Images);
    FollowImages(_Images, made.ImagesOfSmall);
    return true;
  }

  // Where a feature has gone on its sides become one face again. That may fail at a single one, as at the seam of a cylinder.
  void JoinSides() {
    // Each seam is tried alone, and one that would leave free edges is skipped without harm to the
    // others. The images are followed after each join, since the next seam is looked up through
    // them.
    for (const TopTools_MapOfShape& seam : _Seams) {
      const TopTools_MapOfShape between = FindSmooth(ImagesOfEdges(seam));
      if (between.IsEmpty()) continue;
      const JoinedPieces joined = JoinAcross(_Shape, between);
      if (HasFreeEdges(joined.Shape)) continue;
      _Shape = joined.Shape;
      FollowImages(_Images, joined.Images);
    }
  }
  TopTools_MapOfShape ImagesOfEdges(const TopTools_MapOfShape& iEdges) const {
    TopTools_MapOfShape edges;
    // An edge without an entry is unchanged and stands for itself. One with an empty list is gone.
    for (TopTools_MapOfShape::Iterator edge(iEdges); edge.More(); edge.Next())
      if (const TopTools_ListOfShape* const images = _Images.Seek(edge.Value())) {
        for (const TopoDS_Shape& image : *images)
          if (image.ShapeType() == TopAbs_EDGE) edges.Add(image);
      } else {
        edges.Add(edge.Value());
      }
    return edges;
  }
  TopTools_MapOfShape FindSmooth(const TopTools_MapOfShape& iEdges) const {
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
    TopTools_MapOfShape smooth;
    for (TopTools_MapOfShape::Iterator edge(iEdges); edge.More(); edge.Next())
      if (const TopTools_ListOfShape* const faces = owners.Seek(edge.Value()))
        if (faces->Extent() == 2 &&
            IsSmooth(TopoDS::Edge(edge.Value()), TopoDS::Face(faces->First()), TopoDS::Face(faces->Last())))
          smooth.Add(edge.Value());
    return smooth;
  }

  // Images are as they are in the solid, which tells the sense of faces.
  Resurfaced GetResult() const {
    Resurfaced result;
    result.Steps = _Steps;
    result.Shape = _Shape;
    TopTools_IndexedMapOfShape before, after;
    TopExp::MapShapes(_Solid, before);
    TopExp::MapShapes(_Shape, after);
    for (int k = 1; k <= before.Extent(); ++k) {
      const TopoDS_Shape& cell = before(k);
      // Leaves faces, edges and vertices. A cell that is still in the result gets no entry, and
      // one with an empty list has gone.
      if (cell.ShapeType() < TopAbs_FACE || cell.ShapeType() == TopAbs_WIRE || after.Contains(cell)) continue;
      TopTools_ListOfShape images;
      if (const TopTools_ListOfShape* const known = _Images.Seek(cell))
        for (const TopoDS_Shape& image : *known)
          if (const int index = after.FindIndex(image)) images.Append(after(index));
      result.Images.Bind(cell, images);
    }
    const BRep_Builder make;
    TopoDS_Compound changed;
    make.MakeCompound(changed);
    for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next())
      if (!before.Contains(face.Current())) make.Add(changed, face.Current());
    result.Changed = changed;
    return result;
  }

  const TopoDS_Shape& _Solid;
  const FaceMaps& _Maps;
  const std::vector<NewSurface>& _Walls;
  const gp_Vec _Pull;
  // The features are found with these, so the ways must be declared first.
  const std::vector<WallWay> _Ways;
  const std::vector<WallFeature> _Features;
  // The current state: null until Move has succeeded, then replaced by each step that works.
  TopoDS_Shape _Shape;
  bool _HasWideSteps = false, _AreFarOff = false;  // as for wedges, see Resurfaced.h
  double _Steps = 0, _Ledges = 0;
  // From cells of the old solid to those of the current shape. Each change of the shape must be
  // followed here, or later steps look for cells that are no longer there.
  TopTools_DataMapOfShapeListOfShape _Images;
  std::vector<TopTools_MapOfShape> _Seams;  // borders of mouths that features have passed
};

// Of several that of all the walls, if they have one.
TopoDS_Shape FindOwnSolid(const TopoDS_Shape& iSolids, const std::vector<NewSurface>& iWalls) {
  // Null if the walls are spread over several solids, which MoveBare answers with an empty result.
  for (TopExp_Explorer solid(iSolids, TopAbs_SOLID); solid.More(); solid.Next()) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(solid.Current(), TopAbs_FACE, faces);
    if (std::ranges::all_of(iWalls, [&](const NewSurface& iWall) { return faces.Contains(iWall.Face); })) return solid.Current();
  }
  return {};
}
TopoDS_Compound WithSolid(const TopoDS_Shape& iSolids, const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
  const BRep_Builder make;
  TopoDS_Compound all;
  make.MakeCompound(all);
  // The order of the solids stays as it was. The result holds solids only.
  for (TopExp_Explorer solid(iSolids, TopAbs_SOLID); solid.More(); solid.Next())
    make.Add(all, solid.Current().IsSame(iOld) ? iNew : solid.Current());
  return all;
}

}  // namespace

Resurfaced MoveBare(const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls, const gp_Vec& iPull,
                    const WallMover& iMover) {
  const TopoDS_Shape own = FindOwnSolid(iSolid, iWalls);
  if (own.IsNull()) return {};
  // The modelling library reports failures by exceptions, and FindBareBorder throws one too. All
  // of them end as an empty result, so callers need only look at the shape. With several solids
  // the moved one is put back among the others, and a single one is returned as it is.
  try {
    Resurfaced moved = BareWalls(own, iMaps, iWalls, iPull).Run(iMover);
    if (!moved.Shape.IsNull() && !own.IsSame(iSolid)) moved.Shape = WithSolid(iSolid, own, moved.Shape);
    return moved;
  } catch (const Standard_Failure&) {
    return {};
  }
}
