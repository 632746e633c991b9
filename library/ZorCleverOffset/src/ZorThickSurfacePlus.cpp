/*
 * Gives a skin thickness by running a ZorThickSurface with two offsets, tries once more on
 * smoother faces if that is refused, and can combine the result with another body. RunOperator
 * calls Thicken, which sets _Result, and then Combine, which reads it and fills _BooleanResult.
 * Both tries are built by MakeThickSurface from the same options, and _FirstTry is kept because
 * the retry and the getters ask it for the refused faces. The rest writes the input to a stream,
 * loads it and prints it as a script.
 */
#include "ZorThickSurfacePlus.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorRegularisedBody.h"
#include "ZorRobustOffsetTools.h"
#include "cut/ZorTopologicalOperator.h"
#include "offset/ZorThickSurface.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"

// The healing tolerance starts as the longer of the two lengths, so offsets of 1 and -3 give 3.
// SetG1HealingTolerance can replace it later.
ZorThickSurfacePlus::ZorThickSurfacePlus(ZorTopData* iTopData, ZorBody* iSkin, double iFirst, double iSecond)
    : ZorRobustOffsetOperator(iSkin, iTopData),
      _Offsets{iFirst, iSecond},
      _HealingTolerance(std::max(std::abs(iFirst), std::abs(iSecond))) {}
ZorThickSurfacePlus::~ZorThickSurfacePlus() = default;

void ZorThickSurfacePlus::Append(ZorFace* iFace, double iFirst, double iSecond) {
  _OwnOffsets.push_back({KeepAlive(iFace), iFirst, iSecond});
}
void ZorThickSurfacePlus::SetBooleanOperation(ZorDynBooleanType iType, ZorBody* iOperand, ZorQelJournalList* iJournal) {
  _BooleanType = iType;
  _BooleanOperand = iOperand;
  _BooleanJournal = iJournal;
  // An earlier combination no longer fits the new operands. The next RunOperator makes a new one,
  // without thickening again if the result is already there.
  _BooleanResult = nullptr;
}

// Each face's options go to what stands for it now.
std::unique_ptr<ZorThickSurface> ZorThickSurfacePlus::MakeThickSurface(const ZorRegularisedBody& iBody) {
  auto thick = std::make_unique<ZorThickSurface>(GetTopData(), iBody.GetBody(), _Offsets[0], _Offsets[1]);
  // Append takes one face here, so a face with two images leads to two calls with the same pair of
  // offsets.
  for (const ZorOwnOffsets& own : _OwnOffsets)
    for (ZorFace* image : iBody.FindImages(own.Face)) thick->Append(image, own.First, own.Second);
  RequireRoundings(*thick, iBody.IsChanged());
  Approximate(*thick);
  thick->SetG1HealingMode(_HealingMode);
  thick->SetG1HealingTolerance(_HealingTolerance);
  return thick;
}

int ZorThickSurfacePlus::RunOperator() {
  // A result that is already there skips the thickening but not the combination. If the thickening
  // answers 0, Combine isn't reached.
  if (!_Result.HasBeenThere() && Thicken() == 0) return 0;
  Combine();
  return 1;
}

int ZorThickSurfacePlus::Thicken() {
  _FirstTry = MakeThickSurface(ZorRegularisedBody(_Input));
  // The retry needs _FirstTry to be set already, since it reads the refused faces from it.
  return RunOrRetry(*_FirstTry, [&] { return RunOnSmootherFaces(); });
}

// The longer one; with equal lengths its sign doesn't count. It must lead where the refused faces of that side were to go.
double ZorThickSurfacePlus::GetOffsetToRegularise(short iSide) {
  const double first = std::abs(_Offsets[0]), second = std::abs(_Offsets[1]), tolerance = GetLengthTolerance();
  // Below this level the plain length is used: 3 for offsets of 1 and -3.
  if (!IsAtLevel(ZorQelVersionLevel_Offset_ImproveOffsetDiagnosis)) return std::max(first, second);
  // The comparison serves as an index: with offsets of 1 and -3 it is true and picks _Offsets[1],
  // which is -3. Lengths closer than the tolerance give the length without a sign, so 2 and -2
  // give 2. The refused way of the side is then taken in.
  return ZorIncludeWay(std::abs(first - second) < tolerance ? first : _Offsets[second > first], _FirstTry->GetRefusedWay(iSide));
}

int ZorThickSurfacePlus::RunOnSmootherFaces() {
  ZorListPtrZorFace faces, all;
  ZorRawCollint numbers, allNumbers;
  _FirstTry->GetFacesToRegularise(faces, numbers);
  if (faces.Size() == 0) return 0;
  // From this level on, the retry is given up when some tricky faces can't be regularised, which
  // shows in the two lists having different sizes.
  if (IsAtLevel(ZorQelVersionLevel_ThickSurfacePlus_CheckAllTrickyFacesAreRegularisable)) {
    _FirstTry->GetAllTrickyFaces(all, allNumbers);
    if (all.Size() != faces.Size()) return 0;
  }
  ZorRegularisedBody body(_Input);
  // Each side can ask for another offset, so their faces are replaced in two rounds on the same
  // body. A side without refused faces is passed over, and one failed replacement ends the retry.
  for (const short side : {0, 1}) {
    _FirstTry->GetFacesToRegularise(faces, numbers, side);
    if (faces.Size() > 0 && !ReplaceFaces(body, *GetTopData(), faces, numbers, GetOffsetToRegularise(side))) return 0;
  }
  const std::unique_ptr<ZorThickSurface> thick = MakeThickSurface(body);
  const double first = std::abs(_Offsets[0]), second = std::abs(_Offsets[1]), tolerance = GetLengthTolerance();
  // Finds the side that stays in place when just one does. With a tolerance of 0.001, offsets of 0
  // and 5 give 0, and 5 and 0 give 1. If both move, or neither, it is -1.
  const int unmoved = first < tolerance && tolerance < second ? 0 : second < tolerance && tolerance < first ? 1 : -1;
  // The body to thicken is the smoothed one by now, so the input skin is handed over for the side
  // that doesn't move. With constant thickness this is left out.
  if (!_IsThicknessConstant && unmoved >= 0) thick->SetInitialSkin(_Input, unmoved);
  if (thick->Run() == 0) return 0;
  SetResult(thick->GetResult());
  return 1;
}

void ZorThickSurfacePlus::Combine() {
  // Does nothing without an operand or a thickened body.
  if (!_BooleanOperand || !_Result) return;
  // A separate ZorTopData carries the journal given with the operation, so that the combination
  // works with that one and not with the operator's own data.
  ZorTopData data(GetTopData()->GetSoftwareConfiguration(), _BooleanJournal);
  ZorTopologicalOperator combination(GetFactory(), &data, _Input);
  // The operand comes first and the thickened body second, an order that counts for Diff. With any
  // other type _BooleanResult stays as it was.
  if (_BooleanType == 1) _BooleanResult = combination.Union(_BooleanOperand, _Result);
  if (_BooleanType == 2) _BooleanResult = combination.Inter(_BooleanOperand, _Result);
  if (_BooleanType == 3) _BooleanResult = combination.Diff(_BooleanOperand, _Result);
}

void ZorThickSurfacePlus::GetTrickyFaces(ZorListPtrZorFace& oFaces) const {
  // Before the first run there is nothing to ask, and the caller's list is left as it is.
  if (_FirstTry) _FirstTry->GetTrickyFaces(oFaces);
}
void ZorThickSurfacePlus::GetAllTrickyFaces(ZorListPtrZorFace& oFaces, ZorRawCollint& oNumbers) const {
  if (_FirstTry) _FirstTry->GetAllTrickyFaces(oFaces, oNumbers);
}

const ZorString& ZorThickSurfacePlus::GetOperatorId() const { return ZorOperatorIds::ZorThickSurfacePlus; }
void ZorThickSurfacePlus::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_Input, 32);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

struct ZorThickSurfacePlus::Record {
  static constexpr std::int16_t Version = 3;
  double Offsets[2] = {};
  std::vector<ZorOwnOffsetsRecord> OwnOffsets;
  bool IsRegularised = false, IsLocal = false, LimitsDeviation = false;
  double Deviation = 0;
  bool IsThicknessConstant = true;
  std::int16_t Approximation = 0, PostProcessing = 0;
  bool HealingMode = true;
  double HealingTolerance = 0;

  // The order here is the format of the stream: IsLocal came with version 3 and the healing fields
  // with version 2. Older streams leave these fields at their defaults.
  void Fields(ZorRecordFields& ioFields) {
    const int version = ioFields.GetVersion();
    ioFields(Offsets);
    ioFields.List(OwnOffsets);
    ioFields(IsRegularised);
    if (version >= 3) ioFields(IsLocal);
    ioFields(LimitsDeviation, Deviation, IsThicknessConstant, Approximation, PostProcessing);
    if (version >= 2) ioFields(HealingMode, HealingTolerance);
  }
};

void ZorThickSurfacePlus::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  // The values are matched to the fields by position, so this list has to follow the order in
  // which Record declares them. The empty braces stand for OwnOffsets, filled below.
  Record record{{_Offsets[0], _Offsets[1]},
                {},
                _Regularisation.IsOn,
                _Regularisation.IsLocal,
                _Regularisation.LimitsDeviation,
                _Regularisation.Deviation,
                _IsThicknessConstant,
                _Approximation.Mode,
                _Approximation.PostProcessing,
                _HealingMode != 0,
                _HealingTolerance};
  // Both offsets of a face travel with its tag, by which the loader finds the face again.
  for (const ZorOwnOffsets& own : _OwnOffsets) record.OwnOffsets.push_back({ZorTagOfFace(own.Face), own.First, own.Second});
  ZorWriteRecord(ioStream, record);
}

ZorThickSurfacePlus* ZorLoadZorThickSurfacePlus(ZorQelStream& ioStream, int, short) {
  ZorLoadedBase base(ioStream);
  ZorBody* const skin = base.Factory ? base.GetInputBody(1) : nullptr;
  ZorThickSurfacePlus::Record record;
  // Without a skin the record isn't read, and the version of 0 makes the loader answer null.
  const int version = skin ? ZorReadRecord(ioStream, record) : 0;
  if (version == 0) return nullptr;
  auto thick = std::make_unique<ZorThickSurfacePlus>(&base.TopData, skin, record.Offsets[0], record.Offsets[1]);
  // An own offset whose tag finds no face is left out.
  for (const ZorOwnOffsetsRecord& own : record.OwnOffsets)
    if (ZorFace* const face = ZorFindFace(base.Factory, own.Tag)) thick->Append(face, own.First, own.Second);
  thick->_Regularisation = {record.IsRegularised, record.IsLocal, record.LimitsDeviation, record.Deviation};
  thick->SetConstantThickness(record.IsThicknessConstant);
  // Mode 0 is the record's default and isn't passed to the setter.
  if (record.Approximation > 0) thick->SetApproxOffsetMode(record.Approximation, record.PostProcessing);
  // Version 1 has no healing fields, and the record's tolerance of 0 must not be taken for a
  // recorded one. The operator then keeps the tolerance that its constructor took from the
  // offsets.
  if (version >= 2) {
    thick->SetG1HealingMode(record.HealingMode);
    thick->SetG1HealingTolerance(record.HealingTolerance);
  }
  base.Restore(thick.get());
  // Ownership passes to the caller.
  return thick.release();
}

// A script for a replay tool.
void ZorThickSurfacePlus::Dump(ZorQelOutput& ioOutput) {
  constexpr const char* rule = "-----------------------------------------\n";
  ZorTopOperator::Dump(ioOutput);
  const int owns = static_cast<int>(_OwnOffsets.size());
  ioOutput << "\n"
           << rule << "         THICKSURFACEPLUS\nOffset value 1 : " << _Offsets[0] << "\nOffset value 2 : " << _Offsets[1]
           << "\n";
  if (owns > 0) ioOutput << owns << (owns < 2 ? " Specific Offset Face.\n" : " Specific Offset Faces.\n");
  ioOutput << rule << "\n";
  if (_Input) ioOutput << "SET  MySkin     tag" << _Input->GetPersistentTag() << "\n";
  // A null face gets no line, but the numbers follow the place in _OwnOffsets, so the names still
  // match the offsets written below.
  for (int i = 0; i < owns; i++)
    if (_OwnOffsets[i].Face) ioOutput << "SET  OffsetFace" << i + 1 << "  tag" << _OwnOffsets[i].Face->GetPersistentTag() << "\n";
  ioOutput << "\nBEGIN THICK_SURFACE\n  INITBODY     MySkin\n\n  SET   OFFSET1   " << _Offsets[0] << "\n  SET   OFFSET2   "
           << _Offsets[1] << "\n\n";
  for (int i = 0; i < owns; i++)
    ioOutput << "  SET OFFSET_FACE   OffsetFace" << i + 1 << "  " << _OwnOffsets[i].First << " " << _OwnOffsets[i].Second << "\n";
  if (owns > 0) ioOutput << "\n";
  if (_Regularisation.IsOn) ioOutput << "  SET AUTOMATIC_SMOOTHING ON \n";
  if (_Regularisation.IsLocal) ioOutput << "  SET LOCAL_REGULARIZATION ON \n";
  if (_Regularisation.LimitsDeviation) ioOutput << "  SET USER_DEVIATION " << _Regularisation.Deviation << "\n";
  ioOutput << "  SET CONSTANT_THICKNESS " << (_IsThicknessConstant ? "ON\n" : "OFF\n");
  DumpApproximation(ioOutput);
  // The tolerance is written only with healing on.
  if (_HealingMode)
    ioOutput << "  SET G1HEALINGMODE  ON\n  SET G1HEALINGTOLERANCE  " << _HealingTolerance << "\n";
  else
    ioOutput << "  SET G1HEALINGMODE  OFF\n";
  ioOutput << "\n  COMPUTE\n  GET MyVolume RESULT\nEND THICK_SURFACE\n\n";
}
