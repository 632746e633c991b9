#include "cut/ZorFaceRemover.h"

#include <BRepAlgoAPI_Defeaturing.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <TopExp.hxx>

#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"

// Null when one of the faces stays or the result is not sound.
ZorBody* ZorFaceRemover::Remove(const ZorListPtr<ZorFace>& iFaces, ZorQelJournalList* ioJournal) const {
  ZorBody* result = nullptr;
  try {
    CallEngine("removal of faces", [&] {
      BRepAlgoAPI_Defeaturing removal;
      removal.SetShape(ShapeOf(_Solid));
      for (const ZorFace* face : iFaces) removal.AddFaceToRemove(ShapeOf(face));
      removal.Build();
      if (!removal.IsDone() || removal.HasErrors() || !BRepCheck_Analyzer(removal.Shape()).IsValid()) return;
      TopTools_IndexedMapOfShape present;
      TopExp::MapShapes(removal.Shape(), TopAbs_FACE, present);
      const auto isThere = [&](const ZorFace* face) {
        if (present.Contains(ShapeOf(face))) return true;
        for (const TopoDS_Shape& image : removal.Modified(ShapeOf(face)))
          if (present.Contains(image)) return true;
        return false;
      };
      if (std::ranges::any_of(iFaces, isThere)) return;
      ResultExpectation expectation;
      expectation.Dimension = 3;
      expectation.ClosedShells = true;
      expectation.LowestVolume = 0;
      result = ImportResult(GetFactory(), removal.Shape(), {_Solid}, HistoryOf(removal), expectation, ioJournal);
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
    for (int i = 1; i <= group.Size(); i++) {
      const ZorListPtr<ZorCell> edges = group[i]->GetBoundary(1);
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
  SetResult(nullptr);
  _TrickyFaces = {};
  _Faces.RemoveNulls();
  _Faces.RemoveDuplicates();
  for (const ZorFace* face : _Faces)
    if (!_Solid->Contains(face)) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  if (_Faces.Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  SetResult(Remove(_Faces, GetJournal()));
  if (_Result) return 0;
  _TrickyFaces = _Faces;
  if (!_MayBePartial) return 0;

  // Those that can go alone mostly can go together.
  ZorListPtr<ZorFace> going;
  for (const ZorListPtr<ZorFace>& group : GroupFaces()) {
    ZorListPtr<ZorFace> tried = going;
    tried.Append(group);
    const ZorTemporary<ZorBody> trial(Remove(tried, nullptr));
    if (trial) going = tried;
  }
  if (going.Size() == 0) return 0;
  SetResult(Remove(going, GetJournal()));
  if (_Result) _TrickyFaces.Remove(going);
  return 0;
}
