#include "lean/Isocline.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepTools.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ElSLib.hxx>
#include <ShapeAnalysis_Curve.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <ShapeConstruct_ProjectCurveOnSurface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "cut/SewnFaces.h"
#include "engine/EngineProgress.h"
#include "engine/TightCorners.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/SoundSplitter.h"
#include "lean/TouchingFiller.h"
#include "offset/MovedSheet.h"
#include "round/CurvesThrough.h"
#include "stream/ZorWatchedRun.h"

bool SlopeAt(const BRepAdaptor_Surface& iFace, const gp_Pnt2d& iParams, const gp_Vec& iDirection, FaceSlope& oSlope) {
  gp_Pnt point;
  gp_Vec uu, vv, uv;
  gp_Vec &u = oSlope.U, &v = oSlope.V;
  iFace.D2(iParams.X(), iParams.Y(), point, u, v, uu, vv, uv);
  const gp_Vec normal = u ^ v;
  const double area = normal.Magnitude();
  if (!(area > 1e-9 * (u.Magnitude() * v.Magnitude() + 1e-30))) return false;
  const double sign = iFace.Face().Orientation() == TopAbs_REVERSED ? -1 : 1;
  const gp_Vec unit = normal / area, byU = ((uu ^ v) + (u ^ uv)) / area, byV = ((uv ^ v) + (u ^ vv)) / area;
  oSlope.Sine = sign * (unit * iDirection);
  oSlope.Gradient.SetCoord(sign * (iDirection * (byU - unit * (unit * byU))), sign * (iDirection * (byV - unit * (unit * byV))));
  return true;
}

namespace {

// Starts where a grid shows a change of sign, and steps along the line.
class IsoclineMarch {
 public:
  IsoclineMarch(const BRepAdaptor_Surface& iFace, const gp_Vec& iDirection, double iSine)
      : _Face(iFace),
        _Direction(iDirection),
        _Sine(iSine),
        _Low{iFace.FirstUParameter(), iFace.FirstVParameter()},
        _High{iFace.LastUParameter(), iFace.LastVParameter()} {
    const gp_Pnt corner = iFace.Value(_Low[0], _Low[1]);
    _Step = std::max(1e-3, 0.01 * corner.Distance(iFace.Value((_Low[0] + _High[0]) / 2, (_Low[1] + _High[1]) / 2)));
  }

  std::vector<TopoDS_Edge> Run() {
    FindSeeds();
    std::vector<TopoDS_Edge> edges;
    for (std::size_t seed = 0; seed < _Seeds.size(); ++seed) {
      if (_IsDone[seed]) continue;
      std::vector<gp_Pnt2d> line{_Seeds[seed]};
      const bool isRing = Walk(1, line);
      if (!isRing) {
        std::ranges::reverse(line);
        Walk(-1, line);
      }
      _IsDone[seed] = 1;
      if (line.size() < MostSteps) AddEdge(line, isRing, edges);  // else it goes round for ever
    }
    return edges;
  }

 private:
  static constexpr std::size_t MostSteps = 4000;

  gp_Pnt PointAt(const gp_Pnt2d& iParams) const { return _Face.Value(iParams.X(), iParams.Y()); }
  // Above the wanted sine; 0 at poles.
  double RiseAt(const gp_Pnt2d& iParams) const {
    FaceSlope slope;
    return SlopeAt(_Face, iParams, _Direction, slope) ? slope.Sine - _Sine : 0;
  }

  void FindSeeds() {
    constexpr int cells = 24;
    for (const int way : {0, 1})
      for (int row = 0; row <= cells; ++row) {
        const double across = _Low[way] + (_High[way] - _Low[way]) * row / cells;
        const auto placeAt = [&](double iAlong) { return way == 0 ? gp_Pnt2d(across, iAlong) : gp_Pnt2d(iAlong, across); };
        double before = 0, last = 0;
        for (int column = 0; column <= cells; ++column) {
          const double along = _Low[1 - way] + (_High[1 - way] - _Low[1 - way]) * column / cells;
          const double rise = RiseAt(placeAt(along));
          if (rise * before < 0) {
            double low = last, high = along;
            for (int halving = 0; halving < 50; ++halving)
              (RiseAt(placeAt((low + high) / 2)) * before > 0 ? low : high) = (low + high) / 2;
            _Seeds.push_back(placeAt((low + high) / 2));
          }
          before = rise;
          last = along;
        }
      }
    _IsDone.resize(_Seeds.size());
  }

  // Appends the places up to the border of the parameters, or all round. True for a ring.
  bool Walk(int iSense, std::vector<gp_Pnt2d>& ioLine) {
    bool isAway = false;  // from where it starts
    for (std::size_t step = 0; step < MostSteps; ++step) {
      ZorGoOn();
      const gp_Pnt2d at = ioLine.back();
      FaceSlope slope;
      if (!SlopeAt(_Face, at, _Direction, slope) || slope.Gradient.Magnitude() < 1e-14) return false;
      gp_Vec2d way(-slope.Gradient.Y() * iSense, slope.Gradient.X() * iSense);
      way *= _Step / (slope.U * way.X() + slope.V * way.Y()).Magnitude();
      const gp_Pnt2d next = FindNext(at, way);
      if (!IsInside(next)) {
        const gp_Pnt2d end = FindEnd(at, way);
        MarkSeeds(at, end);
        if (PointAt(end).Distance(PointAt(at)) > 1e-3 * _Step)
          ioLine.push_back(end);
        else if (ioLine.size() > 1)
          ioLine.back() = end;
        return false;
      }
      const gp_Pnt point = PointAt(next);
      if (point.Distance(PointAt(at)) < 1e-3 * _Step) return false;
      MarkSeeds(at, next);
      if (ioLine.size() > 1 && IsBackAt(next, ioLine[ioLine.size() - 2])) return false;
      const bool isNear = point.Distance(PointAt(ioLine.front())) < 0.7 * _Step;
      if (iSense == 1 && step > 1 && isAway && isNear) {
        MarkSeeds(next, ioLine.front());
        gp_Pnt2d end = ioLine.front();  // it may lie on the other side of a seam
        const double periods[] = {_Face.IsUPeriodic() ? _Face.UPeriod() : 0, _Face.IsVPeriodic() ? _Face.VPeriod() : 0};
        for (const int k : {1, 2})
          if (const double period = periods[k - 1]; period > 0)
            end.SetCoord(k, end.Coord(k) + period * std::round((next.Coord(k) - end.Coord(k)) / period));
        ioLine.push_back(end);
        return true;
      }
      isAway = isAway || !isNear;
      ioLine.push_back(next);
    }
    return false;
  }

  // A shorter step stays on the line where a whole one would lead onto another that runs back close beside it.
  gp_Pnt2d FindNext(const gp_Pnt2d& iFrom, const gp_Vec2d& iWay) const {
    constexpr int halvings = 6;  // the line bends away from a step by its square
    const gp_Vec tangent = TangentAt(iFrom);
    const gp_Pnt2d whole = Settle(iFrom.Translated(iWay), -1);
    gp_Pnt2d next = whole;
    for (int halving = 1; IsInside(next) && TangentAt(next) * tangent < 0; ++halving) {
      if (halving > halvings) return whole;  // a sharp turn
      next = Settle(iFrom.Translated(iWay * std::pow(0.5, halving)), -1);
    }
    return IsInside(next) ? next : whole;
  }

  // Where the slope hardly passes the angle, two lines run so close together that each step would lead onto the other and back.
  bool IsBackAt(const gp_Pnt2d& iPlace, const gp_Pnt2d& iEarlier) const {
    return PointAt(iPlace).Distance(PointAt(iEarlier)) < 0.5 * _Step && TangentAt(iPlace) * TangentAt(iEarlier) > 0;
  }

  // Where the line leaves the parameters, between a place and the one that is a step ahead.
  gp_Pnt2d FindEnd(const gp_Pnt2d& iFrom, const gp_Vec2d& iWay) const {
    constexpr int halvings = 50;
    gp_Pnt2d inside = iFrom, outside = iFrom.Translated(iWay);
    double low = 0, high = 1;
    for (int halving = 0; halving < halvings; ++halving) {
      const double middle = (low + high) / 2;
      const gp_Pnt2d place = Settle(iFrom.Translated(iWay * middle), -1);
      (IsInside(place) ? low : high) = middle;
      (IsInside(place) ? inside : outside) = place;
    }
    for (const int k : {0, 1}) {
      const double border = std::clamp(outside.Coord(k + 1), _Low[k], _High[k]);
      if (border == outside.Coord(k + 1)) continue;
      gp_Pnt2d end = inside;
      end.SetCoord(k + 1, border);
      end = Settle(end, k);
      if (IsInside(end) && PointAt(end).Distance(PointAt(inside)) < 1e-3 * _Step) return end;
    }
    return inside;
  }

  bool IsInside(const gp_Pnt2d& iParams) const {  // not where Newton has lost its way
    const auto isBetween = [&](int k) {
      const double slack = 1e-9 * (_High[k] - _Low[k]), param = iParams.Coord(k + 1);
      return param >= _Low[k] - slack && param <= _High[k] + slack;
    };
    return isBetween(0) && isBetween(1);
  }

  // Newton back to the line, on a border along that.
  gp_Pnt2d Settle(gp_Pnt2d iPlace, int iBorder) const {
    constexpr int turns = 12;
    FaceSlope slope;
    for (int turn = 0; turn < turns && SlopeAt(_Face, iPlace, _Direction, slope); ++turn) {
      const double rise = slope.Sine - _Sine;
      if (std::abs(rise) < 1e-13) break;
      if (iBorder < 0) {
        iPlace.Translate(slope.Gradient * (-rise / slope.Gradient.SquareMagnitude()));
        continue;
      }
      const int free = 2 - iBorder;
      const double change = slope.Gradient.Coord(free);
      if (std::abs(change) < 1e-14) break;
      iPlace.SetCoord(free, iPlace.Coord(free) - rise / change);
    }
    return iPlace;
  }

  gp_Vec TangentAt(const gp_Pnt2d& iParams) const {
    FaceSlope slope;
    if (!SlopeAt(_Face, iParams, _Direction, slope)) return {};
    const gp_Vec tangent = slope.V * slope.Gradient.X() - slope.U * slope.Gradient.Y();
    return tangent / std::max(tangent.Magnitude(), 1e-300);
  }

  // Those that a step has passed; the more the line turns, the further it is from the chord.
  void MarkSeeds(const gp_Pnt2d& iFrom, const gp_Pnt2d& iTo) {
    const gp_Pnt from = PointAt(iFrom);
    const gp_Vec step(from, PointAt(iTo));
    const double length = step.Magnitude(), apart = 0.05 * _Step + 0.5 * std::max((TangentAt(iFrom) ^ step).Magnitude(),
                                                                                  (TangentAt(iTo) ^ step).Magnitude());
    for (std::size_t seed = 0; seed < _Seeds.size(); ++seed) {
      if (_IsDone[seed]) continue;
      const gp_Vec to(from, PointAt(_Seeds[seed]));
      const double share = std::clamp(to * step / std::max(length * length, 1e-300), 0., 1.);
      if ((to - step * share).Magnitude() < apart) _IsDone[seed] = 1;
    }
  }

  void AddEdge(const std::vector<gp_Pnt2d>& iLine, bool iIsRing, std::vector<TopoDS_Edge>& ioEdges) const {
    const int count = int(iLine.size());
    if (count < 3) return;
    std::vector<double> lengths{0};  // of arcs: by chords the places would lie unevenly where the last step is shorter
    for (int k = 1; k < count; ++k) {
      const double chord = PointAt(iLine[k]).Distance(PointAt(iLine[k - 1]));
      if (chord < 1e-9) return;
      const double half = std::asin(std::min(1., (TangentAt(iLine[k]) ^ TangentAt(iLine[k - 1])).Magnitude())) / 2;
      lengths.push_back(lengths.back() + (half > 1e-6 ? chord * half / std::sin(half) : chord));
    }
    const double last = lengths.back();
    // Between steps by the polynomial through those around, so that few spans serve.
    const auto placeAt = [&](double iParam) {
      constexpr int most = 8;
      if (iParam < 1e-9 * last || iParam > (1 - 1e-9) * last)
        return PointAt(iIsRing || iParam < last / 2 ? iLine[0] : iLine.back());
      const int next = int(std::ranges::upper_bound(lengths, iParam) - lengths.begin()), used = std::min(most, count),
                first = std::clamp(next - used / 2, 0, count - used);
      gp_XY place;
      for (int k = first; k < first + used; ++k) {
        double share = 1;
        for (int other = first; other < first + used; ++other)
          if (other != k) share *= (iParam - lengths[other]) / (lengths[k] - lengths[other]);
        place += iLine[k].XY() * share;
      }
      return PointAt(Settle(place, -1));
    };
    const FittedSpline fitted = FitSpline(placeAt, 0, last, 110);
    if (fitted.Gap < 1e-7) return ioEdges.push_back(BRepBuilderAPI_MakeEdge(fitted.Curve));
    // The surface has sharper turns than a smooth curve can follow as a whole.
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
    const Handle(TColStd_HArray1OfReal) params = new TColStd_HArray1OfReal(1, count);
    for (int k = 0; k < count; ++k) {
      points->SetValue(k + 1, PointAt(iLine[iIsRing && k + 1 == count ? 0 : k]));
      params->SetValue(k + 1, lengths[k]);
    }
    GeomAPI_Interpolate through(points, params, false, 1e-10);
    through.Perform();
    if (through.IsDone()) ioEdges.push_back(BRepBuilderAPI_MakeEdge(through.Curve()));
  }

  const BRepAdaptor_Surface& _Face;
  gp_Vec _Direction;
  double _Sine, _Low[2], _High[2], _Step;
  std::vector<gp_Pnt2d> _Seeds;
  std::vector<char> _IsDone;
};

// Closed forms on round surfaces. None where there is no closed form.
class RoundIsoclines {
 public:
  RoundIsoclines(const BRepAdaptor_Surface& iFace, const gp_Vec& iDirection, double iAngle)
      : _Face(iFace), _Direction(iDirection), _Angle(iAngle) {}

  std::optional<std::vector<TopoDS_Edge>> Find() {
    const double sine = std::sin(_Angle);
    switch (_Face.GetType()) {
      case GeomAbs_Plane:
        return _Edges;
      case GeomAbs_Cylinder: {
        const Frame frame = FrameOf(_Face.Cylinder().Position());
        if (frame.Across > 1e-6) AddRulings(frame.Sign * sine / frame.Across, frame.Phase);
        return _Edges;
      }
      case GeomAbs_Cone: {
        const Frame frame = FrameOf(_Face.Cone().Position());
        const double half = _Face.Cone().SemiAngle();
        if (frame.Across > 1e-6)
          AddRulings((frame.Sign * sine + std::sin(half) * frame.Up) / (std::cos(half) * frame.Across), frame.Phase);
        return _Edges;
      }
      case GeomAbs_Sphere: {
        const gp_Sphere sphere = _Face.Sphere();
        const Frame frame = FrameOf(sphere.Position());
        gp_Ax2 place(sphere.Location().Translated(_Direction * (frame.Sign * sphere.Radius() * sine)), gp_Dir(_Direction));
        if (frame.Across < 1e-9) place.SetXDirection(sphere.Position().XDirection());  // starts on the seam
        _Edges.push_back(BRepBuilderAPI_MakeEdge(gp_Circ(place, sphere.Radius() * std::cos(_Angle))));
        return _Edges;
      }
      case GeomAbs_Torus: {
        const Frame frame = FrameOf(_Face.Torus().Position());
        if (frame.Across >= 1e-9) return {};
        const double turn = std::asin(frame.Sign * sine / frame.Up);
        AddCircles(turn);
        AddCircles(M_PI - turn);
        return _Edges;
      }
      default:
        return {};
    }
  }

 private:
  struct Frame {
    double Across, Phase, Up;  // the direction in the surface's own axes
    double Sign;               // of the outward normal against the one that leads away from the axis
  };
  Frame FrameOf(const gp_Ax3& iAxes) const {
    const double x = gp_Vec(iAxes.XDirection()) * _Direction, y = gp_Vec(iAxes.YDirection()) * _Direction;
    const bool isOutside = (_Face.Face().Orientation() == TopAbs_REVERSED) != iAxes.Direct();
    return {std::hypot(x, y), std::atan2(y, x), gp_Vec(iAxes.Direction()) * _Direction, isOutside ? 1. : -1.};
  }
  template <class Visit>
  void VisitTurns(double iParam, double iLow, double iHigh, const Visit& iVisit) const {
    for (int turn = -2; turn <= 2; ++turn)
      if (const double param = iParam + turn * 2 * M_PI; param > iLow + 1e-9 && param < iHigh - 1e-9) iVisit(param);
  }
  void AddRulings(double iCosine, double iPhase) {
    if (std::abs(iCosine) >= 1) return;
    for (const int sign : {-1, 1})
      VisitTurns(iPhase + sign * std::acos(iCosine), _Face.FirstUParameter(), _Face.LastUParameter(), [&](double iU) {
        _Edges.push_back(
            BRepBuilderAPI_MakeEdge(_Face.Value(iU, _Face.FirstVParameter()), _Face.Value(iU, _Face.LastVParameter())));
      });
  }
  void AddCircles(double iTurn) {
    const double first = _Face.FirstUParameter(), last = _Face.LastUParameter();
    VisitTurns(iTurn, _Face.FirstVParameter(), _Face.LastVParameter(), [&](double iV) {
      const gp_Torus torus = _Face.Torus();
      const gp_Circ circle = ElSLib::TorusVIso(torus.Position(), torus.MajorRadius(), torus.MinorRadius(), iV);
      const bool isWhole = last - first > 2 * M_PI - 1e-9;
      _Edges.push_back(isWhole ? BRepBuilderAPI_MakeEdge(circle) : BRepBuilderAPI_MakeEdge(circle, first, last));
    });
  }

  const BRepAdaptor_Surface& _Face;
  gp_Vec _Direction;
  double _Angle;
  std::vector<TopoDS_Edge> _Edges;
};

}  // namespace

// A spline that stands for a round surface, as a face of that; else the face itself.
static TopoDS_Face FindRoundPatch(const TopoDS_Face& iFace) {
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  const Handle(Geom_Surface) spline = BRep_Tool::Surface(iFace), plain = RecogniseSurface(spline, box);
  if (plain.IsNull()) return iFace;
  MovedSheet sheet;
  sheet.Set(plain);
  constexpr int steps = 8;
  gp_XY middle;
  const auto normalAt = [](const Handle(Geom_Surface) & iSurface, const gp_XY& iPlace) {
    gp_Pnt point;
    gp_Vec u, v;
    iSurface->D1(iPlace.X(), iPlace.Y(), point, u, v);
    return u ^ v;
  };
  sheet.FindFoot(spline->Value(box.At(0.5, 0.5).X(), box.At(0.5, 0.5).Y()).XYZ(), middle);
  ParamBox own{1e300, -1e300, 1e300, -1e300};
  for (int i = 0; i <= steps; ++i)
    for (int j = 0; j <= steps; ++j) {
      const gp_XY on = box.At(double(i) / steps, double(j) / steps);
      gp_XY place = middle;
      sheet.FindFoot(spline->Value(on.X(), on.Y()).XYZ(), place);
      own = {std::min(own.LowU, place.X()), std::max(own.HighU, place.X()), std::min(own.LowV, place.Y()),
             std::max(own.HighV, place.Y())};
    }
  if (own.HighU - own.LowU < 1e-9 || own.HighV - own.LowV < 1e-9 || own.HighU - own.LowU > 2 * M_PI) return iFace;
  const bool isTurned = normalAt(spline, box.At(0.5, 0.5)) * normalAt(plain, middle) < 0;
  BRepBuilderAPI_MakeFace make(plain, own.LowU, own.HighU, own.LowV, own.HighV, 1e-7);
  if (!make.IsDone()) return iFace;
  return TopoDS::Face(
      make.Face().Oriented(isTurned == (iFace.Orientation() == TopAbs_REVERSED) ? TopAbs_FORWARD : TopAbs_REVERSED));
}

std::vector<TopoDS_Edge> FindIsoclines(const TopoDS_Face& iFace, const gp_Vec& iDirection, double iAngle) {
  if (BRepAdaptor_Surface(iFace, false).GetType() > GeomAbs_Torus) {
    const BRepAdaptor_Surface plain(FindRoundPatch(iFace), true);
    if (const auto edges = RoundIsoclines(plain, iDirection, iAngle).Find()) return *edges;
  }
  const BRepAdaptor_Surface face(iFace, true);
  if (const auto edges = RoundIsoclines(face, iDirection, iAngle).Find()) return *edges;
  return IsoclineMarch(face, iDirection, std::sin(iAngle)).Run();
}

constexpr double MostGap = 0.01;  // a cut along lines that lie farther off takes the engine minutes and fails

// Where a round runs out into a plane along the direction, its whole border is such a line. What else is found there goes to and
// fro beside it.
static bool RunsAlongBorder(const BRepAdaptor_Curve& iLine, const TopoDS_Face& iFace) {
  constexpr double near = 1e-3;
  constexpr std::array ratios{0.2, 0.5, 0.8};
  const double first = iLine.FirstParameter(), length = iLine.LastParameter() - first;
  for (TopExp_Explorer border(iFace, TopAbs_EDGE); border.More(); border.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(border.Current());
    if (BRep_Tool::Degenerated(edge)) continue;
    const BRepAdaptor_Curve curve(edge);
    if (std::ranges::all_of(ratios, [&](double iRatio) {
          gp_Pnt foot;
          double param = 0;
          return ShapeAnalysis_Curve().Project(curve, iLine.Value(first + iRatio * length), 1e-7, foot, param) < near;
        }))
      return true;
  }
  return false;
}

// Of a line on a face's surface. Cut at the borders alone, as it takes the engine long to find out that it lies on the face.
static std::vector<TopoDS_Edge> FindPiecesWithin(const TopoDS_Edge& iLine, const TopoDS_Face& iFace) {
  TopTools_ListOfShape arguments, tools;
  arguments.Append(iLine);
  for (TopExp_Explorer border(iFace, TopAbs_EDGE); border.More(); border.Next())
    if (!BRep_Tool::Degenerated(TopoDS::Edge(border.Current()))) tools.Append(border.Current());
  SoundSplitter splitter;
  if (!splitter.Split(arguments, tools)) return {};
  std::vector<TopoDS_Edge> pieces;
  ShapeAnalysis_Surface surface(BRep_Tool::Surface(iFace));
  const BRepTopAdaptor_FClass2d border(iFace, 1e-7);
  std::optional<gp_Pnt2d> last;  // from there on the next place is found much quicker
  for (TopExp_Explorer each(splitter.Shape(), TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& piece = TopoDS::Edge(each.Current());
    const BRepAdaptor_Curve curve(piece);
    const double first = curve.FirstParameter(), length = curve.LastParameter() - first;
    const bool isWithin = std::ranges::all_of(std::array{0.25, 0.5, 0.75}, [&](double iRatio) {
      const gp_Pnt point = curve.Value(first + iRatio * length);
      const gp_Pnt2d place = last ? surface.NextValueOfUV(*last, point, 1e-7, MostGap) : surface.ValueOfUV(point, 1e-7);
      last = place;
      return border.Perform(place) == TopAbs_IN && surface.Value(place).Distance(point) < MostGap;
    });
    if (isWithin && BRep_Tool::Tolerance(piece) < MostGap && !RunsAlongBorder(curve, iFace)) pieces.push_back(piece);
  }
  return pieces;
}

// The same line, but for an end, which goes to a place hardly beside it. It stays on the surface as far as that place allows.
static TopoDS_Edge MoveEnd(const IsoclineCut::Line& iLine, bool iIsLast, const gp_Pnt& iTo) {
  constexpr int beside = 8;  // the higher the shorter is the part that may leave the surface
  const BRepAdaptor_Curve curve(iLine.Edge);
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  ShapeAnalysis_Surface surface(BRep_Tool::Surface(iLine.Face));
  const gp_Vec way(curve.Value(iIsLast ? last : first), iTo);
  gp_Pnt2d place = surface.ValueOfUV(curve.Value((first + last) / 2), 1e-7);
  const auto findFoot = [&](double iParam) {
    const double ratio = (iParam - first) / (last - first);
    place = surface.NextValueOfUV(place, curve.Value(iParam).Translated(way * (iIsLast ? ratio : 1 - ratio)), 1e-7);
    return surface.Value(place);
  };
  const gp_Vec rest(findFoot(iIsLast ? last : first), iTo);
  const FittedSpline fitted = FitSpline(
      [&](double iParam) {
        const double ratio = (iParam - first) / (last - first);
        return findFoot(iParam).Translated(rest * std::pow(iIsLast ? ratio : 1 - ratio, beside));
      },
      first, last);
  return fitted.Gap < 1e-6 ? TopoDS_Edge(BRepBuilderAPI_MakeEdge(fitted.Curve)) : iLine.Edge;
}

// Round faces of real data that go on from each other are hardly ever tangent to the last. Their lines end beside each other on
// the border between them then, and the engine would make one corner of both. Here one of them goes to the other's end.
static void MeetAtBorders(std::vector<IsoclineCut::Line>& ioLines) {
  constexpr double same = 1e-6, near = 2 * MostGap;
  const auto endOf = [](const IsoclineCut::Line& iLine, bool iIsLast) {
    const BRepAdaptor_Curve curve(iLine.Edge);
    return curve.Value(iIsLast ? curve.LastParameter() : curve.FirstParameter());
  };
  const auto findOtherEnd = [&](const IsoclineCut::Line& iLine, const gp_Pnt& iEnd) -> std::optional<gp_Pnt> {
    for (const IsoclineCut::Line& other : ioLines)
      for (const bool isLast : {false, true})
        if (const gp_Pnt place = endOf(other, isLast); !other.Face.IsSame(iLine.Face) && place.Distance(iEnd) < near)
          return place;
    return {};
  };
  for (IsoclineCut::Line& line : ioLines) {
    if (BRepAdaptor_Curve(line.Edge).GetType() < GeomAbs_BezierCurve) continue;  // these are exact
    for (const bool isLast : {false, true})
      if (const gp_Pnt end = endOf(line, isLast); const auto place = findOtherEnd(line, end))
        if (place->Distance(end) > same) line.Edge = MoveEnd(line, isLast, *place);
  }
}

IsoclineCut CutAtIsoclines(const TopoDS_Shape& iShape, const std::vector<TopoDS_Face>& iFaces, const gp_Vec& iDirection,
                           double iAngle) {
  std::vector<IsoclineCut::Line> lines;
  for (const TopoDS_Face& face : iFaces)
    for (const TopoDS_Edge& edge : FindIsoclines(face, iDirection, iAngle)) {
      for (const TopoDS_Edge& line : FindPiecesWithin(edge, face)) lines.push_back({line, face});
    }
  MeetAtBorders(lines);
  return CutAlongLines(iShape, lines);
}

namespace {

// A line may end within a face, as a seam between walls does where they have leaned since. Isoclines stay: strips may hang from
// them.
void DropLinesThatEndInside(const TopoDS_Shape& iCut, const TopoDS_Shape& iShape, const std::vector<IsoclineCut::Line>& iLines,
                            BRepAlgoAPI_BuilderAlgo& ioSplitter) {
  TopTools_MapOfShape old, kept;
  const auto keep = [&](const TopoDS_Shape& iEdge) {
    kept.Add(iEdge);
    for (const TopoDS_Shape& image : ioSplitter.Modified(iEdge)) kept.Add(image);
  };
  for (const TopoDS_Face& face : FacesIn(iShape)) {
    old.Add(face);
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      if (edge.Current().Orientation() == TopAbs_INTERNAL) keep(edge.Current());
  }
  for (const IsoclineCut::Line& line : iLines)
    if (!line.Face.IsNull()) keep(line.Edge);
  for (const TopoDS_Face& face : FacesIn(iCut))
    if (!old.Contains(face)) DropLooseEdges(face, kept);
}

// Without a shape where the engine can't do it.
IsoclineCut CutTogether(const TopoDS_Shape& iShape, const std::vector<IsoclineCut::Line>& iLines) {
  IsoclineCut cut{iShape, {}, {}};
  if (iLines.empty()) return cut;
  TopTools_ListOfShape lines, shape;
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iShape, TopAbs_FACE, faces);
  LinesFiller filler;
  filler.AddArgument(iShape);
  for (const IsoclineCut::Line& line : iLines) {
    lines.Append(line.Edge);
    filler.AddArgument(line.Edge);
    if (faces.Contains(line.Face)) filler.AddLine(line.Edge, line.Face);  // it may have gone in an earlier cut
  }
  filler.SetNonDestructive(true);
  filler.Perform(EngineProgress());
  if (filler.HasErrors()) return {};
  shape.Append(iShape);
  SoundSplitter splitter(filler);
  if (!splitter.Split(shape, lines)) return {};
  cut.Shape = splitter.Shape();
  for (TopExp_Explorer part(cut.Shape, iShape.ShapeType()); part.More(); part.Next()) {
    cut.Shape = WithoutLooseEdges(part.Current());
    break;
  }
  DropLinesThatEndInside(cut.Shape, iShape, iLines, splitter);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(cut.Shape, TopAbs_EDGE, edges);
  for (const IsoclineCut::Line& line : iLines) {
    TopTools_ListOfShape pieces = splitter.Modified(line.Edge);
    if (pieces.IsEmpty()) pieces.Append(line.Edge);
    for (const TopoDS_Shape& piece : pieces)
      if (const int index = edges.FindIndex(piece)) cut.Lines.push_back({TopoDS::Edge(edges(index)), line.Face});
  }
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(iShape, kind, cells);
    for (int k = 1; k <= cells.Extent(); ++k)
      if (const TopTools_ListOfShape& images = splitter.Modified(cells(k)); !images.IsEmpty()) cut.Images.Bind(cells(k), images);
  }
  return cut;
}

// The engine spoils faces or loses them at some lines, as those through the tip of a cone. Where lines pass close to corners it
// may make one vertex of them all. What it hasn't touched needs no look.
bool IsSpoilt(const TopoDS_Shape& iCut, const TopoDS_Shape& iShape) {
  if (iCut.IsNull()) return true;
  bool wasClosed = true;
  for (TopExp_Explorer shell(iShape, TopAbs_SHELL); shell.More(); shell.Next())
    wasClosed = wasClosed && BRep_Tool::IsClosed(shell.Current());
  return !IsStillValid(iCut, iShape, wasClosed) || HasMeltedCorners(iCut, {iShape});
}

// Old faces whose pieces aren't sound, or don't hang together with others.
TopTools_MapOfShape FindSpoiltFaces(const IsoclineCut& iCut) {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(iCut.Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  const auto isFree = [&](const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
    return iEdge.Orientation() != TopAbs_INTERNAL && !BRep_Tool::Degenerated(iEdge) && !BRep_Tool::IsClosed(iEdge, iFace) &&
           (!owners.Contains(iEdge) || owners.FindFromKey(iEdge).Extent() < 2);
  };
  const auto isSpoilt = [&](const TopoDS_Shape& iFace) {
    for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
      if (isFree(TopoDS::Edge(edge.Current()), TopoDS::Face(iFace))) return true;
    return !BRepCheck_Analyzer(iFace).IsValid();
  };
  TopTools_MapOfShape spoilt;
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(iCut.Images); old.More(); old.Next())
    if (old.Key().ShapeType() == TopAbs_FACE && std::ranges::any_of(old.Value(), isSpoilt)) spoilt.Add(old.Key());
  return spoilt;
}

// Such lines are left out. The shape must be sound.
IsoclineCut CutWhereSound(const TopoDS_Shape& iShape, const std::vector<IsoclineCut::Line>& iLines, const IsoclineCut& iCut) {
  if (!IsSpoilt(iCut.Shape, iShape)) return iCut;
  if (iLines.size() == 1) return {iShape, {}, {}};
  // Those on sound faces first, as most often they are not to blame; else by halves. The lines of one face go together: later
  // ones wouldn't find it any more.
  const TopTools_MapOfShape spoilt = FindSpoiltFaces(iCut);
  std::vector<IsoclineCut::Line> first = iLines;
  auto middle = std::ranges::stable_partition(first, [&](const IsoclineCut::Line& iLine) {
                  return iLine.Face.IsNull() || !spoilt.Contains(iLine.Face);
                }).begin();
  if (middle == first.begin() || middle == first.end()) {
    middle = first.begin() + static_cast<std::ptrdiff_t>(first.size() / 2);
    const auto goesOn = [&](auto iLine) { return !iLine->Face.IsNull() && iLine->Face.IsSame(std::prev(iLine)->Face); };
    while (middle != first.end() && goesOn(middle)) ++middle;
    if (middle == first.end())
      for (--middle; middle != first.begin() && goesOn(middle);) --middle;
  }
  if (middle == first.begin()) {
    const auto half = first.begin() + static_cast<std::ptrdiff_t>(first.size() / 2);
    for (const std::vector<IsoclineCut::Line>& some : {std::vector(first.begin(), half), std::vector(half, first.end())})
      if (const IsoclineCut cut = CutWhereSound(iShape, some, CutTogether(iShape, some)); !cut.Lines.empty()) return cut;
    return {iShape, {}, {}};
  }
  std::vector<IsoclineCut::Line> second(middle, first.end());
  first.erase(middle, first.end());
  IsoclineCut cut = CutWhereSound(iShape, first, CutTogether(iShape, first));
  TopTools_DataMapOfShapeShape asTheyWere;  // faces whose borders have been cut
  for (IsoclineCut::Line& line : second)
    if (const TopTools_ListOfShape* const now = line.Face.IsNull() ? nullptr : cut.Images.Seek(line.Face);
        now && now->Extent() == 1) {
      asTheyWere.Bind(now->First(), line.Face);
      line.Face = TopoDS::Face(now->First());
    }
  const IsoclineCut rest = CutWhereSound(cut.Shape, second, CutTogether(cut.Shape, second));
  std::vector<IsoclineCut::Line> lines = rest.Lines;
  for (IsoclineCut::Line& line : lines)
    if (const TopoDS_Shape* const face = asTheyWere.Seek(line.Face)) line.Face = TopoDS::Face(*face);
  for (const IsoclineCut::Line& line : cut.Lines)
    if (!rest.Images.IsBound(line.Edge))
      lines.push_back(line);
    else
      for (const TopoDS_Shape& piece : rest.Images.Find(line.Edge)) lines.push_back({TopoDS::Edge(piece), line.Face});
  cut.Shape = rest.Shape;
  cut.Lines = lines;
  FollowImages(cut.Images, rest.Images);
  return cut;
}

}  // namespace

// On free-form faces the engine takes long to draw a line in the parameters, and would do so in each cut anew.
static void DrawOnFace(const IsoclineCut::Line& iLine) {
  constexpr int steps = 64;
  constexpr double mostGap = 1e-5;
  if (iLine.Face.IsNull() || BRepAdaptor_Surface(iLine.Face, false).GetType() < GeomAbs_BezierSurface) return;
  double first = 0, last = 0;
  if (!BRep_Tool::CurveOnSurface(iLine.Edge, iLine.Face, first, last).IsNull()) return;
  Handle(Geom_Curve) curve = BRep_Tool::Curve(iLine.Edge, first, last);
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iLine.Face);
  ShapeConstruct_ProjectCurveOnSurface projector;
  projector.Init(surface, 1e-7);
  Handle(Geom2d_Curve) trace;
  if (!projector.Perform(curve, first, last, trace) || trace.IsNull()) return;
  double gap = 0;
  for (int k = 0; k <= steps; ++k) {
    const double param = first + (last - first) * k / steps;
    const gp_Pnt2d place = trace->Value(param);
    gap = std::max(gap, surface->Value(place.X(), place.Y()).Distance(curve->Value(param)));
  }
  if (gap < mostGap) BRep_Builder().UpdateEdge(iLine.Edge, trace, iLine.Face, gap);
}

IsoclineCut CutAlongLines(const TopoDS_Shape& iShape, const std::vector<IsoclineCut::Line>& iLines) {
  ZorGoOn();
  for (const IsoclineCut::Line& line : iLines) DrawOnFace(line);
  const IsoclineCut cut = CutTogether(iShape, iLines);
  if (iLines.empty() || !IsSpoilt(cut.Shape, iShape)) return cut;
  if (!BRepCheck_Analyzer(iShape).IsValid()) return cut.Shape.IsNull() ? IsoclineCut{iShape, {}, {}} : cut;
  return CutWhereSound(iShape, iLines, cut);
}
