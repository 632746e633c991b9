#include "offset/TracedSkin.h"

#include <climits>
#include <cmath>
#include <set>
#include <span>

#include "engine/ZorShapeParts.h"
#include "offset/SkinTracer.h"

static FaceMoves ChangeWays(const FaceMoves& iMoves, double iFarther) {
  FaceMoves changed = iMoves;
  changed.Offset = [&iMoves, iFarther](const TopoDS_Face& iFace) {
    const double way = iMoves.Offset(iFace), length = std::abs(way);
    return way == 0 ? 0 : std::copysign(std::max(length + iFarther, length / 2), way);
  };
  return changed;
}
FaceMoves MakeLonger(const ZorBody* iSolid, const FaceMoves& iMoves) {
  return ChangeWays(iMoves, 0.99 * iSolid->GetFactory()->GetResolution());
}
FaceMoves MakeShorter(const ZorBody* iSolid, const FaceMoves& iMoves) {
  return ChangeWays(iMoves, -0.1 * iSolid->GetFactory()->GetResolution());
}

MovedFacesResult TraceMovedFaces(const ZorBody* iSolid, const FaceMoves& iMoves, bool iIsRounded) {
  const FaceMoves longer = MakeLonger(iSolid, iMoves);
  using RoundCorners = SkinTracer::RoundCorners;
  struct Try {
    const FaceMoves& Moves;
    RoundCorners Round;
    double Detail;
  };
  const Try mitred[] = {{iMoves, RoundCorners::Sharp, 1},
                        {iMoves, RoundCorners::None, 1},
                        {longer, RoundCorners::Sharp, 1},
                        {longer, RoundCorners::None, 1}},
            rounded[] = {{iMoves, RoundCorners::All, 0.5}, {iMoves, RoundCorners::All, 1}, {longer, RoundCorners::All, 1}};
  constexpr int mostSteps = 60000;  // of all tries that fail, a few seconds
  // A ball rolls only round the ridges over which faces would take skin from others. More of them may show then. Where it can't
  // roll round some of them, it rolls round the others in the end.
  using Ridges = const std::set<int>& (SkinTracer::*)() const;
  const auto roll = [&](const SkinTracer& iMitred, Ridges iTakingOf, int iMostSteps, RoundCorners iOthers) {
    const Try tries[] = {{iMoves, iOthers, 1}, {iMoves, iOthers, 0.5}, {longer, iOthers, 1}, {iMoves, iOthers, 1}};
    std::set<int> taking = (iMitred.*iTakingOf)(), left;
    const auto leaveOut = [&](std::set<int>& ioRidges) {
      return std::erase_if(ioRidges, [&](int iRidge) { return left.contains(iRidge); }) > 0;
    };
    int failed = 0;
    for (const Try& each : tries)
      for (std::size_t known = 0; known < taking.size();) {
        known = taking.size();
        SkinTracer tracer(iSolid, each.Moves, each.Round, each.Detail, taking);
        MovedFacesResult rolled = tracer.Run();
        if (rolled.Shape.IsNull()) {
          failed += tracer.GetSteps();
          if (tracer.IsTooLong() || failed > iMostSteps) return MovedFacesResult();
          if (&each != std::end(tries) - 1) break;
          left.merge(tracer.FindFailedRidges());
          if (!leaveOut(taking)) break;
          known = 0;
          continue;
        }
        std::set<int> more = (tracer.*iTakingOf)();
        leaveOut(more);
        rolled.TakesSkin = !left.empty();
        if (more.empty()) return rolled;
        taking.merge(more);
      }
    return MovedFacesResult();
  };
  int steps = 0;
  const bool mayRoll = !iIsRounded && iMoves.Judge;  // else who has asked judges the whole
  bool isClosed = !iIsRounded;  // without corners that run on, a little more can only help a skin that closes
  MovedFacesResult result;
  for (const auto& [moves, round, detail] : iIsRounded ? std::span<const Try>(rounded) : std::span<const Try>(mitred)) {
    if (&moves == &longer && !isClosed) break;
    SkinTracer tracer(iSolid, moves, round, detail);
    if (round != RoundCorners::None && !tracer.HasRoundings()) continue;
    result = tracer.Run();
    isClosed = isClosed || tracer.IsClosed();
    if (mayRoll && !result.Shape.IsNull()) {
      MovedFacesResult rolled;
      if (tracer.GetTakingRidges() != tracer.GetRidgesTakingMuch())
        rolled = roll(tracer, &SkinTracer::GetTakingRidges, mostSteps / 2, round);
      if (rolled.Shape.IsNull()) rolled = roll(tracer, &SkinTracer::GetRidgesTakingMuch, INT_MAX, round);
      if (!rolled.Shape.IsNull()) return rolled;
      result.TakesSkin = !tracer.GetRidgesTakingMuch().empty();
    }
    steps += tracer.GetSteps();
    if (!result.Shape.IsNull() || tracer.IsTooLong() || steps > mostSteps) break;
  }
  return result;
}

static std::set<int> FindRolled(const std::vector<TopoDS_Edge>& iEdges, const FaceMoves& iMoves) {
  std::set<int> rolled;
  for (int edge = 0; iMoves.Rolls && edge < std::ssize(iEdges); edge++)
    if (iMoves.Rolls(iEdges[edge])) rolled.insert(edge);
  return rolled;
}

// A ball rolls round ridges over which faces would take skin, or hide how an edge goes on.
std::vector<MovedFacesResult> MendMovedFaces(const ZorBody* iSolid, const FaceMoves& iMoves, const MovedSkin& iKnown,
                                             const std::vector<TopoDS_Face>& iDoubtful, MendingWay iWay) {
  constexpr int mostSteps = 60000;                                  // a second or two
  const std::vector<TopoDS_Edge> edges = EdgesIn(ShapeOf(iSolid));  // in the order of their numbers
  std::set<int> doubtful, rolled = FindRolled(edges, iMoves);
  for (int face = 0; face < std::ssize(iKnown.Faces); face++)
    if (std::ranges::any_of(iDoubtful, [&](const TopoDS_Face& iFace) { return iFace.IsSame(iKnown.Faces[face].Old); }))
      doubtful.insert(face);
  const double detail = iWay == MendingWay::Fine ? 0.25 : 1;
  std::vector<MovedFacesResult> results;
  int steps = 0;
  for (std::ptrdiff_t before = -1; before != std::ssize(rolled) && steps < mostSteps;) {
    before = std::ssize(rolled);
    SkinTracer tracer(iSolid, iMoves, SkinTracer::RoundCorners::None, detail, rolled);
    tracer.Adopt(iKnown, doubtful);
    if (tracer.IsTooLong()) break;
    MovedFacesResult mended = tracer.Run();
    steps += tracer.GetSteps();
    const std::set<int>&much = tracer.GetRidgesTakingMuch(), &any = tracer.GetTakingRidges();
    mended.TakesSkin = iMoves.Judge && !much.empty();
    const bool isFound = !mended.Shape.IsNull();
    for (const int ridge : any)
      if (ridge < std::ssize(edges)) mended.Taking.push_back(edges[ridge]);
    if (isFound && (results.empty() || (!mended.RunsFar && (!mended.TakesSkin || results.front().RunsFar))))
      results.insert(results.begin(), mended);
    if (isFound && (!iMoves.Judge || (any.empty() && !mended.RunsFar) || iMoves.Rolls)) break;
    // First where an edge is missing alone: the more ridges are rounded, the more may go wrong. Where all faces are doubtful, so
    // is a skin in which some take from others.
    if (!isFound || mended.RunsFar) rolled.insert(tracer.GetHidingRidges().begin(), tracer.GetHidingRidges().end());
    if (std::ssize(rolled) == before || iWay == MendingWay::All)
      for (const int ridge : much.empty() ? any : much) rolled.insert(ridge);
  }
  return results;
}

// Also round ridges over which other faces hide how an edge goes on.
MovedFacesResult RollBall(const ZorBody* iSolid, const FaceMoves& iMoves, const MovedFacesResult& iKnown) {
  std::set<int> rolled = FindRolled(EdgesIn(ShapeOf(iSolid)), iMoves);
  constexpr int mostSteps = 60000;  // a second or two
  int steps = 0;
  for (const FaceMoves& moves : {iMoves, MakeLonger(iSolid, iMoves)})
    for (std::size_t before = 0; before != rolled.size() && steps < mostSteps;) {
      before = rolled.size();
      SkinTracer tracer(iSolid, moves, SkinTracer::RoundCorners::None, 1, rolled);
      if (!tracer.HasRoundings()) return {};
      if (iKnown.Skin) tracer.Adopt(*iKnown.Skin, {});
      const MovedFacesResult result = tracer.Run();
      if (!result.Shape.IsNull() || tracer.IsTooLong()) return result;
      steps += tracer.GetSteps();
      rolled.insert(tracer.GetHidingRidges().begin(), tracer.GetHidingRidges().end());
    }
  return {};
}
