#pragma once

#include "topology/ZorTopOperator.h"

// Edges that go on smoothly through their vertices, from a start edge both ways: as long as they are of one kind, free, smooth,
// convex or concave. The chain runs in the sense of the start edge. Further start edges that aren't in it begin chains of their
// own, which follow in the same lists.
class ZorPlatformAPI ZorTopPropagationEdge : public ZorTopOperator {
 public:
  ZorTopPropagationEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, const ZorListPtr<ZorEdge>& iEdges)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody), _StartEdges(iEdges) {}
  int RunOperator() override;
  int GivesBodyAsResult() override { return 0; }

  // In travel order, with the sense of each.
  const ZorListPtr<ZorEdge>& GetEdges(ZorRawCollint* oOrientations = nullptr) const;
  ZorListPtr<ZorCell> GetOutputCells() const { return _Edges; }
  // One for each edge: left and right of the chain, seen with the skin's normals. Null where there is no face.
  const ZorListPtr<ZorFace>& GetFirstFaces() const { return _Faces[0]; }
  const ZorListPtr<ZorFace>& GetSecondFaces() const { return _Faces[1]; }
  // The same vertex when the chain is closed.
  ZorVertex* GetStartVertex() const { return _Ends[0]; }
  ZorVertex* GetEndVertex() const { return _Ends[1]; }
  short GetConvexity() const { return _Convexity; }  // of the first chain's edges: 1 convex, -1 concave, 0 neither

 private:
  ZorHandle<ZorBody> _Body;
  ZorListPtr<ZorEdge> _StartEdges, _Edges;
  ZorRawCollint _Orientations;
  ZorListPtr<ZorFace> _Faces[2];
  ZorVertex* _Ends[2] = {nullptr, nullptr};
  short _Convexity = 0;
};
// Type 1 is the only one. Null without body or edges.
ZorPlatformAPI ZorTopPropagationEdge* ZorCreatePropagationEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               const ZorListPtr<ZorEdge>& iEdges, int iType = 1,
                                                               const ZorListPtr<ZorEdge>* = nullptr);
