/*
 * Keeps the texts that identify the library's operators as static constants, so code writes
 * ZorOperatorIds::HVOSplit and needs no object. The constants are inline, so the files of one
 * linked module that include them share a single string for each. Since records carry the texts,
 * an entry must keep its spelling once it has been written to a record, even if its member is
 * renamed. An ordinary namespace-scope variable defined below the include is initialised after
 * these strings and may be built from them.
 */
#pragma once

#include "Registration/ZorBrindleTested.h"
#include "system/ZorString.h"

// What GetOperatorId answers. Records carry these texts, and "ZorLoad" before one of them names its loader.
struct ZorBrindleTested ZorOperatorIds {
  // A loader's name is the prefix joined to the whole text, here ZorLoadTopAutoDraft.
  static inline const ZorString TopAutoDraft = "TopAutoDraft";
  static inline const ZorString TopFilletAssistant = "TopFilletAssistant";
  static inline const ZorString TopMetaAutoFillet = "TopMetaAutoFillet";
  static inline const ZorString TopSingleAutoFillet = "TopSingleAutoFillet";
  static inline const ZorString TopAutoFillet = "TopAutoFillet";
  static inline const ZorString TopSplineOperator = "TopSplineOperator";
  static inline const ZorString Top3DCorner = "Top3DCorner";
  static inline const ZorString TopConcatenateCrvOperator = "TopConcatenateCrvOperator";
  static inline const ZorString TopConcatenateSurOperator = "TopConcatenateSurOperator";
  // This text begins with the whole of the one before it, so ids have to be compared in full. A
  // test for the beginning TopConcatenateSurOperator would match both.
  static inline const ZorString TopConcatenateSurOperatorAdv = "TopConcatenateSurOperatorAdv";
  static inline const ZorString TopCrvToNurbsCrvOperator = "TopCrvToNurbsCrvOperator";
  static inline const ZorString TopEdgePropagation = "TopEdgePropagation";
  static inline const ZorString TopExtractEdge = "TopExtractEdge";
  static inline const ZorString TopExtractFace = "TopExtractFace";
  static inline const ZorString TopGeodesicLineOperator = "TopGeodesicLineOperator";
  static inline const ZorString TopHelixOperator = "TopHelixOperator";
  static inline const ZorString TopLineOperator = "TopLineOperator";
  static inline const ZorString TopPConicOperator = "TopPConicOperator";
  static inline const ZorString TopPlaneOperator = "TopPlaneOperator";
  static inline const ZorString TopPointOperator = "TopPointOperator";
  static inline const ZorString TopPolarExtremumOperator = "TopPolarExtremumOperator";
  static inline const ZorString TopSpiralOperator = "TopSpiralOperator";
  static inline const ZorString TopSurToNurbsSurOperator = "TopSurToNurbsSurOperator";
  static inline const ZorString ZorBorderDerivationCleaner = "ZorBorderDerivationCleaner";
  static inline const ZorString ZorShellOperatorPlus = "ZorShellOperatorPlus";
  static inline const ZorString ZorThickPlus = "ZorThickPlus";
  static inline const ZorString ZorThickSurfacePlus = "ZorThickSurfacePlus";
  static inline const ZorString HybridVariableOffset = "HybridVariableOffset";
  static inline const ZorString HVOConstraintsComputer = "HVOConstraintsComputer";
  static inline const ZorString HVOSplit = "HVOSplit";
  // A text's own Zor stays when the prefix is added: the loader is ZorLoadZorRegul, not
  // ZorLoadRegul.
  static inline const ZorString ZorRegul = "ZorRegul";
  static inline const ZorString DisconnectWireFromSetOfPlane = "DisconnectWireFromSetOfPlane";
  static inline const ZorString ProjectionWireWire = "ProjectionWireWire";
  static inline const ZorString CompensationOperator = "CompensationOperator";
  static inline const ZorString UnFoldedAeroOperator = "UnFoldedAeroOperator";
  static inline const ZorString DistanceBodyBody = "DistanceBodyBody";
  static inline const ZorString ZorTopFrFShellUnfold = "ZorTopFrFShellUnfold";
  static inline const ZorString ZorTopShellExpansion = "ZorTopShellExpansion";
  static inline const ZorString PickOperatorRecorder = "PickOperatorRecorder";
  static inline const ZorString ComputePointOnWire = "ComputePointOnWire";
  // A new entry needs a text that no other has, because two operators with the same text would
  // name the same loader.
  static inline const ZorString TopGeodesicPtPt = "TopGeodesicPtPt";
};
