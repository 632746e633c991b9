#include "ZorGridBorder.h"

#include <algorithm>
#include <cmath>

static constexpr int MostPasses = 100;

namespace {

using Cell = ZorSurfacesGridConcatenate::Cell;

// Where the side that a patch shares with its neighbour comes to the outer side of the grid.
class Corner {
 public:
  // The outer side is the grid's first or last (far) row, or column. The neighbour stands before or after the patch along it.
  Corner(Cell& ioCell, bool iIsRow, bool iIsFar, bool iIsNeighbourAfter)
      : _Cell(&ioCell), _IsOuterU(iIsRow == ioCell.IsSwapped), _IsOuterHigh(iIsFar != IsReversed(_IsOuterU)) {
    const Range along = RangeOf(!_IsOuterU);
    _Common = iIsNeighbourAfter != IsReversed(!_IsOuterU) ? along.High : along.Low;
  }

  ZorMathPoint GetPoint() const { return _Cell->Surface->EvalPoint(PlaceAt(GetOuter())); }

  enum Answer { Reaches, Widened, WouldShrink };
  // Makes the patch contain the point of its common side that is nearest to the neighbour's corner.
  Answer Reach(const ZorMathPoint& iCorner, double iResolution) {
    double pace = 0;
    const double nearest = FindNearest(iCorner, pace);
    const Range range = RangeOf(_IsOuterU);
    const double above = (nearest - range.High) * pace, below = (range.Low - nearest) * pace;  // in space
    if (std::max(above, below) <= iResolution) return Reaches;
    if ((above > below) != _IsOuterHigh) return WouldShrink;
    _Cell->Part.AddInside(PlaceAt(nearest));
    return Widened;
  }

 private:
  struct Range {
    double Low, High;
  };
  Range RangeOf(bool iIsU, const ZorSurLimits& iLimits) const {
    double lowU, highU, lowV, highV;
    iLimits.GetExtremities(lowU, highU, lowV, highV);
    return iIsU ? Range{lowU, highU} : Range{lowV, highV};
  }
  Range RangeOf(bool iIsU) const { return RangeOf(iIsU, _Cell->Part); }
  bool IsReversed(bool iIsU) const { return iIsU ? _Cell->IsReversedU : _Cell->IsReversedV; }
  double GetOuter() const { return _IsOuterHigh ? RangeOf(_IsOuterU).High : RangeOf(_IsOuterU).Low; }
  ZorSurParam PlaceAt(double iOuter) const { return _IsOuterU ? ZorSurParam{iOuter, _Common} : ZorSurParam{_Common, iOuter}; }

  // The point lies on the continued side or close to it, so that steps to the foot on the tangent end there.
  double FindNearest(const ZorMathPoint& iPoint, double& oPace) const {
    const Range whole = RangeOf(_IsOuterU, _Cell->Surface->GetMaxLimits());
    double param = GetOuter();
    for (int step = 0; step < 30; step++) {
      ZorSurEvalLocal local;
      _Cell->Surface->Eval(PlaceAt(param), ZorSurEvalCommand::Point | ZorSurEvalCommand::First, local);
      const ZorMathVector tangent = _IsOuterU ? local.U : local.V;
      oPace = tangent.Norm();
      if (!(oPace > 0)) break;  // a pole
      const double next = std::clamp(param + (iPoint - local.Point) * tangent / (oPace * oPace), whole.Low, whole.High);
      const bool isThere = std::abs(next - param) * oPace < 1e-9;
      param = next;
      if (isThere) break;
    }
    return param;
  }

  Cell* _Cell;
  bool _IsOuterU, _IsOuterHigh;  // the parameter that ends at the outer side, and with which of its limits
  double _Common;                // the other one, on the common side
};

}  // namespace

bool ZorAlignGridBorder(ZorFaceGroup& ioGroup, double iResolution) {
  const int columns = ioGroup.Columns, rows = static_cast<int>(ioGroup.Cells.size()) / columns;
  const auto cellAt = [&](int column, int row) -> Cell& {
    return ioGroup.Cells[static_cast<std::size_t>(column + row * columns)];
  };
  for (const bool isRow : {true, false})
    for (const bool isFar : {false, true}) {
      const int side = isFar ? (isRow ? rows : columns) - 1 : 0;
      const auto patchAt = [&](int place) -> Cell& { return isRow ? cellAt(place, side) : cellAt(side, place); };
      bool isWidened = true;  // what one pair widens may part the pair before it
      for (int pass = 0; isWidened && pass < MostPasses; pass++) {
        isWidened = false;
        for (int place = 1; place < (isRow ? columns : rows); place++) {
          Corner first(patchAt(place - 1), isRow, isFar, true), second(patchAt(place), isRow, isFar, false);
          const ZorMathPoint firstPoint = first.GetPoint(), secondPoint = second.GetPoint();
          if (firstPoint.DistanceTo(secondPoint) < iResolution) continue;
          Corner::Answer answer = second.Reach(firstPoint, iResolution);
          if (answer == Corner::Reaches) answer = first.Reach(secondPoint, iResolution);
          if (answer == Corner::WouldShrink) return false;
          isWidened = isWidened || answer == Corner::Widened;
        }
      }
    }
  return true;
}
