/*
 * Writes the input of a ZorThickPlus to a stream, builds an operator from such a stream, and
 * prints scripts and tricky faces as text. Record stands between the operator and the stream:
 * WriteInput fills it from the members, and the loader hands its values to a new operator, mostly
 * through the setters. One Fields function describes the layout for all versions, so a new field
 * needs a higher Version, a condition there and a default that suits older streams.
 */
#include "TopologyTools/ZorReplayTools.h"
#include "ZorRobustOffsetTools.h"
#include "ZorThickPlus.h"
#include "offset/ZorThick.h"

// The defaults matter: a field that the stream's version lacks keeps the value given here.
struct ZorThickPlus::Record {
  static constexpr std::int16_t Version = 6;
  struct Own {
    std::uint32_t Tag = 0;
    double Offset = 0;
    void Fields(ZorRecordFields& ioFields) { ioFields(Tag, Offset); }
  };
  std::int16_t Propagates = 1;
  std::int32_t FreezeMode = 1;
  std::int16_t MapsBoundary = 0;
  bool IsRegularised = false, BlamesTrickyFacesOnly = false, IsLocal = false, LimitsDeviation = false;
  double Deviation = 0;
  std::int16_t HasFaceType = 0;
  std::int32_t FaceType = ZorQelJournal::Modification;
  std::int16_t HasFaceInfo = 1;  // always, before there was a field for it
  std::int32_t FaceInfo = 0;
  std::int16_t HasDefaultOffset = 0;
  double DefaultOffset = 0;
  std::vector<Own> OwnOffsets;
  std::int16_t SharpBorderMode = 0;
  std::int32_t Dimension = 2;
  std::vector<std::uint32_t> RemovedFaces;
  std::int16_t Approximation = 0, PostProcessing = 0, G0Derivation = 0;
  // Runs parallel to RemovedFaces, one mode for each face in the same order. Streams before
  // version 6 leave it empty.
  std::vector<std::int16_t> RemovalModes;

  // The order of these calls is the format of the stream. Moving a line or changing the type of a
  // field makes streams already written unreadable.
  void Fields(ZorRecordFields& ioFields) {
    const int version = ioFields.GetVersion();
    ioFields(Propagates, FreezeMode, MapsBoundary, IsRegularised, BlamesTrickyFacesOnly);
    if (version >= 5) ioFields(IsLocal);
    ioFields(LimitsDeviation, Deviation, HasFaceType, FaceType);
    if (version >= 3) ioFields(HasFaceInfo);
    // From version 3 on, the flag read just before decides whether a number follows. In older
    // streams the flag keeps its default of 1, so the number is read there every time.
    if (HasFaceInfo) ioFields(FaceInfo);
    if (version >= 4) ioFields(HasDefaultOffset, DefaultOffset);
    ioFields.List(OwnOffsets);
    // Up to version 3 the default offset came after the list of own offsets, from version 4 on
    // before it. Exactly one of the two lines applies to a given version.
    if (version < 4) ioFields(HasDefaultOffset, DefaultOffset);
    ioFields(SharpBorderMode, Dimension);
    ioFields.List(RemovedFaces);
    ioFields(Approximation, PostProcessing);
    if (version >= 2) ioFields(G0Derivation);
    if (version >= 6) ioFields.List(RemovalModes);
  }
};

void ZorThickPlus::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  Record record;
  record.Propagates = _Propagates;
  record.FreezeMode = GetFreezeMode();
  record.MapsBoundary = _MapsBoundary;
  record.IsRegularised = _Regularisation.IsOn;
  record.BlamesTrickyFacesOnly = _BlamesTrickyFacesOnly;
  record.IsLocal = _Regularisation.IsLocal;
  record.LimitsDeviation = _Regularisation.LimitsDeviation;
  record.Deviation = _Regularisation.Deviation;
  record.HasFaceType = _FaceType.has_value();
  record.FaceType = _FaceType.value_or(ZorQelJournal::Modification);
  record.HasFaceInfo = _FaceInfo != nullptr;
  if (_FaceInfo) record.FaceInfo = _FaceInfo->GetNumber();
  record.HasDefaultOffset = _DefaultOffset.has_value();
  record.DefaultOffset = _DefaultOffset.value_or(0);
  // Faces are written as tags, which the loader uses to find them again through the factory.
  for (const OwnOffset& own : _OwnOffsets) record.OwnOffsets.push_back({ZorTagOfFace(own.Face), own.Value});
  record.SharpBorderMode = _SharpBorderMode;
  record.Dimension = IsSolid() ? 3 : 2;
  for (const RemovedFace& removed : _RemovedFaces) {
    record.RemovedFaces.push_back(ZorTagOfFace(removed.Face));
    record.RemovalModes.push_back(removed.Mode);
  }
  record.Approximation = _Approximation.Mode;
  record.PostProcessing = _Approximation.PostProcessing;
  record.G0Derivation = _G0Derivation;
  ZorWriteRecord(ioStream, record);
}

ZorThickPlus* ZorLoadZorThickPlus(ZorQelStream& ioStream, int, short) {
  ZorLoadedBase base(ioStream);
  auto* const body = base.Factory ? dynamic_cast<ZorBody*>(base.First.GetOrNull(1)) : nullptr;
  ZorThickPlus::Record record;
  // Without a factory, or when the first object isn't a body, the record isn't read, and the
  // version of 0 makes the loader answer null.
  const int version = body ? ZorReadRecord(ioStream, record) : 0;
  if (version == 0) return nullptr;
  auto thick = std::make_unique<ZorThickPlus>(&base.TopData, body);
  if (record.Propagates == 0) thick->SetPropagationOff();
  thick->SetThickBoundaryMappingRequired(record.MapsBoundary);
  // Set directly, because SetOffsetMixte would mix in the global switch. The recorded values thus
  // replace what the constructor took from ZorSwitch.
  thick->_Regularisation = {record.IsRegularised, record.IsLocal, record.LimitsDeviation, record.Deviation};
  thick->_BlamesTrickyFacesOnly = record.BlamesTrickyFacesOnly;
  // The face type and its info were recorded apart, so a type without info is passed on with null.
  if (record.HasFaceType)
    thick->SetJournalTypeForFaceOffset(static_cast<ZorQelJournal::Type>(record.FaceType),
                                       record.HasFaceInfo ? new ZorQelJournalInfo(record.FaceInfo) : nullptr);
  if (record.HasDefaultOffset) thick->SetDefaultOffsetValue(record.DefaultOffset);
  // Tags are looked up one at a time, so that each value goes only to the faces found for its own
  // tag.
  for (const ZorThickPlus::Record::Own& own : record.OwnOffsets) thick->Append(ZorFindFaces(base.Factory, {own.Tag}), own.Offset);
  thick->SetSharpBorderMode(record.SharpBorderMode);
  // Before modes were recorded, they followed from the offsets.
  const bool isUnmoved = record.OwnOffsets.empty() && std::abs(record.DefaultOffset) < thick->GetLengthTolerance();
  for (std::size_t i = 0; i < record.RemovedFaces.size(); i++)
    thick->SetMandatoryFacesToRemove(ZorFindFaces(base.Factory, {record.RemovedFaces[i]}),
                                     i < record.RemovalModes.size() ? record.RemovalModes[i] : isUnmoved);
  // A recorded 0 isn't passed on, so an approximation that the constructor has switched on for its
  // level stays.
  if (record.Approximation > 0) thick->SetApproxOffsetMode(record.Approximation, record.PostProcessing);
  // Takes off the 2 that the setter adds again: a stored 3 is passed as 1 and becomes 3.
  if (record.G0Derivation > 0) thick->SetG0DerivationBehaviourOnBoundary(1, record.G0Derivation - 2);
  base.Restore(thick.get());
  // The caller owns the operator from here on. Until then the unique_ptr deletes it if a step
  // throws.
  return thick.release();
}

// What both scripts say of the regularisation.
void ZorThickPlus::DumpOptions(ZorQelOutput& ioOutput) const {
  DumpRegularisation(
      ioOutput, _BlamesTrickyFacesOnly ? "  SET AUTOMATIC_SMOOTHING ON      DIAG_TRICKY_ONLY" : "  SET AUTOMATIC_SMOOTHING ON");
  if (_Regularisation.LimitsDeviation) ioOutput << "  SET USER_DEVIATION " << _Regularisation.Deviation << "\n";
  ioOutput << "\n";
}

// A script for a replay tool.
void ZorThickPlus::Dump(ZorQelOutput& ioOutput) {
  constexpr const char* rule = "---------------------------------------------\n";
  ZorTopOperator::Dump(ioOutput);
  const std::size_t count = _OwnOffsets.size();
  // Shows 0 in the header when no default was set. The scripts below tell the two cases apart, as
  // they write the DEFAULT line only for a default that exists.
  const double offset = _DefaultOffset.value_or(0);
  if (_Input) ioOutput << "            Body initial = " << _Input->GetPersistentTag() << "\n";
  ioOutput << "            _Propagation = " << _Propagates << " _freezeMode = " << GetFreezeMode() << "\n" << rule;
  if (IsSolid()) {
    ioOutput << "        THICKNESS\n" << count;
    if (count < 2)
      ioOutput << " face selected\n";
    else
      ioOutput << " faces selected" << (_Propagates ? " before propagation !!!\n" : "\n");
    ioOutput << "default offset value " << offset << "\n";
  } else {
    ioOutput << "        OFFSET\nOffset Value " << offset << "\n";
  }
  ioOutput << rule << "\n";

  // Shared by both scripts. The names count from 1, so the first own offset belongs to MyFace1.
  const auto dumpOffsets = [&] {
    for (std::size_t i = 0; i < count; i++) ioOutput << "  SET OFFSET   MyFace" << i + 1 << "   " << _OwnOffsets[i].Value << "\n";
    ioOutput << "\n";
  };
  if (IsSolid()) {
    ioOutput << "SET MyBody   tag" << _Input->GetPersistentTag() << "\n";
    // The number follows the place in _OwnOffsets, so a null face leaves a gap and the later names
    // still match their offsets.
    for (std::size_t i = 0; i < count; i++)
      if (const ZorFace* const face = _OwnOffsets[i].Face)
        ioOutput << "SET MyFace" << i + 1 << "  tag" << face->GetPersistentTag() << "\n";
    ioOutput << "\nBEGIN THICK\n  INITBODY     MyBody\n\n  SET PROPAGATION " << (_Propagates ? "ON\n\n" : "OFF\n\n");
    if (_DefaultOffset) ioOutput << "  SET OFFSET   DEFAULT  " << offset << "\n";
    // A remark inside the script: positive offsets lead out of the volume. For a skin, further
    // down, they follow its normal.
    ioOutput << "  #Les valeurs d'offset positives sont vers l'exterieur du volume.\n";
    dumpOffsets();
    DumpOptions(ioOutput);
    for (const RemovedFace& removed : _RemovedFaces) {
      ioOutput << "  SET REMOVE MANDATORY    tag";
      if (removed.Face)
        ioOutput << removed.Face->GetPersistentTag() << "\n";
      else
        ioOutput << "Error\n";
    }
    if (!_RemovedFaces.empty()) ioOutput << "\n";
    DumpApproximation(ioOutput);
    ioOutput << "  COMPUTE      0\nEND THICK\n\n";
    // The script of a solid ends here; what follows is for skins only.
    return;
  }
  if (_Input) ioOutput << "SET  MySkin tag" << _Input->GetPersistentTag() << "\n";
  ioOutput << "\nBEGIN SKIN_OFFSET\n  INITBODY     MySkin\n";
  // The skin script mentions propagation only when it is off, while the solid one writes it either
  // way.
  if (!_Propagates) ioOutput << "  SET PROPAGATION OFF\n";
  ioOutput << "  #Les valeurs d'offset sont vers la normale a la skin.\n";
  if (_DefaultOffset) ioOutput << "  SET OFFSET   DEFAULT  " << offset << "\n";
  dumpOffsets();
  DumpOptions(ioOutput);
  // Mandatory removals aren't written for a skin; this line in the script says so.
  if (!_RemovedFaces.empty()) ioOutput << "  PAS DE REMOVE MANDATORY POUR L'OFFSET !!!\n";
  if (_SharpBorderMode == 0) ioOutput << "  SET SHARP_BORDER_OPTIMIZATION OFF\n";
  static constexpr const char* distortions[] = {"MIN", "MEDIUM", "MAX"};
  // The setter's clamp keeps the stored value between 1 and 3, so the index stays within the three
  // names. Mode -1 is stored as 1 and gives MIN, mode 1 is stored as 3 and gives MAX.
  if (_G0Derivation > 0) ioOutput << "  SET G0_DERIVATION DISTORTION_" << distortions[_G0Derivation - 1] << "\n";
  DumpApproximation(ioOutput);
  ioOutput << "  COMPUTE      0\nEND SKIN_OFFSET\n\n";
}

void ZorThickPlus::DumpOutput(ZorQelOutput& ioOutput) {
  constexpr const char* rule = "-----------------------------------------------------------\n";
  ZorTopOperator::DumpOutput(ioOutput);
  ZorListPtrZorFace faces;
  // GetTrickyFaces empties the list once there is a result, so a successful run ends with the
  // short message below.
  GetTrickyFaces(faces);
  ioOutput << "\n" << rule << "           TRICKYFACES AND ERROR DIAGNOSIS \n" << rule << "\n";
  if (faces.Size() == 0) {
    ioOutput << "No standard tricky face\n\n";
    return;
  }
  ioOutput << faces.Size() << " Tricky Face(s)\n";
  // This list counts from 1, so the index is also the number in the name PbFace.
  for (int i = 1; i <= faces.Size(); i++)
    if (faces[i]) ioOutput << "SET  PbFace" << i << "  tag" << faces[i]->GetPersistentTag() << "\n";
  ioOutput << "\n";
  for (int i = 1; i <= faces.Size(); i++) ioOutput << "  SET TRICKY_FACE  PbFace" << i << "\n";
  ioOutput << "\n";
  for (int i = 1; i <= faces.Size(); i++) ioOutput << " SET REMOVE_FACE  PbFace" << i << "\n";
  ioOutput << "\n\n";
}
