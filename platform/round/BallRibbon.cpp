/*
 * Rolls a ball in touch with two sets of faces, or with a third one between them, and turns its
 * way into strip faces that end at the requested limits. Run finds a start, rolls and builds the
 * bare strip, and may roll a longer one to reach limits still unmet. Build ends the way where it
 * crosses flat limits squarely, then makes the faces, and last splits these with the remaining
 * limits. Sign, start edge and seed are shared through members, so the start has to be found
 * before Roll and Build.
 */
#include "round/BallRibbon.h"

#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <ElSLib.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <algorithm>
#include <cmath>
#include <set>

#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "round/StripCorners.h"
#include "round/StripSpots.h"

namespace {

// A flat limit, its normal to the part kept.
struct FlatLimit {
  gp_Vec At, Normal;
  // Limit is the index in the request. With Side 0 no side is preferred, and the normal then
  // points as for a positive side.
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
  RibbonMaker(const FaceNet& iNet, const RibbonRequest& iRequest)
      : _Net(iNet), _Request(iRequest), _Contacts(iRequest.Faces[2].empty() ? 2 : 3) {}

  Ribbon Run() {
    Ribbon result;
    const BallStation start = _Contacts == 3 ? FindConsumingStart() : FindStart();
    if (!start.IsGood()) return result;
    // Wherever cuts leave several pieces, the one nearest to the seed is kept, so it has to be set
    // before Build.
    _Seed = _Request.Help.value_or(start.Centre);
    const BallStrip bare = Roll(start, 0);
    Build(bare, nullptr, result);
    // Limits that lie past the ends of the supports are reached on their surfaces.
    if (bare.Patches.empty()) return result;
    const bool hasBorder = bare.Ends[0] == BallEnd::Border || bare.Ends[1] == BallEnd::Border;
    // An overrun helps just an end that stopped at a border. Ends on neighbours are tried even if
    // all limits are met, as CountMet also counts the faces beyond.
    if (_Request.Overrun > 0 && hasBorder && (_Request.EndsOnNeighbours || CountMet(result) < _Request.Limits.size())) {
      Ribbon longer = result;
      Build(Roll(start, _Request.Overrun), &bare, longer);
      if (CountMet(longer) > CountMet(result)) return longer;
    }
    return result;
  }

 private:
  BallStrip Roll(const BallStation& iStart, double iOverrun) const {
    BallRoller roller(_Net, iStart.Radius, _Sign, _Contacts);
    // The request gives the overrun in radii: 1.5 at radius 4 makes 6.
    roller.Overrun = iOverrun * iStart.Radius;
    roller.IsClear = _Request.IsClear;
    if (_Request.Places.empty()) {
      BallStrip strip = roller.Roll(iStart);
      for (const int end : {0, 1}) roller.AddTip(strip, end);
      return strip;
    }
    const auto startWith = [&](double iRadius) {
      return BallRoller(_Net, iRadius, _Sign).StartAtEdge(_StartBorder, _StartRatio);
    };
    // A radius given by places needs starts for other radii too, all at the edge place that
    // FindStart noted. If the start was found away from an edge, there is none, and the strip
    // comes back empty.
    return _StartBorder < 0 ? BallStrip() : RollThrough(roller, startWith, _Request.Places, _Request.IsLinear);
  }
  // Counts what was met and not the edges: borders with limit and face (0, -1), (0, -1) and (-1,
  // 7) make 2.
  static std::size_t CountMet(const Ribbon& iRibbon) {
    std::set<std::pair<int, int>> limits;
    for (const Ribbon::Border& border : iRibbon.Borders) limits.emplace(border.Limit, border.Face);
    return limits.size();
  }
  // Where no limit ends it, a strip that went on past its supports ends with the bare one, or on the face beyond.
  void Build(const BallStrip& iWay, const BallStrip* iBare, Ribbon& oRibbon) {
    oRibbon.Sign = _Sign;
    oRibbon.Way = iWay;
    oRibbon.Borders.clear();
    // Build may run twice in one maker, so the notes of the first run are dropped here.
    _Beyond.clear();
    std::fill_n(_EndLimits, 2, -1);
    std::vector<int> slanted;
    if (!iWay.Patches.empty()) CutAtSections(oRibbon, slanted);
    StripEnd ends[2];
    StripCap caps[2];
    std::vector<StripSurface> surfaces = MakeStripSurfaces(oRibbon.Way);
    // With a slanted limit the ends stay as long as they were rolled, so that its skin has the
    // overrun to cut through.
    for (int end = 0; end < 2 && iBare && slanted.empty(); ++end) {
      if (_EndLimits[end] >= 0 || oRibbon.Way.Patches.empty()) continue;
      if (_Request.EndsOnNeighbours) caps[end] = EndBeyond(*iBare, end, oRibbon.Way, surfaces);
      ends[end].Places = caps[end].Places;
      if (caps[end].Face >= 0) continue;
      EndLike(*iBare, end, oRibbon.Way);
      // The way has just been trimmed, so surfaces made from the longer one no longer match it.
      surfaces = MakeStripSurfaces(oRibbon.Way);
    }
    if (oRibbon.Way.Patches.empty()) return;
    oRibbon.Cells = MakeStripFaces(_Net, oRibbon.Way, surfaces, _Sign, ends[0], ends[1]);
    for (int end = 0; end < 2; ++end)
      if (_EndLimits[end] >= 0 || caps[end].Face >= 0)
        oRibbon.Borders.push_back({oRibbon.Cells.Ends[end].Edge, _EndLimits[end], caps[end].Face});
    // These limits cut finished faces and not the way, so they come after MakeStripFaces. The
    // borders of the ends are noted before, as CutBySkin renews them along with the tracks.
    for (const int limit : slanted) CutBySkin(oRibbon, _Request.Limits[limit], {{}, limit});
    for (const auto& [face, at] : _Beyond) CutByPlaneOf(face, at, oRibbon);
  }
  // Ends the longer strip on the face across the border where the bare one stopped. The contact on
  // the border's own face gives a parameter along the edge, and that gives the place on the mate's
  // face. The cap is empty if there is no neighbour, if no contact lies on the border's face or if
  // EndWithConsumed says no.
  StripCap EndBeyond(const BallStrip& iBare, int iEnd, BallStrip& ioWay, std::vector<StripSurface>& ioSurfaces) {
    const int border = iBare.EndBorder[iEnd], mate = border >= 0 ? _Net.GetBorder(border).Mate : -1;
    if (mate < 0) return {};
    const BallStation& last = iEnd == 0 ? iBare.Patches.front().Stations.front() : iBare.Patches.back().Stations.back();
    for (int i = 0; i < _Contacts; ++i) {
      if (last.On[i].Face != _Net.GetBorder(border).Face) continue;
      double param = 0;
      _Net.DistanceTo(border, last.On[i].Params, &param);
      const StripCap cap = EndOnFace(_Net, {{_Net.GetBorder(mate).Face, _Net.ParamsOn(mate, param)}}, gp_Pnt(last.Point[i].XYZ()),
                                     iEnd == 1, ioWay, ioSurfaces);
      return _Contacts < 3 || cap.Face < 0 || EndWithConsumed(cap, last, iEnd == 1 ? ioSurfaces.back() : ioSurfaces.front())
                 ? cap
                 : StripCap();
    }
    return {};
  }
  // The face between the walls may end before these: then the ball rolls on over nothing, and the flat face beyond cuts the strip
  // off. Or it goes on where they end: false, as that part would be lost.
  bool EndWithConsumed(const StripCap& iCap, const BallStation& iLast, const StripSurface& iSurface) {
    constexpr double beside = 0.1;  // in radii
    const int consumed = iLast.On[2].Face;
    const auto [touched, foot] = FindTouched(iCap, iLast.On[2], iSurface);
    int beyond = -1;
    double nearest = 1e300;
    for (const int border : _Net.GetFace(consumed).Borders) {
      const int mate = _Net.GetBorder(border).Mate, face = mate < 0 ? -1 : _Net.GetBorder(mate).Face;
      if (face < 0 || face == iLast.On[0].Face || face == iLast.On[1].Face || _Net.IsSmooth(border)) continue;
      const double gap = _Net.GapToLine(_Net.GetBorder(border).Edge, touched);
      if (gap >= nearest) continue;
      nearest = gap;
      beyond = face;
    }
    if (beyond < 0 || nearest < beside * iLast.Radius) return true;
    if (_Net.IsInside(consumed, foot, 0) || _Net.GetFace(beyond).Surface->GetType() != GeomAbs_Plane) return false;
    _Beyond.emplace_back(beyond, touched);
    return true;
  }
  // The point of the strip's end that lies on the consumed face, or on its surface, and where.
  std::pair<gp_Vec, gp_Pnt2d> FindTouched(const StripCap& iCap, const BallContact& iLast, const StripSurface& iSurface) const {
    std::pair<gp_Vec, gp_Pnt2d> touched;
    double nearest = 1e300;
    for (const StripEnd::Place& place : iCap.Places) {
      const gp_Pnt2d on = iSurface.PlaceAt(place.Across, place.Length);
      const gp_Vec point(iSurface.Surface->Value(on.X(), on.Y()).XYZ());
      const gp_Pnt2d foot = _Net.FindFoot(iLast.Face, point, &iLast.Params);
      const double distance = (_Net.Evaluate(iLast.Face, foot).Point - point).Magnitude();
      if (distance >= nearest) continue;
      nearest = distance;
      touched = {point, foot};
    }
    return touched;
  }
  // A plane has no bounds, so a square round the near place stands for it: at radius 2 it reaches
  // 8 to each side.
  void CutByPlaneOf(int iFace, const gp_Vec& iNear, Ribbon& ioRibbon) {
    const double reach =
        4 * ioRibbon.Way.Patches[0].Stations[0].Radius;  // of the ball there, and not of a curved strip elsewhere
    const gp_Pln plane = _Net.GetFace(iFace).Surface->Plane();
    double u = 0, v = 0;
    ElSLib::Parameters(plane, gp_Pnt(iNear.XYZ()), u, v);
    CutBySkin(ioRibbon, {BRepBuilderAPI_MakeFace(plane, u - reach, u + reach, v - reach, v + reach).Face()}, {{}, -1, iFace});
  }
  // Trims the longer way back to the station where the bare one ended, found by its centre to a
  // millionth of the radius. If none matches, the way stays as it is.
  static void EndLike(const BallStrip& iBare, int iEnd, BallStrip& ioWay) {
    const BallStation& last = iEnd == 0 ? iBare.Patches.front().Stations.front() : iBare.Patches.back().Stations.back();
    for (std::size_t p = 0; p < ioWay.Patches.size(); ++p)
      for (std::size_t k = 0; k < ioWay.Patches[p].Stations.size(); ++k) {
        if ((ioWay.Patches[p].Stations[k].Centre - last.Centre).Magnitude() > 1e-6 * last.Radius) continue;
        // A place names its stretch by the station before it. To begin at station 5 the strip is
        // cut in stretch 5, but to end there in stretch 4.
        const StripPlace place{int(p), iEnd == 0 || k == 0 ? k : k - 1, last};
        ioWay = iEnd == 0 ? PartOf(ioWay, &place, nullptr) : PartOf(ioWay, nullptr, &place);
        // The loops run over ioWay, which has just been replaced, so they have to stop here.
        return;
      }
  }

  // At the sharp edges between both walls, the nearest to the help point first; else anywhere between them.
  BallStation FindStart() {
    struct Place {
      double Rank;
      int Border;
      double Ratio, Sign;
    };
    std::vector<Place> places;
    for (const int face : _Request.Faces[0])
      for (const int border : _Net.GetFace(face).Borders) {
        const int mate = _Net.GetBorder(border).Mate;
        if (mate < 0 || std::ranges::find(_Request.Faces[1], _Net.GetBorder(mate).Face) == _Request.Faces[1].end() ||
            _Net.IsSmooth(border))
          continue;
        // The ball may not fit at the middle of an edge, so other places follow. Without a help
        // point the ranks are 0 for the middle, 0.25 for the quarters, then about 0.4 and 0.48, so
        // the middles of all edges are tried first.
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
      _StartBorder = place.Border;
      _StartRatio = place.Ratio;
      return start;
    }
    return StartAnywhere();
  }
  // Unless the request has a sign, it is taken from the sharp edges between consumed faces and
  // walls, and the last one found decides. If there is none, StartAnywhere tries both signs.
  BallStation FindConsumingStart() {
    // A ball lies inside a rib, whose top has convex edges, and outside of a slot.
    for (const int face : _Request.Faces[2])
      for (const int border : _Net.GetFace(face).Borders)
        if (_Request.Sign == 0 && _Net.GetBorder(border).Mate >= 0 && !_Net.IsSmooth(border)) {
          const int other = _Net.GetBorder(_Net.GetBorder(border).Mate).Face;
          for (int wall = 0; wall < 2; ++wall)
            if (std::ranges::find(_Request.Faces[wall], other) != _Request.Faces[wall].end())
              _Sign = _Net.AngleAt(border, 0.5) > 0 ? -1 : 1;
        }
    return StartAnywhere();
  }
  BallStation StartAnywhere() {
    const double wanted = _Request.Sign != 0 ? _Request.Sign : _Sign;
    // Where no sign is wanted, 1 goes first and wins if a ball fits both ways.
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
    const BRepAdaptor_Surface surface(face, false);
    if (faces.More() || surface.GetType() != GeomAbs_Plane) return {};
    gp_Pnt at;
    gp_Vec u, v;
    surface.D1(0, 0, at, u, v);
    // Two flips cancel out: a reversed face with Side -1 keeps the direction of u ^ v.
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
    // The distance to the face can't be less than the height over its plane, and equals it just
    // where the foot lies in the face. At height 0.5 with the foot 2 outside of a disk it is 2.06,
    // and the crossing doesn't count.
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
        // A station right on the plane counts as behind it, so a strip that passes through there
        // crosses once and not twice.
        if ((before > 0) == (after > 0)) continue;
        const double length = patch.Length[k + 1] - patch.Length[k];
        BallStation at = from;
        // A straight guess for Touch to set out from: distances of 3 before and -1 after put it at
        // 3/4 of the stretch.
        for (int i = 0; i < _Contacts; ++i) at.On[i].Params = ParamsBetween(from, to, i, length, before / (before - after));
        if (!iRoller.Touch(at, iLimit.At, iLimit.Normal) || !IsMet(at, iLimit)) continue;
        // If a contact lies off the plane, by more than 0.01 at radius 10, the limit runs askew to
        // the strip, and the ball's arc there can't be the end.
        for (int i = 0; i < _Contacts; ++i) oIsSlanted |= std::abs((at.Point[i] - iLimit.At) * iLimit.Normal) > 1e-3 * at.Radius;
        // The normal points to the kept side, so where the distance grows along the strip, the
        // kept part is ahead.
        const int way = iLimit.Side == 0 ? 0 : after > before ? 1 : -1;
        // The clamp holds the cut within its stretch, so that sorting by length gives the order
        // along the strip.
        crossings.push_back(
            {{int(p), k, at}, run + patch.Length[k] + std::clamp(BallStep(from, at), 0.0, length), iLimit.Limit, way});
      }
      run += patch.Length.back();
    }
    return crossings;
  }

  // Ends the strip at the sections that lie in flat limits: the usual case, as callers put their disks across it.
  void CutAtSections(Ribbon& ioRibbon, std::vector<int>& oSlanted) {
    const BallRoller roller(_Net, ioRibbon.Way.Patches[0].Stations[0].Radius, _Sign, _Contacts);
    std::vector<Crossing> cuts;
    for (int limit = 0; limit < int(_Request.Limits.size()); ++limit) {
      bool isSlanted = true;
      if (const std::optional<FlatLimit> flat = FlatOf(limit)) {
        isSlanted = false;
        // One slanted crossing sends the whole limit to the splitter. A flat limit without a
        // crossing becomes neither a cut nor slanted; it stays unmet, which lets Run try the
        // overrun.
        const std::vector<Crossing> own = FindCrossings(roller, ioRibbon.Way, *flat, isSlanted);
        if (!isSlanted) cuts.insert(cuts.end(), own.begin(), own.end());
      }
      if (isSlanted) oSlanted.push_back(limit);
    }
    if (cuts.empty()) return;
    std::ranges::stable_sort(cuts, {}, &Crossing::Length);
    // Both point into cuts, which has to stay unchanged until PartOf has used them.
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
    // With cuts a and b, an open strip has the parts start to a, a to b and b to end; a closed one
    // has a to b and b round to a. A closed strip with one cut has a single part, from a to a.
    for (int part = iStrip.IsClosed ? 1 : 0; part <= count; ++part) {
      const Crossing* const from = part > 0 ? &iCuts[part - 1] : nullptr;
      const Crossing* const to = part < count ? &iCuts[part] : iStrip.IsClosed ? &iCuts[0] : nullptr;
      const bool isKept = !(from && from->KeptWay < 0) && !(to && to->KeptWay > 0);
      // The 1e200 is far above the distances and yet below the first bestRank, so rejected parts
      // still rank among themselves and one of them wins if there is nothing else.
      const double rank = DistanceToPart(iStrip, from, to) + (isKept ? 0 : 1e200);
      if (rank >= bestRank) continue;
      bestRank = rank;
      best = {from, to};
    }
    return best;
  }
  // Samples lie from 0.01 to 0.99 of each stretch and not at its ends: neighbouring parts share
  // the station at their cut and would tie for a seed there. A part without stretches gives 1e100.
  double DistanceToPart(const BallStrip& iStrip, const Crossing* iFrom, const Crossing* iTo) const {
    const BallStrip part = PartOf(iStrip, iFrom ? &iFrom->Place : nullptr, iTo ? &iTo->Place : nullptr);
    double nearest = 1e100;
    for (const BallPatch& patch : part.Patches)
      for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k)
        for (const double share : {0.01, 0.25, 0.5, 0.75, 0.99}) {
          const double length = patch.Length[k + 1] - patch.Length[k];
          nearest =
              std::min(nearest, (CentreBetween(patch.Stations[k], patch.Stations[k + 1], length, share) - _Seed).Magnitude());
        }
    return nearest;
  }

  // Cuts the faces by any skin and keeps what hangs together with the piece at the seed. The tracks keep their records.
  void CutBySkin(Ribbon& ioRibbon, const RibbonLimit& iLimit, Ribbon::Border iBorder) {
    BRepAlgoAPI_Splitter splitter;
    TopTools_ListOfShape arguments, tools;
    for (const TopoDS_Face& face : ioRibbon.Cells.Faces) arguments.Append(face);
    tools.Append(iLimit.Skin);
    splitter.SetArguments(arguments);
    splitter.SetTools(tools);
    // The skin belongs to the request and may be used again by a second Build, so the splitter
    // mustn't alter it.
    splitter.SetNonDestructive(true);
    splitter.Build(EngineProgress());
    if (splitter.HasErrors()) throw Standard_Failure("the ribbon can't be cut by its limit");
    // Modified gives an empty list for a shape that came through whole; it then stands for itself.
    const auto imagesOf = [&](const TopoDS_Shape& iShape) {
      TopTools_ListOfShape images = splitter.Modified(iShape);
      if (images.IsEmpty()) images.Append(iShape);
      return images;
    };
    StripFaces& cells = ioRibbon.Cells;
    // Piece k, counted from 1, has supports[k - 1], so both must be filled in step. What remains
    // of the earlier edges goes to own, and an edge that isn't in there was made by the cut.
    TopTools_IndexedMapOfShape pieces, own;
    std::vector<std::array<int, 3>> supports;
    for (std::size_t f = 0; f < cells.Faces.size(); ++f) {
      for (const TopoDS_Shape& image : imagesOf(cells.Faces[f])) {
        pieces.Add(image);
        supports.push_back(cells.Supports[f]);
      }
      for (TopExp_Explorer edges(cells.Faces[f], TopAbs_EDGE); edges.More(); edges.Next())
        for (const TopoDS_Shape& image : imagesOf(edges.Current())) own.Add(image);
    }
    TopTools_IndexedDataMapOfShapeListOfShape piecesOfEdge;
    for (int k = 1; k <= pieces.Extent(); ++k) TopExp::MapShapesAndAncestors(pieces(k), TopAbs_EDGE, TopAbs_FACE, piecesOfEdge);
    // From the piece at the seed on, up to the cuts.
    TopTools_IndexedMapOfShape kept;
    kept.Add(pieces(FindKept(pieces, iLimit)));
    // The map grows while the loop runs over it, which makes this a walk from piece to piece. It
    // steps over edges in own but not over new ones, so it may go round a cut but not through it.
    for (int k = 1; k <= kept.Extent(); ++k)
      for (TopExp_Explorer edges(kept(k), TopAbs_EDGE); edges.More(); edges.Next())
        if (own.Contains(edges.Current()))
          for (const TopoDS_Shape& next : piecesOfEdge.FindFromKey(edges.Current())) kept.Add(next);
    TopTools_IndexedMapOfShape edges;
    cells.Faces.clear();
    cells.Supports.clear();
    for (int k = 1; k <= pieces.Extent(); ++k) {
      if (!kept.Contains(pieces(k))) continue;
      cells.Faces.push_back(TopoDS::Face(pieces(k)));
      cells.Supports.push_back(supports[k - 1]);
      TopExp::MapShapes(pieces(k), TopAbs_EDGE, edges);
    }
    // A record whose edge was split comes back once for each part still in use, and one whose edge
    // went with a dropped piece is gone.
    const auto renew = [&](auto& ioRecords) {
      const auto records = std::exchange(ioRecords, {});
      for (const auto& record : records)
        for (const TopoDS_Shape& image : imagesOf(record.Edge))
          if (edges.Contains(image)) {
            ioRecords.push_back(record);
            ioRecords.back().Edge = TopoDS::Edge(image);
          }
    };
    renew(cells.Tracks);
    renew(ioRibbon.Borders);
    for (int k = 1; k <= edges.Extent(); ++k)
      if (!own.Contains(edges(k))) {
        // The border came by value, with limit and face filled in, and serves as a pattern for
        // each new edge. A skin that misses the strip makes no edges and so adds nothing to
        // CountMet.
        iBorder.Edge = TopoDS::Edge(edges(k));
        ioRibbon.Borders.push_back(iBorder);
      }
  }

  // The piece nearest to the seed, of those on the kept side where there is one.
  int FindKept(const TopTools_IndexedMapOfShape& iPieces, const RibbonLimit& iLimit) const {
    int best = 1;
    double bestRank = 1e300;
    for (int k = 1; k <= iPieces.Extent(); ++k) {
      const TopoDS_Face& piece = TopoDS::Face(iPieces(k));
      const TopoDS_Vertex seed = BRepBuilderAPI_MakeVertex(gp_Pnt(_Seed.XYZ())).Vertex();
      const double rank = BRepExtrema_DistShapeShape(seed, piece).Value() + (IsOnKeptSide(piece, iLimit) ? 0 : 1e200);
      if (rank >= bestRank) continue;
      bestRank = rank;
      best = k;
    }
    return best;
  }
  static bool IsOnKeptSide(const TopoDS_Face& iPiece, const RibbonLimit& iLimit) {
    if (iLimit.Side == 0) return true;
    double low[2], high[2];
    BRepTools::UVBounds(iPiece, low[0], high[0], low[1], high[1]);
    // One point, in the middle of the parameter ranges, speaks for the whole piece, as the cut has
    // already parted the sides.
    const gp_Pnt inside = BRepAdaptor_Surface(iPiece, false).Value((low[0] + high[0]) / 2, (low[1] + high[1]) / 2);
    double nearest = 1e300;
    // Stays true if no face of the skin gives both a distance and a foot.
    bool isKept = true;
    for (TopExp_Explorer faces(iLimit.Skin, TopAbs_FACE); faces.More(); faces.Next()) {
      const TopoDS_Face& face = TopoDS::Face(faces.Current());
      BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(inside).Vertex(), face);
      if (!distance.IsDone() || distance.Value() >= nearest) continue;
      nearest = distance.Value();
      const gp_Pnt foot = distance.PointOnShape2(1);
      const GeomAPI_ProjectPointOnSurf place(foot, BRep_Tool::Surface(face));
      if (place.NbPoints() == 0) continue;
      double params[2];
      place.LowerDistanceParameters(params[0], params[1]);
      gp_Pnt point;
      gp_Vec u, v;
      BRep_Tool::Surface(face)->D1(params[0], params[1], point, u, v);
      // Just the sign counts, so u ^ v needs no unit length. For a forward face with Side -1, a
      // product of -2 becomes 2 and the piece is kept.
      isKept = gp_Vec(foot, inside) * (u ^ v) * (face.Orientation() == TopAbs_REVERSED ? -1 : 1) * iLimit.Side > 0;
    }
    return isKept;
  }

  const FaceNet& _Net;
  const RibbonRequest& _Request;
  const int _Contacts;
  // 0 until the search for a start settles it, then 1 or -1.
  double _Sign = 0;
  int _StartBorder = -1;  // where the ball set out, if from an edge
  double _StartRatio = 0;
  gp_Vec _Seed;
  // The limit that ends the strip at its start and at its end, -1 where none does.
  int _EndLimits[2] = {-1, -1};
  std::vector<std::pair<int, gp_Vec>> _Beyond;  // flat faces that cut off what goes on past the consumed ones, with a place there
};

}  // namespace

Ribbon MakeRibbon(const FaceNet& iNet, const RibbonRequest& iRequest) { return RibbonMaker(iNet, iRequest).Run(); }
