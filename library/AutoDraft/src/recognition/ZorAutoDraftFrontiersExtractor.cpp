/*
 * Finds on each moldable support the frontiers where a draft would begin to run into obstacles.
 * Run builds the collidable polyhedra, then makes one pass, or three with both sides: the first
 * against both collidables, the others against one each. Each pass takes the supports of one body,
 * and PartitionVertices marks, refines and collects on a polyhedron made for the support. The
 * methods for single vertices, edges and nodes read _WorkingPolyhedron, _Collidable, _Pass and
 * _PassSide, so these must be set before the vertices are partitioned. A support that fails loses
 * its own frontiers but doesn't stop the rest.
 */
#include "AutoDraft/ZorAutoDraftFrontiersExtractor.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoDraft/ZorAutoDraftPolyPointContext.h"
#include "AutoDraft/ZorAutoDraftShell.h"
#include "AutoDraft/ZorAutoDraftStructuringElement.h"
#include "math/ZorMathConstants.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"

using Contexts = ZorAutoBaseUVWContextSet;
using Extractor = ZorAutoDraftFrontiersExtractor;
using Single = ZorAutoDraftSingleCollidablePolyhedron;
using SupportList = ZorListPtrZorAutoBasePolyLineSupport;
using BaseVertexAttribute = ZorAutoBasePolyhedronVertexAttribute;
using DraftVertex = ZorAutoDraftPolyhedronVertexAttribute;

ZorAutoDraftFrontierNode* ZorAutoDraftFrontierNode::AsDraftFrontierNode() { return this; }
std::unique_ptr<ZorAutoBasePolyPointContext> ZorAutoDraftFrontierNode::CreatePolyPointContext() const {
  return std::make_unique<ZorAutoDraftPolyPointContext>();
}

// Shell and tool are read again during Run, so they must live until it has ended.
Extractor::ZorAutoDraftFrontiersExtractor(ZorTopOracle* iOracle, ZorAutoDraftShell* iShell, const ZorAutoDraftTool* iTool,
                                          const Extractor::Supports& iSupports)
    : ZorAutoBaseFrontiersExtractor(iOracle, iTool->GetStructuringRadius(), iTool->GetTessellationSag(),
                                    iTool->GetTessellationStep()),
      _Shell(iShell),
      _Tool(iTool),
      _Supports(iSupports),
      _Direction(iTool->GetPullingDirection()),
      _CosAngle(std::cos(iTool->GetDraftAngle() * ZorDegreeToRadian)),
      _SinAngle(std::sin(iTool->GetDraftAngle() * ZorDegreeToRadian)) {}
Extractor::~ZorAutoDraftFrontiersExtractor() = default;
const char* Extractor::GetClassNameW() const { return "ZorAutoDraftFrontiersExtractor"; }

bool Extractor::CreateCollidablePolyhedra() {
  const auto create = [&](int side, const SupportList& obstacles) {
    // The cone gets the addresses of the tool's frames, not frames of its own.
    const Single::Cone cone{
        _CosAngle, _SinAngle, GetSag(), side, _Tool->GetMode(), &_Tool->GetToDraftFrame(), &_Tool->GetFromDraftFrame()};
    return Single::New(Oracle(), cone, obstacles, _Supports.Kept);
  };
  if (!_Tool->IsBothSides()) {
    _PositiveCollidable = create(1, _Supports.Obstacles);
    return _PositiveCollidable != nullptr;
  }
  SupportList positive, negative;
  // The body of an obstacle tells its side: 2 for side 1 and 3 for side -1. Obstacles of other
  // bodies go into neither list.
  for (ZorAutoBasePolyLineSupport* const support : _Supports.Obstacles) {
    if (support->GetPersistentBody() == _Shell->GetBody(2)) positive.Append(support);
    if (support->GetPersistentBody() == _Shell->GetBody(3)) negative.Append(support);
  }
  _PositiveCollidable = create(1, positive);
  _NegativeCollidable = create(-1, negative);
  if (!_PositiveCollidable || !_NegativeCollidable) return false;
  // Built on plain pointers to the two single ones, which the extractor must therefore keep as
  // long as this one is in use.
  _BothSidesCollidable =
      std::make_unique<ZorAutoDraftBothSidesCollidablePolyhedron>(Oracle(), _PositiveCollidable.get(), _NegativeCollidable.get());
  return true;
}

// Returns S_OK even if supports have failed; these show only in the output and by their missing
// frontiers.
HRESULT Extractor::Run(ZorAutoBaseProgressBar* ioBar, ZorAutoBaseFrontiers& ioFrontiers) {
  const ZorTimer timer;
  if (_Tool->IsBothSides()) ZorQelOutput::GetOut() << "> Initiate BothSides Mode\n";
  if (!CreateCollidablePolyhedra()) AutoFilletInternalError();
  if (_Tool->IsBothSides()) {
    ZorQelOutput::GetOut() << "< " << timer.GetCpu() << "\n";
    struct {
      ZorAutoDraftCollidablePolyhedron* Collidable;
      int Side;
    } const passes[] = {{_BothSidesCollidable.get(), 0}, {_PositiveCollidable.get(), 1}, {_NegativeCollidable.get(), -1}};
    _Pass = 0;
    for (const auto& pass : passes) {
      // _Pass is the index of the body as well, and IsOnExistingDraft uses it that way, so the
      // order of the passes can't be changed by itself: body 1 goes with side 0, body 2 with side
      // 1, body 3 with side -1.
      ++_Pass;
      _Collidable = pass.Collidable;
      _PassSide = pass.Side;
      ExtractFrontiersOf(_Shell->GetBody(_Pass), ioBar, ioFrontiers);
    }
  } else {
    _Collidable = _PositiveCollidable.get();
    ExtractFrontiersOf(_Shell->GetBody(), ioBar, ioFrontiers);
  }
  if (ZorAUTOOPDEBUG::IsPolyLineFrontierViewDebugEnabled()) ShowFrontiers(ioFrontiers);
  ZorQelOutput::GetOut() << " Time CPU" << timer.GetCpu() << "\n";
  return S_OK;
}

void Extractor::ExtractFrontiersOf(const ZorPersistentBody* iBody, ZorAutoBaseProgressBar* ioBar,
                                   ZorAutoBaseFrontiers& ioFrontiers) {
  // Runs over all moldable supports in each pass. Those of other bodies only move the progress bar
  // and give a chance to interrupt.
  for (int i = 1; i <= _Supports.Moldable.Size(); i++) {
    ZorAutoBasePolyLineSupport* const support = _Supports.Moldable[i];
    if (support->GetPersistentBody() == iBody) {
      const std::size_t before = ioFrontiers.size();
      // Counts as failed until PartitionVertices says otherwise, so a polyhedron that couldn't be
      // made and a caught exception both end in the clean-up below.
      HRESULT status = E_FAIL;
      try {
        _WorkingPolyhedron =
            ZorAutoDraftPolyhedron::New(Oracle(), support->AsDraftSupport(), GetSag(), GetStep(), &_Tool->GetToDraftFrame());
        if (_WorkingPolyhedron) {
          const ZorIPolyMesh& mesh = *_WorkingPolyhedron->GetMesh();
          ZorQelOutput::GetOut() << "  WorkingPolyhedron : " << mesh.GetNumberOfVertices() << " vertices, "
                                 << mesh.GetNumberOfTriangles() << " triangles\n";
          status = PartitionVertices(ioFrontiers);
          if (ZorAUTOOPDEBUG::IsPolyLineFrontierViewDebugEnabled() && ioFrontiers.size() > before)
            _WorkingPolyhedron->ShowMovabilityPolygons("PartitionVertices");
        }
      } catch (ZorXHContext& caught) {
        // Takes the error out of the exception into a handle that is gone at once, so the next
        // support can go on. Exceptions of other types aren't held up here.
        ZorHandle<ZorError>::Adopt(caught.Take());
      }
      if (status < 0) {
        ZorQelOutput::GetOut() << "~@@~ FrontiersExtractor step " << i << " failed\n";
        // Frontiers may have been added before the failure: if there were 5 and the support added
        // 2, the list goes back to 5.
        ioFrontiers.erase(ioFrontiers.begin() + static_cast<std::ptrdiff_t>(before), ioFrontiers.end());
      }
    }
    if (ioBar) ioBar->SetSubstep(i);
    // Stands outside the try block, so an exception from here ends the extraction and isn't taken
    // for a failed support.
    Oracle()->CheckForInterruption();
  }
}

// Each step works on what the one before left in the polyhedron, and the first negative result
// ends the chain. The frontiers are collected last, when the mesh no longer changes.
HRESULT Extractor::PartitionVertices(ZorAutoBaseFrontiers& ioFrontiers) {
  ZorAutoBasePolyhedron& polyhedron = *_WorkingPolyhedron;
  if (MarkVertices(polyhedron, *_Collidable, false) < 0 || ClassifyTriangles(polyhedron, true) < 0 ||
      ResetMixedTriangleVertices(polyhedron) < 0 || RefineWithCollidable(polyhedron, *_Collidable) < 0)
    return E_FAIL;
  constexpr int most = 100;
  int changes = 1, rounds = 0;
  // Goes on until a round changes nothing: counts of 7, 2 and 0 make 3 rounds. Using up all 100 is
  // no failure, but a negative count is, and it is caught below.
  for (; rounds < most && changes > 0; rounds++) changes = RefineLargeMixedTriangles(polyhedron, *_Collidable, false, false);
  ZorQelOutput::GetOut() << "lomzy FrontiersExtractor Iter = " << rounds << "\n";
  // The rounds above have changed the mesh, so its mixed triangles are reset and refined once more
  // before collecting.
  if (changes < 0 || ResetMixedTriangleVertices(polyhedron) < 0 || RefineWithCollidableAgain(polyhedron, *_Collidable) < 0)
    return E_FAIL;
  return CollectFrontiers(polyhedron, *_Collidable, ioFrontiers);
}

// Fails for a null vertex, for one that isn't a draft vertex and for one without contexts.
HRESULT Extractor::CreateStructuringElements(int, BaseVertexAttribute* ioAttribute,
                                             ZorListPtrZorAutoBaseStructuringElement& ioElements, bool) {
  const DraftVertex* const vertex = ioAttribute ? ioAttribute->AsDraftPolyhedronVertexAttribute() : nullptr;
  if (vertex && vertex->GetUVWContexts()) return CreateStructuringElementsAt(*vertex, ioElements);
  ZorQelnull();
  return E_FAIL;
}

// Appends one element for the side of the pass, or one for each side where _PassSide is 0; the one
// for side -1 looks against _Direction. They are made with new, and IsFreeAt deletes those it asks
// for.
HRESULT Extractor::CreateStructuringElementsAt(const DraftVertex& iVertex,
                                               ZorListPtrZorAutoBaseStructuringElement& ioElements) const {
  ZorMathPoint point;
  iVertex.GetPosition(point);
  for (const int side : {1, -1})
    if (_PassSide == side || _PassSide == 0)
      ioElements.Append(new ZorAutoDraftStructuringElement(point, _SinAngle, side > 0 ? _Direction : -_Direction,
                                                           iVertex.GetUVWContexts(), side, iVertex.GetSupport()->AsDraftSupport(),
                                                           ZorAutoDraftAngleTolerance));
  return S_OK;
}

// If all three corners lie on edges, a side of the triangle may still run across the inside of a
// face, which the corners alone don't show.
bool Extractor::HasOnlyEdgeVertices(int iTriangle) const {
  return std::ranges::all_of(_WorkingPolyhedron->GetMesh()->GetTriangle(iTriangle).Vertex, [&](int vertex) {
    const BaseVertexAttribute* const attribute = _WorkingPolyhedron->GetVertexAttribute(vertex);
    return attribute && attribute->GetUVWContexts() && !attribute->GetUVWContexts()->GetWContexts().empty();
  });
}

// The first turn of the loop only notes the face, the second compares it. Null also when either
// triangle has no draft attribute.
ZorFace* Extractor::GetCommonFace(int iTriangle, int iNeighbour) const {
  ZorFace* common = nullptr;
  for (const int triangle : {iTriangle, iNeighbour}) {
    ZorAutoBasePolyhedronTriangleAttribute* const attribute = _WorkingPolyhedron->GetTriangleAttribute(triangle);
    const auto* const ofDraft = attribute ? attribute->AsDraftPolyhedronTriangleAttribute() : nullptr;
    if (!ofDraft || (triangle != iTriangle && ofDraft->GetFace() != common)) return nullptr;
    common = ofDraft->GetFace();
  }
  return common;
}

// The cast relies on the second object of each collision being a support, so collisions with other
// objects must not be passed in.
static SupportList GetHitSupports(const ZorListPtrZorAutoBaseCollision& iCollisions) {
  SupportList supports;
  for (const ZorAutoBaseCollision* const collision : iCollisions)
    supports.Append(static_cast<ZorAutoBasePolyLineSupport*>(collision->GetSecondObject()));
  return supports;
}

// iAsked is a copy because Remove takes entries out of it. An empty one is contained in any list.
static bool HasAll(const SupportList& iSupports, SupportList iAsked) {
  if (iAsked.Size() > iSupports.Size()) return false;
  iAsked.Remove(iSupports);
  return iAsked.Size() == 0;
}

bool Extractor::IsCrossingEdge(BaseVertexAttribute* iFirst, BaseVertexAttribute* iSecond, int iTriangle, int iNeighbour) {
  const auto isColliding = [](const BaseVertexAttribute* end) { return end->GetState() == BaseVertexAttribute::Colliding; };
  // A neighbour of 0 means that the edge has a triangle on one side only.
  if (iNeighbour == 0 || !isColliding(iFirst) || !isColliding(iSecond)) return false;
  if (GetCommonFace(iTriangle, iNeighbour)) {
    if (HasOnlyEdgeVertices(iTriangle) || HasOnlyEdgeVertices(iNeighbour)) return true;
  }
  SupportList ofFirst = GetHitSupports(iFirst->GetCollisions()), ofSecond = GetHitSupports(iSecond->GetCollisions());
  if (ofFirst.Size() == 0 || ofSecond.Size() == 0) return false;
  // Tests the shorter list against the longer one. {A} and {A, B} leave nothing, so the edge isn't
  // crossing; {A} and {B, C} leave A, so the obstacles change on the way and a free place may lie
  // between.
  if (ofSecond.Size() <= ofFirst.Size()) std::swap(ofFirst, ofSecond);
  ofFirst.Remove(ofSecond);
  return ofFirst.Size() > 0;
}

// Borrows the contexts: they move into a probe vertex and come back at the end, so ioContexts is
// empty in between. It must hold contexts on entry, which is why FindCrossing tests the middle for
// null first.
bool Extractor::IsFreeAt(std::unique_ptr<Contexts>& ioContexts, const DraftVertex& iLike, SupportList* oHitSupports) {
  DraftVertex probe(std::move(ioContexts), iLike.GetTransformation(), iLike.GetSupport());
  ZorListPtrZorAutoBaseStructuringElement elements;
  ZorListPtrZorAutoBaseCollision collisions;
  CreateStructuringElementsAt(probe, elements);
  const bool isHit = _Collidable->CollideWithStructuringElements(elements, collisions, oHitSupports != nullptr);
  if (oHitSupports) *oHitSupports = GetHitSupports(collisions);
  // The lists don't delete their entries. The elements go while the probe still holds the contexts
  // they were made with.
  for (const ZorAutoBaseStructuringElement* const element : elements) delete element;
  for (const ZorAutoBaseCollision* const collision : collisions) delete collision;
  ioContexts = probe.TakeUVWContexts();
  return !isHit;
}

// Between two colliding vertices there may be a free place: where the obstacles of the one have ended and those of the other
// haven't begun.
bool Extractor::FindCrossing(BaseVertexAttribute* iFirst, BaseVertexAttribute* iSecond, int iTriangle, int iNeighbour,
                             ZorAutoBaseCollidablePolyhedron&, std::unique_ptr<Contexts>& oContexts) {
  const DraftVertex* const like = iFirst ? iFirst->AsDraftPolyhedronVertexAttribute() : nullptr;
  if (!like || !iSecond || !iFirst->GetUVWContexts() || !iSecond->GetUVWContexts() || !_Collidable) {
    ZorQelnull();
    return false;
  }
  const double sag = GetSag();
  const Contexts &atFirst = *iFirst->GetUVWContexts(), &atSecond = *iSecond->GetUVWContexts();
  // With a triangle on one side only, the halfway place is handed over without a search, and false
  // says that it isn't known to be free.
  if (iNeighbour == 0) {
    oContexts = Contexts::NewEdgeBarycenter(atFirst, 0.5, atSecond, 0.5, Oracle(), &sag);
    return false;
  }
  // Where a triangle has all its corners on edges, the places between are asked for on the common
  // face, if there is one.
  ZorFace* const face =
      HasOnlyEdgeVertices(iTriangle) || HasOnlyEdgeVertices(iNeighbour) ? GetCommonFace(iTriangle, iNeighbour) : nullptr;

  // Copies, as the ends move towards each other below while the vertices keep their contexts,
  // which are needed again after the loop.
  auto from = std::make_unique<Contexts>(atFirst), to = std::make_unique<Contexts>(atSecond);
  const auto between = [&](double ofTo) { return Contexts::NewEdgeBarycenter(*from, 1 - ofTo, *to, ofTo, Oracle(), &sag, face); };
  // Null for the collidable of both sides. No limits can be computed then, so both weights stay 0
  // and the first try is halfway; newer versions stop after it.
  Single* const single = _Collidable->AsSingleCollidablePolyhedron();
  bool mayMoveFrom = single != nullptr, mayMoveTo = single != nullptr;
  const bool isOlder = !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3);
  const int rounds = isOlder ? 2 : 5;
  for (int round = 0; round < rounds; round++) {
    // The ends are compared on the first face that both touch. Without one, the search is over.
    const ZorAutoBaseUVContext *ofFrom = nullptr, *ofTo = nullptr;
    for (const ZorAutoBaseUVContext& first : from->GetUVContexts())
      for (const ZorAutoBaseUVContext& second : to->GetUVContexts())
        if (!ofFrom && first.GetFace() == second.GetFace()) {
          ofFrom = &first;
          ofTo = &second;
        }
    ZorMathPoint start, end;
    if (!ofFrom || ofFrom->EvalPoint(start) != S_OK || ofTo->EvalPoint(end) != S_OK) break;

    // Where the way from each end gets free, as weights of the other end.
    double stay = 1, fromStart = 0, fromEnd = 0;
    if (mayMoveFrom) mayMoveFrom = single->ComputeLimitingPointWeights(start, end, stay, fromStart, nullptr);
    if (!mayMoveFrom) fromStart = 0;
    if (mayMoveTo) mayMoveTo = single->ComputeLimitingPointWeights(end, start, stay, fromEnd, nullptr);
    if (!mayMoveTo) fromEnd = 0;
    // A sum of 1 or more means that the stretches blocked from either end meet, with nothing free
    // between them.
    if ((single && !mayMoveFrom && !mayMoveTo) || fromStart + fromEnd >= 1) break;

    // With fromStart 0.2 and fromEnd 0.4, the places from 0.2 to 0.6 are left, and the middle is
    // at (0.2 + 1 - 0.4) / 2 = 0.4.
    auto middle = between((fromStart + 1 - fromEnd) / 2);
    if (!middle) break;
    SupportList hit;
    if (IsFreeAt(middle, *like, isOlder ? &hit : nullptr)) {
      oContexts = std::move(middle);
      return true;
    }
    if (isOlder) {  // it goes on between the middle and the end that has other obstacles
      // If the first vertex hits A, the second B and the middle A, the middle still belongs to the
      // first, and the search goes on between the middle and the second. If neither vertex has all
      // that the middle hits, it ends.
      const bool isLikeFirst = HasAll(GetHitSupports(iFirst->GetCollisions()), hit);
      if (!isLikeFirst && !HasAll(GetHitSupports(iSecond->GetCollisions()), hit)) break;
      // Has to be computed before the middle replaces an end, because between reads from and to as
      // they are at the time.
      auto limit = between(isLikeFirst ? 1 - fromEnd : fromStart);
      if (!limit) break;
      (isLikeFirst ? to : from) = std::move(limit);
      (isLikeFirst ? from : to) = std::move(middle);
      mayMoveFrom = mayMoveTo = single != nullptr;
      continue;
    }
    const double squareLength = (end - start).SquareNorm(), tolerance = Oracle()->Tolerance().SquareLength();
    const double gap = 1 - fromStart - fromEnd;
    // An end that moved by no more than the tolerance is stuck and isn't asked again. The search
    // stops when both are stuck or the gap itself is that short.
    mayMoveFrom = fromStart * fromStart * squareLength > tolerance;
    mayMoveTo = fromEnd * fromEnd * squareLength > tolerance;
    if (gap * gap * squareLength <= tolerance || (!mayMoveFrom && !mayMoveTo)) break;
    // Both places are computed before either end is replaced: with a new from, the weight for to
    // would refer to another stretch.
    auto nextFrom = mayMoveFrom ? between(fromStart) : nullptr, nextTo = mayMoveTo ? between(1 - fromEnd) : nullptr;
    if (nextFrom) from = std::move(nextFrom);
    if (nextTo) to = std::move(nextTo);
  }
  // The result is still false, but on a common face the halfway place is handed over. Without a
  // face oContexts is left as it was.
  if (face) oContexts = Contexts::NewEdgeBarycenter(atFirst, 0.5, atSecond, 0.5, Oracle(), &sag, face);
  return false;
}

ZorAutoBasePolyLineSupport* Extractor::GetFrontierSupport(BaseVertexAttribute*, BaseVertexAttribute*,
                                                          BaseVertexAttribute* iMiddle) {
  const DraftVertex* const middle = iMiddle ? iMiddle->AsDraftPolyhedronVertexAttribute() : nullptr;
  // A frontier point needs a support, so a middle vertex without one is an internal error and not
  // a case to pass over.
  if (!middle || !middle->GetSupport()) AutoFilletInternalError();
  return middle->GetSupport();
}

std::unique_ptr<ZorAutoBaseFrontierNode> Extractor::CreateFrontierNode(ZorAutoBasePolyLineSupport*, BaseVertexAttribute*,
                                                                       BaseVertexAttribute*, BaseVertexAttribute* iMiddle) {
  DraftVertex* const middle = iMiddle ? iMiddle->AsDraftPolyhedronVertexAttribute() : nullptr;
  const Contexts* const contexts = middle ? middle->GetUVWContexts() : nullptr;
  ZorMathPoint point;
  ZorMathVector normal(1, 0, 0);
  // Tested before anything is taken from the middle vertex, so it is unchanged when null is
  // returned.
  if (!contexts || contexts->GetUVContexts().empty() || contexts->GetUVContexts()[0].EvalPoint(point) != S_OK) {
    ZorQelnull();
    return nullptr;
  }
  contexts->GetUVContexts()[0].GetNormal(normal);
  // The limit moves out of the middle vertex, and its contexts follow below, so a vertex can yield
  // its node only once.
  auto node = std::make_unique<ZorAutoDraftFrontierNode>(point, normal, std::move(middle->GetLimit()));
  // Asked while the middle vertex still has its contexts, since the next line takes them away.
  node->IsOnExistingDraft = IsOnExistingDraft(*contexts);
  node->SetUVWContexts(middle->TakeUVWContexts());
  return node;
}

// At a straight edge of one that leans by the angle: such an edge ends the draft beside it.
bool Extractor::IsOnExistingDraft(const Contexts& iContexts) const {
  const ZorListPtrZorPersistentFace& drafts = _Tool->GetExistingDraftFaces();
  if (drafts.Size() == 0) return false;
  ZorListPtrZorFace faces;
  iContexts.GetFaces(faces);
  // The existing drafts are looked up in the body of the current pass, as the faces of the
  // contexts belong to that one.
  faces.Intersect(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(Oracle()->RetrieveThreadContext(),
                                                                             _Shell->GetBody(_Pass), drafts));
  if (faces.Size() == 0) return false;
  // For older versions touching such a face is enough. Newer ones also want a fitting edge, so a
  // place inside the face, with no edge, gives false.
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4)) return true;
  return std::ranges::any_of(iContexts.GetWContexts(), [this](const ZorAutoBaseWContext& place) {
    const ZorCurve* curve = place.GetEdge()->GetEdgeCurve();
    while (curve && curve->IsATypeOf(ZorType::EdgeCurve)) curve = static_cast<const ZorEdgeCurve*>(curve)->GetReferenceCurve();
    if (!curve || !curve->IsATypeOf(ZorType::Line)) return false;
    const ZorMathDirection along = static_cast<const ZorLine*>(curve)->GetMathLine().GetDirection();
    // A line may run up or down, so the sign is dropped. At 5 degrees the product must be about
    // 0.9962; the tolerance is applied to the cosines, not to the angles.
    return std::abs(std::abs(along * _Direction) - _CosAngle) <= ZorAutoDraftAngleTolerance;
  });
}
