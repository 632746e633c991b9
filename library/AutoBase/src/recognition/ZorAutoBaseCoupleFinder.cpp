/*
 * Links points of poly-line segmentations and makes couples of them. Run sorts the points into a
 * grid, links them and then turns the links into couples. GetPointsInBox records in _MetPoints the
 * points it hands out; CouplePoint keeps those whose grade refers to the point in hand and looks
 * for neighbours between which the grade changes sign. Links are stored with both partners, in the
 * coupling data that PreparePoints creates, so it must run first. The grid is dropped once the
 * linking is done.
 */
#include "AutoBase/ZorAutoBaseCoupleFinder.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseFaceCoupleSet.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseVoxelGrid.h"
#include "math/ZorMathTransformation.h"

using Data = ZorAutoBaseCouplingDynamicData;
using Finder = ZorAutoBaseCoupleFinder;
using Point = ZorAutoBasePolyPoint;

Data* Data::AsCouplingDynamicData() { return this; }
void Data::AddLinkedPoint(Point* iPoint) {
  // A pair may be found from either side, so a partner that is already there is not added again.
  if (!_LinkedPoints.Locate(iPoint)) _LinkedPoints.Append(iPoint);
}

// The points by the cell in which they lie. Only cells with points take room.
struct Finder::PointGrid {
  struct Entry {
    ZorMathPoint Place;
    Point* Object;
    ZorAutoBaseCouplingMark Mark;
  };
  using Cell = std::array<int, 3>;

  PointGrid(const ZorMathBox& iBox, const std::array<double, 3>& iSizes, double iTolerance)
      : PointGrid(iBox.GetLow(), iBox.GetHigh() - iBox.GetLow(), iSizes, iTolerance) {}
  PointGrid(const ZorMathPoint& iLow, const ZorMathVector& iExtent, const std::array<double, 3>& iSizes, double iTolerance)
      : Counts{Count(iExtent.X, iSizes[0], iTolerance), Count(iExtent.Y, iSizes[1], iTolerance),
               Count(iExtent.Z, iSizes[2], iTolerance)},
        Grid(iLow, Size(iExtent.X, Counts[0]), Size(iExtent.Y, Counts[1]), Size(iExtent.Z, Counts[2]), Counts[0], Counts[1],
             Counts[2]) {}
  static int Count(double iExtent, double iSize, double iTolerance) {
    // Rounded down, so that dividing doesn't make cells smaller than asked: extent 10 and size 3
    // give 3 cells, 3.33 wide. The cap of 1e5 comes before the cast and keeps the keys of KeyOf
    // within long long. A size within the tolerance gives one cell.
    return iSize > iTolerance ? std::max(static_cast<int>(std::min(iExtent / iSize, 1e5)), 1) : 1;
  }
  // A flat extent gets width 1, since finding a cell divides by its size.
  static double Size(double iExtent, int iCount) { return iExtent > 0 ? iExtent / iCount : 1; }

  Cell CellOf(const ZorMathPoint& iPlace) const {
    Cell cell{};
    Grid.GetCellIndices(iPlace, cell[0], cell[1], cell[2], true);
    return cell;
  }
  long long KeyOf(const Cell& iCell) const {
    // With counts 2, 3 and 4, cell 1, 2, 3 has the key (1 * 3 + 2) * 4 + 3 = 23, the last of 24.
    return (static_cast<long long>(iCell[0]) * Counts[1] + iCell[1]) * Counts[2] + iCell[2];
  }

  // Must stay declared before Grid, whose initializer reads it.
  Cell Counts;
  ZorAutoBaseVoxelGrid Grid;
  std::unordered_map<long long, std::vector<Entry>> Points;
};

Finder::ZorAutoBaseCoupleFinder(ZorTopOracle* iOracle, int iKind) : ZorOracleObject(iOracle), _Kind(iKind) {}
Finder::~ZorAutoBaseCoupleFinder() = default;

void Finder::SetProgressBar(ZorQelProgressBar* iBar, int iStep) {
  _ProgressBar = iBar;
  _ProgressStep = iStep;
}

ZorMathPoint Finder::GetPlace(const Point* iPoint) const {
  ZorMathPoint place;
  iPoint->GetPoint(place);
  return _Transformation ? *_Transformation * place : place;
}
void Finder::GetPointsInBox(const ZorMathBox& iBox, ZorListPtr<Point>& ioPoints, const ZorAutoBaseCouplingMark& iMark) const {
  if (!_Grid) return ZorQelnull();
  if (iBox.IsEmpty()) return;
  // CellOf clamps, so a box beyond the grid still searches border cells; the test of each place
  // then decides.
  const PointGrid::Cell low = _Grid->CellOf(iBox.GetLow()), high = _Grid->CellOf(iBox.GetHigh());
  for (int i = low[0]; i <= high[0]; ++i)
    for (int j = low[1]; j <= high[1]; ++j)
      for (int k = low[2]; k <= high[2]; ++k) {
        const auto cell = _Grid->Points.find(_Grid->KeyOf({i, j, k}));
        if (cell == _Grid->Points.end()) continue;
        for (const PointGrid::Entry& entry : cell->second)
          if (entry.Mark == iMark && iBox.IsContaining(entry.Place, 0)) {
            ioPoints.Append(entry.Object);
            // Noted for CouplePoint. Repeated calls may note a point more than once, which is
            // sorted out there.
            _MetPoints.push_back(entry.Object);
          }
      }
}

void Finder::Run(ZorListPtrZorAutoBasePolyPointCouple& ioCouples) {
  // Its destructor ends the debug call on each way out of Run, the early return included.
  struct Call {
    Call() { ZorAUTOOPDEBUG::CallOperator("Coupling", 1); }
    ~Call() { ZorAUTOOPDEBUG::EndCallOperator("Coupling"); }
  } const call;
  if (_Segmentations.Size() == 0) return;
  PreparePoints();
  CoupleAll();
  _Grid.reset();
  CreateCouples(ioCouples);
}

void Finder::PreparePoints() {
  _PointsBox = {};
  std::vector<PointGrid::Entry> entries;
  for (ZorAutoBasePolyLineSegmentation* const segmentation : _Segmentations) {
    const int count = segmentation->GetNbPolyPoints();
    for (int i = 1; i <= count; ++i) {
      Point* const point = segmentation->GetPolyPoint(i);
      auto* const data = new Data(segmentation, i);
      // With two points excluded at each end, an open line of ten excludes 1, 2, 9 and 10. They
      // can still be linked, but CreateCouples makes no couples of them.
      data->SetExcluded(!segmentation->IsClosed() && (i <= _NbExcludedAtEnds || i > count - _NbExcludedAtEnds));
      point->SetDynamicData(data);
      entries.push_back({GetPlace(point), point, GetMark(*point)});
      _PointsBox.AddInside(entries.back().Place);
    }
  }
  std::array<double, 3> sizes{};
  ComputeCellSizes(sizes);
  // Needs the finished box of all points, hence the second loop over the entries.
  _Grid = std::make_unique<PointGrid>(_PointsBox, sizes, Oracle()->Tolerance().Length());
  for (const PointGrid::Entry& entry : entries) _Grid->Points[_Grid->KeyOf(_Grid->CellOf(entry.Place))].push_back(entry);
}

void Finder::CoupleAll() {
  const int count = _Segmentations.Size();
  if (_ProgressBar) _ProgressBar->StartStep(_ProgressStep, count);
  for (int i = 1; i <= count; ++i) {
    ZorQelOutput::GetOut() << "Coupling in progress : " << i * 100. / count << "\n";
    const ZorAutoBasePolyLineSegmentation* const segmentation = _Segmentations[i];
    const auto isFiltered = [&] {
      const ZorAutoBasePolyLineSupport* const support = segmentation->GetPolyLine()->GetSupport();
      return _FaceFilter && !(support && _FaceFilter->ContainsAnyPersistentFace(support->GetFaces()));
    };
    // A line passed over here still has its points in the grid, where others may meet them.
    if (!segmentation->IsNoCoupling() && !isFiltered())
      for (int position = 1; position <= segmentation->GetNbPolyPoints(); ++position) {
        CouplePoint(segmentation->GetPolyPoint(position));
        if (position % 100 == 0) Oracle()->CheckForInterruption();
      }
    if (_ProgressBar) _ProgressBar->SetSubstep(i);
    Oracle()->CheckForInterruption();
  }
}

void Finder::CouplePoint(Point* iPoint) {
  if (_FaceFilter) {
    ZorListPtrZorFace faces;
    if (const ZorAutoBaseUVWContextSet* const contexts = iPoint->GetUVWContextSet()) contexts->GetFaces(faces);
    if (!_FaceFilter->ContainsAnyFace(faces)) return;
  }
  ZorListPtrZorAutoBasePolyLineSegmentation candidates;
  _MetPoints.clear();
  CollectCandidateSegmentations(iPoint, candidates);
  const double tolerance = Oracle()->Tolerance().Length();
  const auto gradeOf = [&](const Point* point) -> const ZorAutoBaseGrade* {
    Data* const data = point->GetCouplingDynamicData();
    // The data holds one grade, which may be left over from another point; it counts only if it
    // names iPoint.
    return data && data->GetGrade().GetObject() == iPoint ? &data->GetGrade() : nullptr;
  };
  // The points that stay have coupling data, so the loop below reads it without a test for null.
  std::erase_if(_MetPoints, [&](const Point* point) { return !gradeOf(point); });
  for (const ZorAutoBasePolyLineSegmentation* const candidate : candidates) {
    std::vector<int> graded;
    for (const Point* const point : _MetPoints)
      if (const Data* const data = point->GetCouplingDynamicData(); data->GetSegmentation() == candidate)
        graded.push_back(data->GetPosition());
    std::sort(graded.begin(), graded.end());
    // A point met twice is tried once, and neighbours come in the order of the line.
    graded.erase(std::unique(graded.begin(), graded.end()), graded.end());
    ZorListPtr<Point> before, after;
    const int count = candidate->GetNbPolyPoints();
    for (const int position : graded) {
      if (position == count && !candidate->IsClosed()) continue;
      // On a closed line the last point is followed by the first: with 5 points, 5 % 5 + 1 = 1.
      Point *const first = candidate->GetPolyPoint(position), *const second = candidate->GetPolyPoint(position % count + 1);
      const ZorAutoBaseGrade *const ofFirst = gradeOf(first), *const ofSecond = gradeOf(second);
      if (!ofSecond) continue;
      const double from = ofFirst->GetValue(), to = ofSecond->GetValue();
      // Skips neighbours that both lie clearly on one side. With tolerance 0.001, grades 0.5 and
      // 0.2 are skipped, while 0.5 and -0.2, or 0.0005 and 0.2, are taken.
      if (std::abs(from) > tolerance && std::abs(to) > tolerance && (from > 0) == (to > 0)) continue;
      before.Append(first);
      after.Append(second);
    }
    Point* const partner = ChoosePartner(iPoint, before, after);
    Data* const ofPartner = partner ? partner->GetCouplingDynamicData() : nullptr;
    if (!ofPartner) continue;
    ofPartner->AddLinkedPoint(iPoint);
    iPoint->GetCouplingDynamicData()->AddLinkedPoint(partner);
  }
}

static ZorAutoBaseColor GetDisplayColor(const ZorAutoBasePolyPointCouple& iCouple) {
  switch (iCouple.GetKind()) {
    case 1:
    case 6:
      return {15, 15, 0};
    case 2:
      return {0, 15, 0};
    case 3:
      return {0, 15, 15};
    case 5:
      return {7, 7, 7};
    case 7:
      return {3, 0, 15};
    case 9:
      return {0, 0, 0};
    default:
      return {15, 0, 15};
  }
}

void Finder::CreateCouples(ZorListPtrZorAutoBasePolyPointCouple& ioCouples) {
  const bool isShown = ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled();
  for (const ZorAutoBasePolyLineSegmentation* const segmentation : _Segmentations)
    for (int i = 1; i <= segmentation->GetNbPolyPoints(); ++i) {
      Point* const point = segmentation->GetPolyPoint(i);
      Data* const data = point->GetCouplingDynamicData();
      if (data->IsProcessed()) continue;
      data->SetProcessed(true);
      for (Point* const partner : data->GetLinkedPoints()) {
        Data* const ofPartner = partner->GetCouplingDynamicData();
        // The link back stays when either point is excluded, but then the partner's turn stops
        // here as well.
        if (!ofPartner || data->IsExcluded() || ofPartner->IsExcluded()) continue;
        // Without this the partner's turn would make the same couple again.
        ofPartner->RemoveLinkedPoint(point);
        ZorAutoBasePolyPointCouple* const couple = CreateCouple(point, partner);
        // Ends the whole run; couples appended so far stay in the list.
        if (!couple) return ZorQelnull();
        if (isShown) couple->Show(GetDisplayColor(*couple));
        ioCouples.Append(couple);
      }
    }
}
