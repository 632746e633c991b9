#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

#include "fill/RingFill.h"
#include "round/SolidRounderRun.h"

// Two edges of a slot that narrows lie too near for the ball at one end. Both strips end where it touches both walls and the
// floor at once. From there on a ball that grows smaller goes on in touch with all three: a full round. Its surface would cross
// those of the strips by a small angle, so that it begins a little farther out, behind a smooth transition.

void SolidRounderRun::FindStraits() {
  _Plan.Straits.clear();
  struct End {
    int Chain;
    StripTip Of;
    gp_Vec Point;
  };
  std::vector<End> ends;
  for (const auto& [vertex, endings] : _Plan.Endings)
    for (const ChainEnd& ending : endings) {
      const StripChain& chain = _Plan.Chains[ending.Chain];
      const auto isAlike = [&](int iEdge) { return _Plan.Signs[iEdge] == chain.Of.Sign; };
      if (std::ranges::count_if(_Solid.EdgesAt(vertex), isAlike) != 1 || _View.IsToStop(vertex, ending.Edge) ||
          chain.Way.IsFlat || _View.FindVarying(chain))
        continue;
      const bool isFirst = chain.Tips[0].Vertex == vertex && chain.Tips[0].Edge == ending.Edge;
      ends.push_back({ending.Chain, chain.Tips[isFirst ? 0 : 1], _Solid.PointOf(vertex)});
    }
  for (auto one = ends.begin(); one != ends.end(); ++one)
    for (auto other = one + 1; other != ends.end(); ++other) {
      const StripChain &first = _Plan.Chains[one->Chain], &second = _Plan.Chains[other->Chain];
      if ((one->Point - other->Point).Magnitude() > 2 * first.Radius || &first == &second || first.Of.Sign != second.Of.Sign ||
          first.Radius != second.Radius)
        continue;
      Strait strait{{one->Of.Vertex, other->Of.Vertex}, {one->Chain, other->Chain}, -1, {}, {}};
      for (const int border : _Solid.Net().BordersOf(one->Of.Edge))
        for (const int beside : _Solid.Net().BordersOf(other->Of.Edge)) {
          if (_Solid.Net().GetBorder(border).Face != _Solid.Net().GetBorder(beside).Face) continue;
          strait.On[2].Face = _Solid.Net().GetBorder(border).Face;
          strait.On[0].Face = _Solid.Net().GetBorder(_Solid.Net().GetBorder(border).Mate).Face;
          strait.On[1].Face = _Solid.Net().GetBorder(_Solid.Net().GetBorder(beside).Mate).Face;
        }
      if (strait.On[2].Face < 0 || strait.On[0].Face == strait.On[1].Face) continue;
      const std::vector<int> caps[2] = {_Solid.FindCaps(one->Of.Vertex, one->Of.Edge),
                                        _Solid.FindCaps(other->Of.Vertex, other->Of.Edge)};
      const auto common = std::ranges::find_first_of(caps[0], caps[1]);
      if (common == caps[0].end()) continue;
      strait.Cap = *common;
      if (FillStrait(strait)) _Plan.Straits.push_back(strait);
    }
}

// The ball that fits in, and has no room farther out.
bool SolidRounderRun::FillStrait(Strait& ioStrait) const {
  const StripChain& chain = _Plan.Chains[ioStrait.Chains[0]];
  const double size = chain.Of.Sign * chain.Radius;
  const gp_Vec end = (_Solid.PointOf(ioStrait.Vertices[0]) + _Solid.PointOf(ioStrait.Vertices[1])) / 2;
  const SurfacePoint floor =
      _Solid.Net().Evaluate(ioStrait.On[2].Face, _Solid.PlaceOfVertex(ioStrait.Vertices[0], ioStrait.On[2].Face));
  for (BallContact& contact : ioStrait.On) contact.Params = _Solid.Net().FindFoot(contact.Face, end + floor.Normal * size);
  if (!TouchThreeFaces(_Solid.Net(), size, ioStrait.On, ioStrait.Centre)) return false;
  for (const BallContact& contact : ioStrait.On)
    if (!_Solid.Net().IsInside(contact.Face, contact.Params, 1e-3 * chain.Radius)) return false;
  BallStation ball;
  std::ranges::copy(ioStrait.On, ball.On);
  ball.Radius = chain.Radius;
  BallRoller(_Solid.Net(), chain.Radius, chain.Of.Sign, 3).Complete(ball);
  constexpr double leastGrowth = 0.01;  // else all end on one section
  return ball.IsGood() && ball.Growth * std::copysign(1.0, (end - ball.Centre) * ball.Along) < -leastGrowth;
}
