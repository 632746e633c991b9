/*
 * Keeps scans as lists of points with normals and turns them into code or into wire bodies. The
 * constructor cuts flat arrays into scans by way of AddPoint and EndOfScan, and GenerateCode
 * writes the same flat layout back. Callers number scans and points from 1, while the vectors
 * inside count from 0. CreateBody gathers the wires that CreateScanBody makes scan by scan.
 */
#include "ZorAutoBaseScan.h"

#include "build/ZorTopWire.h"
#include "topology/ZorBody.h"

using Scan = ZorAutoBaseScan;

// Counts and starts that don't fit the arrays are reported and only that scan is skipped, so the
// later scans keep their data but move up in number.
Scan::ZorAutoBaseScan(ScanType iType, int iNumberOfPoints, const ZorRawCollint& iPointsOfScans, const ZorRawCollint& iStarts,
                      const ZorRawColldouble& iCoordinates, const ZorRawColldouble& iNormals)
    : _Type(iType) {
  // Points still available to the scans, limited by the shortest of the three sources.
  int left = std::min({iNumberOfPoints, iCoordinates.Size() / 3, iNormals.Size() / 3});
  for (int scan = 1; scan <= iPointsOfScans.Size(); ++scan) {
    const int count = iPointsOfScans[scan];
    // A start is the index from 1 of the scan's first number, not of its first point. A missing
    // start becomes 0 and is refused below.
    const int start = scan <= iStarts.Size() ? iStarts[scan] : 0;
    // With 12 numbers and 2 points the last possible start is 12 + 1 - 6 = 7, which reads 7 to 12.
    // Testing count against left first also bounds it before it is multiplied by 3.
    if (count < 1 || count > left || start < 1 || start > std::min(iCoordinates.Size(), iNormals.Size()) + 1 - 3 * count) {
      ZorQelnull();
      continue;
    }
    left -= count;
    for (int at = start; at < start + 3 * count; at += 3)
      AddPoint({iCoordinates[at], iCoordinates[at + 1], iCoordinates[at + 2]},
               {iNormals[at], iNormals[at + 1], iNormals[at + 2]});
    EndOfScan();
  }
}

ZorAutoFilletScan* Scan::GetAsAutoFilletScan() { return nullptr; }

// The first point opens the scan, so ending a scan that got no points adds no empty one here.
void Scan::AddPoint(const ZorMathPoint& iPoint, const ZorMathVector& iNormal) {
  if (_BeginsScan) _Scans.emplace_back();
  _BeginsScan = false;
  _Scans.back().push_back({iPoint, iNormal});
}

int Scan::GetNumberOfPointsInScan(int iScan) const {
  if (HasScan(iScan)) return static_cast<int>(_Scans[static_cast<std::size_t>(iScan) - 1].size());
  ZorQelnull();
  return 0;
}

// Outside of the range both outputs keep the values they came with.
void Scan::GetPoint(int iScan, int iPoint, ZorMathPoint& ioPoint, ZorMathVector& ioNormal) const {
  if (!HasScan(iScan) || iPoint < 1 || iPoint > GetNumberOfPointsInScan(iScan)) {
    ZorQelnull();
    return;
  }
  const Place& place = _Scans[static_cast<std::size_t>(iScan) - 1][static_cast<std::size_t>(iPoint) - 1];
  ioPoint = place.Point;
  ioNormal = place.Normal;
}

// Compares each coordinate by itself: with tolerance 0.1 a difference of (0.1, 0.1, 0.1) passes,
// though it is about 0.17 long.
static bool IsNear(const ZorMathVector& iDifference, double iTolerance) {
  return std::abs(iDifference.X) <= iTolerance && std::abs(iDifference.Y) <= iTolerance && std::abs(iDifference.Z) <= iTolerance;
}

// Scans and points must come in the same order and number. The tolerance applies to normals as
// well as to points.
bool Scan::IsEqualTo(const Scan* iOther, double iTolerance) const {
  if (!iOther) {
    ZorQelnull();
    return false;
  }
  const auto isSamePlace = [&](const Place& place, const Place& other) {
    return IsNear(place.Point - other.Point, iTolerance) && IsNear(place.Normal - other.Normal, iTolerance);
  };
  const auto isSameScan = [&](const std::vector<Place>& scan, const std::vector<Place>& other) {
    return std::ranges::equal(scan, other, isSamePlace);
  };
  return _Type == iOther->_Type && std::ranges::equal(_Scans, iOther->_Scans, isSameScan);
}

// "  static int NameTab[2] = {1, 2};" and the list made from it, ten numbers to a line.
template <class T>
static void WriteArray(ZorQelOutput& ioOutput, const char* iType, const char* iList, const char* iName,
                       const std::vector<T>& iValues) {
  ioOutput << "    static " << iType << " " << iName << "Tab[" << iValues.size() << "] = {";
  for (std::size_t i = 0; i < iValues.size(); ++i) {
    if (i > 0) ioOutput << ", ";
    if ((i + 1) % 10 == 0) ioOutput << "\n      ";
    ioOutput << iValues[i];
  }
  ioOutput << "};\n";
  ioOutput << "    " << iList << " " << iName << "(" << iName << "Tab, " << iValues.size() << ");\n";
}

void Scan::GenerateCode(ZorQelOutput& ioOutput, const char* iName) const {
  std::vector<int> counts, starts;
  std::vector<double> coordinates, normals;
  const auto append = [](std::vector<double>& values, const auto& place) {
    values.insert(values.end(), {place.X, place.Y, place.Z});
  };
  for (const std::vector<Place>& scan : _Scans) {
    counts.push_back(static_cast<int>(scan.size()));
    // Taken before the points are added: scans of 2 and 3 points start at 1 and 7, just as the
    // constructor reads them.
    starts.push_back(static_cast<int>(coordinates.size()) + 1);
    for (const Place& place : scan) {
      append(coordinates, place.Point);
      append(normals, place.Normal);
    }
  }
  ioOutput << "  ZorAutoBaseScan *" << iName << " = NULL;\n  if(!" << iName << ")\n  {\n";
  ioOutput << "    int NbPoints = " << coordinates.size() / 3 << ";\n";
  WriteArray(ioOutput, "int", "ZorListOfInt", "NumberOfPointsByScan", counts);
  WriteArray(ioOutput, "int", "ZorListOfInt", "ScanStart", starts);
  WriteArray(ioOutput, "double", "ZorListOfDouble", "Coords", coordinates);
  WriteArray(ioOutput, "double", "ZorListOfDouble", "Normals", normals);
  ioOutput << "    " << iName << " = new ZorAutoBaseScan(NbPoints, NumberOfPointsByScan, ScanStart, Coords, Normals);\n  }\n";
}

// Null without a report when fewer than two distinct points remain. The wire in oWire is a domain
// of the returned body, not a separate object to dispose of.
ZorBody* Scan::CreateScanBody(ZorGeoFactory* iFactory, ZorTopData& iTopData, int iScan, ZorWire*& oWire) const {
  oWire = nullptr;
  if (!iFactory || !HasScan(iScan)) {
    ZorQelnull();
    return nullptr;
  }
  std::vector<ZorTemporary<ZorPoint>> points;
  // The distance is taken from the last point kept, not the last one read. With a resolution of
  // 0.001, points at 0, 0.0006 and 0.0012 leave the first and the third.
  for (const Place& place : _Scans[static_cast<std::size_t>(iScan) - 1])
    // There is no line between points that coincide.
    if (points.empty() || points.back()->GetMathPoint().DistanceTo(place.Point) > iFactory->GetResolution())
      points.emplace_back(iFactory->CreatePoint(place.Point));
  if (points.size() < 2) return nullptr;

  std::vector<ZorTemporary<ZorLine>> lines;
  std::vector<ZorLimitedCurve> segments;
  for (std::size_t i = 1; i < points.size(); ++i) {
    lines.emplace_back(iFactory->CreateLine(points[i - 1].get(), points[i].get()));
    segments.push_back({lines.back().get(), lines.back()->GetLimits(), 1});
  }
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(iFactory, &iTopData, segments));
  wire->Run();
  ZorBody* const body = wire->GetResult();
  if (body) oWire = static_cast<ZorWire*>(body->GetDomain(1));
  return body;
}

// A scan that yields no wire is left out, so domain numbers may fall behind scan numbers: if scan
// 2 is a single point, the wire of scan 3 is the second domain.
ZorBody* Scan::CreateBody(ZorGeoFactory* iFactory, ZorTopData& iTopData) const {
  if (!iFactory) {
    ZorQelnull();
    return nullptr;
  }
  ZorTemporary<ZorBody> body(iFactory->CreateBody());
  for (int scan = 1; scan <= GetNumberOfScans(); ++scan) {
    ZorWire* wire = nullptr;
    // Lives until the end of the round, so its wire is added to the common body while it still
    // exists.
    const ZorTemporary<ZorBody> scanBody(CreateScanBody(iFactory, iTopData, scan, wire));
    if (wire) body->AddDomain(wire);
  }
  return body.release();
}
