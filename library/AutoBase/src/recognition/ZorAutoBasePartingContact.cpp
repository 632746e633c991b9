/*
 * Ties a persistent vertex to edges and bodies added in pairs, and on destruction removes those
 * bodies, but not the edges, from the persistent cell factory.
 */
#include "AutoBase/ZorAutoBasePartingContact.h"

#include "topology/ZorBody.h"

using OnParting = ZorPersistentVertexOnParting;

OnParting::ZorPersistentVertexOnParting(ZorTopOracle* iOracle, ZorPersistentVertex* iVertex, ZorPersistentEdge* iEdge,
                                        ZorPersistentBody* iBody)
    : ZorOracleObject(iOracle), _Vertex(iVertex) {
  Add(iEdge, iBody);
}
OnParting::~ZorPersistentVertexOnParting() {
  for (ZorPersistentBody* const body : _Bodies) Oracle()->GetPersistentCellFactory()->RemoveBody(body, true);
}
void OnParting::Add(ZorPersistentEdge* iEdge, ZorPersistentBody* iBody) {
  _Edges.Append(iEdge);
  _Bodies.Append(iBody);
}
bool OnParting::IsAtPoint(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                          const ZorMathPoint& iPoint) const {
  const ZorVertex* const vertex = _Vertex->GetVertexRepresentation(iContext, iBody);
  // Being at the point means within the resolution of the factory. A vertex without a
  // representation in the body is reported and answers false.
  if (vertex) return vertex->GetMathPoint().DistanceTo(iPoint) <= iContext->GetFactory()->GetResolution();
  ZorQelnull();
  return false;
}
