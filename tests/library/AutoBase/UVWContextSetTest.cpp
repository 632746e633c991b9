/*
 * Checks sets that describe one place by its parameters on faces and edges and, at a corner, by
 * its vertex. FindAll meshes a body and makes a set for each mesh vertex, and FindMean makes a
 * weighted mean of two sets. The tests evaluate the places of a set back into points and compare
 * them with the mesh or with exact geometry. Sets and Points run in parallel, so an index found in
 * one is used in the other.
 */
#include "AutoBase/ZorAutoBaseUVWContextSet.h"

#include <BRepAlgoAPI_Common.hxx>

#include "RecognitionFixture.h"
#include "mesh/ZorCldPolygon.h"

namespace {

using Set = ZorAutoBaseUVWContextSet;
using Sets = std::vector<std::unique_ptr<Set>>;

class Places : public Recognition {
 protected:
  // Of all vertices of a mesh of the body.
  Sets FindAll(const TopoDS_Shape& iShape) {
    // Points is appended to and not cleared, so a test that calls this again must empty it first
    // or the indices no longer match.
    Body = ZorCreateBodyFromShape(Factory.get(), iShape);
    const ZorTemporary<ZorCldPolygon> polygon(Factory->CreateCldPolygon(nullptr));
    EXPECT_EQ(TesselateInCl(Body, ZorTessSettings(0.1f, 4, 0.3f), polygon.get(), 0, 1, 0), 0);
    const ZorShell* const shell = ZorTopTools::GetShell(Body, Body->GetCells(2)[1]);
    Sets sets;
    // Vertex numbers can have gaps, hence the test before each use.
    for (int vertex = 1; vertex <= polygon->GetMesh()->GetLargestVertex(); vertex++)
      if (polygon->GetMesh()->IsVertex(vertex)) {
        sets.push_back(Set::NewFromTessVertex(&Oracle, polygon->GetVertexInfo(vertex), shell));
        Points.push_back(polygon->GetMesh()->GetPoint(vertex));
      }
    return sets;
  }
  // The weights add up to 1, with iWeight on the first set. The result is null where no mean is
  // found, which callers have to check.
  std::unique_ptr<Set> FindMean(const Set& iFirst, double iWeight, const Set& iSecond, const ZorFace* iFace = nullptr) {
    constexpr double sag = 0.2;
    return Set::NewEdgeBarycenter(iFirst, iWeight, iSecond, 1 - iWeight, &Oracle, &sag, iFace);
  }
  static ZorMathPoint PointOf(const Set& iSet, std::size_t iContext = 0) {
    ZorMathPoint point;
    EXPECT_EQ(iSet.GetUVContexts()[iContext].EvalPoint(point), S_OK);
    return point;
  }

  ZorBody* Body = nullptr;
  // The mesh point at index i belongs to the set at index i that FindAll returned.
  std::vector<ZorMathPoint> Points;
};

TEST_F(Places, KnowFacesEdgesAndVertex) {
  const ZorMathPoint low(0, 0, 0), high(30, 20, 10);
  const Sets sets = FindAll(MakeBox({0, 0, 0}, {30, 20, 10}));
  int corners = 0;
  for (std::size_t i = 0; i < sets.size(); i++) {
    const ZorMathPoint& point = Points[i];
    // Counts the coordinates that lie on the border of the box: one inside a face, two on an edge,
    // three at a corner. The point (30, 20, 5) gives 2.
    std::size_t sides = 0;
    for (const auto& [value, least, most] :
         {std::array{point.X, low.X, high.X}, std::array{point.Y, low.Y, high.Y}, std::array{point.Z, low.Z, high.Z}})
      sides += std::min(std::abs(value - least), std::abs(value - most)) < 1e-6;
    const Set& set = *sets[i];
    // A place has parameters on as many faces as meet there.
    ASSERT_EQ(set.GetUVContexts().size(), sides);
    // Three edges meet at a corner; otherwise an edge point has 2 - 1 = 1 and a point inside a
    // face 1 - 1 = 0.
    ASSERT_EQ(set.GetWContexts().size(), sides == 3 ? 3 : sides - 1);
    EXPECT_EQ(set.GetVertex() != nullptr, sides == 3);
    EXPECT_TRUE(!set.GetVertex() || set.GetVertex()->GetMathPoint().DistanceTo(point) < 1e-6);
    corners += sides == 3;
    for (const ZorAutoBaseUVContext& place : set.GetUVContexts()) {
      ZorMathPoint at;
      ZorMathVector normal, computed;
      ASSERT_EQ(place.EvalPoint(at), S_OK);
      EXPECT_LT(at.DistanceTo(point), 1e-6);
      ASSERT_EQ(place.GetNormal(normal), S_OK);
      // The vector to the centre of the box points inwards, so a positive product means that the
      // normal does too.
      EXPECT_GT(normal * (ZorMathPoint(15, 10, 5) - point), 0) << "into the matter";
      // A place built from parameters, face and orientation alone has to arrive at the same normal
      // as one that came from the mesh.
      ASSERT_EQ(ZorAutoBaseUVContext(place.GetU(), place.GetV(), place.GetFace(), place.GetOrientation()).GetNormal(computed),
                S_OK);
      EXPECT_LT((normal - computed).Norm(), 1e-9);
    }
    for (const ZorAutoBaseWContext& place : set.GetWContexts()) {
      ZorMathPoint at;
      ASSERT_EQ(place.EvalPoint(at), S_OK);
      EXPECT_LT(at.DistanceTo(point), 1e-6);
    }
  }
  // A corner is one mesh vertex, not one for each of the three faces that meet there.
  EXPECT_EQ(corners, 8);
}

// Between all pairs of near points that share an edge or a face, the mean lies there too.
TEST_F(Places, HaveAMean) {
  const Sets sets = FindAll(MakeCylinder({0, 0, 0}, 10, 8));
  int onEdges = 0, onFaces = 0;
  for (std::size_t i = 0; i < sets.size(); i++)
    for (std::size_t j = 0; j < i; j++) {
      // Distant pairs are left out because the bound on the deviation below holds for chords up to
      // 4.
      if (Points[i].DistanceTo(Points[j]) > 4) continue;
      const std::unique_ptr<Set> mean = FindMean(*sets[i], 0.25, *sets[j]);
      if (!mean) continue;
      // A chord c in a circle of radius r lies at most about c * c / (8 * r) from the arc: 16 / 80
      // = 0.2, and 0.01 to spare. The expected point is on the chord, but the mean is on the
      // surface.
      constexpr double sagitta = 4.0 * 4 / (8 * 10) + 0.01;
      const ZorMathPoint expected = Points[j] + 0.25 * (Points[i] - Points[j]);
      for (std::size_t face = 0; face < mean->GetUVContexts().size(); face++)
        EXPECT_LT(PointOf(*mean, face).DistanceTo(expected), sagitta);
      // Without a place on an edge, the two points had no more than a face in common.
      if (mean->GetWContexts().empty()) {
        onFaces++;
        continue;
      }
      onEdges++;
      EXPECT_EQ(mean->GetUVContexts().size(), 2u);
      ZorMathPoint onEdge;
      ASSERT_EQ(mean->GetWContexts()[0].EvalPoint(onEdge), S_OK);
      // Both faces and the edge must describe the same point, so the three evaluations have to
      // agree.
      for (std::size_t face : {0u, 1u}) EXPECT_LT(PointOf(*mean, face).DistanceTo(onEdge), 1e-3);
    }
  // Pairs without a mean are skipped, so these counts make sure that enough of them were really
  // compared.
  EXPECT_GT(onEdges, 20);
  EXPECT_GT(onFaces, 100);
}

// Two edges join the corners of half a disc. Between those of a lens both are far.
TEST_F(Places, LieOnTheNearestEdge) {
  constexpr double radius = 10, depth = 8;
  const TopoDS_Shape disc = MakeCylinder({0, 0, 0}, radius, 5);
  // Corner is the y of both corners, Edges the number of edges the mean should lie on. The half
  // disc has a straight edge between its corners. Both arcs of the lens bulge 10 - 8 = 2 away from
  // the chord, ten times the sag of 0.2, so the mean stays in the face.
  const struct {
    TopoDS_Shape Solid;
    double Corner;
    std::size_t Edges;
  } cases[] = {{Cut(disc, MakeBox({-20, -20, -1}, {20, 0, 6})), 0, 1},
               {BRepAlgoAPI_Common(disc, MakeCylinder({0, 2 * depth, 0}, radius, 5)), depth, 0}};
  for (const auto& one : cases) {
    // FindAll appends, and find would otherwise match points of the solid before.
    Points.clear();
    const Sets sets = FindAll(one.Solid);
    // Half the distance between the corners: 10 for the half disc, and sqrt(100 - 64) = 6 for the
    // lens.
    const double side = std::sqrt(radius * radius - one.Corner * one.Corner);
    const auto find = [&](double iX) -> const Set& {
      for (std::size_t i = 0; i < sets.size(); i++)
        if (Points[i].DistanceTo({iX, one.Corner, 0}) < 1e-6) return *sets[i];
      ADD_FAILURE();
      return *sets[0];
    };
    const std::unique_ptr<Set> mean = FindMean(find(side), 0.25, find(-side));
    ASSERT_NE(mean, nullptr);
    EXPECT_EQ(mean->GetWContexts().size(), one.Edges);
    // 0.25 * side - 0.75 * side = -side / 2, which is -5 or -3.
    EXPECT_LT(PointOf(*mean).DistanceTo({-side / 2, one.Corner, 0}), 1e-6);
  }
}

// The parameter along the parallels says nothing at a pole: the mean lies on the meridian of the other point.
TEST_F(Places, BesideAPoleGoAlongTheMeridian) {
  const Sets sets = FindAll(MakeSphere({0, 0, 0}, 10));
  int pairs = 0;
  for (std::size_t pole = 0; pole < sets.size(); pole++) {
    // Points on the axis of the sphere are its poles.
    if (std::hypot(Points[pole].X, Points[pole].Y) > 1e-6) continue;
    for (std::size_t other = 0; other < sets.size(); other++) {
      if (sets[other]->GetUVContexts().size() != 1) continue;
      // Only the first place on the face is kept of the pole, so no vertex or edge can help to
      // find the mean.
      const auto mean = FindMean(*Set::NewFromUVContexts({sets[pole]->GetUVContexts()[0]}), 0.5, *sets[other]);
      if (!mean) continue;
      pairs++;
      const ZorMathPoint at = PointOf(*mean);
      // The cross product of the two points in the xy plane vanishes if they lie on one meridian.
      EXPECT_NEAR(at.X * Points[other].Y - at.Y * Points[other].X, 0, 1e-6);
      // With equal weights the mean is as far from the pole as from the other point.
      EXPECT_NEAR(at.DistanceTo(Points[pole]), at.DistanceTo(Points[other]), 1e-6);
    }
  }
  EXPECT_GT(pairs, 50);
}

TEST_F(Places, MeansWithoutWeightAreCopies) {
  const Sets sets = FindAll(MakeBox({0, 0, 0}, {30, 20, 10}));
  const auto corner = std::ranges::find_if(sets, [](const auto& set) { return set->GetVertex() != nullptr; });
  const Set& other = **std::ranges::find_if(sets, [](const auto& set) { return set->GetVertex() == nullptr; });
  // The weight 0 leaves 1 for the corner, so its vertex and its three edges must come through
  // unchanged.
  const std::unique_ptr<Set> copy = FindMean(other, 0, **corner);
  EXPECT_EQ(copy->GetVertex(), (*corner)->GetVertex());
  EXPECT_EQ(copy->GetWContexts().size(), 3u);
  EXPECT_EQ(FindMean(**corner, 1, other)->GetVertex(), (*corner)->GetVertex());
  EXPECT_EQ(Set::NewFromUVContexts({}), nullptr);
}

// The same place has a parameter for every turn.
TEST_F(Places, OfDifferentTurnsMeetInTheFace) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), MakeCylinder({0, 0, 0}, 10, 30));
  for (ZorFace* const face : body->GetCells<ZorFace>()) {
    // Leaves the round face, the one whose first parameter repeats.
    if (face->GetSurface()->IsATypeOf(ZorType::Plane)) continue;
    const ZorSurLimits& limits = *face->GetLimits();
    const ZorSurParam first = limits.GetParam(0.4, 0.5), second = limits.GetParam(0.6, 0.5);
    const double turn = 2 * ZorPI * 10;  // a length, as parameters are here
    const auto at = [&](double u) { return Set::NewFromUVContexts({ZorAutoBaseUVContext(u, first.V, face, 1)}); };
    // A shift by a full turn, about 62.8, names the same point. A plain average would move by half
    // of it, to the far side of the cylinder, so the second parameter has to be brought next to
    // the first.
    for (const double shift : {-turn, 0.0, turn}) {
      const std::unique_ptr<Set> mean = FindMean(*at(first.U), 0.5, *at(second.U + shift));
      ASSERT_NE(mean, nullptr);
      EXPECT_NEAR(mean->GetUVContexts()[0].GetU(), (first.U + second.U) / 2, 1e-9);
    }
  }
}

}  // namespace
