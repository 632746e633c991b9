/*
 * Measures the distance between two bodies, or between two sets of cells gathered into temporary
 * bodies, and keeps the result with one point and one supporting cell for each side. The ZorCreate
 * functions at the end check their arguments, build the operator and may run it at once.
 * RunOperator passes the bodies and options to the distance run and replaces the former result
 * when there is a new one. WriteInput and ZorLoadDistanceBodyBody save and rebuild the operator,
 * and the output methods write a result, print it, or compare it with a recorded one. A result
 * point belongs to the operator until GetLinkPoints hands it out.
 */
#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorDistanceRun.h"
#include "ZorDistanceTrace.h"
#include "ZorDistanceUtilities.h"
#include "build/ZorTopDomains.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"

namespace {

// A number without a name gives an empty text instead of reading past the list, so an unknown
// option can still be dumped.
const char* NameOf(std::initializer_list<const char*> iNames, int iNumber) {
  return iNumber >= 0 && iNumber < static_cast<int>(iNames.size()) ? iNames.begin()[iNumber] : "";
}

struct InputRecord {
  // A change to the fields needs a higher version and a condition in Fields, so that older records
  // can still be read.
  static constexpr short Version = 4;
  short Type = 0, Mode = 0;
  ZorMathPoint Reference;
  bool UsesReference = false;
  std::vector<int> TargetCells[2];  // tags
  // The order here is the order in the stream. A version 1 record has the type, the mode and the
  // cells; version 2 adds the reference point before the cells, and version 4 the flag. Fields
  // that a record lacks keep their defaults.
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Type, Mode);
    if (ioFields.GetVersion() >= 2) ioFields(Reference.X, Reference.Y, Reference.Z);
    if (ioFields.GetVersion() >= 4) ioFields(UsesReference);
    for (std::vector<int>& cells : TargetCells) ioFields.List(cells);
  }
};
// Stands in the record without a block of its own.
struct OutputRecord {
  static constexpr short Version = 3;
  ZorMathPoint Points[2];
  double Distance = -1;
  // Records before version 3 don't have this flag and so count as inside the model. ValidateOutput
  // tests their points as well.
  bool IsInModel = true;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Points, Distance);
    if (ioFields.GetVersion() >= 3) ioFields(IsInModel);
  }
};

class ZorDistanceBodyBodyImpl final : public ZorDistanceBodyBody {
 public:
  ZorDistanceBodyBodyImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond, int iType, int iMode)
      : ZorDistanceBodyBody(iFactory, iTopData), _Silent(iTopData->GetSilentCopy()), _Run(_Silent) {
    // Without a run the distance is the large length of the tolerance, which is also the upper
    // bound until the caller sets another.
    _Sides[0].Body = iFirst;
    _Sides[1].Body = iSecond;
    _Options.Type = iType;
    _Options.Mode = iMode;
    _Options.UsesReference = false;
    _Distance = _Options.UpperBound = ZorGetTolerance(iFactory).LargeLength();
  }
  // Removes the result points that weren't handed out.
  ~ZorDistanceBodyBodyImpl() override { ResetResult(); }

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::DistanceBodyBody; }
  int RunOperator() override;
  int GivesBodyAsResult() override { return 0; }
  void RequireDefinitionOfInputAndOutputObjects() override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond, 3); }
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  void WriteOutput(ZorQelStream& ioStream) override;
  void DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int iVersion) override;
  void DumpOutput(ZorQelOutput& ioOutput) override;
  int CheckOutput(ZorQelOutput& ioReport) override;
  bool ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int iVersion) override;
  bool ValidateTopOutput(ZorTopCheckJournal*, ZorQelOutput& ioReport) override {
    ioReport << "No Journal CheckOutput define\n";
    return true;
  }

  void SetDistanceType(ZorDistanceType iType) override { _Options.Type = iType; }
  ZorDistanceType GetDistanceType() override { return static_cast<ZorDistanceType>(_Options.Type); }
  void SetDistanceMode(ZorDistanceMode iMode) override { _Options.Mode = iMode; }
  ZorDistanceMode GetDistanceMode() override { return static_cast<ZorDistanceMode>(_Options.Mode); }
  double GetDistance() override { return _Distance; }
  void GetLinkPoints(ZorPoint*& oFirst, ZorPoint*& oSecond) override;
  void SetTargetCells(const ZorListPtrZorCell& iFirst, const ZorListPtrZorCell& iSecond) override;
  // Both are null until a run has found a pair. Unlike the points, they are also given when the
  // solution lies outside the model.
  void GetSupportCells(ZorCell*& oFirst, ZorCell*& oSecond) override {
    oFirst = _Sides[0].Support;
    oSecond = _Sides[1].Support;
  }
  void SetReferencePoint(const ZorMathPoint& iPoint) override {
    // The point is stored in any case, but it influences the run just from this configuration
    // level on. GetReferencePoint therefore says nothing about whether it is used.
    ZorTellReferencePoint(iPoint);
    _Options.Reference = iPoint;
    if (GetQelLevel(_Silent.GetSoftwareConfiguration(), "ZorDistanceBodyBodyImpl::SetReferencePoint") >=
        ZorQelVersionLevel_DistanceBodyBody_RefPointCorrection)
      _Options.UsesReference = true;
  }
  void GetReferencePoint(ZorMathPoint& oPoint) override { oPoint = _Options.Reference; }
  void ReplaceBody(ZorBody* iOld, ZorBody* iNew) override;
  void SetDistanceUpperBound(double iDistance) override { _Options.UpperBound = iDistance; }
  // For a loaded operator: takes the flag as recorded, where SetReferencePoint would decide it
  // anew from the configuration level.
  void RestoreReference(const ZorMathPoint& iPoint, bool iIsUsed) {
    _Options.Reference = iPoint;
    _Options.UsesReference = iIsUsed;
  }

 private:
  struct Side {
    ZorHandle<ZorBody> Body;
    ZorTemporary<ZorBody> TargetBody;  // around the target cells
    ZorListPtrZorCell TargetCells;
    // The list above has plain pointers, so these handles keep the cells alive for as long as the
    // side refers to them.
    std::vector<ZorHandle<ZorCell>> HeldCells;  // these
    ZorCell* Support = nullptr;
    ZorPoint* Point = nullptr;
    // Decides whether ResetResult removes the point. It becomes false once GetLinkPoints has given
    // the point to the caller.
    bool OwnsPoint = true;
    // Target cells take precedence: once their body is built, the run measures that one and not
    // the body given.
    ZorBody* GetBody() const { return TargetBody ? TargetBody.get() : static_cast<ZorBody*>(Body); }
    // Without a point this is a default position, so the in-model flag has to be looked at before
    // it is used.
    ZorMathPoint GetPosition() const { return Point ? Point->GetMathPoint() : ZorMathPoint(); }
  };

  void BuildTargetBody(Side& ioSide);
  void ResetResult();
  bool HasPointsInModel() const {
    return _IsInModel && std::ranges::all_of(_Sides, [&](const Side& side) {
             return ZorDistanceUtilities::IsInModel(GetFactory(), side.GetPosition());
           });
  }
  // Whether the distance is that of the points; tells it when not.
  bool CheckClaim(ZorQelOutput& ioOutput, const char* iLabel, double iDistance, const ZorMathPoint& iFirst,
                  const ZorMathPoint& iSecond) const;
  void DumpPoint(ZorQelOutput& ioOutput, int iSide, const ZorMathPoint& iPoint) const;

  // Has to be declared before _Run, because members are initialised in the order of declaration
  // and _Run is built from it.
  ZorTopData _Silent;
  Side _Sides[2];
  ZorDistanceRun::Options _Options;
  ZorDistanceRun _Run;
  double _Distance;
  bool _IsInModel = false;
};

}  // namespace

int ZorDistanceBodyBodyImpl::RunOperator() {
  if (ZorMathDebug::_integerGetEnv("ZorDISTANCEBODYBODY_Warning_ForceOn")) SetWarningMode(701);
  ZorRequireInModel({_Sides[0].Body, _Sides[1].Body});
  for (Side& side : _Sides) BuildTargetBody(side);
  if (!_Sides[0].GetBody() || !_Sides[1].GetBody()) {
    ZorQelnull();
    return 1;
  }
  const ZorDistanceBodyBodyResult pair = _Run.Measure(_Sides[0].GetBody(), _Sides[1].GetBody(), ZorDistancePlacement(), _Options);
  ZorWarnOfMissingFaces(_Run.GetMissingFaces(), *this);
  // The answer is 0 for a complete measurement, 2 when faces were left out, and 1 when there is
  // nothing to measure or to report. A pair found in spite of missing faces is stored and still
  // answers 2.
  const int answer = _Run.GetMissingFaces().empty() ? 0 : 2;
  if (!pair.IsFound() && answer == 0) return 1;  // the former result stays
  // The former points have to be removed before their pointers are overwritten below. This also
  // sets the distance back to the large length, which then stands if no pair was found.
  ResetResult();
  if (!pair.IsFound()) return answer;  // a face that was left out may be near enough
  _Distance = pair.Distance;
  // Both points must lie in the model, or neither is created. Distance and support cells are kept
  // either way.
  _IsInModel = ZorDistanceUtilities::IsInModel(GetFactory(), pair.Sites[0].Point) &&
               ZorDistanceUtilities::IsInModel(GetFactory(), pair.Sites[1].Point);
  for (int side = 0; side < 2; side++) {
    _Sides[side].Support = pair.Sites[side].Cell;
    if (_IsInModel) _Sides[side].Point = ZorDistanceUtilities::CreatePoint(GetFactory(), pair.Sites[side]);
  }
  return answer;
}

void ZorDistanceBodyBodyImpl::BuildTargetBody(Side& ioSide) {
  // The body is built once, so both RunOperator and CheckOutput can ask for it.
  if (ioSide.TargetBody || ioSide.TargetCells.Size() == 0) return;
  ioSide.TargetCells.RemoveNulls();
  ioSide.TargetCells.RemoveDuplicates();
  // A list that held nothing but nulls is empty by now, and GetBody falls back on the body given.
  if (ioSide.TargetCells.Size() == 0) return;
  ZorTemporary<ZorBody> body(GetFactory()->CreateBody());
  ZorCreateTopCreateDomains(body.get(), ioSide.TargetCells, nullptr, nullptr, &_Silent);
  // Handed over after the domains are complete, so an exception on the way leaves the side without
  // a half-built target body.
  ioSide.TargetBody = std::move(body);
}

void ZorDistanceBodyBodyImpl::ResetResult() {
  for (Side& side : _Sides) {
    // Points the caller has taken stay in the factory; the others are removed with the result.
    if (side.Point && side.OwnsPoint) GetFactory()->Remove(side.Point, 1);
    side.Point = nullptr;
    side.OwnsPoint = true;
    side.Support = nullptr;
  }
  _Distance = ZorGetTolerance(GetFactory()).LargeLength();
  _IsInModel = false;
}

void ZorDistanceBodyBodyImpl::GetLinkPoints(ZorPoint*& oFirst, ZorPoint*& oSecond) {
  // The caller gets both points or two nulls, never one alone.
  oFirst = oSecond = nullptr;
  if (!HasPointsInModel()) return;
  oFirst = _Sides[0].Point;
  oSecond = _Sides[1].Point;
  // From here on the points are the caller's: a later run, a replaced body or the destructor
  // forgets them without removing them.
  for (Side& side : _Sides) side.OwnsPoint = false;
}

void ZorDistanceBodyBodyImpl::SetTargetCells(const ZorListPtrZorCell& iFirst, const ZorListPtrZorCell& iSecond) {
  // Cells can be set once. If either side has some, both lists are refused and the present ones
  // stay.
  if (_Sides[0].TargetCells.Size() || _Sides[1].TargetCells.Size()) {
    ZorQelOutput::GetOut() << "Error in ZorDistanceBodyBodyImpl::SetTargetCells(): TargetCells already filled.\n";
    ZorQelnull();
    return;
  }
  for (const int side : {0, 1}) {
    const ZorListPtrZorCell& cells = side == 0 ? iFirst : iSecond;
    _Sides[side].TargetCells = cells;
    // The handles are filled from the same list, so the plain pointers in TargetCells stay valid.
    _Sides[side].HeldCells.assign(cells.begin(), cells.end());
  }
}

void ZorDistanceBodyBodyImpl::ReplaceBody(ZorBody* iOld, ZorBody* iNew) {
  if (!iOld || !iNew || !_Sides[0].Body || !_Sides[1].Body) return;
  // If the old body isn't the first it is taken to be the second, and the next line returns
  // without a change if it isn't that one either.
  const int replaced = iOld == _Sides[0].Body ? 0 : 1;
  if (iOld != _Sides[replaced].Body) return;
  if (iNew == _Sides[1 - replaced].Body) {
    ZorQelOutput::GetOut() << "Error in ZorDistanceBodyBodyImpl::ReplaceBody(): The two bodies would be same after replace\n";
    ZorQelnull();
    return;
  }
  // Has to come before the side is replaced, as the pointer to a point that still has to be
  // removed would be lost with it.
  ResetResult();
  // The whole side starts afresh, so its target cells and their body go along with the old body.
  _Sides[replaced] = Side();
  _Sides[replaced].Body = iNew;
}

void ZorDistanceBodyBodyImpl::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(ZorNameInput(_Sides[0].Body, "_Body1"), ZorPlainInput);
  AddInputBody(ZorNameInput(_Sides[1].Body, "_Body2"), ZorPlainInput);
  for (Side& side : _Sides)  // so that a record holds them
    for (ZorCell* cell : side.TargetCells) AddInputObject(cell, ZorModifiedInput);
  ZorDistanceBodyBody::RequireDefinitionOfInputAndOutputObjects();
}

// ZorLoadDistanceBodyBody reads in this same order, first the block of the base class and then the
// record.
void ZorDistanceBodyBodyImpl::WriteInput(ZorQelStream& ioStream) {
  ZorDistanceBodyBody::WriteInput(ioStream);
  InputRecord record{
      static_cast<short>(_Options.Type), static_cast<short>(_Options.Mode), _Options.Reference, _Options.UsesReference, {}};
  // The cells are stored as tags, because pointers mean nothing in another session. Null cells are
  // skipped.
  for (const int side : {0, 1})
    for (const ZorCell* cell : _Sides[side].TargetCells)
      if (cell) record.TargetCells[side].push_back(static_cast<int>(cell->GetPersistentTag()));
  ZorWriteRecord(ioStream, record);
}

ZorDistanceBodyBody* ZorLoadDistanceBodyBody(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  InputRecord record;
  const bool isKnown = ZorReadRecord(ioStream, record) != 0;
  ZorListPtrZorCell cells[2];
  // A tag without an object, or with one that isn't a cell, becomes a null in the list.
  // BuildTargetBody takes the nulls out before it builds.
  for (const int side : {0, 1})
    for (const int tag : record.TargetCells[side]) cells[side].Append(dynamic_cast<ZorCell*>(base.Factory->FindObject(tag)));
  ZorBody *const first = base.GetInputBody(1), *const second = base.GetInputBody(2);
  // Cells replace the bodies when both sides have them. With cells on one side alone, two
  // different bodies are still required.
  const bool hasCells = cells[0].Size() && cells[1].Size();
  if (!isKnown || (!hasCells && (!first || !second || first == second))) {
    ZorQelnull();
    return nullptr;
  }
  auto* const loaded = new ZorDistanceBodyBodyImpl(base.Factory, &base.TopData, first, second, record.Type, record.Mode);
  // Not through SetReferencePoint, so that the loaded operator runs with the flag it was recorded
  // with, whatever the configuration level.
  loaded->RestoreReference(record.Reference, record.UsesReference);
  loaded->SetTargetCells(cells[0], cells[1]);
  base.Restore(loaded);
  return loaded;
}

void ZorDistanceBodyBodyImpl::WriteOutput(ZorQelStream& ioStream) {
  ZorDistanceBodyBody::WriteOutput(ioStream);
  // Without result points the default positions are written, and the flag beside them tells a
  // reader to ignore them.
  ZorWriteFields(ioStream, OutputRecord{{_Sides[0].GetPosition(), _Sides[1].GetPosition()}, _Distance, _IsInModel});
}

// The record has no version of its own in the stream, so the caller has to pass it on.
static OutputRecord ReadOutput(ZorQelStream& ioStream, int iVersion) {
  OutputRecord record;
  ZorReadFields(ioStream, record, iVersion);
  return record;
}

void ZorDistanceBodyBodyImpl::Dump(ZorQelOutput& ioOutput) {
  ZorDistanceBodyBody::Dump(ioOutput);
  ioOutput << "\nZorDistanceBodyBody Operation Options: \n" << std::string(70, '-') << "\n";
  for (int side = 0; side < 2; side++)
    ioOutput << " _Body" << side + 1 << " : " << (_Sides[side].Body ? _Sides[side].Body->GetPersistentTag() : 0) << "\n";
  // An unknown type leaves out both lines. An unknown mode with a known type gives an empty name.
  if (_Options.Type >= 0 && _Options.Type <= 2)
    ioOutput << " Distance Type : " << NameOf({"Deviation", "Maximum", "Minimum"}, _Options.Type)
             << "\n Distance Mode : " << NameOf({"Perpendicular", "Directional", "General"}, _Options.Mode) << "\n";
  const ZorMathPoint& reference = _Options.Reference;
  ioOutput << " RefPoint : " << reference.X << " " << reference.Y << " " << reference.Z << "\n"
           << " UseRefPoint : " << (_Options.UsesReference ? "TRUE" : "FALSE") << "\n";
  for (int side = 0; side < 2; side++) {
    ioOutput << " _TargetCells" << side + 1 << " : ";
    for (const ZorCell* cell : _Sides[side].TargetCells)
      if (cell) ioOutput << cell->GetPersistentTag() << " ; ";
    ioOutput << "\n";
  }
}

bool ZorDistanceBodyBodyImpl::CheckClaim(ZorQelOutput& ioOutput, const char* iLabel, double iDistance, const ZorMathPoint& iFirst,
                                         const ZorMathPoint& iSecond) const {
  const double actual = iFirst.DistanceTo(iSecond), difference = std::abs(iDistance - actual);
  const double resolution = GetFactory()->GetResolution();
  if (difference <= resolution) return true;
  ioOutput << iLabel << iDistance << ") != Actual Distance between ResultPoints (" << actual << "),\nDiff (" << difference
           << ") >  Resolution (" << resolution << ")\n";
  return false;
}

void ZorDistanceBodyBodyImpl::DumpPoint(ZorQelOutput& ioOutput, int iSide, const ZorMathPoint& iPoint) const {
  ioOutput << "             X : " << iPoint.X << "             Y : " << iPoint.Y << "             Z : " << iPoint.Z << "\n";
  // The coordinates come from the caller, perhaps out of a record, but the tag is that of this
  // operator's own point. Without points in the model the number of the side is printed instead.
  if (const ZorPoint* const point = HasPointsInModel() ? _Sides[iSide].Point : nullptr)
    ioOutput << "             le point " << point->GetPersistentTag() << " est rendu";
  else
    ioOutput << "             le point " << iSide + 1 << " est en dehors du modele";
}

static constexpr char OutsideText[] = "Solution is outside ModelSizeBox; ignore the result points\n";

void ZorDistanceBodyBodyImpl::DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int iVersion) {
  // Reading moves the stream on, so the record is read once and the lines below work from the
  // copy.
  const OutputRecord record = ReadOutput(ioStream, iVersion);
  ioOutput << "\n\n Distance : " << record.Distance << "\n\n";
  if (record.IsInModel)
    CheckClaim(ioOutput, "Distance claimed (", record.Distance, record.Points[0], record.Points[1]);
  else
    ioOutput << OutsideText;
  for (int side = 0; side < 2; side++) {
    ioOutput << " ResultPoint" << side + 1 << " : ";
    DumpPoint(ioOutput, side, record.Points[side]);
    ioOutput << "\n\n";
  }
}

void ZorDistanceBodyBodyImpl::DumpOutput(ZorQelOutput& ioOutput) {
  ZorDistanceBodyBody::DumpOutput(ioOutput);
  ioOutput << "\n\n _Distance : " << _Distance << "\n\n";
  // The answer of CheckClaim isn't needed here, since it prints the mismatch itself. Outside the
  // model there are no points to measure between, and the note is printed instead.
  if (_IsInModel)
    CheckClaim(ioOutput, "_Distance claimed (", _Distance, _Sides[0].GetPosition(), _Sides[1].GetPosition());
  else
    ioOutput << OutsideText;
  for (int side = 0; side < 2; side++) {
    ioOutput << " _ResultPoint" << side + 1 << " : ";
    DumpPoint(ioOutput, side, _Sides[side].GetPosition());
    const ZorCell* const cell = _Sides[side].Support;
    if (cell)
      ioOutput << "\n             Support Cell" << side + 1 << " (" << cell->IsA() << ") Tag: " << cell->GetPersistentTag();
    else
      ioOutput << "\n             No Support Cell" << side + 1;
    ioOutput << "\n\n";
  }
  DumpWarnings(ioOutput, false);
}

int ZorDistanceBodyBodyImpl::CheckOutput(ZorQelOutput& ioReport) {
  // 0 means no objection, 2 that one of the two checks below failed.
  int result = 0;
  ioReport << "No topological Result No CheckOutput define\n";
  // The other operator measures to borders alone: it doesn't know that one body may lie inside the other.
  const bool isInside =
      std::ranges::any_of(_Sides, [](const Side& side) { return side.Support && side.Support->GetDimension() == 3; });
  if (_Options.Type == Minimum && _Options.Mode == General && !isInside &&
      ZorMathDebug::_integerGetEnv("Dze_QelReplayNoR16Check") != 1) {
    // Builds the target bodies if no run has done so yet, since the other operator needs real
    // bodies too.
    for (Side& side : _Sides) BuildTargetBody(side);
    const std::unique_ptr<ZorDistanceMinBodyBody> other(
        ZorCreateDistanceMinTopo(GetFactory(), &_Silent, _Sides[0].GetBody(), _Sides[1].GetBody(), 1));
    if (!other) ZorRaise(ZorErrors::TopOpInNull);
    other->Run();
    const double difference = std::abs(other->GetDistance() - _Distance);
    ioReport << "R16 Distance: " << other->GetDistance() << "\nActual/R17 Distance: " << _Distance << "\n";
    // The difference counts in both directions, so a shorter distance than the other operator's is
    // reported as well.
    if (difference > GetFactory()->GetResolution()) {
      result = 2;
      ioReport << "Kwo: Checking against R16 distance is KO; Diff=" << difference
               << "\nNote: If this is an improvement over R16 operator, authorise it in VLX shell using \"export "
                  "ListCheckOutputKO=CaseName\"\n";
    }
  }
  // Independent of the other operator: the distance has to agree with the two points kept beside
  // it.
  if (HasPointsInModel() &&
      !CheckClaim(ioReport, "_Distance claimed (", _Distance, _Sides[0].GetPosition(), _Sides[1].GetPosition()))
    result = 2;
  return result;
}

bool ZorDistanceBodyBodyImpl::ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int iVersion) {
  bool isGood = ZorDistanceBodyBody::ValidateOutput(ioStream, ioReport, 1);
  // The base class has read its part of the stream by now, in the order WriteOutput wrote it, so
  // this has to stay after its call.
  const OutputRecord record = ReadOutput(ioStream, iVersion);
  constexpr double Tolerance = 1e-6;
  ioReport << "Reference Distance: " << record.Distance << "\nActual Distance: " << _Distance << "\n";
  // The small factor lets a difference of nominally 1e-6 pass when rounding lifts it a little:
  // 1.0000000005e-6 is accepted, 1.1e-6 is not.
  if (const double difference = std::abs(record.Distance - _Distance); difference > Tolerance * (1 + 1e-9)) {
    isGood = false;
    ioReport << "Distance Mapping KO!!: " << difference
             << (record.Distance > _Distance ? " (Actual < Reference)" : " (Actual > Reference)") << "\n";
  }
  const bool wasInModel = record.IsInModel && ZorDistanceUtilities::IsInModel(GetFactory(), record.Points[0]) &&
                          ZorDistanceUtilities::IsInModel(GetFactory(), record.Points[1]);
  // If one solution is inside the model and the other outside, there are no two pairs of points to
  // compare, so the check ends here.
  if (wasInModel != HasPointsInModel()) {
    ioReport << "ResultPoint Mapping KO!!: "
             << (wasInModel ? "Reference Solution is within ModelSizeBox, but actual solution is outside ModelSizeBox"
                            : "Reference Solution is outside ModelSizeBox, but actual solution is within ModelSizeBox")
             << "\n";
    return false;
  }
  // With both solutions outside the model the loop is skipped, and the distance alone decides.
  for (int side = 0; side < 2 && wasInModel; side++) {
    const ZorMathPoint &actual = _Sides[side].GetPosition(), &recorded = record.Points[side];
    const auto isSame = [&](double one, double other) {
      // The allowance grows with the size of the coordinate, and the fixed part keeps values near
      // 0 comparable.
      return std::abs(one - other) <= std::max(std::abs(one), std::abs(other)) * ZorGetDefaultTolerance().Relative() + Tolerance;
    };
    if (isSame(actual.X, recorded.X) && isSame(actual.Y, recorded.Y) && isSame(actual.Z, recorded.Z)) continue;
    // With this variable set to 1 a moved point is still reported but no longer fails the check.
    if (ZorMathDebug::_integerGetEnv("Qbo_NOPOINTMAPPING_DISTANCEMINGEN_VLXS") == 1)
      ioReport << "*** *** WARNING: BEWARE, the Point mapping is not propagated to make the case KO *** ***\n";
    else
      isGood = false;
    ioReport << "ResultPoint" << side + 1 << " Mapping KO!!: " << actual.DistanceTo(recorded) << "\n";
  }
  if (isGood) ioReport << "Quick tests completed successfully.\n";
  return isGood;
}

namespace {

// Runs it when the caller wants that. An error takes the operator along.
ZorDistanceBodyBody* FinishDistance(std::unique_ptr<ZorDistanceBodyBodyImpl> ioOperator, ZorSkillValue iSkill, int iForm) {
  // Any value other than 0 returns the operator without a run, so that the caller can set more
  // options first.
  if (iSkill != 0) return ioOperator.release();
  try {
    ioOperator->Run();
  } catch (ZorXHContext&) {
    ZorQelOutput::GetOut() << "DistOpe: Exception occurred in (" << iForm << ") ZorDistanceBodyBodyImpl::Run()\n";
    // The pointer still owns the operator at this point, so passing the error on destroys it, and
    // the caller has nothing to delete.
    throw;
  }
  return ioOperator.release();
}

ZorDistanceBodyBody* CreateFromCells(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorCell& iFirst,
                                     const ZorListPtrZorCell& iSecond, int iType, int iMode, ZorSkillValue iSkill, int iForm) {
  // There are no bodies here, so the run has to get both of them from the target cells. These must
  // be set before FinishDistance, which may run the operator at once.
  auto distance = std::make_unique<ZorDistanceBodyBodyImpl>(iFactory, iTopData, nullptr, nullptr, iType, iMode);
  distance->SetTargetCells(iFirst, iSecond);
  return FinishDistance(std::move(distance), iSkill, iForm);
}

}  // namespace

ZorDistanceBodyBody* ZorCreateDistanceBodyBodyLight(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                    ZorBody* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                                    ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill) {
  // Bodies may come later, as target cells.
  const bool isRefused = iSkill == 0 ? iFirst == iSecond || !iFirst || !iSecond : iFirst == iSecond && iFirst;
  // With a skill of 0 the run follows at once, so two different bodies are needed. Otherwise two
  // nulls are accepted, and so is one, but not the same body twice.
  if (isRefused || !iFactory || !iTopData) return nullptr;
  return FinishDistance(std::make_unique<ZorDistanceBodyBodyImpl>(iFactory, iTopData, iFirst, iSecond, iType, iMode), iSkill, 1);
}
// Doesn't run the operator. It starts as a perpendicular deviation, and the caller may set another
// type or mode before running it.
ZorDistanceBodyBody* ZorCreateDistanceBodyBodyLight(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                    ZorBody* iSecond) {
  if (!iFactory || !iTopData || !iFirst || !iSecond || iFirst == iSecond) return nullptr;
  return new ZorDistanceBodyBodyImpl(iFactory, iTopData, iFirst, iSecond, ZorDistanceBodyBody::Deviation,
                                     ZorDistanceBodyBody::Perpendicular);
}
ZorDistanceBodyBody* ZorCreateDistanceBodyBodyLight(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorCell* iFirst,
                                                    ZorCell* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                                    ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill) {
  // The same cell twice is refused, just as the same body is.
  if (!iFactory || !iTopData || !iFirst || !iSecond || iFirst == iSecond) return nullptr;
  return CreateFromCells(iFactory, iTopData, iFirst, iSecond, iType, iMode, iSkill, 2);
}
ZorDistanceBodyBody* ZorCreateDistanceBodyBodyLight(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDomain* iFirst,
                                                    ZorDomain* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                                    ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill) {
  if (!iFactory || !iTopData || !iFirst || !iSecond || iFirst == iSecond) return nullptr;
  // A domain is measured through its cells, so both sides are turned into lists first. The last
  // number goes into the trace when a run throws, and tells this form from those for bodies (1)
  // and cells (2).
  return CreateFromCells(iFactory, iTopData, ZorDistanceUtilities::CellsOf(iFirst), ZorDistanceUtilities::CellsOf(iSecond), iType,
                         iMode, iSkill, 3);
}

// This and the three functions below pass their arguments on unchanged, so the checks and the null
// results are those of the Light functions.
ZorDistanceBodyBody* ZorCreateDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                               ZorDistanceBodyBody::ZorDistanceType iType,
                                               ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill) {
  return ZorCreateDistanceBodyBodyLight(iFactory, iTopData, iFirst, iSecond, iType, iMode, iSkill);
}
ZorDistanceBodyBody* ZorCreateDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond) {
  return ZorCreateDistanceBodyBodyLight(iFactory, iTopData, iFirst, iSecond);
}
ZorDistanceBodyBody* ZorCreateDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorCell* iFirst, ZorCell* iSecond,
                                               ZorDistanceBodyBody::ZorDistanceType iType,
                                               ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill) {
  return ZorCreateDistanceBodyBodyLight(iFactory, iTopData, iFirst, iSecond, iType, iMode, iSkill);
}
ZorDistanceBodyBody* ZorCreateDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDomain* iFirst,
                                               ZorDomain* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                               ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill) {
  return ZorCreateDistanceBodyBodyLight(iFactory, iTopData, iFirst, iSecond, iType, iMode, iSkill);
}
