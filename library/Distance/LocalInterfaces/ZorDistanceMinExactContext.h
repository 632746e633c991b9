#pragma once

#include <array>

#include "ZorDistanceComputationData.h"
#include "topology/ZorTopData.h"

// How a search goes about its work. Levels and switches of the debug mode ask for other ways than today's; all lead to the same
// places.
struct ZorDistanceMinRoad {
  ZorDistanceMinRoad() = default;
  explicit ZorDistanceMinRoad(const ZorTopData& iTopData);
  // By a switch: then there is no quicker way round the cells.
  bool IsForced() const { return UsesAllPairs || DescendsInOrder || ConvergesOnTopology; }

  bool UsesAllPairs = false;            // of cells, without trees
  bool DescendsInOrder = false;         // through the trees, not to the nearest cells first
  bool ConvergesOnTopology = false;     // by ZorDistanceBodyBodyConvergeGen; both bodies stand in one factory
  bool MeshesGiveInits = true;          // else geometric operators look for their solutions themselves
  bool KeepsMeshes = true;              // whole, for later runs, and compares their pieces; else points with what is near
  bool AsksRegisteredDistance = false;  // from these points
  bool KnowsMargin = true;              // of points over endless planes; else some that lead nearer are left out
  bool BeginsInside = false;            // the first of two endless cells, where no reference point picks the place
  const ZorTopData* TopData = nullptr;
};

// What all kernels of a search share: both bodies, where the second one stands, the nearest pair so far and what another one must
// beat to take its place. Places between two cells where the exact search begins come here too.
class ZorDistanceMinExactContext {
 public:
  ZorDistanceMinExactContext(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                             const ZorDistancePlacement& iPlacement, double iBound, const ZorMathVector* iParting,
                             const ZorDistanceMinRoad& iRoad);

  ZorDistanceComputationData& GetData(int iSide) const { return *_Data[iSide]; }
  const ZorDistancePlacement& GetPlacement() const { return _Placement; }
  const ZorMathTransformation& GetBack() const { return _Back; }
  const ZorDistanceMinRoad& GetRoad() const { return _Road; }
  const ZorDistanceBodyBodyResult& GetBest() const { return _Best; }
  void RestoreBest(const ZorDistanceBodyBodyResult& iBest) { _Best = iBest; }
  bool HasContact() const { return _Best.Distance <= _Contact; }
  bool IsContact(double iDistance) const { return iDistance <= _Contact; }

  double GetLimit() const { return _Length - _Tie; }  // a pair has to be nearer than that
  bool IsNearer(double iDistance) const { return iDistance < GetLimit(); }
  double GetTie() const { return _Tie; }
  void SetLimit(double iLength);
  void Keep(double iDistance, const ZorDistancePointOnCell& iFirst, const ZorDistancePointOnCell& iSecond);
  // Keeps them when they lie on their cells and are nearer.
  bool Accept(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond);

  // What keeps most cells, or pieces of two meshes, apart.
  const ZorDistanceBound& GetBound() const { return _Bound; }
  const ZorDistanceBound& GetReach() const { return _Reach; }
  const ZorMathVector& GetDirection() const { return _Direction; }  // about from the first to the second
  void SetDirection(const ZorMathVector& iApart);
  void SetReachDirection(const ZorMathVector& iDirection) { _Reach.SetDirection(iDirection, _Placement); }
  void SetDeviation(double iDeviation);  // of both meshes
  void CloseReach() { _Reach.SetLength(0); }

  // Goes down to the nearest places from there, unless a way has begun nearby between the same two cells. The points are seen
  // from the first body; the lengths are those of the pieces of mesh around them.
  void BeginPair() { _Tried.clear(); }
  void AddInit(ZorDistancePointOnCell iFirst, ZorDistancePointOnCell iSecond, const ZorMathPoint (&iPoints)[2],
               double iFirstLength, double iSecondLength);
  void Converge(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond, double iLongestStep);
  void EndPair() {
    if (!_Inits.empty()) ConvergeOnTopology();
  }

 private:
  struct Start {
    ZorMathPoint Point;
    double Param[2];
  };
  bool IsBesideStart(const Start& iStart, int iSide, const ZorDistancePointOnCell& iSite, const ZorMathPoint& iPoint,
                     double iLength) const;
  void ConvergeOnTopology();
  struct Init {
    double Distance;
    ZorDistancePointOnCell Sites[2];
  };
  ZorDistanceComputationData* _Data[2];
  const ZorDistancePlacement& _Placement;
  const ZorDistanceMinRoad& _Road;
  const bool _IsParted;  // by a plane, whose normal tells most cells apart
  ZorMathTransformation _Back;
  ZorDistanceBodyBodyResult _Best;
  double _Length = ZorMathInfinite;
  ZorMathVector _Direction;
  ZorDistanceBound _Bound, _Reach;
  double _Deviation = 0;
  double _Contact;
  double _Tie = 1e-8;  // mm: a pair must be nearer by more than this to take another one's place
  std::vector<std::array<Start, 2>> _Tried;
  std::vector<Init> _Inits;  // that wait, where bodies of single cells are made for them
};
