/*
 * Sorts closed shells by the sign of their enclosed volume: a positive one becomes a solid, a
 * negative one a void that is added to the smallest solid found around one of its vertices. Solids
 * and volumes share their indices, so one index finds both.
 */
#include "engine/SolidsOfShells.h"

#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Solid.hxx>

std::vector<TopoDS_Shape> MakeSolids(const std::vector<TopoDS_Shape>& iShells, double iTolerance) {
  const BRep_Builder builder;
  std::vector<TopoDS_Shape> solids, voids;
  std::vector<double> volumes;  // of the solids
  for (const TopoDS_Shape& shell : iShells) {
    GProp_GProps volume;
    BRepGProp::VolumeProperties(shell, volume);
    if (volume.Mass() < 0) {
      voids.push_back(shell);
      continue;
    }
    TopoDS_Solid solid;
    builder.MakeSolid(solid);
    builder.Add(solid, shell);
    solids.push_back(solid);
    volumes.push_back(volume.Mass());
  }
  std::vector<std::size_t> holders;  // known before any void changes the solids
  for (const TopoDS_Shape& shell : voids) {
    const gp_Pnt inside = BRep_Tool::Pnt(TopoDS::Vertex(TopExp_Explorer(shell, TopAbs_VERTEX).Current()));
    // The count of solids stands for none found yet. Of two solids with volumes 1000 and 8 that
    // both hold the vertex, the one of 8 is taken.
    std::size_t holder = solids.size();  // the smallest: within a void there may be another solid
    for (std::size_t i = 0; i < solids.size(); i++)
      if ((holder == solids.size() || volumes[i] < volumes[holder]) &&
          (solids.size() == 1 || BRepClass3d_SolidClassifier(solids[i], inside, iTolerance).State() == TopAbs_IN))
        holder = i;
    if (holder == solids.size()) return {};
    holders.push_back(holder);
  }
  for (std::size_t i = 0; i < voids.size(); i++) builder.Add(solids[holders[i]], voids[i]);
  return solids;
}
