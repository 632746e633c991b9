/*
 * Numbers the faces and edges of a shape and answers geometric questions about them: how faces
 * meet at an edge, where a point's foot lies, whether a place is inside a face's outline, how near
 * a ball comes. The constructor only links borders to faces, edges and mates. Surfaces, curves,
 * polylines, boxes and kinds are filled in when first needed and kept, so const methods write to
 * the net. Signs carry each face's orientation, so that normals and angles agree across borders. A
 * new net takes over from a former one what was found for faces that both hold.
 */
#include "round/FaceNet.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <BndLib_Add2dCurve.hxx>
#include <Bnd_Box2d.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/ZorEngineAccess.h"

// Solves the two normal equations for the step within the tangent plane; what sticks out along the
// normal drops away. With U=(2,0,0), V=(0,1,0) and a step of (4,3,5) it gives (8/4, 12/4) = (2,
// 3). U and V must not be parallel, or area is zero: ask only where IsGood holds.
gp_Vec2d SurfacePoint::ParamsOf(const gp_Vec& iStep) const {
  const double e = U * U, f = U * V, g = V * V, area = e * g - f * f, x = U * iStep, y = V * iStep;
  return {(g * x - f * y) / area, (e * y - f * x) / area};
}

// iSign turns the normal for reversed faces, and its derivatives with it. At a pole or where U and
// V are parallel it returns early: Point, U and V are then set, but there is no normal, and
// callers must look at IsGood.
SurfacePoint EvaluateSurface(const Adaptor3d_Surface& iSurface, const gp_Pnt2d& iParams, double iSign) {
  SurfacePoint at;
  gp_Pnt point;
  gp_Vec uu, vv, uv;
  iSurface.D2(iParams.X(), iParams.Y(), point, at.U, at.V, uu, vv, uv);
  at.Point = gp_Vec(point.XYZ());
  const gp_Vec normal = at.U ^ at.V;
  const double area = normal.Magnitude();
  // Compared to the lengths of U and V, so the surface's scale doesn't matter. Written as a
  // negation so that a NaN ends here too.
  if (!(area > 1e-12 * (at.U.Magnitude() * at.V.Magnitude() + 1e-30))) return at;
  const double scale = iSign / area;
  at.Normal = normal * scale;
  // The product rule on U ^ V. The length of that product changes as well, which shows as a part
  // along the normal; a unit normal's derivative has none, so the next lines take it out.
  const gp_Vec u = ((uu ^ at.V) + (at.U ^ uv)) * scale, v = ((uv ^ at.V) + (at.U ^ vv)) * scale;
  at.NormalU = u - at.Normal * (at.Normal * u);
  at.NormalV = v - at.Normal * (at.Normal * v);
  at.IsGood = true;
  return at;
}

// Faces and edges count from 0 here but from 1 in the maps. The mates need the borders of all
// faces, and TakeOver needs the mates and the sized tables, hence the order.
FaceNet::FaceNet(const TopoDS_Shape& iShape, double iDeflection, const FaceNet* iFormer) : _Deflection(iDeflection) {
  TopExp::MapShapes(iShape, TopAbs_FACE, _FaceMap);
  TopExp::MapShapes(iShape, TopAbs_EDGE, _EdgeMap);
  _BordersOfEdge.resize(_EdgeMap.Extent());
  _Faces.resize(_FaceMap.Extent());
  for (int f = 0; f < GetFaceCount(); ++f) {
    NetFace& face = _Faces[f];
    face.Face = TopoDS::Face(_FaceMap(f + 1));
    face.Sign = face.Face.Orientation() == TopAbs_REVERSED ? -1 : 1;
    // Walked as if the face were forward, so that an edge's orientation tells its way along the
    // outline on the surface itself. The face's own reversal is in Sign alone; otherwise it would
    // count twice.
    for (TopExp_Explorer edges(face.Face.Oriented(TopAbs_FORWARD), TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      // Internal and external edges bound nothing.
      if (edge.Orientation() != TopAbs_FORWARD && edge.Orientation() != TopAbs_REVERSED) continue;
      FaceBorder border;
      border.Face = f;
      border.Edge = FindEdge(edge);
      border.IsReversed = edge.Orientation() == TopAbs_REVERSED;
      face.Borders.push_back(int(_Borders.size()));
      if (!BRep_Tool::Degenerated(edge))
        _BordersOfEdge[border.Edge].push_back(int(_Borders.size()));  // poles only close outlines
      _Borders.push_back(border);
    }
  }
  // Only an edge with exactly two borders gets mates. The seam of a closed face is such an edge:
  // its two borders belong to the same face. At free edges, or where three faces meet, there is no
  // single other side.
  for (const std::vector<int>& pair : _BordersOfEdge)
    if (pair.size() == 2) {
      _Borders[pair[0]].Mate = pair[1];
      _Borders[pair[1]].Mate = pair[0];
    }
  // -1 stands for not yet known. Kinds need -2 for that, as -1 means concave there.
  _IsSmooth.assign(_Borders.size(), -1);
  _Kinds.assign(_Borders.size(), -2);
  _Lines.resize(_Borders.size());
  _Polylines.resize(_EdgeMap.Extent());
  _BoxesOfEdges.resize(_EdgeMap.Extent());
  // Lines and polylines are only as fine as their deflection, so nothing is taken from a net with
  // another one.
  if (iFormer && iFormer->_Deflection == _Deflection) TakeOver(*iFormer);
}

// Edges is indexed as the vertex map is, from 1, so place 0 stays empty. A closed edge starts and
// ends at the same vertex and is listed there twice.
std::shared_ptr<const FaceNet::Corners> FaceNet::FindCorners() const {
  const auto corners = std::make_shared<Corners>();
  for (int edge = 0; edge < GetEdgeCount(); ++edge) {
    for (TopoDS_Iterator end(GetEdge(edge)); end.More(); end.Next()) corners->Vertices.Add(end.Value());
    // Must follow the adding of this edge's vertices and precede the lookup below, which may name
    // a vertex just added.
    corners->Edges.resize(corners->Vertices.Extent() + 1);
    TopoDS_Vertex ends[2];
    TopExp::Vertices(GetEdge(edge), ends[0], ends[1]);
    for (const TopoDS_Vertex& end : ends)
      if (!end.IsNull()) corners->Edges[corners->Vertices.FindIndex(end)].push_back(edge);
  }
  return corners;
}

// Faces are matched by the shape itself, their borders by their place in the outline. All indices
// stay those of this net; only geometry comes from the former.
void FaceNet::TakeOver(const FaceNet& iFormer) {
  std::vector<int> formerOf(_Borders.size(), -1);
  for (NetFace& face : _Faces) {
    const int place = iFormer.FindFace(face.Face);
    if (place < 0) continue;
    const NetFace& former = iFormer._Faces[place];
    face.Box = former.Box;
    // The box above depends on the face alone. The rest needs a former face that was prepared,
    // with the same sign and as many borders.
    if (!former.Surface || former.Sign != face.Sign || former.Borders.size() != face.Borders.size()) continue;
    face.Surface = former.Surface;
    face.Low = former.Low;
    face.High = former.High;
    face.Boxes = former.Boxes;
    face.Feet = former.Feet;
    face.Flat = former.Flat;
    for (std::size_t k = 0; k < face.Borders.size(); ++k) {
      const int own = face.Borders[k], other = former.Borders[k];
      // Copied whole for its curve, range and box; then the three indices, which mean nothing in
      // this net, are put back.
      FaceBorder border = iFormer._Borders[other];
      border.Face = _Borders[own].Face;
      border.Edge = _Borders[own].Edge;
      border.Mate = _Borders[own].Mate;
      _Borders[own] = border;
      _Lines[own] = iFormer._Lines[other];
      _Polylines[border.Edge] = iFormer._Polylines[iFormer._Borders[other].Edge];
      _BoxesOfEdges[border.Edge] = iFormer._BoxesOfEdges[iFormer._Borders[other].Edge];
      formerOf[own] = other;
    }
  }
  // Smoothness and kind depend on both sides. They are taken only where both borders came over and
  // were mates before too, so this waits until all faces are done. A neighbour that was exchanged
  // makes them unknown again.
  for (std::size_t border = 0; border < _Borders.size(); ++border) {
    const int mate = _Borders[border].Mate, former = formerOf[border];
    if (mate < 0 || former < 0 || formerOf[mate] < 0 || iFormer._Borders[former].Mate != formerOf[mate]) continue;
    _IsSmooth[border] = iFormer._IsSmooth[former];
    _Kinds[border] = iFormer._Kinds[former];
  }
}

// Each thread keeps just its last net. Asking in turn for two shapes builds a net each time,
// though faces they share are taken over.
std::shared_ptr<const FaceNet> FaceNet::Share(const TopoDS_Shape& iShape, double iDeflection) {
  thread_local std::pair<TopoDS_Shape, std::shared_ptr<const FaceNet>> last;
  if (!last.second || !last.first.IsEqual(iShape) || last.second->GetDeflection() != iDeflection)
    last = {iShape, std::make_shared<const FaceNet>(iShape, iDeflection, last.second.get())};
  return last.second;
}

// Fetches what evaluating a face needs: its surface, its borders' curves and their boxes in
// parameters. Throws where an edge has no curve on the face.
void FaceNet::Prepare(int iFace) const {
  NetFace& face = _Faces[iFace];
  // Not restricted to the face's bounds, which are gathered from the borders below.
  const auto surface = std::make_shared<BRepAdaptor_Surface>(face.Face, false);
  face.Low.fill(1e300);
  face.High.fill(-1e300);
  for (const int index : face.Borders) {
    FaceBorder& border = _Borders[index];
    // A seam has two curves on its face, and the edge's orientation selects which one is returned.
    const TopoDS_Edge edge = TopoDS::Edge(GetEdge(border.Edge).Oriented(border.IsReversed ? TopAbs_REVERSED : TopAbs_FORWARD));
    border.Curve = BRep_Tool::CurveOnSurface(edge, TopoDS::Face(face.Face.Oriented(TopAbs_FORWARD)), border.First, border.Last);
    if (border.Curve.IsNull()) throw Standard_Failure("an edge has no curve on its face");
    Bnd_Box2d box;
    BndLib_Add2dCurve::Add(border.Curve, border.First, border.Last, 0, box);
    box.Get(border.Low[0], border.Low[1], border.High[0], border.High[1]);
    for (const int way : {0, 1}) {
      face.Low[way] = std::min(face.Low[way], border.Low[way]);
      face.High[way] = std::max(face.High[way], border.High[way]);
    }
  }
  // Set only when all borders have their curves: after a throw the face still counts as not
  // prepared.
  face.Surface = surface;
  // A plane's derivatives and normal are the same everywhere, so one evaluation at its origin
  // serves Evaluate for all places.
  if (surface->GetType() == GeomAbs_Plane) face.Flat = EvaluateSurface(*surface, {}, face.Sign);
  constexpr std::size_t few = 16;
  // With up to 16 borders Boxes stays null. Otherwise the tree's boxes stand in the order of the
  // face's borders.
  if (face.Borders.size() <= few) return;
  std::vector<ZorMathBox> boxes;
  for (const int index : face.Borders) {
    boxes.emplace_back().AddInside(ZorMathPoint(_Borders[index].Low[0], _Borders[index].Low[1], 0));
    boxes.back().AddInside(ZorMathPoint(_Borders[index].High[0], _Borders[index].High[1], 0));
  }
  face.Boxes = std::make_shared<const ZorBoxTree>(boxes);
}

// Draws a border as a polyline in parameters, halving a piece until its chord's middle, put on the
// surface, is within the deflection of the curve's. Nine halvings of four pieces give at most
// 2048.
BorderLine FaceNet::MakeLine(const FaceBorder& iBorder) const {
  const BRepAdaptor_Surface& surface = *_Faces[iBorder.Face].Surface;
  struct Place {
    double Param;
    gp_Pnt2d Point;
  };
  const auto at = [&](double iParam) { return Place{iParam, iBorder.Curve->Value(iParam)}; };
  std::vector<Place> places{at(iBorder.First)};
  const auto split = [&](const auto& iSelf, const Place& iFrom, const Place& iTo, int iDepth) -> void {
    const Place middle = at((iFrom.Param + iTo.Param) / 2);
    const gp_XY chord = (iFrom.Point.XY() + iTo.Point.XY()) / 2;
    if (iDepth == 0 ||
        surface.Value(chord.X(), chord.Y()).Distance(surface.Value(middle.Point.X(), middle.Point.Y())) <= _Deflection) {
      places.push_back(iTo);
      return;
    }
    iSelf(iSelf, iFrom, middle, iDepth - 1);
    iSelf(iSelf, middle, iTo, iDepth - 1);
  };
  const bool isLine = Geom2dAdaptor_Curve(iBorder.Curve, iBorder.First, iBorder.Last).GetType() == GeomAbs_Line;
  // A straight line in parameters needs no splitting. Others start with four pieces, since the
  // middle of an S-shaped curve may lie on its chord and would pass for straight.
  const int pieces = isLine ? 1 : 4;
  for (int piece = 1; piece <= pieces; ++piece) {
    const Place from = places.back(), to = at(iBorder.First + (iBorder.Last - iBorder.First) * piece / pieces);
    if (isLine)
      places.push_back(to);
    else
      split(split, from, to, 9);
  }
  // Points then follow the outline's way, and the params fall instead of rising.
  if (iBorder.IsReversed) std::reverse(places.begin(), places.end());
  BorderLine line;
  for (const Place& place : places) {
    line.Params.push_back(place.Param);
    line.Points.push_back(place.Point);
  }
  return line;
}

// Smooth means that the angle stays below SmoothAngle at five places along the border. Without a
// mate it is not smooth. The answer is kept for both sides.
bool FaceNet::IsSmooth(int iBorder) const {
  if (_IsSmooth[iBorder] < 0) {
    const int mate = _Borders[iBorder].Mate;
    const bool isSmooth =
        mate >= 0 && std::ranges::all_of(std::initializer_list<double>{0.02, 0.3, 0.5, 0.7, 0.98},
                                         [&](double iRatio) { return std::abs(AngleAt(iBorder, iRatio)) < SmoothAngle; });
    _IsSmooth[iBorder] = isSmooth;
    if (mate >= 0) _IsSmooth[mate] = isSmooth;
  }
  return _IsSmooth[iBorder] == 1;
}

// The angle between the two normals, positive where the edge is convex, negative where concave.
// The border must have a mate. Both curves are read at the same param, which relies on them
// running alike along the edge.
double FaceNet::AngleAt(int iBorder, double iRatio) const {
  const FaceBorder &border = GetBorder(iBorder), &mate = GetBorder(border.Mate);
  const double param = border.First + iRatio * (border.Last - border.First);
  gp_Pnt2d place;
  gp_Vec2d way;
  border.Curve->D1(param, place, way);
  const SurfacePoint here = Evaluate(border.Face, place), there = Evaluate(mate.Face, mate.Curve->Value(param));
  // There is no normal to compare at a pole, and 0 lets the other places decide.
  if (!here.IsGood || !there.IsGood) return 0;
  const gp_Vec along = (here.U * way.X() + here.V * way.Y()) * ((border.IsReversed ? -1 : 1) * _Faces[border.Face].Sign);
  const double angle = std::atan2((here.Normal ^ there.Normal).Magnitude(), here.Normal * there.Normal);
  // Normal ^ along points into this face. On a cube's top, at its +x side, along is +y and the
  // product -x; the neighbour's normal +x gives -1, so the angle is +90 degrees, convex.
  return there.Normal * (here.Normal ^ along) < 0 ? angle : -angle;
}

const Bnd_Box& FaceNet::GetBox(int iFace) const {
  Bnd_Box& box = _Faces[iFace].Box;
  // A void box means not yet asked for.
  if (box.IsVoid()) BRepBndLib::Add(_Faces[iFace].Face, box);
  return box;
}

const Bnd_Box& FaceNet::GetBoxOfEdge(int iEdge) const {
  Bnd_Box& box = _BoxesOfEdges[iEdge];
  if (box.IsVoid()) BRepBndLib::Add(GetEdge(iEdge), box);
  return box;
}

// True is certain, false only says that the face may be near. Boxes are compared first, being
// cheapest.
bool FaceNet::IsPlainlyAway(int iFace, const gp_Vec& iPoint, double iDistance) const {
  const gp_Pnt point(iPoint.XYZ());
  Bnd_Box reach;
  reach.Add(point);
  reach.Enlarge(iDistance);
  if (GetBox(iFace).IsOut(reach)) return true;
  // Plane, cylinder, cone, sphere and torus come first in this enumeration. For these the box must
  // do; other surfaces are looked at part by part.
  if (GetFace(iFace).Surface->GetType() <= GeomAbs_Torus) return false;
  std::vector<FacePart>& parts = _Faces[iFace].Parts;
  if (parts.empty()) parts = PartsOver(_Faces[iFace].Face);
  return std::ranges::none_of(
      parts, [&](const FacePart& iPart) { return !iPart.Box().IsOut(reach) && iPart.LeastDistanceTo(point) <= iDistance; });
}

// 1 for convex, -1 for concave, 0 for smooth, mixed or without exactly two borders. It is kept at
// the edge's first border only.
int FaceNet::KindOf(int iEdge) const {
  const std::vector<int>& pair = BordersOf(iEdge);
  if (pair.size() != 2) return 0;
  signed char& kind = _Kinds[pair[0]];
  if (kind == -2) kind = static_cast<signed char>(IsSmooth(pair[0]) ? 0 : FindKind(pair[0]));
  return kind;
}

int FaceNet::FindKind(int iBorder) const {
  int convex = 0, concave = 0;
  for (const double ratio : {0.02, 0.25, 0.5, 0.75, 0.98}) {
    const double angle = AngleAt(iBorder, ratio);
    convex += angle > SmoothAngle;
    concave += angle < -SmoothAngle;
  }
  // Some places may be nearly smooth, but none may bend the other way: three convex and two flat
  // ones make 1, four convex and one concave make 0.
  return convex >= 3 && concave == 0 ? 1 : concave >= 3 && convex == 0 ? -1 : 0;
}

SurfacePoint FaceNet::Evaluate(int iFace, const gp_Pnt2d& iParams) const {
  const NetFace& face = GetFace(iFace);
  if (!face.Flat.IsGood) return EvaluateSurface(*face.Surface, iParams, face.Sign);
  SurfacePoint at = face.Flat;
  at.Point += at.U * iParams.X() + at.V * iParams.Y();
  return at;
}

// Where the borders are drawn a turn away from where the surface tells a place, it moves to their turn.
static double TurnTo(double iLow, double iHigh, double iPeriod, double iParam) {
  const double middle = (iLow + iHigh) / 2;
  // Picks the turn nearest the middle of the range: for 5 to 7, a period of 6.28 and 0.2, the
  // remainder of -5.8 is 0.48, which gives 6.48. The result may still be outside the range.
  return iParam >= iLow && iParam <= iHigh ? iParam : middle + std::remainder(iParam - middle, iPeriod);
}

// From iNear it steps within tangent planes until a step is shorter than the precision in space.
// Elementary surfaces, a missing iNear, leaving the surface's range, a pole or too many turns lead
// to the search over the whole surface instead. The foot may lie outside the face's outline.
gp_Pnt2d FaceNet::FindFoot(int iFace, const gp_Vec& iPoint, const gp_Pnt2d* iNear) const {
  constexpr int mostTurns = 30;
  constexpr double precision = 1e-7;
  const NetFace& face = GetFace(iFace);
  const BRepAdaptor_Surface& surface = *face.Surface;
  const bool isElementary = surface.GetType() <= GeomAbs_Torus;  // found at once
  gp_Pnt2d foot = iNear ? *iNear : gp_Pnt2d();
  const auto isBetween = [](double iParam, double iFirst, double iLast) {
    const double hair = 1e-6 * (iLast - iFirst);  // feet of a border miss it by rounding
    return iParam >= iFirst - hair && iParam <= iLast + hair;
  };
  const auto isWithin = [&] {
    return isBetween(foot.X(), surface.FirstUParameter(), surface.LastUParameter()) &&
           isBetween(foot.Y(), surface.FirstVParameter(), surface.LastVParameter());
  };
  for (int turn = 0; turn < mostTurns && iNear && !isElementary && isWithin(); ++turn) {
    const SurfacePoint at = Evaluate(iFace, foot);
    if (!at.IsGood) break;
    const gp_Vec2d step = at.ParamsOf(iPoint - at.Point);
    if ((at.U * step.X() + at.V * step.Y()).Magnitude() < precision) {
      // Behind the surface's bend the foot is the farthest place, not the nearest.
      const double away = (iPoint - at.Point) * at.Normal;
      // These are the tangents of the parallel surface through the point; the next line asks
      // whether the distance is truly least. On a bend of radius 5, a point 3 towards the centre
      // scales U by 0.4 and passes, while one 8 away, past the centre, scales it by -0.6 and
      // fails.
      const gp_Vec u = at.U + at.NormalU * away, v = at.V + at.NormalV * away;
      if (u * at.U > 0 && (u * at.U) * (v * at.V) > (u * at.V) * (v * at.U)) return foot;
      break;
    }
    foot.Translate(step);
  }
  // Made once per face, as it is reused for later points and handed on by TakeOver.
  if (face.Feet.IsNull()) _Faces[iFace].Feet = new ShapeAnalysis_Surface(BRep_Tool::Surface(face.Face));
  foot = face.Feet->ValueOfUV(gp_Pnt(iPoint.XYZ()), precision);
  if (surface.IsUPeriodic()) foot.SetX(TurnTo(face.Low[0], face.High[0], surface.UPeriod(), foot.X()));
  if (surface.IsVPeriodic()) foot.SetY(TurnTo(face.Low[1], face.High[1], surface.VPeriod(), foot.Y()));
  return foot;
}

// Counts how often a ray towards greater U crosses the outline: odd is inside. With iSlack, a
// distance in space, places just outside a border count too.
bool FaceNet::IsInside(int iFace, const gp_Pnt2d& iParams, double iSlack) const {
  const NetFace& face = GetFace(iFace);
  // A hair beside, so that the ray meets no corner, where the ends of two borders differ by rounding.
  const double x = iParams.X(), y = iParams.Y() + 1.2345678e-8 * (face.High[1] - face.Low[1]);
  bool isIn = false;
  VisitBorders(iFace, {x, y}, {1e300, y}, [&](int iBorder) {
    const std::vector<gp_Pnt2d>& points = GetLine(iBorder).Points;
    for (std::size_t k = 0; k + 1 < points.size(); ++k) {
      const gp_Pnt2d &a = points[k], &b = points[k + 1];
      // An end exactly at y counts as below, so a corner shared by two pieces is crossed once, and
      // level pieces are left out, which keeps the division from zero.
      if ((a.Y() > y) != (b.Y() > y) && x < a.X() + (y - a.Y()) / (b.Y() - a.Y()) * (b.X() - a.X())) isIn = !isIn;
    }
  });
  if (isIn || iSlack <= 0) return isIn;
  const SurfacePoint at = Evaluate(iFace, iParams);
  // Turns the slack into parameters, doubled for margin, just to choose borders; DistanceTo then
  // decides. The tiny summand avoids dividing by zero at a pole.
  const double reach[2] = {2 * iSlack / (at.U.Magnitude() + 1e-300), 2 * iSlack / (at.V.Magnitude() + 1e-300)};
  VisitBorders(iFace, {iParams.X() - reach[0], iParams.Y() - reach[1]}, {iParams.X() + reach[0], iParams.Y() + reach[1]},
               [&](int iBorder) { isIn = isIn || DistanceTo(iBorder, iParams) < iSlack; });
  return isIn;
}

// Measured in the tangent plane at iParams, so it is good close by and only rough far off. oParam
// gets the curve's param at the nearest place.
double FaceNet::DistanceTo(int iBorder, const gp_Pnt2d& iParams, double* oParam) const {
  const BorderLine& line = GetLine(iBorder);
  const SurfacePoint at = Evaluate(_Borders[iBorder].Face, iParams);
  double best = 1e300;
  for (std::size_t k = 0; k + 1 < line.Points.size(); ++k) {
    const gp_XY start = line.Points[k].XY() - iParams.XY(), step = line.Points[k + 1].XY() - line.Points[k].XY();
    const gp_Vec from = at.U * start.X() + at.V * start.Y(), way = at.U * step.X() + at.V * step.Y();
    // Where along the piece the nearest place is: from (-1,2) with a way of (4,0) it is 4/16 =
    // 0.25, at distance 2. Pieces without length count as their start.
    const double share = way.SquareMagnitude() > 0 ? std::clamp(-(from * way) / way.SquareMagnitude(), 0.0, 1.0) : 0;
    const double distance = (from + way * share).Magnitude();
    if (distance >= best) continue;
    best = distance;
    if (oParam) *oParam = line.Params[k] + share * (line.Params[k + 1] - line.Params[k]);
  }
  return best;
}

// Like MakeLine, but in space and by edge, so both faces beside it use the same points. They run
// by rising param, whatever the edge's orientation.
const FaceNet::Polyline& FaceNet::GetPolyline(int iEdge) const {
  std::shared_ptr<const Polyline>& known = _Polylines[iEdge];
  if (known) return *known;
  const BRepAdaptor_Curve curve(GetEdge(iEdge));
  struct Place {
    double Param;
    gp_XYZ Point;
  };
  const auto at = [&](double iParam) { return Place{iParam, curve.Value(iParam).XYZ()}; };
  Polyline line;
  const auto split = [&](const auto& iSelf, const Place& iFrom, const Place& iTo, int iDepth) -> void {
    const Place middle = at((iFrom.Param + iTo.Param) / 2);
    if (iDepth == 0 || (middle.Point - (iFrom.Point + iTo.Point) / 2).Modulus() <= _Deflection) {
      line.push_back(iTo.Point);
      return;
    }
    iSelf(iSelf, iFrom, middle, iDepth - 1);
    iSelf(iSelf, middle, iTo, iDepth - 1);
  };
  const int pieces = curve.GetType() == GeomAbs_Line ? 1 : 8;
  const double first = curve.FirstParameter(), step = (curve.LastParameter() - first) / pieces;
  Place last = at(first);
  line.push_back(last.Point);
  for (int piece = 1; piece <= pieces; ++piece) {
    const Place next = at(first + piece * step);
    // A straight edge is its two ends; others get up to 8 times 512 pieces.
    split(split, last, next, pieces == 1 ? 0 : 9);
    last = next;
  }
  known = std::make_shared<const Polyline>(std::move(line));
  return *known;
}

// The borders may be drawn a turn away from where the surface tells a place.
bool FaceNet::IsAnyTurnInside(int iFace, const gp_Pnt2d& iParams) const {
  const BRepAdaptor_Surface& surface = *GetFace(iFace).Surface;
  const double turns[2] = {surface.IsUPeriodic() ? surface.UPeriod() : 0, surface.IsVPeriodic() ? surface.VPeriod() : 0};
  // The place as given comes first, as it mostly settles the question; turns are tried only in
  // periodic directions.
  for (const int u : {0, -1, 1})
    for (const int v : {0, -1, 1})
      if ((u == 0 || turns[0] > 0) && (v == 0 || turns[1] > 0) &&
          IsInside(iFace, iParams.Translated({u * turns[0], v * turns[1]}), 0))
        return true;
  return false;
}

// The distance in space to the edge's polyline, which may differ from that to the edge itself by
// about the deflection.
double FaceNet::GapToLine(int iEdge, const gp_Vec& iPoint) const {
  double nearest = 1e300;
  const Polyline& line = GetPolyline(iEdge);
  for (std::size_t k = 0; k + 1 < line.size(); ++k) {
    const gp_XYZ way = line[k + 1] - line[k], place = iPoint.XYZ() - line[k];
    const double share = std::clamp(place * way / std::max(way.SquareModulus(), 1e-300), 0.0, 1.0);
    nearest = std::min(nearest, (place - way * share).Modulus());
  }
  return nearest;
}

// Whether the ball comes nearer to the face than its radius. Empty means undecided.
std::optional<bool> FaceNet::ReachesInto(int iFace, const gp_Vec& iCentre, double iRadius) const {
  const bool isPlain = GetFace(iFace).Surface->GetType() <= GeomAbs_Torus;  // else feet may be missed
  if (isPlain) {
    const gp_Pnt2d foot = FindFoot(iFace, iCentre);
    // The foot is the nearest place of the whole surface, so if that is out of reach, the face is
    // too.
    if ((Evaluate(iFace, foot).Point - iCentre).Magnitude() >= iRadius) return false;
    if (IsAnyTurnInside(iFace, foot)) return true;
  }
  double nearest = 1e300;
  for (const int border : GetFace(iFace).Borders) {
    // A pole's edge has no curve in space.
    if (BRep_Tool::Degenerated(GetEdge(_Borders[border].Edge))) continue;
    nearest = std::min(nearest, GapToLine(_Borders[border].Edge, iCentre));
  }
  if (nearest < iRadius) return true;
  // With the foot outside the outline, an elementary face is judged by its borders, and these are
  // out of reach. On other surfaces the ball might still touch the middle of the face, so the
  // caller must decide.
  return isPlain ? std::optional(false) : std::nullopt;
}
