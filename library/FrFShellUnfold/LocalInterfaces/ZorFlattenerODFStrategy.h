#pragma once

#include "ZorFlattener.h"
#include "ZorSkinMesh.h"
#include "mesh/ZorPolyPlanarSectionOper.h"

// Unrolls a skin from a line. U is the place along the line, and V the way from there: straight to the skin, and on along the
// section that stands across the line. A section may cross holes of the skin. Where the skin has a notch, sections are in two
// pieces; what lies beyond is measured back from the far end of the next whole section.
class ZorFlattenerODFStrategy final : public ZorFlattener {
 public:
  // The mesh must outlive it.
  ZorFlattenerODFStrategy(const ZorSkinMesh& iMesh, const ZorMathPoint& iOrigin, const ZorMathVector& iDirection);
  int Run(double*) override;  // 0; raises an input error for sections in more pieces
  int GetUVforVertex(int iVertex, double& oU, double& oV) override;

  // After the run. The whole way from the line to the far end of the skin, by the place along the line, which rises.
  std::vector<std::pair<double, double>> GetGirths() const;
  void MeasureBackFrom(double iGirth);  // V counts from there, towards the line

 private:
  struct Place {
    double U = 0, V = 0;
    double Rest = 0;         // from the vertex to the far end of its piece
    double GapDistance = 0;  // from the line to the middle between both pieces
    int Pieces = 0;
    bool IsWhole = false;         // its section is in one piece
    bool IsInFirstPiece = false;  // of two
  };
  using Wire = ZorPolyPlanarSectionOper::Wire;
  Place Measure(const ZorMathPoint& iPoint, const ZorMathPoint& iFoot, std::vector<Wire> iWires) const;
  std::vector<std::vector<ZorMathPoint>> JoinAcrossHoles(const std::vector<Wire>& iWires) const;
  void MeasureBeyondNotches();
  double GetDistance(const ZorMathPoint& iPoint) const;

  const ZorSkinMesh& _Mesh;
  ZorMathPoint _Origin;
  ZorMathDirection _Direction;
  std::vector<ZorMathBox> _Holes;
  std::vector<Place> _Places;
};
