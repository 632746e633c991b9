#include <algorithm>
#include <array>
#include <cmath>

#include "topology/ZorFaceBorder.h"

// A place inside a face, found on its border in the parameter plane alone.

namespace {

// Places are told in the face's own box of parameters, stretched to a unit square: slivers and uneven scales are plain cases
// there.
using Place = std::array<double, 2>;

class UnitSquare {
 public:
  explicit UnitSquare(const ZorSurLimits& iLimits)
      : _Low(iLimits.GetLow()), _Width(iLimits.GetHigh().U - _Low.U), _Height(iLimits.GetHigh().V - _Low.V) {}
  Place ToPlace(const ZorSurParam& iParam) const {
    return {_Width > 0 ? (iParam.U - _Low.U) / _Width : 0, _Height > 0 ? (iParam.V - _Low.V) / _Height : 0};
  }
  ZorSurParam ToParam(const Place& iPlace) const { return {_Low.U + _Width * iPlace[0], _Low.V + _Height * iPlace[1]}; }

 private:
  ZorSurParam _Low;
  double _Width, _Height;
};

struct Chord {
  Place From, To;

  double DistanceTo(const Place& iPlace) const {
    const double along[] = {To[0] - From[0], To[1] - From[1]}, away[] = {iPlace[0] - From[0], iPlace[1] - From[1]};
    const double square = along[0] * along[0] + along[1] * along[1];
    const double share = square > 0 ? std::clamp((along[0] * away[0] + along[1] * away[1]) / square, 0.0, 1.0) : 0;
    return std::hypot(away[0] - share * along[0], away[1] - share * along[1]);
  }
};

// Chords that stray from the border by the deviation at most.
class Outline {
 public:
  Outline(const std::vector<ZorBorderCurve>& iBorder, const UnitSquare& iSquare, double iDeviation)
      : _Square(iSquare), _Deviation(iDeviation) {
    Place start{}, last{};  // of the loop
    for (std::size_t i = 0; i < iBorder.size(); i++) {
      const ZorBorderCurve& curve = iBorder[i];
      const Place from = PlaceAt(curve, 0), to = PlaceAt(curve, 1);
      if (i == 0 || iBorder[i - 1].Loop != curve.Loop)
        start = from;
      else
        Append({last, from});  // over a pole there is no edge
      if (curve.Curve->IsPLine())
        Append({from, to});
      else
        Trace(curve, 0, from, 1, to, 0);
      last = to;
      if (i + 1 == iBorder.size() || iBorder[i + 1].Loop != curve.Loop) Append({last, start});
    }
  }

  double DistanceTo(const Place& iPlace) const {
    double distance = 2;
    for (const Chord& chord : _Chords) distance = std::min(distance, chord.DistanceTo(iPlace));
    return distance;
  }

  // Where the line at that height of the other axis crosses the outline. The face lies between the first and the second crossing,
  // the third and the fourth, and so on.
  const std::vector<double>& FindCrossings(int iAxis, double iHeight) {
    const auto along = static_cast<std::size_t>(iAxis), across = 1 - along;
    _Crossings.clear();
    for (const Chord& chord : _Chords) {
      const double from = chord.From[across], to = chord.To[across];
      if ((from <= iHeight) == (to <= iHeight)) continue;
      _Crossings.push_back(chord.From[along] + (chord.To[along] - chord.From[along]) * (iHeight - from) / (to - from));
    }
    std::ranges::sort(_Crossings);
    return _Crossings;
  }

 private:
  Place PlaceAt(const ZorBorderCurve& iCurve, double iRatio) const { return _Square.ToPlace(iCurve.EvalAt(iRatio)); }
  void Append(const Chord& iChord) {
    if (iChord.From != iChord.To) _Chords.push_back(iChord);
  }
  void Trace(const ZorBorderCurve& iCurve, double iLow, const Place& iFrom, double iHigh, const Place& iTo, int iDepth) {
    constexpr int leastDepth = 3, greatestDepth = 14;  // an S would pass for straight by its middle alone
    const double middle = (iLow + iHigh) / 2;
    const Place between = PlaceAt(iCurve, middle);
    if (iDepth >= greatestDepth || (iDepth >= leastDepth && Chord{iFrom, iTo}.DistanceTo(between) <= _Deviation)) {
      Append({iFrom, between});
      Append({between, iTo});
      return;
    }
    Trace(iCurve, iLow, iFrom, middle, between, iDepth + 1);
    Trace(iCurve, middle, between, iHigh, iTo, iDepth + 1);
  }

  const UnitSquare& _Square;
  double _Deviation;
  std::vector<Chord> _Chords;
  std::vector<double> _Crossings;
};

struct Room {
  Place Centre{0.5, 0.5};
  double Clearance = -1;  // to the border
};

// Moves to the middle of the stretch through the place along the axis.
void Centre(Outline& ioOutline, int iAxis, Place& ioPlace) {
  const auto along = static_cast<std::size_t>(iAxis);
  const std::vector<double>& crossings = ioOutline.FindCrossings(iAxis, ioPlace[1 - along]);
  for (std::size_t i = 0; i + 1 < crossings.size(); i += 2)
    if (crossings[i] <= ioPlace[along] && ioPlace[along] <= crossings[i + 1]) {
      ioPlace[along] = (crossings[i] + crossings[i + 1]) / 2;
      return;
    }
}

Room FindRoom(Outline& ioOutline) {
  constexpr double enough = 0.15;
  Room best;
  // At uneven heights, since corners like even ones.
  for (const double height :
       {0.4973, 0.2819, 0.7191, 0.1357, 0.8659, 0.3893, 0.6111, 0.0619, 0.9377, 0.0171, 0.9833, 0.0023, 0.9979}) {
    const std::vector<double>& crossings = ioOutline.FindCrossings(0, height);
    double widest = 0;
    Place place{0, height};
    for (std::size_t i = 0; i + 1 < crossings.size(); i += 2)
      if (crossings[i + 1] - crossings[i] > widest) {
        widest = crossings[i + 1] - crossings[i];
        place[0] = (crossings[i] + crossings[i + 1]) / 2;
      }
    if (widest == 0) continue;
    for (const int axis : {1, 0}) Centre(ioOutline, axis, place);
    const double clearance = ioOutline.DistanceTo(place);
    if (clearance > best.Clearance) best = {place, clearance};
    if (best.Clearance >= enough) break;
  }
  return best;
}

}  // namespace

ZorSurParam ZorFace::GetInsideParam() const {
  const std::vector<ZorBorderCurve> border = ZorGetBorderCurves(*this);
  const UnitSquare square(*GetLimits());
  Room room;
  // Farther from the chords than these from the border is inside for certain. Narrow faces need finer chords.
  for (const double deviation : {1e-3, 1e-5, 1e-7, 1e-9}) {
    Outline outline(border, square, deviation);
    room = FindRoom(outline);
    if (room.Clearance > 2 * deviation) break;
  }
  return square.ToParam(room.Centre);
}
