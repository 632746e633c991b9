/*
 * Finds the geodesic between two points on a shell and turns it into a wire that may run on past
 * both points. A run places the points on the shell, searches from one end and, if the way found
 * looks too long, from the other, then aims the last leg, extends the path and builds the wire.
 * The direction, length and sense found stay in the operator for GetInit, and SetInit can supply
 * them as a first guess. The run's journal is kept apart until GetResult passes it on. Points,
 * support, lengths and an optional tolerance are what a replay restores.
 */
#include "Registration/ZorBrindleLoad.h"
#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorCreateGeodesicLinePtPt.h"
#include "ZorShellTools.h"
#include "ZorSkinWays.h"
#include "geodesic/ZorSketchGeodesic.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorQelJournal.h"

static constexpr char Catalog[] = "ZorTopologicalOperators";

namespace {
struct GeodesicRecord {
  double Length1 = 0, Length2 = 0;
  void Fields(ZorRecordFields& ioFields) { ioFields(Length1, Length2); }
};
// Of geodesics whose tolerance was set.
struct ToleratedGeodesicRecord : GeodesicRecord {
  // Goes up when a field is added; Fields has to ask for the version before it touches that field,
  // so that shorter records stay readable.
  static constexpr short Version = 2;
  double Tolerance = 0;
  void Fields(ZorRecordFields& ioFields) {
    GeodesicRecord::Fields(ioFields);
    if (ioFields.GetVersion() >= 2) ioFields(Tolerance);
  }
};

class ZorTopGeodesicPtPtVq11 final : public ZorTopGeodesicPtPt {
 public:
  ZorTopGeodesicPtPtVq11(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iStart, ZorBody* iEnd, ZorBody* iSupport)
      : ZorTopGeodesicPtPt(iFactory, iTopData), _StartPoint(iStart), _EndPoint(iEnd), _Support(iSupport) {}

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopGeodesicPtPt; }
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int RunOperator() override;
  using ZorTopGeodesicPtPt::GetResult;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  int SetInit(const ZorMathVector* iDirection, double iLength, int iSense) override {
    if (!iDirection) ZorRaise(ZorErrors::TopOpInNull);
    _Direction = *iDirection;
    _Length = iLength;
    _Sense = iSense;
    _IsInitGiven = true;
    return 0;
  }
  // After a run this yields the values the search arrived at, which replace those passed to
  // SetInit.
  int GetInit(ZorMathVector* oDirection, double* oLength, int* oSense) override {
    if (!oDirection || !oLength || !oSense) ZorRaise(ZorErrors::TopOpInNull);
    *oDirection = _Direction;
    *oLength = _Length;
    *oSense = _Sense;
    return 0;
  }
  int SetLengths(double iLength1, double iLength2) override {
    _Length1 = iLength1;
    _Length2 = iLength2;
    return 0;
  }
  int SetTolerance(double iTolerance) override;

 private:
  // A point as it lies on the shell, with each face it was found on: a point on a shared edge can
  // have several places.
  struct Place {
    ZorMathPoint Point;
    std::vector<ZorPlaceOnFace> OnFaces;
  };
  Place Locate(ZorBody* iPoint) const;
  std::vector<ZorGeodesicShot> Solve(const ZorGeodesicWalker& iWalker, const Place& iFrom, const Place& iTo) const;

  ZorHandle<ZorBody> _StartPoint;
  ZorHandle<ZorBody> _EndPoint;
  ZorHandle<ZorBody> _Support;
  ZorHandle<ZorQelJournalList> _RunJournal;
  // Keeps the run's journal from being inserted twice when GetResult is called repeatedly.
  bool _IsJournalHandedOut = false;
  // Starts as true because there is no result to clear away before the first run.
  bool _IsResultHandedOut = true;
  ZorMathVector _Direction{0, 0, 0};
  double _Length = 0;
  // 1 means that the search goes from the end point to the start point; other values mean start to
  // end.
  int _Sense = 0;
  bool _IsInitGiven = false;
  double _Length1 = 0, _Length2 = 0;
  // Stays empty until SetTolerance is called, which also decides which record WriteInput writes.
  std::optional<double> _PointTolerance;
};
}  // namespace

// On the standard output, between lines of stars, when the debug switch is on.
template <class... Text>
static void Trace(const Text&... iText) {
  if (!ZorSwitch.DebugGeodesicPtPtOp) return;
  static constexpr char frame[] = "*****************************************\n";
  ZorQelOutput& out = ZorQelOutput::GetOut();
  out << frame;
  (out << ... << iText) << "\n" << frame;
}

int ZorTopGeodesicPtPtVq11::SetTolerance(double iTolerance) {
  const auto limits = ZorHandle<ZorQelInternalTol>::Adopt(ZorGetQelInternalTol(GetFactory()));
  // Written as a negated range so that a NaN is refused too. Zero is accepted, since Locate does
  // not go below the resolution anyway.
  if (!(iTolerance >= 0 && iTolerance <= limits->GetLargest())) ZorRaise(ZorErrors::TopOpInGeodesicPtPt_ERR_7115);
  _PointTolerance = iTolerance;
  return 0;
}

// Finds where a point body lies on the support. It raises if there is no such place, so callers
// can rely on OnFaces having a first entry.
ZorTopGeodesicPtPtVq11::Place ZorTopGeodesicPtPtVq11::Locate(ZorBody* iPoint) const {
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(iPoint, vertex);
  if (!vertex) ZorRaise(ZorErrors::TopOpInNull);
  // A set tolerance can only widen the search: with a resolution of 0.001, a tolerance of 0 still
  // gives 0.001 and one of 0.1 gives 0.1.
  const double tolerance = std::max(_PointTolerance.value_or(0), GetFactory()->GetResolution());
  Place place{vertex->GetMathPoint(), ZorFindPlacesOnShell(_Support, vertex, &tolerance)};
  if (place.OnFaces.empty())
    ZorRaiseWithFigures(ZorErrors::TopOpInPtNotLyingOnShell_ERR_7042, {place.Point.X, place.Point.Y, place.Point.Z});
  // The line joins what lies on the shell.
  place.Point = place.OnFaces[0].Face->GetSurface()->EvalPoint(place.OnFaces[0].Param);
  return place;
}

std::vector<ZorGeodesicShot> ZorTopGeodesicPtPtVq11::Solve(const ZorGeodesicWalker& iWalker, const Place& iFrom,
                                                           const Place& iTo) const {
  const double resolution = GetFactory()->GetResolution();
  // A first guess is tried only if it has both a direction and a positive length. If refining it
  // fails, control falls through to the full search.
  if (_IsInitGiven && _Direction.Norm() > 0 && _Length > 0)
    if (const auto shot = ZorRefineGeodesicShot(iWalker, {_Direction, _Length, iFrom.OnFaces[0]}, iTo.Point, resolution))
      return {*shot};
  return ZorFindGeodesic(iWalker, _Support, iFrom.OnFaces, iTo.Point, resolution);
}

// What a way over a coarse mesh may be too short, as a share.
static constexpr double CoarseError = 0.03;

static double LengthOfWay(const std::vector<ZorGeodesicShot>& iLegs) {
  // No legs count as infinitely long, so a failed search loses against any way found from the
  // other end.
  if (iLegs.empty()) return ZorMathInfinite;
  double length = 0;
  for (const ZorGeodesicShot& leg : iLegs) length += leg.Length;
  return length;
}

// The last leg leads to the point, also when errors added up on the way round corners.
static void AimAt(const ZorGeodesicWalker& iWalker, const ZorMathPoint& iPoint, double iResolution,
                  std::vector<ZorGeodesicShot>& ioLegs) {
  // Runs the legs without extension and measures the gap at their end. The negated comparison also
  // treats a NaN distance as a miss.
  const auto isMissed = [&] { return !(ZorExtendGeodesic(iWalker, ioLegs, 0, 0).End.DistanceTo(iPoint) <= iResolution); };
  if (!isMissed()) return;
  // Only the last leg is replaced, since changing an earlier one would move the start of all that
  // follow. The legs must not be empty here.
  if (const auto shot = ZorRefineGeodesicShot(iWalker, ioLegs.back(), iPoint, iResolution)) ioLegs.back() = *shot;
  if (isMissed()) ZorRaise(ZorErrors::TopOpInLineGeodesicPtPt_ERR_7100);
}

int ZorTopGeodesicPtPtVq11::RunOperator() {
  // A result nobody fetched still belongs to the operator and is removed before a new run; one
  // that was handed out is the caller's and is left alone.
  if (!_IsResultHandedOut) GetFactory()->Remove(_Result, 1);
  _Result = nullptr;
  _IsResultHandedOut = false;
  _RunJournal = nullptr;
  _IsJournalHandedOut = false;

  const Place start = Locate(_StartPoint), end = Locate(_EndPoint);
  // With both points in one place there is no direction to start from.
  if (start.Point.DistanceTo(end.Point) <= GetFactory()->GetResolution()) ZorRaise(ZorErrors::TopOpInNotLyingOn);
  const ZorGeodesicWalker walker(_Support);
  const auto solve = [&](int sense) { return sense == 1 ? Solve(walker, end, start) : Solve(walker, start, end); };
  std::vector<ZorGeodesicShot> legs = solve(_Sense);
  // From the other end the way may be seen that corners hide from this one.
  const double length = LengthOfWay(legs);
  // The straight distance is the cheap test and comes first: for points 100 apart, a way of 102 is
  // accepted at once. A way of 150 is then held against the mesh way; if that is 140, the bound is
  // 144.2 and the other end is tried. If no way hangs together both sides are infinite, and the
  // second search is skipped.
  if (length > start.Point.DistanceTo(end.Point) * (1 + CoarseError) &&
      length > ZorSkinWays::Of(_Support)->Find(start.Point, end.Point).Length * (1 + CoarseError)) {
    const int otherSense = _Sense == 1 ? 0 : 1;
    std::vector<ZorGeodesicShot> others = solve(otherSense);
    // On a tie the first way stays, and with it the sense.
    if (LengthOfWay(others) < length) {
      legs = std::move(others);
      _Sense = otherSense;
    }
  }
  const bool isFromEnd = _Sense == 1;
  if (legs.empty()) {
    Trace("GeodesicPtPt->No Solution Found");
    // Tells the two failures apart: the points are connected over the shell but no geodesic was
    // found, or there is no connection at all.
    const bool hangsTogether = ZorSkinWays::Of(_Support)->Find(start.Point, end.Point).Length < ZorMathInfinite;
    ZorRaise(hangsTogether ? ZorErrors::TopOpInLineGeodesicPtPt_ERR_7100 : ZorErrors::TopOpInLineGeodesicPtPt_ERR_7101);
  }
  // Direction and length are noted before AimAt may replace the last leg, so they describe the way
  // as the search found it.
  _Direction = legs.front().Direction;
  _Length = LengthOfWay(legs);
  Trace("GeodesicPtPt->Recuperation longueur et init\nGeodesicPtPt-> Longueur de la geodesique = ", _Length,
        "\nGeodesicPtPt-> Derniere Init calculee    = ", _Direction.X, " ", _Direction.Y, " ", _Direction.Z);

  AimAt(walker, isFromEnd ? start.Point : end.Point, GetFactory()->GetResolution(), legs);
  // The lengths trade places when the legs begin at the end point, so that the first length stays
  // with the start point.
  ZorGeodesicPath path = ZorExtendGeodesic(walker, legs, isFromEnd ? _Length2 : _Length1, isFromEnd ? _Length1 : _Length2);
  if (path.IsEndless) ZorRaise(ZorErrors::TopOpInLineGeodesicPtPt_ERR_7100);
  // The line runs from the start point to the end point, whichever way it was found.
  if (isFromEnd) ZorReversePieces(path.Pieces);
  // For a way of 100 with lengths 10 and 5, 115 is wanted; a path of 112 brings the warning below,
  // but the wire is still built.
  const double wanted = _Length + std::max(_Length1, 0.0) + std::max(_Length2, 0.0);
  if (path.Length < wanted - GetFactory()->GetResolution())  // the shell ends before the extension does
    AppendWarning(ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis("TopOpInGeodesicPtPt_ERR_7116", Catalog)));
  ZorTopData silent = GetTopData()->GetSilentCopy();
  SetResult(ZorCreateWireOfPath(GetFactory(), &silent, path));
  _RunJournal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  ZorReportWireOnShell(_Result, _Support, _RunJournal, _Length1, _Length2);
  return 0;
}

// The journal of the run goes to one receiver only: the one passed in if there is one, otherwise
// the operator's own.
ZorBody* ZorTopGeodesicPtPtVq11::GetResult(ZorQelJournalList* iJournal) {
  _IsResultHandedOut = true;
  const auto handOut = [&](ZorQelJournalList* journal) {
    if (!journal || !_RunJournal || _IsJournalHandedOut) return;
    _RunJournal->AddRef();  // the receiving journal takes this reference over
    journal->InsertJournal(_RunJournal);
    _IsJournalHandedOut = true;
  };
  if (iJournal != GetJournal()) handOut(iJournal);
  handOut(GetJournal());
  return ZorTopGeodesicPtPt::GetResult(iJournal);
}

void ZorTopGeodesicPtPtVq11::RequireDefinitionOfInputAndOutputObjects() {
  // The loader fetches these as inputs 1, 2 and 3, so the order here must not change on its own.
  for (ZorBody* input : {_StartPoint, _EndPoint, _Support}) AddInputBody(input, ZorPlainInput);
  ZorTopGeodesicPtPt::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopGeodesicPtPtVq11::WriteInput(ZorQelStream& ioStream) {
  ZorTopGeodesicPtPt::WriteInput(ioStream);
  const GeodesicRecord record{_Length1, _Length2};
  // Without a tolerance the shorter record is written, and the loader then leaves the tolerance
  // unset instead of setting it to 0.
  if (_PointTolerance)
    ZorWriteRecord(ioStream, ToleratedGeodesicRecord{record, *_PointTolerance});
  else
    ZorWriteRecord(ioStream, record);
}

void ZorTopGeodesicPtPtVq11::Dump(ZorQelOutput& ioOutput) {
  const auto tagOf = [](const ZorBody* body) { return body ? body->GetPersistentTag() : 0; };
  ioOutput << "Operator ZorTopGeodesicPtPt\n";
  ZorTopGeodesicPtPt::Dump(ioOutput);
  ioOutput << "- Start Point : " << tagOf(_StartPoint) << "\n- End Point : " << tagOf(_EndPoint)
           << "\n- Support : " << tagOf(_Support) << "\n- Length1 : " << _Length1 << "\n- Length2 : " << _Length2 << "\n";
}

ZorTopGeodesicPtPt* CreateGeodesicLinePtPt(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iStart, ZorBody* iEnd,
                                           ZorBody* iSupport) {
  ZorTopCheckType::IsBodyOneDimensionValid(iStart, 0, 0, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(iEnd, 0, 0, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(iSupport, 2, 2, 1);
  return new ZorTopGeodesicPtPtVq11(iFactory, iTopData, iStart, iEnd, iSupport);
}
ZorTopGeodesicPtPt* ZorCreateGeodesicLinePtPt(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iStart, ZorBody* iEnd,
                                              ZorBody* iSupport) {
  return CreateGeodesicLinePtPt(iFactory, iTopData, iStart, iEnd, iSupport);
}

ZorTopGeodesicPtPt* ZorLoadTopGeodesicPtPt(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  ToleratedGeodesicRecord record;
  const int version = ZorReadRecord(ioStream, record);
  if (!version || !base.IsInModel(record.Length1) || !base.IsInModel(record.Length2)) {
    ZorQelnull();
    return nullptr;
  }
  // Held by a unique_ptr because SetTolerance raises on a value out of range, and the operator
  // would otherwise leak.
  std::unique_ptr<ZorTopGeodesicPtPt> loaded(
      ZorCreateGeodesicLinePtPt(base.Factory, &base.TopData, base.GetInputBody(1), base.GetInputBody(2), base.GetInputBody(3)));
  loaded->SetLengths(record.Length1, record.Length2);
  if (version >= 2) loaded->SetTolerance(record.Tolerance);
  base.Restore(loaded.get());
  return loaded.release();
}
