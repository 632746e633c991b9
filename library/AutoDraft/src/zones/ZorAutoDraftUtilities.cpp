/*
 * Geometric helpers for draft zones: the directions of a draft surface along a curve, a bounded
 * plane that limits a zone, face normals at edges, and the cutting of a skin along its
 * intersection with another body. The cut is a chain: the bodies are intersected, ChooseWire takes
 * the wire nearest to the given points by way of MeasureDistance, the parts on the skin's border
 * are dropped, and the rest splits the skin. The two tests at the end compare the negated product
 * of normal and direction with a threshold.
 */
#include "AutoDraft/ZorAutoDraftUtilities.h"

#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftPolyhedronInRegularGrid.h"
#include "DraftZoneTools.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorHybIntersect.h"
#include "cut/ZorHybSplit.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using Utilities = ZorAutoDraftUtilities;

static constexpr double SmallestSine = 1e-6;

const char* Utilities::GetClassNameW() const { return "ZorAutoDraftUtilities"; }

bool Utilities::ComputeDraftDirections(const ZorMathPoint&, const ZorMathVector& iTangent, const ZorMathVector& iPullingDirection,
                                       double iSine, double iCosine, ZorMathVector& oNormal, ZorMathVector& oRuling,
                                       int iMode) const {
  const ZorMathVector across = iTangent ^ iPullingDirection;
  // For unit vectors this is the sine of the angle between tangent and pulling direction. Near
  // zero the two are parallel and there is no level direction; a cosine near zero would spoil the
  // division for the ruling.
  const double steepness = across.Norm();
  if (steepness < SmallestSine || std::abs(iCosine) < SmallestSine) return false;
  const ZorMathDirection level(across), down(iTangent ^ level);
  // The normal has the draft's sine along the pulling direction, and is square to the tangent. There are two such ones.
  const double along = std::clamp(-iSine / steepness, -1.0, 1.0);
  // If the draft's sine exceeds the steepness, along was clamped to 1 or -1; aside is then zero
  // and the normal lies along down. Mode -1 takes the other one of the two normals.
  const double aside = -std::sqrt(std::max(0.0, 1 - along * along)) * (iMode == -1 ? -1 : 1);
  const ZorMathDirection normal(level * aside + down * along);
  // Square to the normal and against the pulling direction. For tangent (1, 0, 0), pulling
  // direction (0, 0, 1) and 30 degrees, along is -0.5 and aside -0.866; the normal becomes (0,
  // 0.866, 0.5) and the ruling (0, 0.5, -0.866).
  const ZorMathDirection ruling(normal * (iSine / iCosine) - iPullingDirection / iCosine);
  oNormal = normal;
  oRuling = iMode == -1 ? -ruling : ruling;
  return true;
}

ZorBody* Utilities::ComputeLimitingElement(const ZorMathPoint& iOrigin, const ZorMathVector& iFirst, const ZorMathVector& iSecond,
                                           short iSide) const {
  ZorGeoFactory* const factory = Oracle()->RetrieveThreadContext()->GetFactory();
  const ZorMathPlane plane(iOrigin, iFirst, iSecond);
  if (!AreThere(factory) || !plane.IsValid()) return nullptr;
  const double width = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_ThinLinearZoneInit) ? 0.05 : 1.0;
  const double length = factory->GetModelSize() / 2;  // longer than any ruling
  const ZorTemporary<ZorPlane> surface(factory->CreatePlane(plane));
  // Along iFirst the plane goes from a little behind the origin to half the model size; along
  // iSecond it goes by the width to both sides, which is -0.05 to 0.05 with the switch on.
  const ZorSurLimits limits({-width, -width}, {length, width});
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  ZorBody* const body = RunOperator("ZorTopSkin", [&] {
    ZorTopSkin* const skin = ZorCreateTopSkin(factory, &data, surface.get(), &limits);
    skin->SetFreezeMode(0);
    return skin;
  });
  if (body && iSide < 0) body->GetDomain(1)->Invert();
  return body;
}

bool Utilities::EvalFaceNormalAtEdgeParam(const ZorEdge* iEdge, const ZorFace* iFace, const ZorCrvParam& iParam,
                                          ZorMathVector& oNormal) const {
  if (!AreThere(iEdge, iFace)) return false;
  ZorPCurve* const onFace = iEdge->GetPCurve(iFace);
  if (!AreThere(onFace)) return false;
  ZorMathDirection normal;
  // The parameter belongs to the edge curve, so it is converted to the curve on the face before
  // the surface is evaluated. oNormal keeps its old value when this fails.
  if (!iFace->GetNormal(onFace->EvalSurParam(iEdge->GetEdgeCurve()->Convert(iParam, onFace)), normal)) return false;
  oNormal = normal;
  return true;
}

ZorMathVector Utilities::EvalOrientedNormalAtEdgeParam(ZorMathVector& oNormal, const ZorFace* iFace,
                                                       const ZorAutoBaseWContext* iPlace, const ZorShell* iShell) const {
  // Cleared first, so that a failure gives the zero vector. Without a shell there is no
  // orientation to apply, and the result is zero as well.
  oNormal = ZorMathVector();
  ZorCrvParam param;
  if (!AreThere(iPlace) || iPlace->GetCurveParam(param) != S_OK || !iFace) return oNormal;
  if (EvalFaceNormalAtEdgeParam(iPlace->GetEdge(), iFace, param, oNormal))
    oNormal *= iShell ? static_cast<double>(iShell->GetOrientation(iFace)) : 0.0;
  return oNormal;
}

// From the only edge of the wire, or the nearest one, that the point lies beside; infinite without one.
double Utilities::MeasureDistance(const ZorWire& iWire, const ZorMathPoint& iPoint) const {
  constexpr double reach = 1.0;
  double nearest = ZorMathInfinite;
  ZorGeoFactory* const factory = iWire.GetFactory();
  // The try stands inside the loop, so a throw costs one edge and the remaining ones are still
  // measured.
  for (const ZorEdge* const edge : iWire.GetCells<ZorEdge>()) try {
      const std::unique_ptr<ZorInclusionPtCrv> inclusion(ZorCreateInclusion(
          factory, Oracle()->GetSoftwareConfiguration(), iPoint, edge->GetEdgeCurve(), edge->GetEdgeCurve(), reach, 1));
      if (!AreThere(inclusion.get())) continue;
      // The curve may go on beyond the edge; solutions past the edge's ends must not count.
      inclusion->SetLimits(edge->GetLimits());
      inclusion->Run();
      if (inclusion->GetNumberOfPoints() == 1) nearest = std::min(nearest, inclusion->GetDistance());
    } catch (ZorXHContext&) {
      ZorQelOutput::GetOut() << "ZorAutoDraftUtilities: Throw in ZorInclusionPtCrv::Run()\n";
    }
  return nearest;
}

ZorWire* Utilities::ChooseWire(const ZorBody& iIntersection, const ZorListPtr<ZorAutoBasePolyPoint>& iPoints) const {
  const ZorListPtrZorDomain domains = iIntersection.GetDomains(1, 1);
  // A lone wire is taken unmeasured, even if no point lies beside it.
  if (domains.Size() == 1) return static_cast<ZorWire*>(domains[1]);
  ZorWire* best = nullptr;
  double least = 0;
  for (ZorDomain* const domain : domains) {
    auto* const wire = static_cast<ZorWire*>(domain);
    double sum = 0;
    for (const ZorAutoBasePolyPoint* const point : iPoints) {
      ZorMathPoint place;
      point->GetPoint(place);
      sum += MeasureDistance(*wire, place);
    }
    // One point without a distance rules a wire out. On equal sums the earlier wire stays: with
    // 0.3, 0.3 and 0.1 the second is passed over and the third wins. Without points the sums are 0
    // and the first wire is chosen.
    if (sum >= ZorMathInfinite || (best && sum >= least)) continue;
    best = wire;
    least = sum;
  }
  return best;
}

ZorBody* Utilities::SplitShellByIntersectionWire(ZorBody* iSkin, ZorBody* iOther, const ZorListPtr<ZorAutoBasePolyPoint>& iPoints,
                                                 ZorQelJournalList* ioJournal, int iSelectionMode, int iExtrapolationMode) const {
  if (!AreThere(iSkin, iOther)) return nullptr;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), ioJournal);
  // The chosen wire belongs to this body, which must therefore live until the cutter is made.
  const ZorTemporary<ZorBody> intersection(
      RunOperator("ZorHybIntersect", [&] { return ZorCreateTopIntersect(context->GetFactory(), &data, iSkin, iOther); }));
  const ZorWire* const wire = intersection ? ChooseWire(*intersection, iPoints) : nullptr;
  if (!wire) return nullptr;

  // Where the other body only touches the border of the skin there is nothing to cut.
  const ZorAutoBaseUtilities utilities(Oracle(), context);
  ZorListPtrZorEdge border;
  ZorRawCollint orientations;
  const ZorShell* const shell = GetOnlyShell(iSkin);
  if (shell && !FindBorder(utilities, iSkin, shell, border, orientations)) return nullptr;
  const ZorTemporary<ZorBody> cutter(MakeWireWithoutBorder(utilities, wire, iSkin, border));
  // A wire that falls into several pieces without its border parts is refused, as is an empty one.
  if (!cutter || cutter->GetNumberOfDomains() != 1) return nullptr;
  return RunOperator("ZorHybSplit", [&] {
    ZorHybSplit* const split =
        ZorCreateTopSplitShell(context->GetFactory(), &data, iSkin, cutter.get(), iSelectionMode, iExtrapolationMode);
    split->DesactiveFatEdgeTreatment();
    return split;
  });
}

bool Utilities::HasBoundingFaceAgainstDirection(const ZorAutoBaseUVWContextSet* iPlace,
                                                const ZorAutoDraftPolyLineSupport* iSupport, const ZorMathVector& iDirection,
                                                double iThreshold) const {
  constexpr double tolerance = 1e-6;  // of products of unit vectors
  if (!AreThere(iSupport) || iSupport->GetMoldability() == NotMoldable) return false;
  // Supports that are wholly one or the other are settled here; the normals are needed just for
  // the mixed ones.
  if (iSupport->GetMoldability() == Moldable) return true;
  const ZorBody* body = nullptr;
  const ZorShell* const shell = const_cast<ZorAutoDraftPolyLineSupport*>(iSupport)->GetExtractShell(&body);
  if (!AreThere(iPlace, shell)) return false;
  for (const ZorAutoBaseWContext& place : iPlace->GetWContexts()) {
    ZorListPtrZorFace faces;
    ZorTopTools::GetBnddFacesOnShell(place.GetEdge(), shell, body, faces, 2);
    for (const ZorFace* const face : faces) {
      ZorMathVector normal;
      // The tolerance lets faces right at the threshold count: for a threshold of 0.5, a normal
      // whose product with the direction is -0.5 gives 0.5, which exceeds 0.499999.
      if (iThreshold - tolerance < -(EvalOrientedNormalAtEdgeParam(normal, face, &place, shell) * iDirection)) return true;
    }
  }
  return false;
}

bool Utilities::IsTriangleStraddlingLimit(const ZorAutoDraftPolyhedronInRegularGrid* iPolyhedron, int iTriangle,
                                          const ZorMathVector& iDirection, double iThreshold) const {
  if (!AreThere(iPolyhedron) || !AreThere(iPolyhedron->GetSupport())) return false;
  if (iPolyhedron->GetSupport()->GetMoldability() != PartlyMoldable) return false;
  const ZorFace* const face = iPolyhedron->GetFace(iTriangle);
  if (!AreThere(face)) return false;
  bool isAbove = false, isBelow = false;
  int corners[3];
  iPolyhedron->GetStaticPolyhedron().GetTriangle(iTriangle, corners);
  for (const int corner : corners) {
    ZorMathVector normal;
    // A corner without a normal is left out, so a true result needs at least two corners that have
    // one.
    if (!iPolyhedron->GetNormal(corner, face, normal)) continue;
    // A value equal to the threshold counts as below. With a threshold of 0.1, corners at 0.1, 0.2
    // and 0.3 straddle the limit, while 0.2, 0.3 and 0.4 do not.
    normal.Normalize();
    (-(normal * iDirection) <= iThreshold ? isBelow : isAbove) = true;
  }
  return isAbove && isBelow;
}
