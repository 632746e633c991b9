/*
 * Tests the fillet assistant on whole solids, and its groups on their own. A run hands over a set
 * of face groups and a program that works on a stack: loads push a group, while fillets and merges
 * replace the topmost entries by one. The later tests need no geometry: they link groups without
 * faces in a row or ring, couple or merge them, and compare the program that results. Write turns
 * a program into the short text that these comparisons use.
 */
#include <BRepBuilderAPI_MakeFace.hxx>

#include <gp_Pln.hxx>
#include <set>

#include "AutoFillet/ZorQelFilletAssistantGroupSet.h"
#include "ZorTopAutoFilletParting.h"
#include "stream/ZorQelProgressBar.h"
#include "support/CapturedOutput.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

using Groups = ZorListPtrZorQelFilletAssistantGroup;
using Links = ZorListPtrZorFilletAssistantGroupLink;
using Link = ZorFilletAssistantGroupLink;

// One letter for each step, with its number: l a group, a edges of so many entries, m a merge; ! final, ? fallback.
std::string Write(ZorTopFilletAssistantOperationSet& ioProgram) {
  std::string text;
  for (int i = 1; i <= ioProgram.GetNbOperations(); i++) {
    ZorTopFilletAssistantOperation& operation = *ioProgram.GetOperation(i);
    int count = 0, id = 0;
    // Each query also fills in the count, so the one that answers yes must be the last one called;
    // the chain stops there.
    const char kind = operation.IsLoadGroup(count)        ? 'l'
                      : operation.IsMerge(count)          ? 'm'
                      : operation.IsAutoFillet(count, id) ? 'a'
                                                          : 'x';
    // Every step ends with a blank, which the expected texts have to include. A step that is both
    // final and fallback is written as final.
    text += kind + std::to_string(count) + (operation.IsFinal() ? "! " : operation.IsFallback() ? "? " : " ");
  }
  return text;
}

class FilletAssistant : public Operators {
 protected:
  struct Answer {
    std::unique_ptr<ZorTopFilletAssistantGroupSet> Groups;
    std::unique_ptr<ZorTopFilletAssistantOperationSet> Program;
  };
  Answer Ask(ZorBody* iBody, double iRadius) {
    const std::unique_ptr<ZorTopFilletAssistant> assistant(ZorCreateTopFilletAssistant(Factory, &Data, iBody, iRadius, iRadius));
    Error = ErrorOf([&] { assistant->Run(); });
    // The getters give up ownership: the caller deletes both objects, and asking again yields
    // null, so nothing is deleted twice.
    Answer answer{std::unique_ptr<ZorTopFilletAssistantGroupSet>(assistant->GetFilletAssistantGroupSet()),
                  std::unique_ptr<ZorTopFilletAssistantOperationSet>(assistant->GetFilletAssistantOperationSet())};
    EXPECT_EQ(assistant->GetFilletAssistantGroupSet(), nullptr);
    EXPECT_EQ(assistant->GetFilletAssistantOperationSet(), nullptr);
    return answer;
  }

  // Holds the message of the latest Ask and is empty after a run without an error.
  std::string Error;
  ZorTopData Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
};

TEST_F(FilletAssistant, RoundsABoxInOnePass) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
  const Answer answer = Ask(box, 5);
  ASSERT_TRUE(answer.Program) << Error;
  std::string program = Write(*answer.Program);
  // Only the end is compared, so the six faces may be loaded in any order: six loads and one
  // fillet over all of them make the seven steps.
  EXPECT_EQ(program.substr(program.size() - 4), "a6! ");
  EXPECT_EQ(answer.Program->GetNbOperations(), 7);
  EXPECT_EQ(Ask(box, 1e-6).Program, nullptr);
  EXPECT_EQ(Error, "TopOpInAutoFilletTooSmallInputRadius_6125");
}

// Whatever a stopped run has kept of its parting goes with it.
TEST_F(FilletAssistant, BeginsAnewAfterItWasStopped) {
  struct Bar : ZorQelProgressBar {
    bool OnProgress(double) override { return false; }
  };
  // The plane x = 50 cuts the box in the middle, and 200 each way reaches well beyond its 60 by 40
  // section.
  const TopoDS_Shape wall = BRepBuilderAPI_MakeFace(gp_Pln({50, 0, 0}, gp::DX()), -200, 200, -200, 200).Shape();
  const std::unique_ptr<ZorTopAutoFilletParting> parting(
      ZorCreateTopAutoFilletCrossParting(ZorCreateBodyFromShape(Factory, wall)));
  const std::unique_ptr<ZorTopFilletAssistant> assistant(
      ZorCreateTopFilletAssistant(Factory, &Data, ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40})), 5, 5));
  assistant->AddPartingElement(parting.get());
  const auto bar = ZorHandle<Bar>::Adopt(new Bar);
  assistant->GetTopExtensible(0)->SetParentProgressBar(bar, 0, 100);
  EXPECT_EQ(ErrorOf([&] { assistant->Run(); }), "TopOpInterrupted");
  // The bar has to go before the second run, because it would stop that one too.
  assistant->GetTopExtensible(0)->SetParentProgressBar(nullptr, 0, 100);
  EXPECT_EQ(ErrorOf([&] { assistant->Run(); }), "");
  EXPECT_TRUE(std::unique_ptr<ZorTopFilletAssistantGroupSet>(assistant->GetFilletAssistantGroupSet()));
}

// Each face belongs to one group, and the program leaves all groups in one entry, whatever it rounds before.
TEST_F(FilletAssistant, LeavesNoFaceOut) {
  for (const unsigned seed : {1, 3, 11, 24}) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeMachinedPart(seed));
    const ZorMathBox box = body->GetBoundingBox();
    const Answer answer = Ask(body, 0.01 * (box.GetHigh() - box.GetLow()).Norm());
    ASSERT_TRUE(answer.Program) << seed << " " << Error;
    ZorListPtrZorFace all;
    for (int i = 1; i <= answer.Groups->GetNbGroups(); i++) {
      ZorListPtrZorFace faces;
      answer.Groups->GetGroupFaces(i, faces);
      EXPECT_GT(faces.Size(), 0);
      all.Append(faces);
    }
    // Counted with repeats first and without them below. A face in two groups could make up for
    // one in none here, but not in the second count.
    EXPECT_EQ(all.Size(), body->GetCells(2).Size()) << seed;
    all.RemoveDuplicates();
    EXPECT_EQ(all.Size(), body->GetCells(2).Size()) << seed;

    // Replays the program with sets of group numbers in place of shapes. After "l1 l2 a2 l2 l3 a2
    // m2" the stack holds the single entry {1, 2, 3}; a group loaded twice counts once.
    std::vector<std::set<int>> stack;
    for (int i = 1; i <= answer.Program->GetNbOperations(); i++) {
      ZorTopFilletAssistantOperation& operation = *answer.Program->GetOperation(i);
      int count = 0, id = 0;
      if (operation.IsLoadGroup(count)) {
        stack.push_back({count});
        continue;
      }
      ASSERT_TRUE(operation.IsMerge(count) || operation.IsAutoFillet(count, id));
      // Keeps the loop below from popping an empty stack.
      ASSERT_LE(count, static_cast<int>(stack.size()));
      std::set<int> merged;
      for (; count > 0; count--, stack.pop_back()) merged.merge(stack.back());
      stack.push_back(merged);
    }
    ASSERT_EQ(stack.size(), 1u) << seed;
    EXPECT_EQ(static_cast<int>(stack[0].size()), answer.Groups->GetNbGroups()) << seed;
  }
}

// The two sides of a disk meet its rim at an edge each: while these are to be seen they stay in the model, and no fillet follows.
TEST_F(FilletAssistant, ShowsWhereSkinsMeetOnRequest) {
  constexpr const char* switches[] = {"ZorMathDebugMode", "ZorAutoFilletShowEdgesBetweenTwoSmoothSkins"};
  const TopoDS_Shape ring = Cut(MakeCylinder({0, 0, 0}, 30, 10), MakeCylinder({0, 0, -5}, 10, 20));
  int bodies[2] = {};
  for (const bool isOn : {false, true}) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, ring);
    for (const char* one : switches) isOn ? setenv(one, "1", 1) : unsetenv(one);
    const Answer answer = Ask(body, 1);
    EXPECT_TRUE(answer.Groups);
    EXPECT_EQ(Error, isOn ? "TopOpInAutoFilletNonManifold_ERR_8061" : "");
    for (long tag = 1; tag < 10000; tag++) bodies[isOn] += dynamic_cast<const ZorBody*>(Factory->FindObject(tag)) != nullptr;
  }
  // The environment belongs to the whole process, so the switches must not reach later tests. The
  // loop above uses only EXPECT, which does not return early and skip this.
  for (const char* one : switches) unsetenv(one);
  // Both passes share one factory, so the second count finds the first ring again and adds its
  // own, which already makes one more. Only a further body shows that something was kept in the
  // model.
  EXPECT_GT(bodies[1], bodies[0] + 1);
}

// Groups in a row, each linked to the next one.
class AssistantGroups : public testing::Test {
 protected:
  void Make(const std::vector<int>& iKinds, bool iIsClosed = false) {
    const int count = static_cast<int>(iKinds.size()) + (iIsClosed ? 0 : 1);
    for (int i = 1; i <= count; i++) {
      // The set owns the groups, while All keeps plain pointers to them, taken before the move.
      auto group = std::make_unique<ZorSupportFilletAssistantGroup>(i, ZorListPtrZorFace());
      All.Append(group.get());
      Set.Append(std::move(group));
    }
    // Link i joins groups i and i + 1. In a ring of four the fourth one wraps round, as 4 % 4 + 1
    // = 1; an open row has one more group than links and never wraps.
    for (int i = 1; i <= static_cast<int>(iKinds.size()); i++)
      Row.Append(All[i]->GetOrCreateLink(All[i % count + 1], iKinds[static_cast<std::size_t>(i) - 1]));
  }
  Links Pick(std::initializer_list<int> iLinks) const {
    Links links;
    for (const int link : iLinks) links.Append(Row[link]);
    return links;
  }
  std::string BuildProgram() {
    const ZorHandle<ZorSoftwareConfiguration> configuration =
        ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
    ZorTopOracle oracle(configuration, ZorGetDefaultTolerance(), nullptr, nullptr);
    return Write(*ZorFilletAssistantGroupSetBuilder(&oracle, Set, nullptr).Run());
  }

  ZorQelFilletAssistantGroupSet Set;
  Groups All;
  Links Row;
};

TEST_F(AssistantGroups, KnowTheirLinksByKind) {
  Make({1, -1});
  // A link belongs to both of its groups: asked for from the other end with the same kind, it is
  // found again, and only another kind makes a new one.
  EXPECT_EQ(All[2]->GetOrCreateLink(All[1], 1), Row[1]);
  Link* const other = All[2]->GetOrCreateLink(All[1], -1);
  EXPECT_NE(other, Row[1]);
  EXPECT_EQ(All[1]->GetLinks().Size(), 2);
  // A link from a group to itself exists once, whatever kind is asked for, and is listed once
  // beside the link to group 2.
  Link* const own = All[3]->GetOrCreateLink(All[3], 1);
  EXPECT_EQ(All[3]->GetOrCreateLink(All[3], -1), own);
  EXPECT_EQ(All[3]->GetLinks().Size(), 2);
}

TEST_F(AssistantGroups, LargerCouplingsTakeThePlaceOfSmallerOnes) {
  Make({1, 1, 1, 1});
  Link::CoupleLinks(Pick({1, 2}), 1);
  Link::CoupleLinks(Pick({2, 3, 4}), 2);
  // A link has one entry for each other link it is coupled with: link 1 from the first list, links
  // 3 and 4 from the second.
  ASSERT_EQ(Row[2]->GetCouplings().size(), 3u);
  Link::CoupleLinks(Pick({1, 2, 3}), 3);  // all of level 1, but not of level 2
  ASSERT_EQ(Row[1]->GetCouplings().size(), 2u);
  for (const Link::Coupling& coupling : Row[1]->GetCouplings()) EXPECT_EQ(coupling.Level, 3);
  // Its entry of level 1 is gone, those of level 2 for links 3 and 4 remain, and level 3 adds
  // links 1 and 3.
  EXPECT_EQ(Row[2]->GetCouplings().size(), 4u);
  EXPECT_TRUE(Link::IsCoupledOutside(Pick({1, 2, 3})));
  EXPECT_FALSE(Link::IsCoupledOutside(Row));
}

TEST_F(AssistantGroups, NoListOfAMergedGroupHoldsAnother) {
  Make({1, 1, 1});
  const auto pick = [&](std::initializer_list<int> groups) {
    Groups list;
    for (const int group : groups) list.Append(All[group]);
    return list;
  };
  ZorMergedFilletAssistantGroup merged(pick({1, 2}));
  merged.AddGroupList(pick({2, 1}));
  EXPECT_EQ(merged.GetGroupLists().size(), 1u);
  merged.AddGroupList(pick({3, 4}));
  EXPECT_EQ(merged.GetGroupLists().size(), 2u);
  // This list takes the place of {1, 2}, which it contains, but not of {3, 4}, so the count stays
  // at two.
  merged.AddGroupList(pick({1, 2, 3}));
  ASSERT_EQ(merged.GetGroupLists().size(), 2u);
  EXPECT_EQ(merged.GetGroupLists()[1].Size(), 3);
}

// The first and third one stay together; the last one has only to do with them.
TEST_F(AssistantGroups, TellWhichOneGoesToAnotherPart) {
  Make({1, 1, -1});
  // Kind 1 now links 1 with 2 and 2 with 3, while kind -1 links 3 with 4 and 1 with 3.
  All[1]->GetOrCreateLink(All[3], -1);
  Link::CoupleLinks(Pick({1, 2}), 1);
  ZorFilletAssistantSubSet root(All);
  // Must exist before the decomposition, whose message it catches.
  const CapturedOutput output;
  root.Decompose(1);
  ASSERT_EQ(root.GetChildren().size(), 1u);
  const ZorFilletAssistantSubSet& part = *root.GetChildren()[0];
  EXPECT_EQ(part.GetGroups().Size(), 3);
  const std::string name = "ZorFilletAssistantSubSet@";
  EXPECT_EQ(output.Get(), "Hanging group: 4 Tag: 0 (" + name + std::to_string(root.GetTag()) + "_) with SubSet: " + name +
                              std::to_string(part.GetTag()) + "_\n");
}

TEST_F(AssistantGroups, WriteTheirProgram) {
  Make({1, -1, 1});
  EXPECT_EQ(BuildProgram(), "l1 l2 l3 l4 a4! ");  // nothing is coupled: nothing comes first
  // Two lists of two groups in one merged group, beside a group of its own.
  std::vector<ZorFilletAssistantSubSet> parts;
  Groups first(All[1]), second(All[2]);
  first.Append(All[2]);
  second.Append(All[3]);
  parts.emplace_back(first);
  parts.emplace_back(second);
  const auto merged = Set.MergeBySubSets({&parts[0], &parts[1]});
  ASSERT_EQ(merged->GetNbGroups(), 2);
  // The links among groups 1, 2 and 3 are now inside the merged group, and only the one from 3 to
  // 4 leads out.
  EXPECT_EQ(merged->GetGroups()[1]->GetLinks().Size(), 1);
  // Group 2 is in both lists and so is loaded for each. m2 joins the two results, and the last
  // fillet takes this entry together with group 4.
  EXPECT_EQ(Write(*merged->CreateOperationSet(nullptr)), "l1 l2 a2 l2 l3 a2 m2 l4 a2! ");
}

// Of two merged groups that a part joins, the one that holds the part's first group takes the other one over.
TEST_F(AssistantGroups, JoinInTheOrderOfThePartBetweenThem) {
  Make({1, 1, 1, 1}, true);
  std::vector<ZorFilletAssistantSubSet> parts;
  for (const auto& [first, second] : {std::pair(1, 2), {3, 4}, {4, 1}}) {
    Groups groups(All[first]);
    groups.Append(All[second]);
    parts.emplace_back(groups);
  }
  const auto merged = Set.MergeBySubSets({&parts[0], &parts[1], &parts[2]});
  ASSERT_EQ(merged->GetNbGroups(), 1);
  // Parts {1, 2} and {3, 4} share no group until {4, 1} joins them, and its list is written
  // between theirs. After m3 a single entry is left, so the closing fillet takes just one.
  EXPECT_EQ(Write(*merged->CreateOperationSet(nullptr)), "l1 l2 a2 l4 l1 a2 l3 l4 a2 m3 a1? ");
}

}  // namespace
