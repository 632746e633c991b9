/*
 * Tests an operator that grows a chain of edges from one starting edge until something stops it at
 * either end. Each test builds a small wire, solid or open skin, makes the operator with Create(),
 * sets continuity, reference face, boundary mode or tolerances, and lets Run() collect the chain
 * and the two reasons for stopping. The settings must come before the run, but one operator can be
 * changed and run again. The last two tests check that a recorded run gives the same chain when it
 * is loaded or replayed.
 */
#include "ZorTopEdgePropagation.h"
#include "library/BasicTopology/Fixture.h"
#include "support/Replay.h"
#include "support/Solids.h"

class EdgePropagation : public BasicTopology {
 protected:
  struct Chain {
    int Edges;
    int Start, End;  // why it ends
    // For a Corner this is the angle between the tangents, in radians.
    double StartValue = 0, EndValue = 0;
  };
  // Uses EXPECT and not ASSERT, since a fatal assertion needs a function that returns void. It
  // also checks that the result is one wire whose neighbouring edges share a vertex.
  static Chain Run(ZorTopEdgePropagation& ioPropagation) {
    ioPropagation.Run();
    int codes[2];
    double values[2];
    ioPropagation.GetDiagnoses(codes, values);
    const ZorBody* const result = ioPropagation.GetResult();
    EXPECT_EQ(result->GetNumberOfDomains(), 1);
    const ZorDomain* const wire = result->GetDomain(1);
    // In travel order, whichever way it was found.
    for (int i = 1; i < wire->GetNumberOfCells(); i++) {
      // Gives the vertex where travel leaves the edge for sense 1, and where it enters for sense
      // -1. An edge with orientation -1 is travelled backwards, so it is left at its start vertex.
      const auto endOf = [&](int cell, short sense) {
        short orientation = 1;
        const auto* const edge = static_cast<const ZorEdge*>(wire->GetCell(cell, &orientation));
        return orientation == sense ? edge->GetEndVertex() : edge->GetStartVertex();
      };
      // Compares vertex pointers, so two vertices at the same place would not pass. A chain of one
      // edge has nothing to compare, and the joint that closes a loop is not looked at.
      EXPECT_EQ(endOf(i, 1), endOf(i + 1, -1));
    }
    return {wire->GetNumberOfCells(), codes[0], codes[1], values[0], values[1]};
  }
  std::unique_ptr<ZorTopEdgePropagation> Create(ZorBody* iBody, ZorEdge* iEdge) {
    return std::unique_ptr<ZorTopEdgePropagation>(ZorCreateTopEdgePropagation(Factory, &Reported, iBody, iEdge));
  }
  // Finds an edge by the point halfway through its parameter range, which on a straight edge is
  // its middle. Gives null when no edge fits, so the coordinates must match the solid exactly.
  static ZorEdge* EdgeAt(const ZorBody* iBody, const ZorMathPoint& iMiddle) {
    for (ZorEdge* edge : iBody->GetCells<ZorEdge>()) {
      ZorCrvParam middle;
      middle.SetParam(0.5, edge->GetLimits());
      if (edge->GetEdgeCurve()->Eval(middle).Point.DistanceTo(iMiddle) < 1e-6) return edge;
    }
    return nullptr;
  }
};

TEST_F(EdgePropagation, FollowsAWireUntilItBreaks) {
  // Two straight edges in line, a corner of 30 degrees, and one more.
  const double turn = ZorPI / 6;
  ZorBody* const wire = Polyline({{0, 0, 0}, {10, 0, 0}, {20, 0, 0}, {20 + 10 * std::cos(turn), 10 * std::sin(turn), 0}});
  const std::unique_ptr<ZorTopEdgePropagation> propagation = Create(wire, wire->GetCells<ZorEdge>()[1]);
  Chain chain = Run(*propagation);
  EXPECT_EQ(chain.Edges, 3);
  EXPECT_EQ(chain.Start, ZorTopEdgePropagation::NothingThere);
  EXPECT_EQ(chain.End, ZorTopEdgePropagation::NothingThere);
  // Without this the 30 degree corner was passed; now the chain must end there, after the two
  // edges in line.
  propagation->SetContinuity(1);
  chain = Run(*propagation);
  EXPECT_EQ(chain.Edges, 2);
  EXPECT_EQ(chain.End, ZorTopEdgePropagation::Corner);
  EXPECT_NEAR(chain.EndValue, turn, 1e-9);
}

// A line goes on into an arc of radius 5 with the same tangent, but another curvature.
TEST_F(EdgePropagation, TellsCurvaturesApart) {
  // The box ends at x = 20, where the cylinder of radius 5 rounds it off across its full width of
  // 10. The long sides therefore run into the arc without a corner.
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, Fuse(MakeBox({0, -5, 0}, {20, 5, 4}), MakeCylinder({20, 0, 0}, 5, 4)));
  ZorEdge* const edge = EdgeAt(solid, {10, 5, 4});
  ASSERT_TRUE(edge);
  ZorFace* const top = CellsAtHeight<ZorFace>(solid, 4)[1];
  const std::unique_ptr<ZorTopEdgePropagation> propagation = Create(solid, edge);
  propagation->SetReferenceFace(top, 1);
  propagation->SetContinuity(1);
  const Chain smooth = Run(*propagation);
  // At least 3, so that the round end may consist of more than one edge.
  EXPECT_GE(smooth.Edges, 3);  // both long sides and the round end between them
  EXPECT_EQ(smooth.Start, ZorTopEdgePropagation::Corner);
  // The chain stops where a long side meets the straight short side at x = 0, at a right angle.
  EXPECT_NEAR(smooth.StartValue, ZorPIBY2, 1e-9);
  propagation->SetContinuity(2);
  const Chain curved = Run(*propagation);
  EXPECT_EQ(curved.Edges, 1);
  // The line has curvature 0 and the arc 1/5. Which end of the chain touches the arc depends on
  // the direction of the edge, so either may report it.
  EXPECT_TRUE(curved.Start == ZorTopEdgePropagation::Curvature || curved.End == ZorTopEdgePropagation::Curvature);
}

TEST_F(EdgePropagation, GoesRoundAFaceAndAFreeBorder) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {3, 4, 5}));
  const std::unique_ptr<ZorTopEdgePropagation> round = Create(solid, EdgeAt(solid, {1.5, 0, 5}));
  round->SetReferenceFace(CellsAtHeight<ZorFace>(solid, 5)[1], 1);
  const Chain loop = Run(*round);
  EXPECT_EQ(loop.Edges, 4);
  EXPECT_EQ(loop.Start, ZorTopEdgePropagation::Closed);
  EXPECT_EQ(loop.End, ZorTopEdgePropagation::Closed);

  // Without its top the box has one free border.
  ZorListPtrZorCell open = solid->GetCells(2);
  ZorFace* const top = CellsAtHeight<ZorFace>(solid, 5)[1];
  // Five faces stay, and the four upper edges now belong to one face each. That makes them the
  // free border that boundary mode follows without a reference face.
  open.Remove(top);
  ZorBody* const skin = BodyOf(open);
  const std::unique_ptr<ZorTopEdgePropagation> border = Create(skin, EdgeAt(skin, {1.5, 0, 5}));
  border->SetBoundaryMode(1);
  EXPECT_EQ(Run(*border).Edges, 4);
  // A bottom edge lies between two faces, and neither a reference face nor boundary mode says
  // which way to go.
  EXPECT_EQ(ErrorOf([&] { Create(skin, EdgeAt(skin, {1.5, 0, 0}))->Run(); }), "TopOpIntRefFaceNeeded_ERR_8000");
  const std::unique_ptr<ZorTopEdgePropagation> inner = Create(skin, EdgeAt(skin, {1.5, 0, 0}));
  inner->SetReferenceFace(CellsAtHeight<ZorFace>(skin, 0)[1], 1);
  inner->SetBoundaryMode(1);
  // Only Run() is wrapped, so the setters must accept this combination and the error has to come
  // from the run.
  EXPECT_EQ(ErrorOf([&] { inner->Run(); }), "TopOpIntInitialEdgeNotOnBorder_ERR_8001");
}

TEST_F(EdgePropagation, StopsWhereItForksAndPassesShortEdges) {
  ZorTopBuilder builder(Factory);
  // The middle edge is only 0.0005 long, and the chain must go through it to reach 3 edges.
  ZorBody* const stem = Polyline({{0, 0, 0}, {10, 0, 0}, {10.0005, 0, 0}, {20, 0, 0}});
  const std::unique_ptr<ZorTopEdgePropagation> propagation = Create(stem, stem->GetCells<ZorEdge>()[1]);
  propagation->SetContinuity(1);
  EXPECT_EQ(Run(*propagation).Edges, 3);

  ZorListPtrZorCell edges = stem->GetCells(1);
  ZorVertex* const fork = stem->GetCells<ZorEdge>()[3]->GetEndVertex();
  for (const double side : {-1.0, 1.0}) {
    ZorBody* const branch = Polyline({{20, 0, 0}, {30, side, 0}});
    auto* const edge = branch->GetCells<ZorEdge>()[1];
    // Each branch comes with its own vertex at (20, 0, 0). Putting the stem's last vertex in its
    // place makes three edges meet in one vertex, which is the fork.
    edge->SetEnds(fork, edge->GetStartParam(), edge->GetEndVertex(), edge->GetEndParam());
    edges.Append(edge);
  }
  ZorBody* const tree = BodyOf(edges);
  // The temporary operator lives until the end of this statement, which is enough because Chain
  // holds only numbers.
  const Chain forked = Run(*Create(tree, tree->GetCells<ZorEdge>()[1]));
  EXPECT_EQ(forked.Edges, 3);
  EXPECT_EQ(forked.End, ZorTopEdgePropagation::SeveralWays);
}

TEST_F(EdgePropagation, RefusesStrangersAndWildTolerances) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {3, 4, 5}));
  ZorBody* const wire = Polyline({{0, 0, 0}, {1, 0, 0}});
  ZorEdge* const edge = wire->GetCells<ZorEdge>()[1];
  // A missing edge gives null without an error, while an edge from another body raises one.
  EXPECT_FALSE(ZorCreateTopEdgePropagation(Factory, &Data, wire, nullptr));
  EXPECT_EQ(ErrorOf([&] { ZorCreateTopEdgePropagation(Factory, &Data, solid, edge); }), "TopOpIntInvalidInput");
  const std::unique_ptr<ZorTopEdgePropagation> propagation = Create(wire, edge);
  EXPECT_EQ(ErrorOf([&] { propagation->SetReferenceFace(solid->GetCells<ZorFace>()[1], 1); }), "TopOpIntInvalidInput");
  const struct {
    int Kind;
    double Value;
    bool IsGood;
  } cases[] = {{0, 0.05, true}, {0, 1, false}, {1, 0.02, true}, {1, 0.5, false}, {2, 0.5, true}, {2, 1.5, false}, {3, 1, false}};
  for (const auto& [kind, value, isGood] : cases)
    EXPECT_EQ(ErrorOf([&] { propagation->SetTolerance(kind, value); }),
              isGood ? "" : "TopOpIntInvalidTolerance_ERR_8002 " + std::to_string(kind));
}

// A value out of range is refused, but stays: the recorded run had it, too.
TEST_F(EdgePropagation, RecordsKeepRefusedTolerances) {
  const double turn = 0.3;
  ZorBody* const wire = Polyline({{0, 0, 0}, {10, 0, 0}, {10 + 10 * std::cos(turn), 10 * std::sin(turn), 0}});
  const std::unique_ptr<ZorTopEdgePropagation> propagation = Create(wire, wire->GetCells<ZorEdge>()[1]);
  propagation->SetContinuity(1);
  // The corner of 0.3 lies under the refused 0.5, so the chain of 2 edges below shows that the
  // value is in use.
  EXPECT_NE(ErrorOf([&] { propagation->SetTolerance(1, 0.5); }), "");
  EXPECT_EQ(Run(*propagation).Edges, 2);
  ZorQelStream stream(Factory);
  // Has to come before WriteInput(), which writes the input that the reader then loads.
  propagation->RequireDefinitionOfInputAndOutputObjects();
  propagation->WriteInput(stream);
  ZorQelStream reader(stream.GetBytes(), Factory);
  std::unique_ptr<ZorTopEdgePropagation> loaded;
  EXPECT_EQ(ErrorOf([&] { loaded.reset(ZorLoadTopEdgePropagation(reader)); }), "");
  ASSERT_TRUE(loaded);
  // Again 2 edges, which needs the refused tolerance to survive writing and loading.
  EXPECT_EQ(Run(*loaded).Edges, 2);
}

TEST_F(EdgePropagation, IsTheSameInAnotherProcess) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {3, 4, 5}));
  const std::unique_ptr<ZorTopEdgePropagation> round = Create(solid, EdgeAt(solid, {1.5, 0, 5}));
  // Takes the face with -1, where the test of the closed loop above takes it with 1.
  round->SetReferenceFace(CellsAtHeight<ZorFace>(solid, 5)[1], -1);
  // Only the run happens inside the replay; the solid and the settings are made beforehand. An
  // empty report leads to a skip, not to a failure.
  const std::string report = ReplayElsewhere([&] { round->Run(); });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "1 the same, 0 different, 0 refused");
}
