/*
 * Tells cells that surely lie farther apart than the reach by comparing their parts, first by
 * boxes, then by planes; each cell's parts are made once and kept.
 */
#include "round/ReachOfCells.h"

#include <TopoDS.hxx>
#include <algorithm>

bool ReachOfCells::AreApart(const TopoDS_Shape& iCell, const TopoDS_Shape& iFace) {
  const std::vector<BoxedPart>&own = PartsOf(iCell), &other = PartsOf(iFace);
  Bnd_Box round;
  for (const BoxedPart& part : other) round.Add(part.Box);
  return std::ranges::none_of(own, [&](const BoxedPart& iOne) {
    return !iOne.Box.IsOut(round) && std::ranges::any_of(other, [&](const BoxedPart& iOther) {
      return !iOne.Box.IsOut(iOther.Box) && !iOne.Part.IsBeside(iOther.Part);
    });
  });
}

const std::vector<ReachOfCells::BoxedPart>& ReachOfCells::PartsOf(const TopoDS_Shape& iCell) {
  if (!_Parts.IsBound(iCell)) {
    std::vector<BoxedPart> parts;
    const bool isFace = iCell.ShapeType() == TopAbs_FACE;
    for (FacePart& part : isFace ? PartsOver(TopoDS::Face(iCell)) : PartsAlong(TopoDS::Edge(iCell))) {
      // Both cells get half, so two parts count as apart only where more than the whole reach is
      // between them.
      part.Slack += _Reach / 2;
      parts.push_back({part, part.Box()});
    }
    _Parts.Bind(iCell, parts);
  }
  return _Parts.Find(iCell);
}
