/*
 * Builds faces and volumes, ties their loops and shells to them, and computes a face's limits,
 * normal, area and box. The border does most of the work: ZorGetBorderCurves lists its curves on
 * the surface in loop direction, ZorGetBorderLimits boxes each one and GetLimits joins the boxes,
 * while GetArea integrates along them on planes and cylinders. Changes of surface, inner vertices
 * or shell order end in Touch. The destructors clear the back pointers of loops, shells and inner
 * vertices, which may outlive their owner.
 */
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <algorithm>
#include <math.hxx>
#include <math_Vector.hxx>
#include <optional>

#include "engine/ZorEngineAccess.h"
#include "topology/ZorBody.h"
#include "topology/ZorDomain.h"
#include "topology/ZorFaceBorder.h"

ZorImplementClass(ZorFace, 1, ZorCell, "QelGeom");
ZorImplementClass(ZorVolume, 1, ZorCell, "QelGeom");

ZorFace::ZorFace(ZorGeoFactory* iFactory, ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops)
    : ZorCell(iFactory), _Surface(iSurface), _Orientation(iOrientation) {
  for (ZorDomain* loop : iLoops) {
    _Loops.emplace_back(loop);
    loop->_Owner = this;
  }
}

// Edges that live on beside other faces keep no curve on this one's surface: a solid whose results come and go would grow. A wire
// that was made of its border may still need it.
static void ForgetSurfaceCurves(const ZorFace& iFace) {
  const ZorSurface* const surface = iFace.GetSurface();
  for (const ZorUse<ZorDomain>& loop : iFace.OwnDomains()) {
    // Someone besides the face uses this loop, which may live on and need its curves.
    if (loop->GetNumberOfUses() > 1) continue;
    for (const ZorDomain::Entry& entry : loop->GetEntries()) {
      const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
      const auto isElsewhere = [&](const ZorDomain* iHolder) {
        const auto* const face = dynamic_cast<const ZorFace*>(iHolder->GetOwner());
        // A holder without a face, such as a wire, stands in the way only when its tag is not
        // below the face's: it may then have been made of this border.
        if (!face) return iHolder->GetPersistentTag() < iFace.GetPersistentTag();
        return face == &iFace || face->GetSurface() != surface;
      };
      const std::span<ZorDomain* const> holders = edge->GetHolders();
      // Curves go only if another loop holds the edge too, no other edge shares the edge curve,
      // and no other face on the same surface needs them.
      if (holders.size() > 1 && edge->GetEdgeCurve()->GetNumberOfEdges() == 1 && std::ranges::all_of(holders, isElsewhere))
        edge->GetEdgeCurve()->RemovePCurves(surface);
    }
  }
}

ZorFace::~ZorFace() {
  // This has to come before the owners are cleared: it recognises the face's own loops by their
  // owner.
  ForgetSurfaceCurves(*this);
  for (const ZorUse<ZorDomain>& loop : _Loops) loop->_Owner = nullptr;
  for (const ZorUse<ZorVertex>& vertex : _InnerVertices) vertex->_Faces.Remove(this);
}

ZorSurface* ZorFace::GetSurface(short* oOrientation) const {
  if (oOrientation) *oOrientation = _Orientation;
  return _Surface;
}
void ZorFace::SetSurface(ZorSurface* iSurface, short iOrientation) {
  _Surface = iSurface;
  _Orientation = iOrientation;
  Touch();
}
void ZorFace::AddInnerVertex(ZorVertex* iVertex) {
  // A vertex is listed once; adding it again changes nothing and touches nothing.
  if (std::ranges::find(_InnerVertices, iVertex, &ZorUse<ZorVertex>::Get) != _InnerVertices.end()) return;
  _InnerVertices.emplace_back(iVertex);
  iVertex->_Faces.Add(this);
  Touch();
}
void ZorFace::RemoveInnerVertex(ZorVertex* iVertex) {
  const auto found = std::ranges::find(_InnerVertices, iVertex, &ZorUse<ZorVertex>::Get);
  if (found == _InnerVertices.end()) return;
  // Before the erase, which gives up the face's use of the vertex and may be the last to hold it.
  iVertex->_Faces.Remove(this);
  _InnerVertices.erase(found);
  Touch();
}
void ZorFace::TouchHolders() {
  // The limits are derived from the border, so they can't outlast a change to it.
  _Limits.Forget();
  ZorCell::TouchHolders();
}

std::vector<ZorBorderCurve> ZorGetBorderCurves(const ZorFace& iFace) {
  std::vector<ZorBorderCurve> border;
  int loopNumber = 0;
  for (const ZorUse<ZorDomain>& loop : iFace.OwnDomains()) {
    for (const ZorDomain::Entry& entry : loop->GetEntries()) {
      const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
      const ZorPCurve* const curve = edge->GetPCurve(&iFace, entry.Orientation);
      // An edge without a curve on the surface is left out, so the list may be shorter than the
      // loops' entries. AreaWithinBorder compares the counts for that reason.
      if (!curve) continue;
      double from = edge->GetEdgeCurve()->Convert(edge->GetStartParam(), curve).GetValue();
      double to = edge->GetEdgeCurve()->Convert(edge->GetEndParam(), curve).GetValue();
      // From and To follow the loop, not the curve: an edge from 2 to 5 that the loop runs
      // backwards gives 5 and 2.
      if (entry.Orientation == -1) std::swap(from, to);
      border.push_back({curve, from, to, loopNumber});
    }
    loopNumber++;
  }
  return border;
}

// Smooth stretches on which the curve may turn back along an axis. A spline goes on there as its control points do, so most of
// its stretches need no look.
static std::vector<ZorMathInterval> FindTurningStretches(const ZorPCurve* iCurve, const Geom2dAdaptor_Curve& iPart) {
  std::vector<ZorMathInterval> stretches;
  const auto spline = Handle(Geom2d_BSplineCurve)::DownCast(EnginePCurveOf(iCurve));
  // The test by control points below doesn't hold with weights and doesn't handle poles that wrap
  // around. Such curves, and those that are no splines, hand back all their smooth stretches.
  if (spline.IsNull() || spline->IsPeriodic() || spline->IsRational()) {
    TColStd_Array1OfReal ends(1, iPart.NbIntervals(GeomAbs_C3) + 1);
    iPart.Intervals(ends, GeomAbs_C3);
    for (int end = 1; end < ends.Upper(); end++) stretches.push_back({ends(end), ends(end + 1)});
    return stretches;
  }
  const TColgp_Array1OfPnt2d& poles = spline->Poles();
  const TColStd_Array1OfReal& knots = spline->KnotSequence();
  const int degree = spline->Degree(), last = poles.Upper();
  // The stretch from knot number span to the next is shaped by the poles span - degree to span.
  // With degree 3 and 7 poles the spans are 4 to 7, and span 5 hangs on poles 2 to 5.
  for (int span = degree + 1; span <= last; span++) {
    const ZorMathInterval stretch{std::max(knots(span), iPart.FirstParameter()),
                                  std::min(knots(span + 1), iPart.LastParameter())};
    // Repeated knots and stretches outside the trimmed part come out empty.
    if (!(stretch.Low < stretch.High)) continue;
    bool mayTurn = false;
    for (const int axis : {1, 2}) {
      bool rises = false, falls = false;
      // One more on both sides: it may turn where two stretches meet.
      for (int pole = std::max(span - degree - 1, 1); pole <= std::min(span, last - 1); pole++) {
        const double step = poles(pole + 1).Coord(axis) - poles(pole).Coord(axis);
        rises = rises || step > Precision::PConfusion();
        falls = falls || step < -Precision::PConfusion();
      }
      // The speed is a mix of these steps with weights that are never negative. If none goes
      // against the others, it can't change its sign on this axis.
      mayTurn = mayTurn || (rises && falls);
    }
    if (mayTurn) stretches.push_back(stretch);
  }
  return stretches;
}

// Besides its ends a curve reaches farthest where it turns back: where its speed along an axis changes its sign.
static void AddTurningPoints(const ZorBorderCurve& iPiece, ZorSurLimits& ioLimits) {
  const Geom2dAdaptor_Curve curve(EnginePCurveOf(iPiece.Curve), std::min(iPiece.From, iPiece.To),
                                  std::max(iPiece.From, iPiece.To));
  const ZorSurface* const surface = iPiece.Curve->GetSurface();
  struct Sample {
    double Value;
    gp_Pnt2d Place;
    gp_Vec2d Speed;
  };
  const auto eval = [&](double value) {
    Sample sample{value, {}, {}};
    curve.D1(value, sample.Place, sample.Speed);
    return sample;
  };
  const auto add = [&](const gp_Pnt2d& place) {
    // The engine's parameters become the surface's own by its scales.
    ioLimits.AddInside({place.X() * surface->GetScaleU(), place.Y() * surface->GetScaleV()});
  };
  const auto addTurn = [&](int axis, Sample low, Sample high) {
    // No change of sign between the two samples, so no turn to look for on this axis.
    if ((low.Speed.Coord(axis) < 0) == (high.Speed.Coord(axis) < 0)) return;
    constexpr int halvings = 40;
    for (int i = 0; i < halvings && low.Value < high.Value; i++) {
      // Near the straight line between the speeds, but never farther than the middle from either end for long.
      const double from = low.Speed.Coord(axis), to = high.Speed.Coord(axis);
      // Speeds of -1 and 3 put the guess at -1 / (-1 - 3) = 0.25 of the way. Each third step takes
      // the middle instead, so the interval shrinks even where the guess sticks to one end.
      const double share = i % 3 == 2 || to == from ? 0.5 : std::clamp(from / (from - to), 0.001, 0.999);
      const Sample middle = eval(low.Value + share * (high.Value - low.Value));
      // Speed times width bounds roughly what is still to gain; below the engine's tolerance the
      // point is good enough. Otherwise the middle replaces the end whose sign it shares, which
      // keeps the turn between the two.
      if (std::abs(middle.Speed.Coord(axis)) * (high.Value - low.Value) < Precision::PConfusion()) {
        low = middle;
        break;
      }
      ((middle.Speed.Coord(axis) < 0) == (from < 0) ? low : high) = middle;
    }
    add(low.Place);
  };

  constexpr int samples = 8;  // for each stretch
  for (const auto& [low, high] : FindTurningStretches(iPiece.Curve, curve)) {
    Sample last = eval(low);
    // The ends of a stretch are added too: at a kink the speed may jump from one sign to the other
    // without a zero inside either stretch, and the joint itself is then the farthest point.
    add(last.Place);
    for (int i = 1; i <= samples; i++) {
      const Sample next = eval(low + (high - low) * i / samples);
      for (const int axis : {1, 2}) addTurn(axis, last, next);
      last = next;
    }
    add(last.Place);
  }
}

// One box for each curve, in the order of ZorGetBorderCurves. The two ends suffice for a straight
// line; other curves may reach beyond them.
std::vector<ZorSurLimits> ZorGetBorderLimits(const ZorFace& iFace) {
  std::vector<ZorSurLimits> border;
  for (const ZorBorderCurve& piece : ZorGetBorderCurves(iFace)) {
    ZorSurLimits& limits = border.emplace_back();
    limits.AddInside(piece.EvalAt(0));
    limits.AddInside(piece.EvalAt(1));
    if (!piece.Curve->IsPLine()) AddTurningPoints(piece, limits);
  }
  return border;
}

const ZorSurLimits* ZorFace::GetLimits() const {
  return &_Limits.Get([&] {
    auto made = std::make_unique<ZorSurLimits>();
    for (const ZorSurLimits& piece : ZorGetBorderLimits(*this)) made->SetToUnion(piece);
    // A face without border curves covers its whole surface.
    if (made->IsEmpty()) *made = _Surface->GetLimits();
    return made;
  });
}

int ZorFace::GetNormal(const ZorSurParam& iParam, ZorMathDirection& oNormal) const {
  // Answers 0 where the surface has no normal; oNormal is not to be used then.
  if (!_Surface->GetNormal(iParam, oNormal)) return 0;
  if (_Orientation == -1) oNormal = -oNormal;
  return 1;
}

// On planes and cylinders a step in the parameters covers the same area everywhere: the border alone tells it. None on others.
static std::optional<double> AreaWithinBorder(const ZorFace& iFace) {
  const Handle(Geom_Surface) surface = EngineSurfaceOf(iFace.GetSurface());
  const auto cylinder = Handle(Geom_CylindricalSurface)::DownCast(surface);
  if (cylinder.IsNull() && Handle(Geom_Plane)::DownCast(surface).IsNull()) return std::nullopt;
  std::size_t count = 0;
  for (const ZorUse<ZorDomain>& loop : iFace.OwnDomains()) count += loop->GetEntries().size();
  const std::vector<ZorBorderCurve> border = ZorGetBorderCurves(iFace);
  // A missing curve would leave the border open and the integral meaningless, so GetArea falls
  // back on the engine.
  if (border.empty() || border.size() != count) return std::nullopt;
  // The area is the integral of v du around the border. For a rectangle 2 wide and 3 high, run
  // from the origin along its bottom, the bottom and both sides add 0 and the top adds 3 * (0 - 2)
  // = -6. Holes run the other way round and so subtract.
  double area = 0;
  for (const ZorBorderCurve& piece : border) {
    const Geom2dAdaptor_Curve curve(EnginePCurveOf(piece.Curve), std::min(piece.From, piece.To), std::max(piece.From, piece.To));
    double below = 0;
    if (curve.GetType() == GeomAbs_Line) {
      const gp_Pnt2d from = curve.Value(curve.FirstParameter()), to = curve.Value(curve.LastParameter());
      below = (from.Y() + to.Y()) / 2 * (to.X() - from.X());
    } else {
      constexpr int steps = 4, order = 5;
      math_Vector places(1, order), weights(1, order);
      math::GaussPoints(order, places);
      math::GaussWeights(order, weights);
      // Each smooth stretch is cut into four steps with five Gauss points each, so that no step
      // reaches across a break in the curve. A stretch from 0 to 8 has half = 1 and middles at 1,
      // 3, 5 and 7.
      TColStd_Array1OfReal knots(1, curve.NbIntervals(GeomAbs_C3) + 1);
      curve.Intervals(knots, GeomAbs_C3);
      for (int knot = 1; knot < knots.Upper(); knot++)
        for (int step = 0; step < steps; step++) {
          const double half = (knots(knot + 1) - knots(knot)) / (2 * steps), middle = knots(knot) + (2 * step + 1) * half;
          for (int place = 1; place <= order; place++) {
            gp_Pnt2d point;
            gp_Vec2d speed;
            curve.D1(middle + half * places(place), point, speed);
            below += half * weights(place) * point.Y() * speed.X();
          }
        }
    }
    // The adaptor runs from the low to the high parameter, so a piece that the loop takes
    // backwards counts with the opposite sign.
    area += piece.From < piece.To ? below : -below;
  }
  // The sign only tells which way the border runs. On a cylinder u is an angle, and the radius
  // turns it into a length.
  return std::abs(area) * (cylinder.IsNull() ? 1 : cylinder->Radius());
}

double ZorFace::GetArea() const {
  std::optional<double> area;
  CallEngine("area of a face", [&] { area = AreaWithinBorder(*this); });
  if (area) return *area;
  // Without a precision the engine is off by a few parts in ten thousand on trimmed splines.
  GProp_GProps properties;
  CallEngine("area of a face", [&] { BRepGProp::SurfaceProperties(ShapeOf(this), properties, 1e-7); });
  return std::abs(properties.Mass());
}

ZorMathBox ZorFace::ComputeBoundingBox() const {
  // A curved face may bulge beyond its border, so its box comes from the surface within the
  // limits. A plane one can't, and the boxes of its loops suffice.
  if (_Surface->GetTypeCode() != ZorType::Plane) return _Surface->ComputeBox(*GetLimits());
  ZorMathBox box;
  for (const ZorUse<ZorDomain>& loop : _Loops) box.AddInside(loop->GetBoundingBox());
  return box.IsEmpty() ? _Surface->ComputeBox(*GetLimits()) : box;
}

ZorVolume::ZorVolume(ZorGeoFactory* iFactory, const ZorListPtr<ZorDomain>& iShells) : ZorCell(iFactory) {
  for (ZorDomain* shell : iShells) {
    _Shells.emplace_back(shell);
    shell->_Owner = this;
  }
}
ZorVolume::~ZorVolume() {
  for (const ZorUse<ZorDomain>& shell : _Shells) shell->_Owner = nullptr;
}

// It encloses all others.
void ZorVolume::PutOuterShellFirst() {
  if (_Shells.size() < 2) return;
  // The shell with the largest bounding box is taken as the outer one. The rotation moves it to
  // the front and keeps the order of the others: a, b, c with c outermost becomes c, a, b.
  const auto outer =
      std::ranges::max_element(_Shells, {}, [](const ZorUse<ZorDomain>& shell) { return shell->GetBoundingBox().Volume(); });
  if (outer == _Shells.begin()) return;
  std::rotate(_Shells.begin(), outer, outer + 1);
  Touch();
}
// Only the first shell counts, so with several the outer one has to be in front, as
// PutOuterShellFirst arranges.
ZorMathBox ZorVolume::ComputeBoundingBox() const { return _Shells.empty() ? ZorMathBox() : _Shells.front()->GetBoundingBox(); }
