#include <algorithm>
#include <cmath>

#include "offset/MovedSkin.h"

// The fillet at the foot of a pin, or of a rounded wall edge, outlives the pin when that is thinner than the way. It then grows
// over the pin's axis and ends there in a tip.

static constexpr double ArcSlack = 0.02;  // in the angle round the axis

// The face that ends in a tip at the vertex, since two of its arcs meet there; -1: none.
int MovedSkin::FindTip(int iVertex) const {
  if (std::ranges::none_of(FacesAt(iVertex), [&](int iFace) { return Faces[iFace].Sheet.HasTip(); })) return -1;
  for (const Corner& corner : FindCorners(iVertex)) {
    if (!Faces[corner.Face].Sheet.HasTip()) continue;
    double angles[2];
    bool areArcs = true;
    for (const int i : {0, 1}) {
      const MovedEdge& edge = Edges[LoopOf(corner)[i == 0 ? corner.In : corner.Out].Edge];
      const MovedSide& side = edge.Sides[edge.Sides[0].Face == corner.Face ? 0 : 1];
      areArcs = areArcs && !edge.IsPole && std::abs(side.At(0).X() - side.At(1).X()) < ArcSlack;
      if (areArcs) angles[i] = side.At(0).X();
    }
    if (areArcs && std::abs(angles[0] - angles[1]) > ArcSlack) return corner.Face;
  }
  return -1;
}

// Where that one ends, whether the others there do so or not.
void MovedSkin::PutOnTip(int iVertex, int iFace) {
  MovedVertex& vertex = Vertices[iVertex];
  vertex.Now = Faces[iFace].Sheet.Tip();
  vertex.Miss = 0;
  for (const int other : FacesAt(iVertex)) {
    if (other == iFace || Faces[other].IsVanishing) continue;
    gp_XY place = vertex.Places[other];
    vertex.Miss = std::max(vertex.Miss, std::abs(WishOfFace(other, vertex.Now, place, place).Rest));
  }
}

bool MovedSkin::MoveTip(int iVertex) {
  const int face = FindTip(iVertex);
  if (face >= 0) PutOnTip(iVertex, face);
  return face >= 0;
}

// The faces beside the fillet go on from its tip alone.
bool MovedSkin::OpenTip(int iVertex) {
  const int face = FindTip(iVertex);
  if (face < 0) return false;
  const std::vector<Corner> ring = CornersAt(iVertex);
  const auto tip = std::ranges::find(ring, face, &Corner::Face);
  if (ring.size() < 4 || tip == ring.end()) return false;
  CornerTrial trial(*this, iVertex);
  if (!PartCorner(iVertex, static_cast<int>(tip - ring.begin()), 1)) return false;
  trial.Keep();
  _Opened++;
  return true;
}

// The face whose border passes a pole of its surface there, without an edge for that; -1: none.
int MovedSkin::FindBarePole(int iVertex) const {
  for (const Corner& corner : FindCorners(iVertex)) {
    const MovedSheet& sheet = Faces[corner.Face].Sheet;
    const MovedUse &in = LoopOf(corner)[corner.In], &out = LoopOf(corner)[corner.Out];
    if (Edges[in.Edge].IsPole || Edges[out.Edge].IsPole) continue;
    if (sheet.Type() == GeomAbs_Sphere && sheet.IsPole(Vertices[iVertex].Now)) return corner.Face;
    const auto placeOn = [&](const MovedUse& iUse, bool iIsEnd) {
      const auto& sides = Edges[iUse.Edge].Sides;
      return sides[sides[0].Face == corner.Face ? 0 : 1].At(iUse.IsForward == iIsEnd);
    };
    if (!sheet.IsElementary() && sheet.IsPoint(placeOn(in, true), placeOn(out, false))) return corner.Face;
  }
  return -1;
}

// In the parameters of its surface a tip is an edge.
void MovedSkin::AddPoles() {
  const auto findBare = [&](int iVertex) {
    const int tip = FindTip(iVertex);
    return tip >= 0 ? tip : FindBarePole(iVertex);
  };
  for (int vertex = 0; vertex < std::ssize(Vertices); vertex++) {
    if (Vertices[vertex].IsDead) continue;
    for (int face = findBare(vertex); face >= 0; face = findBare(vertex)) {
      const std::vector<Corner> corners = FindCorners(vertex);
      const Corner& corner = *std::ranges::find(corners, face, &Corner::Face);
      std::vector<MovedUse>& loop = LoopOf(corner);
      loop.insert(loop.begin() + corner.In + 1, MovedUse{static_cast<int>(Edges.size()), true});
      MovedEdge& pole = Edges.emplace_back();
      pole.Ends[0] = pole.Ends[1] = vertex;
      pole.Sides[0].Face = face;
      pole.IsPole = true;
      _Star.clear();
    }
  }
}
