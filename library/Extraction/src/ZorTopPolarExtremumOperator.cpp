/*
 * Finds where a planar wire has its smallest and largest radius and angle around an origin, and
 * builds a body from the places where each is reached. Creation checks the inputs and derives the
 * polar plane; a run then measures the wire in it and fills one result for each selected kind. The
 * getters hand out those bodies with their values and report in a journal what they come from. The
 * rest writes inputs and results to a stream, loads an operator from it, and compares a run with
 * the recorded one. Results, record and reference all go through the kinds in one fixed order.
 */
#include "ZorTopPolarExtremumOperator.h"

#include <array>
#include <optional>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorPolarWire.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

struct ExtremumInput {
  ZorMathVector PolarAxis;
  int Kind = AllPolarExtrema;
  int ReportModes[2] = {ZorQelJournal::Copy, ZorQelJournal::Copy};  // of the wire and the origin
  void Fields(ZorRecordFields& ioFields) { ioFields(PolarAxis, Kind, ReportModes); }
};
// Both lists run in parallel and hold the selected kinds alone, in the order of Kinds. With a
// single kind selected, each has one entry.
struct ExtremumOutput {
  ZorListPtrZorBody Bodies;
  std::vector<double> Values;
  void Fields(ZorRecordFields& ioFields) { ioFields(Bodies, Values); }
};

// Writing and reading a record both follow this order, and positions in the record depend on it.
constexpr std::array Kinds{MinPolarRadius, MaxPolarRadius, MinPolarAngle, MaxPolarAngle};
constexpr const char* Titles[] = {"", "Min radius", "Max radius", "Min angle", "Max angle"};
// Indexed by kind, as Titles is. The first entry serves Dump when all kinds are selected.
constexpr const char* Names[] = {"all values", "min radius", "max radius", "min angle", "max angle"};

class ZorTopPolarExtremumOperatorVq6 final : public ZorTopPolarExtremumOperator {
 public:
  ZorTopPolarExtremumOperatorVq6(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZocTopPolarExtremum iKind)
      : ZorTopPolarExtremumOperator(iFactory, iTopData), _Kind(iKind) {}
  ~ZorTopPolarExtremumOperatorVq6() override { ForgetResults(); }
  bool SetInputs(ZorBody* iWire, ZorBody* iShell, ZorBody* iOrigin, const ZorMathVector& iPolarAxis);

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopPolarExtremumOperator; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int IsTopological() const override { return 0; }
  int GivesBodyAsResult() override { return 0; }
  ZorBody* GetMinAngle(ZorQelJournalList* ioJournal, double& oValue) override { return Get(MinPolarAngle, ioJournal, oValue); }
  ZorBody* GetMaxAngle(ZorQelJournalList* ioJournal, double& oValue) override { return Get(MaxPolarAngle, ioJournal, oValue); }
  ZorBody* GetMinRadius(ZorQelJournalList* ioJournal, double& oValue) override { return Get(MinPolarRadius, ioJournal, oValue); }
  ZorBody* GetMaxRadius(ZorQelJournalList* ioJournal, double& oValue) override { return Get(MaxPolarRadius, ioJournal, oValue); }

  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void WriteOutput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;
  using ZorTopPolarExtremumOperator::DumpOutput;
  void DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int iVersion) override;
  int CheckOutput(ZorQelOutput& ioReport) override;
  bool ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int iVersion) override;

 private:
  struct Place {
    ZorPolarContact Contact;
    // Belongs to the result body, so places are dropped together with it in ForgetResults.
    const ZorDomain* Domain;  // in the result
  };
  struct Extremum {
    double Value = -1;
    ZorRemovable<ZorBody> Body;
    bool IsTaken = false;  // by the caller, whose body it is then
    std::vector<Place> Places;
  };
  // The defaults stay where the record has no value or no body for a kind.
  struct Recorded {
    double Value = -1;
    std::uint32_t Tag = 0;
    std::optional<ZorBodyFigures> Body;
  };

  bool IsSelected(ZocTopPolarExtremum iKind) const { return _Kind == AllPolarExtrema || _Kind == iKind; }
  ZorBody* Get(ZocTopPolarExtremum iKind, ZorQelJournalList* ioJournal, double& oValue);
  ZorDomain* Build(const ZorPolarContact& iContact, ZorBody* ioBody);
  void Report(const Place& iPlace, ZorQelJournalList* ioJournal) const;
  void ReportVertex(ZorVertex* iVertex, const ZorPolarContact& iContact, ZorQelJournalList* ioJournal) const;
  void ForgetResults();
  void ReadReference(ZorQelStream& ioStream);
  bool Compare(const Extremum& iResult, const Recorded& iRecorded, ZorQelOutput& ioReport) const;

  ZocTopPolarExtremum _Kind;
  ZorHandle<ZorBody> _Wire, _Shell, _Origin;
  ZorVertex* _OriginVertex = nullptr;
  ZorSurface* _Surface = nullptr;
  ZorMathVector _PolarAxis;
  ZorMathPlane _PolarPlane;                           // from the origin, its first direction along the axis
  // Indexed directly by kind, so the slot for AllPolarExtrema stays empty.
  std::array<Extremum, 5> _Results;                   // by kind
  std::optional<std::array<Recorded, 5>> _Reference;  // of the recorded run, once it is read
};

// False when something is missing.
bool ZorTopPolarExtremumOperatorVq6::SetInputs(ZorBody* iWire, ZorBody* iShell, ZorBody* iOrigin,
                                               const ZorMathVector& iPolarAxis) {
  // The wire must not be null, which the creating function checks beforehand. An empty wire, or a
  // missing or unsuitable shell or origin, gives false, but a domain that isn't one-dimensional
  // raises an error.
  if (iWire->GetNumberOfDomains() == 0) return false;
  for (int i = 1; i <= iWire->GetNumberOfDomains(); i++)
    if (iWire->GetDomain(i)->GetDimension() != 1) ZorRaise(ZorErrors::TopOpInNonWireBody_ERR_5009);
  ZorPlane* plane = nullptr;
  if (!iShell || !ZorTopBasicTools::CheckPlanarShell(GetTopData(), iShell, &plane, &_Surface)) return false;
  if (!iOrigin || !ZorTopBasicTools::GetPointOfVertexBody(iOrigin)) return false;
  ZorTopBasicTools::GetVertexOfBody(iOrigin, _OriginVertex);
  _Wire = iWire;
  _Shell = iShell;
  _Origin = iOrigin;
  _PolarAxis = iPolarAxis;

  const ZorMathPlane support = plane->GetMathPlane();
  // The origin may lie off the plane. Its projection is then the pole.
  const ZorMathPoint2D foot = support.Project(_OriginVertex->GetMathPoint());
  const ZorMathDirection& normal = support.GetNormal();
  // Takes away the part of the axis along the normal: with the normal (0, 0, 1), an axis (3, 0, 4)
  // becomes (3, 0, 0).
  ZorMathVector axis = iPolarAxis - normal * (iPolarAxis * normal);
  // The limit grows with the given axis, so its length doesn't matter, only its slant to the
  // plane. The negated comparison also catches a null axis, for which both sides are 0.
  if (!(axis.Norm() > ZorGetTolerance(GetFactory()).Length() * iPolarAxis.Norm())) {
    const int level = GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "PolarExtremum");
    // An axis along the normal gives no direction to count angles from. That is an error as soon
    // as angles are wanted, which includes asking for all kinds.
    if (_Kind != MinPolarRadius && _Kind != MaxPolarRadius && level >= ZorQelVersionLevel_PolarExtremum_DirectionCheck)
      ZorRaise(ZorErrors::TopOpInPolarExtremumDirPerpendicularToPlane_ERR_6651);
    axis = support.GetFirstDirection();  // radii are the same from any; older levels also count their angles from here
  }
  _PolarPlane = ZorMathPlane(support.EvalPoint(foot.X, foot.Y), axis, normal ^ axis);
  return true;
}

void ZorTopPolarExtremumOperatorVq6::ForgetResults() {
  for (Extremum& result : _Results) {
    // Bodies that a getter has handed out are the caller's and stay. The others are removed from
    // the factory, here and by way of the destructor.
    if (result.Body && !result.IsTaken) GetFactory()->Remove(result.Body, 1);
    result = {};
  }
}

int ZorTopPolarExtremumOperatorVq6::RunOperator() {
  // A repeated run starts afresh, and bodies not yet taken from the last one are gone afterwards.
  ForgetResults();
  const ZorPolarWire wire(_Wire, _Surface, _PolarPlane);
  if (wire.IsEmpty()) return 1;
  for (const ZocTopPolarExtremum kind : Kinds) {
    if (!IsSelected(kind)) continue;
    Extremum& result = _Results[kind];
    result.Value = wire.GetExtreme(kind);
    const std::vector<ZorPolarContact> contacts = wire.FindContacts(kind);
    // Stops at the first kind without a place. Kinds before it keep their bodies, and this one has
    // a value but no body.
    if (contacts.empty()) return 1;
    result.Body = GetFactory()->CreateBody();
    // Each contact becomes a domain of its own, so a smallest radius reached at two separate
    // places gives a body with two domains. The body is stored before it is filled, so that
    // ForgetResults finds it even if building raises an error.
    for (const ZorPolarContact& contact : contacts) result.Places.push_back({contact, Build(contact, result.Body)});
    if (GetFreezeMode() == 1)
      FreezeZorBody(result.Body);
    else
      result.Body->Complete(1, "ZorTopPolarExtremumOperatorVq6", GetTopData());
  }
  return 0;
}

// Cells of their own on the wire's curves.
ZorDomain* ZorTopPolarExtremumOperatorVq6::Build(const ZorPolarContact& iContact, ZorBody* ioBody) {
  ZorTopBuilder builder(GetFactory());
  // Receives the sense of the edge on its curve; -1 means that it runs against the curve's
  // parameters.
  short onCurve = 1;
  ZorEdgeCurve* const curve = iContact.Edge->GetEdgeCurve(&onCurve);
  const auto createVertex = [&](double param) {
    return builder.CreateVertex(GetFactory()->CreatePoint(curve, curve->CreateParam(param)));
  };
  ZorDomain* const domain = builder.CreateDomain(iContact.IsPoint() ? 0 : 1);
  ZorVertex* const low = createVertex(iContact.Low);
  if (iContact.IsPoint()) {
    domain->AddCell(low, 1);
  } else {
    const ZorCrvLimits whole = iContact.Edge->GetLimits();
    // One vertex closes the new edge only if the contact covers a closed edge entirely. A part of
    // a closed edge still needs two. The limits are compared exactly, so the contact has to carry
    // the edge's own values.
    const bool isClosed = iContact.Edge->GetStartVertex() == iContact.Edge->GetEndVertex() &&
                          whole.GetLow().GetValue() == iContact.Low && whole.GetHigh().GetValue() == iContact.High;
    std::pair start(low, iContact.Low), end(isClosed ? low : createVertex(iContact.High), iContact.High);
    // Low and high follow the curve, start and end follow the edge. For a contact from 2 to 5 on
    // an edge against its curve, the new edge starts at 5 and ends at 2.
    if (onCurve == -1) std::swap(start, end);
    domain->AddCell(builder.CreateEdge(curve, onCurve, start.first, curve->CreateParam(start.second), end.first,
                                       curve->CreateParam(end.second)),
                    iContact.Orientation);
  }
  ioBody->AddDomain(domain);
  return domain;
}

ZorBody* ZorTopPolarExtremumOperatorVq6::Get(ZocTopPolarExtremum iKind, ZorQelJournalList* ioJournal, double& oValue) {
  // A kind that wasn't selected leaves the value untouched. One without a body still sets it, so
  // callers must look at the returned body before using the value.
  if (!IsSelected(iKind)) return nullptr;
  Extremum& result = _Results[iKind];
  // Angles come out as measured and may be negative, unlike in the record, where WriteOutput turns
  // them.
  oValue = result.Value;
  ZorBody* const body = result.Body;
  if (!body) return nullptr;
  // From here on ForgetResults leaves the body alone. A second call returns the same body, not
  // another copy.
  result.IsTaken = true;
  if (ioJournal) {
    ioJournal->ReportCopy(ZorQelJournal::Copy, _Wire, body);
    ioJournal->ReportCopy(ZorQelJournal::Copy, _Origin, body);
    for (const Place& place : result.Places) Report(place, ioJournal);
  }
  return body;
}

void ZorTopPolarExtremumOperatorVq6::Report(const Place& iPlace, ZorQelJournalList* ioJournal) const {
  auto* const ownJournal = new ZorQelJournalList(ioJournal->GetConfiguration());
  for (ZorVertex* vertex : iPlace.Domain->GetCells<ZorVertex>()) ReportVertex(vertex, iPlace.Contact, ownJournal);
  for (ZorEdge* edge : iPlace.Domain->GetCells<ZorEdge>()) {
    // An edge of the result comes from the origin's vertex and the wire's edge that it lies on.
    ZorQelJournal::Objects origins(_OriginVertex);
    origins.Append(iPlace.Contact.Edge);
    ownJournal->ReportCreation(origins, edge);
  }
  ioJournal->InsertJournal(ownJournal);
}

// At an end of the wire it comes from that vertex, at an inner one from the edges that meet there.
void ZorTopPolarExtremumOperatorVq6::ReportVertex(ZorVertex* iVertex, const ZorPolarContact& iContact,
                                                  ZorQelJournalList* ioJournal) const {
  ZorQelJournal::Objects origins(_OriginVertex);
  origins.Append(iContact.Edge);
  for (const int side : {0, 1}) {
    const ZorPolarContact::End end = iContact.GetEnd(side);
    // The vertices of the result are new ones, so an end of the wire's edge is recognised by its
    // position, within the resolution.
    if (end.Vertex->GetMathPoint().DistanceTo(iVertex->GetMathPoint()) > GetFactory()->GetResolution()) continue;
    // No next edge means that the wire ends here. The info tells which end it is: 1 for side 0, 2
    // for side 1.
    if (!end.Next) {
      ioJournal->ReportCreation(_OriginVertex, iVertex);
      const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(side + 1));
      ioJournal->ReportCreation(end.Vertex, iVertex, info);
      return;
    }
    // The list holds the origin's vertex and the contact's edge so far. The neighbour goes before
    // that edge at side 0 and after it at side 1. A closed edge that meets itself isn't entered
    // twice.
    if (end.Next != iContact.Edge) origins.Insert(side == 0 ? 2 : 3, end.Next);  // in the wire's order
    break;
  }
  // A place inside the edge matches neither end and arrives here with the origin's vertex and that
  // edge alone.
  ioJournal->ReportCreation(origins, iVertex);
}

void ZorTopPolarExtremumOperatorVq6::RequireDefinitionOfInputAndOutputObjects() {
  // Wire, origin, shell: loading takes the bodies back in this same order.
  AddInputBody(_Wire, ZorPlainInput);
  AddInputBody(_Origin, ZorPlainInput);
  AddInputBody(_Shell, ZorPlainInput);
  ZorTopPolarExtremumOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopPolarExtremumOperatorVq6::WriteInput(ZorQelStream& ioStream) {
  ZorTopPolarExtremumOperator::WriteInput(ioStream);
  // The report modes keep their default, Copy, so loading looks for these inputs in the second
  // list.
  ZorWriteRecord(ioStream, ExtremumInput{.PolarAxis = _PolarAxis, .Kind = _Kind});
}

void ZorTopPolarExtremumOperatorVq6::WriteOutput(ZorQelStream& ioStream) {
  ZorTopPolarExtremumOperator::WriteOutput(ioStream);
  ExtremumOutput output;
  for (const ZocTopPolarExtremum kind : Kinds) {
    if (!IsSelected(kind)) continue;
    const Extremum& result = _Results[kind];
    // A kind without a body still takes its position, so those after it don't move up.
    output.Bodies.Append(result.Body);
    // An angle of -1.5708 is recorded as 4.7124. Without a body the value is left as it is, so
    // that the default -1 isn't taken for an angle and turned.
    const bool isTurned = (kind == MinPolarAngle || kind == MaxPolarAngle) && result.Body && result.Value < 0;
    output.Values.push_back(isTurned ? result.Value + Zor2PI : result.Value);  // angles from 0 to 2 pi
  }
  ZorWriteRecord(ioStream, output);
}

// Keeps figures alone: the recorded bodies are gone with the stream.
void ZorTopPolarExtremumOperatorVq6::ReadReference(ZorQelStream& ioStream) {
  // Dumping and validating share one reference, and once it is there the stream isn't read again.
  if (_Reference) return;
  ExtremumOutput output;
  ZorReadRecord(ioStream, output);
  // Without a first body the record counts as unreadable, and _Reference stays empty for the
  // callers to report.
  if (!output.Bodies.GetOrNull(1)) return;
  _Reference.emplace();
  int position = 0;
  for (const ZocTopPolarExtremum kind : Kinds) {
    if (!IsSelected(kind)) continue;
    Recorded& recorded = (*_Reference)[kind];
    // Values count from 0 and bodies from 1, hence the increment between the two. With all kinds
    // selected, the fourth reads value 3 and body 4. A record with too few values leaves the
    // default.
    if (static_cast<std::size_t>(position) < output.Values.size())
      recorded.Value = output.Values[static_cast<std::size_t>(position)];
    const ZorBody* const body = output.Bodies.GetOrNull(++position);
    if (!body) continue;
    recorded.Tag = body->GetPersistentTag();
    recorded.Body.emplace(*body);
  }
}

int ZorTopPolarExtremumOperatorVq6::CheckOutput(ZorQelOutput& ioReport) {
  int code = 0;
  for (const ZocTopPolarExtremum kind : Kinds) {
    // One selected kind without a body is enough for the code 2; otherwise it is 0.
    const bool isMissing = IsSelected(kind) && !_Results[kind].Body;
    if (isMissing) code = 2;
    if (isMissing)
      ioReport << "<** " << Titles[kind] << " body not computed\n";
    else
      ioReport << "- " << Names[kind] << " body : computed\n";
  }
  ioReport << "Check journal is not performed for this operator\n";
  return code;
}

bool ZorTopPolarExtremumOperatorVq6::Compare(const Extremum& iResult, const Recorded& iRecorded, ZorQelOutput& ioReport) const {
  const double resolution = GetFactory()->GetResolution();
  if (!iResult.Body || !iRecorded.Body) {
    ioReport << (iResult.Body ? "<** No expected result to compared with result\n" : "<** No computed result\n");
    return false;
  }
  const bool isSameBody = ZorBodyFigures(*iResult.Body).IsAlike(*iRecorded.Body, resolution);
  ioReport << (isSameBody ? "- check bodies : succeeded\n" : "<** BodiesMapping failed with Factory tolerance\n");
  // Recorded angles are a turn on where they are negative.
  const bool isAngle = &iResult == &_Results[MinPolarAngle] || &iResult == &_Results[MaxPolarAngle];
  const double difference = iResult.Value - iRecorded.Value;
  // Whole turns don't count between angles: -1.5708 against a recorded 4.7124 differs by -6.2832,
  // which leaves a remainder of 0.
  const bool isSameValue = std::abs(isAngle ? std::remainder(difference, Zor2PI) : difference) <= resolution;
  if (isSameValue)
    ioReport << "- check scalar : succeeded\n";
  else
    ioReport << "<** result and reference scalar are different (" << iRecorded.Value << " != " << iResult.Value << ")\n";
  return isSameBody && isSameValue;
}

bool ZorTopPolarExtremumOperatorVq6::ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int) {
  ReadReference(ioStream);
  if (!_Reference) {
    ioReport << "Cannot read the reference output\n;";
    return false;
  }
  bool isValid = true;
  for (const ZocTopPolarExtremum kind : Kinds) {
    if (!IsSelected(kind)) continue;
    ioReport << "Compare " << Names[kind] << " result with reference result : \n";
    // Compare stands first so that it runs, and reports, for later kinds even after one has
    // failed.
    isValid = Compare(_Results[kind], (*_Reference)[kind], ioReport) && isValid;
  }
  ioReport << "Journal mapping is not performed for this operator\n";
  return isValid;
}

void ZorTopPolarExtremumOperatorVq6::DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int) {
  ReadReference(ioStream);
  if (!_Reference) {
    ioOutput << "Unable to read reference output\n";
    return;
  }
  for (const ZocTopPolarExtremum kind : Kinds)
    if (IsSelected(kind))
      ioOutput << Titles[kind] << " reference result : \n- body result   : " << (*_Reference)[kind].Tag
               << "\n- scalar result : " << (*_Reference)[kind].Value << "\n";
}

void ZorTopPolarExtremumOperatorVq6::Dump(ZorQelOutput& ioOutput) {
  ZorTopPolarExtremumOperator::Dump(ioOutput);
  // Reads all three inputs without a check, which relies on SetInputs having succeeded; the
  // creating function hands out no other operators.
  ioOutput << "Operator that computes the polar extremums of a wire\n- wire body : " << _Wire->GetPersistentTag()
           << "\n- shell body : " << _Shell->GetPersistentTag() << "\n- vertex body : " << _Origin->GetPersistentTag()
           << "\n- polar axis : (" << _PolarAxis.X << ", " << _PolarAxis.Y << ", " << _PolarAxis.Z
           << ")\n- extremum type : " << Names[_Kind] << "\n";
}

}  // namespace

ZorTopPolarExtremumOperator* ZorCreateTopPolarExtremumOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                               ZorBody* iShell, ZorBody* iOrigin, const ZorMathVector& iPolarAxis,
                                                               ZocTopPolarExtremum iKind) {
  // The range of the kind matters because it later serves as an index into the results and names.
  if (!iFactory || !iWire || iKind < AllPolarExtrema || iKind > MaxPolarAngle) return nullptr;
  auto created = std::make_unique<ZorTopPolarExtremumOperatorVq6>(iFactory, iTopData, iKind);
  // The caller owns the operator. If the inputs are refused, or an error is raised on the way, it
  // is deleted here.
  return created->SetInputs(iWire, iShell, iOrigin, iPolarAxis) ? created.release() : nullptr;
}

ZorTopPolarExtremumOperator* ZorLoadTopPolarExtremumOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  ExtremumInput record;
  // The recorded kind is a plain integer and is checked before the cast to its type below.
  if (!base.Factory || !ZorReadRecord(ioStream, record) || record.Kind < AllPolarExtrema || record.Kind > MaxPolarAngle)
    return nullptr;

  // Inputs that were to be modified stand in the first list.
  int taken[2] = {0, 0};
  const auto takeBody = [&](bool isModified) {
    // Each list has its own count, from 1. With both modes Copy, wire, origin and shell are
    // entries 1, 2 and 3 of the second list; if the wire was to be modified, it is entry 1 of the
    // first, and the others are 1 and 2 of the second. The calls must therefore keep their order.
    // A missing entry or another type gives null, which creation refuses.
    return dynamic_cast<ZorBody*>((isModified ? base.First : base.Second).GetOrNull(++taken[isModified]));
  };
  ZorBody* const wire = takeBody(record.ReportModes[0] == ZorQelJournal::CopyModified);
  ZorBody* const origin = takeBody(record.ReportModes[1] == ZorQelJournal::CopyModified);
  ZorBody* const shell = takeBody(false);
  ZorTopPolarExtremumOperator* const loaded = ZorCreateTopPolarExtremumOperator(
      base.Factory, &base.TopData, wire, shell, origin, record.PolarAxis, static_cast<ZocTopPolarExtremum>(record.Kind));
  if (loaded) base.Restore(loaded);
  return loaded;
}
