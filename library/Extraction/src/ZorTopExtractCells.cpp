/*
 * Copies cells out of their bodies and gathers the copies as domains of one draft body, which
 * becomes the result. RunOperator copies all the cells of _Cells and, if assembly is wanted, joins
 * them before they enter the draft. CloneIntoDraft and AssembleDraft fill and join the same draft
 * step by step, and a later first run adds to what they left. The operator removes a draft that it
 * replaces or that never became the result.
 */
#include "ZorTopExtractCells.h"

#include "ZorExtractLoader.h"
#include "cut/ZorHybAssemble.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorTopBuilder.h"

ZorTopExtractCells::ZorTopExtractCells(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBodyFreezeMode iMode)
    : ZorTopOperator(iFactory, iTopData, iMode) {}

// A draft that became the result is left alone, as it now belongs to whoever takes the result.
ZorTopExtractCells::~ZorTopExtractCells() {
  if (_Draft && _Draft != _Result) GetFactory()->Remove(_Draft, 1);
}

// The old draft is removed unless it is the new one or already the result.
void ZorTopExtractCells::SwitchDraft(ZorBody* iDraft) {
  if (_Draft && _Draft != iDraft && _Draft != _Result) GetFactory()->Remove(_Draft, 1);
  _Draft = iDraft;
}

// The curve of an edge runs on the surfaces of all its neighbours. Only the one that comes along is copied with it.
static void CopyEdgeCurve(ZorCloneManager& ioCopies, const ZorEdge* iEdge, const ZorSurface* iSurface) {
  ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve();
  // An edge curve that already has an image, as when two edges share it, isn't rebuilt.
  if (!edgeCurve || ioCopies.ReadImage(edgeCurve)) return;
  ZorListVal<ZorEdgeCurveMember> members = edgeCurve->GetMembers();
  ZorListVal<ZorEdgeCurveMember> kept;
  for (const ZorEdgeCurveMember& member : members) {
    const auto* const pCurve = dynamic_cast<const ZorPCurve*>(member.Curve);
    // The first is the reference, from which all parameters are told.
    if (kept.Size() == 0 || !pCurve || pCurve->GetSurface() == iSurface) kept.Append(member);
  }
  // Nothing was dropped, so the ordinary copy of the cell can take the curve whole.
  if (kept.Size() == members.Size()) return;
  for (const ZorEdgeCurveMember& member : kept) ioCopies.Add(member.Curve);
  // The curves must be copied now, because the new edge curve is built from their images.
  ioCopies.Run();
  for (ZorEdgeCurveMember& member : kept) {
    auto* const copy = static_cast<ZorCurve*>(ioCopies.ReadImage(member.Curve));
    // The limits keep their values but must be parameters of the copied curve, not of the
    // original.
    member.Limits = ZorCrvLimits(copy->CreateParam(member.Limits.GetLow().GetValue()),
                                 copy->CreateParam(member.Limits.GetHigh().GetValue()), 0);
    member.Curve = copy;
  }
  // Registered as the image of the old curve, so that copying the cell picks up the reduced one.
  ioCopies.Add(edgeCurve, edgeCurve->GetFactory()->CreateEdgeCurve(kept, edgeCurve->GetTolerance()));
}

// From its start to its end an edge runs the way that its orientation tells.
static void CheckSense(const ZorEdge* iEdge) {
  short orientation = 1;
  iEdge->GetEdgeCurve(&orientation);
  const double way = iEdge->GetEndParam().GetValue() - iEdge->GetStartParam().GetValue();
  // An orientation of -1 with parameters from 5 to 2 gives -3 * -1 = 3 and passes. The negated
  // test also refuses an edge of zero length in parameters and a NaN.
  if (!(way * orientation > 0)) ZorRaise(ZorErrors::TopOpInInvalidProfileBody);
}

// Returns a new body that the caller must dispose of. The edge curves are treated before the cell
// is added, since otherwise the cell would bring them along with all their surfaces.
ZorBody* ZorTopExtractCells::CopyCell(ZorCell* iCell) {
  if (iCell->GetDimension() == 1) CheckSense(static_cast<const ZorEdge*>(iCell));
  ZorCloneManager copies(GetFactory());
  const auto* const face = dynamic_cast<const ZorFace*>(iCell);
  for (ZorCell* edge : iCell->GetDimension() == 1 ? ZorListPtrZorCell(iCell) : iCell->GetBoundary(1))
    CopyEdgeCurve(copies, static_cast<const ZorEdge*>(edge), face ? face->GetSurface() : nullptr);
  copies.Add(iCell);
  copies.Run();
  auto* const copy = static_cast<ZorCell*>(copies.ReadImage(iCell));
  if (GetJournal()) Report(iCell, copy);
  return ZorTopBuilder(GetFactory()).CreateBody(copy);
}

ZorBody* ZorTopExtractCells::Assemble(const ZorListPtrZorBody& iBodies) {
  const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(GetFactory(), GetTopData(), iBodies));
  assembly->SetFreezeMode(0);
  assembly->Run();
  ZorBody* const joined = assembly->GetResult();
  if (!joined) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntBadTopology);
  return joined;
}

ZorCell* ZorTopExtractCells::CloneIntoDraft(ZorCell* iCell) {
  const ZorTemporary<ZorBody> copy(CopyCell(iCell));
  if (!_Draft) _Draft = GetFactory()->CreateBody();
  _Draft->AddDomain(copy->GetDomain(1));
  return copy->GetDomain(1)->GetCell(1);
}

// Assembly joins bodies, not domains, so each domain of the draft gets a temporary body of its
// own. The old draft is replaced only after the assembly has succeeded.
void ZorTopExtractCells::AssembleDraft() {
  if (!_Draft || _Draft->GetNumberOfDomains() < 2) return;
  std::vector<ZorTemporary<ZorBody>> parts;
  ZorListPtrZorBody bodies;
  for (int i = 1; i <= _Draft->GetNumberOfDomains(); i++) {
    parts.emplace_back(GetFactory()->CreateBody());
    parts.back()->AddDomain(_Draft->GetDomain(i));
    bodies.Append(parts.back().get());
  }
  SwitchDraft(Assemble(bodies));
}

int ZorTopExtractCells::RunOperator() {
  // A repeated run must not add the copies to the draft a second time.
  if (_HasRun && _Draft) return 1;
  // Keeps the temporary bodies alive until their domains are in the draft; the list of bodies only
  // points to them.
  std::vector<ZorTemporary<ZorBody>> copies;
  ZorListPtrZorBody bodies;
  for (ZorCell* cell : _Cells) {
    copies.emplace_back(CopyCell(cell));
    bodies.Append(copies.back().get());
  }
  if (_IsAssembled && bodies.Size() > 1) {
    copies.emplace_back(Assemble(bodies));
    // The joined body takes the place of the single copies, so that the draft doesn't get both.
    bodies = ZorListPtrZorBody(copies.back().get());
  }

  if (!_Draft) _Draft = GetFactory()->CreateBody();
  for (const ZorBody* body : bodies)
    for (int i = 1; i <= body->GetNumberOfDomains(); i++) _Draft->AddDomain(body->GetDomain(i));
  SetResult(_Draft);
  _HasRun = true;
  return 1;
}

ZorExtQelReplay* ZorTopExtractCells::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopExtractCells::RequireDefinitionOfInputAndOutputObjects() {
  for (ZorCell* cell : _Cells) AddInputObject(cell, ZorModifiedInput);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopExtractCells::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  ZorWriteRecord(ioStream, ZorExtractionRecord{static_cast<short>(GetFreezeMode()), _IsAssembled});
}

void ZorTopExtractCells::DumpCells(ZorQelOutput& ioOutput, const char* iKind) const {
  ioOutput << "- list of extracted " << iKind << "s :";
  for (const ZorCell* cell : _Cells) ioOutput << " " << cell->GetPersistentTag();
  ioOutput << "\n- freeze mode : " << GetFreezeMode() << "\n- do " << iKind << " assembly : " << _IsAssembled << "\n";
}
