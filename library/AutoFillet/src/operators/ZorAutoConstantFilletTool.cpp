/*
 * Supplies the parts of an automatic fillet run with constant radii: work body creator, support
 * connexion, frontiers extractor, extract couples, generator of buildable objects, dressmaker and
 * construction context. The radii set at the start drive them, as step lengths, extrapolation and
 * subdivision lengths are derived from these. SetRadii has to come before SetRadiusData, which
 * starts its smallest and largest radius from the two general ones. The connexion made for a shell
 * is what the frontiers extractor later expects as that shell's creation data. Apart from this, a
 * check looks for fillets that the body already has.
 */
#include "AutoFillet/ZorAutoConstantFilletTool.h"

#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseDressmaker.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletBuildableObjectsGenerator.h"
#include "AutoFillet/ZorAutoFilletDressmakerStrategist.h"
#include "AutoFillet/ZorAutoFilletFrontiersExtractor.h"
#include "AutoFillet/ZorAutoFilletPolyhedralCoupleFinder.h"
#include "AutoFillet/ZorAutoFilletRadiusBounds.h"
#include "AutoFillet/ZorAutoFilletStepPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletWallPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoKeepFaceWorkBodyCreator.h"
#include "geometry/ZorLocalAnalysis2D.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopTools.h"

using Tool = ZorAutoConstantFilletTool;

Tool::ZorAutoConstantFilletTool(ZorTopOracle* iOracle) : ZorAutoTool(iOracle), _HardZoneSubdivisionSpec(iOracle) {}
Tool::~ZorAutoConstantFilletTool() = default;
const char* Tool::GetClassNameW() const { return "ZorAutoConstantFilletTool"; }
Tool* Tool::AsConstantFilletTool() { return this; }

bool Tool::HasManyRadii() const { return Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_MultiRadius); }

void Tool::SetRadii(double iConvexRadius, double iConcaveRadius, double iRecognitionTolerance) {
  _ConvexRadius = iConvexRadius;
  _ConcaveRadius = iConcaveRadius;
  _RecognitionTolerance = iRecognitionTolerance;
}

void Tool::SetRadiusData(const ZorListPtrZorAutoFilletRadiusData& iRadii) {
  _RadiusData = iRadii;
  std::tie(_MinRadius, _MaxRadius) = std::minmax(_ConvexRadius, _ConcaveRadius);
  // With convex 5 and concave 0 the smallest radius becomes 5, not 0. Own radii of 2 and 8 then
  // widen the range to 2 and 8, provided that many radii are switched on.
  if (_MinRadius == 0) _MinRadius = _MaxRadius;  // that is none
  if (!HasManyRadii()) return;
  for (const ZorAutoFilletRadiusData* const radius : _RadiusData) {
    _MinRadius = std::min(_MinRadius, radius->Radius);
    _MaxRadius = std::max(_MaxRadius, radius->Radius);
  }
}

double Tool::GetHalfLargestRadius() const { return 0.5 * (HasManyRadii() ? _MaxRadius : GetLargerRadius()); }

double Tool::GetRadiusOrPartOfBodyLength(const ZorBody* iBody, double iPart) const {
  const double smaller = std::min(_ConvexRadius, _ConcaveRadius);
  // A radius of zero must not win here, so the larger one steps in when the smaller is not
  // positive.
  const double radius = HasManyRadii() ? _MinRadius : smaller > 0 ? smaller : GetLargerRadius();
  // The radius is the lower bound. For a length of 30 and a part of 0.1, a radius of 2 gives 3 and
  // a radius of 5 gives 5.
  return std::max(iPart * ZorAutoFilletRadiusBounds(Oracle()).GetBodyLength(iBody), radius);
}
double Tool::GetRadiusOrBodyLength(const ZorBody* iBody) const { return GetRadiusOrPartOfBodyLength(iBody, 1); }
double Tool::GetRadiusOrBodyLengthThreeQuarters(const ZorBody* iBody) const { return 0.75 * GetRadiusOrBodyLength(iBody); }
double Tool::GetRadiusOrBodyLengthTwoThirds(const ZorBody* iBody) const { return GetRadiusOrBodyLength(iBody) * 2 / 3; }
double Tool::GetRadiusOrBodyLengthTwentieth(const ZorBody* iBody) const { return GetRadiusOrBodyLength(iBody) / 20; }

std::unique_ptr<ZorAutoWorkBodyCreator> Tool::CreateWorkBodyCreator() {
  // The work body gets room for twice the larger radius, or none when extrapolation is turned off.
  auto creator = std::make_unique<ZorAutoKeepFaceWorkBodyCreator>(Oracle(), _NoExtrapolation ? 0 : 2 * GetLargerRadius());
  creator->SetFacesToTreat(GetFacesToTreat());
  creator->SetPartings(_Partings);
  creator->SetOnlyFaces(_OnlyFaces);
  creator->SetTool(this);
  return creator;
}

std::unique_ptr<ZorAutoBaseFrontiersExtractor> Tool::CreateFrontiersExtractor(ZorAutoBaseAtomicOperation* iShell,
                                                                              ZorPersistentBody*) {
  if (!iShell) {
    ZorQelnull();
    return nullptr;
  }
  // The cast is unchecked: the creation data of the shell has to be a support connexion. Having
  // none is no error and just ends without an extractor, whereas a missing shell or skin is
  // reported.
  auto* const connexion = static_cast<ZorAutoBasePolyLineSupportConnexion*>(iShell->GetCreationData());
  if (!connexion) return nullptr;
  const ZorPersistentSkin* const skin = iShell->GetPersistentSkin();
  if (!skin) {
    ZorQelnull();
    return nullptr;
  }
  const ZorBody* const body = skin->GetBody(Oracle()->RetrieveThreadContext());
  constexpr double part = 0.1;  // images are fine near the edges alone: that much finer than a whole body could be
  // Steps near corners, and the most elsewhere: longer ones tear loops and miss small holes.
  const double step = GetRadiusOrPartOfBodyLength(body, part),
               longestStep = ZorAutoFilletPolyhedralCoupleFinder::LongestStep * step;
  auto extractor = std::make_unique<ZorAutoFilletFrontiersExtractor>(Oracle(), iShell->GetPolyLineSupportSet(), connexion,
                                                                     step / 20, step, _RecognitionTolerance, longestStep);
  if (_AssistantMode) extractor->SetRecordSupportGroups(true);
  return extractor;
}

std::unique_ptr<ZorAutoBuildableObjectsGenerator> Tool::CreateBuildableObjectsGenerator() {
  _HardZoneSubdivisionSpec._Flag = _UseEnhancedHardZonesManagement;
  // One and a half times the largest radius: 8 gives a half of 4 and a length of 12. The
  // specification is a member of the tool, so a further call overwrites what an earlier one has
  // set.
  _HardZoneSubdivisionSpec._Length = 3 * GetHalfLargestRadius();
  auto generator = std::make_unique<ZorAutoFilletBuildableObjectsGenerator>(Oracle());
  generator->SetTool(this);
  generator->SetSubdivisionSpec(&_HardZoneSubdivisionSpec);
  generator->SetUseBlendForLinearZones(_UseBlendForLinearZones);
  generator->SetFitTrimRibbon(_FitTrimRibbon);
  return generator;
}

ZorAutoBasePolyLineExtractCouple* Tool::CreateExtractCouple(ZorAutoBasePolyPointCouple* iReference) {
  if (!iReference) {
    ZorQelnull();
    return nullptr;
  }
  const int convexity = iReference->GetOrientation();
  // The couple's own radii count just when both are positive; otherwise the general pair is used
  // for steps and walls.
  const bool hasOwnRadii = HasManyRadii() && iReference->GetFirstRadius() > 0 && iReference->GetSecondRadius() > 0;
  const double convex = hasOwnRadii ? iReference->GetFirstRadius() : _ConvexRadius;
  const double concave = hasOwnRadii ? iReference->GetSecondRadius() : _ConcaveRadius;
  if (iReference->IsOfKind(ZorAutoFilletBuildableObjectsGenerator::Step))
    return new ZorAutoFilletStepPolyLineExtractCouple(Oracle(), convex, concave);
  if (iReference->IsOfKind(ZorAutoFilletBuildableObjectsGenerator::Wall)) {
    if (convexity == 0) Trace("#t : Wall without convexity");
    // A wall has one radius, chosen by its convexity. With convex 5 and concave 3, orientation -1
    // gives 3, and an undecided 0 gives the larger, 5.
    const double radius = convexity > 0 ? convex : convexity < 0 ? concave : std::max(convex, concave);
    auto* const wall = new ZorAutoFilletWallPolyLineExtractCouple(Oracle(), radius);
    wall->SetOrientation(convexity);
    return wall;
  }
  // Other kinds get a plain couple that carries the kind on but no radius.
  if (!iReference->IsOfKind(ZorAutoFilletBuildableObjectsGenerator::Bitangent))
    return new ZorAutoBasePolyLineExtractCouple(Oracle(), iReference->GetKind());
  // Unlike for walls, an orientation of 0 is treated as concave here.
  const bool isConvex = convexity == 1;
  auto* const couple = new ZorAutoFilletBitangentPolyLineExtractCouple(Oracle());
  if (HasManyRadii())
    couple->SetRadius(isConvex ? iReference->GetFirstRadius() : iReference->GetSecondRadius());
  else
    couple->SetRadius(isConvex ? _ConvexRadius : _ConcaveRadius);
  couple->DetectSnapping(iReference);
  couple->SetOrientation(convexity);
  return couple;
}

void Tool::ConfigureDressmaker(ZorAutoBaseDressmaker* ioDressmaker) {
  if (!ioDressmaker) {
    ZorQelnull();
    return;
  }
  ZorListPtrZorPersistentFace faces = GetFacesToKeep();
  faces.Append(_FacesKeptOutOfSewing);
  faces.RemoveNulls();
  ioDressmaker->SetFacesToKeep(faces);
  auto strategist = std::make_unique<ZorAutoFilletDressmakerStrategist>(Oracle());
  strategist->SetUntouchedFaces(GetUntouchedFaces());
  // The whole is judged in the end. Once that was refused, parts are on the way, too, so that the one to blame stays out.
  if (_ChecksEachRound)
    strategist->SetResultCheck(
        [this](ZorPersistentBody* iBody) { return FindFaults(*iBody->GetBody(Oracle()->RetrieveThreadContext())).empty(); });
  ioDressmaker->SetStrategist(std::move(strategist));
}

// Beside the faces that the caller asked for, fillets may end.
ZorListPtrZorPersistentFace Tool::GetUntouchedFaces() const {
  // Three cases: with faces to treat and no only-faces the kept faces are returned; with
  // only-faces it is the faces to treat; with nothing to treat the list is empty.
  return GetFacesToTreat().Size() > 0 && _OnlyFaces.Size() == 0 ? GetFacesToKeep() : GetFacesToTreat();
}

std::unique_ptr<ZorAutoOpConstructionContext> Tool::CreateConstructionContext(ZorAutoBaseThreadContext* iContext) {
  std::unique_ptr<ZorAutoOpConstructionContext> context = ZorAutoTool::CreateConstructionContext(iContext);
  // The two radii are optional, and the context keeps its own settings for one that wasn't given.
  if (context && _CurvatureCheckWarningRadius) context->SetCurvatureCheckWarningRadius(*_CurvatureCheckWarningRadius);
  if (context && _CurvatureCheckFailureRadius) context->SetCurvatureCheckFailureRadius(*_CurvatureCheckFailureRadius);
  return context;
}

bool Tool::CollectRemoveFaceSupports(const ZorPersistentBody* iSkin) {
  for (const ZorPersistentFace* const face : _RemoveFaces) {
    // A null face makes the whole collection fail, and with it the connexion.
    if (!face) {
      ZorQelnull();
      return false;
    }
    ZorListPtrZorFace faces;
    face->GetFaceRepresentationInContainer(Oracle()->RetrieveThreadContext(), iSkin, faces);
    // A face that has vanished from the skin, or is in several pieces there, is passed over
    // without an error.
    if (faces.Size() == 1) _RemoveFaceSupports.Append(ZorAutoBasePolyLineSupport::GetFromFace(faces[1]));
  }
  _RemoveFaceSupports.RemoveNulls();
  // The supports gather in a member that isn't cleared here, so a second call for the same skin
  // would otherwise list them twice.
  _RemoveFaceSupports.RemoveDuplicates();
  return true;
}

std::unique_ptr<ZorAutoBasePolyLineSupportConnexion> Tool::CreateSupportConnexion(ZorAutoBaseAtomicOperation* iShell,
                                                                                  ZorPersistentBody*) {
  const ZorPersistentSkin* const skin = iShell ? iShell->GetPersistentSkin() : nullptr;
  if (!skin) {
    ZorQelnull();
    return nullptr;
  }
  if (!CollectRemoveFaceSupports(skin)) return nullptr;
  _RadiiSpecification.SetConvexRadius(_ConvexRadius);
  _RadiiSpecification.SetConcaveRadius(_ConcaveRadius);
  auto connexion = std::make_unique<ZorAutoBasePolyLineSupportConnexion>(Oracle(), &_RadiiSpecification);
  connexion->SetRadiusData(_RadiusData);
  connexion->SetSupports(_RemoveFaceSupports);
  // Radii and supports have to be in place before this, as the graph is built from them. A
  // connexion whose graph stays empty is dropped right after.
  connexion->Build(iShell, _AssistantMode);
  if (!connexion->IsGraphFilled()) return nullptr;
  return connexion;
}

namespace {

// How a face bends across the middle of an edge: towards the centre of curvature, and zero where nobody can tell.
struct Bend {
  Bend(const ZorEdge& iEdge, const ZorFace& iFace) {
    const ZorPCurve* const border = iEdge.GetPCurve(&iFace);
    if (!border) return;
    ZorCrvParam middle;
    middle.SetParam(0.5, iEdge.GetLimits());
    const ZorEdgeCurve& curve = *iEdge.GetEdgeCurve();
    const ZorSurParam place = border->EvalSurParam(curve.Convert(middle, border));
    ZorMathDirection normal;
    if (!iFace.GetSurface()->GetNormal(place, normal)) return;
    const ZorLocalAnalysis2D analysis(iFace.GetSurface(), place);
    ZorMathVector2D across;
    // The tangent crossed with the normal lies in the tangent plane, square to the edge. The
    // curvature is wanted in that direction, because along the edge a cylinder would look flat.
    if (!analysis.ProjectVector(curve.Eval(middle, ZorCrvEvalCommand::EvalFirstDerivative).First ^ normal, across)) return;
    const double curvature = analysis.GetCurvatureAlongDirection(across);
    // The length is one over the radius, 0.2 for a radius of 5. A flipped surface normal also
    // flips the sign of the curvature, so the vector stays the same and can be compared between
    // faces.
    Vector = normal * curvature;
    IsTowardsNormal = curvature > 0;
  }
  ZorMathVector Vector;
  bool IsTowardsNormal = false;  // of the surface
};

}  // namespace

// Other pieces of the same surface, as holes have them, go on with its bend.
bool Tool::IsFillet(const ZorFace& iFace, const ZorBody& iBody, double iRadius, double iTolerance, int iConvexity) const {
  constexpr double slack = 1e-2;
  short onSurface = 1, inShell = 0;
  iFace.GetSurface(&onSurface);
  if (iConvexity != 0) ZorTopTools::GetShell(&iBody, &iFace, &inShell);
  const ZorBodyTable& table = iBody.GetTable();
  ZorListPtr<const ZorFace> neighbours;
  for (const std::int32_t place : table.EdgesOfFace(table.IndexOf(&iFace))) {
    const auto faces = table.FacesOf(place);
    // Border edges and seams, where a face meets itself, have no neighbour to judge.
    if (faces.size() != 2 || faces[0].Face == faces[1].Face) continue;
    const auto at = [](int index) { return static_cast<std::size_t>(index); };
    const ZorFace *const first = table.Faces()[at(faces[0].Face)], *const second = table.Faces()[at(faces[1].Face)];
    const ZorFace* const neighbour = first == &iFace ? second : first;
    const ZorEdge* const edge = table.Edges()[at(place)];
    const Bend bend(*edge, iFace);
    // An unknown or flat bend has length zero and thus an infinite radius, which fails the test.
    // Written as a negation, it turns down a result that is not a number, too.
    if (!(std::abs(1 / bend.Vector.Norm() - iRadius) <= iTolerance)) continue;
    // The product tells whether the surface normal agrees with the shell. For convexity 1 it must
    // be 1 if the face bends towards that normal and -1 if it bends away. Convexity 0 accepts
    // both.
    if (iConvexity != 0 && onSurface * inShell != (bend.IsTowardsNormal ? iConvexity : -iConvexity)) continue;
    // A difference of up to one percent counts as the same bend. Beside a plane, a radius of 5
    // gives a difference of 0.2 against a limit of 0.002, so the plane is a real neighbour.
    if ((Bend(*edge, *neighbour).Vector - bend.Vector).Norm() <= slack * bend.Vector.Norm()) continue;
    ZorTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(Oracle()->GetSoftwareConfiguration(), edge, first, second, sharpness, nullptr, nullptr);
    if (sharpness.Kind == 2) neighbours.Append(neighbour);
  }
  neighbours.RemoveDuplicates();
  // A neighbour met along several edges counts once; a fillet has to lie between two different
  // ones.
  return neighbours.Size() >= 2;
}

void Tool::CheckExistingSameRadiusFillets(const ZorBody* iBody) const {
  if (!iBody) {
    ZorQelnull();
    return;
  }
  ZorListPtrZorCell fillets;
  for (ZorFace* const face : iBody->GetCells<ZorFace>()) {
    const auto isFillet = [&](double radius) { return IsFillet(*face, *iBody, radius, iBody->GetFactory()->GetResolution(), 0); };
    // Convexity is left open here, so either radius may match on either side. Equal radii are
    // tested once.
    if (isFillet(_ConvexRadius) || (_ConcaveRadius != _ConvexRadius && isFillet(_ConcaveRadius))) fillets.Append(face);
  }
  // One warning carries the whole list of faces found, and the run is not stopped.
  if (fillets.Size() > 0)
    Oracle()->SendWarning(ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletExistingSameRadiusFillet_6122, fillets));
}
