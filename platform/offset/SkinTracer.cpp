#include "offset/SkinTracer.h"

#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <algorithm>
#include <cmath>

namespace {

constexpr double AsideInWays = 2e-3, AsideInResolutions = 4;
constexpr double SlackAside = 1. / 400;   // of heights, as part of what is taken aside
constexpr double LeastCrossing = 0.0065;  // sine of the angle between sheets that cross
constexpr double SharpestCorner = -0.5;   // cosine of the turn over which faces run on
constexpr double SquareEnd = 0.999;       // cosine

double FindLongestWay(const MovedSkin& iSkin) {
  double longest = 0;
  for (const MovedFace& face : iSkin.Faces) longest = std::max(longest, std::abs(face.Sheet.Move));
  return longest;
}

}  // namespace

SkinTracer::SkinTracer(const ZorBody* iSolid, const FaceMoves& iMoves, bool iRoundsCorners)
    : _Solid(*iSolid),
      _Skin(ShapeOf(iSolid), iMoves),
      _Roundings(iRoundsCorners ? AddRoundings(_Skin) : std::map<int, int>()),
      _Beside(std::max(AsideInWays * FindLongestWay(_Skin), AsideInResolutions * iSolid->GetFactory()->GetResolution())),
      _Free(*iSolid, _Skin, _Roundings, _Beside * SlackAside) {}

// Faces that meet at a sharp ridge would run on far beyond it. There a face lies round the edge.
std::map<int, int> SkinTracer::AddRoundings(MovedSkin& ioSkin) {
  std::map<int, int> roundings;
  const double towards = std::ranges::any_of(ioSkin.Faces, [](const MovedFace& iFace) { return iFace.Sheet.Move < 0; }) ? -1 : 1;
  const int count = static_cast<int>(ioSkin.Edges.size());
  for (int number = 0; number < count; number++) {
    const MovedEdge edge = ioSkin.Edges[number];
    if (edge.IsDead || edge.IsPole || edge.IsFree() || edge.IsSmooth) continue;
    const Handle(Geom_Line) line = Handle(Geom_Line)::DownCast(edge.Curve);
    const MovedSheet &first = ioSkin.Faces[edge.Sides[0].Face].Sheet, &second = ioSkin.Faces[edge.Sides[1].Face].Sheet;
    const gp_XYZ normal = first.Normal(edge.Sides[0].At(0.5)), other = second.Normal(edge.Sides[1].At(0.5));
    const double way = std::abs(first.Move);
    if (line.IsNull() || way == 0 || first.Move != second.Move || normal * other > SharpestCorner ||
        towards * (ioSkin.FindWayInto(number, 1, 0.5) * normal) > 0)
      continue;
    const gp_XYZ along = line->Lin().Direction().XYZ();
    const auto endsSquarely = [&](int iEnd) {  // else the rounding would end in a slanting corner
      return std::ranges::all_of(ioSkin.FacesAt(iEnd), [&](int iFace) {
        const MovedSheet& sheet = ioSkin.Faces[iFace].Sheet;
        return iFace == edge.Sides[0].Face || iFace == edge.Sides[1].Face ||
               std::abs(sheet.Normal(ioSkin.Vertices[iEnd].Places.at(iFace)) * along) > SquareEnd;
      });
    };
    if (!std::ranges::all_of(edge.Ends, endsSquarely)) continue;
    // A pipe of half the radius that moves by the other half.
    MovedFace face;
    const gp_Ax3 frame(line->Value(edge.First), gp_Dir(along), gp_Dir((normal + other) * -towards));
    face.Sheet.Set(new Geom_CylindricalSurface(frame, way / 2));
    face.Sheet.Side = towards;
    face.Sheet.Move = first.Move / 2;
    face.Sheet.Middle = {M_PI, (edge.Last - edge.First) / 2};
    const int pipe = static_cast<int>(ioSkin.Faces.size());
    roundings[number] = pipe;
    for (const int side : {0, 1}) {
      MovedEdge smooth = edge;
      smooth.IsSmooth = true;
      smooth.Sides[0] = edge.Sides[side];
      smooth.Sides[1] = {pipe, LineBetween({M_PI, 0}, {M_PI, edge.Last - edge.First}, edge.First, edge.Last), edge.First,
                         edge.Last};
      ioSkin.Edges.push_back(smooth);
    }
    ioSkin.Faces.push_back(face);
  }
  return roundings;
}

// Onto both sheets, in the plane through a point.
bool SkinTracer::Settle(const Course& iWay, Spot& ioSpot, const gp_XYZ& iThrough, const gp_XYZ& iAlong) const {
  constexpr int rounds = 40;
  constexpr double lastStep = 1e-10;
  double miss = 0;
  for (int round = 0; round < rounds; round++) {
    std::vector<StepWish> wishes{{iAlong, iAlong * (iThrough - ioSpot.Point), 1}};
    miss = 0;
    for (const int side : {0, 1}) {
      const FreePlaces::Height height = _Free.Measure(iWay.Sheets[side], ioSpot.Point, ioSpot.Places[side]);
      ioSpot.Normals[side] = height.Normal;
      wishes.push_back({height.Normal, -_Free.GetSide() * height.Value, 1});
      miss = std::max(miss, std::abs(height.Value));
    }
    if (iWay.Smooth >= 0) {
      const MovedEdge& edge = _Skin.Edges[iWay.Smooth];
      ioSpot.Param = _Skin.FindOnGuide(edge, ioSpot.Point, ioSpot.Param);
      wishes.push_back(_Skin.WishOfWall(edge, ioSpot.Param, ioSpot.Point));
      wishes.back().Weight = 1;
    }
    const gp_XYZ step = LeastStep(wishes);
    if (step.Modulus() > 10 * _Free.GetLongestWay()) return false;
    ioSpot.Point += step;
    if (step.Modulus() < lastStep) break;
  }
  if (miss > _Beside / (iWay.Smooth >= 0 ? 2 : 1000)) return false;
  gp_XYZ along = ioSpot.Normals[0] ^ ioSpot.Normals[1];
  if (iWay.Smooth >= 0)
    along = _Skin.OnGuide(_Skin.Edges[iWay.Smooth], ioSpot.Param).Tangent;
  else if (along.Modulus() < LeastCrossing)
    return false;
  ioSpot.Along = along.Normalized() * (along * iAlong < 0 ? -1 : 1);
  return true;
}

FreePlaces::Answer SkinTracer::Find(int iSheet, const gp_XYZ& iPoint) const {
  gp_XYZ point = iPoint;
  gp_XY place = _Free.StartFor(iSheet, iPoint);
  for (int round = 0; round < 2; round++) {
    const FreePlaces::Height height = _Free.Measure(iSheet, point, place);
    point -= height.Normal * (_Free.GetSide() * height.Value);
  }
  return _Free.Ask(iSheet, point);
}

// How far from an edge its sheets are clearly apart.
double SkinTracer::FindAside(const Course& iWay, const Spot& iSpot) const {
  constexpr double clearly = 3, most = 0.1;  // slacks, ways
  const double apart = clearly * SlackAside * _Beside;
  double aside = _Beside;
  if (iWay.Smooth < 0) {
    aside = apart / std::max((iSpot.Normals[0] ^ iSpot.Normals[1]).Modulus(), 1e-9);
  } else {
    double bend = 0;
    for (const int side : {0, 1}) {
      const MovedSheet& sheet = _Skin.Faces[iWay.Sheets[side]].Sheet;
      const double own = sheet.Side * sheet.Curvature(iSpot.Places[side], Across(iSpot, side));
      bend += (side == 0 ? 1 : -1) * own / std::max(0.1, std::abs(1 - own * sheet.Move));
    }
    if (std::abs(bend) > 1e-6) aside = std::sqrt(2 * apart / std::abs(bend));
  }
  return std::clamp(aside, _Beside, std::max(_Beside, most * _Free.GetLongestWay()));
}

// An edge has each of its sheets on one side.
bool SkinTracer::FindSides(const Course& iWay, const Spot& iSpot, int (&oSides)[2]) const {
  const double aside = FindAside(iWay, iSpot);
  for (const int side : {0, 1}) {
    const gp_XYZ across = Across(iSpot, side) * aside;
    const bool isLeft = IsFree(iWay.Sheets[side], iSpot.Point + across),
               isRight = IsFree(iWay.Sheets[side], iSpot.Point - across);
    if (isLeft == isRight) return false;
    oSides[side] = isLeft ? 1 : -1;
  }
  return true;
}

bool SkinTracer::HoldsAt(const Course& iWay, const Spot& iSpot, const int (&iSides)[2]) const {
  const double aside = FindAside(iWay, iSpot);
  for (const int side : {0, 1})
    if (!IsFree(iWay.Sheets[side], iSpot.Point + Across(iSpot, side) * (iSides[side] * aside))) return false;
  return true;
}
