#pragma once

#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

// The cells of a face that aren't valid, the face among them where its outlines are to blame. As the engine's check of whole
// shapes finds them, in half the time: outlines without new edges are as they were, and which way one runs round is told by its
// area.
std::vector<TopoDS_Shape> FindInvalidCellsOf(const TopoDS_Face& iFace, const TopTools_IndexedMapOfShape& iOldEdges);
