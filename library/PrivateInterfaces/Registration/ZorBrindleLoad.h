#pragma once

#include "Registration/ZorBrindleTested.h"
#include "geometry/ZorQelAttribute.h"
#include "system/ZorEnvironment.h"

// What the library registers and reads once, while it is loaded. Everything here is only read afterwards. Static initialisers of
// other files can't count on it yet.

// Debug channels, null outside debug mode.
struct ZorTraceTable {
  ZorMathDebug* ZorPOLYFRTR;
  ZorMathDebug* ZorAFCOUPLING;
  ZorMathDebug* ZorAFSHOW;
  ZorMathDebug* ZorAFCTRBODY;
  ZorMathDebug* ZorAFSURFCREAT;
  ZorMathDebug* ZorAFNOSEW;
  ZorMathDebug* ZorADSHRFPOL;
};
extern ZorBrindleTested const ZorTraceTable ZorTrace;

// Environment variables of these names. Off, 0 or null outside debug mode, but for ZorRegularisator, which always counts.
struct ZorSwitchTable {
  bool OnlyUnmolTriangles;
  bool ZorOffsetBorderDerivationCleanerExtrapol;
  bool ZorOffsetBorderDerivationCleanerTASC;
  bool ZorRegularisator;
  int ZorOffset_BorderDerivationCleaner;
  int ZorVariableOffset_MultiConstantG1Allowed;
  int ZorHybridVariableOffset_DisplaySetProgress;
  int ZorVariableOffset_G1ConstraintDeactivateForVariableArea;
  bool RegulDebug;
  bool LocalRegul;
  bool UnFoldedAero_VectorsExtremitiesReport;
  const char* ZorTopCompensationUnActivate;
  const char* ForceQuickComputation;
  const char* ForceUnQuickComputation;
  bool UnFoldedAero_ForceQualityImprovement;
  bool UnFoldedAero_DesactivateQualityImprovement;
  bool UnFoldedAero_QualityImprovementMarching;
  bool UnFoldedAero_QualityImprovementNewInterpolation;
  bool UnFoldedAero_QualityImprovementSamplingWireOrientation;
  bool UnFoldedAero_ForceBestPreciseMode;
  const char* UnFoldedAeroNewClosestPrj;
  bool DebugGeodesicPtPtOp;
};
extern ZorBrindleTested const ZorSwitchTable ZorSwitch;

// Attributes that operators attach to cells.
struct ZorAttributeIdTable {
  ZorQelAttrId ZorFaceAutoBaseAttr;
  ZorQelAttrId ZorVLXAutoBaseCheckData;
  ZorQelAttrId ZorAutoDraftVertexAttribute;
  ZorQelAttrId ZorEdgeAutoDraftAttr;
  ZorQelAttrId ZorhvoDebugValueAttr;
  ZorQelAttrId ZorhvoLinkCellAttr;
  ZorQelAttrId ZorWyb_ArrayAttribute;
  ZorQelAttrId ZorUnFoldedAeroTwistedZoneAttr;
  ZorQelAttrId ZorWallThicknessEdgeAttribute;
  ZorQelAttrId ZorWallThicknessFaceAttribute;
  ZorQelAttrId ZorWallThicknessVertexAttribute;
};
extern ZorBrindleTested const ZorAttributeIdTable ZorAttributeId;

// Those that are read back with a model, each from the module of its class.
ZorQelAttribute* ZorCreateAutoBaseCheckData();
ZorQelAttribute* ZorCreateHvoDebugValueAttr();
ZorQelAttribute* ZorCreateWybArrayAttribute();
ZorQelAttribute* ZorCreateUnFoldedAeroTwistedZoneAttr();

// Keys under which the curve and surface conversions attach data to objects.
extern const int ZorCurveConversionKey;
extern const int ZorSurfaceConversionKey;
