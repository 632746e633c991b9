/*
 * Computes for each skin the lines where rolling balls begin to touch other skins. Run builds the
 * obstacles once for all supports and then treats the supports one by one. ExtractFrontiersOf sets
 * up _Collidable, meshes the skin as finely as its balls need, refines the mesh with their
 * collisions and collects the frontiers. The other methods serve that refinement and collection:
 * they say what to collide at a vertex, where to split an edge, whether a gap lies between two
 * colliding vertices and which contact a frontier node records. Those that lay balls on a place
 * read _Collidable, so it has to be set before.
 */
#include "AutoFillet/ZorAutoFilletFrontiersExtractor.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <ranges>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"
#include "AutoFillet/ZorAutoFilletPolyPointContext.h"
#include "AutoFillet/ZorAutoFilletPolyhedron.h"
#include "math/ZorMathPlane.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"

using Collision = ZorAutoFilletCollision;
using Extractor = ZorAutoFilletFrontiersExtractor;
using CollidablePolyhedron = ZorAutoFilletCollidablePolyhedron;
using BasePolyLineSupport = ZorAutoBasePolyLineSupport;
using Supports = ZorListPtrZorAutoBasePolyLineSupport;
using BaseVertexAttribute = ZorAutoBasePolyhedronVertexAttribute;

Extractor::ZorAutoFilletFrontiersExtractor(ZorTopOracle* iOracle, const ZorAutoBasePolyLineSupportSet* iSupports,
                                           ZorAutoBasePolyLineSupportConnexion* iConnexion, double iSag, double iStep,
                                           double iRecognitionTolerance, double iProximityRadius)
    : ZorAutoBaseFrontiersExtractor(iOracle, iProximityRadius, iSag, iStep),
      _Supports(iSupports),
      _Connexion(iConnexion),
      _RecognitionTolerance(iRecognitionTolerance),
      _FinestStep(iStep),
      _FixMix01(iOracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_FixMix01)) {}

const char* Extractor::GetClassNameW() const { return "ZorAutoFilletFrontiersExtractor"; }

HRESULT Extractor::Run(ZorAutoBaseProgressBar* ioBar, ZorAutoBaseFrontiers& ioFrontiers) {
  const auto start = std::chrono::steady_clock::now();
  const Supports& supports = _Supports->GetSupports();
  ZorQelOutput::GetOut() << "> Frontiers extractor: " << supports.Size() << " skins to consider\n";
  _Obstacles = std::make_unique<ZorAutoFilletObstacles>(Oracle(), supports, 0.2 * GetSag(), 16 * GetStep());
  ZorListPtrZorCell failedFaces;
  int treated = 0, failures = 0;
  ZorHandle<ZorError> firstError;
  const auto raiseFirstError = [&] {
    firstError->AddRef();
    firstError->Throw();
  };
  for (BasePolyLineSupport* const support : supports) {
    // Marks where the frontiers of this support begin, so that a failure can cut off its partial
    // result. With 7 before and 9 at the failure, the last 2 go.
    const std::size_t frontiersBefore = ioFrontiers.size();
    HRESULT status = S_OK;
    try {
      status = ExtractFrontiersOf(*support, ioFrontiers);
    } catch (ZorXHContext& caught) {
      // The exception skipped the reset at the end of ExtractFrontiersOf.
      _Collidable.reset();
      status = E_FAIL;
      const auto error = ZorHandle<ZorError>::Adopt(caught.Take());
      if (!firstError) firstError = error;
    }
    ++treated;
    if (status < 0) {
      ZorQelOutput::GetOut() << "~@@~ FrontiersExtractor skin " << treated << " failed\n";
      // Without this switch a caught error ends the whole run at once. A failure that came as a
      // mere status lets the run go on with the next support in either case.
      if (firstError && !Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP4)) raiseFirstError();
      ioFrontiers.erase(ioFrontiers.begin() + static_cast<std::ptrdiff_t>(frontiersBefore), ioFrontiers.end());
      failedFaces.Append(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
          Oracle()->RetrieveThreadContext(), support->GetPersistentBody(), support->GetFaces()));
      ++failures;
    }
    support->ReleaseBodies();
    if (ioBar) ioBar->SetSubstep(treated);
    Oracle()->CheckForInterruption();
    ZorQelOutput::GetOut() << " * " << 100. * treated / supports.Size() << "% completed\n";
  }
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  ZorQelOutput::GetOut() << "< Total time: " << time.count() << "\n";
  _Obstacles.reset();

  // The run fails as a whole only if no support succeeded; otherwise the failed faces go into a
  // warning and the other frontiers are kept. An empty list of supports counts as success.
  if (failures > 0 && failures == supports.Size()) {
    if (!firstError) return E_FAIL;
    raiseFirstError();
  }
  if (failures > 0)
    Oracle()->SendWarning(ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128, failedFaces));
  // Being stable, the sort keeps the frontiers of one support in the order of their extraction.
  // Those without a support count as number 0.
  std::ranges::stable_sort(
      ioFrontiers, {}, [](const ZorAutoBaseFrontier& frontier) { return frontier.Support ? frontier.Support->GetNumber() : 0; });
  if (ZorAUTOOPDEBUG::IsPolyLineFrontierViewDebugEnabled()) ShowFrontiers(ioFrontiers);
  return S_OK;
}

HRESULT Extractor::ExtractFrontiersOf(BasePolyLineSupport& ioSupport, ZorAutoBaseFrontiers& ioFrontiers) {
  const ZorBody* const body = ioSupport.GetBody(Oracle()->RetrieveThreadContext());
  if (!body) return E_FAIL;
  _Collidable = std::make_unique<CollidablePolyhedron>(Oracle(), *_Obstacles, _Connexion, &ioSupport);
  // Without balls nothing can touch, so having no frontier is a success here.
  if (_Collidable->GetBallKinds().empty()) return S_OK;
  // Where none but large balls roll, the image needn't be as fine as beside the smallest ones.
  SetStep(
      std::max(_FinestStep, std::ranges::min(_Collidable->GetBallKinds(), {}, &CollidablePolyhedron::BallKind::Radius).Radius));
  // The frontier runs about as far from the edges as their balls are thick: only there the image is as fine as these need. Away
  // from the corners, where nothing changes along an edge, it is up to the proximity radius coarse, so that it doesn't have to be
  // refined.
  const double step = GetStep(), longest = 0.99 * GetRadius();
  const auto besideEdges = [this, step](const ZorMathPoint& place) {
    double finest = ZorMathInfinite;
    for (const CollidablePolyhedron::RoundedEdges& edges : _Collidable->GetEdges()) {
      // Inside the band the step stays at own, and beyond it grows with the distance. With a step
      // of 2 and a radius of 5, own is 5 and band 2.5, so a place 10 from the edges gets 7.5.
      const double own = std::max(step, edges.Radius), band = edges.Radius - own / 2;
      finest = std::min(finest, std::max(own, edges.GetDistance(place) - band));
    }
    return finest;
  };
  const auto stepAt = [this, besideEdges, longest](const ZorMathPoint& place, double enough) {
    // Half the distance to the nearest corner, capped by longest. If that already exceeds what the
    // caller calls enough, the walk over all edges is saved. Otherwise the larger of both steps
    // holds: 8 from a corner and with 7.5 beside the edges, an enough of 3 gives 4, but an enough
    // of 6 gives 7.5.
    const double besideCorners = std::min(longest, _Collidable->GetDistanceToCorner(place) / 2);
    return besideCorners > enough ? besideCorners : std::max(besideEdges(place), besideCorners);
  };
  const bool mayHaveSeveral = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_NonConnexPolyLineSupports);
  HRESULT status = S_OK;
  // Without the switch there is a single pass with domain 0 instead of a domain's number. The
  // first domain that fails ends the loop and with it the support.
  for (int domain = 1; domain <= (mayHaveSeveral ? body->GetNumberOfDomains() : 1) && status >= 0; domain++) {
    const auto polyhedron =
        ZorAutoFilletPolyhedron::New(Oracle(), &ioSupport, GetSag(), step, mayHaveSeveral ? domain : 0, stepAt);
    status = polyhedron ? ExtractFrontiersOf(*polyhedron, ioFrontiers) : E_FAIL;
  }
  _Collidable.reset();
  return status;
}

HRESULT Extractor::ExtractFrontiersOf(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseFrontiers& ioFrontiers) {
  if (RefineWithCollidable(ioPolyhedron, *_Collidable) < 0) return E_FAIL;
  // Has to follow the first refinement, whose vertex states and collisions it reads, and to
  // precede the steps on mixed triangles, so that these already see the freed vertex.
  FreeAVertex(ioPolyhedron);
  // At most three rounds, fewer as soon as one changes nothing.
  for (int i = 0, changes = 1; i < 3 && changes != 0; i++) {
    changes = RefineLargeMixedTriangles(ioPolyhedron, *_Collidable, false, false);
    if (changes < 0) return E_FAIL;
  }
  if (ResetMixedTriangleVertices(ioPolyhedron) < 0 || RefineWithCollidableAgain(ioPolyhedron, *_Collidable) < 0) return E_FAIL;
  return CollectFrontiers(ioPolyhedron, *_Collidable, ioFrontiers);
}

// How far the balls on a place have to move so that they no longer touch what they touch now. None where they touch nothing.
std::optional<ZorMathVector> Extractor::FindWayOut(const ZorAutoBaseUVContext& iPlace) const {
  CollidablePolyhedron::Ball ball{{}, {}, iPlace.GetFace(), {}, Oracle()->Tolerance().Length()};
  std::optional<ZorMathVector> way;
  // A place that can't be evaluated gives a zero way rather than none, because FreeAVertex takes
  // none as proof that the place is free.
  if (iPlace.EvalPoint(ball.Point) != S_OK || iPlace.GetNormal(ball.Normal) != S_OK) return ZorMathVector();
  std::vector<CollidablePolyhedron::Contact> contacts;
  for (const CollidablePolyhedron::BallKind& kind : _Collidable->GetBallKinds()) {
    ball.Kind = kind;
    _Collidable->FindContacts(ball, ball.GetRadius(), contacts);
    for (const CollidablePolyhedron::Contact& contact : contacts) {
      // Points from the contact to the centre of the ball. Only its part in the tangent plane can
      // be used, as the ball has to stay on the support.
      const ZorMathVector away = (ball.GetCentre() - _Collidable->GetPoint(contact)) / ball.GetRadius();
      const ZorMathVector along = away - (away * ball.Normal) * ball.Normal;
      // Dividing by the square of along makes the shift undo the whole depth. With along 0.5 long
      // and 0.102 to undo, the shift is 0.102 / 0.25 * 0.5 = 0.204, of which half, 0.102, counts
      // against the contact. The floor of 0.01 bounds the shift where the contact lies almost
      // along the normal. The shifts of all contacts and ball kinds add up.
      if (!way) way.emplace();
      *way += (contact.Penetration + 2 * ball.Margin) / std::max(along.SquareNorm(), 0.01) * along;
    }
  }
  return way;
}

// Where a ball just fits on a support, no vertex may have met the place. One is then pushed away from all that it touches.
void Extractor::FreeAVertex(ZorAutoBasePolyhedron& ioPolyhedron) const {
  int pushed = 0;
  double shortest = ZorMathInfinite;
  for (int vertex = 1; vertex <= ioPolyhedron.GetLastVertex(); vertex++) {
    const BaseVertexAttribute* const attribute =
        ioPolyhedron.GetMesh()->IsVertex(vertex) ? ioPolyhedron.GetVertexAttribute(vertex) : nullptr;
    if (!attribute) continue;
    // One free vertex is enough, so the mesh then stays as it is.
    if (attribute->GetState() == BaseVertexAttribute::Free) return;
    double deepest = 0;
    for (const ZorAutoBaseCollision* const one : attribute->GetCollisions())
      deepest = std::max(deepest, static_cast<const Collision*>(one)->Penetration);
    // Picks the vertex whose deepest contact is the shallowest, as it has the shortest way to go.
    // Of equal ones the first stays.
    if (!attribute->GetUVWContexts() || !attribute->GetUVWContexts()->GetWContexts().empty() || deepest >= shortest) continue;
    shortest = deepest;
    pushed = vertex;
  }
  if (pushed == 0) return;
  // A copy, since the attribute that holds the original is deleted once the push succeeds.
  ZorAutoBaseUVContext place = ioPolyhedron.GetVertexAttribute(pushed)->GetUVWContexts()->GetUVContexts()[0];
  constexpr int mostPushes = 20;
  for (int push = 0; push < mostPushes; push++) {
    const std::optional<ZorMathVector> way = FindWayOut(place);
    // Nothing is touched any more. Only now is the mesh changed; every other way out of this
    // method leaves the vertex and its attribute as they were.
    if (!way) {
      ZorMathPoint point;
      place.EvalPoint(point);
      ioPolyhedron.GetMesh()->SetPoint(pushed, point);
      delete ioPolyhedron.GetVertexAttribute(pushed);
      ioPolyhedron.SetVertexAttribute(
          pushed, new ZorAutoFilletPolyhedronVertexAttribute(BaseVertexAttribute::Free,
                                                             ZorAutoBaseUVWContextSet::NewFromUVContexts({place}), false));
      return;
    }
    ZorSurEvalLocal local;
    place.GetGeometry()->Eval(place.GetParam(), ZorSurEvalCommand::First, local);
    // Turns the way into steps of the parameters by solving the two equations of the tangents.
    // With U = (2, 0, 0), V = (0, 1, 0) and a way of (1, 1, 0), uu is 4, vv 1 and the determinant
    // 4, so the parameters move by 0.5 and 1.
    const double uu = local.U.SquareNorm(), uv = local.U * local.V, vv = local.V.SquareNorm(), determinant = uu * vv - uv * uv;
    // Tangents that vanish or are nearly parallel give no usable solution, so the search ends.
    if (determinant <= 1e-12 * uu * vv) return;
    const ZorSurParam moved{place.GetU() + (vv * (local.U * *way) - uv * (local.V * *way)) / determinant,
                            place.GetV() + (uu * (local.V * *way) - uv * (local.U * *way)) / determinant};
    // Goes on only while Side is negative; a push that leads elsewhere is given up rather than
    // clipped to the face.
    if (ZorFindPosition(place.GetFace(), moved).Side >= 0) return;
    place = ZorAutoBaseUVContext(moved.U, moved.V, place.GetFace(), place.GetOrientation());
  }
}

HRESULT Extractor::CreateStructuringElements(int, BaseVertexAttribute* ioAttribute,
                                             ZorListPtrZorAutoBaseStructuringElement& ioElements, bool iAll) {
  const ZorAutoFilletPolyhedronVertexAttribute* const attribute =
      ioAttribute ? ioAttribute->AsFilletPolyhedronVertexAttribute() : nullptr;
  if (!attribute || !attribute->GetUVWContexts()) {
    ZorQelnull();
    return E_FAIL;
  }
  // The outcome is already known, so the state is set without a test. Elements are then built only
  // for a caller that wants all contacts.
  if (attribute->IsKnownColliding()) {
    ioAttribute->SetState(BaseVertexAttribute::Colliding);
    if (!iAll) return S_OK;
  }
  return BuildStructuringElements(*attribute->GetUVWContexts(), attribute->IsKnownColliding(), ioElements);
}

HRESULT Extractor::BuildStructuringElements(const ZorAutoBaseUVWContextSet& iContexts, bool iIsKnownColliding,
                                            ZorListPtrZorAutoBaseStructuringElement& ioElements) const {
  Supports seen;
  for (const ZorAutoBaseUVContext& place : iContexts.GetUVContexts()) {
    BasePolyLineSupport* const support = BasePolyLineSupport::GetFromFace(place.GetFace());
    if (!support) return E_FAIL;
    // One element per support is enough, even where the vertex lies on several faces of it.
    if (seen.Locate(support)) continue;
    seen.Append(support);
    auto element = std::make_unique<ZorAutoFilletStructuringElement>();
    if (place.EvalPoint(element->Point) != S_OK || place.GetNormal(element->Normal) != S_OK) return E_FAIL;
    element->Support = support;
    element->IsKnownColliding = iIsKnownColliding;
    element->SquareCentredRadius = _RecognitionTolerance * _RecognitionTolerance;
    element->Face = place.GetFace();
    // The list takes over the raw pointer. If a later place fails, the elements made so far stay
    // in the list, and the caller has to delete them.
    ioElements.Append(element.release());
  }
  return S_OK;
}

int Extractor::CreateSplitVertex(ZorAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iIsOnBorder,
                                 bool iOnlyDiffering) {
  if (!iOnlyDiffering) return ioPolyhedron.AddWeightedVertex(iFirst, 0.5, iSecond, 0.5, iIsOnBorder, true);
  BaseVertexAttribute *const first = ioPolyhedron.GetVertexAttribute(iFirst), *const second =
                                                                                  ioPolyhedron.GetVertexAttribute(iSecond);
  if (!first || !second) {
    ZorQelnull();
    return 0;
  }
  Weights weights;
  // The weights are told apart by colliding and other, not by first and second, so they are mapped
  // back here. With 0.3 for the colliding end, the first vertex gets 0.3 if it collides and 0.7 if
  // it is the other one.
  const bool isFirstColliding = first->GetState() == BaseVertexAttribute::Colliding;
  ComputeMovableUnmovableWeights(isFirstColliding ? *first : *second, isFirstColliding ? *second : *first, weights);
  const double ofFirst = isFirstColliding ? weights.Colliding : weights.Other;
  return ioPolyhedron.AddWeightedVertex(iFirst, ofFirst, iSecond, 1 - ofFirst, iIsOnBorder, true);
}

// A place of a vertex with what is needed there. None when something is missing.
namespace {
struct Place {
  // Context points into the contexts of the vertex, so the vertex has to keep them as long as this
  // is used. When anything is missing, Context is null and the other fields mean nothing.
  explicit Place(const BaseVertexAttribute& iVertex) {
    if (iVertex.GetUVWContexts() && !iVertex.GetUVWContexts()->GetUVContexts().empty())
      Context = &iVertex.GetUVWContexts()->GetUVContexts()[0];
    if (!Context || Context->EvalPoint(Point) != S_OK || Context->GetNormal(Normal) != S_OK) {
      ZorQelnull();
      Context = nullptr;
    }
  }
  explicit operator bool() const { return Context != nullptr; }

  const ZorAutoBaseUVContext* Context = nullptr;
  ZorMathPoint Point;
  ZorMathVector Normal;
};

const Collision* FindSameContact(const ZorListPtrZorAutoBaseCollision& iCollisions, const Collision& iLike,
                                 double iLeastPenetration = -ZorMathInfinite) {
  // Goes backwards, so the collision added last wins among equal ones. The penetration must exceed
  // the limit strictly.
  for (ZorAutoBaseCollision* const one : iCollisions | std::views::reverse)
    if (const Collision* const contact = one->AsFilletCollision())
      if (contact->IsSameContact(iLike) && contact->Penetration > iLeastPenetration) return contact;
  return nullptr;
}

void DeleteCollisions(ZorListPtrZorAutoBaseCollision& ioCollisions) {
  for (const ZorAutoBaseCollision* const collision : ioCollisions) delete collision;
  ioCollisions.Empty();
}
}  // namespace

bool Extractor::IsDeep(const Collision& iCollision) const {
  // Decides whether a ball that just touches, with a penetration of exactly 0, counts as
  // colliding.
  return Oracle()->IsOracleSwitchActive(1) ? iCollision.Penetration >= 0 : iCollision.Penetration > 0;
}

// The ball of that collision, laid on another place.
Collision* Extractor::MeasureAgainst(const Collision& iCollision, const ZorAutoBaseUVContext& iPlace) const {
  CollidablePolyhedron::Ball ball{{}, {}, iPlace.GetFace(), {iCollision.Side, iCollision.Radius}};
  if (iPlace.EvalPoint(ball.Point) != S_OK || iPlace.GetNormal(ball.Normal) != S_OK) {
    ZorQelnull();
    return nullptr;
  }
  auto* const measured = new Collision(BasePolyLineSupport::GetFromFace(iPlace.GetFace()), iCollision.GetObstacle(),
                                       iCollision.Side, iCollision.Radius);
  // The reach goes beyond the ball, because the distance is also needed where it doesn't touch.
  // With a radius of 3 and a proximity radius of 10 it is 16; an obstacle farther off counts as
  // infinitely far.
  if (const auto contact = _Collidable->FindContactWith(iCollision.GetObstacle(), ball, 2 * iCollision.Radius + GetRadius())) {
    measured->SquareDistance = contact->Foot.SquareDistance;
    measured->Vector = _Collidable->GetPoint(*contact) - ball.GetCentre();
    measured->IsInterior = contact->IsInterior;
  } else {
    measured->SquareDistance = ZorMathInfinite;
  }
  // Negative where the ball doesn't reach the obstacle. The weights need this to find the zero
  // between two vertices.
  measured->Penetration = measured->Radius - std::sqrt(measured->SquareDistance);
  return measured;
}

// Where the contact vector ends in the plane that it spans with the normal of the colliding point.
static double RefineWeightInPlane(const Place& iOther, const Place& iColliding, const Collision& iCollision, double iEpsilon) {
  const ZorMathVector edge = iColliding.Point - iOther.Point, &contact = iCollision.Vector;
  // A contact at the very centre of the ball has no direction, so the depth is taken straight
  // along the edge.
  if (contact.Norm() <= iEpsilon) return 1 - iCollision.Penetration / edge.Norm();
  const ZorMathPlane plane(iColliding.Point, iColliding.Normal, contact);
  if (!plane.IsValid()) return 0;
  const ZorMathVector inPlane = edge - (edge * plane.GetNormal()) * plane.GetNormal();
  const double divisor = std::abs((contact * inPlane) * (inPlane * edge));
  // The share of the edge that remains after going back by the depth, measured along the contact.
  // With a contact 2 long, parallel to an edge of length 4 in the plane, and a depth of 1, it is 1
  // - 2 * 16 / (8 * 16) = 0.75. An edge square to the contact gives 0.
  return divisor > iEpsilon ? 1 - contact.Norm() * inPlane.SquareNorm() * iCollision.Penetration / divisor : 0;
}

bool Extractor::ComputeMovableUnmovableWeights(BaseVertexAttribute& ioColliding, BaseVertexAttribute& ioOther,
                                               Weights& oWeights) const {
  oWeights = {};
  // Finds where between the two vertices the contacts of the colliding one end. May add collisions
  // to the other vertex on the way.
  const Place colliding(ioColliding), other(ioOther);
  const BasePolyLineSupport* const support = other ? BasePolyLineSupport::GetFromFace(other.Context->GetFace()) : nullptr;
  if (!colliding || !support) return false;
  const ZorTolerance& tolerance = ZorGetTolerance(Oracle()->RetrieveThreadContext()->GetFactory());

  double weight = 1;
  const Collision *best = nullptr, *bestOfOther = nullptr;
  for (ZorAutoBaseCollision* const one : ioColliding.GetCollisions() | std::views::reverse) {
    const Collision* const contact = one->AsFilletCollision();
    if (!contact) {
      ZorQelnull();
      return false;
    }
    if (!IsDeep(*contact) || contact->GetSupport() != support) continue;
    const Collision* ofOther = FindSameContact(ioOther.GetCollisions(), *contact);
    if (!ofOther) {
      Collision* const measured = MeasureAgainst(*contact, *other.Context);
      if (!measured) return false;
      // Kept at the other vertex, so a later call finds it instead of measuring again. Its
      // penetration may be negative, so a collision in that list doesn't prove a touch.
      ioOther.AddCollision(measured);
      ofOther = measured;
    }
    const double difference = ofOther->Penetration - contact->Penetration;
    // The weight at which the depth, taken as linear along the edge, becomes 0. With 1 at the
    // colliding end and -3 at the other, it is -3 / -4 = 0.75, and 0.75 * 1 + 0.25 * -3 = 0.
    // Nearly equal depths have no such point and give the middle.
    const double ratio = std::abs(difference) >= 0.01 * tolerance.Length() ? ofOther->Penetration / difference : 0.5;
    // The smallest weight lies nearest to the other vertex, where the remaining contacts have
    // ended too.
    if (best && ratio >= weight) continue;
    best = contact;
    bestOfOther = ofOther;
    weight = ratio;
  }
  if (!best)
    AutoFilletTrace(
        "ZorAutoFilletFrontiersExtractor::ComputeMovableUnmovableWeights(): warning: no collision found in "
        "weight computation: no movable collision");
  else if (bestOfOther->Vector * best->Vector < -tolerance.SquareLength() &&
           (colliding.Point - other.Point) * bestOfOther->Vector < -tolerance.SquareLength())
    weight = RefineWeightInPlane(other, colliding, *best, tolerance.Relative());
  // Keeps the new vertex off both ends, which would make an edge without length. With no usable
  // contact, the weight of 1 ends up just beside the colliding vertex.
  oWeights.Colliding = std::clamp(weight, tolerance.Relative(), 1 - tolerance.Relative());
  oWeights.Other = 1 - oWeights.Colliding;
  return true;
}

bool Extractor::IsCrossingEdge(BaseVertexAttribute* iFirst, BaseVertexAttribute* iSecond, int, int) {
  // Looks for an edge whose ends both collide but with contacts that leave room for a gap between
  // them. A single pair of contacts that rules this out rejects the edge, whatever the other pairs
  // say.
  if (iFirst->GetState() != BaseVertexAttribute::Colliding || iSecond->GetState() != BaseVertexAttribute::Colliding) return false;
  const Place first(*iFirst), second(*iSecond);
  if (!first || !second) return false;
  const double tolerance = ZorGetTolerance(Oracle()->RetrieveThreadContext()->GetFactory()).SquareLength();
  bool isAnyCompatible = false;
  for (ZorAutoBaseCollision* const one : iFirst->GetCollisions())
    for (ZorAutoBaseCollision* const another : iSecond->GetCollisions()) {
      const Collision *const ofFirst = one->AsFilletCollision(), *const ofSecond = another->AsFilletCollision();
      if (!ofFirst || !ofSecond) {
        ZorQelnull();
        return false;
      }
      if (!IsDeep(*ofFirst) || !IsDeep(*ofSecond) || ofFirst->GetSupport() != ofSecond->GetSupport()) continue;
      if (ofFirst->GetObstacle() == ofSecond->GetObstacle()) {
        if (ofFirst->Side == 0 && ofSecond->Side == 0) return false;
        // A contact with a side and one without can't be compared on the same obstacle, so the
        // pair speaks neither for nor against a gap.
        if (ofFirst->Side == 0 || ofSecond->Side == 0) continue;
        // On one side the balls must lean away from each other.
        if (ofFirst->Side == ofSecond->Side &&
            (ofFirst->Vector * ofSecond->Vector >= -tolerance || (second.Point - first.Point) * ofFirst->Vector >= -tolerance))
          return false;
      }
      isAnyCompatible = true;
    }
  return isAnyCompatible;
}

bool Extractor::FindCrossing(BaseVertexAttribute* iFirst, BaseVertexAttribute* iSecond, int, int,
                             ZorAutoBaseCollidablePolyhedron& iCollidable, std::unique_ptr<ZorAutoBaseUVWContextSet>& oContexts) {
  // With the switch, balls that miss an obstacle by less than the tolerance count as touching it.
  const double threshold = _FixMix01 ? -Oracle()->Tolerance().Length() : 0;
  const double sag = GetSag();
  BaseVertexAttribute* ends[2] = {iFirst, iSecond};
  std::unique_ptr<BaseVertexAttribute> made[2];
  // Narrows the edge from both ends. A middle that shares contacts with just one end replaces that
  // end; one that shares them with both shows that there is no gap, and one that shares them with
  // neither is the crossing. After eight rounds the search gives up.
  for (int round = 0; round < 8; round++) {
    Weights forwards, backwards;
    ComputeMovableUnmovableWeights(*ends[0], *ends[1], forwards);
    ComputeMovableUnmovableWeights(*ends[1], *ends[0], backwards);
    if (!ends[0]->GetUVWContexts() || !ends[1]->GetUVWContexts()) return false;
    // Both weights belong to the first end: once as the colliding one, once as the other. With 0.7
    // and 0.2 the middle gets 0.45 of it.
    const double ofFirst = (forwards.Colliding + backwards.Other) / 2;
    auto middle = ZorAutoBaseUVWContextSet::NewEdgeBarycenter(*ends[0]->GetUVWContexts(), ofFirst, *ends[1]->GetUVWContexts(),
                                                              1 - ofFirst, Oracle(), &sag);
    if (!middle) return false;

    ZorListPtrZorAutoBaseStructuringElement elements;
    ZorListPtrZorAutoBaseCollision collisions;
    const HRESULT isBuilt = BuildStructuringElements(*middle, false, elements);
    if (isBuilt >= 0) iCollidable.CollideWithStructuringElements(elements, collisions, true);
    // Deleted before the status is looked at, as a failed build may leave elements behind.
    for (const ZorAutoBaseStructuringElement* const element : elements) delete element;
    if (isBuilt < 0) return false;
    if (Oracle()->IsOracleSwitchActive(1)) OnCollisions(collisions);

    bool isLike[2] = {false, false};
    for (ZorAutoBaseCollision* const one : collisions) {
      const Collision* const contact = one->AsFilletCollision();
      if (!contact || contact->Penetration <= threshold) continue;
      for (int end = 0; end < 2; end++)
        if (FindSameContact(ends[end]->GetCollisions(), *contact, threshold)) isLike[end] = true;
    }
    if (isLike[0] == isLike[1]) {
      // No vertex takes these collisions over, so they have to be deleted here. In the case below,
      // the new vertex receives them.
      DeleteCollisions(collisions);
      if (isLike[0]) return false;
      oContexts = std::move(middle);
      return true;
    }
    const int end = isLike[0] ? 0 : 1;
    made[end] =
        std::make_unique<ZorAutoFilletPolyhedronVertexAttribute>(BaseVertexAttribute::NotVisited, std::move(middle), false);
    made[end]->SetCollisions(collisions);
    ends[end] = made[end].get();
  }
  return false;
}

BasePolyLineSupport* Extractor::GetFrontierSupport(BaseVertexAttribute*, BaseVertexAttribute*, BaseVertexAttribute* iMiddle) {
  // The first place of the middle vertex decides, even if the vertex lies on several supports.
  const ZorAutoBaseUVWContextSet* const contexts = iMiddle ? iMiddle->GetUVWContexts() : nullptr;
  return contexts && !contexts->GetUVContexts().empty() ? BasePolyLineSupport::GetFromFace(contexts->GetUVContexts()[0].GetFace())
                                                        : nullptr;
}

std::unique_ptr<ZorAutoBaseFrontierNode> Extractor::CreateFrontierNode(BasePolyLineSupport* iSupport, BaseVertexAttribute*,
                                                                       BaseVertexAttribute*, BaseVertexAttribute* iMiddle) {
  if (!iSupport || !iMiddle) {
    ZorQelnull();
    return nullptr;
  }
  const Place place(*iMiddle);
  if (!place) return nullptr;
  auto node = std::make_unique<ZorAutoFilletFrontierNode>(place.Point, place.Normal);
  const ZorTolerance& tolerance = ZorGetDefaultTolerance();
  std::optional<CollidablePolyhedron::Contact> best;
  int side = 0;
  std::vector<CollidablePolyhedron::Contact> contacts;
  for (const CollidablePolyhedron::BallKind& kind : _Collidable->GetBallKinds()) {
    const CollidablePolyhedron::Ball ball{place.Point, place.Normal, place.Context->GetFace(), kind};
    // The frontier is where a ball begins to touch; only on a coarse image it lies farther off.
    for (const double reach : {1.1 * kind.Radius, 2 * kind.Radius + GetRadius()}) {
      // The near reach comes first, so the far one is searched only if it finds nothing. For a
      // radius of 2 and a proximity radius of 10 these are 2.2 and 14.
      _Collidable->FindContacts(ball, reach, contacts);
      if (!contacts.empty()) break;
    }
    // An equally deep contact replaces the best one below unless it is interior. With descending
    // numbers, the lowest obstacle therefore wins among equal ones of a ball: of 7 and 3, it is 3.
    std::ranges::sort(contacts, std::greater(),
                      [](const CollidablePolyhedron::Contact& contact) { return contact.Obstacle->GetNumber(); });
    for (const CollidablePolyhedron::Contact& contact : contacts) {
      if (best) {
        // Depths count as equal within this margin, so that rounding doesn't choose the obstacle.
        const double equal =
            std::max(std::abs(best->Penetration), std::abs(contact.Penetration)) * tolerance.Relative() + tolerance.Length();
        if (contact.Penetration < best->Penetration - equal ||
            (contact.Penetration <= best->Penetration + equal && contact.IsInterior))
          continue;
      }
      best = contact;
      side = kind.Side;
    }
  }
  if (best)
    node->AddCollision(best->Obstacle, static_cast<short>(side), !best->IsInterior, false, best->Face);
  else
    AutoFilletTrace("ZorAutoFilletFrontiersExtractor::CreateFrontierNode(): warning: no colliding skin for frontier node");
  // Comes last because the middle vertex gives its contexts away here, while the balls above still
  // read their face through them.
  node->SetUVWContexts(iMiddle->TakeUVWContexts());
  return node;
}

void Extractor::OnCollisions(const ZorListPtrZorAutoBaseCollision& iCollisions) {
  // Records which obstacles, and on which sides, are touched together at one place. The group goes
  // to the support of the first contact that has one, so all collisions passed in should belong to
  // the same support.
  if (!_RecordsSupportGroups || iCollisions.Size() == 0) return;
  Supports obstacles;
  ZorRawCollint sides;
  ZorAutoFilletPolyLineSupport* support = nullptr;
  for (ZorAutoBaseCollision* const one : iCollisions) {
    const Collision* const contact = one->AsFilletCollision();
    if (contact && !support && contact->GetSupport()) support = contact->GetSupport()->AsFilletSupport();
    if (!contact || !support) return ZorQelnull();
    // Contacts without a side are left out of both lists, which have to stay parallel.
    if (contact->Side == 0) continue;
    obstacles.Append(contact->GetObstacle());
    sides.Append(contact->Side);
  }
  support->GetSupportGroups().AddGroup(obstacles, sides);
}
