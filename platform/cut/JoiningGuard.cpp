/*
 * Replaces the parameter curves of a shape's edges by ones that count how often they are copied,
 * and raises a failure once a shared allowance is used up. The constructor swaps them in and
 * remembers what was there; the destructor lifts the limit and swaps back. The counter is shared
 * because the engine may keep counted curves, or copies of them, for longer than the guard lives.
 */
#include "cut/JoiningGuard.h"

#include <BRep_ListIteratorOfListOfCurveRepresentation.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_BezierCurve.hxx>
#include <Geom2d_Circle.hxx>
#include <Geom2d_Ellipse.hxx>
#include <Geom2d_Line.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <Geom_Plane.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <exception>
#include <limits>

namespace {

// Marks a counter whose guard is gone: curves that still hold it copy freely, without counting
// down.
constexpr long Unlimited = std::numeric_limits<long>::max();

// The search copies the curves that it meets, each time. For the engine this is the class that it derives from.
template <class Curve>
class CountedCurve : public Curve {
 public:
  CountedCurve(const Curve& iFresh, const std::shared_ptr<long>& iCopiesLeft) : Curve(iFresh), _CopiesLeft(iCopiesLeft) {}
  Handle(Geom2d_Geometry) Copy() const override {
    // With 12 edges the allowance is 10000 + 1200 = 11200: that many copies pass, and the next one
    // throws.
    if (*_CopiesLeft != Unlimited && --*_CopiesLeft < 0) throw Standard_Failure("a border without an end");
    return Make(*this, _CopiesLeft);
  }
  // What curves own is shared by plain copies.
  static Handle(Geom2d_Curve) Make(const Curve& iCurve, const std::shared_ptr<long>& iCopiesLeft) {
    // The qualified call gets round the override, so making a counted curve neither uses up the
    // allowance nor calls itself.
    return new CountedCurve(*Handle(Curve)::DownCast(iCurve.Curve::Copy()), iCopiesLeft);
  }

 private:
  std::shared_ptr<long> _CopiesLeft;
};

template <class... Curves>
Handle(Geom2d_Curve) MakeCounted(const Handle(Geom2d_Curve) & iCurve, const std::shared_ptr<long>& iCopiesLeft) {
  // A curve of none of the listed types stays the same object and isn't counted.
  Handle(Geom2d_Curve) counted = iCurve;
  const auto tryType = [&]<class Curve>(const Curve* curve) {
    if (curve) counted = CountedCurve<Curve>::Make(*curve, iCopiesLeft);
  };
  (tryType(dynamic_cast<const Curves*>(iCurve.get())), ...);
  return counted;
}

}  // namespace

JoiningGuard::JoiningGuard(const TopoDS_Shape& ioShape) : _Exceptions(std::uncaught_exceptions()) {
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(ioShape, TopAbs_EDGE, edges);
  _CopiesLeft = std::make_shared<long>(10000 + 100L * edges.Extent());  // many times what a search needs
  const auto countWhole = [this](const Handle(Geom2d_Curve) & curve) {
    return MakeCounted<Geom2d_Line, Geom2d_Circle, Geom2d_Ellipse, Geom2d_BSplineCurve, Geom2d_BezierCurve>(curve, _CopiesLeft);
  };
  // Of a trimmed curve the search copies the basis alone, which may still be one that another guard has counted.
  const auto count = [&](const Handle(Geom2d_Curve) & curve) -> Handle(Geom2d_Curve) {
    const auto trimmed = Handle(Geom2d_TrimmedCurve)::DownCast(curve);
    if (trimmed.IsNull()) return countWhole(curve);
    return new Geom2d_TrimmedCurve(countWhole(trimmed->BasisCurve()), trimmed->FirstParameter(), trimmed->LastParameter(), true,
                                   false);
  };
  for (int k = 1; k <= edges.Extent(); k++) {
    const auto cell = Handle(BRep_TEdge)::DownCast(edges(k).TShape());
    // The list is copied before the joining can take entries out of it. Its handles still lead to
    // the same representations, whose curves are changed below.
    _Edges.push_back({cell, cell->Curves()});
    for (const Handle(BRep_CurveRepresentation) & place : cell->ChangeCurves()) {
      if (!place->IsCurveOnSurface() || place->Surface()->IsKind(STANDARD_TYPE(Geom_Plane))) continue;
      Replaced replaced{place, {place->PCurve(), nullptr}, {count(place->PCurve()), nullptr}};
      place->PCurve(replaced.Counted[0]);
      if (place->IsCurveOnClosedSurface()) {
        replaced.Old[1] = place->PCurve2();
        replaced.Counted[1] = count(replaced.Old[1]);
        place->PCurve2(replaced.Counted[1]);
      }
      _Replaced.push_back(replaced);
    }
  }
}

// Edges that have stayed get their own curves back.
JoiningGuard::~JoiningGuard() {
  *_CopiesLeft = Unlimited;
  // More exceptions on their way than at the start mean that one is ending this guard's scope,
  // even if it was made during another's unwinding.
  if (std::uncaught_exceptions() > _Exceptions)
    for (const Edge& edge : _Edges) edge.Cell->ChangeCurves() = edge.Curves;
  // A curve that was set in the meantime is no longer the counted one, and stays.
  for (const Replaced& one : _Replaced) {
    if (one.Place->PCurve() == one.Counted[0]) one.Place->PCurve(one.Old[0]);
    if (one.Counted[1] && one.Place->PCurve2() == one.Counted[1]) one.Place->PCurve2(one.Old[1]);
  }
}
