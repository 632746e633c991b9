#pragma once

#include "ZorhvoAnomaly.h"

class ZorQelProgressBar;
class ZorhvoConnectedConstantSubBodies;
class ZorhvoInputVertex;
class ZorhvoInputWire;
class ZorhvoSmoothZone;
class ZorhvoSubBodyOffset;

// The skins of one step, joined, and the faces of constant ones that go on smoothly into variable ones.
struct ZorhvoSewnSurface {
  ZorTemporary<ZorBody> Body;
  ZorListPtrZorFace ContactFaces;
};

// What the caller has asked for, and all that a run makes of it.
class ZorhvoHybridVariableOffsetContext : public ZorhvoContext {
 public:
  ZorhvoHybridVariableOffsetContext(ZorBody* iBaseSurface, ZorTopOperator* iOperator);
  ~ZorhvoHybridVariableOffsetContext() override;
  // Forgets what an earlier run has made.
  void Restart();

  ZorhvoSubBodyOffset* FindSubBodyOffset(const ZorBody* iSkin) const;  // or null
  ZorhvoInputWire* FindInputWire(const ZorBody* iWire) const;
  // Of 100: 20 for the constraints, 70 for the faces of all skins, 10 for the join.
  void Advance(double iProgress);
  void AdvanceFaces(int iFaces) { Advance(70.0 * iFaces / std::max(1, NumberOfFaces)); }

  short MultiConstantMode = 1;
  short MediumCurveMode = 0;
  short PartialResultMode = 0;
  short CompositeOptionsMode = 0;
  short LinearDeformationMode = 0;
  short TangentMultiConstantAllowedMode = 0;
  const ZorHandle<ZorBody> BaseSurface;
  ZorHandle<ZorQelProgressBar> ProgressBar;
  int NumberOfFaces = 0;
  bool MayGoOn = true;  // until the caller stops the run

  ZorhvoFamily<ZorhvoSubBodyOffset> SubBodies;
  ZorhvoFamily<ZorhvoInputWire> InputWires;
  ZorhvoFamily<ZorhvoInputVertex> InputVertices;
  ZorhvoFamily<ZorhvoConnectedConstantSubBodies> Groups;
  ZorhvoFamily<ZorhvoSmoothZone> SmoothZones;

 private:
  double _Progress = 0;
};
