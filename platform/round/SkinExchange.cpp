#include "round/SkinExchange.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <vector>

TopoDS_Shape ExchangeFaces(const TopoDS_Shape& iShape, const TopTools_DataMapOfShapeShape& iFaces) {
  if (iShape.ShapeType() == TopAbs_FACE) {
    const TopoDS_Shape* const other = iFaces.Seek(iShape);
    return !other ? iShape : other->IsNull() ? TopoDS_Shape() : other->Oriented(iShape.Orientation());
  }
  TopoDS_Shape copy = iShape.Oriented(TopAbs_FORWARD).EmptyCopied();
  for (TopoDS_Iterator part(iShape, false, false); part.More(); part.Next())
    if (const TopoDS_Shape exchanged = ExchangeFaces(part.Value(), iFaces); !exchanged.IsNull())
      BRep_Builder().Add(copy, exchanged);
  copy.Closed(iShape.Closed());
  return copy.Oriented(iShape.Orientation());
}

static bool HangsTogether(const TopoDS_Shape& iShell) {
  TopTools_IndexedDataMapOfShapeListOfShape facesAt;
  TopExp::MapShapesAndAncestors(iShell, TopAbs_EDGE, TopAbs_FACE, facesAt);
  TopTools_MapOfShape reached;
  TopoDS_Iterator face(iShell);
  std::vector<TopoDS_Shape> open{face.Value()};
  reached.Add(open[0]);
  while (!open.empty()) {
    const TopoDS_Shape next = open.back();
    open.pop_back();
    for (TopExp_Explorer edge(next, TopAbs_EDGE); edge.More(); edge.Next())
      for (const TopoDS_Shape& neighbour : facesAt.FindFromKey(edge.Current()))
        if (reached.Add(neighbour)) open.push_back(neighbour);
  }
  return reached.Extent() == iShell.NbChildren();
}

TopoDS_Shape ExchangeSkin(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
  const auto findBorder = [](const TopoDS_Shape& iSkin) {
    TopTools_MapOfShape border;  // edges that one face has
    for (TopExp_Explorer edge(iSkin, TopAbs_EDGE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current())) && !border.Add(edge.Current())) border.Remove(edge.Current());
    return border;
  };
  if (!findBorder(iOld).IsEqual(findBorder(iNew))) return {};
  TopTools_MapOfShape old;
  for (TopExp_Explorer face(iOld, TopAbs_FACE); face.More(); face.Next()) old.Add(face.Current());
  BRep_Builder make;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (!old.Contains(face.Current())) make.Add(shell, face.Current());
  for (TopExp_Explorer face(iNew, TopAbs_FACE); face.More(); face.Next()) make.Add(shell, face.Current());
  if (!HangsTogether(shell)) return {};
  shell.Closed(true);
  TopoDS_Solid solid;
  make.MakeSolid(solid);
  make.Add(solid, shell);
  return solid;
}
