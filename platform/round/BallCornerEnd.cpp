/*
 * Ends the strips that meet at a corner on one common ball and fills the gap with a piece of that
 * ball. EndWays must succeed first: it finds the centre and the three contacts, makes their
 * vertices and ends each strip there. Close then builds the ball face from the strips' end edges
 * and, at a turn, from the arcs kept in _Arcs. Both steps share _Centre, and a failure in either
 * refuses the strips.
 */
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
  // Contact 0 lies on the face both strips share, 1 on the first strip's other face and 2 on the
  // second's. EndWays relies on this order.
  bool FindBall(BallContact (&oContacts)[3]);
  void MakeArcs(const TopoDS_Vertex& iFrom, const TopoDS_Vertex& iTo);
  std::vector<StripSpot> SpotsOf(int iStrip) const {
    return SpotsAtCorner(_Solid, _Corner.Strips, _Corner.Strips[iStrip], _Solid.PointOf(_Corner.Vertex), _Radius);
  }
  gp_Vec PointOf(const BallContact& iContact) const { return _Solid.Net().Evaluate(iContact.Face, iContact.Params).Point; }

  // Held by reference, as are the hold-ups, so both must outlive this object; the corner is a
  // copy.
  const SharpSolid& _Solid;
  const StripCorner _Corner;
  const double _Radius;
  HoldUps& _HoldUps;
  gp_Vec _Centre;
  std::vector<TopoDS_Edge> _Arcs;  // along the wall of a turn
};

// In touch with the face that the first two strips have in common, and their two others. Between parallel walls the strips run
// beside each other all along: there the turn tells the place.
bool BallCornerEnd::FindBall(BallContact (&oContacts)[3]) {
  if (_Corner.Turn && _Corner.Turn->IsHalfRound) {
    std::ranges::copy(_Corner.Turn->On, oContacts);
    _Centre = _Corner.Turn->Centre;
    return true;
  }
  const gp_Vec vertex = _Solid.PointOf(_Corner.Vertex);
  StripSpot first, second;
  // The strips must come within a tenth of the radius of each other, 0.5 for radius 5, or there is
  // no start for the ball.
  if (NearestSpots(SpotsOf(0), SpotsOf(1), first, second, &vertex, 0.1 * _Radius) > 0.1 * _Radius) return false;
  double nearest = 1e300;
  for (int i = 0; i < 2; ++i)
    for (int j = 0; j < 2; ++j) {
      const BallContact a = ContactAt(_Corner.Strips[0].Chain->Way, first, i),
                        b = ContactAt(_Corner.Strips[1].Chain->Way, second, j);
      const double away = (PointOf(a) - PointOf(b)).Magnitude();
      // Of the four pairings of sides, the one whose contacts lie closest marks the shared face.
      // If side 1 of the first strip meets side 0 of the second, contacts 1 and 2 come from sides
      // 0 and 1.
      if (away >= nearest) continue;
      nearest = away;
      oContacts[0] = a;
      oContacts[1] = ContactAt(_Corner.Strips[0].Chain->Way, first, 1 - i);
      oContacts[2] = ContactAt(_Corner.Strips[1].Chain->Way, second, 1 - j);
    }
  return TouchThreeFaces(_Solid.Net(), _Corner.Strips[0].Chain->Of.Sign * _Radius, oContacts, _Centre);
}

void BallCornerEnd::MakeArcs(const TopoDS_Vertex& iFrom, const TopoDS_Vertex& iTo) {
  if (!_Corner.Turn->IsHalfRound) {
    _Arcs = {MakeBallArc(_Centre, iFrom, iTo)};
    return;
  }
  // A half-round arc is made in two parts through the deepest point. Both use this one vertex, so
  // they join there; opposite ends and a centre alone would leave the arc's plane open.
  TopoDS_Vertex deepest;
  BRep_Builder().MakeVertex(deepest, gp_Pnt(_Corner.Turn->Deepest.XYZ()), 1e-7);
  _Arcs = {MakeBallArc(_Centre, iFrom, deepest), MakeBallArc(_Centre, deepest, iTo)};
}

bool BallCornerEnd::EndWays() {
  const auto fail = [&] {
    RefuseBall(_Solid, _Corner.Strips, _Radius, _HoldUps);
    return false;
  };
  BallContact contacts[3];
  if (!FindBall(contacts)) return fail();
  TopoDS_Vertex corners[3];
  for (int i = 0; i < 3; ++i) {
    // A turn is given ten times the margin: 0.05 instead of 0.005 for radius 5.
    if (!_Solid.Net().IsInside(contacts[i].Face, contacts[i].Params, (_Corner.Turn ? 1e-2 : 1e-3) * _Radius)) return fail();
    BRep_Builder().MakeVertex(corners[i], gp_Pnt(PointOf(contacts[i]).XYZ()), 1e-7);
  }
  // Needs the centre from FindBall, and joins the two contacts off the shared face.
  if (_Corner.Turn) MakeArcs(corners[1], corners[2]);
  for (int k = 0; k < int(_Corner.Strips.size()); ++k) {
    const std::optional<bool> isEnded =
        EndStripAtBall(_Solid, _Corner.Strips[k], SpotsOf(k), _Radius, _Centre, contacts, corners, _Corner.Turn != nullptr);
    // No value refuses the whole ball, whereas a plain false stops here without reporting it
    // through RefuseBall.
    if (!isEnded) return fail();
    if (!*isEnded) return false;
  }
  return true;
}

bool BallCornerEnd::Close(StripCluster& ioCluster) {
  std::vector<TopoDS_Edge> arcs = _Arcs;
  // Without a turn _Arcs is empty, so the turn is not read here.
  for (const TopoDS_Edge& arc : _Arcs) ioCluster.New.push_back({arc, {_Solid.Net().GetFace(_Corner.Turn->Faces[0]).Face}});
  for (const TipRef& strip : _Corner.Strips) arcs.push_back(strip.Tip().End.Edge);
  const TopoDS_Face face = MakeBallFace(_Centre, _Radius, _Corner.Strips[0].Chain->Of.Sign, arcs);
  if (face.IsNull()) {
    // The strips were ended for this ball, so without its face none of them can stay.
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
