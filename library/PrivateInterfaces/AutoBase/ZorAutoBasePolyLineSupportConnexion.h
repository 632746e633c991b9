#pragma once

#include <deque>
#include <unordered_map>
#include <vector>

#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoFilletFaceLink.h"
#include "AutoBase/ZorAutoFilletSupportGroups.h"
#include "ZorAutoFilletRadiusData.h"

class ZorAutoBaseAtomicOperation;
class ZorAutoFilletRadiiSpecification;

// Neighbourhoods of supports, by their numbers from 1. Each direction has a link of its own.
class ZorBrindleTested ZorAutoBaseSupportGraph {
 public:
  void AddSupport(ZorAutoBasePolyLineSupport* iSupport);
  int GetNbSupports() const { return _Supports.Size(); }
  ZorAutoBasePolyLineSupport* GetSupport(int iSupport) const { return _Supports.GetOrNull(iSupport); }

  HRESULT AddLink(int iSupport, int iNeighbour, const ZorAutoFilletFaceLink& iLink);
  int GetNbNeighbours(int iSupport) const;
  // In the order in which they were found, from 1; 0 and null when there is none.
  int GetNeighbour(int iSupport, int iPosition) const;
  ZorAutoFilletFaceLink* GetLink(int iSupport, int iPosition);
  int FindNeighbour(int iSupport, int iNeighbour) const;
  ZorAutoFilletFaceLink* FindLink(int iSupport, int iNeighbour) { return GetLink(iSupport, FindNeighbour(iSupport, iNeighbour)); }

 private:
  struct Neighbour {
    int Support;
    ZorAutoFilletFaceLink Link;
  };
  using Neighbours = std::deque<Neighbour>;  // links stay where they are while others come
  const Neighbours* FindNeighbours(int iSupport) const;

  ZorListPtrZorAutoBasePolyLineSupport _Supports;
  std::vector<Neighbours> _Neighbours;
  std::vector<std::unordered_map<int, int>> _Positions;  // of each support's neighbours by their numbers
};

// Which supports of a shell are neighbours, across what kind of edges, and with which fillet radii between them.
class ZorBrindleTested ZorAutoBasePolyLineSupportConnexion : public ZorOracleObject {
 public:
  ZorAutoBasePolyLineSupportConnexion(ZorTopOracle* iOracle, const ZorAutoFilletRadiiSpecification* iRadii)
      : ZorOracleObject(iOracle), _RadiiSpecification(iRadii), _VertexGroups(iOracle) {}
  // Neighbours of these supports are linked with one another.
  void SetSupports(const ZorListPtrZorAutoBasePolyLineSupport& iSupports) { _LinkedSupports = iSupports; }
  void SetRadiusData(const ZorListPtrZorAutoFilletRadiusData& iRadii) { _RadiusData = iRadii; }
  // An error for edges between supports that are neither convex nor concave, a warning for planes that face each other too
  // closely. With vertices, also groups the supports that meet at one.
  void Build(ZorAutoBaseAtomicOperation* iAtomicOperation, bool iWithVertices);
  bool IsGraphFilled() const { return _GraphFilled; }

  ZorAutoFilletFaceLink* GetFaceLink(const ZorAutoBasePolyLineSupport* iFrom, const ZorAutoBasePolyLineSupport* iTo);
  short GetFaceLinkKind(const ZorAutoBasePolyLineSupport* iFrom, const ZorAutoBasePolyLineSupport* iTo);
  // Appended: those of a kind, among which kind 0 always counts, or all for 0.
  void GetNeighbourSupports(const ZorAutoBasePolyLineSupport* iSupport, ZorListPtrZorAutoBasePolyLineSupport& ioNeighbours,
                            short iKind);
  void GetNeighbourSupportsAndLinkKinds(const ZorAutoBasePolyLineSupport* iSupport,
                                        ZorListPtrZorAutoBasePolyLineSupport& ioNeighbours, ZorRawCollint& ioKinds);
  ZorAutoFilletSupportGroups& GetVertexGroups() { return _VertexGroups; }

 private:
  struct Shell;
  void FillSupportGraph(const Shell& iShell, bool iWithVertices, ZorListPtrZorEdge& ioLivingDeadEdges);
  void LinkByCommonEdges(const Shell& iShell, int iFirst, int iSecond, bool iWithVertices, ZorListPtrZorEdge& ioLivingDeadEdges);
  void AddVertexSupportGroup(const ZorVertex* iVertex, const ZorBody* iBody);
  void LinkSupportsThroughCommonNeighbour();
  void LinkThroughCommonNeighbour(int iFrom, int iTo, int iKind);
  void CheckAdjacentSupports(const Shell& iShell);
  void ReportLivingDeadEdges(const ZorListPtrZorEdge& iEdges) const;
  ZorAutoFilletFaceLink MakeLink(int iKind, double iConvexRadius = -1, double iConcaveRadius = -1) const;

  ZorAutoBaseSupportGraph _Graph;
  const ZorAutoFilletRadiiSpecification* _RadiiSpecification;
  ZorListPtrZorAutoFilletRadiusData _RadiusData;
  ZorListPtrZorAutoBasePolyLineSupport _LinkedSupports;
  bool _GraphFilled = false;
  ZorAutoFilletSupportGroups _VertexGroups;
};
