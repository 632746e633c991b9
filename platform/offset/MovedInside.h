#pragma once

#include <BRepClass3d_SolidClassifier.hxx>
#include <vector>

#include "offset/MovedSkin.h"
#include "offset/WaysOfCells.h"
#include "topology/ZorBody.h"

// Tells what lies within a solid whose faces have moved, without that solid.
class MovedInside {
 public:
  MovedInside(const ZorBody* iSolid, const FaceMoves& iMoves, const MovedSkin& iSkin);
  bool Contains(const gp_XYZ& iPoint);
  // How far a point of a moved surface lies from where the face itself has moved to. Faces count as in the skin.
  double FindDistance(int iFace, const gp_Pnt& iPoint) const;

 private:
  struct Face {
    ZorFace* Cell;
    MovedSheet Sheet;  // standing still: then round ones know no tips
    double Move;
    std::vector<gp_XY> Starts;  // of searches on free-form surfaces
    gp_XY StartFor(const gp_XYZ& iPoint) const;
  };
  bool IsInSolid(const gp_XYZ& iPoint);

  const WaysOfCells _Ways;
  std::vector<Face> _Faces;
  BRepClass3d_SolidClassifier _Classifier;
};

// The middle of a face, then the points of its border one after the other.
std::vector<gp_XYZ> TakeBorder(const MovedSkin& iSkin, const MovedFace& iFace);
