/*
 * Makes a leaning strip on its own, hung from a line on a body: the edges that walls share with
 * neutral faces or, with none given, the reflect line. Qualifying edges gather in _Rim, are
 * chained, cut where the line runs too steeply, cut again at the requested ends, and each
 * remaining part is hung by DraftSkins as one shell. Places on the line are ratios along an edge
 * in the sense of the wall's border, not curve parameters. _Across and _Origins are filled during
 * the search, because hanging looks up the supports there. The strips get copies of the edges, so
 * those of the body keep their ranges and vertices.
 */
#include "lean/DraftRibbon.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Extrema_ExtPC.hxx>
#include <Geom2d_Line.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>

#include "engine/ZorShapeParts.h"
#include "lean/Isocline.h"
#include "round/CurvesThrough.h"

namespace {

// Of an edge of the line that carries the strip, in the sense of its wall's border: from 0 to 1.
struct Piece {
  RimEdge Rim;
  double From = 0, To = 1;

  // The adaptor's curve ignores the orientation of the edge, so the ratio is mirrored on a
  // reversed one: with parameters from 0 to 10, ratio 0.2 means parameter 2 on a forward edge and
  // 8 on a reversed one.
  gp_Pnt PointAt(double iRatio) const {
    const BRepAdaptor_Curve curve(Rim.Edge);
    const double ratio = Rim.Edge.Orientation() == TopAbs_REVERSED ? 1 - iRatio : iRatio;
    return curve.Value(curve.FirstParameter() + ratio * (curve.LastParameter() - curve.FirstParameter()));
  }
  // The sum of eight chords, so a little short on curved edges. That is enough here, as lengths
  // are just compared with each other.
  double GetLength() const {
    constexpr int steps = 8;
    double length = 0;
    for (int k = 0; k < steps; ++k)
      length += PointAt(From + (To - From) * k / steps).Distance(PointAt(From + (To - From) * (k + 1) / steps));
    return length;
  }
};
using Line = std::vector<Piece>;
double LengthOfLine(const Line& iLine) {
  double length = 0;
  for (const Piece& piece : iLine) length += piece.GetLength();
  return length;
}

// Runs through a curve the other way; parameters before and after add up to the sum.
Handle(Geom2d_Curve) Turned(const Handle(Geom2d_Curve) & iCurve, double iSum, double iFirst, double iLast) {
  // A line stays exact: its new origin is the old point at iSum, so parameter s now gives the old
  // point at iSum - s.
  if (const Handle(Geom2d_Line) line = Handle(Geom2d_Line)::DownCast(iCurve); !line.IsNull())
    return new Geom2d_Line(line->Value(iSum), line->Direction().Reversed());
  if (const Handle(Geom2d_BSplineCurve) spline = Handle(Geom2d_BSplineCurve)::DownCast(iCurve); !spline.IsNull()) {
    const Handle(Geom2d_BSplineCurve) turned = Handle(Geom2d_BSplineCurve)::DownCast(spline->Reversed());
    TColStd_Array1OfReal knots = turned->Knots();
    // Reversed() mirrors about the sum of the spline's own end knots, which may differ from iSum.
    // The shift makes up for it: for a spline from 0 to 4 and a sum of 10, the knots end up from 6
    // to 10, and 10 gives the old point at 0.
    for (double& knot : knots) knot += iSum - spline->ReversedParameter(0);
    turned->SetKnots(knots);
    return {turned};
  }
  // Other kinds of curve are replaced by one through 65 points, taken from iLast back to iFirst.
  // With a sum of 10, the range from 2 to 5 becomes 5 to 8.
  constexpr int steps = 64;
  std::vector<gp_Pnt2d> points;
  for (int k = 0; k <= steps; ++k) points.push_back(iCurve->Value(iLast + (iFirst - iLast) * k / steps));
  return CurveThrough(points, iSum - iLast, iSum - iFirst);
}

// Gives an edge without vertices. The curve in space and its images on the faces must be turned
// about the same sum, or equal parameters would no longer mean the same point on them. The caller
// adds the vertices and narrows the range.
TopoDS_Edge TurnedCopy(const TopoDS_Edge& iEdge, const std::vector<TopoDS_Face>& iFaces) {
  double first, last;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, first, last);
  const double sum = curve->ReversedParameter(0), tolerance = BRep_Tool::Tolerance(iEdge);
  BRep_Builder make;
  TopoDS_Edge turned;
  make.MakeEdge(turned, curve->Reversed(), tolerance);
  for (const TopoDS_Face& face : iFaces)
    if (const Handle(Geom2d_Curve) image = BRep_Tool::CurveOnSurface(iEdge, face, first, last); !image.IsNull())
      make.UpdateEdge(turned, Turned(image, sum, first, last), face, tolerance);
  make.Range(turned, sum - last, sum - first);
  return turned;
}

// Keeps references into the request, which must therefore outlive the maker. _Body is a handle of
// its own, as the search for the reflect line replaces it by the cut body.
class RibbonMaker {
 public:
  explicit RibbonMaker(const DraftRibbonRequest& iRequest) : _Request(iRequest), _Way(iRequest.Way), _Body(iRequest.Body) {}

  DraftRibbon Run() {
    if (_Request.Neutral.empty())
      FindReflectLine();
    else
      FindNeutralLine();
    if (_Rim.empty()) throw DraftFailure{"there is no line that could carry the strip", _Request.Walls.front()};
    DraftRibbon ribbon;
    BRep_Builder make;
    TopoDS_Compound shells;
    make.MakeCompound(shells);
    for (const RimChain& chain : ChainRim(_Rim)) {
      Line line;
      for (const RimEdge& edge : chain.Edges) line.push_back({edge});
      for (const Line& part : CutWhereSteep(line, chain.IsClosed)) {
        // A ring that lost nothing to steepness still has its full length; the small allowance
        // absorbs rounding. Any shorter part has two free ends, even though its chain was closed.
        const bool isWhole = chain.IsClosed && LengthOfLine(part) > LengthOfLine(line) - 1e-9;
        const Line rest = CutAtEnds(part, isWhole);
        // A ring is hung as closed only if no end was requested: a single end leaves all of it,
        // but opened at that point.
        if (!rest.empty()) Hang(rest, isWhole && rest.size() == part.size() && !_Request.Start && !_Request.End, shells, ribbon);
      }
    }
    if (ribbon.Strips.empty()) throw DraftFailure{"the line that carries the strip runs too steeply", _Rim.front().Edge};
    ribbon.Shape = shells;
    return ribbon;
  }

 private:
  void FindNeutralLine() {
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(_Body, TopAbs_EDGE, TopAbs_FACE, owners);
    TopTools_MapOfShape neutral;
    // The map compares faces without regard to orientation, so a neutral face is found whichever
    // way round it was handed in.
    for (const TopoDS_Face& face : _Request.Neutral) neutral.Add(face);
    for (const TopoDS_Face& wall : _Request.Walls)
      AddRim(wall, owners, [&](const TopoDS_Edge&, const TopoDS_Face& iAcross) { return neutral.Contains(iAcross); });
  }

  // Between what leans less than the strip will and what leans more: inside the walls, or at their sharp edges.
  void FindReflectLine() {
    const IsoclineCut cut = CutAtIsoclines(_Body, _Request.Walls, _Way.Pull, _Way.Angle);
    // From here on walls, edges and owners are those of the cut body. This must come before the
    // maps are built, or the edges along the isoclines would not be in them.
    _Body = cut.Shape;
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(_Body, TopAbs_EDGE, TopAbs_FACE, owners);
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(_Body, TopAbs_FACE, faces);
    TopTools_MapOfShape lines;
    for (const IsoclineCut::Line& line : cut.Lines) lines.Add(line.Edge);
    // Leads from each piece back to the face it was cut from, so that Hang can name supports in
    // terms of the requested body.
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(cut.Images); old.More(); old.Next())
      for (const TopoDS_Shape& piece : old.Value()) _Origins.Bind(piece, old.Key());
    // The slope of a face in the middle of an edge. The edge is looked up among the face's own, to
    // hand it on with the orientation it has there. Without a border the result is -1, which never
    // passes as steeper than the strip on the far side.
    const auto slopeAt = [&](const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
      for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
        if (edge.Current().IsSame(iEdge))
          if (const auto border = BorderAt(TopoDS::Edge(edge.Current()), iFace, 0.5)) return border->Normal * _Way.Pull;
      return -1.;
    };
    for (const TopoDS_Face& wall : _Request.Walls) {
      TopTools_ListOfShape pieces;
      if (cut.Images.IsBound(wall))
        pieces = cut.Images.Find(wall);
      else
        pieces.Append(wall);
      for (const TopoDS_Shape& piece : pieces) {
        // Finds the piece whatever its orientation and then takes the face as the cut body holds
        // it. Pieces that aren't in that body are passed over.
        const int index = faces.FindIndex(piece);
        if (index == 0) continue;
        const TopoDS_Face face = TopoDS::Face(faces(index));
        // Edges along an isocline count at once. Others must have the strip's slope strictly
        // between those of their two faces: with a Sine of 0.17, slopes of 0 on the wall and 0.5
        // across qualify, but 0.2 and 0.5 don't.
        AddRim(face, owners, [&](const TopoDS_Edge& iEdge, const TopoDS_Face& iAcross) {
          return lines.Contains(iEdge) || (slopeAt(iEdge, face) < _Way.Sine - 1e-6 && slopeAt(iEdge, iAcross) > _Way.Sine + 1e-6);
        });
      }
    }
  }

  bool RunsInwards(const std::optional<WallBorder>& iBorder) const { return iBorder && iBorder->Inward * _Way.Along > 0; }

  // Only where the strip runs into its wall.
  template <class Accept>
  void AddRim(const TopoDS_Face& iWall, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners, const Accept& iAccept) {
    for (TopExp_Explorer each(iWall, TopAbs_EDGE); each.More(); each.Next()) {
      const TopoDS_Edge edge = TopoDS::Edge(each.Current());
      // The strip may run into the wall along just a part of the edge, so one good place out of
      // five is enough to keep it. CutWhereSteep removes the rest later.
      const double ratios[] = {0.5, 0.25, 0.75, 0.05, 0.95};
      if (std::ranges::none_of(ratios, [&](double ratio) { return RunsInwards(BorderAt(edge, iWall, ratio)); })) continue;
      for (const TopoDS_Shape& face : iOwners.FindFromKey(edge)) {
        if (face.IsSame(iWall) || !iAccept(edge, TopoDS::Face(face))) continue;
        // The edge goes in as the wall has it, since that orientation gives the line its sense.
        // One accepted face is enough, so the loop stops and the edge isn't entered again for
        // another.
        _Rim.push_back({edge, iWall});
        _Across.Bind(edge, face);
        break;
      }
    }
  }

  // The parts that are level enough and have the strip in their wall; of a ring the one over its start in one piece.
  std::vector<Line> CutWhereSteep(const Line& iLine, bool iIsClosed) const {
    constexpr int steps = 16;
    // For unit vectors the cross product below is the sine of the angle between line and pulling
    // direction. With SteepestRim at 30 degrees the limit is 0.5: a tangent at 45 degrees gives
    // 0.71 and stays, one at 20 degrees gives 0.34 and is cut away.
    const double least = std::sin(_Request.SteepestRim);
    const auto isGood = [&](const Piece& iPiece, double iRatio) {
      const std::optional<WallBorder> border = BorderAt(iPiece.Rim.Edge, iPiece.Rim.Wall, iRatio);
      return RunsInwards(border) && (border->Tangent ^ _Way.Pull).Magnitude() > least;
    };
    std::vector<Line> parts;
    bool isOpen = false;  // the last part goes on
    for (const Piece& piece : iLine) {
      double start = 0;
      // Ends a good stretch that began at start. It extends the last part if that is still open,
      // else begins a new one. Slivers are dropped, which can leave an empty part that is erased
      // further down.
      const auto close = [&](double iEnd) {
        if (!isOpen) parts.emplace_back();
        if (iEnd - start > 1e-6) parts.back().push_back({piece.Rim, start, iEnd});
      };
      bool wasGood = isGood(piece, 0);
      if (!wasGood) isOpen = false;
      for (int step = 1; step <= steps; ++step) {
        const double ratio = double(step) / steps;
        const bool isNowGood = isGood(piece, ratio);
        if (isNowGood == wasGood) continue;
        // Forty halvings of a sixteenth pin down the change. low keeps the old state and high the
        // new one, so the end taken from low and the start taken from high both lie on the good
        // side.
        double low = ratio - 1. / steps, high = ratio;
        for (int halving = 0; halving < 40; ++halving)
          (isGood(piece, (low + high) / 2) == wasGood ? low : high) = (low + high) / 2;
        if (wasGood) {
          close(low);
          isOpen = false;
        } else {
          start = high;
        }
        wasGood = isNowGood;
      }
      if (!wasGood) continue;
      close(1);
      isOpen = true;
    }
    std::erase_if(parts, [](const Line& iPart) { return iPart.empty(); });
    // A ring starts at an arbitrary edge, so a good stretch over that start comes out as both the
    // last and the first part. They are joined in that order. A ring that is good throughout is a
    // single part and must not be joined to itself.
    const bool goesOn = iIsClosed && isOpen && parts.size() > 1 && isGood(iLine.front(), 0);
    if (!goesOn) return parts;
    parts.back().insert(parts.back().end(), parts.front().begin(), parts.front().end());
    parts.erase(parts.begin());
    return parts;
  }

  struct Spot {
    std::size_t Piece;
    double Ratio, Distance;
  };
  // The nearest place on the line. The ends of each piece are tried besides the perpendicular
  // feet, as the nearest point may be an end with no foot there. At equal distance the earlier
  // place wins.
  static Spot FindSpot(const Line& iLine, const gp_Pnt& iPoint) {
    Spot best{0, 0, 1e300};
    for (std::size_t k = 0; k < iLine.size(); ++k) {
      const Piece& piece = iLine[k];
      const auto take = [&](double iRatio) {
        const double distance = iPoint.Distance(piece.PointAt(iRatio));
        if (distance < best.Distance) best = {k, iRatio, distance};
      };
      take(piece.From);
      take(piece.To);
      const BRepAdaptor_Curve curve(piece.Rim.Edge);
      const double first = curve.FirstParameter(), last = curve.LastParameter();
      const Extrema_ExtPC feet(iPoint, curve, first, last);
      for (int foot = 1; feet.IsDone() && foot <= feet.NbExt(); ++foot) {
        const double ratio = (feet.Point(foot).Parameter() - first) / (last - first);
        // Feet come as curve parameters and are turned into ratios in the sense of the border, as
        // in PointAt. Feet outside the piece's own stretch don't count.
        const double inSense = piece.Rim.Edge.Orientation() == TopAbs_REVERSED ? 1 - ratio : ratio;
        if (inSense > piece.From && inSense < piece.To) take(inSense);
      }
    }
    return best;
  }
  // Needs iFrom before iTo along the line; otherwise the result is empty. From ratio 0.4 on piece
  // 0 to 0.3 on piece 2 it gives the rest of piece 0, all of piece 1 and the beginning of piece 2.
  static Line PartBetween(const Line& iLine, const Spot& iFrom, const Spot& iTo) {
    Line part;
    for (std::size_t k = iFrom.Piece; k <= iTo.Piece; ++k) {
      Piece piece = iLine[k];
      if (k == iFrom.Piece) piece.From = iFrom.Ratio;
      if (k == iTo.Piece) piece.To = iTo.Ratio;
      if (piece.To - piece.From > 1e-6) part.push_back(piece);
    }
    return part;
  }

  // Between the given ends. One end alone, or two on a ring, leave two parts to choose from.
  Line CutAtEnds(const Line& iLine, bool iIsClosed) const {
    if (!_Request.Start && !_Request.End) return iLine;
    const Spot first{0, iLine.front().From, 0}, last{iLine.size() - 1, iLine.back().To, 0};
    // An empty part never wins against one with length. On a tie the first argument is kept.
    const auto choose = [this](const Line& iOne, const Line& iOther) {
      if (!_Request.Inner || iOne.empty() || iOther.empty()) return LengthOfLine(iOne) < LengthOfLine(iOther) ? iOther : iOne;
      return FindSpot(iOther, *_Request.Inner).Distance < FindSpot(iOne, *_Request.Inner).Distance ? iOther : iOne;
    };
    if (_Request.Start && _Request.End) {
      Spot from = FindSpot(iLine, *_Request.Start), to = FindSpot(iLine, *_Request.End);
      // Start and End may be given in either order; PartBetween needs them in that of the line.
      if (std::pair(to.Piece, to.Ratio) < std::pair(from.Piece, from.Ratio)) std::swap(from, to);
      const Line between = PartBetween(iLine, from, to);
      if (!iIsClosed) return between;
      // The other way round the ring leads from the later spot over the start of the line to the
      // earlier one.
      Line around = PartBetween(iLine, to, last);
      const Line rest = PartBetween(iLine, first, from);
      around.insert(around.end(), rest.begin(), rest.end());
      return choose(between, around);
    }
    const Spot spot = FindSpot(iLine, _Request.Start ? *_Request.Start : *_Request.End);
    const Line before = PartBetween(iLine, first, spot);
    Line behind = PartBetween(iLine, spot, last);
    if (!iIsClosed) return choose(before, behind);
    // With one end on a ring there is nothing to choose: the whole ring is kept, beginning and
    // ending at that spot.
    behind.insert(behind.end(), before.begin(), before.end());
    return behind;
  }

  // The strip has edges and vertices of its own, that know the surfaces which the old ones lie on. They run as reflect lines do:
  // against the sense that has the wall on its left.
  RimEdge OwnEdgeOf(const Piece& iPiece, const TopoDS_Vertex& iFrom, const TopoDS_Vertex& iTo) const {
    const TopoDS_Edge& old = iPiece.Rim.Edge;
    // Either way the curve now runs against the wall's border. A reversed edge already has such a
    // curve, so a copy without vertices will do; a forward one must be turned.
    TopoDS_Edge edge = old.Orientation() == TopAbs_REVERSED ? TopoDS::Edge(old.Oriented(TopAbs_FORWARD).EmptyCopied())
                                                            : TurnedCopy(old, {iPiece.Rim.Wall, TopoDS::Face(_Across.Find(old))});
    double first, last;
    BRep_Tool::Range(edge, first, last);
    BRep_Builder make;
    // As the curve runs against the border, ratios count from its far end: with parameters from 0
    // to 8, the stretch from 0.25 to 1 takes 0 to 6. For the same reason iTo is the first vertex.
    make.Range(edge, first + (1 - iPiece.To) * (last - first), first + (1 - iPiece.From) * (last - first));
    make.Add(edge, iTo.Oriented(TopAbs_FORWARD));
    make.Add(edge, iFrom.Oriented(TopAbs_REVERSED));
    return {TopoDS::Edge(edge.Oriented(TopAbs_REVERSED)), iPiece.Rim.Wall};
  }

  void Hang(const Line& iLine, bool iIsClosed, TopoDS_Compound& ioShells, DraftRibbon& ioRibbon) const {
    std::vector<TopoDS_Vertex> vertices;
    for (const Piece& piece : iLine) vertices.push_back(MakeDraftVertex(piece.PointAt(piece.From)));
    // Neighbouring pieces share a vertex, by which their strips are recognised as adjoining. A
    // closed line uses its first vertex again.
    vertices.push_back(iIsClosed ? vertices.front() : MakeDraftVertex(iLine.back().PointAt(iLine.back().To)));
    RimChain chain;
    chain.IsClosed = iIsClosed;
    for (std::size_t k = 0; k < iLine.size(); ++k) chain.Edges.push_back(OwnEdgeOf(iLine[k], vertices[k], vertices[k + 1]));
    DraftSkins skins(_Way, _Request.Length);
    skins.Hang(chain);
    BRep_Builder make;
    TopoDS_Shell shell;
    make.MakeShell(shell);
    for (std::size_t k = 0; k < iLine.size(); ++k) {
      const TopoDS_Face& face = skins.GetStrips()[k];
      make.Add(shell, face);
      const TopoDS_Face& wall = iLine[k].Rim.Wall;
      const TopoDS_Shape& across = _Across.Find(iLine[k].Rim.Edge);
      const auto originOf = [&](const TopoDS_Shape& iFace) {
        return TopoDS::Face(_Origins.IsBound(iFace) ? _Origins.Find(iFace) : iFace);
      };
      ioRibbon.Strips.push_back({face, chain.Edges[k].Edge, {originOf(wall)}});
      // A reflect line inside a wall has pieces of the same face on both sides; that face is then
      // named just once.
      if (!originOf(across).IsSame(originOf(wall))) ioRibbon.Strips.back().Supports.push_back(originOf(across));
    }
    make.Add(ioShells, shell);
  }

  const DraftRibbonRequest& _Request;
  const DraftWay& _Way;
  TopoDS_Shape _Body;
  std::vector<RimEdge> _Rim;
  TopTools_DataMapOfShapeShape _Across;   // the face there, by edge
  TopTools_DataMapOfShapeShape _Origins;  // faces of the body, by their pieces
};

}  // namespace

DraftRibbon MakeDraftRibbon(const DraftRibbonRequest& iRequest) { return RibbonMaker(iRequest).Run(); }
