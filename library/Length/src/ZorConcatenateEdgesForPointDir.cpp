/*
 * Builds one new wire from the edges of a wire and of an optional second one, and lays it on a
 * support body. Concatenate strings the edges into one way, merges the two that meet at the
 * junction where it can, and hands the pieces to BuildWire and LayDown. Either the finished wire
 * is laid down, or just the pieces around the junction before the wire is built. Reports gather in
 * a private journal, which reaches the caller's journal once the result exists.
 */
#include "ZorConcatenateEdgesForPointDir.h"

#include <algorithm>
#include <span>

#include "build/ZorTopWire.h"
#include "curves/ZorCurveJoin.h"
#include "project/ZorLayDownOperator.h"
#include "system/ZorError.h"
#include "topology/ZorQelJournal.h"

static const ZorWire* OnlyWireOf(const ZorBody* iBody) {
  return iBody && iBody->GetNumberOfDomains() == 1 ? dynamic_cast<const ZorWire*>(iBody->GetDomain(1)) : nullptr;
}

namespace {
// A piece of the new wire, with the edges that it comes from.
struct Piece : ZorLimitedCurve {
  // Owns a curve made by joining two edges, while the inherited Curve points to it. It stays null
  // when the curve belongs to an existing edge.
  ZorTemporary<ZorCurve> Made;
  ZorListPtrZorGeometry Origins;
};
Piece PieceOf(const ZorDirectedEdge& iEdge) { return {iEdge.GetCurve(), nullptr, iEdge.Edge}; }
}  // namespace

// An edge that is too short to be one leaves its place to its neighbour.
static bool AbsorbShortEdge(Piece& ioLast, const ZorDirectedEdge& iLast, const ZorDirectedEdge& iNext) {
  const double shortest = iLast.Edge->GetFactory()->GetResolution();
  const bool isLastShort = iLast.Edge->GetLength() <= shortest;
  if (!isLastShort && iNext.Edge->GetLength() > shortest) return false;
  // The origins are copied first, since PieceOf below replaces the whole piece. With a resolution
  // of 0.001, a last edge of 0.0005 before one of 20 gives a piece with the curve of the second
  // and the origins of both. If the next edge is the short one, the last curve stays.
  ZorListPtrZorGeometry origins = ioLast.Origins;
  origins.Append(iNext.Edge);
  if (isLastShort) ioLast = PieceOf(iNext);
  ioLast.Origins = origins;
  return true;
}

// The journal tells its edges from where they come. The wire keeps the curves that were made for it.
static ZorTemporary<ZorBody> BuildWire(ZorGeoFactory* iFactory, const ZorTopData& iReported, std::span<Piece> ioPieces) {
  const std::vector<ZorLimitedCurve> curves(ioPieces.begin(), ioPieces.end());
  ZorTopData silent = iReported.GetSilentCopy();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(iFactory, &silent, curves));
  wire->SetTolerance(4 * iFactory->GetResolution());
  wire->Run();
  ZorTemporary<ZorBody> whole(wire->GetResult());
  // Done after the run, because the wire is built from these curves. The Curve of a joined piece
  // must not be used after this point.
  for (Piece& piece : ioPieces) piece.Made.reset();
  const auto cells = whole->GetDomain(1)->GetEntries();
  // Relies on the new wire having its cells in the order of the pieces, one for each.
  for (std::size_t i = 0; i < ioPieces.size(); i++)
    iReported.GetJournal()->Report(ioPieces[i].Origins.Size() > 1 ? ZorQelJournal::Merge : ZorQelJournal::Modification,
                                   ioPieces[i].Origins, ZorListPtrZorGeometry(cells[i].Cell.Get()));
  return whole;
}

// Null unless all of the wire lies on the support.
static ZorTemporary<ZorBody> LayDown(ZorGeoFactory* iFactory, ZorTopData& ioReported, ZorTemporary<ZorBody> iWire,
                                     ZorBody* iSupport) {
  const std::unique_ptr<ZorLayDownOperator> layDown(ZorCreateTopLayDown(iFactory, &ioReported, iWire.get(), iSupport));
  if (!layDown) return nullptr;
  layDown->Run();
  // The operator may answer with the very body it was given. Letting go of it here leaves a single
  // owner, so it isn't removed twice.
  if (layDown->GetResult() == iWire.get()) (void)iWire.release();
  ZorTemporary<ZorBody> laid(layDown->GetResult());
  // Tested once laid holds the result, so that a partial one is cleaned up on return.
  if (layDown->GetDiagnostic() == ZorLayDownNothing || layDown->GetDiagnostic() == ZorLayDownPart) return nullptr;
  return laid;
}

static ZorBody* Concatenate(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport, const ZorWire* iFirst,
                            const ZorWire* iSecond, bool iAtEnd, bool iLaysDownJoin) {
  std::vector<ZorDirectedEdge> way = ZorGetDirectedEdges(iFirst);
  // To extend the wire at its start, both the sequence and each edge are turned round: A, B, C
  // become C, B, A, each run backwards. The way then ends where the wire began.
  if (!iAtEnd) {
    std::ranges::reverse(way);
    for (ZorDirectedEdge& edge : way) edge = edge.Reversed();
  }
  const std::size_t junction = way.size();  // between the edge before it and this one
  if (iSecond) std::ranges::copy(ZorGetDirectedEdges(iSecond), std::back_inserter(way));

  std::vector<Piece> pieces;
  for (std::size_t i = 0; i < way.size(); i++) {
    // The test for i > 0 covers a first wire without edges, where there is no piece to merge with.
    if (i == junction && i > 0 && AbsorbShortEdge(pieces.back(), way[i - 1], way[i])) continue;
    if (i == junction && i > 0)
      if (ZorTemporary<ZorCurve> joined(ZorJoinCurves(way[i - 1], way[i])); joined) {
        Piece& last = pieces.back();
        last.Curve = joined.get();
        last.Limits = joined->GetLimits();
        last.Orientation = 1;
        last.Origins.Append(way[i].Edge);
        last.Made = std::move(joined);
        continue;
      }
    pieces.push_back(PieceOf(way[i]));
  }
  if (pieces.empty()) return nullptr;

  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData->GetSoftwareConfiguration()));
  ZorTopData reported(iTopData->GetSoftwareConfiguration(), journal);
  ZorTemporary<ZorBody> join;  // the whole wire takes over its curves
  if (iLaysDownJoin && junction > 0 && junction < way.size()) {
    // One piece, or two where the edges don't go on smoothly.
    const auto first = pieces.begin() + static_cast<std::ptrdiff_t>(junction) - 1;
    // Counted from the end, since the junction may have left one piece or two. With five edges and
    // the junction at 2, four pieces give the range from 1 to 2, and five pieces give 1 to 3, end
    // excluded.
    const auto behind = pieces.end() - static_cast<std::ptrdiff_t>(way.size() - junction - 1);
    join = LayDown(iFactory, reported, BuildWire(iFactory, reported, {first, behind}), iSupport);
    if (!join) return nullptr;
    std::vector<Piece> laid;
    for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(join->GetDomain(1))) laid.push_back(PieceOf(edge));
    pieces.insert(pieces.erase(first, behind), std::make_move_iterator(laid.begin()), std::make_move_iterator(laid.end()));
  }
  ZorTemporary<ZorBody> result = BuildWire(iFactory, reported, pieces);
  if (!iLaysDownJoin) result = LayDown(iFactory, reported, std::move(result), iSupport);
  if (!result) return nullptr;
  journal->Tass();
  // The returns above leave the caller's journal as it was, so a failed attempt reports nothing.
  if (iTopData->GetJournal()) {
    journal->AddRef();  // the caller's journal takes it over
    iTopData->GetJournal()->InsertJournal(journal);
  }
  return result.release();
}

ZorBody* ZorConcatenateEdgesForPointDir(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport, ZorBody* iWire,
                                        ZorBody*& ioOtherWire, int iAtEnd, int iLayDownJoin) {
  if (!iFactory || !iTopData) {
    ZorQelnull();
    return nullptr;
  }
  ZorBody* result = nullptr;
  try {
    if (const ZorWire* const first = OnlyWireOf(iWire))
      result = Concatenate(iFactory, iTopData, iSupport, first, OnlyWireOf(ioOtherWire), iAtEnd != 0, iLayDownJoin == 1);
  } catch (ZorXHContext&) {
    result = nullptr;
  }
  // Reached on success and failure alike. The caller's pointer is cleared so that it can't be used
  // after the removal.
  iFactory->Remove(std::exchange(ioOtherWire, nullptr), 1);
  return result;
}
