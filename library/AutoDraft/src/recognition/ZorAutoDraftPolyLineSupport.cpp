/*
 * Connects supports and their border edges to the cells of the body. An edge leads to its support
 * edge through an attribute, and the support edge then tells which edges are inner ones and which
 * support lies across.
 */
#include "AutoDraft/ZorAutoDraftPolyLineSupport.h"

#include "AutoDraft/ZorAutoDraftAttributes.h"
#include "Registration/ZorBrindleLoad.h"

using Support = ZorAutoDraftPolyLineSupport;
using SupportEdge = ZorAutoDraftPolyLineSupportEdge;

Support* Support::AsDraftSupport() { return this; }

// The body is handed out even when the shell is null, which happens unless the body has exactly
// one domain.
ZorShell* Support::GetExtractShell(const ZorBody** oBody) {
  const ZorPersistentBody* const extract = GetPersistentExtractBody();
  const ZorBody* const body = extract ? extract->GetBody(Oracle()->RetrieveThreadContext()) : nullptr;
  if (oBody) *oBody = body;
  return body && body->GetNumberOfDomains() == 1 ? ConvertToShell(body->GetDomain(1)) : nullptr;
}

const char* SupportEdge::GetClassNameW() const { return "ZorAutoDraftPolyLineSupportEdge"; }

SupportEdge* SupportEdge::GetFromEdge(const ZorEdge* iEdge) {
  if (!iEdge) {
    ZorQelnull();
    return nullptr;
  }
  const ZorQelAttribute* const attribute = iEdge->GetAttribute(ZorAttributeId.ZorEdgeAutoDraftAttr);
  // An edge without the attribute gives null with no error, so callers must test for it.
  return attribute ? static_cast<const ZorEdgeAutoDraftAttr*>(attribute)->GetSupportEdge() : nullptr;
}

bool SupportEdge::ContainsEdge(ZorEdge* iEdge) const {
  if (_InnerEdges.Size() == 0) return false;
  // The inner edges are kept as persistent edges, so the given edge has to be turned into its
  // unique persistent one before it can be located.
  ZorPersistentEdge* const edge =
      ZorPersistentEdge::GetUniquePersistentEdgeFromZorEdge(Oracle()->GetPersistentCellFactory(), iEdge, 0);
  return edge && _InnerEdges.Locate(edge) != 0;
}

Support* SupportEdge::GetOtherSupport(const Support* iSupport) const {
  // Null for a support on neither side, which ClassifyContact takes as an unclear contact.
  return iSupport == _Support ? _OppositeSupport : iSupport == _OppositeSupport ? _Support : nullptr;
}

const ZorQelAttrId& ZorAutoDraftVertexAttribute::GetQelAttrId() const { return ZorAttributeId.ZorAutoDraftVertexAttribute; }
ZorQelAttributeDef& ZorAutoDraftVertexAttribute::GetAttributeDef() const {
  static ZorQelAttributeDef definition;
  return definition;
}

const ZorQelAttrId& ZorEdgeAutoDraftAttr::GetQelAttrId() const { return ZorAttributeId.ZorEdgeAutoDraftAttr; }
ZorQelAttributeDef& ZorEdgeAutoDraftAttr::GetAttributeDef() const {
  static ZorQelAttributeDef definition;
  return definition;
}
