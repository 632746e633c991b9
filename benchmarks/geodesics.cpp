// Joins points of a solid's skin by geodesics, against what one would do on a mesh: the shortest way over points laid on all
// sides of its triangles, then pulled straight. Takes STEP files; without any, a box and a cylinder.

#include <algorithm>
#include <map>
#include <memory>
#include <queue>
#include <random>

#include "Support.h"
#include "ZorCreateGeodesicLinePtPt.h"
#include "ZorTopPointOperator.h"
#include "engine/ZorEngineBridge.h"
#include "geodesic/ZorGeodesicPath.h"
#include "mesh/ZorPolyMeshTree.h"
#include "mesh/ZorTessPolyMeshTessellator.h"

// Picks pairs of points on a solid's skin and compares two ways of joining them by length and
// time. Measure tessellates the skin and builds MeshWays from the mesh, then walks a geodesic from
// inside a face; where it ends is the second point. The pair goes to the geodesic operator and to
// MeshWays::FindLength, which finds the shortest way over points on triangle sides and has
// PullStraight shorten it. Last, the walker alone is timed over growing distances.
static double Now() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

namespace {

// A graph whose nodes are points on triangle sides; two nodes are linked when they lie on the same
// triangle. The links are not stored but read from _OfTriangle and the triangles of each side.
class MeshWays {
 public:
  explicit MeshWays(const ZorIPolyMesh& iMesh) : _Mesh(iMesh), _Tree(iMesh) {
    for (int triangle = 1; triangle <= iMesh.GetLargestTriangle(); triangle++)
      for (int side = 0; side < 3; side++) AddSide(triangle, side);
  }

  // Dijkstra's search between the triangles nearest to the two points. The points themselves are
  // no nodes: the start is joined by seeding the points of its triangle, the end by trying those
  // of its own triangle afterwards.
  double FindLength(const ZorMathPoint& iFrom, const ZorMathPoint& iTo) {
    ZorPolyFoot from, to;
    _Tree.FindClosest(iFrom, ZorMathInfinite, from);
    _Tree.FindClosest(iTo, ZorMathInfinite, to);
    std::vector<double> length(_Points.size(), ZorMathInfinite);
    // A predecessor of -1 means that the point was reached straight from the start, which ends the
    // walk back below.
    std::vector<int> before(_Points.size(), -1);
    using Open = std::pair<double, int>;
    std::priority_queue<Open, std::vector<Open>, std::greater<>> open;
    const auto reach = [&](int point, double way, int last) {
      // Equal ways are turned away too, so a point enters the queue again only when its way really
      // gets shorter.
      if (way >= length[Index(point)]) return;
      length[Index(point)] = way;
      before[Index(point)] = last;
      open.emplace(way, point);
    };
    for (const int point : _OfTriangle[from.Triangle]) reach(point, iFrom.DistanceTo(_Points[Index(point)].Position), -1);
    while (!open.empty()) {
      const auto [way, point] = open.top();
      open.pop();
      // The queue cannot lower an entry, so a point that was improved is still in it with its
      // older, longer way. Only the entry that matches the length now known is followed.
      if (way > length[Index(point)]) continue;
      // A step crosses one flat triangle, so the straight distance between two of its points is
      // also the way on the mesh.
      for (const int triangle : _Sides[Index(_Points[Index(point)].Side)].Triangles)
        for (const int next : _OfTriangle[triangle])
          if (next != point) reach(next, way + _Points[Index(point)].Position.DistanceTo(_Points[Index(next)].Position), point);
    }
    int last = -1;
    double best = ZorMathInfinite;
    for (const int point : _OfTriangle[to.Triangle])
      if (const double way = length[Index(point)] + _Points[Index(point)].Position.DistanceTo(iTo); way < best) {
        best = way;
        last = point;
      }
    std::vector<int> sides;
    std::vector<ZorMathPoint> way{iTo};
    // The way is gathered from the end back to the start. It begins with iTo, which has no side,
    // so way[i] lies on sides[i - 1]; PullStraight counts on this shift.
    for (int point = last; point >= 0; point = before[Index(point)]) {
      way.push_back(_Points[Index(point)].Position);
      sides.push_back(_Points[Index(point)].Side);
    }
    way.push_back(iFrom);
    return PullStraight(way, sides);
  }

 private:
  // The side with index s owns the points 5 s to 5 s + 4, so side 2 has 10 to 14. AddSide must
  // append points and sides in step to keep this true.
  static constexpr int PointsOfSide = 5;
  struct Side {
    ZorMathPoint From, To;
    std::vector<int> Triangles;
  };
  struct Point {
    ZorMathPoint Position;
    int Side;
  };
  static std::size_t Index(int iPlace) { return static_cast<std::size_t>(iPlace); }

  void AddSide(int iTriangle, int iSide) {
    const ZorPolyTriangle& triangle = _Mesh.GetTriangle(iTriangle);
    // With the smaller vertex first, triangles that run along a side in opposite directions still
    // find the same key.
    const std::pair ends = std::minmax(triangle.Vertex[iSide], triangle.Vertex[(iSide + 1) % 3]);
    // The index offered is the one that the side gets when it is appended below; for a known side
    // emplace changes nothing and hands back the old index.
    const auto [known, isNew] = _Known.emplace(ends, static_cast<int>(_Sides.size()));
    if (isNew) {
      const ZorMathPoint from = _Mesh.GetPoint(ends.first), to = _Mesh.GetPoint(ends.second);
      // Corners are left out: on a side 6 mm long the points lie 1, 2, 3, 4 and 5 mm from its
      // beginning.
      for (int i = 1; i <= PointsOfSide; i++) _Points.push_back({from + (to - from) * i / (PointsOfSide + 1), known->second});
      _Sides.push_back({from, to, {}});
    }
    _Sides[Index(known->second)].Triangles.push_back(iTriangle);
    for (int i = 0; i < PointsOfSide; i++) _OfTriangle[iTriangle].push_back(known->second * PointsOfSide + i);
  }

  // Each point moves on its side to where its two neighbours see it in one line.
  double PullStraight(std::vector<ZorMathPoint>& ioWay, const std::vector<int>& iSides) const {
    // Infinite, so that the first sweep cannot pass the test for the end.
    double length = ZorMathInfinite;
    for (int sweep = 0; sweep < 2000; sweep++) {
      double now = 0;
      for (std::size_t i = 1; i + 1 < ioWay.size(); i++) {
        const Side& side = _Sides[Index(iSides[i - 1])];
        const ZorMathVector along = side.To - side.From;
        const double square = along.SquareNorm();
        // The foot on the line of the side as a fraction of it: 0 at From, 1 at To, and beyond
        // these when the foot falls outside.
        const auto footOf = [&](const ZorMathPoint& point) { return (point - side.From) * along / square; };
        const double first = footOf(ioWay[i - 1]), last = footOf(ioWay[i + 1]);
        const double a = ioWay[i - 1].DistanceTo(side.From + along * first),
                     b = ioWay[i + 1].DistanceTo(side.From + along * last);
        // With both triangles turned into one plane, the straight line between the neighbours
        // divides the feet in the ratio of their distances a and b. Feet at 0.2 and 0.8 with
        // distances 1 and 3 give (0.2 * 3 + 0.8 * 1) / 4 = 0.35. The clamp keeps the point on its
        // side; when both neighbours lie on the line there is nothing to divide by, and the point
        // stays.
        if (a + b > 0) ioWay[i] = side.From + along * std::clamp((first * b + last * a) / (a + b), 0.0, 1.0);
      }
      for (std::size_t i = 1; i < ioWay.size(); i++) now += ioWay[i].DistanceTo(ioWay[i - 1]);
      // Ends once a whole sweep gains less than a ten-millionth of the length.
      if (length - now < 1e-7 * now) return now;
      length = now;
    }
    return length;
  }

  // Held by reference, so the mesh must outlive this object.
  const ZorIPolyMesh& _Mesh;
  ZorPolyMeshTree _Tree;
  std::map<std::pair<int, int>, int> _Known;
  std::vector<Side> _Sides;
  std::vector<Point> _Points;
  std::map<int, std::vector<int>> _OfTriangle;
};

}  // namespace

static void Measure(const char* iName, const TopoDS_Shape& iShape) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  const ZorBody* const solid = ZorCreateBodyFromShape(factory, iShape);
  ZorBody* const skin = factory->CreateBody();
  // Only the first domain of the first volume is measured; these lists count from 1.
  skin->AddDomain(solid->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]);
  const double size = (skin->GetBoundingBox().GetHigh() - skin->GetBoundingBox().GetLow()).Norm();

  ZorIPolyMesh mesh;
  // The first two settings follow the diagonal of the box, so that small and large parts are
  // meshed equally finely for their size.
  ZorTessPolyMeshTessellator::Compute(
      skin, ZorTessSettings(static_cast<float>(size / 10000), static_cast<float>(size / 60), 0.3f), 1, &mesh, nullptr);
  MeshWays ways(mesh);
  const ZorGeodesicWalker walker(skin);
  const auto faces = skin->GetCells<ZorFace>();
  // The fixed seed chooses the same faces in every run.
  std::mt19937 random(5);
  double ours = 0, meshed = 0, worst = 0;
  int found = 0, longer = 0;
  constexpr int pairs = 12;
  for (int pair = 0; pair < pairs; pair++) {
    // Two points with a straight way between them, which need not be the shortest.
    ZorFace* const face = faces[1 + static_cast<int>(random() % static_cast<unsigned>(faces.Size()))];
    const ZorSurParam start = face->GetInsideParam();
    const ZorMathPoint from = face->GetSurface()->EvalPoint(start);
    const ZorMathVector direction(std::sin(pair), std::cos(pair), std::sin(2 * pair));
    const ZorGeodesicPath path = walker.Walk(face, start, direction, size / 4);
    if (path.Pieces.empty()) continue;
    const ZorMathPoint to = path.End;
    double begin = Now();
    double length = 0;
    try {
      const std::unique_ptr<ZorTopGeodesicPtPt> line(
          CreateGeodesicLinePtPt(factory, &data, ZorCreateTopPointXYZ(factory, &data, from.X, from.Y, from.Z),
                                 ZorCreateTopPointXYZ(factory, &data, to.X, to.Y, to.Z), skin));
      line->Run();
      for (const ZorEdge* edge : line->GetResult()->GetCells<ZorEdge>()) length += edge->GetLength();
    } catch (const ZorXHContext& error) {
      std::printf("  %s\n", error.what());
      continue;
    }
    // Reached only when the operator succeeded, so the mean divided by found leaves out the time
    // of failed pairs.
    ours += Now() - begin;
    begin = Now();
    // The time covers the search alone; the mesh and the graph were built before the loop.
    const double onMesh = ways.FindLength(from, to);
    meshed += Now() - begin;
    found++;
    worst = std::max(worst, length / onMesh - 1);
    // Counts a geodesic only when it is over a thousandth longer than the mesh's way: 100.2
    // against 100 counts, 100.05 does not.
    longer += length > onMesh * 1.001;
  }
  std::printf(
      "%-20s %5d faces %7d triangles   %2d of %d found, %6.1f ms each; on the mesh %7.1f ms: %5.1f times   longer than the "
      "mesh's way: %d, at most %.2g\n",
      iName, faces.Size(), mesh.GetNumberOfTriangles(), found, pairs, ours / found, meshed / found, meshed / ours, longer, worst);

  // The shots go from a quarter of the diagonal to four times it. Dividing by the pieces crossed
  // shows whether the cost of a face stays the same on long ways.
  for (const int share : {1, 2, 4, 8, 16}) {
    std::size_t crossed = 0;
    const double begin = Now();
    for (int shot = 0; shot < 50; shot++) {
      ZorFace* const face = faces[1 + shot % faces.Size()];
      crossed += walker.Walk(face, face->GetInsideParam(), ZorMathVector(std::sin(shot), std::cos(shot), 0.3), size * share / 4)
                     .Pieces.size();
    }
    std::printf("    shots over %5.1f faces: %6.2f us for each face\n", static_cast<double>(crossed) / 50,
                (Now() - begin) * 1000 / static_cast<double>(crossed));
  }
  ZorCloseQelContainer(factory);
}

int main(int iCount, char** iArguments) {
  if (iCount < 2) {
    Measure("box", BRepPrimAPI_MakeBox(10, 20, 30).Shape());
    Measure("cylinder", BRepPrimAPI_MakeCylinder(10, 50).Shape());
  }
  return MeasureFiles(iCount, iArguments, Measure);
}
