/*
 * Replaces faces in a shape while all else stays shared. ExchangeFaces rebuilds the tree from a
 * map of faces, ExchangeSkin puts a new group of faces in place of an old one and makes a solid of
 * the result. The latter relies on both groups having the very same border edges, and on the
 * outcome being in one piece, which HangsTogether finds out.
 */
#include "round/SkinExchange.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <vector>

TopoDS_Shape ExchangeFaces(const TopoDS_Shape& iShape, const TopTools_DataMapOfShapeShape& iFaces) {
  if (iShape.ShapeType() == TopAbs_FACE) {
    const TopoDS_Shape* const other = iFaces.Seek(iShape);
    // A face not in the map stays, one bound to a null shape is left out. A new one is turned as
    // the old one was used here.
    return !other ? iShape : other->IsNull() ? TopoDS_Shape() : other->Oriented(iShape.Orientation());
  }
  TopoDS_Shape copy = iShape.Oriented(TopAbs_FORWARD).EmptyCopied();
  // Parts are read without the orientation and location of their parent, as the copy has that
  // location itself and is oriented at the end.
  for (TopoDS_Iterator part(iShape, false, false); part.More(); part.Next())
    if (const TopoDS_Shape exchanged = ExchangeFaces(part.Value(), iFaces); !exchanged.IsNull())
      BRep_Builder().Add(copy, exchanged);
  copy.Closed(iShape.Closed());
  return copy.Oriented(iShape.Orientation());
}

// Counts groups of faces joined by edges. A face is counted only after its edges were seen, so for
// two joined faces the count goes 1, 0, 1. An empty shell has no group and fails.
static bool HangsTogether(const TopoDS_Shape& iShell) {
  std::vector<int> joined;  // faces, each to another one of its group or to itself
  const auto rootOf = [&](int iFace) {
    while (joined[iFace] != iFace) iFace = joined[iFace] = joined[joined[iFace]];
    return iFace;
  };
  TopTools_DataMapOfShapeInteger faceAt;  // the first one, by edge
  int groups = 0;
  for (TopoDS_Iterator each(iShell); each.More(); each.Next(), ++groups) {
    const int face = int(joined.size());
    joined.push_back(face);
    for (TopExp_Explorer edge(each.Value(), TopAbs_EDGE); edge.More(); edge.Next()) {
      const int* const first = faceAt.Seek(edge.Current());
      if (!first) faceAt.Bind(edge.Current(), face);
      if (!first || rootOf(*first) == rootOf(face)) continue;
      joined[rootOf(face)] = rootOf(*first);
      --groups;
    }
  }
  return groups == 1;
}

TopoDS_Shape ExchangeSkin(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
  // An edge met a second time is taken out again, so inner edges and seams cancel out.
  const auto findBorder = [](const TopoDS_Shape& iSkin) {
    TopTools_MapOfShape border;  // edges that one face has
    for (TopExp_Explorer edge(iSkin, TopAbs_EDGE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current())) && !border.Add(edge.Current())) border.Remove(edge.Current());
    return border;
  };
  // Edges are compared by identity: a copy at the same place doesn't count as the same border.
  if (!findBorder(iOld).IsEqual(findBorder(iNew))) return {};
  TopTools_MapOfShape old;
  for (TopExp_Explorer face(iOld, TopAbs_FACE); face.More(); face.Next()) old.Add(face.Current());
  BRep_Builder make;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (!old.Contains(face.Current())) make.Add(shell, face.Current());
  for (TopExp_Explorer face(iNew, TopAbs_FACE); face.More(); face.Next()) make.Add(shell, face.Current());
  // Most new skins do so themselves, and all others hang on their border.
  if (!HangsTogether(iNew) && !HangsTogether(shell)) return {};
  shell.Closed(true);
  TopoDS_Solid solid;
  make.MakeSolid(solid);
  make.Add(solid, shell);
  return solid;
}
