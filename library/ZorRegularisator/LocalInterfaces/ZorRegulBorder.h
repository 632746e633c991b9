#pragma once

#include "ZorRegulTools.h"

// An edge between a group of faces and the rest of their shell.
struct ZorRegulBorderEdge {
  enum Kind { Free, Sharp, Smooth };
  ZorEdge* Edge = nullptr;
  short Orientation = 1;  // in the loop, which has the group on its left, seen with the oriented normals
  int Loop = 0, Run = 0;  // from 1; edges of one run go on from each other without a corner
  ZorFace *Inner = nullptr, *Outer = nullptr;
  Kind Type = Free;
  bool IsTangent = false;  // of smooth ones: what replaces the group can go on smoothly from the neighbour
  bool IsHeld = false;     // of free ones: the edge takes the offset, so that the new face passes through it

  ZorVertex* GetLast() const { return Orientation > 0 ? Edge->GetEndVertex() : Edge->GetStartVertex(); }
};

// The border of a group of faces, loop by loop. Each loop begins with a run.
class ZorRegulBorder {
 public:
  // The faces stand in one shell of the body. Free edges that take the offset are held when that is asked for.
  ZorRegulBorder(const ZorRegulContext& iContext, const ZorBody* iBody, const ZorListPtrZorFace& iFaces, bool iHoldsFreeEdges);
  const std::vector<ZorRegulBorderEdge>& GetEdges() const { return _Edges; }
  int GetNumberOfLoops() const { return _Edges.empty() ? 0 : _Edges.back().Loop; }
  std::vector<ZorRegulBorderEdge> GetEdges(ZorRegulBorderEdge::Kind iType) const;
  bool IsAll(ZorRegulBorderEdge::Kind iType) const { return GetEdges(iType).size() == _Edges.size(); }

  // Free edges between two smooth ones, or all round a loop. Others can't be replaced.
  bool IsConsistent() const;
  // The edges of that kind as wires, one for each stretch of a loop, that run with the group on their left.
  std::vector<ZorTemporary<ZorBody>> MakeWires(ZorRegulBorderEdge::Kind iType) const;

 private:
  void AddLoop(const ZorDomain& iLoop);
  void Classify(const ZorBody* iBody, const ZorListPtrZorFace& iFaces, bool iHoldsFreeEdges);
  bool IsPassable(const ZorRegulBorderEdge& iEdge, const ZorRegulBorderEdge& iNext) const;
  const ZorRegulBorderEdge& GetNeighbour(std::size_t iEdge, int iStep) const;  // in its loop

  const ZorRegulContext& _Context;
  const ZorBody* _Body;
  std::vector<ZorRegulBorderEdge> _Edges;
};
