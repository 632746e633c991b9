/*
 * Offsets a skin by a distance that varies over it, spread from values told along wires.
 * RunOperator turns the stored wires into tracks, each giving a place and a value at any ratio of
 * its wire's length, and chooses by them: a uniform move when all values agree, a refusal when
 * wire ends contradict each other, else Vary. Vary makes a field of values from the tracks and has
 * VarySkin move the skin by it. Wires must be added before RunOperator or IsVariationAcceptable,
 * since both make their tracks from the wires stored at that moment.
 */
#include "offset/ZorTopVarOffsetBridge.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <ranges>

#include "fill/CreatedBody.h"
#include "fill/SupportedWire.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "offset/ValueField.h"
#include "offset/VariedSkin.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr double Same = 1e-9;  // mm, between values
constexpr int FirstIntervals = 8, MostPlaces = 900;
// Also the distance below which two told places count as one: 0.2 mm for an extent of 1000 mm.
constexpr double ShortestInterval = 2e-4;  // of the skin's extent
constexpr double Overshoot = 0.005;        // of the range of values
constexpr double Straight = 1e-3;          // of its length a part of a wire may stand off its chord
constexpr double Even = 5e-5;              // mm that a value may stand off the mean of those beside it
constexpr int MostHalvings = 10;           // so far values of 50 mm are followed evenly

// From 0 to 1.
double Ease(double iRatio, bool iIsLevelAtStart, bool iIsLevelAtEnd) {
  // Slope 0 at both ends, and 0.5 at half way.
  if (iIsLevelAtStart && iIsLevelAtEnd) return iRatio * iRatio * (3 - 2 * iRatio);
  // Slope 0 at the start but 1 at the end, as a straight line has there: 0.375 at half way.
  if (iIsLevelAtStart) return iRatio * iRatio * (2 - iRatio);
  // The same curve turned round, so 0.625 at half way.
  return iIsLevelAtEnd ? 1 - Ease(1 - iRatio, true, false) : iRatio;
}

}  // namespace

// A wire with the value at each ratio of its length.
class ZorTopVarOffsetBridge::Track {
 public:
  Track(const Wire& iWire, const ZorBody* iSkin) : _Wire(std::make_shared<SupportedWire>(iWire.Body, iSkin)) {
    // The ends come first, so the map holds at least the ratios 0 and 1, and ValueAt can count on
    // that.
    _Values[0] = iWire.First;
    _Values[1] = iWire.Last;
    // Only the origin of a line counts. One that is nearest to an end of the wire gets the ratio 0
    // or 1 exactly and so replaces the first or last value.
    for (int i = 1; i <= iWire.Lines.Size(); i++)
      _Values[FindRatio(ToEngine(iWire.Lines[i].GetOrigin()).XYZ())] = iWire.Values[i];
  }
  // With values 2 at 0, 6 at 0.5 and 4 at 1, the ratio 0.25 is half way through the first interval
  // and gives 4, or 2 + 4 * 0.375 = 3.5 when the start is level.
  double ValueAt(double iRatio) const {
    auto next = _Values.lower_bound(iRatio);
    // After this there is a told ratio before the next one, so stepping back is allowed.
    if (next == _Values.begin()) return next->second;
    if (next == _Values.end()) return _Values.rbegin()->second;
    const auto before = std::prev(next);
    const double ratio = (iRatio - before->first) / (next->first - before->first);
    // Only the outermost intervals can be level, and only at the wire's own end. When nothing is
    // told between the ends, the one interval may be level at both.
    const bool isLevelAtStart = _IsLevelAtStart && before == _Values.begin();
    const bool isLevelAtEnd = _IsLevelAtEnd && std::next(next) == _Values.end();
    return before->second + (next->second - before->second) * Ease(ratio, isLevelAtStart, isLevelAtEnd);
  }
  ToldValue At(double iRatio) const { return {_Wire->Eval(iRatio).Point, ValueAt(iRatio)}; }
  std::vector<ToldValue> GetPolyline() const {
    std::vector<ToldValue> line{At(0)};
    const std::vector<double> breaks = GetBreaks();
    // Divide adds the end of its part but not the start, which must already be the last place of
    // the line.
    for (std::size_t i = 1; i < breaks.size(); i++) Divide(breaks[i - 1], breaks[i], MostHalvings, line);
    return line;
  }
  std::vector<double> GetBreaks() const {  // ends of edges and told places
    std::vector<double> breaks{0, 1};
    for (const SupportedWire::Piece& piece : _Wire->GetPieces()) breaks.push_back(piece.To);
    for (const auto& [ratio, value] : _Values) breaks.push_back(ratio);
    std::ranges::sort(breaks);
    breaks.erase(std::unique(breaks.begin(), breaks.end(), [](double a, double b) { return b - a < 1e-6; }), breaks.end());
    // When a ratio just below 1 was kept, the 1 itself was dropped as its double. The wire must
    // still be followed to its very end.
    breaks.back() = 1;
    return breaks;
  }
  // Where it ends on one that keeps its value, it must leave that as level as the skin does.
  void LevelEnds(const std::vector<Track>& iTracks, double iResolution) {
    const auto isOnConstant = [&](double iRatio) {
      const gp_XYZ place = _Wire->Eval(iRatio).Point;
      return std::ranges::any_of(iTracks, [&](const Track& iOther) {
        // A track whose told values differ by less than this tolerance counts as constant. The
        // track itself is among those tested, which changes nothing, because easing between equal
        // values has no effect.
        return iOther.GetHigh() - iOther.GetLow() < Same && std::ranges::any_of(std::array{0., 1.}, [&](double iEnd) {
                 return (iOther._Wire->Eval(iEnd).Point - place).Modulus() <= iResolution;
               });
      });
    };
    _IsLevelAtStart = isOnConstant(0);
    _IsLevelAtEnd = isOnConstant(1);
  }
  // Whether the skin goes on somewhere across the wire with a constant value.
  bool HasConstantNeighbour(const ZorBody* iSewn, const ZorListPtr<ZorFace>& iContacts) const {
    // One contact face of the sewn surface across one edge of the wire is enough.
    for (const SupportedWire::Piece& piece : _Wire->GetPieces())
      for (const ZorCellUse& use : piece.Edge->GetBounded(iSewn))
        if (std::ranges::find(iContacts, use.Cell) != iContacts.end()) return true;
    return false;
  }
  double GetLength() const { return _Wire->GetLength(); }
  // The told values bound all values between them, because Ease stays between 0 and 1.
  double GetLow() const { return std::ranges::min_element(_Values, {}, &std::pair<const double, double>::second)->second; }
  double GetHigh() const { return std::ranges::max_element(_Values, {}, &std::pair<const double, double>::second)->second; }

 private:
  // Adds places until the chords follow both the wire and its values. The last place of the line
  // must be the one at iFrom. Ten halvings allow up to 1024 parts between two breaks.
  void Divide(double iFrom, double iTo, int iHalvings, std::vector<ToldValue>& ioLine) const {
    const ToldValue end = At(iTo), middle = At((iFrom + iTo) / 2);
    const double length = (iTo - iFrom) * GetLength();
    // The tolerance for the place grows with the part, 0.02 mm for 20 mm, while the one for the
    // value is fixed.
    if (iHalvings == 0 || ((middle.Place - (ioLine.back().Place + end.Place) / 2).Modulus() <= Straight * length &&
                           std::abs(middle.Value - (ioLine.back().Value + end.Value) / 2) <= Even)) {
      ioLine.push_back(end);
    } else {
      // The first half must come first: it leaves the middle as the last place, where the second
      // half begins.
      Divide(iFrom, (iFrom + iTo) / 2, iHalvings - 1, ioLine);
      Divide((iFrom + iTo) / 2, iTo, iHalvings - 1, ioLine);
    }
  }
  // Tries 101 ratios and then refines the best one by steps that halve from 0.005, so the result
  // stays within 0.01 of that ratio. Of equally near ratios the one found first stays, as another
  // must be strictly nearer.
  double FindRatio(const gp_XYZ& iPoint) const {
    const auto distance = [&](double iRatio) { return (_Wire->Eval(iRatio).Point - iPoint).Modulus(); };
    constexpr int parts = 100;
    double best = 0;
    for (int i = 1; i <= parts; i++)
      if (distance(static_cast<double>(i) / parts) < distance(best)) best = static_cast<double>(i) / parts;
    for (double step = 0.5 / parts; step > 1e-9; step /= 2)
      for (const double other : {std::max(0., best - step), std::min(1., best + step)})
        if (distance(other) < distance(best)) best = other;
    return best;
  }
  std::shared_ptr<SupportedWire> _Wire;
  std::map<double, double> _Values;  // by ratio
  bool _IsLevelAtStart = false, _IsLevelAtEnd = false;
};

ZorTopVarOffsetBridge* ZorTopVarOffsetBridge::Create(ZorGeoFactory*, ZorTopData* iTopData, ZorBody* iSkin,
                                                     const ZorListPtr<ZorBody>& iConstantWires, const ZorRawColldouble& iValues) {
  if (!iSkin) return nullptr;
  auto* const bridge = new ZorTopVarOffsetBridge(iSkin, iTopData);
  // A constant wire is a variable one with the same value at both ends. The values are read by the
  // wire's number, counted from 1, so there must be one for each.
  for (int i = 1; i <= iConstantWires.Size(); i++) bridge->AddVariableWire(iConstantWires[i], iValues[i], iValues[i]);
  return bridge;
}

void ZorTopVarOffsetBridge::AddVariableWire(ZorBody* iWire, double iFirst, double iLast, const ZorListVal<ZorMathLine>& iLines,
                                            const ZorRawColldouble& iValues) {
  _Wires.push_back({iWire, iFirst, iLast, iLines, iValues});
}

std::vector<ZorTopVarOffsetBridge::Track> ZorTopVarOffsetBridge::MakeTracks() const {
  std::vector<Track> tracks;
  for (const Wire& wire : _Wires) tracks.emplace_back(wire, _Body);
  return tracks;
}

// No skin can have two values at one place.
bool ZorTopVarOffsetBridge::HasTear(const std::vector<Track>& iTracks) const {
  // Both ends of each track are compared with all others, so a closed wire whose first and last
  // values differ is a tear as well. With a resolution of 0.001, 5 and 5.003 at one place are too
  // much, 5 and 5.001 are not.
  std::vector<ToldValue> ends;
  for (const Track& track : iTracks)
    for (const double ratio : {0., 1.}) ends.push_back(track.At(ratio));
  const double resolution = GetFactory()->GetResolution();
  return std::ranges::any_of(ends, [&](const ToldValue& iEnd) {
    return std::ranges::any_of(ends, [&](const ToldValue& iOther) {
      return (iEnd.Place - iOther.Place).Modulus() <= resolution && std::abs(iEnd.Value - iOther.Value) > 2 * resolution;
    });
  });
}

bool ZorTopVarOffsetBridge::HasLevelTrack(const std::vector<Track>& iTracks) const {
  // The surface is tested before the tracks, which need it to find their neighbours.
  return _IsLevelAtNeighbours && _SewnSurface && std::ranges::any_of(iTracks, [&](const Track& iTrack) {
           return iTrack.HasConstantNeighbour(_SewnSurface, _ContactFaces);
         });
}

int ZorTopVarOffsetBridge::IsVariationAcceptable(ZorMathPoint& oFirst, ZorMathPoint& oSecond) const {
  // Compares eleven places of each track with those of all tracks, so the work grows with the
  // square of the number of wires.
  constexpr int parts = 10;
  std::vector<ToldValue> places;
  for (const Track& track : MakeTracks())
    for (int i = 0; i <= parts; i++) places.push_back(track.At(static_cast<double>(i) / parts));
  // Starting from 1 lets through only pairs that are too steep: a change of 3 over a way of 2
  // gives 1.5. The steepest pair is answered in the end; without one the two points are left as
  // they were.
  double steepest = 1;
  for (const ToldValue& first : places)
    for (const ToldValue& second : places) {
      const double way = (first.Place - second.Place).Modulus(), change = std::abs(first.Value - second.Value);
      if (change <= GetFactory()->GetResolution() || change <= steepest * way) continue;
      // Two values at the same place have no finite slope.
      steepest = way > 0 ? change / way : ZorMathInfinite;
      oFirst = FromEngine(gp_Pnt(first.Place));
      oSecond = FromEngine(gp_Pnt(second.Place));
    }
  return steepest <= 1;
}

// Places along the wires, closer together where the field would miss the values between them. With a range they are stretched.
std::vector<ToldValue> ZorTopVarOffsetBridge::TellAlong(const std::vector<Track>& iTracks, const ValueRange* iRange) const {
  const ZorMathBox box = _Body->GetBoundingBox();
  const double extent = box.GetLow().DistanceTo(box.GetHigh()), least = ShortestInterval * extent;
  // The field may miss a wire's value by a quarter of the resolution before places are added.
  const double allowed = GetFactory()->GetResolution() / 4;
  std::vector<ToldValue> told;
  // Of two places closer than the least distance the earlier one stays.
  const auto tell = [&](const ToldValue& iValue) {  // once, where wires meet
    for (const ToldValue& other : told)
      if ((other.Place - iValue.Place).Modulus() < least) return;
    told.push_back({iValue.Place, iRange ? iRange->Stretch(iValue.Value) : iValue.Value});
  };
  struct Interval {
    const Track* On;
    double From, To;
  };
  std::vector<Interval> intervals;
  for (const Track& track : iTracks) {
    const std::vector<double> breaks = track.GetBreaks();
    for (std::size_t i = 1; i < breaks.size(); i++) {
      // A stretch half as long as the skin's extent starts with 1 + 4 = 5 parts, a very short one
      // with a single part.
      const int parts = 1 + static_cast<int>(FirstIntervals * (breaks[i] - breaks[i - 1]) * track.GetLength() / extent);
      const auto at = [&](int iPart) { return breaks[i - 1] + (breaks[i] - breaks[i - 1]) * iPart / parts; };
      for (int part = 1; part <= parts; part++) intervals.push_back({&track, at(part - 1), at(part)});
    }
  }
  for (const auto& [track, from, to] : intervals) {
    tell(track->At(from));
    tell(track->At(to));
  }
  // Each round makes a new field from all places told so far and halves the intervals in whose
  // middle it misses the track. The number of places is checked between rounds, so one round may
  // lead beyond the limit.
  while (!intervals.empty() && std::ssize(told) < MostPlaces) {
    const SmoothField field(told);
    std::vector<Interval> next;
    for (const auto& [track, from, to] : intervals) {
      const double middle = (from + to) / 2;
      const ToldValue wanted = track->At(middle);
      // The told values were stretched, so the field's answer has to be brought back into the
      // range before it is compared with the track.
      const double value = iRange ? iRange->Limit(field.At(wanted.Place)) : field.At(wanted.Place);
      // An interval that is good enough, or too short to halve, isn't looked at again. Halving
      // leaves parts of at least twice the least distance.
      if ((to - from) * track->GetLength() < 4 * least || std::abs(value - wanted.Value) <= allowed) continue;
      tell(wanted);
      next.push_back({track, from, middle});
      next.push_back({track, middle, to});
    }
    intervals = next;
  }
  return told;
}

// The smoothest field will do, as long as it stays in the range of the told values and needn't be level anywhere.
MovedFacesResult ZorTopVarOffsetBridge::Vary(const std::vector<Track>& iTracks) const {
  const auto vary = [&](const std::function<double(const gp_XYZ&)>& iValue) {  // the engine's normals lead the other way
    return VarySkin(
        ShapeOf(_Body), [&](const gp_XYZ& iPlace) { return -iValue(iPlace); }, GetFactory()->GetResolution() / 5);
  };
  if (HasLevelTrack(iTracks)) {
    std::vector<std::vector<ToldValue>> lines;
    // A copy, because LevelEnds changes the track and the given ones are constant.
    for (Track track : iTracks) {
      track.LevelEnds(iTracks, GetFactory()->GetResolution());
      lines.push_back(track.GetPolyline());
    }
    const LevelField level(lines);
    return vary([&](const gp_XYZ& iPlace) { return level.At(iPlace); });
  }
  const double low = std::ranges::min(iTracks | std::views::transform(&Track::GetLow));
  const double high = std::ranges::max(iTracks | std::views::transform(&Track::GetHigh));
  const SmoothField smooth(TellAlong(iTracks, nullptr));
  if (StaysInRange(smooth, {low, high})) return vary([&](const gp_XYZ& iPlace) { return smooth.At(iPlace); });
  // Values that run along a wire into an end of the range are stretched out of all smoothness, unless that end lies beyond them.
  MovedFacesResult moved;
  // The second try, made only if the first gives no shape, widens the range a little: values from
  // 2 to 12 then get a range from 1.95 to 12.05. If that fails too, its refusal is the one
  // returned.
  for (const double margin : {0., Overshoot * (high - low)}) {
    const ValueRange range{low - margin, high + margin};
    const SmoothField stretched(TellAlong(iTracks, &range));
    moved = vary([&](const gp_XYZ& iPlace) { return range.Limit(stretched.At(iPlace)); });
    if (!moved.Shape.IsNull()) break;
  }
  return moved;
}

bool ZorTopVarOffsetBridge::StaysInRange(const SmoothField& iField, const ValueRange& iRange) const {
  // Values are tested at the points of a mesh whose step is a twentieth of the box's diagonal.
  // Where the mesh can't be made the answer is false, and Vary goes on with stretched values.
  const double slack = Overshoot * (iRange.High - iRange.Low);
  const ZorMathBox box = _Body->GetBoundingBox();
  const auto step = static_cast<float>(box.GetLow().DistanceTo(box.GetHigh()) / 20);
  ZorIPolyMesh mesh;
  return ZorTessPolyMeshTessellator::Compute(_Body, ZorTessSettings(step, step, 0.5f), 1, &mesh, nullptr) == 0 &&
         std::ranges::all_of(mesh.GetPoints().subspan(1), [&](const ZorMathPoint& iPoint) {
           const double value = iField.At(ToEngine(iPoint).XYZ());
           return value >= iRange.Low - slack && value <= iRange.High + slack;
         });
}

int ZorTopVarOffsetBridge::RunOperator() {
  CheckInput(2, 2);
  // Below, the first track is read without a test, so there must be a wire.
  if (_Wires.empty()) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  MovedFacesResult moved;
  const auto made = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorBody* result = nullptr;
  CallEngine("variable offset", [&] {
    const std::vector<Track> tracks = MakeTracks();
    const double value = tracks.front().GetLow();
    // All values must agree with the lowest of the first track, not just be constant on each wire:
    // one wire at 2 and another at 3 need a varying field.
    if (std::ranges::all_of(tracks,
                            [&](const Track& track) { return track.GetLow() > value - Same && track.GetHigh() < value + Same; }))
      moved = MoveBody(0, [value](const ZorFace*) { return value; });
    else if (!HasTear(tracks))
      moved = Vary(tracks);
    // Also reached after a tear, for which nothing was moved and no faces are named.
    if (moved.Shape.IsNull()) {
      ZorListPtr<ZorFace> refused;
      // The engine names its own faces; they are matched here with the skin's, so that
      // GetTrickyFaces can answer them.
      for (ZorFace* face : _Body->GetCells<ZorFace>())
        if (std::ranges::any_of(moved.Refused, [&](const TopoDS_Face& iFace) { return iFace.IsSame(ShapeOf(face)); }))
          refused.Append(face);
      Refuse(0, refused, static_cast<int>(moved.Refusal));
    }
    result = ImportCreated(GetFactory(), moved.Shape, CollectCreations(moved, 0), made);
  });
  // The creations were gathered in a list of their own and reach the operator's journal only once
  // the engine's part is done.
  if (GetJournal()) made->Duplicate(GetJournal(), 1);
  SetResult(result);
  return 1;
}
