/*
 * Carries a point or a wire through a transformation of a plane and builds the image as a new
 * body. ZorCreateTransfo2DImage wraps the transformation in a function from 3D point to 3D point
 * that may fail, and passes it to MovePoint or MoveWire by the dimension of the body. The operator
 * class only stores its inputs until Run, so the body and the mode have to be set first and
 * GetResult read afterwards. Run finally puts points on the image edges that still have none.
 */
#include "ZorQelTransfo2DApply.h"

#include "ZorTransfo2DImage.h"
#include "ZorUnFoldedAeroAttributes.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorWireImage.h"
#include "build/ZorTopVertex.h"

namespace {

using Slide = std::function<std::optional<ZorMathPoint>(const ZorMathPoint&)>;

// Points that edges hold run with their edge.
bool RunAgainstEachOther(const ZorUnFoldedAeroWireMapping& iFirst, const ZorUnFoldedAeroWireMapping& iSecond, int iCurve) {
  // GetCell counts from 1 and iCurve from 0, hence the + 1. Only the difference counts: an edge
  // reversed in both wires runs alike.
  short first = 1, second = 1;
  iFirst.GetWire()->GetCell(iCurve + 1, &first);
  iSecond.GetWire()->GetCell(iCurve + 1, &second);
  return first != second;
}

// Places and points that a mapping has left on the wire and its edges go with them.
void CarryPlaces(const ZorUnFoldedAeroWireMapping& iWire, const Slide& iSlide, ZorBody* ioResult) {
  const std::unique_ptr<ZorUnFoldedAeroWireMapping> result = ZorUnFoldedAeroWireMapping::Create(ioResult);
  const int count = iWire.GetCurve().GetNumberOfCurves();
  // Edge i of the source is paired with edge i of the result by position alone, so with different
  // counts nothing is carried.
  if (!result || result->GetCurve().GetNumberOfCurves() != count) return;
  ZorMathSetOfPointsND given(3), carried(3);
  ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(iWire.GetWire(), given);
  for (int i = 0; i < given.GetNumberOfPoints(); i++) {
    // A place is kept as a point: parameter, edge number from 1, then 0. Parameter 2.5 on the
    // first edge is (2.5, 1, 0).
    const auto from = iWire.GetPlace(given.GetPoint(i)[0], given.GetPoint(i)[1]);
    if (!from) return;
    const std::optional<ZorMathPoint> image = iSlide(iWire.GetCurve().GetPiece(from->Curve).Curve->Eval(from->Param).Point);
    // One place without an image ends everything here, before anything is written, and the points
    // of the edges stay behind too. Below, an edge point without an image is merely skipped.
    if (!image) return;
    double distance;
    // Parameters on the image need not match those of the source, so the place is found again as
    // the nearest one on the result.
    const ZorUnFoldedAeroWireMapping::Place place = result->GetCurve().FindNearest(*image, distance);
    carried.AddPoint(ZorMathPoint(place.Param.GetValue(), place.Curve + 1, 0));
  }
  if (carried.GetNumberOfPoints()) ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(result->GetWire(), carried);
  for (int edge = 0; edge < count; edge++) {
    ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(iWire.GetCurve().GetEdge(edge), given);
    // The set still holds the places, or the points of the edge before.
    carried.Reset();
    for (int i = 0; i < given.GetNumberOfPoints(); i++) {
      const double* const point = given.GetPoint(i);
      if (const std::optional<ZorMathPoint> image = iSlide({point[0], point[1], point[2]})) carried.AddPoint(*image);
    }
    // Points 1, 2, 3 become 3, 2, 1 when the image edge has the other orientation in its wire.
    if (RunAgainstEachOther(iWire, *result, edge)) carried.AutoInvert();
    if (carried.GetNumberOfPoints())
      ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(result->GetCurve().GetEdge(edge), carried);
  }
}

ZorBody* MovePoint(const ZorBody* iBody, const Slide& iSlide, const ZorTopData& iTopData) {
  ZorVertex* const vertex = iBody->GetCells<ZorVertex>()[1];
  const std::optional<ZorMathPoint> image = iSlide(vertex->GetMathPoint());
  if (!image) return nullptr;
  ZorGeoFactory* const factory = iBody->GetFactory();
  ZorBody* const result = ZorCreateVertex(factory, nullptr, factory->CreatePoint(*image));
  // The journal is optional; the image is built the same way without it.
  if (iTopData.GetJournal())
    iTopData.GetJournal()->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(vertex),
                                  ZorListPtr<ZorGeometry>(result->GetCells<ZorVertex>()[1]));
  return result;
}

// Samples each curve of the wire, carries the samples and hands them to the image edge by edge, in
// wire order. Any point that cannot be carried gives up the whole wire, so the result is never a
// partial one.
ZorBody* MoveWire(ZorBody* iBody, ZorBody* iSupport, const Slide& iSlide, const ZorTopData& iTopData) {
  const std::unique_ptr<ZorUnFoldedAeroWireMapping> wire = ZorUnFoldedAeroWireMapping::Create(iBody);
  if (!wire) return nullptr;
  ZorWireImage image(*wire);
  std::optional<ZorMathPoint> last;
  for (int i = 0; i < wire->GetCurve().GetNumberOfCurves(); i++) {
    const ZorLimitedCurve& piece = wire->GetCurve().GetPiece(i);
    const auto carry = [&](ZorCarriedPoint& point) {
      // The image is worked out from the parameter on the curve; on failure point.Image keeps its
      // old value and the caller gets false.
      const std::optional<ZorMathPoint> moved = iSlide(piece.Curve->EvalPoint(point.Param));
      if (moved) point.Image = *moved;
      return moved.has_value();
    };
    std::vector<ZorCarriedPoint> points = ZorTakeSteps(piece);
    if (!ZorCarryPoints(piece.Curve, carry, true, points)) return nullptr;
    // The end of one image has to meet the start of the next, or the pieces would not form a wire.
    // The limit scales with the factory's resolution; the first piece has nothing to meet.
    if (last && last->DistanceTo(points.front().Image) > ZorWidestGapOfImages * iBody->GetFactory()->GetResolution())
      return nullptr;
    last = points.back().Image;
    std::vector<double> params;
    ZorMathSetOfPointsNDTwoTangents images(3);
    // Parameters and images are filled together, so entry i of one belongs to entry i of the
    // other.
    for (const ZorCarriedPoint& point : points) {
      params.push_back(point.Param);
      images.AddPoint(point.Image);
    }
    image.AddEdge(params, images);
  }
  ZorBody* const result = image.CreateBody(iSupport, iTopData);
  // This has to wait for the finished body, because places are searched on its curves and
  // attributes are written to its edges.
  if (result) CarryPlaces(*wire, iSlide, result);
  return result;
}

}  // namespace

ZorBody* ZorCreateTransfo2DImage(const ZorUnFoldedAeroTransfo2D& iTransfo, ZorBody* iBody, bool iGoesBack,
                                 const ZorTopData& iTopData) {
  ZorMathPlane* plane = nullptr;
  ZorBody* support = nullptr;
  iTransfo.GetPlane(plane);
  iTransfo.GetSupport(support);
  // Plane and support start as null, so a transformation that leaves either unset is refused here.
  // The body must be a single domain of points or curves.
  if (!plane || !support || !iBody || iBody->GetNumberOfDomains() != 1 || iBody->GetDimension() > 1) return nullptr;
  // Projects the point to plane coordinates, transforms those and evaluates the same plane there,
  // so every image lies in the plane. A status other than 0 becomes an empty optional, which the
  // callers above test.
  const auto slide = [&](const ZorMathPoint& point) -> std::optional<ZorMathPoint> {
    const ZorMathPoint2D place = plane->Project(point);
    double u = 0, v = 0, unused = 0;
    const int status = iGoesBack ? iTransfo.ReverseEvalPoint(place.X, place.Y, u, v)
                                 : iTransfo.Eval(place.X, place.Y, 1, 0, 0, u, v, unused, unused);
    return status == 0 ? std::optional(plane->EvalPoint(u, v)) : std::nullopt;
  };
  return iBody->GetDimension() == 0 ? MovePoint(iBody, slide, iTopData) : MoveWire(iBody, support, slide, iTopData);
}

namespace {

class Application final : public ZorQelTransfo2DApply {
 public:
  // _ApplyMode starts at 0, which is neither of these, so Run builds nothing until SetApplyMode is
  // called.
  static constexpr int Direct = 1, Reverse = 2;

  Application(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorQelTransfo2D* iTransfo)
      : _Factory(iFactory), _TopData(iTopData), _Transfo(dynamic_cast<ZorUnFoldedAeroTransfo2D*>(iTransfo)) {}
  int Run() override;
  ZorBody* GetResult() override { return _Result; }
  void SetBody(ZorBody* iBody) override { _Body = iBody; }
  void GetBody(ZorBody*& oBody) override { oBody = _Body; }
  void SetApplyMode(int iMode) override { _ApplyMode = iMode; }
  int GetApplyMode(int& oMode) override { return oMode = _ApplyMode; }
  void SetTopData(ZorTopData* iTopData) override { _TopData = iTopData; }
  void GetTopData(ZorTopData*& oTopData) override { oTopData = _TopData; }

 private:
  void LeavePoints() const;

  ZorHandle<ZorGeoFactory> _Factory;
  // Held as a plain pointer, unlike the factory and the bodies, so the caller keeps it alive until
  // Run is over.
  ZorTopData* _TopData;
  // Null when the transformation given is of another class; Run then leaves the result null.
  const ZorUnFoldedAeroTransfo2D* _Transfo;
  ZorHandle<ZorBody> _Body, _Result;
  int _ApplyMode = 0;
};

}  // namespace

int Application::Run() {
  // Cleared first, so a run that fails does not show the result of the one before. The return
  // value is 0 either way; only GetResult tells success from failure.
  _Result = nullptr;
  if (!_Factory || !_TopData || !_Transfo || !_Body || (_ApplyMode != Direct && _ApplyMode != Reverse)) return 0;
  _Result = ZorCreateTransfo2DImage(*_Transfo, _Body, _ApplyMode == Reverse, *_TopData);
  if (_Result) LeavePoints();
  return 0;
}

// On edges that hold none.
void Application::LeavePoints() const {
  // The extraction gets its own configuration and data, so _TopData and its journal take no part
  // in it.
  const auto newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopData data(newest);
  for (ZorEdge* const edge : _Result->GetCells<ZorEdge>()) {
    ZorMathSetOfPointsND points(3), parameters(1);
    // Points that CarryPlaces brought over from the source edge are kept; extraction is only for
    // the other edges.
    if (ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(edge, points) == S_OK) continue;
    ZorUnFoldedAeroGeomTools::ExtractPointFromEdge(_Factory, edge, points, parameters, &data, 0, 1);
    ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(edge, points);
  }
}

ZorQelTransfo2DApply* ZorCreateQelTransfo2DApply(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorQelTransfo2D* iTransfo) {
  if (!iFactory || !iTopData || !iTransfo) ZorQelnull();
  return new Application(iFactory, iTopData, iTransfo);
}
