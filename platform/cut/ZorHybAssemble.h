#pragma once

#include "topology/ZorTopOperator.h"

// One body from touching skins or wires: common borders become one edge, also where they overlap in part. The first body's
// orientation holds, one domain for each connected part, wires in travel order; a third face on an edge stays.
// The result may be the input itself when there is only one body.
class ZorPlatformAPI ZorHybAssemble : public ZorTopOperator {
 public:
  ZorHybAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtr<ZorBody>& iBodies);
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }
  void SetSimplifyMode(int iMode) { _Simplifies = iMode != 0; }  // 1: faces and edges that go on as one become one
  int RunOperator() override;

  // Edges of the result that borders of several bodies have become, as a body of the caller; null when there are none.
  ZorBody* GetAllMergedEdges() const;
  // What an edge of an input is in the result, in its own order; the edge itself when it is untouched.
  ZorListPtr<ZorEdge> GetImages(ZorEdge* iEdge) const;

  // Kept for who asks: small edges always stay, and none of these makes a difference.
  void SetKeepSmallEdges(int iMode) { _Kept.SmallEdges = iMode; }
  void SetMode(short iMode) { _Kept.Mode = iMode; }
  void SetSuppressMode(int iMode) { _Kept.Suppress = iMode; }
  void SetCheckReport(int iMode) { _Kept.CheckReport = iMode; }
  void KeepInformationClasses() { _Kept.InformationClasses = true; }

 private:
  ZorListPtr<ZorBody> _Bodies;
  double _Tolerance;
  bool _Simplifies = false;
  ZorHandle<ZorQelJournalList> _Report;  // of the last run
  struct {
    int SmallEdges = 0, Suppress = 0, CheckReport = 1;
    short Mode = 0;
    bool InformationClasses = false;
  } _Kept;
};
ZorPlatformAPI ZorHybAssemble* ZorCreateTopAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                    const ZorListPtr<ZorBody>& iBodies);
inline ZorHybAssemble* ZorCreateNewTopAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                               const ZorListPtr<ZorBody>& iBodies) {
  return ZorCreateTopAssemble(iFactory, iTopData, iBodies);
}
ZorPlatformAPI void GetImageEdgesFromInitialEdge(const ZorHybAssemble* iAssembly, ZorEdge* iEdge, const ZorBody* iBody,
                                                 const ZorFace* iFace, ZorListPtr<ZorEdge>& oEdges);
