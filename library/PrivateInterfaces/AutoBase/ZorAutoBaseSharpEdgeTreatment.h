#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "persistent/ZorTopOracle.h"

// Puts a blend in the place of the sharp edge that a zone has left between two of its faces. Edges that it can't treat are told
// in a warning.
class ZorBrindleTested ZorAutoBaseSharpEdgeTreatment : public ZorOracleObject {
 public:
  // Faces stand in pairs, one after the other. The journal gets the created faces.
  ZorAutoBaseSharpEdgeTreatment(ZorTopOracle* iOracle, ZorPersistentCellsJournal* ioJournal, ZorPersistentBody* iBody,
                                const ZorListPtrZorPersistentFace& iFaces)
      : ZorOracleObject(iOracle), _Journal(ioJournal), _Input(iBody), _Faces(iFaces) {}
  void Run();
  ZorPersistentBody* GetResult() const { return _Result; }  // null when no edge was treated; the cell factory's

 private:
  ZorAutoBaseThreadContext* Context() const { return Oracle()->RetrieveThreadContext(); }
  ZorPersistentBody* TreatFacePair(ZorPersistentBody* iBody, ZorPersistentFace* iFirst, ZorPersistentFace* iSecond);
  // Bodies are the caller's; null when a step fails.
  ZorBody* TreatSharpEdge(ZorBody* iBody, ZorEdge* iEdge, ZorFace* iFirst, ZorFace* iSecond, ZorQelJournalList* ioJournal) const;
  bool ComputeSideWires(ZorBody* iBody, ZorEdge* iEdge, ZorFace* iFirst, ZorFace* iSecond, ZorTemporary<ZorBody>& oFirst,
                        ZorTemporary<ZorBody>& oSecond) const;
  ZorBody* ProjectPointsAsWire(const std::vector<ZorMathPoint>& iPoints, ZorBody* iSupport, double iMaxDistance,
                               short iOrientation) const;
  ZorBody* BlendWires(ZorBody* iFirst, ZorBody* iSecond, ZorBody* iFirstSupport, ZorBody* iSecondSupport,
                      ZorQelJournalList* ioJournal) const;
  ZorBody* SewIntoBody(ZorBody* iBlend, ZorBody* iBody, ZorQelJournalList* ioJournal) const;

  ZorPersistentCellsJournal* _Journal;
  ZorPersistentBody* _Input;
  ZorPersistentBody* _Result = nullptr;
  ZorListPtrZorPersistentFace _Faces;
};
