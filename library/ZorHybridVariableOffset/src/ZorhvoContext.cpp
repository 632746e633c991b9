/*
 * Gathers what the rest of a run shares: the factory, the operator that receives warnings, the
 * tolerances and the options. All of it is derived once, at construction, from the base body and
 * from the configuration level of the operator, so later code reads settled values. During the run
 * the context also makes journals, passes the warnings of inner operators on to the main one, and
 * can dump the elements of its families. The timers read its options to decide whether they print.
 */
#include "ZorhvoContext.h"

#include <fstream>

#include "ZorhvoAnomaly.h"
#include "ZorhvoErrors.h"
#include "stream/ZorQelVersionLevel.h"

// Each option switches on once the level reaches its threshold, so a lower level keeps the older
// behaviour. CheckInputOverlap is graded, and its higher threshold has to be tested first: a level
// that passes both gets 3, one that passes only the second gets 2, and others get 0.
ZorhvoOptions::ZorhvoOptions(int iLevel)
    : DevR15Healing(iLevel >= ZorQelVersionLevel_HybridVarOffset_DevR15Healing),
      CheckInputBodies3DBox(iLevel >= ZorQelVersionLevel_HybridVarOffset_CheckInputBodies3DBox),
      WeaklySharpEdgeError(iLevel >= ZorQelVersionLevel_HybridVarOffset_WeaklySharpEdgeError),
      NewConstraintComputer(iLevel >= ZorQelVersionLevel_HybridVarOffset_NewConstraintComputer),
      DevR18TrimExtrapol(iLevel >= ZorQelVersionLevel_HybridVarOffset_DevR18TrimExtrapol),
      CheckInputOverlap(iLevel >= ZorQelVersionLevel_HybridVarOffset_CheckInputOverlapLevel3   ? 3
                        : iLevel >= ZorQelVersionLevel_HybridVarOffset_CheckInputOverlapLevel2 ? 2
                                                                                               : 0),
      SharpMediumCurveDetection(iLevel >= ZorQelVersionLevel_HybridVarOffset_SharpMediumCurveDetection),
      RobustSplit(iLevel >= ZorQelVersionLevel_HybridVarOffset_RobustSplit),
      StabilzeImpliceVertexValue(iLevel >= ZorQelVersionLevel_HybridVarOffset_StabilzeImpliceVertexValue),
      Thick_BetterDistrictAndSector(iLevel >= ZorQelVersionLevel_Thick_BetterDistrictAndSector),
      BiOffsetFaceJournal(iLevel >= ZorQelVersionLevel_HybridVarOffset_BiOffsetFaceJournal) {
  // Outside debug mode the environment is not read, and the three test options keep the values
  // they had before this body.
  if (!ZorMathDebug::_Debug) return;
  TestBetterWireList = ZorMathDebug::_integerGetEnv("ZorHybridVariableOffset_TestBetterWireList");
  TestCompositeSharpEdge = ZorMathDebug::_integerGetEnv("ZorHybridVariableOffset_TestCompositeSharpEdge");
  TimeConsuming = ZorMathDebug::_integerGetEnv("ZorHybridVariableOffset_TimeConsuming");
}

static ZorGeoFactory* FactoryOf(const ZorBody* iBody) { return ZorhvoNeed(iBody)->GetFactory(); }

// LayDownTolerance copies LengthTolerance, so it must be declared after it in the class: members
// are initialised in the order of declaration, not of this list. With a length tolerance of 0.001,
// ValueTolerance becomes 0.000001.
ZorhvoContext::ZorhvoContext(ZorBody* iBody, ZorTopOperator* iOperator)
    : _Factory(FactoryOf(iBody)),
      _Operator(iOperator),
      Options(GetQelLevel(ZorhvoNeed(iOperator)->GetTopData()->GetSoftwareConfiguration(),
                          "ZorhvoConstraintsComputerImp::ZorhvoConstraintsComputerImp")),
      ValueTolerance(ZorGetTolerance(FactoryOf(iBody)).Length() / 1000),
      RelativeFactor(ZorGetTolerance(FactoryOf(iBody)).Relative()),
      LengthTolerance(ZorGetTolerance(FactoryOf(iBody)).Length()),
      AngularTolerance(3 * ZorGetTolerance(FactoryOf(iBody)).Angle()),
      LayDownTolerance(LengthTolerance),
      DebugObjectMode(ZorMathDebug::_integerGetEnv("ZorHybridVariableOffset_QelMode")),
      Anomalies(*this, "Anomaly") {}
ZorhvoContext::~ZorhvoContext() = default;

ZorHandle<ZorQelJournalList> ZorhvoContext::MakeJournal() const {
  return ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetConfiguration()));
}

// Copies the diagnoses of an inner operator onto the operator of this context, so that they
// outlive the inner one and reach the caller. Without a warning nothing changes.
void ZorhvoContext::TransferWarnings(const ZorTopOperator& iFrom) const {
  const auto warning = ZorHandle<ZorTopOpInError>::Adopt(iFrom.GetWarning());
  if (!warning) return;
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  warning->GetDiagnosisList(diagnoses, 1);
  for (ZorQelDiagnosis* diagnosis : diagnoses) _Operator->AppendWarning(diagnosis);
}

// Two switches, each with its own path, give the same elements in two orders. The suffix goes on
// the file name, so calls with different suffixes write separate files, while "console" ignores
// it.
void ZorhvoContext::DumpAllAdministrators(const char* iSuffix) {
  const auto dumpTo = [&](const char* iSwitch, const auto& iDump) {
    const char* const path = ZorMathDebug::_stringGetEnv(iSwitch);
    if (!path || !*path) return;
    for (ZorhvoChainMaster* family : _Families) family->KeepElements();
    if (std::string(path) == "console") return iDump(ZorQelOutput::GetOut());
    std::ofstream file(std::string(path) + iSuffix);
    ZorQelOutput output(&file);
    iDump(output);
  };
  dumpTo("ZorHybridVariableOffset_AllRepsOutputPath", [&](ZorQelOutput& ioOutput) {
    for (const ZorhvoChainMaster* family : _Families) family->Dump(ioOutput);
  });
  dumpTo("ZorHybridVariableOffset_AllRepsChronoOutputPath", [&](ZorQelOutput& ioOutput) {
    std::vector<const ZorhvoAlgoElt*> elements;
    for (const ZorhvoChainMaster* family : _Families)
      elements.insert(elements.end(), family->GetElements().begin(), family->GetElements().end());
    // Serial numbers run across families, so the elements are first merged into one list and then
    // sorted. Only this list of pointers is reordered, not the families.
    std::ranges::sort(elements, {}, &ZorhvoAlgoElt::GetSerial);
    for (const ZorhvoAlgoElt* element : elements) element->Dump(ioOutput);
  });
}

// A null label marks a silent timer. With TimeConsuming at 2, timers of level 1 and 2 print and
// one of level 3 does not; at 0 even a timer of level 0 is silent. The label is kept as a pointer,
// so its text must outlive the timer.
ZorhvoTimer::ZorhvoTimer(const ZorhvoContext& iContext, int iLevel, const char* iLabel, int iNumber)
    : _Label(iContext.Options.TimeConsuming >= 1 && iContext.Options.TimeConsuming >= iLevel ? iLabel : nullptr),
      _Number(iNumber) {}
ZorhvoTimer::~ZorhvoTimer() {
  if (!_Label) return;
  ZorQelOutput& output = ZorQelOutput::GetOut();
  output << " |HybridVariableOffset - " << _Label;
  if (_Number > 0) output << "(#" << _Number << ")";
  output << " - Time CPU (ms) - " << 1000 * _Timer.GetCpu() << " - Time Elapsed (ms)- " << 1000 * _Timer.GetElapsed() << " |\n";
}
