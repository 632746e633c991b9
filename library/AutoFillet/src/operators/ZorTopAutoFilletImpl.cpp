/*
 * Gathers the options of an automatic fillet, hands them to a ZorAutoConstantFilletTool and brings
 * back result, scans and warnings. The switch operator at the end picks either the single or the
 * meta operator, connects it through Prepare, runs it and pulls its output over with TakeOver.
 * Radius data and partings are held twice, as plain pointers in _Options and as owners beside
 * them, so the two have to change together. Preview scans belong to this object until a getter
 * releases them to its caller. The Validate methods compare a finished result with a recorded one
 * and therefore need a run first.
 */
#include "ZorTopAutoFilletImpl.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletRadiusBounds.h"
#include "Registration/ZorOperatorIds.h"
#include "ZorAutoFilletScan.h"
#include "ZorTopAutoFilletParting.h"
#include "ZorTopMetaAutoFillet.h"
#include "ZorTopSingleAutoFilletImpl.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorEdgeQueries.h"

static bool IsFirstVersionForced() {
  // The static local is filled at the first call, so changing the variable later in the same
  // process has no effect on options built afterwards.
  static const bool isForced = ZorMathDebug::_integerGetEnv("ZorAutoFilletForceV1") != 0;
  return isForced;
}
ZorAutoFilletOptions::ZorAutoFilletOptions() : _AutoFilletV1(IsFirstVersionForced()) {}

ZorTopAutoFilletImpl::ZorTopAutoFilletImpl(ZorBody* iInputBody, const ZorAutoFilletOptions& iOptions)
    : _InputBody(iInputBody), _Options(iOptions) {}
ZorTopAutoFilletImpl::~ZorTopAutoFilletImpl() = default;

void ZorTopAutoFilletImpl::SetRadii(double iConvexRadius, double iConcaveRadius) {
  _Options._ConvexRadius = iConvexRadius;
  _Options._ConcaveRadius = iConcaveRadius;
}

void ZorTopAutoFilletImpl::AddFace(ZorListPtrZorFace& ioFaces, ZorFace* iFace) {
  // A null face is reported instead of appended: it would be counted in the record, and
  // TakeObjects refuses a list with a null in it.
  iFace ? void(ioFaces.Append(iFace)) : ZorQelnull();
}

void ZorTopAutoFilletImpl::SetRadData(const ZorListPtrZorAutoFilletRadiusData& iRadii) {
  // Replaces the former list, unlike AddFace, which extends one. The caller's data is copied, so
  // it may be destroyed right after the call, as Load does with its local vector. Entries that are
  // null or have no edge are dropped, which lets the recording code use radius->Edge unchecked.
  // Copies from earlier calls stay in _OwnedRadiusData, so pointers to them remain valid.
  _Options._RadiusData.Empty();
  for (const ZorAutoFilletRadiusData* const radius : iRadii)
    if (radius && radius->Edge)
      _Options._RadiusData.Append(_OwnedRadiusData.emplace_back(std::make_unique<ZorAutoFilletRadiusData>(*radius)).get());
}

void ZorTopAutoFilletImpl::AddPartingElement(ZorTopAutoFilletParting* iParting) {
  // The implementation is taken out of iParting and owned here from now on, while the wrapper
  // itself stays with the caller. A null wrapper and one that yields no implementation are treated
  // alike.
  ZorAutoFilletParting* const parting = iParting ? iParting->StealAutoFilletPartingImpl() : nullptr;
  if (!parting) {
    ZorQelnull();
    return;
  }
  _Options._PartingElements.Append(_OwnedPartings.emplace_back(parting).get());
}

// Searches from the back, so the scan added last wins when several have the type. Releasing leaves
// a null slot behind, which later searches skip; a second call thus gives the next older scan of
// that type, or null. The caller owns what it gets.
ZorAutoFilletScan* ZorTopAutoFilletImpl::TakeScan(int iType) {
  for (auto place = _PreviewScans.rbegin(); place != _PreviewScans.rend(); ++place) {
    if (!*place || (*place)->GetType() != iType) continue;
    ZorAutoFilletScan* const scan = (*place)->GetAsAutoFilletScan();
    // Ownership is given up only if the conversion worked; otherwise the scan stays here and the
    // caller gets null.
    if (scan) static_cast<void>(place->release());
    return scan;
  }
  return nullptr;
}
ZorAutoFilletScan* ZorTopAutoFilletImpl::GetFilletTracksPolyLines() { return TakeScan(ZorAutoFilletScan::FilletTracks); }
ZorAutoFilletScan* ZorTopAutoFilletImpl::GetNonFilletBordersPolyLines() { return TakeScan(ZorAutoFilletScan::NonFilletBorders); }
void ZorTopAutoFilletImpl::GetPreviewScans(ZorListPtrZorAutoBaseScan& oScans) {
  oScans.Empty();
  // All scans go to the caller, who has to delete them. Slots emptied by TakeScan before arrive as
  // null entries in oScans.
  for (std::unique_ptr<ZorAutoBaseScan>& scan : _PreviewScans) oScans.Append(scan.release());
  _PreviewScans.clear();
}

void ZorTopAutoFilletImpl::GetPotentiallyMissingSliversAndCracks(ZorListPtrZorFace& oFaces) {
  oFaces = _PotentiallyMissingSliversAndCracks;
}
ZorBody* ZorTopAutoFilletImpl::GetInputBody() { return _InputBody; }
void ZorTopAutoFilletImpl::GetKeepFacesForRecord(ZorListPtrZorFace& oFaces) { oFaces = _Options._KeepFaces; }
void ZorTopAutoFilletImpl::GetRemoveFacesForRecord(ZorListPtrZorFace& oFaces) { oFaces = _Options._RemoveFaces; }
void ZorTopAutoFilletImpl::GetOnlyFacesForRecord(ZorListPtrZorFace& oFaces) { oFaces = _Options._OnlyFaces; }

// One domain of dimension 2 is enough, so a body that mixes solids and skins counts as having a
// skin. Domains are numbered from 1, and a null body has none.
static bool HasSkin(const ZorBody* iBody) {
  for (int i = 1; iBody && i <= iBody->GetNumberOfDomains(); i++)
    if (iBody->GetDomain(i)->GetDimension() == 2) return true;
  return false;
}

// Solids and wires are recognised more coarsely than skins.
double ZorTopAutoFilletImpl::GetRecognitionTolerance(const ZorTopOracle& iOracle) {
  const double resolution = iOracle.Tolerance().Length();
  if (HasSkin(GetInputBody()) || !iOracle.IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP5)) return 0.1 * resolution;
  // The smaller radius decides, with ten resolutions as the floor. With radii 6 and 3 and a
  // resolution of 0.001 this gives max(0.1, 0.01) = 0.1; with a smaller radius of 0.15 it is 0.01,
  // since 0.005 lies below the floor. A radius of 0 also ends at the floor.
  return std::max(std::min(_Options._ConvexRadius, _Options._ConcaveRadius) / 30, 10 * resolution);
}

void ZorTopAutoFilletImpl::CheckTooSmallInputRadius(ZorTopOracle& ioOracle, const ZorBody* iBody) const {
  if (!iBody) {
    ZorQelnull();
    return;
  }
  const double minimum = ZorAutoFilletRadiusBounds(&ioOracle).GetMinimalRadius();
  // NaN fails the comparison and infinity fails isfinite, so both are reported with the same error
  // as a radius that is too small.
  const auto isRadius = [&](double radius) { return radius >= minimum && std::isfinite(radius); };
  const bool hasOwnRadii = ioOracle.IsSwitchActive(ZorQelVersionLevel_AutoFillet_MultiRadius);  // before they count for nothing
  const auto isGood = [&](const ZorAutoFilletRadiusData* data) { return !hasOwnRadii || isRadius(data->Radius); };
  if (isRadius(_Options._ConvexRadius) && isRadius(_Options._ConcaveRadius) && std::ranges::all_of(_Options._RadiusData, isGood))
    return;
  const ZorNamedError& error = ZorErrors::TopOpInAutoFilletTooSmallInputRadius_6125;
  auto* const report = new ZorTopOpInError(error.Id, error.Key, error.Catalog);
  for (const double radius : {_Options._ConvexRadius, _Options._ConcaveRadius})
    if (!isRadius(radius)) report->SetParameters({radius});
  ioOracle.AttachError(report);
}

bool ZorTopAutoFilletImpl::IsFreezing() const {
  if (_Operator->GetFreezeMode() != 0) return true;
  ZorQelOutput::GetOut() << "AutoFillet : ZorBodyFreezeOff mode is UNSUPPORTED\n";
  ZorQelnull();
  return false;
}

// An empty iIsWanted lets every diagnosis through, which is how TakeOver calls it. The source is
// flushed at the end, after the diagnoses have been passed on.
void ZorTopAutoFilletImpl::TransferWarnings(const ZorTopOperator& iFrom, const std::function<bool(std::string_view)>& iIsWanted) {
  ZorTopOpInError* const warnings = iFrom.GetWarning();
  if (!warnings) return;
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  warnings->GetDiagnosisList(diagnoses, 1);
  for (ZorQelDiagnosis* const diagnosis : diagnoses)
    if (!iIsWanted || iIsWanted(diagnosis->GetMsgId())) _Operator->AppendWarning(diagnosis);
  warnings->Flush();
}

void ZorTopAutoFilletImpl::Prepare(ZorTopOperator& ioOther, double iProgressFrom, double iProgressTo) const {
  // The two values only satisfy the signature of GetParentProgressBar; the range that counts is
  // the one given by the caller, who may assign just a part of the bar to ioOther.
  double from = 0, to = 0;
  ioOther.GetTopExtensible()->SetParentProgressBar(GetParentProgressBar(from, to), iProgressFrom, iProgressTo);
  ioOther.SetWarningMode(_Operator->GetWarningMode());
}

void ZorTopAutoFilletImpl::TakeOver(ZorTopAutoFillet& ioFillet) {
  SetResult(ioFillet.GetResult());
  ZorListPtrZorAutoBaseScan scans;
  ioFillet.GetPreviewScans(scans);
  // Scans of an earlier run are destroyed here, before those of ioFillet are adopted.
  // GetPreviewScans hands over ownership, so each pointer has to end up in a unique_ptr.
  _PreviewScans.clear();
  for (ZorAutoBaseScan* const scan : scans) _PreviewScans.emplace_back(scan);
  ioFillet.GetPotentiallyMissingSliversAndCracks(_PotentiallyMissingSliversAndCracks);
  TransferWarnings(ioFillet);
}

ZorTopAutoFilletImpl::PersistentFaces ZorTopAutoFilletImpl::FindPersistentFaces(ZorPersistentCellFactory* ioCells) const {
  return {ZorPersistentFace::GetPersistentFaces(ioCells, _Options._KeepFaces),
          ZorPersistentFace::GetPersistentFaces(ioCells, _Options._RemoveFaces),
          ZorPersistentFace::GetPersistentFaces(ioCells, _Options._OnlyFaces)};
}

// A ball rests the farther from its edge the larger it is and the more the edge turns. Farther than the body is long there is
// nothing to rest on: a mistyped radius becomes 0, so that no edge is treated with it, before anything grows with it.
static double FindRadiusWithRoom(double iRadius, int iConvexity, const ZorAutoBaseUtilities& iUtilities, const ZorBody* iBody) {
  const double length = (iBody->GetBoundingBox().GetHigh() - iBody->GetBoundingBox().GetLow()).Norm();
  // Written as a negation so that NaN is returned unchanged too, instead of going through the edge
  // search.
  if (!(iRadius > length / 2)) return iRadius;  // spares looking at the edges
  ZorListPtrZorEdge edges;
  ZorListPtrZorFace firsts, seconds;
  ZorRawCollint convexities;
  const int count = iUtilities.CountSharpEdges(iBody, &edges, &firsts, &seconds, &convexities);
  const auto hasRoom = [&](int edge) {
    constexpr int samples = 16;
    // Starts at a half turn and keeps the smallest angle of 17 samples, both ends of the edge
    // included. The flattest sampled place decides, so an edge has room as soon as the ball fits
    // somewhere along it.
    double turn = ZorPI;
    for (int i = 0; i <= samples; i++) {
      ZorCrvParam param;
      param.SetParam(static_cast<double>(i) / samples, edges[edge]->GetLimits());
      turn = std::min(turn, EvalLocalAngle(edges[edge], firsts[edge], seconds[edge], param));
    }
    // With a body length of 100 and a radius of 150, an edge turning by 90 degrees needs 150 *
    // tan(45) = 150 and has no room, while one turning by 60 degrees needs 150 * tan(30), about
    // 87, and has.
    return iRadius * std::tan(turn / 2) <= length;
  };
  // One edge of the asked convexity with room keeps the radius for the whole body. Without such an
  // edge, or without any edge of that convexity, the result is 0.
  for (int edge = 1; edge <= count; edge++)
    if (convexities[edge] == iConvexity && hasRoom(edge)) return iRadius;
  return 0;
}

void ZorTopAutoFilletImpl::SetUpTool(ZorAutoConstantFilletTool& ioTool, const ZorTopOracle& iOracle,
                                     const PersistentFaces& iFaces) {
  const ZorBody* const body = GetInputBody();
  const ZorAutoBaseUtilities utilities(const_cast<ZorTopOracle*>(&iOracle), iOracle.RetrieveThreadContext());
  const auto withRoom = [&](double radius, int convexity) {
    return body ? FindRadiusWithRoom(radius, convexity, utilities, body) : radius;
  };
  // Convexity 1 stands for convex edges and -1 for concave ones, as in CountSharpEdges. Each
  // radius is tested only against edges of its own kind, so one can become 0 while the other
  // stays.
  ioTool.SetRadii(withRoom(_Options._ConvexRadius, 1), withRoom(_Options._ConcaveRadius, -1), GetRecognitionTolerance(iOracle));
  // The larger radius as the user gave it, even where withRoom has turned it into 0 above.
  ioTool.SetAskedRadius(std::max(_Options._ConvexRadius, _Options._ConcaveRadius));
  ioTool.SetRadiusData(_Options._RadiusData);
  ioTool.SetOnlyFaces(iFaces.Only);
  ioTool.SetFacesToTreat(iFaces.Keep);
  ioTool.SetRemoveFaces(iFaces.Remove);
  // These three switches are passed by address, so they refer to the fields of _Options and not to
  // temporaries.
  ioTool.UseBlendForLinearZones(&_Options._UseBlendForLinearZones);
  ioTool.FitTrimRibbon(&_Options._FitTrimRibbon);
  ioTool.UseEnhancedHardZonesManagement(&_Options._UseEnhancedHardZonesManagement);
  ioTool.SetPartings(_Options._PartingElements);
}

void ZorTopAutoFilletImpl::Dump(ZorQelOutput& ioOutput) {
  ZorExtTopOperator::Dump(ioOutput);
  const auto writeFaces = [&](const char* label, const ZorListPtrZorFace& faces) {
    ioOutput << label;
    for (const ZorFace* const face : faces) ioOutput << (face ? face->GetPersistentTag() : 0) << " ";
    ioOutput << "\n";
  };
  const auto write = [&](const char* label, bool is) { ioOutput << label << (is ? "TRUE" : "FALSE") << "\n"; };
  const auto writeCheck = [&](const char* label, bool is, double radius) {
    is ? ioOutput << label << "TRUE, " << radius << "\n" : ioOutput << label << "FALSE\n";
  };
  const ZorBody* const body = GetInputBody();
  ioOutput << "**** AutoFillet operation ****\nInputBody : " << (body ? body->GetPersistentTag() : 0) << "\n";
  writeFaces("Keep Faces : ", _Options._KeepFaces);
  writeFaces("Remove Faces : ", _Options._RemoveFaces);
  writeFaces("Only Faces : ", _Options._OnlyFaces);
  ioOutput << "PartingElements : ";
  for (const ZorAutoFilletParting* const parting : _Options._PartingElements) {
    parting->Dump(ioOutput);
    ioOutput << " ";
  }
  ioOutput << "\nConvex Radius : " << _Options._ConvexRadius << "\nConcave Radius : " << _Options._ConcaveRadius << "\n";
  write("Use Blend For Linear Zones : ", _Options._UseBlendForLinearZones);
  write("Fit Trim Ribbon : ", _Options._FitTrimRibbon);
  write("Use Enhanced Hard Zones Management : ", _Options._UseEnhancedHardZonesManagement);
  write("Preview Only : ", _Options._PreviewOnly);
  write("DoNotForceParanoidMode : ", _Options._DoNotForceParanoidMode);
  write("FirstFilletThrow : ", _Options._FirstFilletThrow);
  writeCheck("CurvatureCheck : ", _Options._CurvatureCheck, _Options._CurvatureCheckRadius);
  writeCheck("FatalCurvatureCheck : ", _Options._FatalCurvatureCheck, _Options._FatalCurvatureCheckRadius);
}

int ZorTopAutoFilletImpl::CheckOutput(ZorQelOutput& ioReport) {
  const bool isThere = _Operator && _Operator->GetResult();
  ioReport << (isThere ? "   BodyResult existence : OK\n" : "<** No Result\n   BodyResult existence : KO\n");
  // Without a result the base class is not asked at all, and 2 is returned.
  return isThere ? ZorExtTopOperator::CheckOutput(ioReport) : 2;
}

// Names each missing body before the closing KO line, so a report can show that both are absent.
static bool AreBothThere(const ZorBody* iResult, const ZorBody* iExpected, const char* iCheck, ZorQelOutput& ioReport) {
  if (iResult && iExpected) return true;
  if (!iResult) ioReport << "<** No computed result\n";
  if (!iExpected) ioReport << "<** No expected result to compared with result\n";
  ioReport << "   " << iCheck << " : KO\n";
  return false;
}

bool ZorTopAutoFilletImpl::ValidateRestrictedMapping(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) {
  if (!iRecorded) {
    ZorQelnull();
    return false;
  }
  const ZorBody *const expected = iRecorded->GetOutputBody(), *const result = _Operator ? _Operator->GetResult() : nullptr;
  if (!AreBothThere(result, expected, "BodyMapping", ioReport)) return false;
  // Read once per process, like the switch at the top. It is the allowed difference in the number
  // of edges, not a length: with 2, a result of 14 sharp edges passes against a reference of 12,
  // and one of 15 fails.
  static const int tolerance = ZorMathDebug::_integerGetEnv("ZorAutoFilletRestrictedMappingTolerance");
  const ZorTopOracle oracle(GetTopData()->GetSoftwareConfiguration(), ZorGetTolerance(GetFactory()), nullptr, nullptr);
  const ZorAutoBaseUtilities utilities(const_cast<ZorTopOracle*>(&oracle), nullptr);
  const int found = utilities.CountSharpEdges(result), wanted = utilities.CountSharpEdges(expected);
  ioReport << "   Reference Body Tag : " << expected->GetPersistentTag() << "\nNumber of sharp edges in result = " << found
           << "\nNumber of sharp edges in reference = " << wanted << "\n";
  return std::abs(found - wanted) <= tolerance;
}

void ZorTopAutoFilletImpl::AddDeclarativeManifoldAgents(ZorManifoldsManager& ioManager, const ZorListPtr<ZorBody>& iBodies,
                                                        ZorBody* iBody, ZorQelJournalList* iJournal) {
  if (!GetFactory()) return ZorQelnull();
  // The creator below gets a single radius, so nothing is declared when convex and concave radius
  // differ by more than the length tolerance. This is a normal case and is not reported.
  if (std::abs(_Options._ConvexRadius - _Options._ConcaveRadius) > ZorGetTolerance(GetFactory()).Length()) return;
  constexpr int ofItsOwnDimension = -2;
  ZorTopJournalSpy spy(GetTopData()->GetSoftwareConfiguration());
  spy.SetLookedUpDimension(ofItsOwnDimension);
  spy.SetFollowOnlyUsingModifyOrders(true);  // fillets are made of the faces beside them
  auto creator = std::make_unique<ZorFilletManifoldCreator>(_Options._ConvexRadius);
  creator->SetCellFollower(std::make_unique<ZorQelJournalCellFollower>(iBodies, iBody, iJournal, spy));
  ioManager.AddAgent(std::move(creator));
}

static const ZorVLXAutoBaseCheckData* GetCheckData(const ZorBody* iBody) {
  return static_cast<const ZorVLXAutoBaseCheckData*>(iBody->GetAttribute(ZorVLXAutoBaseCheckData::GetId()));
}

bool ZorTopAutoFilletImpl::ValidateCheckData(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) {
  if (!iRecorded) {
    ZorQelnull();
    return false;
  }
  const ZorBody *const expected = iRecorded->GetOutputBody(), *const result = _Operator ? _Operator->GetResult() : nullptr;
  if (!AreBothThere(result, expected, "VLXCheckData", ioReport)) return false;
  const ZorVLXAutoBaseCheckData *const counted = GetCheckData(result), *const recorded = GetCheckData(expected);
  // A result without check data fails even if the recorded body has none either.
  if (!counted) return false;
  // Stands in for check data that the recorded body lacks, so the result is then compared with
  // default counts instead of being accepted unseen.
  const ZorVLXAutoBaseCheckData nothing;
  if (!(recorded ? *recorded : nothing).CheckResultCheckData(*counted, result->GetFactory())) return false;
  ioReport << "   VLXCheckData : OK\n";
  return true;
}

const ZorString& ZorTopSwitchAutoFilletImpl::GetOperatorId() const { return ZorOperatorIds::TopAutoFillet; }

int ZorTopSwitchAutoFilletImpl::RunOperator() {
  SetResult(nullptr);  // of an earlier run
  ZorAUTOOPDEBUG::Init();
  // Plain means a full run, without partings, on a body that has no skin. A missing body is not
  // plain, which also keeps HasSkin from deciding for it.
  const bool isPlain = !_Options._PreviewOnly && _Options._PartingElements.Size() == 0 && _InputBody && !HasSkin(_InputBody);
  // A forced first version always leads to the single operator. Otherwise a plain input goes to
  // the meta operator, and any other, such as a skin or a preview, goes to the single one unless
  // ShowEdgesBetweenTwoSmoothSkins is on.
  const bool isSingle = _Options._AutoFilletV1 || (!isPlain && !ZorAUTOOPDEBUG::ShowEdgesBetweenTwoSmoothSkins());
  std::unique_ptr<ZorTopAutoFillet> fillet;
  if (isSingle)
    fillet.reset(ZorCreateTopSingleAutoFillet(GetFactory(), GetTopData(), _InputBody, _Options._ConvexRadius,
                                              _Options._ConcaveRadius, this));
  else
    fillet.reset(ZorCreateTopMetaAutoFillet(GetFactory(), GetTopData(), _InputBody, _Options._ConvexRadius,
                                            _Options._ConcaveRadius, this));
  // Range used when GetParentProgressBar leaves the values alone; the chosen operator gets the
  // whole range, as it does all the work.
  double from = 0, to = 100;
  GetParentProgressBar(from, to);
  Prepare(*fillet, from, to);
  const int code = fillet->Run();
  // Done whatever the code says, so warnings and scans of a run that failed reach the caller as
  // well.
  TakeOver(*fillet);
  return code;
}
