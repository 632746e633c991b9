/*
 * Holds the chain of nodes that makes up a frontier and can draw it as line curves. A node takes
 * its position and normal when it is built and gathers collisions afterwards. Show joins
 * neighbouring nodes and, for a closed frontier, the last node with the first.
 */
#include "AutoBase/ZorAutoBaseFrontier.h"

#include <atomic>

#include "AutoBase/ZorAutoBasePolyPointContext.h"

// Counts up atomically, so nodes built on several threads still get distinct serials, the first
// being 1.
static std::atomic<unsigned> lastFrontierSerial{0};

ZorAutoBaseFrontierNode::ZorAutoBaseFrontierNode(const ZorMathPoint& iPosition, const ZorMathVector& iNormal)
    : _Serial(++lastFrontierSerial), _Position(iPosition), _Normal(iNormal) {}
ZorAutoBaseFrontierNode::~ZorAutoBaseFrontierNode() = default;
ZorAutoDraftFrontierNode* ZorAutoBaseFrontierNode::AsDraftFrontierNode() { return nullptr; }

int ZorAutoBaseFrontierNode::AddCollision(void* iObject, short iSide, bool iFirstFlag, bool iSecondFlag, void* iData) {
  _Collisions.push_back({iObject, iSide, iFirstFlag, iSecondFlag, iData});
  return 0;
}

void ZorAutoBaseFrontier::ClearNodes() {
  Support = nullptr;
  Nodes.clear();
}

void ZorAutoBaseFrontier::Show(ZorGeoFactory* iFactory, ZorListPtr<ZorCurve>& ioCurves) const {
  if (!iFactory) {
    ZorQelnull();
    return;
  }
  const auto showLine = [&](const ZorAutoBaseFrontierNode& from, const ZorAutoBaseFrontierNode& to) {
    // Points no further apart than the resolution would give a degenerate line, so that piece is
    // left out.
    if (from.GetPosition().DistanceTo(to.GetPosition()) <= iFactory->GetResolution()) return;
    const ZorTemporary<ZorPoint> start(iFactory->CreatePoint(from.GetPosition())), end(iFactory->CreatePoint(to.GetPosition()));
    ioCurves.Append(iFactory->CreateLine(start.get(), end.get()));
  };
  for (std::size_t i = 1; i < Nodes.size(); i++) showLine(*Nodes[i - 1], *Nodes[i]);
  if (!IsClosed)
    ZorQelOutput::GetOut() << "  * open frontier\n";
  else if (Nodes.size() > 1)
    showLine(*Nodes.back(), *Nodes.front());
}
