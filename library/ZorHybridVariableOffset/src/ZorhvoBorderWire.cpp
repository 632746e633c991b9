/*
 * Follows the border edges of one skin to their images in the assembled body and works out there
 * which constraint wires the skin gets. CreateLinkCells builds link edges and vertices that skins
 * share through the context, and makes touching skins neighbours. CreateFinalWires sorts the links
 * that are alive into subsets. CheckFinalWires and TransferFinalWires read these subsets, so they
 * come after it, and the check comes first because it may switch wires off.
 */
#include "ZorhvoErrors.h"
#include "ZorhvoLinkCells.h"
#include "ZorhvoUtil.h"
#include "cut/ZorHybAssemble.h"
#include "system/ZorNamedErrors.h"

ZorhvoBorderWire::ZorhvoBorderWire(ZorhvoConstraintsComputerContext& ioContext, ZorhvoInitShellBody& iOwner,
                                   const ZorDomain* iWire)
    : ZorhvoAlgoElt(ioContext, ioContext.BorderWires), _Context(ioContext), _Owner(iOwner) {
  for (const ZorDomain::Entry& entry : iWire->GetEntries())
    _Edges.push_back(std::make_unique<ZorhvoBorderEdge>(static_cast<ZorEdge*>(entry.Cell.Get()), *this));
}
ZorhvoBorderWire::~ZorhvoBorderWire() = default;

ZorListPtrZorCell ZorhvoBorderWire::GetEdges() const {
  ZorListPtrZorCell edges;
  for (const std::unique_ptr<ZorhvoBorderEdge>& edge : _Edges) edges.Append(edge->Edge);
  return edges;
}

void ZorhvoBorderWire::CreateLinkCells(const ZorHybAssemble& iAssembly, const ZorBody* iAssembled, short iOrientation) {
  // An edge can have several images, and each image gets one link edge. If another border edge
  // already led to the same image, its link is found and taken over instead of made anew.
  for (const std::unique_ptr<ZorhvoBorderEdge>& edge : _Edges)
    for (ZorEdge* image : iAssembly.GetImages(edge->Edge)) {
      auto* link = ZorhvoFindLinkCell<ZorhvoLinkEdge>(_Context, image);
      ZorhvoInitShellBody* other = nullptr;
      if (link) {
        link->Combine(_Owner);
        // Two border edges may share a link, as where two skins touch. A third one means that
        // skins overlap, and the error is raised before it is added.
        if (link->BorderEdges.size() > 1) {
          ZorhvoTell("Some input skins are overlaping.");
          ZorhvoUtil::RaiseAt(ZorErrors::TopOpInVarOffSkinsOverlap_ERR_7637, ZorhvoUtil::CreateBody(_Context, image));
        }
        other = &link->BorderEdges.front()->Wire._Owner;
      } else {
        link = new ZorhvoLinkEdge(_Context, image, _Owner);
        link->ComputeSharpness(iAssembled, iOrientation);
      }
      link->AddBorderEdge(*edge);
      for (ZorVertex* vertex : {image->GetStartVertex(), image->GetEndVertex()}) {
        auto* end = ZorhvoFindLinkCell<ZorhvoLinkVertex>(_Context, vertex);
        if (end)
          end->Combine(_Owner);
        else
          end = new ZorhvoLinkVertex(_Context, vertex, _Owner);
        link->AddVertex(*end);
      }
      const bool isSmooth = link->GetSharpness() == ZorhvoLinkEdge::Sharpness::Smooth;
      // Both skins learn of each other. The other owner can be this very skin, when two of its own
      // border edges meet, and then there is no neighbour to add. Contacts that aren't smooth
      // count only with the option.
      if (other && other != &_Owner && (isSmooth || _Context.Options.DevR18TrimExtrapol)) {
        other->AddNeighbour(_Owner, isSmooth);
        _Owner.AddNeighbour(*other, isSmooth);
      }
    }
}

bool ZorhvoBorderWire::IsIsolated() const {
  // An edge with two images makes the wire not isolated, and so does a link that a second border
  // edge shares.
  return std::ranges::all_of(_Edges, [](const std::unique_ptr<ZorhvoBorderEdge>& iEdge) {
    return iEdge->LinkEdges.size() == 1 && iEdge->LinkEdges.front()->BorderEdges.size() <= 1;
  });
}

void ZorhvoBorderWire::CollectFacesWithAliveLinkEdges(ZorListPtrZorFace& ioFaces) const {
  for (const std::unique_ptr<ZorhvoBorderEdge>& edge : _Edges) {
    ZorFace* const face = ZorhvoUtil::GetBoundedFace(edge->Edge, _Owner.GetBody());
    if (std::ranges::any_of(edge->LinkEdges, &ZorhvoLinkEdge::IsAlive) && ioFaces.Locate(face) == 0) ioFaces.Append(face);
  }
}

// Link edges with equal final constraints belong together, first to those that were met last.
void ZorhvoBorderWire::CreateFinalWires() {
  // TryAdd takes the link in when it fits, and none_of stops there, so a new subset is made only
  // after all the existing ones refused.
  for (const std::unique_ptr<ZorhvoBorderEdge>& edge : _Edges)
    for (ZorhvoLinkEdge* link : edge->LinkEdges)
      if (link->IsAlive &&
          std::none_of(_SubSets.rbegin(), _SubSets.rend(), [&](ZorhvoLinkEdgeSubSet* iSubSet) { return iSubSet->TryAdd(*link); }))
        _SubSets.push_back(new ZorhvoLinkEdgeSubSet(_Context, *link));
  // Wires wait until every link has found its subset.
  for (ZorhvoLinkEdgeSubSet* subSet : _SubSets) subSet->CreateFinalWires();
}

// Constant wires with different values may not meet, unless one of them only tells what lies beyond a sharp edge.
void ZorhvoBorderWire::CheckFinalWires() {
  std::vector<ZorhvoFinalWire*> wires;
  for (const ZorhvoLinkEdgeSubSet* subSet : _SubSets)
    if (subSet->GetFinalConstraint().Kind != ZorhvoFinalConstraint::Variable)
      for (ZorhvoFinalWire* wire : subSet->GetFinalWires())
        if (wire->IsAlive) wires.push_back(wire);
  for (std::size_t i = 0; i < wires.size(); i++)
    for (std::size_t j = i + 1; j < wires.size(); j++)
      for (ZorVertex* end : ZorhvoUtil::GetEnds(wires[i]->GetBody()))
        for (const ZorVertex* other : ZorhvoUtil::GetEnds(wires[j]->GetBody())) {
          if (!ZorhvoUtil::AreVerticesClose(end, other, _Context.LengthTolerance)) continue;
          const ZorhvoFinalConstraint &first = wires[i]->SubSet.GetFinalConstraint(),
                                      &second = wires[j]->SubSet.GetFinalConstraint();
          // With different kinds, a Constant first wire switches off the second; otherwise the
          // first goes. Two wires of one kind with unequal constraints are a Tearing at the shared
          // end, which is fatal. The new anomaly isn't stored here because it registers itself
          // with the context.
          if (first.Kind != second.Kind)
            (first.Kind == ZorhvoFinalConstraint::Constant ? wires[j] : wires[i])->IsAlive = false;
          else if (!first.IsEqual(second, _Context))
            new ZorhvoAnomaly(_Context, ZorhvoAnomaly::Tearing, end);
        }
}

int ZorhvoBorderWire::TransferFinalWires() {
  int count = 0;
  for (const ZorhvoLinkEdgeSubSet* subSet : _SubSets)
    for (const ZorhvoFinalWire* wire : subSet->GetFinalWires())
      if (wire->IsAlive) {
        _Owner.ConstraintWires.push_back(wire->GetConstraintWire());
        count++;
      }
  return count;
}

void ZorhvoBorderWire::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  ioOutput << "  _InitBody = " << ZorhvoAlgoEltLabel{&_Owner, 6} << "\n  Nb BorderEdges    = " << _Edges.size() << "\n";
  for (const std::unique_ptr<ZorhvoBorderEdge>& edge : _Edges) ZorhvoUtil::DumpTag(ioOutput, "  _InitEdge", edge->Edge);
}
