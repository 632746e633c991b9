/*
 * Creates points from coordinates and from surface parameters, and checks how an operator chooses
 * its mode from the values set on it. The direct calls return a body, while an operator is given
 * its values, run, and then asked for its result. VertexOf takes the vertex out of either body so
 * that its position can be compared. A run also prints the number of its mode, which the tests
 * read through CapturedOutput.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <Geom_CylindricalSurface.hxx>

#include "Fixture.h"
#include "support/CapturedOutput.h"

namespace {

class Points : public BasicTopology {
 protected:
  // Throws instead of returning null, so callers can use the reference at once and a missing
  // vertex ends the test as a failure. An ASSERT is no choice here, since it needs a function that
  // returns void.
  const ZorVertex& VertexOf(const ZorBody* iBody) {
    ZorVertex* vertex = nullptr;
    ZorTopBasicTools::GetVertexOfBody(iBody, vertex);
    if (!vertex) throw std::runtime_error("no vertex");
    return *vertex;
  }
};

}  // namespace

TEST_F(Points, AtCoordinates) {
  const CapturedOutput output;
  const ZorBody* const direct = ZorCreateTopPointXYZ(Factory, &Reported, 1, 2, 3);
  EXPECT_EQ(direct->GetNumberOfDomains(), 1);
  // The tolerance is 0: coordinates must arrive unchanged, without any rounding on the way.
  ExpectNear(VertexOf(direct).GetMathPoint(), {1, 2, 3}, 0);
  EXPECT_EQ(Items(), std::vector<Item>({{ZorQelJournal::Creation, nullptr, &VertexOf(direct)}}));
  EXPECT_EQ(output.Get(), "");

  const std::unique_ptr<ZorTopPointOperator> point(ZorCreateTopPointOperator(Factory, &Data));
  point->SetXYZ(4, 5, 6);
  EXPECT_EQ(point->Run(), 0);
  ExpectNear(VertexOf(point->GetResult()).GetMathPoint(), {4, 5, 6}, 0);
  // The run prints its mode, 2 for coordinates. The direct call above printed nothing, so this
  // line is the whole text.
  EXPECT_EQ(output.Get(), "2\n");
}

// The parameters of a cylinder are lengths: u along the circle, v along the axis.
TEST_F(Points, OnASurface) {
  const CapturedOutput output;
  ZorListPtrZorFace sides = SkinOf(BRepPrimAPI_MakeCylinder(5, 20).Shape())->GetCells<ZorFace>();
  ZorBody* side = nullptr;
  for (ZorFace* face : sides)
    if (dynamic_cast<ZorQuadric*>(face->GetSurface())) side = BodyOf(face);
  ASSERT_TRUE(side);
  // An angle of 0.4 on radius 5 is an arc of 2, which is the u passed here. The point is then
  // about (4.605, 1.947, 7).
  const ZorMathPoint onSide = VertexOf(ZorCreateTopPointUV(Factory, &Data, nullptr, side, 5 * 0.4, 7)).GetMathPoint();
  ExpectNear(onSide, {5 * std::cos(0.4), 5 * std::sin(0.4), 7}, 1e-9);
  // A v of 1e9 lies far beyond the height of 20, and the direct call answers with null.
  EXPECT_FALSE(ZorCreateTopPointUV(Factory, &Data, nullptr, side, 5 * 0.4, 1e9));

  const std::unique_ptr<ZorTopPointOperator> point(ZorCreateTopPointOperator(Factory, &Data));
  point->SetSupportBody(side);
  point->SetUV(0, 7);
  EXPECT_EQ(point->Run(), 0);
  ExpectNear(VertexOf(point->GetResult()).GetMathPoint(), {5, 0, 7}, 1e-9);
  point->SetUV(0, 1e9);
  // The operator reports the same miss through its return value and raises no error. It was run
  // with success just before, so this also shows that a failed run drops the old result.
  EXPECT_EQ(point->Run(), 1);
  EXPECT_FALSE(point->GetResult()) << "the result of the run before";
}

// Parts from files have faces that run on past a full turn of their surface.
TEST_F(Points, BeyondTheFirstTurnOfASurface) {
  const Handle(Geom_Surface) cylinder = new Geom_CylindricalSurface(gp::XOY(), 5);
  // The face covers the angles 6 to 8 and so crosses the full turn at about 6.283.
  ZorBody* const side = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(cylinder, 6, 8, 0, 20, 1e-7).Face());
  const ZorSurParam inside = side->GetCells<ZorFace>()[1]->GetInsideParam();
  // One angle inside the face, one before the full turn and one after it. The inner parameter is a
  // length and is divided by the radius to give an angle. The point at 7.9 is the same as at 7.9 -
  // 6.283 = 1.617, which lies outside the face's own range and must not be mistaken for a miss.
  for (const double angle : {inside.U / 5, 6.1, 7.9}) {
    const ZorBody* const point = ZorCreateTopPointUV(Factory, &Data, nullptr, side, 5 * angle, 7);
    ASSERT_TRUE(point) << angle;
    ExpectNear(VertexOf(point).GetMathPoint(), {5 * std::cos(angle), 5 * std::sin(angle), 7}, 1e-9);
  }
}

TEST_F(Points, WhatIsSetDecidesTheMode) {
  ZorBody* const wire = Polyline({{0, 0, 0}, {10, 0, 0}});
  ZorBody* const shell = SkinOf(BRepPrimAPI_MakeBox(10., 10., 10.).Shape());
  ZorBody* const origin = Point(0, 0, 0);
  ZorBody* const nothing = Factory->CreateBody();
  ZorBody* const hollow = Factory->CreateBody();
  hollow->AddDomain(hollow->CreateDomain(0));
  const std::string wrongDimension = "TopOpInInvalidDimension ";
  const std::string untold = "TopOpInInvalidOperator nothing tells where the point lies";
  // Separate bits, so one number tells which setters are called: Length | Direction is 3.
  enum { Length = 1, Direction = 2, UV = 4 };
  // The mode is printed before the bodies are checked, so each failing row still shows which one
  // was chosen. With support and origin, length and direction give 3 and length alone gives 4;
  // with a support and no origin, direction gives 5 and UV gives 6. Other combinations in the
  // table give 1, even UV when it has no support. The number in the error is the dimension that
  // was wanted.
  const struct {
    ZorBody *Support, *Origin;
    int Set;
    std::string Error, Output;
  } cases[] = {
      {nullptr, nullptr, 0, untold, "1\n"},
      {wire, nullptr, 0, untold, "1\n"},
      {nullptr, origin, UV, untold, "1\n"},
      {wire, origin, Length | Direction, wrongDimension + "2", "3\n"},
      {shell, wire, Length | Direction, wrongDimension + "0", "3\n"},
      {shell, origin, Length, wrongDimension + "1", "4\n"},
      {wire, nothing, Length, wrongDimension + "0", "4\n"},
      {wire, hollow, Length, wrongDimension + "0", "4\n"},
      {shell, nullptr, Direction, wrongDimension + "1", "5\n"},
      {wire, nullptr, UV, wrongDimension + "2", "6\n"},
      {nothing, nullptr, UV, wrongDimension + "2", "6\n"},
  };
  for (const auto& one : cases) {
    const std::unique_ptr<ZorTopPointOperator> point(ZorCreateTopPointOperator(Factory, &Data));
    // Setters are called only for what the row names, since calling one is itself what selects the
    // mode.
    if (one.Support) point->SetSupportBody(one.Support);
    if (one.Origin) point->SetOrigin(one.Origin);
    if (one.Set & Length) point->SetLength(1);
    if (one.Set & Direction) point->SetDirection({1, 0, 0});
    if (one.Set & UV) point->SetUV(1, 1);
    // Made anew in each pass, so the text of one row does not run into the next.
    const CapturedOutput output;
    EXPECT_EQ(ErrorOf([&] { point->Run(); }), one.Error);
    EXPECT_EQ(output.Get(), one.Output);
  }
  // The direct call names the missing support itself, where an operator without one says that
  // nothing tells where the point lies.
  EXPECT_EQ(ErrorOf([&] { ZorCreateTopPointUV(Factory, &Data, nullptr, nullptr, 0, 0); }), "TopOpInNull");
}

TEST_F(Points, JournalTellsTheSupport) {
  ZorBody* const face = BodyOf(SkinOf(BRepPrimAPI_MakeBox(10., 10., 10.).Shape())->GetCells<ZorFace>()[1]);
  const CapturedOutput output;
  const std::unique_ptr<ZorTopPointOperator> point(ZorCreateTopPointOperator(Factory, &Reported));
  // A parameter known to lie inside the face, so the run cannot fail by missing it.
  const ZorSurParam inside = face->GetCells<ZorFace>()[1]->GetInsideParam();
  point->SetSupportBody(face);
  point->SetUV(inside.U, inside.V);
  EXPECT_EQ(point->Run(), 0);
  // Must stop the test when it fails, because the next line reads the second item.
  ASSERT_EQ(Items().size(), 2u);
  EXPECT_EQ(Items()[1], (Item{ZorQelJournal::Copy, face, point->GetResult()}));
}

TEST_F(Points, Dump) {
  const std::unique_ptr<ZorTopPointOperator> point(ZorCreateTopPointOperator(Factory, &Data));
  std::ostringstream text;
  ZorQelOutput output(&text);
  // Nothing is set yet, and the dump says so instead of raising an error. Both dumps go to the
  // same stream, so each check looks only at the end of the text.
  point->Dump(output);
  EXPECT_TRUE(text.str().ends_with("Vertex Creation : replay not implemented\n")) << text.str();
  point->SetXYZ(1, 2.5, 3);
  point->Dump(output);
  EXPECT_TRUE(text.str().ends_with("Vertex Creation : from point 1, 2.5, 3\n")) << text.str();
}
