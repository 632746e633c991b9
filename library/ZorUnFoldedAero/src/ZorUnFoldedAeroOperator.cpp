/*
 * Carries points, vertices and wires from one side of an unfolding to the other through the skin
 * mapping held in a ZorUnFoldedAeroDataTransfo. MAPBody checks the body, projects it onto the
 * starting support if it lies beside it, shears the flat form when a compensation is set, and
 * leaves the mapping itself to Map. The MAPPoint methods take bare coordinates without projection
 * or compensation, and those that are given side vectors keep them in line with the mapping. A
 * factory and data whose InitTransfo has succeeded are needed first.
 */
#include "ZorUnFoldedAeroOperator.h"

#include <algorithm>
#include <cmath>

#include "ZorCompensationAngleDefine.h"
#include "ZorShellEdges.h"
#include "ZorSkinMapping.h"
#include "ZorTransfo2DImage.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroJournalTools.h"
#include "ZorUnFoldedAeroToolkitUtilities.h"
#include "ZorUnFoldedAeroTopoTools.h"
#include "build/ZorTopVertex.h"
#include "build/ZorTopWire.h"
#include "project/ZorProjectWires.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

// Points of each edge that tell whether a wire lies on a skin.
static constexpr int PointsOfEdge = 8;
// In resolutions: how near images come to the edges of the target shell that they belong to.
static constexpr double NearTargetEdge = 2;

ZorUnFoldedAeroOperator::ZorUnFoldedAeroOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) {
  SetBuildParams(iFactory, iTopData);
}
void ZorUnFoldedAeroOperator::SetBuildParams(ZorGeoFactory* iFactory, ZorTopData* iTopData) {
  _Factory = iFactory;
  _TopData = iTopData ? *iTopData : ZorTopData();
}
long ZorUnFoldedAeroOperator::ActivateMapping(unsigned char iMode) {
  // When this is on, the body is taken to lie on the support: PutOnSkin neither tests nor projects
  // it.
  _IsOnSupport = iMode != 0;
  return S_OK;
}
void ZorUnFoldedAeroOperator::SetInitPoint(ZorBody* iOnWire, ZorBody* iOnSpine) {
  _InitPoints[0] = iOnWire;
  _InitPoints[1] = iOnSpine;
}
void ZorUnFoldedAeroOperator::GetRelimitedWire(ZorBody*& oWire) {
  // Ownership passes to the caller along with the pointer. _RelimitedWire stays set, so a second
  // call gives the same wire, which the caller then owns already.
  oWire = _RelimitedWire;
  _OwnRelimitedWire.release();
}

void ZorUnFoldedAeroOperator::ForgetWire() {
  _IsTwisted = false;
  _RelimitedWire = nullptr;
  _OwnRelimitedWire.reset();
}

// Does away with a body that isn't it.
void ZorUnFoldedAeroOperator::KeepRelimitedWire(ZorTemporary<ZorBody> iBody) {
  // The relimited wire may be the very body that was projected or sheared on the way. That
  // temporary would end with its scope, so the member takes it over.
  if (iBody && iBody == _RelimitedWire) _OwnRelimitedWire = std::move(iBody);
}

bool ZorUnFoldedAeroOperator::HasReached(int iLevel) const {
  return GetQelLevel(_TopData.GetSoftwareConfiguration(), "ZorUnFoldedAeroOperator") >= iLevel;
}

const ZorSkinMapping* ZorUnFoldedAeroOperator::GetMapping(ZorUnFoldedAeroDataTransfo& ioData) const {
  // The mode sits on the mapping, and MakeMapping begins with a new one, so it is set at each
  // fetch. Without a mapping this does nothing and null comes back.
  ioData.SetQuickSections(_QIntersection);
  return ioData.GetMapping();
}

namespace {

// Tools take top data with a configuration and a journal, whatever the caller gave.
struct Step {
  // A missing configuration is replaced by a fresh one. The journal is new for each step, so
  // reports of the tools stay apart from the caller's until they are copied.
  explicit Step(const ZorTopData& iTopData)
      : Configuration(iTopData.GetSoftwareConfiguration()
                          ? ZorHandle<ZorSoftwareConfiguration>(iTopData.GetSoftwareConfiguration())
                          : ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)),
        Journal(ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Configuration))),
        Data(Configuration, Journal) {}
  // The order of these members matters: they are initialized as declared, Journal needs
  // Configuration, and Data needs both.
  ZorHandle<ZorSoftwareConfiguration> Configuration;
  ZorHandle<ZorQelJournalList> Journal;
  ZorTopData Data;
};

}  // namespace

static bool LiesOnSkin(const ZorBody* iBody, const ZorBody* iSkin) {
  const double resolution = iSkin->GetFactory()->GetResolution();
  const auto lies = [&](const ZorMathPoint& point) { return ZorFindNearestOnBody(iSkin, point, resolution).Cell != nullptr; };
  for (const ZorVertex* vertex : iBody->GetCells<ZorVertex>())
    if (!lies(vertex->GetMathPoint())) return false;
  // Seven points inside each edge, at eighths of its limits. The ends are left out, as the
  // vertices were tested above.
  for (const ZorEdge* edge : iBody->GetCells<ZorEdge>())
    for (int i = 1; i < PointsOfEdge; i++) {
      ZorCrvParam param;
      param.SetParam(static_cast<double>(i) / PointsOfEdge, edge->GetLimits());
      if (!lies(edge->GetEdgeCurve()->Eval(param).Point)) return false;
    }
  return true;
}

// Nothing when the body lies there already.
ZorTemporary<ZorBody> ZorUnFoldedAeroOperator::PutOnSkin(ZorBody* iBody, ZorBody* iSkin) const {
  if (_IsOnSupport || LiesOnSkin(iBody, iSkin)) return nullptr;
  Step step(_TopData);
  ZorBody_var result;
  // A wire finds its way on over sharp edges, where feet jump. When it begins beside the skin, its nearest part counts.
  if (iBody->GetDimension() == 1) {
    const std::unique_ptr<ZorTopProjectWiresOnShell> way(
        ZorCreateTopProjectWiresOnShell(_Factory, &step.Data, nullptr, iBody, iSkin));
    if (_ProjectDistance > 0) way->SetMaxDistanceValue(_ProjectDistance + _Factory->GetResolution());
    way->SetFreezeMode(0);
    way->Run();
    result = way->GetResult();
    if (result) ZorUnFoldedAeroJournalTools::FormatProjectJournal(iBody, result, iSkin, step.Journal);
  }
  // Points come straight here, wires only when the way above gave nothing. If this gives nothing
  // either, it is an error.
  if (!result)
    ZorUnFoldedAeroTopoTools::ClosestProjectionWithOutAddingCells(_Factory, iBody, iSkin, result, &step.Data, _ProjectDistance,
                                                                  0);
  if (!result) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6910);
  // The reports reach the caller's journal only now, when there is a result, so a failed
  // projection leaves nothing in it.
  if (_TopData.GetJournal()) step.Journal->Duplicate(_TopData.GetJournal(), 0);
  return ZorTemporary<ZorBody>(static_cast<ZorBody*>(result));
}

int ZorUnFoldedAeroOperator::MAPBody(ZorBody* iBody, ZorBody*& oResult, ZorUnFoldedAeroDataTransfo& ioData, ZorBody* iShellStart,
                                     ZorBody* iShellTarget) {
  oResult = nullptr;
  ForgetWire();
  if (!IsReady() || !iBody || !GetMapping(ioData) || iBody->GetNumberOfDomains() != 1 || iBody->GetDimension() > 1) return E_FAIL;
  CheckVectors(iBody, ioData);
  // The projected body has to live until the mapping is done. Only then can KeepRelimitedWire tell
  // whether it became the relimited wire.
  ZorTemporary<ZorBody> projected = PutOnSkin(iBody, ioData.GetSur_FD());
  oResult = MapCompensated(projected ? projected.get() : iBody, ioData, {iShellStart, iShellTarget});
  KeepRelimitedWire(std::move(projected));
  return oResult ? S_OK : E_FAIL;
}

// They come from the caller, who may have meant another place.
void ZorUnFoldedAeroOperator::CheckVectors(const ZorBody* iBody, ZorUnFoldedAeroDataTransfo& ioData) const {
  const ZorListPtr<ZorVertex> vertices = iBody->GetCells<ZorVertex>();
  if (!vertices.Size()) return;
  Step step(_TopData);
  const ZorTemporary<ZorBody> point(ZorUnFoldedAeroGeomTools::CreatePointBodyFromVertex(_Factory, vertices[1]));
  ZorMathVector flat, folded;
  // The first vertex stands for the whole body. Both vectors are dropped here, and reports go to
  // the journal of the step, not to the caller's.
  InitializeMAPVectorVq2(ioData, point.get(), flat, folded, &step.Data);
}

// The flat form is sheared: before it is folded, or after it was made.
ZorBody* ZorUnFoldedAeroOperator::MapCompensated(ZorBody* iBody, ZorUnFoldedAeroDataTransfo& ioData, const Shells& iShells) {
  int type = 0;
  ZorRawColldouble angles, abscissae;
  ioData.GetCompensation(type, angles, abscissae);
  if (type == 0) return Map(iBody, ioData, iShells);
  if (_Sens != Undefined && _Sens != FoldedToFlat && _Sens != FlatToFolded) return nullptr;
  // Undefined counts as folded to flat. On the way back the flat sheet is the side that is mapped
  // from, so it is found under FD and not under FP.
  const bool goesBack = _Sens == FlatToFolded;
  ZorBody* const sheet = goesBack ? ioData.GetSur_FD() : ioData.GetSur_FP();
  const std::unique_ptr<ZorCompensationAngleDefine> definition(ZorCreateCompensationAngleDefine(
      _Factory, &_TopData, sheet, goesBack ? ioData.GetBTL_FD() : ioData.GetBTL_FP(), angles, abscissae));
  definition->Run();
  const std::unique_ptr<ZorCompensationAngle> angle(definition->GetTransformation());
  if (!angle) return nullptr;
  if (!_SlidesBySine) ZorSlideByTangent(angle.get());
  if (goesBack) {
    ZorTemporary<ZorBody> sheared(ZorCreateTransfo2DImage(*angle, iBody, true, _TopData));
    ZorBody* const result = sheared ? Map(sheared.get(), ioData, iShells) : nullptr;
    KeepRelimitedWire(std::move(sheared));
    return result;
  }
  // The flat form before the shear is only a stage and goes on return. The caller's shells aren't
  // used in this direction.
  const ZorTemporary<ZorBody> flat(Map(iBody, ioData, {nullptr, nullptr}));
  return flat ? ZorCreateTransfo2DImage(*angle, flat.get(), false, _TopData) : nullptr;
}

ZorBody* ZorUnFoldedAeroOperator::Map(ZorBody* iBody, ZorUnFoldedAeroDataTransfo& ioData, const Shells& iShells) {
  // The mapping is used without a test for null, so callers must have made sure of it, as MAPBody
  // does.
  if (iBody->GetDimension() == 0) return MapPointBody(iBody, *GetMapping(ioData), iShells);
  return MapWireBody(iBody, ioData, iShells, HasReached(ZorQelVersionLevel_UnFoldedAero_Iteratif));
}

int ZorUnFoldedAeroOperator::MAPPointBody(ZorBody* iPoint, ZorBody*& oResult, ZorUnFoldedAeroDataTransfo& ioData,
                                          ZorBody* iShellStart, ZorBody* iShellTarget) {
  // E_FAIL means not ready, with oResult untouched; otherwise the answer is 1 with a body or 0
  // with null. Unlike MAPBody, this neither projects nor compensates, and an earlier relimited
  // wire stays.
  if (!IsReady()) return E_FAIL;
  oResult = iPoint && iPoint->GetDimension() == 0 && GetMapping(ioData)
                ? MapPointBody(iPoint, *GetMapping(ioData), {iShellStart, iShellTarget})
                : nullptr;
  return oResult ? 1 : 0;
}

// Points.

static long Put(const std::optional<ZorMathPoint>& iPoint, double* oPoint) {
  // Without a point the old values stay in oPoint, so callers have to look at the result.
  if (!iPoint) return E_FAIL;
  oPoint[0] = iPoint->X;
  oPoint[1] = iPoint->Y;
  oPoint[2] = iPoint->Z;
  return S_OK;
}

RC_MapPoint ZorUnFoldedAeroOperator::MAPPoint(const double* iPoint, double* oPoint, const ZorUnFoldedAeroDataTransfo& iData) {
  // The data is const here, so the mapping is used with the quick section mode it was last given.
  const bool isThere = iData.GetMapping() && Put(iData.GetMapping()->Map({iPoint[0], iPoint[1], iPoint[2]}), oPoint) == S_OK;
  return isThere ? RC_MapPointOK : RC_MapPointKO;
}

// -1 when the vectors pair the sides of the reference curves otherwise than the mapping does. They become those at the place.
static double Align(const ZorSkinMapping& iMapping, const ZorSkinMapping::Place& iFoot, ZorMathVector* ioFlat,
                    ZorMathVector* ioFolded) {
  // The foot is carried over so that each vector is compared with the side direction at its own
  // place. When a vector or a side is missing, the answer is 1 and the vectors stay as they are.
  const std::optional<ZorSkinMapping::Place> image = iMapping.Carry(iFoot);
  const std::optional<ZorMathVector> folded = iMapping.GetFrom().GetSide(iFoot),
                                     flat = image ? iMapping.GetTo().GetSide(*image) : std::nullopt;
  if (!ioFlat || !ioFolded || !flat || !folded) return 1;
  // Only the sign of each product counts, and zero counts as 1. Two opposed vectors give -1 * -1 =
  // 1, the pairing of the mapping; a single one gives -1, and the image goes to the other side.
  const double foldedSense = *ioFolded * *folded < 0 ? -1 : 1, flatSense = *ioFlat * *flat < 0 ? -1 : 1;
  *ioFolded = *folded * foldedSense;
  *ioFlat = *flat * flatSense;
  return foldedSense * flatSense;
}

RC_MapPoint ZorUnFoldedAeroOperator::MAPPoint(const double* iPoint, double* oPoint, ZorUnFoldedVertex*& iFoot,
                                              ZorUnFoldedAeroDataTransfo& ioData, ZorMathVector*& ioFlatVector,
                                              ZorMathVector*& ioFoldedVector) const {
  const ZorSkinMapping* const mapping = GetMapping(ioData);
  if (!mapping || !iPoint || !oPoint) return RC_MapPointKO;
  const ZorMathPoint point(iPoint[0], iPoint[1], iPoint[2]);
  std::optional<ZorSkinMapping::Place> foot;
  if (iFoot) foot = mapping->GetFrom().GetSpine().GetPlace(iFoot->Parameter, iFoot->EdgeNumber);
  const auto map = [&] { return Put(mapping->Map(point, foot), oPoint) == S_OK ? RC_MapPointOK : RC_MapPointKO; };
  if (!ioFlatVector || !ioFoldedVector) return map();
  // Unless the vector is marked stable, each call starts again from the one in the data. Otherwise
  // it goes on from where the last call left it.
  if (const ZorMathDirection* const given = ioData.GetMAPVector_FD(); given && !ioData.GetMAPVectorStable())
    *ioFoldedVector = *given;
  const std::optional<double> across = mapping->Measure(point, foot);
  if (!foot) return map();
  const double sense = Align(*mapping, *foot, ioFlatVector, ioFoldedVector);
  // The distance across has a sign: 12 with sense -1 is laid off as -12, on the other side of the
  // reference curve.
  return across && Put(mapping->FindImage(*foot, sense * *across), oPoint) == S_OK ? RC_MapPointOK : RC_MapPointKO;
}

long ZorUnFoldedAeroOperator::MAPPointS(const ZorMathSetOfPointsND& iPoints, ZorCurve* iCurve, const ZorMathSetOfPointsND* iFeet,
                                        ZorMathSetOfPointsNDTwoTangents& ioImages, ZorUnFoldedAeroDataTransfo& ioData,
                                        ZorMathVector*& ioFlatVector, ZorMathVector*& ioFoldedVector) const {
  if (!iCurve || !GetMapping(ioData)) return E_FAIL;
  for (int i = 0; i < iPoints.GetNumberOfPoints(); i++) {
    ZorUnFoldedVertex record(nullptr), *foot = nullptr;
    // Feet may be missing or fewer than the points; the remaining points are mapped without one.
    if (iFeet && i < iFeet->GetNumberOfPoints()) {
      record.Parameter = iFeet->GetPoint(i)[0];
      record.EdgeNumber = iFeet->GetPoint(i)[1];
      foot = &record;
    }
    const ZorMathPoint point = iCurve->EvalPoint(*iPoints.GetPoint(i));
    const double from[] = {point.X, point.Y, point.Z};
    double to[3];
    // A point that can't be mapped is left out without an error, so images may be fewer than
    // points. If the second of three is lost, the second image belongs to the third point.
    if (MAPPoint(from, to, foot, ioData, ioFlatVector, ioFoldedVector) == RC_MapPointOK) ioImages.AddPoint(to);
  }
  return S_OK;
}

long ZorUnFoldedAeroOperator::MAPPointFromCi_FD(const double* iPoint, double* oPoint, ZorUnFoldedAeroDataTransfo& ioData,
                                                ZorMathVector*& ioFlatVector, ZorMathVector*& ioFoldedVector) const {
  const ZorSkinMapping* const mapping = GetMapping(ioData);
  if (!mapping || !iPoint || !oPoint) return E_FAIL;
  const ZorMathPoint point(iPoint[0], iPoint[1], iPoint[2]);
  const ZorUnFoldedAeroWireMapping& spine = mapping->GetFrom().GetSpine();
  const auto senseAt = [&](bool isLast) { return Align(*mapping, spine.GetEnd(isLast), ioFlatVector, ioFoldedVector); };
  const auto distanceTo = [&](bool isLast) { return spine.Eval(spine.GetEnd(isLast)).Point.DistanceTo(point); };
  if (ioData.GetC1_FD() || ioData.GetC2_FD()) {
    // With one section its end is taken, with both the nearer one, and a tie goes to the last.
    const bool isLast = !ioData.GetC1_FD() || (ioData.GetC2_FD() && distanceTo(true) <= distanceTo(false));
    const auto end = ioData.CreateEndMapping(isLast, senseAt(isLast) < 0 ? -1 : 1);
    return end ? Put(end->Map(point), oPoint) : E_FAIL;
  }
  // Without sections the point is measured past the end of the spine on one side and laid off
  // likewise on the other, with Across turned if the vectors pair the sides otherwise.
  std::optional<ZorSpinedSkin::PastEnd> place = mapping->GetFrom().MeasurePastEnd(point);
  if (!place) return E_FAIL;
  place->Across *= senseAt(place->IsLast);
  return Put(mapping->GetTo().FindPointPastEnd(*place), oPoint);
}

// Bodies.

ZorBody* ZorUnFoldedAeroOperator::MapPointBody(ZorBody* iBody, const ZorSkinMapping& iMapping, const Shells& iShells) const {
  ZorVertex* const vertex = iBody->GetCells<ZorVertex>()[1];
  const std::optional<ZorMathPoint> image = iMapping.Map(vertex->GetMathPoint());
  if (!image) return nullptr;
  ZorBody_var result = ZorCreateVertex(_Factory, nullptr, _Factory->CreatePoint(*image));
  if (iShells.Start && iShells.Target) {
    Step step(_TopData);
    ZorUnFoldedAeroToolkitUtilities::FollowTopologicalInformationsForVertex(
        _Factory, iBody, result, iShells.Start, iShells.Target, iMapping.GetTo().GetSkin(), 0, &step.Data);
  }
  if (_TopData.GetJournal())
    _TopData.GetJournal()->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(vertex),
                                  ZorListPtr<ZorGeometry>(result->GetCells<ZorVertex>()[1]));
  return result;
}

long ZorUnFoldedAeroOperator::FindEquivalentCellBetweenTwoShell(ZorCell*& ioCell, const int& iEdge,
                                                                const ZorMathSetOfPointsNDTwoTangents* iPoints,
                                                                short& ioOrientation, const ZorUnFoldedAeroDataTransfo&,
                                                                ZorBody* iWire, ZorBody* iShellStart,
                                                                ZorBody* iShellTarget) const {
  // Finds the curve of the target shell that matches a wire edge lying on an edge of the start
  // shell, and puts a new edge on that curve into ioCell. On failure ioCell and ioOrientation stay
  // as they were.
  const auto* const edge = dynamic_cast<const ZorEdge*>(ioCell);
  const std::unique_ptr<ZorUnFoldedAeroWireMapping> wire = ZorUnFoldedAeroWireMapping::Create(iWire);
  const int count = iPoints ? iPoints->GetNumberOfPoints() : 0;
  // iEdge counts from 1, GetEdge from 0.
  if (!edge || !wire || !iShellStart || !iShellTarget || count < 1 || iEdge < 1 || iEdge > wire->GetCurve().GetNumberOfCurves() ||
      !ZorLiesOnEdge(wire->GetCurve().GetEdge(iEdge - 1), iShellStart))
    return E_FAIL;
  const auto pointAt = [&](int index) {
    const double* const values = iPoints->GetPoint(index);
    return ZorMathPoint(values[0], values[1], values[2]);
  };
  // A point in between tells apart curves that share both ends. Of 5 points it is the one at index
  // 2; with two, the middle of the chord has to do.
  const ZorMathPoint middle = count > 2 ? pointAt(count / 2) : pointAt(0) + (pointAt(count - 1) - pointAt(0)) / 2;
  const auto found = ZorFindShellCurve(iShellTarget, edge->GetStartVertex()->GetMathPoint(), middle,
                                       edge->GetEndVertex()->GetMathPoint(), NearTargetEdge * _Factory->GetResolution());
  if (!found) return E_FAIL;
  ZorTopData silent = _TopData.GetSilentCopy();
  const ZorLimitedCurve curve{found->Curve, found->Limits, 1};
  const std::unique_ptr<ZorTopWire> made(ZorCreateTopWire(_Factory, &silent, std::span(&curve, 1)));
  made->SetFreezeMode(0);
  made->Run();
  ioCell = made->GetResult()->GetCells(1)[1];
  // The wire was only needed for its edge, which has to be fetched before the body is removed.
  _Factory->Remove(made->GetResult(), 0);
  ioOrientation = static_cast<short>(ioOrientation * found->Orientation);
  return S_OK;
}

// The other points may lie at larger or smaller parameters, as the differences keep their sign. If
// only one is far enough from iT0, its chord serves; with none the answer is 1 and oTangent stays
// untouched.
int ZorUnFoldedAeroOperator::EvalOneSidedTangent(const ZorMathPoint& iP0, const ZorMathPoint& iP1, const ZorMathPoint& iP2,
                                                 double iT0, double iT1, double iT2, ZorMathVector& oTangent) {
  constexpr double smallest = 1e-12;
  const double first = iT1 - iT0, second = iT2 - iT0;
  const bool isFirst = std::abs(first) > smallest, isSecond = std::abs(second) > smallest;
  // This is the slope at iT0 of the parabola through the three points. For t * t + 3 * t at 0, 1
  // and 2 the differences are 4 and 10, and (4 * 2 - 10 / 2) / 1 = 3 is exact.
  if (isFirst && isSecond && std::abs(second - first) > smallest)
    oTangent = ((iP1 - iP0) * (second / first) - (iP2 - iP0) * (first / second)) / (second - first);
  else if (isFirst)
    oTangent = (iP1 - iP0) / first;
  else if (isSecond)
    oTangent = (iP2 - iP0) / second;
  else
    return 1;
  return 0;
}
