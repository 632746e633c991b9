/*
 * Finds the lines on a meshed skin where colliding vertices meet free ones, and checks them
 * against circles and planes known beforehand. A body is tessellated into an Image, and a scalar
 * field says by its sign which points collide. Extractor divides the triangles that lie on both
 * sides until none is left to divide, then collects the frontiers, calling back for split
 * vertices, supports and nodes. The image is changed in place, so its area and borders can be
 * checked afterwards. Counters in Image and Extractor make a chosen allocation or split fail.
 */
#include "AutoBase/ZorAutoBaseFrontiersExtractor.h"
#include "RecognitionFixture.h"
#include "support/CapturedOutput.h"

namespace {

using Contexts = std::unique_ptr<ZorAutoBaseUVWContextSet>;

class Triangle : public ZorAutoBasePolyhedronTriangleAttribute {
 public:
  explicit Triangle(int iState) : ZorAutoBasePolyhedronTriangleAttribute(iState) {}
};

class Image : public ZorAutoBasePolyhedron {
 public:
  using ZorAutoBasePolyhedron::ZorAutoBasePolyhedron;
  // The contexts passed in already describe the new vertex, so the attributes of the two ends are
  // not consulted.
  ZorAutoBasePolyhedronVertexAttribute* CreateVertexAttribute(ZorAutoBasePolyhedronVertexAttribute*,
                                                              ZorAutoBasePolyhedronVertexAttribute*, bool,
                                                              Contexts iContexts) override {
    return new ZorAutoBasePolyhedronVertexAttribute(0, std::move(iContexts));
  }
  // A piece inherits the state of the triangle it comes from. When the allowance is used up this
  // returns null, which stands for a failed division: with 7, the eighth piece is the first to be
  // refused.
  ZorAutoBasePolyhedronTriangleAttribute* CreateTriangleAttribute(ZorAutoBasePolyhedronTriangleAttribute* iWhole) override {
    return PiecesLeft-- > 0 ? new Triangle(iWhole->GetState()) : nullptr;
  }
  double GetArea() const {
    double area = 0;
    for (const ZorPolyTriangle& triangle : GetMesh()->GetTriangles()) {
      // The slot of a removed triangle has 0 as its first vertex and must be skipped, here and in
      // the loops below.
      if (!triangle.Vertex[0]) continue;
      const ZorMathPoint& corner = GetMesh()->GetPoint(triangle.Vertex[0]);
      area +=
          ((GetMesh()->GetPoint(triangle.Vertex[1]) - corner) ^ (GetMesh()->GetPoint(triangle.Vertex[2]) - corner)).Norm() / 2;
    }
    return area;
  }
  // Counts the sides that have no neighbour. A side shared by two triangles that are properly
  // linked counts for neither, so a gap left by a division raises the number.
  int GetNumberOfBorders() const {
    int borders = 0;
    for (const ZorPolyTriangle& triangle : GetMesh()->GetTriangles())
      if (triangle.Vertex[0])
        for (const int neighbour : triangle.Neighbour) borders += neighbour == 0;
    return borders;
  }
  int PiecesLeft = 1 << 30;
};

struct Probe : ZorAutoBaseStructuringElement {
  explicit Probe(const ZorMathPoint& iPoint) : Point(iPoint) {}
  ZorMathPoint Point;
};

// Where it is negative, probes collide.
using Field = std::function<double(const ZorMathPoint&)>;
// A depth of exactly 0 is free, here as in the search for the crossing, so both agree on which
// side a point lies. The cast relies on every element being a Probe, as Extractor creates them.
class Obstacle : public ZorAutoBaseCollidablePolyhedron {
 public:
  Obstacle(ZorTopOracle* iOracle, Field iField) : ZorAutoBaseCollidablePolyhedron(iOracle), Depth(std::move(iField)) {}
  bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short) override {
    if (Depth(static_cast<Probe*>(iElement)->Point) >= 0) return false;
    ioCollisions.Append(new ZorAutoBaseCollision(nullptr, this));
    return true;
  }
  Field Depth;
};

class Extractor : public ZorAutoBaseFrontiersExtractor {
 public:
  Extractor(ZorTopOracle* iOracle, double iRadius, Image& iImage, Obstacle& iObstacle, ZorAutoBasePolyLineSupport* iSupport)
      : ZorAutoBaseFrontiersExtractor(iOracle, iRadius, 0.01, 10), _Image(iImage), _Obstacle(iObstacle), _Support(iSupport) {}
  // Refines in at most 20 rounds, since dividing triangles can produce new ones to divide. Zero
  // means that nothing was left to do, and a negative result is passed on without collecting any
  // frontier.
  HRESULT Run(ZorAutoBaseProgressBar*, ZorAutoBaseFrontiers& ioFrontiers) override {
    int made = 1;
    for (int i = 0; i < 20 && made > 0; i++) made = RefineLargeMixedTriangles(_Image, _Obstacle, false, false);
    return made < 0 ? made : CollectFrontiers(_Image, _Obstacle, ioFrontiers);
  }
  HRESULT CreateStructuringElements(int iVertex, VertexAttribute*, ZorListPtrZorAutoBaseStructuringElement& ioElements,
                                    bool) override {
    ioElements.Append(new Probe(_Image.GetMesh()->GetPoint(iVertex)));
    return S_OK;
  }
  // Puts a vertex on the side between two others: in the middle, or where the field changes sign
  // if the ends are known to differ. Returns 0 when the allowance is used up. It starts at -1,
  // which counts down without meeting 0 and so sets no limit in practice.
  int CreateSplitVertex(ZorAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iIsOnBorder,
                        bool iOnlyDiffering) override {
    if (SplitsLeft-- == 0) return 0;
    double low = 0, high = 1;
    const ZorMathPoint from = _Image.GetMesh()->GetPoint(iFirst), to = _Image.GetMesh()->GetPoint(iSecond);
    const bool isColliding = _Obstacle.Depth(from) < 0;
    // Halves the interval about 40 times. The point at low is always on the same side as the first
    // end and the one at high on the other, so the crossing stays between them.
    while (iOnlyDiffering && high - low > 1e-12) {
      const double middle = (low + high) / 2;
      ((_Obstacle.Depth(from + middle * (to - from)) < 0) == isColliding ? low : high) = middle;
    }
    // The weights are shares of the ends: a crossing a quarter of the way along gives 0.75 to the
    // first and 0.25 to the second.
    return ioPolyhedron.AddWeightedVertex(iFirst, 1 - (low + high) / 2, iSecond, (low + high) / 2, iIsOnBorder, true);
  }
  ZorAutoBasePolyLineSupport* GetFrontierSupport(VertexAttribute*, VertexAttribute*, VertexAttribute*) override {
    return _Support;
  }
  std::unique_ptr<ZorAutoBaseFrontierNode> CreateFrontierNode(ZorAutoBasePolyLineSupport*, VertexAttribute*, VertexAttribute*,
                                                              VertexAttribute* iMiddle) override {
    ZorMathPoint point;
    ZorMathVector normal;
    const ZorAutoBaseUVContext& place = iMiddle->GetUVWContexts()->GetUVContexts()[0];
    // Point and normal come from the surface and not from the flat triangles, so a node lies on
    // the true skin even where the mesh cuts across a curve.
    if (place.EvalPoint(point) != S_OK || place.GetNormal(normal) != S_OK) return nullptr;
    auto node = std::make_unique<PlainNode>(point, normal);
    // The contexts move from the vertex to the node. This must come last, because the place used
    // above belongs to them.
    node->SetUVWContexts(iMiddle->TakeUVWContexts());
    return node;
  }
  int SplitsLeft = -1;

 private:
  Image& _Image;
  Obstacle& _Obstacle;
  ZorAutoBasePolyLineSupport* _Support;
};

class Frontiers : public Recognition {
 protected:
  // Of all faces of the body, triangles no longer than the step.
  std::unique_ptr<Image> MakeImage(ZorBody* iBody, float iStep) {
    // The polygon serves only as a source: its points and triangles are copied into a new mesh,
    // and the polygon is given up at the end.
    const ZorTemporary<ZorCldPolygon> polygon(Factory->CreateCldPolygon(nullptr));
    EXPECT_EQ(TesselateInCl(iBody, ZorTessSettings(0.01f, iStep, 0.3f), polygon.get(), 0, 1, 0), 0);
    const ZorIPolyMesh& source = *polygon->GetMesh();
    const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
    auto image = std::make_unique<Image>(&Oracle, true, mesh, 0.01);
    // Maps the vertex numbers of the source to those of the new mesh. Numbers begin at 1 and may
    // have gaps, hence the extra entry and the test for existing vertices.
    std::vector<int> numbers(static_cast<std::size_t>(source.GetLargestVertex()) + 1);
    for (int vertex = 1; vertex <= source.GetLargestVertex(); vertex++) {
      if (!source.IsVertex(vertex)) continue;
      const int number = numbers[static_cast<std::size_t>(vertex)] = mesh->AddVertex(source.GetPoint(vertex));
      // Each vertex keeps its places on faces and edges as the tessellation knew them, from which
      // nodes on the skin are evaluated later.
      image->SetVertexAttribute(
          number, new ZorAutoBasePolyhedronVertexAttribute(0, ZorAutoBaseUVWContextSet::NewFromTessVertex(
                                                                  &Oracle, polygon->GetVertexInfo(vertex), iBody->GetDomain(1))));
    }
    for (const ZorPolyTriangle& triangle : source.GetTriangles()) {
      if (!triangle.Vertex[0]) continue;
      const auto at = [&](int corner) { return numbers[static_cast<std::size_t>(triangle.Vertex[corner])]; };
      image->SetTriangleAttribute(mesh->AddTriangle(at(0), at(1), at(2)), new Triangle(1));
    }
    return image;
  }
  ZorAutoBaseFrontiers Extract(Image& ioImage, double iRadius, const Field& iField,
                               ZorAutoBasePolyLineSupport* iSupport = nullptr) {
    Obstacle obstacle(&Oracle, iField);
    ZorAutoBaseFrontiers frontiers;
    EXPECT_EQ(Extractor(&Oracle, iRadius, ioImage, obstacle, iSupport).Run(nullptr, frontiers), S_OK);
    return frontiers;
  }
  // The support at the top of a box of 100 x 100 x 10, as a body of its own.
  ZorBody* MakeSquare() {
    // The operation is kept in the fixture because the support and body found in it are used after
    // this returns.
    _Box = Treat(MakeBox({0, 0, 0}, {100, 100, 10}));
    for (int i = 1; i <= 6; i++) {
      Top = _Box->GetPolyLineSupport(i);
      ZorBody* const body = Top->GetBody(&Context);
      // The sides and the bottom reach down to 0, so only the top at height 10 passes.
      if (body->GetBoundingBox().GetLow().Z > 9) return body;
    }
    return nullptr;
  }
  // Twice the signed area that the nodes go round, seen from above.
  static double AreaInside(const ZorAutoBaseFrontier& iFrontier) {
    // Adds up the cross products of successive nodes. A unit square gives 1 counterclockwise and
    // -1 clockwise. The modulo joins the last node to the first, so an open frontier is closed by
    // a straight line.
    double area = 0;
    for (std::size_t i = 0; i < iFrontier.Nodes.size(); i++) {
      const ZorMathPoint &from = iFrontier.Nodes[i]->GetPosition(),
                         &to = iFrontier.Nodes[(i + 1) % iFrontier.Nodes.size()]->GetPosition();
      area += (from.X * to.Y - from.Y * to.X) / 2;
    }
    return area;
  }
  // Negative inside the ball. Centre and radius are captured by copy, so the field may outlive the
  // arguments.
  static Field BallAt(const ZorMathPoint& iCentre, double iRadius) {
    return [=](const ZorMathPoint& point) { return point.DistanceTo(iCentre) - iRadius; };
  }

  std::unique_ptr<ZorAutoBaseAtomicOperation> _Box;
  ZorAutoBasePolyLineSupport* Top = nullptr;
};

TEST_F(Frontiers, GoRoundAnIsland) {
  const auto image = MakeImage(MakeSquare(), 20);
  const ZorAutoBaseFrontiers frontiers = Extract(*image, 3, BallAt({45, 50, 10}, 30), Top);
  ASSERT_EQ(frontiers.size(), 1u);
  EXPECT_TRUE(frontiers[0].IsClosed);
  EXPECT_EQ(frontiers[0].Support, Top);
  for (const auto& node : frontiers[0].Nodes) {
    EXPECT_NEAR(node->GetPosition().DistanceTo({45, 50, 10}), 30, 1e-6);
    EXPECT_NEAR(std::abs(node->GetNormal().Z), 1, 1e-12);
  }
  // The nodes lie on the circle but the lines between them are chords, so the area falls a little
  // short of 900 pi.
  EXPECT_NEAR(std::abs(AreaInside(frontiers[0])), ZorPI * 900, 10);
  EXPECT_NEAR(image->GetArea(), 1e4, 1e-6) << "no piece is lost";
}

// Two half circles at the border, an island, and one free island in what collides: the colliding side stays on one hand.
TEST_F(Frontiers, EndAtTheBorderOfTheShell) {
  const auto image = MakeImage(MakeSquare(), 20);
  const ZorMathPoint left(0, 30, 10), right(100, 30, 10), middle(50, 70, 10);
  const ZorAutoBaseFrontiers frontiers = Extract(*image, 3, [&](const ZorMathPoint& point) {
    // Negative where the distance from the middle is between 10 and 20, which makes a colliding
    // ring with a free island inside.
    const double ring = std::abs(point.DistanceTo(middle) - 15) - 5;
    return std::min({point.DistanceTo(left) - 20, point.DistanceTo(right) - 20, ring});
  });
  ASSERT_EQ(frontiers.size(), 4u);
  double hand = 0;
  for (const ZorAutoBaseFrontier& frontier : frontiers) {
    const ZorMathPoint &first = frontier.Nodes.front()->GetPosition(), &last = frontier.Nodes.back()->GetPosition();
    const double area = AreaInside(frontier);
    const bool isHole = std::abs(first.DistanceTo(middle) - 10) < 1e-3;
    const double radius = isHole ? 10 : 20;
    // A half circle ends on the border, and the straight line that closes it runs along that
    // border, leaving half the area of the circle.
    EXPECT_NEAR(std::abs(area), ZorPI * radius * radius * (frontier.IsClosed ? 1 : 0.5), 8);
    for (const ZorMathPoint& end : {first, last}) EXPECT_TRUE(frontier.IsClosed || std::abs(std::abs(end.X - 50) - 50) < 1e-6);
    // The first frontier fixes the direction for the rest. Around the inner circle the colliding
    // side lies outside, so its signed area is turned round before the comparison.
    if (hand == 0) hand = isHole ? -area : area;
    EXPECT_GT(hand * (isHole ? -area : area), 0);
  }
}

// Over the edges between the faces of one support.
TEST_F(Frontiers, PassFromFaceToFace) {
  ZorBody* const cylinder = ZorCreateBodyFromShape(Factory.get(), MakeCylinder({0, 0, 0}, 10, 30));
  const auto operation = Treat(cylinder);
  ZorBody* skin = nullptr;
  // Of the supports of the cylinder, the one with several faces is its round side, where a
  // frontier has to pass over edges.
  for (int i = 1; i <= operation->GetNumberOfPolyLineSupports(); i++)
    if (operation->GetPolyLineSupport(i)->GetFaces().Size() > 1) skin = operation->GetPolyLineSupport(i)->GetBody(&Context);
  ASSERT_NE(skin, nullptr);
  const auto image = MakeImage(skin, 15);
  // A slanting plane, between heights 10 and 14 on this radius, that stays clear of both ends.
  // Seen from above its section is still the circle of radius 10.
  const ZorAutoBaseFrontiers frontiers = Extract(*image, 2, [](const ZorMathPoint& point) { return point.Z - 12 - point.X / 5; });
  ASSERT_EQ(frontiers.size(), 1u);
  EXPECT_TRUE(frontiers[0].IsClosed);
  int onEdges = 0;
  for (const auto& node : frontiers[0].Nodes) {
    const ZorMathPoint& at = node->GetPosition();
    EXPECT_NEAR(std::hypot(at.X, at.Y), 10, 1e-6);
    EXPECT_NEAR(at.Z, 12 + at.X / 5, 0.02) << "the crossing is sought on the mesh, and put on the surface";
    // A node on an edge carries a context for that edge besides those of the faces. The closed
    // line crosses two such edges.
    onEdges += !node->GetUVWContexts()->GetWContexts().empty();
  }
  EXPECT_EQ(onEdges, 2);
  EXPECT_NEAR(std::abs(AreaInside(frontiers[0])), ZorPI * 100, 2);
}

TEST_F(Frontiers, TellFailures) {
  const auto image = MakeImage(MakeSquare(), 20);
  Obstacle obstacle(&Oracle, BallAt({45, 50, 10}, 30));
  Extractor extractor(&Oracle, 3, *image, obstacle, nullptr);
  ZorAutoBaseFrontiers frontiers;
  const double area = image->GetArea();

  // Seven pieces are not enough to finish, so a division is interrupted. The whole triangle has to
  // remain, which the unchanged area shows.
  image->PiecesLeft = 7;
  EXPECT_LT(extractor.Run(nullptr, frontiers), 0);
  EXPECT_NEAR(image->GetArea(), area, 1e-9) << "a triangle that can't be divided stays";
  image->PiecesLeft = 1 << 30;
  // The second run goes on with the partly refined image, so the allowance for pieces is restored
  // first and only the sixth new vertex fails.
  extractor.SplitsLeft = 5;
  EXPECT_LT(extractor.Run(nullptr, frontiers), 0);
  EXPECT_TRUE(frontiers.empty());
}

TEST_F(Frontiers, ImagesAreDividedWithoutGaps) {
  // Each split names the two ends of a side and the vertex that lies on it, with 4, 5 and 6 in the
  // middles of the sides. The rows cover one, two and three divided sides, named in both
  // directions.
  for (const std::vector<ZorAutoBaseGraph::Split>& splits :
       std::vector<std::vector<ZorAutoBaseGraph::Split>>{{{1, 2, 4}},
                                                         {{3, 2, 5}},
                                                         {{2, 3, 5}, {2, 1, 4}},
                                                         {{3, 1, 6}, {1, 2, 4}},
                                                         {{3, 1, 6}, {2, 3, 5}},
                                                         {{1, 3, 6}, {2, 3, 5}, {1, 2, 4}}}) {
    const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
    for (const ZorMathPoint& point : {ZorMathPoint(0, 0, 0), ZorMathPoint(4, 0, 0), ZorMathPoint(0, 4, 0), ZorMathPoint(2, 0, 0),
                                      ZorMathPoint(2, 2, 0), ZorMathPoint(0, 2, 0)})
      mesh->AddVertex(point);
    Image image(&Oracle, true, mesh, 0.01);
    image.SetTriangleAttribute(mesh->AddTriangle(1, 2, 3), new Triangle(1));
    ZorAutoBaseGraph graph;
    graph.AddNode(1);
    for (const auto& split : splits) graph.AddEdge(1, ZorAutoBaseGraph::MeshBorder, split);
    EXPECT_EQ(image.SplitTriangles(graph), static_cast<int>(splits.size()) + 1);
    EXPECT_EQ(mesh->GetNumberOfTriangles(), static_cast<int>(splits.size()) + 1);
    // Each split adds one outer side to the original three. With one split, two triangles have six
    // sides, of which the shared pair is linked, leaving four.
    EXPECT_EQ(image.GetNumberOfBorders(), static_cast<int>(splits.size()) + 3);
    EXPECT_NEAR(image.GetArea(), 8, 1e-12);
    for (const ZorPolyTriangle& triangle : mesh->GetTriangles())
      if (triangle.Vertex[0]) {
        const ZorMathPoint& corner = mesh->GetPoint(triangle.Vertex[0]);
        // All pieces must turn counterclockwise like the original triangle, or their normals would
        // point the other way.
        EXPECT_GT(((mesh->GetPoint(triangle.Vertex[1]) - corner) ^ (mesh->GetPoint(triangle.Vertex[2]) - corner)).Z, 0);
      }
  }
}

TEST_F(Frontiers, VerticesKeepTheLongerListOfCollisions) {
  ZorAutoBasePolyhedronVertexAttribute vertex(0, nullptr);
  const auto make = [](int count) {
    ZorListPtrZorAutoBaseCollision collisions;
    while (count-- > 0) collisions.Append(new ZorAutoBaseCollision(nullptr, nullptr));
    return collisions;
  };
  const ZorListPtrZorAutoBaseCollision three = make(3), four = make(4);
  vertex.SetCollisions(three);
  vertex.SetCollisions(make(2));
  // The shorter list of two is ignored, so the first entry is still the same object. The list of
  // four replaces the three.
  EXPECT_EQ(vertex.GetCollisions()[1], three[1]);
  vertex.SetCollisions(four);
  EXPECT_EQ(vertex.GetCollisions()[4], four[4]);
}

TEST_F(Frontiers, AreShownAsLines) {
  ZorListPtr<ZorCurve> lines;
  const CapturedOutput output;
  MakeFrontier({{0, 0, 0}, {1, 0, 0}, {1, 0, 0}, {1, 1, 0}}, true).Show(Factory.get(), lines);
  // The two equal points make a side without length, which gives no line. The three others include
  // the one that leads back to the start.
  EXPECT_EQ(lines.Size(), 3);
  EXPECT_EQ(output.Get(), "");
  MakeFrontier({{0, 0, 0}, {1, 0, 0}}, false).Show(Factory.get(), lines);
  // Lines are added to those already in the list. Two nodes of an open frontier give one, since
  // nothing leads back, and only the open one is announced in the output.
  EXPECT_EQ(lines.Size(), 4);
  EXPECT_EQ(output.Get(), "  * open frontier\n");
}

}  // namespace
