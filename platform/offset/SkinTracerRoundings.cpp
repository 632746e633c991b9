#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TColStd_Array2OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "curves/CubicThrough.h"
#include "offset/SkinTracer.h"

namespace {

constexpr double SharpestCorner = -0.5;  // cosine of the turn over which faces run on
constexpr double LeastArc = 0.01;        // rad

Handle(Geom_Curve) BasisOf(const Handle(Geom_Curve) & iCurve) {
  const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(iCurve);
  return trimmed.IsNull() ? iCurve : trimmed->BasisCurve();
}

// A skin whose ridges get faces round them: pipes of about half the radius that move by the rest, and balls where these end.
class RoundedSkin {
 public:
  RoundedSkin(MovedSkin& ioSkin, double iTowards) : _Skin(ioSkin), _Towards(iTowards) {}

  bool RoundEdge(int iEdge) {
    const MovedEdge edge = _Skin.Edges[iEdge];
    const double way = std::abs(SheetOf(edge, 0).Move);
    const gp_XYZ middle = edge.Curve->Value((edge.First + edge.Last) / 2).XYZ();
    const gp_XYZ out = (NormalOf(edge, 0, 0.5) + NormalOf(edge, 1, 0.5)).Normalized() * _Towards;
    double radius = way / 2;
    MovedFace face;
    if (const auto line = Handle(Geom_Line)::DownCast(BasisOf(edge.Curve)); !line.IsNull()) {
      face.Sheet.Set(
          new Geom_CylindricalSurface(gp_Ax3(line->Value(edge.First), line->Lin().Direction(), gp_Dir(out * -1)), radius));
    } else if (const auto circle = Handle(Geom_Circle)::DownCast(BasisOf(edge.Curve)); !circle.IsNull()) {
      const gp_Circ own = circle->Circ();
      radius = std::min(radius, own.Radius() / 2);
      const gp_Dir back(own.Location().XYZ() - middle);
      face.Sheet.Set(new Geom_ToroidalSurface(gp_Ax3(own.Location(), own.Axis().Direction(), back), own.Radius(), radius));
    } else if (const Handle(Geom_Surface) pipe = SweepPipe(edge, radius); !pipe.IsNull()) {
      face.Sheet.Set(pipe);
    } else {
      return false;
    }
    Add(face, way, radius, middle, out);
    const int pipe = _Roundings.OfEdges[iEdge] = static_cast<int>(_Skin.Faces.size()) - 1;
    for (const int side : {0, 1}) {
      MovedEdge smooth = edge;
      smooth.IsSmooth = true;
      smooth.Sides[0] = edge.Sides[side];
      smooth.Sides[1] = SideOn(pipe, edge.First, edge.Last, [&](double iRatio) {
        return edge.Curve->Value(edge.First + iRatio * (edge.Last - edge.First)).XYZ() +
               NormalOf(edge, side, iRatio) * (_Towards * radius);
      });
      _Skin.Edges.push_back(smooth);
    }
    return true;
  }

  // Ridges that go on from each other have no ball between them.
  void RoundVertex(int iVertex, const std::vector<int>& iRidges) {
    constexpr double straightOn = -0.9999;
    for (std::size_t i = 0; i < iRidges.size(); i++)
      for (std::size_t j = 0; j < i; j++)
        if (RayOf(iRidges[i], iVertex) * RayOf(iRidges[j], iVertex) < straightOn)
          return AddArc(iRidges[i], iVertex, _Roundings.OfEdges.at(iRidges[j]));
    const gp_XYZ centre = _Skin.Vertices[iVertex].Old;
    gp_XYZ out;
    double way = 0;
    for (const int number : iRidges)
      for (const int side : {0, 1}) {
        out += NormalOf(_Skin.Edges[number], side, EndOf(number, iVertex)) * _Towards;
        way = std::abs(SheetOf(_Skin.Edges[number], side).Move);
      }
    if (out.Modulus() < 0.1) return;
    const gp_XYZ aside = std::abs(out.Z()) < 0.9 * out.Modulus() ? gp_XYZ(0, 0, 1) : gp_XYZ(1, 0, 0);
    MovedFace face;
    face.Sheet.Set(new Geom_SphericalSurface(gp_Ax3(gp_Pnt(centre), gp_Dir(out ^ aside), gp_Dir(out)), way / 2));
    Add(face, way, way / 2, centre, out.Normalized());
    const int ball = _Roundings.OfVertices[iVertex] = static_cast<int>(_Skin.Faces.size()) - 1;
    for (const int number : iRidges) AddArc(number, iVertex, ball);
  }

  const SkinRoundings& GetRoundings() const { return _Roundings; }

 private:
  const MovedSheet& SheetOf(const MovedEdge& iEdge, int iSide) const { return _Skin.Faces[iEdge.Sides[iSide].Face].Sheet; }
  gp_XYZ NormalOf(const MovedEdge& iEdge, int iSide, double iRatio) const {
    return SheetOf(iEdge, iSide).Normal(iEdge.Sides[iSide].At(iRatio));
  }
  double EndOf(int iEdge, int iVertex) const { return _Skin.Edges[iEdge].Ends[0] == iVertex ? 0 : 1; }

  // Along a free-form curve, a little beyond its ends, and wide enough for all that can lie over its ridge. Its sections don't
  // turn round the curve. Its radius becomes smaller where it would fold as the curve bends more tightly; where it folds once
  // moved it is nearer to other places.
  Handle(Geom_Surface) SweepPipe(const MovedEdge& iEdge, double& ioRadius) const {
    struct Section {
      double Param;
      gp_XYZ Centre, Slope, Tangent, Turn;  // the turn is the tangent's slope
      gp_XYZ Out;
    };
    constexpr int steps = 64;
    const double span = iEdge.Last - iEdge.First;
    std::vector<Section> sections;
    for (int i = -1; i <= steps + 1; i++) {
      const double inside = iEdge.First + span * std::clamp(i, 0, steps) / steps;
      gp_Pnt point;
      gp_Vec slope, bend;
      iEdge.Curve->D2(inside, point, slope, bend);
      const double speed = slope.Magnitude();
      if (speed < 1e-9) return {};
      const double beyond = (i < 0 ? -1 : i > steps ? 1 : 0) * ioRadius / speed;
      const gp_XYZ tangent = slope.XYZ() / speed;
      const gp_XYZ turn = beyond == 0 ? (bend.XYZ() - tangent * (bend.XYZ() * tangent)) / speed : gp_XYZ();
      sections.push_back({inside + beyond, point.XYZ() + slope.XYZ() * beyond, slope.XYZ(), tangent, turn, {}});
    }
    gp_XYZ out = (NormalOf(iEdge, 0, 0) + NormalOf(iEdge, 1, 0)) * _Towards;
    for (std::size_t i = 0; i < sections.size(); i++) {
      if (i > 0) {  // reflected twice it has turned no more than it had to
        const gp_XYZ way = sections[i].Centre - sections[i - 1].Centre;
        const auto reflect = [](const gp_XYZ& iVector, const gp_XYZ& iAcross) {
          const double square = iAcross.SquareModulus();
          return square < 1e-24 ? iVector : iVector - iAcross * (2 * (iVector * iAcross) / square);
        };
        out = reflect(reflect(out, way), sections[i].Tangent - reflect(sections[i - 1].Tangent, way));
      }
      out -= sections[i].Tangent * (out * sections[i].Tangent);
      if (out.Modulus() < 1e-3) return {};
      sections[i].Out = out = out.Normalized();
    }
    constexpr double widest = 0.46 * M_PI;          // to each side: one arc, since moved surfaces have to be smooth
    constexpr double tightest = 0.6, least = 0.02;  // of the bend's radius, of what was wanted
    const double wanted = ioRadius;
    for (const Section& section : sections)
      for (const double angle : {-widest, -widest / 2, 0., widest / 2, widest}) {
        const gp_XYZ arm = section.Out * std::cos(angle) + (section.Tangent ^ section.Out) * std::sin(angle);
        if (const double turn = arm * section.Turn; ioRadius * turn > tightest * section.Slope.Modulus())
          ioRadius = tightest * section.Slope.Modulus() / turn;
      }
    if (ioRadius < least * wanted) return {};
    TColgp_Array2OfPnt poles(1, 3, 1, 2 * static_cast<int>(sections.size()));
    TColStd_Array2OfReal weights(1, poles.NbRows(), 1, poles.NbColumns());
    Handle(Geom_BSplineCurve) row;
    for (int place = 0; place <= 2; place++) {
      const double angle = (place - 1) * widest, weight = place == 1 ? std::cos(widest) : 1;
      const auto armOf = [&](const Section& iSection) {
        return (iSection.Out * std::cos(angle) + (iSection.Tangent ^ iSection.Out) * std::sin(angle)) * (ioRadius / weight);
      };
      row = MakeCubic<Geom_BSplineCurve, TColgp_Array1OfPnt>(
          sections, [&](const Section& iSection) { return iSection.Centre + armOf(iSection); },
          [&](const Section& iSection) { return iSection.Slope - iSection.Tangent * (armOf(iSection) * iSection.Turn); });
      for (int pole = 1; pole <= row->NbPoles(); pole++) {
        poles(place + 1, pole) = row->Pole(pole);
        weights(place + 1, pole) = weight;
      }
    }
    TColStd_Array1OfReal knots(1, 2);
    knots(2) = 1;
    knots(1) = 0;
    TColStd_Array1OfInteger multiplicities(1, 2);
    multiplicities.Init(3);
    return new Geom_BSplineSurface(poles, weights, knots, row->Knots(), multiplicities, row->Multiplicities(), 2, 3);
  }

  void Add(MovedFace& ioFace, double iWay, double iRadius, const gp_XYZ& iCentre, const gp_XYZ& iOut) {
    MovedSheet& sheet = ioFace.Sheet;
    sheet.Middle = PlaceOn(sheet, iCentre + iOut * iRadius);
    if (sheet.Normal(sheet.Middle) * iOut * _Towards < 0) sheet.Side = -1;
    sheet.Move = _Towards * (iWay - iRadius);
    _Skin.Faces.push_back(ioFace);
  }

  static gp_XY PlaceOn(const MovedSheet& iSheet, const gp_XYZ& iPoint) {
    constexpr int steps = 12;
    gp_XY place(M_PI, 0);
    if (!iSheet.IsElementary()) {
      const GeomAdaptor_Surface& surface = iSheet.Adaptor();
      const ParamBox box{surface.FirstUParameter(), surface.LastUParameter(), surface.FirstVParameter(),
                         surface.LastVParameter()};
      double least = 1e100;
      for (int i = 0; i <= steps; i++)
        for (int j = 0; j <= steps; j++)
          if (const double far = (iSheet.Value(box.At(double(i) / steps, double(j) / steps)) - iPoint).Modulus(); far < least) {
            least = far;
            place = box.At(double(i) / steps, double(j) / steps);
          }
    }
    iSheet.FindFoot(iPoint, place);
    return place;
  }

  template <class PointAt>
  MovedSide SideOn(int iFace, double iFirst, double iLast, const PointAt& iPointAt) const {
    const MovedSheet& sheet = _Skin.Faces[iFace].Sheet;
    const gp_XY first = sheet.NextTo(PlaceOn(sheet, iPointAt(0)), sheet.Middle);
    return {iFace, LineBetween(first, sheet.NextTo(PlaceOn(sheet, iPointAt(1)), first), iFirst, iLast), iFirst, iLast};
  }

  gp_XYZ RayOf(int iEdge, int iVertex) const {
    const MovedEdge& edge = _Skin.Edges[iEdge];
    const bool isStart = edge.Ends[0] == iVertex;
    return edge.Curve->DN(isStart ? edge.First : edge.Last, 1).Normalized().XYZ() * (isStart ? 1 : -1);
  }

  // Where a pipe goes over into a ball, or into the next one.
  void AddArc(int iRidge, int iVertex, int iNext) {
    const MovedEdge& edge = _Skin.Edges[iRidge];
    const int pipe = _Roundings.OfEdges.at(iRidge);
    const gp_XYZ centre = _Skin.Vertices[iVertex].Old, first = NormalOf(edge, 0, EndOf(iRidge, iVertex)) * _Towards,
                 last = NormalOf(edge, 1, EndOf(iRidge, iVertex)) * _Towards, axis = first ^ last;
    const double angle = std::atan2(axis.Modulus(), first * last);
    if (angle < LeastArc || axis.Modulus() < 1e-6) return;
    const double radius = std::abs(SheetOf(edge, 0).Move) - std::abs(_Skin.Faces[pipe].Sheet.Move);
    const gp_Circ circle(gp_Ax2(gp_Pnt(centre), gp_Dir(axis), gp_Dir(first)), radius);
    MovedEdge arc;
    arc.Ends[0] = arc.Ends[1] = iVertex;
    arc.Curve = new Geom_Circle(circle);
    arc.Last = angle;
    arc.IsSmooth = true;
    arc.Old = edge.Old;
    const auto pointAt = [&](double iRatio) { return arc.Curve->Value(iRatio * angle).XYZ(); };
    arc.Sides[0] = SideOn(pipe, 0, angle, pointAt);
    arc.Sides[1] = SideOn(iNext, 0, angle, pointAt);
    _Skin.Edges.push_back(arc);
  }

  MovedSkin& _Skin;
  const double _Towards;  // out of the matter or into it
  SkinRoundings _Roundings;
};

// With all ridges that hang together with them: where a ball comes to a corner, nothing may run on there.
std::set<int> AddJoined(const MovedSkin& iSkin, const std::vector<int>& iRidges, const std::set<int>& iFirst) {
  std::set<int> joined, corners;
  for (std::size_t before = 1; before != joined.size();) {
    before = joined.size();
    for (const int ridge : iRidges) {
      const auto& ends = iSkin.Edges[ridge].Ends;
      if (!iFirst.contains(ridge) && !corners.contains(ends[0]) && !corners.contains(ends[1])) continue;
      joined.insert(ridge);
      corners.insert(std::begin(ends), std::end(ends));
    }
  }
  return joined;
}

}  // namespace

// Seen from where the faces go.
std::vector<int> SkinTracer::FindRidges(const MovedSkin& iSkin, double iTowards) {
  std::vector<int> ridges;
  for (int number = 0; number < std::ssize(iSkin.Edges); number++) {
    const MovedEdge& edge = iSkin.Edges[number];
    if (edge.IsDead || edge.IsPole || edge.IsFree() || edge.IsSmooth) continue;
    const MovedSheet &first = iSkin.Faces[edge.Sides[0].Face].Sheet, &second = iSkin.Faces[edge.Sides[1].Face].Sheet;
    const bool isRidge = iTowards * (iSkin.FindWayInto(number, 1, 0.5) * first.Normal(edge.Sides[0].At(0.5))) <= 0;
    if (isRidge && first.Move != 0 && first.Move == second.Move) ridges.push_back(number);
  }
  return ridges;
}

// Whether faces would run on far beyond it.
bool SkinTracer::IsSharp(const MovedSkin& iSkin, int iRidge) {
  const MovedEdge& edge = iSkin.Edges[iRidge];
  const auto normalOn = [&](int iSide) { return iSkin.Faces[edge.Sides[iSide].Face].Sheet.Normal(edge.Sides[iSide].At(0.5)); };
  return normalOn(0) * normalOn(1) < SharpestCorner;
}

SkinRoundings SkinTracer::AddRoundings(MovedSkin& ioSkin, RoundCorners iRound, const std::set<int>& iRolled) {
  if (iRound == RoundCorners::None && iRolled.empty()) return {};
  const double towards = std::ranges::any_of(ioSkin.Faces, [](const MovedFace& iFace) { return iFace.Sheet.Move < 0; }) ? -1 : 1;
  const std::vector<int> ridges = FindRidges(ioSkin, towards);
  std::set<int> first = iRolled;
  if (iRound != RoundCorners::None)
    std::ranges::copy_if(ridges, std::inserter(first, first.end()),
                         [&](int iRidge) { return iRound == RoundCorners::All || IsSharp(ioSkin, iRidge); });
  const std::set<int> rolled = AddJoined(ioSkin, ridges, first);
  RoundedSkin rounded(ioSkin, towards);
  std::map<int, std::vector<int>> corners;
  for (const int ridge : rolled) {
    const std::array<int, 2> ends{ioSkin.Edges[ridge].Ends[0], ioSkin.Edges[ridge].Ends[1]};
    if (rounded.RoundEdge(ridge))
      for (const int end : ends) corners[end].push_back(ridge);
  }
  for (const auto& [vertex, edges] : corners) rounded.RoundVertex(vertex, edges);
  return rounded.GetRoundings();
}
