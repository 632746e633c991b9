/*
 * Sews clusters of strips into the solid and moves what rounds know of its cells on to the cells
 * that take their place. Sew tries all clusters at once and, where that fails, hands smaller sets
 * back to itself until a single cluster is left, whose failure goes to _Failed. Success ends in
 * Accept, which follows edges, strips and links through the images before it puts the new shape in
 * place. Chains name edges by their index in _Solid, which stays as last read, so Read has to come
 * before chains are planned on the new shape.
 */
#include "round/SolidSewing.h"

#include <TopExp_Explorer.hxx>
#include <algorithm>
#include <iterator>

#include "round/PlaceBoxes.h"
#include "round/StopFaces.h"

// Empties _Changed too, so that IsChanged counts from this state of the solid. The length passed
// along is a thousandth of the smallest radius, 0.002 for a radius of 2.
void SolidSewing::Read() {
  _Changed.clear();
  _Solid.Read(_Progress.Shape, 1e-3 * _View.Task.SmallestRadius());
}

// Here the recursion ends: a set of two or more that fails is split by SewApart, while a single
// cluster is noted with its bad places.
void SolidSewing::Sew(const std::vector<StripCluster>& iClusters, bool iIsRest) {
  if (iClusters.empty()) return;
  std::vector<Bnd_Box> badPlaces;
  if (const std::optional<TrimSewResult> result = _Sewer.Sew(iClusters, badPlaces))
    Accept(*result, iClusters);
  else if (iClusters.size() > 1)
    SewApart(iClusters, badPlaces, iIsRest);
  else
    _Failed.LearnFrom(iClusters[0], badPlaces, _Changed);
}

void SolidSewing::SewApart(const std::vector<StripCluster>& iClusters, const std::vector<Bnd_Box>& iBadPlaces, bool iIsRest) {
  constexpr std::size_t few = 32;  // take less time one by one than all their halves
  // One box for each face, as a single box round a bent cluster would also take in places where
  // none of its faces are.
  const auto isAtAny = [](const StripCluster& iCluster, const std::vector<Bnd_Box>& iPlaces) {
    std::vector<Bnd_Box> boxes;
    for (const TopoDS_Face& face : iCluster.Faces) boxes.push_back(BoxOf({face}));
    return IsAnyMeeting(boxes, iPlaces);
  };
  std::vector<StripCluster> good, blamed;
  for (const StripCluster& cluster : iClusters) (isAtAny(cluster, iBadPlaces) ? blamed : good).push_back(cluster);
  // On a first try one cluster away from the bad places is enough to go this way. A rest needs at
  // least four good ones for each blamed one: 2 blamed beside 8 good pass, 3 beside 7 don't and
  // are split below.
  if (!blamed.empty() && (iIsRest ? 4 * blamed.size() <= good.size() : !good.empty())) {
    // What can't be sewn now may be in the next round, cut back or divided. Until then others beside it don't take its place.
    std::vector<Bnd_Box> kept;
    for (const StripCluster& cluster : blamed) {
      const std::size_t changes = _Changed.size();
      Sew({cluster});
      // Accept adds a place for each face it has sewn in, so an unchanged count tells that this
      // cluster failed.
      if (_Changed.size() == changes) std::ranges::copy(FindReach(_View.Plan, cluster), std::back_inserter(kept));
    }
    const bool isLastRound = _Progress.Phase == RoundingPhase::Ridges;
    // With hold-ups found and nothing sewn since the last read even the good clusters are left
    // out, except in the phase Ridges.
    if (!isLastRound && !IsChanged() && _HoldUps.HasFound()) return;
    // Neighbours of failed clusters are held back only once something has been sewn; before that
    // it might leave the solid as it was.
    if (!isLastRound && IsChanged()) std::erase_if(good, [&](const StripCluster& iCluster) { return isAtAny(iCluster, kept); });
    Sew(good, true);
  } else if (iClusters.size() <= few) {
    for (const StripCluster& cluster : iClusters) Sew({cluster});
  } else {
    // A hundred clusters with none to blame become 50 and 50, each tried whole. A half that fails
    // in the same way becomes 25 and 25, and these go one by one should they fail too.
    const auto middle = iClusters.begin() + std::ptrdiff_t(iClusters.size() / 2);
    Sew({iClusters.begin(), middle});
    Sew({middle, iClusters.end()});
  }
}

// Those that failed before wait until nothing else can be sewn, or go alone where the solid has changed beside them since.
void SolidSewing::SewReady(const std::vector<StripCluster>& iClusters) {
  std::vector<StripCluster> fresh, doubtful;
  const auto hasFailed = [&](int iChain) { return _Solid.IsMarked(_Progress.Failed, _View.Plan.Chains[iChain].Of); };
  // The bad places are copied, since Sew and Clear change _Failed before they are needed again.
  std::vector<std::pair<const StripCluster*, std::vector<Bnd_Box>>> failed;  // and the bad places
  for (const StripCluster& cluster : iClusters)
    if (const std::vector<Bnd_Box>* const badPlaces = _Failed.FindKnown(cluster))
      failed.emplace_back(&cluster, *badPlaces);
    else
      (std::ranges::any_of(cluster.Chains, hasFailed) ? doubtful : fresh).push_back(cluster);
  Sew(fresh);
  for (const StripCluster& cluster : doubtful) Sew({cluster});
  if (IsChanged()) return;
  // Nothing was sewn, so the known failures are learned again from their stored places, without
  // another try at sewing.
  _Failed.Clear();
  for (const auto& [cluster, badPlaces] : failed) _Failed.LearnFrom(*cluster, badPlaces, _Changed);
}

void SolidSewing::Accept(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) {
  // Kept while _Progress still is as it was before these clusters.
  if ((_View.Task.IsGainWanted || _Progress.Phase != RoundingPhase::Rounds) && !iClusters.empty()) _WaysBack.Keep(iClusters);
  RenewEdges(iResult);
  for (const StripCluster& cluster : iClusters) RefuseBeyondStops(iResult, cluster);
  RenewStrips(iResult, iClusters);
  RenewLinks(iResult, iClusters);
  std::vector<Bnd_Box> places;
  for (const StripCluster& cluster : iClusters)
    for (const TopoDS_Face& face : cluster.Faces) places.push_back(BoxOf({face}));
  // Another solid may differ anywhere: one box without bounds makes all places count as changed.
  if (iClusters.empty()) places.emplace_back().SetWhole();
  _Changed.insert(_Changed.end(), places.begin(), places.end());
  _Failed.ForgetAt(places);
  _Rolled.Follow(places, iResult.Images);
  _Progress.Shape = iResult.Shape;
  _Progress.Cycle = 0;
  _Sewer.ForgetCuts();
}

// What a cell has become; itself where it has stayed.
template <class Visit>
static void VisitImages(const TrimSewResult& iResult, const TopoDS_Shape& iOld, const Visit& iVisit) {
  // No list means that the cell stayed; an empty list means that it is gone, and then nothing is
  // visited.
  const TopTools_ListOfShape* const images = iResult.Images.Seek(iOld);
  if (!images) return iVisit(iOld);
  for (const TopoDS_Shape& image : *images) iVisit(image);
}

// What rounds know of edges goes on with what these have become: few of them, so that these alone are looked up.
void SolidSewing::RenewEdges(const TrimSewResult& iResult) {
  // New entries wait until the loop is through. Bound at once, an image that is itself the key of
  // a later entry would be moved on a second time.
  std::vector<std::pair<TopoDS_Shape, double>> radii;
  std::vector<std::pair<TopTools_MapOfShape*, TopoDS_Shape>> marks;
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(iResult.Images); old.More(); old.Next()) {
    if (old.Key().ShapeType() != TopAbs_EDGE) continue;
    if (const double* const radius = _Progress.Radii.Seek(old.Key())) {
      for (const TopoDS_Shape& image : old.Value()) radii.emplace_back(image, *radius);
      _Progress.Radii.UnBind(old.Key());
    }
    for (TopTools_MapOfShape* const edges : {&_Progress.Refused, &_Progress.Shut, &_Progress.Failed, &_Progress.EdgesOfSteps})
      if (edges->Remove(old.Key()))
        for (const TopoDS_Shape& image : old.Value()) marks.emplace_back(edges, image);
  }
  for (const auto& [image, radius] : radii) _Progress.Radii.Bind(image, radius);
  for (const auto& [edges, image] : marks) edges->Add(image);
}

// What is left of an edge beyond a stop stays sharp, and so does the stop's own border.
void SolidSewing::RefuseBeyondStops(const TrimSewResult& iResult, const StripCluster& iCluster) {
  // An edge without images isn't marked here, so where it has to be marked in that case too it is
  // added beside this call.
  const auto refuseImages = [&](const TopoDS_Shape& iOld) {
    if (const TopTools_ListOfShape* const images = iResult.Images.Seek(iOld))
      for (const TopoDS_Shape& image : *images) _Progress.Refused.Add(image);
  };
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _View.Plan.Chains[index];
    if (std::ranges::any_of(chain.Tips, &StripTip::IsCut))  // what was cut off stays sharp
      for (const int edge : chain.Of.Edges) {
        _Progress.Refused.Add(_Solid.Net().GetEdge(edge));
        refuseImages(_Solid.Net().GetEdge(edge));
      }
    for (const int tip : {0, 1}) {
      if (!chain.IsClosed && chain.Tips[tip].How == StripFinish::Stop && !chain.Tips[tip].IsFlush) KeepOpenEnd(chain, tip);
      // Looked up anew for each tip, as KeepOpenEnd and the erasing below move the vector's
      // elements. The pointer has to point into OpenEnds: its distance from the start is the index
      // to erase.
      const OpenEnd* const joined =
          chain.Tips[tip].How == StripFinish::Joint ? _View.FindOpenEnd(chain.Tips[tip].Vertex) : nullptr;
      if (joined) _Progress.OpenEnds.erase(_Progress.OpenEnds.begin() + (joined - _Progress.OpenEnds.data()));
    }
    // A halfway stop doesn't count, since the strip goes on from there later and the rest of its
    // edge must not be refused.
    const auto isStop = [](const StripTip& iTip) { return iTip.How == StripFinish::Stop && !iTip.IsHalfway && !iTip.IsFlush; };
    if (chain.IsClosed || std::ranges::none_of(chain.Tips, isStop)) continue;
    for (const int edge : chain.Of.Edges) refuseImages(_Solid.Net().GetEdge(edge));
  }
  for (const TopoDS_Face& stop : iCluster.Stops)
    for (TopExp_Explorer edge(stop, TopAbs_EDGE); edge.More(); edge.Next()) refuseImages(edge.Current());
}

// The tip must have its Stop set. Where no place is found on the solid as read, no open end is
// kept.
void SolidSewing::KeepOpenEnd(const StripChain& iChain, int iTip) {
  const StopSection& stop = *iChain.Tips[iTip].Stop;
  if (const std::optional<StopPlace> place = FindStopPlace(_Solid, iChain, stop))
    _Progress.OpenEnds.push_back({gp_Vec(place->Point.XYZ()), stop, iChain.Tips[iTip].IsHalfway});
}

// New strips are added first and then followed like the old ones, as sewing may have split their
// own faces too. A face with an empty list of images drops out of its strip.
void SolidSewing::RenewStrips(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) {
  const auto follow = [&](std::vector<TopoDS_Shape>& ioFaces) {
    std::vector<TopoDS_Shape> faces;
    for (const TopoDS_Shape& face : ioFaces)
      if (const TopTools_ListOfShape* const images = iResult.Images.Seek(face))
        faces.insert(faces.end(), images->begin(), images->end());
      else
        faces.push_back(face);
    ioFaces = std::move(faces);
  };
  for (const StripCluster& cluster : iClusters) {
    RoundedSolid::Strip& strip = _Progress.Strips.emplace_back();
    strip.Faces.assign(cluster.Faces.begin(), cluster.Faces.end());
    // Origins are asked for edges as last read, while RenewLinks hasn't yet moved the links on.
    for (const int chain : cluster.Chains)
      for (const int edge : _View.Plan.Chains[chain].Of.Edges)
        for (const TopoDS_Shape& origin : _Progress.OriginsOf(_Solid.Net().GetEdge(edge))) strip.Edges.push_back(origin);
  }
  for (RoundedSolid::Strip& strip : _Progress.Strips) follow(strip.Faces);
}

void SolidSewing::RenewLinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) {
  using Link = RoundedSolid::Link;
  // Old cells and supports all get an entry before the links are read, since Find raises an
  // exception for a key that isn't there.
  NCollection_DataMap<TopoDS_Shape, std::vector<TopoDS_Shape>, TopTools_ShapeMapHasher> originsOf;  // of cells to follow now
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(iResult.Images); old.More(); old.Next()) originsOf.Bind(old.Key(), {});
  for (const StripCluster& cluster : iClusters)
    for (const StripCell& cell : cluster.New)
      for (const TopoDS_Shape& support : cell.Supports) originsOf.Bind(support, {});
  std::vector<Link> links;
  for (Link& link : _Progress.Links) {
    if (std::vector<TopoDS_Shape>* const origins = originsOf.ChangeSeek(link.Image)) origins->push_back(link.Origin);
    if (const TopTools_ListOfShape* const images = iResult.Images.Seek(link.Image))
      for (const TopoDS_Shape& image : *images) links.push_back({link.Origin, image, link.IsNew, link.Wall});
    else
      links.push_back(std::move(link));
  }
  // An old cell without links that _Solid knows is an origin itself: a face F cut into F1 and F2
  // gets links from F to both. When F1 is cut later, its link still leads back to F.
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE})
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(iResult.Images); old.More(); old.Next())
      if (old.Key().ShapeType() == kind && originsOf.Find(old.Key()).empty() &&
          (kind == TopAbs_FACE ? _Solid.Net().FindFace(old.Key()) : _Solid.Net().FindEdge(old.Key())) >= 0)
        for (const TopoDS_Shape& image : old.Value()) links.push_back({old.Key(), image, false, 0});
  for (const StripCluster& cluster : iClusters)
    for (const StripCell& cell : cluster.New)
      for (const TopoDS_Shape& support : cell.Supports) {
        // New cells are linked to the origins of their supports rather than to the supports, so
        // that a link leads straight back to an original.
        const auto link = [&](const TopoDS_Shape& iOrigin) {
          VisitImages(iResult, cell.Cell, [&](const TopoDS_Shape& iImage) {
            links.push_back({iOrigin, iImage, true, cell.Wall});
          });
        };
        const std::vector<TopoDS_Shape>& origins = originsOf.Find(support);
        std::ranges::for_each(origins, link);
        if (origins.empty()) link(support);  // a cell without links is the original's own
      }
  _Progress.Links = std::move(links);
}

// _Solid and _Changed stay as they are, so Read has to follow before the net and IsChanged tell of
// this state.
void SolidSewing::GoBackTo(const RoundingProgress& iProgress) {
  _Progress = iProgress;
  _Progress.Cycle = 0;
  _Sewer.ForgetCuts();
  _Failed.Clear();
  _Rolled.Clear();
  _WaysBack.ForgetBeyond(iProgress);
}

void SolidSewing::ForgetTries() {
  _Failed.Clear();
  _Rolled.Clear();
}
void SolidSewing::ForgetFormer() {
  ForgetTries();
  _WaysBack.Clear();
}
