/*
 * Describes a set of faces of one body: their border and sharp inner edges, the body extracted
 * from them and their area. SetFaces stores the faces and sorts their edges at once, and the
 * border queries read the resulting lists. Extracted bodies and the area are made on first demand
 * and then kept, so the faces have to be set before. A face leads back to its support through an
 * attribute.
 */
#include "AutoBase/ZorAutoBasePolyLineSupport.h"

#include <algorithm>

#include "AutoBase/ZorFaceAutoBaseAttr.h"
#include "Registration/ZorBrindleLoad.h"
#include "SupportTools.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

using Support = ZorAutoBasePolyLineSupport;

Support::ZorAutoBasePolyLineSupport(ZorTopOracle* iOracle, ZorPersistentBody* iBody, ZorShell* iShell)
    : ZorOracleObject(iOracle), _Body(iBody), _Shell(iShell) {}

// The persistent extract body is removed through its cell factory and not deleted directly.
Support::~ZorAutoBasePolyLineSupport() {
  if (_ExtractBody) _ExtractBody->GetPersistentCellFactory()->RemoveBody(_ExtractBody);
}

const char* Support::GetClassNameW() const { return "ZorAutoBasePolyLineSupport"; }
ZorAutoFilletPolyLineSupport* Support::AsFilletSupport() { return nullptr; }
ZorAutoDraftPolyLineSupport* Support::AsDraftSupport() { return nullptr; }
int Support::GetNbConfrontationSides() { return 0; }

bool Support::SetFaces(const ZorListPtrZorPersistentFace& iFaces, ZorAutoTool*) {
  _Faces = iFaces;
  _Faces.RemoveDuplicates();
  ComputeEdges();
  return false;
}

Support* Support::GetFromFace(const ZorFace* iFace) {
  const ZorQelAttribute* const attribute = iFace ? iFace->GetAttribute(ZorAttributeId.ZorFaceAutoBaseAttr) : nullptr;
  Support* const support = attribute ? static_cast<const ZorFaceAutoBaseAttr*>(attribute)->GetSupport() : nullptr;
  if (!support) ZorQelnull();
  return support;
}

// Sorts each edge by the number of own faces around it. With at most one it is a border, and a
// free border when the shell has a single face there. With two own faces and no other in the shell
// it is inner and kept only if sharp. Where more faces meet, a draft support counts it as border
// and any other support ends with an error.
void Support::ComputeEdges() {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const body = _Body ? _Body->GetBody(context) : nullptr;
  if (!body) {
    ZorQelnull();
    return;
  }
  ZorCellIndex ownFaces, seenEdges;
  const ZorListPtrZorFace faces = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, _Body, _Faces);
  for (const ZorFace* const face : faces) ownFaces.Add(face);
  for (const ZorFace* const face : faces)
    for (ZorEdge* const edge : ZorTopTools::GetAllEdges(face)) {
      // An edge between two of the faces comes up once for each; only the first time counts.
      if (!seenEdges.Add(edge)) continue;
      ZorListPtrZorFace around;
      const int inShell = ZorTopTools::GetBnddFacesOnShell(edge, _Shell, body, around);
      const auto own =
          std::ranges::count_if(around, [&](const ZorFace* one) { return ownFaces.Find(one) != ZorCellIndex::Absent; });
      if (own <= 1) {
        _BorderEdges.Append(edge);
        if (inShell == 1) _FreeBorderEdges.Append(edge);
      } else if (inShell == 2) {
        constexpr int smooth = 2;
        if (FindSharpness(Oracle(), edge, _Shell, body)->Kind == smooth) continue;
        _InnerSharpEdges.Append(edge);
      } else if (AsDraftSupport()) {
        _BorderEdges.Append(edge);  // walls lean wherever others touch them
      } else {
        AttachErrorOfCells(Oracle(), ZorErrors::TopOpInAutoFilletNonManifold_ERR_8061, edge);
        return;
      }
      // Smooth inner edges have left by the continue above, so just the edges put into a list get
      // here.
      _HeldEdges.emplace_back(edge);
    }
}

void Support::GetFreeBorderFaces(ZorListPtrZorFace& oFaces) const {
  oFaces.Empty();
  const ZorBody* const body = _Body ? _Body->GetBody(Oracle()->RetrieveThreadContext()) : nullptr;
  if (!body) {
    ZorQelnull();
    return;
  }
  for (const ZorEdge* const edge : _FreeBorderEdges) {
    ZorListPtrZorFace only;
    ZorTopTools::GetBnddFacesOnShell(edge, _Shell, body, only);
    oFaces.Append(only);
  }
  // A face with several free edges was appended for each of them.
  oFaces.RemoveDuplicates();
}

void Support::GetCommonBorderEdges(const Support* iOther, ZorListPtrZorEdge& oEdges, ZorListPtrZorVertex* oVertices) const {
  ZorCellIndex others;
  for (const ZorEdge* const edge : iOther->_BorderEdges) others.Add(edge);
  oEdges.Empty();
  for (ZorEdge* const edge : _BorderEdges)
    if (others.Find(edge) != ZorCellIndex::Absent) oEdges.Append(edge);
  if (!oVertices) return;
  ZorListPtrZorVertex ends;
  for (const ZorEdge* const edge : oEdges) {
    ends.Append(edge->GetStartVertex());
    ends.Append(edge->GetEndVertex());
  }
  oVertices->Empty();
  // A vertex inside a chain ends two edges, so those counted once are the chain's open ends: edges
  // A-B and B-C give A and C, while a closed ring gives none.
  for (ZorVertex* const vertex : ends)
    if (std::ranges::count(ends, vertex) == 1) oVertices->Append(vertex);
}

bool Support::HasUniformBorderSharpness() const {
  const ZorBody* const body = _Body ? _Body->GetBody(Oracle()->RetrieveThreadContext()) : nullptr;
  if (!body) {
    ZorQelnull();
    return false;
  }
  std::optional<short> common;
  for (const ZorEdge* const edge : _BorderEdges) {
    const std::optional<ZorTopSharpness> sharpness = FindSharpness(Oracle(), edge, _Shell, body);
    if (!sharpness) continue;
    if (common && *common != sharpness->Convexity) return false;
    common = sharpness->Convexity;
  }
  // Edges without a sharpness are passed over; if none has one, the answer is no.
  return common.has_value();
}

ZorBody* Support::CreateBody(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody) const {
  ZorBody* const body = iBody ? iBody->CreateExtractBody(iContext, _Faces) : nullptr;
  if (!body) ZorQelnull();
  return body;
}

ZorBody* Support::GetBody(ZorAutoBaseThreadContext* iContext) {
  ZorGeoFactory* const factory = iContext ? iContext->GetFactory() : nullptr;
  if (!factory) {
    ZorQelnull();
    return nullptr;
  }
  // There is one body per factory. A failed creation is stored as well and not tried again before
  // ReleaseBodies.
  for (const CachedBody& cached : _Bodies)
    if (cached.Factory == factory) return cached.Body.get();
  _Bodies.push_back({factory, ZorTemporary<ZorBody>(CreateBody(iContext, _Body))});
  return _Bodies.back().Body.get();
}

void Support::ReleaseBodies() { _Bodies.clear(); }

ZorPersistentBody* Support::GetPersistentExtractBody() {
  if (!_ExtractBody && _Body) _ExtractBody = _Body->CreatePersistentExtractBody(Oracle()->RetrieveThreadContext(), _Faces, 1, 0);
  if (!_ExtractBody) ZorQelnull();
  return _ExtractBody;
}

double Support::GetArea() {
  // A negative area means not computed yet, and it is returned as it is when there is no body.
  if (_Area >= 0) return _Area;
  const ZorBody* const body = GetBody(Oracle()->RetrieveThreadContext());
  if (!body) return _Area;
  _Area = 0;
  for (const ZorFace* const face : body->GetCells<ZorFace>()) _Area += face->GetArea();
  return _Area;
}

ZorAutoBasePolyLineSupportSet::~ZorAutoBasePolyLineSupportSet() {
  if (!_OwnsSupports) return;
  for (const Support* const support : _Supports) delete support;
}
