/*
 * Keeps the link between a parting and the body it meets, in two small records made on an oracle.
 * One is filled in steps: the parting comes with the constructor, the cells with their body and
 * the track come later through setters. The other starts from a vertex with one edge and gains
 * more edges through Add, each handed over with its body.
 */
#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseLinkTrack;
class ZorAutoFilletParting;

// Where a parting element touches the body, with the track along it.
class ZorBrindleTested ZorAutoBasePartingContact : public ZorOracleObject {
 public:
  ZorAutoBasePartingContact(ZorTopOracle* iOracle, ZorAutoFilletParting* iParting)
      : ZorOracleObject(iOracle), _Parting(iParting) {}
  ZorAutoFilletParting* GetParting() const { return _Parting; }
  // Cells and body are set in one call so that they stay a matching pair; a second call replaces
  // both.
  void SetContactCells(const ZorListPtrZorPersistentCell& iCells, ZorPersistentBody* iBody) {
    _ContactCells = iCells;
    _ContactBody = iBody;
  }
  // Overwrites the caller's list instead of appending to it.
  void GetContactCells(ZorListPtrZorPersistentCell& oCells) const { oCells = _ContactCells; }
  // Null until SetContactCells has been called.
  ZorPersistentBody* GetContactBody() const { return _ContactBody; }
  void SetLinkTrack(ZorAutoBaseLinkTrack* iTrack) { _LinkTrack = iTrack; }
  ZorAutoBaseLinkTrack* GetLinkTrack() const { return _LinkTrack; }

 private:
  ZorAutoFilletParting* _Parting;
  ZorListPtrZorPersistentCell _ContactCells;
  ZorAutoBaseLinkTrack* _LinkTrack = nullptr;
  ZorPersistentBody* _ContactBody = nullptr;
};

// A vertex on a parting with the edges that meet there, each in a body of its own, which goes with it.
class ZorBrindleTested ZorPersistentVertexOnParting : public ZorOracleObject {
 public:
  ZorPersistentVertexOnParting(ZorTopOracle* iOracle, ZorPersistentVertex* iVertex, ZorPersistentEdge* iEdge,
                               ZorPersistentBody* iBody);
  // A copy would hold the same bodies, which go with the object, so two objects would each answer
  // for their removal.
  ZorPersistentVertexOnParting(const ZorPersistentVertexOnParting&) = delete;
  ZorPersistentVertexOnParting& operator=(const ZorPersistentVertexOnParting&) = delete;
  ~ZorPersistentVertexOnParting() override;
  void Add(ZorPersistentEdge* iEdge, ZorPersistentBody* iBody);
  // Compares identity, not position: another vertex at the same place gives false.
  bool IsOnVertex(const ZorPersistentVertex* iVertex) const { return iVertex == _Vertex; }
  void GetEdges(ZorListPtr<ZorPersistentEdge>& oEdges) const { oEdges = _Edges; }
  bool IsAtPoint(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, const ZorMathPoint& iPoint) const;

 private:
  ZorPersistentVertex* _Vertex;
  ZorListPtr<ZorPersistentEdge> _Edges;
  ZorListPtrZorPersistentBody _Bodies;
};
