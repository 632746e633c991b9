/*
 * Fills the tables of trace channels, switches and attribute identifiers, and two attribute keys,
 * while static objects are initialised. The objects are built from top to bottom: first the
 * library's declaration, then traces, switches and identifiers, and last the keys. The environment
 * is asked once, here, so an integer or yes/no switch keeps its value when a variable changes
 * later. Static initialisers in other source files have no fixed order relative to these, and may
 * still find zeros and null pointers.
 */
#include "Registration/ZorBrindleLoad.h"

#include "geometry/ZorIQelObject.h"

namespace {

// The debug flag is tested once for each channel, at load. When it is off the table holds null, so
// users must test the pointer before they write to it, and setting the flag later opens no
// channel.
ZorMathDebug* Trace(const char* iName, const char* iDescription) {
  return ZorMathDebug::_Debug ? ZorMathDebug::CreateChannel(iName, iDescription, 0, "STDERR", 1024) : nullptr;
}

int Integer(const char* iName) { return ZorMathDebug::_integerGetEnv(iName); }
const char* Text(const char* iName) { return ZorMathDebug::_stringGetEnv(iName); }

// Attributes whose class is not there yet have no creation function: readers of stored models pass over them.
ZorQelAttrId Attribute(const char* iName, const char* iApplication = "NoAppDef", ZorQelAttribute* (*iCreate)() = nullptr) {
  // One definition serves all identifiers made here. As a local static it is built on the first
  // call, before the table that asks for it is complete, and so is destroyed after that table.
  static ZorQelAttributeDef definition;
  ZorQelAttrId id;
  id.SecureInit(iName, iApplication, ZorQelAttribute::_UAID, 0, iCreate, 0, definition);
  return id;
}
// Differs from Attribute in the base class identifier and in the fourth argument, 1 instead of 0.
// It keeps a definition of its own, so the two kinds never share one.
ZorQelAttrId StreamedAttribute(const char* iName, const char* iApplication = "NoAppDef",
                               ZorQelAttribute* (*iCreate)() = nullptr) {
  static ZorQelAttributeDef definition;
  ZorQelAttrId id;
  id.SecureInit(iName, iApplication, ZorQelStreamAttribute::_UAID, 1, iCreate, 0, definition);
  return id;
}

}  // namespace

// The library's own number among those that declare themselves to the platform.
[[maybe_unused]] static const int declaredLibrary = ZorQelDeclareLibraryLoading(11);

// Designated initialisers must follow the order in which the struct declares its members; a new
// channel needs the same place in both.
const ZorTraceTable ZorTrace = {
    .ZorPOLYFRTR = Trace("ZorPOLYFRTR", "Autofillet polyline frontier"),
    .ZorAFCOUPLING = Trace("ZorAFCOUPLING", "View autofillet coupling"),
    .ZorAFSHOW = Trace("ZorAFSHOW", "Show autofillet zones"),
    .ZorAFCTRBODY = Trace("ZorAFCTRBODY", "View autofillet construction body"),
    .ZorAFSURFCREAT = Trace("ZorAFSURFCREAT", "Autofillet surface creation debug"),
    .ZorAFNOSEW = Trace("ZorAFNOSEW", "Autofillet surface creation debug"),
    .ZorADSHRFPOL = Trace("ZorADSHRFPOL", "Autodraft ref polyhedron debug"),
};

// What counts as on differs by entry. With "== 1" a value of 2 leaves the switch off, with "!= 0"
// it turns it on, and with "!= nullptr" even the text "0" does. Entries without a comparison pass
// on the number or text itself, and their users decide.
const ZorSwitchTable ZorSwitch = {
    .OnlyUnmolTriangles = Integer("OnlyUnmolTriangles") != 0,
    .ZorOffsetBorderDerivationCleanerExtrapol = Integer("ZorOffsetBorderDerivationCleanerExtrapol") == 1,
    .ZorOffsetBorderDerivationCleanerTASC = Integer("ZorOffsetBorderDerivationCleanerTASC") == 1,
    .ZorRegularisator = ZorGetEnv("ZorRegularisator") != nullptr,
    .ZorOffset_BorderDerivationCleaner = Integer("ZorOffset_BorderDerivationCleaner"),
    .ZorVariableOffset_MultiConstantG1Allowed = Integer("ZorVariableOffset_MultiConstantG1Allowed"),
    .ZorHybridVariableOffset_DisplaySetProgress = Integer("ZorHybridVariableOffset_DisplaySetProgress"),
    .ZorVariableOffset_G1ConstraintDeactivateForVariableArea = Integer("ZorVariableOffset_G1ConstraintDeactivateForVariableArea"),
    .RegulDebug = Text("RegulDebug") != nullptr,
    .LocalRegul = Text("LocalRegul") != nullptr,
    .UnFoldedAero_VectorsExtremitiesReport = Integer("UnFoldedAero_VectorsExtremitiesReport") == 1,
    .ZorTopCompensationUnActivate = Text("ZorTopCompensationUnActivate"),
    .ForceQuickComputation = Text("ForceQuickComputation"),
    .ForceUnQuickComputation = Text("ForceUnQuickComputation"),
    .UnFoldedAero_ForceQualityImprovement = Integer("UnFoldedAero_ForceQualityImprovement") == 1,
    .UnFoldedAero_DesactivateQualityImprovement = Integer("UnFoldedAero_DesactivateQualityImprovement") == 1,
    .UnFoldedAero_QualityImprovementMarching = Integer("UnFoldedAero_QualityImprovementMarching") == 1,
    .UnFoldedAero_QualityImprovementNewInterpolation = Integer("UnFoldedAero_QualityImprovementNewInterpolation") == 1,
    .UnFoldedAero_QualityImprovementSamplingWireOrientation =
        Integer("UnFoldedAero_QualityImprovementSamplingWireOrientation") == 1,
    .UnFoldedAero_ForceBestPreciseMode = Integer("UnFoldedAero_ForceBestPreciseMode") == 1,
    .UnFoldedAeroNewClosestPrj = Text("UnFoldedAeroNewClosestPrj"),
    .DebugGeodesicPtPtOp = Integer("DebugGeodesicPtPtOp") != 0,
};

// The entries with a creation function are the streamed ones; the others leave it null.
const ZorAttributeIdTable ZorAttributeId = {
    .ZorFaceAutoBaseAttr = Attribute("ZorFaceAutoBaseAttr"),
    .ZorVLXAutoBaseCheckData = StreamedAttribute("ZorVLXAutoBaseCheckData", "NoAppDef", ZorCreateAutoBaseCheckData),
    .ZorAutoDraftVertexAttribute = Attribute("ZorAutoDraftVertexAttribute"),
    .ZorEdgeAutoDraftAttr = Attribute("ZorEdgeAutoDraftAttr"),
    .ZorhvoDebugValueAttr = StreamedAttribute("ZorhvoDebugValueAttr", "NoAppDef", ZorCreateHvoDebugValueAttr),
    .ZorhvoLinkCellAttr = Attribute("ZorhvoLinkCellAttr"),
    .ZorWyb_ArrayAttribute = StreamedAttribute("ZorWyb_ArrayAttribute", "ZorWYBArray", ZorCreateWybArrayAttribute),
    .ZorUnFoldedAeroTwistedZoneAttr =
        StreamedAttribute("ZorUnFoldedAeroTwistedZoneAttr", "ZorUnFoldedAeroTwistedZone", ZorCreateUnFoldedAeroTwistedZoneAttr),
    .ZorWallThicknessEdgeAttribute = Attribute("ZorWallThicknessEdgeAttribute"),
    .ZorWallThicknessFaceAttribute = Attribute("ZorWallThicknessFaceAttribute"),
    .ZorWallThicknessVertexAttribute = Attribute("ZorWallThicknessVertexAttribute"),
};

// Set at run time, so neither key can serve as a case label or template argument.
const int ZorCurveConversionKey = ZorGiveUniqueAttributeKey();
const int ZorSurfaceConversionKey = ZorGiveUniqueAttributeKey();
