#pragma once

#include "ZorhvoAlgoElt.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorEnvironment.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopOperator.h"

class ZorhvoAnomaly;

// What a run does differently, by the level of its configuration and by debug switches.
struct ZorhvoOptions {
  explicit ZorhvoOptions(int iLevel);
  int TestBetterWireList = 0, TestCompositeSharpEdge = 0, TimeConsuming = 0;
  bool DevR15Healing, CheckInputBodies3DBox, WeaklySharpEdgeError, NewConstraintComputer, DevR18TrimExtrapol;
  int CheckInputOverlap;  // 0, 2 or 3: the way in which overlaps are found
  bool SharpMediumCurveDetection, RobustSplit, StabilzeImpliceVertexValue, Thick_BetterDistrictAndSector, BiOffsetFaceJournal;
};

// What all elements of a run share. There are three kinds of runs: the offset, its constraints computer, and its split.
class ZorhvoContext {
  friend class ZorhvoAlgoElt;
  friend class ZorhvoChainMaster;
  ZorHandle<ZorGeoFactory> _Factory;
  ZorTopOperator* _Operator;
  std::vector<ZorhvoChainMaster*> _Families;
  int _LastSerial = 0;

 public:
  ZorhvoContext(ZorBody* iBody, ZorTopOperator* iOperator);
  ZorhvoContext(const ZorhvoContext&) = delete;
  ZorhvoContext& operator=(const ZorhvoContext&) = delete;
  virtual ~ZorhvoContext();

  ZorGeoFactory* GetFactory() const { return _Factory; }
  ZorSoftwareConfiguration* GetConfiguration() const { return _Operator->GetTopData()->GetSoftwareConfiguration(); }
  ZorTopData MakeData(ZorQelJournalList* iJournal = nullptr) const { return ZorTopData(GetConfiguration(), iJournal); }
  ZorHandle<ZorQelJournalList> MakeJournal() const;
  ZorTopOperator* GetOperator() const { return _Operator; }
  void TransferWarnings(const ZorTopOperator& iFrom) const;  // of an operator that the run has used
  void DumpAllAdministrators(const char* iSuffix);           // where debug switches say

  const ZorhvoOptions Options;
  const double ValueTolerance;   // two offset values are one
  const double RelativeFactor;   // the same in relation to their size
  const double LengthTolerance;  // two points are one
  const double AngularTolerance;
  double LayDownTolerance;
  int DebugObjectMode;  // from 1 on working bodies have names

  ZorhvoFamily<ZorhvoAnomaly> Anomalies;
};

// Tells how long a phase takes, when the debug switch asks for phases of its level.
class ZorhvoTimer {
 public:
  ZorhvoTimer(const ZorhvoContext& iContext, int iLevel, const char* iLabel, int iNumber = 0);
  ~ZorhvoTimer();

 private:
  const char* _Label;  // null when nobody asks
  int _Number;
  ZorTimer _Timer;
};
