/*
 * Takes faces out of a solid and closes what is left. Remove first tries the cheap way, which
 * drops whole loops from the neighbouring faces, and only then lets the engine's feature removal
 * extend them. RunOperator tries all faces at once; if that fails and a partial result is allowed,
 * it groups faces that touch and adds group after group to those that can go. Faces that couldn't
 * be removed are left in the list of tricky ones, which is filled anew with each run.
 */
#include "cut/ZorFaceRemover.h"

#include <BOPTools_AlgoTools.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>

#include "cut/FeatureRemoval.h"
#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

static ResultExpectation ExpectSolid() {
  ResultExpectation expectation;
  expectation.Dimension = 3;
  expectation.ClosedShells = true;
  expectation.LowestVolume = 0;
  return expectation;
}

// The face without the loops that lie on this border; null when one of them is its outer loop or lies there in part.
static TopoDS_Shape DropLoops(const TopoDS_Face& iFace, const TopTools_IndexedMapOfShape& iBorder) {
  const TopoDS_Wire outer = OuterWireOf(iFace);
  // The copy has the same surface but no loops yet; those that stay are added one by one.
  TopoDS_Shape rest = iFace.EmptyCopied();
  for (TopoDS_Iterator loop(iFace); loop.More(); loop.Next()) {
    int count = 0;
    for (TopoDS_Iterator edge(loop.Value()); edge.More(); edge.Next()) count += iBorder.Contains(edge.Value()) ? 1 : 0;
    // Of a loop with 4 edges, 0 on the border keep it, 4 drop it, and 2 make the result null,
    // since the loop would be left open. 4 also give null if it is the outer loop, without which
    // the face has no end.
    if (count == 0)
      BRep_Builder().Add(rest, loop.Value());
    else if (count != loop.Value().NbChildren() || loop.Value().IsSame(outer))
      return {};
  }
  return rest;
}

// Holes, pockets and bosses that stand inside the faces round them: these lose a loop each, and nothing has to be intersected.
// Null when the faces are not like that.
ZorBody* ZorFaceRemover::RemoveInnerLoops(const ZorListPtr<ZorFace>& iFaces, ZorQelJournalList* ioJournal) const {
  ZorBody* result = nullptr;
  CallEngine("removal of loops", [&] {
    TopTools_IndexedMapOfShape border;
    BRepTools_ReShape change;
    for (const ZorFace* face : iFaces) {
      TopExp::MapShapes(ShapeOf(face), TopAbs_EDGE, border);
      change.Remove(ShapeOf(face));
    }
    ZorListPtr<ZorFace> neighbours;
    for (const ZorFace* face : iFaces)
      for (const ZorCell* edge : face->GetBoundary(1)) neighbours.Append(ZorTopTools::GetBorderedFaces(edge, _Solid));
    // A neighbour turns up once for each edge that it shares, and would be worked on again each
    // time.
    neighbours.RemoveDuplicates();
    for (ZorFace* neighbour : neighbours) {
      if (iFaces.Locate(neighbour) > 0) continue;
      const TopoDS_Shape rest = DropLoops(TopoDS::Face(ShapeOf(neighbour)), border);
      // Leaving here keeps the result null, so Remove goes on to the feature removal.
      if (rest.IsNull()) return;
      change.Replace(ShapeOf(neighbour), rest);
    }
    const TopoDS_Shape& solid = ShapeOf(_Solid);
    const TopoDS_Shape rest = change.Apply(solid);
    // A shell that goes or falls apart makes other solids.
    const auto countSkins = [](const TopoDS_Shape& shape) {
      TopTools_ListOfShape skins;
      BOPTools_AlgoTools::MakeConnexityBlocks(shape, TopAbs_EDGE, TopAbs_FACE, skins);
      return skins.Size();
    };
    // Filling a hole leaves the number of skins as it was. Taking out all faces of an inner void
    // brings it from 2 to 1, and that is not accepted here.
    if (rest.IsNull() || countSkins(rest) != countSkins(solid)) return;
    const auto modified = [&](const TopoDS_Shape& old, TopTools_ListOfShape& images) {
      // Only replaced faces name an image. A removed shape has a null value and an untouched one
      // its own, so neither is reported.
      if (const TopoDS_Shape image = change.Value(old); !image.IsNull() && !image.IsSame(old)) images.Append(image);
    };
    const auto generated = [](const TopoDS_Shape&, TopTools_ListOfShape&) {};
    result = ImportResult(GetFactory(), rest, {_Solid}, {modified, generated}, ExpectSolid(), ioJournal);
  });
  return result;
}

// Null when the result is not sound, or when one of the faces stays; where a list for these is given, when all stay.
ZorBody* ZorFaceRemover::Remove(const ZorListPtr<ZorFace>& iFaces, ZorQelJournalList* ioJournal,
                                ZorListPtr<ZorFace>* oStaying) const {
  ZorBody* result = nullptr;
  try {
    result = RemoveInnerLoops(iFaces, ioJournal);
    if (result) return result;
    CallEngine("removal of faces", [&] {
      // The class changes the edges of its input.
      BRepBuilderAPI_Copy copy(ShapeOf(_Solid), false, false);
      FeatureRemoval removal;
      removal.SetShape(copy.Shape());
      for (const ZorFace* face : iFaces) removal.AddFaceToRemove(copy.ModifiedShape(ShapeOf(face)));
      removal.Perform(EngineProgress());
      if (removal.HasErrors() || !BRepCheck_Analyzer(removal.Shape()).IsValid()) return;
      TopTools_IndexedMapOfShape present;
      TopExp::MapShapes(removal.Shape(), TopAbs_FACE, present);
      // A face counts as staying if its copy or anything it was changed into is in the result,
      // since the engine may skip faces without an error.
      const auto isThere = [&](const ZorFace* face) {
        const TopoDS_Shape copied = copy.ModifiedShape(ShapeOf(face));
        if (present.Contains(copied)) return true;
        for (const TopoDS_Shape& image : removal.Modified(copied))
          if (present.Contains(image)) return true;
        return false;
      };
      ZorListPtr<ZorFace> staying;
      for (ZorFace* face : iFaces)
        if (isThere(face)) staying.Append(face);
      // If 1 of 3 faces stays, the result is accepted only when the caller gave a list for it. If
      // all 3 stay, it is dropped either way.
      if (staying.Size() > 0 && (!oStaying || staying.Size() == iFaces.Size())) return;
      const auto modified = [&](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
        const TopoDS_Shape copied = copy.ModifiedShape(iOld);
        if (removal.IsDeleted(copied)) return;
        const TopTools_ListOfShape& images = removal.Modified(copied);
        // A cell that the removal didn't touch still has another shape than in the solid, so its
        // copy has to be named, or its history would end here.
        if (images.IsEmpty()) oImages.Append(copied);
        for (const TopoDS_Shape& image : images) oImages.Append(image);
      };
      const auto generated = [&](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
        for (const TopoDS_Shape& image : removal.Generated(copy.ModifiedShape(iOld))) oImages.Append(image);
      };
      result = ImportResult(GetFactory(), removal.Shape(), {_Solid}, {modified, generated}, ExpectSolid(), ioJournal);
      // The list is written only after the import, so a failed try leaves it as it was.
      if (oStaying) *oStaying = staying;
    });
  } catch (const ZorXHContext&) {  // a face that the engine stumbles over stays
    return nullptr;
  }
  return result;
}

std::vector<ZorListPtr<ZorFace>> ZorFaceRemover::GroupFaces() const {
  std::vector<ZorListPtr<ZorFace>> groups;
  ZorListPtr<ZorFace> open = _Faces;
  while (open.Size() > 0) {
    ZorListPtr<ZorFace> group = open[1];
    open.RemoveAt(1);
    // The group grows while this loop runs over it. If A shares an edge with B and B with C, A
    // brings in B and B brings in C. Faces that share just a corner stay in different groups.
    for (int i = 1; i <= group.Size(); i++) {
      const ZorListPtr<ZorCell> edges = group[i]->GetBoundary(1);
      // The loop runs over a copy, as faces are taken out of the open list inside it.
      for (ZorFace* face : ZorListPtr<ZorFace>(open)) {
        const ZorListPtr<ZorCell> others = face->GetBoundary(1);
        if (std::ranges::none_of(others, [&](ZorCell* edge) { return edges.Locate(edge) > 0; })) continue;
        group.Append(face);
        open.Remove(face);
      }
    }
    groups.push_back(group);
  }
  return groups;
}

int ZorFaceRemover::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Solid, 3, 3, 0);
  // Result and tricky faces of an earlier run must go first, as a check below may raise.
  SetResult(nullptr);
  _TrickyFaces = {};
  _Faces.RemoveNulls();
  _Faces.RemoveDuplicates();
  for (const ZorFace* face : _Faces)
    if (!_Solid->Contains(face)) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  if (_Faces.Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  // The engine takes out what it can of the faces that touch, one group after the other.
  SetResult(Remove(_Faces, GetJournal(), _MayBePartial ? &_TrickyFaces : nullptr));
  if (_Result) return 0;
  // Until a part is known to go, all faces count as tricky; the list is shortened at the end.
  _TrickyFaces = _Faces;
  if (!_MayBePartial) return 0;

  const std::vector<ZorListPtr<ZorFace>> groups = GroupFaces();
  // A single group is the same set of faces that has just failed.
  if (groups.size() == 1) return 0;
  // Those that can go alone mostly can go together.
  ZorListPtr<ZorFace> going;
  ZorTemporary<ZorBody> rest;
  ZorHandle<ZorQelJournalList> journalOfRest;
  for (const ZorListPtr<ZorFace>& group : groups) {
    // Each try starts from the whole solid again, with all groups that went so far and one more.
    // With groups A, B and C, of which B fails, the tries are A, A and B, then A and C, and the
    // last body stays.
    ZorListPtr<ZorFace> tried = going;
    tried.Append(group);
    ZorHandle<ZorQelJournalList> journal;
    // Each try writes to a journal of its own, so that failed ones leave nothing in the
    // operator's; only that of the last success is copied there.
    if (GetJournal())
      journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
    // No list for staying faces is given here, so a try succeeds only if all its faces go.
    ZorTemporary<ZorBody> trial(Remove(tried, journal));
    if (!trial) continue;
    going = tried;
    rest = std::move(trial);
    journalOfRest = journal;
  }
  if (!rest) return 0;
  if (journalOfRest) journalOfRest->Duplicate(GetJournal(), 1);
  SetResult(rest.release());
  _TrickyFaces.Remove(going);
  return 0;
}
