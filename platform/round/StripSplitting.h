#pragma once

#include <BRepTools_ReShape.hxx>
#include <Bnd_Box.hxx>
#include <Geom_Curve.hxx>
#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "cut/ShapeSplitting.h"
#include "round/BallStrip.h"

// A strip cut by faces that reach only short parts of it. A long strip's surface has many spans, and the engine looks at all of
// them for each edge: so it gets those parts alone, and the strip's own faces are put together from what became of them.
class ZorPlatformAPI StripSplitting {
 public:
  struct Tools {
    std::vector<TopoDS_Face> Whole, Cut;  // by the strip, too: then the pieces share its edges
    std::vector<TopoDS_Edge> OnSupports;  // edges of these, which the strip only meets at its tracks
  };
  StripSplitting(const StripFaces& iStrip, const Tools& iTools, double iTolerance);
  bool IsDone() const { return _IsDone; }
  std::vector<TopoDS_Shape> PiecesOf(const TopoDS_Shape& iShape) const;  // turned as the shape
  void Exchange(BRepTools_ReShape& ioCells);                             // cells of the strip, in all pieces

 private:
  struct Part {
    TopoDS_Face Face;
    TopoDS_Edge Tracks[2], Sections[2];  // no section where the patch ends
  };
  struct Patch {
    TopoDS_Face Face;
    TopoDS_Edge Edges[4];  // first section, second track, last section, first track
    std::vector<Bnd_Box> Spans;
    std::vector<char> IsDivisible;                           // before each
    std::vector<std::pair<double, TopoDS_Shape>> Places[2];  // where the tracks are cut
    std::vector<TopoDS_Edge> Across;                         // the cuts
  };
  bool SplitInParts(const std::vector<TopoDS_Face>& iTools, std::unique_ptr<ShapeSplitting>& oWhole);
  std::unique_ptr<ShapeSplitting> Split(const std::vector<TopoDS_Face>& iStrip, const std::vector<TopoDS_Face>& iTools) const;
  void KeepTools(const std::vector<TopoDS_Face>& iTools, ShapeSplitting& iSplitting);
  void FindSpans(Patch& ioPatch) const;
  static std::pair<int, int> FindRun(const Patch& iPatch, const Bnd_Box& iBox);
  static Part MakePart(const Patch& iPatch, int iFrom, int iTo);
  void Keep(const TopoDS_Shape& iShape, ShapeSplitting& iSplitting);
  bool Take(Patch& ioPatch, const Part& iPart, ShapeSplitting& iSplitting);
  void AssembleTrack(const Patch& iPatch, int iWall);
  bool Assemble(const Patch& iPatch);

  double _Tolerance;
  bool _IsDone = false;
  TopTools_MapOfShape _CutTools;
  std::set<Handle(Geom_Curve)> _CurvesOnSupports;
  std::vector<Patch> _Patches;
  TopTools_DataMapOfShapeListOfShape _Pieces;
};
