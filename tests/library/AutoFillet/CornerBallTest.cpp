/*
 * Checks the ball that fits into a corner of three faces. Balls made from chosen directions go to
 * the skin constructor, and the area and edges of the skin are compared with values worked out
 * from the same directions. A cube corner tests the search for the contacts, and the last test
 * follows the constructors that take over when this search fails.
 */
#include "../AutoBase/RecognitionFixture.h"
#include "AutoFillet/ZorAutoFillet3XReconvergerConstructor.h"
#include "AutoFillet/ZorAutoFilletSphericalZoneConstructor.h"
#include "math/ZorMathConstants.h"
#include "topology/ZorQelJournal.h"

namespace {

class CornerBall : public Recognition {
 protected:
  // Of three directions from the centre.
  static ZorAutoFilletCornerBall MakeBall(const std::array<ZorMathDirection, 3>& iDirections) {
    ZorAutoFilletCornerBall ball;
    ball.Centre = {3, -2, 7};
    ball.Radius = 10;
    for (std::size_t i = 0; i < 3; ++i) ball.Points[i] = ball.Centre + ball.Radius * iDirections[i];
    return ball;
  }
};

// The angles of a triangle on a ball add up to pi and its area.
double MeasureTriangle(const std::array<ZorMathDirection, 3>& iCorners) {
  // Starts at minus pi because the angles exceed pi by just the area on a unit ball: three right
  // angles give 3 pi / 2 - pi = pi / 2, an eighth of the ball's 4 pi.
  double sum = -ZorPI;
  for (std::size_t i = 0; i < 3; ++i) {
    const ZorMathVector &at = iCorners[i], &next = iCorners[(i + 1) % 3], &other = iCorners[(i + 2) % 3];
    // The angle at a corner is the one between the planes of its two great circles, so the normals
    // of these planes are compared. Reversing the corners only swaps the two normals.
    sum += (at ^ next).GetAngleTo(at ^ other);
  }
  return sum;
}

TEST_F(CornerBall, SkinIsTheTriangleBetweenTheContacts) {
  // The first two rows hold the same corners in opposite order, as do the next two, so the winding
  // must not matter. With radius 10 the right-angled triangle has 100 * pi / 2 = 157.08 and the
  // tetrahedron's a quarter of the ball, 314.16.
  const std::array<ZorMathDirection, 3> corners[] = {
      {ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0), ZorMathVector(0, 0, 1)},
      {ZorMathVector(0, 0, 1), ZorMathVector(0, 1, 0), ZorMathVector(1, 0, 0)},
      {ZorMathVector(1, 1, 1), ZorMathVector(1, -1, -1), ZorMathVector(-1, 1, -1)},  // of a tetrahedron
      {ZorMathVector(-1, 1, -1), ZorMathVector(1, -1, -1), ZorMathVector(1, 1, 1)},
      {ZorMathVector(1, 0.2, 0), ZorMathVector(0.3, 1, 0.1), ZorMathVector(0.5, 0.5, 1)},
  };
  for (const std::array<ZorMathDirection, 3>& directions : corners) {
    const ZorAutoFilletCornerBall ball = MakeBall(directions);
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Configuration));
    ZorAutoFilletSphericalZoneConstructor::Sides sides;
    const ZorBody* const skin =
        ZorAutoFilletSphericalZoneConstructor::CreateSphereSkin(Factory.get(), Configuration, journal, ball, sides);
    ASSERT_TRUE(skin);
    ASSERT_EQ(skin->GetCells(2).Size(), 1);
    const ZorFace* const face = skin->GetCells<ZorFace>()[1];
    EXPECT_NEAR(face->GetArea(), 100 * MeasureTriangle(directions), 1e-3);
    // Side k lies between the contacts k - 1 and k.
    for (std::size_t k = 0; k < 3; ++k) {
      ZorQelJournal::Objects edges;
      journal->FindLasts(sides[k], edges);
      ASSERT_EQ(edges.Size(), 1);
      const auto* const edge = dynamic_cast<const ZorEdge*>(edges[1]);
      ASSERT_TRUE(edge);
      // For k = 0 these are contacts 2 and 0. The nearer end of the edge counts, since the edge
      // may run either way.
      for (const std::size_t contact : {(k + 2) % 3, k})
        EXPECT_LT(std::min(edge->GetStartVertex()->GetMathPoint().DistanceTo(ball.Points[contact]),
                           edge->GetEndVertex()->GetMathPoint().DistanceTo(ball.Points[contact])),
                  1e-4);
    }
  }
}

TEST_F(CornerBall, ContactsOnOneGreatCircleHaveNoSkin) {
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Configuration));
  // All three directions lie in the plane z = 0, the second one between the others, so the arcs
  // between them enclose no area.
  const ZorAutoFilletCornerBall ball = MakeBall({ZorMathVector(1, 0, 0), ZorMathVector(1, 1, 0), ZorMathVector(0, 1, 0)});
  const int before = Factory->GetNumberOfObjects();
  ZorAutoFilletSphericalZoneConstructor::Sides sides;
  EXPECT_FALSE(ZorAutoFilletSphericalZoneConstructor::CreateSphereSkin(Factory.get(), Configuration, journal, ball, sides));
  EXPECT_EQ(Factory->GetNumberOfObjects(), before);
}

TEST_F(CornerBall, TouchesTheThreeFacesOfACubeCorner) {
  const ZorBody* const cube = ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {100, 100, 100}));
  ZorAutoFillet3XReconvergerConstructor constructor(&Oracle);
  std::vector<ZorAutoBaseUVContext> starts;
  for (ZorFace* const face : cube->GetCells<ZorFace>()) {
    const ZorSurface* const surface = face->GetSurface();
    ZorSurParam param;
    if (surface->GetParam({100, 100, 100}, param) == 0) continue;
    ZorMathDirection normal;
    face->GetNormal(param, normal);
    starts.emplace_back(param.U, param.V, face, normal * ZorMathVector(1, 1, 1) > 0 ? 1 : -1);  // outwards
  }
  ASSERT_EQ(starts.size(), 3u);
  // The pointers are taken once the vector has stopped growing, as a reallocation would leave them
  // dangling.
  const std::array<const ZorAutoBaseUVContext*, 3> corner{&starts[0], &starts[1], &starts[2]};
  const auto contacts = constructor.ReconvergeSphere(&Context, corner, -1, 10);
  ASSERT_EQ(contacts.size(), 3u);
  for (const ZorAutoBaseUVContext& contact : contacts) {
    ZorMathPoint point;
    ZorMathVector normal;
    contact.EvalPoint(point);
    contact.GetNormal(normal);
    // Going back by the radius along the outward normal must lead from each contact to the same
    // centre, as in (100, 90, 90) - 10 * (1, 0, 0) = (90, 90, 90).
    EXPECT_LT((point - 10 * normal).DistanceTo({90, 90, 90}), 1e-7);
  }
  EXPECT_TRUE(constructor.ReconvergeSphere(&Context, corner, 1, 10).empty());    // outside it touches no face
  // With radius 101 the centre would be (-1, -1, -1), which puts the contact on x = 100 at (100,
  // -1, -1), off the face.
  EXPECT_TRUE(constructor.ReconvergeSphere(&Context, corner, -1, 101).empty());  // beyond the other sides
}

// Each way to find a corner is asked for the next one when it fails.
TEST_F(CornerBall, WithoutABallBordersAreCrossedThenTheirEndsTaken) {
  ZorListPtrZorAutoBaseConstructor others;
  std::unique_ptr<ZorAutoBaseConstructor> constructor = std::make_unique<ZorAutoFillet3XReconvergerConstructor>(&Oracle);
  for (const char* const next : {"ZorAutoFilletIntersectionInitConstructor", "ZorAutoFilletGeneralized3XInitConstructor"}) {
    // The argument is evaluated before the reset, so the current constructor is still alive while
    // it creates its successor and is deleted afterwards.
    constructor.reset(constructor->CreateUnleashedConstructor(others));
    ASSERT_TRUE(constructor);
    EXPECT_STREQ(constructor->GetClassNameW(), next);
  }
}

}  // namespace
