/*
 * Drives the draft operator behind ZorTopAutoDraft with solids modelled in Open CASCADE, and
 * checks how it makes walls lean towards a pulling direction: matter won or lost, faces kept or
 * replaced, errors, warnings, preview lines, records and leftovers. A test builds a shape, turns
 * it into a body of the fixture's factory, creates an operator, sets parting, kept faces and
 * modes, and then runs it, because result, warning and scans come from the run. Many expected
 * volumes are worked out beside the test from frustum formulas or sums over slices. The software
 * level comes from the fixture's TopData, so tests of older levels replace it before they create
 * the operator.
 */
#include "ZorTopAutoDraft.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <ctime>
#include <gp_Circ.hxx>
#include <gp_Cylinder.hxx>
#include <gp_Elips.hxx>
#include <gp_Pln.hxx>
#include <gp_Sphere.hxx>
#include <gp_Trsf.hxx>
#include <optional>
#include <sstream>

#include "ZorAutoBaseScan.h"
#include "ZorTopVLXAutoDraft.h"
#include "build/ZorTopSkin.h"
#include "persistent/ZorPersistentUtilities.h"
#include "stream/ZorQelProgressBar.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/CapturedOutput.h"
#include "support/JournalCheck.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Replay.h"
#include "support/Solids.h"

namespace {

using Draft = ZorTopAutoDraft;

// What the tests of this operator share on top of Operators, which brings the factory. Create
// hands over the address of TopData, hence a test that wants another software level assigns
// TopData first and calls Create afterwards.
class AutoDraft : public Operators {
 protected:
  // Makes a new body of the shape in the fixture's factory and pulls along +z. The caller doesn't
  // get that body. Tests that need its faces, to keep them or to look for them in the result, make
  // the body themselves and call ZorCreateTopAutoDraft with it.
  std::unique_ptr<Draft> Create(const TopoDS_Shape& iSolid, double iAngle, Draft::ZorAutoDraftMode iMode) {
    return std::unique_ptr<Draft>(ZorCreateTopAutoDraft(Factory, &TopData, ZorCreateBodyFromShape(Factory, iSolid), iAngle,
                                                        ZorMathDirection(0, 0, 1), iMode));
  }
  // Without limits unbounded.
  ZorBody* MakePlane(double iLevel, const ZorSurLimits* iLimits = nullptr) const {
    // The plane lies across the pulling direction at the height iLevel. Limits are given in the
    // plane's own parameters, so corners at -60 and 60 leave a square of 120 by 120.
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({0, 0, iLevel})), iLimits));
  }
  // How much the volume changes.
  static double Measure(Draft& ioDraft, const TopoDS_Shape& iSolid) {
    // The run comes first, as there is no result before it. Nothing is caught here: callers wrap
    // the call in ErrorOf, which gives the key of the error, or an empty string if all went well.
    // The difference is positive where matter was added and negative where it was taken away.
    ioDraft.Run();
    const TopoDS_Shape result = ZorGetShapeOfBody(ioDraft.GetResult());
    EXPECT_TRUE(IsValid(result));
    return VolumeOf(result) - VolumeOf(iSolid);
  }
  // Lines on sharp edges, on faces, and those where drafts end.
  static std::vector<std::unique_ptr<ZorAutoBaseScan>> Preview(Draft& ioDraft) {
    // Preview has to be switched on before the run. The scans come as raw pointers that belong to
    // whoever asked for them, and the vector of unique_ptr takes them over. Tests that call
    // GetPreviewScans themselves must delete what they get. Positions 0, 1 and 2 are the three
    // kinds of line in the order named above.
    ioDraft.SetPreviewOnly(true);
    EXPECT_EQ(ErrorOf([&] { ioDraft.Run(); }), "");
    ZorListPtrZorAutoBaseScan scans;
    ioDraft.GetPreviewScans(scans);
    EXPECT_EQ(scans.Size(), 3);
    return {scans.begin(), scans.end()};
  }

  // The bytes are copied into a vector because the stream that holds them ends with this function.
  std::vector<std::byte> Write(Draft& ioDraft) const {
    ZorQelStream stream(Factory);
    ioDraft.WriteInput(stream);
    return {stream.GetBytes().begin(), stream.GetBytes().end()};
  }
  // Reads a record back into the same factory, so that the loaded operator and the one written
  // live side by side. The pointer may be null, which the caller has to check before use.
  std::unique_ptr<Draft> Load(std::span<const std::byte> iBytes) const {
    ZorQelStream stream(iBytes, Factory);
    return std::unique_ptr<Draft>(ZorLoadTopAutoDraft(stream));
  }
  // The dump serves as a picture of the operator's state: two operators with equal text are taken
  // to be set up alike.
  static std::string DumpOf(Draft& ioDraft) {
    std::ostringstream text;
    ZorQelOutput output(&text);
    ioDraft.Dump(output);
    return text.str();
  }

  // Made without a level here; tests of older behaviour put in a configuration that was built with
  // one. Adopt takes over the reference that comes with new, so that nobody has to release it by
  // hand.
  ZorTopData TopData{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
};

// 100 by 100 and 10 thick, with its top at z = 0. Whatever stands on it starts at that height, so
// the z of a boss's top is also its height in the formulas below. The plate's own volume cancels
// out in Measure.
const TopoDS_Shape Plate = MakeBox({-50, -50, -10}, {50, 50, 0});

// A frustum takes the place of a boss 20 high, whether that stands on a plate or alone on a parting.
TEST_F(AutoDraft, BossesLean) {
  // Over 20 of height 5 degrees make 20 * tan 5 = 1.75. Adding keeps the top and widens the foot,
  // so the cylinder's radii become 11.75 and 10, whose frustum has 7446.7 instead of 6283.2.
  // Removing keeps the foot and narrows the top to 8.25, which leaves 5247.9.
  const TopoDS_Shape cylinder = MakeCylinder({0, 0, 0}, 10, 20), box = MakeBox({-20, -20, 0}, {20, 20, 20});
  const struct {
    const char* Name;
    TopoDS_Shape Boss;
    Draft::ZorAutoDraftMode Mode;
    double Change;
  } cases[] = {
      {"cylinder, add", cylinder, Draft::Add, 1163.539},
      {"cylinder, remove", cylinder, Draft::Remove, -1035.291},
      {"box, add", box, Draft::Add, 2881.283},
      {"box, remove", box, Draft::Remove, -2717.992},
      {"a mode that there isn't", cylinder, static_cast<Draft::ZorAutoDraftMode>(0), 1163.539},  // adds, too
  };
  // Each boss runs three times: on the plate, alone on a parting at its foot, and alone without
  // one. The first two must give the same change, since the parting stands in for the plate's top
  // as the ground.
  for (const auto& one : cases) {
    EXPECT_EQ(ErrorOf([&] {
                const TopoDS_Shape part = Fuse(Plate, one.Boss);
                EXPECT_NEAR(Measure(*Create(part, 5, one.Mode), part), one.Change, 0.01) << one.Name;
              }),
              "")
        << one.Name;
    EXPECT_EQ(ErrorOf([&] {
                const auto draft = Create(one.Boss, 5, one.Mode);
                draft->SetPartingBody(MakePlane(0));
                EXPECT_NEAR(Measure(*draft, one.Boss), one.Change, 0.01) << one.Name << " on a parting";
              }),
              "")
        << one.Name << " on a parting";
    // With neither ground nor parting nothing tells where the walls should end or begin, so the
    // run has to fail in both modes, and in the unknown one too.
    EXPECT_EQ(ErrorOf([&] { Create(one.Boss, 5, one.Mode)->Run(); }), "TopOpInAutoDraftNoDraftCouldBeCreated_ERR_8103")
        << one.Name;
  }
}

// At their corners there would be cones that the engine cuts without end.
TEST_F(AutoDraft, AnglesMayBeSmall) {
  // The pocket is drafted by 1 degree, which is what lean stands for. The box uses the angles of
  // the loop instead.
  const double round = 20, flat = 5, depth = 5, lean = std::tan(M_PI / 180);
  const TopoDS_Shape box = Fuse(Plate, MakeBox({-20, -20, 0}, {20, 20, 20}));
  for (const double angle : {0.6, 0.25, 0.01}) {
    // Walls 40 long on four sides give 160 * slope * 20^2 / 2, and the four corners 4 * slope^2 *
    // 20^3 / 3. For 0.6 degrees that is 335.1 + 1.2. The smallest angle, 0.01, is one that the
    // operator still takes: TellsWhatItCannotDraft sees 0.009 refused.
    const double slope = std::tan(angle * M_PI / 180), added = 160 * slope * 200 + 4 * slope * slope * 8000 / 3;
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*Create(box, angle, Draft::Add), box), added, 1e-3); }), "") << angle;
  }

  // The section is what lies beyond a chord. With each unit of height it grows on all sides by the slope.
  const TopoDS_Shape hole = Cut(MakeCylinder({0, 0, -depth}, round, 2 * depth), MakeBox({-30, -30, -20}, {flat, 30, 20}));
  // The cutter runs from 5 below the plate's top to 5 above it, so the pocket is 5 deep and open
  // at the top, with a straight wall at x = 5 and a round one of radius 20.
  const TopoDS_Shape pocket = Cut(Plate, hole);
  // The area of a circle's segment beyond a chord. Both walls move outwards with the height: the
  // radius grows by lean for each unit, and the chord comes nearer to the centre by as much, since
  // matter beside the pocket is taken away from its floor upwards.
  const auto findArea = [&](double height) {
    const double radius = round + lean * height, chord = flat - lean * height;
    return radius * radius * std::acos(chord / radius) - chord * std::sqrt(radius * radius - chord * chord);
  };
  // Simpson's rule over the depth, with the areas at the floor, half way and at the top, less the
  // upright pocket. The area changes so smoothly over 5 of height that three places are enough for
  // a tolerance of 0.01.
  const double removed = depth / 6 * (findArea(0) + 4 * findArea(depth / 2) + findArea(depth)) - depth * findArea(0);
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*Create(pocket, 1, Draft::Remove), pocket), -removed, 0.01); }), "");
}

// Quick integrals, as others use them, look at few places of an edge, and a flute that leans in a cone ends in a tight bend.
TEST_F(AutoDraft, FlutesHaveTheirVolumeForOthersToo) {
  // The flute stands at 140 degrees round the axis, its centre 11.278 out, so that it cuts into
  // the border of the cone. The cone itself loses 1.5 of radius over 15, about 5.7 degrees, and so
  // leans more than the 3 that are asked for. What remains to be drafted is the flute.
  constexpr double angle = 140 * M_PI / 180, far = 11.278;
  const TopoDS_Shape knob = Cut(BRepPrimAPI_MakeCone(11, 9.5, 15).Shape(),
                                MakeCylinder({far * std::cos(angle), far * std::sin(angle), 2.5}, 0.927, 15));
  const auto draft = Create(knob, 3, Draft::Remove);
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  GProp_GProps quick;
  // This overload takes no tolerance and integrates with fixed points, unlike one that refines
  // until it is exact. The expected mass therefore also says that the faces are parametrised
  // evenly enough for it.
  BRepGProp::VolumeProperties(ZorGetShapeOfBody(draft->GetResult()), quick);
  EXPECT_NEAR(quick.Mass(), 4958.29, 0.05);
}

// A bevelled corner narrows upwards, to less than readers of files take for an edge.
TEST_F(AutoDraft, WallsMayMeetAlmostInAPoint) {
  // Five sides: a square of 20 with one corner cut off. Each side moves in by height * tan 5 =
  // 1.75 at the top, and a side between two corners of 135 degrees loses twice that times tan
  // 22.5, which is 1.4496. The bevel is made wider by hair, so 5e-8 of it is left at the top.
  constexpr double side = 20, height = 20, hair = 5e-8;
  const double width = 2 * height * std::tan(M_PI / 36) * std::tan(M_PI / 8) + hair, leg = width / std::sqrt(2);
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_Pnt& corner :
       {gp_Pnt(0, 0, 0), gp_Pnt(side, 0, 0), gp_Pnt(side, side - leg, 0), gp_Pnt(side - leg, side, 0), gp_Pnt(0, side, 0)})
    outline.Add(corner);
  outline.Close();
  const TopoDS_Shape boss = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, height));
  const auto draft = Create(Fuse(Plate, boss), 5, Draft::Remove);
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  const TopoDS_Shape result = ZorGetShapeOfBody(draft->GetResult());
  EXPECT_TRUE(IsValid(result));
  TopTools_IndexedMapOfShape faces, edges;
  TopExp::MapShapes(result, TopAbs_FACE, faces);
  TopExp::MapShapes(result, TopAbs_EDGE, edges);
  // Six faces of the plate, and five walls and a top of the boss. The bevel must still be there as
  // a face, although its upper end is all but a point.
  EXPECT_EQ(faces.Extent(), 6 + 6);
  // The end of 5e-8 has to be gone as an edge, so that the bevel runs out in one vertex. Anything
  // up to 1e-5 would count as a leftover of it.
  for (int i = 1; i <= edges.Extent(); ++i) {
    GProp_GProps length;
    BRepGProp::LinearProperties(edges(i), length);
    EXPECT_GT(length.Mass(), 1e-5);
  }
}

// As in files. Where both lean, a face without width is left between them.
TEST_F(AutoDraft, HalvesOfGroovesMayBeOffByAHair) {
  // The groove is cut in two halves that meet at x = 10, and the outer one may be shifted sideways
  // by iOff. The wall of the block is at 10.5, so the groove is open there and the seam between
  // its halves lies inside.
  constexpr double depth = 10;
  const auto measure = [&](double iOff) {
    const TopoDS_Shape inner = BRepAlgoAPI_Common(MakeCylinder({depth, 0, -1}, 1.4, 30), MakeBox({0, -5, -5}, {depth, 5, 40})),
                       outer =
                           BRepAlgoAPI_Common(MakeCylinder({depth, iOff, -1}, 1.4, 30), MakeBox({depth, -5, -5}, {20, 5, 40}));
    const TopoDS_Shape block = Cut(Cut(MakeBox({0, -10, 0}, {depth + 0.5, 10, 20}), inner), outer);
    const auto draft = Create(block, 1, Draft::Remove);
    draft->SetPartingBody(MakePlane(0));
    return Measure(*draft, block);
  };
  double exact = 0;
  EXPECT_EQ(ErrorOf([&] { exact = measure(0); }), "");
  // Shows that the block was really drafted. Without this a run that changed nothing could agree
  // with another one that changed nothing in the comparison below. It also fails if the first run
  // threw, as exact is still 0 then.
  EXPECT_LT(exact, -100);
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(measure(1e-6), exact, 1e-3); }), "");
}

// As in files, where a round hole comes as a spline. The face keeps its borders there: files would spoil new ones.
TEST_F(AutoDraft, HolesMayTouchLedges) {
  // The hole's centre is at level + radius = 8.3, so that its lowest point just reaches 7, the top
  // of the ledge that is built below.
  constexpr double radius = 1.3, level = 7;
  constexpr int steps = 24;
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), gp_Pnt(0, 20, 0), gp_Pnt(0, 20, 14), gp_Pnt(0, 6, 14)}) outline.Add(corner);
  outline.Close();
  // The outline lies in the plane x = 0 and is swept along x. Its front runs from y = 0 at the
  // ground to y = 6 at the top, 14 high, so the hole goes through a slanting face.
  const TopoDS_Shape ramp = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(20, 0, 0)).Shape();
  // The array counts from 1, hence k + 1 below. The curve is interpolated as a periodic one, so
  // the first point must not be given again at the end: 24 points stand for 24 arcs.
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, steps);
  for (int k = 0; k < steps; ++k) {
    const double turn = 2 * M_PI * k / steps;
    // Starts at the lowest point: k = 0 gives (10, 0, 7), k = 6 gives (8.7, 0, 8.3) and k = 12 the
    // top at 9.6. The seam of the spline thus lies just where the hole touches the ledge.
    points->SetValue(k + 1, {10 - radius * std::sin(turn), 0, level + radius - radius * std::cos(turn)});
  }
  GeomAPI_Interpolate ring(points, true, 1e-7);
  ring.Perform();
  const TopoDS_Wire border = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(ring.Curve()).Edge()).Wire();
  const TopoDS_Shape part = Cut(Fuse(ramp, MakeBox({9, -5, 0}, {11, 10, level})),
                                BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border, true).Face(), gp_Vec(0, 15, 0)).Shape());
  const auto draft = Create(part, 1, Draft::Add);
  // Slightly below the ledge's top, so that a strip of 0.05 of the ledge's sides is above the
  // parting, and the whole hole too.
  draft->SetPartingBody(MakePlane(level - 0.05));
  EXPECT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 22.5); }), "");  // all walls lean
}

// The wall grows down to the parting, and the round face widens with it. It touches the parting in one place.
TEST_F(AutoDraft, NothingGrowsThroughAPartingUnderARoundFoot) {
  constexpr double radius = 11.5;
  // A cone lying along x, 11.5 in radius at x = 0 and 10.5 at x = 10. With the parting at -11.5
  // only the lowest point of the wider end is on it, while all the rest is above.
  const TopoDS_Shape part = BRepPrimAPI_MakeCone(gp_Ax2({0, 0, 0}, gp::DX(), gp::DY()), radius, radius - 1, 10).Shape();
  const auto draft = Create(part, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(-radius));
  EXPECT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 100); }), "");
  Bnd_Box box;
  // The two flags leave out triangulation and tolerances, so that the box is that of the exact
  // geometry. A looser box could reach below the parting by itself and hide whether matter does.
  BRepBndLib::AddOptimal(ZorGetShapeOfBody(draft->GetResult()), box, false, false);
  EXPECT_NEAR(box.CornerMin().Z(), -radius, 1e-5);
}

// The bevel would become so wide if the walls beside it leaned without it that it would cut the bore.
TEST_F(AutoDraft, NarrowBevelsLeanWithTheWallsBesideThem) {
  // Closes the corners to a face and sweeps it. Used twice: for the ground plan pulled up, and for
  // the side view with the slanting top pulled along x. What both have in common is the block.
  const auto sweep = [](std::initializer_list<gp_Pnt> iCorners, const gp_Vec& iWay) {
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner : iCorners) outline.Add(corner);
    outline.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), iWay).Shape();
  };
  // The bevel cuts the corner at (20, 20) from y = 19 on one wall to x = 19.6 on the other, so it
  // is hardly more than 1 wide. The top rises from 20 at y = 0 to 22 at y = 20.
  const TopoDS_Shape block =
      BRepAlgoAPI_Common(sweep({{0, 0, 0}, {20, 0, 0}, {20, 19, 0}, {19.6, 20, 0}, {0, 20, 0}}, {0, 0, 40}),
                         sweep({{0, 0, 0}, {0, 20, 0}, {0, 20, 22}, {0, 0, 20}}, {20, 0, 0}));  // with a slanting top
  BRepFilletAPI_MakeFillet round(block);
  // Looks for the one edge that has both ends at x = 0 and is above the ground, the slanting upper
  // edge of that wall. The explorer meets an edge once for each face that has it, so the loop
  // stops at the first hit.
  for (TopExp_Explorer edge(block, TopAbs_EDGE); edge.More(); edge.Next()) {
    const gp_Pnt start = BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edge.Current()))),
                 end = BRep_Tool::Pnt(TopExp::LastVertex(TopoDS::Edge(edge.Current())));
    if (start.X() + end.X() > 1e-6 || std::min(start.Z(), end.Z()) < 1) continue;
    round.Add(2, TopoDS::Edge(edge.Current()));
    break;
  }
  // The bore enters the wall x = 20 between y = 17.5 and 18.5, which leaves 0.5 to the bevel that
  // begins at 19.
  const TopoDS_Shape part = Cut(round.Shape(), BRepPrimAPI_MakeCylinder(gp_Ax2({15, 18, 10}, gp::DX()), 0.5, 9));
  const auto draft = Create(part, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  EXPECT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 0); }), "");
  TopTools_IndexedMapOfShape before, after;
  TopExp::MapShapes(part, TopAbs_FACE, before);
  TopExp::MapShapes(ZorGetShapeOfBody(draft->GetResult()), TopAbs_FACE, after);
  // The bore's wall is the face that runs once round an axis. In two pieces it makes the one face
  // more, while each other face has one that follows it.
  EXPECT_EQ(after.Extent(), before.Extent() + 1);  // no face stays closed
}

// One body with two domains. Both have to be drafted from the same parting, each as if it were
// alone.
TEST_F(AutoDraft, SolidsMayStandSideBySide) {
  const TopoDS_Shape post = MakeBox({10, 10, 10}, {30, 30, 40}), other = MakeBox({70, 10, 10}, {90, 30, 40});
  TopoDS_Compound posts;
  BRep_Builder().MakeCompound(posts);
  BRep_Builder().Add(posts, post);
  BRep_Builder().Add(posts, other);
  const double lean = std::tan(5 * M_PI / 180);
  for (const auto mode : {Draft::Add, Draft::Remove}) {
    const auto draft = Create(posts, 5, mode);
    draft->SetPartingBody(MakePlane(20));
    // The enumerators serve as signs here and below: Add is 1 and Remove is -1. Above the parting
    // each post is 20 high with walls 80 round, so the first term is 1399.8 and turns with the
    // mode, while the corners give 81.6 in either one.
    const double change = mode * 80 * lean * 200 + 4 * lean * lean * 8000 / 3;
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, posts), 2 * change, 0.01); }), "") << static_cast<int>(mode);
  }
}

// Takes the level just below each step at which the behaviour changes, and expects the plain case
// to come out as with the newest one.
TEST_F(AutoDraft, OlderLevelsDraftToo) {
  // The little box lies wholly inside the plate, so the solid has a void. It takes no part in the
  // draft, which is why the volume is that of the box on a full plate.
  const TopoDS_Shape hollow = Cut(Plate, MakeBox({-45, -45, -7}, {-40, -40, -3}));
  const TopoDS_Shape part = Fuse(hollow, MakeBox({-20, -20, 0}, {20, 20, 20}));
  for (const int level : {ZorQelVersionLevel_AutoDraft_NeutralReflectCriticalPoint - 1, ZorQelVersionLevel_AutoDraft_R19SP1 - 1,
                          ZorQelVersionLevel_AutoDraft_R19SP2 - 1, ZorQelVersionLevel_AutoDraft_R19SP3 - 1,
                          ZorQelVersionLevel_AutoDraft_R19SP4 - 1}) {
    // Must come before Create in each round, as the operator is given the configuration then.
    TopData = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level)));
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*Create(part, 5, Draft::Add), part), 2881.283, 0.01) << level; }), "") << level;
    // Two lines at which faces turn, between sharp edges that get too steep.
    if (level < ZorQelVersionLevel_AutoDraft_PreProcessUpgrade) continue;
    // A cylinder on edge, with its axis along x and the parting through the axis. The flat sides
    // are upright and the round one passes the upright at the parting.
    const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX()), 30, 10);
    const auto draft = Create(disc, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(0));
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, disc), 3157.6, 1) << level; }), "") << level;
  }
}

// The upper half of a lying hole is over the lower one. Old levels don't see that where both are one face.
TEST_F(AutoDraft, FacesMayCoverThemselves) {
  // The axis runs along x in the middle of the plate and past both of its ends. The second
  // direction points up, so the seam of the cylinder is at the top of the hole.
  const gp_Ax2 lying(gp_Pnt(-60, 0, -5), gp::DX(), gp::DZ());
  const TopoDS_Shape part = Cut(Plate, BRepPrimAPI_MakeCylinder(lying, 3, 120));
  TopData = ZorTopData(
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(ZorQelVersionLevel_AutoDraft_R19SP1 - 1)));
  // The old level has to come first: TopData is already set to it above, and the second round puts
  // in the newest. Two lines on faces are the two sides of the hole, where its wall turns from
  // looking up to looking down.
  for (const bool isOld : {true, false}) {
    if (!isOld) TopData = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    EXPECT_EQ(Preview(*Create(part, 5, Draft::Add)).at(1)->GetNumberOfScans(), isOld ? 2 : 0);
  }
}

// Leans by 5 degrees.
TopoDS_Shape MakeFrustum() { return BRepPrimAPI_MakeCone(10 + 20 * std::tan(5 * M_PI / 180), 10, 20).Shape(); }

// Puts the keys of all diagnoses behind one another, in their order and without anything between
// them. Expected texts below are therefore joined keys, and the same key twice stands for two
// diagnoses. No warning gives an empty string.
std::string WarningsOf(Draft& ioDraft) {
  const auto warning = ZorHandle<ZorTopOpInError>::Adopt(ioDraft.GetWarning());
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  if (warning) warning->GetDiagnosisList(diagnoses, 1);
  std::string keys;
  for (const ZorQelDiagnosis* const diagnosis : diagnoses) keys += diagnosis->GetMsgId();
  return keys;
}

// Gives the faces of all bodies to which diagnoses with this key point. Doubles aren't taken out,
// so that tests which count the faces notice one that was named twice.
std::vector<TopoDS_Face> FacesNamedByWarning(Draft& ioDraft, const std::string& iKey) {
  const auto warning = ZorHandle<ZorTopOpInError>::Adopt(ioDraft.GetWarning());
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  if (warning) warning->GetDiagnosisList(diagnoses, 1);
  std::vector<TopoDS_Face> faces;
  for (const ZorQelDiagnosis* const diagnosis : diagnoses) {
    ZorListPtrZorBody bodies, others;
    // The lists are new in each round and stay empty if the key is another one, so the loop below
    // then adds nothing.
    if (iKey == diagnosis->GetMsgId()) diagnosis->GetLocation(bodies, others, 1);
    for (const ZorBody* const body : bodies)
      for (TopExp_Explorer face(ZorGetShapeOfBody(body), TopAbs_FACE); face.More(); face.Next())
        faces.push_back(TopoDS::Face(face.Current()));
  }
  return faces;
}

// A part whose only walls lean by the angle fails, as there is nothing left to do. Beside a boss
// that is upright the same frustum is merely told of, and the change is that of the boss alone.
TEST_F(AutoDraft, WallsThatLeanAlreadyStay) {
  const TopoDS_Shape drafted = Fuse(Plate, MakeFrustum()), both = Fuse(drafted, MakeCylinder({30, 30, 0}, 10, 20));
  for (const auto mode : {Draft::Add, Draft::Remove}) {
    EXPECT_EQ(ErrorOf([&] { Create(drafted, 5, mode)->Run(); }), "TopOpInAutoDraftNoDraftCouldBeCreated_ERR_8103");
    EXPECT_EQ(ErrorOf([&] {
                const auto draft = Create(both, 5, mode);
                draft->SetWarningMode(701);
                EXPECT_NEAR(Measure(*draft, both), mode == Draft::Add ? 1163.539 : -1035.291, 0.01);
                EXPECT_EQ(WarningsOf(*draft),
                          "TopOpInAutoDraftExistingDraft_8110TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101");
              }),
              "");
  }
}

// The oval's wall becomes so narrow at its ends that its borders seem to miss each other there. Old levels don't tell which free
// faces lean.
TEST_F(AutoDraft, DraftedSolidsStay) {
  // An oval with half axes of 20 and 6, as wall of a boss 20 high. Its offset changes fastest at
  // the narrow ends, which is what the second run has to get along with.
  const TopoDS_Wire rim = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Elips(gp::XOY(), 20, 6)));
  const TopoDS_Shape oval = Fuse(Plate, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(rim).Face(), gp_Vec(0, 0, 20)).Shape());
  TopoDS_Compound posts, planes;
  BRep_Builder().MakeCompound(posts);
  BRep_Builder().MakeCompound(planes);
  // Each post gets a square of 50 by 50 at z = 5 as its own parting. They reach from -15 to 35 and
  // from 45 to 95 along x, so that they don't touch.
  for (const double place : {0., 60.}) {
    BRep_Builder().Add(posts, MakeBox({place, 0, 0}, {place + 20, 20, 20}));
    BRep_Builder().Add(planes, BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(place + 10, 10, 5), gp::DZ()), -25, 25, -25, 25));
  }
  constexpr const char* leans = "TopOpInAutoDraftExistingDraft_8110";
  constexpr int newest = ZorQelVersionLevel_AutoDraft_R19SP4;
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    ZorBody* Parting;
    Draft::ZorAutoDraftMode Mode;
    int Level;
    std::string Warnings;
  } cases[] = {{"oval", oval, MakePlane(0), Draft::Remove, newest, leans},
               {"oval, of old", oval, MakePlane(0), Draft::Remove, ZorQelVersionLevel_AutoDraft_R19SP3 - 1, ""},
               {"posts on planes of their own", posts, ZorCreateBodyFromShape(Factory, planes), Draft::Add, newest,
                std::string(leans) + leans}};
  // The parting bodies are made once with the table and serve both rounds, so a run has to leave
  // them as they were.
  for (const auto& one : cases) {
    SCOPED_TRACE(one.Name);
    TopData = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(one.Level)));
    ZorBody* solid = ZorCreateBodyFromShape(Factory, one.Solid);
    // First the solid as it is, then the result of that run. The first has to succeed without a
    // warning. The second has to find that all is done, and says so once for each solid, which
    // makes the key come twice for the posts.
    for (const bool isDrafted : {false, true}) {
      const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &TopData, solid, 5, ZorMathDirection(0, 0, 1), one.Mode));
      draft->SetPartingBody(one.Parting);
      draft->SetWarningMode(701);
      EXPECT_EQ(ErrorOf([&] { draft->Run(); }), isDrafted ? "TopOpInAutoDraftNoDraftToBeDone_ERR_8111" : "");
      EXPECT_EQ(WarningsOf(*draft), isDrafted ? one.Warnings : "");
      // The operator ends with this round while its result goes into the next one: the body
      // belongs to the factory and outlives it.
      solid = draft->GetResult();
    }
  }
}

// Round the y axis, without its ends.
TopoDS_Shape MakeLyingTube() {
  // Radius 5 about a line at x = 20 and z = 10, from y = -10 to 50. That passes right through the
  // cube of TellsWhatItCannotDraft, and half of the surface looks up, half down.
  const gp_Ax3 axes(gp_Pnt(20, -10, 10), gp::DY());
  return BRepBuilderAPI_MakeFace(gp_Cylinder(axes, 5), 0, 2 * M_PI, 0, 60).Face();
}

// One table of refusals. The bodies are shared by all rows, as a refused run must not touch them,
// and every row gets an operator of its own.
TEST_F(AutoDraft, TellsWhatItCannotDraft) {
  const TopoDS_Shape cube = MakeBox({0, 0, 0}, {40, 40, 20}), cone = BRepPrimAPI_MakeCone(20, 0, 20).Shape();
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, cube);
  // Faces are told by the point in their middle: the cube is 20 high, so only its top has that at
  // z = 20.
  ZorFace* top = nullptr;
  for (ZorFace* const face : solid->GetCells<ZorFace>()) {
    const ZorMathPoint middle = face->GetSurface()->EvalPoint(face->GetInsideParam());
    if (middle.Z == 20) top = face;
  }
  // Gives a plane from -5 to 20 both ways, while the cube goes on to 40. It enters the solid and
  // ends within.
  ZorSurLimits limits;
  limits.AddInside({-5, -5});
  limits.AddInside({20, 20});
  ZorBody *const plane = MakePlane(0), *const above = MakePlane(30), *const below = MakePlane(-5),
                 *const small = MakePlane(10, &limits), *const other = ZorCreateBodyFromShape(Factory, cube);
  // The faces at x = 0 and y = 0, two neighbours. As a parting they belong to the very solid that
  // is to be drafted.
  ZorListPtrZorCell sides;
  for (ZorFace* const face : solid->GetCells<ZorFace>()) {
    const ZorMathPoint middle = face->GetSurface()->EvalPoint(face->GetInsideParam());
    if (middle.X == 0 || middle.Y == 0) sides.Append(face);
  }
  // One entry for each face in the pack, both lists counted from 1.
  ZorRawCollint orientations;
  for (int i = 1; i <= sides.Size(); i++) orientations.Append(1);
  ZorBody* const own = ZorPersistentUtilities::CreateBodyFromCellPack(sides, &orientations);
  ZorBody* const ownTop = ZorPersistentUtilities::CreateBodyFromCellPack(ZorListPtrZorCell(top));
  ZorBody* const folded = ZorCreateBodyFromShape(Factory, MakeLyingTube());
  ZorBody* const ball = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(gp_Sphere(gp_Ax3(), 30)).Shape());
  // A second factory that lives as long as the table, so that the foreign plane is still there
  // when its row is run. It is large enough otherwise: only where it comes from is wrong with it.
  const TestFactory elsewhere = MakeFactory();
  ZorBody* const foreign = ZorCreateBodyFromShape(elsewhere.get(), BRepBuilderAPI_MakeFace(gp_Pln(), -50, 50, -50, 50).Shape());
  // An empty Solid means the cube, and the bodies are then the same object, which the rows about
  // faces of its own need. IsOld comes last with a default, so that only the rows for the old
  // level name it.
  const struct {
    const char* Name;
    TopoDS_Shape Solid;  // the cube without one
    double Angle;
    ZorBody* Parting;
    ZorFace* Kept;
    const char* Error;
    bool IsOld = false;
  } cases[] = {
      {"no angle", {}, 0, plane, nullptr, "TopOpInAutoDraftAngleNotSupported_ERR_8107"},
      {"less than upright walls may miss", {}, 0.009, plane, nullptr, "TopOpInAutoDraftAngleNotSupported_ERR_8107"},
      {"too steep", {}, 15.1, plane, nullptr, "TopOpInAutoDraftAngleNotSupported_ERR_8107"},
      {"not a number", {}, std::nan(""), plane, nullptr, "TopOpInAutoDraftAngleNotSupported_ERR_8107"},
      {"a solid for parting", {}, 5, other, nullptr, "TopOpInAutoDraftPartingCannotBeUsed_ERR_8105"},
      {"a parting of another factory", {}, 5, foreign, nullptr, "TopOpInAutoDraftPartingCannotBeUsed_ERR_8105"},
      {"a parting above", {}, 5, above, nullptr, "TopOpInAutoDraftTrimError_ERR_8109"},
      {"a parting below", {}, 5, below, nullptr, "TopOpInAutoDraftTrimError_ERR_8109"},
      {"a parting that ends in the solid", {}, 5, small, nullptr, "TopOpInAutoDraftTrimError_ERR_8109"},
      {"a parting that looks both ways", {}, 5, folded, nullptr, "TopOpInAutoDraftPartingCannotBeOriented_ERR_8106"},
      {"a ball for parting", {}, 5, ball, nullptr, "TopOpInAutoDraftPartingCannotBeOriented_ERR_8106"},
      {"its own faces for parting", {}, 5, own, nullptr, "TopOpInAutoDraftPartingFacesBelongToInputBody_ERR_8115"},
      {"a top to keep", {}, 5, plane, top, "TopOpInAutoDraftKeepFaceNotSupported_ERR_8108"},
      {"a face of another solid",
       {},
       5,
       plane,
       CellOf<ZorFace>(other),
       "TopOpInAutoDraftFunctionalFacesDoNotBelongToInputBody_ERR_8113"},
      {"a cone", cone, 5, plane, nullptr, "TopOpInAutoDraftNoDraftToBeDone_ERR_8111"},
      {"a skin", MakeLyingTube(), 5, plane, nullptr, "TopOpIntNotImplemented"},
      {"an unbounded parting, of old", {}, 5, plane, nullptr, "TopOpInAutoDraftPartingCannotBeUsed_ERR_8105", true},
      {"its own faces for parting, of old", {}, 5, own, nullptr, "TopOpInAutoDraftPartingFacesBelongToInputBody_ERR_8112", true},
      {"its own top for parting, of old", {}, 5, ownTop, nullptr, "TopOpInAutoDraftPartingFacesBelongToInputBody_ERR_8112", true},
  };
  // Just below the level from which partings are prepared differently. There the same mistakes
  // have other keys: 8112 instead of 8115 for the solid's own faces, and an unbounded plane isn't
  // taken at all.
  ZorTopData old(ZorHandle<ZorSoftwareConfiguration>::Adopt(
      new ZorSoftwareConfiguration(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade - 1)));
  for (const auto& one : cases) {
    const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(
        Factory, one.IsOld ? &old : &TopData, one.Solid.IsNull() ? solid : ZorCreateBodyFromShape(Factory, one.Solid), one.Angle,
        ZorMathDirection(0, 0, 1), Draft::Add));
    if (one.Parting) draft->SetPartingBody(one.Parting);
    if (one.Kept) draft->AddKeepFace(one.Kept);
    EXPECT_EQ(ErrorOf([&] { draft->Run(); }), one.Error) << one.Name;
    // As all rows name an error, this asks for no result in any of them.
    EXPECT_EQ(draft->GetResult() != nullptr, *one.Error == 0) << one.Name;
  }
}

// The engine cuts their rims as splines with more than a hundred poles, over a floor that slants.
TEST_F(AutoDraft, OvalPocketsLeanAllRound) {
  // The oval is drawn at the bottom of the block and pulled up beyond its top. The other prism,
  // over a slanting line, takes away what is below the floor of the pocket.
  const TopoDS_Wire oval = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Elips(gp_Ax2({0, 0, -60}, gp::DZ()), 20, 6)));
  // The line falls from -10 at x = -30 to -30 at x = 30. At the ends of the oval, x = -20 and 20,
  // the pocket is therefore 13.3 and 26.7 deep.
  BRepBuilderAPI_MakePolygon side(gp_Pnt(-30, -30, -10), gp_Pnt(30, -30, -30), gp_Pnt(30, -30, 50), gp_Pnt(-30, -30, 50), true);
  const TopoDS_Shape upright = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(oval).Face(), gp_Vec(0, 0, 120)),
                     above = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(side.Wire()).Face(), gp_Vec(0, 60, 0));
  const TopoDS_Shape part = Cut(MakeBox({-30, -30, -60}, {30, 30, 0}), BRepAlgoAPI_Common(upright, above).Shape());
  const auto draft = Create(part, 3, Draft::Add);
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  // Counts faces whose normal is level to within 0.01. A wall that leans by 3 degrees has sin 3 =
  // 0.052 and isn't counted, so a piece of the pocket's wall that was left upright would show up
  // here.
  int uprightFaces = 0;
  for (const ZorFace* const face : draft->GetResult()->GetCells<ZorFace>()) {
    ZorMathDirection normal;
    uprightFaces += face->GetNormal(face->GetInsideParam(), normal) && std::abs(normal.Z) < 0.01;
  }
  EXPECT_EQ(uprightFaces, 4);  // of the block
}

// The others lean as far as its plane. What is inside of the solid stays too.
TEST_F(AutoDraft, KeptWallsAndVoidsStay) {
  // The void is in both volumes that Measure compares and cancels out. Had it been drafted, the
  // change would be off.
  const TopoDS_Shape box = MakeBox({-20, -20, 0}, {20, 20, 20}), hollow = Cut(box, MakeBox({-5, -5, 5}, {5, 5, 10}));
  const double lean = std::tan(5 * M_PI / 180);
  for (const auto mode : {Draft::Add, Draft::Remove}) {
    // Made here rather than by Create, because AddKeepFace wants a face of the very body that the
    // operator works on.
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, hollow);
    const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &TopData, solid, 5, ZorMathDirection(0, 0, 1), mode));
    draft->SetPartingBody(MakePlane(0));
    draft->SetWarningMode(701);
    for (ZorFace* const face : solid->GetCells<ZorFace>())
      if (face->GetSurface()->EvalPoint(face->GetInsideParam()).X == 20) draft->AddKeepFace(face);
    // By a slope s the section of 40 x 40 grows by 120 s + 2 s * s, or shrinks.
    const double sign = mode, change = sign * 120 * lean * 200 + 2 * lean * lean * 8000 / 3;
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, hollow), change, 0.01); }), "") << sign;
    EXPECT_EQ(WarningsOf(*draft), "TopOpInAutoDraftInternalSkinsInInputBody_8114");
  }
}

// They lean no more than others, but the oldest levels don't tell of them.
TEST_F(AutoDraft, OldestLevelsTellOfNoVoids) {
  // The block is the one of the test above, without a kept wall. All four sides lean, so the
  // formula has 160 and 4 again.
  const TopoDS_Shape hollow = Cut(MakeBox({-20, -20, 0}, {20, 20, 20}), MakeBox({-5, -5, 5}, {5, 5, 10}));
  const double lean = std::tan(5 * M_PI / 180);
  // The oldest of the two levels refuses a parting without limits, as TellsWhatItCannotDraft
  // shows. A square of 120 is wide enough for a block of 40 and its drafts.
  ZorSurLimits limits;
  limits.AddInside({-60, -60});
  limits.AddInside({60, 60});
  for (const int level : {ZorQelVersionLevel_AutoDraft_PreProcessUpgrade - 1, ZorQelVersionLevel_AutoDraft_R19SP1 - 1}) {
    TopData = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level)));
    const auto draft = Create(hollow, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(0, &limits));
    draft->SetWarningMode(701);
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, hollow), 160 * lean * 200 + 4 * lean * lean * 8000 / 3, 0.01); }), "");
    EXPECT_EQ(WarningsOf(*draft),
              level < ZorQelVersionLevel_AutoDraft_PreProcessUpgrade ? "" : "TopOpInAutoDraftInternalSkinsInInputBody_8114");
  }
}

// One that leaves the mould is refused where there is but one solid.
TEST_F(AutoDraft, AnyFaceOfSeveralSolidsMayBeKept) {
  // Two plates with a boss each, 200 apart, so that they can't touch even when drafted.
  TopoDS_Compound solids;
  BRep_Builder().MakeCompound(solids);
  for (const double place : {0., 200.}) {
    gp_Trsf aside;
    aside.SetTranslation(gp_Vec(place, 0, 0));
    BRep_Builder().Add(solids, Fuse(Plate, MakeBox({-20, -20, 0}, {20, 20, 20})).Moved(aside));
  }
  ZorBody* const body = ZorCreateBodyFromShape(Factory, solids);
  const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &TopData, body, 5, ZorMathDirection(0, 0, 1), Draft::Add));
  // Picks the tops of both bosses. A top looks along the pulling direction and has no draft, hence
  // the volume is that of both bosses as if nothing were kept.
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (face->GetSurface()->EvalPoint(face->GetInsideParam()).Z == 20) draft->AddKeepFace(face);
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, solids), 2 * 2881.283, 0.01); }), "");
}

// Faces that lean, that lie beyond the parting or that have been cut there aren't told of.
TEST_F(AutoDraft, NamesOnlyWhatIsNotDrafted) {
  // The parting at -5 cuts the plate itself, so the upper halves of its walls lean as well as
  // those of the box. The ball is cut at its widest circle.
  const TopoDS_Shape part = Fuse(Plate, MakeBox({-20, -20, 0}, {20, 20, 20})), ball = MakeSphere({0, 0, 0}, 20);
  const struct {
    TopoDS_Shape Solid;
    double Parting;
  } cases[] = {{part, -5}, {ball, 0}};
  for (const auto& one : cases)
    for (const auto mode : {Draft::Add, Draft::Remove}) {
      const auto draft = Create(one.Solid, 5, mode);
      draft->SetPartingBody(MakePlane(one.Parting));
      draft->SetWarningMode(701);
      EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "");
      EXPECT_EQ(WarningsOf(*draft), "");
    }
}

// The bottom of what hangs over another solid grows, so that neither knows it. The plate's walls and bottom stay.
TEST_F(AutoDraft, NamesFacesOfSeveralSolidsOnce) {
  // The small box floats 40 above the plate and can't fall to it: its draft hangs from its top at
  // 50 and ends at its own bottom at 40.
  TopoDS_Compound solids;
  BRep_Builder().MakeCompound(solids);
  BRep_Builder().Add(solids, Plate);
  BRep_Builder().Add(solids, MakeBox({-5, -5, 40}, {5, 5, 50}));
  const auto draft = Create(solids, 5, Draft::Add);
  draft->SetWarningMode(701);
  // For a cube of 10 that is 4 * 10 * lean * 50 + 4 * lean^2 * 1000 / 3 = 174.98 + 10.21.
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, solids), 185.183, 0.01); }), "");
  // Four walls and the bottom of the plate, and the bottom of the box. A face listed for each
  // solid in turn would raise the number, as FacesNamedByWarning keeps doubles.
  EXPECT_EQ(FacesNamedByWarning(*draft, "TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101").size(), 6);
}

// The wall of a hole that runs aslant through the parting has two halves.
TEST_F(AutoDraft, NamesFacesAcrossThePartingOnce) {
  // The axis goes through the origin at 45 degrees, so the parting at 0 cuts the hole in the
  // middle of the block.
  const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-30, 0, -30), gp_Dir(1, 0, 1)), 3, 90);
  for (const auto mode : {Draft::Add, Draft::Remove}) {
    const auto draft = Create(Cut(MakeBox({-20, -20, -10}, {20, 20, 10}), hole), 5, mode);
    draft->SetPartingBody(MakePlane(0));
    draft->SetWarningMode(701);
    EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "");
    EXPECT_EQ(FacesNamedByWarning(*draft, "TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101").size(), 2);
  }
}

// Faces that look down in part above the parting are told, though the draft leaves them as they were: the wall of a hole that
// runs aslant, and one of which a corner alone lies above.
TEST_F(AutoDraft, NamesUndercutsAcrossTheParting) {
  // Area is that of the face that has to be among those named. The faces of random solids have no
  // other mark to know them by.
  const struct {
    unsigned Seed;
    double Tilt, Angle, Area;
  } cases[] = {{45011, ZorPI / 2, 1, 51.4032}, {97013, 0, 5, 6.0712}};
  for (const auto& one : cases) {
    gp_Trsf upright;
    // A quarter turn about x for the first solid, none for the second. The box for the parting is
    // measured after it, so that half the height is meant along the pull.
    upright.SetRotation(gp::OX(), one.Tilt);
    const TopoDS_Shape solid =
        BRepBuilderAPI_Transform(TopExp_Explorer(MakeRandomSolid(one.Seed), TopAbs_SOLID).Current(), upright);
    Bnd_Box box;
    BRepBndLib::Add(solid, box, false);
    const auto draft = Create(solid, one.Angle, Draft::Remove);
    // The box is taken without triangulation, and the parting goes through the middle between its
    // lowest and highest point.
    draft->SetPartingBody(MakePlane((box.CornerMin().Z() + box.CornerMax().Z()) / 2));
    draft->SetWarningMode(701);
    EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "");
    const std::vector<TopoDS_Face> named = FacesNamedByWarning(*draft, "TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101");
    EXPECT_TRUE(std::ranges::any_of(named, [&](const TopoDS_Face& face) { return std::abs(AreaOf(face) - one.Area) < 1e-3; }))
        << one.Seed;
  }
}

// All faces are the solid's, or come from its own or the parting's.
bool HaveOrigins(const ZorBody* iResult, const ZorQelJournalList* iJournal, const ZorBody* iSolid, const ZorBody* iParting) {
  // The journal gives plain geometry objects, which are cast to cells without a look at their
  // type: its entries have to be about cells.
  const auto isKnown = [&](const ZorGeometry* object) {
    const auto* const cell = static_cast<const ZorCell*>(object);
    return iSolid->Contains(cell) || (iParting && iParting->Contains(cell));
  };
  // A face that is unchanged passes at once. Any other needs an entry whose first objects, as the
  // journal traces them back, include a cell of the solid or the parting. A new face without an
  // entry has no firsts and fails.
  return std::ranges::all_of(iResult->GetCells<ZorFace>(), [&](ZorFace* face) {
    ZorQelJournal::Objects firsts;
    iJournal->FindFirsts(face, firsts);
    return iSolid->Contains(face) || std::ranges::any_of(firsts, isKnown);
  });
}

// Compares faces by identity, not by shape: a face that was replaced by an equal one counts as
// lost.
TEST_F(AutoDraft, LeavesTheRestAlone) {
  const TopoDS_Shape cylinder = MakeCylinder({0, 0, 0}, 10, 20);
  for (const auto mode : {Draft::Add, Draft::Remove})
    for (const bool isOnPlate : {true, false}) {
      ZorBody* const solid = ZorCreateBodyFromShape(Factory, isOnPlate ? Fuse(Plate, cylinder) : cylinder);
      ZorBody* const parting = isOnPlate ? nullptr : MakePlane(0);
      const auto journal = MakeJournal();
      // A second TopData with the fixture's configuration and a journal of its own, so that only
      // what this run does is recorded in it.
      ZorTopData topData(TopData.GetSoftwareConfiguration(), journal);
      const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &topData, solid, 5, ZorMathDirection(0, 0, 1), mode));
      if (parting) draft->SetPartingBody(parting);
      ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
      EXPECT_TRUE(HaveOrigins(draft->GetResult(), journal, solid, parting));
      int kept = 0;
      for (const ZorFace* const face : solid->GetCells<ZorFace>()) kept += draft->GetResult()->Contains(face) != 0;
      // The boss on the plate makes 8 faces. Its wall is new in both modes, and so is the plate's
      // top when adding or the boss's top when removing, which leaves 6. Alone it has 3, of which
      // one end stays: the top when adding, the bottom when removing.
      EXPECT_EQ(kept, isOnPlate ? 6 : 1) << static_cast<int>(mode);
    }
}

// Plates on edge, with all that stands on them. Holes and pockets that open sideways stay as they are, and are told.
TEST_F(AutoDraft, MachinedPartsLeaveTheMould) {
  // Turned by a quarter about y after it was built, so that what was the plate's thickness now
  // lies along x and the parting at 0 runs through the part as it stands.
  gp_Trsf upright;
  upright.SetRotation(gp::OY(), -M_PI / 2);
  for (const unsigned seed : {20001, 20002}) {
    const TopoDS_Shape part = BRepBuilderAPI_Transform(MakeMachinedPart(seed), upright).Shape();
    ZorBody *const solid = ZorCreateBodyFromShape(Factory, part), *const parting = MakePlane(0);
    const auto journal = MakeJournal();
    ZorTopData topData(TopData.GetSoftwareConfiguration(), journal);
    const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &topData, solid, 5, ZorMathDirection(0, 0, 1), Draft::Add));
    draft->SetPartingBody(parting);
    draft->SetWarningMode(701);
    EXPECT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 0) << seed; }), "") << seed;
    if (!draft->GetResult()) continue;
    const std::vector<TopoDS_Face> named = FacesNamedByWarning(*draft, "TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101");
    // A face that doesn't come above the parting by its bounding box has to be in the result as
    // the same object. Those within 1e-3 of the parting are let off.
    for (const ZorFace* const face : solid->GetCells<ZorFace>())
      EXPECT_TRUE(face->GetBoundingBox().GetHigh().Z > -1e-3 || draft->GetResult()->Contains(face)) << seed;
    EXPECT_TRUE(HaveOrigins(draft->GetResult(), journal, solid, parting)) << seed;
    // Each face of the result that is above the parting leans by the angle, or lies on one of the
    // faces that were told. The test is made at a single point inside; a face for which none is
    // found is passed over.
    for (TopExp_Explorer face(ZorGetShapeOfBody(draft->GetResult()), TopAbs_FACE); face.More(); face.Next()) {
      const auto inside = FindPointInside(TopoDS::Face(face.Current()));
      if (!inside || inside->Point.Z() < 1e-3 || inside->Outwards.Z() > std::sin(5 * M_PI / 180) - 1e-4) continue;
      // A result's face may be a piece of the face that was named, so the two are compared by
      // distance: the point has to be within 1e-3 of it.
      EXPECT_TRUE(std::ranges::any_of(
          named,
          [&](const TopoDS_Face& one) {
            return BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(inside->Point).Vertex(), one).Value() < 1e-3;
          }))
          << seed << " " << inside->Outwards.Z();
    }
  }
}

// A disc on edge: its flat sides lean from its border down, or from the parting up. The border leans enough but for a narrow
// strip on each side.
TEST_F(AutoDraft, DiscsLeaveTheMouldOnEdge) {
  // The axis lies in the parting, so the upper half of the disc is a half circle of radius 30, 10
  // wide.
  const double radius = 30, width = 10, angle = 5 * M_PI / 180;
  const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX()), radius, width);
  // Over a place y of the rim a flat side is sqrt(r^2 - y^2) high and gains half its square times
  // tan 5. Over the whole rim and for both sides that is 4 * r^3 / 3 * tan 5 = 3149.6. A chord
  // that leaves the circle at the parting by 5 degrees meets it again at 10, and the two segments
  // beyond such chords have r^2 * (2a - sin 2a), which gives 7.96 for the width of 10.
  const double sides = 4 * std::pow(radius, 3) / 3 * std::tan(angle),
               strips = radius * radius * (2 * angle - std::sin(2 * angle)) * width;
  for (const auto mode : {Draft::Add, Draft::Remove}) {
    const auto draft = Create(disc, 5, mode);
    draft->SetPartingBody(MakePlane(0));
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, disc), +mode * (sides + strips), 1); }), "");
    if (!draft->GetResult()) continue;
    // Looks at what lies above the parting: there each face, the round border included, has to
    // look up by at least the angle.
    for (TopExp_Explorer face(ZorGetShapeOfBody(draft->GetResult()), TopAbs_FACE); face.More(); face.Next()) {
      const auto inside = FindPointInside(TopoDS::Face(face.Current()));
      if (!inside || inside->Point.Z() < 1e-3) continue;
      EXPECT_GT(inside->Outwards.Z(), std::sin(angle) - 1e-4);
    }
  }
}

// Under a slanting edge a wall leans about that, and under a round one as a strip; boxes elsewhere change nothing. A gusset's
// sides stand by a^2 + b^2 = cos^2 for the normal (a, b, sin), with a = slope * sin: its width at a place is the height there
// times sin / b. Corners are wedges that end where the planes meet, found here slice by slice.
TEST_F(AutoDraft, WallsLeanAlikeWhateverStandsBeside) {
  // sine is the normal's part along the pull and along its part across the gusset, from 1 = sine^2
  // + (slope * sine)^2 + along^2. With 5 degrees it is 0.99524, so each side moves out by 0.08757
  // for a unit of height, slightly more than the tangent 0.08749 of a wall under a level edge.
  const double sine = std::sin(5 * M_PI / 180), slope = 0.5, along = std::sqrt(1 - sine * sine * (1 + slope * slope)),
               lean = std::tan(5 * M_PI / 180);
  constexpr int slices = 2000;
  double gusset = 0;  // 40 x 20, from 30 down to 10
  // Slices are taken at the middle of their height. low is the tall end, which hangs from 30 and
  // moves out below it. high is the low end: under 10 it is a wall that moves out too, and above
  // that the slanting top itself cuts the slice off.
  for (int slice = 0; slice < slices; slice++) {
    const double height = 30 * (slice + 0.5) / slices, low = -lean * (30 - height),
                 high = height < 10 ? 40 + lean * (10 - height) : (30 - height) / slope;
    const auto widthAt = [&](double place) { return 20 + 2 * (30 - slope * place - height) * sine / along; };
    // The width changes evenly from one end to the other, so the mean of both ends times the
    // length is the exact area of a slice.
    gusset += (widthAt(low) + widthAt(high)) / 2 * (high - low) * 30 / slices;
  }
  // Takes off the gusset as it was: 40 long, 20 wide and 20 high on the average.
  gusset -= 20 * 40 * 20;
  BRepBuilderAPI_MakePolygon outline(gp_Pnt(-45, -40, 0), gp_Pnt(-5, -40, 0), gp_Pnt(-5, -40, 10), gp_Pnt(-45, -40, 30), true);
  const TopoDS_Shape ramp = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 20, 0));
  const double box = 4 * 10 * lean * 50 + 4 * lean * lean * 1000 / 3;  // 10 x 10 x 10
  TopoDS_Shape part = Fuse(Plate, ramp);
  // Measures first and adds a box afterwards, so the rounds see 0, 1, 2 and 3 boxes. The one that
  // is added last isn't measured any more. Each must bring its own 185.18 and leave what the
  // gusset gains as it was.
  for (int boxes = 0; boxes < 4; boxes++) {
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*Create(part, 5, Draft::Add), part), gusset + boxes * box, 0.01) << boxes; }),
              "");
    part = Fuse(part, MakeBox({-45. + 20 * boxes, 20, 0}, {-35. + 20 * boxes, 30, 10}));
  }

  // An arm below the parting joins the disc to a post, of which 10 by 10 by 10 stands above it. So
  // the second solid has to gain what the disc does and one box more.
  const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX()), 30, 10),
                     joined = Fuse(Fuse(disc, MakeBox({5, -5, -20}, {80, 5, -12})), MakeBox({70, -5, -20}, {80, 5, 10}));
  for (const TopoDS_Shape& solid : {disc, joined}) {
    // IsSame compares the underlying shape, which copies share, and so finds the disc although the
    // list holds copies.
    const auto draft = Create(solid, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(0));
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, solid), 3157.64 + (solid.IsSame(disc) ? 0 : box), 0.5); }), "");
  }
}

// Drafts that hang from lines are made on the outer skin alone.
TEST_F(AutoDraft, VoidsStayWhereDraftsHangFromCurvedRims) {
  // The same disc as above, whose flat sides hang from a curved rim. The expected change is that
  // of the full disc.
  const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX()), 30, 10);
  // Voids from -8 to -3 and from 3 to 8: one is wholly below the parting and the other wholly
  // above it, and neither reaches a wall.
  for (const double height : {-8., 3.}) {  // on both sides of the parting
    const TopoDS_Shape hollow = Cut(disc, MakeBox({3, -5, height}, {7, 5, height + 5}));
    const auto draft = Create(hollow, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(0));
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, hollow), 3157.64, 0.5); }), "") << height;
  }
}

// Of two lying cylinders that cross, within a pyramid.
TopoDS_Shape MakeRoundedCorner() {
  // Cylinders of radius 20 along x and 25 along y, both with their axes at z = 0. The wedge leaves
  // only the surroundings of one corner, so that a single place at which two strips meet is looked
  // at.
  const TopoDS_Shape crossing = BRepAlgoAPI_Common(BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-60, 0, 0), gp::DX()), 20, 120),
                                                   BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, -60, 0), gp::DY()), 25, 120));
  return BRepAlgoAPI_Common(crossing,
                            BRepPrimAPI_MakeWedge(gp_Ax2(gp_Pnt(17, 24, 0), -gp::DY(), gp::DX()), 12, 8, 12, 3, 3, 9, 9));
}
// Between each cylinder and the plane that touches it, over the mean length that the pyramid leaves.
double WidenRoundedCorner(double iAngle, double iLength) {
  // Between a circle and its tangent at the angle a, down to the parting, there is a triangle less
  // a sector: r^2 * (tan a - a) / 2. With 5 degrees and a mean length of 7.7 both cylinders
  // together give 0.88, and with 12 degrees and 7.2 about 11.5.
  return (std::tan(iAngle) - iAngle) / 2 * (20 * 20 + 25 * 25) * iLength;
}

// The strips end at different heights on the common edge, which is too steep for one of its own.
TEST_F(AutoDraft, StripsMeetAtSteps) {
  // The strip on the smaller cylinder ends at 20 * sin 5 = 1.74 and that on the larger one at 25 *
  // sin 5 = 2.18. Between these heights only one of the two walls is new.
  const TopoDS_Shape corner = MakeRoundedCorner();
  const auto draft = Create(corner, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, corner), WidenRoundedCorner(5 * M_PI / 180, 7.7), 0.02); }), "");
}

// Higher up the edge could carry one, but not from end to end.
TEST_F(AutoDraft, StripsMeetAtHighSteps) {
  // At 12 degrees the strips end at 4.16 and 5.20. The mean length is only roughly known there,
  // hence the wider tolerance.
  const TopoDS_Shape corner = MakeRoundedCorner();
  const auto draft = Create(corner, 12, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, corner), WidenRoundedCorner(12 * M_PI / 180, 7.2), 0.2); }), "");
}

// At all four corners alike. Each slice is a rectangle between the cylinders, or the planes that touch them.
TEST_F(AutoDraft, StripsMeetAtWideSteps) {
  // The second axis lies 2 higher than the first, which is on the parting. That puts the ends of
  // the strips further apart: 1.74 against 2 + 2.18.
  constexpr double radii[] = {20, 25}, height = 2;  // of the second axis
  const TopoDS_Shape crossing =
      BRepAlgoAPI_Common(BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-30, 0, 0), gp::DX()), radii[0], 60),
                         BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, -30, height), gp::DY()), radii[1], 60));
  const auto draft = Create(crossing, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  // Above 4.18 both cylinders lean by the angle of themselves, so the slices need go no higher.
  const double angle = 5 * M_PI / 180, top = height + radii[1] * std::sin(angle);
  constexpr int slices = 1000;
  double change = 0;
  // Starts from 4, as width is half of a side and the section is 2 * width times 2 * width. The
  // same slice is taken once with the circles and once with the tangent planes.
  for (int slice = 0; slice < slices; ++slice) {
    double before = 4, after = 4;
    for (const int which : {0, 1}) {
      const double radius = radii[which], level = (slice + 0.5) / slices * top - which * height;
      const double width = std::sqrt(radius * radius - level * level);
      before *= width;
      // A plane that touches the circle at the angle a is x * cos a + z * sin a = r, solved here
      // for x. From the height of the point of contact upwards the circle itself stays. The level
      // is counted from each cylinder's own axis, so it is negative for the second one at first.
      after *= level < radius * std::sin(angle) ? (radius - level * std::sin(angle)) / std::cos(angle) : width;
    }
    change += (after - before) * top / slices;
  }
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, crossing), change, 0.01); }), "");
}

// Of a long box from 0 up, its upper long edges rounded by two radii.
TopoDS_Shape MakeRoundedBar(const gp_Dir& iAlong, double iHalfWidth, double iLeft, double iRight) {
  // The box is 80 long in the given direction, which has to be x or y, and 2 * iHalfWidth across.
  constexpr double half = 40, height = 14;
  const bool isAlongX = iAlong.X() > 0.5;
  const gp_Pnt corner(isAlongX ? half : iHalfWidth, isAlongX ? iHalfWidth : half, 0);
  const TopoDS_Shape bar = MakeBox({-corner.X(), -corner.Y(), 0}, {corner.X(), corner.Y(), height});
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(bar, TopAbs_EDGE, edges);
  BRepFilletAPI_MakeFillet rounds(bar);
  for (int i = 1; i <= edges.Extent(); i++) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(edges(i)));
    const gp_Pnt middle = edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2);
    // The upper edges at the ends have their middle at 0 across and are left out by the limit of
    // 1. Of the two long ones that on the negative side gets iLeft, the other iRight.
    const double across = isAlongX ? middle.Y() : middle.X();
    if (middle.Z() == height && std::abs(across) > 1) rounds.Add(across < 0 ? iLeft : iRight, TopoDS::Edge(edges(i)));
  }
  return rounds.Shape();
}

// The walls touch the rounds over them where these lean by the angle: nothing of them leans less.
TEST_F(AutoDraft, RoundsOverWallsLeanEnough) {
  // What two bars at right angles have in common: a block of 30 by 22 with four different radii
  // along its upper edges. The rounds thus end at different heights, and the walls begin there.
  const TopoDS_Shape block = BRepAlgoAPI_Common(MakeRoundedBar(gp::DY(), 15, 3, 2), MakeRoundedBar(gp::DX(), 11, 6, 4)).Shape();
  const auto draft = Create(block, 7.5, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  draft->SetWarningMode(701);
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, block), 767.39, 0.01); }), "");
  EXPECT_EQ(WarningsOf(*draft), "");
}

// The parting is touched along a line alone, which may be an edge or lie within a face. Both ends lean about their highest point.
TEST_F(AutoDraft, ShaftsLieOnTheParting) {
  // The turn moves the seam of the cylinder round its axis, from its side at 0 to its top at 90
  // degrees, while the solid stays the same. The radius is 5 and the axis 5 above the parting, so
  // the solid just touches it.
  for (const double turn : {0.0, 30.0, 90.0}) {
    SCOPED_TRACE(turn);
    const gp_Dir across(std::cos(turn * M_PI / 180), 0, std::sin(turn * M_PI / 180));
    const TopoDS_Shape shaft = BRepPrimAPI_MakeCylinder(gp_Ax2({0, 0, 5}, gp::DY(), across), 5, 20);
    const TopoDS_Shape keyed = BRepAlgoAPI_Cut(shaft, MakeBox({-1, 5, 8}, {1, 15, 11}));
    // Each end is a disc of area 25 * pi that leans about its highest point, from which its matter
    // is 5 away on the average. That makes 2 * tan 5 * 5 * 25 * pi = 68.7 for both.
    const double ends = 2 * std::tan(5 * M_PI / 180) * 5 * M_PI * 25;
    for (const auto& [solid, change] : {std::pair(shaft, ends), std::pair(keyed, ends + 3.779)}) {
      const auto draft = Create(solid, 5, Draft::Add);
      draft->SetPartingBody(MakePlane(0));
      EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, solid), change, 1e-3); }), "");
    }
  }
}

// Under a solid that leans over, matter reaches down to the parting, and that is told. Its own sides stay where they lean enough.
TEST_F(AutoDraft, LeaningSolidsLeaveTheMould) {
  // The axis leans by about 30 degrees and the cylinder is centred on the origin, so half of it is
  // above the parting and one side of that looks down.
  const gp_Dir axis(0.3, 0.4, 0.85);
  const TopoDS_Shape solid = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(gp_Vec(axis).XYZ() * -10), axis), 5, 20);
  const auto draft = Create(solid, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  draft->SetWarningMode(701);
  ASSERT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, solid), 0); }), "");
  EXPECT_EQ(WarningsOf(*draft), "TopOpInAutoDraftSpaceFilled_8116");
  const std::vector<TopoDS_Face> covered = FacesNamedByWarning(*draft, "TopOpInAutoDraftSpaceFilled_8116");
  // Among the faces that are told of there has to be one that clearly looks down, as it is under
  // such faces that space is filled.
  EXPECT_TRUE(std::ranges::any_of(covered, [](const TopoDS_Face& iFace) { return FindPointInside(iFace)->Outwards.Z() < -0.1; }));
  for (TopExp_Explorer face(ZorGetShapeOfBody(draft->GetResult()), TopAbs_FACE); face.More(); face.Next()) {
    const auto inside = FindPointInside(TopoDS::Face(face.Current()));
    if (!inside || inside->Point.Z() < 1e-3) continue;
    EXPECT_GT(inside->Outwards.Z(), std::sin(5 * M_PI / 180) - 1e-4);
  }
}

// All sides lean from the rim that stays, also one that leans over a little, as in drawings that aren't exact.
TEST_F(AutoDraft, WallsMayLeanOverALittle) {
  // One wall leans over by 0.02 or by 0.8 at the top, the latter being about 2.3 degrees the wrong
  // way. The three others are upright.
  constexpr double width = 40, length = 30, height = 20;
  const double lean = std::tan(5 * M_PI / 180);
  for (const double over : {0.001, 0.04}) {
    SCOPED_TRACE(over);
    const double top = width + over * height;
    BRepBuilderAPI_MakePolygon section({0, 0, 0}, {width, 0, 0}, {top, 0, height}, {0, 0, height}, true);
    const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(0, length, 0));
    for (const auto mode : {Draft::Add, Draft::Remove}) {
      // Adding keeps the rim at the top, which is wider by the overhang, and removing keeps that
      // at the parting. All four walls are then measured from a rectangle of kept by length.
      const double kept = mode == Draft::Add ? top : width;
      const auto draft = Create(block, 5, mode);
      draft->SetPartingBody(MakePlane(0));
      draft->SetWarningMode(701);
      // The drafted solid as a whole: the upright prism over the kept rim, the four walls and the
      // corners. For 0.04 and adding that is 27039.3, against 24240 before.
      const double drafted =
          +mode * lean * (kept + length) * height * height + kept * length * height + 4 * lean * lean * std::pow(height, 3) / 3;
      EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, block), drafted - VolumeOf(block), 1e-3); }), "");
      EXPECT_EQ(WarningsOf(*draft), "");
    }
  }
}

// A round boss that is flush with a wall touches it in one point. Both lean from the parting, so that they still do.
TEST_F(AutoDraft, FlushBossesLeanWithTheirWalls) {
  // The cylinder's axis is at y = 7 and its radius is 7, so it touches the plane of the wall y =
  // 0. It stands on the box, 8 above the parting.
  const TopoDS_Shape part = Fuse(MakeBox({0, 0, 0}, {40, 30, 8}), MakeCylinder({20, 7, 8}, 7, 12));
  // Matter is taken from the parting at 0 upwards. At the boss's foot the wall has gone back by 8
  // * slope = 0.70 already, so the boss has to start with 6.30 and not with 7, and ends with 5.25
  // at a height of 20. Had it leaned from its own foot it would stand out over the wall.
  const double slope = std::tan(5 * M_PI / 180), foot = 7 - 8 * slope, top = 7 - 20 * slope;
  const double plate = 9600 - 140 * 32 * slope + 4 * 512 / 3.0 * slope * slope,
               boss = 4 * M_PI * (foot * foot + foot * top + top * top);
  const auto draft = Create(part, 5, Draft::Remove);
  draft->SetPartingBody(MakePlane(0));
  draft->SetWarningMode(701);
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), plate + boss - VolumeOf(part), 1e-3); }), "");
  EXPECT_EQ(WarningsOf(*draft), "");
}

// Heights are often rounded, as those in files: the corner of the tunnel lies in the parting all the same.
TEST_F(AutoDraft, PartingsGoThroughCornersThatTheyPassByAHair) {
  BRepBuilderAPI_MakePolygon section;
  // The section of the tunnel is a triangle whose upper corner is at z = 10, the nominal height of
  // the parting.
  for (const gp_Pnt& corner : {gp_Pnt(-1, 5, 10), gp_Pnt(-1, 5, 8), gp_Pnt(-1, 6, 9)}) section.Add(corner);
  section.Close();
  const TopoDS_Shape tunnel = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(42, 0, 0));
  const TopoDS_Shape part = Cut(MakeBox({0, 0, 0}, {40, 30, 20}), tunnel);
  // Once exactly through the corner and once past it by 1.5e-7 on either side. All three have to
  // run.
  for (const double off : {0., 1.5e-7, -1.5e-7}) {
    const auto draft = Create(part, 3, Draft::Add);
    draft->SetPartingBody(MakePlane(10 + off));
    EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "") << off;
    const TopoDS_Shape result = ZorGetShapeOfBody(draft->GetResult());
    EXPECT_TRUE(IsValid(result));
    // A vertex has to be at 10 to within 1e-9 or clearly elsewhere. One that is off by up to 1e-5
    // would come from a cut beside the corner, with slivers between the two.
    for (TopExp_Explorer vertex(result, TopAbs_VERTEX); vertex.More(); vertex.Next()) {
      const double height = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).Z();
      EXPECT_FALSE(std::abs(height - 10) > 1e-9 && std::abs(height - 10) < 1e-5) << off << ": " << height;
    }
  }
}

// Pockets from both sides leave next to nothing between them, and a hole goes through that. Its sides stay, though the parting
// cuts them.
TEST_F(AutoDraft, FacesWithoutWidthMayCrossPartings) {
  // Between the pockets a wall of 1.4e-6 is left at x = 20. The last box is a window through it,
  // with sides that run across the parting.
  constexpr double side = 40, level = 10, hair = 1.4e-6;
  const TopoDS_Shape left = MakeBox({5, -1, 5}, {20, 41, 15}), right = MakeBox({20 + hair, -1, 5}, {35, 41, 15}),
                     part = Cut(Cut(Cut(MakeBox({0, 0, 0}, {side, side, 2 * level}), left), right),
                                MakeBox({15, 15, 7}, {25, 25, 13}));
  // The outer walls lose a frustum's worth, 689.7 over the upper 10. The pockets are open at both
  // ends, 30 wide together and up to 5 above the parting, and where they are there is nothing to
  // lose. That gives back 2 * 30 * 5 * 5 * slope / 2 = 65.6.
  const double slope = std::tan(M_PI / 36), top = side - 2 * level * slope, pockets = 2 * 30 * 5 * 5 * slope / 2,
               lost = level * (side * side - (side * side + side * top + top * top) / 3) - pockets;
  const auto draft = Create(part, 5, Draft::Remove);
  draft->SetPartingBody(MakePlane(level));
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), -lost, 1e-3); }), "");
}

// However far a parting goes on, only what drafts may reach of it is looked at.
TEST_F(AutoDraft, WidePartingsTakeNoLonger) {
  // Above 8.5 there is only the cone, which leans by 18 degrees. So the run goes through its
  // search and ends with nothing to be done, without time spent on building drafts.
  const TopoDS_Shape part =
      Fuse(MakeBox({-15, -15, 0}, {15, 15, 5}), BRepPrimAPI_MakeCone(gp_Ax2({0, 0, 5}, gp::DZ()), 10, 6, 12));
  // Counts processor time, which other work on the machine disturbs less than the clock on the
  // wall. The operator and the parting are made before the clock starts.
  const auto measure = [&](const ZorSurLimits* iLimits) {
    const auto draft = Create(part, 3, Draft::Add);
    draft->SetPartingBody(MakePlane(8.5, iLimits));
    const std::clock_t start = std::clock();
    EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "TopOpInAutoDraftNoDraftToBeDone_ERR_8111");
    return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  };
  const double least = measure(nullptr);
  const ZorSurLimits wide({-1000, -1000}, {1000, 1000});
  // Compares with the unbounded plane on the same machine, instead of with a fixed time. The half
  // second keeps very short runs from failing by chance.
  EXPECT_LT(measure(&wide), 5 * least + 0.5);
}

// Cones that cross each other there leave no strip. That is no internal error.
TEST_F(AutoDraft, CornersMayFail) {
  gp_Trsf upright;  // pulled along its own y
  upright.SetRotation(gp::OX(), M_PI / 2);
  // Rotated by a quarter about x, since the pull is along z here.
  const TopoDS_Shape solid = TopExp_Explorer(MakeRandomSolid(64008), TopAbs_SOLID).Current().Moved(upright);
  Bnd_Box box;
  BRepBndLib::Add(solid, box, false);
  const auto draft = Create(solid, 1, Draft::Remove);
  draft->SetPartingBody(MakePlane((box.CornerMin().Z() + box.CornerMax().Z()) / 2));
  const std::string error = ErrorOf([&] { draft->Run(); });
  // Both ends are fine: a draft, or the plain message that none could be made. Any other key, such
  // as one for an internal error, fails.
  EXPECT_TRUE(error.empty() || error == "TopOpInAutoDraftNoDraftCouldBeCreated_ERR_8103") << error;
}

// Nor does what is taken away at a wall take what stands on it. The hole has a roof: its walls stay, and that is told.
TEST_F(AutoDraft, FeaturesOfWallsStay) {
  // The boss sticks out of the wall x = 20 as far as 28, above the parting. The hole comes from
  // below, 5 in radius, and ends at z = 20 inside the block.
  const TopoDS_Shape block = MakeBox({-20, -20, 0}, {20, 20, 30}),
                     boss = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(10, 0, 20), gp::DX()), 4, 18),
                     part = Cut(Fuse(block, boss), MakeCylinder({0, 0, -1}, 5, 21));
  const auto draft = Create(part, 5, Draft::Remove);
  draft->SetPartingBody(MakePlane(10));
  draft->SetWarningMode(701);
  ASSERT_EQ(ErrorOf([&] { EXPECT_LT(Measure(*draft, part), 0); }), "");
  // A boss that went with the matter at its wall would leave the block with a reach of 20.
  EXPECT_GT(draft->GetResult()->GetBoundingBox().GetHigh().X, 27);
  double hole = 0;
  for (const TopoDS_Face& face : FacesNamedByWarning(*draft, "TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101")) {
    const auto inside = FindPointInside(face);
    if (inside && std::abs(std::hypot(inside->Point.X(), inside->Point.Y()) - 5) < 1e-6) hole += AreaOf(face);
  }
  // The part of the hole above the parting is 10 high, so its wall has 2 * pi * 5 * 10 = 314. At
  // least nearly all of that has to be among the faces that are told, which are found by their
  // distance of 5 from the axis.
  EXPECT_GT(hole, 300);
}

// One ledge below another covers nearly all of a wall. Where matter is added above a parting it leans as a whole all the same.
TEST_F(AutoDraft, WallsLeanBelowLedges) {
  // The upper ledge spans x from -18 to 18 and the lower one from -12 to 12. Only narrow strips at
  // the ends of the wall are free from top to bottom.
  const TopoDS_Shape block = MakeBox({-20, -10, 0}, {20, 10, 30}),
                     part = Fuse(Fuse(block, MakeBox({-18, -13, 22}, {18, -5, 26})), MakeBox({-12, -14, 8}, {12, -5, 12}));
  const auto draft = Create(part, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  ASSERT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 0); }), "");
  const TopoDS_Shape result = ZorGetShapeOfBody(draft->GetResult());
  // The wall hangs from z = 30 and is out by 28 * tan 5 = 2.45 at z = 2, so y = -11.5 is filled
  // there beyond both ledges. Above the upper ledge, at 27, it is out by 0.26, which covers y =
  // -10.2.
  for (const gp_Pnt& filled : {gp_Pnt(19, -11.5, 2), gp_Pnt(-19, -11.5, 2), gp_Pnt(0, -10.2, 27)})
    EXPECT_LT(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(filled), result).Value(), 1e-6) << filled.X();
}

// A clip sits on the round corner, so that walls lean one by one there. They neither fill what the round leaves free under the
// rim, nor the mouth of the bore.
TEST_F(AutoDraft, RoundCornersAndBoresStayOpen) {
  const TopoDS_Shape block = MakeBox({-20, -10, 0}, {20, 10, 30});
  BRepFilletAPI_MakeFillet rounding(block);
  // The vertical edge at (20, -10) is known by its middle. The explorer meets it twice, once for
  // each of its faces.
  for (TopExp_Explorer edge(block, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
    if (middle.Distance({20, -10, 15}) < 1e-6) rounding.Add(4, TopoDS::Edge(edge.Current()));
  }
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2({0, -30, 5}, gp::DY()), 3, 60),
                     part = Cut(Fuse(rounding.Shape(), MakeBox({15, -12, 10}, {22, -8, 16})), bore);
  const auto draft = Create(part, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  ASSERT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 4000); }), "");
  const TopoDS_Shape result = ZorGetShapeOfBody(draft->GetResult());
  // The first point is beside the round corner, just under the rim: without a filling it is 1.5
  // away from the round. The others are in the bore and just before its two mouths.
  for (const gp_Pnt& free : {gp_Pnt(19.9, -9.9, 29), gp_Pnt(0, -10.5, 5), gp_Pnt(0, 10.5, 5), gp_Pnt(0, 0, 5)})
    EXPECT_GT(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(free), result).Value(), 0.1) << free.X() << " " << free.Z();
}

// The rounded mouth of a bore follows the wall. It isn't covered, however deep it is.
TEST_F(AutoDraft, RoundedMouthsStayOpen) {
  // The bore starts inside the block at y = 2 and comes out at the wall y = 10, where a round of 2
  // widens its mouth from 3 to 5.
  constexpr double radius = 3, round = 2, front = 10;
  const TopoDS_Shape bored =
      Cut(MakeBox({-20, 0, -10}, {20, front, 10}), BRepPrimAPI_MakeCylinder(gp_Ax2({0, 2, 0}, gp::DY()), radius, front));
  BRepFilletAPI_MakeFillet rounding(bored);
  // Takes the circles in the plane of the front. Contour gives 0 for an edge that isn't yet part
  // of a round, which keeps one that the explorer meets again from being added twice.
  for (TopExp_Explorer edge(bored, TopAbs_EDGE); edge.More(); edge.Next())
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current())); curve.GetType() == GeomAbs_Circle &&
                                                                     curve.Circle().Location().Y() > front - 1e-6 &&
                                                                     rounding.Contour(TopoDS::Edge(edge.Current())) == 0)
      rounding.Add(round, TopoDS::Edge(edge.Current()));
  const TopoDS_Shape part = rounding.Shape();
  const auto draft = Create(part, 1, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  ASSERT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 80); }), "");
  // A point on the old front plane, half way across the round. Before the draft it is 0.24 off the
  // round, so it would be within 0.1 only if the mouth were covered.
  const TopoDS_Shape mouth = BRepBuilderAPI_MakeVertex({0, front, radius + round / 2});
  EXPECT_GT(BRepExtrema_DistShapeShape(mouth, ZorGetShapeOfBody(draft->GetResult())).Value(), 0.1);
}

// The corners get wider than they were where the balls over them ask for it, but not below the parting.
TEST_F(AutoDraft, RoundedBoxesStayBelowTheParting) {
  // The second box ends at the height of the parting and holds all that is below it, with some
  // room around.
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {40, 30, 20}), below = MakeBox({-1, -1, -1}, {41, 31, 10});
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    if (curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).Z() > 1) rounding.Add(2, TopoDS::Edge(edge.Current()));
  }
  const TopoDS_Shape part = rounding.Shape();
  const auto draft = Create(part, 5, Draft::Remove);
  draft->SetPartingBody(MakePlane(10));
  ASSERT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), -586.9, 0.5); }), "");
  // Drafts above the parting must not change what is below: the volume there is compared before
  // and after, by what the part has in common with the lower box.
  const auto measureBelow = [&](const TopoDS_Shape& iPart) { return VolumeOf(BRepAlgoAPI_Common(iPart, below).Shape()); };
  EXPECT_NEAR(measureBelow(ZorGetShapeOfBody(draft->GetResult())), measureBelow(part), 1e-3);
}

// The foot may miss it by less than what solids are exact to, and the engine finds no section across some pockets.
TEST_F(AutoDraft, PartingsAreFoundWhereNoSectionIs) {
  const TopoDS_Shape block = MakeBox({-20, -10, 0}, {20, 10, 30});
  // Eight points on a star with radii of 3 and 4 in turn, in the plane x = 19.5. The curve through
  // them makes a pocket 0.5 deep in the wall x = 20 with a border that the parting crosses.
  TColgp_Array1OfPnt places(1, 8);
  for (int k = 1; k <= 8; k++) {
    const double turn = k * M_PI / 4, radius = k % 2 == 0 ? 4 : 3;
    places(k) = gp_Pnt(19.5, radius * std::cos(turn), 15 + radius * std::sin(turn));
  }
  const Handle(TColgp_HArray1OfPnt) border = new TColgp_HArray1OfPnt(places);
  GeomAPI_Interpolate spline(border, true, 1e-6);
  spline.Perform();
  const TopoDS_Wire wire = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(spline.Curve()));
  const TopoDS_Shape pocket = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(wire), gp_Vec(2, 0, 0));
  // Gains are rough on purpose: 30 high the block wins 4724 + 276 = 5000, and above 15 it wins
  // 1215, less a little at the pocket.
  const struct {
    const char* Name;
    TopoDS_Shape Part;
    double Level, Gain;
  } cases[] = {{"just below the foot", block, -5e-4, 5000}, {"across a pocket", Cut(block, pocket), 15, 1200}};
  for (const auto& [name, part, level, gain] : cases) {
    const auto draft = Create(part, 5, Draft::Add);
    // A bounded face here instead of MakePlane, 200 by 200, which is enough for the drafts of a
    // block of 40 by 20.
    draft->SetPartingBody(ZorCreateBodyFromShape(
        Factory, BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, level), gp::DZ()), -100, 100, -100, 100).Shape()));
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), gain, 50) << name; }), "") << name;
  }
}

// A pin across the mouth of a slot touches the parting, which ends there on both sides. All walls lean, and the slot gets wider.
TEST_F(AutoDraft, PinsMayTouchTheParting) {
  // The slot opens towards positive x and goes through from bottom to top. The pin lies across it
  // with its axis 1 above the parting, so that it touches this along one line.
  constexpr double side = 20, slot = 10, level = 15, height = 15, radius = 1;
  const gp_Ax2 axis(gp_Pnt(8, -slot / 2, level + radius), gp::DY(), -gp::DZ());
  const TopoDS_Shape block = MakeBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, level + height}),
                     open = Cut(block, MakeBox({0, -slot / 2, -1}, {side, slot / 2, level + height + 1})),
                     part = Fuse(open, BRepPrimAPI_MakeCylinder(axis, radius, slot));
  // lean is how far a wall goes back at the top, 1.31. The four sides lose 80 * lean / 2 on the
  // average. The slot takes 10 from the outer walls but has 30 of its own, so 20 * lean / 2 come
  // on top. Altogether that is about -950.
  const double lean = height * std::tan(5 * M_PI / 180),  // of which there is half on average
      gain = height * (-2 * side * lean + 4 * lean * lean / 3 - side / 2 * lean);
  const auto draft = Create(part, 5, Draft::Remove);
  draft->SetPartingBody(MakePlane(level));
  ASSERT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), gain, 1); }), "");
  // The same operator runs once more, now for the preview: a run must not depend on being the
  // first.
  draft->SetPreviewOnly(true);
  EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "");
}

// Two posts end on planes of their own. A preview shows both ends also where a beam joins the posts.
TEST_F(AutoDraft, PartingsMayHavePieces) {
  // The posts are 30 and 20 high above their planes, and each must be drafted from its own one.
  const double levels[] = {10, 20}, top = 40, lean = std::tan(5 * M_PI / 180);
  TopoDS_Compound posts, planes;
  BRep_Builder().MakeCompound(posts);
  BRep_Builder().MakeCompound(planes);
  for (const int i : {0, 1}) {
    BRep_Builder().Add(posts, MakeBox({60. * i, 0, 0}, {60. * i + 20, 20, top}));
    BRep_Builder().Add(planes, BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(60 * i + 10, 10, levels[i]), gp::DZ()), -25, 25, -25, 25));
  }
  // With the beam both posts are one solid that still ends on two planes. Only its preview is
  // checked, for two lines of the third kind.
  const TopoDS_Shape gate = Fuse(posts, MakeBox({0, 0, 30}, {80, 20, top}));
  ZorBody* const parting = ZorCreateBodyFromShape(Factory, planes);
  for (const auto mode : {Draft::Add, Draft::Remove}) {
    // Sums both posts: 3425.2 and 1481.5 when adding. Again the mode is the sign of the first term
    // and the corners count as positive in both.
    double change = 0;
    for (const double level : levels) {
      const double height = top - level;
      change += mode * 40 * lean * height * height + 4 * lean * lean * std::pow(height, 3) / 3;
    }
    const auto draft = Create(posts, 5, mode), preview = Create(gate, 5, mode);
    draft->SetPartingBody(parting);
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, posts), change, 0.01); }), "") << static_cast<int>(mode);
    preview->SetPartingBody(parting);
    EXPECT_EQ(Preview(*preview).at(2)->GetNumberOfScans(), 2) << static_cast<int>(mode);
  }
  // Levels before R19SP3 refuse a parting in several pieces with the same key as one that can't be
  // used at all.
  TopData = ZorTopData(
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(ZorQelVersionLevel_AutoDraft_R19SP3 - 1)));
  const auto old = Create(posts, 5, Draft::Add);
  old->SetPartingBody(parting);
  EXPECT_EQ(ErrorOf([&] { old->Run(); }), "TopOpInAutoDraftPartingCannotBeUsed_ERR_8105");
}

// Where it passes a hollow, so that what lies above hangs together no more. The walls outside lean as over a whole one.
TEST_F(AutoDraft, PartingsMayHaveHoles) {
  // The hollow is open at the bottom and reaches 3 above the parting, 16 wide. The hole in the
  // parting is 8 wide and lies wholly within it, so the solid itself never meets the gap.
  constexpr double side = 40, level = 5, height = 10;
  const TopoDS_Shape part = Cut(MakeBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, level + height}),
                                MakeBox({-8, -8, -1}, {8, 8, level + 3})),
                     parting = Cut(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, level), gp::DZ()), -100, 100, -100, 100),
                                   MakeBox({-4, -4, 0}, {4, 4, 2 * level}));
  // Outside the block is 10 high above the parting, and its top shrinks from 40 to 38.25. The
  // frustum has 689.7 less than the prism. The inner walls take no part.
  const double top = side - 2 * height * std::tan(5 * M_PI / 180),
               gain = height / 3 * (side * side + side * top + top * top) - side * side * height;
  const auto draft = Create(part, 5, Draft::Remove);
  draft->SetPartingBody(ZorCreateBodyFromShape(Factory, parting));
  ASSERT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), gain, 0.01); }), "");
}

// A round corner bends a little beside its sides. Alone these would pass far beyond it, and what comes of it above a slot would
// hide the rest below.
TEST_F(AutoDraft, RoundCornersLeanWithTheirSides) {
  // The centre is chosen so that the circle reaches to 18.02 and 10.57, slightly beyond the sides
  // at 18 and 10.5. It cuts them at an angle instead of touching them.
  constexpr double length = 18, width = 10.5, height = 15, radius = 5.25, level = 3.75;
  const gp_Pnt axis(12.77, 5.32, 0);
  const auto reachBeside = [&](double iAhead) { return std::sqrt(radius * radius - iAhead * iAhead); };
  // Where the circle meets the two sides: at y = 4.86 on the wall x = 18, and at x = 13.62 on the
  // wall y = 10.5. Only the piece of the cylinder beyond both is joined to the block.
  const double side = axis.Y() - reachBeside(length - axis.X()), back = axis.X() + reachBeside(width - axis.Y());
  const TopoDS_Shape corner = MakeBox({back, side, 0}, {20, 20, height}),
                     block = Fuse(Cut(MakeBox({0, 0, 0}, {length, width, height}), corner),
                                  BRepAlgoAPI_Common(MakeCylinder(axis, radius, height), corner).Shape()),
                     part = Cut(block, MakeBox({0.6, side - 0.01, 4.6}, {20, 20, 10.4}));
  const auto draft = Create(part, 1, Draft::Remove);
  draft->SetPartingBody(MakePlane(level));
  ASSERT_EQ(ErrorOf([&] { EXPECT_LT(Measure(*draft, part), 0); }), "");
  int upright = 0;
  // Counts the faces above the parting that lean by less than half a degree. The slot has two
  // upright walls of its own, at its back and at its side, and all others have to lean by 1
  // degree.
  for (TopExp_Explorer face(ZorGetShapeOfBody(draft->GetResult()), TopAbs_FACE); face.More(); face.Next())
    if (const auto place = FindPointInside(TopoDS::Face(face.Current())); place && place->Point.Z() > level)
      upright += std::abs(place->Outwards.Z()) < std::sin(M_PI / 360);
  EXPECT_EQ(upright, 2);  // within the slot
}

// Across a groove the upper one would hide the lower one if each leant from its own foot, though it could do so with narrower
// steps where another groove ends beside it.
TEST_F(AutoDraft, WallsInLineLeanFromOneFoot) {
  // The hollow is open towards negative y. Its wall x = -30 begins at the parting, and the groove
  // cuts it between the heights of 3 and 5.5.
  constexpr double length = 30, width = 8, level = 2, height = 12, depth = 0.8;
  // The section is a triangle with its foot and its top on the wall and its tip half way up,
  // pushed in by iInto. It is swept along iAlong, which has to run along the wall.
  const auto cutGroove = [](const TopoDS_Shape& iPart, const gp_Pnt& iFoot, const gp_Vec& iInto, double iWidth,
                            const gp_Vec& iAlong) {
    const gp_Vec up(0, 0, iWidth);
    BRepBuilderAPI_MakePolygon border(iFoot, iFoot.Translated(iInto + up / 2), iFoot.Translated(up), true);
    return Cut(iPart, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire()).Face(), iAlong));
  };
  const TopoDS_Shape block = MakeBox({-36, -14, 0}, {36, 14, height}),
                     open = Cut(block, MakeBox({-length, -20, level}, {length, width, height + 1})),
                     beside = cutGroove(open, {-length, width, 4}, {0, depth, 0}, 1.6, {2 * length, 0, 0}),
                     part = cutGroove(beside, {-length, -20, 3}, {-depth, 0, 0}, 2.5, {0, 30, 0});
  const auto draft = Create(part, 1, Draft::Remove);
  draft->SetPartingBody(MakePlane(level));
  ASSERT_EQ(ErrorOf([&] { EXPECT_LT(Measure(*draft, part), 0); }), "");
  // A plane through the foot at level that leans by 1 degree is (place - level) * sin 1 away from
  // a point on the old wall: 0.009, 0.070 and 0.157. A piece above the groove that started from
  // its own foot would be much nearer to the two upper points.
  for (const double place : {2.5, 6., 11.}) {
    const TopoDS_Vertex vertex = BRepBuilderAPI_MakeVertex(gp_Pnt(-length, 0, place));
    EXPECT_NEAR(BRepExtrema_DistShapeShape(vertex, ZorGetShapeOfBody(draft->GetResult())).Value(),
                (place - level) * std::sin(M_PI / 180), 1e-6)
        << place;
  }
}

// The roof of a tunnel touches the bottom of a pocket. At its ends the walls have less to lose, and those of the pocket lean,
// too.
TEST_F(AutoDraft, HollowsMayTouchEachOther) {
  // The pocket's bottom edge is at z = 7 and its mouth 3 above that. The tunnel's roof comes up to
  // the same line from 5, so the two touch along it.
  constexpr double side = 40, level = 1, height = 9, bottom = 7, low = 2, high = level + height - bottom;
  // A positive height opens the wedge upwards from the edge, which gives the pocket. A negative
  // one turns it over and gives the tunnel below the edge.
  const auto wedge = [](double iHeight, double iLength) {
    const gp_Pnt edge(0, -iLength / 2, bottom);
    BRepBuilderAPI_MakePolygon border(edge, edge.Translated({-iHeight, 0, iHeight}), edge.Translated({iHeight, 0, iHeight}),
                                      true);
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire()).Face(), gp_Vec(0, iLength, 0)).Shape();
  };
  const TopoDS_Shape part =
      Cut(Cut(MakeBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, level + height}), wedge(high, side / 2)),
          wedge(-low, 2 * side));
  // The frustum is what a full block would keep. At its ends the tunnel is 2u wide at a depth of u
  // below the roof, where the walls have gone back by (6 - u) * lean, and there is no matter to
  // lose. Each end of the pocket goes back by u * lean at a height of u and a width of 2u, which
  // comes to 2 * 27 / 3 * lean.
  const double lean = std::tan(5 * M_PI / 180), top = side - 2 * height * lean,
               tunnel = 2 * lean * ((bottom - level) * low * low - 2 * std::pow(low, 3) / 3),
               pocket = 4 * lean * std::pow(high, 3) / 3,
               gain = height / 3 * (side * side + side * top + top * top) - side * side * height + tunnel - pocket;
  const auto draft = Create(part, 5, Draft::Remove);
  draft->SetPartingBody(MakePlane(level));
  ASSERT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), gain, 0.01); }), "");
}

// A blind bore close behind a wall may open, and a piece come off that only a thin layer has held. A clip is left standing out,
// and leans by itself, inside and outside.
TEST_F(AutoDraft, WallsLeanBeforeHollowsAndBehindClips) {
  // The bore comes within 0.2 of the wall x = 20 at a height of 9. The wall goes back by 3 * tan 5
  // = 0.26 there, so it opens the bore. The chamber lies 0.2 behind the wall as well, and the clip
  // goes 0.33 into the wall at the other end.
  const TopoDS_Shape block = MakeBox({-20, -10, 0}, {20, 10, 12}),
                     bore = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(17.8, -12, 9), gp::DY()), 2, 10),
                     chamber = MakeBox({18, -1.6, 6.5}, {19.8, 1.6, 11}), around = MakeBox({19.4, -1.4, 7}, {21, 1.4, 10}),
                     flap = MakeBox({19, -1, 7.4}, {21, 1, 11}),
                     clip = Cut(MakeCylinder({-22.97, -1, 5.4}, 3.3, 5.85), MakeCylinder({-22.97, -1, 5}, 1.9, 8));
  // A block of 40 by 20 that is 6 high above the parting loses about 187, and the features add or
  // take a little. The tolerance of 15 is meant for them, not for a wall that stays.
  const struct {
    const char* Name;
    TopoDS_Shape Part;
    double Change;
  } cases[] = {{"bore", Cut(block, bore), -185},
               {"flap", Cut(Cut(block, chamber), Cut(around, flap)), -185},
               {"clip", Fuse(block, clip), -220}};
  for (const auto& [name, part, change] : cases) {
    const auto draft = Create(part, 5, Draft::Remove);
    draft->SetPartingBody(MakePlane(6));
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), change, 15) << name; }), "") << name;
  }
}

// The wall behind the clip can't lean together with the rounds beside it: it does so alone.
TEST_F(AutoDraft, WallsOfRoundedBoxesLeanBehindClips) {
  // All edges but those at the ground get a round of 2, so the walls hang from the rounds at the
  // top and are joined by round corners.
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {40, 30, 20});
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    if (curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).Z() > 1) rounding.Add(2, TopoDS::Edge(edge.Current()));
  }
  // A ring with a slit, 8 to 15 high, whose outer radius of 2 goes 0.8 into the wall x = 0.
  const TopoDS_Shape ring = Cut(MakeCylinder({-1.2, 8, 8}, 2, 7), MakeCylinder({-1.2, 8, 5}, 1, 17)),
                     part = Fuse(rounding.Shape(), Cut(ring, MakeBox({-5, 7.5, 5}, {-1.5, 8.5, 25})));
  const auto draft = Create(part, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(10));
  ASSERT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 0); }), "");
  const TopoDS_Shape result = ZorGetShapeOfBody(draft->GetResult());
  // One point half a unit before each of the four walls, just above the parting. All of them have
  // to be inside the result, also the one on the clip's side, so none of the walls was left out.
  for (const gp_Pnt& added : {gp_Pnt(-0.5, 20, 10.2), gp_Pnt(40.5, 20, 10.2), gp_Pnt(20, -0.5, 10.2), gp_Pnt(20, 30.5, 10.2)})
    EXPECT_LT(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(added), result).Value(), 1e-6)
        << added.X() << " " << added.Y();
}

// The sides of a pin meet at sharp edges, where the ground has a step down beside a hole. Alone each passes over that, so that
// the other finds no end there.
TEST_F(AutoDraft, SidesOfPinsLeanTogether) {
  // The pin is what two cylinders have in common, so it is a lens with edges at x = -1.84 and
  // 1.84, in the plane where the ground steps from 10 down to 9.4.
  constexpr double radius = 2.44, aside = 1.6, top = 16.2, high = 10, low = 9.4;
  const auto side = [](double iAside) { return MakeCylinder({0, iAside, 0}, radius, top); };
  const TopoDS_Shape block = MakeBox({-20, -10, 0}, {20, 0, high});
  BRepFilletAPI_MakeFillet rounding(block);
  for (TopExp_Explorer edge(block, TopAbs_EDGE); edge.More(); edge.Next())
    if (const gp_Pnt middle = BRepAdaptor_Curve(TopoDS::Edge(edge.Current())).Value(20); middle.Y() < -9 && middle.Z() > 9)
      rounding.Add(2, TopoDS::Edge(edge.Current()));
  // The hole's border is at x = -2.14, only 0.3 from the edge of the pin. At the ground the sides
  // are out by 6.2 * tan 5 = 0.54, and so reach over the hole.
  const TopoDS_Shape ground =
      Cut(Fuse(rounding.Shape(), MakeBox({-20, 0, 0}, {20, 10, low})), MakeCylinder({-4.642, 0, -1}, 2.5, 20));
  const TopoDS_Shape part = Fuse(ground, BRepAlgoAPI_Common(side(aside), side(-aside)).Shape());
  const auto draft = Create(part, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(6));
  ASSERT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 108); }), "");
}

// The sides of a hollow for a label meet at sharp edges, too. If they leaned first, the wall beside couldn't come over them.
TEST_F(AutoDraft, WallsOfTraysLeanBeforeSmallHollows) {
  // The cavity goes up beyond the tray's top, so that cutting it leaves no lid. Its four upright
  // edges are rounded first, by 3.
  constexpr double floor = 2.2, top = 14.5;
  const TopoDS_Shape cavity = MakeBox({-26, -16, floor}, {26, 16, top + 5});
  BRepFilletAPI_MakeFillet upright(cavity);
  for (TopExp_Explorer edge(cavity, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    if (std::abs(curve.Line().Direction().Z()) > 0.5) upright.Add(3, TopoDS::Edge(edge.Current()));
  }
  const TopoDS_Shape rounded = upright.Shape();
  // A second pass on the rounded shape, for one edge at the floor on the side of negative y. The
  // loop ends there, as only this foot is to be round and the explorer would meet the edge again.
  BRepFilletAPI_MakeFillet foot(rounded);
  for (TopExp_Explorer edge(rounded, TopAbs_EDGE); edge.More(); edge.Next())
    if (const gp_Pnt start = BRepAdaptor_Curve(TopoDS::Edge(edge.Current())).Value(10);
        std::abs(start.Z() - floor) < 1e-6 && std::abs(start.X()) < 20 && start.Y() < 0) {
      foot.Add(0.3, TopoDS::Edge(edge.Current()));
      break;
    }
  // The hollow for the label is 0.3 deep in the floor and begins 0.4 from the wall. That wall is
  // 12.3 high and comes forward by 1.08 at the floor, so it has to cover part of the hollow.
  const TopoDS_Shape tray = Cut(MakeBox({-30, -20, 0}, {30, 20, top}), foot.Shape());
  const TopoDS_Shape part = Cut(tray, MakeBox({-10, -15.6, 1.9}, {10, -8, 3}));
  ASSERT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*Create(part, 5, Draft::Add), part), 1050); }), "");
}

// A drum goes over into its foot with a slight bend. Down to the parting that comes to lie behind the leaning wall, also where a
// groove ends both.
TEST_F(AutoDraft, WallsCoverWhatBendsAwayFromThem) {
  // The border is a half section that is turned about z. The arc for the foot has its centre
  // outside the drum and starts at a height of 7, bent by 1.4 degrees against the wall.
  constexpr double radius = 16, top = 13.5, foot = 7, round = 4.7, bend = 1.4 * M_PI / 180, parting = 6;
  const gp_Pnt start(radius, 0, foot), centre = start.Translated(gp_Vec(std::cos(bend), 0, std::sin(bend)) * round);
  const gp_Pnt end = centre.Translated({0, 0, -round});
  // The wire is closed piece by piece, each starting where the one before ends: along the axis,
  // over the top, down the wall, round the arc and back to the ground.
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakePolygon(gp_Pnt(end.X(), 0, 0), gp_Pnt(0, 0, 0), gp_Pnt(0, 0, top)).Wire());
  border.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, top), gp_Pnt(radius, 0, top)));
  border.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(radius, 0, top), start));
  border.Add(BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(centre, -gp::DY()), round), start, end));
  border.Add(BRepBuilderAPI_MakeEdge(end, gp_Pnt(end.X(), 0, 0)));
  // The groove goes up through the top from 3 above the ground and so cuts both the wall and the
  // foot. At the height of 7 the wall that hangs from the top is out by 6.5 * tan 1 = 0.11, while
  // the arc is still at the old radius there.
  const TopoDS_Shape drum = BRepPrimAPI_MakeRevol(BRepBuilderAPI_MakeFace(border.Wire()).Face(), gp::OZ()).Shape(),
                     part = Cut(drum, MakeCylinder({0, radius, 3}, 1.5, 20));
  const auto draft = Create(part, 1, Draft::Add);
  draft->SetPartingBody(MakePlane(parting));
  ASSERT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), 44.8, 0.5); }), "");
}

// A sheet bends twice on its way up. What lies below the upper bend is filled, which reaches too far beside it: the two sides of
// the sheet stay for that, and no other walls.
TEST_F(AutoDraft, WallsLeanBesideThoseToBlame) {
  // The sheet is 1 thick. It goes up at x = 0, over to the side at z = 4 to 5, and up again at x =
  // 16 to 17.
  constexpr double width = 15.5, bevel = 0.9;
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_XY& corner : std::array{gp_XY(0, -10), gp_XY(1, -10), gp_XY(1, 4), gp_XY(17, 4), gp_XY(17, 15), gp_XY(16, 15),
                                        gp_XY(16, 5), gp_XY(0, 5)})
    outline.Add(gp_Pnt(corner.X(), 0, corner.Y()));
  outline.Close();
  const TopoDS_Shape sharp = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, width, 0)).Shape();
  // Goes through an indexed map, in which each edge is once, unlike an explorer. Visitors get the
  // middle of the edge, by which they choose.
  const auto visitEdges = [](const TopoDS_Shape& iShape, const auto& iVisit) {
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(iShape, TopAbs_EDGE, edges);
    for (int k = 1; k <= edges.Extent(); ++k) {
      const BRepAdaptor_Curve curve(TopoDS::Edge(edges(k)));
      iVisit(TopoDS::Edge(edges(k)), curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2));
    }
  };
  // Outer bends have a radius of 3.8 and inner ones of 2.8, so that both have the same centre and
  // the sheet keeps its thickness of 1.
  BRepFilletAPI_MakeFillet bends(sharp);
  visitEdges(sharp, [&](const TopoDS_Edge& iEdge, const gp_Pnt& iMiddle) {
    const auto isAt = [&](double iX, double iZ) { return std::hypot(iMiddle.X() - iX, iMiddle.Z() - iZ) < 1e-6; };
    if (isAt(17, 4) || isAt(0, 5)) bends.Add(3.8, iEdge);
    if (isAt(16, 5) || isAt(1, 4)) bends.Add(2.8, iEdge);
  });
  BRepFilletAPI_MakeChamfer bevels(bends.Shape());
  // The edges of the upper sheet's face at x = 16, at both ends of the width. They are looked for
  // on the shape with its bends, as the chamfer has to be given edges of the solid it works on.
  visitEdges(bends.Shape(), [&](const TopoDS_Edge& iEdge, const gp_Pnt& iMiddle) {
    if (std::abs(iMiddle.X() - 16) < 1e-6 && iMiddle.Z() < 14 && std::abs(iMiddle.Y() - width / 2) > width / 2 - 1e-6)
      bevels.Add(bevel, iEdge);
  });
  const auto draft = Create(bevels.Shape(), 1, Draft::Add);
  draft->SetPartingBody(MakePlane(-0.3));
  EXPECT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, bevels.Shape()), 70); }), "");
}

// Neither what stands out over the mouth of a bore fills it, nor a wall whose foot is the rim of a clamp's hole. Other shadows
// are filled.
TEST_F(AutoDraft, HollowsThatOpenSidewaysStay) {
  // A round rod along y, used to cut bores and to add pins. The return type is written out because
  // the maker would otherwise be returned itself instead of its shape.
  const auto rod = [](const gp_Pnt& iFrom, double iRadius, double iLength) -> TopoDS_Shape {
    return BRepPrimAPI_MakeCylinder(gp_Ax2(iFrom, gp::DY()), iRadius, iLength);
  };
  const TopoDS_Shape block = MakeBox({-20, -10, 0}, {20, 10, 30}),
                     clamp = Cut(Cut(block, rod({0, -30, 12}, 6, 60)), MakeBox({-1.5, -30, 12}, {1.5, 30, 31}));
  // Points that have to stay empty and points that have to be filled. Filled has a default, as
  // only one part has such a point: at a height of 2 the wall alone comes out by 1.47, to -11.47,
  // so -12.5 can only be filled from the ledge above.
  const struct {
    const char* Name;
    TopoDS_Shape Part;
    std::vector<gp_Pnt> Free, Filled = {};
  } cases[] = {
      {"bore below a pin", Cut(Fuse(block, rod({0, -17, 20}, 3, 12)), rod({0, -30, 5}, 3, 60)), {{0, -10.5, 5}, {0, 0, 5}}},
      {"bore below a pin, behind a ledge",
       Cut(Fuse(Fuse(block, MakeBox({-18, -13, 22}, {18, -5, 26})), rod({10, 5, 20}, 3, 12)), rod({10, 0, 5}, 3, 60)),
       {{10, 13, 5}, {10, 5, 5}},
       {{0, -12.5, 2}}},
      {"clamp with a clip", Fuse(clamp, MakeBox({-10, -12, 14}, {-1.5, -8, 20})), {{-5, 0, 12}, {5, 0, 12}, {0, 0, 7}}}};
  for (const auto& [name, part, free, filled] : cases) {
    const auto draft = Create(part, 3, Draft::Add);
    draft->SetPartingBody(MakePlane(0));
    EXPECT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 500) << name; }), "") << name;
    // With no result the error is reported already, and the points can't be looked at.
    if (!draft->GetResult()) continue;
    const TopoDS_Shape result = ZorGetShapeOfBody(draft->GetResult());
    for (const gp_Pnt& place : free)
      EXPECT_GT(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(place), result).Value(), 0.1) << name << " " << place.X();
    for (const gp_Pnt& place : filled)
      EXPECT_LT(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(place), result).Value(), 1e-6) << name << " " << place.X();
  }
}

// What fills the shadow of a boss leans on all sides, and so reaches far out at the corners of its foot. The walls lean as well
// without it.
TEST_F(AutoDraft, ShadowsWhoseCornersReachFarStayEmpty) {
  // The boss sticks out of the wall x = 40 by 10 or by 25, between 38 and 46 high.
  for (const double far : {50., 65.}) {  // of the boss
    const TopoDS_Shape part = Fuse(MakeBox({0, 0, 0}, {40, 40, 50}), MakeBox({39, 12, 38}, {far, 28, 46}));
    const auto draft = Create(part, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(0));
    ASSERT_EQ(ErrorOf([&] { EXPECT_GT(Measure(*draft, part), 15000); }), "") << far;
    // The point lies under the boss near the ground. The wall itself comes out to 40 + 45 * tan 5
    // = 43.9 at that height, so it doesn't reach it. The volume asked for above can be had from
    // the walls alone, whose share is about 17500 for a block without a boss.
    EXPECT_GT(
        BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(gp_Pnt(48, 20, 5)), ZorGetShapeOfBody(draft->GetResult())).Value(),
        0.1)
        << far;
  }
}

// By 5 degrees the sides of the rib would meet at 5.7 of its height. Its ends lean.
TEST_F(AutoDraft, ThinWallsStay) {
  const TopoDS_Shape part = Fuse(Plate, MakeBox({-20, -0.5, 0}, {20, 0.5, 20}));
  const auto draft = Create(part, 5, Draft::Remove);
  // The rib is 1 thick and would be gone at 0.5 / tan 5 = 5.7. Its two ends, each 1 wide and 20
  // high, lose 20^2 / 2 * tan 5 each.
  ASSERT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), -400 * std::tan(5 * M_PI / 180), 0.01); }), "");
}

// Nor are sides thin that meet in a sharp corner: it goes back with them. The section shrinks towards the centre of its inscribed
// circle, whose radius is 10.
TEST_F(AutoDraft, WallsLeanUpToSharpCorners) {
  // A right triangle with sides of 40, 30 and 50 and an area of 600. The radius of its inscribed
  // circle is (40 + 30 - 50) / 2 = 10.
  BRepBuilderAPI_MakePolygon triangle(gp_Pnt(0, 0, 0), gp_Pnt(40, 0, 0), gp_Pnt(0, 30, 0), true);
  const TopoDS_Shape part = Fuse(Plate, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(triangle.Wire()).Face(), gp_Vec(0, 0, 40)));
  const auto draft = Create(part, 5, Draft::Remove);
  // At a height h the section is scaled by 1 - h * shrinks, so its area is 600 times the square of
  // that. Integrated over 40 and less the full prism this gives -7419.
  const double height = 40, shrinks = std::tan(5 * M_PI / 180) / 10;
  ASSERT_EQ(
      ErrorOf([&] { EXPECT_NEAR(Measure(*draft, part), 600 * height * height * shrinks * (height * shrinks / 3 - 1), 0.1); }),
      "");
}

// Of two thin ones in line the upper would vanish with the lower. It costs the others nothing.
TEST_F(AutoDraft, ThinWallsInLineHinderNoOthers) {
  // The ribs are 1.3 thick, and the lower one starts 30 below the upper one. If both leaned from
  // one foot the sides would have gone in by 30 * tan 3 = 1.57 at the upper rib, more than half
  // its thickness.
  TopoDS_Shape part = MakeBox({0, 0, 0}, {6, 40, 50});
  for (const double low : {7., 37.}) part = Fuse(part, MakeBox({5, 15, low}, {16, 16.3, low + 5.5}));
  const auto draft = Create(part, 3, Draft::Remove);
  draft->SetPartingBody(MakePlane(0));
  // What 1 of width loses on a wall 50 high. The two ends of the plate, each 6 wide, have to lose
  // at least nine tenths of their 786 together, which they wouldn't if the ribs kept the walls
  // from leaning.
  const double side = 50 * 50 * std::tan(3 * M_PI / 180) / 2;
  ASSERT_EQ(ErrorOf([&] { EXPECT_LT(Measure(*draft, part), -2 * 6 * side * 0.9); }), "");
}

// Nothing ends the draft of a plate that stands on no ground, nor does a hole in it, above which matter would go as a channel.
TEST_F(AutoDraft, HolesAreNoGround) {
  // The plate stands on edge and is 12 thick. Its bores go through from front to back and are up
  // to 25 in radius, with 30 from the centre to the top.
  const TopoDS_Shape plate = MakeBox({-40, -6, -30}, {40, 6, 30});
  const auto drill = [&](double iRadius) -> TopoDS_Shape {
    return Cut(plate, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, -20, 0), gp::DY()), iRadius, 40));
  };
  const std::pair<const char*, TopoDS_Shape> parts[] = {{"whole", plate},
                                                        {"small bore", drill(5)},
                                                        {"bore", drill(15)},
                                                        {"large bore", drill(25)},
                                                        {"window", Cut(plate, MakeBox({-10, -20, -5}, {10, 20, 5}))}};
  // Compares only the beginning of the key: whether nothing could be drafted or nothing was to be
  // done, both mean that no matter was taken.
  for (const auto& [name, part] : parts)
    EXPECT_TRUE(ErrorOf([&] { Create(part, 5, Draft::Remove)->Run(); }).starts_with("TopOpInAutoDraftNoDraft")) << name;
}

// The rim of a tray leans over a clip that is hardly higher, but not as a whole.
TEST_F(AutoDraft, LowClipsCarryNoWall) {
  // The tray opens towards y = 6 and the clip ends at 6.05, so it stands out over the rim by 0.05
  // alone. The expected loss is a fraction of 1, while a wall that leaned as a whole would lose
  // far more.
  const TopoDS_Shape tray = Cut(MakeBox({-40, -6, -30}, {40, 6, 30}), MakeBox({-38, -4, -28}, {38, 10, 28})),
                     clipped = Fuse(tray, MakeBox({-1, 3, 21}, {1, 6.05, 28}));
  ASSERT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*Create(clipped, 5, Draft::Remove), clipped), -0.39, 0.01); }), "");
}

// Walls that end in the air lean over what stands out of them alone.
TEST_F(AutoDraft, WallsLeanOverTheirGround) {
  // The lower front edge is rounded, so the wall y = 0 runs out into the air and has no ground of
  // its own. The ledges below are the only ground.
  const double slope = std::tan(5 * M_PI / 180);
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {40, 20, 30});
  BRepFilletAPI_MakeFillet rounds(block);
  for (TopExp_Explorer edge(block, TopAbs_EDGE); edge.More(); edge.Next())
    if (const gp_Pnt middle = BRepAdaptor_Curve(TopoDS::Edge(edge.Current())).Value(20); middle.Y() == 0 && middle.Z() == 0)
      rounds.Add(5, TopoDS::Edge(edge.Current()));
  const TopoDS_Shape rounded = rounds.Shape(), ledge = MakeBox({10, -6, 8}, {20, 2, 12}),
                     step = MakeBox({25, -6, 12}, {35, 2, 18});
  // Over a ledge whose top is at 12 the wall is 18 high, and over one with its top at 18 it is 12
  // high. Each gains the width of 10 times half the square of that times the slope: 141.7, and
  // 204.7 for both.
  const struct {
    const char* Name;
    TopoDS_Shape Part;
    double Gain;  // 10 wide, from the ground to the top at 30
  } cases[] = {{"one ledge", Fuse(rounded, ledge), 10 * slope * 18 * 18 / 2},
               {"two ledges", Fuse(Fuse(rounded, ledge), step), 10 * slope * (18 * 18 + 12 * 12) / 2}};
  for (const auto& [name, part, gain] : cases)
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*Create(part, 5, Draft::Add), part), gain, 0.01) << name; }), "") << name;
}

// A wall leans back behind the ends of a pocket and of a notch, at heights of 13 and 9. No ledge is left there.
TEST_F(AutoDraft, HollowsEndOnLeaningWalls) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {18, 20, 15});
  BRepFilletAPI_MakeChamfer bevels(block);
  // Finds the front of the block by the normal and bevels all four of its edges.
  for (TopExp_Explorer face(block, TopAbs_FACE); face.More(); face.Next())
    if (FindPointInside(TopoDS::Face(face.Current()))->Outwards.Y() < -0.5)
      for (TopExp_Explorer edge(face.Current(), TopAbs_EDGE); edge.More(); edge.Next())
        bevels.Add(0.3, TopoDS::Edge(edge.Current()));
  // The pocket is 1 deep with its upper end at 13, and the notch at the corner is 0.5 deep with
  // its end at 9. The pin covers a part of the pocket's side.
  const TopoDS_Shape hollow = Cut(Cut(bevels.Shape(), MakeBox({8, -1, 3}, {16, 1, 13})), MakeBox({17, -1, 6}, {19, 0.5, 9})),
                     part = Fuse(hollow, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(8, 2, 8), -gp::DY()), 2, 6));
  const auto draft = Create(part, 5, Draft::Remove);
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  const TopoDS_Shape result = ZorGetShapeOfBody(draft->GetResult());
  // Faces that look straight up may be the floors of the pocket and the notch at 3 and 6, or the
  // top at 15. One between 7 and 14 would be a ledge left at the end of a hollow.
  for (TopExp_Explorer face(result, TopAbs_FACE); face.More(); face.Next())
    if (const auto place = FindPointInside(TopoDS::Face(face.Current())); place && place->Outwards.Z() > 0.99) {
      EXPECT_TRUE(place->Point.Z() < 7 || place->Point.Z() > 14) << place->Point.Z();
    }
}

// Without a sharp edge the draft hangs from the round at the foot of the boss.
TEST_F(AutoDraft, RoundedPartsLean) {
  const TopoDS_Shape sharp = Fuse(Plate, MakeCylinder({0, 0, 0}, 10, 20));
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(sharp, TopAbs_EDGE, edges);
  BRepFilletAPI_MakeFillet rounds(sharp);
  // All edges are rounded save the seam of the cylinder, which is no real edge. It is the straight
  // edge that ends near x = 10, while the plate's edges end at its corners at 50.
  for (int i = 1; i <= edges.Extent(); i++) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(edges(i)));
    const bool isSeam = edge.GetType() == GeomAbs_Line && std::abs(edge.Value(edge.LastParameter()).X()) < 49;
    if (!isSeam) rounds.Add(2, TopoDS::Edge(edges(i)));
  }
  const TopoDS_Shape part = rounds.Shape();
  const auto draft = Create(part, 5, Draft::Remove);
  EXPECT_EQ(ErrorOf([&] { EXPECT_LT(Measure(*draft, part), -500); }), "");
  // The same operator runs again as a preview. With everything round there is no line on sharp
  // edges: one on a face from which the draft hangs, and one where it ends.
  const auto scans = Preview(*draft);
  for (const std::size_t type : {0, 1, 2}) EXPECT_EQ(scans.at(type)->GetNumberOfScans(), type == 0 ? 0 : 1);
}

// Files tell how rough a part is on the average, and readers draw everything like that.
TEST_F(AutoDraft, EdgesLieOnWallsThatMeetThere) {
  // The cone leans by 13 degrees and is left alone. The groove is upright, starts 2.5 above the
  // foot, and its wall meets the cone at a slant.
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(gp_Ax2(gp::Origin(), gp::DZ()), 15, 12, 13);
  const TopoDS_Shape part = Cut(cone, MakeCylinder({12, 0, 2.5}, 3.5, 20));
  const auto draft = Create(part, 1, Draft::Remove);
  EXPECT_EQ(ErrorOf([&] { EXPECT_LT(Measure(*draft, part), -1); }), "");
  const TopoDS_Shape result = ZorGetShapeOfBody(draft->GetResult());
  // The tolerance of an edge says how far its curve may be off the faces that meet there. Large
  // ones would mean that the edges were joined to the walls by force.
  for (TopExp_Explorer edge(result, TopAbs_EDGE); edge.More(); edge.Next())
    EXPECT_LT(BRep_Tool::Tolerance(TopoDS::Edge(edge.Current())), 1e-6);
}

// The same solid with its surfaces as they are and turned into splines, which hides that they are
// planes and cylinders. The drafts must come out alike.
TEST_F(AutoDraft, SplinesLeanLikeWhatTheyStandFor) {
  const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX()), 30, 10);
  const TopoDS_Shape part = Fuse(disc, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(5, -40, 5), gp::DY()), 3, 80));
  double changes[2] = {};
  for (const bool isSpline : {false, true}) {
    const TopoDS_Shape solid = isSpline ? BRepBuilderAPI_NurbsConvert(part).Shape() : part;
    const auto draft = Create(solid, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(0));
    EXPECT_EQ(ErrorOf([&] { changes[isSpline] = Measure(*draft, solid); }), "");
  }
  // The two may differ by 0.1, and the line after this makes sure that there was a draft at all,
  // as both numbers are 0 if nothing is run.
  EXPECT_NEAR(changes[0], changes[1], 0.1);
  EXPECT_GT(changes[0], 1000);
}

// Also those at the foot of walls that are drafted by themselves, on the parting or beside it.
TEST_F(AutoDraft, FacesOfPartlyDraftedPartsHaveOrigins) {
  // One part with a parting through it and one that relies on its own ground, each turned on edge
  // about another axis.
  const struct {
    unsigned Seed;
    gp_Ax1 Axis;
    double Angle;
    bool HasParting;
  } cases[] = {{40002, gp::OY(), -M_PI / 2, true}, {41001, gp::OX(), M_PI / 2, false}};
  for (const auto& one : cases) {
    gp_Trsf upright;
    upright.SetRotation(one.Axis, one.Angle);
    ZorBody *const solid = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_Transform(MakeMachinedPart(one.Seed), upright).Shape()),
                   *const parting = one.HasParting ? MakePlane(0) : nullptr;
    const auto journal = MakeJournal();
    ZorTopData topData(TopData.GetSoftwareConfiguration(), journal);
    const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &topData, solid, 5, ZorMathDirection(0, 0, 1), Draft::Add));
    if (parting) draft->SetPartingBody(parting);
    ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "") << one.Seed;
    EXPECT_TRUE(HaveOrigins(draft->GetResult(), journal, solid, parting)) << one.Seed;
  }
}

// They are told once. The parting stays the caller's as it is.
TEST_F(AutoDraft, FacesOnThePartingAreCreatedFromIt) {
  // The disc's axis lies in the parting, and the box is cut by it at 10 above its bottom. In both
  // the new matter ends on the parting with a face.
  const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX()), 30, 10);
  for (const TopoDS_Shape& solid : {disc, MakeBox({-20, -20, -10}, {20, 20, 20})}) {
    const auto journal = MakeJournal();
    ZorTopData topData(TopData.GetSoftwareConfiguration(), journal);
    const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &topData, ZorCreateBodyFromShape(Factory, solid), 5,
                                                             ZorMathDirection(0, 0, 1), Draft::Add));
    ZorBody* const parting = MakePlane(0);
    draft->SetPartingBody(parting);
    ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
    journal->Tass();
    int created = 0;
    // Goes through the entries from the first, which null asks for, to the end, where null comes
    // back.
    for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
      const ZorQelJournal::Objects origins = entry->CastToReportItem()->GetFirstObjs();
      ASSERT_GT(origins.Size(), 0);
      // The list of origins counts from 1, so this is the first of them, and it is there as the
      // size was checked. Entries that don't start from the parting are passed over.
      if (!parting->Contains(static_cast<ZorCell*>(origins[1]))) continue;
      EXPECT_EQ(entry->CastToReportItem()->GetType(), ZorQelJournal::Creation);
      ++created;
    }
    EXPECT_EQ(created, 1);
  }
}

// Though the walls hang from their borders.
TEST_F(AutoDraft, FacesBetweenDraftsStayTheSame) {
  // Though the walls are new on both sides of them, the faces which only share a border with a
  // wall have to stay the same objects.
  const TopoDS_Shape part = Fuse(Plate, MakeBox({-20, -20, 0}, {20, 20, 20}));
  for (const auto mode : {Draft::Add, Draft::Remove}) {
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, part);
    const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &TopData, solid, 5, ZorMathDirection(0, 0, 1), mode));
    ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
    for (const ZorFace* const face : solid->GetCells<ZorFace>()) {
      const ZorMathPoint middle = face->GetSurface()->EvalPoint(face->GetInsideParam());
      // The middles of the box's walls are at 10. Besides these the plate's top is cut anew when
      // adding, as the foot gets wider, and the box's top when removing, as it shrinks. The
      // plate's own walls and bottom, at -5 and -10, have to be in the result.
      const bool isTouched = middle.Z == 10 || middle.Z == (mode == Draft::Add ? 0 : 20);
      EXPECT_EQ(draft->GetResult()->Contains(face) == 0, isTouched) << middle.Z;
    }
  }
}

// Neither where a draft was tried in vain, nor beside others: no new face lies just where an old one was.
TEST_F(AutoDraft, FacesAreNotRenewedInPlace) {
  // Area and centre serve as the mark of a face: if both agree to 1e-6 the face is taken to be the
  // same one in a new object.
  const auto propertiesOf = [](const TopoDS_Shape& iFace) {
    GProp_GProps properties;
    BRepGProp::SurfaceProperties(iFace, properties);
    return properties;
  };
  const struct {
    unsigned Seed;
    Draft::ZorAutoDraftMode Mode;
  } cases[] = {{40007, Draft::Remove}, {40028, Draft::Add}};
  for (const auto& one : cases) {
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeMachinedPart(one.Seed));
    const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &TopData, solid, 5, ZorMathDirection(0, 0, 1), one.Mode));
    ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
    TopTools_IndexedMapOfShape old, now;
    TopExp::MapShapes(ZorGetShapeOfBody(solid), TopAbs_FACE, old);
    TopExp::MapShapes(ZorGetShapeOfBody(draft->GetResult()), TopAbs_FACE, now);
    // The inner loop isn't entered for a face that is still in the result. Each of the others is
    // compared with all faces that there are now.
    for (int i = 1; i <= old.Extent(); i++)
      for (int j = 1; j <= now.Extent() && !now.Contains(old(i)); j++) {
        const GProp_GProps before = propertiesOf(old(i)), after = propertiesOf(now(j));
        EXPECT_FALSE(std::abs(before.Mass() - after.Mass()) < 1e-6 && before.CentreOfMass().Distance(after.CentreOfMass()) < 1e-6)
            << one.Seed << ", face " << i;
      }
  }
}

// Neither the parting's skins nor bodies on the way.
TEST_F(AutoDraft, LeavesNoBodiesButItsResult) {
  // A new point gets the newest tag, so all bodies so far have smaller ones. Tags whose objects
  // are gone or are no bodies give null in the cast and aren't counted.
  const auto countBodies = [this] {
    const std::uint32_t newest = ZorTemporary<ZorPoint>(Factory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
    int count = 0;
    for (std::uint32_t tag = 1; tag < newest; tag++) count += dynamic_cast<const ZorBody*>(Factory->FindObject(tag)) != nullptr;
    return count;
  };
  ZorBody *const solid = ZorCreateBodyFromShape(Factory, MakeBox({-20, -20, 0}, {20, 20, 20})), *const parting = MakePlane(5);
  const int before = countBodies();
  for (const auto mode : {Draft::Add, Draft::Remove})
    for (const bool isPreview : {false, true}) {
      std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &TopData, solid, 5, ZorMathDirection(0, 0, 1), mode));
      draft->SetPartingBody(parting);
      draft->SetPreviewOnly(isPreview);
      ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
      // A preview has a body as its result as well, so it is removed in both cases before the
      // bodies are counted. Then the operator goes, with all that it still holds.
      Factory->Remove(draft->GetResult(), 1);
      draft.reset();
      EXPECT_EQ(countBodies(), before) << static_cast<int>(mode) << isPreview;
    }
}

// One operator runs three times: a draft, a preview and a failure. The parting at 50 is above the
// box, which ends at 20. After that neither the body nor the lines of the earlier runs may be
// given out.
TEST_F(AutoDraft, FailedRunsHaveNoOlderResult) {
  const auto draft = Create(MakeBox({-20, -20, 0}, {20, 20, 20}), 5, Draft::Add);
  draft->SetPartingBody(MakePlane(5));
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  draft->SetPreviewOnly(true);
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  draft->SetPartingBody(MakePlane(50));
  EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "TopOpInAutoDraftTrimError_ERR_8109");
  EXPECT_EQ(draft->GetResult(), nullptr);
  ZorListPtrZorAutoBaseScan scans;
  draft->GetPreviewScans(scans);
  EXPECT_EQ(scans.Size(), 0);
}

// The bar stops the run at a share of its way, and the run must then clear up what it has made so
// far.
TEST_F(AutoDraft, StoppedRunsHaveNoResultAndLeaveNothing) {
  // Returning false asks for the run to stop, which happens with the first report that reaches
  // Last. With 100 that is the very last one, when the result may be ready.
  struct Bar : ZorQelProgressBar {
    explicit Bar(double iLast) : Last(iLast) {}
    bool OnProgress(double iProgress) override { return iProgress < Last; }
    double Last;
  };
  for (const double last : {5, 50, 80, 100}) {
    const auto bar = ZorHandle<ZorQelProgressBar>::Adopt(new Bar(last));  // outlives the operator
    auto draft = Create(Fuse(Plate, MakeCylinder({0, 0, 0}, 10, 20)), 5, Draft::Add);
    // Counted after Create, so that the solid's own objects are in both numbers. The operator is
    // gone before the second count.
    const int before = Factory->GetNumberOfObjects();
    draft->GetTopExtensible(1)->SetParentProgressBar(bar, 0, 100);
    EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "TopOpInterrupted");
    EXPECT_EQ(draft->GetResult(), nullptr);
    draft.reset();
    EXPECT_EQ(Factory->GetNumberOfObjects(), before) << last;
  }
}

// Not even curves of new faces on the edges of the solid, which lives on.
TEST_F(AutoDraft, GoneResultsLeaveNothing) {
  for (const bool hasParting : {false, true})
    for (const auto mode : {Draft::Add, Draft::Remove}) {
      auto draft = Create(Fuse(Plate, MakeBox({-10, -10, 0}, {10, 10, 20})), 5, mode);
      if (hasParting) draft->SetPartingBody(MakePlane(5));
      // The parting, if there is one, is made before the count and stays.
      const int before = Factory->GetNumberOfObjects();
      ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
      // Removing the result is left to the caller, and only then does the operator go. What
      // remains after both would hang on the solid.
      Factory->Remove(draft->GetResult(), 1);
      draft.reset();
      EXPECT_EQ(Factory->GetNumberOfObjects(), before) << hasParting << mode;
    }
}

// A skin that rises at a place along x. It has the riser as its first face if wanted.
TopoDS_Shape MakeStep(double iPlace, double iLow, double iHigh, bool iIsRiserFirst = false) {
  // Three pieces in the plane y = -80: low ground up to iPlace, the riser, and high ground beyond.
  // Swept over 160 they make three faces, of which the riser is the second.
  BRepBuilderAPI_MakePolygon line(gp_Pnt(-80, -80, iLow), gp_Pnt(iPlace, -80, iLow), gp_Pnt(iPlace, -80, iHigh),
                                  gp_Pnt(80, -80, iHigh));
  const TopoDS_Shape step = BRepPrimAPI_MakePrism(line.Wire(), gp_Vec(0, 160, 0));
  if (!iIsRiserFirst) return step;
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(step, TopAbs_FACE, faces);
  // A new shell with the same faces in another order, 2 before 1 and 3. The geometry doesn't
  // change.
  TopoDS_Shell turned;
  BRep_Builder().MakeShell(turned);
  for (const int face : {2, 1, 3}) BRep_Builder().Add(turned, faces(face));
  return turned;
}

// The riser of a step looks neither along the pulling direction nor against it. A wall along the step hangs from its top, or
// begins to lean at the lower level, however low it is; what lies below the parting stays.
TEST_F(AutoDraft, PartingsMayHaveSteps) {
  // The step is at x = 0, in the middle of the box. The half towards negative x stands on -2, the
  // other on 3. With the box's top at 5 the upper half is only 2 high.
  const double levels[] = {-2, 3}, half = 20, slope = std::tan(5 * M_PI / 180);
  for (const double top : {20., 5.}) {
    const TopoDS_Shape box = MakeBox({-half, -half, -20}, {half, half, top});
    // One half of the section, less what it was: 20 along x and 40 along y. The end wall leans
    // from the level on its own side. The two walls along the step lean from the lower level in
    // both halves when removing: at a height of 20 over the upper level the end is back by 17 *
    // slope, and the long walls are back by 22 * slope.
    const auto measureSlice = [&](double height, double level, Draft::ZorAutoDraftMode mode) {
      const double across = slope * (mode == Draft::Add ? top - height : level - height);
      const double along = slope * (mode == Draft::Add ? top - height : levels[0] - height);
      return (half + across) * 2 * (half + along) - half * 2 * half;
    };
    for (const auto mode : {Draft::Add, Draft::Remove}) {
      SCOPED_TRACE(std::to_string(top) + " " + std::to_string(mode));
      ZorBody *const solid = ZorCreateBodyFromShape(Factory, box), *const parting = ZorCreateBodyFromShape(
                                                                       Factory, MakeStep(0, levels[0], levels[1]));
      const auto journal = MakeJournal();
      ZorTopData topData(TopData.GetSoftwareConfiguration(), journal);
      const std::unique_ptr<Draft> draft(ZorCreateTopAutoDraft(Factory, &topData, solid, 5, ZorMathDirection(0, 0, 1), mode));
      draft->SetPartingBody(parting);
      double change = 0;
      constexpr int slices = 1000;
      // Sums thin slices for each half from its own level to the top, with the height taken in the
      // middle of each.
      for (const double level : levels)
        for (int i = 0; i < slices; i++)
          change += measureSlice(level + (i + 0.5) * (top - level) / slices, level, mode) * (top - level) / slices;
      ASSERT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, box), change, 0.01); }), "");
      EXPECT_TRUE(HaveOrigins(draft->GetResult(), journal, solid, parting));
    }
  }
}

// Whichever face comes first, as much may go from beside the step of a ball.
TEST_F(AutoDraft, PartingsMayBeginWithRisers) {
  // The ball of radius 9 is cut beside its centre by a step from -1.8 to 1.8. Only the order of
  // the parting's faces differs between the two runs.
  const TopoDS_Shape ball = MakeSphere({0, 0, 0}, 9);
  double change[2] = {};
  for (const bool isRiserFirst : {false, true}) {
    const auto draft = Create(ball, 5, Draft::Remove);
    draft->SetPartingBody(ZorCreateBodyFromShape(Factory, MakeStep(0.4, -1.8, 1.8, isRiserFirst)));
    ASSERT_EQ(ErrorOf([&] { change[isRiserFirst] = Measure(*draft, ball); }), "") << isRiserFirst;
  }
  // Makes sure that something was taken away, so that the comparison doesn't just find 0 twice.
  EXPECT_LT(change[0], -1);
  EXPECT_NEAR(change[1], change[0], 1e-3);
}

TEST_F(AutoDraft, FailedRunsCompleteTheirBar) {
  // The cone's slope of 45 degrees leaves nothing to do at 5 degrees, which shows only after a
  // search. An angle of 20 is beyond the range and is refused at the start.
  for (const double angle : {5., 20.}) {  // one fails late, one at once
    const auto bar = ZorHandle<ZorQelProgressBar>::Adopt(new ZorQelProgressBar);
    const auto draft = Create(BRepPrimAPI_MakeCone(20, 0, 20).Shape(), angle, Draft::Add);
    draft->GetTopExtensible(1)->SetParentProgressBar(bar, 0, 100);
    EXPECT_NE(ErrorOf([&] { draft->Run(); }), "");
    EXPECT_EQ(bar->GetProgress(), 100) << angle;
  }
}

// The rims from which drafts hang, none on faces, and the lines where they end.
TEST_F(AutoDraft, PreviewShowsWhereDraftsRun) {
  const TopoDS_Shape boss = MakeCylinder({0, 0, 0}, 10, 20), part = Fuse(Plate, boss);
  struct Circle {
    double Level, Radius;
  };
  // The lines where drafts end are circles on the ground: 20 below the rim the radius is 10 + 20 *
  // slope = 11.75, and when matter is removed it is 8.25 at the top.
  const double slope = std::tan(5 * M_PI / 180);
  // Top and bottom of the other solid have no image.
  gp_Trsf aside;
  aside.SetTranslation(gp_Vec(200, 0, 0));
  TopoDS_Compound twisted;
  BRep_Builder().MakeCompound(twisted);
  BRep_Builder().Add(twisted, part);
  BRep_Builder().Add(twisted, MakeTwistedBlock().Moved(aside));
  // A disc as a plate of 5, with its lower border rounded by 2 below, and a post of 20 on it, so
  // that the rim for removing is at z = 5.
  const TopoDS_Shape disc = MakeCylinder({0, 0, 0}, 30, 5), post = MakeCylinder({0, 0, 5}, 10, 20);
  BRepFilletAPI_MakeFillet foot(disc);
  for (TopExp_Explorer edge(disc, TopAbs_EDGE); edge.More(); edge.Next())
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current())); curve.Value(1).Z() == 0)
      foot.Add(2, TopoDS::Edge(edge.Current()));
  // Lines holds the circles for the three kinds in their order, each kind in the order in which
  // the scans come. The ball has no sharp edge: its lines are where the surface leans by 5
  // degrees, at 20 * sin 5 = 1.743 and a radius of 19.924, and the planes that touch it there meet
  // at 20 / cos 5 = 20.076.
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    std::optional<double> Parting;
    bool IsOnBothSides;
    std::vector<Circle> Lines[3];
    Draft::ZorAutoDraftMode Mode = Draft::Add;
  } cases[] = {
      {"on a plate", part, {}, false, {{{20, 10}}, {}, {{0, 10 + 20 * slope}}}},
      {"beside faces that can't be meshed", twisted, {}, false, {{{20, 10}}, {}, {{0, 10 + 20 * slope}}}},
      {"without ground", boss, {}, false, {{}, {}, {}}, Draft::Remove},
      {"above a parting", boss, 0, false, {{{20, 10}}, {}, {{0, 10 + 20 * slope}}}},
      {"above a parting that misses it by a hair", boss, -5e-5, false, {{{20, 10}}, {}, {{0, 10 + 20 * slope}}}},
      {"removed there", boss, -5e-5, false, {{{0, 10}}, {}, {{20, 10 - 20 * slope}}}, Draft::Remove},
      {"removed from a rounded plate",
       Fuse(foot.Shape(), post),
       {},
       false,
       {{{5, 10}}, {}, {{25, 10 - 20 * slope}}},
       Draft::Remove},
      {"removed from one on a parting",
       Fuse(foot.Shape(), post),
       0,
       false,
       {{{5, 10}}, {}, {{25, 10 - 20 * slope}}},
       Draft::Remove},
      {"removed from what touches the parting",
       Fuse(Fuse(disc, post), MakeSphere({0, 0, 0}, 10)),
       -10,
       false,
       {{{5, 10}}, {}, {{25, 10 - 20 * slope}}},
       Draft::Remove},
      {"on both sides", boss, 10, true, {{{20, 10}, {0, 10}}, {}, {{10, 10 + 10 * slope}}}},
      {"of a tube on both sides",
       Cut(MakeCylinder({0, 0, 0}, 20, 20), MakeCylinder({0, 0, -1}, 10, 22)),
       10,
       true,
       {{{20, 10}, {20, 20}, {0, 10}, {0, 20}}, {}, {{10, 20 + 10 * slope}, {10, 10 - 10 * slope}}}},
      {"removed on both sides",
       boss,
       10,
       true,
       {{{10, 10}, {10, 10}}, {}, {{20, 10 - 10 * slope}, {0, 10 - 10 * slope}}},
       Draft::Remove},
      {"of a ball on both sides", MakeSphere({0, 0, 0}, 20), 0, true, {{}, {{1.743, 19.924}, {-1.743, 19.924}}, {{0, 20.076}}}},
  };
  for (const auto& one : cases) {
    const auto draft = Create(one.Solid, 5, one.Mode);
    if (one.Parting) draft->SetPartingBody(MakePlane(*one.Parting));
    if (one.IsOnBothSides) draft->ActivateBothSidesMode();
    const auto scans = Preview(*draft);
    // A preview still has a body as result, but an empty one without domains.
    EXPECT_EQ(draft->GetResult()->GetNumberOfDomains(), 0);
    for (std::size_t type = 0; type < 3; type++) {
      const std::unique_ptr<ZorAutoBaseScan>& lines = scans.at(type);
      const std::vector<Circle>& expected = one.Lines[type];
      // The lines are indexed below by their number, so the test can't go on if there are more
      // than expected.
      ASSERT_EQ(lines->GetNumberOfScans(), std::ssize(expected)) << one.Name << type;
      for (int line = 1; line <= lines->GetNumberOfScans(); line++) {
        const Circle& circle = expected[static_cast<std::size_t>(line) - 1];
        EXPECT_GT(lines->GetNumberOfPointsInScan(line), 50);
        for (int i = 1; i <= lines->GetNumberOfPointsInScan(line); i++) {
          ZorMathPoint point;
          ZorMathVector normal;
          lines->GetPoint(line, i, point, normal);
          EXPECT_NEAR(point.Z, circle.Level, 3e-3) << one.Name;
          EXPECT_NEAR(std::hypot(point.X, point.Y), circle.Radius, 0.05) << one.Name;
        }
      }
    }
  }
}

// At the ends of a groove there are half discs, where both edges join the same vertices.
TEST_F(AutoDraft, PreviewShowsRimsOfRoundGrooves) {
  // Half of the cylinder is above the plate's top and cuts nothing. The groove ends within the
  // plate, at x = -20 and 20, with upright half discs.
  const TopoDS_Shape groove = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-20, 0, 0), gp::DX()), 5, 40);
  const auto scans = Preview(*Create(Cut(Plate, groove), 5, Draft::Add));
  EXPECT_EQ(scans.at(0)->GetNumberOfScans(), 1);
  EXPECT_EQ(scans.at(2)->GetNumberOfScans(), 1);
}

// A tip at the lid's rim is so small that the triangle there is none.
TEST_F(AutoDraft, TinyTrianglesAreNoObstacles) {
  // The lid's outline has a tip 0.001 wide and 0.0005 high in the middle of one side.
  constexpr double tip = 0.0005;
  BRepBuilderAPI_MakePolygon rim;
  for (const gp_Pnt& corner : {gp_Pnt(-20, -20, 5), gp_Pnt(20, -20, 5), gp_Pnt(20, 20, 5), gp_Pnt(tip, 20, 5),
                               gp_Pnt(0, 20 + tip, 5), gp_Pnt(-tip, 20, 5), gp_Pnt(-20, 20, 5)})
    rim.Add(corner);
  rim.Close();
  const TopoDS_Shape lid = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(rim.Wire()).Face(), gp_Vec(0, 0, 5)).Shape();
  const auto draft = Create(Fuse(Fuse(Plate, MakeCylinder({0, 0, 0}, 10, 6)), lid), 5, Draft::Add);
  draft->SetPreviewOnly(true);
  // Has to exist before the run, as it gathers what is printed while it lives. The message looked
  // for is the one about a triangle that can't be used.
  const CapturedOutput output;
  EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "");
  EXPECT_EQ(output.Get().find("Triangle invalide"), std::string::npos);
}

// Between two lids there is a slit narrower than triangles. Older levels halve the way between its sides once, and miss it.
TEST_F(AutoDraft, OlderLevelsMissNarrowSlits) {
  // Two feet at the borders carry two lids, which leave a slit from y = -1 to 0.2 between them. A
  // draft that falls through it to the plate has a line of its own there.
  TopoDS_Shape part = Fuse(Plate, Fuse(MakeBox({-20, -20, 0}, {20, -17, 3}), MakeBox({-20, 17, 0}, {20, 20, 3})));
  part = Fuse(part, Fuse(MakeBox({-20, -20, 3}, {20, -1, 6}), MakeBox({-20, 0.2, 3}, {20, 20, 6})));
  for (const bool isOlder : {true, false}) {
    const int level = isOlder ? ZorQelVersionLevel_AutoDraft_R19SP3 - 1 : ZorQelVersionLevel_AutoDraft_R19SP4;
    TopData = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level)));
    EXPECT_EQ(Preview(*Create(part, 5, Draft::Add)).at(2)->GetNumberOfScans(), isOlder ? 1 : 2);
  }
}

// The text that the run prints is part of what is kept: these lines have to be there, and that
// about both sides only if the mode is on.
TEST_F(AutoDraft, TellsHowItLooksForLines) {
  const TopoDS_Shape boss = MakeCylinder({0, 0, 0}, 10, 20);
  for (const bool isOnBothSides : {false, true}) {
    const auto draft = Create(boss, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(10));
    if (isOnBothSides) draft->ActivateBothSidesMode();
    draft->SetPreviewOnly(true);
    const CapturedOutput output;
    ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
    const std::string text = output.Get();
    EXPECT_EQ(text.find("> Initiate BothSides Mode\n< ") != std::string::npos, isOnBothSides);
    for (const char* const line : {"  WorkingPolyhedron : ", " triangles\nlomzy FrontiersExtractor Iter = ", "\n Time CPU"})
      EXPECT_NE(text.find(line), std::string::npos) << line;
  }
}

// In debug mode the lines themselves are told, and which triangles they run between; what the run works on may stay, and strips
// that aren't sewn are shown by the error.
TEST_F(AutoDraft, ShowsWhatItWorksOn) {
  const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX()), 30, 10);
  struct Report {
    std::string Text;
    int ObjectsLeft;
    ZorListPtrZorFace Shown;
  };
  // Runs once with one switch set and gives back what was printed, how many objects are left and
  // which faces an error showed. The count starts after the solid and the parting are made.
  const auto run = [&](const char* iSwitch) {
    Report report;
    auto draft = Create(disc, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(0));
    const int before = Factory->GetNumberOfObjects();
    const CapturedOutput output;
    // The switches are variables of the whole process, so they are set just for the run and taken
    // back below. The catch makes sure that this is also reached when the run fails.
    for (const char* const variable : {"ZorMathDebugMode", iSwitch}) setenv(variable, "1", 1);
    try {
      draft->Run();
      Factory->Remove(draft->GetResult(), 1);
    } catch (ZorXHContext& caught) {
      ZorListPtr<ZorQelDiagnosis> diagnoses;
      static_cast<const ZorTopOpInError*>(caught.Get())->GetDiagnosisList(diagnoses, 1);
      ZorListPtrZorBody bodies, others;
      for (const ZorQelDiagnosis* const diagnosis : diagnoses) diagnosis->GetLocation(bodies, others, 1);
      for (const ZorBody* const body : bodies) report.Shown.Append(body->GetCells<ZorFace>());
    }
    // The operator goes while the switches are still set, so that what it does at its end follows
    // them as well. The objects are counted after that.
    draft.reset();
    for (const char* const variable : {"ZorMathDebugMode", iSwitch}) unsetenv(variable);
    report.Text = output.Get();
    report.ObjectsLeft = Factory->GetNumberOfObjects() - before;
    return report;
  };
  // The first run has a switch that isn't one of those looked at here, and shows what debug mode
  // prints by itself: no single lines. Only the switch for the frontier adds them.
  const char* const line = "  * line (";
  const Report usual = run("ZorAutoFilletNothing"), lines = run("ZorAutoBaseFrontier");
  EXPECT_EQ(usual.Text.find(line), std::string::npos);
  for (const char* const text : {line, "  > Movable polygon\n"}) EXPECT_NE(lines.Text.find(text), std::string::npos) << text;
  EXPECT_EQ(lines.ObjectsLeft, 0);
  EXPECT_EQ(usual.ObjectsLeft, 0);
  // With this switch objects remain although the result was removed and the operator is gone,
  // whereas the two runs above leave none.
  EXPECT_GT(run("ZorAutoFilletNoClean").ObjectsLeft, 0);

  const ZorListPtrZorFace strips = run("ZorAutoFilletNoSewing").Shown;
  EXPECT_GT(strips.Size(), 2);  // one on each side of the disc, and corners
  for (const ZorFace* const strip : strips) {
    ZorMathDirection normal;
    ASSERT_TRUE(strip->GetNormal(strip->GetInsideParam(), normal));
    // The strips lean by the angle whichever way they look, so the normal's part along the pull is
    // compared without its sign.
    EXPECT_NEAR(std::abs(normal.Z), std::sin(5 * M_PI / 180), 1e-3);
  }
}

// A plate of ten metres is the same as one of ten centimetres, or of a millimetre.
TEST_F(AutoDraft, SolidsMayHaveAnySize) {
  // Points of the lines and volumes are brought back to the size of the model by the scale and its
  // cube, and then compared with the same numbers.
  const TopoDS_Shape boss = Fuse(Plate, MakeCylinder({0, 0, 0}, 10, 20));
  for (const double scale : {0.01, 100.}) {
    gp_Trsf sized;
    sized.SetScale(gp::Origin(), scale);
    const TopoDS_Shape part = BRepBuilderAPI_Transform(boss, sized, true).Shape();
    const auto scans = Preview(*Create(part, 5, Draft::Add));
    for (const std::size_t type : {0, 2}) {
      ZorAutoBaseScan& scan = *scans.at(type);
      ASSERT_EQ(scan.GetNumberOfScans(), 1);
      // The number of points must not follow the size: a fixed distance between them would give
      // very many on the large part and too few on the small one.
      const int count = scan.GetNumberOfPointsInScan(1);
      EXPECT_GT(count, 30) << scale;
      EXPECT_LT(count, 3000) << scale;
      const double radius = type == 0 ? 10 : 10 + 20 * std::tan(5 * M_PI / 180);
      for (int i = 1; i <= count; i++) {
        ZorMathPoint point;
        ZorMathVector normal;
        scan.GetPoint(1, i, point, normal);
        EXPECT_NEAR(std::hypot(point.X, point.Y) / scale, radius, 0.4) << scale;
      }
    }
    EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*Create(part, 5, Draft::Add), part) / std::pow(scale, 3), 1163.539, 0.01); }), "")
        << scale;
  }
  // What ends strips reaches over all of them.
  const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX()), 30 * 400, 10 * 400);
  const auto draft = Create(disc, 5, Draft::Add);
  draft->SetPartingBody(MakePlane(0));
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*draft, disc) / std::pow(400, 3), 3157.6, 1); }), "");
}

TEST_F(AutoDraft, PreviewBodiesShowScansThatNobodyTook) {
  const std::unique_ptr<ZorTopVLXAutoDraft> draft(
      ZorCreateTopVLXAutoDraft(Factory, &TopData, ZorCreateBodyFromShape(Factory, Fuse(Plate, MakeCylinder({0, 0, 0}, 10, 20))),
                               5, ZorMathDirection(0, 0, 1), Draft::Add));
  draft->SetPreviewOnly(true);
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  // Counts the objects that a call adds, whatever kind they are.
  const auto countNew = [&] {
    const int before = Factory->GetNumberOfObjects();
    draft->CreatePreviewBodies();
    return Factory->GetNumberOfObjects() - before;
  };
  // Two empty bodies serve as marks: what was created between them has tags between theirs. The
  // loop leaves out both marks themselves.
  const long first = Factory->CreateBody()->GetPersistentTag();
  EXPECT_GT(countNew(), 100);  // among them an edge for each point
  std::vector<ZorBody::Color> colors;
  for (long tag = first + 1, last = Factory->CreateBody()->GetPersistentTag(); tag < last; tag++)
    if (const auto* const body = static_cast<ZorBody*>(Factory->FindObject(tag, ZorType::Body)))
      colors.push_back(body->GetColor());
  // One body for each kind of line, in the order of the scans, told apart by colour.
  EXPECT_EQ(colors, (std::vector<ZorBody::Color>{{0, 0, 15}, {0, 15, 0}, {15, 8, 0}}));
  ZorListPtrZorAutoBaseScan scans;
  // Asking for the scans hands them over, so they have to be deleted here. Afterwards the operator
  // has none left, and preview bodies can't be made from them any more.
  draft->GetPreviewScans(scans);
  for (ZorAutoBaseScan* const scan : scans) delete scan;
  EXPECT_EQ(countNew(), 0);
}

// Though without a parting all of these walls could be drafted at one go.
TEST_F(AutoDraft, BothSidesAreOnlyPreviewed) {
  // Two low boxes on the plate, which without the mode would be plain bosses on a ground. With it
  // the full run fails and has no result.
  const TopoDS_Shape part = Fuse(Fuse(Plate, MakeBox({-20, -5, 0}, {-10, 5, 4})), MakeBox({10, -5, 0}, {20, 5, 4}));
  const auto draft = Create(part, 5, Draft::Add);
  draft->ActivateBothSidesMode();
  EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "TopOpInAutoDraftNoDraftCouldBeCreated_ERR_8103");
  EXPECT_EQ(draft->GetResult(), nullptr);
}

// The same box with and without a void, cut by a parting at 12. The void makes even the preview
// fail, and the text tells that it was the body that didn't suit.
TEST_F(AutoDraft, BothSidesNeedSolidsWithoutVoids) {
  const TopoDS_Shape box = MakeBox({-20, -20, 0}, {20, 20, 20});
  for (const bool isHollow : {false, true}) {
    const auto draft = Create(isHollow ? Cut(box, MakeBox({-5, -5, 5}, {5, 5, 10})) : box, 5, Draft::Add);
    draft->SetPartingBody(MakePlane(12));
    draft->ActivateBothSidesMode();
    draft->SetPreviewOnly(true);
    const CapturedOutput output;
    EXPECT_EQ(ErrorOf([&] { draft->Run(); }), isHollow ? "TopOpIntRibbonInternalError" : "");
    EXPECT_EQ(output.Get().find("Input Body invalide\n") != std::string::npos, isHollow);
  }
}

// The parting at -5 cuts the plate, so its walls have something to draft on both sides, while the
// frustum leans already and is merely told of.
TEST_F(AutoDraft, ExistingDraftsAreNoHindranceOnBothSides) {
  const auto draft = Create(Fuse(Plate, MakeFrustum()), 5, Draft::Add);
  draft->SetPartingBody(MakePlane(-5));
  draft->ActivateBothSidesMode();
  draft->SetPreviewOnly(true);
  draft->SetWarningMode(701);
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  EXPECT_EQ(WarningsOf(*draft), "TopOpInAutoDraftExistingDraft_8110");
  ZorListPtrZorAutoBaseScan scans;
  draft->GetPreviewScans(scans);
  ASSERT_EQ(scans.Size(), 3);
  for (ZorAutoBaseScan* const scan : scans) delete scan;
}

// Each boss and pocket for itself, with whatever stands on it, though they crowd on one ground. A hole goes through.
TEST_F(AutoDraft, ManyFeaturesOnOneGround) {
  TopoDS_Shape part = Plate;
  double added = 0;
  const double lean = std::tan(5 * M_PI / 180), height = 4;
  // The frustum less the cylinder: with L = lean * height that is pi * height * (r * L + L^2 / 3).
  // A negative sign stands for a pocket that narrows, where the result is the negative change of
  // the hole. For a radius of 3 the two are 13.71 and -12.68.
  const auto widen = [&](double iRadius, double iSign) {  // of a cylinder
    return M_PI * height * (iSign * iRadius * lean * height + lean * lean * height * height / 3);
  };
  for (int row = 0; row < 3; row++)
    for (int column = 0; column < 4; column++) {
      // Seven apart with radii of 3, so there is just 1 between neighbours, and a boss grows by
      // 0.35 at its foot. Bosses and pockets take turns as on a chessboard, six of each.
      const gp_Pnt foot(7 * column - 10, 7 * row - 10, 0);
      if ((row + column) % 2 == 0) {
        part = Fuse(part, MakeCylinder(foot, 3, height));
        added += widen(3, 1);
      } else {
        part = Cut(part, MakeCylinder({foot.X(), foot.Y(), -height}, 3, 2 * height));
        // The hole gets smaller when matter is added, so widen gives a negative number and taking
        // it off raises the sum.
        added -= widen(3, -1);
      }
    }
  // A boss on a boss: the upper one has the lower one's top as its ground. The plate's void-free
  // corner at (30, 30) is far enough from the pattern.
  const TopoDS_Shape low = MakeCylinder({30, 30, 0}, 10, height), high = MakeCylinder({30, 30, height}, 5, height);
  part = Fuse(Fuse(part, low), high);
  added += widen(10, 1) + widen(5, 1);
  EXPECT_EQ(ErrorOf([&] { EXPECT_NEAR(Measure(*Create(part, 5, Draft::Add), part), added, 0.01); }), "");
}

// The plate has 12 sharp edges, the boss 2 circles of 2 edges each, drafted or not.
TEST_F(AutoDraft, ReportsHowItsResultCompares) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, Fuse(Plate, MakeCylinder({0, 0, 0}, 10, 20)));
  const std::unique_ptr<Draft> draft(
      ZorCreateTopVLXAutoDraft(Factory, &TopData, solid, 5, ZorMathDirection(0, 0, 1), Draft::Add));
  // Compares the operator's result with a recorded body by way of a journal and gives back the
  // report. A null body stands for a record without one.
  const auto compare = [&](ZorBody* recorded, bool& oIsSame) {
    std::ostringstream text;
    ZorQelOutput report(&text);
    ZorTopCheckJournal journal(recorded);
    oIsSame = draft->ValidateTopOutput(&journal, report);
    return text.str();
  };
  const auto check = [&](int code) {
    std::ostringstream text;
    ZorQelOutput report(&text);
    EXPECT_EQ(draft->CheckOutput(report), code);
    return text.str();
  };
  // Without a run and without a record the same two lines come twice, once for each of the two
  // checks, and both fail.
  const std::string nothing = "<** No computed result\n<** No expected result to compared with result\n",
                    counts = "Number of sharp edges in result = 16\nNumber of sharp edges in reference = 16\n";
  bool isSame = true;
  EXPECT_EQ(compare(nullptr, isSame), nothing + "   BodyMapping : KO\n" + nothing + "   VLXCheckData : KO\n");
  EXPECT_FALSE(isSame);
  EXPECT_EQ(check(2), "<** No Result\n   BodyResult existence : KO\n");
  ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "");
  EXPECT_EQ(check(0), "   BodyResult existence : OK\n");
  EXPECT_NE(compare(draft->GetResult(), isSame).find(counts + "   VLXCheckData : OK\n"), std::string::npos);
  EXPECT_TRUE(isSame);
  // The undrafted solid has as many sharp edges as the result, so the count agrees, yet the
  // comparison as a whole has to find the two different.
  EXPECT_NE(compare(solid, isSame).find(counts), std::string::npos);
  EXPECT_FALSE(isSame);
}

// Sets everything that a record can hold here: a slanting direction, a parting, a kept face and
// both modes. Nothing is run.
TEST_F(AutoDraft, ComesBackFromItsRecord) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {40, 40, 20}));
  const std::unique_ptr<Draft> draft(
      ZorCreateTopAutoDraft(Factory, &TopData, solid, 3, ZorMathDirection(0, 0.6, 0.8), Draft::Remove));
  ZorBody* const parting = MakePlane(10);
  draft->SetPartingBody(parting);
  draft->AddKeepFace(CellOf<ZorFace>(solid, 2));
  draft->ActivateBothSidesMode();
  draft->SetPreviewOnly(true);
  const std::vector<std::byte> bytes = Write(*draft);
  const std::unique_ptr<Draft> loaded = Load(bytes);
  ASSERT_NE(loaded, nullptr);
  // Equal dumps show that the settings came back, and equal bytes from a second writing that
  // nothing was lost or added on the way.
  EXPECT_EQ(DumpOf(*loaded), DumpOf(*draft));
  EXPECT_EQ(Write(*loaded), bytes);
  // The bodies looked at are the caller's own ones and not those that were loaded: they have their
  // names and colours by now.
  EXPECT_STREQ(solid->GetName(), "InputBody");
  EXPECT_STREQ(parting->GetName(), "PartingBody");
  EXPECT_EQ(solid->GetColor(), (ZorBody::Color{15, 15, 15}));
  EXPECT_EQ(parting->GetColor(), (ZorBody::Color{0, 9, 0}));
  // Records cut off after every seventh byte, from none at all up to nearly the whole. Each only
  // has to be read without harm. What comes back, null or not, is dropped at once.
  for (std::size_t size = 0; size < bytes.size(); size += 7) Load(std::span(bytes).first(size));  // harmless, whatever it gives
}

// Two operators that differ in nearly all settings: one on its own ground, the other with a
// parting, a kept wall and the other mode.
TEST_F(AutoDraft, GivesTheSameInAnotherProcess) {
  const auto draft = Create(Fuse(Plate, MakeCylinder({0, 0, 0}, 10, 20)), 5, Draft::Add);
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({-20, -20, 0}, {20, 20, 20}));
  const std::unique_ptr<Draft> parted(
      ZorCreateTopAutoDraft(Factory, &TopData, solid, 3, ZorMathDirection(0, 0, 1), Draft::Remove));
  parted->SetPartingBody(MakePlane(5));
  for (ZorFace* const face : solid->GetCells<ZorFace>())
    if (face->GetSurface()->EvalPoint(face->GetInsideParam()).X == 20) parted->AddKeepFace(face);
  const std::string report = ReplayElsewhere([&] {
    draft->Run();
    parted->Run();
  });
  // An empty report means that the program for the replay wasn't there, so the test is skipped
  // instead of failed. Otherwise both runs have to be counted as the same.
  if (report.empty()) GTEST_SKIP() << "example-replay is not built";
  EXPECT_EQ(report, "2 the same, 0 different, 0 refused");
}

}  // namespace
