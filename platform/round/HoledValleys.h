#pragma once

#include <BRepClass3d_SolidClassifier.hxx>
#include <TopoDS_Wire.hxx>
#include <memory>
#include <optional>

#include "cut/TrimSew.h"
#include "round/RoundingView.h"

// Beside flat faces with more than one outline: others can't be such valleys.
std::vector<TopoDS_Edge> FindEdgesBesideHoles(const TopoDS_Shape& iSolid, std::vector<TopoDS_Edge> iEdges);

// What has come of them: the same whatever comes later in which order.
struct RoundedValleys {
  std::vector<TopoDS_Shape> Origins;
  std::optional<RoundingProgress> Progress;  // none where it didn't work
};

// The strip in a valley may cover a hole of a flat wall beside it in part alone: the hole reaches past the strip's end, or up to
// its other wall. No strip can be sewn in round that. The valley is then rounded where the hole is filled, and the matter that
// this adds comes to the solid with the hole cut out.
class HoledValleys {
 public:
  explicit HoledValleys(const RoundingView& iView);
  bool HasAny() const { return !_Valleys.empty(); }

  // The solid with its holes filled as far as the strips need it, and the valleys on it.
  struct FilledSolid {
    TopoDS_Shape Shape;
    std::vector<EdgeToRound> Valleys;
  };
  FilledSolid Fill() const;
  // What the rounded one has more than that, on the solid itself. Null shape where nothing comes of it.
  struct AddedMatter {
    TrimSewResult Result;
    StripCluster Strips;
  };
  AddedMatter Add(const TopoDS_Shape& iFilled, const TopoDS_Shape& iRounded) const;
  std::vector<TopoDS_Shape> GetOrigins() const;  // of the valleys

 private:
  bool AddHoles(int iEdge, int iFace);
  bool AddHole(const TopoDS_Wire& iRim, int iFace, double iRadius);
  std::vector<TopoDS_Face> FindIslands(const TopoDS_Face& iLid, int iFace) const;
  bool IsAnyHeldUp() const;
  double FindReach() const { return 1e-2 * _View.Task.SmallestRadius(); }  // beyond which cells have nothing in common
  std::vector<TopoDS_Shape> SupportsOf(const TopoDS_Face& iNew) const;

  const RoundingView _View;
  const SharpSolid& _Solid;
  std::vector<int> _Valleys;
  TopTools_MapOfShape _Seen, _Rims;                      // wires: looked at, and those of holes
  std::vector<TopoDS_Shape> _Lids;                       // in their place
  TopTools_ListOfShape _Plugs, _Mouths;                  // in the holes, and all in front of them
  std::unique_ptr<BRepClass3d_SolidClassifier> _Matter;  // made when first asked: that looks at all faces
};
