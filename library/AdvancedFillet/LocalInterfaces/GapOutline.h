#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// A piece of the border of a filling face, and the skin that the face continues there smoothly; without one it only ends there.
struct GapBoundary {
  ZorTemporary<ZorBody> Wire, Support;
};

// One of the two faces that bridge a gap.
struct GapHalf {
  std::vector<GapBoundary> Boundaries;
  ZorListPtrZorFace Origins;  // faces of the body that it comes from
};

// The lines round a gap between two cap faces. On each cap runs a chain of convex edges, with one vertex inside where the faces
// beyond meet at a sharp edge: there the filling has its own edge, which goes across on the parting body.
class GapOutline {
 public:
  GapOutline(ZorTopData iTopData, ZorBody* iBody, ZorFace* iFirstCap, ZorFace* iSecondCap, ZorBody* iParting);
  bool Find();                          // false when the caps have no such lines
  GapHalf CreateHalf(int iHalf) const;  // 0 or 1
  ZorFace* GetFaceBesideFirstCap() const { return _Caps[0].FindFace(0, 1); }

 private:
  struct Cap {
    ZorFace* Face;
    ZorListPtrZorEdge Border, Chain;
    ZorListPtrZorFace Neighbours;  // beyond the edges of the chain, one for each
    ZorVertex* Ends[2] = {};
    ZorVertex* Middle = nullptr;
    ZorListPtrZorEdge Parts[2];  // from each end to the middle

    ZorFace* FindFace(int iPart, int iPosition) const { return Neighbours[Chain.Locate(Parts[iPart][iPosition])]; }
  };
  struct Departure {  // the edge that leads on from a gap at a vertex, and where that begins
    ZorEdge* Edge = nullptr;
    ZorVertex* Vertex = nullptr;
  };
  bool ReadCap(Cap& ioCap) const;
  bool OrderChain(Cap& ioCap) const;
  bool IsCorner(const ZorVertex* iVertex) const;
  ZorListPtrZorEdge EdgesAt(const ZorVertex* iVertex) const;
  Departure FindDeparture(ZorVertex* iVertex, Cap& ioCap, int iPart) const;
  ZorTemporary<ZorBody> CreateBridge(const Departure& iFrom, const Departure& iTo, ZorBody* iSupport) const;
  bool AreOnSameSide(const ZorVertex* iFirst, const ZorVertex* iSecond) const;
  bool BuildSides();
  bool FollowSides();
  ZorListPtrZorEdge FollowSide(int iSide) const;

  ZorTopData _TopData;
  ZorBody* _Body;
  ZorBody* _Parting;
  Cap _Caps[2];
  ZorTemporary<ZorBody> _MiddleLine, _SideLines[2];  // across the gap; sides are new ones, or
  ZorListPtrZorEdge _SideEdges[2];                   // edges that are there
};
