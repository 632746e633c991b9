/*
 * Copies faces and edges out of bodies with the two extraction operators and checks the copies
 * against their originals by area, length, place, sense and history. A test gives the operator one
 * cell or a list, turns on assembly if the copies are to be joined, calls Run and then reads
 * GetResult. Two tests call the cloning steps one at a time, and the refusals compare the error
 * texts for bad input. CountOrphans is the shared check of history; the tests that use it pass
 * Reported to the operator.
 */
#include "ZorTopExtractEdge.h"
#include "ZorTopExtractFace.h"
#include "library/BasicTopology/Fixture.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorTopBuilder.h"

class Extraction : public BasicTopology {
 protected:
  // Cells of the result that the journal doesn't lead back to a cell of the input.
  int CountOrphans(const ZorBody* iResult, const ZorBody* iInput) const {
    // The journal is asked for the first ancestors of each cell of the result. A cell without any
    // ancestors is an orphan too, since any_of over an empty set is false.
    int orphans = 0;
    for (ZorCell* cell : iResult->GetCells()) {
      ZorQelJournal::Objects firsts;
      Journal->FindFirsts(cell, firsts);
      const bool isKnown = std::any_of(firsts.begin(), firsts.end(), [&](ZorGeometry* first) {
        auto* const origin = dynamic_cast<ZorCell*>(first);
        return origin && iInput->Contains(origin);
      });
      orphans += !isKnown;
    }
    return orphans;
  }
};

TEST_F(Extraction, FacesOfPartsKeepTheirArea) {
  for (const PartModel& part : PartModels()) {
    const TopoDS_Shape shape = ReadPart(part.Name);
    if (shape.IsNull()) GTEST_SKIP() << "no parts";
    ZorBody* const body = ZorCreateBodyFromShape(Factory, shape);
    const ZorListPtrZorCell faces = body->GetCells(2);
    ZorTopExtractFace extraction(Factory, &Reported, &faces, 1);
    EXPECT_EQ(extraction.Run(), 1);
    ZorBody* const skins = extraction.GetResult();
    EXPECT_EQ(skins->GetNumberOfDomains(), faces.Size());
    double area = 0;
    for (const ZorFace* face : skins->GetCells<ZorFace>()) area += face->GetArea();
    EXPECT_NEAR(area, part.Area, part.Area * 1e-4) << part.Name;
    EXPECT_EQ(CountOrphans(skins, body), 0) << part.Name;
    for (ZorCell* face : faces) EXPECT_FALSE(skins->Contains(face));
  }
}

// Copies stand for themselves: they live on when the original is gone, and bring no neighbours along.
TEST_F(Extraction, CopiesOutliveTheirOriginals) {
  // A cylinder with a blind hole from z = 5 up to its top at z = 20. Its faces close round the
  // solid, so once assembled they have to form a single closed domain.
  ZorBody* const body = ZorCreateBodyFromShape(Factory, Cut(MakeCylinder({0, 0, 0}, 10, 20), MakeCylinder({0, 0, 5}, 4, 15)));
  const int before = Factory->GetNumberOfObjects();
  const ZorListPtrZorCell faces = body->GetCells(2);
  double area = 0;
  for (const ZorFace* face : body->GetCells<ZorFace>()) area += face->GetArea();
  ZorTopExtractFace extraction(Factory, &Data, &faces, 0);
  extraction.DoFaceAssembly();
  extraction.Run();
  ZorBody* const skin = extraction.GetResult();
  EXPECT_LE(Factory->GetNumberOfObjects() - before, 3 * before);
  // The area has to be summed before this point. What the copies still needed from the body would
  // be missing in the checks that follow.
  Factory->Remove(body, 1);
  ASSERT_EQ(skin->GetNumberOfDomains(), 1);
  EXPECT_TRUE(skin->GetDomain(1)->IsClosed());
  double copied = 0;
  for (const ZorFace* face : skin->GetCells<ZorFace>()) copied += face->GetArea();
  EXPECT_NEAR(copied, area, 1e-6 * area);
}

TEST_F(Extraction, EdgesKeepPlaceAndSense) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeDrilledPlate(40, 20, 5, 3, 1));
  for (const bool isAssembled : {false, true}) {
    ZorListPtrZorCell edges = CellsAtHeight<ZorEdge>(body, 5);
    const int count = edges.Size();
    // The first edge is listed twice, after count was taken. The result must still have count
    // edges, so a repeated edge is copied once.
    edges.Append(edges[1]);
    ZorTopExtractEdge extraction(Factory, &Reported, &edges, 1);
    if (isAssembled) extraction.DoEdgeAssembly();
    extraction.Run();
    ZorBody* const wires = extraction.GetResult();
    EXPECT_EQ(wires->GetNumberOfDomains(), isAssembled ? 2 : count);  // the outline and the rim of the hole
    EXPECT_EQ(CountOrphans(wires, body), 0);
    const ZorListPtrZorEdge copies = wires->GetCells<ZorEdge>();
    ASSERT_EQ(copies.Size(), count);
    double length = 0;
    for (const ZorEdge* copy : copies) length += copy->GetLength();
    // The outline measures 2 * (40 + 20) = 120 and the rim of radius 3 measures 2 * 3 * pi.
    EXPECT_NEAR(length, 120 + 6 * ZorPI, 1e-6);
    // Copies that aren't assembled keep the order of the list, so copy i belongs to edge i. The
    // repeated edge sits at count + 1 and is left out.
    for (int i = 1; !isAssembled && i <= count; i++) {
      const auto* const edge = static_cast<const ZorEdge*>(edges[i]);
      ExpectNear(copies[i]->GetStartVertex()->GetMathPoint(), edge->GetStartVertex()->GetMathPoint());
      ExpectNear(copies[i]->GetTangent(copies[i]->GetStartParam()), edge->GetTangent(edge->GetStartParam()));
    }
  }
}

TEST_F(Extraction, EdgesStepByStep) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {4, 5, 6}));
  const ZorListPtrZorEdge rim = CellsAtHeight<ZorEdge>(body, 6);
  ZorTopExtractEdge extraction(Factory, &Reported, rim[1], 0);
  auto* const draft = Factory->CreateBody();
  // From here on CloneEdge puts its copies into draft, one domain for each edge: the four domains
  // counted below.
  extraction.SwitchDraft(draft);
  double length = 0;
  for (ZorEdge* edge : rim) length += extraction.CloneEdge(edge)->GetLength();
  EXPECT_NEAR(length, 18, 1e-9);
  EXPECT_EQ(draft->GetNumberOfDomains(), 4);
  EXPECT_EQ(CountOrphans(draft, body), 0);
  EXPECT_EQ(ErrorOf([&] { ZorTopExtractEdge::CheckOrientation(rim[1], CellsAtHeight<ZorEdge>(body, 0)[1]); }),
            "TopOpIntBadTopology");
  ZorEdgeCurve* clone = nullptr;
  extraction.CloneEdgeCurve(rim[1]->GetEdgeCurve(), clone);
  ASSERT_TRUE(clone);
  EXPECT_NE(clone, rim[1]->GetEdgeCurve());
  ExpectNear(clone->EvalPoint(1), rim[1]->GetEdgeCurve()->EvalPoint(1));
  extraction.AssembleEdges();
  // AssembleEdges has joined the four loose domains into one outline. The edge given to the
  // constructor now comes as a fifth one in a second domain, although the outline already holds a
  // copy of it.
  extraction.Run();  // adds its own edge to the outline
  EXPECT_EQ(extraction.GetResult()->GetNumberOfDomains(), 2);
  EXPECT_EQ(extraction.GetResult()->GetCells(1).Size(), 5);
}

// The copied curves of each loop follow one another round the face.
TEST_F(Extraction, FacesStepByStep) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeDrilledPlate(40, 20, 5, 3, 1));
  ZorFace* const top = CellsAtHeight<ZorFace>(body, 5)[1];
  ZorTopExtractFace extraction(Factory, &Reported, top, 0);
  const int count = top->GetOwnDomains().Size();
  ASSERT_EQ(count, 2);
  // CloneAllPCurves fills one entry for each own domain of the face, here the outline and the
  // hole, so the array must be as long as count.
  auto* const loops = new FatLoop[2];
  extraction.CloneAllPCurves(top, loops);
  extraction.UpDateLoops(loops, count);
  for (const FatLoop& loop : {loops[0], loops[1]}) {
    // Gives the end of a curve in the direction of travel: with orientation 1 the loop leaves it
    // at the high limit, otherwise at the low one. For orientation -1 and isLast, the comparison
    // true == false picks the low limit.
    const auto end = [&](int edge, bool isLast) {
      // The remainder leads from the last curve back to the first: with four curves, edge 4 is
      // edge 0.
      const auto at = static_cast<std::size_t>(edge % loop.Count);
      const ZorCrvLimits& limits = loop.ClonedLimits[at];
      return loop.ClonedPCurves[at]->EvalPoint(
          (isLast == (loop.ClonedOrientations[at] == 1) ? limits.GetHigh() : limits.GetLow()).GetValue());
    };
    EXPECT_GE(loop.Count, 2);
    for (int i = 0; i < loop.Count; i++) {
      EXPECT_NE(loop.ClonedPCurves[static_cast<std::size_t>(i)], loop.PCurves[static_cast<std::size_t>(i)]);
      ExpectNear(end(i, true), end(i + 1, false), 1e-6);
    }
  }
  ZorTopExtractFace::CleanLoops(loops, count);

  ZorFace* const copy = extraction.CloneFace(top);
  EXPECT_NEAR(copy->GetArea(), top->GetArea(), 1e-9);
  short original = 0, copied = 0;
  ZorSurface* const surface = copy->GetSurface(&copied);
  // Turning the sense of the surface and inverting the loops together gives a face that looks the
  // other way but still agrees with itself. CheckOrientation must bring back the sense of top and
  // keep the area.
  copy->SetSurface(surface, static_cast<short>(-copied));
  for (ZorDomain* loop : copy->GetOwnDomains()) loop->Invert();
  ZorTopExtractFace::CheckOrientation(copy, top);
  copy->GetSurface(&copied);
  top->GetSurface(&original);
  EXPECT_EQ(copied, original);
  EXPECT_NEAR(copy->GetArea(), top->GetArea(), 1e-9);
}

TEST_F(Extraction, RefusesEdgesAgainstTheirCurve) {
  const ZorEdge* const edge = Polyline({{0, 0, 0}, {10, 0, 0}})->GetCells<ZorEdge>()[1];
  short sense = 1;
  ZorEdgeCurve* const curve = edge->GetEdgeCurve(&sense);
  // Vertices and parameters stay in place while the sense is reversed, so the edge contradicts its
  // curve. The constructor of the operator takes it; the error comes from Run.
  ZorEdge* const turned = ZorTopBuilder(Factory).CreateEdge(curve, static_cast<short>(-sense), edge->GetStartVertex(),
                                                            edge->GetStartParam(), edge->GetEndVertex(), edge->GetEndParam());
  ZorTopExtractEdge extraction(Factory, &Data, turned, 1);
  EXPECT_EQ(ErrorOf([&] { extraction.Run(); }), "TopOpInInvalidProfileBody");
}

TEST_F(Extraction, RefusesWhatIsNoneOfIts) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {1, 2, 3}));
  const ZorListPtrZorCell faces = body->GetCells(2), edges = body->GetCells(1);
  ZorListPtrZorCell gap = edges, hole = faces;
  gap.Append(nullptr);
  hole.Insert(3, nullptr);
  const auto edgeError = [&](const ZorListPtrZorCell* list) {
    return ErrorOf([&] { ZorTopExtractEdge(Factory, &Data, list, 1); });
  };
  EXPECT_EQ(edgeError(nullptr), "InvalidArguments List of edge is NULL");
  EXPECT_EQ(edgeError(&gap), "InvalidArguments One of the Edge is NULL");
  EXPECT_EQ(edgeError(&faces), "InvalidArguments One of the cell is not an Edge");
  // The cast picks the constructor for a single edge; a bare nullptr would fit the one for a list
  // as well.
  EXPECT_EQ(ErrorOf([&] { ZorTopExtractEdge(Factory, &Data, static_cast<ZorEdge*>(nullptr), 1); }),
            "InvalidArguments Edge pointer is NULL");
  EXPECT_EQ(ErrorOf([&] { ZorTopExtractFace(Factory, &Data, &edges, 1); }), "InvalidArguments One of the cell is not a face");
  EXPECT_EQ(ErrorOf([&] { ZorTopExtractFace(Factory, &Data, static_cast<ZorFace*>(nullptr), 1); }),
            "InvalidArguments Face pointer is NULL");
  // Unlike the edge list, a list of faces may hold null: the entry is passed over, and the six
  // faces of the box come out.
  ZorTopExtractFace extraction(Factory, &Data, &hole, 1);
  extraction.Run();
  EXPECT_EQ(extraction.GetResult()->GetCells(2).Size(), 6);
}

TEST_F(Extraction, IsTheSameInAnotherProcess) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 10, 20));
  const ZorListPtrZorCell faces = body->GetCells(2), edges = body->GetCells(1);
  ZorTopExtractFace skins(Factory, &Reported, &faces, 1);
  skins.DoFaceAssembly();
  ZorTopExtractEdge wires(Factory, &Reported, &edges, 0);
  const std::string report = ReplayElsewhere([&] {
    skins.Run();
    wires.Run();
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "2 the same, 0 different, 0 refused");
}
