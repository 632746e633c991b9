#pragma once

#include <memory>
#include <vector>

#include "ZorBrindleExport.h"
#include "math/ZorMathPoint.h"
#include "system/ZorList.h"
#include "system/ZorQelVirtual.h"

class ZorAutoFilletScan;
class ZorBody;
class ZorGeoFactory;
class ZorQelOutput;
class ZorTopData;
class ZorWire;

// Runs of points with their normals that an operation shows before it works. One object holds runs of one type.
class ZorBrindleAPI ZorAutoBaseScan : public ZorQelVirtual {
 public:
  enum ScanType : int {};

  explicit ZorAutoBaseScan(ScanType iType) : _Type(iType) {}
  // All points one after the other, three numbers each; a run begins at its start, counted from 1. Runs that the arrays don't
  // hold are left out, with a null report.
  ZorAutoBaseScan(ScanType iType, int iNumberOfPoints, const ZorRawCollint& iPointsOfScans, const ZorRawCollint& iStarts,
                  const ZorRawColldouble& iCoordinates, const ZorRawColldouble& iNormals);
  virtual ZorAutoFilletScan* GetAsAutoFilletScan();
  std::unique_ptr<ZorAutoBaseScan> Clone() const { return std::make_unique<ZorAutoBaseScan>(*this); }

  ScanType GetType() const { return _Type; }
  void AddPoint(const ZorMathPoint& iPoint, const ZorMathVector& iNormal);  // to the current run
  void EndOfScan() { _BeginsScan = true; }

  int GetNumberOfScans() const { return static_cast<int>(_Scans.size()); }
  int GetNumberOfPointsInScan(int iScan) const;
  void GetPoint(int iScan, int iPoint, ZorMathPoint& ioPoint, ZorMathVector& ioNormal) const;

  bool IsEqualTo(const ZorAutoBaseScan* iOther, double iTolerance) const;    // for each coordinate
  void GenerateCode(ZorQelOutput& ioOutput, const char* iName) const;        // source text that makes it again
  ZorBody* CreateBody(ZorGeoFactory* iFactory, ZorTopData& iTopData) const;  // a wire for each run of two points or more

 protected:
  // Null when there is no wire through the run.
  ZorBody* CreateScanBody(ZorGeoFactory* iFactory, ZorTopData& iTopData, int iScan, ZorWire*& oWire) const;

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
using ZorListPtrZorAutoBaseScan = ZorListPtr<ZorAutoBaseScan>;
