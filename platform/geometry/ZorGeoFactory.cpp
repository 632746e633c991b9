/*
 * Makes the geometric objects of one model, finds them by tag and takes them out again when the
 * container closes. Mathematical input becomes an Open CASCADE object, and the CreateEngine
 * methods look at its kind to pick the class that wraps it, after cutting endless limits to a
 * finite length. Tolerance, model size and that far length derive from the single resolution given
 * to the constructor. The object table is shared state: removal, lookup and closing go through it,
 * and closing ends the extensions before the objects.
 */
#include "geometry/ZorGeoFactory.h"

#include <Geom2d_Line.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BoundedSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TColStd_HArray1OfBoolean.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_Array1OfVec.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <limits>
#include <random>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorFarEnds.h"
#include "geometry/ZorFormulaCurve.h"
#include "geometry/ZorLaw.h"
#include "math/ZorMathSetOfPointsND.h"
#include "system/ZorNamedErrors.h"

ZorImplementClass(ZorGeoFactory, 1, ZorBaseUnknown, "ZorQelContainer");
ZorImplementClass(ZorQelInternalTol, 1, ZorBaseUnknown, "ZorNull");

// Coordinates keep nine digits above the resolution.
static constexpr double SizeByResolution = 1e9;
// Half a degree in radians, about 0.0087. It doesn't depend on the factory's resolution.
static constexpr double AngleResolution = ZorPI / 360;

// Joins two draws of 32 bits. The cast comes before the shift because moving a 32-bit value by 32
// places is undefined.
static std::uint64_t MakeIdentity() {
  std::random_device random;
  return static_cast<std::uint64_t>(random()) << 32 | random();
}
// With a resolution of 0.001 the model size becomes 1e6, so coordinates run from -1e6 to 1e6.
ZorGeoFactory::ZorGeoFactory(double iResolution)
    : _Identity(MakeIdentity()),
      _ModelSize(iResolution * SizeByResolution),
      _Tolerance(iResolution, AngleResolution, iResolution * SizeByResolution),
      _Extensions(this) {}
ZorGeoFactory::~ZorGeoFactory() { Close(); }

// A kind other than 1 gets the length resolution, not an error.
double ZorGeoFactory::GetResolution(int iKind) const { return iKind == 1 ? _Tolerance.Angle() : _Tolerance.Length(); }

// The table is asked before the pointer is followed, because the object may already be freed.
void ZorGeoFactory::Remove(ZorIQelObject* iObject, int iMode) {
  if (_Objects.Contains(iObject)) iObject->LeaveFactory(iMode);
}

ZorIQelObject* ZorGeoFactory::FindObject(long iTag, int iType) const {
  // The range is checked before the cast: where long has 64 bits, 4294967297 would otherwise be
  // cut to 1 and find a stranger.
  if (iTag <= 0 || iTag > std::numeric_limits<std::uint32_t>::max()) return nullptr;
  ZorIQelObject* const found = _Objects.Find(static_cast<std::uint32_t>(iTag));
  return found && (iType == 0 || found->IsATypeOf(iType)) ? found : nullptr;
}

// The exchange writes the new tag into the object and hands the old one to the table, so both
// change together. Setting the tag beforehand would lose the old key.
void ZorGeoFactory::ChangeTag(ZorIQelObject* iObject, std::uint32_t iTag) {
  _Objects.ChangeTag(iObject, std::exchange(iObject->_Tag, iTag), iTag);
}

void ZorGeoFactory::Close() {
  // Extensions end first, while the model's objects still exist.
  _Extensions.Close();
  // The newest first: what is built on others goes before them.
  std::vector<std::uint32_t> tags = _Objects.GetTags();
  // The tags are a copy, and each one is looked up anew: mode 1 can take other objects along,
  // whose tags then find nothing.
  for (auto tag = tags.rbegin(); tag != tags.rend(); ++tag)
    if (ZorIQelObject* const object = _Objects.Find(*tag)) object->LeaveFactory(1);
  // A caller still holds these, maybe in a journal. They go with their last reference.
  for (const std::uint32_t tag : _Objects.GetTags()) {
    ZorIQelObject* const object = _Objects.Find(tag);
    _Objects.Leave(object, tag);
    // The survivor outlives the factory, so its way back has to be cut. ZorTemporary relies on
    // this: without a factory it merely drops its reference.
    object->_Factory = nullptr;
  }
}

ZorGeoFactory* ZorCreateQelContainer(double iResolution) { return new ZorGeoFactory(iResolution); }

// Close comes before Release because an extension may itself hold the factory; giving back this
// reference alone might then not end it.
void ZorCloseQelContainer(ZorGeoFactory* iFactory) {
  if (!iFactory) return;
  iFactory->Close();
  iFactory->Release();
}

double ZorTolerance::Valid(double iValue) const {
  if (IsValid()) return iValue;
  ZorQelnull();
  return 0;
}
// Without a factory the result is a static tolerance of zeros, so the reference stays good. With
// one, it is good as long as the factory lives.
const ZorTolerance& ZorGetTolerance(const ZorGeoFactory* iFactory) {
  static const ZorTolerance none(0, 0, 0);
  return iFactory ? iFactory->_Tolerance : none;
}
// The same values as in a factory made with the default resolution of 0.001.
const ZorTolerance& ZorGetDefaultTolerance() {
  static const ZorTolerance usual(0.001, AngleResolution, 0.001 * SizeByResolution);
  return usual;
}
double ZorGetFarLength(const ZorGeoFactory* iFactory) {
  return iFactory ? ZorGetTolerance(iFactory).LargeLength() + 2 * iFactory->GetModelSize() : ZorMathInfinite;
}
// Measures the largest coordinate, not the distance from the origin, so the model is a cube. A
// point exactly on its side counts as beyond: at size 1e6, an X of -1e6 is out.
bool ZorIsBeyondModel(const ZorGeoFactory* iFactory, const ZorMathPoint& iPoint) {
  const double size = iFactory ? iFactory->GetModelSize() : ZorMathInfinite;
  return std::max({std::abs(iPoint.X), std::abs(iPoint.Y), std::abs(iPoint.Z)}) >= size;
}
// A hundred times the length resolution, 0.1 for 0.001. Each call makes a new object, which the
// caller has to release.
ZorQelInternalTol* ZorGetQelInternalTol(const ZorGeoFactory* iFactory) {
  return new ZorQelInternalTol(100 * (iFactory ? iFactory->GetResolution() : ZorGetDefaultTolerance().Length()));
}

ZorPoint* ZorGeoFactory::CreatePoint(const ZorMathPoint& iPoint) { return new ZorPoint(this, iPoint); }
ZorPoint* ZorGeoFactory::CreatePoint(ZorCurve* iCurve, const ZorCrvParam& iParam) {
  if (auto* const edgeCurve = dynamic_cast<ZorEdgeCurve*>(iCurve)) return new ZorPointOnEdgeCurve(this, edgeCurve, iParam);
  return new ZorPointOnCurve(this, iCurve, iParam);
}
ZorPoint* ZorGeoFactory::CreatePoint(ZorSurface* iSurface, const ZorSurParam& iParam) {
  return new ZorPointOnSurface(this, iSurface, iParam);
}
ZorPoint* ZorGeoFactory::CreateMacroPoint(const ZorListPtr<ZorPoint>& iPoints) { return new ZorMacroPoint(this, iPoints); }

// gp_Dir scales the vector to length 1 and throws when it is practically zero, so callers may pass
// any other length.
static gp_Dir DirectionOf(const ZorMathVector& iVector) { return gp_Dir(ToEngine(iVector)); }

ZorLine* ZorGeoFactory::CreateLine(const ZorMathLine& iLine) {
  const double far = ZorGetFarLength(this);
  return new ZorLine(this, MakeEngineRef(new Geom_Line(ToEngine(iLine.GetOrigin()), DirectionOf(iLine.GetDirection()))),
                     {-far, far});
}
ZorLine* ZorGeoFactory::CreateLine(const ZorPoint* iFrom, const ZorPoint* iTo) {
  // The engine's line has a unit direction, so its parameters are lengths. From (0,0,0) to (3,4,0)
  // the far limits are replaced by 0 and 5.
  const ZorMathVector span = iTo->GetMathPoint() - iFrom->GetMathPoint();
  ZorLine* const line = CreateLine(ZorMathLine(iFrom->GetMathPoint(), span));
  line->_Limits = {0, span.Norm()};
  return line;
}

// Parameter 0 lies in the plane's first direction. The engine refuses a negative radius by
// throwing, so the circle is made inside CallEngine.
ZorCircle* ZorGeoFactory::CreateCircle(const ZorMathPlane& iPlane, double iRadius) {
  const gp_Ax2 frame(ToEngine(iPlane.GetOrigin()), DirectionOf(iPlane.GetNormal()), DirectionOf(iPlane.GetFirstDirection()));
  ZorEngineRef circle;
  CallEngine("circle", [&] { circle = MakeEngineRef(new Geom_Circle(frame, iRadius)); });
  return new ZorCircle(this, circle, {0, Zor2PI});
}

ZorCurve* ZorGeoFactory::CreateHelix(const ZorMathLine& iAxis, const ZorMathPoint& iPoint, double iStartAngle, double iEndAngle,
                                     double iPitch, int iSense, double iRadiusStep) {
  // The foot of the point on the axis becomes the origin of the frame, and the direction from
  // there to the point is angle 0. The point must lie off the axis, or there is no such direction.
  ZorMathPoint foot;
  iAxis.Project(iPoint, foot);
  const ZorMathDirection along = iAxis.GetDirection(), outwards = iPoint - foot;
  // A negative sense flips the second direction alone: the curve turns the other way round but
  // still advances along the axis for a positive pitch.
  const ZorMathAxis frame{foot, outwards, (along ^ outwards) * (iSense < 0 ? -1 : 1), along};
  return ZorCreateFormulaCurve(this, ZorMakeHelixFormula(frame, foot.DistanceTo(iPoint), iRadiusStep, iPitch),
                               {iStartAngle, iEndAngle}, _Tolerance.Length() / 100);
}

ZorCurve* ZorGeoFactory::CreateCurve(const ZorMathSetOfPointsND* iPoints, const double* iParams) {
  // A null set counts as empty and is refused by the same check as a set with fewer than two
  // points.
  const int count = iPoints ? iPoints->GetNumberOfPoints() : 0;
  if (count < 2 || iPoints->GetDimension() < 3) ZorRaise<ZorGeometricObjectsInputError>(ZorErrors::TopOpIntInvalidInput);
  Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
  Handle(TColStd_HArray1OfReal) params = new TColStd_HArray1OfReal(1, count);
  // The engine's arrays start at 1. Each point is stored before its parameter, which needs the
  // distance to the previous one: (0,0,0), (3,4,0), (3,4,12) give 0, 5 and 17.
  for (int i = 0; i < count; i++) {
    const double* const point = iPoints->GetPoint(i);
    (*points)(i + 1) = gp_Pnt(point[0], point[1], point[2]);
    (*params)(i + 1) = iParams ? iParams[i] : i == 0 ? 0 : (*params)(i) + (*points)(i).Distance((*points)(i + 1));
  }
  ZorCurve* curve = nullptr;
  CallEngine("curve through points", [&] {
    // The engine throws when neighbouring points are closer than this tolerance or the parameters
    // don't rise, so the construction belongs inside CallEngine.
    GeomAPI_Interpolate interpolation(points, params, false, _Tolerance.Length() / 100);
    const auto* const withTangents = dynamic_cast<const ZorMathSetOfPointsNDTwoTangents*>(iPoints);
    const double* const ends[] = {withTangents ? withTangents->GetFirstTangent() : nullptr,
                                  withTangents ? withTangents->GetLastTangent() : nullptr};
    if (ends[0] || ends[1]) {
      TColgp_Array1OfVec tangents(1, count);
      // Marks which tangents bind the curve. Inner points stay unmarked, and an end without a
      // tangent is left free, so one end may be given alone.
      Handle(TColStd_HArray1OfBoolean) isGiven = new TColStd_HArray1OfBoolean(1, count, false);
      for (const int end : {0, 1}) {
        const int place = end == 0 ? 1 : count;
        (*isGiven)(place) = ends[end] != nullptr;
        if (ends[end]) tangents(place) = gp_Vec(ends[end][0], ends[end][1], ends[end][2]);
      }
      // The last argument keeps the engine from rescaling the tangents: their lengths count as
      // derivatives by the curve's parameter.
      interpolation.Load(tangents, isGiven, false);
    }
    interpolation.Perform();
    // Asking for the curve throws if the interpolation failed, so no half-made result gets
    // wrapped.
    curve = CreateEngineCurve(MakeEngineRef(interpolation.Curve()), {(*params)(1), (*params)(count)});
  });
  return curve;
}

ZorPCurve* ZorGeoFactory::CreatePLine(ZorSurface* iSurface, const ZorSurParam& iFrom, const ZorSurParam& iTo) {
  // Surface parameters are divided by the scales to reach the engine's: with a scale of 10, U = 50
  // becomes 5. The limits below are lengths in that engine plane.
  const gp_Pnt2d from(iFrom.U / iSurface->GetScaleU(), iFrom.V / iSurface->GetScaleV());
  const gp_Pnt2d to(iTo.U / iSurface->GetScaleU(), iTo.V / iSurface->GetScaleV());
  const double length = from.Distance(to);
  // Equal ends have no direction and gp_Dir2d would throw, so any unit vector serves; the limits
  // are then 0 and practically 0.
  const gp_Dir2d direction = length > gp::Resolution() ? gp_Dir2d(gp_Vec2d(from, to)) : gp_Dir2d(1, 0);
  return new ZorPCurve(this, MakeEngineRef(new Geom2d_Line(from, direction)), iSurface, {0, length});
}

ZorEdgeCurve* ZorGeoFactory::CreateEdgeCurve(const ZorListVal<ZorEdgeCurveMember>& iMembers, double iTolerance) {
  const auto isMissing = [](const ZorEdgeCurveMember& member) { return !member.Curve; };
  if (iMembers.Size() == 0 || std::ranges::any_of(iMembers, isMissing))
    ZorRaise<ZorGeometricObjectsInputError>(ZorErrors::TopOpIntInvalidInput);
  return new ZorEdgeCurve(this, iMembers, iTolerance);
}

ZorPlane* ZorGeoFactory::CreatePlane(const ZorMathPlane& iPlane) {
  const gp_Ax3 frame(ToEngine(iPlane.GetOrigin()), DirectionOf(iPlane.GetNormal()), DirectionOf(iPlane.GetFirstDirection()));
  // The cast holds because CreateEngineSurface answers a Geom_Plane with a ZorPlane.
  return static_cast<ZorPlane*>(CreateEngineSurface(MakeEngineRef(new Geom_Plane(frame))));
}
ZorLaw* ZorGeoFactory::CreateLaw(const ZorListVal<ZorMathPoint2D>& iPairs) { return new ZorLaw(this, iPairs); }

// Limits without end become finite.
template <class EngineCurve>
static ZorMathInterval Bound(const EngineCurve& iCurve, const ZorMathInterval& iLimits, double iFar) {
  return {FindFarEnd(iCurve, iLimits.Low, iFar), FindFarEnd(iCurve, iLimits.High, iFar)};
}

template <class T>
static Handle(T) As(const ZorEngineRef& iRef) {
  // The engine counts references inside the object, so a new handle from the bare pointer shares
  // the count. An object of another kind gives a null handle.
  return Handle(T)::DownCast(Handle(Standard_Transient)(static_cast<Standard_Transient*>(iRef.Get())));
}

ZorCurve* ZorGeoFactory::CreateEngineCurve(const ZorEngineRef& iCurve, const ZorMathInterval& iLimits) {
  const Handle(Geom_Curve) curve = As<Geom_Curve>(iCurve);
  // A trimmed curve has the parameters of its basis, so the limits stay valid when the wrapper is
  // taken off. The kinds below are then recognised on the bare curve.
  if (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(curve); !trimmed.IsNull())
    return CreateEngineCurve(MakeEngineRef(trimmed->BasisCurve()), iLimits);
  const ZorMathInterval limits = Bound(*curve, iLimits, ZorGetFarLength(this));
  if (curve->IsKind(STANDARD_TYPE(Geom_Line))) return new ZorLine(this, iCurve, limits);
  if (curve->IsKind(STANDARD_TYPE(Geom_Circle))) return new ZorCircle(this, iCurve, limits);
  if (curve->IsKind(STANDARD_TYPE(Geom_BSplineCurve)) || curve->IsKind(STANDARD_TYPE(Geom_BezierCurve)))
    return new ZorNurbsCurve(this, iCurve, limits);
  return new ZorCurve(this, iCurve, limits);
}

ZorPCurve* ZorGeoFactory::CreateEnginePCurve(const ZorEngineRef& iPCurve, ZorSurface* iSurface, const ZorMathInterval& iLimits) {
  const Handle(Geom2d_Curve) curve = As<Geom2d_Curve>(iPCurve);
  if (const auto trimmed = Handle(Geom2d_TrimmedCurve)::DownCast(curve); !trimmed.IsNull())
    return CreateEnginePCurve(MakeEngineRef(trimmed->BasisCurve()), iSurface, iLimits);
  return new ZorPCurve(this, iPCurve, iSurface, Bound(*curve, iLimits, ZorGetFarLength(this)));
}

ZorSurface* ZorGeoFactory::CreateEngineSurface(const ZorEngineRef& iSurface) {
  const Handle(Geom_Surface) surface = As<Geom_Surface>(iSurface);
  const double far = ZorGetFarLength(this);
  double low[2], high[2];
  surface->Bounds(low[0], high[0], low[1], high[1]);
  // Index 0 is U, 1 is V. An endless plane reports huge bounds, which are cut to the far length; a
  // closed direction such as 0 to 2 pi normally stays as it is.
  for (const int side : {0, 1}) {
    low[side] = std::max(low[side], -far);
    high[side] = std::min(high[side], far);
  }
  const ZorSurLimits limits({low[0], low[1]}, {high[0], high[1]}, 0);
  // Must come before the test for Geom_BoundedSurface: a trimmed surface is one too, and a trimmed
  // plane would end up as a ZorNurbsSurface.
  if (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface); !trimmed.IsNull()) {
    ZorSurface* const whole = CreateEngineSurface(MakeEngineRef(trimmed->BasisSurface()));
    // SetLimits takes the surface's own parameters, not the engine's: with a scale of 10, bounds 0
    // to 2 become 0 to 20.
    const auto scaled = [&](double u, double v) { return ZorSurParam{u * whole->GetScaleU(), v * whole->GetScaleV()}; };
    whole->SetLimits(ZorSurLimits(scaled(low[0], low[1]), scaled(high[0], high[1]), 0));
    return whole;
  }
  if (surface->IsKind(STANDARD_TYPE(Geom_Plane))) return new ZorPlane(this, iSurface, limits);
  if (surface->IsKind(STANDARD_TYPE(Geom_CylindricalSurface)) || surface->IsKind(STANDARD_TYPE(Geom_ConicalSurface)) ||
      surface->IsKind(STANDARD_TYPE(Geom_SphericalSurface)))
    return new ZorQuadric(this, iSurface, limits);
  if (surface->IsKind(STANDARD_TYPE(Geom_BoundedSurface))) return new ZorNurbsSurface(this, iSurface, limits);
  if (const auto offset = Handle(Geom_OffsetSurface)::DownCast(surface); !offset.IsNull()) {
    // The base is a helper for the constructor below. It is removed on return, after the offset
    // surface exists, also if that constructor throws.
    const ZorTemporary<ZorSurface> base(CreateEngineSurface(MakeEngineRef(offset->BasisSurface())));
    return new ZorOffsetSurface(this, iSurface, limits, base.get());
  }
  return new ZorSurface(this, iSurface, limits);
}

ZorGeoFactoryProtected* ZorGeoFactoryProtected::GetFactoryProtectedInterface(ZorGeoFactory* iFactory) { return iFactory; }
// The cast down is sound because the constructor is private and ZorGeoFactory is the friend that
// derives from this class.
ZorGeoFactory* ZorGeoFactoryProtected::GetFactory() { return static_cast<ZorGeoFactory*>(this); }
ZorEdgeCurve* ZorGeoFactoryProtected::CreateSimCurve(ZorCurve* iCurve, const ZorCrvLimits* iLimits, short iOrientation) {
  ZorListVal<ZorEdgeCurveMember> members;
  members.Append({iCurve, iLimits ? *iLimits : iCurve->GetLimits(), iOrientation});
  return GetFactory()->CreateEdgeCurve(members, 0);
}
