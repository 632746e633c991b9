/*
 * Checks the zones that fillet creators make where the bones of a skeleton meet: at corners whose
 * fillets differ in orientation, and at joints where loops of bones cross. The fixture runs a
 * whole set of creators over the skeleton of its base class and sorts the zones by class name.
 * Orientations have to be set before that run, because it empties slots of Extracts. The second
 * test builds its joints by hand and asks a single creator, first whether it is concerned and then
 * for the zones. Either way Made ends up owning what was created.
 */
#include "../AutoBase/SkeletonFixture.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletBuildableObjectsGenerator.h"
#include "AutoFillet/ZorAutoFilletMultiConvexityCornerZone.h"
#include "AutoFillet/ZorAutoFilletTwistedHardZoneCreator.h"
#include "AutoFillet/ZorAutoFilletZoneCreatorSet.h"

namespace {

using Tracks = ZorListPtr<ZorAutoBaseTrack>;

class FilletCorners : public Skeletons {
 protected:
  std::unique_ptr<ExtractCouple> MakeExtractCouple(int) override {
    return std::make_unique<ZorAutoFilletBitangentPolyLineExtractCouple>(&Oracle);
  }
  // All zones of the skeleton, by the names of their classes.
  std::map<std::string, std::vector<ZorAutoBaseZone*>> MakeZones() {
    ZorAutoFilletBuildableObjectsInstanciator instanciator(&Oracle);
    ZorAutoFilletZoneCreatorSet creators(&Oracle, &instanciator, &Tool, nullptr);
    creators.SetBodyOfCreators(Cells.CreatePersistentBody(&Context, Factory->CreateBody()));
    ZorListPtr<ZorAutoBaseZone> zones;
    Tracks tracks;
    ZorListPtrZorAutoBaseBuildableObject objects;
    creators.CreateZones(&Skeleton, zones, tracks, objects);
    std::map<std::string, std::vector<ZorAutoBaseZone*>> byName;
    for (ZorAutoBaseZone* const zone : zones) {
      byName[zone->GetClassNameW()].push_back(zone);
      Made.emplace_back(zone);
      // A linear zone owns its couple, so the matching slot of Extracts has to let go of it, or
      // both would delete it. The slot stays behind as null.
      if (ZorAutoBaseLinearZone* const fillet = zone->AsLinearZone())
        for (auto& couple : Extracts)
          if (couple.get() == fillet->GetExtractCouple()) static_cast<void>(couple.release());  // now the zone's
    }
    for (ZorAutoBaseTrack* const track : tracks) Made.emplace_back(track);
    for (ZorAutoBaseBuildableObject* const object : objects) Made.emplace_back(object);
    return byName;
  }
  // Needs an entry for each couple in Extracts, since the index isn't checked, and has to come
  // before MakeZones, which leaves null slots.
  void SetOrientations(const std::vector<int>& iOrientations) {
    for (std::size_t i = 0; i < Extracts.size(); i++) Extracts[i]->SetOrientation(iOrientations[i]);
  }

  ZorAutoConstantFilletTool Tool{&Oracle};
  // Declared after Tool and so destroyed before it, and before the members of the base class.
  std::vector<std::unique_ptr<ZorAutoBaseBuildableObject>> Made;
};

TEST_F(FilletCorners, OfBothConvexitiesKnowTheOddFillet) {
  BuildPolyhedron({{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}});
  // Four corners with three edges each share six edges. The one with the other sign ends at two
  // corners, which become multi-convexity zones. The remaining two have three edges alike and
  // become tritangent zones.
  SetOrientations({-1, 1, 1, 1, 1, 1});
  ZorAutoBaseLinearZone* odd = nullptr;
  const auto zones = MakeZones();
  EXPECT_EQ(zones.at("ZorAutoFilletBitangentLinearZone").size(), 6u);
  EXPECT_EQ(zones.at("ZorAutoFilletTritangentZone").size(), 2u);
  for (ZorAutoBaseZone* const zone : zones.at("ZorAutoFilletBitangentLinearZone"))
    if (zone->AsLinearZone()->GetExtractCouple()->GetOrientation() < 0) odd = zone->AsLinearZone();
  const std::vector<ZorAutoBaseZone*>& corners = zones.at("ZorAutoFilletMultiConvexityCornerZone");
  ASSERT_EQ(corners.size(), 2u);
  for (ZorAutoBaseZone* const zone : corners) {
    const ZorAutoFilletMultiConvexityCornerZone& corner = *zone->AsMultiConvexityCornerZone();
    ASSERT_TRUE(corner.GetOddLinkTrack());
    EXPECT_EQ(corner.GetOddLinkTrack()->GetOtherZone(zone), odd);
    // The support lies between the two others.
    ASSERT_TRUE(corner.GetSupportTrack());
    for (const int side : {1, -1}) {
      int end = 0;
      // The call also writes to end which end of the fillet lies here. Asking the fillet for its
      // neighbour at that end has to lead back to this corner.
      const ZorAutoFilletBitangentLinearZone* const fillet = corner.GetNeighbourBitangentZone(side, end);
      ASSERT_TRUE(fillet);
      EXPECT_EQ(fillet->GetExtractCouple()->GetOrientation(), 1);
      EXPECT_EQ(fillet->GetNeighbourZone(end), zone);
      EXPECT_EQ(corner.GetNextTrack(corner.GetSupportTrack(), -side), corner.GetNextLinkTrack(side));
    }
    EXPECT_EQ(corner.GetCuttingElement()->GetNeighbourInit()->GetLinearZone(), odd);
  }
}

// Bones that leave a joint and come back, with a gap after each end.
TEST_F(FilletCorners, LoopsThatCrossAreFilled) {
  using Cartilage = ZorAutoBaseSkeletonCartilage;
  std::vector<std::unique_ptr<ZorAutoBasePolyLineExtract>> extracts;
  const auto addExtract = [&] {
    AddPolyLine(3, false);
    extracts.push_back(std::make_unique<ZorAutoBasePolyLineExtract>(&Oracle, Lines.back()->GetExtractContainer()));
    for (int i = 1; i <= 3; i++) extracts.back()->AddIndex(i, 1);
    return extracts.back().get();
  };
  // The letters go round the joint: the first A is where bone A leaves, the second where it
  // returns. In ABBA one loop lies within the other, in AABB they follow each other, in ABAB they
  // interleave, and that order alone concerns the creator.
  for (const std::string order : {"ABBA", "AABB", "ABAB"}) {
    std::map<char, std::unique_ptr<ZorAutoBaseSkeletonBone>> bones;
    std::vector<std::unique_ptr<ExtractCouple>> couples;
    ZorAutoBaseSkeletonJoint::Cartilages cartilages;
    for (const char name : order) {
      // Has to be asked before bones[name] adds the entry. ABAB thus gives eight cartilages: A,
      // gap, B, gap, A reversed, gap, B reversed, gap.
      const bool isBack = bones.contains(name);
      if (!isBack) {
        couples.push_back(std::make_unique<ExtractCouple>(&Oracle, 1));
        for (const int number : {1, 2}) couples.back()->SetExtract(number, addExtract());
        bones[name] = std::make_unique<ZorAutoBaseSkeletonBone>(&Oracle, couples.back().get());
      }
      cartilages.push_back(std::make_unique<Cartilage>(&Oracle, bones[name].get(), isBack ? -1 : 1));
      cartilages.push_back(std::make_unique<Cartilage>(&Oracle, addExtract()));
    }
    ZorAutoBaseSkeletonJoint joint(&Oracle, std::move(cartilages));
    ZorAutoFilletTwistedHardZoneCreator creator(&Oracle, nullptr);
    creator.SetBodies(Cells.CreatePersistentBody(&Context, Factory->CreateBody()));
    const bool isTwisted = order == "ABAB";
    ASSERT_EQ(creator.IsConcerned(&joint), isTwisted) << order;
    if (!isTwisted) continue;
    ZorListPtr<ZorAutoBaseZone> zones;
    Tracks tracks;
    ZorListPtrZorAutoBaseBuildableObject objects;
    ASSERT_EQ(creator.CreateZones(&joint, zones, tracks, objects), S_OK);
    // Made takes over before the checks below, as an ASSERT that fails leaves the test at once.
    for (ZorAutoBaseZone* const zone : zones) Made.emplace_back(zone);
    for (ZorAutoBaseTrack* const track : tracks) Made.emplace_back(track);
    // Along A to where it comes back, then the gaps beside the end of B that is left.
    ASSERT_EQ(zones.Size(), 1);
    EXPECT_EQ(tracks.Size(), 4);
    ASSERT_TRUE(tracks[1]->AsPolyLineExtractTrack());
    // A comes first in the order, so its couple is couples[0]. The lists count from 1, the vectors
    // from 0.
    EXPECT_TRUE(tracks[1]->AsPolyLineExtractTrack()->ContainsExtract(couples[0]->GetExtract(-1)));
    EXPECT_TRUE(tracks[3]->AsLinkTrack());
    EXPECT_TRUE(bones['A']->IsTreated());
    EXPECT_FALSE(bones['B']->IsTreated());
    ASSERT_EQ(creator.GetConsumedCouples().Size(), 1);
    EXPECT_EQ(creator.GetConsumedCouples()[1], couples[0].get());
  }
}

}  // namespace
