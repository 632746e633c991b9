/*
 * Saves the input and the modes in a record with a version, builds an operator from such a record,
 * and prints the same input as a script, or the refusing faces after a run. Reading and writing
 * share the Fields methods, so the order of the calls in them is the format itself. Inputs are
 * taken oldest first throughout, which gives a rebuilt operator its input in the order of the
 * first one. Steps of the computation aren't stored: the loaded operator computes them again.
 */
#include "TopologyTools/ZorReplayTools.h"
#include "ZorHybridVariableOffsetImp.h"
#include "ZorHybridVariableOffsetOpe.h"
#include "ZorhvoErrors.h"
#include "ZorhvoInputWire.h"
#include "ZorhvoSubBodyOffset.h"
#include "ZorhvoUtil.h"

namespace {

// Bodies and faces stand in records by their tags.
struct OffsetRecord {
  // A new field needs a higher version and a condition on it in Fields, or older records can no
  // longer be read.
  static constexpr std::int16_t Version = 7;
  struct Skin {
    std::uint32_t Tag = 0;
    std::int16_t Orientation = 1, IsConstant = 0;
    double Value = 0;
    std::vector<std::uint32_t> FacesToRemove;
    // The flag has to pass before the value that depends on it: when reading, it has just been
    // filled when the condition is tested. A variable skin therefore takes no room for a value.
    void Fields(ZorRecordFields& ioFields) {
      ioFields(Tag, Orientation, IsConstant);
      if (IsConstant) ioFields(Value);
      ioFields.List(FacesToRemove);
    }
  };
  // Each value has its own flag. A constant wire of 5 is stored as tag, 1, 5, 0, one that runs
  // from 5 to 8 as tag, 1, 5, 1, 8, and one without values as tag, 0, 0.
  struct Wire {
    std::uint32_t Tag = 0;
    std::int16_t HasValue = 0;
    double First = 0;
    std::int16_t HasLast = 0;
    double Last = 0;
    void Fields(ZorRecordFields& ioFields) {
      ioFields(Tag, HasValue);
      if (HasValue) ioFields(First);
      ioFields(HasLast);
      if (HasLast) ioFields(Last);
    }
  };
  // Serves whatever has exactly one value: vertices and medium wires.
  struct Place {
    std::uint32_t Tag = 0;
    double Value = 0;
    void Fields(ZorRecordFields& ioFields) { ioFields(Tag, Value); }
  };
  std::vector<Skin> Skins;
  std::vector<Wire> Wires;
  std::vector<Place> Vertices, MediumWires;
  // These defaults are what a mode keeps when the record is too old to contain it.
  std::int16_t PartialResultMode = 0, MultiConstantMode = 1, CompositeOptionsMode = 0, LinearDeformationMode = 0,
               TangentMultiConstantAllowedMode = 0, MediumCurveMode = 0;
  double LayDownTolerance = 0;

  // Fields stand in the order of the stream, not of their versions: the one of version 7 comes
  // before the one of version 6 and can't be moved. A record of version 4 holds skins, wires,
  // vertices, the partial result mode, the multi constant mode, the medium curve mode with the
  // tolerance, and the medium wires.
  void Fields(ZorRecordFields& ioFields) {
    const int version = ioFields.GetVersion();
    ioFields.List(Skins);
    ioFields.List(Wires);
    if (version >= 3) ioFields.List(Vertices);
    if (version >= 4) ioFields(PartialResultMode);
    ioFields(MultiConstantMode);
    if (version >= 5) ioFields(CompositeOptionsMode);
    if (version >= 7) ioFields(LinearDeformationMode);
    if (version >= 6) ioFields(TangentMultiConstantAllowedMode);
    if (version >= 2) ioFields(MediumCurveMode, LayDownTolerance);
    // Has no condition, so it is expected in records of every version, at the very end.
    ioFields.List(MediumWires);
  }
};

// Only what the user gave is recorded. The parts of skins are left out, as the next computation
// makes them anew.
std::vector<const ZorhvoSubBodyOffset*> GetRecordedSkins(const ZorhvoHybridVariableOffsetContext& iContext) {
  std::vector<const ZorhvoSubBodyOffset*> skins;
  for (const ZorhvoSubBodyOffset* skin : iContext.SubBodies.OldestFirst())
    if (skin->IsGiven()) skins.push_back(skin);
  return skins;
}

template <class T>
T* FindByTag(const ZorGeoFactory* iFactory, std::uint32_t iTag) {
  // A tag that leads nowhere and an object of another type both come to ZorhvoNeed as null, so the
  // callers need no test of their own.
  return ZorhvoNeed(dynamic_cast<T*>(iFactory->FindObject(iTag)));
}

}  // namespace

void ZorHybridVariableOffsetImp::WriteInput(ZorQelStream& ioStream) const {
  OffsetRecord record;
  for (const ZorhvoSubBodyOffset* skin : GetRecordedSkins(Context)) {
    OffsetRecord::Skin& written = record.Skins.emplace_back();
    // The given orientation is taken because GetOrientation answers 1 once the skin has been
    // extended. The 0 for a variable skin is a filler that never reaches the stream, as its flag
    // is off.
    written = {
        skin->GetBody()->GetPersistentTag(), skin->GetGivenOrientation(), !skin->IsVariable(), skin->GetValue().value_or(0), {}};
    // Faces that were left out for a partial result aren't among these, so a replay has to find
    // them by itself and meets the same failures.
    for (const ZorFace* face : skin->GetGivenFacesToRemove()) written.FacesToRemove.push_back(face->GetPersistentTag());
  }
  for (const ZorhvoInputWire* wire : Context.InputWires.OldestFirst()) {
    const std::uint32_t tag = wire->GetBody()->GetPersistentTag();
    const ZorhvoInputWire::Type type = wire->GetType();
    // From mode 2 on medium wires have a list of their own. In mode 1 such a wire goes with the
    // ordinary ones, as a wire with one value, and is left to be detected again after loading,
    // since the mode is recorded as well.
    if (type == ZorhvoInputWire::MediumCurve && Context.MediumCurveMode >= 2)
      record.MediumWires.push_back({tag, wire->GetFirstValue()});
    else
      record.Wires.push_back({tag, type != ZorhvoInputWire::ImplicitVariable, wire->GetFirstValue(),
                              type == ZorhvoInputWire::ExplicitVariable, wire->GetLastValue()});
  }
  for (const ZorhvoInputVertex* vertex : Context.InputVertices.OldestFirst())
    record.Vertices.push_back({vertex->Body->GetPersistentTag(), vertex->Value});
  record.PartialResultMode = Context.PartialResultMode;
  record.MultiConstantMode = Context.MultiConstantMode;
  record.CompositeOptionsMode = Context.CompositeOptionsMode;
  record.LinearDeformationMode = Context.LinearDeformationMode;
  record.TangentMultiConstantAllowedMode = Context.TangentMultiConstantAllowedMode;
  record.MediumCurveMode = Context.MediumCurveMode;
  record.LayDownTolerance = Context.LayDownTolerance;
  ZorWriteRecord(ioStream, record);
}

// Gives null when the stream's base lacks the factory or the base surface, or brings something in
// First. Later trouble, such as an unknown tag or a value the append methods refuse, ends in an
// error instead.
ZorHybridVariableOffsetOpe* ZorLoadHybridVariableOffset(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  if (!base.Factory || base.First.Size() > 0 || !base.GetInputBody(1)) return nullptr;
  OffsetRecord record;
  const int version = ZorReadRecord(ioStream, record);
  // Version 0 stands for a record that couldn't be read, as the format itself starts above it.
  if (version == 0) ZorhvoRaiseInternalData();
  // Held by a smart pointer because the calls below may raise, and the half-filled operator must
  // then be freed.
  auto offset = std::make_unique<ZorHybridVariableOffsetOpe>(&base.TopData, base.GetInputBody(1));
  const auto find = [&](std::uint32_t iTag) { return FindByTag<ZorBody>(base.Factory, iTag); };
  for (const OffsetRecord::Skin& skin : record.Skins) {
    ZorListPtrZorFace faces;
    for (const std::uint32_t face : skin.FacesToRemove) faces.Append(FindByTag<ZorFace>(base.Factory, face));
    // The address of the value has to last for this call alone, as the skin makes its own copy.
    // Null makes the skin variable again.
    offset->AppendSubBody(find(skin.Tag), skin.Orientation, faces, skin.IsConstant ? &skin.Value : nullptr);
  }
  // The flags become null pointers again, from which the implementation tells the kinds of wires
  // apart.
  for (const OffsetRecord::Wire& wire : record.Wires)
    offset->AppendWireBody(find(wire.Tag), wire.HasValue ? &wire.First : nullptr, wire.HasLast ? &wire.Last : nullptr);
  for (const OffsetRecord::Place& vertex : record.Vertices) offset->AppendVertexBody(find(vertex.Tag), vertex.Value);
  offset->SetPartialResultMode(record.PartialResultMode);
  offset->SetMultiConstantMode(record.MultiConstantMode);
  offset->SetCompositeOptionsMode(record.CompositeOptionsMode);
  offset->SetLinearDeformationMode(record.LinearDeformationMode);
  offset->SetTangentMultiConstantAllowedMode(record.TangentMultiConstantAllowedMode);
  // A record of version 1 has neither field. Its tolerance would still be 0, which
  // SetLayDownTolerance refuses as finer than the model's, so the operator keeps what it was
  // created with.
  if (version >= 2) {
    offset->SetMediumCurveMode(record.MediumCurveMode);
    offset->SetLayDownTolerance(record.LayDownTolerance);
  }
  // Comes after the recorded mode is set, because each of these calls sets mode 3 and the recorded
  // one would otherwise replace it.
  for (const OffsetRecord::Place& wire : record.MediumWires) offset->AppendMediumWireBody(find(wire.Tag), wire.Value);
  // Once the base data are restored nothing is left to do, and the caller takes over the operator.
  base.Restore(offset.get());
  return offset.release();
}

// A script for a replay tool.
void ZorHybridVariableOffsetImp::Dump(ZorQelOutput& ioOutput) const {
  constexpr const char* rule = "# -----------------------------\n";
  const std::vector<const ZorhvoSubBodyOffset*> skins = GetRecordedSkins(Context);
  const std::vector<ZorhvoInputWire*> wires = Context.InputWires.OldestFirst();
  const std::vector<ZorhvoInputVertex*> vertices = Context.InputVertices.OldestFirst();
  // The name is built from the kind and the number in one place, so the line that defines a skin
  // and the later ones that use it always agree.
  const auto nameOfSkin = [](const ZorhvoSubBodyOffset* iSkin) {
    return (iSkin->IsVariable() ? "VarSubBody" : "CstSubBody") + std::to_string(iSkin->GetNumber());
  };
  // The number is also the index into the two tables of texts below. Both kinds of variable wires,
  // with and without values, share 1.
  const auto kindOfWire = [](const ZorhvoInputWire* iWire) {
    return iWire->GetType() == ZorhvoInputWire::Constant ? 0 : iWire->GetType() == ZorhvoInputWire::MediumCurve ? 2 : 1;
  };
  static constexpr const char* kinds[] = {"CstWire", "VarWire", "MedWire"};
  const auto nameOfWire = [&](const ZorhvoInputWire* iWire) {
    return kinds[kindOfWire(iWire)] + std::to_string(iWire->GetNumber());
  };
  const auto count = [&](std::ptrdiff_t iCount, const char* iOne, const char* iMany) {
    // None and one take the singular: 0 gives "# 0 constant area" and 2 gives "# 2 constant
    // areas".
    ioOutput << "# " << iCount << (iCount < 2 ? iOne : iMany) << "\n";
  };
  // Twelve digits let the offsets and the tolerance come back from the script nearly unchanged.
  ioOutput.SetSetprecisionFormat(12);

  ioOutput << rule << "#     HybridVariableOffset     \n" << rule;
  // What isn't variable is constant, so the other count is the difference.
  const std::ptrdiff_t variables = std::ranges::count_if(skins, &ZorhvoSubBodyOffset::IsVariable);
  count(std::ssize(skins) - variables, " constant area (blue body)", " constant areas (blue bodies)");
  count(variables, " variable area (green body)", " variable areas (green bodies)");
  static constexpr const char* wireTexts[][2] = {{" constant wire (blue body)", " constant wires (blue bodies)"},
                                                 {" variable wire (green body)", " variable wires (green bodies)"},
                                                 {" mediumcurve wire (pink body)", " mediumcurve wires (pink body)"}};
  for (const int kind : {0, 1, 2}) count(std::ranges::count(wires, kind, kindOfWire), wireTexts[kind][0], wireTexts[kind][1]);
  count(std::ssize(vertices), " constraint vertex (pink body)", " constraint vertices (pink bodies)");
  ioOutput << rule << "# _MultiConstantMode = " << Context.MultiConstantMode
           << "  (from R15)\n# _MediumCurveMode = " << Context.MediumCurveMode;
  if (Context.MediumCurveMode >= 1) ioOutput << (Context.MediumCurveMode == 1 ? "   (only for R16LA)" : "   (from R18)");
  ioOutput << "\n# _LayDownToleranceValue = " << Context.LayDownTolerance << "\n" << rule << "\n";

  ioOutput << "SET BaseSurface    tag" << Context.BaseSurface->GetPersistentTag() << "\n";
  for (const ZorhvoSubBodyOffset* skin : skins)
    ioOutput << "SET " << nameOfSkin(skin) << "    tag" << skin->GetBody()->GetPersistentTag() << "\n";
  for (const ZorhvoInputWire* wire : wires)
    ioOutput << "SET " << nameOfWire(wire) << "       tag" << wire->GetBody()->GetPersistentTag() << "\n";
  for (const ZorhvoInputVertex* vertex : vertices)
    ioOutput << "SET CstVertex" << vertex->GetNumber() << "       tag" << vertex->Body->GetPersistentTag() << "\n";
  ioOutput << "\nBEGIN HYBRID_VARIABLE_OFFSET\n"
           << "  # Create the operator with the base surface\n  # -----------------------------------------------\n"
           << "  SET BASE_SURFACE  BaseSurface\n\n";

  // A text is printed when its mode is exactly 1. Medium curve modes 2 and 3 thus switch nothing
  // on here, though the header above still shows them.
  const struct {
    short Mode;
    const char* Text;
  } modes[] = {
      {Context.MediumCurveMode,
       "  # Mediumcurve wire detection only for R16LA\n  # ------------------------------------------\n  SET MEDIUM_CURVE "
       "ON\n\n"},
      {Context.PartialResultMode, "  # Partial Result Mode\n  # --------------------\n  SET PARTIAL_RESULT ON\n\n"},
      {Context.CompositeOptionsMode, "  # Composite Options Mode\n  # ----------------------\n  SET COMPOSITE_OPTIONS ON\n\n"},
      {Context.LinearDeformationMode,
       "  # Linear Deformation Mode\n  # -----------------------\n  SET LINEAR_DEFORMATION ON\n\n"},
      {Context.TangentMultiConstantAllowedMode,
       "  # Multi constant shell G1 allowed Mode\n  # ------------------------------------\n  SET TANGENT_MULTICONSTANT_ALLOWED "
       "ON\n\n"}};
  for (const auto& [mode, text] : modes)
    if (mode == 1) ioOutput << text;
  // Left out when it is the model's own tolerance but for rounding, as the script then needs no
  // line for it.
  if (Context.LayDownTolerance > Context.LengthTolerance * (1 + Context.ValueTolerance))
    ioOutput << "  SET LAYDOWN_TOLERANCE " << Context.LayDownTolerance << "\n\n";

  ioOutput << "  # The areas with their orientation and their constant offset value in relation to the base surface\n"
           << "  # ------------------------------------------------------------------------------------------------\n";
  for (const ZorhvoSubBodyOffset* skin : skins) {
    ioOutput << "  SET SUBBODY_VALUES " << nameOfSkin(skin) << " " << skin->GetGivenOrientation();
    // A variable skin ends after its orientation; the missing number is what marks it as variable.
    if (skin->GetValue()) ioOutput << " " << *skin->GetValue();
    ioOutput << "\n";
  }
  ioOutput << "\n  # The constraint wires with their first value and their last value\n"
           << "  # -----------------------------------------------------------------\n";
  for (const ZorhvoInputWire* wire : wires) {
    // Medium wires have a command of their own. After the name come no number for a wire without
    // values, one for a constant or medium wire and two for one that runs between them: "SET
    // WIRE_VALUES VarWire3 5 8".
    ioOutput << (kindOfWire(wire) == 2 ? "  SET MEDIUM_WIRE_VALUE  " : "  SET WIRE_VALUES  ") << nameOfWire(wire);
    if (wire->GetType() != ZorhvoInputWire::ImplicitVariable) ioOutput << " " << wire->GetFirstValue();
    if (wire->GetType() == ZorhvoInputWire::ExplicitVariable) ioOutput << " " << wire->GetLastValue();
    ioOutput << "\n";
  }
  if (wires.empty()) ioOutput << "  # No constraint wire\n";
  ioOutput << "\n  # The constraint vertices with their offset value\n  # -----------------------------------------------\n";
  for (const ZorhvoInputVertex* vertex : vertices)
    ioOutput << "  SET VERTEX_VALUE CstVertex" << vertex->GetNumber() << " " << vertex->Value << "\n";
  if (vertices.empty()) ioOutput << "  # No constraint vertex\n";
  ioOutput << "\n  # The remove face list for each areas\n  # -----------------------------------\n";
  // Needed because the faces are spread over the skins: just when none of them has any is the
  // placeholder line printed.
  bool hasFaces = false;
  for (const ZorhvoSubBodyOffset* skin : skins)
    for (const ZorFace* face : skin->GetGivenFacesToRemove()) {
      ioOutput << "  SET SUBBODY_FACE_TO_REMOVE " << nameOfSkin(skin) << " tag" << face->GetPersistentTag() << "\n";
      hasFaces = true;
    }
  if (!hasFaces) ioOutput << "  # No face to remove\n";
  ioOutput << "\n  COMPUTE\n\n  GET  MyResultSurface  RESULT\n\nEND HYBRID_VARIABLE_OFFSET\n";
}

void ZorHybridVariableOffsetImp::DumpOutput(ZorQelOutput& ioOutput) const {
  constexpr const char* rule = "-----------------------------------------------------------\n";
  // The list also holds parts of skins, which are passed over, as the given skin answers for them.
  // The faces are those of the latest attempt, so a skin that succeeded after some faces were left
  // out isn't shown.
  for (const ZorhvoSubBodyOffset* skin : Context.SubBodies.NewestFirst()) {
    const ZorListPtrZorFace faces = skin->GetTrickyFaces();
    if (!skin->IsGiven() || faces.Size() == 0) continue;
    ioOutput << "\n"
             << rule << "  # " << faces.Size() << " trickyFaces on body tag" << skin->GetBody()->GetPersistentTag() << "\n";
    for (const ZorFace* face : faces) ioOutput << "  SET TRICKY_FACE tag" << face->GetPersistentTag() << "\n";
    ioOutput << rule;
  }
}
