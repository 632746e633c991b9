#pragma once

#include "AutoBase/ZorAutoBasePolyhedron.h"
#include "mesh/ZorTessSettings.h"

class ZorAutoBasePolyLineSupport;

class ZorBrindleTested ZorAutoFilletPolyhedronVertexAttribute : public ZorAutoBasePolyhedronVertexAttribute {
 public:
  ZorAutoFilletPolyhedronVertexAttribute(int iState, std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts, bool iIsKnownColliding)
      : ZorAutoBasePolyhedronVertexAttribute(iState, std::move(iContexts)), _IsKnownColliding(iIsKnownColliding) {}
  ZorAutoFilletPolyhedronVertexAttribute* AsFilletPolyhedronVertexAttribute() override;

  bool IsKnownColliding() const { return _IsKnownColliding; }  // it lies on a border, between two that collide

 private:
  bool _IsKnownColliding;
};

class ZorBrindleTested ZorAutoFilletPolyhedronTriangleAttribute : public ZorAutoBasePolyhedronTriangleAttribute {
 public:
  explicit ZorAutoFilletPolyhedronTriangleAttribute(int iState) : ZorAutoBasePolyhedronTriangleAttribute(iState) {}
  ZorAutoFilletPolyhedronTriangleAttribute* AsFilletPolyhedronTriangleAttribute() override;
};

// The image of a support on which its frontiers are found. Its triangles run as the support's normals point.
class ZorBrindleTested ZorAutoFilletPolyhedron : public ZorAutoBasePolyhedron {
 public:
  // Of one shell of the support, by its number from 1. Number 0 means its only one: null when it has several. For the steps at
  // places see ZorTessSettings.
  static std::unique_ptr<ZorAutoFilletPolyhedron> New(ZorTopOracle* iOracle, ZorAutoBasePolyLineSupport* iSupport, double iSag,
                                                      double iStep, int iDomain, ZorTessSettings::StepAt iStepAt = {});
  const char* GetClassNameW() const override;

  ZorAutoBasePolyhedronVertexAttribute* CreateVertexAttribute(ZorAutoBasePolyhedronVertexAttribute* iFirst,
                                                              ZorAutoBasePolyhedronVertexAttribute* iSecond, bool iIsOnBorder,
                                                              std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts) override;
  ZorAutoBasePolyhedronTriangleAttribute* CreateTriangleAttribute(ZorAutoBasePolyhedronTriangleAttribute* iWhole) override;

 private:
  using ZorAutoBasePolyhedron::ZorAutoBasePolyhedron;
  bool Fill(const ZorCldPolygon& iTessellation, const ZorDomain* iShell);
};
