/*
 * Drafts walls of a solid and records what its faces become. The ways in, from a neutral shape or
 * from a reflect line, cut the walls, sort out which pieces must lean, and hand these to Draft,
 * which first tries to turn whole walls and then hangs strips with more and more help. Each step
 * replaces _Shape and carries _Images along with FollowImages, so faces must be looked up again
 * with PiecesOf after a step. JoinAcross stands apart from the body: it merges faces across given
 * edges on a copied patch, and gives back the input shape where that fails.
 */
#include "lean/DraftedBody.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Section.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepTools.hxx>
#include <BRepTools_History.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>
#include <numeric>
#include <utility>

#include "cut/AlignedSeams.h"
#include "cut/JoiningGuard.h"
#include "engine/EngineProgress.h"
#include "lean/DraftCells.h"
#include "lean/DraftStrip.h"
#include "lean/Isocline.h"
#include "lean/SolidDrafter.h"
#include "lean/WallsAboutPlane.h"
#include "lean/WedgeBlock.h"
#include "round/FaceNet.h"
#include "stream/ZorWatchedRun.h"

namespace {

// The result refers to the shape it was made from, so it must not outlive that. Orientation plays
// no part in the comparison.
auto IsSameAs(const TopoDS_Shape& iShape) {
  return [&iShape](const TopoDS_Shape& iOther) { return iOther.IsSame(iShape); };
}

// 1 for a wall that lies beyond the plane, seen along the pulling direction, -1 for one before it, and 0 for one on both sides.
int FindSideOf(const TopoDS_Face& iWall, const gp_Pln& iPlane, const gp_Dir& iPull) {
  int side = 0;
  bool isOnBoth = false;
  const gp_Vec up(iPlane.Axis().Direction());
  VisitBorders(iWall, [&](const WallBorder& iBorder) {
    // The height over the plane is multiplied by how the plane's normal agrees with the pull, so
    // it doesn't matter which way the plane faces: a height of -3 with an opposite normal gives 3,
    // which is beyond.
    const int here = gp_Vec(iPlane.Location(), iBorder.Point) * up * (up * gp_Vec(iPull)) > 0 ? 1 : -1;
    // Since side starts at 0 and each place is 1 or -1, the first place can't contradict anything.
    // A wall without any places keeps 0.
    isOnBoth = isOnBoth || here == -side;
    side = here;
  });
  return isOnBoth ? 0 : side;
}

}  // namespace

// Lines are gathered from all walls first and cut in one go, because a cut replaces _Shape, and
// the walls still to come would no longer be its faces.
void DraftedBody::CutAtNeutral(const std::vector<TopoDS_Face>& iWalls, const TopoDS_Shape& iNeutral) {
  std::vector<IsoclineCut::Line> lines;
  for (const TopoDS_Face& wall : iWalls) {
    // The section isn't computed at once, so that the approximation can be switched on before
    // Build.
    BRepAlgoAPI_Section section(wall, iNeutral, false);
    section.Approximation(true);
    section.Build(EngineProgress());
    if (!section.IsDone()) continue;
    TopoDS_Compound borders;
    BRep_Builder make;
    make.MakeCompound(borders);
    // The wall's own edges are gathered to measure against: a section line whose middle lies on
    // one of them would divide nothing and is left out.
    for (TopExp_Explorer border(wall, TopAbs_EDGE); border.More(); border.Next()) make.Add(borders, border.Current());
    for (TopExp_Explorer edge(section.Shape(), TopAbs_EDGE); edge.More(); edge.Next()) {
      const BRepAdaptor_Curve line(TopoDS::Edge(edge.Current()));
      const gp_Pnt middle = line.Value((line.FirstParameter() + line.LastParameter()) / 2);
      if (!LiesOnNeutral(middle, borders)) lines.push_back({TopoDS::Edge(edge.Current()), wall});
    }
  }
  const IsoclineCut cut = CutAlongLines(_Shape, lines);
  _Shape = cut.Shape;
  // Shape and images have to change together, as PiecesOf looks up the images in the shape.
  FollowImages(_Images, cut.Images);
}

// Gives 1 for a wall that goes on from the neutral along the pull, -1 for one that goes against
// it, and 0 where neither the wall nor a chain of neighbours reaches the neutral.
std::vector<int> DraftedBody::FindSides(const std::vector<TopoDS_Face>& iWalls, const TopoDS_Shape& iNeutral, const gp_Dir& iPull,
                                        double iAngle) {
  std::vector<int> sides(iWalls.size());
  for (std::size_t w = 0; w < iWalls.size(); ++w)
    VisitBorders(iWalls[w], [&](const WallBorder& iBorder) {
      // Inward leads from the border into the wall. Where that has a positive part along the pull,
      // the wall rises from the neutral and lies above it.
      const double way = iBorder.Inward * gp_Vec(iPull);
      // A border along which the wall runs nearly level, or which is steep itself, tells nothing
      // about the side. This cheap test also spares the distance measurement.
      if (std::abs(way) < std::sin(iAngle) || !LiesOnNeutral(iBorder.Point, iNeutral)) return;
      const int side = way > 0 ? 1 : -1;
      if (sides[w] == -side) throw DraftFailure{"a wall ends on the neutral on both sides", iWalls[w]};
      sides[w] = side;
    });
  // Walls that don't reach it lie where their neighbours do.
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  for (const TopoDS_Face& wall : iWalls) TopExp::MapShapesAndAncestors(wall, TopAbs_EDGE, TopAbs_FACE, owners);
  // Sides spread from wall to wall until a whole round changes nothing. The flag is cleared as it
  // is read, so only a change made in the round starts another.
  for (bool isChanged = true; std::exchange(isChanged, false);)
    for (std::size_t w = 0; w < iWalls.size(); ++w)
      for (TopExp_Explorer edge(iWalls[w], TopAbs_EDGE); edge.More() && sides[w] == 0; edge.Next())
        for (const TopoDS_Shape& next : owners.FindFromKey(edge.Current())) {
          // The map was filled from iWalls alone, so each owner is found there. The wall itself is
          // among the owners, too, but has side 0 and is passed over.
          const int side = sides[static_cast<std::size_t>(std::ranges::find_if(iWalls, IsSameAs(next)) - iWalls.begin())];
          if (side == 0) continue;
          sides[w] = side;
          isChanged = true;
        }
  return sides;
}

// Walls above the neutral are drafted first and those below afterwards, in two requests with
// opposite flags. Each wall needs a side, otherwise the draft stops before anything leans.
void DraftedBody::DraftFromNeutral(const std::vector<TopoDS_Face>& iWalls, const TopoDS_Shape& iNeutral, const gp_Dir& iPull,
                                   double iAngle) {
  CutAtNeutral(PiecesOf(iWalls), iNeutral);
  // The cut may have split walls, so the pieces are looked up a second time.
  const std::vector<TopoDS_Face> walls = PiecesOf(iWalls);
  std::vector<int> sides = FindSides(walls, iNeutral, iPull, iAngle);
  if (const std::optional<gp_Pln> plane = FindPlaneOf(iNeutral))  // it goes on, and walls lean about where they would meet it
    for (std::size_t w = 0; w < walls.size(); ++w)
      if (sides[w] == 0) sides[w] = FindSideOf(walls[w], *plane, iPull);
  std::vector<TopoDS_Face> above, below;
  for (std::size_t w = 0; w < walls.size(); ++w) {
    if (sides[w] == 0) throw DraftFailure{"a wall doesn't reach the neutral", walls[w]};
    (sides[w] > 0 ? above : below).push_back(walls[w]);
  }
  if (!above.empty()) {
    const TopTools_DataMapOfShapeListOfShape images = Draft({iPull, iAngle, false, above}, iNeutral);
    TopTools_MapOfShape others;
    // The first draft replaces faces next to its walls, which may be those below. So they are put
    // aside as a set, followed through the images, and gathered again from the new shape.
    for (const TopoDS_Face& wall : std::exchange(below, {})) others.Add(wall);
    others = ImagesOf(others, images);
    for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next())
      if (others.Contains(face.Current())) below.push_back(TopoDS::Face(face.Current()));
  }
  if (!below.empty()) Draft({iPull, iAngle, true, below}, iNeutral);
}

// Starts from the given walls and adds neighbours across smooth borders. The list grows while it
// is walked by index, so new walls pass the search on, and it ends because no face is added twice.
std::vector<TopoDS_Face> FindSmoothWalls(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls,
                                         const TopTools_MapOfShape& iExcepted, const gp_Dir& iPull, double iAngle) {
  const FaceNet net(iSolid, 1e-3);
  std::vector<TopoDS_Face> walls = iWalls;
  for (std::size_t w = 0; w < walls.size(); ++w) {
    const int face = net.FindFace(walls[w]);
    // A wall that the net doesn't know has the index -1 and therefore no borders to cross.
    for (const int border : face < 0 ? std::vector<int>() : net.GetFace(face).Borders) {
      if (!net.IsSmooth(border)) continue;
      const TopoDS_Face& next = net.GetFace(net.GetBorder(net.GetBorder(border).Mate).Face).Face;
      const auto at = BorderAt(net.GetEdge(net.GetBorder(border).Edge), walls[w], 0.5);
      // Only borders that run more or less along the pull are crossed. For an angle of 3 degrees
      // the limit is the sine of 8 degrees, 0.139; a larger part along the pull means that the
      // wall ends there at its top or bottom.
      if (!at || std::abs(at->Inward * gp_Vec(iPull)) > std::sin(iAngle + SteepestRim)) continue;
      // Excepted faces aren't added and so don't lead on to others behind them either.
      if (!iExcepted.Contains(next) && std::ranges::none_of(walls, IsSameAs(next))) walls.push_back(next);
    }
  }
  return walls;
}

void DraftedBody::DraftFromReflectLine(const std::vector<TopoDS_Face>& iFaces, const gp_Dir& iPull, double iAngle,
                                       const TopoDS_Shape& iParting) {
  if (!iParting.IsNull()) CutAtNeutral(PiecesOf(iFaces), iParting);
  // After this cut a piece lies on one side of the wanted angle, so the sum over its borders is
  // enough to tell whether it must lean.
  const IsoclineCut cut = CutAtIsoclines(_Shape, PiecesOf(iFaces), gp_Vec(iPull), iAngle);
  _Shape = cut.Shape;
  FollowImages(_Images, cut.Images);
  std::vector<TopoDS_Face> walls;
  for (const TopoDS_Face& piece : PiecesOf(iFaces)) {
    double rise = 0;  // over the angle, which a piece has at its reflect line alone
    // Places on the reflect line add about 0, and the others decide the sign. A negative sum means
    // that the normal rises less than the angle asks for.
    VisitBorders(piece, [&](const WallBorder& iBorder) { rise += iBorder.Normal * gp_Vec(iPull) - std::sin(iAngle); });
    if (rise < 0) walls.push_back(piece);
  }
  if (!iParting.IsNull()) {
    const std::vector<int> sides = FindSides(walls, iParting, iPull, iAngle);
    std::size_t next = 0;
    // The sides are in the order of the walls, and the counter goes along as they are tested.
    // Pieces below the parting, or without a side, are dropped.
    std::erase_if(walls, [&](const TopoDS_Face&) { return sides[next++] < 1; });
  }
  if (walls.empty()) throw DraftFailure{"all faces lean enough", iFaces.front()};
  DraftRequest request{iPull, iAngle, true, walls};
  request.Parting = iParting;
  // There is no neutral here, so Draft leaves out the attempts that need one as well as its test
  // of soundness.
  Draft(request, {});
}

// Gives the present faces for faces of an earlier state. A face without recorded images stands for
// itself, and whatever is no longer in _Shape is left out.
std::vector<TopoDS_Face> DraftedBody::PiecesOf(const std::vector<TopoDS_Face>& iFaces) const {
  TopTools_IndexedMapOfShape all;
  TopExp::MapShapes(_Shape, TopAbs_FACE, all);
  std::vector<TopoDS_Face> pieces;
  const auto add = [&](const TopoDS_Shape& iFace) {
    // The face is taken from the map and not from the argument, so that it has the orientation it
    // has in the solid.
    if (const int index = all.FindIndex(iFace)) pieces.push_back(TopoDS::Face(all(index)));
  };
  for (const TopoDS_Face& face : iFaces) {
    if (!_Images.IsBound(face)) add(face);
    if (!_Images.IsBound(face)) continue;
    for (const TopoDS_Shape& image : _Images.Find(face)) add(image);
  }
  return pieces;
}

// Quicker than strips, and where these find nothing to end on.
std::optional<TopTools_DataMapOfShapeListOfShape> DraftedBody::TurnWalls(const DraftRequest& iRequest,
                                                                         const TopoDS_Shape& iNeutral) {
  const std::optional<gp_Pln> plane = FindPlaneOf(iNeutral);
  if (!plane) return {};
  const DraftWay way(iRequest.Pull, iRequest.Angle, iRequest.IsAdding);
  const Resurfaced turned = TurnAboutPlane(_Shape, iRequest.Walls, *plane, way);
  // Nothing has been changed up to here, so after an empty result Draft can go on with strips from
  // the same shape.
  if (turned.Shape.IsNull() || !_IsSound(turned.Shape)) return {};
  _Shape = turned.Shape;
  FollowImages(_Images, turned.Images);
  // Flat ends that this step touched are replaced by their images, and the others stay. The
  // exchange empties the list first, so that it can be filled again while the old one is read.
  for (const TopoDS_Shape& end : std::exchange(_FlatEnds, {}))
    if (const TopTools_ListOfShape* const images = turned.Images.Seek(end))
      for (const TopoDS_Shape& image : *images) _FlatEnds.Append(image);
    else
      _FlatEnds.Append(end);
  return turned.Images;
}

// Tries one way after the other until a shape comes out, and only then changes the body. The
// request is a copy, because the attempts write their settings into it.
TopTools_DataMapOfShapeListOfShape DraftedBody::Draft(DraftRequest iRequest, const TopoDS_Shape& iNeutral) {
  if (const auto images = TurnWalls(iRequest, iNeutral)) return *images;
  DraftedSolid drafted;
  iRequest.BeforeTip = _BeforeTip;
  // One attempt. Joining comes before following, since it replaces faces and renews the images
  // that FollowPieces then reads.
  const auto isDrafted = [&] {
    drafted = DraftSolid(_Shape, iRequest);
    if (drafted.Shape.IsNull()) return false;
    JoinPieces(drafted);
    const bool isWhole = FollowPieces(drafted);
    if (isWhole && (iNeutral.IsNull() || _IsSound(drafted.Shape))) return true;
    // A null shape is the sign of failure for the attempts below and for the final test, so a
    // shape that was made but not accepted has to go.
    drafted.Shape.Nullify();
    drafted.Reason = isWhole ? "something beside the walls would be lost" : "something is left between the walls and the strips";
    return false;
  };
  // Where nothing lies that the strips could end on, the faces at the far end of the walls grow.
  const auto isDraftedWithWide = [&](bool iAtAllBorders) {
    // The wide faces stay in the request only for attempts after this one. Without any there is
    // nothing new to try, and the reason of the attempt before remains.
    iRequest.Closing = WidenNeighbours(iRequest, iAtAllBorders);
    return !iRequest.Closing.empty() && isDrafted();
  };
  // Strips that hang from the neutral alone keep the wall one face; where it has no border there they hang from any.
  const auto hangsFromNeutral = [&] {
    if (iNeutral.IsNull()) return false;
    iRequest.Neutral = iNeutral;
    const bool isDone = isDrafted();
    // The next attempt is to hang strips from any border, which it does only without a neutral in
    // the request.
    if (!isDone) iRequest.Neutral.Nullify();
    return isDone;
  };
  if (!hangsFromNeutral() && !isDrafted() && !isDraftedWithWide(false) && !iNeutral.IsNull()) {
    // WidenNeighbours reads the neutral from the request to leave out borders that lie on it, so
    // it must be set again before the last attempt.
    iRequest.Neutral = iNeutral;
    isDraftedWithWide(true);  // holes and notches of the walls go on into what comes
  }
  if (drafted.Shape.IsNull()) throw DraftFailure{drafted.Reason, drafted.Blamed};
  _Shape = drafted.Shape;
  _Twists += drafted.Twists;
  FollowImages(_Images, drafted.Images);
  TopTools_MapOfShape ends;
  // The exchange puts in the new flat ends and hands out the old ones, which are then followed
  // through this step's images. Old ones without images are dropped.
  for (const TopoDS_Shape& end : std::exchange(_FlatEnds, drafted.FlatEnds)) {
    if (!drafted.Images.IsBound(end)) continue;
    for (const TopoDS_Shape& image : drafted.Images.Find(end)) _FlatEnds.Append(image);
  }
  // An old end and a new one may have become the same face, so each is kept once.
  for (const TopoDS_Shape& end : std::exchange(_FlatEnds, {}))
    if (ends.Add(end)) _FlatEnds.Append(end);
  return drafted.Images;
}

namespace {

// The surface of the face, beyond its borders by a length. None where it doesn't go on as it is.
TopoDS_Shape Widen(const TopoDS_Face& iFace, double iLength) {
  // The adaptor is bounded by the face's own limits, from which the widening starts.
  const BRepAdaptor_Surface face(iFace, true);
  const double from = face.FirstUParameter(), to = face.LastUParameter();
  double low = face.FirstVParameter() - iLength, high = face.LastVParameter() + iLength;
  switch (face.GetType()) {
    case GeomAbs_Plane:
      return BRepBuilderAPI_MakeFace(face.Plane(), from - iLength, to + iLength, low, high);
    // Only the height grows. The turn about the axis stays as it is, as adding a length to an
    // angle would mean nothing.
    case GeomAbs_Cylinder:
      return BRepBuilderAPI_MakeFace(face.Cylinder(), from, to, low, high);
    case GeomAbs_Cone: {
      const gp_Cone cone = face.Cone();
      // The apex is where the radius comes to 0: with a radius of 10 and 30 degrees, that is at
      // -10 / 0.5 = -20. The face may come near to it from its own side but must not pass over to
      // the other half.
      const double apex = -cone.RefRadius() / std::sin(cone.SemiAngle()), beside = 1e-3 * iLength;
      if (face.FirstVParameter() > apex)
        low = std::max(low, apex + beside);
      else
        high = std::min(high, apex - beside);
      return BRepBuilderAPI_MakeFace(cone, from, to, low, high);
    }
    default:
      // Other kinds have no simple continuation, and the caller passes over the null shape.
      return {};
  }
}

}  // namespace

std::vector<TopoDS_Shape> DraftedBody::WidenNeighbours(const DraftRequest& iRequest, bool iAtAllBorders) const {
  const DraftWay way(iRequest.Pull, iRequest.Angle, iRequest.IsAdding);
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  // Takes in the levels of all edges of the walls. From this height comes the reach: 100 at 3
  // degrees gives 100 * (2 * 0.052 + 0.1), or about 20.5.
  DraftWay::Span height;
  for (const TopoDS_Face& wall : iRequest.Walls)
    for (TopExp_Explorer edge(wall, TopAbs_EDGE); edge.More(); edge.Next()) {
      const DraftWay::Span own = way.SpanOf(TopoDS::Edge(edge.Current()));
      height = {std::min(height.Low, own.Low), std::max(height.High, own.High)};
    }
  // No further than the walls move: beyond that, the wide faces would cut more than they close.
  const double reach = (height.High - height.Low) * (2 * std::tan(iRequest.Angle) + 0.1);
  std::vector<TopoDS_Shape> wide;
  TopTools_MapOfShape known;
  for (const TopoDS_Face& wall : iRequest.Walls)
    for (TopExp_Explorer edge(wall, TopAbs_EDGE); edge.More(); edge.Next()) {
      const auto border = BorderAt(TopoDS::Edge(edge.Current()), wall, 0.5);
      // Without iAtAllBorders only the far end counts, where the wall ends in the direction of the
      // rulings. There Inward points against Along, by more than the sine of 5 degrees.
      if (!border || (!iAtAllBorders && border->Inward * way.Along > -std::sin(SteepestRim))) continue;
      if (iAtAllBorders && LiesOnNeutral(border->Point, iRequest.Neutral)) continue;
      for (const TopoDS_Shape& next : owners.FindFromKey(edge.Current())) {
        const TopoDS_Face& face = TopoDS::Face(next);
        // Walls themselves aren't widened, as they are about to move. Add is false for a face
        // already seen, so a neighbour along several edges is widened once.
        if (std::ranges::any_of(iRequest.Walls, IsSameAs(face)) || !known.Add(face)) continue;
        if (const TopoDS_Shape each = Widen(face, reach); !each.IsNull()) wide.push_back(each);
      }
    }
  return wide;
}

// Wide neighbours may have cut faces, and what has come on them becomes one face with that from which it goes on.
void DraftedBody::JoinPieces(DraftedSolid& ioDrafted) {
  // Known are the faces and edges that come from the input. What is not among them was newly made,
  // for example by the wide neighbours.
  TopTools_MapOfShape known, leaning;
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(ioDrafted.Images); old.More(); old.Next())
    for (const TopoDS_Shape& image : old.Value()) known.Add(image);
  for (const TopoDS_Shape& end : ioDrafted.FlatEnds) known.Remove(end);  // it goes on beyond a parting
  for (const TopoDS_Shape& face : ioDrafted.Leaning) leaning.Add(face);
  const auto isNewAndRound = [&](const TopoDS_Shape& iFace) {
    return !known.Contains(iFace) && BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() != GeomAbs_Plane;
  };
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(ioDrafted.Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  // Kept holds what the joining must leave alone, and ends the vertices of edges that may vanish.
  // A vertex away from those stays, so that no other edges are merged there.
  TopTools_MapOfShape kept, ends;  // of the edges that may go
  for (int k = 1; k <= owners.Extent(); ++k) {
    const TopoDS_Shape& edge = owners.FindKey(k);
    const auto isKnown = [&](const TopoDS_Shape& iFace) { return known.Contains(iFace); };
    const auto isLeaning = [&](const TopoDS_Shape& iFace) { return leaning.Contains(iFace); };
    // Halves of round faces stay halves.
    if (std::ranges::all_of(owners(k), isLeaning) || std::ranges::all_of(owners(k), isNewAndRound) ||
        (known.Contains(edge) && std::ranges::all_of(owners(k), isKnown)))
      kept.Add(edge);
    else
      for (TopoDS_Iterator end(edge); end.More(); end.Next()) ends.Add(end.Value());
  }
  // When each edge is kept there is nothing to join, and the shape remains as it is.
  if (kept.Extent() == owners.Extent()) return;
  for (TopExp_Explorer vertex(ioDrafted.Shape, TopAbs_VERTEX); vertex.More(); vertex.Next())
    if (!ends.Contains(vertex.Current())) kept.Add(vertex.Current());
  KeepApartWhereSeamsDiffer(ioDrafted.Shape, kept);
  for (const bool joinsEdges : {true, false}) {  // the first may fail where curves of cut edges differ
    ShapeUpgrade_UnifySameDomain join(ioDrafted.Shape, joinsEdges, true, false);
    join.KeepShapes(kept);
    try {
      const JoiningGuard guard(ioDrafted.Shape);
      join.Build();
    } catch (const Standard_Failure&) {
      continue;
    }
    // A result that isn't valid counts like an exception: the next setting is tried, and if that
    // fails as well the pieces stay apart for FollowPieces.
    if (!BRepCheck_Analyzer(join.Shape()).IsValid()) continue;
    ioDrafted.Shape = join.Shape();
    const Handle(BRepTools_History) history = join.History();
    // Brings a list up to the joined shape: removed shapes leave it, changed ones give way to what
    // they became, and the rest stay.
    const auto follow = [&](TopTools_ListOfShape& ioShapes) {
      for (const TopoDS_Shape& shape : std::exchange(ioShapes, {})) {
        if (history->IsRemoved(shape)) continue;
        const TopTools_ListOfShape& next = history->Modified(shape);
        if (next.IsEmpty()) ioShapes.Append(shape);
        for (const TopoDS_Shape& each : next) ioShapes.Append(each);
      }
    };
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(ioDrafted.Images); old.More(); old.Next()) follow(old.ChangeValue());
    follow(ioDrafted.FlatEnds);
    return;
  }
}

// What could not be joined stands as a part of the face from which it goes on. False when a face comes from nothing.
bool DraftedBody::FollowPieces(DraftedSolid& ioDrafted) {
  // Leads back from a face of the new shape to the face it came from, which is the images read the
  // other way round.
  TopTools_DataMapOfShapeShape origins;  // of faces
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(ioDrafted.Images); old.More(); old.Next())
    for (const TopoDS_Shape& image : old.Value())
      if (image.ShapeType() == TopAbs_FACE) origins.Bind(image, old.Key());
  // Two faces go on into each other when their normals agree at the middle of the edge and their
  // surfaces are of one kind. A missing normal on either side says no.
  const auto goesOn = [&](const TopoDS_Shape& iEdge, const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond) {
    const TopoDS_Face &first = TopoDS::Face(iFirst), &second = TopoDS::Face(iSecond);
    const auto one = BorderAt(TopoDS::Edge(iEdge), first, 0.5), other = BorderAt(TopoDS::Edge(iEdge), second, 0.5);
    return one && other && one->Normal.Angle(other->Normal) < SmoothAngle &&
           BRepAdaptor_Surface(first, false).GetType() == BRepAdaptor_Surface(second, false).GetType();
  };
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(ioDrafted.Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  for (int k = 1; k <= owners.Extent(); ++k) {
    if (owners(k).Extent() != 2) continue;
    // The edge is tried in both directions, as either of its faces may be the one without an
    // origin.
    for (const auto& [part, whole] : {std::pair(owners(k).First(), owners(k).Last()), {owners(k).Last(), owners(k).First()}}) {
      if (origins.IsBound(part) || !origins.IsBound(whole) || !goesOn(owners.FindKey(k), part, whole)) continue;
      const TopoDS_Shape origin = origins.Find(whole);
      ioDrafted.Images.ChangeFind(origin).Append(part);
      // The part has an origin from now on, so it can pass it on across edges that come later in
      // this loop.
      origins.Bind(part, origin);
    }
  }
  for (TopExp_Explorer face(ioDrafted.Shape, TopAbs_FACE); face.More(); face.Next())
    if (!origins.IsBound(face.Current())) return false;
  return true;
}

// Joins two steps into one: if A has become B, and B now becomes C and D, then A leads to C and D.
// An image that the step doesn't mention stays, and one with an empty list vanishes.
void FollowImages(TopTools_DataMapOfShapeListOfShape& ioImages, const TopTools_DataMapOfShapeListOfShape& iStep) {
  TopTools_MapOfShape passed;
  for (TopTools_DataMapOfShapeListOfShape::Iterator known(ioImages); known.More(); known.Next()) {
    TopTools_ListOfShape images;
    TopTools_MapOfShape once;  // cells may have been joined
    for (const TopoDS_Shape& image : known.Value()) {
      passed.Add(image);
      if (!iStep.IsBound(image)) {
        if (once.Add(image)) images.Append(image);
        continue;
      }
      for (const TopoDS_Shape& next : iStep.Find(image))
        if (once.Add(next)) images.Append(next);
    }
    known.ChangeValue() = images;
  }
  // Shapes that change for the first time get an entry of their own. Those that were images of
  // something, such as B, don't, as they are already followed from their origin.
  for (TopTools_DataMapOfShapeListOfShape::Iterator step(iStep); step.More(); step.Next())
    if (!passed.Contains(step.Key()) && !ioImages.IsBound(step.Key())) ioImages.Bind(step.Key(), step.Value());
}

namespace {

// How far a round face goes about its axis, from a direction across that.
struct TurnSpan {
  // Both in radians. Start is measured in the frame given to FindTurn, so that spans of several
  // faces can be compared.
  double Start, Length;
};
TurnSpan FindTurn(const TopoDS_Shape& iFace, const gp_Ax3& iFrame) {
  const TopoDS_Face& face = TopoDS::Face(iFace);
  const BRepAdaptor_Surface surface(face, false);
  double low = 0, high = 0, bottom = 0, top = 0;
  BRepTools::UVBounds(face, low, high, bottom, top);
  const auto angleAt = [&](double iAngle) {
    const gp_Vec out(iFrame.Location(), surface.Value(iAngle, bottom));
    return std::atan2(out * gp_Vec(iFrame.YDirection()), out * gp_Vec(iFrame.XDirection()));
  };
  // The face's own angle may run against the frame. A step of 0.1 shows which way it goes, and the
  // remainder takes out the jump at half a turn. When it runs backwards, the span starts at its
  // high end.
  const bool isSameWay = std::remainder(angleAt(low + 0.1) - angleAt(low), 2 * M_PI) > 0;
  return {angleAt(isSameWay ? low : high), high - low};
}

// Whether cylinders about one axis leave a gap there, over their whole height.
bool LeaveGap(const std::vector<TopoDS_Shape>& iFaces) {
  constexpr double least = 1e-3, turn = 2 * M_PI;
  const gp_Ax3 frame = BRepAdaptor_Surface(TopoDS::Face(iFaces.front()), false).Cylinder().Position();
  std::vector<TurnSpan> spans;
  for (const TopoDS_Shape& face : iFaces) spans.push_back(FindTurn(face, frame));
  return std::ranges::any_of(spans, [&](const TurnSpan& iSpan) {
    // A gap must begin right behind the end of some span, so only those places are tested. Halves
    // from 0 to pi and from pi to 2 pi cover each other's ends and leave none.
    const double behind = iSpan.Start + iSpan.Length + least;
    return std::ranges::none_of(spans, [&](const TurnSpan& iOther) {
      // Adding two turns keeps the argument positive, as fmod would keep a negative sign. Half of
      // the least width closes tiny slits between spans, yet leaves a span's own end uncovered by
      // itself.
      return std::fmod(behind - iOther.Start + 2 * turn, turn) < iOther.Length + least / 2;
    });
  });
}

// Those across which faces can be joined. No edge may lie within a face that others make, which the engine can't do: such edges
// go, too. Cylinders stay apart where they would become closed.
TopTools_MapOfShape FindEdgesToJoin(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges) {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, owners);
  TopExp::MapShapes(iShape, TopAbs_FACE, faces);
  // Indexed maps count from 1, so entry 0 is there only to keep the numbers equal; the same holds
  // for pieces.
  std::vector<int> wholes(faces.Extent() + 1);  // for each face the one that it becomes a part of
  std::iota(wholes.begin(), wholes.end(), 0);
  std::vector<std::vector<TopoDS_Shape>> pieces(1);  // of each of those
  for (int face = 1; face <= faces.Extent(); ++face) pieces.push_back({faces(face)});
  const auto wholeOf = [&](const TopoDS_Shape& iFace) -> int& { return wholes[faces.FindIndex(iFace)]; };
  const auto kindOf = [](const TopoDS_Shape& iFace) { return BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType(); };
  TopTools_MapOfShape all = iEdges;
  for (int k = 1; k <= owners.Extent(); ++k) {
    if (owners(k).Extent() != 2 || !iEdges.Contains(owners.FindKey(k))) continue;
    const GeomAbs_SurfaceType kind = kindOf(owners(k).First());
    const int whole = wholeOf(owners(k).First()), other = wholeOf(owners(k).Last());
    if (whole == other || kind != kindOf(owners(k).Last()) || (kind != GeomAbs_Plane && kind != GeomAbs_Cylinder)) continue;
    std::vector<TopoDS_Shape> together = pieces[whole];
    together.insert(together.end(), pieces[other].begin(), pieces[other].end());
    // The test is made with the pieces of both sides together, before they are merged. When they
    // would close the cylinder, this edge stays and the two groups remain apart.
    if (kind == GeomAbs_Cylinder && !LeaveGap(together)) {
      all.Remove(owners.FindKey(k));
      continue;
    }
    // All pieces of the other group get the new number, so its own list is no longer reached from
    // any face.
    for (const TopoDS_Shape& piece : pieces[other]) wholeOf(piece) = whole;
    pieces[whole] = together;
  }
  // Now edges that nobody asked for are added where both faces belong to one group. If A joins B
  // and B joins C, an edge between A and C would otherwise be left inside the joined face.
  for (int k = 1; k <= owners.Extent(); ++k)
    if (owners(k).Extent() == 2 && !owners(k).First().IsSame(owners(k).Last()) &&
        wholeOf(owners(k).First()) == wholeOf(owners(k).Last()))
      all.Add(owners.FindKey(k));
  return all;
}

// The same face on a surface of its own, with other curves on it. The class that joins faces moves those on round ones by whole
// turns, also of edges that others have, too.
TopoDS_Face OnOwnSurface(const TopoDS_Face& iFace) {
  const BRep_Builder make;
  TopLoc_Location place;
  // The copy is what keeps the two apart: curves on a face are stored with the edge under the
  // surface they belong to, so a new surface gets curves of its own.
  const Handle(Geom_Surface) old = BRep_Tool::Surface(iFace, place), own = Handle(Geom_Surface)::DownCast(old->Copy());
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(iFace, TopAbs_EDGE, edges);
  for (int k = 1; k <= edges.Extent(); ++k) {
    // The edge is taken forward, so that on a seam the first curve is the forward one and the
    // reversed edge gives the second.
    const TopoDS_Edge edge = TopoDS::Edge(edges(k).Oriented(TopAbs_FORWARD));
    const auto copyCurve = [&](const TopoDS_Edge& iEdge) {
      double first = 0, last = 0;
      return Handle(Geom2d_Curve)::DownCast(BRep_Tool::CurveOnSurface(iEdge, old, place, first, last)->Copy());
    };
    const double tolerance = BRep_Tool::Tolerance(edge);
    if (BRep_Tool::IsClosed(edge, old, place))
      make.UpdateEdge(edge, copyCurve(edge), copyCurve(TopoDS::Edge(edge.Reversed())), own, place, tolerance);
    else
      make.UpdateEdge(edge, copyCurve(edge), own, place, tolerance);
  }
  // The empty copy keeps orientation and place without the wires. The same wires are then added,
  // so the edges remain shared with the neighbouring faces.
  TopoDS_Face face = TopoDS::Face(iFace.EmptyCopied());
  make.UpdateFace(face, own, place, BRep_Tool::Tolerance(iFace));
  for (TopoDS_Iterator wire(iFace); wire.More(); wire.Next()) make.Add(face, wire.Value());
  return face;
}

// What is joined lies on the plane of one piece, which the borders of others may miss a little.
void CoverGaps(const TopoDS_Face& ioFace) {
  const BRepAdaptor_Surface surface(ioFace, false);
  if (surface.GetType() != GeomAbs_Plane) return;
  constexpr double more = 1.2;
  const BRep_Builder make;
  VisitEdges(ioFace, [&](const TopoDS_Edge& iEdge) {
    double gap = 0;
    for (const gp_Pnt& point : PointsOn(iEdge)) gap = std::max(gap, surface.Plane().Distance(point));
    // The tolerance is raised to cover the greatest distance, with a fifth to spare: 0.001 becomes
    // 0.0012. The vertices follow, since they must not be stricter than their edges.
    make.UpdateEdge(iEdge, more * gap);
    for (TopoDS_Iterator end(iEdge); end.More(); end.Next()) make.UpdateVertex(TopoDS::Vertex(end.Value()), more * gap);
  });
}

// The shape as it is when the engine can't do it.
JoinedPieces JoinAtOnce(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iBetween) {
  // The caller knows a failure by getting the very same shape back, with no images.
  const JoinedPieces failed{iShape, {}};
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, owners);
  // The class changes the edges of its input. So the faces get copies of those round what is joined.
  TopTools_MapOfShape ends, joined, patch;
  TopTools_IndexedMapOfShape renewed;
  for (TopTools_MapOfShape::Iterator edge(iBetween); edge.More(); edge.Next()) {
    for (TopoDS_Iterator end(edge.Value()); end.More(); end.Next()) ends.Add(end.Value());
    if (const TopTools_ListOfShape* const faces = owners.Seek(edge.Value()))
      for (const TopoDS_Shape& face : *faces)
        if (joined.Add(face)) TopExp::MapShapes(face, TopAbs_EDGE, renewed);
  }
  // Edges that only touch the ends of vanishing edges are renewed as well, because they may be
  // merged or cut short when those vertices go.
  for (int k = 1; k <= owners.Extent(); ++k)
    for (TopoDS_Iterator end(owners.FindKey(k)); end.More(); end.Next())
      if (ends.Contains(end.Value())) renewed.Add(owners.FindKey(k));
  const BRep_Builder make;
  BRepTools_ReShape copies;
  for (int k = 1; k <= renewed.Extent(); ++k) {
    const TopoDS_Shape edge = renewed(k).Oriented(TopAbs_FORWARD);
    TopoDS_Shape copy = edge.EmptyCopied();
    // The copied edge keeps the original vertices, so it still meets the edges that weren't
    // copied.
    for (TopoDS_Iterator end(edge); end.More(); end.Next()) make.Add(copy, end.Value());
    copies.Replace(edge, copy);
    // Each face at a renewed edge joins the patch. So a copied edge has no face outside, and the
    // edges on the patch's border are still the originals.
    for (const TopoDS_Shape& face : owners.FindFromKey(edge)) patch.Add(face);
  }
  TopoDS_Shell skin;
  make.MakeShell(skin);
  for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next())
    if (patch.Contains(face.Current())) {
      TopoDS_Shape copy = copies.Apply(face.Current());
      if (BRepAdaptor_Surface(TopoDS::Face(copy), false).GetType() != GeomAbs_Plane) {
        copy = OnOwnSurface(TopoDS::Face(copy));
        copies.Replace(face.Current(), copy);
      }
      make.Add(skin, copy);
    }

  // All edges but the vanishing ones are kept, by their copies, as those are what the shell
  // contains. Vertices were not copied and are named directly.
  TopTools_MapOfShape kept;
  for (TopTools_MapOfShape::Iterator face(patch); face.More(); face.Next()) {
    for (TopExp_Explorer edge(face.Value(), TopAbs_EDGE); edge.More(); edge.Next())
      if (!iBetween.Contains(edge.Current())) kept.Add(copies.Value(edge.Current()));
    for (TopExp_Explorer vertex(face.Value(), TopAbs_VERTEX); vertex.More(); vertex.Next())
      if (!ends.Contains(vertex.Current())) kept.Add(vertex.Current());
  }
  KeepApartWhereSeamsDiffer(skin, kept);
  ShapeUpgrade_UnifySameDomain join;
  constexpr double alike = 1e-5, near = 1e-4;  // planes of real data differ a little
  bool isJoined = false;
  for (const bool joinsEdges : {true, false}) {  // the first may fail where curves of cut edges differ
    if (isJoined) break;
    join.Initialize(skin, joinsEdges, true, false);
    join.SetAngularTolerance(alike);
    join.SetLinearTolerance(near);
    join.KeepShapes(kept);
    try {
      const JoiningGuard guard(skin);
      join.Build();
      // Reached only when Build has not thrown, and the next round of the loop then stops.
      isJoined = true;
    } catch (const Standard_Failure&) {
    }
  }
  if (!isJoined) return failed;
  const Handle(BRepTools_History) history = join.History();
  // Where it has changed the ends of edges that go on from the border those come back.
  BRepTools_ReShape back;
  for (int k = 1; k <= owners.Extent(); ++k) {
    const auto isInPatch = [&](const TopoDS_Shape& iFace) { return patch.Contains(iFace); };
    // Only edges with faces on both sides of the patch's border go on. The faces outside still
    // refer to the original edge, and the solid closes only if the patch has that same one.
    if (std::ranges::all_of(owners(k), isInPatch) || std::ranges::none_of(owners(k), isInPatch)) continue;
    const TopoDS_Shape edge = owners.FindKey(k).Oriented(TopAbs_FORWARD);
    for (const TopoDS_Shape& image : history->Modified(edge)) {
      const TopoDS_Shape changed = image.Oriented(TopAbs_FORWARD);
      if (changed.IsSame(edge)) continue;
      back.Replace(changed, edge);
      // Both edges are taken forward, so their vertices come in the same order and can be matched
      // in pairs.
      for (TopoDS_Iterator old(edge), now(changed); old.More() && now.More(); old.Next(), now.Next())
        if (!now.Value().IsSame(old.Value())) back.Replace(now.Value(), old.Value());
    }
  }
  const TopoDS_Shape whole = back.Apply(join.Shape());
  JoinedPieces result;
  TopTools_IndexedMapOfShape cells;
  // Images are needed for faces, edges and vertices alike, so all cells of the patch are gathered;
  // wires are passed over below.
  for (TopTools_MapOfShape::Iterator face(patch); face.More(); face.Next()) TopExp::MapShapes(face.Value(), cells);
  TopTools_MapOfShape known;  // several cells may have become one face
  for (int k = 1; k <= cells.Extent(); ++k) {
    if (cells(k).ShapeType() == TopAbs_WIRE) continue;
    // The way leads from the original to its copy, from there through the history, and at last
    // through what was put back. A removed cell ends with an empty list, an untouched one with its
    // copy.
    const TopoDS_Shape copy = copies.Value(cells(k));
    TopTools_ListOfShape images;
    if (!history->IsRemoved(copy)) images = history->Modified(copy);
    for (TopoDS_Shape& image : images) image = back.Value(image);
    const bool isChanged = !images.IsEmpty();
    if (!isChanged && !history->IsRemoved(copy)) images.Append(back.Value(copy));
    for (const TopoDS_Shape& image : images) {
      if (isChanged && image.ShapeType() == TopAbs_FACE) CoverGaps(TopoDS::Face(image));
      // The class may move the curves of others, too, but not those on planes.
      if (image.ShapeType() == TopAbs_FACE && known.Add(image) &&
          (isChanged || BRepAdaptor_Surface(TopoDS::Face(image), false).GetType() != GeomAbs_Plane) && !IsSoundFace(image))
        return failed;
    }
    // A cell that is still itself needs no entry, as a missing one means unchanged.
    if (images.IsEmpty() || !images.First().IsSame(cells(k))) result.Images.Bind(cells(k), images);
  }
  result.Shape = WithPatch(iShape, patch, whole, result.Images);
  return result;
}

// Those that lie within one face each when they have gone.
std::vector<TopTools_MapOfShape> GroupByWhole(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges) {
  // Edges belong together when their faces are linked by further edges of the set, so that each
  // group can be joined or given up alone.
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, owners);
  struct Whole {
    TopTools_MapOfShape Pieces, Edges;
  };
  std::vector<Whole> wholes;
  for (int k = 1; k <= owners.Extent(); ++k) {
    if (!iEdges.Contains(owners.FindKey(k))) continue;
    Whole own;
    own.Edges.Add(owners.FindKey(k));
    for (const TopoDS_Shape& face : owners(k)) own.Pieces.Add(face);
    // Finished groups share no faces with each other, so one pass is enough to take in all that
    // touch the new edge. After A-B and C-D, the edge B-C turns both into one group of four faces.
    std::erase_if(wholes, [&](const Whole& iOther) {
      if (!own.Pieces.HasIntersection(iOther.Pieces)) return false;
      own.Pieces.Unite(iOther.Pieces);
      own.Edges.Unite(iOther.Edges);
      return true;
    });
    wholes.push_back(own);
  }
  std::vector<TopTools_MapOfShape> groups;
  for (const Whole& whole : wholes) groups.push_back(whole.Edges);
  return groups;
}

}  // namespace

JoinedPieces JoinAcross(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges) {
  ZorGoOn();
  const TopTools_MapOfShape between = FindEdgesToJoin(iShape, iEdges);
  // With nothing to join, the shape goes back unchanged, without copies.
  if (between.IsEmpty()) return {iShape, {}};
  JoinedPieces result = JoinAtOnce(iShape, between);
  // All at once is the quick way. Getting the input back means that it failed, and then the groups
  // are tried singly.
  if (!result.Shape.IsSame(iShape)) return result;
  // One face that the engine can't make keeps no others apart.
  const std::vector<TopTools_MapOfShape> groups = GroupByWhole(iShape, between);
  for (const TopTools_MapOfShape& group : groups) {
    // A single group is just what has failed already, so it isn't tried again.
    if (groups.size() == 1) break;
    // Groups joined before this one may have replaced its edges, so these are looked up among the
    // images first.
    TopTools_MapOfShape edges;
    for (TopTools_MapOfShape::Iterator edge(group); edge.More(); edge.Next())
      if (const TopTools_ListOfShape* const images = result.Images.Seek(edge.Value()))
        for (const TopoDS_Shape& image : *images) edges.Add(image);
      else
        edges.Add(edge.Value());
    const JoinedPieces next = JoinAtOnce(result.Shape, edges);
    // A group that fails is left as it was, while those joined before it remain in the result.
    if (next.Shape.IsSame(result.Shape)) continue;
    FollowImages(result.Images, next.Images);
    result.Shape = next.Shape;
  }
  return result;
}
