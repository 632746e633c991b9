/*
 * Groups zones into trials for sewing and checks which of them end up together. The fixture links
 * bare zones with pairs of tracks, a maker or the strategist turns the list of zones into trials,
 * and Tell writes these as text such as "ABC DE FG" so that one string holds the whole
 * expectation. The tests share this small graph, so JoinPairs has to run before trials are made.
 */
#include "AutoBase/ZorAutoBaseSewingTrial.h"

#include <gtest/gtest.h>

#include "AutoBase/ZorAutoBaseDressmakerStrategist.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "support/CapturedOutput.h"
#include "support/Solids.h"

namespace {

// Seven zones, A to G. Degenerated ones need no surface to be sewn.
class Trials : public testing::Test {
 protected:
  class Zone : public ZorAutoBaseZone {
   public:
    using ZorAutoBaseZone::ZorAutoBaseZone;
    const char* GetTypeName() override { return "Zone"; }
  };

  Trials() {
    for (int i = 0; i < 7; i++) {
      Made.push_back(std::make_unique<Zone>(&Oracle));
      Made.back()->SetDegenerated(true);
      All.Append(Made.back().get());
    }
  }
  // The list counts from 1, so 'A' is at 1 and 'G' at 7.
  ZorAutoBaseZone* operator[](char iName) { return All[iName - 'A' + 1]; }
  ZorAutoBaseLinkTrack* Join(char iFirst, char iSecond) {
    auto* const track = new ZorAutoBaseLinkTrack(&Oracle);
    Tracks.emplace_back(track);
    // The opposite track must be the last one pushed, since the second zone gets Tracks.back().
    // The zones receive bare pointers, and Tracks keeps both tracks alive.
    Tracks.emplace_back(ZorAutoBaseLinkTrack::CreateOppositeTrack(track, true));
    (*this)[iFirst]->AddTrack(track, 1);
    (*this)[iSecond]->AddTrack(Tracks.back().get(), 1);
    return track;
  }
  // A-B-C, D-E with a cap between, F-G.
  void JoinPairs() {
    Join('A', 'B');
    Join('B', 'C');
    // Join returns the track given to D, so the cap request is set on that side only, after the
    // opposite track was made.
    Join('D', 'E')->SetCapSurfaceRequest(Cells.CreatePersistentShell({}), 1, 1);
    Join('F', 'G');
  }
  // Names of the zones of each trial, in the order of the alphabet.
  std::string Tell(const ZorAutoBaseSewingTrials& iTrials) const {
    std::string text;
    for (const auto& trial : iTrials) {
      std::string names;
      for (ZorAutoBaseZone* const zone : trial->GetZones()) names += static_cast<char>('A' + All.Locate(zone) - 1);
      // Only the order inside a trial is evened out. The order of the trials themselves is part of
      // the expected text.
      std::ranges::sort(names);
      text += (text.empty() ? "" : " ") + names;
    }
    return text;
  }
  std::string Make(ZorAutoBaseSewingTrialsMaker&& iMaker) const {
    ZorAutoBaseSewingTrials trials;
    iMaker.MakeTrials(trials);
    // Marks sit on the zones, which outlive the maker, so one left set would still be there for
    // the next maker.
    for (const ZorAutoBaseZone* const zone : All) EXPECT_FALSE(zone->GetMark());
    return Tell(trials);
  }
  std::string MakeConnected() { return Make(ZorAutoBaseConnectedSewingTrialsMaker(&Oracle, All)); }
  std::string MakeCompatible(const ZorListPtrZorAutoBaseZone& iExcluded = {}) {
    ZorAutoBaseCompatibleSewingTrialsMaker maker(&Oracle, All);
    maker.SetExcludedZones(iExcluded);
    return Make(std::move(maker));
  }

  TestFactory Factory = MakeFactory();
  ZorHandle<ZorSoftwareConfiguration> Configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorPersistentCellFactory Cells{Configuration};
  ZorTopOracle Oracle{Configuration, ZorGetTolerance(Factory.get()), nullptr, &Cells};
  std::vector<std::unique_ptr<ZorAutoBaseTrack>> Tracks;
  std::vector<std::unique_ptr<Zone>> Made;
  ZorListPtrZorAutoBaseZone All;
};

TEST_F(Trials, ZonesThatMeetAtACapAreSewnTogetherOnlyWhereThatIsAllowed) {
  JoinPairs();
  EXPECT_EQ(MakeConnected(), "ABC D E FG");
  EXPECT_EQ(MakeCompatible(), "ABC DE FG");
  // With E excluded, D has nobody to meet at the cap and makes a trial alone.
  EXPECT_EQ(MakeCompatible((*this)['E']), "ABC D FG");
}

TEST_F(Trials, AZoneBesideOneThatCannotBeSewnStaysOut) {
  JoinPairs();
  (*this)['C']->SetDegenerated(false);
  // C is not degenerated and was given no surface. A and B are linked to it and drop out as well.
  EXPECT_EQ(MakeConnected(), "D E FG");
  (*this)['F']->SetSewn(true);
  // F is sewn already, which takes G out too and leaves only the pair at the cap.
  EXPECT_EQ(MakeCompatible(), "DE");
}

TEST_F(Trials, AZoneWithoutItsPartnerIsTakenOut) {
  JoinPairs();
  const CapturedOutput out;
  (*this)['A']->AddObjectPair((*this)['B'], (*this)['C']);  // both there
  (*this)['B']->AddObjectPair((*this)['D'], (*this)['F']);  // none of them
  (*this)['C']->AddObjectPair((*this)['A'], (*this)['F']);
  // The pair of C is split: A is in the same trial but F is in another, so C goes and AB stays.
  EXPECT_EQ(MakeCompatible(), "AB DE FG");
  EXPECT_EQ(out.Get(), "  * Unresolved incompatibility\n");
}

TEST_F(Trials, TheStrategistMakesOnePass) {
  JoinPairs();
  for (const bool isConnected : {true, false}) {
    ZorAutoBaseDressmakerStrategist strategist(&Oracle);
    strategist.SetZones(All);
    strategist.SetSewByConnectedGroups(isConnected);
    ZorAutoBaseSewingTrials trials;
    EXPECT_TRUE(strategist.GetNextTrials(trials));
    EXPECT_EQ(Tell(trials), isConnected ? "ABC D E FG" : "ABC DE FG");
    EXPECT_FALSE(strategist.GetNextTrials(trials));
    // Calls are counted here, not the trials they gave: the first call made four or three of them,
    // the second none.
    EXPECT_EQ(strategist.GetNumberOfTrials(), 2);
  }
}

TEST_F(Trials, TrialsAreTheSameWithTheSameZonesAndCaps) {
  JoinPairs();
  ZorAutoBaseSewingTrial first(&Oracle), second(&Oracle);
  ZorListPtrZorAutoBaseZone zones;
  for (const char name : {'A', 'B', 'A'}) zones.Append((*this)[name]);
  first.SetZones(zones);
  // A, B, A becomes B, A, so neither the order nor a repeated zone may matter in the comparison.
  zones.RemoveAt(1);
  second.SetZones(zones);
  EXPECT_TRUE(first.IsSameAs(&second));
  second.SetNumberOfCapShells(1);
  EXPECT_FALSE(first.IsSameAs(&second));
  // The list still holds B and A and must be replaced, not extended. Only B has a track to a zone
  // outside the trial, namely C.
  first.GetBorderZones(zones);
  ASSERT_EQ(zones.Size(), 1);
  EXPECT_EQ(zones[1], (*this)['B']);
}

}  // namespace
