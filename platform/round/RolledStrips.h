#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <optional>

#include "round/BallRoller.h"

// Strips that balls have rolled on a solid, kept while it changes elsewhere: a ball knows only what it touches, and what lies
// beside that.
class RolledStrips {
 public:
  struct Way {  // what decides on a strip
    std::vector<TopoDS_Shape> Edges;
    double Radius;
    int Options;  // each caller has his own
  };
  struct Strip {
    BallStrip Rolled;  // without the borders where it stopped
    int Start;         // the edge, by its place on the way
  };
  std::optional<Strip> Find(const FaceNet& iNet, const Way& iWay) const;
  void Keep(const FaceNet& iNet, const Way& iWay, Strip iStrip);
  // Those beside the places are forgotten; the others lie on what became of their faces.
  void Follow(const std::vector<Bnd_Box>& iPlaces, const TopTools_DataMapOfShapeListOfShape& iImages);
  void Clear() { _Strips.clear(); }

 private:
  struct Known {
    Way Of;
    Strip Kept;  // its faces by their places here
    std::vector<TopoDS_Shape> Faces;
    std::vector<Bnd_Box> Reach;
  };
  std::vector<Known> _Strips;
};
