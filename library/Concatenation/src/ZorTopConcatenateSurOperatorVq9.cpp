/*
 * Joins lists of faces of a body into fewer faces, in a copy of the body. Prepare does the
 * geometry: it picks the usable lists, arranges each in grids, computes the joined surfaces and
 * keeps them as groups. RunOperator then clones the body and merges the copied faces group by
 * group. ComputeDeformation needs the same preparation, so its outcome is kept until an option
 * changes. A list that cannot be joined is counted as a failure and its faces stay as they are,
 * while the others are still joined; the count is what RunOperator returns.
 */
#include <algorithm>
#include <unordered_map>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorMergedFace.h"
#include "ZorTopConcatenateSurOperator.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorTopTools.h"

namespace {

// The order in Fields is the layout of the stored record. The faces themselves are not in it: they
// are inputs of the base class, and Sizes tells how to cut them into lists again.
struct SurfacesRecord {
  int Continuity = 1, KindOfContinuity = 1, OptimisationMode = 1;
  double Tolerance = -1, MaxAngle = 0;
  int Count = 0;
  std::vector<int> Sizes;  // of the lists of faces
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Continuity, KindOfContinuity, OptimisationMode, Tolerance, MaxAngle, Count, Sizes);
  }
};

class ZorTopConcatenateSurOperatorVq9 final : public ZorTopConcatenateSurOperator {
 public:
  ZorTopConcatenateSurOperatorVq9(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                  std::vector<ZorListPtrZorFace> iLists)
      : ZorTopConcatenateSurOperator(iFactory, iTopData), _Body(iBody), _Lists(std::move(iLists)) {
    for (ZorListPtrZorFace& list : _Lists) {
      // A face named twice would count twice in the size of its list, which decides below whether
      // there was anything to join.
      list.RemoveDuplicates();
      KeepAlive(list);
    }
  }
  void SetTolerance(double iTolerance) override { Set(_Tolerance, iTolerance); }
  int SetDeformationTolerance(double) override { return 0; }
  int CheckConcatenation() override { return 0; }
  int ComputeDeformation(double& oDeformation) override {
    Prepare();
    oDeformation = _Deformation;
    return 0;
  }
  // Only hands out what the last preparation found, and 0 before the first one; ComputeDeformation
  // is the one that starts the work.
  void GetDeformation(double& oDeformation) override { oDeformation = _Deformation; }
  void GetBoundaryGap(double&) override {}
  void SetFaceDirection(ZorFace* iFace, int iDirection) override {
    // Any direction but 1 is stored as true.
    _Directions.push_back({iFace, iDirection != 1});
    Forget();
  }
  void SetNoShapeOptimisation() override { Set(_OptimisationMode, 0); }
  void SetObjectiveContinuity(int iDerivatives) override { Set(_Continuity, iDerivatives); }
  void SetKindOfContinuity(int iIsGeometric) override { Set(_KindOfContinuity, iIsGeometric); }
  void SetMaxAngle(const double& iAngle) override { Set(_MaxAngle, iAngle); }
  void GetAngleThreshold(double& oAngle) override { oAngle = _Angle; }
  void SetKeepFacesOnSharedSurfaces(int iMode) override { Set(_SharedSurfaceMode, iMode); }

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopConcatenateSurOperatorAdv; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;

 private:
  struct JoinedGroup {
    std::vector<std::vector<ZorGridFace>> Parts;  // each becomes one face
    // Holds a plain pointer to the object in Grid, so the two have to stay together. Moving the
    // group leaves that object where it is. Grid is null for faces that share one surface.
    ZorJoinedSurface Surface;
    std::unique_ptr<ZorSurfacesGridConcatenate> Grid;
  };
  // What was prepared for other options is of no use any more.
  template <class T>
  void Set(T& oOption, T iValue) {
    oOption = iValue;
    Forget();
  }
  // Groups depend on the options, so each setter that changes one ends up here, and the next call
  // of Prepare starts anew.
  void Forget() {
    _Groups.clear();
    _Kept.clear();
    _IsPrepared = false;
  }
  void Prepare();
  std::vector<const ZorListPtrZorFace*> SelectLists();
  bool IsConnected(const ZorListPtrZorFace& iList) const;
  bool TouchesLists(int iFace, const std::unordered_map<const ZorSurface*, std::size_t>& iListOf) const;
  void JoinGroup(const ZorFaceGroup& iGroup);
  void JoinOnSurface(const ZorFaceGroup& iGroup);

  ZorHandle<ZorBody> _Body;
  std::vector<ZorListPtrZorFace> _Lists;
  std::vector<ZorFaceGridStart> _Directions;
  // A negative tolerance means that none was set.
  double _Tolerance = -1, _MaxAngle = 0;
  int _Continuity = 1, _KindOfContinuity = 1, _OptimisationMode = 1, _SharedSurfaceMode = 0;
  bool _IsPrepared = false;
  int _Failures = 0;
  double _Deformation = 0, _Angle = 0;
  std::vector<JoinedGroup> _Groups;
  std::vector<ZorFace*> _Kept;  // outside the lists, on a surface of theirs: the result has the same faces
};

void ZorTopConcatenateSurOperatorVq9::Prepare() {
  if (_IsPrepared) return;
  // An error raised halfway leaves groups behind without the mark of being prepared, so they are
  // cleared before a new attempt.
  Forget();
  _Failures = 0;
  _Deformation = _Angle = 0;
  for (int i = 1; i <= _Body->GetNumberOfDomains(); i++)
    if (_Body->GetDomain(i)->GetDimension() == 1)
      ZorRaise(ZorErrors::TopOpIntInvalidInput, "the body has wires beside its faces");
  // The factory's resolution is the lower bound. With a resolution of 0.001, both -1 and 0.0001
  // give 0.001, while 0.01 stays.
  const double tolerance = _Tolerance >= 0 ? std::max(_Tolerance, GetFactory()->GetResolution()) : GetFactory()->GetResolution();
  const std::vector<const ZorListPtrZorFace*> lists = SelectLists();
  // Lists that were not selected are failures from the start. Empty lists are selected and then
  // skipped, so they do not count.
  _Failures = static_cast<int>(_Lists.size() - lists.size());
  for (const ZorListPtrZorFace* list : lists) {
    if (list->Size() == 0) continue;
    ZorFaceGridStart start;
    // The first face of the list that has a direction becomes the start of the grid; directions of
    // later ones are passed over.
    for (const ZorFace* face : *list)
      if (const auto found = std::ranges::find(_Directions, face, &ZorFaceGridStart::Face);
          !start.Face && found != _Directions.end())
        start = *found;
    const std::optional<std::vector<ZorFaceGroup>> groups = ZorArrangeFacesInGrid(_Body, *list, tolerance, start);
    if (!groups) {
      _Failures++;
      continue;
    }
    // Kept for comparison after the loop. If neither number has changed, no group was made and no
    // failure was noted, so the list counts as one failure. Two faces in two groups of one cell
    // are such a case; a list of one face is not, as it has nothing to join.
    const auto before = std::pair(_Groups.size(), _Failures);
    // Several cells need a new surface. One cell with several faces needs only a new face on the
    // surface it has, and one cell with one face needs nothing.
    for (const ZorFaceGroup& group : *groups)
      if (group.Cells.size() > 1)
        JoinGroup(group);
      else if (group.Faces.front().size() > 1)
        JoinOnSurface(group);
    // Nothing of it could be joined.
    if (list->Size() > 1 && before == std::pair(_Groups.size(), _Failures)) _Failures++;
  }
  _IsPrepared = true;
}

void ZorTopConcatenateSurOperatorVq9::JoinGroup(const ZorFaceGroup& iGroup) {
  auto joined = std::make_unique<ZorSurfacesGridConcatenate>(GetFactory(), iGroup.Columns, iGroup.Cells);
  joined->SetGlobalDeformationTolerance(_Tolerance);
  joined->SetGTolerance(_MaxAngle);
  joined->SetKindOfContinuity(_KindOfContinuity);
  joined->SetObjectiveContinuity(_Continuity);
  if (_OptimisationMode == 0) joined->MakeNoShapeOptimization();
  if (joined->RunConcatenationCheck() != 0) ZorRaise(ZorErrors::TopOpIntInvalidInput);
  // Noted before the run, so that the angle is known even if the joining fails.
  _Angle = std::max(_Angle, joined->GetAngleThresholdForG1Concatenation());
  std::vector<std::vector<ZorGridFace>> parts;
  // A failed run and a ring that cannot be parted both leave the parts empty, and both count as
  // one failure.
  if (joined->Run() == 0) parts = ZorPartRing(iGroup, {joined->GetResult(), joined.get()});
  if (parts.empty()) {
    ZorQelOutput::GetOut() << " Error during geometric concatenation\n";
    _Failures++;
    return;
  }
  _Deformation = std::max(_Deformation, joined->GetGlobalDeformation());
  // Has to be made before the next line moves the pointer away, after which get() would give null.
  const ZorJoinedSurface surface{joined->GetResult(), joined.get()};
  _Groups.push_back({std::move(parts), surface, std::move(joined)});
}

// Faces on one surface need no new one. Those that close round it stay as they are.
void ZorTopConcatenateSurOperatorVq9::JoinOnSurface(const ZorFaceGroup& iGroup) {
  const ZorJoinedSurface surface{iGroup.Cells.front().Surface, nullptr};
  std::vector<std::vector<ZorGridFace>> parts = ZorPartRing(iGroup, surface);
  // More than one part means that the faces close round the surface, none that they cannot be
  // parted. Neither makes a group.
  if (parts.size() == 1) _Groups.push_back({std::move(parts), surface, nullptr});
}

// Lists of faces of the body, each in one piece and alone on its surfaces.
std::vector<const ZorListPtrZorFace*> ZorTopConcatenateSurOperatorVq9::SelectLists() {
  const ZorBodyTable& table = _Body->GetTable();
  // Works in two passes. The first gives each surface to the list that names it first; the second
  // looks for other faces of the body on these surfaces.
  std::vector<bool> isGood(_Lists.size(), true), isListed(table.Faces().size());
  std::unordered_map<const ZorSurface*, std::size_t> listOf;
  for (std::size_t list = 0; list < _Lists.size(); list++)
    for (const ZorFace* face : _Lists[list]) {
      const int index = face ? table.IndexOf(face) : -1;
      // Catches a null face, a face of another body and a surface that another list already has.
      // If list 0 has a face on surface S, a face of list 1 on S finds 0 instead of 1, and list 1
      // is dropped.
      if (index < 0 || listOf.emplace(face->GetSurface(), list).first->second != list) {
        isGood[list] = false;
        break;
      }
      isListed[static_cast<std::size_t>(index)] = true;
    }
  for (std::size_t face = 0; face < table.Faces().size(); face++) {
    const auto found = listOf.find(table.Faces()[face]->GetSurface());
    if (isListed[face] || found == listOf.end()) continue;
    // An unlisted face on a listed surface spoils the list, unless the mode allows such faces and
    // it keeps clear of all listed surfaces. Then the result takes over the face itself.
    if (_SharedSurfaceMode < 1 || TouchesLists(static_cast<int>(face), listOf))
      isGood[found->second] = false;
    else
      _Kept.push_back(table.Faces()[face]);
  }
  std::vector<const ZorListPtrZorFace*> selected;
  // Empty lists must not reach IsConnected, which starts from the first face.
  for (std::size_t list = 0; list < _Lists.size(); list++)
    if (isGood[list] && (_Lists[list].Size() == 0 || IsConnected(_Lists[list]))) selected.push_back(&_Lists[list]);
  return selected;
}

bool ZorTopConcatenateSurOperatorVq9::TouchesLists(int iFace,
                                                   const std::unordered_map<const ZorSurface*, std::size_t>& iListOf) const {
  const ZorBodyTable& table = _Body->GetTable();
  const ZorFace* const face = table.Faces()[static_cast<std::size_t>(iFace)];
  // Goes from the vertices of the face to their edges and on to the faces there, so meeting at a
  // single corner is enough. What counts is the neighbour's surface, whether or not the neighbour
  // is in a list itself.
  for (const ZorCell* vertex : face->GetBoundary(0))
    for (const std::int32_t edge : table.EdgesOf(table.IndexOf(vertex)))
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge))
        if (use.Face != iFace && iListOf.contains(table.Faces()[static_cast<std::size_t>(use.Face)]->GetSurface())) return true;
  return false;
}

// Spreads from the first face over common edges and compares the number of faces reached with the
// number in the list. If 3 of 4 are reached, the list is in pieces. The list must not be empty,
// and its faces must belong to the body, which SelectLists has checked.
bool ZorTopConcatenateSurOperatorVq9::IsConnected(const ZorListPtrZorFace& iList) const {
  const ZorBodyTable& table = _Body->GetTable();
  // Elements of char, because std::exchange below needs a real reference, which std::vector<bool>
  // does not give.
  std::vector<char> isOpen(table.Faces().size());
  for (const ZorFace* face : iList) isOpen[static_cast<std::size_t>(table.IndexOf(face))] = 1;
  const auto count = std::ranges::count(isOpen, 1);
  std::vector<int> reached{table.IndexOf(iList[1])};
  isOpen[static_cast<std::size_t>(reached.front())] = 0;
  // The vector grows while it is walked, hence the index. Clearing the flag on arrival lets each
  // face in once, so the loop ends.
  for (std::size_t next = 0; next < reached.size(); next++)
    for (const std::int32_t edge : table.EdgesOfFace(reached[next]))
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge))
        if (std::exchange(isOpen[static_cast<std::size_t>(use.Face)], 0)) reached.push_back(use.Face);
  return static_cast<std::ptrdiff_t>(reached.size()) == count;
}

int ZorTopConcatenateSurOperatorVq9::RunOperator() {
  Prepare();
  // With nothing to join, the input body itself is the result and no copy is made.
  if (_Groups.empty()) {
    SetResult(_Body);
    return _Failures;
  }
  ZorCloneManager copies(GetFactory());
  // Surfaces are entered as their own images, so the copied faces stay on them. Several faces may
  // share a surface, which is why it is looked up first.
  for (const ZorFace* face : _Body->GetTable().Faces())
    if (!copies.ReadImage(face->GetSurface())) copies.Add(face->GetSurface(), face->GetSurface());
  // The kept faces go into the copy as they are, together with their vertices and edges.
  // Neighbours may share these, so a cell that has an image already is skipped.
  for (ZorFace* face : _Kept) {
    copies.Add(face, face);
    for (const int dimension : {0, 1})
      for (ZorCell* cell : face->GetBoundary(dimension))
        if (!copies.ReadImage(cell)) copies.Add(cell, cell);
  }
  // The body is added only after the cells that stand for themselves, so that these entries are
  // there when the copy is made.
  copies.Add(_Body);
  copies.Run();
  ZorTemporary<ZorBody> result(static_cast<ZorBody*>(copies.ReadImage(_Body)));
  const auto journal = GetJournal()
                           ? ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()))
                           : ZorHandle<ZorQelJournalList>();
  // The copy is reported first, as the merges below start from the copied faces.
  copies.WriteReport(journal, ZorQelJournal::Modification);
  for (const JoinedGroup& group : _Groups)
    for (std::vector<ZorGridFace> part : group.Parts) {
      // The part is a copy of the one in the group, so the prepared groups keep pointing to the
      // faces of the input body.
      for (ZorGridFace& face : part) face.Face = static_cast<ZorFace*>(copies.ReadImage(face.Face));
      ZorMergeFaces(part, group.Surface, journal);
    }
  if (journal) {
    // Done once the copy and all merges are in the journal, and before the caller's list gets it.
    journal->Tass();
    journal->AddRef();  // the caller's list takes one over
    GetJournal()->InsertJournal(journal);
  }
  SetResult(result.release());
  return _Failures;
}

void ZorTopConcatenateSurOperatorVq9::RequireDefinitionOfInputAndOutputObjects() {
  // The body comes first and the faces follow, list by list. Loading counts on this order: object
  // 1 is the body, and the faces begin at 2.
  AddInputBody(_Body, ZorModifiedInput);
  for (const ZorListPtrZorFace& list : _Lists)
    for (ZorFace* face : list) AddInputObject(face, ZorModifiedInput);
  ZorTopConcatenateSurOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopConcatenateSurOperatorVq9::WriteInput(ZorQelStream& ioStream) {
  ZorTopConcatenateSurOperator::WriteInput(ioStream);
  SurfacesRecord record{_Continuity, _KindOfContinuity, _OptimisationMode, _Tolerance, _MaxAngle, static_cast<int>(_Lists.size()),
                        {}};
  for (const ZorListPtrZorFace& list : _Lists) record.Sizes.push_back(list.Size());
  ZorWriteRecord(ioStream, record);
}

void ZorTopConcatenateSurOperatorVq9::Dump(ZorQelOutput& ioOutput) {
  static constexpr char rule[] = "------------------------------------------------------\n";
  ZorTopConcatenateSurOperator::Dump(ioOutput);
  ioOutput << "Operator that performs the concatenation of list of list of faces\n- Body to concatenate : "
           << _Body->GetPersistentTag() << "\n- Objective continuity    : " << _Continuity
           << "\n- Kind of continuity      : " << _KindOfContinuity << (_KindOfContinuity != 0 ? " ( G ) \n" : " ( C ) \n")
           << "- Optimisation mode       : " << _OptimisationMode << "\n- Deformation tolerance   : " << _Tolerance << "\n";
  // The angle is held in radians and shown in degrees: a sixth of pi is printed as 30.
  if (_MaxAngle > 0)
    ioOutput << "- Max angle tolerance     : " << _MaxAngle * 180 / ZorPI << " ( degree ) \n";
  else
    ioOutput << " No max angle \n";
  ioOutput << "- Number of list of faces : " << _Lists.size() << "\n";
  for (std::size_t list = 0; list < _Lists.size(); list++) {
    ioOutput << rule << "- List index : " << list + 1 << " , Size of list : " << _Lists[list].Size() << "\n" << rule;
    // Lists and faces are numbered from 1 here, and a null face is shown with tag 0.
    for (int face = 1; face <= _Lists[list].Size(); face++)
      ioOutput << "- Index : " << face << " , Face Tag : " << (_Lists[list][face] ? _Lists[list][face]->GetPersistentTag() : 0)
               << "\n";
  }
}

}  // namespace

ZorTopConcatenateSurOperator* ZorCreateTopConcatenateSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                                 int iNumberOfLists, const ZorListPtrZorFace* iLists) {
  // Without lists there is nothing to work on. The array is copied, so the caller may let it go
  // afterwards.
  if (!iFactory || !iTopData || !iBody || !iLists || iNumberOfLists < 1) return nullptr;
  return new ZorTopConcatenateSurOperatorVq9(iFactory, iTopData, iBody, {iLists, iLists + iNumberOfLists});
}

ZorTopConcatenateSurOperator* ZorLoadTopConcatenateSurOperatorAdv(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  SurfacesRecord record;
  const bool isKnown = base.Factory && ZorReadRecord(ioStream, record);
  // Each face of a list is one of the record's objects.
  const auto isPossible = [&](std::int32_t size) { return size >= 0 && size < base.First.Size(); };
  // The sizes steer the loops below, so they are checked before use. With 4 objects a list may
  // have up to 3 faces, since one object is the body.
  if (!isKnown || record.Count < 1 || record.Sizes.size() != static_cast<std::size_t>(record.Count) ||
      !std::ranges::all_of(record.Sizes, isPossible)) {
    ZorQelnull();
    return nullptr;
  }
  std::vector<ZorListPtrZorFace> lists;
  // Runs on across the lists: sizes 2 and 3 take objects 2 and 3 for the first list and 4 to 6 for
  // the second.
  int next = 2;  // behind the body
  for (const std::int32_t size : record.Sizes) {
    lists.emplace_back();
    // Each size was checked alone, so together they can still pass the last object. Such places,
    // and objects that are no faces, become null, and SelectLists then drops the list.
    for (std::int32_t i = 0; i < size; i++, next++)
      lists.back().Append(next <= base.First.Size() ? dynamic_cast<ZorFace*>(base.First[next]) : nullptr);
  }
  ZorTopConcatenateSurOperator* const loaded = ZorCreateTopConcatenateSurOperator(
      base.Factory, &base.TopData, dynamic_cast<ZorBody*>(base.First[1]), record.Count, lists.data());
  if (!loaded) return nullptr;
  loaded->SetObjectiveContinuity(record.Continuity);
  loaded->SetKindOfContinuity(record.KindOfContinuity);
  // The optimisation is on in a new operator and can only be switched off.
  if (record.OptimisationMode == 0) loaded->SetNoShapeOptimisation();
  loaded->SetTolerance(record.Tolerance);
  loaded->SetMaxAngle(record.MaxAngle);
  base.Restore(loaded);
  return loaded;
}
