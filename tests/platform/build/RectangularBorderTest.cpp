/*
 * Bounds a face on a plane by a rectangle given as two opposite parameter corners, for both face
 * orientations.
 */
#include "build/ZorRectangularBorder.h"

#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

using RectangularBorder = Operators;

TEST_F(RectangularBorder, BoundsAFaceOnAPlane) {
  for (const short orientation : {1, -1}) {
    ZorTopBuilder builder(Factory);
    ZorFace* const face = builder.CreateFace(Factory->CreatePlane(LevelPlane({1, 2, 3})), orientation, {});
    ZorBody* const body = builder.CreateBody(ZorListPtr<ZorCell>(face));
    CreateBorder(body, nullptr, face, {-1, -1}, {50, 1});
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(body)));
    // U spans -1 to 50 and V -1 to 1, so 51 by 2. The highest X below is 51 too, but as origin 1
    // plus 50.
    EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(body)), 51 * 2, 1e-9);
    EXPECT_EQ(body->GetCells<ZorEdge>().Size(), 4);
    EXPECT_NEAR(body->GetBoundingBox().GetHigh().X, 51, 1e-3);
    for (ZorEdge* edge : body->GetCells<ZorEdge>()) EXPECT_EQ(edge->GetSide(face), orientation);  // all run the same way round
  }
}
