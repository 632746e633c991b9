/*
 * Flattens triangulated skins with ZorParamOperator and compares the flat vertices with closed
 * forms, imposed places or the orientation of the triangles. FlatSkin turns a shape into a body,
 * the body into arrays and the arrays into an operator, and its helpers read places by the vertex
 * numbers of those arrays. Places and distortions are asked for after Run has returned 0. Some
 * tests skip FlatSkin and pass raw arrays, to reach meshes that no body is needed for.
 */
#include "flatten/ZorParamOperator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

#include "engine/ZorEngineBridge.h"
#include "support/Models.h"
#include "support/Skins.h"
#include "support/Solids.h"

namespace {

struct FlatSkin {
  explicit FlatSkin(const TopoDS_Shape& iSkin)
      : Factory(MakeFactory()), Arrays(ZorCreateBodyFromShape(Factory.get(), iSkin)), Operator(Arrays.MakeOperator()) {}
  // A vertex without a place fails the test here but doesn't stop it. On an operator that hasn't
  // run, the lookup returns false.
  ZorMathPoint2D GetPlace(int iVertex) const {
    ZorMathPoint2D place;
    EXPECT_TRUE(Operator->GetUVforVertex(iVertex, place.X, place.Y));
    return place;
  }
  ZorMathPoint GetPoint(int iVertex) const {
    // Vertices count from 0 and take three numbers each, so vertex 2 starts at Positions[6].
    const double* const at = &Arrays.Positions[static_cast<std::size_t>(3 * iVertex)];
    return {at[0], at[1], at[2]};
  }
  // Twice the area of a triangle, negative when it is turned over.
  double GetCross(int iTriangle) const {
    const int* const corners = &Arrays.Triangles[static_cast<std::size_t>(3 * iTriangle)];
    const ZorMathPoint2D origin = GetPlace(corners[0]);
    return (GetPlace(corners[1]) - origin) ^ (GetPlace(corners[2]) - origin);
  }
  int CountFlips() const {
    int flips = 0;
    // A triangle flattened to a line has a cross product of 0 and counts as a flip too, as does
    // one whose places aren't numbers.
    for (int triangle = 0; triangle < Arrays.GetTriangleCount(); triangle++) flips += GetCross(triangle) > 0 ? 0 : 1;
    return flips;
  }
  // Members are built in this order: the body needs the factory, the operator needs the arrays.
  // Destruction runs the other way round, so the operator goes first.
  TestFactory Factory;
  SkinArrays Arrays;
  std::unique_ptr<ZorParamOperator> Operator;
};

// A surface with a known unrolling. Where Unroll puts the sheet in the plane doesn't matter, since
// its results are used for distances between two points.
struct Developable {
  const char* Name;
  std::function<TopoDS_Shape()> Make;
  std::function<ZorMathPoint2D(const ZorMathPoint&)> Unroll;
};
double GetTurn(const ZorMathPoint& iPoint) {  // about the z axis, from 0
  const double angle = std::atan2(iPoint.Y, iPoint.X);
  // atan2 gives negative angles for the second half turn, so -pi / 2 becomes 3 * pi / 2. The small
  // tolerance keeps a border point with y = -1e-12 at about 0; a whole turn added there would put
  // it 628 away on a cylinder of radius 100.
  return angle < -1e-9 ? angle + 2 * M_PI : angle;
}
const Developable developables[] = {
    {"half cylinder", [] { return MakeHalfCylinder(100, 300); },
     [](const ZorMathPoint& point) { return ZorMathPoint2D(100 * GetTurn(point), point.Z); }},
    {"torn cone", [] { return MakeTornCone(M_PI / 6, 100, 200); },
     [](const ZorMathPoint& point) {  // half a ring: the angle shrinks by the sine of 30 degrees
       // With a half angle of 30 degrees the slant is twice the radius and the angle half the
       // turn. A point at radius 100 after half a turn has slant 200 and angle pi / 2, and lands
       // on (0, 200).
       const double slant = std::hypot(point.X, point.Y) / std::sin(M_PI / 6), angle = GetTurn(point) * std::sin(M_PI / 6);
       return ZorMathPoint2D(slant * std::cos(angle), slant * std::sin(angle));
     }},
};

}  // namespace

// Distances between flat vertices are those of the closed form.
TEST(ParamOperator, UnrollsWhatCanBeUnrolled) {
  for (const Developable& skin : developables) {
    SCOPED_TRACE(skin.Name);
    FlatSkin flat(skin.Make());
    ASSERT_EQ(flat.Operator->Run(), 0);
    EXPECT_EQ(flat.CountFlips(), 0);
    double worst = 0;
    for (int i = 0; i < flat.Arrays.GetVertexCount(); i++)
      for (const int j : {0, flat.Arrays.GetVertexCount() / 2, flat.Arrays.GetVertexCount() - 1}) {
        // The operator is free to shift and turn its result, so distances are compared instead of
        // places. Three fixed partners for each vertex keep the work linear in the number of
        // vertices. A mirrored sheet would pass here, but CountFlips has ruled it out.
        const double exact = skin.Unroll(flat.GetPoint(i)).DistanceTo(skin.Unroll(flat.GetPoint(j)));
        worst = std::max(worst, std::abs(flat.GetPlace(i).DistanceTo(flat.GetPlace(j)) - exact));
      }
    EXPECT_LT(worst, 2e-3);
    double smallest = 0, largest = 0, mean = 0;
    ASSERT_TRUE(flat.Operator->ComputeDistortion(0, smallest, largest, mean));
    EXPECT_NEAR(smallest, 1, 1e-4);
    EXPECT_NEAR(largest, 1, 1e-4);
    EXPECT_NEAR(mean, 1, 1e-4);
  }
}

// The straight border of a half cylinder is put elsewhere; the rest follows, and stays the same rectangle.
TEST(ParamOperator, PutsImposedVerticesExactly) {
  FlatSkin flat(MakeHalfCylinder(100, 300));
  ZorRawCollint vertices;
  ZorRawColldouble places;
  for (int vertex = 0; vertex < flat.Arrays.GetVertexCount(); vertex++) {
    const ZorMathPoint point = flat.GetPoint(vertex);
    if (point.X < 0 || std::abs(point.Y) > 1e-6) continue;
    vertices.Append(vertex);
    // The direction (0.6, 0.8) has length 1, so the border keeps its length: z = 300 goes to
    // (1180, 740), which is 300 from (1000, 500). X and Y are appended in turn, and the lists
    // count from 1, hence places[2 * i - 1] and places[2 * i] below.
    for (const double coordinate : {1000 + 0.6 * point.Z, 500 + 0.8 * point.Z}) places.Append(coordinate);
  }
  ASSERT_GT(vertices.Size(), 5);
  ASSERT_EQ(flat.Operator->SetConstrainedUV(&vertices, &places), 0);
  ASSERT_EQ(flat.Operator->Run(), 0);
  for (int i = 1; i <= vertices.Size(); i++) {
    EXPECT_EQ(flat.GetPlace(vertices[i]).X, places[2 * i - 1]);
    EXPECT_EQ(flat.GetPlace(vertices[i]).Y, places[2 * i]);
  }
  for (int vertex = 0; vertex < flat.Arrays.GetVertexCount(); vertex++) {
    const ZorMathPoint point = flat.GetPoint(vertex);
    const ZorMathVector2D offset = flat.GetPlace(vertex) - ZorMathPoint2D(1000, 500);
    EXPECT_NEAR(0.6 * offset.X + 0.8 * offset.Y, point.Z, 2e-3);
    // The part of the offset across the border is the arc length from it. Its sign is dropped, as
    // the sheet may lie on either side of the line.
    EXPECT_NEAR(std::abs(0.8 * offset.X - 0.6 * offset.Y), 100 * GetTurn(point), 2e-3);
  }
  // Both straight borders on one line, which would fold the sheet.
  for (int vertex = 0; vertex < flat.Arrays.GetVertexCount(); vertex++) {
    const ZorMathPoint point = flat.GetPoint(vertex);
    if (point.X > 0 || std::abs(point.Y) > 1e-6) continue;
    vertices.Append(vertex);
    for (const double coordinate : {1000 + 0.6 * point.Z, 500 + 0.8 * point.Z}) places.Append(coordinate);
  }
  // The lists still hold the first border, so both borders are imposed together, on the same
  // places for the same z.
  ASSERT_EQ(flat.Operator->SetConstrainedUV(&vertices, &places), 0);
  EXPECT_NE(flat.Operator->Run(), 0);
  double figures[3];
  EXPECT_FALSE(flat.Operator->DistributeDistortion(1, figures[0], figures[1], figures[2]));
}

// The same factor, wherever it is asked for: a stretched dome changes lengths, and scaling it shares that out.
TEST(ParamOperator, TellsTheDistortion) {
  // The dome rises to 160 / 16 = 10 in the middle of a square of 100. It curves both ways, so no
  // flat sheet keeps all its lengths, and factors on both sides of 1 must appear.
  FlatSkin flat(MakeSheet([](double u, double v) { return gp_Pnt(100 * u, 100 * v, 160 * u * (1 - u) * v * (1 - v)); }));
  ASSERT_EQ(flat.Operator->Run(), 0);
  EXPECT_EQ(flat.CountFlips(), 0);
  double smallest = 0, largest = 0, mean = 0;
  ASSERT_TRUE(flat.Operator->ComputeDistortion(0, smallest, largest, mean));
  EXPECT_LT(smallest, 0.995);
  EXPECT_GT(largest, 1.005);
  for (const int vertex : {0, flat.Arrays.GetVertexCount() / 2}) {
    const ZorMathPoint2D place = flat.GetPlace(vertex);
    double there = 0, here = 0;
    ZorMathPoint back;
    ASSERT_TRUE(flat.Operator->GetDistortionforVertex(vertex, there));
    ASSERT_TRUE(flat.Operator->GetDistortionforUV(place.X, place.Y, here));
    EXPECT_NEAR(here, there, 1e-6);
    EXPECT_GE(there, smallest);
    EXPECT_LE(there, largest);
    ASSERT_TRUE(flat.Operator->GetXYZforUV(place.X, place.Y, back.X, back.Y, back.Z));
    EXPECT_LT(back.DistanceTo(flat.GetPoint(vertex)), 1e-6);
  }
  double shared = 0;
  ASSERT_TRUE(flat.Operator->DistributeDistortion(1, smallest, largest, shared));
  EXPECT_LE(shared, mean);
  // A share of 0 brings back the mean from before, although a share of 1 was asked for just above:
  // the calls start from the same flattening and don't add up.
  ASSERT_TRUE(flat.Operator->DistributeDistortion(0, smallest, largest, shared));
  EXPECT_DOUBLE_EQ(shared, mean);
}

TEST(ParamOperator, RefusesWhatCantLieFlat) {
  const TestFactory factory = MakeFactory();
  const SkinArrays ball(ZorCreateBodyFromShape(factory.get(), MakeSphere(gp_Pnt(), 10)));
  EXPECT_NE(ball.MakeOperator()->Run(), 0);
  double u = 0, v = 0;
  EXPECT_FALSE(ball.MakeOperator()->GetUVforVertex(0, u, v));

  const double points[] = {0, 0, 0, 1, 0, 0, 0, 1, 0, 5, 5, 5, 6, 5, 5, 5, 6, 5};
  // In turn: two triangles without a common vertex, one triangle given twice, and an index of 6
  // where six vertices end at 5. The last call takes just the first triangle of the first list and
  // succeeds, so raw arrays as such are accepted.
  const int apart[] = {0, 1, 2, 3, 4, 5}, twice[] = {0, 1, 2, 0, 1, 2}, beyond[] = {0, 1, 6};
  EXPECT_NE(ZorParamOperator(apart, nullptr, points, 2, 6, -1).Run(), 0);
  EXPECT_NE(ZorParamOperator(twice, nullptr, points, 2, 3, -1).Run(), 0);
  EXPECT_NE(ZorParamOperator(beyond, nullptr, points, 1, 6, -1).Run(), 0);
  EXPECT_EQ(ZorParamOperator(apart, nullptr, points, 1, 3, -1).Run(), 0);
}

// Flat already, and with teeth that hang together at one end alone: it keeps its shape.
TEST(ParamOperator, KeepsAFlatComb) {
  constexpr int width = 42, height = 30;
  std::vector<double> positions;
  std::vector<int> triangles, vertices(static_cast<std::size_t>((width + 1) * (height + 1)), -1);
  const auto at = [&](int i, int j) {
    int& vertex = vertices[static_cast<std::size_t>(i * (height + 1) + j)];
    // A grid point becomes a vertex when a triangle first asks for it. The points of the last
    // column above j = 1 belong to no tooth and keep -1, so the operator gets no loose vertices.
    if (vertex < 0) {
      vertex = static_cast<int>(positions.size() / 3);
      positions.insert(positions.end(), {static_cast<double>(i), static_cast<double>(j), 0});
    }
    return vertex;
  };
  for (int i = 0; i < width; i++)
    for (int j = 0; j < height; j++)
      if (j == 0 || i % 2 == 0)
        for (const int vertex : {at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j), at(i + 1, j + 1), at(i, j + 1)})
          triangles.push_back(vertex);
  ZorParamOperator flattening(triangles.data(), nullptr, positions.data(), static_cast<int>(triangles.size() / 3),
                              static_cast<int>(positions.size() / 3), -1);
  ASSERT_EQ(flattening.Run(), 0);
  double smallest = 0, largest = 0, mean = 0;
  ASSERT_TRUE(flattening.ComputeDistortion(0, smallest, largest, mean));
  EXPECT_NEAR(smallest, 1, 1e-6);
  EXPECT_NEAR(largest, 1, 1e-6);
}

// Smooth skins of machined parts: no triangle is turned over.
TEST(ParamOperator, FlattensFreeFormSkins) {
  int tested = 0;
  for (const PartModel& part : PartModels()) {
    const TopoDS_Shape solid = ReadPart(part.Name);
    const TopoDS_Shape skin = solid.IsNull() ? TopoDS_Shape() : CutSmoothSkin(solid, 20);
    if (skin.IsNull()) continue;
    SCOPED_TRACE(part.Name);
    FlatSkin flat(skin);
    if (flat.Operator->Run() != 0) {
      ADD_FAILURE() << "not flattened";
      continue;
    }
    EXPECT_EQ(flat.CountFlips(), 0);
    tested++;
  }
  // Parts that can't be read or give no skin are passed over, so without this a run that tested
  // nothing would look like a success.
  if (tested == 0) GTEST_SKIP() << "no parts";
}
