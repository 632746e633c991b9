#pragma once

#include <array>
#include <vector>

#include "AutoBase/ZorAutoBaseUVWContextSet.h"
#include "AutoFillet/ZorAutoFilletPolyhedralCoupleFinder.h"
#include "AutoFillet/ZorAutoFilletTritangentZone.h"

class ZorAutoConstantFilletTool;

// Finds the ball that touches the three supports of a corner.
class ZorBrindleTested ZorAutoFillet3XReconvergerConstructor : public ZorAutoBaseConstructor {
 public:
  using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;  // nothing
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;

  void SetBuildableObject(ZorAutoFilletTritangentZoneInit* iInit);

  using Places = std::vector<ZorAutoBaseUVContext>;
  // One on each face that the points know, in their middle. On a closed surface that is the middle of the shorter way round.
  static Places FindMiddles(const std::vector<const ZorAutoBaseUVWContextSet*>& iPoints);
  // Where the ball of that side touches the surfaces of the three faces. Empty when there is none, or it leaves a face.
  Places ReconvergeSphere(ZorAutoBaseThreadContext* iContext, const std::array<const ZorAutoBaseUVContext*, 3>& iStarts,
                          int iOrientation, double iRadius) const;

 private:
  Places ComputeCornerContexts(ZorAutoBaseThreadContext* iContext, double iRadius, int iOrientation) const;
  bool CreateVertices(ZorAutoBaseThreadContext* iContext, const Places& iContacts) const;
  bool TieFillets() const;

  ZorAutoFilletTritangentZoneInit* _Init = nullptr;
};

// Finds the points that one ball touches both, of the tool's convex or concave radius: where three such fillets of one kind meet
// there is a corner for the ball.
class ZorBrindleTested ZorAutoFillet3XReconvergerCoupleFinder : public ZorAutoFilletPolyhedralCoupleFinder {
 public:
  ZorAutoFillet3XReconvergerCoupleFinder(ZorTopOracle* iOracle, const ZorAutoConstantFilletTool* iTool);
};
