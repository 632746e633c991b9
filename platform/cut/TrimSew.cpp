/*
 * Sews a tool into a target, first as it is and, where that is asked for or the first try fails,
 * after ToolTrimmer has cut it. TrimAndSew picks the way. Sew makes one run, and a second with the
 * tool reversed if the first finds it turned. TrimSewRun::Run takes its steps in a fixed order
 * over shared members until one of them sets a reason. A run works on a copy of the tool, so
 * WriteImages and NameRefused lead between the caller's cells and what became of them, through
 * _ToolCopy and then _Exchanged.
 */
#include "cut/TrimSew.h"

#include <NCollection_DataMap.hxx>
#include <TopExp.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <set>

#include "cut/ToolTrimmer.h"
#include "cut/TrimSewRun.h"
#include "engine/ZorShapeParts.h"
#include "stream/ZorWatchedRun.h"

static TrimSewResult Refuse(const char* iReason, const std::vector<TopoDS_Shape>& iCells) {
  TrimSewResult result;
  result.Reason = iReason;
  result.Refused = iCells;
  return result;
}

static TrimSewResult Sew(const TopoDS_Shape& iTarget, const TopoDS_Shape& iTool, double iTolerance,
                         const TrimSewOptions& iOptions) {
  TrimSewRun run(iTarget, iTool, iTolerance, iOptions);
  TrimSewResult result = run.Run();
  // When the run finds the tool turned, its result is dropped and a fresh run sews the reversed
  // tool. That second run isn't asked whether it is turned, so there is no third.
  return run.IsTurned() ? TrimSewRun(iTarget, iTool.Reversed(), iTolerance, iOptions).Run() : result;
}

TrimSewResult TrimAndSew(const TopoDS_Shape& iTarget, const TopoDS_Shape& iTool, double iTolerance,
                         const TrimSewOptions& iOptions) {
  const bool isCut = !iOptions.Outline.empty() || !iOptions.Caps.empty();
  TrimSewResult result;
  if (!isCut) result = Sew(iTarget, iTool, iTolerance, iOptions);
  // Without outline and caps the tool is tried whole. Only a failure with replaced faces given,
  // and IsExact not set, leads on to cutting; the failed result is kept to be returned if cutting
  // doesn't help either.
  if (!isCut && (!result.Shape.IsNull() || iOptions.Replaced.empty() || iOptions.IsExact)) return result;

  ToolTrimmer trimmer(iTarget, iTool, iTolerance);
  if (!iOptions.Caps.empty() && !trimmer.CutCaps(iOptions.Caps)) return Refuse("caps don't meet the target", iOptions.Caps);
  // After a failed whole try this runs with an empty outline, so that only the replaced faces
  // guide the cut.
  if ((!isCut || !iOptions.Outline.empty()) && !trimmer.CutAlong(iOptions.Outline, iOptions.Replaced))
    return isCut ? Refuse("outline leaves the tool whole", {iTool}) : result;
  TrimSewOptions options = iOptions;
  // The cut tool may have other vertices than the caller's, so the corners are looked up anew; the
  // other options go on as they are.
  options.Corners.clear();
  for (const TopoDS_Shape& corner : iOptions.Corners)
    for (const TopoDS_Shape& image : trimmer.ImagesOf(corner)) options.Corners.push_back(image);
  TrimSewResult cut = Sew(iTarget, trimmer.GetTool(), iTolerance, options);
  trimmer.Translate(cut);
  return isCut || !cut.Shape.IsNull() ? cut : result;
}

TrimSewRun::TrimSewRun(const TopoDS_Shape& iTarget, const TopoDS_Shape& iTool, double iTolerance, const TrimSewOptions& iOptions)
    : _Target(iTarget),
      _Original(iTool),
      _Options(iOptions),
      _Surfaces(iOptions.Surfaces ? *iOptions.Surfaces : _OwnSurfaces),
      _Tolerance(iTolerance),
      _Context(new IntTools_Context),
      _ToolCopy(iTool, false, false) {
  _Tool = _ToolCopy.Shape();
  AddKnownCurves();
  for (const TopoDS_Shape& face : iOptions.Replaced) _Replaced.Add(face);
  for (const TopoDS_Shape& face : iOptions.Sewn) _Sewn.Add(face);
  // Corners are vertices of the tool and have to be found in its copy, while the faces above
  // belong to the target and are used as they stand.
  for (const TopoDS_Shape& corner : iOptions.Corners) _Corners.Add(_ToolCopy.ModifiedShape(corner));
}

TrimSewResult TrimSewRun::Run() {
  for (const auto step :
       {&TrimSewRun::ReadBorder, &TrimSewRun::JoinBorders, &TrimSewRun::ReadTarget, &TrimSewRun::CutBorder,
        &TrimSewRun::PlaceEnds, &TrimSewRun::CutTargetEdges, &TrimSewRun::PlaceBorders, &TrimSewRun::ProlongSmoothEdges,
        &TrimSewRun::DrawOutEdges, &TrimSewRun::ChoosePieces, &TrimSewRun::PullBorder, &TrimSewRun::BuildResult}) {
    // A failed step leaves its reason here, and the later ones, which read what it should have
    // filled, are skipped. NameRefused still runs.
    if (!_Result.Reason.empty()) break;
    ZorGoOn();
    (this->*step)();
  }
  NameRefused();
  return std::move(_Result);
}

std::vector<TopoDS_Shape> TrimSewRun::CellsOfTool() const {
  std::vector<TopoDS_Shape> cells;
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX})
    for (const TopoDS_Shape& cell : PartsOfKind(_Original, kind)) cells.push_back(cell);
  return cells;
}

// Faces are known already. An edge of the target became its remaining pieces, the border that runs along it, what it was drawn
// out by.
void TrimSewRun::WriteImages() {
  for (const Piece& piece : _Pieces) {
    const TargetEdge& edge = _Edges[piece.Origin];
    // An edge that was neither cut nor dropped stands for itself and gets no image.
    if (edge.PieceCount == 1 && piece.Lot == Fate::Kept) continue;
    AddImage(edge.Shape, piece.Lot == Fate::Kept ? TopoDS_Shape(piece.Shape) : TopoDS_Shape());
  }
  for (const auto& [edge, added] : _SewnEdges) AddImage(edge, added);
  for (const TopoDS_Shape& cell : CellsOfTool()) {
    const TopoDS_Shape copy = _ToolCopy.ModifiedShape(cell);
    const TopTools_ListOfShape* const parts = _Exchanged.Seek(copy);
    if (!parts) {
      AddImage(cell, copy);
      continue;
    }
    for (const TopoDS_Shape& part : *parts) {
      // An end that CutBorder made may have been exchanged again in PlaceEnds, for a vertex of the
      // target, so each part is looked up a second time.
      const TopTools_ListOfShape* const later = _Exchanged.Seek(part);
      AddImage(cell, later ? later->First() : part);
    }
  }
}

// The caller knows his own tool, not our copy. What isn't of the tool is told by a cell of the tool that touches it.
void TrimSewRun::NameRefused() {
  if (_Result.Refused.empty()) return;
  const std::vector<TopoDS_Shape> cells = CellsOfTool();
  NCollection_DataMap<TopoDS_Shape, std::vector<std::size_t>, TopTools_ShapeMapHasher> places;  // of what became of the cells
  const auto note = [&](const TopoDS_Shape& iImage, std::size_t iPlace) {
    if (!places.IsBound(iImage)) places.Bind(iImage, {});
    places.ChangeFind(iImage).push_back(iPlace);
  };
  for (std::size_t i = 0; i < cells.size(); i++) {
    const TopoDS_Shape copy = _ToolCopy.ModifiedShape(cells[i]);
    note(copy, i);
    if (const TopTools_ListOfShape* const exchanged = _Exchanged.Seek(copy))
      for (const TopoDS_Shape& part : *exchanged) note(part, i);
  }
  TopTools_IndexedMapOfShape named;
  for (const TopoDS_Shape& refused : _Result.Refused) {
    const int before = named.Extent();
    if (const std::vector<std::size_t>* const own = places.Seek(refused))
      for (const std::size_t place : *own) named.Add(cells[place]);
    if (named.Extent() != before) continue;
    TopTools_IndexedMapOfShape parts;
    TopExp::MapShapes(refused, parts);
    std::set<std::size_t> touching;
    for (int i = 1; i <= parts.Size(); i++)
      if (const std::vector<std::size_t>* const found = places.Seek(parts(i))) touching.insert(found->begin(), found->end());
    // Places are sorted and CellsOfTool lists faces before edges before vertices, so a touching
    // face is named first. Cells named already don't count, and the loop ends with the first new
    // one.
    for (auto place = touching.begin(); place != touching.end() && named.Extent() == before; ++place) named.Add(cells[*place]);
  }
  _Result.Refused.clear();
  for (int i = 1; i <= named.Size(); i++) _Result.Refused.push_back(named(i));
}
