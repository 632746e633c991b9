#include <BRep_Builder.hxx>
#include <algorithm>

#include "round/BallCorners.h"
#include "round/StripCells.h"

namespace {

// Strips of one ball meet where it touches all three faces: each ends at that section. Three of them, or two at a tight turn.
class BallCornerEnd : public EndMaker {
 public:
  BallCornerEnd(const SharpSolid& iSolid, const StripCorner& iCorner, double iRadius, HoldUps& ioHoldUps)
      : _Solid(iSolid), _Corner(iCorner), _Radius(iRadius), _HoldUps(ioHoldUps) {}
  bool EndWays() override;
  bool Close(StripCluster& ioCluster) override;

 private:
  const SharpSolid& _Solid;
  const StripCorner _Corner;
  const double _Radius;
  HoldUps& _HoldUps;
  gp_Vec _Centre;
  TopoDS_Edge _Arc;  // along the wall of a turn
};

bool BallCornerEnd::EndWays() {
  const auto fail = [&] {
    RefuseBall(_Solid, _Corner.Strips, _Radius, _HoldUps);
    return false;
  };
  const gp_Vec vertex = _Solid.PointOf(_Corner.Vertex);
  const auto spotsOf = [&](int iStrip) { return SpotsAtCorner(_Corner.Strips, _Corner.Strips[iStrip], vertex, _Radius); };
  StripSpot first, second;
  if (NearestSpots(spotsOf(0), spotsOf(1), first, second, &vertex, 0.1 * _Radius) > 0.1 * _Radius) return fail();
  // The face that both touch, and the two others.
  const auto pointOf = [&](const BallContact& iContact) { return _Solid.Net().Evaluate(iContact.Face, iContact.Params).Point; };
  BallContact contacts[3];
  double nearest = 1e300;
  for (int i = 0; i < 2; ++i)
    for (int j = 0; j < 2; ++j) {
      const BallContact a = ContactAt(_Corner.Strips[0].Chain->Way, first, i),
                        b = ContactAt(_Corner.Strips[1].Chain->Way, second, j);
      const double away = (pointOf(a) - pointOf(b)).Magnitude();
      if (away >= nearest) continue;
      nearest = away;
      contacts[0] = a;
      contacts[1] = ContactAt(_Corner.Strips[0].Chain->Way, first, 1 - i);
      contacts[2] = ContactAt(_Corner.Strips[1].Chain->Way, second, 1 - j);
    }
  if (!TouchThreeFaces(_Solid.Net(), _Corner.Strips[0].Chain->Of.Sign * _Radius, contacts, _Centre)) return fail();
  TopoDS_Vertex corners[3];
  for (int i = 0; i < 3; ++i) {
    if (!_Solid.Net().IsInside(contacts[i].Face, contacts[i].Params, (_Corner.Turn ? 1e-2 : 1e-3) * _Radius)) return fail();
    BRep_Builder().MakeVertex(corners[i], gp_Pnt(pointOf(contacts[i]).XYZ()), 1e-7);
  }
  if (_Corner.Turn) _Arc = MakeBallArc(_Centre, corners[1], corners[2]);
  for (int k = 0; k < int(_Corner.Strips.size()); ++k) {
    const std::optional<bool> isEnded =
        EndStripAtBall(_Solid, _Corner.Strips[k], spotsOf(k), _Radius, _Centre, contacts, corners, _Corner.Turn != nullptr);
    if (!isEnded) return fail();
    if (!*isEnded) return false;
  }
  return true;
}

bool BallCornerEnd::Close(StripCluster& ioCluster) {
  std::vector<TopoDS_Edge> arcs;
  for (const TipRef& strip : _Corner.Strips) arcs.push_back(strip.Tip().End.Edge);
  if (_Corner.Turn) {
    arcs.push_back(_Arc);
    ioCluster.New.push_back({_Arc, {_Solid.Net().GetFace(_Corner.Turn->Faces[0]).Face}});
  }
  const TopoDS_Face face = MakeBallFace(_Centre, _Radius, _Corner.Strips[0].Chain->Of.Sign, arcs);
  if (face.IsNull()) {
    for (const TipRef& strip : _Corner.Strips) strip.Refuse();
    return false;
  }
  AddCorner(_Solid, face, _Corner.Strips, ioCluster);
  return true;
}

}  // namespace

EndMakerPtr EndAtBall(const SharpSolid& iSolid, const StripCorner& iCorner, double iRadius, HoldUps& ioHoldUps) {
  return std::make_unique<BallCornerEnd>(iSolid, iCorner, iRadius, ioHoldUps);
}
