/*
 * Cuts chosen faces of a body along the lines where a second body meets them. The lines are
 * computed first, each is handed to the splitting with the face that it lies on, and the divided
 * body is imported once its new faces are settled. Null also stands for a step that failed.
 */
#include "cut/ZorFaceDivision.h"

#include <BRepAlgoAPI_Section.hxx>
#include <BRepFeat_SplitShape.hxx>
#include <BRep_Builder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>

#include "cut/SewnFaces.h"
#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"

ZorBody* ZorDivideFaces(ZorBody* iBody, const ZorListPtr<ZorFace>& iFaces, ZorBody* iCutter, const ZorTopData& iTopData) {
  if (!iBody || !iCutter) ZorRaise(ZorErrors::TopOpInNull);
  if (iFaces.Size() == 0) return nullptr;
  ZorBody* result = nullptr;
  CallEngine("division of faces", [&] {
    TopoDS_Compound faces;
    BRep_Builder().MakeCompound(faces);
    for (const ZorFace* const face : iFaces) BRep_Builder().Add(faces, ShapeOf(face));
    // All at once, so that lines on neighbours meet in one vertex.
    BRepAlgoAPI_Section section(faces, ShapeOf(iCutter), false);
    // The splitting needs each line as a curve in the parameters of its face, so these are
    // computed along with it.
    section.ComputePCurveOn1(true);
    section.SetNonDestructive(true);
    section.Build(EngineProgress());
    if (!section.IsDone()) return;

    BRepFeat_SplitShape division(ShapeOf(iBody));
    division.SetCheckInterior(false);  // the lines don't cross, and looking takes long
    bool isCut = false;
    for (TopExp_Explorer line(section.Shape(), TopAbs_EDGE); line.More(); line.Next()) {
      TopoDS_Shape face;
      if (!section.HasAncestorFaceOn1(line.Current(), face)) continue;
      division.Add(TopoDS::Edge(line.Current()), TopoDS::Face(face));
      isCut = true;
    }
    if (!isCut) return;
    division.Build(EngineProgress());
    if (!division.IsDone()) return;
    // Lines on round faces lie beside them by more than they say.
    const TopoDS_Shape& whole = ShapeOf(iBody);
    // The settling returns the faces that it couldn't bring in order; a single one is enough to
    // drop the whole division.
    if (!SettleNewFaces(FindFacesOnlyIn(division.Shape(), whole), whole, iBody->GetFactory()->GetResolution()).empty()) return;
    ResultExpectation expectation;
    // A body with a solid cell has to come out as a solid, others as faces.
    expectation.Dimension = iBody->GetCells(3).Size() > 0 ? 3 : 2;
    result =
        ImportResult(iBody->GetFactory(), division.Shape(), {iBody}, HistoryOf(division), expectation, iTopData.GetJournal());
  });
  return result;
}
