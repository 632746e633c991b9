/*
 * Converts between a ratio along a wire and a math point, as an operator whose runs can be written
 * to a stream and checked on replay. The constructor or the latest setter decides which of the two
 * is the input, and RunOperator fills in the other through StaticGlobalRatio. The getters raise an
 * error for a quantity that was neither given nor computed. On replay the input record restores
 * the ratio, and the output record gives the point that the new one is compared with.
 */
#include "ZorComputePointOnWire.h"

#include <optional>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorStaticGlobalRatio.h"
#include "system/ZorNamedErrors.h"

namespace {

struct InputRecord {
  double Value = 0;
  void Fields(ZorRecordFields& ioFields) { ioFields(Value); }
};
struct OutputRecord {
  ZorMathPoint Point;
  void Fields(ZorRecordFields& ioFields) { ioFields(Point); }
};

[[noreturn]] void RaiseInvalidInput() { ZorRaise(ZorErrors::TopOpIntInvalidInput); }

class ZorComputePointOnWireVq8 final : public ZorComputePointOnWire {
 public:
  ZorComputePointOnWireVq8(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, double iValue)
      : ZorComputePointOnWire(iFactory, iTopData), _Wire(iWire), _Value(iValue) {}

  int Run() override { return ZorTopOperator::Run(); }
  const ZorString& GetOperatorId() const override { return ZorOperatorIds::ComputePointOnWire; }
  int IsTopological() const override { return 0; }
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  void WriteOutput(ZorQelStream& ioStream) override;
  void DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int iVersion) override;
  int CheckOutput(ZorQelOutput&) override { return 0; }
  bool ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int iVersion) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int RunOperator() override;
  using ZorTopOperator::GetResult;
  // The result is a point or a ratio, fetched with GetPoint or GetValue, so asking for a body is
  // an error. RaiseInvalidInput doesn't return, which is why no return statement is needed.
  ZorBody* GetResult() override { RaiseInvalidInput(); }
  void RequireDefinitionOfInputAndOutputObjects() override;
  int GivesBodyAsResult() override { return 0; }

  void SetValue(double iValue) override {
    _Value = iValue;
    // A new input makes the former result stale. After SetValue(0.5), GetValue gives 0.5 at once,
    // but GetPoint raises until the operator has run.
    _IsPointGiven = _HasRun = false;
  }
  void SetPoint(const ZorMathPoint& iPoint) override {
    _Point = iPoint;
    _IsPointGiven = true;
    _HasRun = false;
  }
  void GetPoint(ZorMathPoint& oPoint) override {
    if (!_HasRun && !_IsPointGiven) RaiseInvalidInput();
    oPoint = _Point;
  }
  void GetValue(double& oValue) override {
    if (!_HasRun && _IsPointGiven) RaiseInvalidInput();
    oValue = _Value;
  }

 private:
  void ReadReference(ZorQelStream& ioStream);

  ZorHandle<ZorBody> _Wire;
  double _Value;
  ZorMathPoint _Point;
  // Direction of the next run: true computes _Value from _Point, false computes _Point from
  // _Value.
  bool _IsPointGiven = false;
  bool _HasRun = false;
  std::optional<ZorMathPoint> _Reference;  // the recorded point, once it is read
};

}  // namespace

int ZorComputePointOnWireVq8::RunOperator() {
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const int status = _IsPointGiven ? StaticGlobalRatio::ZorGRFromMathPoint(_Wire, &silent, _Point, _Value)
                                   : StaticGlobalRatio::ZorMathPointFromGR(_Wire, &silent, _Value, _Point);
  // Set whatever the status is, because a closed wire gives status 1 together with a good result.
  // A non-zero status alone is therefore no sign of failure.
  _HasRun = true;
  return status;
}

void ZorComputePointOnWireVq8::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_Wire, ZorPlainInput);
  ZorComputePointOnWire::RequireDefinitionOfInputAndOutputObjects();
}

void ZorComputePointOnWireVq8::WriteInput(ZorQelStream& ioStream) {
  // The base part goes first. ZorLoadComputePointOnWire reads in the same order, so both must
  // change together.
  ZorComputePointOnWire::WriteInput(ioStream);
  ZorWriteRecord(ioStream, InputRecord{_Value});
}

void ZorComputePointOnWireVq8::WriteOutput(ZorQelStream& ioStream) {
  ZorComputePointOnWire::WriteOutput(ioStream);
  ZorWriteRecord(ioStream, OutputRecord{_Point});
}

// DumpOutput and ValidateOutput both need the record, but reading moves the stream on. The first
// successful read is kept, and later calls leave the stream alone.
void ZorComputePointOnWireVq8::ReadReference(ZorQelStream& ioStream) {
  if (_Reference) return;
  OutputRecord record;
  if (ZorReadRecord(ioStream, record))
    _Reference = record.Point;
  else
    ZorQelnull();
}

void ZorComputePointOnWireVq8::DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int) {
  ReadReference(ioStream);
  if (_Reference)
    ioOutput << "Reference result : (" << _Reference->X << ", " << _Reference->Y << ", " << _Reference->Z << ")\n";
  else
    ioOutput << "Unable to read reference output\n";
}

bool ZorComputePointOnWireVq8::ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int) {
  ReadReference(ioStream);
  if (!_HasRun || !_Reference) {
    ZorQelnull();
    return false;
  }
  const double distance = _Point.DistanceTo(*_Reference);
  // The comparison is strict: with a resolution of 0.001, a distance of 0.0005 passes and one of
  // exactly 0.001 does not.
  if (distance < GetFactory()->GetResolution()) {
    ioReport << "Output validation successful\n";
    return true;
  }
  ioReport << "Output point is different from reference point\n(distance : " << distance << ")\n";
  return false;
}

void ZorComputePointOnWireVq8::Dump(ZorQelOutput& ioOutput) {
  ZorComputePointOnWire::Dump(ioOutput);
  ioOutput << "Operator that computes a math point on a wire :\n- wire : " << (_Wire ? _Wire->GetPersistentTag() : 0)
           << "\n- value : " << _Value << "\n";
}

ZorComputePointOnWire* ZorCreateComputePointOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, double iValue) {
  ZorTopCheckType::IsBodyOneDimensionValid(iWire, 1, 1, 1);
  if (!iFactory) {
    ZorQelnull();
    return nullptr;
  }
  // Written as a negated range so that NaN, for which both comparisons are false, is refused too.
  // The ends 0 and 1 are accepted.
  if (!(iValue >= 0 && iValue <= 1)) RaiseInvalidInput();
  return new ZorComputePointOnWireVq8(iFactory, iTopData, iWire, iValue);
}

ZorComputePointOnWire* ZorLoadComputePointOnWire(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  InputRecord record;
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  // Goes through the ordinary creation function, so a recorded ratio outside 0 to 1 raises here as
  // well.
  ZorComputePointOnWire* const loaded =
      ZorCreateComputePointOnWire(base.Factory, &base.TopData, base.GetInputBody(1), record.Value);
  if (loaded) base.Restore(loaded);
  return loaded;
}
