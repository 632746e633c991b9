/*
 * Cuts edges off by flat strips, using the same run as rounding does, with a ChamferKind that
 * supplies what is special to chamfers. ChamferEdges first works out the second length of sizes
 * given by an angle, then starts the run and adds the edges without a usable size to those left.
 * In the run, Roll orders a chain's edges and lays its strip, and SizeAt and Between answer
 * questions about stations on strips. Where three strips meet, a ChamferCorner first cuts them by
 * a common plane in EndSurfaces, and later fills the triangle between them in Close, once their
 * end edges exist.
 */
#include "round/SolidChamferer.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <algorithm>
#include <cmath>

#include "round/ChainStrips.h"
#include "round/RoundingResult.h"
#include "round/SolidRounderRun.h"
#include "round/StripCells.h"

namespace {

class ChamferKind : public StripKind {
 public:
  ChamferKind(const RoundingView& iView, const std::vector<EdgeToChamfer>& iEdges)
      : _View(iView), _Solid(iView.Solid), _Chamfers(iEdges) {
    for (int k = 0; k < int(iEdges.size()); ++k) _ChamferOf.Bind(iEdges[k].Edge, k);
  }
  bool IsRolled() const override { return false; }
  bool Roll(StripChain& ioChain) const override;
  double SizeAt(const TipRef& iTip, const std::vector<TipRef>& iAll) const override;
  BallStation Between(const StripChain& iChain, const BallStation& iFrom, const BallStation& iTo, double iShare) const override;
  EndMakerPtr EndAtCorner(const StripCorner& iCorner, HoldUps&) const override;

 private:
  std::vector<ChamferEdge> ArrangeEdges(const StripChain& iChain) const;
  const EdgeToChamfer* FindChamfer(const TopoDS_Shape& iEdge) const;

  const RoundingView _View;
  const SharpSolid& _Solid;
  const std::vector<EdgeToChamfer> _Chamfers;
  TopTools_DataMapOfShapeInteger _ChamferOf;  // by edge of the solid given
};

// Edges change from round to round, so the size is looked up by the edges they come from. Null for
// one that wasn't given any: Roll skips it, and it gets the size of the others in its chain.
const EdgeToChamfer* ChamferKind::FindChamfer(const TopoDS_Shape& iEdge) const {
  if (!_View.Progress.Radii.IsBound(iEdge)) return nullptr;
  for (const TopoDS_Shape& origin : _View.Progress.OriginsOf(iEdge))
    if (const int* const chamfer = _ChamferOf.Seek(origin)) return &_Chamfers[*chamfer];
  return nullptr;
}

// In order, with the supports of one side first for all.
std::vector<ChamferEdge> ChamferKind::ArrangeEdges(const StripChain& iChain) const {
  std::vector<ChamferEdge> way;
  std::set<int> rest(iChain.Of.Edges.begin(), iChain.Of.Edges.end());
  // Vertices count from 1, so 0 stands for no start: a closed chain begins with its first edge as
  // that runs, an open one at its first tip.
  int edge = iChain.IsClosed ? iChain.Of.Edges[0] : iChain.Tips[0].Edge, vertex = iChain.IsClosed ? 0 : iChain.Tips[0].Vertex;
  gp_Vec normals[2];  // where the edge before ended
  while (edge >= 0) {
    rest.erase(edge);
    TopoDS_Vertex ends[2];
    TopExp::Vertices(_Solid.Net().GetEdge(edge), ends[0], ends[1]);
    const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(edge));
    ChamferEdge next{{_Solid.Net().BordersOf(edge)[0], _Solid.Net().BordersOf(edge)[1]},
                     vertex > 0 && _Solid.FindVertex(ends[0]) != vertex};
    const auto normalAt = [&](int iSide, bool iIsEnd) {
      // The end of a reversed edge is at its first parameter.
      const double param = iIsEnd != next.IsReversed ? curve.LastParameter() : curve.FirstParameter();
      return _Solid.Net()
          .Evaluate(_Solid.Net().GetBorder(next.Borders[iSide]).Face, _Solid.Net().ParamsOn(next.Borders[iSide], param))
          .Normal;
    };
    // Sides are matched by normals where two edges meet. If the last ones were (0,0,1) and
    // (1,0,0), their difference is (-1,0,1). A first border with normal (1,0,0) gives -1 and a
    // second one with (0,0,1) gives 1, so they are swapped.
    if (!way.empty() && normalAt(0, false) * (normals[0] - normals[1]) < normalAt(1, false) * (normals[0] - normals[1]))
      std::swap(next.Borders[0], next.Borders[1]);
    // Taken after the swap, so that the next edge is compared with the sides in their final order.
    for (int i = 0; i < 2; ++i) normals[i] = normalAt(i, true);
    way.push_back(next);
    vertex = _Solid.FindVertex(ends[next.IsReversed ? 0 : 1]);
    edge = -1;
    for (const int each : _Solid.EdgesAt(vertex))
      if (rest.contains(each)) edge = each;
  }
  // Edges that the walk didn't reach make the result empty, and Roll then finds no size and fails.
  return rest.empty() ? way : std::vector<ChamferEdge>();
}

// Edges of one chain must have been given one size, from the same side.
bool ChamferKind::Roll(StripChain& ioChain) const {
  std::vector<ChamferEdge> way = ArrangeEdges(ioChain);
  const EdgeToChamfer* chamfer = nullptr;
  int first = -1;
  for (const ChamferEdge& edge : way) {
    const EdgeToChamfer* const own = FindChamfer(_Solid.Net().GetEdge(_Solid.Net().GetBorder(edge.Borders[0]).Edge));
    if (!own) continue;
    // Stays -1 if no first face was given, so edges with and without one don't go together in a
    // chain.
    int side = -1;
    for (int i = 0; i < 2 && !own->First.IsNull(); ++i)
      for (const TopoDS_Shape& origin : _View.Progress.OriginsOf(_Solid.FaceOf(edge.Borders[i])))
        if (origin.IsSame(own->First)) side = i;
    // The face given isn't beside the edge, so it can't be told which length belongs where.
    if (!own->First.IsNull() && side < 0) return false;
    // With an angle the second lengths aren't compared: they follow from the turn between the
    // faces, which may differ from edge to edge.
    if (chamfer && (side != first || own->Size.Angle != chamfer->Size.Angle || own->Size.Lengths[0] != chamfer->Size.Lengths[0] ||
                    (own->Size.Angle == 0 && own->Size.Lengths[1] != chamfer->Size.Lengths[1])))
      return false;
    chamfer = own;
    first = side;
  }
  if (!chamfer) return false;
  // Puts the face that was given as the first at index 0 for the whole chain, not just for the
  // edges that name it.
  if (first == 1)
    for (ChamferEdge& edge : way) std::swap(edge.Borders[0], edge.Borders[1]);
  ioChain.Way = MakeChamferStrip(_Solid.Net(), way, chamfer->Size, ioChain.IsClosed);
  return !ioChain.Way.Patches.empty();
}

// Of two strips on one face: how far they go down beside it. Where three meet their sizes don't matter.
double ChamferKind::SizeAt(const TipRef& iTip, const std::vector<TipRef>& iAll) const {
  if (iAll.size() != 2) return 1;
  // The comparison gives 1 if the first of the two is this tip itself, and 0 otherwise, so it
  // picks the other one.
  const TipRef& mate = iAll[iAll[0].Chain == iTip.Chain && iAll[0].End == iTip.End];
  const BallStation &own = iTip.Chain->BallAt(iTip.End), &other = mate.Chain->BallAt(mate.End);
  for (int i = 0; i < 2; ++i)
    for (int j = 0; j < 2; ++j)
      if (own.On[i].Face == other.On[j].Face) return (own.Centre - own.Point[i]).Magnitude();
  return own.Radius;
}

BallStation ChamferKind::Between(const StripChain&, const BallStation& iFrom, const BallStation& iTo, double iShare) const {
  const double length = BallStep(iFrom, iTo);
  // What isn't set below, such as the radius, is that of the first station.
  BallStation middle = iFrom;
  middle.Centre = CentreBetween(iFrom, iTo, length, iShare);
  middle.Along = (iFrom.Along * (1 - iShare) + iTo.Along * iShare).Normalized();
  for (int i = 0; i < 2; ++i) {
    middle.On[i].Params = ParamsBetween(iFrom, iTo, i, length, iShare);
    // Evaluated on the face, as a point halfway between the two others would leave a curved one.
    middle.Point[i] = _Solid.Net().Evaluate(middle.On[i].Face, middle.On[i].Params).Point;
    // A share of 0.25 takes three quarters of the first station and one quarter of the second.
    middle.Speed[i] = iFrom.Speed[i] * (1 - iShare) + iTo.Speed[i] * iShare;
    middle.Way[i] = iFrom.Way[i] * (1 - iShare) + iTo.Way[i] * iShare;
    middle.Normal[i] = (middle.Centre - middle.Point[i]).Normalized();
  }
  return middle;
}

// Three strips end on the plane through the crossings of their tracks.
class ChamferCorner : public EndMaker {
 public:
  ChamferCorner(const SharpSolid& iSolid, const StripCorner& iCorner) : _Solid(iSolid), _Corner(iCorner) {}
  bool EndSurfaces(StripCluster&) override;
  bool Close(StripCluster& ioCluster) override;

 private:
  TopoDS_Face MakePlane(const std::vector<TopoDS_Edge>& iEdges) const;

  const SharpSolid& _Solid;
  const StripCorner _Corner;
};

// Takes the strips in pairs, finds where the tracks of each pair cross, and cuts all three by the
// plane through these points. Surfaces are cut only when the three crossings are known, as the
// plane needs them all.
bool ChamferCorner::EndSurfaces(StripCluster&) {
  const std::vector<TipRef>& strips = _Corner.Strips;
  const auto fail = [&] {
    for (const TipRef& strip : strips) strip.Refuse();
    return false;
  };
  // What is found for each strip, by its two walls: the patch where the track ends, how far along,
  // and the vertex there.
  struct End {
    int Patches[2] = {-1, -1};
    double Lengths[2];
    TopoDS_Vertex Corners[2];
  } ends[3];
  gp_Vec corners[3];
  for (int k = 0; k < 3; ++k) {
    // The pairs are 0 and 1, 1 and 2, 2 and 0, so each strip takes part in two crossings, one for
    // either wall.
    const int pair[2] = {k, (k + 1) % 3};
    const StripChain* const chains[2] = {strips[pair[0]].Chain, strips[pair[1]].Chain};
    StripSpot at[2];
    int walls[2];
    // A chain that comes back to the corner with its other end can't be cut against itself.
    if (chains[0] == chains[1] || !FindCrossing(_Solid, {strips[pair[0]], strips[pair[1]]}, _Corner.Vertex, at, walls))
      return fail();
    MitreSide sides[2] = {SideAt(*chains[0], at[0], walls[0]), SideAt(*chains[1], at[1], walls[1])};
    if (!CrossTracks(sides[0], sides[1], std::min(chains[0]->Radius, chains[1]->Radius))) return fail();
    const gp_Pnt2d place = sides[0].Patch->PlaceAt(walls[0], sides[0].Length);
    const gp_Pnt point = sides[0].Patch->Surface->Value(place.X(), place.Y());
    corners[k] = gp_Vec(point.XYZ());
    TopoDS_Vertex corner;
    // Both strips get this same vertex, so that their end edges join up in a ring later.
    BRep_Builder().MakeVertex(corner, point, 1e-7);
    for (int i = 0; i < 2; ++i) {
      End& end = ends[pair[i]];
      // Both crossings of a strip fell on one wall, which leaves the other without an end.
      if (end.Patches[walls[i]] >= 0) return fail();
      end.Patches[walls[i]] = at[i].Patch;
      end.Lengths[walls[i]] = sides[i].Length;
      end.Corners[walls[i]] = corner;
    }
  }
  // Zero if the three points are in a line or coincide: they don't give a plane then.
  const gp_Vec across = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
  if (!(across.Magnitude() > 0)) return fail();
  for (int k = 0; k < 3; ++k) {
    StripChain& chain = *strips[k].Chain;
    StripEnd& own = strips[k].Tip().End;
    const int patch = ends[k].Patches[0];
    // The cut is made in a single patch, so both tracks have to end in the same one.
    if (patch != ends[k].Patches[1]) return fail();
    own.Places = CutPatchByPlane(chain.Surfaces[patch], corners[0], across.Normalized(), ends[k].Lengths, chain.Radius);
    if (own.Places.empty()) return fail();
    for (int i = 0; i < 2; ++i) own.Corners[i] = ends[k].Corners[i];
    DropBeyond(chain, strips[k].End, patch);
    // Shorter than its corners it stays sharp, and the others end before it.
    const std::vector<StripEnd::Place>&from = chain.Tips[0].End.Places, &to = chain.Tips[1].End.Places;
    // Whether something remains between both ends on the track at 0 or at 1. The places may run
    // either way across, so the one nearer to that track is taken.
    const auto isLeft = [&](double iShare) {
      const auto lengthOf = [&](const std::vector<StripEnd::Place>& iPlaces) {
        return (std::abs(iPlaces.front().Across - iShare) < 0.5 ? iPlaces.front() : iPlaces.back()).Length;
      };
      return lengthOf(from) < lengthOf(to);
    };
    // With ends at lengths 2 and 5 on one track, but 3 and 2.5 on the other, the cuts overlap and
    // the strip is refused. It can't be told yet while one end has no places.
    if (chain.Way.Patches.size() > 1 || from.empty() || to.empty() || (isLeft(0) && isLeft(1))) continue;
    // Unlike the other failures this refuses one strip alone, as the remaining two may still find
    // an end without it.
    chain.IsRefused = true;
    return false;
  }
  return true;
}

// Gives a null face unless the edges form a ring of three.
TopoDS_Face ChamferCorner::MakePlane(const std::vector<TopoDS_Edge>& iEdges) const {
  gp_Vec corners[3];
  const std::vector<TopoDS_Edge> ring = ArrangeRing(iEdges);
  if (ring.size() != 3) return {};
  // The first vertex is taken with the orientation of the edge, so the corners come in the order
  // of the ring.
  for (int k = 0; k < 3; ++k) corners[k] = gp_Vec(BRep_Tool::Pnt(TopExp::FirstVertex(ring[k], true)).XYZ());
  const gp_Vec normal = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
  // Of a convex corner it looks to the vertex that is gone.
  const double sense = (_Solid.PointOf(_Corner.Vertex) - corners[0]) * normal * -_Corner.Strips[0].Chain->Of.Sign;
  return MakeFlatFace(corners[0], sense > 0 ? normal : normal.Reversed(), iEdges);
}

// Needs the end edges of the strips, which EndSurfaces doesn't make: it must come after they were
// built from the places and corners set there.
bool ChamferCorner::Close(StripCluster& ioCluster) {
  std::vector<TopoDS_Edge> edges;
  for (const TipRef& strip : _Corner.Strips) edges.push_back(strip.Tip().End.Edge);
  const TopoDS_Face face = MakePlane(edges);
  if (face.IsNull()) {
    for (const TipRef& strip : _Corner.Strips) strip.Refuse();
    return false;
  }
  AddCorner(_Solid, face, _Corner.Strips, ioCluster);
  return true;
}

EndMakerPtr ChamferKind::EndAtCorner(const StripCorner& iCorner, HoldUps&) const {
  return std::make_unique<ChamferCorner>(_Solid, iCorner);
}

}  // namespace

RoundedSolid ChamferEdges(const TopoDS_Shape& iSolid, const std::vector<EdgeToChamfer>& iEdges) {
  std::vector<EdgeToChamfer> edges;
  std::vector<TopoDS_Edge> left;
  const FaceNet net(iSolid, 1e-3);
  // Edges are taken by copy, as the second length is filled in here.
  for (EdgeToChamfer edge : iEdges) {
    const int index = net.FindEdge(edge.Edge);
    if (edge.Size.Angle != 0 && index >= 0 && net.KindOf(index) != 0) {
      // The triangle that is cut off; its third angle is what the faces turn by, less this one.
      const double third = std::abs(net.AngleAt(net.BordersOf(index)[0], 0.5)) - edge.Size.Angle;
      // With an angle as large as the turn or nearly so, the triangle doesn't close. The length of
      // 0 then sends the edge to those left.
      edge.Size.Lengths[1] = third > 1e-3 ? edge.Size.Lengths[0] * std::sin(edge.Size.Angle) / std::sin(third) : 0;
    }
    if (edge.Size.Lengths[1] > 0)
      edges.push_back(edge);
    else
      left.push_back(edge.Edge);
  }
  RoundedSolid result{iSolid, {}, {}};
  if (!edges.empty()) {
    RoundingTask task;
    // The run knows one size by edge, so it gets the larger length. The strip itself is made from
    // both.
    for (const EdgeToChamfer& edge : edges) task.Asked.push_back({edge.Edge, edge.Size.Largest()});
    SolidRounderRun run(iSolid, task, [&](const RoundingView& iView) { return std::make_unique<ChamferKind>(iView, edges); });
    run.Run();
    result = MakeResult(run.GetView());
  }
  // Edges that never entered the run are reported along with those it left sharp. If there were
  // none to cut, the result is the solid as given.
  result.Left.insert(result.Left.end(), left.begin(), left.end());
  return result;
}
