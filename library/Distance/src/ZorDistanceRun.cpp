/*
 * Measures the minimum distance or the deviation between two bodies and decides which method does
 * it. Measure checks type and mode, then calls FindMinimum or ZorFindDeviation. FindMinimum either
 * searches pairs of cells, on models that it keeps for the next call, or runs a driver of an older
 * level. Where a method needs both bodies in one factory, MeasureImage puts an image of the second
 * one beside the first, and ZorReturnSite brings the found place back to the original.
 */
#include "ZorDistanceRun.h"

#include "ZorDistanceMinBodyBodyR16Driver.h"
#include "ZorDistanceMinBodyBodyR17Driver.h"
#include "ZorDistancePolyPointMeshDistance.h"
#include "ZorDistanceSituation.h"
#include "ZorDistanceTrace.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorError.h"
#include "topology/ZorCloneManager.h"

namespace {

void CheckSkin(const ZorBody* iBody) {
  int isUniform = 0, isFilled = 0;
  if (iBody->GetDimension(&isUniform, &isFilled) != 2 || !isUniform || !isFilled)
    ZorRaiseNotImplemented("deviation of bodies that are no skins");
}

void TellBodies(const ZorBody* iFirst, const ZorBody* iSecond) {
  ZorQelOutput& output = ZorQelOutput::GetOut();
  if (output.IsSilent()) return;
  output << "Body1 Dim=" << iFirst->GetDimension() << ", Body2 Dim=" << iSecond->GetDimension() << "\n";
  constexpr const char* Names[] = {" vertices.\n", " edges.\n", " faces.\n"};
  int number = 0;
  for (const ZorBody* body : {iFirst, iSecond}) {
    number++;
    // A solid of dimension 3 starts at its faces, because Names ends at index 2.
    for (int dimension = std::min(body->GetDimension(), 2); dimension >= 0; dimension--)
      output << "Body" << number << " has " << body->GetCells(dimension).Size() << Names[dimension];
  }
}

// The drivers of older levels work within one factory, where the bodies stand.
ZorDistanceBodyBodyResult MeasureLikeBefore(ZorDistanceSituation iSituation, const ZorTopData& iTopData, ZorBody* iFirst,
                                            ZorBody* iSecond, const ZorMathPoint& iReference,
                                            std::vector<ZorFace*>& oMissingFaces) {
  std::unique_ptr<ZorDistanceBodyBodyDriverBase> driver;
  if (iSituation == ZorDistanceSituation::OldOperator)
    driver = std::make_unique<ZorDistanceMinBodyBodyR16Driver>(iTopData, iFirst, iSecond);
  else
    driver = std::make_unique<ZorDistanceMinBodyBodyR17Driver>(iTopData, iFirst, iSecond, iReference);
  const ZorDistanceBodyBodyResult pair = driver->Run();
  oMissingFaces = driver->GetMissingFaces();
  return pair;
}

// With an image of the second body beside the first one. Missing faces that the measure finds on the image come back as its own.
template <class Measure>
ZorDistanceBodyBodyResult MeasureImage(const ZorBody* iFirst, ZorBody* iSecond, const ZorMathTransformation& iToFirst,
                                       std::vector<ZorFace*>& oMissingFaces, const Measure& iMeasure) {
  // The measure sees the image where the second body is placed, so it needs no placement of its
  // own. Its answer names cells of the image, which is held just within this call, so all of them
  // are exchanged for the original's cells before returning.
  ZorTransfoManager images(iToFirst, iFirst->GetFactory());
  images.Add(iSecond);
  images.Run();
  const ZorTemporary<ZorBody> image(static_cast<ZorBody*>(images.ReadImage(iSecond)));
  ZorDistanceBodyBodyResult pair = iMeasure(image.get());
  // Faces of the first body match no image and stay as they are.
  if (!oMissingFaces.empty())
    for (ZorFace* const face : iSecond->GetCells<ZorFace>())
      std::ranges::replace(oMissingFaces, static_cast<ZorFace*>(images.ReadImage(face)), face);
  if (!pair.IsFound()) return pair;
  if (!ZorReturnSite(images, iSecond, iToFirst, pair.Sites[1])) return {};
  return pair;
}

}  // namespace

// A model is reused as long as IsOf recognizes its body. The reference holds until a call for the
// same side brings another or a changed body.
ZorDistanceComputationData& ZorDistanceRun::GetModel(int iSide, const ZorBody* iBody) {
  std::unique_ptr<ZorDistanceComputationData>& model = _Models[iSide];
  if (!model || !model->IsOf(iBody)) {
    // The last pair points to cells of the body that is being replaced, so it can't serve as a
    // start any more.
    _Last = {};
    model = std::make_unique<ZorDistanceComputationData>(iBody);
  }
  return *model;
}

ZorDistanceBodyBodyResult ZorDistanceRun::FindMinimum(const ZorBody* iFirst, const ZorBody* iSecond,
                                                      const ZorDistancePlacement& iPlacement, const Options& iOptions) {
  auto *const first = const_cast<ZorBody*>(iFirst), *const second = const_cast<ZorBody*>(iSecond);
  for (ZorBody* body : {first, second}) ZorTopCheckType::IsBodyOneDimensionValid(body, 0, 3, 1);
  const ZorDistanceSituation situation = IdentifySituation(first, second, _TopData.GetSoftwareConfiguration());
  if (situation == ZorDistanceSituation::CellPairs) {
    TellBodies(first, second);
    ZorDistanceMinRoad road(_TopData);
    const ZorMathPoint reference = iOptions.UsesReference ? iOptions.Reference : ZorMathPoint();
    road.BeginsInside =
        !iOptions.UsesReference && GetQelLevel(_TopData.GetSoftwareConfiguration(), "ZorDistanceRun::FindMinimum") <
                                       ZorQelVersionLevel_DistanceBodyBody_RefPointCorrection;
    // Here the models are local and the earlier pair is empty, since the image doesn't outlast the
    // call. The empty placement is right because the image already stands in the first body's
    // coordinates.
    if (road.ConvergesOnTopology && first->GetFactory() != second->GetFactory())
      return MeasureImage(first, second, iPlacement.GetMap(), _MissingFaces, [&](const ZorBody* image) {
        ZorDistanceComputationData one(first), other(image);
        const ZorDistanceBodyBodyResult pair = ZorFindNearestPair(one, other, {}, iOptions.UpperBound, reference, {}, road);
        CollectMissingFaces({&one, &other});
        return pair;
      });
    ZorDistanceComputationData &one = GetModel(0, first), &other = GetModel(1, second);
    // Kept models still carry the missing faces of the previous call, which would be reported
    // again.
    for (ZorDistanceComputationData* model : {&one, &other}) model->ForgetMissingFaces();
    _Last = ZorFindNearestPair(one, other, iPlacement, iOptions.UpperBound, reference, _Last, road);
    CollectMissingFaces({&one, &other});
    return _Last;
  }
  if (first->GetFactory() == second->GetFactory())
    return MeasureLikeBefore(situation, _TopData, first, second, iOptions.Reference, _MissingFaces);
  return MeasureImage(first, second, iPlacement.GetMap(), _MissingFaces, [&](ZorBody* image) {
    return MeasureLikeBefore(situation, _TopData, first, image, iOptions.Reference, _MissingFaces);
  });
}

void ZorDistanceRun::CollectMissingFaces(std::initializer_list<const ZorDistanceComputationData*> iModels) {
  for (const ZorDistanceComputationData* model : iModels)
    _MissingFaces.insert(_MissingFaces.end(), model->GetMissingFaces().begin(), model->GetMissingFaces().end());
}

// Clears the missing faces first, so they belong to the latest call, even if that one fails.
ZorDistanceBodyBodyResult ZorDistanceRun::Measure(const ZorBody* iFirst, const ZorBody* iSecond,
                                                  const ZorDistancePlacement& iPlacement, const Options& iOptions) {
  using Operator = ZorDistanceBodyBody;
  ZorQelOutput& output = ZorQelOutput::GetOut();
  output << "ZorDistancePolyPointMeshDistance Creator " << (ZorDistancePolyPointMeshDistance::GetCreator() ? "" : "NOT ")
         << "Registered\n";
  const ZorDistanceTimer timer;
  _MissingFaces.clear();
  ZorDistanceBodyBodyResult pair;
  // A type and mode that are both from 0 to 2 but make no supported pair raise an error. If one is
  // outside that range and nothing matches, no measure runs and the result stays empty.
  const auto isKnown = [](int value) { return value >= 0 && value <= 2; };
  const bool isMinimum = iOptions.Type == Operator::Minimum && iOptions.Mode == Operator::General;
  const bool isDeviation = iOptions.Type == Operator::Deviation && iOptions.Mode == Operator::Perpendicular;
  if (!isMinimum && !isDeviation && isKnown(iOptions.Type) && isKnown(iOptions.Mode))
    ZorRaiseNotImplemented("distance of this type and mode");
  try {
    if (isMinimum) {
      pair = FindMinimum(iFirst, iSecond, iPlacement, iOptions);
    } else if (isDeviation) {
      for (const ZorBody* body : {iFirst, iSecond}) CheckSkin(body);
      // With an infinite second body there is no deviation, and the result stays empty.
      if (!iSecond->IsInfinite()) pair = ZorFindDeviation(iFirst, iSecond, iPlacement, _MissingFaces);
    }
  } catch (ZorXHContext&) {
    output << "DistOpe: Exception occurred in DistDriver->Run()\n";
    throw;
  }
  if (pair.IsFound()) ZorTellDistance("DistanceBodyBody", pair.Distance);
  timer.Tell("Total DistanceBodyBody ");
  return pair;
}

bool ZorReturnSite(const ZorCloneManager& iImages, const ZorBody* iBody, const ZorMathTransformation& iMap,
                   ZorDistancePointOnCell& ioSite) {
  for (ZorCell* cell : iBody->GetCells(ioSite.Cell->GetDimension())) {
    if (iImages.ReadImage(cell) != ioSite.Cell) continue;
    ZorMathTransformation back;
    iMap.Inverse(back);
    const ZorMathPoint point = back * ioSite.Point;
    if (auto* const face = dynamic_cast<ZorFace*>(cell)) {
      // The image's parameter is where GetParam starts from; the point decides the parameter on
      // the original surface.
      ZorSurParam param = ioSite.GetSurParam();
      face->GetSurface()->GetParam(point, param);
      ioSite = ZorDistancePointOnCell::OnFace(face, param);
    } else if (auto* const edge = dynamic_cast<ZorEdge*>(cell)) {
      ZorCrvParam param = edge->GetEdgeCurve()->CreateParam(ioSite.Param[0]);
      edge->GetEdgeCurve()->GetParam(point, param);
      ioSite = ZorDistancePointOnCell::OnEdge(edge, param.GetValue());
    }
    // For a vertex or a volume neither branch ran, so the cell is set here. The point is needed in
    // all cases, since OnFace and OnEdge don't compute it.
    ioSite.Cell = cell;
    ioSite.Point = point;
    return true;
  }
  ZorQelnull();
  return false;
}
