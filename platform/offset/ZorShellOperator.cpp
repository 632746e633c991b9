#include "offset/ZorShellOperator.h"

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Builder.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>

#include "engine/ZorShapeParts.h"
#include "fill/CreatedBody.h"
#include "offset/SteppedFaces.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

namespace {

// One solid within another, with nothing in common: the second one's shells bound a cavity.
TopoDS_Shape TakeCavity(const TopoDS_Shape& iWhole, const TopoDS_Shape& iCavity) {
  BRep_Builder builder;
  TopoDS_Solid solid;
  builder.MakeSolid(solid);
  for (const auto& [shape, isCavity] : {std::pair(iWhole, false), std::pair(iCavity, true)})
    for (const TopoDS_Shape& part : PartsOfKind(shape, TopAbs_SHELL)) builder.Add(solid, isCavity ? part.Reversed() : part);
  return solid;
}

}  // namespace

void ZorShellOperator::GetOpenFaceListAfterPropag(ZorListPtr<ZorFace>& oFaces) const {
  oFaces = _OpeningsSpread ? SpreadOverSmoothEdges(_Openings) : _Openings;
}

// The outer solid ends at the openings; the inner one sticks out of them and is taken away.
int ZorShellOperator::RunOperator() {
  CheckInput(3, 3);
  ZorListPtr<ZorFace> openings;
  GetOpenFaceListAfterPropag(openings);
  const FaceValue values[] = {GetValues(0), GetValues(1)};
  const int inner = _CommonValues[0] < _CommonValues[1] ? 0 : 1, outer = 1 - inner;
  double thickness = 0;
  for (const ZorFace* face : _Body->GetCells<ZorFace>())
    thickness = std::max(thickness, std::abs(values[outer](face) - values[inner](face)));
  if (thickness <= GetFactory()->GetResolution()) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  const auto withOpenings = [&](int iSide, double iOpen) -> FaceValue {
    return [&openings, value = values[iSide], iOpen](const ZorFace* iFace) {
      return openings.Locate(const_cast<ZorFace*>(iFace)) ? iOpen : value(iFace);
    };
  };
  MovedFacesResult whole = MoveBody(outer, withOpenings(outer, 0), _RemovedFaces[outer]),
                   cavity = MoveBody(inner, withOpenings(inner, thickness), _RemovedFaces[inner]);
  const auto made = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorBody* result = nullptr;
  CallEngine("hollow solid", [&] {
    TopoDS_Shape wall;
    if (openings.Size() == 0) {
      wall = TakeCavity(whole.Shape, cavity.Shape);
    } else {
      BRepAlgoAPI_Cut cut(whole.Shape, cavity.Shape);
      if (!cut.HasErrors()) {
        wall = cut.Shape();
        FollowImages(cut, whole);
        FollowImages(cut, cavity);
      }
    }
    if (wall.IsNull() || PartsOfKind(wall, TopAbs_SOLID).empty() || HasFreeEdges(wall) || !BRepCheck_Analyzer(wall).IsValid())
      return;
    std::vector<Creation> creations = CollectCreations(whole, 0);
    const std::vector<Creation> more = CollectCreations(cavity, 0);
    creations.insert(creations.end(), more.begin(), more.end());
    result = ImportCreated(GetFactory(), wall, creations, made);
  });
  if (!result) Refuse(inner, openings, 0);
  if (GetJournal()) made->Duplicate(GetJournal(), 1);
  ReportGoneFaces(*made);
  SetResult(result);
  return 1;
}
