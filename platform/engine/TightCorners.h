#pragma once

#include <BRep_TVertex.hxx>
#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopoDS_Shape.hxx>
#include <TopoDS_Vertex.hxx>
#include <functional>
#include <gp_Pnt.hxx>
#include <vector>

#include "system/ZorExport.h"

// Where surfaces nearly touch, the engine gives a corner a wide tolerance and puts it beside the ends of its edges, even if these
// meet exactly. Files then move the edges' ends to the corner, and later cuts take what lies near for the same place. Here such
// corners, but for those that are kept, go to where their edges meet, with the tolerance that they need there.
ZorPlatformAPI void TightenCorners(const TopoDS_Shape& ioShape, const std::function<bool(const TopoDS_Vertex&)>& iIsKept);

// Where bores touch each other, many a file has a corner beside the place, and circles that end short of it. A cut through there
// then leaves borders that cross beside the corner. Here lines and circles with a common point end in it. Other shapes stay as
// they are.
ZorPlatformAPI TopoDS_Shape MeetInCorners(const TopoDS_Shape& iShape);

// Where borders pass close to corners the engine may make one of them all, and leave holes between the faces there. The edges of
// such a corner end beside it, farther than any old one in its place is wide, or one that has moved there.
ZorPlatformAPI bool HasMeltedCorners(const TopoDS_Shape& iShape, const std::vector<TopoDS_Shape>& iOld,
                                     const TopTools_DataMapOfShapeListOfShape& iMoved = {});

// Meshes end edges in their corners. An edge that ends beside one, as it may where that is wide, must be wide enough itself, or
// the engine calls it wrong once it has a mesh. Here such edges are widened, but for those that the old shape has.
ZorPlatformAPI void WidenToCorners(const TopoDS_Shape& ioShape, const TopoDS_Shape& iOld);

// Puts a shape's corners back as they were when it goes, or those alone that were wide: others that have them, too, may need them
// so.
class ZorPlatformAPI KeptCorners {
 public:
  enum class Which { Wide, All };
  explicit KeptCorners(const TopoDS_Shape& iShape, Which iWhich = Which::Wide);
  ~KeptCorners();
  void Leave() { _Corners.clear(); }  // as they have become
  KeptCorners(const KeptCorners&) = delete;
  KeptCorners& operator=(const KeptCorners&) = delete;

 private:
  struct Corner {
    Handle(BRep_TVertex) Vertex;
    gp_Pnt Point;
    double Tolerance;
  };
  std::vector<Corner> _Corners;
};
