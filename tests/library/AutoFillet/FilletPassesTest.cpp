#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <gp_Pln.hxx>

#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "ZorTopAutoFillet.h"
#include "ZorTopAutoFilletParting.h"
#include "ZorTopMetaAutoFillet.h"
#include "ZorTopVLXAutoFillet.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/CapturedOutput.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

namespace {

class FilletPasses : public Operators {
 protected:
  ZorBody* Round(ZorTopAutoFillet& ioFillet) {
    Error = ErrorOf([&] { ioFillet.Run(); });
    return ioFillet.GetResult();
  }
  std::unique_ptr<ZorTopAutoFillet> Create(ZorBody* iBody, double iRadius) {
    return std::unique_ptr<ZorTopAutoFillet>(ZorCreateTopAutoFillet(Factory, &Data, iBody, iRadius, iRadius));
  }
  ZorBody* MakePart(unsigned iSeed, double iShare, double& oRadius) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeMachinedPart(iSeed));
    const ZorMathBox box = body->GetBoundingBox();
    oRadius = iShare * (box.GetHigh() - box.GetLow()).Norm();
    return body;
  }
  std::unique_ptr<ZorTopAutoFilletParting> MakeParting(double iX) {
    const TopoDS_Shape wall = BRepBuilderAPI_MakeFace(gp_Pln({iX, 0, 0}, {1, 0, 0}), -200, 200, -200, 200).Shape();
    return std::unique_ptr<ZorTopAutoFilletParting>(ZorCreateTopAutoFilletCrossParting(ZorCreateBodyFromShape(Factory, wall)));
  }
  std::vector<const ZorBody*> ListBodies() const {
    const std::uint32_t newest = ZorTemporary<ZorPoint>(Factory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
    std::vector<const ZorBody*> bodies;
    for (std::uint32_t tag = 1; tag < newest; tag++)
      if (const auto* const body = dynamic_cast<const ZorBody*>(Factory->FindObject(tag))) bodies.push_back(body);
    return bodies;
  }
  // The cells that warnings point at, of one key or of all.
  template <class Cell>
  static ZorListPtr<Cell> FindNamed(const ZorTopAutoFillet& iFillet, const std::string& iKey = "") {
    ZorListPtr<Cell> named;
    const auto warning = ZorHandle<ZorTopOpInError>::Adopt(iFillet.GetWarning());
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    if (warning) warning->GetDiagnosisList(diagnoses, 1);
    for (const ZorQelDiagnosis* const diagnosis : diagnoses) {
      if (!iKey.empty() && diagnosis->GetMsgId() != iKey) continue;
      ZorListPtrZorBody first, second;
      diagnosis->GetLocation(first, second, 1);
      for (const ZorBody* const located : first) named.Append(located->GetCells<Cell>());
    }
    return named;
  }
  static bool IsSharp(const ZorEdge* iEdge, const ZorBody* iBody) {
    ZorListPtrZorFace faces;
    TopologicalBasic::GetBnddFaces(iEdge, iBody, faces);
    ZorTopSharpness sharpness;
    if (faces.Size() == 2) TopologicalBasic::GetGlobalSharpness(nullptr, iEdge, faces[1], faces[2], sharpness, nullptr, nullptr);
    return sharpness.Kind == 1;
  }

  std::string Error;
  ZorTopData Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
};

// One pass over the whole part leaves edges sharp here.
TEST_F(FilletPasses, RoundWhatOnePassLeaves) {
  for (const auto& [seed, share] : {std::pair{2u, 0.01}, {52u, 0.03}}) {
    double radius = 0;
    ZorBody* const part = MakePart(seed, share, radius);
    ZorBody* const rounded = Round(*Create(part, radius));
    ASSERT_TRUE(rounded) << Error;
    const auto isSharp = [&](const ZorEdge* edge) { return IsSharp(edge, rounded); };
    EXPECT_TRUE(std::ranges::none_of(rounded->GetCells<ZorEdge>(), isSharp)) << seed;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded))) << seed;
  }
}

// They are the same as those of one pass. Strips that bend too sharply are all named, also where later passes have trimmed them.
TEST_F(FilletPasses, TellOfFacesWithoutTracksAndOfSharpBends) {
  double radius = 0;
  ZorBody* const part = MakePart(40031, 0.03, radius);
  ZorListPtrZorFace faces[2], named;
  ZorBody* rounded = nullptr;
  for (const bool isPreview : {true, false}) {
    const auto fillet = Create(part, radius);
    fillet->SetPreviewOnly(isPreview);
    fillet->SetMinRadiusForCheck(1.2 * radius);
    fillet->SetWarningMode(701);
    static_cast<ZorTopVLXAutoFillet&>(*fillet).SetAttachCheckDataOnResult(true);
    const CapturedOutput output;
    rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    for (const char* const line : {"Last autofillet\n", "Check data attached on result :\n"})
      EXPECT_EQ(output.Get().find(line) != std::string::npos, !isPreview) << line;
    fillet->GetPotentiallyMissingSliversAndCracks(faces[isPreview]);
    named = FindNamed<ZorFace>(*fillet, "TopOpInAutoFilletLowCurvatureGenerated_6124");
  }
  EXPECT_GT(faces[0].Size(), 0);
  EXPECT_EQ(faces[0].Size(), faces[1].Size());
  int strips = 0;
  for (ZorFace* const face : rounded->GetCells<ZorFace>()) {
    const auto* const round = dynamic_cast<const ZorQuadric*>(face->GetSurface());
    if (!round || round->GetTypeCode() != ZorType::Cylinder || std::abs(round->GetRadius() - radius) > 1e-6 * radius) continue;
    ++strips;
    EXPECT_TRUE(named.Locate(face));
  }
  EXPECT_GT(strips, 20);
}

// Whether they were there before or are new: who gets no warning has none.
TEST_F(FilletPasses, NameAllEdgesThatAreSharp) {
  for (const auto& [solid, share, isParted] :
       {std::tuple{MakeRandomSolid(95002), 0.01, false}, {MakeMachinedPart(40031), 0.03, true}}) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    const ZorMathBox box = body->GetBoundingBox();
    const auto fillet = Create(body, share * (box.GetHigh() - box.GetLow()).Norm());
    if (isParted) fillet->AddPartingElement(MakeParting(0.47 * box.GetLow().X + 0.53 * box.GetHigh().X).get());
    fillet->SetWarningMode(701);
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    const ZorListPtrZorEdge named = FindNamed<ZorEdge>(*fillet);
    for (ZorEdge* const edge : rounded->GetCells<ZorEdge>()) EXPECT_TRUE(!IsSharp(edge, rounded) || named.Locate(edge));
  }
}

// They work over frozen bodies alone.
TEST_F(FilletPasses, NeedToFreezeTheirBodies) {
  for (const bool isFreezing : {false, true}) {
    ZorBody* const block = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {40, 30, 20}));
    const std::unique_ptr<ZorTopAutoFillet> fillet(ZorCreateTopMetaAutoFillet(Factory, &Data, block, 2, 2));
    fillet->SetFreezeMode(isFreezing);
    EXPECT_EQ(Round(*fillet) != nullptr, isFreezing) << Error;
  }
}

// Along one edge of the first part the ball finds no end; a fillet of the second one has a border without length.
TEST_F(FilletPasses, EndWhereTheBallDoesNot) {
  for (const unsigned seed : {32u, 40072u}) {
    double radius = 0;
    ZorBody* const part = MakePart(seed, 0.03, radius);
    ZorBody* const rounded = Round(*Create(part, radius));
    ASSERT_TRUE(rounded) << Error;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  }
}

// The rims of a thin plate are rounded with half its height. Where one is kept, those beside it stay too, and only the far one
// is rounded.
TEST_F(FilletPasses, RoundThinPlatesAwayFromKeptFaces) {
  const double length = 100, width = 60, height = 4;
  ZorBody* const plate = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {length, width, height}));
  const auto fillet = Create(plate, 3);
  ZorFace* const end = static_cast<ZorFace*>(ZorFindNearestOnBody(plate, {length, width / 2, height / 2}).Cell);
  fillet->AddKeepFace(end);
  ZorBody* const rounded = Round(*fillet);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_TRUE(rounded->Contains(end));
  const double removed = (2 - M_PI / 2) * height * height / 4;
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), (length * height - removed) * width, 0.1);
}

// Both ends of a tube get one full round, also where a parting halves it.
TEST_F(FilletPasses, RoundBothEndsOfAThinTube) {
  const double radius = 30, wall = 4, length = 40;
  ZorBody* const tube = ZorCreateBodyFromShape(
      Factory, Cut(MakeCylinder({0, 0, 0}, radius, length), MakeCylinder({0, 0, 0}, radius - wall, length)));
  const auto fillet = Create(tube, 3);
  fillet->AddPartingElement(MakeParting(0).get());
  ZorBody* const rounded = Round(*fillet);
  ASSERT_TRUE(rounded) << Error;
  const double section = wall * length - 2 * (2 - M_PI / 2) * wall * wall / 4;
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), 2 * M_PI * (radius - wall / 2) * section, 1);
}

// Fillets are the same with a parting, also when it only touches a hole, or when fillets meet elsewhere.
TEST_F(FilletPasses, DoNotChangeWithAParting) {
  for (const auto& [fromEdge, radius] : {std::pair{30.0, 2.0}, {12.0, 4.0}}) {
    ZorBody* const plate =
        ZorCreateBodyFromShape(Factory, Cut(MakeBox({0, 0, 0}, {100, 60, 20}), MakeCylinder({50, fromEdge, 0}, 5, 20)));
    ZorBody* const whole = Round(*Create(plate, radius));
    ASSERT_TRUE(whole) << Error;
    for (const double at : {30.0, 45.0, 50.0}) {
      const auto fillet = Create(plate, radius);
      fillet->AddPartingElement(MakeParting(at).get());
      ZorBody* const parted = Round(*fillet);
      ASSERT_TRUE(parted) << Error << at;
      EXPECT_GT(parted->GetCells(2).Size(), whole->GetCells(2).Size()) << at;
      EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(parted)), AreaOf(ZorGetShapeOfBody(whole)), 1) << at;
    }
  }
}

// A narrow chamfer holds the ball up, unless it may vanish: then the box is rounded as if it had never been there.
TEST_F(FilletPasses, GoOverFacesThatMayVanish) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {100, 60, 40});
  BRepFilletAPI_MakeChamfer chamfer(box);
  chamfer.Add(2, TopoDS::Edge(TopExp_Explorer(box, TopAbs_EDGE).Current()));
  ZorBody* const body = ZorCreateBodyFromShape(Factory, chamfer.Shape());
  const double r = 10, x = 80, y = 40, z = 20;
  const double volume = x * y * z + 2 * r * (x * y + y * z + z * x) + M_PI * r * r * (x + y + z) + 4 * M_PI / 3 * r * r * r;
  const auto fillet = Create(body, r);
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (face->GetArea() < 300) fillet->AddRemoveFace(face);
  ZorBody* const rounded = Round(*fillet);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), volume, 1);
}

// Nor do they hinder it: the rims of a plate that is thinner than two balls are rounded all the same.
TEST_F(FilletPasses, DoNotMindThinPlatesWhoseRimsMayVanish) {
  ZorBody* const plate = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 4}));
  double volumes[2];
  for (const bool mayVanish : {false, true}) {
    const auto fillet = Create(plate, 3);
    for (ZorFace* const face : plate->GetCells<ZorFace>())
      if (mayVanish && face->GetArea() < 500) fillet->AddRemoveFace(face);
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    volumes[mayVanish] = VolumeOf(ZorGetShapeOfBody(rounded));
  }
  EXPECT_NEAR(volumes[0], volumes[1], 1e-3);
}

// Small bevels round a lid are in the way of larger balls. What can't be rounded stays: the lid is no place for new skin.
TEST_F(FilletPasses, LeaveLidsFlatThatHaveBevels) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {40, 30, 10});
  BRepFilletAPI_MakeChamfer bevels(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) {
    const TopoDS_Edge& each = TopoDS::Edge(edge.Current());
    const double heights = BRep_Tool::Pnt(TopExp::FirstVertex(each)).Z() + BRep_Tool::Pnt(TopExp::LastVertex(each)).Z();
    if (heights == 20 && bevels.Contour(each) == 0) bevels.Add(1, each);
  }
  const TopoDS_Shape bevelled = bevels.Shape();
  for (const double r : {2., 3.}) {
    ZorBody* const rounded = Round(*Create(ZorCreateBodyFromShape(Factory, bevelled), r));
    ASSERT_TRUE(rounded) << Error;
    // Corners take a little less away than edges that run on into them would.
    const double volume = VolumeOf(ZorGetShapeOfBody(rounded)), rest = (1 - M_PI / 4) * r * r;
    EXPECT_GT(volume, VolumeOf(box) - rest * (8 * 35 + 4 * 10)) << r;
    EXPECT_LT(volume, VolumeOf(bevelled)) << r;
  }
}

// No ball of that radius finds a place on the box. A full round of half its height would take the others their radius.
TEST_F(FilletPasses, LeaveAnEdgeSharpWhoseOwnRadiusIsTooLarge) {
  const double r = 5;
  for (const double own : {45.0, 1e5}) {
    ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
    const auto edges = box->GetCells<ZorEdge>();
    ZorEdge* const edge = *std::ranges::find_if(edges, [](const ZorEdge* one) { return one->GetLength() > 99; });
    ZorAutoFilletRadiusData data{nullptr, edge, own};
    const auto fillet = Create(box, r);
    fillet->SetRadData(&data);
    fillet->SetWarningMode(701);
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    EXPECT_TRUE(ZorHandle<ZorTopOpInError>::Adopt(fillet->GetWarning()));
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
    // What all fillets of the box take away, less than one of a whole edge.
    const double rest = (1 - M_PI / 4) * r * r, all = 4 * rest * (100 + 60 + 40);
    EXPECT_NEAR(100 * 60 * 40 - VolumeOf(ZorGetShapeOfBody(rounded)), all - rest * 100, 0.05 * all) << own;
  }
}

// A step in its front leaves the top two edges there. They lie between the same faces, so that one ball rounds both.
TEST_F(FilletPasses, RoundEdgesBetweenTheSameFacesAlike) {
  const TopoDS_Shape notched = Cut(MakeBox({0, 0, 0}, {100, 60, 40}), MakeBox({40, -1, 20}, {60, 20, 41}));
  ZorBody* const block = ZorCreateBodyFromShape(Factory, notched);
  for (const double named : {20.0, 80.0}) {
    ZorAutoFilletRadiusData own{nullptr, dynamic_cast<ZorEdge*>(ZorFindNearestOnBody(block, {named, 0, 40}).Cell), 3};
    ASSERT_TRUE(own.Edge);
    const auto fillet = Create(block, 1);
    fillet->SetRadData(&own);
    fillet->SetWarningMode(701);
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    EXPECT_FALSE(ZorHandle<ZorTopOpInError>::Adopt(fillet->GetWarning()));
    const auto radiusAt = [&](const ZorMathPoint& iMiddle) {
      return ZorFindNearestOnBody(rounded, iMiddle).Distance / (std::sqrt(2) - 1);
    };
    for (const double x : {20.0, 80.0}) EXPECT_NEAR(radiusAt({x, 0, 40}), 3, 1e-3);
    EXPECT_NEAR(radiusAt({50, 60, 40}), 1, 1e-3);
  }
}

// Once the other edges at its ends are round, each of these goes on smoothly into edges with another radius.
TEST_F(FilletPasses, GoOverFromOneRadiusToAnother) {
  const struct {
    TopoDS_Shape Solid;
    ZorMathPoint Named, Beside;
    double Radius, Own;
  } cases[] = {{Fuse(MakeBox({0, 0, 0}, {100, 60, 10}), MakeBox({30, 20, 10}, {60, 40, 30})), {45, 20, 10}, {60, 30, 10}, 1, 3},
               {Cut(MakeBox({0, 0, 0}, {100, 60, 40}), MakeBox({40, -1, 20}, {60, 61, 41})), {40, 0, 30}, {50, 0, 20}, 2, 1}};
  for (const auto& [solid, named, beside, radius, own] : cases) {
    ZorBody* const part = ZorCreateBodyFromShape(Factory, solid);
    ZorAutoFilletRadiusData data{nullptr, dynamic_cast<ZorEdge*>(ZorFindNearestOnBody(part, named).Cell), own};
    ASSERT_TRUE(data.Edge);
    const auto fillet = Create(part, radius);
    fillet->SetRadData(&data);
    fillet->SetWarningMode(701);
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    EXPECT_FALSE(ZorHandle<ZorTopOpInError>::Adopt(fillet->GetWarning())) << own;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded))) << own;
    for (const auto& [place, wanted] : {std::pair(named, own), {beside, radius}})
      EXPECT_NEAR(ZorFindNearestOnBody(rounded, place).Distance, (std::sqrt(2) - 1) * wanted, 1e-3) << own;
  }
}

TEST_F(FilletPasses, HeedNoRadiiOfEdgesAtOlderLevels) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(ZorQelVersionLevel_Fillet_R18SP6)));
  std::vector<double> volumes;
  for (const double own : {5.0, 0.3}) {
    ZorAutoFilletRadiusData radius{nullptr, box->GetCells<ZorEdge>()[1], own};
    const std::unique_ptr<ZorTopAutoFillet> fillet(ZorCreateTopAutoFillet(Factory, &data, box, 5, 5));
    fillet->SetRadData(&radius);
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    volumes.push_back(VolumeOf(ZorGetShapeOfBody(rounded)));
  }
  EXPECT_NEAR(volumes[0], volumes[1], 1e-3);
}

// The middles of the edges tell how far the ball stays away.
TEST_F(FilletPasses, KeepTheRadiiOfEdgesThatMeet) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
  std::vector<ZorAutoFilletRadiusData> radii;
  for (ZorEdge* const edge : box->GetCells<ZorEdge>()) radii.push_back({nullptr, edge, edge->GetLength() < 50 ? 3.0 : 5.0});
  ZorListPtrZorAutoFilletRadiusData list;
  for (ZorAutoFilletRadiusData& data : radii)
    if (data.Radius < 5) list.Append(&data);
  const auto fillet = Create(box, 5);
  fillet->SetRadData(list);
  ZorBody* const rounded = Round(*fillet);
  ASSERT_TRUE(rounded) << Error;
  for (const ZorAutoFilletRadiusData& data : radii) {
    ZorCrvParam middle;
    middle.SetParam(0.5, data.Edge->GetLimits());
    const ZorMathPoint place = data.Edge->GetEdgeCurve()->Eval(middle).Point;
    EXPECT_NEAR(ZorFindNearestOnBody(rounded, place).Distance, (std::sqrt(2) - 1) * data.Radius, 1e-3);
  }
}

// Level edges get a smaller ball than the others. They must look as if all had it.
TEST_F(FilletPasses, KeepRadiiUntilTheLastOne) {
  for (const unsigned seed : {20053u, 20062u}) {
    double radius = 0;
    ZorBody* const part = MakePart(seed, 0.03, radius);
    std::vector<ZorAutoFilletRadiusData> level;
    for (ZorEdge* const edge : part->GetCells<ZorEdge>())
      if (std::abs(edge->GetStartVertex()->GetMathPoint().Z - edge->GetEndVertex()->GetMathPoint().Z) < 1e-3)
        level.push_back({nullptr, edge, 0.7 * radius});
    ZorListPtrZorAutoFilletRadiusData list;
    for (ZorAutoFilletRadiusData& data : level) list.Append(&data);
    const auto mixed = Create(part, radius), even = Create(part, 0.7 * radius);
    mixed->SetRadData(list);
    ZorBody *const rounded = Round(*mixed), *const expected = Round(*even);
    ASSERT_TRUE(rounded && expected) << Error;
    for (const ZorBody* const body : ListBodies())  // nobody asked for warnings
      EXPECT_TRUE(body == part || body == rounded || body == expected) << seed;
    int compared = 0;
    for (const ZorAutoFilletRadiusData& data : level) {
      ZorCrvParam middle;
      middle.SetParam(0.5, data.Edge->GetLimits());
      const ZorMathPoint place = data.Edge->GetEdgeCurve()->Eval(middle).Point;
      const double away = ZorFindNearestOnBody(rounded, place).Distance, wanted = ZorFindNearestOnBody(expected, place).Distance;
      if (std::min(away, wanted) < 0.02 * radius) continue;  // sharp
      EXPECT_NEAR(away, wanted, 0.01 * wanted) << seed;
      ++compared;
    }
    EXPECT_GT(compared, 20) << seed;
    for (ZorBody* const body : {rounded, expected, part}) Factory->Remove(body, 1);
  }
}

TEST_F(FilletPasses, LeaveKeptFacesAlone) {
  const struct {
    unsigned Seed;
    double Share;
    int Face;
  } cases[] = {{2, 0.01, 1}, {2, 0.01, 3}, {2, 0.01, 6}, {40026, 0.01, 17}, {40050, 0.01, 23}, {40202, 0.03, 1}};
  for (const auto& [seed, share, face] : cases) {
    SCOPED_TRACE(std::to_string(seed) + " " + std::to_string(face));
    double radius = 0;
    ZorBody* const part = MakePart(seed, share, radius);
    ZorFace* const kept = CellOf<ZorFace>(part, face);
    const auto fillet = Create(part, radius);
    fillet->AddKeepFace(kept);
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
    EXPECT_TRUE(rounded->Contains(kept));
    EXPECT_GT(rounded->GetCells(2).Size(), part->GetCells(2).Size());
  }
}

// What ends at a kept face stays sharp: only the four edges on the other side are free, and their fillets meet in sharp lines.
TEST_F(FilletPasses, DoNotTrimKeptFaces) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
  ZorFace* const kept = CellOf<ZorFace>(box);
  const auto fillet = Create(box, 5);
  fillet->AddKeepFace(kept);
  ZorBody* const rounded = Round(*fillet);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_TRUE(rounded->Contains(kept));
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  int sharp = 0;
  for (const ZorEdge* const edge : rounded->GetCells<ZorEdge>()) sharp += IsSharp(edge, rounded);
  EXPECT_EQ(sharp, 12);
}

// One full round over a thin wall, or along a narrow pocket, would end on the faces in front, beside or below it.
TEST_F(FilletPasses, DoNotTrimKeptFacesBesideNarrowPlaces) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 100, 50});
  const struct {
    TopoDS_Shape Solid;
    std::vector<ZorMathPoint> Places;
  } cases[] = {{Fuse(block, MakeBox({40, 20, 50}, {46, 80, 80})), {{43, 20, 65}, {20, 20, 50}}},
               {Fuse(block, MakeBox({40, 0, 50}, {46, 100, 80})), {{43, 0, 65}}},
               {Cut(block, MakeBox({40, 20, 20}, {48, 80, 50})), {{44, 20, 35}, {44, 50, 20}}}};
  for (const auto& [solid, places] : cases)
    for (const ZorMathPoint& place : places) {
      ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
      auto* const kept = static_cast<ZorFace*>(ZorFindNearestOnBody(body, place).Cell);
      const auto fillet = Create(body, 5);
      fillet->AddKeepFace(kept);
      ZorBody* const rounded = Round(*fillet);
      ASSERT_TRUE(rounded) << Error;
      EXPECT_TRUE(rounded->Contains(kept)) << place.X << " " << place.Y << " " << place.Z;
      EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
    }
}

// The fillets of the four long edges end at the parting, those of both its sides. All else is as without it.
TEST_F(FilletPasses, EndFilletsAtAParting) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
  const auto fillet = Create(box, 5);
  const std::unique_ptr<ZorTopAutoFilletParting> parting = MakeParting(40);
  fillet->AddPartingElement(parting.get());
  ZorBody* const rounded = Round(*fillet);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), 235875.4, 0.1);
  int ends[2] = {}, across = 0;
  for (const ZorFace* const face : rounded->GetCells<ZorFace>()) {
    const ZorMathBox reach = face->GetBoundingBox();
    if (face->GetSurface()->GetTypeCode() != ZorType::Cylinder) continue;
    ends[0] += std::abs(reach.GetHigh().X - 40) < 0.01;
    ends[1] += std::abs(reach.GetLow().X - 40) < 0.01;
    across += reach.GetLow().X < 39 && reach.GetHigh().X > 41;
  }
  EXPECT_EQ(ends[0], 4);
  EXPECT_EQ(ends[1], 4);
  EXPECT_EQ(across, 0);
}

// It meets one part in several places, and the fillets of another one where they are round.
TEST_F(FilletPasses, EndAtPartingsThroughParts) {
  for (const auto& [seed, x] : {std::pair(40046u, -1.62714), {40048u, -1.36}}) {
    SCOPED_TRACE(seed);
    double radius = 0;
    ZorBody* const part = MakePart(seed, 0.01, radius);
    const auto fillet = Create(part, radius);
    const std::unique_ptr<ZorTopAutoFilletParting> parting = MakeParting(x);
    fillet->AddPartingElement(parting.get());
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  }
}

TEST_F(FilletPasses, EndAtAPartingBesideAHollow) {
  const TopoDS_Shape hollow = Cut(MakeBox({0, 0, 0}, {100, 100, 100}), MakeSphere({60, 50, 50}, 20));
  for (const bool isPreview : {false, true}) {
    int faces[2] = {};
    for (const bool isParted : {false, true}) {
      const auto fillet = Create(ZorCreateBodyFromShape(Factory, hollow), 5);
      if (isParted) fillet->AddPartingElement(MakeParting(20).get());
      fillet->SetPreviewOnly(isPreview);
      const ZorBody* const rounded = Round(*fillet);
      ASSERT_TRUE(rounded) << isPreview << isParted << Error;
      faces[isParted ? 1 : 0] = rounded->GetCells(2).Size();
    }
    EXPECT_EQ(faces[1], faces[0] + (isPreview ? 0 : 4));
  }
}

TEST_F(FilletPasses, RefuseAPartingThatCutsNothing) {
  const auto fillet = Create(ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40})), 5);
  const std::unique_ptr<ZorTopAutoFilletParting> parting = MakeParting(150);
  fillet->AddPartingElement(parting.get());
  Round(*fillet);
  EXPECT_EQ(Error, "TopOpInPartingCannotBeUsed_ERR_6105");
}

// What is still sharp in the end gets another try, group by group. Here the ball has no room beside some edges.
TEST_F(FilletPasses, GiveTheRestAnotherTryOnRequest) {
  constexpr const char* switches[] = {"ZorMathDebugMode", "ZorAutoFilletUltimateBackup"};
  double sharp[2] = {};
  for (const bool isOn : {false, true}) {
    for (const char* one : switches) isOn ? setenv(one, "1", 1) : unsetenv(one);
    double radius = 0;
    ZorBody* const part = MakePart(46003, 0.03, radius);
    const std::unique_ptr<ZorTopVLXAutoFillet> fillet(ZorCreateTopVLXAutoFillet(Factory, &Data, part, radius, radius));
    ZorBody* const rounded = Round(*fillet);
    ASSERT_TRUE(rounded) << Error;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
    for (const ZorEdge* const edge : rounded->GetCells<ZorEdge>()) sharp[isOn] += IsSharp(edge, rounded) ? edge->GetLength() : 0;
    const auto* const data = static_cast<ZorVLXAutoBaseCheckData*>(rounded->GetAttribute(ZorVLXAutoBaseCheckData::GetId()));
    ASSERT_TRUE(data);
    EXPECT_EQ(data->GetNumberOfEdgesFilletedByManualBackup() > 0, isOn);
  }
  for (const char* one : switches) unsetenv(one);
  EXPECT_LE(sharp[1], sharp[0]);
}

}  // namespace
