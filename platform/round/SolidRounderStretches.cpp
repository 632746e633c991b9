#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <algorithm>
#include <cmath>

#include "cut/SewnFaces.h"
#include "round/DividedEdges.h"
#include "round/SolidRounderRun.h"

// Something that stands beside an edge, or a strip that stopped before it, leaves the rest of the edge sharp, though the ball may
// have room there again. When all else is done each such stretch gets a strip of its own: the edge is divided at its ends, and in
// the end put together again where nothing came of it.

void SolidRounderRun::RoundStretches() {
  if (!MayTurn() || _HasVarying) return;
  _Order = Order::Usual;
  _IsGainWanted = false;
  _Failures.clear();
  _Rolled.Clear();
  std::vector<gp_Pnt> ends;
  // Up to corners first, as far as the ball has room then.
  for (const bool isToCorners : {true, false}) {
    if (!ReviveStretches(isToCorners, ends)) continue;
    RunRounds();
  }
  while (ExchangeDivided(RejoinEdges(_Solid, ends))) ReadSolid();
}

// False where nothing was exchanged, or the faces can't do with it: edges may claim to be nearer to these than they are.
bool SolidRounderRun::ExchangeDivided(const TrimSewResult& iResult) {
  if (iResult.Images.IsEmpty()) return false;
  const double radius = std::ranges::min(_Asked, {}, &EdgeToRound::Radius).Radius;
  if (!SettleNewFaces(FindFacesOnlyIn(iResult.Shape, _Solid), _Solid, 2e-2 * radius).empty()) return false;
  Accept(iResult, {});
  return true;
}

// False where there is none.
bool SolidRounderRun::ReviveStretches(bool iIsToCorners, std::vector<gp_Pnt>& ioEnds) {
  ReadSolid();
  TopTools_DataMapOfShapeReal asked;
  for (const EdgeToRound& edge : _Asked) asked.Bind(edge.Edge, edge.Radius);
  _Radii = asked;
  for (const RoundedSolid::Link& link : _Links)
    if (const double* const radius = link.IsNew ? nullptr : asked.Seek(link.Origin)) _Radii.Bind(link.Image, *radius);
  EdgeParams divided;
  struct Piece {
    TopoDS_Edge Edge;
    int Number;
  };
  std::vector<Piece> revived;
  _Refused.Clear();
  for (int edge = 0; edge < _Net->GetEdgeCount(); ++edge) {
    if (!IsSharp(edge)) continue;
    _Refused.Add(_Net->GetEdge(edge));
    const double radius = RadiusOf(edge);
    if (radius == 0 || _Net->KindOf(edge) == 0) continue;
    const BRepAdaptor_Curve curve(_Net->GetEdge(edge));
    const double first = curve.FirstParameter(), last = curve.LastParameter();
    std::vector<double> params;
    for (const Stretch& stretch : FindStretches(edge, radius, iIsToCorners)) {
      if (stretch.From > 0) params.push_back(first + stretch.From * (last - first));
      revived.push_back({_Net->GetEdge(edge), int(params.size())});
      if (stretch.To < 1) params.push_back(first + stretch.To * (last - first));
    }
    if (params.empty()) continue;
    for (const double param : params) ioEnds.push_back(curve.Value(param));
    divided.Bind(_Net->GetEdge(edge), params);
  }
  if (revived.empty()) return false;
  const TrimSewResult result = DivideEdges(_Solid, divided);
  const bool isDivided = ExchangeDivided(result);
  for (const Piece& piece : revived) {
    const TopTools_ListOfShape* const pieces = isDivided ? result.Images.Seek(piece.Edge) : nullptr;
    if (pieces)
      _Refused.Remove(*std::next(pieces->begin(), piece.Number));
    else
      _Refused.Remove(piece.Edge);
  }
  _Cycle = 0;
  return true;
}

// Where a ball that touches both faces beside the edge has room. Near corners others end it in their own ways.
std::vector<SolidRounderRun::Stretch> SolidRounderRun::FindStretches(int iEdge, double iRadius, bool iIsToCorners) const {
  constexpr double step = 0.4, leastLength = 1.5, corner = 3;  // in radii
  constexpr int mostSteps = 400, halvings = 5;
  const BallRoller roller(*_Net, iRadius, -_Net->KindOf(iEdge));
  const auto fits = [&](double iRatio) {
    const BallStation ball = roller.StartAtEdge(_Net->BordersOf(iEdge)[0], iRatio);
    return ball.IsGood() && IsBallFree(ball.Centre, 0.99 * iRadius);
  };
  const double length = LengthOf(iEdge) / iRadius;
  const int count = std::clamp(int(std::ceil(length / step)), 4, mostSteps);
  const auto findLimit = [&](double iIn, double iOut) {
    for (int turn = 0; turn < halvings; ++turn) {
      const double middle = (iIn + iOut) / 2;
      (fits(middle) ? iIn : iOut) = middle;
    }
    return iIn;
  };
  std::vector<Stretch> stretches;
  bool isOpen = false;
  for (int k = 0; k < count; ++k) {
    const double ratio = (k + 0.5) / count, before = (k - 0.5) / count;
    if (fits(ratio)) {
      if (!std::exchange(isOpen, true)) stretches.push_back({k == 0 ? 0 : findLimit(ratio, before), 1});
    } else if (std::exchange(isOpen, false)) {
      stretches.back().To = findLimit(before, ratio);
    }
  }
  if (iIsToCorners && !stretches.empty()) {
    if (stretches.front().From * length < corner) stretches.front().From = 0;
    if ((1 - stretches.back().To) * length < corner) stretches.back().To = 1;
  }
  std::erase_if(stretches, [&](const Stretch& iStretch) { return (iStretch.To - iStretch.From) * length < leastLength; });
  return stretches;
}
