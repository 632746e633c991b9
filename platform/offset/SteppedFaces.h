#pragma once

#include <BRepBuilderAPI_MakeShape.hxx>

#include "offset/MovedFaces.h"
#include "topology/ZorBody.h"

// Planes of a solid that go another way than faces which continue them smoothly. No corner is at the right distance from both:
// the plane first goes with those faces, and then the rest of its way alone, with walls along its border.
class SteppedFaces {
 public:
  SteppedFaces(const ZorBody* iSolid, const FaceMoves& iMoves);
  bool IsNeeded() const { return !_Steps.empty(); }
  FaceMoves GetFirstMoves() const;  // refers to this object
  // The rest, on what has moved that far. Loses its shape when that fails.
  void Finish(MovedFacesResult& ioMoved) const;

 private:
  struct Step {
    TopoDS_Face Face;
    double First, Rest;
  };
  bool Raise(const Step& iStep, MovedFacesResult& ioMoved) const;

  const FaceMoves& _Moves;
  std::vector<Step> _Steps;
};

// What became of the images in another step.
void FollowImages(BRepBuilderAPI_MakeShape& iStep, MovedFacesResult& ioMoved);
