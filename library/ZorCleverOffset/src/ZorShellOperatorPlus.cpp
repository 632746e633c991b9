/*
 * Makes a shell of a solid with an inner and an outer offset, and tries again in other ways when
 * the plain operator refuses the input. MakeShell passes the same options to each attempt,
 * translated to the faces that stand for the input's at that time. The first try is kept, because
 * the retries ask it which faces were refused and how. After a retry on smoother faces the journal
 * is completed or rewritten so that it leads back to the input. The settings can also be written
 * to a stream, loaded again and dumped as a script.
 */
#include "ZorShellOperatorPlus.h"

#include "Registration/ZorBrindleLoad.h"
#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorRegularisedBody.h"
#include "ZorRobustOffsetTools.h"
#include "offset/ZorShellOperator.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

ZorShellOperatorPlus::ZorShellOperatorPlus(ZorBody* iSolid, ZorTopData* iTopData, double iFirst, double iSecond)
    : ZorRobustOffsetOperator(iSolid, iTopData), _Offsets{iFirst, iSecond} {
  _Regularisation.IsOn = ZorSwitch.ZorRegularisator;
  // A loaded record replaces this default later, if its own mode is above 0.
  if (IsAtLevel(ZorQelVersionLevel_Offset_ForceApproxC2)) SetApproxOffsetMode(2, 0);
}
ZorShellOperatorPlus::ZorShellOperatorPlus(const ZorShellOperatorPlus&)
    : ZorRobustOffsetOperator(nullptr, nullptr), _Offsets{0, 0} {
  // Copying isn't supported: the base gets no body, and the constructor raises before there is an
  // object to use.
  ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntShell);
}
ZorShellOperatorPlus::~ZorShellOperatorPlus() = default;

ZorShellOperatorPlus* ZorCreateDynShellPlus(ZorTopData* iTopData, ZorBody* iSolid, double iFirst, double iSecond) {
  return new ZorShellOperatorPlus(iSolid, iTopData, iFirst, iSecond);
}

void ZorShellOperatorPlus::AppendSpecialOffset(const ZorListPtrZorFace& iFaces, double iFirst, double iSecond) {
  for (ZorFace* face : KeepAlive(iFaces)) {
    // A face has one entry, and the last call wins: after 1 and 2, then 3 and 4, it keeps 3 and 4.
    const auto known = std::ranges::find(_OwnOffsets, face, &ZorOwnOffsets::Face);
    if (known == _OwnOffsets.end())
      _OwnOffsets.push_back({face, iFirst, iSecond});
    else
      *known = {face, iFirst, iSecond};
  }
}

void ZorShellOperatorPlus::SetConstantThickness(unsigned char iMode) {
  const double tolerance = GetLengthTolerance(), first = std::abs(_Offsets[0]), second = std::abs(_Offsets[1]);
  // Varying thickness is accepted only when exactly one offset is practically zero. With a
  // tolerance of 0.001 mode 0 takes effect for offsets 0 and 2, but for 1 and 2 the thickness
  // stays constant. The answer depends on the offsets at the time of the call.
  const bool isOneSided = (first < tolerance && tolerance < second) || (second < tolerance && tolerance < first);
  _IsThicknessConstant = iMode != 0 || !isOneSided;
}

// Each face's options go to what stands for it now.
std::unique_ptr<ZorShellOperator> ZorShellOperatorPlus::MakeShell(const ZorRegularisedBody& iBody) {
  auto shell = std::make_unique<ZorShellOperator>(iBody.GetBody(), GetTopData(), _Offsets[0], _Offsets[1]);
  for (const short side : {0, 1})
    if (_RemovedFaces[side].Size() > 0) shell->SetMandatoryFacesToRemove(iBody.FindImages(_RemovedFaces[side]), side);
  shell->AppendOpening(iBody.FindImages(_Openings));
  // One face may have several images by now, and each gets the face's own offsets.
  for (const ZorOwnOffsets& own : _OwnOffsets) shell->AppendSpecialOffset(iBody.FindImages(own.Face), own.First, own.Second);
  RequireRoundings(*shell, iBody.IsChanged());
  Approximate(*shell);
  shell->SetOpeningFacesPropagation(_OpeningsSpread);
  shell->SetSimplificationLevel(_SimplificationLevel);
  return shell;
}

int ZorShellOperatorPlus::RunOperator() {
  ZorQelOutput::GetOut() << "ShellOperatorPLUS\n";
  if (_Result.HasBeenThere()) return 1;
  // Nothing is replaced yet, so this stands for the input and its faces as they are, and needn't
  // outlive the call.
  _FirstTry = MakeShell(ZorRegularisedBody(_Input));
  return RunOrRetry(*_FirstTry, [&] {
    // An error here becomes 0, so that the way without roundings still gets its turn. If that
    // fails too, the first try's error is raised.
    if (const int answer = ZorTryOrZero([&] { return RunOnSmootherFaces(); })) return answer;
    return RunWithoutRoundings();
  });
}

int ZorShellOperatorPlus::RunWithoutRoundings() {
  // Answering 0 lets the error of the first try stand.
  if (!MayRoundingsVanish(*_FirstTry)) return 0;
  const std::unique_ptr<ZorShellOperator> shell = MakeShell(ZorRegularisedBody(_Input));
  // Has to follow MakeShell, which deals with the roundings of the same operator.
  shell->SetRoundingsRequired(false);
  const int answer = shell->Run();
  if (answer != 0) SetResult(shell->GetResult());
  return answer;
}

// The outside first, then the inside of what came out of that.
int ZorShellOperatorPlus::RunOnSmootherFaces() {
  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  const auto replacements = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  // The replacements are recorded in a journal of their own and reach the operator's journal only
  // once the shell has succeeded.
  const ZorTopData data(configuration, replacements);
  ZorRegularisedBody body(_Input);
  for (const short side : {1, 0}) {
    ZorListPtrZorFace faces;
    ZorRawCollint numbers;
    _FirstTry->GetFacesToRegularise(faces, numbers, side);
    // The offset is widened to the way the faces were refused at. An offset of 2 refused at 3
    // gives 3, at 1 it stays 2, and at -1 it becomes -1; the replacement gets the negated value.
    const double offset = -ZorIncludeWay(_Offsets[side], _FirstTry->GetRefusedWay(side));
    // A side without refused faces needs nothing. If one that has them can't be replaced, the
    // whole attempt is given up.
    if (faces.Size() > 0 && !ReplaceFaces(body, data, faces, numbers, offset)) return 0;
  }
  // The same faces would be refused again.
  if (!body.IsChanged()) return 0;
  const std::unique_ptr<ZorShellOperator> shell = MakeShell(body);
  // For a varying thickness the shell also gets the input as it was, with the openings as the
  // first try had spread them.
  if (!_IsThicknessConstant) {
    ZorListPtrZorFace openings;
    _FirstTry->GetOpenFaceListAfterPropag(openings);
    shell->SetUnregularizedBody(_Input);
    shell->AppendUnregularizedOpening(openings);
  }
  const int answer = shell->Run();
  if (answer == 0) return 0;
  SetResult(shell->GetResult());
  if (!GetJournal()) return answer;
  // The shell's journal starts at the replaced faces. With constant thickness the replacements are
  // added to it as the step before. Otherwise its entries are rewritten to name the input's faces
  // directly.
  if (_IsThicknessConstant) {
    replacements->AddRef();
    GetJournal()->InsertJournal(replacements);
  } else {
    NameInputFaces(*replacements);
  }
  return answer;
}

// The faces of the result come from those of the input, not from what has replaced them for a while.
void ZorShellOperatorPlus::NameInputFaces(const ZorQelJournalList& iReplacements) {
  ZorQelJournalList* const journal = GetJournal();
  journal->Tass();
  for (ZorQelJournal *entry = journal->Next(nullptr), *next = nullptr; entry; entry = next) {
    // Fetched in advance, since the entry may be removed and released below.
    next = journal->Next(entry);
    ZorQelJournalItem* const item = entry->CastToReportItem();
    if (!item) continue;
    ZorQelJournal::Objects origins;
    bool isComplete = true;
    for (ZorGeometry* first : item->GetFirstObjs()) {
      ZorQelJournal::Objects before;
      // Objects that aren't cells, and cells of the input, stay as origins.
      if (const auto* const cell = dynamic_cast<ZorCell*>(first); !cell || _Input->Contains(cell)) {
        origins.Append(first);
        continue;
      }
      isComplete = false;
      // Traces a replaced cell back to what it came from. If the result's face R is reported from
      // S, and S had replaced F, then R is to come from F. A cell that is its own origin leads
      // nowhere and is left out.
      iReplacements.FindFirsts(first, before);
      for (ZorGeometry* origin : before)
        if (origin != first) origins.Append(origin);
    }
    // An entry that names nothing foreign stays untouched.
    if (isComplete) continue;
    // A deletion of a replaced cell means nothing for the input, so it goes without a successor.
    // Other entries are reported anew as creations, with the same last objects and info, and one
    // without any traced origin is kept.
    if (item->GetType() != ZorQelJournal::Deletion) {
      if (origins.Size() == 0) continue;
      origins.RemoveDuplicates();
      journal->Report(ZorQelJournal::Creation, origins, item->GetLastObjs(), item->GetAssociatedInfo());
    }
    journal->RemoveReport(item, 0);
    item->Release();
  }
  journal->Tass();
}

void ZorShellOperatorPlus::GetTrickyFaces(ZorListPtrZorFace& oFaces, short iMode) const {
  // Before a run there is no first try, and the list stays as the caller gave it.
  if (_FirstTry) _FirstTry->GetTrickyFaces(oFaces, iMode, 0);
}
void ZorShellOperatorPlus::GetFacesToIgnore(ZorListPtrZorFace& oFaces, short iMode) const {
  if (_FirstTry) _FirstTry->GetFacesToIgnore(oFaces, iMode);
}

const ZorString& ZorShellOperatorPlus::GetOperatorId() const { return ZorOperatorIds::ZorShellOperatorPlus; }
void ZorShellOperatorPlus::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_Input, 33);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

// The saved settings. The order in Fields is the format in the stream, for writing and reading
// alike. Fields of later versions are read under a condition, and older records keep the defaults
// given here: one of version 2 has no SimplificationLevel and no OpeningsSpread, which stay 0 and
// true. A new field needs a higher Version and a condition of its own.
struct ZorShellOperatorPlus::Record {
  static constexpr std::int16_t Version = 5;
  double Offsets[2] = {};
  std::int16_t SimplificationLevel = 0;
  bool OpeningsSpread = true, IsRegularised = false, IsLocal = false, LimitsDeviation = false;
  double Deviation = 0;
  bool IsThicknessConstant = true;
  std::vector<std::uint32_t> Openings;
  std::vector<ZorOwnOffsetsRecord> OwnOffsets;
  std::vector<std::uint32_t> RemovedFaces[2];
  std::int16_t Approximation = 0, PostProcessing = 0;

  void Fields(ZorRecordFields& ioFields) {
    const int version = ioFields.GetVersion();
    ioFields(Offsets);
    if (version >= 4) ioFields(SimplificationLevel);
    if (version >= 3) ioFields(OpeningsSpread);
    ioFields(IsRegularised);
    if (version >= 5) ioFields(IsLocal);
    if (version >= 2) ioFields(LimitsDeviation, Deviation, IsThicknessConstant);
    ioFields.List(Openings);
    ioFields.List(OwnOffsets);
    for (auto& faces : RemovedFaces) ioFields.List(faces);
    ioFields(Approximation, PostProcessing);
  }
};

void ZorShellOperatorPlus::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  Record record;
  for (const int side : {0, 1}) {
    record.Offsets[side] = _Offsets[side];
    record.RemovedFaces[side] = ZorTagsOfFaces(_RemovedFaces[side]);
  }
  record.SimplificationLevel = _SimplificationLevel;
  record.OpeningsSpread = _OpeningsSpread;
  record.IsRegularised = _Regularisation.IsOn;
  record.IsLocal = _Regularisation.IsLocal;
  record.LimitsDeviation = _Regularisation.LimitsDeviation;
  record.Deviation = _Regularisation.Deviation;
  record.IsThicknessConstant = _IsThicknessConstant;
  // Faces are saved as tags; a null one becomes 0, which is passed over when loading.
  record.Openings = ZorTagsOfFaces(_Openings);
  for (const ZorOwnOffsets& own : _OwnOffsets) record.OwnOffsets.push_back({ZorTagOfFace(own.Face), own.First, own.Second});
  record.Approximation = _Approximation.Mode;
  record.PostProcessing = _Approximation.PostProcessing;
  ZorWriteRecord(ioStream, record);
}

ZorShellOperatorPlus* ZorLoadZorShellOperatorPlus(ZorQelStream& ioStream, int, short) {
  ZorLoadedBase base(ioStream);
  auto* const solid = base.Factory ? dynamic_cast<ZorBody*>(base.First.GetOrNull(1)) : nullptr;
  ZorShellOperatorPlus::Record record;
  // Without a solid or a readable record there is nothing to build, and the caller gets null.
  if (!solid || !ZorReadRecord(ioStream, record)) return nullptr;
  auto shell = std::make_unique<ZorShellOperatorPlus>(solid, &base.TopData, record.Offsets[0], record.Offsets[1]);
  shell->SetSimplificationLevel(record.SimplificationLevel);
  shell->SetOpeningFacesPropagation(record.OpeningsSpread);
  // Set directly, because SetDeviationAllowed would switch the limit on even where the record has
  // it off.
  shell->_Regularisation = {record.IsRegularised, record.IsLocal, record.LimitsDeviation, record.Deviation};
  // Looks at the offsets, which the constructor has already set.
  shell->SetConstantThickness(record.IsThicknessConstant);
  shell->AppendOpening(ZorFindFaces(base.Factory, record.Openings));
  // A face that isn't found gives an empty list, so its offsets are dropped with it.
  for (const ZorOwnOffsetsRecord& own : record.OwnOffsets)
    shell->AppendSpecialOffset(ZorFindFaces(base.Factory, {own.Tag}), own.First, own.Second);
  for (const short side : {0, 1}) shell->SetMandatoryFacesToRemove(ZorFindFaces(base.Factory, record.RemovedFaces[side]), side);
  // Mode 0 leaves the constructor's choice in place.
  if (record.Approximation > 0) shell->SetApproxOffsetMode(record.Approximation, record.PostProcessing);
  // The shell is still owned here, so it is deleted if restoring raises.
  base.Restore(shell.get());
  return shell.release();
}

// A script for a replay tool.
void ZorShellOperatorPlus::Dump(ZorQelOutput& ioOutput) {
  constexpr const char* rule = "-----------------------------------------\n";
  ZorTopOperator::Dump(ioOutput);
  const int openings = _Openings.Size(), owns = static_cast<int>(_OwnOffsets.size());
  ioOutput << "\n" << rule << "         SHELL\n" << openings << (openings < 2 ? " Opening Face.\n" : " Opening Faces.\n");
  // The inner offset is shown with its sign turned, so 2 reads as -2, while the script below has
  // the value as it is. Subtracting from 0 keeps a zero offset from becoming minus zero.
  ioOutput << "Internal offset value " << 0 - _Offsets[0] << "\nExternal offset value " << _Offsets[1] << "\n";
  if (owns > 0) ioOutput << owns << (owns < 2 ? " Specific Offset Face.\n" : " Specific Offset Faces.\n");
  ioOutput << rule << "\n";
  if (_Input) ioOutput << "SET  MyBody     tag" << _Input->GetPersistentTag() << "\n";
  for (int i = 1; i <= openings; i++)
    if (_Openings[i]) ioOutput << "SET  OpenFace" << i << "  tag" << _Openings[i]->GetPersistentTag() << "\n";
  // This vector counts from 0, but the names in the script start at 1, as those of the openings
  // do.
  for (int i = 0; i < owns; i++)
    if (_OwnOffsets[i].Face) ioOutput << "SET  OffsetFace" << i + 1 << "  tag" << _OwnOffsets[i].Face->GetPersistentTag() << "\n";
  ioOutput << "\nBEGIN SHELL\n  INITBODY     MyBody\n\n  SET OFFSET   DEFAULT     " << _Offsets[0] << " " << _Offsets[1]
           << "\n\n";
  for (int i = 1; i <= openings; i++) ioOutput << "  SET OPENING  OpenFace" << i << "\n";
  ioOutput << "\n";
  for (int i = 0; i < owns; i++)
    ioOutput << "  SET OFFSET   OffsetFace" << i + 1 << "  " << _OwnOffsets[i].First << " " << _OwnOffsets[i].Second << "\n";
  if (owns > 0) ioOutput << "\n";
  DumpRegularisation(ioOutput, "  SET AUTOMATIC_SMOOTHING ON ");
  // These two settings matter only for the smoothing, so they are left out when it is off.
  if (_Regularisation.IsOn) {
    if (_Regularisation.LimitsDeviation) ioOutput << "  SET USER_DEVIATION " << _Regularisation.Deviation << "\n";
    ioOutput << "  SET CONSTANT_THICKNESS " << (_IsThicknessConstant ? "ON\n" : "OFF\n");
  }
  for (const int side : {0, 1}) {
    for (const ZorFace* face : _RemovedFaces[side])
      if (face)
        ioOutput << "  SET REMOVE MANDATORY " << (side == 0 ? "IN" : "OUT") << "   tag" << face->GetPersistentTag() << "\n";
    if (_RemovedFaces[side].Size() > 0) ioOutput << "\n";
  }
  DumpApproximation(ioOutput);
  // Spreading openings is the default, so just the exception is written.
  if (!_OpeningsSpread) ioOutput << "  SET OPENING_PROPAGATION OFF\n";
  if (_SimplificationLevel != 0) ioOutput << "  SET SIMPLIFICATION_LEVEL " << _SimplificationLevel << "\n\n";
  ioOutput << "  COMPUTE 0\nEND SHELL\n\n";
}
