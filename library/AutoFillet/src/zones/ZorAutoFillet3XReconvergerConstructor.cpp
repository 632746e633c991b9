/*
 * Builds the corner where three fillets of one common radius meet, as part of a ball that touches
 * three supports. Points of the three pair tracks are averaged into starting places, a solver
 * moves these to the contacts of the ball, and the solution nearest to its start is kept. The
 * contacts then become vertices, the fillets are paired with each other and the corner, and the
 * ball gets its centre and planes. The init holds the input and takes the results, so it must be
 * set before Build. Contacts keep the order of the pair tracks throughout.
 */
#include "AutoFillet/ZorAutoFillet3XReconvergerConstructor.h"

#include <algorithm>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBuildableObjectsGenerator.h"
#include "AutoFillet/ZorAutoFilletIntersectionInitConstructor.h"
#include "CornerTools.h"
#include "cut/ZorTopologicalOperator.h"
#include "math/ZorMathConstants.h"
#include "round/ZorConnectSphereReconverge.h"

using ReconvergerConstructor = ZorAutoFillet3XReconvergerConstructor;

const char* ReconvergerConstructor::GetClassNameW() const { return "ZorAutoFillet3XReconvergerConstructor"; }
void ReconvergerConstructor::SetExpectations() {}
void ReconvergerConstructor::SetBuildableObject(ZorAutoFilletTritangentZoneInit* iInit) {
  ZorAutoBaseConstructor::SetBuildableObject(iInit);
  _Init = iInit;
}
ZorAutoBaseConstructor* ReconvergerConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "ZorAutoFillet3XReconvergerConstructor: degrade in 3 generalized reconverger\n";
  auto* const constructor = new ZorAutoFilletIntersectionInitConstructor(Oracle());
  constructor->SetBuildableObject(_Init);
  return constructor;
}

// Gives one place for each face met, at the mean parameters of its surface. Values are gathered by
// surface and not by face: two faces on one surface get the same U and V and differ in face and
// orientation. No points give no places.
ReconvergerConstructor::Places ReconvergerConstructor::FindMiddles(const std::vector<const ZorAutoBaseUVWContextSet*>& iPoints) {
  struct OnSurface {
    ZorSurface* Surface;
    std::vector<double> U, V;
  };
  std::vector<OnSurface> surfaces;
  Places faces;
  for (const ZorAutoBaseUVWContextSet* const point : iPoints)
    for (const ZorAutoBaseUVContext& place : point->GetUVContexts()) {
      ZorSurface* const surface = place.GetGeometry();
      auto found = std::ranges::find(surfaces, surface, &OnSurface::Surface);
      if (found == surfaces.end()) found = surfaces.insert(found, OnSurface{surface, {}, {}});
      found->U.push_back(place.GetU());
      found->V.push_back(place.GetV());
      // The first place on a face is kept for its face, geometry and orientation; its own
      // parameters count merely as one value in the mean.
      if (std::ranges::find(faces, place.GetFace(), &ZorAutoBaseUVContext::GetFace) == faces.end()) faces.push_back(place);
    }
  Places middles;
  for (const ZorAutoBaseUVContext& face : faces) {
    // The search can't come up empty, since the surface of a place is entered above before the
    // place itself is kept.
    const OnSurface& known = *std::ranges::find(surfaces, face.GetGeometry(), &OnSurface::Surface);
    const ZorSurParam low = known.Surface->GetLimits().GetLow(), turns = GetTurns(known.Surface);
    middles.emplace_back(FindMeanParam(known.U, low.U, turns.U), FindMeanParam(known.V, low.V, turns.V), face.GetFace(),
                         face.GetOrientation());
  }
  return middles;
}

// Solves for a ball of the given radius that touches the three surfaces, starting from the given
// places. The result holds three contacts in the order of the starts, or none at all: bad surface
// data, a radius that isn't above zero, a solver without a solution or a contact outside its face
// each give an empty list.
ReconvergerConstructor::Places ReconvergerConstructor::ReconvergeSphere(ZorAutoBaseThreadContext* iContext,
                                                                        const std::array<const ZorAutoBaseUVContext*, 3>& iStarts,
                                                                        int iOrientation, double iRadius) const {
  const BallSupport first(*iStarts[0], iOrientation), middle(*iStarts[1], iOrientation), last(*iStarts[2], iOrientation);
  if (!first.IsGood || !middle.IsGood || !last.IsGood || !(iRadius > 0)) return {};
  // Declared before the ball, which is given its address, so that it outlives the ball.
  const ZorConstantFilletTool tool(iRadius);
  ZorConnectSphereReconverge ball(iContext->GetFactory(), nullptr, first.Surface, first.Sign, first.Limits, first.Param,
                                  middle.Surface, middle.Sign, middle.Limits, middle.Param, last.Surface, last.Sign, last.Limits,
                                  last.Param, &tool, true);
  ball.SetSolverMode(false);
  {
    const ZorAutoOpCall call("ZorConnectSphereReconverge");
    ball.Run();
  }
  if (ball.GetDiagnostic() == 0) {
    ZorQelOutput::GetOut() << "ZorAutoFillet3XReconvergerConstructor: geometric reconvergence failed\n";
    return {};
  }
  ZorTopData topData(Oracle()->SoftwareConfiguration());
  ZorTopologicalOperator positions(iContext->GetFactory(), &topData);
  Places contacts;
  for (int i = 0; i < 3; ++i) {
    const ZorAutoBaseUVContext& start = *iStarts[static_cast<std::size_t>(i)];
    const ZorSurParam param = ball.GetParam(i + 1);
    // The solver works on surfaces, which can reach beyond the faces that lie on them, so a
    // solution may still miss a face. One miss drops the whole ball.
    if (positions.CalculatePosition(start.GetFace(), param) == 1) {
      ZorQelOutput::GetOut() << "ZorAutoFillet3XReconvergerConstructor: reconvergence result out of faces bounds\n";
      return {};
    }
    contacts.emplace_back(param.U, param.V, start.GetFace(), start.GetOrientation());
  }
  return contacts;
}

// The centre of the ball as three places on its supports see it.
static ZorMathPoint EstimateCentre(std::initializer_list<const ZorAutoBaseUVContext*> iPlaces, double iOffset) {
  // Each place gives its own estimate, the point moved by the signed offset along the normal, and
  // the mean of the three is taken. For contacts of one ball the three agree; for starting places
  // they may differ.
  ZorMathVector sum;
  for (const ZorAutoBaseUVContext* const place : iPlaces) {
    ZorMathPoint point;
    ZorMathVector normal;
    place->EvalPoint(point);
    place->GetNormal(normal);
    sum += (point - ZorMathPoint()) + iOffset * normal;
  }
  return ZorMathPoint() + sum / 3;
}

// Of all balls the one that lies nearest to where it was looked for.
ReconvergerConstructor::Places ReconvergerConstructor::ComputeCornerContexts(ZorAutoBaseThreadContext* iContext, double iRadius,
                                                                             int iOrientation) const {
  const ZorListPtrZorAutoBasePolyLineExtractTrack& tracks = _Init->GetPairTracks();
  std::array<Places, 3> starts;
  for (int i = 0; i < 3; ++i) {
    const ZorAutoBasePolyLineExtractTrack* const track = tracks.GetOrNull(i + 1);
    if (!track) {
      ZorQelnull();
      return {};
    }
    ZorListPtr<ZorAutoBasePolyPoint> points;
    track->GetPolyPoints(points);
    std::vector<const ZorAutoBaseUVWContextSet*> known;
    for (const ZorAutoBasePolyPoint* const point : points)
      if (const ZorAutoBaseUVWContextSet* const contexts = point->IsActive() ? point->GetUVWContextSet() : nullptr)
        known.push_back(contexts);
    // A track without active points leaves its list empty. The loops below then try nothing, and
    // the caller gets no contacts.
    starts[static_cast<std::size_t>(i)] = FindMiddles(known);
  }
  const double offset = iOrientation * iRadius;
  double nearest = ZorMathInfinite;
  Places best;
  // A track may touch several faces, so the faces of the three tracks are tried in every
  // combination; 1, 2 and 2 faces make 4 runs of the solver.
  for (const ZorAutoBaseUVContext& first : starts[0])
    for (const ZorAutoBaseUVContext& second : starts[1])
      for (const ZorAutoBaseUVContext& third : starts[2]) {
        const Places contacts = ReconvergeSphere(iContext, {&first, &second, &third}, iOrientation, iRadius);
        if (contacts.empty()) continue;
        const double gap = (EstimateCentre({&contacts[0], &contacts[1], &contacts[2]}, offset) -
                            EstimateCentre({&first, &second, &third}, offset))
                               .SquareNorm();
        // Squared distances are enough for comparing. Of equally near balls the first one stays.
        if (gap >= nearest) continue;
        nearest = gap;
        best = contacts;
      }
  return best;
}

// Each track round the corner shrinks to the contact on its support.
bool ReconvergerConstructor::CreateVertices(ZorAutoBaseThreadContext* iContext, const Places& iContacts) const {
  // Both ends of pair track i get index i, so the indices run 1, 1, 2, 2, 3, 3 and six ends share
  // three vertices. This needs contact i - 1 to belong to track i, as ComputeCornerContexts
  // arranges. That method also turns away a missing track, which is why the tracks aren't tested
  // here.
  ZorListPtr<ZorAutoBaseGeoVertex> vertices;
  ZorRawCollint indices;
  for (int i = 1; i <= 3; ++i)
    for (const int end : {-1, 1}) {
      vertices.Append(_Init->GetPairTracks()[i]->GetVertex(end));
      indices.Append(i);
    }
  return CreateCornerVertices(_Init, iContext, iContacts, vertices, indices);
}

// Two of them are sewn together only with the corner.
bool ReconvergerConstructor::TieFillets() const {
  ZorAutoFilletTritangentZone* const corner = _Init->GetTritangentZone();
  std::array<ZorAutoFilletBitangentLinearZone*, 3> fillets{};
  for (std::size_t i = 0; i < 3; ++i) {
    // The list counts from 1; the inits wanted here stand at 1, 3 and 5.
    const ZorAutoBaseLinearZoneInit* const end = _Init->GetLinearZoneInits()[static_cast<int>(2 * i + 1)];
    fillets[i] = end->GetLinearZone() ? end->GetLinearZone()->AsBitangentLinearZone() : nullptr;
    if (!corner || !fillets[i]) {
      ZorQelnull();
      return false;
    }
  }
  // Runs once all three fillets are known, so a missing one leaves no pairs half entered. Fillet 0
  // is paired with 1 and 2, fillet 1 with 2 and 0, fillet 2 with 0 and 1.
  for (std::size_t i = 0; i < 3; ++i)
    for (const std::size_t step : {1U, 2U}) fillets[i]->AddObjectPair(fillets[(i + step) % 3], corner);
  return true;
}

void ReconvergerConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  if (!_Init) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  ZorAutoFilletCornerBall ball;
  Places contacts;
  if (_Init->GetCommonRadiusAndOrientation(ball.Radius, ball.Orientation) == S_OK)
    contacts = ComputeCornerContexts(context, ball.Radius, ball.Orientation);
  // No common radius and no usable ball end in the same way, since both leave the contacts empty.
  if (contacts.empty()) {
    ZorQelOutput::GetOut() << "ZorAutoFillet3XReconvergerConstructor: final failure\n";
    return SetFailure();
  }
  ZorQelOutput::GetOut() << "ZorAutoFillet3XReconvergerConstructor: final success\n";
  if (!CreateVertices(context, contacts) || !TieFillets()) return;

  std::array<ZorMathVector, 3> normals;
  for (std::size_t i = 0; i < 3; ++i) {
    contacts[i].EvalPoint(ball.Points[i]);
    contacts[i].GetNormal(normals[i]);
  }
  // One contact is enough, because the ball lies at the same distance along the normal from all
  // three. The planes below need the centre, so it comes first.
  ball.Centre = ball.Points[0] + ball.Radius * ball.Orientation * normals[0];
  for (std::size_t i = 0; i < 3; ++i) {  // the third contact lies on the corner's side
    const std::size_t before = (i + 2) % 3, third = (i + 1) % 3;
    // Perpendicular to the normals at two contacts, so the plane through contact i also holds the
    // centre and the contact before it. It is turned to point away from the third contact. With
    // normals along x, y, z and orientation 1, i = 0 gives z ^ x = y; contact 1 lies at -y from
    // the centre, so y stays. With orientation -1 it lies at +y, and the vector becomes -y.
    const ZorMathVector across = normals[before] ^ normals[i];
    ball.Planes[i] = ZorMathPlane(ball.Points[i], across * (ball.Points[third] - ball.Centre) > 0 ? -across : across);
  }
  _Init->SetBall(ball);
  SetBuilt();
}

// Without a tool the finder keeps the search flags and distances that its base class gave it.
ZorAutoFillet3XReconvergerCoupleFinder::ZorAutoFillet3XReconvergerCoupleFinder(ZorTopOracle* iOracle,
                                                                               const ZorAutoConstantFilletTool* iTool)
    : ZorAutoFilletPolyhedralCoupleFinder(iOracle, ZorAutoFilletCoupleTests::BitangentTest, 0,
                                          ZorAutoFilletBuildableObjectsGenerator::Bitangent) {
  if (!iTool) return;
  SetSearchFlags(true, true);
  SetDistances(iTool->GetLargerRadius(), iTool->GetConvexRadius(), iTool->GetConcaveRadius());
}
