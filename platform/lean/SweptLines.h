#pragma once

#include <TopoDS_Shape.hxx>

// Puts faces that a prism has swept from splines on planes where these splines are straight: with other swept surfaces the engine
// takes very long to intersect anything.
void FlattenSweptLines(const TopoDS_Shape& iPrism);
