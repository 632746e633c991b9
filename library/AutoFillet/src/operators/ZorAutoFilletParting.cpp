/*
 * Keeps one cutting body together with what a fillet run derives from it: a persistent body made
 * on demand, contacts, and the vertices where the cut meets other edges. ComputeVerticesOnParting
 * fills the vertex list that GetEdgesOfVertexOnParting and IsVertexOnParting search. Clean drops
 * the derived data and keeps the cutting body. The ZorTopAutoFilletParting wrapper passes the
 * object on to whoever steals it.
 */
#include "AutoFillet/ZorAutoFilletParting.h"

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "ZorTopAutoFilletParting.h"
#include "stream/ZorQelOutput.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"

ZorAutoFilletParting::~ZorAutoFilletParting() = default;

// The first call builds the persistent body and later calls return that same one. After
// SetPersistentBody the given body is returned, and then iFactory may be null.
ZorPersistentBody* ZorAutoFilletParting::GetPersistentBody(ZorAutoBaseThreadContext* iContext,
                                                           ZorPersistentCellFactory* iFactory) {
  if (_PersistentBody) return _PersistentBody;
  if (!_PartingBody || !iFactory) {
    ZorQelnull();
    return nullptr;
  }
  FreezeZorBody(_PartingBody);
  _PersistentBody = iFactory->CreatePersistentBody(iContext, _PartingBody);
  _PersistentBody->CreateCellsFromZorBody(iContext);
  return _PersistentBody;
}

// Null is reported and leaves the body set before in place.
void ZorAutoFilletParting::SetPersistentBody(ZorPersistentBody* iBody) { iBody ? void(_PersistentBody = iBody) : ZorQelnull(); }
void ZorAutoFilletParting::SetWorkBody(ZorPersistentBody* iBody) { iBody ? void(_WorkBody = iBody) : ZorQelnull(); }

// Does not build the persistent body on demand: without an earlier GetPersistentBody or
// SetPersistentBody the list stays empty and the call is reported.
void ZorAutoFilletParting::GetPersistentCells(ZorListPtrZorPersistentCell& oCells) const {
  oCells.Empty();
  _PersistentBody ? _PersistentBody->GetAllCells(oCells) : ZorQelnull();
}

// The contact belongs to _Contacts, so the returned pointer is valid until Clean and must not be
// deleted by the caller.
ZorAutoBasePartingContact* ZorAutoFilletParting::CreatePartingContact(ZorTopOracle* iOracle) {
  return _Contacts.emplace_back(std::make_unique<ZorAutoBasePartingContact>(iOracle, this)).get();
}

// The two lists do not run in parallel: a contact with three cells adds three cells but one body.
// A contact without cells adds neither.
void ZorAutoFilletParting::GetContactCellsAndBodies(ZorListPtrZorPersistentCell& oCells,
                                                    ZorListPtrZorPersistentBody& oBodies) const {
  oCells.Empty();
  oBodies.Empty();
  for (const auto& contact : _Contacts) {
    ZorListPtrZorPersistentCell cells;
    contact->GetContactCells(cells);
    if (cells.Size() == 0) continue;
    oCells.Append(cells);
    oBodies.Append(contact->GetContactBody());
  }
}

ZorAutoBasePartingContact* ZorAutoFilletParting::FindContactOfCell(const ZorPersistentCell* iCell) const {
  for (const auto& contact : _Contacts) {
    ZorListPtrZorPersistentCell cells;
    contact->GetContactCells(cells);
    if (std::ranges::find(cells, iCell) != cells.end()) return contact.get();
  }
  return nullptr;
}

// Records, for each vertex of iEdges in the body, the edges that leave the cut there. If a and b
// are in iEdges and c also meets their common vertex, c is recorded. Results are added to those of
// earlier calls until Clean.
void ZorAutoFilletParting::ComputeVerticesOnParting(ZorAutoBaseThreadContext* iContext, ZorTopOracle* iOracle,
                                                    ZorPersistentBody* ioBody, const ZorListPtrZorEdge& iEdges) {
  const ZorBody* const body = ioBody ? ioBody->GetBody(iContext) : nullptr;
  if (!body) {
    ZorQelnull();
    return;
  }
  ZorListPtrZorVertex vertices;
  for (const ZorEdge* const edge : iEdges) {
    if (!edge) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntRibbonInternalError);
    if (!body->Contains(edge)) continue;
    vertices.Append(edge->GetStartVertex());
    vertices.Append(edge->GetEndVertex());
  }
  // Neighbouring edges share a vertex, and a vertex visited twice would record its leaving edges
  // twice.
  vertices.RemoveNulls();
  vertices.RemoveDuplicates();

  const ZorAutoBaseUtilities utilities(iOracle, iContext);
  const ZorBodyTable& table = body->GetTable();
  for (ZorVertex* const vertex : vertices) {
    ZorPersistentVertex* const kept = ioBody->AddZorVertex(iContext, vertex);
    for (const std::int32_t place : table.EdgesOf(table.IndexOf(vertex))) {
      ZorEdge* const edge = table.Edges()[static_cast<std::size_t>(place)];
      if (iEdges.Locate(edge)) continue;
      // Each leaving edge is wrapped in a body of its own, which is stored beside the edge.
      ZorBody* const own = utilities.CreateBodyFromCellPack(ZorListPtrZorEdge(edge));
      FreezeZorBody(own);
      ZorPersistentBody* const ownBody = iOracle->GetPersistentCellFactory()->CreatePersistentBody(iContext, own);
      if (!ownBody) {
        ZorQelnull();
        return;
      }
      ZorPersistentEdge* const ownEdge = ownBody->AddZorEdge(iContext, edge);
      // There is one entry per persistent vertex: the first leaving edge creates it and a second
      // one at the same vertex is added to it.
      const auto known = std::ranges::find_if(_VerticesOnParting, [&](const auto& other) { return other->IsOnVertex(kept); });
      if (known != _VerticesOnParting.end())
        (*known)->Add(ownEdge, ownBody);
      else
        _VerticesOnParting.push_back(std::make_unique<ZorPersistentVertexOnParting>(iOracle, kept, ownEdge, ownBody));
    }
  }
}

void ZorAutoFilletParting::GetEdgesOfVertexOnParting(const ZorPersistentVertex* iVertex,
                                                     ZorListPtrZorPersistentEdge& oEdges) const {
  oEdges.Empty();
  for (const auto& vertex : _VerticesOnParting)
    if (vertex->IsOnVertex(iVertex)) return vertex->GetEdges(oEdges);
}

// Compares positions, not identity, so a vertex of another body at the same point counts too.
// GetEdgesOfVertexOnParting, in contrast, asks for the persistent vertex itself.
bool ZorAutoFilletParting::IsVertexOnParting(ZorAutoBaseThreadContext* iContext, const ZorTopOracle*,
                                             const ZorVertex* iVertex) const {
  return _PersistentBody && iVertex && std::ranges::any_of(_VerticesOnParting, [&](const auto& vertex) {
           return vertex->IsAtPoint(iContext, nullptr, iVertex->GetMathPoint());
         });
}

void ZorAutoFilletParting::Dump(ZorQelOutput& ioOutput) const {
  _PartingBody ? ioOutput << _PartingBody->GetPersistentTag() : ioOutput << "NULL";
}

// The cutting body stays for the next run.
void ZorAutoFilletParting::Clean() {
  // The persistent bodies are only let go here, while contacts and vertex entries are owned and
  // destroyed, so pointers to them end here.
  _PersistentBody = _WorkBody = nullptr;
  _Contacts.clear();
  _VerticesOnParting.clear();
}

// A copy starts afresh from the same cutting body; persistent body, contacts and vertices are not
// carried over.
static ZorAutoFilletParting* Duplicate(const ZorAutoFilletParting* iParting) {
  return iParting ? new ZorAutoFilletParting(iParting->GetPartingBody()) : nullptr;
}
ZorTopAutoFilletParting::ZorTopAutoFilletParting(const ZorTopAutoFilletParting& iOther)
    : ZorQelVirtual(iOther), _Parting(Duplicate(iOther._Parting)) {}
ZorTopAutoFilletParting& ZorTopAutoFilletParting::operator=(const ZorTopAutoFilletParting& iOther) {
  if (this != &iOther) _Parting = Duplicate(iOther._Parting);
  return *this;
}

// Leaves the wrapper empty, so a second call reports an error and returns null.
ZorAutoFilletParting* ZorTopAutoFilletParting::StealAutoFilletPartingImpl() {
  if (!_Parting) ZorQelnull();
  return std::exchange(_Parting, nullptr);
}

ZorTopAutoFilletParting* ZorCreateTopAutoFilletCrossParting(ZorBody* iCuttingBody) {
  return new ZorTopAutoFilletParting(new ZorAutoFilletParting(iCuttingBody));
}
