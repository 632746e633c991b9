#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <cstddef>
#include <cstdint>

// Tells faces apart by all that makes them, to the last pole and tolerance, whatever cells they consist of: the engine changes
// these without telling. Alike ones have the same mark, and others another one but for a chance that never comes.
struct FaceMark {
  std::uint64_t First = 0, Second = 0;
  bool operator==(const FaceMark&) const = default;
  struct Hash {
    std::size_t operator()(const FaceMark& iMark) const { return iMark.First; }
  };
};
FaceMark MarkFace(const TopoDS_Face& iFace);
// The same of an edge as it lies on the face, whatever its ends are.
FaceMark MarkEdgeOn(const TopoDS_Face& iFace, const TopoDS_Edge& iEdge);
