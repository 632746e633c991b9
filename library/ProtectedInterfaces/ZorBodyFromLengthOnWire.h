#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// A vertex at a signed length along a wire from a vertex of it. Past an end of an open wire it lies on the tangent there; a
// closed wire is gone round as often as it takes. A place that has a vertex already shares that one.
class ZorBrindleAPI ZorBodyFromLengthOnWire : public ZorTopOperator {
 public:
  enum ZorLengthType { LengthAbsolute = 0, LengthRatio = 1 };  // a ratio is one of the whole wire
  ZorBodyFromLengthOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorWire* iWire, ZorVertex* iVertex, double iLength,
                          ZorLengthType iType, ZorSkillValue iSkill);
  ZorBodyFromLengthOnWire(ZorGeoFactory* iFactory, ZorWire* iWire, ZorVertex* iVertex, double iLength, ZorLengthType iType,
                          ZorSkillValue iSkill, ZorQelJournalList* iJournal);
  ~ZorBodyFromLengthOnWire() override;

  int Run() override;  // 1 when there is no result
  int RunOperator() override;
  using ZorTopOperator::GetResult;
  ZorBody* GetResult() override;  // a result that nobody has asked for goes with the operator, or with the next run
  ZorVertex* GetVertex() const;

  void SetLength(double iLength, ZorLengthType iType);
  double ComputeAbsoluteDistance(double iRatio) const;
  void SetWire(ZorWire* iWire);
  void SetVertex(ZorVertex* iVertex);
  unsigned char IsOnWire(double& oDistance) const;  // else how far past the end
  // Mode 1: the new vertex splits the edge of this body that it lies on.
  void SetLayDown(ZorBody* iSupport, int iMode);
  void GetLayDown(int& oMode) const { oMode = _Support ? 1 : 0; }

 private:
  void ForgetResult();
  double FindStart(const class ZorMeasuredWire& iWire);
  void LayDown(const ZorEdge* iEdge);

  ZorHandle<ZorWire> _Wire;
  ZorHandle<ZorVertex> _Vertex;
  double _Length = 0;
  ZorLengthType _Type = LengthAbsolute;
  ZorHandle<ZorBody> _Support;
  bool _IsResultTaken = true;
  double _Beyond = 0;
};
