/*
 * Hands the new faces of strips and corners to the cluster, together with the solid's faces that
 * they rest on. MakeCells builds a strip's faces, trims them, passes them to AddCells and then
 * estimates the volume that the strip adds or takes away. The estimate goes into Change with its
 * sign, and what it may be wrong by into Slack. AddCorner does the like for a face between strips,
 * but with slack alone.
 */
#include "round/StripCells.h"

#include <algorithm>
#include <cmath>

#include "round/StripOpenings.h"

// The strip's cells must have been made before, as the first or last entry is read without a
// check. A negative index stands for no face and is skipped.
std::vector<TopoDS_Shape> SupportsAt(const SharpSolid& iSolid, const StripChain& iChain, int iEnd) {
  std::vector<TopoDS_Shape> supports;
  for (const int face : iEnd == 0 ? iChain.Cells.Supports.front() : iChain.Cells.Supports.back())
    if (face >= 0) supports.push_back(iSolid.Net().GetFace(face).Face);
  return supports;
}

void AddCells(const SharpSolid& iSolid, const StripFaces& iCells, double iRadius, StripCluster& ioCluster) {
  for (std::size_t f = 0; f < iCells.Faces.size(); ++f) {
    ioCluster.Faces.push_back(iCells.Faces[f]);
    StripCell& cell = ioCluster.New.emplace_back();
    cell.Cell = iCells.Faces[f];
    for (const int face : iCells.Supports[f])
      if (face >= 0) cell.Supports.push_back(iSolid.Net().GetFace(face).Face);
  }
  for (const StripTrack& track : iCells.Tracks) {
    const NetFace& support = iSolid.Net().GetFace(track.Face);
    ioCluster.New.push_back({track.Edge, {support.Face}, track.Wall + 1});
    // A curve on the support is passed on where that is not a plane and the gap is small: at
    // radius 2, below about 0.0013. Its tolerance is half as much again as the gap, and at least
    // 1e-7.
    if (support.Surface->GetType() != GeomAbs_Plane && 1.5 * track.Gap < 1e-3 * iRadius)
      ioCluster.Curves.push_back({track.Edge, support.Face, track.OnSupport, std::max(1e-7, 1.5 * track.Gap)});
  }
}

// There must be at least one strip, whose radius sets the slack: 16 at radius 2.
void AddCorner(const SharpSolid& iSolid, const TopoDS_Face& iFace, const std::vector<TipRef>& iStrips, StripCluster& ioCluster) {
  StripCell& corner = ioCluster.New.emplace_back();
  corner.Cell = iFace;
  for (const TipRef& strip : iStrips)
    for (const TopoDS_Shape& support : SupportsAt(iSolid, *strip.Chain, strip.End)) corner.Supports.push_back(support);
  ioCluster.Faces.push_back(iFace);
  ioCluster.Slack += 2 * std::pow(iStrips[0].Chain->Radius, 3);
}

// Between the sharp edge and a strip's section, for each length that the centre runs: the area's own centre runs another one.
static double AreaAcross(const BallStation& iFrom, const BallStation& iTo, bool iIsFlat) {
  // A swept volume is the area times the way of its centre of gravity. This ratio turns that way
  // into one for each length of the ball's centre, so the two stations must not share a centre.
  const auto shareOf = [&](const auto& iGravityOf) {
    return (iGravityOf(iTo) - iGravityOf(iFrom)).Magnitude() / (iTo.Centre - iFrom.Centre).Magnitude();
  };
  // Centre, contacts and sharp edge are taken as a parallelogram. The triangle at the edge then
  // equals the one at the centre, and its centre of gravity follows from the edge's place, the sum
  // of both contacts less the centre.
  if (iIsFlat)
    return ((iFrom.Point[0] - iFrom.Centre) ^ (iFrom.Point[1] - iFrom.Centre)).Magnitude() / 2 *
           shareOf([](const BallStation& iAt) { return (iAt.Point[0] * 2 + iAt.Point[1] * 2 - iAt.Centre) / 3; });
  // Centre, contacts and edge make a kite, from which the ball's sector goes.
  const double half = std::min(1.5, iFrom.Normal[0].Angle(iFrom.Normal[1]) / 2), kite = std::tan(half), area = kite - half;
  // How far the area's centre of gravity lies from the ball's centre, in radii: the kite's moment
  // less the sector's, over the area. Normals at a right angle give an area of 0.215 and a
  // distance of about 1.1. For small angles the area nearly vanishes, so 1 is used instead of
  // dividing by it.
  const double away = half < 0.05 ? 1 : (kite * (std::cos(half) + 1 / std::cos(half)) - 2 * std::sin(half)) / 3 / area;
  // The mean of the squared radius where it changes evenly: radii of 1 and 2 give 7/3.
  const double square = (iFrom.Radius * iFrom.Radius + iFrom.Radius * iTo.Radius + iTo.Radius * iTo.Radius) / 3;
  return square * area * shareOf([&](const BallStation& iAt) {
           return iAt.Centre - (iAt.Normal[0] + iAt.Normal[1]).Normalized() * (iAt.Radius * away);
         });
}

void MakeCells(const SharpSolid& iSolid, StripChain& ioChain, StripCluster& ioCluster) {
  ioChain.Cells =
      MakeStripFaces(iSolid.Net(), ioChain.Way, ioChain.Surfaces, ioChain.Of.Sign, ioChain.Tips[0].End, ioChain.Tips[1].End);
  TrimAtOpenings(iSolid, ioChain);
  for (int end = 0; end < 2; ++end) {
    StripTip& tip = ioChain.Tips[end];
    // The tip takes over the end as it was built, after the trimming, so that later steps find the
    // real edge and corners there.
    tip.End = ioChain.Cells.Ends[end];
    if (tip.How == StripFinish::Cap && tip.Cap >= 0)
      ioCluster.New.push_back({tip.End.Edge, {iSolid.Net().GetFace(tip.Cap).Face}});
  }
  AddCells(iSolid, ioChain.Cells, ioChain.Radius, ioCluster);
  // The middle of a slanted end stands for it.
  const std::size_t last = ioChain.Way.Patches.size() - 1;
  for (std::size_t p = 0; p <= last; ++p) {
    const BallPatch& patch = ioChain.Way.Patches[p];
    // A tip shortens just the patch it lies on, the first or the last. Other patches count from 0
    // to their full length.
    const auto endOf = [&](int iTip, double iWhole) {
      const std::vector<StripEnd::Place>& places = ioChain.Tips[iTip].End.Places;
      return places.empty() || p != (iTip ? last : 0) ? iWhole : places[places.size() / 2].Length;
    };
    const double from = endOf(0, 0), to = endOf(1, patch.Length.back());
    // Over another fillet beside a low wall the area reaches farther than the planes in touch tell.
    const bool isOnOwnFaces = std::ranges::all_of(patch.Stations[0].On, [&](const BallContact& iContact) {
      return std::ranges::any_of(ioChain.Of.Edges, [&](int iEdge) { return iSolid.BorderOn(iEdge, iContact.Face) >= 0; });
    });
    for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k) {
      // The part of the interval that lies between the ends: from 2 to 3, with an end at 2.5, it
      // is 0.5. Beyond the ends it turns negative and counts as zero below.
      const double length = std::min(to, patch.Length[k + 1]) - std::max(from, patch.Length[k]);
      const double area = AreaAcross(patch.Stations[k], patch.Stations[k + 1], ioChain.Way.IsFlat);
      const double change = ioChain.Of.Sign * area * std::max(0.0, length);
      ioCluster.Change += change;
      // On the edge's own faces a fifth of the estimate is allowed as error, elsewhere as much as
      // the estimate itself.
      ioCluster.Slack += (isOnOwnFaces ? 0.2 : 1) * std::abs(change);
    }
  }
  // A fixed share for what happens at the ends, which does not depend on the strip's length.
  ioCluster.Slack += 3 * std::pow(ioChain.Radius, 3);
}
