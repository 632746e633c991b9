#include "build/ZorTopDomains.h"

#include <map>
#include <numeric>

#include "system/ZorNamedErrors.h"
#include "topology/ZorTopBuilder.h"

namespace {

// Cells that belong together, found again by the position of their first one in the list.
class Groups {
 public:
  explicit Groups(std::size_t iCount) : _First(iCount) { std::iota(_First.begin(), _First.end(), std::size_t{0}); }
  std::size_t Find(std::size_t iCell) const {
    while (_First[iCell] != iCell) iCell = _First[iCell];
    return iCell;
  }
  void Join(std::size_t iCell, std::size_t iOther) {
    const std::size_t cell = Find(iCell), other = Find(iOther);
    _First[std::max(cell, other)] = std::min(cell, other);
  }

 private:
  std::vector<std::size_t> _First;
};

}  // namespace

void ZorCreateTopCreateDomains(ZorBody* ioBody, const ZorListPtr<ZorCell>& iCells, const short* iOrientations,
                               ZorListPtr<ZorDomain>* oDomains, ZorTopData*) {
  if (!ioBody) ZorRaise(ZorErrors::TopOpInNull);
  const std::vector<ZorCell*> cells(iCells.begin(), iCells.end());

  // Faces meet in a common edge, edges in a common vertex.
  Groups groups(cells.size());
  std::map<std::uint32_t, std::size_t> holders;  // of a border, by its tag
  for (std::size_t i = 0; i < cells.size(); i++) {
    const int dimension = cells[i] ? cells[i]->GetDimension() : 0;
    if (dimension != 1 && dimension != 2) continue;
    for (const ZorCell* border : cells[i]->GetBoundary())
      if (const auto [holder, isNew] = holders.emplace(border->GetPersistentTag(), i); !isNew) groups.Join(i, holder->second);
  }

  std::map<std::size_t, ZorDomain*> domains;  // by the group's first cell
  for (std::size_t i = 0; i < cells.size(); i++) {
    if (!cells[i]) continue;
    ZorDomain*& domain = domains[groups.Find(i)];
    if (!domain) domain = ZorTopBuilder(ioBody->GetFactory()).CreateDomain(cells[i]->GetDimension());
    domain->AddCell(cells[i], iOrientations && iOrientations[i] ? iOrientations[i] : static_cast<short>(1));
  }
  for (const auto& [first, domain] : domains) {
    domain->Complete();
    ioBody->AddDomain(domain);
    if (oDomains) oDomains->Append(domain);
  }
}
