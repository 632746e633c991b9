#pragma once

#include <memory>

#include "topology/ZorBody.h"

// The part of a geodesic on one face, as points with their first and second derivative by length.
struct ZorGeodesicPiece {
  struct Node {
    double Length;  // along the piece
    ZorSurParam Param, First, Second;
  };
  ZorFace* Face = nullptr;
  std::vector<Node> Nodes;      // at least two
  ZorEdge* ExitEdge = nullptr;  // the border that it ends on; null at the end of the path, or at a pole
  double GetLength() const { return Nodes.back().Length; }
};

struct ZorGeodesicPath {
  std::vector<ZorGeodesicPiece> Pieces;
  double Length = 0;        // shorter than asked for when a free border was met
  bool IsAtBorder = false;  // one was
  bool IsEndless = false;   // too long for the model, and no border came: nothing else is told then
  ZorMathPoint End;
  ZorMathDirection EndDirection;
  ZorFace* EndFace = nullptr;  // from where it can be walked on
  ZorSurParam EndParam;
};

// The place on a path that is nearest to a point, and how far the point lies to its left, seen with the face's normal.
struct ZorGeodesicApproach {
  double Length = 0;  // along the path
  double Distance = ZorMathInfinite;
  double Offset = 0;
};

// Walks geodesics over the faces of a body: straight on across borders, as if both faces were laid flat. Or sections by planes.
// Keeps what it learns of the faces, so that the next shot costs less. The body must not change meanwhile.
class ZorPlatformAPI ZorGeodesicWalker {
 public:
  explicit ZorGeodesicWalker(const ZorBody* iBody);
  ~ZorGeodesicWalker();
  // The direction is projected on the face. No piece when it stands on the face, or leaves a free border at once, or when a
  // length beyond the model's size meets no border. The error is what a step may be off, as a share of its length.
  ZorGeodesicPath Walk(ZorFace* iFace, const ZorSurParam& iStart, const ZorMathVector& iDirection, double iLength,
                       double iError = 1e-13) const;
  // The section of the faces by the plane of that normal through the start, on the side to which the direction leads. Asked to
  // pass free borders, it goes on over holes and notches as the surface does there. No piece where the plane touches the face.
  ZorGeodesicPath WalkSection(ZorFace* iFace, const ZorSurParam& iStart, const ZorMathDirection& iNormal,
                              const ZorMathVector& iDirection, double iLength, bool iPassesBorders = false) const;
  // Every local approach of the path to the point, in the order of the path. Its start doesn't count, its end only at a free
  // border.
  static std::vector<ZorGeodesicApproach> FindApproaches(const ZorGeodesicPath& iPath, const ZorMathPoint& iPoint);

 private:
  class Implementation;
  std::unique_ptr<Implementation> _Implementation;
};
