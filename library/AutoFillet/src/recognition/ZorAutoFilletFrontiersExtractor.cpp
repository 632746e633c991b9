#include "AutoFillet/ZorAutoFilletFrontiersExtractor.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <deque>
#include <ranges>
#include <unordered_map>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"
#include "AutoFillet/ZorAutoFilletPolyPointContext.h"
#include "AutoFillet/ZorAutoFilletPolyhedron.h"
#include "ZorAutoFilletDiagnosis.h"
#include "math/ZorMathPlane.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"

using Collision = ZorAutoFilletCollision;
using Extractor = ZorAutoFilletFrontiersExtractor;
using Grid = ZorAutoFilletPolyhedronInRegularGrid;
using Support = ZorAutoBasePolyLineSupport;
using Supports = ZorListPtrZorAutoBasePolyLineSupport;
using VertexAttribute = ZorAutoBasePolyhedronVertexAttribute;

Extractor::ZorAutoFilletFrontiersExtractor(ZorTopOracle* iOracle, const ZorAutoBasePolyLineSupportSet* iSupports,
                                           ZorAutoBasePolyLineSupportConnexion* iConnexion, double iSag, double iStep,
                                           double iRecognitionTolerance, double iProximityRadius, double iCellSize)
    : ZorAutoBaseFrontiersExtractor(iOracle, iProximityRadius, iSag, iStep),
      _Supports(iSupports),
      _Connexion(iConnexion),
      _CellSize(iCellSize),
      _RecognitionTolerance(iRecognitionTolerance),
      _FixMix01(iOracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_FixMix01)) {}

const char* Extractor::GetClassNameW() const { return "ZorAutoFilletFrontiersExtractor"; }

Supports Extractor::GetNeighbours(const Support* iSupport) const {
  Supports neighbours;
  _Connexion->GetNeighbourSupports(iSupport, neighbours, 0);
  return neighbours;
}

HRESULT Extractor::Run(ZorAutoBaseProgressBar* ioBar, ZorAutoBaseFrontiers& ioFrontiers) {
  const auto start = std::chrono::steady_clock::now();
  const Supports supports = SortSupportsForExtraction(_Supports->GetSupports());
  ZorQelOutput::GetOut() << "> Frontiers extractor: " << supports.Size() << " skins to consider\n";
  Supports treated;
  ZorListPtrZorCell failedFaces;
  int failures = 0;
  ZorHandle<ZorError> firstError;
  for (Support* const support : supports) {
    const std::size_t frontiersBefore = ioFrontiers.size();
    HRESULT status = S_OK;
    try {
      status = ExtractFrontiersOf(*support, ioFrontiers);
    } catch (ZorXHContext& caught) {
      _Collidable.reset();
      if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP4)) throw;
      status = E_FAIL;
      const auto error = ZorHandle<ZorError>::Adopt(caught.Take());
      if (!firstError) firstError = error;
    }
    treated.Append(support);
    if (status < 0) {
      ZorQelOutput::GetOut() << "~@@~ FrontiersExtractor skin " << treated.Size() << " failed\n";
      ioFrontiers.erase(ioFrontiers.begin() + static_cast<std::ptrdiff_t>(frontiersBefore), ioFrontiers.end());
      failedFaces.Append(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
          Oracle()->RetrieveThreadContext(), support->GetPersistentBody(), support->GetFaces()));
      ++failures;
    }
    FreeTreatedNeighbours(*support, treated);
    if (ioBar) ioBar->SetSubstep(treated.Size());
    Oracle()->CheckForInterruption();
    ZorQelOutput::GetOut() << " * " << 100. * treated.Size() / supports.Size() << "% completed\n";
  }
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  ZorQelOutput::GetOut() << "< Total time: " << time.count() << "\n";
  for (Support* const support : supports) {
    support->DeletePolyhedronInGrid();
    support->ReleaseBodies();
  }

  if (failures > 0 && failures == supports.Size()) {
    if (!firstError) return E_FAIL;
    firstError->AddRef();
    firstError->Throw();
  }
  if (failures > 0)
    Oracle()->SendWarning(ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128, failedFaces));
  std::ranges::stable_sort(
      ioFrontiers, {}, [](const ZorAutoBaseFrontier& frontier) { return frontier.Support ? frontier.Support->GetNumber() : 0; });
  if (ZorAUTOOPDEBUG::IsPolyLineFrontierViewDebugEnabled()) ShowFrontiers(ioFrontiers);
  return S_OK;
}

HRESULT Extractor::ExtractFrontiersOf(Support& ioSupport, ZorAutoBaseFrontiers& ioFrontiers) {
  const ZorBody* const body = ioSupport.GetBody(Oracle()->RetrieveThreadContext());
  if (!body) return E_FAIL;
  if (GetNeighbours(&ioSupport).Size() == 0) return S_OK;
  const bool mayHaveSeveral = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_NonConnexPolyLineSupports);
  _Collidable = ZorAutoFilletCollidablePolyhedron::New(Oracle(), _Connexion, &ioSupport, _CellSize);
  if (!_Collidable) return E_FAIL;
  HRESULT status = S_OK;
  for (int domain = 1; domain <= (mayHaveSeveral ? body->GetNumberOfDomains() : 1) && status >= 0; domain++) {
    const auto polyhedron = ZorAutoFilletPolyhedron::New(Oracle(), &ioSupport, GetSag(), GetStep(), mayHaveSeveral ? domain : 0);
    status = polyhedron ? ExtractFrontiersOf(*polyhedron, ioFrontiers) : E_FAIL;
  }
  _Collidable.reset();
  return status;
}

HRESULT Extractor::ExtractFrontiersOf(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseFrontiers& ioFrontiers) {
  if (RefineWithCollidable(ioPolyhedron, *_Collidable) < 0) return E_FAIL;
  for (int i = 0, changes = 1; i < 3 && changes != 0; i++) {
    changes = RefineLargeMixedTriangles(ioPolyhedron, *_Collidable, false, false);
    if (changes < 0) return E_FAIL;
  }
  if (ResetMixedTriangleVertices(ioPolyhedron) < 0 || RefineWithCollidableAgain(ioPolyhedron, *_Collidable) < 0) return E_FAIL;
  return CollectFrontiers(ioPolyhedron, *_Collidable, ioFrontiers);
}

void Extractor::FreeTreatedNeighbours(const Support& iSupport, const Supports& iTreated) {
  for (Support* const neighbour : GetNeighbours(&iSupport)) {
    const Supports around = GetNeighbours(neighbour);
    if (!std::ranges::all_of(around, [&](Support* one) { return iTreated.Locate(one) != 0; })) continue;
    neighbour->DeletePolyhedronInGrid();
    neighbour->ReleaseBodies();
  }
}

Supports Extractor::SortSupportsForExtraction(const Supports& iSupports) const {
  std::unordered_map<const Support*, double> neighbourAreas;
  for (Support* const support : iSupports)
    for (Support* const neighbour : GetNeighbours(support)) neighbourAreas[support] += neighbour->GetArea();
  Supports starts = iSupports;
  std::ranges::stable_sort(starts, {}, [&](const Support* support) { return neighbourAreas[support]; });
  const double areaStep = 0.01 * Oracle()->Tolerance().SquareLength();
  const auto rank = [areaStep](Support* support) {
    return std::pair(std::round(support->GetArea() / areaStep), support->GetNumber());
  };

  Supports sorted;
  std::unordered_map<const Support*, bool> isQueued;
  for (Support* const first : starts) {
    std::deque<Support*> queue;
    if (!std::exchange(isQueued[first], true)) queue.push_back(first);
    for (; !queue.empty(); queue.pop_front()) {
      sorted.Append(queue.front());
      Supports neighbours = GetNeighbours(queue.front());
      std::ranges::stable_sort(neighbours, {}, rank);
      for (Support* const neighbour : neighbours)
        if (!std::exchange(isQueued[neighbour], true)) queue.push_back(neighbour);
    }
  }
  return sorted;
}

HRESULT Extractor::CreateStructuringElements(int, VertexAttribute* ioAttribute,
                                             ZorListPtrZorAutoBaseStructuringElement& ioElements, bool iAll) {
  const ZorAutoFilletPolyhedronVertexAttribute* const attribute =
      ioAttribute ? ioAttribute->AsFilletPolyhedronVertexAttribute() : nullptr;
  if (!attribute || !attribute->GetUVWContexts()) {
    ZorQelnull();
    return E_FAIL;
  }
  if (attribute->IsKnownColliding()) {
    ioAttribute->SetState(VertexAttribute::Colliding);
    if (!iAll) return S_OK;
  }
  return BuildStructuringElements(*attribute->GetUVWContexts(), attribute->IsKnownColliding(), ioElements);
}

HRESULT Extractor::BuildStructuringElements(const ZorAutoBaseUVWContextSet& iContexts, bool iIsKnownColliding,
                                            ZorListPtrZorAutoBaseStructuringElement& ioElements) const {
  Supports seen;
  for (const ZorAutoBaseUVContext& place : iContexts.GetUVContexts()) {
    Support* const support = Support::GetFromFace(place.GetFace());
    if (!support) return E_FAIL;
    if (seen.Locate(support)) continue;
    seen.Append(support);
    auto element = std::make_unique<ZorAutoFilletStructuringElement>();
    if (place.EvalPoint(element->Point) != S_OK || place.GetNormal(element->Normal) != S_OK) return E_FAIL;
    element->Support = support;
    element->IsKnownColliding = iIsKnownColliding;
    element->SquareCentredRadius = _RecognitionTolerance * _RecognitionTolerance;
    element->Face = place.GetFace();
    ioElements.Append(element.release());
  }
  return S_OK;
}

int Extractor::CreateSplitVertex(ZorAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iIsOnBorder,
                                 bool iOnlyDiffering) {
  if (!iOnlyDiffering) return ioPolyhedron.AddWeightedVertex(iFirst, 0.5, iSecond, 0.5, iIsOnBorder, true);
  VertexAttribute *const first = ioPolyhedron.GetVertexAttribute(iFirst), *const second =
                                                                              ioPolyhedron.GetVertexAttribute(iSecond);
  if (!first || !second) {
    ZorQelnull();
    return 0;
  }
  Weights weights;
  const bool isFirstColliding = first->GetState() == VertexAttribute::Colliding;
  ComputeMovableUnmovableWeights(isFirstColliding ? *first : *second, isFirstColliding ? *second : *first, weights);
  const double ofFirst = isFirstColliding ? weights.Colliding : weights.Other;
  return ioPolyhedron.AddWeightedVertex(iFirst, ofFirst, iSecond, 1 - ofFirst, iIsOnBorder, true);
}

// A place of a vertex with what is needed there. None when something is missing.
namespace {
struct Place {
  explicit Place(const VertexAttribute& iVertex) {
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
  for (ZorAutoBaseCollision* const one : iCollisions | std::views::reverse)
    if (const Collision* const contact = one->AsFilletCollision())
      if (contact->IsSameContact(iLike) && contact->Penetration > iLeastPenetration) return contact;
  return nullptr;
}

void DeleteAll(ZorListPtrZorAutoBaseCollision& ioCollisions) {
  for (const ZorAutoBaseCollision* const collision : ioCollisions) delete collision;
  ioCollisions.Empty();
}
}  // namespace

bool Extractor::IsDeep(const Collision& iCollision) const {
  return Oracle()->IsOracleSwitchActive(1) ? iCollision.Penetration >= 0 : iCollision.Penetration > 0;
}

// The ball of that collision, laid on another place.
Collision* Extractor::MeasureAgainst(const Collision& iCollision, const ZorAutoBaseUVContext& iPlace) const {
  Support* const obstacle = iCollision.GetObstacle();
  ZorAutoBaseCollidablePolyhedron* const image = obstacle->GetPolyhedronInGrid();
  const Grid* const grid = image ? image->AsFilletPolyhedronInRegularGrid() : nullptr;
  Support* const support = Support::GetFromFace(iPlace.GetFace());
  Grid::Ball ball{{}, {}, iCollision.Radius, iCollision.Side, false, support == obstacle ? iPlace.GetFace() : nullptr};
  if (!grid || !support || iPlace.EvalPoint(ball.Point) != S_OK || iPlace.GetNormal(ball.Normal) != S_OK) {
    ZorQelnull();
    return nullptr;
  }
  ball.ChecksSide = support != obstacle && _Connexion->GetFaceLinkKind(support, obstacle) == 0;
  auto* const measured = new Collision(support, obstacle, iCollision.Side, iCollision.Radius);
  Grid::ClosestPoint closest{};
  if (grid->FindClosestPoint(ball, closest)) {
    measured->SquareDistance = closest.SquareDistance;
    measured->Vector = closest.Point - ball.GetCentre();
    measured->IsInterior = closest.IsInterior;
  } else {
    measured->SquareDistance = ZorMathInfinite;
  }
  measured->Penetration = measured->Radius - std::sqrt(measured->SquareDistance);
  return measured;
}

// Where the contact vector ends in the plane that it spans with the normal of the colliding point.
static double RefineWeightInPlane(const Place& iOther, const Place& iColliding, const Collision& iCollision, double iEpsilon) {
  const ZorMathVector edge = iColliding.Point - iOther.Point, &contact = iCollision.Vector;
  if (contact.Norm() <= iEpsilon) return 1 - iCollision.Penetration / edge.Norm();
  const ZorMathPlane plane(iColliding.Point, iColliding.Normal, contact);
  if (!plane.IsValid()) return 0;
  const ZorMathVector inPlane = edge - (edge * plane.GetNormal()) * plane.GetNormal();
  const double divisor = std::abs((contact * inPlane) * (inPlane * edge));
  return divisor > iEpsilon ? 1 - contact.Norm() * inPlane.SquareNorm() * iCollision.Penetration / divisor : 0;
}

bool Extractor::ComputeMovableUnmovableWeights(VertexAttribute& ioColliding, VertexAttribute& ioOther, Weights& oWeights) const {
  oWeights = {};
  const Place colliding(ioColliding), other(ioOther);
  const Support* const support = other ? Support::GetFromFace(other.Context->GetFace()) : nullptr;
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
      ioOther.AddCollision(measured);
      ofOther = measured;
    }
    const double difference = ofOther->Penetration - contact->Penetration;
    const double ratio = std::abs(difference) >= 0.01 * tolerance.Length() ? ofOther->Penetration / difference : 0.5;
    if (best && ratio >= weight) continue;
    best = contact;
    bestOfOther = ofOther;
    weight = ratio;
  }
  if (!best)
    ZorQelOutput::GetErr() << "ZorAutoFilletFrontiersExtractor::ComputeMovableUnmovableWeights(): warning: no collision found in "
                              "weight computation: no movable collision\n";
  else if (bestOfOther->Vector * best->Vector < -tolerance.SquareLength() &&
           (colliding.Point - other.Point) * bestOfOther->Vector < -tolerance.SquareLength())
    weight = RefineWeightInPlane(other, colliding, *best, tolerance.Relative());
  oWeights.Colliding = std::clamp(weight, tolerance.Relative(), 1 - tolerance.Relative());
  oWeights.Other = 1 - oWeights.Colliding;
  return true;
}

bool Extractor::IsCrossingEdge(VertexAttribute* iFirst, VertexAttribute* iSecond, int, int) {
  if (iFirst->GetState() != VertexAttribute::Colliding || iSecond->GetState() != VertexAttribute::Colliding) return false;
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

bool Extractor::FindCrossing(VertexAttribute* iFirst, VertexAttribute* iSecond, int, int,
                             ZorAutoBaseCollidablePolyhedron& iCollidable, std::unique_ptr<ZorAutoBaseUVWContextSet>& oContexts) {
  const double threshold = _FixMix01 ? -Oracle()->Tolerance().Length() : 0;
  const double sag = GetSag();
  VertexAttribute* ends[2] = {iFirst, iSecond};
  std::unique_ptr<VertexAttribute> made[2];
  for (int round = 0; round < 8; round++) {
    Weights forwards, backwards;
    ComputeMovableUnmovableWeights(*ends[0], *ends[1], forwards);
    ComputeMovableUnmovableWeights(*ends[1], *ends[0], backwards);
    if (!ends[0]->GetUVWContexts() || !ends[1]->GetUVWContexts()) return false;
    const double ofFirst = (forwards.Colliding + backwards.Other) / 2;
    auto middle = ZorAutoBaseUVWContextSet::NewEdgeBarycenter(*ends[0]->GetUVWContexts(), ofFirst, *ends[1]->GetUVWContexts(),
                                                              1 - ofFirst, Oracle(), &sag);
    if (!middle) return false;

    ZorListPtrZorAutoBaseStructuringElement elements;
    ZorListPtrZorAutoBaseCollision collisions;
    const HRESULT isBuilt = BuildStructuringElements(*middle, false, elements);
    if (isBuilt >= 0) iCollidable.CollideWithStructuringElements(elements, collisions, true);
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
      DeleteAll(collisions);
      if (isLike[0]) return false;
      oContexts = std::move(middle);
      return true;
    }
    const int end = isLike[0] ? 0 : 1;
    made[end] = std::make_unique<ZorAutoFilletPolyhedronVertexAttribute>(VertexAttribute::NotVisited, std::move(middle), false);
    made[end]->SetCollisions(collisions);
    ends[end] = made[end].get();
  }
  return false;
}

Support* Extractor::GetFrontierSupport(VertexAttribute*, VertexAttribute*, VertexAttribute* iMiddle) {
  const ZorAutoBaseUVWContextSet* const contexts = iMiddle ? iMiddle->GetUVWContexts() : nullptr;
  return contexts && !contexts->GetUVContexts().empty() ? Support::GetFromFace(contexts->GetUVContexts()[0].GetFace()) : nullptr;
}

std::unique_ptr<ZorAutoBaseFrontierNode> Extractor::CreateFrontierNode(Support* iSupport, VertexAttribute*, VertexAttribute*,
                                                                       VertexAttribute* iMiddle) {
  if (!iSupport || !iMiddle) {
    ZorQelnull();
    return nullptr;
  }
  const Place place(*iMiddle);
  if (!place) return nullptr;
  auto node = std::make_unique<ZorAutoFilletFrontierNode>(place.Point, place.Normal);
  ZorFace* const ownFace = place.Context->GetFace();
  const ZorTolerance& tolerance = ZorGetDefaultTolerance();
  struct Contact {
    double Penetration;
    Support* Obstacle;
    int Side;
    bool IsInterior;
    ZorFace* Face;
  };
  std::optional<Contact> best;
  for (const Grid* const grid : _Collidable ? _Collidable->GetPolyhedra() : ZorListPtr<Grid>()) {
    Support* const obstacle = grid->GetSupport();
    const ZorAutoFilletFaceLink* const link = _Connexion->GetFaceLink(iSupport, obstacle);
    if (!link) {
      ZorQelnull();
      return nullptr;
    }
    for (const int side : {-1, 1}) {
      if (link->GetKind() != 0 && link->GetKind() != side) continue;
      const double radius = side > 0 ? link->GetFirstRadius() : link->GetSecondRadius();
      const Grid::Ball ball{place.Point, place.Normal,         radius,
                            side,        link->GetKind() == 0, obstacle == iSupport ? ownFace : nullptr};
      Grid::ClosestPoint closest{};
      if (!grid->FindClosestPoint(ball, closest)) continue;
      const double penetration = radius - std::sqrt(closest.SquareDistance);
      if (best) {
        const double equal =
            std::max(std::abs(best->Penetration), std::abs(penetration)) * tolerance.Relative() + tolerance.Length();
        if (penetration < best->Penetration - equal || (penetration <= best->Penetration + equal && closest.IsInterior)) continue;
      }
      best = {penetration, obstacle, side, closest.IsInterior, closest.Face};
    }
  }
  if (best)
    node->AddCollision(best->Obstacle, static_cast<short>(best->Side), !best->IsInterior, false, best->Face);
  else
    ZorQelOutput::GetErr() << "ZorAutoFilletFrontiersExtractor::CreateFrontierNode(): warning: no colliding skin for frontier "
                              "node\n";
  node->SetUVWContexts(iMiddle->TakeUVWContexts());
  return node;
}

void Extractor::OnCollisions(const ZorListPtrZorAutoBaseCollision& iCollisions) {
  if (!_RecordsSupportGroups || iCollisions.Size() == 0) return;
  Supports obstacles;
  ZorRawCollint sides;
  ZorAutoFilletPolyLineSupport* support = nullptr;
  for (ZorAutoBaseCollision* const one : iCollisions) {
    const Collision* const contact = one->AsFilletCollision();
    if (contact && !support && contact->GetSupport()) support = contact->GetSupport()->AsFilletSupport();
    if (!contact || !support) return ZorQelnull();
    if (contact->Side == 0) continue;
    obstacles.Append(contact->GetObstacle());
    sides.Append(contact->Side);
  }
  support->GetSupportGroups().AddGroup(obstacles, sides);
}

void Extractor::ShowFrontiers(const ZorAutoBaseFrontiers& iFrontiers) const {
  ZorGeoFactory* const factory = Oracle()->RetrieveThreadContext()->GetFactory();
  ZorListPtr<ZorCurve> curves;
  for (const ZorAutoBaseFrontier& frontier : iFrontiers) frontier.Show(factory, curves);
  for (ZorCurve* const curve : curves | std::views::reverse) factory->Remove(curve, 1);
}
