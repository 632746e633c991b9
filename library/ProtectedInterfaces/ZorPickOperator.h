#pragma once

#include <cstdint>

#include "ZorBrindleExport.h"
#include "math/ZorMathTransformation.h"
#include "mesh/ZorTessSettings.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

// One thing that a ray hit: a vertex, edge or face, a wire, shell or volume above it, or its body. It belongs to the operator.
class ZorBrindleAPI ZorPickResult {
 public:
  virtual HRESULT GetGeometry(ZorGeometry*& oGeometry) const = 0;
  virtual HRESULT GetDistanceFromViewPoint(double& oDistance) const = 0;  // along the ray
  virtual HRESULT GetDistanceFromRay(double& oDistance) const = 0;        // 0 for faces
  // 1 for vertices, the sine of the angle to an edge, the cosine of the angle to a face's normal.
  virtual HRESULT GetOrthogonalityIndex(double& oIndex) const = 0;
  virtual HRESULT GetOwningBody(ZorBody*& oBody) const = 0;
  virtual HRESULT GetPartId(std::uint64_t& oPartId) const = 0;
  virtual ~ZorPickResult() = default;
};

// Walks the results of the last pick, nearest first.
class ZorBrindleAPI ZorPickResultIterator {
 public:
  virtual void Begin() = 0;
  virtual ZorPickResultIterator& Increment() = 0;
  virtual bool Next() = 0;
  virtual bool IsDone() const = 0;
  virtual const ZorPickResult* GetCurrent() const = 0;  // null at the end
  virtual HRESULT Reserved() = 0;
  virtual ~ZorPickResultIterator() = default;
};

class ZorBrindleAPI ZorPickOperatorCallback {
 public:
  virtual HRESULT Reserved() = 0;
  virtual ~ZorPickOperatorCallback() = default;
};

// Tells what lies under a ray among placed bodies. It creates no geometry and raises nothing: every operation answers a code. One
// operator serves one thread.
class ZorBrindleAPI ZorPickOperator : public ZorQelVirtual {
 public:
  // Placement and settings are copied. E_FAIL for a body without extent.
  virtual HRESULT AddBody(const ZorBody* iBody, const ZorMathTransformation* iPlacement, const ZorTessSettings* iSettings,
                          std::uint64_t iPartId) = 0;
  // The last added body once more.
  virtual HRESULT AddBodyInstance(const ZorMathTransformation* iPlacement, std::uint64_t iPartId) = 0;
  virtual HRESULT Reserved5() = 0;
  // 0 also when nothing is hit; 1 when it fails, as it does without bodies. Results of the pick before are gone then. It also
  // fails when the ray comes near a face that can't be meshed; what it hits elsewhere is found all the same.
  virtual int Pick(const ZorMathPoint& iViewPoint, const ZorMathVector& iViewDirection, int iUnused = 0) = 0;
  // S_FALSE and null without results. The caller deletes the iterator.
  virtual HRESULT GetResultIterator(ZorPickResultIterator** oIterator) = 0;
  // 1 keeps the first layer of hits alone: those not farther than the nearest one and the aperture. 0 keeps all.
  virtual HRESULT SetMaxDepthLevel(std::int32_t iLevel) = 0;
  // How far from the ray vertices and edges are still hit.
  virtual HRESULT SetApertureRadius(double iRadius) = 0;
  virtual HRESULT GetMaxDepthLevel(std::int32_t* oLevel) const = 0;
  virtual HRESULT GetApertureRadius(double* oRadius) const = 0;
  virtual HRESULT Reserved12() = 0;
  virtual HRESULT Reserved13() = 0;
  virtual HRESULT Reserved14() = 0;
  virtual HRESULT Reserved15() = 0;
  virtual HRESULT Reserved16() = 0;
  virtual HRESULT Reserved17() = 0;
  virtual HRESULT Reserved18() = 0;
  virtual HRESULT Reserved19() = 0;
  virtual HRESULT Reserved20() = 0;
  virtual HRESULT Reserved21() = 0;
  virtual HRESULT Reserved22() = 0;
  virtual HRESULT Reserved23() = 0;
  virtual HRESULT Reserved24() = 0;
  virtual HRESULT Reserved25() = 0;
  virtual HRESULT Reserved26() = 0;

 protected:
  ZorPickOperator() = default;
};

ZorBrindleAPI ZorPickOperator* ZorCreatePickOperator(ZorSoftwareConfiguration& iConfiguration);
