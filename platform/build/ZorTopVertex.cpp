/*
 * Wraps a point in a vertex and the vertex in a body, either through an operator or in a single
 * call.
 */
#include "build/ZorTopVertex.h"

#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

ZorTopVertex::ZorTopVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPoint* iPoint)
    : ZorTopOperator(iFactory, iTopData, 0), _Point(iPoint) {}

int ZorTopVertex::RunOperator() {
  ZorVertex* vertex = ZorTopBuilder(GetFactory()).CreateVertex(_Point);
  ZorBody* body = ZorTopBuilder(GetFactory()).CreateBody(ZorListPtr<ZorCell>(vertex));
  // Without a journal the body is made all the same.
  if (ZorQelJournalList* journal = GetJournal()) journal->ReportCreation(ZorListPtr<ZorGeometry>(_Point), vertex);
  SetResult(body);
  return 0;
}

ZorTopVertex* ZorCreateTopVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPoint* iPoint) {
  return iFactory && iPoint ? new ZorTopVertex(iFactory, iTopData, iPoint) : nullptr;
}

ZorBody* ZorCreateVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPoint* iPoint) {
  // The operator lives only for this call, and the caller gets just its result; null when the
  // factory or the point is missing.
  const std::unique_ptr<ZorTopVertex> operation(ZorCreateTopVertex(iFactory, iTopData, iPoint));
  if (!operation) return nullptr;
  operation->Run();
  return operation->GetResult();
}
