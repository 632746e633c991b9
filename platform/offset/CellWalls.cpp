/*
 * Records which cell lies on either side of each face that solids share, and builds from a choice
 * of cells the solids they fill together. The constructor numbers cells from 1 in the order of the
 * solids and fills the walls; Gather keeps the walls with just one kept side, sorts them into
 * connected skins and makes solids of these. It edits faces of the cells themselves where lines
 * inside them have lost their use.
 */
#include "offset/CellWalls.h"

#include <BOPTools_AlgoTools.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <cmath>

#include "cut/SewnFaces.h"
#include "engine/SolidsOfShells.h"
#include "engine/ZorShapeParts.h"

static constexpr double Tolerance = 1e-5;  // mm, between shells

CellWalls::CellWalls(const TopoDS_Shape& iCells) {
  for (const TopoDS_Shape& solid : PartsOfKind(iCells, TopAbs_SOLID)) {
    _Count++;
    for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next()) {
      const TopAbs_Orientation sense = face.Current().Orientation();
      // The map compares without orientation, so a face that two solids share is one wall, with
      // its normal taken as forward. A number beyond the sides known so far means that the wall is
      // new.
      const int wall = Walls.Add(face.Current().Oriented(TopAbs_FORWARD));
      if (wall > std::ssize(_Sides)) _Sides.emplace_back();
      // The normal of a forward face points out of its solid, which therefore lies below the wall.
      if (sense == TopAbs_FORWARD) _Sides[wall - 1].Below = _Count;
      if (sense == TopAbs_REVERSED) _Sides[wall - 1].Above = _Count;
    }
  }
}

// Both sides of a slit that has just closed lie on each other.
static bool EnclosesNothing(const TopoDS_Shape& iSkin) {
  GProp_GProps volume, area;
  BRepGProp::VolumeProperties(iSkin, volume);
  BRepGProp::SurfaceProperties(iSkin, area);
  // An area of 200 mm2 counts as empty below 0.002 mm3. The volume's sign depends on how the faces
  // are turned, hence the absolute value.
  return std::abs(volume.Mass()) < Tolerance * area.Mass();
}

// Where others only cut into a face, or stood on it and have gone, lines stay inside that bound nothing. The faces are those of
// the cells and stay the same objects.
static void DropLinesInside(const TopoDS_Shape& iBorder) {
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(iBorder, TopAbs_EDGE, TopAbs_FACE, faces);
  const BRep_Builder builder;
  const auto drop = [&](const TopoDS_Shape& iOwner, const std::vector<TopoDS_Shape>& iParts) {
    TopoDS_Shape owner = iOwner.Oriented(TopAbs_FORWARD);
    // The copy shares its content with the original, so what is removed here is gone from the
    // cell's face too. The builder changes only shapes that are free.
    owner.Free(true);
    for (const TopoDS_Shape& part : iParts) builder.Remove(owner, part);
  };
  for (const TopoDS_Face& face : FacesIn(iBorder)) {
    // Collected first, as removing wires during the walk would disturb the iterator.
    std::vector<TopoDS_Shape> emptied;
    for (TopoDS_Iterator wire(face.Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) {
      if (wire.Value().ShapeType() != TopAbs_WIRE) continue;
      std::vector<TopoDS_Shape> lines;
      for (TopoDS_Iterator edge(wire.Value().Oriented(TopAbs_FORWARD)); edge.More(); edge.Next())
        if (edge.Value().Orientation() == TopAbs_INTERNAL && faces.FindFromKey(edge.Value()).Extent() == 1)
          lines.push_back(edge.Value());
      // A wire that would lose all its edges goes as a whole, so that no empty one stays in the
      // face.
      if (std::ssize(lines) == wire.Value().NbChildren())
        emptied.push_back(wire.Value());
      else if (!lines.empty())
        drop(wire.Value(), lines);
    }
    if (!emptied.empty()) drop(face, emptied);
  }
}

TopoDS_Shape CellWalls::Gather(const std::function<bool(int iCell)>& iIsKept) const {
  const BRep_Builder builder;
  TopoDS_Compound border;
  builder.MakeCompound(border);
  for (int wall = 1; wall <= Walls.Extent(); wall++) {
    const bool isAbove = iIsKept(SidesOf(wall).Above), isBelow = iIsKept(SidesOf(wall).Below);
    // With cell 1 below and cell 2 above, keeping only 1 leaves the wall forward, keeping only 2
    // reverses it, and keeping both or neither drops it. The choice is asked about cell 0 as well.
    if (isAbove != isBelow) builder.Add(border, Walls(wall).Oriented(isBelow ? TopAbs_FORWARD : TopAbs_REVERSED));
  }
  DropLinesInside(border);
  TopTools_ListOfShape skins;
  BOPTools_AlgoTools::MakeConnexityBlocks(border, TopAbs_EDGE, TopAbs_FACE, skins);
  std::vector<TopoDS_Shape> shells;
  for (const TopoDS_Shape& skin : skins) {
    if (skins.Extent() > 1 && EnclosesNothing(skin)) continue;
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    for (const TopoDS_Face& face : FacesIn(skin)) builder.Add(shell, face);
    shell.Closed(true);
    shells.push_back(shell);
  }
  const std::vector<TopoDS_Shape> solids = MakeSolids(shells, Tolerance);
  if (solids.size() <= 1) return solids.empty() ? TopoDS_Shape() : solids.front();
  return GatherShapes(solids);
}
