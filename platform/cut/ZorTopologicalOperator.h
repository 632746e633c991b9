#pragma once

#include <memory>

#include "topology/ZorTopOperator.h"

// Changes bodies in place, and combines solids and skins.
class ZorPlatformAPI ZorTopologicalOperator : public ZorQelVirtual {
 public:
  ZorTopologicalOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody = nullptr);

  // -1 inside, 0 on the border (then edge and parameter), 1 outside.
  short CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, const double* iTolerance = nullptr);
  short CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, ZorEdge*& oEdge, ZorCrvParam& oParam,
                          const double* iTolerance = nullptr);

  // The vertex becomes one of the support: it splits the edge, or is bound inside the face, in every body that holds the cell.
  // Status 0 good, 1 outside: nothing changed.
  void SplitVertex(ZorBody* ioSupport, ZorCell* ioCell, ZorVertex* iVertex, ZorPoint* iPoint, short& oStatus);
  void MergeVertices(ZorVertex* iKept, ZorVertex* iGone, int iMode = 0, ZorBody* ioBody = nullptr, void* = nullptr);
  // One edge curve for two edges that lie together: with the curves of the first one and those that the second has on other
  // surfaces, along these edges alone. The first edge lies on it with orientation -1 when it is to be reversed, else 1. Null when
  // they lie apart.
  ZorEdgeCurve* ComputeMerge(const ZorEdge* iFirst, const ZorEdge* iSecond, double iTolerance, int iIsReversed);
  void RemoveBody(ZorBody* iBody);

  int IsIntersecting(ZorBody* iFirst, ZorBody* iSecond);  // touching counts
  // New bodies; the journal of the top data tells what came from what. Null when nothing is left.
  ZorBody* Union(ZorBody* iFirst, ZorBody* iSecond);
  ZorBody* Inter(ZorBody* iFirst, ZorBody* iSecond);
  ZorBody* Diff(ZorBody* iFirst, ZorBody* iSecond);

  // Cuts a shell in place, in these steps. First the wires along which the other shell will cut it, with the edges of each; they
  // become its own when it is cut.
  int IntersectShells(ZorShell* iShell, ZorShell* iCutter, ZorBody* iBody, ZorBody* iCuttingBody, int, int, ZorBody*& oWires,
                      std::vector<ZorListPtr<ZorEdge>>& oEdges);  // the number of wires
  void DisconnectShell(ZorShell* ioShell, int, ZorBody* ioBody, ZorBody* iCuttingBody);
  // The faces of each part, and its side: 1 against the cutter's oriented normals, -1 where they point to.
  void GetDisconnectedShellPartition(const ZorShell* iShell, int, std::vector<ZorListPtr<ZorFace>>& oParts,
                                     ZorRawCollint& oSides) const;
  void CleanDisconnectInfo(const ZorShell* iShell, int = 0, int = 0);

  static void RecalculateTouched(ZorDomain* ioDomain);
  static void ResetBoxes(ZorBody* ioBody);
  static void CleanNewerUnused(ZorBody* iMarker);  // objects of the factory that are newer than the marker and used by nothing

 private:
  bool PrepareCut(ZorShell* iShell, ZorBody* iCutter);  // false when it isn't cut

  ZorGeoFactory* _Factory;
  ZorTopData _TopData;
  ZorBody* _Body;
  struct CutShell;
  std::shared_ptr<CutShell> _CutShell;  // from the first step on, until it is cleaned
};

ZorPlatformAPI ZorTopologicalOperator* ZorCreateTopologicalOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                    ZorBody* iBody = nullptr);
