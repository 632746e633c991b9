/*
 * Cuts an edge into parts that each run on one cell of a support body or on none, and links cells
 * and new vertices to the support cells they lie on. The edge's range is first broken where it
 * meets vertices or edges of the support. Each stretch between two breaks is then probed against
 * the nearby cells and halved while a part of it is carried, and last, short parts that fit their
 * neighbour's cell are merged. Parts are appended in rising parameter order without gaps, and the
 * merging relies on that.
 */
#include "project/Placement.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

namespace {

constexpr int FirstSteps = 16;
// Twelve halvings leave 1/4096 of a stretch's parameter range.
constexpr int DeepestHalving = 12;
// The ends are left out: they mostly lie on a vertex or an edge, where several cells are equally
// near.
constexpr std::array<double, 5> Probes{0.5, 0.1, 0.9, 0.3, 0.7};  // where a stretch is asked which cell is under it

// One edge on its way over a support.
class Placement {
 public:
  // Cells whose boxes stay farther than the tolerance from the edge's box are dropped here; the
  // later steps look at the remaining ones alone.
  Placement(const ZorEdge* iEdge, const ZorBody* iSupport, double iTolerance)
      : _Curve(iEdge->GetEdgeCurve()), _Edge(ZorFeetOfEdge(iEdge)), _Tolerance(iTolerance) {
    _Resolution = iEdge->GetFactory()->GetResolution();
    _Low = iEdge->GetLimits().GetLow().GetValue();
    _High = iEdge->GetLimits().GetHigh().GetValue();
    const ZorMathBox& box = iEdge->GetBoundingBox();
    for (ZorEdge* edge : iSupport->GetTable().Edges())
      if (edge->GetBoundingBox().IsIntersecting(box, iTolerance)) _Edges.push_back(edge);
    for (ZorFace* face : iSupport->GetTable().Faces())
      if (face->GetBoundingBox().IsIntersecting(box, iTolerance)) _Faces.push_back(face);
  }

  // The parts are moved out at the end, so an object serves for one run.
  std::vector<ZorPlacedPart> Run() {
    std::vector<double> breaks = FindBreaks();
    for (std::size_t i = 1; i < breaks.size(); i++) PlaceStretch(breaks[i - 1], breaks[i], 0);
    JoinSlivers();
    return std::move(_Parts);
  }

 private:
  ZorMathPoint Eval(double iParam) const { return _Edge->EvalPoint(iParam); }

  // Where the edge passes a vertex of the support or crosses one of its edges, in order, both ends included.
  std::vector<double> FindBreaks() const {
    std::vector<double> breaks;
    for (const ZorEdge* edge : _Edges) {
      for (const ZorVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
        if (const ZorCurveMinimum foot = _Edge->FindNearest(vertex->GetMathPoint()); foot.Distance <= _Tolerance)
          breaks.push_back(foot.Param);
      AddCrossings(edge, breaks);
    }
    // Neighbouring edges report their common vertex twice, and crossings come edge by edge;
    // sorting brings equal breaks together.
    std::sort(breaks.begin(), breaks.end());
    // Breaks that are one point are one break; the ends stand.
    std::vector<double> kept{_Low};
    const ZorMathPoint end = Eval(_High);
    for (const double param : breaks) {
      const ZorMathPoint point = Eval(param);
      // Near points alone don't make one break: on a closed edge the start is also the end. The
      // middle between the two parameters must be near as well, which fails for a full turn.
      const bool isAtEnd = point.DistanceTo(end) <= _Tolerance && IsShort(param, _High);
      if (!isAtEnd && !(point.DistanceTo(Eval(kept.back())) <= _Tolerance && IsShort(kept.back(), param))) kept.push_back(param);
    }
    kept.push_back(_High);
    return kept;
  }
  bool IsShort(double iFrom, double iTo) const { return Eval((iFrom + iTo) / 2).DistanceTo(Eval(iFrom)) <= _Tolerance; }

  // Half the change of the square distance to the other edge along this one: it turns from falling to rising at a crossing.
  struct View {
    double Distance, Slope;
  };
  // The foot moves too, but inside the other curve the difference is perpendicular to that curve,
  // so its motion adds nothing to the slope.
  View Look(ZorCurveFeet& ioOther, double iParam) const {
    const ZorCrvEvalLocal local =
        _Curve->Eval(_Curve->CreateParam(iParam), ZorCrvEvalCommand::EvalPoint + ZorCrvEvalCommand::EvalFirstDerivative);
    const ZorCurveMinimum foot = ioOther.FindNearest(local.Point);
    return {foot.Distance, (local.Point - ioOther.EvalPoint(foot.Param)) * local.First};
  }

  struct Sample {
    double Param;
    ZorMathPoint Point;
    View Seen;
  };
  void AddCrossings(const ZorEdge* iOther, std::vector<double>& ioBreaks) const {
    const std::shared_ptr<ZorCurveFeet> other = ZorFeetOfEdge(iOther);
    const auto sampleAt = [&](double iParam) { return Sample{iParam, Eval(iParam), Look(*other, iParam)}; };
    // Steps far shorter than the other edge are crossed by it once; they are made only where it comes near.
    const ZorMathBox& box = iOther->GetBoundingBox();
    // With a box diagonal of 80 the step is 5. The tolerance as a lower bound keeps a tiny edge
    // from causing endless halving.
    const double shortStep = std::max((box.GetHigh() - box.GetLow()).Norm() / 16, _Tolerance);
    const std::function<void(const Sample&, const Sample&)> search = [&](const Sample& iFrom, const Sample& iTo) {
      const double way = 1.5 * iFrom.Point.DistanceTo(iTo.Point);  // the distance can't change by more
      // Samples 2 apart give a way of 3: with a tolerance of 0.01 the pair is dropped when both
      // distances exceed 3.01.
      if (std::min(iFrom.Seen.Distance, iTo.Seen.Distance) > _Tolerance + way) return;
      if (way > shortStep) {
        const Sample middle = sampleAt((iFrom.Param + iTo.Param) / 2);
        search(iFrom, middle);
        search(middle, iTo);
        return;
      }
      // Where both ends lie practically on the other edge, the two run together and the slope is
      // mere rounding.
      const bool isAlong = std::max(iFrom.Seen.Distance, iTo.Seen.Distance) <= _Tolerance / 1000;
      // A slope of zero is accepted at the start but not at the end, so a minimum exactly at a
      // sample is found by one of its two steps, not by both.
      if (isAlong || iFrom.Seen.Slope > 0 || iTo.Seen.Slope <= 0) return;
      double low = iFrom.Param, high = iTo.Param;
      for (int halving = 0; halving < 50 && (high - low) > 1e-14 * std::abs(high); halving++) {
        const double middle = (low + high) / 2;
        (Look(*other, middle).Slope < 0 ? low : high) = middle;
      }
      // The minimum may also be a near miss, hence the last look at the distance.
      if (Look(*other, (low + high) / 2).Distance <= _Tolerance) ioBreaks.push_back((low + high) / 2);
    };
    Sample before = sampleAt(_Low);
    for (int i = 1; i <= FirstSteps; i++) {
      const Sample next = sampleAt(i == FirstSteps ? _High : _Low + (_High - _Low) * i / FirstSteps);
      search(before, next);
      before = next;
    }
  }

  struct Under {
    ZorCell* Cell = nullptr;
    double Distance = ZorMathInfinite;
    int Reached = 0;  // how many probes it carries
    bool IsWhole() const { return Reached == static_cast<int>(Probes.size()); }
  };
  // Measures the largest distance among the probes that the cell carries; it speaks for the whole
  // stretch only when none was missed.
  Under Test(ZorCell* iCell, double iFrom, double iTo) const {
    Under under{iCell, 0, 0};
    for (const double probe : Probes) {
      const ZorMathPoint point = Eval(iFrom + probe * (iTo - iFrom));
      if (!iCell->GetBoundingBox().IsContaining(point, _Tolerance)) continue;
      const ZorBodyPlace place = ZorFindNearestOnCell(iCell, point, _Tolerance);
      if (place.Distance > _Tolerance) continue;
      under.Distance = std::max(under.Distance, place.Distance);
      under.Reached++;
    }
    return under;
  }
  // The cell that carries all probes, an edge before a face when it is as near; else the one that carries most of them.
  Under FindUnder(double iFrom, double iTo) const {
    const auto findBest = [&](const auto& iCells) {
      Under best;
      for (ZorCell* const cell : iCells) {
        const Under under = Test(cell, iFrom, iTo);
        const bool isNearer = under.Reached == best.Reached && under.Distance < best.Distance - _Tolerance / 1000;
        // A cell without any probe has distance 0 and would beat the empty start value, hence the
        // test for Reached. On a practical tie the earlier cell stays.
        if (under.Reached > best.Reached || (under.Reached > 0 && isNearer)) best = under;
      }
      return best;
    };
    const Under edge = findBest(_Edges), face = findBest(_Faces);
    // A stretch along a border lies on the edge and on its face alike; one resolution of allowance
    // lets the edge win in spite of rounding.
    return edge.IsWhole() && (!face.IsWhole() || edge.Distance <= face.Distance + _Resolution) ? edge : face;
  }

  // Where two cells touch each other smoothly, a short part lies on both: it belongs to the longer one beside it.
  void JoinSlivers() {
    for (std::size_t i = 1; i < _Parts.size();) {
      ZorPlacedPart &before = _Parts[i - 1], &after = _Parts[i];
      // A part off the support has no cell and is never swallowed, nor is an edge merged with a
      // face.
      const bool isAlike = before.Cell && after.Cell && before.Cell->GetDimension() == after.Cell->GetDimension();
      const bool isFirstShort = before.To - before.From < after.To - after.From;
      const ZorPlacedPart& small = isFirstShort ? before : after;
      ZorCell* const cell = isFirstShort ? after.Cell : before.Cell;
      if (isAlike && Test(cell, small.From, small.To).IsWhole()) {
        before = {before.From, after.To, cell, std::max(before.Distance, after.Distance)};
        // The index stays, so the merged part is compared with its new neighbour next.
        _Parts.erase(_Parts.begin() + static_cast<std::ptrdiff_t>(i));
      } else {
        i++;
      }
    }
  }

  // A stretch carried by all probes goes to that cell, one carried by none counts as off the
  // support, and one carried in part is halved until it is too short or too deep, then counts as
  // off too.
  void PlaceStretch(double iFrom, double iTo, int iDepth) {
    const Under under = FindUnder(iFrom, iTo);
    const bool isWhole = under.IsWhole();
    if (under.Reached > 0 && !isWhole && iDepth < DeepestHalving && Eval(iFrom).DistanceTo(Eval(iTo)) > _Resolution) {
      // It leaves the support on the way.
      const double middle = (iFrom + iTo) / 2;
      // The lower half goes first, since parts are appended in order.
      PlaceStretch(iFrom, middle, iDepth + 1);
      PlaceStretch(middle, iTo, iDepth + 1);
      return;
    }
    const ZorPlacedPart part{iFrom, iTo, isWhole ? under.Cell : nullptr, isWhole ? under.Distance : 0};
    // Rejoins what halving or a needless break has cut, stretches without a cell included.
    if (!_Parts.empty() && _Parts.back().Cell == part.Cell) {
      _Parts.back().To = iTo;
      _Parts.back().Distance = std::max(_Parts.back().Distance, part.Distance);
    } else {
      _Parts.push_back(part);
    }
  }

  const ZorEdgeCurve* _Curve;
  std::shared_ptr<ZorCurveFeet> _Edge;
  double _Tolerance, _Resolution, _Low, _High;
  std::vector<ZorEdge*> _Edges;
  std::vector<ZorFace*> _Faces;
  std::vector<ZorPlacedPart> _Parts;
};

}  // namespace

std::vector<ZorPlacedPart> ZorPlaceEdge(const ZorEdge* iEdge, const ZorBody* iSupport, double iTolerance) {
  return Placement(iEdge, iSupport, iTolerance).Run();
}

void ZorLinkToSupport(ZorCell* ioCell, ZorCell* iOn, const ZorBody* iSupport, short iOrientation, const ZorGeometry* iContact) {
  if (ioCell == iOn) return;
  // An existing link stays as it is; a different orientation or contact is not taken over.
  for (const ZorCellUse& known : ioCell->GetSupports(iSupport))
    if (known.Cell == iOn) return;
  ioCell->AddSupport(iOn, iOrientation, iContact);
}

ZorVertex* ZorCreateVertexOn(ZorGeoFactory* iFactory, const ZorPlaceOnCell& iPlace, const ZorBody* iSupport) {
  // On a vertex there is no curve or surface to make the point on, so its position is copied.
  const auto* const under = dynamic_cast<const ZorVertex*>(iPlace.Cell);
  ZorPoint* point = under ? iFactory->CreatePoint(under->GetMathPoint()) : iPlace.CreatePoint(iFactory);
  ZorVertex* vertex = ZorTopBuilder(iFactory).CreateVertex(point);
  ZorLinkToSupport(vertex, iPlace.Cell, iSupport, 1, point);
  return vertex;
}
