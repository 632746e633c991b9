/*
 * Builds the strip that a rolling ball leaves between two walls, or along three sets of faces, and
 * ends it at given limits. RibbonMaker::Run finds a first position, lets BallRoller roll from
 * there, cuts the strip at flat limits that lie across it, and only then makes faces; the other
 * limits cut those faces one after another. The sign found by the start search and the seed, which
 * is the help point or the first ball's centre, steer the later steps. PartOf serves both to
 * measure candidate parts and to make the final one.
 */
#include "fillet/BallRibbon.h"

#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"

// A null place means the strip's own end, which keeps its kind and border; a given one becomes a
// Limit. The strip must have at least one patch.
BallStrip PartOf(const BallStrip& iStrip, const StripPlace* iFrom, const StripPlace* iTo) {
  const int count = int(iStrip.Patches.size());
  const int first = iFrom ? iFrom->Patch : 0, last = iTo ? iTo->Patch : count - 1;
  // On a ring, the part that passes the place where it was begun.
  const auto isAhead = [&] {
    return iTo->Interval > iFrom->Interval ||
           (iTo->Interval == iFrom->Interval && (iTo->Station.Centre - iFrom->Station.Centre) * iFrom->Station.Along > 0);
  };
  // Also true when both places are the same, as then neither is ahead: a ring with a single cut
  // gives the whole ring, opened there.
  const bool isRound = iFrom && iTo && (last < first || (last == first && !isAhead()));
  BallStrip result;
  result.Contacts = iStrip.Contacts;
  result.Ends[0] = iFrom ? BallEnd::Limit : iStrip.Ends[0];
  result.Ends[1] = iTo ? BallEnd::Limit : iStrip.Ends[1];
  if (!iFrom) result.EndBorder[0] = iStrip.EndBorder[0];
  if (!iTo) result.EndBorder[1] = iStrip.EndBorder[1];
  // With four patches, the way from patch 3 to patch 1 visits 3, 0, 1. A round trip that begins
  // and ends in patch 2 visits it twice, 2, 3, 0, 1, 2, so one turn more than there are patches is
  // allowed.
  for (int turn = 0, p = first; turn <= count; ++turn, p = (p + 1) % count) {
    const BallPatch& old = iStrip.Patches[p];
    const bool isFirst = turn == 0 && iFrom, isLast = iTo && p == last && (turn > 0 || !isRound);
    BallPatch piece;
    const auto add = [&](const BallStation& iStation) {
      const double step = piece.Stations.empty() ? 0 : BallStep(piece.Stations.back(), iStation);
      // A cut that falls on an existing station would make an interval of no length, so a station
      // within a millionth of the radius of the last one is dropped.
      if (piece.Stations.empty() || step > 1e-6 * iStation.Radius) piece.Append(iStation, step);
    };
    if (isFirst) add(iFrom->Station);
    // Interval k runs from station k to k + 1. So the first old station after a cut is Interval +
    // 1, and the last one before the closing cut is iTo->Interval itself.
    for (std::size_t k = isFirst ? iFrom->Interval + 1 : 0; k < old.Stations.size() && !(isLast && k > iTo->Interval); ++k)
      add(old.Stations[k]);
    if (isLast) add(iTo->Station);
    // Where the ring was begun both sides lie on the same faces: one patch, else a sliver may remain.
    if (piece.Stations.size() > 1 && !result.Patches.empty()) {
      BallPatch& before = result.Patches.back();
      const BallStation &end = before.Stations.back(), &start = piece.Stations.front();
      bool isOne = true;
      for (int i = 0; i < iStrip.Contacts; ++i)
        isOne = isOne && end.On[i].Face == start.On[i].Face && end.On[i].Params.Distance(start.On[i].Params) < 1e-6;
      if (isOne) {
        // Station 0 repeats the end of the patch before and is skipped. Lengths run from the
        // patch's start, so their difference gives the interval.
        for (std::size_t k = 1; k < piece.Stations.size(); ++k)
          before.Append(piece.Stations[k], piece.Length[k] - piece.Length[k - 1]);
        piece = {};
      }
    }
    if (piece.Stations.size() > 1) result.Patches.push_back(piece);
    if (p == last && (turn > 0 || !isRound)) break;
  }
  return result;
}

namespace {

// A flat limit, its normal to the part kept.
struct FlatLimit {
  gp_Vec At, Normal;
  int Limit, Side;
};

struct Crossing {
  StripPlace Place;
  double Length;  // from the strip's start
  int Limit;
  int KeptWay;  // 1 ahead of it, -1 behind, 0 unknown
};

class RibbonMaker {
 public:
  // A third set of faces makes the ball touch three faces instead of two. Net and request are held
  // by reference and must outlive the maker.
  RibbonMaker(const FaceNet& iNet, const RibbonRequest& iRequest)
      : _Net(iNet), _Request(iRequest), _Contacts(iRequest.Faces[2].empty() ? 2 : 3) {}

  Ribbon Run() {
    Ribbon result;
    // Comes first, as it also sets _Sign, which the roller and the faces need.
    const BallStation start = FindStart(result.Fit);
    if (!start.IsGood()) return result;
    BallRoller roller(_Net, start.Radius, _Sign, _Contacts);
    roller.Overrun = _Request.Overrun;
    roller.IsClear = _Request.IsClear;
    result.Sign = _Sign;
    result.Way = roller.Roll(start);
    _Seed = _Request.Help.value_or(start.Centre);
    std::vector<int> slanted;
    CutAtSections(roller, result, slanted);
    if (result.Way.Patches.empty()) return result;
    result.Cells = MakeStripFaces(_Net, result.Way, MakeStripSurfaces(result.Way), _Sign);
    for (int end = 0; end < 2; ++end)
      if (_EndLimits[end] >= 0) result.Borders.push_back({result.Cells.Ends[end].Edge, _EndLimits[end]});
    // Each cut replaces the faces and border records that the next one works on.
    for (const int limit : slanted) CutBySkin(result, limit);
    return result;
  }

 private:
  // At the sharp edges between both walls, the nearest to the help point first; else anywhere between them.
  BallStation FindStart(BallFit& oFit) {
    if (_Contacts == 3) return FindConsumingStart();
    struct Place {
      double Rank;
      int Border;
      double Ratio, Sign;
    };
    std::vector<Place> places;
    for (const int face : _Request.Faces[0])
      for (const int border : _Net.GetFace(face).Borders) {
        const int mate = _Net.GetBorder(border).Mate;
        if (mate < 0 || _Net.IsSmooth(border) ||
            std::ranges::find(_Request.Faces[1], _Net.GetBorder(mate).Face) == _Request.Faces[1].end())
          continue;
        // Without a help point the rank is the distance from the middle: 0.5 gives 0, 0.25 and
        // 0.75 give 0.25, 0.02 and 0.98 give 0.48. So the middles of all edges are tried before
        // places nearer to their ends.
        for (const double ratio : {0.5, 0.25, 0.75, 0.1, 0.9, 0.02, 0.98}) {
          const double sign = _Net.AngleAt(border, ratio) > 0 ? -1 : 1;  // inside a rim, outside in a hollow
          if (_Request.Sign != 0 && sign != _Request.Sign) continue;
          const FaceBorder& at = _Net.GetBorder(border);
          const gp_Vec point = _Net.Evaluate(face, at.Curve->Value(at.First + ratio * (at.Last - at.First))).Point;
          places.push_back({_Request.Help ? (point - *_Request.Help).Magnitude() : std::abs(ratio - 0.5), border, ratio, sign});
        }
      }
    std::ranges::stable_sort(places, {}, &Place::Rank);
    for (const Place& place : places) {
      BallRoller roller(_Net, _Request.Radius, place.Sign);
      roller.IsClear = _Request.IsClear;
      const BallStation start = roller.StartAtEdge(place.Border, place.Ratio);
      if (!start.IsGood()) continue;
      _Sign = place.Sign;
      return start;
    }
    // Tight notes that there were sharp edges but the ball stood at none of them; the search
    // between the walls goes on all the same.
    if (!places.empty()) oFit = BallFit::Tight;
    return StartAnywhere();
  }
  BallStation FindConsumingStart() {
    // A ball lies inside a rib, whose top has convex edges, and outside of a slot.
    for (const int face : _Request.Faces[2])
      for (const int border : _Net.GetFace(face).Borders)
        if (_Request.Sign == 0 && _Net.GetBorder(border).Mate >= 0 && !_Net.IsSmooth(border)) {
          // The edge between top and wall gives the sign, measured at its middle; with several
          // such edges the last one counts. Where there is none, _Sign stays 0 and StartAnywhere
          // tries both.
          const int other = _Net.GetBorder(_Net.GetBorder(border).Mate).Face;
          for (int wall = 0; wall < 2; ++wall)
            if (std::ranges::find(_Request.Faces[wall], other) != _Request.Faces[wall].end())
              _Sign = _Net.AngleAt(border, 0.5) > 0 ? -1 : 1;
        }
    return StartAnywhere();
  }
  BallStation StartAnywhere() {
    const double wanted = _Request.Sign != 0 ? _Request.Sign : _Sign;
    for (const double sign : {1.0, -1.0}) {
      if (wanted != 0 && sign != wanted) continue;
      BallRoller roller(_Net, _Request.Radius, sign, _Contacts);
      roller.IsClear = _Request.IsClear;
      const BallStation start = roller.StartBetween(_Request.Faces, _Request.Help ? &*_Request.Help : nullptr);
      _Sign = sign;
      if (start.IsGood()) return start;
    }
    return {};
  }

  // The plane of a limit that is one flat face.
  std::optional<FlatLimit> FlatOf(int iLimit) const {
    const RibbonLimit& limit = _Request.Limits[iLimit];
    TopExp_Explorer faces(limit.Skin, TopAbs_FACE);
    if (!faces.More()) return {};
    const TopoDS_Face face = TopoDS::Face(faces.Current());
    faces.Next();
    // Taken without the face's bounds, as only the plane is wanted here; IsMet looks at the
    // bounds.
    const BRepAdaptor_Surface surface(face, false);
    if (faces.More() || surface.GetType() != GeomAbs_Plane) return {};
    gp_Pnt at;
    gp_Vec u, v;
    surface.D1(0, 0, at, u, v);
    const double sign = (face.Orientation() == TopAbs_REVERSED ? -1 : 1) * (limit.Side < 0 ? -1 : 1);
    return FlatLimit{gp_Vec(at.XYZ()), (u ^ v).Normalized() * sign, iLimit, limit.Side};
  }
  // The strip's arc at the station meets the limit's face, not only its plane: its middle lies over the face.
  bool IsMet(const BallStation& iStation, const FlatLimit& iLimit) const {
    const gp_Vec towards = _Contacts == 3 ? iStation.Normal[2] : (iStation.Normal[0] + iStation.Normal[1]).Normalized();
    const gp_Vec middle = iStation.Centre - towards * iStation.Radius;
    const double height = std::abs((middle - iLimit.At) * iLimit.Normal);
    BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(gp_Pnt(middle.XYZ())).Vertex(),
                                        _Request.Limits[iLimit.Limit].Skin);
    // Over the face, the distance to it equals the height over its plane; beside it, the distance
    // is greater. With a radius of 5 the two may differ by 0.005.
    return distance.IsDone() && distance.Value() < height + 1e-3 * iStation.Radius;
  }

  std::vector<Crossing> FindCrossings(const BallRoller& iRoller, const BallStrip& iStrip, const FlatLimit& iLimit,
                                      bool& oIsSlanted) const {
    std::vector<Crossing> crossings;
    double run = 0;
    for (std::size_t p = 0; p < iStrip.Patches.size(); ++p) {
      const BallPatch& patch = iStrip.Patches[p];
      for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k) {
        const BallStation &from = patch.Stations[k], &to = patch.Stations[k + 1];
        const double before = (from.Centre - iLimit.At) * iLimit.Normal, after = (to.Centre - iLimit.At) * iLimit.Normal;
        // A station in the plane counts with the negative side, so heights of 3, 0 and -2 give one
        // crossing, not two. It also keeps before - after from being 0 below.
        if ((before > 0) == (after > 0)) continue;
        const double length = patch.Length[k + 1] - patch.Length[k];
        BallStation at = from;
        // A first guess for Touch by linear share: heights of 3 before and -1 after put it 0.75 of
        // the way along.
        for (int i = 0; i < _Contacts; ++i) at.On[i].Params = ParamsBetween(from, to, i, length, before / (before - after));
        if (!iRoller.Touch(at, iLimit.At, iLimit.Normal) || !IsMet(at, iLimit)) continue;
        // A contact off the plane by more than a thousandth of the radius means that the plane
        // doesn't hold the ball's section. One such crossing leaves the whole limit to CutBySkin.
        for (int i = 0; i < _Contacts; ++i) oIsSlanted |= std::abs((at.Point[i] - iLimit.At) * iLimit.Normal) > 1e-3 * at.Radius;
        const int way = iLimit.Side == 0 ? 0 : after > before ? 1 : -1;
        // The step is clamped into its interval so that sorting by length keeps the order along
        // the strip.
        crossings.push_back(
            {{int(p), k, at}, run + patch.Length[k] + std::clamp(BallStep(from, at), 0.0, length), iLimit.Limit, way});
      }
      run += patch.Length.back();
    }
    return crossings;
  }

  // Ends the strip at the sections that lie in flat limits: the usual case, as callers put their disks across it.
  void CutAtSections(const BallRoller& iRoller, Ribbon& ioRibbon, std::vector<int>& oSlanted) {
    std::vector<Crossing> cuts;
    for (int limit = 0; limit < int(_Request.Limits.size()); ++limit) {
      bool isSlanted = true;
      if (const std::optional<FlatLimit> flat = FlatOf(limit)) {
        isSlanted = false;
        const std::vector<Crossing> own = FindCrossings(iRoller, ioRibbon.Way, *flat, isSlanted);
        // A flat limit for which no crossing is found adds no cut and isn't slanted either, so it
        // leaves the strip as it is.
        if (!isSlanted) cuts.insert(cuts.end(), own.begin(), own.end());
      }
      if (isSlanted) oSlanted.push_back(limit);
    }
    if (cuts.empty()) return;
    std::ranges::stable_sort(cuts, {}, &Crossing::Length);
    const auto [from, to] = ChoosePart(ioRibbon.Way, cuts);
    if (from) _EndLimits[0] = from->Limit;
    if (to) _EndLimits[1] = to->Limit;
    ioRibbon.Way = PartOf(ioRibbon.Way, from ? &from->Place : nullptr, to ? &to->Place : nullptr);
  }

  // Of the parts between cuts the one nearest to the seed among those that the limits keep, or among all where they keep none.
  std::pair<const Crossing*, const Crossing*> ChoosePart(const BallStrip& iStrip, const std::vector<Crossing>& iCuts) const {
    const int count = int(iCuts.size());
    std::pair<const Crossing*, const Crossing*> best;
    double bestRank = 1e300;
    // An open strip with 2 cuts has 3 parts, the first and last with a free end. A ring with 2
    // cuts has 2 parts, as the last one runs on to the first cut.
    for (int part = iStrip.IsClosed ? 1 : 0; part <= count; ++part) {
      const Crossing* const from = part > 0 ? &iCuts[part - 1] : nullptr;
      const Crossing* const to = part < count ? &iCuts[part] : iStrip.IsClosed ? &iCuts[0] : nullptr;
      const bool isKept = !(from && from->KeptWay < 0) && !(to && to->KeptWay > 0);
      // The 1e200 puts a part that a limit rejects behind all kept ones, since DistanceToPart
      // gives at most 1e100.
      const double rank = DistanceToPart(iStrip, from, to) + (isKept ? 0 : 1e200);
      if (rank >= bestRank) continue;
      bestRank = rank;
      best = {from, to};
    }
    return best;
  }
  double DistanceToPart(const BallStrip& iStrip, const Crossing* iFrom, const Crossing* iTo) const {
    const BallStrip part = PartOf(iStrip, iFrom ? &iFrom->Place : nullptr, iTo ? &iTo->Place : nullptr);
    double nearest = 1e100;
    for (const BallPatch& patch : part.Patches)
      for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k)
        for (const double share : {0.01, 0.25, 0.5, 0.75, 0.99}) {
          // The shares stop short of 0 and 1, where neighbouring parts meet at the same cut and
          // would be equally near.
          const double length = patch.Length[k + 1] - patch.Length[k];
          nearest =
              std::min(nearest, (CentreBetween(patch.Stations[k], patch.Stations[k + 1], length, share) - _Seed).Magnitude());
        }
    return nearest;
  }

  // Cuts the faces by any skin and keeps the piece round the seed. The tracks keep their records.
  void CutBySkin(Ribbon& ioRibbon, int iLimit) {
    BRepAlgoAPI_Splitter splitter;
    TopTools_ListOfShape arguments, tools;
    for (const TopoDS_Face& face : ioRibbon.Cells.Faces) arguments.Append(face);
    tools.Append(_Request.Limits[iLimit].Skin);
    splitter.SetArguments(arguments);
    splitter.SetTools(tools);
    splitter.SetNonDestructive(true);
    splitter.Build();
    if (splitter.HasErrors()) throw Standard_Failure("the ribbon can't be cut by its limit");
    TopTools_IndexedMapOfShape faces, own, cuts;
    TopExp::MapShapes(splitter.Shape(), TopAbs_FACE, faces);
    TopTools_IndexedDataMapOfShapeListOfShape facesOfEdge;
    TopExp::MapShapesAndAncestors(splitter.Shape(), TopAbs_EDGE, TopAbs_FACE, facesOfEdge);
    const auto imagesOf = [&](const TopoDS_Shape& iShape) {
      TopTools_ListOfShape images = splitter.Modified(iShape);
      if (images.IsEmpty()) images.Append(iShape);
      return images;
    };
    for (const TopoDS_Face& face : ioRibbon.Cells.Faces)
      for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next())
        for (const TopoDS_Shape& image : imagesOf(edges.Current())) own.Add(image);
    // Edges that come from no old edge are the ones that the limit made.
    for (int e = 1; e <= facesOfEdge.Extent(); ++e)
      if (!own.Contains(facesOfEdge.FindKey(e))) cuts.Add(facesOfEdge.FindKey(e));
    // From the face at the seed on, up to the cuts.
    TopTools_IndexedMapOfShape kept;
    kept.Add(faces(NearestTo(faces, gp_Pnt(_Seed.XYZ()))));
    // The map grows while it is walked: neighbours join at its end, repeats are ignored, and the
    // loop stops when no face brings a new one.
    for (int k = 1; k <= kept.Extent(); ++k)
      for (TopExp_Explorer edges(kept(k), TopAbs_EDGE); edges.More(); edges.Next())
        if (!cuts.Contains(edges.Current()))
          for (const TopoDS_Shape& next : facesOfEdge.FindFromKey(edges.Current())) kept.Add(next);
    TopTools_IndexedMapOfShape left;
    ioRibbon.Cells.Faces.clear();
    for (int k = 1; k <= kept.Extent(); ++k) {
      ioRibbon.Cells.Faces.push_back(TopoDS::Face(kept(k)));
      TopExp::MapShapes(kept(k), TopAbs_EDGE, left);
    }
    const auto renew = [&](auto& ioRecords) {
      auto records = ioRecords;
      ioRecords.clear();
      // An edge cut in two can give two records; one that lies wholly in the dropped part gives
      // none.
      for (const auto& record : records)
        for (const TopoDS_Shape& image : imagesOf(record.Edge))
          if (left.Contains(image)) {
            ioRecords.push_back(record);
            ioRecords.back().Edge = TopoDS::Edge(image);
          }
    };
    renew(ioRibbon.Cells.Tracks);
    renew(ioRibbon.Borders);
    for (int k = 1; k <= cuts.Extent(); ++k)
      if (left.Contains(cuts(k))) ioRibbon.Borders.push_back({TopoDS::Edge(cuts(k)), iLimit});
  }
  static int NearestTo(const TopTools_IndexedMapOfShape& iFaces, const gp_Pnt& iPoint) {
    const TopoDS_Vertex at = BRepBuilderAPI_MakeVertex(iPoint).Vertex();
    // Map indices count from 1. The first face is also the answer when no distance could be
    // measured.
    int nearest = 1;
    double best = 1e300;
    for (int f = 1; f <= iFaces.Extent(); ++f) {
      BRepExtrema_DistShapeShape distance(at, iFaces(f));
      if (!distance.IsDone() || distance.Value() >= best) continue;
      best = distance.Value();
      nearest = f;
    }
    return nearest;
  }

  const FaceNet& _Net;
  const RibbonRequest& _Request;
  const int _Contacts;
  double _Sign = 0;
  gp_Vec _Seed;
  // The limit at which each end of the strip was cut, -1 where it keeps its own end.
  int _EndLimits[2] = {-1, -1};
};

}  // namespace

Ribbon MakeRibbon(const FaceNet& iNet, const RibbonRequest& iRequest) { return RibbonMaker(iNet, iRequest).Run(); }
