#pragma once

#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Shape.hxx>

// The engine joins round faces only when their surfaces begin at one place that no face crosses. Otherwise it leaves them apart,
// or looks for the next edge without end, as it does where their outline gapes at a corner. Edges beside such a corner stay.

// Turns the surfaces of round faces that go on in each other about their axes until they begin so. The shape is changed, what is
// given has to be a copy. Where there is no such place, the edges between the faces are added to those that stay.
void AlignSeams(const TopoDS_Shape& ioCopy, TopTools_IndexedMapOfShape& ioKept);

// Adds the edges between faces that don't begin so to those that stay, and leaves the shape as it is.
void KeepApartWhereSeamsDiffer(const TopoDS_Shape& iShape, TopTools_MapOfShape& ioKept);
