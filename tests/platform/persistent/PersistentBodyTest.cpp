/*
 * Follows persistent cells, which stand for kernel cells in one or more bodies, while those bodies
 * are removed, merged, extracted, turned, cut, edited in place or repaired. Most tests make a
 * kernel body, wrap it with the fixture's Persist and ask PiecesOf which kernel cells a persistent
 * cell has in a given body. Sides, areas and counts of objects then show whether cells are shared,
 * replaced or gone. The last but one test is about kernel attributes, which an attribute manager
 * takes off its cells when its scope ends. Lists count from 1 throughout.
 */
#include "PersistentFixture.h"
#include "persistent/ZorAutoBaseAttributeManager.h"
#include "support/Bodies.h"
#include "topology/ZorInPlace.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

using PersistentBody = PersistentBodies;

static double AreaOf(const ZorBody* iBody) { return AreaOf(ZorGetShapeOfBody(iBody)); }

// The faces of the shell, with their sides, as a body.
static ZorListVal<short> SidesOf(const ZorBody* iBody, const ZorListPtr<ZorCell>& iFaces) {
  // Only the first domain is asked, so the body must have its shell there. The sides come in the
  // order of the given faces, which lets two bodies be compared side by side.
  ZorListVal<short> sides;
  for (const ZorCell* face : iFaces) sides.Append(iBody->GetDomain(1)->GetOrientation(face));
  return sides;
}

TEST_F(PersistentBody, RemovalTakesTheBodyButNotTheCells) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {30, 20, 10}));
  // Two persistent bodies share one kernel body, while the duplicate has a kernel body of its own.
  // That is why the tag can vanish later while the copy still has its faces.
  ZorPersistentBody *const first = Persist(box), *const second = Persist(box),
                           *const copy = first->SmartDuplicate(&Context, nullptr);
  ZorListPtrZorPersistentFace faces;
  first->GetAllFaces(faces);
  const std::uint32_t tag = box->GetPersistentTag();
  Cells.RemoveBody(first);
  EXPECT_EQ(first->GetBody(&Context), nullptr);
  EXPECT_TRUE(Factory->FindObject(tag)) << "the second one stands for it too";
  // A face whose default container is removed falls back on another body that still holds it:
  // first the second one, then the copy, and null when none is left.
  EXPECT_EQ(faces[1]->GetDefaultContainer(), second);
  Cells.RemoveBody(second);
  // Removing a body twice is part of the test: the second call must not disturb the copy.
  Cells.RemoveBody(second);
  EXPECT_FALSE(Factory->FindObject(tag));
  EXPECT_EQ(PiecesOf(faces[1], second).Size(), 0);
  EXPECT_EQ(faces[1]->GetDefaultContainer(), copy);
  EXPECT_EQ(PiecesOf(faces[1], copy).Size(), 1);
  Cells.RemoveBody(copy);
  EXPECT_EQ(faces[1]->GetDefaultContainer(), nullptr);
  EXPECT_EQ(Factory->GetNumberOfObjects(), 0);
}

// Zones are built one by one and gathered, unsewn; their shells are read where they were gathered.
TEST_F(PersistentBody, ShellsOutliveTheBodiesThatTheyWereMadeOn) {
  ZorBody* const empty = Factory->CreateBody();
  ZorPersistentBody* const construction = Cells.CreatePersistentBody(&Context, empty, 0);
  ZorPersistentEdge* shared = nullptr;
  ZorListPtrZorPersistentShell shells;
  ZorRawCollint sides;
  for (const double x : {0.0, 30.0}) {
    // Only faces get persistent cells here. The edge that both zones share is added by hand below.
    ZorPersistentBody* const zone = Persist(MakeBody(MakeBox({x, 0, 0}, {x + 30, 20, 10})), 1, 0, 0);
    // The same edge for both, x = 30 and y = z = 0.
    for (ZorEdge* edge : zone->GetBody(&Context)->GetCells<ZorEdge>()) {
      const ZorMathBox box = edge->GetBoundingBox();
      // The edge wanted runs from (30, 0, 0) to (30, 20, 0). Its bounding box has both points in
      // it, and no other edge of either box has that.
      if (!box.IsContaining(ZorMathPoint(30, 0, 0), 0.01) || !box.IsContaining(ZorMathPoint(30, 20, 0), 0.01)) continue;
      // The first zone makes the persistent edge, and the second one adds its own kernel edge to
      // it with side -1. One persistent edge so stands for two kernel edges.
      if (shared)
        shared->SetRepresentationInContainer(&Context, zone, edge, -1);
      else
        shared = zone->AddZorEdge(&Context, edge);
    }
    ZorPersistentShell* const shell = zone->CreatePersistentShell(&Context, 1);
    // The merge has to come before the removal, since afterwards the zone no longer has a body to
    // give. The shell made on the zone is kept and read from the construction body later.
    ASSERT_TRUE(zone->MergeBodyInto(&Context, construction));
    Cells.RemoveBody(zone);
    shells.Append(shell);
    sides.Append(x > 0 ? -1 : 1);
  }
  ASSERT_TRUE(shared);
  ZorRawCollint sharedSides;
  // Gathering doesn't sew, so the edge has one piece from each zone. Their sides are opposite, as
  // was stated when the second was added.
  EXPECT_EQ(PiecesOf(shared, construction, &sharedSides).Size(), 2);
  EXPECT_EQ(sharedSides[1] * sharedSides[2], -1);

  ZorBody* const extract = construction->CreateExtractBodyFromShells(shells, sides, 0);
  ASSERT_EQ(extract->GetNumberOfDomains(), 2);
  // One box has 2 * (600 + 300 + 200) = 2200, so the two together have 4400. No face is lost and
  // none is shared.
  EXPECT_NEAR(AreaOf(extract), 2 * 2 * (30 * 20 + 30 * 10 + 20 * 10), 1e-6);
  // The second one was asked for turned.
  for (int i = 1; i <= 2; i++)
    for (const ZorCell* face : extract->GetDomain(i)->GetCells(2)) {
      // The side of the face in its shell of the construction body is the measure: the first
      // domain must repeat it, the second must have its opposite.
      short inSolid = 0;
      ZorTopTools::GetShell(construction->GetBody(&Context), face, &inSolid);
      EXPECT_EQ(extract->GetDomain(i)->GetOrientation(face), i == 1 ? inSolid : -inSolid);
    }
}

TEST_F(PersistentBody, ExtractsKeepTheCellsAndTheirSides) {
  ZorPersistentBody* const box = Persist(MakeBody(MakeBox({0, 0, 0}, {30, 20, 10})));
  ZorPersistentSkin* const skin =
      Cells.CreatePersistentSkinFromZorShell(static_cast<ZorShell*>(box->GetBody(&Context)->GetDomains(2, 2)[1]), &Context);
  ASSERT_TRUE(skin->GetShell(&Context));
  EXPECT_EQ(skin->GetPersistentSkin(), skin);
  ZorListPtrZorPersistentFace faces;
  box->GetAllFaces(faces);
  // Without the sixth face the extract is an open shell of five.
  faces.RemoveAt(6);
  ZorPersistentBody* const extract = box->CreatePersistentExtractBody(&Context, faces, 1, 0);
  const ZorListPtr<ZorCell> cells = extract->GetAllZorCells(&Context, 2);
  EXPECT_EQ(cells.Size(), 5);
  // The piece in the extract is the very kernel face of the box, not a copy of it.
  for (int i = 1; i <= 5; i++) EXPECT_EQ(PiecesOf(faces[i], extract).Locate(PiecesOf(faces[i], box)[1]), 1);
  const ZorBody* const shell = skin->GetBody(&Context);
  const ZorListVal<short> sides = SidesOf(shell, cells);
  EXPECT_TRUE(std::ranges::equal(SidesOf(extract->GetBody(&Context), cells), sides));

  // Turned, only the shell's view of them changes.
  ZorPersistentBody* const turned = extract->Invert(&Context, nullptr);
  const ZorListVal<short> turnedSides = SidesOf(turned->GetBody(&Context), cells);
  for (int i = 1; i <= 5; i++) EXPECT_EQ(turnedSides[i], -sides[i]);
  ZorRawCollint pieceSides;
  // Turning a body is stored in the shell's orientation of its faces. The persistent face still
  // has the same kernel face with side 1, so code that needs the direction in the body must ask
  // the shell.
  EXPECT_EQ(PiecesOf(faces[1], turned, &pieceSides)[1], PiecesOf(faces[1], box)[1]);
  EXPECT_EQ(pieceSides[1], 1);
  const ZorBody* const back = turned->CreateExtractBody(&Context, faces);
  EXPECT_TRUE(std::ranges::equal(SidesOf(back, cells), turnedSides));
}

TEST_F(PersistentBody, CellsOfKernelCellsAreFoundWhereverTheseStand) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {30, 20, 10}));
  ZorFace* const face = box->GetCells<ZorFace>()[2];
  // This call only looks up and gives null for an unknown face; the next one makes the persistent
  // face if there is none.
  EXPECT_EQ(ZorPersistentFace::GetPersistentFaceFromZorFace(&Cells, face), nullptr);
  auto* const known = ZorPersistentFace::GetUniquePersistentFaceFromZorFace(&Cells, face, 1);
  EXPECT_EQ(ZorPersistentFace::GetPersistentFaceFromZorFace(&Cells, face), known);
  ZorPersistentBody* const body = Cells.CreatePersistentBody(&Context, box);
  // The body was wrapped after the face had become known, and nobody linked the two. The face is
  // found through the kernel cell that they have in common.
  EXPECT_EQ(known->GetFaceRepresentation(&Context, body), face);
  // It moves on with a body that nobody has told of it.
  const auto journal = MakeJournal();
  ZorBody* const cut = Subtract(box, MakeBody(MakeBox({10, -1, -1}, {20, 21, 11})), journal);
  ZorPersistentBody* const result = MoveOn(body, cut, journal);
  EXPECT_GT(PiecesOf(known, result).Size(), 0);
  // Making the rest leaves it in place.
  body->CreateCellsFromZorBody(&Context);
  ZorListPtrZorPersistentFace faces;
  body->GetAllFaces(faces);
  // Six and not seven: the face known before is taken over at its place, and only the other five
  // are made.
  EXPECT_EQ(faces.Size(), 6);
  EXPECT_EQ(faces[2], known);
}

TEST_F(PersistentBody, OneCellTakesThePlaceOfSeveral) {
  ZorPersistentBody* const whole = Persist(MakeBody(MakeBox({0, 0, 0}, {30, 20, 10})), 1, 0, 0);
  const auto journal = MakeJournal();
  // The cut body gets cells of its own, since it goes through Persist and not MoveOn. The slot
  // from x = 10 to 20 leaves the upper face in two parts.
  ZorPersistentBody* const cut =
      Persist(Subtract(whole->GetBody(&Context), MakeBody(MakeBox({10, -1, 5}, {20, 21, 11})), journal), 1, 0, 0);
  // The two parts of the upper face, known on their own, are that face in the whole box.
  ZorListPtrZorPersistentFace parts;
  cut->GetAllFaces(parts);
  ZorListPtr<ZorPersistentCell> upper;
  for (ZorPersistentFace* part : parts)
    if (part->GetFaceRepresentation(&Context, cut)->GetBoundingBox().GetLow().Z > 9) upper.Append(part);
  // The floor of the slot lies at z = 5 and the walls start there, so only the two parts at z = 10
  // pass the limit of 9.
  ASSERT_EQ(upper.Size(), 2);
  ZorPersistentCell* const all = Cells.CreateUnionPersistentCell(upper);
  EXPECT_EQ(PiecesOf(all, cut).Size(), 2);
  // The union has just the pieces of its parts. Those were never linked to the whole box, so it
  // has none there.
  EXPECT_EQ(PiecesOf(all, whole).Size(), 0);
}

TEST_F(PersistentBody, SmoothSkinsEndAtSharpEdges) {
  // A mantle in two halves and two ends.
  ZorPersistentBody* const cylinder = Persist(MakeBody(MakeCylinder({0, 0, 0}, 10, 30)), 1, 0, 0);
  ZorListPtrZorPersistentShell skins;
  cylinder->CreateSmoothSkins(&Context, skins);
  // The two halves of the mantle meet smoothly and make one skin. The flat ends meet it at a right
  // angle and stay alone.
  ASSERT_EQ(skins.Size(), 3);
  std::vector<double> areas;
  for (ZorPersistentShell* skin : skins) {
    ZorRawCollint side;
    side.Append(1);
    areas.push_back(AreaOf(cylinder->CreateExtractBodyFromShells(skin, side, 0)));
  }
  std::ranges::sort(areas);
  // An end has pi * 10 * 10, about 314, and the mantle 2 * pi * 10 * 30, about 1885, so after
  // sorting the mantle is last.
  EXPECT_NEAR(areas[0], ZorPI * 100, 1e-6);
  EXPECT_NEAR(areas[2], 2 * ZorPI * 10 * 30, 1e-6);
  const ZorListPtrZorPersistentFace one = skins[1]->GetPersistentFaces()[1];
  ZorListPtrZorPersistentShell own;
  // With a face given, only the skin that this face belongs to is made.
  cylinder->CreateSmoothSkins(&Context, own, &one);
  ASSERT_EQ(own.Size(), 1);
  EXPECT_EQ(own[1]->GetPersistentFaces().Size(), skins[1]->GetPersistentFaces().Size());
}

TEST_F(PersistentBody, TheViewFollowsChangesInPlace) {
  ZorPersistentBody* const square = Persist(MakePolyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}}), 0, 1, 0);
  ZorListPtr<ZorPersistentCell> cells;
  square->GetAllCells(cells);
  // Only edges were given cells, so the three vertices of the line don't count.
  ASSERT_EQ(cells.Size(), 2);
  ZorBody* const body = square->GetBody(&Context);
  ZorEdge* const edge = body->GetCells<ZorEdge>()[1];
  const ZorSplitPieces pieces = SplitEdge(edge, ZorTopBuilder(Factory).CreateVertex(ZorMathPoint(4, 0, 0)));
  ASSERT_TRUE(pieces);
  ZorQelJournal::Objects both(pieces.First);
  both.Append(pieces.Second);
  const auto journal = MakeJournal();
  journal->Report(ZorQelJournal::Modification, edge, both);
  // The first edge is two by now, so the untouched second one stands third. It is taken out
  // without a word in the journal.
  body->GetDomain(1)->RemoveCell(body->GetCells<ZorEdge>()[3]);
  // The journal tells of the split and the body itself of the loss: the first cell gets both
  // pieces, the second ends up with none.
  square->UpdateViewWithJournal(journal, &Spy);
  EXPECT_EQ(PiecesOf(cells[1], square).Size(), 2);
  EXPECT_EQ(PiecesOf(cells[2], square).Size(), 0);
}

namespace {

class Mark : public ZorQelAttribute {
 public:
  // Counts the living marks in a variable of the test, which must outlive them.
  explicit Mark(int& ioLiving) : _Living(ioLiving) { _Living++; }
  ~Mark() override { _Living--; }
  const ZorQelAttrId& GetQelAttrId() const override { return Id; }
  ZorQelAttributeDef& GetAttributeDef() const override { return Definition; }
  static inline ZorQelAttributeDef Definition;
  static inline ZorQelAttrId Id;
  // Registers the attribute before the tests run. It uses the definition and the identifier, so
  // these two stay declared above it.
  static inline const short Registration =
      Id.SecureInit("PersistentBodyMark", "NoAppDef", ZorQelAttribute::_UAID, 0, nullptr, 0, Definition);

 private:
  int& _Living;
};

}  // namespace

TEST_F(PersistentBody, AttributesLeaveTheCellsWithTheirManager) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {30, 20, 10}));
  const ZorListPtr<ZorCell> faces = box->GetCells(2);
  int living = 0;
  auto* const later = new Mark(living);
  {
    ZorAutoBaseAttributeManager manager(Mark::Id);
    auto* const one = new Mark(living);
    for (ZorCell* face : faces) manager.PutAttribute(face, one);
    // From here on the mark lives only by the references of those who hold it, so it dies as soon
    // as the manager has cleared the faces.
    one->Release();
    EXPECT_EQ(manager.GetAttribute(faces[3]), one);
    // Put on the face directly, past the manager, and in place of the manager's mark. The manager
    // must leave it there when its scope ends.
    faces[1]->PutAttribute(later);
  }
  EXPECT_EQ(living, 1);
  EXPECT_EQ(faces[1]->GetAttribute(Mark::Id), later);
  EXPECT_EQ(faces[3]->GetAttribute(Mark::Id), nullptr);
  faces[1]->RemoveAttribute(Mark::Id);
  later->Release();
  EXPECT_EQ(living, 0);
}

TEST_F(PersistentBody, EdgesMeetAgainAtFatVertices) {
  ZorBody* const box = ::MakeBox(Factory, {0, 0, 0}, {30, 20, 10});
  ZorPersistentBody* const body = Persist(box);
  ZorListPtrZorPersistentShell shells(body->CreatePersistentShell(&Context));
  // Nothing is out of place yet, so there is nothing to free and the result is null. The same
  // holds for the repaired body at the end.
  EXPECT_EQ(body->CreateFatVertexFreeBody(&Context, shells), nullptr);

  ZorVertex* const corner = box->GetCells<ZorVertex>()[1];
  const ZorMathPoint place = corner->GetMathPoint();
  // The corner moves by about 0.037, the root of 0.0004 + 0.0001 + 0.0009, while its edges still
  // meet at the old place.
  corner->SetPoint(Factory->CreatePoint(place + ZorMathVector(0.02, -0.01, 0.03)));
  ZorPersistentBody* const freed = body->CreateFatVertexFreeBody(&Context, shells);
  ASSERT_TRUE(freed);
  auto* const persistent = static_cast<ZorPersistentVertex*>(Cells.GetPersistentCells(corner)[1]);
  ExpectNear(persistent->GetVertexRepresentation(&Context, freed)->GetMathPoint(), place, 1e-6);
  EXPECT_GT(corner->GetMathPoint().DistanceTo(place), 0.03) << "the old body stays";
  const ZorBody* const result = freed->GetBody(&Context);
  for (const int dimension : {0, 1, 2}) {
    int kept = 0;
    for (const ZorCell* cell : box->GetCells(dimension)) kept += result->Contains(cell);
    // Three edges and three faces meet at the corner and are made anew with it: 8 - 1 = 7, 12 - 3
    // = 9 and 6 - 3 = 3 cells are the old ones.
    EXPECT_EQ(kept, dimension == 0 ? 7 : dimension == 1 ? 9 : 3);
    EXPECT_EQ(result->GetCells(dimension).Size(), box->GetCells(dimension).Size());
  }
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
  EXPECT_EQ(freed->CreateFatVertexFreeBody(&Context, shells), nullptr);
}
