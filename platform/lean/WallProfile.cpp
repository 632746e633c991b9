/*
 * Describes a wall by its distance from the origin or from an axis and by how that changes with
 * the height, and builds the plane, cone, cylinder or free-form surface that it becomes when it
 * leans. Find tries the plain surface first, then a round fit, then an outline, and at last a
 * slanting axis. FitTo and SetBeside may afterwards tie a round wall to its neighbours, which has
 * to happen before LeanFrom for the result to follow them. PivotFor turns a point into the height
 * that LeanFrom takes as its pivot.
 */
#include "lean/WallProfile.h"

#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>
#include <cmath>

#include "engine/ZorShapeParts.h"
#include "lean/WedgeBlock.h"

std::optional<WallProfile> WallProfile::Find(const TopoDS_Face& iFace, const DraftWay& iWay) {
  constexpr double steepest = 0.2, exact = 1e-7, parallel = 1e-5;  // the last one for axes of real data that are meant to be so
  const auto [point, outwards] = PlaceWithin(iFace);
  if (outwards.Magnitude() < 1e-12) return {};
  const gp_Vec normal = outwards.Normalized();
  const double rise = normal * iWay.Pull;
  if (std::abs(rise) > steepest) return {};
  const GeomAdaptor_Surface adaptor(PlainSurfaceOf(iFace));
  WallProfile profile(iWay);
  // The tangent of the slant, from its sine. It is positive where the wall looks up, so the wall
  // draws back as the height grows.
  profile._Slope = rise / std::sqrt(1 - rise * rise);
  const auto setAxis = [&](const gp_Ax1& iAxis) {
    const gp_Vec along(iAxis.Direction());
    const double tilt = (along ^ iWay.Pull).Magnitude();
    if (tilt > parallel) return false;
    profile._Axis = iAxis.Location();
    // An axis that is slightly off is moved to the height of the point within the face and then
    // taken as upright. The error grows with the distance along the axis, so the farthest border
    // point sets the miss.
    if (tilt > exact) {
      profile._Axis.Translate(along * (along * gp_Vec(profile._Axis, point)));
      VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
        for (const gp_Pnt& border : PointsOn(iEdge))
          profile._Miss = std::max(profile._Miss, tilt * std::abs(along * gp_Vec(point, border)));
      });
    }
    gp_Vec out(profile._Axis, point);
    out -= iWay.Pull * (out * iWay.Pull);
    profile._Side = out * normal > 0 ? 1 : -1;
    return true;
  };
  switch (adaptor.GetType()) {
    case GeomAbs_Plane:
      profile._Out = (normal - iWay.Pull * rise).Normalized();
      profile._Lean = profile._Out * iWay.Cosine + iWay.Pull * iWay.Sine;
      break;
    case GeomAbs_Cylinder:
    case GeomAbs_Cone:
      if (setAxis(adaptor.GetType() == GeomAbs_Cone ? adaptor.Cone().Axis() : adaptor.Cylinder().Axis())) break;
      [[fallthrough]];
    default:
      // FitRound also returns true for a wall that it had to mark as tilted. Such a wall may still
      // be an upright free form, so the outline is tried before the tilted surface is accepted.
      if (profile.FitRound(iFace) && !profile._Tilted) break;
      if (profile._Outline = WallOutline::Find(iFace, iWay.Pull)) {
        profile._Tilted = nullptr;
        profile._IsExact = false;
        profile._Side = 1;
        profile._Slope = 0;
        profile._Miss = Near;
      } else if (!profile.SetSlant(iFace, adaptor) && !profile._Tilted) {
        return {};
      }
  }
  // Chosen so that DistanceOf gives zero at this point. A plane 10 out at height 20 with a slope
  // of 0.05 gets 11, and LevelAt(20) leads back to 10. Fitted walls have got their offset from
  // FitRound.
  if (profile._IsExact) profile._Offset = profile.OffsetOf(point) + profile.HeightOf(point) * profile._Slope;
  return profile;
}

double WallProfile::PivotFor(const gp_Pnt& iPoint) const {
  if (_Side == 0) {
    // A plane may have got its normal from SetLean, and then it also turns sideways: that share is
    // in aside. The divisor is the lean still to be gained, so the wall must not have all of it
    // already.
    const gp_Vec across = _Way->Pull ^ _Out;
    const double ahead = _Lean * _Out, aside = (_Lean * across) * (across * gp_Vec(iPoint.XYZ()));
    return HeightOf(iPoint) + (ahead * DistanceOf(iPoint) + aside) / (_Way->Sine - ahead * _Slope);
  }
  // With a tangent of 0.05 and an upright wall, a point 0.1 outside at height 20 gives 22: two
  // units below its pivot the wall has come out by 0.1. Distances within the miss count as none,
  // or the error of the fit would be magnified by the division.
  const double tangent = _Way->Sine / _Way->Cosine, distance = DistanceOf(iPoint);
  return HeightOf(iPoint) + (std::abs(distance) <= _Miss ? 0 : distance) / (tangent - _Slope);
}

bool WallProfile::FitTo(const WallProfile& iBeside) {
  if (_IsExact || _Tilted || _Outline || !iBeside._IsExact || std::abs(_Slope - iBeside._Slope) > 1e-5) return false;
  // The offset of a plane counts from the origin, that of a round wall from its axis, so the axis
  // is taken off first. The sign then suits bosses and holes alike.
  double offset = iBeside._Offset;
  if (iBeside._Side == 0)
    offset -= iBeside._Out * gp_Vec(_Axis.XYZ());
  else if (iBeside._Side != _Side || (gp_Vec(_Axis, iBeside._Axis) ^ _Way->Pull).Magnitude() > _Miss)
    return false;
  const double change = std::abs(offset - _Offset);
  if (change > 2 * _Miss) return false;
  _Offset = offset;
  // The samples may now lie farther off by as much as the wall has moved. Being exact from here
  // on, the wall can serve as the neighbour of the next one, and a second call leaves it alone.
  _Miss += change;
  _IsExact = true;
  return true;
}

// Of a constant radius, as it lies between leaning planes that touch it.
Handle(Geom_Surface) WallProfile::RoundBetween(const WallProfile& iFirst, const WallProfile& iSecond, double iPivot,
                                               double iRadius) const {
  const gp_Vec &pull = _Way->Pull, &first = iFirst._Lean, &second = iSecond._Lean;
  const gp_Vec along = (first ^ second).Normalized();
  // At the pivot's height, as far from both planes.
  const auto levelOf = [&](const WallProfile& iPlane) {
    // The centre lies a radius behind the leaning plane if the matter is within, and a radius
    // before it if the matter is outside.
    return iPlane._Lean * (iPlane._Out * iPlane.LevelAt(iPivot) + pull * iPivot) - _Side * iRadius;
  };
  const gp_Pnt centre(CombineWays(first, levelOf(iFirst), second, levelOf(iSecond)).XYZ());
  return new Geom_CylindricalSurface(
      gp_Ax3(centre.Translated(along * ((iPivot - HeightOf(centre)) / (along * pull))), gp_Dir(along)), iRadius);
}

Handle(Geom_Surface) WallProfile::LeanFrom(double iPivot, double iLowest, double iHighest, bool iIsCorner) const {
  const gp_Vec& pull = _Way->Pull;
  const double offset = _Offset - iPivot * _Slope, tangent = _Way->Sine / _Way->Cosine;
  if (_Outline) return _Outline->LeanFrom(iPivot, iLowest, iHighest, tangent);
  if (_Side == 0) return new Geom_Plane(gp_Pnt((_Out * offset + pull * iPivot).XYZ()), gp_Dir(_Lean));
  double radius = _Side * offset;
  gp_Pnt centre = _Axis;
  if (IsSlanted()) {
    const gp_Ax1& axis = _Slant->Axis;
    const gp_Vec along(axis.Direction());
    const double way = (iPivot - HeightOf(axis.Location())) / (along * pull);
    centre = axis.Location().Translated(along * way);
    radius = _Slant->Radius + _Slant->Growth * way;
  } else if (_Tilted && iIsCorner) {
    radius = 0;
    // The mean of the radii with which a circle about this axis would touch either plane at the
    // pivot's height.
    for (const WallProfile& plane : _Beside) radius += _Side * (plane.LevelAt(iPivot) - plane._Out * gp_Vec(_Axis.XYZ())) / 2;
  }
  // A boss narrows upwards and a hole downwards, hence the side in both terms. A boss of radius 2
  // that goes on 50 above its pivot with a tangent of 0.05 ends at 2 - 2.5 = -0.5 and is used up.
  const double narrowest = radius - std::max(_Side * (iHighest - iPivot), _Side * (iLowest - iPivot)) * tangent;
  const bool isUsedUp = narrowest < 1e-3;
  if ((isUsedUp || IsTilted()) && (_Beside.empty() || !iIsCorner)) return {};
  if (isUsedUp && radius > 0 && _Way->IsAdding()) return RoundBetween(_Beside[0], _Beside[1], iPivot, radius);
  if (isUsedUp || IsTilted()) {
    // Widened by what the lean takes away, so that the narrowest place keeps the old radius: 2
    // becomes 4.5 and narrows to 2 again. The centre then has to move, or the cone would no longer
    // touch both planes.
    if (isUsedUp) radius += radius - narrowest;
    const WallProfile &first = _Beside[0], &second = _Beside[1];
    centre = gp_Pnt(
        CombineWays(first._Out, first.LevelAt(iPivot) - _Side * radius, second._Out, second.LevelAt(iPivot) - _Side * radius)
            .XYZ());
  }
  if (radius < 0) return {};  // it leans from beyond the tip
  centre.Translate(pull * (iPivot - HeightOf(centre)));
  // A cone widens along its axis, so for a boss the axis points against the pull.
  return new Geom_ConicalSurface(gp_Ax3(centre, gp_Dir(_Side > 0 ? -pull : pull)), _Way->Angle, radius);
}

bool WallProfile::FitRound(const TopoDS_Face& iFace) {
  constexpr int steps = 6;
  constexpr double mostMiss = 4e-4, steepest = 0.2, least = 0.01;  // the first one as a share of the radius
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  struct Place {
    gp_Pnt Point;
    gp_Vec Normal;  // across the pulling direction
    double Rise;
  };
  const gp_Vec pull = _Way->Pull;
  const auto placeAt = [&](double iU, double iV) {
    const gp_XY params = box.At(iU, iV);
    Place place{};
    gp_Vec u, v;
    surface->D1(params.X(), params.Y(), place.Point, u, v);
    gp_Vec normal = u ^ v;
    if (normal.Magnitude() < 1e-12) return place;
    normal *= (iFace.Orientation() == TopAbs_REVERSED ? -1 : 1) / normal.Magnitude();
    place.Rise = normal * pull;
    if (std::abs(place.Rise) < steepest) place.Normal = (normal - pull * place.Rise).Normalized();
    return place;
  };
  const auto turnBetween = [&](const Place& iFirst, const Place& iSecond) { return (iFirst.Normal ^ iSecond.Normal) * pull; };
  const bool isAlongU =
      std::abs(turnBetween(placeAt(0, 0.5), placeAt(1, 0.5))) > std::abs(turnBetween(placeAt(0.5, 0), placeAt(0.5, 1)));
  struct Section {
    gp_Pnt Centre;
    double Height = 0, Radius = 0;  // that one is negative where the matter is within
    bool IsRound = false;
  };
  const auto sectionAt = [&](double iRatio) {
    const Place first = isAlongU ? placeAt(0, iRatio) : placeAt(iRatio, 0),
                last = isAlongU ? placeAt(1, iRatio) : placeAt(iRatio, 1);
    const double turn = turnBetween(first, last);
    Section section;
    section.IsRound = std::abs(turn) > least && std::max(std::abs(first.Rise), std::abs(last.Rise)) < steepest;
    if (!section.IsRound) return section;
    // The normals at both ends of a section meet in its centre, and this solves for how far along
    // them that is. A boss of radius 5 gives -5, as its normals point away from the centre.
    section.Radius = (gp_Vec(first.Point, last.Point) ^ last.Normal) * pull / turn;
    section.Centre = first.Point.Translated(first.Normal * section.Radius);
    section.Height = HeightOf(first.Point);
    return section;
  };
  const Section low = sectionAt(0), middle = sectionAt(0.5), high = sectionAt(1);
  if (!low.IsRound || !middle.IsRound || !high.IsRound || std::abs(high.Height - low.Height) < 1e-6) return false;
  _Axis = middle.Centre;
  _Side = middle.Radius < 0 ? 1 : -1;
  _IsExact = false;
  // As in Find, the offset at height 0. The radius changes its sign because it is negative for
  // bosses, whose offset is positive.
  _Offset = -middle.Radius + middle.Height * _Slope;
  for (int u = 0; u <= steps; ++u)
    for (int v = 0; v <= steps; ++v)
      _Miss = std::max(_Miss, std::abs(DistanceOf(placeAt(double(u) / steps, double(v) / steps).Point)));
  // For a radius of 10 a miss of up to 0.004 will do, for one of 2 it is 0.001. The miss had to be
  // measured before SetTilted, after which DistanceOf uses the surface itself.
  if (_Miss < std::max(Inexact, mostMiss * std::abs(middle.Radius))) return true;
  // What rounds the rim from which it leans has its centre at that end.
  _Axis = ((high.Height - low.Height) * (_Way->Along * pull) < 0 ? high : low).Centre;
  SetTilted(iFace);
  return true;
}

bool WallProfile::SetSlant(const TopoDS_Face& iFace, const GeomAdaptor_Surface& iSurface) {
  if (iSurface.GetType() == GeomAbs_Cylinder)
    _Slant = Slant{iSurface.Cylinder().Axis(), iSurface.Cylinder().Radius(), 0};
  else if (iSurface.GetType() == GeomAbs_Cone)
    _Slant = Slant{iSurface.Cone().Axis(), iSurface.Cone().RefRadius(), std::tan(iSurface.Cone().SemiAngle())};
  else
    return false;
  if ((gp_Vec(_Slant->Axis.Direction()) ^ _Way->Pull).Magnitude() > _Way->Sine) {
    _Slant.reset();
    return false;
  }
  // FitRound has already found an axis and a side then, and these are kept.
  if (_Tilted) return true;
  const auto [point, outwards] = PlaceWithin(iFace);
  const gp_Vec along(_Slant->Axis.Direction());
  _Axis = _Slant->Axis.Location();
  _Side = (gp_Vec(_Axis, point) ^ along) * (outwards ^ along) > 0 ? 1 : -1;
  _IsExact = false;
  SetTilted(iFace);
  return true;
}

void WallProfile::SetTilted(const TopoDS_Face& iFace) {
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  // Distances are now taken from the face's own surface, so nothing is left of the error of a fit.
  _Miss = 0;
  _Tilted = std::make_shared<MovedSheet>();
  _Tilted->Side = iFace.Orientation() == TopAbs_REVERSED ? -1 : 1;
  _Tilted->Middle = box.At(0.5, 0.5);
  _Tilted->Set(BRep_Tool::Surface(iFace));
}

DraftWay::Span WallProfile::FindWidth(const TopoDS_Shape& iFace) const {
  if (_Side != 0) return {0, 1};
  const gp_Vec across = _Way->Pull ^ _Out;
  return FindSpan(iFace, [&](const gp_Pnt& iPoint) { return across * gp_Vec(iPoint.XYZ()); });
}

double FindOverhang(const TopoDS_Face& iWall, const gp_Vec& iPull) {
  const double rise = FindRise(iWall, iPull);
  if (rise >= 0) return 0;
  const DraftWay::Span span = FindSpan(iWall, [&](const gp_Pnt& iPoint) { return iPull * gp_Vec(iPoint.XYZ()); });
  return -rise / std::sqrt(1 - rise * rise) * (span.High - span.Low);
}
