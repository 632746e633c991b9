/*
 * Drafts the walls of a whole solid for a mould. The request is translated for the engine, and the
 * draft is made on a solid kept in the draft memory, whose faces take the place of the given ones.
 * The result is then brought back to the given solid, its edges are redrawn and tidied, and it is
 * imported with the images of old cells for the journal. The memory links several drafts of one
 * solid: it keeps that solid and what is needed to undo the last redrawing. A separate query tells
 * how a single wall would lean.
 */
#include "lean/ZorMouldDraft.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <ShapeBuild_ReShape.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Ax3.hxx>
#include <gp_Pln.hxx>
#include <gp_Trsf.hxx>

#include "engine/CleanOutlines.h"
#include "engine/PreciseTraces.h"
#include "engine/TightCorners.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeImport.h"
#include "engine/ZorShapeParts.h"
#include "judge/ZorSkinJudge.h"
#include "lean/DraftCells.h"
#include "lean/ElementaryFaces.h"
#include "lean/MouldDraft.h"
#include "lean/MouldDrafter.h"
#include "lean/PlaneImages.h"
#include "lean/WallRim.h"
#include "round/FilletRibbons.h"
#include "system/ZorNamedErrors.h"

std::shared_ptr<DraftMemory> ZorCreateDraftMemory() { return std::make_shared<DraftMemory>(); }

// A flat parting that passes corners of the part by a hair, as after rounding, goes through them: else slivers would come of it.
static TopoDS_Shape MoveIntoCorners(const TopoDS_Shape& iParting, const TopoDS_Shape& iSolid) {
  constexpr double hair = 1e-5;
  const std::vector<TopoDS_Shape> faces = PartsOfKind(iParting, TopAbs_FACE);
  // A parting of several faces or a curved one is left alone, as a shift that suits one corner
  // could spoil the fit elsewhere.
  if (faces.size() != 1) return iParting;
  const BRepAdaptor_Surface surface(TopoDS::Face(faces.front()), false);
  if (surface.GetType() != GeomAbs_Plane) return iParting;
  const gp_Ax1 axis = surface.Plane().Axis();
  // The start value also means that no corner was found. Heights keep their sign while their sizes
  // are compared: from 8e-6, -3e-6 and 2, the nearest is -3e-6 and the parting moves down by that
  // much. A corner exactly in the plane gives 0, and nothing moves.
  double nearest = hair;
  for (const TopoDS_Shape& vertex : PartsOfKind(iSolid, TopAbs_VERTEX)) {
    const double height = gp_Vec(axis.Location(), BRep_Tool::Pnt(TopoDS::Vertex(vertex))) * axis.Direction();
    if (std::abs(height) < std::abs(nearest)) nearest = height;
  }
  if (nearest == hair || nearest == 0) return iParting;
  gp_Trsf move;
  move.SetTranslation(nearest * gp_Vec(axis.Direction()));
  // The last argument copies the geometry, so the caller's parting stays where it is.
  return BRepBuilderAPI_Transform(iParting, move, true);
}

static MouldDraftRequest ToEngine(const ZorMouldDraft& iDraft) {
  MouldDraftRequest request{ToEngine(iDraft.PullingDirection), iDraft.Angle * ZorPI / 180, iDraft.IsAdding};
  if (iDraft.Parting) request.Parting = ShapeOf(iDraft.Parting);
  request.FillsShadows = iDraft.FillsShadows;
  request.OpensHollows = iDraft.OpensHollows;
  request.HurriesWalls = iDraft.HurriesWalls;
  request.Memory = iDraft.Memory;
  for (const ZorFace* const face : iDraft.KeptFaces) request.Kept.push_back(TopoDS::Face(ShapeOf(face)));
  for (const ZorFace* const face : iDraft.WedgedFaces) request.Wedged.push_back(TopoDS::Face(ShapeOf(face)));
  for (const ZorFace* const face : iDraft.UprightFaces) request.Upright.push_back(TopoDS::Face(ShapeOf(face)));
  return request;
}

// The solid to compare with is passed in, as DraftEach may draft one of several solids alone. A
// shape that can't be imported counts as unsound.
static bool IsSoundDraft(ZorGeoFactory* iFactory, const TopoDS_Shape& iDrafted, const TopoDS_Shape& iSolid,
                         const ZorMouldDraft& iDraft) {
  const ZorTemporary<ZorBody> solid(ImportMade(iFactory, iSolid)), drafted(ImportMade(iFactory, iDrafted));
  if (!solid || !drafted) return false;
  const ZorAskedDraft asked{iDraft.PullingDirection, iDraft.Angle * ZorDegreeToRadian, iDraft.IsAdding, iDraft.Parting};
  return ZorSkinJudge(*solid, asked).IsSound(*drafted, true);
}

// Seen along the pulling direction, with the matter that drafts may add to them.
static bool AreSideBySide(const std::vector<TopoDS_Shape>& iSolids, const MouldDraftRequest& iRequest) {
  gp_Trsf toFrame;
  // Turns the pulling direction into Z, so that the height of a box is measured along the pull.
  toFrame.SetTransformation(gp_Ax3(gp_Pnt(), iRequest.Pull));
  std::vector<Bnd_Box> boxes;
  for (const TopoDS_Shape& solid : iSolids) {
    Bnd_Box box;
    BRepBndLib::Add(solid.Moved(toFrame), box, false);
    // Added matter can reach out by the height times the tangent of the angle, so 50 high at 3
    // degrees widens the box by 2.6. Opened along Z, the box becomes a column, and any two that
    // meet hide each other wherever they stand in height.
    box.Enlarge((box.CornerMax().Z() - box.CornerMin().Z()) * std::tan(iRequest.Angle));
    box.OpenZmin();
    box.OpenZmax();
    if (std::ranges::any_of(boxes, [&](const Bnd_Box& other) { return !box.IsOut(other); })) return false;
    boxes.push_back(box);
  }
  return true;
}

// Solids that don't hide each other are drafted each for itself.
static MouldDraft DraftEach(const TopoDS_Shape& iBody, const MouldDraftRequest& iRequest) {
  std::vector<TopoDS_Shape> solids;
  for (TopExp_Explorer solid(iBody, TopAbs_SOLID); solid.More(); solid.Next()) solids.push_back(solid.Current());
  // Solids that may shade each other have to be drafted together, as one can't be judged without
  // the other.
  if (solids.size() < 2 || !AreSideBySide(solids, iRequest)) return DraftForMould(iBody, iRequest);
  const BRep_Builder make;
  TopoDS_Compound whole;
  make.MakeCompound(whole);
  MouldDraft all;
  for (const TopoDS_Shape& solid : solids) {
    const MouldDraft one = DraftForMould(solid, iRequest);
    // A solid without any draft goes in unchanged, so that the compound stays complete.
    make.Add(whole, one.Shape.IsNull() ? solid : one.Shape);
    if (one.Shape.IsNull()) continue;
    // Set once a first solid has been drafted. Both shapes share their contents, so solids added
    // later appear in it, too. If no solid is drafted it stays null, which the caller takes for no
    // result.
    all.Shape = whole;
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(one.Images); old.More(); old.Next())
      all.Images.Bind(old.Key(), old.Value());
    for (TopTools_DataMapOfShapeListOfShape::Iterator wall(one.Leaning); wall.More(); wall.Next())
      all.Leaning.Bind(wall.Key(), wall.Value());
    all.Rounds.Unite(one.Rounds);
    all.HasFilledShadows = all.HasFilledShadows || one.HasFilledShadows;
  }
  return all;
}

// Walls leave edges shorter than gaps where they meet almost in a point. Readers of files drop these, and borders fall apart.
// Faces that are no wider would collapse with them. Rings within their corner go, too, as they can't be divided.
static void JoinNearCorners(const TopoDS_Shape& iSolid, MouldDraft& ioDraft) {
  constexpr double wider = 10;
  TopTools_IndexedMapOfShape old;
  TopExp::MapShapes(iSolid, old);
  std::vector<TopoDS_Edge> needless = EdgesIn(ioDraft.Shape);
  // A new closed edge that is shorter than the tolerance of its one corner, and thus lies within
  // it.
  const auto isRingInCorner = [&](const TopoDS_Edge& iEdge) {
    const TopoDS_Vertex corner = TopExp::FirstVertex(iEdge);
    return !old.Contains(iEdge) && !BRep_Tool::Degenerated(iEdge) && !corner.IsNull() &&
           corner.IsSame(TopExp::LastVertex(iEdge)) &&
           GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(iEdge)) < BRep_Tool::Tolerance(corner);
  };
  // What remains are such rings and edges without length between two new corners. An edge that
  // touches a corner of the old solid is kept, so those corners don't move.
  std::erase_if(needless, [&](const TopoDS_Edge& iEdge) {
    return !isRingInCorner(iEdge) &&
           (!HasNoLength(iEdge) || old.Contains(TopExp::FirstVertex(iEdge)) || old.Contains(TopExp::LastVertex(iEdge)));
  });
  if (needless.empty()) return;
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(ioDraft.Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  std::erase_if(needless, [&](const TopoDS_Edge& iEdge) {
    // With ends 0.002 apart, an edge goes only if its faces are at least 0.02 wide. The ends of a
    // ring coincide, so its limit is 0 and no width holds it back.
    const double width = wider * BRep_Tool::Pnt(TopExp::FirstVertex(iEdge)).Distance(BRep_Tool::Pnt(TopExp::LastVertex(iEdge)));
    return std::ranges::any_of(owners.FindFromKey(iEdge), [&](const TopoDS_Shape& iFace) { return WidthOf(iFace) < width; });
  });
  if (needless.empty()) return;
  ShapeBuild_ReShape exchange;
  // A border made up of needless edges goes as a whole; without its edges it would stay behind
  // empty.
  for (const TopoDS_Shape& wire : PartsOfKind(ioDraft.Shape, TopAbs_WIRE))  // a ring may be one of its own
    if (std::ranges::all_of(EdgesIn(wire), [&](const TopoDS_Edge& iEdge) {
          return std::ranges::any_of(needless, [&](const TopoDS_Edge& iOther) { return iOther.IsSame(iEdge); });
        }))
      exchange.Remove(wire);
  DrawTogether(needless, exchange);
  const TopoDS_Shape cleaned = exchange.Apply(ioDraft.Shape);
  // If the joining spoils the shape, the draft stays as it was, short edges included.
  if (cleaned.IsNull() || !BRepCheck_Analyzer(cleaned).IsValid()) return;
  ioDraft.Shape = cleaned;
  // The images must follow the exchange, or they would name cells that the shape no longer has.
  for (auto* const images : {&ioDraft.Images, &ioDraft.Leaning}) ExchangeImages(exchange, *images);
}

ZorBody* ZorDraftForMould(ZorTopData* iTopData, ZorBody* iSolid, const ZorMouldDraft& iDraft, bool* oHasFilledShadows) {
  if (!iTopData || !iSolid) ZorRaise(ZorErrors::TopOpInNull);
  ZorBody* result = nullptr;
  CallEngine("draft", [&] {
    MouldDraftRequest request = ToEngine(iDraft);
    // Without a memory from the caller, one is made for this call, as the steps below rely on it.
    if (!request.Memory) request.Memory = ZorCreateDraftMemory();
    // Built once per memory and then used again, so a memory must stay with one solid: with
    // another one, the draft would still be made on the first.
    if (!request.Memory->Solid) request.Memory->Solid = std::make_unique<ElementaryFaces>(ShapeOf(iSolid));
    // Undoes the redrawing of the last draft before a new one starts. The slot is emptied in any
    // case; if the former draft is kept, its record is dropped without being applied.
    if (const auto former = std::exchange(request.Memory->BeforeDrawing, {}); former && !iDraft.KeepsFormer) former->BringBack();
    ElementaryFaces& elementary = *request.Memory->Solid;
    // The caller names faces of its own solid, but the engine works on the one in the memory, so
    // they are exchanged first.
    for (std::vector<TopoDS_Face>* const faces : {&request.Kept, &request.Upright, &request.Wedged})
      for (TopoDS_Face& face : *faces) face = elementary.InPlaceOf(face);
    // Holds references to the arguments, so the request must not outlive this call.
    request.IsRight = [&](const TopoDS_Shape& drafted, const TopoDS_Shape& solid) {
      return IsSoundDraft(iSolid->GetFactory(), drafted, solid, iDraft);
    };
    request.Parting = MoveIntoCorners(request.Parting, elementary.GetSolid());
    const PlaneImages images(elementary.GetSolid());
    MouldDraft drafted = DraftEach(elementary.GetSolid(), request);
    elementary.BringBack(drafted);
    // Told even when no wall could be drafted and the result is null.
    if (oHasFilledShadows) *oHasFilledShadows = drafted.HasFilledShadows;
    if (drafted.Shape.IsNull()) return;
    // Must be recorded before the next step changes edges, or a later draft with this memory
    // couldn't bring them back.
    request.Memory->BeforeDrawing.emplace(drafted.Shape, ShapeOf(iSolid));
    DrawMeetingsPrecisely(drafted.Shape, ShapeOf(iSolid));
    JoinNearCorners(ShapeOf(iSolid), drafted);
    // Comes after the joining, which may have put another shape in place.
    WidenToCorners(drafted.Shape, ShapeOf(iSolid));
    ResultExpectation expectation;
    expectation.Dimension = 3;
    expectation.ClosedShells = true;
    result = ImportResult(iSolid->GetFactory(), drafted.Shape, {iSolid},
                          {AnswerFrom(drafted.Images), AnswerFrom(drafted.Leaning)}, expectation, iTopData->GetJournal());
  });
  return result;
}

// Direction, angle and sense of the draft decide; its parting and face lists play no part.
bool ZorHangsFromCurve(const ZorFace* iWall, const ZorMouldDraft& iDraft) {
  bool hangs = false;
  CallEngine("draft", [&] {
    hangs = IsArch(TopoDS::Face(ShapeOf(iWall)),
                   DraftWay(ToEngine(iDraft.PullingDirection), iDraft.Angle * ZorPI / 180, iDraft.IsAdding));
  });
  return hangs;
}
