/*
 * Hands out objects that measure from a point to a triangle mesh, made by a creator that callers
 * can replace. New asks the registered creator for an object, prepares its accelerator from the
 * mesh and passes it on if that worked. A default creator is registered while the program's
 * statics are set up.
 */
#include "ZorDistancePolyPointMeshDistance.h"

#include <memory>

// Constant initialization puts the null here before any dynamic initializer runs, so it can't wipe
// out the default creator registered below. The creator isn't owned and must live as long as it is
// registered.
static constinit const ZorDistancePolyPointMeshDistanceCreator* registeredCreator = nullptr;

namespace {

class ZorDistancePolyPointMeshDistanceImpl final : public ZorDistancePolyPointMeshDistance {
 public:
  HRESULT Compute(double iTolerance, double iTouchingLength, const ZorMathPoint& iPoint) override {
    return ZorPolyPointMeshDistance(iTolerance, iTouchingLength).Run(iPoint, _Accelerator.get(), _Result);
  }
  // Works without the accelerator, but overwrites the same _Result as Compute.
  HRESULT ComputeOnMesh(double iTolerance, double iTouchingLength, const ZorMathPoint& iPoint, ZorIPolyMesh* iMesh,
                        ZorIPolyMeshTriangleIterator* ioTriangles) override {
    return ZorPolyPointMeshDistance(iTolerance, iTouchingLength).Run(iPoint, iMesh, ioTriangles, _Result);
  }
  int GetTriangle() const override { return _Result.Triangle; }
  const ZorPolyTriangleFoot& GetResult() const override { return _Result; }
  bool Initialize(ZorIPolyMesh* iMesh, ZorIPolyMeshTriangleIterator* iTriangles) override {
    _Accelerator.reset(ZorPolyPointMeshDistanceAccelerator::New(iMesh, iTriangles));
    return _Accelerator != nullptr;
  }

 private:
  ZorPolyFoot _Result;
  std::unique_ptr<ZorPolyPointMeshDistanceAccelerator> _Accelerator;
};

}  // namespace

ZorDistancePolyPointMeshDistance* ZorDistancePolyPointMeshDistanceCreator::Create() const {
  return new ZorDistancePolyPointMeshDistanceImpl;
}

// The caller owns the answer. It is null without a creator, or when the creator or Initialize
// fails; a half-prepared object is then deleted by the unique_ptr.
ZorDistancePolyPointMeshDistance* ZorDistancePolyPointMeshDistance::New(ZorIPolyMesh* iMesh,
                                                                        ZorIPolyMeshTriangleIterator* iTriangles) {
  if (!registeredCreator) return nullptr;
  std::unique_ptr<ZorDistancePolyPointMeshDistance> distance(registeredCreator->Create());
  return distance && distance->Initialize(iMesh, iTriangles) ? distance.release() : nullptr;
}

void ZorDistancePolyPointMeshDistance::SetCreator(const ZorDistancePolyPointMeshDistanceCreator* iCreator) {
  registeredCreator = iCreator;
}
const ZorDistancePolyPointMeshDistanceCreator* ZorDistancePolyPointMeshDistance::GetCreator() { return registeredCreator; }

// The creator that callers get unless they set their own.
[[maybe_unused]] static const bool hasCreator = [] {
  static ZorDistancePolyPointMeshDistanceCreator creator;
  ZorDistancePolyPointMeshDistance::SetCreator(&creator);
  return true;
}();
