/*
 * Hangs leaning strips from the rims of walls, cuts a copy of the solid into cells with them and
 * lets DraftCells remove what lies behind. HangStrips, HangPartialStrips and HangStripsFrom choose
 * the walls, rims and reach. The first two go through DraftTogether, which halves the features
 * when Draft fails on all of them at once. Draft repeats its cut without the walls or rims whose
 * strips would be covered, and hands a good result to Accept, which passes it on to Follow. _Walls
 * stay as they were collected, so PiecesOf looks up their present faces in _Later.
 */
#include "lean/MouldDrafter.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "lean/DraftCells.h"
#include "lean/DraftSkins.h"
#include "lean/DraftedBody.h"
#include "lean/Isocline.h"
#include "lean/MouldSkin.h"
#include "lean/SoundSplitter.h"

// The order matters: HangStrips gives an entry only those features that Draft has put into _Open
// under the entry before. A feature on which Draft failed isn't among them.
constexpr Reach Reaches[] = {{0.03, false, true}, {0.03}, {0.4}};

// Of cells, one on each edge.
static void NotePlaces(const TopoDS_Shape& iShape, std::vector<double>& ioPlaces) {
  // Degenerated edges have no curve in space and are passed over. Elsewhere the place is taken by
  // parameter: a range from 2 to 12 gives 2 + 0.3 * 10 = 5.
  constexpr double ratio = 0.3;
  for (TopExp_Explorer edge(iShape, TopAbs_EDGE); edge.More(); edge.Next()) {
    if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    const gp_Pnt point = curve.Value(curve.FirstParameter() + ratio * (curve.LastParameter() - curve.FirstParameter()));
    ioPlaces.insert(ioPlaces.end(), {point.X(), point.Y(), point.Z()});
  }
}

void MouldDrafter::HangStrips() {
  _Endurance = Endurance(_Shape, 2);  // strips for many walls take longer than to turn one
  std::vector<Walls> features = Connect(_Walls);
  // A feature is dropped only if all its present pieces are settled. One unsettled piece keeps it
  // whole.
  std::erase_if(features, [this](const Walls& iFeature) {
    TopTools_MapOfShape pieces = PiecesOf(iFeature);
    pieces.Subtract(_Settled);
    return pieces.IsEmpty();
  });
  for (const Reach& reach : Reaches) {
    const Endurance endurance = _Endurance;
    _Open.clear();
    DraftTogether(features, reach);
    features = _Open;
    // The failures of the pass to the exit mustn't use up the patience that the later entries
    // need.
    if (reach.GoesToExit) _Endurance = endurance;  // mostly nothing has been tried
  }
}

void MouldDrafter::HangPartialStrips() {
  _Endurance = Endurance(_Shape, 2);
  CutSteepRims();
  constexpr Reach reach{0.4, true};
  DraftTogether(Connect(_Walls), reach);
}

// Cuts the solid up as far as the strips will need and returns the rims in the order of their
// chains. HangStripsFrom can then try some of them at a time.
std::vector<TopoDS_Shape> MouldDrafter::ChooseRims(bool iOfThinWalls) {
  _IsInPieces = true;
  _TakesThinWalls = iOfThinWalls;
  ImprintParting();
  ImprintIsoclines();
  CollectWalls();
  CutSteepRims();
  // The walls are collected anew after the rims were cut, so the images have to start anew as
  // well. From here on _Later leads from the edges returned below to their later pieces.
  _Later.Clear();
  CollectWalls();
  DraftSkins::Owners owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  std::vector<RimEdge> rims;
  RimGround ground(_Shape, _Way, _Parting);
  for (const TopoDS_Face& wall : _Walls) {
    constexpr double undercut = -0.02;  // too much would go with one
    if (!_Request.IsAdding && FindRise(wall, _Way.Pull) < undercut) continue;
    for (TopExp_Explorer each(wall, TopAbs_EDGE); each.More(); each.Next())
      if (const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
          IsRimAt(edge, wall, 0.5, _Way) && !IsBetweenWalls(edge, wall, owners, _AllWalls) && ground.IsBelow(edge, wall, 0.5))
        rims.push_back({edge, wall});
  }
  std::vector<TopoDS_Shape> chosen;
  for (const RimChain& chain : ChainRim(rims))
    for (const RimEdge& rim : chain.Edges) chosen.push_back(rim.Edge);
  return chosen;
}

// Hangs strips from the given rims only. It succeeds if the leaning area has grown and the skin
// finds no wrong area against _Solid. On false the solid may have changed all the same.
bool MouldDrafter::HangStripsFrom(std::span<const TopoDS_Shape> iRims) {
  _Rims.Clear();
  // A rim that has been divided since stands for all its pieces, and one whose list of images is
  // empty adds nothing.
  for (const TopoDS_Shape& rim : iRims)
    if (const TopTools_ListOfShape* const images = _Later.Seek(rim))
      for (const TopoDS_Shape& image : *images) _Rims.Add(image);
    else
      _Rims.Add(rim);
  // Draft takes an empty set to mean that every rim is allowed, so it mustn't be called with one
  // here.
  if (_Rims.IsEmpty()) return false;  // others have taken them away
  const double before = SumAreas(_Leaning);
  _HasStrips = false;
  // The second go is made only if the first found no place for a strip. Strips that were found but
  // came to nothing set _HasStrips too.
  for (const bool goesToExit : {true, false})
    if (!_HasStrips) Draft(Connect(_Walls), {0.4, true, goesToExit});
  return SumAreas(_Leaning) > before && _Skin.FindWrongArea(_Shape, _Solid) == 0;
}

// Switches Draft from the usual reach to Far, but only after a cut has failed on a solid cell, and
// only while nothing leans yet. The answer tells whether the switch was made.
bool MouldDrafter::FillUndercuts() {
  _FillsUndercuts = _HasFarCells && _Request.IsAdding && !_Parting.IsNull() && _Leaning.IsEmpty();
  return _FillsUndercuts;
}

// Puts vertices on the rims where the depth of the ground jumps or where a rim begins or ends, so
// that a strip can stop there. The solid is replaced only if the cut one is sound.
void MouldDrafter::CutSteepRims() {
  constexpr int steps = 32;
  DraftSkins::Owners owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  TopTools_ListOfShape solid, places;
  solid.Append(_Shape);
  RimGround ground(_Shape, _Way, _Parting);
  for (TopTools_MapOfShape::Iterator wall(_AllWalls); wall.More(); wall.Next())
    for (TopExp_Explorer each(wall.Value(), TopAbs_EDGE); each.More(); each.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
      if (BRep_Tool::Degenerated(edge) || IsBetweenWalls(edge, wall.Value(), owners, _AllWalls)) continue;
      const TopoDS_Face& face = TopoDS::Face(wall.Value());
      const auto depthAt = [&](double iRatio) {
        // A negative depth marks a place that is no rim.
        return IsRimAt(edge, face, iRatio, _Way) ? ground.DepthAt(edge, face, iRatio) : -1;
      };
      // Where the ground falls away, the strips on both sides end apart.
      const auto isStep = [](double iDepth, double iOther, double iLeast) {
        return (iDepth < 0) != (iOther < 0) || std::abs(iDepth - iOther) > iLeast;
      };
      // A difference is looked into if it's steeper than 4 to 1. On an edge 16 long a step covers
      // 0.5, so depths have to differ by more than 2.
      const double length = GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge)), steep = 4 * length / steps;
      // Cuts this close to an end are left out. Without a parting an edge 100 long gives 0.05 /
      // 100 = 0.0005, while one 2 long stays at 0.01.
      const double end = _Parting.IsNull() ? std::min(0.01, 0.05 / length) : 0.01;  // without ground every gap counts
      struct Place {
        double Ratio, Depth;
      };
      const std::function<void(Place, Place, int)> cutBetween = [&](Place iLow, Place iHigh, int iMost) {
        Place before = iLow, behind = iHigh;
        if (iMost == 0 || !isStep(before.Depth, behind.Depth, steep)) return;
        for (int halving = 0; halving < 30; ++halving) {
          const double ratio = (before.Ratio + behind.Ratio) / 2, depth = depthAt(ratio);
          // The middle replaces the side that it resembles. Between depths 2 and 10 a middle of 3
          // is nearer to 2 and becomes the new front, so the jump stays enclosed.
          const bool isBehind = (before.Depth < 0) != (behind.Depth < 0)
                                    ? (depth < 0) == (behind.Depth < 0)
                                    : std::abs(depth - before.Depth) > std::abs(depth - behind.Depth);
          (isBehind ? behind : before) = {ratio, depth};
        }
        if (!isStep(before.Depth, behind.Depth, 0.1)) return;  // it's a slope
        // The vertex goes on the side that is a rim, or, if both are, on the one with the
        // shallower ground.
        const bool isNearer = before.Depth < 0 || (behind.Depth >= 0 && behind.Depth < before.Depth);
        const double ratio = (isNearer ? behind : before).Ratio;
        if (const auto border = BorderAt(edge, face, ratio); border && ratio > end && ratio < 1 - end)
          places.Append(BRepBuilderAPI_MakeVertex(border->Point).Vertex());
        // What remains on either side is searched once more. Starting from 2, a step can thus
        // yield 1 + 2 = 3 places.
        cutBetween(iLow, before, iMost - 1);
        cutBetween(behind, iHigh, iMost - 1);
      };
      for (int step = 1; step <= steps; ++step) {
        const double low = (step - 1.) / steps, high = double(step) / steps;
        cutBetween({low, depthAt(low)}, {high, depthAt(high)}, 2);  // there may be another one beside
      }
    }
  if (places.IsEmpty()) return;
  SoundSplitter cut;
  if (!cut.Split(solid, places)) return;
  const TopExp_Explorer result(cut.Shape(), TopAbs_SOLID);
  // Follow replaces _Shape and _AllWalls, which the loops above walk through, so it has to wait
  // until all places are known.
  if (result.More() && BRepCheck_Analyzer(result.Current()).IsValid())
    Follow(result.Current(), ImagesAfter(cut, _Shape, result.Current()), {});
}

// Accept enters a strip as an image of its wall, so the leaning faces must be taken out again to
// leave what is still to be drafted.
TopTools_MapOfShape MouldDrafter::PiecesOf(const Walls& iWalls) const {
  TopTools_MapOfShape pieces;
  for (const TopoDS_Face& wall : iWalls) pieces.Add(wall);
  pieces = ImagesOf(pieces, _Later);
  pieces.Subtract(_Leaning);
  return pieces;
}

void MouldDrafter::DraftTogether(const std::vector<Walls>& iFeatures, const Reach& iReach) {
  double area = 0;
  for (const Walls& feature : iFeatures) area += SumAreas(PiecesOf(feature));
  // An empty list of features has no area and ends here, which is why the first feature can be
  // taken below without a test.
  if (area == 0 || !_Endurance.Allows(area / GetWallArea())) return;
  const bool hasWorked = Draft(iFeatures, iReach);
  _Endurance.Note(hasWorked);
  if (hasWorked) return;
  // A single feature is divided where its walls meet at an angle, and if it has no such place,
  // it's given up. Of 5 parts, 2 go into the first half and 3 into the second.
  const std::vector<Walls> parts = iFeatures.size() > 1 ? iFeatures : Connect(iFeatures[0], true);
  if (parts.size() == 1) return;
  const auto middle = parts.begin() + static_cast<std::ptrdiff_t>(parts.size() / 2);
  DraftTogether({parts.begin(), middle}, iReach);
  DraftTogether({middle, parts.end()}, iReach);
}

// Returns true if splitting the features would bring nothing more, even when no strip was found,
// and false if the cut failed or the turns ran out. _Shape stays untouched until Accept.
bool MouldDrafter::Draft(const std::vector<Walls>& iFeatures, const Reach& iReach) {
  TopTools_MapOfShape covered;
  // A strip may go on under the ledge that it ends on, down to the next one.
  const bool mayMeetRoofs = !_Rims.IsEmpty() && _Parting.IsNull() && _Request.IsAdding;
  bool avoidsRoofs = false;
  for (int turnsLeft = 10;;) {
    BRepBuilderAPI_Copy copy(_Shape, false, false);  // rims get curves on the strips
    const TopoDS_Shape solid = copy.Shape();
    TopTools_IndexedMapOfShape old, faces;
    TopExp::MapShapes(_Shape, TopAbs_FACE, old);
    TopExp::MapShapes(solid, TopAbs_FACE, faces);
    TopTools_IndexedMapOfShape oldEdges, edges;
    if (!_Rims.IsEmpty()) {
      TopExp::MapShapes(_Shape, TopAbs_EDGE, oldEdges);
      TopExp::MapShapes(solid, TopAbs_EDGE, edges);
    }
    DraftSkins::Owners owners;
    TopExp::MapShapesAndAncestors(solid, TopAbs_EDGE, TopAbs_FACE, owners);
    const auto inCopy = [&](const TopoDS_Shape& iFace) {
      return TopoDS::Face(faces(faces.FindIndex(copy.ModifiedShape(iFace))));
    };
    TopTools_MapOfShape allWalls;
    for (TopTools_MapOfShape::Iterator wall(_AllWalls); wall.More(); wall.Next())
      if (old.Contains(wall.Value())) allWalls.Add(inCopy(wall.Value()));

    std::vector<Strip> strips;
    std::vector<DraftSkins::Cap> caps;
    TopTools_ListOfShape skins, leaning;
    for (std::size_t feature = 0; feature < iFeatures.size(); ++feature) {
      const TopTools_MapOfShape pieces = PiecesOf(iFeatures[feature]);
      Walls walls;
      TopTools_DataMapOfShapeShape wallOf;
      TopTools_MapOfShape left;
      // The map has an order of its own that can change from run to run. Sorting by the place in
      // the solid makes the strips come in the same order each time.
      std::vector<int> places;  // in the order of the solid
      for (TopTools_MapOfShape::Iterator piece(pieces); piece.More(); piece.Next())
        if (const int place = old.FindIndex(piece.Value())) places.push_back(place);
      std::ranges::sort(places);
      for (const int place : places) {
        walls.push_back(inCopy(old(place)));
        wallOf.Bind(walls.back(), old(place));
        if (covered.Contains(old(place))) left.Add(walls.back());
        for (TopExp_Explorer edge(walls.back(), TopAbs_EDGE); edge.More(); edge.Next())
          for (const TopoDS_Shape& face : owners.FindFromKey(edge.Current()))
            TakeLineOfWall(TopoDS::Edge(edge.Current()), walls.back(), TopoDS::Face(face));
      }
      FeatureStrips hanging(_Way, owners, allWalls, walls, left, iReach);
      // With chosen rims, all other edges of the walls are left out, and so are the rims whose
      // strips were found covered in an earlier turn.
      if (!_Rims.IsEmpty())
        for (const int place : places)
          for (TopExp_Explorer edge(old(place), TopAbs_EDGE); edge.More(); edge.Next())
            if (!_Rims.Contains(edge.Current()) || covered.Contains(edge.Current()))
              hanging.LeaveOut(copy.ModifiedShape(edge.Current()));
      hanging.Run();
      for (const FeatureStrips::Strip& strip : hanging.GetStrips()) {
        // The copy keeps the order of the shapes, so the same number names an edge in the copy and
        // in _Shape. Without chosen rims the maps are empty, the number is 0 and the strip has no
        // rim.
        const int rim = edges.FindIndex(strip.Rim);
        strips.push_back({strip.Face, wallOf.Find(strip.Wall), rim > 0 ? oldEdges(rim) : TopoDS_Shape(), feature});
        leaning.Append(strip.Face);
      }
      for (const TopoDS_Shape& face : hanging.GetFaces()) skins.Append(face);
      for (const DraftSkins::Cap& cap : hanging.GetCaps())
        caps.push_back({cap.Face, TopoDS::Face(old(faces.FindIndex(cap.Neighbour)))});
    }
    if (strips.empty()) {
      if (iReach.GoesToExit) _Open.insert(_Open.end(), iFeatures.begin(), iFeatures.end());
      return true;
    }
    _HasStrips = true;
    if (_Request.IsAdding && !_Parting.IsNull()) skins.Append(_Parting);
    const double reach = _FillsUndercuts ? Far : FindReach(_Shape, _Request);
    // The key starts with the reach and how roofs are treated: 0 if they don't matter, 1 if strips
    // may meet them, 2 if they are avoided. The places of the solid and the skins follow, and all
    // numbers have to be equal for a cut to be known.
    IdleCut idle{{reach, double(mayMeetRoofs + avoidsRoofs)}};
    NotePlaces(solid, idle.Places);
    for (const TopoDS_Shape& skin : skins) NotePlaces(skin, idle.Places);
    if (const auto known = std::ranges::find(_IdleCuts, idle.Places, &IdleCut::Places); known != _IdleCuts.end()) {
      idle = *known;
    } else {
      // Set before the attempt, so that whatever is thrown leaves it standing. Accepted cuts
      // return from within and are never noted.
      idle.HasFailed = true;
      try {
        DraftCells cells(solid, _Request.IsAdding, skins);
        for (;;) {
          const TopoDS_Shape drafted = cells.RemoveBehind(leaning, _Parting, _Way.Pull, reach, avoidsRoofs);
          // The list of covered ones stays empty then, and the features are passed on through
          // _Open.
          if (drafted.IsNull()) break;
          if (!BRepCheck_Analyzer(drafted).IsValid()) throw DraftFailure{"the drafted solid isn't sound"};
          const TopTools_MapOfShape more = FindCovered(drafted, strips, cells);
          if (more.IsEmpty()) {
            Accept(drafted, copy, strips, caps, cells, iFeatures);
            return true;
          }
          // Cutting takes most of the time, and the same cells tell what comes of it without roofs.
          if (mayMeetRoofs && !std::exchange(avoidsRoofs, true)) continue;
          // Numbers outlast the shapes of this turn: 7 stands for the seventh face of the solid,
          // -12 for its twelfth edge.
          for (TopTools_MapOfShape::Iterator cell(more); cell.More(); cell.Next())
            idle.Covered.push_back(cell.Value().ShapeType() == TopAbs_FACE ? old.FindIndex(cell.Value())
                                                                           : -oldEdges.FindIndex(cell.Value()));
          break;
        }
        idle.HasFailed = false;
      } catch (const DraftFailure& failure) {
        idle.HasFarCells = !failure.Blamed.IsNull() && failure.Blamed.ShapeType() == TopAbs_SOLID;
      } catch (const Standard_Failure&) {
      }
      _IdleCuts.push_back(idle);
    }
    // Once set here it isn't taken back by later cuts, so FillUndercuts can ask for it after all
    // of them.
    _HasFarCells = _HasFarCells || idle.HasFarCells;
    if (idle.HasFailed) return false;
    if (idle.Covered.empty()) {
      _Open.insert(_Open.end(), iFeatures.begin(), iFeatures.end());
      return true;
    }
    avoidsRoofs = mayMeetRoofs;
    for (const int cell : idle.Covered) covered.Add(cell > 0 ? old(cell) : oldEdges(-cell));
    if (--turnsLeft == 0) return false;
  }
}

TopTools_ListOfShape MouldDrafter::PartsIn(const TopTools_IndexedMapOfShape& iResult, const TopTools_ListOfShape& iImages) {
  TopTools_ListOfShape images;
  // Only images that are part of the result count, and they are returned as the result holds them,
  // with its orientation.
  for (const TopoDS_Shape& image : iImages)
    if (const int index = iResult.FindIndex(image)) images.Append(iResult(index));
  return images;
}

// Names what has to do without a strip because its strip would lie under something: the rim if
// rims were chosen, else the whole wall. An empty set lets Draft accept the solid.
TopTools_MapOfShape MouldDrafter::FindCovered(const TopoDS_Shape& iDrafted, const std::vector<Strip>& iStrips,
                                              DraftCells& iCells) const {
  TopTools_IndexedMapOfShape result;
  TopExp::MapShapes(iDrafted, TopAbs_FACE, result);
  Overhangs overhangs(iDrafted, _Request.Pull, *_FacesForLines);
  TopTools_MapOfShape covered;
  for (const Strip& strip : iStrips)
    for (const TopoDS_Shape& face : PartsIn(result, iCells.ImagesOf(strip.Face)))
      if (overhangs.Cover(TopoDS::Face(face))) covered.Add(strip.Rim.IsNull() ? strip.Wall : strip.Rim);
  return covered;
}

void MouldDrafter::Accept(const TopoDS_Shape& iDrafted, BRepBuilderAPI_Copy& iCopy, const std::vector<Strip>& iStrips,
                          const std::vector<DraftSkins::Cap>& iCaps, DraftCells& iCells, const std::vector<Walls>& iFeatures) {
  TopTools_IndexedMapOfShape result;
  TopExp::MapShapes(iDrafted, result);
  TopTools_DataMapOfShapeListOfShape images;
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
    TopTools_IndexedMapOfShape old;
    TopExp::MapShapes(_Shape, kind, old);
    // Images lead from _Shape over the copy to the cells. Even a shape that is gone gets an empty
    // list, because the lookups below need an entry. Edges are needed for the rims in
    // HangStripsFrom.
    for (int k = 1; k <= old.Extent(); ++k) images.Bind(old(k), PartsIn(result, iCells.ImagesOf(iCopy.ModifiedShape(old(k)))));
  }
  for (const DraftSkins::Cap& cap : iCaps)
    for (const TopoDS_Shape& face : PartsIn(result, iCells.ImagesOf(cap.Face)))
      if (!images.Find(cap.Neighbour).Contains(face)) images.ChangeFind(cap.Neighbour).Append(face);
  TopTools_MapOfShape leaning;
  std::vector<char> isClosed(iFeatures.size());
  for (const Strip& strip : iStrips)
    for (const TopoDS_Shape& face : PartsIn(result, iCells.ImagesOf(strip.Face))) {
      images.ChangeFind(strip.Wall).Append(face);
      leaning.Add(face);
      isClosed[strip.Feature] = 1;
    }
  std::vector<char> isOpen(iFeatures.size());
  // A feature stays open if it had strips but none is left in the result. One kept strip out of
  // two closes it, and a feature without strips isn't noted at all.
  for (const Strip& strip : iStrips) isOpen[strip.Feature] = !isClosed[strip.Feature];
  for (std::size_t feature = 0; feature < iFeatures.size(); ++feature)
    if (isOpen[feature]) _Open.push_back(iFeatures[feature]);
  Follow(iDrafted, images, leaning);
}
