/*
 * Puts one face on a spline surface described by a grid of control points and two knot vectors.
 * The operator copies the grid and knots when it is created; Run first checks face, grid and
 * borders, and changes the model only after that. The face's present spline is redefined in place
 * if nothing else uses it, otherwise a new spline takes its place. Run answers with a number, and
 * GetNupbsSurface then gives the surface that the face ended up on, or null if no run got that
 * far.
 */
#include "ZorTopGridToNupbsSurOperator.h"

#include "ZorSingleFace.h"
#include "build/ZorFaceOnSurface.h"
#include "topology/ZorOperatorDoor.h"

namespace {

class ZorTopGridToNupbsSurOperatorImpl final : public ZorTopGridToNupbsSurOperator {
 public:
  ZorTopGridToNupbsSurOperatorImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorFace* iFace,
                                   const ZorMathGridOfPoints& iGrid, const ZorKnotVector* iKnotsU, const ZorKnotVector* iKnotsV)
      : ZorTopGridToNupbsSurOperator(iFactory, iTopData), _Face(iFace), _Grid(iGrid) {
    // A missing vector leaves the default one in place, which DoesGridFit has to judge when Run is
    // called.
    if (iKnotsU) _KnotsU = *iKnotsU;
    if (iKnotsV) _KnotsV = *iKnotsV;
  }
  int Run() override;
  int RunOperator() override { return Run(); }
  using ZorTopOperator::GetResult;
  // The face is changed where it stands, so there is no new body to hand out.
  ZorBody* GetResult() override { return nullptr; }
  int GetNupbsSurface(ZorSurface*& oSurface) override {
    oSurface = _Surface;
    return 0;
  }

 private:
  // Callers get these as plain numbers. NoPlainSpline is 3 here but 2 in the operator for the
  // opposite way.
  enum Code { Done = 0, WrongFace = 1, WrongGrid = 2, NoPlainSpline = 3, NoSurface = 10 };

  // Each direction needs as many grid points as its knots call for: a cubic with 10 knots, repeats
  // counted, has 6 control points, so the grid must have 6 there.
  bool DoesGridFit() const {
    return _KnotsU.IsValid() && _KnotsV.IsValid() && _KnotsU.GetNumberOfControlPoints() == _Grid.GetNumberU() &&
           _KnotsV.GetNumberOfControlPoints() == _Grid.GetNumberV();
  }
  bool IsGridWithinModel() const {
    for (int u = 0; u < _Grid.GetNumberU(); u++)
      for (int v = 0; v < _Grid.GetNumberV(); v++)
        if (!ZorIsWithinModel(GetFactory(), _Grid.GetPoint(u, v))) return false;
    return true;
  }
  // Beyond the knots the surface has no shape.
  bool DoBordersFit() const {
    const auto isWithin = [&](const ZorKnotVector& knots, double low, double high) {
      // The slack grows with the size of the parameters: limits 0 to 1 allow 2e-9, limits 0 to
      // 1000 about 1e-6.
      const double slack = 1e-9 * (1 + std::abs(low) + std::abs(high));
      return knots.GetKnots().front() <= low + slack && high - slack <= knots.GetKnots().back();
    };
    double lowU, highU, lowV, highV;
    _Face->GetLimits()->GetExtremities(lowU, highU, lowV, highV);
    return isWithin(_KnotsU, lowU, highU) && isWithin(_KnotsV, lowV, highV);
  }

  // Nothing else is built on the surface than the face and its border.
  bool IsOnlyOneOn(const ZorSurface* iSurface) const {
    // The face itself is the first use, and each border curve or point on the surface adds one.
    // Four edges with one such curve each make 5; if the surface counts 6 uses, something else
    // holds it and would be bent along by a change in place.
    int uses = 1;
    for (const ZorCell* edge : _Face->GetBoundary(1))
      for (const ZorEdgeCurveMember& member : static_cast<const ZorEdge*>(edge)->GetEdgeCurve()->GetMembers())
        if (const auto* const along = dynamic_cast<const ZorPCurve*>(member.Curve)) uses += along->GetSurface() == iSurface;
    for (const ZorCell* vertex : _Face->GetBoundary(0))
      for (const ZorPoint* point : static_cast<const ZorVertex*>(vertex)->GetPoint()->GetPoints())
        if (const auto* const there = dynamic_cast<const ZorPointOnSurface*>(point)) uses += there->GetSurface() == iSurface;
    return iSurface->GetNumberOfUses() == uses;
  }

  ZorHandle<ZorFace> _Face;  // null when it was refused
  ZorMathGridOfPoints _Grid;
  ZorKnotVector _KnotsU, _KnotsV;
  ZorNurbsSurface* _Surface = nullptr;
};

// The order of the checks matters: DoBordersFit reads the first and last knot, so the vectors must
// have passed DoesGridFit, and it asks for the limits of a face that is known to have a surface.
int ZorTopGridToNupbsSurOperatorImpl::Run() {
  if (!_Face || !ZorHasOwnBorder(_Face)) return WrongFace;
  if (!DoesGridFit() || !IsGridWithinModel()) return WrongGrid;
  if (!_Face->GetSurface()) return NoSurface;
  ZorNurbsSurface* const present = ZorGetPlainSpline(_Face);
  if (!present) return NoPlainSpline;
  if (!DoBordersFit()) return WrongGrid;
  // Whatever can fail does so before the face changes.
  const ZorTemporary<ZorNurbsSurface> made(GetFactory()->CreateNurbsSurface(_KnotsU, _KnotsV, _Grid));
  _Surface = IsOnlyOneOn(present) ? present : made.get();
  if (_Surface == present) present->Redefine(_KnotsU, _KnotsV, _Grid);
  ZorPutOnSurface(_Face, _Surface);
  return Done;
}

}  // namespace

ZorTopGridToNupbsSurOperator* ZorCreateTopGridToNupbsSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                                 ZorCell* iFace, const ZorMathGridOfPoints& iGrid,
                                                                 const ZorKnotVector* const& iKnotsU,
                                                                 const ZorKnotVector* const& iKnotsV) {
  // Only a missing factory is refused here. A face that doesn't suit is kept as null and shows up
  // as WrongFace when Run is called.
  if (!iFactory) return nullptr;
  return new ZorTopGridToNupbsSurOperatorImpl(iFactory, iTopData, ZorGetSingleFace(iBody, iFace), iGrid, iKnotsU, iKnotsV);
}
