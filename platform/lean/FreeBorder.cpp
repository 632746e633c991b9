/*
 * Finds where a line meets a curved face without a general intersection. The face's parts are
 * halved where the line comes near until they are flat or small enough, then steps along tangent
 * planes lead from the middle of each to the meeting. What the face's border leaves out is
 * dropped, and the rest goes to the caller's visitor.
 */
#include "lean/FreeBorder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>
#include <vector>

#include "engine/LineThroughBox.h"

FreeBorder::FreeBorder(const TopoDS_Face& iFace) : _Surface(iFace, false), _Border(iFace, 1e-7), _Bounds(iFace) {}

// The gap widens the box, so that a part without thickness, as on a level stretch, isn't missed
// through rounding.
static bool ComesNear(const CellBounds::Part& iPart, const gp_Lin& iLine, double iLow, double iHigh) {
  constexpr double gap = 1e-6;
  const auto& [low, high] = std::tie(iPart.Low, iPart.High);
  return PassesThroughBox(iLine, iLow, iHigh, {low[0] - gap, low[1] - gap, low[2] - gap},
                          {high[0] + gap, high[1] + gap, high[2] + gap});
}

std::optional<FreeBorder::Meeting> FreeBorder::FindMeeting(const gp_Lin& iLine, const CellBounds::Part& iPart) const {
  constexpr int mostSteps = 12;
  constexpr double near = 1e-8, beside = 0.01;  // the last in sizes of the part
  const auto& [lowU, highU, lowV, highV] = iPart.Params;
  const double width = highU - lowU, height = highV - lowV;
  const gp_Vec along(iLine.Direction());
  gp_Pnt2d params(lowU + width / 2, lowV + height / 2);
  for (int step = 0; step < mostSteps; ++step) {
    gp_Pnt point;
    gp_Vec u, v;
    _Surface.D1(params.X(), params.Y(), point, u, v);
    const gp_Vec toLine(point, iLine.Location());
    const double volume = along * (u ^ v);
    // The line runs almost within the tangent plane, so the division below would throw the next
    // guess far away.
    if (std::abs(volume) < 1e-12 * u.Magnitude() * v.Magnitude()) return {};
    // The line meets the tangent plane there.
    const double wayU = along * (toLine ^ v) / volume, wayV = along * (u ^ toLine) / volume;
    params.SetCoord(params.X() + wayU, params.Y() + wayV);
    // Guesses may stray half a size past each side: for a part from 0 to 2, from -1 to 3.
    if (std::abs(params.X() - lowU - width / 2) > width || std::abs(params.Y() - lowV - height / 2) > height) return {};
    if ((u * wayU + v * wayV).Magnitude() > near) continue;
    // A little beyond the part still counts, or rounding could lose a meeting on the seam between
    // two.
    if (params.X() < lowU - beside * width || params.X() > highU + beside * width || params.Y() < lowV - beside * height ||
        params.Y() > highV + beside * height)
      return {};
    return Meeting{params, gp_Vec(iLine.Location(), _Surface.Value(params.X(), params.Y())) * along};
  }
  return {};
}

// Places come in the order of the parts, not along the line.
bool FreeBorder::AnyPlaceOn(const gp_Lin& iLine, double iLow, double iHigh, const std::function<bool(double)>& iVisit) {
  constexpr double flat = 0.02, fine = 1e-3, same = 1e-6;  // the first two are parts of a part's size, and of the face's
  const double least = fine * _Bounds[0].Size();
  std::vector<double> known;  // a place between two parts belongs to both
  std::vector<int> open{0};
  while (!open.empty()) {
    const int next = open.back();
    open.pop_back();
    if (!ComesNear(_Bounds[next], iLine, iLow, iHigh) || _Bounds.IsBesideFace(next, same)) continue;
    const CellBounds::Part& part = _Bounds[next];
    const double size = part.Size();
    // With a size of 10, a bulge above 0.2 means halving.
    if (size > least && (part.Count == 0 || part.Bulge > flat * size)) {
      const int half = _Bounds.Halve(next);
      open.insert(open.end(), {half, half + 1});
      continue;
    }
    const auto meeting = FindMeeting(iLine, part);
    if (!meeting || meeting->Way < iLow || meeting->Way > iHigh || _Border.Perform(meeting->Params) != TopAbs_IN ||
        std::ranges::any_of(known, [&](double iWay) { return std::abs(iWay - meeting->Way) < same; }))
      continue;
    if (iVisit(meeting->Way)) return true;
    known.push_back(meeting->Way);
  }
  return false;
}
