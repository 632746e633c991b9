/*
 * Changes a solid by cutting it into cells with skins, or the space around it where matter is
 * added, then dropping some cells and building a solid from the border of the rest. The
 * constructor of DraftCells has to get through first; RemoveAt and RemoveBehind then recognise
 * walls, strips and box sides by the images that the split left of them, and both end in
 * MakeSolid. What can't be done is thrown as DraftFailure. The functions before the class measure
 * shapes and check what other engine operations made.
 */
#include "lean/DraftCells.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_BooleanOperation.hxx>
#include <BRepBndLib.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepClass3d.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <Geom_Plane.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>

#include "cut/SewnFaces.h"
#include "engine/EngineProgress.h"
#include "engine/VolumeProperties.h"
#include "round/VolumeChange.h"
#include "stream/ZorWatchedRun.h"

double VolumeInside(const TopoDS_Shape& iShape, double iPrecision) { return FindVolume(iShape, iPrecision); }

// The volumes are simply added, so solids that overlap count twice in the common part. For 60 and
// 40 the shape may have 99 to 101.
bool HasVolumeOf(const TopoDS_Shape& iShape, const TopTools_ListOfShape& iSolids) {
  constexpr double mostMiss = 0.01;
  double volume = 0;
  for (const TopoDS_Shape& solid : iSolids) volume += VolumeInside(solid);
  return std::abs(VolumeInside(iShape) - volume) <= mostMiss * volume;
}

// Vertices less edges plus faces, where each border of a face beyond the first takes one off: a
// cube gives 8 - 12 + 6 = 2, and 0 with a bore through it. A sphere has two poles, a seam and a
// face, so 2 - 1 + 1 = 2; its degenerated edges at the poles mustn't count.
int FindEulerNumber(const TopoDS_Shape& iSolid) {
  TopTools_IndexedMapOfShape vertices, edges, faces;
  TopExp::MapShapes(iSolid, TopAbs_VERTEX, vertices);
  TopExp::MapShapes(iSolid, TopAbs_EDGE, edges);
  TopExp::MapShapes(iSolid, TopAbs_FACE, faces);
  int number = vertices.Extent();
  for (int k = 1; k <= edges.Extent(); ++k) number -= !BRep_Tool::Degenerated(TopoDS::Edge(edges(k)));
  for (int k = 1; k <= faces.Extent(); ++k) {
    number += 2 - faces(k).NbChildren();
    TopTools_MapOfShape known;  // borders that touch in a corner are one
    for (TopoDS_Iterator wire(faces(k)); wire.More(); wire.Next()) {
      TopTools_IndexedMapOfShape corners;
      TopExp::MapShapes(wire.Value(), TopAbs_VERTEX, corners);
      for (int corner = 1; corner <= corners.Extent(); ++corner) number += !known.Add(corners(corner));
    }
  }
  return number;
}

// Flat faces and those that AreaOfTurned has an answer for are done apart, the rest are integrated
// by the engine. Faces are added up as they occur, so one that two cells share counts twice.
double AreaOf(const TopoDS_Shape& iFace) {
  if (iFace.ShapeType() != TopAbs_FACE) {
    double area = 0;
    for (TopExp_Explorer face(iFace, TopAbs_FACE); face.More(); face.Next()) area += AreaOf(face.Current());
    return area;
  }
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  if (BRep_Tool::Surface(forward)->IsInstance(STANDARD_TYPE(Geom_Plane))) return std::abs(AreaOfFlat(forward));
  if (const auto area = AreaOfTurned(forward)) return std::abs(*area);
  GProp_GProps properties;
  BRepGProp::SurfaceProperties(iFace, properties);
  return std::abs(properties.Mass());
}

// Close for long strips: 100 by 2 gives 400 / 204, about 1.96, but a square of 10 gives only 5.
// The border needs some length.
double WidthOf(const TopoDS_Shape& iFace) {
  GProp_GProps border;
  BRepGProp::LinearProperties(iFace, border);
  return 2 * AreaOf(iFace) / border.Mass();
}

static TopoDS_Shape GatherArguments(const BRepAlgoAPI_BuilderAlgo& iOperation) {
  std::vector<TopoDS_Shape> all(iOperation.Arguments().begin(), iOperation.Arguments().end());
  if (const auto* const boolean = dynamic_cast<const BRepAlgoAPI_BooleanOperation*>(&iOperation))
    all.insert(all.end(), boolean->Tools().begin(), boolean->Tools().end());
  return GatherShapes(all);
}

// iMostCrumbs is a volume, not a share. With 1 allowed, solids of 100, 0.3 and 0.2 yield the
// first, since 0.5 is left over; with 0 a second solid of any size means null. So do a failed
// operation and a result that IsStillValid turns down.
TopoDS_Shape FindSolid(BRepAlgoAPI_BuilderAlgo& ioOperation, double iMostCrumbs) {
  ZorGoOn();
  if (!ioOperation.IsDone() || ioOperation.HasErrors()) return {};
  TopTools_IndexedMapOfShape solids;
  TopExp::MapShapes(ioOperation.Shape(), TopAbs_SOLID, solids);
  if (solids.IsEmpty() || (solids.Extent() > 1 && iMostCrumbs == 0)) return {};
  TopoDS_Shape largest = solids(1);
  if (solids.Extent() > 1) {
    double most = 0, all = 0;
    for (int k = 1; k <= solids.Extent(); ++k) {
      const double volume = VolumeInside(solids(k));
      all += volume;
      if (volume > most) {
        most = volume;
        largest = solids(k);
      }
    }
    if (all - most > iMostCrumbs) return {};
  }
  return IsStillValid(largest, GatherArguments(ioOperation)) ? largest : TopoDS_Shape();
}

// Acts only where the former solid had a single shell. Just the outer shell is carried over, so a
// void from before would be filled along with the new ones.
TopoDS_Shape WithoutNewVoids(const TopoDS_Shape& iSolid, const TopoDS_Shape& iFormer) {
  if (iSolid.NbChildren() <= iFormer.NbChildren() || iFormer.NbChildren() != 1) return iSolid;
  const BRep_Builder make;
  TopoDS_Solid filled;
  make.MakeSolid(filled);
  make.Add(filled, BRepClass3d::OuterShell(TopoDS::Solid(iSolid)));
  return filled;
}

// An empty list gives 0, with which FindSolid takes no second solid at all.
double MostCrumbsOf(const TopTools_ListOfShape& iWedges) {
  constexpr double most = 0.01;
  double volume = 0;
  for (const TopoDS_Shape& wedge : iWedges) volume += VolumeInside(wedge);
  return most * volume;
}

namespace {

constexpr double Sliver = 1e-3;     // of the walls' area
constexpr double BesideWall = 0.1;  // of a cell's border
constexpr double Thin = 1e-5;       // a cell that is nothing but gaps between skins
// Precision for the volumes of thin cells: that of each face counts, and these nearly cancel each other.
constexpr double FineVolume = 1e-5;

double LengthOf(const TopoDS_Shape& iEdge) {
  GProp_GProps properties;
  BRepGProp::LinearProperties(iEdge, properties);
  return properties.Mass();
}

// Visits the faces that bound the cell.
template <class Visit>
void VisitBorder(const TopoDS_Shape& iCell, const Visit& iVisit) {
  // An internal face, such as a piece of skin that ends inside the cell, has it on both sides and
  // bounds nothing.
  for (TopExp_Explorer face(iCell, TopAbs_FACE); face.More(); face.Next())
    if (face.Current().Orientation() != TopAbs_INTERNAL) iVisit(face.Current());
}

// Taken in the middle of the parameter range, so it stands for a curved face only roughly. It
// isn't scaled to length 1: use its sign, or compare with its magnitude. The face needs the
// orientation it has in its cell, as VisitBorder hands it on.
gp_Vec OutwardNormalOf(const TopoDS_Face& iFace) {
  const BRepAdaptor_Surface surface(iFace, true);
  const double u = surface.FirstUParameter(), v = surface.FirstVParameter();
  gp_Pnt point;
  gp_Vec along, across;
  surface.D1((u + surface.LastUParameter()) / 2, (v + surface.LastVParameter()) / 2, point, along, across);
  return iFace.Orientation() == TopAbs_REVERSED ? across ^ along : along ^ across;
}

// A wedge that widens from nothing to iReach along its faces holds half of reach times area: 100
// for a reach of 2 and an area of 100. A cell with more, or with a vertex further off, fails. So
// does one with volume but none of iFaces, as the area is 0.
bool IsNear(const TopoDS_Shape& iCell, const TopTools_MapOfShape& iFaces, double iReach) {
  TopTools_IndexedMapOfShape vertices;
  TopExp::MapShapes(iCell, TopAbs_VERTEX, vertices);
  TopoDS_Compound near;
  BRep_Builder().MakeCompound(near);
  double area = 0;
  VisitBorder(iCell, [&](const TopoDS_Shape& iFace) {
    if (!iFaces.Contains(iFace)) return;
    BRep_Builder().Add(near, iFace);
    area += AreaOf(iFace);
  });
  // Round cells may have no vertex that tells. But they are wedges.
  if (VolumeInside(iCell) > 0.5 * iReach * area) return false;
  for (int k = 1; k <= vertices.Extent(); ++k)
    if (const BRepExtrema_DistShapeShape distance(vertices(k), near); distance.IsDone() && distance.Value() > iReach)
      return false;
  return true;
}

// Within a box, with the solid as a hole.
TopoDS_Shape SpaceAround(const TopoDS_Shape& iSolid, TopTools_ListOfShape& oOutside) {
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box);
  // The box has to stand clear of the solid, since a cell that reaches its sides counts as open
  // space.
  box.Enlarge(0.5 * std::sqrt(box.SquareExtent()));
  const TopoDS_Shape outer = BRepPrimAPI_MakeBox(box.CornerMin(), box.CornerMax()).Shell();
  for (TopExp_Explorer face(outer, TopAbs_FACE); face.More(); face.Next()) oOutside.Append(face.Current());
  BRep_Builder make;
  TopoDS_Solid space;
  make.MakeSolid(space);
  make.Add(space, outer);
  // Turned round, since the solid's matter lies outside the space.
  for (TopExp_Explorer shell(iSolid, TopAbs_SHELL); shell.More(); shell.Next()) make.Add(space, shell.Current().Reversed());
  return space;
}

// Lines inside faces, which bound nothing.
void AddLooseEdges(const TopoDS_Shape& iShape, TopTools_ListOfShape& ioEdges) {
  for (TopExp_Explorer edge(iShape, TopAbs_EDGE); edge.More(); edge.Next())
    if (edge.Current().Orientation() == TopAbs_INTERNAL) ioEdges.Append(edge.Current());
}

// Strips that come out of each other all over, as those of many small walls under each other do, leave thousands of cells, over
// which the engine takes a minute. Nothing useful comes of them.
bool RunThroughEachOther(const TopTools_ListOfShape& iSkins) {
  // Each skin is compared with those before it, so a pair counts once. Up to 17 skins always pass:
  // they have at most 17 * 16 / 2 = 136 pairs, which is just 8 * 17. With 18 it can be 153 against
  // 144.
  constexpr std::size_t most = 8;  // that may lie at one, on the average
  std::vector<Bnd_Box> boxes;
  std::size_t pairs = 0;
  for (const TopoDS_Shape& skin : iSkins) {
    Bnd_Box box;
    BRepBndLib::Add(skin, box);
    pairs += std::ranges::count_if(boxes, [&](const Bnd_Box& iOther) { return !box.IsOut(iOther); });
    boxes.push_back(box);
  }
  return pairs > most * boxes.size();
}

}  // namespace

// Changes the face itself, which is shared by every shape that holds it; nothing is returned. Each
// wire is replaced by a copy without its internal edges, but for those in iKept, and a wire with
// nothing else is gone.
void DropLooseEdges(const TopoDS_Shape& iFace, const TopTools_MapOfShape& iKept) {
  TopTools_ListOfShape loose;
  AddLooseEdges(iFace, loose);
  if (loose.IsEmpty() || std::ranges::all_of(loose, [&](const TopoDS_Shape& iEdge) { return iKept.Contains(iEdge); })) return;
  const BRep_Builder make;
  TopoDS_Shape face = iFace.Located({}).Oriented(TopAbs_FORWARD);
  std::vector<TopoDS_Shape> wires;
  // Gathered first, as the loop below changes what the iterator would walk over.
  for (TopoDS_Iterator wire(face); wire.More(); wire.Next()) wires.push_back(wire.Value());
  face.Free(true);  // it may lie in a shell already
  for (const TopoDS_Shape& wire : wires) {
    TopoDS_Shape left = wire.EmptyCopied();
    bool isEmpty = true;
    for (TopoDS_Iterator edge(wire); edge.More(); edge.Next()) {
      if (edge.Value().Orientation() == TopAbs_INTERNAL && !iKept.Contains(edge.Value())) continue;
      make.Add(left, edge.Value());
      isEmpty = false;
    }
    make.Remove(face, wire);
    if (!isEmpty) make.Add(face, left);
  }
}

// To add matter is to take it away from the space around, so one way serves both.
DraftCells::DraftCells(const TopoDS_Shape& iSolid, bool iIsAdding, const TopTools_ListOfShape& iSkins, double iFuzzy)
    : _IsAdding(iIsAdding), _Skins(iSkins) {
  if (RunThroughEachOther(iSkins)) throw DraftFailure{"the strips run through each other"};
  TopTools_ListOfShape arguments, outside;
  arguments.Append(iIsAdding ? SpaceAround(iSolid, outside) : iSolid);
  _Filler.AddArgument(arguments.First());
  for (const TopoDS_Shape& skin : iSkins) _Filler.AddArgument(skin);
  _Filler.SetFuzzyValue(iFuzzy);
  _Filler.Perform(EngineProgress());
  // The skins are tools, not arguments, so the result holds only pieces of the solid or the space.
  // These have to be the same shapes that the filler has just intersected.
  _Splitter.SetArguments(arguments);
  _Splitter.SetTools(iSkins);
  if (!_Filler.HasErrors()) _Splitter.Build(EngineProgress());
  if (!_Splitter.IsDone() || _Splitter.HasErrors()) throw DraftFailure{"the strips don't cut the solid"};
  // Needs the finished split, as images come from it. It stays empty for a solid that is cut
  // itself, where no box was made.
  _Outside = ImagesOfAll(outside);
  TopTools_ListOfShape loose;
  AddLooseEdges(iSolid, loose);
  const TopTools_MapOfShape own = ImagesOfAll(loose);
  for (TopExp_Explorer face(_Splitter.Shape(), TopAbs_FACE); face.More(); face.Next()) DropLooseEdges(face.Current(), own);

  // Where skins miss each other the engine leaves out whole cells.
  TopTools_MapOfShape found;
  for (TopExp_Explorer cell(_Splitter.Shape(), TopAbs_SOLID); cell.More(); cell.Next())
    VisitBorder(cell.Current(), [&](const TopoDS_Shape& iFace) { found.Add(iFace); });
  // Each piece of the old border has to bound some cell; otherwise MakeSolid would build from too
  // little.
  for (TopExp_Explorer face(arguments.First(), TopAbs_FACE); face.More(); face.Next())
    if (const TopTools_ListOfShape images = ImagesOf(face.Current());
        images.IsEmpty() || !std::ranges::all_of(images, [&](const TopoDS_Shape& image) { return found.Contains(image); }))
      throw DraftFailure{"a part is lost between the strips"};
}

// Modified is empty for an untouched shape as well as for a deleted one, hence the second
// question. A wall cut in three gives three images, an untouched one itself, a deleted one none.
TopTools_ListOfShape DraftCells::ImagesOf(const TopoDS_Shape& iOld) {
  TopTools_ListOfShape images = _Splitter.Modified(iOld);
  if (images.IsEmpty() && !_Splitter.IsDeleted(iOld)) images.Append(iOld);
  return images;
}

TopTools_MapOfShape DraftCells::ImagesOfAll(const TopTools_ListOfShape& iOld) {
  TopTools_MapOfShape images;
  for (const TopoDS_Shape& old : iOld)
    for (const TopoDS_Shape& image : ImagesOf(old)) images.Add(image);
  return images;
}

// Drops the cells that lie at the walls and grows _RemovedVolume by what they hold. When adding,
// these are cells of the space, so the solid gains them.
TopoDS_Shape DraftCells::RemoveAt(const TopTools_IndexedMapOfShape& iWalls, const std::vector<RimEdge>& iRim) {
  TopTools_ListOfShape wallList, rimList;
  for (int k = 1; k <= iWalls.Extent(); ++k) wallList.Append(iWalls(k));
  double rimLength = 0, wallArea = 0;
  for (const TopoDS_Shape& wall : wallList) wallArea += AreaOf(wall);
  for (const RimEdge& edge : iRim) {
    rimLength += LengthOf(edge.Edge);
    rimList.Append(edge.Edge);
  }
  const TopTools_MapOfShape walls = ImagesOfAll(wallList), skins = ImagesOfAll(_Skins), rim = ImagesOfAll(rimList);
  std::vector<TopoDS_Shape> kept;
  bool isAnyGone = false;
  for (TopExp_Explorer cell(_Splitter.Shape(), TopAbs_SOLID); cell.More(); cell.Next()) {
    bool isOutside = false;
    // With walls of 1000 in all, a cell with 5 of them goes, as 5 > 1. One with 0.5 goes only if
    // its whole border is at most 5, a tenth of it wall; with a border of 20 it stays.
    double atWall = 0;
    VisitBorder(cell.Current(), [&](const TopoDS_Shape& iFace) {
      if (walls.Contains(iFace)) atWall += AreaOf(iFace);
      isOutside = isOutside || _Outside.Contains(iFace);
    });
    // The solid may keep slivers of walls; a small cell that lies at the wall with much of its border goes like the others.
    if (atWall <= Sliver * wallArea && (atWall == 0 || atWall < BesideWall * AreaOf(cell.Current()))) {
      kept.push_back(cell.Current());
      continue;
    }
    // At the rim a cell behind strips has but the wall and the strip. With the face across the rim it is the solid itself; a part
    // of that may be covered by a strip from a higher rim.
    double across = 0;
    VisitBorder(cell.Current(), [&](const TopoDS_Shape& iFace) {
      if (walls.Contains(iFace) || skins.Contains(iFace)) return;
      for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
        if (rim.Contains(edge.Current())) across += LengthOf(edge.Current());
    });
    // A cell with more than half the rim's length on faces that are neither wall nor skin runs on
    // past the rim, so dropping it would take the ground as well.
    if (isOutside || across > 0.5 * rimLength) throw DraftFailure{"there is no ground where the strips could end"};
    isAnyGone = true;
    _RemovedVolume += VolumeInside(cell.Current(), FineVolume);
  }
  if (!isAnyGone || kept.empty()) throw DraftFailure{"the strips enclose nothing"};
  return MakeSolid(kept);
}

// Strips lean towards the pulling direction. So a cell of the space lies behind one that it looks at upwards, a cell of the solid
// behind one that it looks at downwards.
TopoDS_Shape DraftCells::RemoveBehind(const TopTools_ListOfShape& iStrips, const TopoDS_Shape& iParting, const gp_Vec& iPull,
                                      double iReach, bool iAvoidsRoofs) {
  // With iPull of length 1, a face counts as a roof if it looks up by more than about 1.1 degrees
  // from upright.
  constexpr double roof = 0.02;
  TopTools_ListOfShape parting;
  for (TopExp_Explorer face(iParting, TopAbs_FACE); face.More(); face.Next()) parting.Append(face.Current());
  const TopTools_MapOfShape strips = ImagesOfAll(iStrips), partings = ImagesOfAll(parting);
  // Of the solid the largest part stays in any case.
  TopoDS_Shape largest;
  double most = 0;
  for (TopExp_Explorer cell(_Splitter.Shape(), TopAbs_SOLID); cell.More() && !_IsAdding; cell.Next())
    if (const double volume = VolumeInside(cell.Current()); volume > most) {
      most = volume;
      largest = cell.Current();
    }
  std::vector<TopoDS_Shape> kept;
  bool isAnyGone = false;
  for (TopExp_Explorer cell(_Splitter.Shape(), TopAbs_SOLID); cell.More(); cell.Next()) {
    // Here isOutside gathers every reason to keep a cell, such as being the largest, and outweighs
    // isBehind. When adding, largest is null and matches none.
    bool isOutside = cell.Current().IsSame(largest), isBehind = false;
    int faces = 0;
    VisitBorder(cell.Current(), [&](const TopoDS_Shape& iFace) {
      const gp_Vec normal = OutwardNormalOf(TopoDS::Face(iFace));
      const bool isStrip = strips.Contains(iFace), isUp = (isStrip || partings.Contains(iFace)) && normal * iPull > 0;
      // A parting face keeps the cell below, which looks up at it, but not the one above.
      isOutside = isOutside || _Outside.Contains(iFace) || (partings.Contains(iFace) && isUp) ||
                  (iAvoidsRoofs && !isStrip && normal * iPull > roof * normal.Magnitude());
      isBehind = isBehind || (isStrip && isUp == _IsAdding);
      ++faces;
    });
    if (faces == 0) throw DraftFailure{"the strips don't cut the solid"};  // the engine has lost a part
    if (isOutside || !isBehind) {
      kept.push_back(cell.Current());
      continue;
    }
    if (!IsNear(cell.Current(), strips, iReach)) throw DraftFailure{"a draft would take away more than a wall", cell.Current()};
    // Cells behind strips are dropped either way, but at an area of 200 one with a volume of 0.002
    // or less doesn't count as a change. If there is nothing more, the result is null.
    isAnyGone = isAnyGone || VolumeInside(cell.Current(), FineVolume) > Thin * AreaOf(cell.Current());
  }
  return isAnyGone && !kept.empty() ? MakeSolid(kept) : TopoDS_Shape();
}

// From the faces that have the cells on one side only.
TopoDS_Shape DraftCells::MakeSolid(const std::vector<TopoDS_Shape>& iCells) const {
  // A face used twice lies between two kept cells and vanishes; one used once bounds the new
  // solid. The sides of the box are left out. Both callers see to it that iCells isn't empty.
  TopTools_IndexedMapOfShape faces, edges;
  std::vector<int> uses;
  for (const TopoDS_Shape& cell : iCells)
    VisitBorder(cell, [&](const TopoDS_Shape& iFace) {
      if (_Outside.Contains(iFace)) return;
      const int index = faces.Add(iFace) - 1;
      uses.resize(faces.Extent());
      ++uses[index];
    });
  std::vector<std::vector<int>> facesOfEdge;
  for (int face = 0; face < faces.Extent(); ++face)
    for (TopExp_Explorer edge(faces(face + 1), TopAbs_EDGE); edge.More() && uses[face] == 1; edge.Next()) {
      const int index = edges.Add(edge.Current()) - 1;
      facesOfEdge.resize(edges.Extent());
      facesOfEdge[index].push_back(face);
    }

  BRep_Builder make;
  TopoDS_Solid solid;
  make.MakeSolid(solid);
  int outerShells = 0;
  std::vector<char> isDone(faces.Extent());
  for (int first = 0; first < faces.Extent(); ++first) {
    if (uses[first] != 1 || isDone[first]) continue;
    TopoDS_Shell shell;
    make.MakeShell(shell);
    std::vector<int> front{first};
    isDone[first] = 1;
    while (!front.empty()) {
      const TopoDS_Shape& face = faces(front.back() + 1);
      front.pop_back();
      // The border of the space looks into the matter, so it is turned round for the solid.
      make.Add(shell, _IsAdding ? face.Reversed() : face);
      for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
        const std::vector<int>& around = facesOfEdge[edges.FindIndex(edge.Current()) - 1];
        // An edge along which two shells touch has four faces. Crossing it would join both shells
        // into one, so the faces there have to be reached over their other edges.
        for (const int next : around)
          if (!isDone[next] && around.size() < 3) {  // shells may touch along an edge
            isDone[next] = 1;
            front.push_back(next);
          }
      }
    }
    shell.Closed(BRep_Tool::IsClosed(shell));
    if (!shell.Closed()) throw DraftFailure{"the drafted solid is open"};
    TopoDS_Solid alone;
    make.MakeSolid(alone);
    make.Add(alone, shell);
    // A positive volume marks a shell that holds matter, and any other passes as a void. A block
    // with a void has one such shell; two separate blocks have two and stop here.
    if (VolumeInside(alone) > 0 && ++outerShells > 1) throw DraftFailure{"the drafted solid falls apart"};
    make.Add(solid, shell);
  }
  return solid;
}
