/*
 * Picks the edges along which new faces meet their neighbours almost smoothly, and divides closed
 * faces, with a record of what became of each face and edge. Both work on the solid as the
 * rounding has left it so far.
 */
#include "round/Ridges.h"

#include <algorithm>
#include <array>

#include "engine/ZorEngineAccess.h"

std::vector<int> FindRidges(const RoundingView& iView) {
  constexpr double mostAngle = 0.6;
  TopTools_MapOfShape oldEdges, newFaces;
  for (const RoundedSolid::Link& link : iView.Progress.Links) (link.IsNew ? newFaces : oldEdges).Add(link.Image);
  std::vector<int> ridges;
  for (int edge = 0; edge < iView.Solid.Net().GetEdgeCount(); ++edge) {
    const std::vector<int>& borders = iView.Solid.Net().BordersOf(edge);
    if (borders.size() != 2 || oldEdges.Contains(iView.Solid.Net().GetEdge(edge))) continue;
    const auto isNew = [&](int iBorder) { return newFaces.Contains(iView.Solid.FaceOf(iBorder)); };
    const auto isLow = [&](double iRatio) { return std::abs(iView.Solid.Net().AngleAt(borders[0], iRatio)) < mostAngle; };
    // One new face beside the edge is enough, but the angle must be low at all five places, close
    // to the ends too, so a single steep spot rules it out.
    if (std::ranges::any_of(borders, isNew) && iView.Solid.Net().KindOf(edge) != 0 &&
        std::ranges::all_of(std::array{0.02, 0.25, 0.5, 0.75, 0.98}, isLow))
      ridges.push_back(edge);
  }
  return ridges;
}

TrimSewResult CutClosedFaces(const RoundingView& iView) {
  const DividedShape divided = DivideClosed(iView.Progress.Shape);
  if (divided.Shape.IsNull() || divided.Shape.IsSame(iView.Progress.Shape)) return {};
  TrimSewResult result;
  result.Shape = divided.Shape;
  const auto addPieces = [&](const TopoDS_Shape& iOld) {
    TopTools_ListOfShape pieces;
    divided.Pieces(iOld, pieces);
    // Only what changed is recorded: a cell whose sole piece is itself gets no entry, while one
    // without pieces gets an empty list.
    if (pieces.Size() != 1 || !pieces.First().IsSame(iOld)) result.Images.Bind(iOld, pieces);
  };
  for (int face = 0; face < iView.Solid.Net().GetFaceCount(); ++face) addPieces(iView.Solid.Net().GetFace(face).Face);
  for (int edge = 0; edge < iView.Solid.Net().GetEdgeCount(); ++edge) addPieces(iView.Solid.Net().GetEdge(edge));
  return result;
}
