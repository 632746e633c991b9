#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <array>

#include "offset/EdgeImage.h"
#include "offset/MovedSkin.h"

// Where a skin grows at some borders only, or gets some other surfaces, the rest stays: the same shapes away from that; beside
// it, new ones on the same curves and surfaces, since a shape knows its neighbours.

namespace {

constexpr double SamePlace = 1e-7;

}  // namespace

bool MovedSkin::IsGrownAt(int iVertex) const {
  return !KeepsRest() || std::ranges::any_of(EdgesAt(iVertex), [&](int iEdge) {
    const MovedEdge& edge = Edges[iEdge];
    return edge.Growth != 0 || edge.Old.empty() || edge.Old.front().ShapeType() != TopAbs_EDGE ||
           std::ranges::any_of(edge.Sides,
                               [&](const MovedSide& iSide) { return iSide.Face >= 0 && Faces[iSide.Face].IsReplaced; });
  });
}

// Also those that have other surfaces now.
bool MovedSkin::StaysOnFaces(const MovedEdge& iEdge) const {
  return iEdge.Old.size() == 1 && std::ranges::all_of(iEdge.Sides, [&](const MovedSide& iSide) {
           if (iSide.Face < 0 || !Faces[iSide.Face].IsReplaced || iEdge.IsPole) return true;
           return std::ranges::all_of(std::array{0.25, 0.5, 0.75}, [&](double iRatio) {
             gp_XY place = iSide.At(iRatio);
             const gp_XYZ point = iEdge.Curve->Value(iEdge.First + iRatio * (iEdge.Last - iEdge.First)).XYZ();
             return (Faces[iSide.Face].Sheet.FindFoot(point, place).Point - point).Modulus() < 10 * SamePlace;
           });
         });
}

// A free-form face that missed its neighbour as it came meets this in a ragged line beside their edge. A wall that leans about
// its rim still passes that one, and where neither has got another surface only the edge's ends may slide along it.
bool MovedSkin::MayBeHeld(const MovedEdge& iEdge) const {
  constexpr double rough = 10;  // in the moves' tolerance
  if (!_Moves.Surface || iEdge.IsDead || iEdge.IsPole || iEdge.IsGuided || iEdge.IsFree()) return false;
  const MovedFace &first = Faces[iEdge.Sides[0].Face], &second = Faces[iEdge.Sides[1].Face];
  const bool isAnyReplaced = first.IsReplaced || second.IsReplaced;
  return !(first.IsReplaced && second.IsReplaced) && (iEdge.IsElementary || !isAnyReplaced) &&
         !Faces[iEdge.Sides[FindRoughSide(iEdge)].Face].Sheet.IsElementary() && iEdge.Old.size() == 1 &&
         BRep_Tool::Tolerance(TopoDS::Edge(iEdge.Old.front())) > rough * _Moves.Tolerance &&
         (isAnyReplaced ? IsNearlySmooth(iEdge) && StaysOnFaces(iEdge) : TouchesInPart(iEdge));
}

// Of a held edge: the face that doesn't tell where it lies.
int MovedSkin::FindRoughSide(const MovedEdge& iEdge) const {
  const MovedFace &first = Faces[iEdge.Sides[0].Face], &second = Faces[iEdge.Sides[1].Face];
  return first.IsReplaced || (!second.IsReplaced && first.Sheet.IsElementary()) ? 1 : 0;
}

void MovedSkin::FindKept() {
  if (!KeepsRest()) return;
  const auto isKept = [&](int iVertex) {
    const MovedVertex& vertex = Vertices[iVertex];
    return (_Moves.Surface || !IsGrownAt(iVertex)) && vertex.Origins.size() == 1 && vertex.Twin < 0 &&
           vertex.Now.IsEqual(vertex.Old, _Moves.Surface ? SamePlace : 0);
  };
  std::vector<char> keptVertices(Vertices.size());
  for (int vertex = 0; vertex < std::ssize(Vertices); vertex++) keptVertices[vertex] = !Vertices[vertex].IsDead && isKept(vertex);
  for (MovedEdge& edge : Edges)
    edge.IsKept =
        !edge.IsDead && !edge.IsGuided && keptVertices[edge.Ends[0]] && keptVertices[edge.Ends[1]] && StaysOnFaces(edge);
  for (MovedFace& face : Faces) face.IsKept = !face.IsDead && !face.IsReplaced;
  for (const MovedEdge& edge : Edges)
    for (const MovedSide& side : edge.Sides)
      if (edge.IsDead && side.Face >= 0) Faces[side.Face].IsKept = false;
  // A recognised surface has other parameters: where it changes, the edges beside it need new curves.
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (MovedEdge& edge : Edges) {
      const auto isChanged = [&](const MovedSide& iSide) { return iSide.Face >= 0 && !Faces[iSide.Face].IsKept; };
      if (edge.IsKept && (_Moves.Growth || edge.IsPole) && std::ranges::any_of(edge.Sides, [&](const MovedSide& iSide) {
            return isChanged(iSide) && (edge.IsPole || Faces[iSide.Face].IsRecognised);
          }))
        edge.IsKept = false;
      if (edge.IsKept || edge.IsDead) continue;
      for (const MovedSide& side : edge.Sides)
        if (side.Face >= 0 && Faces[side.Face].IsKept) {
          Faces[side.Face].IsKept = false;
          hasChanged = true;
        }
    }
  }
  for (int vertex = 0; vertex < std::ssize(Vertices); vertex++)
    if (keptVertices[vertex] && std::ranges::all_of(FacesAt(vertex), [&](int iFace) { return Faces[iFace].IsKept; }))
      Vertices[vertex].New = TopoDS::Vertex(Vertices[vertex].Origins.front().Oriented(TopAbs_FORWARD));
}

bool MovedSkin::IsSameVertex(int iVertex) const {
  const MovedVertex& vertex = Vertices[iVertex];
  return !vertex.New.IsNull() && !vertex.Origins.empty() && vertex.New.IsSame(vertex.Origins.front());
}
bool MovedSkin::IsSameEdge(const MovedEdge& iEdge) const { return IsSameVertex(iEdge.Ends[0]) && IsSameVertex(iEdge.Ends[1]); }

void MovedSkin::CopyKeptEdge(MovedEdge& ioEdge) {
  const TopoDS_Edge old = TopoDS::Edge(ioEdge.Old.front().Oriented(TopAbs_FORWARD));
  if (IsSameEdge(ioEdge)) {
    ioEdge.New = old;
    return;
  }
  const double tolerance = BRep_Tool::Tolerance(old);
  BRep_Builder builder;
  ioEdge.New = TopoDS::Edge(old.EmptyCopied());
  builder.Add(ioEdge.New, Vertices[ioEdge.Ends[0]].New.Oriented(TopAbs_FORWARD));
  builder.Add(ioEdge.New, Vertices[ioEdge.Ends[1]].New.Oriented(TopAbs_REVERSED));
  for (const MovedSide& side : ioEdge.Sides)
    if (side.Face >= 0 && !Faces[side.Face].IsKept && Faces[side.Face].Sheet.Type() != GeomAbs_Plane) {
      const auto [curve, gap] = Faces[side.Face].IsRecognised
                                    ? ImageOnSheet(Faces[side.Face].Sheet, ioEdge.Curve, ioEdge.First, ioEdge.Last)
                                    : EdgeImage{Handle(Geom2d_Curve)::DownCast(side.Curve->Copy())};
      const MovedSheet::MovedSurface& surface = _Surfaces[side.Face];
      if (surface.ShiftV != 0) curve->Translate(gp_Vec2d(0, surface.ShiftV));
      builder.UpdateEdge(ioEdge.New, curve, surface.Surface, TopLoc_Location(), std::max(tolerance, 2 * gap));
      _EdgeTips[&ioEdge - Edges.data()][side.Face] = {curve->Value(ioEdge.First).XY(), curve->Value(ioEdge.Last).XY()};
    }
  for (const int end : ioEdge.Ends) _VertexTolerances[end] = std::max(_VertexTolerances[end], BRep_Tool::Tolerance(ioEdge.New));
}

// Whether the ends of an edge that is in no loop are where they were. Those that are in none either are made here.
bool MovedSkin::HasStayed(const MovedEdge& iEdge) {
  return std::ranges::all_of(iEdge.Ends, [this](int iEnd) {
    MovedVertex& vertex = Vertices[iEnd];
    if (vertex.New.IsNull() && EdgesAt(iEnd).empty() && vertex.Origins.size() == 1)
      vertex.New = TopoDS::Vertex(vertex.Origins.front().Oriented(TopAbs_FORWARD));
    return !vertex.New.IsNull() && vertex.Now.IsEqual(vertex.Old, SamePlace);
  });
}

void MovedSkin::CopyKeptFace(MovedFace& ioFace) {
  const bool isSame = std::ranges::all_of(ioFace.Loops, [&](const auto& iLoop) {
    return std::ranges::all_of(iLoop, [&](const MovedUse& iUse) { return IsSameEdge(Edges[iUse.Edge]); });
  });
  ioFace.New = ioFace.Old;
  if (isSame) return;
  ioFace.New = {};  // when an edge of it is gone
  const int place = static_cast<int>(&ioFace - Faces.data());
  BRep_Builder builder;
  TopoDS_Shape copy = ioFace.Old.Oriented(TopAbs_FORWARD).EmptyCopied();
  for (TopoDS_Iterator wire(ioFace.Old.Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) {
    TopoDS_Shape border = wire.Value().EmptyCopied();
    for (TopoDS_Iterator edge(wire.Value()); edge.More(); edge.Next()) {
      int number = _EdgeNumbers.Find(edge.Value());
      const auto twin = _EdgeTwins.find(number);
      if (twin != _EdgeTwins.end() && std::ranges::count(Edges[number].Sides, place, &MovedSide::Face) == 0)
        number = twin->second;
      MovedEdge& own = Edges[number];
      // Of a spline that was recognised; or a slit, which bounds nothing.
      if (own.Sides[0].Face < 0 && own.New.IsNull() && (own.IsPole || HasStayed(own))) CopyKeptEdge(own);
      const TopoDS_Edge& now = own.New;
      if (now.IsNull()) return;
      builder.Add(border, now.Oriented(edge.Value().Orientation()));
    }
    border.Closed(true);
    builder.Add(copy, border);
  }
  ioFace.New = copy.Oriented(ioFace.Old.Orientation());
}
