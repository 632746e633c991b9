/*
 * Reads the control points and knots of the spline under a face, without changing the face. Run
 * looks up the spline and keeps a pointer to it, and the getters answer from that pointer, so they
 * have something to give only after a Run that returned 0.
 */
#include "ZorTopNupbsSurToGridOperator.h"

#include "ZorSingleFace.h"

namespace {

class ZorTopNupbsSurToGridOperatorImpl final : public ZorTopNupbsSurToGridOperator {
 public:
  ZorTopNupbsSurToGridOperatorImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorFace* iFace)
      : ZorTopNupbsSurToGridOperator(iFactory, iTopData), _Face(const_cast<ZorFace*>(iFace)) {}
  int Run() override {
    if (!_Face) return WrongFace;
    if (!_Face->GetSurface()) return NoSurface;
    _Surface = ZorGetPlainSpline(_Face);  // a spline is its own best fit
    return _Surface ? Done : NoPlainSpline;
  }
  int RunOperator() override { return Run(); }
  using ZorTopOperator::GetResult;
  ZorBody* GetResult() override { return nullptr; }

  int GetGridOfPoints(ZorMathGridOfPoints& oGrid) override {
    if (_Surface) oGrid = _Surface->GetControlPoints();
    return 0;
  }
  // Hands out addresses, not copies, so they are good only as long as the surface keeps these
  // vectors. Without a spline both are null and the answer is 1.
  int GetKnotVectors(const ZorKnotVector*& oKnotsU, const ZorKnotVector*& oKnotsV) override {
    oKnotsU = _Surface ? &_Surface->GetKnotsU() : nullptr;
    oKnotsV = _Surface ? &_Surface->GetKnotsV() : nullptr;
    return _Surface ? 0 : 1;
  }
  int GetNupbsSurface(ZorSurface*& oSurface) override {
    oSurface = _Surface;
    return 0;
  }

 private:
  enum Code { Done = 0, WrongFace = 1, NoPlainSpline = 2, NoSurface = 10 };

  ZorHandle<ZorFace> _Face;  // null when it was refused
  ZorNurbsSurface* _Surface = nullptr;
};

}  // namespace

ZorTopNupbsSurToGridOperator* ZorCreateTopNupbsSurToGridOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                                 ZorCell* iFace) {
  return iFactory ? new ZorTopNupbsSurToGridOperatorImpl(iFactory, iTopData, ZorGetSingleFace(iBody, iFace)) : nullptr;
}
