#include <algorithm>
#include <array>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "round/ChainStrips.h"
#include "round/SolidRounderRun.h"

// Where a wall between two edges is for a while a little narrower than both strips need, they cross each other: a low ridge stays
// between them, which fades out at its ends. A smaller ball takes it away.

// New edges where new faces nearly go on into what is beside them.
std::vector<int> SolidRounderRun::FindRidges() const {
  constexpr double mostAngle = 0.6;
  TopTools_MapOfShape oldEdges, newFaces;
  for (const RoundedSolid::Link& link : _Progress.Links) (link.IsNew ? newFaces : oldEdges).Add(link.Image);
  std::vector<int> ridges;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) {
    const std::vector<int>& borders = _Solid.Net().BordersOf(edge);
    if (borders.size() != 2 || oldEdges.Contains(_Solid.Net().GetEdge(edge))) continue;
    const auto isNew = [&](int iBorder) {
      return newFaces.Contains(_Solid.Net().GetFace(_Solid.Net().GetBorder(iBorder).Face).Face);
    };
    const auto isLow = [&](double iRatio) { return std::abs(_Solid.Net().AngleAt(borders[0], iRatio)) < mostAngle; };
    if (std::ranges::any_of(borders, isNew) && _Solid.Net().KindOf(edge) != 0 &&
        std::ranges::all_of(std::array{0.02, 0.25, 0.5, 0.75, 0.98}, isLow))
      ridges.push_back(edge);
  }
  return ridges;
}

// Rings of one patch are closed faces, which can't be cut.
void SolidRounderRun::CutClosedFaces() {
  const DividedShape divided = DivideClosed(_Progress.Shape);
  if (divided.Shape.IsNull() || divided.Shape.IsSame(_Progress.Shape)) return;
  TrimSewResult result;
  result.Shape = divided.Shape;
  const auto addPieces = [&](const TopoDS_Shape& iOld) {
    TopTools_ListOfShape pieces;
    divided.Pieces(iOld, pieces);
    if (pieces.Size() != 1 || !pieces.First().IsSame(iOld)) result.Images.Bind(iOld, pieces);
  };
  for (int face = 0; face < _Solid.Net().GetFaceCount(); ++face) addPieces(_Solid.Net().GetFace(face).Face);
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) addPieces(_Solid.Net().GetEdge(edge));
  Accept(result, {});
}

void SolidRounderRun::RoundRidges() {
  const std::vector<int> ridges = FindRidges();
  if (ridges.empty()) return;
  const std::vector<EdgeToRound> asked = _Task.Asked;
  const double radius = std::ranges::min(asked, {}, &EdgeToRound::Radius).Radius;
  _Progress.Refused.Clear();
  _Progress.Radii.Clear();
  for (const int ridge : ridges) _Progress.Radii.Bind(_Solid.Net().GetEdge(ridge), radius);
  _Phase = Phase::Ridges;
  Attempt([&] {
    CutClosedFaces();
    for (const double share : {0.5, 0.25}) RoundRidges(share * radius);  // beside an older fillet a smaller one may do
    return true;
  });
  _Phase = Phase::Rounds;
  _Task.Asked = asked;
  ReadSolid();
}

// As they stand in the radii. Only as a whole, without stops.
void SolidRounderRun::RoundRidges(double iRadius) {
  _Task.Asked.clear();
  for (const TopoDS_Edge& edge : EdgesIn(_Progress.Shape))
    if (double* const radius = _Progress.Radii.ChangeSeek(edge)) _Task.Asked.push_back({edge, *radius = iRadius});
  if (_Task.Asked.empty()) return;
  ReadSolid();
  FindChains();
  std::vector<StripCluster> ready;
  for (int index = 0; index < int(_Plan.Chains.size()); ++index) {
    StripChain& chain = _Plan.Chains[index];
    const auto isWhole = [&] {
      return _Kind->Roll(chain) && (chain.IsClosed ? chain.Way.IsClosed : RunsOut(_Solid, chain, 0) && RunsOut(_Solid, chain, 1));
    };
    if (chain.IsRefused || !Attempt(isWhole)) continue;
    for (StripTip& tip : chain.Tips) tip.How = StripFinish::Point;
    StripCluster cluster;
    cluster.Chains.push_back(index);
    if (Attempt([&] { return _Maker.Make(cluster); })) ready.push_back(std::move(cluster));
  }
  Sew(ready);
}
