/*
 * Keeps a short list of near candidates, at most one for each pair of faces, and lowers _Reach as
 * nearer ones arrive.
 */
#include "ZorDistanceMinR17InitList.h"

ZorDistanceMinR17InitList::ZorDistanceMinR17InitList(int iCapacity, double iMargin)
    : _Capacity(static_cast<std::size_t>(std::clamp(iCapacity, 0, 50))),
      _Margin(iMargin),
      _Reach(_Capacity > 0 ? ZorMathInfinite : 0) {}

void ZorDistanceMinR17InitList::AddInitOncePerCellPair(const ZorDistanceMinR17Init& iInit) {
  if (iInit.Distance >= _Reach) return;
  const auto isSamePair = [&](const ZorDistanceMinR17Init& other) { return std::ranges::equal(other.Faces, iInit.Faces); };
  const auto isNearer = [](const ZorDistanceMinR17Init& one, const ZorDistanceMinR17Init& other) {
    return one.Distance < other.Distance;
  };
  auto place = std::ranges::find_if(_Inits, isSamePair);
  if (place != _Inits.end() && place->Distance <= iInit.Distance) return;
  // In a full list the farthest gives way. The test against _Reach has already shown that the new
  // one is nearer.
  if (place == _Inits.end() && _Inits.size() == _Capacity) place = std::ranges::max_element(_Inits, isNearer);
  if (place == _Inits.end())
    _Inits.push_back(iInit);
  else
    *place = iInit;
  // With a margin of 0.5, an init at 3 sets the reach to 3.5, and one at 3.6 is then refused.
  _Reach = std::min(_Reach, iInit.Distance + _Margin);
  if (_Inits.size() == _Capacity) _Reach = std::min(_Reach, std::ranges::max_element(_Inits, isNearer)->Distance);
}

void ZorDistanceMinR17InitList::Sort() { std::ranges::stable_sort(_Inits, {}, &ZorDistanceMinR17Init::Distance); }
