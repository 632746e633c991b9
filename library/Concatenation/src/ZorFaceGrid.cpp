/*
 * Sorts faces into rectangular grids of surface patches. Faces on the same surface object form one
 * patch, and each edge shared by two patches becomes a link, provided it lies at an end of both.
 * From a start patch the links are followed outwards, which gives each patch a row, a column and
 * the turning of its parameters. The filled grid is then cut into rectangles, and the borders of
 * each are aligned. The steps depend on each other in this order, and a failure in linking,
 * placing or aligning gives up the whole result.
 */
#include "ZorFaceGrid.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

#include "ZorGridBorder.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopTools.h"

// Samples the edge's parameter curve on the face and takes the parameter that changes less,
// measured in space, as the constant one. If u goes from 0 to 0.001 and v from 0 to 10, both at 1
// mm a unit, the side has constant u at 0 and sense 1. An edge without a parameter curve on this
// face has no side.
std::optional<ZorIsoSide> ZorFindIsoSide(const ZorFace* iFace, const ZorEdge* iEdge, double iTolerance) {
  const ZorPCurve* const along = iEdge->GetPCurve(iFace);
  if (!along) return std::nullopt;
  const ZorEdgeCurve* const curve = iEdge->GetEdgeCurve();
  // The edge's limits belong to its own curve and have to be converted before they can be used on
  // the parameter curve.
  const double from = curve->Convert(iEdge->GetStartParam(), along).GetValue(),
               to = curve->Convert(iEdge->GetEndParam(), along).GetValue();
  const auto placeAt = [&](double ratio) { return along->EvalSurParam(along->CreateParam(from + ratio * (to - from))); };
  const ZorSurParam start = placeAt(0), end = placeAt(1);
  ZorSurEvalLocal local;
  // The derivatives at the middle stand for the whole edge when parameter steps are turned into
  // lengths.
  iFace->GetSurface()->Eval(placeAt(0.5), ZorSurEvalCommand::First, local);
  double wanderU = 0, wanderV = 0;  // in space
  for (const double ratio : {0.25, 0.5, 0.75, 1.0}) {
    const ZorSurParam place = placeAt(ratio);
    wanderU = std::max(wanderU, std::abs(place.U - start.U) * local.U.Norm());
    wanderV = std::max(wanderV, std::abs(place.V - start.V) * local.V.Norm());
  }
  const bool isConstantU = wanderU < wanderV;
  if (std::min(wanderU, wanderV) > iTolerance) return std::nullopt;
  // Taken from the edge's start to its end, not round the face, so the senses of two faces at the
  // same edge can be compared.
  const double way = isConstantU ? end.V - start.V : end.U - start.U;
  return ZorIsoSide{isConstantU, isConstantU ? start.U : start.V, (isConstantU ? local.U : local.V).Norm(),
                    static_cast<short>(way < 0 ? -1 : 1)};
}

namespace {

using Cell = ZorSurfacesGridConcatenate::Cell;
using Place = std::pair<int, int>;  // row, column

// All faces of the list on one surface.
struct Patch {
  Cell Laid;
  std::vector<ZorFace*> Faces;
  Place At;
  bool IsPlaced = false;
};

// How two patches meet.
struct Link {
  int First, Second;
  ZorIsoSide FirstSide, SecondSide;
  bool IsFirstHigh, IsSecondHigh;  // the side lies at the high end of its patch
  Link Turned() const { return {Second, First, SecondSide, FirstSide, IsSecondHigh, IsFirstHigh}; }
};

// Serves a single run, since cutting empties the grid.
class Arrangement {
 public:
  Arrangement(const ZorBody* iBody, const ZorListPtrZorFace& iFaces, double iTolerance)
      : _Table(iBody->GetTable()), _Tolerance(iTolerance) {
    std::unordered_map<const ZorSurface*, int> known;
    _PatchOf.assign(_Table.Faces().size(), -1);
    for (ZorFace* face : iFaces) {
      // The number offered is the one a new patch is about to get. For a known surface emplace
      // changes nothing and returns the earlier number.
      const auto [place, isNew] = known.emplace(face->GetSurface(), static_cast<int>(_Patches.size()));
      if (isNew) {
        _Patches.emplace_back();
        _Patches.back().Laid.Surface = face->GetSurface();
      }
      Patch& patch = _Patches[Index(place->second)];
      ZorSurLimits part;
      ZorTopTools::Get2DExactBoundingBox(face, part);
      // The part must cover all faces of the patch before links are sought, because IsHigh
      // measures against its ends.
      patch.Laid.Part.SetToUnion(part);
      patch.Faces.push_back(face);
      _PatchOf[Index(_Table.IndexOf(face))] = place->second;
    }
  }

  std::optional<std::vector<ZorFaceGroup>> Run(const ZorFaceGridStart& iStart) {
    if (!FindLinks() || !LayOut(iStart)) return std::nullopt;
    std::vector<ZorFaceGroup> groups = Cut();
    for (ZorFaceGroup& group : groups)
      if (!ZorAlignGridBorder(group, _Patches.front().Laid.Surface->GetFactory()->GetResolution())) return std::nullopt;
    return groups;
  }

 private:
  static std::size_t Index(int iIndex) { return static_cast<std::size_t>(iIndex); }

  // Goes over the edges of each patch and links it to patches with a higher number, so a common
  // edge is handled once, from the lower side. The -1 of faces outside the list fails the same
  // test.
  bool FindLinks() {
    _Links.resize(_Patches.size());
    for (std::size_t patch = 0; patch < _Patches.size(); patch++)
      for (ZorFace* face : _Patches[patch].Faces)
        for (const std::int32_t edge : _Table.EdgesOfFace(_Table.IndexOf(face)))
          for (const ZorBodyTable::FaceUse& use : _Table.FacesOf(edge)) {
            const int other = _PatchOf[Index(use.Face)];
            if (other <= static_cast<int>(patch)) continue;  // outside, the same, or met from there
            if (!AddLink(static_cast<int>(patch), face, other, _Table.Faces()[Index(use.Face)], _Table.Edges()[Index(edge)]))
              return false;
          }
    return true;
  }

  bool AddLink(int iFirst, const ZorFace* iFirstFace, int iSecond, const ZorFace* iSecondFace, const ZorEdge* iEdge) {
    const std::optional<ZorIsoSide> first = ZorFindIsoSide(iFirstFace, iEdge, _Tolerance),
                                    second = ZorFindIsoSide(iSecondFace, iEdge, _Tolerance);
    if (!first || !second) return false;
    const std::optional<bool> isFirstHigh = IsHigh(iFirst, *first), isSecondHigh = IsHigh(iSecond, *second);
    if (!isFirstHigh || !isSecondHigh) return false;
    const Link link{iFirst, iSecond, *first, *second, *isFirstHigh, *isSecondHigh};
    _Links[Index(iFirst)].push_back(link);
    // Stored from both sides, so that LayOut can cross the edge from whichever patch it reaches
    // first.
    _Links[Index(iSecond)].push_back(link.Turned());
    return true;
  }
  // At which end of the patch the side lies. None when the patch goes on beyond it.
  std::optional<bool> IsHigh(int iPatch, const ZorIsoSide& iSide) const {
    double lowU, highU, lowV, highV;
    _Patches[Index(iPatch)].Laid.Part.GetExtremities(lowU, highU, lowV, highV);
    const double toLow = std::abs(iSide.Constant - (iSide.IsConstantU ? lowU : lowV));
    const double toHigh = std::abs(iSide.Constant - (iSide.IsConstantU ? highU : highV));
    // Pace turns the parameter gap into mm. For a part with u from 0 to 10 at 1 mm a unit, a side
    // at 10 is high, while one at 6 is 4 mm from the nearer end and gives none.
    if (std::min(toLow, toHigh) * iSide.Pace > _Tolerance) return std::nullopt;
    return toHigh < toLow;
  }

  // From patch to patch over their common sides.
  bool LayOut(const ZorFaceGridStart& iStart) {
    int start = 0;
    // The start face has to be in the list, as its patch number is used as an index.
    if (iStart.Face) start = _PatchOf[Index(_Table.IndexOf(iStart.Face))];
    _Patches[Index(start)].Laid.IsSwapped = iStart.IsSwapped;
    Put(start, {0, 0});
    std::vector<int> open{start};
    // Goes breadth first with an index, because open grows inside the loop and iterators into it
    // would become invalid.
    for (std::size_t next = 0; next < open.size(); next++)
      for (const Link& link : _Links[Index(open[next])]) {
        Patch& neighbour = _Patches[Index(link.Second)];
        Cell laid = neighbour.Laid;
        // Works on a copy of the cell. For a patch already placed only the place matters, to see
        // whether this link agrees with where it lies.
        const Place place = LayBeside(link, laid);
        // When another patch holds the place, this one stays unplaced for now and may still be
        // reached over another link.
        if (!neighbour.IsPlaced && !_Grid.contains(place)) {
          neighbour.Laid = laid;
          Put(link.Second, place);
          open.push_back(link.Second);
        }
        // A strip that closes round a part meets its start again somewhere else: there it has to end.
        if (!neighbour.IsPlaced) continue;
        if (neighbour.At == place)
          _Joined.insert(std::minmax(link.First, link.Second));
        else
          _Closing[link.First].push_back(link.Second);
      }
    // A patch that was never placed is missing from open, which makes the arrangement fail.
    return open.size() == _Patches.size();
  }
  void Put(int iPatch, const Place& iPlace) {
    _Patches[Index(iPatch)].At = iPlace;
    _Patches[Index(iPatch)].IsPlaced = true;
    _Grid[iPlace] = iPatch;
  }

  // Turns the neighbour's parameters so that it goes on where the first patch ends.
  Place LayBeside(const Link& iLink, Cell& ioSecond) const {
    // If the first patch is neither swapped nor reversed and meets the neighbour at its high u,
    // the neighbour goes to the next column. Touching there with its low v side, it is swapped so
    // that its v runs along the row, and v isn't reversed; with its high v side it would be.
    const Patch& patch = _Patches[Index(iLink.First)];
    const Cell& first = patch.Laid;
    const bool isAcross = iLink.FirstSide.IsConstantU != first.IsSwapped;  // to the next column, not the next row
    const bool isReversed = iLink.FirstSide.IsConstantU ? first.IsReversedU : first.IsReversedV;
    const bool isOnwards = iLink.IsFirstHigh != isReversed;
    ioSecond.IsSwapped = iLink.SecondSide.IsConstantU != isAcross;
    bool& towards = iLink.SecondSide.IsConstantU ? ioSecond.IsReversedU : ioSecond.IsReversedV;
    bool& beside = iLink.SecondSide.IsConstantU ? ioSecond.IsReversedV : ioSecond.IsReversedU;
    // The neighbour has to begin at the common side when it lies onwards and to end there when it
    // lies before the first patch.
    towards = iLink.IsSecondHigh == isOnwards;
    const bool isFirstBeside = iLink.FirstSide.IsConstantU ? first.IsReversedV : first.IsReversedU;
    // Along the common edge both must run the same way on the grid, so different senses call for
    // the opposite reversal.
    beside = isFirstBeside != (iLink.FirstSide.Sense != iLink.SecondSide.Sense);
    const int step = isOnwards ? 1 : -1;
    return {patch.At.first + (isAcross ? 0 : step), patch.At.second + (isAcross ? step : 0)};
  }

  int PatchAt(int iRow, int iColumn) const {
    const auto found = _Grid.find({iRow, iColumn});
    return found == _Grid.end() ? -1 : found->second;
  }
  bool AreJoined(int iFirst, int iSecond) const { return iSecond >= 0 && _Joined.contains(std::minmax(iFirst, iSecond)); }
  // Whether it also meets a patch of the rectangle that isn't beside it on the grid.
  bool ClosesRing(int iPatch, int iTop, int iLeft, int iBottom, int iRight) const {
    const auto found = _Closing.find(iPatch);
    // Places outlast the removal from the grid, so the bounds alone decide whether the other patch
    // belongs to this rectangle.
    return found != _Closing.end() && std::ranges::any_of(found->second, [&](int other) {
             const auto& [row, column] = _Patches[Index(other)].At;
             return row >= iTop && row <= iBottom && column >= iLeft && column <= iRight;
           });
  }

  // The largest rectangle to the right and then down from the first place that is left, again and again.
  std::vector<ZorFaceGroup> Cut() {
    std::vector<ZorFaceGroup> groups;
    while (!_Grid.empty()) {
      // The map is ordered by row and then column, so this is the leftmost patch of the topmost
      // row left.
      const auto [row, column] = _Grid.begin()->first;
      int right = column;
      // Stops before a patch that would close a ring. With four patches round a tube at columns -1
      // to 2, the last meets the first again, so columns -1 to 1 form one group and column 2
      // another.
      while (AreJoined(PatchAt(row, right), PatchAt(row, right + 1)) &&
             !ClosesRing(PatchAt(row, right + 1), row, column, row, right))
        right++;
      int bottom = row;
      while (IsRowJoined(bottom + 1, column, right, row)) bottom++;
      ZorFaceGroup group{right - column + 1, {}, {}};
      for (int i = row; i <= bottom; i++)
        for (int j = column; j <= right; j++) {
          const Patch& patch = _Patches[Index(PatchAt(i, j))];
          group.Cells.push_back(patch.Laid);
          group.Faces.push_back(patch.Faces);
          // Taking the patches out keeps them from being used twice and lets the outer loop end.
          _Grid.erase({i, j});
        }
      groups.push_back(std::move(group));
    }
    return groups;
  }
  bool IsRowJoined(int iRow, int iLeft, int iRight, int iTop) const {
    // A row that reaches beyond the rectangle on either side isn't taken in, but is left for a
    // later rectangle.
    if (PatchAt(iRow, iLeft - 1) >= 0 || PatchAt(iRow, iRight + 1) >= 0) return false;
    for (int column = iLeft; column <= iRight; column++) {
      const int patch = PatchAt(iRow, column);
      // Stops at a gap as well, since PatchAt gives -1 there and AreJoined refuses it. The ring
      // test includes this row, as a row can close on itself.
      if (!AreJoined(PatchAt(iRow - 1, column), patch) || ClosesRing(patch, iTop, iLeft, iRow, iRight)) return false;
      if (column > iLeft && !AreJoined(PatchAt(iRow, column - 1), patch)) return false;
    }
    return true;
  }

  const ZorBodyTable& _Table;
  double _Tolerance;
  std::vector<Patch> _Patches;
  std::vector<int> _PatchOf;  // each face of the body; -1 outside the list
  std::vector<std::vector<Link>> _Links;
  std::map<Place, int> _Grid;
  std::set<std::pair<int, int>> _Joined;
  std::map<int, std::vector<int>> _Closing;  // patches that meet each one elsewhere too
};

}  // namespace

std::optional<std::vector<ZorFaceGroup>> ZorArrangeFacesInGrid(const ZorBody* iBody, const ZorListPtrZorFace& iFaces,
                                                               double iTolerance, const ZorFaceGridStart& iStart) {
  return Arrangement(iBody, iFaces, iTolerance).Run(iStart);
}
