#pragma once

#include "TopologyTools/ZorMeasuredWire.h"
#include "build/ZorTopTangentCurveOperator.h"

// Where a tangent line touches one of its inputs.
struct ZorLineContact {
  ZorMathPoint Point;
  ZorMathDirection Tangent;  // of the wire, in its sense
  ZorMathVector Curvature;   // towards the centre; zero on a straight part
  ZorEdge* Edge = nullptr;   // null on a point
  double Position = 0;       // length along the wire
};

// The parameter lies on the edge curve.
ZorLineContact ZorGetLineContact(const ZorMeasuredWire& iWire, const ZorMeasuredWire::Piece& iPiece, const ZorCrvParam& iParam);

// A line that touches both inputs, on its way from the first to the second.
struct ZorTopLineSolution {
  ZorLineContact Contacts[2];
  ZorTopTangentCurveData Data;
  // The same line, found once more: each passes through the other's contacts, and on a wire these lie together along it.
  bool IsSameSolution(const ZorTopLineSolution& iOther, const ZorMeasuredWire* const (&iWires)[2], double iResolution) const;
};
// Of equal solutions the first stays.
void ZorRemoveRedundantLines(std::vector<ZorTopLineSolution>& ioSolutions, const ZorMeasuredWire* const (&iWires)[2],
                             double iResolution);

// The planar support of tangent lines.
struct ZorLineSupport {
  ZorPlane* Plane;
  ZorMathDirection Normal;  // of the shell
};
ZorLineSupport ZorGetLineSupport(ZorBody* iShell);

// To which side the wire bends from the line: +1 towards normal x line. Raises "TopOpInLineMultipleSolution_ERR_6002" for
// neither.
short ZorGetCurvatureSide(const ZorMathVector& iCurvature, const ZorMathDirection& iNormal, const ZorMathDirection& iLine);
// Whether the line runs with the wire. Raises the same error when it stands across.
short ZorGetTangentSide(const ZorLineContact& iContact, const ZorMathDirection& iLine);

// Bodies with their journals: cells created from the origins, ends marked, inputs copied.
struct ZorLineResults {
  std::vector<ZorBody*> Bodies;
  std::vector<ZorQelJournalList*> Journals;
};
ZorLineResults ZorBuildTangentLines(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorLineSupport& iSupport, int iLineMode,
                                    const std::vector<ZorTopLineSolution>& iSolutions, const ZorListPtr<ZorBody>& iInputs,
                                    ZorVertex* iFirstOrigin);
