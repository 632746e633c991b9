#include "judge/PlainBorders.h"

#include <BRepCheck_Analyzer.hxx>
#include <BRepCheck_Wire.hxx>
#include <BRep_Builder.hxx>
#include <BRep_CurveRepresentation.hxx>
#include <BRep_GCurve.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_Tool.hxx>
#include <ElSLib.hxx>
#include <Geom2d_Curve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
#include <iterator>
#include <numbers>
#include <optional>
#include <vector>

namespace {

// An edge as a line through places on the face, which is laid flat by its parameters.
struct BorderLine {
  TopoDS_Edge Edge;
  Handle(Geom_Curve) Curve;
  Handle(Geom2d_Curve) Image;  // in the face's parameters; on planes it needs none
  double First = 0, Last = 0;
  TopoDS_Vertex Start, End;
  int Place = 0;  // in its wire
  std::vector<gp_XY> Places;
  std::vector<double> Bends;  // how far the edge may lie beside each piece of the line, without its tolerance
  double Width = 0;           // beside any, with that
  double MostTurn = 0;        // from one piece to the next
  gp_XY Low, High;
};

double DistanceToPiece(const gp_XY& iPlace, const gp_XY& iFrom, const gp_XY& iTo) {
  const gp_XY way = iTo - iFrom, gone = iPlace - iFrom;
  const double share = std::clamp(gone * way / std::max(way.SquareModulus(), 1e-30), 0., 1.);
  return (gone - way * share).Modulus();
}

double DistanceOfPieces(const gp_XY& iFrom, const gp_XY& iTo, const gp_XY& iOtherFrom, const gp_XY& iOtherTo) {
  const gp_XY way = iTo - iFrom, other = iOtherTo - iOtherFrom;
  if ((way ^ (iOtherFrom - iFrom)) * (way ^ (iOtherTo - iFrom)) < 0 &&
      (other ^ (iFrom - iOtherFrom)) * (other ^ (iTo - iOtherFrom)) < 0)
    return 0;
  return std::min({DistanceToPiece(iFrom, iOtherFrom, iOtherTo), DistanceToPiece(iTo, iOtherFrom, iOtherTo),
                   DistanceToPiece(iOtherFrom, iFrom, iTo), DistanceToPiece(iOtherTo, iFrom, iTo)});
}

class PlainBorders {
 public:
  explicit PlainBorders(const TopoDS_Face& iFace)
      : _Face(TopoDS::Face(iFace.Oriented(TopAbs_FORWARD))), _Surface(BRep_Tool::Surface(iFace)) {}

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
      _Scales[0] = _Most[0] = _Surface.Cylinder().Radius();
      return true;
    }
    constexpr double even = 0.1, askew = 0.5, shorter = 0.7;  // the last one for what is askew, and between the places
    constexpr int steps = 4;
    double least[2] = {1e300, 1e300};
    _Most[0] = _Most[1] = 0;
    for (TopoDS_Iterator wire(_Face); wire.More(); wire.Next())
      for (TopoDS_Iterator edge(wire.Value()); edge.More(); edge.Next()) {
        const BRep_GCurve* const image = FindImage(TopoDS::Edge(edge.Value()));
        if (!image) return false;
        double first = 0, last = 0;
        BRep_Tool::Range(TopoDS::Edge(edge.Value()), first, last);
        for (int k = 0; k < steps; ++k) {
          const gp_Pnt2d place = image->PCurve()->Value(first + (last - first) * k / steps);
          gp_Pnt point;
          gp_Vec ways[2];
          _Surface.D1(place.X(), place.Y(), point, ways[0], ways[1]);
          const double lengths[] = {ways[0].Magnitude(), ways[1].Magnitude()};
          if (std::abs(ways[0] * ways[1]) > askew * lengths[0] * lengths[1]) return false;
          for (const int way : {0, 1}) {
            least[way] = std::min(least[way], lengths[way]);
            _Most[way] = std::max(_Most[way], lengths[way]);
          }
        }
      }
    for (const int way : {0, 1}) {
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
        line->Place = int(open.size());
        open.push_back(std::move(*line));
      } else {
        return false;
      }
    while (!open.empty()) {
      const auto goesOn = [&](const BorderLine& iLine) { return loop.empty() || iLine.Start.IsSame(loop.back().End); };
      const auto next = std::ranges::find_if(open, goesOn);
      if (next == open.end()) return false;
      loop.push_back(std::move(*next));
      open.erase(next);
      if (!open.empty() && loop.back().End.IsSame(loop.front().Start)) return false;
    }
    if (loop.size() < 2 || !loop.back().End.IsSame(loop.front().Start)) return false;
    for (std::size_t k = 0; k < loop.size(); ++k) {  // round a cylinder they may lie a turn apart
      const BorderLine &line = loop[k], &next = loop[(k + 1) % loop.size()];
      const gp_XY gap = line.Places.back() - next.Places.front();
      if (std::hypot(gap.X() * _Most[0] / _Scales[0], gap.Y() * _Most[1] / _Scales[1]) > BRep_Tool::Tolerance(line.End))
        return false;
    }
    _Loops.push_back(std::move(loop));
    return true;
  }

  // None where the edge doesn't lie on the face, or may meet itself.
  std::optional<BorderLine> Read(const TopoDS_Edge& iEdge) const {
    constexpr double sharpest = 0.5, rough = 1e-5;  // such a one may have loops between the places
    const bool isReversed = iEdge.Orientation() == TopAbs_REVERSED;
    if (iEdge.Orientation() > TopAbs_REVERSED || BRep_Tool::Degenerated(iEdge) || !BRep_Tool::SameParameter(iEdge) ||
        !BRep_Tool::SameRange(iEdge) || !BRep_Tool::IsGeometric(iEdge))
      return {};
    BorderLine line;
    line.Edge = iEdge;
    TopExp::Vertices(iEdge, line.Start, line.End, true);
    if (line.Start.IsNull() || line.End.IsNull() || line.Start.IsSame(line.End)) return {};
    if (!ReadPlaces(line)) return {};
    if (isReversed) std::ranges::reverse(line.Places);
    std::vector<double> turns{0};  // up to each piece
    line.Bends.resize(line.Places.size() - 1);
    for (std::size_t k = 2; k < line.Places.size(); ++k) {
      const gp_XY before = line.Places[k - 1] - line.Places[k - 2], after = line.Places[k] - line.Places[k - 1];
      const double turn = std::abs(std::atan2(before ^ after, before * after));
      turns.push_back(turns.back() + turn);
      line.MostTurn = std::max(line.MostTurn, turn);
      // The edge lies four times nearer than a corner does to the line that leaves it out.
      const double bend = DistanceToPiece(line.Places[k - 1], line.Places[k - 2], line.Places[k]) / 2;
      for (double* const piece : {&line.Bends[k - 2], &line.Bends[k - 1]}) *piece = std::max(*piece, bend);
    }
    if (line.MostTurn > sharpest) return {};
    line.Width = std::ranges::max(line.Bends) + BRep_Tool::Tolerance(iEdge);
    if (MeetsItself(line, turns) || (BRep_Tool::Tolerance(iEdge) > rough && Cross({iEdge}))) return {};
    line.Low = line.High = line.Places.front();
    for (const gp_XY& place : line.Places) {
      line.Low = {std::min(line.Low.X(), place.X()), std::min(line.Low.Y(), place.Y())};
      line.High = {std::max(line.High.X(), place.X()), std::max(line.High.Y(), place.Y())};
    }
    const gp_XY margin(line.Width, line.Width);
    line.Low -= margin;
    line.High += margin;
    return line;
  }

  // Only what has turned far can come back.
  static bool MeetsItself(const BorderLine& iLine, const std::vector<double>& iTurns) {
    constexpr double far = 0.75 * std::numbers::pi;
    for (std::size_t first = 0; first < iTurns.size(); ++first)
      for (std::size_t other = iTurns.size(); --other > first && iTurns[other] - iTurns[first] > far;)
        if (DistanceOfPieces(iLine.Places[first], iLine.Places[first + 1], iLine.Places[other], iLine.Places[other + 1]) <=
            2 * iLine.Width)
          return true;
    return false;
  }

  // Null where the edge holds none itself.
  const BRep_GCurve* FindImage(const TopoDS_Edge& iEdge) const {
    TopLoc_Location place;
    const Handle(Geom_Surface)& surface = BRep_Tool::Surface(_Face, place);
    place = place.Predivided(iEdge.Location());
    for (const Handle(BRep_CurveRepresentation) & curve : static_cast<const BRep_TEdge*>(iEdge.TShape().get())->Curves())
      if (curve->IsCurveOnSurface(surface, place)) return static_cast<const BRep_GCurve*>(curve.get());
    return nullptr;
  }

  gp_XY PlaceAt(const BorderLine& iLine, double iParam) const {
    double u = 0, v = 0;
    if (iLine.Image.IsNull())
      ElSLib::Parameters(_Surface.Plane(), iLine.Curve->Value(iParam), u, v);
    else
      iLine.Image->Value(iParam).Coord(u, v);
    return {u * _Scales[0], v * _Scales[1]};
  }

  bool ReadPlaces(BorderLine& ioLine) const {
    constexpr int steps = 32;
    constexpr double mostAtEnd = 0.999;  // of the tolerance
    const TopoDS_Edge& edge = ioLine.Edge;
    ioLine.Curve = BRep_Tool::Curve(edge, ioLine.First, ioLine.Last);
    if (ioLine.Curve.IsNull()) return false;
    if (const BRep_GCurve* const image = FindImage(edge)) {
      if (image->First() != ioLine.First || image->Last() != ioLine.Last) return false;
      ioLine.Image = image->PCurve();
      if (image->IsCurveOnClosedSurface()) {  // one for each side
        if (!LiesOnFace(ioLine)) return false;
        if (edge.Orientation() == TopAbs_REVERSED) ioLine.Image = image->PCurve2();
      }
    } else if (_Surface.GetType() != GeomAbs_Plane) {
      return false;
    }
    const GeomAbs_CurveType kind = GeomAdaptor_Curve(ioLine.Curve).GetType();
    const double first = ioLine.First, last = ioLine.Last;
    // A spline may turn back in its last micrometre, across its neighbour.
    const auto turnsAtEnd = [&](double iEnd, double iOther) {
      constexpr double near = 1e-6, far = 1e-3, straight = 0.9;  // as shares, as a cosine
      const gp_XY end = PlaceAt(ioLine, iEnd);
      const gp_XY start = PlaceAt(ioLine, std::lerp(iEnd, iOther, near)) - end,
                  rest = PlaceAt(ioLine, std::lerp(iEnd, iOther, far)) - end;
      return !(start * rest > straight * start.Modulus() * rest.Modulus());
    };
    if (kind >= GeomAbs_BezierCurve && (turnsAtEnd(first, last) || turnsAtEnd(last, first))) return false;
    const int count = kind == GeomAbs_Line && _Surface.GetType() <= GeomAbs_Cylinder ? 1 : steps;
    std::vector<double> shares;
    for (int k = 0; k <= count; ++k) shares.push_back(double(k) / count);
    if (count > 1)  // it may have a hook there, and parts from the next one
      for (double share = 0.25 / count; share > 1e-4; share /= 4) {
        shares.insert(shares.begin() + 1, share);
        shares.insert(shares.end() - 1, 1 - share);
      }
    for (const double share : shares) ioLine.Places.push_back(PlaceAt(ioLine, std::lerp(first, last, share)));
    for (const bool isLast : {false, true}) {
      const TopoDS_Vertex& end = isLast == (edge.Orientation() == TopAbs_REVERSED) ? ioLine.Start : ioLine.End;
      if (BRep_Tool::Pnt(end).Distance(ioLine.Curve->Value(isLast ? last : first)) > mostAtEnd * BRep_Tool::Tolerance(end))
        return false;
    }
    return LiesOnFace(ioLine);
  }
  // Where the engine looks, as curves may stray from each other at any place.
  bool LiesOnFace(const BorderLine& iLine) const {
    constexpr int steps = 22;
    const double most = BRep_Tool::Tolerance(iLine.Edge);
    for (int k = 0; k <= steps; ++k) {
      const double param = ((steps - k) * iLine.First + k * iLine.Last) / steps;
      const gp_XY place = PlaceAt(iLine, param);
      if (_Surface.Value(place.X() / _Scales[0], place.Y() / _Scales[1]).Distance(iLine.Curve->Value(param)) > most) return false;
    }
    return true;
  }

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
    const auto& [first, second] =
        std::minmax(iLine, iOther, [](const BorderLine& iOne, const BorderLine& iTwo) { return iOne.Place < iTwo.Place; });
    return iLine.End.IsSame(iOther.Start) != iLine.Start.IsSame(iOther.End) && !Cross({first.Edge, second.Edge});
  }
  // By the engine: edges each other, or one itself.
  bool Cross(std::initializer_list<TopoDS_Edge> iEdges) const {
    const BRep_Builder make;
    TopoDS_Wire wire;
    make.MakeWire(wire);
    for (const TopoDS_Edge& edge : iEdges) make.Add(wire, edge);
    TopoDS_Shape face = _Face.EmptyCopied();
    make.Add(face, wire);
    TopoDS_Edge first, second;
    return Handle(BRepCheck_Wire)(new BRepCheck_Wire(wire))->SelfIntersect(TopoDS::Face(face), first, second) !=
           BRepCheck_NoError;
  }

  // Up to that distance from one of its ends.
  static std::size_t CountPiecesFrom(const BorderLine& iLine, bool iIsFromEnd, double iReach) {
    const std::size_t last = iLine.Places.size() - 1;
    const auto at = [&](std::size_t iPlace) { return iLine.Places[iIsFromEnd ? last - iPlace : iPlace]; };
    std::size_t count = 0;
    while (count < last && (at(count + 1) - at(0)).Modulus() <= iReach) ++count;
    return count;
  }

  // How far from their common corner two edges that leave it side by side get ever farther apart, as a ball's section and the
  // wall it rests on do; 0 where that isn't certain.
  double FindParting(const BorderLine& iLine, const BorderLine& iOther) const {
    constexpr double nearest = 1e-5, step = 4, mostOfEdge = 0.25, alongside = 0.9;
    constexpr int tries = 3;
    const bool isAfter = iLine.End.IsSame(iOther.Start);
    if (isAfter == iLine.Start.IsSame(iOther.End)) return 0;
    const gp_XY corner = isAfter ? iLine.Places.back() : iLine.Places.front();
    struct Leaving {
      const BorderLine& Line;
      double Start, Speed;  // a parameter, and how it grows with the way
      gp_XY Way;
    };
    const auto leave = [&](const BorderLine& iEdge, bool iIsAtEnd) {
      constexpr double little = 1e-3;
      const bool isLast = iIsAtEnd != (iEdge.Edge.Orientation() == TopAbs_REVERSED);
      const double start = isLast ? iEdge.Last : iEdge.First,
                   gone = little * (isLast ? iEdge.First - iEdge.Last : iEdge.Last - iEdge.First);
      const gp_XY way = PlaceAt(iEdge, start + gone) - PlaceAt(iEdge, start);
      return Leaving{iEdge, start, gone / way.Modulus(), way.Normalized()};
    };
    const Leaving one = leave(iLine, isAfter), other = leave(iOther, !isAfter);
    if (!(one.Way * other.Way > alongside)) return 0;
    const auto findAside = [&](const Leaving& iEdge, double iAhead) {
      double gone = iAhead;
      gp_XY place;
      for (int k = 0; k < tries; ++k) {
        place = PlaceAt(iEdge.Line, iEdge.Start + gone * iEdge.Speed) - corner;
        gone *= iAhead / (place * one.Way);
      }
      return one.Way ^ place;
    };
    const double most = mostOfEdge * std::min((iLine.Places.back() - iLine.Places.front()).Modulus(),
                                              (iOther.Places.back() - iOther.Places.front()).Modulus());
    double reach = 0, gap = 0;
    for (double ahead = nearest; ahead < most; ahead *= step) {
      const double next = findAside(other, ahead) - findAside(one, ahead);
      if (!(next * gap >= gap * gap) || next == 0) return 0;
      reach = ahead;
      gap = next;
    }
    return reach;
  }

  bool StayApart(const BorderLine& iLine, const BorderLine& iOther) const {
    if (iLine.High.X() < iOther.Low.X() || iOther.High.X() < iLine.Low.X() || iLine.High.Y() < iOther.Low.Y() ||
        iOther.High.Y() < iLine.Low.Y())
      return true;
    constexpr double narrow = 0.1, precise = 1e-7;
    // Those with a common corner may come nearer to each other there than their tolerances say, as long as they don't cross.
    const bool goesOver = iLine.End.IsSame(iOther.Start), areJoined = goesOver || iLine.Start.IsSame(iOther.End);
    const std::size_t last = iLine.Places.size() - 1, lastOfOther = iOther.Places.size() - 1;
    const auto leastOf = [&](std::size_t iPiece, std::size_t iPieceOfOther) {
      return areJoined ? iLine.Bends[iPiece] + iOther.Bends[iPieceOfOther] + precise : iLine.Width + iOther.Width;
    };
    const auto isFar = [&](const gp_XY& iFrom, const gp_XY& iTo) {
      return std::max(iFrom.X(), iTo.X()) + iLine.Width < iOther.Low.X() ||
             std::min(iFrom.X(), iTo.X()) - iLine.Width > iOther.High.X() ||
             std::max(iFrom.Y(), iTo.Y()) + iLine.Width < iOther.Low.Y() ||
             std::min(iFrom.Y(), iTo.Y()) - iLine.Width > iOther.High.Y();
    };
    // Pieces at a common corner only mustn't run back along each other.
    const auto turnsBack = [&](std::size_t iPiece, std::size_t iPieceOfOther, bool iGoesOn) {
      const gp_XY own = iLine.Places[iPiece + 1] - iLine.Places[iPiece],
                  its = iOther.Places[iPieceOfOther + 1] - iOther.Places[iPieceOfOther];
      const double turn = std::abs(std::atan2(own ^ its, own * its));
      if (turn > std::numbers::pi - narrow - 2 * (iLine.MostTurn + iOther.MostTurn)) return true;
      // Ending beside each other in a sharp corner they may cross farther from it than its tolerance says.
      const double gap =
          (iGoesOn ? iLine.Places.back() - iOther.Places.front() : iLine.Places.front() - iOther.Places.back()).Modulus();
      return turn > std::numbers::pi / 2 && gap > std::sin(turn) * BRep_Tool::Tolerance(iGoesOn ? iLine.End : iLine.Start) / 2;
    };
    std::optional<std::array<std::size_t, 2>> parting;  // so many pieces of each get ever farther apart; found when need be
    const auto part = [&](std::size_t iPiece, std::size_t iPieceOfOther) {
      if (!areJoined) return false;
      if (!parting) {
        const double reach = FindParting(iLine, iOther);
        parting = {CountPiecesFrom(iLine, goesOver, reach), CountPiecesFrom(iOther, !goesOver, reach)};
      }
      const std::size_t own = goesOver ? last - 1 - iPiece : iPiece,
                        its = goesOver ? iPieceOfOther : lastOfOther - 1 - iPieceOfOther;
      return (own < (*parting)[0] && its <= (*parting)[1]) || (own <= (*parting)[0] && its < (*parting)[1]);
    };
    for (std::size_t k = 0; k < last; ++k) {
      if (isFar(iLine.Places[k], iLine.Places[k + 1])) continue;
      for (std::size_t other = 0; other < lastOfOther; ++other) {
        const gp_XY &from = iLine.Places[k], &to = iLine.Places[k + 1], &otherFrom = iOther.Places[other],
                    &otherTo = iOther.Places[other + 1];
        const bool goesOn = k + 1 == last && other == 0 && iLine.End.IsSame(iOther.Start),
                   comesFrom = k == 0 && other + 1 == lastOfOther && iLine.Start.IsSame(iOther.End);
        if (goesOn && comesFrom) return false;
        if (goesOn || comesFrom ? !turnsBack(k, other, goesOn)
                                : DistanceOfPieces(from, to, otherFrom, otherTo) > leastOf(k, other))
          continue;
        if (!part(k, other)) return false;
      }
    }
    return true;
  }

  static double AreaWithin(const Loop& iLoop) {
    double area = 0;
    const gp_XY origin = iLoop[0].Places[0];
    for (const BorderLine& line : iLoop)
      for (std::size_t k = 1; k < line.Places.size(); ++k) area += (line.Places[k - 1] - origin) ^ (line.Places[k] - origin);
    return area / 2;
  }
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
};

}  // namespace

bool HasPlainBorders(const TopoDS_Face& iFace) { return PlainBorders(iFace).AreSound(); }

std::vector<TopoDS_Shape> FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces) {
  std::vector<TopoDS_Shape> invalid;
  std::ranges::copy_if(iFaces, std::back_inserter(invalid), [](const TopoDS_Shape& iFace) {
    return !HasPlainBorders(TopoDS::Face(iFace)) && !BRepCheck_Analyzer(iFace).IsValid();
  });
  return invalid;
}
