/*
 * Declares an operator that picks bodies along a ray, and the result objects that describe what
 * was hit. A body enters as a placement, which joins a shared shape to its transformations and its
 * box in the scene, and a tree is kept over the placements. Aperture radius and depth level are
 * state of the operator, so they apply from one pick to the next until they are changed.
 */
#pragma once

#include "ZorPickOperator.h"
#include "ZorPickShape.h"

class ZorPickOperatorRecorder;

// Geometry and body are plain pointers that the getters copy out without taking a reference. The
// getters return S_OK even when the pointer is null.
class ZorRayIntersectionResult final : public ZorPickResult {
 public:
  ZorGeometry* Geometry = nullptr;
  double DistanceFromViewPoint = 0, DistanceFromRay = 0, OrthogonalityIndex = 0;
  ZorBody* OwningBody = nullptr;
  std::uint64_t PartId = 0;

  HRESULT GetGeometry(ZorGeometry*& oGeometry) const override { return Answer(Geometry, oGeometry); }
  HRESULT GetDistanceFromViewPoint(double& oDistance) const override { return Answer(DistanceFromViewPoint, oDistance); }
  HRESULT GetDistanceFromRay(double& oDistance) const override { return Answer(DistanceFromRay, oDistance); }
  HRESULT GetOrthogonalityIndex(double& oIndex) const override { return Answer(OrthogonalityIndex, oIndex); }
  HRESULT GetOwningBody(ZorBody*& oBody) const override { return Answer(OwningBody, oBody); }
  HRESULT GetPartId(std::uint64_t& oPartId) const override { return Answer(PartId, oPartId); }

 private:
  template <class T>
  static HRESULT Answer(const T& iValue, T& oValue) {
    oValue = iValue;
    return S_OK;
  }
};

// Every length is one of the scene, whatever the placements scale.
class ZorPickOperatorImpl final : public ZorPickOperator {
 public:
  // A recorder holds an operator of this class itself, so an inner one that recorded as well would
  // nest without end.
  ZorPickOperatorImpl(ZorSoftwareConfiguration& iConfiguration, bool iMayRecord);
  // Defined where Ray and ZorPickOperatorRecorder are complete types, as the unique pointers to
  // them require.
  ~ZorPickOperatorImpl() override;

  HRESULT AddBody(const ZorBody* iBody, const ZorMathTransformation* iPlacement, const ZorTessSettings* iSettings,
                  std::uint64_t iPartId) override;
  HRESULT AddBodyInstance(const ZorMathTransformation* iPlacement, std::uint64_t iPartId) override;
  int Pick(const ZorMathPoint& iViewPoint, const ZorMathVector& iViewDirection, int iUnused) override;
  HRESULT GetResultIterator(ZorPickResultIterator** oIterator) override;
  HRESULT SetMaxDepthLevel(std::int32_t iLevel) override;
  HRESULT SetApertureRadius(double iRadius) override;
  HRESULT GetMaxDepthLevel(std::int32_t* oLevel) const override;
  HRESULT GetApertureRadius(double* oRadius) const override;

  HRESULT Reserved5() override;
  HRESULT Reserved12() override { return Refuse(); }
  HRESULT Reserved13() override { return Refuse(); }
  HRESULT Reserved14() override { return Refuse(); }
  HRESULT Reserved15() override { return Refuse(); }
  HRESULT Reserved16() override { return Refuse(); }
  HRESULT Reserved17() override { return Refuse(); }
  HRESULT Reserved18() override { return Refuse(); }
  HRESULT Reserved19() override { return Refuse(); }
  HRESULT Reserved20() override { return Refuse(); }
  HRESULT Reserved21() override { return Refuse(); }
  HRESULT Reserved22() override { return Refuse(); }
  HRESULT Reserved23() override { return Refuse(); }
  HRESULT Reserved24() override { return Refuse(); }
  HRESULT Reserved25() override { return Refuse(); }
  HRESULT Reserved26() override { return Refuse(); }

 private:
  // The shape is shared, so several placements of one body can use the same one. ToScene and
  // ToBody describe the same placement in both directions and have to change together.
  struct Placement {
    std::shared_ptr<ZorPickShape> Shape;
    ZorMathTransformation ToScene, ToBody;
    // With a placement that scales by 2, a length of 3 in the body is 6 in the scene.
    double LeastScale;  // of a length, from the body to the scene
    std::uint64_t PartId;
    std::uint64_t ChangeMark = 0;  // of the body when the box was taken
    ZorMathBox Box = {};           // in the scene
  };
  // Place is a plain pointer: if it leads into _Placements, adding a placement can move the
  // vector's elements and leave it dangling.
  struct Hit {
    double Distance, FromRay, Orthogonality;
    Placement* Place;
    ZorPickShape::Cell* Cell;
  };
  class Ray;

  static HRESULT Refuse();
  HRESULT Place(std::shared_ptr<ZorPickShape> iShape, const ZorMathTransformation* iPlacement, std::uint64_t iPartId);
  void RefreshBoxes();
  void AddResults(std::vector<Hit>& ioHits);
  int AddResult(const ZorRayIntersectionResult& iResult);

  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  std::vector<Placement> _Placements;
  ZorRayBoxTree _Tree;  // of the placements
  // Starts false because no tree has been built, and has to be false again whenever a box or the
  // set of placements changes.
  bool _IsTreeCurrent = false;
  double _ApertureRadius = 0;
  std::int32_t _MaxDepthLevel = 1;
  std::unique_ptr<Ray> _Ray;  // the last one, kept for its memory
  std::vector<ZorRayIntersectionResult> _Results;
  std::unique_ptr<ZorPickOperatorRecorder> _Recorder;
  // Unlike _Recorder, this plain pointer releases nothing when the operator is destroyed.
  ZorGeoFactory* _RecorderFactory = nullptr;
};
