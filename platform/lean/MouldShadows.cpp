/*
 * Fills the space between faces that look down and the parting, and takes such a filling out of a
 * draft again. The faces are picked at steep walls, followed across their edges, cut at isoclines
 * and swept against the pull; the sweeps are split at the parting and the cells above it fused
 * with the solid. Maps of images are carried through each of these operations, so that cells of
 * the first solid can still be found in the last. TakeFromSolid is the way back and lives on the
 * gaps and covered cells, which are gathered where the filling isn't to stay.
 */
#include "lean/MouldShadows.h"

#include <BOPAlgo_BOP.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "engine/EngineProgress.h"
#include "lean/DraftCells.h"
#include "lean/DraftStrip.h"
#include "lean/DraftedBody.h"
#include "lean/FeatureStrips.h"
#include "lean/Isocline.h"
#include "lean/MouldSkin.h"
#include "lean/SoundSplitter.h"
#include "lean/SweptLines.h"
#include "lean/TouchingFiller.h"

namespace {

// 0.01 is a lean of some 0.57 degrees. A face at -0.005 still counts as upright, one at -0.02 as
// looking down.
constexpr double Down = -1e-2;  // sine from which faces cover what lies below

constexpr TopAbs_ShapeEnum CellKinds[] = {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX};

// Keeps references to the solid and the parting, which must outlive it. One object serves one run:
// the filled solid, the maps and the failure count are state that the steps hand on to each other.
class ShadowFiller {
 public:
  ShadowFiller(const TopoDS_Shape& iSolid, const gp_Dir& iPull, const TopoDS_Shape& iParting, bool iStayFilled, bool iAreFeet)
      : _Solid(iSolid),
        _Pull(iPull),
        _Parting(iParting),
        _StayFilled(iStayFilled),
        _AreFeet(iAreFeet),
        _AtParting(iParting, iPull) {
    // Neighbours are looked up here by edges of the unfilled solid, so the searches for faces have
    // to be done with that solid and not with a filled one.
    TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, _Owners);
  }

  // Tries the widest set of faces first. A null shape in the result means that nothing was found
  // or nothing could be filled.
  FilledShadows Run() {
    const std::vector<TopoDS_Face> nearest = _AreFeet ? FindFeet() : FindCovering(), all = FollowDown(nearest);
    if (!nearest.empty()) FillBelow(all);
    // Where the engine gives up, it does so with fewer of them, too, after as long a time. Those that are to stay filled have
    // been tried apart by then.
    if (_Filled.Shape.IsNull() && !_HasGivenUp && !_StayFilled && nearest.size() < all.size()) FillBelow(nearest);
    if (!_Filled.Shape.IsNull()) JoinWithBoss();
    return _Filled;
  }

 private:
  // The line runs along the pull, so a negative place is below the point. With the parting at
  // height 0, a point at 5 meets it at -5 and is above; one at -5 meets it at 5 and isn't. A point
  // beyond the outline of the parting meets nothing and isn't above either.
  bool IsAbove(const gp_Pnt& iPoint) { return _AtParting.Meet(iPoint, -Far, -Apart); }

  // What hangs over walls that are open elsewhere.
  std::vector<TopoDS_Face> FindCovering() {
    // A sine of 0.2 lets walls lean up to about 11.5 degrees either way. Level is how far the way
    // from an edge into the wall must go down for that edge to count as an upper one.
    constexpr double steep = 0.2, level = 0.05;
    constexpr int steps = 32, fine = 24;
    FacesAlong solid(_Solid, _Pull);
    // The ray starts a little off the wall, as it would otherwise meet the wall itself.
    const auto isCovered = [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      return solid.Meet(iPoint.Translated(iNormal * Apart), 0, Far);
    };
    TopTools_IndexedMapOfShape covering;
    for (TopExp_Explorer each(_Solid, TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Face& wall = TopoDS::Face(each.Current());
      if (std::abs(FindRise(wall, _Pull)) > steep) continue;
      std::vector<TopoDS_Shape> over;
      for (TopExp_Explorer edge(wall, TopAbs_EDGE); edge.More(); edge.Next())
        for (int step = 1; step < steps; ++step) {
          // Up to 31 places are tried on an edge, its ends left out, since a ledge may cover just
          // a part of it.
          const auto border = BorderAt(TopoDS::Edge(edge.Current()), wall, double(step) / steps);
          if (!border || border->Inward * _Pull > -level || !IsAbove(border->Point) ||
              !isCovered(border->Point.Translated(border->Inward * Apart), border->Normal))
            continue;
          // Not the mouth of a hole below, which looks up there. A rounded foot of what stands out doesn't look down yet.
          for (const TopoDS_Shape& next : _Owners.FindFromKey(edge.Current()))
            if (const auto other = next.IsSame(wall)
                                       ? std::nullopt
                                       : BorderAt(TopoDS::Edge(edge.Current()), TopoDS::Face(next), double(step) / steps);
                other && other->Normal * _Pull < -Down)
              over.push_back(next);
          // The first covered place settles the edge, even if no neighbour was taken there. A
          // neighbour that looks up, with a product near 1, is passed over; an upright or a
          // falling one is kept.
          break;
        }
      // Beside a wide ledge a narrow strip of the wall is open.
      const auto isOpen = [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
        return IsAbove(iPoint) && !isCovered(iPoint, iNormal);
      };
      // A wall covered throughout, such as the side of a hole, drops what was found over it. A
      // face over several walls is added once, as the map ignores repeats.
      if (!over.empty() && AnyPlace(wall, isOpen, false, fine))
        for (const TopoDS_Shape& face : over) covering.Add(face);
    }
    return ToFaces(covering);
  }
  // What turns away below walls, down to the parting.
  std::vector<TopoDS_Face> FindFeet() {
    constexpr double steep = 0.2;
    TopTools_IndexedMapOfShape feet;
    for (TopExp_Explorer each(_Solid, TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Face& wall = TopoDS::Face(each.Current());
      if (std::abs(FindRise(wall, _Pull)) > steep) continue;
      VisitEdges(wall, [&](const TopoDS_Edge& iEdge) {
        const auto rim = BorderAt(iEdge, wall, 0.5);
        // Into the wall it must go up by at least 30 degrees (sine 0.5), which makes this a lower
        // edge. The middle of the edge alone is asked.
        if (!rim || rim->Inward * _Pull < 0.5 || !IsAbove(rim->Point)) return;
        for (const TopoDS_Shape& next : _Owners.FindFromKey(iEdge))
          if (!next.IsSame(wall) && FindRise(TopoDS::Face(next), _Pull) < Down && ReachesParting(TopoDS::Face(next)))
            feet.Add(next);
      });
    }
    return ToFaces(feet);
  }
  // One border place that looks down and lies within Apart of the parting, on either side, is
  // enough. The visit runs on after that, but the test in front spares further rays.
  bool ReachesParting(const TopoDS_Face& iFace) {
    bool reaches = false;
    VisitBorders(iFace, [&](const WallBorder& iBorder) {
      reaches = reaches || (iBorder.Normal * _Pull < Down && _AtParting.Meet(iBorder.Point, -Apart, Apart));
    });
    return reaches;
  }
  static std::vector<TopoDS_Face> ToFaces(const TopTools_IndexedMapOfShape& iFaces) {
    std::vector<TopoDS_Face> faces;
    for (int k = 1; k <= iFaces.Extent(); ++k) faces.push_back(TopoDS::Face(iFaces(k)));
    return faces;
  }
  // With all that goes on from them and looks down too. Of bosses, what lies beyond a sharp ridge may be the roof of a hollow.
  std::vector<TopoDS_Face> FollowDown(const std::vector<TopoDS_Face>& iFaces) {
    constexpr double ridge = 0.02;
    TopTools_IndexedMapOfShape faces;
    for (const TopoDS_Face& face : iFaces) faces.Add(face);
    // The map grows while it is walked, and its extent is read anew each time. The walk ends
    // because faces already known aren't added twice.
    for (int k = 1; k <= faces.Extent(); ++k)
      for (TopExp_Explorer edge(faces(k), TopAbs_EDGE); edge.More(); edge.Next())
        for (const TopoDS_Shape& next : _Owners.FindFromKey(edge.Current()))
          for (const double ratio : {0.25, 0.5, 0.75}) {
            const auto border = BorderAt(TopoDS::Edge(edge.Current()), TopoDS::Face(next), ratio);
            if (!border || border->Normal * _Pull >= Down || !IsAbove(border->Point)) continue;
            // The product below is positive where the neighbour stands out from this face on the
            // side it looks to. A smooth passage gives about 0 and is followed; at 0.02 or more it
            // isn't, unless another of the three places allows it. For feet, and for shadows that
            // are emptied again, there is no such test.
            const auto own =
                _StayFilled && !_AreFeet ? BorderAt(TopoDS::Edge(edge.Current()), TopoDS::Face(faces(k)), ratio) : std::nullopt;
            if (!own || own->Normal * border->Inward < ridge) faces.Add(next);
          }
    return ToFaces(faces);
  }

  void FillBelow(const std::vector<TopoDS_Face>& iCovering) {
    // After the cut at 0 a piece no longer changes from looking up to looking down within itself,
    // so one measure of its rise can decide for the whole piece. Each call starts again from the
    // unfilled solid.
    const IsoclineCut cut = CutAtIsoclines(_Solid, iCovering, _Pull, 0);
    _Filled.Images = cut.Images;
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(cut.Shape, TopAbs_FACE, faces);
    std::vector<TopoDS_Face> lower;
    const auto take = [&](const TopoDS_Shape& iFace) {
      // The lookup ignores orientation, so the face is taken from the map, with the orientation it
      // has in the cut solid.
      const int index = faces.FindIndex(iFace);
      if (index > 0 && FindRise(TopoDS::Face(faces(index)), _Pull) < Down) lower.push_back(TopoDS::Face(faces(index)));
    };
    for (const TopoDS_Face& face : iCovering)
      if (const TopTools_ListOfShape* const images = cut.Images.Seek(face))
        for (const TopoDS_Shape& image : *images) take(image);
      else
        take(face);
    // Its keys are faces of the former cut, which mean nothing for this one.
    _Since.Clear();
    _Failures = 0;
    _Filled.Shape = cut.Shape;
    // Roofs are told apart where the filling stays, so that one can be given up without the
    // others. Otherwise the faces make up a single roof that succeeds or fails as a whole.
    FillTogether(_StayFilled ? FindRoofs(lower) : std::vector<Roof>{{lower}});
    // The shape is still the cut one if no filling succeeded; Run and the caller know that by a
    // null shape.
    if (_Filled.Shape.IsSame(cut.Shape)) _Filled.Shape.Nullify();
  }

  // Faces that hang together, and throw a shadow of their own.
  struct Roof {
    std::vector<TopoDS_Face> Faces;
    // Set by Fill when it fails on account of this roof, and read by FillTogether, which then
    // leaves the roof out.
    bool ClosesHollow = false;
  };
  std::vector<Roof> FindRoofs(const std::vector<TopoDS_Face>& iLower) const {
    constexpr double least = 2e-3;  // of the skin: what is smaller, such as a letter, moves with its wall
    // Built from the lower faces alone, so that two roofs joined by a wall or by a face looking up
    // stay two.
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    for (const TopoDS_Face& face : iLower) TopExp::MapShapesAndAncestors(face, TopAbs_EDGE, TopAbs_FACE, owners);
    TopTools_MapOfShape known;
    std::vector<Roof> roofs;
    for (const TopoDS_Face& first : iLower) {
      if (!known.Add(first)) continue;
      std::vector<TopoDS_Face>& faces = roofs.emplace_back().Faces;
      faces.push_back(first);
      // Walked by index and with the size read anew, since the list grows on the way and may move
      // in memory.
      for (std::size_t k = 0; k < faces.size(); ++k)
        for (TopExp_Explorer edge(faces[k], TopAbs_EDGE); edge.More(); edge.Next())
          for (const TopoDS_Shape& next : owners.FindFromKey(edge.Current()))
            if (known.Add(next)) faces.push_back(TopoDS::Face(next));
    }
    // On a skin of 10000, roofs with less than 20 in area are dropped.
    std::erase_if(roofs, [enough = least * AreaOf(_Solid)](const Roof& iRoof) {
      double area = 0;
      for (const TopoDS_Face& face : iRoof.Faces) area += AreaOf(face);
      return area < enough;
    });
    return roofs;
  }

  // By halves where that fails, but those that are emptied again at one go.
  void FillTogether(std::vector<Roof> iRoofs) {
    constexpr int mostFailures = 8;
    // Each round without the roofs that close hollows needs a new try with the rest. When a
    // failure has marked none, the size stays as it was and the loop ends.
    for (std::size_t before = 0; iRoofs.size() != before;) {
      if (iRoofs.empty() || _Failures >= mostFailures || Fill(iRoofs)) return;
      before = iRoofs.size();
      std::erase_if(iRoofs, &Roof::ClosesHollow);
    }
    // Counted over all halves together, so eight failures end the whole search and not just one
    // branch.
    ++_Failures;
    if (!_StayFilled || iRoofs.size() < 2) return;
    const auto middle = iRoofs.begin() + static_cast<std::ptrdiff_t>(iRoofs.size() / 2);
    // Five roofs go on as two and three. The second half is filled on top of what the first has
    // reached, so its faces may have been cut or covered meanwhile.
    FillTogether({iRoofs.begin(), middle});
    FillTogether({middle, iRoofs.end()});
  }

  // What is left of a roof since others have filled what lies below them.
  std::vector<TopoDS_Face> FindFacesNow(const Roof& iRoof) const {
    // A face with an entry gives way to those of its images that still look down, and to nothing
    // if it has none. A face without an entry stands for itself.
    std::vector<TopoDS_Face> faces;
    for (const TopoDS_Face& face : iRoof.Faces)
      if (const TopTools_ListOfShape* const images = _Since.Seek(face)) {
        for (const TopoDS_Shape& image : *images)
          if (FindRise(TopoDS::Face(image), _Pull) < Down) faces.push_back(TopoDS::Face(image));
      } else {
        faces.push_back(face);
      }
    return faces;
  }

  // False where that fails, or some shadows close hollows, which their roofs are told then.
  bool Fill(std::vector<Roof>& ioRoofs) {
    // Until the last checks are passed, the filled shape, its images and the known sides stay
    // untouched, so a failed try leaves the last good solid to go on from.
    constexpr double mostCovered = 0.1, beside = 1e-2;
    const TopoDS_Shape current = _Filled.Shape;
    Bnd_Box box;
    BRepBndLib::Add(current, box);
    TopTools_ListOfShape prisms, parting, solid, shadows;
    std::vector<std::unique_ptr<BRepPrimAPI_MakePrism>> sweeps;  // apart, as one shadow may lie in another
    std::vector<std::vector<TopoDS_Face>> roofs;
    for (const Roof& roof : ioRoofs) {
      // The sweeps and the lists of faces keep the same index as the roofs. A roof that is skipped
      // has no sweep and must have an empty list, as the search for sides below goes by these
      // lists and would otherwise reach for a missing sweep.
      sweeps.emplace_back();
      if (roofs.emplace_back(FindFacesNow(roof)).empty()) continue;
      BRep_Builder make;
      TopoDS_Compound lower;
      make.MakeCompound(lower);
      for (const TopoDS_Face& face : roofs.back()) make.Add(lower, face);
      // Shadows that reach into each other are no sound solids together.
      FacesAlong below(lower, _Pull, _FacesForLines);
      const auto isOver = [&](const gp_Pnt& iPoint, const gp_Vec&) { return below.Meet(iPoint, -Far, -beside); };
      if (std::ranges::any_of(roofs.back(), [&](const TopoDS_Face& iFace) { return AnyPlace(iFace, isOver); })) {
        roofs.back().clear();
        continue;
      }
      // Twice the diagonal is sure to end below the solid: a box of 30 by 40 by 120 has a diagonal
      // of 130 and gives a sweep of some 260.
      sweeps.back() = std::make_unique<BRepPrimAPI_MakePrism>(lower, gp_Vec(_Pull) * -(2 * std::sqrt(box.SquareExtent())));
      FlattenSweptLines(sweeps.back()->Shape());
      prisms.Append(sweeps.back()->Shape());
    }
    // With no faces left there is nothing to do, which isn't a failure and must not lead to
    // halving.
    if (prisms.IsEmpty()) return true;
    parting.Append(_Parting);
    SoundSplitter splitter;
    if (!splitter.Split(prisms, parting)) return false;
    for (TopExp_Explorer cell(splitter.Shape(), TopAbs_SOLID); cell.More(); cell.Next()) {
      bool isAbove = false, isBelow = false;
      for (TopExp_Explorer vertex(cell.Current(), TopAbs_VERTEX); vertex.More(); vertex.Next()) {
        const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()));
        isAbove = isAbove || IsAbove(point);
        // A vertex on the parting is met at 0 and counts neither as above nor as below, so cells
        // may touch it. One beyond the outline of the parting counts as below.
        isBelow = isBelow || !_AtParting.Meet(point, -Far, Apart);
      }
      if (isAbove && isBelow) return false;  // the parting ends there
      if (isAbove) shadows.Append(cell.Current());
    }
    if (shadows.IsEmpty()) return false;
    // What the solid and its shadow have in common leads the engine astray at times. Copies serve where it builds something
    // wrong, not where it builds nothing.
    solid.Append(current);
    TopoDS_Shape filled;
    std::optional<TouchingFiller> filler;
    std::optional<BRepAlgoAPI_Fuse> fusion;
    BRepBuilderAPI_Copy copy;
    for (const bool isApart : {false, true}) {
      // The second round runs if the first ended without errors but gave no solid. The fusion
      // exists by then, which is why the round is asked first.
      if (!filled.IsNull() || (isApart && fusion->HasErrors())) break;
      if (isApart) {
        // New cells on the same curves and surfaces. The list of shadows must follow, as the
        // filler is to see the copies.
        copy.Perform(splitter.Shape(), false, false);
        for (TopoDS_Shape& shadow : shadows) shadow = copy.ModifiedShape(shadow);
      }
      // The filler must live as long as the fusion, which works on its intersections and hands
      // them on to FindGaps.
      filler.emplace();
      _HasGivenUp = !filler->Intersect(solid, shadows);
      if (_HasGivenUp) return false;
      fusion.emplace(*filler);
      fusion->SetArguments(solid);
      fusion->SetTools(shadows);
      // The cells of the current solid are looked up after the fusion and must not be altered by
      // it.
      fusion->SetNonDestructive(true);
      fusion->Build(EngineProgress());
      filled = FindSolid(*fusion);
    }
    // A result that is merely unsound doesn't count as giving up, and leaves Run free to try the
    // nearest faces alone.
    _HasGivenUp = fusion->HasErrors();
    if (filled.IsNull()) return false;
    TopTools_IndexedMapOfShape shells, result;
    TopExp::MapShapes(filled, TopAbs_SHELL, shells);

    TopExp::MapShapes(filled, result);
    TopTools_DataMapOfShapeListOfShape images;
    _Old.Clear();
    for (const TopAbs_ShapeEnum kind : CellKinds) {
      TopTools_IndexedMapOfShape old;
      TopExp::MapShapes(current, kind, old);
      for (int k = 1; k <= old.Extent(); ++k) {
        // Bound at once, even if nothing follows, so a cell that vanished has an empty list. The
        // sides are appended to these lists later, which needs the entry to be there.
        TopTools_ListOfShape& parts = *images.Bound(old(k), {});
        for (const TopoDS_Shape& part : fusion->Modified(old(k)))
          if (const int index = result.FindIndex(part)) parts.Append(result(index));
        // The history names changed cells only; one that came through unchanged is its own image.
        if (parts.IsEmpty() && result.Contains(old(k))) parts.Append(result(result.FindIndex(old(k))));
        for (const TopoDS_Shape& part : parts) _Old.Add(part);
      }
    }
    // The sides of a shadow come from what throws it.
    const auto piecesOf = [](BRepAlgoAPI_BuilderAlgo& ioOperation, const TopoDS_Shape& iShape) {
      TopTools_ListOfShape pieces = ioOperation.Modified(iShape);
      if (pieces.IsEmpty()) pieces.Append(iShape);
      return pieces;
    };
    Overhangs overhangs(filled, gp_Dir(_Pull), _FacesForLines);
    // Sides from earlier fillings are carried over first, or they would be lost when the set is
    // replaced at the end.
    TopTools_MapOfShape sides = ImagesOf(_New, images);
    bool areOpen = true;
    for (std::size_t k = 0; k < ioRoofs.size(); ++k)
      for (const TopoDS_Face& face : roofs[k])
        for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
          for (const TopoDS_Shape& side : sweeps[k]->Generated(edge.Current()))
            for (const TopoDS_Shape& piece : piecesOf(splitter, side))
              for (const TopoDS_Shape& image : piecesOf(*fusion, copy.IsDone() ? copy.ModifiedShape(piece) : piece)) {
                // From the edge of a roof the way led through its swept side, the pieces above and
                // below the parting, their copies if any, and the fusion. What isn't in the result
                // lay below the parting or within matter, and what is old was there before.
                const int index = result.FindIndex(image);
                if (index == 0 || _Old.Contains(image) || !sides.Add(image)) continue;
                images.ChangeFind(face).Append(result(index));
                // What lies over a side that looks into a hollow is the roof of that.
                if (!_StayFilled || _AreFeet || overhangs.FindCoveredShare(TopoDS::Face(result(index))) < mostCovered ||
                    !LooksFar(TopoDS::Face(result(index)), filled))
                  continue;
                // The loops go on after that, so that one failure names as many such roofs as
                // there are and FillTogether can drop them at one go.
                ioRoofs[k].ClosesHollow = true;
                areOpen = false;
              }
    // A shadow that shuts in a void would add a shell, so their number must stay the same.
    if (!areOpen || shells.Extent() != current.NbChildren()) return false;
    // Has to come before the images are led on, as it needs those that still end at cells of the
    // current solid.
    if (!_StayFilled) FindGaps(current, shadows, *fusion);
    FollowImages(_Filled.Images, images);
    FollowImages(_Since, images);
    _New = sides;
    _Filled.Shape = filled;
    return true;
  }

  // Farther than it is wide, unlike from within a letter.
  bool LooksFar(const TopoDS_Face& iSide, const TopoDS_Shape& iSolid) {
    // A side of 4 by 25 counts as 10 wide, and one place from which nothing is met within 10 is
    // enough.
    const double width = std::sqrt(AreaOf(iSide));
    return AnyPlaceIfNarrow(iSide, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      return !FacesAlong(iSolid, gp_Dir(iNormal), _FacesForLines).Meet(iPoint, Apart, width);
    });
  }

  // All intersections are known by then.
  void FindGaps(const TopoDS_Shape& iSolid, const TopTools_ListOfShape& iShadows, const BRepAlgoAPI_Fuse& iFusion) {
    // Takes the solid from the shadows, not the other way round, which leaves what was empty. The
    // same intersections are used as for the fusion, so the arguments must be the same, too.
    BOPAlgo_BOP emptying;
    emptying.AddArgument(iSolid);
    emptying.SetTools(iShadows);
    emptying.SetOperation(BOPAlgo_CUT21);
    emptying.SetNonDestructive(true);
    emptying.PerformWithFiller(*iFusion.DSFiller(), EngineProgress());
    // The list of gaps then stays empty, and TakeFromSolid returns a null draft for it.
    if (emptying.HasErrors()) return;
    for (TopExp_Explorer gap(emptying.Shape(), TopAbs_SOLID); gap.More(); gap.Next()) _Filled.Gaps.Append(gap.Current());
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(emptying.Shape(), cells);
    TopTools_DataMapOfShapeListOfShape covered;
    for (const TopAbs_ShapeEnum kind : CellKinds) {
      TopTools_IndexedMapOfShape old;
      TopExp::MapShapes(iSolid, kind, old);
      for (int k = 1; k <= old.Extent(); ++k) {
        TopTools_ListOfShape pieces = emptying.Modified(old(k));
        if (pieces.IsEmpty()) pieces.Append(old(k));
        TopTools_ListOfShape& known = *covered.Bound(old(k), {});
        for (const TopoDS_Shape& piece : pieces)
          if (const int index = cells.FindIndex(piece)) known.Append(cells(index));
      }
    }
    // The images lead from the first solid to the cut one, and from there on to the cells that
    // bound the gaps.
    _Filled.Covered = _Filled.Images;
    FollowImages(_Filled.Covered, covered);
  }

  // Flat sides of a boss go on into its shadow.
  void JoinWithBoss() {
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(_Filled.Shape, TopAbs_EDGE, TopAbs_FACE, owners);
    // Edges with a new side on at least one hand; faces are joined across these and no others are
    // offered.
    TopTools_MapOfShape between;
    for (int k = 1; k <= owners.Extent(); ++k)
      if (std::ranges::any_of(owners(k), [this](const TopoDS_Shape& iFace) { return _New.Contains(iFace); }))
        between.Add(owners.FindKey(k));
    const JoinedPieces joined = JoinAcross(_Filled.Shape, between);
    FollowImages(_Filled.Images, joined.Images);
    _Filled.Shape = joined.Shape;
  }

  const TopoDS_Shape& _Solid;
  gp_Vec _Pull;
  const TopoDS_Shape& _Parting;
  const bool _StayFilled, _AreFeet;
  FacesAlong _AtParting;
  TopTools_IndexedDataMapOfShapeListOfShape _Owners;
  FilledShadows _Filled;
  TopTools_DataMapOfShapeListOfShape _Since;  // images of cells of the solid to fill
  int _Failures = 0;
  // What is worked out for rays on a face is kept from one search to the next, as most faces stay
  // the same between fillings.
  FacesForLines _FacesForLines;
  TopTools_MapOfShape _Old, _New;  // cells of the filled solid
  bool _HasGivenUp = false;
};

}  // namespace

FilledShadows FillShadows(const TopoDS_Shape& iSolid, const gp_Dir& iPull, const TopoDS_Shape& iParting, bool iStayFilled,
                          bool iAreFeet) {
  return ShadowFiller(iSolid, iPull, iParting, iStayFilled, iAreFeet).Run();
}

MouldDraft TakeFromSolid(const MouldDraft& iDraft, const TopoDS_Shape& iSolid, const FilledShadows& iFilled) {
  // What was empty becomes so again. Nearly the same would come of what the draft and the solid have in common, but slightly
  // turned walls lead the engine astray.
  if (iFilled.Gaps.IsEmpty()) return {};
  TopTools_ListOfShape drafted;
  drafted.Append(iDraft.Shape);
  TouchingFiller filler;
  if (!filler.Intersect(drafted, iFilled.Gaps)) return {};
  BRepAlgoAPI_Cut cut(filler);
  cut.SetArguments(drafted);
  cut.SetTools(iFilled.Gaps);
  cut.SetNonDestructive(true);
  cut.Build(EngineProgress());
  MouldDraft taken;
  taken.Shape = FindSolid(cut);
  if (taken.Shape.IsNull()) return {};
  TopTools_IndexedMapOfShape result;
  TopExp::MapShapes(taken.Shape, result);
  TopTools_MapOfShape leaning;
  // Leads a cell of the draft or of the gaps to what is left of it after the cut, without repeats.
  // A cell that was cut away adds nothing.
  const auto follow = [&](const TopoDS_Shape& iCell, TopTools_ListOfShape& ioImages) {
    TopTools_ListOfShape pieces = cut.Modified(iCell);
    if (pieces.IsEmpty()) pieces.Append(iCell);
    for (const TopoDS_Shape& piece : pieces)
      if (const int index = result.FindIndex(piece); index > 0 && !ioImages.Contains(result(index)))
        ioImages.Append(result(index));
  };
  // A wall of which nothing is left gets no entry. The set of leaning faces must be complete
  // before the images are gathered below.
  for (TopTools_DataMapOfShapeListOfShape::Iterator wall(iDraft.Leaning); wall.More(); wall.Next()) {
    TopTools_ListOfShape images;
    for (const TopoDS_Shape& face : wall.Value()) follow(face, images);
    for (const TopoDS_Shape& face : images) leaning.Add(face);
    if (!images.IsEmpty()) taken.Leaning.Bind(wall.Key(), images);
  }
  for (TopTools_MapOfShape::Iterator round(iDraft.Rounds); round.More(); round.Next()) {
    TopTools_ListOfShape images;
    follow(round.Value(), images);
    for (const TopoDS_Shape& image : images) taken.Rounds.Add(image);
  }
  // A cell may live on in three ways: as itself, as the border of a gap that was emptied, or as
  // what the draft made of it.
  for (const TopAbs_ShapeEnum kind : CellKinds) {
    TopTools_IndexedMapOfShape old;
    TopExp::MapShapes(iSolid, kind, old);
    for (int k = 1; k <= old.Extent(); ++k) {
      TopTools_ListOfShape all, images;
      follow(old(k), all);
      if (const TopTools_ListOfShape* const covered = iFilled.Covered.Seek(old(k)))
        for (const TopoDS_Shape& cell : *covered) follow(cell, all);
      if (const TopTools_ListOfShape* const between = iDraft.Images.Seek(old(k)))
        for (const TopoDS_Shape& cell : *between) follow(cell, all);
      // Leaning faces are reported with their walls and are kept out here, or they would appear
      // twice.
      for (const TopoDS_Shape& image : all)
        if (!leaning.Contains(image)) images.Append(image);
      taken.Images.Bind(old(k), images);
    }
  }
  return taken;
}
