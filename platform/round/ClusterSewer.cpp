#include "round/ClusterSewer.h"

#include <BRepBndLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>

#include "cut/SewnFaces.h"
#include "engine/CleanOutlines.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "round/PlaceBoxes.h"
#include "round/SkinExchange.h"

std::vector<Bnd_Box> FindReach(const RoundingPlan& iPlan, const StripCluster& iCluster) {
  double largest = 0;
  for (const int chain : iCluster.Chains) largest = std::max(largest, iPlan.Chains[chain].Radius);
  std::vector<Bnd_Box> reach;
  for (const TopoDS_Face& face : iCluster.Faces) reach.emplace_back(BoxOf({face})).Enlarge(2 * largest);
  return reach;
}

// The faces of the solid that the clusters can change, as a skin: what lies farther away only costs time. The solid itself where
// they are most of it, or where it isn't plain that the rest stays.
TopoDS_Shape ClusterSewer::FindSkinAround(const std::vector<StripCluster>& iClusters) const {
  const auto hasLids = [](const StripCluster& iCluster) { return !iCluster.Lids.empty(); };
  if (std::ranges::any_of(iClusters, hasLids) || _View.Progress.Shape.ShapeType() != TopAbs_SOLID ||
      _View.Progress.Shape.NbChildren() != 1)
    return _View.Progress.Shape;
  std::vector<ZorMathBox> boxes;
  Bnd_Box around;
  for (const StripCluster& cluster : iClusters)
    for (const Bnd_Box& box : FindReach(_View.Plan, cluster)) {
      boxes.push_back(FromEngine(box));
      around.Add(box);
    }
  const ZorBoxTree reach(boxes);
  TopoDS_Shell skin;
  BRep_Builder().MakeShell(skin);
  int count = 0, near = 0;
  for (TopExp_Explorer face(_View.Progress.Shape, TopAbs_FACE); face.More(); face.Next(), ++count) {
    const Bnd_Box& box = _Solid.BoxOfFace(face.Current());
    if (box.IsOut(around) || reach.FindMeeting(FromEngine(box)).empty()) continue;
    BRep_Builder().Add(skin, face.Current());
    ++near;
  }
  return 2 * near < count ? TopoDS_Shape(skin) : _View.Progress.Shape;
}

// Whether borders may cross each other beside a corner, farther away than the one tolerance covers and within the other.
static bool IsAnyBesideCorner(const std::vector<Bnd_Box>& iPlaces, const std::vector<TopoDS_Shape>& iFaces, double iCovered,
                              double iReach) {
  TopTools_IndexedMapOfShape corners;
  for (const TopoDS_Shape& face : iFaces) TopExp::MapShapes(face, TopAbs_VERTEX, corners);
  return std::ranges::any_of(iPlaces, [&](const Bnd_Box& iPlace) {
    if (iPlace.IsVoid() || iPlace.IsWhole() || iPlace.SquareExtent() > iReach * iReach)
      return true;  // a cell, and anywhere in it
    const gp_Pnt middle((iPlace.CornerMin().XYZ() + iPlace.CornerMax().XYZ()) / 2);
    return std::any_of(corners.cbegin(), corners.cend(), [&](const TopoDS_Shape& iCorner) {
      const double distance = BRep_Tool::Pnt(TopoDS::Vertex(iCorner)).Distance(middle);
      return distance > iCovered && distance < iReach;
    });
  });
}

double ClusterSewer::FindShortestEdge(const StripCluster& iCluster) const {
  double shortest = 1e300;
  for (const int chain : iCluster.Chains)
    for (const int edge : _View.Plan.Chains[chain].Of.Edges) shortest = std::min(shortest, _Solid.LengthOf(edge));
  return shortest;
}

// Two edges that run to one tip and back, between the same two faces: nothing but a hair of one of them is left there, on which
// meshes go wrong.
struct Hair {
  TopoDS_Edge Edges[2];
  TopoDS_Vertex Roots[2];  // maybe the same
};
static std::vector<Hair> FindHairs(const std::vector<TopoDS_Shape>& iFaces) {
  TopTools_IndexedDataMapOfShapeListOfShape edges, faces;
  TopExp::MapShapesAndUniqueAncestors(GatherShapes(iFaces), TopAbs_VERTEX, TopAbs_EDGE, edges);
  std::vector<Hair> hairs;
  for (int tip = 1; tip <= edges.Extent(); ++tip) {
    if (edges(tip).Extent() != 2) continue;
    Hair hair{{TopoDS::Edge(edges(tip).First()), TopoDS::Edge(edges(tip).Last())}, {}};
    for (const int side : {0, 1}) {
      TopoDS_Vertex ends[2];
      TopExp::Vertices(hair.Edges[side], ends[0], ends[1]);
      hair.Roots[side] = ends[ends[0].IsSame(edges.FindKey(tip)) ? 1 : 0];
    }
    const auto& [one, other] = hair.Roots;
    if (one.IsNull() || other.IsNull() || one.IsSame(edges.FindKey(tip)) || other.IsSame(edges.FindKey(tip))) continue;
    const double gap = BRep_Tool::Pnt(one).Distance(BRep_Tool::Pnt(other));
    if (gap > BRep_Tool::Tolerance(one) + BRep_Tool::Tolerance(other) || !RunTogether(hair.Edges[0], hair.Edges[1])) continue;
    if (faces.IsEmpty()) TopExp::MapShapesAndUniqueAncestors(GatherShapes(iFaces), TopAbs_EDGE, TopAbs_FACE, faces);
    const TopTools_ListOfShape &beside = faces.FindFromKey(hair.Edges[0]), &besideOther = faces.FindFromKey(hair.Edges[1]);
    if (beside.Extent() == 2 && besideOther.Contains(beside.First()) && besideOther.Contains(beside.Last()))
      hairs.push_back(hair);
  }
  return hairs;
}

// Where a strip passes narrow faces near a corner, edges may be left that have vanished. Their ends become one. Hairs go, too.
static void DropVanishedEdges(const TopoDS_Shape& iTarget, const FaceNet& iBefore, TrimSewResult& ioResult) {
  if (ioResult.Shape.IsNull()) return;
  const std::vector<TopoDS_Shape> added = FindFacesOnlyIn(ioResult.Shape, iTarget);
  const std::vector<Hair> hairs = FindHairs(added);
  std::vector<TopoDS_Edge> vanished;
  for (const TopoDS_Edge& edge : EdgesIn(GatherShapes(added)))
    if (HasVanished(edge, iBefore)) vanished.push_back(edge);
  if (vanished.empty() && hairs.empty()) return;
  ShapeBuild_ReShape exchange;
  for (const Hair& hair : hairs) {
    for (const TopoDS_Edge& edge : hair.Edges) exchange.Remove(edge);
    if (!hair.Roots[0].IsSame(hair.Roots[1]))
      exchange.Replace(hair.Roots[1].Oriented(TopAbs_FORWARD), hair.Roots[0].Oriented(TopAbs_FORWARD));
  }
  DrawTogether(vanished, exchange);
  ioResult.Shape = exchange.Apply(ioResult.Shape);
  ExchangeImages(exchange, ioResult.Images);
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE}) {
    TopTools_IndexedMapOfShape old, after;
    TopExp::MapShapes(iTarget, kind, old);
    TopExp::MapShapes(ioResult.Shape, kind, after);
    for (int i = 1; i <= old.Extent(); ++i)
      if (!after.Contains(old(i)) && ioResult.Images.Bind(old(i), {}))
        ioResult.Images.ChangeFind(old(i)).Append(exchange.Apply(old(i)));
  }
}

// The clusters' faces in place of what they cut off, sound or not. Kinks are worth finer tolerances.
bool ClusterSewer::SewInto(const TopoDS_Shape& iTarget, const std::vector<StripCluster>& iClusters, TrimSewResult& oResult,
                           std::vector<Bnd_Box>& oBadPlaces) {
  std::vector<TopoDS_Shape> faces;
  TrimSewOptions options;
  options.Surfaces = &_Surfaces;
  double smallest = 1e300;
  for (const StripCluster& cluster : iClusters) {
    faces.insert(faces.end(), cluster.Faces.begin(), cluster.Faces.end());
    options.Curves.insert(options.Curves.end(), cluster.Curves.begin(), cluster.Curves.end());
    for (const int chain : cluster.Chains) smallest = std::min(smallest, _View.Plan.Chains[chain].Radius);
  }
  constexpr double finestTolerance = 4e-5, fineTolerance = 3e-4, usualTolerance = 2e-3, largeTolerance = 6e-3;
  const bool isOneSize =
      std::ranges::all_of(_View.Task.Asked, [&](const EdgeToRound& iEdge) { return iEdge.Radius == smallest; });
  if (isOneSize) options.Cuts = &_Cuts;
  constexpr std::size_t newFace = 10;  // takes as long as many old ones
  const std::size_t effort = PartsOfKind(iTarget, TopAbs_FACE).size() + newFace * faces.size();
  const auto sew = [&](double iTolerance) {
    oBadPlaces.clear();
    _Notes.Effort += effort;
    if (iTolerance != usualTolerance) options.Cuts = nullptr;
    try {
      oResult = TrimAndSew(iTarget, GatherShapes(faces), iTolerance * smallest, options);
      DropVanishedEdges(iTarget, _Solid.Net(), oResult);
      return _Judge.IsSound(oResult, iTarget, iClusters, oBadPlaces);
    } catch (const Standard_Failure&) {  // as if refused
      return false;
    }
  };
  bool isSound = sew(usualTolerance);
  // Borders that meet at a small angle cross each other beside their common vertex, unless it is larger.
  if (!isSound && iClusters.size() == 1 && !oResult.Shape.IsNull() &&
      IsAnyBesideCorner(oBadPlaces, FindFacesOnlyIn(oResult.Shape, iTarget), usualTolerance * smallest,
                        largeTolerance * smallest)) {
    const std::vector<Bnd_Box> before = oBadPlaces;
    isSound = sew(largeTolerance);
    if (!isSound && SmallestExtent(before) < SmallestExtent(oBadPlaces)) oBadPlaces = before;
  }
  // A wall as narrow as the tolerance, as beside a seam, would close with it.
  if (!isSound && iClusters.size() == 1)
    if (const double narrowest = FindShortestEdge(iClusters[0]) / smallest; narrowest <= largeTolerance)
      isSound = sew(std::max(narrowest / 4, finestTolerance));
  // A contact that lies just beyond a smooth border is taken to lie before it. In the end there is nothing else to try.
  if (!isSound && iClusters.size() == 1 && _View.Progress.Phase != RoundingPhase::Rounds) {
    const std::vector<Bnd_Box> before = oBadPlaces;
    isSound = sew(fineTolerance);
    if (!isSound) oBadPlaces = before;
  }
  if (!isSound) return false;
  // Beside its contact a strip leaves the face at a small angle, and for a while both are taken for one.
  int kinks = _Judge.CountNewKinks(oResult, smallest);
  for (const double tolerance : {fineTolerance, finestTolerance}) {
    if (kinks == 0 || _Notes.IsAnyCut || _View.Task.Order == RoundingOrder::Coarse) break;
    const TrimSewResult before = oResult;
    const int left = sew(tolerance) ? _Judge.CountNewKinks(oResult, smallest) : kinks;
    if (left < kinks) {
      kinks = left;
      _Notes.IsAnyFine = true;
    } else {
      oResult = before;
    }
  }
  return true;
}

static TrimSewResult WithoutLids(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) {
  TrimSewResult result = iResult;
  TopTools_DataMapOfShapeShape lids;
  for (const StripCluster& cluster : iClusters)
    for (const TopoDS_Face& lid : cluster.Lids)
      if (TopTools_ListOfShape* const images = result.Images.ChangeSeek(lid)) {
        for (const TopoDS_Shape& image : *images) lids.Bind(image, TopoDS_Shape());
        images->Clear();
      }
  if (!lids.IsEmpty()) result.Shape = ExchangeFaces(result.Shape, lids);
  return result;
}

// Where a skin that should be closed has come open.
static void AddOpenPlaces(const TopoDS_Shape& iSkin, std::vector<Bnd_Box>& ioPlaces) {
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(iSkin, TopAbs_EDGE, TopAbs_FACE, faces);  // a seam's face stands there twice
  for (int k = 1; k <= faces.Extent(); ++k)
    if (faces(k).Extent() == 1 && !BRep_Tool::Degenerated(TopoDS::Edge(faces.FindKey(k))))
      BRepBndLib::Add(faces.FindKey(k), ioPlaces.emplace_back());
}

std::optional<TrimSewResult> ClusterSewer::Sew(const std::vector<StripCluster>& iClusters, std::vector<Bnd_Box>& oBadPlaces) {
  const TopoDS_Shape& solid = _View.Progress.Shape;
  TrimSewResult result;
  const TopoDS_Shape target = FindSkinAround(iClusters);
  bool isSound = SewInto(target, iClusters, result, oBadPlaces);
  if (isSound && !target.IsSame(solid)) {
    result.Shape = ExchangeSkin(solid, target, result.Shape);
    if (!result.Shape.IsNull()) return result;                // the rest stays as closed as it was
    isSound = SewInto(solid, iClusters, result, oBadPlaces);  // it reaches farther
  }
  if (!isSound) return {};
  result = WithoutLids(result, iClusters);
  if (!HasFreeEdges(result.Shape) || HasFreeEdges(solid)) return result;
  AddOpenPlaces(result.Shape, oBadPlaces);
  return {};
}
