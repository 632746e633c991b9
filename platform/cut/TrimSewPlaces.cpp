#include <Geom2d_Line.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <IntTools_FClass2d.hxx>
#include <TopExp.hxx>
#include <numeric>
#include <tuple>

#include "cut/TrimSewRun.h"
#include "engine/ZorEngineAccess.h"

// Every border edge gets the face whose new border it is: the one it lies on, or, where it runs along an edge of the target, the
// neighbour that isn't replaced. The border may leave the face, but not its surface.
void TrimSewRun::PlaceBorders() {
  std::vector<TopoDS_Edge> off;
  for (std::size_t b = 0; b < _Borders.size(); b++) {
    Border& border = _Borders[b];
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(border.Shape, from, to);
    std::vector<gp_Pnt> samples;
    for (const double ratio : {0.5, 0.1, 0.3, 0.7, 0.9}) samples.push_back(curve->Value(from + ratio * (to - from)));
    border.Reach = std::min(ReachOf(TopExp::FirstVertex(border.Shape)), ReachOf(TopExp::LastVertex(border.Shape)));
    if (FollowsEdge(border, samples)) continue;
    border.Face = FindFaceUnder(border, samples);
    if (border.Face >= 0) continue;
    _Free.Add(border.Shape);
    off.push_back(border.Shape);
  }
  // On a skin the tool may end where the skin does: from border to border, by way of vertices that two such edges share.
  TopTools_DataMapOfShapeInteger inside;
  bool isAtBorder = false;
  const auto visitEnds = [&](const auto& iVisit) {
    for (const TopoDS_Edge& edge : off)
      for (const TopoDS_Vertex& end : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)}) iVisit(edge, end);
  };
  visitEnds([&](const TopoDS_Edge&, const TopoDS_Vertex& iEnd) {
    const bool isOpen = IsOpenAt(iEnd);
    isAtBorder = isAtBorder || isOpen;
    if (!isOpen && !inside.IsBound(iEnd)) inside.Bind(iEnd, 0);
    if (!isOpen) inside.ChangeFind(iEnd)++;
  });
  visitEnds([&](const TopoDS_Edge& iEdge, const TopoDS_Vertex& iEnd) {
    const int* const uses = inside.Seek(iEnd);
    if (!isAtBorder || (uses && *uses != 2)) Refuse("border off the target", iEdge);
  });
  _IsTurned = FollowsFromOutside();
  if (_IsTurned) Refuse("tool looks the wrong way", _Tool);
  for (std::size_t b = 0; b < _Borders.size(); b++)
    if (_Borders[b].Face >= 0) _Faces[_Borders[b].Face].Borders.push_back(static_cast<int>(b));
}

// Whether the border runs along an edge of the target. Then the neighbour that isn't replaced gets it.
bool TrimSewRun::FollowsEdge(Border& ioBorder, const std::vector<gp_Pnt>& iSamples) {
  const TopoDS_Vertex start = TopExp::FirstVertex(ioBorder.Shape), end = TopExp::LastVertex(ioBorder.Shape);
  for (const int near : EdgesAt(start)) {
    const TargetEdge& edge = _Edges[near];
    for (int p = edge.FirstPiece; p < edge.FirstPiece + edge.PieceCount; p++) {
      Piece& piece = _Pieces[p];
      const bool runsAlong = piece.Start.IsSame(start) && piece.End.IsSame(end);
      if (!runsAlong && !(piece.Start.IsSame(end) && piece.End.IsSame(start))) continue;
      double low = 0, high = 0;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(piece.Shape, low, high);
      const auto isNear = [&](const gp_Pnt& iSample) {
        double param = 0;
        return FootOn(curve, low, high, iSample, param) <= ioBorder.Reach;
      };
      if (!std::ranges::all_of(iSamples, isNear)) continue;
      piece.Lot = Fate::Gone;
      ioBorder.Followed = near;
      const int wanted = -ioBorder.Sign * (runsAlong ? 1 : -1);
      for (const int face : edge.Faces)
        for (const Use& use : _Faces[face].Edges)
          if (use.Place == near && use.Sign == wanted) ioBorder.Face = face;
      if (edge.PieceCount == 1) TakeOver(ioBorder, piece, runsAlong);
      if (ioBorder.Face < 0) _Free.Add(ioBorder.Shape);
      _SewnEdges.emplace_back(edge.Shape, ioBorder.Shape);
      return true;
    }
  }
  return false;
}

// Whether the tool would keep the faces that it shall replace: its border meets them along their common border alone, and from
// there each time.
bool TrimSewRun::FollowsFromOutside() const {
  const auto isReplaced = [&](int iFace) {
    return _Replaced.Contains(_Faces[iFace].Shape) && !_Sewn.Contains(_Faces[iFace].Shape);
  };
  bool isOutside = false;
  for (const Border& border : _Borders) {
    if (border.Face < 0) continue;
    if (border.Followed < 0 && !isReplaced(border.Face)) continue;
    if (border.Followed < 0 || !isReplaced(border.Face) || std::ranges::all_of(_Edges[border.Followed].Faces, isReplaced))
      return false;
    isOutside = true;
  }
  return isOutside;
}

// An edge of the target that fits the tool as well as it fits its own faces bounds the tool from now on, so that the neighbour
// keeps its geometry. A copy does, since the edge itself must not learn of the tool's surface.
void TrimSewRun::TakeOver(Border& ioBorder, const Piece& iPiece, bool iRunsAlong) {
  TopoDS_Edge copy = PartOf(iPiece.Shape, _Edges[iPiece.Origin].From, _Edges[iPiece.Origin].To, iPiece.Start, iPiece.End);
  const double own = BRep_Tool::Tolerance(copy);
  PutOn(ioBorder.Owner, copy);
  if (BRep_Tool::Tolerance(copy) > std::max(own, Precision::Confusion())) return;
  ReplaceInTool(ioBorder.Shape, {TopoDS::Edge(copy.Oriented(iRunsAlong ? TopAbs_FORWARD : TopAbs_REVERSED))});
  TopTools_ListOfShape exchanged;
  exchanged.Append(copy);
  _Exchanged.Bind(ioBorder.Shape, exchanged);
  _Renewed.Bind(iPiece.Shape, copy);
  ioBorder.Shape = copy;
  if (!iRunsAlong) ioBorder.Sign = -ioBorder.Sign;
}

// Those of the target that end at the vertex or are cut there.
std::vector<int> TrimSewRun::EdgesAt(const TopoDS_Vertex& iVertex) const {
  const std::vector<int>* const edges = _EdgesAt.Seek(iVertex);
  return edges ? *edges : std::vector<int>();
}

std::vector<int> TrimSewRun::FacesAt(const TopoDS_Vertex& iVertex) const {
  std::vector<int> faces;
  for (const int edge : EdgesAt(iVertex))
    for (const int face : _Edges[edge].Faces)
      if (std::ranges::find(faces, face) == faces.end()) faces.push_back(face);
  return faces;
}

const Handle(ShapeAnalysis_Surface) & TrimSewRun::FinderOn(const Handle(Geom_Surface) & iSurface) {
  auto& known = _Surfaces.Finders;
  if (!known.IsBound(iSurface)) known.Bind(iSurface, new ShapeAnalysis_Surface(iSurface));
  return known.Find(iSurface);
}

bool TrimSewRun::IsOutside(const TargetFace& iFace, const gp_Pnt2d& iPlace) const {
  return _Surfaces.Insides->FClass2d(iFace.Shape).Perform(iPlace) == TopAbs_OUT;
}

void TrimSewRun::ReadSurface(TargetFace& ioFace) {
  if (!ioFace.Surface.IsNull()) return;
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(ioFace.Shape);
  ioFace.Surface = FinderOn(surface);
  if (const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface); !spline.IsNull()) {
    for (int u = 1; u <= spline->NbUPoles(); u++)
      for (int v = 1; v <= spline->NbVPoles(); v++) ioFace.Poles.Add(spline->Pole(u, v));
    ioFace.Poles.Enlarge(cornerReach * _Tolerance);
  }
  if (const auto extrusion = Handle(Geom_SurfaceOfLinearExtrusion)::DownCast(surface); !extrusion.IsNull()) {
    const auto section = Handle(Geom_BSplineCurve)::DownCast(extrusion->BasisCurve());
    const gp_Dir& way = extrusion->Direction();
    const bool isAlongAxis = std::max({std::abs(way.X()), std::abs(way.Y()), std::abs(way.Z())}) > 1 - 1e-15;
    if (section.IsNull() || !isAlongAxis) return;
    for (int k = 1; k <= section->NbPoles(); k++) ioFace.Poles.Add(section->Pole(k));
    ioFace.Poles.Enlarge(cornerReach * _Tolerance);
    for (const gp_Dir& end : {way, way.Reversed()}) ioFace.Poles.Add(end);  // without end there
  }
}

// Whether a vertex of the border lies on the border of a skin.
bool TrimSewRun::IsOpenAt(const TopoDS_Vertex& iVertex) const {
  return std::ranges::any_of(EdgesAt(iVertex), [&](int iEdge) { return _Edges[iEdge].IsFree(); });
}

// Among the faces at its ends first, then among all.
int TrimSewRun::FindFaceUnder(const Border& iBorder, const std::vector<gp_Pnt>& iSamples) {
  const TopoDS_Vertex first = TopExp::FirstVertex(iBorder.Shape), last = TopExp::LastVertex(iBorder.Shape);
  std::vector<int> atEnds = FacesAt(first);
  const std::vector<int> atLast = FacesAt(last);
  atEnds.insert(atEnds.end(), atLast.begin(), atLast.end());
  const int face = FindFaceAmong(atEnds, atEnds, iBorder, iSamples);
  if (face >= 0 || (IsOpenAt(first) && IsOpenAt(last))) return face;
  // The one that holds it between its edges, most likely; else any whose surface does.
  const int inside = FindFaceAmong(FindFacesRound(iSamples), atEnds, iBorder, iSamples);
  if (inside >= 0 && !IsOutside(_Faces[inside], _Faces[inside].Surface->ValueOfUV(iSamples[0], 1e-7))) return inside;
  std::vector<int> all(_Faces.size());
  std::iota(all.begin(), all.end(), 0);
  return FindFaceAmong(all, atEnds, iBorder, iSamples);
}

// Those with all the points within the box of their edges.
std::vector<int> TrimSewRun::FindFacesRound(const std::vector<gp_Pnt>& iPoints) {
  if (!_FaceBoxes) {
    std::vector<ZorMathBox> boxes;
    for (const TargetFace& face : _Faces) boxes.push_back(FromEngine(BoxOf(face)));
    _FaceBoxes.emplace(boxes);
  }
  ZorMathBox points;
  for (const gp_Pnt& point : iPoints) points.AddInside(FromEngine(point));
  return _FaceBoxes->Find([&](const ZorMathBox& iBox) { return iBox.IsContaining(points, 0); });
}

int TrimSewRun::FindFaceAmong(const std::vector<int>& iCandidates, const std::vector<int>& iAtEnds, const Border& iBorder,
                              const std::vector<gp_Pnt>& iSamples) {
  struct Found {
    int Face;
    double Gap;
    gp_Pnt2d Middle;
  };
  std::vector<Found> found;
  for (const int candidate : iCandidates) {
    TargetFace& face = _Faces[candidate];
    if (std::ranges::find(found, candidate, &Found::Face) != found.end()) continue;
    ReadSurface(face);
    // Feet on splines are dear.
    if (!face.Poles.IsVoid() && std::ranges::any_of(iSamples, [&](const gp_Pnt& iSample) { return face.Poles.IsOut(iSample); }))
      continue;
    Found next = {candidate, 0, {}};
    std::optional<gp_Pnt2d> foot;
    double from = 0, to = 0;
    if (!face.Poles.IsVoid())
      if (const Handle(Geom2d_Curve) known = BRep_Tool::CurveOnSurface(iBorder.Shape, face.Shape, from, to); !known.IsNull())
        foot = known->Value((from + to) / 2);
    for (std::size_t i = 0; i < iSamples.size() && next.Gap <= iBorder.Reach; i++) {
      foot = foot ? face.Surface->NextValueOfUV(*foot, iSamples[i], 1e-7, iBorder.Reach)
                  : face.Surface->ValueOfUV(iSamples[i], 1e-7);
      if (i == 0) next.Middle = *foot;
      next.Gap = std::max(next.Gap, face.Surface->Value(*foot).Distance(iSamples[i]));
    }
    if (next.Gap <= iBorder.Reach) found.push_back(next);
  }
  // Halves of one closed surface, or faces in one plane, may all fit: the one it meets, lies in or is nearest to.
  using Rank = std::tuple<long, int, bool, double>;
  Rank best;
  int face = -1;
  for (const Found& one : found) {
    Rank rank(-std::ranges::count(iAtEnds, one.Face), 0, !_Replaced.Contains(_Faces[one.Face].Shape), one.Gap);
    const auto isAcross = [&](const Found& iOther) { return IsAcross(one.Face, iOther.Face, iSamples[0]); };
    if (found.size() > 1 && IsOutside(_Faces[one.Face], one.Middle))
      rank = {std::get<0>(rank), std::ranges::any_of(found, isAcross) ? 2 : 1, std::get<2>(rank),
              DistanceTo(_Faces[one.Face], iSamples[0])};
    if (face >= 0 && rank >= best) continue;
    best = rank;
    face = one.Face;
  }
  return face;
}

// Whether a place beyond the end of a common edge lies on the other face's side of that, drawn out.
bool TrimSewRun::IsAcross(int iFace, int iOther, const gp_Pnt& iPoint) const {
  const TopoDS_Face& face = _Faces[iFace].Shape;
  double nearest = 1e100;
  bool isAcross = false;
  for (const Use& use : _Faces[iFace].Edges) {
    const TargetEdge& edge = _Edges[use.Place];
    if (iFace == iOther || edge.Curve.IsNull() || std::ranges::find(edge.Faces, iOther) == edge.Faces.end()) continue;
    for (const bool isEnd : {false, true}) {
      gp_Pnt end, point;
      gp_Vec along, u, v;
      edge.Curve->D1(isEnd ? edge.To : edge.From, end, along);
      const gp_Vec way(end, iPoint);
      const double away = (way ^ along).Magnitude() / along.Magnitude();
      if (way * along * (isEnd ? 1 : -1) < 0 || away >= nearest || !IsSmooth(edge, isEnd)) continue;
      double low = 0, high = 0;
      const gp_Pnt2d place = BRep_Tool::CurveOnSurface(edge.Shape, face, low, high)->Value(isEnd ? edge.To : edge.From);
      BRep_Tool::Surface(face)->D1(place.X(), place.Y(), point, u, v);
      const double sign = (face.Orientation() == TopAbs_REVERSED ? -1 : 1) * use.Sign;
      nearest = away;
      isAcross = way * ((u ^ v) ^ along) * sign < 0;
    }
  }
  return isAcross;
}

Bnd_Box TrimSewRun::BoxOf(const TargetFace& iFace) const {
  Bnd_Box box;
  for (const Use& use : iFace.Edges)
    if (!_Edges[use.Place].Curve.IsNull()) box.Add(_Edges[use.Place].Box);
  box.Enlarge(_Tolerance);
  return box;
}

double TrimSewRun::DistanceTo(const TargetFace& iFace, const gp_Pnt& iPoint) const {
  Bnd_Box point;
  point.Set(iPoint);
  double nearest = 1e100, param = 0;
  for (const Use& use : iFace.Edges) {
    const TargetEdge& edge = _Edges[use.Place];
    if (!edge.Curve.IsNull() && edge.Box.Distance(point) < nearest) nearest = std::min(nearest, FootOn(edge, iPoint, param));
  }
  return nearest;
}
