/*
 * Copies a shell body so that the surfaces of chosen faces become fitted splines, and refits the
 * curves that lie on them. GetFittings makes one spline for each distinct surface and keeps them;
 * changing an option that bears on the fit drops them again. RunOperator enters the new surfaces
 * and curves in a clone manager as ready images and has the body cloned last, so that the clone is
 * built from them. Report and GetResult pass the history on to journals. The options travel
 * through streams in a versioned record, which the load function turns back into an operator.
 */
#include "ZorTopSurToNurbsSurOperator.h"

#include <unordered_set>

#include "Conversion/ZorCurveRanges.h"
#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "curves/ZorSurFittingToNurbsSur.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorTopTools.h"

namespace {

// The options as a stream holds them. A value of -1 means that the option was never set.
struct ConversionRecord {
  static constexpr short Version = 2;
  double Tolerance = 0;
  int MaxDegreeU = -1, MaxDegreeV = -1, MaxArcsU = -1, MaxArcsV = -1;
  int Rational = -1, SideContinuity = 0, StoresCheckInfo = 0;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Tolerance, MaxDegreeU, MaxDegreeV, MaxArcsU, MaxArcsV, Rational);
    // A record of version 1 has no side continuity, so it stays 0 and the check flag follows
    // straight after Rational. Another new field needs a higher Version and a test like this one,
    // or older records would be read out of step.
    if (ioFields.GetVersion() >= 2) ioFields(SideContinuity);
    ioFields(StoresCheckInfo);
  }
};

class ZorTopSurToNurbsSurOperatorVq4 final : public ZorTopSurToNurbsSurOperator {
 public:
  ZorTopSurToNurbsSurOperatorVq4(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, const ZorListPtrZorFace& iFaces,
                                 bool iIsSingle)
      : ZorTopSurToNurbsSurOperator(iFactory, iTopData),
        _Body(iBody),
        _Faces(iFaces),
        _IsSingle(iIsSingle),
        _Tolerance(iFactory->GetResolution()) {}
  ~ZorTopSurToNurbsSurOperatorVq4() override { ForgetFittings(); }

  int SetTolerance(double iTolerance) override { return Set(_Tolerance, iTolerance, iTolerance > 0); }
  int SetMaxDegreeU(int iDegree) override { return Set(_U.MaxDegree, iDegree, iDegree >= 0); }
  int SetMaxDegreeV(int iDegree) override { return Set(_V.MaxDegree, iDegree, iDegree >= 0); }
  // At least one arc is needed, whereas a maximum degree of 0 is accepted.
  int SetMaxArcsU(int iArcs) override { return Set(_U.MaxArcs, iArcs, iArcs >= 1); }
  int SetMaxArcsV(int iArcs) override { return Set(_V.MaxArcs, iArcs, iArcs >= 1); }
  int SetRational(int iIsAllowed) override { return Set(_Rational, iIsAllowed != 0 ? 1 : 0, true); }
  int SetSideContinuity(int iContinuity) override {
    return Set(_SideContinuity, iContinuity, iContinuity >= 0 && iContinuity <= 2);
  }
  // This doesn't drop fittings that are already made, so it has to come before them to have its
  // effect on the count.
  int StoreCheckInfo() override {
    _StoresCheckInfo = true;
    return 0;
  }
  void SetFittingOption() override {}  // the fitting keeps parameters anyway
  int IsAlreadyConverted(int& oIsConverted) override;
  int GetFittingStatus(int& oStatus) override;
  ZorGeometry* GetDescendant(ZorGeometry* iObject) override;
  bool HasConsistentResult(int& oCount, ZorError**& oErrors) override;

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopSurToNurbsSurOperator; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int RunOperator() override;
  using ZorTopOperator::GetResult;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;

 private:
  struct Bounds {
    int MaxDegree = -1, MaxArcs = -1;
  };
  // Result may be Source itself. The surface then counts as already converted, and it still
  // belongs to the body.
  struct Fitted {
    ZorSurface* Source;
    ZorHandle<ZorNurbsSurface> Result;  // null when it can't be fitted
  };

  // What was fitted for other options is of no use any more.
  template <class T>
  int Set(T& oOption, T iValue, bool iIsGood) {
    // A refused value changes nothing: SetMaxArcsU(0) returns 1 and leaves both the option and the
    // fittings as they were.
    if (!iIsGood) return 1;
    oOption = iValue;
    ForgetFittings();
    return 0;
  }
  void ForgetFittings();
  const std::vector<Fitted>& GetFittings();
  ZorSurLimits FindUsedPart(const ZorSurface* iSurface) const;
  struct Exchange {
    std::unordered_set<const ZorSurface*> Converted;
    std::vector<ZorTemporary<ZorCurve>> Made;  // goes with a run that fails
  };
  ZorCurve* CopyCurve(ZorCurve* iCurve, const ZorCrvLimits& iUsed, Exchange& ioExchange);
  ZorEdgeCurve* CopyEdgeCurve(ZorEdgeCurve* iEdgeCurve, Exchange& ioExchange);
  void Report(ZorBody* iResult);

  ZorHandle<ZorBody> _Body;
  ZorListPtrZorFace _Faces;
  bool _IsSingle;  // given alone, not in a list
  // Starts as the resolution of the factory. Edge curves of the copy get twice this on top of
  // their own tolerance: 0.002 becomes 0.004 when this is 0.001.
  double _Tolerance;
  Bounds _U, _V;
  int _Rational = -1, _SideContinuity = 0;  // as records have them
  bool _StoresCheckInfo = false, _HasRun = false;
  // The status stays -1 until a first surface has been fitted.
  int _CheckInfo = 0, _Status = -1;
  std::vector<Fitted> _Fittings;  // one for each surface, in the order of the faces
  std::unique_ptr<ZorCloneManager> _Copies;
  ZorHandle<ZorQelJournalList> _Journal;  // of the last run
};

// Removes just the splines that nothing uses. One that is its own source belongs to the input
// body, and one in use may belong to a result that was handed out. Clearing _HasRun makes the next
// RunOperator start afresh.
void ZorTopSurToNurbsSurOperatorVq4::ForgetFittings() {
  for (const Fitted& fitted : _Fittings)
    if (fitted.Result && fitted.Result != fitted.Source && !fitted.Result->IsUsed()) GetFactory()->Remove(fitted.Result, 1);
  _Fittings.clear();
  _HasRun = false;
}

// All faces of the body on the surface have their copies on the spline, whether they are chosen or not.
ZorSurLimits ZorTopSurToNurbsSurOperatorVq4::FindUsedPart(const ZorSurface* iSurface) const {
  ZorSurLimits part;
  for (const ZorFace* face : _Body->GetTable().Faces()) {
    if (face->GetSurface() != iSurface) continue;
    ZorSurLimits limits;
    ZorTopTools::Get2DExactBoundingBox(face, limits);
    // The union is one range in each direction: faces over U from 0 to 2 and from 5 to 6 give 0 to
    // 6, with the gap included.
    part.SetToUnion(limits);
  }
  return part;
}

// Fits at the first call and gives the kept list after that, so questions asked before a run don't
// cost a second fitting.
const std::vector<ZorTopSurToNurbsSurOperatorVq4::Fitted>& ZorTopSurToNurbsSurOperatorVq4::GetFittings() {
  if (!_Fittings.empty()) return _Fittings;
  _CheckInfo = 0;
  for (const ZorFace* face : _Faces) {
    ZorSurface* const surface = face->GetSurface();
    // Faces that share a surface share its spline: three faces on surfaces A, A and B leave two
    // entries, A and then B.
    if (std::ranges::any_of(_Fittings, [&](const Fitted& fitted) { return fitted.Source == surface; })) continue;
    // A rational option that was never set is -1 and so counts as allowed here; only an explicit 0
    // forbids it.
    const std::unique_ptr<ZorSurFittingToNurbsSur> fitting(ZorCreateSurFittingToNurbsSur(
        GetFactory(), GetTopData()->GetSoftwareConfiguration(), surface, FindUsedPart(surface), _Tolerance, _Rational != 0, 1));
    if (_SideContinuity > 0) fitting->SetSideContinuity(_SideContinuity, _SideContinuity);
    // Bounds still at -1 are not passed on, which leaves the fitting to its own defaults.
    if (_U.MaxDegree >= 0) fitting->SetMaxDegreeU(_U.MaxDegree);
    if (_V.MaxDegree >= 0) fitting->SetMaxDegreeV(_V.MaxDegree);
    if (_U.MaxArcs >= 0) fitting->SetMaxArcsU(_U.MaxArcs);
    if (_V.MaxArcs >= 0) fitting->SetMaxArcsV(_V.MaxArcs);
    // Each surface overwrites the status of the one before, so the last one fitted is what
    // GetFittingStatus tells.
    _Status = fitting->Run();
    if (_StoresCheckInfo) _CheckInfo += fitting->GetCheckInformation(0);
    _Fittings.push_back({surface, fitting->GetResult()});
  }
  return _Fittings;
}

// May have to do the whole fitting to find the answer. A single surface with a new spline makes it
// 0; an empty list of faces makes it 1.
int ZorTopSurToNurbsSurOperatorVq4::IsAlreadyConverted(int& oIsConverted) {
  const std::vector<Fitted>& fittings = GetFittings();
  oIsConverted = std::ranges::all_of(fittings, [](const Fitted& fitted) { return fitted.Result == fitted.Source; });
  return 0;
}

// Unlike IsAlreadyConverted it starts no fitting: before the first one it returns 1 and leaves
// oStatus alone.
int ZorTopSurToNurbsSurOperatorVq4::GetFittingStatus(int& oStatus) {
  if (_Status < 0) return 1;
  oStatus = _Status;
  return 0;
}

// On a converted surface it is a spline.
ZorCurve* ZorTopSurToNurbsSurOperatorVq4::CopyCurve(ZorCurve* iCurve, const ZorCrvLimits& iUsed, Exchange& ioExchange) {
  // A curve met again, through another edge curve, gets the copy it already has, so what was
  // shared stays shared.
  if (ZorIQelObject* const known = _Copies->ReadImage(iCurve)) return static_cast<ZorCurve*>(known);
  const auto* const onSurface = dynamic_cast<const ZorPCurve*>(iCurve);
  // Stays iCurve if the curve lies on no converted surface, if its used range is empty or if no
  // new curve comes back. The clone manager then makes the copy.
  ZorCurve* fitted = iCurve;
  if (onSurface && ioExchange.Converted.contains(onSurface->GetSurface()) && iUsed.GetLow() < iUsed.GetHigh())
    FitCurveToNurbs(GetFactory(), GetTopData()->GetSoftwareConfiguration(), iCurve, &iUsed, _Tolerance, -1, -1, 0,
                    onSurface->GetSurface(), _Rational != 0, &fitted);
  if (fitted != iCurve) {
    // The fitted curve still lies on the old surface. Only its engine curve is taken over and set
    // on the spline, which works because the surface fitting keeps the parameters.
    const ZorTemporary<ZorPCurve> onOldSurface(static_cast<ZorPCurve*>(fitted));
    _Copies->Add(iCurve, GetFactory()->CreateEnginePCurve(onOldSurface->GetEnginePCurve(),
                                                          static_cast<ZorSurface*>(_Copies->ReadImage(onSurface->GetSurface())),
                                                          {iUsed.GetLow().GetValue(), iUsed.GetHigh().GetValue()}));
  } else {
    // Run at once, since the copy is read right below. The surfaces must have their images by now,
    // which is why RunOperator enters them before it copies curves.
    _Copies->Add(iCurve);
    _Copies->Run();
  }
  auto* const copy = static_cast<ZorCurve*>(_Copies->ReadImage(iCurve));
  ioExchange.Made.emplace_back(copy);
  return copy;
}

// With the same parameters, over what the body uses: farther out converted surfaces go astray.
ZorEdgeCurve* ZorTopSurToNurbsSurOperatorVq4::CopyEdgeCurve(ZorEdgeCurve* iEdgeCurve, Exchange& ioExchange) {
  if (ZorIQelObject* const known = _Copies->ReadImage(iEdgeCurve)) return static_cast<ZorEdgeCurve*>(known);
  ZorListVal<ZorEdgeCurveMember> members;
  for (const ZorEdgeCurveMember& member : iEdgeCurve->GetMembers()) {
    // A member can be an edge curve itself. It is copied first, so that the outer copy can refer
    // to the inner one.
    auto* const nested = dynamic_cast<ZorEdgeCurve*>(member.Curve);
    const ZorCrvLimits& used = GetUsedCurveRange(nested ? GetFittedCurve(nested) : member.Curve)->Limits;
    ZorCurve* const copy = nested ? CopyEdgeCurve(nested, ioExchange) : CopyCurve(member.Curve, used, ioExchange);
    // Parameters belong to a curve, so they are created anew on the copy from the same values: a
    // range from 0.2 to 0.8 stays 0.2 to 0.8.
    const ZorCrvLimits limits(copy->CreateParam(used.GetLow().GetValue()), copy->CreateParam(used.GetHigh().GetValue()), 0);
    members.Append({copy, limits, member.Orientation});
  }
  // A surface and the curve on it may both be off by the tolerance.
  ZorEdgeCurve* const copy = GetFactory()->CreateEdgeCurve(members, iEdgeCurve->GetTolerance() + 2 * _Tolerance);
  ioExchange.Made.emplace_back(copy);
  // With this image in place, cloning the body takes this copy for its edges instead of making
  // another.
  _Copies->Add(iEdgeCurve, copy);
  return copy;
}

// Works once for a set of options: a second call with the result still there does nothing. The
// steps build on each other: surfaces, then the curves on them, then the body that holds both.
int ZorTopSurToNurbsSurOperatorVq4::RunOperator() {
  if (_HasRun && ZorTopOperator::GetResult()) return 0;
  if (_HasRun) ForgetFittings();  // they have gone with the result of a stopped run
  // A run that raises an error further down must not leave an earlier result behind.
  SetResult(nullptr);
  const bool duplicates =
      GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "inutile") < ZorQelVersionLevel_SurToNurbsSur_SingleDuplicate;
  _Copies = std::make_unique<ZorCloneManager>(GetFactory(), duplicates ? 100 : 1);
  Exchange exchange;
  for (const Fitted& fitted : GetFittings()) {
    // One surface without a spline stops the whole run; there is no partly converted body.
    if (!fitted.Result) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo, " ");
    _Copies->Add(fitted.Source, fitted.Result);
    exchange.Converted.insert(fitted.Source);
  }
  // Surfaces that aren't converted become their own images, so the copy shares them with the input
  // body. Converted ones have an image already and are passed over.
  for (const ZorFace* face : _Body->GetTable().Faces())
    if (!_Copies->ReadImage(face->GetSurface())) _Copies->Add(face->GetSurface(), face->GetSurface());
  {
    const ZorTaggedCurves tagged(_Body);
    for (const ZorEdge* edge : _Body->GetTable().Edges()) CopyEdgeCurve(edge->GetEdgeCurve(), exchange);
  }
  // Comes last: by now surfaces and edge curves have their images, and the clone is put together
  // from those.
  _Copies->Add(_Body);
  _Copies->Run();
  auto* const result = static_cast<ZorBody*>(_Copies->ReadImage(_Body));
  if (!result) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo, " ");
  // Up to here an error takes the new curves away with the exchange. Now that the result holds
  // them, they must outlive this function.
  for (ZorTemporary<ZorCurve>& curve : exchange.Made) curve.release();
  _Journal = nullptr;
  if (GetJournal()) Report(result);
  SetResult(result);
  _HasRun = true;
  // Called for what it does to the journal, not for the body: it inserts the report just made.
  GetResult(GetJournal());
  return 0;
}

// Fills the operator's own journal with what the clone manager did, and adds what the copy
// replaces. It needs the finished clone, so it comes after the last run of the manager.
void ZorTopSurToNurbsSurOperatorVq4::Report(ZorBody* iResult) {
  _Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  _Copies->WriteReport(_Journal, ZorQelJournal::Creation);
  const ZorBodyTable& table = _Body->GetTable();
  ZorQelJournal::Objects replaced;
  for (ZorFace* face : table.Faces()) replaced.Append(face);
  // Of the edges only those with a single face are named, the open border of the shell. Two
  // squares with a common side have 7 edges, of which 6 are listed beside the 2 faces.
  for (std::size_t edge = 0; edge < table.Edges().size(); edge++)
    if (table.FacesOf(static_cast<int>(edge)).size() == 1) replaced.Append(table.Edges()[edge]);
  _Journal->ReportDeletion(replaced);
  // The body is reported straight to the caller's journal; faces and edges reach it when GetResult
  // inserts the other one.
  GetJournal()->ReportCopy(ZorQelJournal::CopyModified, _Body, iResult);
}

ZorBody* ZorTopSurToNurbsSurOperatorVq4::GetResult(ZorQelJournalList* iJournal) {
  ZorBody* const result = ZorTopSurToNurbsSurOperator::GetResult(iJournal);
  if (!iJournal) return result;
  // A run without a journal made no report, so asking with one afterwards gives null, even though
  // the body exists.
  if (!_Journal) return nullptr;
  _Journal->AddRef();  // the list takes one over
  iJournal->InsertJournal(_Journal);
  return result;
}

ZorGeometry* ZorTopSurToNurbsSurOperatorVq4::GetDescendant(ZorGeometry* iObject) {
  if (!iObject) return nullptr;
  // Cells are followed through the journal and so have descendants only after a run with one.
  // Other objects are looked up among the images of the clone manager, which needs no journal.
  if (iObject->IsATypeOf(ZorType::Cell)) {
    ZorQelJournal::Objects descendants;
    if (_Journal) _Journal->FindLasts(iObject, descendants, 1);
    // The list counts from 1, and only the first descendant is given.
    return descendants.GetOrNull(1);
  }
  return _Copies ? static_cast<ZorGeometry*>(_Copies->ReadImage(iObject)) : nullptr;
}

// It only tells what the fittings had to say; nobody looks at the result again.
bool ZorTopSurToNurbsSurOperatorVq4::HasConsistentResult(int& oCount, ZorError**& oErrors) {
  // The sum over the fitted surfaces, or 0 if StoreCheckInfo wasn't called before they were
  // fitted.
  oCount = _CheckInfo;
  oErrors = nullptr;
  return false;
}

void ZorTopSurToNurbsSurOperatorVq4::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_Body, ZorModifiedInput);
  for (ZorFace* face : _Faces) AddInputObject(face, ZorPlainInput);
  ZorTopSurToNurbsSurOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopSurToNurbsSurOperatorVq4::WriteInput(ZorQelStream& ioStream) {
  // The base part goes first, as the load function reads it before the record.
  ZorTopSurToNurbsSurOperator::WriteInput(ioStream);
  // The values are matched by position. Most are of the same type, so changing the order of the
  // record's fields without changing it here would swap options unnoticed.
  ZorWriteRecord(ioStream, ConversionRecord{_Tolerance, _U.MaxDegree, _V.MaxDegree, _U.MaxArcs, _V.MaxArcs, _Rational,
                                            _SideContinuity, _StoresCheckInfo});
}

void ZorTopSurToNurbsSurOperatorVq4::Dump(ZorQelOutput& ioOutput) {
  ZorTopSurToNurbsSurOperator::Dump(ioOutput);
  ioOutput << "Operator that converts the geometry of a surface to a NURBS surface\n- shell body : " << _Body->GetPersistentTag()
           << "\n";
  // A face given alone prints as "- face : 12", a list as "- face list : 12 15 ", and with no
  // faces the line is left out.
  if (_Faces.Size() > 0) ioOutput << (_IsSingle ? "- face : " : "- face list : ");
  for (const ZorFace* face : _Faces) ioOutput << face->GetPersistentTag() << (_IsSingle ? "" : " ");
  if (_Faces.Size() > 0) ioOutput << "\n";
  ioOutput << "- tolerance : " << _Tolerance << "\n- max degree (U, V) : " << _U.MaxDegree << ", " << _V.MaxDegree
           << "\n- max arcs (U, V) : " << _U.MaxArcs << ", " << _V.MaxArcs << "\n- rational ability : " << _Rational
           << "\n- side continuity : " << _SideContinuity << "\n- store check info : " << _StoresCheckInfo << "\n";
}

}  // namespace

static ZorTopSurToNurbsSurOperator* CreateSurfaceConversion(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                            const ZorListPtrZorFace& iFaces, bool iIsSingle) {
  // The constructor asks the factory for its resolution, so a null one has to be stopped here.
  if (!iFactory || !iBody || iBody->GetNumberOfDomains() == 0) return nullptr;
  // Domains count from 1. One of another dimension than 2, such as a volume or a wire, is enough
  // to refuse the body.
  for (int i = 1; i <= iBody->GetNumberOfDomains(); i++)
    if (iBody->GetDomain(i)->GetDimension() != 2) return nullptr;
  // FindUsedPart looks through the faces of the body alone, so a face from elsewhere would be
  // fitted without its own range.
  for (const ZorFace* face : iFaces)
    if (!face || !iBody->Contains(face)) return nullptr;
  return new ZorTopSurToNurbsSurOperatorVq4(iFactory, iTopData, iBody, iFaces, iIsSingle);
}
ZorTopSurToNurbsSurOperator* ZorCreateTopSurToNurbsSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               const ZorListPtrZorFace* iFaces) {
  // A null list is refused, but an empty one isn't: its run copies the body and converts nothing.
  return iFaces ? CreateSurfaceConversion(iFactory, iTopData, iBody, *iFaces, false) : nullptr;
}
ZorTopSurToNurbsSurOperator* ZorCreateTopSurToNurbsSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               ZorCell* iFace) {
  // Null and cells that aren't faces both end up as null here and give no operator.
  auto* const face = dynamic_cast<ZorFace*>(iFace);
  return face ? CreateSurfaceConversion(iFactory, iTopData, iBody, ZorListPtrZorFace(face), true) : nullptr;
}

ZorTopSurToNurbsSurOperator* ZorLoadTopSurToNurbsSurOperator(ZorQelStream& ioStream) {
  // Reads in the order of WriteInput: the base first, then the record.
  ZorLoadedBase base(ioStream);
  ConversionRecord record;
  if (!base.Factory || !ZorReadRecord(ioStream, record) || base.First.Size() == 0 || base.Second.Size() == 0) return nullptr;

  ZorListPtrZorFace faces;
  // An object that isn't a face goes into the list as null, and CreateSurfaceConversion then
  // refuses the whole.
  for (ZorIQelObject* object : base.Second) faces.Append(dynamic_cast<ZorFace*>(object));
  // The stream doesn't tell a lone face from a list of one, so both come back as a lone face. This
  // only changes what Dump prints.
  ZorTopSurToNurbsSurOperator* const loaded =
      CreateSurfaceConversion(base.Factory, &base.TopData, dynamic_cast<ZorBody*>(base.First[1]), faces, faces.Size() == 1);
  if (!loaded) return nullptr;
  // Bounds that were never set are refused, and stay so.
  loaded->SetTolerance(record.Tolerance);
  loaded->SetMaxDegreeU(record.MaxDegreeU);
  loaded->SetMaxDegreeV(record.MaxDegreeV);
  loaded->SetMaxArcsU(record.MaxArcsU);
  loaded->SetMaxArcsV(record.MaxArcsV);
  // SetRational turns every value but 0 into 1, so without this test an option that was never set
  // would come back as 1 instead of -1.
  if (record.Rational >= 0) loaded->SetRational(record.Rational);
  loaded->SetSideContinuity(record.SideContinuity);
  if (record.StoresCheckInfo) loaded->StoreCheckInfo();
  base.Restore(loaded);
  return loaded;
}
