/*
 * Leans walls of a solid by cutting a copy of it with strips hung from the walls' rims and
 * rebuilding it from the cells. DraftSolid makes one SolidDrafter, whose constructor finds the
 * walls in the copy. Run collects the rim and the levels that the strips may reach; for each level
 * DraftDownTo cuts, leads the pieces back to the cells of the original and has Judge check the
 * result. A failure moves on to the next level, and the last one becomes the reason in an empty
 * result.
 */
#include "lean/SolidDrafter.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "lean/DraftCells.h"

namespace {

// Of some faces those that have an edge in common with one.
TopTools_ListOfShape FacesBeside(const TopoDS_Shape& iFace, const TopTools_ListOfShape& iFaces) {
  // The map compares edges without their orientation, so a common edge is found though the two
  // faces run through it in opposite directions.
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(iFace, TopAbs_EDGE, edges);
  TopTools_ListOfShape beside;
  for (const TopoDS_Shape& face : iFaces)
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      if (edges.Contains(edge.Current())) {
        beside.Append(face);
        break;
      }
  return beside;
}

// Good for one run: FindRim appends to the rim that all tries share. The solid and the request are
// only referred to and must outlive it. The work is done on cells of the copy, so a blamed cell
// has to go through OriginalOf before a caller gets it.
class SolidDrafter {
 public:
  SolidDrafter(const TopoDS_Shape& iSolid, const DraftRequest& iRequest)
      : _Original(iSolid),
        _Request(iRequest),
        _Way(iRequest.Pull, iRequest.Angle, iRequest.IsAdding),
        _Copy(iSolid, false, false),  // the rim gets curves on the strips
        _Solid(_Copy.Shape()) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(_Solid, TopAbs_FACE, faces);
    for (const TopoDS_Face& wall : iRequest.Walls) {
      const int index = faces.FindIndex(_Copy.ModifiedShape(wall));
      if (index == 0) throw DraftFailure{"a wall doesn't belong to the solid"};
      _Walls.Add(faces(index));  // with its orientation there
    }
  }

  DraftedSolid Run() {
    FindRim();
    double foot = -1e300, top = 1e300, end = -1e300;
    for (int k = 1; k <= _Walls.Extent(); ++k)
      VisitEdges(_Walls(k), [&](const TopoDS_Edge& iEdge) { foot = std::max(foot, _Way.SpanOf(iEdge).High); });
    for (const RimEdge& edge : _Rim) top = std::min(top, _Way.SpanOf(edge.Edge).Low);
    Bnd_Box box;
    BRepBndLib::Add(_Solid, box);
    const gp_Pnt low = box.CornerMin(), high = box.CornerMax();
    for (int k = 0; k < 8; ++k)
      end =
          std::max(end, _Way.LevelOf(gp_Pnt(k & 1 ? low.X() : high.X(), k & 2 ? low.Y() : high.Y(), k & 4 ? low.Z() : high.Z())));
    // First a little below the walls, then further, where the ground falls away. Strips that begin tangentially may need a larger
    // tolerance.
    const double height = foot - top;
    // With top 0, foot 10 and end 30 the levels are 10.3, 14, 14 again with a fuzzy value of
    // 0.001, and 30.5.
    struct Try {
      double Level, Fuzzy;
    } const tries[] = {
        {foot + 0.03 * height, 0}, {foot + 0.4 * height, 0}, {foot + 0.4 * height, 1e-3}, {end + 0.05 * height, 0}};
    for (const Try& each : tries) try {
        return DraftDownTo(each.Level, each.Fuzzy);
      } catch (const DraftFailure&) {
        // Earlier failures are dropped. Exceptions of other kinds aren't caught here and end the
        // tries at once.
        if (&each == std::end(tries) - 1) throw;
      }
    return {};
  }

  // The cell of the original that a cell of the copy stands for.
  TopoDS_Shape OriginalOf(const TopoDS_Shape& iCopy) const {
    if (iCopy.IsNull()) return {};
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(_Original, iCopy.ShapeType(), cells);
    // The copy leads only from old to new, so the cells of that kind are asked in turn for their
    // copies.
    for (int k = 1; k <= cells.Extent(); ++k)
      if (_Copy.ModifiedShape(cells(k)).IsSame(iCopy)) return cells(k);
    return {};
  }

 private:
  // The borders of the walls from which the rulings run into the wall.
  void FindRim() {
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(_Solid, TopAbs_EDGE, TopAbs_FACE, owners);
    for (int k = 1; k <= _Walls.Extent(); ++k) {
      const TopoDS_Face wall = TopoDS::Face(_Walls(k));
      VisitEdges(wall, [&](const TopoDS_Edge& iEdge) {
        const std::optional<WallBorder> border = BorderAt(iEdge, wall, 0.5);
        if (!border) throw DraftFailure{"a wall has a bad border", wall};
        // Inward points from the border into the wall. At a foot the product is negative and at an
        // upright side about 0, so neither gets a strip.
        if (border->Inward * _Way.Along < std::sin(_Way.Angle + SteepestRim)) return;
        if (!_Request.Neutral.IsNull() && !LiesOnNeutral(border->Point, _Request.Neutral)) return;
        for (const TopoDS_Shape& face : owners.FindFromKey(iEdge))
          if (!face.IsSame(wall) && _Walls.Contains(face)) return;
        _Rim.push_back({iEdge, wall});
      });
    }
    if (_Rim.empty()) throw DraftFailure{"the walls have no edge for a strip", _Walls(1)};
  }

  DraftedSolid DraftDownTo(double iLevel, double iFuzzy) {
    DraftSkins::Owners owners;
    TopExp::MapShapesAndAncestors(_Solid, TopAbs_EDGE, TopAbs_FACE, owners);
    DraftSkins skins(
        _Way, owners, [this](const TopoDS_Shape& iFace) { return _Walls.Contains(iFace); }, iLevel);
    skins.SetFlatEnds();
    if (_Request.BeforeTip) skins.SetClosing(*_Request.BeforeTip);
    // Runs parallel to the strips: Hang has to add one for each edge of the chain, in order,
    // because the wall of a strip is found by its index.
    std::vector<TopoDS_Face> wallOfStrip;
    for (const RimChain& chain : ChainRim(_Rim)) {
      skins.Hang(chain);
      for (const RimEdge& edge : chain.Edges) wallOfStrip.push_back(edge.Wall);
    }
    TopTools_ListOfShape all = skins.GetFaces();
    for (const TopoDS_Shape& skin : _Request.Closing) all.Append(skin);
    if (!_Request.Parting.IsNull()) all.Append(_Request.Parting);
    DraftCells cells(_Solid, _Request.IsAdding, all, iFuzzy);
    DraftedSolid drafted;
    drafted.Shape = cells.RemoveAt(_Walls, _Rim);
    drafted.Twists = skins.GetTwists();
    drafted.Change = _Request.IsAdding ? cells.GetRemovedVolume() : -cells.GetRemovedVolume();

    TopTools_IndexedMapOfShape result;
    TopExp::MapShapes(drafted.Shape, result);
    // The cells may name pieces that have been removed. Only those in the result count, and they
    // are taken from there to have its orientation.
    const auto imagesOf = [&](const TopoDS_Shape& iOld) {
      TopTools_ListOfShape images;
      for (const TopoDS_Shape& image : cells.ImagesOf(iOld))
        if (const int index = result.FindIndex(image)) images.Append(result(index));
      return images;
    };
    TopTools_ListOfShape atParting;
    for (TopExp_Explorer face(_Request.Parting, TopAbs_FACE); face.More(); face.Next())
      for (const TopoDS_Shape& image : imagesOf(face.Current())) atParting.Append(image);
    for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
      TopTools_IndexedMapOfShape old;
      TopExp::MapShapes(_Original, kind, old);
      for (int k = 1; k <= old.Extent(); ++k) {
        // The caller knows the original's cells but the cut was made on the copy, so each is
        // translated first. Edges and vertices never match the wall of a strip and get just their
        // plain images.
        const TopoDS_Shape copy = _Copy.ModifiedShape(old(k));
        TopTools_ListOfShape images = imagesOf(copy);
        bool isWall = false;
        for (std::size_t strip = 0; strip < wallOfStrip.size(); ++strip) {
          if (!wallOfStrip[strip].IsSame(copy)) continue;
          isWall = true;
          for (const TopoDS_Shape& face : imagesOf(skins.GetStrips()[strip])) {  // none where others pass outside
            images.Append(face);
            drafted.Leaning.Append(face);
            for (const TopoDS_Shape& beside : FacesBeside(face, atParting)) images.Append(beside);
          }
        }
        for (const DraftSkins::FlatEnd& end : skins.GetFlatEnds()) {
          if (!end.Wall.IsSame(copy)) continue;
          for (const TopoDS_Shape& face : imagesOf(end.Face)) {
            images.Append(face);
            drafted.FlatEnds.Append(face);
          }
        }
        // A wall with strips must leave something behind. Throwing here lets Run try the next
        // level.
        if (isWall && images.IsEmpty()) throw DraftFailure{"a strip has no part in the solid", copy};
        if (!images.IsEmpty()) drafted.Images.Bind(old(k), images);
      }
    }
    Judge(drafted);
    return drafted;
  }

  // What has come or gone is a wedge behind the strips, nowhere thicker than they and the walls lean.
  void Judge(const DraftedSolid& iDrafted) const {
    double lowest = 0;  // of the walls' slopes
    for (int k = 1; k <= _Walls.Extent(); ++k)
      VisitEdges(_Walls(k), [&](const TopoDS_Edge& iEdge) {
        for (const double ratio : {0.25, 0.5, 0.75})
          if (const auto border = BorderAt(iEdge, TopoDS::Face(_Walls(k)), ratio))
            lowest = std::min(lowest, border->Normal * _Way.Pull);
      });
    // The sine of the draft plus the tangent of the walls' own slope: a sine of 0.05 and a lowest
    // of -0.1 give 0.05 + 0.1005 = 0.1505. The bound of 1e-12 keeps the division finite when a
    // normal points straight against the pull.
    const double lean = _Way.Sine - lowest / std::sqrt(std::max(1e-12, 1 - lowest * lowest));
    double area = 0;
    DraftWay::Span span;
    TopTools_ListOfShape measured = iDrafted.Leaning;
    for (int k = 1; k <= _Walls.Extent() && iDrafted.Twists > 0; ++k) measured.Append(_Walls(k));  // filled below the strips' end
    for (const TopoDS_Shape& face : measured) {
      area += AreaOf(face);
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        const DraftWay::Span edge = _Way.SpanOf(iEdge);
        span.Low = std::min(span.Low, edge.Low);
        span.High = std::max(span.High, edge.High);
      });
    }
    // Area times height times lean bounds the wedge, with a tenth to spare: 200 over a height of
    // 10 at a lean of 0.05 allows 110.
    if (std::abs(iDrafted.Change) > 1.1 * area * (span.High - span.Low) * lean)
      throw DraftFailure{"the draft takes more than it should"};
    if (!BRepCheck_Analyzer(iDrafted.Shape).IsValid()) throw DraftFailure{"the drafted solid isn't sound"};
  }

  const TopoDS_Shape& _Original;
  const DraftRequest& _Request;
  DraftWay _Way;
  mutable BRepBuilderAPI_Copy _Copy;
  // Must be declared after the copy, which it is initialised from.
  TopoDS_Shape _Solid;
  TopTools_IndexedMapOfShape _Walls;
  std::vector<RimEdge> _Rim;
};

}  // namespace

DraftedSolid DraftSolid(const TopoDS_Shape& iSolid, const DraftRequest& iRequest) {
  DraftedSolid refused;
  // Stands outside the try block so that the handler can still ask it for the original cell. It is
  // empty if the constructor threw.
  std::optional<SolidDrafter> drafter;
  try {
    drafter.emplace(iSolid, iRequest);
    return drafter->Run();
  } catch (const DraftFailure& failure) {
    refused.Reason = failure.Reason;
    if (drafter) refused.Blamed = drafter->OriginalOf(failure.Blamed);
  } catch (const Standard_Failure&) {
    refused.Reason = "the geometry fails";
  }
  return refused;
}
