/*
 * Supplies constants that join a number, a message key and the name of a text catalogue, for code
 * that raises errors. Handing one to ZorRaise converts it to a ZorRaisedError at the call, which
 * notes the caller's place; ZorRaise then builds the error from the three values. The constant
 * does not choose the class of the error, the template argument does. All of them are fixed at
 * compile time, so they can be used at any moment, even before main.
 */
#pragma once

#include "system/ZorError.h"

// All errors that the two libraries raise by name, in the order of their numbers. Keys end with their number from 5000 on;
// callers test numbers and keys, so neither changes.
namespace ZorErrors {
// clang-format off
inline constexpr ZorNamedError QelNull{0, "QelNull"};
// Number 0 is shared by several entries, so only the key tells them apart: TopOpInNull and
// TopOpInterrupted both carry 0.
inline constexpr ZorNamedError TopOpInNull{0, "TopOpInNull"};
inline constexpr ZorNamedError TopOpInPtNotLyingOnWire{0, "TopOpInPtNotLyingOnWire"};
inline constexpr ZorNamedError TopOpInTooCloseLimits{0, "TopOpInTooCloseLimits"};
inline constexpr ZorNamedError TopOpInterrupted{0, "TopOpInterrupted"};
// From here up to 51 the key does not show the number, so the two must travel together. An error
// built from the key TopOpInInvalidOperator alone would get 0 instead of 5.
inline constexpr ZorNamedError TopOpInInvalidOperator{5, "TopOpInInvalidOperator"};
inline constexpr ZorNamedError TopOpInNonManifold{6, "TopOpInNonManifold"};
// With two values given, Catalog keeps its default, ZorTopologicalOperators. In returns a copy
// that names another catalogue and leaves the constant as it is.
inline constexpr ZorNamedError TopOpInInvalidDimension{7, "TopOpInInvalidDimension"};
inline constexpr ZorNamedError TopOpInNonConnectedBody{12, "TopOpInNonConnectedBody"};
// A plain ZorRaise of this entry makes a ZorTopOpInError, the default, whatever the key says.
// ZorRaise<ZorTopOpIntError> makes the other class, with the same number and key.
inline constexpr ZorNamedError TopOpIntNotImplemented{14, "TopOpIntNotImplemented"};
inline constexpr ZorNamedError TopOpIntBadTopology{15, "TopOpIntBadTopology"};
inline constexpr ZorNamedError TopOpInNbPoints{17, "TopOpInNbPoints"};
inline constexpr ZorNamedError TopOpInImposition{18, "TopOpInImposition"};
// 18 also belongs to TopOpInImposition. Code that receives 18 has to compare the key, or the class
// if the raisers keep the two apart. The same holds for 19 and 23, which also stand twice.
inline constexpr ZorNamedError TopOpIntAllTopo{18, "TopOpIntAllTopo"};
inline constexpr ZorNamedError TopOpInTangency{19, "TopOpInTangency"};
inline constexpr ZorNamedError TopOpIntAllGeo{19, "TopOpIntAllGeo"};
inline constexpr ZorNamedError TopOpInLinearCurve{21, "TopOpInLinearCurve"};
inline constexpr ZorNamedError TopOpIn3DCurve{22, "TopOpIn3DCurve"};
inline constexpr ZorNamedError TopOpInInvalidBodySize{23, "TopOpInInvalidBodySize"};
inline constexpr ZorNamedError TopOpIntRibbonInternalError{23, "TopOpIntRibbonInternalError"};
inline constexpr ZorNamedError TopOpInNotLyingOn{35, "TopOpInNotLyingOn"};
inline constexpr ZorNamedError TopOpInPtNotLyingOnShell{37, "TopOpInPtNotLyingOnShell"};
inline constexpr ZorNamedError TopOpInTooSmallLength{38, "TopOpInTooSmallLength"};
inline constexpr ZorNamedError TopOpIntInvalidInput{51, "TopOpIntInvalidInput"};
// The number is written twice, as a value and at the end of the key, and nothing compares the two
// at compile time. If they differed, an error built from the key alone would carry another number
// than one raised through ZorRaise.
inline constexpr ZorNamedError TopOpInNotPlanar_ERR_5001{5001, "TopOpInNotPlanar_ERR_5001"};
inline constexpr ZorNamedError TopOpInMultiSurfaces_ERR_5002{5002, "TopOpInMultiSurfaces_ERR_5002"};
inline constexpr ZorNamedError TopOpInNonWireBody_ERR_5009{5009, "TopOpInNonWireBody_ERR_5009"};
inline constexpr ZorNamedError TopOpInNotShell_ERR_5016{5016, "TopOpInNotShell_ERR_5016"};
inline constexpr ZorNamedError TopOpInProjection_ERR_5022{5022, "TopOpInProjection_ERR_5022"};
inline constexpr ZorNamedError TopOpInLineIdenticalPoints_ERR_6001{6001, "TopOpInLineIdenticalPoints_ERR_6001"};
inline constexpr ZorNamedError TopOpInLineMultipleSolution_ERR_6002{6002, "TopOpInLineMultipleSolution_ERR_6002"};
inline constexpr ZorNamedError TopOpInLineOnSupport_ERR_6003{6003, "TopOpInLineOnSupport_ERR_6003"};
inline constexpr ZorNamedError TopOpInLineOnSupportDirection_ERR_6004{6004, "TopOpInLineOnSupportDirection_ERR_6004"};
inline constexpr ZorNamedError TopOpInLineTooSmallLength_ERR_6005{6005, "TopOpInLineTooSmallLength_ERR_6005"};
inline constexpr ZorNamedError TopOpInLineNormalTwoPoints_ERR_6006{6006, "TopOpInLineNormalTwoPoints_ERR_6006"};
inline constexpr ZorNamedError TopOpInLinePtDirTooCloseLimits_ERR_6007{6007, "TopOpInLinePtDirTooCloseLimits_ERR_6007"};
inline constexpr ZorNamedError TopOpInLineGeodesicPtDir_ERR_6008{6008, "TopOpInLineGeodesicPtDir_ERR_6008"};
// This key ends in _6124 without the ERR part, as do those of 6129 and 8151. A search for _ERR_
// would miss these three, while the trailing digits still give the number.
inline constexpr ZorNamedError TopOpInAutoFilletLowCurvatureGenerated_6124{6124, "TopOpInAutoFilletLowCurvatureGenerated_6124"};
inline constexpr ZorNamedError TopOpInAutoFilletLivingDeadEdge_6129{6129, "TopOpInAutoFilletLivingDeadEdge_6129"};
inline constexpr ZorNamedError TopOpInHelixInvalidOriginOnAxis_ERR_6200{6200, "TopOpInHelixInvalidOriginOnAxis_ERR_6200"};
inline constexpr ZorNamedError TopOpInHelixInvalidTaperAngle_ERR_6201{6201, "TopOpInHelixInvalidTaperAngle_ERR_6201"};
inline constexpr ZorNamedError TopOpInHelixInvalidAngles_ERR_6202{6202, "TopOpInHelixInvalidAngles_ERR_6202"};
inline constexpr ZorNamedError TopOpInHelixInvalidGuide_ERR_6203{6203, "TopOpInHelixInvalidGuide_ERR_6203"};
inline constexpr ZorNamedError TopOpInHelixInvalidOrigin_ERR_6204{6204, "TopOpInHelixInvalidOrigin_ERR_6204"};
inline constexpr ZorNamedError TopOpInHelixAxisProfileNotCoplanar_ERR_6205{6205, "TopOpInHelixAxisProfileNotCoplanar_ERR_6205"};
inline constexpr ZorNamedError TopOpInHelixAxisOriginOutOfProfile_ERR_6206{6206, "TopOpInHelixAxisOriginOutOfProfile_ERR_6206"};
inline constexpr ZorNamedError TopOpInC2ConcatenateInvalidCurve_ERR_6350{6350, "TopOpInC2ConcatenateInvalidCurve_ERR_6350"};
inline constexpr ZorNamedError TopOpInConicInvalidConicDefinition_ERR_6400{6400, "TopOpInConicInvalidConicDefinition_ERR_6400"};
inline constexpr ZorNamedError TopOpInConicTopologicalConstructionFailed_ERR_6401{6401, "TopOpInConicTopologicalConstructionFailed_ERR_6401"};
// Differs from the entry before it in the last digit only, so a key has to be compared to its end.
inline constexpr ZorNamedError TopOpInConicTopologicalConstructionFailed_ERR_6402{6402, "TopOpInConicTopologicalConstructionFailed_ERR_6402"};
inline constexpr ZorNamedError TopOpInPolarExtremumDirPerpendicularToPlane_ERR_6651{6651, "TopOpInPolarExtremumDirPerpendicularToPlane_ERR_6651"};
// The one TopOpInt entry among the 6000 numbers; its neighbours 6701 to 6704 are TopOpIn entries.
// A range of numbers therefore does not tell the two families apart.
inline constexpr ZorNamedError TopOpIntSpiralInternalError_ERR_6700{6700, "TopOpIntSpiralInternalError_ERR_6700"};
inline constexpr ZorNamedError TopOpInSpiralInvalidOriginNotInPlane_ERR_6701{6701, "TopOpInSpiralInvalidOriginNotInPlane_ERR_6701"};
inline constexpr ZorNamedError TopOpInSpiralTooSmallAxis_ERR_6702{6702, "TopOpInSpiralTooSmallAxis_ERR_6702"};
inline constexpr ZorNamedError TopOpInSpiralInvalidAxisNotInPlane_ERR_6703{6703, "TopOpInSpiralInvalidAxisNotInPlane_ERR_6703"};
inline constexpr ZorNamedError TopOpInSpiralNullInputBody_ERR_6704{6704, "TopOpInSpiralNullInputBody_ERR_6704"};
inline constexpr ZorNamedError TopOpInSplineInvalidTangentNotInTangentPlane_ERR_6750{6750, "TopOpInSplineInvalidTangentNotInTangentPlane_ERR_6750"};
inline constexpr ZorNamedError TopOpInSplineInvalidConfusedBodies_ERR_6751{6751, "TopOpInSplineInvalidConfusedBodies_ERR_6751"};
inline constexpr ZorNamedError TopOpInSplineInvalidConfusedBodies_ERR_6752{6752, "TopOpInSplineInvalidConfusedBodies_ERR_6752"};
inline constexpr ZorNamedError TopOpInCircleVertexNotOnSameSupport_ERR_6774{6774, "TopOpInCircleVertexNotOnSameSupport_ERR_6774"};
inline constexpr ZorNamedError TopOpInSplineInvalidAngleReference_ERR_6775{6775, "TopOpInSplineInvalidAngleReference_ERR_6775"};
inline constexpr ZorNamedError TopOpInCircleTooLargeAngle_ERR_6776{6776, "TopOpInCircleTooLargeAngle_ERR_6776"};
inline constexpr ZorNamedError TopOpInCircleOutOfSupport_ERR_6777{6777, "TopOpInCircleOutOfSupport_ERR_6777"};
inline constexpr ZorNamedError TopOpInCircleRadiusTooShort_ERR_6778{6778, "TopOpInCircleRadiusTooShort_ERR_6778"};
inline constexpr ZorNamedError TopOpInRotationAxisNotParallel_ERR_6821{6821, "TopOpInRotationAxisNotParallel_ERR_6821"};
inline constexpr ZorNamedError TopOpInBasicBodyPlanar_ERR_6822{6822, "TopOpInBasicBodyPlanar_ERR_6822"};
inline constexpr ZorNamedError TopOpInBasicBodyPlanar_ERR_6823{6823, "TopOpInBasicBodyPlanar_ERR_6823"};
inline constexpr ZorNamedError TopOpInBasicBodyPlanar_ERR_6824{6824, "TopOpInBasicBodyPlanar_ERR_6824"};
inline constexpr ZorNamedError TopOpInBasicBodyPlanar_ERR_6825{6825, "TopOpInBasicBodyPlanar_ERR_6825"};
// The number before this one, 6826, is not in the table. Code that walks from 6822 to 6828 would
// meet a number without an entry.
inline constexpr ZorNamedError TopOpInBasicBodyPlanar_ERR_6827{6827, "TopOpInBasicBodyPlanar_ERR_6827"};
inline constexpr ZorNamedError TopOpInBasicBodyPlanar_ERR_6828{6828, "TopOpInBasicBodyPlanar_ERR_6828"};
// Shares its wording with the entry numbered 37 but is an error of its own: a test for 37 does not
// catch 7042, and the keys differ by the ending.
inline constexpr ZorNamedError TopOpInPtNotLyingOnShell_ERR_7042{7042, "TopOpInPtNotLyingOnShell_ERR_7042"};
inline constexpr ZorNamedError TopOpInLineGeodesicPtPt_ERR_7100{7100, "TopOpInLineGeodesicPtPt_ERR_7100"};
inline constexpr ZorNamedError TopOpInGeodesicPtPt_ERR_7115{7115, "TopOpInGeodesicPtPt_ERR_7115"};
inline constexpr ZorNamedError TopOpIntRefFaceNeeded_ERR_8000{8000, "TopOpIntRefFaceNeeded_ERR_8000"};
inline constexpr ZorNamedError TopOpIntInitialEdgeNotOnBorder_ERR_8001{8001, "TopOpIntInitialEdgeNotOnBorder_ERR_8001"};
inline constexpr ZorNamedError TopOpIntInvalidTolerance_ERR_8002{8002, "TopOpIntInvalidTolerance_ERR_8002"};
inline constexpr ZorNamedError TopOpInAutoFilletNonManifold_ERR_8061{8061, "TopOpInAutoFilletNonManifold_ERR_8061"};
inline constexpr ZorNamedError TopOpInAutoFilletComputeAdjacent_ERR_8062{8062, "TopOpInAutoFilletComputeAdjacent_ERR_8062"};
// Entries stand by number and not by subject: the AutoFillet ones are at 6124, 6129, 8061, 8062
// and here. A new entry goes where its number belongs, which also makes a number already taken
// easy to see.
inline constexpr ZorNamedError TopOpInAutoFilletSharpEdgeGenerated_8151{8151, "TopOpInAutoFilletSharpEdgeGenerated_8151"};
// clang-format on
}  // namespace ZorErrors
