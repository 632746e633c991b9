/*
 * Sews the input shells into one joined body and works out, along the edges where they meet, which
 * offset constraints hold there. RunOperator builds a fresh context, and Compute fills it in
 * stages, stopping early according to the run type. The query methods then read that context, so
 * they need a finished run, and a run type that went far enough for the answer they give. The rest
 * serves replay: the input is written as a versioned record keyed by body tags, loaded back into a
 * new operator, or dumped as a script.
 */
#include "ZorhvoConstraintsComputer.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorhvoErrors.h"
#include "ZorhvoLinkCells.h"
#include "ZorhvoUtil.h"
#include "ZorhvoVisualDebug.h"
#include "cut/ZorHybAssemble.h"

ZorhvoConstraintsComputerOpe::ZorhvoConstraintsComputerOpe(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                           ZorhvoComputerInput iInput)
    : ZorTopOperator(iFactory, iTopData), _Input(std::move(iInput)) {}
ZorhvoConstraintsComputerOpe::~ZorhvoConstraintsComputerOpe() = default;

const ZorString& ZorhvoConstraintsComputerOpe::GetOperatorId() const { return ZorOperatorIds::HVOConstraintsComputer; }
ZorExtQelReplay* ZorhvoConstraintsComputerOpe::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

int ZorhvoConstraintsComputerOpe::RunOperator() {
  // The result of an earlier run is dropped before its context is replaced, so an operator that is
  // run again starts from nothing.
  _JoinedBody.reset();
  _Context = std::make_unique<ZorhvoConstraintsComputerContext>(_Input.BaseSurface, this);
  _Context->RunType = _Input.RunType;
  _Context->HasLinearDeformation = _Input.HasLinearDeformation;
  // Zero or a negative tolerance means none was given, and the context keeps its own.
  if (_Input.LayDownTolerance > 0) _Context->LayDownTolerance = _Input.LayDownTolerance;
  // Indexed by the run type, so the order must follow the enum.
  static constexpr const char* suffixes[] = {"_ClassicalRun", "_FindSmoothContactRun", "_AllContactRun", "_FindSharpContactRun",
                                             "_ClassicalOneSmoothZoneRun"};
  // Called on success and on failure alike, so the dump also shows how far a failed run got. An
  // error while drawing is only printed; otherwise it would take the place of the exception being
  // passed on, or fail a run that had succeeded.
  const auto tell = [&] {
    if (_Context->DebugObjectMode > 0) try {
        ZorhvoShowConstraints(*_Context);
      } catch (const ZorXHContext&) {
        ZorQelOutput::GetErr() << " Visual debug error\n";
      }
    _Context->DumpAllAdministrators(suffixes[static_cast<int>(_Input.RunType)]);
  };
  try {
    Compute();
  } catch (const ZorXHContext&) {
    tell();
    throw;
  }
  tell();
  return 1;
}

// The run type decides how far this goes. AllContact needs only the assembled links,
// FindSmoothContact stops after the edges are filtered, and FindSharpContact lays down wires and
// vertices and then groups edges into zone wires. Only the two classical types reach the
// constraint wires.
void ZorhvoConstraintsComputerOpe::Compute() {
  CreateInitBodies();
  AssembleShells();
  if (_Input.RunType == ZorhvoRunType::AllContact) return;
  ComputeLinkEdges();
  if (_Input.RunType == ZorhvoRunType::FindSmoothContact) return;
  for (ZorhvoInitWireBody* wire : _Context->InitWireBodies.NewestFirst()) wire->LayDownOnBase(_JoinedBody.get());
  for (ZorhvoInitVertexBody* vertex : _Context->InitVertexBodies.NewestFirst()) vertex->LayDownOnBase(_JoinedBody.get());
  if (_Input.RunType == ZorhvoRunType::FindSharpContact) return FindZoneWires();

  const bool isWhole = _Input.RunType == ZorhvoRunType::Classical;
  const std::vector<ZorhvoAnomaly*> anomalies = _Context->Anomalies.NewestFirst();
  // A run on one smooth zone gives up quietly here, leaving its shells without constraint wires. A
  // whole run carries on in spite of fatal anomalies, so the later checks can add theirs before
  // RaiseFatal is called at the end.
  if (!isWhole && std::ranges::any_of(anomalies, &ZorhvoAnomaly::IsFatal)) return;
  std::vector<ZorhvoInitShellBody*> variables = _Context->InitShellBodies.NewestFirst();
  std::erase_if(variables, [](const ZorhvoInitShellBody* iShell) { return iShell->GetType() != ZorhvoConstraint::Variable; });
  // Each pass covers its whole list before the next one starts: all the final wires exist before
  // any of them looks for its values, and the values are searched before the constraint wires are
  // put together.
  for (ZorhvoInitShellBody* shell : variables) shell->CreateFinalWires();
  for (ZorhvoFinalWire* wire : _Context->FinalWires.OldestFirst()) wire->FindValues();
  for (ZorhvoInitShellBody* shell : variables) shell->ComputeConstraintWires(isWhole);
  for (ZorhvoInitVertexBody* vertex : _Context->InitVertexBodies.NewestFirst()) vertex->CheckUse(_JoinedBody.get());
  for (ZorhvoLinkVertex* vertex : _Context->LinkVertices.NewestFirst())
    vertex->CheckImplicitValue(!_Input.HasNoFreeBorder, _JoinedBody.get());
  if (!isWhole) return;
  // Fatal anomalies come first, so warnings are handed over only when none of them has ended the
  // run.
  ZorhvoAnomaly::RaiseFatal(*_Context);
  ZorhvoAnomaly::HandOverWarnings(*_Context);
}

// Variable shells are created before constant ones, whatever their order in the input. Reading
// newest first therefore meets the constants first. With A constant, B variable and C constant,
// the creation order is B, A, C and the newest is C, whose orientation AssembleShells then uses.
void ZorhvoConstraintsComputerOpe::CreateInitBodies() {
  for (const bool isConstant : {false, true})
    for (const ZorhvoComputerInput::Shell& shell : _Input.Shells)
      if (shell.Value.has_value() == isConstant) {
        // The pointer is needed only to set the zone number; later steps find the shell again
        // through the context's InitShellBodies.
        auto* const init =
            new ZorhvoInitShellBody(*_Context, shell.Body, shell.Value ? &*shell.Value : nullptr, shell.Orientation);
        init->SmoothZoneNumber = shell.SmoothZone;
      }
  for (const ZorhvoComputerInput::Wire& wire : _Input.Wires)
    new ZorhvoInitWireBody(*_Context, wire.Body, wire.Value ? &*wire.Value : nullptr);
  for (const ZorhvoComputerInput::Vertex& vertex : _Input.Vertices)
    new ZorhvoInitVertexBody(*_Context, vertex.Body, vertex.Value, vertex.IsWireEnd);
  // Border wires wait until all the shells, wires and vertices of the input have been created.
  for (ZorhvoInitShellBody* shell : _Context->InitShellBodies.NewestFirst()) shell->CreateBorderWires();
}

// The newest skin decides which way the joined body looks against the base surface.
void ZorhvoConstraintsComputerOpe::AssembleShells() {
  ZorListPtrZorBody bodies;
  for (const ZorhvoInitShellBody* shell : _Context->InitShellBodies.NewestFirst()) bodies.Append(shell->GetBody());
  // Without this check, front() below would be called on an empty vector.
  if (bodies.Size() == 0) ZorhvoRaiseInternalData();
  const short orientation = _Context->InitShellBodies.NewestFirst().front()->Orientation;
  // Kept as a member because GetSmoothContactFaces follows faces through it long after the
  // assembly object is gone.
  _Journal = _Context->MakeJournal();
  ZorTopData data = _Context->MakeData(_Journal);
  ZorHybAssemble assembly(GetFactory(), &data, bodies);
  assembly.SetTolerance(0.1);
  assembly.SetFreezeMode(0);
  try {
    assembly.Run();
  } catch (const ZorXHContext&) {
    ZorhvoTell("Assemble Operator Error of all input shells.");
    throw;
  }
  // Only the result of joining several bodies is held as a temporary. For a single body the holder
  // stays null, so leaving this scope does not dispose of the result.
  const ZorTemporary<ZorBody> assembled(bodies.Size() > 1 ? assembly.GetResult() : nullptr);
  _JoinedBody.reset(ZorhvoUtil::ShareBody(*_Context, assembly.GetResult(), orientation == -1));
  ZorhvoUtil::NameBody(*_Context, _JoinedBody.get(), "JoinedBody");
  // Borders of variable shells make their link cells in a first pass and those of constant shells
  // in a second. The assembly has to be alive for both, since its result is what the borders are
  // matched against.
  for (const ZorhvoConstraint::Type type : {ZorhvoConstraint::Variable, ZorhvoConstraint::Constant})
    for (ZorhvoBorderWire* wire : _Context->BorderWires.NewestFirst())
      if (wire->GetOwner().GetType() == type) wire->CreateLinkCells(assembly, assembly.GetResult(), orientation);
}

void ZorhvoConstraintsComputerOpe::ComputeLinkEdges() {
  const std::vector<ZorhvoLinkEdge*> edges = _Context->LinkEdges.NewestFirst();
  // Without free borders, an edge that is purely variable and whose first border wire is not
  // isolated is marked variable. This is done for all edges before the loop below computes any
  // final constraint.
  if (_Input.RunType == ZorhvoRunType::Classical && _Input.HasNoFreeBorder)
    for (ZorhvoLinkEdge* edge : edges)
      if (edge->GetType() == ZorhvoConstraint::Variable && !edge->BorderEdges.front()->Wire.IsIsolated()) edge->SetVariable();
  for (ZorhvoLinkEdge* edge : edges) {
    if (_Input.RunType == ZorhvoRunType::FindSmoothContact)
      edge->FilterForSmoothContact();
    else if (_Input.RunType == ZorhvoRunType::FindSharpContact)
      edge->FilterForSharpContact();
    else
      edge->ComputeFinalConstraint();
  }
}

// Groups the living edges greedily: each joins the first subset that accepts it, or starts a new
// one. The grouping thus depends on the order of the edges, and the final wires are created only
// once it is complete.
void ZorhvoConstraintsComputerOpe::FindZoneWires() {
  std::vector<ZorhvoLinkEdgeSubSet*> subSets;
  for (ZorhvoLinkEdge* edge : _Context->LinkEdges.NewestFirst()) {
    edge->FilterForSharpContact();  // wires laid on it may have revived it
    // TryAdd changes the subset when it accepts. Because none_of stops at the first success, an
    // edge enters one subset at most: if the first refuses and the second accepts, a third is not
    // asked and no new subset is made.
    if (edge->IsAlive && std::ranges::none_of(subSets, [&](ZorhvoLinkEdgeSubSet* iSubSet) { return iSubSet->TryAdd(*edge); }))
      subSets.push_back(new ZorhvoLinkEdgeSubSet(*_Context, *edge));
  }
  for (ZorhvoLinkEdgeSubSet* subSet : subSets) subSet->CreateFinalWires();
}

// Shells are matched by pointer, not by tag or shape, so callers must pass the very body they put
// in the input. An unknown body raises, and so does a call made before any run has created the
// context.
const ZorhvoInitShellBody& ZorhvoConstraintsComputerOpe::FindShell(const ZorBody* iShell) const {
  for (const ZorhvoInitShellBody* shell : ZorhvoNeed(_Context.get())->InitShellBodies.OldestFirst())
    if (shell->GetBody() == iShell) return *shell;
  ZorhvoRaiseInternalData();
}

// Gathers the faces of constant shells that border an edge whose final constraint is Constant.
// Edges without a final constraint are skipped.
ZorListPtrZorFace ZorhvoConstraintsComputerOpe::GetSmoothContactFaces() const {
  ZorListPtrZorFace faces;
  for (const ZorhvoLinkEdge* link : _Context->LinkEdges.NewestFirst()) {
    if (!link->GetFinalConstraint() || link->GetFinalConstraint()->Kind != ZorhvoFinalConstraint::Constant) continue;
    for (const ZorhvoBorderEdge* border : link->BorderEdges) {
      const ZorhvoInitShellBody& owner = border->Wire.GetOwner();
      if (owner.GetType() != ZorhvoConstraint::Constant) continue;
      // The journal leads from a face of the input shell to what the assembly made of it, which
      // may be several faces. Locate gives 0 for a face not yet in the list, so a face with two
      // such edges is still listed once.
      for (ZorCell* face : ZorhvoUtilJournal::FindLastCells(_Journal, ZorhvoUtil::GetBoundedFace(border->Edge, owner.GetBody())))
        if (faces.Locate(static_cast<ZorFace*>(face)) == 0) faces.Append(static_cast<ZorFace*>(face));
    }
  }
  return faces;
}

ZorListPtrZorFace ZorhvoConstraintsComputerOpe::GetShellSmoothContactFaces(const ZorBody* iShell) const {
  ZorListPtrZorFace faces;
  FindShell(iShell).CollectFacesWithAliveLinkEdges(faces);
  return faces;
}

bool ZorhvoConstraintsComputerOpe::AreShellsInContact(const ZorBody* iFirst, const ZorBody* iSecond, bool iOnlySmooth) const {
  return FindShell(iFirst).IsNeighbour(FindShell(iSecond), iOnlySmooth);
}
bool ZorhvoConstraintsComputerOpe::HasVariableNeighbour(const ZorBody* iShell) const {
  return FindShell(iShell).HasVariableNeighbour();
}
bool ZorhvoConstraintsComputerOpe::HasMixedContact(const ZorBody* iShell) const {
  const ZorhvoInitShellBody& shell = FindShell(iShell);
  // Contact is mixed when some variable shell counts as a neighbour in general but no longer does
  // once only smooth contact is accepted.
  return std::ranges::any_of(_Context->InitShellBodies.OldestFirst(), [&](const ZorhvoInitShellBody* iOther) {
    return iOther->GetType() == ZorhvoConstraint::Variable && shell.IsNeighbour(*iOther, false) &&
           !shell.IsNeighbour(*iOther, true);
  });
}
// A step is a smooth edge between two constant shells whose values differ by more than the
// tolerance. Values 2 and 5 make one under a tolerance below 3, while 2 and 2 do not. Edges with
// fewer than two borders have nothing to compare, and with more than two only the first and the
// last are looked at.
ZorListPtrZorCell ZorhvoConstraintsComputerOpe::GetSteps() const {
  ZorListPtrZorCell steps;
  for (const ZorhvoLinkEdge* link : _Context->LinkEdges.OldestFirst()) {
    if (link->GetSharpness() != ZorhvoLinkEdge::Sharpness::Smooth || link->BorderEdges.size() < 2) continue;
    const ZorhvoInitShellBody &first = link->BorderEdges.front()->Wire.GetOwner(),
                              &second = link->BorderEdges.back()->Wire.GetOwner();
    if (first.IsConstant() && second.IsConstant() && std::abs(first.GetValue() - second.GetValue()) > _Context->ValueTolerance)
      steps.Append(link->GetCell());
  }
  return steps;
}
const std::vector<ZorhvoConstraintWire>& ZorhvoConstraintsComputerOpe::GetConstraintWires(const ZorBody* iShell) const {
  return FindShell(iShell).ConstraintWires;
}

std::vector<ZorhvoZoneWire> ZorhvoConstraintsComputerOpe::GetSmoothZoneWires(int iZone) const {
  std::vector<ZorhvoZoneWire> wires;
  for (const ZorhvoLinkEdgeSubSet* subSet : _Context->SubSets.NewestFirst()) {
    const std::array<int, 2>& zones = subSet->GetSmoothZones();
    if (zones[0] != iZone && zones[1] != iZone) continue;
    // The side picks the extrapolation that belongs to the asked zone, and the other side names
    // the neighbour. With zones 3 and 7 and iZone 7, side is 1 and the neighbour is zones[0],
    // which is 3.
    const int side = zones[0] == iZone ? 0 : 1;
    for (const ZorhvoFinalWire* wire : subSet->GetFinalWires())
      wires.push_back(
          {wire->GetBody(), wire->GetExtrapolation(side), wire->GetConvexity(), zones[static_cast<std::size_t>(1 - side)]});
  }
  return wires;
}

// Declares the bodies this operator reads: base surface, constant shells, variable shells, wires
// in the same two groups, then vertices. The base class is called last, once the inputs are known.
void ZorhvoConstraintsComputerOpe::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_Input.BaseSurface, 32);
  for (const bool isConstant : {true, false})
    for (const ZorhvoComputerInput::Shell& shell : _Input.Shells)
      if (shell.Value.has_value() == isConstant) AddInputBody(shell.Body, 32);
  for (const bool isConstant : {true, false})
    for (const ZorhvoComputerInput::Wire& wire : _Input.Wires)
      if (wire.Value.has_value() == isConstant) AddInputBody(wire.Body, 32);
  for (const ZorhvoComputerInput::Vertex& vertex : _Input.Vertices) AddInputBody(vertex.Body, 32);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

namespace {

// Bodies stand in records by their tags.
struct ComputerRecord {
  // Raise this whenever a field is added, and guard the new field by version in Fields. A version
  // 3 record, for instance, holds the run type, the free border flag, vertices and zones, but
  // neither LinearDeformation nor IsWireEnd, which then keep their defaults.
  static constexpr std::int16_t Version = 5;
  struct ConstantShell {
    std::uint32_t Tag = 0;
    std::int16_t Orientation = 1;
    double Value = 0;
    void Fields(ZorRecordFields& ioFields) { ioFields(Tag, Orientation, Value); }
  };
  struct VariableShell {
    std::uint32_t Tag = 0;
    std::int16_t Orientation = 1;
    void Fields(ZorRecordFields& ioFields) { ioFields(Tag, Orientation); }
  };
  struct Constant {
    std::uint32_t Tag = 0;
    double Value = 0;
    void Fields(ZorRecordFields& ioFields) { ioFields(Tag, Value); }
  };
  struct Vertex {
    std::uint32_t Tag = 0;
    double Value = 0;
    bool IsWireEnd = false;
    void Fields(ZorRecordFields& ioFields) {
      ioFields(Tag, Value);
      if (ioFields.GetVersion() >= 5) ioFields(IsWireEnd);
    }
  };
  struct Zone {
    std::uint32_t Tag = 0;
    std::int16_t Number = 0;
    void Fields(ZorRecordFields& ioFields) { ioFields(Tag, Number); }
  };
  std::int16_t RunType = 0, LinearDeformation = 0;
  bool HasNoFreeBorder = false;
  double LayDownTolerance = 0;
  std::uint32_t BaseSurface = 0;
  std::vector<ConstantShell> ConstantShells;
  std::vector<VariableShell> VariableShells;
  std::vector<Constant> ConstantWires;
  std::vector<Vertex> Vertices;
  std::vector<std::uint32_t> VariableWires;
  std::vector<Zone> Zones;

  // The calls here fix the order in the stream, which is not the order of declaration:
  // VariableWires comes before Vertices. Moving a call would make existing records unreadable.
  void Fields(ZorRecordFields& ioFields) {
    if (ioFields.GetVersion() >= 2) ioFields(RunType);
    if (ioFields.GetVersion() >= 4) ioFields(LinearDeformation);
    if (ioFields.GetVersion() >= 3) ioFields(HasNoFreeBorder);
    ioFields(LayDownTolerance, BaseSurface);
    ioFields.List(ConstantShells);
    ioFields.List(VariableShells);
    ioFields.List(ConstantWires);
    ioFields.List(VariableWires);
    if (ioFields.GetVersion() >= 3) ioFields.List(Vertices);
    if (ioFields.GetVersion() >= 2) ioFields.List(Zones);
  }
};

// Raises when the tag leads to no object or to one that is not a body, so MakeInput never stores a
// null body.
ZorBody* FindBody(const ZorGeoFactory* iFactory, std::uint32_t iTag) {
  return ZorhvoNeed(dynamic_cast<ZorBody*>(iFactory->FindObject(iTag, ZorType::Body)));
}

// Constant shells come back before variable ones, so their mixed order in the original input is
// lost. That does no harm, because CreateInitBodies sorts by kind anyway and the order within each
// kind is kept.
ZorhvoComputerInput MakeInput(const ZorGeoFactory* iFactory, const ComputerRecord& iRecord) {
  ZorhvoComputerInput input;
  const auto find = [&](std::uint32_t iTag) { return FindBody(iFactory, iTag); };
  input.BaseSurface = find(iRecord.BaseSurface);
  for (const auto& shell : iRecord.ConstantShells) input.Shells.push_back({find(shell.Tag), shell.Orientation, shell.Value});
  for (const auto& shell : iRecord.VariableShells) input.Shells.push_back({find(shell.Tag), shell.Orientation, std::nullopt});
  for (const auto& wire : iRecord.ConstantWires) input.Wires.push_back({find(wire.Tag), wire.Value});
  for (const std::uint32_t wire : iRecord.VariableWires) input.Wires.push_back({find(wire), std::nullopt});
  for (const auto& vertex : iRecord.Vertices) input.Vertices.push_back({find(vertex.Tag), vertex.Value, vertex.IsWireEnd});
  // Zones are stored apart from the shells and matched by persistent tag. A shell without an entry
  // keeps its default zone.
  for (const auto& zone : iRecord.Zones)
    for (ZorhvoComputerInput::Shell& shell : input.Shells)
      if (shell.Body->GetPersistentTag() == zone.Tag) shell.SmoothZone = zone.Number;
  // Checked before the cast because the run type later serves as an index into tables of five
  // names.
  if (iRecord.RunType < 0 || iRecord.RunType > 4) ZorhvoRaiseInternalData();
  input.RunType = static_cast<ZorhvoRunType>(iRecord.RunType);
  input.HasLinearDeformation = iRecord.LinearDeformation != 0;
  input.HasNoFreeBorder = iRecord.HasNoFreeBorder;
  input.LayDownTolerance = iRecord.LayDownTolerance;
  return input;
}

}  // namespace

// The base class writes first and the record follows; ZorLoadHVOConstraintsComputer has to read
// them in that same order.
void ZorhvoConstraintsComputerOpe::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  ComputerRecord record;
  record.RunType = static_cast<std::int16_t>(_Input.RunType);
  record.LinearDeformation = _Input.HasLinearDeformation;
  record.HasNoFreeBorder = _Input.HasNoFreeBorder;
  record.LayDownTolerance = _Input.LayDownTolerance;
  record.BaseSurface = _Input.BaseSurface->GetPersistentTag();
  for (const ZorhvoComputerInput::Shell& shell : _Input.Shells) {
    const std::uint32_t tag = shell.Body->GetPersistentTag();
    if (shell.Value)
      record.ConstantShells.push_back({tag, shell.Orientation, *shell.Value});
    else
      record.VariableShells.push_back({tag, shell.Orientation});
    // Only numbers above 0 are written; 0 stands for a shell outside any smooth zone.
    if (shell.SmoothZone > 0) record.Zones.push_back({tag, static_cast<std::int16_t>(shell.SmoothZone)});
  }
  for (const ZorhvoComputerInput::Wire& wire : _Input.Wires) {
    const std::uint32_t tag = wire.Body->GetPersistentTag();
    if (wire.Value)
      record.ConstantWires.push_back({tag, *wire.Value});
    else
      record.VariableWires.push_back(tag);
  }
  for (const ZorhvoComputerInput::Vertex& vertex : _Input.Vertices)
    record.Vertices.push_back({vertex.Body->GetPersistentTag(), vertex.Value, vertex.IsWireEnd});
  ZorWriteRecord(ioStream, record);
}

ZorTopOperator* ZorLoadHVOConstraintsComputer(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  // An unsuitable base gives null before the record is read, whereas a record that cannot be read
  // raises.
  if (!base.Factory || base.First.Size() > 0 || base.Second.Size() == 0) return nullptr;
  ComputerRecord record;
  if (!ZorReadRecord(ioStream, record)) ZorhvoRaiseInternalData();
  auto computer = std::make_unique<ZorhvoConstraintsComputerOpe>(base.Factory, &base.TopData, MakeInput(base.Factory, record));
  // The unique_ptr keeps the operator from leaking if Restore throws; after release the caller
  // owns it.
  base.Restore(computer.get());
  return computer.release();
}

// A script for a replay tool.
void ZorhvoConstraintsComputerOpe::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  constexpr const char* rule = "# -----------------------------\n";
  static constexpr const char* runs[] = {"ClassicalRun", "FindSmoothContactRun", "AllContactRun", "FindSharpContactRun",
                                         "ClassicalOneSmoothZoneRun"};
  struct Name {
    const ZorBody* Body;
    std::string Text;
  };
  // One list per kind, indexed as in kinds and counts. Numbering starts at 1 within each kind, so
  // a constant, a variable and another constant shell become CstBody1, VarBody1 and CstBody2.
  std::vector<Name> names[5];
  static constexpr const char* kinds[] = {"CstBody", "VarBody", "CstWire", "VarWire", "CstVertex"};
  const auto name = [&](int iKind, const ZorBody* iBody) {
    names[iKind].push_back({iBody, kinds[iKind] + std::to_string(names[iKind].size() + 1)});
  };
  for (const ZorhvoComputerInput::Shell& shell : _Input.Shells) name(shell.Value ? 0 : 1, shell.Body);
  for (const ZorhvoComputerInput::Wire& wire : _Input.Wires) name(wire.Value ? 2 : 3, wire.Body);
  for (const ZorhvoComputerInput::Vertex& vertex : _Input.Vertices) name(4, vertex.Body);

  ioOutput << rule << "#     HVOConstraintsComputer     \n" << rule;
  static constexpr const char* counts[][2] = {{" shell constant", " shells constants"},
                                              {" offset variable", " shells variables"},
                                              {" wire constant", " wires constants"},
                                              {" wire variable", " wires variables"},
                                              {" vertex constant", " vertex constants"}};
  // The comparison serves as the column index: 0 or 1 bodies take the first wording, 2 or more the
  // second.
  for (int kind = 0; kind < 5; kind++) ioOutput << "# " << names[kind].size() << counts[kind][names[kind].size() > 1] << "\n";
  ioOutput << rule << "# layDownTolerance = " << _Input.LayDownTolerance << "\n" << rule << "\n";
  ioOutput << "SET BaseSurface    tag" << _Input.BaseSurface->GetPersistentTag() << "\n";
  for (const std::vector<Name>& list : names)
    for (const Name& entry : list) ioOutput << "SET " << entry.Text << "   tag" << entry.Body->GetPersistentTag() << "\n";
  ioOutput << "BEGIN HVO_CONSTRAINT_COMPUTER\n\n  SET RUN_TYPE  " << runs[static_cast<int>(_Input.RunType)] << "\n";
  if (_Input.HasLinearDeformation) ioOutput << "  SET LINEAR_DEFORMATION ON\n";
  if (_Input.HasNoFreeBorder) ioOutput << "  SET NO_FREE_BORDER ON\n";
  ioOutput << "\n  # Creation de l'operateur avec sa base surface\n  # --------------------------------------------\n"
           << "  SET BASE_SURFACE  BaseSurface\n";
  // The lists are searched in order of kind and the first match wins. A body that was not named
  // above would give an empty text.
  const auto nameOf = [&](const ZorBody* iBody) {
    for (const std::vector<Name>& list : names)
      if (const auto found = std::ranges::find(list, iBody, &Name::Body); found != list.end()) return found->Text;
    return std::string();
  };
  if (!names[0].empty())
    ioOutput << "\n  # Append des shells constants, de leur orientation\n  # par rapport a la surface de base et de leur valeur\n"
             << "  # --------------------------------------------------\n";
  for (const ZorhvoComputerInput::Shell& shell : _Input.Shells)
    if (shell.Value)
      ioOutput << "  SET CST_SHELL  " << nameOf(shell.Body) << "  " << shell.Orientation << "  " << *shell.Value << "\n";
  if (!names[1].empty())
    ioOutput << "\n  # Append des shells variables et de leur orientation\n  # par rapport a la surface de base\n"
             << "  # --------------------------------------------------\n";
  for (const ZorhvoComputerInput::Shell& shell : _Input.Shells)
    if (!shell.Value) ioOutput << "  SET VAR_SHELL  " << nameOf(shell.Body) << "  " << shell.Orientation << "\n";
  if (!names[2].empty())
    ioOutput << "\n  # Append des wires constants et de leur valeur\n  # --------------------------------------------\n";
  for (const ZorhvoComputerInput::Wire& wire : _Input.Wires)
    if (wire.Value) ioOutput << "  SET CST_WIRE   " << nameOf(wire.Body) << "  " << *wire.Value << "\n";
  if (!names[3].empty()) ioOutput << "\n  # Append des wires variables\n  # --------------------------\n";
  for (const Name& wire : names[3]) ioOutput << "  SET VAR_WIRE   " << wire.Text << "\n";
  if (!names[4].empty())
    ioOutput << "\n  # Append des vertex constants et de leur valeur\n  # --------------------------------------------\n";
  for (const ZorhvoComputerInput::Vertex& vertex : _Input.Vertices)
    ioOutput << "  SET CST_VERTEX   " << nameOf(vertex.Body) << "  " << vertex.Value << "\n";
  const double usual = ZorGetTolerance(GetFactory()).Length();
  // The tolerance is written only when it differs from the usual one by more than a thousandth of
  // it. If the usual is 0.001, then 0.0010005 is left out and 0.002 is written.
  if (std::abs(_Input.LayDownTolerance - usual) > usual / 1000)
    ioOutput << "\n  # Modification de la tolerance de posage\n  # --------------------------------------\n"
             << "  SET LAYDOWN_TOLERANCE  " << _Input.LayDownTolerance << "\n";
  if (std::ranges::any_of(_Input.Shells, [](const ZorhvoComputerInput::Shell& iShell) { return iShell.SmoothZone > 0; })) {
    ioOutput << "\n";
    // As soon as one shell has a zone, a line is written for each shell, including those with zone
    // 0.
    for (const ZorhvoComputerInput::Shell& shell : _Input.Shells)
      ioOutput << "  SET NUM_SMOOTHZONE tag" << shell.Body->GetPersistentTag() << "   " << shell.SmoothZone << "\n";
  }
  ioOutput << "\n  COMPUTE\n\nEND HVO_CONSTRAINT_COMPUTER\n\n";
}
