#include "AutoBase/ZorAutoBaseScan.h"

#include "system/ZorError.h"

void ZorAutoBaseScan::AddPoint(const ZorMathPoint& iPoint, const ZorMathVector& iNormal) {
  if (_BeginsScan) _Scans.emplace_back();
  _BeginsScan = false;
  _Scans.back().push_back({iPoint, iNormal});
}

int ZorAutoBaseScan::GetNumberOfPointsInScan(int iScan) const {
  if (HasScan(iScan)) return static_cast<int>(_Scans[static_cast<std::size_t>(iScan) - 1].size());
  ZorQelnull();
  return 0;
}

void ZorAutoBaseScan::GetPoint(int iScan, int iPoint, ZorMathPoint& ioPoint, ZorMathVector& ioNormal) const {
  if (!HasScan(iScan) || iPoint < 1 || iPoint > GetNumberOfPointsInScan(iScan)) {
    ZorQelnull();
    return;
  }
  const Place& place = _Scans[static_cast<std::size_t>(iScan) - 1][static_cast<std::size_t>(iPoint) - 1];
  ioPoint = place.Point;
  ioNormal = place.Normal;
}
