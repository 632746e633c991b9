/*
 * Tests poly-lines, the chains of points made from a frontier, from construction through cutting
 * to display. InitFromFrontier thins out or fills up the nodes, CreateSegmentation gives a root
 * over the line, and the Split methods cut it into pieces by couples or by confrontation side.
 * Couples hold raw pointers to points and segmentations, so the tests let them die before either.
 * Points, runs and the library's own lists count from 1, lists of pieces from 0.
 */
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineSegmentation.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "DebugSwitches.h"
#include "RecognitionFixture.h"
#include "ZorAutoBaseScan.h"
#include "mesh/ZorCldPolygon.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/CapturedOutput.h"

namespace {

using Couple = ZorAutoBasePolyPointCouple;
using Segmentation = ZorAutoBasePolyLineSegmentation;
using Runs = std::vector<std::vector<int>>;

class PolyLines : public Recognition {
 protected:
  static Runs IndicesOf(const Segmentation::List& iSegmentations) {
    Runs runs;
    for (const auto& segmentation : iSegmentations) {
      runs.emplace_back();
      for (int i = 1; i <= segmentation->GetNbPolyPoints(); i++) runs.back().push_back(segmentation->GetPolyPoint(i)->GetIndex());
    }
    return runs;
  }
  // Couples of one kind between points of two poly-lines with equal numbers.
  std::vector<std::unique_ptr<Couple>> Join(ZorAutoBasePolyLine& ioFirst, ZorAutoBasePolyLine& ioSecond,
                                            const std::vector<int>& iIndices, Segmentation& iOfFirst, Segmentation& iOfSecond) {
    // The caller has to keep the returned vector, because destroying it takes the couples out of
    // their points again.
    std::vector<std::unique_ptr<Couple>> couples;
    for (const int index : iIndices) {
      couples.push_back(std::make_unique<Couple>(&Oracle, 2));
      couples.back()->SetPoint(1, ioFirst.GetPolyPoint(index), &iOfFirst);
      couples.back()->SetPoint(2, ioSecond.GetPolyPoint(index), &iOfSecond);
      ioFirst.GetPolyPoint(index)->AddCouple(couples.back().get());
      ioSecond.GetPolyPoint(index)->AddCouple(couples.back().get());
    }
    return couples;
  }
};

TEST_F(PolyLines, LeaveOutNodesThatLieTooClose) {
  // Ten times the resolution is a hundredth.
  ZorAutoBaseFrontier frontier =
      MakeFrontier({{0, 0, 0}, {0.005, 0, 0}, {0.02, 0, 0}, {1, 0, 0}, {1.009, 0, 0}, {0, 1, 0}, {0, 0.009, 0}}, true);
  ZorAutoBasePolyLine polyLine(&Oracle, nullptr);
  polyLine.InitFromFrontier(&frontier, nullptr, false, nullptr);
  // Node 2 is 0.005 from node 1 and node 5 is 0.009 from node 4, so both drop out. The last node
  // is far from node 6 but 0.009 from node 1, which follows it on the closed line, so it goes too.
  ASSERT_EQ(polyLine.GetNbPolyPoints(), 4);
  const double places[] = {0, 0.02, 1, 0};
  for (int i = 1; i <= 4; i++) {
    ZorMathPoint point;
    polyLine.GetPolyPoint(i)->GetPoint(point);
    EXPECT_EQ(point.X, places[i - 1]);
    EXPECT_EQ(polyLine.GetPolyPoint(i)->GetIndex(), i);
    EXPECT_EQ(polyLine.GetPolyPoint(i)->GetPolyLine(), &polyLine);
  }
  EXPECT_TRUE(polyLine.GetExtractContainer()->GetSubInterval()->IsFullLoop());
}

// Of a draft: what lies on a vertex stays, and others give way; wide gaps get a point between.
TEST_F(PolyLines, OfDraftsKeepTheirVertices) {
  struct Divider : PlainContext {
    std::unique_ptr<ZorAutoBasePolyPoint> CreateIntermediatePoint(ZorAutoBasePolyPoint* iPrevious, ZorTopOracle*) override {
      auto context = std::make_unique<Divider>();
      // Starts at the previous point and adds half the way to this one: from 0.019 to 0.045 that
      // is 0.019 + 0.013 = 0.032.
      iPrevious->GetPoint(context->_Position);
      context->_Position += 0.5 * (_Position - context->_Position);
      auto point = std::make_unique<ZorAutoBasePolyPoint>();
      point->SetContext(std::move(context));
      return point;
    }
  };
  struct Node : PlainNode {
    using PlainNode::PlainNode;
    ZorAutoDraftFrontierNode* AsDraftFrontierNode() override { return reinterpret_cast<ZorAutoDraftFrontierNode*>(this); }
    std::unique_ptr<ZorAutoBasePolyPointContext> CreatePolyPointContext() const override { return std::make_unique<Divider>(); }
  };
  ZorBody* const box = ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {10, 10, 10}));
  const ZorTemporary<ZorCldPolygon> polygon(Factory->CreateCldPolygon(nullptr));
  ASSERT_EQ(TesselateInCl(box, ZorTessSettings(0.1f, 3, 1), polygon.get(), 0, 1, 0), 0);
  const ZorShell* const shell = ZorTopTools::GetShell(box, box->GetCells(2)[1]);
  // Walks the tessellated vertices until one fits. The loop has no upper bound, so the polygon
  // must hold both a vertex of the body and one without W contexts.
  const auto findPlaces = [&](bool isOnVertex) {
    for (int vertex = 1;; vertex++) {
      auto places = ZorAutoBaseUVWContextSet::NewFromTessVertex(&Oracle, polygon->GetVertexInfo(vertex), shell);
      if (isOnVertex ? places->GetVertex() != nullptr : places->GetWContexts().empty()) return places;
    }
  };
  // The third node lies on a vertex.
  for (const bool isClosed : {false, true}) {
    ZorAutoBaseFrontier frontier;
    frontier.IsClosed = isClosed;
    int number = 0;
    // Nodes 2 and 4 lie 0.0045 from the vertex node and give way to it, although node 2 comes
    // first and is 0.0145 from node 1. The gap of 0.026 after the vertex then gets a point at
    // 0.032, while the gap of 0.019 before it gets none.
    for (const double x : {0.0, 0.0145, 0.019, 0.0235, 0.045}) {
      const bool isOnVertex = ++number == 3;
      frontier.Nodes.push_back(std::make_unique<Node>(ZorMathPoint(x, 0, 0), ZorMathVector(0, 0, 1)));
      frontier.Nodes.back()->SetUVWContexts(findPlaces(isOnVertex));
    }
    ZorAutoBasePolyLine polyLine(&Oracle, nullptr);
    polyLine.InitFromFrontier(&frontier, nullptr, false, nullptr);
    std::vector<double> places;
    for (int i = 1; i <= polyLine.GetNbPolyPoints(); i++) {
      ZorMathPoint point;
      polyLine.GetPolyPoint(i)->GetPoint(point);
      // The comparison below is exact, so rounding to four places removes the noise of the halved
      // gap.
      places.push_back(std::round(point.X * 1e4) / 1e4);
    }
    // The closed line gives the same list: its closing gap from 0.045 back to 0 stays undivided.
    EXPECT_EQ(places, (std::vector<double>{0, 0.019, 0.032, 0.045}));
  }
}

TEST_F(PolyLines, KnowTheirNeighbours) {
  for (const bool isClosed : {false, true}) {
    const auto polyLine = MakePolyLine({0, 0, 0, 0}, isClosed);
    ZorAutoBasePolyPoint *const first = polyLine->GetPolyPoint(1), *const last = polyLine->GetPolyPoint(4);
    EXPECT_EQ(first->GetNeighbour(0), isClosed ? last : nullptr);
    EXPECT_EQ(polyLine->GetNeighbourPoint(last, 1), isClosed ? first : nullptr);
    EXPECT_EQ(polyLine->GetNeighbourPoint(first, 1), polyLine->GetPolyPoint(2));
    EXPECT_EQ(first->IsExtremity(), !isClosed);
    ZorMathVector chord;
    first->ComputeChordDirection(chord);
    // The chord runs from the point before to the point after. With x equal to the number, the
    // closed line goes from 4 to 2, which gives -1; the open one starts at the point itself and
    // goes from 1 to 2.
    EXPECT_EQ(chord, ZorMathVector(isClosed ? -1 : 1, 0, 0));
    const unsigned notices = ZorGetQelnullCount();
    // A direction of 2 and a fifth point in a line of four are both out of range: each call
    // returns null and adds one notice.
    EXPECT_EQ(polyLine->GetNeighbourPoint(first, 2), nullptr);
    EXPECT_EQ(polyLine->GetPolyPoint(5), nullptr);
    EXPECT_EQ(ZorGetQelnullCount(), notices + 2);
  }
}

TEST_F(PolyLines, PointsWithoutContextAnswerNothing) {
  ZorAutoBasePolyPoint point;
  const unsigned notices = ZorGetQelnullCount();
  // Without a context each of these four queries returns a fixed answer, 4 or 0, and adds one
  // notice.
  EXPECT_EQ(point.GetSegmentationKey(), 4);
  EXPECT_EQ(point.GetDraftType(), 4);
  EXPECT_EQ(point.GetNbCouples(), 0);
  EXPECT_EQ(point.GetFilletSide(), 0);
  EXPECT_EQ(ZorGetQelnullCount(), notices + 4);
  EXPECT_FALSE(point.IsDraftPoint());
}

TEST_F(PolyLines, AreCutWhereCouplesBeginAndEnd) {
  for (const bool isClosed : {false, true}) {
    const auto polyLine = MakePolyLine(std::vector<int>(8, 0), isClosed), other = MakePolyLine(std::vector<int>(8, 0), false);
    const auto whole = polyLine->CreateSegmentation(), ofOther = other->CreateSegmentation();
    Segmentation::List pieces;
    {
      const auto couples = Join(*polyLine, *other, {3, 4, 5, 6}, *whole, *ofOther);
      whole->SplitUncoupled(pieces);
      EXPECT_EQ(IndicesOf(pieces), isClosed ? (Runs{{7, 8, 1, 2}}) : (Runs{{1, 2}, {7, 8}}));
      whole->SplitCoupled(pieces);
      // Each split replaces what the list held before.
      EXPECT_EQ(IndicesOf(pieces), (Runs{{3, 4, 5, 6}}));
      EXPECT_EQ(pieces[0]->GetRoot(), whole.get());

      // Gives the partner on the other line of the coupled point nearest to one end: direction 1
      // finds the last, here 6, and -1 the first, here 3.
      const auto find = [&](int direction, const Segmentation& own, int kind) {
        return polyLine->FindCoupledPointInSubInterval(whole->GetSubInterval(), direction, &own, ofOther.get(), kind);
      };
      EXPECT_EQ(find(1, *whole, 2), other->GetPolyPoint(6));
      EXPECT_EQ(find(-1, *whole, 2), other->GetPolyPoint(3));
      EXPECT_EQ(find(1, *whole, 3), nullptr);
      // The couples were made for the root, and a search on behalf of its piece does not find
      // them.
      EXPECT_EQ(find(1, *pieces[0], 2), nullptr);
      const auto coupled = polyLine->GetPolyPoint(4)->GetCoupledRootSegmentations();
      EXPECT_EQ(coupled.Size(), 1);
      EXPECT_EQ(coupled[1], ofOther.get());

      whole->SplitUncoupled(pieces);
      // The last piece holds point 8 in both cases, as {7, 8} or {7, 8, 1, 2}. This couple refers
      // to that piece, so it has to end before pieces is filled again.
      const auto ofPiece = Join(*polyLine, *other, {8}, *pieces.back(), *ofOther);
      // The other way round it works: a couple made for a piece is found for its root.
      EXPECT_EQ(find(1, *whole, 2), other->GetPolyPoint(8));
    }
    EXPECT_EQ(polyLine->GetPolyPoint(4)->GetNbCouples(), 0) << "couples take themselves out";
    whole->SplitCoupled(pieces);
    EXPECT_TRUE(pieces.empty());
    // With no couples left there is nothing to cut at, so one piece covers the whole root, closed
    // or open.
    whole->SplitUncoupled(pieces);
    ASSERT_EQ(pieces.size(), 1u);
    EXPECT_TRUE(pieces[0]->GetSubInterval()->IsEqual(whole->GetSubInterval()));
  }
}

TEST_F(PolyLines, AreCutByTheSideThatTheyConfront) {
  struct TwoSides : ZorAutoBasePolyLineSupport {
    using ZorAutoBasePolyLineSupport::ZorAutoBasePolyLineSupport;
    int GetNbConfrontationSides() override { return 2; }
  } support(&Oracle, nullptr, nullptr);
  // The line refers to the support, which is declared first and so destroyed after it.
  const auto polyLine = MakePolyLine({2, 0, 0, 1, 2, 2}, true, &support);
  EXPECT_EQ(support.GetPolyLines()[1], polyLine.get());
  const auto whole = polyLine->CreateSegmentation();
  Segmentation::List pieces;
  whole->SplitByConfrontation(pieces);
  // A cut falls wherever the side changes. Points 5 and 6 have side 2, and so has point 1, which
  // follows 6 on the closed line and therefore ends the last run.
  EXPECT_EQ(IndicesOf(pieces), (Runs{{2, 3}, {4}, {5, 6, 1}}));
  // Unlike pieces cut by couples, these are roots themselves.
  EXPECT_EQ(pieces[0]->GetRoot(), pieces[0].get());
}

// Before sharp edges inside of smooth skins were treated.
TEST_F(PolyLines, OfOneSupportDidNotCouple) {
  ZorTopOracle old{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(ZorQelVersionLevel_Fillet_R17SP4)),
                   ZorGetTolerance(Factory.get()), &Context, &Cells};
  ZorAutoBasePolyLineSupport support(&Oracle, nullptr, nullptr);
  const auto first = MakePolyLine({0, 0}, false, &support), second = MakePolyLine({0, 0}, false, &support);
  const auto ofFirst = first->CreateSegmentation(), ofSecond = second->CreateSegmentation();
  Couple couple(&old, 1), today(&Oracle, 1);
  couple.SetPoint(1, first->GetPolyPoint(1), ofFirst.get());
  // The first point is accepted; the throw comes with the second, when both lines turn out to
  // share a support.
  EXPECT_THROW(couple.SetPoint(2, second->GetPolyPoint(1), ofSecond.get()), ZorXHContext);
  today.SetPoint(1, first->GetPolyPoint(1), ofFirst.get());
  today.SetPoint(2, second->GetPolyPoint(2), ofSecond.get());
  ZorMathVector vector;
  EXPECT_TRUE(today.GetVectorToOtherPoint(second->GetPolyPoint(2), vector));
  // The vector leads from the given point to its partner, from x = 2 to x = 1.
  EXPECT_EQ(vector, ZorMathVector(-1, 0, 0));
}

// On a square sheet, with the last places beyond its border: these are what previews leave out.
TEST_F(PolyLines, TellPointsOutsideTheBodyAtFreeBorders) {
  const auto box = Treat(MakeBox({0, 0, 0}, {10, 10, 10}));
  const auto sheet = Treat(box->GetPolyLineSupport(1)->GetBody(&Context));
  ZorAutoBasePolyLineSupport* const support = sheet->GetPolyLineSupport(1);
  ZorFace* const face = support->GetBody(&Context)->GetCells<ZorFace>()[1];
  const int orientation = sheet->GetShell(&Context)->GetOrientation(face);
  std::vector<ZorMathPoint> places;
  // The surface goes on past the limits of the face, so 1.1 and 1.5 still give places, a tenth and
  // a half of the width beyond the border.
  for (const double ratio : {0.3, 0.7, 1.1, 1.5})
    places.push_back(face->GetSurface()->EvalPoint(face->GetLimits()->GetParam(ratio, 0.5)));
  ZorAutoBaseFrontier frontier = MakeFrontier(places, false);
  frontier.Support = support;
  for (std::size_t i = 0; i < places.size(); i++) {
    ZorSurParam param;
    ASSERT_EQ(face->GetSurface()->GetParam(places[i], param), 1);
    // Nodes beyond the border get a context on the face as well, so having one does not mean lying
    // inside.
    frontier.Nodes[i]->SetUVWContexts(
        ZorAutoBaseUVWContextSet::NewFromUVContexts({ZorAutoBaseUVContext(param.U, param.V, face, orientation)}));
  }
  ZorAutoBasePolyLine polyLine(&Oracle, sheet.get());
  ZorListPtrZorAutoBasePolyPoint outside;
  // Points found outside are marked and also put into the list, in the order of the line.
  polyLine.InitFromFrontier(&frontier, sheet->GetBody(), false, &outside);
  ASSERT_EQ(outside.Size(), 2);
  for (int i = 1; i <= 4; i++) EXPECT_EQ(polyLine.GetPolyPoint(i)->IsFilletMarked(), i > 2);
  EXPECT_EQ(outside[1], polyLine.GetPolyPoint(3));

  ZorMathVector normal, ofFace;
  ZorSurParam param;
  ZorSurface* surface = nullptr;
  int onSurface = 0;
  ASSERT_TRUE(outside[1]->GetSupportSurfaceData(&Context, normal, &param, &surface, nullptr, &onSurface));
  EXPECT_LT(surface->EvalPoint(param).DistanceTo(places[2]), 1e-9);
  ZorMathDirection ofSurface;
  surface->GetNormal(param, ofSurface);
  ASSERT_EQ(outside[1]->GetUVWContextSet()->GetUVContexts()[0].GetNormal(ofFace), S_OK);
  // onSurface is the sign between the two normals: multiplied by it, the surface normal becomes
  // that of the face, so a face turned against its surface needs -1.
  EXPECT_LT((ofFace - onSurface * ofSurface).Norm(), 1e-12);
  EXPECT_EQ(polyLine.GetSupportBody(&Context, sheet->GetBody())->GetCells(2).Size(), 1);
}

TEST_F(PolyLines, FillPreviewScansByKey) {
  struct Case {
    std::vector<int> Keys;
    bool IsClosed;
    Runs First, Third;  // x of the points, run by run, in the scans of type 1 and 3
    int Excluded = 0;
  };
  // A step between two points belongs to the key of the later one: with 1, 1, 3, 3 the step from 2
  // to 3 has key 3, so point 2 ends one run and starts the next. A lone 4 between keys of 1 does
  // not break the run, but a line of 4s gives none. A closed line in one key repeats its first
  // point, and leaving a point out opens the loop there.
  for (const Case& given : std::vector<Case>{{{1, 1, 3, 3}, false, {{1, 2}}, {{2, 3, 4}}},
                                             {{4, 4, 4}, false, {}, {}},
                                             {{1, 1, 1}, true, {{1, 2, 3, 1}}, {}},
                                             {{1, 4, 1, 1}, false, {{1, 2, 3, 4}}, {}},
                                             {{1, 3, 3, 1, 1}, true, {{3, 4, 5, 1}}, {{1, 2, 3}}},
                                             {{1, 1, 1, 3}, true, {{1, 2, 3}}, {}, 4},
                                             {{1, 1, 1, 1}, true, {{2, 3, 4}}, {}, 1}}) {
    const auto polyLine = MakePolyLine(given.Keys, given.IsClosed);
    ZorAutoBaseScan first(ZorAutoBaseScan::ScanType{1}), third(ZorAutoBaseScan::ScanType{3});
    ZorListPtr<ZorAutoBaseScan> scans;
    scans.Append(&first);
    scans.Append(&third);
    ZorListPtrZorAutoBasePolyPoint excluded;
    if (given.Excluded) excluded.Append(polyLine->GetPolyPoint(given.Excluded));
    // One call fills both scans, and each takes the runs whose key equals its type.
    polyLine->FillPreviewScans(scans, &excluded);
    const auto read = [](const ZorAutoBaseScan& scan) {
      Runs runs;
      for (int run = 1; run <= scan.GetNumberOfScans(); run++) {
        runs.emplace_back();
        for (int i = 1; i <= scan.GetNumberOfPointsInScan(run); i++) {
          ZorMathPoint point;
          ZorMathVector normal;
          scan.GetPoint(run, i, point, normal);
          // Point n lies at x = n, so x gives the number back.
          runs.back().push_back(static_cast<int>(point.X));
          EXPECT_EQ(normal, ZorMathVector(0, 0, 1));
        }
      }
      return runs;
    };
    EXPECT_EQ(read(first), given.First);
    EXPECT_EQ(read(third), given.Third);
  }
}

TEST_F(PolyLines, ShowPointsInTheColourOfTheirKind) {
  struct DraftContext : ZorAutoBaseDraftPointContext {
    bool ComputeTangentDirection(ZorAutoBasePolyPoint*, ZorMathVector&, int, bool) override { return false; }
    int GetSegmentationKey() override { return 4; }
    int GetDraftType() const override { return Type; }
    bool IsMarked() const override { return false; }
    void SetMarked(bool) override {}
    bool GetFlag() const override { return false; }
    short GetShortValue() const override { return Side; }
    ZorAutoBaseUVWContextSet* GetOwnedData() const override { return nullptr; }
    ZorListPtr<ZorAutoBasePolyLineSupport>* GetFirstList() const override { return Obstacles; }
    ZorListPtr<ZorAutoDraftPolyLineSupportEdge>* GetSecondList() const override { return nullptr; }
    bool IsEdgeTransition(ZorTopOracle*, ZorAutoBasePolyPoint*) override { return false; }
    int Type = 0;
    short Side = 0;
    ZorListPtr<ZorAutoBasePolyLineSupport>* Obstacles = nullptr;
  };
  ZorListPtr<ZorAutoBasePolyLineSupport> none, one;
  // A null entry is enough to make the list non-empty, which is what changes the colour.
  one.Append(nullptr);
  // For type 1 an empty list of obstacles counts like no list. With an obstacle, sides 1, 2 and 3
  // each have their own colour.
  const struct {
    int Type;
    short Side;
    ZorListPtr<ZorAutoBasePolyLineSupport>* Obstacles;
    const char* Color;
  } cases[] = {{0, 0, nullptr, "0 0 15"}, {1, 1, nullptr, "15 0 0"}, {1, 1, &none, "15 0 0"},   {1, 1, &one, "0 8 0"},
               {1, 2, &one, "8 15 15"},   {1, 3, &one, "15 8 0"},    {2, 0, nullptr, "0 15 0"}, {3, 0, nullptr, "15 15 15"}};
  // The extra point at the end keeps the context it was made with.
  const auto polyLine = MakePolyLine(std::vector<int>(std::size(cases) + 1, 0), false);
  for (int i = 1; i <= static_cast<int>(std::size(cases)); i++) {
    auto context = std::make_unique<DraftContext>();
    context->Type = cases[i - 1].Type;
    context->Side = cases[i - 1].Side;
    context->Obstacles = cases[i - 1].Obstacles;
    // The number is kept in the context, so a new context has to be given it again.
    context->SetIndex(i);
    polyLine->GetPolyPoint(i)->SetContext(std::move(context));
  }
  const Switched debugMode({});
  const CapturedOutput output;
  polyLine->ShowPoints({1, 2, 3, 0});
  std::istringstream lines(output.Get());
  std::string line;
  for (const auto& expected : cases) {
    ASSERT_TRUE(std::getline(lines, line));
    EXPECT_TRUE(line.ends_with(std::string("colour ") + expected.Color)) << line;
  }
  // The point without a draft context takes the colour passed to ShowPoints, which the draft
  // points did not use.
  ASSERT_TRUE(std::getline(lines, line));
  EXPECT_TRUE(line.ends_with("colour 1 2 3")) << line;
}

}  // namespace
