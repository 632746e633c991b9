#include "round/SewnJudge.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>

#include "cut/SewnFaces.h"
#include "engine/SkinMesher.h"
#include "engine/ZorShapeParts.h"
#include "judge/FileCheck.h"
#include "judge/MeshCheck.h"
#include "round/PlaceBoxes.h"
#include "round/StripSpots.h"

namespace {

double FindLargestAngle(const FaceNet& iNet, int iEdge, std::initializer_list<double> iRatios) {
  double largest = 0;
  for (const double ratio : iRatios) largest = std::max(largest, std::abs(iNet.AngleAt(iNet.BordersOf(iEdge)[0], ratio)));
  return largest;
}

// Along hardly anything a little more isn't worth a strip.
double LeastKink(const TopoDS_Edge& iEdge, double iRadius) {
  return GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(iEdge)) < 0.05 * iRadius ? 0.02 : SmoothAngle;
}

// Where borders of the faces among these cells run across each other: strips that want the same place.
std::vector<Bnd_Box> FindCrossings(const std::vector<TopoDS_Shape>& iCells, double iDeflection) {
  std::vector<TopoDS_Shape> faces = iCells;
  std::erase_if(faces, [](const TopoDS_Shape& iCell) { return iCell.ShapeType() != TopAbs_FACE; });
  const FaceNet net(GatherShapes(faces), iDeflection);
  std::vector<Bnd_Box> places;
  const auto cross = [&](int iFace, int iFirst, int iSecond) {
    const std::vector<gp_Pnt2d>&first = net.GetLine(iFirst).Points, &second = net.GetLine(iSecond).Points;
    for (std::size_t i = 0; i + 1 < first.size(); ++i)
      for (std::size_t j = 0; j + 1 < second.size(); ++j) {
        const gp_Vec2d own(first[i], first[i + 1]), other(second[j], second[j + 1]), between(first[i], second[j]);
        const double area = own.Crossed(other);
        if (area == 0) continue;
        const double share = between.Crossed(other) / area, mate = between.Crossed(own) / area;
        constexpr double beside = 1e-6;  // neighbours have a common end
        if (!(std::min(share, mate) > beside && std::max(share, mate) < 1 - beside)) continue;
        Bnd_Box& place = places.emplace_back();
        place.Set(gp_Pnt(net.Evaluate(iFace, first[i].Translated(own * share)).Point.XYZ()));
        place.Enlarge(iDeflection);
      }
  };
  for (int face = 0; face < net.GetFaceCount(); ++face)
    for (const int border : net.GetFace(face).Borders)
      net.VisitBorders(face, net.GetBorder(border).Low, net.GetBorder(border).High, [&](int iOther) {
        if (iOther > border) cross(face, border, iOther);
      });
  return places;
}

// A loop that touches itself may have no one way round.
bool HasBrokenLoop(const TopoDS_Shape& iFace) {
  const TopoDS_Face face = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  for (TopExp_Explorer wire(face, TopAbs_WIRE); wire.More(); wire.Next()) {
    int count = 0;
    for (TopoDS_Iterator edge(wire.Current()); edge.More(); edge.Next()) ++count;
    for (BRepTools_WireExplorer edge(TopoDS::Wire(wire.Current()), face); edge.More(); edge.Next()) --count;
    if (count != 0) return true;
  }
  return false;
}

bool HasVanishedEdge(const TopoDS_Shape& iFace, const FaceNet& iBefore) {
  return std::ranges::any_of(EdgesIn(iFace), [&](const TopoDS_Edge& iEdge) { return HasVanished(iEdge, iBefore); });
}

// Where a strip goes on from a stop, nothing may be left of that between both. What is narrower than its edges may be off has no
// area, either: from a file it may come back inside out.
bool HasNoArea(const TopoDS_Shape& iFace, double iDeflection) {
  const TopoDS_Face& face = TopoDS::Face(iFace);
  if (BRepAdaptor_Surface(face, false).GetType() != GeomAbs_Plane) return false;
  double least = 0;
  for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    least += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge)) * std::max(1e-3 * iDeflection, BRep_Tool::Tolerance(edge) / 2);
  }
  return std::abs(AreaOfFlat(TopoDS::Face(face.Oriented(TopAbs_FORWARD)))) < least;
}

std::vector<TopoDS_Shape> FindCornersOfLoops(const TopoDS_Shape& iFace) {  // that several have
  std::vector<TopoDS_Shape> corners;
  TopTools_MapOfShape others;
  for (TopExp_Explorer wire(iFace, TopAbs_WIRE); wire.More(); wire.Next()) {
    TopTools_IndexedMapOfShape own;
    TopExp::MapShapes(wire.Current(), TopAbs_VERTEX, own);
    for (int k = 1; k <= own.Extent(); ++k)
      if (!others.Add(own(k))) corners.push_back(own(k));
  }
  return corners;
}

// Whether sewing has pulled borders that run along each other there to one place: to tell who of them is on which side is chance.
bool IsPulledTogether(const TopoDS_Shape& iFace, const TopoDS_Shape& iCorner) {
  constexpr double precise = 1e-5, alike = 1e-3;
  const TopoDS_Vertex& corner = TopoDS::Vertex(iCorner);
  if (BRep_Tool::Tolerance(corner) < precise) return false;
  std::vector<gp_Vec> ways;
  for (const TopoDS_Edge& edge : EdgesIn(iFace)) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(edge, ends[0], ends[1]);
    const BRepAdaptor_Curve curve(edge);
    for (const int end : {0, 1}) {
      if (!ends[end].IsSame(corner)) continue;
      gp_Pnt at;
      gp_Vec way;
      curve.D1(end ? curve.LastParameter() : curve.FirstParameter(), at, way);
      if (way.Magnitude() > 0) ways.push_back(way.Normalized());
    }
  }
  // Each loop brings two: more than these lie on one line.
  return std::ranges::any_of(ways, [&](const gp_Vec& iWay) {
    return std::ranges::count_if(ways, [&](const gp_Vec& iOther) { return (iWay ^ iOther).Magnitude() < alike; }) > 2;
  });
}

// Where loops of one face touch each other and a file doesn't keep them apart, as they have a common tangent there.
std::vector<TopoDS_Shape> FindTouchingCorners(const std::vector<TopoDS_Shape>& iFaces) {
  std::vector<TopoDS_Shape> touching;
  for (const TopoDS_Shape& face : iFaces) {
    const std::vector<TopoDS_Shape> corners = FindCornersOfLoops(face);
    const auto isPulled = [&](const TopoDS_Shape& iCorner) { return IsPulledTogether(face, iCorner); };
    if (!corners.empty() && (std::ranges::any_of(corners, isPulled) || !StaysInFile(WithLoopsAt(face, corners))))
      touching.insert(touching.end(), corners.begin(), corners.end());
  }
  return touching;
}

// Edges at which a flat face turns back onto another one: between both is no matter, or a mere crack. The engine doesn't mind.
std::vector<TopoDS_Shape> FindFolds(const std::vector<TopoDS_Shape>& iFaces) {
  constexpr double opposite = 1e-12;
  const auto wayOut = [](const TopoDS_Shape& iFace) {
    const gp_Ax3 place = BRepAdaptor_Surface(TopoDS::Face(iFace), false).Plane().Position();
    return (gp_Vec(place.XDirection()) ^ gp_Vec(place.YDirection())) * (iFace.Orientation() == TopAbs_REVERSED ? -1 : 1);
  };
  std::vector<TopoDS_Shape> flat = iFaces, folds;
  std::erase_if(
      flat, [](const TopoDS_Shape& iFace) { return BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() != GeomAbs_Plane; });
  TopTools_IndexedDataMapOfShapeListOfShape edges;
  TopExp::MapShapesAndUniqueAncestors(GatherShapes(flat), TopAbs_EDGE, TopAbs_FACE, edges);
  for (int k = 1; k <= edges.Extent(); ++k)
    if (edges(k).Extent() == 2 && wayOut(edges(k).First()) * wayOut(edges(k).Last()) < -1 + opposite)
      folds.push_back(edges.FindKey(k));
  return folds;
}

// Free surfaces that fill a corner may wind so much that they have no mesh.
std::vector<TopoDS_Shape> FindWound(const std::vector<TopoDS_Shape>& iFaces, double iRadius) {
  constexpr double sag = 0.04, least = 0.5;  // in radii; slivers do no harm
  std::vector<TopoDS_Face> fills;
  for (const TopoDS_Shape& shape : iFaces)
    if (const TopoDS_Face& face = TopoDS::Face(shape); BRepAdaptor_Surface(face, false).GetType() == GeomAbs_BSplineSurface &&
                                                       ExtentOf(BoxOf({face})) > std::pow(least * iRadius, 2))
      fills.push_back(face);
  if (fills.empty()) return {};
  SkinMesher mesher(fills, {}, {.Sag = sag * iRadius, .Step = 1e30, .Angle = 1});
  mesher.Run();
  std::vector<TopoDS_Shape> wound;
  for (std::size_t k = 0; k < fills.size(); ++k)
    if (mesher.Faces[k].IsMissing) wound.push_back(fills[k]);
  return wound;
}

}  // namespace

bool HasVanished(const TopoDS_Edge& iEdge, const FaceNet& iBefore) {
  constexpr double onePlace = 1e-6;
  TopoDS_Vertex ends[2];
  TopExp::Vertices(iEdge, ends[0], ends[1]);
  return !BRep_Tool::Degenerated(iEdge) && !ends[0].IsNull() && !ends[1].IsNull() &&
         BRep_Tool::Pnt(ends[0]).Distance(BRep_Tool::Pnt(ends[1])) < std::max(onePlace, BRep_Tool::Tolerance(iEdge)) &&
         iBefore.FindEdge(iEdge) < 0 && GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(iEdge)) < 4 * iBefore.GetDeflection();
}

// Where a strip doesn't touch what it ends on: two that overlap by little may be sewn together, with a kink between them. Also
// where one doesn't go on smoothly into the balls at its end.
std::vector<TopoDS_Shape> SewnJudge::FindKinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters,
                                               const std::vector<TopoDS_Shape>& iNewFaces) const {
  std::vector<TopoDS_Shape> faces = iNewFaces, tracks, kinks;
  const auto goesOn = [](const StripTip& iTip) {
    return iTip.Edge >= 0 && (iTip.How == StripFinish::Ball || iTip.How == StripFinish::Step || iTip.How == StripFinish::Strait);
  };
  double smallest = 1e300;
  for (const StripCluster& cluster : iClusters) {
    if (std::ranges::any_of(cluster.Chains, [&](int iChain) { return _View.Plan.Chains[iChain].Way.IsFlat; })) continue;
    for (const StripCell& cell : cluster.New)  // also of steps and half balls
      if (const TopTools_ListOfShape* const images = cell.Wall > 0 ? iResult.Images.Seek(cell.Cell) : nullptr)
        for (const TopoDS_Shape& image : *images) {
          tracks.push_back(image);
          if (const int old = _Solid.Net().FindEdge(image); old >= 0)
            for (const int border : _Solid.Net().BordersOf(old)) faces.push_back(_Solid.FaceOf(border));
        }
    for (const int index : cluster.Chains) {
      const StripChain& chain = _View.Plan.Chains[index];
      smallest = std::min(smallest, chain.Radius);
      for (const StripTip& tip : chain.Tips)
        if (goesOn(tip) && !tip.End.Edge.IsNull()) {
          const TopTools_ListOfShape* const images = iResult.Images.Seek(tip.End.Edge);
          if (images)
            tracks.insert(tracks.end(), images->begin(), images->end());
          else
            tracks.push_back(tip.End.Edge);
        }
    }
  }
  const FaceNet net(GatherShapes(faces), 1e-3 * smallest);
  for (const TopoDS_Shape& track : tracks) {
    const int edge = net.FindEdge(track);
    if (edge >= 0 && net.BordersOf(edge).size() == 2 &&
        FindLargestAngle(net, edge, {0.25, 0.5, 0.75}) > LeastKink(net.GetEdge(edge), smallest))
      kinks.push_back(track);
  }
  if (kinks.empty()) return kinks;
  // Where a wall was just as high as the ball its other rim stays.
  TopTools_MapOfShape rims;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) {
    if (!_Solid.IsSharp(edge)) continue;
    rims.Add(_Solid.Net().GetEdge(edge));
    if (const TopTools_ListOfShape* const images = iResult.Images.Seek(_Solid.Net().GetEdge(edge)))
      for (const TopoDS_Shape& image : *images) rims.Add(image);
  }
  std::erase_if(kinks, [&](const TopoDS_Shape& iTrack) { return rims.Contains(iTrack); });
  return kinks;
}

// Faces that have gone though they lie far from all balls: those of a pin, of which the strip beside it took the foot.
std::vector<TopoDS_Shape> SewnJudge::FindLost(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters,
                                              const std::vector<TopoDS_Shape>& iGone) const {
  constexpr double slack = 0.5;  // in radii
  const auto isTaken = [&](const gp_Vec& iPoint, const StripChain& iChain) {
    double farthest = 0;  // from the ball's centre to the edge
    for (const int edge : iChain.Of.Edges)
      farthest = std::max(farthest, 1 / std::max(0.1, std::cos(FindLargestAngle(_Solid.Net(), edge, {0, 0.5, 1}) / 2)));
    double reach = (farthest + slack) * iChain.Radius;
    if (iChain.Way.Patches.empty()) {  // of a step, which is as wide as two balls that touch
      reach += farthest * iChain.Radius;
      return std::ranges::any_of(iChain.Of.Edges, [&](int iEdge) { return _Solid.Net().GapToLine(iEdge, iPoint) < reach; });
    }
    StripSpot spot;
    return NearestSpot(SpotsNear(iChain.Way, iPoint, 4 * reach), iPoint, reach, spot) < reach;
  };
  const auto isLost = [&](const TopoDS_Shape& iFace) {
    if (const TopTools_ListOfShape* const images = iResult.Images.Seek(iFace); images && !images->IsEmpty()) return false;
    for (TopExp_Explorer vertex(iFace, TopAbs_VERTEX); vertex.More(); vertex.Next()) {
      const gp_Vec point(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ());
      if (std::ranges::none_of(iClusters, [&](const StripCluster& iCluster) {
            return std::ranges::any_of(iCluster.Chains, [&](int iChain) { return isTaken(point, _View.Plan.Chains[iChain]); });
          }))
        return true;
    }
    return false;
  };
  std::vector<TopoDS_Shape> lost;
  std::ranges::copy_if(iGone, std::back_inserter(lost), isLost);
  return lost;
}

int SewnJudge::CountNewKinks(const TrimSewResult& iResult, double iRadius) const {
  constexpr double mostAngle = 0.25;
  TopTools_MapOfShape old;
  for (TopTools_DataMapOfShapeListOfShape::Iterator cell(iResult.Images); cell.More(); cell.Next())
    if (_Solid.Net().FindEdge(cell.Key()) >= 0)
      for (const TopoDS_Shape& image : cell.Value()) old.Add(image);
  const FaceNet net(GatherShapes(FindFacesOnlyIn(iResult.Shape, _View.Progress.Shape)), _Solid.Net().GetDeflection());
  int count = 0;
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge) {
    const std::vector<int>& borders = net.BordersOf(edge);
    if (borders.size() != 2 || old.Contains(net.GetEdge(edge)) || _Solid.Net().FindEdge(net.GetEdge(edge)) >= 0) continue;
    const double largest = FindLargestAngle(net, edge, {0.02, 0.25, 0.5, 0.75, 0.98});
    count += largest < mostAngle && largest > LeastKink(net.GetEdge(edge), iRadius);
  }
  return count;
}

bool SewnJudge::IsSound(const TrimSewResult& iResult, const TopoDS_Shape& iTarget, const std::vector<StripCluster>& iClusters,
                        std::vector<Bnd_Box>& oBadPlaces) const {
  const auto blame = [&](const std::vector<TopoDS_Shape>& iCells) {
    for (const TopoDS_Shape& cell : iCells) oBadPlaces.push_back(FindBoxOfCell(cell));
    return false;
  };
  for (const gp_Pnt& place : iResult.Places) oBadPlaces.emplace_back().Set(place);
  if (iResult.Shape.IsNull()) return !iResult.Places.empty() ? false : blame(iResult.Refused);
  // Of one that was cut too much other parts may fit: its edges would come again and again.
  const auto isUntouched = [&](int iChain) {
    return std::ranges::none_of(_View.Plan.Chains[iChain].Of.Edges,
                                [&](int iEdge) { return iResult.Images.IsBound(_Solid.Net().GetEdge(iEdge)); });
  };
  if (std::ranges::any_of(iClusters,
                          [&](const StripCluster& iCluster) { return std::ranges::any_of(iCluster.Chains, isUntouched); }))
    return false;
  double change = 0, slack = 0, largest = 0;
  std::vector<MissingFace> missing;
  for (const StripCluster& cluster : iClusters) {
    change += cluster.Change;
    slack += cluster.Slack;
    missing.insert(missing.end(), cluster.Missing.begin(), cluster.Missing.end());
    for (const int chain : cluster.Chains) largest = std::max(largest, _View.Plan.Chains[chain].Radius);
  }
  const std::vector<TopoDS_Shape> gone = FindFacesOnlyIn(iTarget, iResult.Shape), added = FindFacesOnlyIn(iResult.Shape, iTarget);
  const double leastGap = 6.5e-3 * largest;
  const auto isPrecise = [&](const TopoDS_Edge& iEdge) { return 3 * BRep_Tool::Tolerance(iEdge) < leastGap; };
  const double mostGap = std::clamp(2 * FindLargestGap(gone, isPrecise), leastGap, 2e-2 * largest);  // about as it was there
  KnownFaces* const known = _View.Task.Known.get();
  const std::vector<TopoDS_Shape> invalid = SettleNewFaces(added, iTarget, mostGap, known);
  if (!invalid.empty()) {
    const std::vector<Bnd_Box> crossings = FindCrossings(invalid, _Solid.Net().GetDeflection());
    oBadPlaces.insert(oBadPlaces.end(), crossings.begin(), crossings.end());
    return !crossings.empty() ? false : blame(invalid);
  }
  if (const std::vector<TopoDS_Shape> lost = FindLost(iResult, iClusters, gone); !lost.empty()) return blame(lost);
  constexpr double widestGap = 5e-3, openGap = 0.05;  // in radii
  const auto isOld = [&](const TopoDS_Edge& iEdge) { return _Solid.Net().FindEdge(iEdge) >= 0; };
  const auto isBroken = [&](const TopoDS_Shape& iFace) {
    return HasBrokenLoop(iFace) || HasVanishedEdge(iFace, _Solid.Net()) || HasNoArea(iFace, _Solid.Net().GetDeflection()) ||
           FindLargestGap({iFace}, isOld) > openGap * largest || HidesGapsFromFile(iFace, widestGap * largest, isOld, known);
  };
  if (const auto broken = std::ranges::find_if(added, isBroken); broken != added.end()) return blame({*broken});
  // Also where they touched before: once they have changed elsewhere, a file may no longer keep them apart.
  if (const std::vector<TopoDS_Shape> touching = FindTouchingCorners(added);
      !touching.empty() && touching.size() > FindTouchingCorners(gone).size())
    return blame(touching);
  if (const std::vector<TopoDS_Shape> folds = FindFolds(added); !folds.empty() && folds.size() > FindFolds(gone).size())
    return blame(folds);
  if (const std::vector<TopoDS_Shape> kinks = FindKinks(iResult, iClusters, added); !kinks.empty()) return blame(kinks);
  if (!(std::abs(_Volumes.FindChange(gone, added, missing) - change) <= slack)) return false;
  const auto hasNoMesh = [&](const TopoDS_Shape& iFace) {
    constexpr double nearest = 0.01;  // in radii
    return !CanBeMeshed(TopoDS::Face(iFace), largest, nearest * largest, isOld, known);
  };
  if (const auto bare = std::ranges::find_if(added, hasNoMesh); bare != added.end()) return blame({*bare});
  const std::vector<TopoDS_Shape> wound = FindWound(added, largest);
  return wound.empty() || blame(wound);
}
