/*
 * Drafts the left and right parts of a solid's side and leaves a gap between them, then checks
 * that the gap is filled when asked and stays otherwise. CutSide divides the side without changing
 * the solid's volume, and PointIn helps to pick the two outer faces by where they lie. The same
 * body is drafted once per mode, each time by a new operator with a journal of its own. The added
 * volume tells whether the gap was filled.
 */
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <gp_Pln.hxx>

#include "ZorDynAdvancedDraft.h"
#include "support/JournalCheck.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

namespace {

class DraftGap : public Operators {
 protected:
  // The face reaches 500 to each side of the point, far beyond the block, so it cuts right
  // through.
  static TopoDS_Shape MakeWall(const gp_Pnt& iAt, const gp_Dir& iNormal) {
    return BRepBuilderAPI_MakeFace(gp_Pln(iAt, iNormal), -500, 500, -500, 500).Shape();
  }
  static FacePoint PointIn(ZorFace* iFace) {
    // The face is first made a body of its own, so the shape has this face to offer and the
    // explorer need not search for it. Where no inner point is found, a default point comes back.
    const TopoDS_Shape shape = ZorGetShapeOfBody(ZorTopBuilder(iFace->GetFactory()).CreateBody(ZorListPtr<ZorCell>(iFace)));
    return FindPointInside(TopoDS::Face(TopExp_Explorer(shape, TopAbs_FACE).Current())).value_or(FacePoint{});
  }
  // The part of the solid's side at low y between two places along x, as a face of its own; in two when asked.
  static TopoDS_Shape CutSide(const TopoDS_Shape& iSolid, double iFrom, double iTo, bool iIsHalved) {
    BRepAlgoAPI_Splitter splitter;
    TopTools_ListOfShape solids, walls;
    solids.Append(iSolid);
    walls.Append(MakeWall({iFrom, 0, 0}, gp_Dir(1, 0, 0)));
    walls.Append(MakeWall({iTo, 0, 0}, gp_Dir(1, 0, 0)));
    if (iIsHalved) walls.Append(MakeWall({(iFrom + iTo) / 2, 0, 0}, gp_Dir(1, 0, 0)));
    splitter.SetArguments(solids);
    splitter.SetTools(walls);
    splitter.Build();
    TopExp_Explorer parts(splitter.Shape(), TopAbs_SOLID);
    // Splitting leaves separate solids, three or, when halved, four. Fusing them gives one solid
    // again, with the borders of the cuts still dividing its side. The first piece is taken before
    // the loop, so there must be at least one.
    TopoDS_Shape all = parts.Current();
    for (parts.Next(); parts.More(); parts.Next()) all = Fuse(all, parts.Current());
    return all;
  }
};

// Left and right of its middle a side gets matter above and below the parting. What is left between is filled on request: then it
// is as if all had been drafted.
TEST_F(DraftGap, IsFilledOnRequest) {
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    bool IsHalved;
  } cases[] = {{"block", MakeBox({0, 0, 0}, {100, 50, 40}), false},
               {"middle of two faces", MakeBox({0, 0, 0}, {100, 50, 40}), true},
               {"machined part", MakeMachinedPart(40004), false}};
  for (const auto& [name, solid, isHalved] : cases) {
    const ZorMathBox box = ZorCreateBodyFromShape(Factory, solid)->GetBoundingBox();
    const ZorMathPoint low = box.GetLow(), high = box.GetHigh();
    // On the block, 100 long, the gap runs from x = 40 to 65: a quarter of the length. It is off
    // the middle, so left and right differ.
    const double length = high.X - low.X, height = high.Z - low.Z, from = low.X + 0.4 * length, to = low.X + 0.65 * length;
    ZorBody* const body = ZorCreateBodyFromShape(Factory, CutSide(solid, from, to, isHalved));
    // The parting is at half the height h. Above it and below it a triangle h / 2 high and h / 2 *
    // tan(5°) wide is added, together h * h / 4 * tan(5°). For h = 40 that is about 35.
    const double volume = VolumeOf(ZorGetShapeOfBody(body)), wedge = height * height / 4 * std::tan(5 * ZorPI / 180);
    ZorBody* const parting = ZorCreateBodyFromShape(Factory, MakeWall({0, 0, (low.Z + high.Z) / 2}, gp_Dir(0, 0, 1)));
    ZorListPtr<ZorFace> walls;
    // An inner point decides, since it lies clearly on one side of the cuts, while the corners of
    // neighbouring faces coincide there.
    for (ZorFace* face : body->GetCells<ZorFace>())
      if (const gp_Pnt at = PointIn(face).Point; std::abs(at.Y() - low.Y) < 1e-6 && (at.X() < from || at.X() > to))
        walls.Append(face);
    for (const int mode : {0, 1}) {
      SCOPED_TRACE(std::string(name) + " " + std::to_string(mode));
      // One face left and one right of the gap; the halves of the middle must not be among them.
      ASSERT_EQ(walls.Size(), 2);
      const ZorHandle<ZorQelJournalList> journal = MakeJournal();
      ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration), journal);
      const std::unique_ptr<ZorDynAdvancedDraft> draft(ZorCreateDynAdvancedDraft(Factory, &data, body, 0));
      draft->SetAutomaticGapFillMode(mode);
      ZorDynDraftAngle lean(walls, 5);
      ZorDynDraftRibbon ribbon(&lean, 0);
      // Both directions share one ribbon and one parting, so the same faces lean upwards from it
      // and downwards.
      ZorDynDraftDomain up({0, 0, 1}, &ribbon, ZorDynDraftDomain::Reflect, parting),
          down({0, 0, -1}, &ribbon, ZorDynDraftDomain::Reflect, parting);
      draft->Add(&up);
      draft->Add(&down);
      EXPECT_EQ(ErrorOf([&] { draft->Run(); }), "");
      ZorBody* const drafted = draft->GetResult();
      ASSERT_TRUE(drafted);
      EXPECT_TRUE(IsValid(ZorGetShapeOfBody(drafted)));
      // Unfilled, three quarters of the length get the wedge: about 2625 on the block. Filled, the
      // whole length gets it, about 3500.
      EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(drafted)) - volume, (mode ? 1 : 0.75) * length * wedge, 0.1);
      ExpectCompleteJournal(journal, {body}, drafted);
    }
  }
}

}  // namespace
