/*
 * Slides points of a plane round their nearest place on a wire, by an angle that a law gives for
 * that place. Definition::Run makes the law and the wire mapping from lists of angles and
 * abscissas and wraps them in an AngleOfWire. Eval then lifts a plane point to space, finds its
 * foot on the wire, reads the angle there and projects the shifted point back to plane
 * coordinates. Derivatives come from the difference of two such images. A Definition owns what it
 * made until GetTransformation hands it out, so Run has to come first.
 */
#include "ZorCompensationAngle.h"

#include <algorithm>
#include <cmath>

#include "ZorCompensationAngleDefine.h"
#include "ZorQelTransfo2DDefineTools.h"
#include "ZorTransfo2DImage.h"
#include "ZorUnFoldedAeroWireMapping.h"
#include "geometry/ZorLaw.h"
#include "search/ZorBodySearch.h"
#include "system/ZorError.h"

// A derivative takes images this far to both sides of the point. A cosine at or below the second
// value counts as a right angle or more: 89 degrees still passes, with a tangent of about 57.3,
// while 90 degrees doesn't.
static constexpr double StepOfDerivative = 1e-4, SmallestCosine = 1e-12;
// As a part of its length.
static constexpr double EndOfWire = 1e-9;

namespace {

// Keeps its own copy of the plane and takes over the mapping; support, wire and law are held
// through handles.
class AngleOfWire final : public ZorCompensationAngle {
 public:
  AngleOfWire(const ZorMathPlane* iPlane, ZorBody* iSupport, ZorBody* iWire, ZorFrFCompositeCurveMapping* iMapping, ZorLaw* iLaw)
      : _Plane(iPlane ? std::make_unique<ZorMathPlane>(*iPlane) : nullptr),
        _Support(iSupport),
        _Wire(iWire),
        _Mapping(iMapping),
        _Law(iLaw) {}

  int Eval(double iU, double iV, int iOrder, double iDU, double iDV, double& oU, double& oV, double& oDU,
           double& oDV) const override;
  void SetPlane(ZorMathPlane* iPlane) override {
    // The plane passed in becomes this object's own. Setting again the one that GetPlane gave out
    // must do nothing, since reset would delete it and keep a dangling pointer.
    if (iPlane != _Plane.get()) _Plane.reset(iPlane);
  }
  int GetPlane(ZorMathPlane*& oPlane) const override {
    oPlane = _Plane.get();
    return 0;
  }
  int SetSupport(ZorBody* iSupport) override {
    _Support = iSupport;
    return 0;
  }
  int GetSupport(ZorBody*& oSupport) const override {
    oSupport = _Support;
    return 0;
  }
  int SetLaw(ZorLaw* iLaw) override {
    _Law = iLaw;
    return 0;
  }
  int GetLaw(ZorLaw*& oLaw) const override {
    oLaw = _Law;
    return 0;
  }
  void SlideByTangent() { _SlidesByTangent = true; }

 private:
  std::optional<ZorMathPoint2D> EvalPoint(const ZorMathPoint2D& iPoint) const;

  std::unique_ptr<ZorMathPlane> _Plane;
  ZorHandle<ZorBody> _Support, _Wire;
  std::unique_ptr<ZorFrFCompositeCurveMapping> _Mapping;
  ZorHandle<ZorLaw> _Law;
  bool _SlidesByTangent = false;
};

class Definition final : public ZorCompensationAngleDefine {
 public:
  Definition(ZorGeoFactory* iFactory, const ZorTopData& iTopData, ZorBody* iSupport, ZorBody* iWire,
             const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissas)
      : _Factory(iFactory), _TopData(iTopData), _Support(iSupport), _Wire(iWire), _Angles(iAngles), _Abscissas(iAbscissas) {}

  int Run() override;
  // The first call passes ownership to the caller; later calls give the same pointer. Null until a
  // run has succeeded.
  ZorCompensationAngle* GetTransformation() override {
    _Own.release();
    return _Transformation;
  }
  int GetSupport(ZorBody*& oSupport) const override {
    oSupport = _Support;
    return 0;
  }
  int GetWire(ZorBody*& oWire) const override {
    oWire = _Wire;
    return 0;
  }
  int SetSupport(ZorBody* iSupport) override {
    _Support = iSupport;
    return 0;
  }
  int SetWire(ZorBody* iWire) override {
    _Wire = iWire;
    return 0;
  }
  int SetAngleLists(ZorRawColldouble, ZorRawColldouble) override { return 0; }

 private:
  ZorHandle<ZorGeoFactory> _Factory;
  ZorTopData _TopData;
  ZorHandle<ZorBody> _Support, _Wire;
  ZorRawColldouble _Angles, _Abscissas;
  ZorCompensationAngle* _Transformation = nullptr;
  std::unique_ptr<ZorCompensationAngle> _Own;  // the same, until somebody asks for it
};

}  // namespace

std::optional<ZorMathPoint2D> AngleOfWire::EvalPoint(const ZorMathPoint2D& iPoint) const {
  if (!_Plane || !_Wire || !_Mapping || !_Law) {
    ZorQelnull();
    return std::nullopt;
  }
  const ZorMathPoint point = _Plane->EvalPoint(iPoint.X, iPoint.Y);
  const ZorFrFCompositeCurve& wire = *_Mapping->GetCompositeCurve();
  const ZorFrFCCvParam place = wire.FindPlace(ZorFindNearestOnBody(_Wire, point).CurveParam);
  if (place.Curve < 0) return std::nullopt;
  const ZorUnFoldedAeroWireMapping::Local foot = ZorUnFoldedAeroWireMapping::Eval(wire, place);
  const double part = _Mapping->GetGlobalParam(place), angle = _Law->Eval(part);
  // The tangent grows without limit towards a right angle and changes its sign behind it, so such
  // angles give no image. The sine needs no such test.
  if (_SlidesByTangent && std::cos(angle) <= SmallestCosine) return std::nullopt;
  // Square to the way from the foot: along the wire, and round its corners.
  const ZorMathVector way = point - foot.Point, normal = _Plane->GetNormal();
  // Past an open end the way from the foot can lean along the wire, and turning it would push the
  // point across the wire. There the slide keeps just its part along the end tangent. A closed
  // wire goes on at its seam, so parts 0 and 1 are no ends for it.
  const bool isAtEnd = std::min(part, 1 - part) <= EndOfWire && !static_cast<ZorWire*>(_Wire->GetDomain(1))->IsClosed();
  const ZorMathVector slide = isAtEnd ? foot.Tangent * (normal * (way ^ foot.Tangent)) : normal ^ way;
  // Within the plane the slide is as long as the way. A point 10 from its foot, at 30 degrees,
  // moves by 5 with the sine and by about 5.77 with the tangent.
  return _Plane->Project(point + slide * (_SlidesByTangent ? std::tan(angle) : std::sin(angle)));
}

int AngleOfWire::Eval(double iU, double iV, int iOrder, double iDU, double iDV, double& oU, double& oV, double& oDU,
                      double& oDV) const {
  const ZorMathPoint2D point(iU, iV);
  // Order 1 writes the image, order 2 the derivative along (iDU, iDV); the outputs of the other
  // order stay untouched. The result is 1 when a point that is needed has no image.
  if (iOrder == 1) {
    const std::optional<ZorMathPoint2D> image = EvalPoint(point);
    if (!image) return 1;
    oU = image->X;
    oV = image->Y;
  } else if (iOrder == 2) {
    const ZorMathVector2D way(iDU, iDV);
    const double length = way.Norm();
    // The step has a fixed length whatever that of the direction, and the difference is scaled
    // back. For (3, 4), of length 5, the step is (6e-5, 8e-5) and the factor 25000. A zero
    // direction isn't divided by its length and gives a zero derivative.
    const ZorMathVector2D step = length > 0 ? way * (StepOfDerivative / length) : way;
    const std::optional<ZorMathPoint2D> before = EvalPoint(point - step), after = EvalPoint(point + step);
    if (!before || !after) return 1;
    const ZorMathVector2D image = (*after - *before) * (length / (2 * StepOfDerivative));
    oDU = image.X;
    oDV = image.Y;
  }
  return 0;
}

void ZorSlideByTangent(ZorCompensationAngle* ioAngle) {
  if (auto* const compensation = dynamic_cast<AngleOfWire*>(ioAngle)) compensation->SlideByTangent();
}

ZorCompensationAngle* ZorCreateCompensationAngle(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorMathPlane* iPlane,
                                                 ZorBody* iSupport, ZorBody* iWire, ZorFrFCompositeCurveMapping* iMapping,
                                                 ZorLaw* iLaw) {
  if (!iFactory || !iTopData || !iPlane || !iSupport || !iWire || !iMapping || !iLaw) ZorQelnull();
  return new AngleOfWire(iPlane, iSupport, iWire, iMapping, iLaw);
}

int Definition::Run() {
  // A result that nobody has asked for is deleted here; one that was handed out belongs to its
  // caller and lives on.
  _Own.reset();
  _Transformation = nullptr;
  const ZorListPtr<ZorFace> faces = _Support ? _Support->GetCells<ZorFace>() : ZorListPtr<ZorFace>();
  const auto* const surface = faces.Size() ? dynamic_cast<const ZorPlane*>(faces[1]->GetSurface()) : nullptr;
  if (!_Factory || !surface) {
    ZorQelnull();
    return E_FAIL;
  }
  const auto configuration = _TopData.GetSoftwareConfiguration()
                                 ? ZorHandle<ZorSoftwareConfiguration>(_TopData.GetSoftwareConfiguration())
                                 : ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  const std::unique_ptr<ZorQelTransfo2DDefineTools> tools(ZorCreateQelTransfo2DDefineTools(_Factory, configuration));
  ZorFrFCompositeCurveMapping* found = nullptr;
  ZorLaw* made = nullptr;
  const long status = tools->DefineAngleLaw(_Angles, _Abscissas, _Wire, found, made);
  // The mapping gets an owner before the status is tested, so that the early return disposes of it
  // too. Later it is released to the transformation, which owns it from then on.
  std::unique_ptr<ZorFrFCompositeCurveMapping> mapping(found);
  const ZorTemporary<ZorLaw> law(made);
  if (status != S_OK) return E_FAIL;
  const ZorMathPlane plane = surface->GetMathPlane();
  _Own.reset(ZorCreateCompensationAngle(_Factory, &_TopData, &plane, _Support, _Wire, mapping.release(), law.get()));
  _Transformation = _Own.get();
  return S_OK;
}

ZorCompensationAngleDefine* ZorCreateCompensationAngleDefine(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport,
                                                             ZorBody* iWire, const ZorRawColldouble& iAngles,
                                                             const ZorRawColldouble& iAbscissas) {
  if (!iFactory || !iTopData || !iSupport || !iWire) ZorQelnull();
  return new Definition(iFactory, iTopData ? *iTopData : ZorTopData(), iSupport, iWire, iAngles, iAbscissas);
}
