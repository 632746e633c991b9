#pragma once

#include <memory>
#include <vector>

#include "persistent/ZorTopJournalSpy.h"

// Faces that are one thing to the designer, such as all strips and corners of a fillet.
struct ZorManifold {
  double Radius = 0;
  ZorListPtrZorFace Faces;
};

class ZorPlatformAPI ZorManifoldAgent {
 public:
  virtual ~ZorManifoldAgent() = default;
  virtual ZorManifold CreateManifold() const = 0;
};

class ZorPlatformAPI ZorManifoldsManager {
 public:
  void AddAgent(std::unique_ptr<ZorManifoldAgent> iAgent);
  std::vector<ZorManifold> CreateManifolds() const;  // one of each agent that knows faces

 private:
  std::vector<std::unique_ptr<ZorManifoldAgent>> _Agents;
};

// Implementations of operators that can say what belongs together in a result of theirs are this too.
class ZorPlatformAPI ZorManifoldDeclarer {
 public:
  virtual ~ZorManifoldDeclarer() = default;
  // The journal leads from the bodies to the other one.
  virtual void AddDeclarativeManifoldAgents(ZorManifoldsManager& ioManager, const ZorListPtr<ZorBody>& iBodies, ZorBody* iBody,
                                            ZorQelJournalList* iJournal) = 0;
};

class ZorPlatformAPI ZorQelJournalCellFollower {
 public:
  ZorQelJournalCellFollower(const ZorListPtr<ZorBody>& iBodies, ZorBody* iBody, ZorQelJournalList* iJournal,
                            const ZorTopJournalSpy& iSpy);
  ZorListPtrZorFace GetNewFaces() const;  // those that no face of the former bodies became

 private:
  std::vector<ZorHandle<ZorBody>> _Bodies;
  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorQelJournalList> _Journal;
  ZorTopJournalSpy _Spy;
};

class ZorPlatformAPI ZorFilletManifoldCreator : public ZorManifoldAgent {
 public:
  explicit ZorFilletManifoldCreator(double iRadius) : _Radius(iRadius) {}
  void SetCellFollower(std::unique_ptr<ZorQelJournalCellFollower> iFollower) { _Follower = std::move(iFollower); }
  ZorManifold CreateManifold() const override;

 private:
  double _Radius;
  std::unique_ptr<ZorQelJournalCellFollower> _Follower;
};
