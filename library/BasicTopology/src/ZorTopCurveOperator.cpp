/*
 * Common base for curve operators that adds a closure value and a support body to ZorTopOperator.
 * It carries both through input registration, saving, loading and dumping, with the base class
 * handling its own part in each step. Saving and loading must stay in step: base data first, then
 * one curve record.
 */
#include "ZorTopCurveOperator.h"

#include "stream/ZorRecordFields.h"
#include "topology/ZorBody.h"
#include "topology/ZorInputType.h"

namespace {
struct CurveRecord {
  std::int32_t Closure = 0, SupportTag = 0;
  // The order of this list is the stream layout, so reordering it breaks reading of streams
  // already written.
  void Fields(ZorRecordFields& ioFields) { ioFields(Closure, SupportTag); }
};
}  // namespace

ZorTopCurveOperator::ZorTopCurveOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
ZorTopCurveOperator::ZorTopCurveOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal)
    : ZorTopOperator(iFactory, iJournal) {}
ZorTopCurveOperator::~ZorTopCurveOperator() = default;

int ZorTopCurveOperator::SetClosure(int iClosure) {
  _Closure = iClosure;
  return 0;
}
int ZorTopCurveOperator::SetSupport(ZorBody* iSupport) {
  _Support = iSupport;
  return 0;
}
int ZorTopCurveOperator::GetClosure(int& oClosure) {
  oClosure = _Closure;
  return 0;
}
int ZorTopCurveOperator::GetSupport(ZorBody*& oSupport) {
  oSupport = _Support;
  return 0;
}

void ZorTopCurveOperator::RequireDefinitionOfIOObjectsTopCurve() {
  AddInputObject(_Support, ZorPlainInput);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopCurveOperator::WriteInputTopCurve(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  // The body is stored by its tag, with 0 for no support. Loading casts the tag back to unsigned,
  // so 3000000000, held here as -1294967296, is restored intact.
  ZorWriteRecord(ioStream, CurveRecord{_Closure, _Support ? static_cast<std::int32_t>(_Support->GetPersistentTag()) : 0});
}

// Failure is signalled by a null oFactory, and oClosure and oSupport are then left unwritten.
void ZorTopCurveOperator::LoadInOutput(ZorQelStream& ioStream, ZorGeoFactory*& oFactory, ZorTopData& oTopData,
                                       ZorBodyFreezeMode& oFreezeMode, int& oClosure, ZorListPtrZorIQelObject& oFirst,
                                       ZorListPtrZorIQelObject& oSecond, ZorBody*& oResult, ZorBody*& oSupport,
                                       const ZorListPtrZorIQelObject*) {
  ZorTopOperator::LoadInOutput(ioStream, oFactory, oTopData, oFreezeMode, oFirst, oSecond, oResult);
  CurveRecord record;
  const bool isKnown = ZorReadRecord(ioStream, record);

  ZorBody* support = nullptr;
  if (oFactory && record.SupportTag != 0)
    support = dynamic_cast<ZorBody*>(oFactory->FindObject(static_cast<std::uint32_t>(record.SupportTag), ZorType::Body));
  // Tag 0 with no support is a valid record; a nonzero tag that finds no object, or one that is
  // not a ZorBody, fails the load.
  if (!oFactory || !isKnown || (record.SupportTag != 0 && !support)) {
    ZorQelnull();
    oFactory = nullptr;  // loaders stop at that
    return;
  }
  oClosure = record.Closure;
  oSupport = support;
}

void ZorTopCurveOperator::DumpTopCurve(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  ioOutput << "Topological Curve Operator\n"
           << "Closed : " << _Closure << "\n"
           << "Support : " << (_Support ? _Support->GetPersistentTag() : 0) << "\n";
}
