/*
 * Replaces the curves under chosen edges of a wire body by fitted NURBS curves, in a copy of the
 * body. Each distinct curve is fitted once and the outcome kept until an option of the fit
 * changes; a run then puts new edge curves in place of the old ones and clones the body around
 * them. Asking whether the edges are already converted uses the same fits, so a run after it
 * doesn't fit again. An exception, or a curve that a run can't use, makes the operator let go of
 * its inputs, and later runs fail.
 */
#include "ZorTopCrvToNurbsCrvOperatorVq4.h"

#include "Conversion/ZorCurveRanges.h"
#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"

ZorTopCrvToNurbsCrvOperatorVq4::ZorTopCrvToNurbsCrvOperatorVq4(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopCrvToNurbsCrvOperator(iFactory, iTopData), _Tolerance(iFactory->GetResolution()) {}
ZorTopCrvToNurbsCrvOperatorVq4::~ZorTopCrvToNurbsCrvOperatorVq4() { ForgetFits(); }

bool ZorTopCrvToNurbsCrvOperatorVq4::SetInputs(ZorBody* iBody, const ZorListPtrZorEdge& iEdges, bool iIsSingle) {
  if (iBody->GetNumberOfDomains() == 0) return false;
  for (int i = 1; i <= iBody->GetNumberOfDomains(); i++)
    if (iBody->GetDomain(i)->GetDimension() != 1) return false;
  for (const ZorEdge* edge : iEdges) {
    // What stands behind an empty entry isn't checked; FitCurves stops at the same place and Build
    // gives up there.
    if (!edge) break;
    if (!iBody->Contains(edge)) return false;
  }
  _Body = iBody;
  _Edges = iEdges;
  _IsSingle = iIsSingle;
  return true;
}

int ZorTopCrvToNurbsCrvOperatorVq4::SetTolerance(double iTolerance) {
  // A kept fit was made with the old options, so each option that Fit reads drops the fits first.
  // That also clears _HasRun, and the next run builds a new result.
  ForgetFits();
  _Tolerance = iTolerance;
  return 0;
}
int ZorTopCrvToNurbsCrvOperatorVq4::SetMaxDegree(int iMaxDegree) {
  ForgetFits();
  _MaxDegree = iMaxDegree;
  return 0;
}
int ZorTopCrvToNurbsCrvOperatorVq4::SetMaxArcs(int iMaxArcs) {
  ForgetFits();
  _MaxArcs = iMaxArcs;
  return 0;
}
int ZorTopCrvToNurbsCrvOperatorVq4::Set3DOutputDimension(unsigned char iIs3D) {
  ForgetFits();
  _Is3D = iIs3D == 1;
  return 0;
}
int ZorTopCrvToNurbsCrvOperatorVq4::SetSurface(ZorSurface* iSurface) {
  _Surface = iSurface;
  return 0;
}
int ZorTopCrvToNurbsCrvOperatorVq4::SetRationalAbility(int iIsAllowed) {
  ForgetFits();
  _RationalAbility = iIsAllowed != 0;
  return 0;
}
int ZorTopCrvToNurbsCrvOperatorVq4::SetSideContinuity(int iContinuity) {
  if (iContinuity != 1 && iContinuity != 2) return 1;
  ForgetFits();
  _SideContinuity = iContinuity;
  return 0;
}
int ZorTopCrvToNurbsCrvOperatorVq4::StoreCheckInformation() {
  _StoresCheckInformation = 1;
  return 0;
}

int ZorTopCrvToNurbsCrvOperatorVq4::GetFittingStatus(int& oStatus) {
  if (!_Fitting) return 1;
  oStatus = _Fitting->GetStatus();
  return 0;
}

ZorGeometry* ZorTopCrvToNurbsCrvOperatorVq4::GetDescendant(ZorGeometry* iGeometry) {
  return dynamic_cast<ZorCell*>(iGeometry) ? GetJournalDescendant(iGeometry) : GetCloneImage(iGeometry);
}
ZorGeometry* ZorTopCrvToNurbsCrvOperatorVq4::GetCloneImage(ZorGeometry* iGeometry) {
  return _Copies && iGeometry ? dynamic_cast<ZorGeometry*>(_Copies->ReadImage(iGeometry)) : nullptr;
}
ZorGeometry* ZorTopCrvToNurbsCrvOperatorVq4::GetJournalDescendant(ZorGeometry* iGeometry) {
  if (!_Journal || !iGeometry) return nullptr;
  ZorQelJournal::Objects lasts;
  _Journal->FindLasts(iGeometry, lasts, 1);
  return lasts.GetOrNull(1);
}
ZorQelJournal::Type ZorTopCrvToNurbsCrvOperatorVq4::GetJournalBodyType(ZorBody* iBody) {
  return iBody && iBody == _Body ? BodyType : ZorQelJournal::None;
}

void ZorTopCrvToNurbsCrvOperatorVq4::ForgetFits() {
  // A fitted curve that has gone into an edge curve isn't owned any more and stays in the factory.
  for (const auto& [curve, conversion] : _Conversions)
    if (conversion.IsOwned) GetFactory()->Remove(conversion.Result, 1);
  _Conversions.clear();
  _Fitting = nullptr;
  _HasFitted = _HasRun = false;
}
void ZorTopCrvToNurbsCrvOperatorVq4::Reset() {
  ForgetFits();
  _Copies = nullptr;
  _Journal = nullptr;
  _Body = nullptr;
  _Edges = {};
  _Surface = nullptr;
}

void ZorTopCrvToNurbsCrvOperatorVq4::FitCurves() {
  if (_HasFitted) return;
  // Fit dereferences the range attached to the curve, so the tags have to last through the loop.
  const ZorTaggedCurves tagged(_Body);
  for (const ZorEdge* edge : _Edges) {
    if (!edge) break;
    ZorCurve* const curve = GetFittedCurve(edge->GetEdgeCurve());
    // The test comes before Fit, since the argument of emplace would be computed even for a known
    // curve. Three edges on one curve thus make one fit.
    if (!_Conversions.contains(curve)) _Conversions.emplace(curve, Fit(curve));
  }
  _HasFitted = true;
}

ZorTopCrvToNurbsCrvOperatorVq4::Conversion ZorTopCrvToNurbsCrvOperatorVq4::Fit(ZorCurve* iCurve) {
  const ZorUsedCurveRange& used = *GetUsedCurveRange(iCurve);
  // An unset rational ability is -1 and so counts as allowed, while only 1 asks for a 3D result.
  _Fitting.reset(ZorCreateCrvFittingToNurbsCrv(GetFactory()->GetWorkFactory(), GetTopData()->GetSoftwareConfiguration(), iCurve,
                                               used.Limits, _Tolerance, _RationalAbility != 0, 1));
  if (!_Fitting) return {};
  if (_Is3D == 1) _Fitting->Request3DResult();
  _Fitting->SetSideContinuity(_SideContinuity);
  if (_MaxDegree != Unset) _Fitting->SetMaxDegree(_MaxDegree);
  if (_MaxArcs != Unset) _Fitting->SetMaxArcs(_MaxArcs);
  // The ends of all edges on the curve become passages, because Exchange places the new curve by
  // the same parameter values.
  for (const double end : used.Ends) _Fitting->AddPassage(end);
  _Fitting->Run();
  ZorCurve* const result = _Is3D == 1 ? _Fitting->Get3DResult() : _Fitting->GetResult();
  // The fitting may hand back the curve it was given. That one belongs to the input, so ForgetFits
  // must not remove it.
  return {result, result && result != iCurve};
}

int ZorTopCrvToNurbsCrvOperatorVq4::IsAlreadyConverted(int& oIsConverted) {
  oIsConverted = 0;
  if (!_Body) return 1;
  try {
    FitCurves();
  } catch (ZorXHContext&) {
    Reset();
    throw;
  }
  bool isConverted = true;
  for (const ZorEdge* edge : _Edges) {
    if (!edge) return 1;
    const ZorCurve* const curve = GetFittedCurve(edge->GetEdgeCurve());
    // A curve counts as converted when the fit returns that very curve; one edge that differs
    // makes the whole answer 0.
    isConverted = isConverted && _Conversions.at(curve).Result == curve;
  }
  oIsConverted = isConverted;
  return 0;
}

int ZorTopCrvToNurbsCrvOperatorVq4::RunOperator() {
  if (_HasRun && ZorTopOperator::GetResult()) return 0;
  if (_HasRun) ForgetFits();  // they have gone with the result of a stopped run
  SetResult(nullptr);
  // A result that isn't 3D needs a surface to lie on. This return keeps the inputs, unlike the
  // failures below.
  if (_Is3D != 1 && !_Surface) return 1;
  ZorBody* result = nullptr;
  try {
    if (_Body) result = Build();
  } catch (ZorXHContext&) {
    Reset();
    throw;
  }
  if (!result) {
    Reset();
    RaiseNoFittedGeometry();
  }
  SetResult(result);
  _HasRun = true;
  GetResult(GetJournal());
  return 0;
}

ZorBody* ZorTopCrvToNurbsCrvOperatorVq4::Build() {
  FitCurves();
  // All entries are tested before anything is copied, so a curve without a fit ends the run before
  // the first exchange.
  for (const ZorEdge* edge : _Edges)
    if (!edge || !_Conversions.at(GetFittedCurve(edge->GetEdgeCurve())).Result) return nullptr;
  _Copies = std::make_unique<ZorCloneManager>(GetFactory(), 100);
  const ZorTaggedCurves tagged(_Body);
  // The exchanges come before the body is added, so that cloning it finds the new edge curves as
  // images already set.
  for (const ZorEdge* edge : _Edges) Exchange(edge->GetEdgeCurve());
  _Copies->Add(_Body);
  _Copies->Run();
  auto* const result = static_cast<ZorBody*>(_Copies->ReadImage(_Body));
  if (GetJournal()) WriteJournal(result);
  return result;
}

// Every edge that lies there moves along, with its ends.
void ZorTopCrvToNurbsCrvOperatorVq4::Exchange(ZorEdgeCurve* iEdgeCurve) {
  // Edges may share an edge curve; the first one has exchanged it for all.
  if (_Copies->ReadImage(iEdgeCurve)) return;
  ZorCurve* const curve = GetFittedCurve(iEdgeCurve);
  Conversion& conversion = _Conversions.at(curve);
  ZorCurve* image = conversion.Result;
  // A curve that stays is copied too, or the result would share it with the input. The clone runs
  // at once because the new edge curve needs the image.
  if (image == curve) {
    if (const auto* const pCurve = dynamic_cast<const ZorPCurve*>(curve))
      _Copies->Add(pCurve->GetSurface(), pCurve->GetSurface());  // the support is none of the copied things
    _Copies->Add(curve);
    _Copies->Run();
    image = static_cast<ZorCurve*>(_Copies->ReadImage(curve));
  }
  const ZorCrvLimits& used = GetUsedCurveRange(curve)->Limits;
  // The limits carry over by value: a use from 0 to 5 becomes 0 to 5 on the image. They span all
  // edges on the curve, not just one.
  const ZorCrvLimits limits(image->CreateParam(used.GetLow().GetValue()), image->CreateParam(used.GetHigh().GetValue()), 0);
  ZorListVal<ZorEdgeCurveMember> members;
  members.Append({image, limits, 1});
  _Copies->Add(iEdgeCurve, GetFactory()->CreateEdgeCurve(members, iEdgeCurve->GetTolerance()));
  conversion.IsOwned = false;
}

void ZorTopCrvToNurbsCrvOperatorVq4::WriteJournal(ZorBody* iResult) {
  _Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  _Copies->WriteReport(_Journal, ZorQelJournal::Creation);
  for (int i = 1; i <= _Body->GetNumberOfDomains(); i++) {
    // The cast holds because SetInputs accepts only domains of dimension 1.
    const auto* const wire = static_cast<const ZorWire*>(_Body->GetDomain(i));
    ZorQelJournal::Objects gone;
    for (const ZorDomain::Entry& entry : wire->GetEntries()) gone.Append(entry.Cell);
    ZorVertex *start = nullptr, *end = nullptr;
    wire->GetExtremities(start, end);
    for (ZorVertex* const vertex : {start, end})
      if (vertex) gone.Append(vertex);
    _Journal->ReportDeletion(gone);
  }
  _Journal->ReportCopy(BodyType, _Body, iResult);
}

ZorBody* ZorTopCrvToNurbsCrvOperatorVq4::GetResult(ZorQelJournalList* iJournal) {
  ZorBody* const result = ZorTopCrvToNurbsCrvOperator::GetResult(iJournal);
  if (!iJournal) return result;
  // The operator writes its own journal only if the run had one to report to; a caller who asks
  // for one without that gets null instead of the body.
  if (!_Journal) return nullptr;
  _Journal->AddRef();  // the list takes one over
  iJournal->InsertJournal(_Journal);
  return result;
}

const ZorString& ZorTopCrvToNurbsCrvOperatorVq4::GetOperatorId() const { return ZorOperatorIds::TopCrvToNurbsCrvOperator; }
ZorExtQelReplay* ZorTopCrvToNurbsCrvOperatorVq4::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopCrvToNurbsCrvOperatorVq4::RequireDefinitionOfInputAndOutputObjects() {
  // Loading expects the edges first and the surface right behind them, so this order has to stay.
  AddInputBody(_Body, ZorModifiedInput);
  for (ZorEdge* edge : _Edges) AddInputObject(edge, ZorPlainInput);
  AddInputObject(_Surface, ZorPlainInput);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopCrvToNurbsCrvOperatorVq4::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  // Empty entries aren't among the recorded objects, after which the surface comes.
  const auto edges = static_cast<int>(std::ranges::count_if(_Edges, [](const ZorEdge* edge) { return edge; }));
  ZorWriteRecord(ioStream, Record{edges, _Surface != nullptr, _Tolerance, _MaxDegree, _MaxArcs, _Is3D, _RationalAbility,
                                  _SideContinuity, _StoresCheckInformation});
}

void ZorTopCrvToNurbsCrvOperatorVq4::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  ioOutput << "Operator that convert the geometry of an edge into a NURBS curve\n";
  ioOutput << "- wire body : " << (_Body ? _Body->GetPersistentTag() : 0) << "\n";
  ioOutput << (_IsSingle ? "- edge : " : "- list of edges : ");
  for (const ZorEdge* edge : _Edges)
    if (edge) ioOutput << edge->GetPersistentTag() << (_IsSingle ? "" : " ");
  ioOutput << "\n- tolerance : " << _Tolerance << "\n- max degree : " << _MaxDegree << "\n- max arcs : " << _MaxArcs
           << "\n- 3D output dimension : " << _Is3D << "\n";
  if (_Is3D != 0 && _Surface) ioOutput << "- surface : " << _Surface->GetPersistentTag() << "\n";
  ioOutput << "- rational ability : " << _RationalAbility << "\n- side continuity : " << _SideContinuity << "\n";
}
