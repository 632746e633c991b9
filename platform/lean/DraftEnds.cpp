/*
 * Ends a strip where no other strip follows along the rim, and makes the extra faces needed there.
 * EndRim picks the manner: EndBeside looks at the face across the wall's other border and lets the
 * strip run past it or sets a cap on its surface, while EndLeaning cuts the strip with a plane of
 * its own. Both manners can lead to EndAtCap, which builds the cap. What comes back is the side
 * that bounds the strip; extra faces go to _Faces, and to _Caps or _FlatEnds with the face they
 * belong to. iEnd is 0 at the rim's start and 1 at its end.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <GeomLib.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "lean/DraftSkins.h"
#include "round/FaceNet.h"

// The ends of strips beside faces that stay.

namespace {

constexpr double Overrun = 0.2;   // of the depth, where a strip runs into its neighbour
constexpr double Tangent = 1e-3;  // sine between a strip and the wall that it leaves smoothly

// A straight line on a surface, by the length along it.
Handle(Geom2d_Curve) LineOf(const gp_Pnt2d& iFrom, const gp_Pnt2d& iTo, double iLength) {
  // A Geom2d_Line would run by length in the parameter plane. This curve of degree 1 runs by
  // length in space, like a straight edge: from (0, 0) to (0, 2) with length 10, the parameter 5
  // gives (0, 1).
  TColgp_Array1OfPnt2d poles(1, 2);
  poles(1) = iFrom;
  poles(2) = iTo;
  TColStd_Array1OfReal knots(1, 2);
  knots(1) = 0;
  knots(2) = iLength;
  TColStd_Array1OfInteger multiplicities(1, 2);
  multiplicities.Init(2);
  return new Geom2d_BSplineCurve(poles, knots, multiplicities, 1);
}

// The neighbour's surface; where it ends at the face's border, a longer copy. The parameters are those of the vertex.
Handle(Geom_Surface)
    ProlongedSurface(const TopoDS_Face& iFace, const TopoDS_Vertex& iVertex, double iLength, gp_Pnt2d& ioParams) {
  Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  if (const Handle(Geom_RectangularTrimmedSurface) trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface);
      !trimmed.IsNull())
    surface = trimmed->BasisSurface();
  if (!surface->IsKind(STANDARD_TYPE(Geom_BSplineSurface)) || surface->IsUPeriodic() || surface->IsVPeriodic()) return surface;
  // The copy keeps the face's own surface unchanged. It grows on all four sides, after which the
  // vertex is projected to find its parameters there.
  Handle(Geom_BoundedSurface) longer = Handle(Geom_BoundedSurface)::DownCast(surface->Copy());
  for (const bool isU : {true, false})
    for (const bool isAfter : {false, true}) GeomLib::ExtendSurfByLength(longer, iLength, 1, isU, isAfter);
  GeomAPI_ProjectPointOnSurf foot(BRep_Tool::Pnt(iVertex), longer);
  if (foot.NbPoints() == 0) throw DraftFailure{"a neighbour can't be prolonged", iFace};
  double u, v;
  foot.LowerDistanceParameters(u, v);
  ioParams.SetCoord(u, v);
  return longer;
}

gp_Pnt2d FootOn(const Handle(Geom_Surface) & iSurface, const gp_Pnt& iPoint, gp_Pnt2d iStart) {
  // A fixed number of turns without a test of success; EndAtCap checks the foot afterwards.
  constexpr int turns = 20;
  for (int turn = 0; turn < turns; ++turn) {
    gp_Pnt point;
    gp_Vec u, v;
    iSurface->D1(iStart.X(), iStart.Y(), point, u, v);
    iStart.Translate(ParamStep(u, v, gp_Vec(point, iPoint)));
  }
  return iStart;
}

}  // namespace

DraftSide DraftSkins::EndRim(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd) {
  if (_IsAlone) return EndLeaning(iRim, iStrip, iEnd);
  // EndAtCap adds to the lists of faces after its last check, so a failed attempt leaves no cap
  // there for the second one.
  try {
    return EndBeside(iRim, iStrip, iEnd);
  } catch (const DraftFailure&) {
    if (!_HasLeaningEnds) throw;
  }
  return EndLeaning(iRim, iStrip, iEnd);
}

// The strip runs into the neighbour, or the neighbour is prolonged to the strip.
DraftSide DraftSkins::EndBeside(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd) {
  // The strip lies before the side at the end of its rim, and behind it at the start.
  const int own = 1 - iEnd, other = iEnd;
  DraftCorner corner;
  corner.Top = iStrip.Ends[iEnd];
  // The skin on the other side stays null, which MakeSide treats like a plane without an image.
  corner.On[own] = iStrip.Surface;
  corner.Params[own] = iStrip.Params[iEnd];
  corner.Way = iStrip.Ruling[iEnd];
  corner.Is = DraftCorner::Ruling;
  const double depth = std::max(DepthBelow(corner.Top), iStrip.Depth);
  if (_Length > 0) return corner.MakeSide(_Way, depth);

  const gp_Vec outwards = iStrip.Tangent[iEnd] * (iEnd == 1 ? 1 : -1);
  // A line that leans outwards still lies on a plane. On a curved strip MakeSide moves along the
  // second parameter alone, so there the side stays on the ruling.
  if (iStrip.IsPlane) corner.Way = (corner.Way + outwards * Overrun).Normalized();
  const std::optional<Neighbour> neighbour = FindNeighbour(iRim, corner.Top);
  // Another wall has its own strip, from a higher rim, further out.
  if (!neighbour || _IsWall(neighbour->Face)) return corner.MakeSide(_Way, depth);

  if (_HasFlatEnds && neighbour->IsSmooth) return EndFlat(iRim, iStrip, iEnd, *neighbour);
  gp_Vec way = iStrip.Normal[iEnd] ^ neighbour->Border.Normal;
  if (way.Magnitude() < SmoothCorner) throw DraftFailure{"a wall goes on smoothly into a face that stays", neighbour->Face};
  way.Normalize();
  if (way * _Way.Along < 0) way.Reverse();
  if (way * _Way.Along < 0.05) throw DraftFailure{"a strip meets its neighbour too flatly", neighbour->Face};
  const gp_Vec& down = neighbour->Down;
  const bool isTangent = (way ^ down).Magnitude() < Tangent;
  // Way and border are compared at equal descent: with Along = down = (0, 0, -1) and way = (-0.6,
  // 0, -0.8) the difference is (-0.6, 0, 0). If that points out of the neighbour, the strip misses
  // the face and a cap has to close the gap. Nearly parallel directions differ too little to judge
  // by, so the strip's normal decides.
  const bool fallsAway = isTangent ? iStrip.Normal[iEnd] * neighbour->Border.Inward < 0
                                   : (way - down / (down * _Way.Along) * (way * _Way.Along)) * neighbour->Border.Inward < 0;
  if (fallsAway) return EndAtCap(iStrip, iEnd, *neighbour, way);

  corner.Way = (way + outwards * Overrun).Normalized();
  if (!iStrip.IsPlane) {  // cut by a plane beyond the neighbour
    // A leaning line doesn't lie on a curved strip, so the side becomes the curve where the strip
    // meets a plane through that line and the strip's normal. The plane's origin is the vertex,
    // hence (0, 0).
    corner.On[other] = new Geom_Plane(BRep_Tool::Pnt(corner.Top), gp_Dir(corner.Way ^ iStrip.Normal[iEnd]));
    corner.Params[other] = gp_Pnt2d(0, 0);
    corner.Is = DraftCorner::Curve;
  }
  return corner.MakeSide(_Way, depth);
}

// Behind the wall's other border at the vertex, if that runs down.
std::optional<DraftSkins::Neighbour> DraftSkins::FindNeighbour(const RimEdge& iRim, const TopoDS_Vertex& iVertex) const {
  for (TopExp_Explorer each(iRim.Wall, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(each.Current());
    if (edge.IsSame(iRim.Edge) || BRep_Tool::Degenerated(edge)) continue;
    const bool isFirst = TopExp::FirstVertex(edge, true).IsSame(iVertex);
    if (!isFirst && !TopExp::LastVertex(edge, true).IsSame(iVertex)) continue;
    const std::optional<WallBorder> border = BorderAt(edge, iRim.Wall, isFirst ? 0 : 1);
    if (!border) throw DraftFailure{"a wall has a bad border", iRim.Wall};
    const gp_Vec down = isFirst ? border->Tangent : -border->Tangent;
    if (down * _Way.Along < 0.02) continue;  // a step
    // In the neighbour the shared edge runs the other way: if it starts at the vertex here, it
    // ends there, so BorderAt is asked for the opposite end.
    for (const TopoDS_Shape& face : _Owners->FindFromKey(edge))
      if (!face.IsSame(iRim.Wall))
        for (TopExp_Explorer mate(face, TopAbs_EDGE); mate.More(); mate.Next())
          if (mate.Current().IsSame(edge))
            if (const auto across = BorderAt(TopoDS::Edge(mate.Current()), TopoDS::Face(face), isFirst ? 1 : 0))
              return Neighbour{TopoDS::Face(face), down, *across, BRepAdaptor_Curve(edge).GetType() == GeomAbs_Line,
                               border->Normal.Angle(across->Normal) < SmoothAngle};
    throw DraftFailure{"a wall has a bad border", iRim.Wall};
  }
  return {};
}

// A cap in the plane across the wall.
DraftSide DraftSkins::EndFlat(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd, const Neighbour& iNeighbour) {
  const gp_Vec outwards = iStrip.Tangent[iEnd] * (iEnd == 1 ? 1 : -1);
  // The plane holds the border's direction and the neighbour's normal; its own normal is then
  // turned outwards.
  const gp_Vec normal = (iNeighbour.Down ^ iNeighbour.Border.Normal).Normalized();
  return EndAtPlane(iRim, iStrip, iEnd, normal * outwards < 0 ? -normal : normal, iNeighbour);
}

// The rulings end with the rim: from there on the strip is a plane, that touches it along the last one.
DraftSide DraftSkins::EndAtTangentPlane(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd) {
  const int own = 1 - iEnd, other = iEnd;
  const double depth = std::max(DepthBelow(iStrip.Ends[iEnd]), iStrip.Depth);
  // A negative angle narrows the cone downwards. With the rim's end at level 3 and a depth of 10,
  // an apex at level 13 or above is refused, as the rulings would meet before they end.
  if (const auto cone = Handle(Geom_ConicalSurface)::DownCast(iStrip.Surface); !cone.IsNull() && cone->SemiAngle() < 0)
    if (_Way.LevelOf(cone->Apex()) < _Way.LevelOf(iStrip.Ends[iEnd]) + depth + 1e-6)
      throw DraftFailure{"a cone closes above the ground", iRim.Edge};
  // Just the slots of iEnd are filled, as EndLeaning and what it calls read no others. IsPlane
  // keeps EndLeaning from coming back here.
  DraftStrip plane;
  plane.IsPlane = true;
  plane.Depth = iStrip.Depth;
  plane.Ends[iEnd] = iStrip.Ends[iEnd];
  plane.Normal[iEnd] = iStrip.Normal[iEnd];
  plane.Ruling[iEnd] = iStrip.Ruling[iEnd];
  plane.Tangent[iEnd] = iStrip.Tangent[iEnd];
  plane.Params[iEnd] = gp_Pnt2d(0, 0);
  plane.Surface =
      new Geom_Plane(gp_Ax3(BRep_Tool::Pnt(iStrip.Ends[iEnd]), gp_Dir(iStrip.Normal[iEnd]), gp_Dir(iStrip.Tangent[iEnd])));
  DraftCorner corner;
  corner.Top = iStrip.Ends[iEnd];
  corner.On[own] = iStrip.Surface;
  corner.On[other] = plane.Surface;
  corner.Params[own] = iStrip.Params[iEnd];
  corner.Params[other] = plane.Params[iEnd];
  corner.Way = iStrip.Ruling[iEnd];
  corner.Is = DraftCorner::Ruling;
  const DraftSide ruling = corner.MakeSide(_Way, depth);
  const DraftSide end = EndLeaning(iRim, plane, iEnd);
  // Sides are listed in the direction of the rim, so the ruling comes first at its end and last at
  // its start.
  const Outline sides = iEnd == 1 ? Outline{{ruling}, {end}} : Outline{{end}, {ruling}};
  _FlatEnds.push_back(
      {MakeFace(plane.Surface, {}, {}, plane.Params[iEnd], plane.Tangent[iEnd], plane.Ruling[iEnd], sides), iRim.Wall});
  _Faces.Append(_FlatEnds.back().Face);
  return ruling;
}

DraftSide DraftSkins::EndLeaning(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd) {
  if (!iStrip.IsPlane) return EndAtTangentPlane(iRim, iStrip, iEnd);
  const gp_Vec outwards = iStrip.Tangent[iEnd] * (iEnd == 1 ? 1 : -1);
  gp_Vec across = (_Way.Pull ^ iStrip.Normal[iEnd]).Normalized();
  if (across * outwards < 0) across.Reverse();
  // Going against the pull, the plane moves outwards when adding and inwards otherwise: with
  // Cosine 0.8 and Sine 0.6, by 0.6 for each 0.8.
  const gp_Vec normal = across * (_Way.IsAdding() ? _Way.Cosine : -_Way.Cosine) + _Way.Pull * _Way.Sine;
  constexpr double slope = 0.15;  // nearly level, as the wall may be undercut
  // Down stays empty and the border counts as not straight, so EndAtCap works out the cap's other
  // side from the slope.
  return EndAtPlane(iRim, iStrip, iEnd, normal, {iRim.Wall, {}, {}, false, true, slope});
}

DraftSide DraftSkins::EndAtPlane(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd, const gp_Vec& iNormal,
                                 Neighbour iNeighbour) {
  gp_Vec way = (iStrip.Normal[iEnd] ^ iNormal).Normalized();
  if (way * _Way.Along < 0) way.Reverse();
  if (way * _Way.Along < 0.05) throw DraftFailure{"a strip ends too flatly", iNeighbour.Face};
  // The neighbour came by value and MakeFace puts a new face into it, so the caller's wall isn't
  // changed.
  BRep_Builder().MakeFace(iNeighbour.Face, new Geom_Plane(BRep_Tool::Pnt(iStrip.Ends[iEnd]), gp_Dir(iNormal)), 1e-7);
  iNeighbour.Border.Normal = iNormal;
  iNeighbour.Border.Params = gp_Pnt2d(0, 0);
  const DraftSide side = EndAtCap(iStrip, iEnd, iNeighbour, way);
  // EndAtCap has listed the face under the neighbour made above. It belongs to the wall, so it
  // changes lists; its entry in _Faces stays.
  _FlatEnds.push_back({_Caps.back().Face, iRim.Wall});
  _Caps.pop_back();
  return side;
}

// The cap lies on the neighbour's surface, between the old corner and the new one.
DraftSide DraftSkins::EndAtCap(const DraftStrip& iStrip, int iEnd, const Neighbour& iNeighbour, const gp_Vec& iWay) {
  const int own = 1 - iEnd, other = iEnd;
  const TopoDS_Vertex& top = iStrip.Ends[iEnd];
  const double depth = std::max(DepthBelow(top), iStrip.Depth);
  DraftCorner corner, old;
  gp_Pnt2d start = iNeighbour.Border.Params;
  const Handle(Geom_Surface) surface = ProlongedSurface(iNeighbour.Face, top, 0.3 * depth, start);
  corner.Top = old.Top = top;
  corner.On[own] = iStrip.Surface;
  corner.Params[own] = iStrip.Params[iEnd];
  corner.On[other] = surface;
  corner.Params[other] = start;
  corner.Way = iWay;
  corner.Is = IsPlane(surface) && iStrip.IsPlane ? DraftCorner::Line : DraftCorner::Curve;
  const DraftSide side = corner.MakeSide(_Way, depth);

  // The old corner has no skins, so MakeSide draws it as a straight edge without images.
  old.Way = iNeighbour.Down;
  if (IsPlane(surface) && (!iNeighbour.IsStraight || (iWay ^ old.Way).Magnitude() < Tangent)) {
    // The wall curves away from its tangent: the cap reaches beyond it.
    const gp_Vec& normal = iNeighbour.Border.Normal;
    // The strip's normal, laid into the neighbour's plane, gives the sideways direction, so the
    // cap keeps some width even where border and new corner are parallel. With iWay straight down,
    // a sideways length of 1 and a slope of 0.15, the side goes about 6.7 sideways for 1 down.
    const gp_Vec outwards = iStrip.Normal[iEnd] - normal * (iStrip.Normal[iEnd] * normal);
    const double slope = iNeighbour.CapSlope;
    old.Way = (_Way.IsAdding() ? iWay * slope - outwards : iWay * slope + outwards).Normalized();
  }
  DraftSide oldSide = old.MakeSide(_Way, depth);
  if (!IsPlane(surface)) {
    const gp_Pnt from = BRep_Tool::Pnt(top), to = BRep_Tool::Pnt(oldSide.End);
    const gp_Pnt2d foot = FootOn(surface, to, start);
    // The straight edge has to lie on the curved surface, as a ruling does, or its image would be
    // false. The negated comparison also throws when a distance is not a number.
    for (const double share : {0.3, 0.7, 1.}) {
      const gp_Pnt2d params = start.Translated(gp_Vec2d(start, foot) * share);
      if (!(surface->Value(params.X(), params.Y()).Distance(from.Translated(gp_Vec(from, to) * share)) < 1e-6))
        throw DraftFailure{"a wall ends beside a curved edge", iNeighbour.Face};
    }
    oldSide.Image[0] = oldSide.Image[1] = LineOf(start, foot, from.Distance(to));
    oldSide.Foot[0] = oldSide.Foot[1] = foot;
  }
  // At the rim's end the cap lies behind the strip's side.
  const Outline sides = iEnd == 1 ? Outline{{side}, {oldSide}} : Outline{{oldSide}, {side}};
  // The tangent leads from the first side of the outline to the second, at either end of the rim.
  const gp_Vec tangent = iEnd == 1 ? old.Way - iWay : iWay - old.Way;
  _Caps.push_back({MakeFace(surface, {}, {}, start, tangent, old.Way, sides), iNeighbour.Face});
  _Faces.Append(_Caps.back().Face);
  return side;
}
