#pragma once

#include "AutoBase/ZorAutoBaseCoupleFinder.h"

class ZorAutoBasePolyLineSupport;
class ZorAutoBasePolyLineSupportConnexion;
class ZorAutoFilletFaceLink;
class ZorSoftwareConfiguration;
class ZorTolerance;

// Whether two points may face each other across a fillet, and how well. Place 0 is the point that looks for a partner, 1 the one
// in question. The grade changes its sign where a poly-line passes the right partner; it is written only with the answer true.
struct ZorBrindleTested ZorAutoFilletCoupleTests {
  struct Pair {
    ZorMathPoint Points[2];
    ZorMathVector Normals[2], Directions[2];  // unit
    int Sides[2];                             // of the balls
    double Radii[2];
    double CellSize;
    const ZorTolerance* Tolerance;
    ZorSoftwareConfiguration* Configuration;
  };
  struct Verdict {
    double Grade = 0;
    bool ChecksSides = false;  // neither point may look towards the other
  };
  using Test = bool (*)(const Pair& iPair, Verdict& oVerdict);

  static bool BitangentTest(const Pair& iPair, Verdict& oVerdict);  // one ball on both; of side -1 with a negative radius
  static bool StepTest(const Pair& iPair, Verdict& oVerdict);
  static bool WallTest(const Pair& iPair, Verdict& oVerdict);
  static bool TightWallTest(const Pair& iPair, Verdict& oVerdict);  // a wall as thick as the ball
};

// Finds the points that face each other across a fillet.
class ZorBrindleTested ZorAutoFilletPolyhedralCoupleFinder : public ZorAutoBaseCoupleFinder {
 public:
  // How far neighbours on a poly-line may be apart, in radii.
  static constexpr double LongestStep = 2;

  ZorAutoFilletPolyhedralCoupleFinder(ZorTopOracle* iOracle, ZorAutoFilletCoupleTests::Test iTest, double iDistance, int iKind);
  const char* GetClassNameW() const override;

  // The ball's radius where no other one holds, and those of the sides +1 and -1.
  void SetDistances(double iSearchDistance, double iFirstDistance, double iSecondDistance);
  // Strict: see ZorAutoFilletPolyPointContext. Sided: both points have their ball on the same side.
  void SetSearchFlags(bool iIsStrict, bool iIsSided);
  void SetNumberExcludedAtEnds(int iCount) { _NbExcludedAtEnds = iCount; }                                // of open poly-lines
  void SetSupportConnexion(ZorAutoBasePolyLineSupportConnexion* iConnexion) { _Connexion = iConnexion; }  // has radii of its own

  void ComputeCellSizes(std::array<double, 3>& oSizes) override;
  void CollectCandidateSegmentations(ZorAutoBasePolyPoint* iPoint,
                                     ZorListPtrZorAutoBasePolyLineSegmentation& ioSegmentations) override;
  ZorAutoBasePolyPoint* ChoosePartner(ZorAutoBasePolyPoint* iPoint, const ZorListPtr<ZorAutoBasePolyPoint>& iBefore,
                                      const ZorListPtr<ZorAutoBasePolyPoint>& iAfter) override;
  ZorAutoBasePolyPointCouple* CreateCouple(ZorAutoBasePolyPoint* iFirst, ZorAutoBasePolyPoint* iSecond) override;
  ZorAutoBaseCouplingMark GetMark(const ZorAutoBasePolyPoint& iPoint) const override;

 private:
  double FindCellSize(const ZorAutoBasePolyPoint& iPoint) const;
  bool TestCandidate(ZorAutoBasePolyPoint& ioPoint, ZorAutoBasePolyPoint& ioCandidate, double iCellSize) const;
  bool IsCompatible(ZorAutoBasePolyPoint& ioPoint, ZorAutoBasePolyPoint& ioCandidate, short& oSide) const;
  bool FindRadii(const ZorAutoBasePolyPoint& iPoint, const ZorAutoBasePolyPoint& iCandidate, int iSide,
                 double (&oRadii)[2]) const;
  bool HasOwnRadii() const;
  bool SetRadii(ZorAutoBasePolyPointCouple& ioCouple, const ZorAutoBasePolyLineSupport* iFirst,
                const ZorAutoBasePolyLineSupport* iSecond) const;

  ZorAutoFilletCoupleTests::Test _Test;
  double _SearchDistance, _FirstDistance, _SecondDistance;
  double _CellSize = 0, _LeastCellSize = 0;
  bool _IsStrict = false, _IsSided = false;
  ZorAutoBasePolyLineSupportConnexion* _Connexion = nullptr;
};
