/*
 * Transforms a body between its folded and flat states, and records, reloads, dumps and validates
 * that operation. The setters fill a data object, the engine or plain members; the run checks the
 * spines, hands the settings to the engine and lets it map the body with a journal of its own.
 * That journal reaches the operator's journal only after success. Declaring inputs, writing the
 * record and loading depend on each other: bodies are found again by their order, and flags in the
 * record tell which optional ones are there.
 */
#include "ZorTopUnFoldedAeroOperator.h"

#include <algorithm>

#include "Registration/ZorBrindleLoad.h"
#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorPairedReportLaw.h"
#include "ZorRecordUnFolding.h"
#include "ZorUnFoldedAeroOperator.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"
#include "curves/ZorWireAnalysis.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

namespace {

// Half a degree in radians, about 0.0087: the angle handed to the smoothness test of the spines.
constexpr double SmoothSpineAngle = M_PI / 360;
constexpr int WarningsWanted = 701;

// What is stored besides the input bodies. A field that an older record lacks keeps the default
// given here, so these defaults decide how old records replay.
struct UnfoldingRecord {
  static constexpr short Version = 6;
  bool HasVectors = false;
  ZorMathVector FoldToUnfold, UnFoldToFold;
  std::int32_t CompensationType = 0;
  std::vector<double> Angles, Abscissae;
  bool ActivateTopoMap = false, ActivateC1Check = false, HasSpines = false, HasShellStart = false, HasShellTarget = false;
  short WhichSens = 0;
  bool ActivateMapping = false;
  double DistanceToProject = -1;
  bool HasInitPoints = false, HasReportLaw = false;
  // Stays 0 for a law that isn't a paired one; the loader then uses the Global type.
  std::int32_t LawType = 0;  // 0: not known here
  struct Pair {
    double Folded = 0, Flat = 0;
    void Fields(ZorRecordFields& ioFields) { ioFields(Folded, Flat); }
  };
  std::vector<Pair> Law;

  void Fields(ZorRecordFields& ioFields) {
    // One function describes the layouts of versions 1 to 6. Newer fields also stand between older
    // ones, so each must keep its place and its condition: a version 2 record has the C1 flag
    // before the sense, but no flags for spines or shells. A new field needs a higher Version and
    // a condition of its own.
    const int version = ioFields.GetVersion();
    ioFields(HasVectors);
    if (HasVectors) ioFields(FoldToUnfold, UnFoldToFold);
    ioFields(CompensationType);
    ioFields.List(Angles);
    ioFields.List(Abscissae);
    ioFields(ActivateTopoMap);
    if (version >= 2) ioFields(ActivateC1Check);
    if (version >= 3) ioFields(HasSpines, HasShellStart, HasShellTarget);
    ioFields(WhichSens, ActivateMapping, DistanceToProject);
    if (version >= 4) ioFields(HasInitPoints);
    if (version >= 5) ioFields(HasReportLaw);
    // A version 5 record can say that there was a law, but not which; its list of pairs stays
    // empty.
    if (version >= 6) {
      ioFields(LawType);
      ioFields.List(Law);
    }
  }
};

class UnFolding final : public ZorTopUnFoldedAeroOperator {
 public:
  UnFolding(ZorGeoFactory* iFactory, ZorTopData* iTopData)
      : ZorTopUnFoldedAeroOperator(iFactory, iTopData),
        _Data(std::make_unique<ZorUnFoldedAeroDataTransfo>(iTopData)),
        _Engine(iFactory, iTopData) {}

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::UnFoldedAeroOperator; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorRecordUnFolding(oFirst, oSecond); }
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;
  bool ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) override;

  void SetSurfSupports(ZorBody* iFD, ZorBody* iFP) override {
    _Data->SetSur_FD(iFD);
    _Data->SetSur_FP(iFP);
  }
  void SetRefCurves(ZorBody* iFD, ZorBody* iFP) override {
    _Data->SetBTL_FD(iFD);
    _Data->SetBTL_FP(iFP);
  }
  void SetSpnCurves(ZorBody* iFD, ZorBody* iFP) override {
    _Data->SetSpn_FD(iFD);
    _Data->SetSpn_FP(iFP);
  }
  long SetUnusedAeras(ZorListPtr<ZorIQelObject>& iAreas) override { return _Data->SetUnusedAeras(iAreas); }
  long GetUnusedAeras(ZorListPtr<ZorIQelObject>*& oAreas) override { return _Data->GetUnusedAeras(oAreas); }
  void SetMAPVectors(const ZorMathDirection& iFoldToUnfold, const ZorMathDirection& iUnFoldToFold) override {
    // The slots look crossed: the direction from folded to flat is kept under FP, the other under
    // FD. GetMAPVectors, WriteInput and Dump read them the same way, so they must change together.
    _Data->SetMAPVector_FP(iFoldToUnfold);
    _Data->SetMAPVector_FD(iUnFoldToFold);
  }
  void SetActivateMapping(unsigned char iMode) override { _ActivateMapping = iMode != 0; }
  void SetBodyToTransform(ZorBody* iBody) override { _Body = iBody; }
  void SetShellStart(ZorBody* iShell) override {
    // Null is ignored and doesn't clear a shell set before. The loader relies on this when it
    // passes null for an absent shell.
    if (iShell) _ShellStart = iShell;
  }
  void SetShellTarget(ZorBody* iShell) override {
    if (iShell) _ShellTarget = iShell;
  }
  void SetWhichSens(int iSens) override { _WhichSens = iSens; }
  void SetDistanceToProject(double iDistance) override { _DistanceToProject = iDistance; }
  void SetInitPoint(ZorBody* iOnWire, ZorBody* iOnSpine) override {
    _InitPoints[0] = iOnWire;
    _InitPoints[1] = iOnSpine;
    _HasInitPoints = true;
  }
  void GetRelimitedWire(ZorBody*& oWire) override { _Engine.GetRelimitedWire(oWire); }
  void SetReportLaw(ZorUnFoldedAeroReportLaw* iLaw) override {
    // The law is not owned: it must outlive the run as well as later calls to WriteInput, which
    // looks into it. Null leaves the earlier law in place.
    if (iLaw) _GivenLaw = iLaw;
  }
  // Unlike SetReportLaw this takes ownership, for a law built by the loader that nobody else would
  // delete.
  void TakeReportLaw(ZorUnFoldedAeroReportLaw* iLaw) {
    _LoadedLaw.reset(iLaw);
    _GivenLaw = iLaw;
  }
  void GetRefCurves(ZorBody*& oFD, ZorBody*& oFP) override {
    oFD = _Data->GetBTL_FD();
    oFP = _Data->GetBTL_FP();
  }
  void GetSpnCurves(ZorBody*& oFD, ZorBody*& oFP) override {
    oFD = _Data->GetSpn_FD();
    oFP = _Data->GetSpn_FP();
  }
  void GetSurfSupports(ZorBody*& oFD, ZorBody*& oFP) override {
    oFD = _Data->GetSur_FD();
    oFP = _Data->GetSur_FP();
  }
  void GetMAPVectors(ZorMathDirection*& oFoldToUnfold, ZorMathDirection*& oUnFoldToFold) override {
    oFoldToUnfold = _Data->GetMAPVector_FP();
    oUnFoldToFold = _Data->GetMAPVector_FD();
  }
  void GetBodyToTransform(ZorBody*& oBody) override { oBody = _Body; }
  void GetShellStart(ZorBody*& oShell) override { oShell = _ShellStart; }
  void GetShellTarget(ZorBody*& oShell) override { oShell = _ShellTarget; }
  void GetWhichSens(int& oSens) override { oSens = _WhichSens; }
  void SetCompensation(int iType, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissae) override {
    _Data->SetCompensation(iType, iAngles, iAbscissae);
  }
  void SetDataTransfo(ZorUnFoldedAeroDataTransfo*& iData) override {
    // Takes ownership and deletes the former data, together with the curves, supports, vectors and
    // compensation set on it, so it has to come before those setters. The comparison guards
    // against handing back the pointer from GetDataTransfo, which would otherwise be deleted while
    // still in use.
    if (iData && iData != _Data.get()) _Data.reset(iData);
  }
  // The data stays owned by the operator; the pointer is good until SetDataTransfo replaces it.
  void GetDataTransfo(ZorUnFoldedAeroDataTransfo*& oData) override { oData = _Data.get(); }
  void SetActivateTopoMap(unsigned char iMode) override { _ActivateTopoMap = iMode != 0; }
  void SetActivateC1Check(unsigned char iMode) override { _ActivateC1Check = iMode != 0; }
  void SetCompensationParams(ZorBody* iBody, const ZorRawColldouble& iFirst, const ZorRawColldouble& iSecond) override {
    _Engine.SetCompensationParams(iBody, iFirst, iSecond);
  }
  void GetCompensation(int& oType, ZorRawColldouble& oAngles, ZorRawColldouble& oAbscissae) override {
    _Data->GetCompensation(oType, oAngles, oAbscissae);
  }

 private:
  void CheckSpines() const;

  std::unique_ptr<ZorUnFoldedAeroDataTransfo> _Data;
  ZorUnFoldedAeroOperator _Engine;
  ZorUnFoldedAeroStatistics _Statistics;  // of the last run
  ZorHandle<ZorBody> _Body, _ShellStart, _ShellTarget, _InitPoints[2];
  ZorUnFoldedAeroReportLaw* _GivenLaw = nullptr;
  std::unique_ptr<ZorUnFoldedAeroReportLaw> _LoadedLaw;  // given by a record
  int _WhichSens = 0;
  double _DistanceToProject = -1;
  // The C1 check is on for a new operator, though the record's default is off.
  bool _ActivateTopoMap = false, _ActivateMapping = false, _ActivateC1Check = true, _HasInitPoints = false;
};

}  // namespace

// Raises on the first spine that doesn't fit; returning means both may be used.
void UnFolding::CheckSpines() const {
  const ZorBody* const spines[] = {_Data->GetSpn_FD(), _Data->GetSpn_FP()};
  for (const ZorBody* spine : spines) {
    if (!spine) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6904);
    // Tested before the dimension, so a body with two domains gives 6902 whatever its dimension
    // is.
    if (spine->GetNumberOfDomains() != 1) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6902);
    if (spine->GetDimension() != 1) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6904);
  }
  // A second loop, so that a missing or unfit second spine is reported before a kink in the first
  // one. It may also count on both having exactly one domain.
  for (const ZorBody* spine : spines)
    if (_ActivateC1Check && !ZorWireAnalysis(spine->GetDomain(1)).IsG1(SmoothSpineAngle))
      ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6907);
}

// Raises on failure and returns 0 otherwise. The result is set near the end, so after an error
// there is none.
int UnFolding::RunOperator() {
  SetResult(nullptr);
  // These figures are shared by the whole library and collected while the body is mapped. Without
  // the reset they would mix with those of earlier runs.
  ZorGetUnFoldedAeroStatistics() = {};
  CheckSpines();
  const int level = GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "ZorTopUnFoldedAeroOperatorQel::RunOperator");
  // Forcing the slow way wins over forcing the quick one: with both switches set this is false.
  // With neither, the level of the software configuration decides, so models of an older level
  // keep their way of computing.
  const bool isQuick = !ZorSwitch.ForceUnQuickComputation &&
                       (ZorSwitch.ForceQuickComputation || level >= ZorQelVersionLevel_UnFoldedAero_QuickComputation);
  _Engine.SetQIntersection(isQuick);
  _Engine.SetComputeExplicitSolution(isQuick);
  _Data->SetReportLaw(_GivenLaw);
  // Takes the opposite flag from the two engine settings above.
  _Data->InitTransfo(!isQuick);
  _Engine.ActivateMapping(_ActivateMapping);
  _Engine.SetProjectDistance(_DistanceToProject);
  _Engine.SetInitPoint(_InitPoints[0], _InitPoints[1]);
  _Engine.SetSensOfMap(static_cast<ZorUnFoldedAeroOperator::SensReport>(_WhichSens));
  // Needs both the level and the switch left off; the switch alone can turn it off, but can't turn
  // it on for an older level.
  _Engine.SetSlideBySine(!ZorSwitch.ZorTopCompensationUnActivate && level >= ZorQelVersionLevel_UnFoldedAero_Compensation);

  // The engine writes into a journal of its own, so a run that raises on the way leaves no
  // half-written entries in the operator's journal.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  ZorTopData data(GetTopData()->GetSoftwareConfiguration(), journal);
  ZorBody* result = nullptr;
  _Engine.SetBuildParams(GetFactory(), &data);
  _Engine.MAPBody(_Body, result, *_Data, _ShellStart, _ShellTarget);
  if (!result) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6900);
  // Copied because the next run of an operator clears the shared figures, while validation may
  // come later.
  _Statistics = ZorGetUnFoldedAeroStatistics();
  journal->Tass();
  // The operator may have been given no journal; the mapping is then kept nowhere else.
  if (GetJournal()) journal->Duplicate(GetJournal(), 0);
  ZorBodyPutName(result, "oResultBody");
  SetResult(result);
  // A twisted body is still a result: it is set above, and the warning is added just for callers
  // who asked for it.
  if (GetWarningMode() == WarningsWanted && _Engine.IsTwisted())
    AppendWarning(
        ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis("TopOpInUnFoldedAero_ERR_6912", "ZorTopologicalOperators")));
  return 0;
}

void UnFolding::RequireDefinitionOfInputAndOutputObjects() {
  // The order here is the order in which the loader fetches the bodies: reference curves as 1 and
  // 2, supports as 3 and 4, then shells, spines and initial points from 5 on. A new input belongs
  // at the end, with a flag in the record.
  AddInputBody(ZorNameInput(_Body, "iBodyToTransform"), ZorModifiedInput);
  const auto add = [&](ZorBody* body, const char* name) { AddInputBody(ZorNameInput(body, name), ZorPlainInput); };
  add(_Data->GetBTL_FD(), "iBodyFDRefCurve");
  add(_Data->GetBTL_FP(), "iBodyFPRefCurve");
  add(_Data->GetSur_FD(), "iBodyFDSurfSupport");
  add(_Data->GetSur_FP(), "iBodyFPSurfSupport");
  add(_ShellStart, "ShellStart");
  add(_ShellTarget, "ShellTarget");
  if (_Data->IsSpnMode()) {
    add(_Data->GetSpn_FD(), "iBodyFDSpnCurve");
    add(_Data->GetSpn_FP(), "iBodyFPSpnCurve");
  }
  if (_HasInitPoints) {
    add(_InitPoints[0], "iInitPoint1");
    add(_InitPoints[1], "iInitPoint2");
  }
  ZorTopUnFoldedAeroOperator::RequireDefinitionOfInputAndOutputObjects();
}

void UnFolding::WriteInput(ZorQelStream& ioStream) {
  ZorTopUnFoldedAeroOperator::WriteInput(ioStream);
  UnfoldingRecord record;
  // Recorded as a pair or not at all: with just one of the two set, the record says there are
  // none.
  record.HasVectors = _Data->GetMAPVector_FP() && _Data->GetMAPVector_FD();
  if (record.HasVectors) {
    record.FoldToUnfold = *_Data->GetMAPVector_FP();
    record.UnFoldToFold = *_Data->GetMAPVector_FD();
  }
  int compensation = 0;
  ZorRawColldouble angles, abscissae;
  _Data->GetCompensation(compensation, angles, abscissae);
  record.CompensationType = compensation;
  record.Angles.assign(angles.begin(), angles.end());
  record.Abscissae.assign(abscissae.begin(), abscissae.end());
  record.ActivateTopoMap = _ActivateTopoMap;
  record.ActivateC1Check = _ActivateC1Check;
  record.HasSpines = _Data->IsSpnMode();
  record.HasShellStart = _ShellStart != nullptr;
  record.HasShellTarget = _ShellTarget != nullptr;
  record.WhichSens = static_cast<short>(_WhichSens);
  record.ActivateMapping = _ActivateMapping;
  record.DistanceToProject = _DistanceToProject;
  record.HasInitPoints = _InitPoints[0] != nullptr;
  // Tells merely that there is a law. The pairs follow for a paired law; another kind is stored
  // without them and comes back as the loader's default law.
  record.HasReportLaw = _GivenLaw != nullptr;
  if (const auto* const law = dynamic_cast<const ZorPairedReportLaw*>(_GivenLaw)) {
    record.LawType = law->GetLawType();
    // X is the folded and Y the flat value; the loader builds its pairs in the same order.
    for (const ZorMathPoint2D& pair : law->GetPairs()) record.Law.push_back({pair.X, pair.Y});
  }
  ZorWriteRecord(ioStream, record);
}

void UnFolding::Dump(ZorQelOutput& ioOutput) {
  ZorTopUnFoldedAeroOperator::Dump(ioOutput);
  int compensation = 0;
  ZorRawColldouble angles, abscissae;
  _Data->GetCompensation(compensation, angles, abscissae);
  const auto tagOf = [](const ZorBody* body) { return body ? body->GetPersistentTag() : 0; };
  const auto textOf = [](bool value) { return value ? "TRUE" : "FALSE"; };
  ioOutput << "\n\n\nUnFoldedAero Operation Options: \n----------------------------------------   \n iBodyToTransform "
           << tagOf(_Body) << " iBodyShell_FP " << tagOf(_ShellTarget) << " iBodyShell_FD " << tagOf(_ShellStart)
           << "\n Compensation\t\t:" << compensation << "\n ActivateTopoMap\t\t:" << textOf(_ActivateTopoMap)
           << "\n ActivateC1Check\t\t:" << textOf(_ActivateC1Check) << "\n SpineMode\t\t:" << textOf(_Data->IsSpnMode())
           << "\n ActivateMapping\t\t:" << textOf(_ActivateMapping) << "\n DistanceToProject\t\t:" << _DistanceToProject
           << "\n Cheminement\t\t:" << textOf(_HasInitPoints) << "\n ReportLaw\t\t:" << textOf(_GivenLaw != nullptr) << "\n";
  constexpr const char* senses[] = {"Undefined", "FoldedToFlatten", "FlattenToFolded"};
  // The limits keep the index inside the three names; for another value the line is left out.
  if (_WhichSens >= 0 && _WhichSens <= 2) ioOutput << " WhichSens\t\t:" << senses[_WhichSens] << "\n";
  const ZorMathDirection *const flat = _Data->GetMAPVector_FP(), *const folded = _Data->GetMAPVector_FD();
  const auto write = [&](const char* name, const ZorMathDirection& vector) {
    ioOutput << name << "\n\t\t\t\t\tX = " << vector.X << "\n\t\t\t\t\tY = " << vector.Y << "\n\t\t\t\t\tZ = " << vector.Z
             << "\n";
  };
  if (flat && folded) {
    write("\n pFoldToUnFoldDir\t\t:", *flat);
    write(" pUnFoldToFoldDir\t\t:", *folded);
    ioOutput << "\nIsMAPVectorStable (Need Run Operator) : " << textOf(_Data->GetMAPVectorStable()) << "\n";
  } else {
    ioOutput << " No MAP Vector\n";
  }
  ioOutput << "\n";
}

// How the wire was made and how far its edges lie from those recorded, before the figures are compared.
bool UnFolding::ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) {
  // With nothing recorded there is nothing to measure against, and the base class decides alone.
  if (!iRecorded) return ZorTopUnFoldedAeroOperator::ValidateTopOutput(iRecorded, ioReport);
  constexpr const char* frame = "<<************************************>>\n";
  const ZorBody* const recorded = iRecorded->GetOutputBody();
  if (recorded && GetResult()) {
    const ZorListPtr<ZorEdge> edges = GetResult()->GetCells<ZorEdge>();
    // Stays -1 when the numbers of edges differ or there are no edges, so a negative gap in the
    // report means "not compared", not "no gap".
    double gap = -1;
    // The gap is taken from six places on each edge of the result to the nearest place on the
    // recorded body. It isn't measured the other way round, so a recorded part that the result
    // lacks doesn't show up here.
    if (edges.Size() == recorded->GetCells<ZorEdge>().Size())
      for (const ZorEdge* edge : edges)
        for (const double ratio : {0.0, 0.2, 0.4, 0.6, 0.8, 1.0}) {
          ZorCrvParam param;
          param.SetParam(ratio, edge->GetLimits());
          gap = std::max(gap, ZorFindNearestOnBody(recorded, edge->GetEdgeCurve()->Eval(param).Point).Distance);
        }
    ioReport << frame << "** Body Mapping Global : \n** Max Gap entre la Ref : " << gap
             << " mm\n** Osculateur : \n** Approx Cercle Osculateur en echec : " << (_Statistics.HasArcFailed ? "KO." : "OK.")
             << "\n** Quintic : \n** Nombre de Points Initial : " << _Statistics.NbInitialPoints
             << ".\n** Nombre de Points avec Quintic : " << _Statistics.NbQuinticPoints << ".\n";
    // Avoids a division by zero. The figure is the growth in points: 150 after 100 gives 150 * 100
    // / 100 - 100 = 50%.
    if (_Statistics.NbInitialPoints != 0)
      ioReport << "** Pourcentage ajout : " << _Statistics.NbQuinticPoints * 100 / _Statistics.NbInitialPoints - 100 << "%.\n";
    ioReport << "** MaxGapPolyline : " << _Statistics.MaxGapPolyline << "\n";
  }
  if (_Engine.IsTwisted()) ioReport << "*** Resultat Twiste !!! ***\n";
  if (ZorTopOpInError* const warning = GetWarning()) {
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    for (const ZorQelDiagnosis* diagnosis : diagnoses) ioReport << "*** Erreur : ***" << diagnosis->GetMsgId() << "\n";
    warning->Flush();
  }
  ioReport << frame << "\n\n\n";
  // The lines above just add to the report; whether the output is accepted is left to the base
  // class.
  return ZorTopUnFoldedAeroOperator::ValidateTopOutput(iRecorded, ioReport);
}

ZorTopUnFoldedAeroOperator* ZorCreateTopUnFoldedAeroOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) {
  return new UnFolding(iFactory, iTopData);
}

// Rebuilds an operator from the stream: base first, then record, then the bodies in the order they
// were declared. Gives null when the record can't be read or when the body or a reference curve is
// missing.
ZorTopUnFoldedAeroOperator* ZorLoadUnFoldedAeroOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  UnfoldingRecord record;
  // Version 0 stands for failure, also when there is no factory and the record isn't read at all.
  const int version = base.Factory ? ZorReadRecord(ioStream, record) : 0;
  auto* const body = dynamic_cast<ZorBody*>(base.First.GetOrNull(1));
  if (!version || !body || !base.GetInputBody(1) || !base.GetInputBody(2)) {
    ZorQelnull();
    return nullptr;
  }
  // Inputs 1 to 4 have fixed numbers. From 5 on the number goes up just for bodies that are there:
  // spines are 7 and 8 after two shells, but 5 and 6 without shells. The calls to take must
  // therefore keep this order.
  int next = 5;
  const auto take = [&](bool isThere) { return isThere ? base.GetInputBody(next++) : nullptr; };
  auto* const loaded = new UnFolding(base.Factory, &base.TopData);
  loaded->SetBodyToTransform(body);
  loaded->SetRefCurves(base.GetInputBody(1), base.GetInputBody(2));
  loaded->SetSurfSupports(base.GetInputBody(3), base.GetInputBody(4));
  // Records before version 3 have no flags for the shells, so both are fetched as 5 and 6.
  loaded->SetShellStart(take(record.HasShellStart || version < 3));
  loaded->SetShellTarget(take(record.HasShellTarget || version < 3));
  if (record.HasSpines) {
    // Fetched in a statement of its own because C++ doesn't fix the order in which arguments are
    // evaluated; two calls inside one argument list could swap the curves. The same goes for the
    // initial points below.
    ZorBody* const folded = take(true);
    loaded->SetSpnCurves(folded, take(true));
  }
  if (record.HasInitPoints) {
    ZorBody* const onWire = take(true);
    loaded->SetInitPoint(onWire, take(true));
  }
  if (record.HasReportLaw) {
    ZorPairedReportLaw::Pairs pairs;
    for (const UnfoldingRecord::Pair& pair : record.Law) pairs.push_back({pair.Folded, pair.Flat});
    // With fewer than two pairs, as from version 5 or from a law that wasn't a paired one, the law
    // runs from (0, 0) to (1, 1).
    if (pairs.size() < 2) pairs = {{0, 0}, {1, 1}};
    ZorBody *folded, *flat;
    // Reads back the spines set above, so the law has to be built after them.
    loaded->GetSpnCurves(folded, flat);
    loaded->TakeReportLaw(
        new ZorPairedReportLaw(record.LawType ? record.LawType : ZorPairedReportLaw::Global, folded, flat, pairs));
  }
  if (record.HasVectors) loaded->SetMAPVectors(record.FoldToUnfold, record.UnFoldToFold);
  ZorRawColldouble angles, abscissae;
  for (const double angle : record.Angles) angles.Append(angle);
  for (const double abscissa : record.Abscissae) abscissae.Append(abscissa);
  loaded->SetCompensation(record.CompensationType, angles, abscissae);
  loaded->SetActivateTopoMap(record.ActivateTopoMap);
  // Set in every case, so a version 1 record, which lacks the flag, replays with the check off
  // although a new operator has it on.
  loaded->SetActivateC1Check(record.ActivateC1Check);
  loaded->SetWhichSens(record.WhichSens);
  loaded->SetActivateMapping(record.ActivateMapping);
  loaded->SetDistanceToProject(record.DistanceToProject);
  base.Restore(loaded);
  return loaded;
}
