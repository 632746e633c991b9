/*
 * Keeps the extracts of one poly-line and fills the stretches between coupled extracts with free
 * ones. _Owned holds the extracts handed in, while _Extracts lists those in use and gives their
 * order. FillGaps reads neighbours from that order and the outer limits from the sub-interval, so
 * SetPolyLine, InitSubInterval, the coupled extracts and SortExtracts come before it.
 */
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"

#include <algorithm>
#include <cstdlib>

#include "AutoBase/ZorAutoBasePolyLine.h"

void ZorAutoBasePolyLineExtractContainer::SetPolyLine(ZorAutoBasePolyLine* iPolyLine) {
  if (!iPolyLine) ZorQelnull();
  _PolyLine = iPolyLine;
}

ZorAutoBasePolyLine* ZorAutoBasePolyLineExtractContainer::GetPolyLine() const {
  if (!_PolyLine) ZorQelnull();
  return _PolyLine;
}

void ZorAutoBasePolyLineExtractContainer::InitSubInterval() {
  if (_SubInterval) AutoFilletInternalError();
  if (!GetPolyLine()) return;
  _SubInterval = _PolyLine->CreateSubInterval(1);
  _SubInterval->SetFull();
}

bool ZorAutoBasePolyLineExtractContainer::CanAddExtract(const ZorAutoBasePolyLineExtract* iExtract) const {
  return std::none_of(_Extracts.begin(), _Extracts.end(), [&](const auto* other) { return other->Overlaps(iExtract); });
}
void ZorAutoBasePolyLineExtractContainer::AddExtract(std::unique_ptr<ZorAutoBasePolyLineExtract> iExtract) {
  if (!iExtract) return ZorQelnull();
  if (CanAddExtract(iExtract.get()))
    _Extracts.Append(iExtract.get());
  else
    AutoFilletTrace("ZorAutoBasePolyLineExtractContainer::AddExtract FAILED !!!");
  // An extract refused for overlapping is still owned, so pointers to it stay valid and
  // AddFreeExtract can return the one at the back.
  _Owned.push_back(std::move(iExtract));
}

// Both ends are included. On a closed poly-line of 10 points, 9 to 2 adds 9, 10, 1 and 2.
std::unique_ptr<ZorAutoBasePolyLineExtract> ZorAutoBasePolyLineExtractContainer::CreateExtract(int iFrom, int iTo) {
  const ZorAutoBasePolyLine* const polyLine = GetPolyLine();
  if (!polyLine) return nullptr;
  auto extract = std::make_unique<ZorAutoBasePolyLineExtract>(Oracle(), this);
  if (iFrom > iTo) {  // across the end of a closed poly-line
    for (; iFrom <= polyLine->GetNbPolyPoints(); ++iFrom) extract->AddIndex(iFrom, 1);
    iFrom = 1;
  }
  for (; iFrom <= iTo; ++iFrom) extract->AddIndex(iFrom, 1);
  return extract;
}
ZorAutoBasePolyLineExtract* ZorAutoBasePolyLineExtractContainer::AddFreeExtract(int iFrom, int iTo) {
  AddExtract(CreateExtract(iFrom, iTo));
  return _Owned.back().get();
}

void ZorAutoBasePolyLineExtractContainer::SortExtracts() {
  const ZorAutoBasePolyLine* const polyLine = GetPolyLine();
  if (!polyLine || _Extracts.Size() < 2) return;
  struct Run {
    ZorAutoBasePolyLineExtract* Extract;
    int First = 0, Last = 0;
  };
  std::vector<Run> runs;
  for (ZorAutoBasePolyLineExtract* const extract : _Extracts) {
    runs.push_back({extract});
    extract->GetIndexRange(runs.back().First, runs.back().Last);
  }
  std::iter_swap(runs.begin(),
                 std::min_element(runs.begin(), runs.end(), [](const Run& a, const Run& b) { return a.First < b.First; }));
  // Builds a chain from the smallest start, each time taking the extract with the least gap after
  // the one placed. On a closed poly-line of 20 points, the gap from last index 18 to first index
  // 3 is 20 + 3 - 18 = 5.
  for (auto placed = runs.begin(); placed + 1 != runs.end(); ++placed) {
    const auto gapTo = [&](const Run& run) {
      if (placed->Last <= run.First) return run.First - placed->Last;
      return polyLine->IsClosed() ? polyLine->GetNbPolyPoints() + run.First - placed->Last : std::abs(placed->First - run.Last);
    };
    const auto next = std::min_element(placed + 1, runs.end(), [&](const Run& a, const Run& b) { return gapTo(a) < gapTo(b); });
    if (!polyLine->IsClosed() && next->First < placed->Last) AutoFilletInternalError();
    // Rotating brings the next run forward without disturbing the order of the others.
    std::rotate(placed + 1, next, next + 1);
  }
  _Extracts = {};
  for (const Run& run : runs) _Extracts.Append(run.Extract);
}

void ZorAutoBasePolyLineExtractContainer::FillGaps() {
  if (!GetPolyLine()) return;
  if (!_SubInterval) return ZorQelnull();
  if (_Extracts.Size() == 0) {
    auto whole = std::make_unique<ZorAutoBasePolyLineExtract>(Oracle(), this);
    whole->SetSubInterval(*_SubInterval);
    return AddExtract(std::move(whole));
  }
  const ZorListPtrZorAutoBasePolyLineExtract coupled = _Extracts;
  // The list is rebuilt as the loop goes, so a free extract is checked for overlap only against
  // those already put back, and coupled and free ones end up in their order along the poly-line.
  _Extracts = {};
  const bool isClosed = _SubInterval->IsFullLoop();
  int first = 0, last = 0;
  if (!isClosed) {
    coupled[1]->GetIndexRange(first, last);
    coupled[1]->SetAdjacentExtract(-1, AddFreeExtract(_SubInterval->GetStart(), first));
  }
  for (int i = 1; i <= coupled.Size(); ++i) {
    ZorAutoBasePolyLineExtract* const extract = coupled[i];
    _Extracts.Append(extract);
    if (extract->IsClosed()) continue;
    extract->GetIndexRange(first, last);
    const int from = last;
    if (i == coupled.Size() && !isClosed) {
      extract->SetAdjacentExtract(1, AddFreeExtract(from, _SubInterval->GetLast()));
      break;
    }
    // The last one is followed by the first. A single coupled extract on a loop becomes its own
    // neighbour, with one free extract adjacent on both sides.
    ZorAutoBasePolyLineExtract* const next = coupled[i % coupled.Size() + 1];
    next->GetIndexRange(first, last);
    extract->SetNeighbourExtract(1, next);
    next->SetNeighbourExtract(-1, extract);
    // The free extract shares its end indices with both: coupled 3 to 5 and 8 to 10 on a loop of
    // 12 give free ones 5 to 8 and 10 to 3, the latter through 12 and 1.
    ZorAutoBasePolyLineExtract* const between = AddFreeExtract(from, first);
    extract->SetAdjacentExtract(1, between);
    next->SetAdjacentExtract(-1, between);
  }
}
