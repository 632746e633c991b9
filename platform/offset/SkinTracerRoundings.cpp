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
#include <gce_MakeCirc.hxx>

#include "engine/CubicThrough.h"
#include "offset/SkinTracer.h"

namespace {

constexpr double SharpestCorner = -0.5;   // cosine of the turn over which faces run on
constexpr double LeastArc = 0.01;         // rad
constexpr double NearlyStraight = 0.996;  // cosine of the turn below which ridges go on from each other, and faces over one

Handle(Geom_Curve) BasisOf(const Handle(Geom_Curve) & iCurve) {
  const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(iCurve);
  return trimmed.IsNull() ? iCurve : trimmed->BasisCurve();
}

// Also one that is drawn as a spline, as many files do.
Handle(Geom_Circle) FindCircle(const MovedEdge& iEdge) {
  constexpr int pieces = 24;
  constexpr double nearly = 1e-6;  // mm
  if (const auto circle = Handle(Geom_Circle)::DownCast(BasisOf(iEdge.Curve)); !circle.IsNull()) return circle;
  if (iEdge.IsElementary) return {};
  const auto pointAt = [&](double iRatio) { return iEdge.Curve->Value(iEdge.First + iRatio * (iEdge.Last - iEdge.First)); };
  const gp_Pnt start = pointAt(0), next = pointAt(1. / 3), last = pointAt(2. / 3);
  const double size = start.Distance(next);
  if (gp_Vec(start, next).Crossed(gp_Vec(start, last)).Magnitude() < 1e-3 * size * size) return {};
  const gce_MakeCirc circle(start, next, last);
  if (!circle.IsDone()) return {};
  for (int i = 0; i <= pieces; i++)
    if (circle.Value().Distance(pointAt(double(i) / pieces)) > nearly) return {};
  return new Geom_Circle(circle.Value());
}

// A skin whose ridges get faces round them: pipes of about half the radius that move by the rest, and balls where these end.
class RoundedSkin {
 public:
  RoundedSkin(MovedSkin& ioSkin, double iTowards) : _Skin(ioSkin), _Towards(iTowards) {}

  bool RoundEdge(int iEdge) {
    const MovedEdge edge = _Skin.Edges[iEdge];
    const double way = std::abs(SheetOf(edge, 0).Move);
    const gp_XYZ middle = edge.Curve->Value((edge.First + edge.Last) / 2).XYZ();
    const gp_XYZ out = FindWayOut(iEdge, 0.5);
    double radius = way / 2;
    MovedFace face;
    if (const auto line = Handle(Geom_Line)::DownCast(BasisOf(edge.Curve)); !line.IsNull()) {
      face.Sheet.Set(
          new Geom_CylindricalSurface(gp_Ax3(line->Value(edge.First), line->Lin().Direction(), gp_Dir(out * -1)), radius));
    } else if (const Handle(Geom_Circle) circle = FindCircle(edge); !circle.IsNull()) {
      const gp_Circ own = circle->Circ();
      radius = std::min(radius, own.Radius() / 2);
      const gp_Dir back(own.Location().XYZ() - middle);
      face.Sheet.Set(new Geom_ToroidalSurface(gp_Ax3(own.Location(), own.Axis().Direction(), back), own.Radius(), radius));
    } else if (const Handle(Geom_Surface) pipe = SweepPipe(iEdge, radius); !pipe.IsNull()) {
      face.Sheet.Set(pipe);
    } else {
      return false;
    }
    Add(face, way, radius, middle, out);
    const int pipe = _Roundings.OfEdges[iEdge] = static_cast<int>(_Skin.Faces.size()) - 1;
    _Roundings.HalfLengths[pipe] = (edge.Curve->Value(edge.First).XYZ() - middle).Modulus();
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

  // Where the poles of a ball lie farthest from what its face takes: that lies round the way out, within the arcs over its
  // ridges.
  gp_XYZ FindPoles(int iVertex, const std::vector<int>& iRidges, const gp_XYZ& iOut) const {
    constexpr int steps = 24;
    struct Arc {
      gp_XYZ First, Middle, Last;
    };
    std::vector<Arc> arcs;
    for (const int ridge : iRidges) {
      const double end = EndOf(ridge, iVertex);
      const MovedEdge& edge = _Skin.Edges[ridge];
      arcs.push_back({NormalOf(edge, 0, end) * _Towards, FindWayOut(ridge, end), NormalOf(edge, 1, end) * _Towards});
    }
    const auto isWithin = [&](const gp_XYZ& iPole) {
      return arcs.size() > 2 && std::ranges::all_of(arcs, [&](const Arc& iArc) {
               const gp_XYZ across = iArc.First ^ iArc.Middle;
               return (across * iPole) * (across * iOut) >= 0;
             });
    };
    const auto nearnessOf = [&](const gp_XYZ& iPoles) {
      double nearest = isWithin(iPoles) || isWithin(iPoles * -1) ? 1 : std::abs(iOut * iPoles);
      for (const Arc& arc : arcs)
        for (const gp_XYZ& arm : {arc.First, arc.First + arc.Middle, arc.Middle, arc.Middle + arc.Last, arc.Last})
          nearest = std::max(nearest, std::abs(arm * iPoles) / arm.Modulus());
      return nearest;
    };
    gp_XYZ best;
    double least = 2;
    for (int turn = 0; turn < steps; turn++)
      for (int rise = 0; rise <= steps / 4; rise++) {
        const double angle = 2 * M_PI * turn / steps, height = 2 * M_PI * rise / steps;
        const gp_XYZ poles(std::cos(height) * std::cos(angle), std::cos(height) * std::sin(angle), std::sin(height));
        const double nearness = nearnessOf(poles);
        if (nearness >= least) continue;
        least = nearness;
        best = poles;
      }
    return best;
  }

  // Ridges that go on from each other have no ball between them. One may go on as several that share its turn. Where a face takes
  // more than half a turn pipes cross instead.
  void RoundVertex(int iVertex, const std::vector<int>& iRidges, bool iIsHollow) {
    const auto goOn = [&](int iFirst, int iSecond) {
      constexpr double straightOn = -0.9999;
      return RayOf(iFirst, iVertex) * RayOf(iSecond, iVertex) < straightOn;
    };
    for (const int ridge : iRidges) {
      std::vector<int> others = iRidges;
      std::erase(others, ridge);
      if (others.empty() || !std::ranges::all_of(others, [&](int iOther) { return goOn(ridge, iOther); })) continue;
      for (const int other : others) AddArc(other, iVertex, _Roundings.OfEdges.at(ridge));
      return;
    }
    for (std::size_t i = 0; i < iRidges.size(); i++)
      for (std::size_t j = 0; j < i; j++)
        if (goOn(iRidges[i], iRidges[j])) return AddArc(iRidges[i], iVertex, _Roundings.OfEdges.at(iRidges[j]));
    if (iRidges.size() == 2 && RayOf(iRidges[0], iVertex) * RayOf(iRidges[1], iVertex) < -NearlyStraight)
      return Join(iRidges[0], iRidges[1], iVertex);
    if (iIsHollow) return;
    const gp_XYZ centre = _Skin.Vertices[iVertex].Old;
    gp_XYZ out;
    for (const int ridge : iRidges) out += FindWayOut(ridge, EndOf(ridge, iVertex));
    const double way = std::abs(SheetOf(_Skin.Edges[iRidges.front()], 0).Move);
    if (out.Modulus() < 0.1) return;
    MovedFace face;
    const gp_Dir poles(FindPoles(iVertex, iRidges, out.Normalized()));
    gp_Ax3 frame(gp_Pnt(centre), poles);
    if (!poles.IsParallel(gp_Dir(out), 1e-3)) frame = gp_Ax3(gp_Pnt(centre), poles, gp_Dir(out));
    face.Sheet.Set(new Geom_SphericalSurface(frame, way / 2));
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
  // Between the normals, also where the faces lie back to back.
  gp_XYZ FindWayOut(int iEdge, double iRatio) const {
    gp_XYZ out;
    for (const int side : {0, 1})
      out += NormalOf(_Skin.Edges[iEdge], side, iRatio) * _Towards - _Skin.FindWayInto(iEdge, side, iRatio);
    return out.Normalized();
  }
  double EndOf(int iEdge, int iVertex) const { return _Skin.Edges[iEdge].Ends[0] == iVertex ? 0 : 1; }

  struct Section {  // of a pipe along a curve
    double Param;
    gp_XYZ Centre, Slope, Tangent, Turn;  // the turn is the tangent's slope
    gp_XYZ Out;                           // that doesn't turn round the curve
    double Middle = 0, MiddleSlope = 0;   // angle from there to between the ridge's faces
    gp_XYZ ArmAt(double iAngle) const { return Out * std::cos(Middle + iAngle) + (Tangent ^ Out) * std::sin(Middle + iAngle); }
  };

  // The first and last one lie beyond its ends. None where the curve stands still.
  std::vector<Section> SpreadSections(int iEdge, int iSteps, double iBeyond) const {
    const MovedEdge& edge = _Skin.Edges[iEdge];
    const double span = edge.Last - edge.First;
    std::vector<Section> sections;
    for (int i = -1; i <= iSteps + 1; i++) {
      const double inside = edge.First + span * std::clamp(i, 0, iSteps) / iSteps;
      gp_Pnt point;
      gp_Vec slope, bend;
      edge.Curve->D2(inside, point, slope, bend);
      const double speed = slope.Magnitude();
      if (speed < 1e-9) return {};
      const double beyond = (i < 0 ? -1 : i > iSteps ? 1 : 0) * iBeyond / speed;
      const gp_XYZ tangent = slope.XYZ() / speed;
      const gp_XYZ turn = beyond == 0 ? (bend.XYZ() - tangent * (bend.XYZ() * tangent)) / speed : gp_XYZ();
      sections.push_back({inside + beyond, point.XYZ() + slope.XYZ() * beyond, slope.XYZ(), tangent, turn, {}});
    }
    gp_XYZ out = FindWayOut(iEdge, 0);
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
    for (std::size_t i = 0; i < sections.size(); i++) {
      Section& section = sections[i];
      const double ratio = std::clamp((section.Param - edge.First) / span, 0., 1.);
      const gp_XYZ middle = FindWayOut(iEdge, ratio);
      section.Middle = std::atan2(middle * (section.Tangent ^ section.Out), middle * section.Out);
      if (i > 0) section.Middle += 2 * M_PI * std::round((sections[i - 1].Middle - section.Middle) / (2 * M_PI));
    }
    for (std::size_t i = 1; i + 1 < sections.size(); i++)
      sections[i].MiddleSlope =
          (sections[i + 1].Middle - sections[i - 1].Middle) / (sections[i + 1].Param - sections[i - 1].Param);
    return sections;
  }

  // How far the pipe goes to each side of its middle so that all that can lie over its ridge has place on it.
  double FindWidth(const MovedEdge& iEdge, const std::vector<Section>& iSections) const {
    constexpr double margin = 0.05 * M_PI, widest = 0.58 * M_PI;  // one arc, since moved surfaces have to be smooth
    double width = 0;
    for (const Section& section : iSections) {
      const double ratio = std::clamp((section.Param - iEdge.First) / (iEdge.Last - iEdge.First), 0., 1.);
      width = std::max(width, std::acos(std::clamp(NormalOf(iEdge, 0, ratio) * NormalOf(iEdge, 1, ratio), -1., 1.)) / 2);
    }
    return std::min(width + margin, widest);
  }

  // Smaller where it would fold as the curve bends more tightly; where it folds once moved it is nearer to other places.
  static double LimitRadius(const std::vector<Section>& iSections, double iWidth, double iRadius) {
    constexpr double tightest = 0.6;  // of the bend's radius
    for (const Section& section : iSections)
      for (const double part : {-1., -0.5, 0., 0.5, 1.})
        if (const double turn = section.ArmAt(part * iWidth) * section.Turn; iRadius * turn > tightest * section.Slope.Modulus())
          iRadius = tightest * section.Slope.Modulus() / turn;
    return iRadius;
  }

  static Handle(Geom_BSplineSurface) MakePipe(const std::vector<Section>& iSections, double iWidth, double iRadius) {
    constexpr int rows = 4;  // of an arc that may take more than half a turn
    TColgp_Array2OfPnt poles(1, rows, 1, 2 * static_cast<int>(iSections.size()));
    TColStd_Array2OfReal weights(1, poles.NbRows(), 1, poles.NbColumns());
    Handle(Geom_BSplineCurve) row;
    const double between = 1 + 2 * std::cos(iWidth);
    for (int place = 0; place < rows; place++) {
      const bool isEnd = place == 0 || place + 1 == rows;
      const double weight = isEnd ? 1 : between / 3;
      const auto armOf = [&](const Section& iSection) {
        const gp_XYZ end = iSection.ArmAt(place < rows / 2 ? -iWidth : iWidth);
        return (isEnd ? end : (end + iSection.ArmAt(0) * 2) / between) * iRadius;
      };
      row = MakeCubic<Geom_BSplineCurve, TColgp_Array1OfPnt>(
          iSections, [&](const Section& iSection) { return iSection.Centre + armOf(iSection); },
          [&](const Section& iSection) {
            const gp_XYZ arm = armOf(iSection);
            return iSection.Slope - iSection.Tangent * (arm * iSection.Turn) + (iSection.Tangent ^ arm) * iSection.MiddleSlope;
          });
      for (int pole = 1; pole <= row->NbPoles(); pole++) {
        poles(place + 1, pole) = row->Pole(pole);
        weights(place + 1, pole) = weight;
      }
    }
    TColStd_Array1OfReal knots(1, 2);
    knots(2) = 1;
    knots(1) = 0;
    TColStd_Array1OfInteger multiplicities(1, 2);
    multiplicities.Init(rows);
    return new Geom_BSplineSurface(poles, weights, knots, row->Knots(), multiplicities, row->Multiplicities(), rows - 1, 3);
  }

  // Between the sections.
  static double FindDeviation(const Geom_Surface& iPipe, const MovedEdge& iEdge, const std::vector<Section>& iSections,
                              double iRadius) {
    double deviation = 0;
    for (std::size_t i = 1; i + 2 < iSections.size(); i++)
      for (const double across : {0.25, 0.5, 0.75}) {
        const double between = (iSections[i].Param + iSections[i + 1].Param) / 2;
        deviation = std::max(deviation, std::abs(iPipe.Value(across, between).Distance(iEdge.Curve->Value(between)) - iRadius));
      }
    return deviation;
  }

  // Along a free-form curve, a little beyond its ends.
  Handle(Geom_Surface) SweepPipe(int iEdge, double& ioRadius) const {
    constexpr double least = 0.02, nearly = 1e-6;  // of what was wanted, mm
    constexpr int fewest = 64, most = 512;
    const double wanted = ioRadius;
    Handle(Geom_BSplineSurface) pipe;
    for (int steps = fewest; steps <= most; steps *= 2) {
      const std::vector<Section> sections = SpreadSections(iEdge, steps, wanted);
      if (sections.empty()) return {};
      const double width = FindWidth(_Skin.Edges[iEdge], sections);
      ioRadius = LimitRadius(sections, width, wanted);
      if (ioRadius < least * wanted) return {};
      pipe = MakePipe(sections, width, ioRadius);
      if (FindDeviation(*pipe, _Skin.Edges[iEdge], sections, ioRadius) < nearly) break;
    }
    return pipe;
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

  // A ball between them would be too narrow to be found: their pipes end in the plane where they meet.
  void Join(int iFirst, int iSecond, int iVertex) {
    const gp_XYZ into = (RayOf(iFirst, iVertex) - RayOf(iSecond, iVertex)).Normalized();
    const int pipes[2] = {_Roundings.OfEdges.at(iFirst), _Roundings.OfEdges.at(iSecond)};
    _Roundings.Joints[iVertex] = {{pipes[0], pipes[1]}, into};
    AddArc(iFirst, iVertex, pipes[1], into);
  }

  // Where a pipe goes over into a ball, or into the next one; across its own ridge, unless that is told.
  void AddArc(int iRidge, int iVertex, int iNext, const gp_XYZ& iAcross = {}) {
    const MovedEdge& edge = _Skin.Edges[iRidge];
    const int pipe = _Roundings.OfEdges.at(iRidge);
    // Half of it tells the plane also where the faces lie back to back.
    const gp_XYZ centre = _Skin.Vertices[iVertex].Old, first = NormalOf(edge, 0, EndOf(iRidge, iVertex)) * _Towards,
                 middle = FindWayOut(iRidge, EndOf(iRidge, iVertex)), axis = first ^ middle;
    const double angle = 2 * std::atan2(axis.Modulus(), first * middle);
    if (angle < LeastArc || axis.Modulus() < 1e-6) return;
    const double radius = std::abs(SheetOf(edge, 0).Move) - std::abs(_Skin.Faces[pipe].Sheet.Move);
    const bool isTold = iAcross.SquareModulus() > 0;
    const gp_XYZ across = isTold ? iAcross * std::copysign(1, iAcross * axis) : axis;
    const gp_Circ circle(gp_Ax2(gp_Pnt(centre), gp_Dir(across), gp_Dir(first)), radius);
    MovedEdge arc;
    arc.Across = iAcross;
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
    if (first.Move != 0 && first.Move == second.Move && iSkin.IsRidge(number, iTowards)) ridges.push_back(number);
  }
  return ridges;
}

// Whether faces would run on far beyond it.
bool SkinTracer::IsSharp(const MovedSkin& iSkin, int iRidge) {
  const MovedEdge& edge = iSkin.Edges[iRidge];
  const auto normalOn = [&](int iSide) { return iSkin.Faces[edge.Sides[iSide].Face].Sheet.Normal(edge.Sides[iSide].At(0.5)); };
  return normalOn(0) * normalOn(1) < SharpestCorner;
}

// Whether it hardly turns the skin, and runs between pairs of others that hardly turn there: their pipes go on without one for
// it.
bool SkinTracer::EndsAtJoints(const MovedSkin& iSkin, const std::vector<int>& iRidges, int iRidge) {
  const MovedEdge& edge = iSkin.Edges[iRidge];
  const auto normalOn = [&](int iSide) { return iSkin.Faces[edge.Sides[iSide].Face].Sheet.Normal(edge.Sides[iSide].At(0.5)); };
  return normalOn(0) * normalOn(1) > NearlyStraight && std::ranges::all_of(edge.Ends, [&](int iEnd) {
           std::vector<gp_XYZ> rays;
           for (const int other : iRidges)
             if (const auto& ends = iSkin.Edges[other].Ends; other != iRidge && (ends[0] == iEnd || ends[1] == iEnd))
               rays.push_back(iSkin.FindRay(other, iEnd));
           return rays.empty() || (rays.size() == 2 && rays[0] * rays[1] < -NearlyStraight);
         });
}

// Faces that all but touch each other along their edge, though not everywhere, neither cross there nor count as tangent. They go
// over into each other smoothly: what the angle shifts is too small to matter. Splines may fold back a hair's breadth at their
// border, which turns their normal round.
void SkinTracer::JoinTouching(MovedSkin& ioSkin) {
  constexpr int pieces = 10;
  constexpr double touching = 0.0065, most = 0.02;  // angles
  for (MovedEdge& edge : ioSkin.Edges) {
    if (edge.IsDead || edge.IsPole || edge.IsFree() || edge.IsSmooth) continue;
    bool isTouching = false, isFlat = true;
    for (int i = 1; isFlat && i < pieces; i++) {
      const auto normalOn = [&](const MovedSide& iSide) {
        return ioSkin.Faces[iSide.Face].Sheet.Normal(iSide.At(static_cast<double>(i) / pieces));
      };
      const gp_XYZ first = normalOn(edge.Sides[0]), second = normalOn(edge.Sides[1]);
      isTouching = isTouching || (first - second).Modulus() < touching;
      isFlat = (first ^ second).Modulus() < most;
    }
    edge.IsSmooth = isTouching && isFlat;
  }
}

SkinRoundings SkinTracer::AddRoundings(MovedSkin& ioSkin, RoundCorners iRound, const std::set<int>& iRolled) {
  JoinTouching(ioSkin);
  if (iRound == RoundCorners::None && iRolled.empty()) return {};
  const double towards = std::ranges::any_of(ioSkin.Faces, [](const MovedFace& iFace) { return iFace.Sheet.Move < 0; }) ? -1 : 1;
  std::vector<int> ridges = FindRidges(ioSkin, towards);
  std::erase_if(ridges, [&, all = ridges](int iRidge) { return !iRolled.contains(iRidge) && EndsAtJoints(ioSkin, all, iRidge); });
  std::set<int> first = iRolled;
  if (iRound != RoundCorners::None)
    std::ranges::copy_if(ridges, std::inserter(first, first.end()),
                         [&](int iRidge) { return iRound == RoundCorners::All || IsSharp(ioSkin, iRidge); });
  std::set<int> parting;  // a face that goes on alone would leave the pipes beside it
  std::ranges::copy_if(ridges, std::inserter(parting, parting.end()), [&](int iRidge) {
    return std::ranges::any_of(ioSkin.Edges[iRidge].Sides,
                               [&](const MovedSide& iSide) { return ioSkin.Faces[iSide.Face].GoesOnAlone; });
  });
  for (const int ridge : AddJoined(ioSkin, ridges, parting)) first.erase(ridge);
  const std::set<int> rolled = AddJoined(ioSkin, ridges, first);
  RoundedSkin rounded(ioSkin, towards);
  std::map<int, std::vector<int>> corners;
  for (const int ridge : rolled) {
    const std::array<int, 2> ends{ioSkin.Edges[ridge].Ends[0], ioSkin.Edges[ridge].Ends[1]};
    if (rounded.RoundEdge(ridge))
      for (const int end : ends) corners[end].push_back(ridge);
  }
  const auto endsAtStill = [&](int iVertex) {  // what stays cuts off the pipe there
    return std::ranges::any_of(ioSkin.FacesAt(iVertex), [&](int iFace) { return ioSkin.Faces[iFace].Sheet.Move == 0; });
  };
  for (const auto& [vertex, edges] : corners)
    rounded.RoundVertex(vertex, edges, ioSkin.CountHollows(vertex) > 0 || endsAtStill(vertex));
  return rounded.GetRoundings();
}

std::set<int> SkinTracer::FindFailedRidges() const {
  if (!_Reason || !_Lost) return {};
  const auto isLost = [&](int iSheet) { return std::ranges::find(_Lost->Sheets, iSheet) != std::end(_Lost->Sheets); };
  std::vector<int> rounded;
  std::set<int> failed;
  for (const auto& [ridge, pipe] : _Roundings.OfEdges) {
    rounded.push_back(ridge);
    if (isLost(pipe)) failed.insert(ridge);
  }
  for (const auto& [vertex, ball] : _Roundings.OfVertices)
    for (const int ridge : rounded)
      if (isLost(ball) && std::ranges::find(_Skin.Edges[ridge].Ends, vertex) != std::end(_Skin.Edges[ridge].Ends))
        failed.insert(ridge);
  return AddJoined(_Skin, rounded, failed);
}
