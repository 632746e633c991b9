#pragma once

#include "topology/ZorTopOperator.h"

// The faces that are reached from the start faces over smooth edges, start included, in the body's order.
class ZorPlatformAPI ZorTopPropagationFace : public ZorTopOperator {
 public:
  ZorTopPropagationFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, const ZorListPtr<ZorFace>& iFaces)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody), _StartFaces(iFaces) {}
  // For each start face -1: that face alone; 0: over every edge. The last one holds for the faces after it.
  void SetOptions(const ZorRawCollint& iOptions) { _Options = iOptions; }
  void SetMode(short iConvexity) { _Convexity = iConvexity; }  // also over sharp edges that are convex, 1, or concave, -1
  void SetBorder(const ZorListPtr<ZorFace>& iFaces) { _Border = iFaces; }  // not reached, unless the way starts there
  int RunOperator() override;

  const ZorListPtr<ZorFace>& GetFaces() const { return _Faces; }
  using ZorTopOperator::GetResult;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override;  // one shell of these faces, made when it is asked for

 private:
  ZorHandle<ZorBody> _Body;
  ZorListPtr<ZorFace> _StartFaces, _Border, _Faces;
  ZorRawCollint _Options;
  short _Convexity = 0;
};
// Null without body or faces.
ZorPlatformAPI ZorTopPropagationFace* ZorCreatePropagationFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               const ZorListPtr<ZorFace>& iFaces);

// The faces of one shape, from a start face on: with mode 3 all that go on smoothly, with mode 2 of these the ones that are bent
// as sharply as the first, such as the strips of one fillet. 0 when the face belongs to the body.
ZorPlatformAPI int ZorPrasqShapeSelectFaces(const ZorBody* iBody, ZorFace* iFace, int iMode, ZorListPtr<ZorFace>& oFaces);
