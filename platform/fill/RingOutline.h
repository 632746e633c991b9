#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <gp_XYZ.hxx>
#include <vector>

#include "system/ZorExport.h"

struct RingSide {
  TopoDS_Edge Edge;
  TopoDS_Face Support;  // what closes the ring continues this face smoothly; none: it only holds the edge
};

// A place on the ring, with the unit normal of the support there; no normal where only the place counts.
struct RingPoint {
  gp_XYZ Point, Normal{0, 0, 0};
  double Tolerance = 0;   // mm; what fills the ring may pass by that far
  gp_XYZ Along{0, 0, 0};  // unit tangent, as the ring runs
  bool IsTangent() const { return Normal.SquareModulus() > 0; }
};

// The sides in the order in which they follow each other. The normals of all supports point to one side of what fills the ring,
// that of the first support as the face itself is oriented.
class ZorPlatformAPI RingOutline {
 public:
  struct Link {
    std::size_t Side;   // number in the list given
    bool IsReversed;    // the ring runs against the curve
    double NormalSign;  // 0 without support
    gp_XYZ Start, End;  // in the ring's sense
  };
  explicit RingOutline(const std::vector<RingSide>& iSides);

  const std::vector<RingSide>& GetSides() const { return _Sides; }
  const std::vector<Link>& GetLinks() const { return _Links; }
  double GetLength() const { return _Length; }
  double GetWidestJoint() const { return _WidestJoint; }  // between the ends that follow each other
  const gp_XYZ& GetArea() const { return _Area; }  // normal to the ring's mean plane, counter-clockwise, as long as its area
  // Where the supports end at the ring: 1 when they lie to its right, seen with the normals, so that the left is open; -1 the
  // other way round. 0 when they go on beneath or there are none.
  int FindOpenSide() const;
  // Ends included, so that each corner comes twice. Crowded, below 1, they lie closer there.
  std::vector<RingPoint> Sample(int iStepsPerSide, double iCrowding = 0) const;
  // Of such points, where there is no support as the corners at the side's ends suggest them.
  std::vector<gp_XYZ> EstimateNormals(const std::vector<RingPoint>& iPoints) const;

 private:
  void ChainSides();
  void AlignNormals();
  void AddPoints(const Link& iLink, int iSteps, std::vector<RingPoint>& ioPoints, double iCrowding = 0) const;

  std::vector<RingSide> _Sides;
  std::vector<Link> _Links;
  double _Length = 0, _WidestJoint = 0;
  gp_XYZ _Area{0, 0, 0};
  bool _IsClockwise = false;  // seen with the normals
};
