/*
 * Builds the parallel of a wire on a skin from sampled points. For each wire, Follow collects
 * stretches of points beside the edges and round the outer corners, FindPoint placing each point
 * by repeated moves, and JoinEnds then makes neighbouring stretches meet. RunOperator turns each
 * stretch into one curve and one edge, and each wire's edges into one wire of the result. The
 * order matters: ends have to be joined before edges are made, since edges share a vertex only
 * where their ends agree within the resolution.
 */
#include "project/ZorTopParallel.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "geometry/ZorLaw.h"
#include "math/ZorMathSetOfPointsND.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

// The steps are intervals, so an edge gives up to 49 points and a corner up to 13. When the moves
// run out, the last point reached is used.
constexpr int StepsOnEdge = 48, StepsOnCorner = 12, MostMoves = 40;

// A stretch beside one edge of the wire or round one of its corners.
struct Stretch {
  // The edge or vertex of the wire that the journal names as the source of the new edge.
  ZorCell* Origin;
  std::vector<ZorMathPoint> Points;
};

class Parallel {
 public:
  // Keeps the wire and the tool by address, so both must outlive this object.
  Parallel(const ZorBody* iWire, const ZorTopParallelTool& iTool, double iResolution)
      : _Wire(iWire), _Tool(iTool), _Resolution(iResolution) {}

  // In the order of the wire; stretches that follow each other have a common end.
  std::vector<Stretch> Follow(const ZorDomain* iWire) const {
    const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(iWire);
    std::vector<Stretch> stretches;
    for (std::size_t i = 0; i < edges.size(); i++) {
      const ZorDirectedEdge& edge = edges[i];
      // The corner comes before the edge that leaves it. A closed wire therefore begins with the
      // corner between its last and first edge, while an open one has none at its start.
      if (i > 0 || iWire->IsClosed()) AddCorner(edges[i > 0 ? i - 1 : edges.size() - 1], edge, stretches);
      Stretch stretch{edge.Edge, {}};
      for (int step = 0; step <= StepsOnEdge; step++) {
        ZorCrvParam param;
        const double ratio = static_cast<double>(step) / StepsOnEdge;
        const bool runsAlong = !(edge.GetLastParam() < edge.GetFirstParam());
        // The ratio counts along the wire, the parameter along the edge: on an edge that is run
        // backwards, step 12 of 48 is ratio 0.25 and is taken at 0.75 of the limits.
        param.SetParam(runsAlong ? ratio : 1 - ratio, edge.Edge->GetLimits());
        const ZorMathPoint start = edge.Edge->GetEdgeCurve()->Eval(param).Point;
        Append(FindPoint(start, edge.GetTangent(param)), stretch.Points);
      }
      // A single point makes no curve. When a stretch is dropped, its neighbours follow each other
      // and JoinEnds closes the gap.
      if (stretch.Points.size() > 1) stretches.push_back(std::move(stretch));
    }
    JoinEnds(stretches, iWire->IsClosed());
    return stretches;
  }

 private:
  // On an edge or vertex of the skin the oriented normals of the faces there are added up: (0,0,1)
  // and (1,0,0) give the direction halfway between them. The sense in the shell keeps faces of
  // opposite orientation from cancelling out.
  ZorMathDirection NormalAt(const ZorBodyPlace& iPlace) const {
    ZorMathVector sum;
    ZorListPtr<ZorFace> faces = ZorTopTools::GetBorderedFaces(iPlace.Cell, _Tool.Skin);
    if (auto* const face = dynamic_cast<ZorFace*>(iPlace.Cell)) faces.Append(face);
    for (const ZorFace* face : faces) {
      ZorSurParam param;
      ZorMathDirection normal;
      short sense = 1;
      ZorTopTools::GetShell(_Tool.Skin, face, &sense);
      if (face->GetSurface()->GetParam(iPlace.Point, param) && face->GetNormal(param, normal))
        sum += normal * (sense == -1 ? -1.0 : 1.0);
    }
    return sum;
  }

  // At the distance from that point of the wire, square to the way there. None when another part of the wire is nearer, or the
  // skin ends before.
  std::optional<ZorMathPoint> FindPoint(const ZorMathPoint& iStart, const ZorMathVector& iWay) const {
    const ZorMathDirection normal = NormalAt(ZorFindNearestOnBody(_Tool.Skin, iStart));
    const double distance = _Tool.Distance.Distance;
    // With normal (0,0,1) and way (1,0,0) the product is (0,1,0), which is left of the way; side
    // -1 turns it round.
    ZorMathVector out = (normal ^ iWay) * static_cast<double>(_Tool.Distance.Side);
    ZorMathPoint point = iStart + ZorMathDirection(out) * distance;
    bool isBeyond = false;
    // Each move drops the point on the skin, takes out what leads along the way, and sets the
    // distance from the start anew. On a curved skin one correction disturbs the other, hence the
    // repetition until the point hardly changes.
    for (int move = 0; move < MostMoves; move++) {
      const ZorBodyPlace place = ZorFindNearestOnBody(_Tool.Skin, point);
      const ZorMathVector gap = point - place.Point;
      const ZorMathDirection up = NormalAt(place);
      // Over the inside of a skin the gap runs along the normal and nothing is left aside; what
      // remains shows that the nearest place is on the border and the point lies past it.
      const ZorMathVector aside = gap - up * (gap * up);
      isBeyond = aside.Norm() > _Resolution;
      // Past the border the skin goes on as the plane that touches it there.
      const ZorMathPoint onSkin = isBeyond ? place.Point + aside : place.Point;
      out = onSkin - iStart;
      out = out - iWay * (out * iWay);
      const ZorMathPoint next = iStart + ZorMathDirection(out) * distance;
      const double change = next.DistanceTo(point);
      point = next;
      if (change < 1e-3 * _Resolution) break;
    }
    if (isBeyond && !_Tool.RunsOn) return {};
    const double nearest = ZorFindNearestOnBody(_Wire, point).Distance;
    // The small allowance keeps rounding from rejecting good points: at distance 10 and resolution
    // 0.001, points nearer than 9.99998 are refused.
    if (nearest < distance - 0.01 * _Resolution - 1e-6 * distance) return {};
    return point;
  }

  static void Append(const std::optional<ZorMathPoint>& iPoint, std::vector<ZorMathPoint>& ioPoints) {
    if (iPoint) ioPoints.push_back(*iPoint);
  }

  // Round the vertex, where the wire turns away from the parallel's side.
  void AddCorner(const ZorDirectedEdge& iBefore, const ZorDirectedEdge& iAfter, std::vector<Stretch>& ioStretches) const {
    const ZorMathVector in = iBefore.GetTangent(iBefore.GetLastParam()), out = iAfter.GetTangent(iAfter.GetFirstParam());
    ZorVertex* const vertex = iAfter.GetFirstVertex();
    const ZorMathDirection normal = NormalAt(ZorFindNearestOnBody(_Tool.Skin, vertex->GetMathPoint()));
    const double angle = std::atan2((in ^ out) * normal, in * out);
    // A left turn has a positive angle. From (1,0,0) to (0,-1,0) about (0,0,1) it is -90 degrees,
    // so side 1 gets an arc and side -1 none; on the inner side the stretches are cut off and
    // joined instead.
    if (angle * _Tool.Distance.Side >= 0 || std::abs(angle) < 1e-6) return;
    Stretch stretch{vertex, {}};
    for (int step = 0; step <= StepsOnCorner; step++) {
      // The first and last directions are those of the two edges, so the arc starts and ends where
      // their stretches do.
      const double turn = angle * step / StepsOnCorner;
      Append(FindPoint(vertex->GetMathPoint(), in * std::cos(turn) + (normal ^ in) * std::sin(turn)), stretch.Points);
    }
    if (stretch.Points.size() > 1) ioStretches.push_back(std::move(stretch));
  }

  // Where stretches were cut off, since others came nearer, they are drawn on until they meet.
  void JoinEnds(std::vector<Stretch>& ioStretches, bool iIsClosed) const {
    for (std::size_t i = 0; i < ioStretches.size(); i++) {
      if (i + 1 == ioStretches.size() && !iIsClosed) return;
      std::vector<ZorMathPoint>&before = ioStretches[i].Points, &after = ioStretches[(i + 1) % ioStretches.size()].Points;
      // Copies, since adding points below can move the vectors' contents. In a closed wire with a
      // single stretch, before and after are the same vector.
      const ZorMathPoint end = before.back(), start = after.front();
      if (end.DistanceTo(start) <= _Resolution) {
        after.front() = end;
        continue;
      }
      const ZorMathDirection on(end - before[before.size() - 2]), back(start - after[1]);
      const ZorMathVector gap = start - end;
      const double cosine = on * back, square = 1 - cosine * cosine;
      // Nearly parallel ends have no usable meeting point, and the division below would blow up.
      if (square < 1e-12) continue;
      // The nearest points of the two end lines, which in space need not cross. From end (0,0,0)
      // along (1,0,0) and start (3,4,0) along (0,-1,0), both are (3,0,0).
      const ZorMathPoint first = end + on * ((gap * on - gap * back * cosine) / square);
      const ZorMathPoint second = start + back * ((gap * on * cosine - gap * back) / square);
      const ZorMathPoint middle = first + (second - first) * 0.5;
      const ZorBodyPlace place = ZorFindNearestOnBody(_Tool.Skin, middle);
      // The corner is put on the skin only if that moves it by at most a tenth of the distance.
      const ZorMathPoint corner = place.Distance <= _Tool.Distance.Distance / 10 ? place.Point : middle;
      if (corner.DistanceTo(end) > _Resolution) before.push_back(corner);
      if (corner.DistanceTo(start) > _Resolution) after.insert(after.begin(), corner);
      // Both ends get the very same point, whether the corner was added or replaces an end within
      // the resolution.
      before.back() = after.front() = corner;
    }
  }

  const ZorBody* _Wire;
  const ZorTopParallelTool& _Tool;
  double _Resolution;
};

}  // namespace

ZorTopDistanceTool* ZorCreateTopEuclidianDistanceTool(int iSide, const ZorLaw* iLaw) {
  if (!iLaw) return nullptr;
  // A law without pairs gives distance 0, which RunOperator refuses later as too small.
  const double distance = iLaw->GetPairs().empty() ? 0 : iLaw->GetPairs().front().Y;
  for (const ZorMathPoint2D& pair : iLaw->GetPairs())
    if (pair.Y != distance) ZorRaiseNotImplemented("parallel at a distance that changes");
  return new ZorTopDistanceTool{iSide < 0 ? -1 : 1, distance};
}
ZorTopParallelTool* CreateExtrapolParallelTool(const ZorTopDistanceTool* iDistance, ZorBody* iSkin, int iMode) {
  return iDistance && iSkin ? new ZorTopParallelTool{*iDistance, iSkin, iMode == 1} : nullptr;
}

int ZorTopParallel::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Wire, 1, 1, 0);
  ZorTopCheckType::IsBodyOneDimensionValid(_Skin, 2, 3, 0);
  ZorGeoFactory* const factory = GetFactory();
  // Written as a negation so that a distance that is not a number is refused too.
  if (!(_Tool.Distance.Distance > factory->GetResolution())) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  SetResult(nullptr);
  const Parallel parallel(_Wire, _Tool, factory->GetResolution());
  ZorTopBuilder builder(factory);
  ZorBody* result = nullptr;
  for (const ZorDomain* wire : _Wire->GetDomains(1, 1)) {
    std::vector<ZorCellUse> edges;
    ZorVertex *first = nullptr, *last = nullptr;
    for (const Stretch& stretch : parallel.Follow(wire)) {
      const auto vertexAt = [&](const ZorMathPoint& point) {
        // The previous end joins edge to edge, and the wire's first vertex closes it. First is
        // therefore set before the end of the stretch is looked up, so that even a single closed
        // stretch ends where it began.
        for (ZorVertex* vertex : {last, first})
          if (vertex && vertex->GetMathPoint().DistanceTo(point) <= factory->GetResolution()) return vertex;
        return builder.CreateVertex(point);
      };
      ZorMathSetOfPointsND points(3);
      for (const ZorMathPoint& point : stretch.Points) points.AddPoint(point);
      ZorEdgeCurve* const curve = factory->CreateSimCurve(factory->CreateCurve(&points, nullptr));
      ZorVertex* const start = vertexAt(stretch.Points.front());
      if (!first) first = start;
      last = vertexAt(stretch.Points.back());
      ZorEdge* const edge = builder.CreateEdge(curve, 1, start, curve->GetLimits().GetLow(), last, curve->GetLimits().GetHigh());
      edges.push_back({edge, 1, nullptr});
      if (GetJournal()) GetJournal()->ReportCreation(ZorListPtr<ZorGeometry>(stretch.Origin), edge);
    }
    if (edges.empty()) continue;
    // Made only when a wire has edges, so the result stays null if none has.
    if (!result) result = factory->CreateBody();
    result->AddDomain(builder.CreateWire(edges));
  }
  SetResult(result);
  return 0;
}

ZorTopParallel* ZorCreateTopParallel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                     const ZorTopParallelTool* iTool) {
  return iFactory && iWire && iTool ? new ZorTopParallel(iFactory, iTopData, iWire, *iTool) : nullptr;
}
