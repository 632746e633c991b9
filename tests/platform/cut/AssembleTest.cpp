/*
 * Joins separate faces into shells and separate wires into longer wires, and checks what becomes
 * of their borders. Most bodies are flat rectangles or polylines with known sides, so that edges,
 * vertices and domains can be counted by hand. The shared helper also checks that the journal
 * accounts for all inputs and the result. The machined parts are cut in two first and must come
 * back with their area and volume.
 */
#include "build/ZorTopSkin.h"
#include "cut/ZorHybAssemble.h"
#include "cut/ZorHybSplit.h"
#include "support/JournalCheck.h"
#include "support/Models.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyTable.h"

namespace {

class Assembly : public Operators {
 protected:
  // A rectangle in the level plane through the origin, or upright in the plane x = 0.
  ZorBody* MakeRectangle(double iLowX, double iHighX, double iLowY, double iHighY, bool iIsUpright = false) const {
    // The first axis of this plane is Z, so the limits in X become heights, while those in Y stay
    // as they are.
    const ZorMathPlane upright(ZorMathPoint(), ZorMathVector(0, 0, 1), ZorMathVector(0, 1, 0));
    const ZorSurLimits limits({iLowX, iLowY}, {iHighX, iHighY});
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(iIsUpright ? upright : LevelPlane({})), &limits));
  }
  // Order matters: the first body decides which way the faces look or the wires run.
  ZorBody* Assemble(const std::vector<ZorBody*>& iBodies) const {
    ZorListPtr<ZorBody> bodies;
    for (ZorBody* body : iBodies) bodies.Append(body);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorBody* const assembled = Run(ZorCreateTopAssemble(Factory, &data, bodies));
    ExpectCompleteJournal(journal, iBodies, assembled);
    return assembled;
  }
};

// Edges with one face are free borders, those with two are common ones, and three faces meet at
// the edge in the last case below.
int CountEdgesWith(const ZorBody* iBody, std::size_t iFaces) {
  const ZorBodyTable& table = iBody->GetTable();
  int count = 0;
  for (int edge = 0; edge < static_cast<int>(table.Edges().size()); edge++) count += table.FacesOf(edge).size() == iFaces;
  return count;
}

}  // namespace

TEST_F(Assembly, CommonBordersBecomeOneEdge) {
  ZorBody* const left = MakeRectangle(0, 10, 0, 10);
  ZorBody* const turned = MakeRectangle(10, 20, 0, 10);
  turned->GetDomain(1)->Invert();
  // Two rectangles have 8 sides, and a common one leaves 6 free. With a shorter neighbour from 2
  // to 7 the long side is split in three: its middle is common, its two ends stay free, and with
  // the 3 other sides of each face that makes 8. Two beside one have 3 common edges, as they also
  // share one with each other.
  const struct {
    const char* Name;
    std::vector<ZorBody*> Bodies;
    int Domains, Free, Common, Triple;
  } cases[] = {
      {"side by side", {left, MakeRectangle(10, 20, 0, 10)}, 1, 6, 1, 0},
      {"turned over", {left, turned}, 1, 6, 1, 0},
      {"a gap within the resolution", {left, MakeRectangle(10.0007, 20, 0, 10)}, 1, 6, 1, 0},
      {"a gap", {left, MakeRectangle(10.1, 20, 0, 10)}, 2, 8, 0, 0},
      {"a shorter one", {left, MakeRectangle(10, 20, 2, 7)}, 1, 8, 1, 0},
      {"shifted along", {left, MakeRectangle(10, 20, 4, 14)}, 1, 8, 1, 0},
      {"two beside one", {left, MakeRectangle(10, 20, 0, 5), MakeRectangle(10, 20, 5, 10)}, 1, 7, 3, 0},
      {"three on an edge", {left, MakeRectangle(-10, 0, 0, 10), MakeRectangle(0, 10, 0, 10, true)}, 1, 9, 0, 1},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    const ZorBody* const whole = Assemble(test.Bodies);
    EXPECT_EQ(whole->GetNumberOfDomains(), test.Domains);
    EXPECT_EQ(CountEdgesWith(whole, 1), test.Free);
    EXPECT_EQ(CountEdgesWith(whole, 2), test.Common);
    EXPECT_EQ(CountEdgesWith(whole, 3), test.Triple);
    double area = 0;
    for (const ZorBody* body : test.Bodies) area += AreaOf(ZorGetShapeOfBody(body));
    // Closing the gap of 0.0007 along 10 mm changes the area by about 0.007, which this tolerance
    // allows.
    EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(whole)), area, 0.01);
    // The upright face has a level normal, so the check for normals that look up does not fit this
    // case.
    if (test.Triple > 0) continue;
    // All normals look the way of the first body's, up.
    for (const auto& entry : whole->GetDomain(1)->GetEntries()) {
      const auto* const face = static_cast<ZorFace*>(entry.Cell.Get());
      ZorMathDirection normal;
      face->GetNormal(face->GetInsideParam(), normal);
      // A face that was turned over may keep its surface and be entered with orientation -1, so
      // the two are judged together.
      EXPECT_NEAR(normal.Z * entry.Orientation, 1, 1e-9);
    }
  }
}

// What a cut has parted is closed again.
TEST_F(Assembly, PiecesOfPartsGrowTogether) {
  for (const PartModel& model : PartModels()) {
    SCOPED_TRACE(model.Name);
    const TopoDS_Shape part = ReadPart(model.Name);
    if (part.IsNull()) GTEST_SKIP() << "the machined parts are not there";
    ZorBody* const skin = Factory->CreateBody();
    skin->AddDomain(ZorCreateBodyFromShape(Factory, part)->GetDomains(2, 2)[1]);
    const ZorMathPoint low = skin->GetBoundingBox().GetLow(), high = skin->GetBoundingBox().GetHigh();
    // The plane passes through a point inside the box. With twice the diagonal to each side, the
    // cutter reaches beyond the part however it is tilted.
    const double half = 2 * (high - low).Norm();
    const ZorSurLimits limits({-half, -half}, {half, half});
    ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane(low + (high - low) * 0.43, ZorMathVector{1, 0.3, 0.1}));
    ZorBody* const cutter = Run(ZorCreateTopSkin(Factory, nullptr, plane, &limits));
    std::vector<ZorBody*> pieces;
    // The two modes keep opposite sides of the cut, so the pieces together are the whole skin.
    for (const int mode : {4, 1}) pieces.push_back(Run(ZorCreateTopSplitShell(Factory, nullptr, skin, cutter, mode)));
    EXPECT_FALSE(pieces[0]->GetDomain(1)->IsClosed());

    const ZorBody* const whole = Assemble(pieces);
    EXPECT_EQ(whole->GetNumberOfDomains(), 1);
    EXPECT_TRUE(whole->GetDomain(1)->IsClosed());
    // No edge is left with a single face: the cut has closed all along.
    EXPECT_EQ(CountEdgesWith(whole, 2), whole->GetCells<ZorEdge>().Size());
    const TopoDS_Shape shape = ZorGetShapeOfBody(whole);
    EXPECT_TRUE(IsValid(shape));
    EXPECT_NEAR(AreaOf(shape), model.Area, 1e-3 * model.Area);
    EXPECT_NEAR(VolumeOf(shape), model.Volume, 1e-4 * model.Volume);  // positive: normals still point inwards
  }
}

TEST_F(Assembly, WiresRunInTheSenseOfTheFirst) {
  using Path = std::vector<ZorMathPoint>;
  // The start and end belong to the first domain, so for wires that stay apart they are those of
  // the first wire. A wire is turned round where needed: in the third case the first wire runs
  // from 1 to 2, so the second is reversed and comes before it. In the fourth the second wire
  // touches the first only by way of the third.
  const struct {
    const char* Name;
    std::vector<Path> Paths;
    int Domains, Vertices, IsClosed;
    ZorMathPoint Start, End;
  } cases[] = {
      {"one after the other", {{{0, 0, 0}, {1, 0, 0}}, {{1, 0, 0}, {2, 0, 0}}}, 1, 3, 0, {0, 0, 0}, {2, 0, 0}},
      {"the second backwards", {{{0, 0, 0}, {1, 0, 0}}, {{2, 0, 0}, {1.0005, 0, 0}}}, 1, 3, 0, {0, 0, 0}, {2, 0, 0}},
      {"the second before", {{{1, 0, 0}, {2, 0, 0}}, {{1, 0, 0}, {0, 0, 0}}}, 1, 3, 0, {0, 0, 0}, {2, 0, 0}},
      {"the third between",
       {{{0, 0, 0}, {1, 0, 0}}, {{3, 0, 0}, {2, 0, 0}}, {{1, 0, 0}, {2, 0, 0}}},
       1,
       4,
       0,
       {0, 0, 0},
       {3, 0, 0}},
      {"closed", {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}, {{0, 0, 0}, {1, 1, 0}}}, 1, 3, 1, {}, {}},
      {"apart", {{{0, 0, 0}, {1, 0, 0}}, {{1.1, 0, 0}, {2, 0, 0}}}, 2, 4, 0, {0, 0, 0}, {1, 0, 0}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    std::vector<ZorBody*> wires;
    for (const Path& path : test.Paths) wires.push_back(MakePolyline(path));
    const ZorBody* const whole = Assemble(wires);
    EXPECT_EQ(whole->GetNumberOfDomains(), test.Domains);
    EXPECT_EQ(whole->GetCells<ZorVertex>().Size(), test.Vertices);
    EXPECT_EQ(whole->GetDomain(1)->IsClosed(), test.IsClosed);
    ZorVertex *start = nullptr, *end = nullptr;
    static_cast<ZorWire*>(whole->GetDomain(1))->GetExtremities(start, end);
    // A closed wire has no ends to compare, and its case gives none.
    if (test.IsClosed) continue;
    ExpectNear(start->GetMathPoint(), test.Start, 1e-9);
    ExpectNear(end->GetMathPoint(), test.End, 1e-9);
  }
}

// The middle one of three faces in a row is narrower than gaps may be, and a fourth one stands apart.
TEST_F(Assembly, SmallFacesStayWhereGapsAreBridged) {
  // The middle face is 0.02 wide, less than the tolerance of 0.1. At height 0.05 it is smaller
  // than the tolerance both ways, and could shrink to a point.
  for (const double height : {10., 0.05}) {
    ZorListPtr<ZorBody> bodies(MakeRectangle(0, 10, 0, 10));
    bodies.Append(MakeRectangle(10, 10.02, 0, height));
    bodies.Append(MakeRectangle(10.02, 20, 0, 10));
    bodies.Append(MakeRectangle(-10, -0.05, 0, 10));
    ZorHybAssemble assembly(Factory, nullptr, bodies);
    assembly.SetTolerance(0.1);
    assembly.Run();
    const ZorBody* const whole = assembly.GetResult();
    // The fourth face is 0.05 away, which is within the tolerance, so it is joined as well.
    EXPECT_EQ(whole->GetNumberOfDomains(), 1) << height;
    EXPECT_EQ(whole->GetCells(2).Size(), 4) << height;
    // If the narrow face were pressed flat, its two long sides and those of its neighbours would
    // fall on one edge.
    EXPECT_EQ(CountEdgesWith(whole, 3), 0) << height;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(whole))) << height;
  }
}

TEST_F(Assembly, OfOneBodyIsThatBody) {
  ZorBody* const only = MakeRectangle(0, 1, 0, 1);
  // The very same body comes back, not a copy of it.
  EXPECT_EQ(Run(ZorCreateTopAssemble(Factory, nullptr, only)), only);
}
