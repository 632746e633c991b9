#pragma once

#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS_Face.hxx>
#include <gp_XYZ.hxx>
#include <optional>
#include <vector>

#include "round/RoundingPlan.h"
#include "system/ZorExport.h"

// In the surface's parameters, from the borders alone: exact where these are lines and arcs.
double AreaOfFlat(const TopoDS_Face& iForward);
// The same in space for cylinders, cones, balls and rings; none for others.
ZorPlatformAPI std::optional<double> AreaOfTurned(const TopoDS_Face& iForward);

// Tells what a solid's volume grows by when faces take the place of others. Most faces come again with the next try: what is
// known of them is kept.
class ZorPlatformAPI VolumeMeter {
 public:
  // No number where a face can't be measured.
  double FindChange(const std::vector<TopoDS_Shape>& iGone, const std::vector<TopoDS_Shape>& iNew,
                    const std::vector<MissingFace>& iMissing);

 private:
  static constexpr int fewFaces = 256;
  struct Cone {  // between a face and a point of its own
    gp_XYZ Point;
    double Volume;
    gp_XYZ Area;  // of the face, as a vector: another point changes the volume by that
  };
  static Cone Measure(const TopoDS_Face& iForward);
  double FindVolume(const TopoDS_Shape& iFace, const gp_XYZ& iPoint);  // between both

  NCollection_DataMap<TopoDS_Shape, Cone, TopTools_ShapeMapHasher> _Known;
  int _MostBeforeSweep = fewFaces;
};
