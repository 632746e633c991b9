/*
 * Finds new surfaces and edge curves for rounds when the faces beside them move or lean.
 * FollowWithRounds collects the rounds that depend on the moved faces, places balls that stand
 * still first, and then rolls a ball along the new neighbours of each other round; if one fails,
 * the whole result is empty. LeanBetweenPlanes puts a cone between two leaning planes, and
 * HangFromRim replaces a wall by a strip that hangs from its rim. RoundFace serves the first two
 * by recognising a round and its ball from the face alone.
 */
#include "lean/FollowingRounds.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_SphericalSurface.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "engine/CubicThrough.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftStrip.h"
#include "lean/Isocline.h"
#include "offset/MovedSheet.h"
#include "round/BallStrip.h"

namespace {

constexpr double AtBorder = 0.03;  // share of a round's width or length within which an edge lies on its border
constexpr double Rough = 0.01;     // share of the radius by which rounds of real data may miss their ball

// A face that a rolling ball has left, or one that stands still. Its shares run across from one contact to the other, and along.
class RoundFace {
 public:
  // Tries both parameters as the direction along the round. FindRadius and CentreAt read
  // _IsAlongU, and CentreAt also reads _Radius, so these are set before they are called. Where
  // both directions fit, the one along V wins.
  static std::optional<RoundFace> Find(const TopoDS_Face& iFace) {
    RoundFace round(iFace);
    std::optional<double> radii[2];
    for (const bool isAlongU : {false, true}) {
      round._IsAlongU = isAlongU;
      radii[isAlongU] = round.FindRadius();
    }
    if (!radii[0] && !radii[1]) return {};
    round._IsAlongU = !radii[0].has_value();
    round._Radius = *radii[round._IsAlongU];
    const gp_Vec middle = round.CentreAt(0.5);
    const double still = 2 * Rough * std::abs(round._Radius);
    // A round whose centre moves by less than 2 percent of the radius between its ends and its
    // middle counts as a ball that stands still.
    round._IsBall = (round.CentreAt(0) - middle).Magnitude() < still && (round.CentreAt(1) - middle).Magnitude() < still;
    return round;
  }

  const TopoDS_Face& GetFace() const { return _Face; }
  double GetRadius() const { return _Radius; }  // negative where the centre lies within the matter
  bool IsBall() const { return _IsBall; }
  // The centres found from the two borders differ a little on real data, so their mean is taken.
  gp_Vec CentreAt(double iAlong) const { return (CentreOf(At(iAlong, 0)) + CentreOf(At(iAlong, 1))) / 2; }
  // The direction in which the centre moves, from a small step to either side, or to one side only
  // at the ends. A ball that stands still has no such direction, and normalising a zero vector
  // throws, so this is asked of rolling rounds alone.
  gp_Vec WayAt(double iAlong) const {
    constexpr double step = 1e-3;
    const double from = std::max(0., iAlong - step), to = std::min(1., iAlong + step);
    return (CentreAt(to) - CentreAt(from)).Normalized();
  }
  gp_Vec NormalInside() const { return At(0.5, 0.5).Normal; }

  struct Share {
    double Along, Across;
  };
  // Where an edge of the face runs on it.
  std::optional<std::array<Share, 3>> SharesOf(const TopoDS_Edge& iEdge) const {
    double first, last;
    // The shares follow the parameter of the curve, from its first value over the middle to the
    // last, whatever the orientation of the edge.
    const Handle(Geom2d_Curve) image = BRep_Tool::CurveOnSurface(iEdge, _Face, first, last);
    if (image.IsNull() || BRep_Tool::Degenerated(iEdge)) return {};
    std::array<Share, 3> shares;
    for (int k = 0; k < 3; ++k) {
      const gp_XY place = image->Value(first + (last - first) * k / 2).XY();
      // Shares are parts of the face's parameter range, so 0 and 1 are its borders and not those
      // of the surface.
      const double u = (place.X() - _Low.X()) / (_High.X() - _Low.X()), v = (place.Y() - _Low.Y()) / (_High.Y() - _Low.Y());
      shares[k] = _IsAlongU ? Share{u, v} : Share{v, u};
    }
    return shares;
  }

 private:
  struct Place {
    gp_Vec Point, Normal;  // outwards
  };
  explicit RoundFace(const TopoDS_Face& iFace) : _Face(iFace), _Surface(BRep_Tool::Surface(iFace)) {
    double lowU, highU, lowV, highV;
    BRepTools::UVBounds(iFace, lowU, highU, lowV, highV);
    _Low = {lowU, lowV};
    _High = {highU, highV};
  }
  Place At(double iAlong, double iAcross) const {
    gp_Pnt point;
    gp_Vec u, v, normal;
    // At a pole the derivatives give no normal. The place then moves towards the middle of the
    // face: a share of 0 becomes 0.01 and, if that isn't enough, 0.05.
    for (const double inwards : {0., 0.02, 0.1}) {  // from a pole on
      const double along = iAlong + (0.5 - iAlong) * inwards, across = iAcross + (0.5 - iAcross) * inwards;
      const double shareU = _IsAlongU ? along : across, shareV = _IsAlongU ? across : along;
      _Surface->D1(_Low.X() + shareU * (_High.X() - _Low.X()), _Low.Y() + shareV * (_High.Y() - _Low.Y()), point, u, v);
      normal = u ^ v;
      if (normal.Magnitude() > 1e-9 * (u.SquareMagnitude() + v.SquareMagnitude())) break;
    }
    const double size = normal.Magnitude();
    // A reversed face has its outward normal against that of the surface. A normal of length zero
    // stays zero instead of being divided by it.
    return {gp_Vec(point.XYZ()), normal * ((_Face.Orientation() == TopAbs_REVERSED ? -1 : 1) / (size > 0 ? size : 1))};
  }
  gp_Vec CentreOf(const Place& iPlace) const { return iPlace.Point + iPlace.Normal * _Radius; }

  // From its borders, where rounds of real data are exact: between them the normals turn as the ball does.
  std::optional<double> FindRadius() const {
    constexpr double least = 0.05, exact = 2e-3;
    double lowest = 1e300, highest = -1e300;
    for (const double along : {0., 0.25, 0.5, 0.75, 1.}) {
      const Place from = At(along, 0), to = At(along, 1);
      const gp_Vec way = to.Point - from.Point, turn = to.Normal - from.Normal;
      // Where the normals at both borders are almost the same the face is flat across, and the
      // division below would tell nothing.
      if (turn.Magnitude() < least) return {};
      // Both contacts must lead to one centre, so way + turn * radius has to vanish; this is the
      // best radius for that. Contacts (-2, 0) and (0, -2) with normals (1, 0) and (0, 1) have way
      // (2, -2) and turn (-1, 1), which gives 4 / 2 = 2.
      const double radius = -(way * turn) / turn.SquareMagnitude();
      if ((way + turn * radius).Magnitude() > exact + Rough * way.Magnitude()) return {};
      lowest = std::min(lowest, radius);
      highest = std::max(highest, radius);
    }
    const double radius = (lowest + highest) / 2;
    // The radius must be the same at all five sections, within the tolerance, or the face isn't
    // the track of one ball.
    if (highest - lowest > exact + Rough * std::abs(radius) || std::abs(radius) < exact) return {};
    return radius;
  }

  TopoDS_Face _Face;
  Handle(Geom_Surface) _Surface;
  gp_XY _Low, _High;
  bool _IsAlongU = false, _IsBall = false;
  double _Radius = 0;
};

// Faces with the surfaces that they have by now, without borders.
class Supports {
 public:
  Supports() { BRep_Builder().MakeCompound(_All); }
  // Gives the number of the face in the compound, which is its place in the order of adding. A
  // face that came before keeps its number and its first surface, so one that borders a round with
  // several edges is added once.
  int Add(const TopoDS_Shape& iFace, const Handle(Geom_Surface) & iSurface, const gp_Pnt& iNear, const gp_Vec& iNormal) {
    if (const int* const known = _Numbers.Seek(iFace)) return *known;
    const gp_Pnt2d place = ShapeAnalysis_Surface(iSurface).ValueOfUV(iNear, 1e-7);
    gp_Pnt point;
    gp_Vec u, v;
    iSurface->D1(place.X(), place.Y(), point, u, v);
    TopoDS_Face face;
    BRep_Builder().MakeFace(face, iSurface, 1e-7);
    // The new surface may run the other way round than the old one. The face is turned so that its
    // normal still points to the side of iNormal.
    face.Orientation((u ^ v) * iNormal < 0 ? TopAbs_REVERSED : TopAbs_FORWARD);
    BRep_Builder().Add(_All, face);
    // The extent is read before the face is bound, so the first number is 0.
    return *_Numbers.Bound(iFace, _Numbers.Extent());
  }
  const TopoDS_Compound& GetAll() const { return _All; }

 private:
  TopoDS_Compound _All;
  TopTools_DataMapOfShapeInteger _Numbers;
};

// Calls iVisit(edge, next face) where a face goes on smoothly.
template <class Visit>
void VisitSmoothEdges(const FaceMaps& iFaces, const TopoDS_Face& iFace, const Visit& iVisit, double iMostTurn = SmoothTurn) {
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    if (BRep_Tool::Degenerated(edge)) continue;
    for (const TopoDS_Shape& next : iFaces.OfEdge.FindFromKey(edge))
      if (!next.IsSame(iFace) && IsSmooth(edge, iFace, TopoDS::Face(next), iMostTurn)) iVisit(edge, TopoDS::Face(next));
  }
}

// The side of a round on which it touches what lies beyond the edge; -1 for others.
int SideOf(const RoundFace& iRound, const TopoDS_Edge& iEdge) {
  // The three samples must all lie within 3 percent of the same border. An edge that only starts
  // there and then leaves it belongs to no side.
  const auto shares = iRound.SharesOf(iEdge);
  if (!shares || iRound.IsBall()) return -1;
  if (std::ranges::all_of(*shares, [](const RoundFace::Share& iShare) { return iShare.Across < AtBorder; })) return 0;
  return std::ranges::all_of(*shares, [](const RoundFace::Share& iShare) { return iShare.Across > 1 - AtBorder; }) ? 1 : -1;
}
// The end at which an edge runs across it; -1 for others.
int EndOf(const RoundFace& iRound, const TopoDS_Edge& iEdge) {
  const auto shares = iRound.SharesOf(iEdge);
  for (const int end : {0, 1})
    if (shares &&
        std::ranges::all_of(*shares, [&](const RoundFace::Share& iShare) { return std::abs(iShare.Along - end) < AtBorder; }))
      return end;
  return -1;
}

// Round the centre, from one point to the other.
EdgeGuide ArcBetween(const gp_Vec& iCentre, const gp_Vec& iFirst, const gp_Vec& iLast) {
  // The axis is made from both arms, so the arc starts at 0 at the first point and turns by less
  // than half a turn to the last one. If the arms lie on one line no plane is fixed and the guide
  // stays empty, which AddBorder and LeanBetweenPlanes pass over.
  const gp_Vec from = iFirst - iCentre, to = iLast - iCentre, axis = from ^ to;
  if (axis.Magnitude() < 1e-9) return {};
  const gp_Ax2 axes(gp_Pnt(iCentre.XYZ()), gp_Dir(axis), gp_Dir(from));
  return {new Geom_Circle(axes, from.Magnitude()), 0, from.Angle(to)};
}

class RoundFollower {
 public:
  RoundFollower(const FaceMaps& iFaces, const std::vector<NewSurface>& iMoved, const TopTools_MapOfShape& iKept, double iReach)
      : _Faces(iFaces), _Kept(iKept), _Reach(iReach) {
    // The number is taken before the surface is appended, so _Surfaces holds places in _New.
    for (const NewSurface& moved : iMoved) _Surfaces.Bind(moved.Face, int(_New.size())), _New.push_back(moved.Surface);
  }

  FollowingRounds Run(const std::vector<NewSurface>& iMoved) {
    for (const NewSurface& moved : iMoved) AddRoundsAt(TopoDS::Face(moved.Face));
    // Goes by number up to the current size, because each round found may bring in others at the
    // end of the list.
    for (std::size_t k = 0; k < _Rounds.size(); ++k) AddRoundsAt(_Rounds[k].Round.GetFace());
    // Balls that stand still first: others end there. What a round rolls on must be there before it.
    for (const bool isBall : {true, false})
      for (bool hasChanged = true; std::exchange(hasChanged, false);)
        for (Following& each : _Rounds) {
          // Balls have no sides and so never wait. A round waits while a neighbour that is a round
          // itself has no new surface yet, and gets its turn in a later pass.
          if (each.Round.IsBall() != isBall || _Surfaces.IsBound(each.Round.GetFace()) || Waits(each)) continue;
          const Handle(Geom_Surface) surface = isBall ? PlaceBall(each) : Roll(each);
          // One failure gives up everything, since neighbours with old and new surfaces would no
          // longer fit together.
          if (surface.IsNull()) return {};
          _Surfaces.Bind(each.Round.GetFace(), int(_New.size()));
          _New.push_back(surface);
          _Result.Rounds.push_back({each.Round.GetFace(), surface});
          hasChanged = true;
        }
    // Rounds that wait for each other in a ring never get a surface. The counts then differ and
    // nothing is returned.
    return _Result.Rounds.size() == _Rounds.size() ? _Result : FollowingRounds();
  }

 private:
  struct Contact {
    TopoDS_Edge Edge;
    TopoDS_Face Face;
    double Low, High;  // shares along
  };
  struct Following {
    RoundFace Round;
    std::vector<Contact> Sides[2];
    gp_Vec Centre = {};  // of a ball that stands still
  };

  // Rounds that roll on a face, and balls at the ends of a round.
  void AddRoundsAt(const TopoDS_Face iFace) {  // a copy, as the list grows
    VisitSmoothEdges(_Faces, iFace, [&](const TopoDS_Edge& iEdge, const TopoDS_Face& iNext) {
      // Faces that were moved already or have to stay are no rounds to follow, and each other face
      // is examined once unless it is released below.
      if (_Surfaces.IsBound(iNext) || _Kept.Contains(iNext) || !_Seen.Add(iNext)) return;
      const auto round = RoundFace::Find(iNext);
      const auto own =
          std::ranges::find_if(_Rounds, [&](const Following& iOther) { return iOther.Round.GetFace().IsSame(iFace); });
      const bool isAfterRound = own != _Rounds.end();
      // A ball follows only when it is met from a round. Another round follows when the edge is
      // one of its sides, so that it rolls on iFace; where the edge is a side of both, the two
      // only run beside each other and neither rolls on the other.
      const bool mayFollow =
          round &&
          (round->IsBall() ? isAfterRound : SideOf(*round, iEdge) >= 0 && !(isAfterRound && SideOf(own->Round, iEdge) >= 0));
      if (!mayFollow) {
        _Seen.Remove(iNext);  // it may be met from another side
        return;
      }
      Following following{*round, {}};
      VisitSmoothEdges(_Faces, iNext, [&](const TopoDS_Edge& iBorder, const TopoDS_Face& iBeyond) {
        if (const int side = SideOf(*round, iBorder); side >= 0) {
          const auto shares = *round->SharesOf(iBorder);
          // The edge may run against the round, so its ends are put in order. Roll uses the range
          // to choose the neighbour at a place.
          const auto [low, high] = std::minmax(shares[0].Along, shares[2].Along);
          following.Sides[side].push_back({iBorder, iBeyond, low, high});
        }
      });
      _IsRound.Add(iNext);
      _Rounds.push_back(following);
    });
  }

  bool Waits(const Following& iRound) const {
    for (const auto& side : iRound.Sides)
      for (const Contact& contact : side)
        if (_IsRound.Contains(contact.Face) && !_Surfaces.IsBound(contact.Face)) return true;
    return false;
  }

  Handle(Geom_Surface) SurfaceOf(const TopoDS_Face& iFace) const {
    const int* const moved = _Surfaces.Seek(iFace);
    return moved ? _New[*moved] : BRep_Tool::Surface(iFace);
  }

  void AddBorder(const TopoDS_Edge& iEdge, const EdgeGuide& iGuide) {
    // The first guide of an edge stays. As balls are placed before rounds roll, an arc that a ball
    // has given to a common edge isn't replaced by the section of the round.
    if (!iGuide.Curve.IsNull() && _Guided.Add(iEdge)) _Result.Borders.push_back({iEdge, iGuide});
  }

  // Where three faces or more are as far from the centre as the ball is wide. It touches each at a corner of its face.
  Handle(Geom_Surface) PlaceBall(Following& ioBall) {
    constexpr int mostTurns = 30;
    constexpr double besidePole = 0.02;  // there normals may be turned
    const RoundFace& round = ioBall.Round;
    const TopoDS_Face& face = round.GetFace();
    // Faces that share an edge with the ball, the ball included. The faces sought below meet it at
    // a vertex only.
    TopTools_MapOfShape beside;
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      for (const TopoDS_Shape& next : _Faces.OfEdge.FindFromKey(edge.Current())) beside.Add(next);
    struct Corner {
      TopoDS_Shape Vertex;
      Handle(ShapeAnalysis_Surface) Support;
      double Sign = 1;
      gp_Vec Point = {}, Normal = {};
    };
    std::vector<Corner> corners;
    for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
      const auto border = BorderAt(TopoDS::Edge(each.Current()), face, besidePole);
      const TopoDS_Vertex vertex = TopExp::FirstVertex(TopoDS::Edge(each.Current()), true);
      if (!border) continue;
      for (const TopoDS_Shape& next : _Faces.OfVertex.FindFromKey(vertex)) {
        if (beside.Contains(next)) continue;
        Corner corner{vertex, new ShapeAnalysis_Surface(SurfaceOf(TopoDS::Face(next)))};
        const gp_Pnt2d place = corner.Support->ValueOfUV(BRep_Tool::Pnt(vertex), 1e-7);
        gp_Pnt point;
        gp_Vec u, v;
        corner.Support->Surface()->D1(place.X(), place.Y(), point, u, v);
        const gp_Vec normal = u ^ v;
        // The face at the corner must be nearly tangent to the ball: normals more than about 26
        // degrees apart mean that it is another one. Either sign passes, as the surface may be
        // turned.
        if (std::abs(normal * border->Normal) < 0.9 * normal.Magnitude()) continue;
        corner.Sign = normal * border->Normal < 0 ? -1 : 1;
        corners.push_back(corner);
        break;
      }
    }
    // Three faces are needed to fix a centre in space.
    if (corners.size() < 3) return {};
    gp_Vec centre = round.CentreAt(0.5);
    // Starts at the old centre and drops it anew onto each face in each turn, as on a curved face
    // the foot moves with the centre. It ends when the step has become negligible.
    for (int turn = 0; turn < mostTurns; ++turn) {
      std::vector<StepWish> wishes;
      for (Corner& corner : corners) {
        const gp_Pnt2d place = corner.Support->ValueOfUV(gp_Pnt(centre.XYZ()), 1e-9);
        gp_Pnt point;
        gp_Vec u, v;
        corner.Support->Surface()->D1(place.X(), place.Y(), point, u, v);
        corner.Normal = (u ^ v).Normalized() * corner.Sign;
        corner.Point = gp_Vec(point.XYZ());
        // How far the centre must still go along this normal. With a radius of 2 and the centre
        // 1.5 outside the face this is 0.5; with a negative radius the centre is drawn into the
        // matter instead.
        wishes.push_back({corner.Normal.XYZ(), round.GetRadius() - corner.Normal * (centre - corner.Point), 1});
      }
      const gp_XYZ step = LeastStep(wishes);
      centre += gp_Vec(step);
      if (step.Modulus() < 1e-10) break;
    }
    // FindShift reads this when the rounds roll, which is why balls come first.
    ioBall.Centre = centre;
    const auto cornerAt = [&](const TopoDS_Vertex& iVertex) {
      return std::ranges::find_if(corners, [&](const Corner& iCorner) { return iCorner.Vertex.IsSame(iVertex); });
    };
    for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
      // The edge is taken forward, so that the arc runs from its first to its last vertex in the
      // sense of its own curve.
      const TopoDS_Edge edge = TopoDS::Edge(each.Current().Oriented(TopAbs_FORWARD));
      const auto from = cornerAt(TopExp::FirstVertex(edge)), to = cornerAt(TopExp::LastVertex(edge));
      // Each vertex needs a contact, or an edge of the ball would have no new curve.
      if (from == corners.end() || to == corners.end()) return {};
      AddBorder(edge, ArcBetween(centre, from->Point, to->Point));
    }
    const gp_Vec out = round.NormalInside() * -round.GetRadius();  // from the centre to the face
    const gp_Ax2 across(gp_Pnt(centre.XYZ()), gp_Dir(out));
    // The main axis is square to the direction of the face, and the zero angle points away from
    // it. The middle of the face thus lies on the equator at half a turn, far from both poles and
    // the seam.
    return new Geom_SphericalSurface(gp_Ax3(gp_Pnt(centre.XYZ()), across.XDirection(), gp_Dir(-out)),
                                     std::abs(round.GetRadius()));
  }

  // How far the end of a round moves along, with the ball that stands there.
  double FindShift(const RoundFace& iRound, int iEnd) const {
    // Stays 0 where no ball that follows stands at this end.
    double shift = 0;
    VisitSmoothEdges(_Faces, iRound.GetFace(), [&](const TopoDS_Edge& iEdge, const TopoDS_Face& iNext) {
      const auto ball = std::ranges::find_if(
          _Rounds, [&](const Following& iOther) { return iOther.Round.IsBall() && iOther.Round.GetFace().IsSame(iNext); });
      if (ball == _Rounds.end()) return;
      if (EndOf(iRound, iEdge) == iEnd) shift = (ball->Centre - iRound.CentreAt(iEnd)) * iRound.WayAt(iEnd);
    });
    return shift;
  }

  Handle(Geom_Surface) Roll(const Following& iRound) {
    constexpr int fewest = 4, most = 64;
    constexpr double exact = 1e-6;
    const RoundFace& round = iRound.Round;
    // A ball needs something to touch on both sides.
    if (iRound.Sides[0].empty() || iRound.Sides[1].empty()) return {};
    Supports supports;
    std::vector<int> numbers[2];
    for (const int side : {0, 1})
      for (const Contact& contact : iRound.Sides[side]) {
        const auto border = BorderAt(contact.Edge, round.GetFace(), 0.5);
        if (!border) return {};
        // The numbers are kept in the order of the contacts, so that stationAt can go from a
        // contact to its face in the net.
        numbers[side].push_back(supports.Add(contact.Face, SurfaceOf(contact.Face), border->Point, border->Normal));
      }
    const FaceNet net(supports.GetAll(), 1e-3);
    const double radius = std::abs(round.GetRadius());
    const BallRoller roller(net, radius, round.GetRadius() > 0 ? 1 : -1);
    const double shifts[2] = {FindShift(round, 0), FindShift(round, 1)};
    const auto stationAt = [&](double iAlong) {
      BallStation station;
      station.Radius = radius;
      station.Along = round.WayAt(iAlong);
      // The old centre is only a first guess. The shifts of both ends are blended over the length,
      // so that the ends come to where the balls stand now.
      const gp_Vec at = round.CentreAt(iAlong) + station.Along * (shifts[0] * (1 - iAlong) + shifts[1] * iAlong);
      for (const int side : {0, 1}) {
        // Negative within the range of a contact and growing with the distance from it. At 0.5,
        // contacts over 0 to 0.4 and 0.4 to 1 give 0.1 and -0.1, so the second is taken; in a gap
        // the nearest one serves.
        const auto apart = [&](const Contact& iContact) { return std::max(iContact.Low - iAlong, iAlong - iContact.High); };
        const auto nearest = std::ranges::min_element(iRound.Sides[side], {}, apart);
        station.On[side].Face = numbers[side][nearest - iRound.Sides[side].begin()];
        station.On[side].Params = net.FindFoot(station.On[side].Face, at);
      }
      roller.Touch(station, at, station.Along);
      return station;
    };
    BallPatch patch;
    // Doubles the number of pieces from 4 up to 64 until the strip deviates little halfway between
    // stations. The patch with 64 pieces is taken in any case.
    for (int pieces = fewest; pieces <= most; pieces *= 2) {
      patch = {};
      double gap = 0;
      for (int k = 0; k <= pieces; ++k) {
        const BallStation station = stationAt(double(k) / pieces);
        if (!station.IsGood()) return {};
        if (k == 0) {
          patch.Append(station, 0);
          continue;
        }
        const BallStation& before = patch.Stations.back();
        // The centre must advance from station to station. If it turns back the strip would fold
        // over itself.
        if ((station.Centre - before.Centre) * before.Along <= 0) return {};
        const double length = BallStep(before, station);
        gap = std::max(gap, GapHalfway(before, station, roller.Between(before, station, 0.5), length));
        patch.Append(station, length);
      }
      if (gap < exact) break;
    }
    // Turns a share along the old round into a length along the new strip. With lengths 0, 2, 4,
    // 6, 8 a share of 0.375 is place 1.5 and gives 3. The piece is limited so that a share of 1
    // still has a length after it.
    const auto lengthAt = [&lengths = patch.Length](double iAlong) {
      const double place = std::clamp(iAlong, 0., 1.) * double(lengths.size() - 1);
      const std::size_t piece = std::min(std::size_t(place), lengths.size() - 2);
      return lengths[piece] + (place - double(piece)) * (lengths[piece + 1] - lengths[piece]);
    };
    // Borders and sections come before Overrun. That adds stations at both ends and moves all
    // lengths, to which lengthAt holds a reference, so afterwards the shares would lead to wrong
    // places.
    AddBordersAlong(iRound, patch, lengthAt);
    AddSectionsAt(iRound, patch);
    Overrun(roller, patch.Length.back(), patch);
    BallStrip strip;
    strip.Patches = {patch};
    return MakeStripSurfaces(strip)[0].Surface;
  }

  // Its ends may lie further out than they did.
  void Overrun(const BallRoller& iRoller, double iLength, BallPatch& ioPatch) const {
    constexpr int steps = 4;
    // A quarter of the reach for each step, but in all no more than the strip is long. The length
    // was taken before the strip grew, so both ends get the same steps.
    const double step = std::min(_Reach, iLength) / steps;
    for (const int end : {1, 0}) {
      for (int k = 0; k < steps; ++k) {
        BallStation station = end == 1 ? ioPatch.Stations.back() : ioPatch.Stations.front();
        const gp_Vec way = station.Along * (end == 1 ? step : -step);
        const gp_Vec along = station.Along;
        // Where the ball finds no touch any more the strip just ends earlier on that side.
        if (!iRoller.Touch(station, station.Centre + way, along)) break;
        if (end == 1) {
          ioPatch.Append(station, BallStep(ioPatch.Stations.back(), station));
          continue;
        }
        const double length = BallStep(station, ioPatch.Stations.front());
        ioPatch.Stations.insert(ioPatch.Stations.begin(), station);
        // Lengths count from the first station, so a new one in front moves all others on. A step
        // of 0.5 before 0, 2, 4 gives 0, 0.5, 2.5, 4.5.
        for (double& each : ioPatch.Length) each += length;
        ioPatch.Length.insert(ioPatch.Length.begin(), 0);
      }
    }
  }

  template <class LengthAt>
  void AddBordersAlong(const Following& iRound, const BallPatch& iPatch, const LengthAt& iLengthAt) {
    struct Sample {
      double Param;
      gp_XYZ Point, Slope;
    };
    for (const int side : {0, 1})
      for (const Contact& contact : iRound.Sides[side]) {
        // Only edges for which SideOf found shares become contacts, so there is a value here.
        const auto shares = *iRound.Round.SharesOf(contact.Edge);
        const bool isReversed = shares[0].Along > shares[2].Along;
        std::vector<Sample> samples;
        for (std::size_t k = 0; k < iPatch.Stations.size(); ++k)
          samples.push_back({iPatch.Length[k], iPatch.Stations[k].Point[side].XYZ(), iPatch.Stations[k].Speed[side].XYZ()});
        // For an edge that runs against the round the samples are turned over. Their parameters
        // change sign to keep rising, so 0, 2, 4 become -4, -2, 0, and the slopes turn with the
        // direction.
        if (isReversed) {
          std::ranges::reverse(samples);
          for (Sample& sample : samples) {
            sample.Param = -sample.Param;
            sample.Slope.Reverse();
          }
        }
        const Handle(Geom_Curve) curve = MakeCubic<Geom_BSplineCurve, TColgp_Array1OfPnt>(
            samples, [](const Sample& iSample) { return iSample.Point; }, [](const Sample& iSample) { return iSample.Slope; });
        const double sign = isReversed ? -1 : 1;
        // The curve covers the whole side, and the parameters cut out the part that belongs to
        // this edge. A reversed edge from share 1 to 0 runs from minus the length to 0.
        AddBorder(contact.Edge, {curve, sign * iLengthAt(shares[0].Along), sign * iLengthAt(shares[2].Along)});
      }
  }
  // A sharp edge at its end will run near by, while its old place may be far off.
  void AddSectionsAt(const Following& iRound, const BallPatch& iPatch) {
    for (TopExp_Explorer each(iRound.Round.GetFace(), TopAbs_EDGE); each.More(); each.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
      const int end = EndOf(iRound.Round, edge);
      if (end < 0) continue;
      const BallStation& ball = end == 0 ? iPatch.Stations.front() : iPatch.Stations.back();
      const auto shares = *iRound.Round.SharesOf(edge);
      // The arc must start at the side where the edge starts.
      const int first = shares[0].Across < 0.5 ? 0 : 1;
      // Only an edge that spans at least 94 percent of the width gets the arc, because this runs
      // from contact to contact and would be too long for a part.
      if (std::abs(shares[2].Across - shares[0].Across) > 1 - 2 * AtBorder)
        AddBorder(edge, ArcBetween(ball.Centre, ball.Point[first], ball.Point[1 - first]));
    }
  }

  const FaceMaps& _Faces;
  const TopTools_MapOfShape& _Kept;
  double _Reach;
  TopTools_DataMapOfShapeInteger _Surfaces;  // of faces that have new ones
  std::vector<Handle(Geom_Surface)> _New;
  std::vector<Following> _Rounds;
  TopTools_MapOfShape _IsRound, _Seen, _Guided;
  FollowingRounds _Result;
};

}  // namespace

FollowingRounds FollowWithRounds(const FaceMaps& iFaces, const std::vector<NewSurface>& iMoved, const TopTools_MapOfShape& iKept,
                                 double iReach) {
  return RoundFollower(iFaces, iMoved, iKept, iReach).Run(iMoved);
}

// The point on the level of another one that lies at a distance from two planes. None where these hardly turn.
static std::optional<gp_Vec> FindBetween(const std::optional<WallBorder> (&iPlanes)[2], double iDistance, const gp_Vec& iLevel,
                                         const gp_Vec& iPull) {
  constexpr double leastTurn = 0.1;
  const gp_Vec &first = iPlanes[0]->Normal, &second = iPlanes[1]->Normal;
  // This is the divisor of the solution below. It vanishes as the planes become parallel, when no
  // single point has the wanted distances.
  const double turn = (first ^ second) * iPull;
  if (std::abs(turn) < leastTurn) return {};
  const auto missing = [&](const WallBorder& iPlane) {
    return iDistance - (iLevel - gp_Vec(iPlane.Point.XYZ())) * iPlane.Normal;
  };
  // The added step is square to the pull and covers what is missing along each normal. With
  // normals along x and y, the pull along z, both planes through the origin and a distance of 2,
  // the origin moves to (2, 2, 0).
  return iLevel + ((second ^ iPull) * missing(*iPlanes[0]) - (first ^ iPull) * missing(*iPlanes[1])) / turn;
}

// The planes must have their draft already. A cone with the draft angle as its half angle and the
// pull as its axis touches both along straight lines; its place on the axis follows from the end
// at which the round keeps its width.
FollowingRounds LeanBetweenPlanes(const FaceMaps& iFaces, const TopoDS_Face& iRound, const DraftWay& iWay) {
  constexpr double rough = 0.1;  // edges run beside the line of contact where they end in a corner that real data miss
  const auto round = RoundFace::Find(iRound);
  if (!round || round->IsBall()) return {};
  const double radius = round->GetRadius();
  std::optional<WallBorder> planes[2];
  bool hasBall[2] = {};
  // Measures heights along the pull whether matter is added or taken away, so that low and high
  // below keep one meaning.
  const DraftWay upwards(gp_Dir(iWay.Pull), iWay.Angle, false);
  DraftWay::Span heights;  // of the edges at the planes
  VisitSmoothEdges(
      iFaces, iRound,
      [&](const TopoDS_Edge& iEdge, const TopoDS_Face& iNext) {
        if (const int side = SideOf(*round, iEdge); side >= 0 && IsPlane(BRep_Tool::Surface(iNext))) {
          planes[side] = BorderAt(iEdge, iNext, 0.5);
          const DraftWay::Span own = upwards.SpanOf(iEdge);
          heights = {std::min(heights.Low, own.Low), std::max(heights.High, own.High)};
        } else if (const int end = EndOf(*round, iEdge); end >= 0) {
          if (const auto next = RoundFace::Find(iNext); next && next->IsBall()) hasBall[end] = true;
        }
      },
      rough);
  for (const auto& plane : planes)
    if (!plane || std::abs(plane->Normal * iWay.Pull - iWay.Sine) > 1e-6) return {};
  // As wide as the ball where one stands. Else it keeps its width at the rim from which the planes lean, or where it is the
  // narrowest if it would close before its other end.
  const bool isRising = round->WayAt(0.5) * iWay.Pull > 0;
  // Over its height the radius of the cone changes by height times the tangent of the angle: 1.75
  // for a height of 20 at 5 degrees, so a radius of 1 would close.
  const bool closes = std::abs(radius) < (heights.High - heights.Low) * iWay.Sine / iWay.Cosine,
             isLow = closes ? radius > 0 : !iWay.IsAdding();
  // One ball decides alone. With two or none the wanted height decides, and as the round may run
  // either way along the pull, its end 1 is the low one just when it isn't rising.
  const int end = hasBall[0] != hasBall[1] ? hasBall[1] : isRising != isLow;
  gp_Vec centre = round->CentreAt(end);
  double distance = radius;  // from the planes
  if (!hasBall[end]) {
    const gp_Vec level = centre + iWay.Pull * ((isLow ? heights.Low : heights.High) - iWay.Pull * centre);
    // In a level section the round should have the given radius. The planes lean, so their
    // distance from the centre is then smaller by the cosine. If the planes hardly turn, the old
    // centre and the full distance stay.
    if (const auto atRim = FindBetween(planes, radius * iWay.Cosine, level, iWay.Pull)) {
      centre = *atRim;
      distance *= iWay.Cosine;
    }
  }
  // Along the pull the distance from each plane changes by the sine of the angle, so this far down
  // the axis it is 0. Both lines of contact start there.
  const gp_Vec apex = centre - iWay.Pull * (distance / iWay.Sine);
  FollowingRounds leaning;
  // The cone widens along its axis, so this has to point away from the apex, which lies above the
  // centre when the radius is negative.
  const gp_Dir along(radius > 0 ? iWay.Pull : -iWay.Pull);
  // The reference radius is that of the level section through the centre. With a radius of 2 and
  // no ball the cosines cancel and it is 2 again.
  leaning.Rounds.push_back(
      {iRound, new Geom_ConicalSurface(gp_Ax3(gp_Pnt(centre.XYZ()), along), iWay.Angle, std::abs(distance) / iWay.Cosine)});
  const gp_Vec contacts[2] = {centre - planes[0]->Normal * distance, centre - planes[1]->Normal * distance};
  VisitSmoothEdges(
      iFaces, iRound,
      [&](const TopoDS_Edge& iEdge, const TopoDS_Face&) {
        if (const int side = SideOf(*round, iEdge); side >= 0) {
          const TopoDS_Edge edge = TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD));
          const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), last = BRep_Tool::Pnt(TopExp::LastVertex(edge));
          gp_Vec way = (contacts[side] - apex).Normalized();
          // The line has to run in the sense of the forward edge, so that the parameter of its
          // first vertex is the lower one.
          if (way * gp_Vec(first, last) < 0) way.Reverse();
          const gp_Lin line(gp_Pnt(contacts[side].XYZ()), gp_Dir(way));
          leaning.Borders.push_back(
              {iEdge, {new Geom_Line(line), ElCLib::Parameter(line, first), ElCLib::Parameter(line, last)}});
        } else if (EndOf(*round, iEdge) == end && hasBall[end]) {
          const int start = (*round->SharesOf(iEdge))[0].Across < 0.5 ? 0 : 1;
          // Ball and cone touch along a level circle. Its centre lies off that of the ball by the
          // radius times the sine, as the normals of the planes rise by the sine.
          const EdgeGuide arc = ArcBetween(centre - iWay.Pull * (radius * iWay.Sine), contacts[start], contacts[1 - start]);
          if (!arc.Curve.IsNull()) leaning.Borders.push_back({iEdge, arc});
        }
      },
      rough);
  return leaning;
}

// In the edge's own sense.
static EdgeGuide AlongLine(const TopoDS_Edge& iEdge, const TopoDS_Edge& iLine) {
  double first, last;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iLine, first, last);
  const gp_Pnt from = BRep_Tool::Pnt(TopExp::FirstVertex(iEdge)), to = BRep_Tool::Pnt(TopExp::LastVertex(iEdge));
  if (gp_Vec(from, to) * gp_Vec(curve->Value(first), curve->Value(last)) > 0) return {curve, first, last};
  // Reversing a curve also turns its range, so the old last parameter becomes the first one: a
  // line over 0 to 5 is then used over -5 to 0.
  return {curve->Reversed(), curve->ReversedParameter(last), curve->ReversedParameter(first)};
}

// Finds the longest rim edge of the wall, hangs a strip from it, or from the line on the round
// above where the draft begins, and lays the wall's smooth sides along the rulings at the strip's
// ends. The result is empty if the rim is split up too much or the round gives no single line.
FollowingRounds HangFromRim(const FaceMaps& iFaces, const TopoDS_Face& iWall, const DraftWay& iWay, double iHeight,
                            bool iTouchesRounds) {
  constexpr double least = 0.3, more = 1.2, most = 0.2;  // the last one of the rim, which something may have cut at its ends
  TopoDS_Edge rim;
  TopoDS_Face above;
  std::vector<TopoDS_Edge> sides;  // at which the wall goes on smoothly
  double longest = 0, all = 0;
  for (const TopoDS_Edge& edge : EdgesIn(iWall))
    for (const TopoDS_Shape& next : iFaces.OfEdge.FindFromKey(edge)) {
      const auto border = next.IsSame(iWall) ? std::nullopt : BorderAt(edge, iWall, 0.5);
      if (!border) continue;
      const bool isSmooth = IsSmooth(edge, iWall, TopoDS::Face(next));
      // Edges from which the wall doesn't clearly run along the way are sides or feet. Only smooth
      // ones need a new curve here.
      if (border->Inward * iWay.Along < least) {
        if (isSmooth) sides.push_back(edge);
      } else if (isSmooth || !iTouchesRounds) {
        const double length = GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge));
        all += length;
        if (length <= longest) continue;
        longest = length;
        rim = edge;
        above = TopoDS::Face(next);
      }
    }
  // The longest edge must make up more than 80 percent of the rim: 9 of 10 will do, 7 of 10 won't.
  // Without any rim both sides are 0 and this returns too.
  if (longest <= (1 - most) * all) return {};
  TopoDS_Edge line = rim;
  TopoDS_Face carrier = iWall;  // of the line, which has it as a border
  if (iTouchesRounds) {
    // Cuts the face above where its slope equals the draft. A strip from that line continues the
    // round smoothly, while one from the old rim would meet it at an angle.
    const IsoclineCut cut = CutAtIsoclines(above, {above}, iWay.Pull, iWay.Angle);
    const TopTools_ListOfShape* const pieces = cut.Images.Seek(above);
    if (cut.Lines.size() != 1 || !pieces) return {};
    carrier.Nullify();
    for (const TopoDS_Shape& piece : *pieces)
      for (const TopoDS_Edge& edge : EdgesIn(piece))
        if (edge.IsSame(cut.Lines[0].Edge) && FindRise(TopoDS::Face(piece), iWay.Pull) < iWay.Sine) {
          carrier = TopoDS::Face(piece);
          line = edge;
        }
    if (carrier.IsNull()) return {};
  }
  // The height becomes a length along the slope, with a fifth to spare: a height of 10 at 5
  // degrees gives about 12.05.
  const DraftStrip hanging = HangStrip(iWay, line, carrier, more * iHeight / iWay.Cosine);
  FollowingRounds leaning;
  leaning.Rounds.push_back({iWall, hanging.Surface});
  leaning.Borders.push_back({rim, AlongLine(TopoDS::Edge(rim.Oriented(TopAbs_FORWARD)), line)});
  for (const TopoDS_Edge& side : sides) {
    const TopoDS_Edge edge = TopoDS::Edge(side.Oriented(TopAbs_FORWARD));
    const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), last = BRep_Tool::Pnt(TopExp::LastVertex(edge));
    const gp_Pnt ends[] = {BRep_Tool::Pnt(hanging.Ends[0]), BRep_Tool::Pnt(hanging.Ends[1])};
    const auto distanceTo = [&](const gp_Pnt& iEnd) { return std::min(first.Distance(iEnd), last.Distance(iEnd)); };
    // A side belongs to the end of the strip that is nearer to one of its vertices.
    const int end = distanceTo(ends[0]) < distanceTo(ends[1]) ? 0 : 1;
    gp_Vec way = hanging.Ruling[end];
    if (way * gp_Vec(first, last) < 0) way.Reverse();
    const gp_Lin ruling(ends[end], gp_Dir(way));
    // The old vertices are projected onto the ruling to get the range, so the guide is about as
    // long as the edge was.
    leaning.Borders.push_back({side, {new Geom_Line(ruling), ElCLib::Parameter(ruling, first), ElCLib::Parameter(ruling, last)}});
  }
  return leaning;
}
