#include <Geom_Line.hxx>
#include <algorithm>
#include <cmath>

#include "offset/MovedSkin.h"

constexpr double Tangent = 0.9998;  // cosine between the ways along two borders

// Where a grown border meets one that stays, or one that doesn't reach the same new corner, the growth ends at a new border edge.
// It carries on the edge between their faces.
void MovedSkin::EndGrowth(int iVertex) {
  std::vector<int> borders;
  for (const int edge : EdgesAt(iVertex))
    if (Edges[edge].IsFree()) borders.push_back(edge);
  if (borders.size() != 2) return;
  // On one face both go on until they meet, unless they are one line.
  if (Edges[borders[0]].Sides[0].Face == Edges[borders[1]].Sides[0].Face &&
      FindRay(borders[0], iVertex) * FindRay(borders[1], iVertex) > -Tangent)
    return;
  if (std::ranges::all_of(borders, [&](int iEdge) { return Edges[iEdge].Growth != 0; })) {
    Solve(iVertex);
    MovedVertex& vertex = Vertices[iVertex];
    double miss = vertex.Miss;
    for (const int border : borders) {
      const MovedEdge& edge = Edges[border];
      const double param = FindOnGuide(edge, vertex.Now, edge.Ends[0] == iVertex ? edge.First : edge.Last);
      miss = std::max(miss, std::abs(WishOfWall(edge, param, vertex.Now).Rest));
    }
    vertex.Now = vertex.Old;
    vertex.IsStale = true;
    if (miss < 0.02 * _Reach) return;
  }
  for (const int border : borders)
    if (Edges[border].Growth != 0) AddStep(iVertex, border);
}

void MovedSkin::AddStep(int iVertex, int iEdge) {
  const int face = Edges[iEdge].Sides[0].Face;
  for (const Corner& corner : FindCorners(iVertex)) {
    std::vector<MovedUse>& loop = LoopOf(corner);
    const bool isLast = loop[corner.In].Edge == iEdge;
    if (corner.Face != face || (!isLast && loop[corner.Out].Edge != iEdge)) continue;
    MovedEdge& border = Edges[iEdge];
    const MovedSheet& sheet = Faces[face].Sheet;
    const gp_XYZ origin = Vertices[iVertex].Old;
    const bool isStart = border.Ends[0] == iVertex;
    const gp_XYZ outwards = (sheet.Normal(border.Sides[0].At(isStart ? 0 : 1)) ^ FindRay(iEdge, iVertex)) *
                            ((isStart ? 1 : -1) * (border.Growth < 0 ? -1 : 1));
    gp_XYZ direction = FindRay(loop[isLast ? corner.Out : corner.In].Edge, iVertex) * -1;
    if (direction * outwards < 0.3) direction = outwards;  // straight out where that edge doesn't lead away

    const int fresh = AddVertexAt(iVertex), number = static_cast<int>(Edges.size());
    for (int& end : border.Ends)
      if (end == iVertex) end = fresh;
    MovedEdge step;
    step.Ends[0] = iVertex;
    step.Ends[1] = fresh;
    step.Curve = new Geom_Line(gp_Pnt(origin), gp_Dir(direction));
    step.Last = step.Places[1] = _Reach;
    step.Old = {Faces[face].Old};
    MovedSide& side = step.Sides[0];
    side.Face = face;
    side.Last = _Reach;
    gp_XY first = Vertices[iVertex].Places[face];
    sheet.FindFoot(origin, first);
    gp_XY last = first;
    sheet.FindFoot(origin + direction * _Reach, last);
    side.Curve = LineBetween(first, last, 0, _Reach);
    Edges.push_back(step);
    loop.insert(loop.begin() + corner.In + 1, MovedUse{number, !isLast});
    _Star.clear();
    return;
  }
}
