#pragma once

#include <memory>
#include <vector>

#include "AutoBase/ZorAutoBaseUVWContextSet.h"

class ZorAutoBasePolyLineSupport;
class ZorAutoBasePolyPointContext;
class ZorAutoDraftFrontierNode;

// What touches a node: for the fillet, a support with the side and face of the contact.
struct ZorAutoBaseFrontierNodeCollision {
  void* Object = nullptr;
  short Side = 0;
  bool FirstFlag = false, SecondFlag = false;
  void* Data = nullptr;
};

// A point of a frontier. Each operation derives its own.
class ZorBrindleTested ZorAutoBaseFrontierNode {
 public:
  ZorAutoBaseFrontierNode(const ZorAutoBaseFrontierNode&) = delete;
  ZorAutoBaseFrontierNode& operator=(const ZorAutoBaseFrontierNode&) = delete;
  virtual ~ZorAutoBaseFrontierNode();
  virtual ZorAutoDraftFrontierNode* AsDraftFrontierNode();
  // An empty one of the operation's kind, for the poly-point that is made from this node.
  virtual std::unique_ptr<ZorAutoBasePolyPointContext> CreatePolyPointContext() const = 0;

  unsigned GetSerial() const { return _Serial; }  // rises from node to node of the process
  const ZorMathPoint& GetPosition() const { return _Position; }
  const ZorMathVector& GetNormal() const { return _Normal; }
  const ZorAutoBaseUVWContextSet* GetUVWContexts() const { return _UVWContexts.get(); }
  void SetUVWContexts(std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts) { _UVWContexts = std::move(iContexts); }
  std::unique_ptr<ZorAutoBaseUVWContextSet> TakeUVWContexts() { return std::move(_UVWContexts); }
  int AddCollision(void* iObject, short iSide, bool iFirstFlag, bool iSecondFlag, void* iData);  // 0
  const std::vector<ZorAutoBaseFrontierNodeCollision>& GetCollisions() const { return _Collisions; }

 protected:
  ZorAutoBaseFrontierNode(const ZorMathPoint& iPosition, const ZorMathVector& iNormal);

 private:
  unsigned _Serial;
  ZorMathPoint _Position;
  ZorMathVector _Normal;
  std::unique_ptr<ZorAutoBaseUVWContextSet> _UVWContexts;
  std::vector<ZorAutoBaseFrontierNodeCollision> _Collisions;
};

// The border between what collides and what is free, on one support: nodes in order, with the colliding side always on the same
// hand.
struct ZorBrindleTested ZorAutoBaseFrontier {
  bool IsClosed = false;
  ZorAutoBasePolyLineSupport* Support = nullptr;
  std::vector<std::unique_ptr<ZorAutoBaseFrontierNode>> Nodes;

  void ClearNodes();  // also the support
  // For debugging: lines from node to node in one colour, appended.
  void Show(ZorGeoFactory* iFactory, ZorListPtr<ZorCurve>& ioCurves) const;
};
using ZorAutoBaseFrontiers = std::vector<ZorAutoBaseFrontier>;
