/*
 * Shows what options of the auto-fillet operator change, each on a solid where the difference can
 * be measured. A table holds the solid, the radius, the settings common to both runs, the option
 * and a predicate. The loop at the end rounds the solid without and with the option and hands both
 * outcomes to the predicate. Each run records an operator in a stream, loads it again and sets the
 * options on the loaded one. Predicates see no more than the shape, the counts of faces and sharp
 * edges, and the ids of the warnings.
 */
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <functional>
#include <gp_Pln.hxx>
#include <set>

#include "ZorTopSingleAutoFillet.h"
#include "support/OpenSkin.h"
#include "support/Operators.h"
#include "support/SharpEdges.h"
#include "support/Solids.h"

namespace {

using Fillet = ZorTopSingleAutoFillet;

class FilletOptions : public Operators {
 protected:
  struct Outcome {
    TopoDS_Shape Rounded;
    int Faces = 0, Sharp = 0;  // no face without a result
    std::set<std::string> Warnings;
  };
  // One pass, which callers get from a record.
  Outcome Round(const TopoDS_Shape& iSolid, double iRadius, const std::function<void(Fillet&)>& iSet) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, iSolid);
    const std::unique_ptr<ZorTopVLXAutoFillet> recorded(ZorCreateTopVLXAutoFillet(Factory, &Data, body, iRadius, iRadius));
    recorded->SetDoNotForceParanoidMode();
    ZorQelStream written(Factory);
    recorded->WriteInput(written);
    const std::vector<std::byte> bytes(written.GetBytes().begin(), written.GetBytes().end());
    ZorQelStream read(bytes, Factory);
    const std::unique_ptr<Fillet> fillet(static_cast<Fillet*>(ZorLoadTopSingleAutoFillet(read)));
    fillet->SetWarningMode(701);
    // Set after loading, so that an option takes effect whether or not the stream could carry it.
    iSet(*fillet);
    // Nothing may be thrown, not even for an unsound solid, which has to show up as a warning
    // instead. A failure here doesn't end the pass.
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "");
    Outcome outcome;
    // Without a body, or with one that has no domains, the counts stay 0. The first case for full
    // success relies on that.
    if (const ZorBody* const result = fillet->GetResult(); result && result->GetNumberOfDomains() > 0) {
      const TopoDS_Shape rounded = ZorGetShapeOfBody(result);
      // Replaces the whole outcome, including its warnings, and so has to come before they are
      // gathered.
      outcome = {rounded, result->GetCells(2).Size(), CountSharpEdges(rounded, 1e-3), {}};
    }
    if (const auto warning = ZorHandle<ZorTopOpInError>::Adopt(fillet->GetWarning())) {
      ZorListPtr<ZorQelDiagnosis> diagnoses;
      warning->GetDiagnosisList(diagnoses, 1);
      for (const ZorQelDiagnosis* const one : diagnoses) outcome.Warnings.insert(one->GetMsgId());
    }
    return outcome;
  }

  const ZorHandle<ZorSoftwareConfiguration> Configuration =
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  // Initialized from Configuration, which therefore has to be declared first.
  ZorTopData Data{Configuration};
};

// Its floor is 8 wide at one end and 20 at the other.
TopoDS_Shape MakeSlotThatWidens() {
  // Two fillets of radius 5 need 10 between the walls. The width is 8 + 12 * y / 100, so they have
  // room side by side from about y = 16.7 on. The prism ends at z = 70, above the top of the block
  // at 50, which leaves the slot open.
  BRepBuilderAPI_MakePolygon floor({46, 0, 30}, {54, 0, 30}, {60, 100, 30}, {40, 100, 30}, true);
  return Cut(MakeBox({0, 0, 0}, {100, 100, 50}),
             BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(floor.Wire()), gp_Vec(0, 0, 40)).Shape());
}

// A ball that rolls along a straight edge between planes leaves a cylinder, so the count tells
// fillets made by balls from blends.
int CountCylinders(const TopoDS_Shape& iShape) {
  int cylinders = 0;
  for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next())
    cylinders += BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Cylinder;
  return cylinders;
}

// Each with a solid on which a caller sees the difference.
TEST_F(FilletOptions, ChangeWhatComesOut) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 100, 50}), cube = MakeBox({0, 0, 0}, {100, 100, 100});
  // A ball of radius 5 is 10 across. The wall is 6 thick, the pocket 8 wide and the ring 30 - 24 =
  // 6 thick, so fillets from both sides would overlap. The notch has room, but convex and concave
  // edges meet at its corners.
  const TopoDS_Shape wall = Fuse(block, MakeBox({40, 0, 50}, {46, 100, 80})),
                     pocket = Cut(block, MakeBox({40, 20, 20}, {48, 80, 50})),
                     notch = Cut(block, MakeBox({60, 60, 20}, {100, 100, 50})),
                     ring = Fuse(block, Cut(MakeCylinder({50, 50, 50}, 30, 30), MakeCylinder({50, 50, 50}, 24, 30)));
  BRepFilletAPI_MakeFillet rounding(cube);
  // This edge already has the radius that the case "mute 1" asks for, which brings the warning
  // about an existing fillet.
  rounding.Add(5, TopoDS::Edge(TopExp_Explorer(cube, TopAbs_EDGE).Current()));
  const std::string few = "TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128", noBlend = "TopOpInAutoFilletNoBlend_8152",
                    same = "TopOpInAutoFilletExistingSameRadiusFillet_6122", unsound = "TopOpIntInvalidInput";
  const auto nothing = [](Fillet&) {};
  const auto hasBlends = [](const Outcome& without, const Outcome& with) {  // but for a narrow floor, which gets a full round
    // If no cylinder is left, a single one in the other outcome is enough. If one is left, it
    // takes at least five.
    return CountCylinders(without.Rounded) > 4 * CountCylinders(with.Rounded) && with.Sharp == 0;
  };
  const auto useFirstVersion = [](Fillet& fillet) { fillet.ForceAutoFilletV1(); };
  const auto isBottom = [](const TopoDS_Face& face) {
    // Plane() needs a planar face, which holds for the stepped cube. The location of a level plane
    // has the height of the whole face, which tells the bottom at 0 from the levels 50 and 100.
    const gp_Pln plane = BRepAdaptor_Surface(face).Plane();
    return plane.Axis().IsParallel(gp::OZ(), 0.1) && plane.Location().Z() < 1;
  };
  // Lets the predicate of the first skin pick just the first face it is shown. OpenSkin runs while
  // the table is being built, so the counter has to exist by then.
  int faces = 0;
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Radius;
    // Before applies to both runs, so that Option remains the sole difference between them.
    std::function<void(Fillet&)> Before, Option;
    std::function<bool(const Outcome& without, const Outcome& with)> IsSeen;
  } cases[] = {
      {"enhanced management of hard zones", wall, 5, nothing, [](Fillet& fillet) { fillet.UseEnhancedHardZonesManagement(true); },
       [](const Outcome& without, const Outcome& with) { return without.Sharp == 0 && with.Sharp > 0; }},
      {"first version", wall, 5, nothing, useFirstVersion,
       [](const Outcome& without, const Outcome& with) { return without.Sharp == 0 && with.Sharp > 0; }},
      {"fitting of ribbons", MakeSlotThatWidens(), 5, useFirstVersion, [](Fillet& fillet) { fillet.FitTrimRibbon(true); },
       [](const Outcome& without, const Outcome& with) { return without.Faces < with.Faces && with.Sharp == 0; }},
      {"blends", pocket, 5, nothing, [](Fillet& fillet) { fillet.UseBlendForLinearZones(true); }, hasBlends},
      {"blends round corners of both convexities", notch, 5, nothing, [](Fillet& fillet) { fillet.UseBlendForLinearZones(true); },
       hasBlends},
      {"balls where no blend is possible",
       Fuse(Cut(MakeBox({0, 0, 0}, {100, 60, 12}), MakeCylinder({75, 30, -1}, 10, 50)), MakeCylinder({30, 30, 0}, 15, 30)), 2,
       nothing, [](Fillet& fillet) { fillet.UseBlendForLinearZones(true); },
       [&](const Outcome& without, const Outcome& with) {
         // The warning alone isn't a failure: balls have to step in, so that no edge stays sharp.
         return !without.Warnings.contains(noBlend) && with.Warnings.contains(noBlend) && with.Sharp == 0;
       }},
      {"no such warning where all are blends", cube, 5, nothing, [](Fillet& fillet) { fillet.UseBlendForLinearZones(true); },
       [&](const Outcome&, const Outcome& with) { return CountCylinders(with.Rounded) == 0 && with.Warnings.empty(); }},
      {"blends of a skin", OpenSkin(cube, [&](const TopoDS_Face&) { return ++faces == 1; }), 5, nothing,
       [](Fillet& fillet) { fillet.UseBlendForLinearZones(true); },
       [](const Outcome& without, const Outcome& with) {
         // A cube without one face keeps 5 faces, the 8 edges between them and 4 whole corners: 5
         // + 8 + 4 = 17. The 4 edges of the opening have a single face each and get no fillet.
         return CountCylinders(without.Rounded) == 8 && CountCylinders(with.Rounded) == 0 && with.Sharp == 0 && with.Faces == 17;
       }},
      {"small blends of a skin with a step", OpenSkin(Cut(cube, MakeBox({0, 50, 50}, {100, 100, 100})), isBottom), 2, nothing,
       [](Fillet& fillet) { fillet.UseBlendForLinearZones(true); },
       [](const Outcome&, const Outcome& with) { return with.Warnings.empty() && CountCylinders(with.Rounded) == 0; }},
      {"groups sewn one by one", wall, 5, nothing, [](Fillet& fillet) { fillet.SewOnlyOneByOne(true); },
       [](const Outcome& without, const Outcome& with) { return without.Sharp == 0 && with.Sharp > 0; }},
      {"full success only", wall, 5, useFirstVersion, [](Fillet& fillet) { fillet.SetFullSuccessOnly(true); },
       [](const Outcome& without, const Outcome& with) { return without.Faces > 0 && with.Faces == 0; }},
      {"full success only, which leaves faces of one surface apart", ring, 5, nothing,
       [](Fillet& fillet) { fillet.SetFullSuccessOnly(true); },
       [](const Outcome& without, const Outcome& with) {
         // More faces around the same volume: the surface is merely divided differently.
         return with.Faces > without.Faces && std::abs(VolumeOf(with.Rounded) - VolumeOf(without.Rounded)) < 0.01;
       }},
      {"mute 1", rounding.Shape(), 5, nothing, [](Fillet& fillet) { fillet.SetMute(1); },
       [&](const Outcome& without, const Outcome& with) {
         return without.Warnings.contains(same) && !with.Warnings.contains(same);
       }},
      {"mute 1 still tells of edges", wall, 5, useFirstVersion, [](Fillet& fillet) { fillet.SetMute(1); },
       [&](const Outcome& without, const Outcome& with) {
         // Mute 1 hides the hint about an existing radius but not the news that fillets are
         // lacking. Mute 2, in the next case, hides that as well.
         return without.Warnings.contains(few) && with.Warnings.contains(few);
       }},
      {"mute 2", wall, 5, useFirstVersion, [](Fillet& fillet) { fillet.SetMute(2); },
       [&](const Outcome& without, const Outcome& with) { return without.Warnings.contains(few) && with.Warnings.empty(); }},
      {"paranoid mode", MakeTwistedBlock(), 0.5, [](Fillet& fillet) { fillet.SetPreviewOnly(true); },
       [](Fillet& fillet) { fillet.ForceParanoidMode(); },
       [&](const Outcome& without, const Outcome& with) {
         // The twisted block is reported as invalid input once the mode is on. The sound cube in
         // the next case has to pass the same check without a warning.
         return !without.Warnings.contains(unsound) && with.Warnings.contains(unsound);
       }},
      {"paranoid mode on a sound solid", cube, 5, nothing, [](Fillet& fillet) { fillet.ForceParanoidMode(); },
       [](const Outcome& without, const Outcome& with) { return without.Faces == with.Faces && with.Warnings.empty(); }},
  };
  for (const auto& one : cases) {
    const auto setBoth = [&](Fillet& fillet) {
      one.Before(fillet);
      one.Option(fillet);
    };
    const Outcome without = Round(one.Solid, one.Radius, one.Before), with = Round(one.Solid, one.Radius, setBoth);
    // An option without visible effect fails here by name, and the remaining cases still run.
    EXPECT_TRUE(one.IsSeen(without, with)) << one.Name << ": " << without.Faces << " and " << with.Faces << " faces, "
                                           << without.Sharp << " and " << with.Sharp << " sharp edges";
  }
}

}  // namespace
