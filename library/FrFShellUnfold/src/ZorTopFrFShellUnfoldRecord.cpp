/*
 * Saves the settings of an unfold operator to a stream, builds the operator again from them, and
 * prints them. Writing uses one record, in which objects stand as tags; loading picks the record
 * by version, and older ones hold counts and flags while their objects come in order from the base
 * record. Whatever the version, the same options are filled and applied to a new operator before
 * the base data are restored. One list of fields per record serves both directions, so the order
 * of its calls is the format of the data.
 */
#include <algorithm>

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopFrFShellUnfoldImpl.h"
#include "stream/ZorQelOutput.h"

namespace {

using Options = ZorTopFrFShellUnfoldImpl::Options;
using Tag = std::int32_t;

struct PlaneRecord {
  ZorMathPoint Origin;
  ZorMathVector First{1, 0, 0}, Second{0, 1, 0};
  void Fields(ZorRecordFields& ioFields) { ioFields(Origin, First, Second); }

  PlaneRecord() = default;
  explicit PlaneRecord(const ZorMathPlane& iPlane)
      : Origin(iPlane.GetOrigin()), First(iPlane.GetFirstDirection()), Second(iPlane.GetSecondDirection()) {}
  ZorMathPlane Get() const { return {Origin, First, Second}; }
};

// What stays in its place: its number stands in records.
enum Location : std::int16_t { Nothing = 0, EdgeBesideFace = 1, Wire = 2, Plane = 3, FaceInPlane = 4 };

// Objects by their tags.
struct UnfoldRecord {
  // A new field raises this number and goes to the end of Fields behind a test of the version, as
  // those of 5 and 6 do; older records then leave it at its default.
  static constexpr std::int16_t Version = 6;
  Tag Body = -1;
  std::vector<Tag> EdgesToTear;
  std::int16_t InitialLocation = Nothing, HasTarget = 0;
  // Vertex, edge and face, in the same order in WriteOptions and ReadOptions; -1 means no object.
  Tag InitialCells[3] = {-1, -1, -1};
  Tag FixedWire = -1, NewPositionFace = -1;
  PlaneRecord NewPosition, Target;
  bool DifferentiatesTornEdges = false;
  std::int16_t ItemType = ZorQelJournal::Creation;
  std::vector<Tag> CellsToFix, Wires, Images, Laws;
  std::vector<double> EndAngles;
  bool FittingWithAddedPoints = false;
  Tag UnfoldPlane = -1, UnfoldOrigin = -1;
  double TransferTolerance = 0;

  void Fields(ZorRecordFields& ioFields) {
    ioFields(Body);
    // The count has 16 bits and goes ahead of the tags. When reading, it starts at 0 from the
    // empty list, gets the stored number and then tells List how many tags to take.
    auto edges = static_cast<std::int16_t>(EdgesToTear.size());
    ioFields(edges);
    ioFields.List(EdgesToTear, edges);
    ioFields(InitialLocation);
    // The location comes first because it decides which fields follow. Tags left out stay -1, so
    // ReadOptions can look them up without asking for the location.
    if (InitialLocation == EdgeBesideFace) ioFields(InitialCells);
    if (InitialLocation == Wire) ioFields(FixedWire);
    if (InitialLocation == Plane || InitialLocation == FaceInPlane) ioFields(NewPosition);
    if (InitialLocation == FaceInPlane) ioFields(NewPositionFace);
    ioFields(HasTarget);
    if (HasTarget) ioFields(Target);
    ioFields(DifferentiatesTornEdges, ItemType);
    ioFields.List(CellsToFix);
    ioFields.List(Wires);
    // Without wires nothing more is stored here. The images take their count from the wires, the
    // end angles come two to a wire, and the laws may be empty.
    if (!Wires.empty()) {
      ioFields.List(Images, static_cast<std::int32_t>(Wires.size()));
      ioFields.List(EndAngles);
      ioFields.List(Laws);
    }
    if (ioFields.GetVersion() > 4) ioFields(FittingWithAddedPoints);
    if (ioFields.GetVersion() > 5) ioFields(UnfoldPlane, UnfoldOrigin, TransferTolerance);
  }
};

// Of the third loader: objects stand in the base record, in the order of the fields.
struct ThirdRecord {
  static constexpr std::int16_t Version = 3;
  std::int16_t Edges = 0, InitialLocation = Nothing, HasTarget = 0, ItemType = ZorQelJournal::Creation;
  PlaneRecord NewPosition, Target;
  bool DifferentiatesTornEdges = false;
  std::int32_t CellsToFix = 0, Wires = 0, Laws = 0;
  std::vector<double> EndAngles;

  void Fields(ZorRecordFields& ioFields) {
    ioFields(Edges, InitialLocation);
    // Plane and FaceInPlane are the two highest values, so this covers both; a value added above
    // them would be taken for a plane as well.
    if (InitialLocation >= Plane) ioFields(NewPosition);
    ioFields(HasTarget);
    if (HasTarget) ioFields(Target);
    ioFields(DifferentiatesTornEdges, ItemType);
    // Version 1 ends with the item type, version 2 adds the edges to fix, and version 3 the wires,
    // laws and angles. Counts that are not read stay 0 and take no objects.
    if (ioFields.GetVersion() > 1) ioFields(CellsToFix);
    if (ioFields.GetVersion() <= 2) return;
    ioFields(Wires, Laws);
    ioFields.List(EndAngles);
  }
};

// Of the first two loaders. The first one's ended with the number of edges.
struct FirstRecord {
  static constexpr std::int16_t Version = 2;
  std::int16_t Edges = 0, ItemType = ZorQelJournal::Creation;
  bool HasPlane = false, HasOrigin = false, HasInitialCells = false, DifferentiatesTornEdges = false;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Edges, HasPlane, HasOrigin, HasInitialCells, DifferentiatesTornEdges, ItemType);
  }
};

Tag TagOf(const ZorIQelObject* iObject) { return iObject ? static_cast<Tag>(iObject->GetPersistentTag()) : -1; }
// A null object still gets its entry, -1, so a law keeps the place of its wire.
template <class Objects>
std::vector<Tag> TagsOf(const Objects& iObjects) {
  std::vector<Tag> tags;
  for (const auto& object : iObjects) tags.push_back(TagOf(object));
  return tags;
}

// The skin and what belongs to it, in the order of an old record.
class ObjectReader {
 public:
  explicit ObjectReader(const ZorListPtrZorIQelObject& iObjects) : _Objects(iObjects) {}
  template <class T>
  T* Next() {
    // The place moves on even if the object is of another type, which gives null. It starts at 0
    // and is raised before use, since the list counts from 1.
    return dynamic_cast<T*>(_Objects.GetOrNull(++_Place));
  }
  // As many as the record says, or as there are.
  template <class T>
  ZorListPtr<T> Next(int iCount) {
    ZorListPtr<T> list;
    for (int i = 0; i < iCount && _Place < _Objects.Size(); i++) list.Append(Next<T>());
    // Places without a fitting object are used up but not kept: a count of 3 with one null gives 2
    // entries, and the next call goes on after all 3.
    list.RemoveNulls();
    return list;
  }

 private:
  const ZorListPtrZorIQelObject& _Objects;
  int _Place = 0;
};

ZorTopFrFShellUnfoldImpl* Rebuild(ZorLoadedBase& iBase, ZorBody* iSkin, Options& iOptions) {
  // Create raises if the skin was not found. Until release this pointer owns the operator, so an
  // error while options are set or the base is restored does not leave it behind.
  std::unique_ptr<ZorTopFrFShellUnfoldImpl> unfold(ZorTopFrFShellUnfoldImpl::Create(iBase.Factory, &iBase.TopData, iSkin));
  unfold->SetOptions(iOptions);
  iBase.Restore(unfold.get());
  return unfold.release();
}

ZorTopFrFShellUnfoldImpl* LoadUnfold(ZorQelStream& ioStream, ZorLoadedBase& iBase) {
  Options options;
  ZorBody* skin = nullptr;
  return ZorTopFrFShellUnfoldImpl::ReadOptions(ioStream, iBase.Factory, options, skin) ? Rebuild(iBase, skin, options) : nullptr;
}

void ReadInitialCells(Options& oOptions, ObjectReader& ioObjects) {
  oOptions.InitialVertex = ioObjects.Next<ZorVertex>();
  oOptions.InitialEdge = ioObjects.Next<ZorEdge>();
  oOptions.InitialFace = ioObjects.Next<ZorFace>();
}

ZorTopFrFShellUnfoldImpl* LoadThird(ZorQelStream& ioStream, ZorLoadedBase& iBase) {
  ThirdRecord record;
  if (!ZorReadRecord(ioStream, record)) return nullptr;
  ObjectReader objects(iBase.Second);
  Options options;
  // Each Next takes the following object, so these calls must keep the order in which the objects
  // were stored.
  auto* const skin = objects.Next<ZorBody>();
  options.EdgesToTear = objects.Next<ZorEdge>(record.Edges);
  if (record.InitialLocation == EdgeBesideFace) ReadInitialCells(options, objects);
  if (record.InitialLocation == Wire) options.FixedWire = objects.Next<ZorBody>();
  if (record.InitialLocation >= Plane) options.NewPositionPlane = record.NewPosition.Get();
  if (record.InitialLocation == FaceInPlane) options.NewPositionFace = objects.Next<ZorFace>();
  if (record.HasTarget) options.TargetPlane = record.Target.Get();
  options.DifferentiatesTornEdges = record.DifferentiatesTornEdges;
  options.ItemType = record.ItemType;
  options.CellsToFix = objects.Next<ZorCell>(record.CellsToFix);
  // The count is held to the number of objects before it is doubled, so a damaged one cannot
  // overflow: 2000000000 with 10 objects asks for 20, and Next stops at the end. In the pairs, odd
  // places are wires and even ones their images.
  const ZorListPtrZorBody pairs = objects.Next<ZorBody>(std::min(record.Wires, iBase.Second.Size()) * 2);
  for (int i = 1; i <= pairs.Size(); i++) (i % 2 ? options.Wires : options.Images).Append(pairs[i]);
  const ZorListPtr<ZorLaw> laws = objects.Next<ZorLaw>(record.Laws);
  options.Laws.assign(laws.begin(), laws.end());
  for (const double angle : record.EndAngles) options.EndAngles.Append(angle);
  return Rebuild(iBase, skin, options);
}

ZorTopFrFShellUnfoldImpl* LoadFirst(ZorQelStream& ioStream, ZorLoadedBase& iBase) {
  FirstRecord record;
  const int version = ZorReadRecord(ioStream, record);
  if (!version) return nullptr;
  ObjectReader objects(iBase.Second);
  Options options;
  auto* const skin = objects.Next<ZorBody>();
  options.EdgesToTear = objects.Next<ZorEdge>(record.Edges);
  if (record.HasPlane) options.UnfoldPlane = objects.Next<ZorPlane>();
  if (record.HasOrigin) options.UnfoldOrigin = objects.Next<ZorPoint>();
  if (record.HasInitialCells) ReadInitialCells(options, objects);
  // Version 2 has no flag for the wire: its place is read each time, and null leaves the option
  // unset.
  if (version == 2) options.FixedWire = objects.Next<ZorBody>();
  options.DifferentiatesTornEdges = record.DifferentiatesTornEdges;
  options.ItemType = record.ItemType;
  return Rebuild(iBase, skin, options);
}

}  // namespace

bool ZorTopFrFShellUnfoldImpl::ReadOptions(ZorQelStream& ioStream, ZorGeoFactory* iFactory, Options& oOptions, ZorBody*& oSkin) {
  UnfoldRecord record;
  // An unreadable record answers 0 and an older one less than 4; either way the options stay
  // untouched.
  if (ZorReadRecord(ioStream, record) < 4) return false;
  const auto find = [&]<class T>(T*& oObject, Tag tag) {
    // A tag of 0 or -1, a tag without an object and an object of another type all give null, and
    // findAll then leaves the entry out.
    oObject = tag > 0 ? dynamic_cast<T*>(iFactory->FindObject(tag)) : nullptr;
    return oObject;
  };
  const auto findAll = [&](auto& oObjects, const std::vector<Tag>& tags) {
    for (const Tag tag : tags) {
      // The pointer type comes from the list's own elements, so one lambda serves edges, cells,
      // bodies and laws.
      std::remove_cvref_t<decltype(oObjects[1])> object = nullptr;
      if (find(object, tag)) oObjects.Append(object);
    }
  };
  find(oSkin, record.Body);
  findAll(oOptions.EdgesToTear, record.EdgesToTear);
  find(oOptions.InitialVertex, record.InitialCells[0]);
  find(oOptions.InitialEdge, record.InitialCells[1]);
  find(oOptions.InitialFace, record.InitialCells[2]);
  find(oOptions.FixedWire, record.FixedWire);
  if (record.InitialLocation >= Plane) oOptions.NewPositionPlane = record.NewPosition.Get();
  find(oOptions.NewPositionFace, record.NewPositionFace);
  if (record.HasTarget) oOptions.TargetPlane = record.Target.Get();
  oOptions.DifferentiatesTornEdges = record.DifferentiatesTornEdges;
  oOptions.ItemType = record.ItemType;
  findAll(oOptions.CellsToFix, record.CellsToFix);
  findAll(oOptions.Wires, record.Wires);
  findAll(oOptions.Images, record.Images);
  for (const double angle : record.EndAngles) oOptions.EndAngles.Append(angle);
  ZorListPtr<ZorLaw> laws;
  findAll(laws, record.Laws);
  oOptions.Laws.assign(laws.begin(), laws.end());
  oOptions.FittingWithAddedPoints = record.FittingWithAddedPoints;
  find(oOptions.UnfoldPlane, record.UnfoldPlane);
  find(oOptions.UnfoldOrigin, record.UnfoldOrigin);
  oOptions.TransferTolerance = record.TransferTolerance;
  return true;
}

void ZorTopFrFShellUnfoldImpl::SetOptions(Options& iOptions) {
  // The options go through the operator's setters, so their checks apply to loaded data too. What
  // SetEdgesToTear reports in these three is not looked at.
  int diagnosis = 0;
  ZorListPtrZorEdge refused, missing;
  if (iOptions.EdgesToTear.Size() > 0) SetEdgesToTear(iOptions.EdgesToTear, diagnosis, refused, missing);
  SetUnfoldLocation(iOptions.UnfoldPlane, iOptions.UnfoldOrigin);
  if (iOptions.InitialVertex) SetInitialLocation(iOptions.InitialVertex, iOptions.InitialEdge, iOptions.InitialFace);
  if (iOptions.FixedWire) SetInitialLocation(iOptions.FixedWire);
  if (iOptions.NewPositionPlane) SetInitialLocation(*iOptions.NewPositionPlane, iOptions.NewPositionFace);
  if (iOptions.TargetPlane) SetTargetLocation(&*iOptions.TargetPlane);
  SetJournalOptions(iOptions.DifferentiatesTornEdges, static_cast<ZorQelJournal::Type>(iOptions.ItemType));
  SetCellsToFix(iOptions.CellsToFix);
  // A law for each wire: with fewer the record is damaged.
  const bool hasLaws = !iOptions.Laws.empty();
  // hasLaws is taken before this, since resizing fills up with null and would make an empty vector
  // look like laws. With 3 wires and 2 laws the third law becomes null, so the array covers each
  // wire.
  iOptions.Laws.resize(static_cast<std::size_t>(iOptions.Wires.Size()));
  SetWireImages(iOptions.Wires, iOptions.Images, iOptions.EndAngles, hasLaws ? iOptions.Laws.data() : nullptr);
  if (iOptions.FittingWithAddedPoints) SetFittingWithAddedPoints();
  SetTransfertTolerance(iOptions.TransferTolerance);
}

void ZorTopFrFShellUnfoldImpl::WriteInput(ZorQelStream& ioStream) {
  ZorTopFrFShellUnfold::WriteInput(ioStream);
  WriteOptions(ioStream);
}

void ZorTopFrFShellUnfoldImpl::WriteOptions(ZorQelStream& ioStream) const {
  UnfoldRecord record;
  record.Body = TagOf(_InputBody);
  record.EdgesToTear = TagsOf(_EdgesToTear);
  // At most one location is stored, and the order of these tests decides which; the cells, wire or
  // face of the others are not recorded.
  if (_InitialEdge) {
    record.InitialLocation = EdgeBesideFace;
    const ZorCell* const cells[] = {_InitialVertex, _InitialEdge, _InitialFace};
    std::ranges::transform(cells, record.InitialCells, TagOf);
  } else if (_FixedWire) {
    record.InitialLocation = Wire;
    record.FixedWire = TagOf(_FixedWire);
  } else if (_NewPositionPlane) {
    record.InitialLocation = _NewPositionFace ? FaceInPlane : Plane;
    record.NewPosition = PlaneRecord(*_NewPositionPlane);
    record.NewPositionFace = TagOf(_NewPositionFace);
  }
  record.HasTarget = _TargetPlane != nullptr;
  if (_TargetPlane) record.Target = PlaneRecord(*_TargetPlane);
  record.DifferentiatesTornEdges = _DifferentiatesTornEdges;
  record.ItemType = static_cast<std::int16_t>(_ItemType);
  record.CellsToFix = TagsOf(_CellsToFix);
  if (_WireImages) {
    record.Wires = TagsOf(_WireImages->Wires);
    record.Images = TagsOf(_WireImages->Images);
    record.EndAngles.assign(_WireImages->EndAngles.begin(), _WireImages->EndAngles.end());
    record.Laws = TagsOf(_WireImages->Laws);
  }
  record.FittingWithAddedPoints = _FittingWithAddedPoints;
  record.UnfoldPlane = TagOf(_UnfoldPlane);
  record.UnfoldOrigin = TagOf(_UnfoldOrigin);
  record.TransferTolerance = _TransferTolerance;
  ZorWriteRecord(ioStream, record);
}

ZorTopFrFShellUnfold* ZorLoadZorTopFrFShellUnfold(ZorQelStream& ioStream, int, short iVersion) {
  ZorLoadedBase base(ioStream);
  // The base stands before the record in each version, as WriteInput writes it. Without a factory
  // there is nowhere to look for objects. Versions below 3 share the last loader.
  if (!base.Factory) return nullptr;
  return iVersion >= 4 ? LoadUnfold(ioStream, base) : iVersion == 3 ? LoadThird(ioStream, base) : LoadFirst(ioStream, base);
}

void ZorTopFrFShellUnfoldImpl::Dump(ZorQelOutput& ioOutput) {
  const auto writeAll = [&](const auto& objects) {
    // Null entries are left out, but the numbers still tell the place in the list.
    for (int i = 1; i <= objects.Size(); i++)
      if (objects[i]) ioOutput << i << ") " << TagOf(objects[i]) << "\n";
  };
  const auto writeTag = [&](const char* name, const ZorIQelObject* object) {
    ioOutput << name;
    object ? ioOutput << TagOf(object) : ioOutput << "Not Provided";
  };
  ioOutput << "\nNo. of edges to tear: " << _EdgesToTear.Size() << "\n";
  writeAll(_EdgesToTear);
  writeTag("\nUnfoldLocation => PlaneForUnfolding: ", _UnfoldPlane);
  writeTag(" ; Origin: ", _UnfoldOrigin);
  ioOutput << "\n\nInitialLocation => ";
  if (!_HasInitialLocation) {
    ioOutput << "Not Provided";
  } else {
    writeTag("InitialVertex : ", _InitialVertex);
    writeTag(" ; InitialEdge: ", _InitialEdge);
    writeTag(" ; InitialFace: ", _InitialFace);
    writeTag(" ; FixedWire  : ", _FixedWire);
    ioOutput << " ; NewPositioningPlane  : " << (_NewPositionPlane ? "Provided" : "Not Provided");
    writeTag(" ; NewPositionFace  : ", _NewPositionFace);
  }
  ioOutput << "\n\nTargetLocation =>  TargetPlane  : " << (_TargetPlane ? "Provided" : "Not Provided");
  ioOutput << "\n\nJournalOptions => DifferentiateTearedEdges: " << (_DifferentiatesTornEdges ? "TRUE" : "FALSE")
           << " ; ItemType: " << static_cast<int>(_ItemType)
           << "\n\nAccurateEdgeMerging: " << (_FittingWithAddedPoints ? "TRUE" : "FALSE")
           << "\n------------------------------------- Fixation/Constrained parameters "
              "---------------------------------------------\nNo. of edges to fix: "
           << _CellsToFix.Size() << "\n";
  writeAll(_CellsToFix);
  ioOutput << "\nNo. of wires to fix: " << (_WireImages ? _WireImages->Wires.Size() : 0) << "\n";
  // Angles count from 1, two to a wire: wire 3 has numbers 5 and 6. The law shows as 0 if there
  // are no laws at all, and as -1 if just this wire has none.
  for (int i = 1; _WireImages && i <= _WireImages->Wires.Size(); i++)
    ioOutput << i << ") WireToFix: " << TagOf(_WireImages->Wires[i]) << " , ImageWire: " << TagOf(_WireImages->Images[i])
             << " , Law: " << (_WireImages->Laws.empty() ? 0 : TagOf(_WireImages->Laws[static_cast<std::size_t>(i) - 1]))
             << " , StartAngle: " << _WireImages->EndAngles[2 * i - 1] << " , EndAngle: " << _WireImages->EndAngles[2 * i]
             << "\n";
  ioOutput
      << "---------------------------------------------------------------------------------------------------------------------"
         "------\n\n";
  ZorTopFrFShellUnfold::Dump(ioOutput);
}
