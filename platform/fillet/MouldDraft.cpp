#include "fillet/MouldDraft.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepAlgoAPI_Section.hxx>
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <ElCLib.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GeomAPI_IntCS.hxx>
#include <GeomProjLib.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <IntCurvesFace_ShapeIntersector.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "fillet/DraftCells.h"
#include "fillet/DraftedBody.h"
#include "fillet/Isocline.h"
#include "fillet/LeaningWalls.h"
#include "fillet/MouldIslands.h"
#include "fillet/MouldShadows.h"
#include "fillet/MouldSkin.h"
#include "fillet/TurnedWall.h"

static MouldDraft DraftWalls(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest);

namespace {

constexpr double Apart = 1e-3;  // from a face, for rays that start beside it
constexpr double Far = 1e6;     // as long as rays are

// How far strips go on below the walls, as a share of their height, and the tolerance of the cuts. Where the ground falls away
// they have to go further; those that begin tangentially may need a larger tolerance.
struct Reach {
  double Overrun, Fuzzy;
  bool HasLeaningEnds = false;  // where strips can't end otherwise
  bool GoesToExit = false;      // of walls that curve away, beyond their border; if there is none nothing hangs
};
constexpr Reach Reaches[] = {{0.03, 0, false, true}, {0.03, 0}, {0.4, 0}, {0.4, 1e-3}};

using Walls = std::vector<TopoDS_Face>;

// Whether a strip could hang from a place of a wall's border.
bool IsRimAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iRatio, const DraftWay& iWay) {
  const std::optional<WallBorder> border = BorderAt(iEdge, iWall, iRatio);
  return border && border->Inward * iWay.Along >= std::sin(iWay.Angle + SteepestRim);
}

// Whether another wall lies beyond an edge of a wall: nothing hangs there.
bool IsBetweenWalls(const TopoDS_Edge& iEdge, const TopoDS_Shape& iWall, const DraftSkins::Owners& iOwners,
                    const TopTools_MapOfShape& iAllWalls) {
  return std::ranges::any_of(iOwners.FindFromKey(iEdge),
                             [&](const TopoDS_Shape& iFace) { return !iFace.IsSame(iWall) && iAllWalls.Contains(iFace); });
}

// Without a parting matter can be added only where the solid lies below a strip, also where that gets wider at its ends.
class RimGround {
 public:
  RimGround(const TopoDS_Shape& iSolid, const DraftWay& iWay, const TopoDS_Shape& iParting)
      : _Way(iWay), _IsNeeded(iWay.IsAdding() && iParting.IsNull()) {
    if (_IsNeeded) _Solid.Load(iSolid, 1e-6);
  }
  bool IsBelow(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iRatio) { return DepthAt(iEdge, iWall, iRatio) >= 0; }
  // How far below, at the deeper end; negative where it isn't, 0 where nobody asks.
  double DepthAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iRatio) {
    if (!_IsNeeded) return 0;
    const auto border = BorderAt(iEdge, iWall, iRatio);
    const auto lean = border ? _Way.LeanAt(border->Tangent, border->Normal) : std::nullopt;
    if (!lean) return -1;
    double depth = 0;
    for (const double side : {-1.1, 1.1}) {
      const gp_Vec way = lean->Ruling + border->Tangent * (side * _Way.Sine / _Way.Cosine);
      _Solid.PerformNearest(gp_Lin(border->Point.Translated(lean->Normal * Apart), gp_Dir(way)), Apart, Far);
      if (!_Solid.IsDone() || _Solid.NbPnt() == 0) return -1;
      depth = std::max(depth, _Solid.WParameter(1));
    }
    return depth;
  }

 private:
  const DraftWay& _Way;
  bool _IsNeeded;
  IntCurvesFace_ShapeIntersector _Solid;
};

// Strips of curved rims wind up there.
bool ComesToReflectLine(const DraftWay& iWay, const RimEdge& iRim) {
  constexpr double margin = 2e-3;
  if (BRepAdaptor_Curve(iRim.Edge).GetType() == GeomAbs_Line) return false;
  return std::ranges::any_of(std::array{0., 1.}, [&](double iRatio) {
    const std::optional<WallBorder> border = BorderAt(iRim.Edge, iRim.Wall, iRatio);
    return border && (iWay.Pull ^ border->Tangent).Magnitude() < iWay.Sine + margin;
  });
}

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
                const Walls& iWalls, const TopTools_MapOfShape& iLeft, const Reach& iReach)
      : _Way(iWay), _Owners(iOwners), _AllWalls(iAllWalls), _Walls(iWalls), _Reach(iReach), _Left(iLeft) {}
  void LeaveOut(const TopoDS_Shape& iEdge) {
    _LeftEdges.Add(iEdge);
    _IsPart = true;
  }

  void Run() {
    constexpr int mostTurns = 40;
    for (int turn = 0; turn < mostTurns && !TryToHang(); ++turn) {
    }
  }
  const std::vector<Strip>& GetStrips() const { return _Strips; }
  const TopTools_ListOfShape& GetFaces() const { return _Faces; }  // with the caps at their ends
  const std::vector<DraftSkins::Cap>& GetCaps() const { return _Caps; }

 private:
  std::vector<RimEdge> FindRim() const {
    std::vector<RimEdge> rim;
    for (const TopoDS_Face& wall : _Walls) {
      if (_Left.Contains(wall)) continue;
      for (TopExp_Explorer each(wall, TopAbs_EDGE); each.More(); each.Next()) {
        const TopoDS_Edge edge = TopoDS::Edge(each.Current());
        if (_LeftEdges.Contains(edge)) continue;
        if (IsRimAt(edge, wall, 0.5, _Way) && !IsBetweenWalls(edge, wall, _Owners, _AllWalls)) rim.push_back({edge, wall});
      }
    }
    BridgeNotches(rim);
    return rim;
  }

  // Where a hole or a notch interrupts a round rim, that goes on across it.
  void BridgeNotches(std::vector<RimEdge>& ioRim) const {
    const std::vector<RimEdge> rim = ioRim;
    const auto startOf = [](const RimEdge& iRim) { return TopExp::FirstVertex(iRim.Edge, true); };
    const auto endOf = [](const RimEdge& iRim) { return TopExp::LastVertex(iRim.Edge, true); };
    for (const RimEdge& before : rim) {
      const BRepAdaptor_Curve curve(before.Edge);
      if (curve.GetType() != GeomAbs_Circle || (_Way.Pull ^ gp_Vec(curve.Circle().Axis().Direction())).Magnitude() > 1e-9)
        continue;
      const gp_Circ circle = curve.Circle();
      const bool isReversed = before.Edge.Orientation() == TopAbs_REVERSED;
      const double from = ElCLib::Parameter(circle, BRep_Tool::Pnt(endOf(before)));
      const RimEdge* behind = nullptr;
      double way = M_PI;
      for (const RimEdge& other : rim) {
        const BRepAdaptor_Curve next(other.Edge);
        if (next.GetType() != GeomAbs_Circle || next.Circle().Location().Distance(circle.Location()) > 1e-6 ||
            std::abs(next.Circle().Radius() - circle.Radius()) > 1e-6 || !IsBeside(before.Wall, other.Wall))
          continue;
        const double turn = (isReversed ? -1 : 1) * (ElCLib::Parameter(circle, BRep_Tool::Pnt(startOf(other))) - from);
        const double ahead = turn - 2 * M_PI * std::floor((turn + 1e-6) / (2 * M_PI));
        if (ahead >= way) continue;
        way = ahead;
        behind = &other;
      }
      if (!behind || way < 1e-6) continue;
      // Between them nothing hangs.
      std::vector<RimEdge> between;
      TopoDS_Vertex at = endOf(before);
      while (!at.IsSame(startOf(*behind)) && between.size() < rim.size()) {
        const auto next = std::ranges::find_if(rim, [&](const RimEdge& iRim) { return startOf(iRim).IsSame(at); });
        if (next == rim.end()) break;
        between.push_back(*next);
        at = endOf(*next);
      }
      if (at.IsSame(startOf(*behind)))
        std::erase_if(ioRim, [&](const RimEdge& iRim) {
          return std::ranges::any_of(between, [&](const RimEdge& iOther) { return iOther.Edge.IsSame(iRim.Edge); });
        });
      const double first = isReversed ? from - way : from;
      const Handle(Geom_Curve) arc = new Geom_Circle(circle);
      BRepBuilderAPI_MakeEdge make(arc, isReversed ? startOf(*behind) : endOf(before),
                                   isReversed ? endOf(before) : startOf(*behind), first, first + way);
      if (!make.IsDone()) continue;
      TopoDS_Edge bridge = make;
      double tolerance = 1e-7;
      BRep_Builder().UpdateEdge(bridge, GeomProjLib::Curve2d(arc, first, first + way, BRep_Tool::Surface(before.Wall), tolerance),
                                before.Wall, tolerance);
      if (isReversed) bridge.Reverse();
      ioRim.push_back({bridge, before.Wall});
    }
  }
  bool IsBeside(const TopoDS_Face& iWall, const TopoDS_Face& iOther) const {
    if (iWall.IsSame(iOther)) return true;
    for (TopExp_Explorer edge(iWall, TopAbs_EDGE); edge.More(); edge.Next())
      for (const TopoDS_Shape& face : _Owners.FindFromKey(edge.Current()))
        if (face.IsSame(iOther)) return true;
    return false;
  }

  // False when something had to be left out: then it begins anew.
  bool TryToHang() {
    _Strips.clear();
    _Caps.clear();
    _Faces.Clear();
    const std::vector<RimEdge> rim = FindRim();
    double foot = -1e300, top = 1e300;
    for (const TopoDS_Face& wall : _Walls)
      for (TopExp_Explorer edge(wall, TopAbs_EDGE); edge.More(); edge.Next())
        if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current())))
          foot = std::max(foot, _Way.SpanOf(TopoDS::Edge(edge.Current())).High);
    for (const RimEdge& edge : rim) top = std::min(top, _Way.SpanOf(edge.Edge).Low);
    if (_Reach.GoesToExit) {
      double exit = foot;
      for (const RimEdge& edge : rim) exit = std::max(exit, FindExit(edge, top + 4 * (foot - top)));
      if (exit == foot) return true;
      foot = exit;
    }
    const auto isDrafted = [this](const TopoDS_Shape& iFace) { return _AllWalls.Contains(iFace) && !_Left.Contains(iFace); };
    for (const RimChain& chain : BreakChains(ChainRim(rim))) {
      DraftSkins skins(_Way, _Owners, isDrafted, foot + _Reach.Overrun * (foot - top));
      if (_Reach.HasLeaningEnds) skins.SetLeaningEnds(_IsPart);
      try {
        for (const RimEdge& edge : chain.Edges)
          if (ComesToReflectLine(_Way, edge)) throw DraftFailure{"an edge runs too steeply", edge.Edge};
        skins.Hang(chain);
        for (std::size_t k = 0; k < chain.Edges.size(); ++k)
          if (IsSlow(skins.GetStrips()[k])) throw DraftFailure{"an edge is too wild for a strip", chain.Edges[k].Edge};
      } catch (const DraftFailure& failure) {
        LeaveOut(chain, failure.Blamed);
        return false;
      } catch (const Standard_Failure&) {
        LeaveOut(chain, {});
        return false;
      }
      for (std::size_t k = 0; k < chain.Edges.size(); ++k)
        _Strips.push_back({skins.GetStrips()[k], chain.Edges[k].Wall, chain.Edges[k].Edge});
      for (const DraftSkins::FlatEnd& end : skins.GetFlatEnds()) {
        const TopoDS_Edge &first = chain.Edges.front().Edge, &last = chain.Edges.back().Edge;
        TopTools_IndexedMapOfShape vertices;
        TopExp::MapShapes(end.Face, TopAbs_VERTEX, vertices);
        _Strips.push_back({end.Face, end.Wall, vertices.Contains(TopExp::FirstVertex(first, true)) ? first : last});
      }
      for (const TopoDS_Shape& face : skins.GetFaces()) _Faces.Append(face);
      _Caps.insert(_Caps.end(), skins.GetCaps().begin(), skins.GetCaps().end());
    }
    return true;
  }

  // A strip that takes matter from a wall which curves away comes out of it beyond the wall, on the same surface. The highest
  // place below a limit.
  double FindExit(const RimEdge& iRim, double iLimit) {
    if (_Way.IsAdding()) return -1e300;
    if (const double* const known = _Exits.Seek(iRim.Edge)) return *known;
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(iRim.Wall);
    double exit = -1e300;
    for (const double ratio : {0.05, 0.25, 0.5, 0.75, 0.95}) {
      const auto border = IsPlane(surface) ? std::nullopt : BorderAt(iRim.Edge, iRim.Wall, ratio);
      const auto lean = border ? _Way.LeanAt(border->Tangent, border->Normal) : std::nullopt;
      if (!lean) continue;
      const GeomAPI_IntCS crossing(new Geom_Line(border->Point, gp_Dir(lean->Ruling)), surface);
      double nearest = iLimit;
      for (int k = 1; crossing.IsDone() && k <= crossing.NbPoints(); ++k)
        if (const double level = _Way.LevelOf(crossing.Point(k)); level > _Way.LevelOf(border->Point) + 1e-4)
          nearest = std::min(nearest, level);
      if (nearest < iLimit) exit = std::max(exit, nearest);
    }
    _Exits.Bind(iRim.Edge, exit);
    return exit;
  }

  // Where strips can't meet.
  std::vector<RimChain> BreakChains(const std::vector<RimChain>& iChains) const {
    if (_Breaks.IsEmpty()) return iChains;
    std::vector<RimChain> parts;
    for (RimChain chain : iChains) {
      const auto isBreak = [this](const RimEdge& iRim) { return _Breaks.Contains(TopExp::FirstVertex(iRim.Edge, true)); };
      if (const auto first = std::ranges::find_if(chain.Edges, isBreak); chain.IsClosed && first != chain.Edges.end()) {
        std::ranges::rotate(chain.Edges, first);
        chain.IsClosed = false;
      }
      parts.push_back({{}, chain.IsClosed});
      for (const RimEdge& rim : chain.Edges) {
        if (!parts.back().Edges.empty() && isBreak(rim)) parts.emplace_back();
        parts.back().Edges.push_back(rim);
      }
    }
    return parts;
  }

  // The engine takes minutes for the cuts of such skins.
  static bool IsSlow(const TopoDS_Face& iStrip) {
    constexpr int mostPoles = 120;
    const Handle(Geom_BSplineSurface) spline = Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(iStrip));
    return !spline.IsNull() && spline->NbUPoles() > mostPoles;
  }

  // The walls whose strips touch the cell to blame, or all of the rim when nobody knows it. Of a rim below the wall's top, as
  // that of a hole, the edge alone: what hangs from above covers it.
  void LeaveOut(const RimChain& iChain, const TopoDS_Shape& iBlamed) {
    if (_Reach.HasLeaningEnds && !iBlamed.IsNull()) {
      if (iBlamed.ShapeType() == TopAbs_EDGE && _LeftEdges.Add(iBlamed)) return;
      if (iBlamed.ShapeType() == TopAbs_VERTEX && _Breaks.Add(iBlamed)) return;
    }
    const auto touches = [&](const RimEdge& iRim) {
      if (iBlamed.IsNull() || iRim.Wall.IsSame(iBlamed) || iRim.Edge.IsSame(iBlamed)) return true;
      if (iBlamed.ShapeType() == TopAbs_VERTEX)
        return TopExp::FirstVertex(iRim.Edge).IsSame(iBlamed) || TopExp::LastVertex(iRim.Edge).IsSame(iBlamed);
      for (TopExp_Explorer edge(iRim.Wall, TopAbs_EDGE); edge.More(); edge.Next())
        for (const TopoDS_Shape& face : _Owners.FindFromKey(edge.Current()))
          if (face.IsSame(iBlamed)) return true;
      return false;
    };
    bool isAny = false;
    for (const bool isCertain : {true, false}) {
      for (const RimEdge& rim : iChain.Edges) {
        if (isCertain && !touches(rim)) continue;
        isAny = true;
        DraftWay::Span wall;
        for (TopExp_Explorer edge(rim.Wall, TopAbs_EDGE); edge.More(); edge.Next()) {
          if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
          const DraftWay::Span span = _Way.SpanOf(TopoDS::Edge(edge.Current()));
          wall.Low = std::min(wall.Low, span.Low);
          wall.High = std::max(wall.High, span.High);
        }
        if (_Way.SpanOf(rim.Edge).Low > wall.Low + 0.05 * (wall.High - wall.Low))
          _LeftEdges.Add(rim.Edge);
        else
          _Left.Add(rim.Wall);
      }
      if (isAny) return;
    }
  }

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

// Attempts may cost much and come to nothing. Each must promise a share of the walls that is worth it. With every failure that
// grows, the quicker the more faces the solid has, as so does the time.
class Endurance {
 public:
  explicit Endurance(const TopoDS_Shape& iSolid, int iFailures = 0) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(iSolid, TopAbs_FACE, faces);
    _Growth = 2 + std::pow(faces.Extent() / 50., 2);
    _Wanted *= std::pow(_Growth, iFailures);
  }
  bool Allows(double iShare) const { return iShare >= _Wanted; }
  void Note(bool iHasWorked) { _Wanted = iHasWorked ? std::max(Least, _Wanted / _Growth) : _Wanted * _Growth; }

 private:
  static constexpr double Least = 0.005;
  double _Growth, _Wanted = Least;
};

// How far walls move at most.
double FindReach(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double margin = 1.5;
  const gp_Vec pull(iRequest.Pull);
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box, false);
  const gp_Pnt low = box.CornerMin(), high = box.CornerMax(), middle((low.XYZ() + high.XYZ()) / 2);
  const gp_Vec diagonal(low, high);
  const double half =
      (std::abs(diagonal.X() * pull.X()) + std::abs(diagonal.Y() * pull.Y()) + std::abs(diagonal.Z() * pull.Z())) / 2;
  double height = 2 * half;
  if (const TopExp_Explorer face(iRequest.Parting, TopAbs_FACE); face.More())
    if (const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()), false); surface.GetType() == GeomAbs_Plane) {
      const gp_Vec normal(surface.Plane().Axis().Direction());
      height = std::min(height, half - gp_Vec(middle, surface.Plane().Location()) * normal / (pull * normal));
    }
  return margin * std::tan(iRequest.Angle) * height + Apart;
}

// A plane is made wide enough for all drafts to end on.
TopoDS_Shape MakeWideParting(const TopoDS_Shape& iSolid, const TopoDS_Shape& iParting) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iParting, TopAbs_FACE, faces);
  const BRepAdaptor_Surface surface(TopoDS::Face(faces(1)), false);
  if (faces.Extent() != 1 || surface.GetType() != GeomAbs_Plane) return iParting;
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box);
  const gp_Pnt middle((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
  gp_Pln plane = surface.Plane();
  const gp_Vec normal(plane.Axis().Direction());
  plane.SetLocation(middle.Translated(normal * (gp_Vec(middle, plane.Location()) * normal)));
  const double reach = 3 * std::sqrt(box.SquareExtent());
  return BRepBuilderAPI_MakeFace(plane, -reach, reach, -reach, reach).Face();
}

// The images of some faces that are none of others.
template <class IsAsked>
TopTools_MapOfShape FindFacesOf(std::initializer_list<const TopTools_DataMapOfShapeListOfShape*> iImages,
                                const IsAsked& iIsAsked) {
  TopTools_MapOfShape found, others;
  for (const auto* const some : iImages)
    for (TopTools_DataMapOfShapeListOfShape::Iterator images(*some); images.More(); images.Next()) {
      if (images.Key().ShapeType() != TopAbs_FACE || images.Value().IsEmpty()) continue;
      const bool isAsked = iIsAsked(TopoDS::Face(images.Key()));
      for (const TopoDS_Shape& image : images.Value()) (isAsked ? found : others).Add(image);
    }
  found.Subtract(others);
  return found;
}

// Where none may lean more than the angle.
bool EveryFace(const TopoDS_Shape& /*face*/) { return true; }

// Rounds that have followed walls are as good as faces that have stayed.
TopoDS_Compound WithFaces(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iFaces) {
  const BRep_Builder make;
  TopoDS_Compound all;
  make.MakeCompound(all);
  make.Add(all, iShape);
  for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next()) make.Add(all, face.Value());
  return all;
}

// A cut along strips that came to nothing, by all that decides on it. Several runs try the same.
struct IdleCut {
  std::vector<double> Places;
  bool HasFailed = false, HasFarCells = false;
  std::vector<int> Covered = {};  // walls that have to stay, as places in the solid; rims are negative
};

// Of cells, one on each edge.
void NotePlaces(const TopoDS_Shape& iShape, std::vector<double>& ioPlaces) {
  constexpr double ratio = 0.3;
  for (TopExp_Explorer edge(iShape, TopAbs_EDGE); edge.More(); edge.Next()) {
    if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    const gp_Pnt point = curve.Value(curve.FirstParameter() + ratio * (curve.LastParameter() - curve.FirstParameter()));
    ioPlaces.insert(ioPlaces.end(), {point.X(), point.Y(), point.Z()});
  }
}

class MouldDrafter {
 public:
  MouldDrafter(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, MouldSkin& ioSkin,
               std::vector<IdleCut>& ioIdleCuts)
      : _Solid(iSolid),
        _Request(iRequest),
        _Skin(ioSkin),
        _IdleCuts(ioIdleCuts),
        _Way(iRequest.Pull, iRequest.Angle, iRequest.IsAdding),
        _Shape(iSolid),
        _Endurance(iSolid) {
    for (const TopoDS_Face& face : iRequest.Kept) _Kept.Add(face);
    if (TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More()) PrepareParting();
  }

  // Exactly, or with rounds that lean more, see LeaningWalls.h.
  void LeanWalls(bool iIsExact) {
    _IsExact = iIsExact;
    ImprintParting();
    CollectWalls();
    constexpr std::size_t many = 8;  // from then on it is quicker not to look at all the others for each
    DraftIslands(many);
    LeanPlainWalls();
  }
  bool HasLeftWalls() const { return _HasLeftWalls; }
  // What is left, with the parts of round faces that lean too little.
  void FindRest() {
    ImprintIsoclines();
    _Later.Clear();
    CollectWalls();
    DraftIslands(1);
  }
  // Of walls that stand with nothing over them.
  double GetOpenArea() const {
    double open = 0;
    FacesAlong solid(_Shape, _Request.Pull);
    for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next()) {
      if (_Leaning.Contains(face.Current()) || _Kept.Contains(face.Current())) continue;
      open += MeasureOpen(TopoDS::Face(face.Current()), solid);
    }
    return open;
  }
  // Whether there are any that are worth it.
  bool HasRest() const {
    const double open = GetOpenArea();
    return open > 0 && Endurance(_Shape, 1).Allows(open / (open + SumAreas(_Leaning)));
  }

  void HangStrips() {
    _Endurance = Endurance(_Shape, 2);  // strips for many walls take longer than to turn one
    std::vector<Walls> features = Connect(_Walls);
    std::erase_if(features, [this](const Walls& iFeature) {
      TopTools_MapOfShape pieces = PiecesOf(iFeature);
      pieces.Subtract(_Settled);
      return pieces.IsEmpty();
    });
    for (const Reach& reach : Reaches) {
      const Endurance endurance = _Endurance;
      _Open.clear();
      DraftTogether(features, reach, false);
      features = _Open;
      if (reach.GoesToExit) _Endurance = endurance;  // mostly nothing has been tried
    }
    for (const Walls& feature : features) DraftTogether(Connect(feature, true), Reaches[1], true);
  }
  // As far as rims allow, with steps beside what stays.
  void HangPartialStrips() {
    _Endurance = Endurance(_Shape, 2);
    CutSteepRims();
    constexpr Reach reach{0.4, 0, true};
    DraftTogether(Connect(_Walls), reach, false);
  }

  // The edges that carry strips, one after the other. From then on strips hang from some of them alone.
  std::vector<TopoDS_Shape> ChooseRims(bool iOfThinWalls) {
    _IsInPieces = true;
    _TakesThinWalls = iOfThinWalls;
    ImprintParting();
    ImprintIsoclines();
    CollectWalls();
    CutSteepRims();
    _Later.Clear();
    CollectWalls();
    DraftSkins::Owners owners;
    TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
    std::vector<RimEdge> rims;
    RimGround ground(_Shape, _Way, _Parting);
    for (const TopoDS_Face& wall : _Walls) {
      constexpr double undercut = -0.02;  // too much would go with one
      if (!_Request.IsAdding && FindRise(wall, _Way.Pull) < undercut) continue;
      for (TopExp_Explorer each(wall, TopAbs_EDGE); each.More(); each.Next())
        if (const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
            IsRimAt(edge, wall, 0.5, _Way) && !IsBetweenWalls(edge, wall, owners, _AllWalls) && !_GroundEdges.Contains(edge) &&
            ground.IsBelow(edge, wall, 0.5))
          rims.push_back({edge, wall});
    }
    std::vector<TopoDS_Shape> chosen;
    for (const RimChain& chain : ChainRim(rims))
      for (const RimEdge& rim : chain.Edges) chosen.push_back(rim.Edge);
    return chosen;
  }
  // True when something leans that hasn't before, and nothing is wrong with it.
  bool HangStripsFrom(std::span<const TopoDS_Shape> iRims) {
    _Rims.Clear();
    for (const TopoDS_Shape& rim : iRims)
      if (const TopTools_ListOfShape* const images = _Later.Seek(rim))
        for (const TopoDS_Shape& image : *images) _Rims.Add(image);
      else
        _Rims.Add(rim);
    if (_Rims.IsEmpty()) return false;  // others have taken them away
    const double before = SumAreas(_Leaning);
    _HasStrips = false;
    for (const bool goesToExit : {true, false})
      if (!_HasStrips) Draft(Connect(_Walls), {0.4, 0, true, goesToExit});
    return SumAreas(_Leaning) > before && _Skin.FindWrongArea(_Shape, _Solid) == 0;
  }

  // What keeps a wall from turning: nothing, as other walls may cover what is wrong beside it; a new face that leans too little;
  // any wrong face.
  enum class Care { None, Steep, Any };
  void SetCare(Care iCare) { _Care = iCare; }
  void LeaveStanding(const TopTools_MapOfShape& iWalls) { _Standing = iWalls; }
  // Wrong faces of the draft. What comes from walls has to lean by the angle itself.
  std::vector<TopoDS_Face> FindWrongFaces() const {
    const TopTools_MapOfShape ofWalls = FindFacesOfWalls();
    return _Skin.FindWrongFaces(_Shape, WithFaces(_Solid, _Rounds),
                                [&](const TopoDS_Shape& iFace) { return ofWalls.Contains(iFace); });
  }
  // Those that turned and left any of these faces beside them.
  TopTools_MapOfShape FindTurnedBeside(const std::vector<TopoDS_Face>& iFaces) const {
    TopTools_MapOfShape walls;
    for (const auto& [wall, beside] : _BesideTurned)
      if (std::ranges::any_of(iFaces, [&](const TopoDS_Face& iFace) { return beside.Contains(iFace); })) walls.Add(wall);
    return walls;
  }
  // Where nothing else serves, what lies under the solid may be filled down to the parting, however deep that is. True if there
  // is such a place.
  bool FillUndercuts() {
    _FillsUndercuts = _HasFarCells && _Request.IsAdding && !_Parting.IsNull() && _Leaning.IsEmpty();
    return _FillsUndercuts;
  }
  bool IsUntouched() const { return _Leaning.IsEmpty(); }
  const TopoDS_Shape& GetShape() const { return _Shape; }
  // Planes that still stand are turned as a whole, the largest first.
  void TurnWalls() {
    const std::vector<Wall> walls = FindPlanesToTurn();
    const double area = GetWallArea();
    _Endurance = Endurance(_Shape);
    _SinceTurns.Clear();
    for (const Wall& wall : walls) {
      if (!_Endurance.Allows(wall.Area / area)) return;
      if (_Standing.Contains(wall.Face)) continue;
      for (const TopoDS_Face& face : FindPieces(wall.Face)) {
        if (!_AllWalls.Contains(face) || !_Endurance.Allows(AreaOf(face) / area)) continue;  // gone with another one
        if (!_Tried.Add(face)) continue;                                                     // in vain before
        bool hasTurned = false;
        try {
          hasTurned = Turn(face, wall.Face);
        } catch (const Standard_Failure&) {
        }
        _Endurance.Note(hasTurned);
      }
    }
  }

  MouldDraft GetDraft() const {
    MouldDraft draft;
    if (_Leaning.IsEmpty()) return draft;
    draft.Shape = _Shape;
    draft.Rounds = _Rounds;
    for (TopTools_DataMapOfShapeListOfShape::Iterator images(_Images); images.More(); images.Next())
      for (const TopoDS_Shape& image : images.Value()) {
        TopTools_DataMapOfShapeListOfShape& kind = _Leaning.Contains(image) ? draft.Leaning : draft.Images;
        if (!kind.IsBound(images.Key())) kind.Bind(images.Key(), {});
        kind.ChangeFind(images.Key()).Append(image);
      }
    return draft;
  }

  double GetWallArea() const {
    double area = 0;
    for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next())
      if (_AllWalls.Contains(face.Current())) area += AreaOf(face.Current());
    return area;
  }

 private:
  void PrepareParting() {
    _Parting = MakeWideParting(_Shape, _Request.Parting);
    _AtParting->Load(_Parting, 1e-6);
  }

  // Along the pulling direction, 0 where the parting is neither below nor above.
  double HeightOverParting(const gp_Pnt& iPoint) const {
    _AtParting->Perform(gp_Lin(iPoint, _Request.Pull), -Far, Far);
    double height = 0;
    for (int hit = 1; _AtParting->IsDone() && hit <= _AtParting->NbPnt(); ++hit)
      if (const double here = -_AtParting->WParameter(hit); height == 0 || std::abs(here) < std::abs(height)) height = here;
    return height;
  }

  bool IsAboveParting(const gp_Pnt& iPoint) const { return _Parting.IsNull() || HeightOverParting(iPoint) > 1e-4; }
  bool IsAboveParting(const TopoDS_Face& iFace) const {
    if (_Parting.IsNull()) return true;
    double lowest = 0, highest = 0;
    VisitBorders(iFace, [&](const WallBorder& iBorder) {
      const double height = HeightOverParting(iBorder.Point);
      lowest = std::min(lowest, height);
      highest = std::max(highest, height);
    });
    return highest > 1e-4 && highest > -10 * lowest;  // a face that couldn't be cut there isn't
  }

  void ImprintParting() {
    if (!_Parting.IsNull()) {
      BRepAlgoAPI_Section section(_Shape, _Parting, false);
      section.ComputePCurveOn1(false);
      section.Approximation(true);
      section.Build();
      TopTools_IndexedMapOfShape edges;
      TopExp::MapShapes(_Shape, TopAbs_EDGE, edges);
      std::vector<IsoclineCut::Line> lines;
      for (TopExp_Explorer edge(section.Shape(), TopAbs_EDGE); edge.More(); edge.Next())  // some lie on edges of the solid
        if (!edges.Contains(edge.Current())) lines.push_back({TopoDS::Edge(edge.Current()), {}});
      Take(CutAlongLines(_Shape, lines));
    }
  }
  // Where matter is removed what looks down stays, but the upper part of such a face may still lean.
  void ImprintIsoclines() {
    ImprintIsoclines(_Request.Angle);
    if (!_Request.IsAdding) ImprintIsoclines(0);
  }
  void ImprintIsoclines(double iAngle) {
    std::vector<TopoDS_Face> faces;
    FacesAlong solid(_Shape, _Request.Pull);
    for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next())
      if (!_Leaning.Contains(face.Current()) && IsAboveParting(TopoDS::Face(face.Current())) &&
          HasOpenStrip(TopoDS::Face(face.Current()), std::sin(iAngle), solid))
        faces.push_back(TopoDS::Face(face.Current()));
    Take(CutAtIsoclines(_Shape, faces, _Way.Pull, iAngle));
  }
  // Whether a face leans over a limit in part only, and nothing covers it at the limit or where it leans too little.
  bool HasOpenStrip(const TopoDS_Face& iFace, double iLimit, FacesAlong& ioSolid) const {
    const auto isOpen = [&](const WallBorder& iBorder) {
      return !ioSolid.Meet(iBorder.Point.Translated((iBorder.Inward + iBorder.Normal + _Way.Pull) * Apart), 0, Far);
    };
    double least = 1, most = -1;
    bool isAnyOpen = false;
    for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
      double before = 0, last = 0;  // above the limit
      for (const double ratio : {0.01, 0.25, 0.5, 0.75, 0.99}) {
        const auto border = BorderAt(edge, iFace, ratio);
        if (!border) continue;
        const double rise = border->Normal * _Way.Pull;
        least = std::min(least, rise);
        most = std::max(most, rise);
        isAnyOpen = isAnyOpen || (rise < _Way.Sine && isOpen(*border));
        if (before * (rise - iLimit) < 0 && !isAnyOpen) {
          double low = last, high = ratio;
          std::optional<WallBorder> there = border;
          for (int halving = 0; halving < 20 && there; ++halving) {
            there = BorderAt(edge, iFace, (low + high) / 2);
            if (there) ((there->Normal * _Way.Pull - iLimit) * before > 0 ? low : high) = (low + high) / 2;
          }
          isAnyOpen = there && isOpen(*there);
        }
        before = rise - iLimit;
        last = ratio;
      }
    }
    return isAnyOpen && least < iLimit - LeastRise && most > iLimit + LeastRise;
  }
  void Take(const IsoclineCut& iCut) {
    _Shape = iCut.Shape;
    FollowImages(_Images, iCut.Images);
    _Kept = ImagesOf(_Kept, iCut.Images);
    _Leaning = ImagesOf(_Leaning, iCut.Images);  // they may lie beside the cuts
    _Rounds = ImagesOf(_Rounds, iCut.Images);
  }

  // The area of a face that leans too little, above the parting and with nothing over it.
  double MeasureOpen(const TopoDS_Face& iFace, FacesAlong& ioSolid) const {
    int open = 0, all = 0;
    const bool isCovered = AnyPlaceIfNarrow(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      ++all;
      if (const double rise = iNormal * _Way.Pull; rise > _Way.Sine - LeastRise || rise < -0.02 || !IsAboveParting(iPoint))
        return false;
      ++open;
      return ioSolid.Meet(iPoint.Translated((iNormal + _Way.Pull) * Apart), 0, Far);
    });
    return isCovered || all == 0 ? 0 : AreaOf(iFace) * open / all;
  }

  // Whether a flat wall that leans would meet others behind it before the top; twice its way if they come towards it.
  bool IsThin(const TopoDS_Face& iFace, const TopoDS_Shape& iOthers, double iWays) const {
    const BRepAdaptor_Surface surface(iFace, false);
    if (surface.GetType() != GeomAbs_Plane) return false;
    double foot = Far;
    for (TopExp_Explorer vertex(iFace, TopAbs_VERTEX); vertex.More(); vertex.Next())
      foot = std::min(foot, _Way.Pull * gp_Vec(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ()));
    std::optional<FacesAlong> behind;
    return AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      if (!behind) behind.emplace(iOthers, gp_Dir(iNormal));
      const double way = _Way.Sine / _Way.Cosine * (_Way.Pull * gp_Vec(iPoint.XYZ()) - foot);
      return way > Apart && behind->Meet(iPoint, -iWays * way, -Apart);
    });
  }

  // Of two sides that would meet before the top the larger one leans, if it may do so alone.
  void AddThinWalls(Walls& ioThin) {
    const BRep_Builder make;
    TopoDS_Compound leaning;
    make.MakeCompound(leaning);
    for (const TopoDS_Face& wall : _Walls) make.Add(leaning, wall);
    std::ranges::stable_sort(ioThin, std::greater(), AreaOf);
    for (const TopoDS_Face& wall : ioThin) {
      if (IsThin(wall, _Shape, 1) || IsThin(wall, leaning, 2)) continue;
      make.Add(leaning, wall);
      _Walls.push_back(wall);
    }
  }

  void CollectWalls() {
    _Walls.clear();
    _AllWalls.Clear();
    Walls below;  // what looks down with nothing under it
    Walls thin;   // those that can't lean with the one behind them
    FacesAlong solid(_Shape, _Request.Pull);
    for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Face face = TopoDS::Face(each.Current());
      const double rise = FindRise(face, _Way.Pull);  // each piece lies on one side of its isoclines
      if (rise > _Way.Sine - LeastRise || _Kept.Contains(face) || !IsAboveParting(face)) continue;
      const bool isGround = _Parting.IsNull() && rise < -0.5 && !AnyPlace(face, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
                              return solid.Meet(iPoint.Translated((iNormal - _Way.Pull) * Apart), -Far, 0);
                            });
      // By taking matter away nothing leaves the mould from under a roof, but for the roof itself.
      const bool isOpen = _Request.IsAdding || AnyPlaceIfNarrow(face, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
                            return !solid.Meet(iPoint.Translated(iNormal * Apart), 0, Far);
                          });
      if (isGround)
        below.push_back(face);
      else if (isOpen)
        (!_Request.IsAdding && !_TakesThinWalls && IsThin(face, _Shape, 2) ? thin : _Walls).push_back(face);
    }
    AddThinWalls(thin);
    // Without a parting nothing ends the drafts of walls that reach down there, but for pieces over other faces.
    _GroundEdges.Clear();
    for (const TopoDS_Face& face : below) TopExp::MapShapes(face, TopAbs_EDGE, _GroundEdges);
    std::erase_if(_Walls, [&](const TopoDS_Face& iWall) {
      for (TopExp_Explorer edge(iWall, TopAbs_EDGE); edge.More() && !_IsInPieces; edge.Next())
        if (_GroundEdges.Contains(edge.Current())) return true;
      return false;
    });
    for (const TopoDS_Face& wall : _Walls) _AllWalls.Add(wall);
  }

  // Of cells that an operation of the engine has cut or renewed.
  static TopTools_DataMapOfShapeListOfShape ImagesAfter(BRepAlgoAPI_BuilderAlgo& ioOperation, const TopoDS_Shape& iBefore,
                                                        const TopoDS_Shape& iAfter) {
    TopTools_DataMapOfShapeListOfShape images;
    TopTools_IndexedMapOfShape old, result;
    TopExp::MapShapes(iBefore, old);
    TopExp::MapShapes(iAfter, result);
    for (int k = 1; k <= old.Extent(); ++k) {
      if (old(k).ShapeType() < TopAbs_FACE || old(k).ShapeType() == TopAbs_WIRE) continue;
      if (const TopTools_ListOfShape& pieces = ioOperation.Modified(old(k)); !pieces.IsEmpty())
        images.Bind(old(k), PartsIn(result, pieces));
      else if (!result.Contains(old(k)))
        images.Bind(old(k), {});
    }
    return images;
  }

  // Walls lean above the parting alone. To add matter, what lies above stands on a floor of its own meanwhile: there they grow
  // over what lies below. So it does on a parting with steps, as a wall begins to lean at the lowest one.
  void LeanPlainWalls() {
    Halves halves;
    if (!_Parting.IsNull() && (_Request.IsAdding || !IsOneFace(_Parting)) && !CutAtParting(halves)) return;
    LeaningWalls leaning;
    if (halves.Above.IsEmpty() || halves.Below.IsEmpty()) {
      leaning = ::LeanWalls(_Shape, _AllWalls, _Kept, _Way, _IsExact);
      _HasLeftWalls = leaning.HasLeftWalls;
    } else {
      leaning = LeanAbove(halves);
      // Where faces of the solid lie on the parting, too, walls may end at seams of the floor and stay.
      constexpr double most = 0.95;
      if (SumAreas(leaning.Leaning) < most * SumAreas(_AllWalls) && JoinFloors(halves))
        if (const LeaningWalls other = LeanAbove(halves); SumAreas(leaning.Leaning) < most * SumAreas(other.Leaning))
          leaning = other;
    }
    if (!leaning.Leaning.IsEmpty()) Follow(leaning.Shape, leaning.Images, leaning.Leaning, leaning.Rounds);
  }
  static bool IsOneFace(const TopoDS_Shape& iShape) {
    TopExp_Explorer face(iShape, TopAbs_FACE);
    if (face.More()) face.Next();
    return !face.More();
  }
  static double SumAreas(const TopTools_MapOfShape& iFaces) {
    double area = 0;
    for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next()) area += AreaOf(face.Value());
    return area;
  }

  struct Halves {
    TopTools_ListOfShape Above, Below;  // solids
    TopTools_DataMapOfShapeListOfShape Images;
  };
  // False when the engine can't do it.
  bool CutAtParting(Halves& oHalves) const {
    TopTools_ListOfShape solid, parting;
    solid.Append(_Shape);
    parting.Append(_Parting);
    BRepAlgoAPI_Splitter cut;
    cut.SetArguments(solid);
    cut.SetTools(parting);
    cut.SetNonDestructive(true);
    cut.Build();
    if (!cut.IsDone() || cut.HasErrors() || !HasVolumeOf(cut.Shape(), solid)) return false;
    oHalves.Images = ImagesAfter(cut, _Shape, cut.Shape());
    for (TopExp_Explorer each(cut.Shape(), TopAbs_SOLID); each.More(); each.Next()) {
      double most = 0;  // of half a turned part all vertices may lie on the parting
      for (TopExp_Explorer face(each.Current(), TopAbs_FACE); face.More(); face.Next())
        VisitBorders(TopoDS::Face(face.Current()), [&](const WallBorder& iBorder) {
          if (const double height = HeightOverParting(iBorder.Point); std::abs(height) > std::abs(most)) most = height;
        });
      (most > 0 ? oHalves.Above : oHalves.Below).Append(each.Current());
    }
    return true;
  }
  // False when there is nothing to join.
  bool JoinFloors(Halves& ioHalves) const {
    bool hasJoined = false;
    for (TopoDS_Shape& half : ioHalves.Above)
      if (const TopTools_MapOfShape edges = FindEdgesWithinFloor(half); !edges.IsEmpty()) {
        const JoinedPieces whole = JoinAcross(half, edges);
        FollowImages(ioHalves.Images, whole.Images);
        half = whole.Shape;
        hasJoined = true;
      }
    return hasJoined;
  }
  TopTools_MapOfShape FindEdgesWithinFloor(const TopoDS_Shape& iHalf) const {
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(iHalf, TopAbs_EDGE, TopAbs_FACE, owners);
    const auto isFloor = [this](const TopoDS_Shape& iFace) {
      bool isOn = true;
      VisitBorders(TopoDS::Face(iFace), [&](const WallBorder& iBorder) {
        isOn = isOn && iBorder.Normal * _Way.Pull < -0.5 && std::abs(HeightOverParting(iBorder.Point)) < 1e-4;
      });
      return isOn;
    };
    TopTools_MapOfShape floor, edges;
    for (TopExp_Explorer face(iHalf, TopAbs_FACE); face.More(); face.Next())
      if (isFloor(face.Current())) floor.Add(face.Current());
    for (int k = 1; k <= owners.Extent(); ++k)
      if (std::ranges::all_of(owners(k), [&](const TopoDS_Shape& iFace) { return floor.Contains(iFace); }))
        edges.Add(owners.FindKey(k));
    return edges;
  }

  LeaningWalls LeanAbove(const Halves& iHalves) {
    const BRep_Builder make;
    const auto gather = [&make](const TopTools_ListOfShape& iSolids) {
      TopoDS_Compound all;
      make.MakeCompound(all);
      for (const TopoDS_Shape& solid : iSolids) make.Add(all, solid);
      return all;
    };
    TopTools_DataMapOfShapeListOfShape images = iHalves.Images;
    const LeaningWalls leaning =
        ::LeanWalls(gather(iHalves.Above), ImagesOf(_AllWalls, images), ImagesOf(_Kept, images), _Way, _IsExact);
    _HasLeftWalls = _HasLeftWalls || leaning.HasLeftWalls;
    if (leaning.Leaning.IsEmpty()) return {};
    TopTools_ListOfShape above, all;
    for (TopoDS_Iterator solid(leaning.Shape); solid.More(); solid.Next()) above.Append(solid.Value());
    BRepAlgoAPI_Fuse joining;
    joining.SetArguments(above);
    joining.SetTools(iHalves.Below);
    joining.SetNonDestructive(true);
    joining.SetGlue(BOPAlgo_GlueShift);  // they meet at the parting alone
    joining.Build();
    const TopoDS_Shape whole = FindSolid(joining);
    all = above;
    for (const TopoDS_Shape& solid : iHalves.Below) all.Append(solid);
    if (whole.IsNull() || !HasVolumeOf(whole, all)) return {};
    const TopTools_DataMapOfShapeListOfShape joined = ImagesAfter(joining, gather(all), whole);
    FollowImages(images, leaning.Images);
    FollowImages(images, joined);
    return {whole, images, ImagesOf(leaning.Leaning, joined), ImagesOf(leaning.Rounds, joined)};
  }

  static std::vector<Walls> Connect(const Walls& iWalls, bool iOnlySmoothly = false) {
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopTools_IndexedMapOfShape faces;
    for (const TopoDS_Face& wall : iWalls) {
      faces.Add(wall);
      TopExp::MapShapesAndAncestors(wall, TopAbs_EDGE, TopAbs_FACE, owners);
    }
    const auto normalAt = [](const TopoDS_Shape& iEdge, const TopoDS_Shape& iFace) {
      for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
        if (edge.Current().IsSame(iEdge))
          if (const auto border = BorderAt(TopoDS::Edge(edge.Current()), TopoDS::Face(iFace), 0.5)) return border->Normal;
      return gp_Vec();
    };
    constexpr double smooth = 0.01;
    std::vector<char> isDone(faces.Extent() + 1);
    std::vector<Walls> groups;
    for (int first = 1; first <= faces.Extent(); ++first) {
      if (isDone[first]) continue;
      isDone[first] = 1;
      Walls group{TopoDS::Face(faces(first))};
      for (std::size_t k = 0; k < group.size(); ++k)
        for (TopExp_Explorer edge(group[k], TopAbs_EDGE); edge.More(); edge.Next())
          for (const TopoDS_Shape& face : owners.FindFromKey(edge.Current())) {
            const int next = faces.FindIndex(face);
            if (isDone[next]) continue;
            if (iOnlySmoothly && (normalAt(edge.Current(), group[k]) ^ normalAt(edge.Current(), face)).Magnitude() >= smooth)
              continue;
            isDone[next] = 1;
            group.push_back(TopoDS::Face(faces(next)));
          }
      groups.push_back(group);
    }
    return groups;
  }

  // Drafts alone what can be. Those that were in each other's way come after one another.
  void DraftIslands(std::size_t iLeast) {
    const int most = _AllWalls.Extent();
    for (TopTools_MapOfShape open = _AllWalls;;) {
      const std::vector<MouldIsland> islands = FindMouldIslands(_Shape, _Request.Pull, _Request.Angle, {_AllWalls, open, most});
      if (islands.size() < iLeast) return;
      MouldIslandExchange exchange(_Shape);
      TopTools_MapOfShape treated;
      for (const MouldIsland& island : islands) {
        for (const TopoDS_Face& face : island.Faces) open.Remove(face);
        if (!_Parting.IsNull() &&
            !std::ranges::all_of(island.Faces, [this](const TopoDS_Face& iFace) { return IsAboveParting(iFace); }))
          continue;
        MouldDraftRequest request{_Request.Pull, _Request.Angle, _Request.IsAdding};
        for (TopExp_Explorer face(island.Alone, TopAbs_FACE); face.More(); face.Next())
          if (!_AllWalls.Contains(face.Current())) request.Kept.push_back(TopoDS::Face(face.Current()));
        try {
          const MouldDraft draft = DraftWalls(island.Alone, request);
          if (draft.Shape.IsNull() || exchange.Put(island, draft))
            for (const TopoDS_Face& face : island.Faces) treated.Add(face);
        } catch (const DraftFailure&) {
        } catch (const Standard_Failure&) {
        }
      }
      if (!exchange.GetLeaning().IsEmpty()) {
        const TopoDS_Shape solid = exchange.MakeSolid();
        Follow(solid, exchange.GetImages(), exchange.GetLeaning());
      }
      treated = ImagesOf(treated, exchange.GetImages());
      treated.Intersect(_AllWalls);
      _Settled.Unite(treated);
    }
  }

  // So that an edge carries a strip as a whole or not at all.
  void CutSteepRims() {
    constexpr int steps = 32;
    DraftSkins::Owners owners;
    TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
    TopTools_ListOfShape solid, places;
    solid.Append(_Shape);
    RimGround ground(_Shape, _Way, _Parting);
    for (TopTools_MapOfShape::Iterator wall(_AllWalls); wall.More(); wall.Next())
      for (TopExp_Explorer each(wall.Value(), TopAbs_EDGE); each.More(); each.Next()) {
        const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
        if (BRep_Tool::Degenerated(edge) || IsBetweenWalls(edge, wall.Value(), owners, _AllWalls)) continue;
        const TopoDS_Face& face = TopoDS::Face(wall.Value());
        const auto depthAt = [&](double iRatio) {
          return IsRimAt(edge, face, iRatio, _Way) ? ground.DepthAt(edge, face, iRatio) : -1;
        };
        // Where the ground falls away, the strips on both sides end apart.
        const auto isStep = [](double iDepth, double iOther, double iLeast) {
          return (iDepth < 0) != (iOther < 0) || std::abs(iDepth - iOther) > iLeast;
        };
        const double length = GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge)), steep = 4 * length / steps;
        const double end = _Parting.IsNull() ? std::min(0.01, 0.05 / length) : 0.01;  // without ground every gap counts
        struct Place {
          double Ratio, Depth;
        };
        const std::function<void(Place, Place, int)> cutBetween = [&](Place iLow, Place iHigh, int iMost) {
          Place before = iLow, behind = iHigh;
          if (iMost == 0 || !isStep(before.Depth, behind.Depth, steep)) return;
          for (int halving = 0; halving < 30; ++halving) {
            const double ratio = (before.Ratio + behind.Ratio) / 2, depth = depthAt(ratio);
            const bool isBehind = (before.Depth < 0) != (behind.Depth < 0)
                                      ? (depth < 0) == (behind.Depth < 0)
                                      : std::abs(depth - before.Depth) > std::abs(depth - behind.Depth);
            (isBehind ? behind : before) = {ratio, depth};
          }
          if (!isStep(before.Depth, behind.Depth, 0.1)) return;  // it's a slope
          const bool isNearer = before.Depth < 0 || (behind.Depth >= 0 && behind.Depth < before.Depth);
          const double ratio = (isNearer ? behind : before).Ratio;
          if (const auto border = BorderAt(edge, face, ratio); border && ratio > end && ratio < 1 - end)
            places.Append(BRepBuilderAPI_MakeVertex(border->Point).Vertex());
          cutBetween(iLow, before, iMost - 1);
          cutBetween(behind, iHigh, iMost - 1);
        };
        for (int step = 1; step <= steps; ++step) {
          const double low = (step - 1.) / steps, high = double(step) / steps;
          cutBetween({low, depthAt(low)}, {high, depthAt(high)}, 2);  // there may be another one beside
        }
      }
    if (places.IsEmpty()) return;
    BRepAlgoAPI_Splitter cut;
    cut.SetArguments(solid);
    cut.SetTools(places);
    cut.SetNonDestructive(true);
    cut.Build();
    if (!cut.IsDone() || cut.HasErrors()) return;
    const TopExp_Explorer result(cut.Shape(), TopAbs_SOLID);
    if (result.More() && BRepCheck_Analyzer(result.Current()).IsValid())
      Follow(result.Current(), ImagesAfter(cut, _Shape, result.Current()), {});
  }

  struct Wall {
    double Area;
    TopoDS_Face Face;
  };
  // Planes that still stand, with nothing over them, the largest first.
  std::vector<Wall> FindPlanesToTurn() const {
    std::vector<Wall> walls;
    FacesAlong solid(_Shape, _Request.Pull);
    for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Face face = TopoDS::Face(each.Current());
      if (!_AllWalls.Contains(face) || !IsSteepPlane(face)) continue;
      if (!AnyPlace(face, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
            return solid.Meet(iPoint.Translated(iNormal * Apart), 0, Far);
          }))
        walls.push_back({AreaOf(face), face});
    }
    std::ranges::stable_sort(walls, std::greater(), &Wall::Area);
    return walls;
  }

  bool IsSteepPlane(const TopoDS_Face& iFace) const {
    constexpr double steepest = 0.2;
    const BRepAdaptor_Surface surface(iFace, false);
    return surface.GetType() == GeomAbs_Plane && std::abs(gp_Vec(surface.Plane().Axis().Direction()) * _Way.Pull) < steepest;
  }

  std::vector<TopoDS_Face> FindPieces(const TopoDS_Face& iWall) const {
    std::vector<TopoDS_Face> pieces;
    for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next())
      if (each.Current().IsSame(iWall) || (_SinceTurns.IsBound(iWall) && _SinceTurns.Find(iWall).Contains(each.Current())))
        pieces.push_back(TopoDS::Face(each.Current()));
    return pieces;
  }

  // Several runs begin alike: what came of a wall of the same solid is known then.
  TurnedWall FindTurned(const TopoDS_Face& iWall) {
    const auto known = std::ranges::find_if(
        *_KnownTurns, [&](const KnownTurn& iTurn) { return iTurn.Solid.IsEqual(_Shape) && iTurn.Wall.IsEqual(iWall); });
    if (known != _KnownTurns->end()) return known->Turned;
    _KnownTurns->push_back({_Shape, iWall, {}});  // should it fail, nothing comes of it next time either
    return _KnownTurns->back().Turned = TurnWithNeighbours(iWall);
  }

  double FindWrongBeside(const TurnedWall& iTurned, const MouldSkin::Choice& iIsExact = {}) {
    return iTurned.Shape.IsNull()
               ? 1e300
               : _Skin.FindWrongArea(iTurned.Shape, WithFaces(_Shape, ImagesOf(_Rounds, iTurned.Images)), iIsExact);
  }

  TurnedWall TurnWithNeighbours(const TopoDS_Face& iWall) {
    gp_Vec normal;
    gp_Pnt place;
    VisitBorders(iWall, [&](const WallBorder& iBorder) {
      normal = iBorder.Normal;
      place = iBorder.Point;
    });
    Walls near{iWall}, corners;  // with what may go on smoothly from it
    for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Face face = TopoDS::Face(each.Current());
      if (face.IsSame(iWall) || _Kept.Contains(face)) continue;
      double least = 1, most = -1, rise = 0;
      VisitBorders(face, [&](const WallBorder& iBorder) {
        least = std::min(least, iBorder.Normal * normal);
        most = std::max(most, iBorder.Normal * normal);
        rise += normal * gp_Vec(place, iBorder.Point);
      });
      if (least < -1e-3 || most < 0.5) continue;
      // The new place depends on walls alone, but it may cover other faces too.
      const bool isCovered = _Request.IsAdding ? rise > 1e-5 : rise < -1e-5;
      if (isCovered ? IsAboveParting(face) : _AllWalls.Contains(face))
        (isCovered || least > 0.5 ? near : corners).push_back(face);
    }
    const Walls group = Connect(near, true)[0], withBevels = Connect(near)[0];
    near.insert(near.end(), corners.begin(), corners.end());
    const Walls withCorners = Connect(near, true)[0];
    const bool hasCorners = withCorners.size() > group.size();
    TurnedWall turned = TurnWall(_Shape, group, _Way, _Parting);
    if (turned.Shape.IsNull() && withBevels.size() > group.size()) turned = TurnWall(_Shape, withBevels, _Way, _Parting, false);
    // A step may stay before corners that don't turn too.
    if (const double wrong = hasCorners ? FindWrongBeside(turned) : 0; wrong > 0)
      if (const TurnedWall whole = TurnWall(_Shape, withCorners, _Way, _Parting); FindWrongBeside(whole) < wrong) turned = whole;
    if (turned.Shape.IsNull()) return turned;
    if (const double wrong = FindWrongBeside(turned, EveryFace); wrong > 0)
      if (const TurnedWall whole = WithoutFlanks(turned); FindWrongBeside(whole, EveryFace) < wrong) turned = whole;
    return turned;
  }

  // The wall may be a piece of what it was before others turned.
  bool Turn(const TopoDS_Face& iWall, const TopoDS_Face& iOrigin) {
    const TurnedWall turned = FindTurned(iWall);
    if (turned.Shape.IsNull()) return false;
    if (_Care != Care::None && FindWrongBeside(turned, _Care == Care::Any ? EveryFace : MouldSkin::Choice()) > 0) return false;
    TopTools_MapOfShape leaning;
    for (const TopoDS_Shape& face : turned.Leaning) leaning.Add(face);
    // Nor may the wall cover what leans already.
    Overhangs overhangs(turned.Shape, _Request.Pull);
    TopTools_MapOfShape all = ImagesOf(_Leaning, turned.Images);
    all.Unite(leaning);
    for (TopTools_MapOfShape::Iterator face(all); face.More(); face.Next())
      if (overhangs.Cover(TopoDS::Face(face.Value()))) return false;
    FollowImages(_SinceTurns, turned.Images);
    Follow(turned.Shape, turned.Images, leaning);
    TopTools_MapOfShape& beside = _BesideTurned.emplace_back(iOrigin, TopTools_MapOfShape()).second;
    for (const NewSurface& flank : turned.Flanks) beside.Add(flank.Face);
    return true;
  }

  TopTools_MapOfShape FindFacesOfWalls() const {
    return FindFacesOf({&_Images}, [this](const TopoDS_Face& iFace) {
      return _Leaning.Contains(iFace) || AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
               return iNormal * _Way.Pull < _Way.Sine - LeastRise && IsAboveParting(iPoint);
             });
    });
  }

  // What is left of walls by now.
  TopTools_MapOfShape PiecesOf(const Walls& iWalls) const {
    TopTools_MapOfShape pieces;
    for (const TopoDS_Face& wall : iWalls) pieces.Add(wall);
    pieces = ImagesOf(pieces, _Later);
    pieces.Subtract(_Leaning);
    return pieces;
  }

  // By halves where that fails, or where nothing comes of it if that is insisted on.
  void DraftTogether(const std::vector<Walls>& iFeatures, const Reach& iReach, bool iInsists) {
    double area = 0;
    for (const Walls& feature : iFeatures) area += SumAreas(PiecesOf(feature));
    if (area == 0 || !_Endurance.Allows(area / GetWallArea())) return;
    const std::size_t open = _Open.size();
    const bool hasWorked = Draft(iFeatures, iReach) && !(iInsists && _Open.size() - open == iFeatures.size());
    _Endurance.Note(hasWorked);
    if (hasWorked) return;
    const std::vector<Walls> parts = iFeatures.size() > 1 ? iFeatures : Connect(iFeatures[0], true);
    if (parts.size() == 1) return;
    const auto middle = parts.begin() + static_cast<std::ptrdiff_t>(parts.size() / 2);
    DraftTogether({parts.begin(), middle}, iReach, iInsists);
    DraftTogether({middle, parts.end()}, iReach, iInsists);
  }

  struct Strip {
    TopoDS_Face Face;
    TopoDS_Shape Wall;  // of the solid, as the next one
    TopoDS_Shape Rim;   // where strips hang from chosen edges
    std::size_t Feature;
  };

  // False when the result isn't sound; then the solid stays as it was.
  bool Draft(const std::vector<Walls>& iFeatures, const Reach& iReach) {
    TopTools_MapOfShape covered;
    // A strip may go on under the ledge that it ends on, down to the next one.
    const bool mayMeetRoofs = !_Rims.IsEmpty() && _Parting.IsNull() && _Request.IsAdding;
    bool avoidsRoofs = false;
    for (int turnsLeft = 10;;) {
      BRepBuilderAPI_Copy copy(_Shape, false, false);  // rims get curves on the strips
      const TopoDS_Shape solid = copy.Shape();
      TopTools_IndexedMapOfShape old, faces;
      TopExp::MapShapes(_Shape, TopAbs_FACE, old);
      TopExp::MapShapes(solid, TopAbs_FACE, faces);
      TopTools_IndexedMapOfShape oldEdges, edges;
      if (!_Rims.IsEmpty()) {
        TopExp::MapShapes(_Shape, TopAbs_EDGE, oldEdges);
        TopExp::MapShapes(solid, TopAbs_EDGE, edges);
      }
      DraftSkins::Owners owners;
      TopExp::MapShapesAndAncestors(solid, TopAbs_EDGE, TopAbs_FACE, owners);
      const auto inCopy = [&](const TopoDS_Shape& iFace) {
        return TopoDS::Face(faces(faces.FindIndex(copy.ModifiedShape(iFace))));
      };
      TopTools_MapOfShape allWalls;
      for (TopTools_MapOfShape::Iterator wall(_AllWalls); wall.More(); wall.Next())
        if (old.Contains(wall.Value())) allWalls.Add(inCopy(wall.Value()));

      std::vector<Strip> strips;
      std::vector<DraftSkins::Cap> caps;
      TopTools_ListOfShape skins, leaning;
      for (std::size_t feature = 0; feature < iFeatures.size(); ++feature) {
        const TopTools_MapOfShape pieces = PiecesOf(iFeatures[feature]);
        Walls walls;
        TopTools_DataMapOfShapeShape wallOf;
        TopTools_MapOfShape left;
        std::vector<int> places;  // in the order of the solid
        for (TopTools_MapOfShape::Iterator piece(pieces); piece.More(); piece.Next())
          if (const int place = old.FindIndex(piece.Value())) places.push_back(place);
        std::ranges::sort(places);
        for (const int place : places) {
          walls.push_back(inCopy(old(place)));
          wallOf.Bind(walls.back(), old(place));
          if (covered.Contains(old(place))) left.Add(walls.back());
          for (TopExp_Explorer edge(walls.back(), TopAbs_EDGE); edge.More(); edge.Next())
            for (const TopoDS_Shape& face : owners.FindFromKey(edge.Current()))
              TakeLineOfWall(TopoDS::Edge(edge.Current()), walls.back(), TopoDS::Face(face));
        }
        FeatureStrips hanging(_Way, owners, allWalls, walls, left, iReach);
        if (!_Rims.IsEmpty())
          for (const int place : places)
            for (TopExp_Explorer edge(old(place), TopAbs_EDGE); edge.More(); edge.Next())
              if (!_Rims.Contains(edge.Current()) || covered.Contains(edge.Current()))
                hanging.LeaveOut(copy.ModifiedShape(edge.Current()));
        hanging.Run();
        for (const FeatureStrips::Strip& strip : hanging.GetStrips()) {
          const int rim = edges.FindIndex(strip.Rim);
          strips.push_back({strip.Face, wallOf.Find(strip.Wall), rim > 0 ? oldEdges(rim) : TopoDS_Shape(), feature});
          leaning.Append(strip.Face);
        }
        for (const TopoDS_Shape& face : hanging.GetFaces()) skins.Append(face);
        for (const DraftSkins::Cap& cap : hanging.GetCaps())
          caps.push_back({cap.Face, TopoDS::Face(old(faces.FindIndex(cap.Neighbour)))});
      }
      if (strips.empty()) {
        if (iReach.GoesToExit) _Open.insert(_Open.end(), iFeatures.begin(), iFeatures.end());
        return true;
      }
      _HasStrips = true;
      if (_Request.IsAdding && !_Parting.IsNull()) skins.Append(_Parting);
      const double reach = _FillsUndercuts ? Far : FindReach(_Shape, _Request);
      IdleCut idle{{iReach.Fuzzy, reach, double(avoidsRoofs)}};
      NotePlaces(solid, idle.Places);
      for (const TopoDS_Shape& skin : skins) NotePlaces(skin, idle.Places);
      if (const auto known = std::ranges::find(_IdleCuts, idle.Places, &IdleCut::Places); known != _IdleCuts.end()) {
        idle = *known;
      } else {
        idle.HasFailed = true;
        try {
          DraftCells cells(solid, _Request.IsAdding, skins, iReach.Fuzzy);
          const TopoDS_Shape drafted = cells.RemoveBehind(leaning, _Parting, _Way.Pull, reach, avoidsRoofs);
          if (!drafted.IsNull()) {
            if (!BRepCheck_Analyzer(drafted).IsValid()) throw DraftFailure{"the drafted solid isn't sound"};
            const TopTools_MapOfShape more = FindCovered(drafted, strips, cells);
            if (more.IsEmpty()) {
              Accept(drafted, copy, strips, caps, cells, iFeatures);
              return true;
            }
            for (TopTools_MapOfShape::Iterator cell(more); cell.More(); cell.Next())
              idle.Covered.push_back(cell.Value().ShapeType() == TopAbs_FACE ? old.FindIndex(cell.Value())
                                                                             : -oldEdges.FindIndex(cell.Value()));
          }
          idle.HasFailed = false;
        } catch (const DraftFailure& failure) {
          idle.HasFarCells = !failure.Blamed.IsNull() && failure.Blamed.ShapeType() == TopAbs_SOLID;
        } catch (const Standard_Failure&) {
        }
        _IdleCuts.push_back(idle);
      }
      _HasFarCells = _HasFarCells || idle.HasFarCells;
      if (idle.HasFailed) return false;
      if (idle.Covered.empty()) {
        _Open.insert(_Open.end(), iFeatures.begin(), iFeatures.end());
        return true;
      }
      if (mayMeetRoofs && !avoidsRoofs)
        avoidsRoofs = true;
      else
        for (const int cell : idle.Covered) covered.Add(cell > 0 ? old(cell) : oldEdges(-cell));
      if (--turnsLeft == 0) return false;
    }
  }

  static TopTools_ListOfShape PartsIn(const TopTools_IndexedMapOfShape& iResult, const TopTools_ListOfShape& iImages) {
    TopTools_ListOfShape images;
    for (const TopoDS_Shape& image : iImages)
      if (const int index = iResult.FindIndex(image)) images.Append(iResult(index));
    return images;
  }

  // Walls, or their rims, whose new faces can't leave the mould, as something stands over them.
  TopTools_MapOfShape FindCovered(const TopoDS_Shape& iDrafted, const std::vector<Strip>& iStrips, DraftCells& iCells) const {
    TopTools_IndexedMapOfShape result;
    TopExp::MapShapes(iDrafted, TopAbs_FACE, result);
    Overhangs overhangs(iDrafted, _Request.Pull);
    TopTools_MapOfShape covered;
    for (const Strip& strip : iStrips)
      for (const TopoDS_Shape& face : PartsIn(result, iCells.ImagesOf(strip.Face)))
        if (overhangs.Cover(TopoDS::Face(face))) covered.Add(strip.Rim.IsNull() ? strip.Wall : strip.Rim);
    return covered;
  }

  void Accept(const TopoDS_Shape& iDrafted, BRepBuilderAPI_Copy& iCopy, const std::vector<Strip>& iStrips,
              const std::vector<DraftSkins::Cap>& iCaps, DraftCells& iCells, const std::vector<Walls>& iFeatures) {
    TopTools_IndexedMapOfShape result;
    TopExp::MapShapes(iDrafted, result);
    TopTools_DataMapOfShapeListOfShape images;
    for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
      TopTools_IndexedMapOfShape old;
      TopExp::MapShapes(_Shape, kind, old);
      for (int k = 1; k <= old.Extent(); ++k) images.Bind(old(k), PartsIn(result, iCells.ImagesOf(iCopy.ModifiedShape(old(k)))));
    }
    for (const DraftSkins::Cap& cap : iCaps)
      for (const TopoDS_Shape& face : PartsIn(result, iCells.ImagesOf(cap.Face)))
        if (!images.Find(cap.Neighbour).Contains(face)) images.ChangeFind(cap.Neighbour).Append(face);
    TopTools_MapOfShape leaning;
    std::vector<char> isClosed(iFeatures.size());
    for (const Strip& strip : iStrips)
      for (const TopoDS_Shape& face : PartsIn(result, iCells.ImagesOf(strip.Face))) {
        images.ChangeFind(strip.Wall).Append(face);
        leaning.Add(face);
        isClosed[strip.Feature] = 1;
      }
    std::vector<char> isOpen(iFeatures.size());
    for (const Strip& strip : iStrips) isOpen[strip.Feature] = !isClosed[strip.Feature];
    for (std::size_t feature = 0; feature < iFeatures.size(); ++feature)
      if (isOpen[feature]) _Open.push_back(iFeatures[feature]);
    Follow(iDrafted, images, leaning);
  }

  void Follow(const TopoDS_Shape& iDrafted, const TopTools_DataMapOfShapeListOfShape& iImages,
              const TopTools_MapOfShape& iLeaning, const TopTools_MapOfShape& iRounds = {}) {
    _Rounds = ImagesOf(_Rounds, iImages);
    _Rounds.Unite(iRounds);
    _Leaning = ImagesOf(_Leaning, iImages);
    _Leaning.Unite(iLeaning);
    _AllWalls = ImagesOf(_AllWalls, iImages);
    _AllWalls.Subtract(_Leaning);
    _Kept = ImagesOf(_Kept, iImages);
    for (auto& [wall, beside] : _BesideTurned) beside = ImagesOf(beside, iImages);
    FollowImages(_Images, iImages);
    FollowImages(_Later, iImages);
    _Shape = iDrafted;
  }

  const TopoDS_Shape& _Solid;
  const MouldDraftRequest& _Request;
  MouldSkin& _Skin;
  std::vector<IdleCut>& _IdleCuts;
  Care _Care = Care::None;
  bool _FillsUndercuts = false;
  bool _HasFarCells = false;  // behind strips, too deep for a wall
  bool _HasStrips = false;    // that were tried
  DraftWay _Way;
  TopoDS_Shape _Shape, _Parting;
  std::shared_ptr<IntCurvesFace_ShapeIntersector> _AtParting = std::make_shared<IntCurvesFace_ShapeIntersector>();
  TopTools_DataMapOfShapeListOfShape _Images, _Later;  // since the beginning, and since the imprint
  TopTools_MapOfShape _Kept, _AllWalls, _Leaning;      // as they are by now; the last ones are new
  TopTools_MapOfShape _Rounds;                         // new, too: what has followed walls
  TopTools_DataMapOfShapeListOfShape _SinceTurns;
  struct KnownTurn {
    TopoDS_Shape Solid;
    TopoDS_Face Wall;
    TurnedWall Turned;
  };
  std::shared_ptr<std::vector<KnownTurn>> _KnownTurns = std::make_shared<std::vector<KnownTurn>>();  // of all copies
  bool _IsInPieces = false;                 // strips may hang from parts of walls
  bool _TakesThinWalls = false;             // as those may have room enough
  TopTools_IndexedMapOfShape _GroundEdges;  // of what looks down with nothing under it, where there is no parting
  TopTools_MapOfShape _Rims;                // if any are chosen, strips hang from no others
  TopTools_MapOfShape _Tried;               // to turn
  TopTools_MapOfShape _Standing;            // walls that don't turn
  // Of each wall that has turned the new faces at its ends.
  std::vector<std::pair<TopoDS_Shape, TopTools_MapOfShape>> _BesideTurned;
  TopTools_MapOfShape _Settled;  // walls that stay, as nothing can be done alone either
  Walls _Walls;                  // as they were after the imprint
  bool _IsExact = true, _HasLeftWalls = false;
  std::vector<Walls> _Open;
  Endurance _Endurance;
};

double AreaOfLeaning(const MouldDraft& iDraft) {
  double area = 0;
  TopTools_MapOfShape once;  // one may have come from several walls
  for (TopTools_DataMapOfShapeListOfShape::Iterator wall(iDraft.Leaning); wall.More(); wall.Next())
    for (const TopoDS_Shape& face : wall.Value())
      if (once.Add(face)) area += AreaOf(face);
  return area;
}

}  // namespace

// Goes on from walls that lean as far as they can by themselves.
static MouldDraft TryRest(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, MouldSkin& ioSkin,
                          MouldDrafter& ioWalls) {
  // Walls that are covered in part may still get strips.
  const bool isUntouched = !iRequest.Parting.IsNull() && ioWalls.IsUntouched();
  if (!isUntouched && !ioWalls.HasRest()) return ioWalls.GetDraft();
  ioWalls.FindRest();

  struct Result {
    MouldDraft Draft;
    double Wrong = 1;            // share of the skin
    double Inexact = 1;          // with faces that come from walls and lean too much
    TopTools_MapOfShape Turned;  // the walls beside them
  };
  TopTools_MapOfShape standing;
  std::vector<std::pair<TopoDS_Shape, Result>> known;  // by what the walls that turn have made of the solid
  using Care = MouldDrafter::Care;
  const auto draftRest = [&](Care iCare) {
    MouldDrafter drafter = ioWalls;
    drafter.SetCare(iCare);
    drafter.LeaveStanding(standing);
    drafter.TurnWalls();
    const TopoDS_Shape turned = drafter.GetShape();
    for (const auto& [shape, result] : known)
      if (shape.IsEqual(turned)) return result;
    if (drafter.HasRest() || (isUntouched && drafter.IsUntouched())) drafter.HangStrips();
    if (drafter.FillUndercuts()) drafter.HangStrips();
    if (!iRequest.Parting.IsNull() && drafter.IsUntouched()) drafter.HangPartialStrips();
    if (drafter.FillUndercuts()) drafter.HangPartialStrips();
    Result& result = known.emplace_back(turned, Result()).second;
    result.Draft = drafter.GetDraft();
    if (result.Draft.Shape.IsNull()) return result;
    double area = 0;
    for (TopExp_Explorer face(result.Draft.Shape, TopAbs_FACE); face.More(); face.Next()) area += AreaOf(face.Current());
    const std::vector<TopoDS_Face> wrong = drafter.FindWrongFaces();  // those that lean too little are among them
    result.Wrong = wrong.empty() ? 0 : ioSkin.FindWrongArea(result.Draft.Shape, WithFaces(iSolid, result.Draft.Rounds)) / area;
    result.Inexact = 0;
    for (const TopoDS_Face& face : wrong) result.Inexact += AreaOf(face) / area;
    result.Turned = drafter.FindTurnedBeside(wrong);
    return result;
  };
  Result result = draftRest(Care::None);
  // Walls that leave wrong faces beside them stay, or get strips.
  for (int turnsLeft = 3; turnsLeft > 0 && !result.Turned.IsEmpty(); --turnsLeft) {
    standing.Unite(result.Turned);
    const Result other = draftRest(Care::None);
    if (other.Inexact >= result.Inexact) break;
    result = other;
  }
  const MouldDraft sound = ioWalls.GetDraft();
  const double before = AreaOfLeaning(sound), after = AreaOfLeaning(result.Draft);
  standing.Clear();
  if (after > 0 && Endurance(iSolid, 2).Allows((after - before) / after)) {
    constexpr double most = 0.9;
    if (result.Wrong > 0)
      if (const Result other = draftRest(Care::Steep); other.Inexact < result.Inexact) result = other;
    // Walls that stay may get strips instead, so that with more care more may lean.
    if (const double rest = AreaOfLeaning(result.Draft); result.Inexact > 0 || rest < most * after)
      if (const Result other = draftRest(Care::Any);
          other.Inexact < result.Inexact || (other.Inexact == result.Inexact && AreaOfLeaning(other.Draft) > rest))
        result = other;
  }
  if (result.Wrong == 0) return result.Draft;
  // Small patches, as of walls that couldn't lean, are better than nothing; but not where walls may have no ground.
  constexpr double mostPatches = 0.002;
  return sound.Shape.IsNull() && !iRequest.Parting.IsNull() && result.Wrong <= mostPatches ? result.Draft : sound;
}

// What leans by itself isn't lost where the rest fails.
static MouldDraft DraftRest(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, MouldSkin& ioSkin,
                            MouldDrafter& ioWalls) {
  const MouldDraft plain = ioWalls.GetDraft();
  const auto isSound = [](const TopoDS_Shape& iShape) { return BRepCheck_Analyzer(iShape).IsValid(); };
  try {
    const MouldDraft draft = TryRest(iSolid, iRequest, ioSkin, ioWalls);
    if (draft.Shape.IsNull() || draft.Shape.IsSame(plain.Shape) || isSound(draft.Shape) || !isSound(iSolid)) return draft;
  } catch (const DraftFailure&) {
  } catch (const Standard_Failure&) {
  }
  return plain;
}

// Rounds lean by the angle unless that keeps walls from leaning at all.
static MouldDraft DraftWalls(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double most = 0.95;
  MouldSkin skin(iSolid, iRequest);
  std::vector<IdleCut> idleCuts;
  MouldDrafter exactWalls(iSolid, iRequest, skin, idleCuts);
  exactWalls.LeanWalls(true);
  const double plain = AreaOfLeaning(exactWalls.GetDraft()),
               hoped = exactWalls.HasLeftWalls() ? plain + exactWalls.GetOpenArea() : 0;
  const MouldDraft exact = DraftRest(iSolid, iRequest, skin, exactWalls);
  const double leaning = AreaOfLeaning(exact);
  if (leaning >= most * hoped) return exact;
  MouldDrafter walls(iSolid, iRequest, skin, idleCuts);
  walls.LeanWalls(false);
  if (AreaOfLeaning(walls.GetDraft()) <= (1 + 1e-6) * plain) return exact;  // what waited can't lean that way either
  const MouldDraft other = DraftRest(iSolid, iRequest, skin, walls);
  return leaning < most * AreaOfLeaning(other) ? other : exact;
}

// Where no wall can be drafted as a whole: as many strips at one go as there can be.
static MouldDraft DraftPieces(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, bool iOfThinWalls) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iSolid, TopAbs_FACE, faces);
  const bool hasParting = TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More();
  // Each takes the longer the more faces there are. Without a parting the first tries tell.
  const int mostFailures = std::clamp(1200 / faces.Extent(), 2, hasParting ? 12 : 4);
  const double reach = FindReach(iSolid, iRequest);
  MouldSkin skin(iSolid, iRequest);
  std::vector<IdleCut> idleCuts;
  auto drafter = std::make_unique<MouldDrafter>(iSolid, iRequest, skin, idleCuts);
  // To add matter above a parting is to fill undercuts, too.
  const bool hasWhole = hasParting && (iRequest.IsAdding || drafter->HasRest());
  const std::vector<TopoDS_Shape> rims = drafter->ChooseRims(iOfThinWalls);
  constexpr double least = 0.01;  // of the skin: pieces of walls that are covered elsewhere
  if (rims.empty() || !(hasWhole || drafter->GetOpenArea() > least * AreaOf(iSolid))) return {};
  std::vector<std::span<const TopoDS_Shape>> open{rims};
  for (int failures = 0; failures < mostFailures && !open.empty();) {
    const std::span<const TopoDS_Shape> piece = open.back();
    open.pop_back();
    auto next = std::make_unique<MouldDrafter>(*drafter);
    bool isRight = false;
    try {
      isRight = next->HangStripsFrom(piece);
      const TopoDS_Shape drafted = next->GetDraft().Shape;
      // Ends of strips may cut deep into the solid.
      isRight = isRight && (iRequest.IsAdding || !skin.IsLeft(drafted, reach)) && IsDraftOf(drafted, iSolid, iRequest);
    } catch (const Standard_Failure&) {
    }
    if (isRight) {
      drafter = std::move(next);
      continue;
    }
    ++failures;
    if (piece.size() > 1) {
      open.push_back(piece.subspan(piece.size() / 2));
      open.push_back(piece.first(piece.size() / 2));
    }
  }
  const MouldDraft draft = drafter->GetDraft();
  if (draft.Shape.IsNull()) return draft;
  // Crumbs don't count.
  if (!hasParting && AreaOfLeaning(draft) < least / 4 * AreaOf(iSolid)) return {};
  constexpr double precision = 1e-6;
  const double change = VolumeInside(draft.Shape, precision) - VolumeInside(iSolid, precision);
  return (change > 0) == iRequest.IsAdding ? draft : MouldDraft();
}

// With the shadows of bosses filled.
static MouldDraft DraftFilled(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  const FilledShadows filled = FillShadows(iSolid, iRequest.Pull, MakeWideParting(iSolid, iRequest.Parting));
  if (filled.Shape.IsNull()) return {};
  TopTools_MapOfShape kept;
  for (const TopoDS_Face& face : iRequest.Kept) kept.Add(face);
  MouldDraftRequest request = iRequest;
  request.Kept.clear();
  kept = ImagesOf(kept, filled.Images);
  for (TopTools_MapOfShape::Iterator face(kept); face.More(); face.Next()) request.Kept.push_back(TopoDS::Face(face.Value()));
  MouldDraft draft = DraftWalls(filled.Shape, request);
  if (draft.Shape.IsNull()) return {};
  // Back to the solid's own cells.
  TopTools_DataMapOfShapeListOfShape images = filled.Images, leaning;
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(filled.Images); old.More(); old.Next())
    for (const TopoDS_Shape& between : old.Value())
      if (const TopTools_ListOfShape* const walls = draft.Leaning.Seek(between)) {
        if (!leaning.IsBound(old.Key())) leaning.Bind(old.Key(), {});
        for (const TopoDS_Shape& wall : *walls) leaning.ChangeFind(old.Key()).Append(wall);
      }
  for (TopTools_DataMapOfShapeListOfShape::Iterator wall(draft.Leaning); wall.More(); wall.Next()) {
    if (!draft.Images.IsBound(wall.Key())) draft.Images.Bind(wall.Key(), {});
    if (!filled.Images.IsBound(wall.Key()) && !leaning.IsBound(wall.Key())) leaning.Bind(wall.Key(), wall.Value());
  }
  FollowImages(images, draft.Images);
  draft.Images = images;
  draft.Leaning = leaning;
  if (!iRequest.IsAdding) draft = TakeFromSolid(draft, iSolid, filled);
  // What is taken from the solid may lie in the shadows alone, which leaves nothing that leans.
  if (draft.Leaning.IsEmpty()) return {};
  FacesAlong parting(iRequest.Parting, iRequest.Pull);
  const TopTools_MapOfShape ofWalls = FindFacesOf({&draft.Images, &draft.Leaning}, [&](const TopoDS_Face& iFace) {
    return AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      return iNormal * gp_Vec(iRequest.Pull) < std::sin(iRequest.Angle) - LeastRise && parting.Meet(iPoint, -Far, -1e-4);
    });
  });
  const double wrong =
      MouldSkin(iSolid, iRequest).FindWrongArea(draft.Shape, WithFaces(iSolid, draft.Rounds), [&](const TopoDS_Shape& iFace) {
        return ofWalls.Contains(iFace);
      });
  return wrong == 0 ? draft : MouldDraft();
}

MouldDraft DraftForMould(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  const bool hasParting = TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More();
  if (hasParting) try {
      if (const MouldDraft draft = DraftFilled(iSolid, iRequest); !draft.Shape.IsNull()) return draft;
    } catch (const DraftFailure&) {
    } catch (const Standard_Failure&) {
    }
  MouldDraft draft = DraftWalls(iSolid, iRequest);
  if (draft.Shape.IsNull()) draft = DraftPieces(iSolid, iRequest, false);
  if (draft.Shape.IsNull() && !hasParting && !iRequest.IsAdding) draft = DraftPieces(iSolid, iRequest, true);
  return draft;
}

namespace {

// Whether a solid has lost more at the other one's skin than drafts take away, such as a boss on a wall.
bool LacksFeature(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOther, double iReach) {
  constexpr double tolerance = 1e-3;
  TopTools_IndexedMapOfShape current;
  TopExp::MapShapes(iSolid, TopAbs_FACE, current);
  BRepClass3d_SolidClassifier inSolid(iSolid), inOther(iOther);
  for (TopExp_Explorer face(iOther, TopAbs_FACE); face.More(); face.Next())
    if (!current.Contains(face.Current()) &&
        AnyPlace(TopoDS::Face(face.Current()), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
          const bool isGone = std::ranges::any_of(std::array{1., 0.3, 0.1}, [&](double iShare) {  // it may be thin
            const gp_Pnt inside = iPoint.Translated(iNormal * (-iShare * iReach));
            inSolid.Perform(inside, tolerance);
            if (inSolid.State() != TopAbs_OUT) return false;
            inOther.Perform(inside, tolerance);
            return inOther.State() == TopAbs_IN;
          });
          if (!isGone) return false;
          const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), iSolid);
          return distance.IsDone() && distance.Value() > iReach;
        }))
      return true;
  return false;
}

// The engine's classifier misses some places of swept faces.
bool IsOnSkin(const gp_Pnt& iPoint, const TopoDS_Shape& iSolid) {
  for (TopExp_Explorer shell(iSolid, TopAbs_SHELL); shell.More(); shell.Next())
    if (LiesOnNeutral(iPoint, shell.Current())) return true;
  return false;
}

}  // namespace

bool IsDraftOf(const TopoDS_Shape& iDrafted, const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double tolerance = 1e-3, mostPatches = 0.005;  // of the leaning faces' area: where walls meet there may be thin ones
  const gp_Vec pull(iRequest.Pull);
  const double sine = std::sin(iRequest.Angle);
  FacesAlong parting(iRequest.Parting, iRequest.Pull);
  Overhangs overhangs(iDrafted, iRequest.Pull);
  TopTools_IndexedMapOfShape old, current;
  TopExp::MapShapes(iSolid, TopAbs_FACE, old);
  TopExp::MapShapes(iDrafted, TopAbs_FACE, current);
  BRepClass3d_SolidClassifier before(iSolid), after(iDrafted);
  for (int k = 1; k <= old.Extent(); ++k)
    if (!current.Contains(old(k)) && AnyPlace(TopoDS::Face(old(k)), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
          if (iNormal * pull < sine) return false;  // walls go
          after.Perform(iPoint, tolerance);
          return after.State() == (iRequest.IsAdding ? TopAbs_OUT : TopAbs_IN);
        }))
      return false;
  double leaning = 0, patches = 0;
  for (int k = 1; k <= current.Extent(); ++k) {
    if (old.Contains(current(k))) continue;
    bool isLeaning = false;
    const bool isPatch = AnyPlace(TopoDS::Face(current(k)), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      const bool leans = std::abs(iNormal * pull - sine) < LeastRise;
      if (leans && isLeaning) return false;
      before.Perform(iPoint, tolerance);
      const bool isNew = before.State() != TopAbs_ON && !parting.Meet(iPoint, -tolerance, tolerance) && !IsOnSkin(iPoint, iSolid);
      isLeaning = isLeaning || (leans && isNew);  // what leaned before may be covered
      return !leans && isNew;
    });
    if (isLeaning && overhangs.Cover(TopoDS::Face(current(k)))) return false;
    if (isLeaning || isPatch) (isPatch ? patches : leaning) += AreaOf(current(k));
  }
  const double reach = FindReach(iSolid, iRequest);
  return patches <= mostPatches * leaning &&
         !(iRequest.IsAdding ? LacksFeature(iSolid, iDrafted, reach) : LacksFeature(iDrafted, iSolid, reach));
}
