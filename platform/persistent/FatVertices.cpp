/*
 * Builds a body in which vertices that lie off the ends of their edges are moved to where those
 * edges meet. For each vertex of the given shells, EndsAt collects the edge ends, IsFat tests the
 * gaps, FindMeeting looks for a common point and MovedEnds decides whether the edges survive the
 * move. All this only reads the original body; the accepted moves are then applied to clones of
 * the cells concerned. Vertices for which a step fails stay as they are.
 */
#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "math/ZorMath3x3Matrix.h"
#include "persistent/ZorPersistentBody.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorCloneManager.h"

namespace {

// An edge where it meets a vertex.
struct EdgeEnd {
  ZorEdge* Edge;
  double Param;  // on the edge curve
  // Stores the foot in Param, so that the next call starts from it and the end finally rests where
  // the last evaluation was. The limits are those of the whole curve, so an end may move outwards
  // beyond the present edge.
  ZorCrvEvalLocal EvalNear(const ZorMathPoint& iPoint) {
    const ZorEdgeCurve* const curve = Edge->GetEdgeCurve();
    const ZorCrvLimits limits = curve->GetLimits();
    Param = curve->FindFootNear(iPoint, Param, {limits.GetLow().GetValue(), limits.GetHigh().GetValue()});
    return curve->Eval(curve->CreateParam(Param), ZorCrvEvalCommand::EvalPoint | ZorCrvEvalCommand::EvalFirstDerivative);
  }
};

std::vector<EdgeEnd> EndsAt(const ZorVertex* iVertex, const ZorBodyTable& iTable) {
  std::vector<EdgeEnd> ends;
  for (const std::int32_t place : iTable.EdgesOf(iTable.IndexOf(iVertex))) {
    ZorEdge* const edge = iTable.Edges()[static_cast<std::size_t>(place)];
    ends.push_back({edge, edge->GetParam(iVertex).GetValue()});
  }
  return ends;
}

bool IsFat(const ZorVertex* iVertex, const std::vector<EdgeEnd>& iEnds, double iResolution) {
  // One end beyond the resolution is enough: with 0.001, gaps of 0.0004 and 0.003 make the vertex
  // fat. A vertex without edges never is.
  return std::ranges::any_of(iEnds, [&](const EdgeEnd& end) {
    return end.Edge->GetEdgeCurve()->EvalPoint(end.Param).DistanceTo(iVertex->GetMathPoint()) > iResolution;
  });
}

// The point that is nearest to all the edges, if that is within the resolution. The ends move there.
std::optional<ZorMathPoint> FindMeeting(const ZorMathPoint& iStart, std::vector<EdgeEnd>& ioEnds, double iResolution) {
  constexpr int steps = 10;
  constexpr double stiffness = 1e-6;  // keeps the point from sliding along edges that continue each other
  ZorMathPoint meeting = iStart;
  for (int step = 0; step < steps; step++) {
    // Least squares: each edge adds the projection across its tangent to the matrix, and its gap
    // across the tangent to the pull. Two edges along X give a diagonal of about 0, 2, 2 plus the
    // stiffness; with gaps in Y of 0.002 and 0, the pull is 0.002 and the move about 0.001,
    // halfway between them.
    ZorMathVector columns[] = {{stiffness, 0, 0}, {0, stiffness, 0}, {0, 0, stiffness}}, pull;
    double farthest = 0;
    for (EdgeEnd& end : ioEnds) {
      const ZorCrvEvalLocal local = end.EvalNear(meeting);
      const ZorMathVector gap = local.Point - meeting;
      const ZorMathDirection tangent(local.First);
      // The whole gap counts here, also its part along the tangent, which remains when the foot is
      // stopped at the end of a curve.
      farthest = std::max(farthest, gap.Norm());
      // Across the edge only.
      pull += gap - tangent * (gap * tangent);
      columns[0] += ZorMathVector(1, 0, 0) - tangent * tangent.X;
      columns[1] += ZorMathVector(0, 1, 0) - tangent * tangent.Y;
      columns[2] += ZorMathVector(0, 0, 1) - tangent * tangent.Z;
    }
    ZorMath3x3Matrix inverse;
    if (!ZorMath3x3Matrix(columns[0], columns[1], columns[2]).Inverse(inverse)) return std::nullopt;
    const ZorMathVector move = inverse * pull;
    // The point is returned without this last small move, because the gaps and the parameters of
    // the ends were computed for it as it stands. Steps that don't settle within the limit give no
    // point.
    if (move.Norm() < iResolution / 100) return farthest <= iResolution ? std::optional(meeting) : std::nullopt;
    meeting = meeting + move;
  }
  return std::nullopt;
}

// The ends of edges where vertices have moved.
struct MovedEnds {
  std::map<const ZorEdge*, std::pair<double, double>> Ranges;
  std::map<const ZorVertex*, ZorMathPoint> Points;

  // False where an edge would be left without length, or turned round: the vertex must stay.
  bool Move(const ZorVertex* iVertex, const ZorMathPoint& iPoint, const std::vector<EdgeEnd>& iEnds, double iResolution) {
    // Changes are gathered here and taken over only when all ends have passed, so a refused vertex
    // leaves no trace in Ranges.
    std::map<const ZorEdge*, std::pair<double, double>> ranges;
    for (const EdgeEnd& end : iEnds) {
      const std::pair old(end.Edge->GetStartParam().GetValue(), end.Edge->GetEndParam().GetValue());
      const auto known = Ranges.find(end.Edge);
      // Starts from the range left by an earlier move of the other end, if there was one.
      auto& [from, to] = ranges.try_emplace(end.Edge, known == Ranges.end() ? old : known->second).first->second;
      const bool isStart = end.Edge->GetStartVertex() == iVertex;
      (isStart ? from : to) = end.Param;
      // The new range must run the same way as the original. For an edge from 2 to 8 whose end has
      // moved to 2.5, moving the start to 3 gives -0.5 * 6, which is refused. Edges that run from
      // high to low pass likewise, as both differences are negative.
      if ((to - from) * (old.second - old.first) <= 0) return false;
      const ZorVertex* const other = isStart ? end.Edge->GetEndVertex() : end.Edge->GetStartVertex();
      if (other == iVertex) continue;
      const auto moved = Points.find(other);
      // The other vertex is taken where it will be, not where it was, so two moves can't bring the
      // ends together.
      if ((moved == Points.end() ? other->GetMathPoint() : moved->second).DistanceTo(iPoint) <= iResolution) return false;
    }
    for (const auto& [edge, range] : ranges) Ranges[edge] = range;
    Points.emplace(iVertex, iPoint);
    return true;
  }
};

}  // namespace

ZorPersistentBody* ZorPersistentBody::CreateFatVertexFreeBody(ZorAutoBaseThreadContext* iContext,
                                                              const ZorListPtr<ZorPersistentShell>& iShells, int) {
  ZorBody* const body = GetBody(iContext);
  if (!body) return nullptr;
  const ZorBodyTable& table = body->GetTable();
  const double resolution = ZorGetTolerance(body->GetFactory()).Length();

  struct Meeting {
    ZorVertex* Vertex;
    ZorMathPoint Point;
    std::vector<EdgeEnd> Ends;
  };
  std::vector<Meeting> meetings;
  MovedEnds moved;
  ZorCellIndex seen, changing;
  for (const ZorPersistentShell* shell : iShells) {
    if (!shell) continue;
    for (const ZorFace* face :
         ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iContext, this, shell->GetPersistentFaces()))
      for (ZorCell* cell : face->GetBoundary(0)) {
        auto* const vertex = static_cast<ZorVertex*>(cell);
        // Faces share vertices; each vertex is handled once.
        if (!seen.Add(vertex)) continue;
        std::vector<EdgeEnd> ends = EndsAt(vertex, table);
        if (!IsFat(vertex, ends, resolution)) continue;
        const auto point = FindMeeting(vertex->GetMathPoint(), ends, resolution);
        if (!point || !moved.Move(vertex, *point, ends, resolution)) continue;
        meetings.push_back({vertex, *point, ends});
        changing.Add(vertex);
        for (const ZorCellUse& use : vertex->GetBounded(body)) changing.Add(use.Cell);
      }
  }
  // Null also means that there was nothing to move, so no new body is made.
  if (meetings.empty()) return nullptr;

  // Copies of the cells around these vertices, on the same geometry; all others stay.
  ZorCloneManager clones(body->GetFactory());
  for (const int dimension : {0, 1, 2})
    for (ZorCell* cell : body->GetCells(dimension)) {
      // Mapping a cell to itself makes the new body use it as it is. The geometry is mapped so for
      // changing cells too, so their copies lie on the same curves and surfaces.
      if (changing.Find(cell) == ZorCellIndex::Absent) clones.Add(cell, cell);
      if (cell->GetGeometry()) clones.Add(cell->GetGeometry(), cell->GetGeometry());
    }
  clones.Add(body);
  clones.Run();
  for (const Meeting& meeting : meetings) {
    auto* const vertex = static_cast<ZorVertex*>(clones.ReadImage(meeting.Vertex));
    // A new point, since the original vertex still uses the old one.
    vertex->SetPoint(body->GetFactory()->CreatePoint(meeting.Point));
    for (const EdgeEnd& end : meeting.Ends) {
      auto* const edge = static_cast<ZorEdge*>(clones.ReadImage(end.Edge));
      const ZorCrvParam param = edge->GetEdgeCurve()->CreateParam(end.Param);
      const bool isStart = edge->GetStartVertex() == vertex;
      // The other end is read from the copy, so an edge with both ends moved keeps the first
      // change when the second is made.
      edge->SetEnds(edge->GetStartVertex(), isStart ? param : edge->GetStartParam(), edge->GetEndVertex(),
                    isStart ? edge->GetEndParam() : param);
    }
  }
  return CreateFromClones(iContext, clones);
}
