/*
 * Sews a shell of one body into another in place of some of its faces. The setters only store what
 * is asked for; the run then parts the target into domains to cut and domains that stay, and trims
 * and sews at the resolution, then once more with a looser fit if that gave nothing. A checked
 * result with invalid faces is emptied like a failed one, so both end in the same error, which
 * carries the tool's cells behind the refused shapes. A result that holds is imported with the
 * history of its images. The skin operator goes the same way, with a whole body as target.
 */
#include "cut/ZorDynTrimSew.h"

#include <TopoDS.hxx>

#include "cut/SewnFaces.h"
#include "cut/TrimSew.h"
#include "engine/ZorCellShape.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

constexpr double looseFit = 4;  // resolutions that a border may lie off the body when nothing nearer does

template <class Cell>
std::vector<TopoDS_Shape> ShapesOf(const ZorListPtr<Cell>& iCells) {
  std::vector<TopoDS_Shape> shapes;
  for (const Cell* cell : iCells) {
    if (!cell) ZorRaise(ZorErrors::TopOpInNull);
    shapes.push_back(ShapeOf(cell));
  }
  return shapes;
}

// The tool's cells behind these shapes, edges in one body, then the faces of all in another.
ZorListPtrZorBody CollectBlamed(ZorGeoFactory* iFactory, const ZorDynSolidTrimSew::Side& iTool,
                                const std::vector<TopoDS_Shape>& iRefused) {
  ZorListPtrZorCell edges, faces;
  // A face can be reached by itself and again through each of its edges and corners, so it is
  // looked up before it is appended.
  const auto addOnce = [](ZorListPtrZorCell& ioCells, ZorCell* iCell) {
    if (std::ranges::find(ioCells, iCell) == ioCells.end()) ioCells.Append(iCell);
  };
  // A refused face is listed itself, an edge along with the faces that it borders, and a corner
  // only leads to its faces, as no body is made for vertices.
  for (const int dimension : {2, 1, 0})
    for (ZorCell* cell : iTool.Shell->GetCells(dimension)) {
      const TopoDS_Shape& shape = ShapeOf(cell);
      // IsSame leaves orientation out, so a refused shape is found whichever way round it was
      // used.
      if (std::ranges::none_of(iRefused, [&](const TopoDS_Shape& iShape) { return iShape.IsSame(shape); })) continue;
      if (dimension == 1) edges.Append(cell);
      if (dimension == 2) addOnce(faces, cell);
      // The faces are sought in the tool's whole body, which may be the target as well, so those
      // with orientation 0 in the tool's shell are passed over.
      if (dimension < 2)
        for (ZorFace* face : ZorTopTools::GetBorderedFaces(cell, iTool.Body))
          if (iTool.Shell->GetOrientation(face) != 0) addOnce(faces, face);
    }
  ZorListPtrZorBody bodies;
  // A kind without cells gives no body. If nothing matched, the list stays empty and the error is
  // raised without a place.
  for (const ZorListPtrZorCell& cells : {edges, faces})
    if (cells.Size() > 0) bodies.Append(ZorTopBuilder(iFactory).CreateBody(cells));
  return bodies;
}

// The default argument is evaluated where this is called, so the error tells the caller's place
// and not this one.
[[noreturn]] void RaiseRefusal(const ZorListPtrZorBody& iBlamed,
                               const std::source_location& iPlace = std::source_location::current()) {
  constexpr ZorNamedError refusal = ZorErrors::TopOpInNotLyingOn;
  auto* const diagnosis = new ZorQelDiagnosis(refusal.Key, refusal.Catalog);
  diagnosis->SetLocation(iBlamed, {}, 0);
  auto* const error = new ZorTopOpInError(refusal.Id, refusal.Key, refusal.Catalog);
  error->SetDiagnosisList(ZorListPtr<ZorQelDiagnosis>(diagnosis), 0);
  error->Throw(iPlace);
}

// The body without the tool, which may be one of its own domains: what is to be cut, and the domains that stay.
struct Target {
  std::vector<TopoDS_Shape> Cut, Others;
};
Target TargetOf(const ZorDynSolidTrimSew::Side& iSide, const ZorShell* iTool) {
  Target target;
  // Domains count from 1. A tool that is a domain of the same body is left out here, or it would
  // be cut by itself.
  for (int i = 1; i <= iSide.Body->GetNumberOfDomains(); i++)
    if (iSide.Body->GetDomain(i) != iTool) target.Cut.push_back(ShapeOf(iSide.Body->GetDomain(i)));
  if (!iSide.Shell || target.Cut.size() < 2) return target;
  const TopoDS_Shape& wanted = ShapeOf(iSide.Shell);
  const auto isOther = [&](const TopoDS_Shape& iDomain) {
    return std::ranges::none_of(PartsOfKind(iDomain, TopAbs_SHELL),
                                [&](const TopoDS_Shape& iShell) { return iShell.IsSame(wanted); });
  };
  // Domains are only set aside if one of them has the wanted shell. With domains A, B and C and
  // the shell in B, B is cut and A and C stay; with the shell in none, all three are cut.
  if (std::ranges::all_of(target.Cut, isOther)) return target;
  std::ranges::copy_if(target.Cut, std::back_inserter(target.Others), isOther);
  std::erase_if(target.Cut, isOther);
  return target;
}

// Refuses a result with faces that aren't valid, and names the tool's cells that became part of them.
void Check(const TopoDS_Shape& iTarget, TrimSewResult& ioSewn, double iTolerance) {
  if (ioSewn.Shape.IsNull()) return;
  // The bound widens where the target's own faces already had gaps: for a tolerance of 0.004, a
  // largest gap of 0.003 gives 0.006, while one of 0.001 leaves it at 0.004.
  const double most = std::max(iTolerance, 2 * FindLargestGap(FindFacesOnlyIn(iTarget, ioSewn.Shape)));
  const std::vector<TopoDS_Shape> invalid = SettleNewFaces(FindFacesOnlyIn(ioSewn.Shape, iTarget), iTarget, most);
  if (invalid.empty()) return;
  const auto isInvalid = [&](const TopoDS_Shape& iShape) {
    return std::ranges::any_of(invalid, [&](const TopoDS_Shape& iCell) { return iCell.IsSame(iShape); });
  };
  // An old shape is refused as soon as one of its images is invalid. Cells of the target may get
  // in that way too; CollectBlamed passes over what isn't in the tool's shell.
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(ioSewn.Images); old.More(); old.Next())
    if (std::any_of(old.Value().begin(), old.Value().end(), isInvalid)) ioSewn.Refused.push_back(old.Key());
  // An empty shape is the sign of failure that RunOperator looks for, so a failed check leads to
  // the second try or to the error.
  ioSewn.Shape.Nullify();
}

}  // namespace

int ZorDynSolidTrimSew::RunOperator() {
  // The target's shell may be null: TargetOf then leaves all domains to be cut.
  if (!Target.Body || !Tool.Body || !Tool.Shell) ZorRaise(ZorErrors::TopOpInNull);
  ZorTopCheckType::IsBodyOneDimensionValid(Target.Body, 2, 3, 0);
  const auto [cut, others] = TargetOf(Target, Tool.Shell);
  const TopoDS_Shape target = GatherShapes(cut);
  const TopoDS_Shape tool = IsToolTurned ? ShapeOf(Tool.Shell).Reversed() : ShapeOf(Tool.Shell);
  TrimSewOptions options;
  options.Replaced = ShapesOf(ReplacedFaces);
  options.Sewn = ShapesOf(SewnFaces);
  options.Kept = ShapesOf(KeptFaces);
  options.Caps = ShapesOf(CapFaces);
  options.Corners = ShapesOf(Vertices);
  options.IsExact = IsExact;
  for (const Lines& lines : {Chains, FreeEdges})
    for (const auto& [edge, orientation] : lines) {
      if (!edge) ZorRaise(ZorErrors::TopOpInNull);
      // The engine sees the tool from the other side, unless it is turned.
      const bool isForward = (orientation * SenseOfShape(edge) > 0) == IsToolTurned;
      // For a tool that isn't turned, orientation 1 on an edge of sense 1 gives a reversed edge,
      // and -1 a forward one. Turning the tool swaps the two, in step with the reversed shell
      // above.
      options.Outline.push_back(TopoDS::Edge(ShapeOf(edge).Oriented(isForward ? TopAbs_FORWARD : TopAbs_REVERSED)));
    }
  const auto sew = [&](double iTolerance) {
    TrimSewResult sewn = TrimAndSew(target, tool, iTolerance, options);
    // The check allows the looser fit in both runs, whatever tolerance they sew with.
    if (IsChecked) Check(target, sewn, looseFit * GetFactory()->GetResolution());
    return sewn;
  };
  TrimSewResult sewn = sew(GetFactory()->GetResolution());
  // If the second run fails too, the first result is kept, so the error blames what the stricter
  // run refused.
  if (sewn.Shape.IsNull())
    if (TrimSewResult again = sew(looseFit * GetFactory()->GetResolution()); !again.Shape.IsNull()) sewn = std::move(again);
  if (sewn.Shape.IsNull()) RaiseRefusal(CollectBlamed(GetFactory(), Tool, sewn.Refused));

  ShapeHistory history;
  // The images are read from the sewn result while it is imported, so that must live until then.
  // An old shape without an entry adds nothing.
  history.Modified = [&](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
    if (const TopTools_ListOfShape* const images = sewn.Images.Seek(iOld))
      for (const TopoDS_Shape& image : *images) oImages.Append(image);
  };
  if (Tool.Body != Target.Body) history.Tools = {Tool.Body};
  // Domains that were set aside come back only after the sewing and the check, so neither has seen
  // them.
  if (!others.empty()) {
    std::vector<TopoDS_Shape> all = others;
    all.insert(all.begin(), sewn.Shape);
    sewn.Shape = GatherShapes(all);
  }
  SetResult(ImportResult(GetFactory(), sewn.Shape, {Target.Body}, history, {}, GetTopData()->GetJournal()));
  return 0;
}

void ZorDynTrimSew::Replace(const ZorListPtr<ZorFace>& iFaces, ZorBody* iBody, ZorShell* iShell, ZorBody* iTool,
                            ZorShell* iToolShell, short iSign) {
  // Only these four are overwritten; lines and other lists stay from earlier calls. A sign of 0
  // counts like 1.
  _Solid->ReplacedFaces = iFaces;
  _Solid->Target = {iBody, iShell};
  _Solid->Tool = {iTool, iToolShell};
  _Solid->IsToolTurned = iSign < 0;
}

static void AddLines(const ZorListPtr<ZorEdge>& iEdges, const ZorRawCollint& iOrientations, ZorDynSolidTrimSew::Lines& ioLines) {
  // Edges and orientations belong together by their place, so lists of different length are
  // refused before one line is added.
  if (iEdges.Size() != iOrientations.Size()) ZorRaise(ZorErrors::TopOpInInvalidBodySize);
  for (int i = 1; i <= iEdges.Size(); i++) ioLines.emplace_back(iEdges[i], iOrientations[i]);
}

void ZorDynTrimSew::SetChains(int iCount, const ZorListPtr<ZorEdge>* iEdges, const ZorRawCollint* iOrientations) {
  _Solid->Chains.clear();
  // The arrays count from 0, the lists in them from 1. With a count of 0 the arrays aren't read
  // and the chains just end up empty.
  for (int chain = 0; chain < iCount; chain++) AddLines(iEdges[chain], iOrientations[chain], _Solid->Chains);
}

void ZorDynTrimSew::SetFreeEdges(const ZorListPtr<ZorEdge>& iEdges, const ZorRawCollint& iOrientations) {
  _Solid->FreeEdges.clear();
  AddLines(iEdges, iOrientations, _Solid->FreeEdges);
}

ZorDynTrimSew* ZorCreateDynTrimSew(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  return iFactory && iBody ? new ZorDynTrimSew(iFactory, iTopData, new ZorDynSolidTrimSew) : nullptr;
}

int ZorSewSkin::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Skin, 2, 2, 0);
  // The skin's only domain is handed on as the tool's shell, so a second one would have no place
  // in the call below.
  if (_Skin->GetNumberOfDomains() != 1) ZorRaise(ZorErrors::TopOpInInvalidBodySize);
  ZorDynTrimSew sewing(GetFactory(), GetTopData(), new ZorDynSolidTrimSew);
  sewing.Replace({}, _Solid, nullptr, _Skin, static_cast<ZorShell*>(_Skin->GetDomain(1)), _Orientation == 0 ? -1 : 1);
  sewing.Run();
  SetResult(sewing.GetResult());
  return 0;
}

ZorSewSkin* ZorCreateSewSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSolid, ZorBody* iSkin) {
  return iFactory && iSolid && iSkin ? new ZorSewSkin(iFactory, iTopData, iSolid, iSkin) : nullptr;
}
