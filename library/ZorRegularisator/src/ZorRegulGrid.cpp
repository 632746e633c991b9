/*
 * Finds the parts of a face that can't take an offset and returns them as boxes in its parameters.
 * The constructor tests a grid of cells and keeps those that are pointed or fail; FindSquares
 * joins neighbouring cells into clusters and makes one box of each. Boxes that aren't wholly
 * pointed are widened by WidenToBall to where a ball a little larger than the offset touches the
 * surface on both sides of the sharpest place, and stay as they are if no such ball is found.
 */
#include "ZorRegularisator/ZorRegulGrid.h"

#include <algorithm>
#include <cmath>

#include "geometry/ZorPointedSurface.h"
#include "offset/ZorMaxOffset.h"
#include "round/ZorConnect.h"
#include "system/ZorError.h"

namespace {

constexpr double BallOfGrid = 1.2, Apart = 100;  // in offsets; in resolutions
constexpr int StepsOnContact = 32;

// Along which the surface bends most towards that side.
ZorSurParam FindSharpestWay(const ZorSurface& iSurface, const ZorSurParam& iPlace, double iSide) {
  // Takes the larger principal curvature towards the side and solves for its direction in U and V.
  // The place must have independent U and V derivatives, or the determinant is 0.
  ZorSurEvalLocal at;
  iSurface.Eval(iPlace, ZorSurEvalCommand::First | ZorSurEvalCommand::Second | ZorSurEvalCommand::Normal, at);
  const ZorMathVector towards = at.Normal * (iSide > 0 ? 1. : -1.);
  const double e = at.U * at.U, f = at.U * at.V, g = at.V * at.V, determinant = e * g - f * f;
  const double l = at.UU * towards, m = at.UV * towards, n = at.VV * towards;
  const double mean = (e * n - 2 * f * m + g * l) / (2 * determinant), gauss = (l * n - m * m) / determinant;
  // Rounding can push the difference just below 0 where the surface bends alike in all directions,
  // and the root would then be no number.
  const double most = mean + std::sqrt(std::max(0., mean * mean - gauss));
  // Both come from the same pair of equations, and either may vanish, so the longer one is used.
  // With e = g = n = 1 and f = l = m = 0, most is 1, one is (0, 1) and other is (0, 0): the
  // surface bends along V.
  const ZorSurParam one{m - most * f, most * e - l}, other{n - most * g, most * f - m};
  return std::hypot(one.U, one.V) > std::hypot(other.U, other.V) ? one : other;
}

// Taken from 33 places on the curve, so a bulge between two of them isn't included.
ZorSurLimits GetBoxOf(const ZorPCurve& iCurve) {
  ZorSurLimits box;
  for (int step = 0; step <= StepsOnContact; step++) {
    ZorCrvParam param;
    param.SetParam(static_cast<double>(step) / StepsOnContact, iCurve.GetLimits());
    box.AddInside(iCurve.EvalSurParam(param));
  }
  return box;
}

}  // namespace

ZorRegulGrid::ZorRegulGrid(ZorSoftwareConfiguration* iConfiguration, ZorGeoFactory* iFactory, const ZorFace* iFace,
                           double iOffset)
    : _Configuration(iConfiguration), _Factory(iFactory), _Face(*iFace->GetLimits()) {
  short orientation = 1;
  _Surface = iFace->GetSurface(&orientation);
  _Offset = iOffset * orientation;
  // The test for points narrows this copy to the part it can vouch for, while _Face keeps the full
  // limits that the cells are cut from.
  ZorSurLimits sound = _Face;
  const bool isPointed = ZorIsPointedSurface(_Configuration, _Surface, sound, _Factory->GetResolution());
  for (int i = 0; i < Count; i++)
    for (int j = 0; j < Count; j++) {
      const ZorSurLimits box = GetBox(i, j, i, j);
      // A cell that reaches beyond the sound part is marked without a search for its largest
      // offset.
      if (isPointed && !sound.IsContaining(box, ZorGetTolerance(_Factory).Length())) {
        _Atoms.push_back({i, j, true});
        continue;
      }
      ZorMaxOffset search(_Factory, _Configuration, _Surface, box);
      search.Run();
      if (!search.CheckOffset(_Offset)) _Atoms.push_back({i, j, false});
    }
}

// The high indices are inclusive, hence the + 1. If Count were 8, cells 2 to 3 in U would span
// from 2/8 to 4/8 of the face.
ZorSurLimits ZorRegulGrid::GetBox(int iLowU, int iLowV, int iHighU, int iHighV) const {
  const auto ratio = [](int iLine) { return static_cast<double>(iLine) / Count; };
  return {_Face.GetParam(ratio(iLowU), ratio(iLowV)), _Face.GetParam(ratio(iHighU + 1), ratio(iHighV + 1))};
}

std::vector<std::vector<ZorRegulGrid::Atom>> ZorRegulGrid::GetClusters() const {
  std::vector<std::vector<Atom>> clusters;
  std::vector<Atom> open = _Atoms;
  while (!open.empty()) {
    std::vector<Atom> cluster{open.front()};
    open.erase(open.begin());
    // The cluster grows while it is walked, so it is indexed, and the atom is copied because
    // appending may move the elements.
    for (std::size_t i = 0; i < cluster.size(); i++) {
      const Atom from = cluster[i];
      // Cells must share a side: (2, 3) and (2, 4) join, while (2, 3) and (3, 4) differ by 2 and
      // stay apart unless others link them.
      const auto isBeside = [&](const Atom& iAtom) { return std::abs(iAtom.U - from.U) + std::abs(iAtom.V - from.V) == 1; };
      std::ranges::copy_if(open, std::back_inserter(cluster), isBeside);
      std::erase_if(open, isBeside);
    }
    clusters.push_back(cluster);
  }
  return clusters;
}

std::vector<ZorRegulSquare> ZorRegulGrid::FindSquares() const {
  std::vector<ZorRegulSquare> squares;
  for (const std::vector<Atom>& cluster : GetClusters()) {
    const auto [lowU, highU] = std::ranges::minmax(cluster, {}, &Atom::U);
    const auto [lowV, highV] = std::ranges::minmax(cluster, {}, &Atom::V);
    ZorRegulSquare square{GetBox(lowU.U, lowV.V, highU.U, highV.V)};
    // One cell that fails without being pointed is enough to have the box widened.
    square.IsPointed = std::ranges::all_of(cluster, &Atom::IsPointed);
    if (!square.IsPointed) square.Box = WidenToBall(square.Box);
    const ZorSurParam &low = square.Box.GetLow(), &high = square.Box.GetHigh();
    const double more = (high.U - low.U) - (high.V - low.V), resolution = _Factory->GetResolution();
    // The longer way of the box, 1 for U and 2 for V, or 0 if they differ by no more than the
    // resolution. A box of 4 by 1 gives 1.
    square.Direction = more > resolution ? 1 : more < -resolution ? 2 : 0;
    squares.push_back(square);
  }
  return squares;
}

// A ball that rolls along the sharpest place touches the surface on both sides of it: between its contacts the face bends too
// much.
ZorSurLimits ZorRegulGrid::WidenToBall(const ZorSurLimits& iBox) const {
  ZorMaxOffset search(_Factory, _Configuration, _Surface, iBox);
  search.Run();
  const ZorSurParam sharpest = (_Offset > 0 ? search.GetPositiveThreshold() : search.GetNegativeThreshold()).Place;
  const ZorSurParam way = FindSharpestWay(*_Surface, sharpest, _Offset);
  const double apart = Apart * _Factory->GetResolution();
  const ZorSurParam &low = iBox.GetLow(), &high = iBox.GetHigh(), &first = _Face.GetLow(), &last = _Face.GetHigh();
  ZorSurLimits sides[2];
  if (std::abs(way.U) > std::abs(way.V)) {
    // The contacts are kept on opposite sides of the sharpest place, or both could fall together
    // on it. For a box from 2 to 5, a sharpest place at 3 and a resolution of 0.001, the sides end
    // at 2.9 and begin at 3.1. They reach out to the face's limits, so a contact may lie beyond
    // the box.
    sides[0] = {first, {std::max(low.U, sharpest.U - apart), last.V}};
    sides[1] = {{std::min(high.U, sharpest.U + apart), first.V}, last};
  } else {
    sides[0] = {first, {last.U, std::max(low.V, sharpest.V - apart)}};
    sides[1] = {{first.U, std::min(high.V, sharpest.V + apart)}, last};
  }
  const int sign = _Offset > 0 ? 1 : -1;
  const ZorConstantFilletTool ball(BallOfGrid * std::abs(_Offset), _Configuration);
  // The surface is connected with itself, so both sides get the same sign. The ball is passed by
  // address and must outlive the connection.
  const std::unique_ptr<ZorConnect> connection(CreateConnect(_Factory, _Configuration, _Surface, _Surface, sign, sign, &ball, 1));
  ZorSurLimits widened;
  try {
    for (const int side : {0, 1}) {
      connection->SetLimits(side, sides[side]);
      connection->SetContactLimits(side, sides[side]);
    }
    connection->Run();
  } catch (const ZorXHContext&) {
    return iBox;
  }
  for (int i = 1; i <= connection->GetNumberOfSolutions(); i++) {
    const ZorConnect::Solution& solution = connection->GetSolution(i);
    // Surface and contacts are taken over before anything is skipped, so that they are released
    // for unused solutions too.
    const ZorTemporary<ZorSurface> surface(solution.Surface);
    const ZorTemporary<ZorPCurve> contacts[] = {ZorTemporary<ZorPCurve>(solution.Contacts[0]),
                                                ZorTemporary<ZorPCurve>(solution.Contacts[1])};
    if (!contacts[0] || !contacts[1]) continue;
    ZorSurLimits between = GetBoxOf(*contacts[0]);
    between.SetToUnion(GetBoxOf(*contacts[1]));
    // A ball may also fit elsewhere on the face; what counts is that the sharpest place lies
    // between its contacts.
    if (between.IsContaining(sharpest, _Factory->GetResolution())) widened.SetToUnion(between);
  }
  // The union is cut to the face, and the narrow box remains if nothing is left.
  return !widened.IsEmpty() && widened.SetToIntersection(_Face) ? widened : iBox;
}
