#pragma once

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <TopoDS_Shape.hxx>
#include <array>
#include <memory>
#include <vector>

// Boxes round smaller and smaller parts of an edge or a face, made where they are asked for.
class CellBounds {
 public:
  explicit CellBounds(const TopoDS_Shape& iCell);

  struct Part {
    std::array<double, 3> Low, High;
    std::array<double, 4> Params;        // from and to along each parameter
    int First = 0;                       // of its two halves; 0 while they aren't made
    std::array<gp_XYZ, 9> Places;        // on it
    int Count = 0;                       // of these; 0 where they tell too little
    double Bulge = 0;                    // between them, at most
    double Beside = -1, Within = 1e300;  // gaps at which the part is known to lie beside the face, and not to
    double Size() const;
    // Whether a plane that lies in between, along the face, keeps another part away.
    bool IsBeside(const Part& iOther, double iGap) const;
  };
  const Part& operator[](int iPart) const { return _Parts[iPart]; }
  int Halve(int iPart);  // answers the first half, the other one comes next
  // Whether a part of a face's surface lies further than a gap beside the face itself.
  bool IsBesideFace(int iPart, double iGap);

 private:
  Part Bound(const std::array<double, 4>& iParams) const;
  std::array<std::array<double, 4>, 2> HalvesOf(const std::array<double, 4>& iParams) const;
  gp_Pnt PlaceAt(double iU, double iV) const;
  void DrawBorder();
  bool LiesBeside(const Part& iPart, double iGap);
  bool IsWithinBorder(const gp_XY& iPlace) const;

  std::unique_ptr<BRepAdaptor_Curve> _Curve;
  std::unique_ptr<BRepAdaptor_Surface> _Surface;
  std::array<std::vector<double>, 2> _Knots;  // between them it is smooth
  std::vector<Part> _Parts;
  struct BorderPiece {
    gp_XY From, To;
    double Bulge;
    bool IsBorder;  // else an edge within the face
  };
  std::vector<BorderPiece> _Border;  // of a face, once it is asked for
};

// Whether two cells stay further apart than a gap, but for vertices that they share. False too where that takes more steps.
struct CommonVertex {
  gp_XYZ Place;
  double Reach;  // what meets within it does so in the vertex
};
bool AreApart(CellBounds& ioBounds, CellBounds& ioOthers, double iGap, const std::vector<CommonVertex>& iCommon, int iMostSteps);
// The same for a point.
bool IsApart(CellBounds& ioBounds, const gp_XYZ& iPoint, double iGap);
