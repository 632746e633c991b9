#pragma once

#include <memory>

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

class ZorMeasuredWire;

// The length along a wire from one vertex on it to another. On an open wire it is negative when the second comes first; on a
// closed one it is the way forward, past the closing point when needed. Without edges it is the straight distance.
class ZorBrindleAPI ZorLengthFromBodyOnWire : public ZorTopOperator {
 public:
  ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorVertex* iStart, ZorVertex* iEnd, ZorWire* iWire,
                          ZorSkillValue iSkill);
  ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorVertex* iStart, ZorVertex* iEnd, ZorWire* iWire, ZorSkillValue iSkill);
  ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iStartBody, ZorBody* iEndBody,
                          ZorBody* iWireBody, ZorSkillValue iSkill);
  ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorBody* iStartBody, ZorBody* iEndBody, ZorBody* iWireBody,
                          ZorSkillValue iSkill);
  ~ZorLengthFromBodyOnWire() override;

  int Run() override;  // 0 when a vertex or the factory is missing: nothing is done
  int RunOperator() override;
  int GivesBodyAsResult() override { return 0; }
  // And the places on the wire that the two vertices were found at.
  double GetDistance(ZorMathPoint* oStart = nullptr, ZorMathPoint* oEnd = nullptr) const;

  // Both, or nothing changes.
  void SetVertices(ZorVertex* iStart, ZorVertex* iEnd);
  void SetVertices(ZorBody* iStart, ZorBody* iEnd);
  void SetEdge(ZorEdge* iEdge);
  void SetEdge(ZorBody* iWireBody);

 private:
  void SetWire(const ZorDomain* iWire);
  struct Place;
  Place FindPlace(const ZorVertex* iVertex);
  double GetLengthForward(const Place& iStart, const Place& iEnd) const;
  double GetLengthForwardUnoriented(const Place& iStart, const Place& iEnd) const;
  ZorHandle<ZorVertex> _Start, _End;
  std::unique_ptr<ZorMeasuredWire> _Wire;  // null without edges
  double _Length = 0;
  ZorMathPoint _StartPoint, _EndPoint;
};
