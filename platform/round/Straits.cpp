/*
 * Looks for pairs of strip ends that face each other across a slot. FindStraits gathers the ends
 * that could take part, pairs those with a common floor, different walls and a common cap, and
 * hands each pair to FillStrait. That one fits a ball to the three faces and keeps the pair if the
 * ball's room shrinks towards the cap.
 */
#include "round/Straits.h"

#include <algorithm>
#include <cmath>

#include "round/StripCorners.h"

// The ball that fits in, and has no room farther out.
static bool FillStrait(const RoundingView& iView, Strait& ioStrait) {
  // The first chain speaks for both, since pairs that differ in radius or sign have been dropped
  // before.
  const StripChain& chain = iView.Plan.Chains[ioStrait.Chains[0]];
  const double size = chain.Of.Sign * chain.Radius;
  const gp_Vec end = (iView.Solid.PointOf(ioStrait.Vertices[0]) + iView.Solid.PointOf(ioStrait.Vertices[1])) / 2;
  const SurfacePoint floor =
      iView.Solid.Net().Evaluate(ioStrait.On[2].Face, iView.Solid.PlaceOfVertex(ioStrait.Vertices[0], ioStrait.On[2].Face));
  // The first guess puts the centre one radius off the floor at the middle between both vertices
  // and takes its foot on each face. TouchThreeFaces starts from these contacts.
  for (BallContact& contact : ioStrait.On) contact.Params = iView.Solid.Net().FindFoot(contact.Face, end + floor.Normal * size);
  if (!TouchThreeFaces(iView.Solid.Net(), size, ioStrait.On, ioStrait.Centre)) return false;
  // The surfaces may go on past their faces, so a contact counts only within the face's borders.
  for (const BallContact& contact : ioStrait.On)
    if (!iView.Solid.Net().IsInside(contact.Face, contact.Params, 1e-3 * chain.Radius)) return false;
  BallStation ball;
  std::ranges::copy(ioStrait.On, ball.On);
  ball.Radius = chain.Radius;
  BallRoller(iView.Solid.Net(), chain.Radius, chain.Of.Sign, 3).Complete(ball);
  constexpr double leastGrowth = 0.01;  // else all end on one section
  // Growth is turned to point outward before the test. With 0.2 and Along pointing inward it
  // becomes -0.2, and the slot narrows; with Along pointing outward it stays 0.2, and the pair is
  // dropped.
  return ball.IsGood() && ball.Growth * std::copysign(1.0, (end - ball.Centre) * ball.Along) < -leastGrowth;
}

std::vector<Strait> FindStraits(const RoundingView& iView) {
  std::vector<Strait> straits;
  struct End {
    int Chain;
    StripTip Of;
    gp_Vec Point;
  };
  std::vector<End> ends;
  for (const auto& [vertex, endings] : iView.Plan.Endings)
    for (const ChainEnd& ending : endings) {
      const StripChain& chain = iView.Plan.Chains[ending.Chain];
      const auto isAlike = [&](int iEdge) { return iView.Plan.Signs[iEdge] == chain.Of.Sign; };
      // Exactly one edge of the chain's sign may meet at the vertex, its own. Ends that stop
      // there, flat strips and those of varying radius are left out.
      if (std::ranges::count_if(iView.Solid.EdgesAt(vertex), isAlike) != 1 || iView.IsToStop(vertex, ending.Edge) ||
          chain.Way.IsFlat || iView.FindVarying(chain))
        continue;
      // Vertex and edge are both compared, as the vertex alone would not tell the tips apart where
      // a chain comes back to it.
      const bool isFirst = chain.Tips[0].Vertex == vertex && chain.Tips[0].Edge == ending.Edge;
      ends.push_back({ending.Chain, chain.Tips[isFirst ? 0 : 1], iView.Solid.PointOf(vertex)});
    }
  for (auto one = ends.begin(); one != ends.end(); ++one)
    for (auto other = one + 1; other != ends.end(); ++other) {
      const StripChain &first = iView.Plan.Chains[one->Chain], &second = iView.Plan.Chains[other->Chain];
      // Ends more than a ball's diameter apart are skipped: at radius 3, a distance of 7.
      if ((one->Point - other->Point).Magnitude() > 2 * first.Radius || &first == &second || first.Of.Sign != second.Of.Sign ||
          first.Radius != second.Radius)
        continue;
      Strait strait{{one->Of.Vertex, other->Of.Vertex}, {one->Chain, other->Chain}, -1, {}, {}};
      // A face that borders both edges is the floor, and the faces across the two edges are the
      // walls. Wall 0 belongs to the first end and wall 1 to the second, an order on which the
      // making of the end relies.
      for (const int border : iView.Solid.Net().BordersOf(one->Of.Edge))
        for (const int beside : iView.Solid.Net().BordersOf(other->Of.Edge)) {
          if (iView.Solid.Net().GetBorder(border).Face != iView.Solid.Net().GetBorder(beside).Face) continue;
          strait.On[2].Face = iView.Solid.Net().GetBorder(border).Face;
          strait.On[0].Face = iView.Solid.Net().GetBorder(iView.Solid.Net().GetBorder(border).Mate).Face;
          strait.On[1].Face = iView.Solid.Net().GetBorder(iView.Solid.Net().GetBorder(beside).Mate).Face;
        }
      // No common floor was found, or both edges lead to the same wall, so there is no slot
      // between two walls.
      if (strait.On[2].Face < 0 || strait.On[0].Face == strait.On[1].Face) continue;
      const std::vector<int> caps[2] = {iView.Solid.FindCaps(one->Of.Vertex, one->Of.Edge),
                                        iView.Solid.FindCaps(other->Of.Vertex, other->Of.Edge)};
      const auto common = std::ranges::find_first_of(caps[0], caps[1]);
      if (common == caps[0].end()) continue;
      strait.Cap = *common;
      if (FillStrait(iView, strait)) straits.push_back(strait);
    }
  return straits;
}
