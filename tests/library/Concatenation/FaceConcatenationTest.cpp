/*
 * Tests an operator that replaces neighbouring faces of a body by one face within a tolerance. Two
 * faces can be named directly, and CheckConcatenation then gives a reason for a refusal; or lists
 * of faces are handed over, and Run returns how many of them were not joined. The fixture cuts a
 * wavy sheet into pieces with differing parameters, assembles them into one skin and measures the
 * joined face against the sheet. Other tests use planes, cylinders, polygons, solids and parts,
 * and look at area, volume, side, shared surfaces and the journal.
 */
#include <Geom_BSplineSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>

#include <random>

#include "ZorTopConcatenateSurOperator.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorHybAssemble.h"
#include "engine/ZorEngineAccess.h"
#include "library/BasicTopology/Fixture.h"
#include "support/Bodies.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyTable.h"

class FaceConcatenation : public BasicTopology {
 protected:
  using Operator = std::unique_ptr<ZorTopConcatenateSurOperator>;

  // A wavy sheet with bends in both directions.
  ZorNurbsSurface* MakeSheet() {
    // The multiplicities must add up to poles + degree + 1: 4 + 1 + 1 + 1 + 4 = 11 for 7 poles in
    // u and 4 + 1 + 1 + 4 = 10 for 6 in v. The knots give u from 0 to 4 and v from 0 to 3, ranges
    // that CutSheet and MeasureDeviation have written into them.
    ZorMathGridOfPoints points(7, 6);
    for (int u = 0; u < 7; u++)
      for (int v = 0; v < 6; v++) points.SetPoint(u, v, {10.0 * u + v, 12.0 * v, 6 * std::sin(u + 0.7 * v)});
    return Factory->CreateNurbsSurface({3, {0, 1, 2, 3, 4}, {4, 1, 1, 1, 4}}, {3, {0, 1, 2, 3}, {4, 1, 1, 4}}, points);
  }
  // A part of it as a surface of its own, maybe with its parameters exchanged and turned round.
  ZorNurbsSurface* CutOut(const ZorSurface* iSheet, double iLowU, double iHighU, double iLowV, double iHighV, int iTurn) {
    // Segment and the turns below change a surface in place, so they work on a copy and the sheet
    // itself stays whole for the next piece and for the measuring.
    const Handle(Geom_BSplineSurface) part = Handle(Geom_BSplineSurface)::DownCast(
        static_cast<Geom_Surface*>(static_cast<Standard_Transient*>(iSheet->GetEngineSurface().Get()))->Copy());
    part->Segment(iLowU, iHighU, iLowV, iHighV);
    // iTurn is a set of three bits, so 0 to 7 covers the eight ways to lay u and v. Each bit that
    // is set turns the normal over: 3 leaves it as it was, 1 or 7 reverses it. The reversals come
    // after the exchange and so act on the exchanged directions.
    if (iTurn & 1) part->ExchangeUV();
    if (iTurn & 2) part->UReverse();
    if (iTurn & 4) part->VReverse();
    return static_cast<ZorNurbsSurface*>(Factory->CreateEngineSurface(MakeEngineRef(part)));
  }
  // Without iPart the skin covers the whole surface. FacesOnOneSurfaceStayOnIt depends on the face
  // standing on iSurface itself and not on a copy.
  ZorBody* SkinOn(ZorSurface* iSurface, const ZorSurLimits* iPart = nullptr) {
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(Factory, &Data, iSurface, iPart));
    skin->SetFreezeMode(0);
    skin->Run();
    return skin->GetResult();
  }
  // One skin of so many pieces of the sheet, in a random order.
  ZorBody* CutSheet(const ZorSurface* iSheet, int iColumns, int iRows, unsigned iSeed) {
    // One generator deals out the turn of each piece and then the order of the pieces, so a seed
    // gives the same skin again within one build.
    std::mt19937 random(iSeed);
    std::vector<ZorBody*> pieces;
    for (int column = 0; column < iColumns; column++)
      for (int row = 0; row < iRows; row++)
        pieces.push_back(SkinOn(CutOut(iSheet, 4.0 * column / iColumns, 4.0 * (column + 1) / iColumns, 3.0 * row / iRows,
                                       3.0 * (row + 1) / iRows, static_cast<int>(random() % 8))));
    std::shuffle(pieces.begin(), pieces.end(), random);
    ZorListPtrZorBody bodies;
    for (ZorBody* piece : pieces) bodies.Append(piece);
    // The pieces are separate bodies up to here. Assembling gives neighbours a common edge,
    // without which the operator finds nothing to join.
    const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(Factory, &Data, bodies));
    assembly->Run();
    return assembly->GetResult();
  }
  // How far the sheet lies from the face, at the most.
  double MeasureDeviation(const ZorSurface* iSheet, const ZorFace* iFace) {
    double worst = 0;
    for (int i = 0; i <= 20; i++)
      for (int j = 0; j <= 20; j++) {
        // 21 by 21 points spread over the full ranges of the sheet, u from 0 to 4 and v from 0 to
        // 3, borders included.
        const ZorMathPoint point = iSheet->EvalPoint({4 * i / 20.0, 3 * j / 20.0});
        ZorSurParam foot;
        // A point that finds no foot on the surface returns a huge distance, so the caller's upper
        // bound fails instead of the point being passed over.
        if (iFace->GetSurface()->GetParam(point, foot) == 0) return 1e300;
        worst = std::max(worst, iFace->GetSurface()->EvalPoint(foot).DistanceTo(point));
      }
    return worst;
  }
  // Holds only for operators made with Reported, whose runs write to the journal. It asks for an
  // origin for each cell, untouched ones too, so a test whose result keeps cells of the input may
  // need the wider check in FacesOnSharedSurfacesAreKept.
  void ExpectKnownOrigins(const ZorBody* iResult, const ZorBody* iInput) {
    for (ZorCell* cell : iResult->GetCells()) {
      ZorQelJournal::Objects origins;
      Journal->FindFirsts(cell, origins);
      EXPECT_TRUE(origins.Size() > 0 && iInput->Contains(dynamic_cast<ZorCell*>(origins[1])));
    }
  }
};

TEST_F(FaceConcatenation, TwoPiecesGiveTheSheetBack) {
  ZorNurbsSurface* const sheet = MakeSheet();
  for (unsigned seed = 0; seed < 8; seed++) {
    // Odd seeds cut across u at 2, even seeds across v at 1.5, so the common edge lies along
    // either direction.
    ZorBody* const skin = seed % 2 ? CutSheet(sheet, 2, 1, seed) : CutSheet(sheet, 1, 2, seed);
    const ZorListPtrZorCell faces = skin->GetCells(2);
    ASSERT_EQ(faces.Size(), 2);
    // The faces are named in the reverse of their order in the body, which must not matter.
    const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Reported, skin, faces[2], faces[1]));
    EXPECT_EQ(joining->CheckConcatenation(), 0) << seed;
    joining->SetTolerance(0.002);
    ASSERT_EQ(joining->Run(), 0) << seed;
    ZorBody* const result = joining->GetResult();
    ASSERT_EQ(result->GetCells(2).Size(), 1);
    EXPECT_LE(MeasureDeviation(sheet, result->GetCells<ZorFace>()[1]), 0.002) << seed;
    ExpectKnownOrigins(result, skin);
  }
}

TEST_F(FaceConcatenation, GridsGiveTheSheetBack) {
  ZorNurbsSurface* const sheet = MakeSheet();
  // The uncut sheet supplies the area to compare with, as it has no simple formula.
  const double area = SkinOn(sheet)->GetCells<ZorFace>()[1]->GetArea();
  const std::pair<int, int> sizes[] = {{2, 2}, {3, 2}, {1, 4}, {5, 3}};
  unsigned seed = 0;
  for (const auto& [columns, rows] : sizes) {
    ZorBody* const skin = CutSheet(sheet, columns, rows, ++seed);
    const ZorListPtrZorFace faces = skin->GetCells<ZorFace>();
    ASSERT_EQ(faces.Size(), columns * rows);
    // This form takes a number of lists and a pointer to the first, here one list with all the
    // faces.
    const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Reported, skin, 1, &faces));
    joining->SetTolerance(0.005);
    EXPECT_EQ(joining->Run(), 0);
    ZorBody* const result = joining->GetResult();
    ASSERT_EQ(result->GetCells(2).Size(), 1) << columns << " x " << rows;
    const ZorFace* const face = result->GetCells<ZorFace>()[1];
    EXPECT_LE(MeasureDeviation(sheet, face), 0.005);
    EXPECT_NEAR(face->GetArea(), area, 1e-4 * area);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
    ExpectKnownOrigins(result, skin);
    // The operator builds a new body, and the skin that went in still has all its faces.
    EXPECT_EQ(skin->GetCells(2).Size(), columns * rows);
  }
}

// Without optimisation the spline stays with the two cylinders, however much it might leave them.
TEST_F(FaceConcatenation, OptimisationSpendsTheTolerance) {
  const double radius = 200, turn = 1.4, height = 7;
  ZorListPtrZorBody pieces;
  for (const double start : {0.0, turn}) {
    // The second cylinder has its x axis turned by 1.4 radians, so its u = 0 lies where the first
    // piece ends. Together they span 2.8 radians and stay open.
    const gp_Ax3 axes(gp::Origin(), gp::DZ(), gp_Dir(std::cos(start), std::sin(start), 0));
    // Here u is a length along the circle and not an angle: 1.4 radians on a radius of 200 end at
    // 280.
    const ZorSurLimits part({0, 0}, {turn * radius, height});
    const Handle(Geom_Surface) cylinder = new Geom_CylindricalSurface(axes, radius);
    pieces.Append(SkinOn(Factory->CreateEngineSurface(MakeEngineRef(cylinder)), &part));
  }
  const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(Factory, &Data, pieces));
  assembly->Run();
  const ZorListPtrZorFace faces = assembly->GetResult()->GetCells<ZorFace>();
  // Indexed by isOptimised: 0 holds the run without optimisation, 1 the run with it. Both runs
  // take the same assembly.
  double deviations[2] = {};
  for (const bool isOptimised : {false, true}) {
    const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Data, assembly->GetResult(), 1, &faces));
    joining->SetTolerance(0.3);
    if (!isOptimised) joining->SetNoShapeOptimisation();
    ASSERT_EQ(joining->Run(), 0);
    const ZorSurface* const surface = joining->GetResult()->GetCells<ZorFace>()[1]->GetSurface();
    for (int i = 0; i <= 200; i++) {
      // Walks along u at half the height. The axis of both cylinders is z, so the distance from it
      // is hypot(X, Y), and what that differs from the radius is the deviation.
      const ZorMathPoint point = surface->EvalPoint(surface->GetLimits().GetParam(i / 200.0, 0.5));
      deviations[isOptimised] = std::max(deviations[isOptimised], std::abs(std::hypot(point.X, point.Y) - radius));
    }
  }
  EXPECT_LE(deviations[0], Factory->GetResolution());
  // The lower bound shows that the optimised surface really leaves the cylinder; without it the
  // test would pass even if the switch did nothing.
  EXPECT_GT(deviations[1], 2 * Factory->GetResolution());
  EXPECT_LE(deviations[1], 0.3);
}

// Pieces of one plane or cylinder, each on a surface of its own with its own origin.
TEST_F(FaceConcatenation, PlanesAndCylindersStayWhatTheyAre) {
  const double radius = 20, turn = 0.4, height = 7;
  const std::pair<int, int> sizes[] = {{2, 1}, {1, 2}, {2, 2}, {3, 2}};
  for (const bool isRound : {false, true})
    for (const auto& [columns, rows] : sizes) {
      ZorListPtrZorBody pieces;
      // Columns are added from the last to the first, so the list order does not follow the order
      // in space.
      for (int column = columns - 1; column >= 0; column--)
        for (int row = 0; row < rows; row++) {
          const gp_Ax3 axes(gp_Pnt(0, 0, height * row), gp::DZ(), gp_Dir(std::cos(turn * column), std::sin(turn * column), 0));
          // With z as normal and y as first axis, u runs along y and v along -x. Limits of 0 to 7
          // in u and -7 to 0 in v therefore cover x from 7 * column to 7 * column + 7 and y
          // likewise from 7 * row.
          const gp_Ax3 flat(gp_Pnt(height * column, height * row, 0), gp::DZ(), gp::DY());
          const Handle(Geom_Surface) whole = isRound ? Handle(Geom_Surface)(new Geom_CylindricalSurface(axes, radius))
                                                     : Handle(Geom_Surface)(new Geom_Plane(flat));
          // On the plane v runs against x.
          const ZorSurLimits part =
              isRound ? ZorSurLimits({0, 0}, {turn * radius, height}) : ZorSurLimits({0, -height}, {height, 0});
          pieces.Append(SkinOn(Factory->CreateEngineSurface(MakeEngineRef(whole)), &part));
        }
      const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(Factory, &Data, pieces));
      assembly->Run();
      const ZorListPtrZorFace faces = assembly->GetResult()->GetCells<ZorFace>();
      ASSERT_EQ(faces.Size(), columns * rows);
      const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Reported, assembly->GetResult(), 1, &faces));
      joining->SetTolerance(0.002);
      ASSERT_EQ(joining->Run(), 0) << columns << " x " << rows;
      ZorBody* const result = joining->GetResult();
      ASSERT_EQ(result->GetCells(2).Size(), 1);
      const ZorFace* const face = result->GetCells<ZorFace>()[1];
      // For 3 by 2 pieces that is 6 * 7 * 8 = 336 on the cylinder, where a piece is 0.4 * 20 = 8
      // wide, and 6 * 7 * 7 = 294 on the plane.
      EXPECT_NEAR(face->GetArea(), columns * rows * height * (isRound ? turn * radius : height), 0.01);
      for (int i = 0; i <= 20; i++)
        for (int j = 0; j <= 20; j++) {
          const ZorMathPoint point = face->GetSurface()->EvalPoint(face->GetSurface()->GetLimits().GetParam(i / 20.0, j / 20.0));
          // The distance from the ideal shape is the radius error on the cylinder and simply Z on
          // the plane, which lies at z = 0.
          EXPECT_NEAR(isRound ? std::hypot(point.X, point.Y) - radius : point.Z, 0, 0.002);
        }
      ExpectKnownOrigins(result, assembly->GetResult());
    }
}

// Neighbours whose other sides slant away from the common one: a square between two trapezia.
TEST_F(FaceConcatenation, SlantedBordersStay) {
  std::vector<ZorVertex*> corners;
  ZorTopBuilder builder(Factory);
  for (const auto& [x, y] : {std::pair(0, 0), {10, 0}, {10, 10}, {0, 10}, {20, -2}, {20, 13}, {-10, 3}, {-10, 6}})
    corners.push_back(builder.CreateVertex(ZorMathPoint(x, y, 0)));
  // The same vector goes into each MakePolygon call, since neighbours have to meet in one shared
  // edge and not in two that coincide.
  std::vector<ZorEdge*> edges;
  ZorListPtrZorFace faces;
  // Each list goes round anticlockwise seen from above, so all three faces look the same way and
  // neighbours pass their common edge in opposite directions: 1 to 2 in the square, 2 to 1 in the
  // right trapezium.
  for (const std::vector<int>& sides : {std::vector{0, 1, 2, 3}, {2, 1, 4, 5}, {0, 3, 7, 6}}) {
    std::vector<ZorVertex*> round;
    for (const int corner : sides) round.push_back(corners[static_cast<std::size_t>(corner)]);
    faces.Append(MakePolygon(Factory, round, edges));
  }
  ZorListPtrZorCell cells;
  for (ZorFace* face : faces) cells.Append(face);
  ZorBody* const skin = BodyOf(cells);
  const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Reported, skin, 1, &faces));
  ASSERT_EQ(joining->Run(), 0);
  ZorBody* const result = joining->GetResult();
  ASSERT_EQ(result->GetCells(2).Size(), 1);
  // The square gives 100, the right trapezium with sides of 10 and 15 gives 125 and the left one
  // with 10 and 3 gives 65, in all 290.
  EXPECT_NEAR(result->GetCells<ZorFace>()[1]->GetArea(), 100 + 10 * (10 + 15) / 2.0 + 10 * (10 + 3) / 2.0, 1e-3);
  // The three faces have ten edges. The two common ones go, and the other eight stay separate,
  // since the outline has a corner at each end of them.
  EXPECT_EQ(result->GetCells(1).Size(), 8);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
  ExpectKnownOrigins(result, skin);
}

// The joined skin has its matter where the two faces had it, whichever way they stand in their shell.
TEST_F(FaceConcatenation, SkinsKeepTheirSide) {
  ZorNurbsSurface* const sheet = MakeSheet();
  for (unsigned seed = 0; seed < 6; seed++)
    for (const short side : {1, -1}) {
      const ZorBody* const cut = CutSheet(sheet, 2, 1, seed);
      const ZorListPtrZorCell faces = cut->GetCells(2);
      std::vector<short> sides;
      // Multiplying by the orientation in the cut skin keeps the faces consistent with each other
      // even where their normals differ, and side = -1 turns the whole skin over.
      for (const ZorCell* face : faces) sides.push_back(static_cast<short>(side * cut->GetDomain(1)->GetOrientation(face)));
      ZorBody* const skin = BodyOf(faces, sides);
      const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Data, skin, faces[1], faces[2]));
      ASSERT_EQ(joining->Run(), 0);
      // The sign of the normal's z times the orientation in the shell tells which way the skin
      // looks. One point is enough, because x and y of the sheet grow steadily with its parameters
      // and the normal does not tip over.
      const auto isUpwards = [](const ZorBody* body) {
        const ZorFace* const face = body->GetCells<ZorFace>()[1];
        ZorMathDirection normal;
        face->GetNormal(face->GetInsideParam(), normal);
        return body->GetDomain(1)->GetOrientation(face) * normal.Z > 0;
      };
      EXPECT_EQ(isUpwards(joining->GetResult()), isUpwards(skin)) << seed << ", " << side;
    }
}

// Smooth neighbours on parts, two by two: what can be joined keeps the shape, what can't is said.
TEST_F(FaceConcatenation, PartsKeepTheirShape) {
  int joined = 0;
  for (const PartModel& part : PartModels()) {
    const TopoDS_Shape shape = ReadPart(part.Name);
    if (shape.IsNull()) GTEST_SKIP() << "no parts";
    ZorBody* const body = ZorCreateBodyFromShape(Factory, shape);
    const ZorBodyTable& table = body->GetTable();
    int tried = 0;
    // Goes on until five smooth edges have been tried, so that a part with a great many edges does
    // not take over the test.
    for (std::size_t edge = 0; edge < table.Edges().size() && tried < 5; edge++) {
      const auto uses = table.FacesOf(static_cast<int>(edge));
      ZorFace *const first = table.Faces()[static_cast<std::size_t>(uses[0].Face)],
                     *const second = table.Faces()[static_cast<std::size_t>(uses[1].Face)];
      ZorTopSharpness sharpness;
      table.Edges()[edge]->GetSharpness(&Data, first, second, sharpness, nullptr, nullptr, ZorPI / 360);
      // Edges of another kind are passed over before tried is raised, so they do not use up the
      // five attempts.
      if (sharpness.Kind != 2) continue;
      tried++;
      ZorListPtrZorFace pair(first);
      pair.Append(second);
      const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Data, body, 1, &pair));
      joining->SetTolerance(0.01);
      // On a part another face may lie on the surface of one of the two.
      // FacesOnSharedSurfacesAreKept shows that such a pair is refused with mode 0.
      joining->SetKeepFacesOnSharedSurfaces(1);
      // Stays at -1 if Run ends in an error, so the branch below is also taken when no code came
      // back.
      int failures = -1;
      const std::string error = ErrorOf([&] { failures = joining->Run(); });
      if (failures != 0) {
        // Two ways out are allowed: the error for invalid input, or one failed list with the input
        // body itself as the result.
        EXPECT_TRUE(error == "TopOpIntInvalidInput" || (failures == 1 && joining->GetResult() == body)) << error;
        continue;
      }
      ZorBody* const result = joining->GetResult();
      ASSERT_NE(result, body);
      joined++;
      EXPECT_EQ(result->GetCells(2).Size(), body->GetCells(2).Size() - 1);
      const TopoDS_Shape after = ZorGetShapeOfBody(result);
      const double area = first->GetArea() + second->GetArea();
      // Moving the two faces by the tolerance of 0.01 changes the volume by up to 0.01 * area; the
      // second term leaves room for numerical error in the volume. An area of 200 and a volume of
      // 5000 allow 2 + 0.05.
      EXPECT_NEAR(VolumeOf(after), part.Volume, 0.01 * area + 1e-5 * part.Volume) << part.Name;
      // Only the common edge has gone from the border.
      const auto areaOf = [](const ZorBody* of) {
        double sum = 0;
        for (const ZorFace* face : of->GetCells<ZorFace>()) sum += face->GetArea();
        return sum;
      };
      const auto edgesOf = [](const ZorBody* of) {
        double sum = 0;
        for (const ZorEdge* each : of->GetCells<ZorEdge>()) sum += each->GetLength();
        return sum;
      };
      // Adds up the edges found in both borders, as two faces may meet in more than one. Locate
      // gives 0 for an edge that is not in the list.
      double common = 0;
      for (ZorCell* side : first->GetBoundary(1))
        if (second->GetBoundary(1).Locate(side)) common += static_cast<ZorEdge*>(side)->GetLength();
      EXPECT_NEAR(areaOf(result), areaOf(body), 0.005 * area) << part.Name;
      EXPECT_NEAR(edgesOf(result), edgesOf(body) - common, 0.02) << part.Name;
      // Reached only with a result that is a body of its own. The input body has to stay, because
      // the next edges are tried on it.
      Factory->Remove(result, 1);
    }
  }
  EXPECT_GT(joined, 5);
}

// Pieces of one cylinder become one face on it, unless that would close.
TEST_F(FaceConcatenation, FacesOnOneSurfaceStayOnIt) {
  const double radius = 20, round = 2 * ZorPI * radius;
  ZorSurface* const cylinder =
      Factory->CreateEngineSurface(MakeEngineRef(Handle(Geom_Surface)(new Geom_CylindricalSurface(gp_Ax3(), radius))));
  for (const double end : {0.7 * round, round}) {
    // The parts cover 0 to 0.4 and 0.4 to 0.7 of the way round, or in the second pass 0.4 to 1,
    // where joining them would give a face that meets itself.
    const ZorSurLimits parts[] = {{{0, 0}, {0.4 * round, 5}}, {{0.4 * round, 0}, {end, 5}}};
    ZorListPtrZorBody pieces;
    for (const ZorSurLimits& part : parts) pieces.Append(SkinOn(cylinder, &part));
    const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(Factory, &Data, pieces));
    assembly->Run();
    ZorBody* const skin = assembly->GetResult();
    const ZorListPtrZorFace faces = skin->GetCells<ZorFace>();
    ASSERT_EQ(faces[1]->GetSurface(), faces[2]->GetSurface());
    const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Reported, skin, 1, &faces));
    // The exact comparison is sound, because end is a copy of round in the second pass and not
    // calculated anew.
    const bool isClosed = end == round;
    EXPECT_EQ(joining->Run(), isClosed ? 1 : 0);
    ZorBody* const result = joining->GetResult();
    // A list that is not joined leaves the result at the input body itself, not at a copy, so the
    // pointers can be compared.
    EXPECT_EQ(result == skin, isClosed);
    if (isClosed) continue;
    ASSERT_EQ(result->GetCells(2).Size(), 1);
    EXPECT_EQ(result->GetCells<ZorFace>()[1]->GetSurface(), cylinder);
    EXPECT_NEAR(result->GetCells<ZorFace>()[1]->GetArea(), end * 5, 1e-6);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
    EXPECT_EQ(skin->GetCells(2).Size(), 2);
    ExpectKnownOrigins(result, skin);
  }
}

// Two steps of a strip are joined; the end of the strip lies on the surface of one of them, and stays itself.
TEST_F(FaceConcatenation, FacesOnSharedSurfacesAreKept) {
  ZorNurbsSurface* const sheet = MakeSheet();
  // Five steps along u: 0 to 1, 1 to 2, 2 to 2.5, 2.5 to 3 and 3 to 4. The second and the last
  // stand on the sheet itself, the others on cut copies that are used whole, which is why from and
  // to matter only for those two.
  ZorSurface* const surfaces[] = {CutOut(sheet, 0, 1, 0, 3, 0), sheet, CutOut(sheet, 2, 2.5, 0, 3, 0),
                                  CutOut(sheet, 2.5, 3, 0, 3, 0), sheet};
  const double from[] = {0, 1, 0, 0, 3}, to[] = {0, 2, 0, 0, 4};
  ZorListPtrZorBody pieces;
  for (int i = 0; i < 5; i++) {
    const ZorSurLimits part({from[i], 0}, {to[i], 3});
    pieces.Append(SkinOn(surfaces[i], surfaces[i] == sheet ? &part : nullptr));
  }
  const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(Factory, &Data, pieces));
  assembly->Run();
  ZorBody* const skin = assembly->GetResult();
  const ZorListPtrZorFace faces = skin->GetCells<ZorFace>();
  ASSERT_EQ(faces.Size(), 5);
  ZorListPtrZorFace list(faces[1]);
  list.Append(faces[2]);
  for (const int mode : {0, 1}) {
    const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Reported, skin, 1, &list));
    joining->SetKeepFacesOnSharedSurfaces(mode);
    // The list holds steps one and two. The last step shares the sheet with step two, so with mode
    // 0 the list fails and all 5 faces stay, while with mode 1 the two become one and 4 remain.
    EXPECT_EQ(joining->Run(), mode == 1 ? 0 : 1);
    const ZorBody* const result = joining->GetResult();
    EXPECT_EQ(result->GetCells(2).Size(), mode == 1 ? 4 : 5);
    EXPECT_TRUE(result->Contains(faces[5]));
    // Step three borders on the joined pair, so a successful run replaces it by a new face
    // although it is not in the list.
    EXPECT_EQ(result->Contains(faces[3]), mode == 0);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
    for (ZorCell* cell : result->GetCells()) {
      ZorQelJournal::Objects origins;
      Journal->FindFirsts(cell, origins);
      // Cells taken over unchanged need no entry in the journal; the new ones have to lead back to
      // the skin.
      EXPECT_TRUE(skin->Contains(cell) || (origins.Size() > 0 && skin->Contains(dynamic_cast<ZorCell*>(origins[1]))));
    }
  }
}

// Round a part the faces stay two, on one surface that closes.
TEST_F(FaceConcatenation, RoundSolidsStayClosed) {
  const TopoDS_Shape low = MakeCylinder({0, 0, 0}, 10, 10), stack = Fuse(low, MakeCylinder({0, 0, 10}, 10, 15));
  // The stack, the stack with a slot cut through it where the cylinders meet, a cylinder that runs
  // smoothly into a sphere, and a block with the stack as a hole, where the matter lies outside
  // the round faces.
  const TopoDS_Shape solids[] = {stack, Cut(stack, MakeBox({-20, -3, 8}, {20, 3, 12})), Fuse(low, MakeSphere({0, 0, 10}, 10)),
                                 Cut(MakeBox({-20, -20, 0}, {20, 20, 25}), stack)};
  for (const TopoDS_Shape& solid : solids) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    ZorListPtrZorFace round;
    // Each closed round surface arrives as two faces, so two of them one above the other give the
    // 4 checked below. Joining leaves 2, hence the count lower by 2.
    for (ZorFace* face : body->GetCells<ZorFace>())
      if (face->GetSurface()->GetTypeCode() != ZorType::Plane) round.Append(face);
    ASSERT_EQ(round.Size(), 4);
    const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Reported, body, 1, &round));
    joining->SetTolerance(0.01);
    EXPECT_EQ(joining->Run(), 0);
    ZorBody* const result = joining->GetResult();
    EXPECT_EQ(result->GetCells(2).Size(), body->GetCells(2).Size() - 2);
    const TopoDS_Shape after = ZorGetShapeOfBody(result);
    EXPECT_TRUE(IsValid(after));
    EXPECT_NEAR(VolumeOf(after), VolumeOf(solid), 0.01 * AreaOf(solid));
    ExpectKnownOrigins(result, body);
  }
}

TEST_F(FaceConcatenation, TellsWhyNot) {
  ZorNurbsSurface* const sheet = MakeSheet();
  ZorBody* const box = SkinOf(MakeBox({0, 0, 0}, {1, 2, 3}));
  ZorBody* const three = CutSheet(sheet, 3, 1, 1);
  ZorBody* const two = CutSheet(sheet, 2, 1, 1);
  // Checks that the forecast and the run agree. In this form with two cells a refusal leaves no
  // result at all, unlike the form with lists, which gives back the input body.
  const auto check = [&](ZorBody* skin, ZorCell* first, ZorCell* second) {
    const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Data, skin, first, second));
    const int code = joining->CheckConcatenation();
    EXPECT_EQ(joining->Run(), code == 0 ? 0 : 1);
    EXPECT_EQ(joining->GetResult() != nullptr, code == 0);
    return code;
  };
  EXPECT_EQ(check(two, two->GetCells(2)[1], two->GetCells(2)[2]), 0);
  EXPECT_EQ(check(two, two->GetCells(2)[1], two->GetCells(2)[1]), 3);
  // The same code stands for a face named twice and for a body that has more faces than the two.
  EXPECT_EQ(check(three, three->GetCells(2)[1], three->GetCells(2)[2]), 3);
  const ZorListPtrZorCell sides = box->GetCells(2);
  ZorListPtrZorCell corner(sides[1]);
  corner.Append(sides[3]);
  // The body holds just the two sides, because the whole box would already be refused for its
  // number of faces.
  EXPECT_EQ(check(BodyOf(corner), sides[1], sides[3]), 4);
  EXPECT_FALSE(ZorCreateTopConcatenateSurOperator(Factory, &Data, two, two->GetCells(2)[1], nullptr));

  // A stranger, faces apart, and a list that takes a surface of the one before.
  const ZorListPtrZorFace all = three->GetCells<ZorFace>();
  ZorListPtrZorFace strange(all[1]), whole = all;
  strange.Append(two->GetCells<ZorFace>()[1]);
  const ZorListPtrZorFace lists[] = {strange, whole, whole};
  EXPECT_FALSE(ZorCreateTopConcatenateSurOperator(Factory, &Data, three, 0, lists));
  const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Data, three, 3, lists));
  // Run counts the lists that were not joined, here all three. The face all[1] is in each of them,
  // and the first list also has a face from another body.
  EXPECT_EQ(joining->Run(), 3);
  EXPECT_EQ(joining->GetResult(), three);
}

TEST_F(FaceConcatenation, EveryRefusalHasItsCode) {
  ZorNurbsSurface* const sheet = MakeSheet();
  const ZorSurLimits low({0, 0}, {2, 3}), high({2, 0}, {4, 3});
  const auto assemble = [&](ZorBody* first, ZorBody* second) {
    ZorListPtrZorBody pieces(first);
    pieces.Append(second);
    const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(Factory, &Data, pieces));
    assembly->Run();
    return assembly->GetResult();
  };
  ZorBody* const three = CutSheet(sheet, 3, 1, 1);
  const ZorListPtrZorCell thirds = three->GetCells(2);
  // In a row of three the middle piece shares edges with two others and each end with one.
  // Counting neighbours finds the ends whatever order the seed has given the faces.
  ZorListPtrZorCell ends;  // those that the middle one parts
  for (ZorCell* third : thirds) {
    int neighbours = 0;
    for (ZorCell* other : thirds)
      for (ZorCell* edge : third->GetBoundary(1)) neighbours += other != third && other->GetBoundary(1).Locate(edge) > 0;
    if (neighbours == 1) ends.Append(third);
  }
  ASSERT_EQ(ends.Size(), 2);
  const ZorCellUse apart[] = {{ends[1], 1, nullptr}, {ends[2], 1, nullptr}};
  // The same two ends that do not touch, once as two shells and once in a single shell, which lead
  // to the different codes 1 and 7 below.
  ZorBody *const twoSkins = Factory->CreateBody(), *const inOneShell = Factory->CreateBody();
  for (const ZorCellUse& end : apart) twoSkins->AddDomain(ZorTopBuilder(Factory).CreateShell({&end, 1}));
  inOneShell->AddDomain(ZorTopBuilder(Factory).CreateShell(apart));
  // Code 2 is for edges in place of faces. For code 5 both faces stand on the sheet itself. For
  // code 6 the second has a surface of its own, while the first covers only u from 0 to 2 of a
  // surface that goes on to 4.
  const struct {
    int Code;
    ZorBody* Body;
  } cases[] = {{1, twoSkins},
               {2, Polyline({{0, 0, 0}, {1, 0, 0}, {2, 1, 0}})},
               {5, assemble(SkinOn(sheet, &low), SkinOn(sheet, &high))},
               {6, assemble(SkinOn(sheet, &low), SkinOn(CutOut(sheet, 2, 4, 0, 3, 0)))},
               {7, inOneShell}};
  for (const auto& [code, body] : cases) {
    // The polyline has no faces, so its edges are handed over instead.
    const ZorListPtrZorCell cells = body->GetCells(code == 2 ? 1 : 2);
    const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Data, body, cells[1], cells[2]));
    EXPECT_EQ(joining->CheckConcatenation(), code);
    EXPECT_EQ(joining->Run(), 1);
    EXPECT_FALSE(joining->GetResult());
  }
  const ZorListPtrZorFace faces = three->GetCells<ZorFace>();
  // cases[1] is the polyline. The operator can be created with faces that are not in its body; the
  // error comes from Run.
  const Operator onWire(ZorCreateTopConcatenateSurOperator(Factory, &Data, cases[1].Body, 1, &faces));
  EXPECT_EQ(ErrorOf([&] { onWire->Run(); }), "TopOpIntInvalidInput the body has wires beside its faces");
}

// A square in the corner of an L is no neighbour on a grid. Two squares beside them are, and are joined all the same.
TEST_F(FaceConcatenation, OneListMayFailAlone) {
  std::vector<ZorVertex*> corners;
  ZorTopBuilder builder(Factory);
  for (const auto& [x, y] :
       {std::pair(0, 0), {20, 0}, {20, 10}, {10, 10}, {10, 20}, {0, 20}, {20, 20}, {30, 0}, {30, 10}, {40, 0}, {40, 10}})
    corners.push_back(builder.CreateVertex(ZorMathPoint(x, y, 0)));
  std::vector<ZorEdge*> edges;
  ZorListPtrZorCell cells;
  ZorListPtrZorFace lists[2];
  int next = 0;
  // The L comes first, then the square from (10, 10) to (20, 20), which touches it along two
  // edges. The other two squares lie side by side from x = 20 to 40.
  for (const std::vector<int>& sides : {std::vector{0, 1, 2, 3, 4, 5}, {3, 2, 6, 4}, {1, 7, 8, 2}, {7, 9, 10, 8}}) {
    std::vector<ZorVertex*> round;
    for (const int corner : sides) round.push_back(corners[static_cast<std::size_t>(corner)]);
    ZorFace* const face = MakePolygon(Factory, round, edges);
    cells.Append(face);
    // next / 2 puts faces 0 and 1 into the first list and 2 and 3 into the second.
    lists[next++ / 2].Append(face);
  }
  ZorBody* const skin = BodyOf(cells);
  const Operator joining(ZorCreateTopConcatenateSurOperator(Factory, &Reported, skin, 2, lists));
  // One of the two lists fails, yet the result holds the work of the other: four faces become
  // three. A code other than 0 therefore does not mean that nothing has changed.
  EXPECT_EQ(joining->Run(), 1);
  EXPECT_EQ(joining->GetResult()->GetCells(2).Size(), 3);
  ExpectKnownOrigins(joining->GetResult(), skin);
}

TEST_F(FaceConcatenation, IsTheSameInAnotherProcess) {
  ZorNurbsSurface* const sheet = MakeSheet();
  ZorBody *const two = CutSheet(sheet, 2, 1, 1), *const grid = CutSheet(sheet, 2, 2, 2);
  const ZorListPtrZorFace faces = grid->GetCells<ZorFace>();
  const Operator pair(ZorCreateTopConcatenateSurOperator(Factory, &Data, two, two->GetCells(2)[1], two->GetCells(2)[2]));
  const Operator list(ZorCreateTopConcatenateSurOperator(Factory, &Reported, grid, 1, &faces));
  // The same grid as two strips.
  const auto meetsFirst = [&](ZorFace* face) {
    return std::ranges::any_of(face->GetBoundary(1), [&](ZorCell* edge) { return faces[1]->GetBoundary(1).Locate(edge) > 0; });
  };
  // In a grid of two by two a face has two neighbours and one piece diagonally across. If faces[2]
  // is the diagonal one, faces[3] must be a neighbour, and the two that remain form the other
  // strip.
  const int neighbour = meetsFirst(faces[2]) ? 2 : 3;
  ZorListPtrZorFace strips[2];
  for (int i = 1; i <= 4; i++) strips[i == 1 || i == neighbour ? 0 : 1].Append(faces[i]);
  const Operator lists(ZorCreateTopConcatenateSurOperator(Factory, &Data, grid, 2, strips));
  // Three runs give the three operations in the report. The second and the third both start from
  // grid, which works because a run leaves its input as it was.
  const std::string report = ReplayElsewhere([&] {
    pair->Run();
    list->Run();
    lists->Run();
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(lists->GetResult()->GetCells(2).Size(), 2);
  EXPECT_EQ(report, "3 the same, 0 different, 0 refused");
}
