/*
 * Extends the walls of an opening beyond their edges, on their own surfaces, up to where a strip
 * passes. FindRims collects the borders of the supports that lead to these walls, MakeGrownWalls
 * turns them into one wall for each surface, and several walls are then cut by each other so that
 * only the parts in front of the others remain. The tests for points use the same rims and the
 * same signed height, where iSign tells which side of a wall is in front. Cut walls are kept for
 * each thread, so that the same opening isn't cut twice in a row.
 */
#include "round/GrownWalls.h"

#include <BOPTools_AlgoTools3D.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRep_Tool.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>
#include <deque>
#include <utility>

#include "cut/ShapeSplitting.h"

// A negative mate means that no face lies beyond the rim, so there is no wall to grow.
bool CanGrow(const FaceNet& iNet, int iRim, double iSign) {
  return iNet.GetBorder(iRim).Mate >= 0 && iNet.KindOf(iNet.GetBorder(iRim).Edge) * iSign > 0;
}

// Picks the border whose line passes nearest to the rim's point, so the face must have at least
// one border.
int FindRim(const FaceNet& iNet, const BallStrip::Opening& iOpening, int iSide) {
  return *std::ranges::min_element(iNet.GetFace(iSide == 0 ? iOpening.Face : iOpening.Beyond).Borders, {}, [&](int iBorder) {
    return iNet.GapToLine(iNet.GetBorder(iBorder).Edge, iOpening.Rims[iSide]);
  });
}

// From where the ball leaves the support, and comes back to it, on, as far as the strip's place reaches.
static std::vector<int> FindRims(const FaceNet& iNet, const BallStrip::Opening& iOpening, double iSign) {
  std::vector<int> rims;
  for (const int side : {0, 1}) {
    const std::vector<int>& borders = iNet.GetFace(side == 0 ? iOpening.Face : iOpening.Beyond).Borders;
    rims.push_back(FindRim(iNet, iOpening, side));
    // One end without a wall that can grow spoils the whole opening; callers see that by the empty
    // list.
    if (!CanGrow(iNet, rims.back(), iSign)) return {};
    // The list grows while it is walked: borders found here are searched for neighbours in turn.
    // It begins at this side's own rim, and the test for known ones makes it end. If both sides
    // lie on one face, a rim can be in the list twice, which does no harm, since walls are sorted
    // out by surface later.
    for (std::size_t k = rims.size() - 1; k < rims.size(); ++k)
      for (const int border : borders) {
        TopoDS_Vertex common;
        const int edge = iNet.GetBorder(border).Edge;
        if (std::ranges::find(rims, border) == rims.end() && CanGrow(iNet, border, iSign) &&
            !iNet.GetBoxOfEdge(edge).IsOut(iOpening.Place) &&
            TopExp::CommonVertex(iNet.GetEdge(edge), iNet.GetEdge(iNet.GetBorder(rims[k]).Edge), common))
          rims.push_back(border);
      }
  }
  return rims;
}

// Distance to the wall's surface along its normal at the foot of the point: positive on the side
// that the normal points to, negative behind it.
static double HeightOverWall(const FaceNet& iNet, int iWall, const gp_Vec& iPoint) {
  const SurfacePoint at = iNet.Evaluate(iWall, iNet.FindFoot(iWall, iPoint));
  return (iPoint - at.Point) * at.Normal;
}

// True for no rims at all, so callers that take an empty list for a failure have to check that
// first.
bool IsBetweenWalls(const FaceNet& iNet, const std::vector<int>& iRims, const gp_Vec& iPoint, double iSign, double iSlack) {
  return std::ranges::all_of(iRims, [&](int iRim) {
    return HeightOverWall(iNet, iNet.GetBorder(iNet.GetBorder(iRim).Mate).Face, iPoint) * iSign > -iSlack;
  });
}

bool IsBetweenItsWalls(const FaceNet& iNet, const BallStrip::Opening& iOpening, double iSign) {
  // A hundredth of the diagonal of the place: 0.1 where that is 10.
  const double slack = 1e-2 * std::sqrt(iOpening.Place.SquareExtent());  // the ball may come back over the same wall
  const std::vector<int> rims = FindRims(iNet, iOpening, iSign);
  return !rims.empty() && IsBetweenWalls(iNet, rims, (iOpening.Rims[0] + iOpening.Rims[1]) / 2, iSign, slack);
}

// The engine cuts round surfaces with one axis only where their parameters begin on one side: that which looks away from the
// place.
static Handle(Geom_Surface) TurnSeamAway(const Handle(Geom_Surface) & iSurface, const gp_Pnt& iPlace) {
  // Works on a copy, because the body's own face still uses the original surface. Planes and
  // whatever isn't elementary go back as they are.
  const Handle(Geom_ElementarySurface) turned = Handle(Geom_ElementarySurface)::DownCast(iSurface->Copy());
  if (turned.IsNull() || !turned->IsUPeriodic()) return iSurface;
  gp_Ax3 axes = turned->Position();
  const gp_Vec outwards(iPlace, axes.Location()), along(axes.Direction());
  // Leads from the place through the axis and square to it. As parameters begin at the x axis, the
  // seam comes to lie opposite the place.
  const gp_Vec away = outwards - along * (outwards * along);
  // The place lies on the axis, so no side is farther away than another.
  if (away.Magnitude() < Precision::Confusion()) return iSurface;
  // Axes built from two directions are right-handed. Left-handed ones are turned back, else the
  // surface's normals would flip.
  const bool isDirect = axes.Direct();
  axes = gp_Ax3(axes.Location(), axes.Direction(), away);
  if (!isDirect) axes.YReverse();
  turned->SetPosition(axes);
  return Handle(Geom_Surface)(turned);
}

// All of its surface there. The seam of a closed one lies on the side that looks away.
static TopoDS_Face MakeGrownWall(const FaceNet& iNet, int iWall, const Bnd_Box& iPlace) {
  constexpr int samples = 32;
  const gp_Pnt middle((iPlace.CornerMin().XYZ() + iPlace.CornerMax().XYZ()) / 2);
  const double reach = iPlace.CornerMin().Distance(iPlace.CornerMax());
  const Handle(Geom_Surface) surface = TurnSeamAway(BRep_Tool::Surface(iNet.GetFace(iWall).Face), middle);
  // Found on the surface as it was before its seam was turned. That is fine, since turning changes
  // only the first parameter, and for periodic surfaces only the second one is read from the foot.
  const gp_Pnt2d foot = iNet.FindFoot(iWall, gp_Vec(middle.XYZ()));
  double low[2], high[2];
  surface->Bounds(low[0], high[0], low[1], high[1]);
  for (const int way : {0, 1}) {
    // Bounded directions keep their full range; endless ones, as the length of a cylinder, are cut
    // to the diagonal of the place on both sides of the foot.
    if (!Precision::IsInfinite(low[way]) && !Precision::IsInfinite(high[way])) continue;
    low[way] = foot.Coord(way + 1) - reach;
    high[way] = foot.Coord(way + 1) + reach;
  }
  if (const Handle(Geom_ConicalSurface) cone = Handle(Geom_ConicalSurface)::DownCast(surface); !cone.IsNull()) {
    // Where the cone's radius comes down to nothing: with radius 5 and a half angle of 30 degrees
    // at -10. The face stays on the foot's side of it, as beyond the apex another cone opens.
    const double apex = -cone->RefRadius() / std::sin(cone->SemiAngle());
    if (foot.Y() > apex)
      low[1] = std::max(low[1], apex);
    else
      high[1] = std::min(high[1], apex);
  }
  if (surface->IsUPeriodic()) {
    const double period = surface->UPeriod();
    double farthest = 0, start = 0;
    for (int k = 0; k < samples; ++k) {
      const double u = low[0] + period * k / samples, away = surface->Value(u, foot.Y()).Distance(middle);
      // Needs a clear gain to move the start, so a seam that was already turned away stays where
      // it is instead of jumping by rounding errors.
      if (away < farthest + Precision::Confusion()) continue;
      farthest = away;
      start = u;
    }
    low[0] = start;
    high[0] = start + period;
  }
  return BRepBuilderAPI_MakeFace(surface, low[0], high[0], low[1], high[1], 1e-7).Face();
}

std::vector<TopoDS_Face> MakeGrownWalls(const FaceNet& iNet, const BallStrip::Opening& iOpening, double iSign) {
  return MakeGrownWalls(iNet, FindRims(iNet, iOpening, iSign), iOpening.Place, iSign);
}

static std::vector<TopoDS_Face> GrowAll(const FaceNet& iNet, const std::vector<int>& iWalls, const Bnd_Box& iPlace) {
  std::vector<TopoDS_Face> grown;
  for (const int wall : iWalls) grown.push_back(MakeGrownWall(iNet, wall, iPlace));
  return grown;
}

// What of each lies in front of the others.
static std::vector<TopoDS_Face> CutGrownWalls(const FaceNet& iNet, const std::vector<int>& iWalls, const Bnd_Box& iPlace,
                                              double iSign, double iHair) {
  // In the order of the walls, so that grown[k] belongs to iWalls[k] below.
  const std::vector<TopoDS_Face> grown = GrowAll(iNet, iWalls, iPlace);
  TopTools_ListOfShape arguments;
  for (const TopoDS_Face& face : grown) arguments.Append(face);
  ShapeSplitting splitting(arguments, {}, iHair);
  if (!splitting.IsDone()) return {};
  const Handle(IntTools_Context) context = new IntTools_Context;
  std::vector<TopoDS_Face> pieces;
  for (std::size_t k = 0; k < iWalls.size(); ++k)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(grown[k])) {
      gp_Pnt inside;
      gp_Pnt2d params;
      // A piece without a point inside can't be judged, and is dropped.
      if (BOPTools_AlgoTools3D::PointInFace(TopoDS::Face(piece), inside, params, context) != 0) continue;
      const auto isInFront = [&](int iWall) {  // or within what stands there
        // A piece is cut along the other walls, so one point inside it decides for all of it.
        return iWall == iWalls[k] || HeightOverWall(iNet, iWall, gp_Vec(inside.XYZ())) * iSign > -iHair;
      };
      if (std::ranges::all_of(iWalls, isInFront)) pieces.push_back(TopoDS::Face(piece));
    }
  return pieces;
}

// Strips come to the same opening round after round, and to cut its walls takes long: each thread keeps the last ones.
static std::vector<TopoDS_Face> PartGrownWalls(const FaceNet& iNet, const std::vector<int>& iWalls, const Bnd_Box& iPlace,
                                               double iSign, double iHair) {
  struct Opening {
    // Surfaces are compared by identity. Holding them here also keeps a surface alive, so that a
    // new one can't turn up at the same address and match by mistake.
    std::vector<std::pair<Handle(Geom_Surface), double>> Walls;  // with their sides
    gp_Pnt Low, High;
    std::vector<TopoDS_Face> Pieces = {};
    bool IsSame(const Opening& iOther) const {
      // Without any tolerance, and with the walls in the same order; the hair needs no comparison,
      // as it follows from the place.
      return Walls == iOther.Walls && Low.IsEqual(iOther.Low, 0) && High.IsEqual(iOther.High, 0);
    }
  };
  constexpr std::size_t mostKept = 64;
  thread_local std::deque<Opening> kept;
  Opening opening{{}, iPlace.CornerMin(), iPlace.CornerMax()};
  for (const int wall : iWalls)
    opening.Walls.emplace_back(BRep_Tool::Surface(iNet.GetFace(wall).Face), iNet.GetFace(wall).Sign * iSign);
  const auto known = std::ranges::find_if(kept, [&](const Opening& iKept) { return iKept.IsSame(opening); });
  if (known != kept.end()) return known->Pieces;
  opening.Pieces = CutGrownWalls(iNet, iWalls, iPlace, iSign, iHair);
  // An empty result is kept as well, so a failed cut isn't tried again. When full, the opening
  // stored first goes, however often it was used. Faces handed out share their shape with those
  // kept here, so changing them in place would change later answers.
  kept.push_back(opening);
  if (kept.size() > mostKept) kept.pop_front();
  return opening.Pieces;
}

std::vector<TopoDS_Face> MakeGrownWalls(const FaceNet& iNet, const std::vector<int>& iRims, const Bnd_Box& iPlace, double iSign) {
  const double hair = 1e-5 * std::sqrt(iPlace.SquareExtent());
  std::vector<int> walls;  // one of each surface
  for (const int rim : iRims) {
    const FaceBorder& own = iNet.GetBorder(iNet.GetBorder(rim).Mate);
    const auto liesOn = [&](int iWall) {
      // A wall counts as known if start, middle and end of its border lie within a hair of one
      // already taken. Cutting two faces on one surface by each other would give overlapping
      // pieces.
      return std::ranges::all_of(std::array{0.0, 0.5, 1.0}, [&](double iRatio) {
        const gp_Vec point = iNet.Evaluate(own.Face, own.Curve->Value(own.First + iRatio * (own.Last - own.First))).Point;
        return std::abs(HeightOverWall(iNet, iWall, point)) < hair;
      });
    };
    if (std::ranges::none_of(walls, liesOn)) walls.push_back(own.Face);
  }
  // A single wall has nothing to be cut by.
  return walls.size() < 2 ? GrowAll(iNet, walls, iPlace) : PartGrownWalls(iNet, walls, iPlace, iSign, hair);
}
