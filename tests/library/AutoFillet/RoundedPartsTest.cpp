#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeHalfSpace.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <gp_Pln.hxx>
#include <set>

#include "ZorTopAutoFillet.h"
#include "persistent/ZorDeclarativeManifolds.h"
#include "persistent/ZorPersistentUtilities.h"
#include "round/ZorEdgesWithRoom.h"
#include "search/ZorBodySearch.h"
#include "support/CapturedOutput.h"
#include "support/FadingStep.h"
#include "support/JournalCheck.h"
#include "support/MachinedParts.h"
#include "support/Models.h"
#include "support/OpenSkin.h"
#include "support/Operators.h"
#include "support/SharpEdges.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

namespace {

class RoundedParts : public Operators {
 protected:
  // Null with the error's key in Error.
  ZorBody* Round(ZorBody* iBody, double iRadius, const ZorListPtr<ZorFace>& iOnlyFaces = {}) {
    Journal = MakeJournal();
    ZorTopData data(Configuration, Journal);
    const std::unique_ptr<ZorTopAutoFillet> fillet(ZorCreateTopAutoFillet(Factory, &data, iBody, iRadius, iRadius));
    for (ZorFace* const face : iOnlyFaces) fillet->AddOnlyFace(face);
    Error = ErrorOf([&] { fillet->Run(); });
    return fillet->GetResult();
  }
  ZorListPtr<ZorFace> FindOrigins(ZorFace* iFace) const {
    ZorQelJournal::Objects firsts;
    Journal->FindFirsts(iFace, firsts);
    ZorListPtr<ZorFace> faces;
    for (ZorGeometry* const first : firsts)
      if (auto* const face = dynamic_cast<ZorFace*>(first)) faces.Append(face);
    return faces;
  }
  static double DistanceTo(ZorFace* iFace, const ZorMathPoint& iPoint) {
    const ZorTemporary<ZorBody> alone(ZorPersistentUtilities::CreateBodyFromCellPack(iFace));
    return ZorFindNearestOnBody(alone.get(), iPoint).Distance;
  }

  std::string Error;
  ZorHandle<ZorQelJournalList> Journal;
  const ZorHandle<ZorSoftwareConfiguration> Configuration =
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
};

// A straight bar whose section has right angles only. First its long edges are rounded, with quarter circles. Then the rims of
// its ends are smooth lines: at the depth d the section is drawn in by r - sqrt(r^2 - (r - d)^2), which takes as much as the
// length of its outline says and gives back a disk.
double VolumeOfRoundedBar(double iArea, double iOutline, int iOuter, int iInner, double iLength, double iRadius) {
  const double square = iRadius * iRadius, rest = 1 - M_PI / 4;
  const double area = iArea - (iOuter - iInner) * rest * square;
  const double outline = iOutline + (iOuter + iInner) * (M_PI / 2 - 2) * iRadius;
  return area * iLength - 2 * outline * rest * square + 2 * M_PI * square * iRadius * (5.0 / 3 - M_PI / 2);
}

TEST_F(RoundedParts, CornersOfEdgesOfBothKinds) {
  const TopoDS_Shape cube = MakeBox({0, 0, 0}, {100, 100, 100});
  const TopoDS_Shape corner = Cut(cube, MakeBox({0, 50, 50}, {100, 100, 100}));
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Volume;
  } cases[] = {
      {"L", corner, VolumeOfRoundedBar(7500, 400, 5, 1, 100, 5)},
      {"slot", Cut(cube, MakeBox({0, 30, 40}, {100, 70, 100})), VolumeOfRoundedBar(7600, 520, 6, 2, 100, 5)},
      {"rib",
       Cut(Cut(MakeBox({0, 0, 0}, {100, 100, 80}), MakeBox({0, 0, 40}, {100, 40, 80})), MakeBox({0, 60, 40}, {100, 100, 80})),
       VolumeOfRoundedBar(4800, 360, 6, 2, 100, 5)},
      // Its floor and its rim take and give the same but for the disks.
      {"pocket", Cut(cube, MakeBox({20, 30, 60}, {80, 70, 100})),
       VolumeOfRoundedBar(1e4, 400, 4, 0, 100, 5) - (2400 - 4 * (1 - M_PI / 4) * 25) * 40 -
           2 * M_PI * 125 * (5.0 / 3 - M_PI / 2)}};
  for (const auto& [name, solid, volume] : cases) {
    ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, solid), 5);
    ASSERT_TRUE(rounded) << name << " " << Error;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded))) << name;
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), volume, 1) << name;
  }
  // The inner edge alone, between its two walls.
  ZorBody* const body = ZorCreateBodyFromShape(Factory, corner);
  ZorListPtr<ZorFace> walls;
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (DistanceTo(face, {50, 50, 50}) < 1e-3) walls.Append(face);
  ASSERT_EQ(walls.Size(), 2);
  ZorBody* const rounded = Round(body, 5, walls);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), 750536.505, 0.1);
}

// Whether they lie beside the fillets, in their way or on their border.
TEST_F(RoundedParts, LinesInsideFacesMakeNoDifference) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {60, 50, 40});
  const ZorBody* const plain = Round(ZorCreateBodyFromShape(Factory, block), 2);
  TopoDS_Shape scratched = Scratch(block, {20, 20, 40}, {30, 30, 40});
  scratched = Scratch(scratched, {20, 0, 20}, {20, 0, 40});
  scratched = Scratch(scratched, {0, 2, 10}, {0, 2, 20});
  const ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, scratched), 2);
  ASSERT_TRUE(plain && rounded) << Error;
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), VolumeOf(ZorGetShapeOfBody(plain)), 1e-3);
}

// Along the floor of a slot runs a ball, not just any blend, also where the fillets at its ends are much smaller.
TEST_F(RoundedParts, FloorsOfSlotsKeepTheirOwnRadius) {
  for (const double concave : {4.0, 5.0, 5.5}) {
    ZorBody* const slot =
        ZorCreateBodyFromShape(Factory, Cut(MakeBox({0, 0, 0}, {100, 60, 40}), MakeBox({0, 15, 20}, {100, 45, 40})));
    ZorTopData data(Configuration);
    const std::unique_ptr<ZorTopAutoFillet> fillet(ZorCreateTopAutoFillet(Factory, &data, slot, 2, concave));
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "");
    ASSERT_TRUE(fillet->GetResult());
    const ZorMathPoint axis(50, 15 + concave, 20 + concave);
    EXPECT_NEAR(ZorFindNearestOnBody(fillet->GetResult(), axis + -0.6 * concave * ZorMathVector(0, 1, 1)).Distance,
                (1 - 0.6 * std::sqrt(2.0)) * concave, 1e-3);
  }
}

// A hole as far from an edge as both fillets are wide together, or nearer by a hair: their borders touch in one point, where the
// flat face beside them must not fold.
TEST_F(RoundedParts, StripsThatTouchEachOther) {
  for (const double overlap : {0.0, 5e-7, 1e-6, 1.4e-5}) {
    const TopoDS_Shape plate = MakeBox({0, 0, 0}, {30, 6, 20});
    const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2({8, -1, 3.5 - overlap}, {0, 1, 0}), 1.5, 12);
    const std::string file = testing::TempDir() + "touching-strips.stp";  // the lines of its face come in another order
    ASSERT_TRUE(WriteStepFile(Cut(plate, hole), file));
    const ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, ReadStepFile(file)), 1);
    ASSERT_TRUE(rounded) << overlap << " " << Error;
    const TopoDS_Shape shape = ZorGetShapeOfBody(rounded);
    EXPECT_TRUE(IsValid(shape)) << overlap;
    const BRepMesh_IncrementalMesh mesh(shape, 0.005, false, 0.3);
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) {
      TopLoc_Location place;
      EXPECT_FALSE(BRep_Tool::Triangulation(TopoDS::Face(face.Current()), place).IsNull()) << overlap;
    }
  }
}

// Where strips don't touch quite as exact ones would, readers of files must not find them crossing beside the common point.
TEST_F(RoundedParts, StripsThatHardlyTouchComeBackFromAFile) {
  BRepBuilderAPI_MakePolygon bent;  // its lower side hardly bends
  for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), gp_Pnt(14, 1e-5, 0), gp_Pnt(34, 0, 0), gp_Pnt(34, 20, 0), gp_Pnt(0, 20, 0)})
    bent.Add(corner);
  bent.Close();
  const TopoDS_Shape bentPlate = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(bent.Wire()).Face(), gp_Vec(0, 0, 6));
  const auto drill = [](const TopoDS_Shape& iSolid, double iX, double iY, double iRadius, double iLean) {
    return Cut(iSolid, BRepPrimAPI_MakeCylinder(gp_Ax2({iX, iY, -3}, gp_Dir(iLean, 0, 1)), iRadius, 30));
  };
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
  } cases[] = {{"hole beside the bent side", drill(bentPlate, 8, 3.5, 1.5, 0)},
               {"holes that hardly lean", drill(drill(MakeBox({0, 0, 0}, {34, 20, 6}), 10, 10, 1.3, 1e-3), 14.6, 10, 1.3, 1e-3)}};
  const std::string file = testing::TempDir() + "hardly-touching-strips.stp";
  for (const auto& [name, solid] : cases) {
    const ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, solid), 1);
    ASSERT_TRUE(rounded) << name << " " << Error;
    const TopoDS_Shape shape = ZorGetShapeOfBody(rounded);
    EXPECT_TRUE(IsValid(shape)) << name;
    ASSERT_TRUE(WriteStepFile(shape, file));
    const TopoDS_Shape read = ReadStepFile(file);
    EXPECT_TRUE(IsValid(read)) << name;
    EXPECT_NEAR(VolumeOf(read), VolumeOf(shape), 1e-6 * VolumeOf(shape)) << name;
  }
}

// The section's corner of 8 is drawn first, then the rims of the ends go around it with 5. Filled corners take a little less
// away (with 5 everywhere it would be 800 less).
TEST_F(RoundedParts, AnEdgeWithItsOwnRadius) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 100, 100}));
  ZorTopData data(Configuration);
  const std::unique_ptr<ZorTopAutoFillet> fillet(ZorCreateTopAutoFillet(Factory, &data, body, 5, 5));
  ZorAutoFilletRadiusData own{nullptr, body->GetCells<ZorEdge>()[1], 8};
  fillet->SetRadData(&own);
  EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "");
  ASSERT_TRUE(fillet->GetResult());
  const double rest = 1 - M_PI / 4, area = 1e4 - rest * (3 * 25 + 64), outline = 400 + (M_PI / 2 - 2) * (3 * 5 + 8);
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(fillet->GetResult())),
              area * 100 - 2 * outline * rest * 25 + 2 * M_PI * 125 * (5.0 / 3 - M_PI / 2), 20);
}

// A new face comes from the edge or the corner whose place it takes.
void ExpectRoundedCells(const ZorQelJournalList* iJournal, const ZorBody* iInput, const ZorBody* iResult) {
  ZorCellIndex changed;
  for (ZorQelJournal* entry = iJournal->Next(nullptr); entry; entry = iJournal->Next(entry))
    if (const auto* const item = entry->CastToReportItem(); item && item->GetType() != ZorQelJournal::Creation)
      for (const ZorGeometry* const last : item->GetLastObjs()) changed.Add(last);
  int orphans = 0, created = 0;
  for (ZorFace* const face : iResult->GetCells<ZorFace>()) {
    if (iInput->Contains(face) || changed.Find(face) != ZorCellIndex::Absent) continue;
    ZorQelJournal::Objects firsts;
    iJournal->FindFirsts(face, firsts);
    const auto isRounded = [](const ZorGeometry* first) {
      const auto* const cell = dynamic_cast<const ZorCell*>(first);
      return cell && cell->GetDimension() < 2;
    };
    orphans += std::ranges::none_of(firsts, isRounded);
    ++created;
  }
  EXPECT_GT(created, 0);
  EXPECT_EQ(orphans, 0);
}

// Each edge of a box has its own face, and so has each corner.
TEST_F(RoundedParts, NewFacesComeFromEdgesAndCorners) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
  ZorBody* const rounded = Round(box, 5);
  ASSERT_TRUE(rounded) << Error;
  for (const int dimension : {0, 1})
    for (ZorCell* const cell : box->GetCells(dimension)) {
      ZorQelJournal::Objects lasts;
      Journal->FindLasts(cell, lasts);
      ASSERT_EQ(lasts.Size(), 1);
      EXPECT_EQ(static_cast<const ZorFace*>(lasts[1])->GetSurface()->GetTypeCode(),
                dimension == 0 ? ZorType::Sphere : ZorType::Cylinder);
    }
}

// Strips and corners of a box belong together, its own faces don't.
TEST_F(RoundedParts, NewFacesAreOneFillet) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
  for (const double concave : {5.0, 6.0}) {
    const auto journal = MakeJournal();
    ZorTopData data(Configuration, journal);
    const std::unique_ptr<ZorTopAutoFillet> fillet(ZorCreateTopAutoFillet(Factory, &data, box, 5, concave));
    fillet->Run();
    auto* const declarer = dynamic_cast<ZorManifoldDeclarer*>(fillet->GetTopExtensible());
    ASSERT_TRUE(declarer && fillet->GetResult());
    ZorManifoldsManager manager;
    declarer->AddDeclarativeManifoldAgents(manager, box, fillet->GetResult(), journal);
    const std::vector<ZorManifold> manifolds = manager.CreateManifolds();
    ASSERT_EQ(manifolds.size(), concave == 5 ? 1u : 0u);
    for (const ZorManifold& manifold : manifolds) {
      EXPECT_EQ(manifold.Radius, 5);
      EXPECT_EQ(manifold.Faces.Size(), 12 + 8);
    }
  }
}

// Also of cells between new faces, and of faces that several passes have taken away.
TEST_F(RoundedParts, TellWhatBecameOfAllCells) {
  const struct {
    TopoDS_Shape Solid;
    double Convex, Concave;
    int KeptFace, OwnRadii;  // one edge in so many has half the radius
  } cases[] = {{MakeRandomSolid(44045), 0.01, 0.01, 0, 3}, {MakeMachinedPart(41084), 0.005, 0.03, 18, 0}};
  for (const auto& [solid, convex, concave, keptFace, ownRadii] : cases) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    const ZorMathBox box = body->GetBoundingBox();
    const double diagonal = (box.GetHigh() - box.GetLow()).Norm();
    Journal = MakeJournal();
    ZorTopData data(Configuration, Journal);
    const std::unique_ptr<ZorTopAutoFillet> fillet(
        ZorCreateTopAutoFillet(Factory, &data, body, convex * diagonal, concave * diagonal));
    if (keptFace > 0) fillet->AddKeepFace(body->GetCells<ZorFace>()[keptFace]);
    const ZorListPtr<ZorEdge> edges = body->GetCells<ZorEdge>();
    std::vector<ZorAutoFilletRadiusData> radii;
    for (int i = 1; ownRadii > 0 && i <= edges.Size(); i += ownRadii) radii.push_back({nullptr, edges[i], convex * diagonal / 2});
    ZorListPtrZorAutoFilletRadiusData list;
    for (ZorAutoFilletRadiusData& own : radii) list.Append(&own);
    fillet->SetRadData(list);
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "");
    ASSERT_TRUE(fillet->GetResult());
    Journal->Tass();
    ExpectCompleteJournal(Journal, {body}, fillet->GetResult());
  }
}

// Seen from outside: in the middle of each face that came between others lies a ball that touches its neighbours and comes into
// none; on a sphere it touches all three faces of the corner. No edge beside such a face is sharp.
TEST_F(RoundedParts, BallsTouchTheirFaces) {
  for (const unsigned seed : {1, 3, 11, 24, 61, 140, 177}) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeMachinedPart(seed));
    const ZorMathBox box = body->GetBoundingBox();
    const double radius = 0.005 * (box.GetHigh() - box.GetLow()).Norm();
    ZorBody* const rounded = Round(body, radius);
    ASSERT_TRUE(rounded) << seed << " " << Error;
    Journal->Tass();
    ExpectCompleteJournal(Journal, {body}, rounded);
    ExpectRoundedCells(Journal, body, rounded);
    const FaceNet net(ZorGetShapeOfBody(rounded), 1e-3 * radius);
    int balls = 0, lost = 0, sharp = 0;
    for (int index = 0; index < net.GetFaceCount(); index++) {
      const std::optional<FacePoint> inside = FindPointInside(net.GetFace(index).Face);
      if (!inside) continue;
      const gp_Pnt& at = inside->Point;
      auto* const face = dynamic_cast<ZorFace*>(ZorFindNearestOnBody(rounded, {at.X(), at.Y(), at.Z()}).Cell);
      const ZorListPtr<ZorFace> supports = face && !body->Contains(face) ? FindOrigins(face) : ZorListPtr<ZorFace>();
      if (supports.Size() < 2) continue;
      balls++;
      std::set<int> neighbours;
      for (const int border : net.GetFace(index).Borders) {
        const int mate = net.GetBorder(border).Mate;
        if (mate < 0) continue;  // at a pole
        neighbours.insert(net.GetBorder(mate).Face);
        sharp += !net.IsSmooth(border);
      }
      const auto isBall = [&](double iSign) {
        const gp_Pnt centre = at.Translated(inside->Outwards * (iSign * radius));
        const auto touches = [&](double iAway) { return std::abs(iAway - radius) < 1e-3 * radius; };
        const ZorMathPoint place(centre.X(), centre.Y(), centre.Z());
        if (!touches(ZorFindNearestOnBody(rounded, place).Distance)) return false;
        if (net.GetFace(index).Surface->GetType() == GeomAbs_Sphere)
          return std::ranges::count_if(supports, [&](ZorFace* iFace) { return touches(DistanceTo(iFace, place)); }) == 3;
        const TopoDS_Vertex vertex = BRepBuilderAPI_MakeVertex(centre);
        return std::ranges::count_if(neighbours, [&](int iFace) {
                 return touches(BRepExtrema_DistShapeShape(vertex, net.GetFace(iFace).Face).Value());
               }) >= 2;
      };
      lost += !isBall(-1) && !isBall(1);
    }
    EXPECT_GT(balls, 10) << seed;
    EXPECT_EQ(lost, 0) << seed;
    EXPECT_EQ(sharp, 0) << seed;
  }
}

TopoDS_Shape WithoutFaceAt(const TopoDS_Shape& iSolid, double iHeight) {
  BRepBuilderAPI_Sewing sewing;
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (std::abs(FindPointInside(TopoDS::Face(face.Current()))->Point.Z() - iHeight) > 1e-3) sewing.Add(face.Current());
  sewing.Perform();
  return sewing.SewedShape();
}
double AreaOfFaces(const ZorBody* iBody) {
  double area = 0;
  for (const ZorFace* const face : iBody->GetCells<ZorFace>()) area += face->GetArea();
  return area;
}

// A box without its lid: fillets end at the open border, and meet in spheres at the four corners below.
TEST_F(RoundedParts, OpenSkins) {
  const double a = 100, b = 60, c = 40, r = 5;
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, WithoutFaceAt(MakeBox({0, 0, 0}, {a, b, c}), c));
  ZorBody* const rounded = Round(skin, r);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  EXPECT_EQ(rounded->GetCells(2).Size(), 5 + 8 + 4);
  const double low = a + b - 4 * r;  // half the length of the edges below, without the corners
  EXPECT_NEAR(AreaOfFaces(rounded),
              (a - 2 * r) * (b - 2 * r) + 2 * low * (c - r) + M_PI / 2 * r * (4 * (c - r) + 2 * low) + 2 * M_PI * r * r, 0.1);
  Journal->Tass();
  ExpectCompleteJournal(Journal, {skin}, rounded);
}

// With one of them on: the names of the bodies that the run leaves in the model, and whether it tells its figures when it cleans
// up.
TEST_F(RoundedParts, DebugSwitches) {
  const auto run = [&](const char* name) {
    ZorBody* const skin = ZorCreateBodyFromShape(Factory, WithoutFaceAt(MakeBox({0, 0, 0}, {100, 60, 40}), 40));
    const CapturedOutput output;
    for (const char* const variable : {"ZorMathDebugMode", name}) setenv(variable, "1", 1);
    Round(skin, 5);
    for (const char* const variable : {"ZorMathDebugMode", name}) unsetenv(variable);
    std::set<std::string> names;
    const std::uint32_t newest = ZorTemporary<ZorPoint>(Factory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
    for (std::uint32_t tag = skin->GetPersistentTag(); tag < newest; tag++)
      if (const auto* const body = dynamic_cast<const ZorBody*>(Factory->FindObject(tag))) names.insert(body->GetName());
    return std::pair(names, output.Get().find("NumberOfSewings") != std::string::npos);
  };
  const auto [names, hasFigures] = run("ZorAutoFilletNothing");
  EXPECT_EQ(Error, "");
  EXPECT_TRUE(hasFigures);
  EXPECT_FALSE(run("ZorAutoFilletNoClean").second);
  EXPECT_EQ(Error, "");
  const std::set<std::string> groups = run("ZorAutoFilletGroupSurfaces").first;
  EXPECT_EQ(Error, "TopOpInAutoFilletNoFilletCouldBeCreated_6127");  // they aren't sewn
  for (const char* const group : {"Group 2", "Group 2346"}) {        // balls and strips
    EXPECT_TRUE(groups.contains(group)) << group;
    EXPECT_FALSE(names.contains(group)) << group;
  }
  run("ZorAutoFilletNoSewing");
  EXPECT_EQ(Error, "TopOpInAutoFilletNoFilletCouldBeCreated_6127");
}

// With the body that they were built in, each zone is told with its faces, also where balls have taken its place in the result.
TEST_F(RoundedParts, ZonesAreToldWithWhatWasBuilt) {
  const char* const switches[] = {"ZorMathDebugMode", "ZorAutoFilletDumpZones", "ZorAutoFilletConstructionBody",
                                  "ZorAutoFilletShow"};
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, WithoutFaceAt(MakeBox({0, 0, 0}, {100, 60, 40}), 40));
  const CapturedOutput output;
  for (const char* const name : switches) setenv(name, "1", 1);
  Round(skin, 5);
  for (const char* const name : switches) unsetenv(name);
  const std::string text = output.Get();
  int withFaces = 0;
  for (std::size_t at = 0; (at = text.find("Shell of 1 faces : ", at)) != std::string::npos; ++at)
    withFaces += std::isdigit(text[text.find(':', at) + 2]) != 0;
  EXPECT_EQ(withFaces, 8 + 4) << text;
  EXPECT_NE(text.find("  * input body " + std::to_string(skin->GetPersistentTag()) + "\n"), std::string::npos);
}

// A corner at the open border can't be built. The fillets that would meet there are cut back, to be sewn without it.
TEST_F(RoundedParts, FilletsAreCutBackAtLostCorners) {
  const TopoDS_Shape solid = MakeRandomSolid(15);
  TopExp_Explorer faces(solid, TopAbs_FACE);
  BRepBuilderAPI_Sewing sewing;
  for (int i = 1; faces.More(); faces.Next(), ++i)
    if (i != 1) sewing.Add(faces.Current());
  sewing.Perform();
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, sewing.SewedShape());
  const CapturedOutput output;
  for (const char* const variable : {"ZorMathDebugMode", "ZorAutoBasePerfo"}) setenv(variable, "1", 1);
  ZorBody* const rounded = Round(skin, 0.562);
  for (const char* const variable : {"ZorMathDebugMode", "ZorAutoBasePerfo"}) unsetenv(variable);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  EXPECT_NE(output.Get().find("IntersectShells+DisconnectShell"), std::string::npos);
}

// An L with and without its floor. Solids and skins are rounded in different ways; above the floor both must come to the same.
TEST_F(RoundedParts, CornersOfBothKindsInOpenSkins) {
  const double a = 100, r = 5;
  const TopoDS_Shape solid = Cut(MakeBox({0, 0, 0}, {a, a, a}), MakeBox({0, a / 2, a / 2}, {a, a, a}));
  ZorBody* const whole = Round(ZorCreateBodyFromShape(Factory, solid), r);
  ASSERT_TRUE(whole) << Error;
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, WithoutFaceAt(solid, 0));
  ZorBody* const open = Round(skin, r);
  ASSERT_TRUE(open) << Error;
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(open)));
  const double side = a - 2 * r, floor = side * side, rim = 4 * side * M_PI / 2 * r, corners = 2 * M_PI * r * r;
  const double walls = (4 * side + 2 * M_PI * r) * r;
  EXPECT_NEAR(AreaOfFaces(open), AreaOfFaces(whole) - floor - rim - corners + walls, 0.1);
  Journal->Tass();
  ExpectCompleteJournal(Journal, {skin}, open);
}

// Where a flat face is missing strips end in its plane, also aslant. All edges are rounded, and the border stays as it was but
// for what the strips take away.
TEST_F(RoundedParts, SkinsOfMachinedParts) {
  const gp_Pln slope({25, 15, 15}, gp_Dir(1, 0.4, 0.3));
  const TopoDS_Shape slanted =
      Cut(MakeBox({0, 0, 0}, {40, 30, 30}), BRepPrimAPI_MakeHalfSpace(BRepBuilderAPI_MakeFace(slope), {100, 15, 15}).Solid());
  const struct {
    TopoDS_Shape Solid;
    double Radius;
    int Missing;  // of the flat faces, by their size
  } cases[] = {{slanted, 2, 0}, {MakeMachinedPart(40006), 1.2, 1}, {MakeMachinedPart(40008), 0.8, 1}};
  for (const auto& [solid, radius, missing] : cases) {
    std::vector<TopoDS_Shape> flat;
    for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next())
      if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Plane) flat.push_back(face.Current());
    std::ranges::sort(flat, std::greater(), AreaOf);
    const gp_Pln plane = BRepAdaptor_Surface(TopoDS::Face(flat[missing])).Plane();
    const auto isMissing = [&](const TopoDS_Face& iFace) { return iFace.IsSame(flat[missing]); };
    ZorBody* const skin = ZorCreateBodyFromShape(Factory, OpenSkin(solid, isMissing));
    ZorBody* const rounded = Round(skin, radius);
    ASSERT_TRUE(rounded) << Error;
    const TopoDS_Shape result = ZorGetShapeOfBody(rounded);
    EXPECT_TRUE(IsValid(result));
    EXPECT_EQ(CountSharpEdges(result, 1e-3 * radius), 0);
    const auto isFree = [](const ZorEdge* iEdge, const ZorBody* iBody) {
      return ZorTopTools::GetBorderedFaces(iEdge, iBody).Size() == 1;
    };
    for (ZorEdge* const edge : rounded->GetCells<ZorEdge>()) {
      if (!isFree(edge, rounded)) continue;
      for (const double ratio : {0.1, 0.5, 0.8}) {
        ZorCrvParam place;
        place.SetParam(ratio, edge->GetLimits());
        const ZorMathPoint point = edge->GetEdgeCurve()->EvalPoint(place.GetValue());
        EXPECT_LT(plane.Distance(gp_Pnt(point.X, point.Y, point.Z)), 2e-3 * radius);
      }
    }
    const auto meetsSharpEdge = [&](const ZorVertex* iVertex) {
      return std::ranges::any_of(iVertex->GetEdges(),
                                 [&](ZorEdge* iEdge) { return skin->Contains(iEdge) && !isFree(iEdge, skin); });
    };
    for (ZorEdge* const edge : skin->GetCells<ZorEdge>()) {
      const bool isCut = meetsSharpEdge(edge->GetStartVertex()) || meetsSharpEdge(edge->GetEndVertex());
      EXPECT_TRUE(!isFree(edge, skin) || isCut || rounded->Contains(edge));
    }
    Journal->Tass();
    ExpectCompleteJournal(Journal, {skin}, rounded);
    ExpectRoundedCells(Journal, skin, rounded);
  }
}

// Both rims of its wall end at one vertex. Near there the balls above and below touch each other on the wall: at half its height,
// as wide of it as their centres are apart across.
TEST_F(RoundedParts, AStepThatFadesOut) {
  const double swell = 100;
  // The balls of 1 part where one arc of the swell ends, those of 2.1 and more nowhere.
  for (const double r : {0.6, 0.8, 0.9, 1.0, 1.5, 1.8, 2.0, 2.1, 3.0, 5.0, 8.0}) {
    ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, MakeFadingStep()), r);
    ASSERT_TRUE(rounded) << Error;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded))) << r;
    EXPECT_EQ(CountSharpEdges(ZorGetShapeOfBody(rounded), 1e-3 * r), 0) << r;
    for (const double x : {3., 8., 15.}) {  // from the tip
      // Their centres lie across the way between both floors: in the section that leans half as much as the upper one.
      const double turn = 2 * std::atan(x / (2 * swell));
      const double below = std::hypot((swell + r) * std::sin(turn) - x, swell - (swell + r) * std::cos(turn) - r);
      const double apart = std::sqrt(4 * r * r - below * below);
      for (const double end : {-1., 1.})
        EXPECT_NEAR(ZorFindNearestOnBody(rounded, {end * (40 - x), apart / 2, r}).Distance, r, 1e-3 * r) << r << " " << x;
    }
  }
}

// Two balls at each corner, on one centre: the rim is round all over.
TEST_F(RoundedParts, APlateAsThickAsTheBall) {
  ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 20})), 10);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  EXPECT_EQ(CountSharpEdges(ZorGetShapeOfBody(rounded), 0.01), 0);
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), 80 * 40 * 20 + 240 * M_PI * 50 + M_PI * 4000 / 3, 1);
}

// At a corner with a shallow notch beside it the three long edges find no way at first. When the others are round they do, but
// for their ends.
TEST_F(RoundedParts, WhatStaysSharpGetsAnotherLook) {
  const TopoDS_Shape notched = Cut(MakeBox({0, 0, 0}, {40, 30, 20}), MakeBox({35, 29, 12}, {43, 36, 15}));
  const ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, notched), 2);
  ASSERT_TRUE(rounded) << Error;
  const TopoDS_Shape shape = ZorGetShapeOfBody(rounded);
  EXPECT_TRUE(IsValid(shape));
  const FaceNet net(shape, 2e-3);
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge) {
    if (net.IsSmooth(net.BordersOf(edge)[0])) continue;
    EXPECT_LT(GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(net.GetEdge(edge))), 5);
  }
}

// The feet of a tube end just beside an edge of the plate that is longer, but waits for the one in the plate's notch. Made before
// its fillet they would leave the ball no place there: it gets up to the tube itself.
TEST_F(RoundedParts, FeetThatEndBesideALongerEdge) {
  const double radius = 2, gap = 1.2, outer = 4, inner = 2.8, height = 2;
  const auto makeRod = [&](double iFrom, double iTo, double iRadius) {
    return BRepPrimAPI_MakeCylinder(gp_Ax2({15, iFrom, 10 + height}, {0, 1, 0}), iRadius, iTo - iFrom).Shape();
  };
  const TopoDS_Shape plate = Cut(MakeBox({0, 0, 0}, {50, 30, 10}), MakeBox({-1, -1, -1}, {30, 10, 11}));
  const TopoDS_Shape solid = Cut(Fuse(plate, makeRod(10 + gap, 19, outer)), makeRod(9, 31, inner));
  ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, solid), radius);
  ASSERT_TRUE(rounded) << Error;
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  const double halfWidth = std::sqrt(outer * outer - height * height);  // of the tube on the plate
  for (const double side : {-1, 1}) {
    const TopoDS_Vertex beside = BRepBuilderAPI_MakeVertex({15 + side * (halfWidth + 0.1 * radius), 10, 10});
    EXPECT_GT(BRepExtrema_DistShapeShape(beside, ZorGetShapeOfBody(rounded)).Value(), 0.2 * radius);
  }
}

// Two blocks that touch each other in one edge, alone and on a plate: what ends there stays sharp, the rest is round.
TEST_F(RoundedParts, SolidsThatTouchInAnEdge) {
  const TopoDS_Shape blocks = Fuse(MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({10, 10, 0}, {20, 20, 10}));
  const TopoDS_Shape onPlate = Fuse(MakeBox({0, 0, -5}, {20, 20, 0}), blocks);
  for (const auto& [solid, radius] : {std::pair(blocks, 1.0), {onPlate, 1.0}, {onPlate, 0.3}}) {
    ZorBody* const rounded = Round(ZorCreateBodyFromShape(Factory, solid), radius);
    ASSERT_TRUE(rounded) << radius << Error;
    const TopoDS_Shape shape = ZorGetShapeOfBody(rounded);
    EXPECT_TRUE(IsValid(shape)) << radius;
    const FaceNet net(shape, 0.01);
    for (int edge = 0; edge < net.GetEdgeCount(); ++edge) {
      if (net.BordersOf(edge).size() != 2 || net.IsSmooth(net.BordersOf(edge)[0])) continue;
      const BRepAdaptor_Curve curve(net.GetEdge(edge));
      const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
      EXPECT_LT(std::min(std::abs(middle.X() - 10), std::abs(middle.Y() - 10)), 2 * radius) << radius;
    }
  }
}

// A step beside another one, and bosses that stand too close to each other for all their strips. What these want of each other's
// places depends on which comes first: next to nothing is missed when it is what was missed before.
TEST_F(RoundedParts, WhatWasMissedComesFirst) {
  const double radius = 2;
  const TopoDS_Shape step = Cut(MakeBox({0, 0, 0}, {12, 15, 5}), MakeBox({6, 3, 3}, {13, 9, 6}));
  const TopoDS_Shape boss = Fuse(MakeBox({0, 0, 0}, {16, 13, 4}), MakeCylinder({8, 9, 3}, 4, 4));
  for (const TopoDS_Shape& solid : {Cut(step, MakeBox({3, 3, 2}, {11, 8, 6})), Fuse(boss, MakeCylinder({12, 6, 3}, 4, 6))}) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    std::vector<ZorEdgeOfBall> balls;
    for (ZorEdge* const edge : body->GetCells<ZorEdge>()) balls.push_back({edge, radius});
    const ZorRoomOfBalls room(*body, balls);
    EXPECT_EQ(room.FindMissedShare(*body), 1);
    ZorBody* const result = Round(body, radius);
    ASSERT_TRUE(result) << Error;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
    EXPECT_LT(room.FindMissedShare(*result), 0.02);
  }
}

// Where two walls hardly turn their fillets have edges little longer than the resolution.
TEST_F(RoundedParts, WallsThatHardlyTurn) {
  for (const double degrees : {0.18, 0.2}) {
    const double turn = degrees * M_PI / 180, right = 25 + 45 * std::cos(turn), down = 45 * std::sin(turn);
    BRepBuilderAPI_MakePolygon floor;
    for (const gp_Pnt& corner :
         {gp_Pnt(0, 0, 0), gp_Pnt(25, 0, 0), gp_Pnt(right, -down, 0), gp_Pnt(right, 50, 0), gp_Pnt(0, 50, 0)})
      floor.Add(corner);
    floor.Close();
    const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(floor.Wire()), gp_Vec(0, 0, 20)).Shape();
    ZorBody* const result = Round(ZorCreateBodyFromShape(Factory, block), 0.01 * std::hypot(right, 50 + down, 20));
    ASSERT_TRUE(result) << Error;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result))) << degrees;
  }
}

// Rounding convex edges only takes matter away, rounding concave ones only adds it.
TEST_F(RoundedParts, StayOnTheirSideOfTheInput) {
  const TopoDS_Shape bar = MakeBox({-20, -15, -10}, {20, 15, 10});
  const double rounded = VolumeOfRoundedBar(40 * 30, 140, 4, 0, 20, 3);
  const struct {
    TopoDS_Shape Solid;
    double Volume;
    TopAbs_State Beyond;  // where no new face may be
  } cases[] = {{bar, rounded, TopAbs_OUT}, {Cut(MakeSphere({0, 0, 0}, 50), bar), M_PI * 4 / 3 * 125000 - rounded, TopAbs_IN}};
  for (const auto& [solid, volume, beyond] : cases) {
    ZorBody* const result = Round(ZorCreateBodyFromShape(Factory, solid), 3);
    ASSERT_TRUE(result) << Error;
    const TopoDS_Shape shape = ZorGetShapeOfBody(result);
    EXPECT_NEAR(VolumeOf(shape), volume, 1);
    BRepClass3d_SolidClassifier position(solid);
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next())
      if (const std::optional<FacePoint> inside = FindPointInside(TopoDS::Face(face.Current()))) {
        position.Perform(inside->Point, 1e-4);
        EXPECT_NE(position.State(), beyond);
      }
  }
}

}  // namespace
