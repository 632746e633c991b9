#pragma once

#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "math/ZorMathPoint.h"
#include "system/ZorQelVirtual.h"

// Runs of points with their normals that an operation shows before it works. One object holds runs of one type.
class ZorBrindleTested ZorAutoBaseScan : public ZorQelVirtual {
 public:
  enum ScanType : int {};

  explicit ZorAutoBaseScan(ScanType iType) : _Type(iType) {}
  ScanType GetType() const { return _Type; }
  void AddPoint(const ZorMathPoint& iPoint, const ZorMathVector& iNormal);  // to the current run
  void EndOfScan() { _BeginsScan = true; }

  int GetNumberOfScans() const { return static_cast<int>(_Scans.size()); }
  int GetNumberOfPointsInScan(int iScan) const;
  void GetPoint(int iScan, int iPoint, ZorMathPoint& ioPoint, ZorMathVector& ioNormal) const;

 private:
  struct Place {
    ZorMathPoint Point;
    ZorMathVector Normal;
  };
  bool HasScan(int iScan) const { return iScan >= 1 && iScan <= GetNumberOfScans(); }

  ScanType _Type;
  bool _BeginsScan = true;
  std::vector<std::vector<Place>> _Scans;
};
