/*
 * Asks a journal spy for the images and parents of cells and compares them with what is expected
 * under its various filters. The first test writes a journal by hand over the cells of a box,
 * which go by letters so that a whole chain can be given as a short string. The others use real
 * geometry: an edge reported on every face of a box, and a fillet engine that writes its own
 * entries.
 */
#include "PersistentFixture.h"

class JournalSpy : public PersistentBodies {
 protected:
  // Locate counts from 1, so the first known cell becomes 'a' and the seventh 'g'. The letters
  // keep the order of the list, which makes the comparisons depend on the order in which the spy
  // finds cells.
  std::string Names(const ZorListPtr<ZorCell>& iCells) {
    std::string names;
    for (const ZorCell* cell : iCells) names += static_cast<char>('a' + Known.Locate(const_cast<ZorCell*>(cell)) - 1);
    return names;
  }
  ZorCell* At(char iName) { return Known[iName - 'a' + 1]; }
  // An info of 0 means that the entry is reported without any info object.
  void Report(ZorQelJournal::Type iType, const std::string& iFirsts, const std::string& iLasts, int iInfo = 0) {
    ZorQelJournal::Objects firsts, lasts;
    for (const char name : iFirsts) firsts.Append(At(name));
    for (const char name : iLasts) lasts.Append(At(name));
    const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(iInfo));
    Journal->Report(iType, firsts, lasts, iInfo ? static_cast<ZorQelJournalInfo*>(info) : nullptr);
  }

  ZorListPtr<ZorCell> Known;  // faces a to f, edges g to r
  ZorHandle<ZorQelJournalList> Journal = MakeJournal();
};

TEST_F(JournalSpy, FollowsChainsThroughItsFilters) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {30, 20, 10}));
  // Faces go in before edges; the letters used below depend on this order.
  for (const int dimension : {2, 1}) Known.Append(box->GetCells(dimension));
  Report(ZorQelJournal::Modification, "a", "bc");
  Report(ZorQelJournal::Modification, "b", "d");
  Report(ZorQelJournal::Creation, "ae", "g", 101);  // a track on two faces
  Report(ZorQelJournal::Modification, "g", "h");
  Report(ZorQelJournal::Creation, "e", "i", 102);
  Report(ZorQelJournal::Deletion, "j", "");
  Report(ZorQelJournal::Creation, "k", "l", -2);

  const auto list = [](std::initializer_list<int> numbers) {
    ZorRawCollint infos;
    for (const int number : numbers) infos.Append(number);
    return infos;
  };
  // Images and Parents are both asked with the filters that Set puts on a spy made for that row
  // alone.
  struct Case {
    char Asked;
    const char *Images, *Parents;
    std::function<void(ZorTopJournalSpy&)> Set;
  };
  // From a the chain runs to b and c, b becomes d, and g becomes h. The cells in between, b and g,
  // don't show up, which leaves "cdh". Backwards, h leads through g to both a and e. The entry of
  // k is a creation like those of e, but with info -2, and k is not among its own images while e
  // is.
  const Case cases[] = {
      {'a', "cdh", "", [](auto&) {}},
      {'h', "h", "ae", [](auto&) {}},
      {'d', "d", "a", [](auto&) {}},
      {'e', "ehi", "", [](auto&) {}},  // still there
      {'f', "f", "", [](auto&) {}},    // the journal doesn't know it
      {'j', "", "", [](auto&) {}},
      {'k', "l", "", [](auto&) {}},
      {'a', "h", "", [](auto& spy) { spy.SetLookedUpDimension(1); }},
      {'a', "cd", "", [](auto& spy) { spy.SetLookedUpDimension(-2); }},
      {'h', "h", "", [](auto& spy) { spy.SetLookedUpDimension(1); }},
      {'e', "i", "",
       [&](auto& spy) {
         spy.SetInfoToKeep(list({102, 202}));
       }},
      {'a', "h", "",
       [&](auto& spy) {
         // The entry from g to h has no info of its own; h still counts because the step from a to
         // g carries 101.
         spy.SetInfoToKeep(list({101, 201}));
       }},
      {'a', "cd", "", [](auto& spy) { spy.SetFollowOnlyUsingModifyOrders(true); }},
      {'k', "", "", [](auto& spy) { spy.SetFollowOnlyUsingModifyOrders(true); }},
      {'e', "ei", "", [](auto& spy) { spy.SetIgnoreChildrenWithSeveralParents(true); }},
      {'e', "h", "", [&](auto& spy) { spy.SetCellsToTakeIntoAccount(At('h')); }},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << test.Asked << " -> " << test.Images);
    ZorTopJournalSpy spy(nullptr);
    test.Set(spy);
    ZorListPtr<ZorCell> found;
    spy.SpyCell(Journal, At(test.Asked), found);
    EXPECT_EQ(Names(found), test.Images);
    spy.SpyCellParents(Journal, At(test.Asked), found);
    EXPECT_EQ(Names(found), test.Parents);
  }
}

// An edge of a box lies on two of its faces.
TEST_F(JournalSpy, LooksForLinesOnTheParentFace) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {30, 20, 10}));
  ZorEdge* const edge = box->GetCells<ZorEdge>()[1];
  // The edge is reported as made from all six faces, though it lies on two, so the journal alone
  // can't give the right answer and the filter has to.
  for (ZorFace* face : box->GetCells<ZorFace>()) Journal->ReportCreation(static_cast<ZorGeometry*>(face), edge);
  int images = 0;
  Spy.SetLookedUpDimension(1);
  Spy.SetChildEdgeShouldHaveAPLineOnParentFace(true);
  for (ZorFace* face : box->GetCells<ZorFace>()) {
    ZorListPtr<ZorCell> found;
    Spy.SpyCell(Journal, face, found);
    // The comparison turns the side into 0 or 1: a face that the edge borders, on whichever side,
    // must give one image, any other face none.
    EXPECT_EQ(found.Size(), edge->GetSide(face) != 0);
    images += found.Size();
  }
  EXPECT_EQ(images, 2);
}

// How the tracks of a ribbon are told apart: by the support that they lie on, and by its side.
TEST_F(JournalSpy, FindsTheTracksOfARibbon) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {100, 50, 40}));
  // The places asked for are midpoints of faces, because a point on an edge would lie in the boxes
  // of two faces and the first one would be taken.
  const auto faceAt = [&](const ZorMathPoint& place) {
    const ZorListPtr<ZorFace> faces = box->GetCells<ZorFace>();
    return *std::ranges::find_if(faces, [&](const ZorFace* face) { return face->GetBoundingBox().IsContaining(place, 0.01); });
  };
  ZorFace *const top = faceAt({50, 25, 40}), *const side = faceAt({50, 0, 20});
  ZorTopData data(nullptr, Journal);
  auto* const engine = new ZorDynSolidFilletQel(Factory, &data, box);
  ZorDynFillet fillet(Factory, &data, engine);
  engine->DisableRelimitation(true);
  // The infos that the spy filters by below are those that the engine writes for its supports.
  engine->AddSupportJournalInfo(true);
  ZorDynFilletRadius radius(5);
  ZorDynFaceFaceFilletRibbon ribbon(top, side, &radius);
  fillet.Append(&ribbon);
  ASSERT_EQ(fillet.Run(), 0);
  ASSERT_TRUE(fillet.GetResult());

  struct Case {
    const ZorFace* Support;
    int Infos[2];
    ZorMathPoint Place;
  };
  // A fillet of radius 5 between z = 40 and y = 0 touches the top at y = 5 and the side at z = 40
  // - 5 = 35. The places lie halfway along these two lines and show that each support got its own
  // track.
  for (const Case& test : {Case{top, {101, 201}, {50, 5, 40}}, Case{side, {102, 202}, {50, 0, 35}}}) {
    ZorTopJournalSpy spy(nullptr);
    spy.SetLookedUpDimension(1);
    spy.SetChildEdgeShouldHaveAPLineOnParentFace(true);
    ZorRawCollint infos;
    for (const int info : test.Infos) infos.Append(info);
    spy.SetInfoToKeep(infos);
    ZorListPtr<ZorCell> tracks;
    spy.SpyCell(Journal, test.Support, tracks);
    ASSERT_EQ(tracks.Size(), 1);
    EXPECT_TRUE(tracks[1]->GetBoundingBox().IsContaining(test.Place, 0.01));
  }
}
