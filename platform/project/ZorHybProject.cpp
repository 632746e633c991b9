/*
 * Projects the domains of a vertex or wire body onto a support body and gathers the pieces in one
 * new body. RunOperator checks both bodies, sends wires to ZorProjectWire and other domains
 * through ProjectVertex, and on request thins what came from one input domain to its nearest
 * piece. Result domains and distances are filled in the same order, so GetDistance can be asked by
 * domain number once the operator has run.
 */
#include "project/ZorHybProject.h"

#include <algorithm>

#include "project/Placement.h"
#include "project/WireProjector.h"
#include "topology/ZorTopBuilder.h"

namespace {

std::vector<ZorProjectedDomain> ProjectVertex(ZorVertex* iVertex, const ZorProjectionSettings& iSettings) {
  std::vector<ZorProjectedDomain> domains;
  for (const ZorBodyPlace& foot :
       ZorFindFeetOnBody(iSettings.Support, iVertex->GetMathPoint(), iSettings.Direction, iSettings.MaxDistance)) {
    ZorVertex* vertex = ZorCreateVertexOn(iSettings.Factory, foot, iSettings.Support);
    ZorDomain* domain = ZorTopBuilder(iSettings.Factory).CreateDomain(0);
    domain->AddCell(vertex, 1);
    domains.push_back({domain, foot.Distance, {{vertex, iVertex, foot.Cell}}});
  }
  return domains;
}

// On equal distances the first in order stays. The losing domains are removed from the factory, so
// nothing may refer to them afterwards.
void KeepNearest(ZorGeoFactory* iFactory, std::vector<ZorProjectedDomain>& ioDomains) {
  if (ioDomains.size() < 2) return;
  const auto nearest = std::min_element(
      ioDomains.begin(), ioDomains.end(),
      [](const ZorProjectedDomain& first, const ZorProjectedDomain& second) { return first.Distance < second.Distance; });
  for (const ZorProjectedDomain& other : ioDomains)
    if (&other != &*nearest) iFactory->Remove(other.Domain, 1);
  // The braced list copies the chosen entry before the vector drops its old elements, so the
  // iterator is still valid when it is read.
  ioDomains = {*nearest};
}

}  // namespace

ZorHybProject::ZorHybProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                             const ZorMathDirection* iDirection, bool iOnlyNearest)
    : ZorTopOperator(iFactory, iTopData),
      _Body(iBody),
      _Support(iSupport),
      _Direction(iDirection ? std::optional(*iDirection) : std::nullopt),
      _OnlyNearest(iOnlyNearest) {}

int ZorHybProject::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 0, 1, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(_Support, 1, 3, 1);
  const ZorProjectionSettings settings{GetFactory(), _Support, _Direction ? &*_Direction : nullptr, _MaxDistance,
                                       GetFactory()->GetResolution()};
  std::vector<ZorProjectedDomain> all;
  for (int i = 1; i <= _Body->GetNumberOfDomains(); i++) {
    const ZorDomain* domain = _Body->GetDomain(i);
    std::vector<ZorProjectedDomain> projected;
    if (domain->GetDimension() == 1) {
      projected = ZorProjectWire(domain, settings);
    } else {
      for (const ZorDomain::Entry& entry : domain->GetEntries())
        for (const ZorProjectedDomain& foot : ProjectVertex(static_cast<ZorVertex*>(entry.Cell.Get()), settings))
          projected.push_back(foot);
    }
    // The choice is made per input domain, before merging: a body of three domains can still give
    // three results, one from each.
    if (_OnlyNearest) KeepNearest(GetFactory(), projected);
    all.insert(all.end(), projected.begin(), projected.end());
  }

  // A second run must not append to the distances of the first, or the numbering would no longer
  // match the result.
  _Distances.clear();
  ZorBody* result = all.empty() ? nullptr : GetFactory()->CreateBody();
  for (const ZorProjectedDomain& projected : all) {
    result->AddDomain(projected.Domain);
    _Distances.push_back(projected.Distance);
    ZorReportProjection(projected, GetJournal());
  }
  SetResult(result);
  return 0;
}

// With two result domains, 2 reads index 1, while 0 and 3 give ZorMathInfinite.
double ZorHybProject::GetDistance(int iDomain) const {
  return iDomain < 1 || iDomain > static_cast<int>(_Distances.size()) ? ZorMathInfinite
                                                                      : _Distances[static_cast<std::size_t>(iDomain) - 1];
}

// Null when the factory or either body is missing; a null direction is allowed and means
// orthogonal.
ZorHybProject* ZorCreateTopProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                                   const ZorMathDirection* iDirection) {
  return iFactory && iBody && iSupport ? new ZorHybProject(iFactory, iTopData, iBody, iSupport, iDirection, false) : nullptr;
}

ZorHybProject* ZorCreateTopEuclideanProjection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                                               const ZorMathDirection* iDirection) {
  return iFactory && iBody && iSupport ? new ZorHybProject(iFactory, iTopData, iBody, iSupport, iDirection, true) : nullptr;
}
