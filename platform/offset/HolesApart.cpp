/*
 * Splits a solid into holes and the rest, moves each by itself and cuts the moved holes out of the
 * moved rest. HoleFinder groups faces into parts that are joined to others by inner loops alone.
 * MoveHolesApart closes each such part with caps to a solid of air, moves it, fills its loops in
 * the remaining faces and moves those as one solid. The images of all parts are then followed
 * through the cut and led back to the faces of the given solid, for which the map of originals has
 * to be complete.
 */
#include "offset/HolesApart.h"

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "offset/SteppedFaces.h"

namespace {

// A loop of a face within its border. The faces beyond it may be a hole.
struct InnerLoop {
  // Host and Beyond are indexes into the list of faces; a face stands in Beyond once for each edge
  // it shares with the loop.
  int Host;
  TopoDS_Wire Wire;
  std::vector<int> Beyond;
};

struct Hole {
  // Indexes, the first into the list of faces, the second into the loops of the finder.
  std::vector<int> Faces, Loops;
};

class HoleFinder {
 public:
  // The neighbours have to be read first, since reading the loops looks up the faces at each edge.
  // The finder only refers to the list of faces, which has to outlive it.
  explicit HoleFinder(const std::vector<TopoDS_Face>& iFaces) : _Faces(iFaces) {
    ReadNeighbours();
    ReadLoops();
  }

  std::vector<InnerLoop> Loops;

  // Parts of the skin that hang on the rest by inner loops of other faces alone.
  std::vector<Hole> Run() const {
    // Each face points to another one of its part or, at the root, to itself. The smaller root
    // wins, so a part is named by its lowest face: joining the parts 2 and 5 sets parts[5] to 2.
    std::vector<int> parts(_Faces.size());
    std::iota(parts.begin(), parts.end(), 0);
    const auto partOf = [&](int iFace) {
      while (parts[iFace] != iFace) iFace = parts[iFace];
      return iFace;
    };
    for (int edge = 1; edge <= _Neighbours.Extent(); edge++) {
      const std::vector<int>& faces = _FacesOf[edge - 1];
      // Edges of inner loops don't join faces, otherwise a hole would belong to the same part as
      // the face it starts from.
      if (_LoopEdges.Contains(_Neighbours(edge))) continue;
      for (const int face : faces) parts[std::max(partOf(face), partOf(faces[0]))] = std::min(partOf(face), partOf(faces[0]));
    }
    std::vector<Hole> holes;
    for (int part = 0; part < std::ssize(_Faces); part++) {
      if (partOf(part) != part) continue;
      Hole hole;
      for (int face = part; face < std::ssize(_Faces); face++)
        if (partOf(face) == part) hole.Faces.push_back(face);
      bool isHole = true;
      for (int loop = 0; loop < std::ssize(Loops); loop++) {
        const bool isBeyond = std::ranges::any_of(Loops[loop].Beyond, [&](int iFace) { return partOf(iFace) == part; });
        // A part is no hole if it hosts a loop itself, or if a loop leads to it and to another
        // part as well. For a block with a plain bore the wall of the bore passes with two loops,
        // while the outer faces fail as their hosts. A bore with a smaller one in its floor fails,
        // too, but the smaller one passes.
        isHole = isHole && partOf(Loops[loop].Host) != part &&
                 (!isBeyond || std::ranges::all_of(Loops[loop].Beyond, [&](int iFace) { return partOf(iFace) == part; }));
        if (isBeyond) hole.Loops.push_back(loop);
      }
      if (isHole && !hole.Loops.empty()) holes.push_back(hole);
    }
    return holes;
  }

 private:
  void ReadNeighbours() {
    for (int face = 0; face < std::ssize(_Faces); face++)
      for (const TopoDS_Edge& edge : EdgesIn(_Faces[face])) {
        const int number = _Neighbours.Add(edge);
        // The map numbers edges from 1 and gives a known edge its old number, so the list grows
        // just when an edge is new.
        if (number > std::ssize(_FacesOf)) _FacesOf.emplace_back();
        _FacesOf[number - 1].push_back(face);
      }
  }
  void ReadLoops() {
    for (int face = 0; face < std::ssize(_Faces); face++) {
      // Wires are read from the forward face, as MakeFaceWith adds them to a forward face and
      // turns it only afterwards.
      const TopoDS_Face host = TopoDS::Face(_Faces[face].Oriented(TopAbs_FORWARD));
      if (host.NbChildren() < 2) continue;
      const TopoDS_Wire outer = OuterWireOf(host);
      for (TopoDS_Iterator wire(host); wire.More(); wire.Next()) {
        if (wire.Value().ShapeType() != TopAbs_WIRE || wire.Value().IsSame(outer)) continue;
        InnerLoop& loop = Loops.emplace_back(InnerLoop{face, TopoDS::Wire(wire.Value()), {}});
        for (const TopoDS_Edge& edge : EdgesIn(wire.Value())) {
          _LoopEdges.Add(edge);
          for (const int other : _FacesOf[_Neighbours.FindIndex(edge) - 1])
            if (other != face) loop.Beyond.push_back(other);
        }
      }
    }
  }

  const std::vector<TopoDS_Face>& _Faces;
  TopTools_IndexedMapOfShape _Neighbours;
  std::vector<std::vector<int>> _FacesOf;  // each edge
  TopTools_MapOfShape _LoopEdges;
};

TopoDS_Face MakeFaceWith(const TopoDS_Face& iLike, const std::vector<TopoDS_Shape>& iWires) {
  BRep_Builder builder;
  TopoDS_Face face;
  builder.MakeFace(face, BRep_Tool::Surface(iLike), BRep_Tool::Tolerance(iLike));
  for (const TopoDS_Shape& wire : iWires) builder.Add(face, wire);
  return TopoDS::Face(face.Oriented(iLike.Orientation()));
}

// The faces have to share their edges already: nothing is sewn here, and the shell is merely
// marked as closed.
TopoDS_Solid MakeSolid(const std::vector<TopoDS_Face>& iFaces) {
  BRep_Builder builder;
  TopoDS_Shell shell;
  TopoDS_Solid solid;
  builder.MakeShell(shell);
  for (const TopoDS_Face& face : iFaces) builder.Add(shell, face);
  shell.Closed(true);
  builder.MakeSolid(solid);
  builder.Add(solid, shell);
  return solid;
}

// Needs the final shape in the whole, because images that are not among its cells are dropped.
// Several parts may add to one key, such as the hole and the rest for an edge they shared.
void AddImagesOfPart(const MovedFacesResult& iPart, const TopTools_DataMapOfShapeShape& iOriginals, MovedFacesResult& ioWhole) {
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(ioWhole.Shape, cells);
  for (TopTools_DataMapIteratorOfDataMapOfShapeListOfShape part(iPart.Images); part.More(); part.Next()) {
    const TopoDS_Shape* const original = iOriginals.Seek(part.Key());
    const TopoDS_Shape& key = original ? *original : part.Key();
    // Caps of holes have no face in the given solid to which their images could belong.
    if (key.IsNull()) continue;
    TopTools_ListOfShape* images = ioWhole.Images.ChangeSeek(key);
    if (!images) images = ioWhole.Images.Bound(key, {});
    for (const TopoDS_Shape& image : part.Value())
      if (cells.Contains(image)) images->Append(image);
  }
}

}  // namespace

MovedFacesResult MoveHolesApart(const TopoDS_Shape& iSolid, const FaceMoves& iMoves, const std::vector<TopoDS_Face>& iFaces) {
  const std::vector<TopoDS_Face> faces = FacesIn(iSolid);
  const HoleFinder finder(faces);
  const auto isGiven = [&](int iFace) {
    return std::ranges::any_of(iFaces, [&](const TopoDS_Face& iOther) { return iOther.IsSame(faces[iFace]); });
  };
  // No move is longer than this, so a cap that goes this much farther than its host never moves
  // inwards.
  double reach = 0;
  for (const TopoDS_Face& face : faces) reach = std::max(reach, std::abs(iMoves.Offset(face)));

  TopTools_DataMapOfShapeShape originals;  // of faces made here; null for the ends of holes
  std::vector<MovedFacesResult> holes;
  std::vector<bool> isApart(faces.size()), isFilled(finder.Loops.size());
  for (const Hole& hole : finder.Run()) {
    if (std::ranges::none_of(hole.Faces, isGiven) &&
        std::ranges::none_of(hole.Loops, [&](int iLoop) { return isGiven(finder.Loops[iLoop].Host); }))
      continue;
    std::vector<TopoDS_Face> border;
    TopTools_DataMapOfShapeShape ends;
    // Out of the air is into the matter, so the faces of the hole are turned round. The caps keep
    // the orientation of their hosts, which look away from both.
    for (const int face : hole.Faces) border.push_back(TopoDS::Face(faces[face].Reversed()));
    for (const int loop : hole.Loops) {
      const TopoDS_Face& host = faces[finder.Loops[loop].Host];
      // Reversed, the inner loop of the host becomes the outer border of the cap.
      border.push_back(MakeFaceWith(host, {finder.Loops[loop].Wire.Reversed()}));
      ends.Bind(border.back(), host);
    }
    const TopoDS_Solid air = MakeSolid(border);
    GProp_GProps properties;
    BRepGProp::VolumeProperties(air, properties);
    // The faces of a boss, turned round and capped, enclose a negative volume.
    if (properties.Mass() <= 0) continue;  // it stands out
    FaceMoves moves = iMoves;              // the ends reach beyond the matter
    moves.Offset = [&](const TopoDS_Face& iFace) {
      const TopoDS_Shape* const host = ends.Seek(iFace);
      // With a host that moves by -2 and a reach of 3 the cap moves by 1, which is 3 beyond the
      // host's new place. The other faces change sign because they are turned round.
      return host ? iMoves.Offset(TopoDS::Face(*host)) + reach : -iMoves.Offset(iFace);
    };
    MovedFacesResult moved = MoveFaces(air, moves);
    // The hole is marked as apart only after its move has succeeded; until then its faces and
    // loops stay with the rest.
    if (moved.Shape.IsNull()) continue;
    holes.push_back(moved);
    for (const int face : hole.Faces) isApart[face] = true;
    for (const int loop : hole.Loops) isFilled[loop] = true;
    for (TopTools_DataMapIteratorOfDataMapOfShapeShape end(ends); end.More(); end.Next())
      originals.Bind(end.Key(), TopoDS_Shape());
  }
  if (holes.empty()) return {};

  std::vector<TopoDS_Face> rest;
  for (int number = 0; number < std::ssize(faces); number++) {
    if (isApart[number]) continue;
    std::vector<TopoDS_Shape> wires;
    bool isChanged = false;
    for (TopoDS_Iterator wire(faces[number].Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) {
      bool isGone = false;
      for (std::size_t loop = 0; loop < isFilled.size(); loop++)
        isGone = isGone || (isFilled[loop] && finder.Loops[loop].Wire.IsSame(wire.Value()));
      isChanged = isChanged || isGone;
      if (!isGone) wires.push_back(wire.Value());
    }
    // Faces that lose no loop are kept as they are; the others are made anew and need an entry
    // that leads back to the original, for their offset and their images.
    rest.push_back(isChanged ? MakeFaceWith(faces[number], wires) : faces[number]);
    if (isChanged) originals.Bind(rest.back(), faces[number]);
  }
  FaceMoves moves = iMoves;
  moves.Offset = [&](const TopoDS_Face& iFace) {
    const TopoDS_Shape* const original = originals.Seek(iFace);
    return iMoves.Offset(original ? TopoDS::Face(*original) : iFace);
  };
  MovedFacesResult matter = MoveFaces(MakeSolid(rest), moves);
  if (matter.Shape.IsNull()) return matter;

  BRepAlgoAPI_Cut cut;
  TopTools_ListOfShape whole, tools;
  whole.Append(matter.Shape);
  for (const MovedFacesResult& hole : holes) tools.Append(hole.Shape);
  cut.SetArguments(whole);
  cut.SetTools(tools);
  cut.Build(EngineProgress());
  MovedFacesResult result;
  // After a failed cut, or one that leaves no solid, the result has no shape.
  const std::vector<TopoDS_Shape> solids = cut.HasErrors() ? std::vector<TopoDS_Shape>() : PartsOfKind(cut.Shape(), TopAbs_SOLID);
  if (solids.empty()) return result;
  result.Shape = solids.size() == 1 ? solids.front() : cut.Shape();
  // From here on the list holds the rest as well, so that its images take the same path as those
  // of the holes.
  holes.push_back(matter);
  for (MovedFacesResult& part : holes) {
    FollowImages(cut, part);
    AddImagesOfPart(part, originals, result);
  }
  return result;
}
