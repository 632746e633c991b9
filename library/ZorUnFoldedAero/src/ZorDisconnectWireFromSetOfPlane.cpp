/*
 * Cuts a wire where it meets the planes of a list, and gives back the wire itself when it meets
 * none. RunOperator intersects the wire with one plane after another, gathers the crossings as
 * vertices of a single temporary body and makes one cut with them all. It then tells the journal,
 * if there is one, which edges the new vertices lie on and which edges have stayed. Writing and
 * loading depend on the order in which the inputs are declared.
 */
#include "ZorDisconnectWireFromSetOfPlane.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorRecordUnFolding.h"
#include "ZorReportWire.h"
#include "cut/ZorHybDisconnect.h"
#include "cut/ZorHybIntersect.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

// Has no fields, yet WriteInput puts it after the data of the base and loading reads it at the
// same place. Both sides have to change together.
struct PlanesRecord {
  void Fields(ZorRecordFields&) {}
};

class Disconnection final : public ZorDisconnectWireFromSetOfPlane {
 public:
  Disconnection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, ZorBody* iShell, ZorBody* iBoundary,
                const ZorListPtr<ZorIQelObject>& iPlanes)
      : ZorDisconnectWireFromSetOfPlane(iFactory, iTopData), _Wire(iWire), _Shell(iShell), _Boundary(iBoundary) {
    // An object that isn't a body becomes a null entry here, and the run then stops at it without
    // a result.
    for (ZorIQelObject* plane : iPlanes) _Planes.emplace_back(dynamic_cast<ZorBody*>(plane));
  }
  const ZorString& GetOperatorId() const override { return ZorOperatorIds::DisconnectWireFromSetOfPlane; }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorRecordUnFolding(oFirst, oSecond, 1); }
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override {
    ZorDisconnectWireFromSetOfPlane::WriteInput(ioStream);
    ZorWriteRecord(ioStream, PlanesRecord());
  }
  void Dump(ZorQelOutput& ioOutput) override;

 private:
  ZorHandle<ZorBody> _Wire, _Shell, _Boundary;
  std::vector<ZorHandle<ZorBody>> _Planes;
};

}  // namespace

// Where the wire runs in a plane for a while, its way in and its way out.
static void AddCrossings(ZorDomain* iCommon, ZorBody* ioCrossings) {
  // Isolated points are handed on as they are. What has a dimension is taken as a wire, of which
  // just the two extremities count.
  if (iCommon->GetDimension() == 0) return ioCrossings->AddDomain(iCommon);
  ZorVertex *start = nullptr, *end = nullptr;
  static_cast<ZorWire*>(iCommon)->GetExtremities(start, end);
  for (ZorVertex* const vertex : {start, end}) {
    if (!vertex) continue;
    // A body takes domains, not bare cells, so a vertex needs a domain of dimension 0 round it.
    ZorDomain* const domain = ZorTopBuilder(vertex->GetFactory()).CreateDomain(0);
    domain->AddCell(vertex, 1);
    ioCrossings->AddDomain(domain);
  }
}

// Returns 0 on all its ways out; failure shows in a null result.
int Disconnection::RunOperator() {
  SetResult(nullptr);
  // The intersections work with this copy, while the cut further down gets the operator's own
  // data.
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const ZorTemporary<ZorBody> crossings(GetFactory()->CreateBody());
  for (const ZorHandle<ZorBody>& plane : _Planes) {
    if (!plane) {
      ZorQelnull();
      return 0;
    }
    const std::unique_ptr<ZorHybIntersect> intersection(ZorCreateTopIntersect(GetFactory(), &silent, _Wire, plane));
    intersection->SetFreezeMode(0);
    intersection->Run();
    const ZorTemporary<ZorBody> common(intersection->GetResult());
    for (int i = 1; common && i <= common->GetNumberOfDomains(); i++) AddCrossings(common->GetDomain(i), crossings.get());
  }
  // The wire is the result unless a cut gives something better. So no crossings, or a cut without
  // a result, leave it whole.
  SetResult(_Wire);
  if (crossings->GetNumberOfDomains()) {
    const std::unique_ptr<ZorHybDisconnect> cut(ZorCreateTopDisconnectWire(GetFactory(), GetTopData(), _Wire, crossings.get()));
    cut->Run();
    if (cut->GetResult()) SetResult(cut->GetResult());
  }
  if (!GetJournal()) return 0;
  // A crossing counts as created when it has gone into the result. It is reported as coming from
  // those edges of the original wire that carry it.
  for (ZorVertex* vertex : crossings->GetCells<ZorVertex>())
    if (GetResult()->Contains(vertex))
      for (const ZorCellUse& on : vertex->GetSupports(_Wire))
        GetJournal()->ReportCreation(ZorListPtr<ZorGeometry>(on.Cell), vertex);
  // An edge that was cut is no longer in the result, so what is found there has passed unchanged.
  // Without crossings these are all edges of the wire.
  ZorListPtr<ZorCell> kept;
  for (ZorCell* const edge : _Wire->GetCells(1))
    if (GetResult()->Contains(edge)) kept.Append(edge);
  ZorReportKept(kept, GetJournal());
  return 0;
}

void Disconnection::RequireDefinitionOfInputAndOutputObjects() {
  // Loading counts on this order: the wire is the first modified input, the shell and the boundary
  // are plain inputs 1 and 2, and the planes follow from 3 on.
  AddInputBody(ZorNameInput(_Wire, "_WireToDisconnect"), ZorModifiedInput);
  AddInputBody(ZorNameInput(_Shell, "_ShellSupport"), ZorPlainInput);
  AddInputBody(ZorNameInput(_Boundary, "_WireBoundary"), ZorPlainInput);
  for (const ZorHandle<ZorBody>& plane : _Planes) AddInputBody(ZorNameInput(plane, "pPlane"), ZorPlainInput);
  ZorDisconnectWireFromSetOfPlane::RequireDefinitionOfInputAndOutputObjects();
}

void Disconnection::Dump(ZorQelOutput& ioOutput) {
  ZorDisconnectWireFromSetOfPlane::Dump(ioOutput);
  ioOutput << "\n\nZorDisconnectWireFromSetOfPlane Operation Options: \n----------------------------------------   \n"
           << " _WireToDisconnect : " << _Wire->GetPersistentTag() << "\n _ShellSupport : " << _Shell->GetPersistentTag()
           << "\n _WireBoundary : " << _Boundary->GetPersistentTag() << "\n";
  // Planes are numbered from 1, and a null one shows the tag 0.
  for (std::size_t i = 0; i < _Planes.size(); i++)
    ioOutput << " pPlane : " << static_cast<int>(i + 1) << " tag : " << (_Planes[i] ? _Planes[i]->GetPersistentTag() : 0) << "\n";
}

// Wire, shell and boundary must have exactly one domain each. The planes themselves are tested
// when the operator runs, and an empty list is accepted: then the wire is its own result.
ZorDisconnectWireFromSetOfPlane* ZorCreateDisconnectWireFromSetOfPlane(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                       ZorBody* iWire, ZorBody* iShell, ZorBody* iBoundary,
                                                                       const ZorListPtr<ZorIQelObject>* iPlanes) {
  const auto isOne = [](const ZorBody* body) { return body && body->GetNumberOfDomains() == 1; };
  if (iFactory && isOne(iWire) && isOne(iShell) && isOne(iBoundary) && iPlanes)
    return new Disconnection(iFactory, iTopData, iWire, iShell, iBoundary, *iPlanes);
  ZorQelnull();
  return nullptr;
}

ZorDisconnectWireFromSetOfPlane* ZorLoadDisconnectWireFromSetOfPlane(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  PlanesRecord record;
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  // With five plain inputs, numbers 3, 4 and 5 are planes. Going through the creator applies the
  // same tests to a loaded operation as to a new one.
  ZorListPtr<ZorIQelObject> planes;
  for (int i = 3; i <= base.Second.Size(); i++) planes.Append(base.Second[i]);
  ZorDisconnectWireFromSetOfPlane* const loaded =
      ZorCreateDisconnectWireFromSetOfPlane(base.Factory, &base.TopData, dynamic_cast<ZorBody*>(base.First.GetOrNull(1)),
                                            base.GetInputBody(1), base.GetInputBody(2), &planes);
  if (loaded) base.Restore(loaded);
  return loaded;
}
