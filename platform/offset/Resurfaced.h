#pragma once

#include <Geom_Surface.hxx>
#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

#include "offset/MovedFaces.h"
#include "system/ZorExport.h"

// The faces of a shape, and which of them meet.
struct ZorPlatformAPI FaceMaps {
  explicit FaceMaps(const TopoDS_Shape& iShape);
  TopTools_IndexedMapOfShape Faces;
  TopTools_IndexedDataMapOfShapeListOfShape OfEdge, OfVertex;
};

// By itself. The engine also calls faces valid that lie outside their borders.
bool IsSoundFace(const TopoDS_Shape& iFace);

struct NewSurface {
  TopoDS_Shape Face;
  Handle(Geom_Surface) Surface;
};

// The faces that others have become.
TopTools_MapOfShape ImagesOf(const TopTools_MapOfShape& iFaces, const TopTools_DataMapOfShapeListOfShape& iImages);

// The shape with other faces in the place of some. Those have images among the new ones, or none.
TopoDS_Shape WithPatch(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iPatch, const TopoDS_Shape& iNew,
                       const TopTools_DataMapOfShapeListOfShape& iImages);

// Where an edge will run that the new surfaces touch, see MovedFaces.h.
struct GuidedEdge {
  TopoDS_Shape Edge;
  EdgeGuide Guide;
};

// A solid, or several, some of whose faces lie on other surfaces now. What lies beside them goes on, or ends, there.
struct Resurfaced {
  TopoDS_Shape Shape;                         // null where that can't be done
  TopTools_DataMapOfShapeListOfShape Images;  // of the cells that have changed
  TopTools_MapOfShape Patch;                  // the faces that could change
  TopoDS_Shape Changed;                       // the faces that have
  TopTools_MapOfShape Blamed;                 // where it can't be done: the given faces that keep the others from it, if known
  bool IsTooNarrow = false;                   // more rings may serve
  bool HasWideSteps = false;                  // it could be done with wedges that end with wider steps
  bool AreFarOff = false;                     // such wedges end with steps far wider than may do
  bool OpensHollows = false;                  // some wedge has; whether it may decides on what comes of them
  double Steps = 0;                           // of wedges: the share of the leaning walls that such steps have
  double Reach = 0;                           // of wedges: how much further than the walls their blocks went, see WedgeBlock.h
};
// The longest way of a border must be told, and how many rings of faces round the given ones may change.
Resurfaced Resurface(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iSurfaces, double iReach,
                     int iRings, const std::vector<GuidedEdge>& iGuided = {}, bool iLeavesCorners = false);

// Only some faces of a solid move: no others are made anew but those round them. Null as above, and where a moved surface has no
// form of its own.
MovedFacesResult MoveSomeFaces(const TopoDS_Shape& iSolid, const FaceMoves& iMoves);
