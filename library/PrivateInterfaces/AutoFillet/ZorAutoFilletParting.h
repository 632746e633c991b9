#pragma once

#include <memory>
#include <vector>

#include "AutoBase/ZorAutoBasePartingContact.h"

// A cutting body of the automatic fillet, with the places where it meets the body to fillet. All but the cutting body is of one
// run and goes with Clean.
//
// Lists given out are filled anew.
class ZorBrindleTested ZorAutoFilletParting {
 public:
  explicit ZorAutoFilletParting(ZorBody* iPartingBody) : _PartingBody(iPartingBody) {}
  ZorAutoFilletParting(const ZorAutoFilletParting&) = delete;
  ZorAutoFilletParting& operator=(const ZorAutoFilletParting&) = delete;
  virtual ~ZorAutoFilletParting();

  ZorBody* GetPartingBody() const { return _PartingBody; }
  ZorPersistentBody* GetPersistentBody(ZorAutoBaseThreadContext* iContext, ZorPersistentCellFactory* iFactory);
  void SetPersistentBody(ZorPersistentBody* iBody);
  void SetWorkBody(ZorPersistentBody* iBody);  // the body that it cuts
  ZorPersistentBody* GetWorkBody() const { return _WorkBody; }
  void GetPersistentCells(ZorListPtrZorPersistentCell& oCells) const;  // of the parting itself

  ZorAutoBasePartingContact* CreatePartingContact(ZorTopOracle* iOracle);  // stays its own
  // All cells of the contacts, and for each contact that has cells its body.
  void GetContactCellsAndBodies(ZorListPtrZorPersistentCell& oCells, ZorListPtrZorPersistentBody& oBodies) const;
  ZorAutoBasePartingContact* FindContactOfCell(const ZorPersistentCell* iCell) const;

  // The ends of the edges along which the parting cuts the body, each with the other edges that meet there.
  void ComputeVerticesOnParting(ZorAutoBaseThreadContext* iContext, ZorTopOracle* iOracle, ZorPersistentBody* ioBody,
                                const ZorListPtrZorEdge& iEdges);
  void GetEdgesOfVertexOnParting(const ZorPersistentVertex* iVertex, ZorListPtrZorPersistentEdge& oEdges) const;
  // Whether one of those ends is at the vertex's place.
  bool IsVertexOnParting(ZorAutoBaseThreadContext* iContext, const ZorTopOracle* iOracle, const ZorVertex* iVertex) const;

  void Dump(ZorQelOutput& ioOutput) const;
  void Clean();

 private:
  ZorHandle<ZorBody> _PartingBody;
  ZorPersistentBody* _PersistentBody = nullptr;
  std::vector<std::unique_ptr<ZorAutoBasePartingContact>> _Contacts;
  ZorPersistentBody* _WorkBody = nullptr;
  std::vector<std::unique_ptr<ZorPersistentVertexOnParting>> _VerticesOnParting;
};
using ZorListPtrZorAutoFilletParting = ZorListPtr<ZorAutoFilletParting>;
