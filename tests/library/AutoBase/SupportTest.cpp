/*
 * Groups the faces of a body into supports and checks their borders, the links between them and
 * the errors and warnings that linking raises. A body becomes an operation, either through Treat,
 * which brings its supports along, or through MakeOperation, after which the tests add supports
 * themselves. Connect then builds the graph of links over that operation, and the tests read it by
 * pair, by neighbour list or as totals per link kind. The radii, the data for single edges and the
 * oracle are shared through the fixture, so a test fills them before it calls Connect and takes
 * errors off the oracle afterwards.
 */
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoBase/ZorAutoFilletRadiiSpecification.h"
#include "RecognitionFixture.h"
#include "support/Bodies.h"

namespace {

class Supports : public Recognition {
 protected:
  Supports() {
    // The two radii differ so that a test can tell from a link which of them it received.
    Radii.SetConvexRadius(3);
    Radii.SetConcaveRadius(5);
  }
  // Supports in iLinked also link those of their neighbours that share no edge. The result keeps
  // working on ioOperation and the fixture's radii, so a test holds both while it uses the
  // connexion.
  std::unique_ptr<ZorAutoBasePolyLineSupportConnexion> Connect(ZorAutoBaseAtomicOperation& ioOperation,
                                                               const ZorListPtrZorAutoBasePolyLineSupport& iLinked = {}) {
    auto connexion = std::make_unique<ZorAutoBasePolyLineSupportConnexion>(&Oracle, &Radii);
    // Everything the graph depends on is set before Build, which fills it.
    connexion->SetSupports(iLinked);
    connexion->SetRadiusData(RadiusData);
    connexion->Build(&ioOperation, true);
    EXPECT_TRUE(connexion->IsGraphFilled());
    return connexion;
  }
  // How many links of each kind there are, -1 to 1; each in both directions.
  static std::array<int, 3> CountLinks(ZorAutoBaseAtomicOperation& iOperation, ZorAutoBasePolyLineSupportConnexion& iConnexion) {
    // Kinds start at -1, so kind + 1 is the index: concave links are counted in 0, mixed ones in 1
    // and convex ones in 2.
    std::array<int, 3> counts{};
    for (int i = 1; i <= iOperation.GetNumberOfPolyLineSupports(); i++) {
      ZorListPtrZorAutoBasePolyLineSupport neighbours;
      ZorRawCollint kinds;
      iConnexion.GetNeighbourSupportsAndLinkKinds(iOperation.GetPolyLineSupport(i), neighbours, kinds);
      for (int j = 1; j <= neighbours.Size(); j++) {
        counts[static_cast<std::size_t>(kinds[j] + 1)]++;
        // Asks again from the neighbour's side, since a link must have the same kind in both
        // directions.
        EXPECT_EQ(iConnexion.GetFaceLinkKind(neighbours[j], iOperation.GetPolyLineSupport(i)), kinds[j]);
      }
    }
    return counts;
  }
  // Compares bounding boxes, not the faces themselves, and returns the first hit. A point must
  // therefore lie in the box of one face alone, away from edges; a hole in a face does not keep
  // its box from matching. Gives null if nothing matches.
  ZorAutoBasePolyLineSupport* SupportAt(ZorAutoBaseAtomicOperation& iOperation, const ZorMathPoint& iInside) {
    for (int i = 1; i <= iOperation.GetNumberOfPolyLineSupports(); i++)
      for (const ZorFace* const face : iOperation.GetPolyLineSupport(i)->GetBody(&Context)->GetCells<ZorFace>()) {
        const ZorMathBox& box = face->GetBoundingBox();
        if (box.IsContaining(iInside, 0.01) && face->GetArea() > 0) return iOperation.GetPolyLineSupport(i);
      }
    return nullptr;
  }

  // Its key, and how many edges it is about.
  std::string TakeError() {
    // Taking the error off the oracle lets a later call see only what came after. Without an error
    // the text is empty.
    ZorError* const error = Oracle.TakeAttachedError();
    if (!error) return "";
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    static_cast<ZorTopOpInError*>(error)->GetDiagnosisList(diagnoses, 1);
    ZorListPtrZorBody first, second;
    diagnoses[1]->GetLocation(first, second, 1);
    // Key and count are copied into the text before the error is flushed.
    const std::string text = std::string(error->GetMsgId()) + " blames " + std::to_string(first[1]->GetCells(1).Size());
    error->Flush();
    return text;
  }

  // Each connexion gets its address, so it has to outlive them.
  ZorAutoFilletRadiiSpecification Radii;
  // Empty unless a test appends a radius for a single edge, which then replaces the general one on
  // that edge's link.
  ZorListPtrZorAutoFilletRadiusData RadiusData;
};

TEST_F(Supports, OfACubeHaveFourNeighbours) {
  const auto operation = Treat(MakeBox({0, 0, 0}, {30, 20, 10}));
  ASSERT_EQ(operation->GetNumberOfPolyLineSupports(), 6);
  double area = 0;
  for (int i = 1; i <= 6; i++) {
    ZorAutoBasePolyLineSupport* const support = operation->GetPolyLineSupport(i);
    EXPECT_EQ(support->GetNumber(), i);
    EXPECT_EQ(support->GetBorderEdges().Size(), 4);
    EXPECT_FALSE(support->HasFreeBorder() || support->HasInnerSharpEdges());
    EXPECT_TRUE(support->HasUniformBorderSharpness());
    area += support->GetArea();
    ZorFace* const face = support->GetBody(&Context)->GetCells<ZorFace>()[1];
    EXPECT_EQ(ZorAutoBasePolyLineSupport::GetFromFace(face), support);
    // A second request must return the same body and not build another.
    EXPECT_EQ(support->GetBody(&Context), support->GetBody(&Context));
  }
  // 2 * (30 * 20 + 30 * 10 + 20 * 10) = 2200, so no face is missing or counted twice.
  EXPECT_NEAR(area, 2200, 1e-9);

  const auto connexion = Connect(*operation);
  // Six faces with four neighbours each give 24 directed links, all convex.
  EXPECT_EQ(CountLinks(*operation, *connexion), (std::array{0, 0, 24}));
  EXPECT_EQ(connexion->GetVertexGroups().GetNbGroups(), 8);
  const ZorAutoFilletFaceLink* const link =
      connexion->GetFaceLink(SupportAt(*operation, {15, 10, 0}), SupportAt(*operation, {15, 0, 5}));
  ASSERT_NE(link, nullptr);
  EXPECT_EQ(link->GetFirstRadius(), 3);
  EXPECT_EQ(link->GetSecondRadius(), 5);
  // Opposite faces share no edge, and no support was passed to link them through.
  EXPECT_EQ(connexion->GetFaceLink(SupportAt(*operation, {15, 10, 0}), SupportAt(*operation, {15, 10, 10})), nullptr);
}

TEST_F(Supports, ThroughACommonNeighbourAreLinkedToo) {
  const auto operation = Treat(MakeBox({0, 0, 0}, {30, 20, 10}));
  ZorAutoBasePolyLineSupport *const side = SupportAt(*operation, {15, 0, 5}), *const bottom = SupportAt(*operation, {15, 10, 0}),
                                    *const top = SupportAt(*operation, {15, 10, 10});
  // The side touches bottom, top, left and right. Bottom and top do not touch each other, nor do
  // left and right, so these two pairs gain a link: 24 + 2 * 2 = 28.
  const auto connexion = Connect(*operation, side);
  ASSERT_NE(connexion->GetFaceLink(bottom, top), nullptr);
  EXPECT_TRUE(connexion->GetFaceLink(bottom, top)->IsThroughCommonNeighbour());
  EXPECT_EQ(connexion->GetFaceLinkKind(top, bottom), 1);
  EXPECT_EQ(CountLinks(*operation, *connexion), (std::array{0, 0, 28}));  // the side has two pairs of them
}

// A block on a plate.
TEST_F(Supports, KnowConvexFromConcave) {
  const auto operation = Treat(Fuse(MakeBox({0, 0, 0}, {100, 100, 10}), MakeBox({30, 30, 10}, {70, 70, 40})));
  // Six faces of the plate, four walls and the top of the block; its underside disappears in the
  // fusion.
  ASSERT_EQ(operation->GetNumberOfPolyLineSupports(), 11);
  ZorAutoBasePolyLineSupport *const plate = SupportAt(*operation, {5, 5, 10}), *const wall = SupportAt(*operation, {30, 50, 30});
  // The plate's outer edges are convex, but those at the foot of the block are concave.
  EXPECT_FALSE(plate->HasUniformBorderSharpness());
  ZorListPtrZorEdge common;
  ZorListPtrZorVertex ends;
  plate->GetCommonBorderEdges(wall, common, &ends);
  ASSERT_EQ(common.Size(), 1);
  EXPECT_EQ(ends.Size(), 2);

  ZorAutoFilletRadiusData radius;
  radius.Edge = common[1];
  radius.Radius = 7;
  // Has to be in the list before Connect, which hands the list to the graph.
  RadiusData.Append(&radius);
  const auto connexion = Connect(*operation);
  // The four edges at the foot give 8 directed concave links. The convex ones are the 12 edges of
  // the plate and 8 of the block, four upright and four at the top.
  EXPECT_EQ(CountLinks(*operation, *connexion), (std::array{8, 0, 2 * (12 + 8)}));
  EXPECT_EQ(connexion->GetFaceLinkKind(plate, wall), -1);
  EXPECT_EQ(connexion->GetFaceLink(wall, plate)->GetFirstRadius(), 3);
  // The 7 given for the common edge replaces the general concave radius 5, while the first radius
  // stays 3.
  EXPECT_EQ(connexion->GetFaceLink(wall, plate)->GetSecondRadius(), 7);
  ZorListPtrZorAutoBasePolyLineSupport convex;
  connexion->GetNeighbourSupports(plate, convex, 1);
  // Only the plate's four outer sides count here, because the walls of the block meet it in
  // concave edges.
  EXPECT_EQ(convex.Size(), 4);
}

// All walls of a block on a plate, and what is level on both: inner edges at the foot, outer ones at the top.
TEST_F(Supports, WithBothKindsOfEdgesHaveAMixedLink) {
  const auto operation = MakeOperation(
      ZorCreateBodyFromShape(Factory.get(), Fuse(MakeBox({0, 0, 0}, {100, 100, 10}), MakeBox({30, 30, 10}, {70, 70, 40}))));
  ZorPersistentSkin* const skin = operation->GetPersistentSkin();
  ZorListPtrZorPersistentFace all, walls, level;
  skin->GetAllFaces(all);
  for (ZorPersistentFace* const face : all) {
    const ZorMathBox& box = face->GetFaceRepresentation(&Context, skin)->GetBoundingBox();
    // The plate's sides and underside start at 0 and drop out. Of the rest, the walls are 30 high
    // and the two level faces have no height.
    if (box.GetLow().Z > 9) (box.GetHigh().Z - box.GetLow().Z > 1 ? walls : level).Append(face);
  }
  ASSERT_EQ(walls.Size(), 4);
  ASSERT_EQ(level.Size(), 2);
  AddSupport(*operation, walls);
  AddSupport(*operation, level);
  const auto connexion = Connect(*operation);
  // One pair of supports, seen from both ends. Its four concave and four convex edges make the
  // kind 0.
  EXPECT_EQ(CountLinks(*operation, *connexion), (std::array{0, 2, 0}));
  ZorListPtrZorAutoBasePolyLineSupport concave;
  connexion->GetNeighbourSupports(operation->GetPolyLineSupport(1), concave, -1);
  EXPECT_EQ(concave.Size(), 1) << "both kinds count as each";
}

TEST_F(Supports, SeeFreeBorders) {
  const auto box = Treat(MakeBox({0, 0, 0}, {30, 20, 10}));
  // One face taken out of the box and treated by itself has nothing on the other side of its four
  // edges.
  const auto sheet = Treat(SupportAt(*box, {15, 10, 0})->GetBody(&Context));
  ASSERT_EQ(sheet->GetNumberOfPolyLineSupports(), 1);
  const ZorAutoBasePolyLineSupport* const support = sheet->GetPolyLineSupport(1);
  EXPECT_TRUE(support->HasFreeBorder());
  EXPECT_EQ(support->GetFreeBorderEdges().Size(), 4);
  EXPECT_FALSE(support->HasUniformBorderSharpness());
  ZorListPtrZorFace faces;
  support->GetFreeBorderFaces(faces);
  // The face is listed once although four of its edges are free.
  EXPECT_EQ(faces.Size(), 1);
}

TEST_F(Supports, WithSharpEdgesInsideTellThem) {
  const auto box = Treat(MakeBox({0, 0, 0}, {30, 20, 10}));
  ZorPersistentSkin* const skin = box->GetPersistentSkin();
  ZorListPtrZorPersistentFace faces;
  skin->GetAllFaces(faces);
  // The repeated face must be dropped, so seven entries leave six faces.
  faces.Append(faces[1]);
  ZorAutoBasePolyLineSupport whole(&Oracle, skin, skin->GetShell(&Context));
  whole.SetFaces(faces);
  EXPECT_EQ(whole.GetFaces().Size(), 6);
  // With the whole box in one support, its 12 edges have that support on both sides: none is
  // border and all are inner.
  EXPECT_EQ(whole.GetBorderEdges().Size(), 0);
  ZorListPtrZorEdge inner;
  whole.GetInnerSharpEdges(inner);
  EXPECT_EQ(inner.Size(), 12);
}

TEST_F(Supports, ThatAreNotManifoldAttachAnError) {
  const auto operation = MakeOperation(MakePages(Factory.get(), {0, 2, 4}, {1, 1, 1}));
  ZorListPtrZorPersistentFace faces;
  operation->GetPersistentSkin()->GetAllFaces(faces);
  ASSERT_EQ(faces.Size(), 3);
  AddSupport(*operation, faces[1]);
  // A single face is still fine; the error comes with the support that holds all three.
  EXPECT_TRUE(Oracle.NoErrorAttached());
  AddSupport(*operation, faces);
  EXPECT_EQ(TakeError(), "TopOpInAutoFilletNonManifold_ERR_8061 blames 1");
}

// Two boxes side by side, each face a support: where both halves of a wall meet there is no edge to round.
TEST_F(Supports, ThatMeetSmoothlyAttachAnError) {
  const auto operation = MakeOperation(
      ZorCreateBodyFromShape(Factory.get(), Fuse(MakeBox({0, 0, 0}, {50, 50, 50}), MakeBox({50, 0, 0}, {100, 50, 50}))));
  ZorListPtrZorPersistentFace faces;
  operation->GetPersistentSkin()->GetAllFaces(faces);
  ASSERT_EQ(faces.Size(), 10);
  for (ZorPersistentFace* const face : faces) AddSupport(*operation, face);
  // Passing a support to link through shows that the smooth edges add no links of that sort
  // either.
  const auto connexion = Connect(*operation, operation->GetPolyLineSupport(1));
  EXPECT_EQ(TakeError(), "TopOpInAutoFilletLivingDeadEdge_6129 blames 4");
  // Two cubes have 24 edges, of which four coincide, leaving 20. Four of these are smooth, so 16
  // carry a link in both directions.
  EXPECT_EQ(CountLinks(*operation, *connexion), (std::array{0, 0, 2 * 16})) << "and none through common neighbours";
}

// A plate thinner than two balls: its large faces look at each other, but only neighbours count.
TEST_F(Supports, TooCloseAreReported) {
  const auto operation = Treat(MakeBox({0, 0, 0}, {100, 100, 4}));
  // Returns the key of the first warning, or an empty text. The receiver has to be the master
  // before Connect runs, and the warnings reach it only once they are really sent.
  const auto warnings = [&](const ZorListPtrZorAutoBasePolyLineSupport& linked) {
    struct Receiver : ZorTopOperator {
      using ZorTopOperator::ZorTopOperator;
    } receiver(Factory.get());
    receiver.SetWarningMode(701);
    Oracle.SetMasterOperator(&receiver);
    Connect(*operation, linked);
    Oracle.ReallySendWarnings();
    ZorTopOpInError* const warning = receiver.GetWarning();
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    if (warning) warning->GetDiagnosisList(diagnoses, 1);
    std::string key = diagnoses.Size() ? diagnoses[1]->GetMsgId() : "";
    if (warning) warning->Flush();
    return key;
  };
  EXPECT_EQ(warnings({}), "");
  // Through the side, top and bottom become linked. They are 4 apart, less than the 6 that two
  // balls of radius 3 need.
  EXPECT_EQ(warnings(SupportAt(*operation, {50, 0, 2})), "TopOpInAutoFilletComputeAdjacent_ERR_8062");
}

}  // namespace
