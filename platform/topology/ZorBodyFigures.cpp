/*
 * Measures a body and compares two sets of measures. The constructor takes counts, lengths and
 * areas from the cells and asks the geometry engine only for the volume; IsAlike then goes from
 * counts to sizes to the corners of the boxes and stops at the first difference.
 */
#include "topology/ZorBodyFigures.h"

#include <BRepCheck_Analyzer.hxx>
#include <cmath>

#include "engine/VolumeProperties.h"
#include "engine/ZorEngineAccess.h"

bool ZorIsSoundBody(const ZorBody& iBody) {
  bool isSound = false;
  CallEngine("check of a body", [&] { isSound = BRepCheck_Analyzer(ShapeOf(&iBody)).IsValid(); });
  return isSound;
}

static double GetVolume(const ZorBody& iBody) {
  double volume = 0;
  CallEngine("volume", [&] { volume = FindVolume(ShapeOf(&iBody), 1e-7); });
  return volume;
}

ZorBodyFigures::ZorBodyFigures(const ZorBody& iBody) : Box(iBody.GetBoundingBox()) {
  for (const int dimension : {0, 1, 2, 3}) Cells[dimension] = iBody.GetCells(dimension).Size();
  // Length sums the edges of the body, not of each face, so an edge between two faces counts once.
  for (const ZorEdge* edge : iBody.GetCells<ZorEdge>()) Length += edge->GetLength();
  for (const ZorFace* face : iBody.GetCells<ZorFace>()) Area += face->GetArea();
  // Bodies without a volume cell keep 0 and spare the engine the work.
  if (Cells[3] > 0) Volume = GetVolume(iBody);
}

bool ZorBodyFigures::IsAlike(const ZorBodyFigures& iOther, double iTolerance) const {
  static constexpr double relative = 1e-6;
  // With 12 edges and a tolerance of 0.001, lengths of 1000 and 1000.01 are near: 0.001 * 13 plus
  // about 0.001 allows 0.014.
  const auto areNear = [](double first, double second, double tolerance) {
    return std::abs(first - second) <= tolerance + relative * std::max(std::abs(first), std::abs(second));
  };
  // A border may move by the tolerance: that much times its length changes the area, times the area the volume.
  if (!std::equal(Cells, Cells + 4, iOther.Cells) || !areNear(Length, iOther.Length, iTolerance * (1 + Cells[1])) ||
      !areNear(Area, iOther.Area, iTolerance * Length) || !areNear(Volume, iOther.Volume, iTolerance * Area))
    return false;
  ZorMathPoint corners[4];
  // The first two corners are of this box, the last two of the other. A box with corners never
  // matches one without.
  if (Box.GetExtremities(corners[0], corners[1]) != iOther.Box.GetExtremities(corners[2], corners[3])) return false;
  // Boxes enclose, they are not exact.
  const double slack = 10 * iTolerance + 0.01 * corners[0].DistanceTo(corners[1]);
  // For a diagonal of 100 and a tolerance of 0.001 each corner may be off by 1.01.
  return corners[0].DistanceTo(corners[2]) <= slack && corners[1].DistanceTo(corners[3]) <= slack;
}

void ZorBodyFigures::Dump(ZorQelOutput& ioOutput) const {
  ioOutput << "  vertices, edges, faces, volumes : ";
  for (const int count : Cells) ioOutput << count << " ";
  ioOutput << "\n  length : " << Length << "\n  area : " << Area << "\n  volume : " << Volume << "\n";
  ZorMathPoint low, high;
  if (!Box.GetExtremities(low, high)) return;
  ioOutput << "  box : ";
  for (const double value : {low.X, low.Y, low.Z, high.X, high.Y, high.Z}) ioOutput << value << " ";
  ioOutput << "\n";
}
