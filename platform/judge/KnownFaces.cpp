/*
 * Answers questions about faces from the marks of those that passed before, and runs the slow
 * check only for a mark it doesn't know. Success alone is remembered, so a face that fails is
 * checked anew each time. The full and the quick check for validity share one set, so either
 * spares the other.
 */
#include "judge/KnownFaces.h"

#include <TopoDS.hxx>
#include <algorithm>
#include <bit>
#include <iterator>

#include "judge/FileCheck.h"
#include "judge/MeshCheck.h"

template <class Marks, class Check>
static bool IsSound(const FaceMark& iMark, Marks& ioKnown, const Check& iCheck) {
  if (ioKnown.contains(iMark)) return true;
  if (!iCheck()) return false;
  ioKnown.insert(iMark);
  return true;
}

std::vector<TopoDS_Shape> KnownFaces::FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces) {
  std::vector<TopoDS_Shape> invalid;
  std::ranges::copy_if(iFaces, std::back_inserter(invalid), [&](const TopoDS_Shape& iFace) {
    return !IsSound(MarkFace(TopoDS::Face(iFace)), _Valid, [&] { return ::FindInvalidFaces({iFace}, &_Borders).empty(); });
  });
  return invalid;
}

bool KnownFaces::IsPlain(const TopoDS_Shape& iFace) {
  return IsSound(MarkFace(TopoDS::Face(iFace)), _Valid, [&] { return HasPlainBorders(TopoDS::Face(iFace), &_Borders); });
}

bool KnownFaces::StaysInFile(const TopoDS_Shape& iFace) {
  return IsSound(MarkFace(TopoDS::Face(iFace)), _Kept, [&] { return ::StaysInFile(iFace); });
}

bool KnownFaces::HasAnyMesh(const TopoDS_Face& iFace, double iSize) {
  FaceMark mark = MarkFace(iFace);
  // Mixes in the size, since a mesh found for one size tells nothing about another.
  mark.First ^= std::bit_cast<std::uint64_t>(iSize);
  return IsSound(mark, _Covered, [&] { return ::HasAnyMesh(iFace, iSize); });
}
