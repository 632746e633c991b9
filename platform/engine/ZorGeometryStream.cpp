/*
 * Turns Open CASCADE curves and surfaces into a run of numbers and builds them again from it. Each
 * geometry is a kind number followed by its own data: a frame and sizes, knots and poles, or a few
 * values and then the basis geometry by recursion. Writing picks the kind by exact class;
 * TakeCurve and TakeSurface switch on the number, check what follows and call the engine's
 * constructor. Curves in space and in a parameter plane share templates through the traits Space
 * and ParameterPlane. Both directions must agree on the data of each kind, so a change on one side
 * needs its twin on the other.
 */
#include "engine/ZorGeometryStream.h"

#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_BezierCurve.hxx>
#include <Geom2d_Circle.hxx>
#include <Geom2d_Ellipse.hxx>
#include <Geom2d_Hyperbola.hxx>
#include <Geom2d_Line.hxx>
#include <Geom2d_OffsetCurve.hxx>
#include <Geom2d_Parabola.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetCurve.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Parabola.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Standard_Failure.hxx>
#include <cmath>
#include <cstring>
#include <numbers>
#include <numeric>

#include "system/ZorError.h"

// The first integer of each curve and surface. The numbers stand in files.
enum CurveKind { Line = 1, Circle, Ellipse, Hyperbola, Parabola, Bezier, BSpline, Trimmed, Offset, LastCurveKind = Offset };
// New kinds belong at the end, with LastSurfaceKind moved along, since a number inserted earlier
// would change the meaning of those already written. LastSurfaceKind bounds what TakeSurface
// accepts, and the default branch there takes the last kind, so that branch needs its own case
// once another kind follows.
enum SurfaceKind {
  Plane = 1,
  Cylinder,
  Cone,
  Sphere,
  Torus,
  BezierSurface,
  BSplineSurface,
  Revolution,
  Extrusion,
  OffsetSurface,
  TrimmedSurface,
  LastSurfaceKind = TrimmedSurface
};

// The outermost geometry has depth 0 and depths up to 8 are read, so eight wrappers around a plain
// curve pass and a ninth is refused. The bound keeps a record from driving the recursion until the
// stack runs out.
static constexpr int deepestNesting = 8;  // of offset, trimmed and swept geometry
// A Bezier direction has one pole more than its degree, so it may have 2 to 26 poles.
static constexpr int highestDegree = 25;  // the engine's own bound
static constexpr double largestSize = 1e100;

// Points, directions and frames travel as the numbers they hold: the engine's constructors would make directions unit again and
// change their last bits.
template <class T>
static void PutRaw(const T& iValue, ZorNumberWriter& ioNumbers) {
  // Copying bytes is defined only for trivially copyable types, and the size must be a whole
  // number of doubles or the array below would miss the tail. The values go out in the order in
  // which the class lays them out in memory, so reading relies on the same layout.
  static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % sizeof(double) == 0);
  double values[sizeof(T) / sizeof(double)];
  std::memcpy(values, &iValue, sizeof values);
  for (const double value : values) ioNumbers.Put(value);
}
template <class T>
static T TakeRaw(ZorNumberReader& ioNumbers) {
  // Mirrors PutRaw. The bytes overwrite a default-made object, so no constructor gets to normalise
  // a direction; in return nothing has checked the values yet, which is what TakeFrame adds.
  double values[sizeof(T) / sizeof(double)];
  for (double& value : values) value = ioNumbers.TakeReal();
  T result;
  std::memcpy(static_cast<void*>(&result), values, sizeof values);
  return result;
}

// Wide enough for the rounding that a stored direction carries, such as a length of 1 + 2e-16. The
// same number bounds the cosine between two axes and, in the test of gp_Ax2, an angle in radians.
static constexpr double unitTolerance = 1e-9;
// For plane directions, which offer XY(); the overload for gp_Dir below uses XYZ(). A NaN
// coordinate makes the comparison false, so it counts as not unit.
template <class Direction>
static bool IsUnit(const Direction& iDirection) {
  return std::abs(iDirection.XY().Modulus() - 1) < unitTolerance;
}
static bool IsUnit(const gp_Dir& iDirection) { return std::abs(iDirection.XYZ().Modulus() - 1) < unitTolerance; }
// The dot product of two unit vectors is the cosine of their angle, so it may be read as a
// deviation from the right angle only once both lengths have passed.
template <class Direction>
static bool AreOrthonormal(const Direction& iFirst, const Direction& iSecond) {
  return IsUnit(iFirst) && IsUnit(iSecond) && std::abs(iFirst.Dot(iSecond)) < unitTolerance;
}
static bool IsSound(const gp_Dir& iDirection) { return IsUnit(iDirection); }
static bool IsSound(const gp_Ax1& iAxis) { return IsUnit(iAxis.Direction()); }
static bool IsSound(const gp_Ax2d& iAxis) { return IsUnit(iAxis.Direction()); }
// Both hands are accepted: X = (1, 0) goes with Y = (0, 1) as well as with Y = (0, -1), as a
// gp_Ax22d may be mirrored.
static bool IsSound(const gp_Ax22d& iFrame) { return AreOrthonormal(iFrame.XDirection(), iFrame.YDirection()); }
// The three directions are compared pairwise and without regard to hand, because a gp_Ax3 may be
// left-handed.
static bool IsSound(const gp_Ax3& iFrame) {
  return AreOrthonormal(iFrame.XDirection(), iFrame.YDirection()) && AreOrthonormal(iFrame.XDirection(), iFrame.Direction()) &&
         AreOrthonormal(iFrame.YDirection(), iFrame.Direction());
}
// A gp_Ax2 is right-handed by definition: with X = (1, 0, 0) and Y = (0, 1, 0) the main direction
// must be (0, 0, 1), and (0, 0, -1) is refused. The orthonormality test has to come first, since
// parallel directions have no cross product to compare with.
static bool IsSound(const gp_Ax2& iFrame) {
  return AreOrthonormal(iFrame.XDirection(), iFrame.YDirection()) &&
         iFrame.XDirection().Crossed(iFrame.YDirection()).IsEqual(iFrame.Direction(), unitTolerance);
}
// Serves single directions and axes as well as full frames; the overload of IsSound for the type
// decides what is tested. Only directions are judged here, not the location.
template <class Frame>
static Frame TakeFrame(ZorNumberReader& ioNumbers) {
  const Frame frame = TakeRaw<Frame>(ioNumbers);
  if (!IsSound(frame)) ZorRefuseRecord("frame is not orthonormal");
  return frame;
}

// For radii and focal lengths. A negative value is outside the range, and the upper limit leaves
// room for squaring: 1e100 squared is 1e200, still within a double.
static double TakeSize(ZorNumberReader& ioNumbers) { return ioNumbers.TakeReal(0, largestSize); }

// The knots of one direction. How many poles there are follows from them, so it isn't recorded.
struct WrittenKnots {
  int Degree;
  bool IsPeriodic;
  TColStd_Array1OfReal Values;
  TColStd_Array1OfInteger Multiplicities;
  // Derived by TakeKnots, at least 2. It sizes the pole arrays, so it must be right before any
  // pole is read.
  int PoleCount;
};

static void PutKnots(int iDegree, bool iIsPeriodic, const TColStd_Array1OfReal& iKnots,
                     const TColStd_Array1OfInteger& iMultiplicities, ZorNumberWriter& ioNumbers) {
  ioNumbers.Put(iDegree);
  ioNumbers.Put(iIsPeriodic ? 1 : 0);
  ioNumbers.Put(iKnots.Length());
  for (const double knot : iKnots) ioNumbers.Put(knot);
  for (const int multiplicity : iMultiplicities) ioNumbers.Put(multiplicity);
}

// Applies the rules of the engine's B-splines to one direction before anything is built from it: a
// bounded degree, rising knots, bounded multiplicities and enough poles.
static WrittenKnots TakeKnots(ZorNumberReader& ioNumbers) {
  const int degree = ioNumbers.TakeInteger(1, highestDegree);
  const bool isPeriodic = ioNumbers.TakeInteger(0, 1) == 1;
  const int count = ioNumbers.TakeCount(2, 1, 1);
  // The arrays count from 1 as the engine's do, and the pole count stays 0 until the
  // multiplicities are summed.
  WrittenKnots knots{degree, isPeriodic, TColStd_Array1OfReal(1, count), TColStd_Array1OfInteger(1, count), 0};
  int sum = 0;
  for (int index = 1; index <= count; ++index) {
    const bool isEnd = index == 1 || index == count;
    knots.Values(index) = ioNumbers.TakeReal();
    // Neighbouring knots must differ by more than the spacing of doubles at that size, so equal
    // knots are refused; a repeated knot is expressed by its multiplicity. Written as a negation,
    // the test would refuse a NaN too.
    if (index > 1 && !(knots.Values(index) - knots.Values(index - 1) > Epsilon(std::abs(knots.Values(index - 1)))))
      ZorRefuseRecord("knots do not rise");
    // Only the ends of an open spline may reach degree + 1, which makes it start or end at a pole.
    // For degree 3 that allows 4 at the ends and 3 inside; on a periodic spline the limit is 3
    // everywhere.
    knots.Multiplicities(index) = ioNumbers.TakeInteger(1, isEnd && !isPeriodic ? degree + 1 : degree);
    // The builtin reports a sum that does not fit an int instead of wrapping it, so the pole count
    // below never comes from an overflowed value.
    if (__builtin_add_overflow(sum, knots.Multiplicities(index), &sum)) ZorRefuseRecord("too many poles");
  }
  // The first and last knot of a periodic spline are the same place on it, so their multiplicities
  // have to agree and are counted once below.
  if (isPeriodic && knots.Multiplicities(1) != knots.Multiplicities(count))
    ZorRefuseRecord("end knots of a periodic curve differ");
  // An open cubic with two knots of multiplicity 4 has 8 - 3 - 1 = 4 poles. A periodic spline of
  // degree 2 with four knots of multiplicity 2 has 8 - 2 = 6.
  knots.PoleCount = isPeriodic ? sum - knots.Multiplicities(count) : sum - degree - 1;
  // This also catches negative counts, before they size an array: degree 3 with two single knots
  // gives 2 - 3 - 1 = -2.
  if (knots.PoleCount < 2) ZorRefuseRecord("too few poles");
  return knots;
}

// The number of axes follows from the size of the type: three doubles in a gp_Pnt, two in a
// gp_Pnt2d. Points have no unit length to lose, so unlike frames they can be set through the
// class.
template <class Point>
static Point TakePole(ZorNumberReader& ioNumbers) {
  Point pole;
  for (int axis = 1; axis <= static_cast<int>(sizeof(Point) / sizeof(double)); ++axis)
    pole.SetCoord(axis, ioNumbers.TakeCoordinate());
  return pole;
}
// The engine needs weights above zero, since it divides by their blend. The lower limit keeps out
// zero and negative values and leaves tiny ones alone.
static double TakeWeight(ZorNumberReader& ioNumbers) { return ioNumbers.TakeReal(1e-100, largestSize); }

// Curves in space and in a parameter plane differ in their types alone.
struct Space {
  using Curve = Geom_Curve;
  using Line = Geom_Line;
  using Circle = Geom_Circle;
  using Ellipse = Geom_Ellipse;
  using Hyperbola = Geom_Hyperbola;
  using Parabola = Geom_Parabola;
  using Bezier = Geom_BezierCurve;
  using BSpline = Geom_BSplineCurve;
  using Trimmed = Geom_TrimmedCurve;
  using Offset = Geom_OffsetCurve;
  using Axis = gp_Ax1;
  using Frame = gp_Ax2;
  using Point = gp_Pnt;
  using Points = TColgp_Array1OfPnt;
};
// The member names must match those of Space, because the curve templates reach the types only
// through them. The one difference in data is the offset curve, which has no direction in the
// plane.
struct ParameterPlane {
  using Curve = Geom2d_Curve;
  using Line = Geom2d_Line;
  using Circle = Geom2d_Circle;
  using Ellipse = Geom2d_Ellipse;
  using Hyperbola = Geom2d_Hyperbola;
  using Parabola = Geom2d_Parabola;
  using Bezier = Geom2d_BezierCurve;
  using BSpline = Geom2d_BSplineCurve;
  using Trimmed = Geom2d_TrimmedCurve;
  using Offset = Geom2d_OffsetCurve;
  using Axis = gp_Ax2d;
  using Frame = gp_Ax22d;
  using Point = gp_Pnt2d;
  using Points = TColgp_Array1OfPnt2d;
};

// The geometry as that class, not one derived from it.
template <class T, class Base>
static const T* As(const Handle(Base) & iGeometry) {
  // A derived class might hold data that the record has no place for, so it yields null and the
  // writer ends in "not implemented". The handle must not be null; the writers test that first.
  return iGeometry->DynamicType() == STANDARD_TYPE(T) ? static_cast<const T*>(iGeometry.get()) : nullptr;
}

// The number of poles is not written here: for a Bezier curve the caller has put it before, for a
// B-spline it follows from the knots. Weights are left out when the curve is not rational.
template <class Kind, class Spline>
static void PutPoles(const Spline& iCurve, ZorNumberWriter& ioNumbers) {
  ioNumbers.Put(iCurve.IsRational() ? 1 : 0);
  for (int index = 1; index <= iCurve.NbPoles(); ++index) {
    PutRaw<typename Kind::Point>(iCurve.Pole(index), ioNumbers);
    if (iCurve.IsRational()) ioNumbers.Put(iCurve.Weight(index));
  }
}

template <class Kind>
static void WriteCurve(const Handle(typename Kind::Curve) & iCurve, ZorNumberWriter& ioNumbers) {
  // The recursion comes through here too, so a missing basis curve is caught like a missing outer
  // one.
  if (iCurve.IsNull()) ZorRaiseNotImplemented("record of a curve without geometry");
  if (const auto* const line = As<typename Kind::Line>(iCurve)) {
    ioNumbers.Put(Line);
    PutRaw<typename Kind::Axis>(line->Position(), ioNumbers);
  } else if (const auto* const circle = As<typename Kind::Circle>(iCurve)) {
    ioNumbers.Put(Circle);
    PutRaw<typename Kind::Frame>(circle->Position(), ioNumbers);
    ioNumbers.Put(circle->Radius());
  } else if (const auto* const ellipse = As<typename Kind::Ellipse>(iCurve)) {
    ioNumbers.Put(Ellipse);
    PutRaw<typename Kind::Frame>(ellipse->Position(), ioNumbers);
    ioNumbers.Put(ellipse->MajorRadius());
    ioNumbers.Put(ellipse->MinorRadius());
  } else if (const auto* const hyperbola = As<typename Kind::Hyperbola>(iCurve)) {
    ioNumbers.Put(Hyperbola);
    PutRaw<typename Kind::Frame>(hyperbola->Position(), ioNumbers);
    ioNumbers.Put(hyperbola->MajorRadius());
    ioNumbers.Put(hyperbola->MinorRadius());
  } else if (const auto* const parabola = As<typename Kind::Parabola>(iCurve)) {
    ioNumbers.Put(Parabola);
    PutRaw<typename Kind::Frame>(parabola->Position(), ioNumbers);
    ioNumbers.Put(parabola->Focal());
  } else if (const auto* const bezier = As<typename Kind::Bezier>(iCurve)) {
    ioNumbers.Put(Bezier);
    // A Bezier curve has no knots from which the reader could derive this count.
    ioNumbers.Put(bezier->NbPoles());
    PutPoles<Kind>(*bezier, ioNumbers);
  } else if (const auto* const spline = As<typename Kind::BSpline>(iCurve)) {
    ioNumbers.Put(BSpline);
    PutKnots(spline->Degree(), spline->IsPeriodic(), spline->Knots(), spline->Multiplicities(), ioNumbers);
    PutPoles<Kind>(*spline, ioNumbers);
  } else if (const auto* const trimmed = As<typename Kind::Trimmed>(iCurve)) {
    // The limits precede the basis curve, whose own record begins with its kind and may itself be
    // trimmed or offset.
    ioNumbers.Put(Trimmed);
    ioNumbers.Put(trimmed->FirstParameter());
    ioNumbers.Put(trimmed->LastParameter());
    WriteCurve<Kind>(trimmed->BasisCurve(), ioNumbers);
  } else if (const auto* const offset = As<typename Kind::Offset>(iCurve)) {
    ioNumbers.Put(Offset);
    ioNumbers.Put(offset->Offset());
    // In space the offset needs a direction to tell its side; in the plane the curve and the sign
    // of the distance suffice. TakeCurve makes the same distinction.
    if constexpr (std::is_same_v<Kind, Space>) PutRaw(offset->Direction(), ioNumbers);
    WriteCurve<Kind>(offset->BasisCurve(), ioNumbers);
  } else {
    ZorRaiseNotImplemented(iCurve->DynamicType()->Name());
  }
}

// Poles and, when they are rational, weights; then the curve from them.
template <class Kind, class Make>
static Handle(typename Kind::Curve) TakePoles(int iCount, ZorNumberReader& ioNumbers, const Make& iMake) {
  const bool isRational = ioNumbers.TakeInteger(0, 1) == 1;
  // Asks for all reals of the poles before the arrays are made. Four rational poles in space need
  // 4 * (3 + 1) = 16, in the plane 4 * (2 + 1) = 12. The cast comes before the product, so that it
  // is not formed as an int.
  ioNumbers.RequireReals(static_cast<std::size_t>(iCount) * (sizeof(typename Kind::Point) / sizeof(double) + isRational));
  typename Kind::Points poles(1, iCount);
  TColStd_Array1OfReal weights(1, iCount);
  for (int index = 1; index <= iCount; ++index) {
    poles(index) = TakePole<typename Kind::Point>(ioNumbers);
    // The 1 only fills the array: without the rational flag the callers choose the constructor
    // that takes no weights.
    weights(index) = isRational ? TakeWeight(ioNumbers) : 1;
  }
  return iMake(poles, weights, isRational);
}

// Reads one curve and, for trimmed and offset ones, its basis at iDepth + 1. Values are taken into
// locals wherever more than one is needed, because C++ leaves open the order in which function
// arguments are evaluated and the record has a fixed one.
template <class Kind>
static Handle(typename Kind::Curve) TakeCurve(ZorNumberReader& ioNumbers, int iDepth) {
  using Curve = Handle(typename Kind::Curve);
  using Frame = typename Kind::Frame;
  if (iDepth > deepestNesting) ZorRefuseRecord("geometry nested too deep");
  const int kind = ioNumbers.TakeInteger(1, LastCurveKind);
  switch (kind) {
    case Line:
      return new typename Kind::Line(TakeFrame<typename Kind::Axis>(ioNumbers));
    case Circle: {
      const Frame frame = TakeFrame<Frame>(ioNumbers);
      return new typename Kind::Circle(frame, TakeSize(ioNumbers));
    }
    case Ellipse:
    case Hyperbola: {
      const Frame frame = TakeFrame<Frame>(ioNumbers);
      const double major = TakeSize(ioNumbers), minor = TakeSize(ioNumbers);
      // A hyperbola may have either radius larger, so it leaves before the ellipse's rule: radii 3
      // and 5 make a hyperbola but are refused for an ellipse.
      if (kind == Hyperbola) return new typename Kind::Hyperbola(frame, major, minor);
      if (minor > major) ZorRefuseRecord("radii of an ellipse out of order");
      return new typename Kind::Ellipse(frame, major, minor);
    }
    case Parabola: {
      const Frame frame = TakeFrame<Frame>(ioNumbers);
      return new typename Kind::Parabola(frame, TakeSize(ioNumbers));
    }
    case Bezier:
      return TakePoles<Kind>(ioNumbers.TakeInteger(2, highestDegree + 1), ioNumbers,
                             [](const auto& poles, const auto& weights, bool isRational) -> Curve {
                               if (isRational) return new typename Kind::Bezier(poles, weights);
                               return new typename Kind::Bezier(poles);
                             });
    case BSpline: {
      const WrittenKnots knots = TakeKnots(ioNumbers);
      return TakePoles<Kind>(knots.PoleCount, ioNumbers, [&](const auto& poles, const auto& weights, bool isRational) -> Curve {
        if (isRational)
          return new typename Kind::BSpline(poles, weights, knots.Values, knots.Multiplicities, knots.Degree, knots.IsPeriodic);
        return new typename Kind::BSpline(poles, knots.Values, knots.Multiplicities, knots.Degree, knots.IsPeriodic);
      });
    }
    case Trimmed: {
      const double first = ioNumbers.TakeReal(), last = ioNumbers.TakeReal();
      // Equal limits are refused as well, since they would leave an empty curve.
      if (!(first < last)) ZorRefuseRecord("limits out of order");
      const Curve basis = TakeCurve<Kind>(ioNumbers, iDepth + 1);
      // The sense is forward because the limits rise. The last argument turns off the engine's
      // shifting of limits into the basic period: an arc from 7 to 8 on a circle stays there
      // instead of moving down by 2 pi.
      return new typename Kind::Trimmed(basis, first, last, Standard_True, Standard_False);
    }
    // TakeInteger has bounded the kind, so only Offset arrives here. Standard_True skips the
    // engine's continuity check of the basis, which may otherwise reject a curve with a kink.
    default: {
      const double distance = ioNumbers.TakeReal();
      if constexpr (std::is_same_v<Kind, Space>) {
        const gp_Dir direction = TakeFrame<gp_Dir>(ioNumbers);
        return new Geom_OffsetCurve(TakeCurve<Kind>(ioNumbers, iDepth + 1), distance, direction, Standard_True);
      } else {
        return new Geom2d_OffsetCurve(TakeCurve<Kind>(ioNumbers, iDepth + 1), distance, Standard_True);
      }
    }
  }
}

template <class Spline>
static void PutSurfacePoles(const Spline& iSurface, ZorNumberWriter& ioNumbers) {
  // One flag covers the whole net: if either direction is rational, every pole gets its weight.
  const bool isRational = iSurface.IsURational() || iSurface.IsVRational();
  ioNumbers.Put(isRational ? 1 : 0);
  for (int u = 1; u <= iSurface.NbUPoles(); ++u)
    for (int v = 1; v <= iSurface.NbVPoles(); ++v) {
      PutRaw(gp_Pnt(iSurface.Pole(u, v)), ioNumbers);
      if (isRational) ioNumbers.Put(iSurface.Weight(u, v));
    }
}

template <class Make>
static Handle(Geom_Surface) TakeSurfacePoles(int iCountU, int iCountV, ZorNumberReader& ioNumbers, const Make& iMake) {
  const bool isRational = ioNumbers.TakeInteger(0, 1) == 1;
  // A net of 4 by 5 poles needs 80 reals when rational and 60 otherwise. Both counts are widened
  // first, as the product of two large int counts could overflow.
  ioNumbers.RequireReals(static_cast<std::size_t>(iCountU) * static_cast<std::size_t>(iCountV) * (isRational ? 4 : 3));
  TColgp_Array2OfPnt poles(1, iCountU, 1, iCountV);
  TColStd_Array2OfReal weights(1, iCountU, 1, iCountV);
  // V runs fastest, as in PutSurfacePoles; swapping the loops would transpose the net.
  for (int u = 1; u <= iCountU; ++u)
    for (int v = 1; v <= iCountV; ++v) {
      poles(u, v) = TakePole<gp_Pnt>(ioNumbers);
      weights(u, v) = isRational ? TakeWeight(ioNumbers) : 1;
    }
  return iMake(poles, weights, isRational);
}

// The surface counterpart of TakeCurve. Swept surfaces hand iDepth + 1 to TakeCurve, so curves and
// surfaces draw on one common allowance of nesting.
static Handle(Geom_Surface) TakeSurface(ZorNumberReader& ioNumbers, int iDepth) {
  if (iDepth > deepestNesting) ZorRefuseRecord("geometry nested too deep");
  const int kind = ioNumbers.TakeInteger(1, LastSurfaceKind);
  switch (kind) {
    case Plane:
      return new Geom_Plane(TakeFrame<gp_Ax3>(ioNumbers));
    case Cylinder: {
      const gp_Ax3 frame = TakeFrame<gp_Ax3>(ioNumbers);
      return new Geom_CylindricalSurface(frame, TakeSize(ioNumbers));
    }
    case Cone: {
      const gp_Ax3 frame = TakeFrame<gp_Ax3>(ioNumbers);
      // The record has the radius before the angle while the constructor wants them the other way
      // round, so the radius is taken first. The angle is signed, as a cone may narrow along its
      // axis.
      const double radius = TakeSize(ioNumbers);
      return new Geom_ConicalSurface(frame, ioNumbers.TakeReal(-std::numbers::pi / 2, std::numbers::pi / 2), radius);
    }
    case Sphere: {
      const gp_Ax3 frame = TakeFrame<gp_Ax3>(ioNumbers);
      return new Geom_SphericalSurface(frame, TakeSize(ioNumbers));
    }
    case Torus: {
      const gp_Ax3 frame = TakeFrame<gp_Ax3>(ioNumbers);
      const double major = TakeSize(ioNumbers), minor = TakeSize(ioNumbers);
      return new Geom_ToroidalSurface(frame, major, minor);
    }
    case BezierSurface: {
      const int countU = ioNumbers.TakeInteger(2, highestDegree + 1), countV = ioNumbers.TakeInteger(2, highestDegree + 1);
      return TakeSurfacePoles(countU, countV, ioNumbers,
                              [](const auto& poles, const auto& weights, bool isRational) -> Handle(Geom_Surface) {
                                if (isRational) return new Geom_BezierSurface(poles, weights);
                                return new Geom_BezierSurface(poles);
                              });
    }
    case BSplineSurface: {
      // Declarators are evaluated from left to right, so U is read before V, as it is written.
      const WrittenKnots u = TakeKnots(ioNumbers), v = TakeKnots(ioNumbers);
      return TakeSurfacePoles(u.PoleCount, v.PoleCount, ioNumbers,
                              [&](const auto& poles, const auto& weights, bool isRational) -> Handle(Geom_Surface) {
                                if (isRational)
                                  return new Geom_BSplineSurface(poles, weights, u.Values, v.Values, u.Multiplicities,
                                                                 v.Multiplicities, u.Degree, v.Degree, u.IsPeriodic,
                                                                 v.IsPeriodic);
                                return new Geom_BSplineSurface(poles, u.Values, v.Values, u.Multiplicities, v.Multiplicities,
                                                               u.Degree, v.Degree, u.IsPeriodic, v.IsPeriodic);
                              });
    }
    case Revolution: {
      const gp_Ax1 axis = TakeFrame<gp_Ax1>(ioNumbers);
      return new Geom_SurfaceOfRevolution(TakeCurve<Space>(ioNumbers, iDepth + 1), axis);
    }
    case Extrusion: {
      const gp_Dir direction = TakeFrame<gp_Dir>(ioNumbers);
      return new Geom_SurfaceOfLinearExtrusion(TakeCurve<Space>(ioNumbers, iDepth + 1), direction);
    }
    case OffsetSurface: {
      const double distance = ioNumbers.TakeReal();
      return new Geom_OffsetSurface(TakeSurface(ioNumbers, iDepth + 1), distance, Standard_True);
    }
    default: {
      // The order is that of Bounds, which the writer uses: both limits of U, then both of V.
      const double lowU = ioNumbers.TakeReal(), highU = ioNumbers.TakeReal(), lowV = ioNumbers.TakeReal(),
                   highV = ioNumbers.TakeReal();
      if (!(lowU < highU && lowV < highV)) ZorRefuseRecord("limits out of order");
      return new Geom_RectangularTrimmedSurface(TakeSurface(ioNumbers, iDepth + 1), lowU, highU, lowV, highV);
    }
  }
}

void WriteGeometry(const Handle(Geom_Curve) & iCurve, ZorNumberWriter& ioNumbers) { WriteCurve<Space>(iCurve, ioNumbers); }
void WriteGeometry(const Handle(Geom2d_Curve) & iCurve, ZorNumberWriter& ioNumbers) {
  WriteCurve<ParameterPlane>(iCurve, ioNumbers);
}

void WriteGeometry(const Handle(Geom_Surface) & iSurface, ZorNumberWriter& ioNumbers) {
  if (iSurface.IsNull()) ZorRaiseNotImplemented("record of a surface without geometry");
  // The sizes go out in the order of the arguments, which must be the order in which TakeSurface
  // reads them: for a cone the radius and then the angle, for a torus the major radius and then
  // the minor.
  const auto putElementary = [&](SurfaceKind kind, const Geom_ElementarySurface& surface, auto... sizes) {
    ioNumbers.Put(kind);
    PutRaw(surface.Position(), ioNumbers);
    (ioNumbers.Put(sizes), ...);
  };
  if (const auto* const plane = As<Geom_Plane>(iSurface)) {
    putElementary(Plane, *plane);
  } else if (const auto* const cylinder = As<Geom_CylindricalSurface>(iSurface)) {
    putElementary(Cylinder, *cylinder, cylinder->Radius());
  } else if (const auto* const cone = As<Geom_ConicalSurface>(iSurface)) {
    putElementary(Cone, *cone, cone->RefRadius(), cone->SemiAngle());
  } else if (const auto* const sphere = As<Geom_SphericalSurface>(iSurface)) {
    putElementary(Sphere, *sphere, sphere->Radius());
  } else if (const auto* const torus = As<Geom_ToroidalSurface>(iSurface)) {
    putElementary(Torus, *torus, torus->MajorRadius(), torus->MinorRadius());
  } else if (const auto* const bezier = As<Geom_BezierSurface>(iSurface)) {
    ioNumbers.Put(BezierSurface);
    ioNumbers.Put(bezier->NbUPoles());
    ioNumbers.Put(bezier->NbVPoles());
    PutSurfacePoles(*bezier, ioNumbers);
  } else if (const auto* const spline = As<Geom_BSplineSurface>(iSurface)) {
    ioNumbers.Put(BSplineSurface);
    PutKnots(spline->UDegree(), spline->IsUPeriodic(), spline->UKnots(), spline->UMultiplicities(), ioNumbers);
    PutKnots(spline->VDegree(), spline->IsVPeriodic(), spline->VKnots(), spline->VMultiplicities(), ioNumbers);
    PutSurfacePoles(*spline, ioNumbers);
  } else if (const auto* const revolution = As<Geom_SurfaceOfRevolution>(iSurface)) {
    ioNumbers.Put(Revolution);
    PutRaw(revolution->Axis(), ioNumbers);
    // Overload resolution picks the writer for space curves here and the surface writer for the
    // basis of offset and trimmed surfaces.
    WriteGeometry(revolution->BasisCurve(), ioNumbers);
  } else if (const auto* const extrusion = As<Geom_SurfaceOfLinearExtrusion>(iSurface)) {
    ioNumbers.Put(Extrusion);
    PutRaw(extrusion->Direction(), ioNumbers);
    WriteGeometry(extrusion->BasisCurve(), ioNumbers);
  } else if (const auto* const offset = As<Geom_OffsetSurface>(iSurface)) {
    ioNumbers.Put(OffsetSurface);
    ioNumbers.Put(offset->Offset());
    WriteGeometry(offset->BasisSurface(), ioNumbers);
  } else if (const auto* const trimmed = As<Geom_RectangularTrimmedSurface>(iSurface)) {
    ioNumbers.Put(TrimmedSurface);
    double limits[4];
    trimmed->Bounds(limits[0], limits[1], limits[2], limits[3]);
    for (const double limit : limits) ioNumbers.Put(limit);
    WriteGeometry(trimmed->BasisSurface(), ioNumbers);
  } else {
    ZorRaiseNotImplemented(iSurface->DynamicType()->Name());
  }
}

// What the engine itself refuses is refused here too.
template <class Take>
static auto TakeGuarded(const Take& iTake) {
  // One guard around the outermost call covers the whole recursion, including constructors of
  // nested geometry. The engine's message becomes the reason for the refusal.
  try {
    return iTake();
  } catch (const Standard_Failure& failure) {
    ZorRefuseRecord(failure.GetMessageString());
  }
}

Handle(Geom_Curve) ReadCurve(ZorNumberReader& ioNumbers) {
  return TakeGuarded([&] { return TakeCurve<Space>(ioNumbers, 0); });
}
Handle(Geom2d_Curve) ReadPCurve(ZorNumberReader& ioNumbers) {
  return TakeGuarded([&] { return TakeCurve<ParameterPlane>(ioNumbers, 0); });
}
Handle(Geom_Surface) ReadSurface(ZorNumberReader& ioNumbers) {
  return TakeGuarded([&] { return TakeSurface(ioNumbers, 0); });
}
