#include <algorithm>

#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopOperator.h"

ZorTopMultiResult::~ZorTopMultiResult() = default;

ZorBody* ZorTopMultiResult::GetResult(ZorQelJournalList* iJournal) {
  if (_Solutions.empty()) return ZorTopOperator::GetResult(iJournal);
  Solution& current = _Solutions[std::max<std::size_t>(_Walked, 1) - 1];
  current.IsTaken = true;
  if (iJournal && current.Journal) current.Journal->Duplicate(iJournal, 0);
  return current.Body;
}

void ZorTopMultiResult::AddResults(ZorBody** iBodies, ZorQelJournalList** iJournals, int iCount) {
  for (int index = 0; index < iCount; ++index)
    _Solutions.push_back({iBodies[index], ZorHandle<ZorQelJournalList>::Adopt(iJournals ? iJournals[index] : nullptr), false});
}

void ZorTopMultiResult::ReleaseResults() {
  std::vector<Solution> solutions;
  std::swap(solutions, _Solutions);
  _Walked = 0;
  for (Solution& solution : solutions) {
    solution.Journal = nullptr;  // it refers to cells of the body
    if (!solution.IsTaken) ZorTemporary<ZorBody>(solution.Body).reset();
  }
}

int ZorTopMultiResult::GetNumberOfResults() { return static_cast<int>(_Solutions.size()); }
int ZorTopMultiResult::GetNumCur() { return _Solutions.empty() ? 0 : static_cast<int>(std::max<std::size_t>(_Walked, 1)); }

int ZorTopMultiResult::NextResult() {
  if (_Walked == _Solutions.size()) return 0;
  ++_Walked;
  return 1;
}

void ZorTopMultiResult::BeginningResult() { _Walked = 0; }
