/*
 * Turns a frontier into a line of numbered points and answers queries on it, such as neighbours,
 * couples, support body and preview drawing. InitFromFrontier does the setup: it takes the
 * support, makes the points, notes whether the line is closed and builds the extract container.
 * Positions count from 1, so the entry in _Points is the position minus one. Previews group points
 * by segmentation key and write each group to the scan of that type.
 */
#include "AutoBase/ZorAutoBasePolyLine.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineSegmentation.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "DebugDisplay.h"
#include "PolyLineNodes.h"
#include "ZorAutoBaseScan.h"

using Line = ZorAutoBasePolyLine;

Line::ZorAutoBasePolyLine(ZorTopOracle* iOracle, ZorAutoBaseAtomicOperation* iAtomicOperation)
    : ZorAutoBaseAtomicOperationElement(iOracle, iAtomicOperation) {}
Line::~ZorAutoBasePolyLine() = default;

void Line::InitFromFrontier(ZorAutoBaseFrontier* ioFrontier, const ZorPersistentBody* iBody, bool iChecks,
                            ZorListPtrZorAutoBasePolyPoint* ioOutside) {
  if (!ioFrontier) {
    ZorQelnull();
    return;
  }
  _Support = ioFrontier->Support;
  if (_Support) _Support->AddPolyLine(this);
  CreatePolyPoints(*ioFrontier);
  _Closed = ioFrontier->IsClosed;
  // The check runs if it is asked for or if the caller wants the outside points listed, and it
  // needs a body: without one the setup ends here, before the extract container is made.
  if ((iChecks || ioOutside) && _Support && _Support->HasFreeBorder()) {
    if (!iBody) {
      ZorQelnull();
      return;
    }
    CheckFreeBorders(iBody, ioOutside);
  }
  _ExtractContainer = std::make_unique<ZorAutoBasePolyLineExtractContainer>(Oracle());
  _ExtractContainer->SetPolyLine(this);
  _ExtractContainer->InitSubInterval();
}

void Line::AppendPoint(std::unique_ptr<ZorAutoBasePolyPoint> iPoint) {
  _Points.push_back(std::move(iPoint));
  // Read after the push, the count is the position of the new point: the first gets 1.
  _Points.back()->SetIndex(GetNbPolyPoints());
}

void Line::CreatePolyPoints(ZorAutoBaseFrontier& ioFrontier) {
  PolyLineNodes nodes(ioFrontier, Oracle()->RetrieveThreadContext()->GetFactory()->GetResolution());
  ZorMathPoint first, last;
  for (const std::unique_ptr<ZorAutoBaseFrontierNode>& node : ioFrontier.Nodes) {
    const bool isEmpty = _Points.empty();
    // A node is judged against the first and last nodes kept, since dropped ones leave both
    // positions as they were. The first node has nothing to compare with and gets null.
    const PolyLineNodes::Answer answer = nodes.Judge(*node, isEmpty ? nullptr : &first, isEmpty ? nullptr : &last);
    if (answer == PolyLineNodes::Answer::Dropped) continue;
    auto point = std::make_unique<ZorAutoBasePolyPoint>();
    point->CreateContextFromFrontierNode(node.get(), this);
    // The point that fills a gap must be appended first, so that the indices follow the course of
    // the line. If none can be made, the gap stays.
    if (answer == PolyLineNodes::Answer::KeptAfterGap)
      if (auto between = point->CreateIntermediatePoint(_Points.back().get(), Oracle())) AppendPoint(std::move(between));
    AppendPoint(std::move(point));
    last = node->GetPosition();
    if (isEmpty) first = last;
  }
}

void Line::CheckFreeBorders(const ZorPersistentBody* iBody, ZorListPtrZorAutoBasePolyPoint* ioOutside) {
  ZorListPtrZorFace faces;
  _Support->GetFreeBorderFaces(faces);
  for (const std::unique_ptr<ZorAutoBasePolyPoint>& point : _Points)
    if (point->CheckInsideSupportFaces(Oracle()->RetrieveThreadContext(), Oracle(), iBody, faces) && ioOutside)
      ioOutside->Append(point.get());
}

ZorAutoBasePolyPoint* Line::GetPolyPoint(int iPosition) const {
  if (iPosition >= 1 && iPosition <= GetNbPolyPoints()) return _Points[static_cast<std::size_t>(iPosition) - 1].get();
  ZorQelnull();
  return nullptr;
}

ZorAutoBasePolyPoint* Line::GetNeighbourPoint(const ZorAutoBasePolyPoint* iPoint, int iDirection) const {
  if (!iPoint || (iDirection != 1 && iDirection != -1) || iPoint->GetPolyLine() != this) {
    ZorQelnull();
    return nullptr;
  }
  return iPoint->GetNeighbour(iDirection);
}

ZorAutoBasePolyLineSupport* Line::GetSupport() const {
  if (!_Support) ZorQelnull();
  return _Support;
}

ZorBody* Line::GetSupportBody(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody) {
  if (!iBody) {
    ZorQelnull();
    return nullptr;
  }
  // One body is kept, for the iBody asked for last. Asking for another releases it, so a pointer
  // returned earlier must not be used after that. iContext is not part of the key.
  if (_SupportBodyKey != iBody) _SupportBody.reset();
  if (!_SupportBody && GetSupport()) _SupportBody.reset(_Support->CreateBody(iContext, iBody));
  _SupportBodyKey = iBody;
  return _SupportBody.get();
}

ZorPersistentBody* Line::GetReferenceBody() const { return GetAtomicOperation()->GetReferenceBody(); }

std::unique_ptr<ZorAutoBaseSubInterval> Line::CreateSubInterval(int iStart) const {
  return std::make_unique<ZorAutoBaseSubInterval>(Oracle(), iStart, GetNbPolyPoints(), _Closed);
}

std::unique_ptr<ZorAutoBasePolyLineSegmentation> Line::CreateSegmentation() {
  auto segmentation = std::make_unique<ZorAutoBasePolyLineSegmentation>(Oracle());
  segmentation->SetPolyLine(this);
  segmentation->InitSubInterval();
  return segmentation;
}

bool Line::HasCouplingPoint() const {
  // Draft points count only once they have a couple; other active points count as they are.
  return std::ranges::any_of(
      _Points, [](const auto& point) { return point->IsActive() && (!point->IsDraftPoint() || point->GetNbCouples() > 0); });
}

ZorAutoBasePolyPoint* Line::FindCoupledPointInSubInterval(const ZorAutoBaseSubInterval* iSubInterval, int iDirection,
                                                          const ZorAutoBasePolyLineSegmentation* iOwn,
                                                          const ZorAutoBasePolyLineSegmentation* iOther, int iKind) const {
  if (iDirection != 1 && iDirection != -1) AutoFilletInternalError();
  ZorRawCollint indices;
  iSubInterval->GetIndices(indices);
  // Direction 1 reads the indices from the last to the first, -1 from the first on, and the first
  // point with a fitting couple ends the search.
  if (iDirection > 0) std::reverse(indices.begin(), indices.end());
  // Couples over steps and walls know the piece that was left without others.
  const auto isOf = [](const ZorAutoBasePolyPointCouple& couple, int side, const ZorAutoBasePolyLineSegmentation* wanted) {
    return couple.GetSegmentation(side) == wanted || couple.GetRootSegmentation(side) == wanted;
  };
  for (const int index : indices) {
    const ZorAutoBasePolyPoint* const point = GetPolyPoint(index);
    if (!point) return nullptr;
    ZorAutoBasePolyPoint* found = nullptr;
    ZorListPtrZorAutoBasePolyPointCouple couples, others;
    point->SplitCouplesByKind(iKind, couples, others);
    for (const ZorAutoBasePolyPointCouple* const couple : couples) {
      // Sides are 1 and 2, so 3 - side is the opposite one. If several couples of the point fit,
      // the last one gives the answer.
      const int side = couple->GetSide(point);
      if (isOf(*couple, side, iOwn) && isOf(*couple, 3 - side, iOther)) found = couple->GetPoint(3 - side);
    }
    if (found) return found;
  }
  return nullptr;
}

void Line::FillPreviewScans(const ZorListPtr<ZorAutoBaseScan>& ioScans, const ZorListPtrZorAutoBasePolyPoint* iExcluded) const {
  if (ioScans.Size() == 0 || !HasCouplingPoint()) return;
  const auto isExcluded = [&](int index) { return iExcluded && iExcluded->Locate(GetPolyPoint(index)) != 0; };
  const auto keyOf = [&](int index) { return GetPolyPoint(index)->GetSegmentationKey(); };
  std::vector<ZorAutoBaseSubIntervalSet> sets(static_cast<std::size_t>(ioScans.Size()),
                                              ZorAutoBaseSubIntervalSet(Oracle(), GetNbPolyPoints(), _Closed));
  const auto findSet = [&](int key) -> ZorAutoBaseSubIntervalSet* {
    for (int scan = 1; scan <= ioScans.Size(); scan++)
      if (ioScans[scan]->GetType() == key) return &sets[static_cast<std::size_t>(scan) - 1];
    return nullptr;
  };
  // A closed line whose last point is not excluded starts with that point as the previous one, so
  // the first point is compared across the seam.
  const bool goesRound = _Closed && !isExcluded(GetNbPolyPoints());
  int previous = goesRound ? GetNbPolyPoints() : 0;
  int previousKey = goesRound ? keyOf(previous) : 0;
  for (int index = 1; index <= GetNbPolyPoints(); index++) {
    if (isExcluded(index)) {
      // A previous of 0 breaks the run, so the next point does not reach back over the excluded
      // one.
      previous = 0;
      continue;
    }
    const int key = keyOf(index);
    if (ZorAutoBaseSubIntervalSet* const set = findSet(key)) {
      // Where the key changes, the point before joins the new run as well, so the drawn pieces
      // touch. With keys 1, 1, 2, 2 on an open line, key 1 gets points 1 and 2, and key 2 gets 2,
      // 3 and 4.
      if (previous && previousKey != key) set->AddIndex(previous, 1);
      set->AddIndex(index, 1);
    }
    previous = index;
    previousKey = key;
  }
  // The run at the end of a loop goes on with the one at its start.
  if (goesRound && !isExcluded(1) && previousKey == keyOf(1))
    if (ZorAutoBaseSubIntervalSet* const set = findSet(previousKey)) set->AddIndex(1, 1);
  for (int scan = 1; scan <= ioScans.Size(); scan++)
    AddSubIntervalsToScan(sets[static_cast<std::size_t>(scan) - 1], *ioScans[scan]);
}

void Line::AddSubIntervalsToScan(const ZorAutoBaseSubIntervalSet& iSet, ZorAutoBaseScan& ioScan) const {
  for (int run = 1; run <= iSet.GetNbSubIntervals(); run++) {
    ZorRawCollint indices;
    iSet.GetIndices(run, indices);
    // A single run over a whole closed line gets its first point again at the end, so the loop is
    // drawn shut: 1, 2, 3 becomes 1, 2, 3, 1.
    if (iSet.GetNbSubIntervals() == 1 && _Closed && indices.Size() == GetNbPolyPoints()) indices.Append(indices[1]);
    for (const int index : indices) {
      const ZorAutoBasePolyPoint* const point = GetPolyPoint(index);
      if (!point) return;
      ZorMathPoint position;
      ZorMathVector normal;
      point->GetPoint(position);
      point->GetNormal(normal);
      normal.Normalize();
      ioScan.AddPoint(position, normal);
    }
    ioScan.EndOfScan();
  }
}

// Points of a draft tell by their colour why the line runs there.
static ZorAutoBaseColor GetDraftColor(const ZorAutoBasePolyPoint& iPoint) {
  const int type = iPoint.GetDraftType();
  if (type == 0) return {0, 0, 15};
  if (type == 2) return {0, 15, 0};
  if (type != 1) return {15, 15, 15};
  // Type 1 is told apart further by its obstacles: without any it has one colour, otherwise the
  // side decides.
  const ZorListPtr<ZorAutoBasePolyLineSupport>* const obstacles = iPoint.GetDraftFirstList();
  if (!obstacles || obstacles->Size() == 0) return {15, 0, 0};
  const short side = iPoint.GetDraftShortValue();
  return side == 1 ? ZorAutoBaseColor{0, 8, 0} : side == 2 ? ZorAutoBaseColor{8, 15, 15} : ZorAutoBaseColor{15, 8, 0};
}

void Line::ShowPoints(const ZorAutoBaseColor& iColor) const {
  for (const std::unique_ptr<ZorAutoBasePolyPoint>& point : _Points) {
    // Inactive points and those with couples are left out, so the trace shows what is still
    // uncoupled.
    if (!point->IsActive() || point->GetNbCouples() > 0) continue;
    const ZorAutoBaseColor color = point->IsDraftPoint() ? GetDraftColor(*point) : iColor;
    ZorMathPoint at;
    point->GetPoint(at);
    const std::string name = "  * point " + std::to_string(point->GetIndex());
    AutoFilletTrace((name + " " + DescribePlace(at) + " " + DescribeColor(color)).c_str());
  }
}
