/*
 * Cuts a stretch of a poly-line into runs of points that share a property, such as having couples
 * or having the same confrontation index. The poly-line must be set first, then the stretch, once,
 * by either InitSubInterval or SetSubInterval. The split methods differ in their test and all go
 * through AppendRuns, whose pieces are segmentations themselves and can be split again.
 */
#include "AutoBase/ZorAutoBasePolyLineSegmentation.h"

#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"

using Segmentation = ZorAutoBasePolyLineSegmentation;

const char* Segmentation::GetClassNameW() const { return "ZorAutoBasePolyLineSegmentation"; }

void Segmentation::SetPolyLine(ZorAutoBasePolyLine* iPolyLine) {
  if (!iPolyLine) ZorQelnull();
  _PolyLine = iPolyLine;
}

ZorAutoBasePolyLine* Segmentation::GetPolyLine() const {
  if (!_PolyLine) ZorQelnull();
  return _PolyLine;
}

void Segmentation::InitSubInterval() {
  if (_SubInterval) AutoFilletInternalError();
  if (!GetPolyLine()) return;
  _SubInterval = _PolyLine->CreateSubInterval(1);
  _SubInterval->SetFull();
}

void Segmentation::SetSubInterval(const ZorAutoBaseSubInterval* iSubInterval) {
  if (_SubInterval) AutoFilletInternalError();
  if (iSubInterval)
    _SubInterval = iSubInterval->Clone();
  else
    ZorQelnull();
}

bool Segmentation::IsClosed() const {
  if (!_SubInterval) ZorQelnull();
  return _SubInterval && _SubInterval->IsFullLoop();
}

int Segmentation::GetNbPolyPoints() const {
  if (!_SubInterval) ZorQelnull();
  return _SubInterval ? _SubInterval->GetNbIndices() : 0;
}

// The position counts from 1 within the stretch, not along the whole poly-line.
ZorAutoBasePolyPoint* Segmentation::GetPolyPoint(int iPosition) const {
  if (!GetPolyLine() || iPosition < 1 || iPosition > GetNbPolyPoints()) return nullptr;
  return _PolyLine->GetPolyPoint(_SubInterval->GetIndexAt(iPosition));
}

Segmentation* Segmentation::GetRoot() {
  Segmentation* root = this;
  // The climb ends after ten parents, so a ring of parents cannot keep it going; a deeper chain
  // yields the tenth one.
  for (int step = 0; step < 10 && root->_Parent; step++) root = root->_Parent;
  return root;
}

// Each piece keeps a plain pointer to this segmentation as its parent, so this one must outlive
// the pieces if GetRoot is called on them.
void Segmentation::SplitUncoupled(List& oSegmentations) {
  oSegmentations.clear();
  AppendRuns([](ZorAutoBasePolyPoint& point) { return point.GetNbCouples() == 0; }, this, oSegmentations);
}

void Segmentation::SplitCoupled(List& oSegmentations) {
  oSegmentations.clear();
  AppendRuns([](ZorAutoBasePolyPoint& point) { return point.GetNbCouples() > 0; }, this, oSegmentations);
}

void Segmentation::SplitByConfrontation(List& oSegmentations) {
  oSegmentations.clear();
  ZorAutoBasePolyLineSupport* const support = GetPolyLine() ? _PolyLine->GetSupport() : nullptr;
  if (!support) return;
  // Pieces come out grouped by index and not by position. Index 0 is included, so a support with
  // no sides still gets one round. With no parent, each piece is its own root.
  for (int side = 0; side <= support->GetNbConfrontationSides(); side++)
    AppendRuns([=](ZorAutoBasePolyPoint& point) { return point.GetConfrontationIndex() == side; }, nullptr, oSegmentations);
}

void Segmentation::AppendRuns(const std::function<bool(ZorAutoBasePolyPoint&)>& iIsWanted, Segmentation* iParent,
                              List& ioSegmentations) const {
  const int count = GetNbPolyPoints();
  if (count == 0 || !GetPolyLine()) return;
  ZorAutoBaseSubIntervalSet runs(Oracle(), _PolyLine->GetNbPolyPoints(), _PolyLine->IsClosed());
  bool isFirstWanted = false, isLastWanted = false;
  for (int position = 1; position <= count; position++) {
    ZorAutoBasePolyPoint* const point = GetPolyPoint(position);
    // Pieces are made only after the loop, so leaving here adds none.
    if (!point) return;
    isLastWanted = iIsWanted(*point);
    if (position == 1) isFirstWanted = isLastWanted;
    if (isLastWanted) runs.AddIndex(_SubInterval->GetIndexAt(position), 1);
  }
  // The run at the end of a loop goes on with the one at its start.
  if (IsClosed() && isFirstWanted && isLastWanted) runs.AddIndex(_SubInterval->GetStart(), 1);
  for (int run = 1; run <= runs.GetNbSubIntervals(); run++) {
    ioSegmentations.push_back(std::make_unique<Segmentation>(Oracle()));
    Segmentation& piece = *ioSegmentations.back();
    piece._PolyLine = _PolyLine;
    piece._Parent = iParent;
    // The set of runs is local, so each piece needs its own clone.
    piece._SubInterval = runs.GetSubInterval(run).Clone();
  }
}
