/*
 * Tests that a model written to a stream comes back the same. Shapes built or read with Open
 * CASCADE become bodies in one factory, are written to bytes and read into a second factory. The
 * persistent tags survive the trip, so each object's counterpart is found by its tag, and the two
 * are compared down to points, parameters and orientations. Further tests cover refused numbers
 * and what is attached to cells, such as attributes, names, inner vertices and supports.
 */
#include <gtest/gtest.h>

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>

#include "engine/ZorEngineBridge.h"
#include "geometry/ZorQelAttribute.h"
#include "support/Models.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorModelStream.h"
#include "topology/ZorTopBuilder.h"

static TopoDS_Shape MakeDrilledBlock() {
  const TopoDS_Shape block = BRepPrimAPI_MakeBox(30, 20, 10).Shape();
  // The cylinder runs from z = -1 to 11, past both sides of the 10 high block, so the cut goes
  // right through and no end face coincides with a face of the block.
  const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(15, 10, -1), gp::DZ()), 4, 12).Shape();
  return BRepAlgoAPI_Cut(block, hole).Shape();
}

// Zero stands for no object, so two missing vertices compare as equal and a missing one differs
// from a present one.
static std::uint32_t TagOf(const ZorIQelObject* iObject) { return iObject ? iObject->GetPersistentTag() : 0; }

template <class T>
static const T* Counterpart(const T* iObject, const ZorGeoFactory& iFactory) {
  // Null if the factory has no object with this tag, or has one of another type.
  return dynamic_cast<const T*>(iFactory.FindObject(iObject->GetPersistentTag()));
}

// The same numbers, not just near ones.
static void ExpectSamePoint(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond) {
  EXPECT_EQ(iFirst.X, iSecond.X);
  EXPECT_EQ(iFirst.Y, iSecond.Y);
  EXPECT_EQ(iFirst.Z, iSecond.Z);
}

static void ExpectSameCurve(const ZorCurve* iCurve, const ZorCurve* iOther) {
  // Stops only this helper; the caller goes on with its own checks.
  ASSERT_EQ(TagOf(iCurve), TagOf(iOther));
  EXPECT_EQ(iCurve->GetTypeCode(), iOther->GetTypeCode());
  const double low = iCurve->GetLimits().GetLow().GetValue(), high = iCurve->GetLimits().GetHigh().GetValue();
  EXPECT_EQ(iOther->GetLimits().GetLow().GetValue(), low);
  EXPECT_EQ(iOther->GetLimits().GetHigh().GetValue(), high);
  // Both ends and one place off the middle. The same parameter goes to both curves, so even a
  // slight difference in their data can show.
  for (const double ratio : {0.0, 0.3, 1.0})
    ExpectSamePoint(iCurve->EvalPoint(low + ratio * (high - low)), iOther->EvalPoint(low + ratio * (high - low)));
}

static void ExpectSameEdge(const ZorEdge& iEdge, const ZorEdge& iOther) {
  short sign = 0, otherSign = 0;
  ExpectSameCurve(iEdge.GetEdgeCurve(&sign), iOther.GetEdgeCurve(&otherSign));
  EXPECT_EQ(sign, otherSign);
  EXPECT_EQ(TagOf(iEdge.GetStartVertex()), TagOf(iOther.GetStartVertex()));
  EXPECT_EQ(TagOf(iEdge.GetEndVertex()), TagOf(iOther.GetEndVertex()));
  EXPECT_EQ(iEdge.GetStartParam(), iOther.GetStartParam());
  EXPECT_EQ(iEdge.GetEndParam(), iOther.GetEndParam());
  // An edge curve may join several curves, so each member is compared along with the whole.
  const ZorListVal<ZorEdgeCurveMember> members = iEdge.GetEdgeCurve()->GetMembers(), others = iOther.GetEdgeCurve()->GetMembers();
  // Ends here if the counts differ, because the loop indexes both lists by the first one's size.
  ASSERT_EQ(members.Size(), others.Size());
  for (int index = 1; index <= members.Size(); ++index) {
    EXPECT_EQ(members[index].Orientation, others[index].Orientation);
    ExpectSameCurve(members[index].Curve, others[index].Curve);
  }
}

static void ExpectSameFace(const ZorFace& iFace, const ZorFace& iOther) {
  short sign = 0, otherSign = 0;
  const ZorSurface* const surface = iFace.GetSurface(&sign);
  const ZorSurface* const other = iOther.GetSurface(&otherSign);
  EXPECT_EQ(sign, otherSign);
  EXPECT_EQ(TagOf(surface), TagOf(other));
  EXPECT_EQ(surface->GetTypeCode(), other->GetTypeCode());
  for (const double ratio : {0.1, 0.7}) {
    // Two places inside the limits, at the ratios (0.1, 0.9) and (0.7, 0.3). The first surface's
    // parameter is used for both.
    const ZorSurParam param = surface->GetLimits().GetParam(ratio, 1 - ratio);
    ExpectSamePoint(surface->EvalPoint(param), other->EvalPoint(param));
  }
}

static void ExpectSameDomains(const ZorListPtr<ZorDomain>& iDomains, const ZorListPtr<ZorDomain>& iOthers) {
  ASSERT_EQ(iDomains.Size(), iOthers.Size());
  for (int pos = 1; pos <= iDomains.Size(); ++pos) {
    // Views into the domains, not copies. They count from 0, while the lists around them count
    // from 1.
    const std::span<const ZorDomain::Entry> entries = iDomains[pos]->GetEntries(), others = iOthers[pos]->GetEntries();
    EXPECT_EQ(TagOf(iDomains[pos]), TagOf(iOthers[pos]));
    ASSERT_EQ(entries.size(), others.size());
    for (std::size_t index = 0; index < entries.size(); ++index) {
      EXPECT_EQ(TagOf(entries[index].Cell), TagOf(others[index].Cell));
      EXPECT_EQ(entries[index].Orientation, others[index].Orientation);
    }
  }
}

static void ExpectSameBody(const ZorBody& iBody, const ZorBody& iOther) {
  ExpectSameDomains(iBody.GetDomains(0, 3), iOther.GetDomains(0, 3));
  const ZorListPtr<ZorCell> cells = iBody.GetCells(), others = iOther.GetCells();
  ASSERT_EQ(cells.Size(), others.Size());
  for (int pos = 1; pos <= cells.Size(); ++pos) {
    ASSERT_EQ(TagOf(cells[pos]), TagOf(others[pos]));
    // The casts below rely on this: the other cell is cast without a check to the type found for
    // the first one.
    ASSERT_EQ(cells[pos]->GetTypeCode(), others[pos]->GetTypeCode());
    ExpectSameDomains(cells[pos]->GetOwnDomains(), others[pos]->GetOwnDomains());
    if (const auto* const vertex = dynamic_cast<const ZorVertex*>(cells[pos]))
      ExpectSamePoint(vertex->GetMathPoint(), static_cast<const ZorVertex*>(others[pos])->GetMathPoint());
    if (const auto* const edge = dynamic_cast<const ZorEdge*>(cells[pos]))
      ExpectSameEdge(*edge, *static_cast<const ZorEdge*>(others[pos]));
    if (const auto* const face = dynamic_cast<const ZorFace*>(cells[pos]))
      ExpectSameFace(*face, *static_cast<const ZorFace*>(others[pos]));
  }
}

static void ExpectRoundTrip(const TopoDS_Shape& iShape, double iVolume, double iArea) {
  // Two factories, so that looking up a tag in the second can't return the original object.
  const TestFactory factory = MakeFactory(), other = MakeFactory();
  const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), iShape);
  ZorQelStream writer;
  ZorModelWriter model;
  model.Add(body);
  model.Write(writer);
  ZorQelStream reader(writer.GetBytes(), other.get());
  ZorModelReader(other.get()).Read(reader);
  const ZorBody* const again = Counterpart(body, *other);
  ASSERT_TRUE(again);
  ExpectSameBody(*body, *again);
  // Measured on the body that was read and compared with figures known beforehand, so an error
  // made before writing, which both bodies would share, is caught too.
  const ZorBodyFigures figures(*again);
  EXPECT_NEAR(figures.Volume, iVolume, 1e-5 * iVolume);
  EXPECT_NEAR(figures.Area, iArea, 1e-5 * iArea);
}

TEST(ModelStream, SolidsComeBackEqualToTheLastBit) {
  const double pi = ZorPI;
  // Volume 1 * 2 * 3 = 6, area 2 * (2 + 3 + 6) = 22.
  ExpectRoundTrip(BRepPrimAPI_MakeBox(1, 2, 3).Shape(), 6, 22);
  // Radius 2 and height 5: volume 4 * 5 * pi, area 2 * 4 * pi for the ends plus 20 * pi for the
  // side.
  ExpectRoundTrip(BRepPrimAPI_MakeCylinder(2, 5).Shape(), 20 * pi, 28 * pi);
  // Radius 3 and height 4 give a slant of 5, so the area is 15 * pi + 9 * pi. The tilted axis
  // brings in coordinates that aren't round numbers.
  ExpectRoundTrip(BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(1, 2, 3), gp_Dir(1, 1, 1)), 3, 0, 4).Shape(), 12 * pi, 24 * pi);
  // Volume 2 * pi² * 10 * 3², area 4 * pi² * 10 * 3.
  ExpectRoundTrip(BRepPrimAPI_MakeTorus(10, 3).Shape(), 180 * pi * pi, 120 * pi * pi);
  // The hole takes 16 * pi * 10 from the volume. From the area it takes two discs of 16 * pi and
  // adds a wall of 80 * pi, which makes 48 * pi more.
  ExpectRoundTrip(MakeDrilledBlock(), 6000 - 160 * pi, 2200 + 48 * pi);
}

TEST(ModelStream, MachinedPartsComeBackEqual) {
  for (const PartModel& part : PartModels()) {
    const TopoDS_Shape shape = ReadPart(part.Name);
    // The first part that can't be read ends the whole test as skipped, including the parts after
    // it.
    if (shape.IsNull()) GTEST_SKIP() << "no part models";
    SCOPED_TRACE(part.Name);
    ExpectRoundTrip(shape, part.Volume, part.Area);
  }
}

namespace {
// A number that is saved with the model.
class Note : public ZorQelStreamAttribute {
 public:
  // The default lets the registered function make an empty note, which UnStream then fills.
  explicit Note(int iValue = 0) : Value(iValue) {}
  const ZorQelAttrId& GetQelAttrId() const override { return Id; }
  ZorQelAttributeDef& GetAttributeDef() const override { return Definition; }
  void Stream(ZorQelStream& ioStream) override { ioStream.WriteLong("Value", Value); }
  void UnStream(ZorQelStream& ioStream) override { ioStream.ReadLong("Value", Value); }
  std::int32_t Value;
  static inline ZorQelAttrId Id;
  static inline ZorQelAttributeDef Definition;
};
// Runs while the program starts, before any test. The result is kept so that a test can check that
// the registration worked.
const short registered = Note::Id.SecureInit(
    "TestNote", "NoAppDef", ZorQelStreamAttribute::_UAID, 1, []() -> ZorQelAttribute* { return new Note; }, 0, Note::Definition);
}  // namespace

// Writes the bodies and reads them into the other factory.
static void Transfer(const ZorListPtr<ZorBody>& iBodies, ZorGeoFactory* ioOther) {
  ZorQelStream writer;
  ZorModelWriter model;
  for (const ZorBody* body : iBodies) model.Add(body);
  // All bodies go out in one record, so references between them stay within it.
  model.Write(writer);
  ZorQelStream reader(writer.GetBytes(), ioOther);
  ZorModelReader(ioOther).Read(reader);
}

// Operators would step through such a curve for ever.
TEST(ModelStream, RefusesControlPointsOutsideTheModel) {
  // The first height is large but must be accepted; the second must be refused. Both curves can be
  // created and written, so the refusal comes from reading.
  for (const double height : {1e6, 1e31}) {
    const TestFactory factory = MakeFactory(), other = MakeFactory();
    ZorCurve* const arch = factory->CreateNurbsCurve(ZorKnotVector(2, 0, 1), {{0, 0, 0}, {5, height, 0}, {10, 0, 0}});
    ZorQelStream writer;
    ZorModelWriter model;
    model.Add(arch);
    model.Write(writer);
    ZorQelStream reader(writer.GetBytes(), other.get());
    // Stays empty if nothing is thrown, which is what the accepted height expects.
    std::string refusal;
    try {
      ZorModelReader(other.get()).Read(reader);
    } catch (ZorXHContext& refused) {
      refusal = refused.Get()->GetParameter(1);
    }
    EXPECT_EQ(refusal, height < 1e30 ? "" : "real number out of range");
  }
}

TEST(ModelStream, KeepsWhatHangsOnCells) {
  ASSERT_EQ(registered, 0);
  const TestFactory factory = MakeFactory(), other = MakeFactory(), alone = MakeFactory();
  ZorTopBuilder builder(factory.get());
  ZorBody* const block = ZorCreateBodyFromShape(factory.get(), BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  ZorFace* const face = block->GetCells<ZorFace>()[1];
  // Made from the face's own surface and a parameter inside it, so the vertex really lies within
  // the face.
  ZorVertex* const inner = builder.CreateVertex(factory->CreatePoint(face->GetSurface(), face->GetInsideParam()));
  face->AddInnerVertex(inner);
  auto* const seven = new Note(7);
  face->PutAttribute(seven);
  // The face holds its own reference to the note, so the test can let go of the one it got from
  // new.
  seven->Release();
  ZorVertex* const laid = builder.CreateVertex(ZorMathPoint{1, 2, 3});
  // The vertex lies inside the block and not on a face, so only the recorded support ties it to
  // this one. The sense -1 differs from the usual 1, so losing it would show.
  laid->AddSupport(face, -1, face->GetSurface());
  ZorBody* const point = builder.CreateBody(ZorListPtr<ZorCell>(laid));
  ZorBodyPutName(point, "laid");

  // The point comes first, so its support refers to a face of a body that is added after it.
  ZorListPtr<ZorBody> both(point);
  both.Append(block);
  Transfer(both, other.get());
  const ZorBody* const newBlock = Counterpart(block, *other);
  ASSERT_TRUE(newBlock);
  const ZorFace* const newFace = Counterpart(face, *other);
  ASSERT_EQ(newFace->GetInnerVertices().size(), 1u);
  EXPECT_EQ(TagOf(newFace->GetInnerVertices()[0]), TagOf(inner));
  const auto* const note = dynamic_cast<const Note*>(newFace->GetAttribute(Note::Id));
  ASSERT_TRUE(note);
  EXPECT_EQ(note->Value, 7);
  const ZorListVal<ZorCellUse> supports = Counterpart(laid, *other)->GetSupports(newBlock);
  ASSERT_EQ(supports.Size(), 1);
  // The support must name the cell and surface of the new factory, not those it was written from.
  EXPECT_EQ(supports[1].Cell, newFace);
  EXPECT_EQ(supports[1].Orientation, -1);
  EXPECT_EQ(supports[1].Geometry, newFace->GetSurface());
  EXPECT_STREQ(Counterpart(point, *other)->GetName(), "laid");

  // The same when the block is in the stream already.
  const TestFactory third = MakeFactory();
  ZorQelStream writer;
  // Two records in one stream: the block alone, then the point and the block again.
  for (const ZorListPtr<ZorBody>& bodies : {ZorListPtr<ZorBody>(block), both}) {
    ZorModelWriter model;
    for (const ZorBody* body : bodies) model.Add(body);
    model.Write(writer);
  }
  ZorQelStream reader(writer.GetBytes(), third.get());
  // Each record gets its own reader, but both read into the same factory, so the second one meets
  // a block that is already there.
  for (int record = 0; record < 2; record++) ZorModelReader(third.get()).Read(reader);
  const ZorListVal<ZorCellUse> added = Counterpart(laid, *third)->GetSupports(Counterpart(block, *third));
  // Exactly one support: meeting the block a second time must not add another.
  ASSERT_EQ(added.Size(), 1);
  EXPECT_EQ(added[1].Cell, Counterpart(face, *third));
  EXPECT_EQ(added[1].Orientation, -1);
  EXPECT_EQ(added[1].Geometry, Counterpart(face, *third)->GetSurface());

  // A support that isn't recorded is no reason to record it.
  Transfer(point, alone.get());
  // Only the point was added to the model, so the face is absent, yet the vertex still arrives
  // with its position.
  EXPECT_FALSE(Counterpart(face, *alone));
  EXPECT_EQ(Counterpart(laid, *alone)->GetPoint()->GetMathPoint().Z, 3);
}
