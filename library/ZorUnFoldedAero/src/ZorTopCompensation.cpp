/*
 * Applies an angle compensation along a wire on a support to a body, and can be recorded and
 * replayed. The setters only store the inputs; the run turns angles and abscissae into a
 * transformation and applies that to the body. Writing and loading are mirror images: the order in
 * which input bodies are declared and the order of the record's fields must agree with what the
 * loader reads back.
 */
#include "ZorTopCompensation.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorCompensationAngleDefine.h"
#include "ZorQelTransfo2DApply.h"
#include "ZorRecordUnFolding.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr int NoType = 0, AngleType = 1;
constexpr int Direct = 1, Reverse = 2;

struct CompensationRecord {
  std::int32_t Type = NoType;
  std::vector<double> Angles, Abscissae;
  std::int32_t ApplyMode = 0;
  // Sets the layout in the stream, so the order matters. The type goes first because it decides
  // whether the two lists follow: without angles the record is just the type and the mode.
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Type);
    if (Type == AngleType) {
      ioFields.List(Angles);
      ioFields.List(Abscissae);
    }
    ioFields(ApplyMode);
  }
};

class CompensationOperator final : public ZorTopCompensation {
 public:
  CompensationOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport, ZorBody* iWire)
      : ZorTopCompensation(iFactory, iTopData), _Support(iSupport), _Wire(iWire) {}

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::CompensationOperator; }
  // Uses the same recording function as the unfolding operator.
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorRecordUnFolding(oFirst, oSecond); }
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;

  int GetCompensationType(int& oType) override { return oType = _Type; }
  // Giving angles is also what sets the type; until then the run raises an error.
  void SetAngleCompensation(ZorRawColldouble iAngles, ZorRawColldouble iAbscissae) override {
    _Type = AngleType;
    _Angles = iAngles;
    _Abscissae = iAbscissae;
  }
  void GetAngleCompensation(ZorRawColldouble& oAngles, ZorRawColldouble& oAbscissae) override {
    oAngles = _Angles;
    oAbscissae = _Abscissae;
  }
  void SetBodyToCompensate(ZorBody* iBody) override { _Body = iBody; }
  void GetBodyToCompensate(ZorBody*& oBody) override { oBody = _Body; }
  void SetApplyMode(int iMode) override { _ApplyMode = iMode; }
  int GetApplyMode(int& oMode) override { return oMode = _ApplyMode; }
  void SetBTL(ZorBody* iWire) override { _Wire = iWire; }
  void GetBTL(ZorBody*& oWire) override { oWire = _Wire; }
  void SetSupport(ZorBody* iSupport) override { _Support = iSupport; }
  void GetSupport(ZorBody*& oSupport) override { oSupport = _Support; }

 private:
  ZorHandle<ZorBody> _Support, _Wire, _Body;
  // The mode starts at 0, which is neither Direct nor Reverse, and the dump then prints nothing
  // for it.
  int _Type = NoType, _ApplyMode = 0;
  ZorRawColldouble _Angles, _Abscissae;
};

}  // namespace

int CompensationOperator::RunOperator() {
  // Cleared first, so a run that raises doesn't leave the result of an earlier one behind.
  SetResult(nullptr);
  if (_Type != AngleType || !_Support || !_Wire) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6900);
  const std::unique_ptr<ZorCompensationAngleDefine> definition(
      ZorCreateCompensationAngleDefine(GetFactory(), GetTopData(), _Support, _Wire, _Angles, _Abscissae));
  definition->Run();
  // The transformation is owned here and declared before the application, which gets a bare
  // pointer to it. Locals go in reverse order, so the application is destroyed first.
  const std::unique_ptr<ZorCompensationAngle> angle(definition->GetTransformation());
  if (!angle) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6900);
  const std::unique_ptr<ZorQelTransfo2DApply> application(ZorCreateQelTransfo2DApply(GetFactory(), GetTopData(), angle.get()));
  application->SetBody(_Body);
  application->SetApplyMode(_ApplyMode);
  application->Run();
  ZorBody* const result = application->GetResult();
  if (!result) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6900);
  ZorBodyPutName(result, "CompensateBody");
  SetResult(result);
  return 0;
}

void CompensationOperator::RequireDefinitionOfInputAndOutputObjects() {
  // The wire is declared before the support, and the loader fetches them as input bodies 1 and 2.
  // Swapping these lines would swap the two on replay.
  AddInputBody(ZorNameInput(_Body, "pBodyToCompensate"), ZorModifiedInput);
  AddInputBody(ZorNameInput(_Wire, "pBodyBTL"), ZorPlainInput);
  AddInputBody(ZorNameInput(_Support, "pBodySupport"), ZorPlainInput);
  ZorTopCompensation::RequireDefinitionOfInputAndOutputObjects();
}

void CompensationOperator::WriteInput(ZorQelStream& ioStream) {
  ZorTopCompensation::WriteInput(ioStream);
  // Follows the base class's part, as the loader reads the base before the record. The values are
  // listed in the order of the record's members.
  ZorWriteRecord(ioStream,
                 CompensationRecord{_Type, {_Angles.begin(), _Angles.end()}, {_Abscissae.begin(), _Abscissae.end()}, _ApplyMode});
}

void CompensationOperator::Dump(ZorQelOutput& ioOutput) {
  ZorTopCompensation::Dump(ioOutput);
  const auto tagOf = [](const ZorBody* body) { return body ? body->GetPersistentTag() : 0; };
  ioOutput << "\n\n\nTopCompensation Operation Options: \n----------------------------------------   \n _BodyToTransform "
           << tagOf(_Body) << "\n _BodySupportSkin " << tagOf(_Support) << "\n _BodyBTLWire " << tagOf(_Wire)
           << "\n\n\n ApplyMode Direct/Reverse : "
           << (_ApplyMode == Direct    ? " Direct"
               : _ApplyMode == Reverse ? " Reverse"
                                       : "")
           << "\n\n\n Compensation Type\t:" << (_Type == AngleType ? " ZorMT2D_AngleType" : " ZorMT2D_NoType") << "\n\n\n";
  if (_Type != AngleType) return;
  ioOutput << "_lAbscisse      _lAngle\n";
  // These arrays count from 1. The table ends with the shorter list: three angles and two
  // abscissae give two rows.
  for (int i = 1; i <= std::min(_Angles.Size(), _Abscissae.Size()); i++)
    ioOutput << i << " - " << _Abscissae[i] << "      " << _Angles[i] << "\n";
}

ZorTopCompensation* ZorCreateTopCompensation(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport, ZorBody* iWire) {
  return new CompensationOperator(iFactory, iTopData, iSupport, iWire);
}

ZorTopCompensation* ZorLoadCompensationOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  CompensationRecord record;
  auto* const body = dynamic_cast<ZorBody*>(base.First.GetOrNull(1));
  // The record isn't read without a factory. If the record, the body, the wire or the support is
  // missing, no operator is built and the caller gets null.
  if (!base.Factory || !ZorReadRecord(ioStream, record) || !body || !base.GetInputBody(1) || !base.GetInputBody(2)) {
    ZorQelnull();
    return nullptr;
  }
  // Support comes first in this call though it is input 2; the wire is input 1.
  ZorTopCompensation* const loaded =
      ZorCreateTopCompensation(base.Factory, &base.TopData, base.GetInputBody(2), base.GetInputBody(1));
  // Setting the lists would turn the type into the angle type, so a record without one skips this
  // and keeps its type.
  if (record.Type == AngleType) {
    ZorRawColldouble angles, abscissae;
    for (const double angle : record.Angles) angles.Append(angle);
    for (const double abscissa : record.Abscissae) abscissae.Append(abscissa);
    loaded->SetAngleCompensation(angles, abscissae);
  }
  loaded->SetBodyToCompensate(body);
  loaded->SetApplyMode(record.ApplyMode);
  base.Restore(loaded);
  return loaded;
}
