#include <algorithm>
#include <cmath>
#include <map>

#include "ZorTopFrFShellUnfoldImpl.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorSmartBodyDuplicator.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"
#include "topology/ZorUnMerge.h"

// On a copy of the skin, which takes its place in the run.
void ZorTopFrFShellUnfoldImpl::TearEdges() {
  _EdgesToTear.RemoveDuplicates();
  if (_EdgesToTear.Size() == 0) return;
  if (_InitialEdge && !_InitialFace && _EdgesToTear.Locate(_InitialEdge))
    ZorRaise(ZorErrors::TopOpInAmbiguousSituation_ERR_7663);  // which side stays?
  ZorTopData silent = GetTopData()->GetSilentCopy();
  _TornSkin = ZorTemporary<ZorBody>(GetFactory()->CreateBody());
  _Duplicator = std::make_unique<ZorSmartBodyDuplicator>(_TornSkin.get(), _InputBody, &silent);
  _Duplicator->SetFullDuplication(1);
  _Duplicator->Run();
  for (ZorCell* const cell : _InputBody->GetCells()) _JournalLocal->Report(_ItemType, cell, _Duplicator->GetImage(cell));
  _WorkingBody = _TornSkin.get();
  _Shell = static_cast<ZorShell*>(_WorkingBody->GetDomain(1));
  if (_NewPositionFace) _NewPositionFace = static_cast<ZorFace*>(_Duplicator->GetImage(_NewPositionFace));

  ZorListPtr<ZorDomain> domains;
  ZorListPtrZorCell ends;
  for (ZorEdge* const edge : _EdgesToTear) {
    TearEdge(edge, domains);
    ends.Append(edge->GetBoundary(0));
  }
  ends.RemoveDuplicates();
  // One that still holds its faces together stays as it is.
  for (ZorCell* const vertex : ends) {
    ZorListPtrZorCell torn;
    UnMergeVertex2(GetTopData()->GetSoftwareConfiguration(), _WorkingBody, static_cast<ZorVertex*>(_Duplicator->GetImage(vertex)),
                   &torn);
    for (int i = 2; i <= torn.Size(); i++) _JournalLocal->Report(ZorQelJournal::Creation, vertex, torn[i]);
  }
  for (ZorDomain* const domain : domains) domain->Complete();
}

// The journal leads from the edge to both borders of the tear, and when they are to be told apart, from each face to its own.
void ZorTopFrFShellUnfoldImpl::TearEdge(ZorEdge* iEdge, ZorListPtr<ZorDomain>& ioDomains) {
  auto* const copy = static_cast<ZorEdge*>(_Duplicator->GetImage(iEdge));
  ZorListPtrZorCell faces, edges;
  if (UnMergeEdge(GetTopData()->GetSoftwareConfiguration(), _WorkingBody, copy, ioDomains, &faces, &edges) != 0)
    ZorRaise(ZorErrors::TopOpIntBadTopology);
  for (int i = 1; i <= edges.Size(); i++) {
    if (edges[i] != copy) _JournalLocal->Report(ZorQelJournal::Creation, iEdge, edges[i]);
    if (_DifferentiatesTornEdges) _JournalLocal->Report(ZorQelJournal::Creation, faces[i], edges[i]);
  }
}

ZorCell* ZorTopFrFShellUnfoldImpl::GetTornImage(ZorCell* iCell) { return _Duplicator ? _Duplicator->GetImage(iCell) : iCell; }

// The same wire on the torn skin; null unless it consists of edges of the skin.
ZorBody* ZorTopFrFShellUnfoldImpl::MakeTornWire(const ZorBody* iWire) const {
  ZorListPtrZorCell edges;
  std::vector<short> senses;
  for (const ZorDomain::Entry& entry : iWire->GetDomain(1)->GetEntries()) {
    edges.Append(_Duplicator->GetImage(entry.Cell));
    senses.push_back(entry.Orientation);
  }
  return edges.Locate(nullptr) ? nullptr : ZorTopBuilder(GetFactory()).CreateBody(edges, senses.data());
}

// Of all faces of the body round a vertex inside it, together: a whole turn where they can lie flat without a gap or an overlap.
static double GetAngleAround(const ZorBodyTable& iTable, const ZorVertex* iVertex) {
  std::vector<const ZorFace*> faces;
  for (const std::int32_t edge : iTable.EdgesOf(iTable.IndexOf(iVertex)))
    for (const ZorBodyTable::FaceUse& use : iTable.FacesOf(edge))
      faces.push_back(iTable.Faces()[static_cast<std::size_t>(use.Face)]);
  std::ranges::sort(faces);
  faces.erase(std::unique(faces.begin(), faces.end()), faces.end());
  double sum = 0;
  for (const ZorFace* const face : faces)
    for (const ZorUse<ZorDomain>& loop : face->OwnDomains()) {
      const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(loop);
      for (std::size_t i = 0; i < edges.size(); i++) {
        const ZorDirectedEdge &arriving = edges[i], &leaving = edges[(i + 1) % edges.size()];
        if (arriving.GetLastVertex() != iVertex) continue;
        ZorMathDirection normal;
        const ZorPCurve* const border = leaving.Edge->GetPCurve(face, leaving.Orientation);
        if (!border || !face->GetNormal(
                           border->EvalSurParam(leaving.Edge->GetEdgeCurve()->Convert(leaving.GetFirstParam(), border)), normal))
          return 0;
        sum += leaving.GetTangent(leaving.GetFirstParam()).GetAngleTo(-arriving.GetTangent(arriving.GetLastParam()), normal);
      }
    }
  return sum;
}

// Vertices inside the skin where it is bent sharply: not all around them can lie flat. A single fold through a vertex can, and so
// can several that leave its faces one turn together, as on a map that is folded twice, or where the corner is hardly one.
ZorListPtrZorCell ZorTopFrFShellUnfoldImpl::FindClosedSharpCorners() const {
  const ZorBodyTable& table = _WorkingBody->GetTable();
  ZorListPtrZorCell corners;
  for (ZorVertex* const vertex : table.Vertices()) {
    const std::span<const std::int32_t> edges = table.EdgesOf(table.IndexOf(vertex));
    if (edges.size() <= 2) continue;
    ZorListPtrZorEdge sharp;
    bool isOpen = false;
    for (const std::int32_t index : edges) {
      ZorEdge* const edge = table.Edges()[static_cast<std::size_t>(index)];
      const std::span<const ZorBodyTable::FaceUse> faces = table.FacesOf(index);
      isOpen = isOpen || faces.size() < 2 || _EdgesToTear.Locate(edge);
      if (isOpen) break;
      if (TopologicalBasic::CheckNormalContinuity(nullptr, table.Faces()[static_cast<std::size_t>(faces[0].Face)],
                                                  table.Faces()[static_cast<std::size_t>(faces[1].Face)], vertex) == 1)
        sharp.Append(edge);
    }
    if (isOpen || sharp.Size() == 0) continue;
    if (sharp.Size() == 2 && TopologicalBasic::CheckTangencyContinuity(sharp[1], sharp[2], vertex) == 2) continue;
    if (std::abs(GetAngleAround(table, vertex) - Zor2PI) <= GetFactory()->GetResolution(1)) continue;
    corners.Append(vertex);
  }
  return corners;
}

void ZorTopFrFShellUnfoldImpl::GetEdgesAtClosedSharpCorners(const ZorListPtrZorEdge& iEdges, ZorListPtrZorEdge& oAtCorners,
                                                            ZorListPtrZorEdge& oOthers) {
  oAtCorners.Empty();
  oOthers.Empty();
  const ZorListPtrZorCell corners = iEdges.Size() > 0 ? FindClosedSharpCorners() : ZorListPtrZorCell();
  for (ZorEdge* const edge : iEdges) {
    const bool isAtCorner = edge && (corners.Locate(edge->GetStartVertex()) || corners.Locate(edge->GetEndVertex()));
    (isAtCorner ? oAtCorners : oOthers).Append(edge);
  }
}

ZorListPtrZorEdge ZorTopFrFShellUnfoldImpl::ComputeEdgesToTear(int iReset) {
  if (iReset) {
    _CommonEdgeCount = 0;
    _EdgesMustToTear.Empty();
  }
  const ZorBodyTable& table = _WorkingBody->GetTable();
  std::map<std::pair<std::int32_t, std::int32_t>, ZorListPtrZorEdge> commonEdges;  // of two faces
  for (std::size_t edge = 0; edge < table.Edges().size(); edge++)
    if (const std::span<const ZorBodyTable::FaceUse> faces = table.FacesOf(static_cast<int>(edge)); faces.size() == 2)
      commonEdges[std::minmax(faces[0].Face, faces[1].Face)].Append(table.Edges()[edge]);
  ZorListPtrZorEdge result;
  for (const auto& [faces, edges] : commonEdges) {
    ZorListPtrZorEdge accepted;
    for (ZorEdge* const edge : edges) {
      if (_EdgesMustToTear.Locate(edge)) continue;
      ZorListPtrZorEdge candidates = _EdgesMustToTear;
      if (!iReset) candidates.Append(_EdgesToTear);
      if (!candidates.Locate(edge)) candidates.Append(edge);
      if (AreEdgesToTear(candidates)) accepted.Append(edge);
    }
    for (ZorEdge* const edge : accepted)
      if (!_EdgesToTear.Locate(edge)) result.Append(edge);
    if (!iReset) continue;
    _CommonEdgeCount += edges.Size();
    if (edges.Size() > 1 && accepted.Size() == edges.Size()) ClusterTheEdgesIfPossible(edges);
  }
  return result;
}
