#include "round/EdgeDivider.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <TopExp.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <set>

#include "cut/SewnFaces.h"
#include "round/PlaceBoxes.h"

void EdgeDivider::Rejoin() {
  if (_Progress.DividedAt.empty()) return;
  while (Exchange(RejoinEdges(_Progress.Shape, _Progress.DividedAt))) _Sewing.Read();
  _Progress.DividedAt.clear();
}

bool EdgeDivider::Exchange(const TrimSewResult& iResult) {
  if (iResult.Images.IsEmpty()) return false;
  const double radius = _View.Task.SmallestRadius();
  const std::vector<TopoDS_Shape> added = FindFacesOnlyIn(iResult.Shape, _Progress.Shape);
  if (!SettleNewFaces(added, _Progress.Shape, 2e-2 * radius, _View.Task.Known.get()).empty()) return false;
  _Sewing.Accept(iResult);
  return true;
}

bool EdgeDivider::IsSpoilt(const TopoDS_Shape& iPiece) const {
  return std::ranges::any_of(_Notes.SpoiltAt, [&](const gp_Pnt& iPlace) {
    const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPlace).Vertex(), iPiece);
    return distance.IsDone() && distance.Value() < _Solid.Net().GetDeflection();
  });
}

bool EdgeDivider::Divide(const Division& iDivision) {
  const TrimSewResult result = DivideEdges(_Progress.Shape, iDivision.At);
  const bool isDivided = Exchange(result);
  for (EdgeParams::Iterator edge(iDivision.At); edge.More() && isDivided; edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Key()));
    for (const double param : edge.Value()) _Progress.DividedAt.push_back(curve.Value(param));
    for (const TopoDS_Shape& piece : result.Images.Find(edge.Key())) _Progress.Refused.Add(piece);
  }
  for (const auto& [edge, number] : iDivision.WithRoom) {
    const TopTools_ListOfShape* const pieces = isDivided ? result.Images.Seek(edge) : nullptr;
    const TopoDS_Shape piece = pieces ? *std::next(pieces->begin(), number) : TopoDS_Shape(edge);
    if (!IsSpoilt(piece)) _Progress.Refused.Remove(piece);
  }
  return isDivided;
}

// One that is convex here and concave there gets a strip for each part.
void EdgeDivider::DivideMixedEdges() {
  _Sewing.Read();
  Division division;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (_View.RadiusOf(edge) > 0 && _Solid.IsSharp(edge) && _Solid.Net().KindOf(edge) == 0)
      AddStretches(_Solid, edge, FindPartsOfOneKind(_Solid, edge, _View.RadiusOf(edge)), division);
  if (!division.At.IsEmpty()) Divide(division);
}

// No strip goes on past what stopped another one, unless that one had gone on where the ball has no room: then others may, too.
EdgeCorners EdgeDivider::FindCorners(int iEdge) const {
  const TopoDS_Edge& edge = _Solid.Net().GetEdge(iEdge);
  const auto isCorner = [&](const TopoDS_Vertex& iEnd) {
    const OpenEnd* const end = _View.FindOpenEnd(_Solid.FindVertex(iEnd));
    return !end || !_Solid.IsBallFree(end->Stop.Ball.Centre, 0.99 * end->Stop.Ball.Radius);
  };
  return {isCorner(TopExp::FirstVertex(edge)), isCorner(TopExp::LastVertex(edge))};
}

// Of the edges to round that aren't refused, with all that prolong them.
std::vector<SharpChain> EdgeDivider::FindChains() const {
  std::vector<int> asked;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (_View.RadiusOf(edge) > 0) asked.push_back(edge);
  return FindSharpChains(
      _Solid.Net(), [&](int iEdge) { return _View.IsRefused(iEdge); }, &asked);
}

// By edge. Round a fillet that ended at a corner others go on along new edges: these have the radius of those that they prolong.
std::vector<double> EdgeDivider::FindRadii(const std::vector<SharpChain>& iChains) const {
  std::vector<double> radii;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) radii.push_back(_View.RadiusOf(edge));
  for (const SharpChain& chain : iChains) {
    std::set<double> all;
    for (const int edge : chain.Edges) all.insert(radii[edge]);
    all.erase(0);
    for (const int edge : chain.Edges)
      if (all.size() == 1) radii[edge] = *all.begin();
  }
  return radii;
}

// Where a ball has room is only asked again where strips have come since.
void EdgeDivider::ForgetBesideNewStrips() {
  constexpr double reach = 4;  // in radii, of a ball on an edge
  std::vector<Bnd_Box> changed;
  for (std::size_t strip = _StripsThen; strip < _Progress.Strips.size(); ++strip)
    for (const TopoDS_Shape& face : _Progress.Strips[strip].Faces) changed.push_back(BoxOf({TopoDS::Face(face)}));
  _StripsThen = _Progress.Strips.size();
  decltype(_Known) left;
  for (decltype(_Known)::Iterator known(_Known); known.More(); known.Next()) {
    const int edge = _Solid.Net().FindEdge(known.Key());
    if (edge < 0) continue;
    Bnd_Box box = _Solid.Net().GetBoxOfEdge(edge);
    box.Enlarge(reach * known.Value().Radius);
    if (std::ranges::all_of(changed, [&](const Bnd_Box& iChanged) { return box.IsOut(iChanged); }))
      left.Bind(known.Key(), known.Value());
  }
  _Known = left;
}

// Where the ball rests on what goes on beyond grooves. What stands between them goes with the edge: that takes more than another
// radius of it.
static void AddPastGrooves(const SharpSolid& iSolid, int iEdge, double iRadius, const EdgeCorners& iCorners,
                           std::set<double>& ioWithoutBall, std::vector<Stretch>& ioStretches) {
  constexpr double corner = 3;  // in radii: nearer, the strip ends with the edge
  const double least = iRadius / iSolid.LengthOf(iEdge);
  const auto findWithin = [&](const Stretch& iWhole, double& oRest) {
    std::vector<Stretch> within;
    oRest = iWhole.To - iWhole.From;
    for (const Stretch& stretch : ioStretches) {
      if (stretch.To <= iWhole.From || stretch.From >= iWhole.To) continue;
      within.push_back(stretch);
      oRest -= stretch.To - stretch.From;
    }
    return within;
  };
  double rest;
  findWithin({0, 1}, rest);
  if (rest <= least) return;
  std::vector<Stretch> all, found = FindStretches(iSolid, iEdge, iRadius, {false, false},
                                                  {.MayGoOn = true, .IsPastGrooves = true, .WithoutBall = &ioWithoutBall});
  for (Stretch& past : found) {
    const std::vector<Stretch> within = findWithin(past, rest);
    if (&past == &found.front() && iCorners.IsAtStart && past.From < corner * least) past.From = 0;
    if (&past == &found.back() && iCorners.IsAtEnd && 1 - past.To < corner * least) past.To = 1;
    // One past an opening may reach across two of these: then all are one.
    for (const Stretch& stretch : rest > least ? std::vector<Stretch>{past} : within)
      if (all.empty() || stretch.From >= all.back().To)
        all.push_back(stretch);
      else
        all.back() = {std::min(stretch.From, all.back().From), std::max(stretch.To, all.back().To)};
  }
  ioStretches = all;
}

const std::vector<Stretch>& EdgeDivider::FindStretchesOf(int iEdge, double iRadius, const EdgeCorners& iCorners) {
  const TopoDS_Edge& edge = _Solid.Net().GetEdge(iEdge);
  const KnownStretches* const known = _Known.Seek(edge);
  if (known && known->Radius == iRadius && known->Corners == iCorners) return known->Stretches;
  const auto withoutBall = known && known->Radius == iRadius ? known->WithoutBall : std::make_shared<std::set<double>>();
  _Known.UnBind(edge);
  std::vector<Stretch> stretches =
      FindStretches(_Solid, iEdge, iRadius, iCorners,
                    {.MayGoOn = true, .IsPastOpenings = !_Progress.Shut.Contains(edge), .WithoutBall = withoutBall.get()});
  if (_Progress.Phase == RoundingPhase::Stretches)  // before that others would lose their place
    AddPastGrooves(_Solid, iEdge, iRadius, FindCorners(iEdge), *withoutBall, stretches);
  return _Known.Bound(edge, {iRadius, iCorners, stretches, withoutBall})->Stretches;
}

bool EdgeDivider::ReviveStretches(bool iIsToCorners) {
  _Sewing.Read();
  ForgetBesideNewStrips();
  TopTools_DataMapOfShapeReal asked;
  for (const EdgeToRound& edge : _View.Task.Asked)
    if (!_Notes.Spoilers.Contains(edge.Edge) && !_View.Task.Late.Contains(edge.Edge)) asked.Bind(edge.Edge, edge.Radius);
  _Progress.Radii = asked;
  for (const RoundedSolid::Link& link : _Progress.Links)
    if (const double* const radius = link.IsNew ? nullptr : asked.Seek(link.Origin)) _Progress.Radii.Bind(link.Image, *radius);
  Division division;
  for (TopTools_MapOfShape* const marks : {&_Progress.Refused, &_Progress.Safe, &_Progress.Upright}) marks->Clear();
  _Progress.ForgetStopsAtOpenEnds();
  const std::vector<double> radii = FindRadii(FindChains());
  TopTools_MapOfShape passed;  // new edges without room: strips may get over them all the same, but none is made for them
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) {
    const double radius = radii[edge];
    if (!_Solid.IsSharp(edge) || radius == 0) continue;
    const EdgeCorners corners = iIsToCorners ? FindCorners(edge) : EdgeCorners{false, false};
    const std::vector<Stretch> stretches =
        _Solid.Net().KindOf(edge) != 0 ? FindStretchesOf(edge, radius, corners) : std::vector<Stretch>();
    AddStretches(_Solid, edge, stretches, division);
    const bool isPassed = stretches.empty() && _View.RadiusOf(edge) == 0;
    (isPassed ? passed : _Progress.Refused).Add(_Solid.Net().GetEdge(edge));
  }
  if (division.WithRoom.empty()) return false;
  Divide(division);
  _Progress.Cycle = 0;
  return RefuseShortStretches(passed);
}

// The next time there is nothing to find but beside the strips that come now: what fails would fail again.
void EdgeDivider::KeepAsTried(const std::vector<double>& iRadii) {
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (iRadii[edge] > 0 && _Solid.IsSharp(edge))
      _Known.Bind(_Solid.Net().GetEdge(edge), {iRadii[edge], {false, false}, {}, std::make_shared<std::set<double>>()});
}

// One that ends with its edge may go on along the next one, and from the ends of strips: then a short one is worth it, too. False
// where none is left.
bool EdgeDivider::RefuseShortStretches(const TopTools_MapOfShape& iPassed) {
  constexpr double leastBesideStrip = 0.12;  // in radii: between two it closes the gap, however small
  _Sewing.Read();
  const std::vector<SharpChain> chains = FindChains();
  const std::vector<double> radii = FindRadii(chains);
  if (_Progress.Phase == RoundingPhase::Stretches) KeepAsTried(radii);
  bool isAny = false;
  for (const SharpChain& chain : chains) {
    double length = 0;  // in radii
    int strips = 0;
    for (const int edge : chain.Edges) {
      if (radii[edge] > 0 && !iPassed.Contains(_Solid.Net().GetEdge(edge))) length += _Solid.LengthOf(edge) / radii[edge];
      for (TopoDS_Iterator end(_Solid.Net().GetEdge(edge)); end.More(); end.Next())
        strips += _View.FindOpenEnd(_Solid.FindVertex(end.Value())) != nullptr;
    }
    const bool isWorthIt = length >= (strips == 0 ? LeastStretch : strips == 1 ? leastBesideStrip : 0);
    isAny = isAny || isWorthIt;
    for (const int edge : chain.Edges)
      if (!isWorthIt) _Progress.Refused.Add(_Solid.Net().GetEdge(edge));
  }
  return isAny;
}
