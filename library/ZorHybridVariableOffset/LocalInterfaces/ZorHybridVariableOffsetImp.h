/*
 * Declares the class to which an offset operator hands skins, wires and vertices with their values
 * before it asks for the result.
 */
#pragma once

#include "ZorhvoConstraintsComputerIntermediary.h"
#include "ZorhvoHybridVariableOffsetContext.h"

// A forward declaration is enough, as the constructor takes just a pointer.
class ZorHybridVariableOffsetOpe;

// The run of the offset, in three steps: constraints, skins, join.
class ZorHybridVariableOffsetImp {
 public:
  ZorHybridVariableOffsetImp(ZorHybridVariableOffsetOpe* iOperator, ZorBody* iBaseSurface);
  ~ZorHybridVariableOffsetImp();
  void AppendSubBody(ZorBody* iSkin, short iOrientation, const ZorListPtrZorFace& iFacesToRemove, const double* iValue);
  void AppendWireBody(ZorBody* iWire, const double* iFirst, const double* iLast);
  void AppendVertexBody(ZorBody* iVertex, double iValue);
  void AppendMediumWireBody(ZorBody* iWire, double iValue);
  void SetLayDownTolerance(double iTolerance);

  ZorBody* Run();  // null when the caller has stopped it
  // This step and the next two are public, so they can also be called one by one, in the order
  // that Run stands for.
  void ComputeConstraints();
  // Takes a single skin, so one that refuses can be told from the others.
  bool RunOnSubBody(const ZorBody* iSkin);  // false when some of its faces refuse
  ZorBody* RunJoin();

  void WriteInput(ZorQelStream& ioStream) const;
  void Dump(ZorQelOutput& ioOutput) const;
  void DumpOutput(ZorQelOutput& ioOutput) const;

  ZorhvoHybridVariableOffsetContext Context;
  ZorHandle<ZorTopOpInError> PartialResultError;

 private:
  void CheckSkinsLieOnBaseSurface() const;
  void CheckSkinsOverlap() const;
  void CheckCommonFaces() const;
  bool AreOverlapping() const;
  void RunInParts(const ZorhvoSubBodyOffset& iSkin);
  void ReportJournal(ZorQelJournalList* iJoinJournal) const;
};
