/*
 * Checks the operation that closes steps in the border of an offset skin, where one face ends
 * before its neighbour. The fixture sews flat polygons into a base and an offset skin, writes into
 * the journal which offset cell came from which base cell, and lists the hooking edges, which lie
 * open between two borders. From these four the cleaner makes a new body, whose open hooks are
 * counted and whose area is compared with what must have been added. Reports find cells by the
 * middle of their boxes, so polygons and coordinates have to change together.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_Sewing.hxx>

#include "ZorBorderDerivationCleanerOpe.h"
#include "engine/ZorEngineBridge.h"
#include "offset/ZorThick.h"
#include "support/CapturedOutput.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorTopTools.h"

namespace {

TopoDS_Shape Sew(const std::vector<std::vector<gp_Pnt>>& iPolygons) {
  // Edges become shared where polygons meet within 1e-4; an edge that finds no partner stays on
  // the border.
  BRepBuilderAPI_Sewing sewing(1e-4);
  for (const std::vector<gp_Pnt>& points : iPolygons) {
    BRepBuilderAPI_MakePolygon polygon;
    for (const gp_Pnt& point : points) polygon.Add(point);
    polygon.Close();
    sewing.Add(BRepBuilderAPI_MakeFace(polygon.Wire(), true));
  }
  sewing.Perform();
  return sewing.SewedShape();
}

// Level strips beside slopes. The base ends at y = 0; in its offset the slopes end at y = -2, but the strip at 0 still.
class BorderCleaner : public Operators {
 protected:
  // The strip from x = 0 to 10, a slope beyond it, and one before it when there are two corners.
  void Make(bool iIsDouble) {
    std::vector<std::vector<gp_Pnt>> base = {{{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}},
                                             {{10, 0, 0}, {20, 0, 10}, {20, 10, 10}, {10, 10, 0}}};
    // The slope has a corner at (10, 0, 1) too, which parts its side in two: from there to y = 10
    // it is sewn to the strip, and from y = -2 to 0 it stays open as the hook.
    std::vector<std::vector<gp_Pnt>> offset = {{{0, 0, 1}, {10, 0, 1}, {10, 10, 1}, {0, 10, 1}},
                                               {{10, -2, 1}, {20, -2, 11}, {20, 10, 11}, {10, 10, 1}, {10, 0, 1}}};
    if (iIsDouble) {
      base.push_back({{0, 0, 0}, {0, 10, 0}, {-10, 10, 10}, {-10, 0, 10}});
      offset.push_back({{0, 0, 1}, {0, 10, 1}, {-10, 10, 11}, {-10, -2, 11}, {0, -2, 1}});
    }
    Base = ZorCreateBodyFromShape(Factory, Sew(base));
    Offset = ZorCreateBodyFromShape(Factory, Sew(offset));
    Journal = MakeJournal();
    Report<ZorFace>({5, 5, 0}, {5, 5, 1});
    Report<ZorFace>({15, 5, 5}, {15, 4, 6});
    Report<ZorEdge>({5, 0, 0}, {5, 0, 1});
    Report<ZorEdge>({15, 0, 5}, {15, -2, 6});
    Hooks = Find<ZorEdge>(Offset, {10, -1, 1});
    // The hook is reported as coming from both base borders at once, since it leads from the
    // offset of one to that of the other.
    Journal->Report(ZorQelJournal::Creation, Both({5, 0, 0}, {15, 0, 5}), Hooks[1]);
    if (!iIsDouble) return;
    Report<ZorFace>({-5, 5, 5}, {-5, 4, 6});
    Report<ZorEdge>({-5, 0, 5}, {-5, -2, 6});
    Hooks.Append(Find<ZorEdge>(Offset, {0, -1, 1}));
    Journal->Report(ZorQelJournal::Creation, Both({5, 0, 0}, {-5, 0, 5}), Hooks[2]);
  }
  std::unique_ptr<ZorBorderDerivationCleanerOpe> MakeCleaner() {
    // Ends with this call while the cleaner lives on, so the cleaner must not reach for it later;
    // the journal is held by the fixture.
    ZorTopData data(nullptr, Journal);
    return std::unique_ptr<ZorBorderDerivationCleanerOpe>(ZorCreateTopBorderDerivationCleaner(&data, Base, Offset, Hooks));
  }
  // By the middle of its box.
  template <class Cell>
  static Cell* Find(const ZorBody* iBody, const ZorMathPoint& iMiddle) {
    // Takes the first cell whose middle lies within 0.1. If there is none the test fails but goes
    // on with null.
    for (Cell* cell : iBody->GetCells<Cell>()) {
      ZorMathPoint low, high;
      cell->GetBoundingBox().GetExtremities(low, high);
      if (ZorMathPoint((low.X + high.X) / 2, (low.Y + high.Y) / 2, (low.Z + high.Z) / 2).DistanceTo(iMiddle) < 0.1) return cell;
    }
    ADD_FAILURE() << "no cell at " << iMiddle.X << " " << iMiddle.Y << " " << iMiddle.Z;
    return nullptr;
  }
  ZorQelJournal::Objects Both(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond) const {
    ZorQelJournal::Objects both(Find<ZorEdge>(Base, iFirst));
    both.Append(Find<ZorEdge>(Base, iSecond));
    return both;
  }
  template <class Cell>
  void Report(const ZorMathPoint& iBase, const ZorMathPoint& iOffset) {
    Journal->Report(ZorQelJournal::Creation, ZorQelJournal::Objects(Find<Cell>(Base, iBase)), Find<Cell>(Offset, iOffset));
  }
  // Whether the border runs along x = constant between y = -2 and 0 there.
  static int CountHooksOnBorder(const ZorBody* iBody, std::initializer_list<double> iPlaces) {
    int hooks = 0;
    for (const ZorEdge* edge : iBody->GetCells<ZorEdge>()) {
      ZorListPtrZorFace faces;
      // An edge with one face lies on the border; a hook that has been closed over lies between
      // two and no longer counts.
      if (ZorTopTools::GetBnddFacesOnShell(edge, nullptr, iBody, faces) != 1) continue;
      const ZorMathPoint start = edge->GetStartVertex()->GetMathPoint(), end = edge->GetEndVertex()->GetMathPoint();
      // The limit on y leaves out the sewn part of the slope's side, which reaches from y = 0 to
      // 10.
      for (const double x : iPlaces)
        hooks += std::abs(start.X - x) < 0.01 && std::abs(end.X - x) < 0.01 && std::max(start.Y, end.Y) < 0.1;
    }
    return hooks;
  }

  ZorBody *Base = nullptr, *Offset = nullptr;
  ZorHandle<ZorQelJournalList> Journal;
  ZorListPtrZorEdge Hooks;
};

}  // namespace

TEST_F(BorderCleaner, BordersRunOnToTheHookingEdge) {
  for (const bool isDouble : {false, true}) {
    SCOPED_TRACE(isDouble);
    Make(isDouble);
    EXPECT_EQ(CountHooksOnBorder(Offset, {0, 10}), isDouble ? 2 : 1);
    const auto cleaner = MakeCleaner();
    cleaner->SetWarningMode(701);
    ASSERT_EQ(cleaner->Run(), 1);
    ASSERT_TRUE(cleaner->GetCleanedBody());
    EXPECT_FALSE(cleaner->GetWarning());
    EXPECT_EQ(CountHooksOnBorder(cleaner->GetCleanedBody(), {0, 10}), 0);
    // A triangle from the far end of the strip, or the strip goes on.
    const double added = isDouble ? 10 * 2 : 10 * 2 / 2;
    EXPECT_NEAR(ZorBodyFigures(*cleaner->GetCleanedBody()).Area - ZorBodyFigures(*Offset).Area, added, 1e-3);
    // What is added has to hang together with the rest, not lie beside it as a second domain.
    EXPECT_EQ(cleaner->GetCleanedBody()->GetNumberOfDomains(), 1);

    // The journal tells of the first run now, which is no matter of the offset skin.
    const auto second = MakeCleaner();
    ASSERT_EQ(second->Run(), 1);
    EXPECT_NEAR(ZorBodyFigures(*second->GetCleanedBody()).Area, ZorBodyFigures(*cleaner->GetCleanedBody()).Area, 1e-6);
  }
}

// The journal calls the edge between both faces the border, so that nothing can grow to the hooking edge.
TEST_F(BorderCleaner, CornersThatStayAreNamed) {
  for (const int mode : {0, 701}) {
    Make(false);
    // A new journal drops what Make has reported; otherwise the true border at (5, 0, 1) would
    // still be found there.
    Journal = MakeJournal();
    Report<ZorFace>({5, 5, 0}, {5, 5, 1});
    Report<ZorFace>({15, 5, 5}, {15, 4, 6});
    Report<ZorEdge>({5, 0, 0}, {10, 5, 1});
    Report<ZorEdge>({15, 0, 5}, {15, -2, 6});
    Journal->Report(ZorQelJournal::Creation, Both({5, 0, 0}, {15, 0, 5}), Hooks[1]);
    const auto cleaner = MakeCleaner();
    cleaner->SetWarningMode(mode);
    // A corner that stays is no failure: the run still returns 1, and the warning comes with mode
    // 701 but not with 0.
    ASSERT_EQ(cleaner->Run(), 1);
    EXPECT_EQ(CountHooksOnBorder(cleaner->GetCleanedBody(), {10}), 1);
    ZorTopOpInError* const warning = cleaner->GetWarning();
    ASSERT_EQ(warning != nullptr, mode == 701);
    if (!warning) continue;
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    ASSERT_EQ(diagnoses.Size(), 1);
    EXPECT_STREQ(diagnoses[1]->GetMsgId(), "TopOpInVarOffHighVariation_ERR_7634");
    warning->Flush();
  }
}

// Each face ends too early at one end of the edge between them.
TEST_F(BorderCleaner, BothFacesOfAnEdgeGrow) {
  Make(false);
  // The faces are sewn together from y = 0 to 10. The slope goes on to -2 at one end and the level
  // face to 12 at the other, so one hook belongs to each.
  Offset = ZorCreateBodyFromShape(Factory, Sew({{{0, 0, 1}, {10, 0, 1}, {10, 10, 1}, {10, 12, 1}, {0, 12, 1}},
                                                {{10, -2, 1}, {20, -2, 11}, {20, 10, 11}, {10, 10, 1}, {10, 0, 1}}}));
  Journal = MakeJournal();
  Report<ZorFace>({5, 5, 0}, {5, 6, 1});
  Report<ZorFace>({15, 5, 5}, {15, 4, 6});
  Report<ZorEdge>({5, 0, 0}, {5, 0, 1});
  Report<ZorEdge>({15, 0, 5}, {15, -2, 6});
  Report<ZorEdge>({5, 10, 0}, {5, 12, 1});
  Report<ZorEdge>({15, 10, 5}, {15, 10, 6});
  Hooks = Find<ZorEdge>(Offset, {10, -1, 1});
  Hooks.Append(Find<ZorEdge>(Offset, {10, 11, 1}));
  Journal->Report(ZorQelJournal::Creation, Both({5, 0, 0}, {15, 0, 5}), Hooks[1]);
  Journal->Report(ZorQelJournal::Creation, Both({5, 10, 0}, {15, 10, 5}), Hooks[2]);
  const auto cleaner = MakeCleaner();
  ASSERT_EQ(cleaner->Run(), 1);
  // The level face gains 10 * 2 / 2 = 10. The slope leads 10 across and 10 up, so its border is
  // 14.14 long and it gains 14.14, together 24.14.
  const double added = (10 + std::hypot(10, 10)) * 2 / 2;  // a triangle beside each hook
  EXPECT_NEAR(ZorBodyFigures(*cleaner->GetCleanedBody()).Area - ZorBodyFigures(*Offset).Area, added, 1e-3);
  EXPECT_EQ(cleaner->GetCleanedBody()->GetNumberOfDomains(), 1);
}

// Another strip has come between the faces of the corner: it stays, and is named.
TEST_F(BorderCleaner, CornersOfFacesThatDoNotMeetStay) {
  Make(false);
  // The strip from x = 9 to 10 lies beside the hook, so the level face, which now ends at 9, no
  // longer touches the slope.
  Offset = ZorCreateBodyFromShape(Factory, Sew({{{0, 0, 1}, {9, 0, 1}, {9, 10, 1}, {0, 10, 1}},
                                                {{9, 0, 1}, {10, 0, 1}, {10, 10, 1}, {9, 10, 1}},
                                                {{10, -2, 1}, {20, -2, 11}, {20, 10, 11}, {10, 10, 1}, {10, 0, 1}}}));
  Journal = MakeJournal();
  Report<ZorFace>({5, 5, 0}, {4.5, 5, 1});
  Report<ZorFace>({15, 5, 5}, {15, 4, 6});
  // The base border leads to the border of the narrow strip, although the base face leads to the
  // wide one.
  Report<ZorEdge>({5, 0, 0}, {9.5, 0, 1});
  Report<ZorEdge>({15, 0, 5}, {15, -2, 6});
  Hooks = Find<ZorEdge>(Offset, {10, -1, 1});
  Journal->Report(ZorQelJournal::Creation, Both({5, 0, 0}, {15, 0, 5}), Hooks[1]);
  const auto cleaner = MakeCleaner();
  cleaner->SetWarningMode(701);
  ASSERT_EQ(ErrorOf([&] { cleaner->Run(); }), "");
  ASSERT_TRUE(cleaner->GetCleanedBody());
  EXPECT_EQ(CountHooksOnBorder(cleaner->GetCleanedBody(), {10}), 1);
  ZorTopOpInError* const warning = cleaner->GetWarning();
  ASSERT_TRUE(warning);
  warning->Flush();
}

// The level face runs over the low wall beside it, whose edges meet: the border has no torn corner there.
TEST_F(BorderCleaner, FacesThatVanishTearNoCorners) {
  ZorBody* const skin = ZorCreateBodyFromShape(
      Factory, Sew({{{0, 0, 0}, {10, 0, 0}, {10, 20, 0}, {0, 20, 0}}, {{10, 0, 0}, {10, 0, -0.2}, {10, 20, -0.2}, {10, 20, 0}}}));
  // The wall is 0.2 high, so moving the level face down by 0.5 carries it past the wall's lower
  // edge. Both signs are run, so one of them leads down whichever way the normals point.
  for (const double offset : {0.5, -0.5}) {
    Journal = MakeJournal();
    ZorTopData data(nullptr, Journal);
    ZorThick thick(&data, skin);
    thick.SetDefaultOffsetValue(offset);
    ASSERT_EQ(ErrorOf([&] { thick.Run(); }), "");
    // Gets the same data as the offset, so it reads the journal that thick has written.
    const std::unique_ptr<ZorBorderDerivationCleanerOpe> cleaner(
        ZorCreateTopBorderDerivationCleaner(&data, skin, thick.GetResult(), thick.GetHookingEdgesList()));
    ASSERT_EQ(ErrorOf([&] { cleaner->Run(); }), "") << offset;
    EXPECT_NEAR(ZorBodyFigures(*cleaner->GetCleanedBody()).Area, ZorBodyFigures(*thick.GetResult()).Area, 1e-6);
  }
}

TEST_F(BorderCleaner, WrongInputIsRefused) {
  Make(false);
  ZorTopData data(nullptr, Journal), silent;
  EXPECT_EQ(ErrorOf([&] { ZorCreateTopBorderDerivationCleaner(&data, Base, nullptr, Hooks); }), "TopOpInNull");
  // silent carries no journal, and the cleaner refuses to be made without one.
  EXPECT_EQ(ErrorOf([&] { ZorCreateTopBorderDerivationCleaner(&silent, Base, Offset, Hooks); }), "TopOpInAllTopo_ERR_7505");

  // A null hook must not stop the dump, which writes it as tag0. The capture has to begin before
  // the dump does.
  Hooks.Append(nullptr);
  const CapturedOutput script;
  MakeCleaner()->Dump(ZorQelOutput::GetOut());
  EXPECT_NE(script.Get().find("] = tag0\n"), std::string::npos);
}

TEST_F(BorderCleaner, RecordsKeepItsInput) {
  Make(true);
  const auto cleaner = MakeCleaner();
  const auto scriptOf = [](ZorTopOperator& iOperator) {
    const CapturedOutput output;
    iOperator.Dump(ZorQelOutput::GetOut());
    return output.Get();
  };
  ZorQelStream stream(Factory);
  cleaner->RequireDefinitionOfInputAndOutputObjects();
  cleaner->WriteInput(stream);
  ZorQelStream reader(stream.GetBytes(), Factory);
  const std::unique_ptr<ZorBorderDerivationCleanerOpe> loaded(ZorLoadZorBorderDerivationCleaner(reader));
  ASSERT_TRUE(loaded);
  // Both cleaners refer to the objects of one factory, so their scripts can be compared as text.
  EXPECT_EQ(scriptOf(*loaded), scriptOf(*cleaner));
  const std::string report = ReplayElsewhere([&] { MakeCleaner()->Run(); });
  // An empty report means that the program for replaying is missing, which skips the last check
  // instead of failing it. The checks of the record have run by then.
  if (report.empty()) GTEST_SKIP() << "example-replay isn't built";
  EXPECT_EQ(report, "1 the same, 0 different, 0 refused");
}
