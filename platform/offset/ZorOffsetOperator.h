#pragma once

#include <array>
#include <functional>
#include <unordered_map>
#include <vector>

#include "topology/ZorTopOperator.h"

struct Creation;
struct FaceMoves;
struct MovedFacesResult;

// What the offset operators share: a value for each face and side, and the faces to blame. `Run` answers 1 for success. What
// can't be offset is an input error, after which those faces can be asked for.
class ZorPlatformAPI ZorOffsetOperator : public ZorTopOperator {
 public:
  ~ZorOffsetOperator() override;

  // Kept for who asks: what has no exact form is fitted within the resolution.
  void SetApproxOffsetMode(short iMode, short iPostProcessing) { _Approximation = {iMode, iPostProcessing}; }
  void SetToleranceForApproxC1(double iTolerance) { _ApproximationTolerances[0] = iTolerance; }
  void SetToleranceForApproxC2(double iTolerance) { _ApproximationTolerances[1] = iTolerance; }
  // Round faces that bend more than the offset allows vanish on the way: then they are refused instead.
  void SetRoundingsRequired(bool iAreRequired) { _NeedsRoundings = iAreRequired; }
  // After such a refusal: how far the sharp corners that would be there without them lie from these faces.
  double GetDeviationOfCorners() const;
  // After a failure: the longest way that the refused faces of a side had before them.
  double GetRefusedWay(short iSide = 0) const;

 protected:
  ZorOffsetOperator(ZorBody* iBody, ZorTopData* iTopData, const std::array<double, 2>& iValues);
  void CheckInput(int iLowDimension, int iHighDimension);  // also forgets what an earlier run refused

  // Positive values lead out of the matter of a solid, along the normals of a skin. Those of a face replace the common ones.
  void SetValues(const ZorListPtr<ZorFace>& iFaces, const std::array<double, 2>& iValues);
  using FaceValue = std::function<double(const ZorFace*)>;
  FaceValue GetValues(int iSide) const;
  // Without some faces of a solid: their neighbours close over them first. Or raises.
  // A trial gives up soon. Round the ridges given a ball rolls, where that is possible.
  MovedFacesResult MoveBody(int iSide, const FaceValue& iValue, const ZorListPtr<ZorFace>& iRemovedFaces = {},
                            ZorBody* iOtherBody = nullptr, bool iIsTrial = false, const ZorListPtr<ZorEdge>& iRolled = {});
  // The reason is told where the faces named don't move.
  [[noreturn]] void Refuse(int iSide, const ZorListPtr<ZorFace>& iFaces, int iNumber, const ZorListPtr<ZorFace>& iHindered = {},
                           const char* iReason = "");
  // The second side is tried even when the first one is refused, so that the error names the faces of both.
  void MoveBothSides(const std::function<void(int)>& iMove);

  // With the faces that continue them smoothly.
  ZorListPtr<ZorFace> SpreadOverSmoothEdges(const ZorListPtr<ZorFace>& iFaces) const;

  // Where they are required, refuses the roundings that don't take the way of their side, those of all sides at once. The faces
  // left out may vanish.
  struct SideToCheck {
    int Side;
    FaceValue Value;
    ZorListPtr<ZorFace> LeftOut;
  };
  void CheckRoundings(const std::vector<SideToCheck>& iSides);

  // What faces, edges and vertices of the body have become.
  std::vector<Creation> CollectCreations(const MovedFacesResult& iMoved, int iInfo, const ZorBody* iOtherBody = nullptr) const;
  // Reports the faces of the body that nothing has come from.
  void ReportGoneFaces(const ZorQelJournalList& iMade) const;

  // Faces to blame on a side. Those with a number could be helped by other surfaces: 1 bent more than the offset allows, 2
  // pointed.
  void GetRefused(int iSide, ZorListPtr<ZorFace>& oFaces) const;
  void GetRegularisable(int iSide, ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers) const;

  ZorHandle<ZorBody> _Body;
  std::array<double, 2> _CommonValues;
  bool _Propagates = true;  // a face's own values hold for what continues it smoothly

  struct Refusal {
    ZorListPtr<ZorFace> Faces;  // that the attempt failed on
    int Number = 0;
    ZorListPtr<ZorFace> Named;  // to the caller
    const char* Reason = "";
  };
  std::array<Refusal, 2> _Refused;

 private:
  // Round faces that continue others smoothly but bend more than their way allows: they would vanish on it.
  ZorListPtr<ZorFace> FindTightRoundings(const FaceValue& iValue) const;
  // Faces of a skin that have passed their centres and turned inside out.
  ZorListPtr<ZorFace> FindTurnedFaces(const ZorBody* iSkin, const FaceValue& iValue, const MovedFacesResult& iMoved) const;
  [[noreturn]] void RaiseRefusal(const ZorListPtr<ZorFace>& iFaces) const;

  bool _NeedsRoundings = false;
  std::unordered_map<const ZorFace*, std::array<double, 2>> _OwnValues;
  std::array<short, 2> _Approximation{};
  std::array<double, 2> _ApproximationTolerances{};
};
