#pragma once

#include "ZorhvoConstraintsComputer.h"
#include "ZorhvoHybridVariableOffsetContext.h"

// Hands the skins, wires and vertices of the offset to the constraints computer, and what it finds back to them.
class ZorhvoConstraintsComputerIntermediary {
 public:
  explicit ZorhvoConstraintsComputerIntermediary(ZorhvoHybridVariableOffsetContext& ioContext) : _Context(ioContext) {}
  std::shared_ptr<const ZorhvoSewnSurface> Run();  // null without variable skins
  std::shared_ptr<const ZorhvoSewnSurface> RunOnZone(ZorhvoSmoothZone& ioZone, ZorBody* iSurface);
  void FindSmoothContacts();  // parts constant skins where variable ones go on from them
  void FindZoneWires();
  std::unique_ptr<ZorhvoConstraintsComputerOpe> FindContacts(const std::vector<ZorhvoSubBodyOffset*>& iSkins);
  // After Run: constant skins with different values may not go on smoothly into each other.
  void CheckSteps();
  // After Run: a constant skin that touches no variable one has no part in the result.
  void CheckConstantSkinsAreUsed() const;

 private:
  void AddSkins(const std::vector<ZorhvoSubBodyOffset*>& iSkins);
  void AddWiresAndVertices();
  void AddVertex(ZorBody* iVertex, double iValue, bool iIsWireEnd);
  std::unique_ptr<ZorhvoConstraintsComputerOpe> Compute(ZorhvoRunType iType, ZorBody* iBaseSurface);
  std::shared_ptr<const ZorhvoSewnSurface> ReadBack(ZorhvoConstraintsComputerOpe& ioComputer,
                                                    const std::vector<ZorhvoSubBodyOffset*>& iSkins);

  ZorhvoHybridVariableOffsetContext& _Context;
  ZorhvoComputerInput _Input;
  std::vector<ZorTemporary<ZorBody>> _WireEnds;
  std::vector<const ZorhvoSubBodyOffset*> _Unused;
  ZorTemporary<ZorBody> _Steps;
};
