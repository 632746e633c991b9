#include "ZorTopCurveOperator.h"

static constexpr short headerVersion = 1;
static constexpr int declaredInput = 32;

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
  AddInputObject(_Support, declaredInput);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopCurveOperator::WriteInputTopCurve(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  ioStream.OpenWriteStreamHeader(1);
  ioStream.WriteShort("iVersion", headerVersion);
  ioStream.WriteLong("Closure", _Closure);
  ioStream.WriteLong("SupportTag", _Support ? static_cast<std::int32_t>(_Support->GetPersistentTag()) : 0);
  ioStream.CloseWriteStreamHeader();
}

void ZorTopCurveOperator::LoadInOutput(ZorQelStream& ioStream, ZorGeoFactory*& oFactory, ZorTopData& oTopData,
                                       ZorBodyFreezeMode& oFreezeMode, int& oClosure, ZorListPtrZorIQelObject& oFirst,
                                       ZorListPtrZorIQelObject& oSecond, ZorBody*& oResult, ZorBody*& oSupport,
                                       const ZorListPtrZorIQelObject*) {
  ZorTopOperator::LoadInOutput(ioStream, oFactory, oTopData, oFreezeMode, oFirst, oSecond, oResult);
  short version = -1;
  std::int32_t closure = 0, supportTag = 0;
  ioStream.OpenReadStreamHeader(1);
  ioStream.ReadShort("iVersion", version);
  if (version == headerVersion) {
    ioStream.ReadLong("Closure", closure);
    ioStream.ReadLong("SupportTag", supportTag);
  }
  ioStream.CloseReadStreamHeader();

  ZorBody* support = nullptr;
  if (oFactory && supportTag != 0)
    support = dynamic_cast<ZorBody*>(oFactory->FindObject(static_cast<std::uint32_t>(supportTag), ZorType::Body));
  if (!oFactory || version != headerVersion || (supportTag != 0 && !support)) {
    ZorQelnull();
    oFactory = nullptr;  // loaders stop at that
    return;
  }
  oClosure = closure;
  oSupport = support;
}

void ZorTopCurveOperator::DumpTopCurve(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  ioOutput << "Topological Curve Operator\n"
           << "Closed : " << _Closure << "\n"
           << "Support : " << (_Support ? _Support->GetPersistentTag() : 0) << "\n";
}
