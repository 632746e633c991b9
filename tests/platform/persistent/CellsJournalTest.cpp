#include "PersistentFixture.h"

using CellsJournal = PersistentBodies;

// A cut, a fillet and another cut with the same tool further on; the caller only knows the first and the last body, and the tool.
TEST_F(CellsJournal, TellsARunFromItsFirstToItsLastBody) {
  ZorPersistentBody* const first = Persist(MakeBody(MakeBox({0, 0, 0}, {60, 40, 20})));
  ZorPersistentBody* const tool = Persist(MakeBody(MakeBox({20, -1, 10}, {30, 41, 21})));
  ZorPersistentCellsJournal run(&Cells, nullptr, &Context);
  ZorPersistentBody* last = first;
  const auto goOn = [&](ZorBody* result, ZorQelJournalList* journal) {
    ZorPersistentBody* const next = MoveOn(last, result, journal);
    tool->CreateCellsRepresentationFromJournal(&Context, next, journal, &Spy, 0);
    ZorListPtr<ZorCell> made = result->GetCells();
    made.Remove(last->GetBody(&Context)->GetCells());
    run.ReportCreationFromQelJournal(journal, made);
    if (last != first) Cells.RemoveBody(last);
    last = next;
  };
  auto journal = MakeJournal();
  goOn(Subtract(first->GetBody(&Context), tool->GetBody(&Context), journal), journal);
  journal = MakeJournal();
  goOn(Round(last->GetBody(&Context), {3, 8}, 1, journal), journal);
  ASSERT_EQ(last->GetBody(&Context)->GetCells(2).Size(), 12);

  const auto told = MakeJournal();
  run.FillQelJournal(told, first, last, 0, 0, 0);
  run.FillQelJournal(told, tool, last, 1, 1, 0);
  told->Tass();
  ExpectCompleteJournal(told, {first->GetBody(&Context)}, last->GetBody(&Context), tool->GetBody(&Context));

  // A fillet comes from what was there before the run, not from what was made on the way.
  ZorListPtr<ZorPersistentCell> created;
  run.GetAllCreatedCells(created);
  int fillets = 0;
  for (ZorPersistentCell* cell : created) {
    const auto* const face = cell->CastToFace() ? cell->CastToFace()->GetFaceRepresentation(&Context, last) : nullptr;
    if (!face) continue;
    EXPECT_EQ(face->GetSurface()->GetTypeCode(), ZorType::Cylinder);
    fillets++;
  }
  EXPECT_EQ(fillets, 2);
}

// A cell that was reported twice comes from the same cells in whatever order that was: what it became it from goes first.
TEST_F(CellsJournal, NearestKinshipCounts) {
  ZorPersistentBody* const from = Persist(MakeBody(MakeBox({0, 0, 0}, {60, 40, 20})));
  ZorPersistentBody* const to = Persist(MakeBody(MakeBox({0, 0, 0}, {50, 40, 20})));
  const auto cellOf = [&](const ZorPersistentBody* body) {
    return ZorPersistentCell::GetUniquePersistentCellFromZorCell(&Cells, body->GetAllZorCells(&Context, 2)[1]);
  };
  for (const bool isCreatedFirst : {true, false}) {
    ZorPersistentCellsJournal run(&Cells, nullptr, &Context);
    if (isCreatedFirst) run.ReportCreation(cellOf(from), cellOf(to));
    run.ReportModification(cellOf(from), cellOf(to));
    if (!isCreatedFirst) run.ReportCreation(cellOf(from), cellOf(to));
    const auto told = MakeJournal();
    run.FillQelJournal(told, from, to, 0, 1, 1);
    ASSERT_GT(told->GetNumberOfEntries(), 0);
    EXPECT_EQ(told->Next(nullptr)->CastToReportItem()->GetType(), ZorQelJournal::Modification);
  }
}

// The run works on a body that was prepared from the caller's: a face of that one is several here, known as parts of it.
TEST_F(CellsJournal, LeadsFromPartsToTheWhole) {
  ZorPersistentBody* const input = Persist(MakeBody(MakeBox({0, 0, 0}, {60, 40, 20})), 0, 0, 0);
  const auto isUpper = [](const ZorCell* face) { return face->GetBoundingBox().GetLow().Z > 19; };
  const ZorListPtr<ZorCell> faces = input->GetAllZorCells(&Context, 2);
  ZorCell* const whole = *std::ranges::find_if(faces, isUpper);

  auto journal = MakeJournal();
  ZorPersistentBody* const work =
      Persist(Subtract(input->GetBody(&Context), MakeBody(MakeBox({20, -1, 10}, {30, 41, 21})), journal), 1, 0, 0);
  ZorListPtr<ZorPersistentCell> parts;
  for (ZorCell* face : work->GetAllZorCells(&Context, 2))
    if (isUpper(face)) parts.Append(ZorPersistentCell::GetUniquePersistentCellFromZorCell(&Cells, face));
  ASSERT_EQ(parts.Size(), 2);
  Cells.CreateUnionPersistentCell(parts)->SetRepresentationInContainer(&Context, input, whole);

  journal = MakeJournal();
  ZorPersistentBody* const result =
      MoveOn(work, Subtract(work->GetBody(&Context), MakeBody(MakeBox({-1, 10, 15}, {61, 15, 21})), journal), journal);
  const auto told = MakeJournal();
  ZorPersistentCellsJournal(&Cells, nullptr, &Context).FillQelJournal(told, input, result, 0, 0, 1);
  ZorQelJournal::Objects pieces;
  told->FindLasts(whole, pieces);
  EXPECT_EQ(pieces.Size(), 4);
  for (const ZorGeometry* piece : pieces) EXPECT_TRUE(isUpper(static_cast<const ZorCell*>(piece)));
}
