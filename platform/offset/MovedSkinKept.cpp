#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

#include "offset/MovedSkin.h"

// Where a skin grows at some borders only, the rest stays: the same shapes away from the growth; beside it, new ones on the same
// curves and surfaces, since a shape knows its neighbours.

bool MovedSkin::IsGrownAt(int iVertex) const {
  return !_Moves.Growth || std::ranges::any_of(EdgesAt(iVertex), [&](int iEdge) {
    return Edges[iEdge].Growth != 0 || Edges[iEdge].Old.front().ShapeType() != TopAbs_EDGE;
  });
}

void MovedSkin::FindKept() {
  if (!_Moves.Growth) return;
  const auto isKept = [&](int iVertex) {
    const MovedVertex& vertex = Vertices[iVertex];
    return !IsGrownAt(iVertex) && vertex.Origins.size() == 1 && vertex.Twin < 0 && vertex.Now.IsEqual(vertex.Old, 0);
  };
  std::vector<char> keptVertices(Vertices.size());
  for (int vertex = 0; vertex < std::ssize(Vertices); vertex++) keptVertices[vertex] = !Vertices[vertex].IsDead && isKept(vertex);
  for (MovedEdge& edge : Edges) edge.IsKept = !edge.IsDead && keptVertices[edge.Ends[0]] && keptVertices[edge.Ends[1]];
  for (MovedFace& face : Faces) face.IsKept = !face.IsDead;
  // A recognised surface has other parameters: where it changes, the edges beside it need new curves, and so on.
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (MovedEdge& edge : Edges) {
      const auto isChanged = [&](const MovedSide& iSide) { return iSide.Face >= 0 && !Faces[iSide.Face].IsKept; };
      if (edge.IsKept && std::ranges::any_of(edge.Sides, [&](const MovedSide& iSide) {
            return isChanged(iSide) && Faces[iSide.Face].IsRecognised;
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
  return !Vertices[iVertex].New.IsNull() && Vertices[iVertex].New.IsSame(Vertices[iVertex].Origins.front());
}
bool MovedSkin::IsSameEdge(const MovedEdge& iEdge) const { return IsSameVertex(iEdge.Ends[0]) && IsSameVertex(iEdge.Ends[1]); }

void MovedSkin::CopyKeptEdge(MovedEdge& ioEdge) {
  const TopoDS_Edge old = TopoDS::Edge(ioEdge.Old.front().Oriented(TopAbs_FORWARD));
  if (IsSameEdge(ioEdge)) {
    ioEdge.New = old;
    return;
  }
  BRep_Builder builder;
  ioEdge.New = TopoDS::Edge(old.EmptyCopied());
  builder.Add(ioEdge.New, Vertices[ioEdge.Ends[0]].New.Oriented(TopAbs_FORWARD));
  builder.Add(ioEdge.New, Vertices[ioEdge.Ends[1]].New.Oriented(TopAbs_REVERSED));
  for (const MovedSide& side : ioEdge.Sides)
    if (side.Face >= 0 && !Faces[side.Face].IsKept && Faces[side.Face].Sheet.Type() != GeomAbs_Plane)
      builder.UpdateEdge(ioEdge.New, Handle(Geom2d_Curve)::DownCast(side.Curve->Copy()), _Surfaces[side.Face].Surface,
                         TopLoc_Location(), BRep_Tool::Tolerance(old));
  for (const int end : ioEdge.Ends) _VertexTolerances[end] = std::max(_VertexTolerances[end], BRep_Tool::Tolerance(old));
}

void MovedSkin::CopyKeptFace(MovedFace& ioFace) {
  const bool isSame = std::ranges::all_of(ioFace.Loops, [&](const auto& iLoop) {
    return std::ranges::all_of(iLoop, [&](const MovedUse& iUse) { return IsSameEdge(Edges[iUse.Edge]); });
  });
  ioFace.New = ioFace.Old;
  if (isSame) return;
  ioFace.New = {};  // when an edge of it is gone
  BRep_Builder builder;
  TopoDS_Shape copy = ioFace.Old.Oriented(TopAbs_FORWARD).EmptyCopied();
  for (TopoDS_Iterator wire(ioFace.Old.Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) {
    TopoDS_Shape border = wire.Value().EmptyCopied();
    for (TopoDS_Iterator edge(wire.Value(), false); edge.More(); edge.Next()) {
      const TopoDS_Edge& now = Edges[_EdgeNumbers.Find(edge.Value())].New;
      if (now.IsNull()) return;
      builder.Add(border, now.Oriented(edge.Value().Orientation()));
    }
    border.Closed(true);
    builder.Add(copy, border);
  }
  ioFace.New = copy.Oriented(ioFace.Old.Orientation());
}
