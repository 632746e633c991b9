/*
 * Turns a slanted line round an axis through its lower end and checks the cones that come of it,
 * for several ranges of angles up to a full turn. Area, sense, position and origins in the journal
 * are compared with what the line and the angles give. Angles are in degrees.
 */
#include "fill/ZorTopRevol.h"

#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

using Revol = Operators;

// A line from the axis up and outwards, 5 mm wide and 12 high: a cone with a slant of 13.
TEST_F(Revol, Cones) {
  ZorBody* const wire = MakePolyline({{1, 2, 3}, {6, 2, 15}});
  ZorMathAxis axis;
  axis.Origin = {1, 2, 3};
  for (const auto& [from, to] : {std::pair(0., 70.), {-70., 0.}, {30., 300.}, {0., 360.}}) {
    const auto journal = MakeJournal();
    ZorTopData data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
    data.SetJournal(journal);
    ZorBody* const cone = Run(ZorCreateTopRevol(Factory, &data, wire, axis, from, to));
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(cone)));
    // A full cone has 5 * 13 * pi, about 204.2, and 70 degrees of it about 39.7.
    EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(cone)), M_PI * 5 * 13 * (to - from) / 360, 1e-6);
    const double middle = (from + to) / 2 * M_PI / 180;
    int faces = 0;
    for (ZorFace* face : cone->GetCells<ZorFace>()) {
      ZorMathDirection normal;
      const ZorSurParam inside = face->GetInsideParam();
      ASSERT_TRUE(face->GetNormal(inside, normal));
      const ZorMathVector outwards = face->GetSurface()->EvalPoint(inside) - ZorMathPoint(1, 2, 15);
      short inShell = 0;
      // The face's own normal counts only together with its orientation in the shell.
      for (const ZorDomain::Entry& entry : cone->GetDomain(1)->GetEntries())
        if (entry.Cell == face) inShell = entry.Orientation;
      EXPECT_LT(inShell * (normal * ZorMathVector(outwards.X, outwards.Y, 0)), 0) << "along the line x its way leads to the axis";
      // Only a narrow piece lies wholly on the side of its middle angle.
      if (to - from < 100) {
        EXPECT_GT(outwards.X * std::cos(middle) + outwards.Y * std::sin(middle), 0);
      }
      ZorQelJournal::Objects origins;
      journal->FindFirsts(face, origins);
      EXPECT_EQ(origins.Size(), 1);
      faces++;
    }
    EXPECT_GE(faces, 1);
    for (ZorCell* cell : BorderCells(cone)) {
      ZorQelJournal::Objects origins;
      journal->FindFirsts(cell, origins);
      EXPECT_GT(origins.Size(), 0);
    }
  }
  // A range without extent is refused.
  EXPECT_EQ(ErrorOf([&] { Run(ZorCreateTopRevol(Factory, nullptr, wire, axis, 10, 10)); }), "TopOpInInvalidOperator");
}

}  // namespace
