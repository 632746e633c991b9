/*
 * Finds where a draft has to end on a triangle edge between a colliding vertex and a free one.
 * CreateSplitVertex adds a vertex there, with weights and a limit from
 * ComputeWeightsForLimitingBorderPoint. That function fills a BorderPoint, with CollectPlaces
 * first because the other steps read its places, and then chooses between a sharp edge, a face
 * that gets too steep and a collision.
 */
#include <algorithm>
#include <cmath>

#include "AutoDraft/ZorAutoDraftFrontiersExtractor.h"
#include "AutoDraft/ZorAutoDraftShell.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "DraftEdges.h"
#include "geometry/ZorLocalAnalysis2D.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using Contexts = ZorAutoBaseUVWContextSet;
using DraftVertex = ZorAutoDraftPolyhedronVertexAttribute;
using Extractor = ZorAutoDraftFrontiersExtractor;
using Place = ZorAutoBaseUVContext;
using Support = ZorAutoDraftPolyLineSupport;

// What is known of the edge of a triangle between a colliding vertex and a free one.
struct Extractor::BorderPoint {
  // Of the colliding one: its places, and those on the faces across the sharp edges that it lies on.
  std::vector<Place> Places, Across;
  struct Pair {
    Place Colliding, Free;  // on one face
  };
  std::vector<Pair> Pairs;
  std::vector<Place> Unshared;  // where the free one isn't
  ZorListPtrZorFace FreeFaces;

  // Where a face gets too steep, if one does: the weight of the colliding vertex. It turns away there, and doesn't run into the
  // wall.
  std::optional<double> Steep;
  bool TurnsAway = false;
  // Sharp edges at the colliding vertex where something too steep begins.
  bool IsConvex = false, IsConcave = false;
};

// Returns the number of the new vertex, or 0 if none could be made. Unless only differing vertices
// are split, the new one simply lies in the middle.
int Extractor::CreateSplitVertex(ZorAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iIsOnBorder,
                                 bool iOnlyDiffering) {
  if (!iOnlyDiffering) return ioPolyhedron.AddWeightedVertex(iFirst, 0.5, iSecond, 0.5, iIsOnBorder, true);
  const auto find = [&](int vertex) {
    VertexAttribute* const attribute = ioPolyhedron.GetVertexAttribute(vertex);
    return attribute ? attribute->AsDraftPolyhedronVertexAttribute() : nullptr;
  };
  DraftVertex *const first = find(iFirst), *const second = find(iSecond);
  if (!first || !second) {
    ZorQelnull();
    return 0;
  }
  const bool isFirstColliding = first->GetState() == VertexAttribute::Colliding;
  Weights weights;
  ZorAutoDraftLimit limit;
  ComputeWeightsForLimitingBorderPoint(isFirstColliding ? *first : *second, isFirstColliding ? *second : *first, weights, limit);
  // The weights are told by role and have to be turned back into the order of the arguments. If
  // iSecond collides and the weights are 0.3 colliding and 0.7 free, iFirst gets 0.7 and iSecond
  // 0.3.
  const double ofFirst = isFirstColliding ? weights.Colliding : weights.Free;
  const int vertex = ioPolyhedron.AddWeightedVertex(iFirst, ofFirst, iSecond, 1 - ofFirst, iIsOnBorder, true);
  DraftVertex* const made = vertex > 0 ? find(vertex) : nullptr;
  if (!made) return 0;
  made->GetLimit() = std::move(limit);
  return vertex;
}

// Pairs the places of both vertices that lie on one face, since normals can be compared along the
// edge only there. True means that there is at least one pair, on which the use of Pairs[0] later
// relies.
bool Extractor::CollectPlaces(const DraftVertex& iColliding, const DraftVertex& iFree, BorderPoint& ioPoint) const {
  const Contexts *const colliding = iColliding.GetUVWContexts(), *const free = iFree.GetUVWContexts();
  if (!colliding || !free || colliding->GetUVContexts().empty()) return false;
  ioPoint.Places.assign(colliding->GetUVContexts().begin(), colliding->GetUVContexts().end());
  const Support* const own = iColliding.GetSupport()->AsDraftSupport();
  for (const ZorAutoBaseWContext& onEdge : colliding->GetWContexts()) {
    const auto* const border = ZorAutoDraftPolyLineSupportEdge::GetFromEdge(onEdge.GetEdge());
    if (!border || border->ContainsEdge(onEdge.GetEdge())) continue;
    Support* const other = border->GetOtherSupport(own);
    const ZorBody* body = nullptr;
    const ZorShell* const shell = other ? other->GetExtractShell(&body) : nullptr;
    if (!shell) return false;
    ZorListPtrZorFace faces;
    if (ZorTopTools::GetBnddFacesOnShell(onEdge.GetEdge(), shell, body, faces, 2) != 1) continue;
    // The vertex may lie on two edges of the same face, which must still be listed only once.
    if (std::ranges::find(ioPoint.Places, faces[1], &Place::GetFace) != ioPoint.Places.end()) continue;
    const auto place = FindPlaceOnFace(onEdge, faces[1], shell->GetOrientation(faces[1]));
    if (!place) continue;
    ioPoint.Places.push_back(*place);
    ioPoint.Across.push_back(*place);
  }
  free->GetFaces(ioPoint.FreeFaces);
  for (const Place& place : ioPoint.Places) {
    const auto onSameFace = std::ranges::find(free->GetUVContexts(), place.GetFace(), &Place::GetFace);
    if (onSameFace == free->GetUVContexts().end())
      ioPoint.Unshared.push_back(place);
    else
      ioPoint.Pairs.push_back({place, *onSameFace});
  }
  return !ioPoint.Pairs.empty();
}

// How the face bends downhill: into the matter where it turns away from what was free.
static bool BendsAway(const Place& iFree, const ZorMathVector& iNormal, const ZorMathVector& iPull, int iMode) {
  // The steepest way down within the tangent plane: the reversed pull without its part along the
  // normal.
  ZorMathVector downhill = -(iPull - (iPull * iNormal) * iNormal);
  downhill.Normalize();
  short onSurface = 1;
  const ZorSurface* const surface = iFree.GetFace()->GetSurface(&onSurface);
  const ZorLocalAnalysis2D analysis(surface, iFree.GetParam());
  ZorMathVector2D direction;
  return analysis.ProjectVector(downhill, direction) &&
         analysis.GetCurvatureAlongDirection(direction) * onSurface * iFree.GetOrientation() * iMode >= 0;
}

// The same told from the two places alone, as of old.
static bool LiesAway(const Place& iColliding, const ZorMathVector& iAtColliding, const Place& iFree, const ZorMathVector& iAtFree,
                     const ZorMathVector& iPull, int iMode) {
  constexpr double leastDrop = 0.5, sameNormal = 0.99995;
  ZorMathPoint colliding, free;
  iColliding.EvalPoint(colliding);
  iFree.EvalPoint(free);
  const ZorMathVector way = static_cast<double>(iMode) * (free - colliding);
  // One of three signs is enough. With iMode 1 they are: the free point lies in front of the
  // colliding one's tangent plane, it lies more than 0.5 lower along the pull, or the normals
  // differ by less than about 0.57 degrees.
  return way * iAtColliding > 0 || way * iPull < -leastDrop || iAtColliding * iAtFree > sameNormal;
}

void Extractor::FindLimitByAngle(BorderPoint& ioPoint) const {
  for (const BorderPoint::Pair& pair : ioPoint.Pairs) {
    ZorMathVector atColliding, atFree;
    if (pair.Colliding.GetNormal(atColliding) != S_OK || pair.Free.GetNormal(atFree) != S_OK) continue;
    const double colliding = Measure(atColliding), free = Measure(atFree);
    // With _PassSide 0 the face has to be too steep for both senses of the pull, otherwise one is
    // enough.
    if (!IsTooSteep(colliding) || (_PassSide == 0 && !IsTooSteep(-colliding))) continue;
    const double difference = colliding - free;
    // Equal measures never cross the limit between the vertices, and the division below would be
    // by zero.
    if (difference == 0) continue;
    // The measure is taken as linear along the edge. With 0.01 at the colliding vertex, 0.09 at
    // the free one and _SinAngle 0.03 the weight is -0.06 / -0.08 = 0.75. Where the limit lies
    // outside both, the clamp gives one of the ends.
    const double weight = std::clamp((_SinAngle - free) / difference, 0., 1.);
    // Of several faces the one whose limit lies nearest to the colliding vertex counts.
    ioPoint.Steep = std::max(ioPoint.Steep.value_or(0), weight);

    const bool turnsAway = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4)
                               ? BendsAway(pair.Free, atFree, _Direction, _Tool->GetMode())
                               : LiesAway(pair.Colliding, atColliding, pair.Free, atFree, _Direction, _Tool->GetMode());
    ioPoint.TurnsAway = ioPoint.TurnsAway || turnsAway;
  }
}

void Extractor::FindSharpEdges(const Contexts& iContexts, BorderPoint& ioPoint) const {
  ZorPersistentSkin* const skin = _Shell->GetBody(_Pass)->GetPersistentSkin();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const body = skin ? skin->GetBody(context) : nullptr;
  ZorShell* const shell = skin ? skin->GetShell(context) : nullptr;
  if (!shell) return ZorQelnull();
  const ZorAutoDraftUtilities utilities(Oracle());
  for (const ZorAutoBaseWContext& place : iContexts.GetWContexts()) {
    ZorCrvParam param;
    if (place.GetCurveParam(param) != S_OK) continue;
    const auto sharpness = FindEdgeSharpness(Oracle(), place.GetEdge(), shell, body, &param);
    if (!sharpness) continue;
    int moldabilities = 0;
    int steepFaces = 0;
    for (ZorFace* const face : {sharpness->First, sharpness->Second}) {
      ZorAutoBasePolyLineSupport* const support = ZorAutoBasePolyLineSupport::GetFromFace(face);
      // A face without a support ends the whole search, and what earlier edges have set stays.
      if (!support) return;
      moldabilities |= support->AsDraftSupport()->GetMoldability();
      ZorMathVector normal;
      steepFaces += IsTooSteep(Measure(utilities.EvalOrientedNormalAtEdgeParam(normal, face, &place, shell)));
    }
    // An edge between two faces of the same plain kind is no border. One between moldable and not
    // moldable counts in any case, other mixtures only if exactly one of the two faces is too
    // steep at this point.
    if (moldabilities == NotMoldable || moldabilities == Moldable) continue;
    if (moldabilities != (NotMoldable | Moldable) && steepFaces != 1) continue;
    (sharpness->Convexity == 1 ? ioPoint.IsConvex : ioPoint.IsConcave) = true;
  }
}

bool Extractor::ComputeWeightsForLimitingBorderPoint(DraftVertex& iColliding, DraftVertex& iFree, Weights& oWeights,
                                                     ZorAutoDraftLimit& oLimit) {
  oWeights = {};
  oLimit = {};
  BorderPoint point;
  if (!_Collidable || !CollectPlaces(iColliding, iFree, point)) {
    ZorQelnull();
    return false;
  }
  FindLimitByAngle(point);
  FindSharpEdges(*iColliding.GetUVWContexts(), point);

  if (point.IsConvex || point.IsConcave) {
    ZorListPtrZorAutoBasePolyLineSupport around;
    for (const Place& place : point.Places) around.Append(ZorAutoBasePolyLineSupport::GetFromFace(place.GetFace()));
    // Hits on supports that the vertex itself lies on don't count. Only a collision with some
    // other face rules out an end on the sharp edge.
    const bool isHitFromAfar = std::ranges::any_of(iColliding.GetCollisions(), [&](const ZorAutoBaseCollision* collision) {
      return !around.Locate(static_cast<ZorAutoBasePolyLineSupport*>(collision->GetSecondObject()));
    });
    const bool isRim =
        _Tool->GetMode() == ZorAutoDraftTool::Add ? point.IsConvex && !point.IsConcave : point.IsConcave && !point.IsConvex;
    // Adding may end on a purely convex edge and removing on a purely concave one, if no face gets
    // too steep before. The vertex is on the edge already, so it gets the whole weight.
    if (!isHitFromAfar && !point.Steep && isRim) {
      oLimit.Type = DraftLimitOnSharpEdge;
      oLimit.BorderContexts = Contexts::NewFromUVContexts(point.Across);
      oWeights = {1, 0};
      return true;
    }
  }

  // Only faces that the free vertex isn't on are looked at, as the shared ones have been measured
  // by FindLimitByAngle.
  ZorListPtrZorAutoBasePolyLineSupport steepNeighbours;
  for (const Place& place : point.Unshared) {
    ZorMathVector normal;
    if (place.GetNormal(normal) == S_OK && IsTooSteep(Measure(normal)))
      steepNeighbours.Append(ZorAutoBasePolyLineSupport::GetFromFace(place.GetFace()));
  }
  ZorMathPoint from, to;
  point.Pairs[0].Colliding.EvalPoint(from);
  point.Pairs[0].Free.EvalPoint(to);
  double colliding = 1, free = 0;
  const bool isCollision = _Collidable->ComputeLimitingPointWeights(from, to, colliding, free, &point.FreeFaces);
  // With the R19SP3 switch off a steep face ends the draft even where it doesn't turn away.
  const bool mayEnd = point.TurnsAway || !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3);
  // Seen from the free vertex the smaller colliding weight is reached first. With the angle at 0.4
  // and a collision at 0.7 the angle decides, while a collision at 0.2 comes before it and is
  // handled below.
  if (point.Steep && mayEnd && (!isCollision || colliding > *point.Steep)) {
    oLimit.Type = DraftLimitByAngle;
    oWeights = {*point.Steep, 1 - *point.Steep};
    return true;
  }

  // Has to be done before the supports are read into the limit. Steep neighbours join those of a
  // collision, or are set in their place if there was none.
  if (ZorAutoDraftSingleCollidablePolyhedron* const single = _Collidable->AsSingleCollidablePolyhedron();
      single && steepNeighbours.Size() > 0)
    isCollision ? single->AddCollidingSupports(steepNeighbours) : single->SetCollidingSupports(steepNeighbours);
  oLimit.Type = DraftLimitByCollision;
  _Collidable->GetCollidingSupports(oLimit.CollidingSupports);
  _Collidable->GetCollidingSupportEdges(oLimit.CollidingSupportEdges);
  oLimit.ContactKind = _Collidable->GetContactKind();
  if (isCollision)
    oWeights = {colliding, free};
  else if (steepNeighbours.Size() > 0 && point.IsConvex && point.IsConcave)
    oWeights = {1, 0};
  // Steep neighbours count as an obstacle even without a computed collision. Unless the vertex has
  // both convex and concave edges, the weights then stay as they were reset at the start.
  if (isCollision || steepNeighbours.Size() > 0) return true;
  ZorQelOutput::GetOut() << "\nLomzy Echec ComputeWeightsForLimitingBorderPoint\n";
  return false;
}
