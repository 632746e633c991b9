/*
 * Follows a chain of edges through a body from one given edge and delivers it as a wire in a new
 * body, with a diagnosis of why each end stopped. The setters must come before the run, which
 * turns their values into rules, lets ChooseStart pick the domain and the sense, and keeps the
 * ends of the chain in _Ends. Diagnoses, dumps, the written output and the validation all read
 * _Ends afterwards. For replay, the loader rebuilds an operator from a stream, and the recorded
 * diagnoses are held in _Reference for comparison with the new ones.
 */
#include "ZorTopEdgePropagation.h"

#include <cstdio>
#include <limits>
#include <optional>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorEdgeChain.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

namespace {

// Settings as they lie in the stream, after the part of the base class. Tolerances has no default,
// so whoever creates a record must fill it, also before reading.
struct PropagationInput {
  static constexpr short Version = 2;
  short OnlyFreeEdges = 0, Continuity = 0;
  double Tolerances[3];  // gap, turn, ratio of curvatures
  short HasReferenceFace = 0, Orientation = 1;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(OnlyFreeEdges, Continuity, Tolerances, HasReferenceFace);
    // A record of version 1 ends before this field, and Orientation then keeps its default of 1.
    if (ioFields.GetVersion() >= 2) ioFields(Orientation);
  }
};
// Diagnoses as they lie in the stream. Codes came with version 3 and values with version 4, so a
// record of version 3 leaves Values at zero and an older one fills nothing.
struct PropagationOutput {
  static constexpr short Version = 4;
  short Codes[2] = {0, 0};  // of the start and the end
  double Values[2] = {0, 0};
  void Fields(ZorRecordFields& ioFields) {
    if (ioFields.GetVersion() >= 3) ioFields(Codes);
    if (ioFields.GetVersion() >= 4) ioFields(Values);
  }
};

[[noreturn]] void RaiseInvalidInput() { ZorRaise(ZorErrors::TopOpIntInvalidInput); }

class ZorTopEdgePropagationVq3 final : public ZorTopEdgePropagation {
 public:
  ZorTopEdgePropagationVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorEdge* iEdge);

  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopEdgePropagation; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond, 4); }
  void SetReferenceFace(ZorFace* iFace, short iOrientation) override;
  void SetBoundaryMode(int iOnlyFreeEdges) override { _OnlyFreeEdges = iOnlyFreeEdges != 0; }
  // The value is stored unchecked; Dump has to clamp it before using it as an index.
  void SetContinuity(int iContinuity) override { _Continuity = iContinuity; }
  void SetTolerance(int iKind, const double& iTolerance) override;
  void GetDiagnoses(int (&oCodes)[2], double* oValues) override;

  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void WriteOutput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;
  void DumpOutput(ZorQelOutput& ioOutput) override;
  void DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int iVersion) override;
  bool ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int iVersion) override;

 private:
  using Ends = std::array<ZorChainEnd, 2>;
  bool HasLevel(int iLevel) const { return ZorTopCheckRibVersion(iLevel, GetTopData()->GetSoftwareConfiguration(), "") != 0; }
  // Lets const methods such as HasLevel and ChooseStart reach the accessor of the base class,
  // which is called here on a non-const object.
  ZorTopData* GetTopData() const { return const_cast<ZorTopEdgePropagationVq3*>(this)->ZorTopOperator::GetTopData(); }
  ZorDirectedEdge ChooseStart(ZorEdgeChainRules& ioRules) const;
  void Report(const ZorEdgeChain& iChain, const ZorDomain* iDomain, const ZorWire* iResult);
  void ReportExtremity(ZorVertex* iVertex, const ZorDomain* iDomain);
  static void DumpEnds(const Ends& iEnds, ZorQelOutput& ioOutput);
  void ReadReference(ZorQelStream& ioStream);

  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorEdge> _Edge;
  ZorHandle<ZorFace> _ReferenceFace;
  short _Orientation = 1;
  bool _OnlyFreeEdges = false;
  int _Continuity = 0;
  double _Tolerances[3];  // gap, turn, ratio of curvatures
  // Index 0 is the start and 1 the end; holds defaults until RunOperator has followed the chain.
  Ends _Ends;
  struct Reference {
    Ends Recorded;
    // False for a record of version 3, whose zeros in Value must not be compared.
    bool HasValues = false;
  };
  std::optional<Reference> _Reference;  // of the recorded run, once it is read
};

// The factory, body and edge are used without a null test, so ZorCreateTopEdgePropagation has to
// turn null pointers away first. The tolerances begin at the resolutions of the factory and a
// curvature ratio of 0.98, the same defaults that the loader gives its record.
ZorTopEdgePropagationVq3::ZorTopEdgePropagationVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorEdge* iEdge)
    : ZorTopEdgePropagation(iFactory, iTopData),
      _Body(iBody),
      _Edge(iEdge),
      _Tolerances{iFactory->GetResolution(), iFactory->GetResolution(1), 0.98} {
  if (iBody->GetFactory() != iFactory || iEdge->GetFactory() != iFactory || !iBody->Contains(iEdge)) RaiseInvalidInput();
}

// The face must belong to the body and have the edge on its boundary, which a side of 0 denies.
// The orientation must be 1 or -1, because ChooseStart multiplies by it.
void ZorTopEdgePropagationVq3::SetReferenceFace(ZorFace* iFace, short iOrientation) {
  _ReferenceFace = iFace;
  _Orientation = iOrientation;
  if (!iFace || (iOrientation != 1 && iOrientation != -1) || !_Body->Contains(iFace) || _Edge->GetSide(iFace) == 0)
    RaiseInvalidInput();
}

// Stores the value first and checks the range afterwards, so a value out of range raises an error
// and is still in force. The loader relies on this order. With a resolution of 0.001, kind 0
// accepts about 0.001 to 0.1; a gap of 0.5 is stored and then reported.
void ZorTopEdgePropagationVq3::SetTolerance(int iKind, const double& iTolerance) {
  const ZorTolerance& tolerance = ZorGetTolerance(GetFactory());
  const double slack = tolerance.Parameter(), resolution = GetFactory()->GetResolution();
  ZorMathInterval range;
  if (iKind == 0) range = {resolution - slack, 100 * resolution + slack};
  // The lower bound is half a degree, about 0.0087 radians, whatever the factory's angular
  // resolution; only the upper bound follows that resolution.
  if (iKind == 1) range = {ZorPI * 0.5 / 180 - slack, 10 * GetFactory()->GetResolution(1) + slack};
  // A ratio of exactly 1 lies inside, since the upper bound exceeds 1 by the relative tolerance.
  if (iKind == 2) range = {tolerance.Relative(), tolerance.Relative() + 1};
  if (iKind >= 0 && iKind <= 2) _Tolerances[iKind] = iTolerance;
  // Asked in the positive sense, so a NaN fails both comparisons and ends in the error.
  if (iTolerance >= range.Low && iTolerance <= range.High) return;
  char texts[4][32];
  std::snprintf(texts[0], sizeof texts[0], "%d", iKind);
  std::snprintf(texts[1], sizeof texts[1], "%g", iTolerance);
  std::snprintf(texts[2], sizeof texts[2], "%g", range.Low);
  std::snprintf(texts[3], sizeof texts[3], "%g", range.High);
  ZorRaise(ZorErrors::TopOpIntInvalidTolerance_ERR_8002, texts[0], texts[1], texts[2], texts[3]);
}

// oValues may be null when the codes are enough; otherwise it needs room for two values.
void ZorTopEdgePropagationVq3::GetDiagnoses(int (&oCodes)[2], double* oValues) {
  for (std::size_t side = 0; side < 2; side++) {
    oCodes[side] = _Ends[side].Code;
    if (oValues) oValues[side] = _Ends[side].Value;
  }
}

// Where the chain may go, and the sense in which it passes the edge.
ZorDirectedEdge ZorTopEdgePropagationVq3::ChooseStart(ZorEdgeChainRules& ioRules) const {
  // A body of wires has no faces to orient by. The first domain that holds the edge is followed,
  // in the sense in which it holds the edge.
  if (_Body->GetDimension() == 1) {
    for (int i = 1; i <= _Body->GetNumberOfDomains(); i++)
      if (const short orientation = _Body->GetDomain(i)->GetOrientation(_Edge)) {
        ioRules.Domain = _Body->GetDomain(i);
        return {_Edge, static_cast<short>(orientation == -1 ? -1 : 1)};
      }
    RaiseInvalidInput();
  }

  // On a shell the sense comes from a face. Without a reference face the edge must have exactly
  // one neighbour, since two would leave the choice open. An edge between two faces thus raises
  // 8000 without a reference face, and 8001 with one if only free edges are wanted.
  ZorListPtrZorFace faces;
  const int count = ZorTopTools::GetBnddFacesOnShell(_Edge, nullptr, _Body, faces);
  if (_ReferenceFace && !faces.Locate(_ReferenceFace)) RaiseInvalidInput();
  if (!_ReferenceFace && count != 1) ZorRaise(ZorErrors::TopOpIntRefFaceNeeded_ERR_8000);
  if (_OnlyFreeEdges && count == 2) ZorRaise(ZorErrors::TopOpIntInitialEdgeNotOnBorder_ERR_8001);
  ZorFace* const face = _ReferenceFace ? static_cast<ZorFace*>(_ReferenceFace) : faces[1];
  short inShell = 1;
  ioRules.Domain = ZorTopTools::GetShell(_Body, face, &inShell);
  ioRules.ReferenceFace = face;
  if (!ioRules.Domain) RaiseInvalidInput();
  // Maps everything except -1 to 1, so that an orientation of 0 can't wipe out the product below.
  const auto signOf = [](short orientation) { return orientation == -1 ? -1 : 1; };
  // Three senses multiply: the face in its shell, the wish of the caller, and the edge on the
  // face. A face reversed in the shell (-1), a wish of 1 and a side of -1 give 1, so the edge is
  // passed in its own direction.
  return {_Edge, static_cast<short>(signOf(inShell) * _Orientation * signOf(_Edge->GetSide(face)))};
}

int ZorTopEdgePropagationVq3::RunOperator() {
  ZorEdgeChainRules rules;
  rules.Body = _Body;
  rules.OnlyFreeEdges = _OnlyFreeEdges;
  rules.Continuity = _Continuity;
  rules.LargestGap = _Tolerances[0];
  rules.LargestTurn = _Tolerances[1];
  rules.LeastCurvatureRatio = _Tolerances[2];
  // These two rules depend on the software configuration, so the same input may give another chain
  // under another level.
  rules.ClosesAtOnce = HasLevel(ZorQelVersionLevel_PolarExtremum_MaxLimits);
  rules.ComparesCurvatures = HasLevel(ZorQelVersionLevel_EdgePropag_Curvature);
  // ChooseStart also fills in the domain and the reference face of the rules, so it must run
  // before ZorFollowEdges reads them.
  const ZorDirectedEdge start = ChooseStart(rules);
  const ZorEdgeChain chain = ZorFollowEdges(start, rules);
  _Ends = chain.Ends;

  ZorBody* const result = GetFactory()->CreateBody();
  auto* const wire = static_cast<ZorWire*>(result->CreateDomain(1));
  // The links keep the order and the sense in which the chain passed them. Report later asks this
  // wire for its extremities, so it must be filled by then.
  for (const ZorDirectedEdge& link : chain.Links) wire->AddCell(link.Edge, link.Orientation);
  result->AddDomain(wire);
  if (GetJournal()) Report(chain, rules.Domain, wire);
  SetResult(result);
  return 0;
}

// Tells the journal where the edges and the end vertices of the result come from. It uses the
// journal without a test, so the caller has to make sure that there is one.
void ZorTopEdgePropagationVq3::Report(const ZorEdgeChain& iChain, const ZorDomain* iDomain, const ZorWire* iResult) {
  const bool isWire = iDomain->GetDimension() == 1;
  for (const ZorDirectedEdge& link : iChain.Links) {
    ZorListPtrZorFace faces;
    // For a wire, or when only free edges are followed, the list stays empty and the edge is
    // reported as itself. Otherwise an edge between two faces of the shell is reported as created
    // from both.
    if (!isWire && !_OnlyFreeEdges)
      ZorTopTools::GetBnddFacesOnShell(link.Edge, static_cast<const ZorShell*>(iDomain), _Body, faces, 2);
    if (faces.Size() == 2)
      GetJournal()->ReportCreation(faces, link.Edge);
    else
      GetJournal()->Report(ZorQelJournal::Alone, link.Edge, link.Edge);
  }
  ZorVertex *first = nullptr, *last = nullptr;
  iResult->GetExtremities(first, last);
  // GetExtremities may leave a pointer null, and such an end isn't reported.
  for (ZorVertex* vertex : {first, last})
    if (vertex) ReportExtremity(vertex, iDomain);
}

// An end of the input is itself; any other one is where something was left out.
void ZorTopEdgePropagationVq3::ReportExtremity(ZorVertex* iVertex, const ZorDomain* iDomain) {
  ZorListPtrZorCell edges;
  TopologicalBasic::GetBnddCells(iVertex, _Body, edges);
  ZorQelJournal::Objects origins;
  if (iDomain->GetDimension() == 1) {
    ZorVertex *first = nullptr, *last = nullptr;
    static_cast<const ZorWire*>(iDomain)->GetExtremities(first, last);
    // From the non-manifold level on, an end of the input wire counts as itself only if a single
    // edge of the body meets there. Below that level every end of the wire does.
    const bool isAlone = !HasLevel(ZorQelVersionLevel_EdgePropag_NonManifold) || edges.Size() == 1;
    if ((iVertex == first || iVertex == last) && isAlone) {
      GetJournal()->Report(ZorQelJournal::Alone, iVertex, iVertex);
      return;
    }
    origins = edges;
  } else {
    const auto* const shell = static_cast<const ZorShell*>(iDomain);
    ZorListPtrZorFace around;
    for (ZorCell* edge : edges) {
      ZorListPtrZorFace faces;
      // Edges with fewer than two faces in the shell are preferred as origins, including those
      // with none. If each edge has two, the faces take their place: around an inner vertex where
      // four faces meet, four edges collect eight entries, which are four after the duplicates are
      // removed.
      if (ZorTopTools::GetBnddFacesOnShell(static_cast<ZorEdge*>(edge), shell, _Body, faces) < 2) origins.Append(edge);
      around.Append(faces);
    }
    around.RemoveDuplicates();
    if (origins.Size() == 0) origins = around;
  }
  GetJournal()->ReportCreation(origins, iVertex);
}

void ZorTopEdgePropagationVq3::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_Body, ZorPlainInput);
  AddInputObject(_Edge, ZorPlainInput);
  AddInputObject(_ReferenceFace, ZorPlainInput);
  ZorTopEdgePropagation::RequireDefinitionOfInputAndOutputObjects();
}

// The part of the base class goes first, because the loader reads it before it asks for this
// record.
void ZorTopEdgePropagationVq3::WriteInput(ZorQelStream& ioStream) {
  ZorTopEdgePropagation::WriteInput(ioStream);
  ZorWriteRecord(ioStream, PropagationInput{_OnlyFreeEdges,
                                            static_cast<short>(_Continuity),
                                            {_Tolerances[0], _Tolerances[1], _Tolerances[2]},
                                            _ReferenceFace != nullptr,
                                            _Orientation});
}

void ZorTopEdgePropagationVq3::WriteOutput(ZorQelStream& ioStream) {
  ZorTopEdgePropagation::WriteOutput(ioStream);
  ZorWriteRecord(ioStream, PropagationOutput{{static_cast<short>(_Ends[0].Code), static_cast<short>(_Ends[1].Code)},
                                             {_Ends[0].Value, _Ends[1].Value}});
}

// Both ValidateOutput and the dump of the recorded output come here, in either order. Once a
// record with diagnoses has been read, later calls leave the stream alone and use what is stored.
// A record below version 3 has no diagnoses and leaves _Reference empty.
void ZorTopEdgePropagationVq3::ReadReference(ZorQelStream& ioStream) {
  if (_Reference) return;
  PropagationOutput record;
  const int version = ZorReadRecord(ioStream, record, std::numeric_limits<short>::max());  // later ones begin alike
  if (version < 3) return;
  _Reference.emplace();
  _Reference->HasValues = version >= 4;
  for (const std::size_t side : {0, 1}) {
    _Reference->Recorded[side].Code = record.Codes[side];
    _Reference->Recorded[side].Value = record.Values[side];
  }
}

// Joins the verdict of the base class with the comparison of the diagnoses. Without recorded
// diagnoses the verdict of the base class stands.
bool ZorTopEdgePropagationVq3::ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int iVersion) {
  bool isValid = ZorTopEdgePropagation::ValidateOutput(ioStream, ioReport, iVersion);
  ReadReference(ioStream);
  if (!_Reference) return isValid;
  // Writes a line for each check, also after one has failed, while isValid can only go from true
  // to false.
  const auto judge = [&](bool iIsGood, const char* iWhat) {
    ioReport << (iIsGood ? " Valid " : " Invalid ") << iWhat << " \n";
    isValid = isValid && iIsGood;
  };
  const Ends& recorded = _Reference->Recorded;
  judge(_Ends[0].Code == recorded[0].Code, "start diagnosis");
  judge(_Ends[1].Code == recorded[1].Code, "end diagnosis");
  if (!_Reference->HasValues) return isValid;
  const auto isSame = [&](std::size_t side) {
    // The slack grows with the recorded value: at a relative tolerance of 0.001, a recorded 2
    // allows 0.002. A recorded 0 allows none, so the new value must be exactly 0.
    const double slack = std::abs(recorded[side].Value) * ZorGetTolerance(GetFactory()).Relative();
    return std::abs(_Ends[side].Value - recorded[side].Value) <= slack;
  };
  judge(isSame(0), "start diagnosis value");
  judge(isSame(1), "end diagnosis value");
  return isValid;
}

constexpr double ToDegrees(double iAngle) { return iAngle * 180 / ZorPI; }

void ZorTopEdgePropagationVq3::Dump(ZorQelOutput& ioOutput) {
  ZorTopEdgePropagation::Dump(ioOutput);
  ioOutput << "Operator that propagate a edge\n- Input body     : " << _Body->GetPersistentTag()
           << "\n- Initial edge   : " << _Edge->GetPersistentTag() << "\n";
  if (_ReferenceFace)
    ioOutput << "- Reference Face        : " << _ReferenceFace->GetPersistentTag()
             << "\n- Reference Orientation : " << _Orientation << "\n";
  else
    ioOutput << "- No reference face defined \n";
  static constexpr const char* continuities[] = {" C0 ", " C1 ", " C2 "};
  // The clamp keeps an unchecked continuity inside the three texts, so 5 is shown as C2 and -1 as
  // C0.
  ioOutput << "- Boundary mode    : " << (_OnlyFreeEdges ? "yes" : "no")
           << "\n- Continuity mode     : " << continuities[std::clamp(_Continuity, 0, 2)]
           << "\n- Point tolerance     : " << _Tolerances[0] << " mm \n";
  if (_Continuity >= 1)
    ioOutput << "- Tangency tolerance  : " << _Tolerances[1] << " radians , ( " << ToDegrees(_Tolerances[1]) << " degree ) \n";
  if (_Continuity >= 2) ioOutput << "- Curvature tolerance : " << _Tolerances[2] << "\n";
}

// Serves the new and the recorded ends alike. The order of the texts must match the numbers of the
// codes; a code outside 0 to 6 gets an empty text instead of reading past the table.
void ZorTopEdgePropagationVq3::DumpEnds(const Ends& iEnds, ZorQelOutput& ioOutput) {
  static constexpr const char* texts[] = {"Empty Selection",
                                          "Closed Selection",
                                          "Point Discontinuity",
                                          "Angular Discontinuity",
                                          "Curvature Discontinuity",
                                          "Multiple Solution",
                                          ""};
  static constexpr const char* names[] = {" Start Diagnosis : ", " End   Diagnosis : "};
  for (std::size_t side = 0; side < 2; side++) {
    const ZorChainEnd& end = iEnds[side];
    ioOutput << names[side] << end.Code << " , " << (end.Code >= 0 && end.Code <= 6 ? texts[end.Code] : "")
             << " , Diagnostic Value : " << end.Value;
    // The unit of the value depends on the code: a gap is a length, a corner an angle, and the
    // others are shown without a unit.
    if (end.Code == Gap) ioOutput << " mm";
    if (end.Code == Corner) ioOutput << " radian ( " << ToDegrees(end.Value) << " degree ) ";
    ioOutput << " \n";
  }
}

void ZorTopEdgePropagationVq3::DumpOutput(ZorQelOutput& ioOutput) {
  ZorTopEdgePropagation::DumpOutput(ioOutput);
  ioOutput << " --------------------------\n Edge propagation diagnoses : \n";
  DumpEnds(_Ends, ioOutput);
}

// Writes nothing if the record has no diagnoses.
void ZorTopEdgePropagationVq3::DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int) {
  ReadReference(ioStream);
  if (!_Reference) return;
  ioOutput << " --------------------------\n Reference edge propagation diagnoses : \n";
  DumpEnds(_Reference->Recorded, ioOutput);
}

}  // namespace

// Returns null if an argument is missing, but raises an error if the arguments don't belong
// together. The caller owns the operator.
ZorTopEdgePropagation* ZorCreateTopEdgePropagation(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                   ZorEdge* iEdge) {
  if (!iFactory || !iTopData || !iBody || !iEdge) return nullptr;
  return new ZorTopEdgePropagationVq3(iFactory, iTopData, iBody, iEdge);
}

// Reads in the order of WriteInput, first the part of the base class and then the record, and sets
// the operator up through its public setters. Null means that the factory, the record, the body or
// the edge couldn't be had.
ZorTopEdgePropagation* ZorLoadTopEdgePropagation(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  // Fields that an older record lacks keep the values given here.
  PropagationInput record{.Tolerances = {base.Factory->GetResolution(), base.Factory->GetResolution(1), 0.98}};
  if (!ZorReadRecord(ioStream, record)) return nullptr;

  // The edge is expected second and the reference face third, the order in which the inputs are
  // declared. An object of another type becomes null here, and the creation below then returns
  // null.
  auto* const edge = base.Second.Size() >= 2 ? dynamic_cast<ZorEdge*>(base.Second[2]) : nullptr;
  // Held by a smart pointer, since SetReferenceFace may still raise an error before the operator
  // is handed over.
  std::unique_ptr<ZorTopEdgePropagation> loaded(
      ZorCreateTopEdgePropagation(base.Factory, &base.TopData, base.GetInputBody(1), edge));
  if (!loaded) return nullptr;
  loaded->SetBoundaryMode(record.OnlyFreeEdges);
  loaded->SetContinuity(record.Continuity);
  for (int kind = 0; kind < 3; kind++) {
    try {
      loaded->SetTolerance(kind, record.Tolerances[kind]);
    } catch (const ZorXHContext&) {  // as when it was set for the recorded run: it stays
    }
  }
  if (record.HasReferenceFace && base.Second.Size() > 2)
    loaded->SetReferenceFace(dynamic_cast<ZorFace*>(base.Second[3]), record.Orientation);
  return loaded.release();
}
