/*
 * Answers where points and parameters lie against the border of a face. The constructor turns each
 * loop into a closed chain of stretches in the engine's parameter plane, and a ray that meets the
 * chains an odd number of times starts inside. Nearest places and feet come from minima on the
 * whole surface, sifted by that test and compared with the edges in space. Searches are kept for
 * each thread, since they fill their own buffers while they work, and are made anew when the
 * engine's shape of the cell changes.
 */
#include "search/ZorFaceSearch.h"

#include <Geom2dAdaptor_Curve.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopoDS_TShape.hxx>
#include <cmath>
#include <unordered_map>

#include "engine/ZorEngineAccess.h"
#include "math/ZorBoxTree.h"
#include "topology/ZorDomain.h"

namespace {

constexpr int StepsBetweenKnots = 6;
// Curved stretches get at least this much, and a stretch with no more is treated as straight.
constexpr double LeastSag = 1e-15;
constexpr std::size_t FewEdges = 16;  // more are sorted by their place
constexpr std::size_t MostKeptBytes = 128 << 20, FewKeptCells = 32;

// A stretch of the border in the engine's parameter plane. The curve stays within `Sag` of the straight line.
struct Stretch {
  gp_Pnt2d From, To;
  double FromParam = 0, ToParam = 0;
  double Sag = 0;
  std::int32_t Curve = -1;  // none for the straight line that closes a loop at a pole
};

struct BorderEdge {
  ZorEdge* Edge;
  ZorMathBox Box;
  std::shared_ptr<ZorCurveFeet> Feet;
};

// What the calling thread has made ready lately. The engine's shape of a cell is renewed whenever something about the cell has
// changed: while it is the same one, so is the cell. Cells are known by their factory and tag, which are never given again. A
// shape that nothing else holds is that of a cell that has gone or changed. Searches on splines take hundreds of kilobytes: such
// ones are dropped each time as many have come as there were in use, and all when together they take too much.
template <class Search, class Make>
std::shared_ptr<Search> KeepSearch(const ZorCell* iCell, const Make& iMake) {
  // Holding the shape here keeps its address from being used again, so that equal handles really
  // mean the same shape.
  struct Kept {
    std::uint64_t Factory = 0;
    Handle(TopoDS_TShape) Shape;
    std::shared_ptr<Search> Made;
  };
  // Each thread and each kind of search has its own map, so no lock is needed.
  thread_local std::unordered_multimap<std::uint32_t, Kept> kept;
  thread_local std::size_t mostBeforeSweep = FewKeptCells, mostBeforeWeighing = FewKeptCells;
  const std::uint64_t factory = iCell->GetFactory()->GetIdentity();
  const Handle(TopoDS_TShape)& shape = ShapeOf(iCell).TShape();
  // Cells of different factories may share a tag, hence the multimap and the comparison of
  // factories.
  const auto [first, last] = kept.equal_range(iCell->GetPersistentTag());
  const auto known = std::find_if(first, last, [&](const auto& entry) { return entry.second.Factory == factory; });
  if (known != last) {
    if (known->second.Shape == shape) return known->second.Made;
    // The cell has changed: its old search goes and a new one is made below.
    kept.erase(known);
  } else if (kept.size() >= mostBeforeSweep) {
    // A count of 1 means that only this map still holds the shape. With 40 entries left the next
    // sweep comes at 80, with 10 left at 32.
    std::erase_if(kept, [](const auto& entry) { return entry.second.Shape->GetRefCount() == 1; });
    mostBeforeSweep = std::max(2 * kept.size(), FewKeptCells);
  }
  if (kept.size() >= mostBeforeWeighing) {
    std::size_t size = 0;
    for (const auto& [tag, entry] : kept) size += entry.Made->GetSize();
    // Searches that callers still hold live on through their shared pointers. If 200 entries are
    // kept, the next weighing comes at 250; after clearing it comes at 32.
    if (size > MostKeptBytes) kept.clear();
    mostBeforeWeighing = kept.size() + std::max(kept.size() / 4, FewKeptCells);
  }
  // Made before anything is stored, so an error on the way leaves no half-made entry.
  const std::shared_ptr<Search> made = iMake();
  kept.emplace(iCell->GetPersistentTag(), Kept{factory, shape, made});
  return made;
}

// How often the ray from the point towards high u meets the stretch, odd or even. Only where the point lies beside the curve
// itself does the curve have to be halved; the answer is then as exact as the curve.
bool IsMetOddly(const gp_Pnt2d& iPoint, const Stretch& iStretch, const Handle(Geom2d_Curve) & iCurve, const gp_Vec2d& iShift,
                int iDepth = 0) {
  const double lowV = std::min(iStretch.From.Y(), iStretch.To.Y()), highV = std::max(iStretch.From.Y(), iStretch.To.Y());
  if (iPoint.Y() < lowV - iStretch.Sag || iPoint.Y() > highV + iStretch.Sag) return false;
  if (iPoint.X() > std::max(iStretch.From.X(), iStretch.To.X()) + iStretch.Sag) return false;
  // An end exactly at the height of the ray counts as below it, so a shared end is counted once.
  // At v = 1 the stretch from 0 to 1 isn't crossed, but the next one from 1 to 2 is.
  const bool isCrossed = (iStretch.From.Y() > iPoint.Y()) != (iStretch.To.Y() > iPoint.Y());
  // The whole stretch lies ahead on the ray, so its ends alone decide: a curve between opposite
  // sides crosses an odd number of times, whatever its shape.
  if (iPoint.X() < std::min(iStretch.From.X(), iStretch.To.X()) - iStretch.Sag) return isCrossed;
  if (iStretch.Sag <= LeastSag || iDepth == 40) {  // straight, or so short that all of it seems to lie beside the point
    if (!isCrossed) return false;
    // The ends lie on different sides here, so the divisor can't be 0.
    const double ratio = (iPoint.Y() - iStretch.From.Y()) / (iStretch.To.Y() - iStretch.From.Y());
    return iPoint.X() < iStretch.From.X() + ratio * (iStretch.To.X() - iStretch.From.X());
  }
  const double middle = (iStretch.FromParam + iStretch.ToParam) / 2;
  // The shift has to be added here too, since the ends of the stretch already contain it.
  const gp_Pnt2d half = iCurve->Value(middle).Translated(iShift);
  const Stretch first{iStretch.From, half, iStretch.FromParam, middle, iStretch.Sag / 2, iStretch.Curve};
  const Stretch second{half, iStretch.To, middle, iStretch.ToParam, iStretch.Sag / 2, iStretch.Curve};
  // Two odd counts add up to an even one, so the halves are joined by "not equal".
  return IsMetOddly(iPoint, first, iCurve, iShift, iDepth + 1) != IsMetOddly(iPoint, second, iCurve, iShift, iDepth + 1);
}

}  // namespace

struct ZorFaceSearch::Data {
  const ZorFace* Face;
  const ZorSurface* Surface;
  double Resolution;
  Handle(Geom_Surface) EngineSurface;
  double PeriodU = 0, PeriodV = 0;  // engine's; 0 when there is none
  // Middle of the border's extent; periodic parameters are turned to the period nearest to it.
  double MiddleU = 0, MiddleV = 0;
  std::vector<Stretch> Border;
  // Stretch::Curve counts into this list and into Shifts, so both must grow together.
  std::vector<Handle(Geom2d_Curve)> Curves;
  std::vector<gp_Vec2d> Shifts;  // of each curve, by whole periods
  std::vector<BorderEdge> Edges;
  ZorBoxTree EdgeBoxes, BorderBoxes;     // of many edges: in space, and in the parameter plane
  std::unique_ptr<ZorSurfaceFeet> Feet;  // made when first asked for
  // A buffer that FindNearest and FindFeet fill anew; its contents last only until the next such
  // call.
  std::vector<ZorSurfaceMinimum> Minima;

  void AddLoop(const ZorDomain* iLoop);
  void AddEdge(ZorEdge* iEdge, short iOrientation, gp_Pnt2d& ioEnd, bool iIsFirst);
  gp_Pnt2d ToEngineNearFace(const ZorSurParam& iParam) const;
  void SortBorder();
  bool IsInside(const ZorSurParam& iParam) const;
  // Questions about the border alone never need this, so its cost is put off until a search on the
  // surface comes.
  ZorSurfaceFeet& GetFeet() {
    if (!Feet) Feet = std::make_unique<ZorSurfaceFeet>(Surface, *Face->GetLimits(), Resolution);
    return *Feet;
  }
};

ZorFaceSearch::ZorFaceSearch(const ZorFace* iFace) : _Data(std::make_unique<Data>()) {
  _Data->Face = iFace;
  _Data->Surface = iFace->GetSurface();
  _Data->Resolution = iFace->GetFactory()->GetResolution();
  CallEngine("border of a face", [&] {
    _Data->EngineSurface = EngineSurfaceOf(_Data->Surface);
    if (_Data->EngineSurface->IsUPeriodic()) _Data->PeriodU = _Data->EngineSurface->UPeriod();
    if (_Data->EngineSurface->IsVPeriodic()) _Data->PeriodV = _Data->EngineSurface->VPeriod();
    for (const ZorDomain* loop : iFace->GetOwnDomains()) _Data->AddLoop(loop);
  });
  // The trees are built from the finished lists, so this has to come after all loops.
  if (_Data->Edges.size() > FewEdges) _Data->SortBorder();
  gp_Pnt2d low(1e300, 1e300), high(-1e300, -1e300);
  // The starts are enough: the loops are closed, so each end is also the start of a stretch.
  // Without any border both middles come out as 0.
  for (const Stretch& stretch : _Data->Border) {
    low.SetCoord(std::min(low.X(), stretch.From.X()), std::min(low.Y(), stretch.From.Y()));
    high.SetCoord(std::max(high.X(), stretch.From.X()), std::max(high.Y(), stretch.From.Y()));
  }
  _Data->MiddleU = (low.X() + high.X()) / 2;
  _Data->MiddleV = (low.Y() + high.Y()) / 2;
}

ZorFaceSearch::~ZorFaceSearch() = default;

// Grows once the surface feet are made, which is why KeepSearch adds the sizes up afresh at each
// weighing.
std::size_t ZorFaceSearch::GetSize() const {
  return sizeof(Data) + _Data->Border.capacity() * sizeof(Stretch) + (_Data->Feet ? _Data->Feet->GetSize() : 0);
}

std::shared_ptr<ZorFaceSearch> ZorFaceSearch::Of(const ZorFace* iFace) {
  return KeepSearch<ZorFaceSearch>(iFace, [&] { return std::make_shared<ZorFaceSearch>(iFace); });
}

std::shared_ptr<ZorCurveFeet> ZorFeetOfEdge(const ZorEdge* iEdge) {
  // Kept by the edge and not by the face, so that faces sharing an edge share its search too.
  return KeepSearch<ZorCurveFeet>(iEdge, [&] {
    const ZorCrvLimits limits = iEdge->GetLimits();
    return std::make_shared<ZorCurveFeet>(iEdge->GetEdgeCurve(),
                                          ZorMathInterval{limits.GetLow().GetValue(), limits.GetHigh().GetValue()},
                                          iEdge->GetFactory()->GetResolution());
  });
}

void ZorFaceSearch::Data::AddLoop(const ZorDomain* iLoop) {
  gp_Pnt2d end;
  const std::size_t first = Border.size();
  for (const ZorDomain::Entry& entry : iLoop->GetEntries())
    AddEdge(static_cast<ZorEdge*>(entry.Cell.Get()), entry.Orientation, end, Border.size() == first);
  // Ties the last end to the first start, so the chain is closed even where the curves leave a
  // gap. A loop that added no stretch gets none.
  if (Border.size() > first) Border.push_back({end, Border[first].From, 0, 0, 0, -1});
}

void ZorFaceSearch::Data::AddEdge(ZorEdge* iEdge, short iOrientation, gp_Pnt2d& ioEnd, bool iIsFirst) {
  // Noted before the test for a parameter curve: an edge without one still counts for distances in
  // space, though it adds nothing to the inside test.
  Edges.push_back({iEdge, iEdge->GetBoundingBox(), ZorFeetOfEdge(iEdge)});
  const ZorPCurve* pcurve = iEdge->GetPCurve(Face, iOrientation);
  if (!pcurve) return;
  const ZorEdgeCurve* edgeCurve = iEdge->GetEdgeCurve();
  double from = edgeCurve->Convert(iEdge->GetStartParam(), pcurve).GetValue(),
         to = edgeCurve->Convert(iEdge->GetEndParam(), pcurve).GetValue();
  // The stretches have to run in the sense of the loop, so that one edge ends where the next
  // begins.
  if (iOrientation < 0) std::swap(from, to);
  const Handle(Geom2d_Curve) curve = EnginePCurveOf(pcurve);

  // Neighbours in a loop may stand a whole turn apart in the parameter plane.
  gp_Vec2d shift(0, 0);
  if (!iIsFirst) {
    // With a period of 6.28, an end at 6.28 and a next curve that starts at 0, the gap is 6.28,
    // one turn, and the curve is shifted by 6.28. A gap that misses whole turns by a thousandth of
    // the period or more gives no shift and is bridged by a straight stretch.
    const gp_Vec2d gap(curve->Value(from), ioEnd);
    const auto turns = [](double iGap, double iPeriod) {
      const double count = iPeriod > 0 ? std::round(iGap / iPeriod) : 0;
      return std::abs(iGap - count * iPeriod) < 1e-3 * iPeriod ? count * iPeriod : 0;
    };
    shift.SetCoord(turns(gap.X(), PeriodU), turns(gap.Y(), PeriodV));
  }
  Curves.push_back(curve);
  Shifts.push_back(shift);
  const auto curveNumber = static_cast<std::int32_t>(Curves.size()) - 1;

  // The adaptor wants its range in rising order, so a backward edge is cut forwards and its
  // parameters are reversed afterwards.
  const Geom2dAdaptor_Curve adaptor(curve, std::min(from, to), std::max(from, to));
  const auto evaluate = [&](double iParam) { return adaptor.Value(iParam).Translated(shift); };
  // A straight line needs one step between knots. Another curve with 2 smooth intervals gives 12
  // stretches from 13 parameters.
  const int count = adaptor.NbIntervals(GeomAbs_C3), steps = adaptor.GetType() == GeomAbs_Line ? 1 : StepsBetweenKnots;
  TColStd_Array1OfReal knots(1, count + 1);
  adaptor.Intervals(knots, GeomAbs_C3);
  std::vector<double> params{knots(1)};
  for (int i = 1; i <= count; i++)
    for (int k = 1; k <= steps; k++) params.push_back(knots(i) + (knots(i + 1) - knots(i)) * k / steps);
  if (from > to) std::reverse(params.begin(), params.end());

  // A ray that slipped through a gap would turn inside into outside, so neighbours are joined even
  // when their ends differ only by rounding.
  if (!iIsFirst) Border.push_back({ioEnd, evaluate(params.front()), 0, 0, 0, -1});  // no gap, not even of rounding
  gp_Pnt2d last = evaluate(params.front());
  for (std::size_t i = 1; i < params.size(); i++) {
    Stretch stretch{last, evaluate(params[i]), params[i - 1], params[i], 0, curveNumber};
    last = stretch.To;
    if (steps > 1) {
      // The curve is compared with the chord at three inner places. The largest gap is doubled to
      // cover what lies between the samples.
      const gp_Vec2d way(stretch.From, stretch.To);
      for (const double ratio : {0.25, 0.5, 0.75})
        stretch.Sag = std::max(
            stretch.Sag,
            evaluate(params[i - 1] + ratio * (params[i] - params[i - 1])).Distance(stretch.From.Translated(way * ratio)));
      stretch.Sag = 2 * stretch.Sag + LeastSag;
    }
    Border.push_back(stretch);
  }
  // This end contains the shift, so the turns of one edge carry over to the next.
  ioEnd = Border.back().To;
}

gp_Pnt2d ZorFaceSearch::Data::ToEngineNearFace(const ZorSurParam& iParam) const {
  // Surface parameters are divided by the scales to give the engine's; TurnIntoFace multiplies
  // them back.
  const gp_Pnt2d point(iParam.U / Surface->GetScaleU(), iParam.V / Surface->GetScaleV());
  return point.Translated(gp_Vec2d(ZorFindTurn(point.X(), MiddleU, PeriodU), ZorFindTurn(point.Y(), MiddleV, PeriodV)));
}

void ZorFaceSearch::Data::SortBorder() {
  std::vector<ZorMathBox> boxes;
  // The place of a box in the tree is the index of its edge or stretch, so neither list may be
  // reordered later.
  for (const BorderEdge& edge : Edges) boxes.push_back(edge.Box);
  EdgeBoxes = ZorBoxTree(boxes);
  boxes.clear();
  for (const Stretch& stretch : Border) {
    ZorMathBox& box = boxes.emplace_back();
    for (const gp_Pnt2d& end : {stretch.From, stretch.To}) box.AddInside(ZorMathPoint(end.X(), end.Y(), 0));
    // The curve may bulge beyond its ends by this much; without it the tree could skip a stretch
    // that the ray meets.
    box.Inflate(stretch.Sag);
  }
  BorderBoxes = ZorBoxTree(boxes);
}

bool ZorFaceSearch::Data::IsInside(const ZorSurParam& iParam) const {
  const gp_Pnt2d point = ToEngineNearFace(iParam);
  // Straight stretches have no curve and a sag of 0, so IsMetOddly settles them before it would
  // ask for one.
  static const Handle(Geom2d_Curve) none;
  bool isInside = false;
  const auto cross = [&](const Stretch& stretch) {
    const auto curve = static_cast<std::size_t>(stretch.Curve);
    // Each odd meeting flips the answer, so the order in which stretches are visited doesn't
    // matter.
    isInside ^=
        stretch.Curve < 0 ? IsMetOddly(point, stretch, none, {}) : IsMetOddly(point, stretch, Curves[curve], Shifts[curve]);
  };
  if (Edges.size() <= FewEdges)
    std::ranges::for_each(Border, cross);
  else
    BorderBoxes.Visit([&](const ZorMathBox& box, int place) {
      // The ray runs towards high u, so a box wholly to the left, above or below can't be met, nor
      // can anything within it.
      const bool isOnWay = box.GetLow().Y <= point.Y() && point.Y() <= box.GetHigh().Y && point.X() <= box.GetHigh().X;
      if (isOnWay && place >= 0) cross(Border[static_cast<std::size_t>(place)]);
      return isOnWay;
    });
  return isInside;
}

ZorSurParam ZorFaceSearch::TurnIntoFace(const ZorSurParam& iParam) const {
  const gp_Pnt2d near = _Data->ToEngineNearFace(iParam);
  return {near.X() * _Data->Surface->GetScaleU(), near.Y() * _Data->Surface->GetScaleV()};
}

// Each stretch is taken as its chord, so the ratios are close but not exact; ZorFindExit sharpens
// them.
std::vector<double> ZorFaceSearch::FindCrossings(const ZorSurParam& iFrom, const ZorSurParam& iTo) const {
  const gp_Pnt2d from = _Data->ToEngineNearFace(iFrom);
  const gp_Vec2d way(from, _Data->ToEngineNearFace(iTo));
  std::vector<double> crossings;
  for (const Stretch& stretch : _Data->Border) {
    // The signs tell on which side of the way each end lies. With 2 before and -1 after, the
    // meeting is 2/3 along the stretch. A way of no length gives 0 twice and is skipped, so
    // nothing is divided by 0.
    const double before = way.Crossed(gp_Vec2d(from, stretch.From)), after = way.Crossed(gp_Vec2d(from, stretch.To));
    if ((before > 0) == (after > 0)) continue;  // wholly on one side
    const gp_Pnt2d meeting = stretch.From.Translated(gp_Vec2d(stretch.From, stretch.To) * (before / (before - after)));
    const double ratio = gp_Vec2d(from, meeting).Dot(way) / way.SquareMagnitude();
    if (ratio > 0 && ratio < 1) crossings.push_back(ratio);
  }
  std::sort(crossings.begin(), crossings.end());
  return crossings;
}

ZorFaceFoot ZorFaceSearch::FindNearestOnBorder(const ZorMathPoint& iPoint, double iBound) {
  ZorFaceFoot nearest;
  // Serves as the bound and shrinks with each find; an edge exactly at the bound is still taken.
  nearest.Distance = iBound;
  const std::vector<BorderEdge>& edges = _Data->Edges;
  std::size_t best = edges.size();  // of equals the first one
  const auto look = [&](std::size_t place) {
    const BorderEdge& edge = edges[place];
    const ZorCurveMinimum minimum = edge.Feet->FindNearest(iPoint);
    // The tree may visit edges in another order than the list, so equal distances are settled by
    // place and the answer doesn't depend on the way of searching.
    if (minimum.Distance > nearest.Distance || (minimum.Distance == nearest.Distance && place > best)) return;
    best = place;
    nearest.Distance = minimum.Distance;
    nearest.Point = edge.Feet->EvalPoint(minimum.Param);
    nearest.OnEdge = {edge.Edge, edge.Edge->GetEdgeCurve()->CreateParam(minimum.Param)};
  };
  if (edges.size() > FewEdges)
    _Data->EdgeBoxes.VisitNear(iPoint, iBound, [&](int place, double) {
      look(static_cast<std::size_t>(place));
      // The shrinking distance lets the tree leave out boxes farther away.
      return nearest.Distance;
    });
  else
    for (std::size_t place = 0; place < edges.size(); place++)
      if (edges[place].Box.DistanceTo(iPoint) <= nearest.Distance) look(place);
  // Nothing was found, so the bound must not pass for a distance. Callers test the edge.
  if (!nearest.OnEdge.Edge) nearest.Distance = ZorMathInfinite;
  return nearest;
}

ZorFacePosition ZorFaceSearch::FindPosition(const ZorSurParam& iParam, double iTolerance) {
  // The border comes first and is measured in space: a place within the tolerance of an edge is on
  // it, whichever side it lies on.
  const ZorFaceFoot border = FindNearestOnBorder(_Data->Surface->EvalPoint(iParam), iTolerance);
  if (border.OnEdge.Edge) return {border.OnEdge, 0};
  return {{}, static_cast<short>(_Data->IsInside(iParam) ? -1 : 1)};
}

ZorFaceFoot ZorFaceSearch::FindNearest(const ZorMathPoint& iPoint, double iBound) {
  ZorFaceFoot nearest;
  const ZorSurfaceMinimum lowest = _Data->GetFeet().FindNearest(iPoint);
  if (lowest.Distance > iBound) return nearest;  // the surface itself is too far
  // The lowest minimum of the whole surface lies in the face, so no other can be nearer.
  if (_Data->IsInside(lowest.Param)) {
    nearest = {lowest.Distance, _Data->Surface->EvalPoint(lowest.Param), lowest.Param, {}, false};
  } else {
    // The lowest one lies outside the face, but a farther minimum may still lie within. The
    // nearest of those is then weighed against the border.
    _Data->GetFeet().FindMinima(iPoint, _Data->Minima);
    for (const ZorSurfaceMinimum& minimum : _Data->Minima)
      if (minimum.Distance <= iBound && minimum.Distance < nearest.Distance && _Data->IsInside(minimum.Param))
        nearest = {minimum.Distance, _Data->Surface->EvalPoint(minimum.Param), minimum.Param, {}, false};
  }
  // A place on the border is told as one, also when the surface's own foot is the same point.
  const double within = std::min(iBound, nearest.Distance + _Data->Resolution * 1e-3);
  // The border may be farther by a thousandth of the resolution and still win, so rounding doesn't
  // hide that a place lies on an edge.
  ZorFaceFoot border = FindNearestOnBorder(iPoint, within);
  if (!border.OnEdge.Edge) return nearest;
  border.Param = ZorEvalOnFace(border.OnEdge.Edge, border.OnEdge.Param, _Data->Face);
  return border;
}

std::vector<ZorFaceFoot> ZorFaceSearch::FindFeet(const ZorMathPoint& iPoint, const ZorMathVector* iDirection) {
  if (iDirection)
    _Data->GetFeet().FindHits(iPoint, *iDirection, _Data->Minima);
  else
    _Data->GetFeet().FindMinima(iPoint, _Data->Minima);
  std::vector<ZorFaceFoot> feet;
  for (const ZorSurfaceMinimum& minimum : _Data->Minima) {
    const ZorMathPoint point = _Data->Surface->EvalPoint(minimum.Param);
    // The allowance beside the border grows with the distance, as a small error in direction moves
    // a far foot more. Along a given direction there is none.
    const double besideBy = iDirection ? 0 : minimum.Distance * _Data->Face->GetFactory()->GetResolution(1);
    const ZorFaceFoot border = FindNearestOnBorder(point, std::max(_Data->Resolution, besideBy));
    const bool isOnBorder = border.OnEdge.Edge && border.Distance <= _Data->Resolution;
    // A foot on the border is told with its edge before the inside test is asked, since that could
    // go either way there.
    if (minimum.IsFoot && isOnBorder) {
      feet.push_back({minimum.Distance, point, minimum.Param, border.OnEdge, false});
    } else if (minimum.IsFoot && _Data->IsInside(minimum.Param)) {
      feet.push_back({minimum.Distance, point, minimum.Param, {}, false});
    } else if (border.OnEdge.Edge && besideBy > 0) {
      const ZorFaceFoot beside{border.Point.DistanceTo(iPoint), border.Point,
                               ZorEvalOnFace(border.OnEdge.Edge, border.OnEdge.Param, _Data->Face), border.OnEdge, true};
      ZorMathDirection normal;
      // Beside the border a place counts as a foot only if the way to the point runs nearly along
      // the normal: the part across it may be at most twice the allowance.
      if (_Data->Surface->GetNormal(beside.Param, normal) && ((iPoint - beside.Point) ^ normal).Norm() <= 2 * besideBy)
        feet.push_back(beside);
    }
  }
  return feet;
}

ZorSurfaceMinimum ZorFaceSearch::FindFootFrom(const ZorMathPoint& iPoint, const ZorSurParam& iStart,
                                              const ZorMathVector* iDirection) {
  // Follows one foot from a known start, without regard to the border; the caller has to test
  // whether it lies in the face.
  return iDirection ? _Data->GetFeet().FindHitFrom(iPoint, *iDirection, iStart) : _Data->GetFeet().FindFrom(iPoint, iStart);
}

ZorSurParam ZorEvalOnFace(const ZorEdge* iEdge, const ZorCrvParam& iParam, const ZorFace* iFace) {
  const ZorPCurve* pcurve = iEdge->GetPCurve(iFace);
  // An edge without a parameter curve on this face gives a default parameter, not an error.
  if (!pcurve) return {};
  return pcurve->EvalSurParam(iEdge->GetEdgeCurve()->Convert(iParam, pcurve));
}
