/*
 * Gives the library's code direct read access to its load-time state: constant tables for debug
 * channels, switches, attribute ids and operator texts, and two integer keys. The declarations are
 * extern, so the objects are defined once elsewhere and including this costs no storage. The
 * tables are plain aggregates: a braced list without member names fills them by position, so
 * adding or moving a member means checking the definition too. A variable changed after loading
 * leaves the bool and int switches as they were.
 */
#pragma once

#include "ZorBrindleTested.h"
#include "geometry/ZorQelAttribute.h"
#include "system/ZorEnvironment.h"
#include "system/ZorString.h"

// What the library registers and reads once, while it is loaded. Everything here is only read afterwards. Static initialisers of
// other files can't count on it yet.

// Debug channels, null outside debug mode.
struct ZorTraceTable {
  // The const table fixes the pointers, not the channels: code can write through one but can't
  // redirect it. Test it for null before each use, since ordinary runs have no channels.
  ZorMathDebug* ZorPOLYFRTR;
  ZorMathDebug* ZorAFCOUPLING;
  ZorMathDebug* ZorAFSHOW;
  ZorMathDebug* ZorAFCTRBODY;
  ZorMathDebug* ZorAFSURFCREAT;
  ZorMathDebug* ZorAFNOSEW;
  ZorMathDebug* ZorADSHRFPOL;
};
// Without extern a const object at namespace scope is local to its file, so the definition must
// see this declaration or repeat the word.
extern ZorBrindleTested const ZorTraceTable ZorTrace;

// Environment variables of these names. Off, 0 or null outside debug mode, but for ZorRegularisator, which always counts.
struct ZorSwitchTable {
  // Members left out at the end of a braced list become false, 0 or null, which is the off state
  // here.
  bool OnlyUnmolTriangles;
  bool ZorOffsetBorderDerivationCleanerExtrapol;
  bool ZorOffsetBorderDerivationCleanerTASC;
  // Since this can be on in an ordinary run, code behind it can't take it as a sign that the
  // channels in ZorTrace exist.
  bool ZorRegularisator;
  int ZorOffset_BorderDerivationCleaner;
  int ZorVariableOffset_MultiConstantG1Allowed;
  int ZorHybridVariableOffset_DisplaySetProgress;
  int ZorVariableOffset_G1ConstraintDeactivateForVariableArea;
  bool RegulDebug;
  bool LocalRegul;
  bool UnFoldedAero_VectorsExtremitiesReport;
  // A text switch is tested by its pointer: null is off, but a text of "0" is still a non-null
  // pointer. The table doesn't own or copy the text, which must stay alive as long as it is read.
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
  // All ids here have one type, so the compiler won't notice two that are swapped in a positional
  // list.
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

// What GetOperatorId answers. Records carry these texts, and "ZorLoad" before one of them names its loader.
struct ZorOperatorIdTable {
  // The texts come from the member initialisers, which run when ZorOperatorId is constructed. Its
  // definition therefore needs no list, and a list would replace them in order.
  ZorString TopAutoDraft = "TopAutoDraft";
  ZorString TopFilletAssistant = "TopFilletAssistant";
  ZorString TopMetaAutoFillet = "TopMetaAutoFillet";
  ZorString TopSingleAutoFillet = "TopSingleAutoFillet";
  ZorString TopAutoFillet = "TopAutoFillet";
  ZorString TopSplineOperator = "TopSplineOperator";
  ZorString Top3DCorner = "Top3DCorner";
  ZorString TopConcatenateCrvOperator = "TopConcatenateCrvOperator";
  ZorString TopConcatenateSurOperator = "TopConcatenateSurOperator";
  ZorString TopConcatenateSurOperatorAdv = "TopConcatenateSurOperatorAdv";
  ZorString TopCrvToNurbsCrvOperator = "TopCrvToNurbsCrvOperator";
  ZorString TopEdgePropagation = "TopEdgePropagation";
  ZorString TopExtractEdge = "TopExtractEdge";
  ZorString TopExtractFace = "TopExtractFace";
  ZorString TopGeodesicLineOperator = "TopGeodesicLineOperator";
  ZorString TopHelixOperator = "TopHelixOperator";
  ZorString TopLineOperator = "TopLineOperator";
  ZorString TopPConicOperator = "TopPConicOperator";
  ZorString TopPlaneOperator = "TopPlaneOperator";
  ZorString TopPointOperator = "TopPointOperator";
  ZorString TopPolarExtremumOperator = "TopPolarExtremumOperator";
  ZorString TopSpiralOperator = "TopSpiralOperator";
  ZorString TopSurToNurbsSurOperator = "TopSurToNurbsSurOperator";
  ZorString ZorBorderDerivationCleaner = "ZorBorderDerivationCleaner";
  ZorString ZorShellOperatorPlus = "ZorShellOperatorPlus";
  ZorString ZorThickPlus = "ZorThickPlus";
  ZorString ZorThickSurfacePlus = "ZorThickSurfacePlus";
  ZorString HybridVariableOffset = "HybridVariableOffset";
  ZorString HVOConstraintsComputer = "HVOConstraintsComputer";
  ZorString HVOSplit = "HVOSplit";
  ZorString ZorRegul = "ZorRegul";
  ZorString DisconnectWireFromSetOfPlane = "DisconnectWireFromSetOfPlane";
  ZorString ProjectionWireWire = "ProjectionWireWire";
  ZorString CompensationOperator = "CompensationOperator";
  ZorString UnFoldedAeroOperator = "UnFoldedAeroOperator";
  ZorString DistanceBodyBody = "DistanceBodyBody";
  ZorString ZorTopFrFShellUnfold = "ZorTopFrFShellUnfold";
  ZorString ZorTopShellExpansion = "ZorTopShellExpansion";
  ZorString PickOperatorRecorder = "PickOperatorRecorder";
  ZorString ComputePointOnWire = "ComputePointOnWire";
  // ZorOperatorIds holds the same texts under the same names, so a changed or added entry belongs
  // in both.
  ZorString TopGeodesicPtPt = "TopGeodesicPtPt";
};
extern ZorBrindleTested const ZorOperatorIdTable ZorOperatorId;

// Keys under which the curve and surface conversions attach data to objects.
extern const int ZorCurveConversionKey;
// The value isn't visible here, so a key can't serve as a case label or an array size in files
// that only include this.
extern const int ZorSurfaceConversionKey;
