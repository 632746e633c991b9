/*
 * Builds a skin through a family of Bezier sections, given as poles that depend on a ratio from 0
 * to 1, and makes faces with shared edges and vertices of it. Knots are spread between the breaks,
 * the poles are interpolated along them, and the surface is compared with the sections between the
 * interpolated places. If it is too far off, the whole is repeated with twice as many cells. The
 * builder then cuts the accepted surface into faces and records the border and end edges with
 * their ratios.
 */
#include "fill/LoftedSkin.h"

#include <BRep_Builder.hxx>
#include <BSplCLib.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_BSplineSurface.hxx>
#include <PLib.hxx>
#include <Precision.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <optional>

#include "system/ZorError.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr int DegreeAlong = 5;
// Doubling from 4 up to this bound gives seven attempts.
constexpr int MostCells = 256;
constexpr double SameBreak = 1e-6;

void Merge(std::vector<double>& ioBreaks) {
  std::ranges::sort(ioBreaks);
  const auto isSame = [](double first, double second) { return second - first < SameBreak; };
  ioBreaks.erase(std::unique(ioBreaks.begin(), ioBreaks.end(), isSame), ioBreaks.end());
}

// De Casteljau's scheme: neighbours are blended until one point is left. The poles are taken by
// value because they are overwritten, and there must be at least one.
gp_XYZ EvalBezier(std::vector<gp_XYZ> iPoles, double iRatio) {
  for (std::size_t count = iPoles.size() - 1; count > 0; count--)
    for (std::size_t i = 0; i < count; i++) iPoles[i] = iPoles[i] * (1 - iRatio) + iPoles[i + 1] * iRatio;
  return iPoles.front();
}

// Splines along the poles of the sections. At the breaks, where the borders' curves meet, they are smooth but may change
// curvature.
struct Knots {
  TColStd_Array1OfReal Values;
  TColStd_Array1OfInteger Multiplicities;
  TColStd_Array1OfReal Flat, Places;
};
Knots SpreadKnots(const std::vector<double>& iBreaks, int iCells) {
  std::vector<double> values;
  std::vector<int> multiplicities;
  for (std::size_t i = 0; i + 1 < iBreaks.size(); i++) {
    const double width = iBreaks[i + 1] - iBreaks[i];
    // Cells are shared out by width, with at least one for each stretch. For breaks 0, 0.3 and 1
    // and 4 cells, the stretches get 2 and 3.
    const int cells = std::max(1, static_cast<int>(std::ceil(iCells * width)));
    for (int cell = 0; cell < cells; cell++) {
      values.push_back(iBreaks[i] + width * cell / cells);
      // Six at the ends makes the spline reach its first and last pole. Four at an inner break
      // leaves one continuous derivative, and one elsewhere leaves four.
      multiplicities.push_back(cell > 0 ? 1 : i > 0 ? DegreeAlong - 1 : DegreeAlong + 1);
    }
  }
  values.push_back(iBreaks.back());
  multiplicities.push_back(DegreeAlong + 1);
  const int count = static_cast<int>(values.size());
  Knots knots{TColStd_Array1OfReal(1, count), TColStd_Array1OfInteger(1, count), {}, {}};
  for (int i = 1; i <= count; i++) {
    knots.Values(i) = values[static_cast<std::size_t>(i) - 1];
    knots.Multiplicities(i) = multiplicities[static_cast<std::size_t>(i) - 1];
  }
  knots.Flat.Resize(1, BSplCLib::KnotSequenceLength(knots.Multiplicities, DegreeAlong, false), false);
  BSplCLib::KnotSequence(knots.Values, knots.Multiplicities, knots.Flat);
  // One place for each pole, so that the system to solve is square. Four cells without inner
  // breaks have multiplicities 6, 1, 1, 1 and 6, which makes 15 flat knots and 9 places.
  knots.Places.Resize(1, knots.Flat.Length() - DegreeAlong - 1, false);
  BSplCLib::BuildSchoenbergPoints(DegreeAlong, knots.Flat, knots.Places);
  return knots;
}

// The skin runs along V: the engine measures volumes of long faces well only that way. U comes back from the last pole to the
// first.
Handle(Geom_BSplineSurface) Interpolate(const LoftSections& iSections, const Knots& iKnots) {
  // The number of poles in the first section sets the rows for all of them, so each section must
  // have as many; otherwise the coordinates below would be read out of step.
  const int sections = iKnots.Places.Length(), rows = static_cast<int>(iSections.Eval(0).size());
  std::vector<double> values;
  for (const double place : iKnots.Places)
    for (const gp_XYZ& pole : iSections.Eval(place)) values.insert(values.end(), {pole.X(), pole.Y(), pole.Z()});
  TColStd_Array1OfInteger contacts(1, sections);
  contacts.Init(0);
  int problem = 0;
  // Treats each section as one point of 3 * rows coordinates, so all rows are solved together. The
  // values are replaced by the poles of the result.
  BSplCLib::Interpolate(DegreeAlong, iKnots.Flat, iKnots.Places, contacts, 3 * rows, values.front(), problem);
  if (problem != 0) return {};
  TColgp_Array2OfPnt poles(1, rows, 1, sections);
  const double* value = values.data();
  // Rows are filled from the last to the first, so the first pole of a section lies at U = 1. This
  // is why the other functions read the surface at 1 - across.
  for (int i = 1; i <= sections; i++)
    for (int j = rows; j >= 1; j--, value += 3) poles(j, i) = gp_Pnt(value[0], value[1], value[2]);
  TColStd_Array1OfReal across(1, 2);
  across(1) = 0;
  across(2) = 1;
  TColStd_Array1OfInteger ends(1, 2);
  // As many knots at each end as there are rows, with a degree one lower, makes a single Bezier
  // span across.
  ends.Init(rows);
  return new Geom_BSplineSurface(poles, across, iKnots.Values, ends, iKnots.Multiplicities, rows - 1, DegreeAlong);
}

bool IsMet(const LoftSections& iSections, const Knots& iKnots, const Handle(Geom_BSplineSurface) & iSurface, double iTolerance) {
  for (int i = 1; i < iKnots.Places.Length(); i++) {
    // At the places themselves the interpolation holds by construction, so the error is measured
    // halfway between them.
    const double place = (iKnots.Places(i) + iKnots.Places(i + 1)) / 2;
    const std::vector<gp_XYZ> poles = iSections.Eval(place);
    for (const double across : {0.0, 0.3, 0.7, 1.0})
      if (iSurface->Value(1 - across, place).Distance(gp_Pnt(EvalBezier(poles, across))) > iTolerance) return false;
  }
  return true;
}

// Edges are lines of constant parameters of the surface.
class SkinBuilder {
 public:
  SkinBuilder(const LoftSections& iSections, const Handle(Geom_BSplineSurface) & iSurface)
      : _Sections(iSections), _Surface(iSurface) {}

  LoftedSkin Build() {
    // A closed skin becomes two faces, so that none of them meets itself along a seam.
    const std::vector<double> ends = _Sections.IsClosed ? std::vector{0.0, 0.5, 1.0} : std::vector{0.0, 1.0};
    for (std::size_t i = 0; i < ends.size(); i++) {
      if (_Sections.IsClosed && i + 1 == ends.size())
        _Sides.push_back(_Sides.front());
      else
        _Sides.push_back(MakeSide(ends[i]));
    }
    for (std::size_t i = 0; i + 1 < ends.size(); i++) AddFace(ends[i], ends[i + 1], _Sides[i], _Sides[i + 1]);
    return _Skin;
  }

 private:
  struct Side {
    TopoDS_Vertex Low, High;
    TopoDS_Edge Edge;
    bool IsPoint;
  };

  TopoDS_Vertex MakeVertex(double iRatio, double iAcross) {
    TopoDS_Vertex vertex;
    _Builder.MakeVertex(vertex, _Surface->Value(1 - iAcross, iRatio), Precision::Confusion());
    return vertex;
  }
  Side MakeSide(double iRatio) {
    Side side{MakeVertex(iRatio, 0), {}, {}, false};
    const Handle(Geom_Curve) curve = _Surface->VIso(iRatio);
    // The inner points are looked at too, since a section whose two ends meet may still bulge
    // between them.
    side.IsPoint = std::ranges::all_of(std::vector{0.3, 0.7, 1.0}, [&](double across) {
      return curve->Value(across).Distance(curve->Value(0)) < 10 * Precision::Confusion();
    });
    side.High = side.IsPoint ? side.Low : MakeVertex(iRatio, 1);
    if (side.IsPoint) {
      _Builder.MakeEdge(side.Edge);
      // An edge shrunk to a point gets no curve in space, but still carries its line in the
      // parameters of each face, so that the outline there stays closed.
      _Builder.Degenerated(side.Edge, true);
    } else
      _Builder.MakeEdge(side.Edge, curve, Precision::Confusion());
    // The curve runs with U, which starts at the high border, hence from High to Low.
    Close(side.Edge, side.High, side.Low, 0, 1);
    if (!side.IsPoint) _Skin.Ends.push_back({side.Edge, iRatio, iRatio});
    return side;
  }
  void Close(TopoDS_Edge& ioEdge, const TopoDS_Vertex& iFirst, const TopoDS_Vertex& iLast, double iFrom, double iTo) {
    _Builder.Add(ioEdge, iFirst.Oriented(TopAbs_FORWARD));
    _Builder.Add(ioEdge, iLast.Oriented(TopAbs_REVERSED));
    _Builder.Range(ioEdge, iFrom, iTo);
  }
  void AddPCurve(const TopoDS_Edge& iEdge, const Handle(Geom_Surface) & iSurface, double iU, double iV, bool iIsAlongU,
                 double iFrom, double iTo) {
    // The line has a unit direction and starts at 0 of the running parameter, so its parameter
    // equals that of the surface and matches the curve in space.
    const gp_Pnt2d origin(iIsAlongU ? 0 : iU, iIsAlongU ? iV : 0);
    _Builder.UpdateEdge(iEdge, new Geom2d_Line(origin, iIsAlongU ? gp_Dir2d(1, 0) : gp_Dir2d(0, 1)), iSurface, TopLoc_Location(),
                        Precision::Confusion());
    _Builder.Range(iEdge, iSurface, TopLoc_Location(), iFrom, iTo);
  }

  void AddFace(double iFrom, double iTo, const Side& iStart, const Side& iEnd) {
    // Cutting changes the surface in place, so each face works on its own copy. The cut piece
    // keeps its original V values, and ratios stay valid as parameters.
    const Handle(Geom_BSplineSurface) surface = Handle(Geom_BSplineSurface)::DownCast(_Surface->Copy());
    if (iFrom > 0 || iTo < 1) surface->Segment(0, 1, iFrom, iTo);
    TopoDS_Face face;
    _Builder.MakeFace(face, surface, Precision::Confusion());
    TopoDS_Wire wire;
    _Builder.MakeWire(wire);
    AddPCurve(iStart.Edge, surface, 0, iFrom, true, 0, 1);
    AddPCurve(iEnd.Edge, surface, 0, iTo, true, 0, 1);
    // The wire goes up the low border at U = 1, back over the end side, down the high border at U
    // = 0 and home along the start side. That is counterclockwise in the parameters, with the face
    // on its left, and the order and orientations below must keep to it.
    AddBorder(surface, 0, _Sections.LowBreaks, iFrom, iTo, iStart.Low, iEnd.Low, wire, _Skin.Low);
    _Builder.Add(wire, iEnd.Edge.Oriented(TopAbs_REVERSED));
    AddBorder(surface, 1, _Sections.HighBreaks, iFrom, iTo, iStart.High, iEnd.High, wire, _Skin.High);
    _Builder.Add(wire, iStart.Edge.Oriented(TopAbs_FORWARD));
    wire.Closed(true);
    _Builder.Add(face, wire);
    _Skin.Faces.push_back(face);
  }

  void AddBorder(const Handle(Geom_BSplineSurface) & iSurface, double iAcross, const std::vector<double>& iBreaks, double iFrom,
                 double iTo, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd, TopoDS_Wire& ioWire,
                 std::vector<LoftedSkin::Border>& oBorder) {
    const Handle(Geom_Curve) curve = iSurface->UIso(1 - iAcross);
    std::vector<double> ends{iFrom};
    for (const double ratio : iBreaks)
      if (ratio > iFrom + SameBreak && ratio < iTo - SameBreak) ends.push_back(ratio);
    ends.push_back(iTo);
    std::vector<TopoDS_Edge> edges;
    TopoDS_Vertex last = iStart;
    for (std::size_t i = 0; i + 1 < ends.size(); i++) {
      // The last edge takes the vertex of the side, which neighbouring faces share; those in
      // between are new.
      const TopoDS_Vertex next = i + 2 == ends.size() ? iEnd : MakeVertex(ends[i + 1], iAcross);
      TopoDS_Edge edge;
      _Builder.MakeEdge(edge, curve, Precision::Confusion());
      Close(edge, last, next, ends[i], ends[i + 1]);
      AddPCurve(edge, iSurface, 1 - iAcross, 0, false, ends[i], ends[i + 1]);
      // Recorded by rising ratio on both borders, before the order is turned round for the wire.
      oBorder.push_back({edge, ends[i], ends[i + 1]});
      edges.push_back(edge);
      last = next;
    }
    if (iAcross > 0) std::ranges::reverse(edges);
    for (const TopoDS_Edge& edge : edges) _Builder.Add(ioWire, edge.Oriented(iAcross > 0 ? TopAbs_REVERSED : TopAbs_FORWARD));
  }

  const LoftSections& _Sections;
  Handle(Geom_BSplineSurface) _Surface;
  BRep_Builder _Builder;
  std::vector<Side> _Sides;
  LoftedSkin _Skin;
};

}  // namespace

static bool HasWidth(const LoftSections& iSections, double iTolerance) {
  constexpr int steps = 9;
  // Ten sections, both ends included, are searched for a pole away from its section's first one. A
  // skin may shrink to a point in places, but not in all of these.
  for (int i = 0; i <= steps; i++) {
    const std::vector<gp_XYZ> poles = iSections.Eval(double(i) / steps);
    if (std::ranges::any_of(poles, [&](const gp_XYZ& iPole) { return (iPole - poles.front()).Modulus() > iTolerance; }))
      return true;
  }
  return false;
}

LoftedSkin MakeLoftedSkin(const LoftSections& iSections, double iTolerance) {
  if (!HasWidth(iSections, iTolerance)) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  std::vector<double> breaks{0, 1};
  // The two faces of a closed skin meet here, so the cut falls on a knot.
  if (iSections.IsClosed) breaks.push_back(0.5);
  breaks.insert(breaks.end(), iSections.LowBreaks.begin(), iSections.LowBreaks.end());
  breaks.insert(breaks.end(), iSections.HighBreaks.begin(), iSections.HighBreaks.end());
  Merge(breaks);
  for (int cells = 4; cells <= MostCells; cells *= 2) {
    const Knots knots = SpreadKnots(breaks, cells);
    const Handle(Geom_BSplineSurface) surface = Interpolate(iSections, knots);
    // The first surface within tolerance is taken, so no more cells are used than the doubling
    // needs.
    if (!surface.IsNull() && IsMet(iSections, knots, surface, iTolerance)) return SkinBuilder(iSections, surface).Build();
  }
  ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
}
