#pragma once

#include "ZorhvoConstraintsComputer.h"
#include "ZorhvoHybridVariableOffsetContext.h"

// Skins that go on smoothly into each other. Where the zone meets others at sharp edges, its surface is carried on, offset, and
// cut by theirs.
class ZorhvoSmoothZone : public ZorhvoAlgoElt {
 public:
  explicit ZorhvoSmoothZone(ZorhvoHybridVariableOffsetContext& ioContext);
  ~ZorhvoSmoothZone() override;
  std::vector<ZorhvoSubBodyOffset*> GetSkins() const;  // the newest first
  void PrepareLocalBaseSurface();
  void GroupConstantSkins();
  void RunJoin();
  void RunSplit();
  ZorBody* GetResult() const { return _Split ? _Split.get() : _Joined.get(); }  // null when all its skins have failed
  void CollectJournals(ZorQelJournalList* ioJournal) const;
  void Dump(ZorQelOutput& ioOutput) const override;

  std::vector<ZorhvoZoneWire> Wires;
  std::shared_ptr<const ZorhvoSewnSurface> Sewn;

 private:
  void Extend();
  ZorListPtrZorCell FindContactEdges(const std::vector<const ZorhvoZoneWire*>& iWires, const ZorBody* iBody) const;
  // Along wires with one convexity.
  void SplitBy(const ZorhvoSmoothZone& iNeighbour, const std::vector<const ZorhvoZoneWire*>& iWires,
               const ZorListPtrZorCell& iContacts);
  double FindReach(const ZorhvoSmoothZone& iNeighbour, const std::vector<const ZorhvoZoneWire*>& iWires) const;

  ZorhvoHybridVariableOffsetContext& _Context;
  ZorTemporary<ZorBody> _LocalBaseSurface, _Joined, _Split;
  ZorHandle<ZorQelJournalList> _LocalJournal, _JoinJournal, _SplitJournal;
  ZorListPtrZorEdge _StuckEdges;  // that didn't grow
};

// Finds the zones of all skins, with the wires between them.
void ZorhvoCreateSmoothZones(ZorhvoHybridVariableOffsetContext& ioContext);
