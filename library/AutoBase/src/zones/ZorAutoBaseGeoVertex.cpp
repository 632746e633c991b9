/*
 * Deletes a geo-vertex with its last reference, and reads its point from the container.
 */
#include "AutoBase/ZorAutoBaseGeoVertex.h"

ZorAutoBaseGeoVertex::~ZorAutoBaseGeoVertex() = default;

int ZorAutoBaseGeoVertex::Release() {
  // Kept in a local, as the member is gone after the delete.
  const int left = --_RefCount;
  if (left <= 0) delete this;
  return left;
}

HRESULT ZorAutoBaseGeoVertex::GetMathPoint(const ZorAutoBaseThreadContext* iContext, ZorMathPoint& oPoint) const {
  const ZorVertex* const vertex = _Vertex && _Container ? _Vertex->GetVertexRepresentation(iContext, _Container) : nullptr;
  if (!vertex || !vertex->GetPoint()) return E_FAIL;
  oPoint = vertex->GetMathPoint();
  return S_OK;
}
