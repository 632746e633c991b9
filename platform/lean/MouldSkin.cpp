/*
 * Judges solids by lines along one direction and by their distance to a former skin. FacesAlong
 * finds where such lines meet faces, Overhangs asks it what is hidden from above, and MouldSkin
 * tells which faces of a draft neither lean enough nor go on from the skin. Borders, intersectors
 * and verdicts are made when first needed and kept, so what looks like a plain question may change
 * state. MouldSkin gathers its faces in FindWrongFaces or IsLeft, and its other tests rely on
 * that.
 */
#include "lean/MouldSkin.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <ElSLib.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <Standard_NullObject.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "lean/DraftCells.h"
#include "lean/FeatureStrips.h"
#include "offset/MovedSheet.h"
#include "stream/ZorWatchedRun.h"

FacesAlong::FacesAlong(const TopoDS_Shape& iShape, const gp_Dir& iDirection, FacesForLines& ioKnown) : _Direction(iDirection) {
  // In this frame the direction is the third axis, so a line along it keeps its first two
  // coordinates and a box can be ruled out by simple comparisons.
  _ToFrame.SetTransformation(gp_Ax3(gp::Origin(), iDirection));
  for (TopExp_Explorer each(iShape, TopAbs_FACE); each.More(); each.Next()) {
    if (!ioKnown.IsBound(each.Current()))
      BRepBndLib::Add(each.Current(), (*ioKnown.Bound(each.Current(), std::make_shared<FaceForLines>()))->Box);
    const std::shared_ptr<FaceForLines>& known = ioKnown.Find(each.Current());
    // Shares ownership of what is known of the face, which therefore outlives the map it was found
    // in.
    _Faces.push_back({known->Box.Transformed(_ToFrame), TopoDS::Face(each.Current()), known});
  }
}

// The map lives just until the other constructor is done; the faces hold on to their entries
// themselves.
FacesAlong::FacesAlong(const TopoDS_Shape& iShape, const gp_Dir& iDirection)
    : FacesAlong(iShape, iDirection, *std::make_unique<FacesForLines>()) {}

bool FacesAlong::Meet(const gp_Pnt& iPoint, double iLow, double iHigh) {
  ZorGoOn();
  const auto isMet = [&](Face& ioFace) { return AnyPlaceOn(ioFace, iPoint, iLow, iHigh, [](double) { return true; }); };
  // Points asked one after the other often lie close together, so the face met last is tried
  // first. The answer doesn't depend on it, only the time.
  if (_LastMet < _Faces.size() && isMet(_Faces[_LastMet])) return true;
  const auto met = std::ranges::find_if(_Faces, isMet);
  if (met == _Faces.end()) return false;
  _LastMet = met - _Faces.begin();
  return true;
}

std::vector<double> FacesAlong::FindPlaces(const gp_Pnt& iPoint) {
  constexpr double far = 1e6;
  std::vector<double> places;
  // The visitor declines each place, which keeps the search going through all faces. For a block
  // from 0 to 10 and a point at 4, the places are 6 and -4.
  AnyPlaceOn(iPoint, -far, far, [&](double iPlace) {
    places.push_back(iPlace);
    return false;
  });
  std::ranges::sort(places, std::greater());
  return places;
}

bool FacesAlong::IsInMatter(const gp_Pnt& iPoint) {
  // An odd number of places ahead means inside, which holds for closed skins. In a block from 0 to
  // 10, a point at 4 has one place ahead and one at 12 has none.
  return std::ranges::count_if(FindPlaces(iPoint), [](double iPlace) { return iPlace > 0; }) % 2 != 0;
}

bool FacesAlong::MeetBehind(const gp_Pnt& iPoint, double iLeast, const std::function<double(const TopoDS_Face&)>& iMost) {
  // The reach is asked for each face, so some may count from farther behind than others. Places
  // nearer than the least distance don't count.
  return std::ranges::any_of(
      _Faces, [&](Face& face) { return AnyPlaceOn(face, iPoint, -iMost(face.Shape), -iLeast, [](double) { return true; }); });
}

bool FacesAlong::AnyPlaceOn(const gp_Pnt& iPoint, double iLow, double iHigh, const Visit& iVisit) {
  ZorGoOn();
  return std::ranges::any_of(_Faces, [&](Face& face) { return AnyPlaceOn(face, iPoint, iLow, iHigh, iVisit); });
}

bool FacesAlong::AnyPlaceOn(Face& ioFace, const gp_Pnt& iPoint, double iLow, double iHigh, const Visit& iVisit) const {
  const gp_Pnt inFrame = iPoint.Transformed(_ToFrame);
  double low[3], high[3];
  ioFace.Box.Get(low[0], low[1], low[2], high[0], high[1], high[2]);
  for (const int k : {0, 1})
    if (inFrame.Coord(k + 1) < low[k] || inFrame.Coord(k + 1) > high[k]) return false;
  // With a box from 20 to 30 along the direction, a point at 5 and a range up to 10, the line ends
  // at 15 and can't meet the face.
  if (inFrame.Z() + iHigh < low[2] || inFrame.Z() + iLow > high[2]) return false;
  // These names refer to the shared entry, so what is made below also serves other objects that
  // know the face.
  auto& [box, intersector, border, freeBorder] = *ioFace.ForLines;
  if (!border && !intersector && !freeBorder) {
    border = FlatBorder::Find(ioFace.Shape);
    // In the engine's order of kinds, splines, swept and offset surfaces come from here on.
    // Cylinders, cones, balls and rings come before and are left to the intersector.
    if (!border && BRepAdaptor_Surface(ioFace.Shape, false).GetType() >= GeomAbs_BezierSurface)
      freeBorder = std::make_unique<FreeBorder>(ioFace.Shape);
    else if (!border)
      intersector = std::make_unique<IntCurvesFace_Intersector>(ioFace.Shape, 1e-6, true, false);
  }
  const gp_Lin line(iPoint, _Direction);
  if (border) return border->AnyPlaceOn(line, iLow, iHigh, iVisit);
  if (freeBorder) return freeBorder->AnyPlaceOn(line, iLow, iHigh, iVisit);
  // A line that the engine can't handle there counts as one that misses the face.
  try {
    intersector->Perform(line, iLow, iHigh);
  } catch (const Standard_NullObject&) {  // beside the pole of a ball
    return false;
  }
  // Beside a border it may be the tolerance alone that is met.
  for (int hit = 1; intersector->IsDone() && hit <= intersector->NbPnt(); ++hit)
    if (intersector->State(hit) == TopAbs_IN && iVisit(intersector->WParameter(hit))) return true;
  return false;
}

double MeasureStanding(const TopoDS_Face& iFace, const gp_Vec& iPull, double iSine,
                       const std::function<bool(const gp_Pnt&)>& iCounts, FacesAlong& ioSolid, bool iMayBeCovered) {
  constexpr double down = -0.02;
  int standing = 0, all = 0;
  const bool isCovered = AnyPlaceIfNarrow(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
    ++all;
    // Left out are places that lean enough already, that look down, or that the caller doesn't
    // count. They still add to the number of all, and so lower the share.
    if (const double rise = iNormal * iPull; rise > iSine - LeastRise || rise < down || !iCounts(iPoint)) return false;
    // Where cover isn't allowed, one covered place ends the search and makes the whole result 0.
    if (ioSolid.Meet(iPoint.Translated((iNormal + iPull) * Apart), 0, Far)) return !iMayBeCovered;
    ++standing;
    return false;
  });
  // With 10 of 40 places standing on an area of 200, the result is 50. The test for none standing
  // also keeps a face without places from a division by zero.
  return isCovered || standing == 0 ? 0 : AreaOf(iFace) * standing / all;
}

Overhangs::Overhangs(const TopoDS_Shape& iSolid, const gp_Dir& iPull, FacesForLines& ioKnown)
    : _Known(ioKnown), _Solid(iSolid, iPull, ioKnown), _Pull(iPull) {
  constexpr double inside = 1e-2;
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    VisitBorders(TopoDS::Face(face.Current()), [&](const WallBorder& iBorder) {
      // Moved a little into the face, as a line through the border itself might miss it. Cover
      // sends lines down from these places.
      if (iBorder.Normal * gp_Vec(_Pull) < -LeastRise) _Places.push_back(iBorder.Point.Translated(iBorder.Inward * inside));
    });
}

bool Overhangs::IsCovered(const gp_Pnt& iPoint, const gp_Vec& iNormal, double iLip) {
  // Just beside what stands on a wall the ray may start within that. Where a hollow runs out in the skin, the engine may take a
  // ray close to its tip for one that meets the skin.
  constexpr double apart = 1e-3, far = 1e6, beside = 5e-3;
  // A lip moves the start outwards: with 0.5 the ray begins 0.501 from the wall, and a ledge
  // narrower than that no longer covers it.
  const gp_Pnt start = iPoint.Translated(iNormal * (apart + iLip) + gp_Vec(_Pull) * apart);
  const gp_Vec aside = (iNormal ^ gp_Vec(_Pull)) * beside;
  // All four rays must meet something, so a single free one makes the place open. They start at
  // the place, to both sides along the wall, and farther out.
  return std::ranges::all_of(std::array{gp_Vec(), aside, -aside, iNormal * beside},
                             [&](const gp_Vec& iWay) { return _Solid.Meet(start.Translated(iWay), 0, far); });
}

double Overhangs::FindCoveredShare(const TopoDS_Face& iFace, Overhangs* ioFormer, int iSteps, double iLip) {
  int all = 0, covered = 0;
  AnyPlace(
      iFace,
      [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
        ++all;
        // What the former solid covered already doesn't count as covered, though it stays in the
        // number of all. The lip isn't passed on to the former.
        covered += IsCovered(iPoint, iNormal, iLip) && !(ioFormer && ioFormer->IsCovered(iPoint, iNormal));
        return false;
      },
      true, iSteps);
  // A face too small for a single place is taken as covered throughout.
  return all == 0 ? 1 : double(covered) / all;
}

bool Overhangs::LeaveOpen(const TopoDS_Face& iFace, double iMost, double iLip) {
  constexpr double least = 0.2, half = 0.5;  // up to there a coarse grid tells, which may miss an open strip, too
  double share = 0;
  for (const int steps : {6, Fine}) {
    share = FindCoveredShare(iFace, nullptr, steps, iLip);
    // A coarse share of 0.1 is taken as it is, while 0.5 is measured again. A full share is final
    // just for limits up to a half: with a limit of 0.9, a fine grid might still find 0.85 and
    // change the answer.
    if (share < least || (share == 1 && iMost <= half)) break;
  }
  return share < iMost;
}

bool Overhangs::Cover(const TopoDS_Face& iFace) {
  constexpr double apart = 1e-3, far = 1e6;
  // Holds this face alone, so that a line down from an overhang isn't stopped by others. That
  // finds overhangs so narrow that the places on the wall itself miss them.
  FacesAlong alone(iFace, _Pull, _Known);
  return AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) { return IsCovered(iPoint, iNormal); }) ||
         std::ranges::any_of(_Places, [&](const gp_Pnt& iPoint) { return alone.Meet(iPoint, -far, -apart); });
}

namespace {

constexpr double BesideSkin = 1e-4;

// On a plane, cylinder, cone, sphere or torus; none on others.
std::optional<gp_XY> FindFootOn(const Adaptor3d_Surface& iSurface, const gp_Pnt& iPoint) {
  // The parameters belong to the unbounded surface. Whether the foot lies within a face is left to
  // the caller.
  double u = 0, v = 0;
  switch (iSurface.GetType()) {
    case GeomAbs_Plane:
      ElSLib::Parameters(iSurface.Plane(), iPoint, u, v);
      break;
    case GeomAbs_Cylinder:
      ElSLib::Parameters(iSurface.Cylinder(), iPoint, u, v);
      break;
    case GeomAbs_Cone:
      ElSLib::Parameters(iSurface.Cone(), iPoint, u, v);
      break;
    case GeomAbs_Sphere:
      ElSLib::Parameters(iSurface.Sphere(), iPoint, u, v);
      break;
    case GeomAbs_Torus:
      ElSLib::Parameters(iSurface.Torus(), iPoint, u, v);
      break;
    default:
      return {};
  }
  return gp_XY(u, v);
}

// Planes, and round walls that stay beside those that turn. What leans enough may also go on from a ball or a ring.
bool GoesOnThrough(const Adaptor3d_Surface& iSurface, const gp_Pnt& iPoint, const gp_Vec& iNormal, bool iLeansEnough) {
  // The engine's order puts planes, cylinders and cones first, so balls and rings are turned away
  // unless the place leans enough.
  if (!iLeansEnough && iSurface.GetType() > GeomAbs_Cone) return false;
  const auto place = FindFootOn(iSurface, iPoint);
  if (!place) return false;
  gp_Pnt foot;
  gp_Vec along, across;
  iSurface.D1(place->X(), place->Y(), foot, along, across);
  const gp_Vec normal = along ^ across;
  // The limit allows an angle of about 0.008 degrees, whichever way the normals point. Where the
  // surface has no normal, as at the tip of a cone, both sides are 0 and the answer is no.
  return foot.Distance(iPoint) < BesideSkin && std::abs(iNormal * normal) > (1 - 1e-8) * normal.Magnitude();
}

}  // namespace

MouldSkin::MouldSkin(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest)
    : _Solid(iSolid), _Request(iRequest), _Parting(iRequest.Parting, iRequest.Pull) {}

void MouldSkin::CollectFaces() {
  Bnd_Box all;
  for (TopExp_Explorer each(_Solid, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    ParamBox box{};
    BRepTools::UVBounds(face, box.LowU, box.HighU, box.LowV, box.HighV);
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(face), plain = RecogniseSurface(surface, box);
    _Faces.push_back({{}, BRepAdaptor_Surface(face, false), GeomAdaptor_Surface(plain.IsNull() ? surface : plain)});
    // Free surfaces have no closed formula for the foot of a point, so bounds and border normals
    // are prepared to spare slow measurements later.
    if (_Faces.back().Surface.GetType() >= GeomAbs_BezierSurface) {
      _Faces.back().AtBorder = FindLooksAtBorder(face);
      _Faces.back().Bounds = std::make_shared<CellBounds>(face);
    }
    BRepBndLib::Add(each.Current(), _Faces.back().Box);
    // The common box takes the plain box before it is widened, so the reach below isn't swollen by
    // the margin.
    all.Add(_Faces.back().Box);
    _Faces.back().Box.Enlarge(BesideSkin);
  }
  // A wall as high as the diagonal moves by that times the tangent; this is twice as much. With a
  // tangent of 0.05 and a diagonal of 100, the reach is 10.
  _Reach = 2 * std::tan(_Request.Angle) * std::sqrt(all.SquareExtent());
}

MouldSkin::Face::Border::Border(const TopoDS_Face& iFace) : Within(iFace, 1e-7) {
  // Degenerated edges, as at the pole of a ball, have no curve in space to be near to.
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
    if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) Edges.emplace_back(edge.Current());
}

// The engine misses some distances to balls and rings, and makes boxes for them that are too small.
bool MouldSkin::IsBeside(const gp_Pnt& iPoint, const Face& iFace, double iReach) {
  const BRepAdaptor_Surface& surface = iFace.Surface;
  const auto place = FindFootOn(surface, iPoint);
  // The face is a part of its surface and can't be nearer than that, so this rules out most faces
  // at little cost.
  if (place && surface.Value(place->X(), place->Y()).Distance(iPoint) > iReach) return false;
  const bool isBall = surface.GetType() == GeomAbs_Sphere || surface.GetType() == GeomAbs_Torus;
  Bnd_Box box = iFace.Box;
  box.Enlarge(iReach);
  if (!isBall && box.IsOut(iPoint)) return false;
  if (place) {
    if (!iFace.Outline) iFace.Outline = std::make_shared<Face::Border>(surface.Face());
    const TopAbs_State state = iFace.Outline->Within.Perform(gp_Pnt2d(*place));
    // The distance to the surface was checked above, so a foot within the outline settles it. On
    // balls and rings a foot on the outline does too, as the measurement below can't be relied on
    // there.
    if (state == TopAbs_IN || (isBall && state != TopAbs_OUT)) return true;
    // With its foot outside, the face can be near at its edges alone.
    if (box.IsOut(iPoint) ||
        std::ranges::all_of(iFace.Outline->Edges, [&](CellBounds& ioEdge) { return IsApart(ioEdge, iPoint.XYZ(), iReach); }))
      return false;
  }
  const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), surface.Face());
  return distance.IsDone() && distance.Value() < iReach;
}

std::vector<MouldSkin::Face::Look> MouldSkin::FindLooksAtBorder(const TopoDS_Face& iFace) {
  constexpr int steps = 16;
  std::vector<Face::Look> looks;
  VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
    std::optional<WallBorder> last;
    for (int step = 0; step <= steps; ++step) {
      const auto border = BorderAt(iEdge, iFace, double(step) / steps);
      // A turn of 1 lets any direction pass in GoesOnStraight, since the product of two unit
      // normals is at most 1 and the limit is then 1.005.
      if (last && border)
        looks.push_back({last->Normal, (border->Normal - last->Normal).Magnitude()});
      else if (step > 0)
        looks.push_back({{}, 1});  // at a tip it may look anywhere
      last = border;
    }
  });
  return looks;
}

// Three rounds over the faces, from cheap to slow. The slow ones start after no face has passed
// the one before, so the order saves time without changing the answer.
bool MouldSkin::PassesThrough(const gp_Pnt& iPoint, const gp_Vec& iNormal, bool iLeansEnough) const {
  ZorGoOn();
  return std::ranges::any_of(_Faces,
                             [&](const Face& iFace) { return GoesOnThrough(iFace.Plain, iPoint, iNormal, iLeansEnough); }) ||
         std::ranges::any_of(_Faces,
                             [&](const Face& iFace) {
                               return !(iFace.Bounds && IsApart(*iFace.Bounds, iPoint.XYZ(), BesideSkin)) &&
                                      IsBeside(iPoint, iFace, BesideSkin);
                             }) ||
         std::ranges::any_of(_Faces, [&](const Face& iFace) { return GoesOnStraight(iFace, iPoint, iNormal); });
}

// Round walls may come as splines: these go on along their tangents.
bool MouldSkin::GoesOnStraight(const Face& iFace, const gp_Pnt& iPoint, const gp_Vec& iNormal) const {
  constexpr double smooth = 5e-3;
  if (iFace.Surface.GetType() < GeomAbs_BezierSurface) return false;
  Bnd_Box box = iFace.Box;
  // Beyond the reach a leaning wall can't have come from this face.
  box.Enlarge(_Reach);
  if (box.IsOut(iPoint)) return false;
  // Away from the face the border is nearest, and to measure the distance takes long.
  const auto looksAlong = [&](const Face::Look& iLook) { return (iNormal ^ iLook.Normal).Magnitude() < smooth + iLook.Turn; };
  Bnd_Box near = iFace.Box;
  near.Enlarge(10 * BesideSkin);
  if (near.IsOut(iPoint) && std::ranges::none_of(iFace.AtBorder, looksAlong)) return false;
  const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), iFace.Surface.Face());
  if (!distance.IsDone() || distance.Value() > _Reach) return false;
  // The vertex was given first, so the second point is the one on the face. The first of several
  // equal solutions is used.
  const gp_Pnt border = distance.PointOnShape2(1);
  ShapeAnalysis_Surface surface(BRep_Tool::Surface(iFace.Surface.Face()));
  const gp_Pnt2d params = surface.ValueOfUV(border, 1e-6);
  gp_Pnt foot;
  gp_Vec along, across;
  iFace.Surface.D1(params.X(), params.Y(), foot, along, across);
  const gp_Vec normal = along ^ across;
  // The normals may differ by about 0.3 degrees, and the point may lie up to 0.001 off the tangent
  // plane at the border, however far along it. The products are compared with the length of the
  // normal, as that isn't 1.
  return (iNormal ^ normal).Magnitude() < smooth * normal.Magnitude() &&
         std::abs(gp_Vec(border, iPoint) * normal) < 10 * BesideSkin * normal.Magnitude();
}

std::vector<TopoDS_Face> MouldSkin::FindWrongFaces(const TopoDS_Shape& iDrafted, const TopoDS_Shape& iFormer,
                                                   const Choice& iIsExact) {
  if (_Faces.empty()) CollectFaces();
  TopTools_IndexedMapOfShape former;
  TopExp::MapShapes(iFormer, TopAbs_FACE, former);
  std::vector<TopoDS_Face> wrong;
  for (TopExp_Explorer each(iDrafted, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (former.Contains(face)) continue;
    const bool isExact = iIsExact && iIsExact(face);
    // The two kinds of verdict are kept apart, as a face that leans too much is wrong only where
    // the angle must be exact.
    const KnownFace* known = _Known[isExact].Seek(face);  // from another draft
    // The lookup ignores orientation, but a reversed face looks the other way and has to be judged
    // anew. The new verdict then replaces the old.
    if (!known || !known->Face.IsEqual(face)) {
      _Known[isExact].Bind(face, {face, IsWrong(face, isExact)});
      known = _Known[isExact].Seek(face);
    }
    if (known->IsWrong) wrong.push_back(face);
  }
  return wrong;
}

bool MouldSkin::IsWrong(const TopoDS_Face& iFace, bool iIsExact) {
  constexpr double nearParting = 5e-3;
  const double sine = std::sin(_Request.Angle);
  return AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
    // What the place leans beyond the wanted angle. With a wanted sine of 0.05 an upright place
    // gives -0.05 and falls short, while one at 0.08 gives 0.03 and is in question just where the
    // angle must be exact.
    const double rise = iNormal * gp_Vec(_Request.Pull) - sine;
    // Places close to the parting are excused, and so are those that go on from the former skin.
    // That last test is the slowest and comes last.
    return (iIsExact ? std::abs(rise) > LeastRise : rise < -LeastRise) && !_Parting.Meet(iPoint, -nearParting, nearParting) &&
           !PassesThrough(iPoint, iNormal, rise > 0);
  });
}

double MouldSkin::FindWrongArea(const TopoDS_Shape& iDrafted, const TopoDS_Shape& iFormer, const Choice& iIsExact) {
  double area = 0;
  // One wrong place makes the whole face count, so this is more than the area that is really
  // wrong.
  for (const TopoDS_Face& face : FindWrongFaces(iDrafted, iFormer, iIsExact)) area += AreaOf(face);
  return area;
}

bool MouldSkin::IsLeft(const TopoDS_Shape& iDrafted, double iReach) {
  if (_Faces.empty()) CollectFaces();
  for (TopExp_Explorer face(iDrafted, TopAbs_FACE); face.More(); face.Next())
    if (AnyPlace(TopoDS::Face(face.Current()), [&](const gp_Pnt& iPoint, const gp_Vec&) {
          // One place with no face of the skin within reach is enough to end the search.
          return std::ranges::none_of(_Faces, [&](const Face& iFace) { return IsBeside(iPoint, iFace, iReach); });
        }))
      return true;
  return false;
}
