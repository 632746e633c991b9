/*
 * Joins the curves of successive edges of each wire in a body and builds a new body of wires with
 * fewer edges. RunOperator passes the wires one by one to Concatenate, which reads the chain of
 * curves, has it joined, builds the wire from the outcome and lets Report note which old edges and
 * vertices the new ones come from. The notes gather in a journal of the operator's own, which
 * GetResult passes to the caller's list. Tolerance, mode and surface have to be set before the
 * run, while gap and angle are filled by it. WriteInput and the load function at the end share one
 * record for the options.
 */
#include "ZorTopConcatenateCrvOperator.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "build/ZorTopWire.h"
#include "curves/ZorConcatenationCurve.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"

ZorCell* ZorTopConcatenateCrvOperator::GetDescendant(ZorCell*) { return nullptr; }

namespace {

struct CurvesRecord {
  double Tolerance = 0;
  int Mode = 0;
  // Writing and reading both go through this call, so the order of the fields is the layout of the
  // stored record.
  void Fields(ZorRecordFields& ioFields) { ioFields(Tolerance, Mode); }
};

class ZorTopConcatenateCrvOperatorVq5 final : public ZorTopConcatenateCrvOperator {
 public:
  ZorTopConcatenateCrvOperatorVq5(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire)
      : ZorTopConcatenateCrvOperator(iFactory, iTopData), _Wire(iWire), _Tolerance(iFactory->GetResolution()) {}

  int SetTolerance(double iTolerance) override {
    _Tolerance = iTolerance;
    return 0;
  }
  int SetUnderlyingSurface(ZorSurface* iSurface) override {
    // A null surface is stored too and takes an earlier one away, though the answer is then 1.
    _Surface = iSurface;
    return iSurface ? 0 : 1;
  }
  double GetConcatenationOutput1(double& oLargestGap) override { return oLargestGap = _LargestGap; }
  double GetConcatenationOutput2(double& oLargestAngle) override { return oLargestAngle = _LargestAngle; }
  void SetConcatenationMode(int iMode) override { _Mode = iMode; }

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopConcatenateCrvOperator; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int RunOperator() override;
  ZorBody* GetResult() override { return GetResult(nullptr); }
  ZorBody* GetResult(ZorQelJournalList* iJournal) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;

 private:
  std::vector<ZorLimitedCurve> ReadChain(const ZorDomain* iWire) const;
  ZorTemporary<ZorBody> Concatenate(const ZorDomain* iWire);
  void Report(const ZorWire* iWire, const ZorWire* iResult, const std::vector<ZorConcatenationCurve::Result>& iCurves);

  ZorHandle<ZorBody> _Wire;
  ZorSurface* _Surface = nullptr;
  double _Tolerance;
  int _Mode = 0;
  double _LargestGap = 0, _LargestAngle = 0;
  ZorHandle<ZorQelJournalList> _Journal;  // of the last run
};

// Gives one curve per edge in the order of the wire. Report relies on this, as it uses the source
// numbers of the joined curves as places in the list of edges.
std::vector<ZorLimitedCurve> ZorTopConcatenateCrvOperatorVq5::ReadChain(const ZorDomain* iWire) const {
  std::vector<ZorLimitedCurve> chain;
  for (int i = 1; i <= iWire->GetNumberOfCells(); i++) {
    short inWire = 1;
    ZorEdge* edge = static_cast<ZorEdge*>(iWire->GetCell(i, &inWire));
    ZorLimitedCurve curve = ZorDirectedEdge{edge, inWire}.GetCurve();
    // With an underlying surface, the call replaces curve, limits and orientation by those found
    // for that surface. An edge without a curve, or one for which this fails, ends the run with an
    // error.
    if (!curve.Curve || (_Surface && ZorTopBasicTools::GetCurveOfWireEdge(iWire, i, _Surface, edge, curve.Curve, curve.Limits,
                                                                          curve.Orientation) != 0))
      ZorRaise(ZorErrors::TopOpInC2ConcatenateInvalidCurve_ERR_6350);
    chain.push_back(curve);
  }
  return chain;
}

int ZorTopConcatenateCrvOperatorVq5::RunOperator() {
  if (!_Wire || _Wire->GetNumberOfDomains() == 0) return 1;
  // All domains are checked before anything is built.
  for (int i = 1; i <= _Wire->GetNumberOfDomains(); i++)
    if (_Wire->GetDomain(i)->GetDimension() != 1) ZorRaise(ZorErrors::TopOpInNonWireBody_ERR_5009);

  // Each run starts a new journal, or none if the caller wants none; Concatenate and GetResult
  // test for it.
  _Journal = GetJournal() ? ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()))
                          : nullptr;
  // The body stays a temporary until release, so that a wire that fails leaves no result set.
  ZorTemporary<ZorBody> result(GetFactory()->CreateBody());
  for (int i = 1; i <= _Wire->GetNumberOfDomains(); i++) {
    const ZorTemporary<ZorBody> whole = Concatenate(_Wire->GetDomain(i));
    if (!whole) return 1;
    result->AddDomain(whole->GetDomain(1));
  }
  if (_Journal) _Journal->ReportCopy(ZorQelJournal::Copy, _Wire, result.get());
  SetResult(result.release());
  // Passes the journal on to the caller's list as part of the run; without a list it only reads
  // the result.
  GetResult(GetJournal());
  return 0;
}

ZorTemporary<ZorBody> ZorTopConcatenateCrvOperatorVq5::Concatenate(const ZorDomain* iWire) {
  const std::unique_ptr<ZorConcatenationCurve> concatenation(ZorCreateConcatenationCurve(GetFactory(), ReadChain(iWire)));
  if (!concatenation) return nullptr;
  concatenation->SetTolerance(_Tolerance);
  if (_Mode != 0) concatenation->MakeOneCurve();
  concatenation->SetSurface(_Surface);
  const int code = concatenation->Run();
  // Read before the code is tested, so gap and angle can be asked for after a failed run too.
  _LargestGap = concatenation->GetLargestGap();
  _LargestAngle = concatenation->GetLargestAngle();
  if (code != 0) return nullptr;

  std::vector<ZorLimitedCurve> joined;
  std::vector<ZorTemporary<ZorCurve>> made;  // the wire keeps what it needs
  for (const ZorConcatenationCurve::Result& curve : concatenation->GetResults()) {
    joined.push_back(curve);
    // Only a curve joined from several sources is a temporary. With sources {0, 1} and {2} both
    // curves go into the wire, but only the first is held here.
    if (curve.Sources.size() > 1) made.emplace_back(curve.Curve);
  }
  // The builder works with a silent copy, since Report makes the entries for the new wire. The
  // copy is declared before the builder, which gets its address, and so outlives it.
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(GetFactory(), &silent, joined));
  // The edges follow one another already, however far the vertices of a real part bridge.
  wire->SetTolerance(ZorMathInfinite);
  wire->SetClosed(static_cast<const ZorWire*>(iWire)->IsClosed());
  wire->Run();
  ZorTemporary<ZorBody> whole(wire->GetResult());
  if (_Journal && whole)
    Report(static_cast<const ZorWire*>(iWire), static_cast<const ZorWire*>(whole->GetDomain(1)), concatenation->GetResults());
  return whole;
}

// Expects edge i of the new wire to come from curve i. With sources {0, 1} and {2}, the first new
// edge is reported from old edges 0 and 1, the second from old edge 2.
void ZorTopConcatenateCrvOperatorVq5::Report(const ZorWire* iWire, const ZorWire* iResult,
                                             const std::vector<ZorConcatenationCurve::Result>& iCurves) {
  const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(iWire), made = ZorGetDirectedEdges(iResult);
  for (std::size_t i = 0; i < made.size(); i++) {
    ZorQelJournal::Objects origins;
    for (const int source : iCurves[i].Sources) origins.Append(edges[static_cast<std::size_t>(source)].Edge);
    _Journal->ReportCreation(origins, made[i].Edge);
  }
  // Where the wire begins and ends, then the corners that were kept.
  const auto report = [&](ZorVertex* from, ZorVertex* to, int number) {
    // Number 0 stands for a kept corner and gives an entry without info; 1 marks the begin of the
    // wire and 2 its end.
    const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(number ? new ZorQelJournalInfo(number) : nullptr);
    _Journal->ReportCreation(from, to, info);
  };
  ZorVertex *first = nullptr, *last = nullptr, *newFirst = nullptr, *newLast = nullptr;
  iWire->GetExtremities(first, last);
  iResult->GetExtremities(newFirst, newLast);
  if (first && newFirst) report(first, newFirst, 1);
  if (last && newLast) report(last, newLast, 2);
  // A new edge begins where its first source begins. Place 0 is left out if the begin was reported
  // above; a wire without a first vertex has all its corners reported here.
  for (std::size_t i = newFirst ? 1 : 0; i < made.size(); i++)
    report(edges[static_cast<std::size_t>(iCurves[i].Sources.front())].GetFirstVertex(), made[i].GetFirstVertex(), 0);
}

ZorBody* ZorTopConcatenateCrvOperatorVq5::GetResult(ZorQelJournalList* iJournal) {
  ZorBody* const result = ZorTopConcatenateCrvOperator::GetResult(iJournal);
  if (!iJournal) return result;
  // A list is asked for, but the last run kept no journal, so there is nothing to give.
  if (!_Journal) return nullptr;
  _Journal->AddRef();  // the list takes one over
  iJournal->InsertJournal(_Journal);
  return result;
}

void ZorTopConcatenateCrvOperatorVq5::RequireDefinitionOfInputAndOutputObjects() {
  // The body is declared before the surface; the load function looks for the surface at place 2.
  AddInputBody(_Wire, ZorPlainInput);
  AddInputObject(_Surface, ZorPlainInput);
  ZorTopConcatenateCrvOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopConcatenateCrvOperatorVq5::WriteInput(ZorQelStream& ioStream) {
  ZorTopConcatenateCrvOperator::WriteInput(ioStream);
  // The record follows the data of the base class, and loading reads them in the same order.
  ZorWriteRecord(ioStream, CurvesRecord{_Tolerance, _Mode});
}

void ZorTopConcatenateCrvOperatorVq5::Dump(ZorQelOutput& ioOutput) {
  ZorTopConcatenateCrvOperator::Dump(ioOutput);
  ioOutput << "Operator that reduces the number of edges of a wire body\n- wire body : " << _Wire->GetPersistentTag() << "\n";
  if (_Surface) ioOutput << "- underlying surface : " << _Surface->GetPersistentTag() << "\n";
  ioOutput << "- tolerance : " << _Tolerance << "\n- one curve concatenation mode : " << _Mode << "\n";
}

}  // namespace

ZorTopConcatenateCrvOperator* ZorCreateTopConcatenateCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire) {
  // The constructor asks the factory for its resolution, so a missing factory has to be caught
  // here.
  return iFactory && iWire ? new ZorTopConcatenateCrvOperatorVq5(iFactory, iTopData, iWire) : nullptr;
}

ZorTopConcatenateCrvOperator* ZorLoadTopConcatenateCrvOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  // The tolerance is preset with the factory's resolution, as in a new operator. The test for the
  // factory comes only below, hence the 0.
  CurvesRecord record{.Tolerance = base.Factory ? base.Factory->GetResolution() : 0};
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  ZorTopConcatenateCrvOperator* const loaded =
      ZorCreateTopConcatenateCrvOperator(base.Factory, &base.TopData, base.GetInputBody(1));
  if (!loaded) return nullptr;
  loaded->SetTolerance(record.Tolerance);
  loaded->SetConcatenationMode(record.Mode);
  // With fewer than two objects there is no surface to set, and the operator works on the curves
  // in space.
  if (base.Second.Size() >= 2) loaded->SetUnderlyingSurface(dynamic_cast<ZorSurface*>(base.Second[2]));
  base.Restore(loaded);
  return loaded;
}
