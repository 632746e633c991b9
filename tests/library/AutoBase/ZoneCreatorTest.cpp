/*
 * Runs zone creators on small skeletons and checks the rings of tracks, the pairs of fillet ends
 * and the counts they leave. Run registers the creators in the order given, lets the set fill
 * lists of zones, tracks and objects, and hands these to Made as their owner. A corner marks its
 * joints as treated and registers the tracks of the bands that are there already, so the order of
 * the creators matters. Lists count from 1, while sides and ends are -1 or 1.
 */
#include <set>

#include "AutoBase/ZorAutoBaseBuildableObjectsInstanciator.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneCreator.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseZoneCreatorSet.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "SkeletonFixture.h"

namespace {

using Tracks = ZorListPtr<ZorAutoBaseTrack>;

// Zones that count as fillets.
class FilletCouple : public ExtractCouple {
 public:
  using ExtractCouple::ExtractCouple;
  ZorAutoBaseLinearZone* CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>&) override {
    class Zone : public ZorAutoBaseLinearZone {
     public:
      using ZorAutoBaseLinearZone::ZorAutoBaseLinearZone;
      ZorAutoFilletBitangentLinearZone* AsBitangentLinearZone() override {
        return reinterpret_cast<ZorAutoFilletBitangentLinearZone*>(this);
      }
    };
    auto* const zone = new Zone(Oracle());
    zone->SetExtractCouple(this);
    return zone;
  }
};

// A corner for each joint, or for one bone with the joints at its ends.
class CornerCreator : public ZorAutoBaseHardZoneCreator {
 public:
  using ZorAutoBaseHardZoneCreator::AnalyseElementConvexity;
  using ZorAutoBaseHardZoneCreator::ZorAutoBaseHardZoneCreator;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override {
    // With Bone set, that bone alone is taken and joints are refused.
    return Bone ? iElement == Bone : ZorAutoBaseHardZoneCreator::IsConcerned(iElement);
  }
  // Makes one corner in a fixed order: the ring of tracks, the zone that carries it, the init that
  // collects the neighbours, and last the constructor.
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones, Tracks& ioTracks,
                      ZorListPtrZorAutoBaseBuildableObject& ioObjects) override {
    Tracks ring;
    ZorRawCollint sides;
    CreateTracksForElement(iElement, ring, sides);
    ioTracks.Append(ring);
    auto* const zone = new ZorAutoBaseHardZone(Oracle(), nullptr);
    ioZones.Append(zone);
    zone->AddTracks(ring, sides);
    ZorAutoBaseHardZoneInit* const init = GetInstanciator()->CreateHardZoneInit(zone);
    ioObjects.Append(init);
    init->SetWaitConstructor();
    // A joint stands for itself. For a bone, the joints at its ends -1 and 1 are added, so that
    // the corner covers both.
    ZorListPtr<ZorAutoBaseSkeletonJoint> joints = iElement->AsJoint();
    if (Bone)
      for (const int end : {-1, 1}) joints.Append(Bone->GetCartilage(end)->GetJoint());
    for (ZorAutoBaseSkeletonJoint* const joint : joints) {
      for (int time = 0; time < 2; ++time) RegisterNeighbourTracks(joint, init);  // the second time there is nothing new
      // Each joint of the corner leads to the same zone and counts as done, so a creator that runs
      // later in the set leaves it alone.
      joint->SetAttachedObject(zone);
      joint->SetTreated(true);
    }
    zone->CreateDefaultConstructor();
    // Borrowed pointers: the zone is in ioZones, which Run moves into Made.
    Corners.push_back(zone);
    return S_OK;
  }
  ZorAutoBaseSkeletonBone* Bone = nullptr;
  std::vector<ZorAutoBaseHardZone*> Corners;
};
class BandCreator : public ZorAutoBaseLinearZoneCreator {
 public:
  using ZorAutoBaseLinearZoneCreator::ZorAutoBaseLinearZoneCreator;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override {
    return iElement != Excluded && ZorAutoBaseLinearZoneCreator::IsConcerned(iElement);
  }
  void HandleFreeEnds(ZorAutoBaseThreadContext*, ZorAutoBaseLinearZone*, bool iIsPlusFree, bool iIsMinusFree) override {
    NbFreeEnds += iIsPlusFree + iIsMinusFree;
  }
  ZorAutoBaseSkeletonElement* Excluded = nullptr;
  int NbFreeEnds = 0;
};

class ZoneCreators : public Skeletons {
 protected:
  std::unique_ptr<ExtractCouple> MakeExtractCouple(int iKind) override { return std::make_unique<FilletCouple>(&Oracle, iKind); }
  // Four triangles on the points 0 to 3. Each of the 6 edges is used by two of them in opposite
  // directions, such as 0 to 1 in the first and 1 to 0 in the second.
  void BuildTetrahedron() { BuildPolyhedron({{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}}); }
  void Run(const std::vector<ZorAutoBaseSingleZoneCreator*>& iCreators) {
    class Set : public ZorAutoBaseZoneCreatorSet {
     public:
      using ZorAutoBaseZoneCreatorSet::RegisterCreator;
      using ZorAutoBaseZoneCreatorSet::ZorAutoBaseZoneCreatorSet;
    };
    Set set(&Oracle, &Instanciator);
    for (ZorAutoBaseSingleZoneCreator* const creator : iCreators) set.RegisterCreator(creator);
    ZorBody* const body = Factory->CreateBody();
    set.SetBodyOfCreators(Cells.CreatePersistentBody(&Context, body));
    ZorListPtr<ZorAutoBaseZone> zones;
    Tracks tracks;
    ZorListPtrZorAutoBaseBuildableObject objects;
    set.CreateZones(&Skeleton, zones, tracks, objects);
    for (ZorAutoBaseZone* const zone : zones) {
      Made.emplace_back(zone);
      if (ZorAutoBaseLinearZone* const band = zone->AsLinearZone())
        for (auto& couple : Extracts)
          if (couple.get() == band->GetExtractCouple()) static_cast<void>(couple.release());  // now the zone's
    }
    for (ZorAutoBaseTrack* const track : tracks) Made.emplace_back(track);
    for (ZorAutoBaseBuildableObject* const object : objects) Made.emplace_back(object);
  }
  // Where a track of the ring ends, the next one begins.
  static void CheckRing(const ZorAutoBaseZone* iZone, int iNbTracks) {
    Tracks ring;
    iZone->GetTracks(ring);
    EXPECT_EQ(ring.Size(), iNbTracks);
    for (ZorAutoBaseTrack* const track : ring) {
      ZorAutoBaseTrack* const next = iZone->GetNextTrack(track, 1);
      // Two missing vertices would compare equal below, so a null end stops the check first. The
      // ring leaves a track at the end named by its side and enters at the opposite one: with
      // sides 1 and then -1, vertex 1 of both tracks has to be the same.
      ASSERT_NE(track->GetVertex(track->GetSide(iZone)), nullptr);
      EXPECT_EQ(track->GetVertex(track->GetSide(iZone)), next->GetVertex(-next->GetSide(iZone)));
    }
  }
  // Each end of a fillet at the corner is the first one of a pair and the second one of another.
  static void CheckPairs(const ZorAutoBaseHardZone* iCorner, int iNbPairs) {
    const auto& inits = iCorner->GetInit()->GetLinearZoneInits();
    ASSERT_EQ(inits.Size(), 2 * iNbPairs);
    std::set<const ZorAutoBaseLinearZoneInit*> firsts, seconds;
    // The list is flat, with two entries for each pair: for 3 pairs, places 1, 3 and 5 are the
    // firsts and 2, 4 and 6 the seconds.
    for (int i = 1; i <= inits.Size(); ++i) (i % 2 ? firsts : seconds).insert(inits[i]);
    EXPECT_EQ(firsts, seconds);
    EXPECT_EQ(static_cast<int>(firsts.size()), iNbPairs);
  }

  ZorAutoBaseBuildableObjectsInstanciator Instanciator{&Oracle};
  // Cleared before Instanciator and the inherited Oracle, with which its objects were made,
  // because members are destroyed in reverse order and those of the base class last.
  std::vector<std::unique_ptr<ZorAutoBaseBuildableObject>> Made;
};

class ZoneCreatorOrders : public ZoneCreators, public testing::WithParamInterface<bool> {};

TEST_P(ZoneCreatorOrders, BandsAndCornersShareTheirEnds) {
  const bool areCornersFirst = GetParam();
  BuildTetrahedron();
  CornerCreator corners(&Oracle, &Instanciator);
  BandCreator bands(&Oracle, &Instanciator);
  if (areCornersFirst)
    Run({&corners, &bands});
  else
    Run({&bands, &corners});
  ASSERT_EQ(corners.Corners.size(), 4U);
  EXPECT_EQ(bands.NbFreeEnds, 0);
  for (const ZorAutoBaseHardZone* const corner : corners.Corners) {
    // Three bands end at a corner with a gap between each two, so 3 link tracks and 3 others make
    // 6.
    CheckRing(corner, 6);
    // When the corners run first there are no bands yet to register, so pairs are checked in the
    // other order alone.
    if (!areCornersFirst) CheckPairs(corner, 3);
    Tracks ring;
    corner->GetTracks(ring);
    int nbLinks = 0;
    for (ZorAutoBaseTrack* const track : ring) {
      const ZorAutoBaseLinkTrack* const link = track->AsLinkTrack();
      EXPECT_EQ(track->GetSide(corner), link ? -1 : 1);
      if (!link) continue;
      ++nbLinks;
      ASSERT_NE(link->GetOppositeTrack(), nullptr);
      EXPECT_EQ(link->GetOppositeTrack()->GetOppositeTrack(), link);
      // The band's track is the master in both orders, and the corner's follows it.
      EXPECT_EQ(track->GetMasterTrack(), link->GetOppositeTrack());
      EXPECT_TRUE(link->GetOppositeTrack()->GetZone()->IsLinear());
    }
    EXPECT_EQ(nbLinks, 3);
  }
  for (const auto& bone : Skeleton.GetBones()) CheckRing(bone->GetLinearZone(), 4);
}
INSTANTIATE_TEST_SUITE_P(, ZoneCreatorOrders, testing::Bool(),
                         [](const auto& order) { return order.param ? "CornersFirst" : "BandsFirst"; });

TEST_F(ZoneCreators, ACornerMayHoldABoneWithItsJoints) {
  BuildTetrahedron();
  CornerCreator wide(&Oracle, &Instanciator), corners(&Oracle, &Instanciator);
  BandCreator bands(&Oracle, &Instanciator);
  wide.Bone = Skeleton.GetBones()[0].get();
  bands.Excluded = wide.Bone;
  // wide has to run before corners: it marks 2 of the 4 joints as treated, which leaves 2 for
  // corners.
  Run({&bands, &wide, &corners});
  ASSERT_EQ(wide.Corners.size(), 1U);
  // Two sides that go on into the gaps beside the bone, and two bands with a gap between them at each end.
  CheckRing(wide.Corners[0], 8);
  // Of the 3 bones at each joint one lies inside the corner, so 2 bands end at each, 4 in all.
  CheckPairs(wide.Corners[0], 4);
  EXPECT_EQ(corners.Corners.size(), 2U);
}

TEST_F(ZoneCreators, ConvexityIsThatOfTheFilletsThatEndThere) {
  BuildTetrahedron();
  for (const auto& bone : Skeleton.GetBones()) bone->GetExtractCouple()->SetOrientation(1);
  BandCreator bands(&Oracle, &Instanciator);
  Run({&bands});
  ZorAutoBaseSkeletonBone* const bone = Skeleton.GetBones()[0].get();
  ZorAutoBaseSkeletonJoint* const joint = bone->GetCartilage(1)->GetJoint();
  const CornerCreator corners(&Oracle, &Instanciator);
  struct Case {
    ZorAutoBaseSkeletonElement* Element;
    int Orientation, Plus, Minus;  // the bone's own, which counts at the joint alone
  };
  // In the second case 3 bones meet in the joint: the one set to -1 goes to minus and the 2 others
  // to plus, so count is 3 and they are not alike. In the third case the bone itself is not
  // counted, and the 2 others at each of its joints give 4, all of them plus.
  for (const Case& now : {Case{joint, 1, 3, 0}, {joint, -1, 2, 1}, {bone, -1, 4, 0}}) {
    bone->GetExtractCouple()->SetOrientation(now.Orientation);
    int count = 0;
    bool areUsable = false, areAlike = false;
    ZorListPtr<ZorAutoBaseSkeletonCartilage> plus, minus;
    corners.AnalyseElementConvexity(now.Element, count, areUsable, areAlike, &plus, &minus);
    EXPECT_EQ(count, now.Plus + now.Minus);
    EXPECT_TRUE(areUsable);
    EXPECT_EQ(areAlike, now.Minus == 0);
    EXPECT_EQ(plus.Size(), now.Plus);
    EXPECT_EQ(minus.Size(), now.Minus);
  }
}

TEST_F(ZoneCreators, ARingAroundAHoleHasFreeEnds) {
  AddPolyLine(12, true);
  AddPolyLine(12, true);
  for (int i = 1; i <= 12; ++i) Join(0, i, 1, 13 - i);
  Build();
  BandCreator bands(&Oracle, &Instanciator);
  Run({&bands});
  EXPECT_EQ(bands.NbFreeEnds, 2);
  // These values differ from the expected ones, so the call has to write all three outputs even
  // where no fillet ends.
  int count = 5;
  bool areUsable = true, areAlike = true;
  CornerCreator(&Oracle, &Instanciator).AnalyseElementConvexity(Skeleton.GetBones()[0].get(), count, areUsable, areAlike);
  EXPECT_EQ(count, 0);
  EXPECT_FALSE(areUsable || areAlike);
}

TEST_F(ZoneCreators, ABandWithoutAZoneCountsAsFailed) {
  class Counting : public ZorTopOracle {
   public:
    using ZorTopOracle::ZorTopOracle;
    ZorVLXAutoBaseCheckData* ReadCheckData() override { return &Data; }
    ZorVLXAutoBaseCheckData Data;
  } oracle(Configuration, ZorGetTolerance(Factory.get()), &Context, &Cells);
  class Set : public ZorAutoBaseZoneCreatorSet {
   public:
    using ZorAutoBaseZoneCreatorSet::RegisterCreator;
    using ZorAutoBaseZoneCreatorSet::ZorAutoBaseZoneCreatorSet;
  } set(&oracle, &Instanciator);
  class Failing : public BandCreator {
   public:
    using BandCreator::BandCreator;
    // Fails for each bone it is given, so the 6 bones of the tetrahedron give 6 failures.
    HRESULT CreateZones(ZorAutoBaseSkeletonElement*, ZorListPtr<ZorAutoBaseZone>&, Tracks&,
                        ZorListPtrZorAutoBaseBuildableObject&) override {
      return E_FAIL;
    }
  } bands(&oracle, &Instanciator);
  set.RegisterCreator(&bands);
  BuildTetrahedron();
  ZorListPtr<ZorAutoBaseZone> zones;
  Tracks tracks;
  ZorListPtrZorAutoBaseBuildableObject objects;
  set.CreateZones(&Skeleton, zones, tracks, objects);
  EXPECT_EQ(oracle.Data.GetNumberOfFailedLinearZones(), 6);
  set.RegisterCreator(nullptr);  // is reported, and no creator runs
  set.SetBodyOfCreators(nullptr);
  set.CreateZones(&Skeleton, zones, tracks, objects);
  // The count lives in the oracle and runs on, so another try of the bands would have raised it to
  // 12.
  EXPECT_EQ(oracle.Data.GetNumberOfFailedLinearZones(), 6);
}

}  // namespace
