/*
 * Builds a graph whose nodes are the polyline supports of an operation and whose links tell how
 * two supports meet: convex (1), concave (-1) or mixed (0), each with two radii. Build works in
 * passes: supports with common border edges are linked first, then the neighbours of certain
 * supports are linked to one another, and lastly linked planes that lie too close give a warning.
 * Later passes walk the links of earlier ones, so their order matters. Supports and link positions
 * count from 1, and 0 means none. The queries at the end read the graph by support number.
 */
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoFilletRadiiSpecification.h"
#include "SupportTools.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

using Connexion = ZorAutoBasePolyLineSupportConnexion;
using SupportGraph = ZorAutoBaseSupportGraph;
using Link = ZorAutoFilletFaceLink;

// The three containers grow together, so that entry n - 1 of the neighbours and of the positions
// belongs to support n. Appending to one alone would shift the later lookups.
void SupportGraph::AddSupport(ZorAutoBasePolyLineSupport* iSupport) {
  _Supports.Append(iSupport);
  _Neighbours.emplace_back();
  _Positions.emplace_back();
}

// Doubles as the range check of the other methods: null stands for a number below 1 or above the
// count of supports.
const SupportGraph::Neighbours* SupportGraph::FindNeighbours(int iSupport) const {
  return iSupport < 1 || iSupport > GetNbSupports() ? nullptr : &_Neighbours[static_cast<std::size_t>(iSupport) - 1];
}

// Stores one direction, so joining two supports takes a second call with the numbers swapped. A
// repeated neighbour would enter the list again while FindNeighbour went on answering the first
// position, since emplace keeps an existing entry. LinkByCommonEdges and
// LinkThroughCommonNeighbour therefore look for a link before they add one.
HRESULT SupportGraph::AddLink(int iSupport, int iNeighbour, const Link& iLink) {
  if (!FindNeighbours(iSupport)) {
    ZorQelnull();
    return E_FAIL;
  }
  const std::size_t place = static_cast<std::size_t>(iSupport) - 1;
  _Neighbours[place].push_back({iNeighbour, iLink});
  // Read after the push_back, the size is the 1-based position of the new link: the first
  // neighbour gets 1.
  _Positions[place].emplace(iNeighbour, static_cast<int>(_Neighbours[place].size()));
  return S_OK;
}

int SupportGraph::GetNbNeighbours(int iSupport) const {
  const Neighbours* const neighbours = FindNeighbours(iSupport);
  return neighbours ? static_cast<int>(neighbours->size()) : 0;
}

int SupportGraph::GetNeighbour(int iSupport, int iPosition) const {
  if (iPosition < 1 || iPosition > GetNbNeighbours(iSupport)) return 0;
  return (*FindNeighbours(iSupport))[static_cast<std::size_t>(iPosition) - 1].Support;
}

// The pointer leads into the graph's own storage, so a change made through it changes the link.
// Don't keep it across an AddLink for the same support, which may move the entries.
Link* SupportGraph::GetLink(int iSupport, int iPosition) {
  if (iPosition < 1 || iPosition > GetNbNeighbours(iSupport)) return nullptr;
  return &_Neighbours[static_cast<std::size_t>(iSupport) - 1][static_cast<std::size_t>(iPosition) - 1].Link;
}

// Answers from the hash map instead of walking the list; 0 means not linked, or no such support.
int SupportGraph::FindNeighbour(int iSupport, int iNeighbour) const {
  if (!FindNeighbours(iSupport)) return 0;
  const std::unordered_map<int, int>& positions = _Positions[static_cast<std::size_t>(iSupport) - 1];
  const auto found = positions.find(iNeighbour);
  return found == positions.end() ? 0 : found->second;
}

// The shell under treatment, as the run's thread sees it.
struct Connexion::Shell {
  const ZorAutoBaseAtomicOperation* Operation;
  ZorAutoBaseThreadContext* Context;
  const ZorPersistentSkin* Skin;
  const ZorShell* Domain;
  const ZorBody* Body;
};

void Connexion::Build(ZorAutoBaseAtomicOperation* iAtomicOperation, bool iWithVertices) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorPersistentSkin* const skin = iAtomicOperation ? iAtomicOperation->GetPersistentSkin() : nullptr;
  const Shell shell{iAtomicOperation, context, skin, skin ? skin->GetShell(context) : nullptr,
                    skin ? skin->GetBody(context) : nullptr};
  // Domain and Body come from the skin, and the skin from the operation, so testing these two
  // covers all four. The passes below use Operation and Skin unchecked.
  if (!shell.Domain || !shell.Body) {
    ZorQelnull();
    return;
  }
  ZorListPtrZorEdge livingDeadEdges;
  FillSupportGraph(shell, iWithVertices, livingDeadEdges);
  // An edge that is neither convex nor concave makes no link, so the graph may lack one that the
  // next pass would build on. In that case the edges are reported and the neighbours stay
  // unjoined.
  if (livingDeadEdges.Size() == 0)
    LinkSupportsThroughCommonNeighbour();
  else
    ReportLivingDeadEdges(livingDeadEdges);
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R18SP5)) CheckAdjacentSupports(shell);
}

// A negative radius means that none was given and the specification's is taken, while 0 counts as
// given. Convex 3.0 with concave -1 gives 3.0 and the specification's concave radius.
Link Connexion::MakeLink(int iKind, double iConvexRadius, double iConcaveRadius) const {
  Link link;
  link.SetKind(iKind);
  link.SetFirstRadius(iConvexRadius < 0 ? _RadiiSpecification->GetConvexRadius() : iConvexRadius);
  link.SetSecondRadius(iConcaveRadius < 0 ? _RadiiSpecification->GetConcaveRadius() : iConcaveRadius);
  return link;
}

// Avoids comparing every support with every other: the first pass lists the supports along each
// border edge, the second reads its candidates from these lists. The first must be complete before
// the second starts, as the last support can still extend a list. A null support ends the method
// before any link is made.
void Connexion::FillSupportGraph(const Shell& iShell, bool iWithVertices, ZorListPtrZorEdge& ioLivingDeadEdges) {
  const int count = iShell.Operation->GetNumberOfPolyLineSupports();
  ZorCellIndex numbers;
  std::vector<std::vector<int>> supportsOfEdges;
  for (int i = 1; i <= count; i++) {
    ZorAutoBasePolyLineSupport* const support = iShell.Operation->GetPolyLineSupport(i);
    if (!support) return;
    _Graph.AddSupport(support);
    for (const ZorEdge* const edge : support->GetBorderEdges()) {
      std::int32_t& number = numbers[edge];
      // A new edge gets the current count of lists as its number, so numbers run from 0 and index
      // supportsOfEdges directly. As number is a reference, the assignment also records it in the
      // index.
      if (number == ZorCellIndex::Absent) {
        number = static_cast<std::int32_t>(supportsOfEdges.size());
        supportsOfEdges.emplace_back();
      }
      supportsOfEdges[static_cast<std::size_t>(number)].push_back(i);
    }
  }

  for (int i = 1; i <= count; i++) {
    ZorAutoBasePolyLineSupport* const support = _Graph.GetSupport(i);
    std::vector<int> others;
    // Taking higher numbers alone handles each pair once and leaves out the support itself. For an
    // edge between supports 2 and 5, i = 2 finds 5 and i = 5 finds nothing.
    for (const ZorEdge* const edge : support->GetBorderEdges())
      std::ranges::copy_if(supportsOfEdges[static_cast<std::size_t>(numbers.Find(edge))], std::back_inserter(others),
                           [i](int other) { return other > i; });
    // Supports with three common edges come up three times here. Since unique drops only adjacent
    // repeats, the sort has to come first.
    std::ranges::sort(others);
    others.erase(std::unique(others.begin(), others.end()), others.end());
    for (const int other : others) LinkByCommonEdges(iShell, i, other, iWithVertices, ioLivingDeadEdges);

    // Such a support becomes its own neighbour, with kind 0. Passes that need two different
    // supports have to skip this link.
    if (support->AsFilletSupport() && support->GetNbConfrontationSides() > 0 &&
        ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle())) {
      _Graph.AddLink(i, i, MakeLink(0));
      _GraphFilled = true;
    }
  }
}

// The edges of a shell that was drawn out at its borders are others than the caller's.
static bool IsSameEdge(const ZorPersistentCellFactory& iCells, const ZorEdge* iFirst, const ZorEdge* iSecond) {
  if (iFirst == iSecond) return true;
  // Different edges count as the same when at least one persistent cell stands behind both.
  ZorListPtrZorPersistentCell common = iCells.GetPersistentCells(iFirst);
  common.Intersect(iCells.GetPersistentCells(iSecond));
  return common.Size() > 0;
}

// Runs over the common edges twice, because a link is made with both radii at once. In a single
// loop, the link made at the first edge would miss a radius that belongs to a later one.
void Connexion::LinkByCommonEdges(const Shell& iShell, int iFirst, int iSecond, bool iWithVertices,
                                  ZorListPtrZorEdge& ioLivingDeadEdges) {
  ZorListPtrZorEdge edges;
  ZorListPtrZorVertex vertices;
  _Graph.GetSupport(iFirst)->GetCommonBorderEdges(_Graph.GetSupport(iSecond), edges, iWithVertices ? &vertices : nullptr);
  for (const ZorVertex* const vertex : vertices) AddVertexSupportGroup(vertex, iShell.Body);

  const bool hasOwnRadii = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_MultiRadius);
  // Stays -1 when no edge brings its own radius, which MakeLink replaces by the specification's.
  // If several radius data match, the last one counts.
  double convexRadius = -1, concaveRadius = -1;
  std::vector<std::pair<ZorEdge*, short>> convexities;
  for (ZorEdge* const edge : edges) {
    const std::optional<ZorTopSharpness> sharpness = FindSharpness(Oracle(), edge, iShell.Domain, iShell.Body);
    // An edge without a sharpness is traced and dropped: it makes no link and isn't reported as
    // living dead either.
    if (!sharpness) {
      AutoFilletTrace("ZorAutoBasePolyLineSupport::FillSupportGraph: Incoherency detected");
      continue;
    }
    convexities.emplace_back(edge, sharpness->Convexity);
    if (!hasOwnRadii) continue;
    for (const ZorAutoFilletRadiusData* const data : _RadiusData)
      if (IsSameEdge(*Oracle()->GetPersistentCellFactory(), data->Edge, edge))
        (sharpness->Convexity == -1 ? concaveRadius : convexRadius) = data->Radius;
  }

  // With convexities 1, 1 and -1, the first edge makes the link with kind 1, the second leaves it
  // alone and the third sets it to 0. It then stays 0, whatever edges follow.
  for (const auto& [edge, convexity] : convexities) {
    if (convexity != 1 && convexity != -1) {
      ioLivingDeadEdges.Append(edge);
      continue;
    }
    Link* const link = _Graph.FindLink(iFirst, iSecond);
    if (!link) {
      const Link made = MakeLink(convexity, convexRadius, concaveRadius);
      _Graph.AddLink(iFirst, iSecond, made);
      _Graph.AddLink(iSecond, iFirst, made);
      _GraphFilled = true;
    } else if (link->GetKind() != convexity) {
      // Both directions are added together, so a missing way back means a broken graph. They must
      // also change together, or the kind would depend on the order in which the supports are
      // asked for.
      Link* const back = _Graph.FindLink(iSecond, iFirst);
      if (!back) AutoFilletInternalError();
      link->SetKind(0);
      back->SetKind(0);
    }
  }
}

// Records the supports around a vertex, all or nothing: one bordered face without a support drops
// the whole group.
void Connexion::AddVertexSupportGroup(const ZorVertex* iVertex, const ZorBody* iBody) {
  ZorListPtrZorAutoBasePolyLineSupport group;
  for (const ZorFace* const face : ZorTopTools::GetBorderedFaces(iVertex, iBody)) {
    ZorAutoBasePolyLineSupport* const support = ZorAutoBasePolyLineSupport::GetFromFace(face);
    if (!support) return;
    group.Append(support);
  }
  // Has to come before the tags are counted, since several faces of one support may meet at the
  // vertex and each remaining support gets one tag.
  group.RemoveDuplicates();
  ZorRawCollint anyTags;
  for (int i = 0; i < group.Size(); i++) anyTags.Append(0);
  _VertexGroups.AddGroup(group, anyTags);
}

// Links the neighbours of each support in _LinkedSupports with one another. Neighbours with kinds
// 1 and 1 are joined with kind 1, those with 1 and -1 with kind 0. Links added here count as
// neighbours when a later support is handled, so the order of the supports can affect the outcome.
void Connexion::LinkSupportsThroughCommonNeighbour() {
  const int count = _Graph.GetNbSupports();
  for (int i = 1; i <= count; i++) {
    if (_LinkedSupports.Locate(_Graph.GetSupport(i)) == 0) continue;
    std::vector<std::pair<int, int>> neighbours;  // with the kinds of their links
    for (int position = 1; position <= _Graph.GetNbNeighbours(i); position++)
      if (const int neighbour = _Graph.GetNeighbour(i, position); neighbour != i)
        neighbours.emplace_back(neighbour, _Graph.GetLink(i, position)->GetKind());
    // Makes new links appear by support number, independent of the order in which the neighbours
    // were linked.
    std::ranges::sort(neighbours);
    for (const auto& [from, fromKind] : neighbours)
      for (const auto& [to, toKind] : neighbours) {
        if (from == to) continue;
        const int kind = fromKind == toKind ? fromKind : 0;
        LinkThroughCommonNeighbour(from, to, kind);
        LinkThroughCommonNeighbour(to, from, kind);
      }
  }
}

// A new link is marked as made through a common neighbour. An existing one keeps its radii, and
// its kind falls to 0 only if the switch is off and a nonzero kind disagrees with it.
void Connexion::LinkThroughCommonNeighbour(int iFrom, int iTo, int iKind) {
  Link* const known = _Graph.FindLink(iFrom, iTo);
  if (!known) {
    Link link = MakeLink(iKind);
    link.SetThroughCommonNeighbour();
    _Graph.AddLink(iFrom, iTo, link);
  } else if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP5) && iKind != 0 && known->GetKind() != iKind) {
    known->SetKind(0);
  }
}

// Planes that look at each other, with a part of the first one right above the second, closer than two balls beside each other.
static bool AreTooClose(const ZorFace* iFirst, const ZorFace* iSecond, const ZorShell* iShell, double iLargestRadius) {
  // The casts rely on both faces lying on planes, which CheckAdjacentSupports makes sure of when
  // it collects them.
  const ZorMathPlane first = static_cast<const ZorPlane*>(iFirst->GetSurface())->GetMathPlane();
  const ZorMathPlane second = static_cast<const ZorPlane*>(iSecond->GetSurface())->GetMathPlane();
  const ZorMathVector normal = first.GetNormal();
  if (!normal.IsParallel(second.GetNormal())) return false;
  // The offset along a normal of length 1 is the distance between the planes. With a largest
  // radius of 5, planes 12 apart end here and planes 10 apart go on.
  if (std::abs((second.GetOrigin() - first.GetOrigin()) * normal) > 2 * iLargestRadius) return false;

  const ZorSurParam inside = iFirst->GetInsideParam();
  ZorMathDirection firstNormal, secondNormal;
  iFirst->GetNormal(inside, firstNormal);
  iSecond->GetNormal(iSecond->GetInsideParam(), secondNormal);
  // The orientations turn the face normals into directions within the shell. Normals (0,0,1) and
  // (0,0,-1) with orientations 1 and 1 give -1 and go on; with orientations 1 and -1 they give 1
  // and end here.
  const int sides = iShell->GetOrientation(iFirst) * iShell->GetOrientation(iSecond);
  if (sides * (firstNormal * secondNormal) >= 0) return false;

  // One inside point stands for the whole first face, so swapping the faces can change the answer.
  // The caller meets each linked pair in both orders, as links run both ways.
  const ZorMathPoint2D foot = second.Project(iFirst->GetSurface()->EvalPoint(inside));
  return ZorFindPosition(iSecond, {foot.X, foot.Y}).Side <= 0;
}

void Connexion::CheckAdjacentSupports(const Shell& iShell) {
  const double largest = std::max({0.0, _RadiiSpecification->GetConcaveRadius(), _RadiiSpecification->GetConvexRadius()});
  // One entry more than there are supports: entry 0 stays empty and support numbers index
  // directly.
  std::vector<ZorListPtrZorFace> planes(static_cast<std::size_t>(_Graph.GetNbSupports()) + 1);
  for (int i = 1; i <= _Graph.GetNbSupports(); i++)
    for (ZorFace* const face : ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iShell.Context, iShell.Skin,
                                                                                          _Graph.GetSupport(i)->GetFaces()))
      if (face->GetSurface()->IsATypeOf(ZorType::Plane)) planes[static_cast<std::size_t>(i)].Append(face);

  ZorListPtrZorCell tooClose;
  for (int i = 1; i <= _Graph.GetNbSupports(); i++)
    for (int position = 1; position <= _Graph.GetNbNeighbours(i); position++) {
      const int neighbour = _Graph.GetNeighbour(i, position);
      if (neighbour == i) continue;
      for (ZorFace* const face : planes[static_cast<std::size_t>(i)])
        for (ZorFace* const other : planes[static_cast<std::size_t>(neighbour)])
          if (AreTooClose(face, other, iShell.Domain, largest)) {
            tooClose.Append(face);
            tooClose.Append(other);
          }
    }
  if (tooClose.Size() == 0) return;
  // A face can be close to several others, and a pair can be found in both orders, so the same
  // face may have been appended repeatedly.
  tooClose.RemoveDuplicates();
  Oracle()->SendWarning(ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletComputeAdjacent_ERR_8062, tooClose));
}

void Connexion::ReportLivingDeadEdges(const ZorListPtrZorEdge& iEdges) const {
  AttachErrorOfCells(Oracle(), ZorErrors::TopOpInAutoFilletLivingDeadEdge_6129, iEdges);
}

// Null comes with a notice when a support is null or has number 0, and without one when the two
// simply aren't linked. The numbers must match the order in which FillSupportGraph added the
// supports.
Link* Connexion::GetFaceLink(const ZorAutoBasePolyLineSupport* iFrom, const ZorAutoBasePolyLineSupport* iTo) {
  if (iFrom && iTo && iFrom->GetNumber() && iTo->GetNumber()) return _Graph.FindLink(iFrom->GetNumber(), iTo->GetNumber());
  ZorQelnull();
  return nullptr;
}

// 0 stands for a mixed link as well as for no link; use GetFaceLink to tell them apart.
short Connexion::GetFaceLinkKind(const ZorAutoBasePolyLineSupport* iFrom, const ZorAutoBasePolyLineSupport* iTo) {
  const Link* const link = GetFaceLink(iFrom, iTo);
  return static_cast<short>(link ? link->GetKind() : 0);
}

// A wanted kind of 0 takes all neighbours, and a link of kind 0 passes every filter. With kinds 1,
// 0 and -1, asking for 1 gives the first two. The results are appended to what the list already
// holds.
void Connexion::GetNeighbourSupports(const ZorAutoBasePolyLineSupport* iSupport,
                                     ZorListPtrZorAutoBasePolyLineSupport& ioNeighbours, short iKind) {
  ZorListPtrZorAutoBasePolyLineSupport neighbours;
  ZorRawCollint kinds;
  GetNeighbourSupportsAndLinkKinds(iSupport, neighbours, kinds);
  for (int i = 1; i <= neighbours.Size(); i++)
    if (iKind == 0 || kinds[i] == 0 || kinds[i] == iKind) ioNeighbours.Append(neighbours[i]);
}

// The two lists grow in step, so entry i of one belongs to entry i of the other if both come in
// with equal length. A support linked to itself appears among its own neighbours.
void Connexion::GetNeighbourSupportsAndLinkKinds(const ZorAutoBasePolyLineSupport* iSupport,
                                                 ZorListPtrZorAutoBasePolyLineSupport& ioNeighbours, ZorRawCollint& ioKinds) {
  if (!iSupport) {
    ZorQelnull();
    return;
  }
  const int number = iSupport->GetNumber();
  for (int position = 1; position <= _Graph.GetNbNeighbours(number); position++) {
    ioNeighbours.Append(_Graph.GetSupport(_Graph.GetNeighbour(number, position)));
    ioKinds.Append(_Graph.GetLink(number, position)->GetKind());
  }
}
