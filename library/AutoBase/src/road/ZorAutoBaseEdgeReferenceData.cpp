/*
 * Puts items in an order that depends on where their cells lie, not on the order in which they
 * came. Init reduces the cells of an item to one point, and ComputeOrder sorts the items by X.
 * Where neighbours are too close in X to be told apart, OrderByLevel sorts them by Y, and then by
 * Z. Comparisons read the level stored in each item, so it has to be set before sorting.
 */
#include "AutoBase/ZorAutoBaseEdgeReferenceData.h"

#include "system/ZorNamedErrors.h"

using EdgeReferenceData = ZorAutoBaseEdgeReferenceData;

template <class T>
static T& Required(T* iObject) {
  if (!iObject) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntRibbonInternalError);
  return *iObject;
}

// In the middle of an edge or inside a face, so that it doesn't depend on how the cell runs.
static ZorMathPoint GetPointOf(const ZorCell& iCell) {
  if (iCell.GetDimension() == 0) return static_cast<const ZorVertex&>(iCell).GetMathPoint();
  if (iCell.GetDimension() == 1) {
    const auto& edge = static_cast<const ZorEdge&>(iCell);
    ZorCrvParam middle;
    middle.SetParam(0.5, edge.GetLimits());
    return edge.GetEdgeCurve()->Eval(middle).Point;
  }
  if (iCell.GetDimension() == 2) {
    const auto& face = static_cast<const ZorFace&>(iCell);
    return face.GetSurface()->EvalPoint(face.GetInsideParam());
  }
  // Cells of other dimensions are represented by the centre of their bounding box: limits (0, 0,
  // 0) and (2, 4, 6) give (1, 2, 3).
  double low[3] = {}, high[3] = {};
  iCell.GetBoundingBox().GetLimits(low, high);
  return {(low[0] + high[0]) / 2, (low[1] + high[1]) / 2, (low[2] + high[2]) / 2};
}

static ZorMathPoint ComputeMean(const std::vector<ZorMathPoint>& iPoints) {
  ZorMathVector sum;
  for (const ZorMathPoint& point : iPoints) sum += point - ZorMathPoint();
  return iPoints.empty() ? ZorMathPoint() : ZorMathPoint() + sum / static_cast<double>(iPoints.size());
}

// The edge is needed only when there are no cells, and may be null otherwise. Each cell counts the
// same in the mean, whatever its size.
void EdgeReferenceData::Init(const ZorEdge* iEdge, const ZorListPtrZorCell& iCells) {
  std::vector<ZorMathPoint> points;
  for (const ZorCell* const cell : iCells) points.push_back(GetPointOf(Required(cell)));
  _Point = points.empty() ? GetPointOf(Required(iEdge)) : ComputeMean(points);
}

ZorMathPoint EdgeReferenceData::ComputeMeanPoint(const List& iItems) {
  std::vector<ZorMathPoint> points;
  for (const EdgeReferenceData* const item : iItems) points.push_back(Required(item)._Point);
  return ComputeMean(points);
}

double EdgeReferenceData::GetKey() const {
  if (_Level == 1) return _Point.X;
  if (_Level == 2) return _Point.Y;
  if (_Level == 3) return _Point.Z;
  ZorQelnull();
  return 0;
}

int EdgeReferenceData::CompareByLevel(const EdgeReferenceData& iFirst, const EdgeReferenceData& iSecond) {
  const double first = iFirst.GetKey(), second = iSecond.GetKey();
  return first < second ? -1 : first > second ? 1 : 0;
}

// A gap of exactly the tolerance doesn't begin a close run, but goes on with one.
void EdgeReferenceData::SplitByGap(const List& iSorted, List& oBefore, List& oClose, List& oAfter, double iTolerance) {
  // The copy is taken before the outputs are emptied, so the input may be one of them.
  const List sorted = iSorted;
  for (List* const part : {&oBefore, &oClose, &oAfter}) part->Empty();
  const int count = sorted.Size();
  const auto gapAfter = [&](int place) {
    return std::abs(Required(sorted[place + 1]).GetKey() - Required(sorted[place]).GetKey());
  };
  // With tolerance 1, the keys 0, 5, 5.5, 6.5, 9 give 0 before, then 5, 5.5 and 6.5 as close,
  // since the gap of 1 continues the run, and 9 after. Only neighbours are compared, so a run can
  // be wider than the tolerance. Without a close pair all items end up before.
  int place = 1;
  while (place <= count && (place == count || gapAfter(place) >= iTolerance)) oBefore.Append(&Required(sorted[place++]));
  while (place <= count) {
    oClose.Append(sorted[place++]);
    if (place > count || gapAfter(place - 1) > iTolerance) break;
  }
  while (place <= count) oAfter.Append(&Required(sorted[place++]));
}

void EdgeReferenceData::OrderByLevel(const List& iItems, List& oOrdered, double iTolerance, int iLevel) {
  List rest = iItems;
  for (EdgeReferenceData* const item : rest) Required(item)._Level = iLevel;
  rest.Sort(
      [](EdgeReferenceData* const& first, EdgeReferenceData* const& second) { return CompareByLevel(*first, *second) < 0; });
  oOrdered.Empty();
  if (iLevel >= 3) {
    oOrdered = rest;
    return;
  }
  // Each round removes at least one item from the rest, so the loop ends. The recursion raises the
  // level of the close items only, and those after them still compare by the coordinate of this
  // call.
  while (rest.Size() > 0) {
    List before, close, after, ordered;
    SplitByGap(rest, before, close, after, iTolerance);
    if (close.Size() > 0) OrderByLevel(close, ordered, iTolerance, iLevel + 1);
    oOrdered.Append(before);
    oOrdered.Append(ordered);
    rest = after;
  }
}

// The result holds positions in the input, counted from 1: items with X 30, 10, 20 and a small
// tolerance give 2, 3, 1.
void EdgeReferenceData::ComputeOrder(const List& iItems, ZorRawCollint& oOrder, double iTolerance) {
  for (int place = 1; place <= iItems.Size(); ++place) Required(iItems[place])._Index = place;
  List ordered;
  OrderByLevel(iItems, ordered, iTolerance, 1);
  oOrder.Empty();
  for (const EdgeReferenceData* const item : ordered) oOrder.Append(item->_Index);
}
