#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "system/ZorExport.h"

class MovedSkin;
class ZorSkinJudge;

// About where an edge will run, in its own sense.
struct EdgeGuide {
  Handle(Geom_Curve) Curve = {};
  double First = 0, Last = 0;
};

// How far each face moves along its outward normal, and how far a free border grows beyond its face.
struct FaceMoves {
  std::function<double(const TopoDS_Face&)> Offset;
  std::function<double(const TopoDS_Edge&)> Growth = nullptr;
  double Tolerance = 1e-5;
  bool KeepsParameters = false;  // a spline stays one, even where it stands for a cylinder
  bool IsTrial = false;          // the caller knows another way: no long attempts
  bool IsPart = false;           // of a larger solid, for which there are other ways, too
  // Ridges round which a ball rolls; over the others faces run on until they meet.
  std::function<bool(const TopoDS_Edge&)> Rolls = nullptr;
  // Faces that go the rest of their way later, alone: they don't become one with others in their plane.
  std::function<bool(const TopoDS_Face&)> GoesOnAlone = nullptr;
  // Another surface that takes the place of a face's own; null for those that stay. Cells away from them stay the same objects.
  std::function<Handle(Geom_Surface)(const TopoDS_Face&)> Surface = nullptr;
  // Where such a surface touches its neighbour, their edge can't be found from its old place; none for the others.
  std::function<EdgeGuide(const TopoDS_Edge&)> Guide = nullptr;
  double Reach = 0;                                     // the longest way of a border to such a surface
  bool LeavesCorners = false;                           // such a surface may leave a corner to the faces that stay
  std::shared_ptr<const ZorSkinJudge> Judge = nullptr;  // of whole solids
};

// What other surfaces could do about a failure. Callers know these numbers.
enum class OffsetRefusal {
  Other = 0,    // nothing
  Curved = 1,   // a face bends more than its way allows
  Pointed = 2,  // a face has a pole where it can't stay one
};

struct MovedFacesResult {
  TopoDS_Shape Shape;                 // null on failure
  std::vector<TopoDS_Face> Refused;   // old faces to blame
  std::vector<TopoDS_Face> Hindered;  // those that have something in their way, whatever is tried
  OffsetRefusal Refusal = OffsetRefusal::Other;
  std::string Reason;                     // of the failure, for traces
  bool TakesSkin = false;                 // where faces run on over a ridge, they cover some of what others should keep
  std::vector<TopoDS_Edge> Taking;        // such ridges, where edges were followed beside some faces only
  bool RunsFar = false;                   // where round faces run on over a sharp ridge, to where nobody expects them
  std::shared_ptr<const MovedSkin> Skin;  // settled as a whole, also where no shape could be made of it
  // Old cells to what stands for them; a new edge that joins two corners comes from its two faces.
  TopTools_DataMapOfShapeListOfShape Images;
};

// Adds what has come from a cell, once.
void AddImage(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew, MovedFacesResult& ioResult);

// Moves all faces of a skin or solid and solves every corner and edge anew; faces that vanish on the way go. The input is not
// altered and must be free of closed faces (DivideClosed). What is answered is not judged yet: see OffsetBody.h.
ZorPlatformAPI MovedFacesResult MoveFaces(const TopoDS_Shape& iSkin, const FaceMoves& iMoves);
