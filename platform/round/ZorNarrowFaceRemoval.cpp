#include "round/ZorNarrowFaceRemoval.h"

#include <algorithm>
#include <deque>

#include "cut/ZorFaceRemover.h"
#include "round/NarrowGroups.h"

namespace {

// The engine takes time with each face of the solid in each attempt, and may never end beside splines.
constexpr int mostFacesTried = 128;
// It cuts all that grow over those that go with each other: so many of them, times the faces of the solid.
constexpr int mostCuts = 1200;

bool HasOnlySimpleFaces(const ZorBody& iSolid) {
  return std::ranges::all_of(iSolid.GetCells<ZorFace>(), [](const ZorFace* iFace) { return CanGrow(*iFace); });
}

}  // namespace

// All groups go at once if they can; else halves of them, down to single groups. Each attempt begins with the whole solid, so
// that one journal tells all, and few are made: they take as long as a fillet of some edges.
bool ZorNarrowFaceRemoval::Run(ZorSoftwareConfiguration* iConfiguration) {
  if (_Solid->GetDimension() != 3 || _ConvexRadius <= 0 || _ConcaveRadius <= 0) return false;
  const int faces = _Solid->GetCells(2).Size();
  if (faces > mostFacesTried || !HasOnlySimpleFaces(*_Solid)) return false;
  constexpr int mostAttempts = 8;
  const FilletBalls balls{_ConvexRadius, _ConcaveRadius};
  const BallMap map(*_Solid, balls);
  if (!map.GetSkin().IsWhole()) return false;
  using Groups = std::vector<ZorListPtr<ZorFace>>;
  std::deque<Groups> open{FindNarrowGroups(map, _Kept, _Only)};
  int narrow = 0;
  for (const ZorListPtr<ZorFace>& group : open.front()) narrow += group.Size();
  if (narrow * faces > mostCuts) return false;
  for (int attempt = 0;
       (attempt + 1) * faces <= mostFacesTried && attempt < mostAttempts && !open.empty() && !open.front().empty(); attempt++) {
    const Groups groups = std::move(open.front());
    open.pop_front();
    ZorListPtr<ZorFace> going = _Gone;
    for (const ZorListPtr<ZorFace>& group : groups) going.Append(group);
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iConfiguration));
    ZorTopData data(iConfiguration, journal);
    ZorFaceRemover removal(_Solid->GetFactory(), &data, _Solid, going);
    removal.Run();
    ZorTemporary<ZorBody> rest(removal.GetResult());
    if (rest && map.IsSameForBalls(BallMap(*rest, balls))) {
      _Result = std::move(rest);
      _Journal = journal;
      _Gone = going;
    } else if (groups.size() > 1) {
      const auto middle = groups.begin() + static_cast<std::ptrdiff_t>(groups.size() / 2);
      open.emplace_back(groups.begin(), middle);
      open.emplace_back(middle, groups.end());
    }
  }
  return _Gone.Size() > 0;
}
