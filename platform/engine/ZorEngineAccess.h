#pragma once

#include <Bnd_Box.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <functional>
#include <vector>

#include "engine/ZorEngineBridge.h"

// The bridge, for the platform's own sources: geometry and cells as the engine sees them, and its results as cells.

inline gp_Pnt ToEngine(const ZorMathPoint& iPoint) { return {iPoint.X, iPoint.Y, iPoint.Z}; }
inline gp_Vec ToEngine(const ZorMathVector& iVector) { return {iVector.X, iVector.Y, iVector.Z}; }
inline ZorMathPoint FromEngine(const gp_Pnt& iPoint) { return ZorMathPoint{iPoint.X(), iPoint.Y(), iPoint.Z()}; }
inline ZorMathVector FromEngine(const gp_Vec& iVector) { return ZorMathVector{iVector.X(), iVector.Y(), iVector.Z()}; }
inline ZorMathVector FromEngine(const gp_Dir& iDirection) {
  return ZorMathVector{iDirection.X(), iDirection.Y(), iDirection.Z()};
}
inline ZorMathBox FromEngine(const Bnd_Box& iBox) {
  ZorMathBox box;
  if (iBox.IsVoid()) return box;
  box.AddInside(FromEngine(iBox.CornerMin()));
  box.AddInside(FromEngine(iBox.CornerMax()));
  return box;
}

Handle(Geom_Curve) EngineCurveOf(const ZorCurve* iCurve);       // in space; of an edge curve its reference, of a p-curve null
Handle(Geom2d_Curve) EnginePCurveOf(const ZorPCurve* iPCurve);  // in the engine's parameters of the surface
Handle(Geom_Surface) EngineSurfaceOf(const ZorSurface* iSurface);
// Runs through the same places as the curve between these parameters, but from low to high. Of periodic curves, too, which the
// engine trims anywhere but where it is told.
Handle(Geom2d_BSplineCurve)
    Reparametrise(const Handle(Geom2d_Curve) & iCurve, double iFrom, double iTo, double iLow, double iHigh);
inline ZorEngineRef MakeEngineRef(const Handle(Standard_Transient) & iObject) { return ZorEngineRef(iObject.get()); }

// The shape that stands for a cell (orientation FORWARD), made on demand, kept until the cell changes.
const TopoDS_Shape& ShapeOf(const ZorCell* iCell);
TopoDS_Shape ShapeOf(const ZorDomain* iDomain);
const TopoDS_Shape& ShapeOf(const ZorBody* iBody);

// A copy stands as loosely as its original, whose faces may need that: their edges can cross beside it.
void KeepTolerance(const ZorVertex* iOriginal, const ZorVertex* iCopy, double iScale);

// Runs engine code and turns its exceptions into platform errors; ours pass through.
void CallEngine(const char* iWhat, const std::function<void()>& iCall);
// For evaluations, too short for a function object: called from a catch block of their own.
[[noreturn]] void RaiseGeometryFailure(const char* iWhat, const Standard_Failure& iFailure);

// What became of a shape of an input, as the engine's class tells it: images in the result, or gone.
struct ShapeHistory {
  std::function<void(const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages)> Modified;   // same kind of shape
  std::function<void(const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages)> Generated;  // may be of another kind
  std::vector<ZorBody*> Tools = {};   // cells may come from theirs too, but theirs are not said to be gone
  std::vector<ZorCell*> Single = {};  // the same for cells that are in no result themselves, nor their borders
};

// The history that a class of the engine keeps by itself, as long as that object lives.
template <class Algorithm>
ShapeHistory HistoryOf(Algorithm& iAlgorithm) {
  const auto append = [](const TopTools_ListOfShape& iImages, TopTools_ListOfShape& oImages) {
    for (const TopoDS_Shape& image : iImages) oImages.Append(image);
  };
  return {[&iAlgorithm, append](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
            append(iAlgorithm.Modified(iOld), oImages);
          },
          [&iAlgorithm, append](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
            append(iAlgorithm.Generated(iOld), oImages);
          }};
}

// What the caller knows a result must be; a result that isn't is a failure, whatever the engine said.
struct ResultExpectation {
  int Dimension = -1;            // of its cells; -1 any
  bool ClosedShells = false;     // solids with closed borders
  double LowestVolume = -1e300;  // mm3, for solids
  double HighestVolume = 1e300;
  std::vector<const ZorBody*> NotLargerThan, NotSmallerThan;  // solids; quicker than volumes, since only what differs is measured
  std::vector<std::pair<TopoDS_Shape, int>> Rest;  // solids, each with a sign: their volumes and the result's add up to 0
  bool AllowsEmpty = false;                        // an empty result answers null instead of an error
};

// Turns a result of the engine into a body. A shape known from the inputs (or a twin of one, renewed by the engine without need)
// is the same cell; everything else becomes new cells, closed faces cut. Fills the journal, when given, for faces, edges and
// vertices: new cells come from input cells, input cells that are gone are reported; unchanged ones have no item.
ZorPlatformAPI ZorBody* ImportResult(ZorGeoFactory* iFactory, const TopoDS_Shape& iResult, const std::vector<ZorBody*>& iInputs,
                                     const ShapeHistory& iHistory, const ResultExpectation& iExpectation,
                                     ZorQelJournalList* ioJournal);

// Cuts every closed face and edge; the same shape when there is nothing to cut. The history maps old shapes to their pieces.
struct DividedShape {
  TopoDS_Shape Shape;
  std::function<void(const TopoDS_Shape& iOld, TopTools_ListOfShape& oPieces)> Pieces;
};
DividedShape DivideClosed(const TopoDS_Shape& iShape);
