/*
 * Fits one or two balls at a vertex where four strips meet, and builds the faces for them. The
 * first FitPair puts the strips and faces in order round the vertex and tries both ways to pair
 * opposite faces; the second places the balls for one such order and ends the strips at them. What
 * they find is kept in a BallPair, whose contacts and corner vertices MakePair uses again, so that
 * the balls and the strip between them share their borders.
 */
#include <BRep_Builder.hxx>
#include <algorithm>

#include "round/SolidRounderRun.h"

// Four faces that meet at a vertex are touched by one ball where they are alike, as at chamfered prisms, else by two, with three
// faces each: from one to the other the ball rolls in touch with the two faces that lie opposite of each other.

bool SolidRounderRun::FitPair(int iVertex) {
  // Round the vertex: each edge lies between the face before it and its own.
  std::vector<ChainEnd> rest = _Plan.Endings[iVertex], ring;
  std::vector<int> faces;
  const auto facesOf = [&](const ChainEnd& iEnding) {
    const std::vector<int>& borders = _Solid.Net().BordersOf(iEnding.Edge);
    return std::pair(_Solid.Net().GetBorder(borders[0]).Face, _Solid.Net().GetBorder(borders[1]).Face);
  };
  const double radius = SizeAt(rest[0], rest);
  const int start = facesOf(rest[0]).first;
  // Walks from face to face over the edge they share. With edges AB, BC, CD and DA and a start at
  // A, the faces come out as B, C, D, A, so a full round ends with the start.
  for (int before = start; !rest.empty();) {
    const auto next = std::ranges::find_if(
        rest, [&](const ChainEnd& iEnding) { return facesOf(iEnding).first == before || facesOf(iEnding).second == before; });
    // What is left over in the list then makes the test below fail.
    if (next == rest.end()) break;
    before = facesOf(*next).first == before ? facesOf(*next).second : facesOf(*next).first;
    faces.push_back(before);
    ring.push_back(*next);
    rest.erase(next);
  }
  BallPair pair;
  if (rest.empty() && faces.back() == start)
    for (int turn = 0; turn < 2; ++turn) {
      if (FitPair(iVertex, ring, faces, pair)) {
        _Plan.Pairs[iVertex] = pair;
        return true;
      }
      // One step further the other two opposite faces become those that both balls touch.
      std::ranges::rotate(ring, ring.begin() + 1);
      std::ranges::rotate(faces, faces.begin() + 1);
    }
  RefuseBall(_Plan.Endings[iVertex], radius);
  return false;
}

// One ball beside the first face, the other beside the third one.
bool SolidRounderRun::FitPair(int iVertex, const std::vector<ChainEnd>& iEndings, const std::vector<int>& iFaces,
                              BallPair& oPair) {
  // For a radius of 2, centres less than 0.00002 apart count as one ball; from there up to 0.02
  // the way is too short for a strip, and the fit fails.
  constexpr double oneBall = 1e-5, leastWay = 1e-2;  // between both, in radii
  const double radius = SizeAt(iEndings[0], iEndings), sign = _Plan.Chains[iEndings[0].Chain].Of.Sign;
  BallContact contacts[2][3];
  for (const int ball : {0, 1}) {
    const int first = 2 * ball;
    for (int i = 0; i < 3; ++i) {
      // With faces 0 to 3 the first ball touches 3, 0, 1 and the second 1, 2, 3: its own face is
      // in the middle, and the common ones 1 and 3 are in opposite order.
      const int face = iFaces[(first + i + 3) % 4];
      contacts[ball][i] = {face, _Solid.PlaceOfVertex(iVertex, face)};
    }
    gp_Vec& centre = oPair.Centres[ball];
    if (!TouchThreeFaces(_Solid.Net(), sign * radius, contacts[ball], centre)) return false;
    for (const BallContact& contact : contacts[ball])
      if (!_Solid.Net().IsInside(contact.Face, contact.Params, 1e-3 * radius)) return false;
    const int opposite = iFaces[(first + 2) % 4];
    const SurfacePoint beyond = _Solid.Net().Evaluate(opposite, _Solid.Net().FindFoot(opposite, centre));
    // The ball mustn't reach into the fourth face, which it wasn't fitted to; a hair is allowed,
    // so that one ball may touch all four.
    if ((centre - beyond.Point) * beyond.Normal * sign < (1 - oneBall) * radius) return false;
  }
  const double way = (oPair.Centres[1] - oPair.Centres[0]).Magnitude();
  oPair.IsOne = way < oneBall * radius;
  if (!oPair.IsOne && way < leastWay * radius) return false;
  if (oPair.IsOne) {
    // Both triples now describe the same ball, so the common contacts are copied over crosswise,
    // and the vertices below are shared in the same way.
    oPair.Centres[1] = oPair.Centres[0];
    contacts[1][0] = contacts[0][2];
    contacts[1][2] = contacts[0][0];
  }
  TopoDS_Vertex all[2][3];
  for (const int ball : {0, 1}) {
    TopoDS_Vertex(&corners)[3] = all[ball];
    for (int i = 0; i < 3; ++i)
      if (ball == 1 && oPair.IsOne && i != 1)
        corners[i] = all[0][2 - i];
      else
        BRep_Builder().MakeVertex(
            corners[i], gp_Pnt(_Solid.Net().Evaluate(contacts[ball][i].Face, contacts[ball][i].Params).Point.XYZ()), 1e-7);
    // A turn that failed halfway may have left strips here.
    oPair.Strips[ball].clear();
    // Strips 0 and 1 end at the first ball, 2 and 3 at the second: those on both sides of its
    // middle face.
    for (const int strip : {2 * ball, (2 * ball + 1) % 4}) {
      const ChainEnd& ending = iEndings[strip];
      if (!EndAtBall(ending, SpotsAtCorner(iEndings, ending, _Solid.PointOf(iVertex), radius), radius, oPair.Centres[ball],
                     contacts[ball], corners, false)
               .value_or(false))
        return false;
      oPair.Strips[ball].push_back(ending);
    }
    for (const int common : {0, 1}) {
      const int own = ball == 0 ? 2 * common : 2 - 2 * common;  // the second ball has them the other way round
      oPair.On[ball][common] = contacts[ball][own];
      oPair.Corners[ball][common] = corners[own];
    }
  }
  return true;
}

bool SolidRounderRun::MakePair(const BallPair& iPair, StripCluster& ioCluster) const {
  // Radius and sign of this one chain stand for all four strips.
  const StripChain& chain = _Plan.Chains[iPair.Strips[0][0].Chain];
  const auto addBall = [&](const gp_Vec& iCentre, std::vector<TopoDS_Edge> iArcs, const std::vector<ChainEnd>& iStrips) {
    // The ball's face is bounded by the end edges of its strips, which FitPair has made, and by
    // the arcs handed in.
    for (const ChainEnd& strip : iStrips) iArcs.push_back(_Plan.Chains[strip.Chain].Tips[strip.Tip].End.Edge);
    const TopoDS_Face face = MakeBallFace(iCentre, chain.Radius, chain.Of.Sign, iArcs);
    if (face.IsNull()) return false;
    AddCorner(face, iStrips, ioCluster);
    return true;
  };
  if (iPair.IsOne) {
    std::vector<ChainEnd> strips = iPair.Strips[0];
    strips.insert(strips.end(), iPair.Strips[1].begin(), iPair.Strips[1].end());
    // The end edges of the four strips close the border by themselves.
    return addBall(iPair.Centres[0], {}, strips);
  }
  constexpr int pieces = 4;
  const BallRoller roller(_Solid.Net(), chain.Radius, chain.Of.Sign);
  BallStation ends[2];
  for (const int ball : {0, 1}) {
    std::ranges::copy(iPair.On[ball], ends[ball].On);
    ends[ball].Radius = chain.Radius;
    ends[ball].Along = iPair.Centres[1] - iPair.Centres[0];
    roller.Complete(ends[ball]);
  }
  BallStrip way;
  BallPatch& patch = way.Patches.emplace_back();
  for (int i = 0; i <= pieces; ++i) {
    if (!ends[0].IsGood() || !ends[1].IsGood()) return false;
    // The end stations are taken as they are, not interpolated, so that the strip begins and ends
    // at the balls' own contacts; those between lie at a quarter, a half and three quarters.
    const BallStation station = i == 0 ? ends[0] : i == pieces ? ends[1] : roller.Between(ends[0], ends[1], double(i) / pieces);
    if (!station.IsGood()) return false;
    patch.Append(station, i == 0 ? 0 : BallStep(patch.Stations.back(), station));
  }
  StripEnd borders[2];
  // The strip gets the vertices that the other strips already end on, else its edges wouldn't join
  // theirs.
  for (const int ball : {0, 1}) std::ranges::copy(iPair.Corners[ball], borders[ball].Corners);
  const StripFaces between = MakeStripFaces(_Solid.Net(), way, MakeStripSurfaces(way), chain.Of.Sign, borders[0], borders[1]);
  AddCells(between, chain.Radius, ioCluster);
  ioCluster.Slack += patch.Length.back() * chain.Radius * chain.Radius;
  // Each ball has three arcs: two from its strips and the end edge of the strip between, which it
  // shares with that strip.
  return addBall(iPair.Centres[0], {between.Ends[0].Edge}, iPair.Strips[0]) &&
         addBall(iPair.Centres[1], {between.Ends[1].Edge}, iPair.Strips[1]);
}
