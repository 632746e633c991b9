#pragma once

#include <memory>

#include "geometry/ZorEdgeCurve.h"
#include "geometry/ZorObjectTable.h"
#include "geometry/ZorPoint.h"
#include "geometry/ZorTolerance.h"
#include "system/ZorExtensions.h"
#ifndef ZorBrindleSources  // programs get what the factory takes and makes; our own sources say that they need it
#include "geometry/ZorLaw.h"
#include "math/ZorMathSetOfPointsND.h"
#endif

class ZorBody;
class ZorCldPolygon;
class ZorLaw;
class ZorMathSetOfPointsND;

// A factory seen by operators that build edge curves directly.
class ZorPlatformAPI ZorGeoFactoryProtected {
 public:
  static ZorGeoFactoryProtected* GetFactoryProtectedInterface(ZorGeoFactory* iFactory);  // null without factory
  ZorGeoFactory* GetFactory();
  // An edge curve around one curve within the limits (null: its own). It runs with the curve, whatever the orientation.
  ZorEdgeCurve* CreateSimCurve(ZorCurve* iCurve, const ZorCrvLimits* iLimits = nullptr, short iOrientation = 1);
  ZorCldPolygon* CreateCldPolygon(void* iGenerator);  // empty; the generator makes no difference. See mesh/ZorCldPolygon.h

 private:
  friend class ZorGeoFactory;
  ZorGeoFactoryProtected() = default;
};

// The container in which all objects of a model are made. Several live at once, each with its own resolution; two threads may
// work in two of them, and several may read one.
class ZorPlatformAPI ZorGeoFactory : public ZorBaseUnknown, public ZorGeoFactoryProtected {
  ZorDeclareClass;

  ZorExtensions* GetExtensions() const override { return &_Extensions; }
  double GetResolution(int iKind = 0) const;               // kind 0 length (mm), 1 angle (radians)
  double GetModelSize() const { return _ModelSize; }       // coordinates lie in [-s, s]
  ZorGeoFactory* GetWorkFactory() { return this; }         // where operators create
  std::uint64_t GetIdentity() const { return _Identity; }  // tells factories apart, also between processes

  // Mode 0 removes the object alone, mode 1 also what only it used. What something else still uses stays alive for it.
  // Null, a stranger or an object that is already gone does no harm, as long as no new object has taken its address.
  void Remove(ZorIQelObject* iObject, int iMode);
  ZorIQelObject* FindObject(long iTag, int iType = 0) const;  // or null
  int Contains(const ZorIQelObject* iObject) const {
    return _Objects.Contains(iObject);
  }  // also asked about objects that are gone
  int GetNumberOfObjects() const { return _Objects.GetSize(); }

  ZorBody* CreateBody();

  ZorPoint* CreatePoint(const ZorMathPoint& iPoint);
  ZorPoint* CreatePoint(ZorCurve* iCurve, const ZorCrvParam& iParam);  // on an edge curve: a ZorPointOnEdgeCurve
  ZorPoint* CreatePoint(ZorSurface* iSurface, const ZorSurParam& iParam);
  ZorPoint* CreateMacroPoint(const ZorListPtr<ZorPoint>& iPoints);

  ZorLine* CreateLine(const ZorMathLine& iLine);                        // unbounded: limits beyond the model
  ZorLine* CreateLine(const ZorPoint* iFrom, const ZorPoint* iTo);      // limits from one to the other; parameters are lengths
  ZorCircle* CreateCircle(const ZorMathPlane& iPlane, double iRadius);  // centre at the plane's origin, a full turn
  // From the point on, turned about the axis (sense +1: right-handed) and moved along it. The curve's parameter is the angle,
  // from start to end; pitch and radius step are for a whole turn.
  ZorCurve* CreateHelix(const ZorMathLine& iAxis, const ZorMathPoint& iPoint, double iStartAngle, double iEndAngle, double iPitch,
                        int iSense, double iRadiusStep);
  // Interpolates the points at the given parameters (null: chord lengths from 0); keeps end tangents of a set that has them.
  ZorCurve* CreateCurve(const ZorMathSetOfPointsND* iPoints, const double* iParams);
  // Splines from their control points. With weights, one for each point in their order, they are rational.
  ZorNurbsCurve* CreateNurbsCurve(const ZorKnotVector& iKnots, const std::vector<ZorMathPoint>& iPoints,
                                  const std::vector<double>& iWeights = {});
  ZorNurbsSurface* CreateNurbsSurface(const ZorKnotVector& iKnotsU, const ZorKnotVector& iKnotsV,
                                      const ZorMathGridOfPoints& iPoints, const std::vector<double>& iWeights = {});
  // Straight in the parameter plane, at an even pace. The ends may lie outside the surface's limits.
  ZorPCurve* CreatePLine(ZorSurface* iSurface, const ZorSurParam& iFrom, const ZorSurParam& iTo);
  ZorEdgeCurve* CreateEdgeCurve(const ZorListVal<ZorEdgeCurveMember>& iMembers, double iTolerance);
  ZorPlane* CreatePlane(const ZorMathPlane& iPlane);
  ZorLaw* CreateLaw(const ZorListVal<ZorMathPoint2D>& iPairs);

  // Geometry around an object of the engine, of the kind that fits it (a line gives a ZorLine, a plane a ZorPlane ...).
  // Limits are in the engine's parameters.
  ZorCurve* CreateEngineCurve(const ZorEngineRef& iCurve, const ZorMathInterval& iLimits);
  ZorPCurve* CreateEnginePCurve(const ZorEngineRef& iPCurve, ZorSurface* iSurface, const ZorMathInterval& iLimits);
  ZorSurface* CreateEngineSurface(const ZorEngineRef& iSurface);

 private:
  friend class ZorIQelObject;
  friend ZorPlatformAPI ZorGeoFactory* ZorCreateQelContainer(double iResolution);
  friend ZorPlatformAPI void ZorCloseQelContainer(ZorGeoFactory* iFactory);
  friend ZorPlatformAPI const ZorTolerance& ZorGetTolerance(const ZorGeoFactory* iFactory);
  friend class ZorModelReader;
  explicit ZorGeoFactory(double iResolution);
  ~ZorGeoFactory() override;
  void Close();
  // Recorded objects come back under their recorded tags, which the reader has reserved and found free.
  void ReserveTags(std::uint32_t iHighest) { _Objects.ReserveTags(iHighest); }
  void ChangeTag(ZorIQelObject* iObject, std::uint32_t iTag);

  ZorObjectTable _Objects;
  std::uint64_t _Identity;
  double _ModelSize;
  ZorTolerance _Tolerance;
  mutable ZorExtensions _Extensions;
};

// Something an operator makes on its way and doesn't hand out: removed with mode 1 in its own factory. Never holds an input. It
// keeps a reference, so an object that was removed before, or whose factory was closed, isn't touched after its end.
template <class T>
class ZorTemporary {
 public:
  ZorTemporary(std::nullptr_t = nullptr) {}
  explicit ZorTemporary(T* iObject) : _Object(iObject) {
    if (_Object) _Object->AddRef();
  }
  ZorTemporary(ZorTemporary&& ioOther) noexcept : _Object(std::exchange(ioOther._Object, nullptr)) {}
  template <class U>
  requires(std::is_convertible_v<U*, T*>) ZorTemporary(ZorTemporary<U>&& ioOther) : ZorTemporary(ioOther.release()) {}
  ZorTemporary& operator=(ZorTemporary&& ioOther) noexcept {
    if (this != &ioOther) Drop(std::exchange(_Object, std::exchange(ioOther._Object, nullptr)));
    return *this;
  }
  ~ZorTemporary() { Drop(_Object); }

  void reset(T* iObject = nullptr) { *this = ZorTemporary(iObject); }
  // Handed out: the factory keeps it.
  T* release() {
    if (_Object) _Object->Release();
    return std::exchange(_Object, nullptr);
  }
  T* get() const { return _Object; }
  T* operator->() const { return _Object; }
  T& operator*() const { return *_Object; }
  explicit operator bool() const { return _Object != nullptr; }
  friend bool operator==(const ZorTemporary& iTemporary, const T* iObject) { return iTemporary._Object == iObject; }

 private:
  static void Drop(T* iObject) {
    if (!iObject) return;
    if (ZorGeoFactory* const factory = iObject->GetFactory()) factory->Remove(iObject, 1);
    iObject->Release();
  }
  T* _Object = nullptr;
};

ZorPlatformAPI ZorGeoFactory* ZorCreateQelContainer(double iResolution = 0.001);
// Frees all in it, also extensions that hold the factory.
ZorPlatformAPI void ZorCloseQelContainer(ZorGeoFactory* iFactory);
