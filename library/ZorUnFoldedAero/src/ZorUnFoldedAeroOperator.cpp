#include "ZorUnFoldedAeroOperator.h"

#include <algorithm>
#include <cmath>

#include "ZorProjectionWireWire.h"
#include "ZorShellEdges.h"
#include "ZorSkinMapping.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroAttributes.h"
#include "ZorWireImage.h"
#include "build/ZorTopVertex.h"
#include "project/ZorHybProject.h"
#include "project/ZorProjectWires.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

// Points of each edge that tell whether a wire lies on a skin.
static constexpr int PointsOfEdge = 8;
// In resolutions: how near images come to the edges of the target shell that they belong to.
static constexpr double NearEdge = 2;

ZorUnFoldedAeroOperator::ZorUnFoldedAeroOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) {
  SetBuildParams(iFactory, iTopData);
}
void ZorUnFoldedAeroOperator::SetBuildParams(ZorGeoFactory* iFactory, ZorTopData* iTopData) {
  _Factory = iFactory;
  _TopData = iTopData ? *iTopData : ZorTopData();
}
void ZorUnFoldedAeroOperator::SetInitPoint(ZorBody* iOnWire, ZorBody* iOnSpine) {
  _InitPoints[0] = iOnWire;
  _InitPoints[1] = iOnSpine;
}
void ZorUnFoldedAeroOperator::GetRelimitedWire(ZorBody*& oWire) {
  oWire = _RelimitedWire;
  _OwnRelimitedWire.release();
}

void ZorUnFoldedAeroOperator::KeepRelimitedWire(ZorTemporary<ZorBody> iBody) {
  if (iBody && iBody == _RelimitedWire) _OwnRelimitedWire = std::move(iBody);
}

static bool LiesOnSkin(const ZorBody* iBody, const ZorBody* iSkin) {
  const double resolution = iSkin->GetFactory()->GetResolution();
  const auto lies = [&](const ZorMathPoint& point) { return ZorFindNearestOnBody(iSkin, point, resolution).Cell != nullptr; };
  for (const ZorVertex* vertex : iBody->GetCells<ZorVertex>())
    if (!lies(vertex->GetMathPoint())) return false;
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
  ZorTopData data = _TopData;
  const double distance = _ProjectDistance > 0 ? _ProjectDistance + _Factory->GetResolution() : ZorMathInfinite;
  ZorBody* result = nullptr;
  const auto run = [&](auto* projection) {
    const std::unique_ptr<ZorTopOperator> owner(projection);
    projection->SetMaxDistanceValue(distance);
    projection->SetFreezeMode(0);
    projection->Run();
    result = projection->GetResult();
  };
  if (iBody->GetDimension() == 0)
    run(ZorCreateTopEuclideanProjection(_Factory, &data, iBody, iSkin, nullptr));
  else
    run(ZorCreateTopProjectWiresOnShell(_Factory, &data, nullptr, iBody, iSkin));
  if (!result) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6910);
  if (data.GetJournal()) data.GetJournal()->ForgetObjects(iSkin->GetCells());
  return ZorTemporary<ZorBody>(result);
}

int ZorUnFoldedAeroOperator::MAPBody(ZorBody* iBody, ZorBody*& oResult, const ZorUnFoldedAeroDataTransfo& iData,
                                     ZorBody* iShellStart, ZorBody* iShellTarget) {
  oResult = nullptr;
  _IsTwisted = false;
  _RelimitedWire = nullptr;
  _OwnRelimitedWire.reset();
  const ZorSkinMapping* const mapping = iData.GetMapping();
  if (!iBody || !mapping || iBody->GetNumberOfDomains() != 1 || iBody->GetDimension() > 1) return E_FAIL;
  ZorTemporary<ZorBody> projected = PutOnSkin(iBody, iData.GetSur_FD());
  ZorBody* const onSkin = projected ? projected.get() : iBody;
  const Shells shells{iShellStart, iShellTarget};
  oResult = iBody->GetDimension() == 0 ? MapPointBody(onSkin, *mapping, shells) : MapWireBody(onSkin, *mapping, shells);
  KeepRelimitedWire(std::move(projected));
  return oResult ? S_OK : E_FAIL;
}

RC_MapPoint ZorUnFoldedAeroOperator::MAPPoint(const double* iPoint, double* oPoint, const ZorUnFoldedAeroDataTransfo& iData) {
  if (!iData.GetMapping()) return RC_MapPointKO;
  const std::optional<ZorMathPoint> image = iData.GetMapping()->Map({iPoint[0], iPoint[1], iPoint[2]});
  if (!image) return RC_MapPointKO;
  oPoint[0] = image->X;
  oPoint[1] = image->Y;
  oPoint[2] = image->Z;
  return RC_MapPointOK;
}

ZorBody* ZorUnFoldedAeroOperator::MapPointBody(ZorBody* iBody, const ZorSkinMapping& iMapping, const Shells& iShells) {
  ZorVertex* const vertex = iBody->GetCells<ZorVertex>()[1];
  std::optional<ZorMathPoint> image = iMapping.Map(vertex->GetMathPoint());
  if (!image) return nullptr;
  if (iShells.Start && iShells.Target && ZorLiesOnEdge(vertex, iShells.Start))
    if (const auto place = ZorFindShellEdge(iShells.Target, *image, NearEdge * _Factory->GetResolution()))
      image = place->Edge->GetEdgeCurve()->Eval(place->Param).Point;
  ZorBody* const result = ZorCreateVertex(_Factory, nullptr, _Factory->CreatePoint(*image));
  if (_TopData.GetJournal())
    _TopData.GetJournal()->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(vertex),
                                  ZorListPtr<ZorGeometry>(result->GetCells<ZorVertex>()[1]));
  return result;
}

// Each point of the image that was carried, as a place on the wire and on its image: (parameter, edge, 0).
static void LeavePlaces(const ZorUnFoldedAeroWireMapping& iWire, std::span<const ZorWireImage::Edge> iEdges, ZorBody* ioResult) {
  const std::unique_ptr<ZorUnFoldedAeroWireMapping> result = ZorUnFoldedAeroWireMapping::Create(ioResult);
  if (!result) return;
  ZorMathSetOfPointsND from(3), to(3);
  double distance;
  for (std::size_t i = 0; i < iEdges.size(); i++)
    for (const ZorWireImage::Sample& sample : iEdges[i].Samples) {
      const ZorUnFoldedAeroWireMapping::Place place = result->GetCurve().FindNearest(sample.Image, distance);
      from.AddPoint(ZorMathPoint(sample.Param, static_cast<double>(i + 1), 0));
      to.AddPoint(ZorMathPoint(place.Param.GetValue(), place.Curve + 1, 0));
    }
  ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(iWire.GetWire(), from);
  ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(result->GetWire(), to);
}

ZorBody* ZorUnFoldedAeroOperator::MapWireBody(ZorBody* iBody, const ZorSkinMapping& iMapping, const Shells& iShells) {
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_TopData.GetSoftwareConfiguration()));
  ZorTopData data(_TopData.GetSoftwareConfiguration(), journal);
  const std::unique_ptr<ZorProjectionWireWire> feet(
      ZorCreateProjectionWireWire(_Factory, &data, iBody, iMapping.GetFrom().GetSpine().GetBody()));
  feet->SetInitPoints(_InitPoints[0], _InitPoints[1]);
  feet->SetFreezeMode(0);
  feet->Run();
  _RelimitedWire = feet->GetResult();
  if (!_RelimitedWire) return nullptr;
  if (_RelimitedWire != iBody) {
    _OwnRelimitedWire = ZorTemporary<ZorBody>(feet->GetResult());
    if (_TopData.GetJournal()) journal->Duplicate(_TopData.GetJournal(), 0);
  }
  const std::unique_ptr<ZorUnFoldedAeroWireMapping> wire = ZorUnFoldedAeroWireMapping::Create(_RelimitedWire);
  if (!wire) return nullptr;

  // Each point begins its search for a foot where the last one has ended.
  std::optional<ZorSkinMapping::Place> foot;
  const auto map = [&](const ZorMathPoint& point) { return iMapping.Map(point, foot); };
  const int level = GetQelLevel(_TopData.GetSoftwareConfiguration(), "ZorUnFoldedAeroOperator");
  ZorWireImage image(*wire, map, level >= ZorQelVersionLevel_UnFoldedAero_Iteratif);
  if (!image.IsWhole()) return nullptr;
  _IsTwisted = image.IsTwisted();
  for (std::size_t i = 0; iShells.Start && iShells.Target && i < image.GetEdges().size(); i++) {
    ZorWireImage::Edge& edge = image.GetEdges()[i];
    if (!edge.Curve.Curve || !ZorLiesOnEdge(wire->GetCurve().GetEdge(static_cast<int>(i)), iShells.Start)) continue;
    if (const auto curve =
            ZorFindShellCurve(iShells.Target, edge.Samples.front().Image, edge.Samples[edge.Samples.size() / 2].Image,
                              edge.Samples.back().Image, NearEdge * _Factory->GetResolution()))
      edge.Curve = *curve;
  }
  ZorBody* const result = image.CreateBody(iMapping.GetTo().GetSkin(), _TopData);
  if (_IsOnSupport && result) LeavePlaces(*wire, image.GetEdges(), result);
  return result;
}

int ZorUnFoldedAeroOperator::EvalOneSidedTangent(const ZorMathPoint& iP0, const ZorMathPoint& iP1, const ZorMathPoint& iP2,
                                                 double iT0, double iT1, double iT2, ZorMathVector& oTangent) {
  constexpr double smallest = 1e-12;
  const double first = iT1 - iT0, second = iT2 - iT0;
  const bool isFirst = std::abs(first) > smallest, isSecond = std::abs(second) > smallest;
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
