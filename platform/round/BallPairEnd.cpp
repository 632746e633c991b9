/*
 * Ends four strips at a vertex where four faces meet, with one ball face, or with two and a short
 * strip between them. EndWays orders strips and faces round the vertex and has Fit place the
 * balls, which leaves centres, contacts, corner vertices and strips in the members. Close has Fill
 * turn these into faces in the cluster, so it may run only after EndWays gave true. If no fit is
 * found, RefuseBall is called; if the faces fail, Close refuses each strip of the corner.
 */
#include <BRep_Builder.hxx>
#include <algorithm>

#include "round/BallCorners.h"
#include "round/StripCells.h"

namespace {

// Four faces that meet at a vertex are touched by one ball where they are alike, as at chamfered prisms, else by two, with three
// faces each: from one to the other the ball rolls in touch with the two faces that lie opposite of each other.
class BallPairEnd : public EndMaker {
 public:
  BallPairEnd(const SharpSolid& iSolid, const StripCorner& iCorner, double iRadius, HoldUps& ioHoldUps)
      : _Solid(iSolid), _Corner(iCorner), _Radius(iRadius), _HoldUps(ioHoldUps) {}
  bool EndWays() override;
  bool Close(StripCluster& ioCluster) override;

 private:
  bool Fit(const std::vector<TipRef>& iStrips, const std::vector<int>& iFaces);
  bool Fill(StripCluster& ioCluster) const;

  const SharpSolid& _Solid;
  const StripCorner _Corner;
  const double _Radius;
  HoldUps& _HoldUps;
  gp_Vec _Centres[2];
  bool _IsOne = false;           // in touch with all four faces
  BallContact _On[2][2];         // by ball, on the common faces
  TopoDS_Vertex _Corners[2][2];  // there
  std::vector<TipRef> _Strips[2];
};

bool BallPairEnd::EndWays() {
  // Round the vertex: each edge lies between the face before it and its own.
  std::vector<TipRef> rest = _Corner.Strips, ring;
  // faces[i] is the face that follows ring[i], so ring[i] lies between faces[i - 1] and faces[i].
  // Fit counts on this pairing and on four entries in both lists.
  std::vector<int> faces;
  const auto facesOf = [&](const TipRef& iStrip) {
    const std::vector<int>& borders = _Solid.Net().BordersOf(iStrip.Tip().Edge);
    return std::pair(_Solid.Net().GetBorder(borders[0]).Face, _Solid.Net().GetBorder(borders[1]).Face);
  };
  const int start = facesOf(rest[0]).first;
  for (int before = start; !rest.empty();) {
    const auto next = std::ranges::find_if(
        rest, [&](const TipRef& iStrip) { return facesOf(iStrip).first == before || facesOf(iStrip).second == before; });
    if (next == rest.end()) break;
    before = facesOf(*next).first == before ? facesOf(*next).second : facesOf(*next).first;
    faces.push_back(before);
    ring.push_back(*next);
    rest.erase(next);
  }
  if (rest.empty() && faces.back() == start)
    for (int turn = 0; turn < 2; ++turn) {
      if (Fit(ring, faces)) return true;
      // Turning both lists by one keeps their pairing and makes the other two opposite faces the
      // common ones: 1 and 3 at first, then 2 and 0. A further turn would just swap the balls.
      std::ranges::rotate(ring, ring.begin() + 1);
      std::ranges::rotate(faces, faces.begin() + 1);
    }
  RefuseBall(_Solid, _Corner.Strips, _Radius, _HoldUps);
  return false;
}

// One ball beside the first face, the other beside the third one.
bool BallPairEnd::Fit(const std::vector<TipRef>& iStrips, const std::vector<int>& iFaces) {
  constexpr double oneBall = 1e-5, leastWay = 1e-2;  // between both, in radii
  const double radius = _Radius, sign = iStrips[0].Chain->Of.Sign;
  BallContact contacts[2][3];
  for (const int ball : {0, 1}) {
    const int first = 2 * ball;
    for (int i = 0; i < 3; ++i) {
      // Ball 0 gets faces 3, 0, 1 and ball 1 gets 1, 2, 3, so 1 and 3 are common, and they swap
      // places between the two triples. The contacts set out from the vertex.
      const int face = iFaces[(first + i + 3) % 4];
      contacts[ball][i] = {face, _Solid.PlaceOfVertex(_Corner.Vertex, face)};
    }
    gp_Vec& centre = _Centres[ball];
    if (!TouchThreeFaces(_Solid.Net(), sign * radius, contacts[ball], centre)) return false;
    for (const BallContact& contact : contacts[ball])
      if (!_Solid.Net().IsInside(contact.Face, contact.Params, 1e-3 * radius)) return false;
    // The ball mustn't cut into the face that it doesn't touch: with radius 2 its centre has to be
    // at least 1.99998 away from it. Touching it is allowed and leads to the case of one ball.
    const int opposite = iFaces[(first + 2) % 4];
    const SurfacePoint beyond = _Solid.Net().Evaluate(opposite, _Solid.Net().FindFoot(opposite, centre));
    if ((centre - beyond.Point) * beyond.Normal * sign < (1 - oneBall) * radius) return false;
  }
  const double way = (_Centres[1] - _Centres[0]).Magnitude();
  _IsOne = way < oneBall * radius;
  // With radius 2, centres closer than 0.00002 count as one ball. From there up to 0.02 the way is
  // too short for a strip of its own, and the fit fails.
  if (!_IsOne && way < leastWay * radius) return false;
  if (_IsOne) {
    _Centres[1] = _Centres[0];
    contacts[1][0] = contacts[0][2];
    contacts[1][2] = contacts[0][0];
  }
  TopoDS_Vertex all[2][3];
  for (const int ball : {0, 1}) {
    // One ball has four corners: the second triple takes over the vertices on the common faces in
    // reverse order, so that strips on both sides share them. Two balls have six.
    TopoDS_Vertex(&corners)[3] = all[ball];
    for (int i = 0; i < 3; ++i)
      if (ball == 1 && _IsOne && i != 1)
        corners[i] = all[0][2 - i];
      else
        BRep_Builder().MakeVertex(
            corners[i], gp_Pnt(_Solid.Net().Evaluate(contacts[ball][i].Face, contacts[ball][i].Params).Point.XYZ()), 1e-7);
    _Strips[ball].clear();
    // Ball 0 takes strips 0 and 1, on both sides of face 0, and ball 1 takes strips 2 and 3,
    // beside face 2. These are the strips whose two faces the ball touches.
    for (const int strip : {2 * ball, (2 * ball + 1) % 4}) {
      const TipRef& ending = iStrips[strip];
      if (!EndStripAtBall(_Solid, ending, SpotsAtCorner(_Solid, iStrips, ending, _Solid.PointOf(_Corner.Vertex), radius), radius,
                          _Centres[ball], contacts[ball], corners, false)
               .value_or(false))
        return false;
      _Strips[ball].push_back(ending);
    }
    for (const int common : {0, 1}) {
      const int own = ball == 0 ? 2 * common : 2 - 2 * common;  // the second ball has them the other way round
      _On[ball][common] = contacts[ball][own];
      _Corners[ball][common] = corners[own];
    }
  }
  return true;
}

bool BallPairEnd::Fill(StripCluster& ioCluster) const {
  const StripChain& chain = *_Strips[0][0].Chain;
  const auto addBall = [&](const gp_Vec& iCentre, std::vector<TopoDS_Edge> iArcs, const std::vector<TipRef>& iStrips) {
    for (const TipRef& strip : iStrips) iArcs.push_back(strip.Tip().End.Edge);
    const TopoDS_Face face = MakeBallFace(iCentre, chain.Radius, chain.Of.Sign, iArcs);
    if (face.IsNull()) return false;
    AddCorner(_Solid, face, iStrips, ioCluster);
    return true;
  };
  if (_IsOne) {
    std::vector<TipRef> strips = _Strips[0];
    strips.insert(strips.end(), _Strips[1].begin(), _Strips[1].end());
    return addBall(_Centres[0], {}, strips);
  }
  constexpr int pieces = 4;
  const BallRoller roller(_Solid.Net(), chain.Radius, chain.Of.Sign);
  BallStation ends[2];
  for (const int ball : {0, 1}) {
    std::ranges::copy(_On[ball], ends[ball].On);
    ends[ball].Radius = chain.Radius;
    ends[ball].Along = _Centres[1] - _Centres[0];
    roller.Complete(ends[ball]);
  }
  BallStrip way;
  BallPatch& patch = way.Patches.emplace_back();
  for (int i = 0; i <= pieces; ++i) {
    if (!ends[0].IsGood() || !ends[1].IsGood()) return false;
    // Five stations: the fitted balls themselves at both ends, and rolled ones at 1/4, 1/2 and 3/4
    // of the way.
    const BallStation station = i == 0 ? ends[0] : i == pieces ? ends[1] : roller.Between(ends[0], ends[1], double(i) / pieces);
    if (!station.IsGood()) return false;
    patch.Append(station, i == 0 ? 0 : BallStep(patch.Stations.back(), station));
  }
  StripEnd borders[2];
  for (const int ball : {0, 1}) std::ranges::copy(_Corners[ball], borders[ball].Corners);
  // The strip takes the balls' corner vertices, and its end edges become arcs of the ball faces
  // below. So the strip has to be made before the balls.
  const StripFaces between = MakeStripFaces(_Solid.Net(), way, MakeStripSurfaces(way), chain.Of.Sign, borders[0], borders[1]);
  AddCells(_Solid, between, chain.Radius, ioCluster);
  ioCluster.Slack += patch.Length.back() * chain.Radius * chain.Radius;
  return addBall(_Centres[0], {between.Ends[0].Edge}, _Strips[0]) && addBall(_Centres[1], {between.Ends[1].Edge}, _Strips[1]);
}

bool BallPairEnd::Close(StripCluster& ioCluster) {
  if (Fill(ioCluster)) return true;
  for (const TipRef& strip : _Corner.Strips) strip.Refuse();
  return false;
}

}  // namespace

// The maker copies the corner but keeps references to the solid and the hold-ups, so both have to
// outlive it.
EndMakerPtr EndAtBallPair(const SharpSolid& iSolid, const StripCorner& iCorner, double iRadius, HoldUps& ioHoldUps) {
  return std::make_unique<BallPairEnd>(iSolid, iCorner, iRadius, ioHoldUps);
}
