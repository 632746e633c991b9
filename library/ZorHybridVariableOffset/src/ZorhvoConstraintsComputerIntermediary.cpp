/*
 * Stands between the offset operator's context and the constraints computer: it turns skins, wires
 * and vertices into the computer's input, runs it, and carries the answers back to the skins and
 * smooth zones. The public runs share the same steps, AddSkins, then the wires where they matter,
 * then Compute, and differ in run type and in what they read back. Run also remembers unused
 * constant skins and steps between constants, which CheckSteps and CheckConstantSkinsAreUsed judge
 * later, so it has to come before them.
 */
#include "ZorhvoConstraintsComputerIntermediary.h"

#include "ZorhvoConnectedConstantSubBodies.h"
#include "ZorhvoErrors.h"
#include "ZorhvoInputWire.h"
#include "ZorhvoSmoothZone.h"
#include "ZorhvoSubBodyOffset.h"
#include "ZorhvoUtil.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"

// A skin that has been split is represented by its children, so only leaves go to the computer;
// sending both would cover the same area twice.
static std::vector<ZorhvoSubBodyOffset*> GetLeaves(const ZorhvoHybridVariableOffsetContext& iContext) {
  std::vector<ZorhvoSubBodyOffset*> skins = iContext.SubBodies.NewestFirst();
  std::erase_if(skins, [](const ZorhvoSubBodyOffset* iSkin) { return !iSkin->IsLeaf(); });
  return skins;
}
static bool HasVariable(const std::vector<ZorhvoSubBodyOffset*>& iSkins) {
  return std::ranges::any_of(iSkins, &ZorhvoSubBodyOffset::IsVariable);
}

void ZorhvoConstraintsComputerIntermediary::AddSkins(const std::vector<ZorhvoSubBodyOffset*>& iSkins) {
  // This clears the whole input, wires and vertices included, so AddSkins must come before
  // AddWiresAndVertices.
  _Input = {};
  for (const ZorhvoSubBodyOffset* skin : iSkins)
    _Input.Shells.push_back(
        {skin->GetBodyToOffset(), skin->GetOrientation(), skin->GetValue(), skin->Zone ? skin->Zone->GetNumber() : 0});
}

// Wires that meet share an end.
void ZorhvoConstraintsComputerIntermediary::AddVertex(ZorBody* iVertex, double iValue, bool iIsWireEnd) {
  const ZorVertex* const vertex = iVertex->GetCells<ZorVertex>().GetOrNull(1);
  // Only ends of wires are merged, and only if both place and value agree. Two wires meeting with
  // value 2 give one vertex; meeting with 2 and 5 they give two, so the clash still reaches the
  // computer. Vertices given by the user are added without this test.
  for (const ZorhvoComputerInput::Vertex& other : _Input.Vertices)
    if (iIsWireEnd && std::abs(other.Value - iValue) <= _Context.ValueTolerance &&
        ZorhvoUtil::AreVerticesClose(other.Body->GetCells<ZorVertex>()[1], vertex, _Context.LengthTolerance))
      return;
  _Input.Vertices.push_back({iVertex, iValue, iIsWireEnd});
}

// A wire with two values is a variable one between two vertices.
void ZorhvoConstraintsComputerIntermediary::AddWiresAndVertices() {
  // The given vertices go in first, so that a wire end falling on one with the same value is not
  // added again.
  for (const ZorhvoInputVertex* vertex : _Context.InputVertices.NewestFirst()) AddVertex(vertex->Body, vertex->Value, false);
  for (const ZorhvoInputWire* wire : _Context.InputWires.NewestFirst()) {
    if (wire->GetType() == ZorhvoInputWire::MediumCurve) continue;
    const bool isConstant = wire->GetType() == ZorhvoInputWire::Constant;
    _Input.Wires.push_back({wire->GetBody(), isConstant ? std::optional(wire->GetFirstValue()) : std::nullopt});
    // Only a wire body of dimension 1 has a first and a last edge from which its two end vertices
    // can be taken.
    if (wire->GetType() != ZorhvoInputWire::ExplicitVariable || wire->GetBody()->GetDimension() != 1) continue;
    const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(wire->GetBody()->GetDomain(1));
    for (const auto& [vertex, value] : {std::pair(edges.front().GetFirstVertex(), wire->GetFirstValue()),
                                        std::pair(edges.back().GetLastVertex(), wire->GetLastValue())}) {
      // The input holds plain pointers, so _WireEnds keeps these bodies alive for the computer. If
      // AddVertex drops the end as a duplicate, the body merely stays here.
      _WireEnds.emplace_back(ZorhvoUtil::CreateBody(_Context, vertex));
      AddVertex(_WireEnds.back().get(), value, true);
    }
  }
}

std::unique_ptr<ZorhvoConstraintsComputerOpe> ZorhvoConstraintsComputerIntermediary::Compute(ZorhvoRunType iType,
                                                                                             ZorBody* iBaseSurface) {
  const bool isDeformed = _Context.CompositeOptionsMode != 0 || _Context.LinearDeformationMode != 0;
  _Input.BaseSurface = iBaseSurface;
  _Input.RunType = iType;
  _Input.HasLinearDeformation = isDeformed;
  // Deformation implies that there are no free borders; the environment variable can ask for the
  // same without it.
  _Input.HasNoFreeBorder = isDeformed || ZorMathDebug::_integerGetEnv("ZorVariableOffset_NoFreeBorder") != 0;
  _Input.LayDownTolerance = _Context.LayDownTolerance;
  ZorTopData data = _Context.MakeData();
  auto computer = std::make_unique<ZorhvoConstraintsComputerOpe>(_Context.GetFactory(), &data, _Input);
  computer->SetWarningMode(_Context.GetOperator()->GetWarningMode());
  try {
    computer->Run();
  } catch (const ZorXHContext&) {
    ZorhvoTell("VarOffsetInputBuild Operator Error.");
    throw;
  }
  // Reached only after a successful run; on failure the exception leaves first and no warnings are
  // transferred.
  _Context.TransferWarnings(*computer);
  return computer;
}

std::shared_ptr<const ZorhvoSewnSurface> ZorhvoConstraintsComputerIntermediary::ReadBack(
    ZorhvoConstraintsComputerOpe& ioComputer, const std::vector<ZorhvoSubBodyOffset*>& iSkins) {
  for (ZorhvoSubBodyOffset* skin : iSkins)
    if (skin->IsVariable()) {
      // With TestBetterWireList, a new wire is skipped if the skin already had one of its kind,
      // constant or not. The copy is taken before anything is added, so a skin that had only a
      // constant wire receives two new variable ones, not just the first.
      const std::vector<ZorhvoConstraintWire> known = _Context.Options.TestBetterWireList ? skin->Wires : decltype(skin->Wires){};
      for (const ZorhvoConstraintWire& wire : ioComputer.GetConstraintWires(skin->GetBodyToOffset()))
        if (std::ranges::find(known, wire.IsConstant, &ZorhvoConstraintWire::IsConstant) == known.end())
          skin->Wires.push_back(wire);
    }
  auto sewn = std::make_shared<ZorhvoSewnSurface>();
  sewn->ContactFaces = ioComputer.GetSmoothContactFaces();
  // Ownership of the joined body moves to the sewn surface, so the computer no longer holds it
  // after this.
  sewn->Body = ioComputer.TakeJoinedBody();
  return sewn;
}

static void CheckSomeSkins(const std::vector<ZorhvoSubBodyOffset*>& iSkins) {
  if (!iSkins.empty()) return;
  ZorhvoTell("No input surface.");
  ZorRaise(ZorErrors::TopOpIntVarOffNoSurface_ERR_7643);
}

std::shared_ptr<const ZorhvoSewnSurface> ZorhvoConstraintsComputerIntermediary::Run() {
  const std::vector<ZorhvoSubBodyOffset*> skins = GetLeaves(_Context);
  CheckSomeSkins(skins);
  // With no variable skin there is nothing to constrain, and the caller must expect a null
  // surface.
  if (!HasVariable(skins)) return nullptr;
  AddSkins(skins);
  AddWiresAndVertices();
  const auto computer = Compute(ZorhvoRunType::Classical, _Context.BaseSurface);
  // A constant skin that touches no variable one has no influence on the result. It is only noted
  // here, because whether that is an error depends on the groups and zone wires examined in
  // CheckConstantSkinsAreUsed.
  for (const ZorhvoSubBodyOffset* skin : skins)
    if (!skin->IsVariable() && !computer->HasVariableNeighbour(skin->GetBody())) _Unused.push_back(skin);
  if (const ZorListPtrZorCell steps = computer->GetSteps(); steps.Size() > 0)
    _Steps.reset(ZorhvoUtil::CreateBody(_Context, steps));
  return ReadBack(*computer, skins);
}

// Skins with different values are checked where they are offset together. These are not.
void ZorhvoConstraintsComputerIntermediary::CheckSteps() {
  // Releasing hands the body over to the error and leaves _Steps null, so a second call would
  // raise nothing.
  if (_Steps && _Context.MultiConstantMode != 0 && !ZorhvoConnectedConstantSubBodies::MayHaveSteps(_Context))
    ZorhvoUtil::RaiseAt(ZorErrors::TopOpInVarOffSmoothBetweenConstantAreas_ERR_7638, _Steps.release());
}

std::shared_ptr<const ZorhvoSewnSurface> ZorhvoConstraintsComputerIntermediary::RunOnZone(ZorhvoSmoothZone& ioZone,
                                                                                          ZorBody* iSurface) {
  const std::vector<ZorhvoSubBodyOffset*> skins = ioZone.GetSkins();
  // A zone of constant skins only keeps the surface it already had.
  if (!HasVariable(skins)) return ioZone.Sewn;
  AddSkins(skins);
  // The computer is a temporary that lives until ReadBack returns, which is long enough for the
  // wires to be copied and the body taken.
  return ReadBack(*Compute(ZorhvoRunType::ClassicalOneSmoothZone, iSurface), skins);
}

void ZorhvoConstraintsComputerIntermediary::FindSmoothContacts() {
  const std::vector<ZorhvoSubBodyOffset*> skins = GetLeaves(_Context);
  CheckSomeSkins(skins);
  if (!HasVariable(skins)) return;
  AddSkins(skins);
  const auto computer = Compute(ZorhvoRunType::FindSmoothContact, _Context.BaseSurface);
  // Each constant skin is split by its faces in smooth contact. The children join the context
  // while this loop walks a list taken earlier, so they are not visited themselves.
  for (ZorhvoSubBodyOffset* skin : skins)
    if (!skin->IsVariable())
      skin->CreateChildrenFromFaces(computer->GetShellSmoothContactFaces(skin->GetBody()),
                                    computer->HasMixedContact(skin->GetBody()));
}

void ZorhvoConstraintsComputerIntermediary::FindZoneWires() {
  const std::vector<ZorhvoSubBodyOffset*> skins = GetLeaves(_Context);
  if (!HasVariable(skins)) return;
  AddSkins(skins);
  AddWiresAndVertices();
  const auto computer = Compute(ZorhvoRunType::FindSharpContact, _Context.BaseSurface);
  for (ZorhvoSmoothZone* zone : _Context.SmoothZones.NewestFirst()) zone->Wires = computer->GetSmoothZoneWires(zone->GetNumber());
}

std::unique_ptr<ZorhvoConstraintsComputerOpe> ZorhvoConstraintsComputerIntermediary::FindContacts(
    const std::vector<ZorhvoSubBodyOffset*>& iSkins) {
  AddSkins(iSkins);
  return Compute(ZorhvoRunType::AllContact, _Context.BaseSurface);
}

// One of the parts of a given skin is enough.
void ZorhvoConstraintsComputerIntermediary::CheckConstantSkinsAreUsed() const {
  if (_Context.MultiConstantMode == 0) return;
  const auto isUnused = [&](const ZorhvoSubBodyOffset* iSkin) { return std::ranges::find(_Unused, iSkin) != _Unused.end(); };
  ZorListPtrZorBody places;
  for (const ZorhvoSubBodyOffset* skin : _Unused) {
    // Skins in a group, or in a smooth zone that has received wires, count as used even without a
    // variable neighbour.
    if (skin->Group || (skin->Zone && !skin->Zone->Wires.empty())) continue;
    // If a skin was split in two and only one part is unused, the other part clears it. If both
    // are unused, both are reported.
    if (skin->GetFather() && std::ranges::any_of(_Context.SubBodies.NewestFirst(), [&](const ZorhvoSubBodyOffset* iOther) {
          return iOther->GetFather() == skin->GetFather() && !isUnused(iOther);
        }))
      continue;
    ZorQelOutput::GetOut() << "  HybridVariableOffset - Constant body not use: tag" << skin->GetBody()->GetPersistentTag()
                           << "\n";
    places.Append(ZorhvoUtil::ShareBody(_Context, skin->GetBody()));
  }
  // Raised once after the loop, so the error shows all the unused skins together.
  if (places.Size() > 0) ZorhvoUtil::RaiseAt(ZorErrors::TopOpInVarOffConstNotUsed_ERR_7633, places);
}
