#include <sstream>

#include "Fixture.h"
#include "ZorTopShellExpansion.h"
#include "build/ZorBodyOfCells.h"
#include "stream/ZorQelOutput.h"
#include "support/Replay.h"
#include "topology/ZorInputType.h"

class UnfoldRecords : public Unfolding {
 protected:
  // The dump lists an operator's options as text, so one comparison covers them together and a
  // failure shows which of them differs.
  static std::string DumpOf(ZorTopOperator& ioOperator) {
    std::ostringstream text;
    ZorQelOutput output(&text);
    ioOperator.Dump(output);
    return text.str();
  }
  // An operator of earlier times: it declared its objects in one row.
  class Earlier : public ZorTopOperator {
   public:
    Earlier(ZorGeoFactory* iFactory, ZorBody* iSkin, const ZorListPtrZorIQelObject& iObjects)
        : ZorTopOperator(iFactory), _Skin(iSkin), _Objects(iObjects) {}
    // The skin is added first and the objects follow in the order of the list, which is the order
    // in which a loader finds them. The base class is called last, when the inputs are complete.
    void RequireDefinitionOfInputAndOutputObjects() override {
      AddInputBody(_Skin, ZorPlainInput);
      for (ZorIQelObject* const object : _Objects) AddInputObject(object, ZorPlainInput);
      ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
    }

   private:
    ZorBody* _Skin;
    ZorListPtrZorIQelObject _Objects;
  };
  // What a loader of that version makes from its record with these fields.
  template <class Write>
  Unfold Load(const ZorListPtrZorIQelObject& iObjects, short iVersion, const Write& iWriteFields) {
    // The base part has to be written first and the fields after it, within a header of level 1.
    // iVersion goes to the loader and is independent of the field of that name: the first layout
    // below is loaded with 2 but holds 1.
    ZorQelStream record(Factory);
    Earlier(Factory, Skin, iObjects).WriteInput(record);
    record.OpenWriteStreamHeader(1);
    iWriteFields(record);
    record.CloseWriteStreamHeader();
    ZorQelStream reader(record.GetBytes(), Factory);
    return Unfold(ZorLoadZorTopFrFShellUnfold(reader, 1, iVersion));
  }

  // Four points make three strips with two folds between them. Fold and Face are initialized from
  // Skin, so they have to be declared after it.
  ZorBody* const Skin = BodyOf(MakeFoldedSheet({{0, 0, 0}, {40, 0, 0}, {50, 0, 30}, {90, 0, 0}}));
  ZorEdge* const Fold = InnerEdges(Skin)[1];
  ZorFace* const Face = CellOf<ZorFace>(Skin);
};

TEST_F(UnfoldRecords, KeepEveryOption) {
  const Unfold unfold = Make(Skin);
  ZorBody* const wire = CreateBodyMonoWireMonoEdge(Fold, Factory);
  const ZorMathPlane target(ZorMathPoint(1, 2, 3), ZorMathVector(0, 1, 0), ZorMathVector(0, 0, 1));
  unfold->SetUnfoldLocation(Factory->CreatePlane(target), Factory->CreatePoint(ZorMathPoint(4, 5, 6)));
  EXPECT_EQ(unfold->SetInitialLocation(Fold->GetStartVertex(), Fold, Face), 0);
  unfold->SetTargetLocation(&target);
  unfold->SetJournalOptions(1, ZorQelJournal::Modification);
  unfold->SetCellsToFix(Fold);
  ZorRawColldouble angles;
  for (const double angle : {0.25, 0.5}) angles.Append(angle);
  ZorListVal<ZorMathPoint2D> pairs;
  for (const double at : {0.0, 1.0}) pairs.Append({at, at});
  ZorLaw* law = Factory->CreateLaw(pairs);
  unfold->SetWireImages(wire, wire, angles, &law);
  unfold->SetFittingWithAddedPoints();
  unfold->SetTransfertTolerance(0.03);

  ZorQelStream record(Factory);
  unfold->WriteInput(record);
  ZorQelStream reader(record.GetBytes(), Factory);
  // The reader works on the same factory, so the cells and bodies that the record refers to can be
  // found there.
  const Unfold loaded(ZorLoadZorTopFrFShellUnfold(reader, 1, 4));
  ASSERT_TRUE(loaded);
  EXPECT_EQ(DumpOf(*loaded), DumpOf(*unfold));
  ZorQelStream again(Factory);
  // Writing what was loaded must give the same bytes, which also catches an option that the dump
  // wouldn't show.
  loaded->WriteInput(again);
  EXPECT_TRUE(std::ranges::equal(again.GetBytes(), record.GetBytes()));
}

// Objects of older records stand in the base record, in order.
TEST_F(UnfoldRecords, OlderOnesAreRead) {
  ZorEdge* const torn = InnerEdges(Skin)[2];
  // The torn edge comes first, then vertex, edge and face of the initial location. The count of 1
  // in the fields below tells where the edges end and the location begins.
  ZorListPtrZorIQelObject objects(torn);
  for (ZorIQelObject* const object : std::initializer_list<ZorIQelObject*>{Fold->GetStartVertex(), Fold, Face})
    objects.Append(object);
  const Unfold expected = Make(Skin);
  // Tearing this fold would part the strips, but the operator is never run here. It serves for
  // comparing options.
  Tear(*expected, torn);
  expected->SetInitialLocation(Fold->GetStartVertex(), Fold, Face);
  expected->SetJournalOptions(1, ZorQelJournal::Modification);
  // These two values are what SetJournalOptions got for the expected operator, and all layouts
  // write them in this form.
  const auto writeTail = [](ZorQelStream& record) {
    record.WriteBoolean("DifferentiateTearedEdges", true);
    record.WriteShort("ItemType", ZorQelJournal::Modification);
  };
  const auto options = [](ZorTopFrFShellUnfold& unfold) {  // without the operator's own inputs
    const std::string dump = DumpOf(unfold);
    return dump.substr(0, dump.rfind("-----"));
  };

  const Unfold first = Load(objects, 2, [&](ZorQelStream& record) {
    record.WriteShort("iVersion", 1);
    record.WriteShort("EdgeListSize", 1);
    // The last of the three flags announces the initial location, the one place that the expected
    // operator has been given.
    for (const bool isGiven : {false, false, true}) record.WriteBoolean("InfoGiven", isGiven);
    writeTail(record);
  });
  ASSERT_TRUE(first);
  EXPECT_EQ(options(*first), options(*expected));

  const Unfold third = Load(objects, 3, [&](ZorQelStream& record) {
    record.WriteShort("iVersion", 3);
    record.WriteShort("EdgeListSize", 1);
    // In this layout two numbers take the place of the three flags, and four counts, here all
    // zero, stand behind the tail.
    record.WriteShort("InitialLocation", 1);
    record.WriteShort("TargetLocation", 0);
    writeTail(record);
    for (int i = 0; i < 4; i++) record.WriteLong("Nb", 0);
  });
  ASSERT_TRUE(third);
  EXPECT_EQ(options(*third), options(*expected));

  // Here the fields name body and cells by their persistent tags, so the base part gets no objects
  // besides the skin. Version and count are parameters, so that a wrong one can be written too.
  const auto writeFourth = [&](ZorQelStream& record, short version, int edges) {
    record.WriteShort("iVersion", version);
    record.WriteLong("pBody", static_cast<int>(Skin->GetPersistentTag()));
    record.WriteShort("EdgeListSize", static_cast<short>(edges));
    // One tag is written whatever the count says. With a count of 30000, which still fits a short,
    // the loader meets other fields where it expects more edges.
    record.WriteLong("edges2TearList", static_cast<int>(torn->GetPersistentTag()));
    record.WriteShort("InitialLocation", 1);
    for (const ZorCell* const cell : std::initializer_list<const ZorCell*>{Fold->GetStartVertex(), Fold, Face})
      record.WriteLong("pInitial", static_cast<int>(cell->GetPersistentTag()));
    record.WriteShort("TargetLocation", 0);
    writeTail(record);
    for (int i = 0; i < 2; i++) record.WriteLong("Nb", 0);
  };
  const Unfold fourth = Load({}, 4, [&](ZorQelStream& record) { writeFourth(record, 4, 1); });
  ASSERT_TRUE(fourth);
  EXPECT_EQ(options(*fourth), options(*expected));
  EXPECT_FALSE(Load({}, 4, [&](ZorQelStream& record) { writeFourth(record, 99, 1); })) << "a version to come";
  // A damaged count takes what is there.
  EXPECT_TRUE(Load({}, 4, [&](ZorQelStream& record) { writeFourth(record, 4, 30000); }));
}

TEST_F(UnfoldRecords, AnotherProcessGetsTheSame) {
  const Unfold unfold = Make(Skin);
  ZorBody* const half = BodyOf(MakeHalfCylinder(100, 300));
  const std::unique_ptr<ZorTopShellExpansion> expansion(ZorCreateTopShellExpansion(Factory, &Data, half));
  expansion->SetInitialLocation(CreateBodyMonoWireMonoEdge(StraightEdge(half, -100), Factory));
  expansion->SetOriginOnReference({100, 0, 0});
  expansion->SetReferenceVector({0, 0, 1});
  const Unfold constrained = Make(Skin);
  // Three strips hang together in a row, so tearing one fold leaves two pieces. This operator is
  // meant to fail when it runs.
  Tear(*constrained, InnerEdges(Skin)[2]);
  constrained->SetInitialLocation(Fold->GetStartVertex(), Fold, Face);
  ZorRawColldouble angles;
  for (int i = 0; i < 2; i++) angles.Append(0);
  constrained->SetWireImages(CreateBodyMonoWireMonoEdge(Fold, Factory), MakePolyline({{0, 0, 0}, {60, 0, 0}}), angles, nullptr);
  // The operators are set up outside, and just their runs are replayed. The run that ends in an
  // error counts as well: it has to fail alike elsewhere to make up the three.
  const std::string report = ReplayElsewhere([&] {
    unfold->Run();
    EXPECT_EQ(ErrorOf([&] { constrained->Run(); }), "TopOpInFrFSUInvalidSkin_ERR_7672") << "it fell apart";
    expansion->Run();
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "3 the same, 0 different, 0 refused");
}
