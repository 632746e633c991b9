/*
 * Holds the net of faces of a solid and answers what lies around its edges and vertices, and
 * whether a ball has room in it. Read comes first, as the other methods rest on its net and on the
 * lists it fills. Lengths, boxes of faces that aren't in the net and results for balls are worked
 * out when first asked for and then kept. Marks on chains live in maps that the caller owns.
 */
#include "round/SharpSolid.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <Extrema_GenLocateExtPS.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp.hxx>
#include <algorithm>

#include "round/PlaceBoxes.h"

void SharpSolid::Read(const TopoDS_Shape& iShape, double iDeflection) {
  // The same shape with the same deflection keeps its net and all that was worked out for it.
  if (_Net && _Shape.IsEqual(iShape) && _Net->GetDeflection() == iDeflection) return;
  _Shape = iShape;
  // The next run begins with the same solid, most likely.
  _Net = _Net ? std::make_shared<const FaceNet>(iShape, iDeflection, _Net.get()) : FaceNet::Share(iShape, iDeflection);
  // Lengths and points go by the numbers of the net, so they must be renewed with it. A length of
  // 0 means not measured yet.
  _BoxesOfSewn.Clear();
  _Lengths.assign(_Net->GetEdgeCount(), 0);
  _Points.clear();
  for (int vertex = 1; vertex <= CountVertices(); ++vertex) _Points.emplace_back(BRep_Tool::Pnt(GetVertex(vertex)).XYZ());
}

// An edge with one border has a face on one side alone, so the skin is open there.
bool SharpSolid::IsAtBorder(int iVertex) const {
  return std::ranges::any_of(EdgesAt(iVertex), [&](int iEdge) { return _Net->BordersOf(iEdge).size() == 1; });
}

// The place is in the parameters of the face. Where the face has several borders at the vertex, as
// on a seam, the first one found decides. A vertex that isn't on the face gives (0, 0), which
// can't be told from a real place.
gp_Pnt2d SharpSolid::PlaceOfVertex(int iVertex, int iFace) const {
  for (const int index : _Net->GetFace(iFace).Borders) {
    const FaceBorder& border = _Net->GetBorder(index);
    TopoDS_Vertex start, end;
    TopExp::Vertices(_Net->GetEdge(border.Edge), start, end);
    if (FindVertex(start) == iVertex) return border.Curve->Value(border.First);
    if (FindVertex(end) == iVertex) return border.Curve->Value(border.Last);
  }
  return {};
}

// Caps are the faces at the vertex that don't go on smoothly, directly or through others, from a
// face beside the edge. At a cube's corner the edge between two faces has the third as its cap;
// were that one smooth with either, there would be none. The edge must end at the vertex, or its
// faces have no group.
std::vector<int> SharpSolid::FindCaps(int iVertex, int iEdge) const {
  std::map<int, int> groups;
  for (const int edge : EdgesAt(iVertex))
    for (const int border : _Net->BordersOf(edge)) groups[_Net->GetBorder(border).Face] = _Net->GetBorder(border).Face;
  const auto rootOf = [&](int iFace) {
    while (groups[iFace] != iFace) iFace = groups[iFace];
    return iFace;
  };
  for (const int edge : EdgesAt(iVertex)) {
    const std::vector<int>& pair = _Net->BordersOf(edge);
    // Joins the groups by their roots, so that smooth passages over several faces add up.
    if (pair.size() == 2 && _Net->IsSmooth(pair[0]))
      groups[rootOf(_Net->GetBorder(pair[0]).Face)] = rootOf(_Net->GetBorder(pair[1]).Face);
  }
  std::vector<int> caps;
  for (const auto& [face, group] : std::map<int, int>(groups))
    if (std::ranges::none_of(_Net->BordersOf(iEdge),
                             [&](int iBorder) { return rootOf(_Net->GetBorder(iBorder).Face) == rootOf(face); }))
      caps.push_back(face);
  return caps;
}

// These are the sharp edges between the cap and the faces beside the edge: at a cube's corner, the
// two others. Closed edges are dropped, as they lead back to the vertex.
std::vector<SharpSolid::EdgeWay> SharpSolid::FindSidesOfCap(int iVertex, int iEdge, int iCap) const {
  std::vector<EdgeWay> sides;
  for (const int edge : EdgesAt(iVertex)) {
    if (edge == iEdge || !IsSharp(edge) || BorderOn(edge, iCap) < 0) continue;
    if (std::ranges::none_of(_Net->BordersOf(iEdge),
                             [&](int iBorder) { return BorderOn(edge, _Net->GetBorder(iBorder).Face) >= 0; }))
      continue;
    if (const SharpSolid::EdgeWay side = WayAlong(edge, iVertex); side.Vertex != iVertex) sides.push_back(side);
  }
  return sides;
}

bool SharpSolid::IsSharp(int iEdge) const {
  const std::vector<int>& borders = _Net->BordersOf(iEdge);
  return borders.size() == 2 && !_Net->IsSmooth(borders[0]);
}
// The reference goes into the list, so the measured length stays there for the next call.
double SharpSolid::LengthOf(int iEdge) const {
  double& length = _Lengths[iEdge];
  if (length == 0) length = GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(_Net->GetEdge(iEdge)));
  return length;
}
double SharpSolid::LengthOf(const SharpChain& iChain) const {
  double length = 0;
  for (const int edge : iChain.Edges) length += LengthOf(edge);
  return length;
}

// The way is the straight line from vertex to vertex, not the tangent, and keeps its length. A
// closed edge gives the start again and a zero vector.
SharpSolid::EdgeWay SharpSolid::WayAlong(int iEdge, int iFrom) const {
  TopoDS_Vertex ends[2];
  TopExp::Vertices(_Net->GetEdge(iEdge), ends[0], ends[1]);
  const int first = FindVertex(ends[0]), end = first == iFrom ? FindVertex(ends[1]) : first;
  return {iEdge, end, PointOf(end) - PointOf(iFrom)};
}

int SharpSolid::BorderOn(int iEdge, int iFace) const {
  for (const int border : _Net->BordersOf(iEdge))
    if (_Net->GetBorder(border).Face == iFace) return border;
  return -1;
}

bool SharpSolid::IsFreeForm(int iFace) const { return _Net->GetFace(iFace).Surface->GetType() == GeomAbs_BSplineSurface; }

// Boxes of other faces are kept until Read takes in another solid, so the reference shouldn't be
// held beyond that.
const Bnd_Box& SharpSolid::BoxOfFace(const TopoDS_Shape& iFace) const {
  if (const int face = _Net->FindFace(iFace); face >= 0) return _Net->GetBox(face);
  if (!_BoxesOfSewn.IsBound(iFace)) BRepBndLib::Add(iFace, *_BoxesOfSewn.Bound(iFace, {}));
  return _BoxesOfSewn.Find(iFace);
}

// Feet are looked for from each part of the face that comes near enough, and not all over it.
bool SharpSolid::FaceBalls::ReachesInto(const gp_Pnt& iCentre, double iRadius,
                                        const std::function<bool(const gp_Pnt2d&)>& iIsInside) const {
  const int rows = CountRows(Surface), columns = int(Parts.size()) / rows;
  const double from[2] = {Surface.FirstUParameter(), Surface.FirstVParameter()};
  const double step[2] = {(Surface.LastUParameter() - from[0]) / columns, (Surface.LastVParameter() - from[1]) / rows};
  constexpr double precision = 1e-6;
  Extrema_GenLocateExtPS foot(Surface, precision, precision);
  for (int k = 0; k < int(Parts.size()); ++k) {
    // A ball that merely touches doesn't count as reaching in, here and for the feet below.
    if (Parts[k].LeastDistanceTo(iCentre) >= iRadius) continue;
    // The search is local, so it starts in the middle of the part. Parts run through the rows
    // first: with 3 rows, part 7 lies in column 2, row 1, and starts 2.5 steps along u and 1.5
    // along v.
    foot.Perform(iCentre, from[0] + (k / rows + 0.5) * step[0], from[1] + (k % rows + 0.5) * step[1]);
    if (!foot.IsDone() || foot.SquareDistance() >= iRadius * iRadius) continue;
    double u = 0, v = 0;
    foot.Point().Parameter(u, v);
    // The foot may lie on the surface but outside the face's borders; then another part may still
    // have one inside.
    if (iIsInside({u, v})) return true;
  }
  return false;
}

// Goes from cheap to dear: boxes first, then the net's own answer, and the search for feet for
// those faces where the net gives none.
bool SharpSolid::IsBallFree(const gp_Vec& iCentre, double iRadius) const {
  const gp_Pnt centre(iCentre.XYZ());
  Bnd_Box ball;
  ball.Set(centre);
  ball.Enlarge(iRadius);
  const auto isWithin = [&](int iFace) {
    const TopoDS_Face& face = _Net->GetFace(iFace).Face;
    if (!_Balls.IsBound(face)) _Balls.Bind(face, std::make_shared<FaceBalls>(face));
    FaceBalls& balls = *_Balls.Find(face);
    // Results are found again for exactly the same centre and radius; the false is a placeholder
    // until the search below has run.
    const auto [known, isNew] = balls.Known.try_emplace({centre.X(), centre.Y(), centre.Z(), iRadius}, false);
    // No border comes near: that was looked at before.
    const auto isInside = [&](const gp_Pnt2d& iFoot) { return _Net->IsAnyTurnInside(iFace, iFoot); };
    if (isNew) known->second = balls.ReachesInto(centre, iRadius, isInside);
    return known->second;
  };
  std::vector<int> unclear;  // take much longer: only where no other face is in the way
  for (int face = 0; face < _Net->GetFaceCount(); ++face) {
    if (_Net->GetBox(face).IsOut(ball)) continue;
    const std::optional<bool> isPlain = _Net->ReachesInto(face, iCentre, iRadius);
    if (!isPlain) unclear.push_back(face);
    if (isPlain.value_or(false)) return false;
  }
  return std::ranges::none_of(unclear, isWithin);
}

bool SharpSolid::IsMarked(const TopTools_MapOfShape& iMarks, const SharpChain& iChain) const {
  return std::ranges::any_of(iChain.Edges, [&](int iEdge) { return iMarks.Contains(_Net->GetEdge(iEdge)); });
}
// All or nothing: if one edge is marked already, the chain is turned down and none of its edges
// are added.
bool SharpSolid::Mark(TopTools_MapOfShape& ioMarks, const SharpChain& iChain) const {
  if (IsMarked(ioMarks, iChain)) return false;
  AddEdges(iChain, ioMarks);
  return true;
}
void SharpSolid::AddEdges(const SharpChain& iChain, TopTools_MapOfShape& ioEdges) const {
  for (const int edge : iChain.Edges) ioEdges.Add(_Net->GetEdge(edge));
}
