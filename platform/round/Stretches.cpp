#include "round/Stretches.h"

#include <BRepAdaptor_Curve.hxx>
#include <algorithm>
#include <cmath>
#include <utility>

#include "round/BallRoller.h"

std::vector<Stretch> FindStretches(const SharpSolid& iSolid, int iEdge, double iRadius, bool iIsToCorners, bool iMayGoOn) {
  constexpr double step = 0.4, corner = 3, leastRest = 0.05;  // in radii
  constexpr int mostSteps = 400, halvings = 5;
  const BallRoller roller(iSolid.Net(), iRadius, -iSolid.Net().KindOf(iEdge));
  const auto fits = [&](double iRatio) {
    const BallStation ball = roller.StartAtEdge(iSolid.Net().BordersOf(iEdge)[0], iRatio);
    return ball.IsGood() && iSolid.IsBallFree(ball.Centre, 0.99 * iRadius);
  };
  const double length = iSolid.LengthOf(iEdge) / iRadius;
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
  std::erase_if(stretches, [&](const Stretch& iStretch) {
    const double share = iStretch.To - iStretch.From;
    if (iMayGoOn && (iStretch.From == 0 || iStretch.To == 1)) return share < 1 && share * length < leastRest;
    return share * length < LeastStretch;
  });
  return stretches;
}

void AddStretches(const SharpSolid& iSolid, int iEdge, const std::vector<Stretch>& iStretches, Division& ioDivision) {
  const TopoDS_Edge& edge = iSolid.Net().GetEdge(iEdge);
  const BRepAdaptor_Curve curve(edge);
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  std::vector<double> params;
  for (const Stretch& stretch : iStretches) {
    if (stretch.From > 0) params.push_back(first + stretch.From * (last - first));
    ioDivision.WithRoom.push_back({edge, int(params.size())});
    if (stretch.To < 1) params.push_back(first + stretch.To * (last - first));
  }
  if (!params.empty()) ioDivision.At.Bind(edge, params);
}
