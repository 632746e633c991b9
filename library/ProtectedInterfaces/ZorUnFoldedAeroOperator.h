#pragma once

#include "ZorUnFoldedAeroDataTransfo.h"
#include "ZorUnFoldedListOfSets.h"
#include "topology/ZorTopData.h"

class ZorUnFoldedAeroWireMapping;
class ZorWoundWire;

// Only the first and the third are answered: supports go on where they are too short, and quick sections that aren't exact give
// way to the others, without the caller.
enum RC_MapPoint : int { RC_MapPointOK = 0, RC_MapPointRetry = 1, RC_MapPointKO = 2, RC_MapPointQuickKO = 3 };

// Carries bodies from one state of a skin to the other. ZorTopUnFoldedAeroOperator is the operator around it.
class ZorBrindleAPI ZorUnFoldedAeroOperator {
 public:
  enum SensReport : int { Undefined = 0, FoldedToFlat = 1, FlatToFolded = 2 };

  ZorUnFoldedAeroOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ZorUnFoldedAeroOperator(const ZorUnFoldedAeroOperator&) = delete;
  ZorUnFoldedAeroOperator& operator=(const ZorUnFoldedAeroOperator&) = delete;

  void SetBuildParams(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  void SetProjectDistance(double iDistance) { _ProjectDistance = iDistance; }  // how far bodies may lie off the skin; -1: any
  // The body lies on the skin already. Places that belong together are then left on the wire and its image; below the level of
  // iterations they are points in space on their edges, if these have one image each.
  long ActivateMapping(unsigned char iMode = 1);
  void SetInitPoint(ZorBody* iOnWire, ZorBody* iOnSpine);  // chooses between several feet on the spine
  // Which side is flat, and sheared when the data have a compensation: FP, or on the way back FD.
  void SetSensOfMap(SensReport iSens) { _Sens = iSens; }
  // Points slide along the flat reference curve by their distance from it times the tangent of the angle, as if sections were
  // turned by it; or times its sine.
  void SetSlideBySine(unsigned char iMode) { _SlidesBySine = iMode != 0; }
  // Sections that are lines or arcs are measured by their formula, the others point by point as without it.
  void SetQIntersection(unsigned char iMode) { _QIntersection = iMode; }
  void GetQIntersection(unsigned char& oMode) const { oMode = _QIntersection; }
  // Kept for who asks: there is but one solution.
  void SetComputeExplicitSolution(unsigned char iMode) { _ComputeExplicitSolution = iMode; }
  void GetComputeExplicitSolution(unsigned char& oMode) const { oMode = _ComputeExplicitSolution; }
  long ActivateTopoMap() { return S_OK; }  // makes no difference
  // Makes none either: the data's compensation counts. E_FAIL without a body.
  long SetCompensationParams(ZorBody* iBody, const ZorRawColldouble&, const ZorRawColldouble&) { return iBody ? S_OK : E_FAIL; }

  // A body of one point or wire. 0, or E_FAIL without result. Raises "TopOpInUnFoldedAero_ERR_6910" when the body doesn't lie
  // over the skin. What runs on edges of the start shell gets on those of the target shell; both may be null. The data learn
  // which points of a wire belong to which ones of the spine.
  int MAPBody(ZorBody* iBody, ZorBody*& oResult, ZorUnFoldedAeroDataTransfo& ioData, ZorBody* iShellStart = nullptr,
              ZorBody* iShellTarget = nullptr);
  // Raises "TopOpInUnFoldedAero_ERR_6911" when the image of an edge runs back on itself.
  // The steps of it, for what lies on the skin, without compensation. 1 with a result, 0 without; wires 0 or E_FAIL. The first
  // one for wires makes do with a fixed number of points, the second one adds points until the image is exact.
  int MAPPointBody(ZorBody* iPoint, ZorBody*& oResult, ZorUnFoldedAeroDataTransfo& ioData, ZorBody* iShellStart,
                   ZorBody* iShellTarget);
  long MAPWireBodyNew(ZorBody* iWire, ZorBody*& oResult, ZorUnFoldedAeroDataTransfo& ioData, unsigned char, ZorBody* iShellStart,
                      ZorBody* iShellTarget);
  long MAPWireVq2(ZorBody* iWire, ZorBody*& oResult, ZorUnFoldedAeroDataTransfo& ioData, unsigned char, ZorBody* iShellStart,
                  ZorBody* iShellTarget);

  // The steps of the second one, with what is known of the wire's edges. 0, or E_FAIL when something isn't there.

  // Carries the points of an edge and adds others, to the sets of the edge too, until a smooth curve through the images is exact.
  // The curve is that under the edge. Feet on the spine (parameter, edge), if given, tell where to look for them, and become
  // those of all points. With one mapping vector of each state in their sets, these count, and there will be some for each point.
  long MAPSetOfPointVq2(int iEdge, ZorCurve* iCurve, ZorMathSetOfPointsND* ioFeet, ZorUnFoldedListOfSets& ioLists,
                        ZorUnFoldedAeroDataTransfo& ioData) const;
  // One point (parameter, edge) between those of the edge, and its foot. New vectors are the caller's. What has no image was no
  // failure once.
  long MAPPointVq2(int iEdge, const double* iPoint, ZorCurve* iCurve, double* oFoot, double* oImage, ZorMathVector*& oFlatVector,
                   ZorMathVector*& oFoldedVector, ZorUnFoldedListOfSets& iLists, ZorUnFoldedAeroDataTransfo& ioData) const;
  // The data's mapping vectors, brought to a point body.
  long InitializeMAPVectorVq2(ZorUnFoldedAeroDataTransfo& ioData, ZorBody* iPoint, ZorMathVector& oFlat, ZorMathVector& oFolded,
                              ZorTopData* iTopData) const;
  // New ones from sets that hold one each. Without them the mode is off.
  static long InitMAPVectorsVq2(unsigned char& ioVectorMode, ZorMathVector*& oFlat, ZorMathVector*& oFolded,
                                const ZorMathSetOfPointsND* iFlatVectors, const ZorMathSetOfPointsND* iFoldedVectors);
  // Gives points the tangents at their ends, then takes the two points next to each end out of all three sets.
  long EvalExtrimitiesFirstDerivVq2(ZorMathSetOfPointsND& ioFirst, ZorMathSetOfPointsND& ioSecond,
                                    ZorMathSetOfPointsNDTwoTangents& ioPoints, ZorMathSetOfPointsND&,
                                    ZorMathSetOfPointsND&) const;
  // For each joint of the wire, also where it closes, 1 when it is smooth there; and their number plus one.
  static void InputWireAnalysisVq2(const ZorWire* iWire, ZorRawCollint& oTangentJunctions, int& oCount);
  // Joins the images of neighbouring edges half-way between their ends, once with a common tangent where the wire is smooth.
  // Tells which ones are shorter than the resolution.
  void C0C1OuputWireVq2(int iCount, int iNbEdges, const ZorRawCollint& iTangentJunctions,
                        const ZorListPtr<ZorMathSetOfPointsND>& ioFlatSets, ZorRawCollint& oDegenerated) const;
  // After ActivateMapping: leaves the places (parameter, edge, 0) that belong together on the last wire and its image.
  long StickMappingVq2(ZorBody* iResult, int iNbEdges, const ZorUnFoldedListOfSets& iLists,
                       const ZorUnFoldedAeroDataTransfo& iData) const;
  static void CleanVq2(ZorUnFoldedListOfSets& ioLists);
  // They do nothing but tell whether the engine is ready.
  long MAPCurveVq2(ZorCurve* iFirst, ZorCurve*, ZorUnFoldedAeroDataTransfo&, unsigned char) const {
    return iFirst ? SamplingVq2() : E_FAIL;
  }
  long SamplingVq2() const { return IsReady() ? S_OK : E_FAIL; }
  long FindEquivalentPointsOnSpineVq2() const { return SamplingVq2(); }

  // For the image of an edge of the wire (from 1), with points of it in their order: when the edge runs along the start shell's,
  // the part of an edge of the target shell that lies there. The orientation turns with it. E_FAIL when there is none.
  long FindEquivalentCellBetweenTwoShell(ZorCell*& ioCell, const int& iEdge, const ZorMathSetOfPointsNDTwoTangents* iPoints,
                                         short& ioOrientation, const ZorUnFoldedAeroDataTransfo& iData, ZorBody* iWire,
                                         ZorBody* iShellStart, ZorBody* iShellTarget) const;

  // Three coordinates each.
  static RC_MapPoint MAPPoint(const double* iPoint, double* oPoint, const ZorUnFoldedAeroDataTransfo& iData);
  // With the point's foot on the folded spine, when it is known; the record stays the caller's. The vectors, when both are there,
  // tell which sides of the reference curves belong together, and are brought to the point.
  RC_MapPoint MAPPoint(const double* iPoint, double* oPoint, ZorUnFoldedVertex*& iFoot, ZorUnFoldedAeroDataTransfo& ioData,
                       ZorMathVector*& ioFlatVector, ZorMathVector*& ioFoldedVector) const;
  // Points of a curve, by their parameters. Their feet on the spine (parameter, edge) may be given. What can't be carried is left
  // out.
  long MAPPointS(const ZorMathSetOfPointsND& iPoints, ZorCurve* iCurve, const ZorMathSetOfPointsND* iFeet,
                 ZorMathSetOfPointsNDTwoTangents& ioImages, ZorUnFoldedAeroDataTransfo& ioData, ZorMathVector*& ioFlatVector,
                 ZorMathVector*& ioFoldedVector) const;
  // A point past an end of the spine.
  long MAPPointFromCi_FD(const double* iPoint, double* oPoint, ZorUnFoldedAeroDataTransfo& ioData, ZorMathVector*& ioFlatVector,
                         ZorMathVector*& ioFoldedVector) const;

  // The part of the last wire over which the spine runs; maybe the wire itself. It is the caller's from now on.
  void GetRelimitedWire(ZorBody*& oWire);
  unsigned char IsTwisted() const { return _IsTwisted; }  // the last image runs back on itself

  // The derivative at the first of three points of a curve. 1 when the parameters are all the same.
  static int EvalOneSidedTangent(const ZorMathPoint& iP0, const ZorMathPoint& iP1, const ZorMathPoint& iP2, double iT0,
                                 double iT1, double iT2, ZorMathVector& oTangent);

 private:
  struct Shells {
    ZorBody *Start, *Target;
  };
  ZorBody* MapCompensated(ZorBody* iBody, ZorUnFoldedAeroDataTransfo& ioData, const Shells& iShells);
  ZorBody* Map(ZorBody* iBody, ZorUnFoldedAeroDataTransfo& ioData, const Shells& iShells);
  ZorBody* MapPointBody(ZorBody* iBody, const ZorSkinMapping& iMapping, const Shells& iShells) const;
  ZorBody* MapWireBody(ZorBody* iBody, ZorUnFoldedAeroDataTransfo& ioData, const Shells& iShells, bool iAddsPoints);
  ZorTemporary<ZorBody> PutOnSkin(ZorBody* iBody, ZorBody* iSkin) const;
  const ZorSkinMapping* GetMapping(ZorUnFoldedAeroDataTransfo& ioData) const;
  bool IsReady() const { return _Factory && _TopData.GetJournal(); }
  void ForgetWire();
  void KeepRelimitedWire(ZorTemporary<ZorBody> iBody);
  bool HasReached(int iLevel) const;
  void CheckVectors(const ZorBody* iBody, ZorUnFoldedAeroDataTransfo& ioData) const;
  bool FollowsSpine(const ZorUnFoldedAeroDataTransfo& iData) const;
  int ChooseSampling(const ZorSkinMapping& iMapping) const;
  ZorBody* FindPartOverSpine(ZorBody* iWire, ZorUnFoldedAeroDataTransfo& ioData, bool iAddsPoints);
  bool CarryEdge(int iEdge, ZorCurve* iCurve, ZorMathSetOfPointsND* ioFeet, const ZorWoundWire* iWound, bool iAddsPoints,
                 ZorUnFoldedListOfSets& ioLists, ZorUnFoldedAeroDataTransfo& ioData) const;
  bool CarryEdges(const ZorUnFoldedAeroWireMapping& iWire, const ZorListPtr<ZorMathSetOfPointsND>& ioFeet,
                  const ZorWoundWire* iWound, bool iAddsPoints, ZorUnFoldedListOfSets& ioLists,
                  ZorUnFoldedAeroDataTransfo& ioData) const;
  void JoinEdges(int iCount, int iNbEdges, const ZorRawCollint& iTangentJunctions,
                 const ZorListPtr<ZorMathSetOfPointsND>& ioFlatSets, ZorRawCollint& oDegenerated, bool iHasTangents) const;

  ZorHandle<ZorGeoFactory> _Factory;
  ZorTopData _TopData;
  double _ProjectDistance = -1;
  SensReport _Sens = Undefined;
  bool _IsOnSupport = false, _SlidesBySine = false, _IsTwisted = false;
  unsigned char _QIntersection = 0, _ComputeExplicitSolution = 0;
  ZorHandle<ZorBody> _InitPoints[2], _RelimitedWire;
  ZorTemporary<ZorBody> _OwnRelimitedWire;  // when it was made here
};
