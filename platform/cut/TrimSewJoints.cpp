/*
 * Closes the outlines of faces where a border ends away from the edge they share with a neighbour.
 * Each new edge is handed to two faces as a further border. ProlongSmoothEdges takes the border
 * ends that _EndEdges maps to an edge index, DrawOutEdges those with a negative entry, gathered
 * into joints of two borders. GoOnAlong appends to _Borders, and both joints and faces hold
 * indices into that list, so its entries must keep their places. Border.Face must be set before,
 * which PlaceBorders does.
 */
#include <Geom2d_Line.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Geom_Line.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <gp_Mat.hxx>

#include "cut/TrimSewRun.h"

// Where two faces go on into each other the border may come to an edge of one from the surface of the other, beyond the end of
// their common edge. This one then goes on along the edge that was there.
void TrimSewRun::ProlongSmoothEdges() {
  // The count is fixed first because the loop appends borders, which need no visit themselves.
  // Appending may also move the list, so borders are looked up by index each time.
  const std::size_t count = _Borders.size();
  for (std::size_t b = 0; b < count; b++)
    for (const TopoDS_Vertex& end : {TopExp::FirstVertex(_Borders[b].Shape), TopExp::LastVertex(_Borders[b].Shape)}) {
      const int face = _Borders[b].Face;
      const int* const cut = _EndEdges.Seek(end);
      // A face that the cut edge already bounds needs no help from across a smooth edge.
      if (!cut || *cut < 0 || face < 0 || std::ranges::find(_Edges[*cut].Faces, face) != _Edges[*cut].Faces.end()) continue;
      const TargetEdge& edge = _Edges[*cut];
      for (int p = edge.FirstPiece; p < edge.FirstPiece + edge.PieceCount; p++) {
        Piece& piece = _Pieces[p];
        if (!piece.Start.IsSame(end) && !piece.End.IsSame(end)) continue;
        const TopoDS_Vertex& far = piece.Start.IsSame(end) ? piece.End : piece.Start;
        int other = -1;
        // Looks for the edge that leads from this face over to one of the cut edge's faces: it
        // must touch the far end of the piece and be smooth there.
        for (const Use& use : _Faces[face].Edges) {
          const TargetEdge& common = _Edges[use.Place];
          const bool isAtEnd = TopExp::LastVertex(common.Shape).IsSame(far);
          if (common.Faces.size() != 2 || common.Curve.IsNull() || (!isAtEnd && !TopExp::FirstVertex(common.Shape).IsSame(far)))
            continue;
          const int beside = common.Faces[common.Faces[0] == face ? 1 : 0];
          if (std::ranges::find(edge.Faces, beside) != edge.Faces.end() && IsSmooth(common, isAtEnd)) other = beside;
        }
        if (other < 0) continue;
        // The new edge takes the place of the piece between the same two vertices, so the piece
        // itself must drop out.
        piece.Lot = Fate::Gone;
        // The empty copy keeps curve and range but has no vertices, so both are added again,
        // forward for the start and reversed for the end.
        TopoDS_Edge added = TopoDS::Edge(piece.Shape.EmptyCopied().Oriented(TopAbs_FORWARD));
        _Builder.Add(added, piece.Start.Oriented(TopAbs_FORWARD));
        _Builder.Add(added, piece.End.Oriented(TopAbs_REVERSED));
        // Tells whether the new edge has to arrive at this vertex, which is so when the border
        // leaves from it. With Sign 1 and the vertex last, the border arrives, so the new edge
        // must leave: it gets 1 if the piece starts there, else -1.
        const bool isArriving = (_Borders[b].Sign < 0) == TopExp::LastVertex(_Borders[b].Shape).IsSame(end);
        const int sign = isArriving == piece.End.IsSame(end) ? 1 : -1;
        for (const auto& [bounded, way] : {std::pair(face, sign), std::pair(other, -sign)}) {
          _Faces[bounded].Borders.push_back(static_cast<int>(_Borders.size()));
          _Borders.push_back({added, way, TopoDS_Face(), bounded});
        }
        _SewnEdges.emplace_back(edge.Shape, added);
        break;
      }
    }
}

// Where the border steps from one face to another off their common edge, that edge must be drawn out to it.
void TrimSewRun::DrawOutEdges() {
  TopTools_IndexedMapOfShape ends;
  std::vector<Joint> joints;
  for (std::size_t b = 0; b < _Borders.size(); b++)
    for (const TopoDS_Vertex& end : {TopExp::FirstVertex(_Borders[b].Shape), TopExp::LastVertex(_Borders[b].Shape)}) {
      const int* const cut = _EndEdges.Seek(end);
      if (!cut || *cut >= 0) continue;
      // Add counts from 1 and gives a known vertex its old index, so joint number at - 1 belongs
      // to that vertex.
      const std::size_t at = static_cast<std::size_t>(ends.Add(end));
      if (joints.size() < at) joints.push_back({end, {}});
      joints[at - 1].Borders.push_back(static_cast<int>(b));
    }
  // The predicate does the work as well as the sorting out: a joint goes when it needs no edge or
  // when one of the three attempts has made it. Each attempt runs only if those before it failed.
  std::erase_if(joints, [&](const Joint& iJoint) {
    if (iJoint.Borders.size() != 2) return true;
    const int one = FaceAt(iJoint, 0), other = FaceAt(iJoint, 1);
    return one == other || one < 0 || other < 0 || DrawOutEdge(iJoint) || AddEdge(iJoint) || AddEdgeFromCorner(iJoint);
  });
  // Faces that had no common edge get one from joint to joint.
  while (!joints.empty()) {
    const Joint joint = joints.back();
    joints.pop_back();
    const auto partner = std::ranges::find_if(joints, [&](const Joint& iOther) {
      // The order of the faces doesn't matter: a joint between 3 and 7 pairs with one between 7
      // and 3.
      return std::minmax(FaceAt(iOther, 0), FaceAt(iOther, 1)) == std::minmax(FaceAt(joint, 0), FaceAt(joint, 1));
    });
    const TopoDS_Edge added = partner == joints.end() ? TopoDS_Edge() : MakeMeeting(joint, partner->Vertex);
    if (added.IsNull()) return Refuse("no edge to draw out", joint.Vertex);
    // The one edge ends at both joints, so the partner is settled with it.
    joints.erase(partner);
    GoOnAlong(joint, added);
  }
}

// Both faces go on along the new edge.
void TrimSewRun::GoOnAlong(const Joint& iJoint, const TopoDS_Edge& iAdded) {
  const bool isArrivedAt = TopExp::LastVertex(iAdded).IsSame(iJoint.Vertex);
  for (const int b : iJoint.Borders) {
    // As the border leaves the joint, the new edge has to come in there, and the other way round.
    // A border with Sign 1 that starts at the joint thus gives -1 to an edge that starts there
    // too.
    const bool isArriving = (_Borders[b].Sign < 0) == TopExp::LastVertex(_Borders[b].Shape).IsSame(iJoint.Vertex);
    const int face = _Borders[b].Face;
    _Faces[face].Borders.push_back(static_cast<int>(_Borders.size()));
    _Borders.push_back({iAdded, isArriving == isArrivedAt ? 1 : -1, TopoDS_Face(), face});
  }
}

// An edge whose own curve leads to the joint.
bool TrimSewRun::DrawOutEdge(const Joint& iJoint) {
  const int one = FaceAt(iJoint, 0), other = FaceAt(iJoint, 1);
  double shortest = 1e100, param = 0;
  int best = -1;
  bool isAtEnd = false;
  for (const Use& use : _Faces[one].Edges) {
    const TargetEdge& edge = _Edges[use.Place];
    if (edge.Curve.IsNull() || std::ranges::find(edge.Faces, other) == edge.Faces.end()) continue;
    const GeomAPI_ProjectPointOnCurve feet(PointOf(iJoint.Vertex), edge.Curve);
    if (feet.NbPoints() == 0 || feet.LowerDistance() > _Tolerance) continue;
    const double foot = feet.LowerDistanceParameter(), period = edge.Curve->IsPeriodic() ? edge.Curve->Period() : 0;
    // Turns parameter lengths into rough distances, so that edges with different parametrisations
    // can be compared.
    const double speed = edge.Curve->DN((edge.From + edge.To) / 2, 1).Magnitude();
    // On a periodic curve the foot may be nearer by way of the seam. On a circle of radius 5 with
    // an edge from 0 to 1, a foot at 6 lies 25 past the end, but as 6 - 2π = -0.283 only about 1.4
    // before the start, which wins.
    for (const double at : {foot - period, foot, foot + period})
      for (const bool isEnd : {false, true}) {
        const double length = isEnd ? at - edge.To : edge.From - at;
        // A foot within the edge gives no positive length and is passed over, which also keeps the
        // range set below ascending.
        if (length <= 0 || length * speed >= shortest) continue;
        shortest = length * speed;
        best = use.Place;
        param = at;
        isAtEnd = isEnd;
      }
  }
  if (best < 0) return false;

  const TargetEdge& edge = _Edges[best];
  const TopoDS_Vertex old = isAtEnd ? TopExp::LastVertex(edge.Shape) : TopExp::FirstVertex(edge.Shape);
  // Straight curves in the parameter planes go on by themselves, also the two of an edge between halves of one closed surface.
  const auto isStraight = [&](int iFace) {
    double low = 0, high = 0;
    return !Handle(Geom2d_Line)::DownCast(BRep_Tool::CurveOnSurface(edge.Shape, _Faces[iFace].Shape, low, high)).IsNull();
  };
  TopoDS_Edge added;
  // The copy brings the parameter curves along, and lines have no end to run past. Otherwise the
  // new edge gets the space curve alone.
  if (isStraight(one) && isStraight(other))
    added = TopoDS::Edge(edge.Shape.EmptyCopied());
  else
    _Builder.MakeEdge(added, edge.Curve, BRep_Tool::Tolerance(edge.Shape));
  _Builder.Add(added, (isAtEnd ? old : iJoint.Vertex).Oriented(TopAbs_FORWARD));
  _Builder.Add(added, (isAtEnd ? iJoint.Vertex : old).Oriented(TopAbs_REVERSED));
  _Builder.Range(added, isAtEnd ? edge.To : param, isAtEnd ? param : edge.From);
  // The foot may be off the vertex by up to _Tolerance.
  Cover(iJoint.Vertex, edge.Curve->Value(param));
  _SewnEdges.emplace_back(edge.Shape, added);
  GoOnAlong(iJoint, added);
  return true;
}

// An edge whose curve ends with it goes on where the surfaces meet.
bool TrimSewRun::AddEdge(const Joint& iJoint) {
  const int other = FaceAt(iJoint, 1);
  const gp_Pnt point = PointOf(iJoint.Vertex);
  double shortest = 1e100;
  TopoDS_Vertex nearest;
  int best = -1;
  for (const Use& use : _Faces[FaceAt(iJoint, 0)].Edges) {
    const TargetEdge& edge = _Edges[use.Place];
    if (edge.Curve.IsNull() || std::ranges::find(edge.Faces, other) == edge.Faces.end()) continue;
    for (const bool isEnd : {false, true}) {
      gp_Pnt end;
      gp_Vec outwards;
      edge.Curve->D1(isEnd ? edge.To : edge.From, end, outwards);
      if (!isEnd) outwards.Reverse();
      const gp_Vec way(end, point);
      // The joint must lie ahead of the edge's end, within 45 degrees of its tangent. From an end
      // at (10, 0, 0) heading along X, (13, 2, 0) passes with 34 degrees and (12, 3, 0) fails with
      // 56. The zero test comes before Angle, which throws on a null vector.
      if (way.Magnitude() >= shortest || outwards.Magnitude() < gp::Resolution() || way.Angle(outwards) > M_PI / 4) continue;
      shortest = way.Magnitude();
      nearest = isEnd ? TopExp::LastVertex(edge.Shape) : TopExp::FirstVertex(edge.Shape);
      best = use.Place;
    }
  }
  if (best < 0) return false;
  // Only the nearest fitting end is tried. If the surfaces don't meet on the way there, the caller
  // goes on to the corners.
  const TopoDS_Edge added = MakeMeeting(iJoint, nearest);
  if (added.IsNull()) return false;
  _SewnEdges.emplace_back(_Edges[best].Shape, added);
  GoOnAlong(iJoint, added);
  return true;
}

// Faces that touch at a corner alone, since a third one lies flush with one of them there, get an edge from that corner on.
bool TrimSewRun::AddEdgeFromCorner(const Joint& iJoint) {
  TopTools_IndexedMapOfShape corners;
  TopExp::MapShapes(_Faces[FaceAt(iJoint, 0)].Shape, TopAbs_VERTEX, corners);
  const gp_Pnt point = PointOf(iJoint.Vertex);
  double shortest = 1e100;
  TopoDS_Vertex nearest;
  for (TopExp_Explorer corner(_Faces[FaceAt(iJoint, 1)].Shape, TopAbs_VERTEX); corner.More(); corner.Next()) {
    const TopoDS_Vertex& vertex = TopoDS::Vertex(corner.Current());
    const double away = point.Distance(PointOf(vertex));
    // The map compares by IsSame, so a corner counts when both faces share the vertex, whatever
    // its orientation, not when two vertices merely coincide.
    if (!corners.Contains(vertex) || away >= shortest) continue;
    shortest = away;
    nearest = TopoDS::Vertex(vertex.Oriented(TopAbs_FORWARD));
  }
  const TopoDS_Edge added = nearest.IsNull() ? TopoDS_Edge() : MakeMeeting(iJoint, nearest);
  if (added.IsNull()) return false;
  // No entry in _SewnEdges here, since no edge of the target is being continued.
  GoOnAlong(iJoint, added);
  return true;
}

// The edge from the joint to another vertex along which the surfaces of both its faces meet. Null when they don't.
TopoDS_Edge TrimSewRun::MakeMeeting(const Joint& iJoint, const TopoDS_Vertex& iTo) {
  constexpr int count = 9, rounds = 6;
  const gp_Pnt first = PointOf(iJoint.Vertex), last = PointOf(iTo);
  const double allowed = std::max(_Tolerance, 2 * BRep_Tool::Tolerance(iTo));
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
  double bend = 0;
  for (int i = 0; i < count; i++) {
    gp_Pnt point(first.XYZ() + (last.XYZ() - first.XYZ()) * i / (count - 1));
    const gp_Pnt start = point;
    double gap = 0;
    // Both end points stay as they are; only the seven between them are moved from the chord onto
    // the surfaces.
    for (int round = 0; i > 0 && i < count - 1 && round < rounds; round++) {
      // To both tangent planes at once, without sliding along the way.
      gp_XYZ rows[3], gaps;
      gap = 0;
      for (const int side : {0, 1}) {
        TargetFace& face = _Faces[FaceAt(iJoint, side)];
        ReadSurface(face);
        const gp_Pnt2d place = face.Surface->ValueOfUV(point, 1e-7);
        gp_Pnt foot;
        gp_Vec u, v;
        face.Surface->Surface()->D1(place.X(), place.Y(), foot, u, v);
        const gp_Vec normal = u ^ v;
        if (normal.Magnitude() < gp::Resolution()) return {};
        rows[side] = normal.Normalized().XYZ();
        // Signed distance to the tangent plane of this side. The third gap stays 0, which holds
        // the point at its place along the chord.
        gaps.SetCoord(side + 1, gp_Vec(point, foot).XYZ().Dot(rows[side]));
        gap = std::max(gap, point.Distance(foot));
      }
      rows[2] = (last.XYZ() - first.XYZ()).Normalized();
      gp_Mat system(rows[0], rows[1], rows[2]);
      // gp_Mat takes the three vectors as columns, but the equations need them as rows. For planes
      // x = 0 and z = 0 with the chord along Y, (0.2, 3, 0.1) goes to (0, 3, 0) in a single round;
      // curved surfaces take more.
      system.Transpose();
      if (std::abs(system.Determinant()) < 1e-3) break;  // nearly one surface: what lies on it lies on both
      point.ChangeCoord() += gaps * system.Inverted();
    }
    // The gap was measured before the last move. One point too far from either surface rejects the
    // whole edge.
    if (gap > allowed) return {};
    bend = std::max(bend, point.Distance(start));
    points->SetValue(i + 1, point);
  }
  TopoDS_Edge edge;
  // Points that hardly left the chord give a true line, whose parameter is the distance from the
  // joint as its direction has unit length.
  if (bend < 1e-7) {
    _Builder.MakeEdge(edge, new Geom_Line(first, gp_Dir(gp_Vec(first, last))), Precision::Confusion());
    _Builder.Range(edge, 0, first.Distance(last));
  } else {
    GeomAPI_Interpolate curve(points, false, 1e-9);
    curve.Perform();
    if (!curve.IsDone()) return {};
    _Builder.MakeEdge(edge, curve.Curve(), Precision::Confusion());
    _Builder.Range(edge, curve.Curve()->FirstParameter(), curve.Curve()->LastParameter());
  }
  // The edge runs from the joint to the other vertex, in step with its curve; GoOnAlong reads the
  // sense from these vertices.
  _Builder.Add(edge, iJoint.Vertex.Oriented(TopAbs_FORWARD));
  _Builder.Add(edge, iTo.Oriented(TopAbs_REVERSED));
  return edge;
}
