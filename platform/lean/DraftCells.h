#pragma once

#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "lean/DraftSkins.h"
#include "lean/SoundSplitter.h"
#include "lean/TouchingFiller.h"

// A solid, or the space around it, cut by skins into cells. What lies at the walls is taken away.
class DraftCells {
 public:
  DraftCells(const TopoDS_Shape& iSolid, bool iIsAdding, const TopTools_ListOfShape& iSkins, double iFuzzy = 0);
  // The solid without the cells at the walls, which hang from the rim. Slivers of walls may stay, beside rounded neighbours.
  TopoDS_Shape RemoveAt(const TopTools_IndexedMapOfShape& iWalls, const std::vector<RimEdge>& iRim);
  // The solid without the cells behind the strips, as far as these cut it; null when they don't. Nothing goes below the parting,
  // nor further from a strip than told, as a boss would. On request the space under what looks down stays as it is.
  TopoDS_Shape RemoveBehind(const TopTools_ListOfShape& iStrips, const TopoDS_Shape& iParting, const gp_Vec& iPull, double iReach,
                            bool iAvoidsRoofs = false);
  double GetRemovedVolume() const { return _RemovedVolume; }
  TopTools_ListOfShape ImagesOf(const TopoDS_Shape& iOld);  // after the cut

 private:
  TopTools_MapOfShape ImagesOfAll(const TopTools_ListOfShape& iOld);
  TopoDS_Shape MakeSolid(const std::vector<TopoDS_Shape>& iCells) const;

  bool _IsAdding;
  TopTools_ListOfShape _Skins;
  TopTools_MapOfShape _Outside;  // the far border of the space
  TouchingFiller _Filler;
  SoundSplitter _Splitter{_Filler};
  double _RemovedVolume = 0;
};

double VolumeInside(const TopoDS_Shape& iShape, double iPrecision = 1e-2);
// Whether a shape has the volume of some solids together, by and large. The engine may lose parts of them and call it a success.
bool HasVolumeOf(const TopoDS_Shape& iShape, const TopTools_ListOfShape& iSolids);
double AreaOf(const TopoDS_Shape& iFace);
// Of a long one; others are wider.
double WidthOf(const TopoDS_Shape& iFace);
// Of the skin. It changes with each opening through that comes or goes.
int FindEulerNumber(const TopoDS_Shape& iSolid);
// The result of an operation of the engine, when that is a single sound solid; else null. Crumbs up to some volume may lie beside
// it, which are left out.
TopoDS_Shape FindSolid(BRepAlgoAPI_BuilderAlgo& ioOperation, double iMostCrumbs = 0);
// Holes that are covered on both sides are filled, as far as the former solid tells which ones are new.
TopoDS_Shape WithoutNewVoids(const TopoDS_Shape& iSolid, const TopoDS_Shape& iFormer);
// Takes away the lines inside a face, which bound nothing, that a cut has left there. The face must be the cut's own.
void DropLooseEdges(const TopoDS_Shape& iFace, const TopTools_MapOfShape& iKept);
// What may come off where wedges are taken away, as thin bridges between hollows do.
double MostCrumbsOf(const TopTools_ListOfShape& iWedges);

template <class Visit>
void VisitEdges(const TopoDS_Shape& iFace, const Visit& iVisit) {  // poles are left out
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
    if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) iVisit(TopoDS::Edge(edge.Current()));
}
