/*
 * Judges quickly whether the borders of a face are certainly sound, by laying them flat as lines
 * of straight pieces in the surface's parameters, scaled to lengths. AreSound first finds the
 * scales, by which all places are multiplied, then reads each wire into a closed loop, and last
 * compares the lines in pairs and looks how the loops lie in each other. Any doubt ends in false,
 * which only means that BRepCheck_Analyzer has to decide, and FindInvalidFaces asks it for just
 * those faces. Lines and corners that have passed are kept in KnownBorders, where one is given.
 */
#include "judge/PlainBorders.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepCheck_Edge.hxx>
#include <BRepCheck_ListOfStatus.hxx>
#include <BRepCheck_Wire.hxx>
#include <BRep_Builder.hxx>
#include <BRep_CurveRepresentation.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_Tool.hxx>
#include <ElSLib.hxx>
#include <Geom2d_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <initializer_list>
#include <iterator>
#include <numbers>
#include <optional>
#include <vector>

namespace {

// As a border runs it.
struct BorderLine : FlatLine {
  TopoDS_Edge Edge;
  TopoDS_Vertex Start, End;
  // Counted before AddLoop puts the lines in running order, so it isn't the index in the loop.
  // MeetInCorner hands edges to the engine in this order.
  int Number = 0;  // in its wire
};

// The nearest place on the piece is the foot of the perpendicular, held between the ends. For (5,
// 3) and the piece from (0, 0) to (4, 0) the share is 20 / 16, cut to 1, so the distance is that
// to (4, 0), about 3.16. The 1e-30 keeps a piece without length from dividing by zero.
double DistanceToPiece(const gp_XY& iPlace, const gp_XY& iFrom, const gp_XY& iTo) {
  const gp_XY way = iTo - iFrom, gone = iPlace - iFrom;
  const double share = std::clamp(gone * way / std::max(way.SquareModulus(), 1e-30), 0., 1.);
  return (gone - way * share).Modulus();
}

// Pieces cross where each has the other's ends on different sides. If one only touches the other,
// a product is 0 and the test fails, but then the distance from an end gives the 0. Without a
// crossing the shortest way starts at one of the four ends.
double DistanceOfPieces(const gp_XY& iFrom, const gp_XY& iTo, const gp_XY& iOtherFrom, const gp_XY& iOtherTo) {
  const gp_XY way = iTo - iFrom, other = iOtherTo - iOtherFrom;
  if ((way ^ (iOtherFrom - iFrom)) * (way ^ (iOtherTo - iFrom)) < 0 &&
      (other ^ (iFrom - iOtherFrom)) * (other ^ (iTo - iOtherFrom)) < 0)
    return 0;
  return std::min({DistanceToPiece(iFrom, iOtherFrom, iOtherTo), DistanceToPiece(iTo, iOtherFrom, iOtherTo),
                   DistanceToPiece(iOtherFrom, iFrom, iTo), DistanceToPiece(iOtherTo, iFrom, iTo)});
}

// One object judges one face once, as AreSound adds to _Loops and doesn't empty it.
class PlainBorders {
 public:
  // The face is taken forward, so that its wires come in the sense in which the outer one runs
  // counterclockwise in the parameters, however the face itself is turned. EncloseFace relies on
  // that sign.
  PlainBorders(const TopoDS_Face& iFace, KnownBorders* ioKnown)
      : _Face(TopoDS::Face(iFace.Oriented(TopAbs_FORWARD))), _Surface(BRep_Tool::Surface(iFace)), _Known(ioKnown) {}

  bool AreSound() {
    if (!FindScales()) return false;
    for (TopoDS_Iterator wire(_Face); wire.More(); wire.Next())
      if (wire.Value().ShapeType() != TopAbs_WIRE || !AddLoop(wire.Value())) return false;
    return !_Loops.empty() && StayApart() && EncloseFace();
  }

 private:
  using Loop = std::vector<BorderLine>;

  // Parameters become lengths by them, or less: what is apart then is so on the surface, too. False where lengths differ much
  // over the face, as beside poles.
  bool FindScales() {
    if (_Surface.GetType() == GeomAbs_Plane) return true;
    if (_Surface.GetType() == GeomAbs_Cylinder) {
      // The first parameter is an angle, which the radius makes a length along the arc. The second
      // is a length already and keeps its 1.
      _Scales[0] = _Most[0] = _Surface.Cylinder().Radius();
      return true;
    }
    // At a cosine of 0.5 a step may be shorter than its two parts suggest by a factor of sqrt(1 -
    // 0.5), about 0.707, which 0.7 stays below.
    constexpr double even = 0.1, askew = 0.5, shorter = 0.7;  // the last one for what is askew, and between the places
    constexpr int steps = 4;
    double least[2] = {1e300, 1e300};
    _Most[0] = _Most[1] = 0;
    for (TopoDS_Iterator wire(_Face); wire.More(); wire.Next())
      for (TopoDS_Iterator edge(wire.Value()); edge.More(); edge.Next()) {
        const Handle(Geom2d_Curve) image = FindImage(TopoDS::Edge(edge.Value()));
        if (image.IsNull()) return false;
        double first = 0, last = 0;
        BRep_Tool::Range(TopoDS::Edge(edge.Value()), first, last);
        for (int k = 0; k < steps; ++k) {
          const gp_Pnt2d place = image->Value(first + (last - first) * k / steps);
          gp_Pnt point;
          gp_Vec ways[2];
          _Surface.D1(place.X(), place.Y(), point, ways[0], ways[1]);
          const double lengths[] = {ways[0].Magnitude(), ways[1].Magnitude()};
          // Refuses parameter lines that meet at less than 60 degrees. A direction without length
          // passes here, as 0 > 0 is false, but makes the least length 0 and fails below.
          if (std::abs(ways[0] * ways[1]) > askew * lengths[0] * lengths[1]) return false;
          for (const int way : {0, 1}) {
            least[way] = std::min(least[way], lengths[way]);
            _Most[way] = std::max(_Most[way], lengths[way]);
          }
        }
      }
    for (const int way : {0, 1}) {
      // With lengths from 2 to 10 the test holds, as 2 > 1, and the scale becomes 1.4; from 0.5 to
      // 10 it doesn't. A face without wires gets through with 1e300, but AreSound then finds no
      // loops.
      if (!(least[way] > even * _Most[way])) return false;
      _Scales[way] = shorter * least[way];
    }
    return true;
  }

  // Edges one after the other, each from the end of the last one.
  bool AddLoop(const TopoDS_Shape& iWire) {
    Loop open, loop;
    for (TopoDS_Iterator edge(iWire); edge.More(); edge.Next())
      if (auto line = Read(TopoDS::Edge(edge.Value()))) {
        line->Number = int(open.size());
        open.push_back(std::move(*line));
      } else {
        return false;
      }
    while (!open.empty()) {
      // The first line may be any; each later one has to start in the very vertex where the last
      // one ended, as being near it isn't enough.
      const auto goesOn = [&](const BorderLine& iLine) { return loop.empty() || iLine.Start.IsSame(loop.back().End); };
      const auto next = std::ranges::find_if(open, goesOn);
      if (next == open.end()) return false;
      loop.push_back(std::move(*next));
      open.erase(next);
      // Back at the first vertex with edges left over, the wire would be more than one loop.
      if (!open.empty() && loop.back().End.IsSame(loop.front().Start)) return false;
    }
    if (loop.size() < 2 || !loop.back().End.IsSame(loop.front().Start)) return false;
    for (std::size_t k = 0; k < loop.size(); ++k) {  // round a cylinder they may lie a turn apart
      const BorderLine &line = loop[k], &next = loop[(k + 1) % loop.size()];
      const gp_XY gap = line.Places.back() - next.Places.front();
      // A place is a parameter times its scale, so dividing by the scale and multiplying by the
      // greatest length gives the most that the gap can be in space. On a cylinder of radius 5 a
      // whole turn leaves a gap of about 31.4. AreaWithin and Encloses need lines that close, as
      // they add no piece between two edges.
      if (std::hypot(gap.X() * _Most[0] / _Scales[0], gap.Y() * _Most[1] / _Scales[1]) > BRep_Tool::Tolerance(line.End))
        return false;
    }
    _Loops.push_back(std::move(loop));
    return true;
  }

  // None where the edge doesn't lie on the face, or may meet itself.
  std::optional<BorderLine> Read(const TopoDS_Edge& iEdge) const {
    constexpr double rough = 1e-5;       // such a one may have loops between the places
    constexpr double mostAtEnd = 0.999;  // of the tolerance
    // Orientations above TopAbs_REVERSED are internal and external, which bound nothing. The same
    // parameter and range are needed because ReadPlaces uses one parameter for both the curve in
    // space and its image.
    if (iEdge.Orientation() > TopAbs_REVERSED || BRep_Tool::Degenerated(iEdge) || !BRep_Tool::SameParameter(iEdge) ||
        !BRep_Tool::SameRange(iEdge) || !BRep_Tool::IsGeometric(iEdge))
      return {};
    BorderLine line;
    line.Edge = iEdge;
    // With `true` the vertices come in the direction of the oriented edge, as do the places and
    // ends that DrawAnew turns round.
    TopExp::Vertices(iEdge, line.Start, line.End, true);
    if (line.Start.IsNull() || line.End.IsNull() || line.Start.IsSame(line.End) || !Draw(iEdge, line)) return {};
    for (const bool isLast : {false, true})
      if (const TopoDS_Vertex& end = isLast ? line.End : line.Start;
          BRep_Tool::Pnt(end).Distance(line.Ends[isLast ? 1 : 0]) > mostAtEnd * BRep_Tool::Tolerance(end))
        return {};
    // The pieces can't show a loop smaller than themselves, so for an edge with so wide a
    // tolerance the engine is asked about the edge alone.
    if (BRep_Tool::Tolerance(iEdge) > rough && Cross({iEdge})) return {};
    return line;
  }

  bool Draw(const TopoDS_Edge& iEdge, FlatLine& oLine) const {
    if (!_Known) return DrawAnew(iEdge, oLine);
    FaceMark mark = MarkEdgeOn(_Face, iEdge);
    // The places hold the scales, which come from the whole border, so the same edge may need
    // another line when its face has other borders. Rotating in between makes it matter which
    // scale is which.
    for (const double scale : _Scales) mark.First = std::rotl(mark.First, 1) ^ std::bit_cast<std::uint64_t>(scale);
    if (const auto known = _Known->Lines.find(mark); known != _Known->Lines.end()) {
      // Only the FlatLine part is assigned; the edge and vertices that Read has set stay.
      oLine = known->second;
      return true;
    }
    // Failures aren't kept, so such an edge is read again each time.
    if (!DrawAnew(iEdge, oLine)) return false;
    _Known->Lines.emplace(mark, oLine);
    return true;
  }
  bool DrawAnew(const TopoDS_Edge& iEdge, FlatLine& oLine) const {
    constexpr double sharpest = 0.5;
    if (!ReadPlaces(iEdge, oLine)) return false;
    if (iEdge.Orientation() == TopAbs_REVERSED) {
      std::ranges::reverse(oLine.Places);
      std::swap(oLine.Ends[0], oLine.Ends[1]);
    }
    // One entry for each piece, the first being 0, so that the difference of two entries is all
    // the turning between those pieces, whichever way it went.
    std::vector<double> turns{0};  // up to each piece
    for (std::size_t k = 2; k < oLine.Places.size(); ++k) {
      const gp_XY before = oLine.Places[k - 1] - oLine.Places[k - 2], after = oLine.Places[k] - oLine.Places[k - 1];
      const double turn = std::abs(std::atan2(before ^ after, before * after));
      turns.push_back(turns.back() + turn);
      oLine.MostTurn = std::max(oLine.MostTurn, turn);
      // The edge lies four times nearer than a corner does to the line that leaves it out.
      oLine.Bend = std::max(oLine.Bend, DistanceToPiece(oLine.Places[k - 1], oLine.Places[k - 2], oLine.Places[k]) / 2);
    }
    if (oLine.MostTurn > sharpest) return false;
    oLine.Width = oLine.Bend + BRep_Tool::Tolerance(iEdge);
    if (MeetsItself(oLine, turns)) return false;
    oLine.Low = oLine.High = oLine.Places.front();
    for (const gp_XY& place : oLine.Places) {
      oLine.Low = {std::min(oLine.Low.X(), place.X()), std::min(oLine.Low.Y(), place.Y())};
      oLine.High = {std::max(oLine.High.X(), place.X()), std::max(oLine.High.Y(), place.Y())};
    }
    const gp_XY margin(oLine.Width, oLine.Width);
    // The box includes the line's own width, so two boxes can be compared without further margin.
    oLine.Low -= margin;
    oLine.High += margin;
    return true;
  }

  // Only what has turned far can come back.
  static bool MeetsItself(const FlatLine& iLine, const std::vector<double>& iTurns) {
    constexpr double far = 0.75 * std::numbers::pi;
    for (std::size_t first = 0; first < iTurns.size(); ++first)
      for (std::size_t other = iTurns.size(); --other > first && iTurns[other] - iTurns[first] > far;)
        if (DistanceOfPieces(iLine.Places[first], iLine.Places[first + 1], iLine.Places[other], iLine.Places[other + 1]) <=
            2 * iLine.Width)
          return true;
    return false;
  }

  // The curve in the face's parameters that the edge holds itself. On planes it needs none.
  Handle(Geom2d_Curve) FindImage(const TopoDS_Edge& iEdge) const {
    TopLoc_Location place;
    const Handle(Geom_Surface)& surface = BRep_Tool::Surface(_Face, place);
    // An edge holds the location of its curves relative to its own, so the face's has to be
    // brought to that before comparing.
    place = place.Predivided(iEdge.Location());
    for (const Handle(BRep_CurveRepresentation) & curve : static_cast<const BRep_TEdge*>(iEdge.TShape().get())->Curves())
      if (curve->IsCurveOnSurface(surface, place)) return curve->PCurve();
    return {};
  }

  // Fills Places from the first parameter to the last, whatever the edge's orientation; DrawAnew
  // turns them round afterwards. It appends, so the line has to come in empty.
  bool ReadPlaces(const TopoDS_Edge& iEdge, FlatLine& ioLine) const {
    constexpr int steps = 32;
    const BRepAdaptor_Curve curve(iEdge);
    const double first = curve.FirstParameter(), last = curve.LastParameter();
    const Handle(Geom2d_Curve) image = FindImage(iEdge);
    if (_Surface.GetType() != GeomAbs_Plane && image.IsNull()) return false;
    const auto findPlace = [&](double iParam) {
      double u = 0, v = 0;
      if (image.IsNull())
        ElSLib::Parameters(_Surface.Plane(), curve.Value(iParam), u, v);
      else
        image->Value(iParam).Coord(u, v);
      return gp_XY(u * _Scales[0], v * _Scales[1]);
    };
    // A spline may turn back in its last micrometre, across its neighbour.
    const auto turnsAtEnd = [&](double iEnd, double iOther) {
      constexpr double near = 1e-6, far = 1e-3, straight = 0.9;  // as shares, as a cosine
      const gp_XY end = findPlace(iEnd), start = findPlace(std::lerp(iEnd, iOther, near)) - end,
                  rest = findPlace(std::lerp(iEnd, iOther, far)) - end;
      // Written as a negation, so that a curve which stands still at its end, with a length of 0,
      // is refused as well. A cosine of 0.9 allows about 26 degrees.
      return !(start * rest > straight * start.Modulus() * rest.Modulus());
    };
    if (curve.GetType() >= GeomAbs_BezierCurve && (turnsAtEnd(first, last) || turnsAtEnd(last, first))) return false;
    // A straight edge on a plane or cylinder is straight in the parameters, too, so one piece is
    // exact.
    const int count = curve.GetType() == GeomAbs_Line && _Surface.GetType() <= GeomAbs_Cylinder ? 1 : steps;
    std::vector<double> shares;
    for (int k = 0; k <= count; ++k) shares.push_back(double(k) / count);
    if (curve.GetType() >= GeomAbs_BezierCurve)  // it may have a hook there
      for (double share = 0.25 / count; share > 1e-4; share /= 4, ++ioLine.Ending) {
        shares.insert(shares.begin() + 1, share);
        shares.insert(shares.end() - 1, 1 - share);
      }
    for (const double share : shares) ioLine.Places.push_back(findPlace(std::lerp(first, last, share)));
    ioLine.Ends[0] = curve.Value(first);
    ioLine.Ends[1] = curve.Value(last);
    return LiesOnFace(iEdge);
  }
  // Where the engine looks, as curves may stray from each other at any place. It also minds edges that end beyond their curves.
  bool LiesOnFace(const TopoDS_Edge& iEdge) const {
    const Handle(BRepCheck_Edge) check = new BRepCheck_Edge(iEdge);
    check->GeometricControls(true);
    // Has to come before StatusOnShape, which reads the list that this fills for the face.
    check->InContext(_Face);
    return std::ranges::all_of(std::array{&check->Status(), &check->StatusOnShape(_Face)}, [](const auto* iFound) {
      return std::all_of(iFound->begin(), iFound->end(), [](BRepCheck_Status iStatus) { return iStatus == BRepCheck_NoError; });
    });
  }

  // Compares each line with those before it, from its own loop and earlier ones, so each pair
  // comes once.
  bool StayApart() const {
    std::vector<const BorderLine*> lines;
    for (const Loop& loop : _Loops)
      for (const BorderLine& line : loop) {
        for (const BorderLine* const other : lines)
          if (!StayApart(line, *other) && !MeetInCorner(line, *other)) return false;
        lines.push_back(&line);
      }
    return true;
  }
  // Those that touch in a common corner, as a border and a strip's end do, take the engine's closer look, but no others for that.
  // What it finds there may depend on which of them comes first.
  bool MeetInCorner(const BorderLine& iLine, const BorderLine& iOther) const {
    const bool isFirst = iLine.Number < iOther.Number;
    // The inequality asks for exactly one common corner: lines that meet at both ends, or at none,
    // are left in doubt.
    return iLine.End.IsSame(iOther.Start) != iLine.Start.IsSame(iOther.End) &&
           !Cross({(isFirst ? iLine : iOther).Edge, (isFirst ? iOther : iLine).Edge});
  }
  // By the engine: edges each other, or one itself.
  bool Cross(std::initializer_list<TopoDS_Edge> iEdges) const {
    const BRep_Builder make;
    TopoDS_Wire wire;
    make.MakeWire(wire);
    for (const TopoDS_Edge& edge : iEdges) make.Add(wire, edge);
    // The copy keeps the surface but no wires, so the engine sees nothing but the given edges.
    TopoDS_Shape face = _Face.EmptyCopied();
    make.Add(face, wire);
    const FaceMark mark = _Known ? MarkFace(TopoDS::Face(face)) : FaceMark();
    // Only what didn't cross is kept, so a known mark answers false.
    if (_Known && _Known->Corners.contains(mark)) return false;
    TopoDS_Edge first, second;
    const Handle(BRepCheck_Wire) check = new BRepCheck_Wire(wire);
    if (check->SelfIntersect(TopoDS::Face(face), first, second) != BRepCheck_NoError) return true;
    if (_Known) _Known->Corners.insert(mark);
    return false;
  }
  // Lines whose boxes overlap are compared piece by piece. Around a common corner the distance is
  // 0 anyway, so there the angle and the gap count instead.
  static bool StayApart(const BorderLine& iLine, const BorderLine& iOther) {
    if (iLine.High.X() < iOther.Low.X() || iOther.High.X() < iLine.Low.X() || iLine.High.Y() < iOther.Low.Y() ||
        iOther.High.Y() < iLine.Low.Y())
      return true;
    constexpr double narrow = 0.1;
    const std::size_t last = iLine.Places.size() - 1, lastOfOther = iOther.Places.size() - 1;
    const double least = iLine.Width + iOther.Width;
    // Adds this line's width only, as the other's box already has its own.
    const auto isFar = [&](const gp_XY& iFrom, const gp_XY& iTo) {
      return std::max(iFrom.X(), iTo.X()) + iLine.Width < iOther.Low.X() ||
             std::min(iFrom.X(), iTo.X()) - iLine.Width > iOther.High.X() ||
             std::max(iFrom.Y(), iTo.Y()) + iLine.Width < iOther.Low.Y() ||
             std::min(iFrom.Y(), iTo.Y()) - iLine.Width > iOther.High.Y();
    };
    for (std::size_t k = 0; k < last; ++k) {
      if (isFar(iLine.Places[k], iLine.Places[k + 1])) continue;
      for (std::size_t other = 0; other < lastOfOther; ++other) {
        const gp_XY &from = iLine.Places[k], &to = iLine.Places[k + 1], &otherFrom = iOther.Places[other],
                    &otherTo = iOther.Places[other + 1];
        // The short pieces of an end count as one: with 40 pieces and an Ending of 5, those from
        // 35 on go on into the first 5 of the other line.
        const bool goesOn = k + iLine.Ending >= last && other < iOther.Ending && iLine.End.IsSame(iOther.Start),
                   comesFrom = k < iLine.Ending && other + iOther.Ending >= lastOfOther && iLine.Start.IsSame(iOther.End);
        if (goesOn && comesFrom) return false;
        if (goesOn || comesFrom) {  // they only mustn't run back along each other
          const gp_XY before = goesOn ? to - from : otherTo - otherFrom, after = goesOn ? otherTo - otherFrom : to - from;
          const double turn = std::abs(std::atan2(before ^ after, before * after));
          // Between straight lines a turn above about 174 degrees fails. Bent ones get a lower
          // limit, as their pieces show the direction in the corner less exactly.
          if (turn > std::numbers::pi - narrow - 2 * (iLine.MostTurn + iOther.MostTurn)) return false;
          // Ending beside each other in a sharp corner they may cross farther from it than its tolerance says.
          const double gap =
              (goesOn ? iLine.Places.back() - iOther.Places.front() : iLine.Places.front() - iOther.Places.back()).Modulus();
          // For a turn of 150 degrees and a tolerance of 0.01 the gap may be 0.5 * 0.01 / 2 =
          // 0.0025.
          if (turn > std::numbers::pi / 2 && gap > std::sin(turn) * BRep_Tool::Tolerance(goesOn ? iLine.End : iLine.Start) / 2)
            return false;
        } else if (DistanceOfPieces(from, to, otherFrom, otherTo) <= least) {
          return false;
        }
      }
    }
    return true;
  }

  // Positive where the loop runs counterclockwise, and only the sign is used. Measuring from a
  // place on the loop keeps the products small where the face lies far from the parameters'
  // origin.
  static double AreaWithin(const Loop& iLoop) {
    double area = 0;
    const gp_XY origin = iLoop[0].Places[0];
    for (const BorderLine& line : iLoop)
      for (std::size_t k = 1; k < line.Places.size(); ++k) area += (line.Places[k - 1] - origin) ^ (line.Places[k] - origin);
    return area / 2;
  }
  // Counts the pieces that a ray towards greater X crosses; an odd number means within. As a Y of
  // 0 belongs to the lower side, a corner on the ray isn't counted twice.
  static bool Encloses(const Loop& iLoop, const gp_XY& iPlace) {
    bool isWithin = false;
    for (const BorderLine& line : iLoop)
      for (std::size_t k = 1; k < line.Places.size(); ++k) {
        const gp_XY from = line.Places[k - 1] - iPlace, to = line.Places[k] - iPlace;
        if ((from.Y() > 0) != (to.Y() > 0) && ((from ^ to) > 0) == (to.Y() > from.Y())) isWithin = !isWithin;
      }
    return isWithin;
  }
  // One loop runs round the face, and the others lie within it, side by side.
  bool EncloseFace() const {
    const auto runsRound = [](const Loop& iLoop) { return AreaWithin(iLoop) > 0; };
    const auto outer = std::ranges::find_if(_Loops, runsRound);
    if (outer == _Loops.end() || std::ranges::count_if(_Loops, runsRound) != 1) return false;
    return std::ranges::all_of(_Loops, [&](const Loop& iLoop) {
      return &iLoop == &*outer || std::ranges::all_of(_Loops, [&](const Loop& iOther) {
        return &iOther == &iLoop || Encloses(iOther, iLoop[0].Places[0]) == (&iOther == &*outer);
      });
    });
  }

  const TopoDS_Face _Face;
  const GeomAdaptor_Surface _Surface;
  double _Scales[2] = {1, 1}, _Most[2] = {1, 1};  // of both parameters, the second as long as they ever get
  std::vector<Loop> _Loops;
  // Not owned, and may be null: then each line is drawn and each corner checked anew.
  KnownBorders* const _Known;
};

}  // namespace

bool HasPlainBorders(const TopoDS_Face& iFace, KnownBorders* ioKnown) { return PlainBorders(iFace, ioKnown).AreSound(); }

std::vector<TopoDS_Shape> FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces, KnownBorders* ioKnown) {
  std::vector<TopoDS_Shape> invalid;
  std::ranges::copy_if(iFaces, std::back_inserter(invalid), [&](const TopoDS_Shape& iFace) {
    // The order matters for speed: the analyzer runs only where the quick test has doubts. The
    // invalid faces keep the order in which they came.
    return !HasPlainBorders(TopoDS::Face(iFace), ioKnown) && !BRepCheck_Analyzer(iFace).IsValid();
  });
  return invalid;
}
