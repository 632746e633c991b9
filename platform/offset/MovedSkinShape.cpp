#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <GeomConvert_ApproxCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "cut/SewnFaces.h"
#include "engine/SolidsOfShells.h"
#include "offset/MovedEdgeShape.h"

namespace {

constexpr double LeastTolerance = 1e-7;  // mm
constexpr double ToleranceSlack = 1.01;  // of tolerances over what was measured
constexpr double SmallGap = 500;         // in the moves' tolerance, with which a whole skin still closes

double ToleranceOf(const MovedEdge& iEdge) {
  double tolerance = 0;
  for (const TopoDS_Shape& old : iEdge.Old)
    if (old.ShapeType() == TopAbs_EDGE) tolerance = std::max(tolerance, BRep_Tool::Tolerance(TopoDS::Edge(old)));
  return tolerance;
}

// With a fourth of what the face leaves free on either side.
Handle(Geom_Surface) OpenSpline(const Handle(Geom_Surface) & iSurface, const ParamBox& iBox) {
  const auto offset = Handle(Geom_OffsetSurface)::DownCast(iSurface);
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(offset.IsNull() ? iSurface : offset->BasisSurface());
  if (spline.IsNull()) return iSurface;
  ParamBox all{};
  spline->Bounds(all.LowU, all.HighU, all.LowV, all.HighV);
  const auto limit = [](bool iIsClosed, bool iIsPeriodic, double iLow, double iHigh, double& ioLow, double& ioHigh) {
    const double room = ((ioHigh - ioLow) - (iHigh - iLow)) / 4;
    if (!iIsClosed || room < 0.01 * (ioHigh - ioLow)) return false;
    ioLow = iIsPeriodic ? iLow - room : std::max(ioLow, iLow - room);
    ioHigh = iIsPeriodic ? iHigh + room : std::min(ioHigh, iHigh + room);
    return true;
  };
  const bool isLimitedInU = limit(spline->IsUClosed(), spline->IsUPeriodic(), iBox.LowU, iBox.HighU, all.LowU, all.HighU),
             isLimitedInV = limit(spline->IsVClosed(), spline->IsVPeriodic(), iBox.LowV, iBox.HighV, all.LowV, all.HighV);
  if (!isLimitedInU && !isLimitedInV) return iSurface;
  const auto part = Handle(Geom_BSplineSurface)::DownCast(spline->Copy());
  part->Segment(all.LowU, all.HighU, all.LowV, all.HighV);
  double lowU = 0, highU = 0, lowV = 0, highV = 0;  // of a periodic one, in whatever turn
  part->Bounds(lowU, highU, lowV, highV);
  TColStd_Array1OfReal knotsU(1, part->NbUKnots()), knotsV(1, part->NbVKnots());
  for (int knot = 1; knot <= part->NbUKnots(); knot++) knotsU.SetValue(knot, part->UKnot(knot) + all.LowU - lowU);
  for (int knot = 1; knot <= part->NbVKnots(); knot++) knotsV.SetValue(knot, part->VKnot(knot) + all.LowV - lowV);
  part->SetUKnots(knotsU);
  part->SetVKnots(knotsV);
  return offset.IsNull() ? Handle(Geom_Surface)(part) : new Geom_OffsetSurface(part, offset->Offset(), true);
}

// Who reads a file looks at the ends of what is offset: those of an endless hyperbola lie beyond all numbers. A spline with its
// parameters takes its place as far as the face needs it.
Handle(Geom_Surface) EndHyperbola(const Handle(Geom_Surface) & iSurface, const ParamBox& iBox) {
  constexpr double room = 3;  // its points lie ten times as far out there
  constexpr int mostPieces = 200, degree = 8;
  const auto offset = Handle(Geom_OffsetSurface)::DownCast(iSurface);
  const auto swept = offset.IsNull() ? nullptr : Handle(Geom_SweptSurface)::DownCast(offset->BasisSurface());
  if (swept.IsNull() || !swept->BasisCurve()->IsKind(STANDARD_TYPE(Geom_Hyperbola))) return iSurface;
  const auto turned = Handle(Geom_SurfaceOfRevolution)::DownCast(swept);
  const double low = turned.IsNull() ? iBox.LowU : iBox.LowV, high = turned.IsNull() ? iBox.HighU : iBox.HighV;
  const GeomConvert_ApproxCurve spline(new Geom_TrimmedCurve(swept->BasisCurve(), low - room, high + room), LeastTolerance / 10,
                                       GeomAbs_C2, mostPieces, degree);
  if (!spline.IsDone()) return iSurface;
  Handle(Geom_Surface) ended;
  if (turned.IsNull())
    ended = new Geom_SurfaceOfLinearExtrusion(spline.Curve(), swept->Direction());
  else
    ended = new Geom_SurfaceOfRevolution(spline.Curve(), turned->Axis());
  return new Geom_OffsetSurface(ended, offset->Offset(), true);
}

}  // namespace

TopoDS_Shape MovedSkin::Build() {
  AddPoles();
  _EdgeTips.resize(Edges.size());
  FindKept();
  return MakeSurfaces() && MakeVertices() && MakeEdges() ? MakeFaces() : TopoDS_Shape();
}

bool MovedSkin::MakeSurfaces() {
  _Surfaces.resize(Faces.size());
  for (int face = 0; face < std::ssize(Faces); face++) {
    if (Faces[face].IsDead || Faces[face].IsKept) continue;
    if (!Faces[face].IsVanishing) _Surfaces[face] = Faces[face].Sheet.Moved();
    if (_Surfaces[face].Surface.IsNull()) Refuse("curvature", {face}, OffsetRefusal::Curved);
  }
  if (Reason.empty()) LimitSurfaces();
  return Reason.empty();
}

// Between the edges of each face, in its parameters.
std::map<int, ParamBox> MovedSkin::FindBoxes() const {
  std::map<int, ParamBox> boxes;
  for (const MovedEdge& edge : Edges)
    for (const MovedSide& side : edge.Sides) {
      if (edge.IsDead || edge.IsPole || side.Face < 0) continue;
      ParamBox& box = boxes.emplace(side.Face, ParamBox{1e100, -1e100, 1e100, -1e100}).first->second;
      for (const double ratio : {0., 0.5, 1.}) {
        const gp_XY place = side.At(ratio);
        box = {std::min(box.LowU, place.X()), std::max(box.HighU, place.X()), std::min(box.LowV, place.Y()),
               std::max(box.HighV, place.Y())};
      }
    }
  return boxes;
}

// The engine finds the boxes of a torus's faces, and so distances from them, only where the second parameter begins in its first
// turn. Who reads a file may take a border on the seam of a closed spline for one on its other side: where faces need only a part
// of such a one, they get no more.
void MovedSkin::LimitSurfaces() {
  constexpr double slack = 1e-6;
  for (const auto& [face, box] : FindBoxes()) {
    if (_Surfaces[face].Surface.IsNull()) continue;
    if (GeomAdaptor_Surface(_Surfaces[face].Surface).GetType() == GeomAbs_Torus)  // one with tips has got a place of its own
      _Surfaces[face].ShiftV -= 2 * M_PI * std::floor(box.LowV / (2 * M_PI) + slack);
    else if (!Faces[face].Sheet.IsElementary())
      _Surfaces[face].Surface = EndHyperbola(OpenSpline(_Surfaces[face].Surface, box), box);
  }
}

bool MovedSkin::MakeVertices() {
  BRep_Builder builder;
  _VertexTolerances.assign(Vertices.size(), LeastTolerance);
  for (int number = 0; number < std::ssize(Vertices); number++) {
    MovedVertex& vertex = Vertices[number];
    if (vertex.IsDead || !vertex.New.IsNull()) continue;
    double& tolerance = _VertexTolerances[number];
    tolerance = std::max(tolerance, ToleranceSlack * vertex.Miss);
    if (!vertex.Origins.empty() && (!IsGrownAt(number) || (_Moves.Surface && vertex.Now.IsEqual(vertex.Old, LeastTolerance))))
      tolerance = std::max(tolerance, BRep_Tool::Tolerance(TopoDS::Vertex(vertex.Origins.front())));
    if (Misses(number) && (KeepsRest() || vertex.Miss > SmallGap * _Moves.Tolerance)) {
      RefuseCorner(number);
      return false;
    }
    const MovedVertex* const twin = vertex.Twin >= 0 ? &Vertices[vertex.Twin] : nullptr;
    const double apart = twin ? (twin->Now - vertex.Now).Modulus() : 0;
    if (twin && !twin->IsDead && apart < 10 * _Moves.Tolerance) {  // they touch still
      vertex.New = twin->New;
      tolerance = std::max(tolerance, ToleranceSlack * apart);
    } else {
      builder.MakeVertex(vertex.New, gp_Pnt(vertex.Now), LeastTolerance);
    }
  }
  return true;
}

bool MovedSkin::IsNearlySmooth(const MovedEdge& iEdge) const {
  constexpr double nearlySmooth = 0.1;
  if (iEdge.IsPole || iEdge.IsFree()) return false;
  const auto normalOn = [&](const MovedSide& iSide) { return Faces[iSide.Face].Sheet.Normal(iSide.At(0.5)); };
  return (normalOn(iEdge.Sides[0]) - normalOn(iEdge.Sides[1])).Modulus() < nearlySmooth;
}

// Whether faces that move alike go over into each other smoothly somewhere on their sharp edge.
bool MovedSkin::TouchesInPart(const MovedEdge& iEdge) const {
  constexpr double touching = 0.1;
  constexpr int pieces = 16;
  if (iEdge.IsPole || iEdge.IsFree() || iEdge.IsSmooth) return false;
  const MovedSheet &first = Faces[iEdge.Sides[0].Face].Sheet, &second = Faces[iEdge.Sides[1].Face].Sheet;
  if (first.Move != second.Move) return false;
  for (int i = 0; i <= pieces; i++) {
    const double ratio = static_cast<double>(i) / pieces;
    if ((first.Normal(iEdge.Sides[0].At(ratio)) - second.Normal(iEdge.Sides[1].At(ratio))).Modulus() < touching) return true;
  }
  return false;
}

// An edge that bends nearly as much as it moves ends up small, beside the centre of the old one: planes across that one cut it
// badly, those across its own chord don't.
std::unique_ptr<MovedEdgeShape> MovedSkin::MakeEdgeShape(const MovedEdge& iEdge) {
  constexpr double besideCorner = 2.5;  // in what the corner itself misses, since gaps are taken double
  const double highestGap = std::max({HighestMissOn({iEdge.Sides[0].Face, iEdge.Sides[1].Face}), 2 * ToleranceOf(iEdge),
                                      besideCorner * Vertices[iEdge.Ends[0]].Miss, besideCorner * Vertices[iEdge.Ends[1]].Miss});
  auto shape = std::make_unique<MovedEdgeShape>(*this, iEdge);
  const bool isRight = shape->Run(highestGap);
  if (MovedEdge followed = iEdge; isRight && shape->RunsToAndFro() && GuideAlongFaces(followed)) {
    auto other = std::make_unique<MovedEdgeShape>(*this, followed);
    if (other->Run(highestGap) && !other->RunsToAndFro()) return other;
  }
  // Where its faces missed each other as they came, places where they all but touch stray to both sides.
  constexpr double straying = 1.003, asMeasured = 2;  // gaps are taken double: they may be as large as what corners miss
  if (!_Moves.Surface && shape->Gap > _Moves.Tolerance && TouchesInPart(iEdge)) {
    MovedEdge edge = iEdge;
    edge.IsSteadied = true;
    auto steady = std::make_unique<MovedEdgeShape>(*this, edge);
    if (steady->Run(asMeasured * highestGap) && (!isRight || shape->GetLength() > straying * steady->GetLength())) return steady;
  }
  if (isRight && !shape->IsTurnedBack()) return shape;
  if (_Moves.Surface && !isRight)
    for (const auto start : {MovedEdgeShape::CloseAtFirst, MovedEdgeShape::CloseAtLast}) {
      auto other = std::make_unique<MovedEdgeShape>(*this, iEdge, start);
      if (other->Run(highestGap)) return other;
    }
  // Where a bore leaves a round wall at a small angle its mouth moves far.
  if (MovedEdge followed = iEdge; _Moves.Surface && !isRight && shape->IsTurnedBack() && GuideAlongFaces(followed)) {
    auto other = std::make_unique<MovedEdgeShape>(*this, followed);
    if (other->Run(highestGap)) return other;
  }
  if (MovedEdge straight = iEdge; GuideBetweenEnds(straight)) {
    auto other = std::make_unique<MovedEdgeShape>(*this, straight);
    if (other->Run(highestGap)) return other;
  }
  if (isRight) return shape;
  // Faces that are all but tangent, though not all along their edge, may not cross any more.
  if (MovedEdge smooth = iEdge; !smooth.IsSmooth && IsNearlySmooth(smooth)) {
    smooth.IsSmooth = true;
    auto other = std::make_unique<MovedEdgeShape>(*this, smooth);
    if (other->Run(highestGap)) return other;
  }
  // What corners that slid along the faces have pulled off these.
  for (const bool isSmooth : {false, true}) {
    if (_Moves.Surface || (isSmooth && !IsNearlySmooth(iEdge))) break;
    MovedEdge edge = iEdge;
    edge.IsSmooth = edge.IsSmooth || isSmooth;
    auto other = std::make_unique<MovedEdgeShape>(*this, edge);
    other->StayOnFaces();
    if (other->Run(asMeasured * highestGap)) return other;
  }
  // Rounds that follow leaning walls may only all but touch each other in a mitre.
  constexpr double nearlyTouching = 2.5e-3;  // of the way
  if (!_Moves.Surface || shape->Gap <= highestGap || shape->Gap > nearlyTouching * _Reach) return nullptr;
  auto rough = std::make_unique<MovedEdgeShape>(*this, iEdge);
  return rough->Run(nearlyTouching * _Reach) ? std::move(rough) : nullptr;
}

bool MovedSkin::MakeEdges() {
  BRep_Builder builder;
  std::vector<int> poles;
  for (int number = 0; number < std::ssize(Edges); number++) {
    MovedEdge& edge = Edges[number];
    if (edge.IsDead) continue;
    if (edge.IsKept) {
      CopyKeptEdge(edge);
      continue;
    }
    builder.MakeEdge(edge.New);
    double first = edge.First, last = edge.Last;
    if (edge.IsPole) {
      builder.Degenerated(edge.New, true);
      const MovedSide& side = edge.Sides[0];
      if (Faces[side.Face].Sheet.IsElementary() || side.Curve.IsNull()) {
        poles.push_back(number);
      } else {
        first = side.First;
        last = side.Last;
        builder.UpdateEdge(edge.New, Handle(Geom2d_Curve)::DownCast(side.Curve->Copy()), _Surfaces[side.Face].Surface,
                           TopLoc_Location(), LeastTolerance);
      }
    } else {
      const std::unique_ptr<MovedEdgeShape> found = MakeEdgeShape(edge);
      if (!found) {
        Refuse("edge", {edge.Sides[0].Face, edge.Sides[1].Face});
        return false;
      }
      const MovedEdgeShape& shape = *found;
      const double width = shape.GetTolerance();
      first = shape.First;
      last = shape.Last;
      builder.UpdateEdge(edge.New, shape.Curve, width);
      for (const int end : {0, 1}) {
        double& tolerance = _VertexTolerances[edge.Ends[end]];
        const double distance = shape.Curve->Value(end == 0 ? first : last).Distance(gp_Pnt(Vertices[edge.Ends[end]].Now));
        tolerance = std::max({tolerance, width, ToleranceSlack * distance});
      }
      for (const int i : {0, 1}) {
        const Handle(Geom2d_Curve)& curve = shape.OnFaces[i];
        if (curve.IsNull()) continue;
        const MovedSheet::MovedSurface& surface = _Surfaces[edge.Sides[i].Face];
        if (surface.ShiftV != 0) curve->Translate(gp_Vec2d(0, surface.ShiftV));
        builder.UpdateEdge(edge.New, curve, surface.Surface, TopLoc_Location(), width);
        std::array<gp_XY, 2>& tips = _EdgeTips[number][edge.Sides[i].Face];
        for (const int end : {0, 1}) {
          tips[end] = curve->Value(end == 0 ? first : last).XY();
          const double distance =
              surface.Surface->Value(tips[end].X(), tips[end].Y()).Distance(gp_Pnt(Vertices[edge.Ends[end]].Now));
          double& tolerance = _VertexTolerances[edge.Ends[end]];
          tolerance = std::max(tolerance, ToleranceSlack * distance);
        }
      }
    }
    builder.Add(edge.New, Vertices[edge.Ends[0]].New.Oriented(TopAbs_FORWARD));
    builder.Add(edge.New, Vertices[edge.Ends[1]].New.Oriented(TopAbs_REVERSED));
    builder.Range(edge.New, first, last);
  }
  for (const int pole : poles)
    if (!MakePole(pole)) {
      Refuse("pole", {Edges[pole].Sides[0].Face}, OffsetRefusal::Pointed);
      return false;
    }
  for (int vertex = 0; vertex < std::ssize(Vertices); vertex++)
    if (!Vertices[vertex].IsDead && !IsSameVertex(vertex)) builder.UpdateVertex(Vertices[vertex].New, _VertexTolerances[vertex]);
  return true;
}

// In the parameters a pole's edge runs from where its neighbour arrives to where the next one leaves.
bool MovedSkin::MakePole(int iEdge) {
  const int face = Edges[iEdge].Sides[0].Face;
  for (const auto& loop : Faces[face].Loops) {
    const auto pole = std::ranges::find(loop, iEdge, &MovedUse::Edge);
    if (pole == loop.end()) continue;
    const MovedUse &before = pole == loop.begin() ? loop.back() : *(pole - 1),
                   &after = pole + 1 == loop.end() ? loop.front() : *(pole + 1);
    const auto arriving = _EdgeTips[before.Edge].find(face), leaving = _EdgeTips[after.Edge].find(face);
    if (arriving == _EdgeTips[before.Edge].end() || leaving == _EdgeTips[after.Edge].end()) return false;
    gp_XY first = arriving->second[before.IsForward], last = leaving->second[!after.IsForward];
    if (!pole->IsForward) std::swap(first, last);
    const double length = (last - first).Modulus();
    if (length < 1e-9) return false;
    BRep_Builder builder;
    builder.UpdateEdge(Edges[iEdge].New, new Geom2d_Line(first, gp_Dir2d(last - first)), _Surfaces[face].Surface,
                       TopLoc_Location(), LeastTolerance);
    builder.Range(Edges[iEdge].New, 0, length);
  }
  return true;
}

TopoDS_Shape MovedSkin::MakeFaces() {
  std::vector<int> parts(Faces.size());  // for each face another one that hangs together with it, a first one itself
  std::iota(parts.begin(), parts.end(), 0);
  const auto partOf = [&](int iFace) {
    while (parts[iFace] != iFace) iFace = parts[iFace];
    return iFace;
  };
  for (const MovedEdge& edge : Edges)
    if (!edge.IsDead && edge.Sides[1].Face >= 0) {
      const int first = partOf(edge.Sides[0].Face), second = partOf(edge.Sides[1].Face);
      parts[std::max(first, second)] = std::min(first, second);
    }
  BRep_Builder builder;
  std::map<int, TopoDS_Shell> shells;
  for (int number = 0; number < std::ssize(Faces); number++) {
    MovedFace& face = Faces[number];
    if (face.IsDead) continue;
    TopoDS_Shell& shell = shells[partOf(number)];
    if (shell.IsNull()) builder.MakeShell(shell);
    if (face.IsKept) {
      CopyKeptFace(face);
      if (face.New.IsNull()) {
        Refuse("kept face", {number});
        return {};
      }
      builder.Add(shell, face.New);
      continue;
    }
    TopoDS_Face shape;
    builder.MakeFace(shape, _Surfaces[number].Surface, LeastTolerance);
    for (const auto& loop : face.Loops) {
      if (std::ranges::any_of(loop, [this](const MovedUse& iUse) { return Edges[iUse.Edge].IsDead; })) {
        Refuse("border that crosses itself", {number});
        return {};
      }
      TopoDS_Wire wire;
      builder.MakeWire(wire);
      for (const MovedUse& use : loop)
        builder.Add(wire, Edges[use.Edge].New.Oriented(use.IsForward ? TopAbs_FORWARD : TopAbs_REVERSED));
      wire.Closed(true);
      builder.Add(shape, wire);
    }
    face.New = shape.Oriented(face.Sheet.Side < 0 ? TopAbs_REVERSED : TopAbs_FORWARD);
    builder.Add(shell, face.New);
  }
  if (shells.empty()) {
    Refuse("nothing left", {});
    return {};
  }
  std::vector<TopoDS_Shape> results;
  for (auto& [part, shell] : shells) {
    shell.Closed(BRep_Tool::IsClosed(shell));
    results.push_back(shell);
  }
  if (_IsSolid) results = MakeSolids(results, _Moves.Tolerance);
  if (results.empty()) Refuse("turned inside out", {});
  if (results.size() <= 1) return results.empty() ? TopoDS_Shape() : results.front();
  return GatherShapes(results);
}
