#pragma once

#include <functional>
#include <memory>

#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseZone.h"

class ZorAutoBaseAtomicOperation;
class ZorAutoBaseObjectBuilder;
class ZorAutoTool;
class ZorAutoWorkBodyCreator;
class KnownFaces;

using ZorListPtrZorAutoBaseAtomicOperation = ZorListPtr<ZorAutoBaseAtomicOperation>;

// One run of an automatic operation, step by step, in the order of the steps below: the shells to treat, the poly-lines on them,
// the zones between these, their surfaces, the result. What differs between operations is asked of the derived class and of its
// tool. Each step that changes the result makes a new body; one that finds nothing to do leaves it as it is.
//
// Callers look for an error attached to the oracle between the steps. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseOperation : public ZorOracleObject {
 public:
  explicit ZorAutoBaseOperation(ZorTopOracle* iOracle);
  ZorAutoBaseOperation(const ZorAutoBaseOperation&) = delete;
  ZorAutoBaseOperation& operator=(const ZorAutoBaseOperation&) = delete;
  ~ZorAutoBaseOperation() override;  // the result stays
  const char* GetClassNameW() const override;
  virtual void OnZonesBuilt(const ZorListPtrZorAutoBaseZone& iZones);  // before they are sewn
  virtual void CreateAtomicOperations(ZorListPtrZorAutoBaseAtomicOperation& oShells);
  virtual void InitAtomicOperation(ZorAutoBaseAtomicOperation* iShell);
  virtual ZorPersistentBody* GetBodyToSewInto();                                    // the input body by default
  virtual bool IsSupportKeptOutOfSewing(ZorAutoBasePolyLineSupport* iSupport) = 0;  // it may go altogether
  // Told of every run: whether a shell was treated, and the most poly-lines on one. Attaches an error when that is nothing.
  virtual void ReportNothingToDo(bool iIsTreated, int iMostPolyLines) = 0;
  // For what no zone was sewn for. An operation that has a way to treat that tells so, and zones are sewn in whole groups alone:
  // without caps, which would stand in the way.
  virtual bool CanTreatRest() const;
  virtual void TreatRest(ZorPersistentCellsJournal* iJournal);
  virtual void OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones);  // those that it deactivates aren't built
  // What the result leaves untreated. Zones beside that are tried too where they were left out, and the better result stays. None
  // unless an operation looks for them.
  virtual void FindUntreated(ZorListPtrZorEdge& oEdges) const;

  void SetTool(ZorAutoTool* iTool) { _Tool = iTool; }
  ZorAutoTool* GetTool() const { return _Tool; }
  void SetSewByConnectedGroups(bool iIs) { _SewByConnectedGroups = iIs; }

  // The shells become the caller's, who adds those that shall be treated. What stood for persistent cells in a previous body is
  // found in the input body through the journal.
  void Init(ZorPersistentBody* iInputBody, ZorListPtrZorAutoBaseAtomicOperation& oShells,
            ZorPersistentBody* iPreviousBody = nullptr, ZorQelJournalList* iJournal = nullptr);
  void AddAtomicOperations(const ZorListPtrZorAutoBaseAtomicOperation& iShells);  // takes them over
  int GetNumberOfAtomicOperations() const { return _AtomicOperations.Size(); }
  ZorAutoBaseAtomicOperation* GetAtomicOperation(int iPosition) const;
  void CreatePolyLines(bool iChecks = false, ZorListPtrZorAutoBasePolyPoint* ioOutside = nullptr);  // see InitFromFrontier
  void GenerateBuildableObjects();
  void BuildAndSew(ZorPersistentCellsJournal* iJournal);
  ZorBody* ExtractCreatedCellsBody(const ZorPersistentCellsJournal* iJournal) const;  // all that was built; null when nothing
  // As the error of the run, with that body and the radius or angle that was asked for.
  void ReportNothingSewn(const ZorNamedError& iError, const ZorPersistentCellsJournal* iJournal, double iAsked) const;
  void RemoveConstructionBody();
  void Heal();  // smooths edges between faces of one zone
  void FixSharpEdges(ZorPersistentCellsJournal* iJournal);
  void RemoveFatVertices();
  // That the input doesn't have, where the result stays right.
  void CloseSlivers(const std::function<bool(const ZorBody&)>& iIsRight, KnownFaces* ioKnown);
  // Joins what was created, and the other cells of the result, unless what comes of that isn't right.
  void Simplify(const ZorPersistentCellsJournal* iJournal, const ZorListPtrZorCell& iOthers = {},
                const std::function<bool(const ZorBody&)>& iIsRight = {});
  void CommitHighlight() {}  // bodies show without it

  ZorPersistentBody* GetInputBody(bool iAllowNull) const;
  ZorPersistentBody* GetConstructionBody() const;
  ZorPersistentBody* GetResultBody() const { return _ResultBody; }  // null until something is sewn
  void SetResultBody(ZorPersistentBody* iBody);                  // removes the one before, unless that is the input body, or held
  void HoldResultBody() { _HeldBodies.push_back(_ResultBody); }  // a way back
  void ReleaseHeldBody();                                        // the last one
  const ZorListPtrZorAutoBaseZone& GetZones() const { return _Zones; }
  bool IsClosedInputWithoutFreeBorders() const { return _ClosedInput && !_HasFreeBorders; }
  void DumpZones(ZorQelOutput& ioOutput);

 protected:
  virtual void Sew(ZorPersistentCellsJournal* iJournal);                  // the zones
  void ReplaceResult(ZorBody* iBody, const ZorQelJournalList* iJournal);  // by what an operator has made from it
  void SetClosedInput(bool iIs) { _ClosedInput = iIs; }
  void SetSewsToBorders() { _SewsToBorders = true; }  // at once, not only where something was left
  void SetWorkBodyCreator(std::unique_ptr<ZorAutoWorkBodyCreator> iCreator);
  ZorAutoWorkBodyCreator* GetWorkBodyCreator() const { return _WorkBodyCreator.get(); }

 private:
  struct Healing;
  void AttachRecognitionError() const;
  void RemoveUnheld(ZorPersistentBody* iBody);
  void SelectObjectsToBuild(ZorListPtrZorAutoBaseBuildableObject& oObjects, ZorRawCollint& oGroupSizes) const;
  void FinishZones(ZorPersistentCellsJournal* iJournal);
  bool BuildWholeGroups(const ZorListPtrZorEdge& iUntreated, ZorAutoOpConstructionContext& ioContext,
                        ZorPersistentCellsJournal* iJournal);
  bool IsAnyLeftAtBorders(const ZorListPtrZorEdge& iUntreated) const;
  void TakeCreatedObjects(const ZorAutoBaseObjectBuilder& iBuilder);
  void Build(ZorAutoOpConstructionContext& ioContext, ZorPersistentCellsJournal* iJournal);
  void IncorporateZoneBodies();
  std::vector<Healing> CollectEdgesToHeal() const;
  ZorBody* HealShell(ZorBody* iBody, const Healing& iHealing, ZorQelJournalList* ioJournal) const;

  ZorAutoTool* _Tool = nullptr;
  std::unique_ptr<ZorAutoWorkBodyCreator> _WorkBodyCreator;
  ZorPersistentBody* _InputBody = nullptr;
  ZorPersistentBody* _ResultBody = nullptr;
  std::vector<ZorPersistentBody*> _HeldBodies;
  ZorPersistentBody* _ConstructionBody = nullptr;
  bool _SewByConnectedGroups = false;
  ZorListPtrZorAutoBaseAtomicOperation _AtomicOperations;
  bool _HasFreeBorders = false, _ClosedInput = false;
  bool _SewsToBorders = false;                             // of a skin; what treats the rest ends there more exactly
  ZorListPtrZorAutoBaseBuildableObject _BuildableObjects;  // with the zones; owned
  ZorRawCollint _GroupSizes;
  ZorListPtrZorAutoBaseZone _Zones;
};
