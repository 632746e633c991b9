#pragma once

#include <BRep_Builder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>

// The skin of a solid without the faces that are told to be missing.
template <class IsMissing>
TopoDS_Shape OpenSkin(const TopoDS_Shape& iSolid, const IsMissing& iIsMissing) {
  BRep_Builder make;
  TopoDS_Shell skin;
  make.MakeShell(skin);
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (!iIsMissing(TopoDS::Face(face.Current()))) make.Add(skin, face.Current());
  return skin;
}
